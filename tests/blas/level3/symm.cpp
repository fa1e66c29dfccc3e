/*
 * Checks symmetric and Hermitian products, and the outer products of gemmger, against plain loops.
 * A Product holds one call: want() computes the result, reading the stored triangle through full()
 * as if it were a whole matrix, and call() hands the same operands to the routine. want() comes
 * first because call() overwrites c. check() also refuses memory to routines that ask for it and
 * counts their requests, while check_callers_memory() passes a work area of its own.
 */
#include "matrices.h"
#include "../page_end.h"

using namespace zqr;

namespace {

template <class T> struct Product {
    bool hermitian;
    char side, uplo;
    int m, n;
    T alpha = whole_number<T>(), beta = whole_number<T>();
    // These members derive from the ones above and determine the shapes below, so their order
    // matters. A side other than L means right, an uplo other than U means lower.
    bool left = is(&side, 'L'), upper = is(&uplo, 'U');
    int order = left ? m : n;
    Matrix<T> a{order, order, upper ? upper_triangle : lower_triangle}, b{m, n}, c{m, n};

    // Of a Hermitian matrix, the imaginary parts of the diagonal are not read.
    void spoil_diagonal()
    {
        // full() takes just the real part of such an element, so these NaNs reach the result
        // solely through a routine that reads them.
        if constexpr (is_complex<T>)
            for (int i = 0; i < order && hermitian; i++) a(i, i).im = NAN;
    }
    T full(int i, int j)
    {
        if constexpr (is_complex<T>) if (hermitian && i == j) return a(i, i).re;
        // Elements of the stored triangle are taken directly, others from their mirror image. With
        // the upper triangle, (2, 0) is read from a(0, 2) and conjugated if the matrix is
        // Hermitian.
        if (i == j || upper == (i < j)) return a(i, j);
        return hermitian ? conj(a(j, i)) : a(j, i);
    }
    Matrix<T> want()
    {
        Matrix<T> w = c;
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                T s = 0, old = beta == 0 ? T(0) : beta * c(i, j);
                for (int l = 0; l < order; l++) s += left ? full(i, l) * b(l, j) : b(i, l) * full(l, j);
                w(i, j) = old + alpha * s;
            }
        return w;
    }
    void call(Call* routine)
    {
        routine(&side, &uplo, &m, &n, &alpha, a.data(), &a.ld, b.data(), &b.ld, &beta, c.data(), &c.ld);
    }
};

template <class T> void check(const char* name, Call* routine, bool hermitian, bool takes_memory)
{
    // Orders 300 on the left and 270 on the right exceed 256, the square that callers' memory is
    // sized for further down.
    const std::pair<int, int> sizes[] = {{1, 1}, {1, 6}, {7, 2}, {5, 33}, {40, 40}, {300, 5}, {4, 270}};
    for (const char* letters : {"LU", "lL", "Ru", "XX"})
        for (auto [m, n] : sizes)
            for (int memory = 0; memory < 1 + (takes_memory && m == 40); memory++) {
                Product<T> p{hermitian, letters[0], letters[1], m, n};
                if (m == 7) p.beta = 0;
                if (m == 5) p.beta = 1;
                const auto want = p.want();
                // Filling the first column with NaN shows whether a beta of 0 really leaves C
                // unread.
                if (p.beta == 0) std::fill_n(p.c.data(), m, Matrix<T>::nothing());
                p.spoil_diagonal();
                memory::left = memory ? 0 : INT_MAX;
                p.call(routine);
                // The limit is lifted before the comparison, so that later allocations are not
                // refused as well.
                memory::left = INT_MAX;
                EXPECT_TRUE(p.c == want) << name << ' ' << letters << ' ' << m << 'x' << n
                                         << (memory ? " refused" : "");
            }

    Product<T> p{hermitian, 'L', 'U', 9, 9};
    p.alpha = 0, p.beta = 2;
    const auto want = p.want();
    // The expected values are computed before A is ruined, since want() multiplies by A even for
    // alpha 0.
    std::fill(p.a.x.begin(), p.a.x.end(), Matrix<T>::nothing());
    p.call(routine);
    EXPECT_TRUE(p.c == want) << name << ": alpha 0 reads neither A nor B";
    // c already equals want, so beta 1 must leave it as it is. With m 0 even beta 0 must clear
    // nothing, and neither call may request memory.
    p.beta = 1;
    memory::requests = 0;
    p.call(routine);
    p.m = 0, p.beta = 0;
    p.call(routine);
    EXPECT_TRUE(p.c == want && memory::requests == 0) << name << ": nothing to do";
}

} // namespace

#define ROUTINE(name, T, ...) \
    extern "C" Call name;     \
    TEST(SymmetricProduct, name) { check<T>(#name, name, __VA_ARGS__); }
// The last argument says whether the routine asks for memory, which decides about the refused run.
#define SYMM(l, T)                             \
    ROUTINE(zqr_blas_##l##symm, T, false, true) \
    ROUTINE(zqr_blas_r7v_##l##symm_pst, T, false, false)
#define HEMM(l, T)                             \
    ROUTINE(zqr_blas_##l##hemm, T, true, true) \
    ROUTINE(zqr_blas_r7v_##l##hemm_nobufs, T, true, false)
ZQR_SDCZ(SYMM)
ZQR_CZ(HEMM)

// Callers bring memory for a square of 256 and not a number more, and fill it themselves too.
template <class T> void check_callers_memory(Call* multiply, Call* fill_upper, Call* fill_lower)
{
    const int order = 256;
    const AtPageEnd<T> work(order * order);
    for (const char* letters : {"LU", "LL"}) {
        // Order 257 is one more than the square in `work` holds, so the recursion has to split the
        // matrix to get by with it.
        Product<T> p{false, letters[0], letters[1], order + 1, 2};
        const auto want = p.want();
        multiply(&p.side, &p.uplo, &p.m, &p.n, &p.alpha, p.a.data(), &p.a.ld, (T*)work, p.b.data(), &p.b.ld, &p.beta,
                 p.c.data(), &p.c.ld);
        EXPECT_TRUE(p.c == want) << letters;

        (p.upper ? fill_upper : fill_lower)(&order, p.a.data(), &p.a.ld, (T*)work, &p.alpha);
        // The filled square holds alpha times the leading 256 x 256 part with both triangles
        // written out. Counting the errors gives one message instead of thousands.
        int wrong = 0;
        for (int j = 0; j < order; j++)
            for (int i = 0; i < order; i++) wrong += !same(work[i + j * order], p.alpha * p.full(i, j));
        EXPECT_EQ(wrong, 0) << letters;
    }
}
#define RECURSIVE(l, T)                                                                                            \
    extern "C" Call zqr_blas_r7v_x##l##symm_recursive, zqr_blas_r7v_##l##symm_copyau, zqr_blas_r7v_##l##symm_copyal; \
    TEST(SymmetricProduct, l##_callers_memory)                                                                     \
    {                                                                                                              \
        check_callers_memory<T>(zqr_blas_r7v_x##l##symm_recursive, zqr_blas_r7v_##l##symm_copyau,                  \
                                zqr_blas_r7v_##l##symm_copyal);                                                    \
    }
ZQR_SDCZ(RECURSIVE)

// ---- gemmger

#define GEMMGER(l, T) \
    extern "C" Call zqr_blas_r7v_x##l##gemmger; \
    static Call* gemmger(T) { return zqr_blas_r7v_x##l##gemmger; }
ZQR_SDCZ(GEMMGER)

template <class T> class Gemmger : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Gemmger, Types);

TYPED_TEST(Gemmger, OuterProduct)
{
    using T = TypeParam;
    int count = 0;
    for (const char* trans : {"NN", "tC", "CT", "cX"})
        for (int incx : {1, 3, -2})
            for (T beta : {T(0), T(1), T(3)}) {
                // The 36 cases take m from 1 to 9 four times. alpha is 0 whenever count reaches a
                // multiple of 7, at 7, 14, 21, 28 and 35, which meets betas 0, 1, 3, 0 and 1.
                const int m = 1 + count++ % 9, n = 4, incy = 2;
                const T alpha = count % 7 ? T(2) : T(0);
                Matrix<T> x(30, 1), y(8, 1), c(m, n);
                // With a negative increment the pointer goes to the last of the 30 numbers and the
                // index runs down: row 8 with -2 reads element 29 - 16 = 13.
                T* first = x.data() + (incx < 0 ? 29 : 0);
                auto want = c;
                for (int j = 0; j < n; j++)
                    for (int i = 0; i < m; i++) {
                        // Letters other than N and T conjugate, X included.
                        const auto flip = [](char letter, T t) { return strchr("NnTt", letter) ? t : conj(t); };
                        want(i, j) = (beta == 0 ? T(0) : beta * c(i, j)) +
                                     alpha * flip(trans[0], first[i * incx]) * flip(trans[1], y(j * incy, 0));
                    }
                if (beta == 0) c(0, 0) = Matrix<T>::nothing();
                // The empty T() selects the routine of this precision by overload.
                gemmger(T())(trans, trans + 1, &m, &n, &alpha, first, &incx, y.data(), &incy, &beta, c.data(), &c.ld);
                EXPECT_TRUE(c == want) << trans << incx;
            }
}
