// Products of matrices in block sparse rows with vectors, for the block rows first to last
#include "spblas/bsr/product.h"
#include "spblas/common/letters.h"

namespace zqr::spblas {
namespace {

// Plain real numbers would take a fifth longer in small blocks.
template <class T> using Vector = Columns<T, 1, false, false, Pack<T>>;

// y = alpha A x + beta y
template <class T, Letters l>
void bsr_gemvout_par(const int* first, const int* last, int, const int* lb, const T* alpha, const T* val,
                     const int* indx, const int* pntrb, const int* pntre, const T* x, const T* beta, T* y)
{
    const int size = *lb, from = *first - 1, to = *last;
    if (to <= from) return;
    const Blocks<T> a = {to, size, val, indx, pntrb, pntre, l.first_index(), !l.by_rows()};
    with_size<2, 3, 4, 5, 6>(size, [&](auto n) {
        if constexpr (n > 0) {
            const bool cleared = *beta == 0;
            const Pack<T> factor = all(*alpha), old = all(*beta);
            multiply_rows<n, !l.by_rows()>(from, to, a, x, [&](int i, auto at, Pack<T> sum) ZQR_LAMBDA {
                T* const out = y + i * n;
                const Pack<T> t = sum * factor;
                at.store(out, cleared ? t : at.load(out) * old + t);
            });
        } else {
            scale(*beta, y + from * size, 0, 1, (to - from) * size);
            const BlockUses general = {BlockUses::all, {true}, {}, BlockUses::none};
            multiply_blocks<0, alpha_on_both({true, false, false})>(
                from, to, a, general, *alpha, Vector<T>{const_cast<T*>(x), 0}, Vector<T>{y, 0});
        }
    });
}

// Blocks of up to 4 rows are summed before alpha. Larger ones get it with each element or with the vector, and those of
// 7 and more take as many sums as a register has numbers.
constexpr BlockRounding symmetric_rounding(int constant_size, bool lanes, bool by_columns)
{
    return constant_size ? alpha_last : alpha_on_both({lanes && by_columns, false, lanes});
}

// y += alpha A x for symmetric A. This adds to y outside the rows first to last, too.
template <class T, Letters l>
void bsr_mvout_par(const int* first, const int* last, int, const int* lb, const T* alpha, const T* val, const int* indx,
                   const int* pntrb, const int* pntre, const T* x, T* y)
{
    constexpr bool lower = l.triangle == 'l', by_columns = !l.by_rows();
    const int size = *lb, from = *first - 1, to = *last;
    if (to <= from) return;
    const Blocks<T> a = {to, size, val, indx, pntrb, pntre, l.first_index(), by_columns};
    const BlockUses uses = {lower ? BlockUses::lower : BlockUses::upper, {true}, {true}, BlockUses::apart};
    // For upper triangles the vectors begin at row `first`.
    const int skipped = lower ? 0 : from * size;
    with_size<2, 3, 4>(size, [&](auto n) {
        const auto run = size < 7
            ? multiply_blocks<n, symmetric_rounding(n, false, by_columns), T, Vector<T>>
            : multiply_blocks<n, symmetric_rounding(n, true, by_columns), T, Vector<T>>;
        run(from, to, a, uses, *alpha, {const_cast<T*>(x) - skipped, 0}, {y - skipped, 0});
    });
}
} // namespace

ZQR_SPBLAS_BSR_PRODUCTS(ZQR_SPBLAS_EXPORT)

} // namespace zqr::spblas
