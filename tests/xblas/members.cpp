// Every routine against its definition, bit by bit, with random shapes and values.
#include "oracle.h"
#include "xblas/divide.h"
#include <gtest/gtest.h>

using namespace oracle;

namespace {

using Function = void (*)();
struct Member {
    const char* name;
    char result, a, x;
    bool chosen;  // takes the precision
    Function by_value, by_address;
    void (*check)(const Member&, Random&);
};

// Few magnitudes, so that sums cancel and show their last bits.
struct Numbers {
    Random& random;
    double pool[3];
    explicit Numbers(Random& r) : random(r)
    {
        for (double& p : pool) p = std::ldexp(1 + r() * 0x1p-32 + r() * 0x1p-54, below(r, 5) ? 0 : below(r, 60) - 30);
    }
    double one() { return below(random, 9) ? pool[below(random, 3)] * (below(random, 2) ? 1 : -1) : below(random, 2) ? 0.0 : -0.0; }
    Number operator()() { return {one(), one()}; }
};

// alpha or beta.
struct Factor {
    Array value;
    Number number;
    Factor(char type, Numbers& numbers) : value(type, 1)
    {
        const double special[] = {0, -0.0, 1, 1, NAN, INFINITY};
        const int which = below(numbers.random, 40);
        value.set(0, which < 24 ? Number{special[which / 6], below(numbers.random, 6) ? 0.0 : -0.0}
                                : which < 26 ? Number{special[which - 20], 0} : numbers());
        number = value[0];
    }
};

template <class S, class P> auto passed(const P& p)
{
    if constexpr (!std::is_same_v<P, Factor>) return p;
    else if constexpr (std::is_pointer_v<S>) return (S)const_cast<Factor&>(p).value.data();
    else return S(p.number.re);
}
template <class P> const void* address(const P& p)
{
    if constexpr (std::is_same_v<P, Factor>) return const_cast<Factor&>(p).value.data();
    else if constexpr (std::is_pointer_v<P>) return p;
    else return &p;
}
template <class S, class... P> void call_by_value(const Member& m, int prec, const P&... p)
{
    if (m.chosen) ((void (*)(decltype(passed<S>(p))..., int))m.by_value)(passed<S>(p)..., prec);
    else ((void (*)(decltype(passed<S>(p))...))m.by_value)(passed<S>(p)...);
}
// Calls by value, or by address where that is possible. Families without an order have order 0.
template <class... P> void call(const Member& m, Random& random, int order, int prec, const P&... p)
{
    if ((!order || order == blas_colmajor) && below(random, 2)) {
        if (m.chosen) ((void (*)(decltype(address(p))..., const int*))m.by_address)(address(p)..., &prec);
        else ((void (*)(decltype(address(p))...))m.by_address)(address(p)...);
        return;
    }
    const auto with_order = [&](const auto&... all) {
        if (m.result == 's') call_by_value<float>(m, prec, all...);
        else if (m.result == 'd') call_by_value<double>(m, prec, all...);
        else call_by_value<const void*>(m, prec, all...);
    };
    if (order) with_order(order, p...);
    else with_order(p...);
}

void expect_same(const Member& m, const Array& expected, const Array& found, const std::string& call)
{
    for (int i = -Array::guard; i < expected.size() + Array::guard; i++) {
        const Number e = expected[i], f = found[i];
        if (same(e.re, f.re) && same(e.im, f.im)) continue;
        ADD_FAILURE() << m.name << ' ' << call << ": element " << i << " is (" << std::hexfloat << f.re << ", " << f.im
                      << ") and not (" << e.re << ", " << e.im << ')';
        return;
    }
}
std::string text(std::initializer_list<std::pair<const char*, double>> values)
{
    std::ostringstream out;
    for (auto [name, value] : values) out << name << ' ' << value << "  ";
    return out.str();
}

int step(Random& r) { return (1 + below(r, 2)) * (below(r, 2) ? 1 : -1); }
int precision(Random& r) { return blas_prec_single + below(r, 4); }
// Now and then more rows than are summed side by side.
int size(Random& r) { return below(r, 24) ? 1 + below(r, 6) : 60 + below(r, 12); }

Vector vector(char type, int n, int inc, Numbers& numbers)
{
    Vector v(type, n, inc);
    for (int i = 0; i < n; i++) v.set(i, numbers());
    return v;
}

bool is_complex(char type) { return type == 'c' || type == 'z'; }

// ---- One row: its terms in their order, then what becomes of y

struct Row {
    const Arithmetic& with;
    Sum sum;
    Row(const Arithmetic& with, char a, char x) : with(with), sum{{}, {}, is_complex(a) || is_complex(x)} {}
    void add(Sum term) { sum = with.add(sum, term); }
    void add(Number a, Number x) { add(with.product(a, x)); }
};

struct Finish {
    Arithmetic with;
    Number alpha, beta;
    Sum scaled(Sum s) const { return with.product(s, alpha); }
    Sum old(Number y) const { return with.product(y, beta); }

    Sum gemv(Sum s, Number y) const
    {
        if (alpha == 0) return beta == 0 ? Sum{} : old(y);
        if (beta == 0) return alpha == 1 ? s : scaled(s);
        return with.add(scaled(s), old(y));
    }
    Sum gemv2(Sum s, Sum t, Number y) const
    {
        if (alpha == 0) return beta == 0 ? Sum{} : old(y);
        const Sum both = alpha == 1 ? with.add(s, t) : with.add(scaled(s), scaled(t));
        return beta == 0 ? both : with.add(both, old(y));
    }
    Sum symv(Sum s, Number y) const
    {
        if (alpha == 0) return old(y);
        if (alpha == 1) return beta == 0 ? s : with.add(old(y), s);
        return with.add(old(y), scaled(s));
    }
    Sum spmv(Sum s, Number y) const
    {
        if (alpha == 0) return old(y);
        const Sum t = alpha == 1 ? s : scaled(s);
        return beta == 0 ? t : with.add(old(y), t);
    }
    bool nothing() const { return alpha == 0 && beta == 1; }
};

// ---- The families

// A general matrix, stored in full or as a band.
struct General {
    int order, trans, m, n, kl, ku, ld, rows, columns;
    bool band;
    Array a;

    General(char type, Random& r, Numbers& numbers, bool band, bool may_transpose = true)
        : order(blas_rowmajor + below(r, 2)), trans(may_transpose ? blas_no_trans + below(r, 3) : blas_no_trans), m(size(r)), n(size(r)),
          kl(band ? below(r, m) : m - 1), ku(band ? below(r, n) : n - 1),
          ld(below(r, 3) + (band ? kl + ku + 1 : order == blas_rowmajor ? n : m)), rows(trans == blas_no_trans ? m : n),
          columns(trans == blas_no_trans ? n : m), band(band), a(type, ld * (order == blas_rowmajor ? m : n))
    {
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++)
                if (inside(i, j)) a.set(at(i, j), numbers());
    }
    bool inside(int i, int j) const { return i - j <= kl && j - i <= ku; }
    int at(int i, int j) const
    {
        if (!band) return order == blas_rowmajor ? i * ld + j : i + j * ld;
        return order == blas_rowmajor ? i * ld + kl + j - i : ku + i - j + j * ld;
    }
    Sum row(const Arithmetic& with, int i, const Vector& x) const
    {
        Row row(with, a.type, x.array.type);
        for (int j = 0; j < columns; j++) {
            const int r = trans == blas_no_trans ? i : j, c = trans == blas_no_trans ? j : i;
            if (inside(r, c)) row.add(trans == blas_conj_trans ? conj(a[at(r, c)]) : a[at(r, c)], x[j]);
        }
        return row.sum;
    }
    std::string text(const Finish& f, int prec) const
    {
        return ::text({{"order", order}, {"trans", trans}, {"m", m}, {"n", n}, {"kl", kl}, {"ku", ku}, {"prec", prec},
                       {"alpha", f.alpha.re}, {"beta", f.beta.re}});
    }
};

template <bool band, int parts> void general(const Member& m, Random& r)
{
    Numbers numbers(r);
    General g(m.a, r, numbers, band);
    const int prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    Vector x = vector(m.x, g.columns, step(r), numbers), tail = vector(m.x, g.columns, x.inc, numbers);
    Vector y = vector(m.result, g.rows, step(r), numbers), expected = y;
    for (int i = 0; i < g.rows && !(band && f.nothing()); i++) {
        const Sum s = g.row(f.with, i, x), t = g.row(f.with, i, tail);
        const Sum both = parts == 1 ? f.scaled(s) : f.with.add(f.scaled(s), f.scaled(t));
        expected.set(i, band ? f.with.add(both, f.old(y[i])) : parts == 1 ? f.gemv(s, y[i]) : f.gemv2(s, t, y[i]));
    }
    void *a = g.a.data(), *head = x.array.data(), *rest = tail.array.data(), *to = y.array.data();
    if constexpr (band && parts == 1) call(m, r, g.order, prec, g.trans, g.m, g.n, g.kl, g.ku, alpha, a, g.ld, head, x.inc, beta, to, y.inc);
    if constexpr (band && parts == 2) call(m, r, g.order, prec, g.trans, g.m, g.n, g.kl, g.ku, alpha, a, g.ld, head, rest, x.inc, beta, to, y.inc);
    if constexpr (!band && parts == 1) call(m, r, g.order, prec, g.trans, g.m, g.n, alpha, a, g.ld, head, x.inc, beta, to, y.inc);
    if constexpr (!band && parts == 2) call(m, r, g.order, prec, g.trans, g.m, g.n, alpha, a, g.ld, head, rest, x.inc, beta, to, y.inc);
    expect_same(m, expected.array, y.array, g.text(f, prec));
}
constexpr auto gemv = general<false, 1>, gemv2 = general<false, 2>, gbmv = general<true, 1>, gbmv2 = general<true, 2>;

void ge_sum_mv(const Member& m, Random& r)
{
    Numbers numbers(r);
    General a(m.a, r, numbers, false, false), b = a;
    for (int i = 0; i < b.m; i++)
        for (int j = 0; j < b.n; j++) b.a.set(b.at(i, j), numbers());
    const int prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    Vector x = vector(m.x, a.n, step(r), numbers), y = vector(m.result, a.m, step(r), numbers), expected = y;
    for (int i = 0; i < a.m; i++) {
        const auto term = [&](const General& g, Number by) {
            const Sum s = g.row(f.with, i, x);
            return by == 1 ? s : f.with.product(s, by);
        };
        expected.set(i, f.alpha == 0 ? f.beta == 0 ? Sum{} : term(b, f.beta)
                        : f.beta == 0 ? term(a, f.alpha) : f.with.add(term(a, f.alpha), term(b, f.beta)));
    }
    call(m, r, a.order, prec, a.m, a.n, alpha, a.a.data(), a.ld, x.array.data(), x.inc, beta, b.a.data(), b.ld, y.array.data(), y.inc);
    expect_same(m, expected.array, y.array, a.text(f, prec));
}

// One triangle of a matrix in full, packed or band storage.
enum Storage { full, packed, band };
struct Triangle {
    Storage storage;
    int order, uplo, n, k, ld;
    Array a;

    Triangle(char type, Random& r, Numbers& numbers, Storage storage, int n)
        : storage(storage), order(blas_rowmajor + below(r, 2)), uplo(blas_upper + below(r, 2)), n(n),
          k(storage == band ? below(r, n) : n - 1), ld(below(r, 3) + (storage == band ? k + 1 : n)),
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
        if (storage == band) return line * ld + (longer ? k : 0) + other - line;
        return longer ? line * (line + 1) / 2 + other : line * (2 * n - line + 1) / 2 + other - line;
    }
    // An element of the whole symmetric or Hermitian matrix.
    Number operator()(int i, int j, bool hermitian = false) const
    {
        if (stored(i, j)) return a[at(i, j)];
        return hermitian ? conj(a[at(j, i)]) : a[at(j, i)];
    }
    std::string text(std::initializer_list<std::pair<const char*, double>> more) const
    {
        return ::text({{"order", order}, {"uplo", uplo}, {"n", n}, {"k", k}}) + ::text(more);
    }
};

template <Storage storage, bool hermitian, int parts> void symmetric(const Member& m, Random& r)
{
    Numbers numbers(r);
    Triangle t(m.a, r, numbers, storage, size(r));
    const int prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    Vector x = vector(m.x, t.n, step(r), numbers), tail = vector(m.x, t.n, x.inc, numbers);
    Vector y = vector(m.result, t.n, step(r), numbers), expected = y;
    const auto row = [&](int i, const Vector& x) {
        Row row(f.with, m.a, m.x);
        for (int j = std::max(0, i - t.k); j < std::min(t.n, i + t.k + 1); j++) {
            if (!hermitian || i != j) row.add(t(i, j, hermitian), x[j]);
            else {
                Sum term = f.with.product(Number{t(i, i).re}, x[i]);
                // Only these products of the diagonal are rounded.
                if (storage == full && m.a == 'z' && m.x == 'c') term.re.tail = term.im.tail = 0;
                row.add(term);
            }
        }
        return row.sum;
    };
    for (int i = 0; i < t.n && !f.nothing(); i++) {
        const Sum s = row(i, x);
        if (parts == 2) expected.set(i, f.with.add(f.scaled(f.with.add(s, row(i, tail))), f.old(y[i])));
        else expected.set(i, storage == full || (storage == band && hermitian) ? f.symv(s, y[i]) : f.spmv(s, y[i]));
    }
    void *a = t.a.data(), *head = x.array.data(), *to = y.array.data();
    if constexpr (parts == 2) call(m, r, t.order, prec, t.uplo, t.n, alpha, a, t.ld, head, tail.array.data(), x.inc, beta, to, y.inc);
    else if constexpr (storage == full) call(m, r, t.order, prec, t.uplo, t.n, alpha, a, t.ld, head, x.inc, beta, to, y.inc);
    else if constexpr (storage == packed) call(m, r, t.order, prec, t.uplo, t.n, alpha, a, head, x.inc, beta, to, y.inc);
    else call(m, r, t.order, prec, t.uplo, t.n, t.k, alpha, a, t.ld, head, x.inc, beta, to, y.inc);
    expect_same(m, expected.array, y.array, t.text({{"prec", prec}, {"alpha", f.alpha.re}, {"beta", f.beta.re}}));
}
constexpr auto symv = symmetric<full, false, 1>, symv2 = symmetric<full, false, 2>, spmv = symmetric<packed, false, 1>,
               sbmv = symmetric<band, false, 1>, hemv = symmetric<full, true, 1>, hemv2 = symmetric<full, true, 2>,
               hpmv = symmetric<packed, true, 1>, hbmv = symmetric<band, true, 1>;

// A matrix with a leading dimension.
struct Dense {
    int order, m, n, ld;
    Array a;
    Dense(char type, int order, int m, int n, Random& r, Numbers& numbers)
        : order(order), m(m), n(n), ld(below(r, 3) + (order == blas_rowmajor ? n : m)), a(type, ld * (order == blas_rowmajor ? m : n))
    {
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++) a.set(at(i, j), numbers());
    }
    int at(int i, int j) const { return order == blas_rowmajor ? i * ld + j : i + j * ld; }
    Number operator()(int i, int j) const { return a[at(i, j)]; }
};

void gemm(const Member& m, Random& r)
{
    Numbers numbers(r);
    const int order = blas_rowmajor + below(r, 2), prec = m.chosen ? precision(r) : blas_prec_single;
    const int ta = blas_no_trans + below(r, 3), tb = blas_no_trans + below(r, 3);
    const int rows = size(r), columns = 1 + below(r, 5), k = size(r);
    const bool plain_a = ta == blas_no_trans, plain_b = tb == blas_no_trans;
    Dense a(m.a, order, plain_a ? rows : k, plain_a ? k : rows, r, numbers);
    Dense b(m.x, order, plain_b ? k : columns, plain_b ? columns : k, r, numbers);
    Dense c(m.result, order, rows, columns, r, numbers), expected = c;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    for (int i = 0; i < rows && !f.nothing(); i++) {
        for (int j = 0; j < columns; j++) {
            Row row(f.with, m.a, m.x);
            for (int h = 0; h < k; h++) {
                const Number ah = plain_a ? a(i, h) : a(h, i), bh = plain_b ? b(h, j) : b(j, h);
                row.add(ta == blas_conj_trans ? conj(ah) : ah, tb == blas_conj_trans ? conj(bh) : bh);
            }
            expected.a.set(c.at(i, j), f.symv(row.sum, c(i, j)));
        }
    }
    call(m, r, order, prec, ta, tb, rows, columns, k, alpha, a.a.data(), a.ld, b.a.data(), b.ld, beta, c.a.data(), c.ld);
    expect_same(m, expected.a, c.a, text({{"order", order}, {"transa", ta}, {"transb", tb}, {"m", rows}, {"n", columns}, {"k", k},
                                          {"prec", prec}, {"alpha", f.alpha.re}, {"beta", f.beta.re}}));
}

template <bool hermitian> void symmetric_product(const Member& m, Random& r)
{
    Numbers numbers(r);
    const bool left = below(r, 2);
    const int p = size(r), q = 1 + below(r, 5), rows = left ? p : q, columns = left ? q : p;
    const int prec = m.chosen ? precision(r) : blas_prec_single, side = left ? blas_left_side : blas_right_side;
    Triangle a(m.a, r, numbers, full, p);
    Dense b(m.x, a.order, rows, columns, r, numbers), c(m.result, a.order, rows, columns, r, numbers), expected = c;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    // On the diagonal a Hermitian element is taken with its imaginary part, as the elements behind it are.
    const bool mirrored = left == (a.uplo == blas_lower);
    for (int i = 0; i < rows && !f.nothing(); i++) {
        for (int j = 0; j < columns; j++) {
            Row row(f.with, m.a, m.x);
            for (int k = 0; k < p; k++) {
                const int r = left ? i : k, s = left ? k : j;
                row.add(hermitian && r == s && mirrored ? conj(a(r, r)) : a(r, s, hermitian), left ? b(k, j) : b(i, k));
            }
            expected.a.set(c.at(i, j), f.symv(row.sum, c(i, j)));
        }
    }
    call(m, r, a.order, prec, side, a.uplo, rows, columns, alpha, a.a.data(), a.ld, b.a.data(), b.ld, beta, c.a.data(), c.ld);
    expect_same(m, expected.a, c.a, a.text({{"side", side}, {"m", rows}, {"n", columns}, {"prec", prec}, {"alpha", f.alpha.re}, {"beta", f.beta.re}}));
}
constexpr auto symm = symmetric_product<false>, hemm = symmetric_product<true>;

template <bool is_packed> void triangular_product(const Member& m, Random& r)
{
    Numbers numbers(r);
    Triangle t(m.a, r, numbers, is_packed ? packed : full, size(r));
    const int trans = blas_no_trans + below(r, 3), diag = blas_non_unit_diag + below(r, 2), n = t.n;
    const int prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, {}};
    const bool plain = trans == blas_no_trans, is_upper = plain == (t.uplo == blas_upper);
    const bool by_rows = plain == (t.order == blas_rowmajor);
    Vector x = vector(m.result, n, step(r), numbers), expected = x;
    for (int i = 0; i < n; i++) {
        Row row(f.with, m.a, m.result);
        const auto add = [&](int j) {
            const Number e = i == j && diag == blas_unit_diag ? Number{1, 0, is_complex(m.a)} : plain ? t(i, j) : t(j, i);
            row.add(trans == blas_conj_trans ? conj(e) : e, x[j]);
        };
        // Packed rows begin with the diagonal; all others end there.
        if (is_packed && by_rows) for (int j = i; is_upper ? j < n : j >= 0; is_upper ? j++ : j--) add(j);
        else for (int j = is_upper ? n - 1 : 0; is_upper ? j >= i : j <= i; is_upper ? j-- : j++) add(j);
        expected.set(i, is_packed ? f.scaled(row.sum) : f.alpha == 0 ? Sum{} : f.alpha == 1 ? row.sum : f.scaled(row.sum));
    }
    void *a = t.a.data(), *to = x.array.data();
    if constexpr (is_packed) call(m, r, t.order, prec, t.uplo, trans, diag, n, alpha, a, to, x.inc);
    else call(m, r, t.order, prec, t.uplo, trans, diag, n, alpha, a, t.ld, to, x.inc);
    expect_same(m, expected.array, x.array, t.text({{"trans", trans}, {"diag", diag}, {"prec", prec}, {"alpha", f.alpha.re}}));
}
constexpr auto trmv = triangular_product<false>, tpmv = triangular_product<true>;

// The quotients have tests of their own, so the library's serve here.
Sum quotient(const Arithmetic& with, Sum v, Number d, char type)
{
    using namespace zqr;
    using xblas::DoubleDouble;
    const auto pair = [](Part p) { return DoubleDouble{p.head, p.tail}; };
    const auto part = [](auto p) { if constexpr (sizeof p == 16) return Part{p.head, p.tail}; else return Part{p, 0}; };
    const auto divide = [&](auto re, auto im) -> Sum {
        const auto done = [&](auto q) { return Sum{part(q.re), part(q.im), v.complex}; };
        const Cx n(re, im);
        switch (type) {
        case 's': return done(xblas::quotient(n, float(d.re)));
        case 'd': if constexpr (sizeof re == 4) break; else return done(xblas::quotient(n, d.re));
        case 'c': return done(xblas::quotient(n, Cx<float>(d.re, d.im)));
        }
        if constexpr (sizeof re == 4) return {};
        else return done(xblas::quotient(n, Cx<double>(d.re, d.im)));
    };
    if (with.type == 's') return divide(float(v.re.head), float(v.im.head));
    if (with.type == 'd') return divide(v.re.head, v.im.head);
    return divide(pair(v.re), pair(v.im));
}

template <bool is_band> void triangular_solve(const Member& m, Random& r)
{
    Numbers numbers(r);
    Triangle t(m.a, r, numbers, is_band ? band : full, size(r));
    const int n = t.n, diag = blas_non_unit_diag + below(r, 2), prec = m.chosen ? precision(r) : blas_prec_single;
    const int trans = is_band && !below(r, 4) ? blas_conj : blas_no_trans + below(r, 3);
    const Factor alpha(m.result, numbers);
    const Finish f{{m.result, is_band && !t.k ? blas_prec_single : prec}, alpha.number, {}};
    const bool plain = trans == blas_no_trans || trans == blas_conj, is_upper = plain == (t.uplo == blas_upper);
    const bool conjugated = trans == blas_conj_trans || trans == blas_conj;
    Vector x = vector(m.result, n, step(r), numbers), expected = x;
    std::vector<Sum> y(n);
    const bool nothing = is_band && !t.k && f.alpha == 1 && diag == blas_unit_diag;
    for (int row = 0; row < n && !nothing; row++) {
        const int i = is_upper ? n - 1 - row : row;
        const auto element = [&](int j) { const Number e = plain ? t(i, j) : t(j, i); return conjugated ? conj(e) : e; };
        const Number xi = x[i];
        Sum v = is_band ? f.with.product(xi, f.alpha) : f.scaled({{xi.re, 0}, {xi.im, 0}, xi.complex});
        for (int done = std::max(0, row - t.k); done < row; done++) {
            const int j = is_upper ? n - 1 - done : done;
            const Number e = element(j);
            v = f.with.add(v, f.with.minus(e.complex ? f.with.product(y[j], e) : Sum{f.with.product(y[j].re, e.re), f.with.product(y[j].im, e.re), v.complex}));
        }
        if (diag == blas_non_unit_diag) v = quotient(f.with, v, element(i), m.a);
        y[i] = v;
        expected.set(i, f.alpha == 0 ? Sum{} : v);
    }
    void *a = t.a.data(), *to = x.array.data();
    if constexpr (is_band) call(m, r, t.order, prec, t.uplo, trans, diag, n, t.k, alpha, a, t.ld, to, x.inc);
    else call(m, r, t.order, prec, t.uplo, trans, diag, n, alpha, a, t.ld, to, x.inc);
    expect_same(m, expected.array, x.array, t.text({{"trans", trans}, {"diag", diag}, {"prec", prec}, {"alpha", f.alpha.re}}));
}
constexpr auto trsv = triangular_solve<false>, tbsv = triangular_solve<true>;

// ---- Vectors

void dot(const Member& m, Random& r)
{
    Numbers numbers(r);
    const int n = below(r, 9), conj_x = blas_conj + below(r, 2), prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    Vector x = vector(m.a, n, step(r), numbers), y = vector(m.x, n, step(r), numbers), result = vector(m.result, 1, 1, numbers), expected = result;
    Row row(f.with, m.a, m.x);
    for (int i = 0; i < n; i++) row.add(conj_x == blas_conj ? conj(x[i]) : x[i], y[i]);
    if (!(f.beta == 1 && (!n || f.alpha == 0))) expected.set(0, f.with.add(f.scaled(row.sum), f.old(result[0])));
    call(m, r, 0, prec, conj_x, n, alpha, x.array.data(), x.inc, beta, y.array.data(), y.inc, result.array.data());
    expect_same(m, expected.array, result.array, text({{"conj", conj_x}, {"n", n}, {"prec", prec}, {"alpha", f.alpha.re}, {"beta", f.beta.re}}));
}

void sum(const Member& m, Random& r)
{
    Numbers numbers(r);
    const int n = below(r, 9), prec = precision(r);
    const Arithmetic with('d', prec);
    Vector x = vector(m.a, n, step(r), numbers), result = vector(m.result, 1, 1, numbers), expected = result;
    Row row(with, m.a, m.a);
    for (int i = 0; i < n; i++) row.add({{x[i].re, 0}, {x[i].im, 0}, x[i].complex});
    expected.set(0, row.sum);
    call(m, r, 0, prec, n, x.array.data(), x.inc, result.array.data());
    expect_same(m, expected.array, result.array, text({{"n", n}, {"prec", prec}}));
}

template <bool third> void combination(const Member& m, Random& r)
{
    Numbers numbers(r);
    const int n = below(r, 9), prec = m.chosen ? precision(r) : blas_prec_single;
    const Factor alpha(m.result, numbers), beta(m.result, numbers);
    const Finish f{{m.result, prec}, alpha.number, beta.number};
    Vector x = vector(m.a, n, step(r), numbers), y = vector(third ? m.x : m.result, n, step(r), numbers);
    Vector w = vector(m.result, n, step(r), numbers), expected = third ? w : y;
    for (int i = 0; i < n && (third || !f.nothing()); i++) expected.set(i, f.with.add(f.old(y[i]), f.with.product(f.alpha, x[i])));
    void *from_x = x.array.data(), *from_y = y.array.data();
    if constexpr (third) call(m, r, 0, prec, n, alpha, from_x, x.inc, beta, from_y, y.inc, w.array.data(), w.inc);
    else call(m, r, 0, prec, n, alpha, from_x, x.inc, beta, from_y, y.inc);
    expect_same(m, expected.array, third ? w.array : y.array, text({{"n", n}, {"prec", prec}, {"alpha", f.alpha.re}, {"beta", f.beta.re}}));
}
constexpr auto axpby = combination<false>, waxpby = combination<true>;

constexpr bool chosen = true, fixed = false;
#define MEMBER(op, name, order, prec, y, a, x) \
    {#name, #y[0], #a[0], #x[0], prec, (Function)zqr_xblas_r7v_BLAS_##name, (Function)zqr_xblas_r7v_blas_##name, op},
const Member members[] = {ZQR_XBLAS_FAMILIES(MEMBER)};

TEST(Xblas, EveryMemberComputesWhatIsDefined)
{
    const char* repeats = getenv("REPEATS");
    Random random(1);
    for (int i = repeats ? atoi(repeats) : 12; i--;)
        for (const Member& m : members) m.check(m, random);
}

} // namespace
