// B = alpha op(A) B or B = alpha B op(A), for triangular A.
#include "blas/level3/trmm.h"
#include "blas/level3/triangular_tile.h"

namespace zqr::blas {
namespace {

// Larger triangles are halved.
template <class T> constexpr int most = is_complex<T> ? 32 : 64;

// A result adds up its terms from the diagonal on, which itself comes last with A on the left. Alpha multiplies a real B
// before, but complex sums.
template <class T, bool left> struct Product {
    const int order;
    const bool forward, unit;
    alignas(64) Unknown<T> x[most<T>];
    Factor<T> alpha, factors[most<T> * (most<T> + 1) / 2];  // in the order of use

    // No result needs a number whose place an earlier one takes.
    template <class Diagonal, class Term, class Finish>
    ZQR_INLINE void for_results(Diagonal diagonal, Term term, Finish finish)
    {
        const int away = forward ? -1 : 1;
        for (int terms = order - 1; terms >= 0; terms--) {
            const int i = forward ? terms : order - 1 - terms;
            // On the left it comes first in one row only: the first of three that fill no group of four.
            const bool diagonal_first = !left || (!forward && terms == 2 && order % 4 == 3);
            if (diagonal_first) diagonal(i);
#pragma GCC unroll 4
            for (int k = 1; k <= terms; k++) term(i, i + k * away);
            if (!diagonal_first) diagonal(i);
            finish(i);
        }
    }

    Product(const TriangularSystem<T>& s, T factor) : order(s.order()), forward(s.forward()), unit(s.unit)
    {
        Factor<T>* next = factors;
        const auto set = [&](int i, int k) { next++->set(left ? s.factor(i, k) : s.factor(k, i)); };
        for_results([&](int i) { if (!unit) set(i, i); }, set, [](int) {});
        alpha.set(factor);
    }

    template <int vectors> __attribute__((noinline)) void run()
    {
        const auto by_alpha = [&](int i) __attribute__((always_inline)) {
            const auto f = alpha.load();
            for (int v = 0; v < vectors; v++) x[i].set(v, x[i].times(f, v));
        };
        for (int i = 0; i < order; i++) {
            if (!is_complex<T>) by_alpha(i);
            else for (int v = 0; v < vectors; v++) x[i].set(v, x[i].part[0][v]);
        }
        const Factor<T>* next = factors;
        Vector<T> sum[vectors] = {};
        const auto add = [&](int, int k) __attribute__((always_inline)) {
            const auto f = next++->load();
            for (int v = 0; v < vectors; v++) sum[v] += x[k].times(f, v);
        };
        const auto diagonal = [&](int i) __attribute__((always_inline)) {
            if (!unit) add(i, i);
            else for (int v = 0; v < vectors; v++) sum[v] += x[i].part[0][v];
        };
        const auto finish = [&](int i) __attribute__((always_inline)) {
            for (int v = 0; v < vectors; v++) x[i].set(v, sum[v]), sum[v] = Vector<T>{};
            if (is_complex<T>) by_alpha(i);
        };
        for_results(diagonal, add, finish);
    }
};

template <bool left, class T> void multiply_small(const TriangularSystem<T>& s, T alpha)
{
    Product<T, left> product(s, alpha);
    run_tiles<left>(s, product);
}
} // namespace

template <class T> void multiply(const TriangularSystem<T>& s, T alpha)
{
    const int order = s.order(), others = s.right_hand_sides();
    if (order <= most<T>) return s.left ? multiply_small<true>(s, alpha) : multiply_small<false>(s, alpha);
    const int half = (order / 2 + 7) & -8, rest = order - half;
    const int first = s.forward() ? rest : 0, second = s.forward() ? 0 : half;  // the first half needs the second
    multiply(s.part(first, half, 0, others), alpha);
    s.add(alpha, second, rest, first, half, 0, others);
    multiply(s.part(second, rest, 0, others), alpha);
}

// ---- Exported names

namespace {

template <class T, bool tests_alpha>
void trmm(const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n,
          const T* alpha, const T* a, const int* lda, T* b, const int* ldb)
{
    if (*m <= 0 || *n <= 0) return;
    if (tests_alpha && *alpha == 0) return scale_matrix(*m, *n, *alpha, b, *ldb);
    multiply({is(side, 'L'), is(uplo, 'U'), !is(diag, 'N'), op_of_product(transa), *m, *n, a, *lda, b, *ldb}, *alpha);
}

template <class T, bool left, Op op>
void diagonal_block(const int* m, const int* n, const T* alpha, const T* a, const int* lda, T* b, const int* ldb,
                    const int* upper, const int* nounit)
{
    if (*m > 0 && *n > 0) multiply({left, *upper != 0, !*nounit, op, *m, *n, a, *lda, b, *ldb}, *alpha);
}
} // namespace

#define EXPORTS(l, T)                                                    \
    template void multiply(const TriangularSystem<T>&, T);               \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##trmm, trmm<T, true>)                \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmm_l1, trmm<T, sizeof(T) == 16>)
ZQR_SDCZ(EXPORTS)
ZQR_EXPORT_AS(zqr_blas_r7v_strmm_l2, trmm<float, false>)
ZQR_EXPORT_AS(zqr_blas_r7v_dtrmm_l2, trmm<double, false>)
ZQR_EXPORT_AS(zqr_blas_r7v_ctrmm_l2, trmm<Cx<float>, false>)

#define DIAGONAL_BLOCKS(l, T)                                                            \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmln, diagonal_block<T, true, Op::plain>)           \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmlt, diagonal_block<T, true, Op::transposed>)      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmlc, diagonal_block<T, true, Op::adjoint>)      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmrn, diagonal_block<T, false, Op::plain>)          \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmrt, diagonal_block<T, false, Op::transposed>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmrc, diagonal_block<T, false, Op::adjoint>)
ZQR_CZ(DIAGONAL_BLOCKS)

} // namespace zqr::blas
