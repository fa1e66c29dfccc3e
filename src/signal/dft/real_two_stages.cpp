// Transforms of an odd number n = f m of real values in two stages. As in the transforms of complex numbers, f lines of
// m values are transformed, then m columns across their spectra. But two lines go together as the parts of complex
// numbers, and half of the columns are enough: the others give the conjugates of the same results.
#include "two_stages.h"

#include <algorithm>

namespace zqr::signal {
namespace {

template <class T> struct RealStages {
    const int f, m;
    const int pairs = (f + 1) / 2;  // of lines; the last one is alone
    const int half = (m + 1) / 2;   // numbers of a line's spectrum that go on

    // Lines and columns share their place. Spectra of pairs have one more number, the first again.
    int lines_size() const { return 2 * pairs * half; }
    int spectra_size() const { return pairs * (m + 1); }

    // For each line and number k, what makes the turned spectrum of the line: a factor of Z[k] + conj(Z[m - k]) for the
    // first line of a pair, whose spectrum is Z, and of their difference for the second.
    void fill_factors(Cx<T>* factor, const Cx<T>* root) const
    {
        for (int line = 0; line < 2 * pairs; line++)
            for (int k = 0; k < half; k++) {
                const Cx<T> w = root[line * k];
                *factor++ = line % 2 ? Cx<T>(w.im / 2, -w.re / 2) : Cx<T>(w.re / 2, w.im / 2);
            }
    }

    void separate(Cx<T>* spectra, const Cx<T>* factors, Cx<T>* lines) const
    {
        for (int p = 0; p < pairs; p++, spectra += m + 1, lines += 2 * half, factors += 2 * half) {
            spectra[m] = spectra[0];
            sweep<Cx<T>>(half, 0, [&](auto at) ZQR_LAMBDA {
                const auto z = at.load(spectra), other = conjugate(at.load(spectra + m, -1));
                at.store(lines, (z + other) * at.load(factors));
                at.store(lines + half, (z - other) * at.load(factors + half));
            });
        }
    }
    void combine(const Cx<T>* lines, const Cx<T>* factors, Cx<T>* spectra) const
    {
        for (int p = 0; p < pairs; p++, spectra += m + 1, lines += 2 * half, factors += 2 * half)
            sweep<Cx<T>>(half, 0, [&](auto at) ZQR_LAMBDA {
                const auto first = conj(at.load(factors)) * at.load(lines),
                           second = conj(at.load(factors + half)) * at.load(lines + half);
                const auto sum = first + second, difference = first - second;
                at.store(spectra + m, -1, conjugate(difference + difference));
                at.store(spectra, sum + sum);
            });
    }

    // Between the values and lines of pairs.
    void pair_up(const T* src, Strided<Cx<T>> lines) const
    {
        for (int i = 0; i < m; i++, src += f, lines.at += lines.stride) {
            const auto x = (const Cx<T>*)src;
            Cx<T>* to = lines.at;
            for (int p = 0; p < pairs - 1; p++, to += lines.dist) store1(to, load1(x + p));
            store1(to, {signal::pairs<T>(src[f - 1], 0)});
        }
    }
    void part(Strided<Cx<T>> lines, T* dst) const
    {
        for (int i = 0; i < m; i++, dst += f, lines.at += lines.stride) {
            const auto y = (Cx<T>*)dst;
            const Cx<T>* from = lines.at;
            for (int p = 0; p < pairs - 1; p++, from += lines.dist) store1(y + p, load1(from));
            dst[f - 1] = from->re;
        }
    }

    // Row q of the columns holds numbers q m, q m + 1 ... of the spectrum. Those beyond the middle are conjugates.
    void store_spectrum(const Cx<T>* columns, T* dst) const
    {
        const auto y = (Cx<T>*)(dst - 1);
        dst[0] = columns[0].re;
        copy(half - 1, columns + 1, y + 1);
        for (int q = 1; q < pairs; q++) copy(half, columns + q * half, y + q * m);
        for (int q = pairs; q < f; q++)
            for (int k = 1; k < half; k++) store1(y + (f - q) * m - k, conjugate(load1(columns + q * half + k)));
    }
    void load_spectrum(const T* src, Cx<T>* columns) const
    {
        const auto y = (const Cx<T>*)(src - 1);
        columns[0] = src[0];
        copy(half - 1, y + 1, columns + 1);
        for (int q = 1; q < pairs; q++) copy(half, y + q * m, columns + q * half);
        for (int q = pairs; q < f; q++)
            for (int k = 0; k < half; k++) store1(columns + q * half + k, conjugate(load1(y + (f - q) * m - k)));
    }

private:
    // Mostly too short for a call.
    static ZQR_INLINE void copy(int n, const Cx<T>* from, Cx<T>* to)
    {
        for (int i = 0; i < n; i++) store1(to + i, load1(from + i));
    }
};

} // namespace

template <class T> int build_real_two_stages(DftPlan<T>& plan, int f, int m, const Cx<T>* base, PlanMemory& tables,
    PlanMemory& scratch)
{
    plan.levels[0] = {f, m, 1, 1, nullptr, nullptr};
    plan.levels[1].factor = m;
    const RealStages<T> stages{f, m};
    const int64_t element = sizeof(Cx<T>);
    Cx<T>*& factors = plan.levels[0].twiddles;
    if (!tables.take(factors, element * stages.lines_size())) return no_memory;
    if (factors) stages.fill_factors(factors, base);
    return build_lines(plan, m, element * (stages.lines_size() + stages.spectra_size()), tables, scratch);
}

template <class T, int sign> void real_two_stages(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work)
{
    const auto& [f, m, stride, run, direct, factors] = plan.levels[0];
    const RealStages<T> stages{f, m};
    const int pairs = stages.pairs, half = stages.half;
    Cx<T>* const spectra = aligned(work + stages.lines_size());
    // Codelets take pairs of values that lie side by side, a plan those that lie where their spectra will be.
    const Strided<Cx<T>> lines = {spectra, 1, m + 1}, values = plan.inner ? lines : Strided<Cx<T>>{work, pairs, 1};
    const auto transform_between = [&](Strided<Cx<T>> from, Strided<Cx<T>> to) {
        Cx<T>* const inner_work = aligned(spectra + stages.spectra_size());
        transform_lines<T, sign>(plan, {from.at, from.stride, from.dist}, to, pairs, 1, inner_work);
    };
    const auto transform_column = codelet<T>(f);
    if (sign == forward) {
        stages.pair_up(src, values);
        transform_between(values, lines);
        stages.separate(spectra, factors, work);
        transform_column({work, half, 1}, {work, half, 1}, half, false, 1);
        stages.store_spectrum(work, dst);
    }
    else {
        stages.load_spectrum(src, work);
        transform_column({work, half, 1}, {work, half, 1}, half, true, 1);
        std::fill_n(work + f * half, half, Cx<T>(0));  // the partner of the last line
        stages.combine(work, factors, spectra);
        transform_between(lines, values);
        stages.part(values, dst);
    }
}

#define REAL_TWO_STAGES(T)                                                                             \
    template int build_real_two_stages(DftPlan<T>&, int, int, const Cx<T>*, PlanMemory&, PlanMemory&); \
    template void real_two_stages<T, forward>(const DftPlan<T>&, const T*, T*, Cx<T>*);                \
    template void real_two_stages<T, inverse>(const DftPlan<T>&, const T*, T*, Cx<T>*);
REAL_TWO_STAGES(float)
REAL_TWO_STAGES(double)

} // namespace zqr::signal
