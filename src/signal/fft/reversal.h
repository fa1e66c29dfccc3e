// Bit reversal: the number at i goes to the place whose binary digits are those of i backwards. Numbers are memory of
// 4, 8 or 16 bytes at any address; tables.cpp has the tables.
#pragma once

namespace zqr::signal {

// n is 8 or at least 16.
template <int bytes> void reverse_in_place(void* x, int n, const int* table);
template <int bytes> void reverse_into(const void* x, void* y, int n, const int* table);

// Of 2^order numbers in square tiles with 2^tile_order rows. The buffer holds two tiles; y may be x.
template <int bytes, int tile_order>
void reverse_tiles(const void* x, void* y, int order, const int* partner, void* buffer);

} // namespace zqr::signal
