// Every routine against its definition, bit by bit, with random shapes and values.
#include "oracle.h"
#include "xblas/divide.h"
#include <gtest/gtest.h>

using namespace oracle;

namespace {

// ---- Calls

using Function = void (*)();
// The routines are kept under one pointer type and must be cast back to their real signatures
// before a call, which call and call_by_value do. The letters give the element types of the
// result, the matrix and the vector, and check is the test for the whole family.
struct Member {
    const char* name;
    char result, a, x;
    bool chosen;  // takes the precision
    Function by_value, by_address;
    void (*check)(const Member&, Random&);
};

// alpha or beta.
struct Factor {
    // An array of one element in the type the routine expects, so that its address can be passed
    // as it is.
    Array value;
    Number number() const { return value[0]; }
};

// S tells how the routine takes alpha and beta: complex ones by address, real ones as a float or
// double. Other arguments go through unchanged.
template <class S, class P> auto passed(P& p)
{
    if constexpr (!std::is_same_v<P, Factor>) return p;
    else if constexpr (std::is_pointer_v<S>) return (S)p.value.data();
    else return S(p.number().re);
}
// Takes a reference because the address must be that of the caller's argument, which lives until
// the routine returns. Arrays are already addresses.
template <class P> const void* address(P& p)
{
    if constexpr (std::is_same_v<P, Factor>) return p.value.data();
    else if constexpr (std::is_pointer_v<P>) return p;
    else return &p;
}
// Pointers are left out, as their values would tell nothing.
template <class P> void describe(std::ostream& out, P& p)
{
    if constexpr (std::is_same_v<P, Factor>) out << " (" << p.number().re << ", " << p.number().im << ')';
    else if constexpr (!std::is_pointer_v<P>) out << ' ' << p;
}

// The signature is rebuilt from the types of the arguments, so these must be exactly the declared
// ones: a size_t where the routine takes an int would make the cast wrong without any message from
// the compiler.
template <class S, class... P> void call_by_value(const Member& m, int prec, P... p)
{
    if (m.chosen) ((void (*)(decltype(passed<S>(p))..., int))m.by_value)(passed<S>(p)..., prec);
    else ((void (*)(decltype(passed<S>(p))...))m.by_value)(passed<S>(p)...);
}

// Calls by value, or by address where that is possible, and tells what was called. Families without an order have 0.
template <class... P> std::string call(const Member& m, Random& random, int order, int prec, P... p)
{
    std::ostringstream text;
    text << m.name << ": prec " << prec << " order " << order << " arguments";
    (describe(text, p), ...);
    // The interface by address has no argument for the order and works by columns, so it can be
    // tried only for that order or for families without one. Half of those calls go this way.
    if ((!order || order == blas_colmajor) && below(random, 2)) {
        if (m.chosen) ((void (*)(decltype(address(p))..., const int*))m.by_address)(address(p)..., &prec);
        else ((void (*)(decltype(address(p))...))m.by_address)(address(p)...);
        return text.str();
    }
    const auto with_order = [&](auto... all) {
        // Real results mean real factors, passed as float or double. For the complex types the
        // factors go by address.
        if (m.result == 's') call_by_value<float>(m, prec, all...);
        else if (m.result == 'd') call_by_value<double>(m, prec, all...);
        else call_by_value<const void*>(m, prec, all...);
    };
    if (order) with_order(order, p...);
    else with_order(p...);
    return text.str();
}

void expect_same(const std::string& call, const Array& expected, const Array& found)
{
    // The guard elements on both sides are compared too, so a write just outside the array is
    // found. One difference is enough, since the rest would flood the output.
    for (int i = -Array::guard; i < expected.size() + Array::guard; i++) {
        const Number e = expected[i], f = found[i];
        if (same(e.re, f.re) && same(e.im, f.im)) continue;
        ADD_FAILURE() << call << ": element " << i << std::hexfloat << " is (" << f.re << ", " << f.im << ") and not ("
                      << e.re << ", " << e.im << ')';
        return;
    }
}

// ---- Random arguments

struct Numbers {
    Random& random;
    double pool[3];  // few magnitudes, so that sums cancel and show their last bits

    explicit Numbers(Random& r) : random(r)
    {
        // Bits are set at both ends of the fraction, so that products are inexact. Four in five
        // magnitudes lie between 1 and 2, and the others are scaled by 2^-30 to 2^29.
        for (double& p : pool) p = std::ldexp(1 + r() * 0x1p-32 + r() * 0x1p-54, below(r, 5) ? 0 : below(r, 60) - 30);
    }
    double one()
    {
        const double sign = below(random, 2) ? 1 : -1;
        // One value in nine is zero, and the sign applies to it too, so -0 occurs.
        return sign * (below(random, 9) ? pool[below(random, 3)] : 0);
    }
    Number operator()() { return {one(), one()}; }
    Factor factor(char type)
    {
        // Routines take short ways for factors of 0 and 1, so each is drawn in three cases of
        // twelve. NaN and infinity come once in twelve, and the last four cases are ordinary
        // numbers.
        const double special[] = {0, 1, 0, 1, 0, 1, NAN, INFINITY};
        const int which = below(random, 12);
        Factor f{{type, 1}};
        f.value.set(0, which < 8 ? Number{special[which], below(random, 2) ? 0.0 : -0.0} : (*this)());
        return f;
    }
    Vector vector(char type, int n)
    {
        // The increments are 1, 2, -1 and -2.
        Vector v(type, n, (1 + below(random, 2)) * (below(random, 2) ? 1 : -1));
        for (int i = 0; i < n; i++) v.set(i, (*this)());
        return v;
    }
    // The second half of a vector given in two parts shares one increment with the first, so the
    // shape is copied and the values are drawn anew.
    Vector like(const Vector& other)
    {
        Vector v = other;
        for (int i = 0; i < v.n; i++) v.set(i, (*this)());
        return v;
    }
    // Now and then more rows than are summed side by side.
    int size() { return below(random, 24) ? 1 + below(random, 6) : 60 + below(random, 12); }
};

// ---- One row: its terms in their order, then what becomes of y

struct Row {
    const Arithmetic& with;
    Sum sum;
    // The sum counts as complex as soon as the matrix or the vector is.
    Row(const Arithmetic& with, char a, char x) : with(with), sum{{}, {}, is_complex(a) || is_complex(x)} {}
    // Sums are rounded, so the order in which terms are added is part of the definition. Callers
    // must add them as the routine does.
    void add(Sum term) { sum = with.add(sum, term); }
    void add(Number a, Number x) { add(with.product(a, x)); }
};

// What all calls have.
struct Case {
    // Members are initialised in this order and depend on it: with needs prec, and alpha and beta
    // are read from the arrays drawn before them.
    Numbers numbers;
    int prec;
    Factor alpha_at, beta_at;
    Arithmetic with;
    Number alpha, beta;

    Case(const Member& m, Random& r)
        : numbers(r), prec(m.chosen ? blas_prec_single + below(r, 4) : int(blas_prec_single)),
          alpha_at(numbers.factor(m.result)), beta_at(numbers.factor(m.result)), with(m.result, prec),
          alpha(alpha_at.number()), beta(beta_at.number()) {}

    // Here y would not change. Some families return at once and others still compute, so the tests
    // ask for this where it applies.
    bool nothing() const { return alpha == 0 && beta == 1; }
    Sum scaled(Sum s) const { return with.product(s, alpha); }
    Sum old(Number y) const { return with.product(y, beta); }

    // What a zero factor leaves out is never computed, so nothing of it reaches the result. An
    // alpha of 1 is skipped only when beta is 0: with alpha 1 and beta 2 the sum is still
    // multiplied by 1.
    Sum gemv(Sum s, Number y) const
    {
        if (alpha == 0) return beta == 0 ? Sum{} : old(y);
        if (beta == 0) return alpha == 1 ? s : scaled(s);
        return with.add(scaled(s), old(y));
    }
    Sum gemv2(Sum s, Sum t, Number y) const
    {
        if (alpha == 0) return beta == 0 ? Sum{} : old(y);
        // The two sums are scaled one by one before they are added, while the symmetric routines
        // for two vectors add first and scale afterwards.
        const Sum both = alpha == 1 ? with.add(s, t) : with.add(scaled(s), scaled(t));
        return beta == 0 ? both : with.add(both, old(y));
    }
    // Unlike gemv, this multiplies y by beta even when both factors are 0, and adds that product
    // for a beta of 0 unless alpha is 1. Products of matrices end the same way.
    Sum symv(Sum s, Number y) const
    {
        if (alpha == 0) return old(y);
        if (alpha == 1) return beta == 0 ? s : with.add(old(y), s);
        return with.add(old(y), scaled(s));
    }
    // As symv, except that a beta of 0 leaves y out for every alpha other than 0.
    Sum spmv(Sum s, Number y) const
    {
        if (alpha == 0) return old(y);
        const Sum t = alpha == 1 ? s : scaled(s);
        return beta == 0 ? t : with.add(old(y), t);
    }
};

// ---- General matrices

// In full or in band storage.
struct General {
    // The order of these members matters, since each size is computed from those before it: ld
    // from kl, ku, m and n, and the length of the array from ld.
    bool band;
    int order, trans, m, n, kl, ku, ld, rows, columns;
    Array a;

    // An m of 0 is drawn now and then, but only for full matrices that may be transposed. Full
    // storage is given the widest band, so inside holds for all its elements.
    General(char type, Numbers& numbers, bool band, bool may_transpose = true)
        : band(band), order(blas_rowmajor + below(numbers.random, 2)),
          trans(blas_no_trans + (may_transpose ? below(numbers.random, 3) : 0)),
          m(band || !may_transpose || below(numbers.random, 9) ? numbers.size() : 0), n(numbers.size()),
          kl(band ? below(numbers.random, m) : m - 1), ku(band ? below(numbers.random, n) : n - 1),
          ld((band ? kl + ku + 1 : order == blas_rowmajor ? n : m) + below(numbers.random, 3)),
          rows(trans == blas_no_trans ? m : n), columns(trans == blas_no_trans ? n : m),
          a(type, ld * (order == blas_rowmajor ? m : n))
    {
        fill(numbers);
    }
    void fill(Numbers& numbers)
    {
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++)
                if (inside(i, j)) a.set(at(i, j), numbers());
    }
    bool inside(int i, int j) const { return i - j <= kl && j - i <= ku; }
    // In a band the diagonal stands at kl in each row, or at ku in each column. With kl = 1, ku =
    // 2 and ld = 4, element (2, 1) is at 8 + 1 - 1 = 8 by rows and at 2 + 1 + 4 = 7 by columns.
    int at(int i, int j) const
    {
        if (!band) return order == blas_rowmajor ? i * ld + j : i + j * ld;
        return order == blas_rowmajor ? i * ld + kl + j - i : ku + i - j + j * ld;
    }
    // Here i is a row of the matrix after transposing, so r and c lead back to the stored element.
    // Elements outside the band add no term at all, not even a zero.
    Sum row(const Arithmetic& with, int i, const Vector& x) const
    {
        Row row(with, a.type, x.array.type);
        for (int j = 0; j < columns; j++) {
            const int r = trans == blas_no_trans ? i : j, c = trans == blas_no_trans ? j : i;
            if (inside(r, c)) row.add(trans == blas_conj_trans ? conj(a[at(r, c)]) : a[at(r, c)], x[j]);
        }
        return row.sum;
    }
};

template <bool band, int parts> void general(const Member& m, Random& r)
{
    Case c(m, r);
    General g(m.a, c.numbers, band);
    Vector x = c.numbers.vector(m.x, g.columns), tail = c.numbers.like(x);
    Vector y = c.numbers.vector(m.result, g.rows), expected = y;
    // The band routines return early when nothing changes. The full ones go through the formula in
    // that case as well.
    for (int i = 0; i < g.rows && !(band && c.nothing()); i++) {
        const Sum s = g.row(c.with, i, x), t = g.row(c.with, i, tail);
        // The band routines have no other short way: they multiply by both factors even when these
        // are 0 or 1.
        const Sum both = parts == 1 ? c.scaled(s) : c.with.add(c.scaled(s), c.scaled(t));
        if (band) expected.set(i, c.with.add(both, c.old(y[i])));
        else expected.set(i, parts == 1 ? c.gemv(s, y[i]) : c.gemv2(s, t, y[i]));
    }
    // One or two vectors stand at the same place in the argument list, and the pack fills it for
    // either case.
    const auto with_x = [&](auto... x_and_inc) {
        void *a = g.a.data(), *to = y.array.data();
        if constexpr (band) return call(m, r, g.order, c.prec, g.trans, g.m, g.n, g.kl, g.ku, c.alpha_at, a, g.ld,
                                        x_and_inc..., c.beta_at, to, y.inc);
        else return call(m, r, g.order, c.prec, g.trans, g.m, g.n, c.alpha_at, a, g.ld, x_and_inc..., c.beta_at, to,
                         y.inc);
    };
    std::string called;
    if constexpr (parts == 1) called = with_x(x.array.data(), x.inc);
    else called = with_x(x.array.data(), tail.array.data(), x.inc);
    expect_same(called, expected.array, y.array);
}
constexpr auto gemv = general<false, 1>, gemv2 = general<false, 2>, gbmv = general<true, 1>, gbmv2 = general<true, 2>;

void ge_sum_mv(const Member& m, Random& r)
{
    Case c(m, r);
    // The copy gives b the shape, order and leading dimension of a, as the routine takes one order
    // and one size for both. Then b gets values of its own.
    General a(m.a, c.numbers, false, false), b = a;
    b.fill(c.numbers);
    Vector x = c.numbers.vector(m.x, a.n), y = c.numbers.vector(m.result, a.m), expected = y;
    for (int i = 0; i < a.m; i++) {
        // A factor of 1 is not multiplied, and a matrix whose factor is 0 is left out below. The
        // old y plays no part, since it is only written.
        const auto term = [&](const General& g, Number by) {
            const Sum s = g.row(c.with, i, x);
            return by == 1 ? s : c.with.product(s, by);
        };
        if (c.beta == 0) expected.set(i, c.alpha == 0 ? Sum{} : term(a, c.alpha));
        else expected.set(i, c.alpha == 0 ? term(b, c.beta) : c.with.add(term(a, c.alpha), term(b, c.beta)));
    }
    const auto called = call(m, r, a.order, c.prec, a.m, a.n, c.alpha_at, a.a.data(), a.ld, x.array.data(), x.inc,
                             c.beta_at, b.a.data(), b.ld, y.array.data(), y.inc);
    expect_same(called, expected.array, y.array);
}

// ---- One triangle of a matrix

enum Storage { full, packed, band };
// Full and packed storage have k = n - 1, so that stored looks at the side of the diagonal alone.
// Sizes are computed in the order of declaration.
struct Triangle {
    Storage storage;
    int order, uplo, n, k, ld;
    Array a;

    Triangle(char type, Numbers& numbers, Storage storage)
        : storage(storage), order(blas_rowmajor + below(numbers.random, 2)),
          uplo(blas_upper + below(numbers.random, 2)), n(numbers.size()),
          k(storage == band ? below(numbers.random, n) : n - 1),
          ld((storage == band ? k + 1 : n) + below(numbers.random, 3)),
          a(type, storage == packed ? n * (n + 1) / 2 : n * ld)
    {
        for (int i = 0; i < n; i++)
            for (int j = 0; j < n; j++)
                if (stored(i, j)) a.set(at(i, j), numbers());
    }
    bool stored(int i, int j) const { return std::abs(i - j) <= k && (uplo == blas_upper ? i <= j : i >= j); }
    int at(int i, int j) const
    {
        const bool columns = order == blas_colmajor, longer = columns == (uplo == blas_upper);
        const int line = columns ? j : i, other = columns ? i : j;
        if (storage == full) return line * ld + other;
        // In a band the diagonal is the last place of the lines that get longer and the first of
        // the others.
        if (storage == band) return line * ld + (longer ? k : 0) + other - line;
        return longer ? line * (line + 1) / 2 + other : line * (2 * n - line + 1) / 2 + other - line;
    }
    // An element of the whole symmetric or Hermitian matrix.
    Number operator()(int i, int j, bool hermitian = false) const
    {
        if (stored(i, j)) return a[at(i, j)];
        return hermitian ? conj(a[at(j, i)]) : a[at(j, i)];
    }
};

template <Storage storage, bool hermitian, int parts> void symmetric(const Member& m, Random& r)
{
    Case c(m, r);
    Triangle t(m.a, c.numbers, storage);
    Vector x = c.numbers.vector(m.x, t.n), tail = c.numbers.like(x);
    Vector y = c.numbers.vector(m.result, t.n), expected = y;
    const auto row = [&](int i, const Vector& x) {
        Row row(c.with, m.a, m.x);
        // Columns beyond the band are left out. For k = n - 1 the range covers the whole row.
        for (int j = std::max(0, i - t.k); j < std::min(t.n, i + t.k + 1); j++) {
            if (!hermitian || i != j) row.add(t(i, j, hermitian), x[j]);
            else {
                // Only the real part of a Hermitian diagonal counts, although a random imaginary
                // part is stored there and must be ignored.
                Sum term = c.with.product(Number{t(i, i).re}, x[i]);
                // Only these products of the diagonal are rounded.
                if (storage == full && m.a == 'z' && m.x == 'c') term.re.tail = term.im.tail = 0;
                row.add(term);
            }
        }
        return row.sum;
    };
    for (int i = 0; i < t.n && !c.nothing(); i++) {
        const Sum s = row(i, x);
        // No short way is taken for factors of 0 and 1 with two vectors, apart from the case that
        // changes nothing.
        if (parts == 2) expected.set(i, c.with.add(c.scaled(c.with.add(s, row(i, tail))), c.old(y[i])));
        else if (storage == full || (storage == band && hermitian)) expected.set(i, c.symv(s, y[i]));
        else expected.set(i, c.spmv(s, y[i]));
    }
    const auto called = [&] {
        void *a = t.a.data(), *head = x.array.data(), *rest = tail.array.data(), *to = y.array.data();
        const auto with = [&](auto... p) {
            return call(m, r, t.order, c.prec, t.uplo, t.n, p..., c.beta_at, to, y.inc);
        };
        if constexpr (parts == 2) return with(c.alpha_at, a, t.ld, head, rest, x.inc);
        else if constexpr (storage == full) return with(c.alpha_at, a, t.ld, head, x.inc);
        else if constexpr (storage == packed) return with(c.alpha_at, a, head, x.inc);
        else return with(t.k, c.alpha_at, a, t.ld, head, x.inc);
    }();
    expect_same(called, expected.array, y.array);
}
constexpr auto symv = symmetric<full, false, 1>, symv2 = symmetric<full, false, 2>, spmv = symmetric<packed, false, 1>,
               sbmv = symmetric<band, false, 1>, hemv = symmetric<full, true, 1>, hemv2 = symmetric<full, true, 2>,
               hpmv = symmetric<packed, true, 1>, hbmv = symmetric<band, true, 1>;

template <bool is_packed> void triangular_product(const Member& m, Random& r)
{
    Case c(m, r);
    Triangle t(m.a, c.numbers, is_packed ? packed : full);
    const int trans = blas_no_trans + below(r, 3), diag = blas_non_unit_diag + below(r, 2), n = t.n;
    // Transposing turns an upper triangle into a lower one and rows into columns, so the loops
    // below follow the matrix as it is applied.
    const bool plain = trans == blas_no_trans, is_upper = plain == (t.uplo == blas_upper);
    const bool by_rows = plain == (t.order == blas_rowmajor);
    Vector x = c.numbers.vector(m.result, n), expected = x;
    for (int i = 0; i < n; i++) {
        Row row(c.with, m.a, m.result);
        const auto add = [&](int j) {
            Number e = plain ? t(i, j) : t(j, i);
            // A unit diagonal is not read, but its product with x is still formed and added.
            if (i == j && diag == blas_unit_diag) e = {1, 0, e.complex};
            row.add(trans == blas_conj_trans ? conj(e) : e, x[j]);
        };
        // Packed rows begin with the diagonal; all others end there.
        const int far = is_upper ? n - 1 : 0, step = is_upper ? 1 : -1;
        if (is_packed && by_rows) for (int j = i; j != far + step; j += step) add(j);
        else for (int j = far; j != i - step; j -= step) add(j);
        // The packed product multiplies by alpha even when it is 0 or 1. The full one clears x or
        // stores the plain sum.
        if (is_packed || !(c.alpha == 0 || c.alpha == 1)) expected.set(i, c.scaled(row.sum));
        else expected.set(i, c.alpha == 0 ? Sum{} : row.sum);
    }
    const auto with = [&](auto... p) {
        return call(m, r, t.order, c.prec, t.uplo, trans, diag, n, c.alpha_at, t.a.data(), p..., x.array.data(), x.inc);
    };
    std::string called;
    if constexpr (is_packed) called = with();
    else called = with(t.ld);
    expect_same(called, expected.array, x.array);
}
constexpr auto trmv = triangular_product<false>, tpmv = triangular_product<true>;

// Quotients have tests of their own, so the library's serve here.
Sum quotient(const Arithmetic& with, Sum v, Number d, char type)
{
    using namespace zqr;
    // The numerator type comes from the result and the divisor type from the matrix. Only pairs of
    // doubles take up 16 bytes, and only they have tails to keep.
    const auto divide = [&](auto re, auto im) -> Sum {
        const auto by = [&](auto divisor) {
            const auto q = xblas::divide(Cx(re, im), divisor);
            if constexpr (sizeof re == 16) return Sum{{q.re.head, q.re.tail}, {q.im.head, q.im.tail}, v.complex};
            else return Sum{{q.re, 0}, {q.im, 0}, v.complex};
        };
        if (type == 's') return by(float(d.re));
        if (type == 'c') return by(Cx<float>(d.re, d.im));
        // A float is not divided by a double in this table, and the constant condition keeps that
        // combination from being compiled.
        if constexpr (sizeof re == 4) return {};
        else return type == 'd' ? by(d.re) : by(Cx<double>(d.re, d.im));
    };
    const auto pair = [](Part p) { return xblas::DoubleDouble{p.head, p.tail}; };
    // Real results are divided as plain numbers, so their tails are dropped first. Complex ones go
    // in as pairs.
    if (with.type == 's') return divide(float(v.re.head), float(v.im.head));
    return with.type == 'd' ? divide(v.re.head, v.im.head) : divide(pair(v.re), pair(v.im));
}

template <bool is_band> void triangular_solve(const Member& m, Random& r)
{
    Case c(m, r);
    Triangle t(m.a, c.numbers, is_band ? band : full);
    const int n = t.n, diag = blas_non_unit_diag + below(r, 2);
    const int trans = is_band && !below(r, 4) ? int(blas_conj) : blas_no_trans + below(r, 3);
    const bool plain = trans == blas_no_trans || trans == blas_conj, is_upper = plain == (t.uplo == blas_upper);
    // A band of the diagonal alone is computed in single precision whatever the caller asks for.
    const Arithmetic with(m.result, is_band && !t.k ? int(blas_prec_single) : c.prec);
    Vector x = c.numbers.vector(m.result, n), expected = x;
    std::vector<Sum> y(n);
    const bool nothing = is_band && !t.k && c.alpha == 1 && diag == blas_unit_diag;
    for (int row = 0; row < n && !nothing; row++) {
        // An upper triangle is solved from its last row upwards, as each row needs the unknowns
        // after it.
        const int i = is_upper ? n - 1 - row : row;
        const auto element = [&](int j) {
            const Number e = plain ? t(i, j) : t(j, i);
            return trans == blas_conj_trans || trans == blas_conj ? conj(e) : e;
        };
        const Number xi = x[i];
        Sum v = is_band ? with.product(xi, c.alpha) : with.product(Sum{{xi.re, 0}, {xi.im, 0}, xi.complex}, c.alpha);
        // Only the last k solved rows touch this one. With n = 6, k = 2 and an upper triangle, row
        // 5 stands for i = 0 and uses j = 2 and then 1.
        for (int done = std::max(0, row - t.k); done < row; done++) {
            const int j = is_upper ? n - 1 - done : done;
            // Uses y and not expected, because y still has the tails that are lost when a result
            // is stored.
            v = with.add(v, with.minus(with.product(y[j], element(j))));
        }
        if (diag == blas_non_unit_diag) v = quotient(with, v, element(i), m.a);
        y[i] = v;
        // A zero alpha clears x without regard to v, which may be NaN by then.
        expected.set(i, c.alpha == 0 ? Sum{} : v);
    }
    const auto call_with = [&](auto... p) {
        return call(m, r, t.order, c.prec, t.uplo, trans, diag, n, p..., c.alpha_at, t.a.data(), t.ld, x.array.data(),
                    x.inc);
    };
    std::string called;
    if constexpr (is_band) called = call_with(t.k);
    else called = call_with();
    expect_same(called, expected.array, x.array);
}
constexpr auto trsv = triangular_solve<false>, tbsv = triangular_solve<true>;

// ---- Products of matrices

struct Dense {
    // A plain matrix for the second operand and the result. It takes the order from outside
    // because all matrices of a call share one.
    int order, m, n, ld;
    Array a;
    Dense(char type, int order, int m, int n, Numbers& numbers)
        : order(order), m(m), n(n), ld((order == blas_rowmajor ? n : m) + below(numbers.random, 3)),
          a(type, ld * (order == blas_rowmajor ? m : n))
    {
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++) a.set(at(i, j), numbers());
    }
    int at(int i, int j) const { return order == blas_rowmajor ? i * ld + j : i + j * ld; }
    Number operator()(int i, int j) const { return a[at(i, j)]; }
};

void gemm(const Member& m, Random& r)
{
    Case c(m, r);
    const int order = blas_rowmajor + below(r, 2), ta = blas_no_trans + below(r, 3), tb = blas_no_trans + below(r, 3);
    const int rows = c.numbers.size(), columns = 1 + below(r, 5), k = c.numbers.size();
    const bool plain_a = ta == blas_no_trans, plain_b = tb == blas_no_trans;
    // The dimensions are those before transposing: op(a) is rows x k and op(b) is k x columns.
    Dense a(m.a, order, plain_a ? rows : k, plain_a ? k : rows, c.numbers);
    Dense b(m.x, order, plain_b ? k : columns, plain_b ? columns : k, c.numbers);
    Dense to(m.result, order, rows, columns, c.numbers), expected = to;
    for (int i = 0; i < rows && !c.nothing(); i++) {
        for (int j = 0; j < columns; j++) {
            Row row(c.with, m.a, m.x);
            for (int h = 0; h < k; h++) {
                const Number ah = plain_a ? a(i, h) : a(h, i), bh = plain_b ? b(h, j) : b(j, h);
                row.add(ta == blas_conj_trans ? conj(ah) : ah, tb == blas_conj_trans ? conj(bh) : bh);
            }
            // Matrix products end as symv does, so a change there alters the expected values here
            // too.
            expected.a.set(to.at(i, j), c.symv(row.sum, to(i, j)));
        }
    }
    const auto called = call(m, r, order, c.prec, ta, tb, rows, columns, k, c.alpha_at, a.a.data(), a.ld, b.a.data(),
                             b.ld, c.beta_at, to.a.data(), to.ld);
    expect_same(called, expected.a, to.a);
}

template <bool hermitian> void symmetric_product(const Member& m, Random& r)
{
    Case c(m, r);
    Triangle a(m.a, c.numbers, full);
    // The triangle sets the size on its own side, so a.n is the number of rows if it stands left
    // and of columns if right. The other size is drawn separately.
    const bool left = below(r, 2);
    const int side = left ? blas_left_side : blas_right_side, q = 1 + below(r, 5);
    const int rows = left ? a.n : q, columns = left ? q : a.n;
    Dense b(m.x, a.order, rows, columns, c.numbers), to(m.result, a.order, rows, columns, c.numbers), expected = to;
    // A Hermitian diagonal is taken with its imaginary parts, as the elements behind it are.
    const bool mirrored = hermitian && left == (a.uplo == blas_lower);
    for (int i = 0; i < rows && !c.nothing(); i++) {
        for (int j = 0; j < columns; j++) {
            Row row(c.with, m.a, m.x);
            for (int k = 0; k < a.n; k++) {
                // From the left this is row i of a with column j of b, from the right column j of
                // a with row i of b. The element of a is the first factor both times.
                const Number e = left ? a(i, k, hermitian) : a(k, j, hermitian);
                row.add(mirrored && k == (left ? i : j) ? conj(e) : e, left ? b(k, j) : b(i, k));
            }
            expected.a.set(to.at(i, j), c.symv(row.sum, to(i, j)));
        }
    }
    const auto called = call(m, r, a.order, c.prec, side, a.uplo, rows, columns, c.alpha_at, a.a.data(), a.ld,
                             b.a.data(), b.ld, c.beta_at, to.a.data(), to.ld);
    expect_same(called, expected.a, to.a);
}
constexpr auto symm = symmetric_product<false>, hemm = symmetric_product<true>;

// ---- Vectors

void dot(const Member& m, Random& r)
{
    Case c(m, r);
    const int n = below(r, 9), conj_x = blas_conj + below(r, 2);
    Vector x = c.numbers.vector(m.a, n), y = c.numbers.vector(m.x, n), to = c.numbers.vector(m.result, 1);
    Vector expected = to;
    Row row(c.with, m.a, m.x);
    for (int i = 0; i < n; i++) row.add(conj_x == blas_conj ? conj(x[i]) : x[i], y[i]);
    // With beta 1 the result is left alone if there are no terms or alpha is 0. With any other
    // beta an empty product still scales it and adds alpha times zero.
    if (!(c.beta == 1 && (!n || c.alpha == 0))) expected.set(0, c.with.add(c.scaled(row.sum), c.old(to[0])));
    const auto called = call(m, r, 0, c.prec, conj_x, n, c.alpha_at, x.array.data(), x.inc, c.beta_at, y.array.data(),
                             y.inc, to.array.data());
    expect_same(called, expected.array, to.array);
}

void sum(const Member& m, Random& r)
{
    Case c(m, r);
    // Sums are formed in the arithmetic for doubles, whatever type the result has.
    const Arithmetic with('d', c.prec);
    Vector x = c.numbers.vector(m.a, below(r, 9)), to = c.numbers.vector(m.result, 1), expected = to;
    Row row(with, m.a, m.a);
    // Elements enter as terms with zero tails and without a product, which could round them.
    for (int i = 0; i < x.n; i++) row.add({{x[i].re, 0}, {x[i].im, 0}, x[i].complex});
    expected.set(0, row.sum);
    expect_same(call(m, r, 0, c.prec, x.n, x.array.data(), x.inc, to.array.data()), expected.array, to.array);
}

template <bool to_third> void combination(const Member& m, Random& r)
{
    Case c(m, r);
    const int n = below(r, 9);
    // With a third vector y is an input and has a type of its own. Without one it is the result as
    // well.
    Vector x = c.numbers.vector(m.a, n), y = c.numbers.vector(to_third ? m.x : m.result, n);
    Vector w = c.numbers.vector(m.result, n), expected = to_third ? w : y;
    // With a third vector, alpha 0 and beta 1 are no reason to return: w must still receive y.
    for (int i = 0; i < n && (to_third || !c.nothing()); i++)
        expected.set(i, c.with.add(c.old(y[i]), c.with.product(c.alpha, x[i])));
    const auto with = [&](auto... p) {
        return call(m, r, 0, c.prec, n, c.alpha_at, x.array.data(), x.inc, c.beta_at, y.array.data(), y.inc, p...);
    };
    if constexpr (to_third) expect_same(with(w.array.data(), w.inc), expected.array, w.array);
    else expect_same(with(), expected.array, y.array);
}
constexpr auto axpby = combination<false>, waxpby = combination<true>;

// ---- All of them

constexpr bool chosen = true, fixed = false;
// The first letter of each type's name becomes a letter of the table. The family's name must be
// that of a test function above, as it is stored as the check.
#define MEMBER(op, name, order, prec, y, a, x) \
    {#name, #y[0], #a[0], #x[0], prec, (Function)zqr_xblas_r7v_BLAS_##name, (Function)zqr_xblas_r7v_blas_##name, op},
const Member members[] = {ZQR_XBLAS_FAMILIES(MEMBER)};

TEST(Xblas, EveryMemberComputesWhatIsDefined)
{
    // More rounds can be asked for through the environment. Text that atoi reads as 0 runs none,
    // and the test then passes without a call.
    const char* repeats = getenv("REPEATS");
    // The seed is fixed, so a failure comes back on the next run. One generator serves all
    // members, so adding or moving one changes the values for those after it.
    Random random(1);
    for (int i = repeats ? atoi(repeats) : 12; i--;)
        for (const Member& m : members) m.check(m, random);
}

} // namespace
