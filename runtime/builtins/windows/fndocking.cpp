// The script functions that save the layout of a docking frame and bring it back. A null text counts as an
// empty one.
#include "engine/calls/fncall.h"
#include "host/descriptors/fnctlcall.h"
#include "uis/uis_dock.h"

namespace {

using Name = FnNullable<FnText>;

int16_t load_state(FN_CTLDATA& frame, Name name, FnRef ids, FnRef class_names) {
    const UisLoadedState state = uis_dock_load_state(frame.hwnd, name.value);
    if (state.status == UisLoadedState::Status::Damaged)
        rt_error(frame.context, errors::docking_state_damaged);
    return fn_status(state.status == UisLoadedState::Status::Loaded &&
                     ids.set(fn_new_texts(frame.context, state.ids)) &&
                     class_names.set(fn_new_texts(frame.context, state.class_names)));
}

WsWindow window_of(COB_THIS* ctx, FnThis self) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance);
    return ctl ? ctl->hwnd : 0;
}

} // namespace

uint32_t fnSaveDockingState(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& frame, Name name) {
        return fn_status(uis_dock_save_state(frame.hwnd, name.value));
    });
}

uint32_t fnLoadDockingState(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, load_state);
}

uint32_t fnSetSheetID(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self, Name id) { uis_dock_set_sheet_id(window_of(ctx, self), id.value); });
}

uint32_t fnCommitDocking(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self) { uis_dock_commit(window_of(ctx, self)); });
}
