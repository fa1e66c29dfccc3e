/*
 * Times kernels for compressed rows and for single entries: products with a vector, products with
 * 16 columns, and triangular solves. A Pattern holds the indices of a grid matrix; a Problem
 * refers to one and adds values and vectors. The row functions wrap a kernel call in a lambda that
 * holds a copy of the Problem and pass it to bench::row with its count of bytes or operations. The
 * patterns are static because those copies still refer to them when the lambda runs.
 */
#include "bench.h"
#include "zqr/spblas.h"
#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace {

using bench::numbers;

// Each of m points on a grid with its neighbours, one-based and sorted: 5 entries a row on a plane, 27 in space, at the
// edges fewer; or their lower triangle
struct Pattern {
    // rows and columns start from base, while starts is one-based in any case; the kernel that
    // gets the pattern with base 0 is not passed starts.
    std::vector<int> rows, columns, starts;

    Pattern(int m, int per_row, bool lower = false, int base = 1)
    {
        // The side is rounded down, so m need not be a square or a cube: 150000 points in space
        // give a side of 53, and those beyond 53^3 begin a further layer.
        const int side = per_row == 5 ? std::sqrt(m) : std::cbrt(m), depth = per_row == 5 ? 0 : 1;
        for (int i = 0; i < m; i++) {
            starts.push_back((int)columns.size() + 1);
            for (int z = -depth; z <= depth; z++) {
                for (int y = -1; y <= 1; y++) {
                    for (int x = -1; x <= 1; x++) {
                        const int j = i + (z * side + y) * side + x;
                        // The bound i + 1 keeps the diagonal in the lower triangle. On a plane,
                        // steps in both directions at once are dropped, which leaves 5 of 9. Edges
                        // within the grid are not tested, just the ends of the matrix, so
                        // neighbours can lie across the end of a line.
                        if (j < 0 || j >= (lower ? i + 1 : m) || (!depth && x && y)) continue;
                        columns.push_back(j + base);
                        rows.push_back(i + base);
                    }
                }
            }
        }
        starts.push_back((int)columns.size() + 1);
    }
    int m() const { return (int)starts.size() - 1; }
    int entries() const { return (int)columns.size(); }
};

// T is float or double; complex numbers are `parts` = 2 of them.
template <class T> struct Problem {
    // A reference, so the pattern has to outlive the problem and its copies. It, parts and columns
    // are declared before the vectors, whose initializers use all three.
    const Pattern& a;
    int parts, columns;
    std::shared_ptr<T> values = numbers<T>(a.entries() * parts), x = numbers<T>(a.m() * parts * columns),
                       y = numbers<T>(a.m() * parts * columns);

    double bytes() const { return a.entries() * (sizeof(T) * parts + 4.0); }
    // parts * parts accounts for the 4 multiplications and 4 additions of a complex entry. uses is
    // 2 where a stored triangle stands for the whole matrix, since an entry off the diagonal then
    // works twice.
    double operations(int uses) const { return 2.0 * (parts * parts) * uses * columns * a.entries(); }
};

const int one = 1;

template <class T, class Kernel>
void vector_row(const char* name, Kernel call, int parts, const Pattern& a, int uses = 1)
{
    const Problem<T> p = {a, parts, 1};
    // Below a megabyte of values and indices a row is rated by operations, otherwise by bytes
    // read: 2000 rows of 27 doubles are at most 2000 * 27 * 12 = 648000 bytes.
    const bool small = p.bytes() < 1e6;
    bench::row(name + std::string(small ? ", in cache" : "") + (a.entries() / a.m() < 9 ? ", 5 a row" : ""),
               small ? p.operations(uses) : p.bytes(), small ? sizeof(T) == 4 ? "single" : "double" : "read", [=] {
        const int m = p.a.m();
        // Pairs, so that a complex kernel can read 2 + 0i where a real one reads just the 2.
        const T alpha[] = {2, 0}, beta[] = {0, 0};
        call(&one, &m, &m, &m, alpha, p.values.get(), p.a.columns.data(), p.a.starts.data(), p.a.starts.data() + 1,
             p.x.get(), p.y.get(), beta);
    });
}

template <class T, class Kernel>
void matrix_row(const std::string& name, Kernel call, int parts, const Pattern& a, bool by_rows, int uses = 1)
{
    const Problem<T> p = {a, parts, 16};
    bench::row(name, p.operations(uses), sizeof(T) == 4 ? "single" : "double", [=] {
        // The name steers the call: products by rows with " ng " right after the type letter get m
        // as the second argument, the others the 16 columns. A renamed row has to keep that form.
        const int m = p.a.m(), n = p.columns, ld = by_rows ? n : m, *last = by_rows && name.find(" ng ") == 1 ? &m : &n;
        const T alpha[] = {2, 0}, beta[] = {0, 0};
        call(&one, last, &m, &n, &m, alpha, p.values.get(), p.a.columns.data(), p.a.starts.data(),
             p.a.starts.data() + 1, p.x.get(), &ld, p.y.get(), &ld, beta);
    });
}

} // namespace

// Products with a vector from memory are measured by the bytes of the values and column indices that they must read,
// others by their additions and multiplications.
BENCH(spblas_csr)
{
    // Complex doubles get fewer rows so that the sizes stay alike: 800000 * 5 * 12 bytes is 48 MB,
    // 500000 * 5 * 20 is 50 MB.
    static const Pattern thin(800000, 5), wide(150000, 27), half(150000, 27, true);
    static const Pattern cached(2000, 27), cached_half(2000, 27, true);
    static const Pattern thin_z(500000, 5), wide_z(100000, 27), few_half(200, 5, true);
    for (bool five : {true, false}) {
        const Pattern &a = five ? thin : wide, &z = five ? thin_z : wide_z;
        vector_row<float>("s ng", zqr_spblas_r7v_scsr1ng__f__mvout_par, 1, a);
        vector_row<double>("d ng", zqr_spblas_r7v_dcsr1ng__f__mvout_par, 1, a);
        vector_row<float>("c ng", zqr_spblas_r7v_ccsr1ng__f__mvout_par, 2, a);
        vector_row<double>("z ng", zqr_spblas_r7v_zcsr1ng__f__mvout_par, 2, z);
    }
    vector_row<double>("d0 ng", zqr_spblas_r7v_dcsr0ng__c__mvout_par, 1, wide);
    vector_row<double>("d tg", zqr_spblas_r7v_dcsr1tg__f__mvout_par, 1, wide);
    // These rows are rated by bytes, so uses does not show in them; it counts for the smaller
    // triangles below.
    vector_row<float>("s nsl", zqr_spblas_r7v_scsr1nslnf__mvout_par, 1, half, 2);
    vector_row<double>("d nsl", zqr_spblas_r7v_dcsr1nslnf__mvout_par, 1, half, 2);
    vector_row<double>("z nhl", zqr_spblas_r7v_zcsr1nhlnf__mvout_par, 2, half, 2);
    vector_row<double>("d ntl", zqr_spblas_r7v_dcsr1ntlnf__mvout_par, 1, wide);
    vector_row<double>("d ng", zqr_spblas_r7v_dcsr1ng__f__mvout_par, 1, cached);
    vector_row<float>("c ng", zqr_spblas_r7v_ccsr1ng__f__mvout_par, 2, cached);
    vector_row<double>("d nsl", zqr_spblas_r7v_dcsr1nslnf__mvout_par, 1, cached_half, 2);
    vector_row<double>("d nsl", zqr_spblas_r7v_dcsr1nslnf__mvout_par, 1, few_half, 2);
    vector_row<double>("d ntl", zqr_spblas_r7v_dcsr1ntlnf__mvout_par, 1, few_half);
}

// 16 columns
BENCH(spblas_csr_matrix)
{
    static const Pattern a(5000, 27), half(5000, 27, true), large(100000, 27), large_half(100000, 27, true);
    matrix_row<float>("s ng by rows", zqr_spblas_r7v_scsr1ng__c__mmout_par, 1, a, true);
    matrix_row<double>("d ng by rows", zqr_spblas_r7v_dcsr1ng__c__mmout_par, 1, a, true);
    matrix_row<float>("c ng by rows", zqr_spblas_r7v_ccsr1ng__c__mmout_par, 2, a, true);
    matrix_row<double>("z ng by rows", zqr_spblas_r7v_zcsr1ng__c__mmout_par, 2, a, true);
    matrix_row<double>("d ng by rows, 100000", zqr_spblas_r7v_dcsr1ng__c__mmout_par, 1, large, true);
    matrix_row<double>("d nsl by rows", zqr_spblas_r7v_dcsr1nslnc__mmout_par, 1, half, true, 2);
    matrix_row<double>("d nsl by rows, 100000", zqr_spblas_r7v_dcsr1nslnc__mmout_par, 1, large_half, true, 2);
    matrix_row<double>("d tg by rows", zqr_spblas_r7v_dcsr1tg__c__mmout_par, 1, a, true);
    matrix_row<double>("d tg by columns", zqr_spblas_r7v_dcsr1tg__f__mmout_par, 1, a, false);
    matrix_row<float>("s ng by columns", zqr_spblas_r7v_scsr1ng__f__mmout_par, 1, a, false);
    matrix_row<double>("d ng by columns", zqr_spblas_r7v_dcsr1ng__f__mmout_par, 1, a, false);
    matrix_row<float>("c ng by columns", zqr_spblas_r7v_ccsr1ng__f__mmout_par, 2, a, false);
    matrix_row<double>("z ng by columns", zqr_spblas_r7v_zcsr1ng__f__mmout_par, 2, a, false);
    matrix_row<double>("d ng by columns, 100000", zqr_spblas_r7v_dcsr1ng__f__mmout_par, 1, large, false);
    matrix_row<double>("d nsl by columns", zqr_spblas_r7v_dcsr1nslnf__mmout_par, 1, half, false, 2);
    matrix_row<double>("d nsl by columns, 100000", zqr_spblas_r7v_dcsr1nslnf__mmout_par, 1, large_half, false, 2);
}

// Lower triangles: their values come from random numbers, so the diagonal is taken as ones.
BENCH(spblas_csr_solve)
{
    static const Pattern a(5000, 27, true), large(150000, 27, true);
    const auto vector = [](const char* name, const Pattern& a, auto call) {
        const Problem<double> p = {a, 1, 1};
        bench::row(name, p.operations(1), "double", [=] {
            const int m = p.a.m();
            // Just one vector is passed: the solution replaces the right-hand side, so a further
            // run starts from that.
            call(&m, nullptr, p.values.get(), p.a.columns.data(), p.a.starts.data(), p.a.starts.data() + 1, p.x.get());
        });
    };
    const auto matrix = [](const char* name, const Pattern& a, bool by_rows, auto call) {
        const Problem<double> p = {a, 1, 16};
        bench::row(name, p.operations(1), "double", [=] {
            const int m = p.a.m(), n = p.columns, ld = by_rows ? n : m, shift = by_rows;
            // The first two arguments span the 16 columns, each of which can be solved on its own.
            call(&one, &n, &m, &n, nullptr, p.values.get(), p.a.columns.data(), p.a.starts.data(),
                 p.a.starts.data() + 1, p.x.get(), &ld, &shift);
        });
    };
    vector("d ntl", a, zqr_spblas_r7v_dcsr1ntluf__svout_seq);
    vector("d ttl", a, zqr_spblas_r7v_dcsr1ttluf__svout_seq);
    vector("d ntl, 150000", large, zqr_spblas_r7v_dcsr1ntluf__svout_seq);
    matrix("d ntl by rows, 16 columns", a, true, zqr_spblas_r7v_dcsr0ntluc__smout_par);
    matrix("d ntl by columns, 16 columns", a, false, zqr_spblas_r7v_dcsr1ntluf__smout_par);
    matrix("d ttl by rows, 16 columns", a, true, zqr_spblas_r7v_dcsr0ttluc__smout_par);
}

// Single entries, sorted or in any order
BENCH(spblas_coo)
{
    static const Pattern a(20000, 27), half(20000, 27, true), from_zero(20000, 27, false, 0);
    // After shuffling, starts still gives the number of rows but no longer where their entries
    // lie, which the calls below do not need.
    static Pattern shuffled = half;
    // Equal lengths and equally seeded generators give the same permutation twice, so each row
    // index stays with its column index.
    std::shuffle(shuffled.rows.begin(), shuffled.rows.end(), std::mt19937(1));
    std::shuffle(shuffled.columns.begin(), shuffled.columns.end(), std::mt19937(1));  // alike
    const auto vector = [](const char* name, const Pattern& a, int uses, auto call) {
        const Problem<double> p = {a, 1, 1};
        bench::row(name, p.operations(uses), "double", [=] {
            const int m = p.a.m(), nnz = p.a.entries();
            const double alpha = 2;
            // The range runs over the entries, 1 to nnz, while the matrix products below pass the
            // 16 columns.
            call(&one, &nnz, &m, &m, &alpha, p.values.get(), p.a.rows.data(), p.a.columns.data(), &nnz, p.x.get(),
                 p.y.get());
        });
    };
    const auto matrix = [](const char* name, const Pattern& a, bool by_rows, auto call) {
        const Problem<double> p = {a, 1, 16};
        bench::row(name, p.operations(1), "double", [=] {
            const int m = p.a.m(), n = p.columns, ld = by_rows ? n : m, nnz = p.a.entries();
            const double alpha = 2, beta = 0;
            call(&one, &n, &m, &m, &alpha, p.values.get(), p.a.rows.data(), p.a.columns.data(), &nnz, p.x.get(), &ld,
                 p.y.get(), &ld, &beta);
        });
    };
    vector("d ng", a, 1, zqr_spblas_r7v_dcoo1ng__f__mvout_par);
    vector("d nsl", half, 2, zqr_spblas_r7v_dcoo1nslnf__mvout_par);
    vector("d nsl, shuffled", shuffled, 2, zqr_spblas_r7v_dcoo1nslnf__mvout_par);
    matrix("d ng by columns, 16 columns", a, false, zqr_spblas_r7v_dcoo1ng__f__mmout_par);
    matrix("d ng by rows, 16 columns", from_zero, true, zqr_spblas_r7v_dcoo0ng__c__mmout_par);
}
