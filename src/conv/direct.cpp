// Convolution as its definition says, tap by tap of the smaller operand. Direct tasks give the same results to the last
// bit whatever the machine: they add their products in a fixed order, and only independent outputs stand side by side.

// Some short loops take up to twice as long where their last bytes lie in one more line of the cache: their places must
// not depend on what is linked before them.
#pragma GCC optimize("align-functions=64", "align-loops=32")

#include "common/memory.h"
#include "conv/operands.h"
#include "conv/sums.h"
#include <algorithm>
#include <cstdint>
#include <utility>

namespace zqr::conv {
namespace {

constexpr int together = 4;  // outputs that first add the taps that they share, in the fixed order
constexpr int float_products = 8192;  // that one float adds up: of a large picture it would lose half its digits
constexpr int sorted_rows = 32;  // rows of outputs for which the signal is sorted at a time: it stays in the cache

uint64_t room(bool wanted, double count) { return wanted ? uint64_t(std::min(count, 0x1p62)) : 0; }

// The taps that meet the signal when tap 0 stands at `at`. None do if `end` is not above `from`.
struct Reach { int at, from, end; };

// Some outputs, or some taps
struct Range { int from, end; };

// z gets the sums of the taps k times the numbers of the signal s that they meet.
template <class E> struct Correlation {
    const Grid<const E>&k, &s;
    const Grid<E>& z;
    const int *first_lag, *decimation;
    const bool by_taps;  // outputs go one by one, since taps side by side fill the registers

    // From an output's place in the signal to that of its neighbour. Never used where it could be too far.
    int apart(int d) const { return int(unsigned(decimation[d]) * s.step[d]); }

    ZQR_INLINE Reach reach(int d, int output) const
    {
        const int64_t at = first_lag[d] + int64_t(output) * decimation[d];
        return {int(at), int(std::max<int64_t>(0, -at)), int(std::min<int64_t>(k.shape[d], s.shape[d] - at))};
    }

    // The outputs whose taps all meet the signal, if these shall go together
    Range inner(int d) const
    {
        if (by_taps) return {0, 0};
        const int64_t step = decimation[d], lag = first_lag[d], last = int64_t(s.shape[d]) - k.shape[d] - lag;
        const int from = std::min<int64_t>(z.shape[d], lag < 0 ? (step - 1 - lag) / step : 0);
        return {from, last < 0 ? from : int(std::clamp<int64_t>(last / step + 1, from, z.shape[d]))};
    }
    // Of these the ones whose neighbours in the fixed order are among them too
    Range inner_blocks(int d) const
    {
        const auto [from, end] = inner(d);
        const int first = (from + together - 1) & -together;
        return {first, std::max(first, end & -together)};
    }
};

// ---- One dimension

template <class N, class E> struct Line : Correlation<E> {
    using Base = Correlation<E>;
    using Base::k, Base::s, Base::z, Base::reach;

    ZQR_INLINE Pack<N> sum_of(int at, int from, int end) const
    {
        Pack<N> sum[1] = {};
        add_row(sum, k.first + from * k.step[0], k.step[0], s.first + (at + from) * s.step[0], s.step[0], 0,
                end - from);
        return *sum;
    }

    // Blocks of outputs whose taps all meet the signal
    void inner_line(int x, int end) const
    {
        const int n = k.shape[0], apart = Base::apart(0), out_step = z.step[0];
        const E* signal = s.first + reach(0, x).at * s.step[0];
        E* out = z.first + x * out_step;
        if constexpr (!is_complex<N>)
            if (k.step[0] == 1 && s.step[0] == 1 && apart == 1 && end - x >= 2 * Pack<N>::size)
                return fill_in_turns<N>(k.first, n, signal, end - x, out, out_step);
        for (; x < end; x += together, signal += together * apart) {
            Pack<N> sum[together] = {};
            add_row(sum, k.first, k.step[0], signal, s.step[0], apart, n);
            for (const auto& t : sum) *out = to<E>(t.first()), out += out_step;
        }
    }

    void run() const
    {
        E* out = z.first;
        const auto store = [&](Pack<N> sum) ZQR_LAMBDA { *out = to<E>(sum.first()), out += z.step[0]; };
        const Range inner = Base::inner_blocks(0);
        for (int i = 0, count; i < z.shape[0]; i += count) {
            if (i == inner.from && i < inner.end) {
                count = inner.end - i;
                inner_line(i, inner.end);
                out += count * z.step[0];
                continue;
            }
            count = std::min(together, z.shape[0] - i);
            const Reach first = reach(0, i), last = reach(0, i + count - 1);
            const int from = first.from, end = last.end;
            const bool share = count == together && from < end;
            Pack<N> sum[together] = {};
            if (share)
                add_row(sum, k.first + from * k.step[0], k.step[0], s.first + (first.at + from) * s.step[0], s.step[0],
                        Base::apart(0), end - from);
            for (int j = 0; j < count; j++) {
                const Reach r = reach(0, i + j);
                if (share) store(sum[j] + sum_of(r.at, r.from, from) + sum_of(r.at, end, r.end));
                else store(sum_of(r.at, r.from, r.end));
            }
        }
    }
};

// ---- More dimensions: planes of the first two, for each index of the others

template <class N, class E> struct Planes : Correlation<E> {
    static constexpr int size = Pack<N>::size;
    using Base = Correlation<E>;
    using Base::k, Base::s, Base::z, Base::decimation, Base::apart, Base::reach;

    const bool any_order;
    const Range inner_columns = Base::inner(0);
    const int width = inner_columns.end - inner_columns.from;

    // Where outputs skip numbers, the signal is sorted first: every skip'th number from the one on that meets tap 0
    // makes a line, every skip'th from its neighbour on the next. So outputs side by side meet numbers side by side.
    const int skip = decimation[0], lines = std::min(skip, k.shape[0]), line_length = width + (k.shape[0] - 1) / skip;
    // A number is used by each tap of a row, and again by other rows where these are taken together.
    const Range inner_rows = Base::inner(1);
    const double uses = k.shape[0] * (inner_rows.from < inner_rows.end ? double(k.shape[1]) / decimation[1] : 1);
    const bool sorts = apart(0) != 1 && width >= size && uses >= 3 * skip;  // else copies cost too much
    const Work<E> sorted{room(sorts, k.count() / k.shape[0] / k.shape[1] * lines * line_length *
                                         ((std::min(sorted_rows, z.shape[1]) - 1.0) * decimation[1] + k.shape[1]))};
    const Work<Run<E>, 512> runs{room(true, k.count() / (sorts ? 1 : k.shape[0]))};

    // The rows of outputs in work: plane() goes from some to the next, and all that follows is about them.
    int rows = 1;
    Reach now[max_rank] = {};  // of the first one, from the second dimension on
    Reach own[together] = {};  // of each of the first ones
    Range shared = {0, 1};     // the rows of taps that all have; these come first, the others have sums of their own
    bool all_shared = true;

    // Calls step(taps, signal) where the planes of the taps lie on those of the signal, `across` their columns.
    template <class Step> void each_plane(int d, const E* taps, const E* signal, const Step& step)
    {
        if (d < 2) return step(taps, signal);
        for (int j = now[d].from; j < now[d].end; j++)
            each_plane(d - 1, taps + j * k.step[d], signal + (now[d].at + j) * s.step[d], step);
    }
    template <class Step> ZQR_INLINE void each_plane(const Reach& across, const Step& step)
    {
        const E *taps = k.first + across.from * k.step[0], *signal = s.first + (across.at + across.from) * s.step[0];
        each_plane(k.rank - 1, taps, signal, step);
    }

    // Adds these rows of taps, in a sum of their own for each plane: for one output, or for neighbours in the lanes.
    template <bool whole, int registers>
    void add_rows(Pack<N>* total, const Reach& across, int at, int from, int end)
    {
        if (from >= end) return;
        each_plane(across, [&](const E* taps, const E* signal) {
            const int n = across.end - across.from;
            Pack<N> sum[registers] = {};
            for (int r = from; r < end; r++) {
                const E *const row = taps + r * k.step[1], *const met = signal + (at + r) * s.step[1];
                if constexpr (whole) add_row_to_each(sum, row, k.step[0], met, s.step[0], apart(0), n);
                else add_row(sum, row, k.step[0], met, s.step[0], 0, n);
            }
            unroll<registers>([&](auto j) ZQR_LAMBDA { total[j] += sum[j]; });
        });
    }
    template <bool whole, int registers> void add_own_rows(Pack<N>* total, const Reach& across, const Reach& own)
    {
        add_rows<whole, registers>(total, across, own.at, own.from, shared.from);
        add_rows<whole, registers>(total, across, own.at, std::max(shared.end, own.from), own.end);
    }

    Taps<E> shared_taps(const Reach& across)
    {
        Run<E>* end = runs;
        each_plane(across, [&](const E* taps, const E* signal) {
            for (int r = shared.from; r < shared.end; r++)
                *end++ = {taps + r * k.step[1], signal + (now[1].at + r) * s.step[1], across.end - across.from};
        });
        return {runs, end, k.step[0], s.step[0], apart(0)};
    }

    // One output of each row
    void column(int x, E* out)
    {
        const Reach across = reach(0, x);
        const int next = apart(1), next_out = z.step[1];
        out += x * z.step[0];
        if (rows < together || shared.from == shared.end) {
            for (int y = 0; y < rows; y++, out += next_out) {
                Pack<N> total = {};
                add_rows<false, 1>(&total, across, own[y].at, own[y].from, own[y].end);
                *out = to<E>(total.first());
            }
            return;
        }
        const Taps<E> taps = shared_taps(across);
        for (int y = 0; y < rows; y += together) {
            const int first = std::min(y, rows - together);
            Pack<N> sum[together];
            add_taps<false>(sum, taps, first * next, next, 1);
            unroll<together>([&](auto j) ZQR_LAMBDA {
                Pack<N> total = sum[j];
                if (!all_shared) add_own_rows<false, 1>(&total, across, own[j]);
                out[(first + j) * next_out] = to<E>(total.first());
            });
        }
    }

    // The inner columns of some rows, which meet numbers `next` from each other
    void columns(Taps<E> taps, int first_row, int rows, int next, E* out)
    {
        const auto [x, end] = inner_columns;
        const int out_step = z.step[0], next_out = z.step[1];
        out += x * out_step + first_row * next_out;
        const Rows<N, E> place = {end - x, rows, next, out, next_out, all_shared && out_step == 1};
        fill(taps, place, [=, this]<int registers>(int i, int y, Pack<N> (&sums)[registers]) ZQR_LAMBDA {
            if (!all_shared) unroll<(registers + 1) / 2>([&](auto pair) ZQR_LAMBDA {
                constexpr int j = 2 * pair, some = std::min(2, registers - j);  // taps that take turns need more
                add_own_rows<true, some>(sums + j, reach(0, x + i + j * size), own[first_row + y]);
            });
            put(out + i * out_step + y * next_out, out_step, sums);
        });
    }

    void sorted_columns(E* out)
    {
        const int taps = k.shape[0], height = shared.end - shared.from, down = decimation[1];
        const int parts = any_order ? lines : taps;  // of a row of taps: those of a line, or each for itself
        for (int y = 0; y < rows; y += sorted_rows) {
            const int count = std::min(sorted_rows, rows - y), signal_rows = (count - 1) * down + height;
            Run<E>* end = runs;
            E* to = sorted;
            each_plane(reach(0, inner_columns.from), [&](const E* tap, const E* signal) {
                tap += shared.from * k.step[1], signal += (now[1].at + y * down + shared.from) * s.step[1];
                for (int r = 0; r < height; r++)
                    for (int j = 0; j < parts; j++)
                        *end++ = {tap + r * k.step[1] + j * k.step[0],
                                  to + (r * lines + j % skip) * line_length + j / skip, (taps - 1 - j) / parts + 1};
                for (int r = 0; r < signal_rows; r++, signal += s.step[1])
                    for (int j = 0; j < lines; j++, to += line_length)
                        if (r % down < height)  // else no tap meets the row
                            gather_line(signal + j * s.step[0], apart(0), width + (taps - 1 - j) / skip, to);
            });
            columns({runs, end, skip * k.step[0], 1, 1}, y, count, down * lines * line_length, out);
        }
    }

    void fill_rows(E* out)
    {
        const auto [from, end] = inner_columns;
        const bool singly = width < size;
        for (int x = 0; x < (singly ? end : from); x++) column(x, out);
        if (!singly) {
            if (sorts) sorted_columns(out);
            else columns(shared_taps(reach(0, from)), 0, rows, apart(1), out);
        }
        for (int x = end; x < z.shape[0]; x++) column(x, out);
    }

    void plane(E* out)
    {
        const Range inner = any_order ? Base::inner(1) : Base::inner_blocks(1);
        for (int row = 0; row < z.shape[1]; row += rows) {
            const bool all_inner = row == inner.from && row < inner.end;
            rows = all_inner ? inner.end - row : any_order ? 1 : std::min(together, z.shape[1] - row);
            now[1] = reach(1, row);
            const Reach last = reach(1, row + rows - 1);
            shared = {now[1].from, last.end};
            all_shared = all_inner || any_order;
            if (!all_shared && (rows < together || shared.from >= shared.end)) shared = {0, 0};
            for (int y = 0; y < std::min(rows, together); y++) own[y] = reach(1, row + y);
            fill_rows(out + row * z.step[1]);
        }
    }

    void planes(int d, E* out)
    {
        if (d < 2) return plane(out);
        for (int i = 0; i < z.shape[d]; i++) now[d] = reach(d, i), planes(d - 1, out + i * z.step[d]);
    }

    int run()
    {
        if (!runs || !sorted) return CONV_NO_MEMORY;
        planes(z.rank - 1, z.first);
        return CONV_OK;
    }
};

// The first dimension's step is looked at on lines only.
template <class E> bool is_dense(const Grid<const E>& x)
{
    const Grid<const E> dense(x.rank, x.first, x.shape);
    const int from = x.rank > 1;
    return std::equal(x.step + from, x.step + x.rank, dense.step + from);
}

template <class E> Grid<const E> packed(bool wanted, const Grid<const E>& from, E* room)
{
    if (!wanted) return from;
    copy(from, Grid<E>(from.rank, room, from.shape));
    return Grid<const E>(from.rank, room, from.shape);
}

// The most products that an output adds up
template <class E> double longest_sum(const Grid<const E>& taps, const Grid<const E>& signal)
{
    double products = 1;
    for (int d = 0; d < taps.rank; d++) products *= std::min(taps.shape[d], signal.shape[d]);
    return products;
}

// Long sums are those of their halves, which keeps their digits. Outputs lie side by side.
template <class N, class E> int correlate_by_halves(const Correlation<E>& all)
{
    if (longest_sum(all.k, all.s) <= float_products) return Planes<N, E>{all, true}.run();
    int d = all.k.rank - 1;
    while (all.k.shape[d] == 1 || all.s.shape[d] == 1) d--;
    const int n = std::min(all.k.shape[d], all.s.shape[d]), outputs = all.z.count();
    // Outputs that would go one by one still do, though more of them meet all taps of a half.
    const Range columns = all.inner(0), rows = all.inner(1);
    const bool by_taps = columns.end - columns.from < Pack<N>::size && rows.end - rows.from < together;
    const auto correlate_half = [&](int from, int end, const Grid<E>& z) {
        Grid<const E> taps = all.k, signal = all.s;
        int first_lag[max_rank];
        std::copy_n(all.first_lag, max_rank, first_lag);
        first_lag[d] += taps.shape[d] == n ? taps.crop(d, from, end) : -signal.crop(d, from, end);
        return correlate_by_halves<N, E>({taps, signal, z, first_lag, all.decimation, by_taps});
    };
    const Work<E> other(outputs);
    if (!other) return CONV_NO_MEMORY;
    int status = correlate_half(0, n / 2, all.z);
    if (!status) status = correlate_half(n / 2, n, Grid<E>(all.z.rank, other, all.z.shape));
    for (int i = 0; i < outputs && !status; i++) all.z.first[i] = all.z.first[i] + other[i];
    return status;
}

template <class N, class E>
int correlate(const Grid<const E>& taps, const Grid<const E>& signal, const Grid<E>& z, const int* first_lag,
              const int* decimation, bool any_order, bool by_taps = false)
{
    const bool by_halves = sizeof(Real<N>) == 4 && any_order && longest_sum(taps, signal) > float_products;
    // Outputs that lie over what others still need wait for all of them. Rows that crowd do so if there is memory.
    const bool must_wait = by_halves || overlap(taps, z) || overlap(signal, z), may_wait = must_wait || rows_crowd(z);
    const Work<E> waiting(room(may_wait, z.count()));
    if (!waiting && must_wait) return CONV_NO_MEMORY;
    const bool wait = may_wait && waiting;
    const Grid<E> out = wait ? Grid<E>(z.rank, waiting, z.shape) : z;
    const Correlation<E> all = {taps, signal, out, first_lag, decimation, by_taps};
    int status = CONV_OK;
    if (by_halves) status = correlate_by_halves<N>(all);
    else if (z.rank > 1 || any_order) status = Planes<N, E>{all, any_order}.run();
    else Line<N, E>{all}.run();
    if (wait && !status) copy(out, z);
    return status;
}
} // namespace

template <class N, class E>
int convolve_directly(Operation operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z,
                      const Window& window)
{
    const double outputs = z.count(), nx = x.count(), ny = y.count();
    const bool swap = operation == convolution && nx > ny;
    const Grid<const E>&taps = swap ? y : x, &signal = swap ? x : y;
    const double nk = swap ? ny : nx, ns = swap ? nx : ny;

    // Taps are read in order, so a convolution turns them round.
    const bool turn = operation == convolution;
    const bool copies_pay = turn ? nk * outputs > 2 * ns : nk * outputs >= 2 * ns && ns * outputs >= 2 * nk;
    const bool copy_taps = turn || (copies_pay && !is_dense(taps)), copy_signal = copies_pay && !is_dense(signal);
    const Work<E, 1024> taps_copy(room(copy_taps, nk));
    const Work<E> signal_copy(room(copy_signal, ns));
    if (!taps_copy || !signal_copy) return CONV_NO_MEMORY;

    int first_lag[max_rank];
    for (int d = 0; d < z.rank; d++) first_lag[d] = window.start[d] - (turn ? taps.shape[d] - 1 : 0);
    return correlate<N>(packed(copy_taps, turn ? taps.reversed() : taps, +taps_copy),
                        packed(copy_signal, signal, +signal_copy), z, first_lag, window.decimation, false);
}

template <class N, class E>
int convolve_in_any_order(Grid<const E> x, Grid<const E> y, Grid<E> z, int* start, int* decimation)
{
    const double nx = x.count(), ny = y.count();
    const bool copies_pay = std::min(nx, ny) * z.count() > 8 * std::max(nx, ny);

    // Outputs side by side fill the registers: where a row has few, the dimension with the most takes its place. Where
    // that has few too, long rows of taps fill them instead; shorter ones do if outputs skip numbers.
    const int most = std::max_element(z.shape, z.shape + z.rank) - z.shape;
    const bool by_taps = copies_pay && z.shape[most] < 8 &&
                         std::min(x.shape[0], y.shape[0]) * double(decimation[most]) >= 64;
    if (copies_pay && !by_taps && z.shape[0] < 6 * Pack<N>::size) {
        x.swap_dimensions(0, most), y.swap_dimensions(0, most), z.swap_dimensions(0, most);
        std::swap(start[0], start[most]), std::swap(decimation[0], decimation[most]);
    }
    // Each tap of a row goes to a whole row of outputs, so the taps are not those with much longer rows.
    const bool swap = x.shape[0] / 2 > y.shape[0] || (x.shape[0] >= y.shape[0] / 2 && nx > ny);
    Grid<const E> taps = (swap ? y : x).reversed(), signal = swap ? x : y;
    int first_lag[max_rank] = {};
    for (int d = 0; d < z.rank; d++) first_lag[d] = start[d] - (taps.shape[d] - 1);

    // Outputs at the ends of the signal cost more than others. Where they are many, its rows get zeros there.
    const bool singly = by_taps || z.shape[0] < Pack<N>::size;
    const int64_t met = (z.shape[0] - int64_t(1)) * decimation[0] + taps.shape[0];
    const bool many_ends = !singly && signal.shape[0] < met - z.shape[0] / 16;
    const bool pack = copies_pay && (many_ends || signal.step[0] != 1);
    const double size = signal.count() / signal.shape[0] * met;
    const bool copy_taps = singly && taps.step[0] != 1;
    const Work<E, 1024> taps_copy(room(copy_taps, taps.count())), signal_copy(room(pack, size));
    if (!taps_copy || !signal_copy) return CONV_NO_MEMORY;
    taps = packed(copy_taps, taps, +taps_copy);  // outputs one by one read them in order
    if (pack) {
        std::fill_n(+signal_copy, size_t(size), E(0));
        int shape[max_rank];
        std::copy_n(signal.shape, signal.rank, shape);
        shape[0] = met;
        Grid<E> among_zeros(signal.rank, signal_copy, shape);
        among_zeros.shape[0] = signal.shape[0];
        among_zeros.first -= std::exchange(first_lag[0], 0);
        copy(signal, among_zeros);
        signal = Grid<const E>(signal.rank, signal_copy, shape);
    }
    return correlate<N>(taps, signal, z, first_lag, decimation, true, by_taps);
}

#define PAIR(name, E, N)                                                                                           \
    template int convolve_directly<N>(Operation, const Grid<const E>&, const Grid<const E>&, const Grid<E>&,       \
                                      const Window&);                                                              \
    template int convolve_in_any_order<N>(Grid<const E>, Grid<const E>, Grid<E>, int*, int*);
ZQR_CONV_PAIRS(PAIR)

} // namespace zqr::conv
