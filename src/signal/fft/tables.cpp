#include "signal/fft/tables.h"

#include <algorithm>
#include <cmath>

extern "C" const double zqr_dft_fft_fix_twiddle_table_64f[];
extern "C" const float zqr_dft_fft_fix_twiddle_table_32f[];

namespace zqr::signal {
namespace {

template <class P> char* boundary(P* p) { return aligned((char*)p); }

// ---- Bit reversal

unsigned reversed(unsigned i, int bits)
{
    unsigned r = 0;
    for (; bits > 0; bits--, i /= 2) r = 2 * r + i % 2;
    return r;
}

// Of 2^order numbers in blocks of four: twice the place of each block, counted in blocks. A zero ends the table.
char* fill_reversal(int order, int* table)
{
    if (order < 2) return (char*)table;
    const int n = 1 << (order - 2);
    for (int i = 0; i < n; i++) table[i] = 2 * reversed(i, order - 2);
    table[n] = 0;
    return boundary(table + n + 1);
}

// As a list: pairs of blocks that change places, 0, then from the end backwards the blocks that stay, 0.
char* fill_exchanges(int order, int* table)
{
    if (order < 2) return (char*)table;
    const int n = 1 << (order - 2);
    int pairs = 0, stay = n;
    for (int i = 1; i < n; i++) {
        const int r = reversed(i, order - 2);
        if (i < r) {
            table[pairs++] = 4 * i;
            table[pairs++] = 4 * r;
        }
        if (i == r) table[--stay] = 4 * i;
    }
    table[pairs] = table[n] = 0;
    return boundary(table + n + 1);
}

// Of a large array in square tiles with 2^tile rows: the first column of each tile's partner, then the list for a tile.
char* fill_tiles(int order, int tile, int* table)
{
    const int n = 1 << (order - 2 * tile);
    for (int i = 0; i < n; i++) table[i] = reversed(i, order - 2 * tile) << tile;
    return tile ? fill_exchanges(2 * tile, table + n) : (char*)(table + n);
}

template <class T> int reversal_bytes(int order)
{
    constexpr int tile = FftLimits<T>::tile;
    if (order <= FftLimits<T>::whole_reversal) return up64((1 << order) + 4);
    return (4 << (order - 2 * tile)) + (1 << 2 * tile) + 64;
}

// ---- Twiddles

constexpr int fixed_order = 10;
const double* fixed_sine(double) { return zqr_dft_fft_fix_twiddle_table_64f; }
const float* fixed_sine(float) { return zqr_dft_fft_fix_twiddle_table_32f; }

template <class T> char* fill_sine(int order, T* table)
{
    const int quarter = 1 << (order - 2);
    if (order <= fixed_order)
        for (int k = 0; k <= quarter; k++) table[k] = fixed_sine(T())[k << (fixed_order - order)];
    else {
        const double step = 6.283185307179586 / (1 << order);
        for (int k = 0; k <= quarter; k++)
            table[k] = k <= quarter / 2 ? std::sin(k * step) : std::cos((quarter - k) * step);
    }
    return boundary(table + quarter + 1);
}

// exp(-2 pi i k / 2^n) for k up to 3/4 of 2^n
template <class T> Cx<T> root(Sine<T> sine, int k, int n)
{
    const int quarter = 1 << (n - 2);
    const auto at = [&](int i) { return sine.value[i << (sine.order - n)]; };
    if (k <= quarter) return {at(quarter - k), -at(k)};
    if (k <= 2 * quarter) return {-at(k - quarter), -at(2 * quarter - k)};
    return {-at(3 * quarter - k), at(k - 2 * quarter)};
}

// exp(-2 pi i power k / 2^n) for a register of successive k
template <class T> T* put_block(T* out, Sine<T> sine, int k, int power, int n)
{
    constexpr int lanes = Pack<T>::size;
    for (int i = 0; i < lanes; i++) {
        const Cx<T> w = root(sine, power * (k + i), n);
        out[i] = w.re;
        out[lanes + i] = w.im;
    }
    return out + 2 * lanes;
}

// Of all passes after the first, in the order of their use.
template <class T> char* fill_passes(int order, const T* values, int sine_order, Cx<T>* table)
{
    if (order <= 3) return (char*)table;
    const Sine<T> sine{values, sine_order};
    T* out = (T*)table;
    int n = sizeof(T) == 8 && order % 2 ? 5 : 4;
    for (; n <= order; n += 2)
        for (int k = 0; k < 1 << (n - 2); k += Pack<T>::size)
            for (int power = 1; power <= 3; power++) out = put_block(out, sine, k, power, n);
    if (n == order + 1)
        for (int k = 0; k < 1 << (order - 1); k += Pack<T>::size) out = put_block(out, sine, k, 1, order);
    return boundary(table + (1 << order));
}

// Of the columns of a large transform, in the order of their use. The last pass derives half of its own.
template <class T> char* fill_columns(int order, Sine<T> sine, Cx<T>* table)
{
    const auto [rows, buffer] = large_shape<T>(order);
    const int length = 1 << (order - rows), width = 1 << (buffer - rows);
    T* out = (T*)table;
    for (int column = 0; column < length; column += width)
        for (int pass = 0; pass < rows / 2; pass++) {
            const bool last = pass == rows / 2 - 1;
            for (int row = 0; row < 1 << (2 * pass - last); row++)
                for (int k = column + row * length, end = k + width; k < end; k += Pack<T>::size)
                    for (int power = 1; power <= 3 - last; power++)
                        out = put_block(out, sine, k, power, order - rows + 2 * pass + 2);
        }
    return (char*)(table + (1 << (order - 1)));
}

// ---- Complex transforms, without the bit reversal

template <class T> FftSizes pass_sizes(int order)
{
    constexpr int64_t element = sizeof(Cx<T>);
    if (order <= FftLimits<T>::passes) return {up64((element << order) + element), element << order};
    const auto [rows, buffer] = large_shape<T>(order);
    const FftSizes row = pass_sizes<T>(order - rows);
    return {row.tables + (element << (order - 1)), std::max(row.work, element << buffer)};
}

template <class T> char* fill_all_passes(FftSpec<T>* plan, int order, Sine<T> sine, char* memory)
{
    int split[3], splits = 0;
    for (; order > FftLimits<T>::passes; order -= large_shape<T>(order).rows) split[splits++] = order;
    plan->twiddles = (Cx<T>*)memory;
    memory = fill_passes(order, sine.value, sine.order, plan->twiddles);
    while (splits--) {
        plan->column_twiddles[splits] = (Cx<T>*)memory;
        memory = fill_columns(split[splits], sine, plan->column_twiddles[splits]);
    }
    return memory;
}

} // namespace

template <class T> int64_t sine_bytes(int order)
{
    return order <= fixed_order ? 0 : up64(((1 << (order - 2)) + 1) * int64_t(sizeof(T)));
}
template <class T> Sine<T> sine_for(int order, void* scratch)
{
    if (order <= fixed_order) return {fixed_sine(T()), fixed_order};
    T* const table = (T*)aligned((char*)scratch);
    fill_sine(order, table);
    return {table, order};
}

template <class T> FftSizes fft_sizes(int order)
{
    constexpr int tile = FftLimits<T>::tile;
    FftSizes sizes = pass_sizes<T>(order);
    sizes.tables += reversal_bytes<T>(order);
    if (order > FftLimits<T>::whole_reversal)
        sizes.work = std::max(sizes.work, int64_t(sizeof(Cx<T>)) << (2 * tile + 1));
    return sizes;
}

template <class T> char* fill_tables(FftSpec<T>* plan, int order, Sine<T> sine, char* memory)
{
    plan->reversal = (int*)memory;
    plan->work_size = fft_sizes<T>(order).work;
    memory = order <= FftLimits<T>::whole_reversal ? fill_reversal(order, plan->reversal)
                                                   : fill_tiles(order, FftLimits<T>::tile, plan->reversal);
    return fill_all_passes(plan, order, sine, memory);
}

// ---- Recombination

// Bins of a fine table; the coarse one behind it has a twiddle for each block of as many.
template <class T> int64_t recombination_bytes(int order)
{
    constexpr int64_t element = sizeof(Cx<T>);
    if (order <= FftLimits<T>::tabled_real) return up64(element << (order - 2));
    return 8192 + up64((element << (order - 2)) / FftLimits<T>::fine_twiddles);
}

// For bins k and k + 1, from k = 1 on: cosines and negative sines, halved for the forward transform, where 1/2 is added
// to the latter. Double ones stand side by side; in single precision the pair of k + 1 comes first.
template <class T, int sign> char* fill_recombination(int order, Sine<T> sine, char* memory)
{
    const bool is_long = order > FftLimits<T>::tabled_real;
    const int quarter = 1 << (order - 2), bins = is_long ? FftLimits<T>::fine_twiddles : quarter;
    T* out = (T*)memory;
    for (int k = 1; k <= bins; k += 2, out += 4)
        for (int i = 0; i < 2; i++) {
            Cx<T> w = root(sine, k + i, order);
            if (sign == forward && !is_long) w = {T(0.5) * w.re, T(0.5 + 0.5 * w.im)};
            out[sizeof(T) == 8 ? i : 2 - 2 * i] = w.re;
            out[sizeof(T) == 8 ? i + 2 : 3 - 2 * i] = w.im;
        }
    if (is_long)
        for (int k = 0; k < quarter; k += bins, out += 2) {
            const Cx<T> w = root(sine, k, order);
            out[0] = w.re;
            out[1] = w.im;
        }
    return boundary(out);
}

namespace {

// ---- As exported

template <class T> void large_sizes(int order, int* tables, int* init, int* work)
{
    const FftSizes sizes = fft_sizes<T>(order);
    *tables = sizes.tables;
    *init = 0;
    *work = sizes.work;
}
template <class T> char* large_tables(FftSpec<T>* plan, int order, const T* sine, int sine_order, char* memory)
{
    return fill_tables<T>(plan, order, {sine, sine_order}, memory);
}
template <class T, int sign> char* recombination(int order, const T* sine, int sine_order, char* memory)
{
    return fill_recombination<T, sign>(order, {sine, sine_order}, memory);
}

} // namespace

ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabBitRevNorm, fill_reversal)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabBitRev, fill_exchanges)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabBitRevLarge, fill_tiles)
#define TABLES(s, T, sizes)                                                             \
    template int64_t signal::sine_bytes<T>(int);                                           \
    template Sine<T> signal::sine_for(int, void*);                                         \
    template FftSizes signal::fft_sizes<T>(int);                                           \
    template char* signal::fill_tables(FftSpec<T>*, int, Sine<T>, char*);                  \
    template int64_t signal::recombination_bytes<T>(int);                                  \
    template char* signal::fill_recombination<T, forward>(int, Sine<T>, char*);            \
    template char* signal::fill_recombination<T, inverse>(int, Sine<T>, char*);            \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabTwdBase_##s##f, fill_sine<T>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabTwd_L1_##s##f, fill_passes<T>)                \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_##sizes##Twd_Large_##s##f, large_sizes<T>)           \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabTwd_Large_##s##f, large_tables<T>)            \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabTwdRealRec_##s##f, recombination<T, forward>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_initTabTwdCcsRec_##s##f, recombination<T, inverse>)
TABLES(64, double, getSize)
TABLES(32, float, getSizes)

} // namespace zqr::signal
