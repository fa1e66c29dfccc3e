#include "common/zqr.h"
#include <gtest/gtest.h>
#include <zqr/signal.h>

#include <climits>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

using std::vector;
using zqr::Cx;

// The prototypes have their own complex numbers, of the same shape.
static bool operator==(zqr_32fc a, zqr_32fc b) { return a.re == b.re && a.im == b.im; }
static bool operator==(zqr_64fc a, zqr_64fc b) { return a.re == b.re && a.im == b.im; }

template <class T> T random_number()
{
    static std::mt19937 random(1);
    if constexpr (std::is_arithmetic_v<T>) return T(std::uniform_real_distribution<double>(-1, 1)(random));
    else {
        T t;
        t.re = random_number<decltype(t.re)>();
        t.im = random_number<decltype(t.im)>();
        return t;
    }
}
template <class T> vector<T> random_vector(int n)
{
    vector<T> x(n);
    for (T& t : x) t = random_number<T>();
    return x;
}

// Room for n elements at any distance from a 16-byte boundary, with guards that nobody may touch.
template <class T> class Placed {
public:
    Placed(int n, int offset) : bytes(n * sizeof(T) + 64, 0x5a), first(16 + offset), size(n * sizeof(T))
    {
        first += 16 - uintptr_t(bytes.data()) % 16;
    }
    Placed(const vector<T>& x, int offset) : Placed(int(x.size()), offset) { memcpy(get(), x.data(), size); }
    T* get() { return (T*)(bytes.data() + first); }
    vector<T> values()
    {
        vector<T> x(size / sizeof(T));
        memcpy(x.data(), get(), size);
        return x;
    }
    bool guards_intact() const
    {
        for (size_t i = 0; i < bytes.size(); i++) {
            if ((i < first || i >= first + size) && bytes[i] != 0x5a) return false;
        }
        return true;
    }

private:
    vector<unsigned char> bytes;
    size_t first, size;
};

TEST(Memory, BlocksOfEveryType)
{
    void* const p = zqr_dft_r7v_rvosMalloc_64fc(100);
    ASSERT_TRUE(p);
    EXPECT_EQ(uintptr_t(p) % 64, 0u);
    memset(p, 1, 1600);
    zqr_dft_r7v_rvosFree(p);
    zqr_dft_r7v_rvosFree(nullptr);
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_8u(0));
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_64fc(-1));
    // 16 bytes each: as 32-bit numbers these sizes would be 16 and 0.
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_64fc((1 << 28) + 1));
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_16s(1 << 30));
}

template <class T, class Copy, class Zero, class Set> void fills(Copy copy, Zero zero, Set set)
{
    for (const int n : {1, 2, 3, 5, 17, 100}) {
        for (int offset = 0; offset < 16; offset++) {
            const vector<T> x = random_vector<T>(n);
            Placed<T> y(n, offset);
            EXPECT_EQ(copy(x.data(), y.get(), n), 0);
            EXPECT_EQ(memcmp(y.get(), x.data(), n * sizeof(T)), 0);
            EXPECT_EQ(set(x[0], y.get(), n), 0);
            for (int i = 0; i < n; i++) EXPECT_EQ(memcmp(y.get() + i, &x[0], sizeof(T)), 0);
            EXPECT_EQ(zero(y.get(), n), 0);
            for (const T& t : y.values()) EXPECT_EQ(memcmp(&t, vector<char>(sizeof(T)).data(), sizeof(T)), 0);
            EXPECT_TRUE(y.guards_intact());
        }
    }
    T x{}, y = random_number<T>();
    const T before = y;
    const int too_long = int(0x80000000u / sizeof(T));
    EXPECT_EQ(copy(nullptr, &y, 0), -8);
    EXPECT_EQ(copy(&x, nullptr, 1), -8);
    EXPECT_EQ(copy(&x, &y, 0), -6);
    EXPECT_EQ(zero(nullptr, 1), -8);
    EXPECT_EQ(zero(&y, -1), -6);
    EXPECT_EQ(set(x, nullptr, 1), -8);
    EXPECT_EQ(set(x, &y, 0), -6);
    if (sizeof(T) > 1) {
        EXPECT_EQ(copy(&x, &y, too_long), -6);
        EXPECT_EQ(zero(&y, too_long), -6);
        EXPECT_EQ(set(x, &y, too_long), -6);
    }
    EXPECT_EQ(memcmp(&y, &before, sizeof(T)), 0);
}

TEST(Memory, CopyZeroAndSet)
{
#define FILLS(t, T) fills<T>(zqr_dft_r7v_rvosCopy_##t, zqr_dft_r7v_rvosZero_##t, zqr_dft_r7v_rvosSet_##t);
    FILLS(8u, unsigned char) FILLS(16s, short) FILLS(16sc, zqr_16sc) FILLS(32s, int) FILLS(32sc, zqr_32sc)
    FILLS(64s, long long) FILLS(64sc, zqr_64sc) FILLS(32f, float) FILLS(32fc, zqr_32fc) FILLS(64f, double)
    FILLS(64fc, zqr_64fc)
    zqr_16sc pair;
    zqr_dft_r7v_rvosSet_16sc({1, -1}, &pair, 1);
    EXPECT_EQ(memcmp(&pair, "\x01\x00\xff\xff", 4), 0);
}

// Both forms of a product against plain arithmetic, for all alignments.
template <class T, class Number, class MulC, class MulCI, class Mul, class MulI>
void products(MulC mulc, MulCI mulc_i, Mul mul, MulI mul_i)
{
    const auto product = [](T a, T b) {
        Number x, y;
        memcpy(&x, &a, sizeof x);
        memcpy(&y, &b, sizeof y);
        x = x * y;
        memcpy(&a, &x, sizeof x);
        return a;
    };
    for (int n = 1; n < 13; n++) {
        for (int offset = 0; offset < 16; offset++) {
            const vector<T> x = random_vector<T>(n), y = random_vector<T>(n);
            vector<T> by_constant(n), by_vector(n), squares(n);
            for (int i = 0; i < n; i++) {
                by_constant[i] = product(x[i], y[0]);
                by_vector[i] = product(x[i], y[i]);
                squares[i] = product(x[i], x[i]);
            }
            Placed<T> z(n, offset), w(x, offset), v(y, offset), u(x, offset);
            EXPECT_EQ(mulc(x.data(), y[0], z.get(), n), 0);
            EXPECT_EQ(z.values(), by_constant);
            EXPECT_EQ(mul(x.data(), y.data(), z.get(), n), 0);
            EXPECT_EQ(z.values(), by_vector);
            EXPECT_EQ(mulc_i(y[0], w.get(), n), 0);
            EXPECT_EQ(w.values(), by_constant);
            EXPECT_EQ(mul_i(x.data(), v.get(), n), 0);
            EXPECT_EQ(v.values(), by_vector);
            EXPECT_EQ(mul_i(u.get(), u.get(), n), 0);
            EXPECT_EQ(u.values(), squares);
            EXPECT_TRUE(z.guards_intact() && w.guards_intact() && v.guards_intact());
        }
    }
    T x{}, value{};
    EXPECT_EQ(mulc(&x, value, nullptr, 0), -8);
    EXPECT_EQ(mulc_i(value, &x, 0), -6);
    EXPECT_EQ(mul(&x, nullptr, &x, 1), -8);
    EXPECT_EQ(mul_i(&x, &x, -5), -6);
}

TEST(Float, Products)
{
#define PRODUCTS(t, T, Number)                                                                            \
    products<T, Number>(zqr_dft_r7v_rvosMulC_##t, zqr_dft_r7v_rvosMulC_##t##_I, zqr_dft_r7v_rvosMul_##t, \
        zqr_dft_r7v_rvosMul_##t##_I);
    PRODUCTS(32f, float, float) PRODUCTS(64f, double, double)
    PRODUCTS(32fc, zqr_32fc, Cx<float>) PRODUCTS(64fc, zqr_64fc, Cx<double>)
}

TEST(Float, ConstantsOneAndZero)
{
    const uint32_t signalling = 0x7fa00001;
    float x[3] = {-5, INFINITY}, y[3];
    memcpy(x + 2, &signalling, 4);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f_I(1, x, 3), 0);
    EXPECT_EQ(memcmp(x + 2, &signalling, 4), 0);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f(x, 1, y, 3), 0);
    EXPECT_EQ(memcmp(x, y, sizeof x), 0);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f_I(-0.0f, x, 3), 0);
    EXPECT_EQ(memcmp(x, "\0\0\0\0\0\0\0\0\0\0\0", 12), 0);
    double z[2] = {1, 2};
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_64f(z, NAN, z, 2), 0);
    EXPECT_TRUE(std::isnan(z[0]) && std::isnan(z[1]));
}
