#include "host/events/fnmaps.h"

#include "numbers/events.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/ws_desktop.h"

#include <array>
#include <span>

using namespace events;

namespace {

struct Row {
    int32_t code;
    uint32_t event;
};

// --- Messages ----------------------------------------------------------------------------------------------

// clang-format off
// Those without a name never come from the window layer, but scripts and modules may send them.
constexpr Row MESSAGES[] = {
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

// These four count from WM_USER.
constexpr Row BUTTON_MESSAGES[] = {
    {0, kxm_bmgetcheck}, {1, kxm_bmsetcheck}, {2, kxm_bmgetstate}, {3, kxm_bmsetstate}, {4, kxm_bmsetstyle},
};

constexpr Row DROP_DOWN_MESSAGES[] = {
    {0, kxm_cbgeteditsel}, {1, kxm_cblimittext}, {2, kxm_cbseteditsel}, {3, kxm_cbaddstring},
    {4, kxm_cbdeletestring}, {5, kxm_cbdir}, {6, kxm_cbgetcount}, {7, kxm_cbgetcursel}, {8, kxm_cbgetlbtext},
    {9, kxm_cbgetlbtextlen}, {10, kxm_cbinsertstring}, {11, kxm_cbresetcontent}, {12, kxm_cbfindstring},
    {13, kxm_cbselectstring}, {14, kxm_cbsetcursel}, {15, kxm_cbshowdropdown}, {16, kxm_cbgetitemdata},
    {17, kxm_cbsetitemdata}, {18, kxm_cbgetdroppedcontrolrect}, {19, kxm_cbsetitemheight},
    {20, kxm_cbgetitemheight}, {21, kxm_cbsetextendedui}, {22, kxm_cbgetextendedui},
    {23, kxm_cbgetdroppedstate}, {24, kxm_cbfindstringexact},
};

constexpr Row EDIT_MESSAGES[] = {
    {0, kxm_emgetsel}, {1, kxm_emsetsel}, {2, kxm_emgetrect}, {3, kxm_emsetrect}, {4, kxm_emsetrectnp},
    {5, kxm_emscroll}, {6, kxm_emlinescroll}, {8, kxm_emgetmodify}, {9, kxm_emsetmodify},
    {10, kxm_emgetlinecount}, {11, kxm_emlineindex}, {12, kxm_emsethandle}, {13, kxm_emgethandle},
    {14, kxm_emgetthumb}, {17, kxm_emlinelength}, {18, kxm_emreplacesel}, {19, kxm_emsetfont},
    {20, kxm_emgetline}, {21, kxm_emlimittext}, {22, kxm_emcanundo}, {23, kxm_emundo}, {24, kxm_emfmtlines},
    {25, kxm_emlinefromchar}, {26, kxm_emsetwordbreak}, {27, kxm_emsettabstops}, {28, kxm_emsetpasswordchar},
    {29, kxm_ememptyundobuffer}, {30, kxm_emgetfirstvisibleline}, {31, kxm_emsetreadonly},
    {32, kxm_emsetwordbreakproc}, {33, kxm_emgetwordbreakproc}, {34, kxm_emgetpasswordchar},
};

constexpr Row LIST_BOX_MESSAGES[] = {
    {1, kxm_lbaddstring}, {2, kxm_lbinsertstring}, {3, kxm_lbdeletestring}, {5, kxm_lbresetcontent},
    {6, kxm_lbsetsel}, {7, kxm_lbsetcursel}, {8, kxm_lbgetsel}, {9, kxm_lbgetcursel}, {10, kxm_lbgettext},
    {11, kxm_lbgettextlen}, {12, kxm_lbgetcount}, {13, kxm_lbselectstring}, {14, kxm_lbdir},
    {15, kxm_lbgettopindex}, {16, kxm_lbfindstring}, {17, kxm_lbgetselcount}, {18, kxm_lbgetselitems},
    {19, kxm_lbsettabstops}, {20, kxm_lbgethorizontalextent}, {21, kxm_lbsethorizontalextent},
    {22, kxm_lbsetcolumnwidth}, {24, kxm_lbsettopindex}, {25, kxm_lbgetitemrect}, {26, kxm_lbgetitemdata},
    {27, kxm_lbsetitemdata}, {28, kxm_lbselitemrange}, {31, kxm_lbsetcaretindex}, {32, kxm_lbgetcaretindex},
    {33, kxm_lbsetitemheight}, {34, kxm_lbgetitemheight}, {35, kxm_lbfindstringexact},
};

constexpr Row ROWBOARD_MESSAGES[] = {
    {1302, kxm_rbescape}, {1324, kxm_rbscrollhome}, {1325, kxm_rbscrolllinehome}, {1326, kxm_rbscrollend},
    {1327, kxm_rbscrolllineend}, {1346, kxm_rbclosedropdown},
};

// --- The codes of WM_COMMAND and the scroll messages -------------------------------------------------------

constexpr Row BUTTON_CODES[] = {
    {0, kxm_bnclicked}, {1, kxm_bnpaint}, {2, kxm_bnhilite}, {3, kxm_bnunhilite}, {4, kxm_bndisable},
    {5, kxm_bndoubleclicked}, {16, kxm_bnsetfocus}, {17, kxm_bnkillfocus}, {18, kxm_bndragdrop},
    {19, kxm_bndragenter}, {20, kxm_bndragleave}, {21, kxm_bndragwithin},
};

constexpr Row DROP_DOWN_CODES[] = {
    {-1, kxm_cbnerrspace}, {1, kxm_cbnselchange}, {2, kxm_cbndblclk}, {3, kxm_cbnsetfocus},
    {4, kxm_cbnkillfocus}, {5, kxm_cbneditchange}, {6, kxm_cbneditupdate}, {7, kxm_cbndropdown},
    {8, kxm_cbncloseup}, {9, kxm_cbnselendok}, {10, kxm_cbnselendcancel}, {16, kxm_cbnendrec},
    {17, kxm_cbndelayedrecogfail}, {18, kxm_cbnrcresult}, {19, kxm_cbnmodified}, {20, kxm_cbndragdrop},
    {21, kxm_cbndragenter}, {22, kxm_cbndragleave}, {23, kxm_cbndragwithin},
};

constexpr Row EDIT_CODES[] = {
    {EN_SETFOCUS, kxm_ensetfocus}, {EN_KILLFOCUS, kxm_enkillfocus}, {EN_CHANGE, kxm_enchange},
    {EN_UPDATE, kxm_enupdate}, {EN_ERRSPACE, kxm_enerrspace}, {EN_MAXTEXT, kxm_enmaxtext},
    {EN_HSCROLL, kxm_enhscroll}, {EN_VSCROLL, kxm_envscroll}, {FN_EN_MODIFIED, kxm_enmodified}, {1549, kxm_endragdrop},
    {1550, kxm_endragenter}, {1551, kxm_endragleave}, {1552, kxm_endragwithin},
};

constexpr Row LIST_BOX_CODES[] = {
    {-2, kxm_lbnerrspace}, {1, kxm_lbnselchange}, {2, kxm_lbndblclk}, {3, kxm_lbnselcancel},
    {4, kxm_lbnsetfocus}, {5, kxm_lbnkillfocus}, {16, kxm_lbndragdrop}, {17, kxm_lbndragenter},
    {18, kxm_lbndragleave}, {19, kxm_lbndragwithin},
};

constexpr Row SLIDER_CODES[] = {
    {0, kxm_sbnlineup}, {1, kxm_sbnlinedown}, {2, kxm_sbnpageup}, {3, kxm_sbnpagedown},
    {4, kxm_sbnthumbposition}, {5, kxm_sbnthumbtrack}, {6, kxm_sbntop}, {7, kxm_sbnbottom},
    {8, kxm_sbnendscroll}, {19, kxm_sbnsetfocus}, {20, kxm_sbnkillfocus}, {21, kxm_sbndragdrop},
    {22, kxm_sbndragenter}, {23, kxm_sbndragleave}, {24, kxm_sbndragwithin},
};

constexpr Row OLE_CODES[] = {
    {32, kxm_omndragenter}, {33, kxm_omndragwithin}, {34, kxm_omndragleave}, {35, kxm_omndragdrop},
    {36, kxm_omndatachange}, {37, kxm_omnviewchange}, {38, kxm_omnsave}, {39, kxm_omnrename},
    {40, kxm_omnclose}, {41, kxm_omnsaveobject},
};

constexpr Row RICH_TEXT_CODES[] = {
    {1, kxm_renpictureselected}, {2, kxm_reninputfieldselected}, {3, kxm_rendoubleclicked},
    {4, kxm_renfileexists}, {5, kxm_renprintheader}, {6, kxm_renprintfooter}, {7, kxm_renmodified},
    {8, kxm_renrbuttondown}, {9, kxm_renhscroll}, {10, kxm_renvscroll}, {11, kxm_renlbuttondown},
    {12, kxm_renlbuttonup}, {13, kxm_renmousemove}, {14, kxm_renrbuttonup}, {15, kxm_renkey},
    {16, kxm_rensetfocus}, {17, kxm_renkillfocus}, {90, kxm_rendragdrop}, {91, kxm_rendragenter},
    {92, kxm_rendragleave}, {93, kxm_rendragwithin},
};

constexpr Row ROWBOARD_CODES[] = {
    {0x100, kxm_rbnitemchange}, {0x200, kxm_rbnitemvalidationerror}, {0x300, kxm_rbnretrievestart},
    {0x301, kxm_rbnretrieveend}, {0x302, kxm_rbnretrieverow}, {0x400, kxm_rbnupdatestart},
    {0x401, kxm_rbnupdateend}, {0x500, kxm_rbnlbuttondblclk}, {0x501, kxm_rbnlbuttonclk},
    {0x502, kxm_rbnrbuttondblclk}, {0x600, kxm_rbndberror}, {0x601, kxm_rbnwserror},
    {0x700, kxm_rbnitemchangefocus}, {0x800, kxm_rbnrowchange}, {0x802, kxm_rbnrowchanging},
    {0x900, kxm_rbntabout}, {0x901, kxm_rbnbacktabout}, {0x902, kxm_rbntabupout}, {0x903, kxm_rbntabdownout},
    {0x904, kxm_rbnprocessenter}, {0x905, kxm_rbnkillfocus}, {0x906, kxm_rbnsetfocus},
    {0x907, kxm_rbnmousemove}, {0x909, kxm_rbnlbuttonup}, {0x90A, kxm_rbnrbuttondown},
    {0x90B, kxm_rbnrbuttonup}, {0x90C, kxm_rbnchanging}, {0x90D, kxm_rbnhscroll}, {0x90E, kxm_rbnvscroll},
    {0x90F, kxm_rbnsql}, {0x910, kxm_rbnresize}, {0x913, kxm_rbnprintstart}, {0x914, kxm_rbnprintpage},
    {0x915, kxm_rbnprintend}, {0x916, kxm_rbnkey}, {0x917, kxm_rbndropdown}, {0x918, kxm_rbngraphcreate},
    {0x919, kxm_rbnprintmarginchange}, {0x922, kxm_rbnmessagetext}, {0x933, kxm_rbnbuttonclicking},
    {0x934, kxm_rbnbuttonclicked}, {0xA00, kxm_rbndragdrop}, {0xA01, kxm_rbndragenter},
    {0xA02, kxm_rbndragleave}, {0xA03, kxm_rbndragwithin}, {0xC00, kxm_rbnhtmlcontextapplied},
    {0xC01, kxm_rbnexpanding}, {0xC02, kxm_rbncollapsing}, {0xC03, kxm_rbnexpanded},
    {0xC04, kxm_rbncollapsed}, {0xC05, kxm_rbntreenodeselecting}, {0xC06, kxm_rbntreenodeselected},
    {0xC10, kxm_rbnrichtextlimiterror}, {0xC11, kxm_rbnrichtextcurrentstylechanged},
    {0xC12, kxm_rbnrichtextlosefocus},
};

constexpr Row ANIMATION_CODES[] = {
    {FN_ACN_START, kxm_animatestart}, {FN_ACN_STOP, kxm_animatestop},
};

constexpr Row INK_EDIT_CODES[] = {
    {EN_CHANGE, kxm_enchange}, {FN_EN_MODIFIED, kxm_inkemodified}, {FN_INK_SETFOCUS, kxm_bnsetfocus},
    {FN_INK_EDIT_KILLFOCUS, kxm_bnkillfocus},
};

constexpr Row INK_PICTURE_CODES[] = {
    {FN_INK_SETFOCUS, kxm_bnsetfocus},
};

// --- The codes of WM_NOTIFY --------------------------------------------------------------------------------

constexpr Row LIST_VIEW_NOTICES[] = {
    {NM_CLICK, kxm_lvnclicked}, {NM_DBLCLK, kxm_lvndoubleclicked}, {NM_RETURN, kxm_lvnenterkey},
    {NM_RCLICK, kxm_lvnrclicked}, {NM_RDBLCLK, kxm_lvnrdoubleclicked}, {NM_SETFOCUS, kxm_lvnsetfocus},
    {NM_KILLFOCUS, kxm_lvnkillfocus}, {LVN_ITEMCHANGING, kxm_lvnitemchanging},
    {LVN_ITEMCHANGED, kxm_lvnitemchanged}, {LVN_INSERTITEM, kxm_lvninsertitem},
    {LVN_DELETEITEM, kxm_lvndeleteitem}, {LVN_DELETEALLITEMS, kxm_lvndeleteallitems},
    {LVN_COLUMNCLICK, kxm_lvncolumnclick}, {LVN_BEGINDRAG, kxm_lvnbegindrag},
    {LVN_BEGINRDRAG, kxm_lvnbeginrightdrag}, {LVN_ITEMACTIVATE, kxm_lvnitemactivate},
    {LVN_KEYDOWN, kxm_lvnkeydown}, {LVN_BEGINLABELEDIT, kxm_lvnbeginlabeledit},
    {LVN_ENDLABELEDIT, kxm_lvnendlabeledit},
};

constexpr Row TREE_VIEW_NOTICES[] = {
    {NM_CLICK, kxm_tvnclicked}, {NM_DBLCLK, kxm_tvndoubleclicked}, {NM_RETURN, kxm_tvnenterkey},
    {NM_RCLICK, kxm_tvnrclicked}, {NM_RDBLCLK, kxm_tvnrdoubleclicked}, {NM_SETFOCUS, kxm_tvnsetfocus},
    {NM_KILLFOCUS, kxm_tvnkillfocus}, {TVN_KEYDOWN, kxm_tvnkeydown}, {TVN_SELCHANGING, kxm_tvnselchanging},
    {TVN_SELCHANGED, kxm_tvnselchanged}, {TVN_ITEMEXPANDING, kxm_tvnitemexpanding},
    {TVN_ITEMEXPANDED, kxm_tvnitemexpanded}, {TVN_BEGINDRAG, kxm_tvnbegindrag},
    {TVN_BEGINRDRAG, kxm_tvnbeginrightdrag}, {TVN_DELETEITEM, kxm_tvndeleteitem},
    {TVN_BEGINLABELEDIT, kxm_tvnbeginlabeledit}, {TVN_ENDLABELEDIT, kxm_tvnendlabeledit},
};

constexpr Row TAB_NOTICES[] = {
    {NM_CLICK, kxm_tcnclicked}, {NM_DBLCLK, kxm_tcndoubleclicked}, {NM_RETURN, kxm_tcnenterkey},
    {NM_RCLICK, kxm_tcnrclicked}, {NM_RDBLCLK, kxm_tcnrdoubleclicked}, {NM_SETFOCUS, kxm_tcnsetfocus},
    {NM_KILLFOCUS, kxm_tcnkillfocus}, {TCN_KEYDOWN, kxm_tcnkeydown}, {TCN_SELCHANGE, kxm_tcnselchanged},
    {TCN_SELCHANGING, kxm_tcnselchanging},
};

constexpr Row CALENDAR_NOTICES[] = {
    {NM_CLICK, kxm_lbuttondown}, {NM_DBLCLK, kxm_lbuttondblclk}, {NM_RCLICK, kxm_rbuttondown},
    {MCN_SELECT, kxm_mcdatesel}, {MCN_SELCHANGE, kxm_mcdatechanged},
};

constexpr Row DATE_PICKER_NOTICES[] = {
    {NM_CLICK, kxm_lbuttondown}, {NM_DBLCLK, kxm_lbuttondblclk}, {NM_RCLICK, kxm_rbuttondown},
    {DTN_USERSTRING, kxm_dtpuserstring}, {DTN_CLOSEUP, kxm_dtpcloseup}, {DTN_DROPDOWN, kxm_dtpdropdown},
    {DTN_DATETIMECHANGE, kxm_dtpvaluechanged},
};
// clang-format on

// Every message of every window is looked up here.
constexpr auto EVENT_OF_MESSAGE = [] {
    std::array<uint16_t, WM_USER> map;
    map.fill(FN_UNMAPPED);
    for (const Row& row : MESSAGES)
        map[row.code] = row.event;
    return map;
}();

uint32_t find(std::span<const Row> rows, int32_t code) {
    const auto found = std::ranges::find(rows, code, &Row::code);
    return found == rows.end() ? FN_UNMAPPED : found->event;
}

// For events whose numbers follow one another as their codes do.
uint32_t in_run(uint32_t offset, uint32_t first, uint32_t last) {
    return offset <= last - first ? first + offset : FN_UNMAPPED;
}

uint32_t drag_event(uint32_t offset, uint32_t drop) {
    constexpr uint32_t ENTER_LEAVE_WITHIN = 3;
    return in_run(offset, drop, drop + ENTER_LEAVE_WITHIN);
}

uint32_t first_of(std::initializer_list<uint32_t> candidates) {
    return std::min(candidates); // No event's number is as high as FN_UNMAPPED.
}

// These kinds have one set of codes for both messages.
uint32_t shared_event(FN_CTLKIND kind, int32_t code) {
    const auto with_drag = [&](std::span<const Row> rows, uint32_t drop) {
        return first_of({find(rows, code), drag_event(code - FN_DRAG_CODES, drop)});
    };
    switch (kind) {
    case FN_CTLKIND::Animation: return with_drag(ANIMATION_CODES, kxm_bndragdrop);
    case FN_CTLKIND::InkEdit: return with_drag(INK_EDIT_CODES, kxm_bndragdrop);
    case FN_CTLKIND::InkPicture: return with_drag(INK_PICTURE_CODES, kxm_bndragdrop);
    case FN_CTLKIND::MonthCalendar: return with_drag(CALENDAR_NOTICES, kxm_dragdrop);
    case FN_CTLKIND::DatePicker: return with_drag(DATE_PICKER_NOTICES, kxm_dragdrop);
    default: return FN_UNMAPPED;
    }
}

} // namespace

uint32_t FN_MessageEvent(uint32_t message, FN_MESSAGE_MAP map) {
    if (message < WM_USER)
        return EVENT_OF_MESSAGE[message];
    const uint32_t offset = message - WM_USER;
    switch (map) {
    case FN_MESSAGE_MAP::Custom: return in_run(offset, kxm_custom01, kxm_custom75);
    case FN_MESSAGE_MAP::Button: return find(BUTTON_MESSAGES, offset);
    case FN_MESSAGE_MAP::DropDown: return find(DROP_DOWN_MESSAGES, offset);
    case FN_MESSAGE_MAP::Edit: return find(EDIT_MESSAGES, offset);
    case FN_MESSAGE_MAP::ListBox: return find(LIST_BOX_MESSAGES, offset);
    case FN_MESSAGE_MAP::Rowboard: return find(ROWBOARD_MESSAGES, message);
    case FN_MESSAGE_MAP::None: break;
    }
    return FN_UNMAPPED;
}

uint32_t FN_CommandEvent(FN_CTLKIND kind, uint16_t code) {
    constexpr uint32_t USER_OBJECT_DRAG_CODES = 25;
    switch (kind) {
    case FN_CTLKIND::Button: return find(BUTTON_CODES, code);
    case FN_CTLKIND::Rowboard: return find(ROWBOARD_CODES, code);
    case FN_CTLKIND::DropDown: return find(DROP_DOWN_CODES, static_cast<int16_t>(code));
    case FN_CTLKIND::Edit: return find(EDIT_CODES, code);
    case FN_CTLKIND::ListBox: return find(LIST_BOX_CODES, static_cast<int16_t>(code));
    case FN_CTLKIND::Slider: return find(SLIDER_CODES, code);
    case FN_CTLKIND::RichText: return find(RICH_TEXT_CODES, code);
    case FN_CTLKIND::Ole: return first_of({find(BUTTON_CODES, code), find(OLE_CODES, code)});
    case FN_CTLKIND::UserObject:
        return first_of({in_run(code, kxm_uonexternal01, kxm_uonexternal25),
                         drag_event(code - USER_OBJECT_DRAG_CODES, kxm_uondragdrop)});
    case FN_CTLKIND::Tab: return drag_event(code - FN_DRAG_CODES, kxm_tcndragdrop);
    case FN_CTLKIND::ListView: return drag_event(code - FN_DRAG_CODES, kxm_lvndragdrop);
    case FN_CTLKIND::TreeView: return drag_event(code - FN_DRAG_CODES, kxm_tvndragdrop);
    case FN_CTLKIND::Progress: return drag_event(code - FN_DRAG_CODES, kxm_dragdrop);
    case FN_CTLKIND::MonthCalendar: return shared_event(kind, code);
    case FN_CTLKIND::Animation:
    case FN_CTLKIND::DatePicker:
    case FN_CTLKIND::InkEdit:
    case FN_CTLKIND::InkPicture: return first_of({find(BUTTON_CODES, code), shared_event(kind, code)});
    case FN_CTLKIND::None:
    case FN_CTLKIND::Drawing: break;
    }
    return FN_UNMAPPED;
}

uint32_t FN_NotifyEvent(FN_CTLKIND kind, int32_t code) {
    switch (kind) {
    case FN_CTLKIND::ListView: return find(LIST_VIEW_NOTICES, code);
    case FN_CTLKIND::TreeView: return find(TREE_VIEW_NOTICES, code);
    case FN_CTLKIND::Tab: return find(TAB_NOTICES, code);
    default: return shared_event(kind, code);
    }
}
