// The line engine: runs dimension kernels, which want contiguous lines, over strided arrays of any rank.
#pragma once

#include "common/memory.h"
#include "dft/backends/moves.h"
#include "dft/backends/plan_kernels.h"
#include "dft/dfti/node.h"
#include "signal/codelets/codelets.h"
#include "signal/codelets/columns.h"
#include <algorithm>

namespace zqr::dft {

// Memory of one call, on the stack if it is small.
template <class T> using Scratch = Work<T, 16384>;

// Equally spaced lines of n elements: element i of line v is data[v * dist + i * stride].
template <class T> struct Lines {
    T* data;
    int n, stride, dist;

    T* operator[](int v) const { return data + v * dist; }
    uint64_t bytes() const { return uint64_t(sizeof(T)) * std::max(n, 1); }
    bool interleaved() const { return abs(dist) < abs(stride); }
};

// What a line takes up of the first-level cache, in bytes, where its elements lie multiples of `step` apart. A large
// power of two gives them few places.
template <class T> unsigned footprint(const Lines<T>& line, int step)
{
    const unsigned bytes = step * sizeof(T);
    return line.n * std::clamp(bytes & -bytes, 64u, 4096u);
}
// Whether it fits. Neighbours share its cache lines, which must last until all of them are done.
template <class T> bool stays_cached(const Lines<T>& line) { return footprint(line, line.stride) <= 32768; }

// Between rows of a buffer, in bytes: an odd number of cache lines. Rows a power of two apart would share their places
// in the cache.
inline uint64_t line_pitch(uint64_t bytes) { return (bytes + 127) / 128 * 128 + 64; }

template <class In, class Out> constexpr bool all_complex = is_complex<In> && is_complex<Out>;

// Runs a dimension's kernel on lines of n numbers. Kernels want contiguous lines. A short one has a codelet behind it
// that takes many, as many at once as fill a register, and complex ones wherever they lie.
template <class In, class Out> class LineKernel {
    using T = Real<Out>;
    static constexpr bool complex = all_complex<In, Out>;
    DimensionKernel kernel;
    DftNode* record;
    void* work;
    std::conditional_t<complex, Codelet<T>, RealCodelet<T>> code = nullptr;
    const Cx<T>* roots = nullptr;
    bool backward;
    T scale;

public:
    LineKernel(Codelet<T> code, bool backward) : code(code), backward(backward), scale(1) {}

    LineKernel(DimensionKernel kernel, DftNode* record, void* work) : kernel(kernel), record(record), work(work)
    {
        if constexpr (complex) {
            // The thread layer hands over a kernel and nothing more: that tells the direction.
            const auto* own = record->kernels[complex_kind<T>];
            backward = kernel == own[1];
            if (kernel != own[backward]) return;
            scale = backward ? commit_scale<T, true>(record) : commit_scale<T, false>(record);
            roots = (const Cx<T>*)record->column_roots;
            code = (Codelet<T>)record->codelet;
        } else {
            backward = kernel == backward_from_ccs<T>;
            if (!is_ccs(record) || !(backward || kernel == record->kernels[real_kind<T>][0])) return;
            scale = backward ? commit_scale<T, true>(record) : commit_scale<T, false>(record);
            code = real_codelet<T>(record->length, backward);
        }
    }

    // Neighbours can go side by side where they are, through two codelets with whole cache lines.
    bool takes_columns(const Lines<const In>& from, const Lines<Out>& to) const
    {
        if (!roots) return false;
        const int f = column_factor(from.n), m = from.n / f;
        return stays_cached<const In>({from.data, m, f * from.stride, 1}) &&
               stays_cached<Out>({to.data, f, m * to.stride, 1});
    }
    int columns(const Lines<const In>& from, const Lines<Out>& to, int count) const
    {
        constexpr int block = columns_together<T>;
        const Scratch<Cx<T>> rows(uint64_t(from.n) * block);
        if (!rows) return DFTI_MEMORY_ERROR;
        const bool far = uint64_t(from.n) * abs(from.stride) * sizeof(In) > 1 << 19;
        for (int v = 0; v < count;) {
            const int rest = count - v;
            const int m = std::min(block, rest == block + 1 ? block - 1 : rest);  // never one alone
            transform_columns<T>(from.n, {from[v], from.stride, 1}, {to[v], to.stride, 1}, m, backward, scale, roots,
                                 rows, far && m < rest);
            v += m;
        }
        return 0;
    }

    // Or a codelet takes them in blocks, copied to where it finds them in the cache.
    int blocks(const Lines<const In>& from, const Lines<Out>& to, int count) const
    {
        constexpr int longest = 512 / sizeof(In), line = 64 / sizeof(In);
        const int n = from.n, block = std::min<int>(longest, 16384 / sizeof(In) / n / line * line);
        const Scratch<In> copy(n * block);
        for (int v = 0; v < count; v += block) {
            const int m = std::min(block, count - v);
            copy_rows<In>(n, m, from[v], from.stride, copy, block);
            code({copy, block, 1}, {copy, block, 1}, m, backward, scale);
            copy_rows<In>(n, m, copy, block, to[v], to.stride);
        }
        return 0;
    }

    // Whether a call for many lines is cheaper than many calls.
    bool takes_many() const { return code; }

    // Whether lines can be transformed where they are.
    bool takes(const Lines<const In>& from, const Lines<Out>& to) const
    {
        return (from.stride == 1 && to.stride == 1) || (complex && code && stays_cached(from) && stays_cached(to));
    }

    // Transforms lines first ... first + count - 1.
    ZQR_INLINE int operator()(const Lines<const In>& from, const Lines<Out>& to, int first, int count) const
    {
        int v = first, status = 0;
        if (code) v += run_code(from, to, first, count);
        for (; v < first + count && !status; v++) status = kernel((void*)from[v], to[v], record, work);
        return status;
    }

private:
    // Returns how many lines it has transformed.
    ZQR_INLINE int run_code(const Lines<const In>& from, const Lines<Out>& to, int first, int count) const
    {
        if constexpr (complex)
            code({from[first], from.stride, from.dist}, {to[first], to.stride, to.dist}, count, backward, scale);
        else {
            // Kernels of even lengths are quicker with the few lines that would leave a register half empty.
            constexpr int lanes = 16 / sizeof(T), in = sizeof(In) / sizeof(T), out = sizeof(Out) / sizeof(T);
            if (!record->kernel_kind && count % lanes <= lanes / 2) count -= count % lanes;
            code((const T*)from[first], in * from.dist, (T*)to[first], out * to.dist, count, scale);
            if (backward && leaves_spectrum(record, from[first], to[first]))
                settle_rest(record, (T*)to[first], out * to.dist, count);
        }
        return count;
    }
};

// Lines from memory come while the one before is transformed: a twelfth of the time of large planes.
template <class In, class Out> [[gnu::noinline]]
int run_from_memory(const Lines<const In>& from, const Lines<Out>& to, int count, const LineKernel<In, Out>& transform)
{
    const int block = std::max<int>(2, 2048 / from.bytes());
    int status = 0;
    for (int v = 0; v < count && !status; v += block) {
        for (int next = v + block; next < std::min(v + 2 * block, count); next++) fetch(from[next], from.bytes());
        status = transform(from, to, v, std::min(block, count - v));
    }
    return status;
}

// Lines that the kernel can't take where they are. They go through rows of their own, a block at a time, and no line of
// a block is written before all are read.
template <class In, class Out> [[gnu::noinline]]
int run_copies(const Lines<const In>& from, const Lines<Out>& to, int count, const LineKernel<In, Out>& transform)
{
    const bool many = transform.takes_many();
    if constexpr (all_complex<In, Out>) {
        if (from.dist == 1 && to.dist == 1 && count > 1) {
            if (transform.takes_columns(from, to)) return transform.columns(from, to, count);
            if (many) return transform.blocks(from, to, count);
        }
    }

    // As many lines as go together, or two cache lines of neighbours. Others gain nothing from a larger buffer.
    const bool interleaved = from.interleaved() || to.interleaved();
    const uint64_t bytes = std::max(from.bytes(), to.bytes()), pitch = many ? bytes : line_pitch(bytes);
    int block = std::min<int>(count, many ? 4096 / pitch : interleaved ? 128 / sizeof(In) : 1);
    // Results that share few places of the cache push each other out while they are stored: only lines that take up no
    // more than twice the cache go together, as measured.
    if (many && !interleaved && block > 1)
        block = std::clamp<int>(2 * 32768 / footprint(to, to.stride | to.dist), 1, block);
    const Scratch<char> rows(block * pitch);
    if (!rows) return DFTI_MEMORY_ERROR;
    const Lines<const In> in = {(const In*)+rows, from.n, 1, int(pitch / sizeof(In))};
    const Lines<Out> out = {(Out*)+rows, to.n, 1, int(pitch / sizeof(Out))};

    for (int v = 0; v < count; v += block) {
        const int m = std::min(block, count - v), together = many ? m : 2;
        gather_lines(from.n, m, (In*)+rows, in.dist, from[v], from.stride, from.dist);
        int status = 0;
        for (int r = 0; r < m && !status; r += together) {
            // A part of the next block; that is up to a tenth of the time of large arrays.
            if (interleaved && v + block < count) {
                const int end = std::min(r + together, m) * from.n / m;
                for (int i = r * from.n / m; i < end; i++) fetch(from[v + block] + i * from.stride, 128);
            }
            status = transform(in, out, r, std::min(together, m - r));
        }
        if (status) return status;
        scatter_lines(to.n, m, (const Out*)+rows, out.dist, to[v], to.stride, to.dist);
    }
    return 0;
}

// Transforms `count` lines. In and Out may differ: a real line of n numbers becomes a complex one of n / 2 + 1, or the
// reverse.
template <class In, class Out>
int run_lines(const Lines<const In>& from, const Lines<Out>& to, int count, const LineKernel<In, Out>& transform)
{
    if (!transform.takes(from, to)) return run_copies(from, to, count, transform);
    const bool far = from.stride == 1 && count * from.bytes() > 1 << 20;
    return far ? run_from_memory(from, to, count, transform) : transform(from, to, 0, count);
}
template <class In, class Out>
int run_lines(const Lines<const In>& from, const Lines<Out>& to, int count, DimensionKernel kernel, DftNode* record,
              void* work)
{
    return count < 1 ? 0 : run_lines(from, to, count, LineKernel<In, Out>(kernel, record, work));
}

// One loop over strided data: a dimension with its kernel, or a batch without one. The lengths of the two sides differ
// in the first dimension of a real transform.
struct Level {
    struct Extent {
        int length, stride;
    } in, out;
    DimensionKernel kernel;
    DftNode* record;
};

// A transform along several levels, the innermost first. All inner levels of one position are finished before the next
// one is begun, or of as many positions as stay in the cache together. The innermost kernel reads the input and writes
// the output, the others work in the output.
template <class In, class Out> class Levels {
    Level level[8];
    int levels = 0, first = 0;
    void* work;

public:
    explicit Levels(void* work) : work(work) {}

    void add(const Level& l) { level[levels++] = l; }
    // A batch goes where its distance places it.
    void add_batch(const Level::Extent& in, const Level::Extent& out)
    {
        int at = levels++;
        for (; at && abs(level[at - 1].out.stride) > abs(out.stride); at--) level[at] = level[at - 1];
        level[at] = {in, out, nullptr, nullptr};
    }

    int run(const In* in, Out* out)
    {
        while (first < levels - 1 && !level[first].kernel) first++;
        return run(levels - 1, in, out);
    }

private:
    [[gnu::noinline]]  // g++ would copy the recursion into itself
    int run(int top, const In* in, Out* out)
    {
        Level& outer = level[top];
        const int all = outer.in.length, fitting = cached_together(top), together = std::max(fitting, 1);
        if (fitting == all || top == first || top == 1) return level_by_level(top, fitting == all, in, out);

        // What lies below goes first, for a few positions at a time. This level's own kernel needs all of them: until
        // then the level is a batch of those few.
        const Level whole = outer;
        outer.kernel = nullptr;
        int status = 0;
        for (int i = 0; i < all && !status; i += together) {
            const In* from = in + i * whole.in.stride;
            Out* to = out + i * whole.out.stride;
            outer.in.length = outer.out.length = std::min(together, all - i);
            status = together == 1 ? run(top - 1, from, to) : level_by_level(top, true, from, to);
        }
        outer = whole;
        return status || !outer.kernel ? status : along<Out, &Level::out>(top, top, false, out, out);
    }

    // Each level for all positions of the others.
    int level_by_level(int top, bool cached, const In* in, Out* out)
    {
        int status = along<In, &Level::in>(first, top, cached, in, out);
        for (int k = first + 1; k <= top && !status; k++) {
            if (level[k].kernel) status = along<Out, &Level::out>(k, top, cached, out, out);
        }
        return status;
    }

    // How many positions of a level stay in the first-level cache, with all that lies below them; 0 if not even one.
    int cached_together(int top) const
    {
        const auto bytes = [](const Level& l, int count) {
            return uint64_t(count) * std::max(abs(l.in.stride) * sizeof(In), abs(l.out.stride) * sizeof(Out));
        };
        constexpr unsigned room = 16384;
        uint64_t inner = 0;
        for (int k = 0; k < top; k++) inner += bytes(level[k], std::max(level[k].in.length, level[k].out.length) - 1);
        const int all = level[top].in.length;
        if (inner + bytes(level[top], all - 1) <= room) return all;
        return inner < room ? 1 + unsigned(room - inner) / unsigned(bytes(level[top], 1)) : 0;
    }

    struct Loop {
        int length, in, out;

        bool leads_to(const Loop& next) const { return next.in == length * in && next.out == length * out; }
    };

    // Transforms along one level for every index of the others up to `top`.
    template <class From, Level::Extent Level::*side> [[gnu::noinline]]
    int along(int k, int top, bool cached, const From* from, Out* to)
    {
        Loop loops[8];
        int n = 0;
        for (int j = 0; j <= top; j++) {
            const Loop next = {(level[j].*side).length, (level[j].*side).stride, level[j].out.stride};
            if (j == k || next.length == 1) continue;
            if (n && loops[n - 1].leads_to(next)) loops[n - 1].length *= next.length;
            else loops[n++] = next;
        }
        if (!n) loops[n++] = {1, 0, 0};
        const Level& l = level[k];
        const LineKernel<From, Out> transform(l.kernel, l.record, work);
        if (cached && transform.takes_many())  // the fewer calls, the better
            for (int j = 1; j < n; j++) if (loops[j].length > loops[0].length) std::swap(loops[0], loops[j]);

        // The first loop is one call; the calls number the positions of the others.
        int calls = 1, status = 0;
        for (int j = 1; j < n; j++) calls *= loops[j].length;
        for (int i = 0; i < calls && !status; i++) {
            const From* x = from;
            Out* y = to;
            for (int j = 1, rest = i; rest; rest /= loops[j++].length) {
                const int at = rest % loops[j].length;
                x += at * loops[j].in;
                y += at * loops[j].out;
            }
            status = run_lines<From, Out>({x, (l.*side).length, (l.*side).stride, loops->in},
                                          {y, l.out.length, l.out.stride, loops->out}, loops->length, transform);
        }
        return status;
    }
};

} // namespace zqr::dft
