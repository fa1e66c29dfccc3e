// Exported copies between strided lines and rows, and strided copies and scalings.
#include "dft/backends/moves.h"

namespace zqr::dft {
namespace {

// ---- Real and imaginary parts in two arrays

template <class T>
void gather_split(int n, int m, T* re, T* im, int pitch, const T* from_re, const T* from_im, int stride, int dist)
{
    // Both parts share one geometry, so each array is gathered on its own with the same pitch,
    // stride and dist, all counted in T. T is real, so neighbouring lines (dist 1, m above 1,
    // positive stride and n) take the transposing path of gather_lines.
    gather_lines(n, m, re, pitch, from_re, stride, dist);
    gather_lines(n, m, im, pitch, from_im, stride, dist);
}
template <class T>
void scatter_split(int n, int m, const T* re, const T* im, int pitch, T* to_re, T* to_im, int stride, int dist)
{
    scatter_lines(n, m, re, pitch, to_re, stride, dist);
    scatter_lines(n, m, im, pitch, to_im, stride, dist);
}

// ---- The first elements of n rows as contiguous columns, and back

template <class Element, class Unit, int columns>
void row_copy(const Unit* data, const int* stride, const int* n, Element* block)
{
    // Each column is a line of *n elements: its rows lie *stride Units apart, and the next column
    // lies one Element further, which is two Units when complex numbers are read from reals. With
    // those types, *n = 3 and *stride = 10, row 2 of column 1 is read from data[22] and goes to
    // block[5].
    gather_lines(*n, columns, block, *n, data, *stride, sizeof(Element) / sizeof(Unit));
}
template <class Element, class Unit, int columns>
void row_copy_back(Unit* data, const int* stride, const int* n, const Element* block)
{
    scatter_lines(*n, columns, block, *n, data, *stride, sizeof(Element) / sizeof(Unit));
}
template <class T, int columns> void row_split(const T* data, const int* stride, const int* n, int pitch, T* block)
{
    // Unlike in row_copy, the caller sets the distance between columns in the block. A pitch below
    // *n would let a column overwrite the end of the one before it.
    gather_lines(*n, columns, block, pitch, data, *stride, 1);
}
template <class T, int columns> void row_split_back(T* data, const int* stride, const int* n, int pitch, const T* block)
{
    scatter_lines(*n, columns, block, pitch, data, *stride, 1);
}

// ---- Vectors. Increments count from the pointer, also negative ones.

template <class T> void copy(const int* n, const T* x, const int* incx, T* y, const int* incy)
{
    // The vector is passed as *n lines of one element, because rows are contiguous and only pitch
    // and dist can carry the two increments: element v goes from x[v * incx] to y[v * incy]. A
    // zero increment on either side copies nothing, and neither does a count of zero or less.
    if (*incx && *incy) gather_lines<T>(1, *n, y, *incy, x, 0, *incx);
}

template <class T> void scale_vector(const int* n, const Real<T>* alpha, T* x, const int* incx)
{
    // Increments count elements while signal::scale counts reals: one per element for a real T,
    // two for a complex one. The factor is real in both cases.
    constexpr int reals = sizeof(T) / sizeof(Real<T>);
    const Real<T> factor = *alpha;
    const int count = *n, inc = *incx;
    // Contiguous elements form a single run of reals, so one call covers them: 5 complex numbers
    // are a run of 10.
    if (inc == 1) return signal::scale((Real<T>*)x, reals * count, factor);
    for (int i = 0; i < count; i++) signal::scale((Real<T>*)(x + i * inc), reals, factor);
}

template <class T> void scale_split(int n, T factor, T* re, T* im)
{
    signal::scale(re, n, factor);
    signal::scale(im, n, factor);
}

} // namespace

// The last part is variadic because template arguments contain commas, which the preprocessor
// takes for separators between macro arguments.
#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_##name, __VA_ARGS__)
#define MOVES(kind, ...)                                                     \
    EXPORT(gather_##kind, gather_lines<__VA_ARGS__>)                         \
    EXPORT(scatter_##kind, scatter_lines<__VA_ARGS__>)
// With a single type, stride and dist count whole elements. In s_c and d_z the elements are
// complex but stride and dist count reals, while the pitch of the rows still counts complex
// numbers.
MOVES(s_s, float) MOVES(d_d, double) MOVES(c_c, Cx<float>) MOVES(z_z, Cx<double>)
MOVES(s_c, Cx<float>, float) MOVES(d_z, Cx<double>, double)
EXPORT(gather_ss_ss, gather_split<float>) EXPORT(scatter_ss_ss, scatter_split<float>)
EXPORT(gather_dd_dd, gather_split<double>) EXPORT(scatter_dd_dd, scatter_split<double>)

#define ROWS(kind, n, ...)                                                   \
    EXPORT(dft_row_##kind##copy_##n, row_copy<__VA_ARGS__, n>)               \
    EXPORT(dft_row_##kind##copy_back_##n, row_copy_back<__VA_ARGS__, n>)
#define SPLIT(kind, n, T)                                                    \
    EXPORT(dft_row_##kind##copy_##n, row_split<T, n>)                        \
    EXPORT(dft_row_##kind##copy_back_##n, row_split_back<T, n>)
#define TO_8(X, kind, ...)                                                                                   \
    X(kind, 2, __VA_ARGS__) X(kind, 3, __VA_ARGS__) X(kind, 4, __VA_ARGS__) X(kind, 5, __VA_ARGS__)          \
    X(kind, 6, __VA_ARGS__) X(kind, 7, __VA_ARGS__) X(kind, 8, __VA_ARGS__)
#define TO_16(X, kind, ...)                                                                            \
    TO_8(X, kind, __VA_ARGS__)                                                                         \
    X(kind, 9, __VA_ARGS__) X(kind, 10, __VA_ARGS__) X(kind, 11, __VA_ARGS__) X(kind, 12, __VA_ARGS__) \
        X(kind, 13, __VA_ARGS__) X(kind, 14, __VA_ARGS__) X(kind, 15, __VA_ARGS__) X(kind, 16, __VA_ARGS__)
#define POWERS(kind, T) ROWS(kind, 2, T, T) ROWS(kind, 4, T, T) ROWS(kind, 8, T, T)
POWERS(c, Cx<float>) ROWS(c, 16, Cx<float>, Cx<float>) POWERS(z, Cx<double>)
ROWS(s, 1, Cx<float>, float) TO_16(ROWS, s, Cx<float>, float)
ROWS(d, 1, Cx<double>, double) TO_8(ROWS, d, Cx<double>, double)
TO_16(SPLIT, ss, float) TO_8(SPLIT, dd, double)

EXPORT(dft_scopy, copy<float>) EXPORT(dft_dcopy, copy<double>)
EXPORT(dft_ccopy, copy<Cx<float>>) EXPORT(dft_zcopy, copy<Cx<double>>)
EXPORT(dft_sscal, scale_vector<float>) EXPORT(dft_dscal, scale_vector<double>)
EXPORT(dft_csscal, scale_vector<Cx<float>>) EXPORT(dft_zdscal, scale_vector<Cx<double>>)
EXPORT(scal_ss, scale_split<float>) EXPORT(scal_dd, scale_split<double>)

} // namespace zqr::dft
