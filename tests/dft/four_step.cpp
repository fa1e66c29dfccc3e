// Lines transformed as matrices, against the ordinary method; and long ones against the sum of a few terms.
#include "common/zqr.h"
#include "dft/dfti/node.h"
#include <cmath>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

extern "C" {
// The letter t is pasted into three names: the routine that makes a plan and the two that run it
// forward and backward. check_short_lines takes z for double and c for float.
#define FOUR_STEP(t)                                                                             \
    int zqr_dft_r7v_x##t##_init_data_1d_via_2d(zqr::dft::DftNode* dimension, zqr::dft::DftNode* head);     \
    int zqr_dft_r7v_x##t##_1d_via_2d_f(void* in, void* out, zqr::dft::DftNode*, void* work);          \
    int zqr_dft_r7v_x##t##_1d_via_2d_b(void* in, void* out, zqr::dft::DftNode*, void* work);
FOUR_STEP(z) FOUR_STEP(c)
}

namespace {

using zqr::Cx;
using zqr::dft::DftNode;

template <class T> std::vector<Cx<T>> numbers(int n)
{
    std::vector<Cx<T>> x(n);
    for (auto& v : x) v = {rand() / T(RAND_MAX) - T(0.5), rand() / T(RAND_MAX) - T(0.5)};
    return x;
}

// The largest absolute difference over real and imaginary parts. b needs at least as many elements
// as a.
template <class T> double difference(const std::vector<Cx<T>>& a, const std::vector<Cx<T>>& b)
{
    double d = 0;
    for (size_t i = 0; i < a.size(); i++)
        d = std::max<double>(d, std::max(std::abs(a[i].re - b[i].re), std::abs(a[i].im - b[i].im)));
    return d;
}

template <class T> void check_short_lines()
{
    constexpr bool wide = sizeof(T) == 8;
    const auto plan = wide ? zqr_dft_r7v_xz_init_data_1d_via_2d : zqr_dft_r7v_xc_init_data_1d_via_2d;
    const auto forward = wide ? zqr_dft_r7v_xz_1d_via_2d_f : zqr_dft_r7v_xc_1d_via_2d_f;
    const auto backward = wide ? zqr_dft_r7v_xz_1d_via_2d_b : zqr_dft_r7v_xc_1d_via_2d_b;
    // Each length is a product, so it can be laid out as a matrix: 343 is 7 * 7 * 7 and 1155 is 3
    // * 5 * 7 * 11.
    for (int n : {6, 60, 64, 343, 1155, 2048, 17 * 38}) {
        for (int placement : {DFTI_INPLACE, DFTI_NOT_INPLACE}) {
            for (int workspace : {DFTI_ALLOW, DFTI_AVOID}) {
                SCOPED_TRACE(testing::Message() << n << ' ' << placement << ' ' << workspace << ' ' << wide);
                DFTI_DESCRIPTOR_HANDLE h;
                ASSERT_EQ(DftiCreateDescriptor(&h, wide ? DFTI_DOUBLE : DFTI_SINGLE, DFTI_COMPLEX, 1, n), 0);
                // The backward scale keeps its default of 1, so a scale that is lost or used in
                // the wrong direction shows in the results.
                DftiSetValue(h, DFTI_FORWARD_SCALE, 0.5);
                DftiSetValue(h, DFTI_PLACEMENT, placement);
                DftiSetValue(h, DFTI_WORKSPACE, workspace);
                ASSERT_EQ(DftiCommitDescriptor(h), 0);
                auto* node = (DftNode*)h;
                const auto x = numbers<T>(n);
                for (bool back : {false, true}) {
                    auto in = x, out = x, expected_in = x, expected = x;
                    // The ordinary result is taken first, before plan() works on the same node. In
                    // place it is read from expected_in, otherwise from expected.
                    ASSERT_EQ((back ? DftiComputeBackward : DftiComputeForward)(h, expected_in.data(), expected.data()),
                              0);
                    ASSERT_EQ(plan(node, node), 0);
                    const bool in_place = placement == DFTI_INPLACE;
                    ASSERT_EQ((back ? backward : forward)(in.data(), in_place ? in.data() : out.data(), node, nullptr),
                              0);
                    // Rounding errors grow with the length, and so does the limit: for n = 64 in
                    // double precision it is 8e-14.
                    EXPECT_LT(difference(in_place ? in : out, in_place ? expected_in : expected),
                              (wide ? 1e-14 : 1e-5) * std::sqrt(n));
                    if (!in_place) EXPECT_EQ(difference(in, x), 0);
                    // Released in every round, because the next direction calls plan() on the same
                    // node again.
                    node->four_step_release(node);
                }
                DftiFreeDescriptor(&h);
            }
        }
    }
    // A prime length has no two factors to make a matrix of. The planner must refuse it with 102
    // and leave no plan behind.
    DftNode prime = {};
    prime.length = 10007;
    EXPECT_EQ(plan(&prime, &prime), 102);
    EXPECT_EQ(prime.four_step_plan, nullptr);
}

TEST(FourStep, ShortLines)
{
    check_short_lines<double>();
    check_short_lines<float>();
}

// Several threads at once: one has the plan's buffer, the others their own. Then without any, as users ask for it.
TEST(FourStep, LongLine)
{
    constexpr int n = 1 << 19;
    DFTI_DESCRIPTOR_HANDLE h;
    ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, n), 0);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    auto* node = (DftNode*)h;
    ASSERT_EQ(zqr_dft_r7v_xz_init_data_1d_via_2d(node, node), 0);
    // Two elements that are not zero make the spectrum a sum of two terms: exp(it) from the 1 at
    // a, and 2i * exp(iu) from the 2i at n - 1, which is the same as position -1. The status of
    // the transform starts the count of errors, so a failure is not lost.
    const auto compute = [=](int a, auto transform, int* wrong) {
        std::vector<Cx<double>> x(n, {0, 0});
        x[a] = {1, 0};
        x[n - 1] = {0, 2};
        *wrong = transform(x.data());
        for (int64_t k = 0; k < n; k += 37) {
            // The product is reduced modulo n while it is still an integer, which keeps the angle
            // within one turn and its error small. k has 64 bits because 37035 * k exceeds 32
            // bits.
            const double s = 2 * M_PI / n, t = -s * (a * k % n), u = s * k;
            *wrong += !(std::abs(x[k].re - (cos(t) - 2 * sin(u))) < 1e-14 &&
                        std::abs(x[k].im - (sin(t) + 2 * cos(u))) < 1e-14);
        }
    };
    int wrong[4] = {};
    std::thread threads[3];
    const auto four_step = [=](void* x) { return zqr_dft_r7v_xz_1d_via_2d_f(x, x, node, nullptr); };
    // t is captured by value since the loop goes on changing it; each thread writes to its own
    // element of wrong.
    for (int t = 0; t < 3; t++)
        threads[t] = std::thread([=, &wrong] { compute(12345 * (t + 1), four_step, &wrong[t]); });
    for (auto& t : threads) t.join();
    // The threads have been joined by now, so nobody uses the node while it is committed again.
    DftiSetValue(h, DFTI_WORKSPACE, DFTI_AVOID);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    EXPECT_NE(node->four_step_plan, nullptr);
    compute(4711, [=](void* x) { return DftiComputeForward(h, x); }, &wrong[3]);
    for (int w : wrong) EXPECT_EQ(w, 0);
    DftiFreeDescriptor(&h);
}

} // namespace
