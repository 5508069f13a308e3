// Blobs: made from text and read as text, cut, and changed in place. Positions count bytes from 1.
#include "builtins/values/fnblob.h"

#include "builtins/values/fnshort.h"
#include "builtins/values/fnstring.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/loop/rtblobcells.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <cstring>

// --- Text --------------------------------------------------------------------------------------------------

std::u16string fn_decode_blob(FnBytes bytes, OT_ENCODING kind) {
    const ShrEncoding encoding = static_cast<ShrEncoding::Kind>(kind);
    // The mark is taken off before decoding, so it doesn't become a character of the text.
    std::u16string text = encoding.is_known() ? encoding.decode(encoding.without_mark(bytes)) : u"";
    // The length up to the first zero is at most the present one, so this only shortens the text.
    text.resize(shr_str_length(text.c_str()));
    return text;
}

static uint32_t decode(COB_THIS* ctx, OT_ENCODING encoding) {
    // Bytes behind the first zero character don't reach the result, as fn_decode_blob ends the
    // text there.
    return fn_call(ctx, [&](FnBytes bytes) { return fn_decode_blob(bytes, encoding); });
}

static uint32_t encode(COB_THIS* ctx, OT_ENCODING encoding) {
    return fn_call(
        ctx, [&](const char16_t* text) { return FnNewBlob{ot_string_to_binary(ctx, text, encoding, 0)}; });
}

uint32_t fnFromAnsi(COB_THIS* ctx, uint32_t) {
    return decode(ctx, OT_ANSI);
}

uint32_t fnFromUTF8(COB_THIS* ctx, uint32_t) {
    return decode(ctx, OT_UTF8);
}

uint32_t fnFromUnicode(COB_THIS* ctx, uint32_t) {
    return decode(ctx, OT_UTF16LE);
}

uint32_t fnToAnsi(COB_THIS* ctx, uint32_t) {
    return encode(ctx, OT_ANSI);
}

uint32_t fnToUTF8(COB_THIS* ctx, uint32_t) {
    return encode(ctx, OT_UTF8);
}

uint32_t fnToUnicode(COB_THIS* ctx, uint32_t) {
    return encode(ctx, OT_UTF16LE);
}

// An ANY brings here what the instruction would take: also an array of bytes, or a blob.
uint32_t fnBlob(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnValue data, std::optional<OT_ENCODING> encoding) -> FnNewBlob {
        // The cell type alone doesn't tell an array from a single byte, so the array pointer is
        // tested as well. A single byte goes on to the last line and is converted as text.
        if (data.cell().type == OB_BYTE && data.as<OB_NARRAY*>())
            return {ot_bytearray_to_binary(ctx, data.as<OB_NARRAY*>())};
        if (data.type() == OB_BINARY)
            return fn_new_blob(ctx, data.as<FnBytes>());
        // The encoding matters only on this path; an array or a blob is taken over byte for byte.
        return {ot_string_to_binary(ctx, data.as<const char16_t*>(), encoding.value_or(OT_UTF16LE), 0)};
    });
}

// --- Bytes -------------------------------------------------------------------------------------------------

uint32_t fnBlobMid(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnBytes bytes, uint32_t start, std::optional<uint32_t> length) {
        // A start beyond the end is moved to the end, where substr gives an empty blob instead of
        // throwing. A length that is too large is cut by substr.
        return bytes.substr(std::min(fn_offset(start), bytes.size()), length.value_or(UINT32_MAX));
    });
}

// The position behind them; nothing, and no change, unless they all fit.
static std::optional<uint32_t> overwrite(FnRef variable, uint32_t position, const void* bytes, size_t count) {
    const std::span<uint8_t> blob = variable.blob_in_place();
    // The whole range is checked before anything is written, so a value is never written in part.
    // In a blob of 8 bytes, 4 bytes fit at position 5 and the result is 9; at position 6 they
    // would need a ninth byte, and nothing changes.
    if (position == 0 || fn_offset(position) + count > blob.size())
        return std::nullopt;
    // With no bytes to write, a position just behind the end passes the check, but blob[...] has
    // no element there to take the address of.
    if (count)
        std::memmove(&blob[fn_offset(position)], bytes, count); // they may be the blob's own
    // When the span belongs to a copy, the change is so far only in that copy, and set carries it
    // to the variable.
    if (variable.is_copy())
        variable.set(FnBytes(reinterpret_cast<const char*>(blob.data()), blob.size()));
    return static_cast<uint32_t>(position + count);
}

static std::optional<uint32_t> write_value(COB_THIS* ctx, FnRef variable, uint32_t position, FnValue value,
                                           std::optional<OT_ENCODING> encoding) {
    // The bytes are written as they lie in memory, and their number comes from the type that the
    // value is read as. The type in each case below therefore fixes how far the position moves: 2
    // bytes for OB_INT, 4 for OB_LONG, 8 for OB_LONGLONG.
    const auto write = [&](const auto& raw) {
        return overwrite(variable, position, &raw, sizeof raw);
    };
    if (variable.value().is_null())
        return std::nullopt;
    switch (value.type()) {
    case OB_BYTE: return write(value.as<uint8_t>());
    case OB_INT:
    case OB_UINT: return write(value.as<uint16_t>());
    case OB_LONG:
    case OB_ULONG:
    case OB_HANDLE: return write(value.as<uint32_t>());
    // A bool takes four bytes in the blob, not one.
    case OB_BOOL: return write(uint32_t{value.as<bool>()});
    case OB_LONGLONG: return write(value.as<int64_t>());
    case OB_FLOAT: return write(value.as<float>());
    case OB_DOUBLE: return write(value.as<double>());
    case OB_DEC: return write(value.as<ShrDecimal>());
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return write(value.as<ShrDateTime>());
    case OB_BINARY:
        // The source can be the very blob that is changed, which is why overwrite uses memmove.
        return overwrite(variable, position, value.as<FnBytes>().data(), value.as<FnBytes>().size());
    case OB_STRING: {
        OB_BLOB* text =
            ot_string_to_binary(ctx, value.as<const char16_t*>(), encoding.value_or(OT_UTF16LE), 1);
        const auto end = text ? overwrite(variable, position, text->bytes(), text->size) : std::nullopt;
        // The converted text is only needed for the copying. The end is worked out first, because
        // overwrite reads from this memory.
        ob_free_memory(ctx, text);
        return end;
    }
    default: return std::nullopt;
    }
}

uint32_t fnBlobEdit(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, write_value);
}

uint32_t fnGetByte(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnBytes bytes, uint32_t position, FnRef byte) -> int16_t {
        // Position 0 must be refused before the subtraction below, which would wrap round to a
        // huge index.
        if (position == 0 || position > bytes.size())
            return -1;
        return byte.set(static_cast<uint8_t>(bytes[position - 1])) ? 1 : -1;
    });
}

uint32_t fnSetByte(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnRef variable, uint32_t position, FnValue value) -> FnNullable<int16_t> {
        const auto byte = value.as<uint8_t>();
        // The type is tested first, so a value of another type leaves the blob alone although it
        // has been read as a byte above. The answer is 1 or -1, and it is marked null when the
        // variable is null.
        const bool done = value.type() == OB_BYTE && overwrite(variable, position, &byte, 1);
        return {static_cast<int16_t>(done ? 1 : -1), variable.value().is_null()};
    });
}

// --- The short road to single bytes ------------------------------------------------------------------------

// What the argument leads to, if that is a value of just the type and no array.
static OBDATA* variable_of(const OBDATA& argument, uint16_t type) {
    // A null pointer covers all refusals alike, so the callers need one test before they touch the
    // cell.
    OBDATA* cell =
        argument.is_packet() && argument.packet->kind == OB_REFPAK_CELL ? argument.packet->cell : nullptr;
    return cell && cell->type == type && !cell->is_array() && !cell->is_null() && !ot_is_any(cell) ? cell
                                                                                                   : nullptr;
}

// The byte of the blob at the position that the next argument tells.
static uint8_t* byte_at(const OBDATA& blob, const OBDATA& position) {
    // Only an unsigned long that is stored as one is taken, so its value can be used without a
    // conversion.
    const bool is_plain =
        position.type == OB_ULONG && position.storage() == OB_KIND_LONG && !position.is_null();
    return is_plain ? rt_byte_at(blob, static_cast<uint32_t>(position.value)) : nullptr;
}

static bool get_byte(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    // The count is tested before the arguments are indexed. Each later step depends on the one
    // before, and nothing is written until all have passed, so a false answer leaves the variable
    // and the result as they were.
    const uint8_t* byte = count == 3 ? byte_at(arguments[0].node, arguments[1].node) : nullptr;
    OBDATA* variable = byte ? variable_of(arguments[2].node, OB_BYTE) : nullptr;
    if (!variable || variable->storage() != OB_KIND_WORD || variable->flags & OB_REFERENCE)
        return false;
    variable->value = *byte;
    return fn_give(ctx, result, int16_t{1});
}

static bool set_byte(COB_THIS* ctx, const OB_VALUE_SLOT* arguments, uint32_t count, OB_VALUE_SLOT* result) {
    const OBDATA* variable = count == 3 ? variable_of(arguments[0].node, OB_BINARY) : nullptr;
    const OBDATA& value = arguments[2].node;
    // The byte is changed in place, so the variable must own its data; otherwise the answer is
    // false and fnSetByte's way through overwrite is left to do the work.
    uint8_t* byte = variable && ot_owns_data(ctx, variable) ? byte_at(*variable, arguments[1].node) : nullptr;
    if (!byte || value.type != OB_BYTE || value.storage() != OB_KIND_WORD || value.is_null())
        return false;
    *byte = static_cast<uint8_t>(value.value);
    return fn_give(ctx, result, int16_t{1});
}

// A null pointer means that the function has no short form.
KX_SHORT_FUNCTION fn_short_on_blobs(KX_BUILTIN_FUNCTION function) {
    return function == fnGetByte ? get_byte : function == fnSetByte ? set_byte : nullptr;
}

uint32_t fnGetByteArray(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnBytes bytes) {
        const auto count = static_cast<uint32_t>(bytes.size());
        OB_NARRAY* array =
            ot_array_create_cells(ctx, ob_class_key(OB_NO_GROUP, OB_BYTE), OB_NEW_WORD, nullptr, count);
        // The loop is skipped if no array was made, and the null pointer is then handed on as the
        // result. Cells are counted from 0, and an empty blob fills none.
        for (uint32_t i = 0; array && i < count; ++i)
            *ob_narray_cell(array, i) = ob_node(static_cast<uint8_t>(bytes[i]), OB_NEW_WORD, OB_BYTE);
        return FnNewArray<OB_BYTE>{array};
    });
}
