// Every product y := alpha op(A) x + beta y, compared with a plain loop in wide numbers.
#include "operands.h"

#define GENERAL(l, T) DECLARE(zqr_blas_r7v_x##l##gemv) DECLARE(zqr_blas_r7v_##l##gbmv)
#define REAL(l, T) DECLARE(zqr_blas_r7v_x##l##symv) DECLARE(zqr_blas_r7v_x##l##symv_kernel) DECLARE(zqr_blas_r7v_##l##spmv) DECLARE(zqr_blas_r7v_##l##sbmv)
#define COMPLEX(l, T) DECLARE(zqr_blas_r7v_##l##hemv) DECLARE(zqr_blas_r7v_##l##hpmv) DECLARE(zqr_blas_r7v_##l##hbmv)
DECLARE(zqr_blas_r7v_zgemvn) DECLARE(zqr_blas_r7v_zgemvt) DECLARE(zqr_blas_r7v_zgemvc)
DECLARE(zqr_blas_r7v_zgemv_n_any) DECLARE(zqr_blas_r7v_zgemv_t_any) DECLARE(zqr_blas_r7v_zgemv_c_any)
DECLARE(zqr_blas_r7v_scgemv) DECLARE(zqr_blas_r7v_scgemv_pst)
DECLARE(zqr_blas_r7v_dzgemv) DECLARE(zqr_blas_r7v_dzgemv_pst)
DECLARE(zqr_blas_r7v_sgem2vu) DECLARE(zqr_blas_r7v_dgem2vu)
DECLARE(zqr_blas_r7v_cgem2vc) DECLARE(zqr_blas_r7v_zgem2vc) DECLARE(zqr_blas_r7v_cgem2vc_f) DECLARE(zqr_blas_r7v_zgem2vc_f)
ZQR_SDCZ(GENERAL)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

namespace {

// Calls call(a, x, y, alpha, beta) for increments, addresses and scalars of all kinds. op is 'N', 'T' or 'C'.
template <class T, class A = T, class Call> void check(const Storage& storage, char op, Call call)
{
    const bool flip = op != 'N';
    const int rows = flip ? storage.n : storage.m, columns = flip ? storage.m : storage.n;
    const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 2}, {3, 1}, {-1, 1}, {-2, -3}, {1, 0}, {0, 1}};
    const T nan = narrow<T>({NAN, NAN}), scalars[][2] = {{number<T>(), 1}, {1, 0}, {number<T>(), number<T>()}, {0, number<T>()}, {0, 0}, {0, 1}};
    int shift = rand();
    for (const auto& [incx, incy] : increments) {
        if (incy == 0 && rows > 50) continue;  // beta to that power leaves the range
        for (const auto& [alpha, beta] : scalars) {
            const auto step = [&] { return (shift = (shift + 5) & 0xffff) % 4 * 4; };
            Matrix<A> a(storage, step());
            Vector<T> x(columns, incx, step()), y(rows, incy, step());
            if (beta == T(0)) {
                for (int i = 0; i < rows; i++) y[i] = nan;
            }
            std::vector<Wide> want;
            for (T t : y.copy()) want.push_back(wide(t));
            for (int i = 0; i < rows; i++) {
                Wide& w = want[y.place(i)];
                w = beta == T(0) ? Wide(0) : w * wide(beta);
            }
            for (int i = 0; i < rows; i++) {
                Wide sum = 0;
                for (int j = 0; j < columns; j++) {
                    const Wide e = flip ? a(j, i) : a(i, j);
                    sum += (op == 'C' ? conj(e) : e) * wide(x[j]);
                }
                if (!(alpha == T(0))) want[y.place(i)] += wide(alpha) * sum;
            }
            call(a, x, y, alpha, beta);
            bool right = y.surroundings_kept();
            for (int i = 0; i < rows; i++) right &= near(y[i], want[y.place(i)], columns * (incy ? 1 : rows));
            ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << storage.m << " x " << storage.n << ' ' << op
                               << storage.uplo << " increments " << incx << ' ' << incy << " alpha "
                               << (double)wide(alpha).re << " beta " << (double)wide(beta).re;
        }
    }
}

const int sizes[][2] = {{1, 1}, {1, 9}, {2, 3}, {3, 2}, {5, 4}, {9, 1}, {8, 8}, {13, 15}, {40, 7}};

} // namespace

#define GEMV(l, T)                                                                                                     \
    TEST(Gemv, l)                                                                                                      \
    {                                                                                                                  \
        for (const auto& [m, n] : sizes) {                                                                                    \
            for (const char* trans : {"N", "n", "T", "t", "C", "x"}) {                                                 \
                const char op = strchr("Nn", *trans) ? 'N' : strchr("Tt", *trans) ? 'T' : 'C';                         \
                check<T>({Storage::full, ' ', m, n, 0, 0, m + 2}, op, [&](auto& a, auto& x, auto& y, T alpha, T beta) { \
                    zqr_blas_r7v_x##l##gemv(trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta,       \
                        y.data(), &y.inc);                                                                             \
                });                                                                                                    \
            }                                                                                                          \
        }                                                                                                              \
    }
ZQR_SDCZ(GEMV)

// The kernels that only add leave beta to their callers and begin at the address passed.
TEST(Gemv, DoubleComplexKernels)
{
    struct {
        char op;
        void (*unit)(const void*, ...);
        void (*any)(const void*, ...);
    } const kernels[] = {{'N', zqr_blas_r7v_zgemvn, zqr_blas_r7v_zgemv_n_any},
        {'T', zqr_blas_r7v_zgemvt, zqr_blas_r7v_zgemv_t_any}, {'C', zqr_blas_r7v_zgemvc, zqr_blas_r7v_zgemv_c_any}};
    for (const auto& [m, n] : sizes) {
        for (const auto& [op, unit, any] : kernels) {
            check<Cx<double>>({Storage::full, ' ', m, n, 0, 0, m}, op, [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {
                for (int i = 0; i < y.n; i++) {
                    if (y.inc || !i) y[i] = beta == 0 ? 0 : y[i] * beta;
                    else if (!(beta == 0)) y[i] = y[i] * beta;
                }
                if (alpha == 0) return;
                const auto kernel = x.inc == 1 && y.inc == 1 ? unit : any;
                kernel("?", &a.m, &a.n, &alpha, a.data(), &a.lda, &x[0], &x.inc, nullptr, &y[0], &y.inc);
            });
        }
    }
    const int none = 0, one = 1;
    Cx<double> y = 3, alpha = 1;
    zqr_blas_r7v_zgemvt("T", &none, &one, &alpha, nullptr, &one, nullptr, &one, nullptr, &y, &one);
    EXPECT_TRUE(y == 3);
}

#define MIXED(l, T)                                                                                                    \
    TEST(MixedGemv, l)                                                                                                 \
    {                                                                                                                  \
        for (const auto& [m, n] : sizes) {                                                                             \
            for (const char* trans : {"n", "C"}) {                                                                     \
                const Storage storage = {Storage::full, ' ', m, n, 0, 0, m + 2};                                       \
                const char op = *trans == 'n' ? 'N' : 'C';                                                             \
                check<Cx<T>, T>(storage, op, [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {                   \
                    zqr_blas_r7v_##l##gemv(trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta,        \
                        y.data(), &y.inc);                                                                             \
                });                                                                                                    \
                check<Cx<T>, T>(storage, op, [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {                   \
                    Cx<T> none = 0;                                                                                    \
                    zqr_blas_r7v_##l##gemv(trans, &a.m, &a.n, &none, a.data(), &a.lda, x.data(), &x.inc, &beta,         \
                        y.data(), &y.inc);                                                                             \
                    if (alpha == 0) return;                                                                            \
                    zqr_blas_r7v_##l##gemv_pst(trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, nullptr,  \
                        y.data(), &y.inc);                                                                             \
                });                                                                                                    \
            }                                                                                                          \
        }                                                                                                              \
    }
MIXED(sc, float)
MIXED(dz, double)

// Each of the two products in turn is the one that is looked at.
#define TWO_PRODUCTS(name, T)                                                                                          \
    TEST(Gem2v, name)                                                                                                  \
    {                                                                                                                  \
        for (const auto& [m, n] : {std::pair{1, 1}, {5, 3}, {9, 7}, {7, 202}}) {                                       \
            for (int other : {1, -2}) {                                                                                \
                const Storage storage = {Storage::full, ' ', m, n, 0, 0, m + 1};                                       \
                check<T>(storage, 'N', [&](auto& a, auto& x, auto& y, T alpha, T beta) {                               \
                    Vector<T> x2(a.m, other, 0), y2(a.n, 1, 0);                                                        \
                    zqr_blas_r7v_##name(&a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, x2.data(), &x2.inc,     \
                        &beta, y.data(), &y.inc, y2.data(), &y2.inc);                                                  \
                });                                                                                                    \
                check<T>(storage, 'C', [&](auto& a, auto& x, auto& y, T alpha, T beta) {                               \
                    Vector<T> x1(a.n, 1, 0), y1(a.m, other, 0);                                                        \
                    zqr_blas_r7v_##name(&a.m, &a.n, &alpha, a.data(), &a.lda, x1.data(), &x1.inc, x.data(), &x.inc,     \
                        &beta, y1.data(), &y1.inc, y.data(), &y.inc);                                                  \
                });                                                                                                    \
            }                                                                                                          \
        }                                                                                                              \
    }
TWO_PRODUCTS(sgem2vu, float)
TWO_PRODUCTS(dgem2vu, double)
TWO_PRODUCTS(cgem2vc, Cx<float>)
TWO_PRODUCTS(zgem2vc, Cx<double>)
TWO_PRODUCTS(cgem2vc_f, Cx<float>)
TWO_PRODUCTS(zgem2vc_f, Cx<double>)

#define GBMV(l, T)                                                                                                     \
    TEST(Gbmv, l)                                                                                                      \
    {                                                                                                                  \
        const int shapes[][4] = {{1, 1, 0, 0}, {9, 9, 0, 0}, {9, 9, 1, 2}, {20, 20, 3, 4}, {20, 20, 9, 8},             \
            {5, 20, 2, 1}, {20, 5, 1, 2}, {12, 17, 30, 2}, {17, 12, 2, 30}, {17, 12, 5, 0}};                           \
        for (const auto& [m, n, kl, ku] : shapes) {                                                                    \
            for (const char* trans : {"N", "T", "C"}) {                                                                \
                check<T>({Storage::band, ' ', m, n, kl, ku, kl + ku + 2}, *trans, [&](auto& a, auto& x, auto& y, T alpha, T beta) { \
                    zqr_blas_r7v_##l##gbmv(trans, &a.m, &a.n, &a.kl, &a.ku, &alpha, a.data(), &a.lda, x.data(), &x.inc, \
                        &beta, y.data(), &y.inc);                                                                      \
                });                                                                                                    \
            }                                                                                                          \
        }                                                                                                              \
    }
ZQR_SDCZ(GBMV)

// Orders that make blocks of every width, with and without rows outside them.
#define TRIANGLES(T, symv, spmv, sbmv)                                                                                       \
    TEST(Symmetric, symv)                                                                                              \
    {                                                                                                                  \
        for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 13, 22}) {                                                               \
            for (char uplo : {'U', 'L'}) {                                                                             \
                check<T>({Storage::full, uplo, n, n, 0, 0, n + 1}, 'N', [](auto& a, auto& x, auto& y, T alpha, T beta) { \
                    zqr_blas_r7v_##symv(&a.uplo, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(),    \
                        &y.inc);                                                                                       \
                });                                                                                                    \
                check<T>({Storage::packed, uplo, n, n, 0, 0, 0}, 'N', [](auto& a, auto& x, auto& y, T alpha, T beta) { \
                    zqr_blas_r7v_##spmv(&a.uplo, &a.n, &alpha, a.data(), x.data(), &x.inc, &beta, y.data(), &y.inc);   \
                });                                                                                                    \
                for (int k : {0, 1, 2, 5, n}) {                                                                        \
                    check<T>({Storage::band, uplo, n, n, uplo == 'L' ? k : 0, uplo == 'U' ? k : 0, k + 1}, 'N',        \
                        [&](auto& a, auto& x, auto& y, T alpha, T beta) {                                              \
                            zqr_blas_r7v_##sbmv(&a.uplo, &a.n, &k, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta,  \
                                y.data(), &y.inc);                                                                     \
                        });                                                                                            \
                }                                                                                                      \
            }                                                                                                          \
        }                                                                                                              \
    }
TRIANGLES(float, xssymv, sspmv, ssbmv)
TRIANGLES(double, xdsymv, dspmv, dsbmv)
TRIANGLES(Cx<float>, chemv, chpmv, chbmv)
TRIANGLES(Cx<double>, zhemv, zhpmv, zhbmv)

// Column ranges, each with a cleared vector of its own, add up to the product.
TEST(Symmetric, ColumnRangesAddUp)
{
    const int n = 13, one = 1, two = 2;
    const double alpha = 0.5, zero = 0;
    for (const char* uplo : {"U", "L"}) {
        Matrix<double> a({Storage::full, *uplo, n, n, 0, 0, n}, 0);
        Vector<double> x(n, 1, 0), y(n, 1, 0);
        std::vector<double> sum(n);
        for (const auto& [from, to] : {std::pair{1, 6}, {7, 7}, {8, 13}, {13, 12}}) {
            std::vector<double> part(n + 1, 100);
            zqr_blas_r7v_xdsymv_kernel(uplo, &n, &from, &to, &alpha, a.data(), &n, x.data(), &one, part.data());
            for (int i = 0; i < n; i++) {
                const bool written = *uplo == 'U' ? i < to : i >= from - 1;
                if (written) sum[i] += part[i];
                else EXPECT_EQ(part[i], 100);
            }
        }
        zqr_blas_r7v_xdsymv(uplo, &n, &alpha, a.data(), &n, x.data(), &one, &zero, y.data(), &one);
        for (int i = 0; i < n; i++) EXPECT_NEAR(sum[i], y[i], 1e-13);

        const std::vector<double> before = y.copy();
        zqr_blas_r7v_xdsymv_kernel(uplo, &n, &one, &n, &zero, a.data(), &n, x.data(), &two, y.data());
        EXPECT_EQ(y.copy(), before);
    }
}
