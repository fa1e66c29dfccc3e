#include <gtest/gtest.h>
#include "blas/gemm/gemm.h"
#include <vector>

namespace zqr {
namespace {

template <class T> class Gemm : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Gemm, Types);

// Small whole numbers: every order of additions gives the same bits.
template <class T> T number()
{
    static unsigned state = 1;
    const auto next = [] { return (int)((state = state * 1664525u + 1013904223u) >> 24) % 7 - 3; };
    if constexpr (is_complex<T>) return T(next(), next());
    else return next();
}

template <class T> std::vector<T> matrix(int elements)
{
    std::vector<T> x(elements);
    for (T& t : x) t = number<T>();
    return x;
}

TYPED_TEST(Gemm, EveryTransposition)
{
    using T = TypeParam;
    for (char ta : {'N', 't', 'C'})
        for (char tb : {'n', 'T', 'c'}) {
            const int m = 7, n = 5, k = 9, ld = 11;
            const auto a = matrix<T>(ld * ld), b = matrix<T>(ld * ld), old = matrix<T>(ld * ld);
            auto c = old;
            const T alpha = number<T>(), beta = number<T>();
            gemm(ta, tb, m, n, k, alpha, a.data(), ld, b.data(), ld, beta, c.data(), ld);
            const auto op = [&](char t, const std::vector<T>& x, int i, int j) {
                return is(&t, 'N') ? x[i + j * ld] : is(&t, 'T') ? x[j + i * ld] : conj(x[j + i * ld]);
            };
            for (int j = 0; j < ld; j++)
                for (int i = 0; i < ld; i++) {
                    T want = old[i + j * ld];
                    if (i < m && j < n) {
                        T sum = 0;
                        for (int l = 0; l < k; l++) sum += op(ta, a, i, l) * op(tb, b, l, j);
                        want = alpha * sum + beta * want;
                    }
                    EXPECT_TRUE(c[i + j * ld] == want) << ta << tb << i << ' ' << j;
                }
        }
}
} // namespace
} // namespace zqr
