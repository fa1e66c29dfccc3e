// c = alpha op(a) + beta op(b). c may be the operand that is not transposed.
#include "trans/operation.h"
#include "trans/tiles.h"

namespace zqr::trans {
namespace {

template <class T, Operation x, Operation y>
void add(size_t m, size_t n, T alpha, const T* p, size_t ldp, T beta, const T* q, size_t ldq, T* c, size_t ldc)
{
    const Scaled<T, conjugates(x)> f(alpha);
    const Scaled<T, conjugates(y)> g(beta);
    if constexpr (transposes(x))
        for_tiles<T>(m, n, [=](auto at) {
            const auto mirrored = at.mirrored();
            at.store(c, ldc, transposed(apply(f, mirrored.load(p, ldp)) + apply(g, mirrored.load(q, ldq))));
        });
    else if constexpr (transposes(y))
        for_tiles<T>(m, n, [=](auto at) {
            at.store(c, ldc, apply(f, at.load(p, ldp)) + transposed(apply(g, at.mirrored().load(q, ldq))));
        });
    else
        for (; m--; p += ldp, q += ldq, c += ldc)
            sweep<T>(n, 0, [=](auto at) { at.store(c, f(at.load(p)) + g(at.load(q))); });
}

template <class T> using Add = decltype(add<T, plain, plain>);

// The kernel for these operations; the first is not after the second.
template <class T> Add<T>* kernel(Operation x, Operation y)
{
    if constexpr (is_complex<T>) {
        if (x == conjugate) {
            if (y == conjugate) return add<T, conjugate, conjugate>;
            if (y == plain) return add<T, conjugate, plain>;
            return y == transpose ? add<T, conjugate, transpose> : add<T, conjugate, adjoint>;
        }
        if (y == adjoint) {
            if (x == plain) return add<T, plain, adjoint>;
            return x == transpose ? add<T, transpose, adjoint> : add<T, adjoint, adjoint>;
        }
    }
    if (y == plain) return add<T, plain, plain>;
    return x == plain ? add<T, plain, transpose> : add<T, transpose, transpose>;
}

template <class T>
void add_any(char ordering, char letter_a, char letter_b, size_t rows, size_t columns, T alpha, const T* a, size_t lda,
             T beta, const T* b, size_t ldb, T* c, size_t ldc)
{
    const Operation x = operation<T>(letter_a), y = operation<T>(letter_b);
    if (!rows || !columns || x == unknown || y == unknown) return;
    if (is(&ordering, 'C')) std::swap(rows, columns);
    if (x <= y) kernel<T>(x, y)(rows, columns, alpha, a, lda, beta, b, ldb, c, ldc);
    else kernel<T>(y, x)(rows, columns, beta, b, ldb, alpha, a, lda, c, ldc);
}

} // namespace

#define KERNEL(l, T, letters, x, y) ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatadd_##letters, add<T, x, y>)
#define ENTRIES(l, T)                                              \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatadd, add_any<T>)      \
    KERNEL(l, T, nn, plain, plain) KERNEL(l, T, nt, plain, transpose) KERNEL(l, T, tt, transpose, transpose)
#define COMPLEX_ENTRIES(l, T)                                                                                  \
    KERNEL(l, T, rr, conjugate, conjugate) KERNEL(l, T, rn, conjugate, plain) KERNEL(l, T, rt, conjugate, transpose) \
    KERNEL(l, T, rc, conjugate, adjoint) KERNEL(l, T, nc, plain, adjoint) KERNEL(l, T, tc, transpose, adjoint) \
    KERNEL(l, T, cc, adjoint, adjoint)
ZQR_SDCZ(ENTRIES) ZQR_CZ(COMPLEX_ENTRIES)

} // namespace zqr::trans
