#include "rowboard/sql/rtdb_values.h"

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otdeferred.h"
#include "core/values/ottext.h"
#include "rowboard/sql/rtdb_session.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_utf8.h"

#include <cstring>

namespace {

using Text = std::u16string_view;

std::u16string text_of_characters(const OB_NARRAY* array) {
    std::u16string text;
    for (uint32_t i = 0; array && i < array->used(); ++i) {
        const OBDATA* element = ob_narray_cell(array, i);
        if (element->is_null() || static_cast<char16_t>(element->value) == 0)
            break;
        text += static_cast<char16_t>(element->value);
    }
    return text;
}

// A value that holds something else gives zero, or what is empty.
template <class Stored, class Given = Stored>
Given held(const DbValue& value) {
    const Stored* stored = std::get_if<Stored>(&value);
    return stored ? Given(*stored) : Given();
}

// Calls `take` with the value in the form that fncall.h has for the script type.
auto as_script_value(const DbValue& value, uint16_t type, auto take) {
    const int64_t integer = held<int64_t>(value);
    const Text text = held<std::u16string, Text>(value);
    switch (type) {
    case OB_INT: return take(static_cast<int16_t>(integer));
    case OB_UINT: return take(static_cast<uint16_t>(integer));
    case OB_LONG: return take(static_cast<int32_t>(integer));
    case OB_ULONG: return take(static_cast<uint32_t>(integer));
    case OB_BYTE: return take(static_cast<uint8_t>(integer));
    case OB_LONGLONG: return take(integer);
    case OB_HANDLE: return take(FnLongPtr(integer));
    case OB_BOOL: return take(integer != 0);
    case OB_FLOAT: return take(held<float>(value));
    case OB_DOUBLE: return take(held<double>(value));
    case OB_DEC: return take(held<ShrDecimal>(value));
    case OB_DATE: return take(FnDate{held<ShrDateTime>(value)});
    case OB_TIME: return take(FnTime{held<ShrDateTime>(value)});
    case OB_DATETIME: return take(FnDateTime{held<ShrDateTime>(value)});
    case OB_BINARY: return take(held<DbBlob, FnBytes>(value));
    case OB_CHAR: return take(text.empty() ? static_cast<char16_t>(integer) : text[0]);
    default: return take(text);
    }
}

// Gives the block of the cell's last text or moment, if a value of up to so many bytes can take its place
// there. The caller knows whether anything on the stack may still be reading a variable's data.
[[gnu::always_inline]] inline void* block_to_overwrite(COB_THIS* ctx, OBDATA* cell, size_t bytes,
                                                       bool may_be_read) {
    constexpr size_t MOST_BYTES = 1024; // A variable shouldn't keep a large block for a short text.
    const bool has_block = cell->storage() == OB_KIND_POINTER && !cell->is_null() && cell->data;
    if (!has_block || cell->flags & OB_BORROWED || ot_lies_on_stack(ctx, cell->data))
        return nullptr;
    const size_t room = shr_block_size(cell->data);
    if (room > MOST_BYTES || room < bytes)
        return nullptr;
    if (may_be_read && ot_defer_if_borrowed(ctx, cell)) {
        cell->data = nullptr;
        cell->flags |= OB_NULL;
        return nullptr;
    }
    return cell->data;
}

char16_t* text_to_overwrite(COB_THIS* ctx, OBDATA* cell, size_t units, bool may_be_read) {
    return static_cast<char16_t*>(block_to_overwrite(ctx, cell, (units + 1) * sizeof(char16_t), may_be_read));
}

// Most columns go into simple variables of their own type, which need neither a conversion nor new memory.
// This gives the cell of such a variable, and null for all others.
inline OBDATA* simple_cell(const OB_REFPAK& variable) {
    OBDATA* cell = variable.kind == OB_REFPAK_CELL ? variable.cell : nullptr;
    return !cell || cell->flags & (OB_IS_ARRAY | OB_REFERENCE) || ot_is_any(cell) ? nullptr : cell;
}

// The answer is false when the value has to take the common road.
inline bool store_in_place(COB_THIS* ctx, const OB_REFPAK& variable, const DbValue& value, bool may_be_read) {
    OBDATA* cell = simple_cell(variable);
    if (!cell)
        return false;
    switch (cell->type) {
    case OB_INT:
    case OB_UINT:
        if (const auto* integer = std::get_if<int64_t>(&value); integer && cell->storage() == OB_KIND_WORD) {
            cell->value = static_cast<uint16_t>(*integer);
            cell->flags &= ~OB_NULL;
            return true;
        }
        return false;
    case OB_LONG:
        if (const auto* integer = std::get_if<int64_t>(&value); integer && cell->storage() == OB_KIND_LONG) {
            cell->value = static_cast<uint32_t>(*integer);
            cell->flags &= ~OB_NULL;
            return true;
        }
        return false;
    case OB_DOUBLE: {
        const auto* real = std::get_if<double>(&value);
        if (!real || cell->storage() != OB_KIND_POINTER || !cell->data || cell->flags & OB_BORROWED)
            return real && ot_assign_lvalue_double(ctx, cell, *real, false);
        *cell->number = *real;
        cell->flags &= ~OB_NULL;
        return true;
    }
    case OB_DEC: {
        const auto* decimal = std::get_if<ShrDecimal>(&value);
        return decimal && ot_assign_lvalue_dec(ctx, cell, decimal, false);
    }
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: {
        const auto* moment = std::get_if<ShrDateTime>(&value);
        void* block = moment ? block_to_overwrite(ctx, cell, sizeof *moment, may_be_read) : nullptr;
        if (block)
            std::memcpy(block, moment, sizeof *moment);
        return block;
    }
    case OB_STRING: {
        const auto* text = std::get_if<std::u16string>(&value);
        return text && rtdb_overwrite_text(ctx, cell, *text);
    }
    default: return false;
    }
}

bool store_text(COB_THIS* ctx, OB_REFPAK* variable, std::string_view text, bool may_be_read) {
    OBDATA* cell = simple_cell(*variable);
    char16_t* end =
        cell && cell->type == OB_STRING ? text_to_overwrite(ctx, cell, text.size(), may_be_read) : nullptr;
    if (!end)
        return rtdb_store(ctx, variable, shr_from_utf8(text));
    shr_decode_utf8(text, end);
    *end = 0;
    return true;
}

// The same for what most variables of statements are: whole numbers, doubles and texts. The parameter is one
// of an earlier statement, whose text lends its room.
bool read_common(COB_THIS* ctx, const OBDATA& cell, DBI_PARAM& parameter) {
    if (cell.is_null() || cell.is_array() || cell.is_packet())
        return false;
    switch (cell.type) {
    case OB_LONG:
        parameter.type = DBI_LONG;
        parameter.value = int64_t{static_cast<int32_t>(cell.value)};
        break;
    case OB_DOUBLE: {
        double number = 0;
        if (cell.number)
            std::memcpy(&number, cell.number, sizeof number); // Constants lie at any address.
        parameter.type = DBI_DOUBLE;
        parameter.value = number;
        break;
    }
    case OB_STRING: {
        const Text text = cell.text ? Text(cell.text, ot_text_length(ctx, cell.text)) : Text();
        parameter.type = DBI_VARCHAR;
        if (auto* present = std::get_if<std::u16string>(&parameter.value))
            *present = text;
        else
            parameter.value.emplace<std::u16string>(text);
        break;
    }
    default: return false;
    }
    parameter.boolean = false;
    return true;
}

bool store_characters(COB_THIS* ctx, OB_REFPAK* variable, const DbValue& value) {
    const OB_NARRAY* array = FnRef(ctx, variable).value().as<OB_NARRAY*>();
    std::vector<DbValue> items;
    if (const auto* text = std::get_if<std::u16string>(&value)) {
        for (const char16_t unit : *text)
            items.emplace_back(int64_t{unit});
    } else {
        items.resize(array && array->kind != OB_NARRAY_DYNAMIC ? array->used() : 1);
    }
    return rtdb_store_items(ctx, variable, items);
}

} // namespace

// --- Values in ---------------------------------------------------------------------------------------------

DbValue rtdb_read(const FnValue& value, uint16_t type) {
    if (value.is_null())
        return {};
    switch (type) {
    case OB_BOOL: return int64_t{value.as<bool>()};
    case OB_FLOAT: return value.as<float>();
    case OB_DOUBLE: return value.as<double>();
    case OB_DEC: return value.as<ShrDecimal>();
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return value.as<ShrDateTime>();
    case OB_BINARY: return DbBlob(value.as<FnBytes>());
    case OB_CHAR:
    case OB_STRING:
        if (value.cell().is_array())
            return text_of_characters(value.as<OB_NARRAY*>());
        if (const auto unit = static_cast<char16_t>(value.cell().value); value.type() == OB_CHAR && unit)
            return std::u16string(1, unit);
        return std::u16string(value.as<FnText>());
    default: return value.as<int64_t>();
    }
}

DBI_PARAM rtdb_parameter(const FnValue& value, uint16_t type) {
    DBI_PARAM parameter;
    parameter.type = *rtdb_type_code(type);
    parameter.boolean = type == OB_BOOL;
    parameter.value = rtdb_read(value, type);
    if (auto* moment = std::get_if<ShrDateTime>(&parameter.value); moment && type != OB_DATETIME)
        *moment = type == OB_DATE ? db_marked_date(*moment) : db_marked_time(*moment);
    return parameter;
}

std::optional<DBI_PARAMS> rtdb_inputs(COB_THIS* ctx, std::span<const OB_VALUE_SLOT> variables) {
    if (variables.empty())
        return DBI_PARAMS();
    DBI_PARAMS parameters = std::move(rtdb_session(ctx).spent_parameters);
    parameters.resize(variables.size());
    for (size_t i = 0; i < variables.size(); ++i) {
        if (read_common(ctx, variables[i].node, parameters[i]))
            continue;
        const FnValue value(ctx, &variables[i].node);
        const uint16_t type = value.cell().type;
        parameters[i] = {};
        if (rtdb_type_code(type) && (!value.cell().is_array() || type == OB_CHAR)) {
            parameters[i] = rtdb_parameter(value, type);
        } else if (!value.is_null() && value.type() != OB_ANY) { // An ANY that has never had a value is one.
            _rt_formatted_error(ctx, errors::any_type_unfit, ot_get_class_name(ctx, ctx->curr_group, type));
            return std::nullopt;
        }
    }
    return parameters;
}

// --- Values out --------------------------------------------------------------------------------------------

bool rtdb_overwrite_text(COB_THIS* ctx, OBDATA* cell, Text text) {
    char16_t* block = text_to_overwrite(ctx, cell, text.size(), true);
    if (block)
        block[text.copy(block, text.size())] = 0;
    return block;
}

bool rtdb_store(COB_THIS* ctx, OB_REFPAK* variable, const DbValue& value) {
    if (store_in_place(ctx, *variable, value, true))
        return true;
    if (variable->type == OB_CHAR && variable->flags & OB_IS_ARRAY)
        return store_characters(ctx, variable, value);
    return as_script_value(value, variable->type, [&](const auto& given) {
        return FnRef(ctx, variable).set(given, db_is_null(value));
    });
}

bool rtdb_store_in_cell(COB_THIS* ctx, OBDATA* cell, const DbValue& value) {
    OB_REFPAK packet = {OB_REFPAK_CELL, OB_NO_GROUP, cell->type, cell->flags, {cell}};
    return rtdb_store(ctx, &packet, value);
}

bool rtdb_store_items(COB_THIS* ctx, OB_REFPAK* array, std::span<const DbValue> items) {
    OBDATA* cell = ot_packet_cell(ctx, array);
    if (!cell || !cell->is_array() || !cell->array)
        return !ctx->pending_exception;
    if (cell->array->kind == OB_NARRAY_DYNAMIC)
        ot_reset_array(ctx, cell, items.size());
    cell->flags &= ~OB_NULL;
    for (uint32_t i = 0; i < items.size() && i < cell->array->used(); ++i) {
        if (!rtdb_store_in_cell(ctx, ob_narray_cell(cell->array, i), items[i]))
            return false;
    }
    ot_tell_update(ctx, array);
    return !ctx->pending_exception;
}

bool rtdb_store_columns(COB_THIS* ctx, std::span<const RTDB_OUTPUT> outputs,
                        std::span<const DBI_COLUMN> row) {
    const bool may_be_read = ot_may_be_borrowed(ctx);
    for (size_t i = 0; i < outputs.size(); ++i) {
        const DbValue& value = row[i].value;
        const std::string_view text = row[i].text;
        OB_REFPAK* variable = outputs[i].variable;
        const bool is_stored = text.data() ? store_text(ctx, variable, text, may_be_read)
                                           : store_in_place(ctx, *variable, value, may_be_read) ||
                                                 rtdb_store(ctx, variable, value);
        if (!is_stored)
            return false;
        if (!outputs[i].indicator)
            continue;
        const bool is_null = !text.data() && db_is_null(value);
        if (!rtdb_store(ctx, outputs[i].indicator, int64_t{is_null ? -1 : 0}))
            return false;
    }
    return true;
}

void rtdb_return(COB_THIS* ctx, const DbValue& value, uint16_t type) {
    as_script_value(value, type, [&](const auto& given) { return fn_return(ctx, given, db_is_null(value)); });
}
