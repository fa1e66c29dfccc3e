// Vector primitives of the signal layer, as bytes read and written: in the cache against a copy there, beyond it
// against the machine's copy.
#include "bench.h"
#include <string>
#include <zqr/signal.h>

BENCH(signal_vector)
{
    using bench::row;
    for (const int n : {4096, 1 << 21}) {
        const auto x = bench::numbers<double>(n), y = bench::numbers<double>(n), z = bench::numbers<double>(n);
        const bool cached = n == 4096;
        const std::string size = cached ? " 32K" : " 16M", copy = "copy" + size;
        // The pointer goes into copy, which lives until the end of the loop body. Small vectors
        // are held against the row "copy 32K" made just below, so both have to use the same name.
        const char* const against = cached ? copy.c_str() : "copy";
        // Each vector read or written counts 8 bytes an element: 16 for a copy, 8 for a fill, 24
        // for a product of two vectors.
        row(copy, 16e0 * n, "copy", [=] { zqr_dft_r7v_rvosCopy_64f(x.get(), y.get(), n); });
        row("Zero_64f" + size, 8e0 * n, against, [=] { zqr_dft_r7v_rvosZero_64f(y.get(), n); });
        row("Set_64f" + size, 8e0 * n, against, [=] { zqr_dft_r7v_rvosSet_64f(1, y.get(), n); });
        // A factor of -1 keeps the magnitudes, however often the vector is multiplied in place.
        row("MulC_64f_I" + size, 16e0 * n, against, [=] { zqr_dft_r7v_rvosMulC_64f_I(-1, y.get(), n); });
        row("Mul_64f" + size, 24e0 * n, against, [=] { zqr_dft_r7v_rvosMul_64f(x.get(), y.get(), z.get(), n); });
        // A complex number of two floats takes 8 bytes, as a double does, so the same storage
        // holds n of them.
        row("Mul_32fc" + size, 24e0 * n, against,
            [=] { zqr_dft_r7v_rvosMul_32fc((zqr_32fc*)x.get(), (zqr_32fc*)y.get(), (zqr_32fc*)z.get(), n); });
    }

    const int n = 4096;
    const auto x = bench::numbers<double>(n), y = bench::numbers<double>(n), z = bench::numbers<double>(n);
    for (const int factor : {0, 5, -3}) {
        // Three vectors of 2-byte numbers make 6 bytes an element, and 12 for the 4-byte ones
        // below.
        row("Mul_16s_Sfs 4096, factor " + std::to_string(factor), 6e0 * n, "copy 32K",
            [=] { zqr_dft_r7v_rvosMul_16s_Sfs((short*)x.get(), (short*)y.get(), (short*)z.get(), n, factor); });
        row("Mul_32s_Sfs 4096, factor " + std::to_string(factor), 12e0 * n, "copy 32K",
            [=] { zqr_dft_r7v_rvosMul_32s_Sfs((int*)x.get(), (int*)y.get(), (int*)z.get(), n, factor); });
    }
    for (const int sorted : {5, 1000, 100000}) {
        const auto keys = bench::numbers<float>(sorted), buffer = bench::numbers<float>(sorted);
        // The sort works in place, so a further run finds the keys already in order.
        row("SortRadixAscend_32f " + std::to_string(sorted), 32e0 * sorted, "copy",  // counted once, moved three times
            [=] { zqr_dft_r7v_rvosSortRadixAscend_32f_I(keys.get(), buffer.get(), sorted); });
    }
}
