// The class "combobox": a field and a list. The field is a child "edit", except in a drop-down list. The list
// is a "combolbox": a child of a simple combo box, and else a pop-up that the top-level window owns. The
// colour messages of both go to the combo box, which passes them on to its parent.
//
// The height that a combo box is given includes its dropped list; the window itself is as high as the field.
#pragma once

#include "ws/ws_window.h"

constexpr char16_t WS_COMBO_BOX_CLASS[] = u"combobox";
constexpr char16_t WS_COMBO_LIST_CLASS[] = u"combolbox";

constexpr uint32_t CBS_SIMPLE = 0x0001;
constexpr uint32_t CBS_DROPDOWN = 0x0002;
constexpr uint32_t CBS_DROPDOWNLIST = 0x0003;
constexpr uint32_t CBS_TYPEMASK = 0x0003;
constexpr uint32_t CBS_OWNERDRAWFIXED = 0x0010; // A drop-down list's field has ODS_COMBOBOXEDIT.
constexpr uint32_t CBS_AUTOHSCROLL = 0x0040;
constexpr uint32_t CBS_SORT = 0x0100;
constexpr uint32_t CBS_HASSTRINGS = 0x0200;
constexpr uint32_t CBS_NOINTEGRALHEIGHT = 0x0400;
constexpr uint32_t CBS_DISABLENOSCROLL = 0x0800;

// Those without a remark are as their namesakes in ws_list_box.h and ws_edit.h.
enum WsComboBoxMessage : uint32_t {
    CB_GETEDITSEL = 0x0140, // This and the next two are answered with CB_ERR when there is no edit.
    CB_LIMITTEXT = 0x0141,
    CB_SETEDITSEL = 0x0142, // lparam: {start, end}, where -1 means what it does in EM_SETSEL
    CB_ADDSTRING = 0x0143,
    CB_DELETESTRING = 0x0144,
    CB_GETCOUNT = 0x0146,
    CB_GETCURSEL = 0x0147,
    CB_GETLBTEXT = 0x0148,
    CB_GETLBTEXTLEN = 0x0149,
    CB_INSERTSTRING = 0x014A,
    CB_RESETCONTENT = 0x014B,
    CB_FINDSTRING = 0x014C,
    CB_SELECTSTRING = 0x014D,
    CB_SETCURSEL = 0x014E,    // An item that isn't there empties the field.
    CB_SHOWDROPDOWN = 0x014F, // wparam: shown
    CB_GETITEMDATA = 0x0150,
    CB_SETITEMDATA = 0x0151,
    CB_GETDROPPEDCONTROLRECT = 0x0152, // lparam: a WsRect for field and list, on the screen
    CB_SETITEMHEIGHT = 0x0153,         // In this and the next, the wparam -1 means the field.
    CB_GETITEMHEIGHT = 0x0154,
    CB_GETDROPPEDSTATE = 0x0157,
    CB_FINDSTRINGEXACT = 0x0158,
    CB_GETDROPPEDWIDTH = 0x015F,
    CB_SETDROPPEDWIDTH = 0x0160, // wparam: the least width of the dropped list
};

constexpr int32_t CB_OKAY = 0;
constexpr int32_t CB_ERR = -1;
constexpr int32_t CB_ERRSPACE = -2;

// The codes of WM_COMMAND. A click in the dropped list gives CBN_SELENDOK, CBN_CLOSEUP and CBN_SELCHANGE, and
// the field has the new text before the first.
constexpr int32_t CBN_ERRSPACE = -1;
constexpr int32_t CBN_SELCHANGE = 1;
constexpr int32_t CBN_DBLCLK = 2;
constexpr int32_t CBN_SETFOCUS = 3;
constexpr int32_t CBN_KILLFOCUS = 4;
constexpr int32_t CBN_EDITCHANGE = 5;
constexpr int32_t CBN_EDITUPDATE = 6;
constexpr int32_t CBN_DROPDOWN = 7;
constexpr int32_t CBN_CLOSEUP = 8;
constexpr int32_t CBN_SELENDOK = 9;
constexpr int32_t CBN_SELENDCANCEL = 10;

struct WsComboParts {
    WsRect field;  // This and the next are in the combo box's client area.
    WsRect button; // It is empty in a simple combo box.
    WsWindow edit = 0;
    WsWindow list = 0;
};

// Both are for windows of the calling thread.
std::optional<WsComboParts> ws_combo_parts(WsWindow combo);
WsWindow ws_combo_of_list(WsWindow list);
