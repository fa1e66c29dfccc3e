// Products and solves with a triangle stay inside their matrices.
#include "matrices.h"
#include "../page_end.h"

// Calls the triangular solves and products with operands that have room for exactly order * order
// and m * n numbers, in AtPageEnd memory. Results are not compared; the test relies on a stray
// access ending the program.
#define DECLARE(l, T) extern "C" zqr::Call zqr_blas_r7v_x##l##trsm, zqr_blas_r7v_x##l##trmm;
ZQR_SDCZ(DECLARE)

namespace zqr {
namespace {

template <class T> void go_to_the_edge(Call* routine)
{
    const T one = 1;
    for (int order : {1, 2, 3, 4, 7, 9, 33})
        for (int others : {1, 3, 6, 17, 34})
            for (const char* side : {"L", "R"})
                for (const char* uplo : {"L", "U"})
                    for (const char* trans : {"N", "C"}) {
                        const int m = *side == 'L' ? order : others, n = *side == 'L' ? others : order;
                        const AtPageEnd<T> a(order * order), b(m * n);
                        // Diagonal elements lie order + 1 apart. The solves divide by them, as "N"
                        // declares a diagonal that is not implicitly 1.
                        for (int i = 0; i < order; i++) a[i * (order + 1)] = 1;
                        routine(side, uplo, trans, "N", &m, &n, &one, (T*)a, &order, (T*)b, &m);
                    }
}

TEST(TriangleBounds, NothingBehindTheMatricesIsTouched)
{
#define CHECK(l, T) go_to_the_edge<T>(zqr_blas_r7v_x##l##trsm), go_to_the_edge<T>(zqr_blas_r7v_x##l##trmm);
    ZQR_SDCZ(CHECK)
}
} // namespace
} // namespace zqr
