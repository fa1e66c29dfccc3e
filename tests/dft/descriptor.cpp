// Descriptors: configuration, misuse, lack of memory, release.
#include "dft/dfti/node.h"
#include "services/core.h"
#include "tests/memory.h"
#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

namespace {

using zqr::dft::DftNode;

// A handle is the address of its node, which lets a test set fields directly.
DftNode* node_of(DFTI_DESCRIPTOR_HANDLE h) { return (DftNode*)h; }

// Fits parameters that hold one int. Lengths and strides would write past value, and scales are
// doubles. The initial -1 makes a getter that writes nothing show up in the comparison.
int get(DFTI_DESCRIPTOR_HANDLE h, int parameter)
{
    int value = -1;
    EXPECT_EQ(DftiGetValue(h, parameter, &value), 0) << parameter;
    return value;
}

// Each test starts with its own uncommitted 6x5x4 descriptor of double complex numbers. TearDown
// frees it twice: the second call must find a bad descriptor, not release memory again. Nothing
// may be held afterwards, so a test has to free any further descriptor it creates before it ends.
class Descriptor : public testing::Test {
protected:
    DFTI_DESCRIPTOR_HANDLE h = nullptr;
    const int lengths[3] = {6, 5, 4};

    void SetUp() override { ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 3, lengths), 0); }
    void TearDown() override
    {
        EXPECT_EQ(DftiFreeDescriptor(&h), 0);
        EXPECT_EQ(DftiFreeDescriptor(&h), DFTI_BAD_DESCRIPTOR);
        EXPECT_EQ(memory::held, 0);
    }
};

TEST_F(Descriptor, Defaults)
{
    int strides[4], n[3];
    ASSERT_EQ(DftiGetValue(h, DFTI_INPUT_STRIDES, strides), 0);
    // The offset comes first, then one stride for each dimension with the last one fastest: 20 = 5
    // * 4, then 4, then 1.
    EXPECT_EQ(std::vector(strides, strides + 4), (std::vector{0, 20, 4, 1}));
    ASSERT_EQ(DftiGetValue(h, DFTI_LENGTHS, n), 0);
    EXPECT_EQ(std::vector(n, n + 3), std::vector(lengths, lengths + 3));
    const int expected[][2] = {
        {DFTI_FORWARD_DOMAIN, DFTI_COMPLEX}, {DFTI_DIMENSION, 3}, {DFTI_PRECISION, DFTI_DOUBLE},
        {DFTI_NUMBER_OF_TRANSFORMS, 1}, {DFTI_COMPLEX_STORAGE, DFTI_COMPLEX_COMPLEX},
        {DFTI_REAL_STORAGE, DFTI_REAL_REAL}, {DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_REAL},
        {DFTI_PLACEMENT, DFTI_INPLACE}, {DFTI_INPUT_DISTANCE, 0}, {DFTI_WORKSPACE, DFTI_ALLOW},
        {DFTI_ORDERING, DFTI_ORDERED}, {DFTI_TRANSPOSE, DFTI_NONE}, {DFTI_PACKED_FORMAT, DFTI_CCS_FORMAT},
        {DFTI_COMMIT_STATUS, DFTI_UNCOMMITTED}, {DFTI_NUMBER_OF_USER_THREADS, 1}, {DFTI_THREAD_LIMIT, 1},
        {DFTI_DESTROY_INPUT, DFTI_AVOID},
    };
    for (auto [parameter, value] : expected) EXPECT_EQ(get(h, parameter), value) << parameter;
    // The name takes 9 characters and a null byte. The 'x' in the last element of version is a
    // guard: the getter may write to the 198 characters before it, but not to the guard.
    char name[10], version[199] = {};
    version[198] = 'x';
    ASSERT_EQ(DftiGetValue(h, DFTI_DESCRIPTOR_NAME, name), 0);
    EXPECT_STREQ(name, "MAIN_DESC");
    ASSERT_EQ(DftiGetValue(nullptr, DFTI_VERSION, version), 0);
    EXPECT_GT(strlen(version), 5u);
    EXPECT_EQ(version[197], 0);
    EXPECT_EQ(version[198], 'x');
}

TEST_F(Descriptor, Settings)
{
    // Each row is a parameter, a value and the expected status: 3 for a parameter or value that is
    // refused outright, 6 for one that is known but not implemented. The rows act in turn on the
    // same descriptor, so accepted values remain for the checks below.
    const struct { int parameter, value, status; } sets[] = {
        {DFTI_FORWARD_DOMAIN, DFTI_REAL, 3}, {DFTI_DIMENSION, 2, 3}, {DFTI_PRECISION, DFTI_SINGLE, 3}, {6, 0, 3},
        {99, 0, 3}, {-1, 0, 3}, {DFTI_COMPLEX_STORAGE, DFTI_REAL_REAL, 0}, {DFTI_COMPLEX_STORAGE, DFTI_COMPLEX_REAL, 6},
        {DFTI_COMPLEX_STORAGE, 7, 3}, {DFTI_REAL_STORAGE, DFTI_REAL_COMPLEX, 6},
        {DFTI_REAL_STORAGE, DFTI_COMPLEX_COMPLEX, 3}, {DFTI_CONJUGATE_EVEN_STORAGE, DFTI_REAL_REAL, 6},
        {DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX, 0}, {DFTI_PLACEMENT, DFTI_NOT_INPLACE, 0},
        {DFTI_PLACEMENT, -5, 3}, {DFTI_WORKSPACE, DFTI_AVOID, 0}, {DFTI_ORDERING, DFTI_FORWARD_SCRAMBLED, 6},
        {DFTI_ORDERING, DFTI_BACKWARD_SCRAMBLED, 0}, {DFTI_THREAD_LIMIT, -1, 3}, {DFTI_THREAD_LIMIT, 1, 0},
        {DFTI_DESTROY_INPUT, DFTI_ALLOW, 0},
    };
    for (auto [parameter, value, status] : sets) {
        EXPECT_EQ(DftiSetValue(h, parameter, value), status) << parameter << ' ' << value;
        if (!status) EXPECT_EQ(get(h, parameter), value);
    }
    // Nothing set this directly. It was DFTI_CCS_FORMAT by default and followed when the table
    // changed the conjugate-even storage to DFTI_COMPLEX_COMPLEX.
    EXPECT_EQ(get(h, DFTI_PACKED_FORMAT), DFTI_CCE_FORMAT);
    EXPECT_EQ(DftiSetValue(h, DFTI_INPUT_STRIDES, nullptr), 3);
    const std::vector spread = {7, 100, 10, 2}, dense = {0, 20, 4, 1};
    std::vector<int> in(4), out(4);
    ASSERT_EQ(DftiSetValue(h, DFTI_OUTPUT_STRIDES, spread.data()), 0);
    // Changing the output strides must leave the input strides at their defaults. The sum of the
    // two statuses is zero when both calls succeed.
    ASSERT_EQ(DftiGetValue(h, DFTI_OUTPUT_STRIDES, out.data()) + DftiGetValue(h, DFTI_INPUT_STRIDES, in.data()), 0);
    EXPECT_EQ(out, spread);
    EXPECT_EQ(in, dense);
    ASSERT_EQ(DftiSetValue(h, DFTI_DESCRIPTOR_NAME, "twelve chars"), 0);
    char name[10];
    ASSERT_EQ(DftiGetValue(h, DFTI_DESCRIPTOR_NAME, name), 0);
    // The 12 characters are cut to 9, which leaves room for the null byte in name.
    EXPECT_STREQ(name, "twelve ch");

    double scale;
    ASSERT_EQ(DftiSetValue(h, DFTI_BACKWARD_SCALE, 0.1), 0);
    ASSERT_EQ(DftiGetValue(h, DFTI_BACKWARD_SCALE, &scale), 0);
    EXPECT_EQ(scale, 0.1);
}

TEST_F(Descriptor, CommittedUntilChanged)
{
    // 6 * 5 * 4 = 120 complex numbers take 240 doubles.
    std::vector<double> x(240, 1);
    EXPECT_EQ(DftiComputeForward(h, x.data()), DFTI_INVALID_CONFIGURATION);
    // An ASSERT inside the lambda leaves the lambda alone: after a failed commit the test body
    // still goes on.
    const auto commit = [&] {
        ASSERT_EQ(DftiCommitDescriptor(h), 0);
        ASSERT_EQ(get(h, DFTI_COMMIT_STATUS), DFTI_COMMITTED);
    };
    commit();
    EXPECT_EQ(DftiComputeForward(h, x.data()), 0);
    EXPECT_EQ(DftiComputeForward(h, nullptr), DFTI_INCONSISTENT_CONFIGURATION);

    // Storing the value already there keeps the commit valid. NAN is different from 1, so the next
    // call makes the descriptor uncommitted.
    ASSERT_EQ(DftiSetValue(h, DFTI_FORWARD_SCALE, 1.0), 0);
    EXPECT_EQ(get(h, DFTI_COMMIT_STATUS), DFTI_COMMITTED);
    ASSERT_EQ(DftiSetValue(h, DFTI_FORWARD_SCALE, NAN), 0);
    EXPECT_EQ(get(h, DFTI_COMMIT_STATUS), DFTI_UNCOMMITTED);
    commit();
    // Even a refused setting ends the commit, although the descriptor already has this precision.
    // A caller has to commit again before it computes.
    EXPECT_EQ(DftiSetValue(h, DFTI_PRECISION, DFTI_DOUBLE), DFTI_INCONSISTENT_CONFIGURATION);
    EXPECT_EQ(get(h, DFTI_COMMIT_STATUS), DFTI_UNCOMMITTED);
    EXPECT_EQ(DftiComputeForward(h, x.data()), DFTI_INVALID_CONFIGURATION);

    ASSERT_EQ(DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE), 0);
    commit();
    EXPECT_EQ(DftiComputeForward(h, x.data(), nullptr), DFTI_INCONSISTENT_CONFIGURATION);

    DFTI_DESCRIPTOR_HANDLE copy;
    // The copy is ready to compute without a commit of its own.
    ASSERT_EQ(DftiCopyDescriptor(h, &copy), 0);
    EXPECT_EQ(get(copy, DFTI_COMMIT_STATUS), DFTI_COMMITTED);
    EXPECT_EQ(DftiFreeDescriptor(&copy), 0);
}

TEST(DescriptorMisuse, Statuses)
{
    DFTI_DESCRIPTOR_HANDLE h;
    const int n[8] = {2, 2, 2, 2, 2, 2, 2, 2}, bad[2] = {4, 0};
    EXPECT_EQ(DftiCreateDescriptor(nullptr, DFTI_DOUBLE, DFTI_COMPLEX, 1, 4), 3);
    EXPECT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 8, n), 2);
    // A failed creation still writes the handle. It becomes null, so the caller is not left with
    // an uninitialized address.
    EXPECT_EQ(h, nullptr);
    EXPECT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 0, n), 2);
    EXPECT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, -4), 2);
    EXPECT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 2, bad), 2);
    EXPECT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 2, nullptr), 3);
    EXPECT_EQ(DftiCreateDescriptor(&h, 34, DFTI_COMPLEX, 1, 4), 2);
    EXPECT_EQ(DftiCreateDescriptor_d_1d(&h, 34, 4), 2);
    // Creation accepts the length, and the refusal comes at commit, where a way to compute it has
    // to be found.
    ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, 1'000'000'007), 0);  // a prime too long for a plan
    EXPECT_EQ(DftiCommitDescriptor(h), 9);
    DftiFreeDescriptor(&h);

    // A zeroed node that no create function made must be refused just like a null handle, and
    // before its empty fields are used.
    DftNode foreign = {};
    h = (DFTI_DESCRIPTOR_HANDLE)&foreign;
    double x[2];
    // Both handles are copied into the list before the first pass, so a write to h by
    // DftiCopyDescriptor cannot change which handles are tested. The loop variable is a copy too,
    // since DftiFreeDescriptor needs an address it can write to.
    for (DFTI_DESCRIPTOR_HANDLE bad : {DFTI_DESCRIPTOR_HANDLE(), h}) {
        EXPECT_EQ(DftiCommitDescriptor(bad), 5);
        EXPECT_EQ(DftiComputeForward(bad, x), 5);
        EXPECT_EQ(DftiSetValue(bad, DFTI_PLACEMENT, DFTI_INPLACE), 5);
        EXPECT_EQ(DftiGetValue(bad, DFTI_PLACEMENT, x), 5);
        EXPECT_EQ(DftiCopyDescriptor(bad, &h), 5);
        EXPECT_EQ(DftiFreeDescriptor(&bad), 5);
    }
    // A null address for the handle is an invalid argument, 3, while the address of a null handle
    // above is a bad descriptor, 5.
    EXPECT_EQ(DftiFreeDescriptor(nullptr), 3);

    EXPECT_STREQ(DftiErrorMessage(0), "Zelto ZQR DFTI SUCCESS: No error");
    // Numbers outside the known statuses, below or above, share one message.
    EXPECT_STREQ(DftiErrorMessage(-1), "Zelto ZQR DFTI ERROR: Incorrect status");
    EXPECT_STREQ(DftiErrorMessage(10), DftiErrorMessage(-1));
}

// ---- What the commit decides

extern "C" int zqr_dft_r7v_threaded_mode_definition_d_c2c_md(DftNode*, int token);
extern "C" int zqr_dft_r7v_threaded_mode_definition_d_c2c_1d(DftNode*, int token);

// Calls the two thread rules on nodes filled by hand, without a commit. A rule reads the shape,
// placement and user threads, and leaves its decision in thread_count and flags. The expected
// flags are the complete value, so an additional flag also fails the case.
TEST(DescriptorThreads, Rules)
{
    zqr::dft::ThreadServices four = {};
    four.group_threads = [] { return 4; };
    DftNode second = {};
    // n1 = 0 stands for one dimension. The second and third rows differ in the token alone: with 1
    // the count becomes the 4 of the thread services, with 0 it stays as it was.
    const struct { int n0, n1, transforms, user_threads, token, placement, threads; unsigned flags; } cases[] = {
        {1000, 0, 1, 1, 1, DFTI_INPLACE, 1, zqr::dft::direct_call},  // one line is left to one thread
        {1000, 0, 2, 1, 1, DFTI_NOT_INPLACE, 4, 0},             // a working set that four threads hold
        {1000, 0, 2, 1, 0, DFTI_NOT_INPLACE, 9, 0},
        {1000, 0, 2, 2, 1, DFTI_NOT_INPLACE, 1, 0},             // the user has threads
        {32, 32, 1, 1, 1, DFTI_INPLACE, 1, zqr::dft::single_plane},  // a small plane
        {64, 64, 1, 1, 1, DFTI_INPLACE, 4, 0},
    };
    for (const auto& c : cases) {
        DftNode node = {};
        node.thread_services = &four;
        // No rule would choose 9 here, since the services offer 4 threads. A 9 afterwards shows
        // that the count was not touched.
        node.thread_count = 9;
        node.precision = DFTI_DOUBLE;
        node.forward_domain = DFTI_COMPLEX;
        node.complex_storage = DFTI_COMPLEX_COMPLEX;
        node.in_stride = node.out_stride = 1;
        node.length = c.n0;
        node.work_rank = c.n1 ? 2 : 1;
        // For a line n1 is 0, and the maximum keeps the product at 1000 * 1. The planes have 32 *
        // 32 = 1024 and 64 * 64 = 4096 points.
        node.total_length = c.n0 * std::max(c.n1, 1);
        second.length = c.n1;
        node.next_dimension = c.n1 ? &second : nullptr;
        node.number_of_transforms = c.transforms;
        node.number_of_user_threads = c.user_threads;
        node.placement = c.placement;
        (c.n1 ? zqr_dft_r7v_threaded_mode_definition_d_c2c_md : zqr_dft_r7v_threaded_mode_definition_d_c2c_1d)(&node,
                                                                                                               c.token);
        EXPECT_EQ(node.thread_count, c.threads) << c.n0 << ' ' << c.n1;
        EXPECT_EQ(node.flags, c.flags) << c.n0 << ' ' << c.n1;
    }
}

TEST(DescriptorReport, AfterCommit)
{
    const int n[2] = {64, 8};
    DFTI_DESCRIPTOR_HANDLE h;
    ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 2, n), 0);
    DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, 4);
    DftiSetValue(h, DFTI_INPUT_DISTANCE, 512);
    DftiSetValue(h, DFTI_BACKWARD_SCALE, 0.5);
    // The mode is shared by the whole process, so it is put back before the result is checked. An
    // ASSERT between the change and the reset could leave it on and disturb CopyKeepsSettings,
    // which expects no output.
    int& verbose = *zqr_serv_verbose_mode();
    const int before = std::exchange(verbose, 1);
    testing::internal::CaptureStdout();
    EXPECT_EQ(DftiCommitDescriptor(h), 0);
    const std::string line = testing::internal::GetCapturedStdout();
    verbose = before;
    // Each dimension is printed as length, input stride and output stride: 64:8:8, then 8:1:1.
    // After the star come the 4 transforms with their input distance 512 and the output distance,
    // which was not set and shows as 0.
    EXPECT_NE(line.find("FFT: MAIN_DESC | dci64:8:8x8:1:1*4:512:0 | F/B SCALE = 1/0.5 | THR_LIMIT = 1 |"),
              std::string::npos)
        << line;
    DftiFreeDescriptor(&h);
}

// What the backends answer to a commit, and what the user learns.
TEST(DescriptorBackends, Answers)
{
    using zqr::dft::BackendRecord;
    // A backend's functions are plain function pointers, so the lambdas may capture nothing. The
    // counter is static for this reason.
    static int asked;
    // The status travels in the type of the argument, where the inner lambda can read it without a
    // capture. Each distinct status therefore yields its own function, which counts the call and
    // then answers.
    const auto answer = [](auto status) {
        return [](const BackendRecord*, DftNode*) { return asked++, int(decltype(status)::value); };
    };
    // A record without this second function takes the role of the main backend: accepts and main
    // differ in nothing else.
    const auto detach = [](const BackendRecord*, DftNode*) { return 0; };
    const BackendRecord declines = {answer(std::integral_constant<int, 100>()), detach},
                        declines_too = {answer(std::integral_constant<int, 101>()), detach},
                        fails = {answer(std::integral_constant<int, DFTI_MEMORY_ERROR>()), detach},
                        accepts = {answer(std::integral_constant<int, 0>()), detach},
                        main = {answer(std::integral_constant<int, 0>()), nullptr},
                        main_fails = {fails.commit, nullptr},
                        too_long = {answer(std::integral_constant<int, DFTI_1D_LENGTH_EXCEEDS_INT32>()), nullptr};
    // The list is asked in order until one backend accepts. Answers 100 and 101 decline and do not
    // reach the user, who gets DFTI_INCONSISTENT_CONFIGURATION if nobody takes the job. A lack of
    // memory is remembered: {fails, declines} asks both and reports DFTI_MEMORY_ERROR, yet {fails,
    // accepts, fails} succeeds after 2 questions. With main_backend_only the first two of {fails,
    // accepts, main} are skipped, so asked is 1.
    const struct {
        std::vector<const BackendRecord*> list;
        int status, asked;
        unsigned flags = 0;
    } cases[] = {
        {{&declines_too}, DFTI_INCONSISTENT_CONFIGURATION, 1},
        {{&declines_too, &declines}, DFTI_INCONSISTENT_CONFIGURATION, 2},
        {{&fails, &declines_too}, DFTI_MEMORY_ERROR, 2}, {{&fails, &declines}, DFTI_MEMORY_ERROR, 2},
        {{&fails, &accepts, &fails}, 0, 2}, {{&fails, &accepts, &main}, 0, 1, zqr::dft::main_backend_only},
        // Behind the main one are ways for long lines, not for lines without memory.
        {{&too_long, &accepts}, 0, 2}, {{&main_fails, &accepts}, DFTI_MEMORY_ERROR, 1},
        {{&fails, &too_long, &accepts}, DFTI_MEMORY_ERROR, 2}, {{&too_long, &fails, &accepts}, DFTI_MEMORY_ERROR, 2},
    };
    // The case is copied because its list still gets the null that ends it. The node keeps a
    // pointer into this vector, so the copy must outlive the commit.
    for (auto c : cases) {
        DftNode* node;
        ASSERT_EQ(zqr_dft_r7v_dfti_create_dc1d(&node, 8), 0);
        c.list.push_back(nullptr);
        node->backend_list = c.list.data();
        node->flags = c.flags;
        asked = 0;
        EXPECT_EQ(node->methods->commit(node), c.status);
        EXPECT_EQ(asked, c.asked);
        node->destroy(node);
    }
}

// The main backend has no way through planes in two arrays: without memory for the others a commit must not succeed.
TEST(DescriptorBackends, SplitPlanesAreNotForTheMainOne)
{
    const int n[2] = {4, 6};
    DftNode* node;
    ASSERT_EQ(zqr_dft_r7v_dfti_create_dcmd(&node, 2, n), 0);
    node->complex_storage = DFTI_REAL_REAL;
    node->flags = zqr::dft::main_backend_only;
    EXPECT_EQ(node->methods->commit(node), DFTI_INCONSISTENT_CONFIGURATION);
    node->destroy(node);
}

// Real data in place: the complex numbers must lie where the reals do.
TEST(DescriptorMisuse, RealInPlace)
{
    // One complex number covers two reals, so one offset has to be twice the other. 6 and 3 fit
    // with the reals as input, 1 and 2 with the reals as output; 1 and 1 or 3 and 5 fit neither
    // way.
    const struct { int in, out, status; } offsets[] = {{0, 0, 0}, {1, 2, 0}, {6, 3, 0}, {1, 1, 3}, {3, 5, 3}};
    for (auto [in, out, status] : offsets) {
        DFTI_DESCRIPTOR_HANDLE h;
        ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 1, 8), 0);
        const int from[2] = {in, 1}, to[2] = {out, 1};
        DftiSetValue(h, DFTI_INPUT_STRIDES, from);
        DftiSetValue(h, DFTI_OUTPUT_STRIDES, to);
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
        EXPECT_EQ(DftiCommitDescriptor(h), status) << in << ' ' << out;
        DftiFreeDescriptor(&h);
    }
}

TEST(DescriptorMisuse, ResultsWithoutAPlace)
{
    // Two transforms whose results start at the same place would overwrite each other. In place,
    // complex data go by the input distance, so 16 and 0 pass while 0 and 16 do not. Out of place
    // the output distance counts, and two transforms may read the same input. For real data in
    // place with complex spectra both matter: 20 reals must match 10 complex numbers.
    const struct { int domain, placement, storage, in, out, status, spectra = DFTI_COMPLEX_REAL; } cases[] = {
        {DFTI_COMPLEX, DFTI_INPLACE, DFTI_COMPLEX_COMPLEX, 16, 0, 0},
        {DFTI_COMPLEX, DFTI_INPLACE, DFTI_COMPLEX_COMPLEX, 0, 16, 3},
        {DFTI_COMPLEX, DFTI_NOT_INPLACE, DFTI_COMPLEX_COMPLEX, 0, 16, 0},
        {DFTI_COMPLEX, DFTI_NOT_INPLACE, DFTI_COMPLEX_COMPLEX, 16, 0, 3},
        {DFTI_REAL, DFTI_INPLACE, DFTI_COMPLEX_COMPLEX, 20, 0, 0}, {DFTI_REAL, DFTI_INPLACE, DFTI_REAL_REAL, 20, 0, 0},
        {DFTI_REAL, DFTI_INPLACE, DFTI_REAL_REAL, 20, 10, 3, DFTI_COMPLEX_COMPLEX},
        {DFTI_REAL, DFTI_INPLACE, DFTI_COMPLEX_COMPLEX, 20, 10, 0, DFTI_COMPLEX_COMPLEX},
        {DFTI_REAL, DFTI_INPLACE, DFTI_COMPLEX_COMPLEX, 20, 0, 3, DFTI_COMPLEX_COMPLEX},
    };
    // With a stride of 2, 8 complex numbers need a distance of 16. The spectrum of 8 reals has 8 /
    // 2 + 1 = 5 numbers, hence 10 complex places or 20 reals.
    const int strides[] = {0, 2};
    for (const auto& c : cases) {
        DFTI_DESCRIPTOR_HANDLE h;
        ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, c.domain, 1, 8), 0);
        DftiSetValue(h, DFTI_PLACEMENT, c.placement);
        DftiSetValue(h, DFTI_COMPLEX_STORAGE, c.storage);
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, c.spectra);
        DftiSetValue(h, DFTI_INPUT_STRIDES, strides);
        DftiSetValue(h, DFTI_OUTPUT_STRIDES, strides);
        DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, 2);
        DftiSetValue(h, DFTI_INPUT_DISTANCE, c.in);
        DftiSetValue(h, DFTI_OUTPUT_DISTANCE, c.out);
        EXPECT_EQ(DftiCommitDescriptor(h), c.status) << &c - cases;
        DftiFreeDescriptor(&h);
    }
}

// Every place where memory can run out, in turn: nothing leaks, nothing crashes, and a success is one. More than one
// thread are asked for, though this layer has one: there are backends for them alone.
TEST(DescriptorMemory, RunsOut)
{
    const struct { std::vector<int> n; int domain, storage, threads; } cases[] = {
        {{1650}, DFTI_COMPLEX, DFTI_COMPLEX_COMPLEX, 1},       {{33, 50}, DFTI_COMPLEX, DFTI_COMPLEX_COMPLEX, 1},
        {{33, 50}, DFTI_COMPLEX, DFTI_REAL_REAL, 2},           {{17, 10, 11}, DFTI_COMPLEX, DFTI_COMPLEX_COMPLEX, 2},
        {{17, 10, 12}, DFTI_REAL, DFTI_COMPLEX_COMPLEX, 2},    {{16384}, DFTI_REAL, DFTI_COMPLEX_COMPLEX, 2},
    };
    for (const auto& [n, domain, storage, threads] : cases) {
        bool complete = false;
        // The allowance grows by one until a run succeeds without overdrawing it. A success with a
        // negative memory::left got by despite a refused request; it must still give correct
        // results, but does not end the loop.
        for (int allowed = 0; !complete && allowed < 200; allowed++) {
            // The longest line needs 16384 / 2 + 1 = 8193 complex numbers in place, or 16386
            // doubles, which fit into 17000.
            std::vector<double> x(17000, 0), y(5000);
            x[0] = 1;
            memory::left = allowed;
            DFTI_DESCRIPTOR_HANDLE h;
            const int rank = n.size();
            int status = rank == 1 ? DftiCreateDescriptor_d_1d(&h, domain, n[0])
                                   : DftiCreateDescriptor(&h, DFTI_DOUBLE, domain, rank, n.data());
            if (!status) {
                // This must precede the commits, which choose among the backends.
                node_of(h)->thread_limit = threads;
                DftiSetValue(h, domain == DFTI_REAL ? DFTI_CONJUGATE_EVEN_STORAGE : DFTI_COMPLEX_STORAGE, storage);
                const bool moves = domain == DFTI_REAL && rank > 1;
                if (moves) {
                    // The last dimension keeps 12 / 2 + 1 = 7 complex numbers, so the strides are
                    // 1, 7 and 7 * 10 = 70. The 17 planes take 1190 numbers, or 2380 of the 5000
                    // doubles in y.
                    const int spectrum[4] = {0, 70, 7, 1};
                    DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE);
                    DftiSetValue(h, DFTI_OUTPUT_STRIDES, spectrum);
                }
                for (int workspace : {DFTI_ALLOW, DFTI_AVOID}) {  // the second commit replaces the first
                    DftiSetValue(h, DFTI_WORKSPACE, workspace);
                    status = DftiCommitDescriptor(h);
                    // Each commit must leave a state that matches its own status. After the loop
                    // status belongs to the second commit, so a failed first one does not prevent
                    // the computation.
                    EXPECT_EQ(get(h, DFTI_COMMIT_STATUS), status ? DFTI_UNCOMMITTED : DFTI_COMMITTED);
                }
                const bool split = storage == DFTI_REAL_REAL;
                // Split data have their real parts at the start of x and their imaginary parts
                // from 2000 on, beyond the 33 * 50 = 1650 numbers of the first part.
                if (!status) status = DftiComputeForward(h, x.data(), split ? x.data() + 2000 : y.data());
                complete = !status && memory::left >= 0;
                const double* result = moves ? y.data() : x.data();
                // The single 1 at the origin transforms to 1 + 0i everywhere. Element 10 is a real
                // part in both layouts. Element 11 is the real part of another number in split
                // data, so 1, and an imaginary part otherwise, so 0.
                if (!status) EXPECT_NEAR(result[10], 1, 1e-12);
                if (!status) EXPECT_NEAR(result[11], split, 1e-12);  // else an imaginary part
                DftiFreeDescriptor(&h);
            }
            // Lack of memory is the one error allowed here. The check on held also covers a failed
            // creation, after which there is no handle to free.
            EXPECT_TRUE(status == 0 || status == DFTI_MEMORY_ERROR) << status;
            EXPECT_EQ(memory::held, 0) << allowed;
        }
        EXPECT_TRUE(complete);
    }
    // The allowance is global, so later tests would run out of memory without this.
    memory::left = INT_MAX;
}

TEST(DescriptorMemory, RunsOutForACopy)
{
    DFTI_DESCRIPTOR_HANDLE h, copy = nullptr;
    ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_COMPLEX, 1, 1000), 0);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    // The original holds memory throughout, so a failed copy is measured against this count
    // instead of zero. It must also leave copy null, or the loop would stop early.
    const int before = memory::held;
    int allowed = 0;
    for (; !copy && allowed < 100; allowed++) {
        memory::left = allowed;
        const int status = DftiCopyDescriptor(h, &copy);
        EXPECT_EQ(status, copy ? 0 : DFTI_MEMORY_ERROR) << allowed;
        if (!copy) EXPECT_EQ(memory::held, before) << allowed;
    }
    memory::left = INT_MAX;
    // The counter has moved one past the allowance that sufficed: a first success with 5 leaves 6.
    EXPECT_GT(allowed, 5);  // a node, its tensors and a plan
    EXPECT_EQ(DftiFreeDescriptor(&copy), 0);
    EXPECT_EQ(DftiFreeDescriptor(&h), 0);
}

// ---- Dimensions without a descriptor

extern "C" int zqr_dft_r7v_create_descriptor_md(DftNode**, int precision, int domain, int rank, const int* lengths);

// The chain lists the fastest dimension first, so the third stride is 6 * 5 = 30. The second node
// has the product of the first two lengths, the first node that of all three, 120. The kept
// products count 6 / 2 + 1 = 4 in place of 6: 4 * 5 = 20 and 4 * 5 * 4 = 80.
TEST(DimensionChain, Products)
{
    const int lengths[4] = {6, 5, 4, 3};
    DftNode* first;
    EXPECT_EQ(zqr_dft_r7v_create_descriptor_md(&first, DFTI_SINGLE, DFTI_REAL, 4, lengths), DFTI_UNIMPLEMENTED);
    ASSERT_EQ(zqr_dft_r7v_create_descriptor_md(&first, DFTI_SINGLE, DFTI_REAL, 3, lengths), 0);
    const DftNode *second = first->next_dimension, *third = second->next_dimension;
    EXPECT_EQ(third->in_stride, 30);
    EXPECT_EQ(third->previous_dimension, second);
    EXPECT_EQ(third->next_dimension, nullptr);
    EXPECT_EQ(second->total_length, 30u);
    EXPECT_EQ(second->kept_product, 20u);
    EXPECT_EQ(first->total_length, 120u);
    EXPECT_EQ(first->kept_product, 80u);
    // One plain free of the first node has to release the whole chain, as the final check on held
    // shows. second and third are dangling from here on.
    zqr_serv_free(first);
    // Rank 0 is valid at this level, unlike in DftiCreateDescriptor, and gives the empty product
    // 1.
    ASSERT_EQ(zqr_dft_r7v_create_descriptor_md(&first, DFTI_SINGLE, DFTI_REAL, 0, lengths), 0);
    EXPECT_EQ(first->total_length, 1u);
    zqr_serv_free(first);
    EXPECT_EQ(memory::held, 0);
}

// ---- Tensors of dimensions

std::string text_of(const zqr::dft::Iotensor& t)
{
    char text[100];
    // The stream writes into text, which holds the complete string with its null byte only after
    // fclose. The printed tensor must stay below 100 characters.
    FILE* stream = fmemopen(text, sizeof text, "w");
    zqr_dft_r7v_Iotensor_print(&t, stream);
    fclose(stream);
    return text;
}

TEST(Iotensor, Operations)
{
    // The tensor is returned with the triples that create allocated, so each one made here needs
    // the destroy at the end.
    const auto tensor = [](std::vector<zqr::dft::Dimension> triples) {
        zqr::dft::Iotensor t;
        zqr_dft_r7v_Iotensor_create(&t, triples.size());
        std::copy(triples.begin(), triples.end(), t.triples);
        return t;
    };
    zqr::dft::Iotensor ones = tensor({{1, 7, 7}, {1, 8, 8}}), mixed = tensor({{1, 2, 2}, {5, 2, 3}, {4, 1, 1}}),
                  pair = tensor({{4, 1, 1}, {3, 4, 4}});
    // Dimensions of length 1 are dropped, but one stays if there is nothing else, here the first.
    // The return value is the number left.
    EXPECT_EQ(zqr_dft_r7v_Iotensor_remove1(&ones), 1);
    EXPECT_EQ(text_of(ones), "1:7:7");
    EXPECT_EQ(zqr_dft_r7v_Iotensor_remove1(&mixed), 2);
    zqr_dft_r7v_Iotensor_sort(&mixed);
    EXPECT_EQ(text_of(mixed), "4:1:1x5:2:3");
    EXPECT_EQ(zqr_dft_r7v_Iotensor_is_inplace(&mixed), 0);
    // The first argument is the target: its old content gives way to the triples of mixed followed
    // by those of pair.
    EXPECT_EQ(zqr_dft_r7v_Iotensor_join(&ones, &mixed, &pair), 0);
    EXPECT_EQ(text_of(ones), "4:1:1x5:2:3x4:1:1x3:4:4");
    // 4:1:1 ends where the next dimension begins, since 4 * 1 equals its stride 4 on both sides.
    // The two merge into one of 4 * 3 = 12.
    zqr_dft_r7v_Iotensor_compress(&pair);
    EXPECT_EQ(text_of(pair), "12:1:1");
    // Seen on the source triple 5:2:3, flag 0 copies both strides, 1 uses the input stride twice,
    // 2 the output stride twice, and 3 exchanges them.
    const char* copies[] = {"4:1:1x5:2:3", "4:1:1x5:2:2", "4:1:1x5:3:3", "4:1:1x5:3:2"};
    for (int flag = 0; flag < 4; flag++) {
        EXPECT_EQ(zqr_dft_r7v_Iotensor_copy(&pair, &mixed, flag), 0);
        EXPECT_EQ(text_of(pair), copies[flag]);
    }
    for (auto* t : {&ones, &mixed, &pair}) zqr_dft_r7v_Iotensor_destroy(t);
}

TEST_F(Descriptor, CopyKeepsSettings)
{
    const int n = 4;
    DFTI_DESCRIPTOR_HANDLE line, copy;
    testing::internal::CaptureStdout();
    ASSERT_EQ(DftiCreateDescriptor(&line, DFTI_DOUBLE, DFTI_COMPLEX, 1, n), 0);
    EXPECT_EQ(DftiSetValue(line, DFTI_BACKWARD_SCALE, 0.5), 0);
    EXPECT_EQ(DftiSetValue(line, DFTI_COMPLEX_STORAGE, DFTI_REAL_REAL), 0);
    ASSERT_EQ(DftiCommitDescriptor(line), 0);
    ASSERT_EQ(DftiCopyDescriptor(line, &copy), 0);
    // A 1 at the origin becomes the backward scale at each point, so 0.5 shows that the copy kept
    // the scale. That the call works on two arrays shows that it kept the split storage.
    double re[n] = {1}, im[n] = {};
    EXPECT_EQ(DftiComputeBackward(copy, re, im), 0);
    for (double t : re) EXPECT_EQ(t, 0.5);
    DftiFreeDescriptor(&line);
    DftiFreeDescriptor(&copy);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");  // verbose mode is off
}

TEST_F(Descriptor, RealDataHaveOneOrdering)
{
    DFTI_DESCRIPTOR_HANDLE real;
    ASSERT_EQ(DftiCreateDescriptor(&real, DFTI_DOUBLE, DFTI_REAL, 1, 4), 0);
    // The same value is accepted for the complex descriptor in Settings. The domain makes the
    // difference.
    EXPECT_EQ(DftiSetValue(real, DFTI_ORDERING, DFTI_BACKWARD_SCRAMBLED), DFTI_UNIMPLEMENTED);
    DftiFreeDescriptor(&real);
}

} // namespace
