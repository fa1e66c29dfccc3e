// The letters that name a sparse kernel, what they say about the matrix, and how kernels get their names.
#pragma once

#include "common/zqr.h"
#include "zqr/spblas.h"

namespace zqr::spblas {

struct Letters {
    char base, layout, op, structure, triangle, diagonal;

    constexpr int first_index() const { return base - '0'; }
    constexpr bool by_rows() const { return layout == 'c'; }
    constexpr bool unit() const { return diagonal == 'u'; }
    constexpr bool transposes() const { return op == 't' || op == 'c'; }
    constexpr bool conjugates() const { return op == 's' || op == 'c'; }

    // What is left when kernels share code whatever the base
    constexpr Letters any_base() const { return {'_', layout, op, structure, triangle, diagonal}; }
};

// What a stored entry a in row i and column j does to y = op(A) x.
struct Uses {
    enum Use : char { none, plain, conjugated };
    Use row;        // y_i += a x_j
    Use column;     // y_j += a x_i; of the diagonal only if there is no use by the row
    bool subtract;  // y_j -= a x_i instead

    constexpr bool by_row() const { return row != none; }
    constexpr bool by_column() const { return column != none; }
    constexpr bool both() const { return by_row() && by_column(); }
};

constexpr Uses uses(Letters l)
{
    const auto value = l.conjugates() ? Uses::conjugated : Uses::plain;
    switch (l.structure) {
    case 's': return {value, value, false};
    case 'h':
        return l.transposes() ? Uses{Uses::conjugated, Uses::plain, false} : Uses{Uses::plain, Uses::conjugated, false};
    case 'a': return {value, value, true};
    case 'd': return {value, Uses::none, false};
    default: return l.transposes() ? Uses{Uses::none, value, false} : Uses{value, Uses::none, false};
    }
}

using Number_s = float;
using Number_d = double;
using Number_c = Cx<float>;
using Number_z = Cx<double>;

} // namespace zqr::spblas

// For the lists of zqr/spblas.h, within namespace zqr::spblas: exports form_task<T, letters> under the kernel's name.
#define ZQR_SPBLAS_EXPORT(type, form, task, base, layout, op, structure, triangle, diagonal)              \
    ZQR_SPBLAS_EXPORT_AS(ZQR_SPBLAS_NAME(type, form, task, base, layout, op, structure, triangle, diagonal), \
        form##_##task<Number_##type, Letters{#base[0], #layout[0], #op[0], #structure[0], #triangle[0], #diagonal[0]}>)
#define ZQR_SPBLAS_EXPORT_AS(name, ...) ZQR_EXPORT_AS(name, __VA_ARGS__)
