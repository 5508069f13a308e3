// Cells as native code reads and writes them. Every getter and setter of the session and of the value objects
// ends here, so that no wrong type can damage a variable.
#pragma once

#include "core/values/otcells.h"
#include "kxx.h"

#include <type_traits>

// A variable, field, item or value of native code.
struct KXPlace {
    OBDATA* cell = nullptr;       // It is null when there is no such place.
    uint16_t group = OB_NO_GROUP; // The cell's class is read in it.
    OB_REFPAK* packet = nullptr;  // Stores go through it, when it has led to the cell.
    bool is_any = false;          // It is declared `any`, which a cell with an array of those doesn't tell.
};

// --- Reading -----------------------------------------------------------------------------------------------

inline bool kx_is_read_only(const OBDATA& cell) {
    return (cell.flags & OB_REFERENCE) == OB_REF_READONLY;
}
inline bool kx_is_enumerated(const OBDATA& cell) {
    return ob_names_class(cell.type) && !cell.is_array() && cell.storage() != OB_KIND_POINTER;
}
bool kx_takes_any(const KXPlace& place); // It is declared `any`, and is no array of those.

// Whether the cell has the kind of value that a getter of the type reads. KXT_NONE asks for an instance.
bool kx_is_of_kind(const OBDATA& cell, uint16_t type);

// The result is 0, with `is_null` set, unless the cell has a value of the kind. `is_null` may be null.
template <class T>
T kx_load(OBDATA* cell, uint16_t type, kxBoolean* is_null = nullptr) {
    constexpr bool wants_array = std::is_same_v<T, kxArray>;
    const bool fits = cell && (wants_array ? cell->is_array() : kx_is_of_kind(*cell, type));
    if (is_null)
        *is_null = !fits || cell->is_null();
    if (!fits || (cell->is_null() && !wants_array))
        return T{};

    if constexpr (std::is_same_v<T, kxString> || std::is_same_v<T, kxBlob>)
        return reinterpret_cast<T>(cell);
    else if constexpr (std::is_pointer_v<T>)
        return static_cast<T>(cell->data);
    else if constexpr (std::is_same_v<T, float>)
        return cell->real();
    else if constexpr (sizeof(T) == sizeof(int64_t))
        return cell->data ? *static_cast<const T*>(cell->data) : T{};
    else
        return static_cast<T>(cell->type == OB_INT ? static_cast<int16_t>(cell->value) : cell->value);
}

// The cell behind a string or blob handle. It is null unless it has that type.
OBDATA* kx_cell_of(kxString string);
OBDATA* kx_cell_of(kxBlob blob);
const char16_t* kx_text_of(kxString string); // It is null for a null string.
const OB_BLOB* kx_bytes_of(kxBlob blob);

// --- Writing -----------------------------------------------------------------------------------------------

// A lent cell borrows the value, for a store. A null handle gives a null value.
OBDATA kx_lend_data(const void* data, uint16_t type);
OBDATA kx_lend_object(OB_OBJECT* instance);
OBDATA kx_lend_array(OB_NARRAY* array);
OBDATA kx_lend_integer(int64_t number, uint16_t type);
OBDATA kx_lend_cell(const OBDATA& cell);

template <class T>
OBDATA kx_lend(const T& value, uint16_t type) {
    if constexpr (std::is_same_v<T, kxInstance>)
        return kx_lend_object(value);
    else if constexpr (std::is_same_v<T, kxArray>)
        return kx_lend_array(value);
    else if constexpr (std::is_same_v<T, kxString>)
        return kx_lend_data(kx_text_of(value), type);
    else if constexpr (std::is_same_v<T, kxBlob>)
        return kx_lend_data(kx_bytes_of(value), type);
    else if constexpr (std::is_pointer_v<T>)
        return kx_lend_data(value, type);
    else if constexpr (std::is_same_v<T, float>)
        return ob_node(std::bit_cast<uint32_t>(value), OB_NEW_REAL, type);
    else if constexpr (sizeof(T) == sizeof(int64_t))
        return kx_lend_data(&value, type);
    else
        return kx_lend_integer(value, type);
}

bool kx_accepts(COB_THIS* ctx, const KXPlace& place, const OBDATA& value);

// The place gets a copy of the value, and keeps its declared type and bounds. What it had is released, which
// can run a script. After a refusal nothing has changed.
kxResult kx_store(COB_THIS* ctx, const KXPlace& place, OBDATA value);
kxResult kx_nullify(COB_THIS* ctx, const KXPlace& place); // An array stays, without its items.
