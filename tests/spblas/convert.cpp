/*
 * Checks sparse matrix routines against dense arithmetic on small random matrices, with exact
 * comparisons. Conversions take a job array that picks direction, bases and amount of work; they
 * go to another form and back, and the results are read into dense matrices. Products and sums run
 * three ways through check_requests: at once, as a count, and as a fill that needs the result of
 * the count. Routines report through info. Tests that limit memory set memory::left, which other
 * tests share, so it goes back to INT_MAX after the call.
 */
#include "../sparse/matrices.h"
#include "sparse/products/rows.h"
#include "tests/memory.h"
#include <algorithm>
#include <cmath>
#include <zqr/spblas.h>

using namespace zqr;

namespace {

// name<T> is the function for numbers of type T.
#define ROUTINE(prefix, name)                                                                      \
    template <class T> constexpr auto name = [] {                                                  \
        if constexpr (std::is_same_v<T, float>) return zqr_spblas_r7v_##prefix##s##name;           \
        else if constexpr (std::is_same_v<T, double>) return zqr_spblas_r7v_##prefix##d##name;     \
        else if constexpr (std::is_same_v<T, Cx<float>>) return zqr_spblas_r7v_##prefix##c##name;  \
        else return zqr_spblas_r7v_##prefix##z##name;                                              \
    }();
// The first argument stands before the type letter: ROUTINE(zqr_, csrcsc) yields
// zqr_spblas_r7v_zqr_dcsrcsc for double, and ROUTINE(, matcopy) yields zqr_spblas_r7v_dmatcopy.
ROUTINE(zqr_, csrcsc) ROUTINE(zqr_, csrcoo) ROUTINE(zqr_, csrbsr) ROUTINE(zqr_, csrdia) ROUTINE(zqr_, csrsky)
ROUTINE(zqr_, dnscsr) ROUTINE(, mcsr_notr) ROUTINE(, multcsr_trom) ROUTINE(, multcsr_tr) ROUTINE(, mcsradd_notr)
ROUTINE(, mcsradd_tr) ROUTINE(, csrmultd_ker) ROUTINE(, csrmultd_ker_t) ROUTINE(, matcopy) ROUTINE(, zerocheck)
ROUTINE(, neones)

template <class T> class Sparse : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Sparse, Types);

// unset goes into info and counters before a call, so that a test can tell what the routine wrote
// from what it left alone.
constexpr int sizes[] = {0, 1, 2, 5, 9, 16}, unset = 99;

// f(A, its CSR form with unordered rows, base of the other form) for square matrices, or wider ones, among them ones
// with empty rows
template <class T, class F> void each_matrix(F f, int more_columns = 0)
{
    // The seed is set anew here, so a test sees the same matrices whatever ran before it.
    srand(1);
    for (int m : sizes)
        for (int share : {0, 15, 60, 100})
            for (int bases = 0; bases < 4; bases++) {
                // The low bit of bases is the base of the CSR form, the high bit that of the
                // other: 2 means 0 for CSR and 1 for the other.
                SCOPED_TRACE(testing::Message() << "order " << m << ", " << share << " %, bases " << bases);
                const auto a = random_matrix<T>(m, m + more_columns, share);
                f(a, Csr<T>(a, bases & 1, false), bases >> 1);
                // A failed ASSERT leaves only the function it stands in, here f, so the loops have
                // to look for it themselves.
                if (testing::Test::HasFatalFailure()) return;
            }
}

TYPED_TEST(Sparse, ColumnsAndBack)
{
    using T = TypeParam;
    each_matrix<T>([](const Dense<T>& a, Csr<T> csr, int base) {
        // job[0] picks the direction, 0 away from CSR and 1 back to it; job[1] is the base of the
        // CSR form and job[2] that of the other. The tests of coordinates, blocks, diagonals and
        // skylines begin their job the same way.
        const int m = a.rows, job[] = {0, csr.base, base, 0, 0, 1}, back[] = {1, csr.base, base, 0, 0, 1};
        // A Csr of the transposed matrix serves as the column form, so its rows are the columns of
        // a.
        Csr<T> csc(m, m, base, csr.entries()), again(m, m, csr.base, csr.entries());
        int info = unset;
        csrcsc<T>(job, &m, csr.values.data(), csr.index.data(), csr.start.data(), csc.values.data(), csc.index.data(),
                  csc.start.data(), &info);
        ASSERT_EQ(info, 0);
        ASSERT_TRUE(csc.dense() == transposed(a) && csc.ascends());
        csrcsc<T>(back, &m, again.values.data(), again.index.data(), again.start.data(), csc.values.data(),
                  csc.index.data(), csc.start.data(), &info);
        ASSERT_TRUE(again.dense() == a && again.ascends());
    });
}

TYPED_TEST(Sparse, CoordinatesAndBack)
{
    using T = TypeParam;
    each_matrix<T>([](const Dense<T>& a, Csr<T> csr, int base) {
        const int m = a.rows, count = csr.entries();
        std::vector<int> row(count), column(count);
        std::vector<T> values(count);
        // job[4] is the room in the coordinate arrays, and job[5] says how much of the work to do.
        int job[] = {0, csr.base, base, 0, count, 3}, info = unset, nnz = unset;
        const auto convert = [&](Csr<T>& c) {
            csrcoo<T>(job, &m, c.values.data(), c.index.data(), c.start.data(), &nnz, values.data(), row.data(),
                      column.data(), &info);
        };
        if (count) {
            job[4] = count - 1, job[5] = 4;  // the lack of room comes first
            convert(csr);
            ASSERT_TRUE(info == 1 && nnz == unset);
            // Now the room suffices, and the 4 in job[5] is refused with 2. After either refusal
            // nnz keeps its old value.
            job[4] = count;
            convert(csr);
            ASSERT_TRUE(info == 2 && nnz == unset);
            job[5] = 3;
        }
        convert(csr);
        ASSERT_TRUE(info == 0 && nnz == count);
        Dense<T> seen(m, m);
        for (int k = 0; k < count; k++) seen(row[k] - base, column[k] - base) = values[k];
        ASSERT_TRUE(seen == a);

        // Shuffles the triples: each k picks a partner among the first k, and the three arrays
        // swap alike so that row, column and value stay together. The way back then can't rely on
        // sorted rows.
        for (int k = count; k > 1; k--) {
            const int other = rand() % k;
            std::swap(row[k - 1], row[other]), std::swap(column[k - 1], column[other]);
            std::swap(values[k - 1], values[other]);
        }
        // Direction 1 groups entries by row; direction 2 has to sort the columns within each row
        // too.
        for (int direction : {1, 2}) {
            Csr<T> again(m, m, csr.base, count);
            job[0] = direction, job[5] = 0;
            convert(again);
            ASSERT_TRUE(again.dense() == a && (direction == 1 || again.ascends()));
            // Positions alone first, then the entries as they come
            Csr<T> in_steps(m, m, csr.base, count);
            job[0] = job[5] = 1;
            convert(in_steps);
            ASSERT_EQ(in_steps.start, again.start);
        }
        // Replaces the shuffled coordinates by fresh ones. With 2 in job[5] the start positions
        // are input, so they are copied beforehand.
        job[0] = 0, job[5] = 3;
        convert(csr);
        Csr<T> copied(m, m, csr.base, count);
        copied.start = csr.start;
        job[0] = 1, job[5] = 2;
        convert(copied);
        ASSERT_TRUE(copied.dense() == a);
    });
}

TYPED_TEST(Sparse, BlocksAndBack)
{
    using T = TypeParam;
    const auto check = [](const Dense<T>& a, Csr<T> csr, int base) {
        const int m = a.rows, n = a.columns;
        for (int lb : {1, 2, 3, 7}) {
            // The last row of blocks may stick out: 5 rows with lb 3 make (5 + 2) / 3 = 2 rows of
            // blocks. ld leaves two unused numbers after each block.
            const int blocks = (m + lb - 1) / lb, ld = lb * lb + 2;
            int job[] = {0, csr.base, base, 0, 0, -1}, info = unset, count = unset;
            const auto convert = [&](int rows, Csr<T>& c, T* values, int* columns, int* start, int stride) {
                csrbsr<T>(job, &rows, &lb, &stride, c.values.data(), c.index.data(), c.start.data(), values, columns,
                          start, &info);
            };
            // With -1 in job[5] only the number of blocks is computed. It arrives through the
            // argument for start, and the arrays are sized by it.
            convert(m, csr, nullptr, nullptr, &count, ld);
            ASSERT_EQ(info, 0);
            std::vector<T> values(count * ld);
            std::vector<int> columns(count), start(blocks + 1);
            job[5] = 1;
            convert(m, csr, values.data(), columns.data(), start.data(), lb * lb - 1);
            ASSERT_EQ(info, 2);
            convert(m, csr, values.data(), columns.data(), start.data(), ld);
            ASSERT_TRUE(info == 0 && start[blocks] == count + base);
            Dense<T> seen(m, n);
            for (int i = 0; i < m; i++)
                for (int q = start[i / lb] - base; q < start[i / lb + 1] - base; q++)
                    for (int c = 0; c < lb; c++) {
                        // The layout inside a block follows the base: by columns if it counts from
                        // 1, by rows if from 0.
                        const int j = (columns[q] - base) * lb + c, r = i % lb;
                        const T value = values[q * ld + (base ? c * lb + r : r * lb + c)];
                        // The last column of blocks may reach past n; what sticks out has to be
                        // zero.
                        if (j < n) seen(i, j) = value;
                        else ASSERT_TRUE(value == 0);
                    }
            ASSERT_TRUE(seen == a);

            for (int drop_zeros : {0, 1}) {
                // If zeros are kept, each element of each block becomes an entry, 9 per block with
                // lb 3. That includes zeros that stick out, hence the larger shape of `again`.
                const int entries = drop_zeros ? csr.entries() : count * lb * lb;
                Csr<T> again(blocks * lb, n + lb, csr.base, entries);
                int back[] = {1, csr.base, base, drop_zeros, 0, 1};
                csrbsr<T>(back, &blocks, &lb, &ld, again.values.data(), again.index.data(), again.start.data(),
                          values.data(), columns.data(), start.data(), &info);
                ASSERT_EQ(again.entries(), entries);
                const auto dense = again.dense();
                for (int i = 0; i < m; i++)
                    for (int j = 0; j < n; j++) ASSERT_TRUE(dense(i, j) == a(i, j));
                if (drop_zeros) continue;
                Csr<T> structure(blocks * lb, n + lb, csr.base, entries);
                // A 0 in job[5] asks for the structure alone, so both arrays of values may be
                // null.
                back[5] = 0;
                csrbsr<T>(back, &blocks, &lb, &ld, nullptr, structure.index.data(), structure.start.data(), nullptr,
                          columns.data(), start.data(), &info);
                ASSERT_TRUE(structure.index == again.index && structure.start == again.start);
            }
        }
    };
    each_matrix<T>(check);
    each_matrix<T>(check, 20);
    // Blocks of order 0 are refused with 1. The square of 92682 is 8589953124, past the range of
    // int, and still has to be found larger than the stride of 100, which gives 2.
    const int job[] = {0, 0, 0, 0, 0, 1}, m = 1, zero = 0, ld = 100, huge = 46341 * 2;
    int start[] = {0, 1}, column[] = {0}, info = unset;
    TypeParam value[] = {1};
    csrbsr<TypeParam>(job, &m, &zero, &ld, value, column, start, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, 1);
    csrbsr<TypeParam>(job, &m, &huge, &ld, value, column, start, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, 2);
}

TYPED_TEST(Sparse, DiagonalsAndBack)
{
    using T = TypeParam;
    const auto check = [](const Dense<T>& a, Csr<T> csr, int base) {
        const int m = a.rows, n = a.columns, ld = m + 1;
        // fill goes into job[5]. Its units digit asks for the entries on none of the diagonals, as
        // a CSR matrix of their own. With 10 added the routine chooses the diagonals and sets
        // count and distance; otherwise it takes the two given here.
        for (int fill : {0, 1, 10, 11})
            for (bool in_place : {false, true}) {
                std::vector<int> distance(m + n + 2);
                int job[] = {0, csr.base, base, 0, 0, fill}, info = unset, count = 2;
                distance[0] = 1, distance[1] = -40;  // the second one lies outside of all matrices
                std::vector<T> values(distance.size() * ld, T(5));
                Csr<T> source = csr, rest(m, n, base, csr.entries());
                // In place, the rest overwrites the source and comes back in the other base, which
                // dense() needs to know. job[1] still has the base of the entries going in.
                if (in_place) source.base = base;
                Csr<T>& to = in_place ? source : rest;
                csrdia<T>(job, &m, source.values.data(), source.index.data(), source.start.data(), values.data(), &ld,
                          distance.data(), &count, to.values.data(), to.index.data(), to.start.data(), &info);
                // An order of 0 is refused with -1, whereas success leaves info unwritten.
                if (!m) {
                    ASSERT_EQ(info, -1);
                    continue;
                }
                ASSERT_EQ(info, unset);
                Dense<T> seen = fill % 10 ? to.dense() : Dense<T>(m, n);
                std::vector<int> entries(count);
                for (int d = 0; d < count; d++)
                    for (int i = 0; i < m; i++) {
                        const int j = i + distance[d];
                        if (j < 0 || j >= n) continue;
                        // The element of row i lies at place i of its diagonal, whatever the sign
                        // of the distance. Places whose column falls outside the matrix are not
                        // looked at.
                        seen(i, j) += values[i + d * ld];
                        entries[d] += !(a(i, j) == 0);
                    }
                // With fill 0 only the given diagonal at distance 1 is converted, and the rest is
                // not asked for, so all else has to be missing.
                for (int i = 0; i < m; i++)
                    for (int j = 0; j < n; j++) ASSERT_TRUE(seen(i, j) == (fill || j == i + 1 ? a(i, j) : T(0)));
                if (fill < 10) continue;
                for (int d = 1; d < count; d++)  // long diagonals first, then lower ones
                    ASSERT_TRUE(entries[d - 1] > entries[d] ||
                                (entries[d - 1] == entries[d] && distance[d - 1] < distance[d]));
                if (n > m) continue;  // the way back knows square matrices only
                Csr<T> again(m, m, csr.base, csr.entries());
                job[0] = 1, job[5] = 0;
                csrdia<T>(job, &m, again.values.data(), again.index.data(), again.start.data(), values.data(), &ld,
                          distance.data(), &count, nullptr, nullptr, nullptr, &info);
                ASSERT_TRUE(again.dense() == a);
            }
    };
    each_matrix<T>(check);
    each_matrix<T>(check, 20);
}

TYPED_TEST(Sparse, SkylineAndBack)
{
    using T = TypeParam;
    each_matrix<T>([](const Dense<T>& a, Csr<T> csr, int base) {
        const int m = a.rows;
        for (int upper : {0, 1}) {
            // job[3] picks the triangle: 1 is the upper one, stored by columns, and 0 the lower
            // one, stored by rows. job[4] is the room for values, and 1 in job[5] asks for the
            // start positions alone.
            int job[] = {0, csr.base, base, upper, -1, 1}, info = unset;
            std::vector<int> start(m + 1);
            const auto convert = [&](Csr<T>& c, std::vector<T>& values) {
                csrsky<T>(job, &m, c.values.data(), c.index.data(), c.start.data(), values.data(), start.data(), &info);
            };
            std::vector<T> values;
            convert(csr, values);
            ASSERT_TRUE(info == unset && start[0] == base);
            const int size = start[m] - base;
            values.resize(size);
            job[5] = 0, job[4] = size - 1;
            convert(csr, values);
            ASSERT_EQ(info, 1);
            // Even a call refused for lack of room leaves complete start positions, so the size
            // can be learned from it.
            ASSERT_EQ(start[m] - start[0], size);
            job[4] = size;
            convert(csr, values);
            ASSERT_TRUE(info == 0 && start[0] == base);
            Dense<T> triangle = a, seen(m, m);
            for (int i = 0; i < m; i++) {
                for (int j = 0; j < m; j++)
                    if (upper ? j < i : j > i) triangle(i, j) = T(0);
                // A line runs without gaps from its first entry to the diagonal, which comes last
                // and is stored even if zero. If row 3 of the lower triangle begins at column 1,
                // it has 3 values, and t = 2 leads to column 1.
                const int end = start[i + 1] - base, length = start[i + 1] - start[i];
                ASSERT_GE(length, 1);
                for (int t = 0; t < length; t++) (upper ? seen(i - t, i) : seen(i, i - t)) = values[end - 1 - t];
                // No line begins with a zero, but for the diagonal.
                ASSERT_TRUE(length == 1 || !(values[end - length] == 0));
            }
            ASSERT_TRUE(seen == triangle);
            Csr<T> again(m, m, csr.base, csr.entries());
            job[0] = 1;
            convert(again, values);
            ASSERT_TRUE(again.dense() == triangle && again.ascends());
        }
    });
}

TEST(Rows, AreSortedInPlace)
{
    const int one = 1, two = 2;
    // Without memory the sort has to work all the same, with the same result.
    for (int granted : {INT_MAX, 0})
        for (int length : {0, 1, 2, 64, 65, 1000}) {
            std::vector<std::pair<int, double>> entries(length + 1);
            // Drawing from about half as many columns as there are entries makes repeats, and the
            // value k records the old position, so a sort that is not stable shows.
            for (int k = 0; k <= length; k++) entries[k] = {rand() % (length / 2 + 1), k};
            std::vector<int> columns;
            std::vector<double> values;
            for (auto [column, value] : entries) columns.push_back(column), values.push_back(value);
            // Row 1 holds the single entry at position 1, and row 2 the others, from 2 to length +
            // 1.
            const int start[] = {1, 2, length + 2};
            memory::left = granted;
            zqr_spblas_r7v_dsortrow(&one, &two, start, columns.data(), values.data());
            memory::left = INT_MAX;
            std::stable_sort(entries.begin() + 1, entries.end(), [](auto a, auto b) { return a.first < b.first; });
            for (int k = 0; k <= length; k++)
                ASSERT_TRUE(columns[k] == entries[k].first && values[k] == entries[k].second) << length << ", " << k;
        }
}

TEST(Skyline, SizeBeyondIntegersIsRefused)
{
    // Row i reaches back to column 0: more than 2^32 values.
    const int m = 100000, job[] = {0, 0, 0, 0, 1000, 0};
    std::vector<int> start(m + 1), column(m), to(m + 1);
    std::vector<float> values(m), room(1000);
    for (int i = 0; i <= m; i++) start[i] = i;
    int info = unset;
    // Row i holds i + 1 values, 5000050000 in all, and the total has to be found larger than the
    // room of 1000.
    csrsky<float>(job, &m, values.data(), column.data(), start.data(), room.data(), to.data(), &info);
    EXPECT_EQ(info, 1);
}

TYPED_TEST(Sparse, DenseAndBack)
{
    using T = TypeParam;
    srand(2);
    for (int m : sizes)
        for (int n : sizes)
            for (int base : {0, 1})
                for (int by_columns : {0, 1})
                    for (int part : {0, 1, 2}) {
                        SCOPED_TRACE(testing::Message() << m << " x " << n << " part " << part);
                        const auto a = random_matrix<T>(m, n, 50);
                        auto expected = a;
                        int entries = 0;
                        for (int i = 0; i < m; i++)
                            for (int j = 0; j < n; j++) {
                                // Part 0 keeps the lower triangle and part 1 the upper one, both
                                // with the diagonal; part 2 keeps everything.
                                if (part == 0 ? j > i : part == 1 && j < i) expected(i, j) = T(0);
                                entries += !(expected(i, j) == 0);
                            }
                        const int ld = (by_columns ? m : n) + 1;
                        const auto place = [=](int i, int j) { return by_columns ? i + j * ld : i * ld + j; };
                        std::vector<T> array(ld * ((by_columns ? n : m) + 1), T(7));
                        for (int i = 0; i < m; i++)
                            for (int j = 0; j < n; j++) array[place(i, j)] = a(i, j);
                        int job[] = {0, by_columns, base, part, entries, 1}, info = unset;
                        Csr<T> csr(m, n, base, entries);
                        const auto convert = [&] {
                            dnscsr<T>(job, &m, &n, array.data(), &ld, csr.values.data(), csr.index.data(),
                                      csr.start.data(), &info);
                        };
                        if (entries) {
                            // One entry too few gives a positive info, which the next call has to
                            // set back to 0.
                            job[4] = entries - 1;
                            convert();
                            ASSERT_GT(info, 0);
                            job[4] = entries;
                        }
                        convert();
                        ASSERT_TRUE(info == 0 && csr.dense() == expected && csr.ascends());

                        // Back into an array whose other part stays
                        job[0] = 1;
                        // The 7 shows both where the routine fails to write a zero inside the part
                        // and where it writes outside.
                        std::fill(array.begin(), array.end(), T(7));
                        convert();
                        for (int i = 0; i < m; i++)
                            for (int j = 0; j < n; j++) {
                                const bool in_part = part == 0 ? j <= i : part == 2 || j >= i;
                                ASSERT_TRUE(array[place(i, j)] == (in_part ? expected(i, j) : T(7)));
                            }
                        if (!entries) continue;
                        csr.index[entries - 1] = n + base;
                        convert();
                        ASSERT_GT(info, 0);
                    }
}

// ---- Products and sums; all indices count from 1 here.

struct Shape { int m, k, n; };
// Products reads a shape as m, k, n, and Sums as rows, columns and block size. So {4, 0, 3} means
// an inner dimension of 0 in one and matrices without columns in the other, and {5, 6, 0} a
// product without columns or a block size of 0.
constexpr Shape shapes[] = {{1, 1, 1}, {3, 5, 4}, {8, 8, 8},       {13, 7, 20},    {6, 30, 2},
                            {4, 0, 3}, {5, 6, 1}, {5, 6, 0}, {3, 2100, 2}, {1100, 2, 3}, {30, 5, 400}};

// Runs compute(request, C, nzmax) as a caller would: at once with just enough room, with one entry too few, and as a
// count that a second call fills. Results have the entries and order of the first way.
template <class T, class Compute>
void check_requests(const Dense<T>& expected, int entries, bool counts_are_positions, Compute compute)
{
    // Request 0 does all at once, 1 only counts, and 2 fills a C whose start positions are set.
    const int m = expected.rows, n = expected.columns;
    Csr<T> c(m, n, 1, entries), filled(m, n, 1, entries);
    ASSERT_EQ(compute(0, c, entries), 0);
    ASSERT_EQ(c.start[0], 1);
    ASSERT_TRUE(c.dense() == expected);
    ASSERT_EQ(c.entries(), entries);
    if (entries) {
        Csr<T> small(m, n, 1, entries - 1);
        ASSERT_GT(compute(0, small, entries - 1), 0);
    }
    ASSERT_EQ(compute(1, filled, 0), 0);
    if (!counts_are_positions) {
        // The count of row i arrives in start[i + 1]. Counts of 2, 0 and 3 become the positions 1,
        // 3, 3, 6.
        filled.start[0] = 1;
        for (int i = 0; i < m; i++) filled.start[i + 1] += filled.start[i];
    }
    ASSERT_EQ(filled.start, c.start);
    // The room passed is 0, since the fill has to go by the start positions alone.
    ASSERT_EQ(compute(2, filled, 0), 0);
    ASSERT_TRUE(filled.index == c.index && filled.values == c.values);
}

int not_zero(const auto& a)
{
    return std::count_if(a.values.begin(), a.values.end(), [](auto v) { return !(v == 0); });
}

TYPED_TEST(Sparse, Products)
{
    using T = TypeParam;
    srand(3);
    for (auto [m, k, n] : shapes)
        for (int share : {2, 40})
            for (int conjugated : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message() << m << " x " << k << " x " << n << " conjugated " << conjugated);
                const int one = 1, zero = 0, four = 4;
                const auto a = random_matrix<T>(m, k, share), b = random_matrix<T>(k, n, share);
                // Positive parts: entries that are there in a real matrix are not zero.
                const Csr<T> sa(a, 1, false), sb(b, 1, false), sc(random_matrix<T>(m, n, share), 1, false);
                Dense<T> pattern(m, n);
                // Counts the places of a product that get a term at all, by multiplying patterns
                // of zeros and ones. Terms such as 2 and -2 may cancel, but their place still
                // counts as an entry.
                const auto times = [&](const auto& x, const auto& y) {
                    Dense<float> p(x.rows, x.columns), q(y.rows, y.columns);
                    for (size_t i = 0; i < p.values.size(); i++) p.values[i] = !(x.values[i] == 0);
                    for (size_t i = 0; i < q.values.size(); i++) q.values[i] = !(y.values[i] == 0);
                    return not_zero(p * q);
                };
                check_requests<T>(a * b, times(a, b), false, [&](int request, Csr<T>& c, int room) {
                    int info = unset;
                    mcsr_notr<T>(&one, &m, &n, &request, &four, sa.values.data(), sa.index.data(), sa.start.data(),
                                 sb.values.data(), sb.index.data(), sb.start.data(), c.values.data(), c.index.data(),
                                 c.start.data(), &room, &zero, &one, &info);
                    return info;
                });
                if (testing::Test::HasFatalFailure()) return;
                // Some rows after the others
                Csr<T> parts(m, n, 1, times(a, b));
                const int middle = m / 2, behind = middle + 1, room = parts.index.size();
                for (const auto& [first, last] : {std::pair(one, middle), std::pair(behind, m)}) {
                    // The second call appends to the first and needs the number of entries before
                    // it, read off the start position that the first call wrote. With m = 1 the
                    // first range is 1 to 0, which is empty, and the second begins at row 1 too,
                    // with nothing before it.
                    const int before = first == 1 ? 0 : parts.start[middle] - 1;
                    int info = unset;
                    mcsr_notr<T>(&first, &last, &n, &zero, &four, sa.values.data(), sa.index.data(), sa.start.data(),
                                 sb.values.data(), sb.index.data(), sb.start.data(), parts.values.data(),
                                 parts.index.data(), parts.start.data(), &room, &before, &one, &info);
                    ASSERT_EQ(info, 0);
                }
                ASSERT_TRUE(parts.start[0] == 1 && parts.dense() == a * b);

                const auto b2 = sc.dense();
                for (int block : {-1, 1, 3, 50})
                    for (bool in_order : {true, false}) {
                        SCOPED_TRACE(testing::Message() << "blocks of " << block);
                        const Csr<T> rows(a, 1, in_order);
                        // multcsr_trom conjugates for 1 alone, multcsr_tr for 1 and 2, so the
                        // checks below pass different conditions.
                        const auto product = [&](bool conj) { return transposed(a, conj) * b2; };
                        check_requests<T>(product(conjugated == 1), times(transposed(a), b2), true,
                                          [&](int request, Csr<T>& c, int room) {
                            int info = unset, threads = 8;
                            multcsr_trom<T>(&conjugated, &m, &k, &n, &request, &conjugated, &block, rows.values.data(),
                                            rows.index.data(), rows.start.data(), sc.values.data(), sc.index.data(),
                                            sc.start.data(), c.values.data(), c.index.data(), c.start.data(), &room,
                                            &threads, &info);
                            // The routine lowers threads to the number of whole blocks of columns,
                            // but not below 1: k = 7 in blocks of 3 allows 2. A block size of -1
                            // counts as 1 in this bound.
                            EXPECT_LE(threads, std::max(k / std::max(block, 1), 1));
                            return info;
                        });
                        // This one leaves out sums that are zero.
                        const auto expected = product(conjugated);
                        // Where sums cancel, the two numbers of entries differ and this check is
                        // left out.
                        if (not_zero(expected) != times(transposed(a), b2)) continue;
                        check_requests<T>(expected, not_zero(expected), true, [&](int request, Csr<T>& c, int room) {
                            int info = unset;
                            multcsr_tr<T>(&conjugated, &m, &k, &n, &request, &block, rows.values.data(),
                                          rows.index.data(), rows.start.data(), sc.values.data(), sc.index.data(),
                                          sc.start.data(), c.values.data(), c.index.data(), c.start.data(), &room,
                                          &info);
                            // After a refusal or a mere count there are no entries whose order
                            // could be looked at.
                            EXPECT_TRUE(info || request == 1 || c.ascends());
                            return info;
                        });
                        if (testing::Test::HasFatalFailure()) return;
                    }

                // A row of this Dense is a column of the product, so c(j, i) is element (i, j).
                // The spare number per column makes the leading dimension differ from m.
                Dense<T> c(n, m + 1), ct(n, k + 1);  // stored by columns
                const int ldc = m + 1, ldct = k + 1;
                csrmultd_ker<T>(&conjugated, &one, &m, &n, sa.values.data(), sa.index.data(), sa.start.data(),
                                sb.values.data(), sb.index.data(), sb.start.data(), c.values.data(), &ldc);
                csrmultd_ker_t<T>(&conjugated, &m, &k, &n, sa.values.data(), sa.index.data(), sa.start.data(),
                                  sc.values.data(), sc.index.data(), sc.start.data(), ct.values.data(), &ldct);
                // Transposing twice, the inner time with conjugation if asked, gives a conjugated
                // but not transposed.
                const auto expected = transposed(transposed(a, conjugated)) * b;
                const auto expected_t = transposed(a, conjugated) * b2;
                for (int j = 0; j < n; j++) {
                    for (int i = 0; i < m; i++) ASSERT_TRUE(c(j, i) == expected(i, j));
                    for (int i = 0; i < k; i++) ASSERT_TRUE(ct(j, i) == expected_t(i, j));
                }
            }
}

TYPED_TEST(Sparse, Sums)
{
    using T = TypeParam;
    srand(4);
    const T beta = whole_number<T>();
    for (auto [m, n, block] : shapes)
        for (int share : {0, 30, 90})
            for (int conjugated : {0, 1}) {
                SCOPED_TRACE(testing::Message() << m << " x " << n);
                const int one = 1, both = 3;
                const auto a = random_matrix<T>(m, n, share), b = random_matrix<T>(m, n, 40);
                auto c = a;
                int entries = 0;
                for (size_t i = 0; i < c.values.size(); i++) {
                    c.values[i] += beta * b.values[i];
                    // An entry counts if either matrix has it, even where the sum is zero.
                    entries += !(a.values[i] == 0 && b.values[i] == 0);
                }
                // The lambda owns copies of the inputs and passes them as writable arrays, which
                // the requests share. Their rows go in unordered, while those of C have to ascend.
                check_requests<T>(c, entries, false, [&, sa = Csr<T>(a, 1, false), sb = Csr<T>(b, 1, false)](
                                                         int request, Csr<T>& c, int room) mutable {
                    int info = unset;
                    mcsradd_notr<T>(&one, &m, &request, &both, sa.values.data(), sa.index.data(), sa.start.data(),
                                    &beta, sb.values.data(), sb.index.data(), sb.start.data(), c.values.data(),
                                    c.index.data(), c.start.data(), &room, &info);
                    EXPECT_TRUE(info || request == 1 || c.ascends());
                    return info;
                });
                // The second matrix is handed over transposed, and conjugated if asked. The
                // routine undoes both, so the same c is expected.
                const Csr<T> in_order(a, 1), sb(transposed(b, conjugated), 1, false);
                check_requests<T>(
                    c, entries, false, [&, sa = in_order, sb = sb](int request, Csr<T>& c, int room) mutable {
                        int info = unset;
                        const int none = 0;
                        mcsradd_tr<T>(&conjugated, &m, &n, &request, &none, sa.values.data(), sa.index.data(),
                                      sa.start.data(), &beta, sb.values.data(), sb.index.data(), sb.start.data(),
                                      c.values.data(), c.index.data(), c.start.data(), &room, &block, &info);
                        return info;
                    });
                if (testing::Test::HasFatalFailure()) return;
            }
}

// Rows in two passes, as for callers that size C themselves. A row keeps its columns in the order of their first terms.
TEST(RowKernels, CountAndFill)
{
    // A counts from 1 and B from 0. Counted from 0, row 0 of A has 2 in column 1, then 3 in column
    // 0, and row 1 has 5 in column 0.
    const int ja[] = {2, 1, 1}, starts_a[] = {1, 3}, ends_a[] = {3, 4}, jb[] = {3, 0, 3}, ib[] = {0, 2, 3};
    const double a[] = {2, 3, 5}, b[] = {10, 20, 30};
    const sparse::Rows<double> rows_a = {1, a, ja, starts_a, ends_a}, rows_b = {0, b, jb, ib, ib + 1};
    int marker[] = {-1, -1, -1, -1}, counts[3] = {}, columns[4];
    double values[4];
    sparse::zqr_sparse_d_csr__g_n_spmm_notr_row_struct_i4_r7v(marker, 0, 2, 0, 0, rows_a, rows_b, counts);
    EXPECT_TRUE(counts[1] == 2 && counts[2] == 2);
    const int ic[] = {1, 3};
    // Marks have to be -1 when a pass starts, and the filling pass has to leave them so again.
    std::fill_n(marker, 4, -1);
    sparse::zqr_sparse_d_csr__g_n_spmm_notr_row_i4_r7v(marker, 0, 2, 0, 0, rows_a, rows_b, {1, values, columns, ic});
    // Row 0 meets column 3 of B first, with 2 * 30 + 3 * 10 = 90, then column 0 with 3 * 20 = 60.
    // Row 1 gives 5 * 10 and 5 * 20. C counts from 1, so column 3 is written as 4.
    EXPECT_EQ(std::vector(columns, columns + 4), (std::vector{4, 1, 4, 1}));
    EXPECT_EQ(std::vector(values, values + 4), (std::vector{90., 60., 50., 100.}));
    EXPECT_EQ(std::vector(marker, marker + 4), std::vector(4, -1));
}

// Calls compute(info) with more and more memory, until it is enough.
template <class Compute> void expect_refusals(Compute compute)
{
    for (int granted = 0; granted < 20; granted++) {
        int info = unset;
        memory::left = granted;
        compute(&info);
        // A negative memory::left tells that a request was refused; it has to be read before the
        // limit is lifted.
        const bool refused = memory::left < 0;
        memory::left = INT_MAX;
        EXPECT_EQ(memory::held, 0);
        if (!refused) {
            // The first round without a refusal ends the test. It can't be round 0, as each
            // routine here is expected to need memory. unset is accepted because csrdia leaves
            // info alone on success.
            EXPECT_GT(granted, 0);
            EXPECT_TRUE(info == 0 || info == unset) << info;
            return;
        }
        EXPECT_TRUE(info == -1 || info == -3) << granted << ": " << info;
    }
    ADD_FAILURE() << "memory is never enough";
}

TEST(Memory, RefusalsAreReported)
{
    // The diagonals need the most numbers: at most 2 * 520 - 1 = 1039 of them with 520 values each
    // are 540280, within the 540800 of other_form. C has room for a full matrix, so a product
    // can't fail for lack of it.
    const int m = 520, zero = 0, one = 1, two = 2, four = 4, unsorted = -1, room = m * m;
    const double beta = 1;
    Csr<double> full(random_matrix<double>(m, m, 1), 1), result(m, m, 1, room);
    std::vector<double> other_form(2 * m * m);
    double *a = full.values.data(), *c = result.values.data(), *b = other_form.data();
    int *ja = full.index.data(), *ia = full.start.data(), *jc = result.index.data(), *ic = result.start.data();
    int distances[2 * m], count = 0, threads = 1;
    expect_refusals([&](int* info) {
        const int job[] = {0, 1, 1, 0, 0, 1};
        zqr_spblas_r7v_zqr_dcsrbsr(job, &m, &two, &four, a, ja, ia, b, jc, ic, info);
    });
    expect_refusals([&](int* info) {
        const int job[] = {0, 1, 1, 0, 0, 10};
        zqr_spblas_r7v_zqr_dcsrdia(job, &m, a, ja, ia, b, &m, distances, &count, c, jc, ic, info);
    });
    expect_refusals([&](int* info) {
        zqr_spblas_r7v_dmcsr_notr(&one, &m, &m, &zero, &zero, a, ja, ia, a, ja, ia, c, jc, ic, &room, &zero, &one,
                                  info);
    });
    expect_refusals([&](int* info) {
        zqr_spblas_r7v_dmultcsr_trom(&zero, &m, &m, &m, &zero, &unsorted, &two, a, ja, ia, a, ja, ia, c, jc, ic, &room,
                                     &threads, info);
    });
    expect_refusals([&](int* info) {
        zqr_spblas_r7v_dmultcsr_tr(&zero, &m, &m, &m, &zero, &two, a, ja, ia, a, ja, ia, c, jc, ic, &room, info);
    });
    expect_refusals([&](int* info) {
        zqr_spblas_r7v_dmcsradd_tr(&zero, &m, &m, &zero, &zero, a, ja, ia, &beta, a, ja, ia, c, jc, ic, &room, &two,
                                   info);
    });
}

TEST(LargeProducts, TakeBlocksOfColumns)
{
    // Column j of A is full of j, and B is a column of ones.
    const int m = 300, k = 4000, one = 1, zero = 0, block = 1;
    std::vector<int> ia(m + 1), ja(m * k), ib(m + 1), jb(m, 1), ic(k + 1), jc(k);
    std::vector<double> a(m * k), b(m, 1), c(k);
    for (int i = 0; i <= m; i++) ia[i] = i * k + 1, ib[i] = i + 1;
    // Each row of A holds 1 to 4000, as values and as columns alike. Summed over 300 rows, c[0] is
    // 300 and c[3999] is 1200000. C has one entry per row, so k is exactly enough room.
    for (int p = 0; p < m * k; p++) a[p] = ja[p] = p % k + 1;
    int info = unset, threads = 1;
    zqr_spblas_r7v_dmultcsr_trom(&zero, &m, &k, &one, &zero, &zero, &block, a.data(), ja.data(), ia.data(), b.data(),
                                 jb.data(), ib.data(), c.data(), jc.data(), ic.data(), &k, &threads, &info);
    EXPECT_EQ(info, 0);
    for (int j = 0; j < k; j++) ASSERT_TRUE(c[j] == m * (j + 1.) && jc[j] == 1 && ic[j + 1] == j + 2) << j;
}

TEST(ColumnLists, GoOnWhereTheLastBlockStopped)
{
    // Rows {1 3}, {2}, {1 2 3}
    const int jb[] = {1, 3, 2, 1, 2, 3}, ib[] = {1, 3, 4, 7}, with_positions = 0, rows = 3, ld = 2;
    // next holds for each row the position of its first entry not yet listed, counted from 1. The
    // second block relies on what the first call leaves there, and on columns that ascend within
    // rows.
    int next[] = {1, 3, 4}, list[6], positions[6], counts[2];
    const auto block = [&](int first, int width) {
        zqr_spblas_r7v_smcsradd_gloc(&with_positions, &rows, &first, &width, jb, ib, next, list, positions, counts,
                                     &ld);
    };
    block(1, 2);
    EXPECT_EQ(std::vector(counts, counts + 2), (std::vector{2, 2}));
    // With ld 2 the lists of the two columns alternate: list[0] and list[2] are rows 1 and 3 of
    // column 1, list[1] and list[3] rows 2 and 3 of column 2.
    EXPECT_EQ(std::vector(list, list + 4), (std::vector{1, 2, 3, 3}));
    EXPECT_EQ(std::vector(positions, positions + 4), (std::vector{1, 3, 4, 5}));
    block(3, 1);
    EXPECT_EQ(counts[0], 2);
    EXPECT_TRUE(list[0] == 1 && list[2] == 3 && positions[0] == 2 && positions[2] == 6);
}

TYPED_TEST(Sparse, DenseUpdate)
{
    using T = TypeParam;
    const int m = 5, n = 2, lda = 6, ldb = 7;
    const T nan = std::nan("");
    std::vector<T> a(n * lda), b(n * ldb, nan);
    for (T& x : a) x = whole_number<T>();
    // The routine sets b to a + beta * b, so b becomes a, then 2a, then a + 3 * 2a = 7a; the order
    // of the checks matters.
    const auto check = [&](T beta, int times) {
        matcopy<T>(&m, &n, b.data(), &ldb, a.data(), &lda, &beta);
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) ASSERT_TRUE(b[i + j * ldb] == a[i + j * lda] * T(times));
        // b[m] lies in the gap that ldb leaves after the first column and has to stay NaN.
        ASSERT_FALSE(b[m] == b[m]);
    };
    // b is still full of NaN, so a beta of -0 has to overwrite it instead of scaling it.
    check(T(-0.), 1);
    check(T(1), 2);
    check(T(3), 7);
}

TYPED_TEST(Sparse, Scalars)
{
    using T = TypeParam;
    T x = 0;
    int flag = unset;
    neones<T>(&x);
    zerocheck<T>(&x, &flag);
    EXPECT_TRUE(flag == 0 && std::signbit(*(Real<T>*)&x));
    // NaN raises the flag although it does not compare equal to zero.
    x = std::nan("");
    zerocheck<T>(&x, &flag);
    EXPECT_EQ(flag, 1);
    const int none = 0, some = 10;
    EXPECT_EQ(zqr_spblas_r7v_spmalloc(&none), nullptr);
    void* block = zqr_spblas_r7v_spmalloc(&some);
    EXPECT_NE(block, nullptr);
    zqr_spblas_r7v_spfree(&block);
}

} // namespace
