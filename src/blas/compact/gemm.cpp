// C = alpha op(A) op(B) + beta C for every matrix of a batch.
#include "blas/compact/lanes.h"

namespace zqr::compact {
namespace {

// Real terms are (alpha a) b, complex ones alpha (a b). `adjusted`: a takes part as alpha a, or conjugated.
template <bool adjusted, bool conjugate_b, class T, class V>
ZQR_INLINE void multiply(int m, int n, int k, T alpha, Matrix<T, V> a, Matrix<T, V> b, T beta, Matrix<T, V> c)
{
    using E = Element<T, V>;
    const E alphas = spread<T, V>(alpha), betas = spread<T, V>(beta);
    // With a beta of 0 the old C is never read, so a NaN left in it cannot reach the result; a
    // beta of 1 saves the multiplication.
    const bool clear = beta == 0, keep = beta == 1;
    constexpr int most = is_complex<T> ? 1 : 2;
    // Real products go in blocks of 2 by 2 elements, with single rows and columns at the edges: m
    // = 5 gives rows 0-1, 2-3 and 4.
    in_blocks<most>(n, [&](auto width, int j) __attribute__((always_inline)) {
        constexpr int columns = width;
        in_blocks<most>(m, [&](auto rows, int i) __attribute__((always_inline)) {
            E sum[columns][rows];
            for (int q = 0; q < columns; q++)
                for (int r = 0; r < rows; r++)
                    sum[q][r] = clear ? E{} : keep ? c(i + r, j + q) : betas * c(i + r, j + q);
            Matrix<T, V> x = a.from(i, 0), y = b.from(0, j);
#pragma GCC unroll 4
            // x steps along the rows of op(A), y down the columns of op(B). With k = 0 nothing is
            // added and C becomes beta C.
            for (int left = k; left > 0; left--, x.p += x.column, y.p += y.row) {
                E xs[rows];
                for (int r = 0; r < rows; r++) {
                    xs[r] = hold(x(r, 0));
                    // Scaling a here costs one product per row, which all columns of the block
                    // then share.
                    if constexpr (adjusted) xs[r] = is_complex<T> ? conj(xs[r]) : xs[r] * alphas;
                }
                for (int q = 0; q < columns; q++) {
                    const E yq = hold(conjugate_b ? conj(y(0, q)) : y(0, q));
                    for (int r = 0; r < rows; r++) sum[q][r] += is_complex<T> ? alphas * (xs[r] * yq) : xs[r] * yq;
                }
            }
            for (int q = 0; q < columns; q++)
                for (int r = 0; r < rows; r++) c.set(i + r, j + q, sum[q][r]);
        });
    });
}

// Transposition is settled by views with swapped steps, so multiply sees only plain products;
// conjugation is left to its template arguments.
template <class T>
void gemm(const char* layout, const char* transa, const char* transb, const int* m, const int* n, const int* k,
          const T* alpha, const Real<T>* a, const int* lda, const Real<T>* b, const int* ldb, const T* beta, Real<T>* c,
          const int* ldc, const int* width, const int* count)
{
    // Stored rows read as columns give the transpose, and the transpose of op(A) op(B) is the
    // product of the transposes in reverse. So the operands change places, and m and n too, while
    // each matrix keeps its own trans code.
    if (is(layout, 'R')) return gemm("C", transb, transa, n, m, k, alpha, b, ldb, a, lda, beta, c, ldc, width, count);
    const auto transposed = [](const char* trans) { return is(trans, 'T') || is(trans, 'C'); };
    const bool a_across = transposed(transa), b_across = transposed(transb);
    const int lanes = lanes_of<T>(*width, 1);
    // The third number counts stored columns, not those of op(A): it sets the distance between
    // groups. A 3 by 2 op(A) has 2 of them, or 3 if A is stored transposed.
    const Batch<T> as{a, lanes, *lda, a_across ? *m : *k, a_across}, bs{b, lanes, *ldb, b_across ? *k : *n, b_across},
        cs{c, lanes, *ldc, *n, false};
    const auto run = [=, m = *m, n = *n, k = *k, alpha = *alpha, beta = *beta](auto adjusted, auto conjugate_b) {
        for_matrices<T>(*count / lanes, lanes, [=](auto v, int group, int lane) {
            using V = decltype(v);
            multiply<adjusted, conjugate_b>(m, n, k, alpha, as.template get<V>(group, lane),
                                            bs.template get<V>(group, lane), beta, cs.template get<V>(group, lane));
        });
    };
    constexpr std::true_type yes;
    constexpr std::false_type no;
    // A real matrix has nothing to conjugate, so there 'C' means 'T' and the flag tells whether
    // alpha must be multiplied in.
    const bool adjusted = is_complex<T> ? is(transa, 'C') : !(*alpha == 1);
    if (is_complex<T> && is(transb, 'C')) adjusted ? run(yes, yes) : run(no, yes);
    else adjusted ? run(yes, no) : run(no, no);
}

} // namespace

#define EXPORTS(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_compact, gemm<T>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
