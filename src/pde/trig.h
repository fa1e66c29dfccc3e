// Sine and cosine transforms, as the solvers set them up. All arguments come by address.
#pragma once

#include "pde/parameters.h"

namespace zqr::pde {

template <class T> void init_transform(const int* n, const int* type, int* ipar, T* par, int* stat);
template <class T> void commit_transform(const T* f, Handle* handle, int* ipar, T* par, int* stat);
void free_transform(Handle* handle, int* ipar, int* stat);

} // namespace zqr::pde
