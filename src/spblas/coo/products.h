// Products with a matrix of single entries in any order. Neighbours in one row are treated as a row.
#pragma once

#include "spblas/common/vectors.h"
#include "spblas/csr/rows.h"

namespace zqr::spblas {

template <class T> struct Coo {
    const T* values;
    const int *rows, *columns;
    int count;

    Coo part(int from, int to) const { return {values + from, rows + from, columns + from, to - from}; }
};

// y += alpha op(A) x, each y in the order of the entries, whose indices address x and y. An entry adds (alpha a) x, or
// a (alpha x) unless it is on the diagonal. Its place must not depend on what is linked before it: the loop over a row
// takes up to four times as long where it meets one more line of the cache.
template <Uses use, Part part, bool value_first, class T, class Columns>
__attribute__((noinline, noclone, aligned(64)))  // shared by kernels that differ in the index base only
void multiply_entries(const Coo<T>& a, T scale, Columns x, Columns y)
{
    using Row = typename Columns::Row;
    const auto alpha = x.factor(&scale);
    for (int p = 0; p < a.count;) {
        const int i = a.rows[p];
        if (!part.has(a.columns[p], i)) {  // y may end before this row
            p++;
            continue;
        }
        Row sum = y.load(i);
        const Row xi = !use.by_column() ? Row{} : value_first ? x.load(i) : x.load(i) * alpha;
        do {
            const int j = a.columns[p];
            if (!part.has(j, i)) continue;
            const auto value = x.factor(a.values + p), by_row = conjugate(value, use.row == Uses::conjugated);
            if (value_first || j == i) add_product(sum, x, At<T, false>{p}, a.columns, by_row * alpha);
            else sum += x.load(j) * alpha * by_row;
            if (use.by_column() && j != i) {
                const auto by_column = conjugate(value, use.column == Uses::conjugated);
                update(y, j, xi, value_first ? by_column * alpha : by_column, use.subtract);
            }
        } while (++p < a.count && a.rows[p] == i);
        y.store(i, sum);
    }
}

// ---- Times a vector

template <class T, Letters l>
void coo_mvout_par(const int* first, const int* last, const int* m, const int*, const T* alpha, const T* val,
                   const int* rowind, const int* colind, const int* nnz, const T* x, T* y)
{
    // Only these take a part of the entries.
    constexpr bool splits = l.structure == 'g' ? l.base == '1' : l.structure != 't' && l.structure != 'd';
    constexpr bool value_first = l.structure == 'g' || l.structure == 'd' || (l.structure == 't' && !l.unit());
    const int from = splits ? *first - 1 : 0, to = splits ? *last : *nnz;
    multiply_entries<uses(l), Part(l), value_first>(Coo<T>{val, rowind, colind, 0}.part(from, to), *alpha,
                                                    ByColumns<T, 1>{const_cast<T*>(x) - l.first_index(), 0},
                                                    ByColumns<T, 1>{y - l.first_index(), 0});
    if (l.unit()) add_scaled(*alpha, x, 0, y, 0, 1, *m);
}

template <class T, Letters l>
void coo_mvout_seq(const int* m, const int* k, const T* alpha, const T* val, const int* rowind, const int* colind,
                   const int* nnz, const T* x, T* y)
{
    if constexpr (l.unit()) axpy(*m, *alpha, x, y);
    else coo_mvout_par<T, l>(nullptr, nullptr, m, k, alpha, val, rowind, colind, nnz, x, y);
}

// ---- Times a matrix

template <Letters l, class T>
void multiply_columns(int first_index, int first, int last, const Coo<T>& a, T alpha, const T* b, int ldb, T* c,
                      int ldc)
{
    constexpr Uses use = uses(l);
    constexpr bool rows = l.by_rows(), symmetric = l.structure == 's' || l.structure == 'h';
    constexpr bool value_first = !symmetric && !(l.structure == 't' && l.unit());
    constexpr int wide = !rows && use.both() ? 2 : 4;
    // Entries stay in the cache for all columns, unless these share their memory and have to follow one another.
    const int block = rows || ldc ? 4096 : a.count;
    b -= first_index * (rows ? ldb : 1);
    c -= first_index * (rows ? ldc : 1);
    for (int from = 0; from < a.count; from += block) {
        const Coo<T> part = a.part(from, a.count - from < block ? a.count : from + block);
        over_columns<rows, wide>(first, last, b, ldb, c, ldc, [&](auto x, auto y) {
            multiply_entries<use, Part(l), value_first>(part, alpha, x, y);
        });
    }
}

template <class T, Letters l>
void coo_mmout_par(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                   const int* rowind, const int* colind, const int* nnz, const T* b, const int* ldb, T* c,
                   const int* ldc, const T* beta)
{
    constexpr bool rows = l.by_rows();
    const int columns = *last - *first + 1;
    if (columns < 1) return;
    const auto lines = [=](int height) { return rows ? height : columns; };
    const auto length = [=](int height) { return rows ? columns : height; };
    const int height = l.structure == 't' ? *k : *m;
    const auto offset = [=](int ld) { return (*first - 1) * (rows ? 1 : ld); };
    scale(*beta, c + offset(*ldc), *ldc, lines(height), length(height));
    if constexpr (!(l.structure == 'd' && l.unit()))
        multiply_columns<l.any_base()>(l.first_index(), *first, *last, Coo<T>{val, rowind, colind, *nnz}, *alpha, b,
                                       *ldb, c, *ldc);
    if (l.unit()) add_scaled(*alpha, b + offset(*ldb), *ldb, c + offset(*ldc), *ldc, lines(*m), length(*m));
}

} // namespace zqr::spblas
