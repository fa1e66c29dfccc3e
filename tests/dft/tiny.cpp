// Small squares and cubes without scaling have a backend of their own. A scale sends the same transform to the main
// one: the results must agree, and nothing between the arrays be written.
#include "threads.h"
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

extern "C" {
// The included list is made of BACKEND(name) entries, and each becomes the declaration of one
// record.
#define BACKEND(name) extern const zqr::dft::BackendRecord zqr_dft_r7v_##name;
#include "dft/backends/records.inc"
#undef BACKEND
}

namespace {

using namespace zqr::dft;

const BackendRecord* const records[2][2][2] = {  // [double][real][cube]
    {{&zqr_dft_r7v_tiny_2d_c2c, &zqr_dft_r7v_tiny_3d_c2c}, {&zqr_dft_r7v_tiny_2d_c2s, &zqr_dft_r7v_tiny_3d_c2s}},
    {{&zqr_dft_r7v_tiny_2d_z2z, &zqr_dft_r7v_tiny_3d_z2z}, {&zqr_dft_r7v_tiny_2d_z2d, &zqr_dft_r7v_tiny_3d_z2d}}};

struct Case {
    int rank, n, batch;
    bool real, in_place, backward;
    int gap;      // after each line, plane and array, in complex numbers
    int threads;  // 0 for as many as there are

    const BackendRecord* record(bool wide) const { return records[wide][real][rank == 3]; }
};

// The layout of one side in the form DFTI takes it: an offset, then strides from the outermost
// dimension to the innermost. A square uses the first three entries. When reals is 2, everything
// but the innermost stride counts real numbers.
struct Side {
    int strides[4], distance;

    // Lines of `width` numbers; reals lie in pairs where complex numbers would.
    Side(const Case& c, int width, int reals, bool first)
    {
        // Without gaps there is no offset. Out of place the output starts at 3 instead of 2, so
        // mixing up the two offsets shows; in place both sides must agree.
        const int offset = (c.in_place || first ? 2 : 3) * (c.gap > 0) * reals;
        // A complex square of n = 5 with a gap of 2 has rows of 7, and the next array comes after
        // 5 * 7 + 2 + 2 = 39 numbers. A cube has planes of 37 and a distance of 187.
        const int row = (width + c.gap) * reals, plane = c.n * row + c.gap * reals;
        const int cube[] = {offset, plane, row, 1}, square[] = {offset, row, 1, 0};
        std::copy_n(c.rank == 3 ? cube : square, 4, strides);
        distance = (c.rank == 3 ? c.n * plane : plane) + c.gap * reals;
    }
};

// x is taken by value, so a caller can give the same input to both scales. The result is x itself
// in place, and y otherwise.
template <class T> std::vector<T> transformed(const Case& c, std::vector<T> x, double scale)
{
    DFTI_DESCRIPTOR_HANDLE h;
    const int n[] = {c.n, c.n, c.n};
    const int precision = sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE, domain = c.real ? DFTI_REAL : DFTI_COMPLEX;
    EXPECT_EQ(DftiCreateDescriptor(&h, precision, domain, c.rank, n), 0);
    auto* node = (DftNode*)h;
    // This has to come before the commit, so that the plan is made with these thread services.
    share(node, c.threads);

    const int width = c.real ? c.n / 2 + 1 : c.n;
    const Side in(c, width, c.real && !c.backward ? 2 : 1, true), out(c, width, c.real && c.backward ? 2 : 1, false);
    int wrong = DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
    wrong += DftiSetValue(h, DFTI_PLACEMENT, c.in_place ? DFTI_INPLACE : DFTI_NOT_INPLACE);
    wrong += DftiSetValue(h, DFTI_INPUT_STRIDES, in.strides) + DftiSetValue(h, DFTI_OUTPUT_STRIDES, out.strides);
    wrong += DftiSetValue(h, DFTI_INPUT_DISTANCE, in.distance) + DftiSetValue(h, DFTI_OUTPUT_DISTANCE, out.distance);
    wrong += DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, c.batch) + DftiSetValue(h, DFTI_THREAD_LIMIT, c.threads);
    wrong += DftiSetValue(h, c.backward ? DFTI_BACKWARD_SCALE : DFTI_FORWARD_SCALE, scale);
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(DftiCommitDescriptor(h), 0);
    // Without this check the comparison could pass by running one backend twice: scale 1 must
    // select the small one, and any other scale must not.
    EXPECT_EQ(node->backend == c.record(sizeof(T) == 8), scale == 1);

    const std::vector<T> before = x;
    // 77 marks what the transform has not written. The inputs lie between -1 and 1.
    std::vector<T> y(x.size(), 77);
    EXPECT_EQ((c.backward ? DftiComputeBackward : DftiComputeForward)(h, x.data(), y.data()), 0);
    DftiFreeDescriptor(&h);
    if (c.in_place) return x;
    EXPECT_EQ(x, before);
    return y;
}

template <class T> void check(const Case& c)
{
    SCOPED_TRACE(testing::Message() << (sizeof(T) == 8 ? "double " : "single ") << (c.real ? "real " : "complex ")
                                    << c.n << (c.rank == 3 ? " cube" : " square") << (c.in_place ? " in place" : "")
                                    << (c.backward ? " backward" : "") << " batch " << c.batch << " threads "
                                    << c.threads);
    const Side side(c, c.real ? c.n / 2 + 1 : c.n, 1, true);
    // Sizes are in complex numbers here, hence the factor 2. The last 2 numbers leave room for an
    // output that starts one further than this side does.
    std::vector<T> x(2 * (side.strides[0] + side.distance * c.batch + 2));
    for (T& v : x) v = 2.0 * rand() / RAND_MAX - 1;
    std::vector<T> own = transformed(c, x, 1), other = transformed(c, x, 0.5);
    if (c.real && c.in_place && c.backward) {  // anything may follow the reals: they are fewer than their spectrum
        // One round for each line of reals. In a cube, line / n counts planes through the whole
        // batch, so it is split again into array and plane. For n = 5 one number follows the
        // reals, for n = 4 two; both results get zeros there and so compare as equal.
        for (int line = 0; line < c.batch * (c.rank == 3 ? c.n * c.n : c.n); line++) {
            const int *s = side.strides, row = line % c.n, rest = line / c.n;
            const int at = c.rank == 2 ? rest * side.distance + row * s[1]
                                       : rest / c.n * side.distance + rest % c.n * s[1] + row * s[2];
            for (int i = c.n; i < c.n / 2 * 2 + 2; i++) own[2 * (s[0] + at) + i] = other[2 * (s[0] + at) + i] = 0;
        }
    }
    // The limit grows with the root of the number of elements: for a cube of 16 in double
    // precision it is 8 * 64 * 1e-15, about 5e-13.
    const double tolerance = (sizeof(T) == 8 ? 1e-15 : 5e-7) * std::pow(c.n, c.rank / 2.0) * 8;
    int wrong = 0;
    for (size_t i = 0; i < x.size(); i++) {
        // Where the main backend left the old value, the small one must have left exactly the
        // same. Elsewhere its result is twice the other, as the scales are 1 and 0.5. The negated
        // comparison counts a NaN as wrong.
        const bool untouched = other[i] == (c.in_place ? x[i] : T(77));
        wrong += untouched ? own[i] != other[i] : !(std::abs(own[i] - 2 * other[i]) <= tolerance);
    }
    EXPECT_EQ(wrong, 0);
}

TEST(Tiny, AgreesWithTheMainBackend)
{
    for (int rank : {2, 3}) {
        for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32}) {
            // The three bits of kind run through all combinations of domain, placement and
            // direction.
            for (int kind = 0; kind < 8; kind++) {
                const bool real = kind & 1, in_place = kind & 2, backward = kind & 4;
                if (n == 1 && !real) continue;  // complex dimensions of one element are removed
                // Gaps of 0, 1 and 2 take turns with n. One thread is enough here;
                // ThreadsShareTheBatch uses more.
                const Case c = {rank, n, n == 32 ? 1 : 2, real, in_place, backward, n % 3, 1};
                check<double>(c);
                check<float>(c);
            }
        }
    }
}

TEST(Tiny, LeavesTheRestToOthers)
{
    using Set = void (*)(DftNode*);
    // Each row changes one node directly, between its creation and its commit. `taken` tells
    // whether the small backend must accept it.
    const struct { int rank, n; Set change; bool taken; } rows[] = {
        {2, 16, [](DftNode*) {}, true},
        {2, 17, [](DftNode*) {}, false},
        {2, 31, [](DftNode*) {}, false},
        {2, 32, [](DftNode*) {}, true},
        {3, 33, [](DftNode*) {}, false},
        {2, 8, [](DftNode* d) { d->lengths[1].length = 7; }, false},
        {2, 8, [](DftNode* d) { d->lengths[0].in_stride = 2; }, false},
        {2, 8, [](DftNode* d) { d->backward_scale = NAN; }, false},
        {2, 8, [](DftNode* d) { d->complex_storage = DFTI_REAL_REAL; }, false},
        // One array that several threads could share
        {2, 8, [](DftNode* d) { d->thread_limit = 2; }, true},
        {2, 9, [](DftNode* d) { d->thread_limit = 2; }, false},
        {2, 9, [](DftNode* d) { d->thread_limit = 2; d->batch[0] = {2, 81, 81}; }, true},
        {3, 16, [](DftNode* d) { d->thread_limit = 3; }, true},
        {3, 16, [](DftNode* d) { d->thread_limit = 4; }, false},
        {3, 32, [](DftNode* d) { d->thread_limit = 2; }, false},
    };
    for (const auto& row : rows) {
        const int n[] = {row.n, row.n, row.n};
        DftNode* node;
        ASSERT_EQ(zqr_dft_r7v_dfti_create_dcmd(&node, row.rank, n), 0);
        // With no other backend in the list, a refusal makes the commit fail instead of passing
        // the work on. The null pointer ends the list, and the array must live as long as the node
        // uses it.
        const BackendRecord* const only[] = {records[1][0][row.rank == 3], nullptr};
        node->backend_list = only;
        row.change(node);
        EXPECT_EQ(node->methods->commit(node), row.taken ? 0 : DFTI_INCONSISTENT_CONFIGURATION) << &row - rows;
        EXPECT_EQ(node->backend, row.taken ? only[0] : nullptr) << &row - rows;
        node->destroy(node);
    }
}

// On the way back, spectra out of place need room that the reals have not.
TEST(Tiny, ReportsMissingMemory)
{
    // x holds 32 * 32 spectra of 17 complex numbers, that is 34 doubles each.
    std::vector<double> x(32 * 32 * 34), y(32 * 32 * 32, 77), untouched = y;
    const int n[] = {32, 32, 32}, reals[] = {0, 1024, 32, 1}, spectrum[] = {0, 32 * 17, 17, 1};
    DFTI_DESCRIPTOR_HANDLE h;
    ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 3, n), 0);
    int wrong = DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
    wrong += DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE);
    wrong += DftiSetValue(h, DFTI_INPUT_STRIDES, spectrum) + DftiSetValue(h, DFTI_OUTPUT_STRIDES, reals);
    ASSERT_EQ(wrong + DftiCommitDescriptor(h), 0);
    // No memory is to be had during this one call. The output must then be unchanged, and the same
    // descriptor must work once memory is back.
    memory::left = 0;
    EXPECT_EQ(DftiComputeBackward(h, x.data(), y.data()), DFTI_MEMORY_ERROR);
    memory::left = INT_MAX;
    EXPECT_EQ(y, untouched);
    EXPECT_EQ(DftiComputeBackward(h, x.data(), y.data()), 0);
    DftiFreeDescriptor(&h);
    // Checked after the descriptor is freed, so that its own memory does not count.
    EXPECT_EQ(memory::held, 0);
}

TEST(Tiny, ThreadsShareTheBatch)
{
    // Five arrays do not divide evenly among 2 or 3 threads, and 7 threads are more than there are
    // arrays.
    for (int threads : {2, 3, 7}) {
        // Here the lowest bit of kind selects square or cube, and the other two the domain and the
        // direction.
        for (int kind = 0; kind < 8; kind++)
            check<double>({2 + kind % 2, 5, 5, bool(kind & 2), false, bool(kind & 4), 1, threads});
    }
}

} // namespace
