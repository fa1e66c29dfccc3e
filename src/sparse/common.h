// The codes of handles, and arrays that they may come to own.
#pragma once

#include "common/zqr.h"
#include "services/core.h"
#include "zqr/sparse.h"
#include <cstdint>
#include <memory>

namespace zqr::sparse {

template <class T> constexpr int type_of = sizeof(Real<T>) == 8 ? SPARSE_DOUBLE : SPARSE_SINGLE;
template <> inline constexpr int type_of<Cx<float>> = SPARSE_SINGLE_COMPLEX;
template <> inline constexpr int type_of<Cx<double>> = SPARSE_DOUBLE_COMPLEX;

// f(0) for a zero of the type that a handle's values have
template <class F> auto with_type(int type, F f)
{
    switch (type) {
    case SPARSE_SINGLE: return f(float());
    case SPARSE_SINGLE_COMPLEX: return f(Cx<float>(0));
    case SPARSE_DOUBLE_COMPLEX: return f(Cx<double>(0));
    }
    return f(double());
}

constexpr bool is_operation(int op) { return op >= SPARSE_PLAIN && op <= SPARSE_CONJUGATE_TRANSPOSED; }
constexpr bool is_layout(int layout) { return layout == SPARSE_ROW_MAJOR || layout == SPARSE_COLUMN_MAJOR; }

// Which part of a matrix counts, and how
struct Descriptor { int kind, fill, diagonal; };

// Nothing is asked of general matrices, and no triangle of diagonal ones.
constexpr bool is_descriptor(int kind, int fill, int diagonal)
{
    if (kind == SPARSE_GENERAL) return true;
    const bool has_fill = kind != SPARSE_DIAGONAL && kind != SPARSE_BLOCK_DIAGONAL;
    return kind > SPARSE_GENERAL && kind <= SPARSE_BLOCK_DIAGONAL &&
           (diagonal == SPARSE_NON_UNIT || diagonal == SPARSE_UNIT) &&
           (!has_fill || (fill >= SPARSE_LOWER && fill <= SPARSE_FULL));
}

struct Free {
    void operator()(void* block) const { zqr_serv_free(block); }
};
template <class T> using Array = std::unique_ptr<T[], Free>;

// Room for a product of counts, each of which may be large; null if it is refused or passes 32 bits.
template <class T = char, class... Counts> Array<T> allocate(Counts... counts)
{
    uint64_t bytes = sizeof(T);
    const bool fits = ((counts >= 0 && !__builtin_mul_overflow(bytes, uint64_t(counts), &bytes)) && ...);
    return Array<T>(fits && bytes <= UINT32_MAX ? (T*)zqr_serv_malloc(bytes, 128) : nullptr);
}

} // namespace zqr::sparse
