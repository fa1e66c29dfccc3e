// Power-of-two transforms as the rest of the signal layer calls them. The arguments are checked; include/zqr/signal.h
// describes them.
#pragma once

#include "signal/fft/spec.h"
#include "signal/half_spectrum.h"

namespace zqr::signal {

template <class T, FftKind kind> int fft_plan_sizes(int order, int flag, int hint, int* spec, int* init, int* buffer);
template <class T, FftKind kind>
int place_fft_plan(FftSpec<T>** spec, int order, int flag, int hint, void* memory, void* scratch);
template <class T, FftKind kind> int fft_buffer_size(const FftSpec<T>* spec, int* size);
template <class T, FftKind kind> int create_fft_plan(FftSpec<T>** spec, int order, int flag, int hint);
template <class T, FftKind kind> int release_fft_plan(FftSpec<T>* spec);

template <int sign, class T> int fft(const Cx<T>* x, Cx<T>* y, const FftSpec<T>* plan, void* buffer);
template <int sign, class T>
int fft(const T* re, const T* im, T* y_re, T* y_im, const FftSpec<T>* plan, void* buffer);
template <int sign, Order order, class T> int fft_real(const T* x, T* y, const FftSpec<T>* plan, void* buffer);

} // namespace zqr::signal
