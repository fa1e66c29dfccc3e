// Products with a matrix in compressed rows, as their callers pass them.
#pragma once

#include "spblas/common/vectors.h"
#include "spblas/csr/rows.h"

namespace zqr::spblas {

// ---- Times a vector

constexpr Rounding::Unit unit(Letters l, Rounding::Unit place) { return l.unit() ? place : Rounding::none; }

// Picks the way of rounding for a vector kernel. Changing a case changes the last digits of its
// results, even though the product is mathematically the same.
constexpr Rounding vector_rounding(Letters l)
{
    const bool zero_based = l.base == '0';
    switch (l.structure) {
    case 'g': return {Rounding::sum, zero_based ? Order::blocks : Order::pairs, Rounding::none};
    case 'a': return {Rounding::sum, Order::eights, Rounding::none};
    case 't':
        if (!l.transposes()) return {Rounding::sum, Order::running, unit(l, Rounding::first)};
        // A unit diagonal comes after the row here, because multiply_rows uses the first and last
        // terms of a sum only where rows are summed.
        return {l.unit() ? Rounding::entry : Rounding::sum, Order::running, unit(l, Rounding::after)};
    default:
        // Zero-based kernels part ways here: a Hermitian, conjugated or unit one sums in eights,
        // while a plain symmetric one falls through to the running order.
        if (zero_based && (l.structure == 'h' || l.op == 'c' || l.unit()))
            return {Rounding::sum, Order::eights, unit(l, Rounding::after)};
        return {Rounding::sum, Order::running, unit(l, Rounding::first)};
    }
}

// The same without what makes no difference, so that kernels can share their code
template <class T> constexpr Rounding rounding(Uses use, Rounding r)
{
    // The order matters only to row sums. Without them it is set to running, so that kernels that
    // differ in nothing else become the same instance.
    return {r.alpha, use.by_row() ? order_of<T>(r.order) : Order::running, r.unit};
}

template <class T, Letters l>
void csr_mvout_par(const int* first, const int* last, const int*, const int* k, const T* alpha, const T* val,
                   const int* indx, const int* pntrb, const int* pntre, const T* x, T* y, const T* beta)
{
    constexpr Uses use = uses(l);
    // Updates by column may reach any row of y, so beta has to be applied to all k numbers first;
    // multiply_rows then leaves beta alone. This comes before the test for an empty range, so such
    // a call still scales y.
    if (use.by_column()) scale(*beta, y, 0, 1, *k);
    if (*last < *first) return;
    // Who adds up the parts of such a product expects the vectors to begin at row `first`.
    const bool from_first = l.structure == 's' && l.op == 'n' && l.triangle == 'u' && !l.unit();
    // Taking the origin off the pointers lets column indices address x and y directly. With base 1
    // and first = 5 the origin is 1 + 4 = 5, so index 5 finds the first number of the vector.
    const int origin = l.first_index() + (from_first ? *first - 1 : 0);
    multiply_rows<use, Part(l), rounding<T>(use, vector_rounding(l))>(
        *first - 1, *last, l.first_index(), Csr<T>{val, indx, pntrb, pntre}, *alpha, *beta,
        ByColumns<T, 1>{const_cast<T*>(x) - origin, 0}, ByColumns<T, 1>{y - origin, 0});
}

// y_i += (alpha a_ii) x_i for each diagonal entry. x and y may end before rows that have none.
template <class T>
void multiply_by_diagonal(int m, int first_index, const Csr<T>& matrix, bool conjugated, T alpha, const T* x, T* y)
{
    // from_zero reads starts[0], which need not exist without rows.
    if (m < 1) return;
    const Csr<T> a = matrix.from_zero();
    for (int i = 0; i < m; i++) {
        for (int p = a.starts[i]; p < a.ends[i]; p++)
            if (a.columns[p] == i + first_index)
                y[i] += alpha * (conjugated ? conj(a.values[p]) : a.values[p]) * x[i];
    }
}

template <class T, Letters l>
void csr_mvout_seq(const int* m, const int* k, const T* alpha, const T* val, const int* indx, const int* pntrb,
                   const int* pntre, const T* x, T* y, const T* beta)
{
    if constexpr (l.structure == 'd') {
        // Beta goes over all k numbers, also those whose rows have no diagonal entry and are not
        // visited below.
        scale(*beta, y, 0, 1, *k);
        if (l.unit()) axpy(*m, *alpha, x, y);
        else multiply_by_diagonal(*m, l.first_index(), {val, indx, pntrb, pntre}, l.conjugates(), *alpha, x, y);
    } else {
        // The whole matrix is the range of rows 1 to m.
        const int one = 1;
        csr_mvout_par<T, l>(&one, m, m, k, alpha, val, indx, pntrb, pntre, x, y, beta);
    }
}

// ---- Times a matrix

constexpr Rounding matrix_rounding(Letters l)
{
    switch (l.structure) {
    case 'g':
        if (!l.by_rows()) return {Rounding::sum, Order::pairs, Rounding::none};
        // Rows of B are added to a row of C one entry at a time, with alpha already in the entry;
        // the transposed product keeps alpha outside the entries.
        return {l.transposes() ? Rounding::sum : Rounding::entry, Order::running, Rounding::none};
    case 't': return {l.transposes() ? Rounding::sum : Rounding::entry, Order::pairs, unit(l, Rounding::after)};
    case 'a': return {Rounding::entry, Order::pairs, Rounding::none};
    case 'd': return {Rounding::entry, Order::running, Rounding::none};
    // With alpha applied to the finished sum, the unit diagonal can be a term of it: the last one
    // by rows, the first one by columns.
    default: return {Rounding::sum, Order::running, unit(l, l.by_rows() ? Rounding::last : Rounding::first)};
    }
}

// B and C with the distance between their lines, which are rows or columns depending on the
// layout. It is passed by value, so multiply_columns can shift the pointers without effect on its
// caller.
template <class T> struct Operands {
    const T* b;
    int ldb;
    T* c;
    int ldc;
};

// Rows `begin` to before `end` of A, columns `first` to `last` of B and C
template <Uses use, Letters l, class T>
void multiply_columns(int first_index, int begin, int end, int first, int last, const Csr<T>& a, T alpha, T beta,
                      Operands<T> d)
{
    constexpr bool rows = l.by_rows();
    constexpr Rounding how = rounding<T>(use, matrix_rounding(l));
    // Registers are few: two sums, or a sum and an update, need twice as many. By rows, updates go beside the sums only
    // where that pays: for complex numbers with the same factor.
    constexpr bool updates = use.both() && (!rows || (is_complex<T> && use.row == use.column));
    // A block of rows of A is used for all columns before the next block begins, so its entries
    // can stay in the cache. By rows, 300 rows are done as 0 to 128, 128 to 256 and 256 to 300.
    constexpr int wide = updates || (rows && how.order == Order::pairs) ? 2 : 4, block = rows ? 128 : 8192;
    // After this shift an index of either base addresses B and C directly. By rows one index is a
    // step of a whole line, by columns a step of one number.
    d.b -= first_index * (rows ? d.ldb : 1);
    d.c -= first_index * (rows ? d.ldc : 1);
    for (int from = begin; from < end; from += block) {
        const int to = end - from < block ? end : from + block;
        over_columns<rows, wide>(first, last, d.b, d.ldb, d.c, d.ldc, [&](auto x, auto y) {
            multiply_rows<use, Part(l), how>(from, to, first_index, a, alpha, beta, x, y);
        });
    }
}

template <Letters l, class T>
void multiply_matrix(int first_index, int first, int last, int m, int n, int k, const Csr<T>& a, T alpha, T beta,
                     Operands<T> d)
{
    constexpr Uses use = uses(l);
    constexpr bool rows = l.by_rows();
    if (last < first) return;
    // In this case first to last selects rows of A and C, and all n columns are done. Each row
    // writes only to its own row of C, so beta can be applied along the way.
    if constexpr (l.structure == 'g' && rows && !l.transposes()) {
        multiply_columns<use, l>(first_index, first - 1, last, 1, n, a, alpha, beta, d);
    } else if (!rows && !d.ldc && first < last) {
        // Columns that share their memory are done one after the other.
        for (int j = first; j <= last; j++) multiply_matrix<l>(first_index, j, j, m, n, k, a, alpha, beta, d);
    } else if constexpr (l.structure == 'a') {
        // The mirrored entries follow when all rows have been summed.
        constexpr Uses direct = {use.row, Uses::none, false}, mirrored = {Uses::none, use.column, true};
        // This pass sums rows only, so it also applies beta to each row of C.
        multiply_columns<direct, l>(first_index, 0, m, first, last, a, alpha, beta, d);
        // Updates by column leave beta alone, so it is not applied twice. If this pass went first,
        // the other one would scale or clear what it had added.
        multiply_columns<mirrored, l>(first_index, 0, m, first, last, a, alpha, beta, d);
    } else {
        if (use.by_column()) {
            // C has m rows if entries are used both ways, otherwise k. For columns 3 to 5 stored
            // by columns, the scaling begins 2 * ldc numbers in and covers three lines of that
            // height.
            const int height = use.both() ? m : k, width = last - first + 1;
            scale(beta, d.c + (first - 1) * (rows ? 1 : d.ldc), d.ldc, rows ? height : width, rows ? width : height);
        }
        multiply_columns<use, l>(first_index, 0, m, first, last, a, alpha, beta, d);
    }
}

template <class T, Letters l>
void csr_mmout_par(const int* first, const int* last, const int* m, const int* n, const int* k, const T* alpha,
                   const T* val, const int* indx, const int* pntrb, const int* pntre, const T* b, const int* ldb, T* c,
                   const int* ldc, const T* beta)
{
    // The base is passed as a number and taken out of the letters, so that kernels for both bases
    // can share their code.
    multiply_matrix<l.any_base()>(l.first_index(), *first, *last, *m, *n, *k, Csr<T>{val, indx, pntrb, pntre}, *alpha,
                                  *beta, Operands<T>{b, *ldb, c, *ldc});
}

template <class T, Letters l>
void csr_mmout_seq(const int* m, const int* n, const int* k, const T* alpha, const T* val, const int* indx,
                   const int* pntrb, const int* pntre, const T* b, const int* ldb, T* c, const int* ldc, const T* beta)
{
    // A unit matrix is not read at all: C becomes beta C + alpha B, line by line.
    if constexpr (l.unit()) {
        const int lines = l.by_rows() ? *m : *n, length = l.by_rows() ? *n : *m;
        for (int i = 0; i < lines; i++) {
            // Scaling has to come first, or beta would multiply the added part as well.
            scale(*beta, c + i * *ldc, 0, 1, length);
            axpy(length, *alpha, b + i * *ldb, c + i * *ldc);
        }
    } else {
        const int one = 1;
        csr_mmout_par<T, l>(&one, n, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta);
    }
}

} // namespace zqr::spblas
