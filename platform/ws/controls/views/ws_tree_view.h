// The class "KXTreeView32_100". Its background is one exact colour.
//
// Each item that goes, by whatever road, gives one TVN_DELETEITEM while it is still in its place; children
// come before their parents. Image lists stay the sender's.
#pragma once

#include "ws/controls/views/ws_view_records.h"

constexpr char16_t WS_TREE_VIEW_CLASS[] = u"KXTreeView32_100";

// An item's number is 0x10000000 or more, and its tree doesn't use it again. 0 is none.
using WsTreeHandle = uint32_t;

constexpr WsTreeHandle TVI_ROOT = 0xFFFF0000; // the parent of the top level, for which 0 also stands
constexpr WsTreeHandle TVI_FIRST = 0xFFFF0001;
constexpr WsTreeHandle TVI_LAST = 0xFFFF0002;
constexpr WsTreeHandle TVI_SORT = 0xFFFF0003; // by text, without case

// All of these may change at any time.
constexpr uint32_t TVS_HASBUTTONS = 0x0001;
constexpr uint32_t TVS_HASLINES = 0x0002;
constexpr uint32_t TVS_LINESATROOT = 0x0004; // The top level has lines and buttons too.
constexpr uint32_t TVS_EDITLABELS = 0x0008;
constexpr uint32_t TVS_DISABLEDRAGDROP = 0x0010;
constexpr uint32_t TVS_SHOWSELALWAYS = 0x0020;
constexpr uint32_t TVS_NOTOOLTIPS = 0x0080;
constexpr uint32_t TVS_CHECKBOXES =
    0x0100; // It makes a state list where there is none; anybody may end that.
constexpr uint32_t TVS_TRACKSELECT = 0x0200;
constexpr uint32_t TVS_SINGLEEXPAND =
    0x0400; // The item that the user selects opens, and the last one closes.
constexpr uint32_t TVS_FULLROWSELECT = 0x1000;

// Unless more is said, lparam is the item and the answer tells success.
enum WsTreeViewMessage : uint32_t {
    TVM_DELETEITEM = 0x1101,  // The root means all.
    TVM_EXPAND = 0x1102,      // wparam: TVE_...; the parent is told only of an item's first expansion
    TVM_GETITEMRECT = 0x1104, // wparam: the label alone; lparam: a WsRect whose left holds the item
    TVM_GETCOUNT = 0x1105,
    TVM_GETINDENT = 0x1106,
    TVM_SETINDENT = 0x1107,    // wparam: pixels
    TVM_GETIMAGELIST = 0x1108, // wparam: TVSIL_...
    TVM_SETIMAGELIST = 0x1109, // wparam: the same; lparam: the list; answers the one before
    TVM_GETNEXTITEM = 0x110A,  // wparam: TVGN_...; answers an item
    TVM_SELECTITEM = 0x110B,   // wparam: TVGN_CARET, TVGN_DROPHILITE or TVGN_FIRSTVISIBLE
    TVM_GETEDITCONTROL = 0x110F,
    TVM_HITTEST = 0x1111, // lparam: WsTreeHit; answers the item
    TVM_ENSUREVISIBLE = 0x1114,
    TVM_SORTCHILDRENCB = 0x1115, // wparam: all levels below too; lparam: WsTreeSort
    TVM_GETTOOLTIPS = 0x1119,
    TVM_GETITEMHEIGHT = 0x111C,
    TVM_SETBKCOLOR = 0x111D, // lparam of these two: a colour, or WS_NO_COLOR for the theme's
    TVM_SETTEXTCOLOR = 0x111E,
    TVM_GETBKCOLOR = 0x111F,
    TVM_GETTEXTCOLOR = 0x1120,
    TVM_SETCLEAR = 0x11F0,   // wparam: true to leave the background to whoever has the tree printed
    TVM_INSERTITEM = 0x1132, // lparam: WsTreeInsert; answers the item
    TVM_GETITEM = 0x113E,    // lparam of these two: WsTreeItem
    TVM_SETITEM = 0x113F,
    TVM_EDITLABEL = 0x1141, // It is answered with the edit, or 0.
};

constexpr uint32_t TVSIL_NORMAL = 0;
constexpr uint32_t TVSIL_STATE = 2; // State image n is image n of this list.

constexpr uint32_t TVE_COLLAPSE = 1;
constexpr uint32_t TVE_EXPAND = 2;
constexpr uint32_t TVE_TOGGLE = 3;

enum WsTreeRelation : uint32_t {
    TVGN_ROOT,
    TVGN_NEXT,
    TVGN_PREVIOUS,
    TVGN_PARENT,
    TVGN_CHILD,
    TVGN_FIRSTVISIBLE,
    TVGN_NEXTVISIBLE,
    TVGN_PREVIOUSVISIBLE,
    TVGN_DROPHILITE,
    TVGN_CARET,
};

// --- Items -------------------------------------------------------------------------------------------------

constexpr uint32_t TVIF_TEXT = 0x01;
constexpr uint32_t TVIF_IMAGE = 0x02;
constexpr uint32_t TVIF_PARAM = 0x04;
constexpr uint32_t TVIF_STATE = 0x08;
constexpr uint32_t TVIF_HANDLE = 0x10; // It need not be given.
constexpr uint32_t TVIF_SELECTEDIMAGE = 0x20;
constexpr uint32_t TVIF_CHILDREN = 0x40;

constexpr uint32_t TVIS_FOCUSED = 0x01; // It is only kept.
constexpr uint32_t TVIS_SELECTED = 0x02;
constexpr uint32_t TVIS_CUT = 0x04;
constexpr uint32_t TVIS_DROPHILITED = 0x08;
constexpr uint32_t TVIS_BOLD = 0x10;
constexpr uint32_t TVIS_EXPANDED = 0x20;
constexpr uint32_t TVIS_EXPANDEDONCE = 0x40;

// A negative image shows nothing and takes no room.
struct WsTreeItem {
    uint32_t mask = 0;
    WsTreeHandle item = 0;
    uint32_t state = 0;
    uint32_t state_mask = 0; // All bits are read, whatever it says.
    WsTextBuffer text = {};
    int32_t image = I_IMAGENONE;
    int32_t selected_image = I_IMAGENONE;
    int32_t children = 0; // The item has some, or is to look so until it is opened.
    uintptr_t data = 0;
};

struct WsTreeInsert {
    WsTreeHandle parent = TVI_ROOT;
    WsTreeHandle after = TVI_LAST; // An item that isn't the parent's child also means the end.
    WsTreeItem item = {};
};

struct WsTreeSort {
    WsTreeHandle parent = TVI_ROOT;
    WsItemCompare compare = nullptr;
    uintptr_t context = 0;
    const WsLooseItems* loose = nullptr; // Without them, no item is known to be in order.
};

constexpr uint32_t TVHT_NOWHERE = 0x01;
constexpr uint32_t TVHT_ONITEMICON = 0x02;
constexpr uint32_t TVHT_ONITEMLABEL = 0x04;
constexpr uint32_t TVHT_ONITEMINDENT = 0x08;
constexpr uint32_t TVHT_ONITEMBUTTON = 0x10;
constexpr uint32_t TVHT_ONITEMRIGHT = 0x20;
constexpr uint32_t TVHT_ONITEMSTATEICON = 0x40;

struct WsTreeHit {
    WsPoint point = {}; // in the client area
    uint32_t flags = TVHT_NOWHERE;
    WsTreeHandle item = 0;
};

// --- Notifications -----------------------------------------------------------------------------------------
// The NM_... codes come with the head alone; any answer but 0 keeps a click from doing more. NM_DBLCLK comes
// only for a row that has an item. All below of which no more is said come with a WsTreeNotify, and those in
// -ING are refused by any answer but 0.

constexpr int32_t TVN_KEYDOWN = -412; // WsKeyNotify
constexpr int32_t TVN_SELCHANGING = -450;
constexpr int32_t TVN_SELCHANGED = -451;
constexpr int32_t TVN_GETDISPINFO = -452; // WsTreeItemNotify; the receiver fills in what the mask asks for
constexpr int32_t TVN_ITEMEXPANDING = -454;
constexpr int32_t TVN_ITEMEXPANDED = -455;
constexpr int32_t TVN_BEGINDRAG = -456;
constexpr int32_t TVN_BEGINRDRAG = -457;
constexpr int32_t TVN_DELETEITEM = -458;     // The item is the old one.
constexpr int32_t TVN_BEGINLABELEDIT = -459; // WsTreeItemNotify; any answer but 0 refuses
constexpr int32_t TVN_ENDLABELEDIT = -460;   // the same, without text if cancelled; any answer but 0 takes it

// What has changed the selection.
constexpr uint32_t TVC_UNKNOWN = 0;
constexpr uint32_t TVC_BYMOUSE = 1;
constexpr uint32_t TVC_BYKEYBOARD = 2;

// The items have their number, state and data.
struct WsTreeNotify {
    WsNotify head = {};
    uint32_t action = 0; // TVE_... or TVC_...
    WsTreeItem old_item = {};
    WsTreeItem new_item = {};
    WsPoint point = {}; // of a drag, in the client area
};

struct WsTreeItemNotify {
    WsNotify head = {};
    WsTreeItem item = {};
};

// --- Whole branches ----------------------------------------------------------------------------------------

int32_t shr_treeview_item_depth(WsWindow tree, WsTreeHandle item); // 0 for the top level

// Opens the item and all below it, also what comes into being as the items open.
void shr_treeview_expand_all(WsWindow tree, WsTreeHandle item);

bool shr_treeview_sort(WsWindow tree, const WsTreeSort& sort); // It sorts all levels below the parent.
