// A tensor copied into another layout.
#pragma once

#include "dnn/layout.h"
#include "trans/copy.h"
#include <cstring>

namespace zqr::dnn {

template <class T> void copy(const Walk& w, const T* from, T* to)
{
    const auto elements = [=](unsigned i, unsigned j, unsigned n, unsigned step_from, unsigned step_to) {
        if (step_from == 1 && step_to == 1) memcpy(to + j, from + i, n * sizeof(T));
        else for (unsigned k = 0; k < n; k++) to[j + k * step_to] = from[i + k * step_from];
    };
    // The axis along which the source has no gaps; the first one has none in the destination.
    const Axis* along = std::min_element(w.axis, w.axis + w.axes, [](Axis a, Axis b) { return a.from < b.from; });
    if (w.by_number || along == w.axis || along->from != 1 || w.axis->to != 1) return w.each_shared<T>(elements);

    // Planes turned over in pieces, whole cache lines of the source wide.
    const Axis rows = w.axis[0], columns = *along;
    const unsigned wide = std::max<unsigned>(1, 256 / rows.n) * trans::block<T>;
    Axis rest[96] = {{(columns.n - 1) / wide + 1, wide, wide * columns.to}};
    unsigned items = rest->n;
    int axes = 1;
    for (const Axis* a = w.axis + 1; a < w.axis + w.axes; a++) {
        if (a != along) rest[axes++] = *a, items *= a->n;
    }
    share<T>(items, [&](unsigned begin, unsigned end, unsigned) {
        unsigned item = begin;
        visit(rest, axes, begin, end, w.from, w.to, [&](unsigned i, unsigned j) {
            const unsigned n = std::min(wide, columns.n - item++ % rest->n * wide);
            trans::copy_transposed<T>(rows.n, n, [](auto a) { return a; }, from + i, rows.from, to + j, columns.to);
        });
    });
}

} // namespace zqr::dnn
