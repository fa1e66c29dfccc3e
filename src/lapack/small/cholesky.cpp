// Cholesky factorization of small matrices.
#include "common/division.h"
#include "common/memory.h"
#include "lapack/small/order.h"

namespace zqr::lapack {
namespace {

// A triangle as a lower one: element i, j for i >= j lies at a[i * down + j * right]. One of the steps is 1, the second
// for an upper triangle. N is the order where it is a constant, else 0.
template <int N, class T> struct Triangle {
    T* a;
    int n, down, right;

    ZQR_INLINE T* row(int i) const { return a + i * down; }
    ZQR_INLINE T& operator()(int i, int j) const { return a[i * down + j * right]; }

    // The diagonal element j less the squares left of it; its own imaginary part counts as zero.
    ZQR_INLINE T pivot(int j) const
    {
        T sum = real((*this)(j, j));
        if constexpr (N > 0) {
#pragma GCC unroll 8
            for (int k = 0; k < j; k++) sum -= (*this)(j, k) * (*this)(j, k);
            return sum;
        } else {
            if constexpr (is_complex<T>)
                if (n <= 5) {
                    for (int k = 0; k < j; k++) {
                        const T x = (*this)(j, k);
                        sum.re = sum.re - x.re * x.re - x.im * x.im;
                    }
                    return sum;
                }
            // Partial sums: for real numbers, but not down a column of floats
            const bool lanes = !is_complex<T> && (sizeof(T) == 8 || right == 1);
            Pack<T> s = load1(&sum);
            sweep<T>(j, lanes ? 0 : -1, [&](auto at) {
                const Pack<T> x = at.load(row(j), right);
                s -= conj(x) * x;
            }, s);
            return s.first();
        }
    }

    // The elements below the diagonal element j, less the products of their rows and row j
    ZQR_INLINE void update(int j) const
    {
        if constexpr (N > 0) {
#pragma GCC unroll 8
            for (int i = j + 1; i < N; i++)
#pragma GCC unroll 8
                for (int k = 0; k < j; k++) (*this)(i, j) -= (*this)(i, k) * (*this)(j, k);
            return;
        }
        if constexpr (is_complex<T>)
            if (n <= 5) {  // these orders round after each real product, all but some imaginary ones
                for (int i = j + 1; i < n; i++) {
                    T& t = (*this)(i, j);
                    for (int k = 0; k < j; k++) {
                        const T x = (*this)(j, k), y = (*this)(i, k);
                        t.re = t.re - x.re * y.re - x.im * y.im;
                        t.im = k ? t.im + (x.im * y.re - x.re * y.im) : t.im + x.im * y.re - x.re * y.im;
                    }
                }
                return;
            }
        if (right == 1)
            for (int i = j + 1; i < n; i++) {
                Pack<T> s = load1(row(i) + j);
                sweep<T>(j, is_complex<T> ? -1 : 0, [&](auto at) { s -= conj(at.load(row(j))) * at.load(row(i)); }, s);
                store1(row(i) + j, s);
            }
        else {
            int k = 0;
            for (; k + 4 <= j; k += 4) subtract_columns<4>(j, k);
            for (; k < j; k++) subtract_columns<1>(j, k);
        }
    }

    // Subtracts multiples of some columns from k on from column j, below its diagonal: in order, but in one pass.
    template <int count> ZQR_INLINE void subtract_columns(int j, int k) const
    {
        Pack<T> factor[count];
        const T* column[count];
        for (int c = 0; c < count; c++) {
            factor[c] = conjugate(gather(&(*this)(j, k + c), 0));
            column[c] = &(*this)(j + 1, k + c);
        }
        sweep<T>(n - j - 1, 0, [&, x = &(*this)(j + 1, j)](auto at) {
            Pack<T> rest = at.load(x);
            for (int c = 0; c < count; c++) rest -= at.load(column[c]) * factor[c];
            at.store(x, rest);
        });
    }

    // Returns the number of the first pivot that is not positive, or 0. All behind that pivot stays as it was.
    ZQR_INLINE int factor() const
    {
#pragma GCC unroll 8
        for (int j = 0; j < n; j++) {
            const T square = pivot(j);
            if (!(real(square) > 0)) {
                (*this)(j, j) = square;
                return j + 1;
            }
            const T root = with_real(square, std::sqrt(real(square)));
            (*this)(j, j) = root;
            if (j == n - 1) break;
            update(j);
            if (N > 0 && j == N - 2) {  // for a single element a reciprocal saves nothing
                (*this)(N - 1, j) = scaled_quotient((*this)(N - 1, j), root);
                continue;
            }
            T r;
            if constexpr (is_complex<T>) r = root.im == 0 ? T(1 / root.re, -0.0) : scaled_reciprocal(root);
            else r = 1 / root;
#pragma GCC unroll 8
            for (int i = j + 1; i < n; i++) (*this)(i, j) = (*this)(i, j) * r;
        }
        return 0;
    }
};

template <class T> void potrf(const char* uplo, const int* n, T* a, const int* lda, int* info);

// Columns of an upper triangle that lie large powers of two apart push each other out of the cache. Then a copy is
// factored, whose columns lie an odd number of cache lines apart. Returns whether it was: there may be no memory.
template <class T> [[gnu::noinline]] bool factor_copy(int n, T* a, int lda, int* info)
{
    const unsigned bytes = lda * sizeof(T), apart = std::min(bytes & -bytes, 4096u);
    if (apart < 1024 || n * apart <= 16 * 4096) return false;
    const int line = 64 / sizeof(T), step = ((n / line + 1) | 1) * line;
    const Work<T> copy(uint64_t(n) * step);
    if (!copy) return false;
    for (int j = 0; j < n; j++) std::copy_n(a + j * lda, j + 1, copy + j * step);
    potrf("U", &n, (T*)copy, &step, info);
    for (int j = 0; j < n; j++) std::copy_n(copy + j * step, j + 1, a + j * lda);
    return true;
}

template <class T> void potrf(const char* uplo, const int* n, T* a, const int* lda, int* info)
{
    const bool upper = is(uplo, 'U');
    const int down = upper && *n > 1 ? *lda : 1, right = upper || *n <= 1 ? 1 : *lda;
    *info = with_order<T, 5>(*n, [=]<int N>() {
        if constexpr (N == 0) {
            if (upper && *n > 16 && factor_copy(*n, a, *lda, info)) return *info;
            return Triangle<0, T>{a, *n, down, right}.factor();
        } else {
            T local[N * N];
#pragma GCC unroll 8
            for (int j = 0; j < N; j++)
#pragma GCC unroll 8
                for (int i = j; i < N; i++) local[i + j * N] = a[i * down + j * right];
            const int failed = Triangle<N, T>{local, N, 1, N}.factor();
#pragma GCC unroll 8
            for (int j = 0; j < N; j++)
#pragma GCC unroll 8
                for (int i = j; i < N; i++) a[i * down + j * right] = local[i + j * N];
            return failed;
        }
    });
}

#define EXPORT(p, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##potrf_small, potrf<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::lapack
