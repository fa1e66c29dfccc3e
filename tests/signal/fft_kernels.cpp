// The steps of power-of-two transforms under their exported names, put together to whole transforms.
#include "signal/fft/spec.h"
#include <gtest/gtest.h>
#include <zqr/signal.h>

#include <cmath>
#include <cstring>
#include <numbers>
#include <random>
#include <vector>

using std::vector;
using zqr::Cx;
using zqr::signal::FftSpec;

// ---- Names

extern "C" {
// Returns the end of the table, rounded up to a multiple of 64 bytes. Below order 2 it returns
// table itself.
char* zqr_dft_r7v_rvos_initTabBitRevNorm(int order, int* table);
char* zqr_dft_r7v_rvos_initTabBitRev(int order, int* table);
char* zqr_dft_r7v_rvos_initTabBitRevLarge(int order, int tile, int* table);
// BitRev1 works in place, BitRev2 from x into y. n counts elements, whose size follows from the
// letter, as the cases of the AllElements test list it.
#define REVERSAL(letter)                                                                                               \
    void zqr_dft_r7v_rvos_BitRev1_##letter(void* x, int n, const int* table);                                          \
    void zqr_dft_r7v_rvos_BitRev2_##letter(const void* x, void* y, int n, const int* table);
REVERSAL(S) REVERSAL(C) REVERSAL(D) REVERSAL(Z) REVERSAL(4) REVERSAL(8)
void zqr_dft_r7v_rvos_zBitRev1_Blk(void* x, int n, const int* table);
}

// name<T, sign>, for the kernels of one direction and the others.
template <class T, int sign> struct Kernels;
// The functions that are the same for both directions.
template <class T> struct Tables;
// Declares the kernels of one precision and direction and gives them short names. s is the 64 or
// 32 in the exported names; sign picks the specialisation, -1 for Fwd and 1 for Inv.
#define DIRECTION(T, s, Dir, sign)                                                                                     \
    extern "C" {                                                                                                       \
    void zqr_dft_r7v_rvos_cRadix4##Dir##Norm_##s##fc(const Cx<T>*, Cx<T>*, int, const Cx<T>*, const int*, Cx<T>*);     \
    void zqr_dft_r7v_rvos_cRadix4##Dir##_##s##fc(Cx<T>*, int, const Cx<T>*, Cx<T>*, int);                              \
    void zqr_dft_r7v_rvos_crRadix4##Dir##Norm_##s##f(                                                                  \
        const T*, const T*, T*, T*, int, const Cx<T>*, const int*, Cx<T>*);                                            \
    void zqr_dft_r7v_rvos_crRadix4##Dir##_##s##f(T*, T*, int, const Cx<T>*, Cx<T>*);                                   \
    void zqr_dft_r7v_rvos_cFft##Dir##_Fact4_##s##fc(Cx<T>*, Cx<T>*, int, int, const Cx<T>*);                           \
    void zqr_dft_r7v_rvos_cFft##Dir##_CoreMT_##s##fc(const Cx<T>*, Cx<T>*, int, const Cx<T>*, const int*, Cx<T>*);     \
    void zqr_dft_r7v_rvos_crFft##Dir##_CoreMT_##s##f(const T*, const T*, Cx<T>*, int, const Cx<T>*, const int*);       \
    void zqr_dft_r7v_rvos_cFft##Dir##_Fact4_Last_##s##fc(const Cx<T>*, Cx<T>*, int, int, const Cx<T>*);                \
    void zqr_dft_r7v_rvos_crFft##Dir##_Fact4_Last_##s##f(const Cx<T>*, T*, T*, int, int, const Cx<T>*);                \
    }                                                                                                                  \
    template <> struct Kernels<T, sign> {                                                                              \
        static constexpr auto fft = zqr_dft_r7v_rvosFFT##Dir##_CToC_##s##fc;                                           \
        static constexpr auto natural = zqr_dft_r7v_rvos_cRadix4##Dir##Norm_##s##fc;                                   \
        static constexpr auto reversed = zqr_dft_r7v_rvos_cRadix4##Dir##_##s##fc;                                      \
        static constexpr auto split_natural = zqr_dft_r7v_rvos_crRadix4##Dir##Norm_##s##f;                             \
        static constexpr auto split_reversed = zqr_dft_r7v_rvos_crRadix4##Dir##_##s##f;                                \
        static constexpr auto columns = zqr_dft_r7v_rvos_cFft##Dir##_Fact4_##s##fc;                                    \
        static constexpr auto quarters = zqr_dft_r7v_rvos_cFft##Dir##_CoreMT_##s##fc;                                  \
        static constexpr auto split_quarters = zqr_dft_r7v_rvos_crFft##Dir##_CoreMT_##s##f;                            \
        static constexpr auto join = zqr_dft_r7v_rvos_cFft##Dir##_Fact4_Last_##s##fc;                                  \
        static constexpr auto split_join = zqr_dft_r7v_rvos_crFft##Dir##_Fact4_Last_##s##f;                            \
    };
// reversal is the letter of the kernel whose elements are as large as Cx<T>: Z moves 16 bytes for
// double, C moves 8 for float.
#define PRECISION(T, s, reversal)                                                                                      \
    DIRECTION(T, s, Fwd, -1) DIRECTION(T, s, Inv, 1)                                                                   \
    extern "C" {                                                                                                       \
    char* zqr_dft_r7v_rvos_initTabTwdBase_##s##f(int order, T*);                                                       \
    char* zqr_dft_r7v_rvos_initTabTwd_L1_##s##f(int order, const T*, int, Cx<T>*);                                     \
    void zqr_dft_r7v_rvos_cFft_BlkMerge_##s##fc(const Cx<T>*, Cx<T>*, int stride, int rows, int columns);              \
    void zqr_dft_r7v_rvos_cFft_BlkSplit_##s##fc(Cx<T>*, const Cx<T>*, int stride, int rows, int columns, int);         \
    void zqr_dft_r7v_rvos_crFft_BlkMerge_##s##f(const T*, const T*, Cx<T>*, int stride, int rows, int columns);        \
    void zqr_dft_r7v_rvos_crFft_BlkSplit_##s##f(T*, T*, const Cx<T>*, int stride, int rows, int columns);              \
    }                                                                                                                  \
    template <> struct Tables<T> {                                                                                     \
        static constexpr auto create = zqr_dft_r7v_rvosFFTInitAlloc_C_##s##fc;                                         \
        static constexpr auto release = zqr_dft_r7v_rvosFFTFree_C_##s##fc;                                             \
        static constexpr auto sine = zqr_dft_r7v_rvos_initTabTwdBase_##s##f;                                           \
        static constexpr auto twiddles = zqr_dft_r7v_rvos_initTabTwd_L1_##s##f;                                        \
        static constexpr auto reverse = zqr_dft_r7v_rvos_BitRev2_##reversal;                                           \
        static constexpr auto gather = zqr_dft_r7v_rvos_cFft_BlkMerge_##s##fc;                                         \
        static constexpr auto scatter = zqr_dft_r7v_rvos_cFft_BlkSplit_##s##fc;                                        \
        static constexpr auto gather_parts = zqr_dft_r7v_rvos_crFft_BlkMerge_##s##f;                                   \
        static constexpr auto scatter_parts = zqr_dft_r7v_rvos_crFft_BlkSplit_##s##f;                                  \
    };
PRECISION(double, 64, Z) PRECISION(float, 32, C)

// ---- Bit reversal

static unsigned reversed(unsigned i, int bits)
{
    // Bit k of i goes to bit bits - 1 - k. In 3 bits, 6 = 110 becomes 011 = 3. With no bits the
    // result is 0.
    unsigned r = 0;
    for (int k = 0; k < bits; k++) r |= (i >> k & 1) << (bits - 1 - k);
    return r;
}

using InPlace = void (*)(void*, int, const int*);
using Into = void (*)(const void*, void*, int, const int*);

TEST(BitReversal, AllElements)
{
    struct Case {
        int bytes;
        InPlace in_place;
        Into into;
        // Tells which of the two kinds of table the kernel reads.
        bool by_list;
    };
#define CASE(bytes, letter, by_list)                                                                                   \
    {bytes, zqr_dft_r7v_rvos_BitRev1_##letter, zqr_dft_r7v_rvos_BitRev2_##letter, by_list}
    const Case cases[] = {CASE(4, S, false), CASE(8, C, false), CASE(8, D, false), CASE(16, Z, false), CASE(4, 4, true),
        CASE(8, 8, true), {16, zqr_dft_r7v_rvos_zBitRev1_Blk, nullptr, true}};
    // Room for the largest order below: 2^17 / 4 + 1 = 2^15 + 1 numbers.
    vector<int> table((1 << 15) + 1), list(table);
    for (const int order : {0, 1, 2, 3, 4, 5, 8, 9, 16, 17}) {
        // Order 5 has 32 / 4 + 1 = 9 numbers, which are 36 bytes; end is the next multiple of 64
        // from there.
        const int n = 1 << order, words = order < 2 ? 0 : n / 4 + 1;
        const auto end = (char*)(((uintptr_t)(table.data() + words) + 63) & -64);
        if (order < 2) EXPECT_EQ(zqr_dft_r7v_rvos_initTabBitRevNorm(order, table.data()), (char*)table.data());
        else EXPECT_EQ(zqr_dft_r7v_rvos_initTabBitRevNorm(order, table.data()), end);
        zqr_dft_r7v_rvos_initTabBitRev(order, list.data());
        for (const Case& c : cases) {
            // The kernels that read the normal table are run from order 3 on, those with a list
            // also on 1, 2 and 4 elements.
            if (!c.by_list && order < 3) continue;
            // At an address that fits no register.
            vector<char> x(c.bytes * n + 4), y(x.size()), z;
            // The index in the first 4 bytes makes the elements distinct, so a misplaced one shows
            // up when bytes are compared.
            for (int i = 0; i < n; i++) std::memcpy(x.data() + 4 + i * c.bytes, &i, 4);
            z = x;
            const int* const t = c.by_list ? list.data() : table.data();
            c.in_place(z.data() + 4, n, t);
            // Below order 3 the second form gets null and has to manage without a table.
            if (c.into) c.into(x.data() + 4, y.data() + 4, n, order < 3 ? nullptr : t);
            // Counted rather than reported one by one, since order 17 has 131072 elements.
            int wrong = 0;
            for (int i = 0; i < n; i++) {
                // Reversal is its own inverse, so it makes no difference whether elements are
                // fetched from the reversed place or sent to it.
                const char* const want = x.data() + 4 + c.bytes * reversed(i, order);
                wrong += std::memcmp(z.data() + 4 + i * c.bytes, want, c.bytes) != 0;
                if (c.into) wrong += std::memcmp(y.data() + 4 + i * c.bytes, want, c.bytes) != 0;
            }
            EXPECT_EQ(wrong, 0) << c.bytes << " bytes, order " << order << (c.by_list ? ", by list" : "");
        }
    }
}

TEST(BitReversal, Tables)
{
    int table[100];
    // Compares as many numbers as are given. table is reused, so what lies behind them may come
    // from an earlier call.
    const auto expect = [&](std::initializer_list<int> want) {
        EXPECT_EQ(vector<int>(want), vector<int>(table, table + want.size()));
    };
    zqr_dft_r7v_rvos_initTabBitRevNorm(5, table);
    // Entry i is i reversed in 4 bits, for i from 0 to 7: 3 = 0011 gives 1100 = 12. A 0 follows.
    expect({0, 8, 4, 12, 2, 10, 6, 14, 0});
    zqr_dft_r7v_rvos_initTabBitRev(5, table);
    // Same order, same length, other contents: a kernel has to get the kind of table it was
    // written for.
    expect({4, 16, 12, 24, 0, 28, 20, 8, 0});
    zqr_dft_r7v_rvos_initTabBitRevLarge(5, 1, table);
    expect({0, 8, 4, 12, 2, 10, 6, 14, 0, 0});
    // Here the end is not rounded up. It lies right behind the eight numbers, which are 0 to 7
    // reversed in 3 bits.
    EXPECT_EQ(zqr_dft_r7v_rvos_initTabBitRevLarge(3, 0, table), (char*)(table + 8));
    expect({0, 4, 2, 6, 1, 5, 3, 7});
}

// ---- Transforms

template <class T> struct Aligned {
    // Rounding up skips at most 63 bytes, so eight more elements are enough as long as T has at
    // least 8 bytes, as Cx<float> does. memory has to stay declared before x, which is computed
    // from its address.
    explicit Aligned(size_t n) : memory(n + 8), x((T*)(((uintptr_t)memory.data() + 63) & -64)) {}
    vector<T> memory;
    T* const x;
};

template <class Kind> class FftKernels : public testing::Test {
protected:
    using T = typename Kind::T;
    static constexpr int sign = Kind::sign;
    using K = Kernels<T, sign>;
    using Z = Cx<T>;
    // How many real parts stand together before their imaginary parts: 2 doubles or 4 floats, 16
    // bytes either way.
    static constexpr int block = 16 / sizeof(T);

    // The seed is fixed and each test gets a new fixture, so a failure can be repeated with the
    // same numbers.
    std::mt19937 random{1};

    vector<Z> numbers(int n)
    {
        vector<Z> x(n);
        const auto number = [&] { return T(std::uniform_real_distribution<>(-1, 1)(random)); };
        for (Z& z : x) z = {number(), number()};
        return x;
    }
    // The reference for the kernels: the whole transform by the library, with a plan of its own.
    // The length has to be a power of two, as the order is its number of trailing zeros, 3 for 8.
    static vector<Z> transform(const vector<Z>& x)
    {
        zqr_fft_spec* spec;
        Tables<T>::create(&spec, __builtin_ctz(x.size()), 8, 0);
        vector<Z> y(x.size());
        K::fft(x.data(), y.data(), spec, nullptr);
        Tables<T>::release(spec);
        return y;
    }
    static void part(const vector<Z>& x, T* re, T* im)
    {
        for (size_t i = 0; i < x.size(); i++) re[i] = x[i].re, im[i] = x[i].im;
    }
    // Number i of data in blocks.
    static Z in_blocks(const Z* x, int i)
    {
        // Goes to the block of i, then to the place within it. For float and i = 6, the block
        // starts at x + 4, which is float 8, so the real part is float 10 and the imaginary part
        // float 14.
        const T* const at = (const T*)(x + i / block * block) + i % block;
        return {at[0], at[block]};
    }
    template <class Y> static void expect(const vector<Z>& want, Y y, const char* what, double allowed = 0)
    {
        int wrong = 0;
        for (size_t i = 0; i < want.size(); i++) {
            const Z a = want[i], b = y(i);
            // Written as a negated <= so that a NaN counts as wrong. With allowed = 0 the numbers
            // have to be equal.
            wrong += !(std::abs(a.re - b.re) <= allowed && std::abs(a.im - b.im) <= allowed);
        }
        EXPECT_EQ(wrong, 0) << what << ", length " << want.size();
    }
};
template <class Element, int direction> struct Kind {
    using T = Element;
    static constexpr int sign = direction;
};
using Kinds = testing::Types<Kind<double, -1>, Kind<double, 1>, Kind<float, -1>, Kind<float, 1>>;
TYPED_TEST_SUITE(FftKernels, Kinds);

// All orders of input and output give the same bits, at any address.
TYPED_TEST(FftKernels, Orders)
{
    using K = typename TestFixture::K;
    using T = typename TestFixture::T;
    using Z = Cx<T>;
    const int sine_order = 14;
    // A quarter of a sine wave with both ends: 2^12 + 1 = 4097 numbers, the last being sin(pi / 2)
    // = 1. The twiddles of all orders in the loop are taken from this one table.
    vector<T> sine((1 << (sine_order - 2)) + 1);
    Tables<T>::sine(sine_order, sine.data());
    EXPECT_EQ(sine.back(), 1);
    for (int order = 3; order <= 13; order++) {
        const int n = 1 << order;
        const auto x = this->numbers(n);
        // The extra number in y is for shifted, which starts one T behind the aligned address and
        // so ends one T later.
        Aligned<Z> twiddles(n), work(n), y(n + 1);
        vector<int> table(n / 4 + 1);
        zqr_dft_r7v_rvos_initTabBitRevNorm(order, table.data());
        // Order 3 stores no twiddles, so the end is the start. From order 4 on there are n of
        // them.
        EXPECT_EQ(Tables<T>::twiddles(order, sine.data(), sine_order, twiddles.x),
            (char*)(twiddles.x + (order == 3 ? 0 : n)));
        const auto shifted = (Z*)((T*)y.x + 1);

        K::natural(x.data(), y.x, n, twiddles.x, table.data(), work.x);
        // A copy, because y.x and shifted share memory that the calls below overwrite.
        const vector<Z> want(y.x, y.x + n);
        // The tolerance grows with n, to about 8e-11 in double and 8e-3 in float for n = 8192.
        // Apart from the split kernel at n = 8, the variants below have to match want exactly.
        this->expect(
            this->transform(x), [&](int i) { return want[i]; }, "natural", sizeof(T) == 8 ? 1e-14 * n : 1e-6 * n);
        K::natural(x.data(), shifted, n, twiddles.x, table.data(), work.x);
        this->expect(want, [&](int i) { return shifted[i]; }, "natural, shifted");
        vector<T> re(n), im(n);
        this->part(x, re.data(), im.data());
        // Source and destination are the same arrays, so this covers working in place too.
        K::split_natural(re.data(), im.data(), re.data(), im.data(), n, twiddles.x, table.data(), work.x);
        this->expect(want, [&](int i) { return Z{re[i], im[i]}; }, "split", n == 8 ? 1e-6 : 0);  // kernels of its own
        if (order < 7) continue;

        vector<Z> reversed_x(n);
        // The reversed kernels take no reversal table; their input has to be permuted beforehand.
        for (int i = 0; i < n; i++) reversed_x[i] = x[reversed(i, order)];
        for (Z* const z : {y.x, shifted})
            for (const int interleaved : {0, 1, 2}) {
                // The kernel overwrites its input, so each round starts from a new copy.
                std::copy(reversed_x.begin(), reversed_x.end(), z);
                K::reversed(z, n, twiddles.x, work.x, interleaved);
                // With 1 the result is complex numbers side by side, with 0 and 2 it stays in
                // blocks.
                this->expect(want, [&](int i) { return interleaved == 1 ? z[i] : this->in_blocks(z, i); }, "reversed");
            }
        this->part(reversed_x, re.data(), im.data());
        K::split_reversed(re.data(), im.data(), n, twiddles.x, work.x);
        this->expect(want, [&](int i) { return Z{re[i], im[i]}; }, "split reversed");
    }
}

// Four quarters in two calls, then ranges of the last pass.
TYPED_TEST(FftKernels, Quarters)
{
    using K = typename TestFixture::K;
    using T = typename TestFixture::T;
    using Z = Cx<T>;
    for (int order = sizeof(T) == 8 ? 6 : 5; order <= 11; order++) {
        const int n = 1 << order;
        const auto x = this->numbers(4 * n);
        const auto want = this->transform(x);
        // The table is for the whole length 4n, so a quarter wave has 4n / 4 + 1 = n + 1 numbers.
        vector<T> sine(n + 1);
        Tables<T>::sine(order + 2, sine.data());
        Aligned<Z> twiddles(n), last(3 * n), work(2 * n), spectra(4 * n), y(4 * n);
        Tables<T>::twiddles(order, sine.data(), order + 2, twiddles.x);
        // Twiddles of the last pass, exp(-2 pi i * power * k / 4n), in groups of block values of k
        // with the three powers one after another. For float, k = 5 and power = 2, the place is
        // last.x + 12 + 4, or float 32, so the cosine is float 33 and the sine float 37. The sign
        // of the angle is the same for both directions; the inverse kernels have to conjugate.
        for (int k = 0; k < n; k++)
            for (int power = 1; power <= 3; power++) {
                const double angle = -2 * std::numbers::pi * power * k / (4 * n);
                T* const w =
                    (T*)(last.x + k / this->block * 3 * this->block + (power - 1) * this->block) + k % this->block;
                w[0] = std::cos(angle);
                w[this->block] = std::sin(angle);
            }
        vector<int> table(n / 4 + 1);
        zqr_dft_r7v_rvos_initTabBitRevNorm(order, table.data());
        const double allowed = sizeof(T) == 8 ? 1e-15 * n : 1e-6 * std::sqrt(n) * 4;

        // Call i starts at x[2 * i] and fills its half of spectra, 2n numbers, with the spectra of
        // two quarters.
        for (int i = 0; i < 2; i++)
            K::quarters(x.data() + 2 * i, spectra.x + 2 * n * i, n, twiddles.x, table.data(), work.x);
        // Kept because the split kernels write to spectra again further down.
        const vector<Z> spectra_before(spectra.x, spectra.x + 4 * n);
        // For n = 64 the ranges are 0 to 15 and 16 to 63. Source, destination and twiddles advance
        // together, the twiddles three times as far because of the three powers. start has to be a
        // multiple of block, or it would point into the middle of a group.
        for (const int start : {0, n / 4}) {
            const int count = start ? n - start : n / 4;
            K::join(spectra.x + start, y.x + start, n, count, last.x + 3 * start);
        }
        this->expect(want, [&](int i) { return y.x[i]; }, "quarters", allowed);

        vector<T> re(4 * n), im(4 * n);
        this->part(x, re.data(), im.data());
        for (int i = 0; i < 2; i++)
            K::split_quarters(re.data() + 2 * i, im.data() + 2 * i, spectra.x + 2 * n * i, n, twiddles.x, table.data());
        this->expect(spectra_before, [&](int i) { return spectra.x[i]; }, "split quarters");
        // re and im were the input and now take the result. That is possible because spectra
        // already holds what the last pass needs. One call covers the whole range.
        K::split_join(spectra.x, re.data(), im.data(), n, n, last.x);
        this->expect(want, [&](int i) { return Z{re[i], im[i]}; }, "split quarters joined", allowed);
    }
}

// The shortest transform that is divided into rows and columns, step by step.
TYPED_TEST(FftKernels, RowsAndColumns)
{
    using K = typename TestFixture::K;
    using T = typename TestFixture::T;
    using Z = Cx<T>;
    constexpr bool d = sizeof(T) == 8;
    // In double 64 rows of 2048 numbers with 16 columns at a time, in float 16 rows of 16384 with
    // 64 at a time. Either way rows * width = 1024 numbers are gathered at once.
    constexpr int order = d ? 17 : 18, rows = d ? 64 : 16, n = 1 << order, length = n / rows, width = 1024 / rows;
    const auto x = this->numbers(n);
    const auto want = this->transform(x);
    zqr_fft_spec* spec;
    ASSERT_EQ(Tables<T>::create(&spec, order, 8, 0), 0);
    // The steps below read their tables directly from the plan, so it has to live until the end of
    // the test.
    const auto& plan = *(const FftSpec<T>*)spec;
    // Serves first as work space for one row, then for the 1024 gathered numbers; length is enough
    // for both.
    Aligned<Z> y(n), buffer(length);
    // One reversal over all n numbers comes first, so the rows can go straight to the kernel for
    // reversed input.
    Tables<T>::reverse(x.data(), y.x, n, plan.reversal);
    for (int i = 0; i < rows; i++) K::reversed(y.x + i * length, length, plan.twiddles, buffer.x, 0);
    vector<T> re(n), im(n);  // the same numbers in two arrays
    // Has to happen before the loop, where scatter turns y from blocks into interleaved numbers.
    for (int i = 0; i < n; i++) re[i] = this->in_blocks(y.x, i).re, im[i] = this->in_blocks(y.x, i).im;
    for (const bool split : {false, true}) {
        // Both rounds start at the first twiddle. Within a round the pointer runs on from one
        // group of columns to the next and must not be set back.
        const Z* twiddles = plan.column_twiddles[0];
        for (int column = 0; column < length; column += width) {
            if (split) Tables<T>::gather_parts(re.data() + column, im.data() + column, buffer.x, length, rows, width);
            else Tables<T>::gather(y.x + column, buffer.x, length, rows, width);
            // Radix-4 passes within the buffer. With 64 rows, m and count are 16 and 16, then 64
            // and 4, then 256 and 1; with 16 rows, 64 and 4, then 256 and 1. After that count
            // becomes 0 and ends the loop.
            for (int m = width, count = rows / 4; count; m *= 4, count /= 4) {
                K::columns(buffer.x, buffer.x, m, count, twiddles);
                // The last pass moves on by m, the others by 3 * m. With 64 rows a group of
                // columns takes 48 + 192 + 256 = 496 twiddles.
                twiddles += count == 1 ? m : 3 * m;
            }
            if (split) Tables<T>::scatter_parts(re.data() + column, im.data() + column, buffer.x, length, rows, width);
            else Tables<T>::scatter(y.x + column, buffer.x, length, rows, width, 1);
        }
    }
    // No tolerance: done by hand, the steps have to give exactly the numbers of the whole
    // transform. y can be read directly because scatter was called with 1 as its last argument.
    this->expect(want, [&](int i) { return y.x[i]; }, "rows and columns");
    this->expect(want, [&](int i) { return Z{re[i], im[i]}; }, "rows and columns of parts");
    Tables<T>::release(spec);
}
