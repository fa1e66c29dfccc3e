// Direct convolution on lines and planes, and what a task chooses by itself: with templates in a picture too, of which
// every place is tried or some are left out, and cubes that take transforms.
#include "bench.h"
#include <zqr/conv.h>

using namespace bench;

namespace {

// Both entries of nx and ny are read even for rank 1, where the second must be 1.
template <class T>
void task(const std::string& name, int job, int mode, int rank, const int* nx, const int* ny, int decimation = 1)
{
    const bool inside = job == CONV_CORRELATION;
    // A convolution yields ny + nx - 1 outputs, a correlation only the ny - nx + 1 places where
    // the template lies fully inside.
    const int ends[] = {inside ? 1 - nx[0] : nx[0] - 1, inside ? 1 - nx[1] : nx[1] - 1};
    // Rounded up, as the first place is always kept: a template 64 wide in 1000 has 937 places,
    // and in steps of 4 it has 936 / 4 + 1 = 235.
    const int nz[] = {(ny[0] + ends[0] - 1) / decimation + 1, (ny[1] + ends[1] - 1) / decimation + 1};
    const int start[] = {0, 0}, steps[] = {decimation, decimation};
    const auto x = numbers<T>(nx[0] * nx[1]), y = numbers<T>(ny[0] * ny[1]), z = numbers<T>(nz[0] * nz[1]);
    void* task;
    zqr_conv_r7v_newtask(&task, job, 0, mode, CONV_REAL, sizeof(T) == 4 ? CONV_SINGLE : CONV_DOUBLE, rank, nx, ny, nz);
    zqr_conv_r7v_edittask(task, CONV_START, start);
    zqr_conv_r7v_edittask(task, CONV_DECIMATION, steps);
    // The row's function must be copyable, so a shared pointer owns the task and the last copy
    // deletes it. The deleter passes the address of its own parameter because the library wants a
    // pointer to the handle.
    const std::shared_ptr<void> owner(task, [](void* t) { zqr_conv_r7v_deletetask(&t); });
    // In a full convolution each number of x meets each of y once, so ny * nx multiply-adds are
    // exact although there are more outputs. A correlation spends nx on each place.
    const double outputs = inside ? nz[0] * nz[1] : ny[0] * ny[1];
    row(name, 2 * outputs * nx[0] * nx[1], sizeof(T) == 4 ? "single" : "double", [=] {
        zqr_conv_r7v_exec(owner.get(), x.get(), nullptr, y.get(), nullptr, z.get(), nullptr);
    });
}

void cubes()
{
    constexpr int points = 1 << 21;
    // 64 + 65 - 1 = 128, so the full result exactly fills a cube of 2^21 points.
    const int nx[] = {64, 64, 64}, ny[] = {65, 65, 65}, nz[] = {128, 128, 128};
    const auto x = numbers<double>(points), y = numbers<double>(points), z = numbers<double>(points);
    void* task;
    zqr_conv_r7v_newtask(&task, CONV_CONVOLUTION, 0, CONV_AUTO, CONV_REAL, CONV_DOUBLE, 3, nx, ny, nz);
    const std::shared_ptr<void> owner(task, [](void* t) { zqr_conv_r7v_deletetask(&t); });
    // Half of 5 n log2 n, as the data are real, with log2 n = 21. The row counts three: two
    // forward and one back.
    const double transform = 2.5 * 21 * points;
    row("spectra 64x64x64, 65x65x65", 3 * transform, "double", [=] {
        zqr_conv_r7v_exec(owner.get(), x.get(), nullptr, y.get(), nullptr, z.get(), nullptr);
    });
}

} // namespace

BENCH(conv)
{
    const int line[] = {100000, 1}, plane[] = {1000, 1000};
    for (const int taps : {8, 64, 500}) {
        const int n[] = {taps, 1};
        const std::string size = std::to_string(taps) + " taps, 100,000";
        task<double>("direct double " + size, CONV_CONVOLUTION, CONV_DIRECT, 1, n, line);
        task<float>("direct single " + size, CONV_CONVOLUTION, CONV_DIRECT, 1, n, line);
    }
    for (const int side : {3, 9, 31}) {
        const int n[] = {side, side};
        const std::string size = std::to_string(side) + "x" + std::to_string(side) + ", 1000x1000";
        task<double>("direct double " + size, CONV_CONVOLUTION, CONV_DIRECT, 2, n, plane);
        task<float>("direct single " + size, CONV_CONVOLUTION, CONV_DIRECT, 2, n, plane);
        // The same work as the direct row, whatever method the task chooses, so the two shares
        // compare directly.
        task<double>("chosen double " + size, CONV_CONVOLUTION, CONV_AUTO, 2, n, plane);
    }
    for (const int side : {3, 64})
        for (const int decimation : {1, 2, 4}) {
            const int n[] = {side, side};
            task<float>("template " + std::to_string(side) + "x" + std::to_string(side) + ", each place " +
                            std::to_string(decimation),
                        CONV_CORRELATION, CONV_AUTO, 2, n, plane, decimation);
        }
    cubes();
}
