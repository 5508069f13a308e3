// The values that components exchange.
//
// A variant owns its text, its array or one reference to its object; one with VT_BYREF owns nothing. The
// struct itself is plain, so that it can be lent and cross a guard; ComValue is the one that ends its value.
#pragma once

#include "com/com_base.h"
#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <optional>

class IDispatch;
struct ComArray;

// clang-format off
constexpr uint16_t
    VT_EMPTY = 0, VT_NULL = 1, VT_I2 = 2, VT_I4 = 3, VT_R4 = 4, VT_R8 = 5, VT_CY = 6, VT_DATE = 7, VT_BSTR = 8,
    VT_DISPATCH = 9, VT_ERROR = 10, VT_BOOL = 11, VT_VARIANT = 12, VT_UNKNOWN = 13, VT_DECIMAL = 14, VT_I1 = 16,
    VT_UI1 = 17, VT_UI2 = 18, VT_UI4 = 19, VT_I8 = 20, VT_UI8 = 21, VT_INT = 22, VT_UINT = 23,
    // The types below occur in descriptions only.
    VT_VOID = 24, VT_HRESULT = 25, VT_PTR = 26, VT_SAFEARRAY = 27, VT_CARRAY = 28, VT_USERDEFINED = 29,
    VT_LPSTR = 30, VT_LPWSTR = 31, VT_RECORD = 36, VT_FILETIME = 64, VT_BLOB = 65, VT_STREAM = 66,
    VT_STORAGE = 67, VT_STREAMED_OBJECT = 68, VT_STORED_OBJECT = 69, VT_BLOB_OBJECT = 70, VT_CF = 71,
    VT_CLSID = 72,
    VT_TYPEMASK = 0xFFF, VT_ARRAY = 0x2000, VT_BYREF = 0x4000;
// clang-format on

constexpr int16_t COM_TRUE = -1;
constexpr uint32_t COM_CURRENCY_PLACES = 4;

struct ComVariant {
    uint16_t type = VT_EMPTY;
    uint8_t scale = 0; // A decimal has `scale`, `sign`, `high`, and `ui8` as its low bits.
    uint8_t sign = 0;
    uint32_t high = 0;
    union {
        uint64_t ui8 = 0;
        int8_t i1;
        uint8_t ui1;
        int16_t i2; // VT_BOOL too
        uint16_t ui2;
        int32_t i4;   // VT_INT and VT_ERROR too
        uint32_t ui4; // VT_UINT too
        int64_t i8;   // VT_CY too, in ten-thousandths
        float r4;
        double r8; // VT_DATE too
        ComText text;
        KX_UNKNOWN* unknown;
        IDispatch* dispatch;
        ComArray* array;
        void* reference;     // to one of the above; that of a decimal points to a whole variant
        ComVariant* variant; // VT_BYREF | VT_VARIANT
    };
};
static_assert(sizeof(ComVariant) == 16);

// The bytes of a value of that type in an array or behind a reference; 0 for a type that has none.
size_t com_type_size(uint16_t type);

// Variants that own their value. Those with a text are empty when memory has run out.
ComVariant com_variant(int32_t number);
ComVariant com_variant(double number);
ComVariant com_variant(std::u16string_view text);
ComVariant com_variant(IDispatch* object);
ComVariant com_variant_bool(bool truth);
ComVariant com_variant_reference(uint16_t type, void* place); // It gets VT_BYREF.

// A variant whose array is locked stays as it is.
int32_t com_variant_clear(ComVariant* variant);

// A copy or conversion that fails leaves `to` as it is, and `from` may be `to`.
int32_t com_variant_copy(ComVariant* to, const ComVariant& from); // A reference stays one.
// References are followed. Reals round half to even, the decimal point is ".", dates read as
// "2004-02-01 13:05:00", true is -1, an empty variant gives 0 or "", and an object its default property.
// VT_VARIANT keeps the type. The failures are DISP_E_OVERFLOW, DISP_E_TYPEMISMATCH and DISP_E_BADVARTYPE.
[[nodiscard]] int32_t com_variant_change(ComVariant* to, const ComVariant& from, uint16_t type);
// Replaces what a reference points to by the value, changed to the type that lies there.
[[nodiscard]] int32_t com_variant_store(const ComVariant& to, const ComVariant& from);

// The value itself, behind all references. It is only lent. A null reference gives an empty variant.
ComVariant com_variant_value(const ComVariant& variant);

struct ComValue : ComVariant {
    ComValue() = default;
    explicit ComValue(const ComVariant& owned) : ComVariant(owned) {}
    ComValue(ComValue&& other) noexcept : ComVariant(other.release()) {}
    ComValue& operator=(ComValue other) noexcept {
        std::swap<ComVariant>(*this, other);
        return *this;
    }
    ~ComValue() { com_variant_clear(this); }

    [[nodiscard]] ComVariant release() { return std::exchange<ComVariant>(*this, {}); }
};

// A decimal has 96 bits and up to 28 places. Places that don't fit are rounded away.
ShrDecimal com_decimal_of(const ComVariant& decimal);
std::optional<ComVariant> com_variant_decimal(ShrDecimal value);

// A date counts days from 1899-12-30, in the years 100 to 9999; its fraction is the time of day, whatever its
// sign. The time is rounded to a multiple of `microseconds`, which may carry into the next day.
std::optional<ShrDateTime> com_date_to_moment(double date, uint32_t microseconds = 1);
std::optional<double> com_date_from_moment(const ShrDateTime& moment);
