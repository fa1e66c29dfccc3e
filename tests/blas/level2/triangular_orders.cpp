// The last bits: in which order triangular products and solves add has never changed for their callers.
#include "triangular.h"

// Pins the exact rounding of the triangular routines: floating-point addition is not associative,
// so the order of the terms shows in the last bits. Each case names one element of a result and
// spells its sum as a small expression. check runs the routine, evaluate replays the expression in
// the same type, and the two must be equal, not merely near. A last test covers complex division
// at extreme sizes.
#define DECLARE_ALL(l, T)                                                                                        \
    DECLARE(zqr_blas_r7v_##l##trmv_in) DECLARE(zqr_blas_r7v_##l##tpmv) DECLARE(zqr_blas_r7v_##l##tpsv)           \
    DECLARE(zqr_blas_r7v_##l##tbmv) DECLARE(zqr_blas_r7v_##l##tbsv)
ZQR_SDCZ(DECLARE_ALL)
DECLARE(zqr_blas_r7v_strsv) DECLARE(zqr_blas_r7v_xdtrsv) DECLARE(zqr_blas_r7v_ctrsv) DECLARE(zqr_blas_r7v_ztrsv)
DECLARE(zqr_blas_r7v_ctbmv_f) DECLARE(zqr_blas_r7v_ztbmv_f) DECLARE(zqr_blas_r7v_ctbsv_f)

namespace {

// Adds up "(1+2+3)+(4+5)" from left to right. term(c) is the value of a sign, where 10 is 'a'.
template <class T, class Term> T evaluate(const char*& text, Term term)
{
    // Reads one sign or a whole bracket. The inner call stops at ')' because that is neither + nor
    // -, and the step after it skips the bracket.
    const auto operand = [&]() -> T {
        if (*text != '(') return term(*text++);
        const T sum = evaluate<T>(++text, term);
        text++;
        return sum;
    };
    T sum = operand();
    while (*text == '+' || *text == '-') sum = *text++ == '+' ? sum + operand() : sum - operand();
    return sum;
}

struct Case {
    Shape shape;
    // The shifts go to the constructors of the matrix and the vector. element counts from 1, like
    // the signs in sum, and is the only element compared.
    int inc, shift_a, shift_x, element;
    // Of the products with the elements of x named, counted from 1; 'B' is a right-hand side, '0' is 0.
    const char* sum;
};

template <class T> void check(Routine* routine, bool solve, std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        // Two different orders can round to the same bits, so a single match would prove little.
        for (int repeat = 0; repeat < 20; repeat++) {
            Triangular<T> a(c.shape, c.shift_a);
            Strided<T> x(c.shape.n, c.inc, c.shift_x);
            std::vector<T> given;
            for (int i = 0; i < c.shape.n; i++) given.push_back(x[i]);
            a.call(routine, x.data(), c.inc);
            const int i = c.element - 1;
            // evaluate moves its argument along, so it gets a copy and c.sum stays whole for the
            // message.
            const char* text = c.sum;
            const T want = evaluate<T>(text, [&](char sign) {
                if (sign == 'B') return given[i];
                if (sign == '0') return T(0);
                // '1' is index 0, '9' is 8 and 'a' is 9, so 'e' means the fourteenth element.
                const int j = sign >= 'a' ? sign - 'a' + 9 : sign - '1';
                // Substitution uses elements already solved, which stand in x after the call. A
                // product uses the values from before it.
                const T xj = solve ? x[j] : given[j];
                // A unit diagonal contributes x[j] without a multiplication. Division has no sign
                // here, so the solve cases all have a unit diagonal.
                return i == j && c.shape.diag != 'N' ? xj : a(i, j) * xj;
            });
            ASSERT_TRUE(x[i] == want) << "type of " << sizeof(T) << " bytes, form " << c.shape.form << ' '
                                      << c.shape.uplo << c.shape.trans << c.shape.diag << " increment " << c.inc
                                      << ", element " << c.element << " is not " << c.sum;
        }
    }
}

constexpr auto full = Storage::full, packed = Storage::packed, band = Storage::band;

} // namespace

TEST(TriangularOrders, FullProducts)
{
    // The first three cases differ only in shift_a. With 0, terms 1 to 4 alternate between two
    // partial sums and 5 is left over; with 8, term 1 is taken alone before the alternation
    // starts; with 4 there is one running sum.
    check<double>(zqr_blas_r7v_dtrmv_in, false, {
        {{full, 'U', 'T', 'N', 9, 0, 10}, 1, 0, 0, 9, "(9+8+7+6+1+3)+(2+4)+5"},
        {{full, 'U', 'T', 'N', 9, 0, 10}, 1, 8, 0, 9, "(9+8+7+6+1+2+4)+(3+5)"},
        {{full, 'U', 'T', 'N', 9, 0, 10}, 1, 4, 0, 9, "9+8+7+6+1+2+3+4+5"},
        {{full, 'U', 'T', 'N', 6, 0, 6}, 2, 0, 0, 6, "(6+1+3)+(2+4)+5"},
        {{full, 'U', 'N', 'N', 9, 0, 10}, 1, 0, 8, 1, "1+2+3+4+5+6+7+8+9"},
        {{full, 'L', 'N', 'U', 9, 0, 10}, 1, 0, 8, 9, "9+8+7+6+5+4+3+2+1"},
    });
    check<float>(zqr_blas_r7v_strmv_in, false, {
        {{full, 'L', 'T', 'N', 9, 0, 12}, 1, 0, 0, 1, "(1+2+3+4+5+7)+(6+8)+9"},
        {{full, 'L', 'T', 'N', 9, 0, 12}, 2, 0, 0, 1, "1+2+3+4+5+6+7+8+9"},
    });
    // The diagonal term moves: in the first pair, 1 comes first with 'N' and last with 'U'. For
    // the lower unit matrix, increment -1 instead of 1 moves term 4 from second to last.
    check<Cx<float>>(zqr_blas_r7v_ctrmv_in, false, {
        {{full, 'U', 'N', 'N', 4}, 1, 0, 0, 1, "1+2+3+4"}, {{full, 'U', 'N', 'U', 4}, 1, 0, 0, 1, "2+3+4+1"},
        {{full, 'L', 'N', 'N', 4}, 1, 0, 0, 4, "3+2+1+4"}, {{full, 'L', 'N', 'U', 4}, 1, 0, 0, 4, "3+4+2+1"},
        {{full, 'L', 'N', 'U', 4}, -1, 0, 0, 4, "3+2+1+4"},
        {{full, 'U', 'C', 'N', 8, 0, 9}, 1, 0, 0, 8, "(8+7+6+5+1+3)+(2+4)"},
        {{full, 'U', 'C', 'N', 8, 0, 9}, 3, 8, 0, 8, "8+7+6+5+1+2+3+4"},
    });
    check<Cx<double>>(zqr_blas_r7v_ztrmv_in, false, {
        {{full, 'L', 'N', 'U', 4}, 1, 0, 0, 4, "3+2+1+4"}, {{full, 'U', 'T', 'N', 5}, 1, 0, 0, 5, "5+4+3+2+1"},
    });
}

TEST(TriangularOrders, PackedProducts)
{
    // The call has no leading dimension for packed storage, so shift_a is what moves the columns.
    // For element 8, shift 0 takes term 1 alone first, while shift 8 alternates from term 1 and
    // leaves 7 over.
    check<double>(zqr_blas_r7v_dtpmv, false, {
        {{packed, 'U', 'N', 'N', 5}, 1, 0, 0, 1, "2+3+4+1+5"}, {{packed, 'U', 'N', 'N', 5}, 2, 0, 0, 1, "1+2+3+4+5"},
        {{packed, 'L', 'N', 'N', 9}, 1, 8, 0, 9, "2+3+4+5+(6+7+8+9)+1"},
        {{packed, 'U', 'T', 'N', 11}, 1, 0, 0, 8, "(8+1+2+4+6)+(3+5+7)"},
        {{packed, 'U', 'T', 'N', 11}, 1, 8, 0, 8, "(8+1+3+5)+(2+4+6)+7"},
        {{packed, 'U', 'T', 'N', 4}, 1, 0, 0, 4, "2+3+4+1"}, {{packed, 'U', 'T', 'U', 4}, 1, 0, 0, 4, "4+2+3+1"},
        {{packed, 'U', 'T', 'N', 4}, 2, 0, 0, 4, "1+2+3+4"}, {{packed, 'U', 'T', 'U', 4}, 2, 0, 0, 3, "3+1+2"},
    });
    check<float>(zqr_blas_r7v_stpmv, false, {
        {{packed, 'L', 'T', 'N', 13}, 1, 0, 0, 4, "(4+5+6+7+8+a)+(9+b)+c+d"},
        {{packed, 'L', 'T', 'N', 13}, -1, 0, 0, 4, "(4+5+6+7+8+a)+(9+b)+c+d"},
    });
    // With increment 1, transposed products of order 8 add two blocks of four as subtotals. The
    // first is (1+3)+(2+4) with shift_a 0 but 1+2+3+4 with 8.
    check<Cx<float>>(zqr_blas_r7v_ctpmv, false, {
        {{packed, 'U', 'N', 'N', 4}, 1, 0, 0, 1, "1+(2+3+4)"},
        {{packed, 'U', 'N', 'N', 7}, 2, 0, 0, 1, "(3+4)+(1+2)+5+6+7"},
        {{packed, 'L', 'N', 'N', 5}, 1, 0, 0, 5, "2+3+4+5+1"},
        {{packed, 'U', 'T', 'N', 8}, 2, 0, 0, 8, "(5+6+7+8+4+2)+(3+1)"},
        {{packed, 'U', 'T', 'N', 8}, 2, 0, 0, 5, "(5+4+2)+(3+1)"},
        {{packed, 'U', 'C', 'N', 9}, 2, 0, 0, 9, "(6+7+8+9+5+3)+(4+2)+1"},
        {{packed, 'U', 'T', 'N', 8}, 1, 0, 0, 8, "((1+3)+(2+4))+((5+7)+(6+8))"},
        {{packed, 'U', 'T', 'N', 8}, 1, 8, 0, 8, "(1+2+3+4)+((5+7)+(6+8))"},
        {{packed, 'U', 'C', 'N', 8}, 1, 0, 0, 8, "((1+3)+(2+4))+(6+7+8+5)"},
        {{packed, 'U', 'T', 'U', 8}, 1, 0, 0, 8, "((1+3)+(2+4))+(8+6+7+5)"},
        {{packed, 'U', 'T', 'N', 8}, 1, 0, 0, 7, "(6+7)+((1+3)+(2+4))+5"},
        {{packed, 'U', 'T', 'N', 7}, 1, 0, 0, 3, "3+1+2"},
        {{packed, 'L', 'T', 'N', 12}, 1, 8, 0, 1, "(1+2+3+4+5+7+9+b)+(6+8+a+c)"},
        {{packed, 'L', 'T', 'N', 12}, 1, 0, 0, 1, "(1+2+3+4+5+6+8+a)+(7+9+b)+c"},
    });
    check<Cx<double>>(zqr_blas_r7v_ztpmv, false, {
        {{packed, 'U', 'N', 'N', 8}, 1, 0, 0, 1, "5+6+7+8+(2+3+4+1)"},
        {{packed, 'U', 'N', 'N', 5}, 2, 0, 0, 1, "1+2+3+4+5"},
        {{packed, 'L', 'N', 'N', 4}, 1, 0, 0, 4, "2+3+4+1"}, {{packed, 'L', 'N', 'U', 4}, 1, 0, 0, 4, "2+3+1+4"},
        {{packed, 'L', 'N', 'N', 4}, 2, 0, 0, 4, "1+2+3+4"}, {{packed, 'U', 'T', 'U', 4}, 1, 0, 0, 4, "4+2+3+1"},
    });
}

TEST(TriangularOrders, BandProducts)
{
    // Three off-diagonals leave at most four terms, so element 7 uses 4 to 7. Elements 4, 7 and 10
    // of the same product each add in a different order.
    check<double>(zqr_blas_r7v_dtbmv, false, {
        {{band, 'L', 'N', 'N', 10, 3}, 1, 0, 0, 4, "4+2+3+1"}, {{band, 'L', 'N', 'N', 10, 3}, 2, 0, 0, 4, "4+3+2+1"},
        {{band, 'L', 'N', 'N', 10, 3}, 1, 0, 0, 7, "7+6+4+5"}, {{band, 'L', 'N', 'N', 10, 3}, 1, 0, 0, 10, "a+9+8+7"},
        {{band, 'U', 'N', 'U', 10, 3}, 1, 0, 0, 4, "4+5+6+7"},
        {{band, 'U', 'T', 'N', 14, 5, 6}, 1, 0, 0, 6, "(6+1+3)+(2+4)+5"},
        {{band, 'U', 'T', 'N', 14, 5, 6}, 1, 8, 0, 6, "(6+1+2+4)+(3+5)"},
        {{band, 'U', 'T', 'N', 14, 5, 6}, 2, 0, 0, 14, "(e+d+b)+(c+a)+9"},
    });
    check<float>(zqr_blas_r7v_stbmv, false, {{{band, 'U', 'T', 'N', 14, 8}, 2, 0, 0, 14, "e+d+c+b+a+9+8+7+6"}});
    // The leading dimension alone switches the grouping, in opposite ways: the transposed lower
    // band has two partial sums with 5 and one with 6, the conjugated upper band two with 6 and
    // one with 5.
    check<Cx<float>>(zqr_blas_r7v_ctbmv_f, false, {
        {{band, 'L', 'T', 'N', 8, 7}, 2, 0, 0, 1, "(1+(2+3))+(4+5)+(6+7)+8"},
        {{band, 'L', 'T', 'N', 9, 4, 5}, 1, 0, 0, 1, "(1+2+4)+(3+5)"},
        {{band, 'L', 'T', 'N', 9, 4, 6}, 1, 0, 0, 1, "1+2+3+4+5"},
        {{band, 'U', 'C', 'N', 9, 4, 6}, 1, 0, 0, 9, "(9+5+7)+(6+8)"},
        {{band, 'U', 'C', 'N', 9, 4, 5}, 1, 0, 0, 9, "9+5+6+7+8"},
        {{band, 'L', 'N', 'N', 9, 3}, 1, 0, 0, 5, "5+3+4+2"},
    });
    check<Cx<double>>(zqr_blas_r7v_ztbmv_f, false, {
        {{band, 'L', 'T', 'N', 8, 7}, -1, 0, 0, 1, "1+(2+3)+(4+5)+(6+7)+8"},
        {{band, 'U', 'T', 'N', 8, 7}, 1, 0, 0, 8, "8+1+2+3+4+5+6+7"},
    });
}

TEST(TriangularOrders, Solves)
{
    // The 0 starts a second partial sum beside the one from B; they are joined before any leftover
    // term. The upper order 5 does this with shift_x 0 and not 8, the lower one the other way
    // round. Order 6 does it with leading dimension 8 and not 7.
    check<double>(zqr_blas_r7v_xdtrsv, true, {
        {{full, 'U', 'T', 'U', 5}, 1, 0, 0, 5, "(B-1-3)+(0-2-4)"}, {{full, 'U', 'T', 'U', 5}, 1, 0, 8, 5, "B-1-2-3-4"},
        {{full, 'U', 'T', 'U', 6, 0, 8}, 1, 0, 0, 6, "(B-1-3)+(0-2-4)-5"},
        {{full, 'U', 'T', 'U', 6, 0, 7}, 1, 0, 0, 6, "B-1-2-3-4-5"},
        {{full, 'L', 'T', 'U', 6}, 1, 0, 0, 1, "(B-6-4)+(0-5-3)-2"},
        {{full, 'L', 'T', 'U', 7}, 2, 0, 0, 2, "(B-7-5)+(0-6-4)-3"},
        {{full, 'L', 'T', 'U', 5}, 1, 0, 8, 1, "(B-2-4)+(0-3-5)"}, {{full, 'L', 'T', 'U', 5}, 1, 0, 0, 1, "B-2-3-4-5"},
        {{full, 'U', 'N', 'U', 5}, 1, 0, 0, 1, "B-5-4-3-2"},
        {{full, 'L', 'N', 'U', 9}, 1, 0, 0, 9, "B-1-2-3-4-5-6-7-8"},
    });
    check<float>(zqr_blas_r7v_strsv, true, {{{full, 'L', 'T', 'U', 8}, 1, 0, 0, 2, "B-8-7-6-5-4-3"}});
    // The double solve of this shape subtracts 5 first. Subtracting 2 first is possible only when
    // elements 2 to 5 are all solved, so this order gathers the row at the end.
    check<Cx<double>>(zqr_blas_r7v_ztrsv, true, {{{full, 'U', 'N', 'U', 5}, 1, 0, 0, 1, "B-2-3-4-5"}});
    check<double>(zqr_blas_r7v_dtpsv, true, {
        {{packed, 'L', 'T', 'U', 8}, 1, 0, 0, 4, "(B-8-6)+(0-7-5)"},
        {{packed, 'U', 'N', 'U', 5}, 2, 0, 0, 1, "B-2-3-4-5"},
    });
    check<float>(zqr_blas_r7v_stpsv, true, {{{packed, 'L', 'T', 'U', 8}, 1, 0, 0, 4, "B-8-7-6-5"}});
    check<Cx<float>>(zqr_blas_r7v_ctpsv, true, {
        {{packed, 'U', 'C', 'U', 8}, 2, 0, 0, 5, "(B-1-3)+(0-2-4)"},
        {{packed, 'U', 'C', 'U', 8}, 2, 8, 0, 5, "B-1-2-3-4"},
    });
    // Increment 1 subtracts the nearest element first, increment 2 the farthest.
    check<Cx<double>>(zqr_blas_r7v_ztpsv, true, {
        {{packed, 'U', 'N', 'U', 5}, 1, 0, 0, 1, "B-2-3-4-5"}, {{packed, 'U', 'N', 'U', 5}, 2, 0, 0, 1, "B-5-4-3-2"},
    });
    check<double>(zqr_blas_r7v_dtbsv, true, {
        {{band, 'L', 'T', 'U', 8, 3}, 1, 0, 0, 5, "(B-8-7)-6"}, {{band, 'L', 'T', 'U', 8, 3}, 1, 0, 0, 4, "B-7-6-5"},
        {{band, 'U', 'T', 'U', 8, 3, 4}, 1, 0, 0, 4, "B-2-3-1"},
        {{band, 'U', 'T', 'U', 9, 5, 6}, 1, 0, 0, 6, "(B-2-4)+(0-3-5)-1"},
    });
    // The first shape is also the last one of the double cases, but here the two partial sums
    // appear with shift_x 8 instead of 0.
    check<Cx<float>>(zqr_blas_r7v_ctbsv_f, true, {
        {{band, 'U', 'T', 'U', 9, 5, 6}, 1, 0, 8, 6, "(B-2-4)+(0-3-5)-1"},
        {{band, 'U', 'T', 'U', 9, 5, 6}, 1, 0, 0, 6, "B-2-3-4-5-1"},
        {{band, 'L', 'N', 'U', 8, 3}, 1, 0, 0, 5, "B-2-3-4"},
    });
}

// A diagonal whose square no number of its own type holds, and quotients rounded once.
TEST(TriangularOrders, ComplexQuotients)
{
    const int one = 1;
    // Squared in float, 1e-30 vanishes to 0 and 1e30 overflows. In double the squares fit, and the
    // size cancels from the quotient, which is near 1.757 + 0.729i each time.
    for (float size : {1e-30f, 1.5f, 1e30f}) {
        const Cx<float> a = {size, -size / 3};
        Cx<float> x = {2 * size, size / 7};
        const Cx<double> p = {x.re, x.im}, q = {a.re, a.im};
        const double m = q.re * q.re + q.im * q.im;
        zqr_blas_r7v_ctrsv("U", "N", "N", &one, &a, &one, &x, &one);
        EXPECT_EQ(x.re, (float)((p.re * q.re + p.im * q.im) / m));
        EXPECT_EQ(x.im, (float)((p.im * q.re - p.re * q.im) / m));
    }
    // The square, 1e400, overflows double too, so the answer is worked out by hand. 'C' conjugates
    // the diagonal: 1e200 / (1e200 - 1e200i) is (1 + i) / 2. Without the conjugate, im would be
    // -0.5.
    Cx<double> a = {1e200, 1e200}, x = {1e200, 0};
    zqr_blas_r7v_ztrsv("L", "C", "N", &one, &a, &one, &x, &one);
    EXPECT_EQ(x.re, 0.5);
    EXPECT_EQ(x.im, 0.5);
}
