// Products of matrices in block sparse rows with vectors, for the block rows first to last
#include "spblas/bsr/product.h"
#include "spblas/common/letters.h"

namespace zqr::spblas {
namespace {

// y = alpha A x + beta y. The sums of a row of blocks stay in registers.
template <int n, class T> void multiply_rows(int first, int last, const Blocks<T>& a, T factor, const T* x, T scale, T* y)
{
    const Pack<T> alpha = all(factor), beta = all(scale);
    const int down = a.by_columns ? 1 : n, right = a.by_columns ? n : 1;
    for (int i = first; i < last; i++) {
        Pack<T> sums[n] = {};
        a.each(i, [&](int j, const T* s) ZQR_LAMBDA {
            unroll<n>([&](auto r) ZQR_LAMBDA {
                Pack<T> sum = load1(s + r * down) * load1(x + j * n);
                unroll<n - 1>([&](auto c) ZQR_LAMBDA { sum += load1(s + r * down + (c + 1) * right) * load1(x + j * n + c + 1); });
                sums[r] += sum;
            });
        });
        for (int r = 0; r < n; r++) {
            T* const out = y + i * n + r;
            const Pack<T> t = sums[r] * alpha;
            store1(out, scale == 0 ? t : load1(out) * beta + t);
        }
    }
}

template <class T, Letters l>
void bsr_gemvout_par(const int* first, const int* last, int, const int* lb, const T* alpha, const T* val, const int* indx,
                     const int* pntrb, const int* pntre, const T* x, const T* beta, T* y)
{
    const int size = *lb, from = *first - 1, to = *last;
    if (to <= from) return;
    const Blocks<T> a = {to, size, val, indx, pntrb, pntre, l.first_index(), !l.by_rows()};
    with_size<2, 3, 4, 5, 6>(size, [&](auto n) {
        if constexpr (n > 0) multiply_rows<n>(from, to, a, *alpha, x, *beta, y);
        else {
            constexpr BlockRounding rounding = {{Alpha::entry, true}, {Alpha::vector, false}, {}, false};
            scale(*beta, y + from * size, 0, 1, (to - from) * size);
            multiply_blocks<0, rounding>(from, to, a, {BlockUses::all, {true}, {}, BlockUses::none, false}, *alpha,
                                         ByColumns<T, 1>{const_cast<T*>(x), 0}, ByColumns<T, 1>{y, 0});
        }
    });
}

// Small blocks are summed before alpha, larger ones get it with each element or with the vector.
constexpr BlockRounding symmetric_rounding(int size, bool by_columns)
{
    constexpr BlockRounding::Line later = {Alpha::later, false};
    if (size && size < 5) return {later, later, later, false};
    return {{Alpha::entry, by_columns && !size}, {Alpha::vector, false}, {Alpha::entry, !size}, true};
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
    const BlockUses uses = {lower ? BlockUses::lower : BlockUses::upper, {true}, {true}, BlockUses::apart, false};
    // For upper triangles the vectors begin at row `first`.
    const int skipped = lower ? 0 : from * size;
    with_size<2, 3, 4, 5, 6>(size, [&](auto n) {
        multiply_blocks<n, symmetric_rounding(n, by_columns)>(from, to, a, uses, *alpha, ByColumns<T, 1>{const_cast<T*>(x) - skipped, 0},
                                                              ByColumns<T, 1>{y - skipped, 0});
    });
}
} // namespace

ZQR_SPBLAS_BSR_PRODUCTS(ZQR_SPBLAS_EXPORT)

} // namespace zqr::spblas
