// What the engine itself needs of ids and of the thread's error information, beside the exported utilities.
#pragma once

#include "kxi.h"

#include <optional>
#include <string>

// The id comes from the system's random device. When that fails the id is all zeros.
KXRESULT KXUtil_NewKXIID(KXIID* out);

std::u16string kxi_id_text(const KXIID& id);
// Blanks may stand before the id, and anything behind it.
std::optional<KXIID> kxi_read_id(std::u16string_view text);

// Replaces what KXUtil_TakeErrorInfo tells the calling thread.
void kxi_set_error_info(std::u16string description, std::u16string source);
