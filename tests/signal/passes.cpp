// Every pass against its definition in wider precision.
#include "signal/dft/kernels.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

using namespace zqr;
using namespace zqr::signal;

namespace {

// How many numbers of type T fill 16 bytes: two doubles or four floats. Layouts below depend on
// whether a length is a multiple of this.
template <class T> constexpr int block = 16 / sizeof(T);
template <class T> constexpr double tolerance = sizeof(T) == 8 ? 2e-15 : 1e-6;
// Elements are complex here.
template <class T> using Numbers = std::vector<Cx<T>>;
using Exact = Cx<long double>;

Exact root_of(long k, long n)
{
    // Reducing k in integers first keeps the angle within one turn, however large the product
    // passed in.
    const long double angle = -2 * acosl(-1) * (k % n) / n;
    return {cosl(angle), sinl(angle)};
}

template <class T> Numbers<T> noise(int n)
{
    static unsigned state = 1;
    Numbers<T> x(n);
    for (auto& z : x)
        for (T* part : {&z.re, &z.im}) *part = T((int)(state = state * 1664525 + 1013904223) / 2147483648.0);
    return x;
}

// Where part c of work element e lies, as a real number.
template <class T> int place(int e, int c, bool blocked)
{
    // In blocked order, block real parts are followed by their block imaginary parts. For floats,
    // e = 6 and c = 1 give 8 + 4 + 2 = 14; in ordinary pairs the place would be 13.
    return blocked ? e / block<T> * 2 * block<T> + c * block<T> + e % block<T> : 2 * e + c;
}
template <class T> Cx<T> work_element(const Cx<T>* work, int e, bool blocked)
{
    const T* real = (const T*)work;
    return {real[place<T>(e, 0, blocked)], real[place<T>(e, 1, blocked)]};
}

template <class T> void expect_near(Exact expected, Cx<T> z, int n)
{
    // n is the caller's measure of how many roundings pile up, not necessarily the length of an
    // array.
    EXPECT_NEAR((double)expected.re, z.re, n * tolerance<T>);
    EXPECT_NEAR((double)expected.im, z.im, n * tolerance<T>);
}

template <class T> Exact transform(const std::vector<Cx<T>>& x, int k, int sign)
{
    const int n = x.size();
    Exact sum = 0;
    for (int r = 0; r < n; r++) {
        Exact w = root_of(long(r) * k, n);
        // root_of gives forward roots, so the inverse takes their conjugates.
        if (sign == inverse) w = {w.re, -w.im};
        sum += Exact(x[r].re, x[r].im) * w;
    }
    return sum;
}

template <class T> void check_prime_passes(int p, int sign)
{
    SCOPED_TRACE(testing::Message() << "length " << p << ", sign " << sign << ", " << sizeof(T));
    // The starts are out of order and not evenly spaced, so a pass has to go by the index and
    // cannot simply step from group to group.
    const int index[] = {3, 0, 1}, groups = 3;
    for (int count : {0, 1, 2, 3, 4}) {
        const int stride = 2, size = groups * count * p;
        // The furthest element read is 3 + 2 * (count * p - 1), which lies inside this size for
        // each start in index.
        const auto x = noise<T>(3 + stride * count * p);
        std::vector<T> re, im;
        for (auto z : x) { re.push_back(z.re); im.push_back(z.im); }
        Numbers<T> work(size + 2, 7), split(size + 2, 7);  // one element before and one behind
        // Room for the largest case: 3 groups of 4 columns of length 16.
        alignas(16) Cx<T> aligned[3 * 4 * 16];
        dft_kernel<PrimePass<T>>(sign, p)(x.data(), stride, &work[1], count, groups, index);
        dft_kernel<SplitPrimePass<T>>(sign, p)(re.data(), im.data(), stride, aligned, count, groups, index);
        EXPECT_TRUE(work[0] == 7 && work[size + 1] == 7);
        for (int g = 0; g < groups; g++)
            for (int j = 0; j < count; j++) {
                Numbers<T> in;
                // The inputs of a column lie count * stride apart and neighbouring columns stride
                // apart, whereas the p results of a column are adjacent in the work array.
                for (int r = 0; r < p; r++) in.push_back(x[index[g] + (j + r * count) * stride]);
                for (int k = 0; k < p; k++) {
                    const int e = (g * count + j) * p + k;
                    const Exact expected = transform(in, k, sign);
                    // The layout follows from p: length 6 is blocked for doubles, since 6 % 2 = 0,
                    // but comes in ordinary pairs for floats.
                    expect_near(expected, work_element(&work[1], e, p % block<T> == 0), p);
                    expect_near(expected, work_element(aligned, e, p % block<T> == 0), p);
                }
            }
        dft_kernel<PrimePass<T>>(sign, p)(x.data(), stride, &work[1], count, 0, index);
    }
}

TEST(Passes, Prime)
{
    for (int sign : {forward, inverse})
        for (int p : {2, 3, 4, 5, 6, 7, 8, 11, 13, 16}) {
            check_prime_passes<double>(p, sign);
            check_prime_passes<float>(p, sign);
        }
}

// Column j of f rows of m work elements, times its twiddles.
template <class T> Numbers<T> twiddled_column(const Cx<T>* work, int f, int m, int j, int sign)
{
    Numbers<T> column;
    for (int q = 0; q < f; q++) {
        // Row q of column j is turned by j * q steps of a circle of f * m. Row 0 and column 0
        // therefore keep their values exactly.
        Exact w = root_of(long(j) * q, long(f) * m);
        if (sign == inverse) w = {w.re, -w.im};
        // Whether the rows are blocked depends on m, the length of the transforms that an earlier
        // pass would have left there, and not on f.
        const Cx<T> z = work_element(work, q * m + j, m % block<T> == 0);
        w = w * Exact(z.re, z.im);
        // The product is formed in long double and rounded to T once, so the reference adds little
        // error of its own.
        column.push_back({(T)w.re, (T)w.im});
    }
    return column;
}

// Twiddles in the order in which a pass reads them. What it must not read is a NaN.
template <class T> void fill_twiddles(T* table, int f, int m)
{
    // Doubles with factor 3 keep the twiddles of two columns together, real parts first, even when
    // the data itself is not blocked.
    const bool blocked = m % block<T> == 0, pairs = sizeof(T) == 8 && f == 3;
    // With an odd m, column 0 stands alone and needs no twiddles, so the grouping starts at column
    // 1. in_register is the number of columns that share one entry.
    const int first = m % 2, in_register = blocked ? block<T> : pairs ? 2 : block<T> / 2;
    // A NaN that is read spreads into the results, and these then fail each comparison.
    for (int i = 0; i < 2 * f * m + 4; i++) table[i] = NAN;
    for (int j = first; j < m; j++)
        for (int q = 1; q < f; q++) {
            const Exact w = root_of(long(j) * q, long(f) * m);
            // Entries go by group of columns first, then by row q from 1 on. For floats with f = 3
            // and m = 6, column 3 and q = 2 give entry 3 and lane 1, so the twiddle lands at
            // table[14] and table[15].
            const int entry = (j - first) / in_register * (f - 1) + q - 1, lane = (j - first) % in_register;
            // Skips the places of the lone column 0 when m is odd; they remain NaN.
            T* at = table + 2 * (f - 1) * first + 2 * in_register * entry;
            if (blocked || pairs) { at[lane] = w.re; at[lane + in_register] = w.im; }
            else { at[2 * lane] = w.re; at[2 * lane + 1] = w.im; }
        }
}

template <class T> void check_twiddle_passes(int f, int m, int sign)
{
    SCOPED_TRACE(testing::Message() << "factor " << f << ", m " << m << ", sign " << sign << ", " << sizeof(T));
    const bool blocked = m % block<T> == 0;
    const int size = f * m;
    alignas(16) static Cx<T> table[13 * 12 + 4];
    fill_twiddles((T*)table, f, m);
    for (int count : {-1, 0, 1, 3}) {
        // Counts of 0 and -1 still stand for one block of data. They differ in the output, which
        // is then in ordinary pairs even where the input is blocked.
        const int blocks = count > 0 ? count : 1;
        const auto x = noise<T>(size * blocks);
        Numbers<T> y(size * blocks + 1, 7), in_place = x;
        const auto pass = dft_kernel<TwiddlePass<T>>(sign, f);
        pass(x.data(), y.data() + 1, m, count, table);
        pass(in_place.data(), in_place.data(), m, count, table);
        if (count < 0 && f > 5 || count == 0 && !blocked) {  // no such pass
            // For factors above 5 the call must leave both arrays as they were.
            if (f > 5) EXPECT_TRUE(y[1] == 7 && in_place == x);
            continue;
        }
        alignas(16) static Cx<T> work[13 * 12];
        std::copy_n(x.begin(), size, work);
        // The extra element lets the real parts start one place further on, so the closing pass
        // meets a destination for them that is off the start of its allocation.
        std::vector<T> re(size + 1), im(size);
        // The closing pass does the work of a pass with count 1 but writes real and imaginary
        // parts to separate arrays.
        if (count == 1) dft_kernel<ClosingPass<T>>(sign, f)(work, &re[1], im.data(), m, table);
        for (int b = 0; b < blocks; b++)
            for (int j = 0; j < m; j++) {
                const auto in = twiddled_column(&x[b * size], f, m, j, sign);
                const bool plain = m % 2 && j == 0;  // without twiddles, so the kernel's bits are expected
                Numbers<T> kernels(f);
                if (plain) dft_kernel<ComplexKernel<T>>(sign, f)(in.data(), kernels.data());
                for (int k = 0; k < f; k++) {
                    const int e = k * m + j;
                    const Exact expected = transform(in, k, sign);
                    // Output is blocked only if m allows it and count is positive.
                    const Cx<T> z = work_element(&y[1 + b * size], e, blocked && count > 0);
                    expect_near(expected, z, 2 * f);
                    if (plain) EXPECT_EQ(z, kernels[k]);
                    EXPECT_EQ(z, work_element(&in_place[b * size], e, blocked && count > 0));
                    // Both passes must agree exactly, not just within the tolerance.
                    if (count == 1) EXPECT_EQ(z, Cx<T>(re[1 + e], im[e]));
                }
            }
    }
}

TEST(Passes, TwiddleAndClosing)
{
    for (int sign : {forward, inverse})
        for (int f : {2, 3, 4, 5, 7, 11, 13})
            for (int m : {1, 2, 3, 4, 5, 6, 7, 12}) {
                // Even factors are tried only where the rows are blocked: m a multiple of 2 for
                // doubles and of 4 for floats. Odd factors take each m.
                if (f % 2 || m % 2 == 0) check_twiddle_passes<double>(f, m, sign);
                if (f % 2 || m % 4 == 0) check_twiddle_passes<float>(f, m, sign);
            }
}

template <class T> void check_passes_of_any_factor(int f, int m, int sign)
{
    SCOPED_TRACE(testing::Message() << "factor " << f << ", m " << m << ", sign " << sign << ", " << sizeof(T));
    const bool blocked = m % block<T> == 0;
    const int size = f * m, in_block = blocked ? block<T> : 1;
    // direct holds the f roots, then 2f ints with doubled positions, and is sized for the largest
    // factor, 23.
    alignas(16) static T direct[2 * 23 + 2 * 23 * 4 / sizeof(T)], scratch[4 * 2 * 23];
    alignas(16) static Cx<T> twiddles[23 * 8], work[23 * 8];
    for (int i = 0; i < 2 * f; i++) ((int*)(direct + 2 * f))[i] = 2 * (i % f);
    for (int k = 0; k < f; k++) {
        direct[2 * k] = root_of(k, f).re;
        direct[2 * k + 1] = root_of(k, f).im;
    }
    for (int j = 0; j < m; j++)
        for (int q = 0; q < f; q++) {
            const Exact w = root_of(long(j) * q, size);
            // Unlike fill_twiddles, this order keeps a place for q = 0, filled with NaN as it must
            // not be read. For floats with f = 3, m = 8, j = 5 and q = 2, the block starts at
            // number 40, with the real part at 41 and the imaginary part at 45.
            T* at = (T*)twiddles + 2 * (j / in_block * in_block * f + q * in_block);
            at[blocked ? j % in_block : 0] = q ? T(w.re) : T(NAN);
            at[blocked ? j % in_block + in_block : 1] = q ? T(w.im) : T(NAN);
        }

    const auto x = noise<T>(size);
    auto y = x;
    // The closing pass needs the untouched input, while the twiddle pass overwrites y.
    std::copy_n(x.begin(), size, work);
    std::vector<T> re(size), im(size);
    dft_kernel<AnyTwiddlePass<T>>(sign)(y.data(), y.data(), f, m, direct, twiddles, scratch);
    dft_kernel<AnyClosingPass<T>>(sign)(work, re.data(), im.data(), f, m, direct, twiddles, scratch);
    for (int j = 0; j < m; j++) {
        const auto in = twiddled_column(x.data(), f, m, j, sign);
        for (int k = 0; k < f; k++) {
            expect_near(transform(in, k, sign), work_element(y.data(), k * m + j, blocked), 2 * f);
            EXPECT_EQ(work_element(y.data(), k * m + j, blocked), Cx<T>(re[k * m + j], im[k * m + j]));
        }
    }

    // The prime pass, on columns of every second number.
    const int stride = 2, count = m / 2;
    dft_kernel<AnyPrimePass<T>>(sign)(x.data(), stride, work, f, count, direct, scratch);
    for (int i = 0; i < size; i++) { re[i] = x[i].re; im[i] = x[i].im; }
    dft_kernel<AnySplitPrimePass<T>>(sign)(re.data(), im.data(), stride, y.data(), f, count, direct, scratch);
    for (int j = 0; j < count; j++) {
        Numbers<T> in;
        for (int q = 0; q < f; q++) in.push_back(x[(j + q * count) * stride]);
        for (int k = 0; k < f; k++) {
            // The factors tried here are odd, so the results come as ordinary pairs, f for each
            // column.
            expect_near(transform(in, k, sign), work[j * f + k], f);
            EXPECT_EQ(work[j * f + k], y[j * f + k]);
        }
    }
}

TEST(Passes, AnyFactor)
{
    for (int sign : {forward, inverse})
        for (int f : {3, 5, 7, 9, 17, 23})
            for (int m : {1, 2, 3, 4, 6, 8}) {
                check_passes_of_any_factor<double>(f, m, sign);
                check_passes_of_any_factor<float>(f, m, sign);
            }
}

extern "C" void zqr_dft_r7v_ownscDftReord_32fc(Cx<float>*, int);

TEST(Passes, BlocksBecomeOrdinaryNumbers)
{
    // Eight elements to reorder and a ninth that must stay as it is.
    const auto x = noise<float>(9);
    auto y = x;
    zqr_dft_r7v_ownscDftReord_32fc(&y[0], 8);
    for (int i = 0; i < 8; i++) EXPECT_EQ(y[i], work_element(x.data(), i, true));
    EXPECT_EQ(y[8], x[8]);
}

// The factor sqrt(1/2) of the double pass of length 8 is one unit in the last place below its nearest double.
TEST(Passes, PrimeOfLengthEightKeepsItsConstant)
{
    // An impulse at element 1, so result 1 is the first root itself and shows the constant
    // directly.
    const Cx<double> x[8] = {0, 1};
    const int index = 0;
    Cx<double> work[8];
    dft_kernel<PrimePass<double>>(forward, 8)(x, 1, work, 1, 1, &index);
    EXPECT_EQ(work_element(work, 1, true), Cx<double>(0.7071067811865475, -0.7071067811865475));
}

} // namespace
