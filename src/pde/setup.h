// What the preparation of all problems has in common.
#pragma once

#include "common/zqr.h"
#include "pde/parameters.h"
#include "pde/report.h"
#include "pde/spectrum.h"
#include "pde/trig.h"
#include <cstdint>
#include <cstring>

namespace zqr::pde {

// The state in which a commit finds the parameters says what it leaves out: each digit is 0, or 9 for
struct Mode {
    bool keep;        // new transforms and eigenvalues
    bool no_sides;    // what the sides add to the right-hand side
    bool no_scaling;  // the right-hand side's factor
    bool valid;
    explicit Mode(int state)
    {
        const int digits[] = {state % 10, state / 10 % 10, state / 100 % 10};
        keep = digits[0], no_sides = digits[1], no_scaling = digits[2];
        valid = state == 9 * (keep + 10 * no_sides + 100 * no_scaling);
    }
    bool nothing() const { return keep && no_sides && no_scaling; }
};

// ---- Real parameters that commit replaces. When a caller commits once more, those that are still its own stay.

template <class T> bool is_own(const int* ipar, const T* par, int i)
{
    return !memcmp(ipar + OWN + 2 * i, par + i, sizeof *par);
}
template <class T> void replace(int* ipar, T* par, int i, T value)
{
    par[i] = value;
    memcpy(ipar + OWN + 2 * i, par + i, sizeof value);
}
// The length of an axis becomes the step of its mesh. Answers whether there is one.
template <class T> bool find_step(int* ipar, T* par, int axis, int intervals)
{
    if (par[axis] <= 0) return false;
    if (!is_own(ipar, par, axis)) replace(ipar, par, axis, par[axis] / intervals);
    return true;
}

// Lays out areas one behind the other.
struct Areas {
    int* ipar;
    int next = 6;
    void add(int word, int size)
    {
        ipar[word] = next;
        ipar[word + 1] = (next += size) - 1;
    }
};
// Planes and spheres: the eigenvalues, `rows` words more, the tables.
inline void lay_out_plane(int* ipar, int n, int rows, int pair)
{
    Areas areas{ipar};
    areas.add(MODES, rows ? n + 2 : n + 1);
    if (rows) areas.add(MODES + 2, rows);
    areas.add(TABLES, (pair == pp ? 3 * n / 4 : 3 * n / 2) + 1);
    if (pair == pp) areas.add(SECOND_TABLES, 3 * n / 4 + 1);
}

// ---- Transforms

// Answers the status. A failure is also left where reports look for it. `own` is what an earlier commit has left in the
// handle, or 0: if it is still there, it is given back.
template <class T> int set_up(int* ipar, int block, T* table, int n, int type, T* zeros, Handle* handle, int& own)
{
    const auto value = [=] { return int(intptr_t(*handle)); };
    if (own && own == value()) DftiFreeDescriptor(handle);
    *handle = nullptr;
    int* const words = ipar + block;
    int status;
    init_transform(&n, &type, words, table, &status);
    words[trig::ERRORS] = ipar[ERRORS];
    words[trig::WARNINGS] = ipar[WARNINGS];
    words[trig::C_NAMES] = ipar[C_NAMES];
    words[trig::THREADS] = ipar[THREADS];
    zeros[0] = zeros[n] = 0;  // looked at as if they were data
    commit_transform(zeros, handle, words, table, &status);
    if (status) ipar[TRANSFORM + trig::STATUS] = status;
    own = value();
    return status;
}

// Periodic axes have a sine and a cosine transform of half the length. With one handle for both the cosines keep it.
// Answers the number of the transform that failed, or 0.
template <class T>
int set_up_axis(int* ipar, T* par, int slot, int n, int pair, bool plane, Handle* sines, Handle* cosines)
{
    const int block = TRANSFORM + 20 * slot;
    int &own = ipar[OWN_HANDLES + slot], &second_own = sines == cosines ? own : ipar[OWN_HANDLES + 1];
    T* const modes = area(par, ipar, MODES + 2 * slot);
    T* const table = tables(par, ipar, slot, pair, plane);
    if (pair != pp) {
        const int type = pair == dd ? trig::SINE : pair == nn ? trig::COSINE : trig::STAGGERED_COSINE;
        return set_up(ipar, block, table, n, type, modes, sines, own) != DONE;
    }
    int status = set_up(ipar, block, table, n / 2, trig::SINE, modes, sines, own);
    if (!status && sines == cosines) free_transform(sines, ipar + block, &status);
    if (status) return 1;
    T* const second = area(par, ipar, SECOND_TABLES + 2 * slot);
    const int second_block = SECOND_TRANSFORM + 20 * slot;
    return set_up(ipar, second_block, second, n / 2, trig::COSINE, modes, cosines, second_own) ? 2 : 0;
}

// How the release of a problem's transforms ends
inline void closed(bool failed, int code, int* ipar, int* stat)
{
    const float unread = 0;
    ipar[OWN_HANDLES] = ipar[OWN_HANDLES + 1] = 0;
    *stat = ipar[STATE] = failed ? fail(code, TRANSFORM_FAILED, ipar, &unread, WARNINGS) : int(DONE);
}

// ---- Eigenvalues

template <class T> ZQR_INLINE T sine(T x) { return std::sin(double(x)); }
template <class T> ZQR_INLINE T squared(T x) { return x * x; }

template <class T> void eigenvalues(Angles angles, int n, T* lambda, double factor, double shift, int first = 0)
{
    for (int i = 0; i <= n; i++) lambda[i] = eigenvalue(angles, n, i + first, factor) + shift;
}

// ---- Right-hand sides

template <class T> void scale(T* f, int64_t count, T factor)
{
    for (int64_t i = 0; i < count; i++) f[i] *= factor;
}

// Spheres: sin(theta) for the nodes of n intervals; rows of f times their sine and ht^2, q times ht^2.
template <class T> void find_sines(const int* n, const T* from, const T* to, T* sines);
template <class T>
void scale_sphere(const int* np, const int* nt, const T* hp, const T* ht, T* q, const T* sines, T* f, int* stat);

} // namespace zqr::pde
