// Products straight from the caller's arrays, for shapes too thin to be worth packing and for want of memory.
//
// Either the rows of C lie in the lanes and take one step of the inner dimension after the other, or the steps
// lie in the lanes and each sum ends in one number. The order of additions is fixed for every pair of options;
// which elements of C are worked on together is not.
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"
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

// Packs of the scalars and signs that a loop uses, so that none is put together again in every turn.
template <class T> struct Scalars {
    Pack<T> alpha, beta;
    bool read;  // C

    // C = beta C + alpha s, where C is not read if beta is zero.
    template <class Place> ZQR_INLINE void finish(Place at, T* c, Pack<T> s) const
    {
        Pack<T> r = s * alpha;
        if (read) r = at.load(c) * beta + r;
        at.store(c, r);
    }
};
template <class T> struct Conjugation {
    Pack<T> signs = {};

    explicit Conjugation(Op op) { if constexpr (is_complex<T>) if (op == Op::conjugated) signs = all(T(0, -0.0)); }
    ZQR_INLINE Pack<T> operator()(Pack<T> a) const
    {
        using Bits = decltype(a.v < a.v);
        if constexpr (is_complex<T>) a.v = (decltype(a.v))((Bits)a.v ^ (Bits)signs.v);
        return a;
    }
};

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

    ZQR_INLINE Scalars<T> scalars() const { return {all(alpha), all(beta), !(beta == 0)}; }

    // ---- Rows in the lanes

    // A block of op(A), stored by columns, and where its product goes.
    struct Block {
        int rows, steps;
        const TA* a;
        int lda, l;
        T* c;
    };

    // How steps add up: one by one to C, to a sum of their own that C receives, or to one that is the whole product,
    // which alpha and beta are applied to then. Else beta has been applied to C, and alpha goes to B.
    enum Way { to_c, apart, complete };

    // Multiplies the first steps of a block by some columns of B.
    template <int steps, int columns, Way way> ZQR_INLINE void update(const Block& x, int j) const
    {
        const Scalars<T> scalars = this->scalars();
        const Conjugation<T> conjugate(opb);
        const TA* a = x.a;
        const int lda = x.lda, ldc = this->ldc;
        const int to_step = opb == Op::plain ? 1 : ldb, to_column = opb == Op::plain ? ldb : 1;
        const T* b = this->b + x.l * to_step + j * to_column;
        Pack<T> f[columns][steps];
        for (int i = 0; i < columns; i++)
            for (int q = 0; q < steps; q++) {
                f[i][q] = conjugate(gather(b + i * to_column + q * to_step, 0));
                if (way != complete) f[i][q] = f[i][q] * scalars.alpha;
            }
        T* c = x.c + j * ldc;
        sweep<T>(x.rows, 0, [&](auto at) {
            for (int i = 0; i < columns; i++) {
                const auto product = [&](int q) __attribute__((always_inline)) {
                    return times<TA>(factors(at, a + q * lda), f[i][q]);
                };
                Pack<T> sum = product(0);
                if (way != apart) sum = (way == to_c ? at.load(c + i * ldc) : Pack<T>{}) + sum;
                for (int q = 1; q < steps; q++) sum += product(q);
                if (way == apart) sum += at.load(c + i * ldc);
                if (way == complete) scalars.finish(at, c + i * ldc, sum);
                else at.store(c + i * ldc, sum);
            }
        });
    }

    template <int columns, Way way> void update_all(Block x, int j) const
    {
        const auto take_four = [&] { x.steps -= 4, x.l += 4, x.a += 4 * x.lda; };
        if constexpr (way == to_c) {
            // Double complex numbers add up in two halves of eight.
            if (sizeof(T) == 16 && opa == Op::plain)
                while (x.steps >= 8) {
                    update<4, columns, to_c>(x, j), take_four();
                    update<4, columns, apart>(x, j), take_four();
                }
            while (x.steps >= 4) update<4, columns, to_c>(x, j), take_four();
        }
        if (x.steps == 3) update<3, columns, way>(x, j);
        if (x.steps == 2) update<2, columns, way>(x, j);
        if (x.steps == 1) update<1, columns, way>(x, j);
    }

    template <Way way> void by_rows() const
    {
        // Few steps: C is what moves, in long runs. Many: a block of A stays near for all columns.
        constexpr int room = 65536 / sizeof(TA), columns = is_complex<T> ? 2 : 4;
        const int block = k < 8 ? room : 512;
        const int height = std::min(m, block / std::min(k, 8)), depth = std::max(8, block / height & ~7);
        TA copy[room];
        for (int l = 0; l < k; l += depth)
            for (int i = 0; i < m; i += height) {
                Block x = {std::min(height, m - i), std::min(depth, k - l), block_at(opa, a, lda, i, l), lda, l, c + i};
                if (opa != Op::plain) {
                    each_element<Op::transposed>(x.rows, x.steps, x.a, lda, [&](int r, int q, TA t) {
                        copy[r + q * x.rows] = opa == Op::conjugated ? conj(t) : t;
                    });
                    x.a = copy, x.lda = x.rows;
                }
                int j = 0;
                for (; j + columns <= n; j += columns) update_all<columns, way>(x, j);
                for (; j < n; j++) update_all<1, way>(x, j);
            }
    }

    // ---- Steps in the lanes

    // Adds some steps of a row of op(A) times columns of a plain B to C: several are multiplied at a time, but added
    // one by one.
    template <int columns> void add_row(const TA* row, int steps, int l, int i, int j) const
    {
        const Pack<T> alpha = all(this->alpha);
        const int ldb = this->ldb;
        const T* b = this->b + l + j * ldb;
        T* c = this->c + i + j * ldc;
        Pack<T> sums[columns];
        for (int x = 0; x < columns; x++) sums[x] = load1(c + x * ldc);
        sweep<T>(steps, 0, [&](auto at) {
            for (int x = 0; x < columns; x++) {
                const Pack<T> p = times<TA>(factors(at, row), at.load(b + x * ldb) * alpha);
                sums[x] += p;
                if (at.whole && p.size == 4) sums[x].v += exchange<1>(p.v);
                if (at.whole && p.size > 1) sums[x].v += exchange<2>(p.v);
                if (at.whole && p.size == 4) sums[x].v += exchange<3>(p.v);
            }
        });
        for (int x = 0; x < columns; x++) store1(c + x * ldc, sums[x]);
    }

    void few_rows() const
    {
        constexpr int room = 1024;
        TA row[room];
        for (int l = 0; l < k; l += room)
            for (int i = 0; i < m; i++) {
                const int steps = std::min(room, k - l);
                for (int q = 0; q < steps; q++) row[q] = a[i + (l + q) * lda];
                int j = 0;
                for (; j + 4 <= n; j += 4) add_row<4>(row, steps, l, i, j);
                for (; j < n; j++) add_row<1>(row, steps, l, i, j);
            }
    }

    // The steps' lanes are aligned to one address: B's column, or the column of A for the tile's last row.
    template <int rows, int columns, bool b_plain> ZQR_INLINE void tile(int i, int j) const
    {
        const Conjugation<TA> conjugate_a(opa);
        const Conjugation<T> conjugate_b(opb);
        const int lda = this->lda, ldb = this->ldb;
        const TA* a = this->a + i * lda;
        const T* b = this->b + (b_plain ? j * ldb : j);
        int lead = 0;
        if (b_plain && (is_complex<T> || columns == 1)) lead = peel(b);
        else if constexpr (std::is_same_v<T, TA>) lead = peel(a + (rows - 1) * lda);
        Pack<T> sums[columns * rows] = {};
        sweep<T>(k, lead, [&](auto at) {
            for (int x = 0; x < columns; x++) {
                const Pack<T> bx = conjugate_b(b_plain ? at.load(b + x * ldb) : at.load(b + x, ldb));
                for (int r = 0; r < rows; r++) {
                    Pack<T> ar = factors(at, a + r * lda);
                    if constexpr (is_complex<TA>) ar = conjugate_a(ar);
                    sums[x * rows + r] += times<TA>(ar, bx);
                }
            }
        }, sums);
        const Scalars<T> scalars = this->scalars();
        for (int x = 0; x < columns; x++)
            for (int r = 0; r < rows; r++) scalars.finish(At<T, false>{i + r}, c + (j + x) * ldc, sums[x * rows + r]);
    }

    // Both operands transposed, real: the steps add up in groups of four, for a pair of columns from the last to the
    // first, for an odd last column from the first to the last, which doubles do in two sums.
    template <bool pair> void groups(int i, int j) const
    {
        const int ldb = this->ldb, k = this->k;
        const TA* a = this->a + i * lda;
        const T* b = this->b + j;
        const auto at = [&](int l) __attribute__((always_inline)) {
            const T* bl = b + l * ldb;
            if constexpr (!pair) return all(a[l]) * load1(bl);
            else if constexpr (sizeof(T) == 8) return all(a[l]) * load(bl);
            else return all(a[l]) * Pack<T>{(typename Pack<T>::Vector)Doubles{load8(bl)}};
        };
        const auto group = [&](int l) __attribute__((always_inline)) {
            return pair ? at(l + 3) + at(l + 2) + at(l + 1) + at(l) : at(l) + at(l + 1) + at(l + 2) + at(l + 3);
        };
        Pack<T> s = {}, odd = {};
        int l = 0;
        if (!pair && sizeof(T) == 8)
            for (; l + 8 <= k; l += 8) s += group(l), odd += group(l + 4);
        s += odd;
        for (; l + 4 <= k; l += 4) s += group(l);
        for (; l < k; l++) s += at(l);
        const At<T, false> row{i};
        const Scalars<T> scalars = this->scalars();
        scalars.finish(row, c + j * ldc, s);
        if (pair) scalars.finish(row, c + (j + 1) * ldc, Pack<T>{exchange<sizeof(T) / 4>(s.v)});
    }

    template <int rows> void row_block(int i) const
    {
        constexpr int few = std::min(rows, 2);
        int j = 0;
        if constexpr (!is_complex<T>)
            for (; j + 2 <= n; j += 2)
                for (int r = 0; r < rows; r += few) {
                    if (opb == Op::plain) tile<few, 2, true>(i + r, j);
                    else for (int x = r; x < r + few; x++) groups<true>(i + x, j);
                }
        for (; j < n; j++) {
            if (opb == Op::plain) tile<rows, 1, true>(i, j);
            else if constexpr (is_complex<T>)
                for (int r = 0; r < rows; r += few) tile<few, 1, false>(i + r, j);
            else
                for (int r = 0; r < rows; r++) groups<false>(i + r, j);
        }
    }

    template <auto scale> void run() const
    {
        if (m <= 0 || n <= 0) return;
        const bool a_conjugated = opa == Op::conjugated, b_conjugated = opb == Op::conjugated;
        if (opa == Op::plain || (b_conjugated && !a_conjugated)) {
            if (!(beta == 1)) scale(&m, &n, &beta, c, &ldc);
            if (k <= 0) return;
            if (sizeof(T) < 16 && opa == Op::plain && opb == Op::plain && m < 4 && n > 3) few_rows();
            else by_rows<to_c>();
        } else if (k > 0 && k < 4) by_rows<complete>();  // too few steps for lanes or groups
        else {
            int i = 0;
            for (; i + 4 <= m; i += 4) row_block<4>(i);
            if (i + 2 <= m) row_block<2>(i), i += 2;
            if (i < m) row_block<1>(i);
        }
    }
};

template <class TA, class T, auto scale>
void gemm_pst(const char* transa, const char* transb, const int* m, const int* n, const int* k, const T* alpha,
              const TA* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    const Product<TA, T> p{op<TA>(transa), op<T>(transb), *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
    p.template run<scale>();
}
} // namespace

#define PST(name, TA, l, T) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##name##gemm_pst, gemm_pst<TA, T, zqr_blas_r7v_##l##gemm_mscale>)
#define SAME(l, T) PST(l, T, l, T)
ZQR_SDCZ(SAME)
PST(sc, float, c, Cx<float>)
PST(dz, double, z, Cx<double>)

} // namespace zqr
