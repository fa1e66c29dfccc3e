// Long complex lines as matrices: n = n1 n2 points are n1 rows of n2. Transform the columns, turn element (i, c) by
// exp(-2 pi i / n * i c), transform the rows, and read the result down the columns. Memory is then crossed twice,
// however many factors n has.
#include "common/simd.h"
#include "dft/backends/children.h"
#include "dft/backends/chirp.h"
#include "dft/backends/drivers.h"
#include "dft/backends/lines.h"
#include "dft/backends/plan_kernels.h"
#include "zqr/trans.h"
#include <cmath>
#include <utility>

namespace zqr::dft {
namespace {

enum WorkspaceMode { shared_buffer = 0, no_buffer = 1 };

template <class T> struct FourStepPlan {
    static constexpr int mirrored = 64 / sizeof(Cx<T>);

    int n1, n2;          // n1 <= n2
    int ld1, ld2;        // of rows in buffers
    DftNode *child1, *child2;  // of n1 and n2 points; one node if they are equal
    Cx<T>* table;        // chirp(m) at m + mirrored
    int mode;
    int lock, busy;      // of the shared buffer
    Cx<T>* buffer;       // n1 rows

    // exp(-i pi m^2 / (2 n)), the same for -m. Two of them make each twiddle factor:
    // 4 i c = 2 ((c + i)^2 - (c - i)^2) / 2.
    const Cx<T>* chirp() const { return table + mirrored; }
};
static_assert(sizeof(FourStepPlan<double>) == 44);

template <class T> void transpose_in_place(Cx<T>* data, int rows, int columns)
{
    if constexpr (sizeof(T) == 8) zqr_trans_r7v_zqr_zimatcopy('R', 'T', rows, columns, 1, 0, data, columns, rows);
    else zqr_trans_r7v_zqr_cimatcopy('R', 'T', rows, columns, 1, 0, data, columns, rows);
}

// ---- Plan

// The shorter side of the most nearly square matrix that greedy distribution of the prime factors finds; 1 for a prime.
int short_side(int n, int log2)
{
    if (n == 1 << (log2 & 31)) return 1 << (log2 & 31) / 2;
    const int root = ceil(sqrt(n));
    int primes[32], count = 0, rest = n;
    for (int p = 2; p <= rest / p; p++) {
        for (; rest % p == 0; rest /= p) primes[count++] = p;
    }
    if (rest > 1) primes[count++] = rest;
    int64_t a = 1, b = 1;
    while (count--) {
        const int p = primes[count];
        (b >= a && a * p <= root ? a : b) *= p;
    }
    return std::min(a, b);
}

template <class T> void release(DftNode* head)
{
    auto* plan = (FourStepPlan<T>*)std::exchange(head->four_step_plan, nullptr);
    if (!plan) return;
    if (plan->child2 && plan->child2 != plan->child1) plan->child2->destroy(plan->child2);
    if (plan->child1) plan->child1->destroy(plan->child1);
    zqr_serv_free(plan->table);
    zqr_serv_free(plan->buffer);
    zqr_serv_free(plan);
}

int make_child(DftNode** child, const DftNode* head, int n)
{
    const int status = create_child(child, head, DFTI_COMPLEX, n);
    return status ? status : commit_alone(*child);
}

template <class T> int build(FourStepPlan<T>* plan, const DftNode* head)
{
    plan->ld1 = padded<T>(plan->n1);
    plan->ld2 = padded<T>(plan->n2);
    if (plan->mode == shared_buffer) {
        const uint64_t bytes = uint64_t(plan->n1) * plan->ld2 * sizeof(Cx<T>);
        constexpr int huge_page = 1 << 21;
        if (bytes > INT32_MAX || !(plan->buffer = (Cx<T>*)zqr_serv_malloc(bytes, huge_page))) return DFTI_MEMORY_ERROR;
    }
    constexpr int mirrored = FourStepPlan<T>::mirrored;
    const int count = std::max(plan->n1 + plan->n2, mirrored + 1);
    if (!(plan->table = chirp_table<T>(4ll * plan->n1 * plan->n2, mirrored, count))) return DFTI_MEMORY_ERROR;
    if (const int status = make_child(&plan->child1, head, plan->n1)) return status;
    if (plan->n1 != plan->n2) return make_child(&plan->child2, head, plan->n2);
    plan->child2 = plan->child1;
    return 0;
}

} // namespace

// A failure leaves the node as it was.
template <class T> int plan_matrix(DftNode* d, DftNode* head)
{
    constexpr int no_factors = 102;
    const int side = short_side(d->length, d->four_step_word);
    if (side == 1) return no_factors;
    auto* plan = (FourStepPlan<T>*)zqr_serv_calloc(1, sizeof(FourStepPlan<T>), 64);
    if (!plan) return DFTI_MEMORY_ERROR;
    plan->n1 = side;
    plan->n2 = d->length / side;
    plan->mode = head->workspace == DFTI_AVOID ? no_buffer : shared_buffer;
    head->four_step_plan = plan;
    head->four_step_release = release<T>;
    const int status = build(plan, head);
    if (status) release<T>(head);
    return status;
}

namespace {

// ---- Passes. Each may run on a part of the columns or rows.

// Writes column j, element i of `from`, turned, to to[i * row_step + j * column_step].
template <class T> void turn(int columns, int rows, const Cx<T>* from, int ld, Cx<T>* to, int row_step, int column_step,
                             const FourStepPlan<T>* plan, int first, bool forward)
{
    const Cx<T>* chirp = plan->chirp();
    for (int i = 0; i < rows; i++) {
        // Too much is computed per element for the processor to look far enough ahead: a fifth of the time.
        for (int ahead = 0; ahead < 128; ahead += 64) __builtin_prefetch((char*)(to + (i + 16) * row_step) + ahead, 1);
        sweep<Cx<T>>(columns, 0, [&](auto at) {
            const auto sum = at.load(chirp + first + i);
            const int difference = first + at.i - i;
            const auto other = difference >= 0 ? at.load(chirp + first - i) : at.load(chirp + i - first, -1);
            const auto x = at.load(from + i, ld);
            const auto y = forward ? conj(other) * x * sum : conj(sum) * x * other;
            column_step == 1 ? at.store(to + i * row_step, y) : at.store(to + i * row_step, column_step, y);
        });
    }
}

template <class T> constexpr int block = 128 / sizeof(Cx<T>);

template <class T>
int transform_columns(DftNode* node, int n1, int stride, Cx<T>* in, Cx<T>* out, DimensionKernel kernel, int count,
                      void* work, const FourStepPlan<T>* plan, int first, int direction)
{
    const bool transposed = plan->mode == shared_buffer;
    // Otherwise the columns are contiguous already and stay where they are.
    const bool gathered = transposed || node->placement != DFTI_INPLACE;
    const Scratch<Cx<T>> memory(gathered ? uint64_t(std::min(count, block<T>)) * plan->ld1 : 0);
    if (!memory) return DFTI_MEMORY_ERROR;
    Cx<T>* rows = memory;

    for (int c = 0; c < count; c += block<T>) {
        const int m = std::min(block<T>, count - c), ld = gathered ? plan->ld1 : n1;
        if (gathered) gather_lines(n1, m, rows, ld, in + c, stride, 1);
        else rows = in + c * n1;
        for (int r = 0; r < m; r++) {
            if (const int status = kernel(rows + r * ld, rows + r * ld, plan->child1, work)) return status;
        }
        if (transposed) turn(m, n1, rows, ld, out + c, plan->ld2, 1, plan, first + c, direction == 1);
        else turn(m, n1, rows, ld, gathered ? out + c * n1 : rows, 1, n1, plan, first + c, direction == 1);
    }
    return 0;
}

// Row i is data[i + k * stride], and so is its result.
template <class T>
int transform_rows(Cx<T>* data, int stride, int n, int ld, DimensionKernel kernel, int count, DftNode* child,
                   void* work, T scale)
{
    const Scratch<Cx<T>> rows(uint64_t(std::min(count, block<T>)) * ld);
    if (!rows) return DFTI_MEMORY_ERROR;
    for (int i = 0; i < count; i += block<T>) {
        const int m = std::min(block<T>, count - i);
        gather_lines(n, m, +rows, ld, data + i, stride, 1);
        for (Cx<T>* row = rows; row < rows + m * ld; row += ld) {
            if (const int status = kernel(row, row, child, work)) return status;
            if (scale != 1) signal::scale((T*)row, 2 * n, scale);
        }
        scatter_lines(n, m, +rows, ld, data + i, stride, 1);
    }
    return 0;
}

// ---- Driver

// The plan's buffer, or one of its own while another call has that.
template <class T> class Buffer {
    FourStepPlan<T>* const plan;
    const Work<Cx<T>> own;

    static FourStepPlan<T>* take(FourStepPlan<T>* p)
    {
        Locked lock(p->lock);
        if (p->busy) return nullptr;
        p->busy = 1;
        return p;
    }

public:
    Cx<T>* const data;

    explicit Buffer(FourStepPlan<T>* p)
        : plan(take(p)), own(plan ? 0 : uint64_t(p->n1) * p->ld2), data(plan ? plan->buffer : +own)
    {
    }
    ~Buffer()
    {
        if (!plan) return;
        Locked lock(plan->lock);
        plan->busy = 0;
    }
};

} // namespace

template <class T, bool backward> int transform_matrix(void* in, void* out, DftNode* node, void*)
{
    auto* plan = (FourStepPlan<T>*)node->four_step_plan;
    const int n1 = plan->n1, n2 = plan->n2, direction = backward ? -1 : 1;
    auto *from = (Cx<T>*)in, *to = (Cx<T>*)out;
    DftNode *child1 = plan->child1, *child2 = plan->child2;
    const DimensionKernel kernel1 = child1->kernels[complex_kind<T>][backward],
                          kernel2 = child2->kernels[complex_kind<T>][backward];
    const T scale = commit_scale<T, backward>(node);

    const Scratch<char> work(std::max(child1->dimension_work_size, child2->dimension_work_size));
    if (!work) return DFTI_MEMORY_ERROR;

    if (plan->mode != shared_buffer) {
        const bool in_place = node->placement == DFTI_INPLACE;
        if (in_place) transpose_in_place(to, n1, n2);
        if (const int status =
                transform_columns(node, n1, n2, in_place ? to : from, to, kernel1, n2, work, plan, 0, direction))
            return status;
        return transform_rows(to, n1, n2, plan->ld2, kernel2, n1, child2, work, scale);
    }

    Buffer<T> buffer(plan);
    if (!buffer.data) return DFTI_MEMORY_ERROR;
    if (const int status = transform_columns(node, n1, n2, from, buffer.data, kernel1, n2, work, plan, 0, direction))
        return status;
    for (int i = 0; i < n1; i += block<T>) {
        const int m = std::min(block<T>, n1 - i);
        Cx<T>* rows = buffer.data + i * plan->ld2;
        for (int r = 0; r < m; r++) {
            Cx<T>* row = rows + r * plan->ld2;
            if (const int status = kernel2(row, row, child2, work)) return status;
            if (scale != 1) signal::scale((T*)row, 2 * n2, scale);
        }
        scatter_lines(n2, m, rows, plan->ld2, to + i, n1, 1);
    }
    return 0;
}

#define EXPORT(t, T)                                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_init_data_1d_via_2d, plan_matrix<T>)         \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_1d_via_2d_f, transform_matrix<T, false>)     \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_1d_via_2d_b, transform_matrix<T, true>)      \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_4step_1_2, transform_columns<T>)             \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_4step_3, transform_rows<T>)
EXPORT(c, float) EXPORT(z, double)

} // namespace zqr::dft
