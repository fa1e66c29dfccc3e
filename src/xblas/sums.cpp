/*
 * Forms the sums of op(A) x for a strip of rows, and makes the new y from them, alpha, beta and
 * the old y. The function update in sums.h drives both steps: for each strip it calls sums on one
 * or two products and passes the results to finish, or it calls without_sums once for all rows if
 * A and x are to stay unread. Sums are indexed from the start of their strip, y from its first
 * element. The template bodies are visible only here, so the instances at the end must cover each
 * combination of types that callers use.
 */
#include "sums.h"

namespace zqr::xblas {
namespace {

template <class A> ZQR_INLINE A real_part(A a) { return a; }
template <class A> ZQR_INLINE A real_part(Cx<A> a) { return a.re; }

// Adds the term of a diagonal element that is not taken as it is stored.
template <class S, class T, class A, class X> ZQR_INLINE T add_diagonal(T sum, Diagonal kind, const A& a, X x)
{
    if (kind == Diagonal::unit) return sum + term<S>(x);
    if (kind == Diagonal::one) return sum + times<S>(A(1), x);
    // The kinds left are the real ones, so the imaginary part of the stored element is dropped
    // before it can enter the product.
    const auto product = times<S>(real_part(a), x);
    // Rounding before the addition drops what extra precision holds beyond double in this product;
    // the sum itself keeps its precision.
    if (kind == Diagonal::real_rounded) return sum + term<S>(rounded<Sum<double, float, X>>(product));
    return sum + product;
}

// The sums of some rows of a matrix without gaps, several at a time in registers.
template <class S, class A, class X> Rows<Sum<S, A, X>> sums_in_registers(const Product<A, X>& p, int first, int rows)
{
    using T = Sum<S, A, X>;
    // In a full matrix both sides are described alike, so the one below speaks for all elements.
    const auto [by_columns, conjugated] = p.layout.below;
    // Element (i, j) lies at i * row_step + j * column_step. By rows with an lda of 5, element (2,
    // 3) is at 2 * 5 + 3 = 13.
    const int row_step = by_columns ? 1 : p.layout.line.step, column_step = by_columns ? p.layout.line.step : 1;
    Rows<T> sums;
    int k = 0;
    // Takes as many groups of `together` rows as still fit and leaves k at the first row not done.
    // Each row adds its terms from column 0 on, so the grouping does not change the order of its
    // additions.
    const auto add_up = [&](auto together) ZQR_LAMBDA {
        for (; k + together <= rows; k += together) {
            T sum[together] = {};
            for (int j = 0; j < p.columns; j++) {
                const A* const column = p.a + (first + k) * row_step + j * column_step;
                const Factor<X> factor(p.element(j), conjugated);
                for (int r = 0; r < together; r++) sum[r] = sum[r] + times<S>(column[r * row_step], factor);
            }
            for (int r = 0; r < together; r++) sums.put(k + r, sum[r]);
        }
    };
    // Seven real rows are done as one group of 4 and then three single ones; complex sums take two
    // numbers each, hence groups of 2.
    add_up(std::integral_constant<int, is_complex<T> ? 2 : 4>());
    add_up(std::integral_constant<int, 1>());
    return sums;
}

} // namespace

template <class A, class X> template <class S> Rows<Sum<S, A, X>> Product<A, X>::sums(int first, int rows) const
{
    using T = Sum<S, A, X>;
    // In extra precision additions take so long that it pays to turn rows, which then share registers.
    if constexpr (!std::is_same_v<S, DoubleDouble>)
        if (layout.is_full() && (rows < 8 || !layout.below.by_columns)) return sums_in_registers<S>(*this, first, rows);
    Rows<T> sums;
    // Rows does not initialize its numbers, and a row may meet no column at all, so the zeros have
    // to be set here.
    for (int k = 0; k < rows; k++) sums.put(k, T());
    Strip<A> matrix(layout, a, first, rows, columns);
    const auto element = [&](int j) ZQR_LAMBDA { return this->element(j); };
    // Several columns at a time save loads and stores of the sums, as long as everything fits the registers.
    constexpr int together = std::is_same_v<T, double> || std::is_same_v<T, float> ? 4 : 1;
    matrix.template for_columns<together>([&](auto n, int j, int from, int split, int to) ZQR_LAMBDA {
        // True if the diagonal element of column j lies in this strip and needs its own treatment.
        // for_columns passes such columns one by one, so n is 1 then.
        const bool special = layout.diagonal != Diagonal::stored && j >= first && j < first + rows;
        // Rows before split have i <= j, the diagonal as the last of them; subtracting special
        // takes it out. With first 64 and j 70, split is 7: rows 0 to 5 are added here, row 6 by
        // add_diagonal, and those from 7 on below.
        matrix.template add<S, false, n>(layout.above, j, from, split - special, element, sums);
        if (special) {
            const int k = j - first;
            sums.put(k, add_diagonal<S>(sums.get(k), layout.diagonal, matrix.diagonal(j), element(j)));
        }
        matrix.template add<S, false, n>(layout.below, j, split, to, element, sums);
    });
    return sums;
}

template <class Y> template <class S, class... T>
void Update<Y>::finish(Vector<Y> y, int first, int rows, const Rows<T>&... sums) const
{
    using Total = Sum<S, Y, Y>;
    const bool scaled = times_one || alpha != 1, second_scaled = times_one || second_alpha != 1;
    const auto total = [&](auto sum, auto... second) ZQR_LAMBDA {
        // Here alpha multiplies once, even if it is 1, and second_alpha is not used.
        if (joined) return Total(times<S>((sum + ... + second), alpha));
        // as_sum brings a sum that skips its multiplication to the type of the total, as for a
        // real sum and a complex y.
        Total t = scaled ? times<S>(sum, alpha) : as_sum<Total>(sum);
        ((t = t + (second_scaled ? times<S>(second, second_alpha) : as_sum<Total>(second))), ...);
        return t;
    };
    for (int k = 0; k < rows; k++) {
        Y& to = y[first + k];
        const Total t = total(sums.get(k)...);
        // If reads_y is false the old element is not touched, so a NaN in it disappears; a beta of
        // 0 with reads_y true would keep it.
        to = rounded<Y>(reads_y ? t + times<S>(to, beta) : t);
    }
}

// Covers all rows at once, not a strip.
template <class Y> template <class S> void Update<Y>::without_sums(Vector<Y> y, int rows) const
{
    for (int i = 0; i < rows; i++) y[i] = reads_y ? rounded<Y>(times<S>(y[i], beta)) : Y(0);
}

#define PRODUCT(S, A, X) template Rows<Sum<S, A, X>> Product<A, X>::sums<S>(int, int) const;
#define SINGLE_PRODUCTS(S)                                                             \
    PRODUCT(S, float, float) PRODUCT(S, Cx<float>, float) PRODUCT(S, float, Cx<float>) \
    PRODUCT(S, Cx<float>, Cx<float>)
#define DOUBLE_PRODUCTS(S)                                                                           \
    PRODUCT(S, double, double) PRODUCT(S, double, float) PRODUCT(S, float, double)                   \
    PRODUCT(S, Cx<double>, double) PRODUCT(S, double, Cx<double>) PRODUCT(S, Cx<double>, Cx<double>) \
    PRODUCT(S, Cx<double>, Cx<float>) PRODUCT(S, Cx<float>, Cx<double>)
// with_precision picks float only for results of single precision, so products with a double
// operand need no instance in float arithmetic.
SINGLE_PRODUCTS(float) SINGLE_PRODUCTS(double) SINGLE_PRODUCTS(DoubleDouble)
DOUBLE_PRODUCTS(double) DOUBLE_PRODUCTS(DoubleDouble)

#define FINISH(S, Y, T)                                                               \
    template void Update<Y>::finish<S, T>(Vector<Y>, int, int, const Rows<T>&) const; \
    template void Update<Y>::finish<S, T, T>(Vector<Y>, int, int, const Rows<T>&, const Rows<T>&) const;
#define UPDATE(S, R)                                                \
    FINISH(S, R, S) FINISH(S, Cx<R>, S) FINISH(S, Cx<R>, Cx<S>)     \
    template void Update<R>::without_sums<S>(Vector<R>, int) const; \
    template void Update<Cx<R>>::without_sums<S>(Vector<Cx<R>>, int) const;
UPDATE(float, float) UPDATE(double, float) UPDATE(DoubleDouble, float)
UPDATE(double, double) UPDATE(DoubleDouble, double)

} // namespace zqr::xblas
