// Copies between strided lines and contiguous rows.
#pragma once

#include "signal/common.h"
#include "trans/copy.h"
#include <cstdlib>
#include <cstring>

namespace zqr::dft {
using namespace signal;

// Calls step(i, v) for n elements of m lines. Lines whose elements are interleaved advance together: neighbours share
// cache lines. The usual numbers of lines become constants, so that their loop is unrolled.
template <class Step> ZQR_INLINE void for_each_element(int n, int m, int stride, int dist, Step step)
{
    if (m == 1 || abs(dist) >= abs(stride)) {
        for (int v = 0; v < m; v++) {
            for (int i = 0; i < n; i++) step(i, v);
        }
        return;
    }
    const auto together = [=](int lines) __attribute__((always_inline)) {
        for (int i = 0; i < n; i++) {
            for (int v = 0; v < lines; v++) step(i, v);
        }
    };
    m == 8 ? together(8) : m == 16 ? together(16) : together(m);
}

// Lines that are neighbours are the columns of a matrix. Registers turn one of reals: a third of the time of planes of
// floats.
template <class Element, class Unit> constexpr bool turns(int n, int m, int stride, int dist)
{
    return std::is_same_v<Element, Unit> && !is_complex<Element> && n > 0 && m > 1 && stride > 0 && dist == 1;
}
template <class T> void turn(int rows, int columns, const T* from, int step, T* to, int to_step)
{
    trans::copy_transposed(rows, columns, [](auto x) ZQR_LAMBDA { return x; }, from, step, to, to_step);
}

// Element i of line v lies at `lines` + v * dist + i * stride, counted in Units, and goes to rows[v * pitch + i].
template <class Element, class Unit = Element>
void gather_lines(int n, int m, Element* rows, int pitch, const Unit* lines, int stride, int dist)
{
    if (turns<Element, Unit>(n, m, stride, dist)) return turn(n, m, (const Element*)lines, stride, rows, pitch);
    for_each_element(n, m, stride, dist, [=](int i, int v) __attribute__((always_inline)) {
        memcpy(rows + v * pitch + i, lines + v * dist + i * stride, sizeof(Element));
    });
}

template <class Element, class Unit = Element>
void scatter_lines(int n, int m, const Element* rows, int pitch, Unit* lines, int stride, int dist)
{
    if (turns<Element, Unit>(n, m, stride, dist)) return turn(m, n, rows, pitch, (Element*)lines, stride);
    for_each_element(n, m, stride, dist, [=](int i, int v) __attribute__((always_inline)) {
        memcpy(lines + v * dist + i * stride, rows + v * pitch + i, sizeof(Element));
    });
}

// n rows of m neighbours, where the next row lies one step further.
template <class C> void copy_rows(int n, int m, const C* from, int step, C* to, int to_step)
{
    for (int i = 0; i < n; i++, from += step, to += to_step)
        sweep<C>(m, 0, [=](auto at) ZQR_LAMBDA { at.store(to, at.load(from)); });
}

} // namespace zqr::dft
