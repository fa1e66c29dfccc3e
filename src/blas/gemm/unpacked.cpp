// Products straight from the caller's arrays, for shapes too thin to be worth packing and for want of memory.
//
// Either the rows of C lie in the lanes and take one step of the inner dimension after the other, or the steps
// lie in the lanes and each sum ends in one number. The order of additions is fixed for every pair of options;
// which elements of C are worked on together is not.
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"
#include "common/simd.h"
#include "trans/tiles.h"
#include <algorithm>
#include <type_traits>

namespace zqr::blas {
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
    bool reads_c, scales_c;

    // C = beta C + alpha s. A beta of 0 does not read C, one of 1 does not multiply it: a complex product would turn
    // infinities into NaN.
    template <class Place> ZQR_INLINE void finish(Place at, T* c, Pack<T> s) const
    {
        Pack<T> r = s * alpha;
        if (reads_c) r = (scales_c ? at.load(c) * beta : at.load(c)) + r;
        at.store(c, r);
    }
};
template <class T> struct Conjugation {
    Pack<T> signs = {};

    explicit Conjugation(Op op) { if constexpr (is_complex<T>) if (op == Op::adjoint) signs = all(T(0, -0.0)); }
    ZQR_INLINE Pack<T> operator()(Pack<T> a) const
    {
        if constexpr (is_complex<T>) a.v = flip(a.v, signs.v);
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
    bool alpha_to_a = false;  // instead of B

    ZQR_INLINE Scalars<T> scalars() const
    {
        return {all(alpha), all(beta), !(beta == 0), !(is_complex<T> && beta == 1)};
    }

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

    // Multiplies the first steps of a block by some columns of B, and goes on to the next.
    template <int steps, int columns, Way way> ZQR_INLINE void update(Block& x, int j) const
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
                if (way != complete && !alpha_to_a) f[i][q] = f[i][q] * scalars.alpha;
            }
        T* c = x.c + j * ldc;
        sweep<T>(x.rows, 0, [&](auto at) {
            Pack<T> row[steps];
            for (int q = 0; q < steps; q++) row[q] = keep(factors(at, a + q * lda));
            for (int i = 0; i < columns; i++) {
                const auto product = [&](int q) __attribute__((always_inline)) { return times<TA>(row[q], f[i][q]); };
                Pack<T> sum = product(0);
                if (way != apart) sum = (way == to_c ? at.load(c + i * ldc) : Pack<T>{}) + sum;
                for (int q = 1; q < steps; q++) sum += product(q);
                if (way == apart) sum += at.load(c + i * ldc);
                if (way == complete) scalars.finish(at, c + i * ldc, sum);
                else at.store(c + i * ldc, sum);
            }
        });
        x.steps -= steps, x.l += steps, x.a += steps * lda;
    }

    template <int columns, Way way> void update_all(Block x, int j) const
    {
        if constexpr (way == to_c) {
            // Two steps of complex rows fill the registers. A column alone waits for memory, which likes to be read in
            // four places.
            constexpr int some = is_complex<T> && columns > 1 ? 2 : 4;
            // Double complex numbers add up in two halves of eight, unless A is transposed.
            if (sizeof(T) == 16 && opa == Op::plain)
                while (x.steps >= 8) {
                    for (int q = 0; q < 4; q += some) update<some, columns, to_c>(x, j);
                    update<4, columns, apart>(x, j);
                }
            while (x.steps >= some) update<some, columns, to_c>(x, j);
        }
        if (way == apart && x.steps == 4) update<4, columns, way>(x, j);
        if (x.steps == 3) update<3, columns, way>(x, j);
        if (x.steps == 2) update<2, columns, way>(x, j);
        if (x.steps == 1) update<1, columns, way>(x, j);
    }

    template <Way way> void by_rows() const
    {
        // Few steps: C is what moves, in long runs. Many: a block of A stays near for all columns.
        constexpr int room = 24576 / sizeof(TA), columns = 4;
        const int block = k < 8 ? room : room / 6;
        const int height = std::min(m, block / std::min(k, 8)), depth = std::max(8, block / height & ~7);
        TA copy[room];
        for (int l = 0; l < k; l += depth)
            for (int i = 0; i < m; i += height) {
                Block x = {std::min(height, m - i), std::min(depth, k - l), block_at(opa, a, lda, i, l), lda, l, c + i};
                const bool scaled = alpha_to_a && !(alpha == 1);
                if (opa != Op::plain || scaled) {
                    each_element(opa, x.rows, x.steps, x.a, lda, [&](int r, int q, TA t) {
                        if constexpr (std::is_same_v<T, TA>) t = scaled ? alpha * t : t;
                        copy[r + q * x.rows] = t;
                    });
                    x.a = copy, x.lda = x.rows;
                }
                int j = 0;
                for (; j + columns <= n; j += columns) update_all<columns, way>(x, j);
                for (; !is_complex<T> && j + 2 <= n; j += 2) update_all<2, way>(x, j);
                for (; j < n; j++) update_all<1, way>(x, j);
            }
    }

    // Few rows, B not plain: C^T = op(B)^T A^T has long ones. If B is conjugated, all are: C^H = B A^H.
    void turned() const
    {
        if constexpr (!std::is_same_v<T, TA>) by_rows<to_c>();
        else {
            constexpr int width = 4096 / sizeof(T);
            T rows[3 * width];
            const bool conjugate = opb == Op::adjoint, negative = alpha == -1;  // -1 is cheaper with C than with B
            const auto turn = [=](T t) { t = conjugate ? conj(t) : t; return negative ? -t : t; };
            const T factor = negative ? 1 : turn(alpha);
            for (int j = 0; j < n; j += width) {
                const int now = std::min(width, n - j);
                T* c = this->c + j * ldc;
                each_element<Op::plain>(m, now, c, ldc, [&](int i, int x, T t) { rows[x + i * now] = turn(t); });
                const Product p{Op::plain, opb, now, m, k, factor, b + j, ldb, a, lda, 1, rows, now, true};
                p.template by_rows<to_c>();
                each_element<Op::plain>(now, m, rows, now, [&](int x, int i, T t) { c[i + x * ldc] = turn(t); });
            }
        }
    }

    // ---- Steps in the lanes

    // Few rows of A by a plain B: squares of B are turned in the registers, whose lanes then stand for columns of C.
    template <int rows> void few_rows() const
    {
        constexpr int size = Pack<T>::size, columns = 4, squares = columns / size, room = 256;
        using Sums = Pack<T>[squares][rows];
        const Pack<T> alpha = all(this->alpha);
        const int ldb = this->ldb, ldc = this->ldc, rest = n % columns;
        Pack<T> row[room][rows];  // of A, each number in all lanes
        for (int l0 = 0; l0 < k; l0 += room) {
            const int steps = std::min(room, k - l0);
            for (int l = 0; l < steps; l++)
                for (int i = 0; i < rows; i++) row[l][i] = {all(a[i + (l0 + l) * lda]).v};
            for (int j = 0; j < n - rest; j += columns) {
                const T* b = this->b + l0 + j * ldb;
                T* c = this->c + j * ldc;
                int l = 0;
                const auto add_until = [&](int end, Sums& sums) __attribute__((always_inline)) {
                    const auto add = [&](int s, int l, Pack<T> b) __attribute__((always_inline)) {
                        b = b * alpha;
                        for (int i = 0; i < rows; i++) sums[s][i] += times<TA>(row[l][i], b);
                    };
                    for (; l + size <= end; l += size)
                        for (int s = 0; s < squares; s++) {
                            const T* bs = b + l + s * size * ldb;
                            // Four columns read memory in too few places to keep it busy: fetch the next ones too.
                            if (l % (64 / (int)sizeof(T)) < size)
                                for (int x = 0; x < size; x++) __builtin_prefetch(bs + (columns + x) * ldb);
                            const auto turned = transposed(trans::TileAt<T, size>{}.load(bs, ldb));
                            for (int q = 0; q < size; q++) add(s, l + q, turned.row[q]);
                        }
                    for (; l < end; l++)
                        for (int s = 0; s < squares; s++) add(s, l, gather(b + l, ldb, s * size));
                };
                Sums sums;
                for (int s = 0; s < squares; s++)
                    for (int i = 0; i < rows; i++) sums[s][i] = gather(c + i, ldc, s * size);
                while (sizeof(T) == 16 && l + 8 <= steps) {
                    Sums second = {};
                    add_until(l + 4, sums), add_until(l + 4, second);
                    for (int s = 0; s < squares; s++)
                        for (int i = 0; i < rows; i++) sums[s][i] += second[s][i];
                }
                add_until(steps, sums);
                for (int s = 0; s < squares; s++)
                    for (int i = 0; i < rows; i++) scatter(c + i + s * size * ldc, ldc, sums[s][i]);
            }
        }
        if (rest == 0) return;
        Product last = *this;
        last.n = rest, last.b += (n - rest) * ldb, last.c += (n - rest) * ldc;
        last.template by_rows<to_c>();
    }

    // The steps' lanes are aligned to one address: B's column, or the column of A for the tile's last row.
    template <int rows, int columns, bool b_plain> ZQR_INLINE void tile(int i, int j) const
    {
        const Conjugation<TA> conjugate_a(opa);
        const Conjugation<T> conjugate_b(opb);
        Vector<T> signs = {};
        if constexpr (sizeof(TA) == 16) signs = (opa == Op::adjoint ? all(T(0, -0.0)) : all(T(-0.0, 0))).v;
        const int lda = this->lda, ldb = this->ldb;
        const TA* a = this->a + i * lda;
        const T* b = this->b + (b_plain ? j * ldb : j);
        int lead = 0;
        if (b_plain && (is_complex<T> || columns == 1)) lead = peel(b);
        else if constexpr (std::is_same_v<T, TA>) lead = peel(a + (rows - 1) * lda);
        Pack<T> sums[columns * rows] = {};
        sweep<T>(k, lead, [&](auto at) {
            // Two rows read memory in too few places to keep it busy: fetch the next ones too.
            if (columns == 2 && at.whole)
                for (int r = 0; r < rows; r++) __builtin_prefetch(a + (rows + r) * lda + at.i);
            for (int x = 0; x < columns; x++) {
                const Pack<T> bx = conjugate_b(b_plain ? at.load(b + x * ldb) : at.load(b + x, ldb));
                if constexpr (sizeof(TA) == 16) {
                    // Each part of A is loaded into both lanes: one exchange in B serves all rows.
                    const Vector<T> turned = flip(exchange<2>(bx.v), signs);
                    for (int r = 0; r < rows; r++) {
                        const TA* ar = a + r * lda + at.i;
                        sums[x * rows + r].v += gather(&ar->re, 0).v * bx.v + gather(&ar->im, 0).v * turned;
                    }
                } else for (int r = 0; r < rows; r++) {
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

    // Both operands transposed, real: the steps add up in groups of four, for pairs of columns from the last to the
    // first, for an odd last column from the first to the last, which doubles do in two sums.
    template <int columns> void groups(int i, int j) const
    {
        const int ldb = this->ldb, k = this->k;
        const TA* a = this->a + i * lda;
        const T* b = this->b + j;
        constexpr bool pairs = columns > 1;
        const auto at = [&](int l) __attribute__((always_inline)) {
            const T* bl = b + l * ldb;
            if constexpr (!pairs) return all(a[l]) * load1(bl);
            else if constexpr (columns == Pack<T>::size) return all(a[l]) * load(bl);
            else return all(a[l]) * Pack<T>{(typename Pack<T>::Vector)Doubles{load8(bl)}};
        };
        const auto group = [&](int l) __attribute__((always_inline)) {
            return pairs ? at(l + 3) + at(l + 2) + at(l + 1) + at(l) : at(l) + at(l + 1) + at(l + 2) + at(l + 3);
        };
        Pack<T> s = {}, odd = {};
        int l = 0;
        if (!pairs && sizeof(T) == 8)
            for (; l + 8 <= k; l += 8) s += group(l), odd += group(l + 4);
        s += odd;
        for (; l + 4 <= k; l += 4) s += group(l);
        for (; l < k; l++) s += at(l);
        const Scalars<T> scalars = this->scalars();
        for (int x = 0; x < columns; x++) scalars.finish(At<T, false>{i}, c + (j + x) * ldc, all(s.v[x]));
    }

    template <int rows> void row_block(int i) const
    {
        constexpr int few = std::min(rows, 2);
        int j = 0;
        if constexpr (sizeof(T) == 4)
            for (; opb != Op::plain && j + 4 <= n; j += 4)
                for (int r = 0; r < rows; r++) groups<4>(i + r, j);
        if constexpr (!is_complex<T>)
            for (; j + 2 <= n; j += 2)
                for (int r = 0; r < rows; r += few) {
                    if (opb == Op::plain) tile<few, 2, true>(i + r, j);
                    else for (int x = r; x < r + few; x++) groups<2>(i + x, j);
                }
        for (; j < n; j++) {
            if (opb == Op::plain) tile<rows, 1, true>(i, j);
            else if constexpr (is_complex<T>)
                for (int r = 0; r < rows; r += few) tile<few, 1, false>(i + r, j);
            else
                for (int r = 0; r < rows; r++) groups<1>(i + r, j);
        }
    }

    void by_sums() const
    {
        int i = 0;
        for (; i + 4 <= m; i += 4) row_block<4>(i);
        if (i + 2 <= m) row_block<2>(i), i += 2;
        if (i < m) row_block<1>(i);
    }

    template <auto scale> void run() const
    {
        if (m <= 0 || n <= 0) return;
        const bool steps_go_to_c = opa == Op::plain || (opa == Op::transposed && opb == Op::adjoint);
        const bool enough_for_lanes = k <= 0 || k >= 4, flat = opa == Op::plain && m < 4 && n >= 4;
        if (!steps_go_to_c) return enough_for_lanes ? by_sums() : by_rows<complete>();
        if (!(beta == 1)) scale(&m, &n, &beta, c, &ldc);
        if (k <= 0) return;
        if (!flat) by_rows<to_c>();
        else if (opb != Op::plain) turned();
        else m == 1 ? few_rows<1>() : m == 2 ? few_rows<2>() : few_rows<3>();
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

template <class T>
void multiply_in_place(Op opa, Op opb, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb, T* c,
                       int ldc)
{
    using P = Product<T, T>;
    if (k <= 4) return P{opa, opb, m, n, k, alpha, a, lda, b, ldb, 1, c, ldc, true}.template by_rows<P::apart>();
    constexpr int height = 512;
    T sums[4 * height];
    for (int i = 0; i < m; i += height) {
        const int rows = std::min(height, m - i);
        std::fill_n(sums, rows * n, T(0));
        P{opa, opb, rows, n, k, 1, block_at(opa, a, lda, i, 0), lda, b, ldb, 1, sums, rows}.template by_rows<P::to_c>();
        each_element<Op::plain>(rows, n, sums, rows, [&](int x, int j, T t) { c[i + x + j * ldc] += alpha * t; });
    }
}
template void multiply_in_place(Op, Op, int, int, int, float, const float*, int, const float*, int, float*, int);
template void multiply_in_place(Op, Op, int, int, int, double, const double*, int, const double*, int, double*, int);

#define PST(name, TA, l, T) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##name##gemm_pst, gemm_pst<TA, T, zqr_blas_r7v_##l##gemm_mscale>)
#define SAME(l, T) PST(l, T, l, T)
ZQR_SDCZ(SAME)
PST(sc, float, c, Cx<float>)
PST(dz, double, z, Cx<double>)

} // namespace zqr::blas
