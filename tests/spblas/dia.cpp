// Every kernel for matrices stored by diagonals, on small integers: all sums are exact, in whatever order.
#include "spblas/common/letters.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <type_traits>
#include <vector>

namespace zqr {
namespace {

using Kernel = void(const void*, ...);
using Name = spblas::Letters;

const float nan = NAN;
template <class T> T number()
{
    const auto digit = [] { return Real<T>(rand() % 9 - 4); };
    if constexpr (is_complex<T>) {
        const auto re = digit();
        return {re, digit()};
    } else return digit();
}
template <class T> std::vector<T> numbers(size_t n)
{
    std::vector<T> v(n);
    for (auto& x : v) x = number<T>();
    return v;
}

// A matrix with `rows` rows, of which what lies outside it is not a number
template <class T> struct Matrix {
    int rows, columns, ld;
    std::vector<int> distances;
    std::vector<T> values;

    Matrix(int rows, int columns, std::vector<int> stored)
        : rows(rows), columns(columns), ld(rows + 2), distances(std::move(stored)), values(distances.size() * ld, T(nan))
    {
        each([](int, int, T& value) { value = number<T>(); });
    }
    template <class Use> void each(Use use)
    {
        for (size_t j = 0; j < distances.size(); j++) {
            for (int i = 0; i < rows; i++) {
                const int64_t column = (int64_t)i + distances[j];
                if (column >= 0 && column < columns) use(i, (int)column, values[j * ld + i]);
            }
        }
    }
};

// Calls use(row, column, value) for each element of op(A) that a stored one stands for.
template <class T, class Use> void use_element(Name name, int i, int j, T a, Use use)
{
    const auto [base, layout, op, structure, triangle, diagonal] = name;
    const T given = op == 'c' ? conj(a) : a;
    const bool other = structure == 'a' && op == 't';
    if (structure == 'd' && i != j) return;
    if (triangle != '_' && i != j && (j < i) != (triangle == (other ? 'u' : 'l'))) return;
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

template <class T> void add_product(Name name, int m, Matrix<T>& a, T alpha, const T* x, T* y)
{
    if (name.diagonal == 'u')
        for (int i = 0; i < m; i++) y[i] += alpha * x[i];
    a.each([&](int i, int j, T value) {
        use_element(name, i, j, value, [&](int row, int column, T v) { y[row] += alpha * v * x[column]; });
    });
}

template <class T> std::string describe(Name name, bool matrix)
{
    return std::string(&name.op, 4) + (matrix ? " matrix" : " vector") + " of " + std::to_string(sizeof(T)) + " bytes";
}

template <class T> void check_product(Kernel* kernel, bool matrix, Name name, int m, int k, const std::vector<int>& stored)
{
    SCOPED_TRACE(describe<T>(name, matrix) + ", " + std::to_string(m) + " x " + std::to_string(k));
    const bool transposed = name.op != 'n' && (name.structure == 'g' || name.structure == 't');
    Matrix<T> a(transposed ? k : m, transposed ? m : k, stored);
    const int most = std::max(m, k), count = stored.size(), columns = matrix ? 6 : 1, ldb = most + 1, ldc = most + 3;
    const int first = matrix ? 2 : 1, last = matrix ? 5 : 1;
    const T alpha = number<T>();
    const auto b = numbers<T>(ldb * columns);
    auto c = numbers<T>(ldc * columns), want = c;
    for (int j = first - 1; j < last; j++) add_product(name, m, a, alpha, &b[j * ldb], &want[j * ldc]);

    const T* values = a.values.data();
    if (matrix) {
        kernel(&first, &last, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), &ldb, nullptr, c.data(), &ldc);
        kernel(&last, &first, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), &ldb, nullptr, c.data(), &ldc);
    } else kernel(nullptr, nullptr, &m, &k, &alpha, values, &a.ld, stored.data(), &count, b.data(), c.data());
    EXPECT_TRUE(c == want);
}

template <class T> T pivot()
{
    const Real<T> r = 1 << rand() % 3;
    if constexpr (is_complex<T>) return rand() % 2 ? T(0, -r) : T(r);
    else return r;
}

// Unknowns are integers and pivots powers of two, some times i: solutions are exact too.
template <class T> void check_solve(Kernel* kernel, bool matrix, Name name, int m, const std::vector<int>& stored)
{
    SCOPED_TRACE(describe<T>(name, matrix) + ", order " + std::to_string(m));
    Matrix<T> a(m, m, stored);
    a.each([&](int i, int j, T& value) { if (i == j) value = pivot<T>(); });
    const int columns = matrix ? 9 : 1, ld = m + 2, first = matrix ? 2 : 1, last = matrix ? 8 : 1, count = stored.size();
    const auto x = numbers<T>(ld * columns);
    auto b = x;
    for (int c = first - 1; c < last; c++) {
        std::fill_n(&b[c * ld], m, T(0));
        add_product(name, m, a, T(1), &x[c * ld], &b[c * ld]);
    }

    const bool lower = name.triangle == 'l', unit = name.unit();
    int dfirst, dlast, tfirst, tlast, info;
    const auto find = lower ? unit ? zqr_spblas_r7v_find_diag_par_lu : zqr_spblas_r7v_find_diag_par_ln
                            : unit ? zqr_spblas_r7v_find_diag_par_uu : zqr_spblas_r7v_find_diag_par_un;
    find(stored.data(), &count, &dfirst, &dlast, &tfirst, &tlast, &info);
    const auto call = [&](auto... places) {
        const T* values = a.values.data();
        if (matrix) kernel(&first, &last, &m, values, &a.ld, stored.data(), nullptr, b.data(), &ld, &dfirst, &dlast, places...);
        else kernel(&m, values, &a.ld, stored.data(), b.data(), &dfirst, &dlast, places...);
    };
    if (unit) call();
    else if (lower) call(&tfirst, &tlast);
    else call(&tfirst);
    EXPECT_TRUE(b == x);
}

// check(number, kernel, its letters) for each name of a list
#define CHECK(t, form, task, base, layout, op, structure, triangle, diagonal)                               \
    check(spblas::Number_##t(), (Kernel*)ZQR_SPBLAS_NAME(t, form, task, base, layout, op, structure, triangle, diagonal), \
          Name{#base[0], #layout[0], #op[0], #structure[0], #triangle[0], #diagonal[0]});

TEST(Dia, Products)
{
    const struct { int m, k; std::vector<int> distances; } cases[] = {
        {7, 7, {-2, 0, 3, -2, 1, 0}}, {1, 1, {0}}, {9, 9, {-1, 40, INT32_MIN, INT32_MAX, -9, 8, 1}}, {6, 11, {3, -4, 0, 9}},
        {11, 6, {-7, 0, 3}}, {5, 5, {}}, {0, 0, {0}}, {21000, 10200, {-11000, 1, 0, -1, 4000}}, {10200, 10200, {-6000, 0, 1, -1}},
    };
    bool matrix = false;
    const auto check = [&]<class T>(T, Kernel* kernel, Name name) {
        for (const auto& [m, k, distances] : cases) {
            // Tiles are the same for all types.
            if ((m == k || name.structure == 'g') && (m < 1000 || std::is_same_v<T, double>)) check_product<T>(kernel, matrix, name, m, k, distances);
        }
    };
    ZQR_SPBLAS_ALL_DIA_PRODUCTS(CHECK, mvout_par)
    matrix = true;
    ZQR_SPBLAS_ALL_DIA_PRODUCTS(CHECK, mmout_par)
}

TEST(Dia, Solves)
{
    const struct { int m; std::vector<int> distances; } cases[] = {
        {9, {-4, -1, 0, 1, 3}}, {10, {-7, -5, -3, 0, 2, 3}}, {1, {-1, 0, 1}}, {1, {0}}, {6, {0}}, {5, {-7, 0, 6}}, {300, {-90, -1, 0, 1, 20}},
        {400, {-150, -80, -70, 0, 65, 66, 399}}, {0, {-1, 0, 1}},
    };
    bool matrix = false;
    const auto check = [&]<class T>(T, Kernel* kernel, Name name) {
        for (const auto& [m, distances] : cases) check_solve<T>(kernel, matrix, name, m, distances);
    };
    ZQR_SPBLAS_ALL_DIA_SOLVES(CHECK, svout_seq)
    matrix = true;
    ZQR_SPBLAS_ALL_DIA_SOLVES(CHECK, smout_par)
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
        y[5000] = -big;
        a[5000] = x[5001] = 1;
        a[n + 5000] = x[4999] = sqrt(big);
        zqr_spblas_r7v_ddia1ng__f__mvout_par(nullptr, nullptr, &n, &n, &alpha, a.data(), &n, distances, &two, x.data(), y.data());
        EXPECT_EQ(y[5000], 1);
    }
    {
        // Row 2 gets 1 from row 1 and 2^60 from row 3, a matrix in this order, a vector in the other.
        const double a[] = {1, big, 0}, x[] = {1, 0, 1};
        double y[] = {0, -big, 0}, c[] = {0, -big, 0};
        zqr_spblas_r7v_ddia1nsunf__mvout_par(nullptr, nullptr, &three, &three, &alpha, a, &three, &one, &one, x, y);
        zqr_spblas_r7v_ddia1nsunf__mmout_par(&one, &one, &three, &three, &alpha, a, &three, &one, &one, x, &three, nullptr, c, &three);
        EXPECT_EQ(y[1], 1);
        EXPECT_EQ(c[1], 0);
    }
    {
        // Alpha multiplies the vector first if the matrix is diagonal.
        const double a = 0.1, x = 0.3;
        double y = 0, z = 0;
        const int zero = 0;
        zqr_spblas_r7v_ddia1nd_nf__mvout_par(nullptr, nullptr, &one, &one, &a, &a, &one, &zero, &one, &x, &y);
        zqr_spblas_r7v_ddia1ng__f__mvout_par(nullptr, nullptr, &one, &one, &a, &a, &one, &zero, &one, &x, &z);
        EXPECT_EQ(y, 0.003);
        EXPECT_EQ(z, std::nextafter(0.003, 1));
    }
}

TEST(Dia, DivisionByTheDiagonal)
{
    const int m = 5, ld = 6, n = 2, distances[] = {0, -1, 0}, count = 3;
    const float tiny = 0x1p-140, huge = 0x1p127;
    const float a[] = {2, tiny, huge, 0, 1, nan, nan, nan, nan, nan, nan, nan, 4, 1, 1, 1, 3, nan};
    float b[] = {16, tiny, huge, -1, 1, 7, 8, 0, 0, 1, 3, 7};
    const float want[] = {2, 1, 1, -INFINITY, 1 / 3.f, 7, 1, 0, 0, INFINITY, 1, 7};
    zqr_spblas_r7v_sdia1nd_nf__smout_seq(&m, &n, a, &ld, distances, &count, b, &ld);
    for (int i = 0; i < 12; i++) EXPECT_EQ(b[i], want[i]) << i;

    const int one = 1, zero = 0;
    const Cx<double> i(0, 1);
    Cx<double> y = 1;
    zqr_spblas_r7v_zdia1nd_nf__svout_seq(&one, &i, &one, &zero, &one, &y);
    EXPECT_EQ(y, Cx<double>(0, -1));
    y = 1;
    zqr_spblas_r7v_zdia1cd_nf__svout_seq(&one, &i, &one, &zero, &one, &y);
    EXPECT_EQ(y, i);
}

// Columns that share their storage: every step is done once for each.
TEST(Dia, SolveWithoutLeadingDimension)
{
    const int m = 3, first = 1, last = 2, ldb = 0, distances[] = {-1, 0}, one = 1, two = 2;
    const double a[] = {nan, 1, 3, 2, 2, 4};
    double b[] = {8, 8, 28};
    zqr_spblas_r7v_ddia1ntlnf__smout_par(&first, &last, &m, a, &m, distances, nullptr, b, &ldb, &one, &one, nullptr, &two);
    EXPECT_EQ(b[0], 2);  // 8 / 2 / 2
    EXPECT_EQ(b[1], 1);  // (8 - 2 - 2) / 2 / 2
    EXPECT_EQ(b[2], 22 / 16.);
}

TEST(Dia, FindDiagonals)
{
    using Places = std::vector<int>;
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
} // namespace zqr
