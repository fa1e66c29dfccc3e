// What can be done with any primitive.
#include "dnn/dnn.h"

namespace zqr::dnn {
namespace {

int checked(const DnnPrimitive* p) { return p && known(p->kind) ? DNN_SUCCESS : DNN_BAD_ARGUMENT; }

int run(DnnPrimitive* p, void** resources)
{
    if (!resources || checked(p) || !p->execHarness) return DNN_BAD_ARGUMENT;
    return p->execHarness(p, resources);
}

int run_later(DnnPrimitive* p, void** resources)
{
    return resources && !checked(p) ? DNN_NOT_IMPLEMENTED : DNN_BAD_ARGUMENT;
}

int wait_for(DnnPrimitive* p) { return checked(p) ? DNN_BAD_ARGUMENT : DNN_NOT_IMPLEMENTED; }

int remove(DnnPrimitive* p)
{
    if (checked(p)) return DNN_BAD_ARGUMENT;
    if (p->destructor) p->destructor(p);
    zqr_serv_free(p);
    return DNN_SUCCESS;
}

// Attributes do not exist: handles are left as they are, so there is nothing to destroy either.
int create_attributes(void** handle) { return handle ? DNN_SUCCESS : DNN_BAD_ARGUMENT; }
int get_attributes(DnnPrimitive* p, void** handle) { return p && handle ? DNN_SUCCESS : DNN_BAD_ARGUMENT; }
int destroy_attributes(void*) { return DNN_SUCCESS; }

// Other branches generate code and have layouts of their own.
int not_here() { return DNN_NOT_IMPLEMENTED; }

} // namespace

ZQR_DNN_EXPORT_SHARED(Execute, run)
ZQR_DNN_EXPORT_SHARED(ExecuteAsync, run_later)
ZQR_DNN_EXPORT_SHARED(WaitFor, wait_for)
ZQR_DNN_EXPORT_SHARED(Delete, remove)
ZQR_DNN_EXPORT_SHARED(PrimitiveAttributesCreate, create_attributes)
ZQR_DNN_EXPORT_SHARED(PrimitiveGetAttributes, get_attributes)
ZQR_DNN_EXPORT_SHARED(PrimitiveAttributesDestroy, destroy_attributes)
ZQR_DNN_EXPORT_SHARED(bkdJITDirectConv, not_here)
ZQR_DNN_EXPORT_SHARED(bkdNBXDirectConv, not_here)
ZQR_DNN_EXPORT_SHARED(bkdJitLRN, not_here)
ZQR_DNN_EXPORT_SHARED(FPGADirectConv, not_here)
ZQR_DNN_EXPORT_SHARED(NBXLrnForward, not_here)
ZQR_DNN_EXPORT_SHARED(NBXLrnBackward, not_here)
ZQR_DNN_EXPORT_SHARED(NBXPoolingForward, not_here)
ZQR_DNN_EXPORT_SHARED(NBXPoolingBackward, not_here)

} // namespace zqr::dnn
