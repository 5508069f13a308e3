// Script values of any type, made in one line and told with their type, for tests of what becomes of both.
#pragma once

#include "core/arrays/obarray.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "kx_object.h"
#include "shr/text/shr_text.h"

#include <cstring>
#include <string>

// A number that the cell itself holds.
inline OBDATA word(uint16_t type, int64_t number) {
    // The storage kind comes from the type table, and the number is cut to that width so the
    // unused high bits stay zero. With two-byte storage, -1 becomes 0xFFFF, which `tell` reads
    // back as -1; uncut, its high bits would be told as "and more".
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    const auto value = static_cast<uint64_t>(number);
    return ob_node(storage == OB_KIND_WORD   ? value & 0xFFFF
                   : storage == OB_KIND_LONG ? value & 0xFFFFFFFF
                                             : value,
                   ob_with_storage(OB_DEFINED, storage), type);
}

// The cell gets the float's bit pattern, not its rounded value: 1.0f is stored as 0x3F800000.
inline OBDATA real(float number) {
    return ob_node(std::bit_cast<uint32_t>(number), OB_NEW_REAL, OB_FLOAT);
}

// Nothing here checks that the block fits the type, and `tell` picks the pointer to read by type
// alone, so the two must agree.
inline OBDATA data(uint16_t type, void* block) {
    return ob_node(block, OB_NEW_POINTER, type);
}

// The value bits are zero, so `tell` says plain "null" and not "null, with a value".
inline OBDATA null_value(uint16_t type) {
    return ob_node(uint64_t{0}, ob_with_storage(OB_DEFINED | OB_NULL, ob_type_info(type).storage), type);
}

inline OBDATA text(COB_THIS* ctx, const char16_t* text) {
    return data(OB_STRING, ob_dup_string(ctx, text));
}

inline OBDATA number(COB_THIS* ctx, double number) {
    return data(OB_DOUBLE, ob_dup_double(ctx, &number));
}

inline OBDATA longlong(COB_THIS* ctx, int64_t number) {
    return data(OB_LONGLONG, ob_dup_longlong(ctx, &number));
}

inline OBDATA decimal(COB_THIS* ctx, const char16_t* digits) {
    ShrDecimal number;
    std::ignore = shr_dec_from_text(&number, digits);
    return data(OB_DEC, ob_dup_dec(ctx, &number));
}

inline OBDATA date(COB_THIS* ctx, uint16_t type, int32_t year, uint32_t month, uint32_t day) {
    const ShrDateTime value = shr_datetime_set(year, month, day, 0, 0, 0, 0);
    return data(type, ob_dup_time(ctx, &value));
}

// The length comes from the view, so zero bytes inside are kept, but a literal that has them needs
// its length given.
inline OBDATA blob(COB_THIS* ctx, std::string_view bytes) {
    OB_BLOB* blob = ob_alloc_blob(ctx, static_cast<uint32_t>(bytes.size()));
    std::memcpy(blob->bytes(), bytes.data(), bytes.size());
    return data(OB_BINARY, blob);
}

// The type and the value, as in "integer 5", "blob ab." with a dot for each zero byte, "string null".
inline std::string tell(const OBDATA& node) {
    // Class types leave before the type table is asked, so even an array of them is told only as
    // an object.
    if (ob_names_class(node.type))
        return node.is_null() ? "object null" : node.instance ? "object" : "object none";
    std::string told = shr_to_utf8(ob_type_info(node.type).name) + " ";
    if (node.is_array()) {
        told += "[";
        // Each element is told with its own type, by recursion. An array without a block gives
        // "[]".
        for (uint32_t i = 0; node.array && i < node.array->used(); ++i)
            told += (i ? ", " : "") + tell(*ob_narray_cell(node.array, i));
        return told + (node.is_null() ? "] null" : "]");
    }
    if (node.is_null())
        return told + (node.value ? "null, with a value" : "null");
    // This must precede the switch, whose cases follow pointers by type: a plain number stored
    // under a pointer type would be read as an address.
    if (node.storage() != ob_type_info(node.type).storage)
        return told + "stored as kind " + std::to_string(node.storage());

    const auto value = static_cast<int64_t>(node.value);
    switch (node.type) {
    // Bits above the type's width are reported, not dropped: 0x10005 gives "5 and more".
    case OB_INT: return told + std::to_string(static_cast<int16_t>(value)) + (value >> 16 ? " and more" : "");
    case OB_LONG:
        return told + std::to_string(static_cast<int32_t>(value)) + (value >> 32 ? " and more" : "");
    case OB_FLOAT: return told + std::to_string(node.real());
    case OB_DOUBLE: return told + std::to_string(*node.number);
    case OB_LONGLONG: return told + std::to_string(*node.longlong);
    case OB_DEC: return told + shr_to_utf8(shr_dec_to_text(*node.decimal));
    case OB_STRING: return told + shr_to_utf8(node.text);
    case OB_CHAR: return told + static_cast<char>(value);
    case OB_BINARY: {
        told.append(reinterpret_cast<const char*>(node.blob->bytes()), node.blob->size);
        for (char& c : told)
            c = c ? c : '.';
        return told;
    }
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        // The parts aren't padded, as in 2024-3-5, and the time of day is left out.
        return told + std::to_string(node.datetime->year()) + "-" + std::to_string(node.datetime->month()) +
               "-" + std::to_string(node.datetime->day);
    default: return told + std::to_string(value);
    }
}
