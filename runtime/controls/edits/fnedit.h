// Edits, and the mode of the input method that they share with other controls in which the user types.
#pragma once

#include "host/descriptors/fnfields.h"
#include "ws/controls/text/ws_edit.h"

#include <optional>

constexpr uint32_t FN_EditAlignment(enums::alignment alignment) {
    return alignment == enums::alignment::center  ? ES_CENTER
           : alignment == enums::alignment::right ? ES_RIGHT
                                                  : ES_LEFT;
}

// In a text of many lines Enter is the default button's, if there is one, and Tab needs Ctrl. The answer to
// these keys, and none for other messages.
std::optional<intptr_t> FN_KeysOfManyLines(const struct FN_CTLMESSAGE& message);

// False for a mode that doesn't exist. A class without such a field stores nothing.
bool FN_CtlSetImeModeField(const FN_FIELDS& fields, uint16_t class_id, int32_t mode);
