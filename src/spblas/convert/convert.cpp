// CSR matrices to and from the other storage forms. `job` says what to do:
//     job[0]  0 converts to the form that the routine names second, anything else back
//     job[1]  index base of the first form, or the layout of a dense array: 0 by rows, else by columns
//     job[2]  index base of the second form
//     job[3]  which part of the matrix
//     job[4]  how many entries the result has room for
//     job[5]  what to fill
#include "common/memory.h"
#include "spblas/common/columns.h"
#include "spblas/convert/lines.h"

namespace zqr::spblas {
namespace {

template <class T>
void csr_csc(const int* job, const int* order, T* a, int* ja, int* ia, T* b, int* jb, int* ib, int* info)
{
    int from = job[1], to = job[2];
    if (job[0]) std::swap(a, b), std::swap(ja, jb), std::swap(ia, ib), std::swap(from, to);
    const int m = *order;
    const bool values = job[5];
    a -= from, ja -= from;
    const auto each = [=](auto f) {
        for (int i = 0; i < m; i++)
            for (int p = ia[i], end = ia[i + 1]; p < end; p++) f(ja[p] - from, i, p);
    };
    group_lines(m, ib, to, each, [=](int at, int i, int p) {
        jb[at] = i + to;
        if (values) b[at] = a[p];
    });
    *info = 0;
}

template <class T>
void csr_coo(const int* job, const int* rows, T* a, int* ja, int* ia, int* nnz, T* b, int* row, int* column, int* info)
{
    const int n = *rows, base = job[1], coo_base = job[2], fill = job[5];
    if (job[0] == 0) {
        const int count = ia[n] - ia[0];
        *info = count > job[4] ? 1 : fill < 1 || fill > 3 ? 2 : 0;
        if (*info) return;
        for (int k = 0; fill == 3 && k < count; k++) b[k] = a[k];
        for (int k = 0; fill >= 2 && k < count; k++) column[k] = ja[k] - base + coo_base;
        for (int i = 0; i < n; i++) std::fill(row + (ia[i] - base), row + (ia[i + 1] - base), i + coo_base);
        *nnz = count;
        return;
    }
    const int count = *nnz;
    const auto put = [=](int at, int k) {
        ja[at] = column[k] - coo_base + base;
        a[at] = b[k];
    };
    *info = 0;
    if (fill == 2) {
        for (int k = 0; k < count; k++) put(k, k);
        return;
    }
    const auto each = [=](auto f) {
        for (int k = 0; k < count; k++) f(row[k] - coo_base, k);
    };
    if (fill == 1) group_lines(n, ia, base, each, [](int, int) {});
    else group_lines(n, ia, base, each, put);
    const int first = 1;
    if (job[0] == 2) sort_rows(&first, &n, ia, ja, a);
}

// No column of the m rows, nor of a square matrix, lies beyond this one. The last column itself takes longer to find.
int last_column(int m, const int* ja, const int* ia, int base)
{
    int bits = 0;
    if (m > 0)
        for (int p = ia[0] - base, end = ia[m] - base; p < end; p++) bits |= ja[p] - base;
    return std::max(m - 1, bits);
}

template <class T>
void csr_bsr(const int* job, const int* rows, const int* size, const int* stride, T* a, int* ja, int* ia, T* b, int* jb,
             int* ib, int* info)
{
    const int m = *rows, lb = *size, ld = *stride, base = job[1], block_base = job[2];
    const int down = block_base ? 1 : lb, right = block_base ? lb : 1;  // steps in a block
    *info = 0;
    if (job[0]) {
        const bool values = job[5], drops_zeros = job[3] == 1;
        int k = 0, row = 0;
        ia[0] = base;
        for (int i = 0; i < m; i++)
            for (int r = 0; r < lb; r++) {
                for (int q = ib[i] - block_base, end = ib[i + 1] - block_base; q < end; q++) {
                    const T* value = b + q * ld + r * down;
                    const int first = (jb[q] - block_base) * lb + base;
                    for (int c = 0; c < lb; c++, value += right) {
                        if (drops_zeros && *value == 0) continue;
                        if (values) a[k] = *value;
                        ja[k++] = first + c;
                    }
                }
                ia[++row] = base + k;
            }
        return;
    }
    if (lb < 1) {
        *info = 1;
        return;
    }
    // The number, from 1, that each block column has in the row of blocks. Counting needs room for their list too.
    const bool count_only = job[5] == -1, values = job[5] > 0;
    const int columns = last_column(m, ja, ia, base) / lb + 1;
    const Work<int> number(uint64_t(columns) * (1 + count_only));
    *info = !number ? -1 : int64_t(lb) * lb > ld ? 2 : 0;
    if (*info) return;
    std::fill_n(+number, columns, 0);
    int total = 0;
    ib[0] = block_base;
    for (int i = 0; int64_t(i) * lb < m; i++) {
        int *const list = count_only ? number + columns : jb + total, found = 0;
        const int first = i * lb;
        for (int r = 0; r < std::min(lb, m - first); r++)
            for (int p = ia[first + r] - base, end = ia[first + r + 1] - base; p < end; p++) {
                const int c = ja[p] - base;
                int& block = number[c / lb];
                if (!block) {
                    list[found++] = c / lb + block_base;
                    block = found;
                    if (values) std::fill_n(b + (total + found - 1) * ld, lb * lb, T(0));
                }
                if (values) b[(total + block - 1) * ld + r * down + c % lb * right] = a[p];
            }
        for (int k = 0; k < found; k++) number[list[k] - block_base] = 0;
        total += found;
        if (!count_only) ib[i + 1] = total + block_base;
    }
    if (count_only) ib[0] = total;
}

// Lists the distances of all diagonals that hold entries, the fullest first, and answers how many these are. `entries`
// has room for the number of each, from distance 1 - m on.
int choose_diagonals(int m, int last, const int* ja, const int* ia, int base, int* entries, int* distance)
{
    int* const on = entries + (m - 1);
    std::fill(entries, on + last + 1, 0);
    for (int i = 0; i < m; i++) {
        int* const of_column = on - base - i;
        for (int p = ia[i] - base, end = ia[i + 1] - base; p < end; p++) of_column[ja[p]]++;
    }
    int count = 0;
    for (int t = 1 - m; t <= last; t++)
        if (on[t]) distance[count++] = t;
    std::sort(distance, distance + count, [=](int s, int t) { return on[s] != on[t] ? on[s] > on[t] : s < t; });
    return count;
}

// Diagonal d holds the entries (i, i + distance[d]) at b[i + d ld]; those on none of them may go to a second CSR
// matrix, in place of the first one if need be.
template <class T>
void csr_dia(const int* job, const int* order, T* a, int* ja, int* ia, T* b, const int* leading, int* distance,
             int* diagonals, T* rest, int* rest_ja, int* rest_ia, int* info)
{
    const int m = *order, ld = *leading, base = job[1], fill = job[5];
    if (job[0]) {
        int k = 0;
        ia[0] = base;
        for (int i = 0; i < m; i++) {
            for (int d = 0; d < *diagonals; d++) {
                const unsigned j = i + unsigned(distance[d]);
                if (j >= unsigned(m) || (!fill && b[i + d * ld] == 0)) continue;
                a[k] = b[i + d * ld];
                ja[k++] = j + base;
            }
            ia[i + 1] = base + k;
        }
        return;
    }
    const int last = last_column(m, ja, ia, base);
    const int64_t distances = int64_t(m) + last;
    const Work<int> work(m < 1 ? 0 : distances);
    if (m < 1 || !work) {
        *info = -1;
        return;
    }
    if (fill / 10) *diagonals = choose_diagonals(m, last, ja, ia, base, work, distance);
    // Where the diagonal of each distance begins
    int* const diagonal = work + (m - 1);
    std::fill_n(+work, distances, -1);
    for (int d = *diagonals; d-- > 0;) {
        std::fill_n(b + d * ld, ld, T(0));
        if (distance[d] > -m && distance[d] <= last) diagonal[distance[d]] = d * ld;
    }
    const int rest_base = job[2];
    const bool keep_rest = fill % 10;
    int k = 0, p = ia[0] - base;
    if (keep_rest) rest_ia[0] = rest_base;
    for (int i = 0; i < m; i++) {
        const int* const of_column = diagonal - base - i;
        for (const int end = ia[i + 1] - base; p < end; p++) {
            const int at = of_column[ja[p]];
            if (at >= 0) b[at + i] = a[p];
            else if (keep_rest) {
                rest[k] = a[p];
                rest_ja[k++] = ja[p] - base + rest_base;
            }
        }
        if (keep_rest) rest_ia[i + 1] = rest_base + k;
    }
}

// Each row of the lower triangle, or column of the upper one, from its first entry to the diagonal
template <class T>
void csr_skyline(const int* job, const int* order, T* a, int* ja, int* ia, T* b, int* ib, int* info)
{
    const int m = *order, base = job[1], sky_base = job[2];
    const bool upper = job[3];
    if (job[0]) {
        // f(place in the line, value) for its numbers other than 0
        const auto each_in = [=](int line, auto f) {
            for (int p = ib[line] - sky_base, end = ib[line + 1] - sky_base; p < end; p++) {
                const T value = b[p];
                if (!(value == 0)) f(line + 1 - (end - p), value);
            }
        };
        const auto put = [=](int at, int column, T value) {
            ja[at] = column + base;
            a[at] = value;
        };
        if (upper) {
            const auto each = [=](auto f) {
                for (int j = 0; j < m; j++) each_in(j, [=](int i, T value) { f(i, j, value); });
            };
            group_lines(m, ia, base, each, put);
            return;
        }
        int count = 0;
        ia[0] = base;
        for (int i = 0; i < m; i++) {
            each_in(i, [&](int j, T value) { put(count++, j, value); });
            ia[i + 1] = count + base;
        }
        return;
    }
    const auto each = [=](auto f) {
        for (int i = 0; i < m; i++)
            for (int p = ia[i] - base, end = ia[i + 1] - base; p < end; p++) {
                const int c = ja[p] - base, to_diagonal = upper ? c - i : i - c;
                if (to_diagonal >= 0) f(upper ? c : i, to_diagonal, p);
            }
    };
    // Callers that lack room find the positions of a lower triangle counted from 1, whatever the base.
    const int first = upper ? sky_base : 1;
    for (int i = 0; i <= m; i++) ib[i] = 1;
    each([=](int line, int to_diagonal, int) { ib[line + 1] = std::max(ib[line + 1], to_diagonal + 1); });
    int64_t total = 0;
    ib[0] = first;
    for (int i = 1; i <= m; i++) ib[i] = first + (total += ib[i]);
    if (!job[5]) {
        *info = total > job[4];
        if (*info) return;
        std::fill_n(b, total, T(0));
        each([=](int line, int to_diagonal, int p) { b[ib[line + 1] - first - 1 - to_diagonal] = a[p]; });
    }
    for (int i = 0; i <= m; i++) ib[i] += sky_base - first;
}

template <class T>
void dense_csr(const int* job, const int* rows, const int* columns, T* dense, const int* leading, T* a, int* ja,
               int* ia, int* info)
{
    enum { lower, upper, whole };
    const int m = *rows, n = *columns, ld = *leading, part = job[3], base = job[2] != 0;
    const bool by_rows = !job[1], known_part = part >= lower && part <= whole;
    const int down = by_rows ? ld : 1, right = by_rows ? 1 : ld;
    *info = 0;
    if (job[0] == 0) {
        const bool fills = job[5];
        const auto first = [=](int row) { return part == upper ? row : 0; };
        const auto end = [=](int row) { return part == lower ? std::min(row + 1, n) : n; };
        int k = 0;
        ia[0] = job[2];
        for (int i = 0; known_part && i < m; i++) {
            const T* const row = dense + i * down;
            for (int j = first(i), row_end = end(i); j < row_end; j++) {
                const T value = row[j * right];
                if (value == 0) continue;
                if (fills) {
                    if (k == job[4]) {
                        *info = i + 1;
                        return;
                    }
                    ja[k] = j + base;
                    a[k] = value;
                }
                k++;
            }
            ia[i + 1] = k + base;
        }
    } else if (job[0] == 1) {
        // Columns hold the other triangle than rows. Beyond the square, lines are whole or not in it.
        const int lines = by_rows ? m : n, length = by_rows ? n : m,
                  square = part == whole ? 0 : std::min(lines, length);
        const bool from_start = part == whole || by_rows == (part == lower);
        for (int i = 0; known_part && i < square; i++)
            from_start ? clear_line(dense + i * ld, i + 1) : clear_line(dense + i * (ld + 1), length - i);
        if (known_part && from_start) clear_lines(lines - square, length, dense + square * ld, ld);
        for (int i = 0; i < m; i++) {
            T* const row = dense + i * down;
            for (int p = ia[i] - base, row_end = ia[i + 1] - base; p < row_end; p++) {
                const int j = ja[p] - base;
                if (j < 0 || j >= n) {
                    *info = i + 1;
                    return;
                }
                row[j * right] = a[p];
            }
        }
    }
}

} // namespace

#define CONVERSIONS(l, T)                                          \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##csrcsc, csr_csc<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##csrcoo, csr_coo<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##csrbsr, csr_bsr<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##csrdia, csr_dia<T>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##csrsky, csr_skyline<T>)  \
    ZQR_EXPORT_AS(zqr_spblas_r7v_zqr_##l##dnscsr, dense_csr<T>)
ZQR_SDCZ(CONVERSIONS)

} // namespace zqr::spblas
