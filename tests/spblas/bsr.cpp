// Block sparse rows on small integers, whose sums are exact, and some sums that are not, in their documented order
#include "dense.h"
#include <cmath>

namespace zqr::spblas {
namespace {

using Routine = void(const void*, ...);

// m rows of blocks, m columns or more, in any order, some twice; what belongs to no row is not a number.
template <class T> struct Blocks {
    int m, lb;
    bool by_columns;
    std::vector<T> values;
    std::vector<int> columns, starts, ends;

    // Unless sorted, row 1 stays empty and the others get one to five blocks. If sorted, columns
    // ascend without repeats and each row has its diagonal block, on which the solves rely for
    // their pivots.
    Blocks(int m, int columns_of_blocks, int lb, bool by_columns, bool sorted = false)
        : m(m), lb(lb), by_columns(by_columns)
    {
        // An unused block gets a column far out of range and NaN for numbers, so that using it
        // spoils the result.
        const auto add = [&](int j, bool used) {
            columns.push_back(used ? j : -1000000);
            for (int k = 0; k < lb * lb; k++) values.push_back(used ? small_integer<T>() : T(NAN));
        };
        for (int i = 0; i < m; i++) {
            // Positions count from 5 while the arrays begin with block 0, so a routine has to take
            // them relative to the first start. If row 0 has 2 blocks, it runs from 5 to 7, and
            // row 1 starts at 8, behind the unused block.
            starts.push_back(5 + columns.size());
            if (sorted) {
                for (int j = 0; j < columns_of_blocks; j++)
                    if (j == i || rand() % 2) add(j, true);
            } else if (i != 1)
                for (int count = rand() % 5; count >= 0; count--)
                    add(rand() % 3 ? rand() % columns_of_blocks : i, true);
            ends.push_back(5 + columns.size());
            add(0, false);
        }
    }
    // With lb 3, row 1 and column 2 of a block lie at offset 7 by columns and 5 by rows.
    T& element(int p, int r, int c) { return values[p * lb * lb + (by_columns ? c * lb + r : r * lb + c)]; }

    // Calls use(row, column, element) for all that is stored.
    template <class Use> void each(Use use)
    {
        // The element itself is passed, not a copy, so callers can overwrite what a routine must
        // not read. A block stored twice is visited twice and its contributions add up.
        for (int i = 0; i < m; i++)
            for (int p = starts[i] - 5; p < ends[i] - 5; p++)
                for (int r = 0; r < lb; r++)
                    for (int c = 0; c < lb; c++) use(i * lb + r, columns[p] * lb + c, element(p, r, c));
    }
};

// CHECK_KIND pastes these words into routine names, so they can't be renamed alone.
enum Kind { gen, tr, sym, her, skew, diag };

// Calls use(row, column, value) for what the element at (row, column) stands for; false if it is not even read.
template <class T, class Use>
bool use_element(Kind kind, int op, int triangle, int diagonal, bool zero_based, int row, int column, T a, Use use)
{
    // Triangle 1 lies below the diagonal, 0 above. The diagonal is never inside; `diagonal`
    // decides on it.
    const bool inside = triangle == 1 ? column < row : column > row;
    switch (kind) {
    case gen:
        // op runs from -1 to 3. For -1 and 3 the one-based routines conjugate and transpose as for
        // 2, while the zero-based ones add nothing; the element still counts as read.
        if (op == 1) use(row, column, a);
        else if (op == 0) use(column, row, a);
        else if (op == 2 || !zero_based) use(column, row, conj(a));
        return true;
    case tr:
        if (!inside && !(row == column && diagonal == 1)) return false;
        op == 1 ? use(row, column, a) : use(column, row, a);
        return true;
    case sym: case her: {
        if (!inside && !(row == column && diagonal)) return false;
        if (op < 0 || op > 2) return true;
        // first applies where the element is stored, second to its mirror image. For her and op 0,
        // 1+2i at (2, 0) counts as 1+2i there and as 1-2i at (0, 2); op 1 swaps the two, and op 2
        // conjugates both.
        const bool first = kind == sym ? op == 2 : op != 0, second = kind == sym ? op == 2 : op != 1;
        if (row == column) use(row, row, op == 2 ? conj(a) : a);
        else use(row, column, first ? conj(a) : a), use(column, row, second ? conj(a) : a);
        return true;
    }
    case skew:
        if (inside) use(row, column, a), use(column, row, -a);
        return inside;
    case diag:
        if (diagonal != 1 || row != column) return false;
        use(row, row, a);
        return true;
    }
    return true;
}

// Adds the product to a copy of C by the rules of use_element, lets the routine do the same to C
// and compares the whole arrays, gaps included. Elements that the rules leave unread become NaN
// before the call, so reading them shows.
template <class T> void check_product(Routine* routine, Kind kind, bool zero_based)
{
    for (int lb : {1, 2, 3, 4, 7}) {
        for (int flags = 0; flags < 5 * 2 * 2; flags++) {
            // flags counts through op, then triangle, then diagonal: 17 gives op 1, triangle 1 and
            // diagonal 1.
            const int op = flags % 5 - 1, triangle = flags / 5 % 2, diagonal = flags / 10, shift = zero_based ? 3 : -2;
            if (kind == gen ? triangle + diagonal : kind == skew ? op + diagonal : kind == diag && op + triangle)
                continue;
            for (int n : {1, lb == 1 ? 0 : lb == 2 ? 21 : 3}) {  // 21 columns take all widths
                const bool is_long = lb == 3 && n > 1 && flags == 2;  // more rows than are taken at a time
                // b and c get different leading dimensions, so that mixing them up shows. rows
                // covers the m + 2 columns of blocks of gen, as op decides which side is the
                // longer one.
                const int m = is_long ? 70 : 3, rows = (m + 2) * lb, ldb = zero_based ? n + 1 : rows + 1,
                          ldc = zero_based ? n + 2 : rows;
                // The one-based tr, skew and diag routines are held to a single vector whatever n
                // says, and get null for both leading dimensions.
                const int columns = !zero_based && (kind == tr || kind == skew || kind == diag) ? 1 : n;
                Blocks<T> a(m, kind == gen ? m + 2 : m, lb, !zero_based);
                const auto b = small_integers<T>(std::max(ldb, rows) * (std::max(n, 1) + rows));
                auto c = small_integers<T>(b.size()), want = c;
                const T alpha = small_integer<T>();
                const auto place = [&](int row, int column, int ld) {
                    return columns == 1 ? row : zero_based ? row * ld + column : row + column * ld;
                };
                const auto add = [&](int row, int column, T value) {
                    for (int k = 0; k < columns; k++)
                        want[place(row, k, ldc)] += alpha * value * b[place(column, k, ldb)];
                };
                // Without a stored diagonal, diag acts as the identity on each of the m * lb rows.
                // tr below adds a one for each diagonal element that is stored: a block stored
                // twice counts twice, and the empty row of blocks gets none.
                if (kind == diag && diagonal != 1)
                    for (int i = 0; i < m * lb; i++) add(i, i, 1);
                a.each([&](int row, int column, T& value) {
                    if (kind == tr && diagonal != 1 && row == column) add(row, row, 1);
                    if (!use_element(kind, op, triangle, diagonal, zero_based, row, column, value, add)) value = NAN;
                });
                std::vector<int> indices;
                // Zero-based routines subtract the shift from an index, one-based ones add it.
                // Column 4 is stored as 7 either way: 7 - 3 is 4, and 7 - 2 is 5, the fifth
                // column.
                for (int j : a.columns) indices.push_back(zero_based ? j + shift : j + 1 - shift);
                const auto call = [&](auto... options) {
                    routine(options..., &m, &n, &lb, &alpha, a.values.data(), indices.data(), a.starts.data(),
                            a.ends.data(), b.data(), columns == 1 ? nullptr : &ldb, c.data(),
                            columns == 1 ? nullptr : &ldc, &shift);
                };
                if (kind == gen) call(&op);
                else if (kind == skew) call(&triangle);
                else if (kind == diag) call(&diagonal);
                else call(&op, &triangle, &diagonal);
                ASSERT_TRUE(c == want) << "kind " << kind << " of " << sizeof(T) << " bytes, "
                                       << (zero_based ? "zero" : "one") << "-based, lb " << lb << ", n " << n << ", op "
                                       << op << ", triangle " << triangle << ", diagonal " << diagonal;
            }
        }
    }
}

#define CHECK_KIND(l, T, kind)                                                         \
    check_product<T>((Routine*)zqr_spblas_r7v_##l##bsrmm##kind, kind, false);          \
    check_product<T>((Routine*)zqr_spblas_r7v_cspblas_##l##bsrmm##kind, kind, true);
#define CHECK(l, T) \
    CHECK_KIND(l, T, gen) CHECK_KIND(l, T, tr) CHECK_KIND(l, T, sym) CHECK_KIND(l, T, skew) CHECK_KIND(l, T, diag)
TEST(Bsr, ProductsWithMatrices)
{
    ZQR_SDCZ(CHECK)
    CHECK_KIND(c, Cx<float>, her)
    CHECK_KIND(z, Cx<double>, her)
}

// The sum of numbers that round, in as many sums as a register has numbers. The first continues `sum`.
template <class T> T sum_in_lanes(T sum, const std::vector<T>& terms)
{
    // 16 bytes hold 4 floats, 2 doubles or one Cx<double>. Of 11 floats, lane 0 gets sum and terms
    // 0 and 4, lane 1 terms 1 and 5, and so on; terms 8 to 10 follow singly once the lanes are
    // joined.
    constexpr int lanes = std::max<int>(16 / sizeof(T), 1);
    const int n = terms.size(), whole = n / lanes * lanes;
    if (whole) {
        T s[4] = {sum};
        for (int i = 0; i < whole; i++) s[i % lanes] += terms[i];
        sum = lanes == 4 ? (s[0] + s[2]) + (s[1] + s[3]) : lanes == 2 ? s[0] + s[1] : s[0];
    }
    for (int i = whole; i < n; i++) sum += terms[i];
    return sum;
}

// One vector gets the terms of a row in a triangle, and of a column across a block, in the order that callers rely on.
template <class T> void check_order(Routine* triangular, Routine* symmetric)
{
    const int one = 1, two = 2, zero = 0, end = 1;
    const auto random = [] { return T(rand() * 0x1p-31); };
    const T alpha = 1;
    for (int lb : {1, 2, 3, 4, 5, 8, 11}) {
        std::vector<T> a(lb * lb), b(2 * lb, T(1)), c(2 * lb), terms;
        for (T& t : a) t = random();
        for (T& t : c) t = random();
        auto y = c;
        triangular(&one, &one, &one, &one, &one, &lb, &alpha, a.data(), &zero, &zero, &end, b.data(), &one, y.data(),
                   &one, &zero);
        for (int i = 0; i < lb; i++)
            EXPECT_EQ(y[i], sum_in_lanes(c[i], {&a[i * lb], &a[i * lb + i + 1]})) << "row " << i << " of " << lb;

        y = c;
        // The block now lies in column 1 of blocks, above the diagonal, so its mirror image adds
        // the sums down its columns to the second half of y.
        symmetric(&one, &zero, &zero, &one, &one, &lb, &alpha, a.data(), &one, &zero, &end, b.data(), &one, y.data(),
                  &one, &zero);
        for (int j = 0; j < lb; j++) {
            terms.clear();
            for (int i = 0; i < lb; i++) terms.push_back(a[i * lb + j]);
            T want = c[lb + j];
            // double and Cx<float> sum by lanes here, float and Cx<double> one term after the
            // other.
            if (sizeof(T) == 8) want = sum_in_lanes(want, terms);
            else for (T t : terms) want += t;
            EXPECT_EQ(y[lb + j], want) << "column " << j << " of " << lb;
        }

        // Matrices get one term after the other.
        std::vector<T> wide(2 * lb * 2, T(1)), sums(2 * lb * 2);
        triangular(&one, &one, &one, &one, &two, &lb, &alpha, a.data(), &zero, &zero, &end, wide.data(), &two,
                   sums.data(), &two, &zero);
        T want = 0;
        for (int j = 0; j < lb; j++) want += a[(lb - 1) * lb + j];
        EXPECT_EQ(sums[2 * lb - 1], want) << lb;
    }
}
#define CHECK_ORDER(l, T) \
    check_order<T>((Routine*)zqr_spblas_r7v_cspblas_##l##bsrmmtr, (Routine*)zqr_spblas_r7v_cspblas_##l##bsrmmsym);
TEST(Bsr, Order)
{
    ZQR_SDCZ(CHECK_ORDER)

    // The row of a mirrored triangle is summed apart.
    const int op = 0, upper = 0, none = 0, one = 1, lb = 5, shift = 0, end = 1;
    std::vector<Cx<float>> a(lb * lb), b(lb, 1), c(lb);
    const Cx<float> alpha = 1;
    // Added in turn these give 2^-24, as 1 + 2^-24 rounds to 1. Two lanes pair 1 with -1 and 2^-24
    // with 2^-24, which gives the expected 2^-23. b[0] is zero to keep the mirrored terms out.
    a[1] = 1, a[2] = a[4] = 0x1p-24f, a[3] = -1;
    b[0] = 0;
    zqr_spblas_r7v_cspblas_cbsrmmher(&op, &upper, &none, &one, &one, &lb, &alpha, a.data(), &shift, &shift, &end,
                                     b.data(), nullptr, c.data(), nullptr, &shift);
    EXPECT_EQ(c[0], 0x1p-23f);
}

// Rows of blocks in two calls, the second of which reaches columns of blocks before its own.
TEST(Bsr, PartsOfAMatrix)
{
    const int op = 0, lower = 1, diagonal = 1, m = 4, half = 2, n = 3, lb = 2, shift = 0, shifted = half;
    Blocks<double> a(m, m, lb, false, true);
    const auto b = small_integers<double>(m * lb * n);
    auto whole = small_integers<double>(b.size()), parts = whole;
    const double alpha = 2;
    const auto add = [&](int from, const int* rows, const int* base, std::vector<double>& c) {
        const int position = a.starts[from] - a.starts[0], row = from * lb * n;
        zqr_spblas_r7v_cspblas_dbsrmmsym(&op, &lower, &diagonal, rows, &n, &lb, &alpha, &a.values[position * lb * lb],
                                         &a.columns[position], &a.starts[from], &a.ends[from], &b[row], &n, &c[row], &n,
                                         base);
    };
    add(0, &m, &shift, whole);
    add(0, &half, &shift, parts);
    // With a base of 2, stored column 3 means column 1 of this part and column 0 means -2. So b
    // and c must point into whole arrays, and mirrored elements add to rows of c before the
    // pointer.
    add(half, &half, &shifted, parts);
    EXPECT_EQ(parts, whole);
}

// Nothing is done to C but additions.
TEST(Bsr, KeepsWhatItAddsTo)
{
    const int op = 1, m = 2, n = 1, lb = 2, shift = 0, columns[] = {1}, starts[] = {1, 2}, ends[] = {2, 2};
    const Cx<double> alpha = 1, a[4] = {1, 1, 1, 1}, b[2] = {1, 1};
    // Infinity times 1+0i would bring in a NaN, and adding zero in the empty row would turn -0
    // into 0.
    Cx<double> c[4] = {Cx<double>(INFINITY), 1, -0.0, 2};
    zqr_spblas_r7v_zbsrmmgen(&op, &m, &n, &lb, &alpha, a, columns, starts, ends, b, nullptr, c, nullptr, &shift);
    EXPECT_EQ(c[0], Cx<double>(INFINITY));
    EXPECT_EQ(c[1], Cx<double>(3));
    EXPECT_TRUE(std::signbit(c[2].re));
}

// ---- Vectors

template <class T> void bsr_gemvout_par(const Kernel& kernel)
{
    const auto call = (void (*)(const int*, const int*, int, const int*, const T*, const T*, const int*, const int*,
                                const int*, const T*, const T*, T*))kernel.call;
    const int m = 5;
    for (int lb : {1, 2, 3, 4, 5, 6, 7, 10}) {
        Blocks<T> a(m, m + 2, lb, !kernel.letters.by_rows());
        for (int& j : a.columns) j += kernel.letters.first_index();
        const auto x = small_integers<T>((m + 2) * lb);
        const T alpha = small_integer<T>();
        for (const T beta : {T(0), T(2)}) {
            auto y = small_integers<T>(m * lb), want = y;
            for (T& t : want) t = beta * t;
            for (int& j : a.columns) j -= kernel.letters.first_index();
            a.each([&](int i, int j, T value) { want[i] += alpha * value * x[j]; });
            for (int& j : a.columns) j += kernel.letters.first_index();
            // With a beta of 0 the old y must not be read, since NaN times 0 stays NaN.
            if (beta == 0) std::fill(y.begin(), y.end(), T(NAN));
            // Rows of blocks count from 1 with last included, so {3, 2} is empty. The ranges meet
            // each row once; twice would apply beta twice.
            for (const auto& [first, last] : {std::pair{1, 2}, {3, 2}, {3, 5}})
                call(&first, &last, 0, &lb, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends.data(),
                     x.data(), &beta, y.data());
            EXPECT_TRUE(y == want) << "lb " << lb;
        }
    }
}

template <class T> void bsr_mvout_par(const Kernel& kernel)
{
    const auto call = (void (*)(const int*, const int*, int, const int*, const T*, const T*, const int*, const int*,
                                const int*, const T*, T*))kernel.call;
    const int m = 5;
    for (int lb : {1, 2, 3, 4, 5, 6, 7, 10}) {
        Blocks<T> a(m, m, lb, !kernel.letters.by_rows());
        const bool lower = kernel.letters.triangle == 'l';
        const auto x = small_integers<T>(m * lb);
        auto y = small_integers<T>(m * lb), want = y;
        const T alpha = small_integer<T>();
        a.each([&](int i, int j, T& value) {
            if (i != j && (j < i) != lower) value = NAN;
            else {
                want[i] += alpha * value * x[j];
                if (i != j) want[j] += alpha * value * x[i];
            }
        });
        for (int& j : a.columns) j += kernel.letters.first_index();
        for (const auto& [first, last] : {std::pair{1, 2}, {3, 2}, {3, 5}}) {
            // In an upper triangle nothing before the first row is touched, and the vectors passed
            // begin there: 8 numbers in for first 3 and lb 4. Lower rows reach back to column 0
            // and need whole vectors.
            const int skipped = lower ? 0 : (first - 1) * lb;
            call(&first, &last, 0, &lb, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends.data(),
                 x.data() + skipped, y.data() + skipped);
        }
        EXPECT_TRUE(y == want) << "lb " << lb;
    }
}

TEST(Bsr, ProductsWithVectors) { run({ZQR_SPBLAS_BSR_PRODUCTS(KERNEL)}); }

// ---- Solves

template <class T> T pivot()
{
    // Dividing the small right-hand sides by 1, 2, -i or -2i is exact: 6 / -2i is 3i.
    const Real<T> r = 1 << rand() % 2;
    if constexpr (is_complex<T>) return rand() % 2 ? T(0, -r) : T(r);
    else return r;
}

enum Solve { with_matrix, with_transposed, with_diagonal };

// Unknowns are integers and pivots powers of two, some times i: solutions are exact too.
template <class T> void check_solve(Routine* routine, Solve kind, bool zero_based)
{
    const int m = 4;
    for (int lb : {1, 2, 3, 4, 5}) {
        for (int flags = 0; flags < 4; flags++) {
            const int forward = flags & 1, non_unit = flags / 2, shift = zero_based ? 3 : -2;
            for (int n : {1, lb == 2 ? 21 : 3}) {
                const int rows = m * lb, ld = zero_based ? n + 1 : rows + 1,
                          columns = kind == with_diagonal && !zero_based ? 1 : n;
                const auto place = [&](int row, int column) {
                    return columns == 1 ? row : zero_based ? row * ld + column : row + column * ld;
                };
                Blocks<T> a(m, m, lb, !zero_based, true);
                const auto x = small_integers<T>((rows + 1) * (rows + n + 1));
                auto b = x;
                // b starts as a copy of x, so gaps between rows or columns are compared too. A
                // unit diagonal contributes x itself; otherwise the sum starts from zero. The loop
                // over elements then completes the product, which the routine has to turn back
                // into x.
                for (int k = 0; k < columns; k++)
                    for (int i = 0; i < rows; i++)
                        b[place(i, k)] = kind != with_diagonal && !non_unit ? x[place(i, k)] : T(0);
                // Forward solves need a lower triangle; the transposed one gets it from elements
                // stored above the diagonal.
                const bool lower = forward == (kind == with_matrix);
                a.each([&](int i, int j, T& value) {
                    if (i == j) value = pivot<T>();
                    // Unread are a unit diagonal, the wrong triangle, and everything off the
                    // diagonal if the diagonal alone is used.
                    if (i == j ? kind != with_diagonal && !non_unit : kind == with_diagonal || (j < i) != lower) {
                        value = NAN;
                        return;
                    }
                    const int to = kind == with_transposed ? j : i, from = kind == with_transposed ? i : j;
                    for (int k = 0; k < columns; k++) b[place(to, k)] += value * x[place(from, k)];
                });
                std::vector<int> indices;
                for (int j : a.columns) indices.push_back(zero_based ? j + shift : j + 1 - shift);
                const auto call = [&](auto... options) {
                    routine(options..., &m, &n, &lb, a.values.data(), indices.data(), a.starts.data(), a.ends.data(),
                            b.data(), columns == 1 ? nullptr : &ld, &shift);
                };
                if (kind == with_diagonal) call();
                else call(&forward, &non_unit);
                ASSERT_TRUE(b == x) << "solve " << kind << " of " << sizeof(T) << " bytes, "
                                    << (zero_based ? "zero" : "one") << "-based, lb " << lb << ", n " << n
                                    << ", forward " << forward << ", non-unit " << non_unit;
            }
        }
    }
}

template <class T> void check_block(Routine* routine, bool by_columns)
{
    for (int lb : {0, 1, 2, 3, 5, 8}) {
        // block and row are offsets in single numbers, not in blocks.
        const int block = 3, row = 2;
        const auto a = small_integers<T>(block + lb * lb), x = small_integers<T>(row + lb);
        // The extra last number must stay as it is; with lb 0 it is the only one.
        auto y = small_integers<T>(lb + 1), want = y;
        for (int i = 0; i < lb; i++)
            for (int j = 0; j < lb; j++) want[i] += a[block + (by_columns ? j * lb + i : i * lb + j)] * x[row + j];
        routine(&lb, &block, &row, a.data(), x.data(), y.data());
        EXPECT_TRUE(y == want) << lb;
    }
}

#define CHECK_SOLVES(l, T)                                                                       \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsr_gauss, with_matrix, false);                 \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsr_cspblas_gauss, with_matrix, true);          \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsc_gauss, with_transposed, false);             \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsc_cspblas_gauss, with_transposed, true);      \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsr_invdiag, with_diagonal, false);             \
    check_solve<T>((Routine*)zqr_spblas_r7v_##l##bsr_cspblas_invdiag, with_diagonal, true);      \
    check_block<T>((Routine*)zqr_spblas_r7v_##l##bsrbv, true);                                   \
    check_block<T>((Routine*)zqr_spblas_r7v_cspblas_##l##bsrbv, false);
TEST(Bsr, Solves) { ZQR_SDCZ(CHECK_SOLVES) }

// A row without its block on the diagonal, and one without any: their elements count as zero.
TEST(Bsr, MissingBlocks)
{
    // Row 1 has only a block in column 0 and row 2 has none; the last entry, column 7 with NaN,
    // belongs to no row.
    const int m = 3, n = 1, lb = 1, shift = 0, set = 1, clear = 0, columns[] = {0, 0, 7}, starts[] = {0, 1, 2},
              ends[] = {1, 2, 2};
    const double a[] = {2, 3, NAN};
    double x[] = {2, 1, 4};
    // With a unit diagonal x[1] is 1 - 3 * 2 = -5, and the empty row keeps its 4.
    zqr_spblas_r7v_dbsr_cspblas_gauss(&set, &clear, &m, &n, &lb, a, columns, starts, ends, x, &n, &shift);
    EXPECT_EQ(x[1], -5);
    EXPECT_EQ(x[2], 4);
    // Now x[0] is 2 / 2 = 1, x[1] is (-5 - 3 * 1) / 0 and x[2] is 4 / 0.
    zqr_spblas_r7v_dbsr_cspblas_gauss(&set, &set, &m, &n, &lb, a, columns, starts, ends, x, &n, &shift);
    EXPECT_EQ(x[0], 1);
    EXPECT_EQ(x[1], -INFINITY);
    EXPECT_EQ(x[2], INFINITY);
    x[2] = 4;
    // By columns, an unknown whose column is empty is left alone instead of divided by zero.
    zqr_spblas_r7v_dbsc_cspblas_gauss(&set, &set, &m, &n, &lb, a, columns, starts, ends, x, &n, &shift);
    EXPECT_EQ(x[2], 4);
    zqr_spblas_r7v_dbsr_cspblas_invdiag(&m, &n, &lb, a, columns, starts, ends, x, &n, &shift);
    EXPECT_EQ(x[2], INFINITY);
}

} // namespace
} // namespace zqr::spblas
