// What a new control begins with: its items, pictures, ranges, limits and colours.
#include "builtins/values/fnunits.h"
#include "controls/dates/fncalendar.h"
#include "controls/drawn/fnowner.h"
#include "controls/lists/fnlist.h"
#include "controls/tabs/fntab.h"
#include "controls/views/fnlistview.h"
#include "host/creation/fncontrol.h"
#include "host/events/fnstore.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"
#include "ws/ws_scroll.h"

namespace {

// A picture that can't be loaded has a stand-in, so that the others keep their numbers.
void load_picture(FN_CTLDATA& ctl, const std::u16string& name, uint32_t width_field, WsOwned& images) {
    WsImageList list = images.release();
    if (FN_ResLoadPicture(ctl.fields(), width_field, ctl.hwnd, name, &list) < 0)
        FN_ResLoadPicture(ctl.fields(), width_field, ctl.hwnd, u"NotFound!", &list);
    images.reset(list);
}

void load_pictures(FN_CTLDATA& ctl, const FN_PICTURE_SET& set, uint32_t width_field, WsOwned& images) {
    for (const std::u16string& name : set.names)
        load_picture(ctl, name, width_field, images);
}

// --- Containers --------------------------------------------------------------------------------------------

void create_children(FN_CTLDATA& ctl) {
    ctl.children = FN_CtlCreateAll(ctl.context, ctl.instance.get(), ctl.hwnd).value_or(FN_CTLLIST{});
}

void FN_UserObjectInit(FN_CTLDATA& ctl) {
    if (ctl.data<FN_USER_OBJECT_DATA>().type != enums::userobjects::customvisual)
        return;
    auto& state = ctl.state<FN_USER_OBJECT_STATE>();
    state.is_tab_page = ws_is_of_class(ctl.parentWnd, WS_TAB_CLASS);
    if (state.is_tab_page)
        FN_TabInsertPage(ctl);
    if (ws_property(ctl.parentWnd, FN_ON_DEMAND_PROPERTY) || !FN_RtActive(ctl.context))
        return;
    create_children(ctl);
    state.has_controls = true;
}

void FN_TabInit(FN_CTLDATA& ctl) {
    if (!FN_RtActive(ctl.context))
        return;
    ws_set_property(ctl.hwnd, FN_ON_DEMAND_PROPERTY, ctl.data<FN_TABINFO>().create_on_demand);
    create_children(ctl);
    ws_remove_property(ctl.hwnd, FN_ON_DEMAND_PROPERTY);
}

// --- Buttons and edits -------------------------------------------------------------------------------------

void FN_CheckBoxInit(FN_CTLDATA& ctl) {
    const auto& box = ctl.data<FN_CHECK_DATA>();
    if (box.checked || box.third_state)
        ctl.send(BM_SETCHECK, box.third_state ? BST_INDETERMINATE : BST_CHECKED);
}

// An edit for capitals has put its text into them.
void store_letters(FN_CTLDATA& ctl) {
    if (ctl.style & (ES_UPPERCASE | ES_LOWERCASE))
        FN_CtlStoreTextField(ctl, fields::singlelineedit::text, ws_window_text(ctl.hwnd));
}

void FN_SingleLineEditInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    store_letters(ctl);
    if (ctl.style & WS_DISABLED)
        ws_enable_window(ctl.hwnd, false);
}

void FN_MultiLineEditInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    store_letters(ctl);
    FN_CtlApplyTabStops(ctl);
}

void FN_EditMaskInit(FN_CTLDATA& ctl) {
    const auto& mask = ctl.data<FN_EDIT_MASK_DATA>();
    shr_editmask_op_653(ctl.hwnd, ctl.text.c_str());
    shr_editmask_op_1049(ctl.hwnd, mask.drop_down_right);
    for (uint32_t index = 0; index < FN_CALENDAR_COLORS; ++index)
        shr_editmask_op_1050(ctl.hwnd, mask.calendar_colors[index], index);
}

// --- Lists -------------------------------------------------------------------------------------------------

// True when the list has items that may be wider than it is.
bool fill_list(FN_CTLDATA& ctl) {
    const FN_LIST_MESSAGES& messages = FN_ListMessages(ctl);
    const auto& list = ctl.data<FN_LIST_DATA>();
    for (size_t item = 0; item < list.items.size(); ++item) {
        const intptr_t index = ctl.send(messages.add, 0, list.items[item].c_str());
        if (item < list.picture_indexes.size())
            ctl.send(messages.set_data, index, list.picture_indexes[item]);
    }
    if (!list.pictures.names.empty()) {
        auto& pictures = ctl.state<FN_LIST_PICTURES>();
        pictures.images.reset();
        load_pictures(ctl, list.pictures, messages.picture_width_field, pictures.images);
        pictures.size = ws_image_list_size(pictures.images);
        FN_ListFitPictures(ctl);
    }
    return !list.items.empty() && ctl.style & WS_HSCROLL;
}

void FN_DropDownInit(FN_CTLDATA& ctl) {
    FN_CtlApplyLimit(ctl);
    if (fill_list(ctl))
        FN_DropDownSetWidth(ctl);
    if (!ctl.text.empty() && !ws_set_window_text(FN_FindChildByClass(ctl.hwnd, WS_EDIT_CLASS), ctl.text))
        FN_DropDownSelect(ctl, ctl.text);
}

void FN_ListBoxInit(FN_CTLDATA& ctl) {
    FN_CtlApplyTabStops(ctl);
    if (fill_list(ctl))
        FN_ListBoxSetHorizontalExtent(ctl);
}

void FN_ListViewInit(FN_CTLDATA& ctl) {
    using Class = fields::listview;
    const auto& view = ctl.data<FN_LVINFO>();
    ctl.send(LVM_SETEXTENDEDLISTVIEWSTYLE, 0, view.extended_style);
    const auto give = [&](uint32_t which, const FN_PICTURE_SET& set, uint32_t width_field) {
        WsOwned& images = ctl.state<FN_VIEW_PICTURES>().images[which];
        images.reset();
        load_pictures(ctl, set, width_field, images);
        if (images)
            ctl.send(LVM_SETIMAGELIST, which, images.get());
    };
    give(LVSIL_NORMAL, view.large, Class::largepicturewidth);
    give(LVSIL_SMALL, view.small, Class::smallpicturewidth);
    give(LVSIL_STATE, view.states, Class::statepicturewidth);

    // A mirrored view places its first items only while it arranges them.
    const uint32_t style = ws_style(ctl.hwnd);
    if (ctl.exStyle & WS_EX_LAYOUTRTL && !(view.extended_style & LVS_EX_CHECKBOXES) &&
        (style & LVS_TYPEMASK) != LVS_LIST)
        ws_set_style(ctl.hwnd, style | LVS_AUTOARRANGE);
    const auto& list = ctl.data<FN_LIST_DATA>();
    for (size_t item = 0; item < list.items.size(); ++item)
        FN_ListViewAppendItem(ctl, list.items[item],
                              item < list.picture_indexes.size() ? list.picture_indexes[item] : 0);
    ws_set_style(ctl.hwnd, (ws_style(ctl.hwnd) & ~LVS_AUTOARRANGE) | (style & LVS_AUTOARRANGE));
    FN_ListViewSort(ctl);
}

void FN_TreeViewInit(FN_CTLDATA& ctl) {
    using Class = fields::treeview;
    const auto& tree = ctl.data<FN_TREE_DATA>();
    auto& images = ctl.state<FN_VIEW_PICTURES>().images;
    for (WsOwned& list : images)
        list.reset();
    load_pictures(ctl, tree.pictures, Class::picturewidth, images[TVSIL_NORMAL]);
    if (!tree.states.names.empty()) // State 0 has no picture, and the first one fills its place.
        load_picture(ctl, tree.states.names.front(), Class::statepicturewidth, images[TVSIL_STATE]);
    load_pictures(ctl, tree.states, Class::statepicturewidth, images[TVSIL_STATE]);
    for (const uint32_t which : {TVSIL_NORMAL, TVSIL_STATE}) {
        if (images[which])
            ctl.send(TVM_SETIMAGELIST, which, images[which].get());
    }

    if (tree.indent > 0)
        ctl.send(TVM_SETINDENT, FN_ConvertUnits(tree.indent, FN_X_UNITS_TO_PIXELS));
    else
        ctl.fields().set_integer(Class::indent,
                                 FN_ConvertUnits(ctl.send(TVM_GETINDENT), FN_X_PIXELS_TO_UNITS));
    FN_TreeViewApplyColors(ctl);

    const auto tips = static_cast<WsWindow>(ctl.send(TVM_GETTOOLTIPS));
    ws_set_ex_style(tips, ws_ex_style(tips) |
                              (ctl.exStyle & (WS_EX_RTLREADING | WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT)));
}

// --- Ranges ------------------------------------------------------------------------------------------------

void FN_ScrollBarInit(FN_CTLDATA& ctl) {
    if (ctl.data<FN_SCROLL_BAR_DATA>().standard_size) {
        (ctl.is(classes::hscrollbar) ? ctl.height : ctl.width) = WS_SCROLL_BAR_WIDTH;
        ws_move_window(ctl.hwnd, ctl.rect(), false);
    }
    const auto& range = ctl.data<FN_RANGE_DATA>();
    ws_set_scroll_range(ctl.hwnd, WsBar::Control, range.minimum, range.maximum, false);
    ws_set_scroll_position(ctl.hwnd, WsBar::Control, range.position, false);
}

// In this and the next, a setting that is 0 leaves the control its own. Scripts reckon with the range, so the
// field tells that.
void FN_TrackBarInit(FN_CTLDATA& ctl) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    const auto& bar = ctl.data<FN_TRACK_BAR_DATA>();
    if (range.minimum || range.maximum)
        ctl.send(TBM_SETRANGE, true, ws_pack(range.minimum, range.maximum));
    else
        ctl.fields().set_integer(fields::htrackbar::maxposition, ctl.send(TBM_GETRANGEMAX));
    if (bar.line_size)
        ctl.send(TBM_SETLINESIZE, 0, bar.line_size);
    if (bar.tick_frequency)
        ctl.send(TBM_SETTICFREQ, bar.tick_frequency);
    if (bar.page_size)
        ctl.send(TBM_SETPAGESIZE, 0, bar.page_size);
    if (bar.slider_size)
        ctl.send(TBM_SETTHUMBLENGTH, bar.slider_size);
    if (range.position)
        ctl.send(TBM_SETPOS, true, range.position);
}

void FN_ProgressBarInit(FN_CTLDATA& ctl) {
    const auto& range = ctl.data<FN_RANGE_DATA>();
    if (range.minimum || range.maximum)
        ctl.send(PBM_SETRANGE32, range.minimum, range.maximum);
    else
        ctl.fields().set_integer(fields::hprogressbar::maxposition, ctl.send(PBM_GETRANGE, false));
    if (const int32_t step = ctl.data<FN_PROGRESS_DATA>().step)
        ctl.send(PBM_SETSTEP, step);
    if (range.position)
        ctl.send(PBM_SETPOS, range.position);
}

void set_up_class(FN_CTLDATA& ctl) {
    using namespace classes;
    switch (ctl.classId) {
    // clang-format off
    case userobject: return FN_UserObjectInit(ctl);
    case tab: return FN_TabInit(ctl);
    case checkbox: case radiobutton: return FN_CheckBoxInit(ctl);
    case singlelineedit: return FN_SingleLineEditInit(ctl);
    case multilineedit: return FN_MultiLineEditInit(ctl);
    case editmask: return FN_EditMaskInit(ctl);
    case dropdownlistbox: case dropdownpicturelistbox: return FN_DropDownInit(ctl);
    case listbox: case picturelistbox: return FN_ListBoxInit(ctl);
    case listview: return FN_ListViewInit(ctl);
    case treeview: return FN_TreeViewInit(ctl);
    case hscrollbar: case vscrollbar: return FN_ScrollBarInit(ctl);
    case htrackbar: case vtrackbar: return FN_TrackBarInit(ctl);
    case hprogressbar: case vprogressbar: return FN_ProgressBarInit(ctl);
    case monthcalendar: return FN_MonthCalInit(ctl);
    case datepicker: return FN_DatePickerInit(ctl);
    default: return FN_OwnerInit(ctl);
        // clang-format on
    }
}

} // namespace

void FN_CtlInit(FN_CTLDATA& ctl) {
    FN_CtlResCreate(ctl);
    set_up_class(ctl);
    if (ctl.exStyle & WS_EX_LAYOUTRTL)
        ws_set_ex_style(ctl.hwnd, ws_ex_style(ctl.hwnd) | WS_EX_LAYOUTRTL);
    if (ctl.bringToTop)
        ws_set_window_pos(ctl.hwnd, WS_TO_TOP, {}, SWP_NOSIZE | SWP_NOMOVE);
}

void FN_CtlApplyLimit(FN_CTLDATA& ctl) {
    constexpr uint16_t MOST_IN_EDITS = 32768;
    const auto limit = static_cast<uint16_t>(ctl.data<FN_EDIT_DATA>().limit);
    if (ctl.is(classes::dropdownlistbox, classes::dropdownpicturelistbox))
        ctl.send(CB_LIMITTEXT, limit);
    else
        ctl.send(EM_LIMITTEXT, std::min(limit, MOST_IN_EDITS));
}

void FN_CtlApplyTabStops(FN_CTLDATA& ctl) {
    const bool lists = ctl.is(classes::listbox, classes::picturelistbox);
    const std::vector<int32_t> stops =
        FN_MakeTabStops(lists ? ctl.data<FN_LIST_DATA>().tab_stops : ctl.data<FN_EDIT_DATA>().tab_stops);
    ctl.send(lists ? uint32_t{LB_SETTABSTOPS} : EM_SETTABSTOPS, stops.size(), ws_address(std::span(stops)));
}

void FN_TreeViewApplyColors(FN_CTLDATA& ctl) {
    const bool is_clear = FN_IsTransparent(ctl.backColor);
    ctl.send(TVM_SETTEXTCOLOR, 0, FN_ResMapColor(ctl.textColor));
    ctl.send(TVM_SETBKCOLOR, 0, is_clear ? WS_NO_COLOR : FN_ResMapColor(ctl.backColor));
    ctl.send(TVM_SETCLEAR, is_clear);
    ws_invalidate_frame(ctl.hwnd); // It has the background too.
}

void FN_DropDownSelect(FN_CTLDATA& ctl, const std::u16string& text) {
    constexpr uintptr_t FROM_THE_START = -1;
    const intptr_t exact = ctl.send(CB_FINDSTRINGEXACT, FROM_THE_START, text.c_str());
    if (exact == CB_ERR && !text.empty())
        ctl.send(CB_SELECTSTRING, FROM_THE_START, text.c_str());
    else
        ctl.send(CB_SETCURSEL, exact); // CB_ERR leaves no item selected.
}
