// Images as lines: one for each element of a filter, with the input that each output sees through it.
#pragma once

#include "dnn/convolution.h"
#include "dnn/steps.h"

namespace zqr::dnn {

// Calls step(at) for n numbers, some of them twice: short rows need no single steps then.
template <class T, class Step> ZQR_INLINE void cover(int n, const Step& step)
{
    constexpr int size = Pack<T>::size;
    if (n >= size) {
        for (int i = 0; i < n - size; i += size) step(At<T, true>{i});
        step(At<T, true>{n - size});
    } else for (int i = 0; i < n; i++) {
        if (size > 2) asm("");  // else g++ calls memcpy for a loop of three
        step(At<T, false>{i});
    }
}
template <class T> ZQR_INLINE void clear(T* x, int n) { cover<T>(n, [=](auto at) { at.store(x, Pack<T>{}); }); }

// Lays out what the outputs see of some planes; padding is 0. From line to line it is `length`.
template <class T> void unfold(const T* x, unsigned planes, Side h, Side w, T* line, int length)
{
    with_step(w.step, [&](auto step) {
        for (unsigned plane = 0; plane < planes; plane++, x += unsigned(w.in) * h.in)
        for (int k = 0; k < h.filter; k++) for (int l = 0; l < w.filter; l++, line += length) {
            const int left = w.begin(l), right = std::max(left, w.end(l));
            T* to = line;
            for (int i = 0; i < h.out; i++, to += w.out) {
                const int row = h.input(i, k);
                if (unsigned(row) >= unsigned(h.in)) {
                    clear(to, w.out);
                    continue;
                }
                const T* from = x + row * w.in + w.input(left, l);
                clear(to, left);
                cover<T>(right - left, [=, to = to + left](auto at) { at.store(to, load(at, from, step)); });
                clear(to + right, w.out - right);
            }
        }
    });
}

// Adds the lines to the inputs. Taps are taken backwards, so that each input gets its parts in the order of outputs.
template <class T> void fold(T* x, unsigned planes, Side h, Side w, const T* line, int length)
{
    with_step(w.step, [&](auto step) {
        for (unsigned plane = 0; plane < planes; plane++, x += unsigned(w.in) * h.in)
        for (int k = h.filter; k-- > 0;) for (int l = w.filter; l-- > 0;) {
            const int left = w.begin(l), n = w.end(l) - left;
            const T* from = line + ((plane * h.filter + k) * w.filter + l) * length + left;
            for (int i = h.begin(k); i < h.end(k); i++) {
                const T* const part = from + i * w.out;
                T* const to = x + h.input(i, k) * w.in + w.input(left, l);
                for (int j = 0; j < n; j++) to[j * step] += part[j];
            }
        }
    });
}

} // namespace zqr::dnn
