// Integer products with offsets: C = alpha (op(A) + ao) (op(B) + bo) + beta C + co, rounded and saturated.
// The processor multiplies eight pairs of short integers at a time and adds neighbours. So steps go in pairs, and
// numbers whose products would fill 32 bits are cut into digits.
#include "blas/blocks.h"
#include "blas/gemm/elements.h"
#include "common/memory.h"
#include "trans/tiles.h"
#include <cstdint>
#include <emmintrin.h>
#include <type_traits>

namespace zqr::blas {
namespace {

typedef short Shorts __attribute__((vector_size(16)));
typedef int Ints __attribute__((vector_size(16)));

constexpr int square = 8;        // numbers in a register
constexpr int rows_near = 32;    // of A, packed at a time
constexpr int steps_near = 248;  // so many products of 2^15 by a digit of 2^8 add up in 32 bits

ZQR_INLINE Shorts widen(const int16_t* p) { return (Shorts)_mm_loadu_si128((const __m128i*)p); }
ZQR_INLINE Shorts widen(const int8_t* p)
{
    const __m128i bytes = _mm_loadl_epi64((const __m128i*)p);
    return (Shorts)_mm_unpacklo_epi8(bytes, bytes) >> 8;
}
ZQR_INLINE Shorts widen(const uint8_t* p)
{
    return (Shorts)_mm_unpacklo_epi8(_mm_loadl_epi64((const __m128i*)p), __m128i{});
}

// Eight rows of A by eight steps: pairs of steps stand side by side, four rows in a register. Only some of the lines in
// memory, and some numbers of each, may exist; zeros take the place of the others.
template <bool plain, class A> ZQR_INLINE void pack_square(int lines, int numbers, const A* a, int lda, Shorts* to)
{
    const auto line = [=](int i) ZQR_LAMBDA {
        if (i >= lines) return Shorts{};
        if (numbers == square) return widen(a + i * lda);
        Shorts some = {};
#pragma GCC unroll 8
        for (int x = 0; x < square; x++)
            if (x < numbers) some[x] = a[x + i * lda];
        return some;
    };
    if (plain)
        for (int l = 0; l < square; l += 2, to += 2) {
            const Shorts x = line(l), y = line(l + 1);
            to[0] = __builtin_shufflevector(x, y, 0, 8, 1, 9, 2, 10, 3, 11);
            to[1] = __builtin_shufflevector(x, y, 4, 12, 5, 13, 6, 14, 7, 15);
        }
    else
        for (int half = 0; half < 2; half++) {
            trans::Tile<float, 4> pairs;
            for (int i = 0; i < 4; i++) pairs.row[i].v = (Vector<float>)line(4 * half + i);
            pairs = transposed(pairs);
            for (int p = 0; p < 4; p++) to[2 * p + half] = (Shorts)pairs.row[p].v;
        }
}

// Slices of eight rows.
template <bool plain, class A> void pack(int rows, int steps, const A* a, int lda, Shorts (*to)[steps_near])
{
    for (int l = 0; l < steps; l += square)
        for (int i = 0; i < rows; i += square) {
            const A* from = plain ? a + i + l * lda : a + l + i * lda;
            Shorts* const here = to[i / square] + l;
            const int height = std::min(square, rows - i), width = std::min(square, steps - l);
            if (height == square && width == square) pack_square<plain>(square, square, from, lda, here);
            else pack_square<plain>(plain ? width : height, plain ? height : width, from, lda, here);
        }
}

// Adds the products of eight rows and some columns of so many digits.
template <int columns, int digits>
ZQR_INLINE void add_products(int steps, const Shorts* a, const short* b, double* c, int ldc)
{
    Ints sum[columns][digits][2] = {};
    for (int l = 0; l < steps; l += 2)
        for (int j = 0; j < columns * digits; j++) {
            int pair;
            memcpy(&pair, b + l + j * steps_near, sizeof pair);
            const auto factor = _mm_set1_epi32(pair);
            auto& here = sum[j / digits][j % digits];
            for (int i = 0; i < 2; i++) here[i] += (Ints)_mm_madd_epi16(factor, (__m128i)a[l + i]);
        }
    for (int j = 0; j < columns; j++, c += ldc)
        for (int i = 0; i < square; i += 2) {
            const auto two = [&](int digit) ZQR_LAMBDA {
                const Ints four = sum[j][digit][i / 4];
                return Pack<double>{_mm_cvtepi32_pd((__m128i)(i % 4 ? exchange<2>(four) : four))};
            };
            Pack<double> t = two(0);
            if constexpr (digits == 2) t += two(1) * all(256.0);
            store(c + i, load(c + i) + t);
        }
}

// op(X) + offset
template <class X> struct Operand {
    Op op;
    const X* x;
    int ld, offset;

    Operand transposed() const { return {op == Op::plain ? Op::transposed : Op::plain, x, ld, offset}; }
    const X* at(int i, int j) const { return block_at(op, x, ld, i, j); }
};

// Packs a block of B by columns, digit after digit, and adds up each column.
template <class B> void pack_columns(const Operand<B>& b, Block steps, Block columns, short* to, double* totals)
{
    constexpr int digits = sizeof(B);
    const int offset = b.offset;
    each_element(b.op, steps.size, columns.size, b.at(steps.at, columns.at), b.ld, [=](int l, int j, B t) {
        const int whole = t + offset, low = digits == 1 ? whole : (int8_t)whole;
        short* digit = to + l + j * digits * steps_near;
        digit[0] = low;
        if (digits == 2) digit[steps_near] = (whole - low) >> 8;
    });
    for (int j = 0; j < columns.size * digits; j++, to += steps_near) {
        int total = 0;
        for (int l = 0; l < steps.size; l++) total += to[l];
        totals[j / digits] += j % digits ? 256.0 * total : total;
    }
}

// Leaves column j of the product to line(j).
template <class A, class B, class Line>
void multiply(int m, int n, int k, const Operand<A>& a, const Operand<B>& b, const char* name, Line line)
{
    constexpr int digits = sizeof(B), some = 2 / digits;
    // Columns of 256 doubles would compete for the same places of the cache.
    const int mb = std::min(m, 256), nb = std::min(n, 256), ld = ((mb + square - 1) & -square) + square;
    Work<double, 8192> work(nb * (ld + 1 + digits * steps_near / 4));
    if (zqr_serv_check_ptr(work, name)) return;
    double *const sums = work, *const totals = sums + nb * ld;  // of the columns of B
    short* const pb = (short*)(totals + nb);
    Shorts pa[rows_near / square][steps_near];
    const auto pack_rows = a.op == Op::plain ? pack<true, A> : pack<false, A>;
    blocks(n, nb, true, [&](Block j) {
        blocks(m, mb, true, [&](Block i) {
            std::fill_n(sums, nb * (ld + 1), 0.0);
            blocks(k, steps_near, true, [&](Block l) {
                pack_columns(b, l, j, pb, totals);
                blocks(i.size, rows_near, true, [&](Block r) {
                    pack_rows(r.size, l.size, a.at(i.at + r.at, l.at), a.ld, pa);
                    for (int s = 0; s < r.size; s += square) {
                        const Shorts* rows = pa[s / square];
                        const short* columns = pb;
                        double *to = sums + r.at + s, *const end = to + j.size * ld;
                        for (; to + (some - 1) * ld < end; to += some * ld, columns += 2 * steps_near)
                            add_products<some, digits>(l.size, rows, columns, to, ld);
                        if (to < end) add_products<1, digits>(l.size, rows, columns, to, ld);
                    }
                });
            });
            for (int y = 0; y < j.size; y++) {
                const double* const sum = sums + y * ld;
                const Pack<double> by_offset = all(double(a.offset) * totals[y]);
                const auto here = line(j.at + y);
                sweep<double>(i.size, 0, [=, first = i.at](auto at) ZQR_LAMBDA {
                    here.finish(decltype(at){first + at.i}, at.load(sum) + by_offset);
                });
            }
        });
    });
}

// A column of C, whose numbers are neighbours, or a row of it: what becomes of its sums.
template <bool neighbours> struct Line {
    int *c, step;
    Pack<double> factor, old_factor;
    bool read;           // C
    const int* offsets;  // one for each number, unless they share the first one
    bool own_offsets;
    Pack<double> offset = {_mm_cvtepi32_pd(_mm_set1_epi32(*offsets))};

    template <bool whole> static ZQR_INLINE Pack<double> take(const int* x, int step)
    {
        if (whole && step == 1) return {_mm_cvtepi32_pd(_mm_loadl_epi64((const __m128i*)x))};
        return {_mm_cvtepi32_pd(_mm_setr_epi32(x[0], whole ? x[step] : 0, 0, 0))};
    }
    // Halves go away from zero. The processor turns NaN and what lies below the least number into that number.
    template <bool whole> ZQR_INLINE void finish(At<double, whole> at, Pack<double> sum) const
    {
        const int step = neighbours ? 1 : this->step;
        int* const to = c + at.i * step;
        Pack<double> t = sum * factor;
        if (read) t += take<whole>(to, step) * old_factor;
        t += own_offsets ? take<whole>(offsets + at.i, 1) : offset;
        const Pack<double> half = {_mm_or_pd(_mm_and_pd(t.v, all(-0.0).v), all(0.5).v)}, most = all(2147483647.0);
        const __m128i rounded = _mm_cvttpd_epi32(_mm_min_pd(most.v, (t + half).v));
        if (whole && neighbours) return _mm_storel_epi64((__m128i*)to, rounded);
        to[0] = _mm_cvtsi128_si32(rounded);
        if (whole) to[step] = ((Ints)rounded)[1];
    }
};

template <class A, class B, const char* name>
void igemm(const char* transa, const char* transb, const char* offsetc, const int* m, const int* n, const int* k,
           const float* alpha, const A* a, const int* lda, const A* ao, const B* b, const int* ldb,
           const std::make_signed_t<B>* bo, const float* beta, int* c, const int* ldc, const int* co)
{
    if (*m < 1 || *n < 1) return;
    const auto op = [](const char* trans) { return is(trans, 'T') ? Op::transposed : Op::plain; };
    const Operand<A> left = {op(transa), a, *lda, *ao};
    const Operand<B> right = {op(transb), b, *ldb, *bo};
    const bool by_row = is(offsetc, 'C'), by_column = is(offsetc, 'R'), read = *beta != 0;
    const int ld = *ldc;
    const Pack<double> factor = all<double>(*alpha), old_factor = all<double>(*beta);
    const auto column = [=](int j) {
        return Line<true>{c + j * ld, 1, factor, old_factor, read, co + by_column * j, by_row};
    };
    // Few rows change places with the columns, since those of A are filled up to eight.
    const auto row = [=](int i) {
        return Line<false>{c + i, ld, factor, old_factor, read, co + by_row * i, by_column};
    };
    if (*m >= square || *m >= *n) multiply(*m, *n, *k, left, right, name, column);
    else multiply(*n, *m, *k, right.transposed(), left.transposed(), name, row);
}
constexpr char s16_name[] = "GEMM_S16S16S32", s8_name[] = "GEMM_S8U8S32";

// Other branches prepare integer kernels here.
void nothing() {}
} // namespace

#define KERNEL_INTERFACE(l)                                                \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_map_thread_to_kernel, nothing)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_initialize_kernel_info, nothing) \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_initialize_buffers, nothing)
KERNEL_INTERFACE(s16s16s32)
KERNEL_INTERFACE(s8u8s32)
ZQR_EXPORT_AS(zqr_blas_r7v_xgemm_s16s16s32, igemm<int16_t, int16_t, s16_name>)
ZQR_EXPORT_AS(zqr_blas_r7v_xgemm_s8u8s32, igemm<int8_t, uint8_t, s8_name>)

} // namespace zqr::blas
