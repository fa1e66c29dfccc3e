// Transforms of 2 to 64 complex numbers as straight-line code, for the dimensions of a descriptor. The sources beside
// this share the lengths, since they take long to compile.
#pragma once

#include "dft/dfti/node.h"
#include "signal/gen/sums.h"

namespace zqr {

// `turn` holds the signs that make i s of s with its parts exchanged, or -i s.
template <int N> ZQR_INLINE void transform(const Cx<double>* src, Cx<double>* dst, Pack<Cx<double>> turn, double scale)
{
    using X = Pack<Cx<double>>;
    X x[N], c[N / 2 + 1], s[N / 2 + 1];
    unroll<N>([&](auto n) ZQR_LAMBDA { x[n] = load(src + n); });
    analyse<N>(x, c, s);
    store(dst, c[0] * scale);
    if constexpr (N % 2 == 0) store(dst + N / 2, c[N / 2] * scale);
    unroll<(N - 1) / 2>([&](auto i) ZQR_LAMBDA {
        const X t = {flip(swapped(s[i + 1]), turn.v)};
        store(dst + i + 1, (c[i + 1] + t) * scale);
        store(dst + N - 1 - i, (c[i + 1] - t) * scale);
    });
}

// Both directions of the longer lengths share their code.
template <int N> [[gnu::noinline]]
void shared_transform(const Cx<double>* src, Cx<double>* dst, const Cx<double>* turn, double scale)
{
    transform<N>(src, dst, load(turn), scale);
}

// The last argument is that of every kernel of a dimension; no codelet has a use for it.
template <int N, int sign> int codelet(const Cx<double>* src, Cx<double>* dst, const DftNode* record, void*)
{
    static constexpr Cx<double> turn = sign == forward ? Cx<double>(0, -0.0) : Cx<double>(-0.0, 0);
    const double scale = sign == forward ? record->commit_forward_scale : record->commit_backward_scale;
    if constexpr (N <= 16) transform<N>(src, dst, load(&turn), scale);
    else shared_transform<N>(src, dst, &turn, scale);
    return 0;
}

#define ZQR_CODELET(N)                                                                        \
    template int codelet<N, forward>(const Cx<double>*, Cx<double>*, const DftNode*, void*);  \
    template int codelet<N, inverse>(const Cx<double>*, Cx<double>*, const DftNode*, void*);

} // namespace zqr
