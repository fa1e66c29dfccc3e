// Every kernel for compressed rows against the dense matrix that it stands for.
#include "../blas/page_end.h"
#include "dense.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace zqr::spblas {
namespace {

// With gaps between the rows, positions that count from 5, empty rows that end before they start and, unless sorted,
// rows out of order within themselves. Without gaps positions count from 0, and there is one more start.
template <class T> struct Compressed {
    // A value at position p is in values[p - starts[0]]. With gap 1 and two numbers in the first
    // row, starts[0] is 5 and ends[0] is 7, element 2 is the gap, and the next row starts at 8,
    // which is element 3.
    std::vector<T> values;
    std::vector<int> columns, starts, ends;

    // `base` is added to the column numbers but not to starts and ends. Zeros of the dense matrix
    // are left out, so a row may lack its diagonal or be empty.
    Compressed(const Dense<T>& a, int base, bool sorted = false, int gap = 1)
    {
        for (int i = 0; i < a.rows; i++) {
            std::vector<int> order(a.columns);
            std::iota(order.begin(), order.end(), 0);
            // Odd rows are rotated: columns 0 1 2 3 turned by 2 become 2 3 0 1. Even rows stay
            // ascending, so both kinds occur in one matrix.
            if (i % 2 && !sorted) std::rotate(order.begin(), order.begin() + rand() % a.columns, order.end());
            starts.push_back(5 * gap + (int)values.size());
            for (int j : order) {
                if (a(i, j) == 0) continue;
                values.push_back(a(i, j));
                columns.push_back(j + base);
            }
            const int end = 5 * gap + (int)values.size();
            // An empty row that starts at 8 ends at 7, 6 or 5, so a loop that waits for position
            // == end would run away. Counting from 5 keeps even the lowest end, 5 - 3 = 2,
            // positive.
            ends.push_back(end > starts.back() ? end : end - gap * (1 + rand() % 3));
            // A kernel that takes a number from a gap gets NaN in its sums, and no comparison
            // passes with that. With gap 0 both calls of resize change nothing.
            values.resize(values.size() + gap, T(NAN));
            columns.resize(columns.size() + gap, -1000000);
        }
        // Without gaps each row ends where the next one starts, so starts alone describes the
        // matrix once the total count closes the last row.
        if (!gap) starts.push_back((int)values.size());
    }
};

// Runs the kernel over all rows with beta, then in two ranges with beta 0, and compares exactly
// with the dense product.
template <class T> void csr_mvout_par(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    // The table keeps each kernel as void (*)(), so the cast has to restore its exact parameter
    // list. The compiler cannot check it against the kernel.
    const auto call =
        (void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                  const int* indx, const int* pntrb, const int* pntre, const T* x, T* y, const T* beta))kernel.call;
    // Such a kernel may add to any element of y, whatever its range of rows, so two ranges need
    // separate vectors that are summed afterwards.
    const bool adds_anywhere = uses(l).by_column();
    // These kernels take x, y and the length from row `first` on instead of from row 1.
    const bool begins_at_first = l.structure == 's' && l.op == 'n' && l.triangle == 'u' && !l.unit();
    for (int m : {1, 2, 17}) {
        // A general matrix has three columns more than rows, so a kernel that confuses the two
        // lengths is noticed.
        const int k = l.structure == 'g' ? m + 3 : m;
        // `stored` keeps numbers in both triangles, and `rows` is built from it. The kernel itself
        // has to pass over those that its letters exclude, as `described` does for the expected
        // result.
        const Dense<T> stored = scattered<T>(m, k), a = applied(described(stored, l), l);
        const Compressed<T> rows(stored, l.first_index());
        const auto x = small_integers<T>(a.columns), y = small_integers<T>(a.rows);
        const T alpha = small_integer<T>(), beta = small_integer<T>(), zero = T(0);
        // `to` is a copy, so the caller's vector stays as it was and can serve again for another
        // range.
        const auto multiplied = [&](int first, int last, std::vector<T> to, T scale) {
            // For m = 17 and first = 9, skipped is 8: the kernel gets x and y from element 8 on
            // and the length 9.
            const int skipped = begins_at_first ? first - 1 : 0, length = a.rows - skipped;
            call(&first, &last, &m, &length, &alpha, rows.values.data(), rows.columns.data(), rows.starts.data(),
                 rows.ends.data(), x.data() + skipped, to.data() + skipped, &scale);
            // The kernel was never given these elements. Set to zero, they add nothing when the
            // two parts are summed; NaN left there would spoil the sum.
            std::fill_n(to.begin(), skipped, zero);
            return to;
        };
        auto expected = y;
        multiply(a, alpha, x.data(), {1, 0}, beta, expected.data(), {1, 0}, 1);
        EXPECT_TRUE(multiplied(1, m, y, beta) == expected) << m;

        // In two parts, into what held NaN before
        const std::vector<T> nan(a.rows, T(NAN));
        // `multiply` drops the old value when beta is 0 instead of multiplying it, so `expected`
        // ends up without NaN. The kernel has to do the same.
        expected = nan;
        multiply(a, alpha, x.data(), {1, 0}, zero, expected.data(), {1, 0}, 1);
        // For m = 1 this range is 1 to 0, which is empty. A kernel that adds anywhere must still
        // clear its vector then, or the sum stays NaN.
        auto halves = multiplied(1, m / 2, nan, zero);
        // A kernel that keeps to its rows continues in the result of the first part and must leave
        // that half alone. For m = 17 the ranges are 1 to 8 and 9 to 17.
        const auto rest = multiplied(m / 2 + 1, m, adds_anywhere ? nan : halves, zero);
        for (int i = 0; i < a.rows; i++) halves[i] = adds_anywhere ? halves[i] + rest[i] : rest[i];
        EXPECT_TRUE(halves == expected) << m;
    }
}

template <class T> void csr_mvout_seq(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const auto call = (void (*)(const int* m, const int* k, const T* alpha, const T* val, const int* indx,
                                const int* pntrb, const int* pntre, const T* x, T* y, const T* beta))kernel.call;
    // With m = 0 there are no rows at all, yet y still has one element that beta has to reach.
    for (int m : {0, 1, 17}) {
        const Dense<T> stored = scattered<T>(m, m), a = applied(described(stored, l), l);
        const Compressed<T> rows(stored, l.first_index());
        if (l.structure == 'd' && !l.unit() && m) {
            // Of a higher matrix, x and y have no more than the rows of the diagonal.
            const int height = m + 3;
            const Compressed<T> tall(scattered<T>(height, m), l.first_index());
            // x is not filled here: the comparison with 0 below relies on its holding zeros from
            // the start. y gets NaN so that an element left unwritten shows.
            const AtPageEnd<T> x(m), y(m);
            const T one = T(1), zero = T(0);
            std::fill_n(+y, m, T(NAN));
            call(&height, &m, &one, tall.values.data(), tall.columns.data(), tall.starts.data(), tall.ends.data(), x, y,
                 &zero);
            for (int i = 0; i < m; i++) EXPECT_TRUE(y[i] == 0);
        }
        const auto x = small_integers<T>(m);
        const T alpha = small_integer<T>(), none = T(0);
        // The random beta can be 0 as well, so the lines below look at its value and not at which
        // pass this is.
        for (T beta : {small_integer<T>(), none}) {
            auto y = beta == 0 ? std::vector<T>(m + 1, T(NAN)) : small_integers<T>(m + 1), expected = y;
            // The kernel is told of one column more than the matrix has rows, which makes y one
            // longer than the product.
            const int longer = m + 1;
            multiply(a, alpha, x.data(), {1, 0}, beta, expected.data(), {1, 0}, 1);
            // No row contributes to this last element, so only beta acts on it: with beta = 2 and
            // y[m] = -3 it has to become -6, and with beta = 0 it turns from NaN into 0.
            expected[m] = beta == 0 ? none : beta * y[m];
            call(&m, &longer, &alpha, rows.values.data(), rows.columns.data(), rows.starts.data(), rows.ends.data(),
                 x.data(), y.data(), &beta);
            EXPECT_TRUE(y == expected) << m;
        }
    }
}

// `multiply_part(first, last, ...)` has to change the rows or columns of C in its range and nothing else.
template <class T, class Call> void expect_product(const Letters& l, bool splits, Call call)
{
    // The range counts rows of C only for general matrices by rows that are not transposed. In the
    // other cases it counts columns of C.
    const bool by_rows = l.by_rows(), range_of_rows = l.structure == 'g' && by_rows && !l.transposes();
    for (int m : {0, 1, 13, 140}) {
        for (int n : {1, 23}) {
            if (m == 140 && (n > 1 || rand() % 8)) continue;  // more rows than are taken at a time, for some kernels
            const int k = l.structure == 'g' ? m + 3 : m;
            const Dense<T> stored = scattered<T>(m, k), a = applied(described(stored, l), l);
            const Compressed<T> rows(stored, l.first_index());
            // Both leading dimensions can exceed what is needed. The padding in C holds numbers
            // too, and the final comparison covers it. With m = 0, ldb is still at least 1.
            const int ldb = (by_rows ? n : a.columns) + 1, ldc = (by_rows ? n : a.rows) + rand() % 3;
            const auto b = small_integers<T>(ldb * (by_rows ? a.columns : n));
            const T alpha = small_integer<T>(), none = T(0);
            const auto places = [&](int ld) { return by_rows ? Places<T>{ld, 1} : Places<T>{1, ld}; };
            for (T beta : {small_integer<T>(), none}) {
                // The range leaves out the first part, and the last one if there are enough: size
                // 23 gives 2 to 22, size 1 gives 1 to 1, and size 0 gives the empty range 1 to 0.
                const int size = range_of_rows ? m : n, first = splits && size > 1 ? 2 : 1;
                const int last = splits && size > 6 ? size - 1 : size;
                auto c = small_integers<T>(ldc * (by_rows ? a.rows : n)), expected = c, whole = c;
                // `whole` is the product for all of C. Only elements within the range are copied
                // from it to `expected`; the others keep their old numbers.
                multiply(a, alpha, b.data(), places(ldb), beta, whole.data(), places(ldc), n);
                for (int i = 0; i < a.rows; i++) {
                    for (int j = 0; j < n; j++) {
                        const int at = by_rows ? i * ldc + j : i + j * ldc, part = (range_of_rows ? i : j) + 1;
                        if (part < first || part > last) continue;
                        expected[at] = whole[at];
                        // NaN goes only where the kernel must overwrite without reading. Outside
                        // the range it would make the comparison fail, since NaN equals nothing.
                        if (beta == 0) c[at] = T(NAN);
                    }
                }
                call(first, last, m, n, k, alpha, rows, b.data(), ldb, c.data(), ldc, beta);
                EXPECT_TRUE(c == expected) << m << " rows, " << n << " columns";
            }
        }
    }
}

template <class T> void csr_mmout_par(const Kernel& kernel)
{
    const auto call = (void (*)(const int* first, const int* last, const int* m, const int* n, const int* k,
                                const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre,
                                const T* b, const int* ldb, T* c, const int* ldc, const T* beta))kernel.call;
    // `true` asks for a range that is narrower than C where its size allows.
    expect_product<T>(kernel.letters, true,
                      [&](int first, int last, int m, int n, int k, T alpha, const Compressed<T>& a, const T* b,
                          int ldb, T* c, int ldc, T beta) {
                          call(&first, &last, &m, &n, &k, &alpha, a.values.data(), a.columns.data(), a.starts.data(),
                               a.ends.data(), b, &ldb, c, &ldc, &beta);
                      });
}

template <class T> void csr_mmout_seq(const Kernel& kernel)
{
    const auto call = (void (*)(const int* m, const int* n, const int* k, const T* alpha, const T* val, const int* indx,
                                const int* pntrb, const int* pntre, const T* b, const int* ldb, T* c, const int* ldc,
                                const T* beta))kernel.call;
    // Without splitting, the range is all of C, so the two arguments for it are ignored.
    expect_product<T>(kernel.letters, false,
                      [&](int, int, int m, int n, int k, T alpha, const Compressed<T>& a, const T* b, int ldb, T* c,
                          int ldc, T beta) {
                          call(&m, &n, &k, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends.data(), b,
                               &ldb, c, &ldc, &beta);
                      });
}

TEST(Csr, MultipliesAsTheDenseMatrix)
{
    // Each list expands KERNEL into rows of the table, with the type and the test function chosen
    // by the name. `run` stops after the first kernel that fails.
    run({
        ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, s) ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, d)
        ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, c) ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, z)
        ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(KERNEL, c) ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(KERNEL, z)
    });
}

// ---- Solves

template <class T> void csr_svout_seq(const Kernel& kernel)
{
    const auto call = (void (*)(const int* m, const T* alpha, const T* val, const int* indx, const int* pntrb,
                                const int* pntre, T* y))kernel.call;
    // Only the diagonal kernels are expected to apply alpha. The others get NaN for it, so using
    // it would spoil the solution, which is compared as if alpha were 1.
    const T alpha = kernel.letters.structure == 'd' ? T(3) : T(1),
            given = kernel.letters.structure == 'd' ? alpha : T(NAN);
    expect_solution<T>(kernel.letters, 1, alpha, [&](int m, const Dense<T>& stored, T* y, int) {
        // Solves get rows in ascending order of columns, unlike the products. Numbers of the other
        // triangle are still among them.
        const Compressed<T> a(stored, kernel.letters.first_index(), true);
        call(&m, &given, a.values.data(), a.columns.data(), a.starts.data(), a.ends.data(), y);
    });
}

template <class T> void csr_smout_par(const Kernel& kernel)
{
    const auto call = (void (*)(const int* first, const int* last, const int* m, const int* n, const T* alpha,
                                const T* val, const int* indx, const int* pntrb, const int* pntre, T* c, const int* ldc,
                                const int* indxshift))kernel.call;
    const T alpha = kernel.letters.structure == 'd' ? T(3) : T(1),
            given = kernel.letters.structure == 'd' ? alpha : T(NAN);
    // With shift 1 the stored columns are one higher than the kernel's name says, and indxshift
    // has to make up for it, with a sign that depends on the base.
    for (int shift : {0, 1}) {
        expect_solution<T>(kernel.letters, 23, alpha, [&](int m, const Dense<T>& stored, T* c, int ldc) {
            const Compressed<T> a(stored, kernel.letters.first_index() + shift, true);
            // n has to agree with the 23 columns given to expect_solution. The two ranges, 1 to 8
            // and 9 to 23, cover each column once; a column solved twice or not at all would come
            // out wrong.
            const int n = 23, first[] = {1, 9}, last[] = {8, 23},
                      indxshift = kernel.letters.base == '0' ? shift : -shift;
            // The later columns are solved first, so neither range may rely on the other having
            // been done.
            for (int part : {1, 0})
                call(&first[part], &last[part], &m, &n, &given, a.values.data(), a.columns.data(), a.starts.data(),
                     a.ends.data(), c, &ldc, &indxshift);
        });
    }
}

TEST(Csr, SolvesWhatTheDenseMatrixMultiplied)
{
    run({
        ZQR_SPBLAS_CSR_SOLVES(KERNEL, s) ZQR_SPBLAS_CSR_SOLVES(KERNEL, d)
        ZQR_SPBLAS_CSR_SOLVES(KERNEL, c) ZQR_SPBLAS_CSR_SOLVES(KERNEL, z)
        ZQR_SPBLAS_CSR_COMPLEX_SOLVES(KERNEL, c) ZQR_SPBLAS_CSR_COMPLEX_SOLVES(KERNEL, z)
    });
}

// A row without its diagonal is divided by zero: nothing outside the row is read.
TEST(Csr, SolvesRowsWithoutDiagonalByZero)
{
    // Columns count from 1 and positions from 0. Row 1 holds 1 on the diagonal, row 2 is empty (1
    // to 1), and row 3 holds 1 on the diagonal.
    const int m = 3, columns[] = {1, 3}, starts[] = {0, 1, 1}, ends[] = {1, 1, 2};
    const double values[] = {1, 1};
    for (auto solve : {zqr_spblas_r7v_dcsr1ntlnf__svout_seq, zqr_spblas_r7v_dcsr1ntunf__svout_seq,
                       zqr_spblas_r7v_dcsr1ttlnf__svout_seq, zqr_spblas_r7v_dcsr1ttunf__svout_seq,
                       zqr_spblas_r7v_dcsr1nd_nf__svout_seq}) {
        double y[] = {5, 6, 7};
        // `values` also serves as alpha, whose number is then 1.
        solve(&m, values, values, columns, starts, ends, y);
        EXPECT_EQ(y[0], 5);
        // 6 / 0 is infinity. No row has a number off the diagonal, so it cannot spread to the
        // neighbours, which stay 5 and 7.
        EXPECT_EQ(y[1], INFINITY);
        EXPECT_EQ(y[2], 7);
    }
}

// ---- Sums of split products, and routines for whole matrices

template <class T, class General, class Lower, class Upper> void expect_sums(General general, Lower lower, Upper upper)
{
    // Blocks 0 to 3 of n rows; vector u is `parts[u]`, as long as all of y.
    const int blocks = 4, n = 7, rows = blocks * n, first = 3, last = 17;
    std::vector<std::vector<T>> parts;
    std::vector<T> joined;
    for (int u = 0; u < blocks; u++) {
        // Vector 0 is not part of `joined`, so the general routine gets three vectors one after
        // the other, each `rows` long.
        parts.push_back(small_integers<T>(rows));
        if (u) joined.insert(joined.end(), parts[u].begin(), parts[u].end());
    }
    const auto y = small_integers<T>(rows);
    // The expected element: y plus vectors `from` to `to` - 1. With from == to it is y unchanged.
    const auto added = [&](int i, int from, int to) {
        T sum = y[i];
        for (int u = from; u < to; u++) sum += parts[u][i];
        return sum;
    };
    auto sum = y;
    general(&first, &last, &blocks, &rows, joined.data(), sum.data());
    // Rows 3 to 17, counted from 1, are elements 2 to 16. They gain vectors 1 to 3, and the rest
    // must stay as they were.
    for (int i = 0; i < rows; i++) EXPECT_TRUE(sum[i] == added(i, 1, i + 1 < first || i >= last ? 1 : blocks));

    for (int block = 0; block < blocks; block++) {
        // The lower routine takes the number of the block counted from 1, the upper one counted
        // from 0.
        const int begin = block * n, number = block + 1;
        const T *whole[blocks], *from_own_row[blocks];
        // The upper routine gets each vector from its own block on, so block b of vector u is (b -
        // u) * n elements in. The lower one gets whole vectors.
        for (int u = 0; u < blocks; u++) whole[u] = parts[u].data(), from_own_row[u] = parts[u].data() + u * n;
        auto below = y, above = y;
        // Block 1 gains vectors 1 and 2, and block 3 gains none. The pointer to y is already at
        // the block, while those to the vectors are not.
        lower(&blocks, &n, &number, nullptr, whole, &below[begin]);
        // Block b gains vectors 1 to b, so block 0 stays unchanged.
        upper(&n, &n, &block, nullptr, from_own_row, &above[begin]);
        for (int i = 0; i < rows; i++) {
            const bool inside = i >= begin && i < begin + n;
            EXPECT_TRUE(below[i] == added(i, block, inside ? blocks - 1 : block)) << i;
            EXPECT_TRUE(above[i] == added(i, 1, inside ? block + 1 : 1)) << i;
        }
    }
}

TEST(Csr, AddsSplitProducts)
{
// Generic lambdas fit the routines of all four types to one template. The cast is needed because
// the complex routines take their vectors as pointers to void.
#define SUMS(l, T, Argument)                                                                                           \
    expect_sums<T>([](auto... a) { zqr_spblas_r7v_##l##split_par(a...); },                                             \
                   [](auto a, auto b, auto c, auto d, auto parts, auto y) {                                            \
                       zqr_spblas_r7v_##l##split_syml_par(a, b, c, d, (const Argument* const*)parts, y);               \
                   },                                                                                                  \
                   [](auto a, auto b, auto c, auto d, auto parts, auto y) {                                            \
                       zqr_spblas_r7v_##l##split_symu_par(a, b, c, d, (const Argument* const*)parts, y);               \
                   });
    SUMS(s, float, float)
    SUMS(d, double, double)
    SUMS(c, Cx<float>, void)
    SUMS(z, Cx<double>, void)
}

TEST(Csr, MultipliesAndSweepsWithWholeMatrices)
{
    const int m = 40;
    for (int base : {0, 1}) {
        for (int lower : {0, 1}) {
            Dense<double> stored = scattered<double>(m, m);
            for (int i = 0; i < m; i++)
                for (int j = 0; j < m; j++)
                    if (lower ? j > i : j < i) stored(i, j) = 0;
            // Gap 0 gives the form with m + 1 starts, since the routine receives no ends. One
            // triangle was cleared above, so only the other is stored.
            const Compressed<double> a(stored, base, true, 0);
            const auto x = small_integers<double>(m);
            auto y = small_integers<double>(m), expected = y;
            // The expected result uses the full symmetric matrix and beta = 1, so the routine has
            // to add to y.
            multiply(described(stored, {'0', 'c', 'n', 's', lower ? 'l' : 'u', 'n'}), 1.0, x.data(), {1, 0}, 1.0,
                     expected.data(), {1, 0}, 1);
            zqr_spblas_r7v_dcsrsymmvs(&lower, &m, a.values.data(), a.columns.data(), a.starts.data(), x.data(),
                                      y.data(), nullptr, &base);
            EXPECT_EQ(y, expected);
        }
    }
    // The columns of L are the rows of its transpose. b = (I + L) D (I + L^T) y
    Dense<double> above = scattered<double>(m, m);
    std::vector<double> diagonal(m), expected(m), half(m), b(m), y(m);
    for (int i = 0; i < m; i++) {
        for (int j = 0; j <= i; j++) above(i, j) = 0;
        diagonal[i] = divisor<double>();
        // Mostly zeros and otherwise ones, which keeps the numbers small enough to be exact
        // through both sweeps.
        expected[i] = rand() % 8 ? 0 : 1;
    }
    const Compressed<double> a(above, 0, true, 0);
    // From here b is built from right to left: half = (I + L^T) expected, then times D, then times
    // I + L.
    multiply(described(above, {'0', 'c', 'n', 't', 'u', 'u'}), 1.0, expected.data(), {1, 0}, 0.0, half.data(), {1, 0},
             1);
    for (int i = 0; i < m; i++) half[i] *= diagonal[i];
    const Letters transposed = {'0', 'c', 't', 't', 'u', 'u'};
    multiply(applied(described(above, transposed), transposed), 1.0, half.data(), {1, 0}, 0.0, b.data(), {1, 0}, 1);
    zqr_spblas_r7v_dcscgss(&m, a.values.data(), a.columns.data(), a.starts.data(), b.data(), y.data(), diagonal.data());
    // The forward sweep leaves its result in b, which is D (I + L^T) y. The backward sweep then
    // writes y. Division by 2 or -1 is exact, so both can be compared for equality.
    EXPECT_EQ(b, half);
    EXPECT_EQ(y, expected);

    const Dense<double> general = scattered<double>(m, m);
    const Compressed<double> rows(general, 1, true, 0);
    const int first = 3, last = 30;
    // `part` starts from the y of the solve, because rows outside 3 to 30 must keep what they
    // held.
    std::vector<double> product(m), part = y;
    multiply(general, 1.0, half.data(), {1, 0}, 0.0, product.data(), {1, 0}, 1);
    std::copy(&product[first - 1], &product[last], &part[first - 1]);
    // The routine has to manage with null for the arguments it does not use, and it replaces
    // elements 2 to 29 of y instead of adding to them.
    zqr_spblas_r7v_dcsr1ng__f__gemvout_par(&first, &last, nullptr, nullptr, nullptr, rows.values.data(),
                                           rows.columns.data(), rows.starts.data(), nullptr, half.data(), y.data(),
                                           nullptr);
    EXPECT_EQ(y, part);
}

} // namespace
} // namespace zqr::spblas
