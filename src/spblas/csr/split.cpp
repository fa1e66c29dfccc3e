// Sums of products whose rows were split between threads
#include "common/simd.h"

namespace zqr::spblas {
namespace {

// y += part(0) + ... in this order, in one pass over y
template <class T, class Part> void add_parts(int n, T* y, int parts, Part part)
{
    if (parts < 1) return;
    // Each element takes its parts in turn onto its old value, so it rounds as if whole parts were
    // added one after another.
    sweep<T>(n, 0, [&](auto at) {
        Pack<T> sum = at.load(y);
        for (int u = 0; u < parts; u++) sum += at.load(part(u));
        at.store(y, sum);
    });
}

template <class T>
void split(const int* first, const int* last, const int* nthreads, const int* ldwork, const T* work, T* y)
{
    if (*last < *first) return;
    const int before = *first - 1, ld = *ldwork;
    // One part fewer than threads, ld numbers apart in work. Parts are indexed like y, so `before`
    // shifts both.
    add_parts(*last - before, y + before, *nthreads - 1, [=](int u) { return work + u * ld + before; });
}

template <class T>
void split_lower(const int* nthreads, const int* n, const int* ithread, const void*, const T* const* workptr, T* y)
{
    if (*n < 1) return;
    const int before = *ithread - 1, start = before * *n;
    // y already starts at the block, the parts do not. With 4 threads, ithread 2 and n = 100, y
    // gets workptr[1] and workptr[2], both from element 100.
    add_parts(*n, y, *nthreads - *ithread, [=](int u) { return workptr[before + u] + start; });
}

template <class T>
void split_upper(const int* n, const int* nb, const int* nprev, const void*, const T* const* workptr, T* y)
{
    if (*n < 1) return;
    const int block = *nb, blocks = *nprev;
    // With nprev = 3 and nb = 100 the parts are workptr[1] + 200, workptr[2] + 100 and workptr[3]
    // + 0; workptr[0] is not read.
    add_parts(*n, y, blocks, [=](int u) { return workptr[u + 1] + (blocks - 1 - u) * block; });
}

#define EXPORT(l, T)                                               \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##split_par, split<T>)         \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##split_syml_par, split_lower<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##split_symu_par, split_upper<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::spblas
