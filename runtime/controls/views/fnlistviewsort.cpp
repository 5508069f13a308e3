// Sorting a list view. The control does the moving, and none of it when items come or go meanwhile.
#include "controls/views/fnlistviewitem.h"
#include "host/descriptors/fnclassdata.h"
#include "host/events/fnfire.h"
#include "shr/text/shr_text.h"

namespace {

using enum enums::grsorttype;

// The comparison takes the keys of two items.
template <class Compare>
bool sort_by(FN_CTLDATA& ctl, const Compare& compare) {
    bool& sorting = ctl.state<FN_LIST_VIEW_ITEMS>().sorting;
    if (std::exchange(sorting, true))
        return false;
    const WsItemCompare call = [](uintptr_t first, uintptr_t second, uintptr_t context) -> int32_t {
        return (*ws_record<Compare>(context))(first, second);
    };
    const bool sorted = ctl.send(LVM_SORTITEMS, ws_address(&compare), reinterpret_cast<intptr_t>(call));
    sorting = false;
    return sorted;
}

// Equal texts are ordered by the columns behind them.
bool sort_by_text(FN_CTLDATA& ctl, enums::grsorttype kind, int32_t column, uintptr_t kept_last) {
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    const auto text_of = [&](uintptr_t key) {
        const fn_lvitem* record = items.find(key);
        return record ? record->texts.from_field(column) : u"";
    };
    return sort_by(ctl, [&](uintptr_t first, uintptr_t second) {
        if (kept_last && (first == kept_last || second == kept_last))
            return first == kept_last ? 1 : -1;
        const int order = shr_compare_lowered(text_of(first), text_of(second));
        return kind == descending ? -order : order;
    });
}

void arrange_in_order(FN_CTLDATA& ctl, int32_t count) {
    const uint32_t view = ctl.style & LVS_TYPEMASK;
    if (view != LVS_ICON && view != LVS_SMALLICON)
        return;
    for (int32_t item = 0; item < count; ++item) {
        const WsPoint position = {item, item};
        ctl.send(LVM_SETITEMPOSITION32, item, &position);
    }
    ctl.send(LVM_ARRANGE);
}

} // namespace

bool FN_ListViewTextSort(FN_CTLDATA& ctl, enums::grsorttype kind, int32_t column) {
    FN_ListViewSortIfDue(ctl);
    return sort_by_text(ctl, kind, column, 0);
}

bool FN_ListViewUserSort(FN_CTLDATA& ctl, int32_t column) {
    std::unordered_map<uintptr_t, int32_t> numbers;
    int32_t count = 0;
    while (const std::optional<uintptr_t> key = FN_ListViewItemKey(ctl, count))
        numbers[*key] = ++count;
    const bool sorted = sort_by(ctl, [&](uintptr_t first, uintptr_t second) {
        return FN_CtlTriggerEvent(ctl, events::kxm_lvnsort, column + 1,
                                  ws_pack(numbers[first], numbers[second]))
            .value;
    });
    if (sorted)
        arrange_in_order(ctl, count);
    return sorted;
}

void FN_ListViewSort(FN_CTLDATA& ctl) {
    FN_ListViewSortSoon(ctl);
    FN_ListViewSortIfDue(ctl);
}

void FN_ListViewSortSoon(FN_CTLDATA& ctl) {
    const enums::grsorttype kind = ctl.data<FN_LVINFO>().sort_type;
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    if (kind != items.sort_due)
        FN_ListViewSortIfDue(ctl);
    if (kind == userdefinedsort)
        FN_ListViewUserSort(ctl, 0);
    else if (kind == ascending || kind == descending)
        items.sort_due = kind;
}

void FN_ListViewSortIfDue(FN_CTLDATA& ctl) {
    auto& items = ctl.state<FN_LIST_VIEW_ITEMS>();
    if (items.sort_due != unsorted && !items.sorting)
        sort_by_text(ctl, std::exchange(items.sort_due, unsorted), 0, items.arriving);
}

void FN_ListViewCatchUp(FN_CTLDATA& ctl, uint32_t message) {
    if (message != LVM_INSERTITEM && message != LVM_GETCOLUMN && message != LVM_GETITEMCOUNT)
        FN_ListViewSortIfDue(ctl);
}
