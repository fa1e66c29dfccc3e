#pragma once

// The start of a block that holds a packed operand; other libraries read it.
struct PackedMatrix {
    int data;  // elements from here to the matrix
    int m, n, k, padded_m, padded_n, padded_k;
};
static_assert(sizeof(PackedMatrix) == 28);
