// The classes of list views and trees.
#include "controls/views/fnlistview.h"
#include "controls/views/fntreeview.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnfillers.h"
#include "host/descriptors/fnunits.h"
#include "host/drag/fndrag.h"
#include "host/events/fnnotify.h"
#include "host/procedures/fnroad.h"
#include "host/procedures/fntranslucent.h"
#include "host/updates/fnupdaters.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"

using namespace events;

namespace {

// fill_view sets these same three bits from the fields righttoleft and layoutrtl. Both update
// tables pass them on as one mask, because layoutrtl alone stands for two of them. A direction bit
// that is added in one of the two places belongs in the other as well.
constexpr uint32_t DIRECTIONS = WS_EX_RTLREADING | WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT;

// Both views begin their fill here. Class is the field list of the view and must name righttoleft
// and layoutrtl. The filler is handed back so that the caller goes on with it for the styles of
// its own class.
template <class Class>
FN_FILLER fill_view(FN_CTLDATA& ctl, const char16_t* class_name) {
    const FN_FILLER in(ctl, class_name, FN_CONTROL_STYLE);
    in.read_common<Class>();
    in.read_border<Class>();
    in.ex_style_if(Class::righttoleft, WS_EX_RTLREADING);
    // A mirrored view does not pass its layout on to child windows, hence the second bit.
    in.ex_style_if(Class::layoutrtl, WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT);
    return in;
}

// For WM_PAINT and WM_PRINTCLIENT of a view through which something shows.
intptr_t paint_view(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    // A paint is opened only for a message that brings no DC. The optional lives to the end of the
    // function, so that dc is still good for the blend below.
    std::optional<WsPaint> painting;
    const WsDc dc = message.dc() ? message.dc() : painting.emplace(ctl.hwnd).dc();
    // The buffer has two sides of the size of the client area. What shows through goes behind, and
    // what the control draws goes to the front; they meet in blendTo.
    const FN_BlendBuffer buffer(ws_client_rect(ctl.hwnd).size(), dc);
    const bool is_transparent = FN_IsTransparent(ctl.backColor);
    if (is_transparent)
        FN_PaintBackdrop(ctl.hwnd, buffer.behind());
    else
        ws_fill_color(buffer.behind(), buffer.rect(), FN_ResMapColor(ctl.backColor));
    // A list view draws its own backdrop, the picture that install_backdrop has given it. A tree
    // has none, so the backdrop must lie on the front before the tree draws over it.
    if (is_transparent && ctl.is(classes::treeview))
        buffer.copyToFront();
    // Whichever message came, the control is asked to print, because that makes it draw into the
    // buffer and not on the window.
    FN_CtlDefaultPath(message.as(WM_PRINTCLIENT, buffer.front(), PRF_CLIENT | PRF_ERASEBKGND));
    buffer.blendTo(dc, {}, ctl.transparency);
    FN_CtlCommonMessage(message);
    return 0;
}

// The test for a living control comes first. prepare_tree_view may have changed the selection just
// before, and the notices of that change can run handlers that end the control.
void begin_automatic_drag(FN_CTLDATA& ctl, WsPoint point) {
    if (ctl.alive() && FN_CtlDragAuto(ctl))
        FN_DragBegin(ctl, point);
}

// --- List views --------------------------------------------------------------------------------------------

void FN_FieldGetListView(FN_CTLDATA& ctl) {
    using Class = fields::listview;
    const FN_FILLER in = fill_view<Class>(ctl, WS_LIST_VIEW_CLASS);
    // The mask keeps an odd value from reaching other styles. A field of 5 gives 5 & 3 = 1, the
    // report view, and the bit 4, which would be LVS_SINGLESEL, is dropped.
    ctl.style |= in.integer(Class::view) & LVS_TYPEMASK;
    ctl.style |= WS_CLIPCHILDREN; // or each new text wipes out the titles for a moment
    in.style_if(Class::autoarrange, LVS_AUTOARRANGE);
    in.style_if(Class::editlabels, LVS_EDITLABELS);
    // Where Windows has a style for leaving something out, the field is turned round: a field that
    // is off sets the bit.
    in.style_unless(Class::buttonheader, LVS_NOSORTHEADER);
    in.style_unless(Class::extendedselect, LVS_SINGLESEL);
    in.style_unless(Class::showheader, LVS_NOCOLUMNHEADER);
    in.style_unless(Class::labelwrap, LVS_NOLABELWRAP);
    in.style_unless(Class::scrolling, LVS_NOSCROLL);
    in.style_unless(Class::hideselection, LVS_SHOWSELALWAYS);

    auto& list = FN_ClassData(ctl).get<FN_LIST_DATA>();
    // The first items are read only while there is no window, since FN_ListViewInit puts them in.
    // A fill for a living view leaves both lists as they are.
    if (!ctl.hwnd) {
        list.items = in.texts(Class::item);
        list.picture_indexes = in.picture_indexes(Class::itempictureindex);
    }
    // The whole record is replaced, so a member that is not named here goes back to its default.
    // The extended styles are no window styles: they wait here until a message hands them to the
    // control.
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

// Extended styles and pictures come before the items, and the sort comes last, when all the items
// are in.
void FN_ListViewInit(FN_CTLDATA& ctl) {
    using Class = fields::listview;
    const auto& view = ctl.data<FN_LVINFO>();
    // The 0 is the mask, and with no mask the control takes over all the bits. A style that is
    // missing from the value is thereby switched off.
    ctl.send(LVM_SETEXTENDEDLISTVIEWSTYLE, 0, view.extended_style);
    const auto give = [&](uint32_t which, const FN_PICTURE_SET& set, uint32_t width_field) {
        WsOwned& images = ctl.state<FN_VIEW_PICTURES>().images[which];
        // The old pictures go first, so that a set without names leaves the slot empty. Nothing is
        // sent for an empty slot.
        images.reset();
        FN_LoadPictures(ctl, set, width_field, images);
        if (images)
            ctl.send(LVM_SETIMAGELIST, which, images.get());
    };
    give(LVSIL_NORMAL, view.large, Class::largepicturewidth);
    give(LVSIL_SMALL, view.small, Class::smallpicturewidth);
    give(LVSIL_STATE, view.states, Class::statepicturewidth);

    // A mirrored view places its first items only while it arranges them.
    const uint32_t style = ws_style(ctl.hwnd);
    // The style was read before this change because it is needed again below. List mode and views
    // with checkboxes are left as they are.
    if (ctl.exStyle & WS_EX_LAYOUTRTL && !(view.extended_style & LVS_EX_CHECKBOXES) &&
        (style & LVS_TYPEMASK) != LVS_LIST)
        ws_set_style(ctl.hwnd, style | LVS_AUTOARRANGE);
    const auto& list = ctl.data<FN_LIST_DATA>();
    // There may be fewer picture indexes than items, and the rest get 0. With three items and the
    // indexes 4 and 7, the third item is added with 0.
    for (size_t item = 0; item < list.items.size(); ++item)
        FN_ListViewAppendItem(ctl, list.items[item],
                              item < list.picture_indexes.size() ? list.picture_indexes[item] : 0);
    // The style is read afresh, so that other bits keep what they have become. Just
    // LVS_AUTOARRANGE goes back to what it was: cleared if the loop had it for the moment, kept if
    // the view had it before.
    ws_set_style(ctl.hwnd, (ws_style(ctl.hwnd) & ~LVS_AUTOARRANGE) | (style & LVS_AUTOARRANGE));
    FN_ListViewSort(ctl);
}

// It sends what the class data holds, so the data must have the new field values by then. The mask
// 0 lets bits that have been switched off go too.
void apply_extended_style(FN_CTLDATA& ctl) {
    ctl.send(LVM_SETEXTENDEDLISTVIEWSTYLE, 0, ctl.data<FN_LVINFO>().extended_style);
}

// Arranging means something for the two icon views alone. A sorted view is left out, since
// FN_ListViewSort has its turn before this in the row for the view.
void arrange_unsorted_icons(FN_CTLDATA& ctl) {
    const uint32_t view = ctl.style & LVS_TYPEMASK;
    if (ctl.data<FN_LVINFO>().sort_type == enums::grsorttype::unsorted &&
        (view == LVS_ICON || view == LVS_SMALLICON))
        ctl.send(LVM_ARRANGE);
}

void FN_FieldUpdateListView(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::listview;
    // A row joins fields to the functions that answer a change of them. In the row for the view
    // the new type stands first, because arrange_unsorted_icons reads it from the style.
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

// The view keeps the picture until what lies behind it changes.
void install_backdrop(FN_CTLDATA& ctl) {
    // A bitmap that is already there is the sign that the work is done, so frequent erasing does
    // not paint the backdrop again.
    WsListBackground background;
    ctl.send(LVM_GETBKIMAGE, 0, &background);
    if (background.bitmap)
        return;
    const WsOffscreen behind(ws_client_rect(ctl.hwnd).size(), ws_client_dc(ctl.hwnd));
    FN_PaintBackdrop(ctl.hwnd, behind.dc());
    // A watermark stays in place while the items scroll, as a backdrop must. If no bitmap could be
    // made, nothing is set, and the next WM_ERASEBKGND tries again.
    background = {.flags = LVBKIF_TYPE_WATERMARK, .bitmap = behind.bitmap()};
    if (background.bitmap)
        ctl.send(LVM_SETBKIMAGE, 0, &background);
}

// An empty answer lets the message go on to the control. The catching up comes first, so that work
// still due is done before the message has its effect.
FN_ANSWER list_view(const FN_CTLMESSAGE& message) {
    FN_CTLDATA& ctl = message.ctl;
    FN_ListViewCatchUp(ctl, message.number);
    if (message.number == WM_ERASEBKGND && FN_IsTransparent(ctl.backColor))
        install_backdrop(ctl);
    // A transparent background alone needs no painting here, because the watermark serves it. The
    // 0 from paint_view is wrapped, since a 0 is an answer and differs from none.
    return message.number == WM_PAINT && ctl.transparency > 0 ? FN_ANSWER(paint_view(message)) : std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_ListViewWnd, .own_way = list_view, .applies_input_mode = true)

constexpr FN_EVENT_ROW LIST_VIEW_CODES[] = {{FN_DRAG_CODES, kxm_lvndragdrop, FN_DRAG_EVENTS}};

// LVN_GETDISPINFO has no row, as no event belongs to it; prepare_list_view serves it all the same.
constexpr FN_EVENT_ROW LIST_VIEW_NOTICES[] = {
    {NM_CLICK, kxm_lvnclicked},
    {NM_DBLCLK, kxm_lvndoubleclicked},
    {NM_RETURN, kxm_lvnenterkey},
    {NM_RCLICK, kxm_lvnrclicked},
    {NM_RDBLCLK, kxm_lvnrdoubleclicked},
    {NM_SETFOCUS, kxm_lvnsetfocus},
    {NM_KILLFOCUS, kxm_lvnkillfocus},
    {LVN_ITEMCHANGING, kxm_lvnitemchanging},
    {LVN_ITEMCHANGED, kxm_lvnitemchanged},
    {LVN_INSERTITEM, kxm_lvninsertitem},
    {LVN_DELETEITEM, kxm_lvndeleteitem},
    {LVN_DELETEALLITEMS, kxm_lvndeleteallitems},
    {LVN_COLUMNCLICK, kxm_lvncolumnclick},
    {LVN_BEGINDRAG, kxm_lvnbegindrag},
    {LVN_BEGINRDRAG, kxm_lvnbeginrightdrag},
    {LVN_ITEMACTIVATE, kxm_lvnitemactivate},
    {LVN_KEYDOWN, kxm_lvnkeydown},
    {LVN_BEGINLABELEDIT, kxm_lvnbeginlabeledit},
    {LVN_ENDLABELEDIT, kxm_lvnendlabeledit},
};

// It runs before the event and gives back the event to raise. FN_UNMAPPED in its place keeps the
// notice from the scripts.
uint32_t prepare_list_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    switch (ws_record<WsNotify>(record)->code) {
    case LVN_ITEMCHANGING:
    case LVN_ITEMCHANGED: {
        const uint32_t state = ws_record<WsListNotify>(record)->new_state;
        // A change that brings nothing but a state picture, such as a tick in a checkbox, raises
        // no event. Neither does a new state of 0, as when an item loses both selection and focus;
        // a state with LVIS_SELECTED in it passes.
        return state & ~WS_STATE_IMAGE_MASK ? event : FN_UNMAPPED;
    }
    case LVN_GETDISPINFO: FN_ListViewGetDispInfo(ctl, *ws_record<WsListItemNotify>(record)); break;
    case LVN_KEYDOWN: FN_ListViewKeyDown(ctl, ws_record<WsKeyNotify>(record)->key); break;
    case LVN_BEGINDRAG:
    case LVN_BEGINRDRAG: begin_automatic_drag(ctl, ws_record<WsListNotify>(record)->point); break;
    }
    return event;
}

// The engine sets an edited label itself, so the control is told not to.
intptr_t finish_list_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event, intptr_t result) {
    // This waits until the event is over, so that its handlers can still ask about the item.
    if (event == kxm_lvndeleteitem)
        FN_ListViewDeleteItem(ctl, *ws_record<WsListNotify>(record));
    if (event != kxm_lvnendlabeledit)
        return result;
    // A result other than 0 means that a handler has refused the label. Then nothing is set, and
    // the 0 below makes the control keep the old text in either case.
    if (!result)
        FN_ListViewEndLabelEdit(ctl, *ws_record<WsListItemNotify>(record));
    return 0;
}

// A drop arrives as a command and not as a notice, so the moving of the items hangs on
// .serve_command.
void move_dropped_items(FN_CTLDATA& ctl, uint16_t code) {
    if (code == FN_DRAG_CODES)
        FN_ListViewDragMoveItems(ctl);
}

// A notice is looked up in .notices, passes .before_notice, which may change the event, and ends
// in .after_notice, which has the last word on the result.
const FN_CONTROL_CLASS list_view_class({
    .ids = {classes::listview},
    .kind = FN_CTLKIND::ListView,
    .fill = FN_FieldGetListView,
    .set_up = FN_ListViewInit,
    .update = FN_FieldUpdateListView,
    .procedure = FN_ListViewWnd,
    .item_at_pointer = FN_ListViewHitTestAtCursor,
    .commands = {LIST_VIEW_CODES},
    .notices = LIST_VIEW_NOTICES,
    .serve_command = move_dropped_items,
    .before_notice = prepare_list_view,
    .after_notice = finish_list_view,
    .input_mode_field = fields::listview::init_imemode,
    .coloring = FN_COLORING::Field,
});

// --- Trees -------------------------------------------------------------------------------------------------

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
    in.style_unless(Class::hideselection, TVS_SHOWSELALWAYS);
    in.style_unless(Class::tooltips, TVS_NOTOOLTIPS);
    // The indent is kept in the units of the field and turned into pixels when it is sent. A value
    // of 0 or less leaves the width to the tree; see FN_TreeViewInit.
    FN_ClassData(ctl).get<FN_TREE_DATA>() = {
        .indent = in.integer(Class::indent),
        .delete_items = in.flag(Class::deleteitems),
        .sort_type = in.choice<enums::grsorttype>(Class::sorttype),
        .pictures = in.pictures(Class::picturename),
        .states = in.pictures(Class::statepicturename),
    };
}

// The tree keeps colors of its own, so they must be sent again after a change. TVM_SETCLEAR goes
// out in both cases, because a background that is no longer transparent has to switch it off.
void FN_TreeViewApplyColors(FN_CTLDATA& ctl) {
    const bool is_clear = FN_IsTransparent(ctl.backColor);
    ctl.send(TVM_SETTEXTCOLOR, 0, FN_ResMapColor(ctl.textColor));
    ctl.send(TVM_SETBKCOLOR, 0, is_clear ? WS_NO_COLOR : FN_ResMapColor(ctl.backColor));
    ctl.send(TVM_SETCLEAR, is_clear);
    ws_invalidate_frame(ctl.hwnd); // It has the background too.
}

void FN_TreeViewInit(FN_CTLDATA& ctl) {
    using Class = fields::treeview;
    const auto& tree = ctl.data<FN_TREE_DATA>();
    auto& images = ctl.state<FN_VIEW_PICTURES>().images;
    // All slots are emptied first, since the loading below adds to what a slot holds.
    for (WsOwned& list : images)
        list.reset();
    FN_LoadPictures(ctl, tree.pictures, Class::picturewidth, images[TVSIL_NORMAL]);
    if (!tree.states.names.empty()) // State 0 has no picture, and the first one fills its place.
        FN_LoadPicture(ctl, tree.states.names.front(), Class::statepicturewidth, images[TVSIL_STATE]);
    // This must follow the single picture above. With the names a and b the list becomes a, a, b,
    // so that state 1 finds a at index 1 and state 2 finds b at index 2.
    FN_LoadPictures(ctl, tree.states, Class::statepicturewidth, images[TVSIL_STATE]);
    // These two numbers are 0 and 2, and they serve both as the slot and as the kind of list in
    // the message. The tree has no use for slot 1.
    for (const uint32_t which : {TVSIL_NORMAL, TVSIL_STATE}) {
        if (images[which])
            ctl.send(TVM_SETIMAGELIST, which, images[which].get());
    }

    // Without an indent of its own the tree keeps its default width, which is written back to the
    // field, so that the field tells the indent in use.
    if (tree.indent > 0)
        ctl.send(TVM_SETINDENT, fn_pixels_across(tree.indent));
    else
        ctl.fields().set_integer(Class::indent, fn_units_across(ctl.send(TVM_GETINDENT)));
    FN_TreeViewApplyColors(ctl);

    const auto tips = static_cast<WsWindow>(ctl.send(TVM_GETTOOLTIPS));
    // The tooltip is a window by itself and knows nothing of the tree's direction. The bits are
    // added to those it has already.
    ws_set_ex_style(tips, ws_ex_style(tips) |
                              (ctl.exStyle & (WS_EX_RTLREADING | WS_EX_LAYOUTRTL | WS_EX_NOINHERITLAYOUT)));
}

// Unlike FN_TreeViewInit, it does not write the field back. The tree raises a width that is too
// small to its own minimum.
void apply_indent(FN_CTLDATA& ctl) {
    ctl.send(TVM_SETINDENT, fn_pixels_across(ctl.data<FN_TREE_DATA>().indent));
}

// The boxes that a tree has made by itself stay its own to destroy.
void drop_state_pictures(FN_CTLDATA& ctl) {
    // The style has to be the new one by now, which is why FN_FollowStyle stands before this
    // function in the row for checkboxes.
    if (ctl.style & TVS_CHECKBOXES)
        return;
    // The tree lets go of the list before the list is destroyed; the other way round it would hold
    // a handle to something gone.
    ctl.send(TVM_SETIMAGELIST, TVSIL_STATE);
    ctl.state<FN_VIEW_PICTURES>().images[TVSIL_STATE].reset();
}

void FN_FieldUpdateTreeView(FN_CTLDATA& ctl, uint32_t field) {
    using Class = fields::treeview;
    // The two color rows update the engine's side first and then hand the colors to the tree. The
    // checkboxes have a row apart from the other styles because their pictures must go when they
    // are switched off.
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

// The tree itself reports only those on a row.
void report_double_click_beside_items(const FN_CTLMESSAGE& message) {
    WsTreeHit hit = {.point = message.mouse()};
    if (message.ctl.send(TVM_HITTEST, 0, &hit))
        return;
    // The notice lies on the stack. That is enough, because it is sent and not posted: the parent
    // is done with it when the call returns.
    const WsNotify notice = {message.window, ws_window_id(message.window), NM_DBLCLK};
    message.as(WM_NOTIFY, notice.id, ws_address(&notice)).send_to_parent();
}

// Like list_view it catches up first, but it paints by itself in more cases: for a transparent
// background as well as for a translucent control, and for printing too.
FN_ANSWER tree_view(const FN_CTLMESSAGE& message) {
    FN_TreeViewCatchUp(message.ctl, message.number);
    const bool is_transparent = FN_IsTransparent(message.ctl.backColor);
    const bool shows_through = is_transparent || message.ctl.transparency > 0;
    switch (message.number) {
    case WM_PAINT:
    case WM_PRINTCLIENT: return shows_through ? FN_ANSWER(paint_view(message)) : std::nullopt;
    // paint_view fills the background itself, so erasing is reported as done and the window does
    // not flicker. Otherwise there is no answer and the tree erases as usual.
    case WM_ERASEBKGND: return FN_UnlessZero(shows_through);
    case WM_HSCROLL:
    case WM_VSCROLL:
        // Scrolling shifts the pixels on the window, and the backdrop with them, so the whole view
        // is drawn again. The message still goes on to the tree, which does the scrolling.
        if (is_transparent)
            ws_invalidate(message.window);
        break;
    // The character of the Return key stops here. Other characters reach the tree, which looks for
    // items by them.
    case WM_CHAR: return message.wparam == VK_RETURN ? FN_ANSWER(0) : std::nullopt;
    case WM_LBUTTONDBLCLK: report_double_click_beside_items(message); break;
    }
    return std::nullopt;
}

FN_CONTROL_PROCEDURE(FN_TreeViewWnd, .own_way = tree_view, .applies_input_mode = true)

constexpr FN_EVENT_ROW TREE_VIEW_CODES[] = {{FN_DRAG_CODES, kxm_tvndragdrop, FN_DRAG_EVENTS}};

// As with the list view, the request for display data has no row and is met in prepare_tree_view.
constexpr FN_EVENT_ROW TREE_VIEW_NOTICES[] = {
    {NM_CLICK, kxm_tvnclicked},
    {NM_DBLCLK, kxm_tvndoubleclicked},
    {NM_RETURN, kxm_tvnenterkey},
    {NM_RCLICK, kxm_tvnrclicked},
    {NM_RDBLCLK, kxm_tvnrdoubleclicked},
    {NM_SETFOCUS, kxm_tvnsetfocus},
    {NM_KILLFOCUS, kxm_tvnkillfocus},
    {TVN_KEYDOWN, kxm_tvnkeydown},
    {TVN_SELCHANGING, kxm_tvnselchanging},
    {TVN_SELCHANGED, kxm_tvnselchanged},
    {TVN_ITEMEXPANDING, kxm_tvnitemexpanding},
    {TVN_ITEMEXPANDED, kxm_tvnitemexpanded},
    {TVN_BEGINDRAG, kxm_tvnbegindrag},
    {TVN_BEGINRDRAG, kxm_tvnbeginrightdrag},
    {TVN_DELETEITEM, kxm_tvndeleteitem},
    {TVN_BEGINLABELEDIT, kxm_tvnbeginlabeledit},
    {TVN_ENDLABELEDIT, kxm_tvnendlabeledit},
};

uint32_t prepare_tree_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event) {
    switch (ws_record<WsNotify>(record)->code) {
    case TVN_ITEMEXPANDING:
    case TVN_ITEMEXPANDED:
        // The answer replaces the event, so this function can change what the scripts get to see.
        // The repaint follows because opening or closing an item moves rows across the backdrop.
        event = FN_TreeViewItemExpanding(ctl, *ws_record<WsTreeNotify>(record), event);
        FN_RepaintIfTransparent(ctl);
        break;
    case TVN_GETDISPINFO: FN_TreeViewGetDispInfo(*ws_record<WsTreeItemNotify>(record)); break;
    case TVN_KEYDOWN: FN_TreeViewKeyDown(ctl, ws_record<WsKeyNotify>(record)->key); break;
    case TVN_BEGINDRAG:
    case TVN_BEGINRDRAG: {
        const WsTreeNotify& notice = *ws_record<WsTreeNotify>(record);
        // A drag can start on an item that is not selected. It is selected first, so that the drag
        // is about the item under the pointer.
        if (!(notice.new_item.state & TVIS_SELECTED))
            ctl.send(TVM_SELECTITEM, TVGN_CARET, notice.new_item.item);
        begin_automatic_drag(ctl, notice.point);
        break;
    }
    }
    return event;
}

// It works as finish_list_view does: the record of a deleted item goes after the event, and an
// edited label is set here unless the result refuses it.
intptr_t finish_tree_view(FN_CTLDATA& ctl, intptr_t record, uint32_t event, intptr_t result) {
    if (event == kxm_tvndeleteitem)
        FN_TreeViewDeleteItem(ctl, *ws_record<WsTreeNotify>(record));
    if (event != kxm_tvnendlabeledit)
        return result;
    if (!result)
        FN_TreeViewEndLabelEdit(ctl, *ws_record<WsTreeItemNotify>(record));
    return 0;
}

// Scripts know a tree item by a small number and not by the handle of the control, hence
// .number_of_item, which the list view does without. There is no .serve_command, so nothing here
// moves items after a drop.
const FN_CONTROL_CLASS tree_view_class({
    .ids = {classes::treeview},
    .kind = FN_CTLKIND::TreeView,
    .fill = FN_FieldGetTreeView,
    .set_up = FN_TreeViewInit,
    .update = FN_FieldUpdateTreeView,
    .procedure = FN_TreeViewWnd,
    .item_at_pointer = FN_TreeViewHitTestAtCursor,
    .number_of_item = FN_TreeViewItemHandle,
    .commands = {TREE_VIEW_CODES},
    .notices = TREE_VIEW_NOTICES,
    .before_notice = prepare_tree_view,
    .after_notice = finish_tree_view,
    .input_mode_field = fields::treeview::init_imemode,
    .coloring = FN_COLORING::Field,
});

} // namespace
