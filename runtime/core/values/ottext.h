// Strings, character arrays and blobs made from each other. Results are new and live in the l-value sub-pool;
// null means that the memory can't be had, or what is said.
//
// A char array is put into a cell as its value, flags and type: what the cell's role says stays. One that
// can't be made leaves a null array there.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API char16_t* ot_get_string_from_char(COB_THIS* ctx, uint32_t character);
KX_API char16_t* ot_get_string_from_chararray(COB_THIS* ctx, OB_NARRAY* array);
KX_API void ot_create_chararray_from_string(COB_THIS* ctx, const char16_t* text, OBDATA* out);
KX_API void ot_create_bounded_chararray_from_string(COB_THIS* ctx, const char16_t* text,
                                                    const OB_BOUNDS* bounds, OBDATA* out);

KX_API char16_t* ot_string_cat(COB_THIS* ctx, const char16_t* a,
                               const char16_t* b); // null for two null texts
KX_API OB_BLOB* ot_binary_cat(COB_THIS* ctx, const OB_BLOB* a, const OB_BLOB* b);

char16_t ot_swapped(char16_t unit); // its two bytes, unless it is a byte-order mark
enum OT_ENCODING : uint32_t { OT_ANSI = 0, OT_UTF16LE = 1, OT_UTF8 = 2, OT_UTF16BE = 3 };
// Text that has no form in the encoding gives a single byte 0, and so does an unknown encoding.
KX_API OB_BLOB* ot_string_to_binary(COB_THIS* ctx, const char16_t* text, uint32_t encoding,
                                    uint32_t terminator);
KX_API OB_BLOB* ot_bytearray_to_binary(COB_THIS* ctx, OB_NARRAY* array); // null for a null array
// A BINARY value gives its own blob, not a copy. Null for a value without bytes.
KX_API OB_BLOB* ot_any_to_binary(COB_THIS* ctx, OBDATA* node);

// --- Long texts --------------------------------------------------------------------------------------------
// The block of a long text notes its length. Whoever may have shortened a variable's text where it lies says
// so.

size_t ot_text_length(COB_THIS* ctx, const char16_t* text); // of any text; a variable's is measured only once
void ot_forget_text_length(COB_THIS* ctx, const char16_t* text);
// To a block of the caller's, which may move and gets room to spare. False, with no change, without memory.
bool ot_append_text(COB_THIS* ctx, char16_t** text, const char16_t* suffix);
bool ot_append_blob(COB_THIS* ctx, OB_BLOB** blob, const OB_BLOB* suffix);
