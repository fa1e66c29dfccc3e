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

// Whether a line fits into the first-level cache. Neighbours share its cache lines, which must last until all of them
// are done; a large power of two between them gives them few places.
template <class T> bool stays_cached(const Lines<T>& line)
{
    constexpr unsigned ways = 8, way = 4096;
    const unsigned step = line.stride * sizeof(T), spacing = std::clamp(step & -step, 64u, way);
    return unsigned(line.n) * spacing <= ways * way;
}

// Between rows of a buffer, in bytes: an odd number of cache lines. Rows a power of two apart would share their places
// in the cache.
inline uint64_t line_pitch(uint64_t bytes) { return (bytes + 127) / 128 * 128 + 64; }

// Runs a dimension's kernel on lines of n numbers. Kernels want contiguous lines, but the codelet behind one takes any,
// as many at once as fill a register.
template <class In, class Out> class LineKernel {
    using T = Real<Out>;
    DimensionKernel kernel;
    DftNode* record;
    void* work;
    Codelet<T> code = nullptr;
    const Cx<T>* roots = nullptr;
    bool backward;
    T scale;

public:
    LineKernel(Codelet<T> code, bool backward) : code(code), backward(backward), scale(1) {}

    LineKernel(DimensionKernel kernel, DftNode* record, void* work) : kernel(kernel), record(record), work(work)
    {
        if constexpr (std::is_same_v<In, Out> && is_complex<In>) {
            // The thread layer hands over a kernel and nothing more: that tells the direction.
            const auto* own = record->kernels[complex_kind<T>];
            backward = kernel == own[1];
            if (kernel != own[backward]) return;
            scale = backward ? commit_scale<T, true>(record) : commit_scale<T, false>(record);
            roots = (const Cx<T>*)record->column_roots;
            code = (Codelet<T>)record->codelet;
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
        if constexpr (std::is_same_v<In, Out> && is_complex<In>) {
            constexpr int block = columns_together<T>;
            const Scratch<Cx<T>> rows(uint64_t(from.n) * block);
            if (!rows) return DFTI_MEMORY_ERROR;
            const bool far = uint64_t(from.n) * abs(from.stride) * sizeof(In) > 1 << 19;
            for (int v = 0; v < count;) {
                const int rest = count - v;
                const int m = std::min(block, rest == block + 1 ? block - 1 : rest);  // never one alone
                transform_columns<T>(from.n, {from[v], from.stride, 1}, {to[v], to.stride, 1}, m, backward, scale,
                                     roots, rows, far && m < rest);
                v += m;
            }
        }
        return 0;
    }

    // Or in blocks, copied to where one codelet finds them in the cache.
    bool takes_blocks() const { return code; }
    int blocks(const Lines<const In>& from, const Lines<Out>& to, int count) const
    {
        if constexpr (std::is_same_v<In, Out> && is_complex<In>) {
            constexpr int longest = 512 / sizeof(In), line = 64 / sizeof(In);
            const int n = from.n, block = std::min<int>(longest, 16384 / sizeof(In) / n / line * line);
            const Scratch<In> copy(n * block);
            for (int v = 0; v < count; v += block) {
                const int m = std::min(block, count - v);
                copy_rows<In>(n, m, from[v], from.stride, copy, block);
                code({copy, block, 1}, {copy, block, 1}, m, backward, scale);
                copy_rows<In>(n, m, copy, block, to[v], to.stride);
            }
        }
        return 0;
    }

    // Whether lines can be transformed where they are.
    bool takes(const Lines<const In>& from, const Lines<Out>& to) const
    {
        return (from.stride == 1 && to.stride == 1) || (code && stays_cached(from) && stays_cached(to));
    }

    // Transforms lines first ... first + count - 1.
    int operator()(const Lines<const In>& from, const Lines<Out>& to, int first, int count) const
    {
        if constexpr (std::is_same_v<In, Out> && is_complex<In>) {
            if (code) {
                code({from[first], from.stride, from.dist}, {to[first], to.stride, to.dist}, count, backward, scale);
                return 0;
            }
        }
        int status = 0;
        for (int v = first; v < first + count && !status; v++) status = kernel((void*)from[v], to[v], record, work);
        return status;
    }
};

// Transforms `count` lines. Those that the kernel can't take go through rows of their own, a block at a time, and no
// line of a block is written before all are read. In and Out may differ: a real line of n numbers becomes a complex one
// of n / 2 + 1, or the reverse.
template <class In, class Out>
int run_lines(Lines<const In> from, Lines<Out> to, int count, const LineKernel<In, Out>& transform)
{
    const bool direct = transform.takes(from, to);
    if (!direct && from.dist == 1 && to.dist == 1 && count > 1) {
        if (transform.takes_columns(from, to)) return transform.columns(from, to, count);
        if (transform.takes_blocks()) return transform.blocks(from, to, count);
    }
    if (direct) {
        // Lines from memory come while the one before is transformed: a twelfth of the time of large planes.
        const bool far = from.stride == 1 && count * from.bytes() > 1 << 20;
        const int block = far ? 2 : count;
        int status = 0;
        for (int v = 0; v < count && !status; v += block) {
            for (int next = v + block; next < std::min(v + 2 * block, count); next++) fetch(from[next], from.bytes());
            status = transform(from, to, v, std::min(block, count - v));
        }
        return status;
    }

    // Two cache lines of neighbours; lines that lie apart gain nothing from a larger buffer.
    const bool interleaved = from.interleaved() || to.interleaved();
    const int block = std::min<int>(count, interleaved ? 128 / sizeof(In) : 1);
    const uint64_t pitch = line_pitch(std::max(from.bytes(), to.bytes()));
    const Scratch<char> rows(block * pitch);
    if (!rows) return DFTI_MEMORY_ERROR;
    const Lines<const In> in = {(const In*)+rows, from.n, 1, int(pitch / sizeof(In))};
    const Lines<Out> out = {(Out*)+rows, to.n, 1, int(pitch / sizeof(Out))};

    for (int v = 0; v < count; v += block) {
        const int m = std::min(block, count - v);
        gather_lines(from.n, m, (In*)+rows, in.dist, from[v], from.stride, from.dist);
        int status = 0;
        for (int r = 0; r < m && !status; r += 2) {
            // A part of the next block; that is up to a tenth of the time of large arrays.
            if (interleaved && v + block < count) {
                const int end = std::min(r + 2, m) * from.n / m;
                for (int i = r * from.n / m; i < end; i++) fetch(from[v + block] + i * from.stride, 128);
            }
            status = transform(in, out, r, std::min(2, m - r));
        }
        if (status) return status;
        scatter_lines(to.n, m, (const Out*)+rows, out.dist, to[v], to.stride, to.dist);
    }
    return 0;
}
template <class In, class Out>
int run_lines(Lines<const In> from, Lines<Out> to, int count, DimensionKernel kernel, DftNode* record, void* work)
{
    return count < 1 ? 0 : run_lines(from, to, count, LineKernel<In, Out>(kernel, record, work));
}

// One loop over strided data: a dimension with its kernel, or a batch without one. The lengths of the two sides differ
// in the first dimension of a real transform.
struct Level {
    struct Side {
        int length, stride;
    } in, out;
    DimensionKernel kernel = nullptr;
    DftNode* record = nullptr;
};

// A transform along several levels, the innermost first. All inner levels of one position are finished before the next
// one is begun: their data are still in the cache. The innermost kernel reads the input and writes the output, the
// others work in the output.
template <class In, class Out> class Levels {
    Level level[8] = {};
    int levels = 0, first = 0;
    void* work;

public:
    explicit Levels(void* work) : work(work) {}

    void add(const Level& l) { level[levels++] = l; }
    // A batch goes where its distance places it.
    void add_batch(const Level& batch)
    {
        int at = levels++;
        for (; at && abs(level[at - 1].out.stride) > abs(batch.out.stride); at--) level[at] = level[at - 1];
        level[at] = batch;
    }

    int run(const In* in, Out* out)
    {
        while (!level[first].kernel) first++;
        return run(levels - 1, in, out);
    }

private:
    int run(int top, const In* in, Out* out)
    {
        const Level& outer = level[top];
        if (top == first) return along<In, &Level::in>(outer, top, in, out);
        int status = 0;
        if (top == 1) status = lines<In, &Level::in>(level[0], outer, outer.in.length, in, out);
        else for (int i = 0; i < outer.in.length && !status; i++) {
            status = run(top - 1, in + i * outer.in.stride, out + i * outer.out.stride);
        }
        return status || !outer.kernel ? status : along<Out, &Level::out>(outer, top, out, out);
    }

    // Transforms along one level for every index of the levels below `inner`.
    template <class From, Level::Side Level::*side> int along(const Level& l, int inner, const From* from, Out* to)
    {
        // Levels that follow each other densely count as one.
        int dense = 0, count = 1;
        const auto follows = [&](const Level& next) {
            return (next.*side).stride == count * (level[0].*side).stride &&
                   next.out.stride == count * level[0].out.stride;
        };
        while (dense < inner && follows(level[dense])) count *= (level[dense++].*side).length;
        if (dense == inner) return lines<From, side>(l, level[0], count, from, to);
        const Level& outer = level[inner - 1];
        int status = 0;
        for (int i = 0; i < (outer.*side).length && !status; i++) {
            status = along<From, side>(l, inner - 1, from + i * (outer.*side).stride, to + i * outer.out.stride);
        }
        return status;
    }

    template <class From, Level::Side Level::*side>
    int lines(const Level& l, const Level& across, int count, const From* from, Out* to)
    {
        return run_lines<From, Out>({from, (l.*side).length, (l.*side).stride, (across.*side).stride},
                                    {to, l.out.length, l.out.stride, across.out.stride}, count, l.kernel, l.record,
                                    work);
    }
};

} // namespace zqr::dft
