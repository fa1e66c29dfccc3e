// Every kernel for compressed rows against the dense matrix that it stands for.
#include "dense.h"
#include <algorithm>
#include <cmath>
#include <numeric>

namespace zqr::spblas {
namespace {

// Rows out of order within themselves, with gaps between them and positions that count from 5
template <class T> struct Compressed {
    std::vector<T> values;
    std::vector<int> columns, starts, ends;

    Compressed(const Dense<T>& a, int base)
    {
        for (int i = 0; i < a.rows; i++) {
            std::vector<int> order(a.columns);
            std::iota(order.begin(), order.end(), 0);
            if (i % 2) std::rotate(order.begin(), order.begin() + rand() % a.columns, order.end());
            starts.push_back(5 + (int)values.size());
            for (int j : order) {
                if (a(i, j) == 0) continue;
                values.push_back(a(i, j));
                columns.push_back(j + base);
            }
            ends.push_back(5 + (int)values.size());
            values.push_back(NAN);
            columns.push_back(-1000000);
        }
    }
};

template <class T> using Arrays = void (*)(const int* first, const int* last, const int* m, const int* k, const T* alpha,
                                           const T* val, const int* indx, const int* pntrb, const int* pntre, const T* x,
                                           T* y, const T* beta);

template <class T> void csr_mvout_par(const Kernel& kernel)
{
    const Letters l = kernel.letters;
    const auto call = (Arrays<T>)kernel.call;
    const bool adds_anywhere = uses(l).column;
    for (int m : {1, 2, 17, 70}) {
        const int k = l.structure == 'g' ? m + 3 : m;
        const Dense<T> stored = scattered<T>(m, k), a = applied(described(stored, l), l);
        const Compressed<T> rows(stored, l.first_index());
        const auto x = small_integers<T>(a.columns), y = small_integers<T>(a.rows);
        const T alpha = small_integer<T>(), beta = small_integer<T>(), zero = T(0);
        const auto multiplied = [&](int first, int last, std::vector<T> to, T scale) {
            call(&first, &last, &m, &a.rows, &alpha, rows.values.data(), rows.columns.data(), rows.starts.data(),
                 rows.ends.data(), x.data(), to.data(), &scale);
            return to;
        };
        auto expected = y;
        multiply(a, alpha, x.data(), {1, 0}, beta, expected.data(), {1, 0}, 1);
        EXPECT_TRUE(multiplied(1, m, y, beta) == expected) << m;

        // In two parts, into what held NaN before
        const std::vector<T> nan(a.rows, T(NAN));
        expected = nan;
        multiply(a, alpha, x.data(), {1, 0}, zero, expected.data(), {1, 0}, 1);
        auto halves = multiplied(1, m / 2, nan, zero);
        const auto rest = multiplied(m / 2 + 1, m, adds_anywhere ? nan : halves, zero);
        for (int i = 0; i < a.rows; i++) halves[i] = adds_anywhere ? halves[i] + rest[i] : rest[i];
        EXPECT_TRUE(halves == expected) << m;
    }
}

TEST(Csr, MultipliesAsTheDenseMatrix)
{
    run({
        ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, s) ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, d)
        ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, c) ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, z)
        ZQR_SPBLAS_CSR_CONJUGATE_PRODUCTS(KERNEL, c) ZQR_SPBLAS_CSR_CONJUGATE_PRODUCTS(KERNEL, z)
    });
}

} // namespace
} // namespace zqr::spblas
