// The main backend's transforms on the calling thread. Their exported names instantiate them.
#pragma once

#include "dft/dfti/node.h"

namespace zqr::dft {

// `count` transforms with the node's strides and distances. Split data come as the address of {real parts, imaginary
// parts}.
template <class T, bool backward, bool in_place>
int transform_complex(DftNode*, const void* in, void* out, int count, void* work);

// Between reals and complex spectra.
template <class T> int transform_real(DftNode*, const T* in, Cx<T>* out, int count, void* work);
template <class T> int transform_real_back(DftNode*, const Cx<T>* in, T* out, int count, void* work);

// Between reals and packed spectra, of at most two dimensions.
template <class T, bool backward> int transform_packed(DftNode*, const T* in, T* out, int count, void* work);

// Single planes with strides of their own, which come by address.
template <class T>
int transform_plane(const Cx<T>* in, Cx<T>* out, const int* in_stride0, const int* in_stride1, const int* out_stride0,
                    const int* out_stride1, DimensionKernel, DimensionKernel, DftNode*, void* work);
template <class T>
int transform_plane_in_place(Cx<T>* data, const int* stride0, const int* stride1, DimensionKernel, DimensionKernel,
                             DftNode*, void* work);
template <class T>
int transform_real_plane(const T* in, Cx<T>* out, const int* in_stride, const int* in_dist, const int* out_stride,
                         const int* out_dist, DftNode*, void* work);
template <class T>
int transform_real_plane_back(const Cx<T>* in, T* out, const int* in_stride, const int* in_dist, const int* out_stride,
                              const int* out_dist, DftNode*, void* work);

// The second dimension of planes whose rows are packed spectra: complex columns of pairs of reals, without the `block`.
template <class T, bool complex_source>
int transform_pairs_at(const T* in, T* out, const int* in_stride, const int* in_dist, const int* out_stride,
                       const int* out_dist, DftNode*, DimensionKernel, void* block, void* work, int in_first,
                       int out_first, int count);

// One long complex line as a matrix. The plan may fail; the line is then planned in the ordinary way.
template <class T> int plan_matrix(DftNode* dimension, DftNode* head);
template <class T, bool backward> int transform_matrix(void* in, void* out, DftNode*, void* work);

} // namespace zqr::dft
