// Solutions of tridiagonal systems: with the factors of the general and of the positive definite factorization, and of
// small general systems at once.
#include "lapack/tridiagonal.h"
#include "common/memory.h"
#include "zqr/blas.h"
#include <algorithm>
#include <limits>

namespace zqr::lapack {
namespace {

// Divides by the diagonal. Many right-hand sides multiply by its reciprocals instead, if there is memory for them and
// none overflows.
template <class D> class Diagonal {
    const D* d;
    const bool conjugate;
    const Work<D> reciprocals;
    // Declared after the reciprocals because its initializer tests them, and members are
    // initialized in the order of their declaration.
    bool finite;

public:
    Diagonal(int n, const D* d, int nrhs, bool conjugate = false)
        : d(d), conjugate(conjugate), reciprocals(nrhs < 4 ? 0 : n), finite(nrhs >= 4 && reciprocals)
    {
        for (int i = 0; i < n && finite; i++) {
            reciprocals[i] = quotient(D(1), (*this)[i]);
            // An infinity or a NaN fails this comparison. One such reciprocal, as from a zero on
            // the diagonal, ends the loop, and divide() then takes true quotients in every row,
            // not just in that one.
            finite = magnitude(reciprocals[i]) <= std::numeric_limits<Real<D>>::max();
        }
    }

    ZQR_INLINE D operator[](int i) const { return conjugate ? conj(d[i]) : d[i]; }
    template <class T, int columns> ZQR_INLINE Row<T, columns> divide(const Row<T, columns>& x, int i) const
    {
        if (!finite) return quotient(x, (*this)[i]);
        if constexpr (is_complex<D>) return reciprocals[i] * x;
        else return x.scaled(reciprocals[i]);
    }
};

// Row i + 1 less m(i) times row i, for n steps, each after an exchange of the two rows if exchanged(i)
template <int columns, class T, class Exchanged>
ZQR_INLINE void eliminate(int n, const T* m, Exchanged exchanged, T* x, int ldx)
{
    // The row still being changed is carried in last and stored once it is final, so each step
    // loads just one new row. With n = 0 the first row is stored as it was.
    auto last = Row<T, columns>::load(x, ldx);
    for (int i = 0; i < n; i++, x++) {
        auto next = Row<T, columns>::load(x + 1, ldx);
        // After the exchange last is the pivot row, which is final, and next the row to be
        // reduced. Rows 5 and 7 with m = 2 become 5 and 7 - 10 = -3, or with an exchange 7 and 5 -
        // 14 = -9.
        if (exchanged(i)) std::swap(last, next);
        last.store(x, ldx);
        last = next - m[i] * last;
    }
    last.store(x, ldx);
}

// Its transpose, from the last step back to the first
template <int columns, class T, class Factor, class Exchanged>
ZQR_INLINE void eliminate_transposed(int n, Factor m, Exchanged exchanged, T* x, int ldx)
{
    x += n;
    auto last = Row<T, columns>::load(x, ldx);
    for (int i = n - 1; i >= 0; i--, x--) {
        // The transpose reverses the order within a step too: first the subtraction, then the
        // exchange. Rows 5 and 7 with m = 2 become -9 and 7, or with an exchange 7 and -9.
        auto next = Row<T, columns>::load(x - 1, ldx) - m(i) * last;
        if (exchanged(i)) std::swap(last, next);
        last.store(x, ldx);
        last = next;
    }
    last.store(x, ldx);
}

// x(i) = divide(x(i) - first(i) * the result before - second(i) * the one before that, i) for n rows, upwards with
// way -1
template <int columns, int way, class T, class First, class Second, class Divide>
ZQR_INLINE void substitute(int n, First first, Second second, Divide divide, T* x, int ldx)
{
    using Numbers = Row<T, columns>;
    // The first two rows are handled apart since they have fewer predecessors. So first(i) is not
    // called for the starting row, nor second(i) for the starting two, where the callers' indices
    // would leave their arrays. n must be at least 1.
    int i = way > 0 ? 0 : n - 1;
    Numbers before = divide(Numbers::load(x + i, ldx), i);
    before.store(x + i, ldx);
    if (n == 1) return;
    i += way;
    Numbers last = divide(Numbers::load(x + i, ldx) - first(i) * before, i);
    last.store(x + i, ldx);
    for (int rows = n - 2; rows > 0; rows--) {
        i += way;
        const Numbers next = divide(Numbers::load(x + i, ldx) - first(i) * last - second(i) * before, i);
        next.store(x + i, ldx);
        before = last;
        last = next;
    }
}

template <class T>
void gtts2(const int* itrans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du, const T* du2,
           const int* ipiv, T* b, const int* ldb)
{
    if (*n <= 0 || *nrhs <= 0) return;
    // itrans 0 means the matrix itself, 1 its transpose, and any other value the conjugate
    // transpose, which for real T is the same as 1.
    const bool conjugate = is_complex<T> && *itrans != 0 && *itrans != 1;
    const Diagonal<T> diagonal(*n, d, *nrhs, conjugate);
    // ipiv counts from 1, so the value i + 1 means that row i stayed in place. Any other value is
    // taken as an exchange with row i + 1.
    const auto exchanged = [=](int i) { return ipiv[i] != i + 1; };
    by_columns(*nrhs, b, *ldb, [&, n = *n, ldb = *ldb]<int columns>(T* x) {
        if (*itrans == 0) {
            // The matrix is L U with the exchanges inside L, so L is undone first and U second.
            // For the transpose below, both the order and the directions are reversed.
            eliminate<columns>(n - 1, dl, exchanged, x, ldb);
            const auto divide = [&](const auto& t, int i) {
                // A complex column by itself takes true quotients in this row.
                const bool alone = is_complex<T> && columns == 1 && i == n - 2;
                return alone ? quotient(t, d[i]) : diagonal.divide(t, i);
            };
            substitute<columns, -1>(n, [=](int i) { return du[i]; }, [=](int i) { return du2[i]; }, divide, x, ldb);
        } else {
            const auto factor = [=](T t) { return conjugate ? conj(t) : t; };
            // Row i of the transposed U holds the elements above the diagonal in column i of U,
            // hence the indices i - 1 and i - 2.
            substitute<columns, 1>(n, [=](int i) { return factor(du[i - 1]); },
                                   [=](int i) { return factor(du2[i - 2]); },
                                   [&](const auto& t, int i) { return diagonal.divide(t, i); }, x, ldb);
            eliminate_transposed<columns>(n - 1, [=](int i) { return factor(dl[i]); }, exchanged, x, ldb);
        }
    });
}

template <class T, auto scal>
void ptts2(bool conjugate_forward, const int* n, const int* nrhs, const Real<T>* d, const T* e, T* b, const int* ldb)
{
    // A single row is only scaled, with ldb as the stride from one right-hand side to the next.
    // The check after it then returns.
    if (*n == 1) {
        const Real<T> t = 1 / d[0];
        scal(nrhs, &t, b, ldb);
    }
    if (*n < 2 || *nrhs <= 0) return;
    const Diagonal<Real<T>> diagonal(*n, d, *nrhs);
    // e is stored once but used in both passes, and exactly one of them takes its conjugate: the
    // forward pass for U^H D U, the backward pass for L D L^H.
    const auto factor = [=](int i, bool forward) { return forward == conjugate_forward ? conj(e[i]) : e[i]; };
    by_columns(*nrhs, b, *ldb, [&, n = *n, ldb = *ldb]<int columns>(T* x) {
        using Numbers = Row<T, columns>;
        recur<columns, 1>(1, n - 1, x, ldb, [&](int i, const Numbers& t, const Numbers& last) {
            return t - factor(i - 1, true) * last;
        });
        // The forward pass leaves out D. The last row is divided here, since it has no successor,
        // and the others on the way back, each before the multiple of the finished row below it is
        // subtracted.
        diagonal.divide(Numbers::load(x + n - 1, ldb), n - 1).store(x + n - 1, ldb);
        recur<columns, -1>(n - 2, n - 1, x, ldb, [&](int i, const Numbers& t, const Numbers& last) {
            return diagonal.divide(t, i) - factor(i, false) * last;
        });
    });
}

template <class T, auto scal>
void ptts2_real(const int* n, const int* nrhs, const T* d, const T* e, T* b, const int* ldb)
{
    // The flag makes no difference for real elements.
    ptts2<T, scal>(false, n, nrhs, d, e, b, ldb);
}

// iuplo 1: U^H D U, else L D L^H
template <class T, auto scal>
void ptts2_complex(const int* iuplo, const int* n, const int* nrhs, const Real<T>* d, const T* e, T* b, const int* ldb)
{
    ptts2<T, scal>(*iuplo == 1, n, nrhs, d, e, b, ldb);
}

// Returns the number of the first pivot that is zero, or 0.
template <class R>
ZQR_INLINE int solve_general(int n, int nrhs, R* dl, R* d, R* du, R* b, int ldb)
{
    // The multipliers need a buffer of their own because dl is overwritten with the second
    // superdiagonal of U. A full buffer is applied to b before the elimination goes on.
    constexpr int most = 64;  // steps before the right-hand sides follow
    R m[most];
    bool swapped[most];
    int zero = 0;
    for (int first = 0; first < n - 1 && !zero;) {
        int steps = 0;
        for (int i = first; i < n - 1 && steps < most; i++, steps++) {
            // Written as a negation so that a NaN in either element leads to the exchange.
            const bool swap = swapped[steps] = !(std::abs(d[i]) >= std::abs(dl[i]));
            if (!swap) {
                // Without an exchange dl[i] is no larger than d[i], so here both are zero and the
                // column has no pivot. steps is not increased, so b receives only the steps
                // completed before.
                if (d[i] == 0) {
                    zero = i + 1;
                    break;
                }
                m[steps] = dl[i] / d[i];
                d[i + 1] -= m[steps] * du[i];
                if (i < n - 2) dl[i] = 0;
            } else {
                m[steps] = d[i] / dl[i];
                d[i] = dl[i];
                // The old d[i + 1] moves up into du[i], whose own old value is needed first. With
                // d = (1, 4), dl = 2 and du = 3, m is 0.5, and the result is d = (2, 3 - 0.5 * 4 =
                // 1) and du = 4.
                const R next = d[i + 1];
                d[i + 1] = du[i] - m[steps] * next;
                if (i < n - 2) {
                    // The exchange brings a third element into row i. It is kept in dl[i], and the
                    // row below gets its multiple in place of the zero it had there. In the last
                    // step there is no such column.
                    dl[i] = du[i + 1];
                    du[i + 1] = -(m[steps] * dl[i]);
                }
                du[i] = next;
            }
        }
        // Steps count from the start of the block, hence b + first. The last row written is not
        // final yet: the next block loads it again as its first.
        by_columns(nrhs, b + first, ldb, [&]<int columns>(R* x) {
            eliminate<columns>(steps, m, [&](int i) { return swapped[i]; }, x, ldb);
        });
        first += steps;
    }
    if (zero) return zero;
    // The loop checks pivots up to the last but one, so the last is checked here, before anything
    // is divided by it.
    if (d[n - 1] == 0) return n;
    by_columns(nrhs, b, ldb, [&]<int columns>(R* x) {
        // dl now holds the second superdiagonal of U, not the multipliers.
        substitute<columns, -1>(n, [=](int i) { return du[i]; }, [=](int i) { return dl[i]; },
                                [=](const auto& t, int i) { return quotient(t, d[i]); }, x, ldb);
    });
    return 0;
}

// info is 0 or the number of the zero pivot, counted from 1. In the latter case b is left partly
// eliminated, not solved.
template <class R>
void gtsv(const int* n, const int* nrhs, R* dl, R* d, R* du, R* b, const int* ldb, int* info)
{
    *info = *n > 0 ? solve_general(*n, *nrhs, dl, d, du, b, *ldb) : 0;
}

#define GTTS2(p, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##gtts2, gtts2<T>)
ZQR_SDCZ(GTTS2)
#define GTSV(p, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##gtsv_small, gtsv<T>)
ZQR_SD(GTSV)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_sptts2, ptts2_real<float, zqr_blas_sscal>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_dptts2, ptts2_real<double, zqr_blas_dscal>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_cptts2, ptts2_complex<Cx<float>, zqr_blas_csscal>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_zptts2, ptts2_complex<Cx<double>, zqr_blas_zdscal>)

} // namespace
} // namespace zqr::lapack
