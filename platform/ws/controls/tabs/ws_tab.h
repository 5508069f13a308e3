// The class "KXTabControl32_100": tabs round a display area, in which its owner shows child windows as pages.
// Tabs count from 0, and -1 is none. A hidden tab counts and keeps its index, but is neither drawn nor
// clicked; a disabled one can't be chosen by the user. The first tab that comes into an empty control is
// selected, and deleting the selected tab leaves none selected. The image list stays the sender's.
#pragma once

#include "ws/controls/views/ws_view_records.h"

constexpr char16_t WS_TAB_CLASS[] = u"KXTabControl32_100";

// The combined style. At creation its low half comes from the window's style, and its high half from the
// creation parameter, which is the number itself and no address. Later only TCM_SETSTYLE changes it.
constexpr uint32_t TCS_FORCELABELLEFT = 0x0020;
constexpr uint32_t TCS_MULTILINE = 0x0200;
constexpr uint32_t TCS_FIXEDWIDTH = 0x0400;        // All tabs are as wide as the widest.
constexpr uint32_t TCS_RAGGEDRIGHT = 0x0800;       // Several rows are not stretched to the full width.
constexpr uint32_t TCS_FOCUSONBUTTONDOWN = 0x1000; // Without it, only a click on the selected tab focuses.
constexpr uint32_t TCS_ON_LEFT = 0x00010000;
constexpr uint32_t TCS_ON_RIGHT = 0x00020000;
constexpr uint32_t TCS_ON_BOTTOM = 0x00040000;
// With these two, the tabs up to the selected one stand on the side named first, and the rest opposite.
constexpr uint32_t TCS_ON_LEFT_AND_RIGHT = 0x00080000;
constexpr uint32_t TCS_ON_TOP_AND_BOTTOM = 0x00100000;
constexpr uint32_t TCS_SIDES_SWAPPED = 0x10000000;
constexpr uint32_t TCS_POSITION_MASK = 0x101F0000;
constexpr uint32_t TCS_BOLD_SELECTION = 0x00200000;
constexpr uint32_t TCS_LABEL_RIGHT = 0x00400000;
constexpr uint32_t TCS_PICTURE_RIGHT = 0x00800000;
constexpr uint32_t TCS_NO_TEXT = 0x01000000;
constexpr uint32_t TCS_NO_PICTURE = 0x02000000;
constexpr uint32_t TCS_PERPENDICULAR_TEXT = 0x04000000; // The labels run across their side, not along it.
constexpr uint32_t TCS_TIPS = 0x08000000;

// Unless more is said, wparam is the tab and the answer tells success.
enum WsTabMessage : uint32_t {
    TCM_SETBKCOLOR = 0x1301, // lparam: the colour behind the tabs; with a high byte the parent's shows
    TCM_GETIMAGELIST = 0x1302,
    TCM_SETIMAGELIST = 0x1303, // lparam: the list; answers the one before
    TCM_GETITEMCOUNT = 0x1304,
    TCM_DELETEITEM = 0x1308,
    TCM_DELETEALLITEMS = 0x1309,
    TCM_GETITEMRECT = 0x130A, // lparam: a WsRect
    TCM_GETCURSEL = 0x130B,
    TCM_SETCURSEL = 0x130C,    // It notifies nobody, and is answered with the tab before, or -1.
    TCM_HITTEST = 0x130D,      // lparam: WsTabHit; answers the tab
    TCM_SETTEXTCOLOR = 0x1324, // lparam of these two: the colour for tabs without their own
    TCM_SETTEXTBKCOLOR = 0x1326,
    TCM_ADJUSTRECT = 0x1328,  // lparam: a WsRect, cut to the display area, or with wparam grown from it
    TCM_REMOVEIMAGE = 0x132A, // wparam: the image; those of all tabs are renumbered
    TCM_GETITEM = 0x133C,     // lparam of these three: WsTabItem
    TCM_SETITEM = 0x133D,
    TCM_INSERTITEM = 0x133E,     // It is answered with the real index, or -1.
    TCM_SETSTYLE = 0x1364,       // lparam: the combined style
    TCM_ADOPTIMAGELIST = 0x1365, // lparam: a list that ends with the control, or with the next that comes so
};

constexpr uint32_t TCIF_TEXT = 0x0001;
constexpr uint32_t TCIF_IMAGE = 0x0002;
constexpr uint32_t TCIF_PARAM = 0x0008;
constexpr uint32_t TCIF_VISIBLE = 0x0200;
constexpr uint32_t TCIF_DISABLED = 0x0400;
constexpr uint32_t TCIF_BACK_COLOR = 0x1000;
constexpr uint32_t TCIF_SELECTED_BACK_COLOR = 0x2000;
constexpr uint32_t TCIF_TEXT_COLOR = 0x4000;
constexpr uint32_t TCIF_TIP = 0x8000;

struct WsTabItem {
    uint32_t mask = 0;
    WsTextBuffer text = {}; // An ampersand marks the mnemonic.
    int32_t image = WS_NO_IMAGE;
    uintptr_t data = 0;
    WsColor back_color = WS_NO_COLOR;
    WsColor selected_back_color = WS_NO_COLOR;
    WsColor text_color = WS_NO_COLOR;
    WsTextBuffer tip = {};
    bool disabled = false;
    bool visible = true;
};

struct WsTabHit {
    WsPoint point = {}; // in the client area
};

// The NM_... codes come with the head alone.
constexpr int32_t TCN_KEYDOWN = -550;     // WsKeyNotify
constexpr int32_t TCN_SELCHANGE = -551;   // WsTabNotify
constexpr int32_t TCN_SELCHANGING = -552; // the same, before it; any answer but 0 refuses

struct WsTabNotify {
    WsNotify head = {};
    int32_t current = -1; // before the change
    int32_t requested = -1;
};
