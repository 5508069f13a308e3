// What scripts do with the items and columns of a list view. They count both from 1.
#include "controls/views/fnlistviewitem.h"
#include "host/descriptors/fnctlcall.h"
#include "host/descriptors/fnunits.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"

namespace {

using ListItem = fields::listviewitem;

// Control positions count from 0: 0 becomes 1 for the script, and a negative answer becomes
// FN_FAILED.
int16_t from_one(intptr_t index) {
    return index < 0 ? FN_FAILED : static_cast<int16_t>(index + 1);
}

// --- The script's structure --------------------------------------------------------------------------------

constexpr FN_STATE_FIELD LIST_ITEM_STATES[] = {
    {LVIS_FOCUSED, ListItem::hasfocus},
    {LVIS_SELECTED, ListItem::selected},
    {LVIS_CUT, ListItem::cuthighlighted},
    {LVIS_DROPHILITED, ListItem::drophighlighted},
};

// Only the picture index is lowered by one, so a script's 3 becomes 2. Overlay and state pictures
// keep their numbers and share the state word with the four flags. The entry holds its own copy of
// the script's value, which has to be handed on or released.
FN_LIST_VIEW_ENTRY FN_ListViewStructToItem(const FN_FIELDS& structure) {
    return {structure.text(ListItem::label),
            structure.integer(ListItem::pictureindex) - 1,
            FN_ItemStateFromFields(structure, LIST_ITEM_STATES) |
                ws_overlay_bits(structure.integer(ListItem::overlaypictureindex)) |
                ws_state_image_bits(structure.integer(ListItem::statepictureindex)),
            {fn_pixels_across(structure.integer(ListItem::itemx)),
             fn_pixels_down(structure.integer(ListItem::itemy))},
            {structure, ListItem::data}};
}

// States, pictures and place come from the control, the text and the value from the record. The
// value is copied last, because storing it can run a script that removes the item and its record.
void FN_ListViewItemToStruct(const FN_FIELDS& structure, const WsListItem& item, WsPoint position,
                             const fn_lvitem& record) {
    FN_ItemStateToFields(structure, LIST_ITEM_STATES, item.state);
    structure.set_text(ListItem::label, std::u16string(record.texts.field(item.sub_item)));
    structure.set_integer(ListItem::pictureindex, item.image + 1);
    structure.set_integer(ListItem::overlaypictureindex, ws_overlay_of(item.state));
    structure.set_integer(ListItem::statepictureindex, ws_state_image_of(item.state));
    structure.set_integer(ListItem::itemx, fn_units_across(position.x));
    structure.set_integer(ListItem::itemy, fn_units_down(position.y));
    record.data.copy_to(structure, ListItem::data);
}

// --- Items -------------------------------------------------------------------------------------------------

// It takes a label and a picture, or a structure.
FN_LIST_VIEW_ENTRY entry_of(FN_CTLDATA& view, FnValue what, std::optional<int16_t> picture) {
    // The presence of a picture decides how `what` is read: as a label with it, as a structure
    // without it.
    return picture ? FN_LIST_VIEW_ENTRY{std::u16string(what.as<FnText>()), *picture - 1}
                   : FN_ListViewStructToItem({view.context, what.as<OB_OBJECT*>()});
}

// The result is where the item was put, and the sort may have moved it since.
int16_t insert_and_sort(FN_CTLDATA& view, int32_t index, FN_LIST_VIEW_ENTRY entry) {
    index = FN_ListViewInsert(view, index, std::move(entry));
    // A refused item asks for no sort.
    if (index >= 0)
        FN_ListViewSortSoon(view);
    return from_one(index);
}

int16_t add_item(FN_CTLDATA& view, FnValue what, std::optional<int16_t> picture) {
    // A position past the end makes the control append the item.
    return insert_and_sort(view, INT32_MAX, entry_of(view, what, picture));
}

int16_t insert_item(FN_CTLDATA& view, int16_t index, FnValue what, std::optional<int16_t> picture) {
    FN_LIST_VIEW_ENTRY entry = entry_of(view, what, picture);
    // Earlier appends may still be waiting for their sort. It is done first, so that `index`
    // counts in the sorted order and not in the order of arrival.
    FN_ListViewSortIfDue(view);
    return insert_and_sort(view, index - 1, std::move(entry));
}

int16_t get_item(FN_CTLDATA& view, int16_t index, int16_t column, FnNotNullRef structure) {
    // LVIF_PARAM fetches the key by which the record is found below. The state mask covers the low
    // 16 bits, so the overlay and state pictures come along with the flags.
    WsListItem item = {.mask = LVIF_IMAGE | LVIF_PARAM | LVIF_STATE,
                       .item = index - 1,
                       .sub_item = column - 1,
                       .state_mask = FN_ALL_ITEM_STATES};
    if (!view.send(LVM_GETITEM, 0, &item))
        return FN_FAILED;
    WsPoint position;
    view.send(LVM_GETITEMPOSITION, item.item, &position);
    // An item without a record is reported with an empty label and a null value, not as a failure.
    const fn_lvitem blank = {{u"", 0}};
    const fn_lvitem* record = view.state<FN_LIST_VIEW_ITEMS>().find(item.data);
    FN_ListViewItemToStruct({view.context, structure.value().as<OB_OBJECT*>()}, item, position,
                            record ? *record : blank);
    return fn_status(true);
}

// The setters get their records here, so that `loosen` is called for the key before a text
// changes. get_text only reads and uses FN_ListViewItem instead.
fn_lvitem* item_to_change(FN_CTLDATA& view, int16_t index) {
    const uintptr_t key = FN_ListViewItemKey(view, index - 1).value_or(0);
    auto& items = view.state<FN_LIST_VIEW_ITEMS>();
    items.loosen(key);
    return items.find(key);
}

// Without a column it sets the whole item.
int16_t set_item(FN_CTLDATA& view, int16_t index, std::optional<int16_t> one_column, OB_OBJECT* structure) {
    const int16_t column = one_column.value_or(1);
    // The structure is read before the record is looked up, so no pointer to a record is held
    // while the script's value is copied.
    FN_LIST_VIEW_ENTRY entry = FN_ListViewStructToItem({view.context, structure});
    // A column below 1 is refused before any record is touched.
    fn_lvitem* record = column >= 1 ? item_to_change(view, index) : nullptr;
    bool done = false;
    if (record) {
        // Column 1 given by the script and no column at all take different ways: the first
        // replaces field 0 alone, the second goes through set_label.
        if (one_column)
            record->texts.replace(column - 1, std::move(entry.label));
        else
            record->texts.set_label(entry.label);
        // The swap puts the new value into the record and leaves the old one in `entry`, where it
        // can be released once the record is no longer needed.
        std::swap(record->data, entry.data);
        // The control gets no text, only the callback mark. It asks for the text when it needs it,
        // and the record answers.
        const WsListItem item = {.mask = LVIF_TEXT | LVIF_IMAGE | LVIF_STATE,
                                 .item = index - 1,
                                 .sub_item = column - 1,
                                 .state = entry.state,
                                 .state_mask = FN_ALL_ITEM_STATES,
                                 .text = {LPSTR_TEXTCALLBACK},
                                 .image = entry.image};
        done = view.send(LVM_SETITEM, 0, &item);
    }
    if (done)
        view.send(LVM_SETITEMPOSITION32, index - 1, &entry.position);
    // On success this releases the old value, otherwise the new one that was never stored. It
    // comes last because a release can run a script that deletes the item.
    std::move(entry.data).release(view.context);
    return fn_status(done);
}

int16_t get_text(FN_CTLDATA& view, int16_t index, int16_t column, FnRef label) {
    const fn_lvitem* record = FN_ListViewItem(view, index - 1);
    // With a record, a column past its texts fails: with two texts, column 3 does. Without a
    // record, an item that exists gives an empty text, and only a missing item fails.
    if (record ? column > record->texts.count() : !FN_ListViewItemKey(view, index - 1))
        return FN_FAILED;
    label.set(record ? record->texts.field(column - 1) : u"");
    return fn_status(true);
}

int16_t set_text(FN_CTLDATA& view, int16_t index, int16_t column, FnText label) {
    std::u16string text(label);
    fn_lvitem* record = item_to_change(view, index);
    // The control does not hold the text and cannot notice the change, so it is told to update the
    // item. If the replacement fails, no update is sent.
    return fn_status(record && record->texts.replace(column - 1, std::move(text)) &&
                     view.send(LVM_UPDATE, index - 1));
}

// --- Finding and ordering ----------------------------------------------------------------------------------

int16_t find_by_label(FN_CTLDATA& view, int16_t start, FnText label, bool partial, bool wrap) {
    const std::u16string text(label);
    const WsListFind find = {LVFI_STRING | (partial ? LVFI_PARTIAL : 0) | (wrap ? LVFI_WRAP : 0),
                             text.c_str()};
    // The control leaves out the item at which a search starts. A start of 0 is sent as -1 and
    // takes in the first item; a start of 1 is sent as 0 and begins with the second.
    return from_one(view.send(LVM_FINDITEM, start - 1, &find));
}

int16_t find_by_state(FN_CTLDATA& view, int16_t start, enums::direction direction, bool focused,
                      bool selected, bool cut, bool drop_highlighted) {
    // The order must match the values of enums::direction, which index this table. A value outside
    // it adds no direction flag, and the search then goes by item order.
    constexpr uint32_t DIRECTIONS[] = {LVNI_TOLEFT, LVNI_ABOVE, LVNI_TORIGHT, LVNI_BELOW};
    const auto way = static_cast<size_t>(direction);
    const uint32_t flags = (way < std::size(DIRECTIONS) ? DIRECTIONS[way] : 0) |
                           (focused ? LVNI_FOCUSED : 0) | (selected ? LVNI_SELECTED : 0) |
                           (cut ? LVNI_CUT : 0) | (drop_highlighted ? LVNI_DROPHILITED : 0);
    return from_one(FN_ListViewNextItem(view, start - 1, flags));
}

int16_t get_origin(FN_CTLDATA& view, FnRef x, FnRef y) {
    WsPoint origin;
    // Report and list views have no origin. The call then fails, and x and y are left as they
    // were.
    if (!view.send(LVM_GETORIGIN, 0, &origin))
        return FN_FAILED;
    x.set(fn_units_across(origin.x));
    y.set(fn_units_down(origin.y));
    return fn_status(true);
}

int16_t sort(FN_CTLDATA& view, enums::grsorttype kind, std::optional<int16_t> by_column) {
    using enum enums::grsorttype;
    const int32_t column = by_column.value_or(1) - 1;
    // A sort by the script's own comparison returns here, so the focus is not moved as it is after
    // a text sort.
    if (kind == userdefinedsort)
        return fn_status(FN_ListViewUserSort(view, column));
    if ((kind != ascending && kind != descending) || !FN_ListViewTextSort(view, kind, column))
        return FN_FAILED;
    const WsListItem focused = {.state = LVIS_FOCUSED, .state_mask = LVIS_FOCUSED};
    // After a text sort the focus goes to the first selected item in the new order. The mask names
    // only the focus, so the selection stays as it is.
    if (const int32_t selected = FN_ListViewNextItem(view, -1, LVNI_SELECTED); selected >= 0)
        view.send(LVM_SETITEMSTATE, selected, &focused);
    return fn_status(true);
}

// --- Columns -----------------------------------------------------------------------------------------------

constexpr uint32_t WHOLE_COLUMN = LVCF_FMT | LVCF_WIDTH | LVCF_TEXT;
// get_column searches this table backwards, so its order must match enums::alignment in both
// directions.
constexpr uint32_t FORMATS[] = {LVCFMT_LEFT, LVCFMT_CENTER, LVCFMT_RIGHT}; // by alignment

// Inserting and changing a column both go through here. An alignment beyond right falls back to
// left instead of reading past FORMATS; add_column refuses such a value before it gets this far.
intptr_t send_column(FN_CTLDATA& view, uint32_t message, int32_t index, const std::u16string& label,
                     enums::alignment alignment, int16_t width) {
    const WsListColumn column = {
        WHOLE_COLUMN,
        alignment <= enums::alignment::right ? FORMATS[static_cast<size_t>(alignment)] : LVCFMT_LEFT,
        fn_pixels_across(width), WsTextBuffer::to_set(label.c_str())};
    return view.send(message, index, &column);
}

void change_all_texts(FN_CTLDATA& view, const std::function<void(FN_COLUMN_TEXTS&)>& change) {
    auto& items = view.state<FN_LIST_VIEW_ITEMS>();
    // Fields are about to be shifted or dropped in every record, so what `in_order` holds about
    // the old texts is discarded first.
    items.in_order.reset();
    for (auto& [key, record] : items.records)
        change(record.texts);
    view.send(LVM_UPDATE);
}

// The very first column shows the labels that are there.
int16_t insert_column(FN_CTLDATA& view, int32_t index, FnText label, enums::alignment alignment,
                      int16_t width) {
    // The control's answer, not `index`, says where the column went. With two columns, add_column
    // passes a place far past the end, the control answers 2, field 2 is inserted into the texts
    // and the script gets 3.
    const auto column = static_cast<int32_t>(
        send_column(view, LVM_INSERTCOLUMN, index - 1, std::u16string(label), alignment, width));
    // The count already includes the new column, so 1 means that it is the very first. It takes
    // over field 0, and no field is inserted.
    if (column >= 0 && FN_ListViewColumnCount(view) > 1)
        change_all_texts(view, [&](FN_COLUMN_TEXTS& texts) { texts.insert_field(column); });
    return from_one(column);
}

int16_t add_column(FN_CTLDATA& view, FnText label, enums::alignment alignment, int16_t width) {
    return alignment > enums::alignment::right ? FN_FAILED
                                               : insert_column(view, INT32_MAX, label, alignment, width);
}

// The labels outlive the first column, and the titles then no longer match the texts. Scripts count on that.
int16_t delete_column(FN_CTLDATA& view, int16_t index) {
    if (!view.send(LVM_DELETECOLUMN, index - 1))
        return FN_FAILED;
    // Deleting column 3 removes field 2 from each record, and the later fields move up as the
    // columns did. For column 1 the records stay untouched.
    if (index > 1)
        change_all_texts(view, [&](FN_COLUMN_TEXTS& texts) { texts.remove_field(index - 1); });
    return fn_status(true);
}

int16_t delete_columns(FN_CTLDATA& view) {
    bool any = false;
    // The columns behind move up after each deletion, so the first is deleted until the control
    // refuses. The texts are cut down to their labels once, after the loop.
    while (view.ask(LVM_DELETECOLUMN, 0))
        any = true;
    if (any)
        change_all_texts(view, &FN_COLUMN_TEXTS::keep_label);
    return fn_status(any);
}

int16_t get_column(FN_CTLDATA& view, int16_t index, FnRef label, FnRef alignment, FnRef width) {
    // It lives outside the lambda because each attempt fills it anew. The format and width used
    // below come from the last call, the one that read the whole title.
    WsListColumn column = {.mask = WHOLE_COLUMN};
    const std::optional<std::u16string> title = FN_ReadWholeText([&](WsTextBuffer buffer) {
        column.text = buffer;
        return view.send(LVM_GETCOLUMN, index - 1, &column);
    });
    if (!title)
        return FN_FAILED;
    label.set(*title);
    // The format's place in FORMATS is the alignment, the reverse of the lookup in send_column.
    alignment.set(static_cast<enums::alignment>(std::ranges::find(FORMATS, column.format) - FORMATS));
    width.set(fn_units_across(column.width));
    return fn_status(true);
}

// It succeeds even without such a column.
int16_t set_column(FN_CTLDATA& view, int16_t index, FnText label, enums::alignment alignment, int16_t width) {
    send_column(view, LVM_SETCOLUMN, index - 1, std::u16string(label), alignment, width);
    return fn_status(true);
}

} // namespace

uint32_t fnLVAddItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, add_item);
}

uint32_t fnLVInsertItem(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, insert_item);
}

uint32_t fnLVDeleteItem(COB_THIS* ctx, uint32_t) {
    // Only the message is sent here. The engine's own part of a deletion belongs to
    // FN_ListViewDeleteItem, which acts on the control's notice.
    return fn_call_control(
        ctx, [](FN_CTLDATA& view, int16_t index) { return fn_status(view.send(LVM_DELETEITEM, index - 1)); });
}

uint32_t fnLVDeleteItems(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view) { return fn_status(view.send(LVM_DELETEALLITEMS)); });
}

// Index, column and item make three arguments; the forms without a column have two.
constexpr uint32_t ARGUMENTS_WITH_COLUMN = 3;

uint32_t fnLVGetItem1(COB_THIS* ctx, uint32_t count) {
    if (count == ARGUMENTS_WITH_COLUMN)
        return fn_call_control(ctx, get_item);
    // Without a column the first is read, so the structure gets the item's label.
    return fn_call_control(ctx, [](FN_CTLDATA& view, int16_t index, FnNotNullRef item) {
        return get_item(view, index, 1, item);
    });
}

uint32_t fnLVSetItem1(COB_THIS* ctx, uint32_t count) {
    if (count == ARGUMENTS_WITH_COLUMN)
        return fn_call_control(ctx, [](FN_CTLDATA& view, int16_t index, int16_t column, OB_OBJECT* item) {
            return set_item(view, index, column, item);
        });
    // The missing column is passed on as missing and not as 1, because set_item treats the two
    // differently.
    return fn_call_control(ctx, [](FN_CTLDATA& view, int16_t index, OB_OBJECT* item) {
        return set_item(view, index, std::nullopt, item);
    });
}

uint32_t fnLVGetItem2(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_text);
}

uint32_t fnLVSetItem2(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_text);
}

uint32_t fnLVGetItemAtPointer(COB_THIS* ctx, uint32_t) {
    const FN_CTLREF view = FN_ActObjFromInstance(ctx, ctx->curr_instance);
    // The hit test counts from 1 already, so from_one must not be applied again. A missing view
    // gives -1, the same answer as no item under the pointer.
    return fn_return(ctx, view ? FN_ListViewHitTestAtCursor(*view) : -1);
}

uint32_t fnLVEditLabel(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view, int16_t index) {
        // The control must have the focus before it accepts the request to edit a label.
        ws_set_focus(view.hwnd);
        return fn_status(view.send(LVM_EDITLABEL, index - 1));
    });
}

uint32_t fnLVFindItem1(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, find_by_label);
}

uint32_t fnLVFindItem2(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, find_by_state);
}

uint32_t fnLVSelectedIndex(COB_THIS* ctx, uint32_t) {
    // Starting at -1 lets the search take in the first item. Without a selection the script gets
    // FN_FAILED.
    return fn_call_control(
        ctx, [](FN_CTLDATA& view) { return from_one(FN_ListViewNextItem(view, -1, LVNI_SELECTED)); });
}

uint32_t fnLVArrange(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view) { return fn_status(view.send(LVM_ARRANGE)); });
}

uint32_t fnLVGetOrigin(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_origin);
}

uint32_t fnLVSort(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, sort);
}

uint32_t fnLVTotalItems(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view) -> int16_t { return view.send(LVM_GETITEMCOUNT); });
}

uint32_t fnLVTotalSelected(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, [](FN_CTLDATA& view) -> int16_t { return view.send(LVM_GETSELECTEDCOUNT); });
}

uint32_t fnLVAddColumn(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, add_column);
}

uint32_t fnLVInsertColumn(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, insert_column);
}

uint32_t fnLVDeleteColumn(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, delete_column);
}

uint32_t fnLVDeleteColumns(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, delete_columns);
}

uint32_t fnLVGetColumn(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_column);
}

uint32_t fnLVSetColumn(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_column);
}

uint32_t fnLVTotalColumns(COB_THIS* ctx, uint32_t) {
    // insert_column relies on the same count to recognise the very first column.
    return fn_call_control(ctx, [](FN_CTLDATA& view) -> int16_t { return FN_ListViewColumnCount(view); });
}
