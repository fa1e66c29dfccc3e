// No product reads or writes behind its matrices. The kernels are assembler, which the address sanitizer can't watch.
#include "blas/gemm/gemm.h"
#include "../page_end.h"
#include <gtest/gtest.h>

namespace zqr {
using namespace blas;
namespace {

template <class T> void multiply_to_the_edge()
{
    for (int m : {1, 2, 4, 7, 13, 40})
        for (int n : {1, 3, 4, 9})
            for (int k : {1, 5, 8, 19})
                for (const char* trans : {"NN", "NT", "TN", "CC"}) {
                    const bool plain_a = trans[0] == 'N', plain_b = trans[1] == 'N';
                    const int lda = plain_a ? m : k, ldb = plain_b ? k : n;
                    const AtPageEnd<T> a(m * k), b(k * n), c(m * n);
                    gemm(trans[0], trans[1], m, n, k, T(1), (const T*)a, lda, (const T*)b, ldb, T(1), (T*)c, m);
                }
}

TEST(GemmBounds, NothingBehindTheMatricesIsTouched)
{
#define X(l, T) multiply_to_the_edge<T>();
    ZQR_SDCZ(X)
}
} // namespace
} // namespace zqr
