// The script functions that read and set items.
#include "rowboard/fnrbcall.h"

#include <cmath>
#include <limits>

namespace {

// The script's arguments for one item, bundled so that the getters below can pass them to the
// engine in whatever order a call needs.
struct Item {
    RbHandle object;
    int32_t row;
    RbColumn column;
    RbBuffer buffer;
    bool retrieved;
};

// `get` has the item and its type, and gives a result that is empty for a null. Without an engine object
// there is no such column, so the result is null too.
template <class Result>
uint32_t get_item(COB_THIS* ctx, auto get) {
    // The column's type is fetched here once, before `get` runs, so each getter can judge it
    // before it asks for the value.
    return fn_rb_call(ctx, std::nullopt,
                      [&](RbHandle object, int32_t row, RbColumn column, RbBuffer buffer,
                          bool retrieved) -> std::optional<Result> {
                          return get(Item{object, row, column, buffer, retrieved},
                                     fn_rb(rbpos::column_type, object, column));
                      });
}

// A column that doesn't exist has no type, and is an error of its own.
bool has_the_type(COB_THIS* ctx, RbType type, bool is_accepted) {
    // Hands back is_accepted unchanged, so the check can stand in a chain of conditions.
    if (!is_accepted)
        rt_error(ctx, type == RbType::None ? uint32_t{errors::bad_row_or_column}
                                           : uint32_t{errors::column_type_mismatch});
    return is_accepted;
}

// There are three outcomes: a finished call has a value, a null item has none but raises nothing,
// and any other status raises the error.
bool has_value(COB_THIS* ctx, RbStatus status) {
    if (status != RB_DONE && status != RB_NULL_ITEM)
        rt_error(ctx, errors::bad_row_or_column);
    return status == RB_DONE;
}

// The engine writes straight into `value`, so Result must be the type that this position fills in.
template <class Result, class Position>
uint32_t get_value(COB_THIS* ctx, Position position, Result preset, auto accepts) {
    return get_item<Result>(ctx, [&](const Item& at, RbType type) {
        Result value = preset;
        // The type is checked first, and the && keeps the engine from writing a value of the wrong
        // kind. It also means that a wrong type raises one error, not two.
        const bool found =
            has_the_type(ctx, type, accepts(type)) &&
            has_value(ctx, fn_rb(position, at.object, at.row, at.column, &value, at.buffer, at.retrieved));
        // When nothing is found the script gets null, never the preset.
        return found ? std::optional(value) : std::nullopt;
    });
}

// The type must match exactly, so asking for the date of a DateTime column is a mismatch. All
// three kinds share one engine call and differ only in the Moment it fills.
template <class Moment>
uint32_t get_moment(COB_THIS* ctx, RbType wanted) {
    return get_value(ctx, rbpos::item_moment, Moment{}, [&](RbType type) { return type == wanted; });
}

// A lenient function raises nothing, and gives the empty text in place of that.
template <class Measure, class Fetch>
uint32_t get_text(COB_THIS* ctx, Measure measure, Fetch fetch, bool is_lenient) {
    return get_item<FnNewText>(ctx, [&](const Item& at, RbType type) -> std::optional<FnNewText> {
        // has_the_type is called with false just to raise the error. A strict function therefore
        // raises and still gives the empty text, not a null.
        if (type != RbType::String && (is_lenient || !has_the_type(ctx, type, false)))
            return fn_new_text(ctx, 0);
        const int32_t length = fn_rb(measure, at.object, at.row, at.column, at.buffer, at.retrieved);
        // A null item gives null in both manners. Another negative length is an error and a null
        // for a strict function, while a lenient one goes on to fn_rb_text with it.
        if (length == RB_NULL_ITEM || (length < 0 && !is_lenient && !has_value(ctx, length)))
            return std::nullopt;
        // The text is fetched with the same item, buffer and flag as it was measured with, so that
        // the length fits.
        return fn_rb_text(ctx, length, [&](char16_t* text, uint32_t size) {
            return fn_rb(fetch, at.object, at.row, at.column, text, size, at.buffer, at.retrieved);
        });
    });
}

// A fraction is cut off, but a number that the column can't hold isn't taken for another one.
template <class Whole>
bool is_within(const FnValue& value) {
    // For int32_t, 2147483647.9 is cut to 2147483647 and fits, but 2147483648 doesn't. For
    // uint32_t, -0.5 is cut to zero and fits, but -1 doesn't.
    const double whole = std::trunc(value.as<double>());
    return value.is_number() && whole >= std::numeric_limits<Whole>::min() &&
           whole <= std::numeric_limits<Whole>::max();
}

// The date of today has the time of the clock behind it.
ShrDateTime moment_of(const FnValue& value) {
    // Only the day of a date is kept: today at 14:30 becomes today at 00:00. Times and full
    // moments pass unchanged.
    const auto moment = value.as<ShrDateTime>();
    return value.type() == OB_DATE ? shr_datetime_set(moment.year(), moment.month(), moment.day, 0, 0, 0, 0)
                                   : moment;
}

// A null that has no type suits every column.
int32_t set_item(RbHandle object, int32_t row, RbColumn column, FnValue value) {
    // The engine takes an address. `held` is a copy that lives until the call returns, so its
    // address is good for that long.
    const auto pass = [&]<class T>(RbType kind, bool suits, T held) {
        const void* address = &held;
        // A text is already an address, so it goes as it is; the address of the pointer would be
        // wrong.
        if constexpr (std::is_pointer_v<T>)
            address = held;
        const bool has_no_type = value.is_null() && !value.cell().is_array() &&
                                 (value.type() == OB_VOID || value.type() == OB_ANY);
        // The engine learns of a null by a null address. A null that has a type must still suit
        // the column, so a null date is refused by a Long column.
        return suits || has_no_type
                   ? fn_rb(rbpos::set_item, object, kind, row, column, value.is_null() ? nullptr : address)
                   : RB_FAILED;
    };
    switch (const RbType type = fn_rb(rbpos::column_type, object, column)) {
    case RbType::String: return pass(type, value.type() == OB_STRING, value.as<const char16_t*>());
    case RbType::Number: return pass(type, value.is_number(), value.as<double>());
    case RbType::Decimal: return pass(type, value.is_number(), value.as<ShrDecimal>());
    case RbType::Real: return pass(type, value.is_number(), value.as<float>());
    case RbType::Long: return pass(type, is_within<int32_t>(value), value.as<int32_t>());
    case RbType::ULong: return pass(type, is_within<uint32_t>(value), value.as<uint32_t>());
    // All three are sent as DateTime, because moment_of gives a full ShrDateTime whichever the
    // column is.
    case RbType::DateTime:
    case RbType::Date:
    case RbType::Time: return pass(RbType::DateTime, value.is_moment(), moment_of(value));
    // A column that doesn't exist ends here too, and the engine isn't asked to set anything.
    default: return RB_FAILED;
    }
}

} // namespace

// The only lenient one of the three: a column that isn't text gives the empty text and no error.
uint32_t fnGetItemString(COB_THIS* ctx, uint32_t) {
    return get_text(ctx, rbpos::text_length, rbpos::item_text, true);
}

uint32_t fnGetItemUnformattedString(COB_THIS* ctx, uint32_t) {
    return get_text(ctx, rbpos::unformatted_length, rbpos::unformatted_text, false);
}

uint32_t fnGetItemFormattedString(COB_THIS* ctx, uint32_t) {
    return get_text(ctx, rbpos::formatted_length, rbpos::formatted_text, false);
}

uint32_t fnGetItemNumber(COB_THIS* ctx, uint32_t) {
    // The -1.0 only fills the variable before the engine writes; a failed call gives null.
    return get_value(ctx, rbpos::item_number, -1.0, rb_is_number);
}

uint32_t fnGetItemDecimal(COB_THIS* ctx, uint32_t) {
    return get_value(ctx, rbpos::item_decimal, SHR_DEC_NULL, rb_is_number);
}

uint32_t fnGetItemDate(COB_THIS* ctx, uint32_t) {
    return get_moment<FnDate>(ctx, RbType::Date);
}

uint32_t fnGetItemTime(COB_THIS* ctx, uint32_t) {
    return get_moment<FnTime>(ctx, RbType::Time);
}

uint32_t fnGetItemDateTime(COB_THIS* ctx, uint32_t) {
    return get_moment<FnDateTime>(ctx, RbType::DateTime);
}

uint32_t fnrbSetItem(COB_THIS* ctx, uint32_t) {
    // The value is wrapped in FnNullable because a null is a proper value to set here and has to
    // get as far as set_item.
    return fn_rb_call(
        ctx, -1, [](RbHandle object, int32_t row, RbColumn column, FnNullable<FnValue> value) -> int16_t {
            return fn_rb_sign(set_item(object, row, column, value.value));
        });
}
