// Systems with a triangle of a matrix in block sparse rows, solved in place, and what else solves are made of
#include "common/division.h"
#include "spblas/bsr/block.h"

namespace zqr::spblas {
namespace {

template <class T> struct System {
    Blocks<T> a;
    bool transposed, forward, unit;
};

// sum + a_0 x_0 + ... for a row of a block, in as many sums as a register has numbers if blocks lie by rows
template <class T, class Columns, class Row>
ZQR_INLINE Row add_block_row(Row sum, int n, const T* a, int step, bool by_columns, Columns x, int row)
{
    constexpr bool lanes = Columns::width == 1;
    return by_columns ? add_line<Alpha::later, false>(sum, n, a, step, Factor<typename Columns::Value>{}, x, row)
                      : add_line<Alpha::later, lanes>(sum, n, a, step, Factor<typename Columns::Value>{}, x, row);
}

// sum - a_0 x_0 - ..., one after the other, for elements `step` and rows `turn` apart
template <class T, class Columns, class Row>
ZQR_INLINE Row subtract_line(Row sum, int n, const T* a, int step, Columns x, int row, int turn)
{
    for (int k = 0; k < n; k++) sum = sum - x.load(row + k * turn) * Columns::factor(a + k * step);
    return sum;
}

template <class T, class Row> ZQR_INLINE Row divide(Row row, T by)
{
    if constexpr (!is_complex<T>) return row / by;
    else {
        for (auto& v : row.v) {
            T t[Pack<T>::size];
            store(t, v);
            for (T& x : t) x = fast_quotient(x, by);
            v = load(t);
        }
        return row;
    }
}

// Solves a row of blocks after the other. With the matrix as it is, a row first takes its part from the rows that are
// solved; with the transposed matrix, it then gives theirs to the rows to come.
template <int constant_size, class T, class Columns> void solve(const System<T>& s, Columns x)
{
    using Row = typename Columns::Row;
    const Blocks<T>& a = s.a;
    const int n = constant_size ? constant_size : a.size;
    // Elements of blocks and rows of x, both of the matrix that is solved with
    const int down = a.by_columns == s.transposed ? n : 1, right = n + 1 - down;
    const auto element = [&](int p, int r, int c) { return a.values + p * n * n + r * down + c * right; };
    const auto rows_of = [&](int p) { return (a.columns[p] - a.base) * n; };

    // Sums go up from the first term, but for blocks by rows that are solved with from the end.
    const int turn = s.transposed && !s.forward && !a.by_columns ? -1 : 1;
    const auto first_of = [&](int begin, int end) { return turn < 0 ? end - 1 : begin; };

    // Row r of those that begin at `row`, less what the blocks give it
    const auto take = [&](int row, int r, int from, int to) ZQR_LAMBDA {
        Row sum = x.load(row + r), others = {};
        for (int p = from; p < to; p++) {
            const T* line = element(p, r, 0);
            if (Columns::by_rows) sum = subtract_line(sum, n, line, right, x, rows_of(p), 1);
            else others = add_block_row(others, n, line, right, a.by_columns, x, rows_of(p));
        }
        return Columns::by_rows ? sum : sum - others;
    };
    const auto give = [&](int row, int from, int to) ZQR_LAMBDA {
        const int first = first_of(0, n);
        for (int p = from; p < to; p++)
            for (int r = 0, to_row = rows_of(p); r < n; r++, to_row++)
                x.store(to_row,
                        subtract_line(x.load(to_row), n, element(p, r, first), turn * right, x, row + first, turn));
    };

    for (int done = 0; done < a.rows; done++) {
        const int i = s.forward ? done : a.rows - 1 - done, row = i * n;
        const int begin = a.starts[i] - a.starts[0], end = a.ends[i] - a.starts[0];
        if (begin >= end && s.transposed && s.forward) continue;
        int diagonal = begin;
        while (diagonal < end && rows_of(diagonal) < row) diagonal++;
        const bool stored = diagonal < end && rows_of(diagonal) == row;  // a missing block is zero
        const bool after = s.forward == s.transposed;
        const int from = after ? diagonal + stored : begin, to = after ? end : diagonal;

        for (int k = 0; k < n; k++) {
            const int r = s.forward ? k : n - 1 - k, first = s.forward ? first_of(0, r) : first_of(r + 1, n);
            Row sum = s.transposed ? x.load(row + r) : take(row, r, from, to);
            if (stored) sum = subtract_line(sum, k, element(diagonal, r, first), turn * right, x, row + first, turn);
            if (!s.unit) sum = divide(sum, stored ? *element(diagonal, r, r) : T(0));
            x.store(row + r, sum);
        }
        if (s.transposed) give(row, from, to);
    }
}

template <class T, bool by_columns, bool transposed>
void gauss(const int* forward, const int* non_unit, const int* m, const int* columns, const int* lb, const T* val,
           const int* indx, const int* pntrb, const int* pntre, T* x, const int* ldx, const int* shift)
{
    const int n = *columns, base = by_columns ? 1 - *shift : *shift;
    const Blocks<T> a = {*m, *lb, val, indx, pntrb, pntre, base, by_columns};
    const System<T> s = {a, transposed, *forward != 0, *non_unit == 0};
    if (*lb < 1) return;
    if (n == 1) with_size<2, 3, 4>(*lb, [&](auto size) { solve<size>(s, ByColumns<T, 1>{x, 0}); });
    else over_columns<!by_columns, 4>(1, n, x, *ldx, x, *ldx, [&](auto, auto some) { solve<0>(s, some); });
}

// Divides by the diagonals of the blocks on the diagonal.
template <class T, bool by_columns>
void invdiag(const int* m, const int* columns, const int* lb, const T* val, const int* indx, const int* pntrb,
             const int* pntre, T* y, const int* ldy, const int* shift)
{
    const int size = *lb, n = by_columns && *columns ? 1 : *columns, ld = n == 1 ? 1 : by_columns ? 0 : *ldy;
    const Blocks<T> a = {*m, size, val, indx, pntrb, pntre, by_columns ? 1 - *shift : *shift, by_columns};
    if (n < 1) return;
    for (int i = 0; i < a.rows; i++) {
        const T* block = nullptr;
        a.each(i, [&](int j, const T* b) { if (!block && i == j) block = b; });
        for (int r = 0; r < size; r++) {
            const T d = block ? block[r * (size + 1)] : T(0);
            for (int k = 0; k < n; k++) {
                T& t = y[(i * size + r) * ld + k];
                t = fast_quotient(t, d);
            }
        }
    }
}

// y += A x for one block
template <class T, bool by_columns>
void bsrbv(const int* lb, const int* block, const int* row, const T* val, const T* x, T* y)
{
    const int n = *lb;
    const ByColumns<T, 1> from = {const_cast<T*>(x), 0}, to = {y, 0};
    for (int r = 0; r < n; r++) {
        const T* line = val + *block + r * (by_columns ? 1 : n);
        to.store(r, add_block_row(to.load(r), n, line, by_columns ? n : 1, by_columns, from, *row));
    }
}
} // namespace

#define NAMES(l, T)                                                               \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsr_gauss, gauss<T, true, false>)           \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsr_cspblas_gauss, gauss<T, false, false>)  \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsc_gauss, gauss<T, true, true>)            \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsc_cspblas_gauss, gauss<T, false, true>)   \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsr_invdiag, invdiag<T, true>)              \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsr_cspblas_invdiag, invdiag<T, false>)     \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsrbv, bsrbv<T, true>)                      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_cspblas_##l##bsrbv, bsrbv<T, false>)
ZQR_SDCZ(NAMES)

} // namespace zqr::spblas
