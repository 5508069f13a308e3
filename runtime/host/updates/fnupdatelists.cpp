// The updaters of list boxes, drop-down lists, list views and trees.
#include "builtins/values/fnunits.h"
#include "controls/lists/fnlist.h"
#include "controls/views/fnlistview.h"
#include "controls/views/fntreeview.h"
#include "host/updates/fnupdaters.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"

namespace {

constexpr uint32_t DIRECTIONS = WS_EX_RTLREADING | WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT;

// The window's style lacks a bar that the list doesn't need just now, and so can't tell it to give that up.
void apply_list_bars(FN_CTLDATA& ctl) {
    ctl.send(LB_SETBARS, ctl.style);
    FN_ListMeasure(ctl);
}

void update_drop_down_border_style(FN_CTLDATA& ctl) {
    if (ctl.fields().flag(fields::dropdownlistbox::border))
        FN_CtlRecreateControl(ctl);
}

void apply_extended_style(FN_CTLDATA& ctl) {
    ctl.send(LVM_SETEXTENDEDLISTVIEWSTYLE, 0, ctl.data<FN_LVINFO>().extended_style);
}

void arrange_unsorted_icons(FN_CTLDATA& ctl) {
    const uint32_t view = ctl.style & LVS_TYPEMASK;
    if (ctl.data<FN_LVINFO>().sort_type == enums::grsorttype::unsorted &&
        (view == LVS_ICON || view == LVS_SMALLICON))
        ctl.send(LVM_ARRANGE);
}

void apply_indent(FN_CTLDATA& ctl) {
    ctl.send(TVM_SETINDENT, FN_ConvertUnits(ctl.data<FN_TREE_DATA>().indent, FN_X_UNITS_TO_PIXELS));
}

// The boxes that a tree has made by itself stay its own to destroy.
void drop_state_pictures(FN_CTLDATA& ctl) {
    if (ctl.style & TVS_CHECKBOXES)
        return;
    ctl.send(TVM_SETIMAGELIST, TVSIL_STATE);
    ctl.state<FN_VIEW_PICTURES>().images[TVSIL_STATE].reset();
}

} // namespace

void FN_FieldUpdateListBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::listbox;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::hscrollbar, Class::vscrollbar}, {FN_FieldUpdateStyles, apply_list_bars}},
        {{Class::sorted, Class::multiselect, Class::tabstop, Class::extendedselect, Class::disablenoscroll,
          Class::righttoleft},
         {FN_CtlRecreateControl}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateDropDownListBox(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::dropdownlistbox;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::allowedit, Class::autohscroll, Class::sorted, Class::showlist, Class::hscrollbar,
          Class::vscrollbar, Class::righttoleft},
         {FN_CtlRecreateControl}},
        {Class::borderstyle, {update_drop_down_border_style}},
        {Class::border},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateListView(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::listview;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {{Class::textcolor, Class::backcolor}, {FN_CtlResCreateBrush, FN_Repaint}},
        {{Class::autoarrange, Class::buttonheader, Class::editlabels, Class::extendedselect,
          Class::showheader, Class::labelwrap, Class::scrolling, Class::hideselection},
         {FN_FollowStyle<FN_CLASS_STYLES>}},
        {FN_FIELD_SET::run(Class::checkboxes, Class::underlinehot), {apply_extended_style, FN_Repaint}},
        {Class::sorttype, {FN_ListViewSort}},
        {Class::view, {FN_FollowStyle<LVS_TYPEMASK>, FN_ListViewSort, arrange_unsorted_icons}},
        {{Class::righttoleft, Class::layoutrtl}, {FN_FollowExStyle<DIRECTIONS>}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}

void FN_FieldUpdateTreeView(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::treeview;
    static constexpr FN_UPDATE_ROW ROWS[] = {
        {Class::textcolor, {FN_FieldUpdateTextColor, FN_TreeViewApplyColors}},
        {Class::backcolor, {FN_FieldUpdateBackColor, FN_TreeViewApplyColors}},
        {Class::indent, {apply_indent}},
        {{Class::editlabels, Class::hasbuttons, Class::haslines, Class::linesatroot, Class::disabledragdrop,
          Class::hideselection, Class::tooltips, Class::trackselect, Class::fullrowselect,
          Class::singleexpand},
         {FN_FollowStyle<FN_CLASS_STYLES>}},
        {Class::checkboxes, {FN_FollowStyle<TVS_CHECKBOXES>, drop_state_pictures}},
        {Class::sorttype, {FN_TreeViewSort}},
        {{Class::righttoleft, Class::layoutrtl}, {FN_FollowExStyle<DIRECTIONS>}},
    };
    FN_UpdateControl<Class>(ctl, field, ROWS);
}
