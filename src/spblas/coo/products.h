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
// a (alpha x) unless it is on the diagonal.
template <Uses use, bool value_first, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in numbers only
void multiply_entries(const Coo<T>& a, Part part, T scale, Columns x, Columns y)
{
    using Row = decltype(x.load(0));
    const Pack<T> alpha = all(scale);
    for (int from = 0, to; from < a.count; from = to) {
        const int i = a.rows[from];
        for (to = from + 1; to < a.count && a.rows[to] == i;) to++;
        const Entries<T> row = {a.values + from, a.columns + from, to - from};
        runs(row, part.row(i), [&](const Entries<T>& e) ZQR_LAMBDA {
            Row sum = y.load(i);
            for (int p = 0; p < e.count; p++) {
                const At<T, false> at = {p};
                const Pack<T> value = conjugate(x.factors(at, e.values), use.row == Uses::conjugated);
                if (value_first || e.columns[p] == i) add_product(sum, x, at, e.columns, value * alpha);
                else sum += x.load(e.columns[p]) * alpha * value;
            }
            y.store(i, sum);
        });
        if constexpr (use.by_column()) {
            const Row xi = value_first ? x.load(i) : x.load(i) * alpha;
            runs(row, part.strict(i), [&](const Entries<T>& e) ZQR_LAMBDA {
                for (int p = 0; p < e.count; p++) {
                    const Pack<T> value = conjugate(x.factor(e.values + p), use.column == Uses::conjugated);
                    update(y, e.columns[p], xi, value_first ? value * alpha : value, use.subtract);
                }
            });
        }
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
    multiply_entries<uses(l), value_first>(Coo<T>{val, rowind, colind, 0}.part(from, to), Part(l), *alpha,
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

template <Uses use, bool value_first, bool rows, class T>
void multiply_columns(Letters l, int first, int last, const Coo<T>& a, T alpha, const T* b, int ldb, T* c, int ldc)
{
    constexpr int wide = rows ? 4 : 2;
    // Entries stay in the cache for all columns, unless these share their memory and have to follow one another.
    const int block = rows || ldc ? 4096 : a.count;
    b -= l.first_index() * (rows ? ldb : 1);
    c -= l.first_index() * (rows ? ldc : 1);
    for (int from = 0; from < a.count; from += block) {
        const Coo<T> part = a.part(from, a.count - from < block ? a.count : from + block);
        over_columns<rows, wide>(first, last, b, ldb, c, ldc, [&](auto x, auto y) {
            multiply_entries<use, value_first>(part, Part(l), alpha, x, y);
        });
    }
}

template <class T, Letters l>
void coo_mmout_par(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                   const int* rowind, const int* colind, const int* nnz, const T* b, const int* ldb, T* c,
                   const int* ldc, const T* beta)
{
    constexpr bool rows = l.by_rows(), symmetric = l.structure == 's' || l.structure == 'h';
    const int columns = *last - *first + 1;
    if (columns < 1) return;
    const auto lines = [=](int height) { return rows ? height : columns; };
    const auto length = [=](int height) { return rows ? columns : height; };
    const int height = l.structure == 't' ? *k : *m;
    const auto offset = [=](int ld) { return (*first - 1) * (rows ? 1 : ld); };
    scale(*beta, c + offset(*ldc), *ldc, lines(height), length(height));
    if constexpr (!(l.structure == 'd' && l.unit()))
        multiply_columns<uses(l), !symmetric && !(l.structure == 't' && l.unit()), rows>(
            l, *first, *last, Coo<T>{val, rowind, colind, *nnz}, *alpha, b, *ldb, c, *ldc);
    if (l.unit()) add_scaled(*alpha, b + offset(*ldb), *ldb, c + offset(*ldc), *ldc, lines(*m), length(*m));
}

} // namespace zqr::spblas
