/*
 * Reorders power-of-two arrays by moving numbers whole, in three ways that differ in the table
 * they follow. reverse_in_place and reverse_into pass 4 by 4 tiles through a local Tile,
 * reverse_tiles passes tiles of 32 or 64 rows through the caller's buffer, and reverse_by_list
 * swaps single numbers along a list. Reversal is its own inverse, so work in place exchanges each
 * pair once and must read both sides before it writes either.
 */
#include "signal/fft/reversal.h"

#include "common/simd.h"

#include <algorithm>
#include <array>

namespace zqr::signal {
namespace {

template <int bytes> struct Bytes;
template <> struct Bytes<4> { typedef unsigned type __attribute__((may_alias, aligned(1))); };
template <> struct Bytes<8> { typedef AnyDouble type; };
template <> struct Bytes<16> { typedef float type __attribute__((vector_size(16), may_alias, aligned(1))); };

template <int bytes> ZQR_INLINE void swap_bytes(typename Bytes<bytes>::type* x, typename Bytes<bytes>::type* y)
{
    const typename Bytes<bytes>::type a = *x;
    *x = *y;
    *y = a;
}

// ---- In square tiles of four neighbours from each quarter of the array. Tile m and the tile at half of table[m]
// change places, both transposed, by the table of fill_reversal.

constexpr int reversed4[] = {0, 2, 1, 3};

// Row i comes from quarter i, so i is the top two binary digits of a place and j the bottom two.
// store exchanges and reverses these; the digits between are reversed by the caller's choice of
// tile. With n = 64, the number at 4 + 16 + 2 = 22 is x[1][2] of the tile at 4 and goes to 8 + 16
// + 2 = 26: 010110 becomes 011010.
template <int bytes> struct Tile {
    using E = typename Bytes<bytes>::type;
    E x[4][4];

    ZQR_INLINE Tile(const E* from, int quarter)
    {
        for (int i = 0; i < 4; i++)
            for (int j = 0; j < 4; j++) x[i][j] = from[i * quarter + j];
    }
    ZQR_INLINE void store(E* to, int quarter) const
    {
        for (int i = 0; i < 4; i++)
            for (int j = 0; j < 4; j++) to[reversed4[j] * quarter + reversed4[i]] = x[i][j];
    }
};

} // namespace

template <int bytes> void reverse_in_place(void* data, int n, const int* table)
{
    using E = typename Bytes<bytes>::type;
    E* const x = (E*)data;
    // Tiles need at least 16 numbers. Of eight, those at 0, 2, 5 and 7 stay.
    if (n == 8) {
        swap_bytes<bytes>(x + 1, x + 4);
        swap_bytes<bytes>(x + 3, x + 6);
        return;
    }
    for (int i = 0; i < n / 4; i += 4) {
        // i / 4 is below n / 16, so its two leading digits are zero and its reverse is a multiple
        // of four, the first column of a tile. For n = 64, table[1] is 16 and the tiles at 4 and 8
        // change places.
        const int j = table[i / 4] / 2;
        if (j < i) continue;
        const Tile<bytes> a(x + i, n / 4);
        // This overwrites the tile at i, which a already holds. A tile that is its own partner is
        // only rearranged.
        if (j > i) Tile<bytes>(x + j, n / 4).store(x + i, n / 4);
        a.store(x + j, n / 4);
    }
}

// Of long arrays the reads are scattered, of others the writes.
template <int bytes> void reverse_into(const void* from, void* to, int n, const int* table)
{
    using E = typename Bytes<bytes>::type;
    constexpr int longest_read_in_order = bytes == 4 ? 65536 : 32768;
    const E* const x = (const E*)from;
    E* const y = (E*)to;
    if (n == 8) {
        for (int i = 0; i < 8; i++) y[i] = x[i % 2 * 4 + i / 2 % 2 * 2 + i / 4];
        return;
    }
    for (int i = 0; i < n / 4; i += 4) {
        const int j = table[i / 4] / 2;
        // Both branches give the same result because partners are mutual. The arrays must not
        // overlap, as no tile is saved before it is overwritten.
        if (n <= longest_read_in_order) Tile<bytes>(x + i, n / 4).store(y + j, n / 4);
        else Tile<bytes>(x + j, n / 4).store(y + i, n / 4);
    }
}

// ---- Large arrays

namespace {

template <int order> constexpr auto reversed = [] {
    std::array<int, 1 << order> all{};
    for (int i = 0; i < 1 << order; i++)
        for (int bit = 0; bit < order; bit++) all[i] |= (i >> bit & 1) << (order - 1 - bit);
    return all;
}();

} // namespace

template <int bytes, int tile_order>
void reverse_tiles(const void* from, void* to, int order, const int* partner, void* buffer)
{
    using E = typename Bytes<bytes>::type;
    constexpr int rows = 1 << tile_order;
    const int tiles = 1 << (order - 2 * tile_order), stride = 1 << (order - tile_order);
    const E* const x = (const E*)from;
    E* const y = (E*)to;
    const auto take = [&](int column, E* tile) {
        for (int i = 0; i < rows; i++) memcpy(tile + i * rows, x + column + i * stride, rows * bytes);
    };
    // Fetches the next tile meanwhile.
    const auto put = [&](const E* tile, int column, int next) {
        for (int i = 0; i < rows; i++) {
            fetch(x + next + i * stride, rows * bytes);
            for (int j = 0; j < rows; j++)
                y[column + i * stride + j] = tile[reversed<tile_order>[j] * rows + reversed<tile_order>[i]];
        }
    };
    E *const tile = (E*)buffer, *const second = tile + rows * rows;
    for (int i = 0; i < tiles; i++) {
        // Both are first columns, not tile numbers: with order 18 and 32 rows, partner[1] is 128 *
        // 32 = 4096.
        const int here = i * rows, there = partner[i];
        if (x == y && there < here) continue;
        take(there, tile);
        if (x == y && there > here) {
            take(here, second);
            // The clamp keeps the look-ahead inside partner and the array at the last tile.
            put(second, there, std::min(i + 1, tiles - 1) * rows);
        }
        put(tile, here, partner[std::min(i + 1, tiles - 1)]);
    }
}

template void reverse_tiles<4, 6>(const void*, void*, int, const int*, void*);
template void reverse_tiles<8, 5>(const void*, void*, int, const int*, void*);
template void reverse_tiles<8, 6>(const void*, void*, int, const int*, void*);
template void reverse_tiles<16, 5>(const void*, void*, int, const int*, void*);

namespace {

// ---- By a list of fill_exchanges

template <int bytes> void reverse_by_list(void* data, int n, const int* list)
{
    using E = typename Bytes<bytes>::type;
    if (n < 4) return;
    E *const x = (E*)data, *const y = x + n / 2;
    // Entries are four times a block number, so i and j are even. For n = 16 the list is 4, 8, 0,
    // 12, 0, and its first pair swaps 2 with 4, 3 with 12, 10 with 5 and 11 with 13.
    for (; *list; list += 2) {
        const int i = list[0] / 2, j = list[1] / 2;
        swap_bytes<bytes>(x + i, x + j);
        swap_bytes<bytes>(x + i + 1, y + j);
        swap_bytes<bytes>(y + i, x + j + 1);
        swap_bytes<bytes>(y + i + 1, y + j + 1);
    }
    // The zero that ended the pairs serves as block 0, which the list cannot name otherwise, hence
    // the test at the end. For n = 16 this swaps 1 with 8, then 7 with 14.
    do swap_bytes<bytes>(x + *list / 2 + 1, y + *list / 2);
    while (*++list);
}
template <int bytes> void reverse_into_by_list(const void* from, void* to, int n, const int* list)
{
    constexpr int none[2] = {};  // up to four numbers go without the caller's list
    // size_t keeps the byte count from overflowing an int.
    memcpy(to, from, size_t(bytes) * n);
    reverse_by_list<bytes>(to, n, n < 8 ? none : list);
}

} // namespace

// Arrays of single real, single complex or double real, and double complex numbers.
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_S, reverse_in_place<4>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_C, reverse_in_place<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_D, reverse_in_place<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_Z, reverse_in_place<16>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_S, reverse_into<4>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_C, reverse_into<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_D, reverse_into<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_Z, reverse_into<16>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_4, reverse_by_list<4>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev1_8, reverse_by_list<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_4, reverse_into_by_list<4>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_BitRev2_8, reverse_into_by_list<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_sBitRev1_Blk, reverse_by_list<4>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cBitRev1_Blk, reverse_by_list<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_dBitRev1_Blk, reverse_by_list<8>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvos_zBitRev1_Blk, reverse_by_list<16>)

} // namespace zqr::signal
