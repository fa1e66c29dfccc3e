// Every product y := alpha op(A) x + beta y, compared with a plain loop in wide numbers.
#include "operands.h"

#define NAMES(l, T) DECLARE(zqr_blas_r7v_x##l##gemv)
ZQR_SDCZ(NAMES)

namespace {

// Calls call(a, x, y, alpha, beta) for increments, addresses and scalars of all kinds. op is 'N', 'T' or 'C'.
template <class T, class Call> void check(const Storage& storage, char op, Call call)
{
    const bool flip = op != 'N';
    const int rows = flip ? storage.n : storage.m, columns = flip ? storage.m : storage.n;
    const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 2}, {3, 1}, {-1, 1}, {-2, -3}, {1, 0}, {0, 1}};
    const T nan = narrow<T>({NAN, NAN}), scalars[][2] = {{number<T>(), 1}, {1, 0}, {number<T>(), number<T>()}, {0, number<T>()}, {0, 0}, {0, 1}};
    int shift = rand();
    for (const auto& [incx, incy] : increments) {
        for (const auto& [alpha, beta] : scalars) {
            const auto step = [&] { return (shift = (shift + 5) & 0xffff) % 4 * 4; };
            Matrix<T> a(storage, step());
            Vector<T> x(columns, incx, step()), y(rows, incy, step());
            if (beta == T(0)) {
                for (int i = 0; i < rows; i++) y[i] = nan;
            }
            std::vector<Wide> want;
            for (T t : y.copy()) want.push_back(wide(t));
            for (int i = 0; i < rows; i++) {
                Wide& w = want[y.place(i)];
                w = beta == T(0) ? Wide(0) : w * wide(beta);
            }
            for (int i = 0; i < rows; i++) {
                Wide sum = 0;
                for (int j = 0; j < columns; j++) {
                    const Wide e = flip ? a(j, i) : a(i, j);
                    sum += (op == 'C' ? conj(e) : e) * wide(x[j]);
                }
                if (!(alpha == T(0))) want[y.place(i)] += wide(alpha) * sum;
            }
            call(a, x, y, alpha, beta);
            bool right = y.surroundings_kept();
            for (int i = 0; i < rows; i++) right &= near(y[i], want[y.place(i)], columns * (incy ? 1 : rows));
            ASSERT_TRUE(right) << "type of " << sizeof(T) << " bytes, " << storage.m << " x " << storage.n << ' ' << op
                               << storage.uplo << " increments " << incx << ' ' << incy << " alpha "
                               << (double)wide(alpha).re << " beta " << (double)wide(beta).re;
        }
    }
}

const int sizes[][2] = {{1, 1}, {1, 9}, {2, 3}, {3, 2}, {5, 4}, {9, 1}, {8, 8}, {13, 15}, {40, 7}};

} // namespace

#define GEMV(l, T)                                                                                                     \
    TEST(Gemv, l)                                                                                                      \
    {                                                                                                                  \
        for (const auto& [m, n] : sizes) {                                                                                    \
            for (const char* trans : {"N", "n", "T", "t", "C", "x"}) {                                                 \
                const char op = strchr("Nn", *trans) ? 'N' : strchr("Tt", *trans) ? 'T' : 'C';                         \
                check<T>({Storage::full, ' ', m, n, 0, 0, m + 2}, op, [&](auto& a, auto& x, auto& y, T alpha, T beta) { \
                    zqr_blas_r7v_x##l##gemv(trans, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &beta,       \
                        y.data(), &y.inc);                                                                             \
                });                                                                                                    \
            }                                                                                                          \
        }                                                                                                              \
    }
ZQR_SDCZ(GEMV)
