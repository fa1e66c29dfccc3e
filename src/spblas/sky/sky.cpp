// Skyline storage: a triangle line by line, each from its first element to the diagonal. A line is a row of a lower
// triangle or a column of an upper one; products and solves only see whether it is used as a row or as a column.
// Nothing is conjugated, and the thread layer does what is longer than one number.
#include "common/division.h"
#include "spblas/common/vectors.h"

namespace zqr::spblas {
namespace {

template <class T> struct Line {
    int first, length;  // the place of its first element, counted from 0, and their number
    const T* values;

    Line(const T* skyval, const int* skyptr, int j)
        : first(j + 1 - (skyptr[j + 1] - skyptr[j])), length(skyptr[j + 1] - skyptr[j]),
          values(skyval + skyptr[j] - skyptr[0]) {}

    // A line without elements lacks its diagonal too, which then is a zero.
    ZQR_INLINE T diagonal() const { return length ? values[length - 1] : T(0); }
};

enum Part { none, strict, whole };

template <class T> struct Parts {
    Part row;
    T row_factor;
    Part column;
    T column_factor;
};

// C += factor L B for the uses of each line of L
template <class T>
void add_product(const Parts<T>& use, int n, int columns, const T* skyval, const int* skyptr, const T* b, int ldb, T* c,
                 int ldc)
{
    for (int j = 0; j < n; j++) {
        const Line<T> line(skyval, skyptr, j);
        if (line.length == 1 && use.row == strict && use.column == strict) continue;
        for (int k = 0; k < columns; k++) {
            const T* x = b + k * ldb;
            T* y = c + k * ldc;
            if (use.row) y[j] += dot(line.length - (use.row == strict), x + line.first, line.values) * use.row_factor;
            if (use.column)
                axpy(line.length - (use.column == strict), use.column_factor * x[j], line.values, y + line.first);
        }
    }
}

// One flag says which triangle is stored, one whether it is transposed: lines are rows if they agree.
bool by_rows(const int* flag, const int* other) { return !*flag == !*other; }

template <class T>
void skymmgk(const int* form, const void*, const int* n, const int* columns, const int* other_form, const int* diagonal,
             const T* alpha, const T* skyval, const int* skyptr, const T* b, const int* ldb, T* c, const int* ldc)
{
    const Part part = *diagonal ? whole : strict;
    const Parts<T> rows = {part, *alpha, none, 0}, through_columns = {none, 0, part, *alpha};
    add_product(by_rows(form, other_form) ? rows : through_columns, *n, *columns, skyval, skyptr, b, *ldb, c, *ldc);
}

template <class T>
void skymmsk(const void*, const int* n, const int* columns, const int* diagonal, const T* alpha, const T* skyval,
             const int* skyptr, const T* b, const int* ldb, T* c, const int* ldc)
{
    add_product<T>({*diagonal ? whole : strict, *alpha, strict, *alpha}, *n, *columns, skyval, skyptr, b, *ldb, c,
                   *ldc);
}

template <class T>
void skymmkk(const int* form, const void*, const int* n, const int* columns, const int* other_form, const T* alpha,
             const T* skyval, const int* skyptr, const T* b, const int* ldb, T* c, const int* ldc)
{
    const T factor = by_rows(form, other_form) ? *alpha : -*alpha;
    add_product<T>({strict, factor, strict, -factor}, *n, *columns, skyval, skyptr, b, *ldb, c, *ldc);
}

template <class T>
void skysvk(const int* form, const void*, const int* other_form, const int* diagonal, const int* n, const T* skyval,
            const int* skyptr, T* x)
{
    const bool rows = by_rows(form, other_form);
    for (int i = 0; i < *n; i++) {
        const int j = rows ? i : *n - 1 - i;
        const Line<T> line(skyval, skyptr, j);
        if (rows) x[j] -= dot(line.length - 1, x + line.first, line.values);
        if (*diagonal) x[j] = fast_quotient(x[j], line.diagonal());
        if (!rows) axpy(line.length - 1, -x[j], line.values, x + line.first);
    }
}
} // namespace

#define NAMES(l, T)                                    \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##skymmgk, skymmgk<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##skymmsk, skymmsk<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##skymmkk, skymmkk<T>) \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##skysvk, skysvk<T>)
ZQR_SDCZ(NAMES)

} // namespace zqr::spblas
