// c = alpha op(a) + beta op(b). c may be the operand that is not transposed.
#include "trans/operation.h"
#include "trans/tiles.h"

namespace zqr::trans {
namespace {

// m and n are the shape of the result, line by line. If only one operand is transposed it must be
// the second: the first branch reads both operands straight, and add_any orders them accordingly.
template <class T, Op x, Op y>
void add(size_t m, size_t n, T alpha, const T* p, size_t ldp, T beta, const T* q, size_t ldq, T* c, size_t ldc)
{
    const Scaled<T, conjugates(x)> f(alpha);
    const Scaled<T, conjugates(y)> g(beta);
    if constexpr (!transposes(y)) {
        // Elements are read before the one at the same place is written, so c may be p or q here.
        for (; m--; p += ldp, q += ldq, c += ldc)
            sweep<T>(n, 0, [=](auto at) { at.store(c, f(at.load(p)) + g(at.load(q))); });
        return;
    }
    // Tile by tile, in squares as wide as a cache line
    constexpr size_t size = Pack<T>::size, side = block<T>;
    const size_t rows = m / size * size, columns = n / size * size;
    // Reads the transposed operand at the mirrored place. If both are transposed, they are added
    // first, which saves one transposition per tile.
    const auto add_tile = [=](auto at) ZQR_LAMBDA {
        const auto b = apply(g, at.mirrored().load(q, ldq));
        if constexpr (transposes(x)) at.store(c, ldc, transposed(apply(f, at.mirrored().load(p, ldp)) + b));
        else at.store(c, ldc, apply(f, at.load(p, ldp)) + transposed(b));
    };
    for (size_t i0 = 0; i0 < rows; i0 += side)
        for (size_t j0 = 0; j0 < columns; j0 += side)
            for (size_t i = i0; i < std::min(i0 + side, rows); i += size)
                if (j0 + side <= columns)
                    unroll<side / size>([&](auto k) ZQR_LAMBDA { add_tile(TileAt<T, size>{i, j0 + k * size}); });
                else for (size_t j = j0; j < columns; j += size) add_tile(TileAt<T, size>{i, j});
    // What whole tiles leave over, element by element. With size 4, m = 10 and n = 7, tiles cover
    // 8 rows and 4 columns; rows 0 to 7 still need columns 4 to 6, rows 8 and 9 all seven.
    for (size_t i = 0; i < m; i++)
        for (size_t j = i < rows ? columns : 0; j < n; j++) add_tile(TileAt<T, 1>{i, j});
}

template <class T> using Add = decltype(add<T, Op::plain, Op::plain>);

// The kernel for these operations; the first is not after the second.
template <class T> Add<T>* kernel(Op x, Op y)
{
    // Real types have no conjugated kernels, so these combinations are only instantiated for
    // complex ones.
    if constexpr (is_complex<T>) {
        if (x == Op::conjugated) {
            if (y == Op::conjugated) return add<T, Op::conjugated, Op::conjugated>;
            if (y == Op::plain) return add<T, Op::conjugated, Op::plain>;
            return y == Op::transposed ? add<T, Op::conjugated, Op::transposed> : add<T, Op::conjugated, Op::adjoint>;
        }
        if (y == Op::adjoint) {
            if (x == Op::plain) return add<T, Op::plain, Op::adjoint>;
            return x == Op::transposed ? add<T, Op::transposed, Op::adjoint> : add<T, Op::adjoint, Op::adjoint>;
        }
    }
    // Nothing conjugated is left here, and with y plain the order of the operands leaves only
    // plain for x.
    if (y == Op::plain) return add<T, Op::plain, Op::plain>;
    return x == Op::plain ? add<T, Op::plain, Op::transposed> : add<T, Op::transposed, Op::transposed>;
}

template <class T>
void add_any(char ordering, char letter_a, char letter_b, size_t rows, size_t columns, T alpha, const T* a, size_t lda,
             T beta, const T* b, size_t ldb, T* c, size_t ldc)
{
    const Op x = operation<T>(letter_a), y = operation<T>(letter_b);
    // Unknown letters and empty matrices leave c untouched, without a report.
    if (!rows || !columns || x == unknown || y == unknown) return;
    // A column-major matrix is the row-major one with rows and columns exchanged, so one set of
    // kernels serves both.
    if (is(&ordering, 'C')) std::swap(rows, columns);
    // Adding 1 modulo 4 wraps the value 3 to 0 and moves the others up. Letters T and N then run
    // as the kernel for N and T, with each scalar and leading dimension moving along with its
    // operand.
    const auto place = [](Op op) { return (int(op) + 1) % 4; };  // kernels take the conjugated operand first
    if (place(x) <= place(y)) kernel<T>(x, y)(rows, columns, alpha, a, lda, beta, b, ldb, c, ldc);
    else kernel<T>(y, x)(rows, columns, beta, b, ldb, alpha, a, lda, c, ldc);
}

} // namespace

// These exports are the bare kernels: they know no ordering and check neither letters nor sizes.
#define KERNEL(l, T, letters, x, y) \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatadd_##letters, add<T, Op::x, Op::y>)
#define ENTRIES(l, T)                                         \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatadd, add_any<T>) \
    KERNEL(l, T, nn, plain, plain) KERNEL(l, T, nt, plain, transposed) KERNEL(l, T, tt, transposed, transposed)
#define COMPLEX_ENTRIES(l, T)                                                      \
    KERNEL(l, T, rr, conjugated, conjugated) KERNEL(l, T, rn, conjugated, plain)   \
    KERNEL(l, T, rt, conjugated, transposed) KERNEL(l, T, rc, conjugated, adjoint) \
    KERNEL(l, T, nc, plain, adjoint) KERNEL(l, T, tc, transposed, adjoint) KERNEL(l, T, cc, adjoint, adjoint)
ZQR_SDCZ(ENTRIES) ZQR_CZ(COMPLEX_ENTRIES)

} // namespace zqr::trans
