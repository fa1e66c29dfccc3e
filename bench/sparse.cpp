/*
 * Times sparse products and solves through matrix handles, on regular grids and on two scattered
 * patterns. Grid and Scattered build the index arrays, values and vectors; products and solves
 * create handles from them, hint and optimize some, and give bench::row a lambda that calls the
 * kernel. PRODUCTS and SOLVES paste the type letter into the function names, so one template
 * serves s, d, c and z. Handles are created from raw pointers into the arrays, so the lambdas hold
 * the arrays by shared pointers. The rest of the body sets up single cases by hand, such as
 * transposed, coordinate and block storage.
 */
#include "bench.h"
#include <vector>
#include <zqr/sparse.h>

namespace {

// The points of a grid, each with its neighbours: 5 in a plane, 27 in space. A value consists of so many numbers.
template <class T> struct Grid {
    int order;
    // Row i lies from start[i] up to, but not including, start[i + 1], so start.data() and
    // start.data() + 1 serve as the arrays of row begins and row ends.
    std::vector<int> start{0}, columns;
    std::vector<T> values, x, y;

    // numbers is how many T make up one value: 1 for real, 2 for complex, size * size for a block.
    Grid(int n, bool space, int numbers) : order(space ? n * n * n : n * n)
    {
        for (int i = 0; i < order; i++) {
            const int at[] = {i % n, i / n % n, i / n / n};
            for (int k = 0; k < 27; k++) {
                // The digits of k in base 3 give the step in each direction, so k = 13 is the
                // point itself. The first direction varies fastest, as in the numbering of the
                // points, so the columns of a row ascend.
                const int step[] = {k % 3 - 1, k / 3 % 3 - 1, k / 9 - 1};
                // In a plane a neighbour may differ in one direction at most, which leaves 5 of
                // the 27.
                bool neighbour = space || (!step[2] && !(step[0] && step[1]));
                // As unsigned, a coordinate of -1 becomes huge, so one comparison checks both
                // ends, and points at an edge get no neighbours from the opposite side.
                for (int d = 0; d < 3; d++) neighbour &= unsigned(at[d] + step[d]) < unsigned(n);
                if (neighbour) columns.push_back(i + step[0] + n * (step[1] + n * step[2]));
            }
            start.push_back(columns.size());
        }
        values.resize(columns.size() * numbers, T(0.5));
        // Room for the 16 columns of a matrix product; products with one vector use the front
        // part.
        x.resize(order * numbers * 16, T(1));
        y = x;
    }
};

// Rows of equal length with entries all over
struct Scattered {
    int rows, columns;
    std::vector<int> start{0}, indices;
    std::vector<double> values, x, y;

    Scattered(int rows, int columns, int length) : rows(rows), columns(columns)
    {
        unsigned seed = 1;
        for (int i = 0; i < rows; i++) {
            for (int k = 0; k < length; k++) {  // one in each part of the row
                seed = seed * 1664525 + 1013904223;
                // seed * 0x1p-32 lies in [0, 1), so entry k falls into part k of the row and the
                // indices ascend without duplicates. With 1000 columns and 10 entries, k = 1 and a
                // fraction of 0.5 give 150.
                indices.push_back((k + seed * 0x1p-32) * columns / length);
            }
            start.push_back(indices.size());
        }
        values.resize(indices.size(), 0.5);
        // Sized for the transposed product: x has a number for each row, y one for each column.
        x.resize(rows, 1);
        y.resize(columns, 1);
    }
    sparse_handle* handle()
    {
        sparse_handle* a;
        zqr_sparse_d_create_csr_i4_r7v(&a, 0, rows, columns, start.data(), start.data() + 1, indices.data(),
                                       values.data());
        return a;
    }
};

constexpr int op = SPARSE_PLAIN, kind = SPARSE_GENERAL, layout = SPARSE_ROW_MAJOR, columns = 16;

template <class T, class Create, class Vector, class Matrix>
void products(const std::string& type, int numbers, const char* limit, Create create, Vector mv, Matrix mm)
{
    for (bool space : {false, true}) {
        const std::string name = space ? ", 27 entries a row" : ", 5 entries a row";
        const auto g = std::make_shared<Grid<T>>(space ? 20 : 90, space, numbers);
        // A real entry costs a multiplication and an addition, a complex one four of each: 2 or 8
        // operations.
        const double work = 2. * numbers * numbers * g->columns.size();
        sparse_handle* h[2];
        // Two handles on the same arrays: h[0] stays as created and is used again for the matrix
        // product.
        for (bool optimized : {false, true}) {
            create(&h[optimized], 0, g->order, g->order, g->start.data(), g->start.data() + 1, g->columns.data(),
                   g->values.data());
            if (optimized) {
                zqr_sparse_set_mv_hint_i4_r7v(h[1], SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1000);
                zqr_sparse_optimize_i4_r7v(h[1]);
            }
            bench::row(type + "mv" + name + (optimized ? ", optimized" : ""), work, limit,
                       [=, a = h[optimized]] { mv(a, g->x.data(), g->y.data()); });
        }
        bench::row(type + "mm" + name + ", 16 columns", work * columns, limit,
                   [=, a = h[0]] { mm(a, g->x.data(), g->y.data()); });
    }
}

template <class T, class Create, class Solve, class Step>
void solves(const std::string& type, int numbers, const char* limit, Create create, Solve trsv, Step symgs)
{
    for (bool space : {false, true}) {
        const std::string name = space ? ", 27 entries a row" : ", 5 entries a row";
        const auto g = std::make_shared<Grid<T>>(space ? 20 : 90, space, numbers);
        // A triangular solve uses about half of the entries, each with a multiplication and an
        // addition, hence no factor of 2 here.
        const double work = double(numbers) * numbers * g->columns.size();
        for (bool optimized : {false, true}) {
            sparse_handle* a;
            create(&a, 0, g->order, g->order, g->start.data(), g->start.data() + 1, g->columns.data(),
                   g->values.data());
            if (optimized) {
                // This one handle serves the lower solve, the upper solve and symgs, so all three
                // are hinted before the single optimize call.
                for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
                    zqr_sparse_set_sv_hint_i4_r7v(a, op, SPARSE_TRIANGULAR, fill, SPARSE_NON_UNIT, 1000);
                zqr_sparse_set_symgs_hint_i4_r7v(a, op, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, 1000);
                zqr_sparse_optimize_i4_r7v(a);
            }
            const std::string rest = name + (optimized ? ", optimized" : "");
            bench::row(type + "trsv, lower" + rest, work, limit,
                       [=] { trsv(a, SPARSE_LOWER, g->x.data(), g->y.data()); });
            bench::row(type + "trsv, upper" + rest, work, limit,
                       [=] { trsv(a, SPARSE_UPPER, g->x.data(), g->y.data()); });
            // A symmetric step sweeps forward and back over all entries, four times the work of
            // one triangle.
            bench::row(type + "symgs" + rest, 4 * work, limit, [=] { symgs(a, g->x.data(), g->y.data()); });
        }
    }
}

} // namespace

BENCH(sparse)
{
// The trailing arguments are the scalars, 1 for real types and 1, 0 as real and imaginary part for
// complex ones; they are put in twice, before the matrix and before y. By rows, the leading
// dimension of x and y is the number of columns, 16.
#define PRODUCTS(l, T, numbers, limit, ...)                                                                            \
    products<T>(                                                                                                       \
        #l, numbers, limit, zqr_sparse_##l##_create_csr_i4_r7v,                                                        \
        [](auto* a, T* x, T* y) { zqr_sparse_##l##_mv(op, __VA_ARGS__, a, kind, 0, 0, x, __VA_ARGS__, y); },           \
        [](auto* a, T* x, T* y) {                                                                                      \
            zqr_sparse_##l##_mm(op, __VA_ARGS__, a, kind, 0, 0, layout, x, columns, columns, __VA_ARGS__, y, columns); \
        });
    PRODUCTS(s, float, 1, "single", 1) PRODUCTS(d, double, 1, "double", 1)
    PRODUCTS(c, float, 2, "single", 1, 0) PRODUCTS(z, double, 2, "double", 1, 0)

#define SOLVES(l, T, numbers, limit, ...)                                                                              \
    solves<T>(                                                                                                         \
        #l, numbers, limit, zqr_sparse_##l##_create_csr_i4_r7v,                                                        \
        [](auto* a, int fill, T* b, T* x) {                                                                            \
            zqr_sparse_##l##_trsv(op, __VA_ARGS__, a, SPARSE_TRIANGULAR, fill, SPARSE_NON_UNIT, b, x);                 \
        },                                                                                                             \
        [](auto* a, T* b, T* x) {                                                                                      \
            zqr_sparse_##l##_symgs(op, __VA_ARGS__, a, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, b, x);         \
        });
    SOLVES(s, float, 1, "single", 1) SOLVES(d, double, 1, "double", 1)
    SOLVES(c, float, 2, "single", 1, 0) SOLVES(z, double, 2, "double", 1, 0)

    const auto g = std::make_shared<Grid<double>>(20, true, 1);
    sparse_handle* a;
    zqr_sparse_d_create_csr_i4_r7v(&a, 0, g->order, g->order, g->start.data(), g->start.data() + 1, g->columns.data(),
                                   g->values.data());
    const double work = 2. * g->columns.size();
    bench::row("dmv, 27 entries a row, transposed", work, "double",
               [=, keep = g] { zqr_sparse_d_mv(SPARSE_TRANSPOSED, 1, a, kind, 0, 0, g->x.data(), 1, g->y.data()); });
    // The lower triangle stands for the whole matrix, which works because the grid pattern and its
    // equal values are symmetric; the operations stay the same.
    bench::row("dmv, 27 entries a row, symmetric", work, "double", [=, keep = g] {
        zqr_sparse_d_mv(op, 1, a, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, g->x.data(), 1, g->y.data());
    });
    const auto rows = std::make_shared<std::vector<int>>();
    // Turns row starts into one row index per entry: starts 0, 2, 5 become 0, 0, 1, 1, 1.
    for (int i = 0; i < g->order; i++) rows->insert(rows->end(), g->start[i + 1] - g->start[i], i);
    sparse_handle* entries;
    zqr_sparse_d_create_coo_i4_r7v(&entries, 0, g->order, g->order, rows->size(), rows->data(), g->columns.data(),
                                   g->values.data());
    // The body does not name rows, so keep is what holds the row indices as long as the lambda
    // lives.
    bench::row("dmv, 27 entries a row, coordinates", work, "double", [=, keep = rows] {
        zqr_sparse_d_mv(op, 1, entries, kind, 0, 0, g->x.data(), 1, g->y.data());
    });
    const auto flat = std::make_shared<Scattered>(100, 100000, 40), tall = std::make_shared<Scattered>(20000, 1000, 10);
    sparse_handle *wide = flat->handle(), *high = tall->handle();
    zqr_sparse_set_mv_hint_i4_r7v(wide, SPARSE_TRANSPOSED, kind, 0, 0, 1000);
    zqr_sparse_optimize_i4_r7v(wide);
    bench::row("dmv, 100 x 100000, transposed, optimized", 2. * flat->indices.size(), "double", [=] {
        zqr_sparse_d_mv(SPARSE_TRANSPOSED, 1, wide, kind, 0, 0, flat->x.data(), 0, flat->y.data());
    });
    // A row of 10 entries gives about 10 * 10 / 2 products for one triangle of the result: 100
    // operations, or 10 per entry.
    bench::row("syrk, double, 20000 x 1000, transposed", 10. * tall->indices.size(), "double", [=, keep = tall] {
        sparse_handle* c;
        zqr_sparse_syrk_i4_r7v(SPARSE_TRANSPOSED, high, &c);
        // Each run makes a new result, so it is released here; otherwise memory would grow with
        // the runs.
        zqr_sparse_destroy_i4_r7v(c);
    });
    for (int size : {2, 3, 4, 5, 6, 8}) {
        // The same entries in blocks that lie one after the other
        const auto blocks = std::make_shared<Grid<double>>(16, true, size * size);
        sparse_handle* b;
        // The order counts blocks: 16^3 = 4096 block rows, each standing for size rows of numbers.
        zqr_sparse_d_create_bsr_i4_r7v(&b, 0, layout, blocks->order, blocks->order, size, blocks->start.data(),
                                       blocks->start.data() + 1, blocks->columns.data(), blocks->values.data());
        bench::row("dmv, 27 blocks of order " + std::to_string(size) + " a row",
                   2. * size * size * blocks->columns.size(), "double",
                   [=] { zqr_sparse_d_mv(op, 1, b, kind, 0, 0, blocks->x.data(), 1, blocks->y.data()); });
        if (size > 4) continue;
        zqr_sparse_set_sv_hint_i4_r7v(b, op, SPARSE_TRIANGULAR, SPARSE_LOWER, SPARSE_NON_UNIT, 1000);
        zqr_sparse_optimize_i4_r7v(b);
        bench::row("dtrsv, 27 blocks of order " + std::to_string(size) + " a row, optimized",
                   1. * size * size * blocks->columns.size(), "double", [=] {
                       zqr_sparse_d_trsv(op, 1, b, SPARSE_TRIANGULAR, SPARSE_LOWER, SPARSE_NON_UNIT, blocks->x.data(),
                                         blocks->y.data());
                   });
    }
    double terms = 0;
    // Entry (i, j) of the first factor meets all of row j of the second, so the row lengths add up
    // to the terms: 27 * 27 = 729 for a row well inside the grid.
    for (int j : g->columns) terms += g->start[j + 1] - g->start[j];
    bench::row("spmm, double, 27 x 27 entries a row", 2 * terms, "double", [=, keep = g] {
        sparse_handle* c;
        zqr_sparse_spmm_i4_r7v(op, a, a, &c);
        zqr_sparse_destroy_i4_r7v(c);
    });
}
