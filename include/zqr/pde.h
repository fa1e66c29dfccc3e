/* Fast solvers for -u'' + q u = f on uniform meshes, in the plane, in boxes and on the sphere, and the sine and cosine
   transforms that they are made of. Every argument is passed by address. All that belongs to a problem stands in arrays
   of yours: 125 integers `ipar`, which you clear before the first init, and the reals `par`, which commit lays out.

   The last argument receives a status: 0 done, 1 done with a warning, below 0 failed. Failures and warnings are also
   reported on standard output. After init you may set ipar[1] for failures and ipar[2] for warnings: 0 silences them,
   a negative number sends them to a log file. Reports call `sides` BCtype, and `par` ?par, dpar or spar. What those of
   the solvers call ipar[3] or higher stands two words further on. */
#pragma once
#include <zqr/dfti.h>
#ifdef __cplusplus
extern "C" {
#endif

/* ---- Planes and boxes

   The mesh has n + 1 nodes along an axis of n intervals; f holds a value for each, x first. `sides` has two letters for
   each axis, lower end first: D if the value of u is given there, N for its derivative outwards, P if it is periodic.

       zqr_pdepl_r7v_d_init_helmholtz_2d(&ax, &bx, &ay, &by, &nx, &ny, "DDDD", &q, ipar, par, &stat);
       zqr_pdepl_r7v_d_commit_helmholtz_2d(f, on_ax, on_bx, on_ay, on_by, &x, ipar, par, &stat);
       zqr_pdepl_r7v_d_helmholtz_2d(f, on_ax, on_bx, on_ay, on_by, &x, ipar, par, &stat);
       zqr_pdepl_r7v_free_helmholtz_2d(&x, ipar, &stat);

   on_ax and the others hold what is known of their sides, laid out like f without that axis: on_ax has ny + 1 numbers,
   in a box (ny + 1)(nz + 1), y first. Those of P sides are not looked at. At the ends of an N side a derivative counts
   as the mean with its neighbour, in boxes only at the ends along z. The seam of a periodic axis is such an end too.

   f is the right-hand side, then the solution. Commit changes it too, so fill it before each one. With another f, or
   other values on the sides, set ipar[0] = 9, fill f, commit and solve. For other lengths, numbers of intervals,
   letters or q free the problem and begin with init. An axis wants 2 intervals or more, a periodic one 4.
   With N or P on all sides and q = 0 there are many solutions: you get the one whose mean over all nodes is 0, and the
   status 1. A tiny q is no way around that: the mean is then the rounding of f, divided by q.
   par: 5 nx / 2 + ny + 15 reals in the plane, 5 (nx + ny) / 2 + 15 in a box.

   With uneven steps along x, which commit takes last, y and z are transformed: their handles come as z, y, and par has
   5 (ny + nz) / 2 + nx + 15 reals. Free it as a box.
   Boxes in single precision may leave out the nodes of D sides and the last ones of periodic axes: set ipar[4] = 1
   before init. Two D sides then want 3 intervals between them. */
#define ZQR_PDE_BOXES(s, T, HANDLE)                                                                               \
    void zqr_pdepl_r7v_##s##_init_helmholtz_2d(const T* ax, const T* bx, const T* ay, const T* by, const int* nx, \
        const int* ny, const char* sides, const T* q, int* ipar, T* par, int* stat);                              \
    void zqr_pdepl_r7v_##s##_commit_helmholtz_2d(T* f, const T* on_ax, const T* on_bx, const T* on_ay,            \
        const T* on_by, HANDLE* x, int* ipar, T* par, int* stat);                                                 \
    void zqr_pdepl_r7v_##s##_helmholtz_2d(T* f, const T* on_ax, const T* on_bx, const T* on_ay, const T* on_by,   \
        HANDLE* x, int* ipar, T* par, int* stat);                                                                 \
    void zqr_pdepl_r7v_##s##_init_helmholtz_3d(const T* ax, const T* bx, const T* ay, const T* by, const T* az,   \
        const T* bz, const int* nx, const int* ny, const int* nz, const char* sides, const T* q, int* ipar,       \
        T* par, int* stat);                                                                                       \
    void zqr_pdepl_r7v_##s##_commit_helmholtz_3d(T* f, const T* on_ax, const T* on_bx, const T* on_ay,            \
        const T* on_by, const T* on_az, const T* on_bz, HANDLE* x, HANDLE* y, int* ipar, T* par, int* stat);      \
    void zqr_pdepl_r7v_##s##_helmholtz_3d(T* f, const T* on_ax, const T* on_bx, const T* on_ay, const T* on_by,   \
        const T* on_az, const T* on_bz, HANDLE* x, HANDLE* y, int* ipar, T* par, int* stat);
ZQR_PDE_BOXES(s, float, DFTI_DESCRIPTOR_HANDLE)
ZQR_PDE_BOXES(d, double, DFTI_DESCRIPTOR_HANDLE)
#undef ZQR_PDE_BOXES
void zqr_pdepl_r7v_free_helmholtz_2d(DFTI_DESCRIPTOR_HANDLE* x, int* ipar, int* stat);
void zqr_pdepl_r7v_free_helmholtz_3d(DFTI_DESCRIPTOR_HANDLE* x, DFTI_DESCRIPTOR_HANDLE* y, int* ipar, int* stat);

void zqr_pdepl_r7v_s_init_helmholtz_nonuniform_3d(const float* ax, const float* bx, const float* ay, const float* by,
    const float* az, const float* bz, const int* nx, const int* ny, const int* nz, const char* sides, const float* q,
    int* ipar, float* par, int* stat);
void zqr_pdepl_r7v_s_commit_helmholtz_nonuniform_3d(float* f, const float* on_ax, const float* on_bx,
    const float* on_ay, const float* on_by, const float* on_az, const float* on_bz, DFTI_DESCRIPTOR_HANDLE* z,
    DFTI_DESCRIPTOR_HANDLE* y, int* ipar, float* par, const float* x_steps, int* stat);
void zqr_pdepl_r7v_s_helmholtz_nonuniform_3d(float* f, const float* on_ax, const float* on_bx, const float* on_ay,
    const float* on_by, const float* on_az, const float* on_bz, DFTI_DESCRIPTOR_HANDLE* z, DFTI_DESCRIPTOR_HANDLE* y,
    int* ipar, float* par, int* stat);

/* ---- Spheres

   f holds (np + 1)(nt + 1) values, those along the longitude phi first; theta is the angle from the pole. sph_p goes
   all around, with an even np; ends in theta that are no poles have the value 0. sph_np is a slice with the value 0 on
   its sides. Commit changes f here too.
   par: 5 np / 2 + nt + 15 reals. */
#define ZQR_PDE_SPHERES(s, T, HANDLE)                                                                          \
    void zqr_pdepl_r7v_##s##_init_sph_p(const T* ap, const T* bp, const T* at, const T* bt, const int* np,     \
        const int* nt, const T* q, int* ipar, T* par, int* stat);                                              \
    void zqr_pdepl_r7v_##s##_commit_sph_p(T* f, HANDLE* sines, HANDLE* cosines, int* ipar, T* par, int* stat); \
    void zqr_pdepl_r7v_##s##_sph_p(T* f, HANDLE* sines, HANDLE* cosines, int* ipar, T* par, int* stat);        \
    void zqr_pdepl_r7v_##s##_init_sph_np(const T* ap, const T* bp, const T* at, const T* bt, const int* np,    \
        const int* nt, const T* q, int* ipar, T* par, int* stat);                                              \
    void zqr_pdepl_r7v_##s##_commit_sph_np(T* f, HANDLE* sines, int* ipar, T* par, int* stat);                 \
    void zqr_pdepl_r7v_##s##_sph_np(T* f, HANDLE* sines, int* ipar, T* par, int* stat);
ZQR_PDE_SPHERES(s, float, DFTI_DESCRIPTOR_HANDLE)
ZQR_PDE_SPHERES(d, double, DFTI_DESCRIPTOR_HANDLE)
#undef ZQR_PDE_SPHERES
void zqr_pdepl_r7v_free_sph_p(DFTI_DESCRIPTOR_HANDLE* sines, DFTI_DESCRIPTOR_HANDLE* cosines, int* ipar, int* stat);
void zqr_pdepl_r7v_free_sph_np(DFTI_DESCRIPTOR_HANDLE* sines, int* ipar, int* stat);

/* ---- Sine and cosine transforms

   In place, of n + 1 numbers. Backward makes f of the waves w, forward finds them again:

       type                        f[i]                                              numbers    must be 0
       0  sine                     sum of w[k] sin(i k pi / n)                       1 ... n-1  f[0], f[n]
       1  cosine                   the same with cos, half of w[0] and half of w[n]  0 ... n
       2  staggered cosine         sum of w[k] cos(i (2k + 1) pi / 2n)               0 ... n-1  f[n]
       3  staggered sine           sum of w[k] sin(i (2k - 1) pi / 2n)               1 ... n    f[0]
       4  twice staggered cosine   sum of w[k] cos((2i + 1)(2k + 1) pi / 4n)         0 ... n-1
       5  twice staggered sine     the same with sin                                 0 ... n-1

   Init, commit, any number of transforms, free. Here ipar has 11 integers and par 5 n / 2 + 2 reals. Commit warns if an
   end that must be 0 is not; set ipar[6] = 0 then to go on. Sine and cosine transforms of a million single numbers have
   errors of some 1e-4 of the usual number, the others of 1e-6. */
#define ZQR_PDE_TRANSFORMS(s, T, HANDLE)                                                                       \
    void zqr_pdett_r7v_##s##_init_trig_transform(const int* n, const int* type, int* ipar, T* par, int* stat); \
    void zqr_pdett_r7v_##s##_commit_trig_transform(const T* f, HANDLE* h, int* ipar, T* par, int* stat);       \
    void zqr_pdett_r7v_##s##_forward_trig_transform(T* f, HANDLE* h, int* ipar, const T* par, int* stat);      \
    void zqr_pdett_r7v_##s##_backward_trig_transform(T* f, HANDLE* h, int* ipar, const T* par, int* stat);
ZQR_PDE_TRANSFORMS(s, float, DFTI_DESCRIPTOR_HANDLE)
ZQR_PDE_TRANSFORMS(d, double, DFTI_DESCRIPTOR_HANDLE)
#undef ZQR_PDE_TRANSFORMS
void zqr_pdett_r7v_free_trig_transform(DFTI_DESCRIPTOR_HANDLE* h, int* ipar, int* stat);

#ifdef __cplusplus
}
#endif
