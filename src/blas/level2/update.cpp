// Rank-1 and rank-2 updates.
#include "blas/level2/product.h"
#include <array>
#include <cmath>

namespace zqr::blas {
namespace {

// One vector for updates of rank 1, two for those of rank 2; one number of each.
template <class T, size_t rank> using Vectors = std::array<const T*, rank>;
template <class T, size_t rank> using Numbers = std::array<Pack<T>, rank>;

// Whether two terms are added to each other or one by one to A is part of each routine's rounding.
enum class Terms { joined, one_by_one };

// a + x t, or a + x t + y u
template <class T, size_t rank>
ZQR_INLINE Pack<T> add(Pack<T> a, const Numbers<T, rank>& x, const Numbers<T, rank>& t, Terms terms)
{
    if constexpr (rank == 1) return a + x[0] * t[0];
    else if (terms == Terms::joined) return (x[0] * t[0] + x[1] * t[1]) + a;
    else return (a + x[0] * t[0]) + x[1] * t[1];
}

// The same for rows `from` to `to` - 1 of some columns, each with factors of its own. `next` leads to the columns after
// them, `inc` from one number of a vector to the next.
template <class T, size_t rank, int columns>
ZQR_INLINE void add(int from, int to, T* const (&column)[columns], int next, Vectors<T, rank> x,
    const Numbers<T, rank> (&t)[columns], Terms terms = Terms::joined, int inc = 1)
{
    const int rows = to - from;
    T* a[columns];
    for (int k = 0; k < columns; k++) a[k] = column[k] + from;
    for (const T*& vector : x) vector += from * inc;
    const auto step = [&](auto at) ZQR_LAMBDA {
        Numbers<T, rank> xi;
        for (size_t v = 0; v < rank; v++) xi[v] = load(at, x[v], inc);
        for (int k = 0; k < columns; k++) at.store(a[k], add<T, rank>(at.load(a[k]), xi, t[k], terms));
    };
    // Short columns have their own loop: there even the question whether to fetch costs much.
    if (rows < long_column / (int)sizeof(T)) return sweep<T>(rows, 0, step);
    sweep<T>(rows, 0, [&](auto at) ZQR_LAMBDA {
        fetch_ahead(at, rows, a, next);
        step(at);
    });
}

// Calls update(from, to, copy) for some rows at a time; row i of vector v is copy[v][i]. Every column reads the vectors
// again, so those with increments are copied side by side.
template <class T, size_t rank, class Update>
__attribute__((noinline)) void with_copies(int rows, const Vectors<T, rank>& x, const std::array<int, rank>& inc,
    Update update)
{
    constexpr int most = 16384 / sizeof(T);
    alignas(16) T copies[rank][most];
    for (int from = 0, to; from < rows; from = to) {
        to = std::min(rows, from + most);
        Vectors<T, rank> copy;
        for (size_t v = 0; v < rank; v++) {
            copy[v] = copies[v] - from;
            for (int i = from; i < to; i++) store1(copies[v] + (i - from), load1(x[v] + i * inc[v]));
        }
        update(from, to, copy);
    }
}

// ---- General matrices

// A += alpha x y^T, or y^H, in rows `from` to `to` - 1. incx is a number or the constant 1; each kind has a function of
// its own, since their loops would compete for registers.
template <class T, bool conjugate>
[[gnu::noinline]] void ger_rows(int from, int to, const T* x, auto incx, int n, const T* y, int incy, Pack<T> alpha,
    bool skips_zero, T* a, int lda)
{
    // Four columns share a pass, whichever take part.
    T* column[4];
    Pack<T> t[4];
    int waiting = 0;
    for (int j = 0; j < n; j++) {
        if (y[j * incy] == 0) continue;
        t[waiting] = conj(all(y[j * incy]), conjugate) * alpha;
        if (skips_zero && t[waiting].first() == 0) continue;
        column[waiting++] = a + j * lda;
        if (waiting < 4) continue;
        add<T, 1>(from, to, column, 4 * lda, {x}, {{t[0]}, {t[1]}, {t[2]}, {t[3]}}, Terms::joined, incx);
        waiting = 0;
    }
    for (int k = 0; k < waiting; k++) add<T, 1>(from, to, {column[k]}, lda, {x}, {{t[k]}}, Terms::joined, incx);
}
template <class T, bool conjugate>
void ger(const int* rows, const int* columns, const T* factor, const T* x, const int* incx, const T* y,
    const int* incy, T* a, const int* lda)
{
    const int m = *rows, n = *columns, ix = *incx, iy = *incy, ld = *lda;
    if (m < 1 || n < 1) return;
    const Pack<T> alpha = all(*factor);
    if (alpha.first() == 0) return;
    x = start(x, m, ix), y = start(y, n, iy);
    constexpr std::integral_constant<int, 1> one;
    if (ix == 1) return ger_rows<T, conjugate>(0, m, x, one, n, y, iy, alpha, true, a, ld);
    // Only a factor that underflows in the strided complex update lets an infinite x through.
    constexpr bool skips_zero = !is_complex<T>;
    // A copy of x takes longer than it saves for so few columns, and for four, which share a pass. Floats take the
    // longest to gather.
    constexpr int few = sizeof(T) == 4 ? 2 : 5;
    if (n <= few || n == 4) return ger_rows<T, conjugate>(0, m, x, ix, n, y, iy, alpha, skips_zero, a, ld);
    with_copies<T, 1>(m, {x}, {ix}, [&](int from, int to, const Vectors<T, 1>& copy) {
        ger_rows<T, conjugate>(from, to, copy[0], one, n, y, iy, alpha, skips_zero, a, ld);
    });
}

// y += alpha x, in extended precision until y is stored.
template <class T> void gerin(const int* count, const T* factor, const T* x, const int* incx, T* y, const int* incy)
{
    const int n = *count, ix = *incx, iy = *incy;
    const long double alpha = *factor;
    if (n < 1 || alpha == 0) return;
    x = start(x, n, ix);
    y = start(y, n, iy);
    for (int i = 0; i < n; i++) y[i * iy] = (T)(x[i * ix] * alpha + y[i * iy]);
}

// ---- Triangles

// A Hermitian diagonal is real.
template <class T> ZQR_INLINE T diagonal(T a) { return a; }
template <class T> ZQR_INLINE Cx<T> diagonal(Cx<T> a) { return {a.re, 0}; }

// Part by part, a times this is the conjugate of a times r.
template <class T> ZQR_INLINE Pack<T> mirror(Real<T> r)
{
    if constexpr (is_complex<T>) return all(T(r, -r));
    else return all(r);
}

// A += alpha x x^H, or alpha x y^H + conj(alpha) y x^H, in some columns of a triangle. Two columns share a pass over
// the rows that both have: all but one, in which one of them has its diagonal.
template <class T, size_t rank> struct Update {
    bool upper;
    int n, outside;  // the columns, and the rows that they have above (upper) or below their square
    T* a;
    int lda;  // 0 if packed
    Pack<T> alpha;
    Vectors<T, rank> x;
    std::array<int, rank> inc;
    Terms in_pairs = Terms::joined, alone = Terms::joined;

    // From row 0 of column j to that of the next one
    ZQR_INLINE int next(int j) const { return lda ? lda : upper ? j + 1 : n - j - 1; }

    // Of the column with its diagonal in row d
    ZQR_INLINE Numbers<T, rank> numbers(int d) const
    {
        Numbers<T, rank> r;
        for (size_t v = 0; v < rank; v++) r[v] = all(x[v][d * inc[v]]);
        return r;
    }
    ZQR_INLINE Numbers<T, rank> factors(int d) const
    {
        const Numbers<T, rank> x = numbers(d);
        if constexpr (rank == 1) return {Pack<T>{x[0].v * alpha.v}};
        else return {conj(x[1]) * alpha, Pack<T>{(x[0] * alpha).v * mirror<T>(1).v}};
    }
    ZQR_INLINE bool is_zero(int d) const
    {
        return x[0][d * inc[0]] == 0 && x[rank - 1][d * inc[rank - 1]] == 0;
    }
    ZQR_INLINE bool takes_part(int d) const
    {
        const bool skips_zero = is_complex<T> && rank == 1 && inc[0] == 1;
        return !is_zero(d) && !(skips_zero && factors(d)[0].first() == 0);
    }
    ZQR_INLINE T new_diagonal(const T* column, int d) const
    {
        if (is_zero(d)) return diagonal(column[d]);
        const Terms terms = is_complex<T> ? Terms::one_by_one : alone;
        return diagonal(add<T, rank>(load1(column + d), numbers(d), factors(d), terms).first());
    }

    // Updates rows `from` to `to` - 1. Row i of vector v is copy[v][i].
    void rows(int from, int to, const Vectors<T, rank>& copy) const
    {
        const Update u = *this;  // in registers: a store to A might change *this
        const Vectors<T, rank> x = copy;
        // The shortest of the columns has its diagonal in row d.
        const auto add_rows = [&]<int columns>(T* const (&column)[columns], int next, int d,
                                  const Numbers<T, rank> (&t)[columns], Terms terms) ZQR_LAMBDA {
            const int first = u.upper ? from : std::max(from, d), end = u.upper ? std::min(d + 1, to) : to;
            // Else the question would stand in the loop.
            if (rank == 1 || terms == Terms::joined) add<T, rank>(first, end, column, next, x, t, Terms::joined);
            else add<T, rank>(first, end, column, next, x, t, Terms::one_by_one);
        };
        const auto put = [&](T* column, int d, T t) ZQR_LAMBDA {
            if (from <= d && d < to) column[d] = t;
        };
        T* a = u.a;
        for (int j = 0; j < u.n;) {
            const int d = u.upper ? u.outside + j : j, e = d + 1;
            T* const b = a + u.next(j);
            const T first = u.new_diagonal(a, d);
            if (j % 2 == 0 && j + 1 < u.n && u.takes_part(d) && u.takes_part(e)) {
                const T second = u.new_diagonal(b, e);
                add_rows({a, b}, 2 * (b - a), u.upper ? d : e, {u.factors(d), u.factors(e)}, u.in_pairs);
                if (is_complex<T> || !u.upper) put(a, d, first);
                if (is_complex<T> || u.upper) put(b, e, second);
                a = b + u.next(j + 1), j += 2;
            } else {
                if (u.takes_part(d)) add_rows({a}, b - a, d, {u.factors(d)}, u.alone);
                if (is_complex<T>) put(a, d, first);
                a = b, j++;
            }
        }
    }
};
template <class T, size_t rank> void update(Update<T, rank>&& u, bool joined_in_pairs = false)
{
    using enum Terms;
    const int rows = u.n + u.outside;
    bool contiguous = true;
    for (size_t v = 0; v < rank; v++) {
        u.x[v] = start(u.x[v], rows, u.inc[v]);
        contiguous &= u.inc[v] == 1;
    }
    u.alone = contiguous ? one_by_one : joined;
    u.in_pairs = joined_in_pairs ? joined : u.alone;
    if (contiguous) return u.rows(0, rows, u.x);
    with_copies<T, rank>(rows, u.x, u.inc, [&](int from, int to, const Vectors<T, rank>& copy) {
        u.rows(from, to, copy);
    });
}

// ---- What callers pass

template <class T>
void syr_piece(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a, const int* lda,
    const int* outside)
{
    if (*n < 1 || *alpha == 0) return;
    update<T, 1>({is(uplo, 'U'), *n, *outside, a, *lda, mirror<T>(*alpha), {x}, {*incx}});
}
template <class T>
void syr(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a, const int* lda)
{
    const int none = 0;
    syr_piece(uplo, n, alpha, x, incx, a, lda, &none);
}
template <class T> void spr(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a)
{
    if (*n < 1 || *alpha == 0) return;
    update<T, 1>({is(uplo, 'U'), *n, 0, a, 0, mirror<T>(*alpha), {x}, {*incx}});
}

template <class T>
void syr2_piece(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y,
    const int* incy, T* a, const int* lda, const int* outside)
{
    if (*n < 1 || *alpha == 0) return;
    const bool upper = is(uplo, 'U');
    const int end = *n - 1, ix = *incx, iy = *incy;
    T& last = a[end * (*lda + 1)];
    const T before = last, factor = *alpha;
    update<T, 2>({upper, *n, *outside, a, *lda, all(factor), {x, y}, {ix, iy}}, !is_complex<T>);
    if constexpr (!is_complex<T>) {
        // The last lower diagonal takes both terms at once, unless their product leaves the range on its way.
        if (upper || end % 2 || ix != 1 || iy != 1) return;
        const T twice = 2 * x[end] * y[end];
        if (std::isnormal(twice)) last = twice * factor + before;
    }
}
template <class T>
void syr2(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y, const int* incy,
    T* a, const int* lda)
{
    const int none = 0;
    syr2_piece(uplo, n, alpha, x, incx, y, incy, a, lda, &none);
}
template <class T>
void spr2(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y, const int* incy,
    T* a)
{
    if (*n < 1 || *alpha == 0) return;
    update<T, 2>({is(uplo, 'U'), *n, 0, a, 0, all(*alpha), {x, y}, {*incx, *incy}});
}
} // namespace

#define REAL(l, T)                                                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##ger, ger<T, false>)              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gerin, gerin<T>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr, syr<T>)                     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr_in_thread, syr_piece<T>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr2, syr2<T>)                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr2_in_thread, syr2_piece<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##spr, spr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##spr2, spr2<T>)
#define COMPLEX(l, T)                                                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##geru, ger<T, false>)             \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gerc, ger<T, true>)              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##her, syr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##her2, syr2<T>)                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hpr, spr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hpr2, spr2<T>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
