/* Convolutions and correlations of up to seven dimensions, as tasks: described once, executed on any number of arrays.

       int nx = 3, ny = 4, nz = 6;
       void* task;
       zqr_conv_r7v_newtask(&task, CONV_CONVOLUTION, 0, CONV_AUTO, CONV_REAL, CONV_DOUBLE, 1, &nx, &ny, &nz);
       zqr_conv_r7v_exec(task, x, NULL, y, NULL, z, NULL);
       zqr_conv_r7v_deletetask(&task);

   A convolution is z[i] = sum of x[j] y[i - j], a correlation z[i] = sum of x[j] y[i + j], each over the indices that
   exist: nx + ny - 1 numbers, of which z gets the first nz. Complex numbers are not conjugated. In more dimensions the
   shapes and strides list the fastest dimension first; a missing array of strides means that the elements lie side by
   side, and a negative stride runs from the far end. z may lie over x and y, also in part: it gets the same numbers.

   All functions return a status, 0 if all went well. A description is checked by the first execution, not by newtask;
   if newtask itself fails, there is no task to delete. A task keeps the status of its last execution; while that is not
   0, it does nothing and returns it, until zqr_conv_r7v_ccsetstatus(task, 0). */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

enum { CONV_CONVOLUTION = 1, CONV_CORRELATION = 2 };  /* job; any other is a correlation from i = 0 on */
enum { CONV_AUTO = 0, CONV_DIRECT = 1, CONV_FFT = 2 };  /* mode: all but DIRECT use transforms where they are faster */
enum { CONV_REAL = 1, CONV_COMPLEX = 2 };  /* kind of the data */
enum { CONV_SINGLE = 1, CONV_DOUBLE = 2 };  /* precision of the data, and at first of the arithmetic */

enum CONV_STATUS {
    CONV_OK = 0,
    CONV_NO_TASK_MEMORY = -4,
    CONV_NULL_POINTER = -5,
    CONV_NOT_IMPLEMENTED = -2000,  /* double precision data with single precision arithmetic */
    CONV_NO_MEMORY = -2001,
    CONV_NO_SUCH_PARAMETER = -2211,
    CONV_FIXED_PARAMETER = -2212,
    CONV_COPY_FAILED = -2230,
    CONV_RELEASE_FAILED = -2240,
    CONV_BAD_RANK = -2301,
    CONV_BAD_START = -2302,
    CONV_BAD_DECIMATION = -2303,  /* or the last output lies outside the result */
    CONV_BAD_XSHAPE = -2311,
    CONV_BAD_YSHAPE = -2312,
    CONV_BAD_ZSHAPE = -2313,
    CONV_BAD_ZSTRIDE = -2323,
    CONV_NULL_X = -2331,
    CONV_NULL_Y = -2332,
    CONV_NULL_Z = -2333,
    CONV_TRANSFORM_FAILED = -2800
};

/* newtaskx also keeps x, which stays yours, and its strides for execx. */
int zqr_conv_r7v_newtask(void** task, int job, int reserved, int mode, int kind, int precision, int rank,
                         const int* xshape, const int* yshape, const int* zshape);
int zqr_conv_r7v_newtaskx(void** task, int job, int reserved, int mode, int kind, int precision, int rank,
                          const int* xshape, const int* yshape, const int* zshape, const void* x, const int* xstride);
int zqr_conv_r7v_copytask(void** copy, const void* task);
int zqr_conv_r7v_deletetask(void** task);

/* start: the index i of the first output in each dimension. By default 0, for a correlation the lowest that gives a
   sum, 1 - xshape. decimation: the step of i from one output to the next, by default 1. */
enum CONV_PARAMETER { CONV_MODE = 3, CONV_START = 5, CONV_DECIMATION = 6, CONV_INTERNAL_PRECISION = 9 };
int zqr_conv_r7v_edittask(void* task, int parameter, const int* value);

int zqr_conv_r7v_exec(void* task, const void* x, const int* xstride, const void* y, const int* ystride, void* z,
                      const int* zstride);
int zqr_conv_r7v_execx(void* task, const void* y, const int* ystride, void* z, const int* zstride);

int zqr_conv_r7v_committask(void* task);  /* done by the first execution otherwise */
int zqr_conv_r7v_ccgetstatus(const void* task);
int zqr_conv_r7v_ccsetstatus(void* task, int status);  /* returns the one before */

#ifdef __cplusplus
}
#endif
