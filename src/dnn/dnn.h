// What all primitives share: the head of their records, how they are made, checked and run, and their threads.
#pragma once

#include "common/zqr.h"
#include "services/core.h"
#include "zqr/dnn.h"
#include <algorithm>
#include <new>

// The head of every record; what a kind needs follows it.
struct DnnPrimitive {
    unsigned kind, flags;
    int (*execHarness)(DnnPrimitive*, void** resources);
    int (*getLayoutHarness)(DnnPrimitive*, DnnLayout**, unsigned slot);
    int (*destructor)(DnnPrimitive*);  // releases what the record owns; null when that is nothing

    unsigned needs, offers;  // a bit for each slot: the buffers of an execution, the layouts that can be asked for
};

// Exports a template over the type of the elements, with what other arguments it takes, under both its names.
#define ZQR_DNN_EXPORT(name, function, ...)                                              \
    ZQR_EXPORT_AS(zqr_dnn_r7v_##name##_F32, function<float __VA_OPT__(,) __VA_ARGS__>)   \
    ZQR_EXPORT_AS(zqr_dnn_r7v_##name##_F64, function<double __VA_OPT__(,) __VA_ARGS__>)
// Exports one function that serves both precisions.
#define ZQR_DNN_EXPORT_SHARED(name, function)          \
    ZQR_EXPORT_AS(zqr_dnn_r7v_##name##_F32, function)  \
    ZQR_EXPORT_AS(zqr_dnn_r7v_##name##_F64, function)

namespace zqr::dnn {

// Kinds of records.
constexpr unsigned groups_convolution = 5,  // and the next four, in the order of Direction
    relu_kind = 10, lrn_kind = 11, batch_normalization = 12, pooling_kind = 17,
    inner_product = 18,                     // and the next four
    sum_kind = 23, concat_kind = 24, split_kind = 25, scale_kind = 26, conversion_kind = 27;

// Whether records of this kind exist. Other branches make convolutions of kinds 0 to 4.
constexpr bool known(unsigned kind) { return kind <= conversion_kind && kind != 15 && kind != 16; }

constexpr unsigned bit(unsigned slot) { return 1u << slot; }

// ---- Records: R is a DnnPrimitive with run(resources), a status, and layout(slot), a DnnLayout.

template <class R> int execute(DnnPrimitive* p, void** resources)
{
    if (!p || !resources) return DNN_BAD_ARGUMENT;
    for (unsigned slot = 0; slot < 32; slot++) {
        if (p->needs & bit(slot) && !resources[slot]) return DNN_BAD_ARGUMENT;
    }
    return static_cast<R*>(p)->run(resources);
}

template <class R> int give_layout(DnnPrimitive* p, DnnLayout** layout, unsigned slot)
{
    if (!p || !layout || slot > 31 || !(p->offers & bit(slot))) return DNN_BAD_ARGUMENT;
    void* memory = zqr_serv_malloc(sizeof(DnnLayout), 64);
    if (!memory) return DNN_ALLOCATION_FAILED;
    *layout = new (memory) DnnLayout(static_cast<R*>(p)->layout(slot));
    return DNN_SUCCESS;
}

// A new record, zero behind its head, or null. As a rule it offers the layouts of the buffers that it needs.
template <class R> R* make(unsigned kind, unsigned slots)
{
    void* memory = zqr_serv_malloc(sizeof(R), 64);
    if (!memory) return nullptr;
    R* r = new (memory) R();
    static_cast<DnnPrimitive&>(*r) = {kind, 0, execute<R>, give_layout<R>, nullptr, slots, slots};
    return r;
}

// ---- Threads

struct ThreadTable {
    unsigned (*count)();                                                                // at least 1
    void (*run)(void (*body)(unsigned thread, unsigned threads, void*), void* context);  // at most `count` threads
    void (*barrier)();
    unsigned (*parallel)();                                                             // 0: run would use one thread
};
extern "C" const ThreadTable* zqr_dnn_getTtl_F32();
extern "C" const ThreadTable* zqr_dnn_getTtl_F64();
template <class T> const ThreadTable& threads()
{
    return *(sizeof(T) == 4 ? zqr_dnn_getTtl_F32() : zqr_dnn_getTtl_F64());
}

// Part i of some items that are cut as evenly as can be.
struct Part {
    unsigned begin, end;
    Part(unsigned items, unsigned parts, unsigned i)
        : begin(i * (items / parts) + std::min(i, items % parts)), end(begin + items / parts + (i < items % parts)) {}
};

// f(begin, end, thread) for each thread's part of some items; no more than `most` threads get one.
template <class T, class F> void share(unsigned items, const F& f, unsigned most = ~0u)
{
    struct Work { unsigned items, most; const F& f; } work{items, most, f};
    threads<T>().run([](unsigned thread, unsigned threads, void* context) {
        const Work& work = *(Work*)context;
        threads = std::min(threads, work.most);
        if (thread >= threads) return;
        const Part part(work.items, threads, thread);
        if (part.begin < part.end) work.f(part.begin, part.end, thread);
    }, &work);
}

} // namespace zqr::dnn
