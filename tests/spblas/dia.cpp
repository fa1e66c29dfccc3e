// Every kernel for matrices stored by diagonals, on small integers: all sums are exact, in whatever order.
#include "dense.h"
#include <algorithm>
#include <cmath>
#include <type_traits>

namespace zqr::spblas {
namespace {

using Routine = void(const void*, ...);

const float nan = NAN;

// A matrix with `rows` rows, of which what lies outside it is not a number
template <class T> struct Matrix {
    // Each diagonal takes ld = rows + 2 places, indexed by row. The places past the last row stay
    // NaN, so a kernel that reads them spoils its result. The constructor sizes values from ld and
    // distances, so both must be declared before it.
    int rows, columns, ld;
    std::vector<int> distances;
    std::vector<T> values;

    Matrix(int rows, int columns, std::vector<int> stored)
        : rows(rows), columns(columns), ld(rows + 2), distances(std::move(stored)),
          values(distances.size() * ld, T(nan))
    {
        each([](int, int, T& value) { value = small_integer<T>(); });
    }
    template <class Use> void each(Use use)
    {
        for (size_t j = 0; j < distances.size(); j++) {
            for (int i = 0; i < rows; i++) {
                // Distances go up to the limits of int, so the sum needs 64 bits: row 1 plus
                // INT32_MAX would overflow. A distance listed twice is visited twice, and both
                // sets of values count.
                const int64_t column = (int64_t)i + distances[j];
                if (column >= 0 && column < columns) use(i, (int)column, values[j * ld + i]);
            }
        }
    }
};

// Calls use(row, column, value) for each element of op(A) that a stored one stands for.
template <class T, class Use> void use_element(Letters name, int i, int j, T a, Use use)
{
    const auto [base, layout, op, structure, triangle, diagonal] = name;
    const T given = op == 'c' ? conj(a) : a;
    const bool other = structure == 'a' && op == 't';
    if (structure == 'd' && i != j) return;
    // Drops elements of the triangle that does not count, though they hold ordinary numbers. With
    // triangle 'l', row 4 and column 1 pass, since both comparisons are true; row 1 and column 4
    // do not. A transposed antisymmetric matrix turns the choice round.
    if (triangle != '_' && i != j && (j < i) != (triangle == (other ? 'u' : 'l'))) return;
    // A stored diagonal counts only for 'n'. For 'u' add_product adds the ones itself; otherwise
    // the diagonal amounts to zero.
    if (structure != 'g' && i == j && diagonal != 'n') return;
    switch (structure) {
    case 'g': case 't': op == 'n' ? use(i, j, given) : use(j, i, given); break;
    case 'd': use(i, i, given); break;
    case 's': use(i, j, given); if (i != j) use(j, i, given); break;
    case 'h':
        if (i == j) use(i, i, a);
        else if (op == 'n') use(i, j, a), use(j, i, conj(a));
        else use(i, j, conj(a)), use(j, i, a);
        break;
    case 'a': op == 't' ? (use(j, i, a), use(i, j, -a)) : (use(i, j, given), use(j, i, -given)); break;
    }
}

// Computes y += alpha op(A) x one element at a time. It gives both the expected products and the
// right-hand sides for the solves.
template <class T> void add_product(Letters name, int m, Matrix<T>& a, T alpha, const T* x, T* y)
{
    if (name.diagonal == 'u')
        for (int i = 0; i < m; i++) y[i] += alpha * x[i];
    a.each([&](int i, int j, T value) {
        use_element(name, i, j, value, [&](int row, int column, T v) { y[row] += alpha * v * x[column]; });
    });
}

template <class T> void check_product(const Kernel& kernel, bool matrix, int m, int k, const std::vector<int>& stored)
{
    const Letters name = kernel.letters;
    // m counts the rows of the result and k those of the operand, whatever op is. A transposed
    // matrix is therefore stored as k by m: in the 6 x 11 case it has 11 rows and ld 13.
    const bool transposed = name.op != 'n' && (name.structure == 'g' || name.structure == 't');
    Matrix<T> a(transposed ? k : m, transposed ? m : k, stored);
    const int most = std::max(m, k), count = stored.size(), columns = matrix ? 7 : 1, ldb = most + 1, ldc = most + 3;
    // Columns count from 1: of seven, 2 to 6 are computed, and 1 and 7 must come back unchanged.
    const int first = matrix ? 2 : 1, last = matrix ? 6 : 1;
    const T alpha = small_integer<T>(), *values = a.values.data();
    const auto b = small_integers<T>(ldb * columns);
    auto c = small_integers<T>(ldc * columns), want = c;
    for (int j = first - 1; j < last; j++) add_product(name, m, a, alpha, &b[j * ldb], &want[j * ldc]);

    const auto call = (Routine*)kernel.call;
    if (matrix) {
        call(&first, &last, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), &ldb, nullptr, c.data(),
             &ldc);
        // A range from 6 to 2 is empty and must add nothing. want holds the product once, so a
        // second addition would fail the comparison.
        call(&last, &first, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), &ldb, nullptr, c.data(),
             &ldc);
    } else call(nullptr, nullptr, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), c.data());
    EXPECT_TRUE(c == want) << m << " x " << k;
}

template <class T> void check_products(const Kernel& kernel, bool matrix)
{
    // The first list is unsorted and repeats -2. For order 9, the distances 40, -9 and both limits
    // of int miss the matrix altogether, and 8 touches one element.
    const struct {
        int m, k;
        std::vector<int> distances;
    } cases[] = {
        {7, 7, {-2, 0, 3, -2, 1, 0}},
        {1, 1, {0}},
        {9, 9, {-1, 40, INT32_MIN, INT32_MAX, -9, 8, 1}},
        {6, 11, {3, -4, 0, 9}},
        {11, 6, {-7, 0, 3}},
        {5, 5, {}},
        {0, 0, {0}},
        {21000, 10200, {-11000, 1, 0, -1, 4000}},
        {10200, 10200, {-6000, 0, 1, -1}},
    };
    for (const auto& [m, k, distances] : cases) {
        // Tiles are the same for all types.
        if ((m == k || kernel.letters.structure == 'g') && (m < 1000 || std::is_same_v<T, double>))
            check_product<T>(kernel, matrix, m, k, distances);
    }
}
template <class T> void dia_mvout_par(const Kernel& kernel) { check_products<T>(kernel, false); }
template <class T> void dia_mmout_par(const Kernel& kernel) { check_products<T>(kernel, true); }

TEST(Dia, Products)
{
    run({ZQR_SPBLAS_ALL_DIA_PRODUCTS(KERNEL, mvout_par) ZQR_SPBLAS_ALL_DIA_PRODUCTS(KERNEL, mmout_par)});
}

template <class T> T pivot()
{
    const Real<T> r = 1 << rand() % 3;
    if constexpr (is_complex<T>) return rand() % 2 ? T(0, -r) : T(r);
    else return r;
}

// Unknowns are integers and pivots powers of two, some times i: solutions are exact too.
template <class T> void check_solve(const Kernel& kernel, bool matrix, int m, const std::vector<int>& stored)
{
    const Letters name = kernel.letters;
    Matrix<T> a(m, m, stored);
    // Puts pivots in place of the random main diagonal. Each list in check_solves holds distance
    // 0, so there is one to divide by; a unit triangle must ignore these pivots.
    a.each([&](int i, int j, T& value) { if (i == j) value = pivot<T>(); });
    const bool diagonal = name.structure == 'd';
    const int columns = matrix ? 9 : 1, ld = m + 2, first = matrix && !diagonal ? 2 : 1, last = matrix ? 8 : 1;
    const int count = stored.size();
    const auto x = small_integers<T>(ld * columns);
    auto b = x;
    for (int c = first - 1; c < last; c++) {
        // Only the first m rows of the solved columns become op(A) x. Padding and the other
        // columns keep the numbers of x, so b == x at the end also shows that they were left
        // alone.
        std::fill_n(&b[c * ld], m, T(0));
        add_product(name, m, a, T(1), &x[c * ld], &b[c * ld]);
    }

    const bool lower = name.triangle == 'l', unit = name.unit();
    const auto find = lower ? unit ? zqr_spblas_r7v_find_diag_par_lu : zqr_spblas_r7v_find_diag_par_ln
                            : unit ? zqr_spblas_r7v_find_diag_par_uu : zqr_spblas_r7v_find_diag_par_un;
    // Positions in the list, counted from 1: dfirst to dlast are the diagonals strictly inside the
    // triangle, tfirst to tlast include the main one. These are unbroken ranges because the lists
    // of check_solves ascend. For -4, -1, 0, 1, 3 the lower triangle has 1 to 2 and 1 to 3.
    int dfirst, dlast, tfirst, tlast, info;
    find(stored.data(), &count, &dfirst, &dlast, &tfirst, &tlast, &info);
    const auto call = [&](auto... places) {
        const auto call = (Routine*)kernel.call;
        const T* values = a.values.data();
        if (matrix)
            call(&first, &last, &m, values, &a.ld, stored.data(), nullptr, b.data(), &ld, &dfirst, &dlast, places...);
        else call(&m, values, &a.ld, stored.data(), b.data(), &dfirst, &dlast, places...);
    };
    // Diagonal kernels get the list and its length instead of positions. Of the triangles, only
    // those that divide need the place of the main diagonal: it comes last in a lower one, at
    // tlast, and first in an upper one, at tfirst.
    if (diagonal && matrix)
        ((Routine*)kernel.call)(&m, &last, a.values.data(), &a.ld, stored.data(), &count, b.data(), &ld);
    else if (diagonal) ((Routine*)kernel.call)(&m, a.values.data(), &a.ld, stored.data(), &count, b.data());
    else if (unit) call();
    else if (lower) call(&tfirst, &tlast);
    else call(&tfirst);
    EXPECT_TRUE(b == x) << "order " << m;
}

template <class T> void check_solves(const Kernel& kernel, bool matrix)
{
    const struct { int m; std::vector<int> distances; } cases[] = {
        {9, {-4, -1, 0, 1, 3}}, {10, {-7, -5, -3, 0, 2, 3}}, {1, {-1, 0, 1}}, {1, {0}}, {6, {0}}, {5, {-7, 0, 6}},
        {300, {-90, -1, 0, 1, 20}}, {400, {-150, -80, -70, 0, 65, 66, 399}}, {0, {-1, 0, 1}},
    };
    for (const auto& [m, distances] : cases) check_solve<T>(kernel, matrix, m, distances);
}
template <class T> void dia_svout_seq(const Kernel& kernel) { check_solves<T>(kernel, false); }
template <class T> void dia_smout_par(const Kernel& kernel) { check_solves<T>(kernel, true); }
template <class T> void dia_smout_seq(const Kernel& kernel) { check_solves<T>(kernel, true); }

TEST(Dia, Solves)
{
    run({ZQR_SPBLAS_ALL_DIA_SOLVES(KERNEL, svout_seq) ZQR_SPBLAS_ALL_DIA_SOLVES(KERNEL, smout_par)
         ZQR_SPBLAS_DIA_DIVISIONS(KERNEL, svout_seq) ZQR_SPBLAS_DIA_DIVISIONS(KERNEL, smout_seq)});
}

// Numbers that only the documented order of additions leaves over
TEST(Dia, Order)
{
    const int one = 1, two = 2, three = 3, n = 10000;
    const double alpha = 1, big = 0x1p60;
    {
        // The diagonal below the main one comes first where its column lies in an earlier tile.
        const int distances[] = {1, -1};
        std::vector<double> a(2 * n), x(n), y(n);
        // Just below 2^60 doubles are 128 apart, so 1 added to -2^60 is lost. With the -1 diagonal
        // first, -2^60 + 2^30 * 2^30 is 0 and the 1 survives; in the order of the list the result
        // would be 0.
        y[5000] = -big;
        a[5000] = x[5001] = 1;
        a[n + 5000] = x[4999] = sqrt(big);
        zqr_spblas_r7v_ddia1ng__f__mvout_par(nullptr, nullptr, &n, &n, &alpha, a.data(), &n, distances, &two, x.data(),
                                             y.data());
        EXPECT_EQ(y[5000], 1);
    }
    {
        // Row 2 gets 1 from row 1 and 2^60 from row 3, a matrix in this order, a vector in the other.
        const double a[] = {1, big, 0}, x[] = {1, 0, 1};
        double y[] = {0, -big, 0}, c[] = {0, -big, 0};
        zqr_spblas_r7v_ddia1nsunf__mvout_par(nullptr, nullptr, &three, &three, &alpha, a, &three, &one, &one, x, y);
        zqr_spblas_r7v_ddia1nsunf__mmout_par(&one, &one, &three, &three, &alpha, a, &three, &one, &one, x, &three,
                                             nullptr, c, &three);
        // The vector kernel adds 2^60 first, reaches 0 and keeps the 1. The matrix kernel adds the
        // 1 to -2^60, where it vanishes, and ends at 0.
        EXPECT_EQ(y[1], 1);
        EXPECT_EQ(c[1], 0);
    }
    {
        // Alpha multiplies the vector first if the matrix is diagonal.
        const double a = 0.1, x = 0.3;
        double y = 0, z = 0;
        const int zero = 0;
        // 0.1 is both alpha and the only element. The diagonal kernel computes (0.1 * 0.3) * 0.1,
        // the general one (0.1 * 0.1) * 0.3, which rounds one step higher.
        zqr_spblas_r7v_ddia1nd_nf__mvout_par(nullptr, nullptr, &one, &one, &a, &a, &one, &zero, &one, &x, &y);
        zqr_spblas_r7v_ddia1ng__f__mvout_par(nullptr, nullptr, &one, &one, &a, &a, &one, &zero, &one, &x, &z);
        EXPECT_EQ(y, 0.003);
        EXPECT_EQ(z, std::nextafter(0.003, 1));
    }
}

TEST(Dia, DivisionByTheDiagonal)
{
    const int m = 5, ld = 6, n = 2, distances[] = {0, -1, 0}, count = 3;
    // 1 / 2^-140 overflows a float, so multiplying by a reciprocal would turn 2^-140 / 2^-140 into
    // infinity instead of 1, and 0 / 2^-140 into NaN.
    const float tiny = 0x1p-140, huge = 0x1p127;
    // Distance 0 is listed twice and b is divided by both diagonals: 16 / 2 / 4 is 2. The NaNs at
    // distance -1 must have no effect.
    const float a[] = {2, tiny, huge, 0, 1, nan, nan, nan, nan, nan, nan, nan, 4, 1, 1, 1, 3, nan};
    float b[] = {16, tiny, huge, -1, 1, 7, 8, 0, 0, 1, 3, 7};
    const float want[] = {2, 1, 1, -INFINITY, 1 / 3.f, 7, 1, 0, 0, INFINITY, 1, 7};
    zqr_spblas_r7v_sdia1nd_nf__smout_seq(&m, &n, a, &ld, distances, &count, b, &ld);
    for (int i = 0; i < 12; i++) EXPECT_EQ(b[i], want[i]) << i;
}

// Columns that share their storage: every step is done once for each.
TEST(Dia, SolveWithoutLeadingDimension)
{
    const int m = 3, first = 1, last = 2, ldb = 0, distances[] = {-1, 0}, one = 1, two = 2;
    const double a[] = {nan, 1, 3, 2, 2, 4};
    // Solved one column after the other, b[1] would be 2 after the first and 0 after the second.
    // The 1 expected below needs each row finished for both columns before the next row uses it.
    double b[] = {8, 8, 28};
    zqr_spblas_r7v_ddia1ntlnf__smout_par(&first, &last, &m, a, &m, distances, nullptr, b, &ldb, &one, &one, nullptr,
                                         &two);
    EXPECT_EQ(b[0], 2);  // 8 / 2 / 2
    EXPECT_EQ(b[1], 1);  // (8 - 2 - 2) / 2 / 2
    EXPECT_EQ(b[2], 22 / 16.);
}

TEST(Dia, FindDiagonals)
{
    using Places = std::vector<int>;
    // Each result holds the range strictly inside the triangle, the range with the main diagonal,
    // and a status: -1 if distance 0 is missing and the triangle is not unit. Where nothing lies
    // above the main diagonal, un gives the count twice but uu an empty range: 2, 2 against 3, 2
    // for {-2, 0}.
    const struct { Places distances, ln, lu, un, uu; } cases[] = {
        {{-3, -1, 0, 2, 5}, {1, 2, 1, 3, 0}, {1, 2, 1, 3, 0}, {4, 5, 3, 5, 0}, {4, 5, 3, 5, 0}},
        {{0, 1, 4}, {1, 0, 1, 1, 0}, {1, 0, 1, 1, 0}, {2, 3, 1, 3, 0}, {2, 3, 1, 3, 0}},
        {{-2, 0}, {1, 1, 1, 2, 0}, {1, 1, 1, 2, 0}, {2, 2, 2, 2, 0}, {3, 2, 2, 2, 0}},
        {{-4, -1}, {1, 2, 1, 3, -1}, {1, 2, 1, 3, 0}, {2, 2, 3, 2, -1}, {3, 2, 3, 2, 0}},
        {{-1, 2}, {1, 1, 1, 2, -1}, {1, 1, 1, 2, 0}, {2, 2, 2, 2, -1}, {2, 2, 2, 2, 0}},
        {{}, {1, 0, 1, 1, -1}, {1, 0, 1, 1, 0}, {0, 0, 1, 0, -1}, {1, 0, 1, 0, 0}},
    };
    for (const auto& c : cases) {
        const auto find = [&](auto* locator) {
            const int n = c.distances.size();
            Places p(5);
            locator(c.distances.data(), &n, &p[0], &p[1], &p[2], &p[3], &p[4]);
            return p;
        };
        EXPECT_EQ(find(zqr_spblas_r7v_find_diag_par_ln), c.ln);
        EXPECT_EQ(find(zqr_spblas_r7v_find_diag_par_lu), c.lu);
        EXPECT_EQ(find(zqr_spblas_r7v_find_diag_par_un), c.un);
        EXPECT_EQ(find(zqr_spblas_r7v_find_diag_par_uu), c.uu);
    }
}

} // namespace
} // namespace zqr::spblas
