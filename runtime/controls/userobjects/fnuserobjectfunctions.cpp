// The functions by which scripts open and close controls, and those that user objects once had.
#include "builtins/windows/fnopener.h"
#include "classes/instances/obobjloc.h"
#include "controls/tabs/fntab.h"
#include "controls/userobjects/fnuserobject.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnunits.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

namespace {

// Opening and closing share this test, so a window, an MDI client, a data store or a drawn object
// is refused both ways.
bool can_be_opened(const FN_CTLDATA& ctl) {
    return !ctl.is(classes::window, classes::mdiclient, classes::datastore) && !FN_IsDrawObject(ctl);
}

// The place is in units. The control is shown when its constructor has run.
bool open_control(FN_CTLDATA& parent, OB_OBJECT* instance, WsPoint place, FN_WITH with) {
    COB_THIS* ctx = parent.context;
    // An instance that already has a control gives null here, so opening an object that is already
    // open fails before its descriptor is touched.
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance) ? nullptr : FN_FieldGetCtl(ctx, instance);
    if (!ctl || !can_be_opened(*ctl))
        return false;
    ctl->x = fn_pixels_across(place.x);
    ctl->y = fn_pixels_down(place.y);
    // The control is created hidden. Its full style waits in `style`, goes back into the
    // descriptor after creation, and decides at the end whether the window is shown.
    const uint32_t style = std::exchange(ctl->style, ctl->style & ~WS_VISIBLE);
    if (!FN_CtlCreate(*ctl, parent.hwnd))
        return false;
    if (!ctl->bringToTop)
        FN_CtlRank(*ctl, WS_TO_BOTTOM);
    if (OB_OBJECT_LOCAL* local = ob_as_local(instance))
        local->placeIn(parent.instance.get());
    ctl->style = style;
    // The script's fields get the place in units just as it came, while the descriptor above holds
    // it in pixels.
    ctl->fields().set_integer(fields::dragobject::x, place.x);
    ctl->fields().set_integer(fields::dragobject::y, place.y);
    // This must come before the constructor runs, or it would find the parameter of some earlier
    // call in the message.
    if (with == FN_WITH::Nothing)
        FN_MessageClearParms(ctx);
    // If attaching fails, neither the constructor runs nor is the window shown.
    if (!FN_UserObjectAttach(parent, ctl))
        return false;
    FN_ConstructControl(*ctl);
    if (with == FN_WITH::Parameter && uis_dock_is_frame(parent.hwnd))
        uis_dock_place_control(parent.hwnd, ctl->hwnd, {ctl->x, ctl->y});
    if (style & WS_VISIBLE)
        ws_show_window(ctl->hwnd, SW_SHOW);
    return true;
}

// The parent is the object on which the script made the call. Control then passes from reading the
// arguments to filling the message, making the instance and opening its control.
uint32_t open_user_object(COB_THIS* ctx, FN_WITH with) {
    const FN_CTLREF parent = FN_ActObjFromInstance(ctx, ctx->curr_instance);
    FN_OPENER opener(ctx, with);
    // A braced list is evaluated from left to right, so x is taken before y. A place that is left
    // out counts as 0.
    const WsPoint place = {opener.arguments.next<std::optional<int16_t>>().value_or(0),
                           opener.arguments.next<std::optional<int16_t>>().value_or(0)};
    if (opener.met_null() || !parent)
        return fn_return(ctx, FN_FAILED, opener.met_null());
    FN_TabCreatePage(*parent); // Else a waiting page would lose its own controls from its array.
    // The message is filled before the instance is made, so the parameter is there for whatever
    // creation runs.
    if (with == FN_WITH::Parameter)
        opener.parameter().put_into_message(ctx);
    RootHolder instance = opener.held() ? opener.held() : opener.create(parent->instance.get());
    // The parent is asked whether it is alive only after the instance exists, so one that went
    // away meanwhile is not used.
    const bool opened = instance && parent->alive() && open_control(*parent, instance.get(), place, with);
    instance.release(ctx);
    opener.finish();
    return fn_return(ctx, fn_status(opened));
}

} // namespace

uint32_t fnOpenUserObject(COB_THIS* ctx, uint32_t) {
    return open_user_object(ctx, FN_WITH::Nothing);
}

uint32_t fnOpenUserObjectWithParm(COB_THIS* ctx, uint32_t) {
    return open_user_object(ctx, FN_WITH::Parameter);
}

uint32_t fnCloseUserObject(COB_THIS* ctx, uint32_t) {
    // An instance without a control fails at the first test, and FN_UserObjectClose is not
    // reached.
    return fn_call(ctx, [=](OB_OBJECT* instance) {
        const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
        return fn_status(ctl && can_be_opened(*ctl) && FN_UserObjectClose(*ctl));
    });
}

// --- Retired -----------------------------------------------------------------------------------------------
// They served a kind of custom control that there is no more.

uint32_t fnVBXAddItem(COB_THIS* ctx, uint32_t) {
    // The parameter types still describe the call, but the values are ignored and the script gets
    // a plain failure.
    return fn_call(ctx, [](FnText) { return FN_FAILED; });
}

uint32_t fnVBXDeleteItem(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int16_t) { return FN_FAILED; });
}

uint32_t fnVBXInsertItem(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnText, int16_t) { return FN_FAILED; });
}

uint32_t fnEventParmDouble(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int16_t, FnRef) { return FN_FAILED; });
}

uint32_t fnEventParmString(COB_THIS* ctx, uint32_t count) {
    return fnEventParmDouble(ctx, count);
}
