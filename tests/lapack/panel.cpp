// Each element against its formula, bit for bit; NaN stands wherever nothing may be read.
#include "../blas/level2/operands.h"
#include "zqr/service.h"

namespace {

#define PANELS(name)                      \
    DECLARE(zqr_lapack_ps_r7v_##name##mv_nb) \
    DECLARE(zqr_lapack_ps_r7v_##name##r2_nb) \
    DECLARE(zqr_lapack_ps_r7v_##name##r2k_nb)
PANELS(ssy) PANELS(dsy) PANELS(che) PANELS(zhe)

// The k columns of one triangle that take part.
struct Panel {
    bool upper;
    // k is already cut to n here, and ld can exceed n.
    int n, k, ld;

    // An upper panel is the last k columns of its triangle, a lower one the first k. With n = 5
    // and k = 3 that is columns 2 to 4 or 0 to 2.
    bool has(int i, int j) const { return upper ? i <= j && j < n && j >= n - k : i >= j && i < n && j < k; }
    template <class Step> void each(Step step) const
    {
        for (int j = 0; j < n; j++)
            for (int i = 0; i < n; i++)
                if (has(i, j)) step(i, j);
    }
    template <class T> std::vector<T> matrix() const
    {
        // Everything outside the panel stays NaN, including the columns that take no part and the
        // gap below row n, so a stray read spoils the result and a stray write breaks the
        // comparison.
        std::vector<T> a(ld * n, T(NAN));
        each([&](int i, int j) { a[i + j * ld] = number<T>(); });
        return a;
    }
};

template <class Step> void for_panels(Step step)
{
    for (bool upper : {false, true})
        for (int n : {1, 2, 3, 5, 8, 9, 14, 31})
            for (int k : {1, 3, 4, 6, n, n + 3}) {
                SCOPED_TRACE(testing::Message() << (upper ? "upper " : "lower ") << n << ' ' << k);
                // The panel gets k cut to n, while the step also receives the uncut k, up to n +
                // 3, to hand to the routine. The gap n % 3 makes ld equal to n for 3 and 9 and
                // larger for the other sizes. Any letter but u, here x, has to mean lower.
                step(Panel{upper, n, std::min(k, n), n + n % 3}, upper ? "u" : "x", k);
            }
}

// ---- Products

// Sums grow in as many lanes as a register has, the terms left over follow singly.
template <class T> T sum_in_lanes(const std::vector<T>& terms)
{
    constexpr size_t lanes = 16 / sizeof(T);
    // Rounded down to full registers: 7 floats give 4 terms in lanes and 3 that follow singly.
    const size_t whole = terms.size() / lanes * lanes;
    T lane[4] = {};
    for (size_t i = 0; i < whole; i++) lane[i % lanes] += terms[i];
    // The order of these additions decides the last bit, so four lanes are folded as 0 with 2 and
    // 1 with 3 before the two halves meet.
    T sum = lanes == 4 ? (lane[0] + lane[2]) + (lane[1] + lane[3]) : lanes == 2 ? lane[0] + lane[1] : lane[0];
    for (size_t i = whole; i < terms.size(); i++) sum += terms[i];
    return sum;
}

// Columns j .. j + width - 1, added to the rows outside their square in turn
template <class T>
void add_columns(const Panel& p, int j, int width, T alpha, const std::vector<T>& a, const std::vector<T>& x,
                 std::vector<T>& y)
{
    // The rows beside the square: above it for an upper panel, below it for a lower one.
    const int from = p.upper ? 0 : j + width, to = p.upper ? j : p.n;
    const auto add_square = [&] {
        for (int r = j; r < j + width; r++)
            for (int c = j; c < j + width; c++) {
                // Inside the square, an element of the other triangle is the conjugate of its
                // mirror image, since the stored array holds NaN there.
                const T t = alpha * x[c], e = p.has(r, c) ? a[r + c * p.ld] : conj(a[c + r * p.ld]);
                // A diagonal element counts as real. Its imaginary part is NaN in the input, so a
                // full complex product would carry that into y.
                if constexpr (is_complex<T>) y[r] += r == c ? T(e.re * t.re, e.re * t.im) : e * t;
                else y[r] += e * t;
            }
    };
    // The square and the mirrored sums both add to y[j] .. y[j + width - 1], so their order shows
    // in the rounding: the square goes first for a lower panel and last for an upper one.
    if (!p.upper) add_square();
    for (int i = from; i < to; i++)
        for (int c = 0; c < width; c++) {
            // Elements of 16 bytes, Cx<double>, take the columns from last to first: 3, 2, 1, 0
            // for a width of 4 at j = 0. The other types go upwards.
            const int column = j + (sizeof(T) == 16 ? width - 1 - c : c);
            y[i] += a[i + column * p.ld] * (alpha * x[column]);
        }
    // The same stored elements seen as rows: each column is conjugated, multiplied with x, and
    // summed before alpha is applied once.
    for (int c = j; c < j + width; c++) {
        std::vector<T> terms;
        for (int i = from; i < to; i++) terms.push_back(conj(a[i + c * p.ld]) * x[i]);
        y[c] += alpha * sum_in_lanes(terms);
    }
    if (p.upper) add_square();
}

template <class T> void check_product(Routine* multiply, bool reproducible)
{
    for_panels([=](Panel p, const char* uplo, int k) {
        auto a = p.matrix<T>();
        if constexpr (is_complex<T>)
            for (int j = 0; j < p.n; j++) a[j + j * p.ld].im = NAN;
        const auto x = numbers<T>(p.n);
        const T alpha = number<T>();
        for (T beta : {T(0), T(1), number<T>()}) {
            // With beta 0 the old y is NaN, which must be overwritten and not multiplied by 0.
            auto y = beta == 0 ? std::vector<T>(p.n, T(NAN)) : numbers<T>(p.n), expected = y;
            for (T& v : expected) v = beta == 0 ? T(0) : beta == 1 ? v : v * beta;
            // Columns go in fours and the rest singly, or all singly in reproducible mode. An
            // upper panel starts from its last column: n = 8 and k = 6 take columns 4 to 7, then
            // 3, then 2.
            const int in_fours = reproducible ? 0 : p.k / 4 * 4;
            for (int done = 0; done < p.k;) {
                const int width = done < in_fours ? 4 : 1;
                add_columns(p, p.upper ? p.n - done - width : done, width, alpha, a, x, expected);
                done += width;
            }
            // k goes in uncut and can exceed n, while the expected result uses p.k. The null
            // argument must not be dereferenced.
            multiply(uplo, &p.n, &k, &alpha, a.data(), &p.ld, x.data(), nullptr, &beta, y.data());
            ASSERT_TRUE(same(y, expected));
        }
        // Without columns y stays as it is; even beta, here a random number, is not applied.
        const int none = 0;
        auto y = x;
        multiply(uplo, &p.n, &none, &alpha, a.data(), &p.ld, x.data(), nullptr, &alpha, y.data());
        ASSERT_TRUE(same(y, x));
    });
}

TEST(Panel, Product)
{
    // The ordinary mode has to run first, because nothing in this test sets the mode back.
    for (bool reproducible : {false, true}) {
        if (reproducible) ASSERT_EQ(zqr_serv_cbwr_set(2), 0);
        check_product<float>(zqr_lapack_ps_r7v_ssymv_nb, reproducible);
        check_product<double>(zqr_lapack_ps_r7v_dsymv_nb, reproducible);
        check_product<Cx<float>>(zqr_lapack_ps_r7v_chemv_nb, reproducible);
        check_product<Cx<double>>(zqr_lapack_ps_r7v_zhemv_nb, reproducible);
    }
}

// ---- Updates

template <class T> void check_update(Routine* update)
{
    for_panels([=](Panel p, const char* uplo, int k) {
        auto a = p.matrix<T>(), expected = a;
        const auto x = numbers<T>(p.n), y = numbers<T>(p.n);
        const T alpha = number<T>();
        p.each([&](int i, int j) {
            T& e = expected[i + j * p.ld];
            // The brackets fix the rounding: alpha joins conj(y[j]) in the first product but x[j]
            // in the second, and the two products are added to the element one after the other.
            e = (e + x[i] * (alpha * conj(y[j]))) + y[i] * conj(alpha * x[j]);
            if constexpr (is_complex<T>) if (i == j) e.im = 0;
        });
        update(uplo, &p.n, &k, &alpha, x.data(), nullptr, y.data(), nullptr, a.data(), &p.ld);
        ASSERT_TRUE(same(a, expected));
        // No columns, no change. The matrix already holds the first update, so it is compared with
        // the same expected values.
        const int none = 0;
        update(uplo, &p.n, &none, &alpha, x.data(), nullptr, y.data(), nullptr, a.data(), &p.ld);
        ASSERT_TRUE(same(a, expected));
    });
}

TEST(Panel, Rank2Update)
{
    check_update<float>(zqr_lapack_ps_r7v_ssyr2_nb);
    check_update<double>(zqr_lapack_ps_r7v_dsyr2_nb);
    check_update<Cx<float>>(zqr_lapack_ps_r7v_cher2_nb);
    check_update<Cx<double>>(zqr_lapack_ps_r7v_zher2_nb);
}

template <class T> void check_update_2k(Routine* update)
{
    const auto check = [=](Panel p, const char* uplo, int columns, int k) {
        auto c = p.matrix<T>(), expected = c;
        const int lda = p.n + 1, ldb = p.n;
        const auto a = numbers<T>(lda * k), b = numbers<T>(ldb * k);
        p.each([&](int i, int j) {
            T& e = expected[i + j * p.ld];
            for (int l = 0; l < k; l++) {
                // The two products are subtracted one by one for each l, not summed first. Unlike
                // in check_update, the imaginary part of the diagonal is not cleared afterwards
                // but keeps what the subtractions leave.
                e -= a[i + l * lda] * conj(b[j + l * ldb]);
                e -= b[i + l * ldb] * conj(a[j + l * lda]);
            }
        });
        update(uplo, nullptr, &p.n, &k, &columns, nullptr, a.data(), &lda, b.data(), &ldb, nullptr, c.data(), &p.ld);
        ASSERT_TRUE(same(c, expected)) << k;
    };
    for_panels([=](Panel p, const char* uplo, int columns) {
        for (int k : {0, 1, 5}) check(p, uplo, columns, k);
    });
    // One case per triangle far beyond the sweep above, with 70 columns in a and b instead of at
    // most 5, still compared bit for bit.
    for (bool upper : {false, true}) check(Panel{upper, 75, 41, 75}, upper ? "U" : "L", 41, 70);
}

TEST(Panel, Rank2kUpdate)
{
    check_update_2k<float>(zqr_lapack_ps_r7v_ssyr2k_nb);
    check_update_2k<double>(zqr_lapack_ps_r7v_dsyr2k_nb);
    check_update_2k<Cx<float>>(zqr_lapack_ps_r7v_cher2k_nb);
    check_update_2k<Cx<double>>(zqr_lapack_ps_r7v_zher2k_nb);
}

} // namespace
