// Products of matrices in block sparse rows with vectors, for the block rows first to last
#include "spblas/bsr/product.h"
#include "spblas/common/letters.h"

namespace zqr::spblas {
namespace {

// f(at, k) for register k of n numbers
template <class T, int n, class F> ZQR_INLINE void each_register(F f)
{
    constexpr int size = Pack<T>::size, whole = n / size;
    unroll<whole>([&](auto k) ZQR_LAMBDA { f(At<T, true>{k * size}, k); });
    unroll<n - whole * size>([&](auto k) ZQR_LAMBDA { f(At<T, false>{whole * size + k}, whole + k); });
}

// y = alpha A x + beta y. The sums of a row of blocks stay in registers: those of neighbouring rows side by side if blocks
// lie by columns, else each in parts.
template <int n, bool by_columns, class T>
void multiply_rows(int first, int last, const Blocks<T>& a, T factor, const T* x, T scale, T* y)
{
    const Pack<T> alpha = all(factor), beta = all(scale);
    for (int i = first; i < last; i++) {
        Pack<T> sums[n] = {};
        a.each(i, [&](int j, const T* s) ZQR_LAMBDA {
            const T* xj = x + j * n;
            each_register<T, n>([&](auto at, auto k) ZQR_LAMBDA {
                if constexpr (by_columns) {
                    const auto number = [&](int c) ZQR_LAMBDA { return at.whole ? all(xj[c]) : load1(xj + c); };
                    Pack<T> sum = at.load(s) * number(0);
                    unroll<n - 1>([&](auto c) ZQR_LAMBDA { sum += at.load(s + (c + 1) * n) * number(c + 1); });
                    sums[k] += sum;
                } else {
                    const Pack<T> numbers = at.load(xj);
                    unroll<n>([&](auto r) ZQR_LAMBDA { sums[r] += at.load(s + r * n) * numbers; });
                }
            });
        });
        T* const out = y + i * n;
        const auto finish = [&](auto at, Pack<T> sum) ZQR_LAMBDA {
            const Pack<T> t = sum * alpha;
            at.store(out, scale == 0 ? t : at.load(out) * beta + t);
        };
        if constexpr (by_columns) each_register<T, n>([&](auto at, auto k) ZQR_LAMBDA { finish(at, sums[k]); });
        else unroll<n>([&](auto r) ZQR_LAMBDA { join(sums[r]), finish(At<T, false>{r}, sums[r]); });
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
        if constexpr (n > 0) multiply_rows<n, !l.by_rows()>(from, to, a, *alpha, x, *beta, y);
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
