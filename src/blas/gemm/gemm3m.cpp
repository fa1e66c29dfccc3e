// The complex product by three real ones: with A = A1 + i A2 and B = B1 + i B2,
// Re AB = A1 B1 - A2 B2 and Im AB = (A1 + A2)(B1 + B2) - A1 B1 - A2 B2.
#include "blas/blocks.h"
#include "common/memory.h"
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"

namespace zqr::blas {
namespace {

// The block of op(X) at row r0 and column c0 as its real parts, its imaginary parts and their sums.
template <class T, Op op>
void split(int rows, int columns, const T* x, int ldx, int r0, int c0, Real<T>* re, Real<T>* im, Real<T>* sum)
{
    each_element<op>(rows, columns, block_at(op, x, ldx, r0, c0), ldx, [=](int i, int j, T t) {
        const int at = i + j * rows;
        re[at] = t.re, im[at] = t.im, sum[at] = t.re + t.im;
    });
}
template <class T> constexpr decltype(&split<T, Op::plain>) splits[] = {
    split<T, Op::plain>, split<T, Op::transposed>, split<T, Op::adjoint>};

// C = beta C + alpha P for the product P of three real ones.
template <class T>
void combine(int rows, int columns, T alpha, const Real<T>* p0, const Real<T>* p1, const Real<T>* p2, T beta, T* c,
             int ldc)
{
    const bool clear = beta == 0, keep = beta == 1, once = alpha == 1;
    for (int j = 0; j < columns; j++, p0 += rows, p1 += rows, p2 += rows, c += ldc)
        for (int i = 0; i < rows; i++) {
            const T t = {p0[i] - p1[i], p2[i] - p0[i] - p1[i]};
            const T old = clear ? T(-0.0, -0.0) : keep ? c[i] : beta * c[i];  // -0 + x is x, whatever x
            c[i] = once ? old + t
                        : T(old.re + alpha.re * t.re - alpha.im * t.im, old.im + alpha.im * t.re + alpha.re * t.im);
        }
}

template <class T, auto ordinary, auto scale, const char* name> void gemm3m(ZQR_GEMM_ARGUMENTS(T))
{
    using R = Real<T>;
    if (*m < 1 || *n < 1) return;
    if (*k == 0 || *alpha == 0) return scale(m, n, beta, c, ldc);
    const auto use_ordinary = [&] { ordinary(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
    if (std::min({*m, *n, *k}) <= 8) return use_ordinary();
    const auto known = [](const char* trans) { return is(trans, 'N') || is(trans, 'T') || is(trans, 'C'); };
    if (!known(transa) || !known(transb)) return;

    const int mb = std::min(*m, 256), nb = std::min(*n, 1000), kb = std::min(*k, 256);
    // Each plane begins on a boundary: the sums of dots would follow its place.
    const auto room = [](int rows, int columns) { return (rows * columns + 15) & -16; };
    const int sa = room(mb, kb), sb = room(kb, nb), sc = room(mb, nb);
    Work<R> work(3 * (sa + sb + sc), name);
    if (!work) return use_ordinary();
    R *const pa = work, *const pb = pa + 3 * sa, *const pc = pb + 3 * sb;
    const auto split_a = splits<T>[(int)op<T>(transa)], split_b = splits<T>[(int)op<T>(transb)];
    blocks(*n, nb, true, [&](Block j) {
        blocks(*m, mb, true, [&](Block i) {
            blocks(*k, kb, true, [&](Block l) {
                split_a(i.size, l.size, a, *lda, i.at, l.at, pa, pa + sa, pa + 2 * sa);
                split_b(l.size, j.size, b, *ldb, l.at, j.at, pb, pb + sb, pb + 2 * sb);
                for (int s = 0; s < 3; s++)
                    gemm('n', 'n', i.size, j.size, l.size, R(1), pa + s * sa, i.size, pb + s * sb, l.size, R(l.at > 0),
                         pc + s * sc, i.size);
            });
            combine(i.size, j.size, *alpha, pc, pc + sc, pc + 2 * sc, *beta, c + i.at + j.at * *ldc, *ldc);
        });
    });
}
constexpr char c_name[] = "CGEMM3M", z_name[] = "ZGEMM3M";
} // namespace

#define SPLIT(l, T, o, op)                                         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm3m_copya##o, split<T, op>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm3m_copyb##o, split<T, op>)
#define GEMM3M(l, T)                                                                     \
    SPLIT(l, T, n, Op::plain) SPLIT(l, T, t, Op::transposed) SPLIT(l, T, c, Op::adjoint) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm3m,                                             \
                  gemm3m<T, zqr_blas_r7v_x##l##gemm, zqr_blas_r7v_##l##gemm_mscale, l##_name>)
ZQR_CZ(GEMM3M)

} // namespace zqr::blas
