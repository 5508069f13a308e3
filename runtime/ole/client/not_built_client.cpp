#include "kx_trace.h"
#include "ole/client/kxroidsp.h"

[[gnu::weak]] IDispatch* KXROI_ConnectedObject(COB_THIS* ctx, OB_OBJECT*) {
    return KX_NOT_BUILT(ctx, "the automation client", nullptr);
}

[[gnu::weak]] int32_t KXROI_DispatcherAssign(KXROIDISPATCHER*, IDispatch*) {
    KX_NOT_BUILT_SILENT("the automation client");
    return 0;
}
