// Filter, Sort and Find.
#include "rbe/object/rbe_arrange.h"

#include "rbe/definition/rbe_expression.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"

#include <algorithm>

namespace rbe {
namespace {

// False after a function of the application has changed the rows, or has failed: what it would have given for
// the other rows isn't known.
bool is_as_it_was(const Object& object, const Object::Stamp& before) {
    return object.stamp() == before && object.can_go_on();
}

// One key of the order, for the rows of the current buffer. A field is read where it lies.
class Key {
public:
    Key(Object& object, const SortKey& key) : object_(object), descending_(key.descending) {
        const Node& tree = *key.value.tree;
        if (tree.kind == Node::Item && object.definition().has_field(tree.number)) {
            field_ = tree.number;
            return;
        }
        const Object::Stamp before = object.stamp();
        for (int32_t row = 1; row <= object.rows().count() && is_as_it_was(object, before); ++row)
            values_.push_back(evaluate(object, key.value, {row}).value_or(Value()));
    }

    uint64_t rank(int32_t row) const {
        const uint64_t ascending = field_ ? object_.rows().column(field_).rank(object_.rows().slot(row)) : 0;
        return descending_ ? ~ascending : ascending;
    }

    // Values that have no order between them stand by their types.
    int order(int32_t a, int32_t b) const {
        if (descending_)
            std::swap(a, b);
        const Rows& rows = object_.rows();
        if (field_)
            return rows.column(field_).compare(rows.slot(a), rows.slot(b));
        const Value &left = values_[a - 1], &right = values_[b - 1];
        return compare(left, right).value_or(type_of(left) < type_of(right) ? -1 : 1);
    }

private:
    const Object& object_;
    bool descending_;
    RbColumn field_ = 0;
    std::vector<Value> values_;
};

bool holds(Object& object, const Expression& condition, int32_t row, RbBuffer buffer) {
    const std::optional<Value> value = evaluate(object, condition, {row, buffer});
    return value && is_true(*value);
}

// Whether the value in a row depends on which others there are, as that of a total or a row's number does,
// and a formula outside the rows, which takes the fields of a group's first row.
bool counts_rows(const Definition& definition, const Expression& expression) {
    bool counts = false;
    if (!expression)
        return false;
    walk(*expression.tree, [&](const Node& node) {
        const Item* item = node.kind == Node::Item ? &definition.item(node.number) : nullptr;
        counts = counts || node.kind >= Node::RowNumber ||
                 (item && (item->band.kind != Band::Row || counts_rows(definition, item->value)));
    });
    return counts;
}

struct Division {
    std::vector<Slot> kept, hidden;
    bool some_came_back = false;
};

Division division_of(const Rows& rows) {
    return {rows.slots(RbBuffer::Current), rows.slots(RbBuffer::Filtered)};
}

// False after a function has added or removed rows.
bool has_all(const Rows& rows, const Division& before) {
    const auto all = [](Division division) {
        division.kept.insert(division.kept.end(), division.hidden.begin(), division.hidden.end());
        std::ranges::sort(division.kept);
        return division.kept;
    };
    return all(before) == all(division_of(rows));
}

// Asks the filter about each row. Nothing comes of it after a function has changed the rows, or has failed.
std::optional<Division> divide(Object& object) {
    const DefinitionPtr definition = object.kept_definition();
    const Object::Stamp before = object.stamp();
    Division rows;
    for (const RbBuffer buffer : {RbBuffer::Current, RbBuffer::Filtered}) {
        for (int32_t row = 1; row <= object.rows().count(buffer); ++row) {
            const bool stays = !definition->keep || holds(object, definition->keep, row, buffer);
            if (!is_as_it_was(object, before))
                return std::nullopt;
            (stays ? rows.kept : rows.hidden).push_back(object.rows().slot(row, buffer));
            rows.some_came_back |= stays && buffer == RbBuffer::Filtered;
        }
    }
    return rows;
}

bool is_typing_in(const Object& object, const std::vector<Slot>& slots) {
    const int32_t row = object.cursor().row;
    return (object.edit || (object.view && object.view->has_typed_choice())) && object.rows().has(row) &&
           std::ranges::find(slots, object.rows().slot(row)) != slots.end();
}

// Lets all rows back in.
bool show_all(Object& object) {
    Rows& rows = object.rows();
    if (rows.count(RbBuffer::Filtered)) {
        std::vector<Slot> all(rows.slots(RbBuffer::Current));
        std::ranges::copy(rows.slots(RbBuffer::Filtered), std::back_inserter(all));
        std::ranges::stable_sort(all, {}, [&](Slot slot) { return rows.id(slot); });
        rows.arrange(std::move(all), {});
    }
    return apply_sort(object);
}

} // namespace

bool apply_sort(Object& object) {
    const DefinitionPtr definition = object.kept_definition();
    if (definition->sort_keys.empty())
        return true;
    const Object::Stamp before = object.stamp();
    std::vector<Key> keys;
    for (const SortKey& key : definition->sort_keys)
        keys.emplace_back(object, key);
    if (!is_as_it_was(object, before))
        return false;

    // The first key's rank decides most comparisons without a look into the columns. Getting the memory can
    // take longer than the sorting, so the entries have no gaps.
    struct [[gnu::packed]] Entry {
        uint64_t rank;
        int32_t row;
    };
    Rows& rows = object.rows();
    std::vector<Entry> entries(rows.count());
    for (int32_t row = 1; row <= rows.count(); ++row)
        entries[row - 1] = {keys.front().rank(row), row};
    std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
        if (a.rank != b.rank)
            return a.rank < b.rank;
        for (const Key& key : keys) {
            if (const int order = key.order(a.row, b.row))
                return order < 0;
        }
        return false;
    });
    std::vector<Slot> sorted(entries.size());
    std::ranges::transform(entries, sorted.begin(), [&](const Entry& entry) { return rows.slot(entry.row); });
    rows.arrange(std::move(sorted), rows.slots(RbBuffer::Filtered));
    return true;
}

// What one of the `typists` is typing in a row that is to be hidden is accepted, as whenever its cell is
// left. The events find the rows as they were, and may change all, so that the filter begins again
// afterwards.
static bool filter_rows(Object& object, bool has_new_rows, std::vector<Hold> typists) {
    const DefinitionPtr definition = object.kept_definition();
    // Otherwise the rows would depend on those that the filter left the last time.
    const bool starts_anew = (has_new_rows || object.rows().count(RbBuffer::Filtered)) &&
                             counts_rows(*definition, definition->keep);
    Division before = starts_anew ? division_of(object.rows()) : Division();
    const uint32_t epoch = object.rows().epoch(); // Other rows can have the same slots.
    std::optional<Division> division;
    if (!starts_anew || show_all(object))
        division = divide(object);
    const auto typist = std::ranges::find_if(
        typists, [&](const Hold& each) { return division && is_typing_in(*each, division->hidden); });
    // The events, and the places of those whose rows go, are those of the rows that were shown.
    if (starts_anew && object.rows().epoch() == epoch && (division || has_all(object.rows(), before)))
        object.rows().arrange(std::move(before.kept), std::move(before.hidden));
    if (!division)
        return false;
    if (typist != typists.end()) {
        accept_edit(**typist);
        typists.erase(typist); // What is refused goes with its row.
        return object.can_go_on() && filter_rows(object, has_new_rows, std::move(typists));
    }
    auto& [kept, hidden, some_came_back] = *division;
    Rows& rows = object.rows();
    if (some_came_back) // The order, which leaves equal rows as they stand, follows.
        std::ranges::stable_sort(kept, {}, [&](Slot slot) { return rows.id(slot); });
    rows.arrange(std::move(kept), std::move(hidden));
    return !some_came_back || apply_sort(object);
}

bool apply_filter(Object& object, bool has_new_rows) {
    return filter_rows(object, has_new_rows, object.sharers());
}

void op::filter(Object& object) {
    apply_filter(object);
    object.announce_current_row();
}

int32_t op::sort(Object& object) {
    const bool sorted = apply_sort(object);
    object.count_groups_anew();
    return outcome(sorted);
}

int32_t op::set_filter(Object& object, const char16_t* expression) {
    return outcome(!object.change_definition(
        [&](Definition& changed) { changed.keep = {expression ? expression : u""}; }));
}

int32_t op::set_sort(Object& object, const char16_t* keys) {
    return outcome(!object.change_definition([&](Definition& changed) { changed.order = keys; }));
}

int32_t op::find(Object& object, const char16_t* text, int32_t start, int32_t end, int32_t) {
    Expression condition;
    try {
        condition = compile(object.definition(), text);
    } catch (const Mistake& mistake) {
        log_failure(object.ctx, mistake.text);
    }
    if (!condition)
        return RB_FAILED;
    const Object::Stamp before = object.stamp();
    const int32_t low = std::max(std::min(start, end), 1);
    const int32_t high = std::min(std::max(start, end), object.rows().count());
    int32_t found = 0;
    for (int32_t step = 0; low <= high && step <= high - low && !found; ++step) {
        const int32_t row = end < start ? high - step : low + step;
        const std::optional<Value> value = evaluate(object, condition, {row});
        found = !value || object.stamp() != before ? RB_FAILED : is_true(*value) ? row : 0;
    }
    object.totals.clear(); // They may be those of the condition's nodes, which end here.
    return found;
}

// --- Groups ------------------------------------------------------------------------------------------------

int32_t op::group_calc(Object& object) {
    object.count_groups_anew();
    return 1;
}

int32_t op::group_change(Object& object, int32_t row, int32_t level) {
    if (level < 1 || level > std::ssize(object.definition().groups))
        return RB_FAILED;
    const std::vector<int32_t>& starts = object.group_starts(level);
    const auto found = std::ranges::lower_bound(starts, row);
    return found == starts.end() ? 0 : *found;
}

} // namespace rbe
