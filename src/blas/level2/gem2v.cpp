// Two products from one pass over A: y1 := alpha A x1 + beta y1 and y2 := alpha A^H x2 + beta y2.
#include "blas/level2/sweep.h"
#include <zqr/blas.h>

namespace zqr::blas {
namespace {

// Holds the arguments of one call. begin() must run once before add(): it moves the vectors to
// their first elements and applies beta, after which add() only adds to y1 and y2.
template <class T> struct Products {
    int m, n;
    T alpha;
    Full<const T> a;
    const T *x1, *x2;
    int incx1, incx2;
    T beta, *y1, *y2;
    int incy1, incy2;

    // Applies beta; then whether there is more to do.
    bool begin()
    {
        if (m < 1 || n < 1) return false;
        // This answer can be dropped: it depends on alpha alone, and the second call gets the same
        // alpha.
        blas::begin(alpha, n, x1, incx1, beta, m, y1, incy1);
        return blas::begin(alpha, m, x2, incx2, beta, n, y2, incy2);
    }

    void add()
    {
        const bool unit = incx1 == 1 && incx2 == 1 && incy1 == 1 && incy2 == 1;
        // With incy1 = 0 all rows fall on one element of y1, so the last branch gathers them in a
        // Total and stores it once.
        if (unit) add_blocks<left_to_right, 4, 2, 1>(Rows<T>{y1, 1}, 1, false);
        else if (incy1 != 0) add_blocks<"y10", 2, 1>(Rows<T>{y1, incy1}, incx2, true);
        else store1(y1, add_blocks<left_to_right, 2, 1>(Total<T>{load1(y1)}, incx2, false).sum);
    }

private:
    template <Orders orders, int... widths, class Y> ZQR_INLINE Y add_blocks(Y y, int incx, bool singly) const
    {
        const Pack<T> factor = all(alpha);
        in_blocks<widths...>(0, n, [&](auto width, int j) {
            const Columns<T, width> block(a, j);
            Pack<T> t[width], s[width] = {};
            set_factors(t, factor, x1 + j * incx1, incx1);
            // One pass over the block serves both results: t carries alpha x1 into y, while s
            // gathers the products with x2.
            add_and_dot<orders>(m, singly ? -1 : peel(y.guide(block.at[width - 1])), block, t, x2, incx, y, s);
            // Alpha is applied once to each finished sum. y2 is read anew for each column, so with
            // incy2 = 0 the results accumulate.
            for (int k = 0; k < width; k++) y2[(j + k) * incy2] = alpha * s[k].first() + y2[(j + k) * incy2];
        });
        return y;
    }
};

template <class T>
void gem2v(const int* m, const int* n, const T* alpha, const T* a, const int* lda, const T* x1, const int* incx1,
    const T* x2, const int* incx2, const T* beta, T* y1, const int* incy1, T* y2, const int* incy2)
{
    Products<T> p = {*m, *n, *alpha, {a, *lda}, x1, x2, *incx1, *incx2, *beta, y1, y2, *incy1, *incy2};
    if (p.begin()) p.add();
}

// Column by column, for some numbers of columns.
template <class T, auto axpy, auto dotc, int from, int to>
void gem2v_by_columns(const int* m, const int* n, const T* alpha, const T* a, const int* lda, const T* x1,
    const int* incx1, const T* x2, const int* incx2, const T* beta, T* y1, const int* incy1, T* y2, const int* incy2)
{
    // Both bounds belong to the range taken column by column; with 201 and 999, a matrix of 200
    // columns goes to the blocks.
    if (*n < from || *n > to) return gem2v(m, n, alpha, a, lda, x1, incx1, x2, incx2, beta, y1, incy1, y2, incy2);
    Products<T> p = {*m, *n, *alpha, {a, *lda}, x1, x2, *incx1, *incx2, *beta, y1, y2, *incy1, *incy2};
    if (!p.begin()) return;
    const int one = 1;
    for (int j = 0; j < p.n; j++) {
        const T t = p.alpha * p.x1[j * p.incx1];
        T d;
        // The caller's y1 and x2 are passed on, not the moved pointers in p, because BLAS vector
        // routines find the first element for a negative increment themselves. x1 and y2 are
        // indexed here and so come from p.
        axpy(&p.m, &t, p.a(j), &one, y1, incy1);
        dotc(&d, &p.m, p.a(j), &one, x2, incx2);
        p.y2[j * p.incy2] = p.alpha * d + p.y2[j * p.incy2];
    }
}
} // namespace

ZQR_EXPORT_AS(zqr_blas_r7v_sgem2vu, gem2v<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_dgem2vu, gem2v<double>)
ZQR_EXPORT_AS(zqr_blas_r7v_cgem2vc_f, gem2v<Cx<float>>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgem2vc_f, gem2v<Cx<double>>)
ZQR_EXPORT_AS(zqr_blas_r7v_cgem2vc, gem2v_by_columns<Cx<float>, zqr_blas_r7v_xcaxpy, zqr_blas_r7v_xcdotc, 201, 999>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgem2vc, gem2v_by_columns<Cx<double>, zqr_blas_r7v_xzaxpy, zqr_blas_r7v_xzdotc, 1, 799>)

} // namespace zqr::blas
