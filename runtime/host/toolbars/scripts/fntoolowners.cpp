// The toolbars of window objects: which record each has, and how bars and fields keep in step.
#include "host/toolbars/scripts/fntoolowners.h"

#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fntask.h"
#include "host/descriptors/fnunits.h"
#include "host/events/fnfire.h"
#include "host/toolbars/fntoolbar.h"
#include "host/toolbars/fntoolbarmenu.h"
#include "host/toolbars/fntoolbarsettings.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "numbers/fields.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

using Window = fields::window;
using Application = fields::application;
using enum FN_WNDKIND;

// It lies in the window's class extension.
struct Records {
    // Null for a window that got no bars of its own in `new_record`.
    FN_TOOLBARREF own;
    // The frame's own record as it stood when this window was attached, or null when the window
    // has no frame or the frame has no record.
    FN_TOOLBARREF of_frame;
};

FN_TOOLBARREF own_record(const FN_CTLDATA& window) {
    const Records* records = window.classExt.find<Records>();
    return records ? records->own : nullptr;
}

// The window's own record wins over its frame's. The result is null both for a window without
// `Records` and for one whose two references are null.
FN_TOOLBARREF record_of(const FN_CTLDATA& window) {
    const Records* records = window.classExt.find<Records>();
    return !records ? nullptr : records->own ? records->own : records->of_frame;
}

FN_FIELDS application_of(COB_THIS* ctx) {
    return {ctx, ctx->taskinfo->application};
}

// The bars look as the sheet's menu says if the sheet has any, and else as the frame's does.
void take_look(fn_toolbar& record, const FN_CTLDATA& frame, const FN_CTLDATA& chosen) {
    // Only items count here, not groups. A sheet whose groups are all empty still takes the
    // frame's look, and so does one that has no group.
    const bool has_items = std::ranges::any_of(FN_ToolSetGroups(record, chosen.hwnd),
                                               [](auto& group) { return !group->items.empty(); });
    FN_ToolBarSetRenderer(frame.context, (has_items ? chosen : frame).fields().object(Window::menuid),
                          record);
}

// Activates the set of the chosen window, gives the bars its look and lays them out. The layout
// has to come before the border space is compared, since the comparison is with what the windows
// were last told. The resize event is fired only when the two differ.
void show_set(fn_toolbar& record, const FN_CTLDATA& frame, const FN_CTLDATA& chosen) {
    FN_ToolSetActivate(record, chosen.hwnd, false);
    take_look(record, frame, chosen);
    FN_ToolBarSize(record, FN_TOOLLAYOUT_PENDING);
    // Before it is shown a frame has yet to place what lies in it.
    if (ws_is_visible(record.frame) && FN_ToolBarBorderSpace(record) != record.told_space)
        FN_ToolBarFireResize(record);
}

// A frame hosts its bars on its client window and keeps a reserve at the bottom; a main window, or
// a dockable sheet with `toolbarinsheet` set, hosts them on itself with no reserve. The other
// windows get null and can only show their menu in a frame's record.
FN_TOOLBARREF new_record(FN_CTLDATA& window) {
    const FN_WNDINFO& info = *FN_WindowInfo(window);
    FN_TOOLBARREF record;
    if (info.is_frame() && FN_FrameClient(window.hwnd)) {
        record = FN_ToolBarInit(window.context, FN_FrameClient(window.hwnd), FN_FrameBottomReserve(window));
        // With exactly one child the frame's record gets no flags. With none, or with two or more,
        // it gets `FN_TOOLBAR_FRAME_BAR`.
        FN_ToolBarSetFlags(*record, window.children.size() == 1 ? 0 : FN_TOOLBAR_FRAME_BAR);
    } else if (info.kind == Main ||
               (info.kind == DockableSheet && window.fields().flag(Window::toolbarinsheet))) {
        record = FN_ToolBarInit(window.context, window.hwnd, 0);
        FN_ToolBarSetFlags(*record, FN_TOOLBAR_FRAME_BAR | (info.is_sheet() ? FN_TOOLBAR_KEEPS_SIZE : 0));
    }
    return record;
}

// Writes the place in units, converted from the pixels of the group's floating rectangle, so the
// four numbers describe the floating place even while the group is docked.
void store_place(const FN_FIELDS& window, const fn_toolgroup& group) {
    const WsRect units = FN_ToolBarGetFloatPos(group);
    window.set_integer(Window::toolbarx, units.left);
    window.set_integer(Window::toolbary, units.top);
    window.set_integer(Window::toolbarwidth, units.width());
    window.set_integer(Window::toolbarheight, units.height());
    window.set_flag(Window::toolbarvisible, group.place->visible);
    window.set_choice(Window::toolbaralignment, group.side());
}

} // namespace

// --- Finding -----------------------------------------------------------------------------------------------

FN_TOOLBARREF FN_ToolBarFromWindow(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl ? record_of(*ctl) : nullptr;
}

// The result has no entry, one or two. Nulls are taken out here, so callers loop over it without a
// test.
std::vector<FN_TOOLBARREF> FN_ToolBarRecordsOf(FN_CTLDATA& window) {
    const Records& records = window.state<Records>();
    std::vector<FN_TOOLBARREF> all = {records.of_frame, records.own};
    std::erase(all, nullptr);
    return all;
}

// Looks in one record only, the window's own before its frame's. The record can be set while the
// group is null, and `FN_ToolBarFieldChanged` relies on telling these two cases apart.
FN_WINDOW_BAR FN_ToolBarOfSlot(FN_CTLDATA& window, int32_t slot) {
    const FN_TOOLBARREF record = record_of(window);
    return {record, record ? FN_ToolGroupOfSlot(*record, window.hwnd, slot) : nullptr};
}

// --- The life of a window ----------------------------------------------------------------------------------

void FN_ToolBarAttach(FN_CTLDATA& window) {
    if (!window.alive())
        return;
    // The frame's record is read once, here, so a frame must be attached before its sheets for
    // them to find it.
    const FN_CTLREF frame = FN_SheetFrame(window);
    const FN_TOOLBARREF record = new_record(window);
    window.state<Records>() = {record, frame ? own_record(*frame) : nullptr};
    if (!record)
        return;
    // The application's settings are applied only to a record made here. A sheet that uses just
    // its frame's record has returned already and leaves that record as it is.
    const FN_FIELDS application = application_of(window.context);
    if (application.flag(Application::toolbartips))
        FN_ToolBarSetFlags(*record, FN_TOOLBAR_TIPS);
    if (application.flag(Application::toolbartext)) {
        FN_ToolBarSetFlags(*record, FN_TOOLBAR_LABELS);
        FN_ToolBarSetFont(*record);
    }
    // The window stands for both the frame and the chosen one, so its own menu decides the look
    // whether or not it has items yet.
    take_look(*record, window, window);
}

// Each record gets its groups and items first, then a layout, and then the build from the menu. A
// dockable sheet with bars of its own passes through all three steps twice, first for its frame's
// record.
void FN_ToolBarBuild(FN_CTLDATA& window) {
    for (const FN_TOOLBARREF& record : FN_ToolBarRecordsOf(window)) {
        FN_ToolBarGroupsFromMenu(*record, window);
        FN_ToolBarSize(*record, {.repaint = true});
        FN_ToolBarBuildFromMenu(*record);
    }
}

// False tells the caller that the window has no bars of its own and that nothing was laid out,
// even if it shows its menu in a frame's record. For frames the layout is asked not to repaint.
bool FN_ToolBarLayOut(FN_CTLDATA& window) {
    const FN_TOOLBARREF record = own_record(window);
    if (record)
        FN_ToolBarSize(*record, {.repaint = !FN_WindowInfo(window)->is_frame()});
    return record != nullptr;
}

void FN_WindowToolBarActivate(FN_CTLDATA& window, bool active) {
    if (const FN_TOOLBARREF record = own_record(window))
        FN_ToolBarActivate(*record, active);
}

void FN_ToolBarApplyColors(FN_CTLDATA& window) {
    // For a frame with an active sheet the sheet's menu may decide the look. Without one the
    // window stands in for the sheet.
    const FN_CTLREF sheet = FN_ActObjFromHwnd(FN_ActiveSheet(window.hwnd));
    if (const FN_TOOLBARREF record = own_record(window))
        take_look(*record, window, sheet ? *sheet : window);
}

void FN_ToolBarFollowSheet(FN_CTLDATA& frame, FN_CTLDATA& chosen) {
    if (const FN_TOOLBARREF record = own_record(frame))
        show_set(*record, frame, chosen);
}

// Finds both windows from the record alone. Without an active sheet the frame's own set is shown,
// and nothing happens if the frame has no descriptor.
void FN_ToolBarFollowActiveSheet(fn_toolbar& record) {
    const FN_CTLREF frame = FN_ActObjFromHwnd(record.frame);
    const FN_CTLREF sheet = FN_ActObjFromHwnd(FN_ActiveSheet(record.frame));
    if (frame)
        show_set(record, *frame, sheet ? *sheet : *frame);
}

// Replaces this window's groups in every record that shows its menu: the old ones are removed, new
// ones are made from the menu, the active sheet gets the bars back, and the record is built again.
void FN_ToolBarMenuChanged(FN_CTLDATA& window) {
    for (const FN_TOOLBARREF& record : FN_ToolBarRecordsOf(window)) {
        for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(*record, window.hwnd))
            FN_ToolGroupRemove(*record, group->id);
        FN_ToolBarGroupsFromMenu(*record, window);
        FN_ToolBarFollowActiveSheet(*record);
        // Following the active sheet can fire the resize event, and the window may have ended by
        // the time that returns. The test has to come before its window info is used.
        if (!window.alive())
            return;
        FN_WNDINFO& info = *FN_WindowInfo(window);
        // The earlier value is put back instead of false. If an outer call has already set the
        // flag, it stays set until that call is done.
        const bool before = std::exchange(info.setting_menu, true);
        FN_ToolBarBuildFromMenu(*record);
        info.setting_menu = before;
    }
}

void FN_ToolBarClosePopup(FN_CTLDATA& window) {
    if (const FN_TOOLBARREF record = record_of(window))
        FN_ToolBarClosePopup(*record);
}

void FN_ToolBarDestroyWindowGroups(FN_CTLDATA& window) {
    const WsWindow set_id = window.hwnd;
    // Marked before any group is destroyed. Only the window's own record is closing; the frame's
    // record lives on and just loses this window's set.
    if (const FN_TOOLBARREF record = own_record(window))
        record->closing = true;
    for (const FN_TOOLBARREF& record : FN_ToolBarRecordsOf(window))
        FN_ToolSetDestroy(*record, set_id);
}

// The groups go first, while `Records` can still lead to them. Then both references are cleared
// before the window's own record is shut down, so a lookup during the shutdown finds none. The
// frame's record is only let go, as the frame shuts it down itself.
void FN_ToolBarDetach(FN_CTLDATA& window) {
    FN_ToolBarDestroyWindowGroups(window);
    if (const FN_TOOLBARREF record = std::exchange(window.state<Records>(), {}).own)
        FN_ToolBarUninit(*record);
}

// --- Questions ---------------------------------------------------------------------------------------------

bool FN_ToolBarIsFrameBar(const FN_CTLDATA& window) {
    // The flag alone does not tell, because `new_record` also sets it for main windows and
    // dockable sheets. The kind of window has to be tested as well.
    const FN_TOOLBARREF record = own_record(window);
    return record && record->has(FN_TOOLBAR_FRAME_BAR) && window.classExt.find<FN_WNDINFO>()->kind == Frame;
}

// The rectangle returned holds four thicknesses, not the corners of an area. A pending layout is
// carried out first so that the side windows have their final sizes when they are measured.
WsRect FN_ToolBarDockThickness(const FN_CTLDATA& window) {
    const FN_TOOLBARREF record = own_record(window);
    if (!record)
        return {};
    FN_ToolBarSize(*record, FN_TOOLLAYOUT_PENDING);
    const auto size = [&](FN_TOOLSIDE side) {
        return ws_client_rect(FN_ToolBarSideWindow(*record, side)).size();
    };
    // Only the left and top sides pass through this. A bar 28 pixels thick counts as 28 plus the
    // border, while an empty side stays 0 and gets no border.
    const auto with_border = [](int32_t thickness) {
        return thickness ? thickness + WS_BORDER_WIDTH : 0;
    };
    return {with_border(size(FN_TOOLSIDE::Left).width), with_border(size(FN_TOOLSIDE::Top).height),
            size(FN_TOOLSIDE::Right).width, size(FN_TOOLSIDE::Bottom).height};
}

// --- From the fields to the bars ---------------------------------------------------------------------------

WsRect FN_ToolBarToPixels(const WsRect& units) {
    // Width and height are converted as lengths, not as the distance between two converted edges,
    // so the size does not vary with the position through rounding.
    return WsRect::at({fn_pixels_across(units.left), fn_pixels_down(units.top)},
                      {fn_pixels_across(units.width()), fn_pixels_down(units.height())});
}

WsRect FN_ToolBarFloatRectOf(const FN_FIELDS& window) {
    return WsRect::at({window.integer(Window::toolbarx), window.integer(Window::toolbary)},
                      {window.integer(Window::toolbarwidth), window.integer(Window::toolbarheight)});
}

void FN_ToolBarSetFloatPos(fn_toolbar& record, uint16_t id, const WsRect& units) {
    // A group that floats in a window of its own is moved at once. Any other group only has its
    // floating rectangle set, which leaves a docked bar where it is. An unknown id is ignored.
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (group && group->floats() && group->window)
        ws_move_window(group->window, FN_ToolBarToPixels(units));
    else if (group)
        group->place->float_rect = FN_ToolBarToPixels(units);
}

// Visibility is applied to all groups of the window, but alignment and place only to its first
// bar, in slot 0. Right to left needs just a record, not a group, which is why it is tested before
// the cases that use `first`.
void FN_ToolBarFieldChanged(FN_CTLDATA& window, uint32_t field) {
    const auto [record, first] = FN_ToolBarOfSlot(window, 0);
    const FN_FIELDS in = window.fields();
    if (record && field == Window::toolbarvisible) {
        const bool visible = in.flag(field);
        for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(*record, window.hwnd))
            FN_ToolGroupShow(*record, group->id, visible);
    } else if (record && field == Window::righttoleft) {
        FN_ToolBarInvalidate(*record);
    } else if (first && field == Window::toolbaralignment) {
        FN_ToolGroupMove(*record, first->id, in.choice<FN_TOOLSIDE>(field));
    } else if (first) {
        // Any field not named above ends here. All four numbers are read again even if one was
        // assigned: a change of `toolbarx` moves the bar with `toolbary`, width and height as the
        // fields have them.
        FN_ToolBarSetFloatPos(*record, first->id, FN_ToolBarFloatRectOf(in));
    }
}

void FN_ToolBarShowText(FN_CTLDATA& window, bool on) {
    // The mode belongs to the whole record, so a sheet without bars of its own switches its
    // frame's. A mode that is already as wanted causes no work.
    if (const FN_TOOLBARREF record = record_of(window); record && FN_ToolBarTextMode(*record) != on)
        FN_ToolBarShowText(*record, on);
}

void FN_ToolBarShowTips(FN_CTLDATA& window, bool on) {
    if (const FN_TOOLBARREF record = record_of(window); record && FN_ToolBarTipsMode(*record) != on)
        FN_ToolBarShowTips(*record, on);
}

// `of_frame` picks either the groups of the frame's set or all the others; the rest keep their
// captions.
void FN_ToolBarSetTitle(FN_CTLDATA& window, const std::u16string& title, bool of_frame) {
    const FN_TOOLBARREF record = record_of(window);
    // The conditional makes a copy of the list that lives as long as the loop, so the record's own
    // list may change meanwhile. Without a record the loop runs over an empty list.
    for (const FN_TOOLGROUPREF& group : record ? record->groups : FN_TOOLGROUPLIST{}) {
        if (of_frame == (group->kind == FN_TOOLSET::Frame))
            FN_ToolGroupSetCaption(*record, group->id, title);
    }
}

// --- From the bars to the fields ---------------------------------------------------------------------------

WsRect FN_ToolBarGetFloatPos(const fn_toolgroup& group) {
    const WsRect& pixels = group.place->float_rect;
    return WsRect::at({fn_units_across(pixels.left), fn_units_down(pixels.top)},
                      {fn_units_across(pixels.width()), fn_units_down(pixels.height())});
}

// Windows share a place when their groups point to the same one. If the first bars of three sheets
// do, moving one of them writes the fields of all three. Groups in other slots have no fields, so
// nothing is stored for them.
void FN_ToolBarStorePlacement(const fn_toolbar& record, const fn_toolgroup& group) {
    for (const FN_TOOLGROUPREF& sharer : record.groups) {
        const FN_CTLREF window = FN_ActObjFromHwnd(sharer->set_id);
        if (window && group.slot == 0 && sharer->place == group.place)
            store_place(window->fields(), group);
    }
}

void FN_ToolBarNotifyPlacement(fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group)
        return;
    // The fields are stored before the event is fired, so that its script reads the new place.
    FN_ToolBarStorePlacement(record, *group);
    FN_WndTriggerEvent(record.frame, group->kind == FN_TOOLSET::Sheet, static_cast<intptr_t>(group->side()),
                       events::kxm_tbnmoved);
    for (const WsWindow child : ws_children(record.frame)) {
        // Raises the microhelp windows above their siblings without moving, resizing or activating
        // them.
        if (ws_is_of_class(child, FN_MICROHELP_CLASS))
            ws_set_window_pos(child, WS_TO_TOP, {}, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    }
}

void FN_ToolBarCommand(const WsMessage& message) {
    const FN_TOOLBARREF record = FN_ToolBarFromWindow(message.window);
    // The high word of `wparam` is the code. The low word is a group's id for changes of
    // placement, but the new on or off state for the switch of labels.
    const auto code = static_cast<FN_TOOLCODE>(ws_high(message.wparam));
    if (!record)
        return;
    // This range relies on the order of the codes: each one from `Shown` to `Floated` must be a
    // change of placement.
    if (code >= FN_TOOLCODE::Shown && code <= FN_TOOLCODE::Floated) {
        FN_ToolBarNotifyPlacement(*record, ws_low(message.wparam));
        ws_redraw_window(message.window, RDW_INVALIDATE | RDW_ERASE | RDW_NOCHILDREN);
    } else if (code == FN_TOOLCODE::LabelsSwitched && message.lparam == record->notify) {
        application_of(record->ctx).set_flag(Application::toolbartext, ws_low(message.wparam));
    }
}
