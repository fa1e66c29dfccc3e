// Channels brought to mean 0 and variance 1 over all images, then scaled and shifted.
#include "blas/level1/level1.h"
#include "dnn/layout.h"
#include <array>
#include <cmath>

namespace zqr::dnn {
namespace {

enum Flags : unsigned { given_statistics = 1, scaled = 2 };

template <class T> struct BatchNormalization : DnnPrimitive {
    DnnLayout data;
    T epsilon;
    unsigned flags, version;
    Walk channel;  // its elements, from the first on
    Dim channels;

    int run(void** resources);
    DnnLayout layout(unsigned slot) const
    {
        const unsigned c = channels.n;
        if (slot == DNN_BIAS || slot == DNN_DIFF_BIAS) return simple_layout<T>({c});
        if (slot == DNN_FILTER || slot == DNN_DIFF_FILTER) return simple_layout<T>({c, 2});
        return slot == DNN_WORKSPACE ? simple_layout<T>({c, 4}) : data;
    }
};

// One channel, or as many as a register has numbers where they lie side by side. Registers then hold a number of each
// channel, else numbers of one channel.
template <class T, bool several> struct Channels : At<T, several> {
    const Walk& walk;  // the elements of the first

    // What an array holds for the channels, in all lanes.
    Pack<T> of(const T* x) const { return several ? this->load(x) : all(x[this->i]); }

    // n sums over the elements. add(at, sums) adds the terms of an element or of a register.
    template <int n, class Add> std::array<Pack<T>, n> totals(const Add& add) const
    {
        constexpr int side_by_side = 4 / n;  // so that no addition waits for the one before it
        constexpr int taken = several ? 1 : Pack<T>::size;
        std::array<Pack<T>, n> total = {};
        walk.each([&](int begin, int, int length, int step, int) {
            Pack<T> sum[side_by_side][n] = {}, rest[n] = {};
            int k = 0;
            if (several || step == 1) for (; k <= length - side_by_side * taken; k += side_by_side * taken) {
                unroll<side_by_side>([&](auto i) ZQR_LAMBDA {
                    add(At<T, true>{begin + (k + i * taken) * step}, sum[i]);
                });
            }
            for (; k < length; k++) {
                Pack<T> one[n] = {};
                add(At<T, several>{begin + k * step}, one);
                for (int i = 0; i < n; i++) rest[i] += several ? one[i] : all(one[i].first());
            }
            for (int i = 0; i < n; i++) {
                for (int j = 1; j < side_by_side; j++) sum[0][i] += sum[j][i];
                if (!several) join(sum[0][i]);
                total[i] += sum[0][i] + rest[i];
            }
        });
        return total;
    }

    // y becomes f(at), element by element or register by register.
    template <class F> void fill(T* y, const F& f) const
    {
        walk.each([&](int begin, int, int n, int step, int) {
            const auto one = [&](auto at) {
                at.i += begin;
                at.store(y, f(at));
            };
            if (several) for (int k = 0; k < n; k++) one(At<T, true>{k * step});
            else blas::each<T>(n, step, y + begin, step, [&](auto at, auto) { one(at); });
        });
    }
};

// Calls f(channels) for all channels, shared among threads.
template <class T, class F> void for_channels(const BatchNormalization<T>* p, const F& f)
{
    share<T>(p->channels.n, [&](unsigned begin, unsigned end, unsigned) {
        const auto some = [&](auto at) { f(Channels<T, at.whole>{{int(begin) + at.i}, p->channel}); };
        if (p->channels.inside == 1) sweep<T>(end - begin, 0, some);
        else for (unsigned c = 0; c < end - begin; c++) some(At<T, false>{int(c)});
    });
}

template <class T> Pack<T> inverse_root(Pack<T> v)
{
    for (int k = 0; k < v.size; k++) v.v[k] = 1 / std::sqrt(v.v[k]);
    return v;
}

// The statistics of version 1 lie in the workspace, with the inverse of the deviation in place of the variance.

template <class T>
int normalize(BatchNormalization<T>* p, const T* x, T* y, const T*, const T* scale, T*, T* mean, T* variance,
              T* workspace)
{
    const unsigned channels = p->channels.n;
    const Pack<T> count = all(T(p->channel.shape[0].elements())), epsilon = all(p->epsilon);
    for_channels(p, [=](const auto& c) {
        const T* const from = x + p->channels.at(c.i);
        Pack<T> m, v;
        if (p->flags & given_statistics) m = c.of(mean), v = c.of(variance);
        else {
            m.v = c.template totals<1>([=](auto at, auto& sum) { sum[0] += at.load(from); })[0].v / count.v;
            v.v = c.template totals<1>([=](auto at, auto& sum) {
                const Pack<T> d = at.load(from) - m;
                sum[0] += d * d;
            })[0].v / count.v;
        }
        const Pack<T> inverse = inverse_root(epsilon + v);
        Pack<T> factor = inverse, shift = all(T(-0.0));  // which changes no number
        if (p->flags & scaled) factor = inverse * c.of(scale), shift = c.of(scale + channels);
        c.fill(y + p->channels.at(c.i), [=](auto at) { return (at.load(from) - m) * factor + shift; });
        if (p->version == 1) c.store(workspace, m), c.store(workspace + channels, inverse);
        else if (!(p->flags & given_statistics)) c.store(mean, m), c.store(variance, v);
    });
    return DNN_SUCCESS;
}

template <class T>
int to_data(BatchNormalization<T>* p, const T* x, T* dx, const T* dy, const T* scale, T* scale_gradient, T* mean,
            T* variance, T* workspace)
{
    const unsigned channels = p->channels.n;
    const Pack<T> count = all(T(p->channel.shape[0].elements())), epsilon = all(p->epsilon);
    if (p->version == 1) mean = workspace, scale_gradient = workspace + 2 * channels;
    for_channels(p, [=](const auto& c) {
        const T *const from = x + p->channels.at(c.i), *const gradient = dy + p->channels.at(c.i);
        const Pack<T> inverse = p->version == 1 ? c.of(workspace + channels) : inverse_root(c.of(variance) + epsilon);
        const Pack<T> m = c.of(mean);
        const auto [sum, product] = c.template totals<2>([=](auto at, auto& sum) {
            const Pack<T> d = at.load(gradient);
            sum[0] += d, sum[1] += (at.load(from) - m) * d;
        });
        const Pack<T> of_scale = inverse * product, factor = p->flags & scaled ? c.of(scale) * inverse : inverse;
        T* const to = dx + p->channels.at(c.i);
        if (p->flags & given_statistics) c.fill(to, [=](auto at) { return at.load(gradient) * factor; });
        else {
            const Pack<T> level = {sum.v / count.v}, slope = inverse * of_scale;
            c.fill(to, [=](auto at) {
                const Pack<T> away = (at.load(from) - m) * slope;
                return (at.load(gradient) - level - Pack<T>{away.v / count.v}) * factor;
            });
        }
        if (p->flags & scaled) c.store(scale_gradient, of_scale), c.store(scale_gradient + channels, sum);
    });
    return DNN_SUCCESS;
}

// Hands over what the gradient of the data has left in the workspace.
template <class T>
int to_scale(BatchNormalization<T>* p, const T*, T*, const T*, const T*, T* scale_gradient, T*, T*, T* workspace)
{
    const unsigned channels = p->channels.n;
    std::copy_n(workspace + 2 * channels, 2 * channels, scale_gradient);
    return DNN_SUCCESS;
}

template <class T> int BatchNormalization<T>::run(void** resources)
{
    const auto at = [=, this](unsigned slot) { return needs & bit(slot) ? (T*)resources[slot] : nullptr; };
    const bool forward = kind == batch_normalization;
    return (forward ? normalize<T> : kind == batch_normalization + 1 ? to_data<T> : to_scale<T>)(
        this, at(DNN_SRC), at(forward ? DNN_DST : DNN_DIFF_SRC), at(DNN_DIFF_DST), at(DNN_FILTER), at(DNN_DIFF_FILTER),
        at(DNN_BIAS), at(DNN_DIFF_BIAS), at(DNN_WORKSPACE));
}

// The sizes of a record that has its layout.
template <class T> int describe(BatchNormalization<T>* p)
{
    Shape s;
    if (p->data.format != DNN_SIMPLE) return DNN_NOT_IMPLEMENTED;
    if (p->data.dimension != 4 || !usable<T>(p->data, s)) return DNN_BAD_ARGUMENT;
    p->channels = s.remove(2);
    p->channel.plan(s, s);
    return DNN_SUCCESS;
}

template <class T>
int create(DnnPrimitive** out, unsigned kind, const DnnLayout* layout, T epsilon, unsigned flags, unsigned version)
{
    if (!out || !layout) return DNN_BAD_ARGUMENT;
    if (layout->flags) return DNN_NOT_IMPLEMENTED;
    if (flags & ~(given_statistics | scaled)) return DNN_BAD_ARGUMENT;

    unsigned needs = bit(DNN_SRC), offers = bit(DNN_FILTER);
    needs |= kind == batch_normalization ? bit(DNN_DST) : bit(DNN_DIFF_DST);
    needs |= version == 1 ? bit(DNN_WORKSPACE) : bit(DNN_BIAS) | bit(DNN_DIFF_BIAS);
    if (kind == batch_normalization + 1) needs |= bit(DNN_DIFF_SRC), offers |= bit(DNN_DIFF_FILTER);
    if (kind == batch_normalization + 2) needs |= bit(DNN_DIFF_FILTER), offers = 0;
    else if (flags & scaled) needs |= version == 1 ? bit(DNN_FILTER) : offers;

    auto p = make<BatchNormalization<T>>(kind, needs);
    if (!p) return DNN_ALLOCATION_FAILED;
    p->offers |= offers;
    p->data = *layout, p->epsilon = epsilon, p->flags = flags, p->version = version;
    if (describe(p)) {
        zqr_serv_free(p);
        return DNN_BAD_ARGUMENT;
    }
    *out = p;
    return DNN_SUCCESS;
}

template <class T, unsigned kind> int create_1(DnnPrimitive** out, void*, const DnnLayout* layout, T epsilon)
{
    return create(out, kind, layout, epsilon, scaled, 1);
}
template <class T, unsigned kind>
int create_2(DnnPrimitive** out, void*, const DnnLayout* layout, T epsilon, unsigned flags)
{
    return create(out, kind, layout, epsilon, flags, 2);
}

} // namespace

ZQR_DNN_EXPORT(BatchNormalizationCreateForward, create_1, batch_normalization)
ZQR_DNN_EXPORT(BatchNormalizationCreateBackwardData, create_1, batch_normalization + 1)
ZQR_DNN_EXPORT(BatchNormalizationCreateBackwardScaleShift, create_1, batch_normalization + 2)
ZQR_DNN_EXPORT(BatchNormalizationCreateForward_v2, create_2, batch_normalization)
ZQR_DNN_EXPORT(BatchNormalizationCreateBackward_v2, create_2, batch_normalization + 1)
ZQR_DNN_EXPORT(bkdRefBatchNormalization, describe)
ZQR_DNN_EXPORT(RefBatchNormalization_Fwd, normalize)
ZQR_DNN_EXPORT(RefBatchNormalization_BwdData, to_data)
ZQR_DNN_EXPORT(RefBatchNormalization_BwdScaleShift, to_scale)

} // namespace zqr::dnn
