/*
 * Compares products of block sparse matrices and vectors with dense arithmetic. For each form of
 * product, `meant` builds the dense matrix that the kernel has to act as, and the test multiplies
 * it by the same x, for block sizes 1 to 9. Smaller tests cover NaN in y, the adding up of partial
 * vectors and the scaling of empty rows of blocks. Comparisons are exact, so the data must not
 * cause rounding.
 */
#include "handles.h"
#include <cmath>

using namespace zqr;

namespace zqr {
// Pastes form and layout into a name such as `ng0`; in the tests, layout 0 holds blocks by rows
// and 1 by columns.
#define MEMBER(l, T, layout, form)                                                                                     \
    void form##layout(int, int, int, int, T, T, T*, const T*, const T*, const int*, const int*, int, int)              \
        asm("zqr_sparse_" #l "_bsr" #layout #form "_n_mv_ker_i4_r7v");
#define OVERLOADS(l, T)                                                                                                \
    MEMBER(l, T, 0, ng) MEMBER(l, T, 1, ng) MEMBER(l, T, 0, nt) MEMBER(l, T, 1, nt) MEMBER(l, T, 0, nsym)              \
    MEMBER(l, T, 1, nsym) MEMBER(l, T, 0, nblt) MEMBER(l, T, 1, nblt) MEMBER(l, T, 0, tblt) MEMBER(l, T, 1, tblt)      \
    MEMBER(l, T, 0, cblt) MEMBER(l, T, 1, cblt)                                                                        \
    void gather(int, int, int, int, const T* const*, T*, T) asm("zqr_sparse_" #l "_gather_sym_part_i4_r7v");
ZQR_SDCZ(OVERLOADS)
extern "C" void zqr_sparse_z_dbsrng__c__gemvout_lb3_i4_r7v(const int*, const int*, const int*, const void*, const void*,
                                                           const void*, const int*, const void*, const void*,
                                                           const double*, double*);
} // namespace zqr

namespace {

template <class T> class Blocks : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Blocks, Types);

// The order matters: these values index the table of kernels, those from `nblt` on go by whole
// blocks, and `forms` is their count.
enum Form { ng, nt, nsym, nblt, tblt, cblt, forms };

// Which part of A a form uses, and how
template <class T> Dense<T> meant(const Dense<T>& a, int size, int form, int kind, bool lower)
{
    Dense<T> b(a.rows, a.columns);
    for (int i = 0; i < a.rows; i++)
        for (int j = 0; j < a.columns; j++) {
            // The first three forms compare single entries, the others blocks. For blocks of 2 and
            // the lower fill, nt drops entry (0, 1), while nblt keeps it because it lies in a
            // diagonal block.
            const bool whole = form >= nblt;
            const int r = whole ? i / size : i, c = whole ? j / size : j;
            // On the diagonal this depends on the fill, which does no harm, as r == c is accepted
            // separately.
            const bool beside = (whole && kind == SPARSE_BLOCK_DIAGONAL) ? false : (c < r) == lower;
            if (form == ng || r == c || beside) b(i, j) = a(i, j);
            else if (form == nsym) b(i, j) = a(j, i);
        }
    return form == tblt || form == cblt ? transposed(b, form == cblt) : b;
}

TYPED_TEST(Blocks, TimesVectors)
{
    using T = TypeParam;
    using Kernel = void(int, int, int, int, T, T, T*, const T*, const T*, const int*, const int*, int, int);
    // `base` selects the layout as well as the first index, so by rows always goes with 0 here and
    // by columns with 1.
    Kernel* const kernels[forms][2] = {{ng0, ng1},     {nt0, nt1},     {nsym0, nsym1},
                                       {nblt0, nblt1}, {tblt0, tblt1}, {cblt0, cblt1}};
    srand(12);
    const T alpha = whole_number<T>(), beta = T(3);
    for (int form = 0; form < forms; form++)
        for (int base : {0, 1})
            for (int size = 1; size <= 9; size++)
                for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
                    for (int kind : {SPARSE_BLOCK_TRIANGULAR, SPARSE_BLOCK_DIAGONAL}) {
                        SCOPED_TRACE(testing::Message()
                                     << "form " << form << " blocks of " << size << " by "
                                     << (base ? "columns" : "rows") << " fill " << fill << " kind " << kind);
                        const int m = 4, n = m * size;
                        Sample<T> a(SPARSE_BSR, base, m, m, size, 60, false);
                        const auto x = random_matrix<T>(n, 1, 100);
                        const auto product = meant(a.a, size, form, kind, fill == SPARSE_LOWER) * x;
                        // These forms yield just the rows they are called for, so the range can be
                        // split and an old y is scaled. In the others a row of blocks contributes
                        // to other rows as well, so they get a y of zeros and the whole range at
                        // once.
                        const bool own_rows = form == ng || form == nt || form == nblt;
                        const sparse_format_data& data = *a->format_data;
                        const auto run = [&](int first, int end, T scale, std::vector<T>& y, int as_kind) {
                            kernels[form][base](first, end, size, base, scale, alpha, y.data(), x.values.data(),
                                                (const T*)data.values, data.start, data.indices, as_kind, fill);
                        };
                        // nt is called as triangular in both rounds. For ng and nsym the expected
                        // product is the same for either kind.
                        const int right_kind = form == nt ? SPARSE_TRIANGULAR : kind;
                        for (T scale : {beta, T(0)}) {
                            std::vector<T> y(n, own_rows ? T(5) : T(0));
                            if (own_rows) run(0, 1, scale, y, right_kind);
                            // As a number, `own_rows` is the first row still to do: 1 after the
                            // call above, otherwise 0.
                            run(own_rows, m, scale, y, right_kind);
                            for (int i = 0; i < n; i++) {
                                T expected = alpha * product(i, 0);
                                if (own_rows) expected += scale * T(5);
                                // For real types cblt is expected to contribute nothing, so y
                                // stays 0.
                                if (form == cblt && !is_complex<T>) expected = T(0);
                                ASSERT_TRUE(y[i] == expected);
                            }
                        }
                        std::vector<T> y(n, T(5));
                        // Neither an empty range nor, below, a kind that the form does not handle
                        // may change y, not even by scaling it.
                        run(2, 2, beta, y, right_kind);
                        if (form != ng && form != nsym) run(0, m, beta, y, SPARSE_SYMMETRIC);
                        ASSERT_EQ(y, std::vector<T>(n, T(5)));
                    }
}

// What an old NaN does: real blocks by columns always read y.
TEST(BlocksByColumns, ReadWhatTheyScale)
{
    const double nan = std::nan(""), a[] = {1, 2, 3, 4}, x[] = {1, 1};
    const int start[] = {0, 1}, column[] = {0};
    double y[] = {nan, nan};
    ng1(0, 1, 2, 0, 0., 1., y, x, a, start, column, 0, 0);
    EXPECT_TRUE(std::isnan(y[0]));
    // By rows a scale of 0 means that y is not read: the sums 1 + 2 and 3 + 4 replace the NaN. By
    // columns 0 * NaN stays NaN.
    ng0(0, 1, 2, 0, 0., 1., y, x, a, start, column, 0, 0);
    EXPECT_TRUE(y[0] == 3 && y[1] == 7);
}

TYPED_TEST(Blocks, PartsAreAdded)
{
    using T = TypeParam;
    const int n = 11;
    const auto a = random_matrix<T>(4, n, 100);
    // Each part is one row of a, which relies on `Dense` storing rows without gaps.
    const T* const parts[] = {&a(0, 0), &a(1, 0), &a(2, 0), &a(3, 0)};
    for (int count = 1; count <= 4; count++)
        for (T beta : {T(0), T(3)}) {
            std::vector<T> y(n, beta == 0 ? T(std::nan("")) : T(5));
            gather(0, count, 1, n - 1, parts, y.data(), beta);
            for (int i = 1; i < n - 1; i++) {
                T expected = beta == 0 ? T(0) : beta * T(5);
                for (int p = 0; p < count; p++) expected += a(p, i);
                ASSERT_TRUE(y[i] == expected);
            }
            // Entries outside the range must keep their old value. NaN is recognised by being
            // unequal to itself.
            ASSERT_TRUE(beta == 0 ? !(y[0] == y[0]) : y[0] == T(5) && y[n - 1] == T(5));
        }
}

TEST(EmptyRows, AreScaled)
{
    // `start` counts from 1: rows of blocks 1 and 3 are empty and row 2 has one block, so only the
    // first and last three numbers of y are doubled.
    const int first = 1, end = 4, size = 3, other = 4, start[] = {1, 1, 2, 2};
    const double beta = 2;
    std::vector<double> y(9, 1);
    const auto scale = [&](const int& order) {
        zqr_sparse_z_dbsrng__c__gemvout_lb3_i4_r7v(&first, &end, &order, nullptr, nullptr, nullptr, start, nullptr,
                                                   nullptr, &beta, y.data());
    };
    // An order other than 3 must leave y unchanged.
    scale(other);
    EXPECT_EQ(y, std::vector<double>(9, 1));
    scale(size);
    EXPECT_EQ(y, (std::vector<double>{2, 2, 2, 1, 1, 1, 2, 2, 2}));
}

} // namespace
