// The records of a list view's items, and what the control's notifications do with them.
#include "controls/views/fnlistviewitem.h"

#include "host/descriptors/fnclassdata.h"
#include "host/drag/fndrag.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

namespace {

// It can't occur inside a field: replace() turns it into a blank, and in a label it starts the
// next column.
constexpr char16_t SEPARATOR = u'\t';
constexpr size_t NOWHERE = std::u16string::npos;

// The record leaves the map before its data is released. A key without a record does nothing, so a
// second call for the same key does no harm.
void free_record(FN_CTLDATA& ctl, uintptr_t key) {
    if (auto node = ctl.state<FN_LIST_VIEW_ITEMS>().records.extract(key))
        std::move(node.mapped().data).release(ctl.context);
}

} // namespace

// --- Texts -------------------------------------------------------------------------------------------------

FN_COLUMN_TEXTS::FN_COLUMN_TEXTS(std::u16string label, int32_t columns) : joined_(std::move(label)) {
    // The string is padded so that it has at least one field for each column. With 4 columns "a⇥b"
    // counts 2 and gets two more tabs. A label with more fields than columns keeps them, since the
    // difference is cut off at 0.
    joined_.append(std::max(columns - count(), 0), SEPARATOR);
}

// There is one field more than there are tabs, so even an empty string has one field.
int32_t FN_COLUMN_TEXTS::count() const {
    return 1 + static_cast<int32_t>(std::ranges::count(joined_, SEPARATOR));
}

// Walks from tab to tab. In "ab⇥c" field 1 starts at 3, just behind the tab at 2, and the search
// for field 2 finds no further tab and gives NOWHERE. A negative index skips the loop and is
// refused at the end.
size_t FN_COLUMN_TEXTS::start_of(int32_t index) const {
    size_t start = 0;
    for (; index > 0; --index) {
        const size_t end = joined_.find(SEPARATOR, start);
        if (end == NOWHERE)
            return NOWHERE;
        start = end + 1;
    }
    return index < 0 ? NOWHERE : start;
}

// The pointer leads into the joined string and holds until the texts are next changed.
const char16_t* FN_COLUMN_TEXTS::from_field(int32_t index) const {
    const size_t start = start_of(index);
    return start == NOWHERE ? u"" : joined_.c_str() + start;
}

// Without a further tab find() gives npos, and substr() then takes the rest up to the end, which
// is right for the last field.
std::u16string_view FN_COLUMN_TEXTS::field(int32_t index) const {
    const std::u16string_view rest = from_field(index);
    return rest.substr(0, rest.find(SEPARATOR));
}

bool FN_COLUMN_TEXTS::replace(int32_t index, std::u16string text) {
    const size_t start = start_of(index);
    if (start == NOWHERE)
        return false;
    // A tab left in the text would split the field and push the later columns one to the right.
    std::ranges::replace(text, SEPARATOR, u' ');
    joined_.replace(start, field(index).size(), text);
    return true;
}

// The label takes the place of as many fields as it has itself. On "a⇥b⇥c" the label "x⇥y" has one
// tab, so field 2 is the first kept. It starts at 4, and the 3 characters before its tab are
// replaced, which gives "x⇥y⇥c". When the label has at least as many fields as there are, the
// whole string is replaced.
void FN_COLUMN_TEXTS::set_label(std::u16string_view label) {
    const size_t first_kept = start_of(1 + static_cast<int32_t>(std::ranges::count(label, SEPARATOR)));
    joined_.replace(0, first_kept == NOWHERE ? joined_.size() : first_kept - 1, label);
}

// A tab put at a field's start makes an empty field before it: index 1 in "a⇥b" gives "a⇥⇥b". An
// index equal to the count has no start yet, so the tab goes to the end. Larger and negative ones
// change nothing.
void FN_COLUMN_TEXTS::insert_field(int32_t index) {
    if (const size_t start = index == count() ? joined_.size() : start_of(index); start != NOWHERE)
        joined_.insert(start, 1, SEPARATOR);
}

// A field goes with the separator before it, and the first with the one behind it.
void FN_COLUMN_TEXTS::remove_field(int32_t index) {
    // From "a⇥b⇥c", index 1 erases "⇥b" and index 0 erases "a⇥". If the first field is the sole
    // one, erase() stops at the end of the string, and one empty field is left.
    if (const size_t start = start_of(index); start != NOWHERE)
        joined_.erase(index ? start - 1 : start, field(index).size() + 1);
}

// --- Items -------------------------------------------------------------------------------------------------

std::optional<uintptr_t> FN_ListViewItemKey(FN_CTLDATA& ctl, int32_t item) {
    // The optional keeps a missing item apart from one whose data is 0.
    WsListItem asked = {.mask = LVIF_PARAM, .item = item};
    return ctl.send(LVM_GETITEM, 0, &asked) ? std::optional(asked.data) : std::nullopt;
}

fn_lvitem* FN_ListViewItem(FN_CTLDATA& ctl, int32_t item) {
    // Keys are counted up from 1, so 0 finds no record.
    const uintptr_t key = FN_ListViewItemKey(ctl, item).value_or(0);
    return ctl.state<FN_LIST_VIEW_ITEMS>().find(key);
}

int32_t FN_ListViewColumnCount(FN_CTLDATA& ctl) {
    int32_t count = 0;
    // Asks for column 0, 1, 2 and so on until the control refuses. With 3 columns the question for
    // 3 fails, and 3 is the count.
    for (WsListColumn column = {.mask = LVCF_SUBITEM}; ctl.ask(LVM_GETCOLUMN, count, ws_address(&column));)
        ++count;
    return count;
}

int32_t FN_ListViewNextItem(FN_CTLDATA& ctl, int32_t after, uint32_t flags) {
    // A sort that is due has to come first, or the index returned would soon belong to another
    // item.
    FN_ListViewSortIfDue(ctl);
    const auto item = static_cast<int32_t>(ctl.ask(LVM_GETNEXTITEM, after, flags));
    return ctl.alive() ? item : -1;
}

int32_t FN_ListViewInsert(FN_CTLDATA& ctl, int32_t index, FN_LIST_VIEW_ENTRY entry) {
    FN_COLUMN_TEXTS texts(std::move(entry.label), FN_ListViewColumnCount(ctl));
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    // The key is marked as arriving before the control hears of the item, so a sort that runs
    // during the insertion keeps it last and the index stays right.
    const uintptr_t key = items.arriving = ++items.last_key;
    // The record must be there before the message, because the item's text is a callback that
    // FN_ListViewGetDispInfo answers from it.
    items.records.emplace(key, fn_lvitem{std::move(texts), std::move(entry.data)});
    items.loosen(key);
    const WsListItem item = {.mask = LVIF_TEXT | LVIF_IMAGE | LVIF_PARAM | LVIF_STATE,
                             .item = index,
                             .state = entry.state,
                             .state_mask = FN_ALL_ITEM_STATES,
                             .text = {LPSTR_TEXTCALLBACK},
                             .image = entry.image,
                             .data = key};
    index = static_cast<int32_t>(ctl.send(LVM_INSERTITEM, 0, &item));
    // A position of {0, 0} counts as none given. The key is compared because the index may lead to
    // another item by now.
    if (index >= 0 && entry.position != WsPoint{} && FN_ListViewItemKey(ctl, index) == key)
        ctl.send(LVM_SETITEMPOSITION32, index, &entry.position);
    items.arriving = 0;
    // For an item that didn't get in, the record is dropped here. If a deletion has already taken
    // it, free_record finds nothing.
    if (index < 0 || !ctl.alive())
        free_record(ctl, key);
    return index;
}

void FN_ListViewAppendItem(FN_CTLDATA& ctl, const std::u16string& label, int32_t picture) {
    // An index beyond the last item makes the control append. Scripts count pictures from 1 and
    // the control from 0, so picture 1 becomes image 0.
    FN_ListViewInsert(ctl, INT32_MAX, {label, picture - 1});
}

// --- Notifications -----------------------------------------------------------------------------------------

int32_t FN_ListViewHitTestAtCursor(FN_CTLDATA& ctl) {
    WsListHit hit = {ws_screen_to_client(ctl.hwnd, ws_message_position())};
    ctl.send(LVM_HITTEST, 0, &hit);
    // Scripts count items from 1: a hit on item 0 gives 1, and a miss gives -1.
    return hit.item < 0 ? -1 : hit.item + 1;
}

void FN_ListViewGetDispInfo(FN_CTLDATA& ctl, WsListItemNotify& notice) {
    // The item's data is its key. Data that a script has put there finds no record, and the text
    // is then empty.
    const fn_lvitem* record = ctl.state<FN_LIST_VIEW_ITEMS>().find(notice.item.data);
    if (notice.item.mask & LVIF_TEXT)
        notice.item.text.receive(record ? record->texts.field(notice.item.sub_item) : u"");
}

void FN_ListViewKeyDown(FN_CTLDATA& ctl, uint32_t key) {
    if (key != VK_DELETE || !ctl.data<FN_LVINFO>().delete_items)
        return;
    // Each deletion moves the later items up, so the search starts again at -1. When nothing is
    // selected any more the index is -1, the control refuses to delete it, and the loop ends.
    while (ctl.ask(LVM_DELETEITEM, FN_ListViewNextItem(ctl, -1, LVNI_SELECTED))) {
    }
}

void FN_ListViewDragMoveItems(FN_CTLDATA& ctl) {
    if (FN_DragSource(ctl.context).get() != &ctl || ctl.data<FN_LVINFO>().fixed_locations)
        return;
    // Each selected item is moved by the way the pointer has gone. From (10, 10) to (40, 25) that
    // is (30, 15), and an item at (100, 50) goes to (130, 65).
    const WsPoint offset = ws_message_position() - FN_DragStartPoint(ctl.context);
    for (int32_t item = -1; (item = FN_ListViewNextItem(ctl, item, LVNI_SELECTED)) >= 0;) {
        WsPoint position;
        ctl.send(LVM_GETITEMPOSITION, item, &position);
        position = position + offset;
        ctl.send(LVM_SETITEMPOSITION32, item, &position);
    }
}

// The item is found by its key, since the event may have moved it.
void FN_ListViewEndLabelEdit(FN_CTLDATA& ctl, const WsListItemNotify& notice) {
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    fn_lvitem* record = items.find(notice.item.data);
    // The text is null when the user has cancelled the edit.
    if (!record || !notice.item.text.text)
        return;
    items.loosen(notice.item.data);
    record->texts.replace(0, notice.item.text.text);
    ctl.send(LVM_UPDATE, notice.item.item);
}

// This is the regular end of a record, told by the control as the item goes.
void FN_ListViewDeleteItem(FN_CTLDATA& ctl, const WsListNotify& notice) {
    free_record(ctl, notice.data);
}
