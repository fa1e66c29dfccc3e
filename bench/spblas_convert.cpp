/*
 * Times conversions, sums and products of sparse matrices in compressed rows, each call writing
 * into buffers that are allocated once. The input is a one-based grid matrix, used as both
 * operands where two are needed, and for the last row a tall matrix of scattered entries. Matrices
 * and buffers are static, so the lambdas reach them without a capture and they outlive the
 * benchmark's body. The rows share the output buffers and overwrite each other's results, and none
 * of them reads what another has left there.
 */
#include "bench.h"
#include <cstdlib>
#include <vector>
#include <zqr/spblas.h>

namespace {

// A grid of n x n points, each with its neighbours: 5 entries a row, one-based
struct Grid {
    int order;
    std::vector<int> ia, ja;
    std::vector<double> a;

    explicit Grid(int n) : order(n * n), ia{1}
    {
        for (int i = 0; i < order; i++) {
            // The offsets ascend, so the columns of a row are sorted. Just the ends of the matrix
            // are tested: the first point of a line has the last one of the line before as a
            // neighbour.
            for (int j : {i - n, i - 1, i, i + 1, i + n})
                if (j >= 0 && j < order) ja.push_back(j + 1), a.push_back(1 + j % 7);
            ia.push_back(ja.size() + 1);
        }
    }
};

// m rows with up to 8 entries anywhere in n columns
struct Scattered {
    int rows, columns;
    std::vector<int> ia{1}, ja;
    std::vector<double> a;

    Scattered(int m, int n) : rows(m), columns(n)
    {
        for (int i = 0; i < m; i++) {
            // left is 0 to 8, and 0 leaves the row empty. Steps of 1 to n / 4 keep the columns
            // ascending and distinct, and the row ends early when a step passes the last column. n
            // has to be at least 4 for the division.
            for (int j = rand() % n, left = rand() % 9; left && j < n; left--, j += 1 + rand() % (n / 4))
                ja.push_back(j + 1), a.push_back(1 + j % 7);
            ia.push_back(ja.size() + 1);
        }
    }
};

} // namespace

BENCH(spblas_convert)
{
    using namespace bench;
    static Grid g(600);
    const int m = g.order, entries = g.ja.size();
    // A product of two such grids has at most 13 entries a row: at offset 0 and at 1, 2, n - 1, n,
    // n + 1 and 2n to either side.
    static std::vector<int> ib(m + 1), jb(entries), rows(entries), ic(m + 1), jc(13 * m);
    // Blocks of 2 x 2 need at most one block for each entry, hence four values per entry.
    static std::vector<double> b(4 * entries), c(13 * m);
    static int info, count;
    // Values and indices are read once and written once.
    const double moved = 24. * entries;
    row("dcsrcsc", moved, "copy", [] {
        const int job[] = {0, 1, 1, 0, 0, 1};
        zqr_spblas_r7v_zqr_dcsrcsc(job, &g.order, g.a.data(), g.ja.data(), g.ia.data(), b.data(), jb.data(), ib.data(),
                                   &info);
    });
    row("dcsrcoo", moved, "copy", [=] {
        // entries is a local, unlike the static data, so this lambda has to capture it.
        const int job[] = {0, 1, 1, 0, entries, 3};
        zqr_spblas_r7v_zqr_dcsrcoo(job, &g.order, g.a.data(), g.ja.data(), g.ia.data(), &count, b.data(), rows.data(),
                                   jb.data(), &info);
    });
    row("dcsrbsr, blocks of 2", moved, "copy", [] {
        const int job[] = {0, 1, 1, 0, 0, 1}, size = 2, stride = 4;
        zqr_spblas_r7v_zqr_dcsrbsr(job, &g.order, &size, &stride, g.a.data(), g.ja.data(), g.ia.data(), b.data(),
                                   jb.data(), ib.data(), &info);
    });
    // Each of 5 entries meets a row of 5: 25 products, with an addition each.
    row("dmcsr_notr, 5 x 5 entries a row", 2 * 25. * m, "double", [] {
        const int one = 1, zero = 0, room = c.size();
        zqr_spblas_r7v_dmcsr_notr(&one, &g.order, &g.order, &zero, &zero, g.a.data(), g.ja.data(), g.ia.data(),
                                  g.a.data(), g.ja.data(), g.ia.data(), c.data(), jc.data(), ic.data(), &room, &zero,
                                  &one, &info);
    });
    // Three matrices at 12 bytes an entry: two read and one written, all with the pattern of g.
    row("dmcsradd_notr", 36. * entries, "copy", [] {
        const int one = 1, zero = 0, room = c.size();
        const double beta = 2;
        zqr_spblas_r7v_dmcsradd_notr(&one, &g.order, &zero, &zero, g.a.data(), g.ja.data(), g.ia.data(), &beta,
                                     g.a.data(), g.ja.data(), g.ia.data(), c.data(), jc.data(), ic.data(), &room,
                                     &info);
    });
    // The pattern is symmetric, so a transposed operand brings no new entries and the count stays
    // the same.
    row("dmcsradd_tr", 36. * entries, "copy", [] {
        const int zero = 0, block = 1000, room = c.size();
        const double beta = 2;
        zqr_spblas_r7v_dmcsradd_tr(&zero, &g.order, &g.order, &zero, &zero, g.a.data(), g.ja.data(), g.ia.data(), &beta,
                                   g.a.data(), g.ja.data(), g.ia.data(), c.data(), jc.data(), ic.data(), &room, &block,
                                   &info);
    });
    row("dmultcsr_trom, 5 x 5 entries a row", 2 * 25. * m, "double", [] {
        const int zero = 0, unsorted = -1, block = 1000, room = c.size();
        int threads = 1;
        zqr_spblas_r7v_dmultcsr_trom(&zero, &g.order, &g.order, &g.order, &zero, &unsorted, &block, g.a.data(),
                                     g.ja.data(), g.ia.data(), g.a.data(), g.ja.data(), g.ia.data(), c.data(),
                                     jc.data(), ic.data(), &room, &threads, &info);
    });
    row("dmultcsr_tr, 5 x 5 entries a row", 2 * 25. * m, "double", [] {
        const int zero = 0, block = 1000, room = c.size();
        zqr_spblas_r7v_dmultcsr_tr(&zero, &g.order, &g.order, &g.order, &zero, &block, g.a.data(), g.ja.data(),
                                   g.ia.data(), g.a.data(), g.ja.data(), g.ia.data(), c.data(), jc.data(), ic.data(),
                                   &room, &info);
    });
    // The transpose times the matrix is 100 x 100, at most 10000 entries, far fewer than c and jc
    // hold.
    static Scattered tall(200000, 100);
    row("dmultcsr_tr, 200000 x 100, scattered", 24. * tall.ja.size(), "copy", [] {
        const int zero = 0, block = 1000, room = c.size();
        zqr_spblas_r7v_dmultcsr_tr(&zero, &tall.rows, &tall.columns, &tall.columns, &zero, &block, tall.a.data(),
                                   tall.ja.data(), tall.ia.data(), tall.a.data(), tall.ja.data(), tall.ia.data(),
                                   c.data(), jc.data(), ic.data(), &room, &info);
    });
}
