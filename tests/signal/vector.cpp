/*
 * Tests the library's memory, arithmetic, spectrum and sorting functions against simple models
 * written out here. Function templates hold the checks, and macros or name strings supply the
 * functions for each element type. Random input goes through a function into a destination at a
 * chosen offset, whose values are compared exactly and whose guards must be intact. In-place forms
 * start from a copy of an operand, since they overwrite it. Bad calls must return -8 for a null
 * pointer or -6 for a bad size and leave the data as it was.
 */
#include "common/zqr.h"
#include "vectors.h"
#include <gtest/gtest.h>
#include <zqr/signal.h>

#include <algorithm>
#include <cmath>
#include <compare>
#include <functional>
#include <string>
#include <tuple>

using std::string;
using std::vector;
using zqr::Cx;

TEST(Memory, BlocksOfEveryType)
{
    void* const p = zqr_dft_r7v_rvosMalloc_64fc(100);
    ASSERT_TRUE(p);
    EXPECT_EQ(uintptr_t(p) % 64, 0u);
    // Writes the whole block, 100 numbers of 16 bytes, to show that all of it is usable.
    memset(p, 1, 1600);
    zqr_dft_r7v_rvosFree(p);
    zqr_dft_r7v_rvosFree(nullptr);
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_8u(0));
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_64fc(-1));
    // 16 bytes each: as 32-bit numbers these sizes would be 16 and 0.
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_64fc((1 << 28) + 1));
    EXPECT_FALSE(zqr_dft_r7v_rvosMalloc_16s(1 << 30));
}

// Checks copy, set and zero for one element type. The three run in turn on the same destination,
// so each has to replace what the one before it left there.
template <class T, class Copy, class Zero, class Set> void fills(Copy copy, Zero zero, Set set)
{
    for (const int n : {1, 2, 3, 5, 17, 100}) {
        for (int offset = 0; offset < 16; offset++) {
            const vector<T> x = random_vector<T>(n);
            Placed<T> y(n, offset);
            EXPECT_EQ(copy(x.data(), y.get(), n), 0);
            // Comparing bytes rather than values makes the check exact for floating-point types
            // too, where -0.0 equals 0.0 and NaN differs from itself.
            EXPECT_EQ(memcmp(y.get(), x.data(), n * sizeof(T)), 0);
            EXPECT_EQ(set(x[0], y.get(), n), 0);
            for (int i = 0; i < n; i++) EXPECT_EQ(memcmp(y.get() + i, &x[0], sizeof(T)), 0);
            EXPECT_EQ(zero(y.get(), n), 0);
            // The temporary vector holds sizeof(T) zero bytes, so this asks for all bits clear,
            // padding included.
            for (const T& t : y.values()) EXPECT_EQ(memcmp(&t, vector<char>(sizeof(T)).data(), sizeof(T)), 0);
            EXPECT_TRUE(y.guards_intact());
        }
    }
    T x{}, y = random_number<T>();
    const T before = y;
    // The smallest length whose size in bytes reaches 2^31: 2^29 for a type of 4 bytes. A one-byte
    // type has no such positive int, so those calls are skipped for it below.
    const int too_long = int(0x80000000u / sizeof(T));
    // Both arguments are bad here, and the null pointer decides the result.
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
    // None of the rejected calls may have touched the destination.
    EXPECT_EQ(memcmp(&y, &before, sizeof(T)), 0);
}

TEST(Memory, CopyZeroAndSet)
{
// Pastes the type suffix onto the three function names. The suffix and the element type have to
// agree, as the functions are called with pointers to T.
#define FILLS(t, T) fills<T>(zqr_dft_r7v_rvosCopy_##t, zqr_dft_r7v_rvosZero_##t, zqr_dft_r7v_rvosSet_##t);
    FILLS(8u, unsigned char) FILLS(16s, short) FILLS(16sc, zqr_16sc) FILLS(32s, int) FILLS(32sc, zqr_32sc)
    FILLS(64s, long long) FILLS(64sc, zqr_64sc) FILLS(32f, float) FILLS(32fc, zqr_32fc) FILLS(64f, double)
    FILLS(64fc, zqr_64fc)
    zqr_16sc pair;
    zqr_dft_r7v_rvosSet_16sc({1, -1}, &pair, 1);
    // In little-endian order 1 is 01 00 and -1 is ff ff, so this also fixes that the real part
    // comes first.
    EXPECT_EQ(memcmp(&pair, "\x01\x00\xff\xff", 4), 0);
}

// An operation in its four forms against plain arithmetic, at all alignments.
template <class Op, class T> void arithmetic(const string& name, const string& type, bool of_vectors = true)
{
    const auto check = [&](const vector<T>& expected, Placed<T>& dst) {
        EXPECT_TRUE(dst.values() == expected && dst.guards_intact()) << name << type;
    };
    // Short lengths at 16 offsets reach the code for the first and last few elements as well as
    // that for full vectors.
    for (int n = 1; n < 13; n++) {
        for (int offset = 0; offset < 16; offset++) {
            const vector<T> x = random_vector<T>(n), y = random_vector<T>(n);
            vector<T> by_constant(n), by_vector(n), by_itself(n);
            for (int i = 0; i < n; i++) {
                by_constant[i] = Op{}(x[i], y[0]);
                by_vector[i] = Op{}(x[i], y[i]);
                by_itself[i] = Op{}(x[i], x[i]);
            }
            // z and u only receive results. The others start as copies of an operand, because the
            // in-place calls read it from the destination: w and s hold x, v holds y.
            Placed<T> z(n, offset), w(x, offset), u(n, offset), v(y, offset), s(x, offset);
            call(name + "C_" + type, x.data(), y[0], z.get(), n);
            check(by_constant, z);
            call(name + "C_" + type + "_I", y[0], w.get(), n);
            check(by_constant, w);
            // Operations that come only with a constant have no vector forms to call.
            if (!of_vectors) continue;
            call(name + "_" + type, x.data(), y.data(), u.get(), n);
            check(by_vector, u);
            call(name + "_" + type + "_I", x.data(), v.get(), n);
            check(by_vector, v);
            // Source and destination are the same array here, so each element has to be read
            // before it is overwritten.
            call(name + "_" + type + "_I", s.get(), s.get(), n);
            check(by_itself, s);
        }
    }
}

TEST(Float, ProductsAndSums)
{
    using Product = std::multiplies<>;
    for (const string name : {"rvosMul", "ownsMul"}) {
        arithmetic<Product, float>(name, "32f");
        arithmetic<Product, double>(name, "64f");
        arithmetic<Product, Cx<float>>(name, "32fc");
        arithmetic<Product, Cx<double>>(name, "64fc");
    }
    using Sum = std::plus<>;
    arithmetic<Sum, float>("ownsAdd", "32f");
    arithmetic<Sum, double>("ownsAdd", "64f");
    // The last argument limits complex sums to the forms with a constant.
    arithmetic<Sum, Cx<float>>("ownsAdd", "32fc", false);
    arithmetic<Sum, Cx<double>>("ownsAdd", "64fc", false);

    zqr_32fc x{1, 2};
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32fc(&x, x, nullptr, 0), -8);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32fc_I({0, 0}, &x, 0), -6);
    EXPECT_EQ(zqr_dft_r7v_rvosMul_32fc(&x, nullptr, &x, 1), -8);
    // 2^28 numbers of 8 bytes make 2^31 bytes, too many for an int. The call has to fail before it
    // touches memory, as x is a single number.
    EXPECT_EQ(zqr_dft_r7v_rvosMul_32fc_I(&x, &x, 1 << 28), -6);
    EXPECT_TRUE(x.re == 1 && x.im == 2);
}

TEST(Float, ConstantsOneAndZero)
{
    // A NaN whose quiet bit is clear. Arithmetic would set that bit, so finding it unchanged shows
    // that a multiplication by one leaves the data alone.
    const uint32_t signalling = 0x7fa00001;
    float x[3] = {-5, INFINITY}, y[3];
    memcpy(x + 2, &signalling, 4);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f_I(1, x, 3), 0);
    EXPECT_EQ(memcmp(x + 2, &signalling, 4), 0);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f(x, 1, y, 3), 0);
    EXPECT_EQ(memcmp(x, y, sizeof x), 0);
    // Zero of either sign has to clear the array to positive zeros. Real products would give NaN
    // for the infinity and the NaN.
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_32f_I(-0.0f, x, 3), 0);
    EXPECT_EQ(memcmp(x, "\0\0\0\0\0\0\0\0\0\0\0", 12), 0);
    double z[2] = {1, 2};
    // A NaN constant must not be mistaken for one of the special constants: it has to reach each
    // product.
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_64f(z, NAN, z, 2), 0);
    EXPECT_TRUE(std::isnan(z[0]) && std::isnan(z[1]));
}

// ---- Conjugates and packed spectra

template <class T> Cx<T> conjugate(Cx<T> a) { return zqr::conj(a); }
// The negative of -32768 does not fit in 16 bits, so it becomes 32767.
template <> Cx<short> conjugate(Cx<short> a) { return {a.re, short(a.im == -32768 ? 32767 : -a.im)}; }

// Values 0 to n/2 of the spectrum of n real numbers: the first is real, for even n the last one too.
template <class T> vector<Cx<T>> random_half(int n)
{
    vector<Cx<T>> half = random_vector<Cx<T>>(n / 2 + 1);
    half[0].im = 0;
    if (n % 2 == 0) half[n / 2].im = 0;
    return half;
}
enum Packing { pack, perm };
// Stores the half spectrum of n real numbers in n numbers, leaving out the imaginary parts known
// to be zero. For n = 4 with values a, b+ci, d, pack gives a b c d and perm gives a d b c. For odd
// n there is no real last value, and both give the same order.
template <class T> vector<T> packed(const vector<Cx<T>>& half, int n, Packing packing)
{
    const bool even = n % 2 == 0;
    vector<T> p{half[0].re};
    if (even && packing == perm) p.push_back(half.back().re);
    // For even n the last value is left out of the loop, since only its real part is stored: n = 4
    // has three values and the loop takes just k = 1.
    for (size_t k = 1; k < half.size() - even; k++) p.insert(p.end(), {half[k].re, half[k].im});
    if (even && packing == pack) p.push_back(half.back().re);
    return p;
}

// The functions take the complex numbers of the header.
template <class T, class Header, class... Functions> void conjugates(Functions... functions)
{
    // The names are bound by position, so the order has to match the argument list in CONJUGATES.
    const auto [conj, conj_i, flip, ccs, ccs_i, from_pack, pack_i, from_perm, perm_i] = std::tuple(functions...);
    for (int n = 1; n < 40; n++) {
        const int offset = n * 5 % 16, h = n / 2;
        const auto run = [&](const vector<Cx<T>>& expected, auto f, const auto& src) {
            Placed<Cx<T>> dst(n, offset);
            EXPECT_EQ(f((const T*)src.data(), (Header*)dst.get(), n), 0);
            EXPECT_TRUE(dst.values() == expected && dst.guards_intact()) << n;
        };
        const auto run_complex = [&](const vector<Cx<T>>& expected, auto f, const vector<Cx<T>>& src) {
            // Wraps a function with complex input so that run can pass it a pointer to T like the
            // packed ones.
            run(expected, [f](const T* x, Header* y, int n) { return f((const Header*)x, y, n); }, src);
        };
        const auto run_in_place = [&](const vector<Cx<T>>& expected, auto f, const auto& src) {
            // The input is shorter than the result: h + 1 complex or n real numbers at the front
            // of room for n complex ones. The function has to expand it without overwriting what
            // it still needs.
            vector<Cx<T>> room(n);
            memcpy(room.data(), src.data(), src.size() * sizeof src[0]);
            Placed<Cx<T>> x(room, offset);
            EXPECT_EQ(f((Header*)x.get(), n), 0);
            EXPECT_TRUE(x.values() == expected && x.guards_intact()) << n;
        };
        const vector<Cx<T>> x = random_vector<Cx<T>>(n);
        vector<Cx<T>> y = x;
        for (auto& t : y) t = conjugate(t);
        run_complex(y, conj, x);
        run_in_place(y, conj_i, x);
        // The flip is the conjugate in reverse order, so y is reversed only after the two plain
        // conjugates have been checked.
        std::reverse(y.begin(), y.end());
        run_complex(y, flip, x);

        // Fills the upper part by symmetry, y[k] = conj(y[n - k]). For n = 5, h is 2, so y[3]
        // comes from half[2] and y[4] from half[1].
        const auto expanded = [&](const vector<Cx<T>>& half) {
            vector<Cx<T>> y(n);
            for (int k = 0; k <= h; k++) y[k] = half[k];
            for (int k = h + 1; k < n; k++) y[k] = conjugate(half[n - k]);
            return y;
        };
        // The Ccs forms get a half whose first and last numbers may have imaginary parts, and
        // these must be copied as they are. The packed forms have no place for them, so they need
        // a proper half.
        const vector<Cx<T>> any_half = random_vector<Cx<T>>(h + 1), half = random_half<T>(n);
        run_complex(expanded(any_half), ccs, any_half);
        run_in_place(expanded(any_half), ccs_i, any_half);
        run(expanded(half), from_pack, packed(half, n, pack));
        run_in_place(expanded(half), pack_i, packed(half, n, pack));
        run(expanded(half), from_perm, packed(half, n, perm));
        run_in_place(expanded(half), perm_i, packed(half, n, perm));
    }
    Header x{1, 2};
    EXPECT_EQ(conj(&x, nullptr, 0), -8);
    EXPECT_EQ(ccs_i(&x, 0), -6);
    EXPECT_EQ(from_perm(&x.re, nullptr, 1), -8);
    EXPECT_TRUE(x.re == 1 && x.im == 2);
}

TEST(Spectrum, ConjugatesAndExpansion)
{
// Passes the functions in the order in which conjugates unpacks them.
#define CONJUGATES(T, t)                                                                                      \
    conjugates<T, zqr_##t>(zqr_dft_r7v_rvosConj_##t, zqr_dft_r7v_rvosConj_##t##_I, zqr_dft_r7v_rvosConjFlip_##t, \
        zqr_dft_r7v_rvosConjCcs_##t, zqr_dft_r7v_rvosConjCcs_##t##_I, zqr_dft_r7v_rvosConjPack_##t,           \
        zqr_dft_r7v_rvosConjPack_##t##_I, zqr_dft_r7v_rvosConjPerm_##t, zqr_dft_r7v_rvosConjPerm_##t##_I);
    CONJUGATES(short, 16sc) CONJUGATES(float, 32fc) CONJUGATES(double, 64fc)

    // Only the sign bit changes.
    double x[] = {1, 0.0, 1, -NAN};
    zqr_dft_r7v_rvosConj_64fc_I((zqr_64fc*)x, 2);
    // Subtracting from zero would not do: 0.0 - 0.0 is +0.0, while the conjugate has to hold -0.0.
    EXPECT_TRUE(std::signbit(x[1]) && !std::signbit(x[3]));
}

// Copies count complex numbers forward to copy and writes their conjugates in reverse order to
// back.
extern "C" void zqr_dft_r7v_ownsConjExtend_16sc_M6(const void* src, void* copy, void* back, int count);
TEST(Spectrum, CopyWithinTheSource)
{
    short x[14] = {0, 1, 2, 3, 4, 5, 6};
    const short expected[14] = {0, 1, 1, 2, 3, 4, 5, 6, 5, -6, 3, -4, 1, -2};
    // The copy starts one short after its source. Storing the pair (1, 2) first would overwrite
    // the 3 of the next pair before it was read, so loads have to run ahead of stores.
    zqr_dft_r7v_ownsConjExtend_16sc_M6(x + 1, x + 2, x + 8, 3);
    EXPECT_EQ(memcmp(x, expected, sizeof x), 0);
}

// Multiplies the unpacked halves number by number and packs the result. Values that are real in
// both factors have a real product, so packing loses nothing.
template <class T, class Product> vector<T> packed_products(const vector<Cx<T>>& x, const vector<Cx<T>>& y, int n,
                                                            Packing packing, Product product)
{
    vector<Cx<T>> z;
    for (size_t k = 0; k < x.size(); k++) z.push_back(product(x[k], y[k]));
    return packed(z, n, packing);
}

// Checks the products of packed spectra, out of place and in place. A null pointer for Multiply
// means that only the in-place form exists.
template <class T, class Multiply, class MultiplyInPlace>
void spectrum_products(Packing packing, Multiply multiply, MultiplyInPlace multiply_in_place, bool conjugated = false)
{
    for (int n = 1; n < 30; n++) {
        const vector<Cx<T>> x = random_half<T>(n), y = random_half<T>(n);
        // Only the second factor is conjugated. In the in-place call that is the one held in the
        // destination.
        const auto product = [=](Cx<T> a, Cx<T> b) { return a * (conjugated ? conjugate(b) : b); };
        const vector<T> a = packed(x, n, packing), b = packed(y, n, packing);
        const vector<T> expected = packed_products(x, y, n, packing, product);
        const int offset = n * 3 % 16;
        Placed<T> z(n, offset), w(b, offset), v(a, offset);
        if constexpr (!std::is_null_pointer_v<Multiply>) {
            EXPECT_EQ(multiply(a.data(), b.data(), z.get(), n), 0);
            EXPECT_TRUE(z.values() == expected && z.guards_intact()) << n;
            // Here the destination is also the first factor.
            EXPECT_EQ(multiply(v.get(), b.data(), v.get(), n), 0);
            EXPECT_EQ(v.values(), expected);
        }
        EXPECT_EQ(multiply_in_place(a.data(), w.get(), n), 0);
        EXPECT_TRUE(w.values() == expected && w.guards_intact()) << n;
    }
    T x = 3;
    EXPECT_EQ(multiply_in_place(nullptr, &x, 0), -8);
    EXPECT_EQ(multiply_in_place(&x, &x, 0), -6);
    EXPECT_EQ(x, 3);
}

TEST(Spectrum, Products)
{
#define SPECTRUM_PRODUCTS(T, t)                                                                    \
    spectrum_products<T>(pack, zqr_dft_r7v_rvosMulPack_##t, zqr_dft_r7v_rvosMulPack_##t##_I);     \
    spectrum_products<T>(perm, zqr_dft_r7v_rvosMulPerm_##t, zqr_dft_r7v_rvosMulPerm_##t##_I);     \
    spectrum_products<T>(pack, nullptr, zqr_dft_r7v_rvosMulPackConj_##t##_I, true);
    SPECTRUM_PRODUCTS(float, 32f) SPECTRUM_PRODUCTS(double, 64f)
}

// 16-bit products are rounded down.
TEST(Spectrum, ScaledProducts)
{
    // The extreme factors lie far outside the width of a product, where a plain shift by the
    // factor would be undefined.
    for (const int factor : {-2000000000, -20, -3, -1, 0, 1, 2, 15, 30, 31, 32, 100}) {
        // A right shift rounds down: -3 with factor 1 gives -2. Products need at most 32 bits, so
        // shifting by 40 already leaves 0 or -1, as any larger factor would. For a left shift the
        // value is clamped first to keep it within 64 bits: 5000 with factor -3 gives 40000,
        // stored as 32767.
        const auto scaled = [=](int64_t v) {
            v = factor > 0 ? v >> std::min(factor, 40) : std::clamp<int64_t>(v, -32768, 32767) << std::min(-factor, 20);
            return short(std::clamp<int64_t>(v, -32768, 32767));
        };
        const auto product = [=](Cx<short> a, Cx<short> b) {
            return Cx<short>(scaled(int64_t(a.re) * b.re - int64_t(a.im) * b.im),
                             scaled(int64_t(a.re) * b.im + int64_t(a.im) * b.re));
        };
        for (int n = 1; n < 40; n++) {
            for (const Packing packing : {pack, perm}) {
                const vector<Cx<short>> x = random_half<short>(n), y = random_half<short>(n);
                const vector<short> a = packed(x, n, packing), expected = packed_products(x, y, n, packing, product);
                vector<short> b = packed(y, n, packing), c(n);
                const string name = packing == pack ? "rvosMulPack_16s" : "rvosMulPerm_16s";
                EXPECT_EQ(call(name + "_Sfs", a.data(), b.data(), c.data(), n, factor), 0);
                EXPECT_EQ(c, expected) << factor;
                // This replaces b, so the out-of-place call that also reads b has to come first.
                EXPECT_EQ(call(name + "_ISfs", a.data(), b.data(), n, factor), 0);
                EXPECT_EQ(b, expected) << factor;
            }
        }
    }
}

// ---- Sorting

template <class T, class Sort> void sorts(Sort ascending, Sort descending)
{
    for (const int n : {1, 2, 3, 16, 64, 100, 5000}) {
        vector<T> x = random_vector<T>(n), buffer(n);
        if constexpr (std::is_floating_point_v<T>) {
            const T special[] = {0, -0.0, INFINITY, -INFINITY, NAN, -NAN};
            for (int i = 10; i < n; i += 3) x[i] = special[i % 6];
        }
        const auto check = [&](Sort sort, auto before) {
            vector<T> expected = x;
            std::stable_sort(expected.begin(), expected.end(), before);
            EXPECT_EQ(sort(x.data(), buffer.data(), n), 0);
            // Bytes are compared because NaN is unequal to itself and the order of -0.0 and 0.0
            // matters.
            EXPECT_EQ(memcmp(x.data(), expected.data(), n * sizeof(T)), 0) << n;
        };
        // strong_order also ranks what < cannot: -0.0 comes before 0.0, negative NaN before all
        // numbers and positive NaN after them.
        check(ascending, [](T a, T b) { return std::strong_order(a, b) < 0; });
        // This starts from the ascending result, so the input is in exactly the opposite order.
        check(descending, [](T a, T b) { return std::strong_order(a, b) > 0; });
    }
    T x[2] = {2, 1};
    EXPECT_EQ(ascending(x, nullptr, 2), -8);
    EXPECT_EQ(ascending(x, x, 0), -6);
    EXPECT_EQ(x[0], 2);
}

// Checks sorts that leave the keys in place and return their order as indices. The keys lie in
// records, and the functions get the distance between them in bytes.
template <class T, class Sort> void index_sorts(Sort ascending, Sort descending)
{
    constexpr int record = 3;  // a key and two numbers that nobody asks for
    for (const int n : {1, 2, 16, 64, 100, 5000}) {
        vector<T> x = random_vector<T>(record * n);
        // Repeats one key in every eighth record. Equal keys have to keep their original order in
        // both directions, which the stable sort of the model shows.
        for (int i = 0; i < n; i += 8) x[record * i] = 1;
        vector<int> index(n), buffer(n), expected(n);
        const auto check = [&](Sort sort, auto before) {
            // Each check starts again from 0, 1, 2 and so on, so ties are resolved by position and
            // not by the previous order.
            for (int i = 0; i < n; i++) expected[i] = i;
            const auto first = [&](int i, int j) { return before(x[record * i], x[record * j]); };
            std::stable_sort(expected.begin(), expected.end(), first);
            EXPECT_EQ(sort(x.data(), record * sizeof(T), index.data(), buffer.data(), n), 0);
            EXPECT_EQ(index, expected);
        };
        check(ascending, std::less<T>());
        check(descending, std::greater<T>());
    }
    T x = 1;
    int i = 5;
    EXPECT_EQ(ascending(&x, sizeof x, &i, nullptr, 1), -8);
    // A distance smaller than the key itself counts as a bad size.
    EXPECT_EQ(ascending(&x, sizeof x - 1, &i, &i, 1), -6);
    EXPECT_EQ(i, 5);
}

TEST(Sort, InBothDirections)
{
#define SORTS(T, t) sorts<T>(zqr_dft_r7v_rvosSortRadixAscend_##t##_I, zqr_dft_r7v_rvosSortRadixDescend_##t##_I);
#define INDEX_SORTS(T, t) \
    index_sorts<T>(zqr_dft_r7v_rvosSortRadixIndexAscend_##t, zqr_dft_r7v_rvosSortRadixIndexDescend_##t);
    SORTS(unsigned char, 8u) SORTS(unsigned short, 16u) SORTS(short, 16s) SORTS(unsigned, 32u) SORTS(int, 32s)
    SORTS(float, 32f) SORTS(double, 64f)
    INDEX_SORTS(unsigned char, 8u) INDEX_SORTS(unsigned short, 16u) INDEX_SORTS(short, 16s) INDEX_SORTS(unsigned, 32u)
    INDEX_SORTS(int, 32s) INDEX_SORTS(float, 32f)
}
