// The window procedure of window objects. A handler that gives an answer ends the message; any other message
// goes on to the script's event for it, and from there to default processing.
#include "core/context/obcontext.h"
#include "host/creation/fncontrol.h"
#include "host/dde/fndde.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/drag/fndrag.h"
#include "host/events/fnfire.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/events/fntrig.h"
#include "host/menus/fnmenu.h"
#include "host/procedures/fnkeys.h"
#include "host/run/fnidle.h"
#include "host/run/fnpump.h"
#include "host/toolbars/fntoolbar.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnbackground.h"
#include "host/windows/fnfocus.h"
#include "host/windows/fnmicrohelp.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnscrolling.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fninplace.h"
#include "os/os_module.h"
#include "shr/files/shr_profile.h"
#include "shr/text/shr_text.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"

#include <algorithm>
#include <filesystem>

namespace {

using Answer = std::optional<intptr_t>;
using enum FN_WNDKIND;

// The parameters of WM_CHANGEUISTATE.
constexpr uintptr_t INITIALIZE_CUES = 3;
constexpr uintptr_t SHOW_FOCUS_CUES = 0x10002;

// --- Settings ----------------------------------------------------------------------------------------------

bool always_shows_focus_cues() {
    static const bool on = shr_profile_get_int(settings::focus_cues, 0);
    return on;
}

// Without this a window that isn't a main one refuses to hand the activation to a disabled window.
bool yields_to_disabled_windows() {
    static const bool on = [] {
        std::filesystem::path file = os_program_file();
        return file.has_extension() &&
               ws_low(shr_profile_read_int(file.replace_extension("ini"), settings::disabled_activation, 0));
    }();
    return on;
}

// --- Creation ----------------------------------------------------------------------------------------------

// What a response window's open event leaves uncaught is dealt with there, and not by the script that waits.
void run_first_events(FN_CTLDATA& ctl) {
    FN_FireEventTree(ctl.hwnd, events::kxm_constructor);
    const bool is_modal = FN_WindowInfo(ctl)->kind == Response;
    if (is_modal)
        ob_push_level_mark(ctl.context);
    FN_CtlTriggerEvent(ctl, events::kxm_open);
    if (is_modal)
        ob_pop_level_mark(ctl.context);
}

void create(WsWindow window, const WsCreation& creation) {
    if (const FN_CTLREF ctl = FN_WindowOnCreate(window, creation))
        run_first_events(*ctl);
    ws_send(window, WM_CHANGEUISTATE, INITIALIZE_CUES);
    if (always_shows_focus_cues())
        ws_send(window, WM_CHANGEUISTATE, SHOW_FOCUS_CUES);
}

// --- What is drawn for others ------------------------------------------------------------------------------
// The answers to WM_DRAWITEM, WM_MEASUREITEM and WM_DELETEITEM, for controls and menus alike. False leaves
// the message to default processing.

bool FN_WindowDrawItem(WsWindow window, const WsDrawItem& item) {
    if (item.type == ODT_MENU)
        return (!item.control_id || ws_is_menu(item.source)) && FN_MenuDrawItem(window, item);
    const FN_CTLREF ctl = FN_ActObjFromHwnd(item.source);
    return ctl && FN_OwnerDraw(*ctl, item);
}

bool is_picture_list(const FN_CTLREF& ctl) {
    return ctl && ctl->is(classes::picturelistbox, classes::dropdownpicturelistbox);
}

bool FN_WindowMeasureItem(WsWindow window, WsMeasureItem& item) {
    if (item.type == ODT_MENU)
        return FN_MenuMeasureItem(window, item);
    return is_picture_list(FN_ActObjFromHwnd(ws_child_by_id(window, item.control_id)));
}

bool FN_WindowDeleteItem(WsWindow, const WsDeleteItem& item) {
    return is_picture_list(FN_ActObjFromHwnd(item.source));
}

// --- One message of a registered window --------------------------------------------------------------------

class Handler {
public:
    Handler(FN_CTLDATA& descriptor, const WsMessage& taken)
        : ctl(descriptor), info(*FN_WindowInfo(ctl)), ctx(ctl.context), message(taken), window(taken.window),
          wparam(taken.wparam), lparam(taken.lparam) {}

    intptr_t run() {
        if (is_button_press() && is(Main, Child, Frame, Sheet))
            FN_ToolBarClosePopup(ctl);
        Answer answer = handle();
        if (!answer)
            answer = offer();
        if (!answer)
            answer = by_default();
        if (message.number == WM_NCDESTROY && ctl.alive())
            FN_WindowOnNcDestroy(ctl);
        return *answer;
    }

private:
    static constexpr Answer GO_ON = std::nullopt;
    static Answer unless_zero(intptr_t result) { return result ? Answer(result) : GO_ON; }

    template <class... Kinds>
    bool is(Kinds... kinds) const {
        return ((info.kind == kinds) || ...);
    }

    bool is_button_press() const {
        const uint32_t number = message.number;
        return number == WM_LBUTTONDOWN || number == WM_RBUTTONDOWN || number == WM_MBUTTONDOWN ||
               number == WM_NCLBUTTONDOWN || number == WM_NCRBUTTONDOWN || number == WM_NCMBUTTONDOWN;
    }

    intptr_t fire(uint32_t event) {
        FN_CtlTriggerEvent(ctl, event, wparam, lparam);
        return 0;
    }
    Answer offer() { return FN_WndFireMessageEvent(ctl, message, FN_MessageEvent(message.number)); }
    intptr_t by_default() { return FN_WndProc(window, message.number, wparam, lparam); }

    template <class Record>
    Answer with_record(bool (*take)(WsWindow, Record&)) {
        return unless_zero(ws_take<Record>(lparam, [&](Record& record) { return take(window, record); }));
    }

    Answer handle() {
        switch (message.number) {
        // Life.
        case WM_CLOSE: return info.destroying ? 0 : FN_WindowClose(ctl) ? by_default() : 1;
        case WM_QUERYENDSESSION: return FN_WindowCloseQuery(ctl, message) ? Answer(0) : GO_ON;
        case WM_ENDSESSION:
            if (wparam)
                FN_WindowEndSession(ctl);
            break;
        case WM_DESTROY: destroy(); break;

        // Place and state.
        case WM_MOVE:
        case UIS_WM_MOVED: FN_CtlStorePosition(ctl, fields::window::x); break;
        case WM_SIZE: resize(); return info.is_sheet() ? by_default() : 0;
        case WM_SHOWWINDOW:
            FN_CtlStoreVisible(ctl, wparam);
            fire(wparam ? events::kxm_showwindow : events::kxm_hidewindow);
            return by_default();
        case WM_ENABLE:
            if (is(Sheet))
                ws_send(ws_parent(window), WM_MDIREFRESHMENU);
            break;
        case UIS_WM_STATE_CHANGED:
            ctl.fields().set_choice(fields::window::windowdockstate, uis_dock_window_state(window));
            return 0;
        case WM_HSCROLL:
        case WM_VSCROLL:
            if (lparam)
                return FN_CtlCommandNotify(message);
            FN_WindowScroll(window, message.number == WM_HSCROLL ? WsBar::Horizontal : WsBar::Vertical,
                            wparam);
            break;
        case WM_MOUSEWHEEL:
            if (FN_WindowWheel(window, wparam))
                return 0;
            break;

        // Activation and focus.
        case WM_ACTIVATE:
            if (!info.destroying && !is(Child))
                activate(ws_low(wparam) != WA_INACTIVE);
            return 0;
        case WM_NCACTIVATE: return activate_caption(wparam);
        case WM_MDIACTIVATE: activate_sheet(); break;
        case FN_WM_SHEET_ACTIVATE: FN_SheetActivate(ctl, lparam); return 0;
        case WM_CHOOSEFOCUS: return FN_ChooseFocus(ctl);
        case WM_SETFOCUS: FN_RestoreFocus(ctl); break;
        case FN_WM_SET_FOCUS: ws_pass_focus(wparam); return 0;
        case WM_INPUTLANGCHANGEREQUEST:
            if (ws_is_descendant(ws_focus(), window))
                ws_send(ws_focus(), message.number, wparam, lparam);
            break;

        // Painting.
        case WM_PAINT: paint(WsPaint(window).dc()); break;
        case WM_PRINTCLIENT: return print();
        case WM_ERASEBKGND: return unless_zero(ws_is_minimized(window) || FN_WndEraseBkgnd(ctl, wparam));
        case WM_SETCURSOR: return unless_zero(FN_WindowSetCursor(window, lparam));
        case WM_QUERYDRAGICON: return OsHandle{ctl.bigIcon};
        case FN_WM_PAINT_BACKGROUND: FN_PaintBehindControl(window, lparam, wparam); break;
        case FN_WM_REDRAWN: FN_RefreshControlsAbove(window, wparam); break;
        case WM_SYSCOLORCHANGE: follow_system_colors(); break;
        case WM_SETTINGCHANGE:
            FN_ActObjBroadcast(ctx, classes::editmask, message);
            ws_redraw_window(window,
                             RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN | RDW_UPDATENOW | RDW_FRAME);
            break;
        case WM_QUERYNEWPALETTE:
        case WM_PALETTECHANGED: return pass_palette_on();

        // What controls ask and report.
        case WM_COMMAND: return command();
        case WM_NOTIFY: return unless_zero(FN_CtlNotify(message));
        case WM_DRAWITEM:
            if (const Answer scripted = offer())
                return scripted;
            return with_record(FN_WindowDrawItem);
        case WM_MEASUREITEM: return with_record(FN_WindowMeasureItem);
        case WM_DELETEITEM: return with_record(FN_WindowDeleteItem);
        case WM_CTLCOLORMSGBOX:
        case WM_CTLCOLOREDIT:
        case WM_CTLCOLORLISTBOX:
        case WM_CTLCOLORBTN:
        case WM_CTLCOLORDLG:
        case WM_CTLCOLORSCROLLBAR:
        case WM_CTLCOLORSTATIC: return unless_zero(FN_CtlColorMessage(0, lparam, wparam));
        case WM_PARENTNOTIFY:
            if (ws_low(wparam) == WM_LBUTTONDOWN &&
                !FN_OleInPlaceContains(ctx, ws_client_to_screen(window, ws_unpack_point(lparam))))
                deactivate_ole();
            break;
        case WM_HELP:
            return ws_take<const WsHelpInfo>(lparam, [&](auto& info) { return help(info); }) ? Answer(0)
                                                                                             : GO_ON;
        case WM_GETOBJECT: FN_AccessibleAnnotate(window, lparam); break;

        // Menus.
        case WM_SYSCOMMAND: return system_command();
        case WM_INITMENUPOPUP: return ws_high(lparam) ? GO_ON : Answer(FN_WindowMenuMessage(message));
        case WM_MENUSELECT:
            if (const Answer scripted = offer())
                return scripted;
            return FN_WindowMenuMessage(message);
        case WM_MENUCHAR:
            if (const auto position = lparam ? FN_MenuFindMnemonic(lparam, ws_low(wparam)) : std::nullopt)
                return ws_pack(*position, MNC_EXECUTE);
            break;
        case FN_WM_DESTROY_MENU_BAR: ws_draw_menu_bar(window); break;
        case FN_WM_DESTROY_MENU: ws_destroy_menu(lparam); break;

        // Keys.
        case WM_KEYDOWN:
            fire(events::kxm_keydown);
            FN_RecordActivityTime(ctx);
            return (has_keys_itself() && FN_TabKey(ctl, wparam)) || FN_DefaultButtonKey(ctl, wparam);
        case WM_SYSKEYDOWN:
            fire(events::kxm_syskeydown);
            FN_RecordActivityTime(ctx);
            ctl.send(WM_CHANGEUISTATE, INITIALIZE_CUES);
            break;
        case WM_SYSCHAR: return unless_zero(FN_MnemonicDispatch(ctl, wparam));

        // The mouse.
        case WM_MOUSEMOVE:
            fire(events::kxm_mousemove);
            note_mouse_move();
            return 0;
        case WM_NCMOUSEMOVE: note_mouse_move(); break;
        case WM_LBUTTONDOWN:
            FN_RecordActivityTime(ctx);
            FN_CloseDropDowns(window);
            fire(events::kxm_lbuttondown);
            deactivate_ole();
            return 0;
        case WM_LBUTTONUP: fire(events::kxm_lbuttonup); return fire(events::kxm_lbuttonclk);
        case WM_LBUTTONDBLCLK: return fire(events::kxm_lbuttondblclk);
        case WM_RBUTTONDOWN:
            fire(events::kxm_rbuttondown);
            FN_RecordActivityTime(ctx);
            return 0;
        case WM_NCLBUTTONDOWN:
            FN_RecordActivityTime(ctx);
            FN_CloseDropDowns(window);
            break;
        case WM_MBUTTONDOWN:
        case WM_NCMBUTTONDOWN:
        case WM_NCRBUTTONDOWN: FN_RecordActivityTime(ctx); break;
        case FN_WM_FIRST_DRAG: return fire(events::kxm_dragdrop);
        case FN_WM_FIRST_DRAG + 1: return fire(events::kxm_dragenter);
        case FN_WM_FIRST_DRAG + 2: return fire(events::kxm_dragleave);
        case FN_WM_LAST_DRAG: return fire(events::kxm_dragwithin);

        // What comes later.
        case WM_TIMER: return fire(events::kxm_timer);
        case FN_WM_POSTED_EVENT: fnHandleTriggerEventMsg(lparam); return 0;
        case FN_WM_POSTED_ROUTINE: return 0; // It has only woken the loop.

        default: return exchange_data();
        }
        return GO_ON;
    }

    // --- Life, place and state -----------------------------------------------------------------------------

    void destroy() {
        FN_FireEventTree(window, events::kxm_destructor);
        FN_ToolBarDestroyWindowGroups(ctl);
        ctl.send(WM_SETICON, ICON_BIG);
        ctl.send(WM_SETICON, ICON_SMALL);
    }

    void resize() {
        FN_CtlStoreWindowState(ctl, wparam);
        FN_CtlStoreSize(ctl, fields::window::width);
        if (!info.setting_menu)
            fire(events::kxm_size);
        if (wparam == SIZE_MINIMIZED || !ctl.alive())
            return;
        if (info.is_frame())
            FN_FrameResized(ctl);
        else if (!FN_ToolBarLayOut(ctl) && !is(Main))
            FN_OleResizeBorder(ctx, FN_OLE_HOST::Document);
        FN_SetScrollRanges(window);
    }

    // --- Activation ----------------------------------------------------------------------------------------

    void activate(bool active) {
        if (is(Frame))
            FN_OleWindowActivated(ctx, window, FN_OLE_HOST::Frame, active);
        if (!active) {
            FN_DragAbort(ctx);
            fire(events::kxm_deactivate);
            return;
        }
        FN_WindowActivated(ctl);
        fire(events::kxm_activate);
        ws_update_window(window); // It is seen before its controls hear of the focus.
        FN_ModalDisableOthers(window);
    }

    // Otherwise the key comes from one of its controls.
    bool has_keys_itself() const { return !ws_is_descendant(ws_focus(), window); }

    // Windows inside another one learn of their activation by their caption alone.
    intptr_t activate_caption(bool active) {
        if (!active && !is(Main, Frame) && ws_style(lparam) & WS_DISABLED && !yields_to_disabled_windows())
            return 0;
        const intptr_t answer = by_default();
        if (is(Child, Sheet, DockableSheet) && !info.destroying) {
            // The window of a floating sheet is no object, so its frame counts as activated, and has the
            // shortcuts.
            if (const FN_CTLREF frame = active && is(DockableSheet) ? FN_SheetFrame(ctl) : nullptr)
                FN_WindowActivated(*frame);
            fire(active ? events::kxm_activate : events::kxm_deactivate);
            if (active && FN_IsHosted(window)) {
                FN_WindowActivated(ctl);
                FN_RestoreFocus(ctl);
            }
        }
        if (is(Main, Frame, DockingFrame, DockableSheet))
            FN_WindowToolBarActivate(ctl, active);
        return answer;
    }

    void activate_sheet() {
        const auto activated = static_cast<WsWindow>(lparam);
        FN_SheetActivate(ctl, activated);
        if (activated == window)
            FN_RestoreFocus(ctl);
    }

    void deactivate_ole() {
        FN_RowboardOleDeactivate(ctx, window);
        FN_OleDeactivateInPlace(ctx, window);
    }

    // --- Painting ------------------------------------------------------------------------------------------

    void paint(WsDc dc) {
        if (ws_is_minimized(window))
            FN_PaintIconic(window, dc);
        else
            FN_PaintDrawObjects(window, dc);
    }

    // Default processing would erase what has just been drawn, so that is done first.
    Answer print() {
        if (!wparam)
            return GO_ON;
        if (lparam & PRF_ERASEBKGND)
            ctl.send(WM_ERASEBKGND, wparam);
        paint(wparam);
        lparam &= ~intptr_t{PRF_ERASEBKGND};
        return GO_ON;
    }

    void follow_system_colors() {
        FN_CtlResCreate(ctl);
        FN_MenuApplyColors(window);
        FN_ToolBarApplyColors(ctl);
        for (uint32_t index = 0; is(DockingFrame) && index < UisAppearance().size(); index++) {
            const uint32_t field = UIS_FIRST_APPEARANCE_FIELD + index;
            uis_dockframe_set_field(window, field, FN_DockingValue(ctl.fields(), field));
        }
        for (const WsWindow child : ws_children(window)) {
            FN_MenuApplyColors(child);
            ws_send(child, message.number, wparam, lparam);
        }
    }

    Answer pass_palette_on() {
        const bool is_query = message.number == WM_QUERYNEWPALETTE;
        if (!info.is_frame())
            return unless_zero((is_query || wparam != window) && FN_SendToDescendants(window, message));
        const WsWindow sheet = FN_ActiveSheet(window);
        if (is_query && ws_send(sheet, WM_QUERYNEWPALETTE))
            return 1;
        FN_SendToSheets(FN_FrameClient(window), is_query ? WsMessage{0, WM_PALETTECHANGED, sheet} : message);
        return GO_ON;
    }

    // --- Commands ------------------------------------------------------------------------------------------

    // What the menu has covered is painted before its script runs, which may take long. It is erased first,
    // since the smoothed edges of drawing objects grow darker when they are painted over.
    Answer command() {
        if (!lparam)
            ws_redraw_window(window, RDW_INVALIDATE | RDW_ERASE | RDW_UPDATENOW | RDW_FRAME);
        const intptr_t result = lparam ? FN_CtlCommandNotify(message) : FN_WindowMenuMessage(message);
        if (!always_shows_focus_cues())
            ctl.send(WM_CHANGEUISTATE, INITIALIZE_CUES);
        return unless_zero(result);
    }

    Answer system_command() {
        switch (wparam & SC_MASK) {
        case SC_CLOSE: FN_MessageClearParms(ctx); break;
        case SC_KEYMENU:
            if (ws_is_minimized(window) && !(ws_style(window) & WS_SYSMENU)) {
                ws_show_window(window, SW_RESTORE);
                return 0;
            }
        }
        return GO_ON;
    }

    bool help(const WsHelpInfo& about) {
        const intptr_t point = ws_pack(about.mouse);
        if (about.kind == HELPINFO_MENUITEM) {
            OB_OBJECT* item = FN_MenuItemForHelp(ctl, about.id, about.handle);
            return FN_TriggerEventByToken(ctx, item, 0, point, events::kxm_help).ran();
        }
        const FN_CTLREF asked = FN_NearestControl(about.handle);
        return asked && FN_CtlTriggerEvent(*asked, events::kxm_help, 0, point).ran();
    }

    void note_mouse_move() {
        if (FN_IsRealCtlMouseMove(ctx, message))
            FN_RecordActivityTime(ctx);
    }

    Answer exchange_data() {
        const uint32_t number = message.number;
        if (number < WM_DDE_INITIATE || number > WM_DDE_EXECUTE)
            return GO_ON;
        FN_DdeOnMessage(ctl, message);
        return number == WM_DDE_INITIATE || number == WM_DDE_TERMINATE || number == WM_DDE_ACK ? GO_ON
                                                                                               : Answer(0);
    }

    FN_CTLDATA& ctl;
    FN_WNDINFO& info;
    COB_THIS* const ctx;
    const WsMessage& message;
    const WsWindow window;
    const uintptr_t wparam;
    intptr_t lparam;
};

} // namespace

intptr_t FN_WindowWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (const FN_CTLREF ctl = FN_ActObjFromHwnd(window); ctl && ctl->is(classes::window))
        return Handler(*ctl, {window, number, wparam, lparam}).run();
    const auto* creation = number == WM_CREATE ? ws_record<const WsCreation>(lparam) : nullptr;
    if (!creation)
        return FN_WndProc(window, number, wparam, lparam);
    create(window, *creation);
    return 0;
}

intptr_t FN_WndProc(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number == WM_COMMAND && lparam && !ws_is_window(lparam))
        return 0;
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    if (info && info->kind == DockingFrame)
        return uis_default_frame_proc(window, number, wparam, lparam);
    if (info && info->kind == DockableSheet)
        return uis_default_sheet_proc(window, number, wparam, lparam);
    if (info && info->is_frame())
        return ws_default_frame_proc(window, FN_FrameClient(window), number, wparam, lparam);
    if (info && info->is_sheet())
        return ws_default_sheet_proc(window, number, wparam, lparam);
    return ws_default_proc(window, number, wparam, lparam);
}
