// Products of sparse matrices
#include "spblas/spsp/term.h"
#include "spblas/spsp/transposed.h"
#include <climits>
#include <numeric>

namespace zqr::spblas {
namespace {

void add_up(int rows, int* ic)
{
    ic[0] = 1;
    for (int i = 0; i < rows; i++) ic[i + 1] += ic[i];
}

// Rows of C = A B. place[j - 1] is where this row of C has column j, if it does, counted from 1. Answers the row for
// which C has no room. Inlined where there is work memory on the stack, it would have a register less.
template <Request request, class T> [[gnu::noinline]]
int multiply(int first, int last, Operand<T> a, Operand<T> b, Result<T> c, int* place)
{
    for (int i = first - 1; i < last; i++) {
        const int begin = c.begin_row(request, i);
        int end = begin;
        for (int p = a.starts[i] - 1; p < a.starts[i + 1] - 1; p++) {
            const int row = a.columns[p];
            const T s = request == count ? T() : a.values[p];
            for (int q = b.starts[row - 1] - 1; q < b.starts[row] - 1; q++) {
                int& at = place[b.columns[q] - 1];
                if (at) {
                    if (request != count) c.values[at - 1] += b.values[q] * s;
                    continue;
                }
                if (request == at_once && end >= c.room) return i + 1;
                if (request != count) c.values[end] = b.values[q] * s;
                c.columns[end] = b.columns[q];
                at = ++end;
            }
        }
        for (int p = begin; p < end; p++) place[c.columns[p] - 1] = 0;
        c.end_row(request, i, end);
    }
    return 0;
}

template <class T>
void multiply_rows(const int* first, const int* last, const int* columns, const int* request, const int*, const T* a,
                   const int* ja, const int* ia, const T* b, const int* jb, const int* ib, T* c, int* jc, int* ic,
                   const int* nzmax, const int* before, const int*, int* info)
{
    const int n = *columns;
    const bool only_count = *request == count;
    const Work<int, small> place(n * (1ull + only_count));
    if (!place) {
        *info = -1;
        return;
    }
    std::fill_n(+place, n, 0);
    const auto run = [&](auto kernel, Result<T> to) {
        *info = kernel(*first, *last, {a, ja, ia}, {b, jb, ib}, to, place);
    };
    if (only_count) return run(multiply<count, T>, {nullptr, place + n, ic});
    if (*request) return run(multiply<fill, T>, {c, jc, ic});
    ic[*first - 1] = *before + 1;
    run(multiply<at_once, T>, {c, jc, ic, *before, nzmax ? *nzmax : 0});
}

// C = op(A) B from a block of rows of op(A) after the other
template <class T>
void multiply_transposed(const int* conjugated, const int* rows, const int* c_rows, const int* columns,
                         const int* request, const int* sort, const int* block, const T* a, const int* ja,
                         const int* ia, const T* b, const int* jb, const int* ib, T* c, int* jc, int* ic,
                         const int* nzmax, int* threads, int* info)
{
    const int k = *c_rows, width = std::max(*block, 1), blocks = std::max(k / width, 1);
    *threads = std::min(*threads, blocks);
    ic[0] = 1;
    int before = 0;
    const auto multiply_block = [&](int first, int last, const int* start, const int* block_columns, const T* values) {
        const int one = 1, height = last - first + 1;
        int status;
        multiply_rows(&one, &height, columns, request, sort, values, block_columns, start, b, jb, ib, c, jc,
                      ic + first - 1, nzmax, &before, threads, &status);
        if (status > 0) {  // callers get the row within a block of theirs
            const int row = first - 1 + status;
            return row - std::min((row - 1) / width, blocks - 1) * width;
        }
        if (status) return status;
        if (*request == at_once) before = ic[last] - 1;
        if (*request != count && *sort >= 0 && *sort <= 3) sort_rows(&first, &last, ic, jc, c);
        return 0;
    };
    *info = transpose(*rows, k, width, a, ja, ia, *conjugated == 1, *request != count, multiply_block);
    if (!*info && *request == count) add_up(k, ic);
}

// f(i, j, p, q) for the terms a(p) b(q) in rows `first` to `last` of op(A) B: the row among them and the column,
// counted from 0, and the positions of the factors
template <class F>
void each_term(int rows, int first, int last, const int* ja, const int* ia, const int* jb, const int* ib, int* next,
               F f)
{
    up_to_column(last, rows, ja, ia, next, [=](int i, int p) {
        for (int q = ib[i - 1]; q < ib[i]; q++) f(ja[p - 1] - first, jb[q - 1] - 1, p, q);
    });
    skip_to_column(last, rows, ja, ia, next);
}

template <class T>
void add_terms(const int* conjugated, const int* rows, const int* ld, const int* first, const int* last, const T* a,
               const int* ja, const int* ia, const T* b, const int* jb, const int* ib, T* sums, int* next)
{
    each_term(*rows, *first, *last, ja, ia, jb, ib, next, [=](int i, int j, int p, int q) {
        sums[j * *ld + i] += b[q - 1] * (*conjugated ? conj(a[p - 1]) : a[p - 1]);
    });
}

void mark_terms(const int* rows, const int* ld, const int* first, const int* last, const void*, const int* ja,
                const int* ia, const void*, const int* jb, const int* ib, int* next, int* marks)
{
    each_term(*rows, *first, *last, ja, ia, jb, ib, next, [=](int i, int j, int, int) { marks[j * *ld + i] = 1; });
}

// A small C = op(A) B with sorted rows and without zeros, summed up as a whole: to transpose A takes longer.
// Answers 0, -1 without memory, or the row after the one for which C has no room.
// Inlined, it made the other way a third slower.
template <class T> [[gnu::noinline]]
int multiply_small(bool conjugated, int m, int k, int n, bool only_count, const T* a, const int* ja, const int* ia,
                   const T* b, const int* jb, const int* ib, T* c, int* jc, int* ic, int room)
{
    const int size = k * n;
    const Work<int, small> marks(only_count ? size : 0);
    const Work<T, small> sums(only_count ? 0 : size);
    if (!marks || !sums) return -1;
    // f(row, p, q, end) for all entries of A: the row of C that it adds to, and the row of B that it multiplies
    const auto each_entry = [=](auto f) ZQR_LAMBDA {
        for (int i = 0; i < m; i++)
            for (int p = ia[i] - 1, a_end = ia[i + 1] - 1; p < a_end; p++)
                f((ja[p] - 1) * n - 1, p, ib[i] - 1, ib[i + 1] - 1);
    };
    ic[0] = 1;
    if (only_count) {
        std::fill_n(+marks, size, 0);
        each_entry([=, marks = +marks](int row, int, int q, int end) ZQR_LAMBDA {
            for (; q < end; q++) marks[row + jb[q]] = 1;
        });
        for (int i = 0; i < k; i++) ic[i + 1] = std::accumulate(marks + i * n, marks + (i + 1) * n, ic[i]);
        return 0;
    }
    std::fill_n(+sums, size, T(0));
    each_entry([=, sums = +sums](int row, int p, int q, int end) ZQR_LAMBDA {
        const auto factor = factor_of(a + p, conjugated);
        for (; q < end; q++) add_term(sums + row + jb[q], b + q, factor);
    });
    int end = 0;
    for (int i = 0; i < k; i++) {
        for (int j = 0; j < n; j++) {
            const T& sum = sums[i * n + j];
            if (sum == 0) continue;
            if (end >= room) return i + 2;
            c[end] = sum;
            jc[end++] = j + 1;
        }
        ic[i + 1] = end + 1;
    }
    return 0;
}

// The same for any size. Zeros are counted, though, when rows are only counted.
template <class T>
void multiply_sorted(const int* conjugated, const int* rows, const int* c_rows, const int* columns, const int* request,
                     const int* block, const T* a, const int* ja, const int* ia, const T* b, const int* jb,
                     const int* ib, T* c, int* jc, int* ic, const int* nzmax, int* info)
{
    const bool only_count = *request == count;
    const int n = *columns, room = *request == at_once ? nzmax ? *nzmax : 0 : INT_MAX;
    // Summing up C as a whole looks at all its places, the other way at the entries of A, at its rows and columns.
    const uint64_t size = uint64_t(*c_rows) * n, walked = uint64_t(ia[*rows]) + *rows + *c_rows;
    if (size <= 1 << 20 && size / 12 < walked) {
        *info = multiply_small(*conjugated, *rows, *c_rows, n, only_count, a, ja, ia, b, jb, ib, c, jc, ic, room);
        return;
    }
    // The sums of a row, the last row that had each column, and a list of columns
    const Work<T, small> sums(only_count ? 0 : n);
    const Work<int, small> row_of(n), found(n + 1ull);
    *info = sums && row_of && found ? 0 : -1;
    if (*info) return;
    if (!only_count) std::fill_n(+sums, n, T(0));
    std::fill_n(+row_of, n, 0);
    int end = 0;
    ic[0] = 1;
    const auto multiply_block = [&](int first, int last, const int* start, const int* block_columns, const T* values) {
        for (int i = first; i <= last; i++) {
            const int from = start[i - first] - 1, to = start[i - first + 1] - 1;
            // f(first, last) for the entries of each row of B that is needed, and its factor's position
            const auto each_row = [=](auto f) ZQR_LAMBDA {
                for (int p = from; p < to; p++) f(ib[block_columns[p] - 1] - 1, ib[block_columns[p]] - 1, p);
            };
            int64_t terms = 0;
            each_row([&](int first, int last, int) ZQR_LAMBDA { terms += last - first; });
            // Rows with many terms look at all columns, which takes less time than to list some, and to sort them.
            const bool lists = terms < (only_count ? n : n / 8);
            int count = 0;
            if (lists) each_row([&](int first, int last, int) ZQR_LAMBDA {
                for (int q = first; q < last; q++) {
                    const int j = jb[q] - 1;
                    found[count] = j;
                    count += row_of[j] != i;
                    row_of[j] = i;
                }
            });
            if (only_count) {
                if (!lists) {
                    each_row([&](int first, int last, int) ZQR_LAMBDA {
                        for (int q = first; q < last; q++) row_of[jb[q] - 1] = i;
                    });
                    count = std::count(+row_of, row_of + n, i);
                }
                ic[i] = ic[i - 1] + count;
                continue;
            }
            each_row([&](int first, int last, int p) ZQR_LAMBDA {
                const auto factor = factor_of(values + p);
                for (int q = first; q < last; q++) add_term(sums + jb[q] - 1, b + q, factor);
            });
            if (lists) std::sort(+found, found + count);
            for (int k = 0; k < (lists ? count : n); k++) {
                const int j = lists ? found[k] : k;
                if (sums[j] == 0) continue;
                if (end >= room) return i + 1;
                c[end] = sums[j];
                jc[end++] = j + 1;
                sums[j] = 0;
            }
            ic[i] = end + 1;
        }
        return 0;
    };
    *info = transpose(*rows, *c_rows, *block, a, ja, ia, *conjugated != 0, !only_count, multiply_block);
}

} // namespace

#define PRODUCTS(l, T)                                                 \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsr_notr, multiply_rows<T>)     \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##multcsr_trom, multiply_transposed<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##multcsr_tr, multiply_sorted<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsr_trans, add_terms<T>)        \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##mcsr_trnnz, mark_terms)
ZQR_SDCZ(PRODUCTS)

} // namespace zqr::spblas
