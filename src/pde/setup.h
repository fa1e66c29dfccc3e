// What the preparation of all problems has in common.
#pragma once

#include "common/zqr.h"
#include "pde/parameters.h"
#include "pde/report.h"
#include "pde/trig.h"
#include <cmath>
#include <cstdint>
#include <cstring>
#include <numbers>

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

// Whether a real parameter is still what the last call made of it. Copy: two words.
template <class T> bool converted(const T& value, const int* copy) { return !memcmp(copy, &value, sizeof value); }
// Makes it `result`, unless that was done already.
template <class T> void convert(T& value, T result, int* copy)
{
    if (converted(value, copy)) return;
    value = result;
    memcpy(copy, &value, sizeof value);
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

// Answers the status. A failure is also left where reports look for it. A transform that the handle still has from an
// earlier time is given back.
template <class T> int set_up(int* ipar, int block, T* table, int n, int type, T* zeros, Handle* handle, int& kept)
{
    const auto value = [=] { return int(intptr_t(*handle)); };
    if (kept && kept == value()) DftiFreeDescriptor(handle);
    *handle = nullptr;
    int* const own = ipar + block;
    int status;
    init_transform(&n, &type, own, table, &status);
    own[trig::ERRORS] = ipar[ERRORS];
    own[trig::WARNINGS] = ipar[WARNINGS];
    own[trig::C_NAMES] = ipar[C_NAMES];
    own[trig::THREADS] = ipar[THREADS];
    zeros[0] = zeros[n] = 0;  // looked at as if they were data
    commit_transform(zeros, handle, own, table, &status);
    if (status) ipar[TRANSFORM + trig::STATUS] = status;
    kept = value();
    return status;
}

// Periodic axes have a sine and a cosine transform of half the length. With one handle for both the cosines keep it.
// Answers the number of the transform that failed, or 0.
template <class T>
int set_up_axis(int* ipar, T* par, int slot, int n, int pair, bool plane, Handle* sines, Handle* cosines)
{
    const int block = TRANSFORM + 20 * slot;
    int& kept = ipar[KEPT + slot];
    T* const modes = area(par, ipar, MODES + 2 * slot);
    T* const table = tables(par, ipar, slot, pair, plane);
    if (pair != pp) {
        const int type = pair == dd ? trig::SINE : pair == nn ? trig::COSINE : trig::STAGGERED_COSINE;
        return set_up(ipar, block, table, n, type, modes, sines, kept) != DONE;
    }
    int status = set_up(ipar, block, table, n / 2, trig::SINE, modes, sines, kept);
    if (!status && sines == cosines) free_transform(sines, ipar + block, &status);
    if (status) return 1;
    T* const second = area(par, ipar, SECOND_TABLES + 2 * slot);
    return set_up(ipar, SECOND_TRANSFORM + 20 * slot, second, n / 2, trig::COSINE, modes, cosines,
                  sines == cosines ? kept : ipar[KEPT + 1]) ? 2 : 0;
}

// How the release of a problem's transforms ends
inline void closed(bool failed, int code, int* ipar, int* stat)
{
    const float unread = 0;
    ipar[KEPT] = ipar[KEPT + 1] = 0;
    *stat = ipar[STATE] = failed ? fail(code, TRANSFORM_FAILED, ipar, &unread, WARNINGS) : int(DONE);
}

// ---- Eigenvalues

template <class T> ZQR_INLINE T sine(T x) { return std::sin(double(x)); }
template <class T> ZQR_INLINE T squared(T x) { return x * x; }

// Of the angles i pi / 2n, (2i + 1) pi / 4n and i pi / n, for i = 0 ... n
enum Angles { HALF, STAGGERED, WHOLE };
inline Angles angles(int pair) { return pair == pp ? WHOLE : mixed(pair) ? STAGGERED : HALF; }

template <class T, class Value> void eigenvalues(Angles angles, int n, T* lambda, Value value, int first = 0)
{
    constexpr double quarter = std::numbers::pi / 4;
    const T step = T(angles == HALF ? 2 * quarter : angles == STAGGERED ? quarter : 4 * quarter) / n;
    for (int i = 0; i <= n; i++) {
        const int k = i + first;
        lambda[i] = value(sine((angles == STAGGERED ? 2 * k + 1 : k) * step));
    }
}
template <class T> void eigenvalues(Angles angles, int n, T* lambda, T factor, T shift, int first = 0)
{
    eigenvalues(angles, n, lambda, [=](T s) { return squared(factor * s) + shift; }, first);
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
