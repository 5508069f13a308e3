// The class of the tab. What the controls on its pages report goes up to the window, which fires the events.
#include "controls/tabs/fntab.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/drag/fndrag.h"
#include "host/events/fnstore.h"
#include "host/procedures/fnroad.h"
#include "host/run/fnsession.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnwindow.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

using namespace events;

namespace {

// The two swapped positions share the style of their counterparts and add TCS_SIDES_SWAPPED. A
// value outside the enumeration gives 0, the same as tabs on top.
uint32_t tab_position_style(enums::tabposition position) {
    using enum enums::tabposition;
    switch (position) {
    case tabsontop: return 0;
    case tabsonleft: return TCS_ON_LEFT;
    case tabsonright: return TCS_ON_RIGHT;
    case tabsonbottom: return TCS_ON_BOTTOM;
    case tabsonleftandright: return TCS_ON_LEFT_AND_RIGHT;
    case tabsontopandbottom: return TCS_ON_TOP_AND_BOTTOM;
    case tabsonrightandleft: return TCS_ON_LEFT_AND_RIGHT | TCS_SIDES_SWAPPED;
    case tabsonbottomandtop: return TCS_ON_TOP_AND_BOTTOM | TCS_SIDES_SWAPPED;
    }
    return 0;
}

void FN_FieldGetTab(FN_CTLDATA& ctl) {
    using Class = fields::tab;
    const FN_FILLER in(ctl, WS_TAB_CLASS, FN_CONTAINER_STYLE);
    in.read_common<Class>();
    in.style_if(Class::fixedwidth, TCS_FIXEDWIDTH);
    in.style_if(Class::multiline, TCS_MULTILINE);
    in.style_if(Class::raggedright, TCS_RAGGEDRIGHT);
    in.style_if(Class::focusonbuttondown, TCS_FOCUSONBUTTONDOWN);
    const enums::alignment alignment = in.alignment(Class::alignment);
    // Alignment is split over two places: left is a bit of the window style, right is a bit of
    // tab_style, and any other value sets neither.
    ctl.style |= alignment == enums::alignment::left ? TCS_FORCELABELLEFT : 0;
    // The bits for text and pictures are negative, so they are set when the field is off. The
    // selected tab is kept here as it was at the start, and show_first_page compares the field
    // with it later.
    FN_ClassData(ctl).get<FN_TABINFO>() = {
        .tab_style = tab_position_style(in.choice<enums::tabposition>(Class::tabposition)) |
                     (alignment == enums::alignment::right ? TCS_LABEL_RIGHT : 0) |
                     in.bits_if(Class::boldselectedtext, TCS_BOLD_SELECTION) |
                     in.bits_if(Class::pictureonright, TCS_PICTURE_RIGHT) |
                     in.bits_unless(Class::showtext, TCS_NO_TEXT) |
                     in.bits_unless(Class::showpicture, TCS_NO_PICTURE) |
                     in.bits_if(Class::perpendiculartext, TCS_PERPENDICULAR_TEXT) |
                     in.bits_if(Class::korvtips, TCS_TIPS),
        .selected_tab = in.integer(Class::selectedtab),
        .create_on_demand = in.flag(Class::createondemand),
    };
}

WsWindow create_tab(FN_CTLDATA& ctl, WsCreation creation) {
    // The parameter is the number itself in the shape of a pointer, and must not be followed as an
    // address. These bits travel apart from the window style, which creation.parameter leaves as
    // it is.
    creation.parameter = reinterpret_cast<void*>(uintptr_t{ctl.data<FN_TABINFO>().tab_style});
    return ws_create_window(creation);
}

void FN_TabInit(FN_CTLDATA& ctl) {
    if (!FN_RtActive(ctl.context))
        return;
    // The property has to be there before the first child is made and lasts just as long as the
    // making. Pages opened later by a script get it anew in add_page.
    ws_set_property(ctl.hwnd, FN_ON_DEMAND_PROPERTY, ctl.data<FN_TABINFO>().create_on_demand);
    FN_CtlCreateChildren(ctl);
    ws_remove_property(ctl.hwnd, FN_ON_DEMAND_PROPERTY);
}

// Two sources make up one style word: the bits in FN_CLASS_STYLES come from the window style and
// the others from tab_style. The masks keep a bit of one from leaking into the other. Both have to
// be current, so in the update rows this stands after FN_FollowStyle.
void apply_tab_style(FN_CTLDATA& ctl) {
    ctl.send(TCM_SETSTYLE, 0,
             (ctl.style & FN_CLASS_STYLES) | (ctl.data<FN_TABINFO>().tab_style & ~FN_CLASS_STYLES));
}

void create_waiting_pages(FN_CTLDATA& ctl) {
    // Switching the field off makes the pages that still wait. Switching it on changes nothing for
    // pages that exist.
    if (!ctl.data<FN_TABINFO>().create_on_demand)
        FN_TabCreateAllPages(ctl);
}

// The field goes on naming the tab in front when there is none of that number, or a script refuses the
// change.
void update_selected_tab(FN_CTLDATA& ctl, uint32_t field) {
    const int32_t wanted = ctl.fields().integer(field);
    // The field counts from 1 and the control from 0. With 5 tabs, a wanted 3 selects index 2,
    // while 0 or 6 fails the range and the field is written back.
    if (wanted >= 1 && wanted <= ctl.send(TCM_GETITEMCOUNT) && FN_TabSetCurSel(ctl, wanted - 1))
        return;
    // The scripts of the change may have closed the tab, and then there is no field left to
    // correct.
    if (!ctl.alive())
        return;
    const auto selected = static_cast<int32_t>(ctl.send(TCM_GETCURSEL));
    ctl.fields().set_integer(field, selected + 1);
}

void FN_FieldUpdateTab(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::tab;
    // The steps of a row run from left to right: the style is brought up to date, then given to
    // the control, and then the pages are fitted to the room that results. The row for focus and
    // tips leaves out the last step, as neither changes that room.
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {FN_FONT_FIELDS<Class>, {FN_FieldUpdateFont, FN_TabResize}},
        {{Class::fixedwidth, Class::multiline, Class::raggedright, Class::showtext, Class::showpicture,
          Class::boldselectedtext, Class::perpendiculartext, Class::pictureonright, Class::tabposition,
          Class::alignment},
         {FN_FollowStyle<FN_CLASS_STYLES>, apply_tab_style, FN_TabResize}},
        {{Class::focusonbuttondown, Class::korvtips}, {FN_FollowStyle<FN_CLASS_STYLES>, apply_tab_style}},
        {Class::createondemand, {create_waiting_pages}},
        {Class::selectedtab, {update_selected_tab}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void paint_behind_page(const FN_CTLMESSAGE& message) {
    const WsSavedDc saved(message.dc());
    // The lparam is the page's window. With the tab at 100,100 and the page at 104,125 the origin
    // shifts by -4,-25, so the tab paints the part of itself that lies behind the page. The saved
    // context puts the origin back on leaving.
    ws_offset_viewport_origin(message.dc(), ws_client_screen_rect(message.window).origin() -
                                                ws_client_screen_rect(message.lparam).origin());
    message.as(WM_PRINTCLIENT, message.dc(), PRF_CLIENT | PRF_ERASEBKGND).pass_on();
}

void show_first_page(FN_CTLDATA& tab) {
    FN_TabResize(tab);
    const int32_t selected = tab.data<FN_TABINFO>().selected_tab;
    // The two differ once something has set the field since the start, and then that later choice
    // stands. With both at 2, index 1 is selected, with the events of a change. A value of 0 or
    // less selects nothing here.
    if (selected > 0 && selected == tab.fields().integer(fields::tab::selectedtab))
        FN_TabSetCurSel(tab, selected - 1);
}

FN_ANSWER tab_way(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    switch (message.number) {
    case WM_SIZE: {
        FN_CtlStoreSize(ctl, fields::dragobject::width);
        // The control handles its new size first, since FN_TabResize asks it how much room the
        // tabs leave. Scripts may run on the way, hence the check that it is still alive.
        const intptr_t answer = FN_CtlDefaultPath(message);
        if (ctl.alive())
            FN_TabResize(ctl);
        return answer;
    }
    case WM_DRAWITEM:
    case WM_MEASUREITEM:
    case WM_NOTIFY:
    case WM_COMMAND:
    case WM_HSCROLL:
    // Controls on a page report to the tab, which hands the report up to its own parent. With an
    // answer of zero the tab goes on to handle the message itself.
    case WM_VSCROLL: return FN_UnlessZero(message.send_to_parent());
    // The tab handles keys itself while it has the focus. When the focus is elsewhere, such as in
    // a control on a page, the key goes to the parent.
    case WM_KEYDOWN: return ws_focus() == ctl.hwnd ? std::nullopt : FN_ANSWER(message.send_to_parent());
    case WM_LBUTTONDOWN: // The tab that is dragged is chosen first.
        if (FN_CtlDragAuto(ctl))
            message.pass_on();
        break;
    case FN_WM_TAB_INIT: show_first_page(ctl); break;
    case FN_WM_PAINT_BACKGROUND: paint_behind_page(message); break;
    }
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_TabControlWnd, .own_way = tab_way, .fading = FN_FADING::WithChildren,
                     .erasing = FN_ERASING::WithBackdrop)

constexpr FN_EVENT_ROW TAB_CODES[] = {{FN_DRAG_CODES, kxm_tcndragdrop, FN_DRAG_EVENTS}};

constexpr FN_EVENT_ROW TAB_NOTICES[] = {
    {NM_CLICK, kxm_tcnclicked},          {NM_DBLCLK, kxm_tcndoubleclicked},
    {NM_RETURN, kxm_tcnenterkey},        {NM_RCLICK, kxm_tcnrclicked},
    {NM_RDBLCLK, kxm_tcnrdoubleclicked}, {NM_SETFOCUS, kxm_tcnsetfocus},
    {NM_KILLFOCUS, kxm_tcnkillfocus},    {TCN_KEYDOWN, kxm_tcnkeydown},
    {TCN_SELCHANGE, kxm_tcnselchanged},  {TCN_SELCHANGING, kxm_tcnselchanging},
};

uint32_t prepare_tab(FN_CTLDATA& ctl, intptr_t, uint32_t event) {
    // This comes before the event itself, so the script of kxm_tcnselchanged finds the new page
    // made and shown. The event passes through unchanged.
    if (event == kxm_tcnselchanged)
        FN_TabSelChange(ctl);
    return event;
}

const FN_CONTROL_CLASS tab_class({
    .ids = {classes::tab},
    .fill = FN_FieldGetTab,
    .create = create_tab,
    .set_up = FN_TabInit,
    .update = FN_FieldUpdateTab,
    .procedure = FN_TabControlWnd,
    .item_at_pointer = FN_TabHitTestAtCursor,
    .lay_out_pages = FN_TabResize,
    .turn_page = FN_TabTurnPage,
    .take_page_letter = FN_TabTakeLetter,
    .commands = {TAB_CODES},
    .notices = TAB_NOTICES,
    .before_notice = prepare_tab,
    .coloring = FN_COLORING::Text,
});

} // namespace
