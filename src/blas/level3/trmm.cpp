// B = alpha op(A) B or B = alpha B op(A), for triangular A.
#include "blas/level3/trmm.h"
#include "blas/level3/triangular_tile.h"

namespace zqr::blas {
namespace {

// A result adds up its terms from the diagonal on, which itself comes last with A on the left. Alpha multiplies B
// before if it is real, and the sums if it is complex.
template <class T, bool left> struct Product : TriangularTile<T, left> {
    using Tile = TriangularTile<T, left>;
    using Tile::x, Tile::order, Tile::forward, Tile::signs;
    const bool unit;
    const T alpha;

    Product(const TriangularSystem<T>& s, T factor) : Tile(s), unit(s.unit), alpha(Tile::own_factor(factor)) {}

    // No result needs a number whose place an earlier one takes.
    template <class Diagonal, class Add, class Finish>
    ZQR_INLINE void for_results(Diagonal diagonal, Add add, Finish finish)
    {
        const int away = forward ? -1 : 1;
        for (int terms = order - 1; terms >= 0; terms--) {
            const int i = forward ? terms : order - 1 - terms;
            // On the left it comes first in one row only: the first of three that fill no group of four.
            const bool diagonal_first = !left || (!forward && terms == 2 && order % 4 == 3);
            if (diagonal_first) diagonal(i);
            add(i, i + away, terms, away);
            if (!diagonal_first) diagonal(i);
            finish(i);
        }
    }

    void arrange()
    {
        Twice<T>* next = Tile::factors;
        const auto copy = [&](int i, int k, int count, int step) { Tile::copy(next, i, k, count, step); };
        for_results([&](int i) { if (!unit) copy(i, i, 1, 1); }, copy, [](int) {});
    }

    template <int vectors, bool arranged> [[gnu::noinline]] void run()
    {
        const Factor<T> by_alpha(&alpha);
        for (int i = 0; i < order; i++)
            for (int v = 0; v < vectors; v++) {
                const Vector<T> b = x[i].part[0][v];
                x[i].set(v, is_complex<T> ? b : Tile::product(by_alpha, b), signs);
            }
        const Twice<T>* next = Tile::factors;
        Vector<T> sum[vectors] = {};
        const auto add = [&](int i, int k, int count, int step) ZQR_LAMBDA {
            Tile::template add<vectors, arranged>(sum, next, i, k, count, step);
        };
        const auto diagonal = [&](int i) ZQR_LAMBDA {
            if (!unit) add(i, i, 1, 1);
            else for (int v = 0; v < vectors; v++) sum[v] += x[i].part[0][v];
        };
        for_results(diagonal, add, [&](int i) ZQR_LAMBDA {
            for (int v = 0; v < vectors; v++) {
                x[i].set(v, is_complex<T> ? Tile::product(by_alpha, sum[v]) : sum[v], signs);
                sum[v] = Vector<T>{};
            }
        });
    }
};

// The same for a small A on the right
template <class T> void multiply_in_registers(const TriangularSystem<T>& s, T alpha)
{
    const auto multiply = [unit = s.unit, by_alpha = By<T>(alpha)]<int order>(
                              Pack<T> (&x)[order], const By<T> (&f)[order][order]) ZQR_LAMBDA {
        if (!is_complex<T>) for (auto& b : x) b = by_alpha(b);
        for (int i = order - 1; i >= 0; i--) {
            Pack<T> sum = Pack<T>{} + (unit ? x[i] : f[i][i](x[i]));
            for (int k = i - 1; k >= 0; k--) sum += f[i][k](x[k]);
            x[i] = is_complex<T> ? by_alpha(sum) : sum;
        }
    };
    in_registers(s, [](T d) { return d; }, multiply);
}

template <bool left, class T> void multiply_small(const TriangularSystem<T>& s, T alpha)
{
    if (!left && s.order() <= most_in_registers) return multiply_in_registers(s, alpha);
    Product<T, left> product(s, alpha);
    run_tiles<left>(s, product);
}
} // namespace

template <class T> void multiply(const TriangularSystem<T>& s, T alpha)
{
    const int order = s.order(), others = s.right_hand_sides();
    if (order <= most_unknowns<T>) return s.left ? multiply_small<true>(s, alpha) : multiply_small<false>(s, alpha);
    const int half = (order / 2 + 7) & -8, rest = order - half;
    const int first = s.forward() ? rest : 0, second = s.forward() ? 0 : half;  // the first half needs the second
    multiply(s.part(first, half, 0, others), alpha);
    s.add(alpha, second, rest, first, half, 0, others);
    multiply(s.part(second, rest, 0, others), alpha);
}

// ---- Exported names

namespace {

// Only the public product, and the outer level of double complex numbers, clear B for an alpha of 0. The other levels
// leave that to whoever calls them.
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
