#include "controls/lists/fnlist.h"

#include "host/creation/fncontrol.h"
#include "host/events/fnstore.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/common/ws_tab_stops.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/draw/ws_text_layout.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

constexpr FN_LIST_MESSAGES OF_LIST_BOX = {LB_ADDSTRING,     LB_INSERTSTRING,
                                          LB_DELETESTRING,  LB_RESETCONTENT,
                                          LB_GETCOUNT,      LB_FINDSTRING,
                                          LB_SETCURSEL,     LB_SELECTSTRING,
                                          LB_GETTEXT,       LB_GETTEXTLEN,
                                          LB_SETITEMDATA,   LB_GETITEMHEIGHT,
                                          LB_SETITEMHEIGHT, fields::picturelistbox::picturewidth};

constexpr FN_LIST_MESSAGES OF_DROP_DOWN = {CB_ADDSTRING,     CB_INSERTSTRING,
                                           CB_DELETESTRING,  CB_RESETCONTENT,
                                           CB_GETCOUNT,      CB_FINDSTRING,
                                           CB_SETCURSEL,     CB_SELECTSTRING,
                                           CB_GETLBTEXT,     CB_GETLBTEXTLEN,
                                           CB_SETITEMDATA,   CB_GETITEMHEIGHT,
                                           CB_SETITEMHEIGHT, fields::dropdownpicturelistbox::picturewidth};

WsSize picture_size(FN_CTLDATA& list) {
    return list.state<FN_LIST_PICTURES>().size;
}

// Its picture counts too.
int32_t widest_item(FN_CTLDATA& list, const WsLayoutOptions& options) {
    const auto font = static_cast<WsFont>(list.send(WM_GETFONT));
    int32_t widest = 0;
    for (intptr_t item = list.ask(FN_ListMessages(list).count); item-- > 0;)
        widest = std::max(widest, WsTextLayout(font, FN_ListItemText(list, item), options).size().width);
    return widest + picture_size(list).width;
}

} // namespace

const FN_LIST_MESSAGES& FN_ListMessages(const FN_CTLDATA& list) {
    return FN_IsDropDown(list) ? OF_DROP_DOWN : OF_LIST_BOX;
}

std::u16string FN_ListItemText(const FN_CTLDATA& list, intptr_t item) {
    const FN_LIST_MESSAGES& messages = FN_ListMessages(list);
    std::u16string text(std::max<intptr_t>(list.ask(messages.text_length, item), 0), u'\0');
    list.ask(messages.text, item, ws_address(text));
    return text;
}

void FN_CtlStoreItemText(FN_CTLDATA& ctl, intptr_t index) {
    if (index >= 0 && index < ctl.ask(CB_GETCOUNT))
        FN_CtlStoreText(ctl, FN_ListItemText(ctl, index));
}

void FN_ListFitPictures(FN_CTLDATA& list) {
    constexpr uintptr_t FIELD = -1;
    constexpr int32_t FIELD_MARGINS = 4;
    const FN_LIST_MESSAGES& messages = FN_ListMessages(list);
    const int32_t height = picture_size(list).height;
    if (height <= 0 || list.send(messages.height) >= height)
        return;
    list.send(messages.set_height, 0, height);
    if (FN_IsDropDown(list))
        list.send(CB_SETITEMHEIGHT, FIELD, height + FIELD_MARGINS);
}

void FN_DropDownSetWidth(FN_CTLDATA& list) {
    constexpr int32_t LIST_MARGINS = 2;
    if (list.send(CB_GETCOUNT) <= 0)
        return;
    FN_ListFitPictures(list);
    list.send(CB_SETDROPPEDWIDTH, widest_item(list, {}) + LIST_MARGINS);
}

void FN_ListBoxSetHorizontalExtent(FN_CTLDATA& list) {
    constexpr int32_t MARGINS = 4;
    if (list.send(LB_GETCOUNT) > 0)
        FN_ListFitPictures(list);
    const std::vector<int32_t> quarters = FN_MakeTabStops(list.data<FN_LIST_DATA>().tab_stops);
    WsTabStops stops;
    stops.set(quarters.size(), ws_address(std::span(quarters)));
    const auto font = static_cast<WsFont>(list.send(WM_GETFONT));
    list.send(LB_SETHORIZONTALEXTENT, widest_item(list, {.tab_stops = stops.in_pixels(font)}) + MARGINS);
}

void FN_ListMeasure(FN_CTLDATA& list) {
    FN_ListFitPictures(list);
    if (list.style & WS_HSCROLL)
        FN_IsDropDown(list) ? FN_DropDownSetWidth(list) : FN_ListBoxSetHorizontalExtent(list);
}

int32_t FN_ListBoxHitTestAtCursor(FN_CTLDATA& list) {
    const intptr_t height = list.send(LB_GETITEMHEIGHT);
    if (height <= 0)
        return -1;
    const int32_t y = ws_screen_to_client(list.hwnd, ws_message_position()).y;
    const intptr_t index = y / height + list.send(LB_GETTOPINDEX) + 1;
    return index > list.send(LB_GETCOUNT) ? -1 : static_cast<int32_t>(index);
}
