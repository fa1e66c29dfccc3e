// Every kernel for single entries against the dense matrix that it stands for.
#include "dense.h"
#include "tests/memory.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace zqr::spblas {
namespace {

// Out of order for the most part
template <class T> struct Entries {
    // The three arrays run in parallel: entry i is values[i] at row rows[i] and column columns[i],
    // with base already added to both indices.
    std::vector<T> values;
    std::vector<int> rows, columns;
    int count = 0;

    // Collects the nonzero elements of a, which is stored row by row, so with 5 columns place 13
    // becomes row 2, column 3, plus base. An empty matrix gives no places, so nothing is ever
    // divided by a zero column count.
    Entries(const Dense<T>& a, int base)
    {
        std::vector<int> order(a.values.size());
        std::iota(order.begin(), order.end(), 0);
        // Only the upper half of the positions is visited, each swapping with a random position at
        // or below it. Part of the first half therefore tends to stay in order, and a kernel meets
        // both sorted runs and jumps.
        for (size_t i = order.size() / 2; i < order.size(); i++) std::swap(order[i], order[rand() % (i + 1)]);
        for (int place : order) {
            // Zeros are dropped here, so count is the number of nonzeros and may be 0, which the
            // kernels must cope with.
            if (a.values[place] == 0) continue;
            values.push_back(a.values[place]);
            rows.push_back(place / a.columns + base);
            columns.push_back(place % a.columns + base);
            count++;
        }
    }
};

// Checks y += alpha * A * x for kernels that take a range first..last. Where the range may be
// split, two calls adding to the same y must together equal one dense product.
template <class T> void coo_mvout_par(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    // Tells whether the range is cut in two over the entries. The other kernels get the range 1..1
    // in a single call.
    const bool splits = l.structure == 'g' ? l.base == '1' : l.structure != 't';
    const auto call =
        (void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                  const int* rowind, const int* colind, const int* nnz, const T* x, T* y))kernel.call;
    for (int m : {0, 1, 17, 40}) {
        const int k = l.structure == 'g' ? m + 3 : m;
        // The kernel is handed the entries of stored, while the expected result comes from a, the
        // matrix that the letters make of it.
        const Dense<T> stored = scattered<T>(m, k), a = applied(described(stored, l), l);
        const Entries<T> entries(stored, l.first_index());
        const auto x = small_integers<T>(k);
        // y starts out nonzero and expected copies it before either product, so a kernel that
        // overwrites y instead of adding to it fails.
        auto y = small_integers<T>(m), expected = y;
        const T alpha = small_integer<T>();
        multiply(a, alpha, x.data(), {1, 0}, T(1), expected.data(), {1, 0}, 1);
        // With 5 entries middle is 2, giving the ranges 1..2 and 3..5. With none, both ranges are
        // 1..0 and must do nothing.
        const int middle = splits ? entries.count / 2 : 0, none = 0;
        const auto add = [&](int first, int last, const int* rows) {
            call(&first, &last, rows, &k, &alpha, entries.values.data(), entries.rows.data(), entries.columns.data(),
                 &entries.count, x.data(), y.data());
        };
        if (splits) add(1, middle, &none);  // without rows, a diagonal of ones adds nothing
        add(middle + 1, splits ? entries.count : 1, &m);
        EXPECT_TRUE(y == expected) << m;
    }
}

// The same product as above, but in one call without a range and for a square matrix only.
template <class T> void coo_mvout_seq(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const auto call = (void (*)(const int* m, const int* k, const T* alpha, const T* val, const int* rowind,
                                const int* colind, const int* nnz, const T* x, T* y))kernel.call;
    const int m = 17;
    const Dense<T> stored = scattered<T>(m, m), a = applied(described(stored, l), l);
    const Entries<T> entries(stored, l.first_index());
    const auto x = small_integers<T>(m);
    auto y = small_integers<T>(m), expected = y;
    const T alpha = small_integer<T>();
    multiply(a, alpha, x.data(), {1, 0}, T(1), expected.data(), {1, 0}, 1);
    call(&m, &m, &alpha, entries.values.data(), entries.rows.data(), entries.columns.data(), &entries.count, x.data(),
         y.data());
    EXPECT_TRUE(y == expected);
}

// Checks C = beta * C + alpha * A * B on columns 2 to 22 of 23, so that a write to the outer
// columns shows up in the comparison.
template <class T> void coo_mmout_par(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const bool by_rows = l.by_rows();
    const auto call = (void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha,
                                const T* val, const int* rowind, const int* colind, const int* nnz, const T* b,
                                const int* ldb, T* c, const int* ldc, const T* beta))kernel.call;
    // Gives the steps from one row to the next and from one column to the next, so the same index
    // formula serves both layouts.
    const auto places = [&](int ld) { return by_rows ? Places<T>{ld, 1} : Places<T>{1, ld}; };
    for (int m : {0, 1, 13, 140}) {
        if (m == 140 && rand() % 8) continue;  // more entries than are taken at a time, for some kernels
        const int k = l.structure == 'g' ? m + 3 : m, n = 23, first = 2, last = 22;
        const Dense<T> stored = scattered<T>(m, k), a = applied(described(stored, l), l);
        const Entries<T> entries(stored, l.first_index());
        // Both leading dimensions are larger than needed, and the padding of c is compared too. A
        // kernel that confuses ldb with ldc or writes into the gaps fails.
        const int ldb = (by_rows ? n : k) + 1, ldc = (by_rows ? n : m) + 2;
        const auto b = small_integers<T>(ldb * (by_rows ? k : n));
        const T alpha = small_integer<T>(), none = T(0);
        for (T beta : {small_integer<T>(), none}) {
            auto c = small_integers<T>(ldc * (by_rows ? m : n)), expected = c;
            // first and last count from 1 and include both ends: 2 and 22 skip 1 column and leave
            // 21 to multiply.
            const int before = first - 1, columns = last - before;
            multiply(a, alpha, b.data() + before * places(ldb).column, places(ldb), beta,
                     expected.data() + before * places(ldc).column, places(ldc), columns);
            // With beta 0 the old contents must be overwritten, not scaled, since NaN times 0
            // stays NaN and never compares equal. This has to come after expected is copied, and
            // it spares the outer columns and the padding, which must keep their values.
            for (int i = 0; i < m && beta == 0; i++)
                for (int j = before; j < last; j++) c[i * places(ldc).row + j * places(ldc).column] = T(NAN);
            call(&first, &last, &m, &k, &alpha, entries.values.data(), entries.rows.data(), entries.columns.data(),
                 &entries.count, b.data(), &ldb, c.data(), &ldc, &beta);
            EXPECT_TRUE(c == expected) << m;
        }
    }
}

TEST(Coo, MultipliesAsTheDenseMatrix)
{
    run({
        ZQR_SPBLAS_COO_PRODUCTS(KERNEL, s) ZQR_SPBLAS_COO_PRODUCTS(KERNEL, d)
        ZQR_SPBLAS_COO_PRODUCTS(KERNEL, c) ZQR_SPBLAS_COO_PRODUCTS(KERNEL, z)
        ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(KERNEL, c) ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(KERNEL, z)
    });
}

// Their rows need not even exist.
TEST(Coo, PassesOverEntriesThatDoNotCount)
{
    // The second entry lies in a row far before the start of y, so even touching its place would
    // reach about 512 MiB outside.
    const int m = 1, nnz = 2, rows[] = {1, -(1 << 26)}, columns[] = {1, 1}, zero = 0;
    const double values[] = {2, 3}, x = 5, alpha = 1, beta = 1;
    double y = 1;
    // Only the first entry counts: 1 + 2 * 5 = 11.
    zqr_spblas_r7v_dcoo1nd_nf__mvout_seq(&m, &m, &alpha, values, rows, columns, &nnz, &x, &y);
    EXPECT_EQ(y, 11);
    // Continues from that y with beta 1, giving 11 + 2 * 5 = 21. Leading dimensions of 0 do no
    // harm, as there is just one row and one column.
    zqr_spblas_r7v_dcoo1ntlnf__mmout_par(&m, &m, &m, &m, &alpha, values, rows, columns, &nnz, &x, &zero, &y, &zero,
                                         &beta);
    EXPECT_EQ(y, 21);
}

// With ldc 0 they share one column: it is scaled for each, and then receives each.
TEST(Coo, AddsUpColumnsThatShareTheirMemory)
{
    // The matrix is {1, 3; 2, 0}, and five columns of b are multiplied.
    const int first = 1, last = 5, m = 2, rows[] = {1, 2, 1}, columns[] = {1, 1, 2}, nnz = 3, none = 0;
    const double values[] = {1, 2, 3}, b[] = {1, 1, 2, 1, 3, 1, 4, 1, 5, 1}, alpha = 1, beta = 2;
    double c[] = {1, 1};
    zqr_spblas_r7v_dcoo1ng__f__mmout_par(&first, &last, &m, &m, &alpha, values, rows, columns, &nnz, b, &m, c, &none,
                                         &beta);
    // Five doublings of 1 give 32, then the first row adds 1 + 2 + 3 + 4 + 5 and 3 * 1 five times.
    // Scaling and adding column by column would give 182 instead.
    EXPECT_EQ(c[0], 32 + 15 + 15);
    EXPECT_EQ(c[1], 32 + 30);
}

// ---- Solves

template <class T> void coo_smout_par(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const auto call =
        (void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                  const int* rowind, const int* colind, const int* nnz, T* b, const int* ldb))kernel.call;
    expect_solution<T>(l, 23, T(1), [&](int m, const Dense<T>& stored, T* b, int ldb) {
        const Entries<T> a(stored, l.first_index());
        const int first[] = {1, 9}, last[] = {8, 23};
        // The later columns go first, so neither part may rely on the other having run before it.
        for (int part : {1, 0})
            call(&first[part], &last[part], &m, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(),
                 &a.count, b, &ldb);
    });
}

// The solve for one right-hand side, also in place: y holds it on entry and the solution on
// return, and x is null.
template <class T> void coo_svout_seq(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const auto call = (void (*)(const int* m, const int* k, const T* alpha, const T* val, const int* rowind,
                                const int* colind, const int* nnz, const T* x, T* y))kernel.call;
    expect_solution<T>(l, 1, T(1), [&](int m, const Dense<T>& stored, T* y, int) {
        const Entries<T> a(stored, l.first_index());
        call(&m, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(), &a.count, nullptr, y);
    });
}

// Kept in one list because two tests run it, once with memory freely granted and once with hardly
// any.
const std::vector<Kernel> solves = {
    ZQR_SPBLAS_COO_SOLVES(KERNEL, s) ZQR_SPBLAS_COO_SOLVES(KERNEL, d)
    ZQR_SPBLAS_COO_SOLVES(KERNEL, c) ZQR_SPBLAS_COO_SOLVES(KERNEL, z)
    ZQR_SPBLAS_COO_COMPLEX_SOLVES(KERNEL, c) ZQR_SPBLAS_COO_COMPLEX_SOLVES(KERNEL, z)
};

TEST(Coo, SolvesWhatTheDenseMatrixMultiplied) { run(solves); }

// A solve that is refused working memory must still give the right solution, and must release
// whatever it did get.
TEST(Coo, SolvesWithoutMemory)
{
    for (int granted : {0, 1, 2}) {
        memory::left = granted;
        run(solves);
        EXPECT_EQ(memory::held, 0);
    }
    // The limit is shared by the whole program, so it has to be lifted again before other tests
    // run.
    memory::left = INT_MAX;
}

// The square of the divisor would overflow.
TEST(Coo, DividesByHugeDiagonals)
{
    // m also serves as the number of entries, and place as both zero-based indices of the single
    // diagonal entry.
    const int m = 1, place = 0;
    const double diagonal[] = {1e200, 1e200};
    double y[] = {1e200, 0};
    // Divides 1e200 by 1e200 + 1e200i, which is 1 / (1 + i) = 0.5 - 0.5i. Squaring 1e200 gives
    // 1e400, beyond the range of a double, so the division has to scale first.
    zqr_spblas_r7v_zcoo0ntlnc__svout_seq(&m, &m, nullptr, diagonal, &place, &place, &m, nullptr, y);
    EXPECT_EQ(y[0], 0.5);
    EXPECT_EQ(y[1], -0.5);
}

// 4 rows, one-based, with a diagonal entry twice
TEST(Coo, ListsTriangles)
{
    // Entries 1 to 4 lie below the diagonal, 5 and 7 both sit at row 2, column 2, and 6 lies
    // above.
    const int m = 4, rows[] = {3, 2, 3, 4, 2, 1, 2}, columns[] = {1, 1, 2, 3, 2, 4, 2}, nnz = 7;
    int diagonals[] = {0, 0, 0, 0}, counts[] = {0, 0, 0, 0}, total, order[7], failed = 0;
    zqr_spblas_r7v_scoofill_coo2csr_data_ln(&m, rows, columns, &nnz, diagonals, counts, &total, order, &failed);
    EXPECT_EQ(total, 4);
    EXPECT_EQ(failed, 0);
    // Positions in the entry list, counted from 1 and grouped by row: entry 2 for row 2, entries 1
    // and 3 for row 3, entry 4 for row 4.
    EXPECT_EQ(std::vector<int>(order, order + 4), std::vector<int>({2, 1, 3, 4}));
    EXPECT_EQ(std::vector<int>(counts, counts + 4), std::vector<int>({0, 1, 2, 1}));
    // Of the two entries on the diagonal of row 2 the later one is kept, and 0 marks a row without
    // any.
    EXPECT_EQ(std::vector<int>(diagonals, diagonals + 4), std::vector<int>({0, 7, 0, 0}));
    // With no memory to be had, the listing must report this through failed.
    memory::left = 0;
    zqr_spblas_r7v_scoofill_coo2csr_data_uu(&m, rows, columns, &nnz, counts, &total, order, &failed);
    EXPECT_EQ(failed, 1);
    memory::left = INT_MAX;
}

// Panels with more rows than B has, beyond whose end nothing may be read
template <class T> void expect_panels(void (*kernel)())
{
    const auto call = (void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha,
                                const T* val, const int* rowind, const int* colind, const int* nnz, const T* b,
                                const int* ldb, const void*, const void*, T* panel, T* sums))kernel;
    const int m = 9, k = 5, first = 2, last = 7;
    const Dense<T> a = scattered<T>(m, k);
    const Entries<T> entries(a, 1);
    // Exactly k * last long, so reading m = 9 rows of the last column would go up to index 38 of
    // 35 elements.
    const auto b = small_integers<T>(k * last);
    auto sums = small_integers<T>(m * last), expected = sums;
    std::vector<T> panel(m * last);
    const T alpha = small_integer<T>();
    // Starts at the second column of both b and expected, leaving the first column of sums as it
    // was.
    multiply(a, alpha, &b[k], {1, k}, T(1), &expected[1], {last, 1}, last - 1);
    call(&first, &last, &m, &k, &alpha, entries.values.data(), entries.rows.data(), entries.columns.data(),
         &entries.count, b.data(), &k, nullptr, nullptr, panel.data(), sums.data());
    EXPECT_TRUE(sums == expected);
    // Includes the first column, so panel must match sums even where nothing was multiplied.
    for (int i = 0; i < m; i++)
        for (int j = 0; j < last; j++) EXPECT_TRUE(panel[i + j * m] == sums[i * last + j]);
}

TEST(Coo, MultipliesInPanels)
{
    // The kernels differ in their element type, so they travel as plain function pointers and are
    // cast back using T before the call.
    expect_panels<float>((void (*)())zqr_spblas_r7v_scoo1ng__c__mmout_par);
    expect_panels<double>((void (*)())zqr_spblas_r7v_dcoo1ng__c__mmout_par);
    expect_panels<Cx<float>>((void (*)())zqr_spblas_r7v_ccoo1ng__c__mmout_par);
    expect_panels<Cx<double>>((void (*)())zqr_spblas_r7v_zcoo1ng__c__mmout_par);
}

} // namespace
} // namespace zqr::spblas
