// Every kernel of a short length against its definition in wider precision.
#include "signal/dft/exported.h"
#include "signal/dft/kernels.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

using namespace zqr;
using namespace zqr::signal;

extern "C" {
// The tables that these two return belong to the caller, who gives them back with
// zqr_serv_deallocate.
double* zqr_dft_r7v_ownsCreateTabDftFwdRec_64f(int n, const Cx<double>* roots);
float* zqr_dft_r7v_ownsCreateTabDftFwdRec_32f(int n, const Cx<float>* roots);
void zqr_serv_deallocate(void*);
}

namespace {

// Allowed error per real number of the array, because expect_near multiplies it by the size. For
// 32 complex doubles that is 64 * 1e-15 = 6.4e-14.
template <class T> constexpr double tolerance = sizeof(T) == 8 ? 1e-15 : 5e-7;
template <class T> using Numbers = std::vector<T>;

template <class T> Numbers<T> noise(int n)
{
    // One state per precision, since each instantiation has its own static. It runs on from call
    // to call, so successive arrays differ, yet a given order of calls repeats exactly. The
    // unsigned product wraps, and the division by 2^31 brings the signed value between -1 and 1.
    static unsigned state = 1;
    Numbers<T> x(n);
    for (T& t : x) t = T((int)(state = state * 1664525 + 1013904223) / 2147483648.0);
    return x;
}

// Interleaved complex data throughout.
template <class T> Numbers<T> definition(const Numbers<T>& x, int sign)
{
    // x holds pairs, so its size is twice the length of the transform.
    const int n = x.size() / 2;
    Numbers<T> y;
    for (int k = 0; k < n; k++) {
        long double re = 0, im = 0;
        for (int j = 0; j < n; j++) {
            // sign multiplies the angle itself, and j * k is reduced modulo n first, which keeps
            // the angle below one turn and its rounding error small. Neither direction divides by
            // n.
            const long double angle = sign * 2 * acosl(-1) * (j * k % n) / n, c = cosl(angle), s = sinl(angle);
            re += x[2 * j] * c - x[2 * j + 1] * s;
            im += x[2 * j] * s + x[2 * j + 1] * c;
        }
        y.push_back(re);
        y.push_back(im);
    }
    return y;
}

template <class T> void expect_near(const Numbers<T>& expected, const Numbers<T>& y)
{
    // The size of expected rules the loop, so y must have at least as many elements. The index of
    // a failing element is printed with it.
    for (size_t i = 0; i < expected.size(); i++) EXPECT_NEAR(expected[i], y[i], expected.size() * tolerance<T>) << i;
}
// x is a copy, so the caller's numbers survive. Callers name T explicitly, because 0.3 is a double
// and would contradict a T deduced as float.
template <class T> Numbers<T> times(Numbers<T> x, T scale) { for (T& t : x) t *= scale; return x; }

// Runs a kernel at an odd address, then in place, and checks that it stays within its array.
template <class T, class Run> Numbers<T> run(const Numbers<T>& x, Run kernel)
{
    const int n = x.size();
    // The sevens are guards, out of reach of the noise: one on either side of the result in y and
    // one behind the data in z. Starting at y[1] moves the destination one element off the start
    // of the allocation.
    Numbers<T> y(n + 2, 7), z(n + 1, 7);
    std::copy(x.begin(), x.end(), z.begin());
    kernel(x.data(), &y[1]);
    // Source and destination are the same here, so z begins as a copy of x and x stays intact for
    // the caller.
    kernel(z.data(), z.data());
    EXPECT_TRUE(y[0] == 7 && y[n + 1] == 7 && z[n] == 7);
    // Drops both guards, so that y and z can be compared as wholes. The new vector is complete
    // before it replaces the one it is copied from.
    y = Numbers<T>(&y[1], &y[n + 1]);
    z.pop_back();
    // No tolerance: working in place must give the same values as working from one array to
    // another.
    EXPECT_EQ(y, z);
    return y;
}

// From the order R0, R(n/2) if n is even, R1, I1 ... to n complex numbers.
template <class T> Numbers<T> whole_spectrum(const Numbers<T>& packed)
{
    const int n = packed.size();
    Numbers<T> z(2 * n);
    z[0] = packed[0];
    // Element n/2 has its real part at index 2 * (n/2) = n. Its imaginary part, like that of
    // element 0, stays at the zero the vector starts with.
    if (n % 2 == 0) z[n] = packed[1];
    for (int k = 1; 2 * k < n; k++) {
        // An odd length has no R(n/2), so its pairs start one place earlier. For n = 4, R1 is at
        // 2; for n = 5, R1 is at 1 and R2 at 3.
        const int at = 2 * k - n % 2;
        z[2 * k] = z[2 * (n - k)] = packed[at];
        z[2 * k + 1] = packed[at + 1];
        // The spectrum of real numbers is symmetric: element n - k is the conjugate of element k.
        z[2 * (n - k) + 1] = -packed[at + 1];
    }
    return z;
}

template <class T> class Kernels : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Kernels, Precisions);

template <class Check> void for_each_length(Check check)
{
    for (int sign : {forward, inverse})
        for (int n = 1; n <= 32; n++)
            if (n <= 16 || n == 32) {
                // The checks run inside a lambda, so a failure would otherwise not tell which
                // length and direction it belongs to.
                SCOPED_TRACE(testing::Message() << "length " << n << (sign == forward ? " forward" : " inverse"));
                check(n, sign);
            }
}

TYPED_TEST(Kernels, Complex)
{
    using T = TypeParam;
    for_each_length([](int n, int sign) {
        const auto x = noise<T>(2 * n), expected = definition(x, sign);
        expect_near(expected, run(x, [&](const T* x, T* y) {
            dft_kernel<ComplexKernel<T>>(sign, n)((const Cx<T>*)x, (Cx<T>*)y);
        }));
        // The scaled kernel is held against the scaled definition, not against the plain kernel,
        // so its last bits may differ from those of the plain one.
        expect_near(times<T>(expected, 0.3), run(x, [&](const T* x, T* y) {
            dft_kernel<ScaledComplexKernel<T>>(sign, n)((const Cx<T>*)x, (Cx<T>*)y, 0.3);
        }));
    });
}

TYPED_TEST(Kernels, Split)
{
    using T = TypeParam;
    // Turns n real parts followed by n imaginary parts into pairs, the form that definition and
    // the comparison need.
    const auto interleaved = [](const Numbers<T>& split) {
        const int n = split.size() / 2;
        Numbers<T> z;
        for (int i = 0; i < n; i++) { z.push_back(split[i]); z.push_back(split[n + i]); }
        return z;
    };
    for_each_length([&](int n, int sign) {
        const auto x = noise<T>(2 * n), expected = definition(interleaved(x), sign);
        expect_near(expected, interleaved(run(x, [&](const T* x, T* y) {
            // Both parts lie in the one array that run provides, the imaginary one n elements
            // behind the real one. In the second call of run each part is therefore transformed in
            // place.
            dft_kernel<SplitKernel<T>>(sign, n)(x, x + n, y, y + n);
        })));
        expect_near(times<T>(expected, 0.3), interleaved(run(x, [&](const T* x, T* y) {
            dft_kernel<ScaledSplitKernel<T>>(sign, n)(x, x + n, y, y + n, 0.3);
        })));
    });
}

TYPED_TEST(Kernels, Real)
{
    using T = TypeParam;
    for_each_length([](int n, int sign) {
        const auto x = noise<T>(n);
        const auto plain = run(x, [&](const T* x, T* y) { dft_kernel<RealKernel<T>>(sign, n)(x, y); });
        const auto scaled = run(x, [&](const T* x, T* y) { dft_kernel<ScaledRealKernel<T>>(sign, n)(x, y, 0.3); });
        // The same real numbers as complex ones; the imaginary parts remain zero.
        Numbers<T> in(2 * n);
        for (int i = 0; i < n; i++) in[2 * i] = x[i];
        if (sign == forward) {
            const auto expected = definition(in, forward);
            expect_near(expected, whole_spectrum(plain));
            expect_near(times<T>(expected, 0.3), whole_spectrum(scaled));
        } else {
            // Any n real numbers form a valid packed spectrum, so noise serves as input of the
            // inverse as well. Its full, symmetric form has a real transform, which is why only
            // the even elements of z are compared.
            const auto z = definition(whole_spectrum(x), inverse);
            Numbers<T> expected;
            for (int i = 0; i < n; i++) expected.push_back(z[2 * i]);
            expect_near(expected, plain);
            expect_near(times<T>(expected, 0.3), scaled);
        }
        // An in-place transform of an odd length hands over a destination one element further on.
        Numbers<T> shifted = x;
        // Makes room for the shifted result, whose last element lies one behind the input.
        shifted.push_back(0);
        // Source and destination overlap: writing result i replaces input i + 1. A kernel that
        // stored a result before loading the inputs it covers would fail the comparison with
        // plain.
        dft_kernel<RealKernel<T>>(sign, n)(&shifted[0], &shifted[1]);
        EXPECT_EQ(plain, Numbers<T>(shifted.begin() + 1, shifted.end()));
    });
}

// What the order of sums promises to the last bit.
TYPED_TEST(Kernels, Identities)
{
    using T = TypeParam;
    for_each_length([](int n, int sign) {
        Numbers<T> x = noise<T>(2 * n), y(2 * n), z(2 * n);
        const auto conjugated = [](Numbers<T> x) { for (size_t i = 1; i < x.size(); i += 2) x[i] = -x[i]; return x; };
        const auto transform = [n](int sign, const Numbers<T>& x, Numbers<T>& y) {
            dft_kernel<ComplexKernel<T>>(sign, n)((const Cx<T>*)x.data(), (Cx<T>*)y.data());
        };
        transform(sign, x, y);
        // Conjugating input and output turns one direction into the other. The test demands this
        // exactly, so both directions have to round alike.
        transform(-sign, conjugated(x), z);
        EXPECT_EQ(y, conjugated(z));
        // A scale of 1 must leave each value as the plain kernel computes it.
        dft_kernel<ScaledComplexKernel<T>>(sign, n)((const Cx<T>*)x.data(), (Cx<T>*)z.data(), 1);
        EXPECT_EQ(y, z);

        // A real forward transform is the split one of numbers without imaginary parts.
        if (sign == forward && n != 9 && (n & (n - 1))) {
            Numbers<T> re = noise<T>(n), im(n), y_re(n), y_im(n), spectrum(n);
            dft_kernel<RealKernel<T>>(forward, n)(re.data(), spectrum.data());
            dft_kernel<SplitKernel<T>>(forward, n)(re.data(), im.data(), y_re.data(), y_im.data());
            const auto whole = whole_spectrum(spectrum);
            // Elements up to n/2 are enough, as whole_spectrum derives the others from them.
            for (int k = 0; 2 * k <= n; k++) {
                EXPECT_EQ(y_re[k], whole[2 * k]);
                EXPECT_EQ(y_im[k], whole[2 * k + 1]);
            }
        }
    });
}

// Sums of odd lengths add up from the first pair on. x[0] joins them last, or second where the parts lie apart.
TYPED_TEST(Kernels, SumsKeepTheirOrder)
{
    using T = TypeParam;
    for (int n : {3, 5, 7, 11, 13}) {
        const auto root = [n](int k) {  // in the precision of the kernels
            // Folds k onto the first half of the circle, so roots k and n - k share the same
            // cosine and sine bits and differ in the sign of the sine. For n = 5, k = 4 uses the
            // angle of 1 and a negated sine.
            const double angle = 2 * M_PI * (2 * (k % n) < n ? k % n : n - k % n) / n;
            // Length 3 gets its constants directly, because the cosine of the rounded angle need
            // not be exactly -0.5.
            return n == 3 ? Cx<T>(-0.5, k % n == 1 ? sqrt(0.75) : -sqrt(0.75))
                          : Cx<T>(cos(angle), 2 * (k % n) < n ? sin(angle) : -sin(angle));
        };
        const auto x = noise<T>(2 * n);
        Numbers<T> re, im, y(2 * n), y_re(n), y_im(n);
        for (int i = 0; i < n; i++) { re.push_back(x[2 * i]); im.push_back(x[2 * i + 1]); }
        dft_kernel<ComplexKernel<T>>(forward, n)((const Cx<T>*)x.data(), (Cx<T>*)y.data());
        dft_kernel<SplitKernel<T>>(forward, n)(re.data(), im.data(), y_re.data(), y_im.data());
        for (int k = 1; 2 * k < n; k++) {
            T last = 0, second = 0, sines = 0;  // of the real part
            for (int j = 1; 2 * j < n; j++) {
                const T term = root(j * k).re * (re[j] + re[n - j]);
                last = j == 1 ? term : last + term;
                // Floating-point sums depend on their order, so both orders are followed: here
                // re[0] joins right after the first pair, whereas last receives it when all pairs
                // are summed.
                second = j == 1 ? term + re[0] : second + term;
                // Inputs j and n - j have opposite sines, which leaves the difference of their
                // imaginary parts. The plus sign belongs to the forward direction.
                sines += root(j * k).im * (im[j] - im[n - j]);
            }
            EXPECT_EQ(y[2 * k], last + re[0] + sines) << n;
            EXPECT_EQ(y_re[k], second + sines) << n;
        }
    }
}

// ---- Direct sums and the recombination of real transforms

// n roots exp(-2 pi i k / n), and twice their positions.
template <class T> struct alignas(16) DirectTable {
    // Room for n up to 100: 2n numbers of type T for the roots, then 2n ints of 4 bytes, counted
    // in units of T.
    T values[2 * 100 + 2 * 100 * 4 / sizeof(T)];
    explicit DirectTable(int n)
    {
        int* positions = (int*)(values + 2 * n);
        // Two rounds of the doubled index, so entry i + n equals entry i. For n = 3 this is 0 2 4
        // 0 2 4.
        for (int i = 0; i < 2 * n; i++) positions[i] = 2 * (i % n);
        for (int k = 0; k < n; k++) {
            values[2 * k] = cosl(2 * acosl(-1) * k / n);
            values[2 * k + 1] = -sinl(2 * acosl(-1) * k / n);
        }
    }
    const Cx<T>* roots() const { return (const Cx<T>*)values; }
};

TYPED_TEST(Kernels, DirectSums)
{
    using T = TypeParam;
    using Kernel = Exported<T>;
    for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 17, 22, 24, 89}) {
        SCOPED_TRACE(n);
        const DirectTable<T> table(n);
        alignas(16) Cx<T> work[100];
        // direction runs against sign: negative means inverse, while 0 and 1 both mean forward.
        for (int direction : {1, 0, -1}) {
            const auto x = noise<T>(2 * n), expected = definition(x, direction < 0 ? inverse : forward);
            const auto y = run(x, [&](const T* x, T* y) {
                Kernel::direct((const Cx<T>*)x, (Cx<T>*)y, n, direction, table.values, work);
            });
            expect_near(expected, y);
            Numbers<T> re, im;
            for (int i = 0; i < n; i++) { re.push_back(x[2 * i]); im.push_back(x[2 * i + 1]); }
            // The split sum runs in place and has to reproduce the interleaved result exactly.
            Kernel::direct_split(re.data(), im.data(), re.data(), im.data(), n, direction, table.values, work);
            for (int i = 0; i < n; i++) EXPECT_TRUE(re[i] == y[2 * i] && im[i] == y[2 * i + 1]);
        }
        const auto x = noise<T>(n);
        Numbers<T> in(2 * n);
        for (int i = 0; i < n; i++) in[2 * i] = x[i];
        const auto y = run(x, [&](const T* x, T* y) { Kernel::direct_real(x, y, n, table.values, work); });
        expect_near(definition(in, forward), whole_spectrum(y));
        // Neither direction scales, so going forth and back returns x times n.
        expect_near(times<T>(x, n), run(y, [&](const T* x, T* y) {
            Kernel::direct_real_inverse(x, y, n, table.values, work);
        }));
    }
}

// Overloads on the type of the roots, so that the typed test can reach the function for its
// precision.
double* new_recombination(int n, const Cx<double>* roots) { return zqr_dft_r7v_ownsCreateTabDftFwdRec_64f(n, roots); }
float* new_recombination(int n, const Cx<float>* roots) { return zqr_dft_r7v_ownsCreateTabDftFwdRec_32f(n, roots); }

TYPED_TEST(Kernels, RecombinationMakesRealTransforms)
{
    using T = TypeParam;
    using Kernel = Exported<T>;
    for (int n : {6, 8, 18, 20, 22, 24, 26, 30}) {
        SCOPED_TRACE(n);
        const int m = n / 2, room = Kernel::recombination_bytes(n);
        EXPECT_EQ(room % 64, 0);
        const DirectTable<T> base(n);
        alignas(64) T to_real[512 / sizeof(T)], to_pairs[512 / sizeof(T)];
        // One step of 64 bytes into the aligned array. The fill below gets to_real + 1 and is
        // expected to place its table at this next boundary.
        T* const moved_up = to_real + 64 / sizeof(T);
        // The returned end may not lie beyond the promised bytes, counted from the aligned start.
        EXPECT_LE(Kernel::fill_forward_recombination(n, base.roots(), to_real + 1), (char*)moved_up + room);
        EXPECT_LE(Kernel::fill_inverse_recombination(n, base.roots(), to_pairs), (char*)to_pairs + room);

        T* const created = new_recombination(n, base.roots());
        // Compares (n + 3) / 4 complex entries, for example two for n = 6, or four numbers of type
        // T.
        EXPECT_EQ(memcmp(created, moved_up, (n + 3) / 4 * 2 * sizeof(T)), 0);
        zqr_serv_deallocate(created);

        const auto x = noise<T>(n);
        Numbers<T> in(2 * n);
        for (int i = 0; i < n; i++) in[2 * i] = x[i];
        auto spectrum = definition(x, forward);  // numbers in pairs are complex ones
        // Works in place: the transform of n/2 complex numbers becomes the packed spectrum of n
        // real ones.
        Kernel::recombine((Cx<T>*)spectrum.data(), m, moved_up);
        expect_near(definition(in, forward), whole_spectrum(spectrum));

        const auto pairs = run(spectrum, [&](const T* x, T* y) {
            Kernel::recombine_inverse((const Cx<T>*)x, (Cx<T>*)y, m, to_pairs);
        });
        // The inverse over m = n/2 elements accounts for a factor of m, and the recombination has
        // to supply the remaining 2.
        expect_near(times<T>(x, n), definition(pairs, inverse));
    }
}

TEST(KernelConstants, AreTheOnesOfTheTables)
{
    const auto second = [](int n) {  // the transform of an impulse at element 1 returns the roots
        Numbers<Cx<double>> x(n), y(n);
        // Element k of the result is then exp(-2 pi i k / n), free of sums with other inputs, so
        // the exact comparisons below show the kernel's own constants.
        x[1] = 1;
        dft_kernel<ComplexKernel<double>>(forward, n)(x.data(), y.data());
        return y;
    };
    EXPECT_EQ(second(3)[1], Cx<double>(-0.5, -0.8660254037844386));
    EXPECT_EQ(second(5)[1], Cx<double>(0.30901699437494745, -0.9510565162951535));
    EXPECT_EQ(second(5)[2], Cx<double>(-0.8090169943749473, -0.5877852522924732));
    EXPECT_EQ(second(7)[3], Cx<double>(-0.900968867902419, -0.43388373911755823));
    EXPECT_EQ(second(9)[4], Cx<double>(-0.9396926207859084, -0.3420201433256687));
    EXPECT_EQ(second(11)[5], Cx<double>(-0.9594929736144974, -0.28173255684142967));
    EXPECT_EQ(second(32)[1], Cx<double>(0.9807852804032304, -0.19509032201612825));
    EXPECT_EQ(second(13)[6], Cx<double>(-0.970941817426052, -0.23931566428755768));
}

} // namespace
