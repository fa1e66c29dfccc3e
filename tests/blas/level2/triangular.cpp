// Triangular products and solves against plain sums in wider numbers.
#include "triangular.h"
#include <cstdarg>

// Runs the triangular multiply and solve routines on generated matrices and compares the vector
// they leave with sums in wider arithmetic, within a tolerance that grows with the order. check
// tries one shape with several increments and check_all sweeps flags, orders and band widths,
// while check_threads and solve_block serve routines whose arguments differ from the standard
// call. The macros stamp out declarations and tests for each scalar type. Data placement comes
// from a counter inside check, so it carries on from one test of a type to the next.
#define DECLARE_ALL(l, T)                                                                                             \
    DECLARE(zqr_blas_r7v_x##l##trmv) DECLARE(zqr_blas_r7v_##l##trmv_in) DECLARE(zqr_blas_r7v_x##l##trmv_in_thread)    \
    DECLARE(zqr_blas_r7v_##l##tpmv) DECLARE(zqr_blas_r7v_##l##tbmv) DECLARE(zqr_blas_r7v_##l##tpsv)                   \
    DECLARE(zqr_blas_r7v_##l##tbsv)
// The full solves after this are declared by hand: only the double one has an x in its name, so
// one pattern cannot cover all four.
ZQR_SDCZ(DECLARE_ALL)
DECLARE(zqr_blas_r7v_strsv) DECLARE(zqr_blas_r7v_xdtrsv) DECLARE(zqr_blas_r7v_ctrsv) DECLARE(zqr_blas_r7v_ztrsv)
#define DECLARE_BAND(l, T) \
    DECLARE(zqr_blas_r7v_##l##tbmv_f) DECLARE(zqr_blas_r7v_##l##tbsv_f) DECLARE(zqr_blas_r7v_##l##tbsv_vial1)
ZQR_CZ(DECLARE_BAND)
#define DECLARE_BLOCKS(name, trans) \
    DECLARE(name##_l##trans##n) DECLARE(name##_l##trans##u) DECLARE(name##_u##trans##n) DECLARE(name##_u##trans##u)
#define DECLARE_REAL(l, T) DECLARE_BLOCKS(zqr_blas_r7v_##l##trsv, n) DECLARE_BLOCKS(zqr_blas_r7v_##l##trsv, t)
#define DECLARE_CONJUGATED(l, T) DECLARE_BLOCKS(zqr_blas_r7v_##l##trsv, c)
ZQR_SDCZ(DECLARE_REAL) ZQR_CZ(DECLARE_CONJUGATED)

namespace {

// A product must turn x into op(A)x. A solve gets op(A)x as its right-hand side and must give back
// the x it was made from, so no reference solver is needed. With n 0 the routine is still called,
// and only the surroundings of x are checked.
template <class T> void check(Routine* routine, bool solve, const Shape& shape)
{
    // One counter for each T, so the placements a shape meets depend on which tests ran before.
    static int shift = 0;
    for (int inc : {1, 1, 1, 2, -1, -3}) {
        // Passes through all 64 states before repeating and maps them to 0, 4, 8 or 12. From 0,
        // the states 3, 18, 29, 20 give shifts 0, 0, 12, 4.
        const auto step = [&] { return (shift = (shift * 5 + 3) % 64) / 4 % 4 * 4; };
        Triangular<T> a(shape, step());
        Strided<T> x(shape.n, inc, step());
        std::vector<T> given, product(shape.n);
        for (int i = 0; i < shape.n; i++) given.push_back(x[i]);
        std::vector<Wide> want;
        for (int i = 0; i < shape.n; i++) {
            Wide sum = 0;
            for (int j = 0; j < shape.n; j++) sum += wide(a(i, j)) * wide(given[j]);
            want.push_back(sum);
        }
        if (solve) {
            // The rounded product becomes the right-hand side before the saved x replaces it in
            // want. That rounding is an error the solve tolerance has to cover as well.
            for (int i = 0; i < shape.n; i++) x[i] = narrow<T>(want[i]), want[i] = wide(given[i]);
        }
        a.call(routine, x.data(), inc);
        bool right = x.surroundings_kept();
        // For order 22 the tolerance is 62 in a solve and 26 in a product.
        for (int i = 0; i < shape.n; i++) right &= near(x[i], want[i], (solve ? 40 : 4) + shape.n);
        ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << (solve ? "solve " : "product ") << shape.uplo
                           << shape.trans << shape.diag << " form " << shape.form << " n " << shape.n << " k "
                           << shape.k << " increment " << inc;
    }
}

template <class T> void check_all(Routine* routine, bool solve, Storage::Form form, std::initializer_list<int> sizes)
{
    for (char uplo : {'U', 'L'}) {
        for (char trans : {'N', 'T', 'C'}) {
            for (char diag : {'N', 'U'}) {
                for (int n : sizes) {
                    for (int k : {0, 1, 2, 5, n - 1, n + 2}) {
                        // Order 0 makes n - 1 negative, which is skipped. Full and packed storage
                        // run only with k 0; for order 1 that happens twice, as n - 1 is 0 too.
                        if (k >= 0 && (k == 0 || form == Storage::band))
                            check<T>(routine, solve, {form, uplo, trans, diag, n, k});
                    }
                }
            }
        }
    }
}

// Builds one product from separate calls, each writing its range [from, to) of x and reading the
// untouched copy y, whose elements are adjacent whatever inc is.
template <class T> void check_threads(Routine* routine, char uplo, char trans, int inc)
{
    const int n = 150;
    Triangular<T> a({Storage::full, uplo, trans, 'N', n}, 0);
    Strided<T> x(n, inc, 0);
    std::vector<T> y;
    for (int i = 0; i < n; i++) y.push_back(x[i]);
    const char diag = 'N';
    const int lda = a.storage.lda;
    for (const auto& [from, to] : {std::pair{40, 140}, {0, 0}, {0, 40}, {140, 150}}) {
        const bool first = (uplo == 'U') == (trans == 'N');  // needs what comes after it
        // For the range 40 to 140 the order is 110 if elements from 40 on are needed, and 140 if
        // those before 140 are. count is 100 either way.
        const int order = first ? n - from : to, count = to - from;
        // Starts at the diagonal element (40, 40) in the first case, otherwise at row 40 of a
        // lower matrix or, when transposed, column 40 of an upper one.
        const T* part = a.data() + (first ? from + from * lda : trans == 'N' ? from : from * lda);
        // With a negative increment the last element of the range has the lowest address. An empty
        // range gets null, which also avoids forming x[-1] for the range 0 to 0.
        T* own = count ? std::min(&x[from], &x[to - 1]) : nullptr;
        routine(&uplo, &trans, &diag, &order, part, &lda, own, &inc, &count, y.data() + (first ? from : 0));
    }
    for (int i = 0; i < n; i++) {
        Wide sum = 0;
        for (int j = 0; j < n; j++) sum += wide(a(i, j)) * wide(y[j]);
        ASSERT_TRUE(near(x[i], sum, n)) << "type of " << sizeof(T) << " bytes " << uplo << trans << ' ' << i;
    }
}

// Both are initializer lists whose arrays live as long as the names, so check_all can take them by
// value.
const auto small = {0, 1, 2, 3, 4, 5, 7, 8, 13, 22}, blocked = {1, 32, 33, 64, 70, 131};

} // namespace

#define TESTS(l, T, trsv)                                                                                  \
    TEST(Triangular, l##product)                                                                           \
    {                                                                                                      \
        check_all<T>(zqr_blas_r7v_x##l##trmv, false, Storage::full, blocked);                              \
        check_all<T>(zqr_blas_r7v_##l##trmv_in, false, Storage::full, small);                              \
        check_all<T>(zqr_blas_r7v_##l##tpmv, false, Storage::packed, small);                               \
        check_all<T>(zqr_blas_r7v_##l##tbmv, false, Storage::band, small);                                 \
    }                                                                                                      \
    TEST(Triangular, l##solve)                                                                             \
    {                                                                                                      \
        check_all<T>(zqr_blas_r7v_##trsv, true, Storage::full, small);                                     \
        check_all<T>(zqr_blas_r7v_##trsv, true, Storage::full, blocked);                                   \
        check_all<T>(zqr_blas_r7v_##l##tpsv, true, Storage::packed, small);                                \
        check_all<T>(zqr_blas_r7v_##l##tbsv, true, Storage::band, small);                                  \
    }
TESTS(s, float, strsv)
TESTS(d, double, xdtrsv)
TESTS(c, Cx<float>, ctrsv)
TESTS(z, Cx<double>, ztrsv)

// Diagonal blocks by their own names. They take x at its first element, a transposed upper one at its lowest address.
template <class T, Routine* block> void solve_block(const void* uplo, ...)
{
    // These reads must match the order and types of the arguments in Triangular::call for full
    // storage. diag is read only to step past it.
    va_list rest;
    va_start(rest, uplo);
    const char* trans = va_arg(rest, const char*);
    va_arg(rest, const char*);
    const int* n = va_arg(rest, const int*);
    const T* a = va_arg(rest, const T*);
    const int* lda = va_arg(rest, const int*);
    T* x = va_arg(rest, T*);
    const int* inc = va_arg(rest, const int*);
    va_end(rest);
    const bool from_lowest = *(const char*)uplo == 'U' && *trans != 'N';
    // With a negative increment the first element lies at the highest address: for n 4 and inc -3
    // it is x + 9.
    block(n, a, lda, *inc < 0 && !from_lowest ? x + (1 - *n) * *inc : x, inc);
}
// Lowercase letters pick the routine and capitals describe the matrix. The block never receives
// the flags, so a pair that disagrees would test it against the wrong triangle.
#define BLOCK(p, T, u, U, t, X, d, D)                                           \
    for (int n : {1, 4, 5, 10})                                                 \
        check<T>(solve_block<T, zqr_blas_r7v_##p##trsv_##u##t##d>, true, {Storage::full, U, X, D, n});
#define BLOCKS(p, T, t, X)                                              \
    BLOCK(p, T, l, 'L', t, X, n, 'N') BLOCK(p, T, l, 'L', t, X, u, 'U') \
    BLOCK(p, T, u, 'U', t, X, n, 'N') BLOCK(p, T, u, 'U', t, X, u, 'U')
#define REAL_BLOCKS(l, T) BLOCKS(l, T, n, 'N') BLOCKS(l, T, t, 'T')
#define CONJUGATED_BLOCKS(l, T) BLOCKS(l, T, c, 'C')
TEST(Triangular, blocks)
{
    ZQR_SDCZ(REAL_BLOCKS)
    ZQR_CZ(CONJUGATED_BLOCKS)
}

// Large enough for the vector routines.
#define BANDS(l, T)                                                                                        \
    TEST(Triangular, l##band)                                                                              \
    {                                                                                                      \
        check_all<T>(zqr_blas_r7v_##l##tbsv_vial1, true, Storage::band, small);                            \
        for (char uplo : {'U', 'L'}) {                                                                     \
            for (char trans : {'N', 'T', 'C'}) {                                                           \
                check<T>(zqr_blas_r7v_##l##tbmv, false, {Storage::band, uplo, trans, 'N', 510, 7});        \
                check<T>(zqr_blas_r7v_##l##tbsv, true, {Storage::band, uplo, trans, 'U', 510, 7});         \
            }                                                                                              \
        }                                                                                                  \
    }
// The order 510 solves use a unit diagonal, and Triangular scales the other elements by 4/510, so
// the solution stays well conditioned.
BANDS(c, Cx<float>)
BANDS(z, Cx<double>)

// Threads that each compute some elements, from a copy of the vector, give the whole product.
#define THREADS(l, T)                                                                                        \
    TEST(Triangular, l##threads)                                                                             \
    {                                                                                                      \
        for (char uplo : {'U', 'L'}) {                                                                     \
            for (char trans : {'N', 'T', 'C'}) {                                                           \
                for (int inc : {1, -2}) check_threads<T>(zqr_blas_r7v_x##l##trmv_in_thread, uplo, trans, inc); \
            }                                                                                              \
        }                                                                                                  \
    }
ZQR_SDCZ(THREADS)
