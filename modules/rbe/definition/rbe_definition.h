// What a Rowboard object is: its query, its items and how they are shown. docs/rowboards.md tells the text.
//
// A definition that is in use never changes: whoever changes it makes another. So one who holds a
// DefinitionPtr can go on reading it while scripts run. The items, their numbers and types stay the same
// throughout an object's life.
#pragma once

#include "rbe/rows/rbe_value.h"
#include "shr/values/shr_display.h"

#include <map>
#include <memory>

namespace rbe {

struct Node;

// An empty one has no tree.
struct Expression {
    Text text;
    std::shared_ptr<const Node> tree = {};

    explicit operator bool() const { return tree != nullptr; }
};

struct SortKey {
    Expression value;
    bool descending;
};

struct Choice {
    Text shown;
    Text stored;
};

// The choices are the rows of another Rowboard object.
struct ChoiceSource {
    Text object, shown, stored;
};

enum class ItemKind { Field, Formula, Button, Chart };
enum class Action { Nothing, Delete, Insert, Retrieve, Update, Print };
enum class ChartType { Column, Line, Pie, Points };

struct Band {
    enum Kind { Row, Head, Group, Foot };

    Kind kind = Row;
    int32_t level = 0; // of a group, from 1

    bool operator==(const Band&) const = default;
};

struct Item {
    ItemKind kind = ItemKind::Field;
    Text name; // in lower case
    uint32_t line = 0;

    Text title;        // A button shows it, and a column has it at its head.
    int32_t width = 0; // Script units; with 0 the grid chooses.
    Band band;
    RbBorder border = {};
    bool hidden = false; // A field or a formula that the grid leaves out.

    // Fields and formulas.
    RbType type = RbType::None;
    std::optional<uint8_t> places;
    Text shown;
    std::variant<std::monostate, ShrNumberFormat, ShrDateFormat, ShrTextFormat> format; // That, compiled.

    // Fields.
    Text stored;             // The table's column; without one the field isn't written.
    bool is_boolean = false; // It is a long, and the database has true and false for it.
    bool generated = false;
    bool locked = false;
    bool needed = false;
    int32_t tab_order = 0;
    Expression test;
    Text complaint;
    std::vector<Choice> choices;
    std::optional<ChoiceSource> source;
    std::optional<Text> starts;

    Expression value; // of a formula or a chart
    Action action = Action::Nothing;

    // Charts.
    ChartType chart = ChartType::Column;
    Expression category;
    Expression series;

    bool is_field() const { return kind == ItemKind::Field; }
    bool has_value() const { return is_field() || kind == ItemKind::Formula; }
    bool has_choices() const { return source || !choices.empty(); }
    bool is_editable() const { return is_field() && !locked && !hidden && tab_order > 0; }
};

struct Parameter {
    Text name;
    RbType type; // With None the argument is taken as it comes.
    bool is_boolean = false;
};

// What the WHERE of a change compares besides the key.
enum class Check { Key, Changed, All };

struct Margins {
    int32_t left = 750, top = 750, right = 750, bottom = 750; // thousandths of an inch

    bool operator==(const Margins&) const = default;
};

struct Definition {
    Text query;
    std::vector<Parameter> parameters;
    Text table; // Without one nothing is written.
    std::vector<RbColumn> key;
    Check check = Check::Changed;

    // An item's number is its place here, from 1. The fields come first.
    std::vector<Item> items;
    RbColumn field_count = 0;
    std::vector<RbColumn> layout; // All the items, in the order in which they are shown.

    std::vector<std::vector<RbColumn>> groups; // For each level, the fields whose change begins a group.
    Text order;
    std::vector<SortKey> sort_keys; // That, compiled.
    Expression keep;
    Margins margins;

    std::map<Text, uint32_t> lines; // Where the words of the whole stood in the text.

    // It came in a state buffer or a report file, and so calls no global functions.
    bool is_foreign = false;

    const Item& item(RbColumn number) const { return items[number - 1]; }
    Item& item(RbColumn number) { return items[number - 1]; }
    bool has(RbColumn number) const { return number >= 1 && static_cast<size_t>(number) <= items.size(); }
    bool has_field(RbColumn number) const { return number >= 1 && number <= field_count; }
    RbColumn number_of(TextView name) const; // 0 for none
};
using DefinitionPtr = std::shared_ptr<const Definition>;

// The words for types are those of the text.
TextView type_word(const Item& item);

Definition read_definition(TextView text);
Text write_definition(const Definition& definition);

// Adds a field to a definition that has only fields. Its name is one made from the title, and unique.
Item& add_field(Definition& definition, TextView title, RbType type);

// Compiles the expressions and formats anew, and checks what refers to what.
void complete(Definition& definition);

// A path is a word of the whole, or "item.word". The first gives nothing for one that is unknown, and the
// second is followed by `complete`.
std::optional<Text> describe_path(const Definition& definition, TextView path);
void modify_path(Definition& definition, TextView path, TextView value);
void modify_paths(Definition& definition, TextView settings);

// The library entries that it needs: "name.rbo" and "name.fun".
std::vector<Text> entries_used(const Definition& definition);

} // namespace rbe
