// Products of a real triangle without blocks, buffers or limits. Callers rely on their rounding: terms add up in the
// order written here.
#include "blas/level2/product.h"
#include "blas/level3/trmm.h"

namespace zqr::blas {
namespace {

// B = op(A) B, one or two rows at a time. These gather the terms of the rows after them, in as many sums as a register
// has lanes, or hand theirs out to the rows before them. What the rows have from each other comes first or last.
template <int together, bool gather, class T, class Column>
void multiply_left(const TriangularSystem<T>& s, Column column, bool own_last = false)
{
    const bool plain = s.op == Op::plain, lower = s.forward();
    const auto factor = [&](int i, int k) { return plain ? column(k)[i] : column(i)[k]; };
    for (int j = 0; j < s.n; j++) {
        T* const b = s.b + j * s.ldb;
        const T* guide = s.b + std::min(j | (together - 1), s.n - 1) * s.ldb;
        blocks(s.m, together, !lower, [&](Block x) {
            const int i = x.at, last = i + x.size - 1;
            Pack<T> sum[together];
            std::fill_n(sum, together, all(T(-0.0)));  // keeps the sign of a zero that is all there is
            const auto add_own = [&] {
                if (last > i && lower) sum[together - 1] += load1(b + i) * all(factor(last, i));
                if (last > i && !lower) sum[0] += load1(b + last) * all(factor(i, last));
                for (int r = 0; r < x.size; r++)
                    sum[r] += load1(b + i + r) * all(s.unit ? T(1) : factor(i + r, i + r));
            };
            if (!own_last) add_own();
            if constexpr (gather) {
                const int peeled = plain ? -x.rest & (Pack<T>::size - 1) : peel(guide + x.rest);
                sweep<T>(x.left, peeled, [&](auto at) {
                    const Pack<T> y = at.load(b + x.rest);
                    for (int r = 0; r < together; r++)
                        sum[r] += y * (plain ? at.load(s.a + i + r + x.rest * s.lda, s.lda)
                                             : at.load(column(i + r) + x.rest));
                }, sum);
            } else {
                const T *first = column(i), *second = column(last), t = b[i], u = b[last];
                for (int k = s.upper ? 0 : last + 1, end = s.upper ? i : s.m; k < end; k++)
                    b[k] += last > i ? first[k] * t + second[k] * u : first[k] * t;
            }
            if (own_last) add_own();
            for (int r = 0; r < x.size; r++) store1(b + i + r, sum[r]);
        });
    }
}

// B = alpha B op(A). Transposed, the terms of a column come nearest first, else in the order of the columns.
template <class T, class Column> void multiply_right(const TriangularSystem<T>& s, Column column, T alpha)
{
    const bool plain = s.op == Op::plain;
    blocks(s.n, 1, !s.forward(), [&](Block x) {
        const int j = x.at, step = x.rest > j || plain ? 1 : -1, first = step > 0 ? x.rest : j - 1;
        const auto factor = [&](int k) { return all(alpha * (plain ? column(j)[k] : column(k)[j])); };
        const Pack<T> diagonal = s.unit ? all(alpha) : factor(j);
        T* b = s.b + j * s.ldb;
        sweep<T>(s.m, 0, [&](auto at) {
            Pack<T> sum = at.load(b) * diagonal;
            for (int i = 0; i < x.left; i++) {
                const int k = first + i * step;
                sum += at.load(s.b + k * s.ldb) * factor(k);
            }
            at.store(b, sum);
        });
    });
}

template <class T> void scale(const TriangularSystem<T>& s, T alpha)
{
    for (int j = 0; j < s.n; j++)
        for (int i = 0; i < s.m; i++) s.b[i + j * s.ldb] *= alpha;
}

template <class T>
void inner(const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n,
           const T* alpha, const T* a, const int* lda, T* b, const int* ldb)
{
    const TriangularSystem<T> s{is(side, 'L'), is(uplo, 'U'), !is(diag, 'N'), op_of_product(transa), *m, *n, a, *lda, b,
                                *ldb};
    const Full<const T> column{a, *lda};
    if (!s.left) multiply_right(s, column, *alpha);
    else if (s.op == Op::plain) scale(s, *alpha), multiply_left<1, false>(s, column);
    else multiply_left<1, true>(s, column), scale(s, *alpha);
}

template <class T, bool upper, Op op>
void left_block(const char* diag, const int* m, const int* n, const T* alpha, const T* a, const int* lda, T* b,
                const int* ldb)
{
    if (*m <= 0 || *n <= 0) return;
    scale_matrix(*m, *n, *alpha, b, *ldb);
    if (*alpha == 0) return;
    const TriangularSystem<T> s{true, upper, is(diag, 'U'), op, *m, *n, a, *lda, b, *ldb};
    multiply_left<2, true>(s, Full<const T>{a, *lda});
}
} // namespace

template <class T> void multiply_packed(const TriangularSystem<T>& s, T alpha)
{
    const Packed<const T> column{s.a, (unsigned)s.order(), s.upper};
    if (!s.left) return multiply_right(s, column, alpha);
    scale_matrix(s.m, s.n, alpha, s.b, s.ldb);
    if (s.op != Op::plain) return multiply_left<2, true>(s, column, s.upper);
    const int fours = s.n & -4;
    multiply_left<2, false>(s.part(0, s.m, 0, fours), column);
    multiply_left<1, false>(s.part(0, s.m, fours, s.n - fours), column);
}
template void multiply_packed(const TriangularSystem<float>&, float);
template void multiply_packed(const TriangularSystem<double>&, double);

#define LEFT_BLOCKS(prefix, T)                                             \
    ZQR_EXPORT_AS(prefix##_lln, left_block<T, false, Op::plain>)           \
    ZQR_EXPORT_AS(prefix##_llt, left_block<T, false, Op::transposed>)      \
    ZQR_EXPORT_AS(prefix##_lun, left_block<T, true, Op::plain>)            \
    ZQR_EXPORT_AS(prefix##_lut, left_block<T, true, Op::transposed>)
LEFT_BLOCKS(zqr_blas_r7v_strmml, float)
LEFT_BLOCKS(zqr_blas_r7v_dtrmml, double)
LEFT_BLOCKS(zqr_blas_r7v_dtrmml2x2, double)
ZQR_EXPORT_AS(zqr_blas_r7v_strmm_inn, inner<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_dtrmm_inn, inner<double>)

} // namespace zqr::blas
