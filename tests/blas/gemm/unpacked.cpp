/*
 * Checks the unbuffered products for six pairs of element types against a model that repeats their
 * order of additions. Case holds one problem, and its element() calculates a single result, either
 * by adding to c step by step or by a separate sum from lanes() or groups(). compare() runs this
 * over many shapes, orientations and alignments, and wants equal bytes. The last test uses the
 * same model for long sides, with whole numbers that make the order irrelevant.
 */
#include "tests/numbers.h"
#include <gtest/gtest.h>
#include <cmath>
#include <cstring>
#include <vector>

// The unbuffered products add in a fixed order: they are compared bit for bit with one written element by element.
using namespace zqr;

// A function type, not a pointer: it can declare the routines below and still turns into a pointer
// as a parameter. TA is the type of a alone, so a real a can meet complex b and c.
template <class TA, class T>
using Gemm = void(const char*, const char*, const int*, const int*, const int*, const T*, const TA*, const int*,
                  const T*, const int*, const T*, T*, const int*);
extern "C" {
Gemm<float, float> zqr_blas_r7v_sgemm_pst;
Gemm<double, double> zqr_blas_r7v_dgemm_pst;
Gemm<Cx<float>, Cx<float>> zqr_blas_r7v_cgemm_pst;
Gemm<Cx<double>, Cx<double>> zqr_blas_r7v_zgemm_pst;
Gemm<float, Cx<float>> zqr_blas_r7v_scgemm_pst;
Gemm<double, Cx<double>> zqr_blas_r7v_dzgemm_pst;
}

namespace {

template <class R> R times(R a, R b) { return a * b; }
// Two plain products. Widening a to a complex number would add terms with zero, which can change
// the sign of a zero or make a NaN of an infinity.
template <class R> Cx<R> times(R a, Cx<R> b) { return {a * b.re, a * b.im}; }

// p(0) + ... + p(k - 1) in as many lanes as 16 bytes hold, after the steps before the guide's 16-byte boundary.
template <class T, class P> T lanes(int k, const void* guide, P p)
{
    // For floats 4 bytes past a boundary, width is 4 and lead is 12 / 4 = 3. With k = 13, steps 0
    // to 2 go to lane 0, 3 to 10 fill the lanes twice, and 11 and 12 are added at the end. A null
    // guide counts as aligned.
    const int width = 16 / sizeof(T), past = guide ? (uintptr_t)guide % 16 : 0, lead = (16 - past) % 16 / sizeof(T);
    T s = 0;
    int l = 0;
    // A guide that is off by part of an element never reaches the boundary in whole steps, so all
    // is added in turn, as it is when k is too short.
    if (width > 1 && past % sizeof(T) == 0 && k >= lead + width) {
        T lane[4] = {};
        for (; l < lead; l++) lane[0] += p(l);
        for (; l + width <= k; l += width)
            for (int q = 0; q < width; q++) lane[q] += p(l + q);
        s = width == 2 ? lane[0] + lane[1] : (lane[0] + lane[2]) + (lane[1] + lane[3]);
    }
    for (; l < k; l++) s += p(l);
    return s;
}

template <class T, class P> T groups(int k, bool last, P p)
{
    T sums[2] = {};
    // Only doubles in the last odd column use two alternating sums. With k = 13 there are 3
    // groups: two are paired and joined, then the third and step 12 follow.
    const int all = k / 4, paired = last && sizeof(T) == 8 ? all / 2 * 2 : 0;
    T s = 0;
    for (int g = 0; g < all; g++) {
        const int l = 4 * g;
        // Outside the last odd column a group is added from its end backwards.
        const T t = last ? ((p(l) + p(l + 1)) + p(l + 2)) + p(l + 3) : ((p(l + 3) + p(l + 2)) + p(l + 1)) + p(l);
        if (g < paired) sums[g % 2] += t;
        if (g == paired - 1) s = sums[0] + sums[1];
        if (g >= paired) s += t;
    }
    for (int l = 4 * all; l < k; l++) s += p(l);
    return s;
}

template <class TA, class T> struct Case {
    char ta, tb;
    int m, n, k;
    T alpha, beta;
    const TA* a;
    const T* b;
    int lda, ldb;

    static constexpr bool real = !is_complex<T>, mixed = is_complex<T> && !is_complex<TA>;

    T element(int i, int j, T c) const
    {
        const auto A = [&](int l) {
            const TA t = ta == 'N' ? a[i + l * lda] : a[l + i * lda];
            return ta == 'C' ? conj(t) : t;
        };
        const auto B = [&](int l) {
            const T t = tb == 'N' ? b[l + j * ldb] : b[j + l * ldb];
            return tb == 'C' ? conj(t) : t;
        };
        if (ta == 'N' || (!real && tb == 'C' && (ta == 'T' || mixed))) {
            // beta = 0 must drop c and not multiply it, or a NaN in c would stay.
            c = beta == 0 ? T(0) : beta == 1 ? c : beta * c;
            const auto p = [&](int l) { return times(A(l), alpha * B(l)); };
            int l = 0;
            // Of eight steps the first four are added to c one by one, the other four to each
            // other first.
            if (ta == 'N' && sizeof(T) == 16)
                for (; l + 8 <= k; l += 8)
                    c = (((c + p(l)) + p(l + 1)) + p(l + 2)) + p(l + 3) +
                        (((p(l + 4) + p(l + 5)) + p(l + 6)) + p(l + 7));
            for (; l < k; l++) c += p(l);
            return c;
        }
        const auto p = [&](int l) { return times(A(l), B(l)); };
        const bool pair = real && j < n / 2 * 2;
        // Rows in a pair share the alignment of the second one: for m = 7, rows 0 and 1 both use
        // row 1, while row 6 uses its own.
        const int of_pair = i < m / 2 * 2 ? i | 1 : i;
        const void* guide = tb == 'N' && !pair ? (const void*)(b + j * ldb) : mixed ? nullptr : a + of_pair * lda;
        const T s = real && tb != 'N' ? groups<T>(k, j == n - 1 && n % 2, p) : lanes<T>(k, guide, p);
        // Here alpha multiplies the finished sum; above it multiplies b before the sum.
        return beta == 0 ? s * alpha : beta * c + s * alpha;
    }
};

template <class TA, class T> void compare(Gemm<TA, T> pst)
{
    const T some = number<T>();
    const auto a = numbers<TA>(4000);
    const auto b = numbers<T>(4000);
    for (const char* t : {"NN", "NT", "NC", "TN", "TT", "TC", "CN", "CT", "CC"})
        for (int m : {1, 2, 3, 4, 7})
            for (int n : {1, 2, 3, 6})
                for (int k : {0, 1, 2, 3, 4, 5, 7, 8, 12, 13, 43})
                    for (int place = 0; place < 4; place++) {
                        const T beta = place == 0 ? T(0) : place == 1 ? T(1) : some, alpha = place == 2 ? T(-1) : some;
                        const int lda = 44 + place, ldb = 47 - place, ldc = m + place;
                        // The two operands start at opposite shifts, so their alignments differ
                        // from place to place.
                        const Case<TA, T> x = {t[0], t[1], m, n, k, alpha, beta, &a[place], &b[3 - place], lda, ldb};
                        // One extra element in front and the gaps between columns are compared
                        // too, so writes outside the product are found.
                        auto c = numbers<T>(ldc * n + 1);
                        if (place == 0) c[1] = T(NAN);
                        auto want = c;
                        // The model reads c, so it must run before the routine overwrites it.
                        for (int j = 0; j < n; j++)
                            for (int i = 0; i < m; i++) want[1 + i + j * ldc] = x.element(i, j, c[1 + i + j * ldc]);
                        pst(t, t + 1, &m, &n, &k, &alpha, x.a, &lda, x.b, &ldb, &beta, &c[1], &ldc);
                        ASSERT_EQ(memcmp(&c[0], &want[0], c.size() * sizeof(T)), 0)
                            << t << " m " << m << " n " << n << " k " << k << " place " << place;
                    }
}

TEST(UnbufferedGemm, Single) { compare(zqr_blas_r7v_sgemm_pst); }
TEST(UnbufferedGemm, Double) { compare(zqr_blas_r7v_dgemm_pst); }
TEST(UnbufferedGemm, SingleComplex) { compare(zqr_blas_r7v_cgemm_pst); }
TEST(UnbufferedGemm, DoubleComplex) { compare(zqr_blas_r7v_zgemm_pst); }
TEST(UnbufferedGemm, SingleRealByComplex) { compare(zqr_blas_r7v_scgemm_pst); }
TEST(UnbufferedGemm, DoubleRealByComplex) { compare(zqr_blas_r7v_dzgemm_pst); }

// Blocks of rows and steps meet without gaps.
TEST(UnbufferedGemm, LongSides)
{
    for (const char* t : {"NN", "TN", "NT", "TT"})
        for (auto [m, n, k] : {std::array{3000, 2, 9}, {2, 3, 3000}, {2100, 3, 1}, {2100, 2, 3}, {300, 2, 300}}) {
            const int lda = *t == 'N' ? m : k, ldb = t[1] == 'N' ? k : n;
            std::vector<double> a(m * k), b(k * n), c(m * n, 1);
            for (int i = 0; i < m * k; i++) a[i] = i % 11 - 5;
            for (int i = 0; i < k * n; i++) b[i] = i % 7 - 3;
            const double alpha = 2, beta = 3;
            zqr_blas_r7v_dgemm_pst(t, t + 1, &m, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(), &m);
            const Case<double, double> x = {t[0], t[1], m, n, k, alpha, beta, a.data(), b.data(), lda, ldb};
            // Recalculating an element takes k steps, so only some rows are checked: 0, 1, 3, 7,
            // 15, 31, 63 and so on.
            for (int j = 0; j < n; j++)
                for (int i = 0; i < m; i += 1 + i % 37)
                    ASSERT_EQ(c[i + j * m], x.element(i, j, 1)) << t << m << ' ' << n << ' ' << k;
        }
}
} // namespace
