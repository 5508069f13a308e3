/*
 * Weak definitions for the row engine's controls, each replaced when the program links a strong
 * one. Those that get a context report through it and answer 0 or false; the others use the silent
 * report.
 */
#include "rowboard/fnrowboard.h"

#include "kx_trace.h"
#include "numbers/classes.h"

[[gnu::weak]] bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
    // By the header, false leaves a control a plain window, so here only a DataStore counts as
    // created.
    return ctl.is(classes::datastore);
}

[[gnu::weak]] void FN_RowboardDataStoreMessage(FN_CTLDATA&, const WsMessage&) {
    KX_NOT_BUILT_SILENT("messages to DataStores");
}

[[gnu::weak]] WsWindow FN_RBGetHandle(COB_THIS* ctx, OB_OBJECT*) {
    return KX_NOT_BUILT(ctx, "the row engine's window of an object", 0);
}

[[gnu::weak]] bool FN_RBSetActionCode(COB_THIS* ctx, WsWindow, int32_t) {
    return KX_NOT_BUILT(ctx, "action codes for the row engine", false);
}
