// Batches of small matrices on the calling thread
#include "common/zqr.h"
#include "thread/route.h"
#include <cstddef>
#include <utility>

#define ROUTES(l, T)                                                              \
    ZQR_ROUTE(zqr_blas_##l##gepack_compact, zqr_blas_r7v_x##l##gepack_compact)    \
    ZQR_ROUTE(zqr_blas_##l##geunpack_compact, zqr_blas_r7v_x##l##geunpack_compact)
ZQR_SDCZ(ROUTES)

namespace zqr {
namespace {

using Kernel = void(const void*, ...);

// The kernels work on whole groups, whose number they round down. Here the last group counts too: beside the caller's
// matrices it holds identities. A group takes 16 bytes of each number, or with width 1 or 2 twice or four times as
// many.
template <Kernel& kernel, size_t size, class Options> struct WholeGroups;
template <Kernel& kernel, size_t size, size_t... i> struct WholeGroups<kernel, size, std::index_sequence<i...>> {
    template <size_t> using Option = const void*;

    static void call(Option<i>... options, const int* width, const int* count)
    {
        const int matrices = *width >= 0 && *width <= 2 ? 16 / size << *width : 1;
        const int all = (*count + matrices - 1) / matrices * matrices;
        kernel(options..., width, &all);
    }
};

} // namespace

#define WHOLE_GROUPS(name, T, options)                                    \
    extern "C" Kernel zqr_blas_r7v_x##name##_compact;                     \
    ZQR_EXPORT_AS(zqr_blas_##name##_compact,                              \
        WholeGroups<zqr_blas_r7v_x##name##_compact, sizeof(Real<T>), std::make_index_sequence<options>>::call)
#define PRODUCTS_AND_SOLVES(l, T) WHOLE_GROUPS(l##gemm, T, 14) WHOLE_GROUPS(l##trsm, T, 12)
ZQR_SDCZ(PRODUCTS_AND_SOLVES)

} // namespace zqr
