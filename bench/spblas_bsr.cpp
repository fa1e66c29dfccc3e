// Block sparse rows with 9 blocks each, from memory. Products with a vector are measured by the bytes of values and
// indices, the others by their additions and multiplications.
#include "bench.h"
#include <algorithm>
#include <vector>
#include <zqr/spblas.h>

namespace {

using Routine = void(const void*, ...);

// A grid in two dimensions with three neighbours in each, those of the lower triangle or all
struct Grid {
    int rows, base;
    std::vector<int> columns, starts, ends;

    // The grid is 300 wide. The offsets ascend, so the columns of a row are sorted. Just the ends
    // of the matrix are tested, so a point at the edge of a line has neighbours across it. The
    // lower triangle keeps five of the nine offsets.
    Grid(int rows, bool lower, int base) : rows(rows), base(base)
    {
        for (int i = 0; i < rows; i++) {
            // starts and ends count from 0 whatever the base, which is added to the columns alone.
            starts.push_back(columns.size());
            for (int d : {-301, -300, -299, -1, 0, 1, 299, 300, 301})
                if (i + d >= 0 && i + d < rows && (!lower || d <= 0)) columns.push_back(i + d + base);
            ends.push_back(columns.size());
        }
    }
};

} // namespace

BENCH(spblas_bsr)
{
    const auto doubles = bench::numbers<double>(8 << 20), x = bench::numbers<double>(16 << 20),
               y = bench::numbers<double>(16 << 20);
    const auto floats = bench::numbers<float>(16 << 20), single_x = bench::numbers<float>(16 << 20),
               single_y = bench::numbers<float>(16 << 20);
    // Read as a real 1 or as the complex number 1 + 0i. Static, so the pointers stay valid in a
    // lambda that outlives this call.
    static const float single_one[] = {1, 0}, single_zero[] = {0, 0};
    static const double one[] = {1, 0}, zero[] = {0, 0};
    static const int first = 1, none = 0;

    // The vector products come first, so task <= symmetric tells them from the matrix products.
    enum Task { general, symmetric, by_rows, by_columns };
    const auto product = [&](Task task, std::string name, Routine* routine, char type, int base, int lb, int columns) {
        const int bytes = type == 's' ? 4 : type == 'z' ? 16 : 8;
        // As many rows as let nine blocks each fill 64 MB, the size of doubles and floats: for d
        // and lb = 3, 8388608 / 9 / 3 / 3 gives 103563 rows with 8388603 numbers.
        const Grid a((64 << 20) / bytes / 9 / lb / lb, task == symmetric, base);
        const bool single = type == 's' || type == 'c', complex = type == 'c' || type == 'z';
        const auto pick = [=](std::shared_ptr<double> d, std::shared_ptr<float> f) {
            return single ? (std::shared_ptr<void>)f : d;
        };
        const auto values = pick(doubles, floats), b = pick(x, single_x), c = pick(y, single_y);
        const void *alpha = single ? (const void*)single_one : one, *beta = single ? (const void*)single_zero : zero;
        name += " lb " + std::to_string(lb) + (columns > 1 ? " x " + std::to_string(columns) : "");
        // Everything is captured by value and the pointers are taken inside, so they point into
        // the lambda's own copies of a, lb and columns.
        const auto call = [=] {
            const int *m = &a.rows, *indx = a.columns.data(), *from = a.starts.data(), *to = a.ends.data();
            // By rows, one row lies columns numbers after the other; by columns, one column lies
            // rows * lb numbers after the other.
            const int length = a.rows * lb, *ld = task == by_rows ? &columns : &length;
            if (task == general)
                routine(&first, m, nullptr, &lb, alpha, values.get(), indx, from, to, b.get(), beta, c.get());
            else if (task == symmetric)
                routine(&first, m, nullptr, &lb, alpha, values.get(), indx, from, to, b.get(), c.get());
            else
                routine(&first, m, &columns, &lb, alpha, values.get(), indx, from, to, b.get(), ld, c.get(), ld, &none);
        };
        const double elements = 1.0 * a.columns.size() * lb * lb;
        // A block of doubles with lb = 3 counts 9 * 8 bytes of values and 4 of its index, 76 in
        // all.
        if (task <= symmetric) bench::row(name, elements * bytes + a.columns.size() * 4.0, "read", call);
        else bench::row(name, elements * columns * (complex ? 8 : 2), single ? "single" : "double", call);
    };
// The kernel's name serves as the label and, pasted to the prefix, as the function.
#define PRODUCT(task, kernel, ...) product(task, #kernel, (Routine*)zqr_spblas_r7v_##kernel, __VA_ARGS__)
#define VECTOR(t)                                                     \
    for (int lb : {3, 4}) {                                           \
        PRODUCT(general, t##bsr0ng__c__gemvout_par, #t[0], 0, lb, 1); \
        PRODUCT(general, t##bsr1ng__f__gemvout_par, #t[0], 1, lb, 1); \
        PRODUCT(symmetric, t##bsr0nslnc__mvout_par, #t[0], 0, lb, 1); \
        PRODUCT(symmetric, t##bsr1nslnf__mvout_par, #t[0], 1, lb, 1); \
    }
    // Each type gives eight rows: four kernels with two block sizes. #t[0] in the macro is the
    // type letter as a character, as in "s"[0].
    VECTOR(s) VECTOR(d) VECTOR(c) VECTOR(z)
#define MATRIX(t)                                                   \
    PRODUCT(by_rows, cspblas_##t##bsrmmgen, #t[0], 0, 3, 16);       \
    PRODUCT(by_columns, t##bsrmmgen, #t[0], 1, 3, 8);
    MATRIX(s) MATRIX(d) MATRIX(c) MATRIX(z)
}
