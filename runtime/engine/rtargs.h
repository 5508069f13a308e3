// How built-in functions read their arguments and store their result, and what the engine knows of a type by
// its word.
//
// A getter that hands out text or a blob takes it from the argument's cell, which it clears; read-only
// arguments are copied. What no getter took, the call frees. A missing argument reads as null, and so does
// one passed by reference, which only ot_get_next_lvalue_arg is for.
#pragma once

#include "core/ottools.h"

KX_API void ot_set_arglist(COB_THIS* ctx, const RT_ARGUMENTS& arguments);
KX_API OBDATA*
ot_get_next_lvalue_arg(COB_THIS* ctx);             // null when there is none; by reference: holds the packet
KX_API OB_REFPAK* ot_arg_packet(OBDATA* argument); // null for an argument not passed by reference
KX_API int32_t ot_get_simple_longarg(COB_THIS* ctx, uint32_t* null); // without conversion
KX_API int32_t ot_get_longarg(COB_THIS* ctx, uint32_t* null);
// Text; of an argument of another type that keeps its data out of line, that data.
KX_API char16_t* ot_get_valptr_arg(COB_THIS* ctx, uint32_t* null);

KX_API void ot_set_return_val(COB_THIS* ctx, OBDATA* value); // takes the value over
KX_API void ot_no_return_val(COB_THIS* ctx);
KX_API void ot_set_return_null(COB_THIS* ctx, uint16_t type);
KX_API OB_VALUE_SLOT* rtReturnValGet(COB_THIS* ctx);

KX_API uint16_t ot_type_srch(const char16_t* name); // the built-in type of that keyword, or OB_NO_ID
KX_API OT_TYPE_ATTR ot_type_attr(uint16_t type);
KX_API uint32_t ot_type_loc(const OBDATA* node); // 1 when the node's data lives out of line
// As scripts write it; empty for a type that isn't there.
KX_API const char16_t* ot_get_class_name(COB_THIS* ctx, OB_GROUP* group, uint16_t type);
KX_API void rtDataFree(COB_THIS* ctx, OBDATA* node);
