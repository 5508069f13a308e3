// The mode of the input method, by a window's handle and as the property `imemode`. Mode 0 leaves the
// window's input method as it is.
#include "controls/edits/fnedit.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fnctlclass.h"
#include "ws/ws_stored_state.h"

// The range is checked before anything is written, so a mode below 0 or above SHR_IME_LAST_MODE
// returns false and leaves the field as it was.
bool FN_CtlSetImeModeField(const FN_FIELDS& fields, uint16_t class_id, int32_t mode) {
    if (mode < 0 || mode > SHR_IME_LAST_MODE)
        return false;
    // A field number of 0 means the class stores no such mode. Nothing is written then, yet the
    // mode still counts as accepted.
    if (const uint32_t field = FN_ClassOf(class_id).input_mode_field)
        fields.set_integer(field, mode);
    return true;
}

// The order of the tests matters: the reference and its instance are checked before fields() is
// used, and the field is stored before the window is told. A false result can therefore follow a
// field that already holds the new mode. Mode 0 is stored but not sent to the window.
static bool set_mode(const FN_CTLREF& ctl, int32_t mode) {
    return ctl && ctl->instance && FN_CtlSetImeModeField(ctl->fields(), ctl->classId, mode) &&
           (!mode || shr_ime_set_mode(ctl->hwnd, mode));
}

// --- By handle ---------------------------------------------------------------------------------------------
// No result is ever null.

uint32_t fnIMEGetMode(COB_THIS* ctx, uint32_t) {
    return fn_call(
        ctx, [](FnNullable<int32_t> window) { return static_cast<int16_t>(shr_ime_get_mode(window.value)); });
}

uint32_t fnIMESetMode(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnNullable<int32_t> window, FnNullable<int16_t> mode) {
        // Read before set_mode changes it, because the caller gets the earlier mode on success and
        // -1 on failure.
        const int32_t previous = shr_ime_get_mode(window.value);
        return static_cast<int16_t>(set_mode(FN_ActObjFromHwnd(window.value), mode.value) ? previous : -1);
    });
}

uint32_t fnIMEGetCompositionText(COB_THIS* ctx, uint32_t) {
    constexpr size_t LONGEST = 128;
    return fn_call(ctx, [](FnNullable<int32_t> window) {
        return shr_ime_get_composition_text(window.value).substr(0, LONGEST);
    });
}

// --- The property ------------------------------------------------------------------------------------------

uint32_t fnSetIMEModeProp(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [ctx](FnThis self, int16_t mode) -> int16_t {
        return set_mode(FN_ActObjFromInstance(ctx, self.instance), mode);
    });
}

uint32_t fnGetIMEModeProp(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& ctl) {
        const uint32_t field = FN_ClassOf(ctl).input_mode_field;
        // A class without the field reports mode 1.
        return static_cast<int16_t>(field ? ctl.fields().integer(field) : 1);
    });
}
