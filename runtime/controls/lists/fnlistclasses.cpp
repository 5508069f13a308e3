// The classes of list boxes and drop-down lists, with and without pictures.
#include "controls/drawn/fnpainters.h"
#include "controls/lists/fnlist.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/events/fnnotify.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnroad.h"
#include "host/procedures/fntranslucent.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnassist.h"
#include "host/windows/fnfocus.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/draw/ws_image_list.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace events;

namespace {

template <class Class>
FN_LIST_DATA& fill_list(FN_CTLDATA& ctl, const FN_FILLER& in) {
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.ex_style_if(Class::righttoleft, FN_EX_RIGHT_TO_LEFT);
    auto& list = FN_ClassData(ctl).get<FN_LIST_DATA>();
    if (!ctl.hwnd) // There may be thousands, and only a new control asks for them.
        list.items = in.texts(Class::item);
    if (list.items.size() == 1 && list.items.front().empty())
        list.items.clear();
    return list;
}

template <class Class>
void fill_pictures(FN_LIST_DATA& list, const FN_FILLER& in) {
    list.picture_indexes = in.picture_indexes(Class::itempictureindex);
    list.pictures = in.pictures(Class::picturename);
}

// True when the list has items that may be wider than it is.
bool add_items(FN_CTLDATA& ctl) {
    const FN_LIST_MESSAGES& messages = FN_ListMessages(ctl);
    const auto& list = ctl.data<FN_LIST_DATA>();
    for (size_t item = 0; item < list.items.size(); ++item) {
        const intptr_t index = ctl.send(messages.add, 0, list.items[item].c_str());
        if (item < list.picture_indexes.size())
            ctl.send(messages.set_data, index, list.picture_indexes[item]);
    }
    if (!list.pictures.names.empty()) {
        auto& pictures = ctl.state<FN_LIST_PICTURES>();
        pictures.images.reset();
        FN_LoadPictures(ctl, list.pictures, messages.picture_width_field, pictures.images);
        pictures.size = ws_image_list_size(pictures.images);
        FN_ListFitPictures(ctl);
    }
    return !list.items.empty() && ctl.style & WS_HSCROLL;
}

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

// A list without pictures is left to the window layer.
bool draw_item(FN_CTLDATA& ctl, const WsDrawItem& item) {
    return ctl.is(classes::picturelistbox, classes::dropdownpicturelistbox) &&
           FN_Paint<FN_DrawListItem>(ctl, item);
}

// The selection stays with its items while others are added.
void select_in_list_box(FN_CTLDATA& list, intptr_t item) {
    if (list.style & (LBS_MULTIPLESEL | LBS_EXTENDEDSEL))
        list.send(LB_SETSEL, true, item);
    else
        list.send(LB_SETCURSEL, item);
}

// The items are added, so a list that sorts puts them into its own order.
void FN_CopyListItems(WsWindow from, FN_CTLDATA& to) {
    const FN_LIST_MESSAGES& messages = FN_ListMessages(to);
    const uint32_t get_data = FN_IsDropDown(to) ? uint32_t{CB_GETITEMDATA} : LB_GETITEMDATA;
    to.send(messages.reset);
    const intptr_t count = ws_send(from, messages.count);
    std::u16string text;
    for (intptr_t item = 0; item < count; ++item) {
        text.assign(std::max<intptr_t>(ws_send(from, messages.text_length, item), 0), u'\0');
        ws_send(from, messages.text, item, ws_address(text));
        const intptr_t index = to.send(messages.add, 0, text.c_str());
        if (index < 0)
            continue;
        to.send(messages.set_data, index, ws_send(from, get_data, item));
        if (!FN_IsDropDown(to) && ws_send(from, LB_GETSEL, item) > 0)
            select_in_list_box(to, index);
    }
}

// --- List boxes --------------------------------------------------------------------------------------------

void FN_FieldGetListBox(FN_CTLDATA& ctl) {
    using Class = fields::listbox;
    const FN_FILLER in(ctl, WS_LIST_BOX_CLASS, FN_CONTROL_STYLE | LBS_NOTIFY | LBS_NOINTEGRALHEIGHT);
    FN_LIST_DATA& list = fill_list<Class>(ctl, in);
    in.style_if(Class::sorted, LBS_SORT);
    in.style_if(Class::multiselect, LBS_MULTIPLESEL);
    in.style_if(Class::extendedselect, LBS_EXTENDEDSEL);
    in.style_if(Class::disablenoscroll, LBS_DISABLENOSCROLL);
    in.style_unless(Class::righttoleft, LBS_USETABSTOPS);
    list.tab_stops = in.tab_stops(Class::tabstop);
    if (ctl.is(classes::picturelistbox)) {
        ctl.style |= LBS_OWNERDRAWFIXED | LBS_HASSTRINGS;
        fill_pictures<fields::picturelistbox>(list, in);
    }
}

void FN_ListBoxInit(FN_CTLDATA& ctl) {
    FN_CtlApplyTabStops(ctl);
    if (add_items(ctl))
        FN_ListBoxSetHorizontalExtent(ctl);
}

// The window's style lacks a bar that the list doesn't need just now, and so can't tell it to give that up.
void apply_list_bars(FN_CTLDATA& ctl) {
    ctl.send(LB_SETBARS, ctl.style);
    FN_ListMeasure(ctl);
}

void FN_FieldUpdateListBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::listbox;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_ListMeasure}},
        {{Class::hscrollbar, Class::vscrollbar}, {FN_FieldUpdateStyles, apply_list_bars}},
        {{Class::sorted, Class::multiselect, Class::tabstop, Class::extendedselect, Class::disablenoscroll,
          Class::righttoleft},
         {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

FN_ANSWER list_box(const FN_CTLMESSAGE& message) {
    keep_width(message, message.number >= LB_ADDSTRING && message.number <= LB_DELETESTRING,
               FN_ListBoxSetHorizontalExtent);
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_ListBoxWnd, .own_way = list_box, .map = FN_MESSAGE_MAP::ListBox,
                     .fading = FN_FADING::OverParent, .erasing = FN_ERASING::WithBackdrop)

constexpr FN_EVENT_ROW LIST_BOX_CODES[] = {
    {-2, kxm_lbnerrspace},
    {1, kxm_lbnselchange},
    {2, kxm_lbndblclk},
    {3, kxm_lbnselcancel},
    {4, kxm_lbnsetfocus},
    {5, kxm_lbnkillfocus},
    {16, kxm_lbndragdrop, FN_DRAG_EVENTS},
};

void take_over_list_box(WsWindow from, FN_CTLDATA& to) {
    FN_CopyListItems(from, to);
    FN_ListMeasure(to);
    to.send(LB_SETTOPINDEX, ws_send(from, LB_GETTOPINDEX));
}

const FN_CONTROL_CLASS list_box_class({
    .ids = {classes::listbox, classes::picturelistbox},
    .kind = FN_CTLKIND::ListBox,
    .fill = FN_FieldGetListBox,
    .set_up = FN_ListBoxInit,
    .take_over = take_over_list_box,
    .update = FN_FieldUpdateListBox,
    .draw = draw_item,
    .procedure = FN_ListBoxWnd,
    .item_at_pointer = FN_ListBoxHitTestAtCursor,
    .commands = {LIST_BOX_CODES},
    .coloring = FN_COLORING::Text,
});

// --- Drop-down lists ---------------------------------------------------------------------------------------

void FN_FieldGetDropDownListBox(FN_CTLDATA& ctl) {
    using Class = fields::dropdownlistbox;
    const FN_FILLER in(ctl, WS_COMBO_BOX_CLASS, FN_CONTROL_STYLE | CBS_NOINTEGRALHEIGHT);
    FN_LIST_DATA& list = fill_list<Class>(ctl, in);
    ctl.style |= in.flag(Class::showlist)    ? CBS_SIMPLE
                 : in.flag(Class::allowedit) ? CBS_DROPDOWN
                                             : CBS_DROPDOWNLIST;
    in.style_if(Class::autohscroll, CBS_AUTOHSCROLL);
    in.style_if(Class::sorted, CBS_SORT);
    FN_ClassData(ctl).get<FN_EDIT_DATA>().limit = in.integer(Class::limit);
    if (ctl.is(classes::dropdownpicturelistbox)) {
        ctl.style |= CBS_OWNERDRAWFIXED | CBS_HASSTRINGS;
        fill_pictures<fields::dropdownpicturelistbox>(list, in);
    }
}

void FN_DropDownInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    if (add_items(ctl))
        FN_DropDownSetWidth(ctl);
    if (!ctl.text.empty() && !ws_set_window_text(FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS), ctl.text))
        FN_DropDownSelect(ctl, ctl.text);
}

void update_drop_down_border_style(FN_CTLDATA& ctl) {
    if (ctl.fields().flag(fields::dropdownlistbox::border))
        FN_CtlRecreateControl(ctl);
}

void FN_FieldUpdateDropDownListBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::dropdownlistbox;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_ListMeasure}},
        {{Class::allowedit, Class::autohscroll, Class::sorted, Class::showlist, Class::hscrollbar,
          Class::vscrollbar, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::borderstyle, {update_drop_down_border_style}},
        {Class::border},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

// Some keys work the list, and never reach the window.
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

FN_CONTROL_PROCEDURE(FN_DropDownMainWnd, .own_way = drop_down, .map = FN_MESSAGE_MAP::DropDown,
                     .erasing = FN_ERASING::WithBackdrop)

constexpr FN_EVENT_ROW DROP_DOWN_CODES[] = {
    {-1, kxm_cbnerrspace},
    {1, kxm_cbnselchange},
    {2, kxm_cbndblclk},
    {3, kxm_cbnsetfocus},
    {4, kxm_cbnkillfocus},
    {5, kxm_cbneditchange},
    {6, kxm_cbneditupdate},
    {7, kxm_cbndropdown},
    {8, kxm_cbncloseup},
    {9, kxm_cbnselendok},
    {10, kxm_cbnselendcancel},
    {16, kxm_cbnendrec},
    {17, kxm_cbndelayedrecogfail},
    {18, kxm_cbnrcresult},
    {19, kxm_cbnmodified},
    {20, kxm_cbndragdrop, FN_DRAG_EVENTS},
};

void store_drop_down(FN_CTLDATA& ctl, const WsMessage&, uint16_t code) {
    if (code == CBN_SELCHANGE)
        FN_CtlStoreItemText(ctl, ctl.send(CB_GETCURSEL));
    if (code == CBN_EDITUPDATE)
        FN_RepaintIfTransparent(ctl);
    if (code == CBN_EDITCHANGE || code == CBN_EDITUPDATE)
        FN_CtlStoreText(ctl, ws_window_text(ctl.hwnd));
}

// What was typed need be no item's text, and is then left as it is.
void restore_choice(FN_CTLDATA& ctl) {
    constexpr uintptr_t FROM_THE_START = -1;
    if (ctl.text.empty())
        return;
    if (ctl.send(CB_FINDSTRINGEXACT, FROM_THE_START, ctl.text.c_str()) != CB_ERR ||
        !ws_set_window_text(FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS), ctl.text))
        FN_DropDownSelect(ctl, ctl.text);
}

void take_over_drop_down(WsWindow from, FN_CTLDATA& to) {
    FN_CopyListItems(from, to);
    FN_ListMeasure(to);
    restore_choice(to);
}

int32_t tell_modified(FN_CTLDATA& ctl, const WsMessage& message, uint32_t event, int32_t result) {
    if (event != kxm_cbnselchange)
        return result;
    const int32_t modified = FN_CtlTriggerEvent(ctl, kxm_cbnmodified, message.wparam, message.lparam).value;
    return modified ? modified : result;
}

const FN_CONTROL_CLASS drop_down_class({
    .ids = {classes::dropdownlistbox, classes::dropdownpicturelistbox},
    .kind = FN_CTLKIND::DropDown,
    .fill = FN_FieldGetDropDownListBox,
    .set_up = FN_DropDownInit,
    .take_over = take_over_drop_down,
    .update = FN_FieldUpdateDropDownListBox,
    .draw = draw_item,
    .procedure = FN_DropDownMainWnd,
    .edit_procedure = FN_DropDownEditWnd,
    .list_procedure = FN_DropDownListWnd,
    .commands = {DROP_DOWN_CODES},
    .before_command = store_drop_down,
    .after_command = tell_modified,
    .input_mode_field = fields::dropdownlistbox::init_imemode,
    .coloring = FN_COLORING::Field,
});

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
        FN_CtlApplyImeMode(ctl.hwnd, fields::dropdownlistbox::init_imemode);
        return false;
    case WM_CHAR: return message.types(VK_TAB) || message.types(VK_RETURN);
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

} // namespace

intptr_t FN_DropDownEditWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return part_procedure({window, number, wparam, lparam}, ws_parent(window), &FN_DROP_DOWN_PROCEDURES::edit,
                          edit_part);
}

intptr_t FN_DropDownListWnd(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    return part_procedure({window, number, wparam, lparam}, ws_combo_of_list(window),
                          &FN_DROP_DOWN_PROCEDURES::list, list_part);
}
