// The procedures of edits, list boxes and drop-down lists.
#include "controls/drawn/fntranslucent.h"
#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnprocedures.h"
#include "host/procedures/fnroad.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnfocus.h"
#include "numbers/fields.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr uint32_t INPUT_MODE = fields::singlelineedit::init_imemode;
static_assert(INPUT_MODE == fields::multilineedit::init_imemode &&
              INPUT_MODE == fields::dropdownlistbox::init_imemode);

// The characters of these keys have the keys' numbers.
bool types(const FN_CTLMESSAGE& message, uint32_t key) {
    return message.number == WM_CHAR && message.wparam == key;
}

bool is_stroke_of(const FN_CTLMESSAGE& message, uint32_t key) {
    return message.wparam == key &&
           (message.number == WM_KEYDOWN || message.number == WM_KEYUP || message.number == WM_CHAR);
}

// --- Edits -------------------------------------------------------------------------------------------------

// The window sees every key first, also those that would change a text which is only for display.
FN_ANSWER any_edit(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (message.is_key(VK_RETURN))
        FN_NotifyModified(ctl, ctl.hwnd, FN_EN_MODIFIED);
    if ((message.number != WM_KEYDOWN && message.number != WM_CHAR) || !ctl.data<FN_EDIT_DATA>().display_only)
        return std::nullopt;

    const bool with_control = ws_key_is_down(VK_CONTROL);
    if (message.is_key(VK_BACK) || message.is_key(VK_DELETE) ||
        (message.is_key(VK_INSERT) && !with_control)) {
        FN_CtlCommonMessage(message);
        return 0;
    }
    if (message.number == WM_KEYDOWN)
        return std::nullopt;
    if (!with_control)
        ws_beep();
    return 0;
}

FN_ANSWER single_line_edit(const FN_CTLMESSAGE& message) {
    if (types(message, VK_TAB) || types(message, VK_RETURN) || types(message, VK_ESCAPE))
        return 0;
    return any_edit(message);
}

FN_ANSWER edit_mask(const FN_CTLMESSAGE& message) {
    const bool drops_calendar = message.number == WM_SYSKEYDOWN && message.wparam == VK_DOWN &&
                                message.ctl.data<FN_EDIT_MASK_DATA>().drop_down_calendar;
    if (drops_calendar)
        return FN_CtlDefaultPath(message);
    if (message.number != WM_SETTEXT)
        return single_line_edit(message);
    FN_CtlStoreText(message.ctl, std::u16string(ws_text(message.lparam)));
    const intptr_t answer = FN_CtlDefaultPath(message);
    message.ctl.send(EM_SETMODIFY, true);
    return answer;
}

// In a text of many lines Enter is the default button's, if there is one, and Tab needs Ctrl.
FN_ANSWER keys_of_many_lines(const FN_CTLMESSAGE& message) {
    if (ws_key_is_down(VK_CONTROL))
        return std::nullopt;
    if (types(message, VK_TAB))
        return 0;
    if (!is_stroke_of(message, VK_RETURN) || !FN_WindowHasDefaultButton(message.window))
        return std::nullopt;
    if (message.number == WM_KEYDOWN)
        FN_CtlCommonMessage(message);
    return 0;
}

FN_ANSWER multi_line_edit(const FN_CTLMESSAGE& message) {
    const bool keeps_enter =
        is_stroke_of(message, VK_RETURN) && message.ctl.data<FN_EDIT_DATA>().ignore_default_button;
    if (const FN_ANSWER answer =
            message.number == WM_CHAR && !keeps_enter ? keys_of_many_lines(message) : std::nullopt)
        return answer;
    if (const FN_ANSWER answer = any_edit(message))
        return answer;
    return keeps_enter ? FN_CtlDefaultPath(message) : keys_of_many_lines(message);
}

FN_ANSWER rich_text_edit(const FN_CTLMESSAGE& message) {
    constexpr uint32_t INPUT_MODE_WAS_RESET = ws_pack(0xCA0, 35); // The engine's input child reports it.
    FN_CTLDATA& ctl = message.ctl;
    if (message.number == WM_SETFOCUS) {
        const FN_WNDINFO* window = FN_ActObjWindowInfo(ctl.owner);
        if (window && window->kind == FN_WNDKIND::Sheet)
            ws_send(ws_parent(ctl.owner), WM_MDIACTIVATE, ctl.owner);
    } else if (message.number == WM_KILLFOCUS) {
        FN_NotifyParent(ctl, FN_REN_MODIFIED);
    } else if (message.number == WM_COMMAND && message.wparam == INPUT_MODE_WAS_RESET) {
        FN_CtlApplyImeMode(ctl.hwnd, fields::richtextedit::init_imemode);
    }
    return keys_of_many_lines(message);
}

// --- Lists -------------------------------------------------------------------------------------------------

// It lies in the class extension. Measuring all items waits for the next painting, so that filling a list
// doesn't do it for each.
struct WidestItem {
    bool is_stale = false;
};

void keep_width(const FN_CTLMESSAGE& message, bool changes_items, void (*measure)(FN_CTLDATA&)) {
    FN_CTLDATA& ctl = message.ctl;
    if (changes_items && ctl.style & WS_HSCROLL && !std::exchange(ctl.state<WidestItem>().is_stale, true))
        ws_invalidate(ctl.hwnd);
    else if (message.number == WM_PAINT && std::exchange(ctl.state<WidestItem>().is_stale, false))
        measure(ctl);
}

FN_ANSWER list_box(const FN_CTLMESSAGE& message) {
    keep_width(message, message.number >= LB_ADDSTRING && message.number <= LB_DELETESTRING,
               FN_ListBoxSetHorizontalExtent);
    return std::nullopt;
}

// These keys work the list, and never reach the window.
bool is_list_key(const FN_CTLMESSAGE& message) {
    if (message.number != WM_KEYDOWN && message.number != WM_SYSKEYDOWN)
        return false;
    if (message.is_key(VK_RETURN) || message.is_key(VK_ESCAPE))
        return message.ctl.send(CB_GETDROPPEDSTATE);
    return message.wparam == VK_UP || message.wparam == VK_DOWN;
}

FN_ANSWER drop_down(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    const uint32_t number = message.number;
    keep_width(message, number == CB_ADDSTRING || number == CB_INSERTSTRING || number == CB_DELETESTRING,
               FN_DropDownSetWidth);
    if (is_list_key(message) || number == WM_SIZE) // Its height in the field counts the list too.
        return FN_CtlDefaultPath(message);
    if (message.asks_for_colors())
        return FN_UnlessZero(FN_CtlColorMessage(ctl.hwnd, message.lparam, message.dc()));

    switch (number) {
    case CB_SETCURSEL: FN_CtlStoreItemText(ctl, static_cast<int32_t>(message.wparam)); break;
    case CB_SELECTSTRING: {
        const intptr_t found = FN_CtlDefaultPath(message);
        FN_CtlStoreItemText(ctl, static_cast<int32_t>(found));
        return found;
    }
    case WM_PARENTNOTIFY: FN_CtlCommonMessage(message.as(ws_low(message.wparam), 0, message.lparam)); break;
    case WM_MOUSELEAVE: return (ctl.style & CBS_TYPEMASK) == CBS_SIMPLE ? FN_ANSWER(0) : std::nullopt;
    }
    return std::nullopt;
}

// --- The parts of a drop-down list -------------------------------------------------------------------------

// The same mouse message, as the drop-down list itself would have got it.
FN_CTLMESSAGE for_the_whole(const FN_CTLMESSAGE& message) {
    const WsPoint point = ws_map_point(message.window, message.ctl.hwnd, message.mouse());
    return {{message.ctl.hwnd, message.number, message.wparam, ws_pack(point)},
            message.ctl,
            nullptr, // The part's own procedure does all that is due.
            FN_MESSAGE_MAP::DropDown};
}

// True when the message is used up.
bool any_part(const FN_CTLMESSAGE& message) {
    if (message.number == WM_GETOBJECT)
        FN_AccessibleAnnotate(message.ctl.hwnd, message.lparam);
    if (message.number < WM_MOUSEMOVE || message.number > WM_MBUTTONDBLCLK)
        return false;
    const FN_CTLMESSAGE whole = for_the_whole(message);
    if (FN_CtlCommonMessage(whole))
        return true;
    if (message.number == WM_MOUSEMOVE)
        FN_CtlDefaultPath(whole);
    return false;
}

bool edit_part(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    if (message.is_key(VK_RETURN) || message.number == WM_KILLFOCUS)
        FN_NotifyModified(ctl, message.window, FN_CBN_MODIFIED);
    switch (message.number) {
    case WM_SETFOCUS:
        FN_SetRememberedControl(ctl.hwnd);
        FN_CtlApplyImeMode(ctl.hwnd, INPUT_MODE);
        return false;
    case WM_CHAR: return types(message, VK_TAB) || types(message, VK_RETURN);
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
    case WM_SYSCHAR: return !is_list_key(message) && FN_CtlCommonMessage(message);
    case WM_PAINT:
        if (ctl.transparency < 1 || ws_focus() == message.window)
            return false;
        FN_PaintTranslucentText(ctl, message.window, message.dc());
        return true;
    default: return any_part(message);
    }
}

intptr_t part_procedure(const WsMessage& given, WsWindow whole, WsWindowProc FN_DROP_DOWN_PROCEDURES::*saved,
                        bool (*uses_up)(const FN_CTLMESSAGE&)) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(whole);
    if (!ctl)
        return FN_CallOldWndProc(ws_window_class(given.window).value_or(WsClass{}).procedure, given);
    const FN_CTLMESSAGE message = {given, *ctl, ctl->state<FN_DROP_DOWN_PROCEDURES>().*saved};
    return uses_up(message) ? 0 : message.pass_on();
}

// It is dropped in another place than the rest, and over all controls.
bool list_part(const FN_CTLMESSAGE& message) {
    if (message.number == WM_ERASEBKGND && FN_IsTransparent(message.ctl.backColor))
        message.ctl.state<FN_BACKDROP>().list_brush = FN_CreateBackdropBrush(message.window);
    return any_part(message);
}

constexpr FN_MESSAGE_MAP EDIT_MAP = FN_MESSAGE_MAP::Edit;

} // namespace

intptr_t FN_DropDownEditWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return part_procedure({window, number, wparam, lparam}, ws_parent(window), &FN_DROP_DOWN_PROCEDURES::edit,
                          edit_part);
}

intptr_t FN_DropDownListWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return part_procedure({window, number, wparam, lparam}, ws_combo_of_list(window),
                          &FN_DROP_DOWN_PROCEDURES::list, list_part);
}

// clang-format off
FN_CONTROL_PROCEDURE(FN_SingleLineEditWnd, .own_way = single_line_edit, .map = EDIT_MAP, .fading = FN_FADING::Text,
                     .erasing = FN_ERASING::WithBackdrop, .input_mode_field = INPUT_MODE)
FN_CONTROL_PROCEDURE(FN_MultiLineEditWnd, .own_way = multi_line_edit, .map = EDIT_MAP,
                     .fading = FN_FADING::OverBrush, .erasing = FN_ERASING::WithBackdrop,
                     .input_mode_field = INPUT_MODE)
FN_CONTROL_PROCEDURE(FN_EditMaskWnd, .own_way = edit_mask, .map = EDIT_MAP, .fading = FN_FADING::OverBrush,
                     .erasing = FN_ERASING::WithBackdrop, .input_mode_field = INPUT_MODE)
FN_CONTROL_PROCEDURE(FN_RichTextEditWnd, .own_way = rich_text_edit,
                     .input_mode_field = fields::richtextedit::init_imemode)
FN_CONTROL_PROCEDURE(FN_ListBoxWnd, .own_way = list_box, .map = FN_MESSAGE_MAP::ListBox,
                     .fading = FN_FADING::OverParent, .erasing = FN_ERASING::WithBackdrop)
FN_CONTROL_PROCEDURE(FN_DropDownMainWnd, .own_way = drop_down, .map = FN_MESSAGE_MAP::DropDown,
                     .erasing = FN_ERASING::WithBackdrop)
// clang-format on
