// Between the row engine's notifications and the events of scripts.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "host/events/fnnotify.h"
#include "numbers/classes.h"
#include "rowboard/fnrbcall.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

RbHandle object_of(const FN_CTLDATA& ctl) {
    return FN_RowboardEngineObject(ctl.context, ctl.instance.get());
}

} // namespace

// The engine is told which notifications the instance's class has events for. The mask starts from
// RB_BASE_MASK, gains a bit for each listed event the class has, and travels as two halves: bit 35
// arrives as bit 3 of the high one.
void FN_RowboardSetEventMask(FN_CTLDATA& ctl, RbHandle object) {
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctl.context, ctl.instance.get());
    uint64_t mask = RB_BASE_MASK;
    const auto ask_for = [&](uint16_t code, int bit) {
        if (ob_get_event_id_from_token(ctl.context, type, FN_CommandEvent(classes::rowboard, code)) !=
            OB_NO_ID)
            mask |= uint64_t{1} << bit;
    };
#define RB_EVENT(name, code, bit) ask_for(code, bit);
    RB_MASKED_EVENTS(RB_EVENT)
#undef RB_EVENT
    fn_rb(rbpos::event_mask, ctl.hwnd, object, static_cast<uint32_t>(mask),
          static_cast<uint32_t>(mask >> 32));
}

// The window isn't passed on: the message carries 0 there, and the instance tells who is meant.
intptr_t fndsNotify(WsWindow, uint32_t message, uintptr_t wparam, intptr_t lparam, COB_THIS* ctx,
                    OB_OBJECT* instance) {
    return FN_RbFireNotifyEvent(ctx, {0, message, wparam, lparam}, instance);
}

void FN_RowboardDataStoreMessage(FN_CTLDATA& ctl, const WsMessage& message) {
    fn_rb(rbpos::broadcast, object_of(ctl), ctl.classId, message.number, message.wparam, message.lparam);
}

const intptr_t* FN_RowboardEventRecord(FN_CTLDATA& ctl) {
    return fn_rb(rbpos::event_arguments, ctl.hwnd, object_of(ctl));
}

void FN_RowboardSetActionCode(FN_CTLDATA& ctl, int32_t code) {
    fn_rb(rbpos::event_result, ctl.hwnd, object_of(ctl), code);
}

// There is only a window to go by, so the object is 0. The result tells whether the external
// function table is there, not whether the engine took the code.
bool FN_RBSetActionCode(COB_THIS*, WsWindow rowboard, int32_t code) {
    fn_rb(rbpos::event_result, rowboard, RbHandle{0}, code);
    return FN_RowboardFunctions(RbInterface::External);
}

int32_t FN_RowboardGetPointerRowObject(FN_CTLDATA& ctl, RootHolder* object) {
    // The position is that of the message, on the screen, and must be made relative to the window
    // whose handle goes along with it.
    const WsPoint point = ws_screen_to_client(ctl.hwnd, ws_message_position());
    // Stays 0 if the engine writes no row.
    int32_t row = 0;
    object->reset(fn_rb(rbpos::at_point, ctl.hwnd, point.x, point.y, &row));
    return row;
}

// Taken by value, so the root is this function's to release.
void FN_RowboardReleaseObject(COB_THIS* ctx, RootHolder object) {
    object.release(ctx);
}
