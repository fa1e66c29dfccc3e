/*
 * Times scaled copies, transpositions out of place and in place, and a sum of two matrices,
 * counting the bytes read plus those written.
 */
#include "bench.h"
#include <zqr/trans.h>

BENCH(trans)
{
    using namespace bench;
    constexpr unsigned n = 1000;
    // Twice n * n doubles hold a complex matrix of order n, and in b also the order 1025 used in
    // place.
    const auto a = numbers<double>(2 * n * n), b = numbers<double>(2 * n * n), c = numbers<double>(n * n);
    const auto f = numbers<float>(n * n), g = numbers<float>(n * n);
    row("domatcopy N, by 2", 16. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_domatcopy('R', 'N', n, n, 2, a.get(), n, b.get(), n); });
    row("domatcopy T", 16. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_domatcopy('R', 'T', n, n, 1, a.get(), n, b.get(), n); });
    row("somatcopy T", 8. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_somatcopy('R', 'T', n, n, 1, f.get(), n, g.get(), n); });
    row("zomatcopy C", 32. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_zomatcopy('R', 'C', n, n, 1, 0, a.get(), n, b.get(), n); });
    row("domatcopy T, 3 rows", 16. * 3 * n, "copy",
        [=] { zqr_trans_r7v_zqr_domatcopy('R', 'T', 3, n, 1, a.get(), n, b.get(), 3); });
    // At a power of two such as 1024, elements of one column compete for the same few cache sets;
    // 1025 avoids that.
    for (unsigned m : {n, 1024u, 1025u})
        row("dimatcopy T, order " + std::to_string(m), 16. * m * m, "copy",
            [=] { zqr_trans_r7v_zqr_dimatcopy('R', 'T', m, m, 1, b.get(), m, m); });
    row("dimatcopy T, 500 x 2000", 16. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_dimatcopy('R', 'T', n / 2, 2 * n, 1, b.get(), 2 * n, n / 2); });
    row("domatadd N T", 24. * n * n, "copy",
        [=] { zqr_trans_r7v_zqr_domatadd('R', 'N', 'T', n, n, 1, a.get(), n, 1, b.get(), n, c.get(), n); });
}
