// Reports, work memory, and properties of the arithmetic.
#include "member.h"
#include "services/core.h"
#include <dlfcn.h>

namespace zqr::xblas {

ZQR_EXPORT void zqr_xblas_r7v_BLAS_error(const char*, int, int, const char*) {}

// Looked up when it is needed: the library binds its own functions at link time, but a program may bring its own hook.
void report(const char* name, int position, int value, const char* text)
{
    ((decltype(&zqr_xblas_r7v_BLAS_error))dlsym(RTLD_DEFAULT, "zqr_xblas_r7v_BLAS_error"))(name, position, value, text);
}

ZQR_EXPORT void* zqr_xblas_r7v_blas_malloc(int bytes)
{
    return bytes < 0 ? nullptr : zqr_serv_allocate(bytes, 128);
}
ZQR_EXPORT void zqr_xblas_r7v_blas_free(void* block) { zqr_serv_deallocate(block); }

ZQR_EXPORT int zqr_xblas_r7v_BLAS_fpinfo_x(int cmach, int prec)
{
    if (cmach < blas_base || cmach > blas_emax || prec < blas_prec_single || prec > blas_prec_extra) return 0;
    static const short single[] = {2, 24, 1, 1, -126, 127}, other[] = {2, 53, 1, 1, -1022, 1023},
                       extra[] = {2, 105, 0, 0, -1022, 1023};
    return (prec == blas_prec_single ? single : prec == blas_prec_extra ? extra : other)[cmach - blas_base];
}
ZQR_EXPORT int zqr_xblas_r7v_blas_fpinfo_x(const int* cmach, const int* prec)
{
    return zqr_xblas_r7v_BLAS_fpinfo_x(*cmach, *prec);
}

} // namespace zqr::xblas
