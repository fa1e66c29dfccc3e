// The kernels must add in a fixed order: their results are compared bit for bit with those of plain loops.
#include "../level2/operands.h"
#include "common/division.h"
#include <functional>
#include <string>

#define COMPLEX(l, T) KERNEL(l##trsmlln) KERNEL(l##trsmlun) KERNEL(l##trsmlt) KERNEL(l##trsmrn) KERNEL(l##trsmrt)
ZQR_CZ(COMPLEX)
KERNEL(strsmlln) KERNEL(strsmlt) KERNEL(strsm_i) KERNEL(dtrsm_i)

namespace {

// Adds the terms in one, two or three running sums, joins these, and then adds the terms left over
// one at a time. No terms give 0.
template <class T> T add_up(const std::vector<T>& terms, int sums)
{
    // Three sums take four terms a round, the second sum getting two of them. Six terms give ((t0
    // + (t1 + t3)) + t2) + t4 + t5.
    const size_t period = sums == 3 ? 4 : sums;
    T first = 0, second = 0, third = 0;
    size_t k = 0;
    for (; k + period <= terms.size(); k += period) {
        first += terms[k];
        if (sums > 1) second += terms[k + 1];
        if (sums > 2) third += terms[k + 2], second += terms[k + 3];
    }
    if (sums > 1) first = (first + second) + third;
    for (; k < terms.size(); k++) first += terms[k];
    return first;
}

struct Options {
    bool left, upper, unit;
    char trans;
    bool odd;  // a right-hand side that belongs to no group of four
};

// factor(j, k) is what x[k] counts in equation j.
template <class T> void solve(Options o, int order, std::function<T(int, int)> factor, T* x, int inc)
{
    // The first unknown comes first for a lower triangle on the left or an upper one on the right;
    // transposing reverses that.
    const bool forward = o.left == (o.upper == (o.trans != 'N')), is_double = sizeof(Real<T>) == 8;
    const int three = o.trans == 'C' ? 1 : 3;
    const auto place = [&](int i) { return forward ? i : order - 1 - i; };
    for (int start = 0, size; start < order; start += size) {
        // On the left, unknowns are solved in blocks of four, then two, then one: seven make 4 + 2
        // + 1. On the right they go singly.
        size = !o.left ? 1 : order - start >= 4 ? 4 : order - start >= 2 ? 2 : 1;
        for (int i = start; i < start + size; i++) {
            const int j = place(i);
            const auto term = [&](int k) { return factor(j, k) * x[k * inc]; };
            // Terms of unknowns solved before this block are kept apart from those of the block
            // itself, as the two are added differently. Earlier ones are listed by rising index
            // even when solving backwards.
            std::vector<T> earlier, own;
            for (int k = 0; k < order; k++)
                if (forward ? k < start : k >= order - start) earlier.push_back(term(k));
            for (int k = start; k < i; k++) own.push_back(term(place(k)));
            T b = x[j * inc];
            if (!o.left && !is_complex<T>) {
                if (o.trans != 'N' && !forward) std::reverse(earlier.begin(), earlier.end());
                // Subtracting term by term rounds differently from subtracting their sum, so this
                // cannot be merged with the other branch.
                for (T t : earlier) b -= t;
            } else {
                // Three sums occur only in double precision: on the left for an unknown solved
                // singly, on the right for an odd side with more than five unknowns. Conjugation
                // brings them down to one.
                const int sums = o.left ? is_double && size == 1 ? three : 1
                               : is_double ? o.odd && order > 5 ? three : 1 : o.trans == 'N' ? 1 : 2;
                T sum = add_up(earlier, sums);
                const bool apart = (is_double || (is_complex<T> ? !o.unit : o.trans == 'N')) &&
                                   (size == 2 || !forward || own.size() == 3);
                // The nearest term may go straight to b. In the fourth equation of a forward block
                // in double precision, b loses own[2] first and then own[1] + (own[0] + sum).
                if (apart && !own.empty()) b = b - own.back(), own.pop_back();
                for (T t : own) sum = t + sum;
                b = b - sum;
            }
            // Multiplying by the reciprocal can round differently from a division, and the
            // comparison is exact.
            x[j * inc] = o.unit ? b : b * zqr::quotient(T(1), factor(j, j));
        }
    }
}

template <class T> void check(Routine* kernel, const std::string& options)
{
    for (const char* diag : {"N", "U"})
        for (int order : {1, 2, 3, 4, 5, 6, 7, 9, 15, 32})
            for (int others : {3, 6, 17}) {
                Options o{options[0] == 'L', options[1] == 'U', *diag == 'U', options[2]};
                if (sizeof(T) == 16 && o.trans == 'C' && !o.unit) continue;  // has reciprocals of its own
                const int m = o.left ? order : others, n = o.left ? others : order, lda = order + 1, ldb = m + 1;
                std::vector<T> a(lda * order), b(ldb * n);
                for (T& t : a) t = number<T>() * T(0.25);
                for (T& t : b) t = number<T>();
                for (int i = 0; i < order; i++) a[i * (lda + 1)] = number<T>() + T(2);
                // On the left without transposition equation j is row j of A, on the right it is
                // column j; transposing swaps the two.
                const auto factor = [&](int j, int k) {
                    const T t = o.left == (o.trans == 'N') ? a[j + k * lda] : a[k + j * lda];
                    return o.trans == 'C' ? conj(t) : t;
                };
                auto want = b;
                for (int i = 0; i < others; i++) {
                    // With six right-hand sides, either the last two or the first two fall outside
                    // a group of four. With three, all of them do.
                    o.odd = o.upper == (o.trans == 'N') ? i >= (others & -4) : i < others % 4;
                    // On the left each column of B is a system of its own, on the right each row,
                    // whose unknowns lie ldb apart.
                    solve<T>(o, order, factor, &want[o.left ? i * ldb : i], o.left ? 1 : ldb);
                }
                const T one = 1;
                kernel(&options[0], &options[1], &options[2], diag, &m, &n, &one, a.data(), &lda, b.data(), &ldb);
                // All of B is compared, with the spare row under each column, and even the sign of
                // a zero counts.
                EXPECT_FALSE(memcmp(b.data(), want.data(), b.size() * sizeof(T)))
                    << options << diag << ' ' << order << " unknowns, " << others << ' ' << sizeof(T);
            }
}

TEST(TrsmSmall, AddsInAFixedOrder)
{
#define CHECK(l, T)                                                                           \
    check<T>(zqr_blas_r7v_##l##trsmlln, "LLN"), check<T>(zqr_blas_r7v_##l##trsmlun, "LUN");   \
    for (const char* o : {"LUT", "LLT", "LUC", "LLC"}) check<T>(zqr_blas_r7v_##l##trsmlt, o); \
    for (const char* o : {"RUN", "RLN"}) check<T>(zqr_blas_r7v_##l##trsmrn, o);               \
    for (const char* o : {"RUT", "RLT", "RUC", "RLC"}) check<T>(zqr_blas_r7v_##l##trsmrt, o);
    ZQR_CZ(CHECK)
    check<float>(zqr_blas_r7v_strsmlln, "LLN");
    // These kernels are for real numbers, where C would only repeat T.
    for (const char* o : {"LUT", "LLT"}) check<float>(zqr_blas_r7v_strsmlt, o);
    // The _i kernels are held to this order for triangles on the right only.
    for (const char* o : {"RUN", "RLN", "RUT", "RLT"}) {
        check<float>(zqr_blas_r7v_strsm_i, o);
        check<double>(zqr_blas_r7v_dtrsm_i, o);
    }
}
} // namespace
