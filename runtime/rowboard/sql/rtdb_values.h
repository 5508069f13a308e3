// Script values on their way to a database and back.
#pragma once

#include "db/dbi.h"
#include "engine/calls/fncall.h"

// Gives the type as which values of a script type travel; there is none for ANY and for classes.
constexpr std::optional<DBI_TYPE> rtdb_type_code(uint16_t type) {
    switch (type) {
    case OB_INT:
    case OB_BOOL: return DBI_INTEGER;
    case OB_UINT: return DBI_UINT;
    case OB_LONG: return DBI_LONG;
    case OB_ULONG: return DBI_ULONG;
    case OB_BYTE: return DBI_BYTE;
    case OB_LONGLONG:
    case OB_HANDLE: return DBI_LONGLONG;
    case OB_FLOAT: return DBI_REAL;
    case OB_DOUBLE: return DBI_DOUBLE;
    case OB_DEC: return DBI_DECIMAL;
    case OB_DATE: return DBI_DATE;
    case OB_TIME: return DBI_TIME;
    case OB_DATETIME: return DBI_DATETIME;
    case OB_BINARY: return DBI_BLOB;
    case OB_CHAR:
    case OB_STRING: return DBI_VARCHAR;
    default: return std::nullopt;
    }
}

// Reads the value as one of that script type, which must have a type code.
DbValue rtdb_read(const FnValue& value, uint16_t type);
// The same for sending: a date or a time has its mark.
DBI_PARAM rtdb_parameter(const FnValue& value, uint16_t type);

// Gives the values of host variables, or nothing after a run-time error.
std::optional<DBI_PARAMS> rtdb_inputs(COB_THIS* ctx, std::span<const OB_VALUE_SLOT> variables);

// A variable that a column is fetched into, and its place among the slots of the statement. The next slot is
// that of the indicator.
struct RTDB_OUTPUT {
    size_t slot = 0;
    bool has_indicator = false;
    OB_REFPAK* variable = nullptr;
    OB_REFPAK* indicator = nullptr;
    OB_REFPAK kept = {}; // A FETCH that may be repeated has its packets here, since the slots go.

    DBI_TYPE type() const {
        static constexpr auto TYPES = [] {
            std::array<DBI_TYPE, OB_VALUE_TYPES> types{};
            for (uint16_t type = 0; type < OB_VALUE_TYPES; ++type)
                types[type] = rtdb_type_code(type).value_or(DBI_CHAR);
            return types;
        }();
        return variable->type < OB_VALUE_TYPES ? TYPES[variable->type] : DBI_CHAR;
    }

    // A field can tell its object, and an ANY can end one.
    bool runs_no_script() const {
        const auto is_plain = [](const OB_REFPAK* packet) {
            return packet->kind == OB_REFPAK_CELL && packet->type < OB_VALUE_TYPES && packet->type != OB_ANY;
        };
        return is_plain(variable) && (!indicator || is_plain(indicator));
    }
};
using RTDB_OUTPUTS = std::vector<RTDB_OUTPUT>;

// The stores take values of the type code of their variable, and may run scripts. They answer false after a
// run-time error.
bool rtdb_store(COB_THIS* ctx, OB_REFPAK* variable, const DbValue& value);
bool rtdb_store_in_cell(COB_THIS* ctx, OBDATA* cell, const DbValue& value);
// Writes a short text over the cell's last one. The answer is false when the cell has none of its own, too
// little room, or one that is still being read.
bool rtdb_overwrite_text(COB_THIS* ctx, OBDATA* cell, std::u16string_view text);
// An unbounded array gets just these items. A bounded one takes what fits, and keeps its other elements.
bool rtdb_store_items(COB_THIS* ctx, OB_REFPAK* array, std::span<const DbValue> items);
bool rtdb_store_columns(COB_THIS* ctx, std::span<const RTDB_OUTPUT> outputs, std::span<const DBI_COLUMN> row);

// Makes it the result of the routine in progress.
void rtdb_return(COB_THIS* ctx, const DbValue& value, uint16_t type);
