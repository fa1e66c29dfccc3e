// What convolutions and inner products share: layers of weights that are computed as products of matrices.
#pragma once

#include "blas/level1/level1.h"
#include "common/memory.h"
#include "dnn/layout.h"
#include "zqr/blas.h"

namespace zqr::dnn {

enum Direction { forward, forward_bias, backward_data, backward_filter, backward_bias };

// The buffers of each direction.
constexpr unsigned direction_slots[] = {
    bit(DNN_SRC) | bit(DNN_DST) | bit(DNN_FILTER),
    bit(DNN_SRC) | bit(DNN_DST) | bit(DNN_FILTER) | bit(DNN_BIAS),
    bit(DNN_DIFF_SRC) | bit(DNN_DIFF_DST) | bit(DNN_FILTER),
    bit(DNN_SRC) | bit(DNN_DIFF_DST) | bit(DNN_DIFF_FILTER),
    bit(DNN_DIFF_DST) | bit(DNN_DIFF_BIAS),
};

struct WeightLayer : DnnPrimitive {
    DnnLayout source, destination, filter, bias;

    DnnLayout layout(unsigned slot) const
    {
        if (slot == DNN_SRC || slot == DNN_DIFF_SRC) return source;
        if (slot == DNN_DST || slot == DNN_DIFF_DST) return destination;
        return slot == DNN_FILTER || slot == DNN_DIFF_FILTER ? filter : bias;
    }
    template <class T> bool usable_layouts() const
    {
        for (unsigned slot = 0; slot < 8; slot++) {
            if (offers & bit(slot) && !usable<T>(layout(slot))) return false;
        }
        return true;
    }
};

// C = op(A) op(B) + beta C by the thread layer.
template <class T>
void product(const char* transa, const char* transb, int m, int n, int k, const T* a, int lda, const T* b, int ldb,
             T beta, T* c, int ldc)
{
    const T one = 1;
    if constexpr (sizeof(T) == 4) zqr_blas_sgemm(transa, transb, &m, &n, &k, &one, a, &lda, b, &ldb, &beta, c, &ldc);
    else zqr_blas_dgemm(transa, transb, &m, &n, &k, &one, a, &lda, b, &ldb, &beta, c, &ldc);
}

// Products of few rows or columns may add all their terms one by one. So many lose no digits yet.
constexpr int summed_by_products = 4096;

// C = op(A) op(B), however many terms.
template <class T>
void long_product(const char* transa, const char* transb, int m, int n, int k, const T* a, int lda, const T* b, int ldb,
                  T* c, int ldc)
{
    // Columns times columns are added up in several registers, and long ones are quicker.
    const int most = *transa == 'T' ? 8 * summed_by_products : summed_by_products;
    const bool in_parts = k > most && std::min(m, n) < 4;
    const Work<T> part(in_parts ? uint64_t(m) * n : 0);
    const int some = in_parts && part ? most : k;
    product(transa, transb, m, n, some, a, lda, b, ldb, T(0), c, ldc);
    for (int i = some; i < k; i += some) {
        a += some * (*transa == 'N' ? lda : 1), b += some * (*transb == 'N' ? 1 : ldb);
        product(transa, transb, m, n, std::min(some, k - i), a, lda, b, ldb, T(0), (T*)part, m);
        for (int j = 0; j < n; j++) {
            for (int l = 0; l < m; l++) c[j * ldc + l] += part[j * m + l];
        }
    }
}

// Layers in which each output is a weighted sum of a whole image. Images, filters of one output and results are columns
// of matrices.
template <class T>
void weigh(Direction direction, int images, int in, int out, T* x, int ldx, T* y, int ldy, T* w)
{
    if (direction == backward_data) long_product("N", "N", in, images, out, w, in, y, ldy, x, ldx);
    else if (direction == backward_filter) long_product("N", "T", in, out, images, x, ldx, y, ldy, w, in);
    else long_product("T", "N", out, images, in, w, in, x, ldx, y, ldy);
}
template <class T> void add_bias(unsigned images, int out, T* y, const T* b)
{
    for (; images-- > 0; y += out) {
        for (int k = 0; k < out; k++) y[k] += b[k];
    }
}

// One float that adds up a large picture or batch loses half its digits: it takes so many numbers at most, and double
// precision the sums of those.
constexpr unsigned summed_at_once = 256;

template <class T> ZQR_INLINE T sum(const T* x, unsigned n)
{
    for (double total = 0;; x += summed_at_once, n -= summed_at_once) {
        Pack<T> some = {};
        sweep<T>(std::min(n, summed_at_once), 0, [&](auto at) { some += at.load(x); }, some);
        total += some.first();
        if (n <= summed_at_once) return total;
    }
}

// Each bias has a part in every element of its channel's planes.
template <class T> void bias_gradient(unsigned images, unsigned channels, unsigned plane, const T* dy, T* db)
{
    constexpr unsigned side_by_side = 64;
    share<T>(channels, [=](unsigned begin, unsigned end, unsigned) {
        for (unsigned width; begin < end; begin += width) {
            width = std::min(end - begin, side_by_side);
            double total[side_by_side] = {};
            for (unsigned first = 0; first < images; first += summed_at_once) {
                T some[side_by_side] = {};
                for (unsigned i = first; i < std::min(first + summed_at_once, images); i++) {
                    const T* const x = dy + (i * channels + begin) * plane;
                    const auto add = [&](auto part) {
                        for (unsigned c = 0; c < width; c++) some[c] += part(c);
                    };
                    if (plane == 1) add([=](unsigned c) { return x[c]; });
                    else add([=](unsigned c) { return sum(x + c * plane, plane); });
                }
                for (unsigned c = 0; c < width; c++) total[c] += some[c];
            }
            std::copy(total, total + width, db + begin);
        }
    });
}

} // namespace zqr::dnn
