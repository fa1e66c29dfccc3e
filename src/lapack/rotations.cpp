// Plane rotations of the rows of matrices and of vectors, and reflectors of order 2 and 3.
#include "blas/level1/level1.h"

namespace zqr::lapack {
using namespace blas;
namespace {

// ---- Sequences of rotations from the left

// Rotation k makes of rows (p, q): p' = c p + s q, q' = c q - s p. One of the two comes in a register from the rotation
// before, one leaves in it for the next; which ones tells the kind of sequence.
enum Row { p, q };

template <class T, bool forward, Row enters, Row leaves, int registers, bool whole>
ZQR_INLINE void rotate_columns(int m, const Real<T>* c, const Real<T>* s, T* a, int lda)
{
    const At<T, whole> columns = {0};
    const auto at = [=](int row, int r) { return a + row + r * Pack<T>::size * lda; };
    Pack<T> held[registers];
    for (int r = 0; r < registers; r++) held[r] = columns.load(at(enters == p ? 0 : m - 1, r), lda);
    for (int i = 0; i < m - 1; i++) {
        const int k = forward ? i : m - 2 - i;
        const auto ck = all(c[k]).v, sk = all(s[k]).v;
        for (int r = 0; r < registers; r++) {
            const auto old = held[r].v, other = columns.load(at(enters == p ? k + 1 : k, r), lda).v;
            const auto old_p = enters == p ? old : other, old_q = enters == p ? other : old;
            const Pack<T> new_p = {ck * old_p + sk * old_q}, new_q = {ck * old_q - sk * old_p};
            held[r] = leaves == p ? new_p : new_q;
            columns.store(at(leaves == p ? k + 1 : k, r), lda, leaves == p ? new_q : new_p);
        }
    }
    for (int r = 0; r < registers; r++) columns.store(at(leaves == p ? 0 : m - 1, r), lda, held[r]);
}

template <class T, bool forward, Row enters, Row leaves>
void rotate_rows(const int* rows, const int* columns, const Real<T>* c, const Real<T>* s, T* a, const int* lda)
{
    constexpr int size = Pack<T>::size;
    const int m = *rows, ld = *lda;
    if (m < 2) return;
    int n = *columns;
    for (; n >= 4 * size; n -= 4 * size, a += 4 * size * ld)
        rotate_columns<T, forward, enters, leaves, 4, true>(m, c, s, a, ld);
    for (; n >= size; n -= size, a += size * ld) rotate_columns<T, forward, enters, leaves, 1, true>(m, c, s, a, ld);
    for (; n > 0; n--, a += ld) rotate_columns<T, forward, enters, leaves, 1, false>(m, c, s, a, ld);
}

// ---- Vectors of rotations, one for each pair of elements

// As many real factors as `at` takes elements, each spread over the parts of its own.
template <class T, class At> ZQR_INLINE typename Pack<T>::Vector factors(At at, const Real<T>* c, int inc)
{
    if constexpr (!is_complex<T>) return at.load(c, inc).v;
    else {
        const Real<T> first = c[at.i * inc], last = c[(at.i + (at.whole ? Pack<T>::size - 1 : 0)) * inc];
        if constexpr (sizeof(T) == 16) return typename Pack<T>::Vector{first, last};
        else return typename Pack<T>::Vector{first, first, last, last};
    }
}

template <class T>
void rotate_pairs(const int* count, T* x, const int* incx, T* y, const int* incy, const Real<T>* c, const T* s,
                  const int* incc)
{
    const int n = *count, ix = *incx, iy = *incy, ic = *incc;
    const bool dense = ix == 1 && iy == 1 && ic == 1;
    x = start(x, n, ix);
    y = start(y, n, iy);
    c = start(c, n, ic);
    s = start(s, n, ic);
    // Singly otherwise: with an increment of 0 each rotation needs the result of the one before.
    sweep<T>(n, dense ? 0 : -1, [=](auto at) {
        const Pack<T> xi = at.load(x, ix), yi = at.load(y, iy), si = at.load(s, ic);
        const auto ci = factors<T>(at, c, ic);
        at.store(x, ix, Pack<T>{ci * xi.v} + si * yi);
        at.store(y, iy, Pack<T>{ci * yi.v} - conj(si) * xi);
    });
}

// ---- Reflectors I - tau u u^H with u = (1, conj(v)) or (1, conj(v), conj(w)), for blocks of two or three rows

template <class T>
void reflect_2(const int* n, T* x, const void*, T* y, const void*, const T* tau, const T* v)
{
    const By<T> by_tau = *tau, by_v = *v, by_conj = conj(*v);
    sweep<T>(*n, 0, [=](auto at) {
        const Pack<T> xi = at.load(x), yi = at.load(y), t = by_tau(by_v(yi) + xi);
        at.store(x, xi - t);
        at.store(y, yi - by_conj(t));
    });
}

template <class T>
void reflect_3(const int* n, T* x, const void*, T* y, const void*, T* z, const void*, const T* tau, const T* v,
               const T* w)
{
    const By<T> by_tau = *tau, by_v = *v, by_w = *w, by_conj_v = conj(*v), by_conj_w = conj(*w);
    sweep<T>(*n, 0, [=](auto at) {
        const Pack<T> xi = at.load(x), yi = at.load(y), zi = at.load(z), t = by_tau(by_v(yi) + xi + by_w(zi));
        at.store(x, xi - t);
        at.store(y, yi - by_conj_v(t));
        at.store(z, zi - by_conj_w(t));
    });
}

} // namespace

#define KERNEL(name, ...) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##name, __VA_ARGS__)
#define ROTATIONS(l, T)                               \
    KERNEL(l##lasr_lvf, rotate_rows<T, true, p, q>)   \
    KERNEL(l##lasr_lvb, rotate_rows<T, false, q, p>)  \
    KERNEL(l##lasr_ltf, rotate_rows<T, true, p, p>)   \
    KERNEL(l##lasr_ltb, rotate_rows<T, false, p, p>)  \
    KERNEL(l##lasr_lbf, rotate_rows<T, true, q, q>)   \
    KERNEL(l##lasr_lbb, rotate_rows<T, false, q, q>)  \
    KERNEL(l##lartv, rotate_pairs<T>)                 \
    KERNEL(l##rot2, reflect_2<T>)                     \
    KERNEL(l##rot3, reflect_3<T>)
ZQR_SDCZ(ROTATIONS)

} // namespace zqr::lapack
