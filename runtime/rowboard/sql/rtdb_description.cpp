/*
 * Moves values between scripts, dynamic SQL statements and the parallel arrays of a dynamic
 * description area. A type array says for each position which of the value arrays holds the value
 * there, and Values turns a type and a position into the cell. Scripts set inputs, which
 * rtdb_inputs_from_description turns into parameters. For a fetch, rtdb_outputs_from_description
 * must run first to size the arrays and choose the types; rtdb_store_in_description then writes a
 * row, and the getters read it. Nothing is kept outside the area's fields.
 */
#include "rowboard/sql/rtdb_description.h"

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "numbers/enums.h"
#include "numbers/fields.h"

namespace {

using area_field = fields::dynamicdescriptionarea;
using enums::parmtype;

// The script types, by the numbers of `parmtype`.
constexpr uint16_t VALUE_TYPES[] = {OB_STRING, OB_INT,    OB_LONG,     OB_FLOAT,    OB_DOUBLE,
                                    OB_DEC,    OB_STRING, OB_BOOL,     OB_UINT,     OB_ULONG,
                                    OB_DATE,   OB_TIME,   OB_DATETIME, OB_LONGLONG, OB_BYTE};

// The number must lie within the table; type_at checks this for numbers that come from an area.
uint16_t value_type(parmtype type) {
    return VALUE_TYPES[static_cast<uint16_t>(type)];
}

parmtype parmtype_of_value(uint16_t type) {
    // String stands in the table twice, at 0 for an unknown type and at 6. The search skips the
    // first, so a string gives 6 and never the unknown type.
    const auto* found = std::find(VALUE_TYPES + 1, std::end(VALUE_TYPES), type);
    return found == std::end(VALUE_TYPES) ? parmtype::typeunknown : parmtype(found - VALUE_TYPES);
}

parmtype described_as(DBI_TYPE type) {
    switch (type) {
    case DBI_DOUBLE:
    case DBI_FLOAT: return parmtype::typedouble;
    case DBI_DECIMAL: return parmtype::typedecimal;
    case DBI_PROCEDURE_LONG:
    case DBI_LONG: return parmtype::typelong;
    case DBI_INTEGER: return parmtype::typeinteger;
    case DBI_DATE: return parmtype::typedate;
    case DBI_TIME: return parmtype::typetime;
    case DBI_DATETIME: return parmtype::typedatetime;
    case DBI_BYTE: return parmtype::typebyte;
    case DBI_BOOLEAN: return parmtype::typeboolean;
    case DBI_UINT: return parmtype::typeuint;
    case DBI_ULONG: return parmtype::typeulong;
    case DBI_REAL: return parmtype::typereal;
    // Whatever has no case here, such as money or a longlong, is described as a string.
    default: return parmtype::typestring;
    }
}

// FETCH knows more types than DESCRIBE, and writes them anew.
parmtype fetched_as(DBI_TYPE type) {
    // A float is thus described as a double but fetched as a decimal.
    if (type == DBI_FLOAT || type == DBI_MONEY)
        return parmtype::typedecimal;
    return type == DBI_LONGLONG ? parmtype::typelonglong : described_as(type);
}

// The inputs or the outputs of an area: the field with their count, that with their types, and then one for
// each type. Positions count from 1.
class Values {
public:
    static Values inputs(COB_THIS* ctx, OB_OBJECT* area) { return {ctx, area, area_field::inparmtype}; }
    static Values outputs(COB_THIS* ctx, OB_OBJECT* area) { return {ctx, area, area_field::outparmtype}; }

    // Tells how many elements the array for this type has, whatever the types at the positions
    // are.
    uint32_t size(parmtype type) const {
        const OB_NARRAY* values = array(array_field(type));
        return values ? values->used() : 0;
    }

    // Both give nothing for an element that isn't there.
    std::optional<parmtype> type_at(int32_t position) const {
        const OBDATA* cell = element(types_field_, position);
        // A script can write any number into the type array, so only 0 to 14 pass; value_type can
        // then index its table with the result.
        const bool is_type = cell && static_cast<uint16_t>(cell->value) < std::size(VALUE_TYPES);
        return is_type ? std::optional(FnValue(ctx_, cell).as<parmtype>()) : std::nullopt;
    }
    std::optional<FnValue> value_at(parmtype type, int32_t position) const {
        const OBDATA* cell = element(array_field(type), position);
        return cell ? std::optional(FnValue(ctx_, cell)) : std::nullopt;
    }

    // The arrays grow to the position.
    void set_type(int32_t position, parmtype type) const {
        if (OBDATA* cell = made_element(types_field_, position)) {
            cell->value = static_cast<uint16_t>(type);
            // The value is written straight into the cell, so a null mark left there must be taken
            // off by hand.
            cell->flags &= ~OB_NULL;
        }
    }
    bool set_value(parmtype type, int32_t position, const DbValue& value) const {
        OBDATA* cell = made_element(array_field(type), position);
        // False means either that no cell could be had or that storing failed.
        return cell && rtdb_store_in_cell(ctx_, cell, value);
    }

    void reset_types(uint32_t count) const {
        // The count lies in the field just before the types, and both must change together.
        ob_set_int_field(ctx_, area_, types_field_ - 1, static_cast<int32_t>(count));
        reset(types_field_, count);
    }
    // The arrays of longlongs and bytes keep their size.
    void reset_values(uint32_t count) const {
        // Relies on the fields lying in the order of the type numbers, from integer to datetime
        // without a gap.
        for (uint32_t i = array_field(parmtype::typeinteger); i <= array_field(parmtype::typedatetime); ++i)
            reset(i, count);
    }

private:
    Values(COB_THIS* ctx, OB_OBJECT* area, uint32_t types_field)
        : ctx_(ctx), area_(area), types_field_(types_field) {}

    uint32_t array_field(parmtype type) const {
        // An unknown type shares the array of strings, just as value_type gives string for it.
        // With the types in field n, integers are in n + 1 and strings in n + 6.
        return types_field_ +
               static_cast<uint16_t>(type == parmtype::typeunknown ? parmtype::typestring : type);
    }
    OB_NARRAY* array(uint32_t number) const {
        return FnValue(ctx_, ob_get_field_data(ctx_, area_, number)).as<OB_NARRAY*>();
    }
    const OBDATA* element(uint32_t number, int32_t position) const {
        const OB_NARRAY* values = array(number);
        // The lower bound is tested while the position is still signed, so zero and negative
        // positions fail before the cast.
        const bool exists = values && position >= 1 && static_cast<uint32_t>(position) <= values->used();
        return exists ? ob_narray_cell(values, position - 1) : nullptr;
    }
    OBDATA* made_element(uint32_t number, int32_t position) const {
        OB_NARRAY* values = array(number);
        // The position goes on as it is, counted from 1, whereas ob_narray_cell above counts from
        // 0.
        return values ? ob_array_item(ctx_, values, position) : nullptr;
    }
    void reset(uint32_t number, uint32_t count) const {
        // An area without this field is passed over.
        if (OBDATA* cell = ob_get_field_data(ctx_, area_, number))
            ot_reset_array(ctx_, cell, count);
    }

    COB_THIS* ctx_;
    OB_OBJECT* area_;
    uint32_t types_field_;
};

// --- What scripts call -------------------------------------------------------------------------------------

int16_t set_dynamic_parm(COB_THIS* ctx, FnThis area, int16_t position, FnNullable<FnValue> given) {
    const Values inputs = Values::inputs(ctx, area.instance);
    // The array of integers serves as the measure of how many inputs there are, so a position past
    // the described count is refused and the arrays don't grow.
    if (!inputs.value_at(parmtype::typeinteger, position) || given.value.cell().is_array())
        return -1;
    const parmtype type = parmtype_of_value(given.value.type());
    // The type is written even when it is unknown or the store below fails; the script gets -1,
    // but the position has lost its former type.
    inputs.set_type(position, type);
    const bool is_stored = type != parmtype::typeunknown &&
                           inputs.set_value(type, position, rtdb_read(given.value, value_type(type)));
    return is_stored ? 1 : -1;
}

// A position without a value gives zero, and so does a value that is no number.
template <class Number>
FnNullable<Number> get_dynamic_number(COB_THIS* ctx, FnThis area, int16_t position) {
    const Values outputs = Values::outputs(ctx, area.instance);
    const std::optional<parmtype> type = outputs.type_at(position);
    const std::optional<FnValue> value = type ? outputs.value_at(*type, position) : std::nullopt;
    // A boolean isn't a number, so true becomes the integer 1 here. Everything else gives 0, and
    // this node is used only when the value is no number.
    const OBDATA truth = ob_node(value && value->type() == OB_BOOL && value->as<bool>(), OB_NEW_WORD, OB_INT);
    return {(value && value->is_number() ? *value : FnValue(ctx, &truth)).as<Number>(),
            value && value->is_null()};
}

FnNullable<FnText> get_dynamic_string(COB_THIS* ctx, FnThis area, int16_t position) {
    // Reads the array of strings without looking at the position's type, so a position of another
    // type gives what that array holds there.
    const std::optional<FnValue> value =
        Values::outputs(ctx, area.instance).value_at(parmtype::typestring, position);
    return {value ? value->as<FnText>() : u"", value && value->is_null()};
}

template <OB_VALUE_TYPE TYPE>
FnNullable<FnMoment<TYPE>> get_dynamic_moment(COB_THIS* ctx, FnThis area, int16_t position) {
    const Values outputs = Values::outputs(ctx, area.instance);
    // TYPE picks the array. The test below only asks that the position has some valid type, not
    // that it is this one.
    const std::optional<FnValue> value = outputs.value_at(parmtype_of_value(TYPE), position);
    // A position that isn't there gives midnight of 1 January 1900, and it isn't null.
    if (!outputs.type_at(position) || !value)
        return {{shr_datetime_set(1900, 1, 1, 0, 0, 0, 0)}, false};
    const ShrDateTime moment = value->as<ShrDateTime>();
    // Dates and times on their own pass through db_marked_date or db_marked_time; a datetime goes
    // back as it was read.
    return {{TYPE == OB_DATE   ? db_marked_date(moment)
             : TYPE == OB_TIME ? db_marked_time(moment)
                               : moment},
            value->is_null()};
}

} // namespace

// --- For dynamic statements --------------------------------------------------------------------------------

std::optional<DBI_PARAMS> rtdb_inputs_from_description(COB_THIS* ctx, OB_OBJECT* area) {
    const Values inputs = Values::inputs(ctx, area);
    // The count comes from the area's field and not from the array sizes, so each position must be
    // checked against the arrays.
    const int32_t count = ob_get_int_field(ctx, area, area_field::numinputs);
    DBI_PARAMS parameters;
    for (int32_t position = 1; position <= count; ++position) {
        const std::optional<parmtype> type = inputs.type_at(position);
        const std::optional<FnValue> value = type ? inputs.value_at(*type, position) : std::nullopt;
        // One position without a valid type or a value fails the whole set; no shorter list is
        // given.
        if (!value)
            return std::nullopt;
        parameters.push_back(rtdb_parameter(*value, value_type(*type)));
    }
    // With a count of 0 the loop doesn't run and the list is empty but valid, while a negative
    // count counts as a failure.
    return count < 0 ? std::nullopt : std::optional(std::move(parameters));
}

void rtdb_describe_inputs(COB_THIS* ctx, OB_OBJECT* area, uint32_t count) {
    const Values inputs = Values::inputs(ctx, area);
    // Sizes the array of integers too, by which set_dynamic_parm later judges positions.
    inputs.reset_values(count);
    inputs.reset_types(count);
}

void rtdb_describe_outputs(COB_THIS* ctx, OB_OBJECT* area, const DBI_DESCRIPTIONS& columns) {
    const Values outputs = Values::outputs(ctx, area);
    outputs.reset_values(columns.size());
    outputs.reset_types(columns.size());
    // DESCRIBE fills in types only; the values come with a fetch.
    for (int32_t position = 1; const DBI_DESCRIPTION& column : columns)
        outputs.set_type(position++, described_as(column.type));
}

void rtdb_outputs_from_description(COB_THIS* ctx, OB_OBJECT* area, std::span<const DBI_TYPE> types,
                                   std::span<DBI_COLUMN> items) {
    const Values outputs = Values::outputs(ctx, area);
    // Arrays that already fit are kept, so fetching row after row doesn't reset them. The array of
    // integers speaks for the others.
    if (outputs.size(parmtype::typeinteger) != types.size())
        outputs.reset_values(types.size());
    outputs.reset_types(types.size());
    for (size_t i = 0; i < types.size(); ++i) {
        outputs.set_type(i + 1, fetched_as(types[i]));
        // The column is asked for in the type that its array holds: money becomes a decimal both
        // here and in the area. The items must be at least as many as the types.
        items[i].type = *rtdb_type_code(value_type(fetched_as(types[i])));
    }
}

void rtdb_store_in_description(COB_THIS* ctx, OB_OBJECT* area, std::span<const DBI_TYPE> types,
                               std::span<const DBI_COLUMN> row) {
    for (size_t i = 0; i < types.size(); ++i) {
        // Uses the same mapping as rtdb_outputs_from_description, so a value lands in the array
        // that its type names. The first failure ends the row, and later columns keep their former
        // values.
        if (!Values::outputs(ctx, area).set_value(fetched_as(types[i]), i + 1, row[i].value))
            return;
    }
}

// --- Built-in functions ------------------------------------------------------------------------------------

uint32_t fnSetDynamicParm(COB_THIS* ctx, uint32_t) {
    // The count that arrives isn't used; fn_call gets the typed function and the context.
    return fn_call(ctx, set_dynamic_parm);
}

uint32_t fnGetDynamicNumber(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_dynamic_number<double>);
}

uint32_t fnGetDynamicDecimal(COB_THIS* ctx, uint32_t) {
    // Shares its code with the double version but reads the value as a decimal, without a step
    // through double.
    return fn_call(ctx, get_dynamic_number<ShrDecimal>);
}

uint32_t fnGetDynamicString(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_dynamic_string);
}

uint32_t fnGetDynamicDate(COB_THIS* ctx, uint32_t) {
    // Dates, times and datetimes differ only in the template argument, which picks both the array
    // and the form of the result.
    return fn_call(ctx, get_dynamic_moment<OB_DATE>);
}

uint32_t fnGetDynamicTime(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_dynamic_moment<OB_TIME>);
}

uint32_t fnGetDynamicDateTime(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_dynamic_moment<OB_DATETIME>);
}
