// Batches in the compact layout, element by element. What belongs to no matrix is NaN.
#pragma once

#include "../level2/operands.h"

template <class T> struct Batch {
    using Number = Real<T>;
    static constexpr int parts = is_complex<T> ? 2 : 1;

    int rows, columns, lanes, count;
    bool by_rows;
    // Two more than a line needs, so that each line ends in NaNs that a stray write would change.
    // These initializers read the members above them, so the order of declaration matters.
    int ld = (by_rows ? columns : rows) + 2, lines = by_rows ? rows : columns;
    std::vector<Number> x = std::vector<Number>((count + lanes - 1) / lanes * lanes * ld * lines * parts, Number(NAN));

    // Matrices of a group are interleaved number by number, and complex ones store all real parts
    // of a slot before its imaginary parts. With 3 rows, 2 columns, 4 lanes and storage by
    // columns, ld is 5: element (1, 1) of matrix 6 has slot 6 in group 1, so a real one is at (10
    // + 6) * 4 + 2 = 66.
    size_t place(int matrix, int i, int j) const
    {
        const int slot = by_rows ? i * ld + j : i + j * ld;
        return size_t(matrix / lanes * ld * lines + slot) * parts * lanes + matrix % lanes;
    }
    T get(int matrix, int i, int j) const
    {
        const size_t at = place(matrix, i, j);
        if constexpr (is_complex<T>) return {x[at], x[at + lanes]};
        else return x[at];
    }
    void set(int matrix, int i, int j, T t)
    {
        const size_t at = place(matrix, i, j);
        if constexpr (is_complex<T>) x[at] = t.re, x[at + lanes] = t.im;
        else x[at] = t;
    }
    // All matrices, those that fill up the last group too
    int all() const { return (count + lanes - 1) / lanes * lanes; }
    template <class Value> Batch& fill(Value value)
    {
        for (int q = 0; q < all(); q++)
            for (int j = 0; j < columns; j++)
                for (int i = 0; i < rows; i++) set(q, i, j, value(q, i, j));
        return *this;
    }
    Batch& fill() { return fill([](int, int, int) { return number<T>(); }); }
    Number* data() { return x.data(); }
    // NaN equals NaN.
    friend bool operator==(const Batch& a, const Batch& b)
    {
        const auto same = [](Number s, Number t) { return s == t || (s != s && t != t); };
        return std::equal(a.x.begin(), a.x.end(), b.x.begin(), same);
    }
};

// Numbers in a vector of 16, 32 or 64 bytes: floats give 4, 8 and 16, doubles 2, 4 and 8.
template <class T> constexpr int lanes_of(int width)
{
    return width < 0 || width > 2 ? 1 : 16 / sizeof(Real<T>) << width;
}
template <class T> T op(const Batch<T>& a, const char* trans, int matrix, int i, int j)
{
    if (is(trans, 'N')) return a.get(matrix, i, j);
    const T t = a.get(matrix, j, i);
    return is(trans, 'C') ? conj(t) : t;
}
