// Transforms through the DFTI functions, counted as 5 n log2 n operations.
#include "bench.h"
#include <algorithm>
#include <cmath>
#include <zqr/dfti.h>

namespace {

// One row of the table. With stride 1 the transforms of a batch lie end to end; with a stride
// equal to the batch they are interleaved. Batches work for rank 1 only, as just one stride is set
// for them.
struct Shape {
    const char* name;
    int rank, n[3], batch = 1, stride = 1;
    const char* against = "double";
};

template <class T> void transform_row(const Shape& s, int domain = DFTI_COMPLEX, bool split = false)
{
    DFTI_DESCRIPTOR_HANDLE h;
    const int precision = sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE;
    // The last argument is variadic: DFTI takes a single length by value but several lengths as an
    // array.
    if (s.rank == 1) DftiCreateDescriptor(&h, precision, domain, 1, s.n[0]);
    else DftiCreateDescriptor(&h, precision, domain, s.rank, s.n);
    // A double, so that the products for the work cannot overflow an int.
    double points = 1;
    for (int i = 0; i < s.rank; i++) points *= s.n[i];
    if (s.batch > 1) {
        const int strides[2] = {0, s.stride};
        DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, s.batch);
        DftiSetValue(h, DFTI_INPUT_STRIDES, strides);
        // The distance between the first elements of two transforms: 60 for lines of 60 end to
        // end, 1 when interleaved.
        DftiSetValue(h, DFTI_INPUT_DISTANCE, s.stride == 1 ? s.n[0] : 1);
    }
    if (domain == DFTI_REAL && s.rank > 1) {  // complex spectra in place of the reals
        // The other half of a real transform's spectrum follows by symmetry. A line of 512 reals
        // keeps 257 complex numbers, so in place it needs room for 514 reals.
        const int kept = s.n[s.rank - 1] / 2 + 1;
        int reals[4] = {}, complexes[4] = {};
        // From the last dimension to the first; entry 0 stays 0, the offset. For 64 x 64 x 64,
        // kept is 33: the complex strides become 2112, 33, 1 and the real ones 4224, 66, 1, since
        // each complex number takes the room of two reals.
        for (int d = s.rank, stride = kept; d > 0; d--) {
            if (d == s.rank) reals[d] = complexes[d] = 1;
            else complexes[d] = stride, reals[d] = 2 * stride, stride *= s.n[d - 1];
        }
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
        DftiSetValue(h, DFTI_INPUT_STRIDES, reals);
        DftiSetValue(h, DFTI_OUTPUT_STRIDES, complexes);
    }
    if (split) DftiSetValue(h, DFTI_COMPLEX_STORAGE, DFTI_REAL_REAL);
    // Settings take effect with the commit, so all of them must come before it.
    DftiCommitDescriptor(h);
    // Zeros: other numbers would grow or fade away, and those at the ends of the range are slow.
    const size_t size = 2 * size_t(points) * s.batch + 2;
    const auto x = bench::numbers<T>(size);
    std::fill_n(x.get(), size, T(0));
    // Transforms are in place by default, and the second pointer matters only for split storage,
    // where it is the imaginary half. Real transforms get the work of complex ones, which makes
    // their share a ratio of times.
    bench::row(s.name, 5 * points * std::log2(points) * s.batch, s.against,
               [=] { DftiComputeForward(h, x.get(), x.get() + size / 2); });
}

} // namespace

BENCH(dfti)
{
    const Shape shapes[] = {
        {"zfft 16", 1, {16}}, {"zfft 60", 1, {60}}, {"zfft 1000", 1, {1000}}, {"zfft 1024", 1, {1024}},
        {"zfft 4096", 1, {4096}}, {"zfft 16384", 1, {16384}}, {"zfft 65536", 1, {65536}},
        {"zfft 10007", 1, {10007}}, {"zfft 2^20", 1, {1 << 20}},
        {"zfft 60, 1000 times", 1, {60}, 1000}, {"zfft 60, 1000 interleaved", 1, {60}, 1000, 1000},
        {"zfft 250000 x 4", 2, {250000, 4}}, {"zfft 512 x 512", 2, {512, 512}}, {"zfft 1000 x 1000", 2, {1000, 1000}},
        {"zfft 64 x 64 x 64", 3, {64, 64, 64}},
    };
    for (const Shape& s : shapes) transform_row<double>(s);
    transform_row<float>({"cfft 1024", 1, {1024}, 1, 1, "single"});
    transform_row<float>({"cfft 60", 1, {60}, 1, 1, "single"});
    transform_row<float>({"cfft 60, 1000 times", 1, {60}, 1000, 1, "single"});
    transform_row<float>({"cfft 60, 1000 interleaved", 1, {60}, 1000, 1000, "single"});
    transform_row<float>({"cfft 512 x 512", 2, {512, 512}, 1, 1, "single"});
    // Real and imaginary parts in two arrays, against numbers in one.
    transform_row<double>({"zfft 512 x 512 split", 2, {512, 512}, 1, 1, "zfft 512 x 512"}, DFTI_COMPLEX, true);
    // The last string must equal the name of an earlier row, here the one just above.
    transform_row<float>({"cfft 512 x 512 split", 2, {512, 512}, 1, 1, "cfft 512 x 512"}, DFTI_COMPLEX, true);
    // The share is how many times faster than the complex transform a real one is.
    const Shape real_shapes[] = {
        {"dfft 60", 1, {60}, 1, 1, "zfft 60"}, {"dfft 1000", 1, {1000}, 1, 1, "zfft 1000"},
        {"dfft 1024", 1, {1024}, 1, 1, "zfft 1024"}, {"dfft 4096", 1, {4096}, 1, 1, "zfft 4096"},
        {"dfft 1 x 65536", 2, {1, 65536}, 1, 1, "zfft 65536"}, {"dfft 65536 x 1", 2, {65536, 1}, 1, 1, "zfft 65536"},
        {"dfft 512 x 512", 2, {512, 512}, 1, 1, "zfft 512 x 512"},
        {"dfft 1000 x 1000", 2, {1000, 1000}, 1, 1, "zfft 1000 x 1000"},
        {"dfft 64 x 64 x 64", 3, {64, 64, 64}, 1, 1, "zfft 64 x 64 x 64"},
    };
    // Must follow the complex shapes, whose rows these are measured against.
    for (const Shape& s : real_shapes) transform_row<double>(s, DFTI_REAL);
    // The work of 1 makes the speed calls per second; the inverse of the share tells how many
    // operations the machine could do during one call.
    bench::row("create and commit 1024", 1, "double", [] {
        DFTI_DESCRIPTOR_HANDLE h;
        DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, 1024);
        DftiCommitDescriptor(h);
        DftiFreeDescriptor(&h);
    });
}
