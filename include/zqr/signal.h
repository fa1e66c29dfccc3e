#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* Discrete Fourier transforms of one dimension and any length. A plan is made once for a length and then serves any
   number of transforms, also at the same time if each has its own buffer.

       zqr_dft_spec* spec;
       zqr_dft_r7v_rvosDFTInitAlloc_C_64fc(&spec, n, 2, 0);
       zqr_dft_r7v_rvosDFTFwd_CToC_64fc(x, y, spec, NULL);
       zqr_dft_r7v_rvosDFTInv_CToC_64fc(y, x, spec, NULL);
       zqr_dft_r7v_rvosDFTFree_C_64fc(spec);

   flag: 1 divides forward transforms by n, 2 inverse ones, 4 both by sqrt(n), 8 none. hint: 0.
   buffer: as many bytes as GetBufSize says, or NULL, which allocates them for the call.
   Source and destination may be the same. Endings: 64fc complex double, 64f double, 32fc and 32f in single precision;
   complex numbers are (re, im). The answer is 0 or a negative status: -6 length, -8 null pointer, -9 no memory,
   -16 flag, -17 a plan of another kind. */
typedef struct zqr_dft_spec zqr_dft_spec;

#define ZQR_DFT_PLAN(name, kind)                                                              \
    int zqr_dft_r7v_##name##InitAlloc_##kind(zqr_dft_spec** spec, int n, int flag, int hint); \
    int zqr_dft_r7v_##name##GetBufSize_##kind(const zqr_dft_spec* spec, int* size);           \
    int zqr_dft_r7v_##name##Free_##kind(zqr_dft_spec* spec);

/* A plan in the caller's memory, of the sizes that GetSize gives; it is not freed. Only Init uses `init`. */
#define ZQR_DFT_PLACED_PLAN(kind)                                                                        \
    int zqr_dft_r7v_rvosDFTGetSize_##kind(int n, int flag, int hint, int* spec, int* init, int* buffer); \
    int zqr_dft_r7v_rvosDFTInit_##kind(int n, int flag, int hint, void* spec, void* init);

#define ZQR_DFT_OF(name, T) \
    int zqr_dft_r7v_##name(const T* x, T* y, const zqr_dft_spec* spec, void* buffer);
#define ZQR_DFT_OF_PARTS(name, T) \
    int zqr_dft_r7v_##name(const T* re, const T* im, T* y_re, T* y_im, const zqr_dft_spec* spec, void* buffer);

/* Spectra X of n real numbers hold the first half. Perm: X0, X(n/2) if n is even, re X1, im X1, re X2 ...
   Pack: the same with X(n/2) last. CCS: complex numbers X0, X1 ... X(n/2).
   The OutOrd transforms may leave a spectrum in an order of their own, which their inverses undo. */
#define ZQR_DFT(bits, T)                                                                \
    ZQR_DFT_PLAN(rvosDFT, C_##bits##fc)                                                 \
    ZQR_DFT_PLAN(rvosDFT, C_##bits##f)                                                  \
    ZQR_DFT_PLAN(rvosDFT, R_##bits##f)                                                  \
    ZQR_DFT_PLAN(rvosDFTOutOrd, C_##bits##fc)                                           \
    ZQR_DFT_PLACED_PLAN(C_##bits##fc)                                                   \
    ZQR_DFT_PLACED_PLAN(R_##bits##f)                                                    \
    ZQR_DFT_OF(rvosDFTFwd_CToC_##bits##fc, void)                                        \
    ZQR_DFT_OF(rvosDFTInv_CToC_##bits##fc, void)                                        \
    ZQR_DFT_OF(rvosDFTOutOrdFwd_CToC_##bits##fc, void)                                  \
    ZQR_DFT_OF(rvosDFTOutOrdInv_CToC_##bits##fc, void)                                  \
    ZQR_DFT_OF_PARTS(rvosDFTFwd_CToC_##bits##f, T)                                      \
    ZQR_DFT_OF_PARTS(rvosDFTInv_CToC_##bits##f, T)                                      \
    ZQR_DFT_OF(rvosDFTFwd_RToPerm_##bits##f, T)                                         \
    ZQR_DFT_OF(rvosDFTFwd_RToPack_##bits##f, T)                                         \
    ZQR_DFT_OF(rvosDFTFwd_RToCCS_##bits##f, T)                                          \
    ZQR_DFT_OF(rvosDFTInv_PermToR_##bits##f, T)                                         \
    ZQR_DFT_OF(rvosDFTInv_PackToR_##bits##f, T)                                         \
    ZQR_DFT_OF(rvosDFTInv_CCSToR_##bits##f, T)
ZQR_DFT(64, double)
ZQR_DFT(32, float)
#undef ZQR_DFT
#undef ZQR_DFT_PLAN
#undef ZQR_DFT_PLACED_PLAN
#undef ZQR_DFT_OF
#undef ZQR_DFT_OF_PARTS

/* Transforms of 2^order numbers, which the functions above use as well. They work alike, except that plans take the
   order and that names with _I transform in place. Orders go up to 27 for complex double, one more for float, and one
   more for real numbers; others give -15. Plans fit into memory of the sizes that GetSize gives. */
typedef struct zqr_fft_spec zqr_fft_spec;

#define ZQR_FFT_PLAN(kind)                                                                                             \
    int zqr_dft_r7v_rvosFFTInitAlloc_##kind(zqr_fft_spec** spec, int order, int flag, int hint);                       \
    int zqr_dft_r7v_rvosFFTGetSize_##kind(int order, int flag, int hint, int* spec, int* init, int* buffer);           \
    int zqr_dft_r7v_rvosFFTInit_##kind(zqr_fft_spec** spec, int order, int flag, int hint, void* memory, void* init);  \
    int zqr_dft_r7v_rvosFFTGetBufSize_##kind(const zqr_fft_spec* spec, int* size);                                     \
    int zqr_dft_r7v_rvosFFTFree_##kind(zqr_fft_spec* spec);
#define ZQR_FFT_OF(name, T)                                                                                            \
    int zqr_dft_r7v_rvosFFT##name(const T* x, T* y, const zqr_fft_spec* spec, void* buffer);                           \
    int zqr_dft_r7v_rvosFFT##name##_I(T* x, const zqr_fft_spec* spec, void* buffer);
#define ZQR_FFT_OF_PARTS(name, T)                                                                                      \
    int zqr_dft_r7v_rvosFFT##name(const T* re, const T* im, T* y_re, T* y_im, const zqr_fft_spec* spec, void* buffer); \
    int zqr_dft_r7v_rvosFFT##name##_I(T* re, T* im, const zqr_fft_spec* spec, void* buffer);
#define ZQR_FFT(bits, T)                                                                                               \
    ZQR_FFT_PLAN(C_##bits##fc)                                                                                         \
    ZQR_FFT_PLAN(C_##bits##f)                                                                                          \
    ZQR_FFT_PLAN(R_##bits##f)                                                                                          \
    ZQR_FFT_OF(Fwd_CToC_##bits##fc, void)                                                                              \
    ZQR_FFT_OF(Inv_CToC_##bits##fc, void)                                                                              \
    ZQR_FFT_OF_PARTS(Fwd_CToC_##bits##f, T)                                                                            \
    ZQR_FFT_OF_PARTS(Inv_CToC_##bits##f, T)                                                                            \
    ZQR_FFT_OF(Fwd_RToPerm_##bits##f, T)                                                                               \
    ZQR_FFT_OF(Fwd_RToPack_##bits##f, T)                                                                               \
    ZQR_FFT_OF(Fwd_RToCCS_##bits##f, T)                                                                                \
    ZQR_FFT_OF(Inv_PermToR_##bits##f, T)                                                                               \
    ZQR_FFT_OF(Inv_PackToR_##bits##f, T)                                                                               \
    ZQR_FFT_OF(Inv_CCSToR_##bits##f, T)
ZQR_FFT(64, double)
ZQR_FFT(32, float)
#undef ZQR_FFT
#undef ZQR_FFT_PLAN
#undef ZQR_FFT_OF
#undef ZQR_FFT_OF_PARTS

/* Convolution: y gets x_len + h_len - 1 numbers, the sums of x[k - j] h[j]. Convolve allocates nothing; its buffer has
   the size that ConvolveGetBufferSize gives. type: 13 float, 19 double. method: 0 the faster, 1 sums, 2 Fourier
   transforms. Integers are divided by 2^factor, rounded down and saturated. ConvCyclic takes periodic sequences. */
int zqr_dft_r7v_rvosConv_64f(const double* x, int x_len, const double* h, int h_len, double* y);
int zqr_dft_r7v_rvosConv_32f(const float* x, int x_len, const float* h, int h_len, float* y);
int zqr_dft_r7v_rvosConv_16s_Sfs(const short* x, int x_len, const short* h, int h_len, short* y, int factor);
int zqr_dft_r7v_rvosConvolveGetBufferSize(int x_len, int h_len, int type, int method, int* size);
int zqr_dft_r7v_rvosConvolve_64f(const double* x, int x_len, const double* h, int h_len, double* y, int method,
    void* buffer);
int zqr_dft_r7v_rvosConvolve_32f(const float* x, int x_len, const float* h, int h_len, float* y, int method,
    void* buffer);
int zqr_dft_r7v_rvosConvCyclic8x8_16s_Sfs(const short* x, const short* h, short* y, int factor);

/* Vectors. A name ends in the type of its elements: 8u, 16u, 32u unsigned integers, 8s to 64s signed ones, 32f and 64f
   floating-point numbers, with a c after it complex ones. len counts elements. _I overwrites the last operand.
   The answer is 0 or a negative status: -8 null pointer, -6 a length below 1 or too long for the memory; nothing is
   written then. Source and destination may be the same vector, but not overlap otherwise. */
typedef struct { signed char re, im; } zqr_8sc;
typedef struct { short re, im; } zqr_16sc;
typedef struct { int re, im; } zqr_32sc;
typedef struct { long long re, im; } zqr_64sc;
typedef struct { float re, im; } zqr_32fc;
typedef struct { double re, im; } zqr_64fc;

/* Blocks on 64-byte boundaries, or NULL. */
#define ZQR_MALLOC(t, T) T* zqr_dft_r7v_rvosMalloc_##t(int len);
ZQR_MALLOC(8u, unsigned char) ZQR_MALLOC(8s, signed char) ZQR_MALLOC(8sc, zqr_8sc)
ZQR_MALLOC(16u, unsigned short) ZQR_MALLOC(16s, short) ZQR_MALLOC(16sc, zqr_16sc)
ZQR_MALLOC(32u, unsigned) ZQR_MALLOC(32s, int) ZQR_MALLOC(32sc, zqr_32sc)
ZQR_MALLOC(64s, long long) ZQR_MALLOC(64sc, zqr_64sc)
ZQR_MALLOC(32f, float) ZQR_MALLOC(32fc, zqr_32fc) ZQR_MALLOC(64f, double) ZQR_MALLOC(64fc, zqr_64fc)
#undef ZQR_MALLOC
void zqr_dft_r7v_rvosFree(void* block);

#define ZQR_FILL(t, T)                                           \
    int zqr_dft_r7v_rvosCopy_##t(const T* src, T* dst, int len); \
    int zqr_dft_r7v_rvosZero_##t(T* dst, int len);               \
    int zqr_dft_r7v_rvosSet_##t(T value, T* dst, int len);
ZQR_FILL(8u, unsigned char) ZQR_FILL(16s, short) ZQR_FILL(16sc, zqr_16sc) ZQR_FILL(32s, int) ZQR_FILL(32sc, zqr_32sc)
ZQR_FILL(64s, long long) ZQR_FILL(64sc, zqr_64sc)
ZQR_FILL(32f, float) ZQR_FILL(32fc, zqr_32fc) ZQR_FILL(64f, double) ZQR_FILL(64fc, zqr_64fc)
#undef ZQR_FILL

/* Products with a constant and of two vectors. */
#define ZQR_MULTIPLY(t, T)                                                      \
    int zqr_dft_r7v_rvosMulC_##t(const T* src, T value, T* dst, int len);       \
    int zqr_dft_r7v_rvosMulC_##t##_I(T value, T* src_dst, int len);             \
    int zqr_dft_r7v_rvosMul_##t(const T* src1, const T* src2, T* dst, int len); \
    int zqr_dft_r7v_rvosMul_##t##_I(const T* src, T* src_dst, int len);
ZQR_MULTIPLY(32f, float) ZQR_MULTIPLY(32fc, zqr_32fc) ZQR_MULTIPLY(64f, double) ZQR_MULTIPLY(64fc, zqr_64fc)
#undef ZQR_MULTIPLY

/* Conjugates; ConjFlip begins with that of the last element. ConjCcs, ConjPack and ConjPerm make all n values of the
   spectrum of n real numbers from its packed first half (see above). */
#define ZQR_CONJUGATE(t, T, Real)                                     \
    int zqr_dft_r7v_rvosConj_##t(const T* src, T* dst, int len);      \
    int zqr_dft_r7v_rvosConj_##t##_I(T* src_dst, int len);            \
    int zqr_dft_r7v_rvosConjFlip_##t(const T* src, T* dst, int len);  \
    int zqr_dft_r7v_rvosConjCcs_##t(const T* src, T* dst, int n);     \
    int zqr_dft_r7v_rvosConjCcs_##t##_I(T* src_dst, int n);           \
    int zqr_dft_r7v_rvosConjPack_##t(const Real* src, T* dst, int n); \
    int zqr_dft_r7v_rvosConjPack_##t##_I(T* src_dst, int n);          \
    int zqr_dft_r7v_rvosConjPerm_##t(const Real* src, T* dst, int n); \
    int zqr_dft_r7v_rvosConjPerm_##t##_I(T* src_dst, int n);
ZQR_CONJUGATE(16sc, zqr_16sc, short) ZQR_CONJUGATE(32fc, zqr_32fc, float) ZQR_CONJUGATE(64fc, zqr_64fc, double)
#undef ZQR_CONJUGATE

/* Products of packed spectra; PackConj conjugates src_dst first. */
#define ZQR_SPECTRA(t, T)                                                         \
    int zqr_dft_r7v_rvosMulPack_##t(const T* src1, const T* src2, T* dst, int n); \
    int zqr_dft_r7v_rvosMulPack_##t##_I(const T* src, T* src_dst, int n);         \
    int zqr_dft_r7v_rvosMulPerm_##t(const T* src1, const T* src2, T* dst, int n); \
    int zqr_dft_r7v_rvosMulPerm_##t##_I(const T* src, T* src_dst, int n);         \
    int zqr_dft_r7v_rvosMulPackConj_##t##_I(const T* src, T* src_dst, int n);
ZQR_SPECTRA(32f, float) ZQR_SPECTRA(64f, double)
#undef ZQR_SPECTRA

/* Integer products are divided by 2^factor, rounded half to even and saturated. A negative factor multiplies.
   Spectra are rounded down instead. */
#define ZQR_SCALED(name, X, Y, T) \
    int zqr_dft_r7v_rvos##name##_Sfs(const X* src1, const Y* src2, T* dst, int len, int factor);
#define ZQR_SCALED_VECTORS(name, X, T) \
    ZQR_SCALED(name, X, T, T)          \
    int zqr_dft_r7v_rvos##name##_ISfs(const X* src, T* src_dst, int len, int factor);
#define ZQR_SCALED_PRODUCTS(t, T)                                                           \
    ZQR_SCALED_VECTORS(Mul_##t, T, T)                                                       \
    int zqr_dft_r7v_rvosMulC_##t##_Sfs(const T* src, T value, T* dst, int len, int factor); \
    int zqr_dft_r7v_rvosMulC_##t##_ISfs(T value, T* src_dst, int len, int factor);
ZQR_SCALED_PRODUCTS(8u, unsigned char) ZQR_SCALED_PRODUCTS(16s, short) ZQR_SCALED_PRODUCTS(16sc, zqr_16sc)
ZQR_SCALED_PRODUCTS(32s, int) ZQR_SCALED_PRODUCTS(32sc, zqr_32sc)
ZQR_SCALED_VECTORS(Mul_32s32sc, int, zqr_32sc)
ZQR_SCALED_VECTORS(MulPack_16s, short, short) ZQR_SCALED_VECTORS(MulPerm_16s, short, short)
ZQR_SCALED(Mul_16u16s, unsigned short, short, short) ZQR_SCALED(Mul_16s32s, short, short, int)
#undef ZQR_SCALED
#undef ZQR_SCALED_VECTORS
#undef ZQR_SCALED_PRODUCTS
int zqr_dft_r7v_rvosMulC_16s_I(short value, short* src_dst, int len);
int zqr_dft_r7v_rvosMul_16s(const short* src1, const short* src2, short* dst, int len);
int zqr_dft_r7v_rvosMul_16s_I(const short* src, short* src_dst, int len);
int zqr_dft_r7v_rvosMul_8u16u(const unsigned char* src1, const unsigned char* src2, unsigned short* dst, int len);
int zqr_dft_r7v_rvosMul_16s32f(const short* src1, const short* src2, float* dst, int len);
int zqr_dft_r7v_rvosMulC_32f16s_Sfs(const float* src, float value, short* dst, int len, int factor);
/* In the caller's rounding mode; results beyond 32 bits and NaNs become -32768. */
int zqr_dft_r7v_rvosMulC_Low_32f16s(const float* src, float value, short* dst, int len);

/* Radix sort. Floating-point numbers go by their bits: -0 before 0, NaNs at the ends. buffer: as long as the vector.
   The Index forms leave the keys, which lie `stride` bytes apart, and store their order; equal ones keep theirs. */
#define ZQR_SORT(t, T)                                                           \
    int zqr_dft_r7v_rvosSortRadixAscend_##t##_I(T* src_dst, T* buffer, int len); \
    int zqr_dft_r7v_rvosSortRadixDescend_##t##_I(T* src_dst, T* buffer, int len);
#define ZQR_SORT_INDEX(t, T)                                                                                       \
    int zqr_dft_r7v_rvosSortRadixIndexAscend_##t(const T* src, unsigned stride, int* index, int* buffer, int len); \
    int zqr_dft_r7v_rvosSortRadixIndexDescend_##t(const T* src, unsigned stride, int* index, int* buffer, int len);
#define ZQR_SORTS(t, T) ZQR_SORT(t, T) ZQR_SORT_INDEX(t, T)
ZQR_SORTS(8u, unsigned char) ZQR_SORTS(16u, unsigned short) ZQR_SORTS(16s, short) ZQR_SORTS(32u, unsigned)
ZQR_SORTS(32s, int) ZQR_SORTS(32f, float) ZQR_SORT(64f, double)
#undef ZQR_SORT
#undef ZQR_SORT_INDEX
#undef ZQR_SORTS

#ifdef __cplusplus
}
#endif
