// Solvers in the plane and in boxes: random solutions are found again from what the difference equations make of them.
#include "tests/memory.h"
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>
#include <zqr/pde.h>

namespace {

using Handle = DFTI_DESCRIPTOR_HANDLE;

// Picks the calls by precision. Those for uneven steps are not among them: Problem calls them
// directly, for float only.
template <class T> struct Calls;
#define CALLS(s, T)                                                                             \
    template <> struct Calls<T> {                                                               \
        static constexpr auto init_2d = zqr_pdepl_r7v_##s##_init_helmholtz_2d;                  \
        static constexpr auto commit_2d = zqr_pdepl_r7v_##s##_commit_helmholtz_2d;              \
        static constexpr auto solve_2d = zqr_pdepl_r7v_##s##_helmholtz_2d;                      \
        static constexpr auto init_3d = zqr_pdepl_r7v_##s##_init_helmholtz_3d;                  \
        static constexpr auto commit_3d = zqr_pdepl_r7v_##s##_commit_helmholtz_3d;              \
        static constexpr auto solve_3d = zqr_pdepl_r7v_##s##_helmholtz_3d;                      \
    };
CALLS(d, double)
CALLS(s, float)

// A mesh of n[a] intervals along axis a, whose steps may differ along x, with a random solution.
template <class T> struct Problem {
    // In the plane n[2] does not count as an axis: nodes(2) is 1, and at() with k = 0 is the index
    // in the plane.
    int rank, n[3];
    // Two letters for each axis, for its low and its high end: D where the value is given, N where
    // the derivative is, P for periodic. "DNPP" has a value at the low end of x, a derivative at
    // the high end, and a periodic y.
    std::string letters;
    T q;
    // With compact, only the unknown nodes are stored in the right-hand side, in the solution and
    // on the sides.
    bool uneven = false, compact = false;

    // sides[2 * a + end] belongs to the same end as the letter with that index. Its first index
    // runs along the lower of the other axes.
    std::vector<T> steps[3], u, f, sides[6], par;
    int ipar[125] = {}, stat = 0;
    // The plane uses the first handle, a box both. They start empty, which later tells whether a
    // commit got as far as making one.
    Handle handles[2] = {};

    int nodes(int a) const { return a < rank ? n[a] + 1 : 1; }
    int at(int i, int j, int k) const { return i + nodes(0) * (j + nodes(1) * k); }
    char side(int a, int end) const { return letters[2 * a + end]; }
    // Nodes with a given value are known, and the last node of a periodic axis only repeats the
    // first. With 8 intervals DD leaves 7 unknowns, DN and PP 8, and NN 9.
    bool unknown(int a, int i) const
    {
        return a >= rank || !((i == 0 && side(a, 0) == 'D') || (i == n[a] && side(a, 1) != 'N'));
    }
    // Without a given value and without q, any constant can be added to a solution.
    bool singular() const { return q == 0 && letters.find('D') == std::string::npos; }

    Problem(int r, std::array<int, 3> sizes, std::string l, T coefficient, bool uneven_steps = false,
            bool leave_out = false)
        : rank(r), n{sizes[0], sizes[1], sizes[2]}, letters(l), q(coefficient), uneven(uneven_steps), compact(leave_out)
    {
        // Seeded by the sizes, so that a failure can be repeated; problems of the same size in the
        // plane share their random numbers.
        std::mt19937 generator(n[0] + 100 * n[1]);
        const auto random = [&] { return std::uniform_real_distribution<T>(-1, 1)(generator); };
        for (int a = 0; a < rank; a++) steps[a].assign(n[a], T(0.5 + a * 0.25));
        // Factors from 0.5 to 1.5, so no step becomes zero or negative.
        if (uneven) for (T& h : steps[0]) h *= 1 + random() / 2;

        u.resize(nodes(0) * nodes(1) * nodes(2));
        f.resize(u.size());
        for (T& x : u) x = random();
        each([&](int i, int j, int k) {  // periodic axes repeat the first node
            // The test of the rank comes first because letters has no entries for the third axis
            // in the plane.
            const auto first = [&](int a, int x) { return a < rank && x == n[a] && side(a, 1) == 'P' ? 0 : x; };
            u[at(i, j, k)] = u[at(first(0, i), first(1, j), first(2, k))];
        });

        // Values on the sides; derivatives that do not change at the ends of the last other axis, where two are
        // averaged
        for (int s = 0; s < 2 * rank; s++) {
            // x and y are the two axes other than a, in rising order; in the plane the second of
            // them is axis 2 with its single node. end is the last one that really exists.
            const int a = s / 2, x = a == 0, y = a == 2 ? 1 : 2, end = rank == 2 ? x : y;
            sides[s].resize(nodes(x) * nodes(y));
            for (int j = 0; j < nodes(y); j++)
                for (int i = 0; i < nodes(x); i++) {
                    int place[3];
                    place[a] = s % 2 ? n[a] : 0, place[x] = i, place[y] = j;
                    T& g = sides[s][i + nodes(x) * j];
                    g = u[at(place[0], place[1], place[2])];
                    if (letters[s] == 'N') {
                        // Gives the first and last node the derivative of their neighbours: with 6
                        // intervals, 0 reads as 1 and 6 as 5. The inner maximum keeps the bounds
                        // in order when the axis has a single interval.
                        place[end] = std::clamp(place[end], 1, std::max(n[end] - 1, 1));
                        g = std::sin(T(3 * place[x] + 5 * place[y] + s));
                    }
                }
        }
        each([&](int i, int j, int k) {
            // Needs the finished sides, since applied() reads the derivatives from them. Known
            // nodes keep 0 in f.
            if (unknown(0, i) && unknown(1, j) && unknown(2, k)) f[at(i, j, k)] = applied(i, j, k);
        });
    }
    template <class F> void each(F visit)
    {
        for (int k = 0; k < nodes(2); k++)
            for (int j = 0; j < nodes(1); j++)
                for (int i = 0; i < nodes(0); i++) visit(i, j, k);
    }

    // -u'' + q u at a node, with finite volumes
    T applied(int i, int j, int k) const
    {
        const int place[3] = {i, j, k};
        // Summed in double for float problems too, so that the right-hand side adds little
        // rounding of its own.
        double sum = q * u[at(i, j, k)];
        for (int a = 0; a < rank; a++) {
            // flow is what leaves the cell around the node through its two faces, and cell is its
            // width, half of each adjoining step. Inside an even mesh this gives (2 u - left -
            // right) / h^2. At an end with a derivative g the cell is only h / 2 wide, and the
            // term becomes 2 (u - next) / h^2 - 2 g / h.
            double flow = 0, cell = 0;
            for (int end = 0; end < 2; end++) {
                const int here = place[a];
                int interval = end ? here : here - 1, next[3] = {i, j, k};
                next[a] += end ? 1 : -1;
                // The face lies on the end of the axis. A given derivative replaces the
                // difference, and there is no half step beyond it to add to the cell.
                if (here == (end ? n[a] : 0)) {
                    if (side(a, end) == 'N') {
                        const int x = a == 0, y = a == 2 ? 1 : 2;
                        flow -= sides[2 * a + end][place[x] + nodes(x) * place[y]];
                        continue;
                    }
                    // Only node 0 of a periodic axis gets here, as applied() is called for unknown
                    // nodes alone. Its left neighbour is node n - 1, across the last interval.
                    interval = n[a] - 1;  // periodic
                    next[a] = n[a] - 1;
                }
                const double h = steps[a][interval];
                flow += (u[at(i, j, k)] - u[at(next[0], next[1], next[2])]) / h;
                cell += h / 2;
            }
            sum += flow / cell;
        }
        return sum;
    }

    void init()
    {
        T ends[3];
        // Each axis starts at 0, so these are lengths as well. With uneven steps x is given the
        // length n[0], as if each step were 1; the true steps are handed over by commit().
        for (int a = 0; a < rank; a++) ends[a] = n[a] * (uneven && a == 0 ? 1 : steps[a][0]);
        const T zero = 0;
        par.resize(5 * (n[0] + n[1] + n[2]) / 2 + n[0] + 16);
        ipar[4] = compact;
        if (rank == 2)
            Calls<T>::init_2d(&zero, ends, &zero, ends + 1, n, n + 1, letters.c_str(), &q, ipar, par.data(), &stat);
        else
            Calls<T>::init_3d(&zero, ends, &zero, ends + 1, &zero, ends + 2, n, n + 1, n + 2, letters.c_str(), &q, ipar,
                              par.data(), &stat);
        // A failure leaves only this function, and the caller goes on.
        ASSERT_EQ(stat, 0);
        ipar[1] = ipar[2] = 0;
    }
    // Prepares x in place as a right-hand side, so callers pass a copy of f if they need it again.
    // The status is returned, not asserted, because some tests expect a refusal. Uneven steps need
    // T = float: for double that branch makes no call and stat keeps its old value.
    int commit(std::vector<T>& x)
    {
        const auto g = [&](int s) { return sides[s].data(); };
        if (rank == 2) Calls<T>::commit_2d(x.data(), g(0), g(1), g(2), g(3), handles, ipar, par.data(), &stat);
        else if (!uneven)
            Calls<T>::commit_3d(x.data(), g(0), g(1), g(2), g(3), g(4), g(5), handles, handles + 1, ipar, par.data(),
                                &stat);
        else if constexpr (sizeof(T) == 4)
            zqr_pdepl_r7v_s_commit_helmholtz_nonuniform_3d(x.data(), g(0), g(1), g(2), g(3), g(4), g(5), handles,
                                                           handles + 1, ipar, par.data(), steps[0].data(), &stat);
        return stat;
    }
    // Turns the committed x into the solution in place. It takes the sides again, but not the
    // uneven steps, which only commit() receives.
    int solve(std::vector<T>& x)
    {
        const auto g = [&](int s) { return sides[s].data(); };
        if (rank == 2) Calls<T>::solve_2d(x.data(), g(0), g(1), g(2), g(3), handles, ipar, par.data(), &stat);
        else if (!uneven)
            Calls<T>::solve_3d(x.data(), g(0), g(1), g(2), g(3), g(4), g(5), handles, handles + 1, ipar, par.data(),
                               &stat);
        else if constexpr (sizeof(T) == 4)
            zqr_pdepl_r7v_s_helmholtz_nonuniform_3d(x.data(), g(0), g(1), g(2), g(3), g(4), g(5), handles, handles + 1,
                                                    ipar, par.data(), &stat);
        return stat;
    }
    void free()
    {
        if (rank == 2) zqr_pdepl_r7v_free_helmholtz_2d(handles, ipar, &stat);
        else zqr_pdepl_r7v_free_helmholtz_3d(handles, handles + 1, ipar, &stat);
        EXPECT_EQ(stat, 0);
    }

    // How far x is from the solution, or from the one whose mean is 0
    double error(const std::vector<T>& x)
    {
        double mean = 0, worst = 0;
        // A plain mean over what u stores: nodes on the sides and periodic repeats weigh as much
        // as the others.
        if (singular()) for (T v : u) mean += v / u.size();
        // Goes by the length of u, so x may be longer, as it is for a compact problem in stay_one.
        for (size_t i = 0; i < u.size(); i++) worst = std::max(worst, std::fabs(x[i] - (u[i] - mean)));
        return worst != worst ? INFINITY : worst;
    }
    void check(double tolerance)
    {
        SCOPED_TRACE(testing::Message() << letters << ' ' << n[0] << 'x' << n[1] << 'x' << n[2] << " q " << q);
        init();
        std::vector<T> x = f;
        ASSERT_EQ(commit(x), 0);
        // Where constants can be added, 1 is the expected result and not a failure: x is then the
        // solution with mean 0.
        EXPECT_EQ(solve(x), singular());
        EXPECT_LT(error(x), tolerance);
        EXPECT_EQ(ipar[0], 0);
        free();
    }
};

// Periodic ends come only in pairs; the tests of refusals cover the other combinations.
const char* const pairs[] = {"DD", "DN", "ND", "NN", "PP"};

template <class T> void check_planes(double tolerance)
{
    // The third size gives y only 2 intervals, which with DD leaves a single unknown along it. q =
    // 0 makes the combinations of NN and PP singular, q = 0.5 none.
    for (std::string x : pairs)
        for (std::string y : pairs)
            for (auto n : {std::array{8, 6, 0}, {9, 21, 0}, {5, 2, 0}})
                for (T q : {0., 0.5}) Problem<T>(2, n, x + y, q).check(tolerance);
}
template <class T> void check_boxes(double tolerance)
{
    for (std::string x : pairs)
        for (std::string y : pairs)
            for (std::string z : pairs) {
                Problem<T>(3, {6, 5, 4}, x + y + z, 0).check(tolerance);
                Problem<T>(3, {7, 10, 3}, x + y + z, 0.5).check(tolerance);
            }
}

} // namespace

TEST(Planes, AreSolvedForAllSides)
{
    check_planes<double>(1e-11);
    check_planes<float>(1e-3);
    Problem<double>(2, {70, 64}, "NNPP", 0).check(1e-9);  // the mean of some thousand nodes
}

// Where u is 1 on all sides or has no derivative there, and f is q, it is 1 everywhere.
template <class T> void stay_one(double tolerance)
{
    constexpr bool single = sizeof(T) == 4;
    // Cases with q = 0 have at least one D, so none is singular and the result is compared with 1
    // itself. With 1e-5 and no D the level of the solution hangs on that small q alone, which
    // magnifies errors in the mean. Fields left out at the end are false.
    const struct { int rank; std::array<int, 3> n; const char* letters; T q; bool uneven, compact; } cases[] = {
        {2, {400, 20}, "DNND", 0}, {2, {20, 401}, "PPDN", 0}, {2, {1001, 30}, "DDNN", 0},
        {2, {120, 101}, "NNNN", 1e-5}, {2, {101, 120}, "PPPP", 1e-5}, {2, {8, 1}, "DDDN", 1}, {2, {8, 1}, "NNND", 0},
        {3, {200, 7, 6}, "DNNNPP", 0}, {3, {6, 7, 200}, "PPNNND", 0}, {3, {12, 14, 16}, "NNPPNN", 1e-5},
        {3, {5, 6, 1}, "DNPPDN", 0}, {3, {1, 6, 5}, "DNNNPP", 0, true}, {3, {200, 8, 6}, "NDNNPP", 0, true},
        {3, {8, 100, 6}, "NNPPNN", 1e-5, true}, {3, {6, 200, 5}, "NNDNNN", 0, false, true},
    };
    for (const auto& c : cases) {
        if (!single && (c.uneven || c.compact)) continue;
        Problem<T> p(c.rank, c.n, c.letters, c.q, c.uneven, c.compact);
        std::fill(p.u.begin(), p.u.end(), 1);
        std::fill(p.f.begin(), p.f.end(), c.q);
        // 1 where the value is given, 0 where the derivative is. As each side is constant, it
        // needs no packing for the compact case.
        for (int s = 0; s < 2 * c.rank; s++) std::fill(p.sides[s].begin(), p.sides[s].end(), c.letters[s] == 'D');
        // The compact case has 7 * 201 * 6 = 8442 nodes, and the given value at the low end of y
        // takes one in 201, which leaves 8400. Only the number matters, since all values are 1.
        if (c.compact) p.u.resize(p.u.size() / 201 * 200);  // one node in 201 is known
        p.check(tolerance);
    }
}

TEST(Boxes, KeepTheirDigitsOnLongAxes)
{
    stay_one<double>(1e-11);
    // About 25 times the epsilon of float, on axes of up to 1001 intervals.
    stay_one<float>(3e-6);
}

// Values on the sides must leave no traces where the solution is 0 beside them.
TEST(Planes, KeepTheirDigitsBesideRoughSides)
{
    for (const char* letters : {"DDDD", "DDNN", "NDDD"}) {
        Problem<float> p(2, {1001, 30}, letters, 0.5);
        const auto inside = [&](auto visit) {
            p.each([&](int i, int j, int k) { if (p.unknown(0, i) && p.unknown(1, j)) visit(i, j, k); });
        };
        // The sides keep the random values the constructor took from the old u. All inner nodes
        // have to be 0 before the next pass, because applied() reads the neighbours.
        inside([&](int i, int j, int k) { p.u[p.at(i, j, k)] = 0; });
        inside([&](int i, int j, int k) { p.f[p.at(i, j, k)] = p.applied(i, j, k); });
        p.check(1e-6);
    }
}

TEST(Boxes, AreSolvedForAllSides)
{
    check_boxes<double>(1e-11);
    check_boxes<float>(1e-3);
}

TEST(Boxes, MayHaveUnevenSteps)
{
    for (std::string x : pairs)
        for (std::string y : pairs)
            for (std::string z : pairs) {
                Problem<float>(3, {9, 6, 5}, x + y + z, 0, true).check(2e-3);
                Problem<float>(3, {4, 21, 4}, x + y + z, 0.5, true).check(2e-3);
            }
}

// ---- Calls in other orders

namespace {
// The plane uses the first two only.
const std::array size = {8, 6, 5};
}

TEST(Boxes, TakeNewRightHandSides)
{
    for (int rank : {2, 3})
        for (const char* sides : {"DDNNPP", "DNDNND", "NNPPDD"}) {
            // The first four letters are taken for the plane, so "DDNNPP" becomes "DDNN" there.
            // With q = 0.5 no case is singular, and each solve must return 0.
            Problem<double> p(rank, size, std::string(sides, 2 * rank), 0.5);
            p.init();
            std::vector<double> x = p.f;
            ASSERT_EQ(p.commit(x), 0);
            ASSERT_EQ(p.solve(x), 0);
            // 9 keeps the transforms, 0 makes everything anew. The mesh has steps by now, not lengths.
            for (int state : {9, 0, 9}) {
                x = p.f;
                // The state is set before each commit, as the calls before may have changed it.
                p.ipar[0] = state;
                ASSERT_EQ(p.commit(x), 0) << state;
                ASSERT_EQ(p.solve(x), 0);
                EXPECT_LT(p.error(x), 1e-11) << sides << ' ' << state;
            }
            // 99 only scales and 909 only adds the sides: together they are 9.
            x = p.f;
            // Both passes work on the same x, which therefore is not filled again between them.
            for (int state : {99, 909}) {
                p.ipar[0] = state;
                ASSERT_EQ(p.commit(x), 0);
            }
            ASSERT_EQ(p.solve(x), 0);
            EXPECT_LT(p.error(x), 1e-11) << sides;
            p.free();
        }
}

// Whether there are many solutions is a question of the q that is solved with: that of the commit, but with uneven
// steps that of the solve.
template <class T> void change_q(int rank, const char* sides, bool uneven, double tolerance)
{
    for (T q : {0., 0.5}) {
        Problem<T> p(rank, size, sides, q, uneven);
        p.init();
        std::vector<T> x = p.f;
        // par[3] holds q. With uneven steps the commit gets the wrong one of 0 and 0.5 and the
        // solve the right one; otherwise it is the other way round. For q = 0 on an even mesh the
        // solve sees 0.5 and must still return 1.
        if (uneven) p.par[3] = T(0.5) - q;
        ASSERT_EQ(p.commit(x), 0);
        p.par[3] = uneven ? q : T(0.5) - q;
        EXPECT_EQ(p.solve(x), p.singular()) << sides << q;
        EXPECT_LT(p.error(x), tolerance) << sides << q;
        p.free();
    }
}
TEST(Boxes, AreSolvedWhenTheCoefficientChanges)
{
    // No D among these, so q alone decides whether the problem is singular.
    for (const char* sides : {"NNNN", "PPNN", "NNPP"}) {
        change_q<double>(2, sides, false, 1e-11);
        change_q<float>(2, sides, false, 1e-4);
    }
    for (const char* sides : {"NNNNNN", "PPNNPP"}) {
        change_q<double>(3, sides, false, 1e-11);
        change_q<float>(3, sides, false, 1e-4);
        change_q<float>(3, sides, true, 1e-4);
    }
}

TEST(Boxes, ReportThatMemoryIsRefused)
{
    for (const char* sides : {"DDNNPP", "NDPPPP"}) {
        // What is held already is not this test's concern; only the difference must vanish in the
        // end.
        const int held = memory::held;
        Problem<double> p(3, {70, 6, 66}, sides, 0.5);  // small ones ask for little
        p.init();
        int refusals = 0;
        // Stage 0 limits the commit and the solve after it together, stage 1 the solve alone. Each
        // stage grants one request more per round until none is refused: if 3 are needed, 0, 1 and
        // 2 fall short and 3 ends it. The last round of stage 0 succeeds, so stage 1 has
        // transforms to keep.
        for (int stage = 0; stage < 2; stage++)
            for (int granted = 0, done = false; !done; granted++) {
                std::vector<double> x = p.f;
                p.ipar[0] = 9 * stage;  // 9 keeps the transforms
                if (!stage) memory::left = granted;
                int stat = p.commit(x);
                if (!stat) {
                    if (stage) memory::left = granted;
                    stat = p.solve(x);
                }
                // left falls below 0 only when a request was refused, so 0 means that the grant
                // was just enough. It has to be read before it is reset.
                done = memory::left >= 0;
                memory::left = INT_MAX;
                // A refusal need not make the calls fail, but when they report success the
                // solution must be right.
                if (stat) refusals++;
                else EXPECT_LT(p.error(x), 1e-11) << "with " << granted << " requests granted";
                if (done) EXPECT_EQ(stat, 0);
            }
        // Guards against a test that passes because hardly anything was requested.
        EXPECT_GT(refusals, 10);
        p.free();
        EXPECT_EQ(memory::held, held);
    }
}

TEST(Boxes, MayLeaveOutKnownNodes)
{
    for (std::string x : pairs)
        for (std::string y : pairs)
            for (std::string z : pairs)
                for (bool uneven : {false, true}) {
                    Problem<float> p(3, size, x + y + z, 0.5, uneven, true);
                    // Where two values of a derivative are averaged, the ends have changed.
                    for (int s = 0; s < 6; s++)
                        if (p.letters[s] == 'N') std::fill(p.sides[s].begin(), p.sides[s].end(), 0.25f);
                    // The constructor made f from the old derivatives, so it is computed again.
                    // This has to precede the packing of the sides, as applied() looks them up by
                    // their full layout.
                    p.each([&](int i, int j, int k) {
                        if (p.unknown(0, i) && p.unknown(1, j) && p.unknown(2, k))
                            p.f[p.at(i, j, k)] = p.applied(i, j, k);
                    });
                    // What stands on the sides, and what is stored of the right-hand side and of the solution
                    std::vector<float> f, u;
                    // x runs fastest here as in the full layout, so the packed nodes keep their
                    // order.
                    p.each([&](int i, int j, int k) {
                        if (!p.unknown(0, i) || !p.unknown(1, j) || !p.unknown(2, k)) return;
                        f.push_back(p.f[p.at(i, j, k)]);
                        u.push_back(p.u[p.at(i, j, k)]);
                    });
                    for (int s = 0; s < 6; s++) {
                        const int a = s / 2, v = a == 0, w = a == 2 ? 1 : 2;
                        std::vector<float> g;
                        for (int j = 0; j < p.nodes(w); j++)
                            for (int i = 0; i < p.nodes(v); i++)
                                if (p.unknown(v, i) && p.unknown(w, j)) g.push_back(p.sides[s][i + p.nodes(v) * j]);
                        p.sides[s] = g;
                    }
                    p.init();
                    // After init the three entries are one less than the unknowns along each axis.
                    // Eight, six and five intervals with D on all sides leave 7 * 5 * 4 = 140.
                    EXPECT_EQ((p.ipar[12] + 1) * (p.ipar[13] + 1) * (p.ipar[14] + 1), int(f.size()));
                    ASSERT_EQ(p.commit(f), 0);
                    ASSERT_EQ(p.solve(f), 0);
                    float worst = 0;
                    for (size_t i = 0; i < u.size(); i++) worst = std::max(worst, std::fabs(f[i] - u[i]));
                    EXPECT_LT(worst, 1e-3) << p.letters << uneven;
                    p.free();
                }
}

TEST(Boxes, RefuseWhatTheyCannotDo)
{
    // The change is made between init and commit, so init itself has to accept even wrong letters.
    const auto status = [](int rank, const char* sides, auto alter) {
        Problem<double> p(rank, size, sides, 1);
        p.init();
        alter(p);
        std::vector<double> x = p.f;
        const int result = p.commit(x);
        EXPECT_EQ(p.ipar[0], result);
        // Some refusals come before a transform is made, and then there is nothing to free.
        if (p.handles[0]) p.free();
        return result;
    };
    const auto nothing = [](auto&) {};
    EXPECT_EQ(status(2, "DXDD", nothing), -100);
    EXPECT_EQ(status(2, "DDPN", nothing), -100);
    EXPECT_EQ(status(3, "DDDDDP", nothing), -100);
    EXPECT_EQ(status(2, "DDDD", [](auto& p) { p.ipar[12] = 0; }), -100);
    EXPECT_EQ(status(3, "DDDDDD", [](auto& p) { p.ipar[14] = -1; }), -100);
    EXPECT_EQ(status(3, "DDDDDD", [](auto& p) { p.par[2] = 0; }), -100);
    EXPECT_EQ(status(2, "DDDD", [](auto& p) { p.ipar[0] = 19; }), -10000);
    EXPECT_EQ(status(2, "DDDD", [](auto& p) { p.ipar[12] = 1; }), -1000);
    // A negative q is no error: the result is 1, above zero, unlike the refusals.
    EXPECT_EQ(status(2, "DDDD", [](auto& p) { p.par[3] = -1; }), 1);
    // The size 0 that is refused in state 0 passes here, so in state 999 the commit does not act
    // on it.
    EXPECT_EQ(status(3, "DDDDDD", [](auto& p) { p.ipar[0] = 999, p.ipar[12] = 0; }), 0);

    Problem<double> p(2, size, "DDDD", 1);
    p.init();
    EXPECT_EQ(p.solve(p.f), -100) << "never committed";
    // The same call now reports another code, the one that the unknown state 19 gave. Setting
    // ipar[0] to 0 lets the commit start afresh.
    EXPECT_EQ(p.solve(p.f), -10000);
    p.ipar[0] = 0;
    ASSERT_EQ(p.commit(p.f), 0);
    // Changed after a commit that succeeded, so the solve has to check the sides by itself.
    p.ipar[6] = 2;
    EXPECT_EQ(p.solve(p.f), -100) << "one periodic side";
    p.free();
}
