// The shortcut of a FETCH into local variables. It stands before the instructions that push them, and finds
// the transaction in the topmost slot. 1 when it has done their work, 0 with nothing changed when they must
// do it.
#pragma once

#include "engine/instructions/sfhandler.h"

uint32_t sf_fetch_again(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*);
