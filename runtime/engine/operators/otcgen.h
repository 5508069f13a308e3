// What code compiled to machine code calls where p-code has an instruction.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// The result goes to the return slot without counting as the routine's. 1, or what raising 20516 gave.
KX_API uint32_t otcg_string_cat(COB_THIS* ctx, const char16_t* a, uint32_t a_null, const char16_t* b,
                                uint32_t b_null);
KX_API uint32_t otcg_binary_cat(COB_THIS* ctx, const OB_BLOB* a, uint32_t a_null, const OB_BLOB* b,
                                uint32_t b_null);
KX_API void otcg_add_object_argument_reference(COB_THIS* ctx, OBDATA* value); // makes it a root holder
KX_API OB_GROUP* otcg_embedded_group(COB_THIS* ctx, OB_GROUP* group,
                                     uint16_t handle); // that defines the class
