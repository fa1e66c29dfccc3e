// What convolutions and inner products share: layers of weights that are computed as products of matrices.
#pragma once

#include "blas/level1/level1.h"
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

// Each bias has a part in every element of its channel's planes.
template <class T> void bias_gradient(unsigned images, unsigned channels, unsigned plane, const T* dy, T* db)
{
    share<T>(channels, [=](unsigned begin, unsigned end, unsigned) {
        std::fill(db + begin, db + end, T(0));
        for (unsigned i = 0; i < images; i++) {
            for (unsigned c = begin; c < end; c++) {
                const T* p = dy + (i * channels + c) * plane;
                Pack<T> sum = {};
                sweep<T>(plane, 0, [&](auto at) { sum += at.load(p); }, sum);
                db[c] += sum.first();
            }
        }
    });
}

} // namespace zqr::dnn
