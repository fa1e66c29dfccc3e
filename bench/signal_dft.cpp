// One-dimensional transforms of the signal layer, counted as 5 n log2 n operations, half of that for real ones.
#include "bench.h"
#include <cmath>
#include <string>
#include <zqr/signal.h>

namespace {

// The size comes back through the pointer; starting from 0 leaves a defined value if the call
// writes none.
int bytes_of_buffer(int (*buffer_size)(const zqr_dft_spec*, int*), const zqr_dft_spec* spec)
{
    int bytes = 0;
    buffer_size(spec, &bytes);
    return bytes;
}

template <class T, class Init, class BufferSize, class Transform>
void dft_row(std::string name, int n, int reals, const char* against, Init init, BufferSize buffer_size,
    Transform transform)
{
    zqr_dft_spec* spec;
    // A nonzero status drops the row before spec is used.
    if (init(&spec, n, 8, 0)) return;
    const auto x = bench::numbers<T>(reals * size_t(n)), y = bench::numbers<T>(reals * size_t(n));
    // Room in floats, rounded up: 10 bytes give 10 / 4 + 1 = 3 floats, and 0 bytes still give one.
    const auto buffer = bench::numbers<float>(bytes_of_buffer(buffer_size, spec) / 4 + 1);
    // reals is 2 for complex and 1 for real numbers, so a length of 1024 counts 2 * 2.5 * 1024 *
    // 10 = 51200 or half of it.
    bench::row(name + " " + std::to_string(n), reals * 2.5 * n * std::log2(n), against,
        [=] { transform(x.get(), y.get(), spec, buffer.get()); });
}

void complex_row(int n)
{
    dft_row<double>("complex double", n, 2, "double", zqr_dft_r7v_rvosDFTInitAlloc_C_64fc,
        zqr_dft_r7v_rvosDFTGetBufSize_C_64fc, zqr_dft_r7v_rvosDFTFwd_CToC_64fc);
}
void complex_single_row(int n)
{
    dft_row<float>("complex single", n, 2, "single", zqr_dft_r7v_rvosDFTInitAlloc_C_32fc,
        zqr_dft_r7v_rvosDFTGetBufSize_C_32fc, zqr_dft_r7v_rvosDFTFwd_CToC_32fc);
}
void real_row(int n)
{
    dft_row<double>("real double", n, 1, "double", zqr_dft_r7v_rvosDFTInitAlloc_R_64f,
        zqr_dft_r7v_rvosDFTGetBufSize_R_64f, zqr_dft_r7v_rvosDFTFwd_RToPerm_64f);
}

} // namespace

BENCH(signal_dft)
{
    // Powers of two stand beside products of small primes such as 1155 = 3 * 5 * 7 * 11, lengths
    // with a large prime factor such as 274 = 2 * 137, and the primes 89 and 10007, which cannot
    // be split into smaller transforms by their factors.
    for (const int n : {16, 60, 64, 89, 274, 315, 1000, 1024, 1155, 4096, 5454, 10007, 16384, 1 << 20}) complex_row(n);
    for (const int n : {60, 1000, 1024, 4096}) complex_single_row(n);
    for (const int n : {60, 315, 793, 1000, 1009, 1024, 1155, 4096}) real_row(n);
}
