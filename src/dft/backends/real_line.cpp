// Long real lines on several threads, or longer than the main backend takes. The n = n1 n2 numbers are a matrix of n2
// rows. Its columns are real lines; number f of all their spectra, turned by exp(-2 pi i f t / n) in column t, is a
// complex line, whose spectrum is every n2-th number of the result from number f on.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/chirp.h"
#include "dft/backends/lines.h"
#include "dft/backends/plans.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/team.h"
#include <tuple>

namespace zqr::dft {
namespace {

// n2 is even if n is, and n1 at most 512 unless the smallest prime factor is larger. An odd prime has n1 = 1.
std::pair<int, int> split(int n)
{
    int n1 = 1, n2 = 2 - n % 2, rest = n / n2;
    for (int p : {3, 5}) {
        if (rest % (p * p) == 0) n1 *= p, n2 *= p, rest /= p * p;
    }
    for (int p = 2; rest > 1;) {
        if (p > rest / p) p = rest;  // a prime
        if (rest % p) {
            p++;
            continue;
        }
        rest /= p;
        (n1 < n2 && (n1 == 1 || int64_t(p) * n1 <= 512) ? n1 : n2) *= p;
    }
    return {n1, n2};
}

template <class T> struct RealLine {
    int n, n1, n2, half, pitch;  // the spectra of the columns are half + 1 rows
    DftNode *columns, *rows;
    Cx<T>* table;

    static bool accepts(const DftNode* node)
    {
        const Iotensor& t = node->work_lengths;
        const int n = t[0].length, format = spectrum_format(node);
        const bool too_long = unsigned(n) > longest_planned(n, sizeof(T) == 8), even = n % 2 == 0;
        return node->precision == precision_of<T> && node->forward_domain == DFTI_REAL && t.rank == 1 &&
               node->work_batch[0].length == 1 && t[0].in_stride == 1 && t[0].out_stride == 1 &&
               (format == DFTI_CCS_FORMAT || (format == DFTI_PERM_FORMAT && even)) &&
               (too_long ? split(n).first > 1 : even && n >= 16384 && node->thread_count > 1);
    }

    int build(DftNode* node)
    {
        n = node->work_lengths[0].length;
        std::tie(n1, n2) = split(n);
        half = n2 / 2;
        pitch = padded<T>(n1);
        if (!(table = chirp_table<T>(4ll * n, half, int64_t(n1) + half))) return DFTI_MEMORY_ERROR;
        if (const int status = create_child(&columns, node, DFTI_REAL, n2)) return status;
        columns->conjugate_even_storage = DFTI_COMPLEX_COMPLEX;
        columns->forward_scale = node->forward_scale;
        columns->backward_scale = node->backward_scale;
        if (const int status = commit_alone(columns)) return status;
        const int status = create_child(&rows, node, DFTI_COMPLEX, n1);
        return status ? status : commit_alone(rows);
    }

    void release()
    {
        for (DftNode* child : {columns, rows}) if (child) child->destroy(child);
        zqr_serv_free(table);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void*, void*)
    {
        const auto [x, y] = real_data<T, backward, out_of_place>(node, a1, a2);
        const Work<Cx<T>> memory((half + 1ull) * pitch);
        Cx<T>* const spectra = memory;
        if (!spectra) return DFTI_MEMORY_ERROR;
        const bool perm = spectrum_format(node) == DFTI_PERM_FORMAT;
        const int status = run_team(node, node->thread_count, [&, x = x, y = y](const Team& team) {
            // Without it the kernels have to find some: nobody may leave while others wait.
            const Scratch<char> work(std::max(columns->dimension_work_size, rows->dimension_work_size));
            const auto [t, count] = team.part(n1, together);
            const auto transform_columns = [&] {
                const DimensionKernel kernel = columns->kernels[real_kind<T>][backward];
                const Lines<T> reals = {x + t, n2, n1, 1};
                const Lines<Cx<T>> column = {spectra + t, half + 1, pitch, 1};
                if constexpr (backward)
                    return run_lines<Cx<T>, T>({column.data, column.n, pitch, 1}, reals, count, kernel, columns, work);
                else return run_lines<T, Cx<T>>({reals.data, n2, n1, 1}, column, count, kernel, columns, work);
            };
            Status status;
            status |= backward ? transform_rows<true>(team, y, perm, spectra, work) : transform_columns();
            team.meet();
            if (!status) status |= backward ? transform_columns() : transform_rows<false>(team, y, perm, spectra, work);
            return status;
        });
        if (backward && !status) clear_rest(node, y, x);
        return status;
    }

private:
    static constexpr int together = 128 / sizeof(Cx<T>);

    // Between number f of the columns' spectra and a line of the result's numbers f, f + n2 ...
    template <bool backward> int transform_row(int f, Cx<T>* spectra, Cx<T>* line, void* work) const
    {
        Cx<T>* row = spectra + f * pitch;
        if (!backward) turn<false>(f, row, line);
        const int status = rows->kernels[complex_kind<T>][backward](line, line, rows, work);
        if (backward) turn<true>(f, line, row);
        return status;
    }

    // This thread's part of the lines.
    template <bool backward> int transform_rows(const Team& team, Cx<T>* y, bool perm, Cx<T>* spectra, void* work) const
    {
        const int block = std::clamp((1 << 18) / pitch, 1, together);
        const Scratch<Cx<T>> lines(uint64_t(block) * pitch);
        if (!lines) return DFTI_MEMORY_ERROR;
        int status = 0;
        const auto [first, count] = team.part((n2 - 1) / 2, together);
        for (int f = first + 1; f <= first + count && !status; f += block) {
            const int m = std::min(block, first + count + 1 - f);
            // What lies beyond the middle is found from the other end, conjugated.
            const int direct = (n1 + 1) / 2, mirrored = n1 - direct;
            Cx<T>* const other = y + (n - f - n2 * direct);
            const auto conjugate = [&] {
                for (Cx<T>* line = lines; line < lines + m * pitch; line += pitch)
                    for (int k = direct; k < n1; k++) line[k] = conj(line[k]);
            };
            if (backward) {
                gather_lines(direct, m, +lines, pitch, y + f, n2, 1);
                gather_lines(mirrored, m, lines + direct, pitch, other, -n2, -1);
                conjugate();
            }
            for (int r = 0; r < m && !status; r++)
                status = transform_row<backward>(f + r, spectra, lines + r * pitch, work);
            if (!backward) {
                conjugate();
                scatter_lines(direct, m, +lines, pitch, y + f, n2, 1);
                scatter_lines(mirrored, m, lines + direct, pitch, other, -n2, -1);
            }
        }

        return team.leads() && !status ? transform_outer_rows<backward>(y, perm, spectra, work) : status;
    }

    // Line 0 and, of an even n, line half: theirs are the real numbers of the spectrum, 0 and n / 2.
    template <bool backward> int transform_outer_rows(Cx<T>* y, bool perm, Cx<T>* spectra, void* work) const
    {
        const Scratch<Cx<T>> lines(uint64_t(2) * pitch);
        if (!lines) return DFTI_MEMORY_ERROR;
        Cx<T> *const first = lines, *const last = lines + pitch;
        const bool even = n % 2 == 0;
        T& middle = perm ? y[0].im : y[n / 2].re;
        const auto number = [=, this](int i) {
            return i == 0 ? Cx<T>(y[0].re) : 2 * i == n ? Cx<T>(middle) : 2 * i < n ? y[i] : conj(y[n - i]);
        };
        for (int k = 0; backward && k < n1; k++) first[k] = number(k * n2);
        for (int k = 0; backward && even && k < n1; k++) last[k] = number(half + k * n2);
        int status = transform_row<backward>(0, spectra, first, work);
        if (!status && even) status = transform_row<backward>(half, spectra, last, work);
        if (backward || status) return status;

        for (int k = 0; 2 * k < n1; k++) y[k * n2] = first[k];
        if (!even) return y[0].im = 0;
        for (int k = 0; 2 * k + 1 < n1; k++) y[half + k * n2] = last[k];
        const T real = (n1 % 2 ? last : first)[n1 / 2].re;
        y[0].im = 0;
        if (!perm) y[n / 2].im = 0;
        middle = real;
        return 0;
    }

    template <bool backward> void turn(int f, const Cx<T>* from, Cx<T>* to) const
    {
        const Cx<T>* const chirp = table + half;
        sweep<Cx<T>>(n1, 0, [&](auto at) {
            const auto x = at.load(from), sum = at.load(chirp + f), difference = at.load(chirp - f);
            at.store(to, backward ? conj(sum) * x * difference : conj(difference) * x * sum);
        });
    }
};

} // namespace
} // namespace zqr::dft

ZQR_BACKEND(par_1d_r2c_d, zqr::dft::RealLine<double>)
ZQR_BACKEND(par_1d_r2c_s, zqr::dft::RealLine<float>)
