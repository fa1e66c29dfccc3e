// Short real lines, as many side by side as a register has numbers.
#include "signal/codelets/codelets.h"
#include "signal/gen/sums.h"
#include <algorithm>
#include <array>

namespace zqr::signal {
namespace {

template <class T> constexpr int lanes = Pack<T>::size;

// The lines of one group. Places that are left over belong to the last line again: it is read, and written, twice.
template <class T> struct Group {
    T* line[lanes<T>];

    Group(T* first, int dist, int count)
    {
        for (int i = 0; i < lanes<T>; i++) line[i] = first + std::min(i, count - 1) * dist;
    }
};

// Number j of each line, and back.
template <class T> ZQR_INLINE Vector<T> load_column(const Group<const T>& from, int j)
{
    const auto* const* x = from.line;
    if constexpr (sizeof(T) == 4) return Vector<T>{x[0][j], x[1][j], x[2][j], x[3][j]};
    else return Vector<T>{x[0][j], x[1][j]};
}
template <class T> ZQR_INLINE void store_column(const Group<T>& to, int j, Vector<T> v)
{
    unroll<lanes<T>>([&](auto i) ZQR_LAMBDA { to.line[i][j] = v[int(i)]; });
}

// Complex number k of each line: real and imaginary parts.
template <class T> ZQR_INLINE void load_bin(const Group<const T>& from, int k, Vector<T>& re, Vector<T>& im)
{
    const auto at = [&](int i) ZQR_LAMBDA { return (const Cx<T>*)from.line[i] + k; };
    if constexpr (sizeof(T) == 4) {
        const Doubles a = {load8(at(0)), load8(at(1))}, b = {load8(at(2)), load8(at(3))};
        re = __builtin_shufflevector((Vector<T>)a, (Vector<T>)b, 0, 2, 4, 6);
        im = __builtin_shufflevector((Vector<T>)a, (Vector<T>)b, 1, 3, 5, 7);
    } else {
        const Vector<T> a = load(at(0)).v, b = load(at(1)).v;
        re = __builtin_shufflevector(a, b, 0, 2);
        im = __builtin_shufflevector(a, b, 1, 3);
    }
}
template <class T> ZQR_INLINE void store_bin(const Group<T>& to, int k, Vector<T> re, Vector<T> im)
{
    const auto at = [&](int i) ZQR_LAMBDA { return (Cx<T>*)to.line[i] + k; };
    if constexpr (sizeof(T) == 4) {
        const Vector<T> a = _mm_unpacklo_ps(re, im), b = _mm_unpackhi_ps(re, im);
        *(AnyDouble*)at(0) = ((Doubles)a)[0];
        *(AnyDouble*)at(1) = ((Doubles)a)[1];
        *(AnyDouble*)at(2) = ((Doubles)b)[0];
        *(AnyDouble*)at(3) = ((Doubles)b)[1];
    } else {
        store(at(0), {_mm_unpacklo_pd(re, im)});
        store(at(1), {_mm_unpackhi_pd(re, im)});
    }
}

// Reals are taken backwards, so that the sums of the sines are the imaginary parts.
template <int N, bool backward, class T>
void transform(const T* from, int dist, T* to, int to_dist, int count, T scale)
{
    using V = Vector<T>;
    for (; count > 0; count -= lanes<T>, from += lanes<T> * dist, to += lanes<T> * to_dist) {
        const Group<const T> in(from, dist, count);
        const Group<T> out(to, to_dist, count);
        V x[N], c[N / 2 + 1], s[N / 2 + 1];
        if constexpr (!backward) {
            unroll<N>([&](auto j) ZQR_LAMBDA { x[(N - j) % N] = load_column(in, j); });
            analyse<N>(x, c, s);
            unroll<N / 2 + 1>([&](auto k) ZQR_LAMBDA {
                constexpr bool real = k == 0 || 2 * k == N;
                store_bin(out, k, c[k] * scale, real ? V{} : s[k] * scale);
            });
        } else {
            // The scale comes first: a sum that it keeps finite must not overflow before, nor may twice the scale.
            unroll<N / 2 + 1>([&](auto k) ZQR_LAMBDA {
                load_bin(in, k, c[k], s[k]);
                c[k] *= scale;
                s[k] *= scale;
                if constexpr (k != 0 && 2 * k != N) {
                    c[k] += c[k];
                    s[k] += s[k];
                }
            });
            synthesise<N>(c, s, x);
            unroll<N>([&](auto j) ZQR_LAMBDA { store_column(out, j, x[(N - j) % N]); });
        }
    }
}

} // namespace

template <class T> RealCodelet<T> real_codelet(int n, bool backward)
{
    static constexpr auto of_length = []<int... i>(std::integer_sequence<int, i...>) {
        using Pairs = std::array<RealCodelet<T>[2], sizeof...(i)>;
        return Pairs{{{transform<i + 1, false, T>, transform<i + 1, true, T>}...}};
    }(std::make_integer_sequence<int, 16>{});
    constexpr RealCodelet<T> of_32[2] = {transform<32, false, T>, transform<32, true, T>};
    return n <= 16 ? of_length[n - 1][backward] : n == 32 ? of_32[backward] : nullptr;
}

template RealCodelet<double> real_codelet(int, bool);
template RealCodelet<float> real_codelet(int, bool);

} // namespace zqr::signal
