#include "rbe/grid/rbe_presentation.h"

#include "host/descriptors/fnunits.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "ws/ws_message.h"

namespace rbe {
namespace {

constexpr int32_t REFUSE = 1;

int32_t level_count(const Object& object) {
    return static_cast<int32_t>(object.definition().groups.size());
}

bool exists(const Object& object, Group group) {
    return object.rows().has(group.row) && group.level >= 1 && group.level <= level_count(object);
}

void show_change(Object& object) {
    if (object.view)
        object.view->groups_changed();
}

// The events name a group by its first row.
bool change_group(Object& object, Group group, RbEvent before, RbEvent after, const auto& change) {
    const RowMark first = object.rows().mark(object.group_of(group.row, group.level).first);
    if (object.notify(before, {first.row, group.level}) == REFUSE || !object.can_go_on())
        return false;
    group.row = object.rows().find(first);
    if (!exists(object, group))
        return false;
    change(key_of(object, group));
    show_change(object);
    object.notify(after, {group.row, group.level});
    return true;
}

// Takes the groups of the levels from `outer` to `inner` that begin in those rows. One that refuses is left
// as it is, but the work ends when an event changes the rows.
int32_t fold_all(Object& object, RowRange range, int32_t outer, int32_t inner, bool folded) {
    if (outer < 1 || outer > level_count(object))
        return RB_FAILED;
    const Object::Stamp before = object.stamp();
    for (int32_t level = outer; level <= inner; ++level) {
        for (int32_t row = range.first; row <= range.last; row = object.group_of(row, level).last + 1) {
            fold(object, {row, level}, folded);
            if (object.stamp() != before || !object.can_go_on())
                return RB_FAILED;
        }
    }
    return 1;
}

int32_t fold_levels(Object& object, int32_t outer, int32_t inner, bool folded) {
    return fold_all(object, {1, object.rows().count()}, outer, inner, folded);
}

int32_t fold_with_children(Object& object, Group group, bool folded) {
    if (!exists(object, group))
        return RB_FAILED;
    return fold_all(object, object.group_of(group.row, group.level), group.level, level_count(object),
                    folded);
}

} // namespace

// --- Groups ------------------------------------------------------------------------------------------------

GroupKey key_of(Object& object, Group group) {
    const int32_t first = object.group_of(group.row, group.level).first;
    GroupKey key;
    for (int32_t level = 1; level <= group.level; ++level) {
        for (const RbColumn field : object.definition().groups[level - 1]) {
            const Value value = item_value(object, first, field);
            key.push_back(is_null(value) ? Text() : u"=" + db_to_text(value));
        }
    }
    return key;
}

bool is_folded(Object& object, Group group) {
    const std::set<GroupKey>& folded = presentation(object).folded;
    return !folded.empty() && folded.contains(key_of(object, group));
}

bool is_selected(Object& object, Group group) {
    const GroupKey& selected = presentation(object).selected;
    return !selected.empty() && selected == key_of(object, group);
}

bool fold(Object& object, Group group, bool folded) {
    if (!exists(object, group))
        return false;
    if (is_folded(object, group) == folded)
        return true;
    std::set<GroupKey>& all = presentation(object).folded;
    if (folded)
        return change_group(object, group, RbEvent::Collapsing, RbEvent::Collapsed,
                            [&](const GroupKey& key) { all.insert(key); });
    return change_group(object, group, RbEvent::Expanding, RbEvent::Expanded,
                        [&](const GroupKey& key) { all.erase(key); });
}

bool select(Object& object, Group group, bool selected) {
    if (!exists(object, group))
        return false;
    if (is_selected(object, group) == selected)
        return true;
    GroupKey& chosen = presentation(object).selected;
    if (selected)
        return change_group(object, group, RbEvent::TreeNodeSelecting, RbEvent::TreeNodeSelected,
                            [&](const GroupKey& key) { chosen = key; });
    chosen.clear();
    show_change(object);
    return true;
}

bool uncover(Object& object, int32_t row) {
    std::set<GroupKey>& folded = presentation(object).folded;
    const size_t before = folded.size();
    for (Group group = {row, 1}; !folded.empty() && exists(object, group); ++group.level)
        folded.erase(key_of(object, group));
    return folded.size() != before;
}

int32_t op::expand(Object& object, int32_t row, int32_t level) {
    return outcome(fold(object, {row, level}, false));
}

int32_t op::collapse(Object& object, int32_t row, int32_t level) {
    return outcome(fold(object, {row, level}, true));
}

int32_t op::expand_all(Object& object) {
    return fold_levels(object, 1, level_count(object), false);
}

int32_t op::collapse_all(Object& object) {
    return fold_levels(object, 1, level_count(object), true);
}

int32_t op::expand_children(Object& object, int32_t row, int32_t level) {
    return fold_with_children(object, {row, level}, false);
}

int32_t op::collapse_children(Object& object, int32_t row, int32_t level) {
    return fold_with_children(object, {row, level}, true);
}

int32_t op::expand_level(Object& object, int32_t level) {
    return fold_levels(object, level, level, false);
}

int32_t op::collapse_level(Object& object, int32_t level) {
    return fold_levels(object, level, level, true);
}

RbStatus op::is_expanded(Object& object, int32_t row, int32_t level, bool* expanded) {
    if (!exists(object, {row, level}))
        return RB_FAILED;
    *expanded = !is_folded(object, {row, level});
    return RB_DONE;
}

int32_t op::select_tree_node(Object& object, int32_t row, int32_t level, bool selected) {
    return outcome(select(object, {row, level}, selected));
}

// --- Rows --------------------------------------------------------------------------------------------------

WsSize Indicator::size() const {
    constexpr WsSize ARROW = {12, 12};
    return picture ? picture->size() : ARROW;
}

int32_t Indicator::room() const {
    constexpr int32_t MARGINS = 4;
    return std::max(offset.value_or(WsPoint{}).x, 0) + size().width + MARGINS;
}

int32_t op::set_detail_height(Object& object, int32_t first, int32_t last, int32_t height) {
    const Rows& rows = object.rows();
    last = std::min(last, rows.count());
    if (first < 1 || first > last || height < 0 || height > INT16_MAX)
        return RB_FAILED;
    Presentation& looks = presentation(object);
    if (std::exchange(looks.heights_epoch, rows.epoch()) != rows.epoch())
        looks.heights.clear();
    const int32_t pixels = fn_pixels_down(height);
    for (int32_t row = first; row <= last; ++row)
        looks.heights[rows.id(rows.slot(row))] = pixels;
    show_change(object);
    return 1;
}

int32_t op::set_row_indicator(Object& object, uintptr_t indicator, uint32_t offsets) {
    std::optional<Indicator>& mark = presentation(object).indicator;
    mark.reset();
    if (indicator) {
        mark.emplace();
        if (indicator > UINT16_MAX)
            mark->picture = *reinterpret_cast<const WsPicture*>(indicator);
        if (offsets != RB_NO_OFFSETS)
            mark->offset = ws_unpack_point(offsets);
    }
    if (object.view)
        object.view->definition_changed();
    return 1;
}

} // namespace rbe
