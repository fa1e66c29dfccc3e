// C = A + beta op(B) for sparse matrices whose rows ascend
#include "spblas/spsp/transposed.h"
#include <climits>

namespace zqr::spblas {
namespace {

// Rows of A + beta B. `end` counts the entries of C so far; answers the row for which its room is too small.
template <class T>
int add(int rows, int request, const T* a, const int* ja, const int* ia, T beta, const T* b, const int* jb,
        const int* ib, T* c, int* jc, int* ic, int& end, int room)
{
    if (request < at_once || request > fill) return 0;
    for (int i = 0; i < rows; i++) {
        if (request != at_once) end = request == fill ? ic[i] - 1 : 0;
        const int a_end = ia[i + 1] - 1, b_end = ib[i + 1] - 1;
        for (int p = ia[i] - 1, q = ib[i] - 1; p < a_end || q < b_end; end++) {
            const bool in_a = p < a_end && (q == b_end || ja[p] <= jb[q]);
            const bool in_b = q < b_end && (p == a_end || jb[q] <= ja[p]);
            if (request != count) {
                if (request == at_once && end >= room) return i + 1;
                jc[end] = in_a ? ja[p] : jb[q];
                c[end] = !in_b ? a[p] : in_a ? beta * b[q] + a[p] : beta * b[q];
            }
            p += in_a;
            q += in_b;
        }
        if (request != fill) ic[i + 1] = request == count ? end : end + 1;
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
    int end = 0;
    if (*request == at_once) ic[0] = 1;
    sort(1, *which, *request, rows, ja, ia, a);
    sort(2, *which, *request, rows, jb, ib, b);
    *info = add(rows, *request, a, ja, ia, *beta, b, jb, ib, c, jc, ic, end, *nzmax);
}

template <class T>
void add_transposed(const int* conjugated, const int* rows, const int* columns, const int* request, const int* which,
                    T* a, int* ja, const int* ia, const T* beta, T* b, int* jb, const int* ib, T* c, int* jc, int* ic,
                    const int* nzmax, const int* block, int* info)
{
    const int m = *rows, n = *columns;
    sort(1, *which, *request, m, ja, ia, a);
    sort(2, *which, *request, n, jb, ib, b);
    const int width = ascend(n, jb, ib) ? std::min(std::max(*block, 1), m) : m;
    const Work<int> next(n);
    *info = next ? 0 : -1;
    if (!next) return;
    std::copy_n(ib, n, +next);
    if (*request == at_once) ic[0] = 1;
    int end = 0;
    for (int first = 1, last; !*info && first <= m; first = last + 1) {
        last = std::min(first + width - 1, m);
        const int before = first - 1;
        const auto add_block = [&](const int* start, const int* block_columns, const T* values) {
            const int row = add(last - before, *request, a, ja, ia + before, *beta, values, block_columns, start, c, jc,
                                ic + before, end, *nzmax);
            return row ? before + row : 0;
        };
        *info = transposed(first, last, n, b, jb, ib, next, *conjugated, *request != count, add_block);
    }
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
