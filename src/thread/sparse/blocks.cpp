/*
 * Multiplies a vector by the triangle, symmetric half or block part of a square block matrix,
 * straight from the stored arrays. multiply_part picks a pair of external kernels by kind and
 * operation, and the block layout then picks one of the pair. Kernels for triangles and
 * untransposed block parts write to y and are left to apply beta; the others add into a zeroed
 * work vector, which the sum kernel then joins with beta y. Each false answer comes before y is
 * touched, so the caller can still go another way.
 */
#include "thread/sparse/blocks.h"
#include "common/memory.h"
#include "sparse/arrange.h"
#include <algorithm>

namespace zqr::sparse {
namespace {

template <class T>
using Product = void(int first, int end, int size, int base, T beta, T alpha, T* y, const T* x, const T* values,
                     const int* starts, const int* columns, int kind, int fill);
template <class T> using Sum = void(int, int count, int first, int end, const T* const* parts, T* y, T beta);

// For blocks by rows and by columns
template <class T> struct Kernels {
    Product<T> *triangle[2], *symmetric[2], *blocks[2], *transposed[2], *adjoint[2];
    Sum<T>* sum;
};
template <class T> extern const Kernels<T> kernels;

// The forms stand in the order of the members of Kernels, which KERNELS fills by position.
#define FORMS(X, l, T) X(l, T, nt) X(l, T, nsym) X(l, T, nblt) X(l, T, tblt) X(l, T, cblt)
#define DECLARE(l, T, form) \
    extern "C" Product<T> zqr_sparse_##l##_bsr0##form##_n_mv_ker_i4_r7v, zqr_sparse_##l##_bsr1##form##_n_mv_ker_i4_r7v;
#define PAIR(l, T, form) {zqr_sparse_##l##_bsr0##form##_n_mv_ker_i4_r7v, zqr_sparse_##l##_bsr1##form##_n_mv_ker_i4_r7v},
#define KERNELS(l, T)                                                   \
    FORMS(DECLARE, l, T)                                                \
    extern "C" Sum<T> zqr_sparse_##l##_gather_sym_part_i4_r7v;          \
    template <> const Kernels<T> kernels<T> = {FORMS(PAIR, l, T) zqr_sparse_##l##_gather_sym_part_i4_r7v};
ZQR_SDCZ(KERNELS)

} // namespace

template <class T>
bool multiply_part(int operation, T alpha, const sparse_handle& h, Descriptor d, const T* x, T beta, T* y)
{
    // Kernels are told kind and fill but nothing of the diagonal, so they cannot be asked for ones
    // there.
    if (d.diagonal == SPARSE_UNIT) return false;
    const bool transposes = operation != SPARSE_PLAIN,
               conjugates = is_complex<T> && operation == SPARSE_CONJUGATE_TRANSPOSED;
    const sparse_format_data* data = &arrays(h);
    // Stays null for complex Hermitian matrices and for conjugated complex triangles or symmetric
    // ones, which ends in false.
    Product<T>* const* product = nullptr;
    if (d.kind == SPARSE_TRIANGULAR && !conjugates) {
        product = kernels<T>.triangle;
        if (transposes) {
            // The lower triangle of A is the upper one of its transpose, so fill flips with the
            // arrays. Without a prepared transpose, data is null and the answer false.
            data = h.transposed_data;
            d.fill = d.fill == SPARSE_LOWER ? SPARSE_UPPER : SPARSE_LOWER;
        }
    } else if ((d.kind == SPARSE_SYMMETRIC && !conjugates) || (d.kind == SPARSE_HERMITIAN && !is_complex<T>))
        product = kernels<T>.symmetric;
    else if (d.kind == SPARSE_BLOCK_TRIANGULAR || d.kind == SPARSE_BLOCK_DIAGONAL)
        product = conjugates ? kernels<T>.adjoint : transposes ? kernels<T>.transposed : kernels<T>.blocks;
    if (!product || !data) return false;

    const int n = h.rows * data->block_size;
    const auto run = [&](T* to) {
        const auto multiply = [=](int first, int end, const int* starts) {
            product[data->block_layout](first, end, data->block_size, h.index_base, beta, alpha, to, x,
                                        (const T*)data->values, starts, data->indices, d.kind, d.fill);
        };
        if (data->three_array) return multiply(0, h.rows, data->start);
        // The kernels want each row to end where the next one begins.
        for (int i = 0; i < h.rows; i++) {
            const int bounds[] = {data->start[i], data->end[i]};
            // The shift lets the kernel index by row: for i = 5, starts[5] is bounds[0] and
            // starts[6] is bounds[1].
            multiply(i, i + 1, bounds - i);
        }
    };
    if (product == kernels<T>.triangle || product == kernels<T>.blocks) {
        run(y);
        return true;
    }
    // The others add to rows anywhere and leave beta to their caller.
    const Work<T> sum(n);
    if (!sum) return false;
    std::fill_n(+sum, n, T(0));
    run(sum);
    const T* const parts[] = {sum};
    kernels<T>.sum(0, 1, 0, n, parts, y, beta);
    return true;
}

#define PARTS(l, T) template bool multiply_part<T>(int, T, const sparse_handle&, Descriptor, const T*, T, T*);
ZQR_SDCZ(PARTS)

} // namespace zqr::sparse
