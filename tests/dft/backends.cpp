// Each backend on its own: what it takes, what it leaves to the next, and its results against those of the main one.
#include "dft/dfti/node.h"
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

using zqr::dft::BackendRecord, zqr::dft::DftNode;

extern "C" {
// The list of records is read with this macro, which turns each entry into a declaration.
#define BACKEND(name) extern const BackendRecord zqr_dft_r7v_##name;
#include "dft/backends/records.inc"
BACKEND(bkd1m_c2c_1d) BACKEND(bkd1m_z2z_1d)
}

namespace {

using Handle = DFTI_DESCRIPTOR_HANDLE;
using Setting = void (*)(Handle);

// A transform that `record` should take, once the settings in `needed` are made. T in
// `compare_with_main` has to match `precision`.
struct Case {
    const BackendRecord& record;
    int precision, domain;
    std::vector<int> n;  // the slowest dimension first
    int threads;
    std::vector<Setting> needed;
};

// A node that is offered to the backend and then to the main one, or to this alone.
Handle create(const Case& c, bool only_main = false)
{
    Handle h;
    const int rank = c.n.size();
    if (rank == 1) EXPECT_EQ(DftiCreateDescriptor(&h, c.precision, c.domain, 1, c.n[0]), 0);
    else EXPECT_EQ(DftiCreateDescriptor(&h, c.precision, c.domain, rank, c.n.data()), 0);
    auto* node = (DftNode*)h;
    node->thread_limit = c.threads;
    // Static, because the node keeps pointing at the list after the return; its last entry stays
    // null and ends it. Each call overwrites the list, so a handle has to be finished with before
    // the next is created.
    static const BackendRecord* list[3];
    while ((*node->backend_list)->detach) node->backend_list++;
    list[1] = *node->backend_list;
    // The main backend is the one without `detach`, found by walking the node's own list. If it is
    // wanted alone it simply stands here twice.
    list[0] = only_main ? list[1] : &c.record;
    node->backend_list = list;
    // A fixed size, so that what a backend takes doesn't depend on the machine.
    node->thread_services->cache_size = [] { return int64_t(4096); };
    for (Setting set : c.needed) set(h);
    return h;
}

// False as well where no backend has taken the node, as after a commit that failed.
bool is_main(Handle h)
{
    const BackendRecord* taken_by = ((DftNode*)h)->backend;
    return taken_by && !taken_by->detach;
}

void set_strides(Handle h, int offset, int stride)
{
    const int strides[2] = {offset, stride};
    DftiSetValue(h, DFTI_INPUT_STRIDES, strides);
    DftiSetValue(h, DFTI_OUTPUT_STRIDES, strides);
}
void scaled(Handle h) { DftiSetValue(h, DFTI_BACKWARD_SCALE, 0.3); }
// The distance of 700 leaves room for the lengths that are really computed in batches, 256 and
// 600.
void batch(Handle h)
{
    DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, 3);
    DftiSetValue(h, DFTI_INPUT_DISTANCE, 700);
    DftiSetValue(h, DFTI_OUTPUT_DISTANCE, 700);
}
void strided(Handle h) { set_strides(h, 0, 2); }
void shifted(Handle h) { set_strides(h, 1, 1); }
void split(Handle h) { DftiSetValue(h, DFTI_COMPLEX_STORAGE, DFTI_REAL_REAL); }
void complex_spectrum(Handle h) { DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX); }
void pack(Handle h) { DftiSetValue(h, DFTI_PACKED_FORMAT, DFTI_PACK_FORMAT); }
void perm(Handle h) { DftiSetValue(h, DFTI_PACKED_FORMAT, DFTI_PERM_FORMAT); }
void out_of_place(Handle h) { DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE); }
void alone(Handle h) { ((DftNode*)h)->thread_limit = 1; }
// Comes after `create` has set 4096, and the next `create` sets that again.
void uncached(Handle h) { ((DftNode*)h)->thread_services->cache_size = [] { return int64_t(0); }; }
constexpr int S = DFTI_SINGLE, D = DFTI_DOUBLE, C = DFTI_COMPLEX, R = DFTI_REAL;
#define B(name) zqr_dft_r7v_##name

TEST(Backends, DeclineWhatTheyCannotDo)
{
    // Each row is first taken as it stands. Then its settings are added one at a time to a fresh
    // descriptor, and each alone must make the backend pass, so that a refusal can be traced to
    // one cause.
    const struct { Case c; std::vector<Setting> declined; } rows[] = {
        {{B(bkd3_z), D, C, {64}, 1, {}}, {scaled, batch, strided, shifted, split}},
        {{B(bkd2_c), S, C, {8}, 1, {}}, {scaled, batch, strided, shifted, split}},
        {{B(bkd1_z), D, C, {63}, 1, {}}, {scaled, batch, strided, shifted, split}},
        {{B(bkd1m_z2z_1d), D, C, {256}, 1, {batch}}, {scaled, strided, shifted, split, uncached}},
        {{B(bkd_dc2c_3d), D, C, {9, 10, 11}, 2, {}}, {scaled, batch, split, alone}},
        {{B(bkd_as2s_n_m), S, C, {4, 5}, 1, {split}}, {}},
        {{B(bluestein_z), D, C, {1000}, 1, {}}, {batch, strided, split}},
        {{B(bluestein_s), S, R, {1000}, 1, {}}, {batch, strided, pack, perm}},
        {{B(par_1d_r2c_d), D, R, {16384}, 2, {}}, {batch, strided, pack, alone}},
    };
    for (const auto& row : rows) {
        Handle h = create(row.c);
        EXPECT_TRUE(DftiCommitDescriptor(h) == 0 && !is_main(h)) << &row - rows;
        DftiFreeDescriptor(&h);
        for (const Setting& set : row.declined) {
            h = create(row.c);
            set(h);
            const int status = DftiCommitDescriptor(h);  // the main one doesn't take everything either
            EXPECT_TRUE(status == DFTI_INCONSISTENT_CONFIGURATION || is_main(h))
                << &row - rows << ' ' << &set - row.declined.data();
            DftiFreeDescriptor(&h);
        }
    }
}

// Runs the same input through the backend and through the main one, forward and backward, in place
// and not. Whole buffers are compared, so stray writes behind the results count as errors too,
// except where a real result is cut to length.
template <class T> void compare_with_main(const Case& c)
{
    int points = 1;
    for (int n : c.n) points *= n;
    std::vector<T> x(2 * points + 4000), y(x.size());  // room for a batch and for spectra
    for (bool backward : {false, true}) {
        for (Setting placed : {(Setting)nullptr, out_of_place}) {
            for (T& v : x) v = rand() / T(RAND_MAX) - T(0.5);
            std::vector<T> results[2];
            for (bool main : {false, true}) {
                Handle h = create(c, main);
                if (placed) placed(h);
                ASSERT_EQ(DftiCommitDescriptor(h), 0);
                // Fresh copies for each run, since a transform in place destroys its input.
                auto from = x, to = y;
                ASSERT_EQ((backward ? DftiComputeBackward : DftiComputeForward)(h, from.data(), to.data()), 0);
                if (placed) EXPECT_EQ(from, x);
                // Without this a backend that declined would go unnoticed, and the main one would
                // be compared with itself.
                EXPECT_EQ(is_main(h), main);
                results[main] = placed ? to : from;
                if (backward && c.domain == R) results[main].resize(points + 1);  // nothing is left of a spectrum
                DftiFreeDescriptor(&h);
            }
            double error = 0;
            for (size_t i = 0; i < results[0].size(); i++)
                error = std::max<double>(error, std::abs(results[0][i] - results[1][i]));
            // The bound grows with the length, as unscaled results do: 1000 points in double may
            // differ by 2e-12.
            EXPECT_LT(error, (sizeof(T) == 8 ? 2e-15 : 1e-6) * points) << points << ' ' << backward << ' ' << !!placed;
        }
    }
}

TEST(Backends, AgreeWithTheMainOne)
{
    const auto halved = [](Handle h) { DftiSetValue(h, DFTI_FORWARD_SCALE, 1 / 60.); };
    const Case cases[] = {
        {B(bkd2_z), D, C, {4}, 1, {}}, {B(bkd3_z), D, C, {64}, 1, {}}, {B(bkd3_z), D, C, {128}, 1, {}},
        {B(bkd2_c), S, C, {2}, 1, {}}, {B(bkd3_c), S, C, {32}, 1, {}}, {B(bkd1_z), D, C, {1}, 1, {}},
        {B(bkd1_z), D, C, {60}, 1, {halved}}, {B(bkd1_c), S, C, {63}, 1, {}},
        {B(bkd1m_z2z_1d), D, C, {256}, 1, {batch}}, {B(bkd1m_c2c_1d), S, C, {600}, 1, {batch}},
        {B(bluestein_z), D, C, {1000}, 2, {scaled}}, {B(bluestein_c), S, C, {3}, 1, {}},
        {B(bluestein_d), D, R, {1001}, 1, {scaled}}, {B(bluestein_s), S, R, {600}, 2, {complex_spectrum}},
        {B(par_1d_r2c_d), D, R, {16384}, 2, {scaled}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        c.precision == D ? compare_with_main<double>(c) : compare_with_main<float>(c);
    }
}

// Too long for the main one, however the descriptor was created.
TEST(Backends, LongRealLines)
{
    for (bool line : {false, true}) {
        // Both lengths divide by 5, and one is odd. A single 1 at n / 5 has the spectrum exp(-2πik
        // / 5), which is known without a second transform and repeats every five entries.
        const int n = line ? 18'000'000 : 17'578'125;
        // In place, the spectrum of an even length takes n / 2 + 1 complex numbers, which is n + 2
        // doubles.
        std::vector<double> x(n + 2);
        Handle h;
        ASSERT_EQ(line ? DftiCreateDescriptor_d_1d(&h, R, n) : DftiCreateDescriptor(&h, D, R, 1, n), 0);
        complex_spectrum(h);
        ASSERT_EQ(DftiCommitDescriptor(h), 0);
        x[n / 5] = 1;
        ASSERT_EQ(DftiComputeForward(h, x.data()), 0);
        // The last of these is the final entry of the spectrum. For n = 18000000 it is 9000000, a
        // multiple of 5, so the expected value is 1.
        for (int k : {0, 1, 2, 3, 4, n / 2}) {
            const double angle = k % 5 * 2 * std::numbers::pi / 5;
            EXPECT_NEAR(x[2 * k], cos(angle), 1e-14) << k;
            EXPECT_NEAR(x[2 * k + 1], -sin(angle), 1e-14) << k;
        }
        DftiFreeDescriptor(&h);
    }
}

} // namespace
