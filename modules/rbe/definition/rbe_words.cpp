/*
 * Ties each word of a definition's text to a pair of functions, one that tells its value as text
 * and one that sets it from text. Reading, writing and access by path all go through these two
 * tables, so a word added here works in all three. A word without a setter can be told but neither
 * read nor written. Setters parse their text with Clauses and report faults by throwing a Mistake.
 * Those that take field names look them up in the definition, so the fields must be there first.
 */
#include "rbe/definition/rbe_words.h"

#include "shr/text/shr_text.h"

#include <algorithm>
#include <utility>

namespace rbe {
namespace {

// --- Values that are words ---------------------------------------------------------------------------------

constexpr TextView ACTIONS[] = {u"nothing", u"delete", u"insert", u"retrieve", u"update", u"print"};
// In these lists a word's position is the value it stands for, both in telling and in reading. A
// new word must go where its enum value is, or the words after it change their meaning.
constexpr TextView CHARTS[] = {u"column", u"line", u"pie", u"points"};
constexpr TextView BANDS[] = {u"row", u"head", u"group", u"foot"};
constexpr TextView CHECKS[] = {u"key", u"changed", u"all"};
// The clause reader sets a flag by passing "yes", so that word must stay in this list.
constexpr TextView ANSWERS[] = {u"no", u"yes"};

constexpr TextView BOOLEAN = u"boolean";
// The first entry with a type is the one told for it: "number" and "double" both read as Number,
// which is written back as "number". "boolean" shares Long with "long" and is told apart by
// is_boolean alone.
constexpr std::pair<TextView, RbType> TYPES[] = {
    {u"string", RbType::String}, {u"number", RbType::Number}, {u"datetime", RbType::DateTime},
    {u"date", RbType::Date},     {u"time", RbType::Time},     {u"decimal", RbType::Decimal},
    {u"real", RbType::Real},     {u"long", RbType::Long},     {u"ulong", RbType::ULong},
    {BOOLEAN, RbType::Long},     {u"double", RbType::Number},
};

// The value must be used up by the reading.
template <class Read>
auto read_whole(TextView value, Read read) {
    // The setters assign only what this returns, so a member keeps its old value when the text is
    // refused. A number followed by another word is refused, not cut short.
    Clauses clauses(value);
    auto result = read(clauses);
    clauses.expect_end();
    return result;
}

// --- The words of items ------------------------------------------------------------------------------------

enum : uint8_t { FIELD = 1, FORMULA = 2, BUTTON = 4, CHART = 8, VALUED = FIELD | FORMULA, ANY = 15 };

// The member is a template argument, so the functions need no capture and the whole table can be a
// constant. The makers below do the same.
template <Text Item::*MEMBER>
constexpr ItemWord text_word(TextView word, uint8_t kinds, Form form = Form::Quoted) {
    return {word, form, kinds, [](const Item& item) { return item.*MEMBER; },
            [](Item& item, TextView value) {
                item.*MEMBER = value;
            }};
}

template <Expression Item::*MEMBER>
constexpr ItemWord expression_word(TextView word, uint8_t kinds) {
    return {word, Form::Name, kinds, [](const Item& item) { return (item.*MEMBER).text; },
            [](Item& item, TextView value) {
                // This replaces the whole Expression and not just its text, so nothing worked out
                // from the old text stays behind.
                item.*MEMBER = {Text(value)};
            }};
}

template <int32_t Item::*MEMBER>
constexpr ItemWord number_word(TextView word, uint8_t kinds) {
    return {word, Form::Bare, kinds, [](const Item& item) { return number_text(item.*MEMBER); },
            [](Item& item, TextView value) {
                // Widths and tabs share the range from 0 to 32767.
                item.*MEMBER = read_whole(value, [](Clauses& in) { return in.number(0, INT16_MAX); });
            }};
}

// WORDS must have an entry for each value the member can hold, since telling uses the value as an
// index with no check.
template <auto MEMBER, const auto& WORDS>
constexpr ItemWord choice_word(TextView word, uint8_t kinds, Form form = Form::Bare) {
    return {word, form, kinds,
            [](const Item& item) { return Text(WORDS[static_cast<size_t>(item.*MEMBER)]); },
            [](Item& item, TextView value) {
                using Choice = std::remove_reference_t<decltype(item.*MEMBER)>;
                item.*MEMBER = read_whole(value, [](Clauses& in) { return read_choice<Choice>(in, WORDS); });
            }};
}

Text tell_band(const Item& item) {
    const Text word(BANDS[item.band.kind]);
    // Only a group band has a level to tell, as in "group 2".
    return item.band.kind == Band::Group ? word + u" " + number_text(item.band.level) : word;
}

void set_band(Item& item, TextView value) {
    item.band = read_whole(value, [](Clauses& in) {
        const auto kind = read_choice<Band::Kind>(in, BANDS);
        // Bands other than groups have level 0. "group" alone means level 1, and a level that is
        // given starts at 1.
        return Band{kind, kind != Band::Group ? 0 : in.at_end() ? 1 : in.number(1, INT16_MAX)};
    });
}

Text tell_source(const Item& item) {
    const std::optional<ChoiceSource>& source = item.source;
    // No source is told as an empty text, which set_source takes as the wish to have none. The two
    // must agree on this form, since a saved text is read back through them.
    return source ? u"from " + source->object + u" show " + source->shown + u" store " + source->stored : u"";
}

void set_source(Item& item, TextView value) {
    item.source = read_whole(value, [](Clauses& in) -> std::optional<ChoiceSource> {
        const auto after = [&](TextView word) {
            in.expect(word);
            return in.name();
        };
        if (in.at_end())
            return std::nullopt;
        // The braces matter: they make the three calls run from left to right, in the order of the
        // text. Arguments in parentheses would have no such order.
        return ChoiceSource{after(u"from"), after(u"show"), after(u"store")};
    });
}

// Clauses are written in the order of this table. "type" stands here twice, told only for fields
// and formulas but settable for charts, so a search must look at the item's kind too. "is" and
// "value" both reach Item::value, one for formulas and the other for charts.
constexpr ItemWord ITEM_WORDS[] = {
    {u"name", Form::ToldOnly, ANY,
     [](const Item& item) {
         return item.name;
     }},
    {u"kind", Form::ToldOnly, ANY,
     [](const Item& item) {
         return Text(KIND_WORDS[size_t(item.kind)]);
     }},
    {u"type", Form::ToldOnly, VALUED,
     [](const Item& item) {
         return Text(type_word(item));
     }},
    {u"places", Form::ToldOnly, VALUED,
     [](const Item& item) {
         return item.places ? number_text(*item.places) : Text();
     }},
    text_word<&Item::stored>(u"stored", FIELD, Form::Name),
    text_word<&Item::title>(u"title", ANY),
    text_word<&Item::shown>(u"shown", VALUED),
    number_word<&Item::width>(u"width", ANY),
    number_word<&Item::tab_order>(u"tab", FIELD),
    choice_word<&Item::border, BORDER_WORDS>(u"border", VALUED),
    choice_word<&Item::hidden, ANSWERS>(u"hidden", VALUED, Form::Flag),
    choice_word<&Item::generated, ANSWERS>(u"generated", FIELD, Form::Flag),
    choice_word<&Item::locked, ANSWERS>(u"locked", FIELD, Form::Flag),
    choice_word<&Item::needed, ANSWERS>(u"needed", FIELD, Form::Flag),
    expression_word<&Item::test>(u"test", FIELD),
    text_word<&Item::complaint>(u"else", FIELD),
    {u"choices", Form::Bare, FIELD, tell_source, set_source},
    {u"starts", Form::Name, FIELD, [](const Item& item) { return item.starts.value_or(u""); },
     [](Item& item, TextView value) {
         // An empty text takes the start value away, and an item without one is told as empty, so
         // the two can't be told apart.
         item.starts = value.empty() ? std::nullopt : std::optional(Text(value));
     }},
    expression_word<&Item::value>(u"is", FORMULA),
    {u"in", Form::Bare, FORMULA | BUTTON, tell_band, set_band},
    choice_word<&Item::action, ACTIONS>(u"does", BUTTON),
    choice_word<&Item::chart, CHARTS>(u"type", CHART),
    expression_word<&Item::category>(u"category", CHART),
    expression_word<&Item::series>(u"series", CHART),
    expression_word<&Item::value>(u"value", CHART),
};

// --- The words of the whole --------------------------------------------------------------------------------

template <ItemKind KIND>
Text names_of_kind(const Definition& definition) {
    // The names come in the order of the item numbers, which needn't be the order in which the
    // items are shown.
    std::vector<RbColumn> found;
    for (RbColumn number = 1; definition.has(number); ++number) {
        if (definition.item(number).kind == KIND)
            found.push_back(number);
    }
    return names_of(definition, found, u"\t");
}

Text tell_writes(const Definition& definition) {
    // Without a table nothing is told, even if keys are set, and write_definition then leaves out
    // the statement.
    if (definition.table.empty())
        return {};
    // The check is told even when it is the default, as in "orders" by id line, check changed.
    return in_quotes(definition.table) + u" by " + names_of(definition, definition.key, u" ") + u", check " +
           Text(CHECKS[static_cast<size_t>(definition.check)]);
}

void set_writes(Definition& definition, TextView value) {
    // All three parts are reset first, so an empty value ends the writing to a table and old keys
    // don't mix with new ones.
    definition.table.clear();
    definition.key.clear();
    definition.check = Check::Changed;
    Clauses in(value);
    if (in.at_end())
        return;
    definition.table = in.word_or_quoted();
    in.expect(u"by");
    definition.key = read_fields(definition, in);
    // After a comma comes either the check or more keys, so "by id, line, check all" gives two
    // keys. A key field that is itself named "check" must stand before the first comma.
    while (in.skip(u",")) {
        if (in.skip(u"check"))
            definition.check = read_choice<Check>(in, CHECKS);
        else
            std::ranges::copy(read_fields(definition, in), std::back_inserter(definition.key));
    }
    in.expect_end();
}

Text tell_page(const Definition& definition) {
    Text text = u"margins";
    const Margins& margins = definition.margins;
    // The order left, top, right, bottom is also the one in which set_page reads them.
    for (const int32_t margin : {margins.left, margins.top, margins.right, margins.bottom})
        text += u" " + number_text(margin);
    return text;
}

void set_page(Definition& definition, TextView value) {
    definition.margins = read_whole(value, [](Clauses& in) {
        const auto next = [&] {
            return in.number(0, INT16_MAX);
        };
        // The word may be left out, so "10 10 20 20" works as well. All four numbers are needed,
        // and the braces below read them from left to right.
        in.skip(u"margins");
        return Margins{next(), next(), next(), next()};
    });
}

// Statements are written in the order of this table. "syntax" must stay without a setter, because
// write_definition tells each word that has one and would otherwise call itself.
constexpr WholeWord WHOLE_WORDS[] = {
    {u"query", Form::Quoted, [](const Definition& whole) { return whole.query; },
     [](Definition& whole, TextView value) {
         whole.query = value;
     }},
    {u"writes", Form::Bare, tell_writes, set_writes},
    {u"order", Form::Quoted, [](const Definition& whole) { return whole.order; },
     [](Definition& whole, TextView value) {
         whole.order = value;
     }},
    {u"keep", Form::Quoted, [](const Definition& whole) { return whole.keep.text; },
     [](Definition& whole, TextView value) {
         whole.keep = {Text(value)};
     }},
    {u"page", Form::Bare, tell_page, set_page},
    {u"fields", Form::ToldOnly, names_of_kind<ItemKind::Field>},
    {u"formulas", Form::ToldOnly, names_of_kind<ItemKind::Formula>},
    {u"buttons", Form::ToldOnly, names_of_kind<ItemKind::Button>},
    {u"charts", Form::ToldOnly, names_of_kind<ItemKind::Chart>},
    {u"groups", Form::ToldOnly,
     [](const Definition& whole) {
         return number_text(whole.groups.size());
     }},
    {u"syntax", Form::ToldOnly, write_definition},
};

} // namespace

std::span<const ItemWord> item_words() {
    return ITEM_WORDS;
}

std::span<const WholeWord> whole_words() {
    return WHOLE_WORDS;
}

// The kind is part of the search: "is" finds nothing for a field. The pointer leads into the
// constant table, so it stays valid and must not be freed.
const ItemWord* find_word(const Item& item, TextView word) {
    const auto* found = std::ranges::find_if(ITEM_WORDS, [&](const ItemWord& each) {
        return each.fits(item) && shr_names_equal(each.word, word);
    });
    return found == std::end(ITEM_WORDS) ? nullptr : found;
}

const WholeWord* find_word(TextView word) {
    // Only the word asked for is lowered, so the words in the table must be in lower case to be
    // found.
    const auto* found = std::ranges::find(WHOLE_WORDS, lowered(word), &WholeWord::word);
    return found == std::end(WHOLE_WORDS) ? nullptr : found;
}

TextView type_word(const Item& item) {
    const auto* found = std::ranges::find(TYPES, item.type, &std::pair<TextView, RbType>::second);
    // The flag goes first because a boolean has the type Long and would otherwise be told as
    // "long". A type missing from the table gives an empty text.
    return item.is_boolean ? BOOLEAN : found == std::end(TYPES) ? TextView() : found->first;
}

void read_type(Clauses& clauses, Item& item) {
    const Text word = clauses.word();
    const auto* found = std::ranges::find(TYPES, word, &std::pair<TextView, RbType>::first);
    if (found == std::end(TYPES))
        throw Mistake{u"unknown type '" + word + u"'"};
    item.type = found->second;
    item.is_boolean = word == BOOLEAN;
    // Only a decimal may be followed by its places, as in "decimal 2". Without a number, places is
    // left as it was.
    if (item.type == RbType::Decimal && clauses.at_word())
        item.places = clauses.number(0, SHR_DEC_MAX_SCALE);
}

// Reads one or more names parted by spaces and stops at a comma or the end, which is left to the
// caller. A name given twice is kept twice.
std::vector<RbColumn> read_fields(const Definition& definition, Clauses& clauses) {
    std::vector<RbColumn> fields;
    do {
        const Text name = clauses.word();
        fields.push_back(definition.number_of(name));
        // The name of a formula, button or chart does have a number but is refused here, just like
        // a name that isn't known.
        if (!definition.has_field(fields.back()))
            throw Mistake{u"unknown field '" + name + u"'"};
    } while (clauses.at_word());
    return fields;
}

Text names_of(const Definition& definition, std::span<const RbColumn> items, TextView separator) {
    Text names;
    // The numbers must belong to existing items, as they are not checked here.
    for (const RbColumn number : items)
        names.append(names.empty() ? TextView() : separator).append(definition.item(number).name);
    return names;
}

} // namespace rbe
