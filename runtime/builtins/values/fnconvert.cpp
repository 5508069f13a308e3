// Values of any type made into numbers, dates and times. What can't be converted raises no error: it gives 0,
// the first day of 1900, midnight, or a null date-time.
#include "builtins/values/fnblob.h"
#include "builtins/values/fnshort.h"
#include "engine/operators/otoperator.h"
#include "shr/values/shr_scan.h"

// --- Numbers -----------------------------------------------------------------------------------------------

// The first bytes, as they stand.
template <class T>
static std::optional<T> from_raw_bytes(FnBytes bytes) {
    // Too few bytes give nothing rather than a value filled up with zeros. Bytes beyond the size
    // of T are ignored.
    if (bytes.size() < sizeof(T))
        return std::nullopt;
    T value;
    // Bytes of a blob need not be aligned for T, so they are copied instead of being read through
    // a cast pointer.
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

template <class Number>
static Number from_text(FnText text) {
    // A small whole number such as "42" skips the checks and the full scan below. Decimals are
    // left out, since this way leads through a double.
    if constexpr (!ot_is_decimal<Number>) {
        if (const std::optional<int32_t> whole = shr_small_whole(text))
            return ot_convert_number<Number>(static_cast<double>(*whole));
    }
    constexpr size_t LONGEST = 100;
    Number number = OT_ZERO<Number>;
    // A text that is too long or no number gives zero. The length is tested first, so a very long
    // text isn't scanned.
    if (text.size() > LONGEST || !shr_is_number_text(text))
        return number;
    // A text that looks like a number but doesn't go into a decimal gives the null decimal, not
    // the zero of the other failures.
    if constexpr (ot_is_decimal<Number>)
        return shr_dec_from_text(&number, text.data()) ? number : SHR_DEC_NULL;
    else if constexpr (std::same_as<Number, int64_t>) {
        ShrDecimal exact; // A spreadsheet writes large numbers as "1.5E+11".
        // Only a text with an exponent takes the way through the decimal: "1.5E+11" becomes
        // 150000000000 without the rounding of a double. If the decimal can't be made, the text is
        // read directly, like one without an exponent.
        return text.find_first_of(u"eE") != text.npos && shr_dec_from_text(&exact, text.data())
                   ? shr_dec_to_longlong(exact)
                   : shr_text_to_longlong(text);
    } else
        return ot_convert_number<Number>(shr_text_to_double(text));
}

template <class Number>
static Number to_number(FnValue value) {
    // Text is parsed and a blob is read as raw memory, so the same digits give different numbers
    // in the two. A blob shorter than the number gives zero; for the rest the conversion of
    // FnValue decides.
    if (value.type() == OB_STRING)
        return from_text<Number>(value.as<FnText>());
    if (value.type() == OB_BINARY)
        return from_raw_bytes<Number>(value.as<FnBytes>()).value_or(OT_ZERO<Number>);
    return value.as<Number>();
}

uint32_t fnByte(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<uint8_t>);
}

uint32_t fnInteger(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<int16_t>);
}

uint32_t fnLong(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<int32_t>);
}

uint32_t fnLonglong(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<int64_t>);
}

uint32_t fnReal(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<float>);
}

uint32_t fnDouble(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<double>);
}

uint32_t fnDec(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, to_number<ShrDecimal>);
}

uint32_t fnLong2(COB_THIS* ctx, uint32_t) {
    return fn_call(
        ctx, [](uint16_t low, uint16_t high) { return static_cast<int32_t>(uint32_t{high} << 16 | low); });
}

uint32_t fnLonglong2(COB_THIS* ctx, uint32_t) {
    // Widening comes first here too, as shifting a 32-bit value by 32 is undefined. Low 1 and high
    // 2 give 8589934593.
    return fn_call(
        ctx, [](uint32_t low, uint32_t high) { return static_cast<int64_t>(uint64_t{high} << 32 | low); });
}

// --- Dates and times ---------------------------------------------------------------------------------------

constexpr ShrDateTime EMPTY_DATE = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);
// All parts are zero, the day included, so this serves as a time and as the clock part of a date,
// but is no date itself.
constexpr ShrDateTime MIDNIGHT = {};

static ShrDateTime joined(const ShrDateTime& date, const ShrDateTime& time) {
    // The initializers follow the order of the record's members, with the microsecond in front, so
    // they must change together with ShrDateTime.
    return {time.microsecond, date.year_from_1900, date.month_from_0, date.day,
            time.hour,        time.minute,         time.second,       0};
}

// A blob holds the text of a date-time or a time, or else the record itself. No parts are taken away.
static std::optional<ShrDateTime> from_blob(FnBytes bytes) {
    // The size of the record is required even when the blob holds text, and a shorter blob gives
    // nothing. The raw record is the last choice, since nearly any bytes would pass for one; text
    // is tried first.
    const std::optional<ShrDateTime> raw = from_raw_bytes<ShrDateTime>(bytes);
    if (!raw)
        return std::nullopt;
    const std::u16string text = fn_decode_blob(bytes, OT_UTF16LE);
    if (const auto moment = shr_datetime_parse_ex(text, SHR_DATETIME))
        return moment;
    const auto time = shr_datetime_parse_ex(text, SHR_TIME);
    // A time alone gets the first day of 1900, so the result has a date whatever kind was asked
    // for.
    return time ? joined(EMPTY_DATE, *time) : raw;
}

static std::optional<ShrDateTime> to_moment(const FnValue& value, ShrMomentKind kind) {
    // Only a full date-time is read by the plain parser. Dates and times go to the other one, and
    // the kind tells it which is wanted.
    if (value.type() == OB_STRING)
        return (kind == SHR_DATETIME ? shr_datetime_parse : shr_datetime_parse_ex)(value.as<FnText>(), kind);
    if (!value.is_moment())
        return from_blob(value.as<FnBytes>());
    const auto moment = value.as<ShrDateTime>();
    if (kind == SHR_TIME)
        return joined({}, moment);
    // Of the times only that of the clock has a day.
    const bool has_date = kind == SHR_DATE ? moment.day != 0 : value.type() != OB_TIME;
    const bool has_time = kind == SHR_DATETIME && value.type() != OB_DATE;
    // Missing halves are filled in: a time made into a date-time becomes that time on the first
    // day of 1900, and a date becomes midnight of that day.
    return joined(has_date ? moment : EMPTY_DATE, has_time ? moment : MIDNIGHT);
}

constexpr auto to_date = [](FnValue value) {
    return FnDate{to_moment(value, SHR_DATE).value_or(EMPTY_DATE)};
};
constexpr auto date_of_parts = [](int16_t year, FnNullable<int16_t> month, FnNullable<int16_t> day) {
    // The parts are checked together, so 30 February gives the first day of 1900 and isn't moved
    // into March.
    const bool valid = shr_date_is_valid(year, month.value, day.value);
    return FnDate{valid ? shr_datetime_set(year, month.value, day.value, 0, 0, 0, 0) : EMPTY_DATE};
};
constexpr auto to_time = [](FnValue value) {
    return FnTime{to_moment(value, SHR_TIME).value_or(MIDNIGHT)};
};
// The fraction has two ways to be absent: not passed at all, which counts as 0, or passed as null,
// which makes the whole time midnight like a null minute or second.
constexpr auto time_of_parts = [](int32_t hour, FnNullable<int16_t> minute, FnNullable<int16_t> second,
                                  std::optional<FnNullable<int32_t>> fraction) -> FnTime {
    const int32_t microsecond = fraction ? fraction->value : 0;
    if (minute.null || second.null || (fraction && fraction->null) ||
        !shr_time_is_valid(hour, minute.value, second.value, microsecond))
        return {MIDNIGHT};
    return {shr_datetime_set(0, 0, 0, hour, minute.value, second.value, microsecond)};
};
constexpr auto to_datetime = [](FnValue value) {
    const std::optional<ShrDateTime> moment = to_moment(value, SHR_DATETIME);
    // There is no substitute value here: what can't be read becomes null, unlike in to_date and
    // to_time.
    return moment ? std::optional(FnDateTime{*moment}) : std::nullopt;
};
constexpr auto datetime_of_parts = [](ShrDateTime date, ShrDateTime time) {
    // The clock of the first argument and the day of the second are dropped.
    return FnDateTime{joined(date, time)};
};

uint32_t fnDate(COB_THIS* ctx, uint32_t count) {
    // The number of arguments alone chooses between converting one value and joining parts.
    return count == 1 ? fn_call(ctx, to_date) : fn_call(ctx, date_of_parts);
}

uint32_t fnTime(COB_THIS* ctx, uint32_t count) {
    return count == 1 ? fn_call(ctx, to_time) : fn_call(ctx, time_of_parts);
}

uint32_t fnDateTime(COB_THIS* ctx, uint32_t count) {
    return count == 1 ? fn_call(ctx, to_datetime) : fn_call(ctx, datetime_of_parts);
}

// The conversions are named lambdas so that their types can be passed here. The short road then
// runs the same code as fn_call, and a change to a lambda reaches both.
template <class OfValue, class OfParts>
static bool make_moment(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count,
                        OB_VALUE_SLOT* result) {
    return (count == 1 ? fn_short<OfValue> : fn_short<OfParts>)(ctx, arguments, count, result);
}

KX_SHORT_FUNCTION fn_short_to_moments(KX_BUILTIN_FUNCTION function) {
    return function == fnDate       ? make_moment<decltype(to_date), decltype(date_of_parts)>
           : function == fnTime     ? make_moment<decltype(to_time), decltype(time_of_parts)>
           : function == fnDateTime ? make_moment<decltype(to_datetime), decltype(datetime_of_parts)>
                                    : nullptr;
}
