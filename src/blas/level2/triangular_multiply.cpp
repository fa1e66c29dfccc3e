// x := op(A) x for a triangle in full or packed storage.
#include "blas/level2/triangular_blocks.h"

// Multiplies a vector in place by a triangular matrix or its transpose, in full or packed storage.
// A large full matrix is cut by multiply_by_blocks: gemv takes the rectangles, and the squares on
// the diagonal go to the same loops that take a packed matrix whole. Those loops reach the matrix
// through `column`, while the tables of FullStorage and PackedStorage fix the order of additions
// at compile time. Both loops walk in the direction that leaves elements of x alone while they are
// still needed as input.
#define GEMV(l, T) extern "C" blas::Gemv<T> zqr_blas_r7v_x##l##gemv;
namespace zqr::blas {
ZQR_SDCZ(GEMV)
}
#undef GEMV

namespace zqr::blas {
namespace {

// How A x adds. The rounding follows from these tables alone.
struct Product {
    int width;
    Odd odd;
    Orders rows;  // outside the block
    Triangle triangle;
};
// How op(A) x adds.
struct Dots {
    int width;
    int guide;  // the column of a block whose address tells where whole registers begin, or one of these:
    enum { singly = -1, from_below = -2 };
    Triangle triangle;  // 's' is what the rows outside the block gave; else they come last
};

// The size alone would not do, since a double has 8 bytes too.
template <class T> constexpr bool single_complex = is_complex<T> && sizeof(T) == 8;

struct FullStorage {
    template <class T> static constexpr Product product(bool upper, bool contiguous)
    {
        Product p = {4, Odd::first, upper ? Orders("y0123") : Orders("y3210"), upper ? downwards : upwards};
        // Row 0 is the row of an upper block with all four terms; in a lower block it is row 3.
        // Only that longest row departs from the common order here.
        if (is_complex<T> && upper) p.triangle.unit[0] = "1230";
        if (is_complex<T> && !upper) {
            p.triangle.given[3] = "2103";
            if (!contiguous || !single_complex<T>) p.triangle.unit[3] = "2103";
        }
        return p;
    }
    template <class T> static constexpr Dots dots(bool upper, bool contiguous)
    {
        const Triangle triangle = upper ? upwards : downwards;
        if (!is_complex<T> && !contiguous) return {1, sizeof(T) == 4 ? Dots::singly : 0, triangle};
        return {4, upper ? 0 : 3, triangle};
    }
};

struct PackedStorage {
    template <class T> static constexpr Product product(bool upper, bool contiguous)
    {
        if (upper && !contiguous && single_complex<T>) return {2, Odd::last, "01y", downwards};
        Product p = {4, Odd::last, "0123y", downwards};
        // Row r of a lower block has r + 1 terms, so row 2 adds those of columns 0, 1 and 2.
        if (!upper) p.triangle = {{"0", "01", "012", "0123"}, {"0", "01", "012", "0123"}};
        if (upper && contiguous) p.triangle.given[0] = p.triangle.unit[0] = "1230";
        if (!upper && contiguous && sizeof(T) == 16) p.triangle.given[3] = "1230", p.triangle.unit[3] = "1203";
        return p;
    }
    template <class T> static constexpr Dots dots(bool upper, bool contiguous)
    {
        if (!upper) return {4, sizeof(T) == 4 ? 3 : contiguous ? 2 : 1, downwards};
        if (!contiguous) {
            const int guide = single_complex<T> ? Dots::from_below : 3;
            return {4, guide, {{"0", "01", "012", "0123"}, {"0", "10", "201", "3012"}}};
        }
        if (!single_complex<T>) return {4, 3, {{"0", "10", "210", "1230"}, {"0", "10", "210", "3120"}}};
        // The leading 's' makes multiply_transposed sum the outside rows before it adds the
        // triangle. Row 1, "1s0", then takes term 1, the outside sum and term 0.
        return {4, 3, {{"s0", "1s0", "12s0", "s+02p"}, {"s0", "1s0", "12s0", "s+3120"}}};
    }
};

template <Product how, bool upper, bool contiguous, class T, class Column>
void multiply(int n, bool unit, Column column, T* x, int step)
{
    const int inc = contiguous ? 1 : step;
    // Upper goes from the first column up, lower from the last one down. A block adds to rows
    // whose own columns are done, and its x is still the old one. With n = 8 and upper, the block
    // at 4 adds to rows 0 to 3 after the block at 0 has replaced them.
    walk<how.width, 4>(n, upper, how.odd, [&](auto width, int j) {
        const int from = upper ? 0 : j + width, to = upper ? j : n;
        multiply_block<how.rows, how.triangle, upper, width>(j, from, to, unit, column, x, inc);
    });
}

template <Dots how, bool upper, bool contiguous, class T, class Column>
void multiply_transposed(int n, const Options& options, Column column, T* x, int step)
{
    const int inc = contiguous ? 1 : step;
    const bool unit = options.unit, conjugate = options.conjugate;
    // The reverse of the direction in multiply: each result here reads x in the outside rows, so
    // those must still hold old values. An upper triangle therefore begins with its last columns.
    walk<how.width>(n, !upper, Odd::last, [&](auto width, int j) {
        constexpr int w = width;
        // A single column has no order to choose and takes the other path, even if the table
        // begins with 's'.
        constexpr bool sums_first = w > 1 && how.triangle.given[0].text[0] == 's';
        const Columns<T, w> block(column, j, j);
        const int from = upper ? 0 : j + w, to = upper ? j : n;
        Pack<T> t[w], s[w], sum[w];
        // Every row of the block needs old values that the store at the end replaces, so they are
        // kept in t.
        load_block(t, x + j * inc, inc);
        const auto add_rows = [&] {
            const auto outside = columns<w, !upper>(column, j, from);
            const T* const rows = x + from * inc;
            if constexpr (how.guide == Dots::from_below) {
                dot_upwards<1>(to - from, outside, conjugate, rows, inc, s);
            } else {
                // A leftover block can be narrower than the table assumes: guide 3 with a single
                // column becomes column 0.
                const int p = how.guide == Dots::singly ? -1 : peel(outside.at[std::min(how.guide, w - 1)]);
                dot(to - from, p, outside, conjugate, rows, inc, s);
            }
        };
        const auto term = [&](int r, char c) __attribute__((always_inline)) {
            const int k = c - '0';
            // Result r takes element k of column r, as the matrix is transposed. A unit diagonal
            // is not read from memory, so whatever the caller has there does not matter.
            return unit && k == r ? t[k] : conj(load1(block.at[r] + k), conjugate) * t[k];
        };

        if constexpr (sums_first) {
            for (auto& zero : s) zero = all(T(-0.0, -0.0));  // leaves the first term as it is, whatever its sign
            add_rows();
            const auto any = [&](int r, char c) __attribute__((always_inline)) {
                // 'p' is terms 1 and 3 added to each other first, which rounds differently from
                // adding them one after the other.
                return c == 's' ? s[r] : c == 'p' ? term(r, '1') + term(r, '3') : term(r, c);
            };
            add_triangle<how.triangle>(unit, sum, any);
            // Replaces what add_triangle has just put into row 3, as the conjugate product has an
            // order of its own there.
            if (conjugate && !unit) sum[3] = add_up<"s+1230">([&](char c) { return any(3, c); });
            store_block(sum, x + j * inc, inc);
        } else {
            // For a single column the table is replaced, so an 's' in it cannot reach `term`,
            // which would take it for index 67.
            add_triangle<w == 1 ? upwards : how.triangle>(unit, s, term);
            add_rows();
            store_block(s, x + j * inc, inc);
        }
    });
}

template <class Storage, class T, class Column>
void multiply(const Options& how, int n, Column column, T* x, int inc)
{
    choose(how.upper, inc == 1, [&](auto upper, auto contiguous) {
        // choose passes its answers as types, so the tables can be template arguments and each
        // case gets a loop of its own.
        constexpr Product product = Storage::template product<T>(upper, contiguous);
        constexpr Dots dots = Storage::template dots<T>(upper, contiguous);
        if (how.plain) multiply<product, upper, contiguous>(n, how.unit, column, x, inc);
        else multiply_transposed<dots, upper, contiguous>(n, how, column, x, inc);
    });
}

// Neither cuts the triangle nor calls gemv: the loops take all of it, whatever its order.
template <class T>
void trmv_block(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, const int* lda, T* x,
    const int* incx)
{
    multiply<FullStorage>({uplo, trans, diag}, *n, Full<const T>{a, *lda}, start(x, *n, *incx), *incx);
}

template <class T, Gemv<T>* gemv>
void multiply_by_blocks(const Options& how, const char* trans, int n, const T* a, int lda,
    const Segment<const T>& source, const Segment<T>& x)
{
    // 64 for double and single complex, 32 for float and double complex.
    constexpr int size = sizeof(T) == 8 ? 64 : 32;
    by_blocks<T>(size, how, false, trans, n, 1, a, lda, source, x, gemv, [&](int at, int count) {
        // The diagonal square at `at` begins at row and column `at`: with at = 64 and lda = 100
        // that is a + 6464.
        multiply<FullStorage>(how, count, Full<const T>{a + at + at * lda, lda}, x.first + at * x.inc, x.inc);
    });
}

template <class T, Gemv<T>* gemv>
void trmv(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, const int* lda, T* x,
    const int* incx)
{
    const int inc = *incx;
    T* const first = start(x, *n, inc);
    // Source and result are the same vector here; trmv_in_thread passes a separate copy as the
    // source.
    multiply_by_blocks<T, gemv>({uplo, trans, diag}, trans, *n, a, *lda, {first, inc}, {first, inc});
}

// One thread's m elements of the product: the first ones if they need what comes after them, else the last. The vector
// as it was is in y; a begins with the first row, or column, that they need.
template <class T, Gemv<T>* gemv>
void trmv_in_thread(const char* uplo, const char* trans, const char* diag, const int* order, const T* a,
    const int* leading, T* x, const int* incx, const int* count, const T* y)
{
    const Options how(uplo, trans, diag);
    const int n = *order, m = *count, rest = n - m, lda = *leading, unit = 1;
    if (n == 0 || m == 0) return;
    // Row i of an upper A x needs elements i and later, and so does row i of a transposed lower
    // one. The other two cases need i and earlier.
    const bool first = how.upper == how.plain;
    // If the own elements are the last, the rectangle of size `rest` comes before the triangle:
    // rows above it for upper, columns left of it for lower.
    const T one = 1, *triangle = first ? a : how.upper ? a + rest : a + rest * lda;
    const Segment<T> own = {start(x, m, *incx), *incx};
    // Must come before gemv, since this sets x and gemv adds to it.
    multiply_by_blocks<T, gemv>(how, trans, m, triangle, lda, {first ? y : y + rest, 1}, own);
    if (rest == 0) return;

    // With n = 5 and m = 2, a plain upper triangle leaves 2 rows and 3 columns from a + 2 * lda
    // on, to be multiplied by y + 2.
    const T* const others = !first ? a : how.upper ? a + m * lda : a + m;
    const int rows = how.plain ? m : rest, columns = how.plain ? rest : m;
    // x goes in as the caller gave it, not as own.first, because gemv finds the first element for
    // a negative increment itself.
    gemv(trans, &rows, &columns, &one, others, &lda, first ? y + m : y, &unit, &one, x, incx, 1);
}

template <class T>
void tpmv(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, T* x, const int* incx)
{
    // Has to precede the cast below, which would turn a negative order into a huge one.
    if (*n < 1) return;
    const Options how(uplo, trans, diag);
    // Packed columns differ in length, so their places depend on the order and the triangle: for n
    // = 3 they begin at 0, 1 and 3 if upper, at 0, 3 and 5 if lower.
    multiply<PackedStorage>(how, *n, Packed<const T>{a, (unsigned)*n, how.upper}, start(x, *n, *incx), *incx);
}

} // namespace

#define NAMES(l, T)                                                                           \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##trmv, trmv<T, zqr_blas_r7v_x##l##gemv>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##trmv_in_thread, trmv_in_thread<T, zqr_blas_r7v_x##l##gemv>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trmv_in, trmv_block<T>)                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tpmv, tpmv<T>)
ZQR_SDCZ(NAMES)

} // namespace zqr::blas
