// Steps of the preparation that have names of their own.
#include "common/zqr.h"
#include "pde/setup.h"
#include <cstdint>

namespace zqr::pde {
namespace {

template <class T> T sine_at(const T* x) { return sine(*x); }

// The position counts from 1 and must lie within the text. Upper and lower case count as
// different.
int same_letter(const char* text, const char* letter, const int* position) { return text[*position - 1] == *letter; }

// ---- Eigenvalues

template <class T, Angles angles>
void spectrum(const int* n, const T* h, const T* unit, const T* q, T* lambda, const T* c, int* stat)
{
    *stat = *h == 0 || (*n == 0 && angles != STAGGERED) ? ZERO_STEP : DONE;
    // On failure lambda stays untouched. With a unit of 0.5, h of 0.25, c of 1 and q of 4, the
    // factor is 4 and the shift is 2 + 4 * 0.25 = 3.
    if (!*stat) eigenvalues(angles, *n, lambda, 2 * *unit / *h, 2 * *c + *q * (*unit * *unit));
}

// Both sets of eigenvalues are made relative to the step along z, the axis of the systems. That
// step is only multiplied by, so it is not checked.
template <class T, Angles x_angles, Angles y_angles>
void spectra(const int* nx, const int* ny, const T* hx, const T* hy, const T* hz, const T* q, T* x_lambda, T* y_lambda,
             const void*, int* stat)
{
    *stat = !*nx || !*ny || *hx == 0 || *hy == 0 ? ZERO_STEP : DONE;
    if (*stat) return;
    // The term with q goes into the eigenvalues of x alone, since a system takes the sum of one
    // from each set and would otherwise count it twice. With hz of 0.5 and q of 4 the shifts are 2
    // and 1, together 3.
    eigenvalues(x_angles, *nx, x_lambda, 2 * *hz / *hx, 1 + *q * (*hz * *hz));
    eigenvalues(y_angles, *ny, y_lambda, 2 * *hz / *hy, 1);
}

// There is no common step to scale by on the uneven axis, so the eigenvalues keep their true size
// and q is left out; solve_uneven_box adds it when it looks for a degenerate problem.
template <Angles angles> void uneven_spectrum(const int* n, const float* h, float* lambda, const int* first, int* stat)
{
    *stat = *n ? DONE : ZERO_STEP;
    if (*n) eigenvalues(angles, *n, lambda, 2 / double(*h), 0, *first);
}
// Takes no first index from the caller, but passes 0 on.
void uneven_periodic_spectrum(const int* n, const float* h, float* lambda, int* stat)
{
    const int first = 0;
    uneven_spectrum<WHOLE>(n, h, lambda, &first, stat);
}

template <class T, Angles angles> void sphere_spectrum(const int* n, const T* h, const T* c, T* lambda, int* stat)
{
    *stat = !*n || *h == 0 ? ZERO_STEP : DONE;
    if (!*stat) eigenvalues(angles, *n, lambda, 2 * *c / *h, 0);
}

// ---- Right-hand sides

template <class T> void scale_plane(const int* nx, const int* ny, const T* h, T* f, int* stat)
{
    scale(f, int64_t(*nx + 1) * (*ny + 1), *h * *h);
    *stat = DONE;
}
template <class T> void scale_box(const int* nx, const int* ny, const int* nz, const T* h, T* f, int* stat)
{
    // Widened before multiplying: 2000 nodes along each axis make 8000000000, too many for an int.
    scale(f, int64_t(*nx + 1) * (*ny + 1) * (*nz + 1), *h * *h);
    *stat = DONE;
}

} // namespace

// Fills n + 1 values, both ends included, so n must not be 0. Angles are computed from j and not
// by repeated adding, which would gather rounding errors.
template <class T> void find_sines(const int* n, const T* from, const T* to, T* sines)
{
    const double step = (double(*to) - *from) / *n;
    for (int j = 0; j <= *n; j++) sines[j] = std::sin(*from + j * step);
}

// Changes q in place as well as f, so a second call would scale both again. With a zero hp neither
// is touched.
template <class T>
void scale_sphere(const int* np, const int* nt, const T* hp, const T* ht, T* q, const T* sines, T* f, int* stat)
{
    *stat = *hp == 0 ? ZERO_STEP : DONE;
    if (*stat) return;
    const T unit = *ht * *ht;
    *q *= unit;
    // Row j has np + 1 numbers and takes the sine of its own angle, so the sines must have been
    // found for the same nt.
    for (int j = 0; j <= *nt; j++) scale(f + int64_t(j) * (*np + 1), *np + 1, sines[j] * unit);
}

// In the names of the box spectra, mixed_1 staggers y, mixed_2 staggers x, and mixed_3 both.
#define EXPORTS(s, T)                                                                                  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_pl_##s##sin, sine_at<T>)                                               \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_2d, spectrum<T, HALF>)                                    \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_2d_mixed, spectrum<T, STAGGERED>)                         \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_2d_pp, spectrum<T, WHOLE>)                                \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_3d, spectra<T, HALF, HALF>)                               \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_3d_mixed_1, spectra<T, HALF, STAGGERED>)                  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_3d_mixed_2, spectra<T, STAGGERED, HALF>)                  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_spectr_3d_mixed_3, spectra<T, STAGGERED, STAGGERED>)             \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_right_hand_side_2d, scale_plane<T>)                              \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_right_hand_side_3d, scale_box<T>)                                \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sphere_s, find_sines<T>)                                         \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sph_spectr_2d, sphere_spectrum<T, WHOLE>)                        \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sph_spectr_dddd_2d, sphere_spectrum<T, HALF>)                    \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sph_right_2d, scale_sphere<T>)
ZQR_SD(EXPORTS)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_spectr_nonuniform_2d, uneven_spectrum<HALF>)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_spectr_nonuniform_2d_mixed, uneven_spectrum<STAGGERED>)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_spectr_nonuniform_2d_pp, uneven_periodic_spectrum)
ZQR_EXPORT_AS(zqr_pdepl_r7v_chr_cpm, same_letter)

} // namespace zqr::pde
