// The merge step of the divide-and-conquer singular value decomposition.
#include "lapack/auxiliaries.h"
#include "services/core.h"
#include "zqr/blas.h"
#include "zqr/lapack.h"
#include <cmath>

namespace zqr::lapack {
namespace {

const int one = 1;

#define ROUTINES(l, T)                                         \
    template <> struct Routines<T> {                           \
        static constexpr auto copy = zqr_blas_##l##copy;       \
        static constexpr auto gemm = zqr_blas_##l##gemm;       \
        static constexpr auto nrm2 = zqr_blas_##l##nrm2;       \
        static constexpr auto lamc3 = zqr_lapack_##l##lamc3;   \
        static constexpr auto lascl = zqr_lapack_##l##lascl;   \
        static constexpr auto lacpy = zqr_lapack_##l##lacpy;   \
        static constexpr auto lasd4 = zqr_lapack_ps_r7v_##l##lasd4; \
        static constexpr auto sign = zqr_serv_##l##_sign;      \
    };
template <class R> struct Routines;
ZQR_SD(ROUTINES)

// Element i, j of a matrix, counted from 1
template <class R> struct Matrix {
    R* a;
    const int* ld;

    ZQR_INLINE R& operator()(int i, int j) const { return a[i - 1 + (j - 1) * *ld]; }
};

// c = a b, or c += a b, with m rows, n columns and k terms
template <class R> ZQR_INLINE void multiply(int m, int n, int k, const R* a, const int* lda, const R* b, const int* ldb,
                                            bool add, R* c, const int* ldc)
{
    const R alpha = 1, beta = add;
    Routines<R>::gemm("N", "N", &m, &n, &k, &alpha, a, lda, b, ldb, &beta, c, ldc);
}

ZQR_INLINE int wrong_argument(int nl, int nr, int sqre, int k, int ldq, int ldu, int ldu2, int ldvt, int ldvt2)
{
    const int n = nl + nr + 1, m = n + sqre;
    if (k < 1 || k > n) return 4;
    if (ldq < k) return 7;
    if (ldu < n) return 10;
    if (ldu2 < n) return 12;
    if (ldvt < m) return 14;
    if (ldvt2 < m) return 16;
    return nl < 1 ? 1 : nr < 1 ? 2 : sqre != 0 && sqre != 1 ? 3 : 0;
}

// Both halves have been transformed so that the singular values d are the roots of a secular equation with the poles
// dsigma and the vector z. Its singular vectors, times those of the halves in u2 and vt2, are the result. Columns 2 on
// of u2 are in three groups of ctot columns: those of the upper half, of the lower one, and of both.
template <class R, char letter>
void lasd3(const int* nl_, const int* nr_, const int* sqre_, const int* k_, R* d, R* q_, const int* ldq, R* dsigma,
           R* u_, const int* ldu, R* u2_, const int* ldu2, R* vt_, const int* ldvt, R* vt2_, const int* ldvt2,
           const int* idxc, const int* ctot, R* z, int* info)
{
    using Call = Routines<R>;
    const int nl = *nl_, nr = *nr_, k = *k_, n = nl + nr + 1, m = n + *sqre_;
    const int wrong = wrong_argument(nl, nr, *sqre_, k, *ldq, *ldu, *ldu2, *ldvt, *ldvt2);
    *info = -wrong;
    if (wrong) {
        const char name[] = {letter, 'L', 'A', 'S', 'D', '3', 0};
        return zqr_serv_xerbla(name, &wrong, 6);
    }
    const Matrix<R> q{q_, ldq}, u{u_, ldu}, u2{u2_, ldu2}, vt{vt_, ldvt}, vt2{vt2_, ldvt2};

    if (k == 1) {
        d[0] = std::abs(z[0]);
        Call::copy(&m, vt2_, ldvt2, vt_, ldvt);
        for (int i = 0; i < n; i++) u_[i] = z[0] > 0 ? u2_[i] : -u2_[i];
        return;
    }

    // Sums are rounded to the working precision on machines that calculate in a wider one.
    for (int i = 0; i < k; i++) dsigma[i] = Call::lamc3(&dsigma[i], &dsigma[i]) - dsigma[i];
    Call::copy(&k, z, &one, q_, &one);
    R rho = Call::nrm2(&k, z, &one);
    const R unit = 1;
    const int zero = 0;
    Call::lascl("G", &zero, &zero, &rho, &unit, &k, &one, z, &k, info, 1);
    rho *= rho;
    for (int j = 1; j <= k; j++) {
        Call::lasd4(&k, &j, dsigma, z, &u(1, j), &rho, &d[j - 1], &vt(1, j), info);
        if (*info) return;
    }

    // The z whose exact roots these are: its singular vectors are orthogonal.
    for (int i = 0; i < k; i++) z[i] = (&u(1, k))[i] * (&vt(1, k))[i];
    for (int j = 0; j < k - 1; j++) {
        const R *const difference = &u(1, j + 1), *const sum = &vt(1, j + 1);
        const auto factors = [&](int from, int to, R pole) {
            for (int i = from; i < to; i++) z[i] *= difference[i] * sum[i] / (dsigma[i] - pole) / (dsigma[i] + pole);
        };
        factors(0, j + 1, dsigma[j + 1]);
        factors(j + 1, k, dsigma[j]);
    }
    for (int i = 0; i < k; i++) {
        const R root = std::sqrt(std::abs(z[i]));
        z[i] = Call::sign(&root, &q_[i]);
    }

    // Left vectors
    for (int i = 1; i <= k; i++) {
        R *const left = &u(1, i), *const right = &vt(1, i), *const result = &q(1, i);
        for (int j = 0; j < k; j++) {
            right[j] = z[j] / left[j] / right[j];
            left[j] = dsigma[j] * right[j];
        }
        left[0] = -1;
        const R norm = Call::nrm2(&k, left, &one);
        result[0] = left[0] / norm;
        for (int j = 1; j < k; j++) result[j] = left[idxc[j] - 1] / norm;
    }
    const int upper = ctot[0], lower = ctot[1], both = ctot[2], first_both = 2 + upper + lower;
    if (k == 2) multiply(n, k, k, u2_, ldu2, q_, ldq, false, u_, ldu);
    else {
        if (upper > 0) multiply(nl, k, upper, &u2(1, 2), ldu2, &q(2, 1), ldq, false, u_, ldu);
        if (both > 0) multiply(nl, k, both, &u2(1, first_both), ldu2, &q(first_both, 1), ldq, upper > 0, u_, ldu);
        if (upper <= 0 && both <= 0) Call::lacpy("F", &nl, &k, u2_, ldu2, u_, ldu, 1);
        Call::copy(&k, q_, ldq, &u(nl + 1, 1), ldu);
        multiply(nr, k, lower + both, &u2(nl + 2, 2 + upper), ldu2, &q(2 + upper, 1), ldq, false, &u(nl + 2, 1), ldu);
    }

    // Right vectors, as rows
    for (int i = 1; i <= k; i++) {
        const R* const right = &vt(1, i);
        const R norm = Call::nrm2(&k, right, &one);
        q(i, 1) = right[0] / norm;
        for (int j = 2; j <= k; j++) q(i, j) = right[idxc[j - 1] - 1] / norm;
    }
    if (k == 2) return multiply(k, m, k, q_, ldq, vt2_, ldvt2, false, vt_, ldvt);
    multiply(k, nl + 1, 1 + upper, q_, ldq, vt2_, ldvt2, false, vt_, ldvt);
    if (first_both <= *ldvt2)
        multiply(k, nl + 1, both, &q(1, first_both), ldq, &vt2(first_both, 1), ldvt2, true, vt_, ldvt);
    // The first row of the lower half moves next to its group.
    const int first_lower = 1 + upper;
    if (first_lower > 1) {
        for (int i = 1; i <= k; i++) q(i, first_lower) = q(i, 1);
        for (int i = nl + 2; i <= m; i++) vt2(first_lower, i) = vt2(1, i);
    }
    multiply(k, nr + *sqre_, 1 + lower + both, &q(1, first_lower), ldq, &vt2(first_lower, nl + 2), ldvt2, false,
             &vt(1, nl + 2), ldvt);
}

ZQR_EXPORT_AS(zqr_lapack_ps_r7v_slasd3, lasd3<float, 'S'>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_dlasd3, lasd3<double, 'D'>)

} // namespace
} // namespace zqr::lapack
