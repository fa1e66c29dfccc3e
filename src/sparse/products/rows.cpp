// Rows of sparse products. A marker per column tells where the row has it, if its value is not negative; counting
// passes keep the last row that had it instead.
#include "sparse/products/rows.h"
#include <utility>

namespace zqr::sparse {
namespace {

// Rows of a transpose from the diagonal on. Row k of B has the columns of A's column k; the n-th row of A that needs it
// begins at its n-th entry.
struct FromDiagonal {
    int* skip;
    template <class T> int operator()(const Rows<T>& b, int k, int) const { return b.start(k) + skip[k]++; }
};
// The same where not every row needs all of them: rows that come later need no column below this one.
struct FromColumn {
    int* skip;
    template <class T> int operator()(const Rows<T>& b, int k, int row) const
    {
        int p = b.start(k) + skip[k];
        for (; p < b.end(k) && b.column(p) < row; p++) skip[k]++;
        return p;
    }
};
struct FromStart {
    template <class T> int operator()(const Rows<T>& b, int k, int) const { return b.start(k); }
};

// How many columns of row k of B this row did not have yet
template <class T, class From, class New>
void count_row(int* marker, int row, const Rows<T>& b, int k, From from, int* products, New found)
{
    int p = from(b, k, row);
    const int end = b.end(k);
    if (products) *products += end - p;
    for (; p < end; p++) {
        const int column = b.column(p);
        if (std::exchange(marker[column], row) != row) found(column);
    }
}

template <class T>
void count_product(int* marker, int first, int end, int, int, Rows<T> a, Rows<T> b, int* row_nnz)
{
    for (int i = first; i < end; i++) {
        int count = 0;
        for (int p = a.start(i); p < a.end(i); p++)
            count_row(marker, i, b, a.column(p), FromStart(), nullptr, [&](int) { count++; });
        row_nnz[i + 1] = count;
    }
}

template <class T>
void count_square(int* marker, int* skip, int first, int end, Rows<T> a, Rows<T> b, int* row_nnz, int* row_products)
{
    for (int i = first; i < end; i++)
        for (int p = a.start(i); p < a.end(i); p++)
            count_row(marker, i, b, a.column(p), FromDiagonal{skip}, row_products + i + 1,
                      [&](int) { row_nnz[i + 1]++; });
}

template <class T>
void count_triple(int* marker, int* list, int* skip, int first, int end, Rows<T> a, Rows<T> b, Rows<T> r, int* row_nnz,
                  int* row_products)
{
    for (int i = first; i < end; i++) {
        int n = 0;
        for (int p = a.start(i); p < a.end(i); p++)
            count_row(marker, i, b, a.column(p), FromStart(), nullptr, [&](int column) { list[n++] = column; });
        for (int m = 0; m < n; m++) marker[list[m]] = -1;
        for (int m = 0; m < n; m++)
            count_row(marker, i, r, list[m], FromColumn{skip}, row_products + i + 1, [&](int) { row_nnz[i + 1]++; });
    }
}

// Adds s times a row of B to the sums at `end`, whose first entry of a column is stored where it ends.
template <class T, class From>
void add_row(int* marker, int row, T s, const Rows<T>& b, int k, From from, T* sums, int* columns, int base, int& end)
{
    for (int p = from(b, k, row); p < b.end(k); p++) {
        const int column = b.column(p);
        const T term = b.values[p] * s;
        int& at = marker[column];
        if (at >= 0) sums[at] += term;
        else {
            at = end++;
            sums[at] = term;
            columns[at] = column + base;
        }
    }
}

void release(int* marker, const int* columns, int base, int first, int end)
{
    for (int p = first; p < end; p++) marker[columns[p] - base] = -1;
}

template <class T, class From>
void fill(int* marker, int first, int end, const Rows<T>& a, const Rows<T>& b, From from, const Result<T>& c)
{
    for (int i = first; i < end; i++) {
        const int begin = c.starts[i] - c.base;
        int to = begin;
        for (int p = a.start(i); p < a.end(i); p++)
            add_row(marker, i, a.values[p], b, a.column(p), from, c.values, c.columns, c.base, to);
        release(marker, c.columns, c.base, begin, to);
    }
}

template <class T>
void fill_product(int* marker, int first, int end, int, int, Rows<T> a, Rows<T> b, Result<T> c)
{
    fill(marker, first, end, a, b, FromStart(), c);
}

template <class T> void fill_square(int* marker, int* skip, int first, int end, Rows<T> a, Rows<T> b, Result<T> c)
{
    fill(marker, first, end, a, b, FromDiagonal{skip}, c);
}

template <class T>
void fill_triple(int* marker, int* list, T* work, int* skip, int first, int end, Rows<T> a, Rows<T> b, Rows<T> r,
                 Result<T> c)
{
    for (int i = first; i < end; i++) {
        int n = 0;
        for (int p = a.start(i); p < a.end(i); p++)
            add_row(marker, i, a.values[p], b, a.column(p), FromStart(), work, list, 0, n);
        release(marker, list, 0, 0, n);
        const int begin = c.starts[i] - c.base;
        int to = begin;
        for (int m = 0; m < n; m++)
            add_row(marker, i, work[m], r, list[m], FromColumn{skip}, c.values, c.columns, c.base, to);
        release(marker, c.columns, c.base, begin, to);
    }
}

} // namespace

#define ROWS(l, T)                                                                               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_spmm_notr_row_struct_i4_r7v, count_product<T>)       \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_spmm_notr_row_i4_r7v, fill_product<T>)               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_notr_row_struct_i4_r7v, count_square<T>)        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_notr_row_i4_r7v, fill_square<T>)                \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_2s_notr_row_struct_i4_r7v, count_triple<T>)     \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_2s_notr_row_i4_r7v, fill_triple<T>)
ZQR_SDCZ(ROWS)

} // namespace zqr::sparse
