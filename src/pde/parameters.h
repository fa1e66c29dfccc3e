// What the Poisson solvers keep in the parameter arrays of their callers, from one call to the next.
#pragma once

#include <zqr/dfti.h>

namespace zqr::pde {

using Handle = DFTI_DESCRIPTOR_HANDLE;

// How a call ended: in its status argument, and in the state that the next call looks at.
enum Status {
    DONE = 0,
    WARNED = 1,
    ZERO_STEP = -2,
    BAD_PARAMETER = -100,
    TRANSFORM_FAILED = -1000,
    BAD_STATE = -10000,
    AT_WORK = -99999
};

// Words of the integers. Areas are given by the positions of their first and last number, counted from 1.
enum Word {
    STATE = 0,
    ERRORS = 1, WARNINGS = 2,  // reports: 0 none, above 0 on standard output, below 0 in the log file
    COMPACT = 4,               // the grid leaves out the nodes whose values are known
    MASK = 5,                  // boxes: means nothing, but must have no more bits than there are letters for the sides
    ONE_POLE = 5,              // spheres: 0 if the grid reaches from pole to pole
    SIDES = 6,                 // two for each axis
    COUNTS = 12,               // intervals along each axis
    MODES = 15,                // area of the eigenvalues, two words for each transformed axis
    TABLES = 19,               // areas of the transforms' tables
    C_NAMES = 23, THREADS = 24,
    SECOND_TABLES = 25,        // periodic axes have two transforms
    OWN = 29,                  // what commit has put into the first four real parameters, two words each
    OWN_HANDLES = 37,          // and into the handles
    RECIPROCALS = 120,         // where those of uneven steps begin, counted from 0
    FULL_COUNTS = 122          // with the intervals that a compact grid leaves out
};
constexpr int OWN_WORDS = 10;  // from OWN on: 0 at first, and nobody else's

// Parameters of the transforms, 20 words for each
constexpr int TRANSFORM = 40, SECOND_TRANSFORM = 80;

// Real parameters: lengths of the sides, later steps of the mesh, then these
enum { THETA = 2, Q = 3, TOLERANCE = 4 };

// Words of a transform's own parameters
namespace trig {
enum Word { N = 0, ERRORS = 1, WARNINGS = 2, TYPE = 5, STATUS = 6, PREPARE = 7, C_NAMES = 8, THREADS = 9, RAW = 10 };
enum Type { SINE, COSINE, STAGGERED_COSINE, STAGGERED_SINE, TWICE_STAGGERED_COSINE, TWICE_STAGGERED_SINE, TYPES };
}

enum Side { DIRICHLET, NEUMANN, PERIODIC };

// Both sides of an axis in one number. Others mean nothing.
enum Pair { dd = 0, dn = 1, nd = 2, nn = 3, pp = 6 };
inline int pair(const int* ipar, int axis) { return 2 * ipar[SIDES + 2 * axis] + ipar[SIDES + 2 * axis + 1]; }
constexpr bool mixed(int pair) { return pair == dn || pair == nd; }

template <class T> T* area(T* par, const int* ipar, int word) { return par + ipar[word] - 1; }

// In the plane the area for staggered transforms lacks a word: they also take the one before it, the last eigenvalue,
// which belongs to no mode of theirs.
template <class T> T* tables(T* par, const int* ipar, int slot, int pair, bool plane)
{
    return area(par, ipar, TABLES + 2 * slot) - (plane && mixed(pair));
}

} // namespace zqr::pde
