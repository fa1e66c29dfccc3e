/*
 * Runs triangular matrix products through many routines and compares each result with a plain
 * triple loop. A Product holds one case: options, sizes, alpha, A and B. The check function builds
 * such cases, takes the wanted result first, and hands the Product to a callable that fits it to
 * the argument list of one family of routines. Further tests bypass it to cover unpacking, alpha
 * equal to zero, extreme factors and the exact order in which terms are added. The results
 * overwrite B, so whatever is expected has to be computed or copied before a call.
 */
#include "matrices.h"
#include <string>

// The semicolon belongs to the macro, so that uses can follow one another without separators in
// the lists below.
#define NAME(name) extern "C" zqr::Call name;
#define DRIVERS(l, T) NAME(zqr_blas_r7v_x##l##trmm) NAME(zqr_blas_r7v_##l##trmm_l1)
ZQR_SDCZ(DRIVERS)
#define REAL(l, T) \
    NAME(zqr_blas_r7v_##l##trmm_inn) NAME(zqr_blas_r7v_x##l##ptrmm) NAME(zqr_blas_r7v_##l##ptrmm_pst)
ZQR_SD(REAL)
#define LEFT(name) NAME(name##_lln) NAME(name##_llt) NAME(name##_lun) NAME(name##_lut)
LEFT(zqr_blas_r7v_strmml) LEFT(zqr_blas_r7v_dtrmml) LEFT(zqr_blas_r7v_dtrmml2x2)
NAME(zqr_blas_r7v_strmm_l2) NAME(zqr_blas_r7v_dtrmm_l2) NAME(zqr_blas_r7v_ctrmm_l2)
#define COMPLEX(l, T)                                                                                         \
    NAME(zqr_blas_r7v_##l##trmln) NAME(zqr_blas_r7v_##l##trmlt) NAME(zqr_blas_r7v_##l##trmlc)                  \
    NAME(zqr_blas_r7v_##l##trmrn) NAME(zqr_blas_r7v_##l##trmrt) NAME(zqr_blas_r7v_##l##trmrc)
ZQR_CZ(COMPLEX)
extern "C" void zqr_blas_r7v_dptrmm_copya(const char*, const char*, int, int, int, int, const double*, double*, int);

using namespace zqr;

namespace {

// A product, its options being the letters for side, uplo, transa and diag.
template <class T> struct Product {
    // Members are initialised in order of declaration: options, m and n must stay above the
    // members computed from them, and order above a.
    std::string options;
    int m, n;
    bool left = is(&options[0], 'L'), upper = is(&options[1], 'U'), unit = is(&options[3], 'U');
    // A stands on the side that the options name, so it has as many rows as B on the left and as
    // many as B has columns on the right. For B of 2 x 3 that is 2 or 3.
    int order = left ? m : n;
    T alpha = whole_number<T>();
    Matrix<T> a{order, order, upper ? upper_triangle : lower_triangle}, b{m, n};

    Product(std::string options, int m, int n) : options(options), m(m), n(n)
    {
        // A routine may not use the stored diagonal of a unit triangle. It gets nothing() here,
        // while want() counts those entries as 1.
        if (unit) for (int i = 0; i < order; i++) a(i, i) = Matrix<T>::nothing();
        // With alpha zero every product would be zero and the comparison would say little; that
        // case has a test of its own.
        if (alpha == 0) alpha = 2;
    }
    // Reads b, so it must run before the routine under test replaces b by the product.
    Matrix<T> want()
    {
        Matrix<T> w = b;
        const char* trans = is(&options[2], 'N') || is(&options[2], 'C') ? &options[2] : "T";
        // Transposing turns an upper triangle into a lower one. For LUTN upper is true and N is
        // not given, so op(A) is lower; for LLTU both are false, so it is upper.
        const bool op_upper = upper == is(trans, 'N');
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                T sum = 0;
                for (int k = 0; k < order; k++) {
                    // On the left the term is op(A)(i, k) * B(k, j), on the right B(i, k) *
                    // op(A)(k, j).
                    const int row = left ? i : k, column = left ? k : j;
                    if (op_upper ? row > column : row < column) continue;
                    const T f = unit && row == column ? T(1) : a.op(*trans, row, column);
                    sum += left ? f * b(k, j) : b(i, k) * f;
                }
                w(i, j) = alpha * sum;
            }
        return w;
    }
    std::vector<T> packed()
    {
        std::vector<T> p;
        // Columns follow each other without gaps. For order 3 an upper triangle gives a00, a01,
        // a11, a02, a12, a22 and a lower one a00, a10, a20, a11, a21, a22.
        for (int j = 0; j < order; j++)
            for (int i = upper ? 0 : j; i < (upper ? j + 1 : order); i++) p.push_back(a(i, j));
        return p;
    }
};

// `sides` and `transpositions` limit the options.
template <class T, class Call>
void check(const char* name, Call call, const char* sides = "LlRr", const char* transpositions = "NnTC")
{
    for (std::string o : {"LUNN", "llnu", "LUTN", "LLTU", "LUCU", "LLCN",
                          "RUNU", "rlnn", "RUTN", "RLTU", "RUCN", "RLCU"})
        for (auto [order, others] : {std::pair(1, 1), {2, 3}, {3, 17}, {5, 2}, {7, 9}, {12, 33}, {31, 4}, {67, 5},
                                     {130, 6}, {259, 4}}) {
            // strchr tells capitals from small letters, so a caller that wants both forms has to
            // list both, as in "Nn".
            if (!strchr(sides, o[0]) || !strchr(transpositions, o[2])) continue;
            const bool left = is(&o[0], 'L');
            Product<T> p(o, left ? order : others, left ? others : order);
            const auto want = p.want();
            call(p);
            EXPECT_TRUE(p.b == want) << name << ' ' << o << ' ' << p.m << " x " << p.n;
        }
}

template <class T> void check_blas(const char* name, Call* routine)
{
    // Each option is a pointer into one string without a terminator of its own, so a routine has
    // to go by the single letter it points to.
    check<T>(name, [&](Product<T>& p) {
        const char* o = p.options.data();
        routine(o, o + 1, o + 2, o + 3, &p.m, &p.n, &p.alpha, p.a.data(), &p.a.ld, p.b.data(), &p.b.ld);
    });
}

TEST(Trmm, MultipliesByEveryTriangle)
{
#define CHECK(l, T)                                                  \
    check_blas<T>("x" #l "trmm", zqr_blas_r7v_x##l##trmm);           \
    check_blas<T>(#l "trmm_l1", zqr_blas_r7v_##l##trmm_l1);
    ZQR_SDCZ(CHECK)
    check_blas<float>("strmm_l2", zqr_blas_r7v_strmm_l2);
    check_blas<double>("dtrmm_l2", zqr_blas_r7v_dtrmm_l2);
    check_blas<Cx<float>>("ctrmm_l2", zqr_blas_r7v_ctrmm_l2);
    check_blas<float>("strmm_inn", zqr_blas_r7v_strmm_inn);
    check_blas<double>("dtrmm_inn", zqr_blas_r7v_dtrmm_inn);
}

template <class T> void check_left(const char* name, Call* upper, Call* lower, const char* transpositions)
{
    // These routines take only diag as an option. The function chosen settles uplo, the limits
    // passed to check settle side and transposition.
    check<T>(name, [&](Product<T>& p) {
        (p.upper ? upper : lower)(&p.options[3], &p.m, &p.n, &p.alpha, p.a.data(), &p.a.ld, p.b.data(), &p.b.ld);
    }, "Ll", transpositions);
}
template <class T> void check_flags(const char* name, Call* left, Call* right, const char* transpositions)
{
    check<T>(name, [&](Product<T>& p) {
        // Here uplo and diag travel as integers behind the other arguments, and the second is 1
        // when the diagonal is stored, the reverse of unit.
        const int upper = p.upper, nounit = !p.unit;
        (p.left ? left : right)(&p.m, &p.n, &p.alpha, p.a.data(), &p.a.ld, p.b.data(), &p.b.ld, &upper, &nounit);
    }, "LlRr", transpositions);
}

TEST(Trmm, DiagonalBlocksMultiplyWhatTheirNamesSay)
{
// For real numbers the conjugate transpose equals the transpose, so one routine answers for both T
// and C. The complex routines below have one for each.
#define CHECK_LEFT(T, name)                                                                     \
    check_left<T>(#name "_?n", zqr_blas_r7v_##name##_lun, zqr_blas_r7v_##name##_lln, "Nn");     \
    check_left<T>(#name "_?t", zqr_blas_r7v_##name##_lut, zqr_blas_r7v_##name##_llt, "TC");
    CHECK_LEFT(float, strmml) CHECK_LEFT(double, dtrmml) CHECK_LEFT(double, dtrmml2x2)
#define CHECK_COMPLEX(l, T)                                                                     \
    check_flags<T>(#l "trm?n", zqr_blas_r7v_##l##trmln, zqr_blas_r7v_##l##trmrn, "Nn");         \
    check_flags<T>(#l "trm?t", zqr_blas_r7v_##l##trmlt, zqr_blas_r7v_##l##trmrt, "T");          \
    check_flags<T>(#l "trm?c", zqr_blas_r7v_##l##trmlc, zqr_blas_r7v_##l##trmrc, "C");
    ZQR_CZ(CHECK_COMPLEX)
}

template <class T> void check_packed(const char* name, Call* routine)
{
    check<T>(name, [&](Product<T>& p) {
        const char* o = p.options.data();
        // The packed copy replaces A and its leading dimension; it has to outlive the call, which
        // gets just a pointer.
        const auto ap = p.packed();
        routine(o, o + 1, o + 2, o + 3, &p.m, &p.n, &p.alpha, ap.data(), p.b.data(), &p.b.ld);
    });
}

TEST(PackedTrmm, MultipliesWithAndWithoutMemory)
{
    for (bool refused : {false, true}) {
        // This limit is shared state outside the test. The wanted results are the same at 0 and at
        // INT_MAX, so the routines must manage either way.
        memory::left = refused ? 0 : INT_MAX;
        check_packed<float>("xsptrmm", zqr_blas_r7v_xsptrmm);
        check_packed<double>("xdptrmm", zqr_blas_r7v_xdptrmm);
    }
    // The loop ends with the limit at 0, so it has to be lifted again for the calls below and for
    // tests that run later.
    memory::left = INT_MAX;
    check_packed<float>("sptrmm_pst", zqr_blas_r7v_sptrmm_pst);
    check_packed<double>("dptrmm_pst", zqr_blas_r7v_dptrmm_pst);
}

TEST(PackedTrmm, CutsLongTriangles)
{
    // An order of 1200 is far above the 259 that check reaches. The four cases cover both sides,
    // both triangles and both transpositions.
    for (const char* o : {"LUNN", "LLTN", "RLNN", "RUTU"}) {
        Product<double> p(o, *o == 'L' ? 1200 : 4, *o == 'L' ? 4 : 1200);
        const auto want = p.want();
        const auto packed = p.packed();
        zqr_blas_r7v_xdptrmm(o, o + 1, o + 2, o + 3, &p.m, &p.n, &p.alpha, packed.data(), p.b.data(), &p.b.ld);
        EXPECT_TRUE(p.b == want) << o;
    }
}

TEST(PackedTrmm, UnpacksBlocks)
{
    using Numbers = std::vector<double>;
    const Numbers packed = {1, 2, 3, 4, 5, 6};
    const auto copy = [&](const char* options, int rectangle, int distance, int rows, int columns, int from) {
        // The sevens show which places stay unwritten. The target has three rows to a column,
        // whatever the block's size.
        Numbers to(9, 7);
        const double* block = &packed[from];
        zqr_blas_r7v_dptrmm_copya(options, options + 1, rectangle, distance, rows, columns, block, to.data(), 3);
        return to;
    };
    // The distance leads from one column to the next and grows by one in an upper triangle:
    // columns start at places 0, 1 and 3. The other half is filled with zeros.
    EXPECT_EQ(copy("UN", 0, 1, 3, 3, 0), (Numbers{1, 0, 0, 2, 3, 0, 4, 5, 6}));
    // In a lower triangle the distance shrinks: from place 0 to 3, then to 5. The stored diagonal
    // 1, 4, 6 gives way to ones.
    EXPECT_EQ(copy("lu", 0, 3, 3, 3, 0), (Numbers{1, 2, 3, 0, 1, 5, 0, 0, 1}));
    // A rectangle is copied as it is: the 3 lies on the diagonal of the whole matrix and is kept
    // in spite of U. Columns start at places 1 and 3.
    EXPECT_EQ(copy("UU", 1, 2, 2, 2, 1), (Numbers{2, 3, 7, 4, 5, 7, 7, 7, 7}));
    // The last row of the lower triangle, at places 2 and 4; the rows below it keep their sevens.
    EXPECT_EQ(copy("LU", 1, 2, 1, 2, 2), (Numbers{3, 7, 7, 5, 7, 7, 7, 7, 7}));
}

TEST(Trmm, AlphaZeroClearsWithoutReading)
{
    // A negative zero has to count as zero too. B starts as NaN, which a multiplication by alpha
    // would keep, and the null pointer for A allows no read.
    const double nan = NAN, zero = -0.0;
    const int n = 5, none = 0;
    for (Call* f : {zqr_blas_r7v_xdtrmm, zqr_blas_r7v_xdptrmm}) {
        std::vector<double> b(n * n, nan);
        const auto call = [&](const int* columns) {
            if (f == zqr_blas_r7v_xdtrmm) f("L", "U", "N", "N", &n, columns, &zero, nullptr, &n, b.data(), &n);
            else f("L", "U", "N", "N", &n, columns, &zero, nullptr, b.data(), &n);
        };
        // Without columns nothing may be written, so the NaN stays.
        call(&none);
        EXPECT_TRUE(std::isnan(b[0]));
        call(&n);
        EXPECT_EQ(b, std::vector<double>(n * n, 0));
    }
}

// What A and B have in common may be too large or too small for a number.
TEST(Trmm, AlphaMultipliesBFirst)
{
    const int n = 5;
    // In the first case a * b would be 1e40, beyond a float, but alpha * b is 1e-5 and times a
    // gives 1e20. In the second a * b would be 1e-50 and vanish, while alpha * b is 1.
    const struct { float alpha, a, b; } factors[] = {{1e-20f, 1e25f, 1e15f}, {1e25f, 1e-25f, 1e-25f}};
    for (auto [alpha, x, y] : factors)
        for (const char* o : {"LUN", "LLT", "RLN", "RUT"})
            for (bool packed : {false, true}) {
                std::vector<float> a(packed ? n * (n + 1) / 2 : n * n, x), b(n * n, y);
                if (packed) zqr_blas_r7v_xsptrmm(o, o + 1, o + 2, "N", &n, &n, &alpha, a.data(), b.data(), &n);
                else zqr_blas_r7v_xstrmm(o, o + 1, o + 2, "N", &n, &n, &alpha, a.data(), &n, b.data(), &n);
                // The entry that meets a full row or column of the triangle sums n equal terms and
                // is the largest, so dividing by one term gives 5. That term also starts with
                // alpha * y to stay in range.
                const float most = *std::max_element(b.begin(), b.end());
                EXPECT_NEAR(most / (alpha * y * x), n, 1e-5) << o << packed;
            }
}

// A product of two such numbers can need more bits than a double has, so a different order of
// additions can show in the last bits.
double fraction() { return rand() * 0x1p-31; }

// The two sums of an even and an odd lane start with the terms of the pair itself.
TEST(Trmm, LeftBlocksSumInLanes)
{
    const int m = 9, n = 1;
    const double one = 1;
    std::vector<double> a(m * m), b(m);
    std::generate(a.begin(), a.end(), fraction), std::generate(b.begin(), b.end(), fraction);
    auto x = b;
    zqr_blas_r7v_dtrmml_lln("N", &m, &n, &one, a.data(), &m, x.data(), &m);
    for (int i = 1; i < m; i++) {
        // Rows pair up as 1 and 2, 3 and 4, up to 7 and 8; row 0 stands alone and is not compared.
        // For row 4 the pair starts at 3, even sums columns 4, 3 and 0, odd has column 1, and
        // column 2 is added at the end.
        const int pair = i - 1 + i % 2;  // its first row
        double even = a[i + i * m] * b[i], odd = 0;
        if (i > pair) even += a[i + pair * m] * b[pair];
        for (int k = 0; k + 1 < pair; k += 2) even += a[i + k * m] * b[k], odd += a[i + (k + 1) * m] * b[k + 1];
        double sum = even + odd;
        if (pair % 2) sum += a[i + (pair - 1) * m] * b[pair - 1];
        EXPECT_EQ(x[i], sum) << i;
    }
}

// A pair of rows adds what it has itself to the sum of the rest.
TEST(PackedTrmm, OwnTermsComeLast)
{
    const int m = 6, n = 1;
    const double one = 1;
    std::vector<double> a(m * (m + 1) / 2), b(m);
    std::generate(a.begin(), a.end(), fraction), std::generate(b.begin(), b.end(), fraction);
    auto x = b;
    zqr_blas_r7v_dptrmm_pst("L", "U", "T", "N", &m, &n, &one, a.data(), x.data(), &m);
    // The last packed column starts at place 15. Transposed, it is the row of op(A) that gives
    // x[5], with its terms 4 and 5 belonging to the pair itself.
    const double* last = &a[m * (m - 1) / 2];
    const double sum = (last[0] * b[0] + last[2] * b[2]) + (last[1] * b[1] + last[3] * b[3]);
    EXPECT_EQ(x[5], last[5] * b[5] + (last[4] * b[4] + sum));
}

TEST(Trmm, RightBlocksAddColumnsInOrder)
{
    const int m = 3, n = 6;
    const double alpha = fraction();
    std::vector<double> a(n * n), b(m * n);
    std::generate(a.begin(), a.end(), fraction), std::generate(b.begin(), b.end(), fraction);
    for (const char* trans : {"N", "T"}) {
        const char* uplo = *trans == 'N' ? "U" : "L";  // columns before j, from the first or from the nearest
        auto x = b;
        zqr_blas_r7v_dtrmm_inn("R", uplo, trans, "N", &m, &n, &alpha, a.data(), &n, x.data(), &m);
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                // The sum starts with the column's own term, and alpha meets the entry of A before
                // that of B. For j = 3 the columns 0, 1, 2 follow without transposition, and 2, 1,
                // 0 with it.
                double sum = alpha * a[j + j * n] * b[i + j * m];
                for (int l = 0; l < j; l++) {
                    const int k = *trans == 'N' ? l : j - 1 - l;
                    sum += alpha * a[*trans == 'N' ? k + j * n : j + k * n] * b[i + k * m];
                }
                EXPECT_EQ(x[i + j * m], sum) << trans << i << j;
            }
    }
}
} // namespace
