// The class "KXListView32_100": items as large icons, small icons, a list, or the rows of a report under a
// header. Items and columns count from 0, and -1 is none; sub-item n is what column n shows.
//
// Each item that goes, by whatever road, gives one LVN_DELETEITEM while it can still be read. Image lists and
// the background bitmap stay the sender's. Positions belong to the two icon views, and are the corner of an
// item's cell in the scrolled content.
#pragma once

#include "ws/controls/views/ws_view_records.h"

constexpr char16_t WS_LIST_VIEW_CLASS[] = u"KXListView32_100";

// All of these may change at any time.
constexpr uint32_t LVS_ICON = 0;
constexpr uint32_t LVS_REPORT = 1;
constexpr uint32_t LVS_SMALLICON = 2;
constexpr uint32_t LVS_LIST = 3;
constexpr uint32_t LVS_TYPEMASK = 3;
constexpr uint32_t LVS_SINGLESEL = 0x0004;
constexpr uint32_t LVS_SHOWSELALWAYS = 0x0008;
constexpr uint32_t LVS_NOLABELWRAP = 0x0080;
constexpr uint32_t LVS_AUTOARRANGE = 0x0100;
constexpr uint32_t LVS_EDITLABELS = 0x0200;
constexpr uint32_t LVS_NOSCROLL = 0x2000;
constexpr uint32_t LVS_NOCOLUMNHEADER = 0x4000;
constexpr uint32_t LVS_NOSORTHEADER = 0x8000; // The header's titles can't be clicked.

// The bits of LVM_SETEXTENDEDLISTVIEWSTYLE.
constexpr uint32_t LVS_EX_GRIDLINES = 0x0001;
constexpr uint32_t LVS_EX_SUBITEMIMAGES = 0x0002;
constexpr uint32_t LVS_EX_CHECKBOXES = 0x0004;
constexpr uint32_t LVS_EX_TRACKSELECT = 0x0008; // An item on which the pointer rests is selected.
constexpr uint32_t LVS_EX_HEADERDRAGDROP = 0x0010;
constexpr uint32_t LVS_EX_FULLROWSELECT = 0x0020;
constexpr uint32_t LVS_EX_ONECLICKACTIVATE = 0x0040;
constexpr uint32_t LVS_EX_TWOCLICKACTIVATE = 0x0080; // A click on the selected item activates it.
constexpr uint32_t LVS_EX_UNDERLINEHOT = 0x0800;     // This and the next need one of the two before.
constexpr uint32_t LVS_EX_UNDERLINECOLD = 0x1000;

// Unless more is said, wparam is the item or the column, and the answer tells success.
enum WsListViewMessage : uint32_t {
    LVM_GETBKCOLOR = 0x1000,
    LVM_SETBKCOLOR = 0x1001,   // lparam: a colour; with WS_NO_COLOR the parent's shows
    LVM_GETIMAGELIST = 0x1002, // wparam: LVSIL_...
    LVM_SETIMAGELIST = 0x1003, // wparam: the same; lparam: the list; answers the one before
    LVM_GETITEMCOUNT = 0x1004,
    LVM_DELETEITEM = 0x1008,
    LVM_DELETEALLITEMS = 0x1009,
    LVM_GETNEXTITEM = 0x100C,     // wparam: the item to go on from, or -1; lparam: LVNI_... bits
    LVM_GETITEMRECT = 0x100E,     // lparam: a WsRect for the whole item, in the client area
    LVM_SETITEMPOSITION = 0x100F, // lparam: {x, y}
    LVM_GETITEMPOSITION = 0x1010, // lparam: a WsPoint
    LVM_HITTEST = 0x1012,         // lparam: WsListHit; answers the item
    LVM_ENSUREVISIBLE = 0x1013,
    LVM_ARRANGE = 0x1016, // It puts the icons on the grid, in the order in which they stand.
    LVM_GETEDITCONTROL = 0x1018,
    LVM_DELETECOLUMN = 0x101C,
    LVM_GETCOLUMNWIDTH = 0x101D,
    LVM_SETCOLUMNWIDTH = 0x101E, // lparam: pixels or LVSCW_...
    LVM_GETHEADER = 0x101F,      // It is answered with a child window, which is hidden when it isn't used.
    LVM_GETTEXTCOLOR = 0x1023,
    LVM_SETTEXTCOLOR = 0x1024,   // lparam: a colour
    LVM_SETTEXTBKCOLOR = 0x1026, // lparam: a colour, or WS_NO_COLOR
    LVM_GETTOPINDEX = 0x1027,
    LVM_GETORIGIN = 0x1029, // lparam: a WsPoint; it fails outside the icon views
    LVM_UPDATE = 0x102A,
    LVM_SETITEMSTATE = 0x102B,      // wparam: may be -1 for all; lparam: WsListItem
    LVM_GETITEMSTATE = 0x102C,      // lparam: the mask
    LVM_SORTITEMS = 0x1030,         // lparam: WsListSort
    LVM_SETITEMPOSITION32 = 0x1031, // lparam: a WsPoint
    LVM_GETSELECTEDCOUNT = 0x1032,
    LVM_SETEXTENDEDLISTVIEWSTYLE = 0x1036, // wparam: the mask, 0 for all; lparam: the bits
    LVM_GETEXTENDEDLISTVIEWSTYLE = 0x1037,
    LVM_GETITEM = 0x104B, // lparam of these three: WsListItem
    LVM_SETITEM = 0x104C,
    LVM_INSERTITEM = 0x104D, // It is answered with the real index, or -1.
    LVM_FINDITEM = 0x1053,   // wparam: the item to go on from, or -1; lparam: WsListFind
    LVM_GETCOLUMN = 0x105F,  // lparam of these three: WsListColumn
    LVM_SETCOLUMN = 0x1060,
    LVM_INSERTCOLUMN = 0x1061, // It is answered with the real index, or -1.
    LVM_GETITEMTEXT = 0x1073,  // lparam of these two: a WsListItem with sub-item and text
    LVM_SETITEMTEXT = 0x1074,
    LVM_EDITLABEL = 0x1076,  // It is answered with the edit, or 0.
    LVM_SETBKIMAGE = 0x108A, // lparam of these two: WsListBackground
    LVM_GETBKIMAGE = 0x108B,
};

constexpr uint32_t LVSIL_NORMAL = 0;
constexpr uint32_t LVSIL_SMALL = 1;
constexpr uint32_t LVSIL_STATE = 2; // State image n is image n - 1 of this list.

// --- Items -------------------------------------------------------------------------------------------------

constexpr uint32_t LVIF_TEXT = 0x1;
constexpr uint32_t LVIF_IMAGE = 0x2;
constexpr uint32_t LVIF_PARAM = 0x4;
constexpr uint32_t LVIF_STATE = 0x8;

constexpr uint32_t LVIS_FOCUSED = 0x1;
constexpr uint32_t LVIS_SELECTED = 0x2;
constexpr uint32_t LVIS_CUT = 0x4;
constexpr uint32_t LVIS_DROPHILITED = 0x8;

// Text and image are the sub-item's; state and data are the item's. A sub-item that has been given no text of
// its own is asked for when its item's label is. A negative image shows nothing.
struct WsListItem {
    uint32_t mask = 0;
    int32_t item = 0;
    int32_t sub_item = 0;
    uint32_t state = 0;
    uint32_t state_mask = 0;
    WsTextBuffer text = {};
    int32_t image = WS_NO_IMAGE;
    uintptr_t data = 0;
};

// The low four bits are the states that the item must have.
constexpr uint32_t LVNI_FOCUSED = 0x001;
constexpr uint32_t LVNI_SELECTED = 0x002;
constexpr uint32_t LVNI_CUT = 0x004;
constexpr uint32_t LVNI_DROPHILITED = 0x008;
constexpr uint32_t LVNI_ABOVE = 0x100;
constexpr uint32_t LVNI_BELOW = 0x200;
constexpr uint32_t LVNI_TOLEFT = 0x400;
constexpr uint32_t LVNI_TORIGHT = 0x800;

constexpr uint32_t LVFI_PARAM = 0x01;
constexpr uint32_t LVFI_STRING = 0x02; // Case doesn't count.
constexpr uint32_t LVFI_PARTIAL = 0x08;
constexpr uint32_t LVFI_WRAP = 0x20;

struct WsListFind {
    uint32_t flags = LVFI_STRING;
    const char16_t* text = nullptr;
    uintptr_t data = 0;
};

constexpr uint32_t LVHT_NOWHERE = 0x1;
constexpr uint32_t LVHT_ONITEMICON = 0x2;
constexpr uint32_t LVHT_ONITEMLABEL = 0x4;
constexpr uint32_t LVHT_ONITEMSTATEICON = 0x8;

struct WsListSort {
    WsItemCompare compare = nullptr;
    uintptr_t context = 0;
    const WsLooseItems* loose = nullptr; // Without them, no item is known to be in order.
};

struct WsListHit {
    WsPoint point = {}; // in the client area
    uint32_t flags = LVHT_NOWHERE;
    int32_t item = -1;
};

// --- Columns and background --------------------------------------------------------------------------------

constexpr uint32_t LVCF_FMT = 0x1;
constexpr uint32_t LVCF_WIDTH = 0x2;
constexpr uint32_t LVCF_TEXT = 0x4;
constexpr uint32_t LVCF_SUBITEM = 0x8;

constexpr uint32_t LVCFMT_LEFT = 0;
constexpr uint32_t LVCFMT_RIGHT = 1;
constexpr uint32_t LVCFMT_CENTER = 2;
constexpr uint32_t LVCFMT_JUSTIFYMASK = 3;

constexpr int32_t LVSCW_AUTOSIZE = -1;           // as wide as the column's texts
constexpr int32_t LVSCW_AUTOSIZE_USEHEADER = -2; // and as its title

struct WsListColumn {
    uint32_t mask = 0;
    uint32_t format = LVCFMT_LEFT;
    int32_t width = 0;
    WsTextBuffer text = {};
    int32_t sub_item = 0; // It is only read.
};

constexpr uint32_t LVBKIF_TYPE_WATERMARK = 0x10000000;

// The view keeps a copy of the pixels, which don't scroll. No bitmap removes them.
struct WsListBackground {
    uint32_t flags = 0; // They are only kept.
    WsBitmap bitmap = 0;
    WsPoint offset = {}; // in the client area
};

// --- Notifications -----------------------------------------------------------------------------------------
// NM_RETURN, NM_SETFOCUS and NM_KILLFOCUS come with the head alone. The four clicks, and all below of which
// no more is said, come with a WsListNotify.

constexpr int32_t LVN_ITEMCHANGING = -100; // Any answer but 0 refuses.
constexpr int32_t LVN_ITEMCHANGED = -101;
constexpr int32_t LVN_INSERTITEM = -102;
constexpr int32_t LVN_DELETEITEM = -103;
constexpr int32_t LVN_DELETEALLITEMS = -104;
constexpr int32_t LVN_COLUMNCLICK = -108; // The sub-item is the column.
constexpr int32_t LVN_BEGINDRAG = -109;
constexpr int32_t LVN_BEGINRDRAG = -111;
constexpr int32_t LVN_ITEMACTIVATE = -114;
constexpr int32_t LVN_KEYDOWN = -155;        // WsKeyNotify
constexpr int32_t LVN_BEGINLABELEDIT = -175; // WsListItemNotify; any answer but 0 refuses
constexpr int32_t LVN_ENDLABELEDIT = -176;   // the same, without text if cancelled; any answer but 0 takes it
constexpr int32_t LVN_GETDISPINFO = -177;    // the same; the receiver fills the buffer

struct WsListNotify {
    WsNotify head = {};
    int32_t item = -1;
    int32_t sub_item = 0;
    uint32_t new_state = 0; // Both have only the bits that differ.
    uint32_t old_state = 0;
    uint32_t changed = 0; // LVIF_... bits
    WsPoint point = {};   // of a click or a drag, in the client area
    uintptr_t data = 0;
};

struct WsListItemNotify {
    WsNotify head = {};
    WsListItem item = {};
};
