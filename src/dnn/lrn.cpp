// Responses normalized by the energy of neighbouring channels.
#include "dnn/layout.h"
#include "dnn/steps.h"
#include <cmath>

namespace zqr::dnn {
namespace {

// Channels near another one.
struct Window {
    unsigned before, behind;

    unsigned begin(unsigned c) const { return c - std::min(c, before); }
    unsigned end(unsigned c, unsigned channels) const { return std::min(c + std::min(behind, channels), channels); }
};

constexpr int wide = 128;  // pixels that are taken together at most

template <class T> struct Lrn : DnnPrimitive {
    DnnLayout data, gradients;  // the same for a forward primitive
    bool forward;
    T alpha, beta, k;
    unsigned size;
    Dim channels, gradient_channels;
    Walk pixels;                // data beside gradients

    int run(void** resources);
    DnnLayout layout(unsigned slot) const;

    Window near() const { return {(size - 1) / 2, size - (size - 1) / 2}; }
    Window near_to() const { return {size / 2, size - size / 2}; }  // whose window holds a channel

    // energy[i] = k + alpha / size * sum of squares near channel c, and power[i] = energy[i] ** beta, for n pixels.
    void respond(const T* x, int step, int n, unsigned c, T* energy, T* power) const;
};

template <class T> void Lrn<T>::respond(const T* x, int step, int n, unsigned c, T* energy, T* power) const
{
    const Pack<T> share = all(alpha / size), k = all(this->k);
    const unsigned begin = near().begin(c), end = near().end(c, channels.n);
    with_step(step, [=, this](auto step) {
        sweep<T>(n, 0, [=, this](auto at) {
            Pack<T> sum = {};
            for (unsigned j = begin; j < end; j++) {
                const Pack<T> a = load(at, x + channels.at(j), step);
                sum += a * a;
            }
            at.store(energy, sum * share + k);
        });
    });
    // The usual exponent takes two roots, to within two units in the last place; a power takes many times as long.
    if (beta == T(0.75)) for (int i = 0; i < n; i++) {
        const T root = std::sqrt(energy[i]);
        power[i] = root * std::sqrt(root);
    }
    else for (int i = 0; i < n; i++) power[i] = std::pow(energy[i], beta);
}

// Calls f(data, gradients, step of the data, step of the gradients, n) for n pixels at a time.
template <class T, class F> void in_pieces(const Lrn<T>& p, const F& f)
{
    if (!p.channels.n) return;  // there may be more pixels without a channel than can be counted through
    p.pixels.template each_shared<T>([&](unsigned i, unsigned j, int n, int step, int step_gradients) {
        // Pixels half a kilobyte apart push each other out of the cache, most of all those whole pages apart.
        const int some = step * sizeof(T) % 512 ? wide : step * sizeof(T) % 4096 ? 32 : 12;
        for (int k = 0; k < n; k += some)
            f(i + k * step, j + k * step_gradients, step, step_gradients, std::min(some, n - k));
    });
}

template <class T> int go_forward(const Lrn<T>* p, const T* x, T* y)
{
    in_pieces(*p, [=](unsigned at, unsigned, int step, int, int n) {
        T energy[wide], power[wide];
        for (unsigned c = 0; c < p->channels.n; c++) {
            p->respond(x + at, step, n, c, energy, power);
            const unsigned here = at + p->channels.at(c);
            for (int i = 0; i < n; i++) y[here + i * step] = x[here + i * step] / power[i];
        }
    });
    return DNN_SUCCESS;
}

template <class T> int go_backward(const Lrn<T>* p, const T* x, T* dx, const T* dy)
{
    // What a channel gives to those near it, kept until the last of them has had it. Only windows wider than this
    // calculate it anew for each.
    constexpr unsigned kept = 16;
    const T factor = 2 * p->alpha * p->beta / p->size;
    in_pieces(*p, [=](unsigned at, unsigned at_gradients, int step, int step_gradients, int n) {
        T own[kept][wide], others[kept][wide], energy[wide], power[wide], first[wide], sum[wide];
        unsigned next = 0;
        for (unsigned c = 0; c < p->channels.n; c++) {
            std::fill_n(sum, n, T(0));
            for (unsigned j = p->near_to().begin(c); j < p->near_to().end(c, p->channels.n); j++) {
                T *const part = others[j % kept], *const mine = own[j % kept];
                if (j >= next || p->size > kept) {
                    p->respond(x + at, step, n, j, energy, power);
                    const T* const a = x + at + p->channels.at(j);
                    const T* const d = dy + at_gradients + p->gradient_channels.at(j);
                    for (int i = 0; i < n; i++) {
                        mine[i] = d[i * step_gradients] / power[i];
                        part[i] = a[i * step] / power[i] * (d[i * step_gradients] / energy[i]);
                    }
                    next = j + 1;
                }
                for (int i = 0; i < n; i++) sum[i] += part[i];
                if (j == c) std::copy_n(mine, n, first);
            }
            const T* const a = x + at + p->channels.at(c);
            T* const to = dx + at_gradients + p->gradient_channels.at(c);
            for (int i = 0; i < n; i++) to[i * step_gradients] = first[i] - factor * sum[i] * a[i * step];
        }
    });
    return DNN_SUCCESS;
}

template <class T> int Lrn<T>::run(void** resources)
{
    const auto at = [=](unsigned slot) { return (T*)resources[slot]; };
    if (forward) return go_forward(this, at(DNN_SRC), at(DNN_DST));
    return go_backward(this, at(DNN_SRC), at(DNN_DIFF_SRC), at(DNN_DIFF_DST));
}

// Nothing uses the workspace, but callers ask for its layout and may rely on the size.
template <class T> DnnLayout Lrn<T>::layout(unsigned slot) const
{
    if (slot == DNN_DIFF_SRC || slot == DNN_DIFF_DST) return gradients;
    if (slot != DNN_WORKSPACE) return data;
    constexpr unsigned block = block_width<T>;
    const unsigned images = pixels.shape[0].dim[2].n, plane = pixels.shape[0].dim[0].n * pixels.shape[0].dim[1].n;
    return simple_layout<T>({plane * (2 * channels.n + block) * images + block});
}

template <class T>
int create(DnnPrimitive** out, const DnnLayout* gradients, const DnnLayout* data, unsigned size, T alpha, T beta, T k,
           bool forward)
{
    if (const int status = check_layouts(out, gradients, data)) return status;
    Shape x, d;
    if (!usable<T>(*data, x) || !usable<T>(*gradients, d)) return DNN_BAD_ARGUMENT;
    if (!size || x.rank != 4 || d.rank != 4) return DNN_BAD_ARGUMENT;
    const unsigned slots = forward ? bit(DNN_SRC) | bit(DNN_DST) : bit(DNN_SRC) | bit(DNN_DIFF_SRC) | bit(DNN_DIFF_DST);
    auto p = make<Lrn<T>>(lrn_kind, slots | bit(DNN_WORKSPACE));
    if (!p) return DNN_ALLOCATION_FAILED;
    p->data = *data, p->gradients = *gradients, p->forward = forward;
    p->size = size, p->alpha = alpha, p->beta = beta, p->k = k;
    p->channels = x.remove(2), p->gradient_channels = d.remove(2);
    if (p->channels.n != p->gradient_channels.n || !p->pixels.plan(x, d)) {
        zqr_serv_free(p);
        return DNN_BAD_ARGUMENT;
    }
    *out = p;
    return DNN_SUCCESS;
}

template <class T>
int create_forward(DnnPrimitive** out, void*, const DnnLayout* data, unsigned size, T alpha, T beta, T k)
{
    return create(out, data, data, size, alpha, beta, k, true);
}
template <class T>
int create_backward(DnnPrimitive** out, void*, const DnnLayout* gradients, const DnnLayout* data, unsigned size,
                    T alpha, T beta, T k)
{
    return create(out, gradients, data, size, alpha, beta, k, false);
}

} // namespace

ZQR_DNN_EXPORT(LRNCreateForward, create_forward)
ZQR_DNN_EXPORT(LRNCreateBackward, create_backward)
ZQR_DNN_EXPORT(RefLRN_Fwd, go_forward)
ZQR_DNN_EXPORT(RefLRN_Bwd, go_backward)

} // namespace zqr::dnn
