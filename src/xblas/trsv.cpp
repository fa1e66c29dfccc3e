// Triangular systems in full and in band storage, solved in place.
#include "divide.h"
#include "sums.h"
#include "triangle.h"
#include <bit>
#include <climits>

namespace zqr::xblas {
namespace {

ZQR_INLINE DoubleDouble join(double head, double tail) { return {head, tail}; }
// Real and imaginary part each become a pair: heads (1, 2) and tails (e, f) give (1, e) for the
// real part and (2, f) for the imaginary one.
ZQR_INLINE Cx<DoubleDouble> join(Cx<double> head, Cx<double> tail)
{
    return {join(head.re, tail.re), join(head.im, tail.im)};
}
ZQR_INLINE double tail(DoubleDouble a) { return a.tail; }
ZQR_INLINE Cx<double> tail(Cx<DoubleDouble> a) { return {a.re.tail, a.im.tail}; }

// The values solved last, unrounded. Heads and tails have an array each; doubles have no tails. The slots are a power
// of two, so that it takes no division to find one.
template <class V> class Solved {
    using Head = Sum<double, V, V>;
    static constexpr bool has_tails = !std::is_same_v<V, Head>;
    // Must stay declared before the arrays: members are initialized in the order of declaration,
    // and allocate() reads slots.
    const int slots;
    Head *const heads = allocate(), *const tails = has_tails ? allocate() : nullptr;

    // The size is computed in 64 bits, and one beyond INT_MAX becomes null like a failed
    // allocation, so that refused() covers both.
    Head* allocate() const
    {
        const long long bytes = (long long)slots * sizeof(Head);
        return bytes > INT_MAX ? nullptr : (Head*)zqr_xblas_r7v_blas_malloc(bytes);
    }

public:
    explicit Solved(unsigned slots) : slots(std::bit_ceil(slots)) {}
    ~Solved()
    {
        if (heads) zqr_xblas_r7v_blas_free(heads);
        if (tails) zqr_xblas_r7v_blas_free(tails);
    }
    bool refused() const { return !heads || (has_tails && !tails); }

    // Value j shares its slot with j - slots and replaces it. With 5 values needed there are 8
    // slots: row 11 reads values 6 to 10 from slots 6, 7, 0, 1 and 2, while value 11 will go to
    // slot 3, over value 3, which no later row needs.
    V get(int j) const
    {
        if constexpr (has_tails) return join(heads[j & (slots - 1)], tails[j & (slots - 1)]);
        else return heads[j & (slots - 1)];
    }
    void put(int j, V v)
    {
        heads[j & (slots - 1)] = rounded<Head>(v);
        if constexpr (has_tails) tails[j & (slots - 1)] = tail(v);
    }
};
// Where x has the precision of the solve it holds them itself.
template <class X> struct InPlace {
    const Vector<X> x;
    X get(int j) const { return x[j]; }
    // Nothing to keep here, because finish() writes x[j] itself right after this call.
    void put(int, X) {}
};

// op(T) y = alpha x, where x becomes y.
template <class X, class T> struct System {
    Layout layout;
    const T* t;
    int n;
    bool unit;
    X alpha;
    Vector<X> x;
    bool from_pairs;  // alpha multiplies x as pairs with a tail of 0, which makes +0 of a product of -0

    // Has to run before finish() overwrites x[i], since right side and solution share the vector.
    template <class S> ZQR_INLINE Sum<S, X, X> right_side(int i) const
    {
        using V = Sum<S, X, X>;
        const X xi = x[i];
        return from_pairs ? as_sum<V>(times<S>(as_sum<V>(term<S>(xi)), alpha)) : as_sum<V>(times<S>(xi, alpha));
    }

    // Last step of an unknown, when everything else is subtracted from y. Later rows get the
    // unrounded y through solved, and only the caller's x is rounded. With a unit diagonal the
    // stored one is not read.
    template <class V, class Values> ZQR_INLINE void finish(int j, V y, Values& solved) const
    {
        if (!unit) {
            const T d = t[layout.line(j) + j];
            y = divide(y, layout.above.conjugated ? conj(d) : d);
        }
        solved.put(j, y);
        x[j] = rounded<X>(y);
    }

    // Each row by itself, as soon as all values are there that it needs.
    template <class S, class Values> void solve_rows(Values& solved) const
    {
        const int next = layout.backward ? -1 : 1;
        const bool by_columns = layout.above.by_columns;
        for (int i = layout.backward ? n - 1 : 0, left = n; left; left--, i += next) {
            auto y = right_side<S>(i);
            // The window is cut off at the ends of the system. In a forward solve with 2 diagonals
            // beside the main one, row 5 starts at value 3, but row 1 at 0 instead of -1.
            const int oldest = layout.backward ? std::min(n - 1, i + layout.after) : std::max(0, i - layout.before);
            for (int j = oldest; j != i; j += next) {
                const T& element = t[by_columns ? layout.line(j) + i : layout.line(i) + j];
                y = y + -times<S>(element, Factor(solved.get(j), layout.above.conjugated));
            }
            finish(i, y, solved);
        }
    }

    // What the solved values subtract comes off the right side, the oldest first; then the diagonal divides.
    template <class S, class Values> void solve(Values& solved) const
    {
        // Pairs take the strips whatever the size. Other precisions do so from 16 unknowns on, and
        // only if op(T) lies by columns.
        if constexpr (!std::is_same_v<S, DoubleDouble>)
            if (n < 16 || !layout.above.by_columns) return solve_rows<S>(solved);
        for_strips(n, layout.backward, [&](int first, int height) {
            Rows<Sum<S, X, X>> rows;
            // All right sides of the strip are fetched before any of its unknowns is written to x.
            for (int k = 0; k < height; k++) rows.put(k, right_side<S>(first + k));
            Strip<T> strip(layout, t, first, height, n);
            strip.template for_columns<1>([&](auto, int j, int from, int, int to) ZQR_LAMBDA {
                const int k = j - first;
                // A column inside the strip belongs to an unknown whose row has by now lost all
                // its other terms, so it is finished first and then subtracted from the rows still
                // open. Going forward with first 8 and height 4, column 9 has k 1: row 9 is
                // finished, and from becomes 2, which leaves rows 10 and 11. Going backward, to
                // becomes 1, which leaves row 8. Columns of earlier strips have k outside the
                // strip and are only subtracted.
                if (k >= 0 && k < height) finish(j, rows.get(k), solved);
                if (layout.backward) to = std::min(to, k);
                else from = std::max(from, k + 1);
                const auto value = [&](int j) ZQR_LAMBDA { return solved.get(j); };
                strip.template add<S, true, 1>(layout.above, j, from, to, value, rows);
            });
        });
    }

    // A row needs as many solved values as there are slots.
    void solve(int prec, int slots) const
    {
        with_precision<X>(prec, [&](auto s) {
            using S = decltype(s);
            if constexpr (std::is_same_v<S, Real<X>>) {
                InPlace<X> solved{x};
                solve<S>(solved);
            } else {
                Solved<Sum<S, X, X>> solved(slots);
                // Nothing has been written yet, so x still holds the right side after a refusal.
                if (solved.refused()) return report("blas_malloc", 0, 0, "malloc failed.\n");
                solve<S>(solved);
            }
        });
    }
};

template <class X> void clear(Vector<X> x, int n)
{
    for (int i = 0; i < n; i++) x[i] = 0;
}

template <class X, class T, class>
void trsv(const Member& named, Order order, int uplo, int trans, int diag, int n, Scalar<X> alpha_at, const T* t,
          int ldt, X* x, int incx)
{
    const Member member = named.renamed();
    if (!knows_triangle(order, uplo, trans, diag) || ldt < n || !incx) return member.reject(0, 0);
    if (n < 1) return;
    const X alpha = value(alpha_at);
    const Vector<X> to(x, n, incx);
    // Alpha 0 overwrites x without reading it or T, so NaNs in either vanish. It also comes before
    // the test of the precision, which therefore goes unreported here.
    if (alpha == 0) return clear(to, n);
    if (!member.known_precision()) return;
    const bool transposed = trans != blas_no_trans;
    Layout layout = triangular(full(ldt), order, uplo, transposed, trans == blas_conj_trans);
    layout.backward = is_upper(uplo, transposed);
    // In a full triangle the last row solved may need all the others, hence n slots.
    System<X, T>{layout, t, n, diag == blas_unit_diag, alpha, to, true}.solve(member.prec, n);
}

template <class X, class T, class>
void tbsv(const Member& member, Order order, int uplo, int trans, int diag, int n, int k, Scalar<X> alpha_at,
          const T* t, int ldt, X* x, int incx)
{
    if (!accepts(member, order, uplo)) return;
    if (trans != blas_no_trans && trans != blas_trans && trans != blas_conj_trans && trans != blas_conj)
        return member.reject(3, trans);
    if (diag != blas_non_unit_diag && diag != blas_unit_diag) return member.reject(4, diag);
    if (n < 0) return member.reject(5, n);
    if (k >= n || (k < 0 && n)) return member.reject(6, k);
    // A line holds the diagonal and k elements beside it, so ldt has to be at least k + 1.
    if (ldt < 1 || ldt <= k) return member.reject(9, ldt);
    if (!incx) return member.reject(11, incx);
    if (!n) return;
    const X alpha = value(alpha_at);
    const Vector<X> to(x, n, incx);
    if (alpha == 0) return clear(to, n);

    const bool unit = diag == blas_unit_diag;
    // The system is the identity then, and x already holds the answer.
    if (!k && alpha == 1 && unit) return;
    // The precision matters only with elements beside the diagonal, so with k 0 an unknown one is
    // accepted.
    if (k && !member.known_precision()) return member.reject(12, member.prec);
    const bool transposed = trans == blas_trans || trans == blas_conj_trans;
    Layout layout = triangular(band(ldt, upper_by_columns(order, uplo) ? k : 0), order, uplo, transposed,
                               trans == blas_conj_trans || trans == blas_conj);
    // The values a row needs lie behind it in a backward solve and before it in a forward one, at
    // most k of them. The limit set here is what lets k slots suffice.
    layout.backward = is_upper(uplo, transposed);
    (layout.backward ? layout.after : layout.before) = k;
    // A diagonal is divided by in the precision of x.
    System<X, T>{layout, t, n, unit, alpha, to, false}.solve(k ? member.prec : blas_prec_single, k);
}

ZQR_XBLAS_ALL_TWO(EXPORT, trsv, ordered)
ZQR_XBLAS_ALL_TWO(EXPORT, tbsv, ordered)

} // namespace
} // namespace zqr::xblas
