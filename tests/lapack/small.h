// Small matrices with NaN in the gaps between their columns and around them.
#pragma once

#include "../blas/level2/operands.h"
#include "common/division.h"

template <class T> bool same_bits(const T& a, const T& b) { return !memcmp(&a, &b, sizeof a); }

// An m by n matrix whose columns lie `gap` rows apart. Its address is a multiple of 4 only, all that callers owe.
template <class T> struct Small {
    int m, n, lda;
    Array<T> all;

    Small(int m, int n, int gap = 2) : m(m), n(n), lda(m + gap), all(lda * n, 4) {}
    Small(const Small& other) : Small(other.m, other.n, other.lda - other.m)
    {
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) (*this)(i, j) = const_cast<Small&>(other)(i, j);
    }
    T* data() { return all.data(); }
    T& operator()(int i, int j) { return data()[i + j * lda]; }

    // Random numbers, with larger ones where elimination in this order of rows finds its pivots.
    Small& fill(bool pivots_on_diagonal = false)
    {
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) (*this)(i, j) = number<T>();
        for (int j = 0; j < m && j < n; j++) {
            const int i = pivots_on_diagonal ? j : (j * 3 + 1) % (m % 3 ? m : m + 1);
            (*this)(i < m ? i : 0, j) += T(3);
        }
        return *this;
    }
    // Gaps and surroundings hold what they held.
    bool gaps_kept()
    {
        for (int j = 0; j < n; j++)
            for (int i = m; i < lda; i++)
                if (!std::isnan(wide((*this)(i, j)).re)) return false;
        return all.surroundings_kept();
    }
    void expect_bits(Small& other)
    {
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) EXPECT_TRUE(same_bits((*this)(i, j), other(i, j))) << i << ' ' << j;
        EXPECT_TRUE(gaps_kept());
    }
};

#define EACH_PRECISION(Suite)                                                    \
    template <class T> struct Suite : testing::Test {};                          \
    using Suite##Types = testing::Types<float, double, Cx<float>, Cx<double>>;   \
    TYPED_TEST_SUITE(Suite, Suite##Types);
