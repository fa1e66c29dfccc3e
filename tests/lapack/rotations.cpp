/*
 * Compares routines that apply plane rotations and small reflectors with their formulas written
 * out element by element. Each check draws random operands, applies the formula to a copy, calls
 * the routine and compares whole arrays, so writes into gaps show up too. The coefficients are
 * unrelated random numbers, not true sines and cosines, because the arithmetic alone is tested.
 * Results have to agree bit for bit, except for reflectors of order above 10, which get a
 * tolerance.
 */
#include "../blas/level2/operands.h"
#include "zqr/lapack.h"

namespace {

#define ROTATIONS(l, T)                                                                                             \
    DECLARE(zqr_lapack_ps_r7v_##l##lasr_lvf) DECLARE(zqr_lapack_ps_r7v_##l##lasr_lvb)                               \
    DECLARE(zqr_lapack_ps_r7v_##l##lasr_ltf) DECLARE(zqr_lapack_ps_r7v_##l##lasr_ltb)                               \
    DECLARE(zqr_lapack_ps_r7v_##l##lasr_lbf) DECLARE(zqr_lapack_ps_r7v_##l##lasr_lbb)                               \
    DECLARE(zqr_lapack_ps_r7v_##l##lartv) DECLARE(zqr_lapack_ps_r7v_##l##rot2) DECLARE(zqr_lapack_ps_r7v_##l##rot3)
ZQR_SDCZ(ROTATIONS)

template <class T> T times(Real<T> c, T x)
{
    // Scaling each part by the real c takes one rounding per part; a full complex product would
    // bring in extra terms with zero.
    if constexpr (is_complex<T>) return {c * x.re, c * x.im};
    else return c * x;
}

template <class T> void check_sequences(std::initializer_list<Routine*> routines)
{
    for (int m : {0, 1, 2, 3, 9})
        for (int n : {0, 1, 2, 3, 5, 8, 13, 16, 17, 37}) {
            // The kinds are matched to the routines by position: two per letter, forward before
            // backward. The list passed in has to keep the order vf, vb, tf, tb, bf, bb.
            auto kind = "vtb";
            bool forward = true;
            for (Routine* rotate : routines) {
                // Two spare rows of random numbers per column take part in the comparison and must
                // come back unchanged.
                const int lda = m + 2;
                const auto c = numbers<Real<T>>(std::max(m - 1, 0)), s = numbers<Real<T>>(c.size());
                auto a = numbers<T>(lda * n), expected = a;
                for (int i = 0; i < m - 1; i++) {
                    // Rotation k belongs to the same pair of rows in both directions; backward
                    // merely starts from the last one, k = m - 2.
                    const int k = forward ? i : m - 2 - i;
                    for (int j = 0; j < n; j++) {
                        // Rows paired for m = 3: v turns (0, 1) then (1, 2), t turns (0, 1) then
                        // (0, 2), b turns (0, 2) then (1, 2).
                        T& p = expected[(*kind == 't' ? 0 : k) + j * lda];
                        T& q = expected[(*kind == 'b' ? m - 1 : k + 1) + j * lda];
                        // Both results need the old p, so the new one waits until q is done.
                        const T new_p = times(c[k], p) + times(s[k], q);
                        q = times(c[k], q) - times(s[k], p);
                        p = new_p;
                    }
                }
                rotate(&m, &n, c.data(), s.data(), a.data(), &lda);
                ASSERT_TRUE(same(a, expected)) << m << 'x' << n << ' ' << *kind << forward;
                forward = !forward;
                // Forward is true again after a backward routine, which is when the next letter
                // begins.
                if (forward) kind++;
            }
        }
}

TEST(Rotations, Sequences)
{
#define CHECK(l, T)                                                                                 \
    check_sequences<T>({zqr_lapack_ps_r7v_##l##lasr_lvf, zqr_lapack_ps_r7v_##l##lasr_lvb,           \
                        zqr_lapack_ps_r7v_##l##lasr_ltf, zqr_lapack_ps_r7v_##l##lasr_ltb,           \
                        zqr_lapack_ps_r7v_##l##lasr_lbf, zqr_lapack_ps_r7v_##l##lasr_lbb});
    ZQR_SDCZ(CHECK)
}

template <class T> void check_vectors(Routine* rotate)
{
    // With both steps 0 all rotations work on the same two elements, each on the result of the one
    // before, so they cannot be done side by side.
    struct { int incx, incy, incc; } steps[] = {{1, 1, 1}, {2, 3, 4}, {0, 0, 1}, {-1, 2, 1}, {1, 1, 2}};
    for (auto [incx, incy, incc] : steps)
        for (int n : {0, 1, 2, 3, 4, 9}) {
            // The largest step is 4, so n * 4 + 1 elements hold all cases, n = 0 included.
            auto x = numbers<T>(n * 4 + 1), y = numbers<T>(n * 4 + 1), expected_x = x, expected_y = y;
            const auto c = numbers<Real<T>>(n * 4 + 1);
            const auto s = numbers<T>(n * 4 + 1);
            for (int i = 0; i < n; i++) {
                // A negative step starts at the far end: for n = 4 and incx = -1 the indices run
                // 3, 2, 1, 0.
                T &xi = expected_x[(incx < 0 ? i - n + 1 : i) * incx], &yi = expected_y[i * incy];
                const T si = s[i * incc], new_x = times(c[i * incc], xi) + si * yi;
                // The old xi is still needed here, and s enters conjugated, unlike in the line for
                // x.
                yi = times(c[i * incc], yi) - conj(si) * xi;
                xi = new_x;
            }
            rotate(&n, x.data(), &incx, y.data(), &incy, c.data(), s.data(), &incc);
            ASSERT_TRUE(same(x, expected_x) && same(y, expected_y)) << n << ' ' << incx;
        }
}

TEST(Rotations, Vectors)
{
#define CHECK_VECTORS(l, T) check_vectors<T>(zqr_lapack_ps_r7v_##l##lartv);
    ZQR_SDCZ(CHECK_VECTORS)
}

template <class T> void check_reflectors(Routine* reflect_2, Routine* reflect_3)
{
    // One reflector serves all lengths: t is the weighted sum across the vectors times tau, and
    // each vector then loses t times its conjugated weight, with weight 1 for the first.
    const T tau = number<T>(), v = number<T>(), w = number<T>();
    for (int n : {0, 1, 2, 3, 4, 5, 11}) {
        const auto x = numbers<T>(n), y = numbers<T>(n), z = numbers<T>(n);
        for (bool third : {false, true}) {
            auto a = x, b = y, c = z, expected_a = x, expected_b = y, expected_c = z;
            for (int i = 0; i < n; i++) {
                T t = v * y[i] + x[i];
                if (third) t += w * z[i];
                t = t * tau;
                expected_a[i] -= t;
                expected_b[i] -= t * conj(v);
                if (third) expected_c[i] -= t * conj(w);
            }
            if (third) reflect_3(&n, a.data(), nullptr, b.data(), nullptr, c.data(), nullptr, &tau, &v, &w);
            else reflect_2(&n, a.data(), nullptr, b.data(), nullptr, &tau, &v);
            ASSERT_TRUE(same(a, expected_a) && same(b, expected_b) && same(c, expected_c)) << n << third;
        }
    }
}

TEST(Reflectors, OfOrder2And3)
{
#define CHECK_REFLECTORS(l, T) check_reflectors<T>(zqr_lapack_ps_r7v_##l##rot2, zqr_lapack_ps_r7v_##l##rot3);
    ZQR_SDCZ(CHECK_REFLECTORS)
}

template <class T, class Reflect> void check_any_order(Reflect reflect)
{
    const auto check = [=](bool left, int order, int lines, bool overlapping) {
        // With ldc 0 all columns of c are one and the same, so the result depends on the order of
        // reads and writes.
        const int m = left ? order : lines, n = left ? lines : order, ldc = overlapping ? 0 : m + 1;
        const auto v = numbers<T>(order);
        const T tau = number<T>();
        auto c = numbers<T>((m + 1) * n + m), expected = c, work = numbers<T>(lines);
        // A line is what one reflection changes: a column of c from the left, a row from the
        // right. Element i runs along it.
        const auto at = [&](int line, int i) -> T& { return expected[left ? i + line * ldc : line + i * ldc]; };
        for (int line = 0; line < lines; line++) {
            if (order == 1) {
                // For order 1 the whole reflection is a single factor, computed before it meets
                // the element, which rounds differently from the general formula.
                at(line, 0) = (T(1) - conj(v[0]) * (tau * v[0])) * at(line, 0);
                continue;
            }
            // From the left the sum takes conj(v) and the update v, from the right the other way
            // round. v[0] is used as given and not taken to be 1.
            const auto u = [&](int i) { return left ? conj(v[i]) : v[i]; };
            T sum = u(0) * at(line, 0);
            for (int i = 1; i < order; i++) sum += u(i) * at(line, i);
            for (int i = 0; i < order; i++) at(line, i) -= tau * conj(u(i)) * sum;
        }
        reflect(left ? "l" : "x", &m, &n, v.data(), &tau, c.data(), &ldc, work.data());
        // Up to order 10 the order of operations is fixed to the bit; orders 11 and 20 have to be
        // near only.
        if (order <= 10) ASSERT_TRUE(same(c, expected)) << left << order << ' ' << lines;
        else
            for (size_t i = 0; i < c.size(); i++) ASSERT_TRUE(near(c[i], wide(expected[i]), 2 * order)) << i;
    };
    for (bool left : {false, true}) {
        for (int order : {1, 2, 3, 10, 11, 20})
            for (int lines : {0, 1, 2, 3, 8}) check(left, order, lines, false);
        // From the left each line reflects what the line before left behind. From the right all
        // three elements of a line coincide, so the sum must be complete before the first is
        // changed.
        check(left, 3, 3, true);
    }
    // A zero tau means no change, so the routine must return before it touches v, c or the
    // workspace, all null here.
    const T zero = 0;
    const int n = 3;
    reflect("L", &n, &n, nullptr, &zero, nullptr, &n, nullptr);
}

TEST(Reflectors, OfAnyOrder)
{
    check_any_order<double>(zqr_lapack_ps_r7v_dlarfx);
    check_any_order<Cx<float>>(zqr_lapack_ps_r7v_clarfx);
}

} // namespace
