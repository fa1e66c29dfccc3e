// Products with a matrix in compressed rows, as their callers pass them.
#pragma once

#include "spblas/csr/rows.h"

namespace zqr::spblas {

constexpr Rounding vector_rounding(Letters l)
{
    const bool mirrored = uses(l).both(), zero_based = l.base == '0', plain = l.op == 'n' && l.structure == 's' && !l.unit();
    const auto unit = [&](Rounding::Unit place) { return l.unit() ? place : Rounding::none; };
    if (l.structure == 'g') return {Rounding::sum, zero_based ? Order::blocks : Order::pairs, Rounding::none};
    if (l.structure == 'a') return {Rounding::sum, Order::eights, Rounding::none};
    if (l.structure == 'd') return {Rounding::entry, Order::running, Rounding::none};
    if (mirrored && zero_based && !plain) return {Rounding::sum, Order::eights, unit(Rounding::after)};
    if (l.transposes() && !mirrored) return {l.unit() ? Rounding::entry : Rounding::sum, Order::running, unit(Rounding::after)};
    return {Rounding::sum, Order::running, unit(Rounding::first)};
}

template <class T> Old<T> old(T beta) { return {beta == 0 ? Old<T>::cleared : Old<T>::scaled, all(beta)}; }

template <class T, Letters l>
void csr_mvout_par(const int* first, const int* last, const int*, const int* k, const T* alpha, const T* val, const int* indx,
                   const int* pntrb, const int* pntre, const T* x, T* y, const T* beta)
{
    constexpr Uses use = uses(l);
    constexpr Rounding rounding = vector_rounding(l);
    Old<T> y_before = old(*beta);
    if (use.column) {
        scale(*beta, y, 0, 1, *k);
        y_before.kind = Old<T>::kept;
    }
    if (*last < *first) return;
    // The sum of split products expects these vectors to begin at row `first`.
    const bool shifted = l.structure == 's' && l.op == 'n' && l.triangle == 'u' && !l.unit();
    const int origin = l.first_index() + (shifted ? *first - 1 : 0);
    using Vector = ByColumns<T, 1>;
    multiply_rows<use, rounding.alpha, rounding.order>(
        *first - 1, *last, l.first_index(), Csr<T>{val, indx, pntrb, pntre}, Part(l), rounding.unit, *alpha, y_before,
        Vector{const_cast<T*>(x) - origin, 0}, Vector{y - origin, 0});
}

} // namespace zqr::spblas
