#include "bench.h"
#include "zqr/spblas.h"
#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

// `per_row` entries around the diagonal of m rows, one-based, with the lower triangle alone if asked for
struct Pattern {
    std::vector<int> columns, starts;

    Pattern(int m, int per_row, bool lower = false)
    {
        srand(1);
        for (int i = 0; i < m; i++) {
            starts.push_back((int)columns.size() + 1);
            const size_t begin = columns.size();
            columns.push_back(i + 1);
            while (columns.size() < begin + (lower ? per_row / 2 + 1 : per_row)) {
                const int j = lower ? i - rand() % 2000 : i + rand() % 4000 - 2000;
                columns.push_back(std::clamp(j, 0, lower ? i : m - 1) + 1);
            }
            std::sort(columns.begin() + begin, columns.end());
        }
        starts.push_back((int)columns.size() + 1);
    }
    int rows() const { return (int)starts.size() - 1; }
    int entries() const { return (int)columns.size(); }
};

template <class T, class Kernel> void vector_row(std::string name, Kernel call, int numbers, const Pattern& a)
{
    auto values = bench::numbers<T>(a.entries() * numbers), x = bench::numbers<T>(a.rows() * numbers);
    auto y = bench::numbers<T>(a.rows() * numbers);
    bench::row(name, a.entries() * (sizeof(T) * numbers + 4.0), "read", [=] {
        const int one = 1, m = a.rows();
        const T alpha[] = {2, 0}, beta[] = {0, 0};
        call(&one, &m, &m, &m, alpha, values.get(), a.columns.data(), a.starts.data(), a.starts.data() + 1, x.get(), y.get(),
             beta);
    });
}

} // namespace

// From memory, measured by the bytes of the values and column indices
BENCH(spblas_csr)
{
    for (int per_row : {5, 27}) {
        const Pattern a(4000000 / per_row, per_row);
        const std::string in = " " + std::to_string(per_row) + " a row";
        vector_row<float>("s ng" + in, zqr_spblas_r7v_scsr1ng__f__mvout_par, 1, a);
        vector_row<double>("d ng" + in, zqr_spblas_r7v_dcsr1ng__f__mvout_par, 1, a);
        vector_row<float>("c ng" + in, zqr_spblas_r7v_ccsr1ng__f__mvout_par, 2, a);
        vector_row<double>("z ng" + in, zqr_spblas_r7v_zcsr1ng__f__mvout_par, 2, a);
    }
}
