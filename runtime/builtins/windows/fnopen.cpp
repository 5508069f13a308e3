// The functions by which scripts open and close windows and sheets.
#include "builtins/windows/fnopener.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

namespace {

constexpr int16_t DONE = 1;
constexpr int16_t FAILED = -1;

FN_CTLREF open_window(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    return ctl && ctl->is(classes::window) ? ctl : nullptr;
}

// One call of a function that opens a window.
class Opening : public FN_OPENER {
public:
    Opening(COB_THIS* context, FN_WITH with) : FN_OPENER(context, with), with_(with) {}

    void ignore_held_window() { held_.reset(); }

    // The relative is the parent or the frame, if one was given. `bring_forward` is for a window that is open
    // already, and `open` for a new instance.
    uint32_t run(std::optional<OB_OBJECT*> relative, auto bring_forward, auto open) {
        if (met_null())
            return fn_return(ctx, FAILED, true);
        const bool opened = attempt(relative, bring_forward, open);
        finish();
        return fn_return(ctx, opened ? DONE : FAILED, parameter().is_null());
    }

private:
    bool attempt(std::optional<OB_OBJECT*> relative, auto bring_forward, auto open) {
        const FN_CTLREF existing = open_window(ctx, held_.get());
        if (held_ && !existing)
            return false;
        const FN_CTLREF above = relative ? open_window(ctx, *relative) : nullptr;
        if (relative && !above) {
            rt_error(ctx, errors::null_object);
            return false;
        }
        if (existing) {
            bring_forward(existing->hwnd);
            return true;
        }
        const WsWindow above_window = above ? above->hwnd : 0;
        if (with_ == FN_WITH::Parameter)
            parameter().put_into_message(ctx);
        RootHolder instance = create(nullptr);
        const bool opened = instance && ob_get_obinst_system_class(ctx, instance.get()) == classes::window &&
                            open(instance, above_window);
        if (!opened)
            ob_destroy_obinst(ctx, instance.get());
        instance.release(ctx);
        return opened;
    }

    const FN_WITH with_;
};

// --- Windows -----------------------------------------------------------------------------------------------

uint32_t open_as_window(COB_THIS* ctx, FN_WITH with) {
    Opening opening(ctx, with);
    auto parent = opening.arguments.next<std::optional<OB_OBJECT*>>();
    WsWindow host = 0;
    if (opening.arguments.has_more()) { // The development environment adds a marker, for its own window.
        parent.reset();
        if (opening.arguments.next<FnNullable<FnText>>().value == u"__KORVEX_IDE__" && ctx->taskinfo)
            host = ctx->taskinfo->helper_window;
    }
    return opening.run(parent, ws_bring_to_top, [&](const RootHolder& instance, WsWindow above) {
        if (with == FN_WITH::Nothing)
            FN_MessageClearParms(ctx);
        return instance && FN_WindowOpen(ctx, instance.get(), above ? above : host);
    });
}

// --- Sheets ------------------------------------------------------------------------------------------------

// It reads what follows the frame. In an MDI frame, which has no docking, a sheet for the left side fills the
// client area, and the others keep their own size.
FN_SHEET_PLACE read_place(FnArguments& arguments, UisForm form) {
    FN_SHEET_PLACE place = {.docking = {form}};
    if (form == UisForm::Plain) {
        place.window_list_position = arguments.next<std::optional<int16_t>>().value_or(0) - 1;
        place.arrangement = arguments.next<std::optional<enums::arrangeopen>>().value_or(place.arrangement);
        return place;
    }
    place.arrangement = enums::arrangeopen::original;
    if (form == UisForm::Docked) {
        const auto side = arguments.next<FnNullable<enums::windowdockposition>>();
        place.docking.side = side.null ? UisSide::Left : static_cast<UisSide>(side.value);
        if (place.docking.side == UisSide::Left)
            place.arrangement = enums::arrangeopen::layered;
    }
    place.docking.id = arguments.next<FnNullable<FnText>>().value;
    arguments.next<FnNullable<bool>>(); // A document's flag makes no difference.
    return place;
}

void activate_sheet(WsWindow sheet) {
    if (uis_dock_get_manager(sheet))
        uis_dock_set_focus(sheet);
    else
        ws_send(ws_parent(sheet), WM_MDIACTIVATE, sheet);
}

uint32_t open_as_sheet(COB_THIS* ctx, FN_WITH with, UisForm form) {
    Opening opening(ctx, with);
    if (form == UisForm::FromState)
        opening.ignore_held_window();
    OB_OBJECT* frame = opening.arguments.next<OB_OBJECT*>();
    FN_SHEET_PLACE place = read_place(opening.arguments, form);
    return opening.run(frame, activate_sheet, [&](const RootHolder& instance, WsWindow above) {
        place.docking.target = uis_dock_get_manager(above) ? above : 0;
        place.docking.class_name = ob_get_obinst_class_name(ctx, instance.get());
        return FN_SheetOpen(ctx, instance.get(), above, place);
    });
}

// --- Closing -----------------------------------------------------------------------------------------------

// A window whose closequery event is running is being closed already.
int16_t close_with(const FN_CTLREF& window, const FN_PARAMETER& answer) {
    const WsWindow handle = window->hwnd;
    answer.put_into_message(window->context);
    return FN_WindowInfo(*window)->in_close_query || !ws_send(handle, WM_CLOSE) ? DONE : FAILED;
}

bool owns_running_event(const FN_CTLDATA& window) {
    WsWindow above = ws_parent(window.context->taskinfo->event_window);
    while (above && above != window.hwnd)
        above = ws_parent(above);
    return above;
}

} // namespace

uint32_t fnOpenWnd(COB_THIS* ctx, uint32_t) {
    return open_as_window(ctx, FN_WITH::Nothing);
}

uint32_t fnOpenWithParm(COB_THIS* ctx, uint32_t) {
    return open_as_window(ctx, FN_WITH::Parameter);
}

uint32_t fnOpenSheet(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Nothing, UisForm::Plain);
}

uint32_t fnOpenSheetWithParm(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Parameter, UisForm::Plain);
}

uint32_t fnOpenSheetDocked(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Nothing, UisForm::Docked);
}

uint32_t fnOpenSheetWithParmDocked(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Parameter, UisForm::Docked);
}

uint32_t fnOpenSheetAsDocument(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Nothing, UisForm::Document);
}

uint32_t fnOpenSheetWithParmAsDocument(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Parameter, UisForm::Document);
}

uint32_t fnOpenSheetInTabGroup(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Nothing, UisForm::TabGroup);
}

uint32_t fnOpenSheetWithParmInTabGroup(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Parameter, UisForm::TabGroup);
}

uint32_t fnOpenSheetFromDockingState(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Nothing, UisForm::FromState);
}

uint32_t fnOpenSheetWithParmFromDockingState(COB_THIS* ctx, uint32_t) {
    return open_as_sheet(ctx, FN_WITH::Parameter, UisForm::FromState);
}

// The two batched openers are reserved names: they open nothing, and are declared without a result.
uint32_t fnOpenSheetBatchedFromDockingState(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [] {});
}

uint32_t fnOpenSheetBatchedWithParmFromDockingState(COB_THIS* ctx, uint32_t count) {
    return fnOpenSheetBatchedFromDockingState(ctx, count);
}

uint32_t fnCloseWnd(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](OB_OBJECT* instance) {
        const FN_CTLREF window = open_window(ctx, instance);
        return !window ? FAILED : FN_WindowInfo(*window)->in_close_query ? DONE : close_with(window, {});
    });
}

uint32_t fnCloseWithReturn(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](OB_OBJECT* instance, FnNullable<FnValue> answer) -> FnNullable<int16_t> {
        const FN_CTLREF window = open_window(ctx, instance);
        const bool may_close =
            window && FN_WindowInfo(*window)->kind == FN_WNDKIND::Response && !owns_running_event(*window);
        return {may_close ? close_with(window, FN_PARAMETER(window->context, answer.value)) : FAILED,
                answer.null};
    });
}
