#include "host/events/fnnotify.h"

#include "controls/dates/fncalendar.h"
#include "controls/drag/fndrag.h"
#include "controls/tabs/fntab.h"
#include "controls/toolbars/fntoolbar.h"
#include "controls/views/fnlistview.h"
#include "controls/views/fntreeview.h"
#include "host/creation/fncontrol.h"
#include "host/events/fnfire.h"
#include "host/events/fnstore.h"
#include "host/events/fntrig.h"
#include "host/procedures/fnkeys.h"
#include "host/procedures/fnradio.h"
#include "host/run/fnsession.h"
#include "host/windows/fnactobj.h"
#include "native/extensions/kxvisual.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/fnolewindow.h"
#include "os/os_desktop.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_scroll.h"

using namespace events;

namespace {

// A visual class of an extension module maps its notifications itself, as far as it knows them.
uint32_t native_event(FN_CTLDATA& ctl, const WsMessage& message) {
    if (!FN_IsNativeUserObject(ctl))
        return FN_UNMAPPED;
    auto* object = static_cast<IKX_NativeObject*>(ob_get_underlying_object(ctl.context, ctl.instance.get()));
    return ObVexaGetEventID(object, message.window, message.number, message.wparam, message.lparam);
}

bool can_fire(const FN_CTLDATA& ctl) {
    return ctl.instance && !FN_RtSuspended(ctl.context);
}

int32_t fire(const FN_CTLDATA& ctl, const WsMessage& message, uint32_t event) {
    FN_ResetMessageResult(ctl.context);
    return FN_CtlTriggerEvent(ctl, event, message.wparam, message.lparam).value;
}

void repaint_if_transparent(const FN_CTLDATA& ctl) {
    if (FN_IsTransparent(ctl.backColor))
        ws_invalidate(ctl.hwnd);
}

// --- Commands ----------------------------------------------------------------------------------------------

uint16_t code_of(const WsMessage& message) {
    return message.number == WM_COMMAND ? ws_high(message.wparam) : ws_low(message.wparam);
}

// What a code asks of the engine, whether it has an event or not.
void serve_code(FN_CTLDATA& ctl, const WsMessage& message) {
    constexpr uint16_t MASK_IS_FULL = 0x0903;
    const uint16_t code = code_of(message);
    if (ctl.kind == FN_CTLKIND::Edit && code == EN_KILLFOCUS) {
        FN_NotifyModified(ctl, ctl.hwnd, FN_EN_MODIFIED);
    } else if (ctl.is(classes::editmask) && code == MASK_IS_FULL) {
        ws_set_key_down(VK_SHIFT, false);
        FN_PostToWindowThread(ctl.hwnd, WM_KEYDOWN, VK_TAB);
    } else if (ctl.kind == FN_CTLKIND::ListView && code == FN_DRAG_CODES) {
        FN_ListViewDragMoveItems(ctl);
    } else if (ctl.kind == FN_CTLKIND::Rowboard && code == FN_RBN_MNEMONIC) {
        if (FN_MnemonicDispatch(ctl, static_cast<char16_t>(ctl.send(FN_RBM_PENDING_MNEMONIC))))
            FN_RowboardSetActionCode(ctl, 1);
    } else if (ctl.kind == FN_CTLKIND::Rowboard && code >= FN_RBN_FIRST_OLE && code <= FN_RBN_LAST_OLE) {
        FN_RowboardOleNotify(ctl, code);
    }
}

void store_drop_down(FN_CTLDATA& ctl, uint16_t code) {
    if (code == CBN_SELCHANGE)
        FN_CtlStoreItemText(ctl, ctl.send(CB_GETCURSEL));
    if (code == CBN_EDITUPDATE)
        repaint_if_transparent(ctl);
    if (code == CBN_EDITCHANGE || code == CBN_EDITUPDATE)
        FN_CtlStoreText(ctl, ws_window_text(ctl.hwnd));
}

void store_edit(FN_CTLDATA& ctl) {
    if (!ctl.is(classes::editmask))
        repaint_if_transparent(ctl);
    ctl.text = ws_window_text(ctl.hwnd);
    FN_CtlStoreText(ctl, ctl.text);
}

void store_ink_edit(FN_CTLDATA& ctl) {
    const std::u16string text = ws_window_text(ws_first_child(ctl.hwnd));
    ctl.fields().set_text(fields::inkedit::text, text);
}

void store_slider(FN_CTLDATA& ctl, const WsMessage& message) {
    if (message.number == WM_COMMAND)
        return;
    const uint16_t code = ws_low(message.wparam);
    const bool by_thumb = code == SB_THUMBPOSITION || code == SB_THUMBTRACK;
    const auto position = static_cast<int16_t>(ws_high(message.wparam));
    if (ctl.is(classes::htrackbar, classes::vtrackbar)) {
        if (code != SB_ENDSCROLL) {
            const intptr_t reached = by_thumb ? position : ctl.send(TBM_GETPOS);
            ctl.fields().set_integer(fields::htrackbar::position, reached);
        }
    } else if (by_thumb) {
        ctl.fields().set_integer(fields::hscrollbar::position, position);
        if (code == SB_THUMBTRACK)
            ws_set_scroll_position(ctl.hwnd, WsBar::Control, position);
    }
}

// The script is to find the control's state in its fields.
void FN_CtlBeforeNotify(FN_CTLDATA& ctl, const WsMessage& message) {
    const uint16_t code = code_of(message);
    if (ctl.kind == FN_CTLKIND::DropDown)
        store_drop_down(ctl, code);
    else if (ctl.kind == FN_CTLKIND::Edit && code == EN_UPDATE)
        store_edit(ctl);
    else if (ctl.kind == FN_CTLKIND::InkEdit && code == EN_CHANGE)
        store_ink_edit(ctl);
    else if (ctl.kind == FN_CTLKIND::Slider)
        store_slider(ctl, message);
    else if (ctl.is(classes::radiobutton) && code == BN_CLICKED)
        FN_RadioGroupCheck(ctl);
}

// A result other than 0 takes the place of the event's.
int32_t FN_CtlAfterNotify(FN_CTLDATA& ctl, const WsMessage& message, uint32_t event) {
    if (event == kxm_cbnselchange)
        return FN_CtlTriggerEvent(ctl, kxm_cbnmodified, message.wparam, message.lparam).value;
    if (event == kxm_rbnprocessenter && ctl.is(classes::rowboard)) {
        const FN_WNDINFO* window = FN_ActObjWindowInfo(ctl.owner);
        if (window && ws_is_visible(window->declared_default))
            FN_RowboardSetActionCode(ctl, 1);
    } else if (event == kxm_bnclicked && ctl.is(classes::statichyperlink, classes::picturehyperlink)) {
        static_cast<void>(os_open_link(shr_to_utf8(ctl.data<FN_LINK_DATA>().url)));
    }
    return 0;
}

intptr_t run_command_event(FN_CTLDATA& ctl, const WsMessage& message, uint32_t event) {
    if (!ctl.instance)
        return 0;
    FN_CtlBeforeNotify(ctl, message);
    if (!can_fire(ctl))
        return 0;
    int32_t result = fire(ctl, message, event);
    if (!ctl.alive())
        return result;
    if (const int32_t instead = FN_CtlAfterNotify(ctl, message, event))
        result = instead;
    if (result && ctl.kind == FN_CTLKIND::Rowboard && ctl.alive())
        FN_RowboardSetActionCode(ctl, result);
    return result;
}

// --- WM_NOTIFY ---------------------------------------------------------------------------------------------

void begin_automatic_drag(FN_CTLDATA& ctl, WsPoint point) {
    if (ctl.alive() && FN_CtlDragAuto(ctl))
        FN_DragBegin(ctl, point);
}

// Each of these does what is due before the event, and gives the event that is still to be fired. The code in
// the record's head says which record it is.

uint32_t prepare_list_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    switch (ws_record<WsNotify>(record)->code) {
    case LVN_ITEMCHANGING:
    case LVN_ITEMCHANGED: {
        const uint32_t state = ws_record<WsListNotify>(record)->new_state;
        return state & ~WS_STATE_IMAGE_MASK ? event : FN_UNMAPPED;
    }
    case LVN_GETDISPINFO: FN_ListViewGetDispInfo(ctl, *ws_record<WsListItemNotify>(record)); break;
    case LVN_KEYDOWN: FN_ListViewKeyDown(ctl, ws_record<WsKeyNotify>(record)->key); break;
    case LVN_BEGINDRAG:
    case LVN_BEGINRDRAG: begin_automatic_drag(ctl, ws_record<WsListNotify>(record)->point); break;
    }
    return event;
}

uint32_t prepare_tree_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    switch (ws_record<WsNotify>(record)->code) {
    case TVN_ITEMEXPANDING:
    case TVN_ITEMEXPANDED:
        event = FN_TreeViewItemExpanding(ctl, *ws_record<WsTreeNotify>(record), event);
        repaint_if_transparent(ctl);
        break;
    case TVN_GETDISPINFO: FN_TreeViewGetDispInfo(*ws_record<WsTreeItemNotify>(record)); break;
    case TVN_KEYDOWN: FN_TreeViewKeyDown(ctl, ws_record<WsKeyNotify>(record)->key); break;
    case TVN_BEGINDRAG:
    case TVN_BEGINRDRAG: {
        const WsTreeNotify& notice = *ws_record<WsTreeNotify>(record);
        if (!(notice.new_item.state & TVIS_SELECTED))
            ctl.send(TVM_SELECTITEM, TVGN_CARET, notice.new_item.item);
        begin_automatic_drag(ctl, notice.point);
        break;
    }
    }
    return event;
}

uint32_t prepare_calendar(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    if (ws_record<WsNotify>(record)->code == MCN_GETDAYSTATE)
        FN_MonthCalGetDayState(ctl, *ws_record<WsDayStateNotify>(record));
    if (event != kxm_mcdatechanged)
        return event;
    const bool changed = FN_MonthCalSelChange(ctl, ws_record<WsCalendarNotify>(record)->selection);
    return changed && !ctl.state<FN_CALENDAR_EVENTS>().in_users_change ? event : FN_UNMAPPED;
}

uint32_t prepare_date_picker(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    if (event == kxm_dtpvaluechanged && !FN_DatePickerDateChanged(ctl, *ws_record<WsDateNotify>(record)))
        return FN_UNMAPPED;
    if (event == kxm_dtpdropdown && ws_ex_style(ctl.hwnd) & WS_EX_LAYOUTRTL) {
        const WsWindow calendar = ctl.send(DTM_GETMONTHCAL);
        ws_set_ex_style(calendar, ws_ex_style(calendar) | WS_EX_LAYOUTRTL);
    }
    return event;
}

uint32_t prepare_notice(FN_CTLDATA& ctl, const WsMessage& message) {
    const uint32_t event = FN_NotifyEvent(ctl.kind, ws_record<WsNotify>(message.lparam)->code);
    switch (ctl.kind) {
    case FN_CTLKIND::UserObject: return native_event(ctl, message);
    case FN_CTLKIND::ListView: return prepare_list_view(ctl, message.lparam, event);
    case FN_CTLKIND::TreeView: return prepare_tree_view(ctl, message.lparam, event);
    case FN_CTLKIND::MonthCalendar: return prepare_calendar(ctl, message.lparam, event);
    case FN_CTLKIND::DatePicker: return prepare_date_picker(ctl, message.lparam, event);
    default:
        if (event == kxm_tcnselchanged)
            FN_TabSelChange(ctl);
        return event;
    }
}

// What follows the event. The engine sets an edited label itself, so the control is told not to.
intptr_t finish_notice(FN_CTLDATA& ctl, intptr_t record, uint32_t event, intptr_t result) {
    switch (event) {
    case kxm_lvnendlabeledit:
        if (!result)
            FN_ListViewEndLabelEdit(ctl, *ws_record<WsListItemNotify>(record));
        return 0;
    case kxm_tvnendlabeledit:
        if (!result)
            FN_TreeViewEndLabelEdit(ctl, *ws_record<WsTreeItemNotify>(record));
        return 0;
    case kxm_lvndeleteitem: FN_ListViewDeleteItem(ctl, *ws_record<WsListNotify>(record)); break;
    case kxm_tvndeleteitem: FN_TreeViewDeleteItem(ctl, *ws_record<WsTreeNotify>(record)); break;
    case kxm_dtpdropdown: FN_DatePickerDropDown(ctl); break;
    case kxm_dtpvaluechanged:
    case kxm_dtpuserstring: return 0;
    case kxm_mcdatechanged: ctl.state<FN_CALENDAR_EVENTS>().in_users_change = false; break;
    }
    return result;
}

} // namespace

intptr_t FN_CtlCommandNotify(const WsMessage& message) {
    const auto sender = static_cast<WsWindow>(message.lparam);
    const FN_CTLREF ctl = FN_ActObjFromHwnd(sender);
    const uint16_t code = code_of(message);
    if (!ctl || ctl->is(classes::window)) {
        if (message.number == WM_COMMAND)
            FN_ToolBarCommand(message);
        return 0;
    }
    uint32_t event = native_event(*ctl, message);
    if (event == FN_UNMAPPED)
        event = FN_CommandEvent(ctl->kind, code);
    serve_code(*ctl, message);
    return event == FN_UNMAPPED ? 0 : run_command_event(*ctl, message, event);
}

intptr_t FN_RbFireNotifyEvent(COB_THIS* ctx, const WsMessage& message, OB_OBJECT* instance) {
    if (message.lparam)
        return FN_CtlCommandNotify(message);
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance ? instance : ctx->curr_instance);
    const uint32_t event = FN_CommandEvent(FN_CTLKIND::Rowboard, ws_high(message.wparam));
    return ctl && event != FN_UNMAPPED ? run_command_event(*ctl, message, event) : 0;
}

intptr_t FN_CtlNotify(const WsMessage& message) {
    const auto* head = ws_record<WsNotify>(message.lparam);
    const FN_CTLREF ctl = head ? FN_ActObjFromHwnd(head->from) : nullptr;
    if (!ctl)
        return 0;
    const uint32_t event = prepare_notice(*ctl, message);
    intptr_t result =
        ctl->kind == FN_CTLKIND::TreeView ? ctl->send(WM_NOTIFY, message.wparam, message.lparam) : 0;
    if (event == FN_UNMAPPED)
        return result;
    if (!can_fire(*ctl)) { // An item's record ends all the same.
        const bool item_goes = event == kxm_lvndeleteitem || event == kxm_tvndeleteitem;
        return item_goes ? finish_notice(*ctl, message.lparam, event, result) : result;
    }

    if (event == kxm_mcdatechanged)
        ctl->state<FN_CALENDAR_EVENTS>().in_users_change = true;
    FN_ResetMessageResult(ctl->context);
    if (const FN_FIRED fired = FN_CtlTriggerEvent(*ctl, event, message.wparam, message.lparam); fired.ran())
        result = fired.value;
    return ctl->alive() ? finish_notice(*ctl, message.lparam, event, result) : result;
}

void FN_NotifyParent(const FN_CTLDATA& ctl, uint16_t code) {
    ws_send(ws_parent(ctl.hwnd), WM_COMMAND, ws_pack(ws_window_id(ctl.hwnd), code), ctl.hwnd);
}

void FN_NotifyModified(const FN_CTLDATA& ctl, WsWindow edit, uint16_t code) {
    if (!ws_send(edit, EM_GETMODIFY))
        return;
    ws_send(edit, EM_SETMODIFY, false);
    FN_NotifyParent(ctl, code);
}
