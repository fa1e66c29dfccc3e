// Matrices stored by diagonals, as regular grids in two and three dimensions give them. They come from memory: products
// with a vector are measured by the bytes of the values, the others by their additions and multiplications.
#include "bench.h"
#include <vector>
#include <zqr/spblas.h>

namespace {

using Kernel = void(const void*, ...);

// The distances of a grid's neighbours, 3 in each of the dimensions or just the nearest ones
std::vector<int> neighbours(int count, int side)
{
    // Both lists ascend with 0 in the middle, at index 2 of 5 or 13 of 27; product relies on this
    // order to cut off the upper half.
    if (count == 5) return {-side, -1, 0, 1, side};
    std::vector<int> d;
    for (int i = -1; i <= 1; i++)
        for (int j = -1; j <= 1; j++)
            for (int k = -1; k <= 1; k++) d.push_back((i * side + j) * side + k);
    return d;
}

} // namespace

BENCH(spblas_dia)
{
    // Matrix values fill 64 MB for every type. The vectors have room for several columns: 5
    // diagonals of doubles give m = 1677721, and 8 columns take 13.4 of 16.8 million numbers.
    const auto values = bench::numbers<double>(8 << 20), x = bench::numbers<double>(16 << 20),
               y = bench::numbers<double>(16 << 20);
    const auto single_values = bench::numbers<float>(16 << 20), single_x = bench::numbers<float>(32 << 20),
               single_y = bench::numbers<float>(32 << 20);
    // Each pair serves as a real 1 or as the complex 1 + 0i. Being static, they outlive this
    // function, so call can hold bare pointers.
    static const float single_one[] = {1, 0};
    static const double one[] = {1, 0};
    static const int first = 1;
    const auto product = [&](std::string name, Kernel* kernel, int bytes, int diagonals, bool half, int columns) {
        const int m = (64 << 20) / bytes / diagonals;
        const auto all = neighbours(diagonals, diagonals == 5 ? 700 : 50);
        // half keeps the main diagonal and those below it: -700, -1, 0 of the 5, or 14 of the 27.
        const std::vector<int> distances(all.begin(), all.end() - (half ? diagonals / 2 : 0));
        const int count = distances.size();
        const bool complex = name[0] == 'c' || name[0] == 'z', single = name[0] == 's' || name[0] == 'c';
        const void* alpha = single ? (const void*)single_one : one;
        // call copies these owners, which keeps the arrays alive as long as it exists.
        const std::shared_ptr<void> a = single ? (std::shared_ptr<void>)single_values : values;
        const std::shared_ptr<void> b = single ? (std::shared_ptr<void>)single_x : x,
                                    c = single ? (std::shared_ptr<void>)single_y : y;
        const double entries = 1.0 * m * count;
        name += ", " + std::to_string(diagonals) + " diagonals" + (columns > 1 ? " x " + std::to_string(columns) : "");
        const auto call = [=] {
            if (columns > 1)
                kernel(&first, &columns, &m, &m, alpha, a.get(), &m, distances.data(), &count, b.get(), &m, &first,
                       c.get(), &m);
            else kernel(&first, &first, &m, &m, alpha, a.get(), &m, distances.data(), &count, b.get(), c.get());
        };
        // A complex term takes 8 operations, 6 to multiply and 2 to add. With half, a stored
        // diagonal also stands for its mirror image, hence the factor 2.
        if (columns > 1)
            bench::row(name, entries * columns * (complex ? 8 : 2) * (half ? 2 : 1), single ? "single" : "double",
                       call);
        else bench::row(name, entries * bytes, "read", call);
    };
// The kernel's first letter tells product which arrays to use, so the bytes must match it: s 4, d
// and c 8, z 16.
#define PRODUCT(kernel, ...) product(#kernel, (Kernel*)zqr_spblas_r7v_##kernel, __VA_ARGS__)
    for (int diagonals : {5, 27}) {
        PRODUCT(sdia1ng__f__mvout_par, 4, diagonals, false, 1);
        PRODUCT(ddia1ng__f__mvout_par, 8, diagonals, false, 1);
        PRODUCT(cdia1ng__f__mvout_par, 8, diagonals, false, 1);
        PRODUCT(zdia1ng__f__mvout_par, 16, diagonals, false, 1);
        PRODUCT(ddia1tg__f__mvout_par, 8, diagonals, false, 1);
        PRODUCT(ddia1nslnf__mvout_par, 8, diagonals, true, 1);
        PRODUCT(zdia1nhlnf__mvout_par, 16, diagonals, true, 1);
        PRODUCT(ddia1ng__f__mmout_par, 8, diagonals, false, 8);
        PRODUCT(sdia1ng__f__mmout_par, 4, diagonals, false, 8);
        PRODUCT(zdia1ng__f__mmout_par, 16, diagonals, false, 4);
        PRODUCT(ddia1nslnf__mmout_par, 8, diagonals, true, 8);
    }

    // Unknowns wait for each other: a row and column of a solve cost a division at least.
    static const int distances[] = {-700, -1, 0}, m = 500000, dfirst = 1, dlast = 2, tlast = 3, eight = 8;
    // Diagonals follow each other, m values each, in the order of distances. Counted from 1,
    // dfirst to dlast cover -700 and -1, and tlast is the place of 0.
    const auto a = bench::numbers<double>(3 * m);
    for (int i = 0; i < 2 * m; i++) a.get()[i] *= 0.4;
    for (int i = 2 * m; i < 3 * m; i++) a.get()[i] = 1;
    // Two multiplications, two subtractions and a division for each row.
    const double work = 5.0 * m;
    bench::row("ddia1ntlnf__svout_seq", work, "double", [=] {
        zqr_spblas_r7v_ddia1ntlnf__svout_seq(&m, a.get(), &m, distances, y.get(), &dfirst, &dlast, nullptr, &tlast);
    });
    // The eight columns lie m apart in y.
    bench::row("ddia1ntlnf__smout_par x 8", 8 * work, "double", [=] {
        zqr_spblas_r7v_ddia1ntlnf__smout_par(&first, &eight, &m, a.get(), &m, distances, nullptr, y.get(), &m, &dfirst,
                                             &dlast, nullptr, &tlast);
    });
}
