// Products of which one triangle is wanted: updates of rank k and 2k, and gemmt.
#include "blas/gemm/elements.h"
#include "blas/level2/sweep.h"
#include "blas/level3/factors.h"
#include "blas/level3/triangular_tile.h"

namespace zqr::blas {
namespace {

// w = alpha times the products of some rows, packed in x, with n columns. The loop needs all registers.
template <int rows>
[[gnu::noinline]] void multiply_rows(int steps, const Unknown<Cx<double>>* x, const Cx<double>* factors, int to_step,
                                     int to_column, double alpha, int n, Cx<double>* w, int ldw)
{
    for (; n > 0; n--, factors += to_column, w += ldw) {
        Vector<Cx<double>> sum[rows] = {};
        const Cx<double>* factor = factors;
        for (int s = 0; s < steps; s++, factor += to_step) {
            const Factor<Cx<double>> f(factor);
            for (int r = 0; r < rows; r++) sum[r] += x[s].times(f, r);
        }
        for (int r = 0; r < rows; r++) store(w + r, Pack<Cx<double>>{sum[r] * alpha});
    }
}

// The double complex Hermitian update of rank k has a rounding of its own.
template <bool hermitian, class T, int products>
constexpr bool own_rounding = hermitian && products == 1 && sizeof(T) == 16;

// C += the product on one triangle of a square, which passes through w, with that rounding: steps go 32 at a time, and
// alpha multiplies their sums.
void add_herk_square(bool upper, int at, int n, const Factors<Cx<double>>& product, Cx<double>* w, Cx<double>* c,
                     int ldc)
{
    using T = Cx<double>;
    constexpr int most = 32;
    const bool plain = is(&product.transa, 'N');
    const int to_row = plain ? 1 : product.lda, to_step = plain ? product.lda : 1;
    Unknown<T> x[most];
    const Vector<T> signs = Unknown<T>::signs(plain);
    blocks(product.k, most, true, [&](Block l) {
        const T* const a = product.a + at * to_row + l.at * to_step;
        in_blocks<4, 2, 1>(0, n, [&](auto rows, int i) {
            for (int s = 0; s < l.size; s++)
                for (int r = 0; r < rows; r++)
                    x[s].set(r, conjugate(load(a + (i + r) * to_row + s * to_step), !plain).v, signs);
            const int from = upper ? i : 0, to = upper ? n : i + rows;
            multiply_rows<rows>(l.size, x, a + from * to_row, to_step, to_row, product.alpha.re, to - from,
                                w + i + from * n, n);
        });
        add_triangle<true, false>(upper, n, w, n, c, ldc);
    });
}

// C += the products on one triangle of a square, for plain left factors. A pass takes as many steps as registers hold.
template <bool hermitian, class T, int products, int steps = is_complex<T> ? 2 : 4>
void add_steps(bool upper, int at, int n, const Factors<T> (&product)[products], T* c, int ldc, int done = 0)
{
    const int left = products * product[0].k - done;
    if constexpr (steps > 1)
        if (left < steps) return add_steps<hermitian, T, products, steps - 1>(upper, at, n, product, c, ldc, done);
    const Op op_b = op<T>(&product[0].transb);
    const T *a[steps], *b[steps];
    Pack<T> alpha[steps];
    for (int s = 0; s < steps; s++) {
        const Factors<T>& p = product[(done + s) % products];
        const int l = (done + s) / products;
        a[s] = p.a + at + l * p.lda, b[s] = block_at(op_b, p.b, p.ldb, l, at), alpha[s] = all(p.alpha);
    }
    for (int j = 0; j < n; j++, c += ldc) {
        Pack<T> t[steps];
        for (int s = 0; s < steps; s++) {
            t[s] = conj(all(*b[s]), op_b == Op::adjoint) * alpha[s];
            b[s] += op_b == Op::plain ? product[(done + s) % products].ldb : 1;
        }
        T* const column = upper ? c : c + j;
        sweep<T>(upper ? j + 1 : n - j, 0, [&](auto row) {
            Pack<T> sum = row.load(column);
            for (int s = 0; s < steps; s++) sum += row.load(a[s]) * t[s];
            row.store(column, sum);
        });
        if (!upper) for (const T*& next : a) next++;
        if constexpr (hermitian) c[j].im = 0;
    }
    if (left > steps) add_steps<hermitian, T, products, steps>(upper, at, n, product, c - n * ldc, ldc, done + steps);
}

// The order of the squares on the diagonal. Two products share theirs, so that its other half is of use.
template <class T, int products> constexpr int square_order = products == 1 ? 32 : sizeof(T) == 16 ? 64 : 128;

// C += the products on one triangle of a square, which passes through w. The second product, if there is one, is the
// first one transposed (Hermitian: conjugated too), so that a single square serves both.
template <bool hermitian, class T, int products>
void add_square(bool upper, int at, int n, const Factors<T> (&product)[products], T* w, T* c, int ldc)
{
    if constexpr (own_rounding<hermitian, T, products>) add_herk_square(upper, at, n, *product, w, c, ldc);
    else {
        // Strips of rows leave out most of the other triangle, of which only a second product has use.
        const int strip = products == 2 ? n : 8;
        for (int i = 0, now; i < n; i += now) {
            now = n - i < 2 * strip ? n - i : strip;
            const int first = upper ? i : 0, columns = (upper ? n : i + now) - first;
            product[0].multiply(at + i, now, at + first, columns, T(0), w + i + first * n, n);
        }
        add_triangle<hermitian, products == 2>(upper, n, w, n, c, ldc);
    }
}

// C += the products on one triangle of order n, from row and column `at` on. It is halved down to squares of `order` on
// its diagonal, for which add(at, n) is called.
template <class T, int products, class Add>
void add_by_halves(bool upper, int at, int n, int order, const Factors<T> (&product)[products], T* c, int ldc, Add add)
{
    if (n <= order) return add(at, n);
    const int half = (n / 2 + order - 1) / order * order, middle = at + half, rest = n - half;
    add_by_halves(upper, at, half, order, product, c, ldc, add);
    for (const auto& p : product) {
        if (upper) p.multiply(at, half, middle, rest, T(1), c + at + middle * ldc, ldc);
        else p.multiply(middle, rest, at, half, T(1), c + middle + at * ldc, ldc);
    }
    add_by_halves(upper, middle, rest, order, product, c, ldc, add);
}

// Whether there was memory for a square; without it, nothing has been done.
template <bool hermitian, class T, int products>
bool add_products(const char* routine, const char* uplo, int n, const Factors<T> (&product)[products], T* c, int ldc)
{
    const bool upper = is(uplo, 'U');
    // A few steps are added sooner than a product is called.
    constexpr int few = 8, small_order = 64, few_in_large = is_complex<T> && products == 1 ? few / 2 : few;
    const Op op_a = op<T>(&product[0].transa);
    const bool plain = op_a == Op::plain;
    const int most = n <= small_order ? few : plain ? few_in_large : 0;
    if (!own_rounding<hermitian, T, products> && products * product[0].k <= most) {
        Factors<T> steps[products];
        std::copy_n(product, products, steps);
        T turned[few * small_order], *to = turned;
        for (auto& p : steps) {
            if (plain) continue;
            each_element(op_a, n, p.k, p.a, p.lda, [=](int i, int l, T t) { to[i + l * n] = t; });
            p.transa = 'N', p.a = to, p.lda = n, to += n * p.k;
        }
        // Large rectangles are left to products, whose columns share what they read of A.
        constexpr int order = 256;
        add_by_halves(upper, 0, n, order, steps, c, ldc, [&](int at, int size) {
            add_steps<hermitian>(upper, at, size, steps, c + at + at * ldc, ldc);
        });
        return true;
    }
    constexpr int on_stack = 32;  // a single square of this order needs no memory of its own
    const int order = std::min(n, square_order<T, products>);
    const Work<T> large(n > on_stack ? order * order : 0, routine);
    if (!large) return false;
    alignas(64) T here[on_stack * on_stack];
    T* const w = n > on_stack ? +large : here;
    add_by_halves(upper, 0, n, order, product, c, ldc, [&](int at, int size) {
        add_square<hermitian>(upper, at, size, product, w, c + at + at * ldc, ldc);
    });
    return true;
}

// A real beta makes a complex C Hermitian.
template <class T, class Beta> constexpr bool is_hermitian = is_complex<T> && !is_complex<Beta>;

template <class T, bool hermitian, int products>
constexpr char name[] = {"SDCZ"[2 * is_complex<T> + (sizeof(Real<T>) == 8)], hermitian ? 'H' : 'S',
                         hermitian ? 'E' : 'Y', 'R', products == 2 ? '2' : 'K', products == 2 ? 'K' : 0, 0};

template <class T, class Scalar>
void rank_k(const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, const T* a,
            const int* lda, const Scalar* beta, T* c, const int* ldc)
{
    constexpr bool hermitian = is_hermitian<T, Scalar>;
    constexpr char across = hermitian ? 'C' : 'T';
    if (*n <= 0 || ((*alpha == 0 || *k == 0) && *beta == 1)) return;
    const bool plain = is(trans, 'N');
    if (!(*beta == 1)) scale_triangle(is(uplo, 'U'), *n, *beta, c, *ldc);
    if (*alpha == 0 || *k <= 0) return;
    const Factors<T> product[] = {{plain ? 'N' : across, plain ? across : 'N', *k, *alpha, a, *lda, a, *lda}};
    const Scalar one = 1;
    if (!add_products<hermitian>(name<T, hermitian, 1>, uplo, *n, product, c, *ldc))
        rank_k_unbuffered(uplo, trans, n, k, alpha, a, lda, &one, c, ldc);
}

template <class T, class Beta>
void rank_2k(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, const T* a,
             const int* lda, const T* b, const int* ldb, const Beta* beta, T* c, const int* ldc)
{
    constexpr bool hermitian = is_hermitian<T, Beta>;
    constexpr char across = hermitian ? 'C' : 'T';
    if (*n <= 0 || ((*alpha == 0 || *k == 0) && *beta == 1)) return;
    if (!(*beta == 1)) scale_triangle(is(uplo, 'U'), *n, *beta, c, *ldc);
    if (*alpha == 0 || *k <= 0) return;
    const bool plain = is(trans, 'N');
    const char left = plain ? 'N' : across, right = plain ? across : 'N';
    const Factors<T> products[] = {{left, right, *k, *alpha, a, *lda, b, *ldb},
                                   {left, right, *k, hermitian ? conj(*alpha) : *alpha, b, *ldb, a, *lda}};
    const Beta one = 1;
    if (!add_products<hermitian>(name<T, hermitian, 2>, uplo, *n, products, c, *ldc))
        rank_2k_unbuffered(uplo, trans, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
}

template <class T>
int triangular_part(const char* uplo, const char* transa, const char* transb, const int* n, const int* k,
                    const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c,
                    const int* ldc)
{
    if (!(*beta == 1)) scale_triangle(is(uplo, 'U'), *n, *beta, c, *ldc);
    if (*n <= 0 || *k <= 0 || *alpha == 0) return 0;
    const Factors<T> product[] = {{*transa, *transb, *k, *alpha, a, *lda, b, *ldb}};
    const T one = 1;
    if (!add_products<false>(nullptr, uplo, *n, product, c, *ldc))
        triangular_part_unbuffered(uplo, transa, transb, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
    return 0;
}
} // namespace

// The double real update of rank k has a recursion of its own.
#define RANK_K(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syrk, rank_k<T, T>)
RANK_K(s, float) ZQR_CZ(RANK_K)
ZQR_EXPORT_AS(zqr_blas_r7v_xcherk, rank_k<Cx<float>, float>)
ZQR_EXPORT_AS(zqr_blas_r7v_xzherk, rank_k<Cx<double>, double>)

#define BOTH(l, T)                                           \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr2k, rank_2k<T, T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemmt, triangular_part<T>)
ZQR_SDCZ(BOTH)
ZQR_EXPORT_AS(zqr_blas_r7v_xcher2k, rank_2k<Cx<float>, float>)
ZQR_EXPORT_AS(zqr_blas_r7v_xzher2k, rank_2k<Cx<double>, double>)

} // namespace zqr::blas
