// B = alpha op(A) B or B = alpha B op(A), for a real triangle A that is packed by columns. Its blocks are unpacked one
// at a time.
#include "blas/level2/product.h"
#include "blas/level3/trmm.h"

namespace zqr::blas {
namespace {

constexpr int diagonal_block = 128, longest_block = 1024;

// Copies a block that starts at `from`, and of whose first two columns the stored parts begin `distance` apart.
// A square on the diagonal gets zeros for its other triangle and, if the diagonal is unit, ones.
template <class T>
void unpack(bool upper, bool unit, bool rectangle, int distance, int rows, int columns, const T* from, T* to, int ld)
{
    for (int j = 0; j < columns; j++, to += ld) {
        if (rectangle) std::copy_n(from, std::max(rows, 0), to);
        else {
            std::fill_n(to, rows, T(0));
            to[j] = unit ? T(1) : from[upper ? j : 0];
            if (upper) std::copy_n(from, j, to);
            else std::copy_n(from + 1, rows - 1 - j, to + j + 1);
        }
        from += upper ? distance + j : distance - j;
    }
}

template <class T> void multiply_by_blocks(const TriangularSystem<T>& s, T alpha, T* block)
{
    const int order = s.order(), others = s.right_hand_sides();
    const Packed<const T> column{s.a, (unsigned)order, s.upper};
    const auto copy = [&](bool rectangle, int i, int rows, int j, int columns) {
        const int distance = s.upper ? j + 1 : order - j - rectangle;
        unpack(s.upper, s.unit, rectangle, distance, rows, columns, column(j) + i, block, rows);
    };
    blocks(order, diagonal_block, !s.forward(), [&](Block x) {
        TriangularSystem<T> diagonal = s.part(x.at, x.size, 0, others);
        copy(false, x.at, x.size, x.at, x.size);
        diagonal.a = block, diagonal.lda = x.size;
        multiply(diagonal, alpha);
        blocks(x.left, longest_block, true, [&](Block y) {
            const int from = x.rest + y.at;
            const bool has_rows_of_x = s.upper == (x.at < from);
            const int rows = has_rows_of_x ? x.size : y.size;
            if (has_rows_of_x) copy(true, x.at, rows, from, y.size);
            else copy(true, from, rows, x.at, x.size);
            const char letter = s.op == Op::plain ? 'N' : 'T';
            const T* b = s.part(from, y.size, 0, others).b;
            T* c = diagonal.b;
            if (s.left) gemm(letter, 'N', x.size, others, y.size, alpha, block, rows, b, s.ldb, T(1), c, s.ldb);
            else gemm('N', letter, others, x.size, y.size, alpha, b, s.ldb, block, rows, T(1), c, s.ldb);
        });
    });
}

// With memory for blocks, or without.
template <class T, bool blocked>
void ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n,
           const T* alpha, const T* ap, T* b, const int* ldb)
{
    const TriangularSystem<T> s{is(side, 'L'), is(uplo, 'U'), is(diag, 'U'), op_of_product(transa),
                                *m, *n, ap, 0, b, *ldb};
    if (s.m <= 0 || s.n <= 0) return;
    if (blocked && *alpha == 0) return scale_matrix(s.m, s.n, *alpha, b, s.ldb);
    if (!blocked || s.m < 4 || s.n < 4) return multiply_packed(s, *alpha);
    const Work<T> block(diagonal_block * longest_block, nullptr);
    block ? multiply_by_blocks(s, *alpha, (T*)block) : multiply_packed(s, *alpha);
}

template <class T>
void copya(const char* uplo, const char* diag, int rectangle, int distance, int rows, int columns, const T* from, T* to,
           int ld)
{
    unpack(is(uplo, 'U'), is(diag, 'U'), rectangle, distance, rows, columns, from, to, ld);
}
} // namespace

#define EXPORTS(l, T)                                           \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##ptrmm, ptrmm<T, true>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##ptrmm_pst, ptrmm<T, false>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##ptrmm_copya, copya<T>)
ZQR_SD(EXPORTS)

} // namespace zqr::blas
