// The class "listbox". Items count from 0, and each has a text and a pointer-wide word of data. Messages that
// change the selection notify nobody. A wrong index is answered with LB_ERR.
//
// An owner-drawn list asks for its items' height once, by WM_MEASUREITEM, and sends WM_DELETEITEM for each
// item that goes. Without LBS_HASSTRINGS it takes data in the place of texts, and sorts by WM_COMPAREITEM.
#pragma once

#include <cstdint>

constexpr char16_t WS_LIST_BOX_CLASS[] = u"listbox";

// A list shows the scroll bars that it was created with, while it needs them.
constexpr uint32_t LBS_NOTIFY = 0x0001; // Without it only the focus is reported.
constexpr uint32_t LBS_SORT = 0x0002;
constexpr uint32_t LBS_MULTIPLESEL = 0x0008;
constexpr uint32_t LBS_OWNERDRAWFIXED = 0x0010;
constexpr uint32_t LBS_HASSTRINGS = 0x0040;
constexpr uint32_t LBS_USETABSTOPS = 0x0080;
constexpr uint32_t LBS_NOINTEGRALHEIGHT = 0x0100;  // Without it the list is created as high as whole items.
constexpr uint32_t LBS_WANTKEYBOARDINPUT = 0x0400; // The parent gets WM_VKEYTOITEM.
constexpr uint32_t LBS_EXTENDEDSEL = 0x0800;
constexpr uint32_t LBS_DISABLENOSCROLL = 0x1000; // The bars are always shown.

// Unless more is said, wparam is an item and lparam a text.
enum WsListBoxMessage : uint32_t {
    LB_ADDSTRING = 0x0180,    // This and the next answer the new item's index.
    LB_INSERTSTRING = 0x0181, // It doesn't sort; -1 appends.
    LB_DELETESTRING = 0x0182, // It is answered with the number of items left.
    LB_RESETCONTENT = 0x0184,
    LB_SETSEL = 0x0185,    // wparam: selected; lparam: the item, or -1 for all. It is for multiple selection.
    LB_SETCURSEL = 0x0186, // It is for single selection; -1 selects nothing and is answered with LB_ERR.
    LB_GETSEL = 0x0187,
    LB_GETCURSEL = 0x0188, // With multiple selection it is the caret's item.
    LB_GETTEXT = 0x0189,   // lparam: a buffer with room for the text and its end; answers the length
    LB_GETTEXTLEN = 0x018A,
    LB_GETCOUNT = 0x018B,
    LB_SELECTSTRING = 0x018C, // It finds as LB_FINDSTRING does, and selects.
    LB_GETTOPINDEX = 0x018E,
    LB_FINDSTRING = 0x018F,  // It finds by beginning and without case, from after the item round to it.
    LB_GETSELCOUNT = 0x0190, // This and the next are for multiple selection.
    LB_GETSELITEMS = 0x0191, // wparam: a count; lparam: room for that many int32_t
    LB_SETTABSTOPS = 0x0192, // It takes what EM_SETTABSTOPS takes.
    LB_GETHORIZONTALEXTENT = 0x0193,
    LB_SETHORIZONTALEXTENT = 0x0194, // wparam: the width in pixels through which the list scrolls
    LB_SETTOPINDEX = 0x0197,
    LB_GETITEMRECT = 0x0198, // lparam: a WsRect
    LB_GETITEMDATA = 0x0199,
    LB_SETITEMDATA = 0x019A, // lparam: the data
    LB_SETCARETINDEX = 0x019E,
    LB_GETCARETINDEX = 0x019F,
    LB_SETITEMHEIGHT = 0x01A0, // lparam: the height of every item
    LB_GETITEMHEIGHT = 0x01A1,
    LB_FINDSTRINGEXACT = 0x01A2,
    LB_SETBARS = 0x01B8, // wparam: a style, whose scroll bars take the place of those it was created with
};

constexpr int32_t LB_OKAY = 0;
constexpr int32_t LB_ERR = -1;
constexpr int32_t LB_ERRSPACE = -2;

// The codes of WM_COMMAND.
constexpr int32_t LBN_ERRSPACE = -2;
constexpr int32_t LBN_SELCHANGE = 1;
constexpr int32_t LBN_DBLCLK = 2;
constexpr int32_t LBN_SELCANCEL = 3;
constexpr int32_t LBN_SETFOCUS = 4;
constexpr int32_t LBN_KILLFOCUS = 5;
