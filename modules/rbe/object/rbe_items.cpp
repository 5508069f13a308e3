// The values of items, and their texts.
#include "rbe/object/rbe_items.h"

#include "engine/calls/fncall.h"
#include "rbe/definition/rbe_expression.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "shr/values/shr_scan.h"

#include <algorithm>

namespace rbe {

// --- Cultures ----------------------------------------------------------------------------------------------

const Culture PLAIN_CULTURE = {u"", u'.', u',', u"yyyy-mm-dd"};

// Built at the first call and kept, so its date pattern is read once. Its address matters as well:
// date_start recognises this culture by it, so a copy wouldn't do.
const Culture& user_culture() {
    static const Culture culture = {u"", u'.', u',', shr_text(ShrText::PickerDate)};
    return culture;
}

namespace {

// Objects keep pointers into this table once set_culture has chosen an entry, so the entries must
// last as long as the program.
constexpr Culture CULTURES[] = {
    {u"ja-JP", u'.', u',', u"yyyy/mm/dd"}, {u"en-US", u'.', u',', u"mm/dd/yyyy"},
    {u"en-GB", u'.', u',', u"dd/mm/yyyy"}, {u"de-DE", u',', u'.', u"dd.mm.yyyy"},
    {u"fr-FR", u',', u' ', u"dd/mm/yyyy"}, {u"es-ES", u',', u'.', u"dd/mm/yyyy"},
};

// Only the first section of the format counts. A percent sign in a later one doesn't let the
// column read typed percentages.
bool shows_percentages(const Item& item) {
    const auto* format = std::get_if<ShrNumberFormat>(&item.format);
    const auto is_sign = [](const ShrFormatItem& part) {
        return part.symbol == u'%';
    };
    return format && std::ranges::any_of(format->sections.front(), is_sign);
}

// Brings the text into the plain form with a point and no group signs, then converts it to the
// column's type. With the signs of de-DE, "1.234,5" becomes "1234.5". No value means the text
// can't be read.
std::optional<Value> read_number(const Culture& culture, const Item& item, TextView text) {
    // The groups must be judged before their signs are dropped. After that, nothing would tell
    // "1,5" from "15" where the comma is the group sign.
    if (!shr_has_sound_groups(text, culture.group_sign))
        return std::nullopt;
    Text plain;
    for (const char16_t unit : text) {
        if (unit != culture.group_sign)
            plain += unit == culture.decimal_sign ? u'.' : unit;
    }
    // What is shown as 12.5% can be typed so, or as the number 0.125 that it is.
    if (plain.ends_with(u'%') && shows_percentages(item)) {
        // The sign gives way to an exponent, so "12.5 %" becomes "12.5e-2", which is 0.125. This
        // avoids a division and its rounding.
        plain.pop_back();
        plain = Text(trimmed(plain)) + u"e-2";
    }
    if (!shr_is_number_text(plain))
        return std::nullopt;
    // The flag serves as the length to erase: one unit when there is a plus sign, otherwise none.
    plain.erase(0, plain.starts_with(u'+'));
    const std::optional<Value> value = convert(plain, item.type, item.places);
    // For whole-number columns the result is compared with the same text read as a decimal. "2.0"
    // passes as 2, but "2.5" is refused instead of losing its half.
    const bool lost_fraction = value && type_of(*value) == RbType::Long &&
                               compare(*value, convert(plain, RbType::Decimal).value_or(Value())) != 0;
    return lost_fraction ? std::nullopt : value;
}

// The separator matters only for a year, where it is passed on to choose among the ways a date can
// start with one. Symbols that are no part of a date give nothing.
std::optional<ShrDateStart> date_start(char16_t symbol, char16_t separator) {
    switch (symbol) {
    case u'y': return shr_year_start(separator);
    case u'm': return ShrDateStart::Month;
    case u'd': return ShrDateStart::Day;
    default: return std::nullopt;
    }
}

// As the column shows its dates, unless a script has chosen a culture.
ShrDateStart date_start(const Culture& culture, const Item& item) {
    constexpr size_t WEEKDAY = 3; // "ddd" and longer are its name
    const auto* format = std::get_if<ShrDateFormat>(&item.format);
    if (&culture == &user_culture() && format) {
        // The first part of the format that is a day, month or year decides. In "ddd dd.mm.yyyy"
        // the weekday is passed over and the date starts with its day.
        const ShrFormatSection& section = format->sections.front();
        for (size_t index = 0; index < section.size(); ++index) {
            const auto& [symbol, text] = section[index];
            const Text behind = index + 1 < section.size() ? section[index + 1].text : u"";
            const std::optional<ShrDateStart> start = date_start(symbol, behind.empty() ? 0 : behind.front());
            // An m can also stand for minutes. In "hh:mm dd/mm/yyyy" the first mm must be skipped,
            // or the date would seem to start with its month.
            const bool is_other = (symbol == u'd' && text.size() >= WEEKDAY) ||
                                  (symbol == u'm' && shr_format_is_minute(section, index));
            if (start && !is_other)
                return *start;
        }
    }
    // The last unit that isn't a day, month or year letter is taken as the separator: "yyyy/mm/dd"
    // gives y and a slash. The pattern therefore has to contain at least one such unit.
    const TextView shown = culture.short_date;
    return date_start(shown.front(), shown[shown.find_last_not_of(u"mMdy")]).value_or(ShrDateStart::Year);
}

// In the plain culture the full year must stand in the text: "2024-02-01" passes, while "01.02.24"
// read as 2024 is refused. Times have no year and are exempt. The result is marked with the
// column's type, which tells the three kinds of moment apart.
std::optional<Value> read_moment(const Culture& culture, const Item& item, TextView text) {
    const RbType type = item.type;
    const ShrMomentKind kind = type == RbType::Date   ? SHR_DATE
                               : type == RbType::Time ? SHR_TIME
                                                      : SHR_DATETIME;
    const std::optional<ShrDateTime> moment = shr_datetime_parse_typed(text, kind, date_start(culture, item));
    // A file may come from any country, where "01.02.24" begins with its day, its month or its year.
    if (moment && type != RbType::Time && &culture == &PLAIN_CULTURE &&
        text.find(number_text(moment->year())) == text.npos)
        return std::nullopt;
    return moment ? std::optional<Value>(marked(*moment, type)) : std::nullopt;
}

// Gives nothing both for a missing value and for one of another type, so callers can pass on the
// result of a conversion unchecked.
template <class T>
std::optional<T> held(const std::optional<Value>& value) {
    const T* found = value ? std::get_if<T>(&*value) : nullptr;
    return found ? std::optional(*found) : std::nullopt;
}

// The column's format decides, whichever kind it is. A null is passed to it as no value, so the
// format can still give a text for it. Without a format the plain text is used.
Text formatted(const Culture& culture, const Item& item, const Value& value) {
    if (const auto* format = std::get_if<ShrNumberFormat>(&item.format)) {
        // Floating-point columns are formatted as doubles. The other numbers go through the
        // decimal type, which keeps their digits exact.
        const bool is_real = item.type == RbType::Number || item.type == RbType::Real;
        return with_signs(
            culture,
            is_real ? shr_format_apply_double(*format, held<double>(convert(value, RbType::Number)))
                    : shr_format_apply_decimal(*format, held<ShrDecimal>(convert(value, RbType::Decimal))));
    }
    if (const auto* format = std::get_if<ShrDateFormat>(&item.format)) {
        const std::optional<ShrDateTime> moment = held<ShrDateTime>(value);
        return shr_format_apply_date(*format, moment ? std::optional(unmarked(*moment)) : std::nullopt);
    }
    if (const auto* format = std::get_if<ShrTextFormat>(&item.format))
        return shr_format_apply_text(*format, held<Text>(value));
    if (std::optional<ShrDateTime> moment = held<ShrDateTime>(value)) { // As `String` shows it.
        // This changes a copy, so the stored value keeps its fraction of a second.
        moment->microsecond = 0;
        return plain_text(culture, *moment);
    }
    return plain_text(culture, value);
}

// --- Choices -----------------------------------------------------------------------------------------------

// What the rows of a child store for their choices, ascending. Equal ones stand in the order of the buffers.
struct StoredValues {
    // Only the place of the text is kept, not the text itself, which is formatted when a lookup
    // finds the row.
    struct Place {
        Value value;
        RbBuffer buffer;
        int32_t row;
    };

    // Empty until the first collection, and compared with the child's present stamp at each
    // lookup. A difference makes the list stale.
    std::optional<Object::Stamp> stamp; // of the child when they were collected
    RbColumn column = 0;
    std::vector<Place> places = {};
};

// The rows of a field's child, with the numbers of the two columns that matter there.
struct ChildRows {
    // Without a child, or when one of the two names isn't found there, a column number stays 0 and
    // count gives no rows.
    ChildRows(Object& object, RbColumn field) : child(object.child(field)) {
        if (!child)
            return;
        const ChoiceSource& source = *object.definition().item(field).source;
        shown = child->definition().number_of(source.shown);
        stored = child->definition().number_of(source.stored);
    }

    // The other methods use the child unchecked, so they may only be asked for rows within this
    // count.
    int32_t count(RbBuffer buffer = RbBuffer::Current) const {
        return shown && stored ? child->rows().count(buffer) : 0;
    }
    Value value(int32_t row, RbBuffer buffer = RbBuffer::Current) const {
        return item_value(*child, row, stored, buffer);
    }
    // The child's own culture and format are used here, not those of the object that has the
    // field.
    Text text(int32_t row, RbBuffer buffer = RbBuffer::Current) const {
        const Value value = item_value(*child, row, shown, buffer);
        return formatted(*child->culture, child->definition().item(shown), value);
    }

    // That of the first row that stores the value. A filter takes rows from the choices, but not their texts.
    std::optional<Text> text_for(const Value& wanted) const {
        // This also covers a field without a child, so the code below can rely on having one.
        if (!count() && !count(RbBuffer::Filtered))
            return std::nullopt;
        // Values that can't be compared count as equal here, so finding a place isn't proof of a
        // match.
        const auto comes_before = [](const Value& a, const Value& b) {
            return compare(a, b).value_or(0) < 0;
        };
        // The list is kept with the child and reused until its stamp or the stored column changes.
        // Many lookups in a row thus cost one sort and a binary search each.
        StoredValues& known = child->state<StoredValues>();
        if (known.stamp != child->stamp() || known.column != stored) {
            StoredValues found = {child->stamp(), stored};
            // The current rows must come first, and the sort must be stable. If 7 is stored in
            // filtered row 1 and in current row 4, the search then finds row 4.
            for (const RbBuffer buffer : {RbBuffer::Current, RbBuffer::Filtered}) {
                for (int32_t row = 1; row <= count(buffer); ++row)
                    found.places.push_back({value(row, buffer), buffer, row});
            }
            std::ranges::stable_sort(found.places, comes_before, &StoredValues::Place::value);
            known = std::move(found);
        }
        const auto place =
            std::ranges::lower_bound(known.places, wanted, comes_before, &StoredValues::Place::value);
        // The search gives the first place that isn't smaller, which may hold a greater value:
        // looking for 5 among 3 and 8 stops at 8. Only a real match has a text.
        return place != known.places.end() && compare(place->value, wanted) == 0
                   ? std::optional(text(place->row, place->buffer))
                   : std::nullopt;
    }

    Hold child;
    RbColumn shown = 0, stored = 0;
};

// Choices store their values as text. An empty text stands for null, and one that doesn't fit the
// field's type becomes null too.
Value stored_value(const Item& field, const Choice& choice) {
    return choice.stored.empty() ? Value() : convert(choice.stored, field.type).value_or(Value());
}

} // namespace

// --- Values and their texts --------------------------------------------------------------------------------

Value item_value(Object& object, int32_t row, RbColumn column, RbBuffer buffer, bool retrieved) {
    const Rows& rows = object.rows();
    // A field is read from its row, and a row that doesn't exist gives null. Only here does
    // `retrieved` have an effect; a formula is worked out without it.
    if (object.definition().has_field(column))
        return rows.has(row, buffer) ? rows.column(column).value(rows.slot(row, buffer), retrieved) : Value();
    // Evaluating can run for a while with a reference into the definition, so the definition is
    // held until the end.
    const DefinitionPtr definition = object.kept_definition();
    const Item& item = definition->item(column);
    if (item.kind != ItemKind::Formula)
        return {};
    const int32_t level = buffer == RbBuffer::Current ? item.band.level : 0;
    // A formula outside the row band belongs to its whole group and is worked out at the group's
    // first row. In a group of rows 4 to 6, asking in row 6 gives the value of row 4. In the other
    // buffers the row stays as given, with level 0.
    if (buffer == RbBuffer::Current && item.band.kind != Band::Row)
        row = object.group_of(row, level).first; // In head and foot that is row 1.
    const std::optional<Value> value =
        evaluate(object, item.value, {.row = row, .buffer = buffer, .level = level});
    // A formula that fails, or whose result doesn't fit the item's type, looks like a null to the
    // caller.
    return value ? convert(*value, item.type, item.places).value_or(Value()) : Value();
}

// Both signs are exchanged in one pass. Two replacements in turn would mix them up where a culture
// swaps them, as de-DE does: "1,234.5" becomes "1.234,5".
Text with_signs(const Culture& culture, Text number) {
    for (char16_t& unit : number)
        unit = unit == u'.' ? culture.decimal_sign : unit == u',' ? culture.group_sign : unit;
    return number;
}

Text plain_text(const Culture& culture, const Value& value) {
    const RbType type = type_of(value);
    Text text = to_text(value);
    if (rb_is_number(type))
        return with_signs(culture, std::move(text));
    if ((type == RbType::Date || type == RbType::DateTime) && &culture != &PLAIN_CULTURE) {
        // The text starts with the date in the plain pattern, ten units long, and only these are
        // replaced. The time behind them stays: "2024-02-01 10:30:00" becomes "01.02.2024
        // 10:30:00" in de-DE.
        text.replace(0, PLAIN_CULTURE.short_date.size(),
                     shr_format_apply_date(*shr_format_compile_date(culture.short_date),
                                           unmarked(std::get<ShrDateTime>(value))));
    }
    return text;
}

// Text columns keep their figures exactly as typed; elsewhere they are made plain so that they can
// be read as numbers or dates.
Text plain_figures(const Item& item, TextView text) {
    return item.type == RbType::String ? Text(text) : shr_plain_figures(text);
}

// No value means the text can't be read, while a null value means it was empty. Callers must keep
// the two apart, since only the first is an error.
std::optional<Value> read_value(const Culture& culture, const Item& item, TextView text) {
    Text typed;
    // The view now points into `typed`, which therefore has to live until the reading is done.
    if (&culture != &PLAIN_CULTURE)
        text = typed = plain_figures(item, text);
    // Blanks are part of a text: a single space is kept in a text column but means null in a
    // number column.
    if (item.type != RbType::String)
        text = trimmed(text);
    if (text.empty())
        return Value();
    // This must come before numbers are read, which would refuse both words. Other texts in a
    // boolean column go on to be read by its type, so 1 and 0 work as well.
    if (const bool is_true = shr_names_equal(text, u"true");
        item.is_boolean && (is_true || shr_names_equal(text, u"false")))
        return int64_t{is_true};
    if (rb_is_number(item.type))
        return read_number(culture, item, text);
    return rb_is_moment(item.type) ? read_moment(culture, item, text) : Value(Text(text));
}

// The field's own choices go first, then the rows of its child, and only then the format. The
// first match decides when several choices store the same value.
Text shown_text(Object& object, RbColumn column, const Value& value) {
    const DefinitionPtr definition = object.kept_definition();
    const Item& item = definition->item(column);
    for (const Choice& choice : item.choices) {
        if (compare(value, stored_value(item, choice)) == 0)
            return choice.shown;
    }
    const std::optional<Text> chosen = ChildRows(object, column).text_for(value);
    return chosen ? *chosen : formatted(*object.culture, item, value);
}

std::vector<Choice> choices_of(Object& object, RbColumn field) {
    std::vector<Choice> choices = object.definition().item(field).choices;
    // The stored texts are rewritten in the object's culture, so that they can be read back as
    // typed text: 1.5 becomes "1,5" in de-DE.
    for (Choice& choice : choices)
        choice.stored = plain_text(*object.culture, stored_value(object.definition().item(field), choice));
    const ChildRows rows(object, field);
    // Only current rows are offered. A filtered one can still supply the text of a value already
    // stored, through shown_text.
    for (int32_t row = 1; row <= rows.count(); ++row)
        choices.push_back({rows.text(row), plain_text(*object.culture, rows.value(row))});
    return choices;
}

// A null is the affair of `needed`, and passes.
static bool passes_test(Object& object, RbColumn field, const Scope& scope) {
    const Expression test = object.definition().item(field).test;
    // The proposed values start at column `first_proposed`: for a single value the index is 0, for
    // a new row column 3 is at index 2.
    if (!test || is_null(scope.proposed[field - scope.first_proposed]))
        return true;
    // A test that can't be evaluated counts as failed, so the value is refused.
    const std::optional<Value> result = evaluate(object, test, scope);
    return result && is_true(*result);
}

bool passes_test(Object& object, int32_t row, RbColumn field, const Value& value) {
    return passes_test(object, field, {.row = row, .first_proposed = field, .proposed = {&value, 1}});
}

// The values must start with column 1 and reach at least to the tested field, as they are found by
// column number.
bool passes_test(Object& object, std::span<const Value> new_row, RbColumn field) {
    return passes_test(object, field, {.first_proposed = 1, .proposed = new_row});
}

// Fields with a start value get it converted to their type, or null if it doesn't fit. The others
// stay as the new slot has them.
Slot make_new_row(const Definition& definition, Rows& rows) {
    const Slot slot = rows.make(RbState::New);
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        if (const Item& field = definition.item(number); field.starts)
            rows.load(slot, number, convert(*field.starts, field.type).value_or(Value()));
    }
    return slot;
}

// A null gives a null value, while a type that can't be stored gives none at all. Dates and times
// are marked so that they stay distinct from a DateTime.
std::optional<Value> value_of(const FnValue& given) {
    if (given.is_null())
        return Value();
    switch (given.type()) {
    case OB_STRING: return Text(given.as<FnText>());
    case OB_CHAR: return Text(1, static_cast<char16_t>(given.cell().value));
    case OB_BOOL: return int64_t{given.as<bool>()};
    case OB_FLOAT: return given.as<float>();
    case OB_DOUBLE: return given.as<double>();
    case OB_DEC: return given.as<ShrDecimal>();
    case OB_DATE: return marked(given.as<ShrDateTime>(), RbType::Date);
    case OB_TIME: return marked(given.as<ShrDateTime>(), RbType::Time);
    case OB_DATETIME: return given.as<ShrDateTime>();
    // Fractional types have been dealt with above, so what is left of the numbers fits the one
    // whole-number type used for values.
    default: return given.is_number() ? std::optional<Value>(given.as<int64_t>()) : std::nullopt;
    }
}

// --- Positions ---------------------------------------------------------------------------------------------

namespace {

// A formula of the head or the foot can be asked for in row 1, also when there are no rows.
bool is_item(const Object& object, int32_t row, RbColumn column, RbBuffer buffer) {
    // Checked before a value is read, since item_value gives null for a missing row or item too.
    // This is how callers tell a failure from a real null.
    if (!object.definition().has(column))
        return false;
    const Item& item = object.definition().item(column);
    const bool is_overall = item.band.kind == Band::Head || item.band.kind == Band::Foot;
    return item.has_value() && (object.rows().has(row, buffer) || (is_overall && row == 1));
}

// The value is converted to the requested type. `out` is written only with RB_DONE; after a null
// or a failure it holds what it held before.
template <class T>
RbStatus get_item(Object& object, int32_t row, RbColumn column, RbBuffer buffer, bool retrieved, RbType type,
                  T* out) {
    if (!is_item(object, row, column, buffer))
        return RB_FAILED;
    Value value = item_value(object, row, column, buffer, retrieved);
    if (is_null(value))
        return RB_NULL_ITEM;
    const std::optional<T> converted = held<T>(convert(std::move(value), type));
    if (converted)
        *out = *converted;
    return converted ? RB_DONE : RB_FAILED;
}

// Gives `use` the item's text, plain or shown, and answers with what that gives. A field's own text isn't
// copied.
template <class Use>
int32_t with_text(Object& object, int32_t row, RbColumn column, RbBuffer buffer, bool retrieved, bool shown,
                  Use use) {
    if (!is_item(object, row, column, buffer))
        return RB_FAILED;
    const Rows& rows = object.rows();
    if (!shown && object.definition().has_field(column) && rows.column(column).type == RbType::String) {
        const Column& texts = rows.column(column);
        const Slot slot = rows.slot(row, buffer);
        // `use` gets a view straight into the column's storage here, so it must be done with the
        // text when it returns.
        return texts.is_null(slot, retrieved) ? RB_NULL_ITEM : use(texts.text(slot, retrieved));
    }
    const Value value = item_value(object, row, column, buffer, retrieved);
    const Text text = shown ? shown_text(object, column, value) : plain_text(*object.culture, value);
    // A format or a choice may have a text for null, which is then given out. Only a null with
    // nothing to show is reported as one.
    return is_null(value) && text.empty() ? RB_NULL_ITEM : use(text);
}

int32_t length_of(TextView text) {
    return static_cast<int32_t>(text.size());
}

// The buffer and its size are captured by value, so the result can be passed on to with_text. It
// answers RB_DONE and drops the answer of hand_over.
auto copy_into(char16_t* buffer, uint32_t size) {
    return [=](TextView text) {
        hand_over(text, buffer, size);
        return RB_DONE;
    };
}

// The address must hold exactly the C type that belongs to the column's type. Both 32-bit whole
// numbers are widened, so 4294967295 stays positive. Texts are not handled here; set_item stores
// them itself.
Value value_at(const void* address, RbType type) {
    switch (type) {
    case RbType::Number: return *static_cast<const double*>(address);
    case RbType::Decimal: return *static_cast<const ShrDecimal*>(address);
    case RbType::Real: return *static_cast<const float*>(address);
    case RbType::Long: return int64_t{*static_cast<const int32_t*>(address)};
    case RbType::ULong: return int64_t{*static_cast<const uint32_t*>(address)};
    default: return marked(*static_cast<const ShrDateTime*>(address), type);
    }
}

} // namespace

// An item that exists but has no value is reported as 0, just like an unknown name.
int32_t op::column_named(Object& object, const char16_t* name) {
    const RbColumn number = object.definition().number_of(name);
    return number && object.definition().item(number).has_value() ? number : 0;
}

RbType op::column_type(Object& object, RbColumn column) {
    return object.definition().has(column) ? object.definition().item(column).type : RbType::None;
}

// A number field is read directly, without building a value in between. Formulas, other types and
// missing rows take the general way, which also gives the right failure.
RbStatus op::item_number(Object& object, int32_t row, RbColumn column, double* value, RbBuffer buffer,
                         bool retrieved) {
    const Rows& rows = object.rows();
    // Real columns are left to the conversion because widening the float directly would give
    // 0.10000000149 for 0.1.
    if (!object.definition().has_field(column) || !rb_is_number(rows.column(column).type) ||
        rows.column(column).type == RbType::Real || !rows.has(row, buffer)) // A real 0.1 becomes 0.1.
        return get_item(object, row, column, buffer, retrieved, RbType::Number, value);
    if (rows.column(column).is_null(rows.slot(row, buffer), retrieved))
        return RB_NULL_ITEM;
    *value = rows.column(column).number(rows.slot(row, buffer), retrieved);
    return RB_DONE;
}

RbStatus op::item_decimal(Object& object, int32_t row, RbColumn column, ShrDecimal* value, RbBuffer buffer,
                          bool retrieved) {
    return get_item(object, row, column, buffer, retrieved, RbType::Decimal, value);
}

RbStatus op::item_moment(Object& object, int32_t row, RbColumn column, ShrDateTime* value, RbBuffer buffer,
                         bool retrieved) {
    // The column's own type is asked for, so nothing is converted between kinds of moment, and a
    // column of another type fails. The mark is for internal use and is taken off before the
    // caller sees the moment.
    const RbStatus status =
        get_item(object, row, column, buffer, retrieved, column_type(object, column), value);
    if (status == RB_DONE)
        *value = unmarked(*value);
    return status;
}

RbStatus op::window_moment(Object& object, int32_t row, RbColumn column, ShrDateTime* value, RbBuffer buffer,
                           bool retrieved) {
    return item_moment(object, row, column, value, buffer, retrieved);
}

// The length is counted in UTF-16 units without a terminator. An empty text gives 0, while a null
// or missing item gives its status instead of a length.
int32_t op::text_length(Object& object, int32_t row, RbColumn column, RbBuffer buffer, bool retrieved) {
    return with_text(object, row, column, buffer, retrieved, false, length_of);
}

int32_t op::unformatted_length(Object& object, int32_t row, RbColumn column, RbBuffer buffer,
                               bool retrieved) {
    return text_length(object, row, column, buffer, retrieved);
}

int32_t op::formatted_length(Object& object, int32_t row, RbColumn column, RbBuffer buffer, bool retrieved) {
    return with_text(object, row, column, buffer, retrieved, true, length_of);
}

RbStatus op::item_text(Object& object, int32_t row, RbColumn column, char16_t* text, uint32_t size,
                       RbBuffer buffer, bool retrieved) {
    return with_text(object, row, column, buffer, retrieved, false, copy_into(text, size));
}

RbStatus op::window_text(Object& object, int32_t row, RbColumn column, char16_t* text, uint32_t size,
                         RbBuffer buffer, bool retrieved) {
    return item_text(object, row, column, text, size, buffer, retrieved);
}

RbStatus op::unformatted_text(Object& object, int32_t row, RbColumn column, char16_t* text, uint32_t size,
                              RbBuffer buffer, bool retrieved) {
    return item_text(object, row, column, text, size, buffer, retrieved);
}

// Goes through the same steps as formatted_length, so a length asked for beforehand fits unless
// the item has changed in between.
RbStatus op::formatted_text(Object& object, int32_t row, RbColumn column, char16_t* text, uint32_t size,
                            RbBuffer buffer, bool retrieved) {
    return with_text(object, row, column, buffer, retrieved, true, copy_into(text, size));
}

// All three kinds of moment come as a DateTime.
int32_t op::set_item(Object& object, RbType kind, int32_t row, RbColumn column, const void* value) {
    Rows& rows = object.rows();
    // Only fields in the current buffer can be set; formulas and filtered rows are refused.
    if (!rows.has(row) || !object.definition().has_field(column))
        return RB_FAILED;
    const RbType type = rows.column(column).type;
    // Nothing is converted here: the caller's kind must match the column, because the value's
    // address is read as that type.
    if (kind != (rb_is_moment(type) ? RbType::DateTime : type))
        return RB_FAILED;
    if (value && type == RbType::String)
        rows.set_text(row, column, static_cast<const char16_t*>(value));
    else
        rows.set(row, column, value ? value_at(value, type) : Value());
    // An unfinished edit in this cell is dropped. Accepted later, it would overwrite the value
    // just set.
    if (object.cursor() == Cell{row, column})
        object.set_edit(std::nullopt);
    return 1;
}

int32_t op::set_culture(Object& object, const char16_t* name) {
    const Culture* found =
        std::ranges::find_if(CULTURES, [&](const Culture& each) { return shr_names_equal(each.name, name); });
    // An unknown name fails and leaves the culture as it was. An empty name goes back to that of
    // the user.
    if (*name && found == std::end(CULTURES))
        return RB_FAILED;
    object.culture = *name ? found : &user_culture();
    // Numbers and dates on display depend on the culture, so the view has to be told.
    if (object.view)
        object.view->definition_changed();
    return 1;
}

} // namespace rbe
