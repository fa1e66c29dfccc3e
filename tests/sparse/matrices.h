// Sparse matrices of small whole numbers, so that sums are exact, and their dense counterparts.
#pragma once

#include "common/zqr.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

namespace zqr {

// Values lie row by row, so (i, j) is at i * columns + j, and nothing checks the range. They start
// as zeros, which lets the sums below begin with +=.
template <class T> struct Dense {
    int rows, columns;
    std::vector<T> values;

    Dense(int m, int n) : rows(m), columns(n), values(m * n) {}
    T& operator()(int i, int j) { return values[i * columns + j]; }
    const T& operator()(int i, int j) const { return values[i * columns + j]; }
    bool operator==(const Dense& other) const
    {
        return rows == other.rows && columns == other.columns && values == other.values;
    }
};

// Each part is from 1 to 4 and so never 0: an entry that is drawn stays distinct from one that is
// absent.
template <class T> T whole_number()
{
    if constexpr (is_complex<T>) {
        const auto re = whole_number<Real<T>>();
        return {re, whole_number<Real<T>>()};
    } else return T(rand() % 4 + 1);
}

// `share` percent of the entries are not zero.
template <class T> Dense<T> random_matrix(int m, int n, int share)
{
    Dense<T> a(m, n);
    // A share of 0 leaves all entries zero, and one of 100 fills them all.
    for (T& value : a.values)
        if (rand() % 100 < share) value = whole_number<T>();
    return a;
}

template <class T> Dense<T> operator*(const Dense<T>& a, const Dense<T>& b)
{
    // a.columns has to equal b.rows, which is not checked.
    Dense<T> c(a.rows, b.columns);
    for (int i = 0; i < a.rows; i++)
        for (int k = 0; k < a.columns; k++)
            for (int j = 0; j < b.columns; j++) c(i, j) += a(i, k) * b(k, j);
    return c;
}

template <class T> Dense<T> transposed(const Dense<T>& a, bool conjugated = false)
{
    Dense<T> t(a.columns, a.rows);
    for (int i = 0; i < a.rows; i++)
        for (int j = 0; j < a.columns; j++) t(j, i) = conjugated ? conj(a(i, j)) : a(i, j);
    return t;
}

// CSR arrays. Their memory ends where they do, so that the address sanitizer sees each step beyond.
template <class T> struct Csr {
    int rows, columns, base;
    // Row i takes the positions from start[i] - base up to, but not including, start[i + 1] -
    // base. With room for a result, start holds -7 until it is filled, so entries() and dense()
    // have no meaning before that.
    std::vector<int> start, index;
    std::vector<T> values;

    // Room for a result
    Csr(int m, int n, int base, int entries)
        : rows(m), columns(n), base(base), start(m + 1, -7), index(entries), values(entries)
    {
    }

    // With base 1, a single row 0 5 0 7 gives index 2 4, values 5 7 and start 1 3.
    Csr(const Dense<T>& a, int base, bool in_order = true) : rows(a.rows), columns(a.columns), base(base), start{base}
    {
        for (int i = 0; i < rows; i++) {
            const int first = index.size();
            for (int j = 0; j < columns; j++) {
                if (a(i, j) == 0) continue;
                index.push_back(j + base), values.push_back(a(i, j));
                // Out of order, each new entry trades places with a random one of its row,
                // possibly itself. In order, it is swapped with itself.
                const int other = in_order ? index.size() - 1 : first + rand() % (index.size() - first);
                std::swap(index.back(), index[other]), std::swap(values.back(), values[other]);
            }
            start.push_back(index.size() + base);
        }
        index.shrink_to_fit(), values.shrink_to_fit();
    }

    int entries() const { return start[rows] - base; }
    Dense<T> dense() const
    {
        Dense<T> a(rows, columns);
        // Entries that are stored twice add up.
        for (int i = 0; i < rows; i++)
            for (int p = start[i] - base; p < start[i + 1] - base; p++) a(i, index[p] - base) += values[p];
        return a;
    }
    // Equal neighbours count as out of order, so this also rules out repeated columns.
    bool ascends() const
    {
        for (int i = 0; i < rows; i++)
            for (int p = start[i] - base + 1; p < start[i + 1] - base; p++)
                if (index[p - 1] >= index[p]) return false;
        return true;
    }
};

} // namespace zqr
