// Tasks against the sums that define them, in every precision, rank and layout; what they refuse.
#include "tests/memory.h"
#include "tests/numbers.h"
#include <zqr/conv.h>

using namespace zqr;

namespace {

// Deletes its task when the scope ends, also where a failed ASSERT leaves the test early. A task
// that was never made stays null, and deletion takes that too.
struct Handle {
    void* task = nullptr;
    ~Handle() { zqr_conv_r7v_deletetask(&task); }
};

int random_below(int n) { return rand() % n; }

// An array in memory with a step for each dimension, negative ones included; inputs may repeat an element.
template <class T> struct Layout {
    std::vector<int> shape, step;
    std::vector<T> memory;

    // Dimensions are laid out from the fastest to the slowest. `room` is the extent used so far,
    // and each step is `room` or twice that, so elements never collide but gaps may remain. Shape
    // {3, 2} with steps 2 and 6 needs room for 12 numbers, and its last element lies at 2 * 2 + 1
    // * 6 = 10. The sign is changed only after `room` is known, as the extent doesn't depend on
    // it.
    Layout(const std::vector<int>& shape, bool input) : shape(shape)
    {
        int room = 1;
        for (const int n : shape) {
            step.push_back(room * (1 + random_below(2)));
            room = step.back() * n;
            if (random_below(2)) step.back() *= -1;
            // With step 0 every index along this dimension reads one element. Outputs can't have
            // that, since several results would then share a place.
            if (input && random_below(8) == 0) step.back() = 0;
        }
        memory = numbers<T>(room);
    }
    // Finds the position from the lowest address, which is also the pointer given to the task.
    // With a negative step the last index lies lowest: for 3 elements and step -2, indices 0, 1, 2
    // are at 4, 2, 0.
    int place(const std::vector<int>& i) const
    {
        int at = 0;
        for (size_t d = 0; d < shape.size(); d++) at += step[d] < 0 ? (i[d] - shape[d] + 1) * step[d] : i[d] * step[d];
        return at;
    }
};

// Calls f(i) for all indices of an array.
template <class F> void each(const std::vector<int>& shape, F f)
{
    // Counts like an odometer with the first dimension fastest: {2, 2} gives 00, 10, 01, 11. The
    // inner loop resets digits that are full and stops at the first one that isn't. When all have
    // wrapped, `d` reaches the rank and ends the outer loop. Extents must be at least 1, because f
    // is called before anything is compared.
    std::vector<int> i(shape.size());
    for (size_t d = 0; d < shape.size();) {
        f(i);
        for (d = 0; d < shape.size() && ++i[d] == shape[d]; d++) i[d] = 0;
    }
}

// Makes up one task with random shapes, steps and start, runs it, and compares each output with a
// sum taken straight from the definition. The ASSERTs only leave this function or the lambda they
// stand in, so the caller has to ask for fatal failures itself.
template <class T> void check(int job, int mode, int rank, bool double_inside)
{
    // Longest side for each rank, with entry 0 unused. Sides shrink as the rank grows because the
    // check visits every pair of an output and a tap.
    const int longest[] = {0, 60, 14, 6, 4};
    std::vector<int> nx(rank), ny(rank), nz(rank), start(rank), decimation(rank);
    for (int d = 0; d < rank; d++) {
        nx[d] = 1 + random_below(longest[rank]), ny[d] = 1 + random_below(longest[rank]);
        // `full` counts the outputs that meet at least one tap, and the last one taken must still
        // be among them. With nx 5, ny 8, first 3 and decimation 2, full is 12 and nz is at most
        // (12 - 3 - 1) / 2 + 1 = 5: outputs 3, 5, 7, 9 and 11.
        const int full = nx[d] + ny[d] - 1, first = random_below(full);
        decimation[d] = 1 + random_below(4) / 2;
        nz[d] = 1 + random_below((full - first - 1) / decimation[d] + 1);
        // Convolutions count their outputs from 0, correlations from 1 - nx, where only the last
        // tap meets y. The same `first` therefore means a start that is nx - 1 lower.
        start[d] = job == CONV_CONVOLUTION ? first : first + 1 - nx[d];
    }
    const Layout<T> x(nx, true), y(ny, true);
    Layout<T> z(nz, false);
    // Kept from before the run, to show later that the gaps between outputs were left alone.
    const std::vector<T> before = z.memory;

    constexpr bool single = sizeof(Real<T>) == 4;
    Handle h;
    ASSERT_EQ(0, zqr_conv_r7v_newtask(&h.task, job, 0, mode, is_complex<T> ? CONV_COMPLEX : CONV_REAL,
                                      single ? CONV_SINGLE : CONV_DOUBLE, rank, &nx[0], &ny[0], &nz[0]));
    if (double_inside) {
        const int precision = CONV_DOUBLE;
        ASSERT_EQ(0, zqr_conv_r7v_edittask(h.task, CONV_INTERNAL_PRECISION, &precision));
    }
    ASSERT_EQ(0, zqr_conv_r7v_edittask(h.task, CONV_START, &start[0]));
    ASSERT_EQ(0, zqr_conv_r7v_edittask(h.task, CONV_DECIMATION, &decimation[0]));
    ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x.memory[0], &x.step[0], &y.memory[0], &y.step[0], &z.memory[0],
                                   &z.step[0]));

    std::vector<bool> written(z.memory.size());
    each(nz, [&](const std::vector<int>& i) {
        Wide sum = 0;
        each(nx, [&](const std::vector<int>& j) {
            std::vector<int> k(rank);
            for (int d = 0; d < rank; d++) {
                const int at = start[d] + i[d] * decimation[d];
                // A convolution runs through y against the direction of x, a correlation along
                // with it. Taps that fall outside y in some dimension count as zero, so the lambda
                // just returns.
                k[d] = job == CONV_CONVOLUTION ? at - j[d] : at + j[d];
                if (k[d] < 0 || k[d] >= ny[d]) return;
            }
            sum += wide(x.memory[x.place(j)]) * wide(y.memory[y.place(k)]);
        });
        const int at = z.place(i);
        written[at] = true;
        // Transforms spread the rounding of all over each.
        const long double error = size(wide(z.memory[at]) - sum);
        // Sums added in double and rounded once to single may be off by little more than the
        // rounding of the result, so that bound follows the size of the sum. Otherwise the bound
        // is a fixed 300 epsilon.
        ASSERT_LE(error, epsilon<T> * (double_inside ? 1 + size(sum) : 300))
            << "rank " << rank << " job " << job << " mode " << mode;
    });
    for (size_t i = 0; i < before.size(); i++)
        if (!written[i]) ASSERT_TRUE(same(z.memory[i], before[i])) << "written between the outputs";
}

template <class T> struct Convolution : testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Convolution, Types);

TYPED_TEST(Convolution, AgreesWithItsDefinition)
{
    for (int turn = 0; turn < 12; turn++)
        for (const int job : {CONV_CONVOLUTION, CONV_CORRELATION})
            for (const int mode : {CONV_AUTO, CONV_DIRECT})
                for (int rank = 1; rank <= 4; rank++) {
                    check<TypeParam>(job, mode, rank, false);
                    // Asking for double inside is only tried where the data are single.
                    if (sizeof(Real<TypeParam>) == 4) check<TypeParam>(job, mode, rank, true);
                    // Without this the loops would go on after a failure inside `check`.
                    if (this->HasFatalFailure()) return;
                }
}

// Outputs may lie over what they are made of. They get the same numbers as elsewhere, and nothing else is written.
TYPED_TEST(Convolution, OverItsOperands)
{
    // `from` outputs are left out at both ends. With taps 3 and `from` 2, those that remain meet
    // the whole filter.
    struct Case { int taps, from, decimation, ystep, zstep, place; };  // z begins at `place` from y, x just before y
    const Case cases[] = {
        {3, 2, 1, 1, 1, 0}, {3, 2, 1, 1, -1, 0}, {3, 2, 1, 2, 1, 0}, {3, 2, 1, -2, 2, 1}, {9, 8, 2, 1, 1, 3},
        {9, 0, 1, 1, 1, 0}, {9, 0, 1, 1, 1, -5},  // all outputs, also those that miss taps
    };
    for (const Case& c : cases)
        for (int length = c.taps; length < c.taps + 24; length++)
            for (int turn = 0; turn < 12; turn++) {
                // Twelve turns go through both ranks, both jobs and modes 0 to 2, each combination
                // once.
                const int rank = 1 + turn % 2, job = 1 + turn / 2 % 2, mode = turn / 4;
                // There are length + taps - 1 outputs in full, less `from` at either end, thinned
                // by the decimation. Length 10 with 3 taps and `from` 2 gives (10 + 3 - 2 - 4) / 1
                // + 1 = 8.
                const int n = (length + c.taps - 2 - 2 * c.from) / c.decimation + 1;
                const int first = job == CONV_CONVOLUTION ? c.from : c.from + 1 - c.taps;
                const int nx[] = {c.taps, c.taps}, ny[] = {length, length}, nz[] = {n, n}, start[] = {first, first};
                const int decimation[] = {c.decimation, c.decimation};
                // Rows lie twice their length apart, which leaves room for steps of 2 within a
                // row. For rank 2 y begins at 81, just behind the largest filter of 9 by 9, and
                // for rank 1 right behind the taps, so that a `place` of -5 puts z over the end of
                // x.
                const int ystep[] = {c.ystep, 2 * length}, zstep[] = {c.zstep, 2 * n}, y = rank == 1 ? c.taps : 81;
                Handle h;
                zqr_conv_r7v_newtask(&h.task, job, 0, mode, is_complex<TypeParam> ? CONV_COMPLEX : CONV_REAL,
                                     sizeof(Real<TypeParam>) == 4 ? CONV_SINGLE : CONV_DOUBLE, rank, nx, ny, nz);
                zqr_conv_r7v_edittask(h.task, CONV_START, start);
                zqr_conv_r7v_edittask(h.task, CONV_DECIMATION, decimation);
                const auto numbers = zqr::numbers<TypeParam>(rank == 1 ? 100 : 4000);
                // Both copies begin with the same numbers. One run reads the untouched original
                // and writes to `apart`, the other reads and writes `over`. Comparing the whole
                // buffers then checks the outputs and everything around them at once.
                auto apart = numbers, over = numbers;
                for (auto* z : {&apart, &over}) {
                    const auto& from = z == &over ? over : numbers;
                    ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &from[0], nullptr, &from[y], ystep, &(*z)[y + c.place],
                                                   zstep));
                }
                ASSERT_TRUE(same(over, apart)) << "case " << &c - cases << " length " << length << " rank " << rank
                                               << " job " << job << " mode " << mode;
            }
}

// Filters large enough for transforms, of which every second number is taken, and stored backwards: of nearly all
// numbers, of those that meet the whole filter, and of the last ones. The last case has too few outputs for transforms.
TYPED_TEST(Convolution, LargeFilters)
{
    // With decimation 2 in the first dimension, the first case takes -38, -36, up to 34, which is
    // the last place that meets y as ny is 35. The third stays within 0 to 35, where all 25 taps
    // fit into 60 numbers.
    const struct { int rank, nx[3], ny[3], start[3], nz[3]; } cases[] = {
        {2, {40, 21, 1}, {35, 30, 1}, {-38, -20}, {37, 50, 1}},
        {3, {12, 9, 10}, {11, 10, 9}, {-10, -8, -9}, {11, 18, 18}},
        {2, {25, 21, 1}, {60, 50, 1}, {0, 0}, {18, 30, 1}},
        {2, {25, 21, 1}, {60, 50, 1}, {5, 9}, {28, 41, 1}},
        {2, {70, 20, 1}, {71, 21, 1}, {-4, -2}, {4, 6, 1}},
    };
    for (const auto& c : cases) {
        const auto x = numbers<TypeParam>(c.nx[0] * c.nx[1] * c.nx[2]);
        const auto y = numbers<TypeParam>(c.ny[0] * c.ny[1] * c.ny[2]);
        const int decimation[] = {2, 1, 1};
        // A negative step for the rows of x and for the outputs within a row. Both runs use the
        // same steps, so results can be compared by their place in memory.
        const int xstride[] = {1, -c.nx[0], c.nx[0] * c.nx[1]}, zstride[] = {-1, c.nz[0], c.nz[0] * c.nz[1]};
        std::vector<TypeParam> z[2];
        Handle h;
        zqr_conv_r7v_newtask(&h.task, CONV_CORRELATION, 0, CONV_FFT, is_complex<TypeParam> ? CONV_COMPLEX : CONV_REAL,
                             sizeof(Real<TypeParam>) == 4 ? CONV_SINGLE : CONV_DOUBLE, c.rank, c.nx, c.ny, c.nz);
        zqr_conv_r7v_edittask(h.task, CONV_START, c.start);
        zqr_conv_r7v_edittask(h.task, CONV_DECIMATION, decimation);
        for (const int mode : {CONV_AUTO, CONV_DIRECT}) {
            // The mode is the index here, so CONV_AUTO and CONV_DIRECT have to be 0 and 1. One
            // task serves both runs and is switched in between, which also shows that a mode can
            // be changed after a run.
            z[mode].resize(c.nz[0] * c.nz[1] * c.nz[2]);
            zqr_conv_r7v_edittask(h.task, CONV_MODE, &mode);
            ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], xstride, &y[0], nullptr, &z[mode][0], zstride));
        }
        // Two ways of computing round differently, so equal bits would mean that the same way was
        // taken twice.
        EXPECT_NE(z[0], z[1]) << "the mode made no difference";
        for (size_t i = 0; i < z[0].size(); i++)
            ASSERT_LE(size(wide(z[0][i]) - wide(z[1][i])), 2000 * epsilon<TypeParam>) << i << " case " << &c - cases;
    }
}

// Single precision that adds up so many numbers one after the other is off by 1e-5 to 1e-2.
TEST(Convolution, LongSums)
{
    const struct { int rank, nx[2], ny[2], nz[2], start[2]; } cases[] = {
        {1, {100000, 1}, {100000, 1}, {12, 1}, {-6, 0}}, {2, {500, 400}, {500, 400}, {12, 2}, {-6, -1}},
        {2, {500, 400}, {500, 400}, {3, 3}, {-1, -1}}, {2, {200, 900}, {500, 400}, {3, 3}, {100, -300}},
    };
    for (const auto& c : cases) {
        auto x = numbers<float>(c.nx[0] * c.nx[1]), y = numbers<float>(c.ny[0] * c.ny[1]);
        // Where the numbers are small beside 100, products are near 1e4 and 100000 of them come to
        // about 1e9. Neighbouring floats are 64 apart there, so a plain running sum in single
        // loses digits with each addition.
        for (auto* v : {&x, &y})
            for (float& t : *v) t += 100;
        std::vector<float> z(c.nz[0] * c.nz[1]);
        Handle h;
        zqr_conv_r7v_newtask(&h.task, CONV_CORRELATION, 0, CONV_AUTO, CONV_REAL, CONV_SINGLE, c.rank, c.nx, c.ny, c.nz);
        zqr_conv_r7v_edittask(h.task, CONV_START, c.start);
        ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], nullptr, &z[0], nullptr));
        for (int i = 0; i < c.nz[0] * c.nz[1]; i++) {
            // The shift of this output along a row and down the rows. The loops keep to taps whose
            // partner lies in y: in the last case `down` begins at -300, so rows 300 to 699 of x
            // take part, and all 200 taps of each.
            const int right = c.start[0] + i % c.nz[0], down = c.start[1] + i / c.nz[0];
            double sum = 0;
            for (int row = std::max(0, -down); row < std::min(c.nx[1], c.ny[1] - down); row++)
                for (int at = std::max(0, -right); at < std::min(c.nx[0], c.ny[0] - right); at++)
                    sum += double(x[row * c.nx[0] + at]) * y[(row + down) * c.ny[0] + at + right];
            EXPECT_NEAR(z[i] / sum, 1, 3e-6) << "case " << &c - cases << " output " << i;
        }
    }
}

// Outputs that skip some are the same numbers: with more rows than are worked on at a time, and where templates leave
// out rows of the picture. Whole numbers make all sums exact, and no mode takes transforms for them.
TEST(Convolution, Decimation)
{
    for (const int height : {24, 2}) {
        // `all` is the number of outputs that meet the whole filter: 90 - 30 + 1 = 61 across. Of
        // these every second is 31. Down the picture the count is rounded up: height 24 leaves 117
        // rows, and every third of them makes 39, the last being row 114.
        const int nx[] = {30, height}, ny[] = {90, 140}, all[] = {61, 141 - height};
        const int start[] = {0, 0}, decimation[] = {2, 3}, nz[] = {31, (all[1] + 2) / 3};
        std::vector<double> x(nx[0] * nx[1]), y(ny[0] * ny[1]);
        for (auto* v : {&x, &y})
            for (double& t : *v) t = random_below(9) - 4;
        // Runs a direct or automatic task from start 0. Without `step` the decimation is left at
        // its default, which gives the full set of outputs that the others are picked from.
        const auto correlate = [&](int mode, const int* nz, const int* step) {
            std::vector<double> z(nz[0] * nz[1]);
            Handle h;
            zqr_conv_r7v_newtask(&h.task, CONV_CORRELATION, 0, mode, CONV_REAL, CONV_DOUBLE, 2, nx, ny, nz);
            zqr_conv_r7v_edittask(h.task, CONV_START, start);
            if (step) zqr_conv_r7v_edittask(h.task, CONV_DECIMATION, step);
            EXPECT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], nullptr, &z[0], nullptr));
            return z;
        };
        const auto full = correlate(CONV_DIRECT, all, nullptr);
        for (const int mode : {CONV_AUTO, CONV_DIRECT}) {
            const auto z = correlate(mode, nz, decimation);
            for (int j = 0; j < nz[1]; j++)
                for (int i = 0; i < nz[0]; i++)
                    ASSERT_EQ(z[i + j * nz[0]], full[2 * i + 3 * j * all[0]])
                        << "height " << height << " mode " << mode << " at " << i << " " << j;
        }
    }
}

// The order in which a direct correlation adds its products, in plain loops. N is the arithmetic; neighbours of a row
// of y lie `step` apart. A line is an array with one row.
template <class N, class E>
std::vector<E> in_order(int rank, const E* x, const int* nx, const E* y, const int* ny, int step, const int* nz,
                        const int* start)
{
    struct Range { int at, from, end; };  // where tap 0 stands, and the taps that meet y
    // As output i moves right, `from` falls and `end` never rises. A range with `from` at or past
    // `end` has no taps. Arrays of rank 1 have extent 1 in the second dimension, so they pass
    // through the same code as a single row.
    const auto reach = [&](int d, int i) {
        const int at = start[d] + i;
        return Range{at, std::max(0, -at), std::min(nx[d], ny[d] - at)};
    };
    // Adds row after row into one total. A row with at least `lanes` taps is spread over the
    // lanes, the first of which starts from the total so far; they are joined as (0 + 2) + (1 +
    // 3), and leftovers follow singly. With 9 taps and 4 lanes, taps 0 to 7 go to the lanes and
    // tap 8 is added last. Unused lanes stay zero.
    const auto sum = [&](const Range (&taps)[2], int lanes) {
        const int n = taps[0].end - taps[0].from;
        N total = {};
        for (int r = taps[1].from; r < taps[1].end; r++) {
            const E* a = x + r * nx[0] + taps[0].from;
            const E* b = y + (taps[1].at + r) * ny[0] + (taps[0].at + taps[0].from) * step;
            int i = 0;
            if (n >= lanes) {
                N lane[4] = {total};
                for (; i < n / lanes * lanes; i++) lane[i % lanes] = lane[i % lanes] + N(a[i]) * N(b[i * step]);
                total = (lane[0] + lane[2]) + (lane[1] + lane[3]);
            }
            for (; i < n; i++) total = total + N(a[i]) * N(b[i * step]);
        }
        return total;
    };

    // Four outputs in turn first add the taps that they share, along the last dimension.
    const int last = rank - 1, lanes = sizeof(N) == 4 ? (step == 1 ? 4 : 1) : 16 / sizeof(N);
    std::vector<E> z;
    for (int j = 0; j < nz[1]; j++)
        for (int i = 0; i < nz[0]; i++) {
            const Range own[] = {reach(0, i), reach(1, j)};
            // Rounds down to the group of four. The first output of a group has the highest `from`
            // and the fourth the lowest `end`, so these two bound the taps that all four share.
            const int first = (last ? j : i) & -4, from = reach(last, first).from, end = reach(last, first + 3).end;
            const auto part = [&](int from, int end, int lanes) {
                Range taps[] = {own[0], own[1]};
                taps[last].from = from, taps[last].end = end;
                return sum(taps, lanes);
            };
            // An incomplete last group, or one that shares no tap, is summed in one go. Otherwise
            // the shared taps come first, then those before them, then those after, each part
            // summed from zero. For rank 2 the parts are whole rows, and the shared rows use a
            // single lane. Rounding to E happens once, at the end.
            if (first + 4 > nz[last] || from >= end) z.push_back(E(sum(own, lanes)));
            else z.push_back(E((part(from, end, last ? 1 : lanes) + part(own[last].from, from, lanes)) +
                               part(end, own[last].end, lanes)));
        }
    return z;
}

// Compares a direct task with `in_order` bit for bit. N sets the precision inside the task, E that
// of the data. A change to the order of additions in either place makes this fail even where the
// result is just as accurate.
template <class N, class E> void check_order()
{
    struct Case { int rank, nx[2], ny[2], nz[2], start[2], step; };
    const Case cases[] = {
        {1, {9, 1}, {40, 1}, {48, 1}, {-8, 0}, 1}, {1, {8, 1}, {20, 1}, {20, 1}, {-3, 0}, 1},
        {1, {30, 1}, {7, 1}, {36, 1}, {-29, 0}, 1},
        {1, {9, 1}, {100, 1}, {9, 1}, {-2, 0}, 2},  // so few outputs that y is not copied first
        {2, {3, 5}, {30, 20}, {32, 24}, {-2, -4}, 1}, {2, {6, 2}, {9, 12}, {14, 13}, {-5, -1}, 1},
        {2, {5, 5}, {16, 11}, {20, 15}, {-4, -4}, 2}, {2, {24, 21}, {4, 3}, {27, 23}, {-23, -20}, 1},
    };
    for (const Case& c : cases) {
        // The extra row leaves room for a step of 2. In rank 2 such rows reach into the next one,
        // which is harmless for an input: 11 rows of 16 at step 2 end at 10 * 16 + 30 = 190, and
        // there are 192 numbers.
        const auto x = numbers<E>(c.nx[0] * c.nx[1]), y = numbers<E>(c.ny[0] * (c.ny[1] + 1));
        std::vector<E> z(c.nz[0] * c.nz[1]);
        const int precision = sizeof(Real<N>) == 4 ? CONV_SINGLE : CONV_DOUBLE, ystride[] = {c.step, c.ny[0]};
        Handle h;
        zqr_conv_r7v_newtask(&h.task, CONV_CORRELATION, 0, CONV_DIRECT, is_complex<E> ? CONV_COMPLEX : CONV_REAL,
                             sizeof(Real<E>) == 4 ? CONV_SINGLE : CONV_DOUBLE, c.rank, c.nx, c.ny, c.nz);
        zqr_conv_r7v_edittask(h.task, CONV_INTERNAL_PRECISION, &precision);
        zqr_conv_r7v_edittask(h.task, CONV_START, c.start);
        ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], ystride, &z[0], nullptr));
        const auto expected = in_order<N>(c.rank, &x[0], c.nx, &y[0], c.ny, c.step, c.nz, c.start);
        for (size_t i = 0; i < z.size(); i++)
            ASSERT_TRUE(same(z[i], expected[i])) << "case " << &c - cases << " output " << i;
    }
}

TEST(DirectConvolution, AddsInItsOrder)
{
    check_order<double, double>();
    check_order<double, float>();
    check_order<float, float>();
    check_order<Cx<double>, Cx<double>>();
    check_order<Cx<float>, Cx<float>>();
}

TEST(Task, RefusesAndRemembers)
{
    const double x[4] = {}, y[4] = {};
    double z[8] = {};
    const int zero[8] = {}, two[8] = {2, 2};
    struct Case {
        int rank, nx, ny, nz, start, decimation, zstride;
        bool has_x, has_y;
        int status;
    };
    // Two numbers and two taps have outputs 0 to 2, so starts 3 and -1 are refused, and so is
    // decimation 3 with two outputs. Rows with two errors fix which one is reported: a missing x
    // goes before its bad shape, while a missing y comes after it for rank 1 but before it for
    // rank 2.
    const Case cases[] = {
        {1, 2, 2, 3, 0, 1, 1, true, true, CONV_OK},
        {1, 0, 2, 3, 0, 1, 1, true, false, CONV_BAD_XSHAPE},
        {2, 0, 2, 3, 0, 1, 1, true, false, CONV_NULL_Y},
        {1, 0, 2, 3, 0, 1, 1, false, true, CONV_NULL_X},
        {1, 2, 0, 3, 0, 1, 1, true, true, CONV_BAD_YSHAPE},
        {1, 2, 2, 0, 0, 1, 1, true, true, CONV_BAD_ZSHAPE},
        {1, 2, 2, 1, 3, 1, 1, true, true, CONV_BAD_START},
        {1, 2, 2, 1, -1, 1, 1, true, true, CONV_BAD_START},
        {1, 2, 2, 2, 0, 3, 1, true, true, CONV_BAD_DECIMATION},
        {1, 2, 2, 2, 0, 0, 1, true, true, CONV_BAD_DECIMATION},
        {1, 2, 2, 3, 0, INT_MAX, 1, true, true, CONV_BAD_DECIMATION},
        {1, 2, 2, 3, 0, 1, 0, true, true, CONV_BAD_ZSTRIDE},
        {0, 2, 2, 3, 0, 1, 1, true, true, CONV_BAD_RANK},
        {8, 2, 2, 3, 0, 1, 1, true, true, CONV_BAD_RANK},
    };
    for (const int mode : {CONV_DIRECT, CONV_FFT})
        for (const Case& c : cases) {
            int nx[8], ny[8], nz[8], start[8], decimation[8], zstride[8];
            std::fill(nx, nx + 8, c.nx), std::fill(ny, ny + 8, c.ny), std::fill(nz, nz + 8, c.nz);
            std::fill(start, start + 8, c.start), std::fill(decimation, decimation + 8, c.decimation);
            std::fill(zstride, zstride + 8, c.zstride);
            Handle h;
            // Making a task succeeds even with a bad rank or shape. The error only shows when it
            // is run.
            ASSERT_EQ(0, zqr_conv_r7v_newtask(&h.task, CONV_CONVOLUTION, 0, mode, CONV_REAL, CONV_DOUBLE, c.rank, nx,
                                              ny, nz));
            zqr_conv_r7v_edittask(h.task, CONV_START, start);
            zqr_conv_r7v_edittask(h.task, CONV_DECIMATION, decimation);
            const auto run = [&] {
                return zqr_conv_r7v_exec(h.task, c.has_x ? x : nullptr, nullptr, c.has_y ? y : nullptr, nullptr, z,
                                         zstride);
            };
            EXPECT_EQ(run(), c.status) << &c - cases << " mode " << mode;
            EXPECT_EQ(zqr_conv_r7v_ccgetstatus(h.task), c.status);
            // A task that has failed answers further edits with the same status, so a caller may
            // look just once at the end.
            if (c.status) EXPECT_EQ(zqr_conv_r7v_edittask(h.task, CONV_START, zero), c.status) << "until it is cleared";
            // Setting a status returns the one it replaces.
            EXPECT_EQ(zqr_conv_r7v_ccsetstatus(h.task, 0), c.status);
            EXPECT_EQ(zqr_conv_r7v_edittask(h.task, CONV_START, two), 0);
            // These refusals aren't kept in the task: the second edit gets its own code and not
            // that of the first.
            EXPECT_EQ(zqr_conv_r7v_edittask(h.task, 7, two), CONV_FIXED_PARAMETER);
            EXPECT_EQ(zqr_conv_r7v_edittask(h.task, 20, two), CONV_NO_SUCH_PARAMETER);
        }
    EXPECT_EQ(zqr_conv_r7v_exec(nullptr, x, nullptr, y, nullptr, z, nullptr), CONV_NULL_POINTER);
}

TEST(Task, BeginsByDefault)
{
    const int nx = 3, ny = 4;
    const double x[] = {1, 10, 100}, y[] = {1, 2, 3, 4};
    // No start is set. Convolutions begin with the first product, 1 * 1. Correlations begin where
    // only the last tap meets y, 100 * 1, and job 3 where the first tap does: 1 * 1 + 10 * 2 + 100
    // * 3 = 321.
    const std::pair<int, std::vector<double>> cases[] = {{CONV_CONVOLUTION, {1, 12, 123, 234, 340, 400}},
                                                         {CONV_CORRELATION, {100, 210, 321, 432, 43, 4}},
                                                         {3, {321, 432, 43, 4}}};
    for (const int mode : {CONV_DIRECT, CONV_FFT})
        for (const auto& [job, expected] : cases) {
            const int nz = expected.size();
            std::vector<double> z(nz);
            Handle h;
            zqr_conv_r7v_newtask(&h.task, job, 0, mode, CONV_REAL, CONV_DOUBLE, 1, &nx, &ny, &nz);
            EXPECT_EQ(0, zqr_conv_r7v_exec(h.task, x, nullptr, y, nullptr, &z[0], nullptr));
            EXPECT_EQ(z, expected) << "job " << job << " mode " << mode;
        }
}

TEST(Task, CopiesStandAlone)
{
    const int n = 3, nz = 5, step = -1;
    // Step -1 reads x backwards, as 1, 2, 3. Against three ones this gives 1, 3, 6, 5, 3.
    const double x[] = {3, 2, 1}, y[] = {1, 1, 1};
    double z[5] = {};
    void *task, *copy;
    ASSERT_EQ(0, zqr_conv_r7v_newtaskx(&task, CONV_CONVOLUTION, 0, CONV_AUTO, CONV_REAL, CONV_DOUBLE, 1, &n, &n, &nz, x,
                                       &step));
    ASSERT_EQ(0, zqr_conv_r7v_copytask(&copy, task));
    // The original goes before the copy is used, so the copy mustn't lean on anything the original
    // owned.
    EXPECT_EQ(0, zqr_conv_r7v_deletetask(&task));
    EXPECT_EQ(task, nullptr);
    EXPECT_EQ(0, zqr_conv_r7v_execx(copy, y, nullptr, z, nullptr));
    EXPECT_EQ(std::vector<double>(z, z + 5), (std::vector<double>{1, 3, 6, 5, 3}));
    EXPECT_EQ(0, zqr_conv_r7v_deletetask(&copy));
    // The first deletion sets the handle to null, so a second one does nothing and still succeeds.
    EXPECT_EQ(0, zqr_conv_r7v_deletetask(&copy));
}

// Rows of numbers whole pages apart go another way, which changes no bit. Outputs need no memory for it.
TEST(Task, RowsWholePagesApart)
{
    constexpr int n = 43, page = 1024;
    // 1024 floats fill 4096 bytes. With these steps neighbours in a row are a page apart and rows
    // lie side by side, as in a transposed picture.
    const int ny[] = {n, n}, across[] = {page, 1}, precision = CONV_DOUBLE;
    const auto x = numbers<float>(15 * 15), y = numbers<float>(n * n);
    std::vector<float> y_apart(n * page), dense(n * n), found(n * n);
    for (int i = 0; i < n * n; i++) y_apart[i % n * page + i / n] = y[i];
    for (const int mode : {CONV_DIRECT, CONV_AUTO})
        for (const int taps : {3, 15}) {
            const int nx[] = {taps, taps};
            Handle h;
            zqr_conv_r7v_newtask(&h.task, CONV_CONVOLUTION, 0, mode, CONV_REAL, CONV_SINGLE, 2, nx, ny, ny);
            zqr_conv_r7v_edittask(h.task, CONV_INTERNAL_PRECISION, &precision);
            ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], nullptr, &dense[0], nullptr));
            const auto check = [&](const std::vector<float>& y, const int* ystride) {
                std::vector<float> z(n * page, 7);
                ASSERT_EQ(0, zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], ystride, &z[0], across));
                // Collects the outputs in the order of `dense` and puts the 7 back. If z then
                // isn't 7 throughout, something was written between the outputs.
                for (int i = 0; i < n * n; i++) found[i] = std::exchange(z[i % n * page + i / n], 7);
                EXPECT_EQ(found, dense);
                EXPECT_EQ(z, std::vector<float>(n * page, 7)) << "written between the outputs";
            };
            check(y_apart, across);
            // For 3 taps the run may not get any memory, with y stored densely and only the
            // outputs spread out. The limit is lifted again right after, or later work would fail.
            memory::left = taps == 3 ? 0 : INT_MAX;
            check(y, nullptr);
            memory::left = INT_MAX;
        }
}

// Whatever is refused, all else is given back and the outputs stay as they were.
TEST(Task, LackOfMemory)
{
    const int nx[] = {12, 11}, ny[] = {13, 12}, nz[] = {24, 22}, ystride[] = {1, 20};
    const std::vector<double> x(132, 1), y(240, 1);
    for (const int mode : {CONV_FFT, CONV_DIRECT}) {
        Handle h;
        zqr_conv_r7v_newtask(&h.task, CONV_CONVOLUTION, 0, mode, CONV_REAL, CONV_DOUBLE, 2, nx, ny, nz);
        const int before = memory::held;
        int refusals = 0;
        // Each turn grants one more request than the last, so every point at which memory can be
        // refused is met once, until a run succeeds.
        for (;; refusals++) {
            std::vector<double> z(24 * 22, 7);
            memory::left = refusals;
            const int status = zqr_conv_r7v_exec(h.task, &x[0], nullptr, &y[0], ystride, &z[0], nullptr);
            memory::left = INT_MAX;
            // The failure would otherwise stay in the task and be the answer to the next run.
            zqr_conv_r7v_ccsetstatus(h.task, 0);
            EXPECT_LE(memory::held, before + (mode == CONV_FFT));  // tables that transforms keep
            if (!status) break;
            EXPECT_TRUE(status == CONV_NO_MEMORY || status == CONV_TRANSFORM_FAILED) << status;
            // Outputs may only be touched once nothing can fail any more.
            EXPECT_EQ(z, std::vector<double>(24 * 22, 7));
        }
        EXPECT_GE(refusals, 2);
    }
}

} // namespace
