// Poisson and Helmholtz problems -u'' + q u = f in the plane and in boxes. All axes but the last are transformed; with
// uneven steps along x, which single precision offers, all but that one.
#include "common/zqr.h"
#include "pde/driver.h"
#include "pde/report.h"
#include "pde/setup.h"
#include "pde/task.h"
#include <algorithm>
#include <cstdint>

namespace zqr::pde {
namespace {

// ---- Opening

int side_code(char letter)
{
    // Clearing bit 0x20 makes lower case equal to upper case: 'd' is 0x64 and becomes 0x44, 'D'.
    // The -1 for an unknown letter is stored as it is and rejected later by check_sides().
    switch (letter & ~0x20) {
    case 'D': return DIRICHLET;
    case 'N': return NEUMANN;
    case 'P': return PERIODIC;
    default: return -1;
    }
}

// Nothing is checked here. Counts, letters and lengths are stored as given, and the commit reports
// what is wrong with them.
template <class T, int rank>
void open(const T* const (&ends)[2 * rank], const int* const (&counts)[rank], const char* sides, T tolerance,
          const T* q, int* ipar, T* par, int* stat)
{
    *stat = ipar[STATE] = AT_WORK;
    for (int a = 0; a < rank; a++) {
        // The length of the axis for now. From preparation on, the same place is read as the step.
        par[a] = *ends[2 * a + 1] - *ends[2 * a];
        ipar[COUNTS + a] = *counts[a];
    }
    for (int i = 0; i < 2 * rank; i++) ipar[SIDES + i] = side_code(sides[i]);
    if constexpr (rank == 3 && sizeof(T) == 4) {
        for (int a = 0; a < rank; a++) {
            ipar[FULL_COUNTS + a] = *counts[a];
            const int* const side = ipar + SIDES + 2 * a;
            // COUNTS + 1 is the number of nodes stored along an axis, and a compact array leaves
            // out those with known values. With n = 8 and Dirichlet values at both ends COUNTS
            // becomes 6, for the 7 nodes inside; a periodic axis gives 7, for 8 nodes. COMPACT is
            // read here, so the caller has to set it before this call.
            if (ipar[COMPACT]) ipar[COUNTS + a] -= (side[0] != NEUMANN) + (side[1] == DIRICHLET);
        }
    }
    // The zero in MODES is how solve() recognizes a problem that was opened but never prepared,
    // since STATE is DONE in both cases.
    ipar[MASK] = ipar[MODES] = 0;
    std::fill_n(ipar + OWN, OWN_WORDS, 0);
    ipar[ERRORS] = ipar[WARNINGS] = ipar[C_NAMES] = 1;
    par[Q] = *q;
    par[TOLERANCE] = tolerance;
    zqr_pdepl_pl_get_max_thread(ipar + THREADS, stat);
    *stat = ipar[STATE] = DONE;
}

template <class T>
void open_plane(const T* ax, const T* bx, const T* ay, const T* by, const int* nx, const int* ny, const char* sides,
                const T* q, int* ipar, T* par, int* stat)
{
    open<T, 2>({ax, bx, ay, by}, {nx, ny}, sides, sizeof(T) == 8 ? T(1e-10) : T(1e-4), q, ipar, par, stat);
}
template <class T>
void open_box(const T* ax, const T* bx, const T* ay, const T* by, const T* az, const T* bz, const int* nx,
              const int* ny, const int* nz, const char* sides, const T* q, int* ipar, T* par, int* stat)
{
    open<T, 3>({ax, bx, ay, by, az, bz}, {nx, ny, nz}, sides, T(1e-10), q, ipar, par, stat);
}

// ---- A problem with everything that belongs to it

template <class T> struct Box {
    // The members are filled in order from brace lists by the public calls, so their order
    // matters. A plane leaves the last two sides and the second handle null. compact depends on
    // rank and ipar and has to stay behind them.
    static constexpr int max_rank = 3;
    int* const ipar;
    T* const par;
    T* const f;
    const int rank;
    const T* const sides[2 * max_rank];  // the values on them, or the derivatives outwards
    Handle* const handles[2];
    const bool uneven = false;           // the steps along x
    const T* const steps = nullptr;      // these, while the problem is prepared

    const bool compact = rank == 3 && sizeof(T) == 4 && ipar[COMPACT];

    // Intervals along the axis, whereas COUNTS may be reduced for compact arrays. open() fills
    // FULL_COUNTS for boxes in single precision only, and no others can be compact or uneven.
    int count(int axis) const { return ipar[(compact || uneven ? FULL_COUNTS : COUNTS) + axis]; }
    int side(int i) const { return ipar[SIDES + i]; }
    // With uneven steps along x, slot 0 is z and slot 1 is y. The handles are passed in the same
    // order.
    int transformed(int slot) const { return uneven ? 2 - slot : slot; }  // the axis

    int fail(int code, int status, int names = C_NAMES) const { return pde::fail(code, status, ipar, par, names); }

    int check_counts() const
    {
        // Callers take a nonzero result as failure, so DONE has to be 0. The reduced counts are
        // tested: a compact axis with Dirichlet values at both ends needs n >= 3.
        constexpr int codes[] = {0, 1, 11};
        for (int a = 0; a < rank; a++) if (ipar[COUNTS + a] < 1) return fail(codes[a], BAD_PARAMETER);
        return DONE;
    }
    int check_sides(bool with_mask) const
    {
        constexpr int codes[] = {6, 7, 8, 9, 20, 21};
        // One bit for each side, so a plane allows 0 to 15 and a box 0 to 63. As unsigned numbers,
        // negative masks and the -1 of side_code() are too large and fail as well.
        if (with_mask && unsigned(ipar[MASK]) >= 1u << 2 * rank) return fail(rank == 2 ? 5 : 19, BAD_PARAMETER);
        for (int i = 0; i < 2 * rank; i++) if (unsigned(side(i)) > PERIODIC) return fail(codes[i], BAD_PARAMETER);
        return DONE;
    }

    // ---- Faces

    int nodes(int axis) const { return axis < rank ? ipar[COUNTS + axis] + 1 : 1; }
    // The x axis is contiguous. The product is formed in 64 bits because the nodes of a large box
    // can exceed an int. An axis beyond the rank has one node, so that a plane passes for a box of
    // one layer.
    int64_t stride(int axis) const { return axis ? stride(axis - 1) * nodes(axis - 1) : 1; }

    // Calls visit(node, i) for all nodes of side number s, whose values stand in the side's array in this order.
    template <class Visit> void visit(int s, Visit visit) const
    {
        // The two other axes in ascending order, u running fastest: y and z for a side across x, x
        // and z across y, x and y across z. The side's array has to be ordered in this way.
        const int axis = s / 2, u = axis == 0, v = axis == 2 ? 1 : 2;
        const int64_t along_u = stride(u), along_v = stride(v);
        T* const start = f + (s % 2 ? (nodes(axis) - 1) * stride(axis) : 0);
        const int nu = nodes(u), nv = nodes(v);
        for (int j = 0, i = 0; j < nv; j++)
            for (int k = 0; k < nu; k++) visit(start + j * along_v + k * along_u, i++);
    }
    // Adds the derivatives. Each counts twice, but at the ends of the last other axis once with its neighbour inside.
    void add_derivatives(int s, const T* g, T weight) const
    {
        // In a plane with 5 nodes on the side, next is 1: node 0 gets g[0] + g[1], node 1 twice
        // g[1], node 4 g[4] + g[3]. Across z in a box next is 0 and each value counts twice. The
        // neighbour exists because check_counts() ensures at least two nodes.
        const int axis = s / 2, first = nodes(axis == 0), all = first * nodes(axis == 2 ? 1 : 2);
        const int next = axis == 2 ? 0 : rank == 2 ? 1 : first;  // from an end to that neighbour
        visit(s, [=](T* x, int i) { *x += weight * (g[i] + g[i < next ? i + next : i >= all - next ? i - next : i]); });
    }

    // What a value on a side, and half a derivative, add to the right-hand side
    struct Weights { T value, derivative; };
    Weights weights(int s) const
    {
        const int axis = s / 2;
        if (uneven && axis == 0) {
            // With a single interval both steps are the same one. For steps 1 and 3 at the lower
            // side, cell is 2, and the weights are 1 / (1 * 2) = 0.5 and 1.
            const int n = count(0), first = s ? n - 1 : 0, second = n == 1 ? first : s ? n - 2 : 1;
            const T h = steps[first], cell = (h + steps[second]) / 2;
            return {1 / (h * cell), 1 / h};
        }
        // Even problems are multiplied by the square of the last axis' step, as in scale(), and
        // the weights contain this factor. With steps 0.5 along x and 0.1 along the last axis, x
        // gets (0.1 / 0.5)^2 = 0.04 for a value and 0.01 / 0.5 = 0.02 for a derivative.
        const T h = par[axis], unit = uneven ? 1 : par[rank - 1];
        return axis == rank - 1 && !uneven ? Weights{1, h} : Weights{squared(unit / h), squared(unit) / h};
    }

    // Moves the data of the sides into the right-hand side. Each axis first clears its Dirichlet
    // faces, which also removes what axes before it added there, so the order of the axes affects
    // the edges.
    void fold_sides() const
    {
        for (int i = 0; i < rank; i++) {
            const int axis = rank == 2 ? 1 - i : i;
            const int pair[] = {2 * axis, 2 * axis + 1};
            if (!compact)
                for (int s : pair) if (side(s) == DIRICHLET) visit(s, [](T* x, int) { *x = 0; });
            for (int s : pair) {
                const T* const g = sides[s];
                const Weights w = weights(s);
                if (side(s) == NEUMANN) add_derivatives(s, g, w.derivative);
                if (side(s) != DIRICHLET) continue;
                // In a compact array the first stored node already is the neighbour of the side;
                // otherwise that is one stride inwards.
                const int64_t inside = compact ? 0 : s % 2 ? -stride(axis) : stride(axis);
                // With one interval it stands on the other side, and is halved below.
                const T value = count(axis) == 1 && side(s ^ 1) == NEUMANN ? 2 * w.value : w.value;
                visit(s, [=](T* x, int i) { x[inside] += value * g[i]; });
            }
        }
        // This has to follow all additions, because their weights allow for the halving. A node on
        // the edge of two Neumann sides is halved twice.
        for (int s = 0; s < 2 * rank; s++) if (side(s) == NEUMANN) visit(s, [](T* x, int) { *x *= T(0.5); });
    }

    // ---- Preparation

    void lay_out() const
    {
        if (rank == 2) return lay_out_plane(ipar, count(0), pair(ipar, 0) == pp ? count(1) + 2 : 0, pair(ipar, 0));
        Areas areas{ipar};
        // Each area takes two words of ipar, hence the steps of 2. There is one eigenvalue for
        // each of the n + 1 nodes.
        for (int slot = 0; slot < 2; slot++) areas.add(MODES + 2 * slot, count(transformed(slot)) + 1);
        for (int slot = 0; slot < 2; slot++) {
            const int axis = transformed(slot), n = count(axis);
            const int tables = TABLES + 2 * slot, second = SECOND_TABLES + 2 * slot;
            if (pair(ipar, axis) == pp) {
                areas.add(tables, 3 * n / 4 + 1);
                areas.add(second, 3 * n / 4 + 1);
            } else {
                areas.add(tables, 3 * n / 2 + 2);
                // An empty second table: both words take the end of the first one.
                if (slot == 0) ipar[second] = ipar[second + 1] = ipar[tables + 1];
            }
        }
    }

    int set_up_transforms() const
    {
        for (int slot = 0; slot < rank - 1; slot++) {
            const int axis = transformed(slot), p = pair(ipar, axis);
            const int failed = set_up_axis(ipar, par, slot, count(axis), p, rank == 2, handles[slot], handles[slot]);
            if (!failed) continue;
            constexpr int periodic[] = {10024, 10030}, uneven_periodic[][2] = {{23, 10030}, {24, 30}};
            // A failure is numbered from 1. With uneven steps, failure 1 in slot 1 gives code 24;
            // with even ones, failure 2 gives 10030 in either slot.
            const int code = p != pp ? 24 : (uneven ? uneven_periodic[slot] : periodic)[failed - 1];
            return fail(code, TRANSFORM_FAILED);
        }
        return DONE;
    }

    void find_eigenvalues() const
    {
        for (int slot = 0; slot < rank - 1; slot++) {
            const int axis = transformed(slot), p = pair(ipar, axis), n = count(axis);
            const int first = compact && p == dd;
            T* const lambda = area(par, ipar, MODES + 2 * slot);
            // q goes into the first table only, as the eigenvalues of both axes are added up. The
            // same holds for the diagonal 2 of the last axis, which a box splits into 1 and 1.
            // With q = 3 and unit = 0.1 the shift is 2.03 in a plane, and 1.03 and 1 in a box.
            const double h = par[axis], unit = par[rank - 1], q = slot == 0 ? par[Q] : 0;
            if (uneven) eigenvalues(angles(p), n, lambda, 2 / h, 0, first);
            else eigenvalues(angles(p), n, lambda, 2 * unit / h, (rank == 2 ? 2 : 1) + q * squared(unit), first);
        }
    }

    // The order matters: the sides decide the layout, the steps enter the eigenvalues, and the
    // tables need the areas from lay_out().
    int prepare(bool& warned) const
    {
        constexpr int lone_periodic[] = {10067, 10089, 10020}, no_length[] = {3, 4, 18};
        if (const int failed = check_sides(rank == 3)) return failed;
        for (int a = 0; a < rank; a++)
            if ((side(2 * a) == PERIODIC) != (side(2 * a + 1) == PERIODIC))
                return fail(lone_periodic[a], BAD_PARAMETER);
        for (int a = 0; a < rank; a++)
            if (!find_step(ipar, par, a, count(a))) return fail(no_length[a], BAD_PARAMETER);
        // A negative q can make the problem singular, but it is no error: preparation goes on and
        // the commit returns the warning.
        if ((warned = par[Q] < 0)) warn(904, ipar, par);
        lay_out();
        if (const int failed = set_up_transforms()) return failed;
        find_eigenvalues();
        return DONE;
    }

    void scale() const
    {
        int64_t nodes = 1;
        for (int a = 0; a < rank; a++) nodes *= ipar[COUNTS + a] + 1;
        pde::scale(f, nodes, squared(par[rank - 1]));
    }

    int commit() const
    {
        // STATE is an input here: the caller selects by it which parts of the commit to skip. The
        // wrapper below then replaces it by the status.
        const Mode mode(ipar[STATE]);
        if (!mode.valid) return fail(12, BAD_STATE, WARNINGS);
        bool warned = false;
        if (!mode.nothing()) {
            if (const int failed = check_counts()) return failed;
            const bool scaled = !uneven && !mode.no_scaling;
            if (!mode.keep) {
                // Without preparation nothing else has tested the step by which f is about to be
                // scaled.
                if (const int failed = prepare(warned)) return failed;
            } else if (scaled && par[rank - 1] <= 0) return fail(rank == 2 ? 15 : 18, BAD_PARAMETER);
            // Before the sides are folded in, since their weights already contain this factor.
            if (scaled) scale();
            if (!mode.no_sides) {
                if (const int failed = mode.keep ? check_sides(true) : DONE) return failed;
                fold_sides();
            }
        }
        if (uneven) {
            const int n = count(0);
            // The tables requested in lay_out() take at most 5 (ny + nz) / 2 + 6 numbers, so a
            // change of their sizes affects this offset too.
            ipar[RECIPROCALS] = 5 * (count(1) + count(2)) / 2 + 13;
            T* const reciprocals = par + ipar[RECIPROCALS];
            // The solution call gets no steps and depends on this copy in par. It is renewed by
            // each valid commit, even one that does nothing else.
            for (int i = 0; i < n; i++) reciprocals[i] = 1 / steps[i];
            // The last one is repeated, for n + 1 numbers in all. The test matters when the counts
            // were not checked above.
            if (n > 0) reciprocals[n] = reciprocals[n - 1];
        }
        return warned;
    }

    // ---- Solution

    void run(int* stat) const
    {
        int *const n = ipar + COUNTS, *const mask = ipar + MASK;
        T* const modes = area(par, ipar, MODES);
        const auto [first, second] = handles;
        if (rank == 2) return solve_plane(n, n + 1, mask, par, ipar, f, modes, first, stat);
        T* const modes_2 = area(par, ipar, MODES + 2);
        // The uneven solver exists for float, so its call must not be compiled for double.
        if constexpr (sizeof(T) == 4)
            if (uneven)
                return solve_uneven_box(n, n + 1, n + 2, mask, par, ipar, f, modes, modes_2, first, second, stat);
        solve_box(n, n + 1, n + 2, mask, par, ipar, f, modes, modes_2, first, second, stat);
    }

    void put_values() const
    {
        for (int s = 0; s < 2 * rank; s++)
            if (side(s) == DIRICHLET) visit(s, [g = sides[s]](T* x, int i) { *x = g[i]; });
    }

    void solve(int* stat) const
    {
        const auto end = [&](int status) { *stat = ipar[STATE] = status; };
        if (ipar[STATE] != DONE && ipar[STATE] != WARNED) return end(fail(12, BAD_STATE));
        if (const int failed = check_counts()) return end(failed);
        if (ipar[MODES] < 1) return end(fail(13, BAD_PARAMETER));  // never prepared

        // STATE stays at this value while the solver runs, and a second solution started meanwhile
        // with the same ipar is refused.
        end(AT_WORK);
        if (rank == 2 && sizeof(T) == 4) put_values();  // long axes keep their digits by them
        run(stat);
        if (*stat != DONE && *stat != WARNED) return end(*stat);
        // Folding cleared these faces, so the given values are put back. A compact array has no
        // nodes there.
        if (!compact) put_values();
        // A warning from the solver remains in stat, while STATE allows the next solution.
        ipar[STATE] = DONE;
    }
};

// ---- The public calls

template <class T> void commit(const Box<T>& box, int* stat) { *stat = box.ipar[STATE] = box.commit(); }

template <class T>
void commit_plane(T* f, const T* ax, const T* bx, const T* ay, const T* by, Handle* x, int* ipar, T* par, int* stat)
{
    // T is named because it cannot be deduced from a brace list.
    commit<T>({ipar, par, f, 2, {ax, bx, ay, by}, {x}}, stat);
}
template <class T>
void plane(T* f, const T* ax, const T* bx, const T* ay, const T* by, Handle* x, int* ipar, T* par, int* stat)
{
    Box<T>{ipar, par, f, 2, {ax, bx, ay, by}, {x}}.solve(stat);
}

template <class T>
void commit_box(T* f, const T* ax, const T* bx, const T* ay, const T* by, const T* az, const T* bz, Handle* x,
                Handle* y, int* ipar, T* par, int* stat)
{
    commit<T>({ipar, par, f, 3, {ax, bx, ay, by, az, bz}, {x, y}}, stat);
}
template <class T>
void box(T* f, const T* ax, const T* bx, const T* ay, const T* by, const T* az, const T* bz, Handle* x, Handle* y,
         int* ipar, T* par, int* stat)
{
    Box<T>{ipar, par, f, 3, {ax, bx, ay, by, az, bz}, {x, y}}.solve(stat);
}

void commit_uneven_box(float* f, const float* ax, const float* bx, const float* ay, const float* by, const float* az,
                       const float* bz, Handle* z, Handle* y, int* ipar, float* par, const float* steps, int* stat)
{
    commit<float>({ipar, par, f, 3, {ax, bx, ay, by, az, bz}, {z, y}, true, steps}, stat);
}
void uneven_box(float* f, const float* ax, const float* bx, const float* ay, const float* by, const float* az,
                const float* bz, Handle* z, Handle* y, int* ipar, float* par, int* stat)
{
    // No steps are passed: run() needs only their reciprocals from the commit.
    Box<float>{ipar, par, f, 3, {ax, bx, ay, by, az, bz}, {z, y}, true}.solve(stat);
}

void close_plane(Handle* x, int* ipar, int* stat)
{
    free_transform(x, ipar + TRANSFORM, stat);
    closed(*stat, 14, ipar, stat);
}
void close_box(Handle* x, Handle* y, int* ipar, int* stat)
{
    // A status of its own, so that freeing the second transform cannot hide a failure of the
    // first. Both are freed in either case.
    int second;
    free_transform(x, ipar + TRANSFORM, stat);
    free_transform(y, ipar + TRANSFORM + 20, &second);
    closed(*stat || second, 32, ipar, stat);
}

} // namespace

// The calls that free a problem take no real numbers, so they are exported once, outside this
// macro.
#define EXPORTS(s, T)                                                          \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_init_helmholtz_2d, open_plane<T>)        \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_commit_helmholtz_2d, commit_plane<T>)    \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_helmholtz_2d, plane<T>)                  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_init_helmholtz_3d, open_box<T>)          \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_commit_helmholtz_3d, commit_box<T>)      \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_helmholtz_3d, box<T>)
ZQR_SD(EXPORTS)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_init_helmholtz_nonuniform_3d, open_box<float>)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_commit_helmholtz_nonuniform_3d, commit_uneven_box)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_helmholtz_nonuniform_3d, uneven_box)
ZQR_EXPORT_AS(zqr_pdepl_r7v_free_helmholtz_2d, close_plane)
ZQR_EXPORT_AS(zqr_pdepl_r7v_free_helmholtz_3d, close_box)

} // namespace zqr::pde
