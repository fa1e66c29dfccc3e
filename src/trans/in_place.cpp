// ab = alpha op(ab) in place. Lines may lie closer together or further apart afterwards.
#include "common/memory.h"
#include "services/forward.h"
#include "trans/copy.h"
#include <cstdint>

namespace zqr::trans {
namespace {

// ---- Squares

// Exchanges x with y, m lines of n elements with their mirror image, and transposes both.
template <class T, class F> ZQR_INLINE void exchange(size_t m, size_t n, T* x, T* y, size_t ld, const F& f)
{
    turn_tiles<Pack<T>::size>(m, n, x, ld, y, ld, [=](auto tile, T* x, T* y) ZQR_LAMBDA {
        const auto a = transposed(apply(f, tile.load(x, ld))), b = transposed(apply(f, tile.load(y, ld)));
        tile.store(y, ld, a);
        tile.store(x, ld, b);
    });
}

// The same for blocks or larger squares; x == y is transposed in place. They pass through copies: where lines lie a
// power of two apart, loads from a square that is being written wait for the stores, and all takes three times as long.
template <class T, size_t side = block<T>, class F = Unscaled<T, false>>
void exchange_blocks(T* x, T* y, size_t ld, const F& f = {})
{
    alignas(64) T copies[2][side * side];
    const auto read = [=](const T* from, T* copy) {
        for (size_t i = 0; i < side; i++)
            for (size_t j = 0; j < side; j += Pack<T>::size) store(copy + i * side + j, load(from + i * ld + j));
    };
    const auto write = [=](T* to, const T* copy) {
        turn_tiles<Pack<T>::size, 1>(side, side, copy, side, to, ld, [=](auto tile, const T* x, T* y) ZQR_LAMBDA {
            tile.store(y, ld, transposed(apply(f, tile.load(x, side))));
        });
    };
    read(x, copies[0]);
    if (x != y) read(y, copies[1]), write(x, copies[1]);
    write(y, copies[0]);
}

template <class T, class F> void transpose_square(size_t n, T* ab, size_t ld, const F& f)
{
    constexpr size_t size = Pack<T>::size, page = sizeof(T) > 4 ? 4096 : 2048;
    size_t i = 0;
    const auto exchange_squares = [&]<size_t side>(std::integral_constant<size_t, side>) {
        for (; i + side <= n; i += side)
            for (size_t j = 0; j <= i; j += side) exchange_blocks<T, side>(ab + i * ld + j, ab + j * ld + i, ld, f);
    };
    // Lines that lie whole pages apart, or nearly so, share a place in the cache; a strip of floats has so many that
    // half pages are enough. With longer pieces of them it takes up to six times less.
    if ((ld * sizeof(T) + 15) % page < 31) {
        exchange_squares(std::integral_constant<size_t, 4 * block<T>>());
        exchange_squares(std::integral_constant<size_t, block<T>>());
    } else
        for (size_t lines; (lines = std::min(block<T>, (n - i) / size * size)); i += lines) {
            exchange(i, lines, ab + i, ab + i * ld, ld, f);
            T* const corner = ab + i * ld + i;
            for (size_t j = 0; j < lines; j += size) exchange(j + size, size, corner + j, corner + j * ld, ld, f);
        }
    for (size_t j = 0; j < n; j++)  // the last lines
        for (size_t k = std::max(i, j); k < n; k++) {
            T *const x = ab + j * ld + k, *const y = ab + k * ld + j;
            const Pack<T> a = f(load1(x)), b = f(load1(y));
            store1(x, b);
            store1(y, a);
        }
}

// Block lines first, first + step ...: each has about half a line of block pairs, so that threads get equal shares.
template <class T> void exchange_block_lines(size_t n, T* ab, size_t ld, int first, int step)
{
    const size_t count = n / block<T>, half = count / 2;
    const auto pair = [=](size_t i, size_t j) {
        exchange_blocks(ab + block<T> * (i * ld + j), ab + block<T> * (j * ld + i), ld);
    };
    for (size_t t = first; t < count; t += step) {
        for (size_t j = t; j < (t < half ? t + half + 1 : count); j++) pair(t, j);
        for (size_t i = 0; i + half < t; i++) pair(i, t);
    }
}

// k blocks down from p with as many to the right of q.
template <class T> void exchange_block_run(T* p, T* q, size_t ld, size_t k)
{
    for (size_t i = 0; i < k; i++) exchange_blocks(p + i * block<T> * ld, q + i * block<T>, ld);
}

// For callers who have a way of their own for matrices that don't fit the blocks.
template <class T> int transpose_blocks(T* ab, size_t n, size_t ld)
{
    constexpr int declined = 6;
    if (n % block<T> && ld % block<T>) return declined;
    transpose_square(n, ab, ld, Unscaled<T, false>());
    return 0;
}

void decline_team(void*, int, int, int, int, int* status) { *status = 6; }
void nothing_to_set_up() {}

template <class T> using Team = decltype(exchange_block_lines<T>);
template <class T> using SquareTranspose = int(size_t n, T* ab, size_t ld, Team<T>*);

extern "C" {
#define DECLARE(l, T)                                            \
    SquareTranspose<T> zqr_trans_zqr_##l##imatcopy_square_t_par; \
    Team<T> zqr_trans_r7v_zqr_##l##imatcopy_square_t_team;
ZQR_SDCZ(DECLARE)
}
ZQR_FORWARD(zqr_trans_zqr_simatcopy_square_t_par) ZQR_FORWARD(zqr_trans_zqr_dimatcopy_square_t_par)
ZQR_FORWARD(zqr_trans_zqr_cimatcopy_square_t_par) ZQR_FORWARD(zqr_trans_zqr_zimatcopy_square_t_par)

template <class T, SquareTranspose<T>& parallel, Team<T>& team>
void scale_and_transpose(size_t n, T alpha, T* ab, size_t ld)
{
    if (!(alpha == T(1))) transpose_square(n, ab, ld, Scaled<T, false>(alpha));
    else if (n < 65 || !parallel(n, ab, ld, team)) transpose_square(n, ab, ld, Unscaled<T, false>());
}

// ---- Any shape

// Goes up or down, so that nothing is overwritten before it is read.
template <class T, bool conjugated> void move_lines(size_t m, size_t n, T alpha, T* ab, size_t lda, size_t ldb)
{
    const Scaled<T, conjugated> f(alpha);
    constexpr int size = Pack<T>::size;
    for (size_t line = 0; line < m; line++) {
        const size_t i = lda >= ldb ? line : m - 1 - line;
        const T* a = ab + i * lda;
        T* b = ab + i * ldb;
        if (lda >= ldb) {
            sweep<T>(n, 0, [=](auto at) { at.store(b, f(at.load(a))); });
            continue;
        }
        size_t j = n;
        for (; j >= size; j -= size) store(b + j - size, f(load(a + j - size)));
        while (j--) store1(b + j, f(load1(a + j)));
    }
}

// Without memory: elements move one after the other into the place that the one before has left. They form chains,
// which end in a free place, and cycles.
template <class T, class F>
void transpose_along_cycles(uint64_t m, uint64_t n, T* ab, uint64_t lda, uint64_t ldb, const F& f)
{
    const auto is_source = [=](uint64_t p) { return p / lda < m && p % lda < n; };
    const auto is_target = [=](uint64_t p) { return p / ldb < n && p % ldb < m; };
    const auto target = [=](uint64_t p) { return p % lda * ldb + p / lda; };
    const auto source = [=](uint64_t p) { return p % ldb * lda + p / ldb; };
    const auto move = [=](uint64_t from, uint64_t to) { store1(ab + to, f(load1(ab + from))); };

    const auto move_chain = [=](uint64_t last) {
        move(last, target(last));
        for (uint64_t free = last; is_target(free); free = source(free)) move(source(free), free);
    };
    const auto is_first_of_cycle = [=](uint64_t first) {
        uint64_t p = target(first);
        while (p > first && is_source(p)) p = target(p);
        return p == first;
    };
    const auto turn_cycle = [=](uint64_t first) {
        const Pack<T> kept = load1(ab + first);
        uint64_t free = first;
        for (; source(free) != first; free = source(free)) move(source(free), free);
        store1(ab + free, f(kept));
    };
    for (uint64_t i = 0; i < m; i++)
        for (uint64_t j = 0; j < n; j++) {
            const uint64_t p = i * lda + j;
            if (!is_source(target(p))) move_chain(p);
            else if (is_first_of_cycle(p)) turn_cycle(p);
        }
}

template <class T, bool conjugated> void transpose_any(size_t m, size_t n, T alpha, T* ab, size_t lda, size_t ldb)
{
    const Scaled<T, conjugated> f(alpha);
    const Work<T, 4096> lines(uint64_t(m) * n);
    if (!lines) return transpose_along_cycles(m, n, ab, lda, ldb, f);
    if (m < n) {  // the fewer and longer lines are copied as they are
        for (size_t i = 0; i < m; i++) memcpy(lines + i * n, ab + i * lda, n * sizeof(T));
        copy_transposed<T>(m, n, f, lines, n, ab, ldb);
    } else {
        copy_transposed(m, n, f, ab, lda, +lines, m);
        for (size_t j = 0; j < n; j++) memcpy(ab + j * ldb, lines + j * m, m * sizeof(T));
    }
}

template <class T, bool conjugated> void scale_dense(size_t n, T alpha, T* ab)
{
    move_lines<T, conjugated>(n, n, alpha, ab, n, n);
}
template <class T> void adjoint_dense(size_t n, T alpha, T* ab) { transpose_square(n, ab, n, Scaled<T, true>(alpha)); }

template <class T, SquareTranspose<T>& parallel, Team<T>& team>
void in_place(char ordering, char letter, size_t rows, size_t columns, T alpha, T* ab, size_t lda, size_t ldb)
{
    const Op op = operation<T>(letter);
    if (!rows || !columns || op == unknown) return;
    if (rows == columns && lda == ldb) {
        if (op == Op::transposed) return scale_and_transpose<T, parallel, team>(rows, alpha, ab, lda);
        if (lda == rows) {
            if constexpr (is_complex<T>)
                if (op == Op::adjoint) return adjoint_dense(rows, alpha, ab);
            ordering = 'R';  // any letter will do for these squares
        }
    }
    by_ordering(ordering, rows, columns, [=](size_t m, size_t n) {
        const auto run = [=](auto kernel) { kernel(m, n, alpha, ab, lda, ldb); };
        switch (op) {
        case Op::conjugated: return run(move_lines<T, true>);
        case Op::plain: return run(move_lines<T, false>);
        case Op::transposed: return run(transpose_any<T, false>);
        case Op::adjoint: return run(transpose_any<T, true>);
        }
    });
}

} // namespace

#define PARALLEL(l, T) T, zqr_trans_zqr_##l##imatcopy_square_t_par, zqr_trans_r7v_zqr_##l##imatcopy_square_t_team
#define ENTRIES(l, T)                                                                                 \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy, in_place<PARALLEL(l, T)>)                          \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_n, scale_dense<T, false>)                    \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_t, scale_and_transpose<PARALLEL(l, T)>)      \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_t_team, exchange_block_lines<T>)             \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_t_64x64n, exchange_block_run<T>)             \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_mipt_n, move_lines<T, false>)                       \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_mipt_t, transpose_any<T, false>)                    \
    ZQR_EXPORT_AS(zqr_trans_r7v_##l##sqtrans, transpose_blocks<T>)                                    \
    ZQR_EXPORT_AS(zqr_trans_r7v_##l##sqtrans_team, decline_team)
#define COMPLEX_ENTRIES(l, T)                                                                         \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_r, scale_dense<T, true>)                     \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_square_c, adjoint_dense<T>)                         \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_mipt_r, move_lines<T, true>)                        \
    ZQR_EXPORT_AS(zqr_trans_r7v_zqr_##l##imatcopy_mipt_c, transpose_any<T, true>)
ZQR_SDCZ(ENTRIES) ZQR_CZ(COMPLEX_ENTRIES)
ZQR_EXPORT_AS(zqr_trans_r7v_dsoi_init, nothing_to_set_up)

} // namespace zqr::trans
