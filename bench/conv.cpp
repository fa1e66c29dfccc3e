// Direct convolution on lines and planes, and what a task chooses by itself.
#include "bench.h"
#include <zqr/conv.h>

using namespace bench;

namespace {

template <class T> void convolution(const char* name, int mode, int rank, const int* nx, const int* ny, const char* against)
{
    const int nz[] = {nx[0] + ny[0] - 1, rank > 1 ? nx[1] + ny[1] - 1 : 1};
    const auto x = numbers<T>(nx[0] * nx[1]), y = numbers<T>(ny[0] * ny[1]), z = numbers<T>(nz[0] * nz[1]);
    void* task;
    zqr_conv_r7v_newtask(&task, CONV_CONVOLUTION, 0, mode, CONV_REAL, sizeof(T) == 4 ? CONV_SINGLE : CONV_DOUBLE, rank, nx, ny, nz);
    const std::shared_ptr<void> owner(task, [](void* t) { zqr_conv_r7v_deletetask(&t); });
    row(name, 2.0 * nx[0] * nx[1] * ny[0] * ny[1], against, [=] {
        zqr_conv_r7v_exec(owner.get(), x.get(), nullptr, y.get(), nullptr, z.get(), nullptr);
    });
}

} // namespace

BENCH(conv)
{
    static const int line[] = {100000, 1}, plane[] = {1000, 1000};
    static const int taps[][2] = {{8, 1}, {64, 1}, {500, 1}}, filters[][2] = {{3, 3}, {9, 9}, {31, 31}};
    for (const auto& t : taps) {
        const std::string size = std::to_string(t[0]) + " taps, 100,000";
        convolution<double>(("direct double " + size).c_str(), CONV_DIRECT, 1, t, line, "double");
        convolution<float>(("direct single " + size).c_str(), CONV_DIRECT, 1, t, line, "single");
    }
    for (const auto& f : filters) {
        const std::string size = std::to_string(f[0]) + "x" + std::to_string(f[1]) + ", 1000x1000";
        convolution<double>(("direct double " + size).c_str(), CONV_DIRECT, 2, f, plane, "double");
        convolution<float>(("direct single " + size).c_str(), CONV_DIRECT, 2, f, plane, "single");
        convolution<double>(("chosen double " + size).c_str(), CONV_AUTO, 2, f, plane, "double");
    }
}
