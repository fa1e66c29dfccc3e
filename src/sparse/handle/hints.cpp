// What the user says about later calls, and the preparations that follow from it.
#include "sparse/handle/handle.h"
#include "sparse/services.h"
#include <utility>

namespace zqr::sparse {
namespace {

// What an operation can be prepared for: CSR, BSR. Its successful analyses hang on `list`.
struct Hintable {
    // A pointer to member, because these tables are constants for all handles; add_hint applies it
    // to one handle to get the address of that handle's list.
    sparse_hint* sparse_handle::*list;
    // Null where the operation has no analysis for the format; add_hint then answers
    // SPARSE_NOT_SUPPORTED and stores nothing.
    sparse_analysis *csr, *bsr;
    bool square;
};
constexpr Hintable mv = {&sparse_handle::mv_list, zqr_sparse_optimize_csr_mv_i4, zqr_sparse_optimize_bsr_mv_i4, false};
constexpr Hintable dotmv = {&sparse_handle::dotmv_list, zqr_sparse_optimize_csr_dotmv_i4, nullptr, false};
constexpr Hintable mm = {&sparse_handle::mm_list, zqr_sparse_optimize_csr_mm_i4, zqr_sparse_optimize_bsr_mm_i4, false};
constexpr Hintable sv = {&sparse_handle::sv_list, zqr_sparse_optimize_csr_trsv_i4, zqr_sparse_optimize_bsr_trsv_i4,
                         true};
constexpr Hintable sm = {&sparse_handle::sm_list, nullptr, zqr_sparse_optimize_bsr_trsm_i4, true};
constexpr Hintable symgs = {&sparse_handle::symgs_list, zqr_sparse_optimize_csr_symgs_i4, nullptr, false};

// Only records the hint; its analysis runs in the next optimize. The checks and the allocation
// come before the handle is touched, so a failing call leaves it as it was.
int add_hint(const Hintable& what, sparse_handle* h, int operation, int kind, int fill, int diag, int layout, int size,
             int calls)
{
    if (!h) return SPARSE_NULL_POINTER;
    if (!is_operation(operation) || !is_descriptor(kind, fill, diag) || calls < 1 ||
        (what.square && h->rows != h->cols))
        return SPARSE_INVALID_VALUE;
    sparse_analysis* const analyse = h->format == SPARSE_CSR ? what.csr : h->format == SPARSE_BSR ? what.bsr : nullptr;
    if (!analyse) return SPARSE_NOT_SUPPORTED;
    auto* hint = new_record<sparse_hint>();
    if (!hint) return SPARSE_NO_MEMORY;
    hint->operation = operation;
    hint->kind = kind;
    hint->fill_mode = fill;
    hint->diag = diag;
    hint->expected_calls = calls;
    hint->dense_layout = layout;
    hint->dense_size = size;
    hint->analyse = analyse;
    // An address inside the handle itself, so the handle must stay where it is as long as it has
    // hints.
    hint->list_head = &(h->*what.list);
    // Goes to the front without a search for an equal one: after a hint for mv and then one for
    // sv, h->hints leads to sv and from there to mv.
    hint->next = std::exchange(h->hints, hint);
    return SPARSE_SUCCESS;
}

template <const Hintable& what> int hint(sparse_handle* h, int operation, int kind, int fill, int diag, int calls)
{
    return add_hint(what, h, operation, kind, fill, diag, 0, 0, calls);
}
template <const Hintable& what>
int dense_hint(sparse_handle* h, int operation, int kind, int fill, int diag, int layout, int size, int calls)
{
    // A null handle passes this check so that add_hint can report it as SPARSE_NULL_POINTER,
    // whatever the other arguments are.
    if (h && (!is_layout(layout) || size < 1)) return SPARSE_INVALID_VALUE;
    return add_hint(what, h, operation, kind, fill, diag, layout, size, calls);
}

int set_memory_hint(sparse_handle* h, int hint)
{
    if (!h) return SPARSE_NULL_POINTER;
    if (hint != SPARSE_CALLERS_ARRAYS && hint != SPARSE_OWN_ARRAYS) return SPARSE_INVALID_VALUE;
    h->memory_hint = hint;
    return SPARSE_SUCCESS;
}

int optimize(sparse_handle* h)
{
    if (!h) return SPARSE_NULL_POINTER;
    // One record is passed to each analysis below, and the destructor frees what its arrays hold
    // when optimize returns.
    struct Workspace {
        void* arrays[3] = {};
        sparse_optimize_workspace record = {arrays, 0};
        ~Workspace()
        {
            for (void* array : arrays) zqr_serv_free(array);
        }
    } workspace;
    // Callers may have changed the arrays since, their own or those that were exported to them.
    forget_preparations(h);
    // A single hint with an operation other than SPARSE_PLAIN is enough; the transposed rows are
    // made once, before the analyses run.
    bool transposes = false;
    for (const sparse_hint* hint = h->hints; hint; hint = hint->next) transposes |= hint->operation != SPARSE_PLAIN;
    // Without memory for these, the operations do without.
    if (transposes)
        h->transposed_data = with_type(h->data_type, [=](auto zero) {
            // The owner gives the rows up to the handle here, and forget_preparations frees them
            // later.
            return arrange<decltype(zero)>(*h, SPARSE_TRANSPOSED, true).release();
        });
    // Arrays that the handle owns and that already ascend need no copy. This precedes the
    // analyses, so that they run on the handle as the copy leaves it.
    if (h->memory_hint == SPARSE_OWN_ARRAYS && h->format != SPARSE_COO &&
        !(h->owns_arrays && ascends(*h->format_data, lines(*h), h->index_base)))
        zqr_sparse_copy_sparse_matrix_i4(h);
    h->state = 4;
    for (auto* data : {&h->prepared, &h->prepared_transpose}) *data = new_record<sparse_optimized_data<void>>();
    for (sparse_hint* hint = h->hints; hint; hint = hint->next) {
        // Since forget_preparations cleared link_on_success, a set one comes from this very
        // analysis. Pushing to the front turns the order round: hints C, B, A of one operation
        // become the list A, B, C, oldest first.
        if (hint->analyse(h, hint, &workspace.record) == SPARSE_SUCCESS && hint->link_on_success) {
            hint->next_analysed = *hint->list_head;
            *hint->list_head = hint;
        }
        // Set after a failed analysis too; such a hint is merely missing from its list, and
        // optimize still returns success.
        hint->done = 1;
    }
    return SPARSE_SUCCESS;
}

int set_verbose_mode(int) { return SPARSE_NOT_SUPPORTED; }
int get_error_info(const sparse_handle* h, const void* info)
{
    return h && info ? SPARSE_SUCCESS : SPARSE_NULL_POINTER;
}

} // namespace

// The next optimize makes all of it anew.
void forget_preparations(sparse_handle* h)
{
    // The pointers become null as their data are released, so that the handle keeps none to freed
    // memory.
    for (auto** data : {&h->transposed_data, &h->sorted_data}) release(std::exchange(*data, nullptr), true);
    release(std::exchange(h->esb, nullptr));
    for (auto** data : {&h->prepared, &h->prepared_transpose}) release(std::exchange(*data, nullptr));
    // The hints themselves stay for the next optimize. Only the lists of successful analyses are
    // emptied, since what those analyses prepared is gone.
    for (sparse_hint* hint = h->hints; hint; hint = hint->next) {
        *hint->list_head = hint->next_analysed = nullptr;
        hint->done = hint->link_on_success = 0;
    }
}

ZQR_EXPORT_AS(zqr_sparse_set_mv_hint_i4_r7v, hint<mv>)
ZQR_EXPORT_AS(zqr_sparse_set_dotmv_hint_i4_r7v, hint<dotmv>)
ZQR_EXPORT_AS(zqr_sparse_set_mm_hint_i4_r7v, dense_hint<mm>)
ZQR_EXPORT_AS(zqr_sparse_set_sv_hint_i4_r7v, hint<sv>)
ZQR_EXPORT_AS(zqr_sparse_set_sm_hint_i4_r7v, dense_hint<sm>)
ZQR_EXPORT_AS(zqr_sparse_set_symgs_hint_i4_r7v, hint<symgs>)
ZQR_EXPORT_AS(zqr_sparse_set_memory_hint_i4_r7v, set_memory_hint)
ZQR_EXPORT_AS(zqr_sparse_optimize_i4_r7v, optimize)
ZQR_EXPORT_AS(zqr_sparse_set_verbose_mode_i4_r7v, set_verbose_mode)
ZQR_EXPORT_AS(zqr_sparse_get_error_info_i4_r7v, get_error_info)

} // namespace zqr::sparse
