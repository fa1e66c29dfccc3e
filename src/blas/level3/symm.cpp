// Products with a symmetric or Hermitian matrix A, of which one triangle is stored. Squares on its diagonal are filled
// up in work memory; what lies beside them goes to the matrix product as it is stored, or transposed.
#include "blas/level3/factors.h"
#include "common/simd.h"

namespace zqr::blas {
namespace {

// Fills W from the stored triangle of a square on the diagonal: copy(from, to, mirror) for each element. It goes a few
// columns at a time, so that the mirrored numbers fill whole cache lines.
template <class T, class Copy> void fill_up(bool upper, int n, const T* a, int lda, T* w, Copy copy)
{
    blocks(n, 8, true, [&](Block column) {
        const int first = column.at, end = column.rest;
        for (int i = upper ? 0 : first; i < (upper ? end : n); i++)
            for (int j = upper ? std::max(first, i) : first; j < (upper ? end : std::min(end, i + 1)); j++)
                copy(a + i + j * lda, w + i + j * n, w + j + i * n);
    });
}
template <bool upper, class T> void fill_symmetric(const int* n, const T* a, const int* lda, T* w, const T* alpha)
{
    fill_up(upper, *n, a, *lda, w, [f = all(*alpha)](const T* from, T* to, T* mirror) {
        const Pack<T> t = load1(from) * f;
        store1(to, t), store1(mirror, t);
    });
}
template <class T> void fill_hermitian(bool upper, int n, const T* a, int lda, T* w)
{
    fill_up(upper, n, a, lda, w, [](const T* from, T* to, T* mirror) {
        *to = *from;
        *mirror = to == mirror ? T(from->re) : conj(*from);
    });
}

template <class T> void scale(const int* m, const int* n, const T* beta, T* c, const int* ldc)
{
    scale_matrix(*m, *n, *beta, c, *ldc);
}

// The order of the squares. Callers who bring work memory rely on it.
template <class T> constexpr int square_order(bool left) { return sizeof(T) == 4 && !left ? 192 : 256; }

template <class T, bool hermitian>
void multiply(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a,
              const int* lda, T* work, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    if (*m <= 0 || *n <= 0) return;
    if (*alpha == 0) return scale_matrix(*m, *n, *beta, c, *ldc);
    const bool left = is(side, 'L'), upper = is(uplo, 'U');
    const T one = 1;
    T before;  // what the next product multiplies C by

    // Adds what A's rows (left) or columns (right) from i on get from its columns or rows from l on.
    struct Range { int at, size; };
    const auto add = [&](Range i, Range l, T factor, const T* square) {
        if (!l.size) return;
        const bool stored = square || upper == (left ? i.at < l.at : l.at < i.at);
        const char trans = stored ? 'N' : hermitian ? 'C' : 'T';
        const Range row = left == stored ? i : l, column = left == stored ? l : i;
        const T* x = square ? square : a + row.at + column.at * *lda;
        const int ldx = square ? i.size : *lda;
        if (left) gemm(trans, 'N', i.size, *n, l.size, factor, x, ldx, b + l.at, *ldb, before, c + i.at, *ldc);
        else gemm('N', trans, *m, i.size, l.size, factor, b + l.at * *ldb, *ldb, x, ldx, before, c + i.at * *ldc, *ldc);
        before = one;
    };
    blocks(left ? *m : *n, square_order<T>(left), true, [&](Block j) {
        const Range now = {j.at, j.size};
        before = *beta;
        add(now, {0, j.at}, *alpha, nullptr);
        const T* square = a + j.at + j.at * *lda;
        if constexpr (hermitian) fill_hermitian(upper, j.size, square, *lda, work);
        else (upper ? fill_symmetric<true, T> : fill_symmetric<false, T>)(&j.size, square, lda, work, alpha);
        add(now, now, hermitian ? *alpha : one, work);
        add(now, {j.rest, j.left}, *alpha, nullptr);
    });
}

template <class T, bool hermitian, auto unbuffered, const char* name>
void multiply_with_memory(const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a,
                          const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    if (*m <= 0 || *n <= 0 || (*alpha == 0 && *beta == 1)) return;
    const bool left = is(side, 'L');
    const int order = std::min(left ? *m : *n, square_order<T>(left));
    Work<T, 8192> work(order * order, name);
    if (work) multiply<T, hermitian>(side, uplo, m, n, alpha, a, lda, work, b, ldb, beta, c, ldc);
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
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##symm_recursive, multiply<T, false>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_copyau, fill_symmetric<true, T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_copyal, fill_symmetric<false, T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##symm_scal, scale<T>)
#define HEMM(l, T) DRIVER(l, T, hemm, true, nobufs, 'H', 'E', 'M', 'M')
ZQR_SDCZ(SYMM)
ZQR_CZ(HEMM)

} // namespace zqr::blas
