/*
 * Checks rank-k and rank-2k updates and gemmt against plain loops. An Update holds the arguments
 * and matrices of one call: want() computes the expected C, call() passes the arguments in the
 * order its kind requires, and the comparison covers all of C with its padding. want() has to run
 * first, since call() overwrites c. The macros near the middle make a test of each routine through
 * check(). The later tests use numbers that round, or a table of tiny block sizes, to look at the
 * order of additions and the recursion of dsyrk.
 */
#include "matrices.h"

using namespace zqr;

namespace {

// gemmt multiplies two independent matrices with a transposition letter for each, yet updates one
// triangle like the others.
enum Kind { rank_k, rank_2k, gemmt };

// alpha and beta of a Hermitian update may be real; they take the first half of a complex number then.
template <class T> struct Update {
    // Members are initialized in the order of declaration, and the defaults below read kind, the
    // letters, n and k. These therefore have to stay in front.
    Kind kind;
    bool hermitian;
    char uplo, transa, transb;
    int n, k;
    T alpha = whole_number<T>(), beta = whole_number<T>();
    bool plain = is(&transa, 'N'), b_plain = kind == gemmt ? is(&transb, 'N') : !plain;
    // op(A) is n x k, so A itself is k x n once it is transposed. In gemmt op(B) is k x n, which
    // turns the shapes round; in rank_2k B has the shape of A.
    Matrix<T> a{plain ? n : k, plain ? k : n};
    Matrix<T> b = kind == gemmt ? Matrix<T>(b_plain ? k : n, b_plain ? n : k) : Matrix<T>(a.rows, a.columns);
    // The other triangle stays filled with NaN, so a number written there makes the comparison
    // fail.
    Matrix<T> c{n, n, is(&uplo, 'U') ? upper_triangle : lower_triangle};

    void call(Call* routine)
    {
        if (kind == gemmt)
            routine(&uplo, &transa, &transb, &n, &k, &alpha, a.data(), &a.ld, b.data(), &b.ld, &beta, c.data(), &c.ld);
        else if (kind == rank_2k)
            routine(&uplo, &transa, &n, &k, &alpha, a.data(), &a.ld, b.data(), &b.ld, &beta, c.data(), &c.ld);
        else routine(&uplo, &transa, &n, &k, &alpha, a.data(), &a.ld, &beta, c.data(), &c.ld);
    }

    Matrix<T> want()
    {
        T f = alpha, g = beta;
        if constexpr (is_complex<T>) {
            // In a Hermitian rank-k update alpha and beta are both real; in rank-2k alpha stays
            // complex and just beta is real.
            if (hermitian && kind == rank_k) f.im = 0;
            if (hermitian) g.im = 0;
        }
        // With nothing to add and beta 1, C comes back as it is. Going on would clear the
        // imaginary parts of a Hermitian diagonal.
        if ((f == 0 || k == 0) && g == 1) return c;
        // For N the product is A times its own (conjugate) transpose, otherwise the transpose
        // comes first.
        const char across = hermitian ? 'C' : 'T', left = plain ? 'N' : across, right = plain ? across : 'N';
        Matrix<T> w = c;
        for (int j = 0; j < n; j++)
            for (int i = is(&uplo, 'U') ? 0 : j; i < (is(&uplo, 'U') ? j + 1 : n); i++) {
                // A beta of 0 overwrites C without reading it; 0 times a NaN would still be a NaN.
                T s = 0, t = 0, old = g == 0 ? T(0) : g * c(i, j);
                for (int l = 0; l < k; l++) {
                    if (kind == gemmt) s += a.op(transa, i, l) * b.op(transb, l, j);
                    if (kind == rank_k) s += a.op(left, i, l) * a.op(right, l, j);
                    if (kind == rank_2k) {
                        s += a.op(left, i, l) * b.op(right, l, j);
                        t += b.op(left, i, l) * a.op(right, l, j);
                    }
                }
                // t stays 0 except in rank_2k, where it is the mirrored product and takes the
                // conjugate of alpha in the Hermitian case.
                w(i, j) = old + f * s + (hermitian ? conj(f) : f) * t;
                if constexpr (is_complex<T>) if (hermitian && i == j) w(i, j).im = 0;
            }
        return w;
    }
};

template <class T> void check(const char* name, Call* routine, Kind kind, bool hermitian = false)
{
    // The letters stand for uplo, transa and transb, in either case. An X for uplo counts as the
    // lower triangle, as the Update treats whatever is not U.
    for (const char* letters : {"UNN", "lNT", "uTN", "LtC", "Ucn", "LNC", "uCT", "XCC"})
        for (int n : {1, 2, 4, 7, 9, 18, 31, 34, 67, 130, 140}) {
            // Large n get a k from 0 to 19, so an empty product may occur among them; the others
            // have at least one step.
            const int k = n > 100 ? rand() % 20 : 1 + rand() % 60;
            Update<T> u{kind, hermitian, letters[0], letters[1], letters[2], n, k};
            // Of these sizes 9 and 18 are multiples of 3: 9 runs with beta 1 and 18 with beta 0.
            if (n % 3 == 0) u.beta = n % 2;
            const auto want = u.want();
            if (u.beta == 0)
                for (int i = 0; i < n; i++) u.c(i, i) = Matrix<T>::nothing();  // is cleared unread
            u.call(routine);
            EXPECT_TRUE(u.c == want) << name << ' ' << letters << " n " << n << " k " << u.k;
        }

    Update<T> u{kind, hermitian, 'U', 'N', 'N', 20, 10};
    const auto before = u.c;
    u.beta = 1, u.k = 0;
    u.call(routine);
    EXPECT_TRUE(u.c == before) << name << ": nothing to add leaves C alone, the diagonal's imaginary parts too";
    // A beta of 2 would double the elements if the negative size were not caught.
    u.beta = 2, u.n = -1;
    u.call(routine);
    EXPECT_TRUE(u.c == before) << name << " n -1";
    // Both an empty product and an alpha of 0 leave just the scaling by beta.
    for (int k : {0, 10}) {
        Update<T> v{kind, hermitian, 'L', 'T', 'N', 20, k};
        v.beta = 2;
        if (k) v.alpha = 0;
        const auto want = v.want();
        // want() multiplies A by alpha even when that is 0, so the NaNs may come in only after it.
        // The routine must not read them.
        std::fill(v.a.x.begin(), v.a.x.end(), Matrix<T>::nothing());
        v.call(routine);
        EXPECT_TRUE(v.c == want) << name << ": no product, k " << k;
    }

    for (int column : {1, 39}) {
        Update<T> w{kind, hermitian, 'U', 'T', 'N', 40, 10};
        // A complex product of 1 and infinity + 0i contains 0 times infinity, which makes the
        // imaginary part a NaN. It stays finite if beta 1 skips the multiplication.
        w.beta = 1, w.c(0, column) = T(INFINITY);
        w.call(routine);
        if constexpr (is_complex<T>) EXPECT_TRUE(std::isfinite(w.c(0, column).im)) << name << ": 1 times infinity";
    }
}
} // namespace

// The routine's name serves as linked symbol, test name and text of a failure; the remaining
// arguments are the kind and, where needed, the Hermitian flag.
#define ROUTINE(name, T, ...) \
    extern "C" Call name;     \
    TEST(RankUpdate, name) { check<T>(#name, name, __VA_ARGS__); }
#define SYMMETRIC(l, T)                          \
    ROUTINE(zqr_blas_##l##syrk, T, rank_k)       \
    ROUTINE(zqr_blas_##l##syr2k, T, rank_2k)     \
    ROUTINE(zqr_blas_##l##gemmt, T, gemmt)       \
    ROUTINE(zqr_blas_r7v_##l##gemmt_nobufs, T, gemmt)
ZQR_SDCZ(SYMMETRIC)
ROUTINE(zqr_blas_r7v_dsyrk_nobufs, double, rank_k)
ROUTINE(zqr_blas_r7v_csyrk_nobufs, Cx<float>, rank_k)
ROUTINE(zqr_blas_r7v_zsyrk_nobufs, Cx<double>, rank_k)
ROUTINE(zqr_blas_r7v_ssyr2k_nobufs, float, rank_2k)
ROUTINE(zqr_blas_r7v_dsyr2k_nobufs, double, rank_2k)
ROUTINE(zqr_blas_r7v_csyr2k_nobufs, Cx<float>, rank_2k)
ROUTINE(zqr_blas_cherk, Cx<float>, rank_k, true)
ROUTINE(zqr_blas_zherk, Cx<double>, rank_k, true)
ROUTINE(zqr_blas_cher2k, Cx<float>, rank_2k, true)
ROUTINE(zqr_blas_zher2k, Cx<double>, rank_2k, true)
ROUTINE(zqr_blas_r7v_cherk_nobufs, Cx<float>, rank_k, true)
ROUTINE(zqr_blas_r7v_cher2k_nobufs, Cx<float>, rank_2k, true)

TEST(RankUpdate, RealBetaScalesBothParts)
{
    Update<Cx<double>> u{rank_2k, true, 'L', 'N', 'N', 2, 1};
    // beta is real for this routine, so both halves of the element go to infinity, each with its
    // own sign.
    u.alpha = 0, u.beta = INFINITY;
    u.c(1, 0) = {1, -2};
    u.call(zqr_blas_zher2k);
    EXPECT_TRUE(same(u.c(1, 0), {INFINITY, -INFINITY}));
}

// ---- The recursion of dsyrk, with squares so small that all levels take part

extern "C" void zqr_blas_r7v_dsyrk_n(const char*, const int*, const int*, const double*, const double*, const int*,
                                     const double*, double*, const int*, int, const int*, const int (*)[3]);
extern "C" decltype(zqr_blas_r7v_dsyrk_n) zqr_blas_r7v_dsyrk_t;

TEST(RankUpdate, DsyrkLevels)
{
    for (int by_rows : {0, 1})
        for (const char* letters : {"UN", "LN", "UT", "LT"}) {
            // The third number flips from row to row, and by_rows flips them all, so each level
            // runs with both values. n = 47 and k = 23 exceed even the largest row.
            const int table[3][3] = {{20, 17, by_rows}, {9, 5, !by_rows}, {4, 3, by_rows}}, last = 2;
            const double one = 1;
            Update<double> u{rank_k, false, letters[0], letters[1], 'N', 47, 23};
            u.beta = 1;
            const auto want = u.want();
            (letters[1] == 'N' ? zqr_blas_r7v_dsyrk_n : zqr_blas_r7v_dsyrk_t)(
                letters, &u.n, &u.k, &u.alpha, u.a.data(), &u.a.ld, &one, u.c.data(), &u.c.ld, 0, &last, table);
            EXPECT_TRUE(u.c == want) << letters << by_rows;
        }
}

// ---- Orders of additions

// Sums of five products in as many parts as `lanes`, after `lead` products alone.
template <class T> T sum(const T* a, const T* b, int k, int lead, int lanes)
{
    // With k 6, lead 1 and 2 lanes, product 0 goes into part 0 alone, then 1 and 3 join part 0
    // while 2 and 4 go to part 1. The parts are added and product 5 comes last. A k below lead +
    // lanes is summed one by one.
    T part[4] = {};
    int l = 0;
    if (lanes > 1 && k >= lead + lanes) {
        for (; l < lead; l++) part[0] += a[l] * b[l];
        for (; l + lanes <= k; l += lanes)
            for (int i = 0; i < lanes; i++) part[i] += a[l + i] * b[l + i];
        part[0] = lanes == 2 ? part[0] + part[1] : (part[0] + part[2]) + (part[1] + part[3]);
    }
    for (; l < k; l++) part[0] += a[l] * b[l];
    return part[0];
}

TEST(RankUpdate, HermitianSquaresTake32StepsAtATime)
{
    using T = Cx<double>;
    const int n = 3, k = 70;
    const double alpha = 0.3, beta = 1;
    for (const char* trans : {"N", "C"}) {
        std::vector<T> x(n * k), a(n * k), c(n * n, T(1, 1));
        for (T& t : x) t = {(rand() & 0xfffff) * 0x1.234567p-20, (rand() & 0xfffff) * 0x1.234567p-20};
        // For C the matrix is stored as the conjugate transpose, so that both letters describe the
        // same product and share the expected values.
        for (int i = 0; i < n; i++)
            for (int l = 0; l < k; l++) *trans == 'N' ? a[i + l * n] = x[i * k + l] : a[l + i * k] = conj(x[i * k + l]);
        zqr_blas_zherk("L", trans, &n, &k, &alpha, a.data(), *trans == 'N' ? &n : &k, &beta, c.data(), &n);
        for (int i = 0; i < n; i++) {
            T want = {1, double(i > 0)};
            // 70 steps fall into blocks of 32, 32 and 6. Each block is summed from 0, scaled by
            // alpha and added to C, which rounds differently from a single sum over all 70.
            for (int first = 0; first < k; first += 32) {
                T sum = 0;
                for (int l = first; l < std::min(first + 32, k); l++) sum += x[i * k + l] * conj(x[l]);
                want = {want.re + alpha * sum.re, i ? want.im + alpha * sum.im : 0};
            }
            EXPECT_TRUE(c[i] == want) << trans << i;
        }
    }
}

extern "C" Call zqr_blas_r7v_dsyrk_ln, zqr_blas_r7v_dsyrk_un, zqr_blas_r7v_dsyrk_lt, zqr_blas_r7v_dsyrk_ut;

TEST(RankUpdate, SumsInParts)
{
    constexpr int n = 6, lda = 8;
    // The array starts at a multiple of 16 bytes, so lead 1 puts the columns 8 bytes past one. As
    // lda is even, all columns share that offset, and a first product is then taken alone.
    alignas(16) double memory[n * lda + 2];
    for (double& t : memory) t = (rand() & 0xfffff) * 0x1.234567p-20;
    const double alpha = 1, beta = 0, one = 1;
    for (int k : {1, 2, 5, 6})
        for (int lead : {0, 1}) {
            const double* a = memory + lead;
            double c[n * n], rows[n * lda];
            // The N kernels need the same matrix transposed, to give the same products.
            for (int j = 0; j < n; j++)
                for (int l = 0; l < k; l++) rows[j + l * lda] = a[l + j * lda];
            const auto expect = [&](const char* what, int i, int j, int lead) {
                EXPECT_EQ(c[i + j * n], sum(a + i * lda, a + j * lda, k, lead, 2)) << what << i << j << " k " << k;
            };
            const auto clear = [&] { std::fill_n(c, n * n, 0.0); };
            clear();
            zqr_blas_r7v_dsyrk_lt(&n, &k, &alpha, a, &lda, &one, c, &n);
            zqr_blas_r7v_dsyrk_ut(&n, &k, &alpha, a, &lda, &one, c, &n);
            // Both kernels write into one c, one per triangle. The elements looked at lie off the
            // diagonal, which both of them update.
            expect("lt", 4, 1, lead), expect("ut", 0, 5, lead);
            clear();
            zqr_blas_r7v_dsyrk_ln(&n, &k, &alpha, rows, &lda, &one, c, &n);
            zqr_blas_r7v_dsyrk_un(&n, &k, &alpha, rows, &lda, &one, c, &n);
            // Sums along rows have no single product in front, whatever the alignment of a.
            expect("ln", 4, 1, 0), expect("un", 0, 5, 0);
            // beta is 0 here, so c needs no clearing between the calls.
            zqr_blas_r7v_dsyrk_nobufs("U", "T", &n, &k, &alpha, a, &lda, &beta, c, &n);
            expect("nobufs", 2, 3, lead);
        }
}
