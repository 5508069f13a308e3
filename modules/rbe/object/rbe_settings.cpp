// The positions that tell and change the definition.
#include "rbe/definition/rbe_words.h"
#include "rbe/rbe_operations.h"

#include <algorithm>

namespace rbe {
namespace {

const Item* valued_item(const Object& object, RbColumn column) {
    const Definition& definition = object.definition();
    return definition.has(column) && definition.item(column).has_value() ? &definition.item(column) : nullptr;
}

const Item* field_of(const Object& object, RbColumn column) {
    return object.definition().has_field(column) ? &object.definition().item(column) : nullptr;
}

template <class Change>
int32_t change_item(Object& object, const Item* item, Change change) {
    if (!item)
        return RB_FAILED;
    const size_t index = item - object.definition().items.data();
    return outcome(!object.change_definition([&](Definition& changed) { change(changed.items[index]); }));
}

int32_t length_of(const std::optional<Text>& text) {
    return text ? static_cast<int32_t>(text->size()) : RB_FAILED;
}

int32_t give(const std::optional<Text>& text, char16_t* buffer, uint32_t size) {
    return text ? hand_over(*text, buffer, size) : RB_FAILED;
}

std::optional<Text> format_of(const Object& object, RbColumn column) {
    const Item* item = valued_item(object, column);
    return item ? std::optional(item->shown) : std::nullopt;
}

std::optional<Text> rule_of(const Object& object, RbColumn column) {
    const Item* field = field_of(object, column);
    return field ? std::optional(field->test.text) : std::nullopt;
}

std::optional<Text> code_value_of(const Object& object, RbColumn column, int32_t index) {
    const Item* field = field_of(object, column);
    if (!field || index < 1 || index > std::ssize(field->choices))
        return std::nullopt;
    return field->choices[index - 1].shown + u"\t" + field->choices[index - 1].stored;
}

} // namespace

// --- Describe and Modify -----------------------------------------------------------------------------------

const char16_t* op::describe(Object& object, const char16_t* paths) {
    object.answer.clear();
    TextView joint;
    for (Clauses in(paths); !in.at_end(); in.skip(u",")) {
        const TextView path = in.up_to(u',');
        object.answer += std::exchange(joint, u"\n");
        object.answer += describe_path(object.definition(), path).value_or(u"error: " + Text(path));
    }
    return object.answer.c_str();
}

const char16_t* op::window_describe(Object& object, const char16_t* paths) {
    return describe(object, paths);
}

const char16_t* op::modify(Object& object, const char16_t* settings) {
    const std::optional<Mistake> mistake =
        object.change_definition([&](Definition& changed) { modify_paths(changed, settings); });
    if (!mistake) // An event may have destroyed the object, which then can't keep an answer.
        return u"";
    object.answer = u"error: " + mistake->text;
    return object.answer.c_str();
}

void op::free_answer(Object& object) {
    object.answer = Text();
}

void op::free_window_answer(Object& object) {
    free_answer(object);
}

RbStatus op::query(Object& object, const char16_t** sql) {
    object.answer = object.definition().query;
    *sql = object.answer.c_str();
    return RB_DONE;
}

int32_t op::set_query(Object& object, const char16_t* sql) {
    return outcome(!object.change_definition([&](Definition& changed) { changed.query = sql; }));
}

// A field stays in the rows, whatever band is named.
RbStatus op::set_position(Object& object, const char16_t* name, const char16_t* band, int32_t first) {
    const RbColumn number = object.definition().number_of(name);
    if (!number)
        return RB_FAILED;
    const std::optional<Mistake> mistake = object.change_definition([&](Definition& changed) {
        if (const ItemWord* word = find_word(changed.item(number), u"in"); word && *band)
            word->set(changed.item(number), band);
        std::erase(changed.layout, number);
        changed.layout.insert(first ? changed.layout.begin() : changed.layout.end(), number);
    });
    return mistake ? RB_FAILED : RB_DONE;
}

// --- Columns -----------------------------------------------------------------------------------------------

int32_t op::border(Object& object, RbColumn column) {
    const Item* item = valued_item(object, column);
    return item ? static_cast<int32_t>(item->border) : RB_FAILED;
}

int32_t op::set_border(Object& object, RbColumn column, RbBorder style) {
    if (static_cast<size_t>(style) >= std::size(BORDER_WORDS))
        return RB_FAILED;
    return change_item(object, valued_item(object, column), [&](Item& item) { item.border = style; });
}

int32_t op::format_length(Object& object, RbColumn column) {
    return length_of(format_of(object, column));
}

int32_t op::format(Object& object, RbColumn column, char16_t* text, uint32_t size) {
    return give(format_of(object, column), text, size);
}

int32_t op::set_format(Object& object, RbColumn column, const char16_t* format) {
    return change_item(object, valued_item(object, column), [&](Item& item) { item.shown = format; });
}

int32_t op::rule_length(Object& object, RbColumn column) {
    return length_of(rule_of(object, column));
}

int32_t op::rule(Object& object, RbColumn column, char16_t* text, uint32_t size) {
    return give(rule_of(object, column), text, size);
}

int32_t op::set_rule(Object& object, RbColumn column, const char16_t* rule) {
    return change_item(object, field_of(object, column), [&](Item& field) { field.test = {rule}; });
}

int32_t op::code_value_length(Object& object, RbColumn column, int32_t index) {
    return length_of(code_value_of(object, column, index));
}

int32_t op::code_value(Object& object, RbColumn column, int32_t index, char16_t* text, uint32_t size) {
    return give(code_value_of(object, column, index), text, size);
}

// An index beyond the last one adds a choice. Without a tab the text is both shown and stored.
int32_t op::set_code_value(Object& object, RbColumn column, int32_t index, const char16_t* given) {
    const TextView value = given;
    const size_t tab = value.find(u'\t');
    const Choice choice = {Text(value.substr(0, tab)), Text(value.substr(tab + 1))};
    return change_item(object, index >= 1 ? field_of(object, column) : nullptr, [&](Item& field) {
        (index > std::ssize(field.choices) ? field.choices.emplace_back() : field.choices[index - 1]) =
            choice;
    });
}

int32_t op::clear_values(Object& object, RbColumn column) {
    return change_item(object, field_of(object, column), [](Item& field) { field.choices.clear(); });
}

int32_t op::set_tab_order(Object& object, RbColumn column, int32_t order) {
    int32_t before = RB_FAILED;
    change_item(object, order >= 0 ? field_of(object, column) : nullptr,
                [&](Item& field) { before = std::exchange(field.tab_order, order); });
    return before;
}

} // namespace rbe
