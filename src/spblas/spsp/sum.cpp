// C = A + beta op(B) for sparse matrices whose rows ascend
#include "spblas/spsp/transposed.h"
#include <climits>

namespace zqr::spblas {
namespace {

// Rows of A + beta B. Answers the row for which C has no room.
template <class T> int add(int rows, int request, Operand<T> a, T beta, Operand<T> b, Result<T>& c)
{
    if (request < at_once || request > fill) return 0;
    for (int i = 0; i < rows; i++) {
        int end = c.begin_row(request, i);
        const int a_end = a.starts[i + 1] - 1, b_end = b.starts[i + 1] - 1;
        for (int p = a.starts[i] - 1, q = b.starts[i] - 1; p < a_end || q < b_end; end++) {
            const bool in_a = p < a_end && (q == b_end || a.columns[p] <= b.columns[q]);
            const bool in_b = q < b_end && (p == a_end || b.columns[q] <= a.columns[p]);
            if (request != count) {
                if (request == at_once && end >= c.room) return i + 1;
                c.columns[end] = in_a ? a.columns[p] : b.columns[q];
                c.values[end] = !in_b ? a.values[p] : in_a ? beta * b.values[q] + a.values[p] : beta * b.values[q];
            }
            p += in_a;
            q += in_b;
        }
        c.end_row(request, i, end);
    }
    return 0;
}

// Callers may have operand 1, operand 2 or both (3) sorted. Rows are filled as they were counted.
template <class T> void sort(int operand, int which, int request, int rows, int* ja, const int* ia, T* a)
{
    if (which < 1 || which > 3 || !(which & operand) || (request != at_once && request != count)) return;
    const int first = 1;
    sort_rows(&first, &rows, ia, ja, a);
}

template <class T>
void add_rows(const int* first, const int* last, const int* request, const int* which, T* a, int* ja, const int* ia,
              const T* beta, T* b, int* jb, const int* ib, T* c, int* jc, int* ic, const int* nzmax, int* info)
{
    const int rows = *last - *first + 1;
    Result<T> sum = {c, jc, ic, 0, *nzmax};
    if (*request == at_once) ic[0] = 1;
    sort(1, *which, *request, rows, ja, ia, a);
    sort(2, *which, *request, rows, jb, ib, b);
    *info = add<T>(rows, *request, {a, ja, ia}, *beta, {b, jb, ib}, sum);
}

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
        sum.starts = ic + before;
        const int row =
            add<T>(last - before, *request, {a, ja, ia + before}, *beta, {values, block_columns, start}, sum);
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
        const int column = jb[p - 1] - *first, at = counts[column]++ * *ld + column;
        list[at] = i;
        if (*only_rows != 1) positions[at] = p;
    });
    skip_to_column(last, *rows, jb, ib, next);
}

} // namespace

#define SUMS(l, T)                                                        \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_notr, add_rows<T>)          \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_tr, add_transposed<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsradd_gloc, list_columns)
ZQR_SDCZ(SUMS)

} // namespace zqr::spblas
