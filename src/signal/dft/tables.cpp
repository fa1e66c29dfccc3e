/*
 * Fills tables of the roots of unity exp(-2 pi i k / n), and tables for direct transforms: n roots
 * picked from a larger table, followed by a list of indices. The create functions allocate and
 * return null if that fails. The init functions write at the aligned start of memory the caller
 * brings, whose size the size functions tell, and return the end of the table, where a next one
 * can follow.
 */
#include "plan.h"

#include <cmath>

namespace zqr::signal {

template <class T> void fill_roots(Cx<T>* w, int n)
{
    // An eighth, a quarter or half of the circle is computed; the rest are its exact mirror images.
    const double angle = 6.283185307179586 / n;
    // For n = 12, roots 0 and 1 are computed, 2 and 3 come from 1 and 0, 4 to 6 from 2 to 0, and 7
    // to 11 from 5 to 1. Sources lie below k, so the loops must run in this order.
    const int computed = n % 4 == 0 ? n / 8 : n % 2 == 0 ? n / 4 : n / 2;
    int k = 0;
    for (; k <= computed; k++) w[k] = {T(std::cos(k * angle)), T(-std::sin(k * angle))};
    if (n % 4 == 0)
        for (; k <= n / 4; k++) w[k] = {-w[n / 4 - k].im, -w[n / 4 - k].re};
    for (; k <= n / 2; k++) w[k] = {-w[n / 2 - k].re, w[n / 2 - k].im};
    for (; k < n; k++) w[k] = conj(w[n - k]);
}

template <class T> void fill_direct_table(T* table, int n, const Cx<T>* base, int order)
{
    const auto roots = (Cx<T>*)table;
    const auto index = (int*)(roots + n);
    // The table base holds order roots, and order has to be a multiple of n. An index counts in
    // numbers of T, two to a root, and the list runs round twice: for n = 3, entry 4 is that of
    // root 1, 2.
    for (int k = 0; k < n; k++) {
        roots[k] = base[k * (order / n)];
        index[k] = index[n + k] = 2 * k;
    }
}

template void fill_roots(Cx<float>*, int);
template void fill_roots(Cx<double>*, int);
template void fill_direct_table(float*, int, const Cx<float>*, int);
template void fill_direct_table(double*, int, const Cx<double>*, int);

namespace {

template <class T> Cx<T>* create_roots(int n)
{
    const auto table = allocate<Cx<T>>(n * int64_t(sizeof(Cx<T>)));
    if (table) fill_roots(table, n);
    return table;
}
template <class T> Cx<T>* init_roots(int n, Cx<T>* memory)
{
    fill_roots(aligned(memory), n);
    return aligned(memory) + n;
}
template <class T> int roots_bytes(int n) { return up64(n * int64_t(sizeof(Cx<T>))); }

template <class T> T* create_direct_table(int n, const Cx<T>* base, int order)
{
    const auto table = allocate<T>(direct_table_bytes<T>(n));
    if (table) fill_direct_table(table, n, base, order);
    return table;
}
template <class T> void* init_direct_table(int n, const Cx<T>* base, int order, T* memory)
{
    fill_direct_table(aligned(memory), n, base, order);
    return (char*)aligned(memory) + direct_table_bytes<T>(n);
}
template <class T> int direct_table_size(int n) { return up64(direct_table_bytes<T>(n)); }

} // namespace

#define TABLES(s, T)                                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsCreateTabDftBase_##s, create_roots<T>)          \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitTabDftBase_##s, init_roots<T>)              \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeTabDftBase_##s, roots_bytes<T>)          \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsCreateTabDftDir_##s, create_direct_table<T>)    \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitTabDftDir_##s, init_direct_table<T>)        \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeTabDftDir_##s, direct_table_size<T>)
TABLES(64f, double)
TABLES(32f, float)

} // namespace zqr::signal
