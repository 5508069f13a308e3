// The numbers of the messages that all windows share, and of the codes that these messages carry. Scripts
// send and store them as plain numbers, so none of them may change. A control class has its own in its
// header.
//
// Two 16-bit halves of a parameter are written {low, high} below.
#pragma once

#include <cstdint>

enum WsMessageNumber : uint32_t {
    WM_NULL = 0x0000,   // It only wakes a loop.
    WM_CREATE = 0x0001, // lparam: WsCreation; the answer -1 refuses the window
    WM_DESTROY = 0x0002,
    WM_MOVE = 0x0003,      // lparam: the client area's origin {x, y}
    WM_SIZE = 0x0005,      // wparam: SIZE_...; lparam: the client area's {width, height}
    WM_ACTIVATE = 0x0006,  // wparam: {WA_..., minimised}; lparam: the other window
    WM_SETFOCUS = 0x0007,  // wparam: the window that had the focus
    WM_KILLFOCUS = 0x0008, // wparam: the window that gets it
    WM_ENABLE = 0x000A,    // wparam: enabled
    WM_SETREDRAW = 0x000B, // wparam: painting is allowed
    WM_SETTEXT = 0x000C,   // lparam: a terminated text, or null
    WM_GETTEXT = 0x000D,   // wparam: the buffer's units; lparam: the buffer; answers the units copied
    WM_GETTEXTLENGTH = 0x000E,
    WM_PAINT = 0x000F, // wparam: 0, or a DC to paint into
    WM_CLOSE = 0x0010,
    WM_QUERYENDSESSION = 0x0011,
    WM_QUIT = 0x0012,
    WM_QUERYOPEN = 0x0013,  // The answer 0 keeps a minimised window so.
    WM_ERASEBKGND = 0x0014, // wparam: the DC; answers whether it has erased
    WM_SYSCOLORCHANGE = 0x0015,
    WM_ENDSESSION = 0x0016,
    WM_SHOWWINDOW = 0x0018, // wparam: about to be shown
    WM_SETTINGCHANGE = 0x001A,
    WM_CANCELMODE = 0x001F,
    WM_SETCURSOR = 0x0020,     // wparam: the window under the pointer; lparam: {HT..., mouse message}
    WM_MOUSEACTIVATE = 0x0021, // wparam: the top-level window; lparam: as before; answers MA_...
    WM_CHILDACTIVATE = 0x0022,
    WM_GETMINMAXINFO = 0x0024, // lparam: WsMinMax
    WM_ICONERASEBKGND = 0x0027,
    WM_DRAWITEM = 0x002B,    // wparam: the control's id; lparam: WsDrawItem
    WM_MEASUREITEM = 0x002C, // lparam: WsMeasureItem
    WM_DELETEITEM = 0x002D,  // lparam: WsDeleteItem
    WM_VKEYTOITEM = 0x002E,
    WM_CHARTOITEM = 0x002F,
    WM_SETFONT = 0x0030, // wparam: the font, which stays the sender's; lparam: redraw
    WM_GETFONT = 0x0031,
    WM_QUERYDRAGICON = 0x0037,
    WM_COMPAREITEM = 0x0039, // lparam: WsCompareItem
    WM_GETOBJECT = 0x003D,
    WM_WINDOWPOSCHANGING = 0x0046, // lparam: WsWindowPos, which the procedure may change
    WM_WINDOWPOSCHANGED = 0x0047,  // lparam: WsWindowPos; default processing sends WM_MOVE and WM_SIZE
    WM_NOTIFY = 0x004E,            // wparam: the control's id; lparam: a record that begins with WsNotify
    WM_INPUTLANGCHANGEREQUEST = 0x0050,
    WM_HELP = 0x0053,         // lparam: WsHelpInfo
    WM_CONTEXTMENU = 0x007B,  // wparam: the window clicked; lparam: the point on the screen
    WM_STYLECHANGED = 0x007D, // wparam: WS_WORD_STYLE or WS_WORD_EX_STYLE; lparam: WsStyleChange
    WM_GETICON = 0x007F,      // wparam: ICON_...
    WM_SETICON = 0x0080,      // wparam: ICON_...; lparam: the icon; answers the one before
    WM_NCCREATE = 0x0081,     // lparam: WsCreation; the answer 0 refuses the window
    WM_NCDESTROY = 0x0082,
    WM_NCCALCSIZE = 0x0083, // lparam: a WsRect, the window's on entry and the client area's on return
    WM_NCHITTEST = 0x0084,  // lparam: a point on the screen; answers HT...
    WM_NCPAINT = 0x0085,
    WM_NCACTIVATE = 0x0086, // wparam: active; lparam: the other window; the answer 0 refuses to give way
    WM_GETDLGCODE = 0x0087, // It is answered with DLGC_... bits.

    // wparam: HT...; lparam: the point on the screen
    WM_NCMOUSEMOVE = 0x00A0,
    WM_NCLBUTTONDOWN = 0x00A1,
    WM_NCLBUTTONUP = 0x00A2,
    WM_NCLBUTTONDBLCLK = 0x00A3,
    WM_NCRBUTTONDOWN = 0x00A4,
    WM_NCRBUTTONUP = 0x00A5,
    WM_NCRBUTTONDBLCLK = 0x00A6,
    WM_NCMBUTTONDOWN = 0x00A7,
    WM_NCMBUTTONUP = 0x00A8,
    WM_NCMBUTTONDBLCLK = 0x00A9,

    // wparam: the key or the UTF-16 unit; lparam: a count of 1 and the WS_KEY_... bits
    WM_KEYFIRST = 0x0100,
    WM_KEYDOWN = 0x0100,
    WM_KEYUP = 0x0101,
    WM_CHAR = 0x0102,
    WM_SYSKEYDOWN = 0x0104,
    WM_SYSKEYUP = 0x0105,
    WM_SYSCHAR = 0x0106,
    WM_KEYLAST = 0x0109,

    WM_COMMAND = 0x0111,    // wparam: {id, code}; lparam: the control, or 0 for a menu or an accelerator
    WM_SYSCOMMAND = 0x0112, // wparam: SC_..., whose low four bits are the layer's own
    WM_TIMER = 0x0113,
    WM_HSCROLL = 0x0114, // wparam: {SB_..., position}; lparam: the control, or 0 for the window's own bar
    WM_VSCROLL = 0x0115,
    WM_INITMENU = 0x0116,      // wparam: the menu
    WM_INITMENUPOPUP = 0x0117, // wparam: the menu; lparam: {its position, it is the system menu}
    WM_MENUSELECT = 0x011F,    // wparam: {id, or position of a submenu, MF_...}; lparam: the item's menu
    WM_MENUCHAR = 0x0120,      // wparam: {character, MF_...}; lparam: the menu; answers {position, MNC_...}
    WM_CHANGEUISTATE = 0x0127,
    WM_QUERYUISTATE = 0x0129,

    // wparam: the DC, in which the colours are left; lparam: the control; answers a brush
    WM_CTLCOLORMSGBOX = 0x0132,
    WM_CTLCOLOREDIT = 0x0133,
    WM_CTLCOLORLISTBOX = 0x0134,
    WM_CTLCOLORBTN = 0x0135,
    WM_CTLCOLORDLG = 0x0136,
    WM_CTLCOLORSCROLLBAR = 0x0137,
    WM_CTLCOLORSTATIC = 0x0138,

    // wparam: MK_... bits; lparam: the point in the client area
    WM_MOUSEFIRST = 0x0200,
    WM_MOUSEMOVE = 0x0200,
    WM_LBUTTONDOWN = 0x0201,
    WM_LBUTTONUP = 0x0202,
    WM_LBUTTONDBLCLK = 0x0203,
    WM_RBUTTONDOWN = 0x0204,
    WM_RBUTTONUP = 0x0205,
    WM_RBUTTONDBLCLK = 0x0206,
    WM_MBUTTONDOWN = 0x0207,
    WM_MBUTTONUP = 0x0208,
    WM_MBUTTONDBLCLK = 0x0209,
    WM_MOUSEWHEEL = 0x020A, // wparam: {MK_..., distance}; lparam: the point on the screen
    WM_MOUSELAST = 0x020E,

    WM_PARENTNOTIFY = 0x0210, // wparam: the button's message; lparam: the point in the receiver's client area
    WM_ENTERMENULOOP = 0x0211,
    WM_EXITMENULOOP = 0x0212,
    WM_SIZING = 0x0214,         // wparam: WMSZ_...; lparam: the proposed WsRect, which may be changed
    WM_CAPTURECHANGED = 0x0215, // lparam: the window that has the capture now

    // ws_mdi.h describes these.
    WM_MDICREATE = 0x0220,
    WM_MDIDESTROY = 0x0221,
    WM_MDIACTIVATE = 0x0222,
    WM_MDIRESTORE = 0x0223,
    WM_MDINEXT = 0x0224,
    WM_MDIMAXIMIZE = 0x0225,
    WM_MDITILE = 0x0226,
    WM_MDICASCADE = 0x0227,
    WM_MDIICONARRANGE = 0x0228,
    WM_MDIGETACTIVE = 0x0229,
    WM_MDISETMENU = 0x0230,
    WM_MDIREFRESHMENU = 0x0234,

    WM_ENTERSIZEMOVE = 0x0231,
    WM_EXITSIZEMOVE = 0x0232,
    WM_IME_NOTIFY = 0x0282,
    WM_MOUSELEAVE = 0x02A3,
    WM_CUT = 0x0300,
    WM_COPY = 0x0301,
    WM_PASTE = 0x0302,
    WM_CLEAR = 0x0303,
    WM_UNDO = 0x0304,
    WM_QUERYNEWPALETTE = 0x030F, // This and the next are never sent: the screen has true colour.
    WM_PALETTECHANGED = 0x0311,
    WM_PRINT = 0x0317,        // wparam: a DC; lparam: PRF_... bits
    WM_PRINTCLIENT = 0x0318,  // the same
    WM_THEMECHANGED = 0x031A, // It is never sent.

    // The layer's own. It goes to a window that has become active, and to all round one that has had the
    // focus and can't keep it, from the inside out. wparam: the one that had it, or 0; answers the one that
    // gets it, or 0 to leave the choice to the next.
    WM_CHOOSEFOCUS = 0x0340,

    WM_USER = 0x0400,
};

// WM_SIZE
constexpr uint32_t SIZE_RESTORED = 0;
constexpr uint32_t SIZE_MINIMIZED = 1;
constexpr uint32_t SIZE_MAXIMIZED = 2;

// WM_ACTIVATE
constexpr uint32_t WA_INACTIVE = 0;
constexpr uint32_t WA_ACTIVE = 1;
constexpr uint32_t WA_CLICKACTIVE = 2;

// WM_MOUSEACTIVATE: "eat" drops the click.
constexpr int32_t MA_ACTIVATE = 1;
constexpr int32_t MA_ACTIVATEANDEAT = 2;
constexpr int32_t MA_NOACTIVATE = 3;
constexpr int32_t MA_NOACTIVATEANDEAT = 4;

// WM_SETICON
constexpr uint32_t ICON_SMALL = 0;
constexpr uint32_t ICON_BIG = 1;

// WM_STYLECHANGED
constexpr int32_t WS_WORD_STYLE = -16;
constexpr int32_t WS_WORD_EX_STYLE = -20;

// WM_GETOBJECT
constexpr int32_t OBJID_CLIENT = -4;

// The part of a window that lies under a point.
enum WsHit : int32_t {
    HTTRANSPARENT = -1, // The window below is asked instead.
    HTNOWHERE = 0,
    HTCLIENT = 1,
    HTCAPTION = 2,
    HTSYSMENU = 3,
    HTSIZE = 4, // the corner between two scroll bars
    HTMENU = 5,
    HTHSCROLL = 6,
    HTVSCROLL = 7,
    HTMINBUTTON = 8,
    HTMAXBUTTON = 9,
    HTLEFT = 10,
    HTRIGHT = 11,
    HTTOP = 12,
    HTTOPLEFT = 13,
    HTTOPRIGHT = 14,
    HTBOTTOM = 15,
    HTBOTTOMLEFT = 16,
    HTBOTTOMRIGHT = 17,
    HTBORDER = 18,
    HTCLOSE = 20,
    HTHELP = 21,
};

// WM_SIZING: the edges are in the order of HTLEFT to HTBOTTOMRIGHT.
enum WsSizingEdge : uint32_t {
    WMSZ_LEFT = 1,
    WMSZ_RIGHT,
    WMSZ_TOP,
    WMSZ_TOPLEFT,
    WMSZ_TOPRIGHT,
    WMSZ_BOTTOM,
    WMSZ_BOTTOMLEFT,
    WMSZ_BOTTOMRIGHT,
};

// WM_SYSCOMMAND
constexpr uint32_t SC_MASK = 0xFFF0;
constexpr uint32_t SC_SIZE = 0xF000; // plus WMSZ_... when the mouse does it
constexpr uint32_t SC_MOVE = 0xF010; // plus HTCAPTION when the mouse does it
constexpr uint32_t SC_MINIMIZE = 0xF020;
constexpr uint32_t SC_MAXIMIZE = 0xF030;
constexpr uint32_t SC_NEXTWINDOW = 0xF040;
constexpr uint32_t SC_PREVWINDOW = 0xF050;
constexpr uint32_t SC_CLOSE = 0xF060;
constexpr uint32_t SC_VSCROLL = 0xF070;
constexpr uint32_t SC_HSCROLL = 0xF080;
constexpr uint32_t SC_MOUSEMENU = 0xF090;
constexpr uint32_t SC_KEYMENU = 0xF100; // lparam: the character typed with Alt, or 0
constexpr uint32_t SC_RESTORE = 0xF120;
constexpr uint32_t SC_TASKLIST = 0xF130;
constexpr uint32_t SC_CONTEXTHELP = 0xF180;

// WM_HSCROLL and WM_VSCROLL: "up" is to the left on a horizontal bar.
enum WsScrollCode : uint32_t {
    SB_LINEUP,
    SB_LINEDOWN,
    SB_PAGEUP,
    SB_PAGEDOWN,
    SB_THUMBPOSITION,
    SB_THUMBTRACK,
    SB_TOP,
    SB_BOTTOM,
    SB_ENDSCROLL,
};

// WM_PRINT and WM_PRINTCLIENT
constexpr uint32_t PRF_CHECKVISIBLE = 0x01;
constexpr uint32_t PRF_NONCLIENT = 0x02;
constexpr uint32_t PRF_CLIENT = 0x04;
constexpr uint32_t PRF_ERASEBKGND = 0x08;
constexpr uint32_t PRF_CHILDREN = 0x10;
constexpr uint32_t PRF_OWNED = 0x20;
constexpr uint32_t PRF_WITHOUT_TEXT = 0x10000; // Buttons and edits leave their text out.

// WM_GETDLGCODE: which keys a control wants for itself, and what kind of control it is.
constexpr uint32_t DLGC_WANTARROWS = 0x0001;
constexpr uint32_t DLGC_WANTTAB = 0x0002;
constexpr uint32_t DLGC_WANTALLKEYS = 0x0004;
constexpr uint32_t DLGC_HASSETSEL = 0x0008;
constexpr uint32_t DLGC_DEFPUSHBUTTON = 0x0010;
constexpr uint32_t DLGC_UNDEFPUSHBUTTON = 0x0020;
constexpr uint32_t DLGC_RADIOBUTTON = 0x0040;
constexpr uint32_t DLGC_WANTCHARS = 0x0080;
constexpr uint32_t DLGC_STATIC = 0x0100;
constexpr uint32_t DLGC_BUTTON = 0x2000;

// WM_NOTIFY: the codes that several classes send.
constexpr int32_t NM_CLICK = -2;
constexpr int32_t NM_DBLCLK = -3;
constexpr int32_t NM_RETURN = -4;
constexpr int32_t NM_RCLICK = -5;
constexpr int32_t NM_RDBLCLK = -6;
constexpr int32_t NM_SETFOCUS = -7;
constexpr int32_t NM_KILLFOCUS = -8;
