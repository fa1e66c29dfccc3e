// Transforms of up to 64 numbers as straight-line code.
#pragma once

#include "common/zqr.h"

namespace zqr::signal {

// Element i of line v is at[i * stride + v * dist].
template <class C> struct Strided {
    C* at;
    int stride, dist;
};

constexpr int longest_codelet = 64;

// Transforms `count` lines and multiplies the results by the scale. A line is read before it is written; as many as
// fill a register, one of double or two of float, may go together.
template <class T>
using Codelet = void (*)(Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale);

// For 1 <= n <= longest_codelet.
template <class T> Codelet<T> codelet(int n);

// The same for contiguous lines of real numbers, which become the complex first halves of their spectra, n / 2 + 1
// numbers, or the reverse. What would be the imaginary parts of reals is not read. Distances count reals on both sides.
template <class T>
using RealCodelet = void (*)(const T* from, int dist, T* to, int to_dist, int count, T scale);
template <class T> RealCodelet<T> real_codelet(int n, bool backward);  // null unless n is at most 16, or 32

// What is known of the lines that a register takes: nothing; that there is one, of neighbours, or any one; that they
// lie side by side, at a distance of 1; that they do so until they are transformed, and are contiguous from then on.
enum class Form { any, contiguous, alone, side_by_side, part };

// The same for one register of lines of N numbers; instances are there for contiguous lines.
template <int N, Form form, class T, class Scale>
void transform_apart(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, Scale scale);

// Joins f spectra of m numbers, one after the other, into one of f m elsewhere. The twiddles are
// w = exp(-2 pi i j r / (f m)), or their conjugates on the way back. They stand column by column, j = 0 to m - 1,
// without those of r = 0: a register of (w.re, w.re), then one of (-w.im, w.im). Single precision takes two columns at
// a time, an odd last one with the one before it.
constexpr int longest_joining = 32;
template <class T>
using JoiningCodelet = void (*)(const Cx<T>* spectra, Cx<T>* to, int m, const Cx<T>* twiddles, bool backward);
template <class T> JoiningCodelet<T> joining_codelet(int f);  // 2 <= f <= longest_joining

} // namespace zqr::signal
