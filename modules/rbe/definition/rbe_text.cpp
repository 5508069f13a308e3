// A definition read from its text and written back, and its paths.
#include "rbe/definition/rbe_words.h"

#include "shr/text/shr_names.h"

#include <algorithm>
#include <functional>

namespace rbe {
namespace {

constexpr size_t MOST_ITEMS = 3000;
// Field 3 gets tab 30 unless its text says otherwise, so nine numbers are free between two
// neighbours.
constexpr int32_t TAB_STEP = 10;

// --- Reading -----------------------------------------------------------------------------------------------

void read_clause(Clauses& in, Item& item) {
    // A choice is handled ahead of the word table because it takes two values and may come many
    // times, each adding to the list. On an item that isn't a field it goes on to the table and
    // ends as an unknown word.
    const Text word = in.word();
    if (word == u"choice" && item.is_field()) {
        item.choices.push_back({in.quoted(), in.word_or_quoted()});
        return;
    }
    const ItemWord* known = find_word(item, word);
    // A word that isn't found and one that can only be told end in the same Mistake, so a clause
    // can't set "kind", for example.
    switch (known ? known->form : Form::ToldOnly) {
    case Form::Flag: known->set(item, u"yes"); break;
    case Form::Quoted: known->set(item, in.quoted()); break;
    case Form::Name: known->set(item, in.word_or_quoted()); break;
    // A bare value ends at the next comma, which is where read_item looks for a further clause.
    case Form::Bare: known->set(item, in.up_to(u',')); break;
    case Form::ToldOnly: throw Mistake{u"unknown word '" + word + u"'"};
    }
    // The complaint may follow its test with no comma between them. After a comma, "else" is a
    // clause of its own and comes through the table.
    if (word == u"test" && in.skip(u"else"))
        item.complaint = in.quoted();
}

// It has all that an item has whose text says no more.
Item plain_item(ItemKind kind, const Text& name, RbColumn field_number) {
    // write_item compares against this same item and leaves out what is equal. A default changed
    // here therefore changes what texts already saved mean, since they don't mention it.
    Item item;
    item.kind = kind;
    item.name = item.title = name;
    item.tab_order = kind == ItemKind::Field ? field_number * TAB_STEP : 0;
    return item;
}

void read_item(Definition& definition, ItemKind kind, Clauses& in, uint32_t line) {
    // This is the number the item will have if it is a field. For other kinds plain_item ignores
    // it.
    Item item = plain_item(kind, in.name(), definition.field_count + 1);
    item.line = line;
    if (definition.number_of(item.name))
        throw Mistake{u"there is already an item '" + item.name + u"'"};
    if (definition.items.size() == MOST_ITEMS)
        throw Mistake{u"too many items"};
    if (item.has_value())
        read_type(in, item);
    else if (kind == ItemKind::Button)
        item.title = in.quoted();
    else
        find_word(item, u"type")->set(item, in.word());
    while (in.skip(u","))
        read_clause(in, item);
    in.expect_end();
    // Fields stand before all other items, so that numbers 1 to field_count are the fields. With
    // two fields and a chart, a third field goes in at index 2 and the chart moves from number 3
    // to number 4. Numbers of other items are thus not final until the last field is read.
    const auto place =
        item.is_field() ? definition.items.begin() + definition.field_count++ : definition.items.end();
    definition.items.insert(place, std::move(item));
}

std::optional<ItemKind> read_kind(Clauses& in) {
    // The position in KIND_WORDS is the value of the ItemKind, so both must keep the same order.
    for (size_t kind = 0; kind < std::size(KIND_WORDS); ++kind) {
        if (in.skip(KIND_WORDS[kind]))
            return static_cast<ItemKind>(kind);
    }
    return std::nullopt;
}

void read_parameter(Definition& definition, Clauses& in) {
    Item typed;
    typed.name = in.name();
    if (std::ranges::count(definition.parameters, typed.name, &Parameter::name))
        throw Mistake{u"there is already a parameter '" + typed.name + u"'"};
    // The type may be left out, and the parameter then has the type of a fresh Item.
    if (!in.at_end())
        read_type(in, typed);
    definition.parameters.push_back({typed.name, typed.type, typed.is_boolean});
}

void read_group(Definition& definition, Clauses& in) {
    // Each group statement adds one more level, in the order of the text. Its fields may be parted
    // by spaces, commas or both.
    std::vector<RbColumn>& fields = definition.groups.emplace_back();
    do
        std::ranges::copy(read_fields(definition, in), std::back_inserter(fields));
    while (in.skip(u","));
}

// It comes when all items are known.
void read_statement(Definition& definition, Clauses& in, uint32_t line) {
    const Text word = in.word();
    // Words of the whole that have no setter, such as "fields", are found here but still refused
    // as unknown.
    const WholeWord* known = find_word(word);
    if (word == u"parameter")
        read_parameter(definition, in);
    else if (word == u"group")
        read_group(definition, in);
    else if (known && known->set)
        known->set(definition, known->form == Form::Quoted ? in.quoted() : Text(in.up_to(u'\n')));
    else
        throw Mistake{u"unknown word '" + word + u"'"};
    in.expect_end();
    // A word that comes more than once, as "group" may, keeps only the line of its last statement.
    definition.lines[word] = line;
}

// --- Writing -----------------------------------------------------------------------------------------------

Text write_item(const Item& item, RbColumn number) {
    Text line = Text(KIND_WORDS[static_cast<size_t>(item.kind)]) + u" " + item.name + u" ";
    // Only what differs from this item needs to be written. What the start of the line already
    // says is copied into it below, so that the loop doesn't say it again as a clause.
    Item plain = plain_item(item.kind, item.name, number);
    if (item.has_value()) {
        line += Text(type_word(item)) + (item.places ? u" " + number_text(*item.places) : u"");
    } else if (item.kind == ItemKind::Button) {
        line += in_quotes(plain.title = item.title);
    } else {
        line += find_word(item, u"type")->tell(item);
        plain.chart = item.chart;
    }
    for (const ItemWord& word : item_words()) {
        // A field written as number 3 with tab 30 gets no tab clause, while tab 5 gives ", tab 5".
        // Words without a setter are skipped because read_clause would refuse them.
        if (!word.fits(item) || !word.set || word.tell(item) == word.tell(plain))
            continue;
        line += u", " + Text(word.word);
        if (word.form != Form::Flag)
            line += u" " + (word.form == Form::Bare ? word.tell(item) : in_quotes(word.tell(item)));
    }
    for (const Choice& choice : item.choices)
        line += u", choice " + in_quotes(choice.shown) + u" " + in_quotes(choice.stored);
    return line + u"\n";
}

// --- Paths -------------------------------------------------------------------------------------------------

// An item may also be named by "#" and its number.
std::pair<RbColumn, const ItemWord*> find_item_word(const Definition& definition, TextView path) {
    // Gives number 0 and no word for a path without a point. A known item with an unknown word
    // still gives its number, so callers must test the word.
    const size_t point = path.find(u'.');
    if (point == TextView::npos)
        return {};
    RbColumn number = definition.number_of(path.substr(0, point));
    // The number is compared as text, so "#3.title" finds item 3 but "#03.title" doesn't, and a
    // number past the last item finds nothing.
    for (RbColumn each = 1; path.starts_with(u'#') && definition.has(each); ++each)
        number = path.substr(1, point - 1) == number_text(each) ? each : number;
    return {number, number ? find_word(definition.item(number), path.substr(point + 1)) : nullptr};
}

} // namespace

Definition read_definition(TextView text) {
    Definition definition;
    std::vector<SourceLine> statements;
    // Items are read in this first pass and the other statements are put aside. A group or key may
    // thus name a field that comes further down, and the field numbers it stores are final.
    for (const SourceLine& line : lines_after(u"rowboard", text)) {
        read_line(line, [&](Clauses& in) {
            if (const std::optional<ItemKind> kind = read_kind(in))
                read_item(definition, *kind, in, line.number);
            else
                statements.push_back(line);
        });
    }
    for (const SourceLine& line : statements)
        read_line(line, [&](Clauses& in) { read_statement(definition, in, line.number); });

    for (RbColumn number = 1; definition.has(number); ++number)
        definition.layout.push_back(number);
    // Items are shown in the order of their lines, though numbering puts the fields first. A chart
    // on the line above the only field has number 2 and is still shown first.
    std::ranges::sort(definition.layout, {}, [&](RbColumn number) { return definition.item(number).line; });
    complete(definition);
    return definition;
}

Text write_definition(const Definition& definition) {
    Text text = u"rowboard 1\n";
    const Definition plain;
    for (const WholeWord& word : whole_words()) {
        // The setter must be tested before anything is told: "syntax" has none, and telling it
        // would call this function again without end.
        if (!word.set || word.tell(definition) == word.tell(plain))
            continue;
        const Text value = word.tell(definition);
        text += Text(word.word) + u" " + (word.form == Form::Bare ? value : in_quotes(value)) + u"\n";
    }
    for (const Parameter& parameter : definition.parameters) {
        Item typed;
        typed.type = parameter.type;
        typed.is_boolean = parameter.is_boolean;
        // A type that has no word gives an empty text, and trimming takes off the space left after
        // the name.
        text += Text(trimmed(u"parameter " + parameter.name + u" " + Text(type_word(typed)))) + u"\n";
    }
    // The order of the fields in the text is their numbering, wherever they are shown by now.
    RbColumn field = 0;
    for (const RbColumn shown : definition.layout) {
        // The defaults must be those of the number the field will get when read again. If field 2
        // is shown before field 1, it is written as number 1, and its tab 20 is then written out
        // because it differs from 10.
        const RbColumn number = definition.has_field(shown) ? ++field : shown;
        text += write_item(definition.item(number), number);
    }
    for (const std::vector<RbColumn>& fields : definition.groups)
        text += u"group " + names_of(definition, fields, u", ") + u"\n";
    return text;
}

// The new field goes to the end of both the items and the layout, so its number fits its place
// only while the definition holds nothing but fields. The reference returned lasts until the items
// next grow.
Item& add_field(Definition& definition, TextView title, RbType type) {
    if (definition.items.size() == MOST_ITEMS)
        throw Mistake{u"too many items"};
    const RbColumn number = ++definition.field_count;
    Text name = lowered(title);
    std::ranges::replace_if(name, std::not_fn(shr_is_name_unit), u'_');
    // An empty title gives "c", a title "2020" gives "c2020", and "not" gives "cnot".
    if (name.empty() || name[0] <= u'9' || name == u"not") // which no expression could name
        name.insert(0, u"c");
    // If "total" is taken, field 4 becomes "total_4", and "total_4_4" if that is taken as well.
    while (definition.number_of(name))
        name += u"_" + number_text(number);
    definition.layout.push_back(number);
    Item& field = definition.items.emplace_back(plain_item(ItemKind::Field, name, number));
    field.title = title;
    field.type = type;
    return field;
}

// An unknown path gives no value, which differs from a known one whose value is empty. Words of
// the whole are tried before those of items.
std::optional<Text> describe_path(const Definition& definition, TextView path) {
    if (const WholeWord* word = find_word(path))
        return word->tell(definition);
    const auto [number, word] = find_item_word(definition, path);
    return word ? std::optional(word->tell(definition.item(number))) : std::nullopt;
}

// Words that can only be told are reported as unchangeable. For an unknown path the Mistake holds
// just the path.
void modify_path(Definition& definition, TextView path, TextView value) {
    const WholeWord* whole = find_word(path);
    const auto [number, word] = find_item_word(definition, path);
    if (whole && whole->set)
        whole->set(definition, value);
    else if (word && word->set)
        word->set(definition.item(number), value);
    else
        throw Mistake{whole || word ? Text(path) + u" can't be changed" : Text(path)};
}

// Settings take effect one by one, so those before a faulty one stay in place when it throws. A
// caller that wants all or none must work on a copy.
void modify_paths(Definition& definition, TextView settings) {
    for (Clauses in(settings); !in.at_end(); in.skip(u";")) {
        Clauses setting(in.up_to(u';'));
        // Empty settings are passed over, so a semicolon at the end or two in a row do no harm.
        if (setting.at_end())
            continue;
        const TextView path = setting.up_to(u'=');
        setting.expect(u"=");
        const TextView value = setting.up_to(0);
        Clauses text(value);
        const Text unquoted = value.starts_with(u'"') ? text.quoted() : Text();
        // Quotes are taken off only if one quoted text is the whole value. Something like "a" +
        // "b" also starts with a quote but is passed on as written.
        modify_path(definition, path, value.starts_with(u'"') && text.at_end() ? unquoted : value);
    }
}

} // namespace rbe
