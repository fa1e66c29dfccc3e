// Matrices of which one triangle is stored.
#pragma once

#include "layout.h"
#include "member.h"

namespace zqr::xblas {

// Whether the upper triangle lies by columns, be it stored itself or as rows of the lower one. Unknown codes stand for
// the other case.
inline bool upper_by_columns(Order order, int uplo)
{
    return order == by_columns ? uplo == blas_upper : order == by_rows && uplo == blas_lower;
}

inline bool accepts(const Member& member, Order order, int uplo)
{
    if (order != by_rows && order != by_columns) return member.reject(1, order), false;
    if (uplo != blas_upper && uplo != blas_lower) return member.reject(2, uplo), false;
    return true;
}

inline Layout symmetric(Lines line, bool upper_by_columns)
{
    return {line, {upper_by_columns, false}, {!upper_by_columns, false}};
}

inline bool knows_triangle(Order order, int uplo, int trans, int diag)
{
    return (order == by_rows || order == by_columns) && (uplo == blas_upper || uplo == blas_lower)
        && trans >= blas_no_trans && trans <= blas_conj_trans && (diag == blas_non_unit_diag || diag == blas_unit_diag);
}

// op(T) of a triangle T is upper if T is and is not transposed, or neither.
inline bool is_upper(int uplo, bool transposed) { return (uplo == blas_upper) != transposed; }
inline Layout triangular(Lines line, Order order, int uplo, bool transposed, bool conjugated)
{
    Layout t = general(line, (order == by_columns) != transposed, conjugated);
    (is_upper(uplo, transposed) ? t.before : t.after) = 0;
    return t;
}

} // namespace zqr::xblas
