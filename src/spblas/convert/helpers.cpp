// Small services for callers that handle sparse arrays of any type.
#include "common/simd.h"
#include "services/core.h"
#include "spblas/convert/lines.h"

namespace zqr::spblas {
namespace {

// The count comes by pointer and the value by type, so one template serves each letter of HELPERS.
template <class T> void clear(T* x, const int* n) { std::fill_n(x, *n, T(0)); }
template <class T> void set_to_one(T* x) { *x = T(1); }
template <class T> void negate(T* x) { *x = -*x; }
// Negative zero gives 0 and NaN gives 1, as the flag negates an equality.
template <class T> void test(const T* x, int* is_not_zero) { *is_not_zero = !(*x == 0); }

} // namespace

// A size of 0 gives null without a call to the allocator.
ZQR_EXPORT void* zqr_spblas_r7v_spmalloc(const int* bytes) { return *bytes ? zqr_serv_malloc(*bytes, 128) : nullptr; }
// Takes the address of the caller's pointer, not the pointer itself.
ZQR_EXPORT void zqr_spblas_r7v_spfree(void** block) { zqr_serv_free(*block); }

#define HELPERS(l, T)                                    \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##zeros, clear<T>)   \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##ones, set_to_one<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##neones, negate<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##zerocheck, test<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##sortrow, sort_rows<T>)
ZQR_SDCZ(HELPERS)

} // namespace zqr::spblas
