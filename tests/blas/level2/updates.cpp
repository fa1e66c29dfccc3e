// Every rank-1 and rank-2 update, compared with a plain loop in wide numbers.
#include "operands.h"

// Runs rank-1 and rank-2 update kernels on generated operands and compares the matrices with a
// plain loop. check() builds the operands, copies the matrix, lets a lambda call the routine and
// then goes through the elements; check_ger() and check_triangles() supply it with sizes, storage
// forms and routines. The tests further down call the kernels themselves, for bit equality between
// whole and piecewise updates, for infinities in columns that take no part, and for products that
// leave the range of a float.
KERNEL(xsger) KERNEL(xdger) KERNEL(xcgeru) KERNEL(xcgerc) KERNEL(xzgeru) KERNEL(xzgerc) KERNEL(sgerin)
KERNEL(xssyr) KERNEL(xdsyr) KERNEL(cher) KERNEL(zher) KERNEL(sspr) KERNEL(dspr) KERNEL(chpr) KERNEL(zhpr)
KERNEL(xssyr2) KERNEL(xdsyr2) KERNEL(cher2) KERNEL(zher2)
KERNEL(sspr2) KERNEL(dspr2) KERNEL(chpr2) KERNEL(zhpr2)
KERNEL(xssyr_in_thread) KERNEL(xdsyr_in_thread) KERNEL(xssyr2_in_thread) KERNEL(xdsyr2_in_thread)

namespace {

// Calls call(a, x, y, alpha) for increments and addresses of all kinds. An update of a triangle of rank 1 uses x for
// both sides, one of rank 2 adds the mirrored term.
template <class T, class Call> void check(const Storage& storage, bool rank_two, bool conjugate, Call call)
{
    // Increments of 1 come four times because address() moves on by three per round: a, x and y
    // start at 4, 8, 12, then 0, 4, 8, then 12, 0, 4, then 8, 12, 0. So each operand meets all
    // four offsets.
    const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 2}, {3, 1}, {-1, 1}, {-2, -3}, {0, 0}};
    // A blank uplo marks a full rectangle. In a rank-1 update of a triangle y is still built, but
    // neither the lambda nor the expected value uses it.
    const bool triangle = storage.uplo != ' ', one_vector = triangle && !rank_two;
    int shift = 0;
    const auto address = [&] { return ++shift % 4 * 4; };
    for (const auto& [incx, incy] : increments) {
        Matrix<T> a(storage, address());
        Strided<T> x(storage.m, incx, address()), y(storage.n, incy, address());
        // Columns without part in the update.
        for (int j : {1, 4}) {
            // Small sizes may lack columns 1 and 4. An increment of 0 is left out, since a stride
            // of 0 puts all indexes on one element and a single zero would empty the vector.
            if (j < x.n && incx) x[j] = 0;
            if (j < y.n && incy) y[j] = 0;
        }
        // A Hermitian update of rank 1 takes a real alpha. With the imaginary part dropped, the
        // general formula below stays right for it.
        const T alpha = one_vector ? narrow<T>(wide(number<T>()).re) : number<T>();
        // The routine overwrites the matrix, so the expected values have to come from this copy.
        const std::vector<T> before = a.copy();
        call(a, x, y, alpha);

        bool right = a.surroundings_kept();
        const std::vector<T> after = a.copy();
        std::vector<bool> stored(before.size());
        // The second factor is conjugated for Hermitian and gerc updates. Triangles of real
        // numbers ask for it too, where it changes nothing.
        const auto h = [&](T t) { return conjugate ? conj(wide(t)) : wide(t); };
        for (int j = 0; j < a.n; j++) {
            for (int i = 0; i < a.m; i++) {
                // A negative place means that the storage form has no room for (i, j), as in the
                // other half of a packed triangle.
                const int place = a.place(i, j);
                if (place < 0) continue;
                Wide want = wide(before[place]) + wide(alpha) * wide(x[i]) * h(one_vector ? x[j] : y[j]);
                // The mirrored term takes the conjugate of alpha as well, which keeps the matrix
                // Hermitian.
                if (rank_two) want += h(alpha) * wide(y[i]) * h(x[j]);
                // The diagonal of a Hermitian matrix is real, so an imaginary part that was there
                // before has to go, too.
                if (i == j && triangle) want.im = 0;
                right &= near(after[place], want, 4);
                stored[place] = true;
            }
        }
        // Elements outside the update must keep their bits. memcmp sees this even for a NaN, which
        // is unequal to itself under ==.
        for (size_t k = 0; k < before.size(); k++) right &= stored[k] || !memcmp(&before[k], &after[k], sizeof(T));
        // A failed assertion leaves check() at once, so the remaining increments of this size are
        // skipped while the callers go on with the next one.
        ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << a.m << " x " << a.n << ' ' << a.uplo << " form "
                           << a.form << " increments " << incx << ' ' << incy;
    }
}

template <class T> void check_ger(Routine ger, bool conjugate)
{
    // The leading dimension m + 1 leaves a spare element below each column, where a kernel that
    // runs one row too far would write.
    for (const auto& [m, n] : {std::pair{1, 1}, {2, 3}, {11, 4}, {7, 5}, {9, 12}, {4100, 6}}) {
        check<T>({Storage::full, ' ', m, n, 0, 0, m + 1}, false, conjugate, [&](auto& a, auto& x, auto& y, T alpha) {
            ger(&a.m, &a.n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data(), &a.lda);
        });
    }
}
TEST(Updates, Ger)
{
    check_ger<float>(zqr_blas_r7v_xsger, false);
    check_ger<double>(zqr_blas_r7v_xdger, false);
    check_ger<Cx<float>>(zqr_blas_r7v_xcgeru, false);
    check_ger<Cx<float>>(zqr_blas_r7v_xcgerc, true);
    check_ger<Cx<double>>(zqr_blas_r7v_xzgeru, false);
    check_ger<Cx<double>>(zqr_blas_r7v_xzgerc, true);
}

template <class T> void check_triangles(Routine syr, Routine syr2, Routine spr, Routine spr2)
{
    for (int n : {1, 2, 3, 4, 5, 8, 13}) {
        for (char uplo : {'U', 'L'}) {
            // The full form has a spare row as well. The packed form passes 0, because spr and
            // spr2 take no leading dimension.
            const Storage full = {Storage::full, uplo, n, n, 0, 0, n + 1};
            const Storage packed = {Storage::packed, uplo, n, n, 0, 0, 0};
            check<T>(full, false, true, [&](auto& a, auto& x, auto&, T alpha) {
                syr(&uplo, &n, &alpha, x.data(), &x.inc, a.data(), &a.lda);
            });
            check<T>(full, true, true, [&](auto& a, auto& x, auto& y, T alpha) {
                syr2(&uplo, &n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data(), &a.lda);
            });
            check<T>(packed, false, true, [&](auto& a, auto& x, auto&, T alpha) {
                spr(&uplo, &n, &alpha, x.data(), &x.inc, a.data());
            });
            check<T>(packed, true, true, [&](auto& a, auto& x, auto& y, T alpha) {
                spr2(&uplo, &n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data());
            });
        }
    }
}
TEST(Updates, Triangles)
{
    check_triangles<float>(zqr_blas_r7v_xssyr, zqr_blas_r7v_xssyr2, zqr_blas_r7v_sspr, zqr_blas_r7v_sspr2);
    check_triangles<double>(zqr_blas_r7v_xdsyr, zqr_blas_r7v_xdsyr2, zqr_blas_r7v_dspr, zqr_blas_r7v_dspr2);
    check_triangles<Cx<float>>(zqr_blas_r7v_cher, zqr_blas_r7v_cher2, zqr_blas_r7v_chpr, zqr_blas_r7v_chpr2);
    check_triangles<Cx<double>>(zqr_blas_r7v_zher, zqr_blas_r7v_zher2, zqr_blas_r7v_zhpr, zqr_blas_r7v_zhpr2);
}

// Pieces of a triangle that start at odd columns give the same bits as the whole.
template <class T> void check_pieces(Routine syr, Routine syr_piece, Routine syr2, Routine syr2_piece)
{
    const int n = 13, lda = 14, one = 1;
    const T alpha = T(0.7);
    for (const char* uplo : {"U", "L"}) {
        const Storage storage = {Storage::full, *uplo, n, n, 0, 0, lda};
        Matrix<T> a(storage, 0), b(storage, 4);
        // Both matrices must start from the same bits, spare row and unused triangle included,
        // since the final memcmp covers all lda * n numbers.
        memcpy(b.data(), a.data(), lda * n * sizeof(T));
        Strided<T> x(n, 1, 0), y(n, 1, 8);
        syr(uplo, &n, &alpha, x.data(), &one, a.data(), &lda);
        syr2(uplo, &n, &alpha, x.data(), &one, y.data(), &one, a.data(), &lda);
        // The ranges cover the 13 columns once and without overlap; a column updated twice or left
        // out would show in the comparison.
        for (const auto& [from, to] : {std::pair{0, 4}, {4, 6}, {6, 13}}) {
            const bool upper = *uplo == 'U';
            // A piece is a small triangle plus a rectangle of `outside` rows, above it for U and
            // below it for L. For columns 4 and 5, U starts at row 0 with 4 rows outside, while L
            // starts at row 4 with 13 - 6 = 7 rows outside.
            const int columns = to - from, outside = upper ? from : n - to, skip = upper ? 0 : from;
            T *const piece = b.data() + skip + from * lda, *const xs = x.data() + skip, *const ys = y.data() + skip;
            // Rank 1 comes before rank 2 as in the whole update, because the order of additions
            // decides the rounding of each element.
            syr_piece(uplo, &columns, &alpha, xs, &one, piece, &lda, &outside);
            syr2_piece(uplo, &columns, &alpha, xs, &one, ys, &one, piece, &lda, &outside);
        }
        EXPECT_EQ(memcmp(a.data(), b.data(), lda * n * sizeof(T)), 0) << uplo;
    }
}
// Increments change nothing in updates of rank 1, however long the columns are.
template <class T> void check_long_piece(Routine syr_piece)
{
    const int n = 3, outside = 4200, rows = n + outside, one = 1, two = 2;
    const T alpha = T(0.7);
    for (const char* uplo : {"U", "L"}) {
        std::vector<T> x(rows), apart(2 * rows), a(rows * n), b(rows * n);
        // The gaps in `apart` stay 0, so a kernel that ignored the increment would read different
        // numbers.
        for (int i = 0; i < rows; i++) x[i] = apart[2 * i] = number<T>();
        syr_piece(uplo, &n, &alpha, x.data(), &one, a.data(), &rows, &outside);
        syr_piece(uplo, &n, &alpha, apart.data(), &two, b.data(), &rows, &outside);
        // Row 4200 of the first column belongs to the piece for both letters. Without this test
        // two kernels that do nothing would pass with equal zeros.
        EXPECT_TRUE(a == b && a[outside] != 0) << uplo;
    }
}
TEST(Updates, Pieces)
{
    check_pieces<float>(zqr_blas_r7v_xssyr, zqr_blas_r7v_xssyr_in_thread, zqr_blas_r7v_xssyr2,
        zqr_blas_r7v_xssyr2_in_thread);
    check_pieces<double>(zqr_blas_r7v_xdsyr, zqr_blas_r7v_xdsyr_in_thread, zqr_blas_r7v_xdsyr2,
        zqr_blas_r7v_xdsyr2_in_thread);
    check_long_piece<float>(zqr_blas_r7v_xssyr_in_thread);
    check_long_piece<double>(zqr_blas_r7v_xdsyr_in_thread);
}

TEST(Updates, ColumnsWithoutPartStayAsTheyAre)
{
    const int n = 3, one = 1;
    const Cx<double> alpha = 1;
    const double inf = INFINITY;
    // Column 1 has the factor 0 and row 2 the infinity, so computing a[5] would give 0 times
    // infinity, a NaN. The diagonal element a[4] still loses its imaginary part.
    Cx<double> x[3] = {{1, 0}, {0, 0}, {inf, 0}}, a[9] = {};
    a[4] = {5, 7};
    zqr_blas_r7v_zher("L", &n, &alpha, x, &one, a, &n);
    EXPECT_TRUE(a[4] == Cx<double>(5, 0) && a[5] == 0);
    a[4] = {5, 7};
    const Cx<double> none = 0;
    // With alpha 0 the routine returns before it touches the diagonal, so the 7 survives.
    zqr_blas_r7v_zher2("U", &n, &none, x, &one, x, &one, a, &n);
    EXPECT_EQ(a[4].im, 7);

    // A factor of -0.0 counts as zero too: b[3] heads column 1, and adding infinity times -0.0
    // would turn its 4 into a NaN.
    double r[3] = {inf, NAN, 1}, zeros[3] = {0, -0.0, 0}, b[9] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, t = 1;
    zqr_blas_r7v_xdger(&n, &n, &t, r, &one, zeros, &one, b, &n);
    EXPECT_EQ(b[3], 4);
    // Negative sizes must end the call without an update; r[0] is infinite, so a write to b[0]
    // would be visible.
    const int negative = -2;
    zqr_blas_r7v_xdger(&n, &negative, &t, r, &one, r, &one, b, &n);
    zqr_blas_r7v_xdsyr("U", &negative, &t, r, &one, b, &n);
    EXPECT_EQ(b[0], 1);
}

// A factor of a column may vanish although neither of its own factors is 0.
template <class T> void check_vanishing_factor(Routine ger, bool strided_adds_it)
{
    // The square of the smallest normal number underflows to 0, although alpha and y are both
    // nonzero.
    const T tiny = std::numeric_limits<Real<T>>::min(), x[4] = {T(INFINITY), 0, 1, 0};
    const int m = 2, one = 1;
    for (int n : {1, 6}) {
        for (int inc : {1, 2}) {
            std::vector<T> y(n, tiny), a(m * n, T(7));
            ger(&m, &n, &tiny, x, &inc, y.data(), &one, a.data(), &m);
            // If the column is computed all the same, infinity times 0 makes a[0] a NaN, which is
            // unequal to 7. That is the expected outcome just for strided x in the complex
            // routines.
            EXPECT_EQ(a[0] == 7, inc == 1 || !strided_adds_it);
        }
    }
}
TEST(Updates, VanishingFactorsOfGer)
{
    check_vanishing_factor<float>(zqr_blas_r7v_xsger, false);
    check_vanishing_factor<double>(zqr_blas_r7v_xdger, false);
    check_vanishing_factor<Cx<float>>(zqr_blas_r7v_xcgeru, true);
    check_vanishing_factor<Cx<double>>(zqr_blas_r7v_xzgerc, true);
}

// Twice x times y leaves the range on its way to a result that fits.
TEST(Updates, LastDiagonalElementDoesNotOverflow)
{
    const int n = 1;
    // x * x would be 1e40, beyond a float, and tiny * tiny would be 1e-60, which becomes 0.
    // Multiplying by alpha first gives 1 * 1e20, doubled 2e20, and 1e-10 * 1e-30, doubled 2e-40, a
    // subnormal number.
    const float x = 1e20f, tiny = 1e-30f, alpha = 1e-20f, large = 1e20f;
    float a = 0, b = 0;
    zqr_blas_r7v_xssyr2("L", &n, &alpha, &x, &n, &x, &n, &a, &n);
    EXPECT_FLOAT_EQ(a, 2e20f);
    zqr_blas_r7v_xssyr2("L", &n, &large, &tiny, &n, &tiny, &n, &b, &n);
    EXPECT_FLOAT_EQ(b, 2e-40f);
}

TEST(Updates, GerinRoundsOnce)
{
    const int n = 3, two = 2, back = -1;
    const float alpha = 1 + 0x1p-23f;
    // The nines lie in the gaps of x. As y runs backwards, y[2] belongs to x[0] and y[0] to x[4],
    // the 3.
    float x[5] = {1 + 0x1p-23f, 9, 2, 9, 3}, y[3] = {-1, -1, -1};
    zqr_blas_r7v_sgerin(&n, &alpha, x, &two, y, &back);
    EXPECT_EQ(y[2], 0x1p-22f + 0x1p-46f);
    EXPECT_EQ(y[0], float(3.0 * alpha - 1));
}
} // namespace
