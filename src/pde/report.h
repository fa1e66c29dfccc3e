// Reports of the Poisson solvers and of the trigonometric transforms.
#pragma once

#include "pde/parameters.h"

namespace zqr::pde {

// For whom it stands: `fortran` counts the words of the parameters from 1.
template <class T, bool fortran> void report_solver(const int* code, const int* ipar, const T* par);
template <class T, bool fortran> void report_transform(int code, const int* ipar, const T* par, const char* text);

// Reports an error, if errors are to be reported, and answers the status that the call ends with. The word `names`
// says whose names to use.
template <class T> int fail(int code, int status, const int* ipar, const T* par, int names = C_NAMES)
{
    if (ipar[ERRORS]) (ipar[names] ? report_solver<T, false> : report_solver<T, true>)(&code, ipar, par);
    return status;
}
template <class T> void warn(int code, const int* ipar, const T* par)
{
    if (ipar[WARNINGS]) (ipar[C_NAMES] ? report_solver<T, false> : report_solver<T, true>)(&code, ipar, par);
}

} // namespace zqr::pde
