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

    Blocks(int m, int columns_of_blocks, int lb, bool by_columns, bool sorted = false) : m(m), lb(lb), by_columns(by_columns)
    {
        const auto add = [&](int j, bool used) {
            columns.push_back(used ? j : -1000000);
            for (int k = 0; k < lb * lb; k++) values.push_back(used ? small_integer<T>() : T(NAN));
        };
        for (int i = 0; i < m; i++) {
            starts.push_back(5 + columns.size());
            if (sorted) {
                for (int j = 0; j < columns_of_blocks; j++)
                    if (j == i || rand() % 2) add(j, true);
            } else if (i != 1)
                for (int count = rand() % 5; count >= 0; count--) add(rand() % 3 ? rand() % columns_of_blocks : i, true);
            ends.push_back(5 + columns.size());
            add(0, false);
        }
    }
    T& element(int p, int r, int c) { return values[p * lb * lb + (by_columns ? c * lb + r : r * lb + c)]; }

    // Calls use(i, j, row, column, element) for all that is stored.
    template <class Use> void each(Use use)
    {
        for (int i = 0; i < m; i++)
            for (int p = starts[i] - 5; p < ends[i] - 5; p++)
                for (int r = 0; r < lb; r++)
                    for (int c = 0; c < lb; c++) use(i, columns[p], i * lb + r, columns[p] * lb + c, element(p, r, c));
    }
};

enum Kind { gen, tr, sym, her, skew, diag };

// Calls use(row, column, value) for what the element at (row, column) stands for; false if it is not even read.
template <class T, class Use>
bool use_element(Kind kind, int op, int triangle, int diagonal, bool zero_based, int row, int column, T a, Use use)
{
    const bool inside = triangle == 1 ? column < row : column > row;
    switch (kind) {
    case gen:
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

template <class T> void check_product(Routine* routine, Kind kind, bool zero_based)
{
    for (int lb : {1, 2, 3, 4, 5, 8}) {
        for (int flags = 0; flags < 5 * 2 * 2; flags++) {
            const int op = flags % 5 - 1, triangle = flags / 5 % 2, diagonal = flags / 10, shift = zero_based ? 3 : -2;
            for (int n : {1, 2, 11, 0}) {
                const int m = 4, rows = (m + 2) * lb, ldb = zero_based ? n + 1 : rows + 1, ldc = zero_based ? n + 2 : rows;
                const int columns = !zero_based && (kind == tr || kind == skew || kind == diag) ? 1 : n;
                Blocks<T> a(m, kind == gen ? m + 2 : m, lb, !zero_based);
                const auto b = small_integers<T>(std::max(ldb, rows) * (std::max(n, 1) + rows));
                auto c = small_integers<T>(b.size()), want = c;
                const T alpha = small_integer<T>();
                const auto place = [&](int row, int column, int ld) {
                    return columns == 1 ? row : zero_based ? row * ld + column : row + column * ld;
                };
                const auto add = [&](int row, int column, T value) {
                    for (int k = 0; k < columns; k++) want[place(row, k, ldc)] += alpha * value * b[place(column, k, ldb)];
                };
                if (kind == diag && diagonal != 1)
                    for (int i = 0; i < m * lb; i++) add(i, i, 1);
                a.each([&](int i, int j, int row, int column, T& value) {
                    if (kind == tr && diagonal != 1 && row == column) add(row, row, 1);
                    // Triangles go by blocks first.
                    if (!use_element(kind, op, triangle, diagonal, zero_based, row, column, value, add)) value = NAN;
                    (void)i, (void)j;
                });
                std::vector<int> indices;
                for (int j : a.columns) indices.push_back(zero_based ? j + shift : j + 1 - shift);
                const auto call = [&](auto... options) {
                    routine(options..., &m, &n, &lb, &alpha, a.values.data(), indices.data(), a.starts.data(), a.ends.data(),
                            b.data(), columns == 1 ? nullptr : &ldb, c.data(), columns == 1 ? nullptr : &ldc, &shift);
                };
                if (kind == gen) call(&op);
                else if (kind == skew) call(&triangle);
                else if (kind == diag) call(&diagonal);
                else call(&op, &triangle, &diagonal);
                ASSERT_TRUE(c == want) << "kind " << kind << " of " << sizeof(T) << " bytes, " << (zero_based ? "zero" : "one")
                                       << "-based, lb " << lb << ", n " << n << ", op " << op << ", triangle " << triangle
                                       << ", diagonal " << diagonal;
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

} // namespace
} // namespace zqr::spblas
