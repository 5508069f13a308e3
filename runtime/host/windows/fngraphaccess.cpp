/*
 * Each function finds the control's descriptor from the script's instance and answers from it, so
 * that the caller needs no window handle. GR_GetHandle takes a control of whatever class, while
 * the others test the class first.
 */
#include "host/windows/fngraphaccess.h"

#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fngraphdata.h"
#include "numbers/classes.h"

WsWindow GR_GetHandle(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl ? ctl->hwnd : 0;
}

uint32_t GR_IsRowboard(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::rowboard, classes::datastore);
}

BGR_HANDLE GR_GetPGraph(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    // The class test has to come before the state is read, as FN_GRAPH_STATE lies in a graph's
    // extension.
    return ctl && ctl->is(classes::graph) ? ctl->state<FN_GRAPH_STATE>().graph : 0;
}

uint32_t GR_IsGraphTypeScatter(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::graph) &&
           ctl->data<FN_GRAPH_DATA>().type == static_cast<int32_t>(enums::graphtype::graphpoints);
}
