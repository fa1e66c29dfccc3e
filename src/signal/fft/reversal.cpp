#include "reversal.h"

namespace zqr {
namespace {

// ---- In square tiles of four neighbours from each quarter of the array. Tile m and the tile at half of table[m] change
// places, both transposed, by the table of fill_reversal.

constexpr int reversed4[] = {0, 2, 1, 3};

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
    if (n == 8) {
        swap_bytes<bytes>(x + 1, x + 4);
        swap_bytes<bytes>(x + 3, x + 6);
        return;
    }
    for (int i = 0; i < n / 4; i += 4) {
        const int j = table[i / 4] / 2;
        if (j < i) continue;
        const Tile<bytes> a(x + i, n / 4);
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
        if (n <= longest_read_in_order) Tile<bytes>(x + i, n / 4).store(y + j, n / 4);
        else Tile<bytes>(x + j, n / 4).store(y + i, n / 4);
    }
}

namespace {

template <int bytes> void reverse_into_by_list(const void* from, void* to, int n, const int* list)
{
    memcpy(to, from, size_t(bytes) * n);
    reverse_by_list<bytes>(to, n, list);
}

} // namespace
} // namespace zqr

using namespace zqr;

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
