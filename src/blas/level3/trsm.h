// Triangular systems with many right-hand sides, and the ways to solve them.
#pragma once

#include "blas/gemm/pack.h"
#include "blas/level3/l3.h"

namespace zqr::blas {

// op(A) X = B with A on the left, or X op(A) = B. X replaces B, which has m rows and n columns.
template <class T> struct TriangularSystem {
    bool left, upper, unit;  // a unit diagonal is not read
    Op op;
    int m, n;
    const T* a;
    int lda;
    T* b;
    int ldb;

    int order() const { return left ? m : n; }
    int right_hand_sides() const { return left ? n : m; }

    // Whether the first unknowns are solved first.
    bool forward() const { return left == (upper == (op != Op::plain)); }

    // op(A)(i, k), and where it stands.
    ZQR_INLINE const T* place(int i, int k) const
    {
        const int row = op == Op::plain ? 1 : lda, column = op == Op::plain ? lda : 1;
        return a + i * row + k * column;
    }
    ZQR_INLINE T factor(int i, int k) const
    {
        const T t = *place(i, k);
        return op == Op::adjoint ? conj(t) : t;
    }

    // The system of `size` unknowns and `count` right-hand sides, from the given ones on.
    TriangularSystem part(int unknown, int size, int side, int count) const
    {
        TriangularSystem s = *this;
        s.m = left ? size : count, s.n = left ? count : size;
        s.a += unknown * (lda + 1);
        s.b += left ? unknown + side * ldb : side + unknown * ldb;
        return s;
    }

    // B(to) += alpha op(A)(to, from) B(from), or with A on the right B(to) += alpha B(from) op(A)(from, to): `steps`
    // unknowns for `size` others, on some of the right-hand sides.
    void add(T alpha, int from, int steps, int to, int size, int side, int count) const
    {
        const bool below = left == (op == Op::plain);
        const T* factors = a + (below ? to + from * lda : from + to * lda);
        const T* x = part(from, 0, side, 0).b;
        T* sum = part(to, 0, side, 0).b;
        const char letter = "NTC"[(int)op];
        if (left) gemm(letter, 'N', size, count, steps, alpha, factors, lda, x, ldb, T(1), sum, ldb);
        else gemm('N', letter, count, size, steps, alpha, x, ldb, factors, lda, T(1), sum, ldb);
    }

    // Takes solved unknowns out of the equations of the others.
    void subtract(Block solved, int side, int count) const
    {
        add(T(-1), solved.at, solved.size, solved.rest, solved.left, side, count);
    }

    // Cuts the unknowns into blocks and the right-hand sides into chunks, and calls solve(part) for each pair.
    template <class Solve> void by_blocks(int size, int chunk, Solve solve) const
    {
        // Preparing a walk takes as long as a small system.
        if (m > 0 && n > 0 && order() <= size && right_hand_sides() <= chunk) return solve(*this);
        blocks(order(), size, forward(), [&](Block x) {
            blocks(right_hand_sides(), chunk, true, [&](Block y) {
                solve(part(x.at, x.size, y.at, y.size));
                if (x.left) subtract(x, y.at, y.size);
            });
        });
    }
};

// Any system, most of the work by large products.
template <class T> void solve(const TriangularSystem<T>&);
// Few unknowns; the second is for A on the left.
template <class T> void solve_small(const TriangularSystem<T>&);
void solve_panel(const TriangularSystem<double>&);
// X alpha by plain loops, which divide by the diagonal even where its reciprocals overflow.
template <class T> void solve_unblocked(const TriangularSystem<T>&, T alpha);

} // namespace zqr::blas
