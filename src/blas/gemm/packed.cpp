// An operand of many products, prepared once: alpha op(X) as a plain matrix in a block of memory with a header.
#include "blas/gemm/elements.h"
#include "blas/gemm/packed.h"
#include "services/core.h"
#include <cstdint>

namespace zqr::blas {
namespace {

// Returns the header, or null after a warning. Only the header is filled in; the matrix itself is
// left for a later copy.
template <class T, const char* name> PackedMatrix* alloc(const char* operand, const int* m, const int* n, const int* k)
{
    // The leading dimension makes columns start in different cache sets.
    constexpr int unit = 2048 / sizeof(T), page = 4096, huge_page = 2 << 20;
    // Rounds up to 2048 bytes and adds 512 more: 1000 floats become 1024 + 128 = 1152.
    const auto pad = [](long long x) { return (x + unit - 1) / unit * unit + unit / 4; };
    const long long pm = pad(*m), pn = pad(*n), pk = pad(*k), elements = (is(operand, 'A') ? pm : pn) * pk;
    constexpr unsigned extra = page + 2 * huge_page;
    // The whole request must fit in 32 bits. One that does not is never made, and is reported like
    // a failed allocation.
    const bool fits = elements <= (UINT32_MAX - extra) / sizeof(T);
    auto* p = (PackedMatrix*)(fits ? zqr_serv_allocate(elements * sizeof(T) + extra, 128) : nullptr);
    if (zqr_serv_check_ptr_and_warn(p, name)) return nullptr;
    // Puts the matrix one page past the next 2 MB boundary, counted in elements from the header. A
    // block that starts on a boundary gives 4096 bytes, or 1024 floats, so the matrix never
    // overlaps the header.
    const int offset = (-(uintptr_t)p % huge_page + page) / sizeof(T);
    *p = {offset, *m, *n, *k, (int)pm, (int)pn, (int)pk};
    return p;
}

void release(void* p) { zqr_serv_deallocate(p); }

template <class T, Op op>
void copy(const int* rows, const int* columns, const T* x, const int* ldx, const T* alpha, T* to, const int* ldo)
{
    const int ld = *ldo;
    const T factor = *alpha;
    each_element<op>(*rows, *columns, x, *ldx, [=](int i, int j, T t) { to[i + j * ld] = factor * t; });
}

template <class T>
void pack(const char* operand, const char* trans, const int* m, const int* n, const int* k, const T* alpha, const T* x,
          const int* ldx, T* to, const int* ldo)
{
    // op(A) is m by k and op(B) is k by n. Any trans but 'N' means transposed, 'C' included, which
    // is enough as only real types are exported.
    const bool a = is(operand, 'A');
    (is(trans, 'N') ? copy<T, Op::plain> : copy<T, Op::transposed>)(a ? m : k, a ? k : n, x, ldx, alpha, to, ldo);
}
constexpr char s_name[] = "SGEMM_ALLOC", d_name[] = "DGEMM_ALLOC";
} // namespace

#define PACKED(l, T)                                                            \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_alloc, alloc<T, l##_name>)             \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_free, release)                         \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_pack, pack<T>)                        \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_##l##copy_notrans, copy<T, Op::plain>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_##l##copy_trans, copy<T, Op::transposed>)
ZQR_SD(PACKED)

} // namespace zqr::blas
