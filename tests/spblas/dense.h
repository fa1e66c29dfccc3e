// What a sparse kernel has to give, from the letters of its name and a dense matrix. All numbers are small integers, so
// that results are exact in any order of additions.
#pragma once

#include "../sparse/matrices.h"
#include "spblas/common/letters.h"
#include <limits>
#include <string>

namespace zqr::spblas {

template <class T> T small_integer(int size = 3)
{
    const auto part = [=] { return Real<T>(rand() % (2 * size + 1) - size); };
    if constexpr (is_complex<T>) {
        const auto re = part();
        return {re, part()};
    } else return part();
}
template <class T> std::vector<T> small_integers(int n)
{
    std::vector<T> v(n);
    for (T& x : v) x = small_integer<T>();
    return v;
}

// A third of the numbers, in both triangles and on the diagonal
template <class T> Dense<T> scattered(int rows, int columns)
{
    Dense<T> a{rows, columns};
    for (T& x : a.values)
        if (rand() % 3 == 0) x = small_integer<T>();
    return a;
}

// The matrix that `stored` stands for. Other triangles than the one named do not count.
template <class T> Dense<T> described(const Dense<T>& stored, Letters l)
{
    Dense<T> a = stored;
    if (l.structure == 'g') return a;
    for (int i = 0; i < a.rows; i++) {
        for (int j = 0; j < a.columns; j++) {
            const bool counts = l.triangle == 'l' ? j < i : l.triangle == 'u' && j > i;
            if (i == j) a(i, j) = l.structure == 'a' ? T(0) : l.unit() ? T(1) : stored(i, j);
            else if (counts) continue;
            else if (l.structure == 's') a(i, j) = stored(j, i);
            else if (l.structure == 'h') a(i, j) = conj(stored(j, i));
            else if (l.structure == 'a') a(i, j) = T(0) - stored(j, i);
            else a(i, j) = T(0);
        }
    }
    return a;
}

// op(A). A Hermitian matrix is transposed by conjugating it, its diagonal too; c only conjugates a skew-symmetric one.
template <class T> Dense<T> applied(const Dense<T>& a, Letters l)
{
    const bool keeps_places = !l.transposes() || l.structure == 'h' || l.structure == 'a';
    const bool conjugates = l.conjugates() || l.structure == 'h' && l.transposes();
    Dense<T> b{keeps_places ? a.rows : a.columns, keeps_places ? a.columns : a.rows};
    for (int i = 0; i < b.rows; i++) {
        for (int j = 0; j < b.columns; j++) {
            const T x = keeps_places ? a(i, j) : a(j, i);
            b(i, j) = conjugates ? conj(x) : x;
        }
    }
    return b;
}

// alpha A x + beta y for vectors and for matrices whose number (i, j) is at i * row + j * column
template <class T> struct Places { int row, column; };
template <class T>
void multiply(const Dense<T>& a, T alpha, const T* x, Places<T> in_x, T beta, T* y, Places<T> in_y, int columns)
{
    for (int j = 0; j < columns; j++) {
        for (int i = 0; i < a.rows; i++) {
            T sum(0);
            for (int k = 0; k < a.columns; k++)
                if (!(a(i, k) == 0)) sum += a(i, k) * x[k * in_x.row + j * in_x.column];
            T& out = y[i * in_y.row + j * in_y.column];
            out = (beta == 0 ? T(0) : beta * out) + alpha * sum;
        }
    }
}

// Divisors that give exact quotients and reciprocals
template <class T> T divisor()
{
    const T d = rand() % 2 ? T(2) : T(-1);
    if constexpr (is_complex<T>) return rand() % 2 ? d * T(0, 1) : d;
    return d;
}

// `solve(m, stored, b, ld)` has to turn n columns from op(A) x into alpha x. One column is a vector.
template <class T, class Call>
void expect_solution(const Letters& l, int n, T alpha, Call solve, Real<T> size_of_numbers = 1)
{
    for (int m : {0, 1, 2, 30}) {
        Dense<T> stored = scattered<T>(m, m);
        for (int i = 0; i < m && !l.unit(); i++) stored(i, i) = divisor<T>();
        for (T& x : stored.values) x = x * T(size_of_numbers);
        const Dense<T> a = applied(described(stored, l), l);
        const bool by_rows = l.by_rows() && n > 1;
        const int ld = (by_rows ? n : m) + 1;
        const Places<T> places = by_rows ? Places<T>{ld, 1} : Places<T>{1, ld};
        // Numbers stay exact while they are small: the solution is mostly zeros.
        auto x = small_integers<T>(ld * (by_rows ? m : n));
        for (T& number : x)
            if (rand() % 8) number = T(0);
        auto b = x;
        multiply(a, T(1), x.data(), places, T(0), b.data(), places, n);
        solve(m, stored, b.data(), ld);
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++)
                x[i * places.row + j * places.column] = alpha * x[i * places.row + j * places.column];
        EXPECT_TRUE(b == x) << m << ' ' << size_of_numbers;
    }
    // Numbers have quotients although their reciprocals overflow.
    const Real<T> tiny = 16 * std::numeric_limits<Real<T>>::denorm_min();
    if (size_of_numbers == 1 && !l.unit()) expect_solution(l, n, alpha, solve, tiny);
}

// A row of the table of names
struct Kernel {
    std::string name;
    Letters letters;
    void (*test)(const Kernel&);  // runs `call` on matrices of its type
    void (*call)();
};

// For the lists of zqr/spblas.h: tests a kernel by form_task<T>(kernel), with the kernel's own type behind `call`.
#define KERNEL(type, form, task, base, layout, op, structure, triangle, diagonal)                            \
    {#type #form #base #op #structure #triangle #diagonal #layout "__" #task,                                \
     {#base[0], #layout[0], #op[0], #structure[0], #triangle[0], #diagonal[0]}, form##_##task<Number_##type>, \
     (void (*)())ZQR_SPBLAS_NAME(type, form, task, base, layout, op, structure, triangle, diagonal)},

inline void run(const std::vector<Kernel>& kernels)
{
    for (const Kernel& kernel : kernels) {
        SCOPED_TRACE(kernel.name);
        kernel.test(kernel);
        if (testing::Test::HasFailure()) return;
    }
}

} // namespace zqr::spblas
