// b = alpha op(a) into another array, also with steps between the elements of a line.
#include "services/forward.h"
#include "trans/copy.h"

namespace zqr::trans {
namespace {

// Checked, since its callers have no other place to do so.
void copy_bytes(void* to, size_t room, const void* from, size_t bytes)
{
    // Too little room copies nothing at all, not a part.
    if (to && from && bytes <= room) memcpy(to, from, bytes);
}

// m lines of n elements are read from a. For transposing operations, line i of a becomes column i
// of b, so b has n lines.
template <class T, Op op>
void copy(size_t m, size_t n, T alpha, const T* a, size_t lda, size_t stride_a, T* b, size_t ldb, size_t stride_b)
{
    const bool dense_lines = stride_a == 1 && stride_b == 1;
    const Scaled<T, conjugates(op)> scaled(alpha);
    if constexpr (transposes(op)) {
        // Takes the scaling as a parameter, so that the loops are compiled once with and once
        // without the multiplication.
        const auto each = [=](auto f) {
            if (dense_lines) return copy_transposed(m, n, f, a, lda, b, ldb);
            constexpr size_t lines = 16;  // at a time, so that neighbours in b are written together
            // With 40 lines the bands are 0 to 15, 16 to 31 and 32 to 39; the minimum cuts the
            // last one short.
            for (size_t i0 = 0; i0 < m; i0 += lines)
                for (size_t j = 0; j < n; j++)
                    for (size_t i = i0; i < std::min(i0 + lines, m); i++)
                        store1(b + j * ldb + i * stride_b, f(load1(a + i * lda + j * stride_a)));
        };
        // Unscaled leaves out only the factor; an adjoint copy is still conjugated.
        alpha == T(1) ? each(Unscaled<T, conjugates(op)>()) : each(scaled);
    } else {
        // One block copy will do only if neither side has gaps between lines. With gaps it would
        // overwrite elements of b that aren't part of the matrix.
        if (op == Op::plain && dense_lines && lda == n && ldb == n && alpha == T(1))
            return copy_bytes(b, m * n * sizeof(T), a, m * n * sizeof(T));
        for (size_t i = 0; i < m; i++, a += lda, b += ldb) {
            if (dense_lines) sweep<T>(n, 0, [=](auto at) { at.store(b, scaled(at.load(a))); });
            else sweep<T>(n, 0, [=](auto at) { at.store(b, stride_b, scaled(at.load(a, int(stride_a)))); });
        }
    }
}

template <class T>
void copy_here(char ordering, char letter, size_t rows, size_t columns, T alpha, const T* a, size_t lda,
               size_t stride_a, T* b, size_t ldb, size_t stride_b)
{
    // An unknown letter returns without touching b.
    const Op op = operation<T>(letter);
    if (op == unknown) return;
    by_ordering(ordering, rows, columns, [=](size_t m, size_t n) {
        const auto run = [=](auto kernel) { kernel(m, n, alpha, a, lda, stride_a, b, ldb, stride_b); };
        switch (op) {
        // For real numbers conjugation changes nothing, so these cases share the plain and
        // transposed kernels.
        case Op::conjugated: return run(copy<T, is_complex<T> ? Op::conjugated : Op::plain>);
        case Op::plain: return run(copy<T, Op::plain>);
        case Op::transposed: return run(copy<T, Op::transposed>);
        case Op::adjoint: return run(copy<T, is_complex<T> ? Op::adjoint : Op::transposed>);
        }
    });
}

// The common signature of the sequential and parallel versions, which lets copy_strided choose
// between them with one call.
template <class T> using StridedCopy = decltype(copy_here<T>);

extern "C" {
StridedCopy<float> zqr_trans_zqr_somatcopy2_par;
StridedCopy<double> zqr_trans_zqr_domatcopy2_par;
StridedCopy<Cx<float>> zqr_trans_zqr_comatcopy2_par;
StridedCopy<Cx<double>> zqr_trans_zqr_zomatcopy2_par;
}
ZQR_FORWARD(zqr_trans_zqr_somatcopy2_par) ZQR_FORWARD(zqr_trans_zqr_domatcopy2_par)
ZQR_FORWARD(zqr_trans_zqr_comatcopy2_par) ZQR_FORWARD(zqr_trans_zqr_zomatcopy2_par)

template <class T, StridedCopy<T>& parallel>
void copy_strided(char ordering, char letter, size_t rows, size_t columns, T alpha, const T* a, size_t lda,
                  size_t stride_a, T* b, size_t ldb, size_t stride_b)
{
    if (!rows || !columns) return;
    // Both sides must reach 17 and the data exceed 32768 bytes. 64 by 64 doubles are exactly 32768
    // and stay here, 65 by 64 go to the parallel entry, and 16 by 10000 never do.
    const bool large = rows >= 17 && columns >= 17 && rows * columns * sizeof(T) > 32768;
    (large ? parallel : copy_here<T>)(ordering, letter, rows, columns, alpha, a, lda, stride_a, b, ldb, stride_b);
}

// Copies without steps are the strided ones with both steps 1, which the kernels recognize as
// dense lines.
template <class T, StridedCopy<T>& parallel>
void copy_dense(char ordering, char letter, size_t rows, size_t columns, T alpha, const T* a, size_t lda, T* b,
                size_t ldb)
{
    copy_strided<T, parallel>(ordering, letter, rows, columns, alpha, a, lda, 1, b, ldb, 1);
}

} // namespace

// The entries ending in _n and _t are bare kernels: they take lines and their length in place of
// rows, columns and an ordering.
#define ENTRIES(l, T)                                                                                  \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy, copy_dense<T, zqr_trans_zqr_##l##omatcopy2_par>)    \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2, copy_strided<T, zqr_trans_zqr_##l##omatcopy2_par>) \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2_seq, copy_here<T>)                                  \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2_n, copy<T, Op::plain>)                              \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2_t, copy<T, Op::transposed>)
#define COMPLEX_ENTRIES(l, T)                                                  \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2_r, copy<T, Op::conjugated>) \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##omatcopy2_c, copy<T, Op::adjoint>)
ZQR_SDCZ(ENTRIES) ZQR_CZ(COMPLEX_ENTRIES)
ZQR_EXPORT_AS(zqr_trans_r7v_zqr_unrollcopy, copy_bytes)

} // namespace zqr::trans
