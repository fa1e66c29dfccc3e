// Products straight from the caller's arrays, for shapes too thin to be worth packing and for want of memory.
//
// Either the rows of C lie in the lanes and take one step of the inner dimension after the other, or the steps
// lie in the lanes and each sum ends in one number. The order of additions is fixed for every pair of options;
// which elements of C are worked on together is not.
#include "blas/gemm/gemm.h"
#include "blas/gemm/pack.h"
#include "common/simd.h"
#include <algorithm>
#include <type_traits>

namespace zqr {
namespace {

// Numbers of A as factors of T: a real one stands for both parts of a complex one.
template <class T, bool whole, class TA> ZQR_INLINE Pack<T> factors(At<T, whole> at, const TA* a)
{
    using Vector = typename Pack<T>::Vector;
    if constexpr (std::is_same_v<T, TA>) return at.load(a);
    else if constexpr (whole && sizeof(T) == 8) {
        const auto two = (Vector)Doubles{load8(a + at.i)};
        return {__builtin_shufflevector(two, two, 0, 0, 1, 1)};
    } else return {Vector{a[at.i], a[at.i]}};
}
template <class TA, class T> ZQR_INLINE Pack<T> times(Pack<T> a, Pack<T> b)
{
    if constexpr (is_complex<TA>) return a * b;
    else return {a.v * b.v};
}

// Flips the sign of imaginary parts if `on`.
template <class T> ZQR_INLINE Pack<T> conj_if(bool on, Pack<T> a)
{
    if constexpr (!is_complex<T>) return a;
    else {
        using Bits = decltype(a.v < a.v);
        return {(decltype(a.v))((Bits)a.v ^ (Bits)all(on ? T(0, -0.0) : T(0)).v)};
    }
}

template <class TA, class T> struct Product {
    Op opa, opb;
    int m, n, k;
    T alpha;
    const TA* a;
    int lda;
    const T* b;
    int ldb;
    T beta;
    T* c;
    int ldc;

    // C = beta C + alpha s, where C is not read if beta is zero.
    template <class Place> ZQR_INLINE void finish(Place at, T* c, Pack<T> s) const
    {
        Pack<T> r = s * all(alpha);
        if (!(beta == 0)) r = at.load(c) * all(beta) + r;
        at.store(c, r);
    }

    void scale() const
    {
        const T factor = beta;
        for (int j = 0; j < n; j++) {
            T* to = c + j * ldc;
            sweep<T>(m, 0, [&](auto at) { at.store(to, factor == 0 ? Pack<T>{} : at.load(to) * all(factor)); });
        }
    }

    // ---- Rows in the lanes

    // A block of op(A), stored by columns, and where its product goes.
    struct Block {
        int rows, steps;
        const TA* a;
        int lda, l;
        T* c;
    };

    // Multiplies the first steps of a block by some columns of B. `complete`: there are no other steps, and
    // alpha and beta come last; else beta has been applied to C, and alpha goes to B.
    template <int steps, int columns, bool complete> ZQR_INLINE void update(Block x, int j) const
    {
        const Product p = *this;  // out of reach of the stores to C
        Pack<T> f[columns][steps];
        for (int i = 0; i < columns; i++)
            for (int q = 0; q < steps; q++) {
                const int l = x.l + q, y = j + i;
                const T t = p.opb == Op::plain ? p.b[l + y * p.ldb] : p.b[y + l * p.ldb];
                const T u = p.opb == Op::conjugated ? conj(t) : t;
                f[i][q] = all(complete ? u : p.alpha * u);
            }
        T* c = x.c + j * p.ldc;
        sweep<T>(x.rows, 0, [&](auto at) {
            Pack<T> sum[columns], half[columns];
            for (int i = 0; i < columns; i++) sum[i] = complete ? Pack<T>{} : at.load(c + i * p.ldc);
            for (int q = 0; q < steps; q++) {
                const Pack<T> aq = factors(at, x.a + q * x.lda);
                for (int i = 0; i < columns; i++) {
                    const Pack<T> t = times<TA>(aq, f[i][q]);
                    if (steps < 8 || q < 4) sum[i] += t;
                    else half[i] = q == 4 ? t : half[i] + t;
                }
            }
            for (int i = 0; i < columns; i++) {
                if (steps == 8) sum[i] += half[i];
                if (complete) p.finish(at, c + i * p.ldc, sum[i]);
                else at.store(c + i * p.ldc, sum[i]);
            }
        });
    }

    template <int steps, int columns> void update_all(Block x, int j) const
    {
        for (; x.steps >= steps; x.steps -= steps, x.l += steps, x.a += steps * x.lda)
            update<steps, columns, false>(x, j);
        if constexpr (steps > 1) update_all<steps / 2, columns>(x, j);
    }

    // Most steps at a time. Eight add up in two halves, which only double complex numbers ask for.
    template <int most, bool complete> void by_rows() const
    {
        constexpr int room = 2048, columns = 2;
        const int height = std::min(m, room / std::min(k, 8)), depth = std::max(8, room / height & ~7);
        TA copy[room];
        for (int l = 0; l < k; l += depth)
            for (int i = 0; i < m; i += height) {
                Block x = {std::min(height, m - i), std::min(depth, k - l), a + i + l * lda, lda, l, c + i};
                if (opa != Op::plain) {
                    for (int r = 0; r < x.rows; r++)
                        for (int q = 0; q < x.steps; q++) {
                            const TA t = a[l + q + (i + r) * lda];
                            copy[r + q * x.rows] = opa == Op::conjugated ? conj(t) : t;
                        }
                    x.a = copy, x.lda = x.rows;
                }
                int j = 0;
                if constexpr (complete)
                    for (; j < n; j++) k == 1 ? update<1, 1, true>(x, j) : k == 2 ? update<2, 1, true>(x, j) : update<3, 1, true>(x, j);
                else {
                    for (; j + columns <= n; j += columns) update_all<most, columns>(x, j);
                    if (j < n) update_all<most, 1>(x, j);
                }
            }
    }

    // ---- Steps in the lanes

    // The address that a sum's lanes are aligned to: a column of B, or that of A which belongs to the tile's last row.
    template <int rows, int columns, bool b_plain> ZQR_INLINE void tile(int i, int j) const
    {
        const Product p = *this;
        const TA* a = p.a + i * p.lda;
        const T* b = p.b + (b_plain ? j * p.ldb : j);
        int lead = 0;
        if (b_plain && (is_complex<T> || columns == 1)) lead = peel(b);
        else if constexpr (std::is_same_v<T, TA>) lead = peel(a + (rows - 1) * p.lda);
        Pack<T> sums[columns * rows] = {};
        sweep<T>(p.k, lead, [&](auto at) {
            for (int x = 0; x < columns; x++) {
                const Pack<T> bx = conj_if(p.opb == Op::conjugated, b_plain ? at.load(b + x * p.ldb) : at.load(b + x, p.ldb));
                for (int r = 0; r < rows; r++) {
                    Pack<T> ar = factors(at, a + r * p.lda);
                    if (is_complex<TA>) ar = conj_if(p.opa == Op::conjugated, ar);
                    sums[x * rows + r] += times<TA>(ar, bx);
                }
            }
        }, sums);
        for (int x = 0; x < columns; x++)
            for (int r = 0; r < rows; r++) p.finish(At<T, false>{i + r}, p.c + (j + x) * p.ldc, sums[x * rows + r]);
    }

    // Both operands transposed, real: steps add up in groups of four, in the last of an odd number of columns
    // the other way round.
    void grouped(int i, int j) const
    {
        const Product p = *this;
        const TA* a = p.a + i * p.lda;
        const T* b = p.b + j;
        const auto at = [&](int l) __attribute__((always_inline)) { return a[l] * b[l * p.ldb]; };
        T s = 0, other = 0;
        int l = 0;
        if (j % 2 == 0 && j == p.n - 1) {
            const auto group = [&](int l) __attribute__((always_inline)) { return at(l) + at(l + 1) + at(l + 2) + at(l + 3); };
            if (sizeof(T) == 8)
                for (; l + 8 <= p.k; l += 8) s += group(l), other += group(l + 4);
            s += other;
            for (; l + 4 <= p.k; l += 4) s += group(l);
        } else
            for (; l + 4 <= p.k; l += 4) s += at(l + 3) + at(l + 2) + at(l + 1) + at(l);
        for (; l < p.k; l++) s += at(l);
        p.finish(At<T, false>{i}, p.c + j * p.ldc, load1(&s));
    }

    template <int rows> void row_block(int i) const
    {
        constexpr int columns = is_complex<T> ? 1 : 2;
        int j = 0;
        if (opb == Op::plain) {
            for (; j + columns <= n; j += columns) tile<rows, columns, true>(i, j);
            if (j < n) tile<rows, 1, true>(i, j);
        } else
            for (; j < n; j++) {
                if constexpr (is_complex<T>) tile<rows, 1, false>(i, j);
                else for (int r = 0; r < rows; r++) grouped(i + r, j);
            }
    }

    void run() const
    {
        if (m <= 0 || n <= 0) return;
        const bool a_conjugated = opa == Op::conjugated, b_conjugated = opb == Op::conjugated;
        if (opa == Op::plain || (b_conjugated && !a_conjugated)) {
            if (!(beta == 1)) scale();
            if (k <= 0) return;
            opa == Op::plain && sizeof(T) == 16 ? by_rows<8, false>() : by_rows<4, false>();
        } else if (k > 0 && k < 4) by_rows<4, true>();  // too few steps for lanes or groups
        else {
            int i = 0;
            for (; i + 2 <= m; i += 2) row_block<2>(i);
            if (i < m) row_block<1>(i);
        }
    }
};

template <class TA, class T>
void gemm_pst(const char* transa, const char* transb, const int* m, const int* n, const int* k, const T* alpha,
              const TA* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    Product<TA, T>{op<TA>(transa), op<T>(transb), *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc}.run();
}
} // namespace

#define PST(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_pst, gemm_pst<T, T>)
ZQR_SDCZ(PST)
ZQR_EXPORT_AS(zqr_blas_r7v_scgemm_pst, gemm_pst<float, Cx<float>>)
ZQR_EXPORT_AS(zqr_blas_r7v_dzgemm_pst, gemm_pst<double, Cx<double>>)

} // namespace zqr
