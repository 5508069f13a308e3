#include "host/windows/fngraphaccess.h"

#include "host/descriptors/fngraphdata.h"
#include "host/windows/fnactobj.h"
#include "numbers/classes.h"

WsWindow GR_GetHandle(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl ? ctl->hwnd : 0;
}

uint32_t GR_IsRowboard(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::rowboard, classes::datastore);
}

void* GR_GetPGraph(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::graph) ? ctl->state<FN_GRAPH_STATE>().graph : nullptr;
}

uint32_t GR_IsGraphTypeScatter(COB_THIS* ctx, OB_OBJECT* instance) {
    constexpr int32_t SCATTER = 13;
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::graph) && ctl->data<FN_GRAPH_DATA>().type == SCATTER;
}
