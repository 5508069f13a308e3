#include "com/com_variant.h"

#include "com/com_array.h"
#include "com/com_dispatch.h"
#include "com/values/com_place.h"

#include <algorithm>
#include <cmath>

size_t com_type_size(uint16_t type) {
    if (type & VT_ARRAY)
        return com_type_size(type & ~VT_ARRAY) ? sizeof(ComArray*) : 0;
    // clang-format off
    switch (type) {
    case VT_I1: case VT_UI1: return 1;
    case VT_I2: case VT_UI2: case VT_BOOL: return 2;
    case VT_I4: case VT_UI4: case VT_INT: case VT_UINT: case VT_ERROR: case VT_R4: return 4;
    case VT_I8: case VT_UI8: case VT_CY: case VT_R8: case VT_DATE: return 8;
    case VT_BSTR: case VT_DISPATCH: case VT_UNKNOWN: return sizeof(void*);
    case VT_DECIMAL: case VT_VARIANT: return sizeof(ComVariant);
    default: return 0;
    }
    // clang-format on
}

ComVariant com_variant(int32_t number) {
    return com_read_place(&number, VT_I4);
}

ComVariant com_variant(double number) {
    return com_read_place(&number, VT_R8);
}

ComVariant com_variant(std::u16string_view text) {
    const ComText made = com_text_make(text);
    return made ? com_read_place(&made, VT_BSTR) : ComVariant();
}

ComVariant com_variant(IDispatch* object) {
    if (object)
        object->AddRef();
    return com_read_place(&object, VT_DISPATCH);
}

ComVariant com_variant_bool(bool truth) {
    const int16_t value = truth ? COM_TRUE : 0;
    return com_read_place(&value, VT_BOOL);
}

ComVariant com_variant_reference(uint16_t type, void* place) {
    return {.type = static_cast<uint16_t>(type | VT_BYREF), .reference = place};
}

static bool holds_object(const ComVariant& variant) {
    return (variant.type == VT_UNKNOWN || variant.type == VT_DISPATCH) && variant.unknown;
}

static bool holds_array(const ComVariant& variant) {
    return (variant.type & (VT_ARRAY | VT_BYREF)) == VT_ARRAY && variant.array;
}

int32_t com_variant_clear(ComVariant* variant) {
    if (holds_array(*variant)) {
        if (const int32_t result = com_array_destroy(variant->array); result < 0)
            return result;
    }
    const ComVariant old = std::exchange(*variant, {});
    if (old.type == VT_BSTR)
        com_text_free(old.text);
    else if (holds_object(old))
        std::ignore = com_guarded([&] { return old.unknown->Release(); });
    return S_OK;
}

int32_t com_variant_copy(ComVariant* to, const ComVariant& from) {
    ComVariant copy = from;
    if (from.type == VT_BSTR && from.text) {
        copy.text = com_text_make(com_text_view(from.text));
        if (!copy.text)
            return E_OUTOFMEMORY;
    } else if (holds_array(from)) {
        copy.array = com_array_copy(from.array);
        if (!copy.array)
            return E_OUTOFMEMORY;
    } else if (holds_object(from)) {
        from.unknown->AddRef();
    }
    ComValue owned(copy);
    const int32_t result = com_variant_clear(to);
    if (result >= 0)
        *to = owned.release();
    return result;
}

ComVariant com_variant_value(const ComVariant& variant) {
    constexpr int MOST_REFERENCES = 8; // More are taken for a ring.
    ComVariant value = variant;
    for (int followed = 0; value.type & VT_BYREF; ++followed) {
        if (!value.reference || followed == MOST_REFERENCES)
            return {};
        value = com_read_place(value.reference, value.type & ~VT_BYREF);
    }
    return value;
}

int32_t com_variant_store(const ComVariant& to, const ComVariant& from) {
    if (!(to.type & VT_BYREF) || !to.reference)
        return E_INVALIDARG;
    // A variant that is itself a reference stands for the variable behind it.
    const bool is_indirect = to.type == (VT_BYREF | VT_VARIANT) && to.variant->type & VT_BYREF;
    const ComVariant target = is_indirect ? *to.variant : to;
    const uint16_t type = target.type & ~VT_BYREF;
    if (!target.reference)
        return E_INVALIDARG;
    ComVariant value = com_read_place(target.reference, type);
    const int32_t result = com_variant_change(&value, from, type);
    if (result >= 0)
        com_write_place(target.reference, type, value);
    return result;
}

// --- Decimals ----------------------------------------------------------------------------------------------

constexpr uint8_t MOST_PLACES = 28;
constexpr uint8_t NEGATIVE = 0x80;
constexpr size_t DECIMAL_BYTES = 12;

ShrDecimal com_decimal_of(const ComVariant& decimal) {
    ShrDecimal value = {{}, (decimal.sign & NEGATIVE) != 0, decimal.scale};
    std::memcpy(value.magnitude, &decimal.ui8, sizeof decimal.ui8);
    std::memcpy(value.magnitude + sizeof decimal.ui8, &decimal.high, sizeof decimal.high);
    return value;
}

std::optional<ComVariant> com_variant_decimal(ShrDecimal value) {
    for (int places = std::min(value.scale, MOST_PLACES); places >= 0; --places) {
        ShrDecimal rounded = value;
        shr_dec_round(&rounded, places);
        if (std::any_of(rounded.magnitude + DECIMAL_BYTES, std::end(rounded.magnitude), std::identity()))
            continue;
        ComVariant decimal = {VT_DECIMAL, rounded.scale, rounded.negative ? NEGATIVE : uint8_t{0}, 0, {}};
        std::memcpy(&decimal.ui8, rounded.magnitude, sizeof decimal.ui8);
        std::memcpy(&decimal.high, rounded.magnitude + sizeof decimal.ui8, sizeof decimal.high);
        return decimal;
    }
    return std::nullopt;
}

// --- Dates -------------------------------------------------------------------------------------------------

constexpr ShrDateTime DAY_ZERO = shr_datetime_set(1899, 12, 30, 0, 0, 0, 0);
constexpr int32_t FIRST_DAY = -657434;
constexpr int32_t LAST_DAY = 2958465;
constexpr int64_t SECOND = 1'000'000;
constexpr int64_t DAY = 86'400 * SECOND;

std::optional<ShrDateTime> com_date_to_moment(double date, uint32_t microseconds) {
    const double day = std::trunc(date);
    if (!(day >= FIRST_DAY && day <= LAST_DAY))
        return std::nullopt;
    const int64_t time = std::llround(std::abs(date - day) * DAY / microseconds) * microseconds;
    ShrDateTime moment;
    if (!shr_date_relative(&moment, DAY_ZERO, static_cast<int32_t>(day) + (time >= DAY)))
        return std::nullopt;
    const auto seconds = static_cast<uint32_t>(time % DAY / SECOND);
    return shr_datetime_set(moment.year(), moment.month(), moment.day, seconds / 3600, seconds / 60 % 60,
                            seconds % 60, time % SECOND);
}

std::optional<double> com_date_from_moment(const ShrDateTime& moment) {
    const int32_t day = shr_date_days_between(moment, DAY_ZERO);
    if (day < FIRST_DAY || day > LAST_DAY)
        return std::nullopt;
    const int64_t seconds = (moment.hour * 60 + moment.minute) * 60 + moment.second;
    const double fraction = static_cast<double>(seconds * SECOND + moment.microsecond) / DAY;
    const double date = day < 0 ? day - fraction : day + fraction;
    // The last moment of a far day mustn't be rounded into another one.
    return std::trunc(date) == day ? date : std::nextafter(date, day);
}
