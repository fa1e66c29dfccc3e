/*
 * Checks the kernels that multiply by sliced sparse triangles or solve with them, and those that
 * solve single rows. `Problem` makes a dense matrix with a known x and the products of its
 * triangles with x, and `Cut` turns one triangle into the arrays that the sliced kernels take.
 * `each_problem` runs a check over many sizes; products and solves split the slices into two
 * calls, so the second has to fit what the first one left. Forward solves go up through the slices
 * and backward solves down, because each reads unknowns found before. Results are compared
 * exactly, without a tolerance.
 */
#include "../memory.h"
#include "handles.h"
#include "sparse/exec/kernels.h"
#include <cmath>

using namespace zqr;
using namespace zqr::sparse;

namespace zqr::sparse {
// The asm labels tie these overloads to exported names with the letter `l`, so the type of the
// arguments picks the kernel. The names say nothing about parameters: a declaration with a wrong
// list still links and goes wrong only at run time.
#define OVERLOADS(l, T)                                                                                                \
    int solve_lower(int, int, T, const T*, const int*, const int*, const int*, const int*, const T*, T*,               \
                    int) asm("zqr_sparse_" #l "_csr_ntl_sv_ker_i4_r7v");                                               \
    int solve_upper(int, int, T, const T*, const int*, const int*, const int*, const int*, const T*, T*,               \
                    int) asm("zqr_sparse_" #l "_csr_ntu_sv_ker_i4_r7v");                                               \
    int solve_diagonal(int, int, T, const T*, const int*, const int*, const int*, const T*, T*,                        \
                       int) asm("zqr_sparse_" #l "_csr_ntd_sv_ker_i4_r7v");                                            \
    int solve_conjugated(int, int, T, const T*, const int*, const int*, const int*, const T*, T*,                      \
                         int) asm("zqr_sparse_" #l "_csr_ctd_sv_ker_i4_r7v");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr::sparse

namespace {

template <class T> class Analysed : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Analysed, Types);

// Reads the first Real<T> in t: a real number itself, or whichever part of a complex one is stored
// first.
template <class T> Real<T> real_part(T t) { return *(const Real<T>*)&t; }

// One triangle in slices: first entries that lie outside their slice, then, unless `solves`, the others.
template <class T> struct Cut {
    int height;
    // `starts` counts columns of slices, not entries: slice k begins at entry starts[k] * height.
    // `applied` says how many leading columns of a slice refer to other slices. The inner arrays
    // hold the entries within slices row by row, without padding.
    std::vector<int> columns, starts{0}, applied, inner_starts{0}, inner_columns;
    std::vector<T> values, inner_values;

    Cut(const Dense<T>& a, int height, bool lower, bool solves) : height(height)
    {
        // Rounds up: 6 rows in slices of 4 make 2 slices, the second with only 2 rows.
        const int n = a.rows, slices = (n + height - 1) / height;
        for (int k = 0; k < slices; k++) {
            // Backward solves store the last slice first. Of 9 slices, stored slice 0 is slice 8
            // of the matrix.
            const int s = solves && !lower ? slices - 1 - k : k;
            int width = 0;
            for (bool inside : {false, true}) {
                std::vector<std::vector<int>> rows(height);
                size_t longest = 0;
                // Rows past the end of the matrix stay empty here and get only padding below, so
                // each slice is stored at full height.
                for (int r = 0; r < height && s * height + r < n; r++) {
                    for (int j = 0, i = s * height + r; j < n; j++)
                        if ((lower ? j < i : j > i) && !(a(i, j) == 0) && (j / height == s) == inside)
                            rows[r].push_back(j);
                    longest = std::max(longest, rows[r].size());
                }
                // The first pass collects the entries from other slices, and its width goes to
                // `applied`. Upper solves stop after it, since they take the entries inside a
                // slice from the inner arrays alone.
                if (!inside) applied.push_back(longest);
                else if (solves && !lower) break;
                width += longest;
                for (size_t c = 0; c < longest; c++)
                    for (int r = 0; r < height; r++) {
                        const bool stored = c < rows[r].size();
                        // Padding has to name a column that can be read. Zero times NaN is still
                        // NaN, so in a solve that column must be known already: column 0 is in the
                        // slice solved first going forward, n - 1 in the one solved first going
                        // backward.
                        columns.push_back(stored ? rows[r][c] : lower ? 0 : n - 1);
                        values.push_back(stored ? a(s * height + r, columns.back()) : T(0));
                    }
            }
            starts.push_back(starts.back() + width);
        }
        for (int i = 0; i < n; i++) {
            // Looks only at columns of the row's own slice: for row 5 and height 4 these are 4 to
            // 7, or fewer if n comes first. The diagonal is left out, as the kernels get it
            // separately.
            for (int j = i / height * height; j < std::min(n, (i / height + 1) * height); j++)
                if ((lower ? j < i : j > i) && !(a(i, j) == 0))
                    inner_columns.push_back(j), inner_values.push_back(a(i, j));
            inner_starts.push_back(inner_columns.size());
        }
    }
    Section<T> from(int slice) const
    {
        // Columns and values are moved to the slice, but the starts still count from the beginning
        // of the triangle, so only their differences are meaningful to the reader.
        const int at = starts[slice] * height;
        return {columns.data() + at, values.data() + at, starts.data() + slice};
    }
    // Only the starts move here, because their values index the whole inner arrays.
    Inner<T> inner(int row) const { return {inner_starts.data() + row, inner_columns.data(), inner_values.data()}; }
};

template <class T> struct Problem {
    Dense<T> a, x;
    // `lower_x` and `upper_x` are the products of x with the triangles without the diagonal,
    // `all_x` is the product with the whole matrix.
    std::vector<T> diagonal, reciprocal, lower_x, upper_x, all_x;

    Problem(int n, int share) : a(random_matrix<T>(n, n, share)), x(random_matrix<T>(n, 1, 100))
    {
        for (int i = 0; i < n; i++) {
            // Diagonals of 1 and 2 have the exact reciprocals 1 and 0.5, which lets solves be
            // compared without a tolerance.
            a(i, i) = T(i % 2 + 1);
            diagonal.push_back(a(i, i)), reciprocal.push_back(T(i % 2 ? 0.5 : 1));
            T sums[2] = {};
            for (int j = 0; j < n; j++)
                if (i != j) sums[j > i] += a(i, j) * x(j, 0);
            lower_x.push_back(sums[0]), upper_x.push_back(sums[1]);
            all_x.push_back(sums[0] + sums[1] + a(i, i) * x(i, 0));
        }
    }
};

// f(problem, height, slices)
template <class T, class F> void each_problem(F f)
{
    srand(12);
    // Height 40 exceeds every n, which gives a single incomplete slice; height 1 never leaves an
    // incomplete one.
    for (int height : {1, 2, 3, 4, 8, 13, 40})
        for (int n : {1, 6, 16, 33})
            for (int share : {0, 15, 70}) {
                SCOPED_TRACE(testing::Message() << n << " rows in slices of " << height << ", share " << share);
                f(Problem<T>(n, share), height, (n + height - 1) / height);
                // A fatal assertion only leaves the function f, so the loops have to stop by
                // themselves.
                if (testing::Test::HasFatalFailure()) return;
            }
}

TYPED_TEST(Analysed, Products)
{
    using T = TypeParam;
    each_problem<T>([](const Problem<T>& p, int h, int slices) {
        // 33 rows in slices of 4 give 9 slices, a half of 4 and a rest of 1. A rest of 0 means
        // that the last slice is full. With one slice, half is 0 and the first call gets no slices
        // at all.
        const int n = p.a.rows, half = slices / 2, rest = n % h;
        const Cut<T> lower(p.a, h, true, false), upper(p.a, h, false, false);
        const T* const x = p.x.values.data();
        // With NaN in y, a kernel that adds to y where it should set it cannot pass.
        std::vector<T> y(n, T(std::nan(""))), twice = y, with_dot = y;
        // Starts at 5 because the kernels add to the dot product, which has to grow over both
        // calls.
        Real<T> dot = 5, expected = 5;
        for (auto [s, end] : {std::pair(0, half), {half, slices}}) {
            const int at = s * h, left = end == slices ? rest : 0;
            const T *const from = x + at, *const d = p.diagonal.data() + at;
            multiply_all(h, end - s, left, lower.from(s), upper.from(s), x, y.data() + at, from, d);
            multiply_all_dot(h, end - s, left, lower.from(s), upper.from(s), x, with_dot.data() + at, from, d, &dot);
            // This sets y to the lower part, and the next call adds the upper part and the
            // diagonal, so the two cannot be swapped.
            multiply_first(h, end - s, left, lower.from(s), x, twice.data() + at);
            multiply_second(h, end - s, left, upper.from(s), x, twice.data() + at, from, d);
        }
        ASSERT_EQ(y, p.all_x);
        ASSERT_EQ(twice, y);
        ASSERT_EQ(with_dot, y);
        // Nothing is conjugated: x = y = i contributes -1.
        for (int i = 0; i < n; i++) expected += real_part(x[i] * y[i]);
        ASSERT_EQ(dot, expected);
    });
}

TYPED_TEST(Analysed, ProductsOfGroups)
{
    using T = TypeParam;
    each_problem<T>([](const Problem<T>& p, int h, int) {
        // Two groups of rows of which the second one comes first; one of no rows; a thread without any
        const int n = p.a.rows, middle = n / 2;
        // Thread t takes the places threads[t] to before threads[t + 1] of the list: thread 0 has
        // groups 1 and 2, thread 1 has none, thread 2 has group 0. The slices are stored in the
        // order of the list.
        int starts[] = {0, middle, n, n}, list[] = {1, 2, 0}, threads[] = {0, 2, 2, 3};
        Dense<T> first(n - middle, n), last(middle, n);
        std::vector<int> pointers[2] = {{0}, {0}}, columns[2];
        std::vector<T> values[2];
        // Thread 2 begins after the slices of group 1. For 33 rows and height 4 that group has 17
        // rows, hence 5 slices. The -1 belongs to the thread without groups.
        int first_slices[3] = {0, -1, (n - middle + h - 1) / h};
        for (auto [from, to] : {std::pair(middle, n), {0, middle}})
            for (int row = from; row < to; row += h)
                for (bool upper : {false, true}) {
                    int width = 0;
                    for (int j = 0; j < n; j++) {
                        // Once one row of the slice uses a column, it is stored for all of them,
                        // unlike in `Cut`, where each row has its own columns.
                        bool used = false;
                        for (int i = row; i < std::min(to, row + h); i++)
                            used |= (upper ? j > i : j < i) && !(p.a(i, j) == 0);
                        if (!used) continue;
                        width++;
                        for (int i = row; i < row + h; i++) {
                            const bool exists = i < to, counts = exists && (upper ? j > i : j < i);
                            // Rows past the end of their group get a column far outside x, so a
                            // kernel that reads x for them will probably crash. Existing rows
                            // without an entry here, or with their diagonal here, get a zero
                            // value.
                            columns[upper].push_back(exists ? j : -1000000);
                            values[upper].push_back(counts ? p.a(i, j) : T(0));
                        }
                    }
                    pointers[upper].push_back(pointers[upper].back() + width);
                }
        sparse_sliced_data<T> a = {};
        a.h = h, a.diag = (T*)p.diagonal.data(), a.group_start = starts;
        a.lower_ptr = pointers[0].data(), a.lower_col = columns[0].data(), a.lower_val = values[0].data();
        a.upper_ptr = pointers[1].data(), a.upper_col = columns[1].data(), a.upper_val = values[1].data();
        a.thread_group_start = threads, a.thread_first_slice = first_slices, a.group_list = list;
        const T* const x = p.x.values.data();
        std::vector<T> y(n, T(7)), with_dot = y, parts = y;
        Real<T> dot = 5, expected = 5;
        for (int thread = 0; thread < 3; thread++) {
            multiply_rows(&a, SPARSE_GENERAL, 0, 0, x, y.data(), thread);
            // The fill is expected to make no difference for a general matrix.
            multiply_rows_dot(&a, SPARSE_GENERAL, SPARSE_LOWER, 0, x, with_dot.data(), thread, &dot);
            // A triangular product with SPARSE_FULL has to leave y alone, so all the sevens must
            // survive.
            multiply_rows(&a, SPARSE_TRIANGULAR, SPARSE_FULL, 0, x, parts.data(), thread);
        }
        ASSERT_EQ(y, p.all_x);
        ASSERT_EQ(with_dot, y);
        ASSERT_EQ(parts, std::vector<T>(n, T(7)));
        for (int i = 0; i < n; i++) expected += real_part(x[i] * y[i]);
        ASSERT_EQ(dot, expected);
        // The upper product sets y and leaves out the diagonal. The lower one then adds its
        // triangle and the diagonal, which completes the whole product, so this loop has to come
        // first. A null dot means that none is wanted.
        for (int thread = 0; thread < 3; thread++)
            multiply_rows(&a, SPARSE_TRIANGULAR, SPARSE_UPPER, 0, x, parts.data(), thread);
        ASSERT_EQ(parts, p.upper_x);
        for (int thread = 0; thread < 3; thread++)
            multiply_rows_dot(&a, SPARSE_TRIANGULAR, SPARSE_LOWER, 0, x, parts.data(), thread, nullptr);
        ASSERT_EQ(parts, y);
    });
}

TYPED_TEST(Analysed, Solves)
{
    using T = TypeParam;
    each_problem<T>([](const Problem<T>& p, int h, int slices) {
        const int n = p.a.rows, half = slices / 2, rest = n % h;
        const Cut<T> lower(p.a, h, true, true), upper(p.a, h, false, true);
        // An unknown that is read before it is solved spreads NaN into the results.
        const std::vector<T> unknown(n, T(std::nan("")));
        const T* const r = p.reciprocal.data();
        const auto sum = [n](const std::vector<T>& a, const std::vector<T>& b) {
            std::vector<T> c(n);
            for (int i = 0; i < n; i++) c[i] = a[i] + b[i];
            return c;
        };
        std::vector<T> scaled(n), less(n, T(3));
        for (int i = 0; i < n; i++) scaled[i] = p.diagonal[i] * p.x(i, 0);
        const auto plus_less = sum(scaled, less), none = std::vector<T>(n);
        // Kinds 2 and 3 also return the right side after the lower products are taken off. Kind 3
        // then subtracts `rows` from it for the solution and clears them. With diagonal 2, x = 4
        // and a lower sum of 1, b is 1 + 8 + 3 = 12, `right` becomes 11 and x is (11 - 3) * 0.5 =
        // 4.
        for (int kind = 0; kind < 4; kind++) {
            auto x = unknown, right = unknown, rows = less;
            auto b = sum(p.lower_x, kind == 0 ? p.x.values : kind == 3 ? plus_less : scaled);
            for (auto [s, end] : {std::pair(0, half), {half, slices}}) {
                const int at = s * h, left = end == slices ? rest : 0, *const applied = lower.applied.data() + s;
                // The kernels come wrapped in generic lambdas, because an overloaded name cannot
                // be deduced as an argument.
                const auto run = [&](auto kernel, auto... more) {
                    kernel(h, end - s, left, lower.from(s), applied, 0, lower.inner(at), (const T*)b.data() + at,
                           (const T*)x.data(), x.data() + at, more...);
                };
                if (kind == 0) run([](auto... all) { forward_unit(all...); });
                if (kind == 1) run([](auto... all) { forward(all...); }, r + at);
                if (kind == 2) run([](auto... all) { forward_keep(all...); }, right.data() + at, r + at);
                if (kind == 3)
                    run([](auto... all) { forward_less(all...); }, right.data() + at, rows.data() + at, r + at);
            }
            ASSERT_EQ(x, p.x.values);
            ASSERT_TRUE(kind < 2 || right == (kind == 2 ? scaled : plus_less));
            ASSERT_EQ(rows, kind == 3 ? none : less);
        }
        for (int kind = 0; kind < 3; kind++) {
            // In place
            auto x = sum(p.upper_x, kind ? scaled : p.x.values), sums = unknown;
            for (auto [s, end] : {std::pair(half, slices), {0, half}}) {
                // Backward kernels get the last slice of their range first and go down. For 33
                // rows and height 4 the two calls start at rows 32 and 12, which are stored slices
                // 0 and 5. The incomplete slice belongs to the first call.
                const int at = (end - 1) * h, left = end == slices ? rest : 0;
                // With a single slice the second range is empty and `at` would be negative.
                if (s == end) continue;
                const auto run = [&](auto kernel, auto... more) {
                    kernel(h, end - s, left, upper.from(slices - end), 0, upper.inner(at), (const T*)x.data() + at,
                           (const T*)x.data(), x.data() + at, more...);
                };
                if (kind == 0) run([](auto... all) { backward_unit(all...); });
                if (kind == 1) run([](auto... all) { backward(all...); }, r + at);
                if (kind == 2) run([](auto... all) { backward_keep(all...); }, sums.data() + at, r + at);
            }
            ASSERT_EQ(x, p.x.values);
            // `backward_keep` returns the sum that it subtracts, whereas `forward_keep` returns
            // what remains of the right side.
            ASSERT_TRUE(kind != 2 || sums == p.upper_x);
        }
    });
}

// Products within a slice are summed in two lanes from the first aligned value on.
TEST(RowsOfASlice, HaveTheirOrder)
{
    alignas(16) double values[4];
    const double x[] = {1, 1, 1, 0}, reciprocal[] = {1, 1, 1, 1};
    const int columns[] = {0, 1, 2, 0}, nothing[2] = {}, applied = 0;
    srand(13);
    for (int times = 0; times < 20; times++)
        for (int at : {0, 1}) {
            double* const p = values + at;
            // Thirds of whole numbers that 3 does not divide are rounded, so a different order of
            // additions can show in the last bits. As x is 1, the products are these values
            // themselves.
            for (int k = 0; k < 3; k++) p[k] = rand() / 3.;
            const int starts[] = {0, 3};
            const double b = rand() / 3.;
            double y;
            forward(1, 1, 0, Section<double>{}, &applied, 0, Inner<double>{starts, columns, p}, &b, x, &y, reciprocal);
            // From an aligned start, p[0] and p[1] form a pair and p[2] follows once the lanes are
            // joined. Otherwise p[0] goes alone and p[1] and p[2] form the pair. Only the first
            // lane starts from b, the second from 0.
            EXPECT_EQ(y, at ? ((b - p[0]) - p[1]) + (0 - p[2]) : ((b - p[0]) + (0 - p[1])) - p[2]);
            backward(1, 1, 0, Section<double>{columns, p, nothing}, 0, Inner<double>{starts, columns, p}, &b, x, &y,
                     reciprocal);
            // Backward, the products are summed in plain order and subtracted once, wherever the
            // values lie.
            EXPECT_EQ(y, b - ((p[0] + p[1]) + p[2]));
        }
}

TYPED_TEST(Analysed, SingleRows)
{
    using T = TypeParam;
    srand(14);
    const int n = 9;
    const T alpha = T(2);
    for (int base : {0, 1})
        for (int unit : {0, 1}) {
            Problem<T> p(n, 40);
            // A diagonal that is missing counts as 1, even if the next row begins with an entry of the same column.
            if (unit) p.a(4, 4) = T(0), p.a(5, 4) = T(3);
            // Clears what stands before column 4, so that row 5 begins with the very column that
            // row 4 lacks.
            for (int j = 0; unit && j < 4; j++) p.a(5, j) = T(0);
            const Csr<T> a(p.a, base);
            std::vector<int> order, places;
            for (int i = 0; i < n; i++) {
                // Finds the diagonal or else the first entry after it. If the row has neither, the
                // place is the start of the next row, so a kernel must not trust the column it
                // finds there.
                int q = a.start[i];
                while (q < a.start[i + 1] && a.index[q - base] < i + base) q++;
                places.push_back(q), order.push_back(n - 1 - i);
            }
            std::vector<T> x(n), b(n), expected(n);
            for (bool lower : {true, false}) {
                for (int i = 0; i < n; i++) {
                    expected[i] = alpha * p.x(i, 0);
                    b[i] = (unit ? T(1) : p.a(i, i)) * p.x(i, 0);
                    for (int j = lower ? 0 : i + 1; j < (lower ? i : n); j++) b[i] += p.a(i, j) * p.x(j, 0);
                }
                // `order` is reversed, so place 8 - k is row k for the lower triangle and place k
                // is row 8 - k for the upper one; both meet each row after those it depends on.
                // The lower kernel gets the starts of rows and the upper one their ends, as the
                // place of the diagonal is the other limit.
                for (int k = 0; k < n; k++)
                    if (lower)
                        solve_lower(unit, n - 1 - k, alpha, a.values.data(), a.index.data(), a.start.data(),
                                    order.data(), places.data(), b.data(), x.data(), base);
                    else
                        solve_upper(unit, k, alpha, a.values.data(), a.index.data(), a.start.data() + 1, order.data(),
                                    places.data(), b.data(), x.data(), base);
                ASSERT_EQ(x, expected);
            }
        }
    const int columns[] = {0}, place = 0;
    T d = T(2), b = T(3), x;
    // Dividing 1 by i gives -i, dividing by its conjugate gives i, so the two kernels cannot be
    // confused. Real types get 3 / 2 = 1.5 from both.
    if constexpr (is_complex<T>) d = {0, 1}, b = {1, 0};
    solve_diagonal(0, 0, T(1), &d, columns, nullptr, &place, &b, &x, 0);
    EXPECT_TRUE(d * x == b);
    solve_conjugated(0, 0, T(1), &d, columns, nullptr, &place, &b, &x, 0);
    EXPECT_TRUE(conj(d) * x == b);
}

} // namespace
