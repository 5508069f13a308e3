// The updaters of user objects, tabs and the MDI client.
#include "controls/tabs/fntab.h"
#include "host/updates/fnupdaters.h"
#include "host/windows/fnscrolling.h"
#include "ws/controls/tabs/ws_tab.h"

namespace {

void apply_tab_style(FN_CTLDATA& ctl) {
    // The two words are joined by the mask: the bits under FN_CLASS_STYLES come from the
    // descriptor's style, the rest from tab_style. The style must therefore be up to date before
    // this runs.
    ctl.send(TCM_SETSTYLE, 0,
             (ctl.style & FN_CLASS_STYLES) | (ctl.data<FN_TABINFO>().tab_style & ~FN_CLASS_STYLES));
}

void create_waiting_pages(FN_CTLDATA& ctl) {
    // Turning the field off creates the pages that are still waiting. Turning it on removes none
    // that exist.
    if (!ctl.data<FN_TABINFO>().create_on_demand)
        FN_TabCreateAllPages(ctl);
}

// The field goes on naming the tab in front when there is none of that number, or a script refuses the
// change.
void update_selected_tab(FN_CTLDATA& ctl, uint32_t field) {
    const int32_t wanted = ctl.fields().integer(field);
    // Scripts count tabs from 1 and the control from 0. With five tabs, 3 selects index 2, while 0
    // and 6 fail the range test and never reach FN_TabSetCurSel.
    if (wanted >= 1 && wanted <= ctl.send(TCM_GETITEMCOUNT) && FN_TabSetCurSel(ctl, wanted - 1))
        return;
    // A script that ran during the change may have ended the control, and then there is no field
    // left to correct.
    if (!ctl.alive())
        return;
    const auto selected = static_cast<int32_t>(ctl.send(TCM_GETCURSEL));
    // With no tab selected the control answers -1, so the field becomes 0.
    ctl.fields().set_integer(field, selected + 1);
}

} // namespace

void FN_FieldUpdateUserObject(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::userobject;
    // A tab page shows these through its tab, so they go to the tab first. Its enabled field also
    // goes to the page's own window.
    static constexpr FN_UPDATE_ROW PAGE_ROWS[] = {
        {{Class::visible, Class::text, Class::tabtextcolor, Class::tabbackcolor, Class::picturename,
          Class::korvtiptext},
         {FN_TabUpdatePage}},
        {Class::enabled, {FN_TabUpdatePage, FN_FieldUpdateEnabled}},
    };
    static constexpr FN_UPDATE_ROW CUSTOM_ROWS[] = {
        {FN_FIELD_SET::run(Class::unitsperline, Class::columnsperpage), {[](FN_CTLDATA& object) {
             // The scroll ranges are worked out from these units, so they are set again when a
             // unit changes.
             FN_SetScrollRanges(object.hwnd);
         }}},
        {Class::text},
    };
    static constexpr FN_UPDATE_ROW EXTERNAL_ROWS[] = {
        {{Class::classname, Class::libraryname, Class::style}, {FN_CtlRecreateControl}},
    };
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::hscrollbar, Class::vscrollbar}, {FN_FieldUpdateStyles}},
        {Class::korvtiptext},
    };
    using enum enums::userobjects;
    const enums::userobjects type = ctl.data<FN_USER_OBJECT_DATA>().type;
    // The first table that takes the field ends the search. A page's rows thus come before those
    // of its type, and the common rows run only when neither applies.
    const bool done =
        (ctl.state<FN_USER_OBJECT_STATE>().is_tab_page && FN_UpdateByRows(ctl, field, PAGE_ROWS)) ||
        (type == customvisual && FN_UpdateByRows(ctl, field, CUSTOM_ROWS)) ||
        (type == externalvisual && FN_UpdateByRows(ctl, field, EXTERNAL_ROWS));
    if (!done)
        FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateTab(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::tab;
    // The steps of a row run in order: the descriptor's bits are followed first, then the joined
    // style is sent, and the pages are fitted last, when the tabs have their new shape. The focus
    // and tip fields leave that shape alone and need no resize.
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

void FN_FieldUpdateMDIClient(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::mdiclient;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::visible, {FN_FieldUpdateVisible}},
        {FN_FIELD_SET::run(Class::x, Class::height), {FN_FieldUpdatePosition}},
        {Class::backcolor, {FN_FieldUpdateBackColor}},
        {Class::microhelpheight, {FN_FieldNotAssignable}},
        {Class::bringtotop, {FN_FieldUpdateBringToTop}},
    };
    // Only these rows count here, with no fall back on FN_UpdateControl, so a field that isn't
    // listed has no effect on the window.
    FN_UpdateByRows(ctl, field, ROWS);
}
