// Every product y := alpha op(A) x + beta y, compared with a plain loop in wide numbers.
#include "tests/memory.h"
#include "operands.h"

// Multiplies matrices of every storage form by vectors and compares the result with a plain double
// loop in Wide. check builds the operands, works out the whole expected storage of y, and hands a
// callback the operands in which each test wraps its own routine. The callbacks also bring
// routines with other duties, such as kernels without beta or two products at once, down to the
// one product that check knows. Triangles and bands need no loop of their own, since Matrix gives
// the value of any element i, j. Separate tests cover failing memory requests and products split
// into column ranges.
KERNEL(xsgemv) KERNEL(xdgemv) KERNEL(xcgemv) KERNEL(xzgemv)
KERNEL(zgemvn) KERNEL(zgemvt) KERNEL(zgemvc) KERNEL(zgemv_n_any) KERNEL(zgemv_t_any) KERNEL(zgemv_c_any)
KERNEL(scgemv) KERNEL(scgemv_pst) KERNEL(dzgemv) KERNEL(dzgemv_pst)
KERNEL(sgem2vu) KERNEL(dgem2vu) KERNEL(cgem2vc) KERNEL(zgem2vc) KERNEL(cgem2vc_f) KERNEL(zgem2vc_f)
KERNEL(sgbmv) KERNEL(dgbmv) KERNEL(cgbmv) KERNEL(zgbmv)
KERNEL(xssymv) KERNEL(xdsymv) KERNEL(chemv) KERNEL(zhemv) KERNEL(xdsymv_kernel)
KERNEL(ssbmv) KERNEL(dsbmv) KERNEL(chbmv) KERNEL(zhbmv)
KERNEL(sspmv) KERNEL(dspmv) KERNEL(chpmv) KERNEL(zhpmv)

namespace {

const int sizes[][2] = {{1, 1}, {1, 9}, {2, 3}, {3, 2}, {5, 4}, {9, 1}, {8, 8}, {13, 15}, {40, 7}};

// What the letter of a transposition means; only for real numbers is everything but 'N' the same.
char meaning(char trans) { return strchr("Nn", trans) ? 'N' : strchr("Tt", trans) ? 'T' : 'C'; }

// Calls call(a, x, y, alpha, beta) for increments, addresses and scalars of all kinds. A may be real among complex
// vectors; op is 'N', 'T' or 'C'.
template <class T, class A = T, class Call> void check(const Storage& storage, char op, Call call)
{
    // rows and columns are those of op(A), so rows is the length of y and columns that of x.
    const bool flip = op != 'N';
    const int rows = flip ? storage.n : storage.m, columns = flip ? storage.m : storage.n;
    // A step of 0 is among them: then all rows meet in one element of y, or one element of x
    // serves all columns.
    const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 2}, {3, 1}, {-1, 1}, {-2, -3}, {1, 0}, {0, 1}};
    const T nan = narrow<T>({NAN, NAN}), some = number<T>(), other = number<T>();
    const T scalars[][2] = {{some, 1}, {1, 0}, {some, other}, {0, other}, {0, 0}, {0, 1}};
    int shift = rand() % 64;
    // The offset moves on by 4 bytes, modulo 16, at each call, so the matrix, x and y of one round
    // never share an offset.
    const auto address = [&] { return (shift = (shift + 5) % 64) % 4 * 4; };
    for (const auto& [incx, incy] : increments) {
        if (incy == 0 && rows > 50) continue;  // beta to that power leaves the range
        for (const auto& [alpha, beta] : scalars) {
            Matrix<A> a(storage, address());
            Strided<T> x(columns, incx, address()), y(rows, incy, address());
            // With beta 0 the old y must not be read, and NaN would show it.
            for (int i = 0; i < rows && beta == 0; i++) y[i] = nan;

            std::vector<Wide> want;
            // The expected values cover the gaps of y as well as its elements, so that stray
            // writes are found too.
            for (T t : y.copy()) want.push_back(wide(t));
            for (int i = 0; i < rows; i++) {
                // With step 0 the place is the same for every i, so it is scaled by beta once for
                // each row before any product is added.
                Wide& w = want[y.place(i)];
                w = beta == 0 ? Wide(0) : w * wide(beta);
            }
            for (int i = 0; i < rows && !(alpha == 0); i++) {
                Wide sum = 0;
                for (int j = 0; j < columns; j++) {
                    // Only the indices are exchanged for a transposed matrix; the conjugate comes
                    // in the next line.
                    const Wide e = flip ? a(j, i) : a(i, j);
                    sum += (op == 'C' ? conj(e) : e) * wide(x[j]);
                }
                want[y.place(i)] += wide(alpha) * sum;
            }

            call(a, x, y, alpha, beta);
            bool right = y.surroundings_kept();
            const std::vector<T> got = y.copy();  // with NaN between the elements
            for (size_t k = 0; k < got.size(); k++) {
                // A gap is right if it still holds NaN. A NaN in place of a number fails, as near
                // compares false with it.
                const bool untouched = std::isnan(want[k].re) && std::isnan(wide(got[k]).re);
                // With step 0 one element collects the terms of all rows, and the tolerance grows
                // with them.
                right &= untouched || near(got[k], want[k], columns * (incy ? 1 : rows));
            }
            ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << storage.m << " x " << storage.n << ' ' << op
                               << storage.uplo << " increments " << incx << ' ' << incy << " alpha "
                               << (double)wide(alpha).re << " beta " << (double)wide(beta).re;
        }
    }
}

template <class T> void check_gemv(Routine gemv)
{
    for (const auto& [m, n] : sizes) {
        // Letters outside N, n, T and t, such as x, are expected to act like C.
        for (char trans : {'N', 'n', 'T', 't', 'C', 'x'}) {
            const Storage storage = {Storage::full, ' ', m, n, 0, 0, m + 2};
            check<T>(storage, meaning(trans), [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                gemv(&trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(), &y.inc);
            });
        }
    }
}
TEST(Products, Gemv)
{
    check_gemv<float>(zqr_blas_r7v_xsgemv);
    check_gemv<double>(zqr_blas_r7v_xdgemv);
    check_gemv<Cx<float>>(zqr_blas_r7v_xcgemv);
    check_gemv<Cx<double>>(zqr_blas_r7v_xzgemv);
}

// The kernels that only add leave beta to their callers and begin at the address passed.
TEST(Products, DoubleComplexKernels)
{
    struct {
        char op;
        Routine *unit, *any;
    } const kernels[] = {{'N', zqr_blas_r7v_zgemvn, zqr_blas_r7v_zgemv_n_any},
        {'T', zqr_blas_r7v_zgemvt, zqr_blas_r7v_zgemv_t_any}, {'C', zqr_blas_r7v_zgemvc, zqr_blas_r7v_zgemv_c_any}};
    for (const auto& [m, n] : sizes) {
        for (const auto& [op, unit, any] : kernels) {
            const Storage storage = {Storage::full, ' ', m, n, 0, 0, m};
            check<Cx<double>>(storage, op, [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {
                // This does the caller's part: y is scaled first, and for beta 0 it is set to 0
                // rather than multiplied, since it holds NaN then.
                for (int i = 0; i < y.n; i++) y[i] = beta == 0 ? 0 : y[i] * beta;
                if (alpha == 0) return;
                Routine* const kernel = x.inc == 1 && y.inc == 1 ? unit : any;
                // The address of element 0 is passed instead of data(), as with a negative step
                // the two differ. The letter and beta are given as "?" and null, for the kernel
                // gets neither from this call.
                kernel("?", &a.m, &a.n, &alpha, a.data(), &a.lda, &x[0], &x.inc, nullptr, &y[0], &y.inc);
            });
        }
    }
    // No rows but one column: the sum is empty and y keeps its value, with null for the matrix and
    // x.
    const int none = 0, one = 1;
    Cx<double> y = 3, alpha = 1;
    zqr_blas_r7v_zgemvt("T", &none, &one, &alpha, nullptr, &one, nullptr, &one, nullptr, &y, &one);
    EXPECT_TRUE(y == 3);
}

template <class T> void check_mixed_gemv(Routine gemv, Routine gemv_pst)
{
    for (const auto& [m, n] : sizes) {
        for (char trans : {'n', 'C'}) {
            const Storage storage = {Storage::full, ' ', m, n, 0, 0, m + 2};
            check<Cx<T>, T>(storage, meaning(trans), [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {
                gemv(&trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(), &y.inc);
            });
            // Splits the work in two: a call with alpha 0 only applies beta, and the other routine
            // then adds the product without a beta. Together they must equal the single call
            // above.
            check<Cx<T>, T>(storage, meaning(trans), [&](auto& a, auto& x, auto& y, auto alpha, auto beta) {
                const Cx<T> none = 0;
                gemv(&trans, &a.m, &a.n, &none, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(), &y.inc);
                if (alpha == 0) return;
                gemv_pst(&trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, nullptr, y.data(), &y.inc);
            });
        }
    }
}
TEST(Products, RealMatrixComplexVectors)
{
    check_mixed_gemv<float>(zqr_blas_r7v_scgemv, zqr_blas_r7v_scgemv_pst);
    check_mixed_gemv<double>(zqr_blas_r7v_dzgemv, zqr_blas_r7v_dzgemv_pst);
}

TEST(Products, WithoutWorkMemory)
{
    const int n = 5, one = 1;
    const Cx<double> alpha = 1, beta = 0;
    Strided<double> a(n * n, 1, 0);
    Strided<Cx<double>> x(n, 1, 0);
    Cx<double> y[3][n];
    for (int k = 0; k < 3; k++) {
        // k = 0 sets no limit in practice, k = 1 allows no request and k = 2 allows one. The first
        // round supplies the result that the other two must match.
        memory::requests = 0, memory::left = k ? k - 1 : INT_MAX;  // none, the first, the second
        zqr_blas_r7v_dzgemv("T", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y[k], &one);
        // Nothing may stay allocated, also when the second request fails after the first one
        // succeeded.
        EXPECT_EQ(memory::held, 0);
        for (int i = 0; i < n; i++) EXPECT_NEAR(y[k][i].im, y[0][i].im, 1e-14);
    }
    // The limit outlives this test, so it has to be lifted for the ones after it.
    memory::left = INT_MAX;
}

// Each of the two products in turn is the one that is looked at.
template <class T> void check_gem2v(Routine gem2v)
{
    for (const auto& [m, n] : {std::pair{1, 1}, {5, 3}, {9, 7}, {7, 202}}) {
        for (int inc : {1, -2}) {
            const Storage storage = {Storage::full, ' ', m, n, 0, 0, m + 1};
            check<T>(storage, 'N', [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                // One call computes A x1 and the conjugate transpose of A times x2, with the same
                // alpha and beta. Here the second product only needs valid operands: x2 has m
                // elements and y2 has n.
                Strided<T> x2(a.m, inc, 0), y2(a.n, 1, 0);
                gem2v(&a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, x2.data(), &x2.inc, &beta, y.data(),
                    &y.inc, y2.data(), &y2.inc);
            });
            check<T>(storage, 'C', [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                // Now the roles change: the first product gets the spare vectors, and check looks
                // at the second one. Its x has m elements, because op is C.
                Strided<T> x1(a.n, 1, 0), y1(a.m, inc, 0);
                gem2v(&a.m, &a.n, &alpha, a.data(), &a.lda, x1.data(), &x1.inc, x.data(), &x.inc, &beta, y1.data(),
                    &y1.inc, y.data(), &y.inc);
            });
        }
    }
}
TEST(Products, TwoAtOnce)
{
    check_gem2v<float>(zqr_blas_r7v_sgem2vu);
    check_gem2v<double>(zqr_blas_r7v_dgem2vu);
    check_gem2v<Cx<float>>(zqr_blas_r7v_cgem2vc);
    check_gem2v<Cx<float>>(zqr_blas_r7v_cgem2vc_f);
    check_gem2v<Cx<double>>(zqr_blas_r7v_zgem2vc);
    check_gem2v<Cx<double>>(zqr_blas_r7v_zgem2vc_f);
}

template <class T> void check_gbmv(Routine gbmv)
{
    // The numbers are m, n, kl and ku. Some bands are wider than the matrix, such as 30 diagonals
    // below the main one of 12 rows, so that a column range must be cut off at the edge.
    const int shapes[][4] = {{1, 1, 0, 0}, {9, 9, 0, 0}, {9, 9, 1, 2}, {20, 20, 3, 4}, {20, 20, 9, 8}, {5, 20, 2, 1},
        {20, 5, 1, 2}, {12, 17, 30, 2}, {17, 12, 2, 30}, {17, 12, 5, 0}};
    for (const auto& [m, n, kl, ku] : shapes) {
        for (char trans : {'N', 'T', 'C'}) {
            // A band takes kl + ku + 1 rows, and one more leaves a gap after each column.
            const Storage storage = {Storage::band, ' ', m, n, kl, ku, kl + ku + 2};
            check<T>(storage, trans, [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                gbmv(&trans, &a.m, &a.n, &a.kl, &a.ku, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(),
                    &y.inc);
            });
        }
    }
}
TEST(Products, Gbmv)
{
    check_gbmv<float>(zqr_blas_r7v_sgbmv);
    check_gbmv<double>(zqr_blas_r7v_dgbmv);
    check_gbmv<Cx<float>>(zqr_blas_r7v_cgbmv);
    check_gbmv<Cx<double>>(zqr_blas_r7v_zgbmv);
}

// The orders n make blocks of every width, with and without rows outside them.
template <class T> void check_triangles(Routine symv, Routine spmv, Routine sbmv)
{
    for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 13, 22}) {
        for (char uplo : {'U', 'L'}) {
            check<T>({Storage::full, uplo, n, n, 0, 0, n + 1}, 'N', [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                symv(&uplo, &n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(), &y.inc);
            });
            check<T>({Storage::packed, uplo, n, n, 0, 0, 0}, 'N', [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                spmv(&uplo, &n, &alpha, a.data(), x.data(), &x.inc, &beta, y.data(), &y.inc);
            });
            // k = n is one diagonal more than the triangle has, so this band holds the whole
            // triangle.
            for (int k : {0, 1, 2, 5, n}) {
                // Only the side that is stored has diagonals besides the main one: below it for L,
                // above it for U.
                const Storage band = {Storage::band, uplo, n, n, uplo == 'L' ? k : 0, uplo == 'U' ? k : 0, k + 1};
                check<T>(band, 'N', [&](auto& a, auto& x, auto& y, T alpha, T beta) {
                    sbmv(&uplo, &n, &k, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta, y.data(), &y.inc);
                });
            }
        }
    }
}
TEST(Products, SymmetricAndHermitian)
{
    check_triangles<float>(zqr_blas_r7v_xssymv, zqr_blas_r7v_sspmv, zqr_blas_r7v_ssbmv);
    check_triangles<double>(zqr_blas_r7v_xdsymv, zqr_blas_r7v_dspmv, zqr_blas_r7v_dsbmv);
    check_triangles<Cx<float>>(zqr_blas_r7v_chemv, zqr_blas_r7v_chpmv, zqr_blas_r7v_chbmv);
    check_triangles<Cx<double>>(zqr_blas_r7v_zhemv, zqr_blas_r7v_zhpmv, zqr_blas_r7v_zhbmv);
}

// Column ranges, each with a cleared vector of its own, add up to the product.
TEST(Products, ColumnRangesAddUp)
{
    const int n = 13, one = 1, two = 2;
    const double alpha = 0.5, zero = 0;
    for (const char* uplo : {"U", "L"}) {
        Matrix<double> a({Storage::full, *uplo, n, n, 0, 0, n}, 0);
        Strided<double> x(n, 1, 0), y(n, 1, 0);
        std::vector<double> sum(n);
        // Ranges count from 1 and include both ends. The last one, 13 to 12, is empty.
        for (const auto& [from, to] : {std::pair{1, 6}, {7, 7}, {8, 13}, {13, 12}}) {
            // 100 is a mark: rows that the kernel owns must lose it, or it would end up in the
            // sum, and the others must keep it.
            std::vector<double> part(n, 100);
            zqr_blas_r7v_xdsymv_kernel(uplo, &n, &from, &to, &alpha, a.data(), &n, x.data(), &one, part.data());
            for (int i = 0; i < n; i++) {
                // Columns up to "to" of an upper triangle reach rows 1 to "to"; those of a lower
                // one reach from "from" down to n. This holds for the empty range too, which still
                // clears its rows.
                const bool written = *uplo == 'U' ? i < to : i >= from - 1;
                if (written) sum[i] += part[i];
                else EXPECT_EQ(part[i], 100);
            }
        }
        zqr_blas_r7v_xdsymv(uplo, &n, &alpha, a.data(), &n, x.data(), &one, &zero, y.data(), &one);
        for (int i = 0; i < n; i++) EXPECT_NEAR(sum[i], y[i], 1e-13);

        const std::vector<double> before = y.copy();
        // With alpha 0 the kernel returns before it clears anything, so y keeps the product from
        // above.
        zqr_blas_r7v_xdsymv_kernel(uplo, &n, &one, &n, &zero, a.data(), &n, x.data(), &two, y.data());
        EXPECT_EQ(y.copy(), before);
    }
}
} // namespace
