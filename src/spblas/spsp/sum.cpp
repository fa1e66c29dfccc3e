// C = A + beta op(B) for sparse matrices whose rows ascend
#include "spblas/spsp/term.h"
#include "spblas/spsp/transposed.h"
#include <climits>

namespace zqr::spblas {
namespace {

// Rows of A + beta B. Answers the row for which C has no room.
template <Request request, class T> int add(int rows, Operand<T> a, T beta, Operand<T> b, Result<T>& c)
{
    // Only a sum computed at once can run out of room. The other requests get a limit that keeps
    // the tests of `end` below from stopping them.
    const int room = request == at_once ? c.room : INT_MAX;
    int* const columns = c.columns;
    T* const values = c.values;
    const Value<T> factor = factor_of(&beta);
    // Counting never reads the values. The position is still an argument, so p++ and q++ in the
    // calls below advance for that request too.
    const auto value = [](const Operand<T>& from, int p) ZQR_LAMBDA {
        return request == count ? Value<T>() : factor_of(from.values + p);
    };
    for (int row = 0; row < rows; row++) {
        const int a_end = a.starts[row + 1] - 1, b_end = b.starts[row + 1] - 1;
        // `end` is where the row begins in C, or 0 when its entries are only counted.
        int end = c.begin_row(request, row), p = a.starts[row] - 1, q = b.starts[row] - 1;
        const auto put = [&](int column, Value<T> value) ZQR_LAMBDA {
            if (request != count) columns[end] = column, set_term(values + end, value);
            end++;
        };
        // Merges the two rows: columns 1, 3 of A and 3, 4 of B give 1, 3, 4. A column that both
        // have becomes one entry, and it stays even if its sum is 0, so that counting and filling
        // agree. This relies on ascending columns in both rows.
        while (end < room && p < a_end && q < b_end) {
            const int i = a.columns[p], j = b.columns[q];
            if (i < j) put(i, value(a, p++));
            else if (j < i) put(j, factor * value(b, q++));
            else put(i, factor * value(b, q++) + value(a, p++));
        }
        // If there is still room, at most one of the rows has entries left, and they are copied as
        // they are.
        for (; end < room && p < a_end; p++) put(a.columns[p], value(a, p));
        for (; end < room && q < b_end; q++) put(b.columns[q], factor * value(b, q));
        // Entries are left over only if the room ran out. The row is answered counting from 1, and
        // its end is not recorded.
        if (p < a_end || q < b_end) return row + 1;
        c.end_row(request, row, end);
    }
    return 0;
}

// Makes the request a template argument, so that the loops do not test it for each entry. An
// unknown request does nothing and answers 0. As c comes by reference, its `end` lasts from one
// call to the next, which add_transposed needs.
template <class T> int add(int request, int rows, Operand<T> a, T beta, Operand<T> b, Result<T>& c)
{
    return request == at_once ? add<at_once>(rows, a, beta, b, c)
           : request == count ? add<count>(rows, a, beta, b, c)
           : request == fill  ? add<fill>(rows, a, beta, b, c)
                              : 0;
}

// Callers may have operand 1, operand 2 or both (3) sorted. Rows are filled as they were counted.
template <class T> void sort(int operand, int which, int request, int rows, int* ja, const int* ia, T* a)
{
    // `which` is a set of bits: 2 leaves operand 1 alone, since 2 & 1 is 0. Sorting changes the
    // caller's own arrays.
    if (which < 1 || which > 3 || !(which & operand) || (request != at_once && request != count)) return;
    const int first = 1;
    sort_rows(&first, &rows, ia, ja, a);
}

// `first` and `last` only give the number of rows. All arrays are read from their beginning, so
// they have to start at row `first` already.
template <class T>
void add_rows(const int* first, const int* last, const int* request, const int* which, T* a, int* ja, const int* ia,
              const T* beta, T* b, int* jb, const int* ib, T* c, int* jc, int* ic, const int* nzmax, int* info)
{
    const int rows = *last - *first + 1;
    Result<T> sum = {c, jc, ic, 0, *nzmax};
    if (*request == at_once) ic[0] = 1;
    sort(1, *which, *request, rows, ja, ia, a);
    sort(2, *which, *request, rows, jb, ib, b);
    *info = add<T>(*request, rows, {a, ja, ia}, *beta, {b, jb, ib}, sum);
}

// B has n rows and m columns. Its transposed rows come out ascending, because transpose walks the
// rows of B in order, and each block of them is added to the same rows of A.
template <class T>
void add_transposed(const int* conjugated, const int* rows, const int* columns, const int* request, const int* which,
                    T* a, int* ja, const int* ia, const T* beta, T* b, int* jb, const int* ib, T* c, int* jc, int* ic,
                    const int* nzmax, const int* block, int* info)
{
    const int m = *rows, n = *columns;
    sort(1, *which, *request, m, ja, ia, a);
    sort(2, *which, *request, n, jb, ib, b);
    if (*request == at_once) ic[0] = 1;
    Result<T> sum = {c, jc, ic, 0, *nzmax};
    const auto add_block = [&](int first, int last, const int* start, const int* block_columns, const T* values) {
        const int before = first - 1;
        // add counts rows from 0 within the block, so the starts of C and A are moved to its first
        // row. Values and columns stay put, since positions go on from block to block through
        // sum.end.
        sum.starts = ic + before;
        const int row =
            add<T>(*request, last - before, {a, ja, ia + before}, *beta, {values, block_columns, start}, sum);
        // Turns the row within the block into one of C: row 3 of a block that begins at 1001 gives
        // 1003. Anything but 0 also ends transpose.
        return row ? before + row : 0;
    };
    *info = transpose(n, m, *block, b, jb, ib, *conjugated, *request != count, add_block);
}

// For each of `width` columns of B from `first` on, the rows that have it and where: entry t of the list of column j is
// at t ld + j - first.
void list_columns(const int* only_rows, const int* rows, const int* first, const int* width, const int* jb,
                  const int* ib, int* next, int* list, int* positions, int* counts, const int* ld)
{
    const int last = *first + *width - 1;
    std::fill_n(counts, *width, 0);
    up_to_column(last, *rows, jb, ib, next, [=](int i, int p) {
        // With first = 5 and ld = 4, the second entry found for column 6 goes to 1 * 4 + 1 = 5.
        const int column = jb[p - 1] - *first, at = counts[column]++ * *ld + column;
        list[at] = i;
        if (*only_rows != 1) positions[at] = p;
    });
    // Moves `next` past these columns only after they are listed, as the walk above starts from
    // it. Calls therefore have to take the columns in ascending order.
    skip_to_column(last, *rows, jb, ib, next);
}

} // namespace

#define SUMS(l, T)                                                        \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_notr, add_rows<T>)          \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_tr, add_transposed<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_gloc, list_columns)
ZQR_SDCZ(SUMS)

} // namespace zqr::spblas
