// Numbers as cells hold them, and how each becomes any other: what getters and conversions have in common.
#pragma once

#include "core/values/otcells.h"
#include "core/values/otconvert.h"

#include <cmath>
#include <cstring>
#include <type_traits>

// The number in a cell of that type, whatever its null bit says; 0 when its data is missing.
template <OB_VALUE_TYPE TYPE>
auto ot_read_number(COB_THIS* ctx, const OBDATA* node) {
    if constexpr (TYPE == OB_INT) {
        return static_cast<int16_t>(node->value);
    } else if constexpr (TYPE == OB_UINT) {
        return static_cast<uint16_t>(node->value);
    } else if constexpr (TYPE == OB_BYTE) {
        return static_cast<uint8_t>(node->value);
    } else if constexpr (TYPE == OB_LONG) {
        return static_cast<int32_t>(node->value);
    } else if constexpr (TYPE == OB_ULONG) {
        return static_cast<uint32_t>(node->value);
    } else if constexpr (TYPE == OB_HANDLE) {
        return static_cast<int64_t>(node->value);
    } else if constexpr (TYPE == OB_FLOAT) {
        return node->real();
    } else {
        static_assert(TYPE == OB_DOUBLE || TYPE == OB_LONGLONG || TYPE == OB_DEC);
        using OtherThanReal = std::conditional_t<TYPE == OB_DEC, ShrDecimal, int64_t>;
        std::conditional_t<TYPE == OB_DOUBLE, double, OtherThanReal> number{};
        if (const void* data = ot_node_data(ctx, node))
            std::memcpy(&number, data, sizeof number); // constants lie at any address
        return number;
    }
}

template <OB_VALUE_TYPE TYPE>
using OT_NUMBER = decltype(ot_read_number<TYPE>(nullptr, nullptr));

template <class To, class From>
To ot_convert_number(const From& from) {
    if constexpr (std::is_same_v<To, From>)
        return from;
    else if constexpr (std::is_same_v<From, ShrDecimal>) {
        if constexpr (std::is_same_v<To, float>)
            return shr_dec_to_float(from);
        else if constexpr (std::is_same_v<To, double>)
            return shr_dec_to_double(from);
        else
            return static_cast<To>(shr_dec_to_longlong(from));
    } else if constexpr (std::is_same_v<To, ShrDecimal>) {
        if constexpr (std::is_same_v<From, float>)
            return shr_dec_from_float(from);
        else if constexpr (std::is_same_v<From, double>)
            return shr_dec_from_double(from);
        else
            return shr_dec_from_longlong(from); // no cell has an unsigned number of 64 bits
    } else if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>)
        return static_cast<To>(ot_truncate(from));
    else
        return static_cast<To>(from);
}

// Whether the decimal made from the number has its size still: one beyond the range of decimals gives 0.
inline bool ot_has_size_of(const ShrDecimal& decimal, double number) {
    return std::fabs(number) < 1e18 || shr_dec_to_double(decimal) != 0;
}
