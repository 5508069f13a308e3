// Edits, and the mode of the input method that they share with other controls in which the user types.
#pragma once

#include "host/descriptors/fnfields.h"

// False for a mode that doesn't exist. A class without such a field stores nothing.
bool FN_CtlSetImeModeField(const FN_FIELDS& fields, uint16_t class_id, int32_t mode);

// Switches the calendar of an edit mask. The engine exports it, though no script name leads to it.
KX_API uint32_t fnEDITSetDropDown(COB_THIS* ctx, uint32_t count);
