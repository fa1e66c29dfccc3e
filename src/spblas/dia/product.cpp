// y += alpha op(A) x and C += alpha op(A) B, A stored by diagonals. Outputs are only added to.
#include "common/simd.h"
#include "spblas/common/vectors.h"
#include "spblas/dia/dia.h"
#include <algorithm>
#include <climits>
#include <cstdint>
#include <iterator>

namespace zqr::spblas {
namespace {

// What a stored diagonal adds to the rows [from, to) of y: y_i += (alpha a_i) x_i
template <class T> struct Term {
    int from, to;
    const T *a, *x;  // for row `from`
    bool conjugated, subtract;
};

// y is loaded and stored once for this many terms. Complex ones take more registers, and several columns even more.
template <class T> constexpr int most_terms = is_complex<T> ? 4 : 6;
constexpr int wide = 4, most_wide_terms = 2;

template <int count, int columns, class T>
void add_terms(T alpha, const Term<T>* const* terms, int from, int to, int offset, int ldx, T* y, int ldy)
{
    Pack<T> factors[count];
    bool conjugated[count];
    const T *a[count], *x[count][columns];
    T* sums[columns];
    for (int k = 0; k < count; k++) {
        const Term<T>& t = *terms[k];
        factors[k] = all(t.subtract ? -alpha : alpha), conjugated[k] = t.conjugated;
        a[k] = t.a + (from - t.from);
        for (int c = 0; c < columns; c++) x[k][c] = t.x + (from - t.from) + offset + c * ldx;
    }
    for (int c = 0; c < columns; c++) sums[c] = y + from + c * ldy;

    sweep<T>(to - from, 0, [&](auto at) ZQR_LAMBDA {
        Pack<T> sum[columns];
        unroll<columns>([&](auto c) ZQR_LAMBDA { sum[c] = at.load(sums[c]); });
        unroll<count>([&](auto k) ZQR_LAMBDA {
            const Pack<T> t = conj(at.load(a[k]), conjugated[k]) * factors[k];
            unroll<columns>([&](auto c) ZQR_LAMBDA { sum[c] += at.load(x[k][c]) * t; });
        });
        unroll<columns>([&](auto c) ZQR_LAMBDA { at.store(sums[c], sum[c]); });
    });
}

// Calls use(from, to) for tiles of n places; the last one takes the rest.
template <class Use> void each_tile(int n, int size, Use use)
{
    for (int from = 0, to; from < n; from = to) {
        to = n - from < 2 * size ? n : from + size;
        use(from, to);
    }
}

template <class T> struct Product {
    Letters name;
    int m, k;  // of op(A)
    T alpha;
    Diagonals<T> a;
    const T* x;
    T* y;
    bool matrix;
    int columns = 1, ldx = 0, ldy = 0;

    Term<T> terms[32] = {};
    int waiting = 0;

    void add(const Term<T>& t)
    {
        terms[waiting++] = t;
        if (waiting == (int)std::size(terms)) flush();
    }

    // Columns that share their memory go one after the other.
    void flush()
    {
        for (int c = 0, together; c < columns; c += together) {
            together = columns - c >= wide && ldy ? wide : 1;
            const int most = together == wide ? most_wide_terms : most_terms<T>;
            for (int i = 0; i < waiting; i += most)
                add_few(terms + i, std::min(waiting - i, most), c, together == wide);
        }
        waiting = 0;
    }

    // Piece by piece of the rows that the same terms reach. Each row gets them in their order.
    void add_few(const Term<T>* few, int count, int column, bool several)
    {
        for (int row = INT_MIN, end = 0; end < INT_MAX; row = end) {
            const Term<T>* active[most_terms<T>];
            int n = 0;
            end = INT_MAX;
            for (const Term<T>* t = few; t < few + count; t++) {
                if (t->from > row) end = std::min(end, t->from);
                else if (t->to > row) active[n++] = t, end = std::min(end, t->to);
            }
            unroll<most_terms<T>>([&](auto k) ZQR_LAMBDA {
                if (n != k + 1) return;
                constexpr int columns_at_once = k < most_wide_terms ? wide : 1;
                const auto add = several ? add_terms<k + 1, columns_at_once, T> : add_terms<k + 1, 1, T>;
                add(alpha, active, row, end, column * ldx, ldx, y + column * ldy, ldy);
            });
        }
    }

    // The skew kernels of op t read the triangle that they do not name, and that as its transpose.
    bool swaps() const { return name.structure == 'a' && name.op == 't'; }
    bool transposed() const { return !uses(name).row || swaps(); }
    int64_t distance(int j) const { return transposed() ? -(int64_t)a.distances[j] : a.distances[j]; }
    bool uses_diagonal(int distance) const
    {
        if (name.structure == 'g') return true;
        if (distance == 0) return name.diagonal == 'n';
        return (distance < 0) == (name.triangle == (swaps() ? 'u' : 'l'));
    }

    // Rows [top, bottom) and columns [left, right) of op(A), diagonal by diagonal
    void add_tile(int top, int bottom, int left, int right)
    {
        const Uses use = uses(name);
        for (int j = 0; j < a.count; j++) {
            if (!uses_diagonal(a.distances[j])) continue;
            const int64_t first = std::max<int64_t>(top, left - distance(j));
            const int64_t last = std::min<int64_t>(bottom, right - distance(j));
            if (first >= last) continue;

            const int from = first, to = last, d = distance(j);
            const T* values = a.column(j) + from + (transposed() ? d : 0);
            const auto term = [&](Uses::Use how) {
                return Term<T>{from, to, values, x + from + d, how == Uses::conjugated, false};
            };
            if (!use.both()) add(term(use.row ? use.row : use.column));
            else if (d == 0) add(term(name.conjugates() ? Uses::conjugated : Uses::plain));
            else {
                const bool conjugated = use.column == Uses::conjugated;
                const Term<T> mirrored = {from + d, to + d, values, x + from, conjugated, use.subtract};
                // A row of C gets a diagonal's terms from the top down, one of y that of its own element first.
                const bool mirrored_first = matrix && d > 0;
                if (mirrored_first) add(mirrored);
                add(term(use.row));
                if (!mirrored_first) add(mirrored);
            }
        }
        flush();
    }

    void add_diagonal()
    {
        for (int j = 0; j < a.count; j++) {
            if (a.distances[j]) continue;
            const T* d = a.column(j);
            if (matrix) add({0, m, d, x, name.conjugates(), false});
            else for (int i = 0; i < m; i++) y[i] += (alpha * x[i]) * (name.conjugates() ? conj(d[i]) : d[i]);
        }
        flush();
    }

    void run()
    {
        if (name.structure == 'd') return add_diagonal();
        if (name.unit())
            for (int c = 0; c < columns; c++) axpy(m, alpha, x + c * ldx, y + c * ldy);
        int64_t lowest = INT_MAX, highest = INT_MIN;
        for (int j = 0; j < a.count; j++)
            lowest = std::min(lowest, distance(j)), highest = std::max(highest, distance(j));
        each_tile(m, 20000, [&](int top, int bottom) {
            each_tile(k, 5000, [&](int left, int right) {
                if (left < bottom + highest && right > top + lowest) add_tile(top, bottom, left, right);
            });
        });
    }
};

template <class T, Letters name>
void dia_mvout_par(const int*, const int*, const int* m, const int* k, const T* alpha, const T* val, const int* lval,
                   const int* idiag, const int* ndiag, const T* x, T* y)
{
    Product<T>{name, *m, *k, *alpha, {val, *lval, idiag, *ndiag}, x, y, false}.run();
}

template <class T, Letters name>
void dia_mmout_par(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                   const int* lval, const int* idiag, const int* ndiag, const T* b, const int* ldb, const void*, T* c,
                   const int* ldc)
{
    const int skipped = *first - 1;
    b += skipped * *ldb, c += skipped * *ldc;
    Product<T>{name, *m, *k, *alpha, {val, *lval, idiag, *ndiag}, b, c, true, *last - skipped, *ldb, *ldc}.run();
}
} // namespace

ZQR_SPBLAS_ALL_DIA_PRODUCTS(ZQR_SPBLAS_EXPORT, mvout_par)
ZQR_SPBLAS_ALL_DIA_PRODUCTS(ZQR_SPBLAS_EXPORT, mmout_par)

} // namespace zqr::spblas
