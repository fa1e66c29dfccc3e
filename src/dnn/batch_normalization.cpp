// Channels brought to mean 0 and variance 1 over all images, then scaled and shifted.
#include "blas/level1/level1.h"
#include "dnn/layout.h"
#include <cmath>

namespace zqr::dnn {
namespace {

// Normalizes each channel of a four-dimensional tensor and computes the matching gradients.
// Creation checks layout and flags and notes which resources are needed; run then picks one of
// three functions by kind. Normalizing and the gradient of the data hand channels to threads in
// groups, sum over each group with add_up and write the result with fill. In version 1 the steps
// talk through the workspace: normalizing leaves the statistics there, the gradient of the data
// reads them and adds the gradient of scale and shift, and the last step copies that out, so they
// must run in this order.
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
        // A scale for each channel, then a shift for each.
        if (slot == DNN_FILTER || slot == DNN_DIFF_FILTER) return simple_layout<T>({c, 2});
        // Four rows of one number per channel: mean, inverse deviation, gradient of the scale,
        // gradient of the shift.
        return slot == DNN_WORKSPACE ? simple_layout<T>({c, 4}) : data;
    }
};

// Channels that are taken together, where they lie side by side, or a single one.
template <class T, bool several> struct Channels {
    static constexpr int most = several ? 512 : 1;
    const Walk& walk;  // the elements of the first
    int first, n;

    // Calls f(c, begin, length, step) for the elements of channel c, or of as many channels as a register has numbers.
    // Rows of many channels are read a few at a time, which have about `near` elements.
    template <class F> void rows(int near, const F& f) const
    {
        walk.each([&](int begin, int, int length, int step, int) {
            if constexpr (several) {
                // A few rows are finished for all n channels before the next ones, so that they
                // are still in the cache when sweep moves on to other channels. With near 4096, 64
                // channels give 64 rows at a time and 512 channels give 8.
                const int some = std::clamp(near / n, 4, 256);
                for (int k = 0; k < length; k += some) sweep<T>(n, 0, [&](auto c) {
                    f(c, begin + k * step + c.i, std::min(some, length - k), step);
                });
            } else f(At<T, false>{0}, begin, length, step);
        });
    }

    // What an array holds for these channels; for a single one, in all lanes.
    static auto of(auto c)
    {
        // In a whole register each lane belongs to another channel and gets that channel's number;
        // otherwise one number is repeated to meet several elements of its channel.
        return [=](const T* x) { return c.whole ? c.load(x) : all(x[c.i]); };
    }

    // Sums for each channel. prepare(of)(at, sums) adds the terms of an element or of a register.
    template <int sums, class Prepare> void add_up(double (&total)[sums][most], const Prepare& prepare) const
    {
        for (auto& t : total) std::fill_n(t, n, 0);
        rows(4096, [&](auto c, int begin, int length, int step) {
            constexpr int side_by_side = 4 / sums;  // so that no addition waits for the one before it
            const auto add = prepare(of(c));
            // Adjacent elements of a single channel can share a register, whose lanes must then be
            // joined at the end.
            const bool in_registers = !c.whole && step == 1;
            for (int k = 0; k < length;) {
                // Each part is summed in T and then added to the double total. Whole registers
                // need no cut here, as rows hands them at most 256 elements.
                const int end = c.whole ? length : std::min(k + 1024, length);  // millions would lose digits
                Pack<T> sum[side_by_side][sums] = {}, rest[sums] = {};
                const auto most_of = [&](auto whole, int taken) ZQR_LAMBDA {
                    // With eight lanes and one sum, a turn takes 4 * 8 = 32 elements, so a part of
                    // 1024 leaves nothing for the loop below.
                    for (; k <= end - side_by_side * taken; k += side_by_side * taken) {
                        unroll<side_by_side>([&](auto i) ZQR_LAMBDA {
                            add(At<T, whole>{begin + (k + i * taken) * step}, sum[i]);
                        });
                    }
                };
                if (in_registers) most_of(std::true_type{}, Pack<T>::size);
                else most_of(std::bool_constant<c.whole>{}, 1);
                for (; k < end; k++) add(At<T, c.whole>{begin + k * step}, rest);
                for (int i = 0; i < sums; i++) {
                    for (int j = 1; j < side_by_side; j++) sum[0][i] += sum[j][i];
                    // Must come before rest is added: add_to reads the first lane alone, and rest
                    // already has its sum of single elements there.
                    if (in_registers) join(sum[0][i]);
                    add_to(total[i], c, sum[0][i] + rest[i]);
                }
            }
        });
    }
    static void add_to(double* total, At<T, false> c, Pack<T> sum) { total[c.i] += sum.first(); }
    static void add_to(double* total, At<T, true> c, Pack<T> sum)
    {
        typedef double Doubles __attribute__((vector_size(Pack<T>::size * 8)));
        Doubles d;
        memcpy(&d, total + c.i, sizeof d);
        d += __builtin_convertvector(sum.v, Doubles);
        memcpy(total + c.i, &d, sizeof d);
    }

    // y becomes prepare(of)(at), element by element or register by register.
    template <class Prepare> void fill(T* y, const Prepare& prepare) const
    {
        // Rows two kilobytes apart crowd the cache when they come from two tensors.
        const int near = walk.axis[0].from * sizeof(T) % 2048 ? 4096 : 2048;
        // A from of 512 floats makes 2048 bytes, so near is 2048 and 64 channels advance 32 rows
        // at a time instead of 64.
        rows(near, [&](auto c, int begin, int length, int step) {
            const auto value = prepare(of(c));
            const auto one = [&](auto at) {
                // The index counts from the start of the row until here. value reads at the same
                // index that is stored, so its tensors must be laid out like y.
                at.i += begin;
                at.store(y, value(at));
            };
            if (c.whole) for (int k = 0; k < length; k++) one(At<T, true>{k * step});
            else blas::each<T>(length, step, y + begin, step, [&](auto at, auto) { one(at); });
        });
    }
};

// Calls f(channels) for all of them, shared among threads.
template <class T, class F> void for_channels(const BatchNormalization<T>* p, const F& f)
{
    // Threads divide the channels, not the images, so a channel is summed by one thread and no
    // totals need merging.
    share<T>(p->channels.n, [&](int begin, int end, unsigned) {
        const auto together = [&]<class Some>(Some) {
            // The last group may be smaller: 1300 channels on one thread go as 512, 512 and 276.
            for (int c = begin; c < end; c += Some::most) f(Some{p->channel, c, std::min(Some::most, end - c)});
        };
        if (p->channels.inside == 1) together(Channels<T, true>{p->channel, 0, 1});
        else together(Channels<T, false>{p->channel, 0, 1});
    });
}

// The statistics of version 1 lie in the workspace, with the inverse of the deviation in place of the variance.

template <class T>
int normalize(BatchNormalization<T>* p, const T* x, T* y, const T*, const T* scale, T*, T* mean, T* variance,
              T* workspace)
{
    const unsigned channels = p->channels.n;
    const T count = p->channel.shape[0].elements();
    for_channels(p, [=](const auto& c) {
        constexpr int most = c.most;
        const T* const from = x + p->channels.at(c.first);
        T m[most], v[most], factor[most], shift[most];
        if (p->flags & given_statistics) std::copy_n(mean + c.first, c.n, m), std::copy_n(variance + c.first, c.n, v);
        else {
            double sum[1][most];
            c.add_up(sum, [=](auto) { return [=](auto at, auto& sum) { sum[0] += at.load(from); }; });
            for (int k = 0; k < c.n; k++) m[k] = T(sum[0][k]) / count;
            // The variance needs the finished mean, hence a second pass. Both divide by the full
            // count: 1, 2, 3, 6 give mean 3 and variance 14 / 4 = 3.5.
            c.add_up(sum, [&](auto of) {
                return [=, m = of(m)](auto at, auto& sum) {
                    const Pack<T> d = at.load(from) - m;
                    sum[0] += d * d;
                };
            });
            for (int k = 0; k < c.n; k++) v[k] = T(sum[0][k]) / count;
        }
        // A positive epsilon keeps a channel of equal elements finite: variance 0 and epsilon
        // 0.0001 give the factor 100.
        for (int k = 0; k < c.n; k++) factor[k] = 1 / std::sqrt(p->epsilon + v[k]);  // apart: several at once
        for (int k = 0, i = c.first; k < c.n; k++, i++) {
            const T inverse = factor[k];
            factor[k] = p->flags & scaled ? inverse * scale[i] : inverse;
            // Adding +0.0 would turn -0.0 into +0.0.
            shift[k] = p->flags & scaled ? scale[channels + i] : T(-0.0);  // which changes no number
            // The inverse is stored without the scale, as to_data needs it so. Version 2 returns
            // the variance itself, and leaves given statistics as they are.
            if (p->version == 1) workspace[i] = m[k], workspace[channels + i] = inverse;
            else if (!(p->flags & given_statistics)) mean[i] = m[k], variance[i] = v[k];
        }
        c.fill(y + p->channels.at(c.first), [&](auto of) {
            return [=, m = of(m), factor = of(factor), shift = of(shift)](auto at) {
                return (at.load(from) - m) * factor + shift;
            };
        });
    });
    return DNN_SUCCESS;
}

template <class T>
int to_data(BatchNormalization<T>* p, const T* x, T* dx, const T* dy, const T* scale, T* scale_gradient, T* mean,
            T* variance, T* workspace)
{
    const unsigned channels = p->channels.n;
    const Pack<T> count = all(T(p->channel.shape[0].elements()));
    // Version 1 takes the mean from the first row of the workspace and leaves the gradient of
    // scale and shift in the last two, for to_scale.
    if (p->version == 1) mean = workspace, scale_gradient = workspace + 2 * channels;
    for_channels(p, [=](const auto& c) {
        constexpr int most = c.most;
        const T *const from = x + p->channels.at(c.first), *const gradient = dy + p->channels.at(c.first);
        const T* const m = mean + c.first;
        double sum[2][most];
        c.add_up(sum, [=](auto of) {
            return [=, m = of(m)](auto at, auto& sum) {
                const Pack<T> d = at.load(gradient);
                // The first sum is the gradient of the shift; the second, times the inverse
                // deviation, is that of the scale.
                sum[0] += d, sum[1] += (at.load(from) - m) * d;
            };
        });
        T factor[most], level[most], slope[most];
        for (int k = 0, i = c.first; k < c.n; k++, i++) {
            // Version 2 forms the inverse again, so epsilon must be the one used in normalizing.
            const T inverse = p->version == 1 ? workspace[channels + i] : 1 / std::sqrt(variance[i] + p->epsilon);
            const T of_scale = inverse * T(sum[1][k]);
            factor[k] = p->flags & scaled ? scale[i] * inverse : inverse;
            level[k] = T(sum[0][k]) / count.first(), slope[k] = inverse * of_scale;
            if (p->flags & scaled) scale_gradient[i] = of_scale, scale_gradient[channels + i] = sum[0][k];
        }
        T* const to = dx + p->channels.at(c.first);
        // Given statistics do not depend on the data, so the gradient is merely scaled.
        if (p->flags & given_statistics) c.fill(to, [&](auto of) {
            return [=, factor = of(factor)](auto at) { return at.load(gradient) * factor; };
        });
        else c.fill(to, [&](auto of) {
            return [=, m = of(m), factor = of(factor), level = of(level), slope = of(slope)](auto at) {
                // Takes out what acts through mean and variance. Elements 1 and 3 with gradients 1
                // and 0, epsilon 0 and no scale have sums 1 and -1, level 0.5 and slope -1. Both
                // results are 0, as two different elements come out as -1 and 1 whatever they are.
                const Pack<T> away = (at.load(from) - m) * slope;
                return (at.load(gradient) - level - Pack<T>{away.v / count.v}) * factor;
            };
        });
    });
    return DNN_SUCCESS;
}

// Hands over what the gradient of the data has left in the workspace.
template <class T>
int to_scale(BatchNormalization<T>* p, const T*, T*, const T*, const T*, T* scale_gradient, T*, T*, T* workspace)
{
    const unsigned channels = p->channels.n;
    // Needs to_data to have run on this workspace first; normalize does not write these rows.
    std::copy_n(workspace + 2 * channels, 2 * channels, scale_gradient);
    return DNN_SUCCESS;
}

template <class T> int BatchNormalization<T>::run(void** resources)
{
    // A resource that was not declared as needed is passed as null, without reading its place in
    // the array.
    const auto at = [=, this](unsigned slot) { return needs & bit(slot) ? (T*)resources[slot] : nullptr; };
    const bool forward = kind == batch_normalization;
    // One call serves all three functions, so their parameters must stay alike. The bias slots
    // carry mean and variance.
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
    // Takes the channel axis out, so that s is left with the elements of one channel.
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
    // Version 1 needs only the scale here, as its gradient goes to the workspace; version 2 needs
    // what it offers. Without scaling these slots are offered but not needed, and run passes null.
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

// Version 1 always scales and computes its own statistics.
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
