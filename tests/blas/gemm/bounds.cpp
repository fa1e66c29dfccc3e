// No product reads or writes behind its matrices. The kernels are assembler, which the address sanitizer can't watch.
#include "blas/gemm/gemm.h"
#include <gtest/gtest.h>
#include <sys/mman.h>

namespace zqr {
using namespace blas;
namespace {

// Ends where a page begins that nobody may touch.
template <class T> class Matrix {
    static constexpr int page = 4096;
    const int bytes, mapped = (bytes + page - 1) / page * page + page;
    char* const start = (char*)mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);

public:
    Matrix(int rows, int columns) : bytes(rows * columns * sizeof(T))
    {
        mprotect(start + mapped - page, page, PROT_NONE);
    }
    ~Matrix() { munmap(start, mapped); }
    Matrix(const Matrix&) = delete;
    operator T*() const { return (T*)(start + mapped - page - bytes); }
};

template <class T> void multiply_to_the_edge()
{
    for (int m : {1, 2, 4, 7, 13, 40})
        for (int n : {1, 3, 4, 9})
            for (int k : {1, 5, 8, 19})
                for (const char* trans : {"NN", "NT", "TN", "CC"}) {
                    const bool plain_a = trans[0] == 'N', plain_b = trans[1] == 'N';
                    const int lda = plain_a ? m : k, ldb = plain_b ? k : n;
                    const Matrix<T> a(m, k), b(k, n), c(m, n);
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
