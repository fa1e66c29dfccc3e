// Passes over the rows of a few neighbouring columns: the loops of every matrix-vector product.
#pragma once

#include "blas/level2/product.h"
#include <utility>

namespace zqr::blas {

// ---- The order of a row's sum

// Callers rely on the rounding, so the order in which a row's terms are added up is data: 'y' is the old value, a digit
// the term of that column, and what follows '+' is summed apart: "y01+23" is ((y + 0) + 1) + (2 + 3).
struct Order {
    char text[12] = {};
    consteval Order(const char* t) { for (char* p = text; *t;) *p++ = *t++; }

    consteval int find(char c) const
    {
        int i = 0;
        while (text[i] && text[i] != c) i++;
        return i;
    }
    // Without the columns that a narrow block lacks.
    consteval Order of(int columns) const
    {
        Order cut = "";
        char* p = cut.text;
        for (char c : text) {
            if (c < '0' || c > '9' || c - '0' < columns) *p++ = c;
        }
        return cut;
    }
    bool operator==(const Order&) const = default;
};

// The rows before the aligned ones, the whole registers, and the single rows after them may differ.
struct Orders {
    Order peeled, whole, single;
    consteval Orders(const char* all) : Orders(all, all) {}
    consteval Orders(const char* p, const char* others) : Orders(p, others, others) {}
    consteval Orders(const char* p, const char* w, const char* s) : peeled(p), whole(w), single(s) {}
};
inline constexpr Orders left_to_right = "y01234567";

template <Order order, class Term> ZQR_INLINE auto add_up(Term term)
{
    constexpr int plus = order.find('+'), end = order.find(0);
    auto sum = term(order.text[0]);
    for (int i = 1; i < plus; i++) sum = keep(sum + term(order.text[i]));
    if constexpr (plus + 1 < end) {
        auto apart = term(order.text[plus + 1]);
        for (int i = plus + 2; i < end; i++) apart += term(order.text[i]);
        sum += apart;
    }
    return sum;
}

// ---- What a pass adds to

// The rows of a vector. Its address, or else that of a column, tells where whole registers begin.
template <class T> struct Rows {
    T* p;
    int inc;

    const T* guide(const T*) const { return p; }

    template <class At> ZQR_INLINE Pack<T> load(At at) const { return blas::load(at, (const T*)p, inc); }
    template <class At> ZQR_INLINE void store(At at, Pack<T> a) { inc == 1 ? at.store(p, a) : at.store(p, inc, a); }
};
template <class T> ZQR_INLINE void split(Rows<T>&) {}
template <class T> ZQR_INLINE void join(Rows<T>&) {}

// With an increment of 0 all rows are one number, a running sum like the others.
template <class T> struct Total {
    Pack<T> sum;

    const T* guide(const T* column) const { return column; }
    template <class At> ZQR_INLINE Pack<T> load(At) const { return sum; }
    template <class At> ZQR_INLINE void store(At, Pack<T> a) { sum = a; }
};
template <class T> ZQR_INLINE void split(Total<T>& y) { split(y.sum); }
template <class T> ZQR_INLINE void join(Total<T>& y) { join(y.sum); }

// ---- Passes over a block of columns

template <class T, int n> struct Columns {
    const T* at[n];
    int next;  // from here to the same column of the next block

    // Columns j, j + 1, .. of a matrix, from one of their rows on.
    template <class Column> ZQR_INLINE Columns(const Column& column, int j, int row = 0)
    {
        for (int k = 0; k < n; k++) at[k] = column(j + k) + row;
        next = column(j + n) - column(j);
    }

    template <class At> ZQR_INLINE Pack<T> load(At row, int k) const { return keep(row.load(at[k])); }
};

// Whether there are whole registers after the peeled rows; without them no row counts as peeled.
template <class T> ZQR_INLINE int useful_peel(int rows, int peel) { return rows - peel < Pack<T>::size ? -1 : peel; }

// The factors t = alpha x, one per column of a block. alpha fills its register once per call, not per block: a complex
// one goes through memory in two parts, and the load that joins them has to wait.
template <class T, int n> ZQR_INLINE void set_factors(Pack<T> (&t)[n], Pack<T> alpha, const T* x, int incx)
{
    for (int k = 0; k < n; k++) t[k] = all(x[k * incx]) * alpha;
}

template <Orders orders, int columns, class At, class Term> ZQR_INLINE auto add_row(At at, int peel, Term term)
{
    if constexpr (At::whole) return add_up<orders.whole.of(columns)>(term);
    else if (orders.peeled != orders.single && at.i < peel) return add_up<orders.peeled.of(columns)>(term);
    else return add_up<orders.single.of(columns)>(term);
}

// y += A t
template <Orders orders, class A, class T, int n, class Y>
ZQR_INLINE void add(int rows, int peel, const A& a, const Pack<T> (&t)[n], Y& y)
{
    peel = useful_peel<T>(rows, peel);
    sweep<T>(rows, peel, [&](auto at) {
        fetch_ahead(at, rows, a.at, a.next);
        y.store(at, add_row<orders, n>(at, peel, [&](char c) __attribute__((always_inline)) {
            return c == 'y' ? y.load(at) : a.load(at, c - '0') * t[c - '0'];
        }));
    }, y);
}

// s += A^T x, or A^H x
template <class A, class T, int n>
ZQR_INLINE void dot(int rows, int peel, const A& a, bool conjugate, const T* x, int incx, Pack<T> (&s)[n])
{
    sweep<T>(rows, peel, [&](auto at) {
        fetch_ahead(at, rows, a.at, a.next);
        const Pack<T> xi = load(at, x, incx);
        for (int k = 0; k < n; k++) s[k] += conj(a.load(at, k), conjugate) * xi;
    }, s);
}

// Both at once, with A^H: y += A t and s += A^H x
template <Orders orders, class T, int n, class Y>
ZQR_INLINE void add_and_dot(int rows, int peel, const Columns<T, n>& a, const Pack<T> (&t)[n], const T* x, int incx,
    Y& y, Pack<T> (&s)[n])
{
    peel = useful_peel<T>(rows, peel);
    sweep<T>(rows, peel, [&](auto at) {
        fetch_ahead(at, rows, a.at, a.next);
        const Pack<T> xi = keep(load(at, x, incx));
        y.store(at, add_row<orders, n>(at, peel, [&](char c) __attribute__((always_inline)) {
            if (c == 'y') return y.load(at);
            const int k = c - '0';
            const Pack<T> ai = a.load(at, k);
            s[k] += conj(ai) * xi;
            return ai * t[k];
        }));
    }, s, y);
}

// Calls step(width, j) for the columns j of blocks that cover from <= j < to, as many of each width as fit.
template <int... widths, class Step> ZQR_INLINE void in_blocks(int from, int to, Step step)
{
    const auto take = [&](auto width) {
        for (; to - from >= width; from += width) step(width, from);
    };
    (take(std::integral_constant<int, widths>{}), ...);
}

} // namespace zqr::blas
