#pragma once

#include "blas/gemm/pack.h"

namespace zqr::blas {

// Calls use(i, j, op(X)(i, j)) for a block of rows and columns. A transposed X is read by whole cache lines.
template <Op op, class T, class Use> ZQR_INLINE void each_element(int rows, int columns, const T* x, int ldx, Use use)
{
    if constexpr (op == Op::plain) {
        for (int j = 0; j < columns; j++)
            for (int i = 0; i < rows; i++) use(i, j, x[i + j * ldx]);
    } else {
        constexpr int near = 8;
        const auto read = [=](int i, int j) __attribute__((always_inline)) {
            const T t = x[j + i * ldx];
            if constexpr (op == Op::adjoint) return conj(t);
            else return t;
        };
        int j = 0;
        for (; j + near <= columns; j += near)
            for (int i = 0; i < rows; i++)
                for (int q = j; q < j + near; q++) use(i, q, read(i, q));
        for (; j < columns; j++)
            for (int i = 0; i < rows; i++) use(i, j, read(i, j));
    }
}

template <class T, class Use> ZQR_INLINE void each_element(Op op, int rows, int columns, const T* x, int ldx, Use use)
{
    if (op == Op::plain) each_element<Op::plain>(rows, columns, x, ldx, use);
    else if (op == Op::transposed) each_element<Op::transposed>(rows, columns, x, ldx, use);
    else if constexpr (is_complex<T>) each_element<Op::adjoint>(rows, columns, x, ldx, use);
}

// Where the block of op(X) at row i and column j starts.
template <class T> ZQR_INLINE const T* block_at(Op op, const T* x, int ldx, int i, int j)
{
    return op == Op::plain ? x + i + j * ldx : x + j + i * ldx;
}

// C += alpha op(A) op(B) for one block of steps, without packing, but summed like whole tiles of the second kernels for
// real numbers. There are at most four steps, or at most four columns and alpha is 1 or -1.
template <class T>
void multiply_in_place(Op opa, Op opb, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb, T* c,
                       int ldc);

} // namespace zqr::blas
