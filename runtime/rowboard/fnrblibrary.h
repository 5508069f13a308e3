// Rowboard objects in libraries.
#pragma once

#include <string>

struct COB_THIS;

// Checks a definition, and writes it as the entries "NAME.rbo" and "NAME.srd", which is its source in UTF-16.
// It gives what is wrong, as "line 3: ..." for a mistake in the text, and after success the empty text.
std::u16string FN_RowboardStore(COB_THIS* ctx, const char16_t* library, const std::u16string& name,
                                const std::u16string& text, const char16_t* comment = nullptr);
