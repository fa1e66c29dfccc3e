/* Fourier transforms of any length, rank, precision and domain, through descriptors:

       DFTI_DESCRIPTOR_HANDLE h;
       DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, 1000);
       DftiSetValue(h, DFTI_BACKWARD_SCALE, 1.0 / 1000);
       DftiCommitDescriptor(h);
       DftiComputeForward(h, x);
       DftiFreeDescriptor(&h);

   The spectrum of n reals is packed into reals, or n / 2 + 1 complex numbers long if those are asked for. That is more
   than the data: 1000 reals in place need room for 1002. In an image the rows need it, or they overlap:

       const int n[] = {480, 640}, reals[] = {0, 642, 1}, spectrum[] = {0, 321, 1};  // an offset, then the steps
       DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 2, n);
       DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
       DftiSetValue(h, DFTI_INPUT_STRIDES, reals);
       DftiSetValue(h, DFTI_OUTPUT_STRIDES, spectrum);

   Without these strides the rows of the spectrum lie as far apart as those of the data, 640 complex numbers and not
   321. That works out of place only.

   Packed spectra exist for lines and images. In DFTI_CCS_FORMAT, the default, that of an image has up to two more rows
   and columns than the data. Its strides and its array must leave room for them: nothing checks that, and without gaps
   between the rows it goes past their end. In the other formats it is as large as the data. Here is the spectrum of
   4 x 4 reals, with R12 + i I12 for frequency 1 from top to bottom and 2 from left to right:

       DFTI_CCS_FORMAT                DFTI_PACK_FORMAT      DFTI_PERM_FORMAT
       R00  0  R01 I01 R02  0         R00 R01 I01 R02       R00 R02 R01 I01
        0   0  R11 I11  0   0         R10 R11 I11 R12       R20 R22 R11 I11
       R10  0  R21 I21 R12  0         I10 R21 I21 I12       R10 R12 R21 I21
       I10  0  R31 I31 I12  0         R20 R31 I31 R22       I10 I12 R31 I31
       R20             R22
        0               0

   Lengths and strides list the slowest dimension first. Strides and distances count elements of their array, reals or
   complex numbers. The input is what a call reads: out of place, the way back needs input and output exchanged, and
   another commit.

   Every function returns a status. A change needs a new commit: computing fails with DFTI_INVALID_CONFIGURATION until
   then. Several threads may compute with one descriptor. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

enum DFTI_CONFIG_PARAM {
    /* For DftiSetValue, with the type of the value and what it can be, the default first */
    DFTI_FORWARD_SCALE = 4,            /* double: 1.0. Not 1: an int is misread, and nothing tells */
    DFTI_BACKWARD_SCALE = 5,           /* the same */
    DFTI_PLACEMENT = 11,               /* int: DFTI_INPLACE, DFTI_NOT_INPLACE */
    DFTI_INPUT_STRIDES = 12,           /* const int*: an offset, 0, and the steps of a dense array */
    DFTI_OUTPUT_STRIDES = 13,          /* the same. Complex data in place only have input strides and distance */
    DFTI_NUMBER_OF_TRANSFORMS = 7,     /* int: 1. More need distances: results in one place are refused */
    DFTI_INPUT_DISTANCE = 14,          /* int: 0, from one transform to the next */
    DFTI_OUTPUT_DISTANCE = 15,         /* the same */
    DFTI_COMPLEX_STORAGE = 8,          /* int: DFTI_COMPLEX_COMPLEX, DFTI_REAL_REAL for complex data in two arrays */
    DFTI_CONJUGATE_EVEN_STORAGE = 10,  /* int, spectra of reals: DFTI_COMPLEX_REAL packs them, DFTI_COMPLEX_COMPLEX */
    DFTI_PACKED_FORMAT = 21,           /* int, lines and images: DFTI_CCS_FORMAT, DFTI_PACK_FORMAT, DFTI_PERM_FORMAT */
    DFTI_REAL_STORAGE = 9,             /* int: DFTI_REAL_REAL */
    DFTI_ORDERING = 18,                /* int: DFTI_ORDERED, DFTI_BACKWARD_SCRAMBLED for complex spectra in any order */
    DFTI_WORKSPACE = 17,               /* int: DFTI_ALLOW, DFTI_AVOID keeps no work memory for long lines */
    DFTI_DESTROY_INPUT = 28,           /* int: DFTI_AVOID, DFTI_ALLOW for input that may be overwritten */
    DFTI_THREAD_LIMIT = 27,            /* int: 0, as many threads as there are */
    DFTI_NUMBER_OF_USER_THREADS = 26,  /* int: 1. With more, each transform stays on the thread that calls */
    DFTI_DESCRIPTOR_NAME = 20,         /* const char*, of which nine characters are kept */

    /* For DftiGetValue only */
    DFTI_FORWARD_DOMAIN = 0,
    DFTI_DIMENSION = 1,
    DFTI_LENGTHS = 2,
    DFTI_PRECISION = 3,
    DFTI_TRANSPOSE = 19,
    DFTI_COMMIT_STATUS = 22,
    DFTI_VERSION = 23                  /* 198 characters; the descriptor may be null */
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
    DFTI_CCS_FORMAT = 54,   /* R0 0 R1 I1 R2 I2 ...: the complex numbers, one after the other */
    DFTI_PACK_FORMAT = 55,  /* R0 R1 I1 R2 I2 ...: as many as the data */
    DFTI_PERM_FORMAT = 56,  /* the same, but the last real of an even length comes second */
    DFTI_CCE_FORMAT = 57    /* complex numbers, not packed */
};

enum {
    DFTI_NO_ERROR = 0,
    DFTI_MEMORY_ERROR = 1,
    DFTI_INVALID_CONFIGURATION = 2,       /* not committed; on creation, a length, rank or kind that does not exist */
    DFTI_INCONSISTENT_CONFIGURATION = 3,  /* a value that its parameter does not take, a null pointer, results in one
                                             place, spectra of reals in two arrays, or in place strides of reals that
                                             are not twice those of the complex numbers */
    DFTI_MULTITHREADED_ERROR = 4,
    DFTI_BAD_DESCRIPTOR = 5,              /* null */
    DFTI_UNIMPLEMENTED = 6,
    DFTI_ZQR_INTERNAL_ERROR = 7,
    DFTI_NUMBER_OF_THREADS_ERROR = 8,
    DFTI_1D_LENGTH_EXCEEDS_INT32 = 9      /* a dimension is too long */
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
int DftiGetValue(DFTI_DESCRIPTOR_HANDLE, int parameter, ...);  /* the value's address; scales have the data's type */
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
