// Sine and cosine transforms against the sums that define them.
#include "tests/memory.h"
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>
#include <zqr/pde.h>

namespace {

struct Calls {
#define CALLS(s, T)                                                                                                  \
    static void init(const int* n, const int* type, int* ipar, T* par, int* stat)                                    \
    { zqr_pdett_r7v_##s##_init_trig_transform(n, type, ipar, par, stat); }                                           \
    static void commit(const T* f, DFTI_DESCRIPTOR_HANDLE* h, int* ipar, T* par, int* stat)                          \
    { zqr_pdett_r7v_##s##_commit_trig_transform(f, h, ipar, par, stat); }                                            \
    static void forward(T* f, DFTI_DESCRIPTOR_HANDLE* h, int* ipar, const T* par, int* stat)                         \
    { zqr_pdett_r7v_##s##_forward_trig_transform(f, h, ipar, par, stat); }                                           \
    static void backward(T* f, DFTI_DESCRIPTOR_HANDLE* h, int* ipar, const T* par, int* stat)                        \
    { zqr_pdett_r7v_##s##_backward_trig_transform(f, h, ipar, par, stat); }
    CALLS(d, double)
    CALLS(s, float)
};

// Everything that a transform keeps, closed at the end.
template <class T> struct Transform {
    int ipar[11], stat;
    std::vector<T> par;
    DFTI_DESCRIPTOR_HANDLE handle = nullptr;

    Transform(int n, int type) : par(5 * n / 2 + 2)
    {
        Calls::init(&n, &type, ipar, par.data(), &stat);
        EXPECT_EQ(stat, 0);
    }
    ~Transform() { if (handle) zqr_pdett_r7v_free_trig_transform(&handle, ipar, &stat); }
    int commit(const T* f) { return Calls::commit(f, &handle, ipar, par.data(), &stat), stat; }
    int forward(T* f) { return Calls::forward(f, &handle, ipar, par.data(), &stat), stat; }
    int backward(T* f) { return Calls::backward(f, &handle, ipar, par.data(), &stat), stat; }
};

// What number i of a vector gets from wave k in a transform back, and the first and last numbers that take part.
struct Kind {
    int type, first, cut;  // the last is n - cut
    double (*wave)(double angle);
    int (*angle)(int i, int k);  // in parts of a turn, 8 n of them
    double end_weight;           // of the first and last waves
};
double cosine(double x) { return std::cos(x); }
double sine(double x) { return std::sin(x); }
const Kind kinds[] = {
    {0, 1, 1, sine, [](int i, int k) { return 4 * i * k; }, 1},
    {1, 0, 0, cosine, [](int i, int k) { return 4 * i * k; }, 0.5},
    {2, 0, 1, cosine, [](int i, int k) { return 2 * i * (2 * k + 1); }, 1},
    {3, 1, 0, sine, [](int i, int k) { return 2 * i * (2 * k - 1); }, 1},
    {4, 0, 1, cosine, [](int i, int k) { return (2 * i + 1) * (2 * k + 1); }, 1},
    {5, 0, 1, sine, [](int i, int k) { return (2 * i + 1) * (2 * k + 1); }, 1},
};

// Transforms back and forth. `probe`: every so many numbers are compared with their sums, and how far they may be from
// them, as part of the usual number, with running sums and without.
template <class T> void matches_sums(std::initializer_list<int> lengths, int probe, double running, double tolerance)
{
    for (const Kind& kind : kinds)
        for (int n : lengths) {
            SCOPED_TRACE(testing::Message() << "type " << kind.type << ", n " << n);
            std::vector<T> waves(n + 1), f;
            const int last = n - kind.cut;
            for (int k = kind.first; k <= last; k++) waves[k] = std::cos(k * double(k) + 1);
            f = waves;
            Transform<T> t(n, kind.type);
            ASSERT_EQ(t.commit(f.data()), 0);
            ASSERT_EQ(t.backward(f.data()), 0);
            const double part = kind.type < 2 ? running : tolerance;
            for (int i = kind.first; i <= last; i += probe) {
                double sum = 0;
                for (int k = kind.first; k <= last; k++)
                    sum += waves[k] * kind.wave(kind.angle(i, k) % (8 * n) * std::numbers::pi / (4 * n)) *
                           (k == 0 || k == n ? kind.end_weight : 1);
                EXPECT_NEAR(f[i], sum, part * std::sqrt(n)) << i;
            }
            ASSERT_EQ(t.forward(f.data()), 0);
            for (int k = kind.first; k <= last; k++) ASSERT_NEAR(f[k], waves[k], part) << k;
        }
}

} // namespace

TEST(TrigTransforms, MatchTheirSums)
{
    matches_sums<double>({2, 3, 4, 5, 8, 15, 36}, 1, 1e-14, 1e-14);
    matches_sums<float>({2, 3, 4, 5, 8, 15, 36}, 1, 2e-6, 2e-6);
}

TEST(TrigTransforms, KeepTheirDigitsOnLongLines)
{
    matches_sums<double>({3000, 3125}, 1000, 1e-12, 1e-14);
    matches_sums<float>({3000, 3125}, 1000, 1e-3, 4e-6);
}

TEST(TrigTransforms, ReportThatMemoryIsRefused)
{
    std::vector<double> f(5001);
    Transform<double> t(5000, 4);
    t.ipar[1] = 0;
    ASSERT_EQ(t.commit(f.data()), 0);
    memory::left = 0;
    EXPECT_EQ(t.forward(f.data()), -1000);
    memory::left = INT_MAX;
    EXPECT_EQ(t.ipar[6], -1000);
    t.ipar[6] = 0;
    EXPECT_EQ(t.forward(f.data()), 0);
}

TEST(TrigTransforms, RawOnesAreNotScaled)
{
    double f[] = {1, 2, 3};
    Transform<double> t(2, 3);
    t.ipar[10] = 1;  // works on f[0] and f[1]
    ASSERT_EQ(t.commit(f), 0);
    ASSERT_EQ(t.backward(f), 0);
    EXPECT_NEAR(f[0], 2 * std::sqrt(0.5) * (1 + 2), 1e-14);
    EXPECT_NEAR(f[1], 2 * (1 - 2), 1e-14);
    EXPECT_EQ(f[2], 3);
}

TEST(TrigTransforms, RefuseWhatTheyCannotDo)
{
    double f[10] = {};
    for (auto [n, type, status] : {std::array{1, 0, -100}, {4, 6, -100}, {4, -1, -100}}) {
        Transform<double> t(n, type);
        t.ipar[1] = 0;
        EXPECT_EQ(t.commit(f), status);
        EXPECT_EQ(t.ipar[6], status);
        EXPECT_EQ(t.commit(f), -10000) << "until the state is cleared";
    }
    Transform<double> t(8, 0);
    t.ipar[1] = 0;
    EXPECT_EQ(t.forward(f), -1000) << "never committed";
}

TEST(TrigTransforms, WarnOfDataThatDoNotVanish)
{
    // type, place of the number that must vanish
    for (auto [type, at] : {std::pair{0, 0}, {0, 8}, {2, 8}, {3, 0}}) {
        double f[9] = {};
        f[at] = -1;
        Transform<double> t(8, type);
        t.ipar[1] = t.ipar[2] = 0;
        EXPECT_EQ(t.commit(f), 1) << type;
        EXPECT_EQ(t.forward(f), -10000);
        t.ipar[6] = 0;
        EXPECT_EQ(t.forward(f), 0);
    }
    double f[9] = {1};
    Transform<double> t(8, 0);
    t.ipar[2] = 0;
    t.ipar[9] = -3;
    t.par[0] = -1;
    EXPECT_EQ(t.commit(f), 11);
    EXPECT_EQ(t.ipar[9], 1);
    EXPECT_DOUBLE_EQ(t.par[0], 8e-12);
}
