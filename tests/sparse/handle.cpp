/*
 * Takes matrix handles through conversion, hints, optimization, changed values, copying and
 * destruction, and walks over their entries. A sample pairs a handle with the dense matrix it
 * stands for; the tests expand a handle's arrays with dense and compare them with that matrix,
 * transposed where the operation asks for it. memory::left limits how many requests for memory are
 * granted, and memory::held has to return to 0 once samples and results are gone, so ownership is
 * checked along with the values. The remaining tests pin the status codes for misuse, the pointers
 * handed out and the events that a walk reports.
 */
#include "../memory.h"
#include "handles.h"
#include <cmath>
#include <tuple>

using namespace zqr;

namespace zqr {
// The callback of both iterate functions gets the caller's pointer, an event code, an index, a
// row, a column and a value; note below decodes them.
#define OVERLOADS(l, T)                                                                                                \
    int export_csr_data(sparse_handle*, int, int*, int*, int**, int**, T**,                                            \
                        int*) asm("zqr_sparse_" #l "_export_csr_data_i4_r7v");                                         \
    int convert_esb(sparse_handle*, int**, int**, T**) asm("zqr_sparse_" #l "_convert_esb_to_csr_i4_r7v");             \
    int iterate(const sparse_handle*, void*,                                                                           \
                int (*)(void*, int, int, int, int, T)) asm("zqr_sparse_" #l "_iterate_over_values_i4_r7v");            \
    int iterate_esb(const sparse_handle*, void*,                                                                       \
                    int (*)(void*, int, int, int, int, T)) asm("zqr_sparse_" #l "_iterate_over_esb_values_i4_r7v");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr
extern "C" int zqr_sparse_extend_csr_rows_i4_r7v(int rows, int new_rows, int fill, int* start, int** out, int copies);

namespace {

template <class T> class Handles : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Handles, Types);

// Each result belongs to a Handle inside the loops, so it is destroyed before the sample whose
// arrays it may borrow.
TYPED_TEST(Handles, AreConverted)
{
    using T = TypeParam;
    each_sample<T>([](Sample<T>& a) {
        for (int operation : operations) {
            const auto expected = applied(operation, a.a);
            sparse_handle* h = nullptr;
            ASSERT_EQ(zqr_sparse_convert_csr_i4_r7v(a, operation, &h), SPARSE_SUCCESS);
            const Handle csr(h);
            // A CSR matrix taken as it is needs no new arrays, so the result borrows those of a.
            // Another format or operation needs new ones, which the result owns.
            ASSERT_EQ(h->owns_arrays, a->format != SPARSE_CSR || operation != SPARSE_PLAIN);
            ASSERT_TRUE(h->format == SPARSE_CSR && dense<T>(*h) == expected);

            int rows, columns, *start, *indices, borrowed;
            T* values;
            // The raw export must agree with the handle, except that it reports borrowing where
            // the handle reports owning.
            ASSERT_EQ(export_csr_data(a, operation, &rows, &columns, &start, &indices, &values, &borrowed),
                      SPARSE_SUCCESS);
            ASSERT_TRUE(rows == h->rows && columns == h->cols && borrowed == !h->owns_arrays);
            for (int i = 0; i <= rows; i++) ASSERT_EQ(start[i], h->format_data->start[i]);
            // New arrays are the caller's to free; borrowed ones still belong to a and would be
            // freed twice.
            if (!borrowed) zqr_serv_free(start), zqr_serv_free(indices), zqr_serv_free(values);

            for (int size : {1, 2, 4}) {
                // The layout goes with the index base: by columns when counting from 1, by rows
                // when counting from 0. AnswersMisuse has create_bsr refuse the other two
                // pairings.
                const int layout = a->index_base ? SPARSE_COLUMN_MAJOR : SPARSE_ROW_MAJOR;
                const int status = zqr_sparse_convert_bsr_i4_r7v(a, size, layout, operation, &h);
                // Blocks must tile the matrix: 3 rows with size 2 are refused, not padded. Both
                // dimensions are tested, so it does not matter that an operation may swap them.
                // The continue comes before a Handle is made, since a refused call gives nothing
                // to own.
                if (a.a.rows % size || a.a.columns % size) {
                    ASSERT_EQ(status, SPARSE_INVALID_VALUE);
                    continue;
                }
                ASSERT_EQ(status, SPARSE_SUCCESS);
                const Handle bsr(h);
                ASSERT_TRUE(h->format == SPARSE_BSR && h->format_data->block_size == size && h->owns_arrays);
                ASSERT_TRUE(dense<T>(*h) == expected);
            }
        }
    });
    EXPECT_EQ(memory::held, 0);
}

TYPED_TEST(Handles, AreConvertedHoweverTheyLie)
{
    using T = TypeParam;
    srand(9);
    for (int format : {SPARSE_COO, SPARSE_CSR, SPARSE_CSC, SPARSE_BSR})
        for (int bits = 0; bits < 32; bits++) {
            // Each bit switches one trait of the storage, so 32 rounds cover all combinations: 13
            // = 8 + 4 + 1 counts from 1, is shuffled and repeats entries.
            const bool base = bits & 1, scattered = bits & 2;
            const Storage storage = {.shuffled = bool(bits & 4), .repeated = bool(bits & 8), .part = bool(bits & 16)};
            // Leaves COO the bits 0, 1, 4, 5, 8, 9, 12 and 13.
            if (format == SPARSE_COO && (scattered || storage.part)) continue;
            // For BSR, 4 by 6 counts blocks and makes 8 by 12 elements. All these dimensions are
            // even, so size 2 fits in every round and no conversion may fail.
            Sample<T> a(format, base, 4, 6, format == SPARSE_BSR ? 2 : 1, 60, scattered, storage);
            for (int operation : operations)
                for (int size : {0, 1, 2}) {
                    sparse_handle* h = nullptr;
                    const int layout = base ? SPARSE_COLUMN_MAJOR : SPARSE_ROW_MAJOR;
                    // Size 0 stands for the conversion to CSR, the others for BSR with blocks of
                    // that size.
                    ASSERT_EQ(size ? zqr_sparse_convert_bsr_i4_r7v(a, size, layout, operation, &h)
                                   : zqr_sparse_convert_csr_i4_r7v(a, operation, &h),
                              SPARSE_SUCCESS);
                    const Handle converted(h);
                    ASSERT_TRUE(dense<T>(*h) == applied(operation, a.a)) << format << ' ' << bits << ' ' << size;
                }
        }
    EXPECT_EQ(memory::held, 0);
}

// Hinted, optimized, changed and copied, with each of the first requests for memory refused in turn.
TYPED_TEST(Handles, SurviveTheirWholeRoad)
{
    using T = TypeParam;
    each_sample<T>([](Sample<T>& a) {
        const bool hintable = a->format == SPARSE_CSR || a->format == SPARSE_BSR;
        const int operation = operations[rand() % 3], hints = rand() % 3;
        zqr_sparse_set_memory_hint_i4_r7v(a, rand() % 2 ? SPARSE_OWN_ARRAYS : SPARSE_CALLERS_ARRAYS);
        for (int i = 0; i < hints; i++)
            ASSERT_EQ(zqr_sparse_set_mv_hint_i4_r7v(a, operation, SPARSE_GENERAL, 0, 0, 5),
                      hintable ? SPARSE_SUCCESS : SPARSE_NOT_SUPPORTED);
        // Grants 0 to 11 requests; the first one beyond that is refused and takes left below 0.
        memory::left = rand() % 12;
        const int status = zqr_sparse_optimize_i4_r7v(a);
        // Success is possible with few requests, but a failure is accepted only if a request was
        // really refused.
        ASSERT_TRUE(status == SPARSE_SUCCESS || memory::left < 0);
        memory::left = INT_MAX;
        // With memory back, a second call has to finish from whatever state the first one left in
        // the handle.
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // The transposed form is optional, so it is checked only where it exists. Its rows are the
        // columns of a, hence cols comes before rows.
        if (hintable && hints && operation != SPARSE_PLAIN && a->transposed_data)
            ASSERT_TRUE(dense<T>(*a, *a->transposed_data, a->cols, a->rows) == transposed(a.a));

        // One entry changes, in every form of the matrix.
        const int i = rand() % a.a.rows, j = rand() % a.a.columns, base = a->index_base;
        const T value = T(50);
        // create_coo refuses a matrix without entries, so a COO sample with a single entry may
        // hold an explicit zero at (0, 0). That place can be set although the dense matrix shows
        // nothing there.
        const bool stored = !(a.a(i, j) == 0) || (a->format == SPARSE_COO && a->nnz == 1 && i + j == 0);
        // The handle counts from its base and a.a from 0. A place without an entry cannot be set,
        // and the dense matrix then stays as it was.
        ASSERT_EQ(set_value(a, i + base, j + base, value), stored ? SPARSE_SUCCESS : SPARSE_INVALID_VALUE);
        if (stored) a.a(i, j) = value;
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // The transposed form has to carry the new value too, whether it was updated in place or
        // built again.
        if (a->transposed_data) ASSERT_TRUE(dense<T>(*a, *a->transposed_data, a->cols, a->rows) == transposed(a.a));

        // Grants one request more in each round until the copy succeeds, so each request of the
        // copy is once the one refused. Every failure must free what the copy had already got and
        // hand out no handle.
        for (int granted = 0;; granted++) {
            sparse_handle* copy = nullptr;
            const int held = memory::held;
            memory::left = granted;
            const int status = zqr_sparse_copy_i4_r7v(a, SPARSE_GENERAL, 0, 0, &copy);
            memory::left = INT_MAX;
            // Takes the copy before the checks, so it is freed even when an assertion leaves the
            // function early.
            const Handle owner(copy);
            if (!status) {
                // The copy owns its arrays even if the original borrows the caller's.
                ASSERT_TRUE(copy->owns_arrays && copy->format == a->format && dense<T>(*copy) == a.a);
                break;
            }
            ASSERT_TRUE(status == SPARSE_NO_MEMORY && !copy && memory::held == held);
        }
    });
    EXPECT_EQ(memory::held, 0);
}

TYPED_TEST(Handles, ConversionsWithoutMemoryLeaveNothing)
{
    using T = TypeParam;
    for (int format : {SPARSE_COO, SPARSE_CSR, SPARSE_CSC, SPARSE_BSR})
        for (bool to_bsr : {false, true}) {
            int status = SPARSE_NO_MEMORY;
            for (int granted = 0; status; granted++) {
                // Ends the test if no number of requests is ever enough; the loop would otherwise
                // not stop.
                ASSERT_LT(granted, 30);
                // Made while memory is still unlimited, so only the requests of the conversion
                // count against granted. Both dimensions are even to suit blocks of 2.
                Sample<T> a(format, 0, 6, 4, 1, 50, format != SPARSE_COO);
                sparse_handle* h = nullptr;
                memory::left = granted;
                status = to_bsr ? zqr_sparse_convert_bsr_i4_r7v(a, 2, SPARSE_ROW_MAJOR, SPARSE_TRANSPOSED, &h)
                                : zqr_sparse_convert_csr_i4_r7v(a, SPARSE_TRANSPOSED, &h);
                memory::left = INT_MAX;
                // A status of 0 is success. On failure h must still be null, which also keeps the
                // destroy below from running.
                ASSERT_TRUE(status ? status == SPARSE_NO_MEMORY && !h : dense<T>(*h) == transposed(a.a));
                if (h) zqr_sparse_destroy_i4_r7v(h);
            }
            // Stands outside the rounds because a sample lives until the end of its round.
            ASSERT_EQ(memory::held, 0);
        }
}

TEST(Handle, HandsOutItsArrays)
{
    // The scattered sample keeps its row ends in an array of their own; in the other one they are
    // the starts moved on by one.
    Sample<double> rows(SPARSE_CSR, 1, 3, 4, 1, 60, false), blocks(SPARSE_BSR, 1, 3, 5, 2, 60, true);
    int base, layout, m, n, size, *starts, *ends, *indices;
    double* values;
    // Captures by reference, so each call sees what the latest export stored.
    const auto arrays = [&] { return std::tuple(base, m, n, starts, ends, indices, values); };
    ASSERT_EQ(zqr_sparse_d_export_csr_i4_r7v(rows, &base, &m, &n, &starts, &ends, &indices, &values), SPARSE_SUCCESS);
    // Compares addresses, not contents: the export must hand out the caller's own arrays, not
    // copies.
    EXPECT_EQ(arrays(), std::tuple(1, 3, 4, rows.starts.data(), rows.starts.data() + 1, rows.indices.data(),
                                   rows.values.data()));
    ASSERT_EQ(zqr_sparse_d_export_bsr_i4_r7v(blocks, &base, &layout, &m, &n, &size, &starts, &ends, &indices, &values),
              SPARSE_SUCCESS);
    // The dimensions are in blocks, 3 by 5, not the 6 by 10 elements.
    EXPECT_EQ(arrays(), std::tuple(1, 3, 5, blocks.starts.data(), blocks.ends.data(), blocks.indices.data(),
                                   blocks.values.data()));
    EXPECT_TRUE(layout == SPARSE_COLUMN_MAJOR && size == 2);
}

TEST(Rows, GetEmptyOnesMore)
{
    // One row with two entries, offsets counting from 1. The fill of 3 repeats the last offset, so
    // every added row begins and ends there and is empty.
    int start[] = {1, 3}, *out;
    // With no rows to add and no copy asked for, out is start itself and must not be freed.
    ASSERT_EQ(zqr_sparse_extend_csr_rows_i4_r7v(1, 1, 3, start, &out, 0), SPARSE_SUCCESS);
    EXPECT_EQ(out, start);
    // Asked for a copy, the function allocates even when the number of rows stays at 1, so both
    // results are freed.
    for (int rows : {1, 3}) {
        ASSERT_EQ(zqr_sparse_extend_csr_rows_i4_r7v(1, rows, 3, start, &out, 1), SPARSE_SUCCESS);
        EXPECT_EQ(std::vector(out, out + rows + 1), rows == 1 ? (std::vector{1, 3}) : (std::vector{1, 3, 3, 3}));
        zqr_serv_free(out);
    }
}

TEST(Handle, AnswersMisuse)
{
    Sample<double> coo(SPARSE_COO, 1, 3, 3, 1, 60, false), csr(SPARSE_CSR, 1, 3, 4, 1, 60, false);
    Sample<double> csc(SPARSE_CSC, 0, 3, 3, 1, 60, false), bsr(SPARSE_BSR, 0, 3, 3, 2, 60, false);
    Sample<double> square(SPARSE_CSR, 0, 3, 3, 1, 60, false);
    // All zeros, so p and p + 1 as starts and ends describe an empty row, and a call can be wrong
    // in just the argument it is about.
    int p[4] = {}, x;
    int* array;
    double v[4] = {};
    void* values;
    sparse_handle* h = nullptr;
    const auto hint = [](sparse_handle* a, int operation, int kind, int fill, int diag, int calls) {
        return zqr_sparse_set_mv_hint_i4_r7v(a, operation, kind, fill, diag, calls);
    };
    // Braced lists evaluate their calls in the order written. Some calls are wrong in two ways and
    // fix which check wins: a null result pointer goes before the unknown operation 13, and the
    // unknown operation 9 before COO taking no hints. Only what the kind uses is checked: a
    // general matrix passes with fill 99 and diag 7, a diagonal one with fill 99, but a symmetric
    // one fails with fill 43.
    const struct { sparse_status expected; std::vector<int> answers; } cases[] = {
        {SPARSE_SUCCESS, {
            hint(csr, SPARSE_PLAIN, SPARSE_GENERAL, 99, 7, 1),
            hint(csr, SPARSE_PLAIN, SPARSE_DIAGONAL, 99, SPARSE_NON_UNIT, 1),
            zqr_sparse_set_sv_hint_i4_r7v(square, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_sm_hint_i4_r7v(bsr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, SPARSE_ROW_MAJOR, 1, 1),
        }},
        {SPARSE_NULL_POINTER, {
            create_csr(nullptr, 0, 1, 1, p, p + 1, p, v),
            create_csr(&h, 0, 1, 1, p, p + 1, nullptr, v),
            create_csc(&h, 0, 1, 1, p, p + 1, p, (double*)nullptr),
            create_coo(&h, 0, 1, 1, 1, p, nullptr, v),
            zqr_sparse_d_export_csr_i4_r7v(csr, &x, &x, nullptr, &array, &array, &array, (double**)&values),
            zqr_sparse_destroy_i4_r7v(nullptr),
            zqr_sparse_copy_i4_r7v(csr, SPARSE_GENERAL, 0, 0, nullptr),
            hint(nullptr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_mm_hint_i4_r7v(nullptr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, SPARSE_ROW_MAJOR, 0, 1),
            zqr_sparse_optimize_i4_r7v(nullptr),
            zqr_sparse_convert_csr_i4_r7v(csr, 13, nullptr),
        }},
        {SPARSE_INVALID_VALUE, {
            create_csr(&h, 2, 1, 1, p, p + 1, p, v),
            create_csr(&h, 0, 0, 1, p, p + 1, p, v),
            create_coo(&h, 0, 1, 1, 0, p, p, v),
            create_bsr(&h, 0, SPARSE_ROW_MAJOR, 1, 1, 0, p, p + 1, p, v),
            zqr_sparse_d_export_csr_i4_r7v(csc, &x, &x, &x, &array, &array, &array, (double**)&values),
            zqr_sparse_d_export_bsr_i4_r7v(csr, &x, &x, &x, &x, &x, &array, &array, &array, (double**)&values),
            zqr_sparse_copy_i4_r7v(csr, SPARSE_SYMMETRIC, 39, SPARSE_NON_UNIT, &h),
            set_value(csr, 0, 1, 1.),
            set_value(csr, 1, 9, 1.),
            set_value(bsr, 6, 0, 1.),
            hint(coo, 9, SPARSE_GENERAL, 0, 0, 1),
            hint(csr, SPARSE_PLAIN, SPARSE_SYMMETRIC, 43, SPARSE_NON_UNIT, 1),
            hint(csr, SPARSE_PLAIN, SPARSE_TRIANGULAR, SPARSE_LOWER, 52, 1),
            hint(csr, SPARSE_PLAIN, 27, SPARSE_LOWER, SPARSE_NON_UNIT, 1),
            hint(csr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 0),
            zqr_sparse_set_sv_hint_i4_r7v(csr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_mm_hint_i4_r7v(csr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 100, 1, 1),
            zqr_sparse_set_mm_hint_i4_r7v(csr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, SPARSE_ROW_MAJOR, 0, 1),
            zqr_sparse_set_memory_hint_i4_r7v(csr, 82),
            zqr_sparse_convert_csr_i4_r7v(csr, 13, &h),
            zqr_sparse_convert_bsr_i4_r7v(csr, 0, SPARSE_ROW_MAJOR, SPARSE_PLAIN, &h),
            zqr_sparse_convert_bsr_i4_r7v(csr, 1, 103, SPARSE_PLAIN, &h),
        }},
        {SPARSE_NOT_SUPPORTED, {
            create_bsr(&h, 0, SPARSE_COLUMN_MAJOR, 1, 1, 1, p, p + 1, p, v),
            create_bsr(&h, 1, SPARSE_ROW_MAJOR, 1, 1, 1, p, p + 1, p, v),
            hint(coo, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            hint(csc, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_dotmv_hint_i4_r7v(bsr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_symgs_hint_i4_r7v(bsr, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1),
            zqr_sparse_set_sm_hint_i4_r7v(square, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, SPARSE_ROW_MAJOR, 1, 1),
            zqr_sparse_convert_bsr_i4_r7v(csr, 1, SPARSE_ROW_MAJOR, SPARSE_TRANSPOSED, &h),
        }},
    };
    // The answer is taken by reference because its address gives the position in the list.
    for (const auto& c : cases)
        for (const int& answer : c.answers) EXPECT_EQ(answer, c.expected) << "case " << &answer - c.answers.data();
    // None of the refused calls may have stored a handle.
    EXPECT_EQ(h, nullptr);
    csr->data_type = 7;
    EXPECT_EQ(zqr_sparse_copy_i4_r7v(csr, SPARSE_GENERAL, 0, 0, &h), SPARSE_INTERNAL_ERROR);
    // Destroying must leave the handle whole when it fails, since the sample still uses it; the
    // type is put back below so that the sample can free it.
    EXPECT_EQ(zqr_sparse_destroy_i4_r7v(csr), SPARSE_INTERNAL_ERROR);
    csr->data_type = SPARSE_DOUBLE;

    // A layout that is none counts as by columns.
    ASSERT_EQ(create_bsr(&h, 0, 7, 1, 1, 1, p, p + 1, p, v), SPARSE_SUCCESS);
    EXPECT_EQ(h->format_data->block_layout, 1);
    zqr_sparse_destroy_i4_r7v(h);
    // Blocks whose elements have more rows than integers can count
    std::vector<int> starts(65537);
    ASSERT_EQ(create_bsr(&h, 0, SPARSE_ROW_MAJOR, 65536, 1, 65536, starts.data(), starts.data() + 1, p, v),
              SPARSE_SUCCESS);
    sparse_handle* t = nullptr;
    EXPECT_EQ(zqr_sparse_convert_csr_i4_r7v(h, SPARSE_PLAIN, &t), SPARSE_NO_MEMORY);
    zqr_sparse_destroy_i4_r7v(h);
}

TEST(Handle, MayBeAPattern)
{
    // Row 0 holds column 2, row 1 holds columns 0 and 1. Transposed, the three rows hold 1, 1 and
    // 0, so start[3] is 3 and indices[2] is 0.
    int start[] = {0, 1, 3}, indices[] = {2, 0, 1};
    sparse_handle *h, *t;
    // Null values are accepted for CSR and make a pattern, while create_csc refuses them above.
    ASSERT_EQ(create_csr(&h, 0, 2, 3, start, start + 1, indices, (float*)nullptr), SPARSE_SUCCESS);
    ASSERT_EQ(zqr_sparse_convert_csr_i4_r7v(h, SPARSE_TRANSPOSED, &t), SPARSE_SUCCESS);
    EXPECT_TRUE(!t->format_data->values && t->format_data->start[3] == 3 && t->format_data->indices[2] == 0);
    zqr_sparse_destroy_i4_r7v(t);
    EXPECT_EQ(zqr_sparse_optimize_i4_r7v(h), SPARSE_SUCCESS);
    EXPECT_TRUE(h->sorted_data && !h->sorted_data->values);
    // The place (0, 2) is in the pattern, so the error comes from having no value to set.
    EXPECT_EQ(set_value(h, 0, 2, 1.f), SPARSE_INTERNAL_ERROR);
    // Nothing that needs values reads them.
    EXPECT_EQ(zqr_sparse_convert_bsr_i4_r7v(h, 1, SPARSE_ROW_MAJOR, SPARSE_PLAIN, &t), SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(zqr_sparse_spmm_i4_r7v(SPARSE_TRANSPOSED, h, h, &t), SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(zqr_sparse_syrk_i4_r7v(SPARSE_PLAIN, h, &t), SPARSE_NOT_SUPPORTED);
    zqr_sparse_destroy_i4_r7v(h);
}

TEST(Handle, SeesWhatCallersChangeBeforeOptimizing)
{
    // All places are filled, four to a row, so values[4] is the entry (1, 0).
    Sample<double> a(SPARSE_CSR, 0, 3, 4, 1, 100, false);
    zqr_sparse_set_memory_hint_i4_r7v(a, SPARSE_CALLERS_ARRAYS);
    zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_TRANSPOSED, SPARSE_GENERAL, 0, 0, 9);
    for (double value : {7, 8}) {
        // Writes straight into the caller's array, past set_value, so the handle is not told. The
        // second optimize must still build the transposed form from 8, not keep the one with 7.
        a.values[4] = a.a(1, 0) = value;
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        EXPECT_TRUE(dense<double>(*a, *a->transposed_data, 4, 3) == transposed(a.a));
    }
}

// Everything that analyses may attach is freed, but no word that is not an array.
TEST(Handle, FreesWhatAnalysesLeft)
{
    Sample<double> a(SPARSE_CSR, 0, 3, 3, 1, 60, false);
    ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
    const auto block = [] { return zqr_serv_malloc(8, 128); };
    // Builds a record as plain pointer-sized words, with real blocks in the fields listed, which
    // are numbered from 1.
    const auto fill = [=](auto*& part, int fields, std::initializer_list<int> arrays) {
        auto** record = (void**)zqr_serv_malloc(fields * sizeof(void*), 128);
        // The word 1 is neither null nor a block, so destroying the handle must not pass such a
        // field to the free function.
        std::fill(record, record + fields, (void*)1);
        for (int field : arrays) record[field - 1] = block();
        part = (std::remove_reference_t<decltype(part)>)record;
    };
    sparse_optimized_data<void>& data = *a->prepared;
    // Fields 1, 4, 5, 6 and 8 keep the word 1. These numbers follow the layout of the records and
    // have to change with it.
    fill(data.part_1, 10, {2, 3, 7, 9, 10});
    fill(data.factors, 2, {1, 2});
    fill(data.steps, 49, {7, 8, 16, 17, 19, 22, 23, 24, 25, 26, 27, 28, 31, 32, 33, 34, 35, 36, 37, 38, 39, 48, 49});
    data.order = (int*)block();
    a->buffer = block();
    a.handle.reset();
    // A listed field that is not freed would leave its block in the count.
    EXPECT_EQ(memory::held, 0);
}

// One log per value type, shared by the tests below, so it is cleared before another walk.
template <class T> std::string events;
// Writes event:index,row,column and, for an entry, =value cut to an integer. So 2:1,1,2=5 is the
// entry with index 1 at row 1, column 2, of value 5. Returning 0 lets the walk go on.
template <class T> int note(void*, int event, int index, int row, int column, T value)
{
    events<T> += std::to_string(event) + ':' + std::to_string(index) + ',' + std::to_string(row) + ',' +
                 std::to_string(column);
    if (event == 2) events<T> += '=' + std::to_string(int(value));
    events<T> += ' ';
    return 0;
}

TEST(Walk, ReportsEveryPlace)
{
    int start[] = {0, 1, 2, 2}, indices[] = {0, 2}, rows[] = {0, 1};
    double values[] = {1, 5};
    sparse_handle* h;
    // Events 0 and 5 enclose the walk, 1 and 4 a row; 2 is a stored entry and 3 a place without
    // one. The index counts the entries passed so far: 3:1,0,1 is the empty place at row 0, column
    // 1, after one entry.
    const std::string begin =
        "0:0,0,0 1:0,0,0 2:0,0,0=1 3:1,0,1 3:1,0,2 4:1,0,3 1:1,1,0 3:1,1,0 3:1,1,1 2:1,1,2=5 4:2,1,3 "
        "1:2,2,0 3:2,2,0 3:2,2,1 3:2,2,2 4:2,2,3 5:2,3,3 ";
    ASSERT_EQ(create_csr(&h, 0, 3, 3, start, start + 1, indices, values), 0);
    EXPECT_EQ(iterate(h, nullptr, note<double>), SPARSE_SUCCESS);
    EXPECT_EQ(events<double>, begin);
    h->format = 7;
    EXPECT_EQ(iterate(h, nullptr, note<double>), SPARSE_NOT_SUPPORTED);
    // Put back because the handle still has to be destroyed by its real format.
    h->format = SPARSE_CSR;
    zqr_sparse_destroy_i4_r7v(h);

    events<double>.clear();
    ASSERT_EQ(create_coo(&h, 0, 3, 3, 2, rows, indices, values), 0);
    iterate(h, nullptr, note<double>);
    EXPECT_EQ(events<double>, begin);
    zqr_sparse_destroy_i4_r7v(h);

    events<double>.clear();  // by columns: (0, 0) = 1 and (2, 1) = 5
    ASSERT_EQ(create_csc(&h, 0, 3, 2, start, start + 1, indices, values), 0);
    iterate(h, nullptr, note<double>);
    // The walk goes by rows although the entries lie by columns. An entry's index is its offset in
    // storage, while the other events keep 0.
    EXPECT_EQ(events<double>, "0:0,0,0 1:0,0,0 2:0,0,0=1 3:0,0,1 4:0,0,2 1:0,1,0 3:0,1,0 3:0,1,1 4:0,1,2 "
                              "1:0,2,0 3:0,2,0 2:1,2,1=5 4:0,2,2 5:0,3,2 ");
    zqr_sparse_destroy_i4_r7v(h);

    events<double>.clear();
    // One block row is walked as two rows of elements: 1 and 2 in the first, 3 and 4 in the
    // second, with the index counting single values.
    double blocks[] = {1, 2, 3, 4};
    int block_start[] = {0, 1}, block_column[] = {1};
    ASSERT_EQ(create_bsr(&h, 0, SPARSE_ROW_MAJOR, 1, 1, 2, block_start, block_start + 1, block_column, blocks), 0);
    iterate(h, nullptr, note<double>);
    EXPECT_EQ(events<double>, "0:0,0,0 1:0,0,0 3:0,0,0 3:0,0,1 2:0,0,2=1 2:1,0,3=2 4:2,0,2 "
                              "1:2,1,0 3:2,1,0 3:2,1,1 2:2,1,2=3 2:3,1,3=4 4:4,1,2 5:4,1,2 ");
    zqr_sparse_destroy_i4_r7v(h);
}

// Rows {1 3} with a filler entry and {0 1 3}, one of three more rows that the last slice lacks
TEST(Slices, AreRead)
{
    // Slices of two rows, stored column by column. Row 0 takes places 0, 2 and 4 of the first
    // slice, columns 1, 3, 3, where the last is filler: a repeated column with value 0. Row 1
    // takes places 1, 3 and 5, columns 0, 1, 3.
    int slice_ptr[] = {0, 6, 12}, columns[] = {1, 0, 3, 1, 3, 3, 2, 0, 2, 0, 2, 0};
    double values[] = {1, 2, 3, 4, 0, 5, 6, 0, 0, 0, 0, 0};
    sparse_esb_data data = {2, 2, slice_ptr, columns, values};
    sparse_handle h = {};
    // Here nnz counts the filler too: 12 places for 6 true entries.
    h.rows = 3, h.cols = 4, h.nnz = 12, h.esb_format_data = &data;
    int *start, *indices;
    double* exported;
    ASSERT_EQ(convert_esb(&h, &start, &indices, &exported), SPARSE_SUCCESS);
    // The filler is dropped, so the rows keep 2, 3 and 1 entries and the fourth row of the slices
    // does not appear.
    EXPECT_EQ(std::vector(start, start + 4), (std::vector{0, 2, 5, 6}));
    EXPECT_EQ(std::vector(indices, indices + 6), (std::vector{1, 3, 0, 1, 3, 2}));
    EXPECT_EQ(std::vector(exported, exported + 6), (std::vector<double>{1, 3, 2, 4, 5, 6}));
    zqr_serv_free(start), zqr_serv_free(indices), zqr_serv_free(exported);
    events<double>.clear();
    iterate_esb(&h, nullptr, note<double>);
    // The index counts true entries only, passing over filler, and the closing event gives 0 for
    // row and column, unlike in the walks above.
    EXPECT_EQ(events<double>, "0:0,0,0 1:0,0,0 3:0,0,0 2:0,0,1=1 3:1,0,2 2:1,0,3=3 4:2,0,4 "
                              "1:2,1,0 2:2,1,0=2 2:3,1,1=4 3:4,1,2 2:4,1,3=5 4:5,1,4 "
                              "1:5,2,0 3:5,2,0 3:5,2,1 2:5,2,2=6 3:6,2,3 4:6,2,4 5:6,0,0 ");
}

} // namespace
