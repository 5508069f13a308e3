// The fillers of list boxes, drop-down lists, list views and trees.
#include "host/descriptors/fnfillers.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"

#include <algorithm>

namespace {

// Reads the list of picture numbers up to its end mark, which is not part of the result.
std::vector<int32_t> picture_indexes(const FN_FIELDS& in, uint32_t field) {
    constexpr int32_t END = INT16_MAX;
    std::vector<int32_t> indexes = in.integers(field);
    // Everything from the first mark on is dropped: 3, 1, 32767, 5 becomes 3, 1. Without a mark
    // the search gives the end of the list, and nothing is erased.
    indexes.erase(std::ranges::find(indexes, END), indexes.end());
    return indexes;
}

// The part that list boxes and drop-down lists share. The filler must have been made for the same
// descriptor, since the styles go in through `in` and the items through `ctl`. The record is
// returned so that the caller can add tab stops or pictures.
template <class Class>
FN_LIST_DATA& fill_list(FN_CTLDATA& ctl, const FN_FILLER& in) {
    in.read_common<Class>();
    in.read_border<Class>();
    in.style_if(Class::hscrollbar, WS_HSCROLL);
    in.style_if(Class::vscrollbar, WS_VSCROLL);
    in.ex_style_if(Class::righttoleft, FN_EX_RIGHT_TO_LEFT);
    auto& list = FN_ClassData(ctl).get<FN_LIST_DATA>();
    if (!ctl.hwnd) // There may be thousands, and only a new control asks for them.
        list.items = in.texts(Class::item);
    // One empty text stands for a list without items, and would otherwise show as a blank row. Two
    // or more items are kept even when they are empty.
    if (list.items.size() == 1 && list.items.front().empty())
        list.items.clear();
    return list;
}

// For the picture variants only; Class must be the picture class, as the plain one is not asked
// for these fields.
template <class Class>
void fill_pictures(FN_LIST_DATA& list, const FN_FILLER& in) {
    list.picture_indexes = picture_indexes(in, Class::itempictureindex);
    list.pictures = in.pictures(Class::picturename);
}

// The start that list views and trees share. The filler comes back by value but refers to the
// descriptor, so it may be used only as long as `ctl` lives.
template <class Class>
FN_FILLER fill_view(FN_CTLDATA& ctl, const char16_t* class_name) {
    const FN_FILLER in(ctl, class_name, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    in.ex_style_if(Class::righttoleft, WS_EX_RTLREADING);
    // The first bit mirrors the window itself, while the second keeps its child windows from
    // taking over the mirrored layout.
    in.ex_style_if(Class::layoutrtl, WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT);
    return in;
}

} // namespace

// Serves the plain drop-down list and its picture variant. The latter is read through the plain
// class's field numbers first, and then through its own for the pictures.
void FN_FieldGetDropDownListBox(FN_CTLDATA& ctl) {
    using Class = fields::dropdownlistbox;
    const FN_FILLER in(ctl, WS_COMBO_BOX_CLASS, FN_CONTROL_STYLE | CBS_NOINTEGRALHEIGHT);
    FN_LIST_DATA& list = fill_list<Class>(ctl, in);
    // Exactly one kind may be chosen, because these are numbers and not separate bits: CBS_SIMPLE
    // with CBS_DROPDOWN gives CBS_DROPDOWNLIST (1 | 2 = 3). An open list wins over allowedit.
    ctl.style |= in.flag(Class::showlist)    ? CBS_SIMPLE
                 : in.flag(Class::allowedit) ? CBS_DROPDOWN
                                             : CBS_DROPDOWNLIST;
    in.style_if(Class::autohscroll, CBS_AUTOHSCROLL);
    in.style_if(Class::sorted, CBS_SORT);
    FN_ClassData(ctl).get<FN_EDIT_DATA>().limit = in.integer(Class::limit);
    if (ctl.is(classes::dropdownpicturelistbox)) {
        // The pictures need owner drawing, and CBS_HASSTRINGS makes the control go on storing the
        // item texts itself.
        ctl.style |= CBS_OWNERDRAWFIXED | CBS_HASSTRINGS;
        fill_pictures<fields::dropdownpicturelistbox>(list, in);
    }
}

void FN_FieldGetListBox(FN_CTLDATA& ctl) {
    using Class = fields::listbox;
    const FN_FILLER in(ctl, WS_LIST_BOX_CLASS, FN_CONTROL_STYLE | LBS_NOTIFY | LBS_NOINTEGRALHEIGHT);
    FN_LIST_DATA& list = fill_list<Class>(ctl, in);
    in.style_if(Class::sorted, LBS_SORT);
    in.style_if(Class::multiselect, LBS_MULTIPLESEL);
    in.style_if(Class::extendedselect, LBS_EXTENDEDSEL);
    in.style_if(Class::disablenoscroll, LBS_DISABLENOSCROLL);
    // Tab stops are switched on only for left-to-right lists, though the positions are read in
    // both cases.
    in.style_unless(Class::righttoleft, LBS_USETABSTOPS);
    list.tab_stops = in.tab_stops(Class::tabstop);
    if (ctl.is(classes::picturelistbox)) {
        ctl.style |= LBS_OWNERDRAWFIXED | LBS_HASSTRINGS;
        fill_pictures<fields::picturelistbox>(list, in);
    }
}

void FN_FieldGetListView(FN_CTLDATA& ctl) {
    using Class = fields::listview;
    const FN_FILLER in = fill_view<Class>(ctl, WS_LIST_VIEW_CLASS);
    // The mask keeps a view number from spilling into other style bits; 5, for example, would
    // become 1.
    ctl.style |= in.integer(Class::view) & LVS_TYPEMASK;
    in.style_if(Class::autoarrange, LVS_AUTOARRANGE);
    in.style_if(Class::editlabels, LVS_EDITLABELS);
    // From here on most window styles say the opposite of the field, so they are set when the
    // field is false.
    in.style_unless(Class::buttonheader, LVS_NOSORTHEADER);
    in.style_unless(Class::extendedselect, LVS_SINGLESEL);
    in.style_unless(Class::showheader, LVS_NOCOLUMNHEADER);
    in.style_unless(Class::labelwrap, LVS_NOLABELWRAP);
    in.style_unless(Class::scrolling, LVS_NOSCROLL);
    in.style_unless(Class::hideselection, LVS_SHOWSELALWAYS);

    auto& list = FN_ClassData(ctl).get<FN_LIST_DATA>();
    // Items and their picture numbers are read under the same condition, so that the two lists
    // keep matching by position.
    if (!ctl.hwnd) {
        list.items = in.texts(Class::item);
        list.picture_indexes = picture_indexes(in, Class::itempictureindex);
    }
    // This record is replaced on each fill, also for an existing window. The extended styles are
    // kept here and not in ctl.exStyle, because a list view takes them by a message of its own and
    // their bits mean something else there. Unlike in a graph, userdefinedsort is kept.
    FN_ClassData(ctl).get<FN_LVINFO>() = {
        .delete_items = in.flag(Class::deleteitems),
        .fixed_locations = in.flag(Class::fixedlocations),
        .sort_type = in.choice<enums::grsorttype>(Class::sorttype),
        .extended_style = LVS_EX_SUBITEMIMAGES | in.bits_if(Class::gridlines, LVS_EX_GRIDLINES) |
                          in.bits_if(Class::checkboxes, LVS_EX_CHECKBOXES) |
                          in.bits_if(Class::trackselect, LVS_EX_TRACKSELECT) |
                          in.bits_if(Class::headerdragdrop, LVS_EX_HEADERDRAGDROP) |
                          in.bits_if(Class::fullrowselect, LVS_EX_FULLROWSELECT) |
                          in.bits_if(Class::oneclickactivate, LVS_EX_ONECLICKACTIVATE) |
                          in.bits_if(Class::twoclickactivate, LVS_EX_TWOCLICKACTIVATE) |
                          in.bits_if(Class::underlinehot, LVS_EX_UNDERLINEHOT) |
                          in.bits_if(Class::underlinecold, LVS_EX_UNDERLINECOLD),
        .large = in.pictures(Class::largepicturename),
        .small = in.pictures(Class::smallpicturename),
        .states = in.pictures(Class::statepicturename),
    };
}

void FN_FieldGetTreeView(FN_CTLDATA& ctl) {
    using Class = fields::treeview;
    const FN_FILLER in = fill_view<Class>(ctl, WS_TREE_VIEW_CLASS);
    in.style_if(Class::editlabels, TVS_EDITLABELS);
    in.style_if(Class::hasbuttons, TVS_HASBUTTONS);
    in.style_if(Class::haslines, TVS_HASLINES);
    in.style_if(Class::linesatroot, TVS_LINESATROOT);
    in.style_if(Class::disabledragdrop, TVS_DISABLEDRAGDROP);
    in.style_if(Class::checkboxes, TVS_CHECKBOXES);
    in.style_if(Class::trackselect, TVS_TRACKSELECT);
    in.style_if(Class::singleexpand, TVS_SINGLEEXPAND);
    in.style_if(Class::fullrowselect, TVS_FULLROWSELECT);
    // This style and the next are the negatives of their fields.
    in.style_unless(Class::hideselection, TVS_SHOWSELALWAYS);
    in.style_unless(Class::tooltips, TVS_NOTOOLTIPS);
    FN_ClassData(ctl).get<FN_TREE_DATA>() = {
        .indent = in.integer(Class::indent),
        .delete_items = in.flag(Class::deleteitems),
        .sort_type = in.choice<enums::grsorttype>(Class::sorttype),
        .pictures = in.pictures(Class::picturename),
        .states = in.pictures(Class::statepicturename),
    };
}
