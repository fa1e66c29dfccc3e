// The last bits: products carried out number by number in the order that callers have always got.
#include "operands.h"
#include <array>
#include <functional>
#include <string>

// Repeats each product y := alpha op(A) x + y with scalar arithmetic in a prescribed order and
// demands the same bytes from the library. check makes the operands, calls the routine, restores y
// and runs the model on it. Both models cut the columns into blocks; dot products go through sum,
// which imitates the lanes of a register, and updates of y go through in_order, which reads the
// order from a string. Rows decides from an address which rows are taken singly. Changing the
// order or grouping of any operation in a model can change the last bit and fail the test.
KERNEL(xsgemv) KERNEL(xdgemv) KERNEL(xcgemv) KERNEL(xzgemv)
KERNEL(xssymv) KERNEL(xdsymv) KERNEL(chemv) KERNEL(zhemv)
KERNEL(sspmv) KERNEL(dspmv) KERNEL(chpmv) KERNEL(zhpmv)

namespace {

// Rows go singly up to the guide's next 16-byte boundary, then as many at a time as a register holds, then singly.
struct Rows {
    // Rows from peeled up to but not including whole_end go through full registers. Both are 0 if
    // there are none, and then every row is single.
    int lanes, peeled, whole_end;

    template <class T> Rows(int n, const T* guide) : lanes(16 / sizeof(T)), peeled(0), whole_end(0)
    {
        const unsigned past = (uintptr_t)guide % 16;
        // For floats at 4 bytes past a boundary, p = (16 - 4) / 4 = 3; with n = 13 the rows 3 to
        // 10 are whole, and 11 and 12 single. An address that is not a multiple of the element
        // size can never reach a boundary, so p = n leaves all rows single. One lane needs no
        // boundary.
        const int p = lanes == 1 ? 0 : past % sizeof(T) ? n : (16 - past) % 16 / sizeof(T);
        if (guide && n >= p + lanes) peeled = p, whole_end = n - (n - p) % lanes;
    }
    bool whole(int i) const { return i >= peeled && i < whole_end; }
};

template <class T> T sum(int n, const T* guide, T start, std::function<T(int)> term)
{
    const Rows rows(n, guide);
    // The start value and all single rows go to lane 0; the other lanes begin at 0.
    T lane[4] = {start};
    for (int i = 0; i < n; i++) {
        lane[rows.whole(i) ? (i - rows.peeled) % rows.lanes : 0] += term(i);
        // The lanes are folded right after the last whole row, so that the rows left over are
        // added to the full sum. With four lanes, one peeled row and n = 5 the result is (start +
        // t0 + t1 + t3) + (t2 + t4).
        if (i + 1 == rows.whole_end) {
            if (rows.lanes == 4) lane[0] = (lane[0] + lane[2]) + (lane[1] + lane[3]);
            if (rows.lanes == 2) lane[0] += lane[1];
        }
    }
    return lane[0];
}

// "y01+2" is ((y + 0) + 1) + 2; digits from `columns` on are left out.
template <class T> T in_order(const std::string& order, int columns, std::function<T(char)> term)
{
    // What follows a plus is summed apart and added at the end, so "y01+23" is ((y + 0) + 1) + (2
    // + 3).
    T parts[2];
    int part = 0;
    bool begun = false;
    for (char c : order) {
        if (c == '+') part = 1, begun = false;
        else if (c >= '0' + columns && c <= '9') continue;
        else parts[part] = begun ? parts[part] + term(c) : term(c), begun = true;
    }
    // With two columns "y01+23" loses its 2 and 3. The second part then never begins and must not
    // be added, since it holds nothing.
    return part && begun ? parts[0] + parts[1] : parts[0];
}

template <class T> constexpr char letter = is_complex<T> ? sizeof(T) == 8 ? 'c' : 'z' : sizeof(T) == 4 ? 's' : 'd';

// ---- General matrices

template <class T> void model_gemv(char op, Matrix<T>& a, T alpha, Strided<T>& x, Strided<T>& y)
{
    const bool unit = x.inc == 1 && y.inc == 1;
    const char l = letter<T>;
    const auto at = [&](int j, int i = 0) { return a.data() + j * a.lda + i; };
    for (int j = 0, width; j < a.n; j += width) {
        width = 1;
        // The widest block that is in use and still fits wins. 15 columns of double with unit
        // steps go as 8, 4, 2 and 1; 15 columns of float with other steps go as 4, 4, 4, 1, 1, 1.
        for (int w : {8, 4, 2}) {
            const bool used = op == 'N' && unit ? w <= 4 || l == 'd'
                              : unit            ? w <= 4
                              : is_complex<T>   ? w == 2
                                                : w == 4;
            if (used && width == 1 && a.n - j >= w) width = w;
        }
        if (op == 'N') {
            const Rows rows(a.m, y.data());
            for (int i = 0; i < a.m; i++) {
                std::string order = "y01234567";
                // The split only shows once the block is wide enough: narrower blocks drop the
                // digits after the plus and add in plain sequence.
                if (unit && i < rows.peeled && l == 'd') order = "y0123+4567";
                if (unit && i < rows.peeled && l == 'c') order = "y01+23";
                if (unit && l == 'z') order = "y01+23";
                y[i] = in_order<T>(order, width, [&](char c) {
                    const int k = j + c - '0';
                    // alpha is multiplied into x first. The transposed case below multiplies it
                    // into the finished sum instead, and the two round differently.
                    return c == 'y' ? y[i] : *at(k, i) * (x[k] * alpha);
                });
            }
        } else {
            for (int k = 0; k < width; k++) {
                const auto term = [&](int i) { return (op == 'C' ? conj(*at(j + k, i)) : *at(j + k, i)) * x[i]; };
                // Row 0 starts the sum, so the lanes begin at row 1 and the guide is the address
                // of that row: in x for narrow blocks with unit steps, otherwise in the last
                // column of the block. All columns of a block share it.
                const T* guide = unit && width < 4 ? &x[0] + 1 : at(j + width - 1, 1);
                if (!unit && l == 's' && width == 1) guide = nullptr;
                const T s = sum<T>(a.m - 1, guide, term(0), [&](int i) { return term(i + 1); });
                y[j + k] = alpha * s + y[j + k];
            }
        }
    }
}

// ---- Symmetric and Hermitian matrices

struct Steps {
    // Columns per block; those left over at the end go one at a time.
    int width;
    int guide;  // a column of the block, -1 for y, -2 for none
    // Orders for a row outside the diagonal block, by its place in Rows. Digits are columns of the
    // block and y is the old value.
    std::string peeled, whole, single;
    // block[r] is the order for row r of the diagonal block, where s stands for alpha times the
    // sum of that column. sums[k] tells how column k mixes s, the sum over the outer rows, with
    // elements of the block; left empty, the block elements come first.
    std::array<std::string, 4> block, sums;
};

Steps steps(char type, bool packed, bool upper, bool unit)
{
    if (!packed && (type == 's' || type == 'd')) {
        Steps s = {4, -2, "y3210", "y3210", "y3210", {"y0123s", "y123s", "y23s", "y3s"}, {}};
        if (unit) {
            s.guide = type == 's' ? -1 : upper ? 1 : 3;
            s.whole = s.single = type == 'd' && upper ? "y2301" : "y0123";
            s.block[0] = type == 's' ? "y1230s" : "y2310s";
            if (type == 'd') s.block[1] = "y231s";
        }
        // In a lower triangle row r of the block has stored elements in columns 0 to r only. There
        // is no s in these orders, because model_symv adds that product in a step of its own.
        if (!upper) s.block = {"y0", "y01", "y012", "y0123"};
        return s;
    }
    if (!packed) {
        Steps s = {4, 3, "y3210", "y0123", "y0123", {unit ? "y1230s" : "y0123s", "y123s", "y23s", "y3s"}, {}};
        if (type == 'z') s.single = s.whole = "y3210";
        if (!upper) s.block = {"y0", "y01", "y012", "y0123"};
        return s;
    }
    if (type == 's' || type == 'd') {
        if (!unit) return {1, -2, "y0", "y0", "y0", {upper ? "y0s" : "y0"}, {}};
        if (upper) return {2, -1, "01y", "0y1", "01y", {"0y1s", "1ys"}, {}};
        return {2, -1, "10y", "1y0", "10y", {"0y", "10y"}, {}};
    }
    if (type == 'c') {
        // "12s0" for column 3 means ((1 + 2) + s) + 0, with 0, 1 and 2 the elements above the
        // diagonal in that column. Only upper triangles use the sums.
        Steps s = {4, unit ? -1 : -2, "y0123", "y0123", "y0123", {"y0s123", "y123s", "y23s", "y3s"},
            {"s", "s0", "1s0", "12s0"}};
        if (unit) {
            s.peeled = s.single = "0123y";
            s.whole = "0y123";
            s.block[0] = "y1230s";
            s.sums = {"s", "0s", "10s", "120s"};
        }
        if (!upper && unit) s.block = {"y0", "01y", "012y", "0123y"};
        if (!upper && !unit) s.block = {"y0", "y01", "y012", "y0123"};
        return s;
    }
    if (!upper && !unit) return {2, -2, "y10", "y10", "y10", {"y0", "y10"}, {}};
    Steps s = {4, -2, "y1023", "y1023", "y1023", {unit ? "y123s0" : "ys0123", "y1s23", "y23s", "y3s"},
        {"s", "s0", "1s0", "12s0"}};
    if (unit) s.sums = {"s", "0s", "10s", "120s"};
    if (!upper) s.block = {"y0", "y10", "y102", "y1023"};
    return s;
}

template <class T> T diagonal_times(T a, T t) { return a * t; }
// The diagonal of a Hermitian matrix counts as real, and Matrix puts NaN in its imaginary part. A
// full complex multiplication would spread that NaN.
template <class T> Cx<T> diagonal_times(Cx<T> a, Cx<T> t) { return {a.re * t.re, a.re * t.im}; }

template <class T> void model_symv(Matrix<T>& a, T alpha, Strided<T>& x, Strided<T>& y)
{
    const bool upper = a.uplo == 'U', unit = x.inc == 1 && y.inc == 1;
    const Steps how = steps(letter<T>, a.form == a.packed, upper, unit);
    const auto at = [&](int i, int j) { return a.data() + a.place(i, j); };
    for (int j = 0, width; j < a.n; j += width) {
        width = a.n - j >= how.width ? how.width : 1;
        // The rows outside the block lie above it in an upper triangle and below it in a lower
        // one. The first upper and the last lower block have none.
        const int from = upper ? 0 : j + width, rows = upper ? j : a.n - from;
        const T* guide = how.guide == -2 || !rows ? nullptr : how.guide < 0 ? &y[from] : at(from, j + how.guide);
        if (width < how.width) guide = unit && rows ? &y[from] : nullptr;
        T s[4] = {};
        // A stored element also stands for its mirror image, so it is conjugated and meets the x
        // of its own row.
        const auto mirrored = [&](int r, int k) { return conj(*at(j + r, j + k)) * x[j + r]; };
        for (int k = 0; k < width; k++) {
            const bool later = upper && !how.sums[0].empty();
            if (!later) {
                const int begin = upper ? 0 : k + 1, end = upper ? k : width;
                // The first product is assigned rather than added to 0, which could change the
                // sign of a zero.
                for (int r = begin; r < end; r++) s[k] = r == begin ? mirrored(r, k) : s[k] + mirrored(r, k);
            }
            s[k] = sum<T>(rows, guide, s[k], [&](int i) { return conj(*at(from + i, j + k)) * x[from + i]; });
            if (!later) continue;
            s[k] = in_order<T>(how.sums[k], 4, [&](char c) { return c == 's' ? s[k] : mirrored(c - '0', k); });
        }
        const auto add = [&](int i, const std::string& order) {
            y[i] = in_order<T>(order, width, [&](char c) {
                const int k = c - '0';
                if (c == 'y') return y[i];
                // s has been complete since the loop above, so the updates of y can use it in
                // whatever place the order gives.
                if (c == 's') return alpha * s[i - j];
                return i == j + k ? diagonal_times(*at(i, i), x[i] * alpha) : *at(i, j + k) * (x[j + k] * alpha);
            });
        };
        const Rows split(rows, guide);
        for (int i = 0; i < rows; i++) {
            add(from + i, split.whole(i) ? how.whole : i < split.peeled ? how.peeled : how.single);
        }
        for (int r = 0; r < width; r++) add(j + r, how.block[r]);
        for (int k = 0; k < width && !upper; k++) {
            // A single column left over from blocks of 2 is the last one of the matrix and has no
            // rows below it. Its sum is 0 and is not added, as even that could turn -0 into 0.
            if (how.width != 2 || width == 2) y[j + k] = y[j + k] + alpha * s[k];
        }
    }
}

template <class T, class Call, class Model> void check(const Storage& storage, char op, Call call, Model model)
{
    // Unit steps come seven times because each round puts the operands at other offsets.
    const int increments[][2] = {{1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 1}, {1, 1}, {2, 1}, {1, -1}, {-3, 2}};
    int shift = 0;
    for (const auto& [incx, incy] : increments) {
        // Gives 0, 4, 8 or 12 in a fixed sequence, so that a failure can be repeated: the first
        // round has 0, 0, 12 and the second 4, 4, 4.
        const auto step = [&] { return (shift = (shift * 5 + 3) % 64) / 4 % 4 * 4; };
        Matrix<T> a(storage, step());
        Strided<T> x(op == 'N' ? a.n : a.m, incx, step()), y(op == 'N' ? a.m : a.n, incy, step());
        const std::vector<T> before = y.copy();
        const T alpha = number<T>();
        call(a, alpha, x, y);
        const std::vector<T> got = y.copy();
        // The model must start from the same y as the routine, which has just overwritten it.
        std::copy(before.begin(), before.end(), y.data());
        model(a, alpha, x, y);
        // Comparing bytes also tells -0 from 0, and it covers the gaps between the elements of y.
        ASSERT_EQ(memcmp(got.data(), y.data(), got.size() * sizeof(T)), 0)
            << letter<T> << ' ' << a.m << " x " << a.n << ' ' << op << a.uplo << " form " << a.form << " increments "
            << incx << ' ' << incy;
    }
}

template <class T> void check_gemv(Routine gemv)
{
    const T one = 1;
    for (const auto& [m, n] : {std::pair{1, 3}, {7, 15}, {16, 8}, {13, 6}, {30, 11}}) {
        for (char op : {'N', 'T', 'C'}) {
            const auto call = [&](auto& a, T alpha, auto& x, auto& y) {
                gemv(&op, &a.m, &a.n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &one, y.data(), &y.inc);
            };
            const auto model = [&](auto& a, T alpha, auto& x, auto& y) { model_gemv(op, a, alpha, x, y); };
            check<T>({Storage::full, ' ', m, n, 0, 0, m + 1}, op, call, model);
        }
    }
}
TEST(Orders, Gemv)
{
    check_gemv<float>(zqr_blas_r7v_xsgemv);
    check_gemv<double>(zqr_blas_r7v_xdgemv);
    check_gemv<Cx<float>>(zqr_blas_r7v_xcgemv);
    check_gemv<Cx<double>>(zqr_blas_r7v_xzgemv);
}

template <class T> void check_symv(Routine symv, Routine spmv)
{
    const T one = 1;
    // With blocks of 4 these orders give single columns only, one block, and one or more blocks
    // with 1, 2 or 3 columns left over.
    for (int n : {1, 2, 4, 5, 11, 22}) {
        for (char uplo : {'U', 'L'}) {
            const auto call_symv = [&](auto& a, T alpha, auto& x, auto& y) {
                symv(&uplo, &n, &alpha, a.data(), &a.lda, x.data(), &x.inc, &one, y.data(), &y.inc);
            };
            const auto call_spmv = [&](auto& a, T alpha, auto& x, auto& y) {
                spmv(&uplo, &n, &alpha, a.data(), x.data(), &x.inc, &one, y.data(), &y.inc);
            };
            check<T>({Storage::full, uplo, n, n, 0, 0, n + 1}, 'N', call_symv, model_symv<T>);
            // Both forms share one model; the form only changes where elements lie and which steps
            // apply.
            check<T>({Storage::packed, uplo, n, n, 0, 0, 0}, 'N', call_spmv, model_symv<T>);
        }
    }
}
TEST(Orders, SymmetricAndHermitian)
{
    check_symv<float>(zqr_blas_r7v_xssymv, zqr_blas_r7v_sspmv);
    check_symv<double>(zqr_blas_r7v_xdsymv, zqr_blas_r7v_dspmv);
    check_symv<Cx<float>>(zqr_blas_r7v_chemv, zqr_blas_r7v_chpmv);
    check_symv<Cx<double>>(zqr_blas_r7v_zhemv, zqr_blas_r7v_zhpmv);
}
} // namespace
