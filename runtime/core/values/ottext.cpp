#include "core/values/ottext.h"

#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "shr/files/shr_cut.h"
#include "shr/text/shr_short_text.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>

// --- Text and characters -----------------------------------------------------------------------------------

// Null for more text than a block can hold.
static char16_t* new_text(COB_THIS* ctx, uint64_t length) {
    return length < INT32_MAX / sizeof(char16_t) ? ob_alloc_string(ctx, static_cast<uint32_t>(length + 1))
                                                 : nullptr;
}

char16_t* ot_get_string_from_char(COB_THIS* ctx, uint32_t character) {
    const char16_t text[] = {static_cast<char16_t>(character), 0};
    return ob_dup_string(ctx, text);
}

char16_t* ot_get_string_from_chararray(COB_THIS* ctx, OB_NARRAY* array) {
    const uint32_t count = array ? array->used() : 0;
    char16_t* text = new_text(ctx, count);
    if (!text)
        return nullptr;
    for (uint32_t i = 0; i < count; ++i) {
        text[i] = static_cast<char16_t>(ob_narray_cell(array, i)->value);
        if (text[i] == 0) {
            char16_t* shorter = ob_realloc_string(ctx, text, i + 1);
            return shorter ? shorter : text;
        }
    }
    text[count] = 0;
    return text;
}

static void put_chararray(OBDATA* out, OB_NARRAY* array) {
    out->array = array;
    out->flags = OB_NEW_ARRAY | (array ? 0 : OB_NULL);
    out->type = OB_CHAR;
}

static void put_character(OB_NARRAY* array, uint32_t index, char16_t character) {
    *ob_narray_cell(array, index) = ob_node(character, OB_NEW_WORD, OB_CHAR);
}

constexpr OB_CLASS_KEY CHARACTERS = ob_class_key(OB_NO_GROUP, OB_CHAR);

void ot_create_chararray_from_string(COB_THIS* ctx, const char16_t* text, OBDATA* out) {
    const auto length = static_cast<uint32_t>(text ? shr_str_length(text) : 0);
    OB_NARRAY* array = ot_array_create_cells(ctx, CHARACTERS, OB_NEW_WORD, nullptr, length);
    if (array) {
        for (uint32_t i = 0; i < length; ++i)
            put_character(array, i, text[i]);
    }
    put_chararray(out, array);
}

void ot_create_bounded_chararray_from_string(COB_THIS* ctx, const char16_t* text, const OB_BOUNDS* bounds,
                                             OBDATA* out) {
    const int64_t count = int64_t{bounds->upper} - bounds->lower + 1;
    OB_NARRAY* array = nullptr;
    if (count > 0 && count <= INT32_MAX)
        array =
            ot_array_create_bounded(ctx, static_cast<uint32_t>(count), CHARACTERS, OB_NEW_WORD, 1, bounds);
    if (array && text) {
        for (uint32_t i = 0; i < array->count; ++i)
            put_character(array, i, *text ? *text++ : u'\0');
    }
    put_chararray(out, array);
}

char16_t* ot_string_cat(COB_THIS* ctx, const char16_t* a, const char16_t* b) {
    if (!a || !b)
        return a || b ? ob_dup_string(ctx, a ? a : b) : nullptr;
    const size_t length_a = shr_str_length(a);
    const size_t length_b = shr_str_length(b);
    char16_t* text = new_text(ctx, length_a + length_b);
    if (text) {
        std::copy_n(a, length_a, text);
        std::copy_n(b, length_b + 1, text + length_a);
    }
    return text;
}

// --- Long texts --------------------------------------------------------------------------------------------

// Looking for the block takes no longer than measuring has.
size_t ot_text_length(COB_THIS* ctx, const char16_t* text) {
    constexpr size_t SHORT = 64, LATEST_BLOCKS = 4, UNITS_PER_BLOCK = 64;
    if (const size_t length = shr_short_length(text); length != SIZE_MAX)
        return length;
    if (const size_t length = shr_str_prefix(text, SHORT).size(); length < SHORT)
        return length;
    uint32_t* note = shr_find_block_note(ctx->heap, ctx->lvalue_subpool, text, LATEST_BLOCKS);
    if (note && *note && !text[*note])
        return *note;
    const size_t length = shr_str_length(text);
    if (!note && length / UNITS_PER_BLOCK > LATEST_BLOCKS)
        note = shr_find_block_note(ctx->heap, ctx->lvalue_subpool, text, length / UNITS_PER_BLOCK);
    if (note)
        *note = static_cast<uint32_t>(length);
    return length;
}

void ot_forget_text_length(COB_THIS* ctx, const char16_t* text) {
    if (uint32_t* note = shr_find_block_note(ctx->heap, ctx->lvalue_subpool, text, SIZE_MAX))
        *note = 0;
}

bool ot_append_text(COB_THIS* ctx, char16_t** text, const char16_t* suffix) {
    const uint32_t* known = shr_block_note(*text);
    const size_t length = known && *known && !(*text)[*known] ? *known : shr_str_length(*text);
    const size_t added = shr_str_length(suffix);
    const size_t size = (length + added + 1) * sizeof(char16_t);
    if (size > shr_block_size(*text)) {
        void* larger = obReallocDebug(ctx, *text, size + length, ctx->lvalue_subpool); // half as much again
        if (!larger)
            return false;
        *text = static_cast<char16_t*>(larger);
    }
    std::copy_n(suffix, added + 1, *text + length);
    if (uint32_t* note = shr_block_note(*text))
        *note = static_cast<uint32_t>(length + added);
    return true;
}

// --- Blobs -------------------------------------------------------------------------------------------------

static OB_BLOB* new_blob(COB_THIS* ctx, uint64_t size) {
    return size <= INT32_MAX ? ob_alloc_blob(ctx, static_cast<uint32_t>(size)) : nullptr;
}

// The bytes and behind them `zeros` bytes 0.
static OB_BLOB* blob_of(COB_THIS* ctx, const void* bytes, uint64_t size, uint32_t zeros) {
    OB_BLOB* blob = new_blob(ctx, size + zeros);
    if (blob) {
        std::memcpy(blob->bytes(), bytes, size);
        std::memset(blob->bytes() + size, 0, zeros);
    }
    return blob;
}

OB_BLOB* ot_binary_cat(COB_THIS* ctx, const OB_BLOB* a, const OB_BLOB* b) {
    OB_BLOB* blob = new_blob(ctx, uint64_t{a->size} + b->size);
    if (blob) {
        std::memcpy(blob->bytes(), a->bytes(), a->size);
        std::memcpy(blob->bytes() + a->size, b->bytes(), b->size);
    }
    return blob;
}

bool ot_append_blob(COB_THIS* ctx, OB_BLOB** blob, const OB_BLOB* suffix) {
    const size_t size = size_t{(*blob)->size} + suffix->size;
    const size_t needed = sizeof(OB_BLOB) + size;
    if (needed > shr_block_size(*blob)) {
        void* larger = obReallocDebug(ctx, *blob, needed + size / 2, ctx->lvalue_subpool);
        if (!larger)
            return false;
        *blob = static_cast<OB_BLOB*>(larger);
    }
    std::memcpy((*blob)->bytes() + (*blob)->size, suffix->bytes(), suffix->size);
    (*blob)->size = static_cast<uint32_t>(size);
    return true;
}

char16_t ot_swapped(char16_t unit) {
    const bool is_mark = unit == 0xFEFF || unit == 0xFFFE;
    return is_mark ? unit : static_cast<char16_t>(unit << 8 | unit >> 8);
}

OB_BLOB* ot_string_to_binary(COB_THIS* ctx, const char16_t* text, uint32_t encoding, uint32_t terminator) {
    const std::u16string_view units = text ? text : u"";
    if (encoding == OT_UTF16LE || encoding == OT_UTF16BE) {
        const uint32_t zeros = terminator ? sizeof(char16_t) : 0;
        OB_BLOB* blob = blob_of(ctx, units.data(), units.size() * sizeof(char16_t), zeros);
        if (blob && encoding == OT_UTF16BE) {
            auto* first = reinterpret_cast<char16_t*>(blob->bytes());
            std::transform(first, first + units.size(), first, ot_swapped);
        }
        return blob;
    }
    std::optional<std::string> bytes;
    if (encoding == OT_ANSI || encoding == OT_UTF8)
        bytes = shr_wide_to_bytes(units, encoding == OT_UTF8 ? SHR_UTF8 : shr_code_page());
    return bytes ? blob_of(ctx, bytes->data(), bytes->size(), terminator ? 1 : 0) : blob_of(ctx, "", 0, 1);
}

OB_BLOB* ot_bytearray_to_binary(COB_THIS* ctx, OB_NARRAY* array) {
    OB_BLOB* blob = array ? new_blob(ctx, array->used()) : nullptr;
    if (blob) {
        for (uint32_t i = 0; i < blob->size; ++i)
            blob->bytes()[i] = static_cast<uint8_t>(ob_narray_cell(array, i)->value);
    }
    return blob;
}

OB_BLOB* ot_any_to_binary(COB_THIS* ctx, OBDATA* node) {
    if (node->is_null())
        return nullptr;
    if (node->is_array())
        return node->type == OB_BYTE ? ot_bytearray_to_binary(ctx, node->array) : nullptr;
    void* data = const_cast<void*>(ot_node_data(ctx, node));
    if (node->type == OB_BINARY)
        return static_cast<OB_BLOB*>(data);
    return node->type == OB_STRING && data
               ? ot_string_to_binary(ctx, static_cast<char16_t*>(data), OT_UTF16LE, 0)
               : nullptr;
}
