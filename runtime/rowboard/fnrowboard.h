// What the engine asks of the row engine outside scripts.
#pragma once

#include "kx_context.h"

#include <vector>

// What a Rowboard object of the library uses: files, other such objects ("name.rbo") and global functions
// ("name.fun"). False after a run-time error.
bool FN_RowboardUses(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                     std::vector<std::u16string>* uses);
