// Systems with a triangle or the main diagonal of a matrix stored by diagonals, solved in place.
#include "common/division.h"
#include "common/simd.h"
#include "spblas/dia/dia.h"
#include <algorithm>
#include <cstdint>

namespace zqr::spblas {
namespace {

template <bool conjugated, class T> ZQR_INLINE T element(const T* a) { return conjugated ? conj(*a) : *a; }

template <bool conjugated, class T> struct System {
    bool transposed, lower;
    int m;
    Diagonals<T> a;
    int first, last;      // diagonals beside the main one, those of the lower triangle with the farthest first
    const T* main;        // null for a unit diagonal

    // An unknown is known when all rows before it are: from the top down, or from the bottom up.
    bool downwards() const { return lower != transposed; }

    // From the row of an unknown to the row that it is taken from
    int64_t offset(int j) const { return transposed ? a.distances[j] : -(int64_t)a.distances[j]; }

    // Rows that do not depend on each other: as many as the nearest diagonal is away.
    int64_t block() const
    {
        const int nearest = lower ? last : first;
        if (first > last || nearest < 0 || a.distances[nearest] == 0) return m;
        return lower ? -(int64_t)a.distances[nearest] : a.distances[nearest];
    }

    // y -= a x
    static void subtract(int n, const T* __restrict a, const T* __restrict x, T* __restrict y)
    {
        for (int i = 0; i < n; i++) y[i] -= x[i] * element<conjugated>(a + i);
    }

    // Block after block: its rows are divided, then taken from those that need them, diagonal by diagonal.
    void by_blocks(int height, int columns, T* b, int ldb) const
    {
        const auto each_column = [&](auto use) {
            for (int c = 0; c < columns; c++) use(b + c * ldb);
        };
        for (int done = 0, rows; done < m; done += rows) {
            rows = std::min(height, m - done);
            const int top = downwards() ? done : m - done - rows, bottom = top + rows;
            if (main) each_column([&](T* y) {
                for (int i = top; i < bottom; i++) y[i] = fast_quotient(y[i], element<conjugated>(main + i));
            });
            if (done + rows == m) break;
            for (int i = first; i <= last; i++) {
                const int j = transposed && lower ? last - (i - first) : i;
                const int64_t to = offset(j);
                const int64_t from = std::max<int64_t>(top, -to), end = std::min<int64_t>(bottom, m - to);
                if (from >= end) continue;
                const T* values = a.column(j) + from + (transposed ? 0 : to);
                each_column([&](T* y) { subtract(end - from, values, y + from, y + from + to); });
            }
        }
    }

    // The same for blocks of one row, and in the same order: each row takes what it needs, the farthest first. Unknowns
    // wait for each other, so several columns go side by side.
    template <int columns> void by_rows(T* b, int ldb) const
    {
        for (int done = 0; done < m; done++) {
            const int row = downwards() ? done : m - 1 - done;
            T y[columns];
            for (int c = 0; c < columns; c++) y[c] = b[row + c * ldb];
            for (int i = first; i <= last; i++) {
                const int j = lower ? i : last - (i - first);
                const int64_t from = row - offset(j);
                if (from < 0 || from >= m) continue;
                const T factor = element<conjugated>(a.column(j) + (transposed ? from : row));
                for (int c = 0; c < columns; c++) y[c] -= b[from + c * ldb] * factor;
            }
            for (int c = 0; c < columns; c++) {
                b[row + c * ldb] = main ? fast_quotient(y[c], element<conjugated>(main + row)) : y[c];
            }
        }
    }

    void solve(int columns, T* b, int ldb) const
    {
        if (m < 1 || columns < 1) return;
        const int64_t height = block();
        if (height < 1) return;
        if (height > 1 || m == 1 || (columns > 1 && ldb == 0))
            return by_blocks(std::min<int64_t>(height, m), columns, b, ldb);
        for (; columns >= 4; columns -= 4, b += 4 * ldb) by_rows<4>(b, ldb);
        for (; columns > 0; columns--, b += ldb) by_rows<1>(b, ldb);
    }
};

// The place of the main diagonal comes last, after one that is not read if the triangle is the lower one.
template <class T, Letters name, class... Places>
void solve(int columns, const int* m, const T* val, const int* lval, const int* idiag, T* b, int ldb, const int* dfirst,
           const int* dlast, Places... places)
{
    const int* const last_place[] = {nullptr, places...};
    const int* const dmain = last_place[sizeof...(places)];
    const Diagonals<T> a = {val, *lval, idiag};
    System<name.conjugates(), T>{name.transposes(), name.triangle == 'l', *m, a, *dfirst - 1, *dlast - 1,
                              dmain ? a.column(*dmain - 1) : nullptr}
        .solve(columns, b, ldb);
}

template <class T, Letters name, class... Places>
void solve_vector(const int* m, const T* val, const int* lval, const int* idiag, T* y, const int* dfirst,
                  const int* dlast, Places... places)
{
    solve<T, name>(1, m, val, lval, idiag, y, 0, dfirst, dlast, places...);
}

template <class T, Letters name, class... Places>
void solve_matrix(const int* first, const int* last, const int* m, const T* val, const int* lval, const int* idiag,
                  const void*, T* b, const int* ldb, const int* dfirst, const int* dlast, Places... places)
{
    const int skipped = *first - 1;
    solve<T, name>(*last - skipped, m, val, lval, idiag, b + skipped * *ldb, *ldb, dfirst, dlast, places...);
}

// ---- The main diagonal alone. Each one that is stored divides.

template <class T, Letters name>
void divide(int m, int columns, const Diagonals<T>& a, T* b, int ldb)
{
    for (int j = 0; j < a.count; j++) {
        if (a.distances[j]) continue;
        const T* main = a.column(j);
        for (int c = 0; c < columns; c++) {
            T* y = b + c * ldb;
            for (int i = 0; i < m; i++) y[i] = fast_quotient(y[i], element<name.conjugates()>(main + i));
        }
    }
}

template <class T, Letters name>
void divide_vector(const int* m, const T* val, const int* lval, const int* idiag, const int* ndiag, T* y)
{
    divide<T, name>(*m, 1, {val, *lval, idiag, *ndiag}, y, 0);
}

template <class T, Letters name>
void dia_smout_seq(const int* m, const int* n, const T* val, const int* lval, const int* idiag, const int* ndiag, T* b,
                   const int* ldb)
{
    divide<T, name>(*m, *n, {val, *lval, idiag, *ndiag}, b, *ldb);
}

// Callers pass just the places that a solve needs.
template <class T, Letters name> constexpr auto& dia_svout_seq = *[] {
    if constexpr (name.structure == 'd') return divide_vector<T, name>;
    else if constexpr (name.unit()) return solve_vector<T, name>;
    else if constexpr (name.triangle == 'u') return solve_vector<T, name, const int*>;
    else return solve_vector<T, name, const int*, const int*>;
}();
template <class T, Letters name> constexpr auto& dia_smout_par = *[] {
    if constexpr (name.unit()) return solve_matrix<T, name>;
    else if constexpr (name.triangle == 'u') return solve_matrix<T, name, const int*>;
    else return solve_matrix<T, name, const int*, const int*>;
}();

// ---- Where the diagonals of a triangle lie, for distances in increasing order; places count from 1

template <bool lower, bool unit>
void find_diagonals(const int* idiag, const int* ndiag, int* dfirst, int* dlast, int* tfirst, int* tlast, int* dinfo)
{
    const int n = *ndiag;
    int j = 0;
    while (j < n && idiag[j] < 0) j++;
    const bool stored = j < n && idiag[j] == 0;
    if (lower) {
        *dfirst = *tfirst = 1;
        *dlast = j;
        *tlast = j + 1;
    } else {
        const int above = j + 1 + (stored || !unit);
        *dfirst = unit ? above : std::min(above, n);
        *tfirst = j + 1;
        *dlast = *tlast = n;
    }
    *dinfo = unit || stored ? 0 : -1;
}
} // namespace

ZQR_SPBLAS_ALL_DIA_SOLVES(ZQR_SPBLAS_EXPORT, svout_seq)
ZQR_SPBLAS_ALL_DIA_SOLVES(ZQR_SPBLAS_EXPORT, smout_par)
ZQR_SPBLAS_DIA_DIVISIONS(ZQR_SPBLAS_EXPORT, svout_seq)
ZQR_SPBLAS_DIA_DIVISIONS(ZQR_SPBLAS_EXPORT, smout_seq)

ZQR_EXPORT_AS(zqr_spblas_r7v_find_diag_par_ln, find_diagonals<true, false>)
ZQR_EXPORT_AS(zqr_spblas_r7v_find_diag_par_lu, find_diagonals<true, true>)
ZQR_EXPORT_AS(zqr_spblas_r7v_find_diag_par_un, find_diagonals<false, false>)
ZQR_EXPORT_AS(zqr_spblas_r7v_find_diag_par_uu, find_diagonals<false, true>)

} // namespace zqr::spblas
