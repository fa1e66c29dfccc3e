// y = alpha A x + beta y for every storage form, arithmetic and combination of types.
#pragma once

#include "strip.h"
#include <zqr/xblas.h>

namespace zqr::xblas {

// Elements with an increment; a negative one walks from the far end.
template <class T> struct Vector {
    T* first;
    int step;
    Vector(T* p, int n, int inc) : first(inc > 0 ? p : p + (1 - n) * inc), step(inc) {}
    T& operator[](int i) const { return first[i * step]; }
};

// A x
template <class A, class X> struct Product {
    Layout layout;
    const A* a;
    Vector<const X> x;
    int columns;
    bool conjugated_x = false;

    ZQR_INLINE X element(int j) const { return conjugated_x ? conj(x[j]) : X(x[j]); }
    // The sums of some rows. The instances are in sums.cpp.
    template <class S> Rows<Sum<S, A, X>> sums(int first, int rows) const;
};

// What becomes of y. The families differ in what they leave out for an alpha or a beta of 0 or 1, which shows where
// there are infinities, NaNs and signed zeros. By itself an update leaves out nothing.
template <class Y> struct Update {
    Y alpha, beta, second_alpha = alpha;  // of two sums the second may have a factor of its own
    bool summed = true;                   // A and x are read
    bool times_one = true;                // an alpha of 1 multiplies like any other
    bool reads_y = true;                  // beta y is added
    bool joined = false;                  // two sums are added before alpha multiplies them, not after
    bool upward = false;                  // the last rows come first: y may be the x that the others still need

    bool leaves_y() const { return alpha == 0 && beta == 1; }

    // The new y of some rows, from the sums of one or two products. The instances are in sums.cpp.
    template <class S, class... T> void finish(Vector<Y> y, int first, int rows, const Rows<T>&... sums) const;
    template <class S> void without_sums(Vector<Y> y, int rows) const;
};

// What most families do: neither an alpha of 0 nor one of 1 multiplies. A beta of 0 multiplies y where nothing else is
// added to it, and in some families unless alpha is 1.
enum class ZeroBeta { multiplies, clears };
template <class Y> Update<Y> usual_update(Y alpha, Y beta, ZeroBeta zero)
{
    Update<Y> to{alpha, beta};
    to.summed = alpha != 0;
    to.times_one = false;
    to.reads_y = beta != 0 || alpha == 0 || (alpha != 1 && zero == ZeroBeta::multiplies);
    return to;
}

// Calls f(S()) with the arithmetic that results of type Y have in this precision.
template <class Y, class F> void with_precision(int prec, F f)
{
    if (prec == blas_prec_extra) f(DoubleDouble());
    else if constexpr (sizeof(Real<Y>) == 4) prec == blas_prec_single ? f(float()) : f(double());
    else f(double());
}

template <class Y, class... P> void update(int prec, const Update<Y>& to, Vector<Y> y, int rows, const P&... products)
{
    with_precision<Y>(prec, [&](auto s) {
        using S = decltype(s);
        if (!to.summed) to.template without_sums<S>(y, rows);
        else for_strips(rows, to.upward, [&](int first, int height) {
            to.template finish<S>(y, first, height, products.template sums<S>(first, height)...);
        });
    });
}

} // namespace zqr::xblas
