// The solution of a prepared problem: transforms along all axes but one, a tridiagonal system for each mode, and back.
#pragma once

#include "pde/parameters.h"

namespace zqr::pde {

// These leave the solution in f, and in stat 0, 1 if the problem was degenerate, or a failure.
template <class T>
void solve_plane(const int* nx, const int* ny, const int*, T* par, int* ipar, T* f, T* modes, Handle*, int* stat);
template <class T>
void solve_box(const int* nx, const int* ny, const int* nz, const int*, T* par, int* ipar, T* f, T* x_modes, T* y_modes,
               Handle* x, Handle* y, int* stat);
// With uneven steps along x
void solve_uneven_box(const int* nx, const int* ny, const int* nz, const int*, float* par, int* ipar, float* f,
                      float* z_modes, float* y_modes, Handle* z, Handle* y, int* stat);
template <class T> void solve_sphere(T* f, Handle*, Handle*, int* ipar, T* par, int* stat);
template <class T> void solve_slice(T* f, Handle*, int* ipar, T* par, int* stat);

} // namespace zqr::pde
