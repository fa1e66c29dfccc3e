// Matrices stored by diagonals. Column j of the values holds diagonal j, each element in its own row of the matrix; its
// distance is column - row.
#pragma once

#include "spblas/common/letters.h"

namespace zqr::spblas {

template <class T> struct Diagonals {
    const T* values;
    int ld;
    const int* distances;
    int count = 0;

    const T* column(int j) const { return values + j * ld; }
};

} // namespace zqr::spblas
