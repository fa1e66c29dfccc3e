// Planes and cubes through the DFTI functions, small ones in batches, and their lines.
#include "bench.h"
#include <algorithm>
#include <cmath>
#include <zqr/dfti.h>

namespace {

template <class T> void transform_row(const char* limit, int rank, int n, int batch, int domain = DFTI_COMPLEX)
{
    const bool real = domain == DFTI_REAL;
    // A real transform has a symmetric result, so n / 2 + 1 complex numbers along the last
    // dimension hold all of it: 9 for n = 16.
    const int lengths[3] = {n, n, n}, kept = real ? n / 2 + 1 : n;
    int in[4] = {}, out[4] = {}, distance = kept;  // complex numbers lie where the reals are
    in[rank] = out[rank] = 1;
    // Strides are built from the last dimension up, in reals on the real input side and in complex
    // numbers otherwise, hence the factor of 2. For real 16^2, out is {0, 9, 1}, in is {0, 18, 1},
    // and distance ends as 144, the complex numbers of one transform.
    for (int d = rank - 1; d > 0; d--, distance *= n) in[d] = (real + 1) * (out[d] = distance);

    DFTI_DESCRIPTOR_HANDLE h;
    const int precision = sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE;
    // DftiCreateDescriptor takes variable arguments: a single length by value, several as an
    // array.
    if (rank == 1) DftiCreateDescriptor(&h, precision, domain, 1, n);
    else DftiCreateDescriptor(&h, precision, domain, rank, lengths);
    DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
    DftiSetValue(h, DFTI_INPUT_STRIDES, in);
    DftiSetValue(h, DFTI_OUTPUT_STRIDES, out);
    DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, batch);
    DftiSetValue(h, DFTI_INPUT_DISTANCE, (real + 1) * distance);
    DftiSetValue(h, DFTI_OUTPUT_DISTANCE, distance);
    DftiCommitDescriptor(h);

    const size_t size = 2 * size_t(distance) * batch;
    const auto x = bench::numbers<T>(size);
    // The result replaces the input, so a further run would transform the last result; zeros stay
    // zeros.
    std::fill_n(x.get(), size, T(0));
    std::string name = (real ? "real " : "complex ") + std::to_string(n);
    if (rank > 1) name += "^" + std::to_string(rank);
    if (batch > 1) name += ", " + std::to_string(batch) + " times";
    // log2 of all n^rank points is rank * log2(n): complex 64^2 counts 5 * 4096 * 12 = 245760.
    const double work = (real ? 2.5 : 5) * std::pow(n, rank) * batch * rank * std::log2(n);
    bench::row(name + " " + limit, work, limit, [=] { DftiComputeForward(h, x.get()); });
}

template <class T> void rows(const char* limit)
{
    for (int n : {64, 100, 1000}) transform_row<T>(limit, 1, n, 1);
    for (int rank : {2, 3}) for (int n : {64, 100}) transform_row<T>(limit, rank, n, 1);
    for (int n : {8, 16}) transform_row<T>(limit, 2, n, 1000);
    transform_row<T>(limit, 3, 16, 10);
    transform_row<T>(limit, 3, 32, 1);
    for (int rank : {1, 2}) for (int n : {5, 16}) transform_row<T>(limit, rank, n, 1000, DFTI_REAL);
    transform_row<T>(limit, 3, 32, 1, DFTI_REAL);
}

} // namespace

BENCH(planes)
{
    rows<double>("double");
    rows<float>("single");
}
