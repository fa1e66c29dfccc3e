// Compressed sparse vectors x against dense ones: number i of x belongs to y(index[i]), counted from 1. An index may
// come again, so each number is finished before the next one starts.
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

template <class T> void axpyi(const int* count, const T* factor, const T* x, const int* index, T* y)
{
    const int n = *count;
    const T alpha = *factor;
    // A zero alpha leaves y as it is, even where x holds infinities or NaNs.
    if (alpha == 0) return;
    // With index {3, 3}, x {1, 2} and alpha 2, y(3) grows by 2 and then by 4.
    for (int i = 0; i < n; i++) y[index[i] - 1] = x[i] * alpha + y[index[i] - 1];
}

template <class T, bool conjugate = false> ZQR_INLINE T sum_products(int n, const T* x, const int* index, const T* y)
{
    Pack<T> s = {};
    // Only x is read in a row, so its address alone decides the head; y is gathered through index,
    // with y - 1 making up for the count from 1. The sweep has to leave the whole sum in the first
    // lane of s.
    sweep<T>(n, sizeof(T) == 4 ? -1 : peel(x), [&](auto at) {
        s += conj(at.load(x), conjugate) * at.load(y - 1, index);
    }, s);
    return s.first();
}
template <class T> T doti(const int* n, const T* x, const int* index, const T* y)
{
    return sum_products(*n, x, index, y);
}
template <class T, bool conjugate>
void complex_doti(T* result, const int* n, const T* x, const int* index, const T* y)
{
    *result = sum_products<T, conjugate>(*n, x, index, y);
}

template <class T> void gthr(const int* count, const T* y, T* x, const int* index)
{
    for (int i = 0, n = *count; i < n; i++) store1(x + i, load1(y + index[i] - 1));
}
template <class T> void gthrz(const int* count, T* y, T* x, const int* index)
{
    for (int i = 0, n = *count; i < n; i++) {
        // The load must come before the clearing. A repeated index finds the zero: index {2, 2}
        // with y(2) = 5 gives x = {5, 0}.
        store1(x + i, load1(y + index[i] - 1));
        y[index[i] - 1] = 0;
    }
}
template <class T> void sctr(const int* count, const T* x, const int* index, T* y)
{
    // Where an index comes again, the later number of x stays in y.
    for (int i = 0, n = *count; i < n; i++) store1(y + index[i] - 1, load1(x + i));
}

template <class T> void roti(const int* count, T* x, const int* index, T* y, const T* cosine, const T* sine)
{
    const int n = *count;
    const T c = *cosine, s = *sine;
    if (c == 1 && s == 0) return;
    for (int i = 0; i < n; i++) {
        // Both old values are kept, because the new y needs x[i] from before the rotation.
        const T a = x[i], b = y[index[i] - 1];
        x[i] = c * a + s * b;
        y[index[i] - 1] = c * b - s * a;
    }
}
} // namespace

#define ANY(l, T)                                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##axpyi, axpyi<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gthr, gthr<T>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gthrz, gthrz<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##sctr, sctr<T>)
#define REAL(l, T)                                     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##doti, doti<T>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##roti, roti<T>)
// The two differ only in the flag, which conjugates x and not y. The result goes out through a
// pointer, while doti returns it.
#define COMPLEX(l, T)                                              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##dotui, complex_doti<T, false>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##dotci, complex_doti<T, true>)
ZQR_SDCZ(ANY)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
