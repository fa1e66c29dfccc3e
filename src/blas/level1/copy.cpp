// y = x, and the exchange of x and y. Every bit arrives, also those of signalling NaNs.
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

template <class T> void copy(const int* count, const T* x, const int* xstep, T* y, const int* ystep)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    if (n < 1) return;
    // Vectors without gaps may overlap, which memmove allows. The test above keeps a negative
    // count from becoming a huge size.
    if (incx == 1 && incy == 1) {
        memmove(y, x, n * sizeof(T));
        return;
    }
    x = start(x, n, incx), y = start(y, n, incy);
    each(n, incx, y, incy, [&](auto i, auto j) { j.store(y, i.load(x)); });
}

template <class T> void swap(const int* count, T* x, const int* xstep, T* y, const int* ystep)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    if (n < 1) return;
    x = start(x, n, incx), y = start(y, n, incy);
    // Both packs are loaded before either is stored; otherwise the first store could destroy
    // values the second still needs.
    each(n, incx, y, incy, [&](auto i, auto j) {
        const Pack<T> a = i.load(x), b = j.load(y);
        i.store(x, b);
        j.store(y, a);
    });
}
} // namespace

// Both take the count and increments by pointer; swap writes through x too, so its x is not const.
#define MOVES(l, T)                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##copy, copy<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##swap, swap<T>)
ZQR_SDCZ(MOVES)

} // namespace zqr::blas
