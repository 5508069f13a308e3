#include "host/events/fnmaps.h"

#include "host/descriptors/fnctlclass.h"
#include "ws/ws_desktop.h"

#include <array>
#include <span>

using namespace events;

namespace {

// --- Messages ----------------------------------------------------------------------------------------------

// clang-format off
// Those without a name never come from the window layer, but scripts and modules may send them.
constexpr FN_EVENT_ROW MESSAGES[] = {
    {WM_MOVE, kxm_move}, {WM_SIZE, kxm_size}, {WM_ACTIVATE, kxm_activate}, {WM_SETFOCUS, kxm_setfocus},
    {WM_KILLFOCUS, kxm_killfocus}, {WM_ENABLE, kxm_enable}, {WM_SETREDRAW, kxm_setredraw},
    {WM_SETTEXT, kxm_settext}, {WM_GETTEXT, kxm_gettext}, {WM_GETTEXTLENGTH, kxm_gettextlength},
    {WM_PAINT, kxm_paint}, {WM_CLOSE, kxm_close}, {WM_QUERYENDSESSION, kxm_queryendsession},
    {WM_QUIT, kxm_quit}, {WM_QUERYOPEN, kxm_queryopen}, {WM_ERASEBKGND, kxm_erasebkgnd},
    {WM_SYSCOLORCHANGE, kxm_syscolorchange}, {WM_ENDSESSION, kxm_endsession}, {0x0017, kxm_systemerror},
    {WM_SHOWWINDOW, kxm_showwindow}, {0x0019, kxm_ctlcolor}, {WM_SETTINGCHANGE, kxm_wininichange},
    {0x001B, kxm_devmodechange}, {WM_ACTIVATEAPP, kxm_activateapp}, {0x001D, kxm_fontchange},
    {0x001E, kxm_timechange}, {WM_CANCELMODE, kxm_cancelmode}, {WM_SETCURSOR, kxm_setcursor},
    {WM_MOUSEACTIVATE, kxm_mouseactivate}, {WM_CHILDACTIVATE, kxm_childactivate}, {0x0023, kxm_queuesync},
    {WM_GETMINMAXINFO, kxm_getminmaxinfo}, {WM_ICONERASEBKGND, kxm_iconerasebkgnd}, {0x0028, kxm_nextdlgctl},
    {0x002A, kxm_spoolerstatus}, {WM_DRAWITEM, kxm_drawitem}, {WM_MEASUREITEM, kxm_measureitem},
    {WM_DELETEITEM, kxm_deleteitem}, {WM_VKEYTOITEM, kxm_vkeytoitem}, {WM_CHARTOITEM, kxm_chartoitem},
    {WM_SETFONT, kxm_setfont}, {WM_GETFONT, kxm_getfont}, {WM_QUERYDRAGICON, kxm_querydragicon},
    {WM_COMPAREITEM, kxm_compareitem}, {0x0041, kxm_compacting}, {0x0044, kxm_commnotify},
    {WM_WINDOWPOSCHANGING, kxm_windowposchanging}, {WM_WINDOWPOSCHANGED, kxm_windowposchanged},
    {WM_NOTIFY, kxm_notify}, {WM_CONTEXTMENU, kxm_contextmenu}, {WM_NCCREATE, kxm_nccreate},
    {WM_NCDESTROY, kxm_ncdestroy}, {WM_NCCALCSIZE, kxm_nccalcsize}, {WM_NCHITTEST, kxm_nchittest},
    {WM_NCPAINT, kxm_ncpaint}, {WM_NCACTIVATE, kxm_ncactivate}, {WM_GETDLGCODE, kxm_getdlgcode},
    {WM_NCMOUSEMOVE, kxm_ncmousemove}, {WM_NCLBUTTONDOWN, kxm_nclbuttondown},
    {WM_NCLBUTTONUP, kxm_nclbuttonup}, {WM_NCLBUTTONDBLCLK, kxm_nclbuttondblclk},
    {WM_NCRBUTTONDOWN, kxm_ncrbuttondown}, {WM_NCRBUTTONUP, kxm_ncrbuttonup},
    {WM_NCRBUTTONDBLCLK, kxm_ncrbuttondblclk}, {WM_NCMBUTTONDOWN, kxm_ncmbuttondown},
    {WM_NCMBUTTONUP, kxm_ncmbuttonup}, {WM_NCMBUTTONDBLCLK, kxm_ncmbuttondblclk}, {WM_KEYDOWN, kxm_keydown},
    {WM_KEYUP, kxm_keyup}, {WM_CHAR, kxm_char}, {0x0103, kxm_deadchar}, {WM_SYSKEYDOWN, kxm_syskeydown},
    {WM_SYSKEYUP, kxm_syskeyup}, {WM_SYSCHAR, kxm_syschar}, {0x0107, kxm_sysdeadchar},
    {0x0110, kxm_initdialog}, {WM_COMMAND, kxm_command}, {WM_SYSCOMMAND, kxm_syscommand},
    {WM_TIMER, kxm_timer}, {WM_HSCROLL, kxm_hscroll}, {WM_VSCROLL, kxm_vscroll}, {WM_INITMENU, kxm_initmenu},
    {WM_INITMENUPOPUP, kxm_initmenupopup}, {WM_MENUSELECT, kxm_menuselect}, {WM_MENUCHAR, kxm_menuchar},
    {0x0121, kxm_enteridle}, {WM_MOUSEMOVE, kxm_mousemove}, {WM_LBUTTONDOWN, kxm_lbuttondown},
    {WM_LBUTTONUP, kxm_lbuttonup}, {WM_LBUTTONDBLCLK, kxm_lbuttondblclk}, {WM_RBUTTONDOWN, kxm_rbuttondown},
    {WM_RBUTTONUP, kxm_rbuttonup}, {WM_RBUTTONDBLCLK, kxm_rbuttondblclk}, {WM_MBUTTONDOWN, kxm_mbuttondown},
    {WM_MBUTTONUP, kxm_mbuttonup}, {WM_MBUTTONDBLCLK, kxm_mbuttondblclk}, {WM_PARENTNOTIFY, kxm_parentnotify},
    {WM_MDICREATE, kxm_mdicreate}, {WM_MDIDESTROY, kxm_mdidestroy}, {WM_MDIACTIVATE, kxm_mdiactivate},
    {WM_MDIRESTORE, kxm_mdirestore}, {WM_MDINEXT, kxm_mdinext}, {WM_MDIMAXIMIZE, kxm_mdimaximize},
    {WM_MDITILE, kxm_mditile}, {WM_MDICASCADE, kxm_mdicascade}, {WM_MDIICONARRANGE, kxm_mdiiconarrange},
    {WM_MDIGETACTIVE, kxm_mdigetactive}, {WM_MDISETMENU, kxm_mdisetmenu}, {WM_DROPFILES, kxm_dropfiles},
    {WM_CUT, kxm_cut}, {WM_COPY, kxm_copy}, {WM_PASTE, kxm_paste}, {WM_CLEAR, kxm_clear}, {WM_UNDO, kxm_undo},
    {0x0305, kxm_renderformat}, {0x0306, kxm_renderallformats}, {0x0307, kxm_destroyclipboard},
    {0x0308, kxm_drawclipboard}, {0x0309, kxm_paintclipboard}, {0x030A, kxm_vscrollclipboard},
    {0x030B, kxm_sizeclipboard}, {0x030C, kxm_askcbformatname}, {0x030D, kxm_changecbchain},
    {0x030E, kxm_hscrollclipboard}, {WM_QUERYNEWPALETTE, kxm_querynewpalette},
    {0x0310, kxm_paletteischanging}, {WM_PALETTECHANGED, kxm_palettechanged}, {0x0381, kxm_rcresult},
    {0x0382, kxm_hookrcresult}, {0x0383, kxm_globalrcchange}, {0x0384, kxm_skb}, {0x0385, kxm_heditctl},
    {0x03A0, kxm_mmjoy1move}, {0x03A1, kxm_mmjoy2move}, {0x03A2, kxm_mmjoy1zmove}, {0x03A3, kxm_mmjoy2zmove},
    {0x03B5, kxm_mmjoy1buttondown}, {0x03B6, kxm_mmjoy2buttondown}, {0x03B7, kxm_mmjoy1buttonup},
    {0x03B8, kxm_mmjoy2buttonup}, {0x03B9, kxm_mmmcinotify}, {0x03BB, kxm_mmwomopen},
    {0x03BC, kxm_mmwomclose}, {0x03BD, kxm_mmwomdone}, {0x03BE, kxm_mmwimopen}, {0x03BF, kxm_mmwimclose},
    {0x03C0, kxm_mmwimdata}, {0x03C1, kxm_mmmimopen}, {0x03C2, kxm_mmmimclose}, {0x03C3, kxm_mmmimdata},
    {0x03C4, kxm_mmmimlongdata}, {0x03C5, kxm_mmmimerror}, {0x03C6, kxm_mmmimlongerror},
    {0x03C7, kxm_mmmomopen}, {0x03C8, kxm_mmmomclose}, {0x03C9, kxm_mmmomdone}, {0x03E0, kxm_ddeinitiate},
    {0x03E1, kxm_ddeterminate}, {0x03E2, kxm_ddeadvise}, {0x03E3, kxm_ddeunadvise}, {0x03E4, kxm_ddeack},
    {0x03E5, kxm_ddedata}, {0x03E6, kxm_dderequest}, {0x03E7, kxm_ddepoke}, {0x03E8, kxm_ddeexecute},
};

// These five count from WM_USER.
constexpr FN_EVENT_ROW CUSTOM_MESSAGES[] = {{0, kxm_custom01, kxm_custom75 - kxm_custom01 + 1}};

constexpr FN_EVENT_ROW BUTTON_MESSAGES[] = {
    {0, kxm_bmgetcheck}, {1, kxm_bmsetcheck}, {2, kxm_bmgetstate}, {3, kxm_bmsetstate}, {4, kxm_bmsetstyle},
};

constexpr FN_EVENT_ROW DROP_DOWN_MESSAGES[] = {
    {0, kxm_cbgeteditsel}, {1, kxm_cblimittext}, {2, kxm_cbseteditsel}, {3, kxm_cbaddstring},
    {4, kxm_cbdeletestring}, {5, kxm_cbdir}, {6, kxm_cbgetcount}, {7, kxm_cbgetcursel}, {8, kxm_cbgetlbtext},
    {9, kxm_cbgetlbtextlen}, {10, kxm_cbinsertstring}, {11, kxm_cbresetcontent}, {12, kxm_cbfindstring},
    {13, kxm_cbselectstring}, {14, kxm_cbsetcursel}, {15, kxm_cbshowdropdown}, {16, kxm_cbgetitemdata},
    {17, kxm_cbsetitemdata}, {18, kxm_cbgetdroppedcontrolrect}, {19, kxm_cbsetitemheight},
    {20, kxm_cbgetitemheight}, {21, kxm_cbsetextendedui}, {22, kxm_cbgetextendedui},
    {23, kxm_cbgetdroppedstate}, {24, kxm_cbfindstringexact},
};

constexpr FN_EVENT_ROW EDIT_MESSAGES[] = {
    {0, kxm_emgetsel}, {1, kxm_emsetsel}, {2, kxm_emgetrect}, {3, kxm_emsetrect}, {4, kxm_emsetrectnp},
    {5, kxm_emscroll}, {6, kxm_emlinescroll}, {8, kxm_emgetmodify}, {9, kxm_emsetmodify},
    {10, kxm_emgetlinecount}, {11, kxm_emlineindex}, {12, kxm_emsethandle}, {13, kxm_emgethandle},
    {14, kxm_emgetthumb}, {17, kxm_emlinelength}, {18, kxm_emreplacesel}, {19, kxm_emsetfont},
    {20, kxm_emgetline}, {21, kxm_emlimittext}, {22, kxm_emcanundo}, {23, kxm_emundo}, {24, kxm_emfmtlines},
    {25, kxm_emlinefromchar}, {26, kxm_emsetwordbreak}, {27, kxm_emsettabstops}, {28, kxm_emsetpasswordchar},
    {29, kxm_ememptyundobuffer}, {30, kxm_emgetfirstvisibleline}, {31, kxm_emsetreadonly},
    {32, kxm_emsetwordbreakproc}, {33, kxm_emgetwordbreakproc}, {34, kxm_emgetpasswordchar},
};

constexpr FN_EVENT_ROW LIST_BOX_MESSAGES[] = {
    {1, kxm_lbaddstring}, {2, kxm_lbinsertstring}, {3, kxm_lbdeletestring}, {5, kxm_lbresetcontent},
    {6, kxm_lbsetsel}, {7, kxm_lbsetcursel}, {8, kxm_lbgetsel}, {9, kxm_lbgetcursel}, {10, kxm_lbgettext},
    {11, kxm_lbgettextlen}, {12, kxm_lbgetcount}, {13, kxm_lbselectstring}, {14, kxm_lbdir},
    {15, kxm_lbgettopindex}, {16, kxm_lbfindstring}, {17, kxm_lbgetselcount}, {18, kxm_lbgetselitems},
    {19, kxm_lbsettabstops}, {20, kxm_lbgethorizontalextent}, {21, kxm_lbsethorizontalextent},
    {22, kxm_lbsetcolumnwidth}, {24, kxm_lbsettopindex}, {25, kxm_lbgetitemrect}, {26, kxm_lbgetitemdata},
    {27, kxm_lbsetitemdata}, {28, kxm_lbselitemrange}, {31, kxm_lbsetcaretindex}, {32, kxm_lbgetcaretindex},
    {33, kxm_lbsetitemheight}, {34, kxm_lbgetitemheight}, {35, kxm_lbfindstringexact},
};

constexpr FN_EVENT_ROW ROWBOARD_MESSAGES[] = {
    {1302, kxm_rbescape}, {1324, kxm_rbscrollhome}, {1325, kxm_rbscrolllinehome}, {1326, kxm_rbscrollend},
    {1327, kxm_rbscrolllineend}, {1346, kxm_rbclosedropdown},
};

// clang-format on

// Every message of every window is looked up here.
constexpr auto EVENT_OF_MESSAGE = [] {
    std::array<uint16_t, WM_USER> map;
    map.fill(FN_UNMAPPED);
    for (const FN_EVENT_ROW& row : MESSAGES)
        map[row.code] = row.event;
    return map;
}();

uint32_t find(FN_EVENT_ROWS rows, int32_t code) {
    for (const FN_EVENT_ROW& row : rows) {
        const uint32_t offset = static_cast<uint32_t>(code) - static_cast<uint32_t>(row.code);
        if (offset < row.length)
            return row.event + offset;
    }
    return FN_UNMAPPED;
}

} // namespace

uint32_t FN_MessageEvent(uint32_t message, FN_MESSAGE_MAP map) {
    if (message < WM_USER)
        return EVENT_OF_MESSAGE[message];
    const uint32_t offset = message - WM_USER;
    switch (map) {
    case FN_MESSAGE_MAP::Custom: return find(CUSTOM_MESSAGES, offset);
    case FN_MESSAGE_MAP::Button: return find(BUTTON_MESSAGES, offset);
    case FN_MESSAGE_MAP::DropDown: return find(DROP_DOWN_MESSAGES, offset);
    case FN_MESSAGE_MAP::Edit: return find(EDIT_MESSAGES, offset);
    case FN_MESSAGE_MAP::ListBox: return find(LIST_BOX_MESSAGES, offset);
    case FN_MESSAGE_MAP::Rowboard: return find(ROWBOARD_MESSAGES, message);
    case FN_MESSAGE_MAP::None: break;
    }
    return FN_UNMAPPED;
}

uint32_t FN_CommandEvent(uint16_t class_id, uint16_t code) {
    const auto& [own, more] = FN_ClassOf(class_id).commands;
    const uint32_t event = find(own, static_cast<int16_t>(code));
    return event == FN_UNMAPPED ? find(more, static_cast<int16_t>(code)) : event;
}

uint32_t FN_NotifyEvent(uint16_t class_id, int32_t code) {
    return find(FN_ClassOf(class_id).notices, code);
}
