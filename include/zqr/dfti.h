/* Fourier transforms of any length, rank, precision and domain, through descriptors:

       DFTI_DESCRIPTOR_HANDLE h;
       DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, 1000);
       DftiCommitDescriptor(h);
       DftiComputeForward(h, x);
       DftiFreeDescriptor(&h);

   Lengths and strides list the slowest dimension first. Every function returns a status. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

enum DFTI_CONFIG_PARAM {
    DFTI_FORWARD_DOMAIN = 0,
    DFTI_DIMENSION = 1,
    DFTI_LENGTHS = 2,
    DFTI_PRECISION = 3,
    DFTI_FORWARD_SCALE = 4,
    DFTI_BACKWARD_SCALE = 5,
    DFTI_NUMBER_OF_TRANSFORMS = 7,
    DFTI_COMPLEX_STORAGE = 8,
    DFTI_REAL_STORAGE = 9,
    DFTI_CONJUGATE_EVEN_STORAGE = 10,
    DFTI_PLACEMENT = 11,
    DFTI_INPUT_STRIDES = 12,
    DFTI_OUTPUT_STRIDES = 13,
    DFTI_INPUT_DISTANCE = 14,
    DFTI_OUTPUT_DISTANCE = 15,
    DFTI_WORKSPACE = 17,
    DFTI_ORDERING = 18,
    DFTI_TRANSPOSE = 19,
    DFTI_DESCRIPTOR_NAME = 20,
    DFTI_PACKED_FORMAT = 21,
    DFTI_COMMIT_STATUS = 22,
    DFTI_VERSION = 23,
    DFTI_NUMBER_OF_USER_THREADS = 26,
    DFTI_THREAD_LIMIT = 27,
    DFTI_DESTROY_INPUT = 28
};

enum DFTI_CONFIG_VALUE {
    DFTI_COMMITTED = 30,
    DFTI_UNCOMMITTED = 31,
    DFTI_COMPLEX = 32,
    DFTI_REAL = 33,
    DFTI_SINGLE = 35,
    DFTI_DOUBLE = 36,
    DFTI_COMPLEX_COMPLEX = 39,
    DFTI_COMPLEX_REAL = 40,
    DFTI_REAL_COMPLEX = 41,
    DFTI_REAL_REAL = 42,
    DFTI_INPLACE = 43,
    DFTI_NOT_INPLACE = 44,
    DFTI_ORDERED = 48,
    DFTI_BACKWARD_SCRAMBLED = 49,
    DFTI_FORWARD_SCRAMBLED = 50,
    DFTI_ALLOW = 51,
    DFTI_AVOID = 52,
    DFTI_NONE = 53,
    DFTI_CCS_FORMAT = 54,
    DFTI_PACK_FORMAT = 55,
    DFTI_PERM_FORMAT = 56,
    DFTI_CCE_FORMAT = 57
};

enum {
    DFTI_NO_ERROR = 0,
    DFTI_MEMORY_ERROR = 1,
    DFTI_INVALID_CONFIGURATION = 2,
    DFTI_INCONSISTENT_CONFIGURATION = 3,
    DFTI_MULTITHREADED_ERROR = 4,
    DFTI_BAD_DESCRIPTOR = 5,
    DFTI_UNIMPLEMENTED = 6,
    DFTI_ZQR_INTERNAL_ERROR = 7,
    DFTI_NUMBER_OF_THREADS_ERROR = 8,
    DFTI_1D_LENGTH_EXCEEDS_INT32 = 9
};

typedef struct DftiDescriptor* DFTI_DESCRIPTOR_HANDLE;

/* One length for dimension 1, else a pointer to as many lengths. */
int DftiCreateDescriptor(DFTI_DESCRIPTOR_HANDLE*, int precision, int domain, int dimension, ...);
int DftiCreateDescriptor_s_1d(DFTI_DESCRIPTOR_HANDLE*, int domain, int length);
int DftiCreateDescriptor_d_1d(DFTI_DESCRIPTOR_HANDLE*, int domain, int length);
int DftiCreateDescriptor_s_md(DFTI_DESCRIPTOR_HANDLE*, int domain, int dimension, const int* lengths);
int DftiCreateDescriptor_d_md(DFTI_DESCRIPTOR_HANDLE*, int domain, int dimension, const int* lengths);
int DftiCopyDescriptor(DFTI_DESCRIPTOR_HANDLE, DFTI_DESCRIPTOR_HANDLE* copy);
int DftiSetValue(DFTI_DESCRIPTOR_HANDLE, int parameter, ...);
int DftiGetValue(DFTI_DESCRIPTOR_HANDLE, int parameter, ...);
int DftiCommitDescriptor(DFTI_DESCRIPTOR_HANDLE);

/* In place: the data. Out of place: input, output. Split complex arrays count as two each, real parts first. */
int DftiComputeForward(DFTI_DESCRIPTOR_HANDLE, void* data, ...);
int DftiComputeBackward(DFTI_DESCRIPTOR_HANDLE, void* data, ...);

int DftiFreeDescriptor(DFTI_DESCRIPTOR_HANDLE*);
int DftiErrorClass(int status, int error_class);
const char* DftiErrorMessage(int status);

#ifdef __cplusplus
}
#endif
