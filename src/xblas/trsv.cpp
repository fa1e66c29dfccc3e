// Triangular systems in full and in band storage, solved in place.
#include "divide.h"
#include "sums.h"
#include "triangle.h"
#include <climits>

namespace zqr::xblas {
namespace {

ZQR_INLINE DoubleDouble join(double head, double tail) { return {head, tail}; }
ZQR_INLINE Cx<DoubleDouble> join(Cx<double> head, Cx<double> tail)
{
    return {join(head.re, tail.re), join(head.im, tail.im)};
}
ZQR_INLINE double tail(DoubleDouble a) { return a.tail; }
ZQR_INLINE Cx<double> tail(Cx<DoubleDouble> a) { return {a.re.tail, a.im.tail}; }

// The values solved last, unrounded. Heads and tails have an array each; doubles have no tails.
template <class V> class Solved {
    using Head = Sum<double, V, V>;
    static constexpr bool has_tails = !std::is_same_v<V, Head>;
    const int slots;
    Head *const heads = allocate(), *const tails = has_tails ? allocate() : nullptr;

    Head* allocate() const
    {
        const long long bytes = (long long)slots * sizeof(Head);
        return bytes > INT_MAX ? nullptr : (Head*)zqr_xblas_r7v_blas_malloc(bytes);
    }

public:
    Solved(int slots) : slots(slots) {}
    ~Solved()
    {
        if (heads) zqr_xblas_r7v_blas_free(heads);
        if (tails) zqr_xblas_r7v_blas_free(tails);
    }
    bool refused() const { return !heads || (has_tails && !tails); }

    V get(int j) const
    {
        if constexpr (has_tails) return join(heads[j % slots], tails[j % slots]);
        else return heads[j % slots];
    }
    void put(int j, V v)
    {
        heads[j % slots] = rounded<Head>(v);
        if constexpr (has_tails) tails[j % slots] = tail(v);
    }
};
// Where x has the precision of the solve it holds them itself.
template <class X> struct InPlace {
    const Vector<X> x;
    X get(int j) const { return x[j]; }
    void put(int, X) {}
};

// Solves op(T) y = alpha x for y. Row by row alpha x comes first, then what the solved values subtract, the oldest first,
// then the division by the diagonal.
template <class S, class T, class X, class Values>
void solve(const Layout& layout, const T* t, int n, bool unit, bool with_tail, X alpha, Vector<X> x, Values& solved)
{
    using V = Sum<S, X, X>;
    for_strips(n, layout.backward, [&](int first, int height) {
        Rows<V> rows;
        for (int k = 0; k < height; k++) {
            const X xk = x[first + k];
            rows.put(k, with_tail ? as_sum<V>(times<S>(as_sum<V>(term<S>(xk)), alpha)) : as_sum<V>(times<S>(xk, alpha)));
        }
        Strip<T> strip(layout, t, first, height, n);
        strip.template for_columns<1>([&](auto, int j, int from, int, int to) ZQR_LAMBDA {
            const int k = j - first;
            if (k >= 0 && k < height) {
                V v = rows.get(k);
                if (!unit) v = quotient(v, layout.above.conjugated ? conj(strip.diagonal(j)) : strip.diagonal(j));
                solved.put(j, v);
                x[j] = rounded<X>(v);
            }
            const int begin = layout.backward ? from : std::max(from, k + 1), end = layout.backward ? std::min(to, k) : to;
            strip.template add<S, true, 1>(layout.above, j, begin, end, [&](int j) ZQR_LAMBDA { return solved.get(j); }, rows);
        });
    });
}

// Chooses the arithmetic. `slots` is how many solved values a row needs.
template <class X, class T>
void solve(int prec, const Layout& layout, const T* t, int n, bool unit, bool with_tail, X alpha, Vector<X> x, int slots)
{
    with_precision<X>(prec, [&](auto s) {
        using S = decltype(s);
        if constexpr (std::is_same_v<S, Real<X>>) {
            InPlace<X> solved{x};
            solve<S>(layout, t, n, unit, with_tail, alpha, x, solved);
        } else {
            Solved<Sum<S, X, X>> solved(slots);
            if (solved.refused()) return report("blas_malloc", 0, 0, "malloc failed.\n");
            solve<S>(layout, t, n, unit, with_tail, alpha, x, solved);
        }
    });
}

template <class X> void clear(Vector<X> x, int n) { for (int i = 0; i < n; i++) x[i] = 0; }

template <class X, class T, class>
void trsv(const Member& named, Order order, int uplo, int trans, int diag, int n, Scalar<X> alpha_at, const T* t, int ldt,
          X* x, int incx)
{
    const Member member = named.renamed();
    if (!knows_triangle(order, uplo, trans, diag) || ldt < n || !incx) return member.reject(0, 0);
    if (n < 1) return;
    const X alpha = value(alpha_at);
    const Vector<X> to(x, n, incx);
    if (alpha == 0) return clear(to, n);
    if (!member.known_precision()) return;
    const bool transposed = trans != blas_no_trans;
    Layout layout = triangular(full(ldt), order, uplo, transposed, trans == blas_conj_trans);
    layout.backward = is_upper(uplo, transposed);
    solve(member.prec, layout, t, n, diag == blas_unit_diag, true, alpha, to, n);
}

template <class X, class T, class>
void tbsv(const Member& member, Order order, int uplo, int trans, int diag, int n, int k, Scalar<X> alpha_at, const T* t,
          int ldt, X* x, int incx)
{
    if (order != by_rows && order != by_columns) return member.reject(1, order);
    if (uplo != blas_upper && uplo != blas_lower) return member.reject(2, uplo);
    if (trans != blas_no_trans && trans != blas_trans && trans != blas_conj_trans && trans != blas_conj)
        return member.reject(3, trans);
    if (diag != blas_non_unit_diag && diag != blas_unit_diag) return member.reject(4, diag);
    if (n < 0) return member.reject(5, n);
    if (k >= n || (k < 0 && n)) return member.reject(6, k);
    if (ldt < 1 || ldt <= k) return member.reject(9, ldt);
    if (!incx) return member.reject(11, incx);
    if (!n) return;
    const X alpha = value(alpha_at);
    const Vector<X> to(x, n, incx);
    if (alpha == 0) return clear(to, n);

    const bool unit = diag == blas_unit_diag;
    if (!k && alpha == 1 && unit) return;
    if (k && !member.known_precision()) return member.reject(12, member.prec);
    const bool transposed = trans == blas_trans || trans == blas_conj_trans;
    Layout layout = triangular(band(ldt, upper_by_columns(order, uplo) ? k : 0), order, uplo, transposed,
                               trans == blas_conj_trans || trans == blas_conj);
    layout.backward = is_upper(uplo, transposed);
    (layout.backward ? layout.after : layout.before) = k;
    // A diagonal needs no other precision than its own.
    solve(k ? member.prec : blas_prec_single, layout, t, n, unit, false, alpha, to, k);
}

ZQR_XBLAS_ALL_TWO(EXPORT, trsv, ordered)
ZQR_XBLAS_ALL_TWO(EXPORT, tbsv, ordered)

} // namespace
} // namespace zqr::xblas
