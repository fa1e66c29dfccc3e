// Every rank-1 and rank-2 update, compared with a plain loop in wide numbers.
#include "operands.h"

#define REAL(l, T)                                                                                         \
    DECLARE(zqr_blas_r7v_x##l##ger) DECLARE(zqr_blas_r7v_##l##gerin)                                       \
    DECLARE(zqr_blas_r7v_x##l##syr) DECLARE(zqr_blas_r7v_x##l##syr_in_thread) DECLARE(zqr_blas_r7v_##l##spr) \
    DECLARE(zqr_blas_r7v_x##l##syr2) DECLARE(zqr_blas_r7v_x##l##syr2_in_thread) DECLARE(zqr_blas_r7v_##l##spr2)
#define COMPLEX(l, T)                                                                                      \
    DECLARE(zqr_blas_r7v_x##l##geru) DECLARE(zqr_blas_r7v_x##l##gerc) DECLARE(zqr_blas_r7v_##l##her)        \
    DECLARE(zqr_blas_r7v_##l##her2) DECLARE(zqr_blas_r7v_##l##hpr) DECLARE(zqr_blas_r7v_##l##hpr2)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

namespace {

const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 2}, {3, 1}, {-1, 1}, {-2, -3}, {0, 0}};

// A rank-2 update adds the mirrored term too.
template <class T, class Call> void check(const Storage& storage, bool rank_two, bool conjugate, Call call)
{
    const bool triangle = storage.uplo != ' ';
    int shift = 0;
    for (const auto& [incx, incy] : increments) {
        const auto step = [&] { return ++shift % 4 * 4; };
        Matrix<T> a(storage, step());
        Vector<T> x(storage.m, incx, step()), y(triangle ? storage.m : storage.n, incy, step());
        // Columns without part in the update: their zeros hide what the others hold.
        for (int j : {1, 4}) {
            if (j < x.n && incx) x[j] = 0;
            if (j < y.n && incy) y[j] = 0;
        }
        const T alpha = triangle && !rank_two ? narrow<T>(wide(number<T>()).re) : number<T>();
        const std::vector<T> before = a.copy();
        call(a, x, rank_two || !triangle ? y : x, alpha);

        bool right = a.surroundings_kept();
        const std::vector<T> after = a.copy();
        std::vector<bool> touched(before.size());
        for (int j = 0; j < a.n; j++) {
            for (int i = 0; i < a.m; i++) {
                const int place = a.place(i, j);
                if (place < 0) continue;
                auto& v = rank_two || !triangle ? y : x;
                const auto h = [&](T t) { return conjugate ? conj(wide(t)) : wide(t); };
                Wide want = wide(before[place]) + wide(alpha) * wide(x[i]) * h(v[j]);
                if (rank_two) want += h(alpha) * wide(y[i]) * h(x[j]);
                if (i == j && triangle) want.im = 0;
                right &= near(after[place], want, 4);
                touched[place] = true;
            }
        }
        for (size_t k = 0; k < before.size(); k++) right &= touched[k] || !memcmp(&before[k], &after[k], sizeof(T));
        ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << a.m << " x " << a.n << ' ' << a.uplo << " form "
                           << a.form << " increments " << incx << ' ' << incy;
    }
}

template <class T, class Full, class Packed> void check_triangles(bool rank_two, Full full, Packed packed)
{
    for (int n : {1, 2, 3, 4, 5, 8, 13}) {
        for (char uplo : {'U', 'L'}) {
            check<T>({Storage::full, uplo, n, n, 0, 0, n + 1}, rank_two, true, full);
            check<T>({Storage::packed, uplo, n, n, 0, 0, 0}, rank_two, true, packed);
        }
    }
}
} // namespace

#define GER(name, T, conjugate)                                                                             \
    TEST(Ger, name)                                                                                         \
    {                                                                                                       \
        for (const auto& [m, n] : {std::pair{1, 1}, {2, 3}, {7, 5}, {9, 12}}) {                             \
            check<T>({Storage::full, ' ', m, n, 0, 0, m + 1}, false, conjugate, [](auto& a, auto& x, auto& y, T alpha) { \
                zqr_blas_r7v_x##name(&a.m, &a.n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data(), &a.lda); \
            });                                                                                             \
        }                                                                                                   \
    }
GER(sger, float, false)
GER(dger, double, false)
GER(cgeru, Cx<float>, false)
GER(cgerc, Cx<float>, true)
GER(zgeru, Cx<double>, false)
GER(zgerc, Cx<double>, true)

#define TRIANGLES(T, one, two, packed_one, packed_two)                                                      \
    TEST(Triangle, one)                                                                                     \
    {                                                                                                       \
        check_triangles<T>(false,                                                                           \
            [](auto& a, auto& x, auto&, T alpha) {                                                          \
                zqr_blas_r7v_##one(&a.uplo, &a.n, &alpha, x.data(), &x.inc, a.data(), &a.lda);              \
            },                                                                                              \
            [](auto& a, auto& x, auto&, T alpha) {                                                          \
                zqr_blas_r7v_##packed_one(&a.uplo, &a.n, &alpha, x.data(), &x.inc, a.data());               \
            });                                                                                             \
        check_triangles<T>(true,                                                                            \
            [](auto& a, auto& x, auto& y, T alpha) {                                                        \
                zqr_blas_r7v_##two(&a.uplo, &a.n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data(), &a.lda); \
            },                                                                                              \
            [](auto& a, auto& x, auto& y, T alpha) {                                                        \
                zqr_blas_r7v_##packed_two(&a.uplo, &a.n, &alpha, x.data(), &x.inc, y.data(), &y.inc, a.data()); \
            });                                                                                             \
    }
TRIANGLES(float, xssyr, xssyr2, sspr, sspr2)
TRIANGLES(double, xdsyr, xdsyr2, dspr, dspr2)
TRIANGLES(Cx<float>, cher, cher2, chpr, chpr2)
TRIANGLES(Cx<double>, zher, zher2, zhpr, zhpr2)

// Pieces of a triangle, starting at odd columns, give the same bits as the whole.
template <class T, class Whole, class Piece> void check_pieces(Whole whole, Piece piece)
{
    for (const char* uplo : {"U", "L"}) {
        const int n = 13, lda = 14;
        Matrix<T> a({Storage::full, *uplo, n, n, 0, 0, lda}, 0), b(a, 4);
        memcpy(b.data(), a.data(), lda * n * sizeof(T));
        Vector<T> x(n, 1, 0), y(n, 1, 8);
        whole(uplo, n, x.data(), y.data(), a.data(), lda);
        for (const auto& [from, to] : {std::pair{0, 4}, {4, 6}, {6, 13}}) {
            const bool upper = *uplo == 'U';
            const int skip = upper ? 0 : from;
            piece(uplo, to - from, x.data() + skip, y.data() + skip, b.data() + skip + from * lda, lda, upper ? from : n - to);
        }
        EXPECT_EQ(memcmp(a.data(), b.data(), lda * n * sizeof(T)), 0) << uplo;
    }
}
#define PIECES(l, T)                                                                                        \
    TEST(Pieces, l)                                                                                         \
    {                                                                                                       \
        static const int one = 1;                                                                           \
        static const T alpha = T(0.7);                                                                      \
        check_pieces<T>(                                                                                    \
            [](auto u, int n, T* x, T*, T* a, int lda) { zqr_blas_r7v_x##l##syr(u, &n, &alpha, x, &one, a, &lda); }, \
            [](auto u, int n, T* x, T*, T* a, int lda, int off) {                                           \
                zqr_blas_r7v_x##l##syr_in_thread(u, &n, &alpha, x, &one, a, &lda, &off);                    \
            });                                                                                             \
        check_pieces<T>(                                                                                    \
            [](auto u, int n, T* x, T* y, T* a, int lda) {                                                  \
                zqr_blas_r7v_x##l##syr2(u, &n, &alpha, x, &one, y, &one, a, &lda);                          \
            },                                                                                              \
            [](auto u, int n, T* x, T* y, T* a, int lda, int off) {                                         \
                zqr_blas_r7v_x##l##syr2_in_thread(u, &n, &alpha, x, &one, y, &one, a, &lda, &off);          \
            });                                                                                             \
    }
ZQR_SD(PIECES)

TEST(Update, ColumnsWithoutPartStayAsTheyAre)
{
    const int n = 3, one = 1;
    const Cx<double> alpha = 1;
    const double inf = INFINITY;
    Cx<double> x[3] = {{1, 0}, {0, 0}, {inf, 0}}, a[9] = {};
    a[4] = {5, 7};
    zqr_blas_r7v_zher("L", &n, &alpha, x, &one, a, &n);
    EXPECT_TRUE(a[4] == Cx<double>(5, 0) && a[5] == Cx<double>(0));
    a[4] = {5, 7};
    const Cx<double> none = 0;
    zqr_blas_r7v_zher2("U", &n, &none, x, &one, x, &one, a, &n);
    EXPECT_EQ(a[4].im, 7);

    double r[3] = {inf, NAN, 1}, zeros[3] = {0, -0.0, 0}, b[9] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, t = 1;
    zqr_blas_r7v_xdger(&n, &n, &t, r, &one, zeros, &one, b, &n);
    EXPECT_EQ(b[3], 4);
    const int negative = -2;
    zqr_blas_r7v_xdger(&n, &negative, &t, r, &one, r, &one, b, &n);
    zqr_blas_r7v_xdsyr(&negative, &negative, &t, r, &one, b, &n);
    EXPECT_EQ(b[0], 1);
}

// Twice x times y leaves the range on its way to a result that fits.
TEST(Update, LastDiagonalElementDoesNotOverflow)
{
    const int n = 1;
    const float x = 1e20f, tiny = 1e-30f, alpha = 1e-20f, large = 1e20f;
    float a = 0, b = 0;
    zqr_blas_r7v_xssyr2("L", &n, &alpha, &x, &n, &x, &n, &a, &n);
    EXPECT_FLOAT_EQ(a, 2e20f);
    zqr_blas_r7v_xssyr2("L", &n, &large, &tiny, &n, &tiny, &n, &b, &n);
    EXPECT_FLOAT_EQ(b, 2e-40f);
}

TEST(Gerin, RoundsOnce)
{
    const int n = 3, two = 2, back = -1;
    const float alpha = 1 + 0x1p-23f;
    float x[5] = {1 + 0x1p-23f, 9, 2, 9, 3}, y[3] = {-1, -1, -1};
    zqr_blas_r7v_sgerin(&n, &alpha, x, &two, y, &back);
    EXPECT_EQ(y[2], 0x1p-22f + 0x1p-46f);
    EXPECT_EQ(y[0], float(3.0 * alpha - 1));
}
