#include "dft/dfti/node.h"
#include "services/core.h"
#include <algorithm>

namespace zqr::dft {
namespace {

Dimension* new_triples(int count) { return (Dimension*)zqr_serv_malloc(count * sizeof(Dimension), 16); }

// The array only grows: no capacity is kept, so a tensor that shrank may get a new one.
bool make_room(Iotensor* t, int rank)
{
    if (rank > t->rank) {
        Dimension* triples = new_triples(rank);
        if (!triples) return false;
        zqr_serv_free(t->triples);
        t->triples = triples;
    }
    t->rank = rank;
    return true;
}

void remove(Iotensor* t, int i)
{
    zqr_serv_memmove_s(&(*t)[i], (t->rank - i) * sizeof(Dimension), &(*t)[i + 1],
                       (t->rank - i - 1) * sizeof(Dimension));
    t->rank--;
}

} // namespace

// Also after a failure the rank is the new one.
ZQR_EXPORT int zqr_dft_r7v_Iotensor_create(Iotensor* t, int rank)
{
    *t = {rank, new_triples(rank)};
    return t->triples ? DFTI_NO_ERROR : DFTI_MEMORY_ERROR;
}

ZQR_EXPORT void zqr_dft_r7v_Iotensor_destroy(Iotensor* t)
{
    zqr_serv_free(t->triples);
    t->triples = nullptr;
}

// `strides`: 0 as they are, 1 both from the input, 2 both from the output, 3 exchanged.
ZQR_EXPORT int zqr_dft_r7v_Iotensor_copy(Iotensor* to, const Iotensor* from, int strides)
{
    if (!make_room(to, from->rank)) return DFTI_MEMORY_ERROR;
    for (int i = 0; i < from->rank; i++) {
        const auto [length, in, out] = (*from)[i];
        (*to)[i] = {length, strides & 2 ? out : in, strides & 1 ? in : out};
    }
    return DFTI_NO_ERROR;
}

ZQR_EXPORT int zqr_dft_r7v_Iotensor_is_inplace(const Iotensor* t)
{
    return std::all_of(t->begin(), t->begin() + std::max(t->rank, 0),
                       [](Dimension d) { return d.in_stride == d.out_stride; });
}

ZQR_EXPORT void zqr_dft_r7v_Iotensor_sort(Iotensor* t)
{
    for (int i = 0; i < t->rank; i++) {
        for (int j = i + 1; j < t->rank; j++) {
            if ((*t)[i].in_stride > (*t)[j].in_stride) std::swap((*t)[i], (*t)[j]);
        }
    }
}

// Drops dimensions of length 1, but keeps the first if there is no other.
ZQR_EXPORT int zqr_dft_r7v_Iotensor_remove1(Iotensor* t)
{
    for (int i = t->rank - 1; i >= 0 && t->rank > 1; i--) {
        if ((*t)[i].length == 1) remove(t, i);
    }
    return t->rank;
}

// Merges dimensions that follow each other densely on both sides.
ZQR_EXPORT void zqr_dft_r7v_Iotensor_compress(Iotensor* t)
{
    for (int i = t->rank - 1; i > 0; i--) {
        Dimension& inner = (*t)[i - 1];
        const Dimension outer = (*t)[i];
        const int64_t n = inner.length;
        int merged;
        if (n * inner.in_stride != outer.in_stride || n * inner.out_stride != outer.out_stride ||
            __builtin_mul_overflow(inner.length, outer.length, &merged)) continue;
        inner.length = merged;
        remove(t, i);
        i = t->rank;
    }
}

ZQR_EXPORT int zqr_dft_r7v_Iotensor_join(Iotensor* to, const Iotensor* a, const Iotensor* b)
{
    if (!make_room(to, a->rank + b->rank)) return DFTI_MEMORY_ERROR;
    std::copy(b->begin(), b->end(), std::copy(a->begin(), a->end(), to->begin()));
    return DFTI_NO_ERROR;
}

ZQR_EXPORT void zqr_dft_r7v_Iotensor_print(const Iotensor* t, FILE* stream)
{
    if (!t) return;
    const char* separator = "";
    for (const auto [length, in, out] : *t) {
        zqr_serv_fprintf_s(stream, "%s%li:%ti:%ti", separator, (long)length, (ptrdiff_t)in, (ptrdiff_t)out);
        separator = "x";
    }
    fflush(stream);
}

} // namespace zqr::dft
