// The last bits: sums of one row, carried out in the order that callers have always got.
#include "dense.h"
#include "tests/numbers.h"

namespace zqr::spblas {
namespace {

// ---- The orders, term by term. Float and mostly complex double know one only.

template <class T> using Sum = T (*)(T start, const std::vector<T>& terms);

template <class T> T running(T s, const std::vector<T>& t)
{
    for (T x : t) s += x;
    return s;
}

// Even and odd terms from `from` on, as far as there are two
template <class T> T two_sums(T s, const std::vector<T>& t, size_t from, size_t to)
{
    T odd(0);
    // The odd terms have a sum of their own that joins s at the end. A last term without a partner
    // is left to the caller: from 0 to 5 only t[0] to t[3] are added.
    for (; from + 2 <= to; from += 2) s += t[from], odd += t[from + 1];
    return s + odd;
}

template <class T> T pairs(T s, const std::vector<T>& t)
{
    // Eight bytes mean double or complex float; the other two types run from left to right. Five
    // terms give ((s + t0 + t2) + (t1 + t3)) + t4.
    if (sizeof(T) != 8) return running(s, t);
    s = two_sums(s, t, 0, t.size());
    return t.size() % 2 ? s + t.back() : s;
}

// From eight terms on, double replaces s by the folded sums instead of adding to it. The start
// must therefore be zero, as every caller here passes.
template <class T> T eights(T s, const std::vector<T>& t)
{
    const size_t whole = t.size() / 8 * 8;
    if (sizeof(T) != 8) return running(s, t);
    // Complex float keeps two sums over the whole eights, then starts two new ones for the rest.
    // Of 15 terms it takes t0 to t7, then t8 to t13, then t14 alone.
    if (is_complex<T>) {
        if (whole) s = two_sums(s, t, 0, whole);
        if (t.size() >= whole + 2) s = two_sums(s, t, whole, t.size());
        return t.size() % 2 ? s + t.back() : s;
    }
    T p[8] = {};
    for (size_t k = 0; k < whole; k++) p[k % 8] += t[k];
    if (whole) s = ((p[0] + p[2]) + (p[4] + p[6])) + ((p[1] + p[3]) + (p[5] + p[7]));
    for (size_t k = whole; k < t.size(); k++) s += t[k];
    return s;
}

template <class T> T whole_eights(T s, const std::vector<T>& t)
{
    if (sizeof(T) != 8) return running(s, t);
    const size_t whole = t.size() / 8 * 8;
    // Unlike eights for complex float, this adds what follows the last whole eight one by one. The
    // two orders part once four or more terms are left over, as with 7 or 63.
    if (whole) s = two_sums(s, t, 0, whole);
    for (size_t k = whole; k < t.size(); k++) s += t[k];
    return s;
}

template <class T> T blocks(T s, const std::vector<T>& t)
{
    const size_t whole = t.size() / 64 * 64;
    // Below 64 terms, and for float at any length, this is a running sum. From 64 on the others
    // drop the start, so it must be zero, as in GeneralRows.
    if (sizeof(T) == 4 || !whole) return running(s, t);
    std::vector<T> p(64, T(0));
    for (size_t k = 0; k < whole; k++) p[k % 64] += t[k];
    T even = p[0], odd = p[1];
    for (int k = 2; k < 64; k += 2) even += p[k], odd += p[k + 1];
    // Complex double joins the 64 partial sums in order, the eight-byte types as evens plus odds.
    // Of 130 terms each partial sum holds two, and the last two terms follow singly.
    s = sizeof(T) == 16 ? running(T(0), p) : even + odd;
    for (size_t k = whole; k < t.size(); k++) s += t[k];
    return s;
}

// Pairs are summed before y joins them, and it takes the odd one out first.
template <class T> T onto(T y, const std::vector<T>& t)
{
    if (sizeof(T) != 8) return running(y, t);
    const T both = two_sums(T(0), t, 0, t.size());
    // Three terms give (t0 + t1) + (y + t2); adding y to the pairs first could round differently.
    return both + (t.size() % 2 ? y + t.back() : y);
}

// ---- The last of n + 1 rows, with n entries before the diagonal, or the first one with n entries after it

template <class T> struct OneRow {
    int n, m = n + 1, base;
    std::vector<T> values = numbers<T>(n), x = numbers<T>(m), y = numbers<T>(m);
    std::vector<int> columns = std::vector<int>(n), starts = std::vector<int>(m), ends = std::vector<int>(m);
    T alpha = number<T>(), beta = number<T>();

    OneRow(int n, int base, bool first) : n(n), base(base)
    {
        // base shifts the column numbers only; starts and ends count from 0 for both bases. With
        // first, row 0 runs from 0 to n and the later rows from n to n. Without it, all rows but
        // the last run from 0 to 0.
        for (int k = 0; k < n; k++) columns[k] = k + base + first;
        std::fill(ends.begin(), ends.end(), first ? n : 0);
        std::fill(starts.begin() + 1, starts.end(), first ? n : 0);
        ends[n] = n;
    }
    std::vector<T> terms(const std::vector<T>& x, int first = 0) const
    {
        std::vector<T> t(n);
        for (int k = 0; k < n; k++) t[k] = values[k] * x[k + first];
        return t;
    }
    // Alpha times the value is rounded before x comes in, so the sum of these can differ in its
    // last bits from alpha times the sum of terms().
    std::vector<T> scaled_terms() const
    {
        std::vector<T> t(n);
        for (int k = 0; k < n; k++) t[k] = alpha * values[k] * x[k];
        return t;
    }
};

// Lengths on both sides of 8 and 64, where the orders change; 130 makes two blocks of 64 and two
// terms over.
const int lengths[] = {1, 2, 3, 7, 8, 9, 10, 11, 17, 63, 64, 65, 130};

template <class T>
using Product = void (*)(const int*, const int*, const int*, const int*, const T*, const T*, const int*, const int*,
                         const int*, const T*, T*, const T*);

// expected(problem) is the last number of y.
template <class T, class F> void vectors(void (*kernel)(), int base, F expected)
{
    for (int n : lengths) {
        OneRow<T> p(n, base, false);
        // Must be computed before the call, because the kernel overwrites the y that beta
        // multiplies.
        const T wanted = expected(p);
        ((Product<T>)kernel)(&p.m, &p.m, &p.m, &p.m, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(),
                             p.ends.data(), p.x.data(), p.y.data(), &p.beta);
        EXPECT_TRUE(p.y[n] == wanted) << n << " entries, base " << base << ", " << sizeof(T) << " bytes";
    }
}

#define KERNEL_OF(type, name) (void (*)())zqr_spblas_r7v_##type##name

#define EACH_TYPE(X) X(s, float) X(d, double) X(c, Cx<float>) X(z, Cx<double>)

TEST(Orders, GeneralRows)
{
// The sum starts from zero and is scaled once, before beta times the old y is added. Base 0 adds
// in blocks of 64, base 1 in pairs.
#define ROWS(l, T)                                                                                                     \
    vectors<T>(KERNEL_OF(l, csr0ng__c__mvout_par), 0,                                                                  \
               [](auto& p) { return p.alpha * blocks(T(0), p.terms(p.x)) + p.beta * p.y[p.n]; });                      \
    vectors<T>(KERNEL_OF(l, csr1ng__f__mvout_par), 1,                                                                  \
               [](auto& p) { return p.alpha * pairs(T(0), p.terms(p.x)) + p.beta * p.y[p.n]; });
    EACH_TYPE(ROWS)
}

TEST(Orders, TrianglesAndSymmetricRows)
{
// The unit diagonal, which is x[n] itself, starts the sum in the first two kernels but comes after
// beta y in the third; the fourth has none. Mirror images of the entries go to earlier rows, so
// y[n] gets only the terms of its own row.
#define TRIANGLES(l, T)                                                                                                \
    vectors<T>(KERNEL_OF(l, csr0ntluc__mvout_par), 0,                                                                  \
               [](auto& p) { return p.alpha * running(p.x[p.n], p.terms(p.x)) + p.beta * p.y[p.n]; });                 \
    vectors<T>(KERNEL_OF(l, csr1nsluf__mvout_par), 1,                                                                  \
               [](auto& p) { return p.alpha * running(p.x[p.n], p.terms(p.x)) + p.beta * p.y[p.n]; });                 \
    vectors<T>(KERNEL_OF(l, csr0nsluc__mvout_par), 0, [](auto& p) {                                                    \
        return p.alpha * eights(T(0), p.terms(p.x)) + p.beta * p.y[p.n] + p.alpha * p.x[p.n];                          \
    });                                                                                                                \
    vectors<T>(KERNEL_OF(l, csr1nal_f__mvout_par), 1,                                                                  \
               [](auto& p) { return p.alpha * eights(T(0), p.terms(p.x)) + p.beta * p.y[p.n]; });
    EACH_TYPE(TRIANGLES)
}

// One column of a matrix, stored either way
template <class T, class F> void matrices(void (*kernel)(), int base, F expected)
{
    using Call = void (*)(const int*, const int*, const int*, const int*, const int*, const T*, const T*, const int*,
                          const int*, const int*, const T*, const int*, T*, const int*, const T*);
    for (int n : lengths) {
        OneRow<T> p(n, base, false);
        const T wanted = expected(p);
        const int one = 1, first = 1;
        ((Call)kernel)(&first, &one, &p.m, &one, &p.m, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(),
                       p.ends.data(), p.x.data(), &one, p.y.data(), &one, &p.beta);
        EXPECT_TRUE(p.y[n] == wanted) << n << " entries, base " << base << ", " << sizeof(T) << " bytes";
    }
}

TEST(Orders, ColumnsOfMatrices)
{
// Triangles add scaled terms onto beta y, and the unit diagonal last. The other kernels scale a
// finished sum: x[n] joins it after the terms in the first symmetric kernel and starts it in the
// second.
#define MATRICES(l, T)                                                                                                 \
    for (auto kernel : {KERNEL_OF(l, csr1ntluc__mmout_par), KERNEL_OF(l, csr1ntluf__mmout_par)})                       \
        matrices<T>(kernel, 1, [](auto& p) {                                                                           \
            return onto(p.beta * p.y[p.n], p.scaled_terms()) + p.alpha * p.x[p.n];                                     \
        });                                                                                                            \
    matrices<T>(KERNEL_OF(l, csr1ng__f__mmout_par), 1,                                                                 \
                [](auto& p) { return p.alpha * pairs(T(0), p.terms(p.x)) + p.beta * p.y[p.n]; });                      \
    matrices<T>(KERNEL_OF(l, csr0nsluc__mmout_par), 0, [](auto& p) {                                                   \
        return p.alpha * (running(T(0), p.terms(p.x)) + p.x[p.n]) + p.beta * p.y[p.n];                                 \
    });                                                                                                                \
    matrices<T>(KERNEL_OF(l, csr0nsluf__mmout_par), 0,                                                                 \
                [](auto& p) { return p.alpha * running(p.x[p.n], p.terms(p.x)) + p.beta * p.y[p.n]; });
    EACH_TYPE(MATRICES)
}

TEST(Orders, Solves)
{
    const auto solve = []<class T>(void (*vector)(), void (*matrix)(), int base, Sum<T> in_vector, Sum<T> in_matrix) {
        for (int n : lengths) {
            OneRow<T> p(n, base, true);
            // Rows 1 to n have no entries and a unit diagonal, so their unknowns equal y as given,
            // and row 0 only subtracts one sum from y[0]. Alpha does not enter.
            const T in_y = p.y[0] - in_vector(T(0), p.terms(p.y, 1)), in_c = p.y[0] - in_matrix(T(0), p.terms(p.y, 1));
            auto y = p.y, c = p.y;
            const int one = 1, none = 0;
            ((void (*)(const int*, const T*, const T*, const int*, const int*, const int*, T*))vector)(
                &p.m, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), p.ends.data(), y.data());
            ((void (*)(const int*, const int*, const int*, const int*, const T*, const T*, const int*, const int*,
                       const int*, T*, const int*, const int*))matrix)(
                &one, &one, &p.m, &one, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), p.ends.data(),
                c.data(), &one, &none);
            EXPECT_TRUE(y[0] == in_y && c[0] == in_c)
                << n << " entries, base " << base << ", " << sizeof(T) << " bytes";
        }
    };
// T has to be named: eights and its like are templates, and only with T known does Sum<T> pick the
// instance.
#define SOLVE(l, name, T, ...) \
    solve.template operator()<T>(KERNEL_OF(l, name##__svout_seq), KERNEL_OF(l, name##__smout_par), __VA_ARGS__);
#define SOLVES(l, T) SOLVE(l, csr1ntuuf, T, 1, eights, eights)
    // With base 1 both solves add in the same order. With base 0 the matrix solve departs from the
    // vector solve: running for double, whole_eights for complex float.
    EACH_TYPE(SOLVES)
    SOLVE(d, csr0ntuuc, double, 0, eights, running)
    SOLVE(c, csr0ntuuc, Cx<float>, 0, eights, whole_eights)
}

} // namespace
} // namespace zqr::spblas
