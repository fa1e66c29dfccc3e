// The dense square of a sparse matrix, C = beta C + alpha A B with B the transpose of A, or C = beta C + alpha A^T A.
// The caller wants the upper triangle, which alone is scaled by beta.
#include "sparse/products/rows.h"

namespace zqr::sparse {
namespace {

// C, stored by rows or by columns
template <class T, bool by_rows> struct Dense {
    T* c;
    int ld;
    T& operator()(int i, int j) const { return by_rows ? c[i * ld + j] : c[i + j * ld]; }
};

// skip[k] entries of B's row k lie left of the diagonal for the row of A that needs it next.
template <class T, bool by_rows>
void add_product(int first, int end, int n, const Rows<T>& a, const Rows<T>& b, int* skip, const T* alpha, T beta,
                 Dense<T, by_rows> c)
{
    for (int i = first; i < end; i++) {
        for (int j = i; j < n; j++) c(i, j) = c(i, j) * beta;
        for (int p = a.start(i); p < a.end(i); p++) {
            const int k = a.column(p);
            const T s = alpha ? *alpha * a.values[p] : a.values[p];
            for (int q = b.start(k) + skip[k]++; q < b.end(k); q++) c(i, b.column(q)) += b.values[q] * s;
        }
    }
}

template <class T, bool by_rows>
void add_square(int first, int end, int n, const Rows<T>& a, const T* alpha, T beta, Dense<T, by_rows> c)
{
    // Whole lines of the triangle, as they are stored
    for (int line = 0; line < n; line++)
        for (int k = by_rows ? line : 0; k < (by_rows ? n : line + 1); k++) {
            T& element = by_rows ? c(line, k) : c(k, line);
            element = beta == 0 ? T(0) : element * beta;
        }
    for (int i = first; i < end; i++)
        for (int p = a.start(i); p < a.end(i); p++) {
            const T s = alpha ? *alpha * a.values[p] : a.values[p];
            for (int q = a.start(i); q < a.end(i); q++) c(a.column(p), a.column(q)) += a.values[q] * s;
        }
}

template <class T, bool by_rows>
void product(int first, int end, int n, Rows<T> a, Rows<T> b, int* skip, T beta, T* c, int ldc)
{
    add_product<T, by_rows>(first, end, n, a, b, skip, nullptr, beta, {c, ldc});
}
template <class T, bool by_rows>
void scaled_product(int first, int end, int n, Rows<T> a, Rows<T> b, int* skip, T alpha, T beta, T* c, int ldc)
{
    add_product<T, by_rows>(first, end, n, a, b, skip, &alpha, beta, {c, ldc});
}
template <class T, bool by_rows> void square(int first, int end, int n, Rows<T> a, T beta, T* c, int ldc)
{
    add_square<T, by_rows>(first, end, n, a, nullptr, beta, {c, ldc});
}
template <class T, bool by_rows>
void scaled_square(int first, int end, int n, Rows<T> a, T alpha, T beta, T* c, int ldc)
{
    add_square<T, by_rows>(first, end, n, a, &alpha, beta, {c, ldc});
}

} // namespace

#define SQUARES(l, T)                                                                    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrkd_c_ker_i4_r7v, product<T, true>)        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrkd_f_ker_i4_r7v, product<T, false>)       \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrkd_alf_c_ker_i4_r7v, scaled_product<T, true>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrkd_alf_f_ker_i4_r7v, scaled_product<T, false>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_t_syrkd_c_ker_i4_r7v, square<T, true>)         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_t_syrkd_f_ker_i4_r7v, square<T, false>)        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_t_syrkd_alf_c_ker_i4_r7v, scaled_square<T, true>)   \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_t_syrkd_alf_f_ker_i4_r7v, scaled_square<T, false>)
ZQR_SDCZ(SQUARES)

} // namespace zqr::sparse
