// Rowboard objects and pipeline definitions in libraries. Their sources are UTF-16.
#pragma once

#include "kx_export.h"

#include <string>

struct COB_THIS;

// Both give what is wrong, and after success the empty text.
constexpr char16_t FN_LIBRARY_NOT_WRITTEN[] = u"the library can't be written";

// Checks a definition, and writes it as the entries "NAME.rbo" and "NAME.srd", which is its source. A mistake
// in the text is told as "line 3: ...".
KX_API std::u16string FN_RowboardStore(COB_THIS* ctx, const char16_t* library, const std::u16string& name,
                                       const std::u16string& text);

// Writes the entry "NAME.srp". Its text is checked when it is started.
KX_API std::u16string FN_PipelineStore(COB_THIS* ctx, const char16_t* library, const std::u16string& name,
                                       const std::u16string& text);
