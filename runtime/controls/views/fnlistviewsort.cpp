// Sorting a list view.
#include "controls/views/fnlistviewitem.h"
#include "host/descriptors/fnclassdata.h"
#include "host/events/fnfire.h"
#include "shr/text/shr_text.h"

namespace {

using enum enums::grsorttype;

// Gives the items a new order. The comparison takes the keys of two items, and runs no script.
template <class Compare>
bool move_items(FN_CTLDATA& ctl, const Compare& compare) {
    // The control takes a plain function and one number, so the comparison travels as an address
    // in that number. It may live on the caller's stack, because the message returns after the
    // sort is finished.
    const WsItemCompare call = [](uintptr_t first, uintptr_t second, uintptr_t context) -> int32_t {
        return (*reinterpret_cast<const Compare*>(context))(first, second);
    };
    const WsListSort sort = {call, reinterpret_cast<uintptr_t>(&compare)};
    return ctl.send(LVM_SORTITEMS, 0, &sort);
}

// What FN_ListViewCompare gets through its context. It lies on the stack of sort_by_text for the
// length of the message.
struct TextOrder {
    FN_LIST_VIEW_ITEMS& items;
    enums::grsorttype kind;
    int32_t column;
    // The key of the item that stays behind the others, or 0 for none.
    uintptr_t kept_last;
};

// With loose null the sort compares all items. Otherwise the set names those whose place is in
// doubt, and the others count as ordered.
bool sort_by_text(FN_CTLDATA& ctl, enums::grsorttype kind, int32_t column, uintptr_t kept_last,
                  const WsLooseItems* loose) {
    const TextOrder order = {ctl.state<FN_LIST_VIEW_ITEMS>(), kind, column, kept_last};
    const WsListSort sort = {FN_ListViewCompare, reinterpret_cast<uintptr_t>(&order), loose};
    return ctl.send(LVM_SORTITEMS, 0, &sort);
}

// The script's event knows an item by its number from before the sort, whatever becomes of it meanwhile.
struct Numbered {
    // The key finds the item again after the event has run, when its index may have changed.
    uintptr_t key;
    int32_t number;
};

// The context of FN_ListViewCompare2, which turns it into the arguments of the event.
struct EventOrder {
    const FN_CTLDATA& ctl;
    int32_t column;
};

// False when memory runs out.
bool order_by_event(FN_CTLDATA& ctl, int32_t column, const WsLooseItems* loose,
                    std::vector<Numbered>& items) {
    EventOrder order = {ctl, column};
    // It reads through loose without a test, and so it is handed on only where loose isn't null.
    const auto is_loose = [&](const Numbered& item) {
        return loose->contains(item.key);
    };
    const auto comes_before = [&](const Numbered& a, const Numbered& b) {
        const int result = FN_ListViewCompare2(&a, &b, &order);
        // When the event calls two items equal, the one with the lower number goes first. Numbers
        // 2 and 5 with a result of 0 stay in that order.
        return result < 0 || (result == 0 && a.number < b.number);
    };
    // Fewer than two items need no event. Placing the loose ones is tried first where they are
    // known, and if that gives false, the whole list is sorted.
    return items.size() < 2 || (loose && ws_place_loose(items, loose->size(), is_loose, comes_before)) ||
           shr_sort(items.data(), items.size(), sizeof(Numbered), FN_ListViewCompare2, &order);
}

void arrange_in_order(FN_CTLDATA& ctl) {
    // Of the views, these two show items at positions of their own, so a new order has to be
    // turned into new positions.
    const uint32_t view = ctl.style & LVS_TYPEMASK;
    if (view != LVS_ICON && view != LVS_SMALLICON)
        return;
    // The x of the position serves as the item's index too. Item 0 goes to (0, 0), item 1 to (1,
    // 1), item 2 to (2, 2), until the control refuses the index behind the last. The arranging
    // then finds the items lying in their new order.
    WsPoint position = {};
    while (ctl.ask(LVM_SETITEMPOSITION32, position.x, ws_address(&position)))
        position = position + WsPoint{1, 1};
    ctl.send(LVM_ARRANGE);
}

// Works in two steps. First the script's event orders a list of keys, while the control's own
// order is left alone. Then the control sorts by the places found, with a comparison that runs no
// script, so the event can add or delete items without disturbing a sort inside the control.
bool sort_by_event(FN_CTLDATA& ctl, int32_t column, const WsLooseItems* loose) {
    std::vector<Numbered> items;
    // Ends at the first index without an item. The size is read before the item is added, so index
    // 0 gets the number 1.
    while (const std::optional<uintptr_t> key = FN_ListViewItemKey(ctl, std::ssize(items)))
        items.push_back({*key, static_cast<int32_t>(std::ssize(items)) + 1});
    bool& sorting = ctl.state<FN_LIST_VIEW_ITEMS>().sorting;
    // An event that asks for a sort of the list it is ordering comes back here and is refused. The
    // flag stays set for the sort that is running.
    if (std::exchange(sorting, true))
        return false;
    const bool ordered = order_by_event(ctl, column, loose, items);
    sorting = false;

    std::unordered_map<uintptr_t, int32_t> places;
    // The place is the rank in the new order, from 0. A key that occurs twice keeps its first
    // place.
    for (const Numbered& item : items)
        places.emplace(item.key, std::ssize(places));
    const auto place_of = [&](uintptr_t key) {
        const auto found = places.find(key);
        // An item that came during the events has no place. It gets the number behind the last,
        // and so goes to the end.
        return found == places.end() ? static_cast<int32_t>(std::ssize(places)) : found->second;
    };
    const bool moved = ordered && move_items(ctl, [&](uintptr_t first, uintptr_t second) {
                           // Places 1 and 4 give -3, and the first item goes before the second.
                           // Both are small and not negative, so the difference can't overflow.
                           return place_of(first) - place_of(second);
                       });
    if (moved)
        arrange_in_order(ctl);
    return moved;
}

// After the first time only what has come or changed since is compared with the others. A script may go on
// changing items meanwhile, so they are noted from the start.
void sort_by_type(FN_CTLDATA& ctl, enums::grsorttype kind) {
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    // An empty set takes the old one's place before the sort begins. From then on loosen() notes
    // changes for the next sort, while this one works with the old set.
    const std::optional<WsLooseItems> before = std::exchange(items.in_order, WsLooseItems());
    // The arriving item is kept last by a text sort whatever its text, so the next sort must look
    // at it again. With no item arriving the key is 0, which loosen() passes over.
    items.loosen(items.arriving);
    const WsLooseItems* const loose = before ? &*before : nullptr;
    if (!(kind == userdefinedsort ? sort_by_event(ctl, 0, loose)
                                  : sort_by_text(ctl, kind, 0, items.arriving, loose)))
        items.in_order.reset();
}

} // namespace

// Equal texts are ordered by the columns behind them.
int32_t FN_ListViewCompare(uintptr_t first, uintptr_t second, uintptr_t context) {
    // The names are bound to the fields of TextOrder by position, so its fields must keep their
    // order.
    const auto& [items, kind, column, kept_last] = *reinterpret_cast<const TextOrder*>(context);
    // This comes before the direction is applied, so the item is last in a descending sort too.
    if (kept_last && (first == kept_last || second == kept_last))
        return first == kept_last ? 1 : -1;
    const auto text_of = [&](uintptr_t key) {
        // An item without a record is compared as an empty text.
        const fn_lvitem* record = items.find(key);
        return record ? record->texts.from_field(column) : u"";
    };
    const int order = shr_compare_lowered(text_of(first), text_of(second));
    return kind == descending ? -order : order;
}

// The event gets the column counted from 1, and both numbers packed into one argument. Its value
// is the result as it stands: negative puts the first item before the second.
int FN_ListViewCompare2(const void* first, const void* second, void* context) {
    const auto& [ctl, column] = *static_cast<const EventOrder*>(context);
    const intptr_t numbers =
        ws_pack(static_cast<const Numbered*>(first)->number, static_cast<const Numbered*>(second)->number);
    return FN_CtlTriggerEvent(ctl, events::kxm_lvnsort, column + 1, numbers).value;
}

bool FN_ListViewTextSort(FN_CTLDATA& ctl, enums::grsorttype kind, int32_t column) {
    if (ctl.state<FN_LIST_VIEW_ITEMS>().sorting)
        return false;
    // A put-off sort is done first, which also clears it. Left waiting, it would later undo the
    // order asked for here.
    FN_ListViewSortIfDue(ctl);
    // Another column or direction breaks the order by sort type, so what was known of it is
    // forgotten.
    ctl.state<FN_LIST_VIEW_ITEMS>().in_order.reset();
    return sort_by_text(ctl, kind, column, 0, nullptr);
}

bool FN_ListViewUserSort(FN_CTLDATA& ctl, int32_t column) {
    // The order to come isn't that of the sort type, whose next sort must compare everything
    // again.
    ctl.state<FN_LIST_VIEW_ITEMS>().in_order.reset();
    return sort_by_event(ctl, column, nullptr);
}

// Sorts by the sort type at once and from scratch. With the known order dropped,
// FN_ListViewSortSoon either runs the event or notes a text sort, and the last call carries out
// what was noted. A view that is unsorted keeps its order.
void FN_ListViewSort(FN_CTLDATA& ctl) {
    FN_ListViewSortIfDue(ctl);
    ctl.state<FN_LIST_VIEW_ITEMS>().in_order.reset();
    FN_ListViewSortSoon(ctl);
    FN_ListViewSortIfDue(ctl);
}

void FN_ListViewSortSoon(FN_CTLDATA& ctl) {
    const enums::grsorttype kind = ctl.data<FN_LVINFO>().sort_type;
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    // A sort that waits by another type is carried out before this one, since there is room for a
    // single type.
    if (kind != items.sort_due)
        FN_ListViewSortIfDue(ctl);
    // A sort by event runs on the spot. One by text is noted, so that many insertions in a row
    // cost one sort.
    if (kind == userdefinedsort)
        sort_by_type(ctl, kind);
    else if (kind == ascending || kind == descending)
        items.sort_due = kind;
}

void FN_ListViewSortIfDue(FN_CTLDATA& ctl) {
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    // The type is cleared before the sort starts, so that a call from within it finds nothing due.
    // While another sort is running the type stays noted for later.
    if (items.sort_due != unsorted && !items.sorting)
        sort_by_type(ctl, std::exchange(items.sort_due, unsorted));
}

void FN_ListViewCatchUp(FN_CTLDATA& ctl, uint32_t message) {
    // These three leave a put-off sort waiting. FN_ListViewInsert counts the columns and then
    // inserts, and a sort at either message would come once per item.
    if (message != LVM_INSERTITEM && message != LVM_GETCOLUMN && message != LVM_GETITEMCOUNT)
        FN_ListViewSortIfDue(ctl);
}
