/*
 * Times the building blocks of transforms one by one: whole short transforms, first passes, and
 * passes with twiddle factors. Each kernel is looked up once, outside the timed call, and then
 * runs on buffers shared by the rows of one precision.
 */
#include "bench.h"
#include "signal/dft/kernels.h"

#include <cmath>

using namespace zqr;
using namespace zqr::signal;

namespace {

double operations(int n) { return 5 * n * std::log2(n); }

template <class T> void passes(const char* limit, const char* precision)
{
    const int room = 4096;
    auto x = bench::numbers<T>(room), y = bench::numbers<T>(room), w = bench::numbers<T>(2 * room);
    const auto complex = [](const std::shared_ptr<T>& p) { return (Cx<T>*)p.get(); };
    static const int index = 0;

    for (int n : {5, 7, 8, 12, 13, 15, 16, 32}) {
        const auto transform = dft_kernel<ComplexKernel<T>>(forward, n);
        const auto real = dft_kernel<RealKernel<T>>(forward, n);
        const std::string length = std::to_string(n) + " " + precision;
        bench::row("complex " + length, operations(n), limit, [=] { transform(complex(x), complex(y)); });
        bench::row("real " + length, operations(n) / 2, limit, [=] { real(x.get(), y.get()); });
    }
    for (int p : {4, 7, 8, 13, 16}) {
        // At most 1000 complex numbers in all, within the 2048 that x and y hold.
        const int count = 1000 / p;
        const auto pass = dft_kernel<PrimePass<T>>(forward, p);
        bench::row("first pass " + std::to_string(p) + " " + precision, count * operations(p), limit,
                   [=] { pass(complex(x), 1, complex(y), count, 1, &index); });
    }
    for (int f : {2, 3, 4, 5, 7, 11, 13}) {
        // Rounded down to a multiple of 4: 1000 / 7 = 142 becomes 140.
        const int m = 1000 / f / 4 * 4;
        const auto pass = dft_kernel<TwiddlePass<T>>(forward, f);
        // Each of the f - 1 twiddle products costs 6 operations: for f = 4 that is 248 * (40 +
        // 18).
        bench::row("pass " + std::to_string(f) + " " + precision, m * (operations(f) + 6 * (f - 1)), limit,
                   [=] { pass(complex(x), complex(y), m, 1, complex(w)); });
    }
}

} // namespace

BENCH(dft_kernels)
{
    passes<double>("double", "double");
    passes<float>("single", "single");
}
