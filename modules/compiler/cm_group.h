// One source entry compiled into its group, from the blocks to the code.
#pragma once

#include "compiler/cm_errors.h"

namespace cm {

// The context's blocks tell where the texts stand. False when the context got errors.
bool compile_group(OB_COMPILER* compiler, OB_GROUP* group, std::span<const char16_t* const> texts,
                   const OB_BLOCK_KIND* kinds, OB_COMPILE_PASS pass);

} // namespace cm
