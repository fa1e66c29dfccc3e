// A = Q R by reflectors I - tau v v**H, whose v takes the place of the zeros below R.
#include "lapack/compact/batch.h"

namespace zqr::compact {
namespace {

// Of (a, b), scaled by its largest part
template <class V> ZQR_INLINE V length(V a, V b)
{
    a = magnitude(a), b = magnitude(b);
    const V least = smaller(a, b), most = larger(a, b), t = least / most;
    return least == 0 ? most : root(t * t + 1) * most;
}
template <class V> ZQR_INLINE V length(Cx<V> a, V b)
{
    const V re = magnitude(a.re), im = magnitude(a.im), most = larger(larger(re, im), b);
    return most * root(square(re / most) + square(im / most) + square(b / most));
}

// I - tau v v**H changes (alpha, x) to (beta, 0). v is (1, x / divisor), or (1, x factor) for complex numbers.
template <class V> struct Reflector {
    V tau, divisor;
    Reflector(V alpha, V beta) : tau((beta - alpha) / beta), divisor(alpha - beta) {}
    V scale(V x) const { return x / divisor; }
    static Mask<V> needless(V, V norm) { return norm == 0; }
};
template <class V> struct Reflector<Cx<V>> {
    Cx<V> tau, factor;
    Reflector(Cx<V> alpha, V beta)
        : tau((beta - alpha.re) / beta, -alpha.im / beta), factor(reciprocal(Cx<V>(alpha.re - beta, alpha.im)))
    {
    }
    Cx<V> scale(Cx<V> x) const { return x * factor; }
    static Mask<V> needless(Cx<V> alpha, V norm) { return (norm == 0) & (alpha.im == 0); }
};

template <class M, class V> ZQR_INLINE V select(M mask, V a, V b) { return mask ? a : b; }
template <class M, class V> ZQR_INLINE Cx<V> select(M mask, Cx<V> a, Cx<V> b)
{
    return {mask ? a.re : b.re, mask ? a.im : b.im};
}

template <class T>
void geqrf(const int* layout, const int* rows, const int* columns, Real<T>* a, const int* lda, Real<T>* tau,
           Real<T>* work, const int* lwork, int* info, const int* format, const int* count)
{
    *info = 0;
    const int m = *rows, n = *columns, lanes = lanes_of<T>(*format - 181u, 0);
    report_size<T>(n, *format, work);
    if (*lwork == -1) return;
    const Batch<T> taus{tau, lanes, std::min(m, n), 1, false};
    factor_batch<T>(*layout, m, n, a, *lda, *format, *count, [=](auto a, int group, int lane) {
        using V = Vector<T>;
        using E = Element<T, V>;
        const auto tau = taus.template get<V>(group, lane);
        for (int j = 0; j < m && j < n; j++) {
            const E alpha = a(j, j);
            V squares = {};
            for (int i = j + 1; i < m; i++) squares += square(a(i, j));
            V norm = root(squares);
            // The estimate takes subnormal squares for zero. Only groups of one register put up with that.
            if constexpr (std::is_same_v<T, float>) if (lanes > 4) norm = (V)_mm_sqrt_ps((__m128)squares);
            const V r = length(alpha, norm), beta = real(alpha) >= 0 ? -r : r;
            const auto done = Reflector<E>::needless(alpha, norm);
            const Reflector<E> reflector(alpha, beta);
            for (int i = j + 1; i < m; i++) a.set(i, j, select(done, a(i, j), reflector.scale(a(i, j))));
            const E t = select(done, E{}, reflector.tau);
            tau.set(j, 0, t);
            // The other columns lose their share of v, whose first element is 1.
            a.set(j, j, spread<T, V>(1));
            const auto rest = a.from(0, j + 1);
            in_blocks<is_complex<T> ? 2 : 4>(n - 1 - j, [&](auto size, int k) {
                E product[size] = {};
                for (int i = j; i < m; i++) {
                    const E v = hold(a(i, j));
                    for (int q = 0; q < size; q++) product[q] += conj(rest(i, k + q)) * v;
                }
                for (E& p : product) p = -conj(t) * conj(p);
                for (int i = j; i < m; i++) {
                    const E v = hold(a(i, j));
                    for (int q = 0; q < size; q++) rest.set(i, k + q, rest(i, k + q) + v * product[q]);
                }
            });
            a.set(j, j, select(done, alpha, with_real(E{}, beta)));
        }
    });
}

} // namespace

#define EXPORTS(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##geqrf_compact_ps, geqrf<T>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
