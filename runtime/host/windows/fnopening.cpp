// How a window object is opened: its window is asked for, shown, and for a response window waited for.
#include "core/context/obcontext.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenu.h"
#include "host/run/fnrun.h"
#include "host/updates/fnupdate.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

using enum FN_WNDKIND;

// --- Showing -----------------------------------------------------------------------------------------------

// The first window opens as the desktop has asked for the executable.
uint32_t show_command(FN_CTLDATA& ctl) {
    const int32_t asked = ctl.context->taskinfo->show_command;
    // SW_SHOWNORMAL and SW_SHOWDEFAULT ask for nothing special, so the window's own state decides
    // then. It also decides as soon as there are window objects beyond those counted for this one.
    if (asked != -1 && asked != SW_SHOWNORMAL && asked != SW_SHOWDEFAULT &&
        FN_ActObjCountOwned(ctl.context, ctl.hwnd) == FN_ActObjCountWindows(ctl.context))
        return asked;
    switch (ctl.fields().choice<enums::windowstate>(fields::window::windowstate)) {
    case enums::windowstate::minimized: return SW_SHOWMINIMIZED;
    case enums::windowstate::maximized: return SW_SHOWMAXIMIZED;
    default: return SW_SHOW;
    }
}

// Showing activates a window, and that brings it to the foreground.
void show_first_time(FN_CTLDATA& ctl) {
    // The window is centred while it is still hidden, so that the user doesn't see it jump.
    if (ctl.data<FN_WINDOW_DATA>().center)
        ws_center_window(ctl.hwnd);
    ws_bring_to_top(ctl.hwnd);
    FN_WindowShow(ctl.context, ctl.hwnd);
}

// --- Windows -----------------------------------------------------------------------------------------------

WsWindow usual_parent(COB_THIS* ctx, FN_WNDKIND kind) {
    // Picks the parent for a caller that named none. Kinds other than child, popup and response go
    // to the helper window, whatever is active.
    const FN_TASKINFO& task = *ctx->taskinfo;
    if (kind != Child && kind != Popup && kind != Response)
        return task.helper_window;
    // The stored handle may be that of a window that has gone, so it counts only if a descriptor
    // is still found for it.
    if (FN_ActObjFindByHwnd(ctx, task.active_window))
        return task.active_window;
    // A child without a helper window gets 0 here, which FN_WindowOpen refuses. A popup or
    // response window can still fall back to the active window.
    return task.helper_window || kind == Child ? task.helper_window : ws_active_window();
}

// A plug-in has its host's page for a frame.
bool fit_into_plug_in(FN_CTLDATA& ctl, FN_WNDKIND kind) {
    // Within the page a child has no caption to be moved by and no edge to be sized by, but a
    // plain border.
    if (kind == Child)
        ctl.style = (ctl.style & ~(WS_CAPTION | WS_THICKFRAME)) | WS_BORDER;
    // False makes FN_WindowOpen fail before a window is created.
    return kind == Child || kind == Popup || kind == Response;
}

bool create(FN_CTLDATA& ctl, WsWindow parent) {
    // The handle is tested as well, since what follows needs a window to show.
    return FN_CtlCreate(ctl, parent) && ctl.hwnd;
}

bool open_modeless(FN_CTLDATA& ctl, WsWindow parent) {
    if (!create(ctl, parent))
        return false;
    show_first_time(ctl);
    FN_WNDINFO& info = *FN_WindowInfo(ctl);
    // Showing a child window doesn't activate it, so the focus has to be given to it here.
    if (info.kind == Child && !ctl.context->plugin_mode)
        FN_RestoreFocus(ctl);
    // The opening counts as complete only after the window has been shown and has its focus. A
    // response window gets the same mark in wait_until_closed.
    info.open_complete = true;
    FN_ScrollToReadingSide(ctl.hwnd);
    FN_SendTabInit(ctl);
    return true;
}

// A window that has closed already has ended no loop, and would never end this one. Nor would somebody who
// has gone.
void wait_until_closed(FN_CTLDATA& ctl) {
    if (!ctl.alive())
        return;
    // This must be set before the loop, which doesn't return until the waiting is over.
    FN_WindowInfo(ctl)->open_complete = true;
    if (ws_session_has_ended())
        return FN_MessageClearParms(ctl.context); // The opener's parameter is no answer.
    // The mark is pushed and popped round the loop in strict pairs, so the early returns above
    // must stay ahead of the push.
    ob_push_level_mark(ctl.context);
    FN_AppModalLoop(ctl.context);
    ob_pop_level_mark(ctl.context);
}

// Opens a response window and returns only when the wait for it is over. The result tells whether
// it was created, not what the user answered.
bool open_modal(FN_CTLDATA& ctl, WsWindow parent) {
    FN_TASKINFO& task = *ctl.context->taskinfo;
    // An open menu, a drag or a captured mouse in another window is called off first, as it would
    // otherwise go on beneath the modal window.
    ws_send(ws_focus(), WM_CANCELMODE);
    ws_send(ws_capture(), WM_CANCELMODE);
    // This is read before the creation, which may change the active window.
    const WsWindow active_before = task.active_window;
    // The count is raised before the creation, so that code run by it already finds a response
    // window counted. It is lowered on failure, too, so no return may be put in between.
    ++task.response_windows;
    const bool opened = create(ctl, parent);
    if (opened) {
        // The window is marked before it is shown, and so before the user can reach it.
        ws_mark_modal(ctl.hwnd);
        show_first_time(ctl);
        FN_SendTabInit(ctl);
        wait_until_closed(ctl);
    }
    // The active window is often the one that has just closed. Its handle is then dead, and the
    // one from before takes its place, so that usual_parent finds a parent for the next window.
    if (!ws_is_window(task.active_window))
        task.active_window = active_before;
    --task.response_windows;
    return opened;
}

// --- Sheets ------------------------------------------------------------------------------------------------

// Its stored height counts a menu bar, which the frame shows instead.
WsSize own_sheet_size(FN_CTLDATA& ctl) {
    const bool has_menu = !ctl.data<FN_WINDOW_DATA>().menu_name.empty();
    WsSize size = FN_RealWindowSize({ctl.width, ctl.height}, ctl.style, ctl.exStyle, has_menu);
    // A height no greater than the menu bar's is left alone, so that the result can't fall to 0 or
    // below.
    if (has_menu && size.height > WS_MENU_BAR_HEIGHT)
        size.height -= WS_MENU_BAR_HEIGHT;
    return size;
}

// Fills in the place and the opening state of a sheet. It changes the creation record, so it has
// to run before the record is sent.
void arrange(FN_CTLDATA& ctl, enums::arrangeopen arrangement, WsWindow client, WsCreation& creation) {
    using enum enums::arrangeopen;
    constexpr WsPoint NEXT_PLACE = {WS_DEFAULT_PLACE, WS_DEFAULT_PLACE};
    const auto state = ctl.fields().choice<enums::windowstate>(fields::window::windowstate);
    if (arrangement == cascaded || arrangement == layered) {
        // A layered sheet covers the client's whole area. A cascaded one gets the next default
        // place and an empty size.
        creation.rect = arrangement == layered ? ws_client_rect(client) : WsRect::at(NEXT_PLACE, {});
        // The field is reset to agree with the sheet, which opens neither minimized nor maximized
        // in these arrangements, whatever was stored.
        ctl.fields().set_choice(fields::window::windowstate, enums::windowstate::normal);
    } else {
        creation.rect = WsRect::at(NEXT_PLACE, own_sheet_size(ctl));
        // A sheet doesn't go through show_command, so its state must travel as a style bit.
        creation.style |= state == enums::windowstate::minimized   ? WS_MINIMIZE
                          : state == enums::windowstate::maximized ? WS_MAXIMIZE
                                                                   : 0;
    }
}

uint32_t allowed_docking(const FN_CTLDATA& ctl) {
    // The option is the index: 0 allows all three places, and 2 allows docking alone.
    constexpr uint32_t BY_OPTION[] = {
        UIS_MAY_DOCK | UIS_MAY_BE_DOCUMENT | UIS_MAY_FLOAT,
        UIS_MAY_BE_DOCUMENT,
        UIS_MAY_DOCK,
        UIS_MAY_FLOAT,
        UIS_MAY_DOCK | UIS_MAY_BE_DOCUMENT,
        UIS_MAY_BE_DOCUMENT | UIS_MAY_FLOAT,
        UIS_MAY_DOCK | UIS_MAY_FLOAT,
    };
    // A negative option becomes a very large unsigned number, so it fails the range test just as 7
    // does, and nothing is allowed.
    const uint32_t option = ctl.fields().integer(fields::window::windowdockoptions);
    return option < std::size(BY_OPTION) ? BY_OPTION[option] : 0;
}

void create_sheet(FN_WINDOW_CREATION& record, const FN_SHEET_PLACE& place, bool shown) {
    FN_CTLDATA& ctl = *record.ctl;
    // An MDI child can't be a popup. WS_VISIBLE is held back when an animation is to show the
    // sheet, since there would be nothing left to animate.
    ctl.style = (ctl.style & ~(WS_POPUP | WS_VISIBLE)) | (shown ? WS_VISIBLE : 0);
    ctl.exStyle |= WS_EX_MDICHILD;
    // The record goes along as the creation parameter, which ties the new window to its
    // descriptor.
    WsCreation creation = {
        .class_name = FN_WINDOW_CLASS,
        .title = ctl.text,
        .parameter = &record,
        .style = ctl.style,
        .ex_style = ctl.exStyle,
        .instance = reinterpret_cast<uintptr_t>(ctl.context->taskinfo->executable),
    };
    const WsWindow client = FN_FrameClient(record.frame);
    arrange(ctl, place.arrangement, client, creation);
    const FN_WNDINFO* frame = FN_ActObjWindowInfo(record.frame);
    if (frame && frame->kind == DockingFrame) {
        UisPlacement placement = place.docking;
        placement.allowed = allowed_docking(ctl);
        // A docking frame takes the descriptor's own rectangle in place of the one from arrange,
        // though the style bits set there remain.
        creation.rect = ctl.rect();
        uis_dock_create_window(record.frame, creation, placement);
    } else {
        // No result is taken from either way of creating. FN_SheetOpen looks at the descriptor's
        // handle instead.
        ws_send(client, WM_MDICREATE, 0, ws_address(&creation));
    }
}

} // namespace

bool FN_WindowOpen(COB_THIS* ctx, OB_OBJECT* instance, WsWindow parent) {
    const FN_CTLREF ctl = ctx->taskinfo ? FN_FieldGetWN(ctx, instance) : nullptr;
    if (!ctl)
        return false;
    const FN_WNDKIND kind = FN_WindowKindOf(ctl->data<FN_WINDOW_DATA>().type);
    if (!parent)
        parent = usual_parent(ctx, kind);
    // The plug-in test may change the style, so it must come before the creation, and it runs in
    // plug-in mode only.
    if ((kind == Child && !parent) || (ctx->plugin_mode && !fit_into_plug_in(*ctl, kind)))
        return false;
    return kind == Response ? open_modal(*ctl, parent) : open_modeless(*ctl, parent);
}

bool FN_SheetOpen(COB_THIS* ctx, OB_OBJECT* instance, WsWindow frame, const FN_SHEET_PLACE& place) {
    // A sheet may be given in place of its frame, so that a script can open a sibling from within
    // a sheet.
    if (const FN_CTLREF given = FN_ActObjFromHwnd(frame); given && FN_SheetFrame(*given))
        frame = FN_SheetFrame(*given)->hwnd;
    const FN_CTLREF ctl = FN_FrameClient(frame) ? FN_FieldGetWN(ctx, instance) : nullptr;
    // The types from mdi upwards can't be opened as sheets.
    if (!ctl || ctl->data<FN_WINDOW_DATA>().type >= enums::windowtype::mdi)
        return false;

    FN_WINDOW_CREATION record = {
        .ctl = ctl, .window_list_position = place.window_list_position, .frame = frame};
    // The menu is attached before the sheet is created, with the same record that the creation
    // then uses.
    if (OB_OBJECT* menu = FN_ResetUnnamedObject(ctx, instance))
        FN_MenuAttach(ctx, menu, record);
    // This is settled before the creation, because it decides whether the sheet is created
    // visible.
    const std::optional<WsAnimation> animation = FN_WindowAnimation(*ctl, FN_ANIMATION::Open);
    // Without an instance no sheet is created, and the test of the handle below then gives false.
    if (ctl->instance)
        create_sheet(record, place, !animation);
    if (!ctl->hwnd)
        return false;

    if (animation) {
        // The sheet is still hidden here, and the animation is what shows it.
        ws_animate_window(ctl->hwnd, *animation);
        ws_bring_to_top(ctl->hwnd);
    }
    FN_WindowInfo(*ctl)->open_complete = true;
    ws_set_ex_style(ctl->hwnd, ctl->exStyle); // It has inherited some of its client's.
    // The system keeps old frame measurements until it is told of a change, so the restored style
    // would not show fully without this.
    ws_frame_changed(ctl->hwnd);
    FN_ScrollToReadingSide(ctl->hwnd);
    FN_SendTabInit(*ctl);
    return true;
}

void FN_WindowShow(COB_THIS* ctx, WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFindByHwnd(ctx, window);
    // A window whose visible field is off stays hidden, yet its opening goes on and succeeds.
    if (!ctl || !ctl->is(classes::window) || !ctl->fields().flag(fields::window::visible))
        return;
    const uint32_t command = show_command(*ctl);
    // Other commands can come only from the desktop. Such a start, for example minimized without
    // activation, gets neither animation nor transparency.
    const bool with_effects =
        command == SW_SHOW || command == SW_SHOWMAXIMIZED || command == SW_SHOWMINIMIZED;
    const auto animation = with_effects ? FN_WindowAnimation(*ctl, FN_ANIMATION::Open) : std::nullopt;
    if (with_effects)
        FN_FieldUpdateWindowTransparency(*ctl);
    if (animation)
        ws_animate_window(window, *animation);
    // This is needed after an animation, too, for that makes the window visible but doesn't
    // minimize or maximize it.
    ws_show_window(window, command);
    // With its redraw off the window would stay unpainted, so it is turned on before the update
    // below.
    if (with_effects && !ws_redraw_is_on(window))
        ws_send(window, WM_SETREDRAW, true);
    ws_update_window(window);
}

std::optional<WsAnimation> FN_WindowAnimation(const FN_CTLDATA& window, FN_ANIMATION which) {
    using enum enums::windowanimationstyle;
    const bool closes = which == FN_ANIMATION::Close;
    const auto style = window.fields().choice<enums::windowanimationstyle>(
        closes ? fields::window::closeanimation : fields::window::openanimation);
    const int32_t ms = window.fields().integer(fields::window::animationtime);
    if (style == noanimation || ms <= 0)
        return std::nullopt;
    // A topslide of 200 ms gives 0x40004 for opening. For closing AW_HIDE, 0x10000, is added,
    // which makes 0x50004.
    return WsAnimation{static_cast<uint32_t>(ms), FN_AnimationFlags(style) | (closes ? AW_HIDE : 0)};
}

uint32_t FN_AnimationFlags(enums::windowanimationstyle style) {
    // These are the flags of the Windows function AnimateWindow. Positive means from left to right
    // or from top to bottom.
    constexpr uint32_t AW_HOR_POSITIVE = 0x1;
    constexpr uint32_t AW_HOR_NEGATIVE = 0x2;
    constexpr uint32_t AW_VER_POSITIVE = 0x4;
    constexpr uint32_t AW_VER_NEGATIVE = 0x8;
    constexpr uint32_t AW_CENTER = 0x10;
    constexpr uint32_t AW_SLIDE = 0x40000;
    constexpr uint32_t AW_BLEND = 0x80000;
    using enum enums::windowanimationstyle;
    switch (style) {
    case noanimation: return 0;
    case topslide: return AW_SLIDE | AW_VER_POSITIVE;
    case bottomslide: return AW_SLIDE | AW_VER_NEGATIVE;
    case leftslide: return AW_SLIDE | AW_HOR_POSITIVE;
    case rightslide: return AW_SLIDE | AW_HOR_NEGATIVE;
    // A roll is what the system does when neither slide, centre nor blend is asked for, so the
    // direction alone is enough.
    case toproll: return AW_VER_POSITIVE;
    case bottomroll: return AW_VER_NEGATIVE;
    case leftroll: return AW_HOR_POSITIVE;
    case rightroll: return AW_HOR_NEGATIVE;
    case centeranimation: return AW_CENTER;
    default: return AW_BLEND;
    }
}
