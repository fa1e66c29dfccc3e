// Norms of general, symmetric and Hermitian matrices. A NaN anywhere makes them NaN.
#include "blas/level1/level1.h"
#include "common/division.h"
#include "zqr/blas.h"

namespace zqr::lapack {
namespace {

// The largest of some values, or a NaN among them.
template <class R> void take(R& largest, R value)
{
    if (value > largest || value != value) largest = value;
}

// ---- The largest absolute value

template <class R> struct Largest {
    Pack<R> most = {};
    decltype(most.v != most.v) nan = {};

    void take(int n, const R* x)
    {
        sweep<R>(n, 0, [&](auto at) {
            const Pack<R> a = blas::abs(at.load(x));
            most.v = a.v > most.v ? a.v : most.v;
            nan |= a.v != a.v;
        });
    }
    R result() const
    {
        R largest = 0;
        for (int k = 0; k < most.size; k++) lapack::take(largest, nan[k] ? R(NAN) : most.v[k]);
        return largest;
    }
};
// Squares tell which is the largest; one root is enough.
template <class R> struct Largest<Cx<R>> {
    Wider<R> most = 0;

    void take(int n, const Cx<R>* x)
    {
        for (int i = 0; i < n; i++) lapack::take(most, squared_modulus(x[i]));
    }
    R result() const { return std::sqrt(most); }
};

// ---- The root of the sum of squares

// Squares of scaled numbers in double precision. Several sums side by side, as one alone would wait for itself. They go
// to the total after some hundred squares each, so that long sums keep their digits.
struct Squares {
    static constexpr int most = 4096;
    const double scale;
    Pack<double> total = {}, sums[4] = {};
    int taken = 0;

    template <std::floating_point R> ZQR_INLINE void add(int n, const R* x)
    {
        for (; n > 0; n -= most, x += most) {
            const int count = std::min(n, most);
            add_piece(count, x);
            if ((taken += count) >= most) collect();
        }
    }
    template <class R> ZQR_INLINE void add(int n, const Cx<R>* x) { add(2 * n, &x->re); }
    template <class R> ZQR_INLINE void add_piece(int n, const R* x)
    {
        const auto add_one = [this](Pack<double>& sum, Pack<double> a) ZQR_LAMBDA {
            a.v *= scale;
            sum += a * a;
        };
        int i = 0;
        for (; i + 8 <= n; i += 8)
            unroll<4>([&](auto k) ZQR_LAMBDA { add_one(sums[k], {widen(x + i + 2 * k)}); });
        for (; i + 2 <= n; i += 2) add_one(sums[0], {widen(x + i)});
        if (i < n) add_one(sums[1], Pack<double>{x[i], 0});
    }
    ZQR_INLINE void collect()
    {
        total += sums[0] + sums[1] + (sums[2] + sums[3]);
        for (auto& s : sums) s = Pack<double>{};
        taken = 0;
    }
    ZQR_INLINE void twice() { collect(), total += total; }
    ZQR_INLINE double sum() { return collect(), total.v[0] + total.v[1]; }
};

// The root of the squares that collect(squares) adds up, once more with scaled numbers if they leave the range.
template <class R, class Collect> ZQR_INLINE R root_of_squares(Collect collect)
{
    Squares squares{1};
    collect(squares);
    const double sum = squares.sum();
    if (sizeof(R) == 4 || (sum > 1e-280 && sum < INFINITY)) return std::sqrt(sum);
    Squares scaled{sum > 1 ? 0x1p-600 : 0x1p600};
    collect(scaled);
    return std::sqrt(scaled.sum()) / scaled.scale;
}

// ---- General matrices

template <class T> Real<T> sum_of_moduli(int n, const T* x)
{
    const int one = 1;
    if (n >= 32) {  // a call takes longer than a few numbers
        if constexpr (std::is_same_v<T, float>) return zqr_blas_r7v_xsasum(&n, x, &one);
        if constexpr (std::is_same_v<T, double>) return zqr_blas_r7v_xdasum(&n, x, &one);
    }
    if (sizeof(Real<T>) == 4 && n > 256) [[unlikely]] {  // by halves: one float loses digits over many terms
        const int half = n / 2;
        return sum_of_moduli(half, x) + sum_of_moduli(n - half, x + half);
    }
    Real<T> sum = 0;
    for (int i = 0; i < n; i++) sum += modulus(x[i]);
    return sum;
}

template <class T>
Real<T> norm(const char* which, const int* rows, const int* columns, const T* a, const int* lda, Real<T>* work)
{
    const int m = *rows, n = *columns, ld = *lda;
    if (std::min(m, n) == 0) return 0;
    const auto each_column = [=](auto step) { for (int j = 0; j < n; j++) step(a + j * ld); };
    Real<T> largest = 0;
    if (is(which, 'M')) {
        Largest<T> all;
        each_column([&](const T* column) { all.take(m, column); });
        return all.result();
    }
    if (is(which, 'O') || *which == '1') {
        each_column([&](const T* column) { take(largest, sum_of_moduli(m, column)); });
        return largest;
    }
    if (is(which, 'I')) {
        std::fill(work, work + std::max(m, 0), 0);
        each_column([=](const T* column) { for (int i = 0; i < m; i++) work[i] += modulus(column[i]); });
        for (int i = 0; i < m; i++) take(largest, work[i]);
        return largest;
    }
    if (is(which, 'F') || is(which, 'E'))
        return root_of_squares<Real<T>>([=](auto& squares) {
            each_column([&](const T* column) { squares.add(m, column); });
        });
    return 0;
}

// ---- Matrices of which one triangle is stored

template <class T, bool hermitian>
Real<T> triangle_norm(const char* which, const char* uplo, const int* order, const T* a, const int* lda, Real<T>* work)
{
    const int n = *order, ld = *lda;
    if (n == 0) return 0;
    const bool upper = is(uplo, 'U');
    // With the rows from .. to - 1 that a column has beside its diagonal
    const auto each_column = [=](auto step) {
        for (int j = 0; j < n; j++) upper ? step(j, 0, j) : step(j, j + 1, n);
    };
    const auto diagonal = [=](int j) {
        if constexpr (hermitian) return std::abs(a[j + j * ld].re);
        else return modulus(a[j + j * ld]);
    };
    Real<T> largest = 0;
    if (is(which, 'M')) {
        Largest<T> all;
        each_column([&](int j, int from, int to) {
            all.take(to - from, a + from + j * ld);
            take(largest, diagonal(j));
        });
        take(largest, all.result());
        return largest;
    }
    if (is(which, 'O') || is(which, 'I') || *which == '1') {
        std::fill(work, work + std::max(n, 0), 0);
        each_column([&](int j, int from, int to) {
            Real<T> sum = upper ? 0 : diagonal(j) + work[j];
            for (int i = from; i < to; i++) {
                const Real<T> t = modulus(a[i + j * ld]);
                sum += t;
                work[i] += t;
            }
            work[j] = upper ? sum + diagonal(j) : sum;
        });
        for (int j = 0; j < n; j++) take(largest, work[j]);
        return largest;
    }
    if (is(which, 'F') || is(which, 'E'))
        return root_of_squares<Real<T>>([=](auto& squares) {
            each_column([&](int j, int from, int to) { squares.add(to - from, a + from + j * ld); });
            squares.twice();
            for (int j = 0; j < n; j++) {
                if constexpr (hermitian) squares.add(1, &a[j + j * ld].re);
                else squares.add(1, a + j + j * ld);
            }
        });
    return 0;
}

} // namespace

#define GENERAL(l, T)                                         \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lange, norm<T>)     \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lansy, triangle_norm<T, false>)
#define HERMITIAN(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lanhe, triangle_norm<T, true>)
ZQR_SDCZ(GENERAL) ZQR_CZ(HERMITIAN)

} // namespace zqr::lapack
