// Transforms of an odd number of real values with small factors. As for complex ones, a first pass reads the samples
// in digit-reversed order and each level joins spectra, but only half of each spectrum is kept: the real number X0,
// then X1, X2 ... X(n/2) as complex numbers.
#include "plan.h"
#include "signal/gen/butterfly.h"
#include "signal/kernels/direct.h"

namespace zqr::signal {
namespace {

// ---- Transforms across one register of columns. Each is given by what reads number i and what takes number i.

template <class T, int P> struct FixedLength {
    static constexpr int length = P;
    static constexpr int twiddles = P - 1;  // in a row of the table
    static constexpr int peel = 0;          // as many columns at a time as a register holds
    using X = Pack<T>;

    // From real numbers to half a spectrum: first(X0), then pair(k, re, im) for k = 1 to P / 2.
    template <class Load, class First, class Pair> ZQR_INLINE void analyse(Load load, First first, Pair pair) const
    {
        // Index 0 of both arrays is left unset, because sample 0 has no partner and goes to sums()
        // by itself. For P = 5 the pairs are samples 1 and 4, then 2 and 3.
        Vector<T> s[P / 2 + 1], d[P / 2 + 1];
        unroll<P / 2>([&](auto i) ZQR_LAMBDA {
            const X a = load(i + 1), b = load(P - 1 - i);
            s[i + 1] = a.v + b.v;
            d[i + 1] = a.v - b.v;
        });
        // The sign of the forward exponent enters here: number k is c - i t, so the imaginary part
        // is handed on as -t.
        const auto put = [&](int k, Vector<T> c, Vector<T> t) ZQR_LAMBDA { pair(k, X{c}, X{-t}); };
        sums(load(0).v, s, d, first, put);
    }
    // And back, from first() and pair(k, re, im).
    template <class First, class Pair, class Store>
    ZQR_INLINE void synthesise(First first, Pair pair, Store store) const
    {
        Vector<T> re[P / 2 + 1], im[P / 2 + 1];
        unroll<P / 2>([&](auto i) ZQR_LAMBDA {
            X a, b;
            pair(i + 1, a, b);
            // Only half of the spectrum is stored. Number P - k is the conjugate of number k and
            // adds the same amount to a real sample, so each stored part counts twice; X0 has no
            // such partner and is not doubled.
            re[i + 1] = a.v + a.v;
            im[i + 1] = b.v + b.v;
        });
        const auto put_first = [&](X x) ZQR_LAMBDA { store(0, x); };
        const auto put = [&](int k, Vector<T> c, Vector<T> t) ZQR_LAMBDA {
            // Samples k and P - k have the same cosines and opposite sines, so one pair of sums
            // gives both.
            store(k, X{c - t});
            store(P - k, X{c + t});
        };
        sums(first().v, re, im, put_first, put);
    }
    template <int sign, class Load, class Store> ZQR_INLINE void transform(Load load, Store store) const
    {
        // All P numbers are loaded before the first one is stored, so within one column the stores
        // can't disturb the loads.
        Pack<Cx<T>> x[P], y[P];
        unroll<P>([&](auto i) ZQR_LAMBDA { x[i] = load(i); });
        dft<P, sign>(x, y);
        unroll<P>([&](auto i) ZQR_LAMBDA { store(i, y[i]); });
    }

private:
    // Shared by both directions, which differ only in what they pass as s and d and in how they
    // use c and t. Entry k of c must already contain x0, as neither caller adds it.
    template <class First, class Put>
    static ZQR_INLINE void sums(Vector<T> x0, const Vector<T>* s, const Vector<T>* d, First first, Put put)
    {
        Vector<T> sum, c[P / 2 + 1], t[P / 2 + 1];
        odd_sums<P, Centre::last>(x0, s, d, sum, c, t);
        first(X{sum});
        unroll<P / 2>([&](auto i) ZQR_LAMBDA { put(i + 1, c[i + 1], t[i + 1]); });
    }
};

// The same for any odd length, column by column.
template <class T> struct AnyLength {
    const int length;
    const T* const direct;
    T* const scratch;
    // A row has a place for entry 0 as well, unlike in FixedLength; load_twiddle() makes up for
    // the difference. The member comes last with its own initializer, so that {length, direct,
    // scratch} is enough to make an object.
    const int twiddles = length;
    static constexpr int peel = -1;
    using X = Pack<T>;

    template <class Load, class First, class Pair> ZQR_INLINE void analyse(Load load, First first, Pair pair) const
    {
        // Only element 0 of a register is read or passed on, here and in synthesise(), so these
        // methods are right for one column at a time and depend on the value of `peel`.
        const auto fetch = [&](int i, T& s, T& d) ZQR_LAMBDA {
            const T a = load(i).v[0], b = load(length - i).v[0];
            s = a + b;
            d = a - b;
        };
        const auto put = [&](int, T x) ZQR_LAMBDA { first(X{x}); };
        // The sine sum comes with its sign already turned, so it is the imaginary part as it
        // stands, where FixedLength has to negate t.
        const auto finish = [&](int k, auto sum) ZQR_LAMBDA { pair(k, X{sum.r[0].v[0]}, X{sum.r[0].v[1]}); };
        direct_dft<Terms::in_order>(length, load(0).v[0], T(0), fetch, put, finish, direct, scratch);
    }
    template <class First, class Pair, class Store>
    ZQR_INLINE void synthesise(First first, Pair pair, Store store) const
    {
        const auto fetch = [&](int i, T& re, T& im) ZQR_LAMBDA {
            X a, b;
            pair(i, a, b);
            re = a.v[0] + a.v[0];
            im = b.v[0] + b.v[0];
        };
        const auto put = [&](int i, T x) ZQR_LAMBDA { store(i, X{x}); };
        const auto finish = [&](int i, auto sum) ZQR_LAMBDA {
            // For the same reason the signs are the reverse of those in FixedLength: the sine sum
            // is added for number i and subtracted for length - i.
            const auto z = sum.r[0].v;
            store(i, X{z[0] + z[1]});
            store(length - i, X{z[0] - z[1]});
        };
        direct_dft<Terms::in_order>(length, first().v[0], T(0), fetch, put, finish, direct, scratch);
    }
    template <int sign, class Load, class Store> ZQR_INLINE void transform(Load load, Store store) const
    {
        direct_dft<sign, Terms::in_order>(length, load, store, direct, scratch);
    }
};

// ---- First pass: of each start, `count` columns of samples that lie `stride` apart, and their successive spectra

template <class T, class Length>
ZQR_INLINE void analyse_columns(Length n, const T* src, int stride, T* dst, int count, int starts, const int* start)
{
    // Samples are found through start[b], but spectra are written without gaps, so dst moves on by
    // a whole block of count * length values for each start.
    for (int b = 0; b < starts; b++, dst += count * n.length) {
        const T* const x = src + start[b];
        sweep<T>(count, n.peel, [&](auto at) ZQR_LAMBDA {
            // Column c takes samples (i * count + c) * stride after the start. With count = 5 and
            // length = 3, column 2 reads 2, 7 and 12 strides on and writes its spectrum to dst[6]
            // to dst[8].
            n.analyse([&](int i) ZQR_LAMBDA { return at.load(x + i * count * stride, stride); },
                [&](auto y) ZQR_LAMBDA { at.store(dst, n.length, y); },
                [&](int k, auto re, auto im) ZQR_LAMBDA {
                    // X0 takes one place and numbers 1 to length / 2 take two each, which makes
                    // exactly `length` values as the length is odd. Number 1 is at 1 and 2, number
                    // 2 at 3 and 4.
                    at.store(dst + 2 * k - 1, n.length, re);
                    at.store(dst + 2 * k, n.length, im);
                });
        });
    }
}
// The mirror of analyse_columns: spectra are read without gaps and samples go to their scattered
// places. Here start[b] and the stride apply to dst, not to src.
template <class T, class Length>
ZQR_INLINE void synthesise_columns(Length n, const T* src, int stride, T* dst, int count, int starts, const int* start)
{
    for (int b = 0; b < starts; b++, src += count * n.length) {
        T* const x = dst + start[b];
        sweep<T>(count, n.peel, [&](auto at) ZQR_LAMBDA {
            n.synthesise([&]() ZQR_LAMBDA { return at.load(src, n.length); },
                [&](int k, auto& re, auto& im) ZQR_LAMBDA {
                    re = at.load(src + 2 * k - 1, n.length);
                    im = at.load(src + 2 * k, n.length);
                },
                [&](int i, auto y) ZQR_LAMBDA { at.store(x + i * count * stride, stride, y); });
        });
    }
}

// ---- Level passes: `length` spectra of m numbers, and the one that they make, X(k m + j) from all X(j)

// Number k m + j of a joined spectrum for the columns `at` of j = 1, 2 ... Above the middle it is the conjugate of
// one from the other end.
template <class T, class At> ZQR_INLINE Pack<Cx<T>> load_joined(At at, const T* x, int length, int m, int k)
{
    // The real X0 is stepped over, so z[q] is number q + 1 and the column j = 1 of row k begins at
    // z[k m].
    const auto z = (const Cx<T>*)(x + 1);
    // Number k m + j is the conjugate of number (length - k) m - j, so the columns run backwards.
    // With length = 3, m = 5 and k = 2, column 1 wants X(11), the conjugate of X(4), which is z[3]
    // = z[(3 - 2) * 5 - 2].
    return 2 * k < length ? at.load(z + k * m) : conjugate(at.load(z + (length - k) * m - 2, -1));
}
// Each number of the half spectrum is written once. With length = 3 and m = 5, columns 1 and 2
// give numbers 1, 2 for k = 0, then 6, 7 for k = 1, then 4, 3 for k = 2. Numbers 0 and 5 come from
// the column of the real X0.
template <class T, class At> ZQR_INLINE void store_joined(At at, T* x, int length, int m, int k, Pack<Cx<T>> y)
{
    const auto z = (Cx<T>*)(x + 1);
    if (2 * k < length) at.store(z + k * m, y);
    else at.store(z + (length - k) * m - 2, -1, conjugate(y));
}
template <class At, class Length, class T>
ZQR_INLINE Pack<Cx<T>> load_twiddle(At at, Length n, const Cx<T>* table, int i)
{
    // Skips the row of j = 0 and ends up at entry i of the row of j = 1. For a fixed length 3 a
    // row holds 2 factors and i = 1 gives index 2 * 2 - 3 + 1 = 2; for any length 17 it gives 34 -
    // 17 + 1 = 18, after a row of 17. With a fixed length, i = 0 would hit the row before, so
    // callers must not ask for it.
    return at.load(table + 2 * n.twiddles - n.length + i, n.twiddles);
}

// Each block turns `length` spectra of m values into one of length * m values, in the same amount
// of memory. Since results go to both ends of the block while later columns are still unread, src
// and dst must not overlap.
template <class T, class Length>
ZQR_INLINE void join_spectra(Length n, const T* src, T* dst, int m, int count, const Cx<T>* table)
{
    for (int b = 0; b < count; b++, src += n.length * m, dst += n.length * m) {
        // Column j = 0 consists of the real X0 of each spectrum, so it is a transform of reals
        // without twiddles. It gives X(0) and the numbers X(k m), the latter at 2 k m - 1 and 2 k
        // m.
        n.analyse([&](int i) ZQR_LAMBDA { return load1(src + i * m); }, [&](auto y) ZQR_LAMBDA { store1(dst, y); },
            [&](int k, auto re, auto im) ZQR_LAMBDA {
                store1(dst + 2 * k * m - 1, re);
                store1(dst + 2 * k * m, im);
            });
        // Columns 1 to m / 2 are enough: those above would give the conjugates of the same
        // results.
        sweep<Cx<T>>(m / 2, n.peel, [&](auto at) ZQR_LAMBDA {
            n.template transform<forward>(
                [&](int i) ZQR_LAMBDA {
                    const auto x = at.load((const Cx<T>*)(src + i * m + 1));
                    return i ? rotated<forward>(x, load_twiddle(at, n, table, i)) : x;
                },
                [&](int k, auto y) ZQR_LAMBDA { store_joined(at, dst, n.length, m, k, y); });
        });
    }
}
// Undoes join_spectra step by step: the columns are transformed first and the twiddles applied to
// the results, where the forward direction turns its input before the transform. Both read the
// same table.
template <class T, class Length>
ZQR_INLINE void part_spectra(Length n, const T* src, T* dst, int m, int count, const Cx<T>* table)
{
    for (int b = 0; b < count; b++, src += n.length * m, dst += n.length * m) {
        n.synthesise([&]() ZQR_LAMBDA { return load1(src); },
            [&](int k, auto& re, auto& im) ZQR_LAMBDA {
                re = load1(src + 2 * k * m - 1);
                im = load1(src + 2 * k * m);
            },
            [&](int i, auto y) ZQR_LAMBDA { store1(dst + i * m, y); });
        sweep<Cx<T>>(m / 2, n.peel, [&](auto at) ZQR_LAMBDA {
            // The transform needs a full column, so load_joined() supplies the rows above the
            // middle as conjugates of stored numbers.
            n.template transform<inverse>([&](int k) ZQR_LAMBDA { return load_joined(at, src, n.length, m, k); },
                [&](int i, auto y) ZQR_LAMBDA {
                    if (i) y = rotated<inverse>(y, load_twiddle(at, n, table, i));
                    at.store((Cx<T>*)(dst + i * m + 1), y);
                });
        });
    }
}

template <class T, int P, int sign>
void first_pass(const T* src, int stride, T* dst, int count, int starts, const int* start)
{
    if (sign == forward) analyse_columns(FixedLength<T, P>{}, src, stride, dst, count, starts, start);
    else synthesise_columns(FixedLength<T, P>{}, src, stride, dst, count, starts, start);
}
template <class T, int sign>
void first_pass_of_any(const T* src, int stride, T* dst, int length, int count, const T* direct, T* scratch)
{
    // Handles one start only, and the caller has already moved src and dst to it.
    const int start = 0;
    const AnyLength<T> n{length, direct, scratch};
    if (sign == forward) analyse_columns(n, src, stride, dst, count, 1, &start);
    else synthesise_columns(n, src, stride, dst, count, 1, &start);
}
template <class T, int P, int sign> void level_pass(const T* src, T* dst, int m, int count, const Cx<T>* twiddles)
{
    if (sign == forward) join_spectra(FixedLength<T, P>{}, src, dst, m, count, twiddles);
    else part_spectra(FixedLength<T, P>{}, src, dst, m, count, twiddles);
}
template <class T, int sign>
void level_pass_of_any(const T* src, T* dst, int fact, int m, const T* direct, const Cx<T>* twiddles, T* scratch)
{
    const AnyLength<T> n{fact, direct, scratch};
    if (sign == forward) join_spectra(n, src, dst, m, 1, twiddles);
    else part_spectra(n, src, dst, m, 1, twiddles);
}

// ---- Driver

template <class T, int sign> struct RealMixedRadix {
    const DftPlan<T>& plan;
    T* const scratch;  // for the passes of large factors

    // Runs on the innermost level's record, read under other names: its factor is the number of
    // neighbouring columns, its column count the length of each transform. So each start yields
    // just the spectra that one block of that level joins.
    void first(const T* src, T* dst) const
    {
        const auto& [count, length, stride, starts, unused, twiddles] = plan.levels[plan.last_level];
        switch (length) {
        case 3: return first_pass<T, 3, sign>(src, stride, dst, count, starts, plan.starts);
        case 5: return first_pass<T, 5, sign>(src, stride, dst, count, starts, plan.starts);
        case 7: return first_pass<T, 7, sign>(src, stride, dst, count, starts, plan.starts);
        case 11: return first_pass<T, 11, sign>(src, stride, dst, count, starts, plan.starts);
        case 13: return first_pass<T, 13, sign>(src, stride, dst, count, starts, plan.starts);
        }
        // The length of the first pass is no level's factor, so its table lies in the record after
        // the last level, which has to exist whenever the length is not one of the cases above.
        const T* const direct = plan.levels[plan.last_level + 1].direct;
        for (int b = 0; b < starts; b++) {
            // Samples lie at the start's offset and spectra in successive blocks. Which of them is
            // the source depends on the direction, so the two offsets change places below.
            const int samples = plan.starts[b], spectra = b * count * length;
            first_pass_of_any<T, sign>(src + (sign == forward ? samples : spectra), stride,
                dst + (sign == forward ? spectra : samples), length, count, direct, scratch);
        }
    }

    // `count` is the number of successive blocks of fact * m values. Fixed factors take them all
    // in one call, while the general pass knows only one block and is called for each.
    void level(int k, const T* src, T* dst, int count) const
    {
        const auto& [fact, m, stride, run, direct, twiddles] = plan.levels[k];
        switch (fact) {
        case 3: return level_pass<T, 3, sign>(src, dst, m, count, twiddles);
        case 5: return level_pass<T, 5, sign>(src, dst, m, count, twiddles);
        case 7: return level_pass<T, 7, sign>(src, dst, m, count, twiddles);
        case 11: return level_pass<T, 11, sign>(src, dst, m, count, twiddles);
        case 13: return level_pass<T, 13, sign>(src, dst, m, count, twiddles);
        }
        for (int b = 0; b < count; b++, src += fact * m, dst += fact * m)
            level_pass_of_any<T, sign>(src, dst, fact, m, direct, twiddles, scratch);
    }

    // The transform of level k, between samples `stride` apart and one spectrum. Short ones go through each pass
    // together, long ones one at a time. No pass works in place: `work` has room for two more blocks.
    void run(int k, const T* src, T* dst, T* work) const
    {
        const auto& record = plan.levels[k];
        const int last = plan.last_level, m = record.columns, n = record.factor * m;
        // The descent puts this level's data in the first n values of `work` and gives the rest to
        // the parts. A part has at most n / 3 values and needs at most twice that, so 2 n values
        // suffice at each depth.
        if (k < last && n > DftLimits<T>::depth_first) {
            if (sign == inverse) level(k, src, work, 1);
            for (int i = 0; i < record.factor; i++) {
                const int samples = i * record.stride;
                // Part i takes every factor-th sample of this level, beginning at sample i, and
                // its spectrum lies at i * m. In the forward direction all parts must be finished
                // before level() joins them; in the inverse one level() has to part them first.
                if (sign == forward) run(k + 1, src + samples, work + i * m, work + n);
                else run(k + 1, work + i * m, dst + samples, work + n);
            }
            if (sign == forward) level(k, work, dst, 1);
            return;
        }
        // What the passes of level j leave on the side of the samples.
        const auto inner = [&](int j) { return work + (j - k) % 2 * n; };
        // Passes alternate between two blocks of n values, so neighbours never share one. With k =
        // 0 and last = 2 the data go from src to work, work + n, work and dst. The `run` of each
        // level has to count its blocks within these n values, not within the whole transform.
        if (sign == forward) {
            first(src, inner(last));
            for (int j = last; j >= k; j--) level(j, inner(j), j == k ? dst : inner(j - 1), plan.levels[j].run);
        }
        else {
            // The same path backwards. In both directions src is read to its end before dst is
            // first written, so the whole transform may have src == dst although its passes may
            // not; transform_real() relies on this when it restores the order in dst.
            for (int j = k; j <= last; j++) level(j, j == k ? src : inner(j - 1), inner(j), plan.levels[j].run);
            first(inner(last), dst);
        }
    }
};

} // namespace

// `work` has to hold 2 n values for the passes, followed by the scratch that direct transforms of
// other factors use.
template <class T, int sign> void mixed_radix_real(const DftPlan<T>& plan, const T* src, T* dst, T* work)
{
    const int n = plan.levels[0].factor * plan.levels[0].columns;
    RealMixedRadix<T, sign>{plan, work + 2 * n}.run(0, src, dst, work);
}

// Prime names stand for first passes and Fact names for level passes. A length without a case in
// the driver's switches still works, but through the general passes.
#define PASSES(T, P, Direction, sign, s)                                                          \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDft##Direction##_Prime##P##_##s, first_pass<T, P, sign>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDft##Direction##_Fact##P##_##s, level_pass<T, P, sign>)
#define REAL(T, Direction, sign, s)                                                        \
    template void signal::mixed_radix_real<T, sign>(const DftPlan<T>&, const T*, T*, T*);  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDft##Direction##_Prime_##s, first_pass_of_any<T, sign>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDft##Direction##_Fact_##s, level_pass_of_any<T, sign>)  \
    PASSES(T, 3, Direction, sign, s)                                                       \
    PASSES(T, 5, Direction, sign, s)                                                       \
    PASSES(T, 7, Direction, sign, s)                                                       \
    PASSES(T, 11, Direction, sign, s)                                                      \
    PASSES(T, 13, Direction, sign, s)
// The template is defined only in this source file, so transform_odd() and transform_factored()
// depend on these instantiations for both types and directions. Direction and sign must be kept in
// agreement, as nothing checks one against the other.
REAL(double, Fwd, forward, 64f)
REAL(double, Inv, inverse, 64f)
REAL(float, Fwd, forward, 32f)
REAL(float, Inv, inverse, 32f)

} // namespace zqr::signal
