// Skyline products and solves on small integers, whose sums are exact
#include "dense.h"
#include <cmath>

namespace zqr::spblas {
namespace {

using Routine = void(const void*, ...);
struct Routines { Routine *triangle, *symmetric, *skew, *solve; };

template <class T> void check(const Routines& routines, int n, int base)
{
    // The lower triangle, in full and in lines
    std::vector<T> full(n * n), values;
    std::vector<int> pointers = {base};
    for (int i = 0; i < n; i++) {
        // Line i starts at a random column and always ends with its diagonal, so it has at least
        // one element. pointers holds the start of each line plus base, and one more for the end
        // of the last.
        for (int j = rand() % (i + 1); j <= i; j++) {
            const T t = i == j ? T(1 << rand() % 3) : small_integer<T>();
            full[i * n + j] = t;
            values.push_back(t);
        }
        pointers.push_back(base + values.size());
    }
    const int columns = 3, ldb = n + 1, ldc = n + 2;
    const T alpha = small_integer<T>();
    const auto b = small_integers<T>(ldb * columns), c = small_integers<T>(ldc * columns);

    // c + alpha A b, with A(i, j) = element(i, j)
    const auto with_product = [&](auto element) {
        auto want = c;
        for (int k = 0; k < columns; k++)
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++) want[k * ldc + i] += alpha * element(i, j) * b[k * ldb + j];
        return want;
    };
    const auto lower = [&](int i, int j) { return full[i * n + j]; };
    for (const int flags : {0, 1, 2, 3}) {
        const int form = flags & 1, other = flags / 2 * 5;
        // The stored lines are rows of the matrix when form and other are both zero or both set,
        // and columns otherwise. The 5 here and the 3 below check that any number but zero counts
        // as set.
        const bool by_rows = !form == !other;
        const auto element = [&](int i, int j) { return by_rows ? lower(i, j) : lower(j, i); };
        // Without the diagonal, a product takes it as zero but the solve takes it as ones,
        // although other numbers may be stored there.
        for (const int diagonal : {0, 3}) {
            auto y = c;
            routines.triangle(&form, nullptr, &n, &columns, &other, &diagonal, &alpha, values.data(), pointers.data(),
                              b.data(), &ldb, y.data(), &ldc);
            EXPECT_TRUE(y == with_product([&](int i, int j) { return i != j || diagonal ? element(i, j) : T(0); }));

            y = c;
            routines.symmetric(nullptr, &n, &columns, &diagonal, &alpha, values.data(), pointers.data(), b.data(), &ldb,
                               y.data(), &ldc);
            // Off the diagonal one of the two is zero, so the sum mirrors the triangle; on it the
            // sum would count the element twice.
            EXPECT_TRUE(y == with_product([&](int i, int j) {
                            return i != j ? lower(i, j) + lower(j, i) : diagonal ? lower(i, i) : T(0);
                        }));

            std::vector<T> x(n);
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++) x[i] += (i != j || diagonal ? element(i, j) : T(1)) * b[j];
            routines.solve(&form, nullptr, &other, &diagonal, &n, values.data(), pointers.data(), x.data());
            for (int i = 0; i < n; i++) EXPECT_EQ(x[i], b[i]);
        }
        auto y = c;
        routines.skew(&form, nullptr, &n, &columns, &other, &alpha, values.data(), pointers.data(), b.data(), &ldb,
                      y.data(), &ldc);
        // The diagonal cancels, so it needs no flag. Taking lines as columns only turns the sign.
        EXPECT_TRUE(y == with_product([&](int i, int j) { return element(i, j) - element(j, i); }));
    }
}

// The routines must stand in the order of the fields of Routines: their types are alike, so the
// compiler would accept a swap. The base is n % 2: 0 for sizes 0 and 2, 1 for sizes 1 and 9.
#define CHECK(l, T)                                                                                                    \
    for (const int n : {0, 1, 2, 9})                                                                                   \
        check<T>({(Routine*)zqr_spblas_r7v_##l##skymmgk, (Routine*)zqr_spblas_r7v_##l##skymmsk,                        \
                  (Routine*)zqr_spblas_r7v_##l##skymmkk, (Routine*)zqr_spblas_r7v_##l##skysvk},                        \
                 n, n % 2);
TEST(Skyline, ProductsAndSolves) { ZQR_SDCZ(CHECK) }

TEST(Skyline, ZeroDivisor)
{
    const int set = 1, n = 2, pointers[] = {1, 2, 4};
    const double values[] = {0, 1, 1};
    double x[] = {-1, 1};
    // -1 / 0 is minus infinity, and (1 - 1 * -infinity) / 1 carries it on with the sign turned.
    zqr_spblas_r7v_dskysvk(&set, nullptr, &set, &set, &n, values, pointers, x);
    EXPECT_EQ(x[0], -INFINITY);
    EXPECT_EQ(x[1], INFINITY);
}

// A line without elements has a diagonal of zero. What stands before it is not its own.
TEST(Skyline, EmptyLine)
{
    const int set = 1, n = 2, pointers[] = {1, 1, 2};
    const double values[] = {2, 4};
    double x[] = {1, 8};
    // Pointers 1 and 1 leave the first line empty. Dividing by the element before its end, the 2,
    // would give 0.5 instead of infinity. The second line is its diagonal alone: 8 / 4.
    zqr_spblas_r7v_dskysvk(&set, nullptr, &set, &set, &n, &values[1], pointers, x);
    EXPECT_EQ(x[0], INFINITY);
    EXPECT_EQ(x[1], 2);
}

} // namespace
} // namespace zqr::spblas
