// Products with a symmetric or Hermitian matrix A, of which one triangle is stored. Squares on its diagonal are filled
// up in work memory; what lies beside them goes to the matrix product as it is stored, or transposed.
#include "blas/level3/factors.h"
#include "trans/tiles.h"

namespace zqr::blas {
namespace {

// Fills W from the stored triangle of a square on the diagonal. Symmetric numbers are multiplied by alpha.
template <bool upper, bool hermitian, class T>
void fill_up(int n, const T* a, const int* lda, T* w, int ldw, const T* alpha)
{
    const auto copy = [=, ld = *lda, f = all(*alpha)](auto at) ZQR_LAMBDA {
        const auto t = apply([=](Pack<T> x) { return hermitian ? x : x * f; }, at.load(a, ld));
        at.store(w, ldw, t);
        at.mirrored().store(w, ldw, transposed(apply([](Pack<T> x) { return conjugate(x, hermitian); }, t)));
    };
    const auto copy_one = [=](int i, int j) ZQR_LAMBDA { copy(trans::TileAt<T, 1>{size_t(j), size_t(i)}); };
    // Tiles, but for a few columns and the numbers next to the diagonal
    constexpr int size = Pack<T>::size;
    const int odd = n % size, first = upper ? 0 : odd, end = first + n - odd;
    for (int j = upper ? end : 0; j < (upper ? n : first); j++)
        for (int i = upper ? 0 : j; i < (upper ? j + 1 : n); i++) copy_one(i, j);
    for (int tile = first; tile < end; tile += size) {
        unroll<size>([&](auto j) ZQR_LAMBDA {
            unroll<size>([&](auto i) ZQR_LAMBDA { if (upper ? i <= j : i >= j) copy_one(tile + i, tile + j); });
        });
        for (int i = upper ? 0 : tile + size; i < (upper ? tile : n); i += size)
            copy(trans::TileAt<T, size>{size_t(tile), size_t(i)});
    }
    if constexpr (hermitian)
        for (int j = 0; j < n; j++) w[j * (ldw + 1)].im = 0;
}

template <bool upper, class T> void fill_up(const int* n, const T* a, const int* lda, T* w, const T* alpha)
{
    fill_up<upper, false>(*n, a, lda, w, *n, alpha);
}

template <class T> void scale(const int* m, const int* n, const T* beta, T* c, const int* ldc)
{
    scale_matrix(*m, *n, *beta, c, *ldc);
}

// The order of the squares. Callers who bring work memory rely on it.
template <class T> constexpr int square_order(bool left) { return sizeof(T) == 4 && !left ? 192 : 256; }

// From one column of a square to the next. Memory that callers bring has no room between them; ours has some where
// columns a multiple of 1 KB apart would push each other out of the cache while they are filled up.
template <class T, bool own_memory> int distance(int order)
{
    return own_memory && order * sizeof(T) % 1024 == 0 ? order + trans::block<T> : order;
}

template <class T, bool hermitian, bool own_memory>
void multiply(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a,
              const int* lda, T* work, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    if (*m <= 0 || *n <= 0) return;
    if (*alpha == 0) return scale_matrix(*m, *n, *beta, c, *ldc);
    const bool left = is(side, 'L'), upper = is(uplo, 'U');
    const T one = 1;
    const int order = left ? *m : *n, most = square_order<T>(left);

    // C = before C + the product with a square on the diagonal.
    const auto add_square = [&](int at, int size, T before) {
        const auto fill = upper ? fill_up<true, hermitian, T> : fill_up<false, hermitian, T>;
        const int ldw = distance<T, own_memory>(size);
        fill(size, a + at + at * *lda, lda, work, ldw, alpha);
        const T factor = hermitian ? *alpha : one;
        if (left) gemm('N', 'N', size, *n, size, factor, work, ldw, b + at, *ldb, before, c + at, *ldc);
        else gemm('N', 'N', *m, size, size, factor, b + at * *ldb, *ldb, work, ldw, before, c + at * *ldc, *ldc);
    };
    if (order <= most) return add_square(0, order, *beta);

    // The same beside it: what rows i of A (left) or columns i (right) get from its columns or rows l.
    struct Range { int at, size; };
    const auto add = [&](Range i, Range l, T before) {
        const bool stored = upper == (left ? i.at < l.at : l.at < i.at);
        const char trans = stored ? 'N' : hermitian ? 'C' : 'T';
        const T *x = a + (left == stored ? i.at + l.at * *lda : l.at + i.at * *lda), *y = b + l.at * (left ? 1 : *ldb);
        T* z = c + i.at * (left ? 1 : *ldc);
        if (left) gemm(trans, 'N', i.size, *n, l.size, *alpha, x, *lda, y, *ldb, before, z, *ldc);
        else gemm('N', trans, *m, i.size, l.size, *alpha, y, *ldb, x, *lda, before, z, *ldc);
    };
    blocks(order, most, true, [&](Block j) {
        if (j.at) add({j.at, j.size}, {0, j.at}, *beta);
        add_square(j.at, j.size, j.at ? one : *beta);
        if (j.left) add({j.at, j.size}, {j.rest, j.left}, one);
    });
}

template <class T, bool hermitian, auto unbuffered, const char* name>
void multiply_with_memory(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a,
                          const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    if (*m <= 0 || *n <= 0 || (*alpha == 0 && *beta == 1)) return;
    const bool left = is(side, 'L');
    const int order = std::min(left ? *m : *n, square_order<T>(left));
    Work<T, 8192> work(order * distance<T, true>(order), name);
    if (work) multiply<T, hermitian, true>(side, uplo, m, n, alpha, a, lda, work, b, ldb, beta, c, ldc);
    else unbuffered(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}
} // namespace

template <class T>
using Routine = void(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a,
                     const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc);

#define DRIVER(l, T, routine, hermitian, unbuffered, ...)                   \
    extern "C" Routine<T> zqr_blas_r7v_##l##routine##_##unbuffered;          \
    static constexpr char l##routine##_name[] = {#l[0] - 'a' + 'A', __VA_ARGS__, 0}; \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##routine,                               \
                  multiply_with_memory<T, hermitian, zqr_blas_r7v_##l##routine##_##unbuffered, l##routine##_name>)
#define SYMM(l, T)                                                     \
    DRIVER(l, T, symm, false, pst, 'S', 'Y', 'M', 'M')                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##symm_recursive, multiply<T, false, false>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_copyau, fill_up<true, T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_copyal, fill_up<false, T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_scal, scale<T>)
#define HEMM(l, T) DRIVER(l, T, hemm, true, nobufs, 'H', 'E', 'M', 'M')
ZQR_SDCZ(SYMM)
ZQR_CZ(HEMM)

} // namespace zqr::blas
