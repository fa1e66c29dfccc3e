// Convolution as its definition says, tap by tap of the smaller operand. Results are the same to the last bit whatever
// the machine: the order in which products are added is fixed, and only independent outputs stand side by side.
#include "common/memory.h"
#include "conv/operands.h"
#include <algorithm>
#include <cstdint>
#include <emmintrin.h>
#include <utility>

namespace zqr::conv {
namespace {

constexpr int together = 4;  // outputs that share what they load of the taps

// Elements of E as numbers of the arithmetic N.
template <class N, bool whole, class E> ZQR_INLINE Pack<N> read(At<N, whole> at, const E* p, int step)
{
    if constexpr (std::is_same_v<N, E>) return step == 1 ? at.load(p) : at.load(p, step);
    else if constexpr (is_complex<N>) return {Doubles{p[at.i * step].re, p[at.i * step].im}};
    else if constexpr (!whole) return {Doubles{p[at.i * step], 0}};
    else if (step == 1) return {(Doubles)_mm_cvtps_pd(_mm_castpd_ps(_mm_set_sd(load8(p + at.i))))};
    else return {Doubles{p[at.i * step], p[(at.i + 1) * step]}};
}

// sum[j] += taps[i] * signal[j * apart + i * signal_step] for n taps. Neighbouring taps take turns in the lanes; in single
// precision only where all lies side by side.
template <int outputs, class N, class E>
ZQR_INLINE void add_row(Pack<N> (&sum)[outputs], const E* taps, int taps_step, const E* signal, int signal_step, int apart, int n)
{
    const auto run = [&](int taps_step, int signal_step, int peel) ZQR_LAMBDA {
        sweep<N>(n, peel, [&](auto at) ZQR_LAMBDA {
            const Pack<N> tap = read<N>(at, taps, taps_step);
            for (int j = 0; j < outputs; j++) sum[j] += read<N>(at, signal + j * apart, signal_step) * tap;
        }, sum);
    };
    if (taps_step == 1 && signal_step == 1) run(1, 1, 0);
    else run(taps_step, signal_step, sizeof(N) == 4 ? -1 : 0);
}

// The taps that meet the signal when tap 0 stands at `at`.
struct Reach { int at, from, end; };

template <class N, class E> class Correlation {
    const Grid<const E>&k, &s;
    const Grid<E>& z;
    const int *first_lag, *decimation;
    Reach now[max_rank];  // of the outputs in work, from the third dimension on

    // From an output's place in the signal to that of its neighbour. Never used where it could be too far.
    int apart(int d) const { return int(unsigned(decimation[d]) * s.step[d]); }

    Reach reach(int d, int output) const
    {
        const int64_t at = first_lag[d] + int64_t(output) * decimation[d];
        return {int(at), int(std::max<int64_t>(0, -at)), int(std::min<int64_t>(k.shape[d], s.shape[d] - at))};
    }

    // ---- One dimension

    ZQR_INLINE Pack<N> sum_of(int at, int from, int end) const
    {
        Pack<N> sum[1] = {};
        add_row(sum, k.first + from * k.step[0], k.step[0], s.first + (at + from) * s.step[0], s.step[0], 0, end - from);
        return *sum;
    }

    // Outputs whose taps all meet the signal: neighbours stand in the lanes, and even and odd taps have sums of their own.
    // Twice as fast as taps in the lanes, and the same bits.
    void inner_line(const E* signal, E* out, int count) const
    {
        constexpr int size = Pack<N>::size;
        static_assert(size == 2);
        const E* const taps = k.first;
        const int n = k.shape[0], step = z.step[0];
        for (; count > 0; count -= together, signal += together) {
            const auto add = [=](int tap, Pack<N>& low, Pack<N>& high) ZQR_LAMBDA {
                const Pack<N> t = all(N(taps[tap]));
                low += read(At<N, true>{0}, signal + tap, 1) * t;
                high += read(At<N, true>{size}, signal + tap, 1) * t;
            };
            Pack<N> low = {}, high = {}, odd_low = {}, odd_high = {};
            for (int i = 0; i < n - 1; i += 2) add(i, low, high), add(i + 1, odd_low, odd_high);
            low += odd_low, high += odd_high;
            if (n % 2) add(n - 1, low, high);
            for (const N t : {low.v[0], low.v[1], high.v[0], high.v[1]}) *out = E(t), out += step;
        }
    }

    void line() const
    {
        const int64_t last_inner = int64_t(s.shape[0]) - k.shape[0];
        const bool dense = k.step[0] == 1 && s.step[0] == 1 && decimation[0] == 1;
        E* out = z.first;
        const auto store = [&](Pack<N> sum) ZQR_LAMBDA { *out = to<E>(sum.first()), out += z.step[0]; };
        for (int i = 0; i < z.shape[0]; i += together) {
            const int count = std::min(together, z.shape[0] - i);
            const Reach first = reach(0, i), last = reach(0, i + count - 1);
            const int from = first.from, end = last.end;
            if (count < together || from >= end) {
                for (int j = 0; j < count; j++) {
                    const Reach r = reach(0, i + j);
                    store(sum_of(r.at, r.from, r.end));
                }
                continue;
            }
            if constexpr (std::is_same_v<N, double>) {
                if (dense && first.at >= 0 && last.at <= last_inner) {
                    const int inner = std::min<int64_t>(z.shape[0] - i, last_inner - first.at + 1) & -together;
                    inner_line(s.first + first.at, out, inner);
                    out += inner * z.step[0], i += inner - together;
                    continue;
                }
            }
            Pack<N> sum[together] = {};
            add_row(sum, k.first + from * k.step[0], k.step[0], s.first + (first.at + from) * s.step[0], s.step[0],
                    apart(0), end - from);
            if (last.from == from && first.end == end) {
                for (const auto& t : sum) store(t);
                continue;
            }
            for (int j = 0; j < together; j++) {
                const Reach r = reach(0, i + j);
                store(sum[j] + sum_of(r.at, r.from, from) + sum_of(r.at, end, r.end));
            }
        }
    }

    // ---- More dimensions: planes of the first two, for each index of the others

    // Calls step(taps, signal) where the planes of the taps lie on those of the signal.
    template <class Step> void each_plane(int d, const E* taps, const E* signal, Step step) const
    {
        if (d < 2) return step(taps, signal);
        for (int j = now[d].from; j < now[d].end; j++)
            each_plane(d - 1, taps + j * k.step[d], signal + (now[d].at + j) * s.step[d], step);
    }
    template <class Step> ZQR_INLINE void each_plane(Step step) const
    {
        if (k.rank == 2) step(k.first, s.first);
        else each_plane(k.rank - 1, k.first, s.first, step);
    }

    // total += the taps of these rows, in a sum of their own for each plane
    void add_rows(Pack<N>& total, const Reach& across, int at, int from, int end) const
    {
        if (from >= end) return;
        each_plane([&](const E* taps, const E* signal) {
            taps += across.from * k.step[0], signal += (across.at + across.from) * s.step[0];
            Pack<N> sum[1] = {};
            for (int r = from; r < end; r++)
                add_row(sum, taps + r * k.step[1], k.step[0], signal + (at + r) * s.step[1], s.step[0], 0, across.end - across.from);
            total += *sum;
        });
    }

    // Four rows of outputs, one or a register of them wide. One product at a time goes to each sum.
    template <bool whole> ZQR_INLINE void block(const Reach& across, const Reach (&rows)[together], bool edges, E* out) const
    {
        constexpr int width = whole ? Pack<N>::size : 1;
        const int from = rows[0].from, end = rows[together - 1].end, next = apart(1), taps_step = whole ? 1 : k.step[0],
                  signal_step = whole ? 1 : s.step[0];
        Pack<N> sums[together] = {};
        each_plane([&](const E* taps, const E* signal) ZQR_LAMBDA {
            taps += across.from * taps_step, signal += (across.at + across.from) * signal_step;
            Pack<N> sum[together];
            for (int j = 0; j < together; j++) sum[j] = sums[j];
            for (int r = from; r < end; r++) {
                const E *tap = taps + r * k.step[1], *x = signal + (rows[0].at + r) * s.step[1];
                for (int i = across.end - across.from; i > 0; i--, tap += taps_step, x += signal_step) {
                    const Pack<N> t = all(to<N>(*tap));
                    for (int j = 0; j < together; j++) sum[j] += read(At<N, whole>{0}, x + j * next, 1) * t;
                }
            }
            for (int j = 0; j < together; j++) sums[j] = sum[j];
        });
        if constexpr (whole && std::is_same_v<N, E>)
            if (!edges && z.step[0] == 1)
                return unroll<together>([&](auto j) ZQR_LAMBDA { store(out + j * z.step[1], sums[j]); });
        for (int j = 0; j < together; j++) {
            N total[Pack<N>::size];
            store(total, sums[j]);
            for (int i = 0; i < width; i++) {
                if (edges) {
                    Pack<N> t = load1(total + i);
                    const Reach own = {across.at + i, across.from, across.end};
                    add_rows(t, own, rows[j].at, rows[j].from, from);
                    add_rows(t, own, rows[j].at, end, rows[j].end);
                    total[i] = t.first();
                }
                out[i * z.step[0] + j * z.step[1]] = to<E>(total[i]);
            }
        }
    }

    void plane(E* out)
    {
        // Outputs where a register of neighbours begins whose taps all meet the signal, side by side.
        constexpr int size = Pack<N>::size;
        const bool dense = size > 1 && decimation[0] == 1 && s.step[0] == 1 && k.step[0] == 1;
        const int64_t lag = first_lag[0], last_inner = std::min(z.shape[0] + lag, s.shape[0] - int64_t(k.shape[0]) + 1) - size;
        for (int i = 0; i < z.shape[1]; i += together) {
            const int count = std::min(together, z.shape[1] - i);
            Reach rows[together] = {};
            for (int j = 0; j < count; j++) rows[j] = reach(1, i + j);
            const int from = rows[0].from, end = rows[together - 1].end;
            const bool in_blocks = count == together && from < end;
            const bool edges = rows[together - 1].from < from || rows[0].end > end;
            for (int x = 0; x < z.shape[0]; x++) {
                E* place = out + x * z.step[0] + i * z.step[1];
                const Reach across = reach(0, x);
                if (in_blocks && dense && across.at >= 0 && across.at <= last_inner) {
                    block<true>(across, rows, edges, place);
                    x += size - 1;
                } else if (in_blocks) block<false>(across, rows, edges, place);
                else
                    for (int j = 0; j < count; j++) {
                        Pack<N> total = {};
                        add_rows(total, across, rows[j].at, rows[j].from, rows[j].end);
                        place[j * z.step[1]] = to<E>(total.first());
                    }
            }
        }
    }

    void planes(int d, E* out)
    {
        if (d < 2) return plane(out);
        for (int i = 0; i < z.shape[d]; i++) now[d] = reach(d, i), planes(d - 1, out + i * z.step[d]);
    }

public:
    Correlation(const Grid<const E>& taps, const Grid<const E>& signal, const Grid<E>& z, const int* first_lag,
                const int* decimation)
        : k(taps), s(signal), z(z), first_lag(first_lag), decimation(decimation)
    {
    }
    void run() { z.rank == 1 ? line() : planes(z.rank - 1, z.first); }
};

// The first dimension's step is looked at on lines only.
template <class E> bool is_dense(const Grid<const E>& x)
{
    const Grid<const E> dense(x.rank, x.first, x.shape);
    const int from = x.rank > 1;
    return std::equal(x.step + from, x.step + x.rank, dense.step + from);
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
    const auto room = [](bool wanted, double count) { return wanted ? uint64_t(std::min(count, 0x1p62)) : 0; };
    const Work<E> taps_copy(room(copy_taps, nk)), signal_copy(room(copy_signal, ns));
    if (!taps_copy || !signal_copy) return CONV_NO_MEMORY;

    const auto packed = [](bool wanted, const Grid<const E>& from, E* room) {
        if (!wanted) return from;
        copy(from, Grid<E>(from.rank, room, from.shape));
        return Grid<const E>(from.rank, room, from.shape);
    };
    const Grid<const E> k = packed(copy_taps, turn ? taps.reversed() : taps, taps_copy);
    const Grid<const E> s = packed(copy_signal, signal, signal_copy);
    int first_lag[max_rank];
    for (int d = 0; d < z.rank; d++) first_lag[d] = window.start[d] - (turn ? k.shape[d] - 1 : 0);
    Correlation<N, E>(k, s, z, first_lag, window.decimation).run();
    return CONV_OK;
}

#define PAIR(name, E, N)                                                                                           \
    template int convolve_directly<N>(Operation, const Grid<const E>&, const Grid<const E>&, const Grid<E>&, const Window&);
ZQR_CONV_PAIRS(PAIR)

} // namespace zqr::conv
