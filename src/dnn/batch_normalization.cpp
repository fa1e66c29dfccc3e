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

// n sums over the elements of a channel. add(at, sums) adds the terms of an element or of a register.
template <class T, int n, class Add> std::array<T, n> totals(const Walk& channel, const Add& add)
{
    constexpr int size = Pack<T>::size, side_by_side = 4 / n;  // so that no addition waits for the one before it
    std::array<T, n> total = {};
    channel.each([&](int begin, int, int length, int step, int) {
        Pack<T> sum[side_by_side][n] = {};
        int k = 0;
        if (step == 1) for (; k <= length - side_by_side * size; k += side_by_side * size) {
            unroll<side_by_side>([&](auto i) ZQR_LAMBDA { add(At<T, true>{begin + k + i * size}, sum[i]); });
        }
        for (int i = 0; i < n; i++) {
            for (int j = 1; j < side_by_side; j++) sum[0][i] += sum[j][i];
            join(sum[0][i]);
            total[i] += sum[0][i].first();
        }
        for (; k < length; k++) {
            Pack<T> one[n] = {};
            add(At<T, false>{begin + k * step}, one);
            for (int i = 0; i < n; i++) total[i] += one[i].first();
        }
    });
    return total;
}

// y becomes f(at), element by element or register by register.
template <class T, class F> void fill(const Walk& channel, T* y, const F& f)
{
    channel.each([&](int begin, int, int n, int step, int) {
        each<T>(n, step, y + begin, step, [&](auto at, auto) {
            at.i += begin;
            at.store(y, f(at));
        });
    });
}

// The statistics of version 1 lie in the workspace, with the inverse of the deviation in place of the variance.

template <class T>
int normalize(BatchNormalization<T>* p, const T* x, T* y, const T*, const T* scale, T*, T* mean, T* variance,
              T* workspace)
{
    const unsigned channels = p->channels.n;
    const T count = p->channel.shape[0].elements();
    share<T>(channels, [=](unsigned begin, unsigned end, unsigned) {
        for (unsigned c = begin; c < end; c++) {
            const T* const from = x + p->channels.at(c);
            T m, v;
            if (p->flags & given_statistics) m = mean[c], v = variance[c];
            else {
                m = totals<T, 1>(p->channel, [=](auto at, auto& sum) { sum[0] += at.load(from); })[0] / count;
                v = totals<T, 1>(p->channel, [=, m = all(m)](auto at, auto& sum) {
                    const Pack<T> d = at.load(from) - m;
                    sum[0] += d * d;
                })[0] / count;
            }
            const T inverse = 1 / std::sqrt(p->epsilon + v);
            const bool s = p->flags & scaled;
            const Pack<T> middle = all(m), factor = all(s ? inverse * scale[c] : inverse);
            const Pack<T> shift = all(s ? scale[channels + c] : T(-0.0));  // -0 changes no number
            fill(p->channel, y + p->channels.at(c), [=](auto at) { return (at.load(from) - middle) * factor + shift; });
            if (p->version == 1) workspace[c] = m, workspace[channels + c] = inverse;
            else if (!(p->flags & given_statistics)) mean[c] = m, variance[c] = v;
        }
    });
    return DNN_SUCCESS;
}

template <class T>
int to_data(BatchNormalization<T>* p, const T* x, T* dx, const T* dy, const T* scale, T* scale_gradient, T* mean,
            T* variance, T* workspace)
{
    const unsigned channels = p->channels.n;
    const T count = p->channel.shape[0].elements();
    if (p->version == 1) mean = workspace, scale_gradient = workspace + 2 * channels;
    share<T>(channels, [=](unsigned begin, unsigned end, unsigned) {
        for (unsigned c = begin; c < end; c++) {
            const T *const from = x + p->channels.at(c), *const gradient = dy + p->channels.at(c);
            const T inverse = p->version == 1 ? workspace[channels + c] : 1 / std::sqrt(variance[c] + p->epsilon);
            const Pack<T> middle = all(mean[c]);
            const auto [sum, product] = totals<T, 2>(p->channel, [=](auto at, auto& sum) {
                const Pack<T> d = at.load(gradient);
                sum[0] += d, sum[1] += (at.load(from) - middle) * d;
            });
            const T of_scale = inverse * product;
            const Pack<T> factor = all(p->flags & scaled ? scale[c] * inverse : inverse);
            T* const to = dx + p->channels.at(c);
            if (p->flags & given_statistics) fill(p->channel, to, [=](auto at) { return at.load(gradient) * factor; });
            else {
                const Pack<T> level = all(sum / count), slope = all(inverse * of_scale), n = all(count);
                fill(p->channel, to, [=](auto at) {
                    const Pack<T> away = (at.load(from) - middle) * slope;
                    return (at.load(gradient) - level - Pack<T>{away.v / n.v}) * factor;
                });
            }
            if (p->flags & scaled) scale_gradient[c] = of_scale, scale_gradient[channels + c] = sum;
        }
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
