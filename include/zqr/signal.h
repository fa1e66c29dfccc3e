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

#define ZQR_DFT_PLAN(name, kind)                                                     \
    int zqr_dft_r7v_##name##InitAlloc_##kind(zqr_dft_spec** spec, int n, int flag, int hint); \
    int zqr_dft_r7v_##name##GetBufSize_##kind(const zqr_dft_spec* spec, int* size);           \
    int zqr_dft_r7v_##name##Free_##kind(zqr_dft_spec* spec);

/* A plan in the caller's memory, of the sizes that GetSize gives; it is not freed. init is needed for this call only. */
#define ZQR_DFT_PLACED_PLAN(kind)                                                                                   \
    int zqr_dft_r7v_rvosDFTGetSize_##kind(int n, int flag, int hint, int* spec_size, int* init_size, int* buffer_size); \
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

#ifdef __cplusplus
}
#endif
