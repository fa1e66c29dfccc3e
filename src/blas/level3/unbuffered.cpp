// The same products without work memory, by plain loops.
#include "blas/gemm/pack.h"
#include "blas/level3/factors.h"
#include "common/simd.h"

namespace zqr::blas {
namespace {

// A real factor multiplies the parts separately. As a complex number with imaginary part 0 it
// would turn 2 * (inf, 1) into (inf, NaN) instead of (inf, 2).
template <class T> ZQR_INLINE T times(Real<T> f, T t)
{
    if constexpr (is_complex<T>) return {f * t.re, f * t.im};
    else return f * t;
}
template <class T> ZQR_INLINE Cx<T> times(Cx<T> f, Cx<T> t) { return f * t; }

// C = beta C + alpha op(X) op(Y) + ..., on one triangle. A real beta makes a complex C Hermitian.
template <class T, class Alpha, class Beta, int products> struct TriangleUpdate {
    static constexpr bool hermitian = is_complex<T> && !is_complex<Beta>;
    struct Product {
        Op op_x, op_y;
        const T* x;
        int ldx;
        const T* y;
        int ldy;
    };

    bool upper;
    int n, k;
    Alpha alpha;  // of the first product; a Hermitian update has its conjugate in the second
    Product product[products];
    // Lets by_columns pass over a step whose numbers of Y are all zero, so that an infinity or NaN
    // in that column of X does not reach C. by_dots takes no notice of it.
    bool skip_zeros;
    Beta beta;
    T* c;
    int ldc;

    // op(X) is stored by columns, which are added to those of C.
    void by_columns() const
    {
        if (hermitian || !(beta == 1)) scale_triangle(upper, n, beta, c, ldc);
        for (int j = 0; j < n; j++) {
            // With n = 5 and j = 2 the upper triangle holds rows 0 to 2 of this column, the lower
            // one rows 2 to 4. X is read from the same first row on.
            const int first = upper ? 0 : j, rows = upper ? j + 1 : n - j;
            T* cj = c + first + j * ldc;
            for (int l = 0; l < k; l++) {
                Pack<T> factor[products];
                bool zero = skip_zeros;
                for (int p = 0; p < products; p++) {
                    const Product& q = product[p];
                    const T y = q.op_y == Op::plain ? q.y[l + j * q.ldy] : q.y[j + l * q.ldy];
                    // With two products both numbers must be zero, since one sweep adds the two
                    // columns together.
                    zero = zero && y == 0;
                    const T t = times(hermitian && p ? conj(alpha) : alpha, q.op_y == Op::adjoint ? conj(y) : y);
                    factor[p] = all(t);
                }
                if (zero) continue;
                sweep<T>(rows, 0, [&](auto at) {
                    Pack<T> sum = at.load(cj);
                    for (int p = 0; p < products; p++)
                        sum += at.load(product[p].x + first + l * product[p].ldx) * factor[p];
                    at.store(cj, sum);
                });
            }
            // The diagonal of a Hermitian matrix is real, but rounding can leave a small imaginary
            // part in the sums.
            if constexpr (hermitian) c[j + j * ldc].im = 0;
        }
    }

    // op(X) is stored by rows. The steps of a sum are in the lanes, from a boundary of the last operand on; single
    // numbers of a Y that is stored by rows go one by one.
    template <int rows> void dots(int i, int j, bool in_order = false) const
    {
        const Product& last = product[products - 1];
        const int boundary = last.op_y == Op::plain ? peel(last.y + j * last.ldy)
                           : sizeof(T) == 4 ? -1 : peel(last.x + (i + rows - 1) * last.ldx);
        // Row r of product p is at p * rows + r: with two rows, the second product starts at
        // sums[2].
        Pack<T> sums[products * rows] = {};
        sweep<T>(k, in_order ? -1 : boundary, [&](auto at) {
            for (int p = 0; p < products; p++) {
                const Product& q = product[p];
                // At most one operand is conjugated in the loop. If op_y is adjoint, the finished
                // sum is conjugated instead: x conj(y) is summed as conj(x) y, and conj(x) conj(y)
                // as x y, before the conj below.
                const bool opposite = (q.op_x == Op::adjoint) != (q.op_y == Op::adjoint);
                const Pack<T> y = q.op_y == Op::plain ? at.load(q.y + j * q.ldy) : at.load(q.y + j, q.ldy);
                for (int r = 0; r < rows; r++)
                    sums[p * rows + r] += conj(at.load(q.x + (i + r) * q.ldx), opposite) * y;
            }
        }, sums);
        for (int r = 0; r < rows; r++) {
            T s = sums[r].first();
            if (product[0].op_y == Op::adjoint) s = conj(s);
            // Two symmetric products share alpha, so their sums are joined before the
            // multiplication. Hermitian ones need alpha and its conjugate; the second is added
            // last, after beta C.
            if (products == 2 && !hermitian) s += sums[rows + r].first();
            T &to = c[i + r + j * ldc], sum = times(alpha, s);
            // With beta 0 the old C is not read into the result, so it may hold NaN or nothing
            // meaningful.
            if (!(beta == 0)) sum = (beta == 1 ? to : times(beta, to)) + sum;
            if (products == 2 && hermitian) sum += times(conj(alpha), sums[rows + r].first());
            to = sum;
            if constexpr (hermitian) if (i + r == j) to.im = 0;
        }
    }
    void by_dots() const
    {
        constexpr bool apart = hermitian && products == 1;  // the diagonal: sums of squares, taken in order
        for (int j = 0; j < n; j++) {
            // If the diagonal is apart, the pairs must stop short of it, or it would be updated
            // twice. With n = 4 and j = 2, upper takes rows 0 and 1 and lower row 3, then row 2
            // follows by itself.
            const int end = upper ? j + !apart : n;
            int i = upper ? 0 : j + apart;
            for (; i + 2 <= end; i += 2) dots<2>(i, j);
            if (i < end) dots<1>(i, j);
            if (apart) dots<1>(j, j, true);
        }
    }

    void run() const
    {
        // With k = 0 and another beta no separate case is needed: the sums are empty and beta C
        // remains.
        if (n <= 0 || ((alpha == 0 || k == 0) && beta == 1)) return;
        if (alpha == 0) scale_triangle(upper, n, beta, c, ldc);
        else if (product[0].op_x == Op::plain) by_columns();
        else by_dots();
    }
};

} // namespace

template <class T, class Scalar>
void rank_k_unbuffered(const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, const T* a,
                       const int* lda, const Scalar* beta, T* c, const int* ldc)
{
    using Update = TriangleUpdate<T, Scalar, Scalar, 1>;
    const Op across = Update::hermitian ? Op::adjoint : Op::transposed;
    // Whatever is not N counts as transposed, or as adjoint for a Hermitian C. One of the two
    // operands is thus plain and the other is not, so N leads to by_columns and the rest to
    // by_dots.
    const bool plain = is(trans, 'N');
    const Op left = plain ? Op::plain : across, right = plain ? across : Op::plain;
    Update{is(uplo, 'U'), *n, *k, *alpha, {{left, right, a, *lda, a, *lda}}, true, *beta, c, *ldc}.run();
}

template <class T, class Beta>
void rank_2k_unbuffered(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, const T* a,
                        const int* lda, const T* b, const int* ldb, const Beta* beta, T* c, const int* ldc)
{
    using Update = TriangleUpdate<T, T, Beta, 2>;
    const Op across = Update::hermitian ? Op::adjoint : Op::transposed;
    const bool plain = is(trans, 'N');
    const Op left = plain ? Op::plain : across, right = plain ? across : Op::plain;
    // The second product is the first with A and B exchanged. Its conjugated alpha, for a
    // Hermitian C, is supplied by the loops, not here.
    Update{is(uplo, 'U'), *n, *k, *alpha, {{left, right, a, *lda, b, *ldb}, {left, right, b, *ldb, a, *lda}}, true,
           *beta, c, *ldc}.run();
}

template <class T>
void triangular_part_unbuffered(const char* uplo, const char* transa, const char* transb, const int* n, const int* k,
                                const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta,
                                T* c, const int* ldc)
{
    // Both operations are free here, so by_dots may meet a Y stored by rows. Zeros of B are not
    // skipped: an infinity in A times zero must still give NaN.
    TriangleUpdate<T, T, T, 1>{is(uplo, 'U'), *n, *k, *alpha, {{op<T>(transa), op<T>(transb), a, *lda, b, *ldb}}, false,
                               *beta, c, *ldc}.run();
}

namespace {

// C = beta C + alpha A B, on the right side alpha B A, with a symmetric or Hermitian A of which one triangle is stored.
template <class T, bool hermitian>
void symmetric_product(const char* side, const char* uplo, const int* m_, const int* n_, const T* alpha_, const T* a,
                       const int* lda_, const T* b, const int* ldb_, const T* beta_, T* c, const int* ldc_)
{
    const int m = *m_, n = *n_, lda = *lda_, ldb = *ldb_, ldc = *ldc_;
    const T alpha = *alpha_, beta = *beta_;
    if (m <= 0 || n <= 0) return;
    if (alpha == 0) return scale_matrix(m, n, beta, c, ldc);
    const bool upper = is(uplo, 'U'), clear = beta == 0;
    // The imaginary part of a Hermitian diagonal is ignored, whatever is stored there.
    const auto diagonal = [&](int i) {
        const T t = a[i + i * lda];
        if constexpr (hermitian) return t.re;
        else return t;
    };
    for (int j = 0; j < n; j++, c += ldc) {
        if (is(side, 'L')) {
            const T* bj = b + j * ldb;
            for (int step = 0; step < m; step++) {
                // Each stored column i serves twice: as a column it updates the entries already
                // begun, and as row i it gives the sum for c[i]. Hence the direction: with m = 3
                // and upper, i = 2 adds to c[0] and c[1], which have had their beta. The other way
                // round, beta would also scale sums already added.
                const int i = upper ? step : m - 1 - step, first = upper ? 0 : i + 1;
                const T *ai = a + first + i * lda, t = alpha * bj[i];
                T* ci = c + first;
                Pack<T> sum = {};
                sweep<T>(step, peel(ci), [&](auto at) {
                    const Pack<T> x = at.load(ai);
                    at.store(ci, at.load(ci) + x * all(t));
                    sum += conj(x, hermitian) * at.load(bj + first);
                }, sum);
                const T own = times(diagonal(i), t);
                // c[i] gets its beta here, once, before later steps add to it.
                c[i] = (clear ? own : beta * c[i] + own) + alpha * sum.first();
            }
        } else {
            // Column by column of B, two at a time; its own comes first.
            const auto factor = [&](int l) {
                // Entry (l, j) is stored if it lies in the given triangle, else (j, l) stands for
                // it, conjugated if Hermitian. With upper and j = 2, l = 0 reads a(0, 2) and l = 3
                // reads a(2, 3). l is never j.
                const bool stored = upper == (l < j);
                const T t = stored ? a[l + j * lda] : a[j + l * lda];
                return all(alpha * (hermitian && !stored ? conj(t) : t));
            };
            // The column's own term goes first because this sweep also applies beta; the later
            // ones only add to C.
            const Pack<T> own = all(times(diagonal(j), alpha));
            sweep<T>(m, 0, [&](auto at) {
                const Pack<T> t = at.load(b + j * ldb) * own;
                at.store(c, clear ? t : at.load(c) * all(beta) + t);
            });
            // Numbers the columns without j: for n = 4 and j = 1, q = 0, 1, 2 gives 0, 2, 3. The
            // first two make a pair and 3 is left alone; l1 then repeats l0 just to be a valid
            // index, and its factor is not used.
            const auto other = [=](int q) { return q + (q >= j); };
            for (int q = 0; q < n - 1; q += 2) {
                const bool two = q + 1 < n - 1;
                const int l0 = other(q), l1 = two ? other(q + 1) : l0;
                const Pack<T> f0 = factor(l0), f1 = factor(l1);
                sweep<T>(m, 0, [&](auto at) {
                    Pack<T> t = at.load(c) + at.load(b + l0 * ldb) * f0;
                    if (two) t += at.load(b + l1 * ldb) * f1;
                    at.store(c, t);
                });
            }
        }
    }
}
} // namespace

#define RANK_K(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##syrk_nobufs, rank_k_unbuffered<T, T>)
RANK_K(d, double) ZQR_CZ(RANK_K)
ZQR_EXPORT_AS(zqr_blas_r7v_cherk_nobufs, rank_k_unbuffered<Cx<float>, float>)
template decltype(rank_k_unbuffered<float, float>) rank_k_unbuffered;
template decltype(rank_k_unbuffered<Cx<double>, double>) rank_k_unbuffered;

// The type of beta selects the form: T gives the symmetric update, a real beta with complex T the
// Hermitian one, although alpha stays complex in both.
#define RANK_2K(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##syr2k_nobufs, rank_2k_unbuffered<T, T>)
ZQR_SD(RANK_2K) RANK_2K(c, Cx<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_cher2k_nobufs, rank_2k_unbuffered<Cx<float>, float>)
template decltype(rank_2k_unbuffered<Cx<double>, Cx<double>>) rank_2k_unbuffered;
template decltype(rank_2k_unbuffered<Cx<double>, double>) rank_2k_unbuffered;

#define GEMMT(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemmt_nobufs, triangular_part_unbuffered<T>)
#define SYMM(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_pst, symmetric_product<T, false>)
// For complex types only, as the Hermitian diagonal reads t.re, which a real number does not have.
#define HEMM(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##hemm_nobufs, symmetric_product<T, true>)
ZQR_SDCZ(GEMMT)
ZQR_SDCZ(SYMM)
ZQR_CZ(HEMM)

} // namespace zqr::blas
