/*
 * Checks the routines that copy A and B into slices for the kernels. For a given type and kernel
 * set, compare() goes through the operations and both sides, builds the expected buffer from index
 * formulas and matches it bit for bit, including gaps that must stay as they were. Two more tests
 * cover negative sizes and an alpha of 1.
 */
#include "common/zqr.h"
#include <gtest/gtest.h>
#include <cmath>
#include <cstring>
#include <vector>

// Each packed panel is compared with its layout written out number by number.
using namespace zqr;

// These are function types, not pointers, so DECLARE can declare several functions in one line.
// Only the copies of A take a factor.
template <class T> using CopyA = void(const int*, const int*, const T*, const int*, T*, const int*, const T*);
template <class T> using CopyB = void(const int*, const int*, const T*, const int*, T*, const int*);
// Indexed by operation: plain, transposed, conjugate transposed. For real types the last pointers
// are null, so `ops` must be 2 there.
template <class T> struct Copies { CopyA<T>* a[3]; CopyB<T>* b[3]; };

#define DECLARE(l, T, o)                                                                                   \
    extern "C" CopyA<T> zqr_blas_r7v_##l##gemm_copya##o, zqr_blas_r7v_##l##gemm_copya##o##_wqe;            \
    extern "C" CopyB<T> zqr_blas_r7v_##l##gemm_copyb##o, zqr_blas_r7v_##l##gemm_copyb##o##_wqe;
#define DECLARE_NT(l, T) DECLARE(l, T, n) DECLARE(l, T, t)
#define DECLARE_C(l, T) DECLARE(l, T, c)
ZQR_SDCZ(DECLARE_NT)
ZQR_CZ(DECLARE_C)

#define A(l, o, set) zqr_blas_r7v_##l##gemm_copya##o##set
#define B(l, o, set) zqr_blas_r7v_##l##gemm_copyb##o##set
#define REAL(l, set) {{A(l, n, set), A(l, t, set)}, {B(l, n, set), B(l, t, set)}}
#define COMPLEX(l, set) {{A(l, n, set), A(l, t, set), A(l, c, set)}, {B(l, n, set), B(l, t, set), B(l, c, set)}}
const Copies<float> s[2] = {REAL(s, ), REAL(s, _wqe)};
const Copies<double> d[2] = {REAL(d, ), REAL(d, _wqe)};
const Copies<Cx<float>> c[2] = {COMPLEX(c, ), COMPLEX(c, _wqe)};
const Copies<Cx<double>> z[2] = {COMPLEX(z, ), COMPLEX(z, _wqe)};

// Most sevenths are inexact in binary, so a product formed in another way can show in the bits.
template <class R> void number(R& t, int i) { t = R(i % 97 - 40) / 7; }
template <class R> void number(Cx<R>& t, int i) { number(t.re, i); number(t.im, i * 5 + 3); }

constexpr int untouched = -12345;

template <class T> void compare(const Copies<T>& copies, bool second, int n, int k, int ops)
{
    using R = Real<T>;
    constexpr bool cplx = is_complex<T>;
    // mr reals fill 16 bytes: 4 floats or 2 doubles. k is rounded up to a multiple of kr, such as
    // 5 to 8 for kr = 4.
    const int mr = 16 / sizeof(R), nr = second && !cplx ? 4 : 2, kr = nr, padded = (k + kr - 1) / kr * kr;
    const int ld = std::max(n, k) + 3;
    const T alpha = [] { T t; number(t, 11); return t; }();
    // Matrix and panel start at element 1, so elements smaller than 16 bytes need not be aligned
    // to 16, and a write just before the panel shows in got[0].
    std::vector<T> m(ld * ld + 1);
    for (int i = 0; i < (int)m.size(); i++) number(m[i], i);
    for (int op = 0; op < ops; op++)
        for (int side = 0; side < 2; side++) {
            const int width = side ? nr : mr, slices = (n + width - 1) / width;
            // The stride is longer than a slice, which leaves a gap that must keep `untouched`.
            const int stride = width * padded + 16 / sizeof(R);
            std::vector<T> got(stride * slices + 1, T(untouched)), want = got;
            auto at = [&](int line, int step) {  // of op(A) or op(B)
                // A line is a row of op(A) or a column of op(B). Neighbouring lines are adjacent
                // in memory for plain A and transposed B, and ld apart otherwise.
                const bool lines_together = side ? op != 0 : op == 0;
                T t = m[1 + (lines_together ? line + step * ld : line * ld + step)];
                return op == 2 ? conj(t) : t;
            };
            for (int i = 0; i < slices * width; i++)
                for (int p = 0; p < padded; p++) {
                    const int left = n - i / width * width, r = i % width;
                    // The last slice of B narrows to the columns left, rounded up to even in
                    // slices of four: 1 takes 2, 3 takes 4. A keeps its full width, filled up with
                    // zeros.
                    const int w = side && left < width ? (width == 4 ? (left + 1) / 2 * 2 : left) : width;
                    if (r >= w) continue;
                    T t = i < n && p < k ? (side ? at(i, p) : alpha * at(i, p)) : T(0);
                    T* slice = &want[1] + i / width * stride;
                    // Complex A holds, for each step, mr real parts and then mr imaginary ones:
                    // with mr = 4, step 1 and row 2 land at 10 and 14.
                    if constexpr (cplx) {
                        if (!side) {
                            ((R*)slice)[2 * mr * p + r] = t.re, ((R*)slice)[2 * mr * p + mr + r] = t.im;
                            continue;
                        }
                    }
                    // The first set stores real numbers by pairs of steps, the two of a line side
                    // by side: w = 4, p = 3, r = 1 gives 8 + 2 + 1 = 11. The other layouts go step
                    // by step.
                    slice[cplx || second ? w * p + r : 2 * w * (p / 2) + 2 * r + p % 2] = t;
                }
            // B is passed as k by n, A as n by k.
            if (side) copies.b[op](&k, &n, &m[1], &ld, &got[1], &stride);
            else copies.a[op](&n, &k, &m[1], &ld, &got[1], &stride, &alpha);
            ASSERT_EQ(memcmp(&got[0], &want[0], got.size() * sizeof(T)), 0)
                << sizeof(T) << (side ? " B" : " A") << " op " << op << " second " << second << " n " << n << " k "
                << k;
        }
}

TEST(Pack, EveryLayout)
{
    for (int second = 0; second < 2; second++)
        for (int n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 15, 16, 17, 35})
            for (int k : {0, 1, 2, 3, 4, 5, 8, 13}) {
                compare(s[second], second, n, k, 2);
                compare(d[second], second, n, k, 2);
                compare(c[second], second, n, k, 3);
                compare(z[second], second, n, k, 3);
            }
}

TEST(Pack, NegativeSizesWriteNothing)
{
    const int none = -1, some = 3, stride = 16;
    // One number is room enough, since nothing may be written; the null source must not be read
    // either.
    double to = 7;
    const double alpha = 1;
    zqr_blas_r7v_dgemm_copyan(&none, &some, nullptr, &some, &to, &stride, &alpha);
    zqr_blas_r7v_dgemm_copyan(&some, &none, nullptr, &some, &to, &stride, &alpha);
    zqr_blas_r7v_dgemm_copybt_wqe(&none, &some, nullptr, &some, &to, &stride);
    zqr_blas_r7v_dgemm_copybt_wqe(&some, &none, nullptr, &some, &to, &stride);
    EXPECT_EQ(to, 7);
}

TEST(Pack, EveryElementIsMultiplied)
{
    const int one = 1, stride = 16;
    const Cx<float> unit = 1, x = {1, HUGE_VALF};
    float to[16];
    // (1 + 0i) (1 + inf i) has the real part 1 - 0 * inf = NaN, so a plain copy for alpha 1 would
    // show. The single element is padded to 4 rows by 2 steps, which takes all 16 floats, and its
    // imaginary part sits at 4.
    zqr_blas_r7v_cgemm_copyan(&one, &one, &x, &one, (Cx<float>*)to, &stride, &unit);
    EXPECT_TRUE(std::isnan(to[0]));
    EXPECT_EQ(to[4], HUGE_VALF);
}
