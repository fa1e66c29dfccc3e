// Where the elements of a matrix lie. Every storage form is a sequence of lines, columns or rows: element (i, j) is
// element i of line j, or element j of line i.
#pragma once

namespace zqr::xblas {

struct Lines {
    int start, step, triangle;
    // Element k of line m lies at (*this)(m) + k. Unsigned, since without a triangle its term may be any number.
    int operator()(unsigned m) const { return start + step * m + triangle * (m * (m + 1) / 2); }
};
inline Lines full(int ld) { return {0, ld, 0}; }
// Each line holds the band alone, with its diagonal element at the given place.
inline Lines band(int ld, int diagonal) { return {diagonal, ld - 1, 0}; }
// One triangle without gaps, in lines that get longer or shorter.
inline Lines packed(int n, bool longer) { return longer ? Lines{0, 0, 1} : Lines{0, n, -1}; }

enum class Diagonal {
    stored,
    real,          // its imaginary parts are not read
    real_rounded,  // and its products are rounded to double
    one,           // not read: multiplies as 1
    unit           // not read: adds the element of x itself
};

// The matrix that is applied, op(A) and not A.
struct Layout {
    struct Side {
        bool by_columns, conjugated;
        bool operator==(const Side&) const = default;
    };
    static constexpr int all = 1 << 30;

    Lines line;
    Side above, below;              // the elements with i <= j, and the others
    int before = all, after = all;  // row i meets the columns i - before to i + after
    Diagonal diagonal = Diagonal::stored;
    bool backward = false;          // terms are taken from the last column to the first

    bool is_full() const
    {
        return above == below && !line.triangle && before == all && after == all && diagonal == Diagonal::stored &&
               !backward;
    }
};

inline Layout general(Lines line, bool by_columns, bool conjugated)
{
    return {line, {by_columns, conjugated}, {by_columns, conjugated}};
}

} // namespace zqr::xblas
