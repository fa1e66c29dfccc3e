// Tasks: what to convolve and how, and the entries of both methods under their names.
#include "common/memory.h"
#include "conv/operands.h"
#include <algorithm>
#include <cstdint>
#include <utility>

namespace zqr::conv {
namespace {

// Other libraries read and fill it, so its layout is fixed. Arrays that are set lie in the record itself.
struct Task {
    // While status is nonzero, edit, copy_task, commit and exec return it and do nothing else.
    // exec stores its own result here, and set_status can replace it.
    int reserved_1[2], status, reserved_4;
    int job, auxiliary_parameter, mode, auxiliary_option;
    // Null means that nothing was set: execution then begins at the lowest index of the full
    // result and takes every output.
    int *start, *decimation;
    int kind, precision, internal_precision, rank;
    // create and copy_task point these into `own` of the same record, so the caller's arrays may
    // go once the call is over. A null xstride stands for a dense x.
    int *xshape, *yshape, *zshape, *xstride;
    void* reserved_19[2];
    // Borrowed: only the address is kept, and copies of the task share it. The numbers must stay
    // in place until the last execx that reads them.
    const void* x;
    void* reserved_22[2];
    struct {
        int start[max_rank], decimation[max_rank];
        int xshape[max_rank], yshape[max_rank], zshape[max_rank], xstride[max_rank];
    } own;
    int reserved_66[14];
    // Set by commit and by exec, cleared by edit. exec doesn't ask for it, so a task may run
    // without a commit.
    int committed;
    // Of code outside this library, with the functions that release and copy it.
    void* internal_data;
    // Nonzero from this function or from `copy` counts as failure.
    int (*destroy)(Task*, void* internal_data);
    int (*copy)(Task* copy, void** internal_data, void* source);

    // Keeps as many numbers as there are dimensions, at most what it has room for.
    int* keep(int (&room)[max_rank], const int* values) const
    {
        // `rank` must be set before the first call. It isn't checked yet, so the count is clamped:
        // rank 9 keeps 7 numbers and rank -1 none, and execution refuses such a task later. Null
        // stays null, which marks a setting as absent.
        return values ? std::copy_n(values, std::clamp(rank, 0, max_rank), room), room : nullptr;
    }
};
// 83 fields of 4 bytes each: the sum holds only where pointers are as long as an int, so a build
// with longer ones stops here.
static_assert(sizeof(Task) == 332);

Task* new_record() { return (Task*)zqr_serv_malloc(sizeof(Task), 4096); }

// Only null pointers and lack of memory fail here, and then *handle stays as it was. Wrong ranks,
// lengths or kinds are stored and come to light at execution.
int create(Task** handle, int job, int parameter, int mode, int kind, int precision, int rank, const int* xshape,
           const int* yshape, const int* zshape, const void* x, const int* xstride)
{
    if (!handle || !xshape || !yshape || !zshape) return CONV_NULL_POINTER;
    Task* t = new_record();
    if (!t) return CONV_NO_TASK_MEMORY;
    *t = {};
    t->job = job, t->auxiliary_parameter = parameter, t->mode = mode;
    // The rank has to be in place before the calls of keep below, which copy as many numbers as it
    // says.
    t->kind = kind, t->precision = t->internal_precision = precision, t->rank = rank;
    t->xshape = t->keep(t->own.xshape, xshape);
    t->yshape = t->keep(t->own.yshape, yshape);
    t->zshape = t->keep(t->own.zshape, zshape);
    t->xstride = t->keep(t->own.xstride, xstride);
    t->x = x;
    *handle = t;
    return CONV_OK;
}

int create_plain(Task** handle, int job, int parameter, int mode, int kind, int precision, int rank, const int* xshape,
                 const int* yshape, const int* zshape)
{
    return create(handle, job, parameter, mode, kind, precision, rank, xshape, yshape, zshape, nullptr, nullptr);
}

// An earlier failure comes back before anything changes. After that even a null value or an
// unknown parameter clears `committed`.
int edit(Task* t, int parameter, const int* value)
{
    if (!t) return CONV_NULL_POINTER;
    if (t->status) return t->status;
    t->committed = 0;
    if (!value) return CONV_NULL_POINTER;
    switch (parameter) {
    // Any number is accepted; execution takes all but CONV_DIRECT for the fastest method.
    case CONV_MODE: t->mode = *value; break;
    case 4: t->auxiliary_option = *value; break;
    case CONV_START: t->start = t->keep(t->own.start, value); break;
    case CONV_DECIMATION: t->decimation = t->keep(t->own.decimation, value); break;
    case CONV_INTERNAL_PRECISION: t->internal_precision = *value; break;
    // Numbers from 1 to 19 without a case above answer that they can't be changed, those outside
    // that range that they don't exist.
    default: return parameter >= 1 && parameter <= 19 ? CONV_FIXED_PARAMETER : CONV_NO_SUCH_PARAMETER;
    }
    return CONV_OK;
}

int copy_task(Task** handle, const Task* source)
{
    if (!handle || !source) return CONV_NULL_POINTER;
    if (source->status) return source->status;
    Task* t = new_record();
    if (!t) return CONV_NO_TASK_MEMORY;
    *t = {};
    t->job = source->job, t->auxiliary_parameter = source->auxiliary_parameter;
    t->mode = source->mode, t->auxiliary_option = source->auxiliary_option;
    t->kind = source->kind, t->precision = source->precision, t->internal_precision = source->internal_precision;
    // The rank again comes before the calls of keep. x is shared with the source, not duplicated.
    t->rank = source->rank, t->x = source->x, t->committed = source->committed;
    t->internal_data = source->internal_data, t->destroy = source->destroy, t->copy = source->copy;
    // Copying the pointers alone would leave them aimed at the source's record, and dangling once
    // that is destroyed. keep moves the numbers into this record's own room.
    t->start = t->keep(t->own.start, source->start);
    t->decimation = t->keep(t->own.decimation, source->decimation);
    t->xshape = t->keep(t->own.xshape, source->xshape);
    t->yshape = t->keep(t->own.yshape, source->yshape);
    t->zshape = t->keep(t->own.zshape, source->zshape);
    t->xstride = t->keep(t->own.xstride, source->xstride);
    // The slot still holds the source's pointer when `copy` gets its address. `copy` has to put a
    // separate block there, or both records would release the same one.
    if (t->internal_data && (!t->copy || t->copy(t, &t->internal_data, source->internal_data))) {
        // Only the record goes: the internal data may still be the source's, so destroy would be
        // wrong here.
        zqr_serv_free(t);
        return CONV_COPY_FAILED;
    }
    *handle = t;
    return CONV_OK;
}

// A null handle is an error, but a null task is not. As *handle becomes null at the end, a second
// call with the same handle does nothing.
int destroy(Task** handle)
{
    if (!handle) return CONV_NULL_POINTER;
    Task* t = *handle;
    if (!t) return CONV_OK;
    // Data without a function to release them count as a failure, yet the block and the record are
    // still freed below.
    const bool failed = t->internal_data && (!t->destroy || t->destroy(t, t->internal_data));
    // The field is read anew, because the function above gets the task and may have cleared it
    // after freeing the block itself.
    if (t->internal_data) zqr_serv_free(t->internal_data);
    zqr_serv_free(t);
    *handle = nullptr;
    return failed ? CONV_RELEASE_FAILED : CONV_OK;
}

int commit(Task* t) { return t->status ? t->status : (t->committed = 1, CONV_OK); }
int status(const Task* t) { return t->status; }
// Answers the former status. Setting zero lets a task run again after a failure.
int set_status(Task* t, int value) { return std::exchange(t->status, value); }

// ---- Entries of the methods

int check_dimension(Operation operation, int nx, int ny, int nz, int zstride, int start, int decimation)
{
    if (nx < 1) return CONV_BAD_XSHAPE;
    if (ny < 1) return CONV_BAD_YSHAPE;
    if (nz < 1) return CONV_BAD_ZSHAPE;
    if (!zstride) return CONV_BAD_ZSTRIDE;
    // The full result has nx + ny - 1 outputs, and `end` lies just behind the last. For nx = 4 and
    // ny = 3 a convolution has indices 0 to 5, a correlation -3 to 2.
    const int64_t lowest = operation == convolution ? 0 : 1 - nx, end = lowest + nx + ny - 1;
    if (start < lowest || start >= end) return CONV_BAD_START;
    // The last output wanted must exist too. With end = 6, nz = 3 and decimation 2, start 1
    // reaches 5 and passes, while start 2 reaches 6 and fails. 64 bits keep the product from
    // overflowing.
    return decimation < 1 || start + (nz - int64_t(1)) * decimation >= end ? CONV_BAD_DECIMATION : CONV_OK;
}

enum Method { direct, fastest };

// E is how numbers are stored, N the arithmetic they are added up in.
template <class N, class E, Method method, Operation operation>
int run(int rank, const E* x, const int* xshape, const int* xstride, const E* y, const int* yshape, const int* ystride,
        E* z, const int* zshape, const int* zstride, const int* start, const int* decimation)
{
    if (!x) return CONV_NULL_X;
    if (!y) return CONV_NULL_Y;
    if (!z) return CONV_NULL_Z;
    // The first dimension with a fault decides the answer. Only steps of z are checked, as two
    // outputs can't share one place.
    for (int d = 0; d < rank; d++)
        if (const int bad = check_dimension(operation, xshape[d], yshape[d], zshape[d], zstride[d], start[d],
                                            decimation[d]))
            return bad;
    // Built after the checks, since a Grid uses the lengths to find its first element: 5 numbers
    // with step -2 start 8 elements above the given pointer.
    const Grid<const E> xs(rank, x, xshape, xstride), ys(rank, y, yshape, ystride);
    const Grid<E> zs(rank, z, zshape, zstride);
    if constexpr (method == direct) return convolve_directly<N>(operation, xs, ys, zs, {start, decimation});
    else return convolve_fastest<N>(operation, xs, ys, zs, {start, decimation});
}

template <class N, class E, Method method, Operation operation>
int arrays(int rank, const E* x, const int* xshape, const int* xstride, const E* y, const int* yshape,
           const int* ystride, E* z, const int* zshape, const int* zstride, const int* start, const int* decimation)
{
    // Checked before run, whose grids have room for max_rank dimensions. The direct method takes a
    // single dimension only through `line`.
    if (rank < (method == direct ? 2 : 1) || rank > max_rank) return CONV_BAD_RANK;
    return run<N, E, method, operation>(rank, x, xshape, xstride, y, yshape, ystride, z, zshape, zstride, start,
                                        decimation);
}

template <class N, class E, Method method, Operation operation>
int line(const E* x, int xstride, const E* y, int ystride, E* z, int zstride, int nx, int ny, int start, int nz,
         int decimation)
{
    // A length is looked at before the pointers that follow it.
    if (x && nx < 1) return CONV_BAD_XSHAPE;
    // A null x skips both length checks and a null y this one, so that run can report the pointer
    // first.
    if (x && y && ny < 1) return CONV_BAD_YSHAPE;
    // The parameters themselves serve as arrays of length one.
    return run<N, E, method, operation>(1, x, &nx, &xstride, y, &ny, &ystride, z, &nz, &zstride, &start, &decimation);
}

template <Operation operation>
int plain_line(const float* x, int xstride, const float* y, int ystride, float* z, int zstride, int nx, int ny,
               int start, int nz)
{
    return line<float, float, direct, operation>(x, xstride, y, ystride, z, zstride, nx, ny, start, nz, 1);
}
int not_implemented() { return CONV_NOT_IMPLEMENTED; }

// ---- Execution

template <class N, class E>
int execute(const Task& t, const void* x, const int* xstride, const void* y, const int* ystride, void* z,
            const int* zstride, const int* start, const int* decimation)
{
    const bool convolves = t.job == CONV_CONVOLUTION, directly = t.mode == CONV_DIRECT;
    // Rank 1 must go to `line`, because the direct version of `arrays` refuses it.
    if (t.rank == 1) {
        const auto run = directly ? convolves ? line<N, E, direct, convolution> : line<N, E, direct, correlation>
                         : convolves ? line<N, E, fastest, convolution> : line<N, E, fastest, correlation>;
        return run((const E*)x, *xstride, (const E*)y, *ystride, (E*)z, *zstride, *t.xshape, *t.yshape, *start,
                   *t.zshape, *decimation);
    }
    const auto run = directly ? convolves ? arrays<N, E, direct, convolution> : arrays<N, E, direct, correlation>
                     : convolves ? arrays<N, E, fastest, convolution> : arrays<N, E, fastest, correlation>;
    return run(t.rank, (const E*)x, t.xshape, xstride, (const E*)y, t.yshape, ystride, (E*)z, t.zshape, zstride, start,
               decimation);
}

int execute(const Task& t, const void* x, const int* xstride, const void* y, const int* ystride, void* z,
            const int* zstride)
{
    // Must come before the loop, which writes one entry per dimension into arrays of max_rank.
    // Ranks below 1 pass, leave the loops idle and are refused by `arrays`.
    if (t.rank > max_rank) return CONV_BAD_RANK;
    int x_dense[max_rank], y_dense[max_rank], z_dense[max_rank], start[max_rank], decimation[max_rank];
    // The defaults begin at the lowest index that check_dimension allows: for a correlation with
    // an x of length 4 that is -3.
    for (int d = 0; d < t.rank; d++) start[d] = t.job == CONV_CORRELATION ? 1 - t.xshape[d] : 0, decimation[d] = 1;

    const bool single = t.precision == CONV_SINGLE, single_inside = t.internal_precision == CONV_SINGLE;
    // Only lines refuse double data with single arithmetic. At higher ranks the choice below
    // ignores the wish and computes in double.
    if (t.rank == 1 && !single && single_inside) return CONV_NOT_IMPLEMENTED;
    // The arithmetic comes first, then the stored type: <double, float> reads and writes floats
    // but adds in double.
    const auto run = t.kind == CONV_COMPLEX
                         ? !single ? execute<Cx<double>, Cx<double>>
                                   : single_inside ? execute<Cx<float>, Cx<float>> : execute<Cx<double>, Cx<float>>
                         : !single ? execute<double, double>
                                   : single_inside ? execute<float, float> : execute<double, float>;
    // Absent steps mean dense arrays: a shape of 3, 4, 5 gets steps 1, 3, 12.
    return run(t, x, xstride ? xstride : dense_steps(t.rank, t.xshape, x_dense),
               y, ystride ? ystride : dense_steps(t.rank, t.yshape, y_dense),
               z, zstride ? zstride : dense_steps(t.rank, t.zshape, z_dense),
               t.start ? t.start : start, t.decimation ? t.decimation : decimation);
}

int exec(Task* t, const void* x, const int* xstride, const void* y, const int* ystride, void* z, const int* zstride)
{
    if (!t) return CONV_NULL_POINTER;
    if (t->status) return t->status;
    t->committed = 1;
    // The result stays in the task, so after a failure, even one caused by a null array, later
    // calls return it without computing.
    return t->status = execute(*t, x, xstride, y, ystride, z, zstride);
}

// Uses the x and steps given at creation. A task from create_plain has none, and run then answers
// CONV_NULL_X.
int execx(Task* t, const void* y, const int* ystride, void* z, const int* zstride)
{
    return t ? exec(t, t->x, t->xstride, y, ystride, z, zstride) : CONV_NULL_POINTER;
}
} // namespace

ZQR_EXPORT_AS(zqr_conv_r7v_newtask, create_plain)
ZQR_EXPORT_AS(zqr_conv_r7v_newtaskx, create)
ZQR_EXPORT_AS(zqr_conv_r7v_edittask, edit)
ZQR_EXPORT_AS(zqr_conv_r7v_copytask, copy_task)
ZQR_EXPORT_AS(zqr_conv_r7v_deletetask, destroy)
ZQR_EXPORT_AS(zqr_conv_r7v_committask, commit)
ZQR_EXPORT_AS(zqr_conv_r7v_ccgetstatus, status)
ZQR_EXPORT_AS(zqr_conv_r7v_ccsetstatus, set_status)
ZQR_EXPORT_AS(zqr_conv_r7v_exec, exec)
ZQR_EXPORT_AS(zqr_conv_r7v_execx, execx)

#define ENTRY(pair, E, N, method, name, operation, op)                                                  \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##name##_1d_##op##_de, line<N, E, method, operation>)              \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##name##_all_##op##_de, arrays<N, E, method, operation>)           \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##name##_all_##op##_nd, not_implemented)
#define ENTRIES(pair, E, N)                                                                             \
    ENTRY(pair, E, N, direct, direct, convolution, conv) ENTRY(pair, E, N, direct, direct, correlation, corr) \
    ENTRY(pair, E, N, fastest, fft, convolution, conv) ENTRY(pair, E, N, fastest, fft, correlation, corr) \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##fft_1d_conv_nd, not_implemented)                                 \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##fft_1d_corr_nd, not_implemented)
ZQR_CONV_PAIRS(ENTRIES)

// Lines without decimation are there in single precision only.
#define NO_LINES(pair)                                                                                  \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##direct_1d_conv_nd, not_implemented)                              \
    ZQR_EXPORT_AS(zqr_conv_r7v_##pair##direct_1d_corr_nd, not_implemented)
NO_LINES(dd) NO_LINES(sd) NO_LINES(zz) NO_LINES(cz) NO_LINES(cc)
ZQR_EXPORT_AS(zqr_conv_r7v_ssdirect_1d_conv_nd, plain_line<convolution>)
ZQR_EXPORT_AS(zqr_conv_r7v_ssdirect_1d_corr_nd, plain_line<correlation>)

} // namespace zqr::conv
