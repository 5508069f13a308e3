/*
 * Helpers for machine code: both joins hand their outcome to one routine that writes the return
 * slot, while the rest register an object argument or look up a class's group.
 */
#include "engine/operators/otcgen.h"

#include "classes/types/obancest.h"
#include "core/context/objapi.h"
#include "core/values/ottext.h"
#include "engine/errors/rterror.h"
#include "numbers/errors.h"

static uint32_t store_joined(COB_THIS* ctx, uint16_t type, bool null, void* joined) {
    OBDATA& result = ctx->return_value->node;
    result.data = joined;
    result.flags = ob_with_storage(joined ? 0 : OB_NULL, OB_KIND_POINTER);
    result.type = type;
    // Null operands give a null result on purpose, so only a failed join of two non-null operands
    // raises the error.
    return null || joined || rt_error(ctx, errors::text_too_long);
}

uint32_t otcg_string_cat(COB_THIS* ctx, const char16_t* a, uint32_t a_null, const char16_t* b,
                         uint32_t b_null) {
    const bool null = a_null || b_null;
    // With either null flag set nothing is joined. A left text without an address but with a clear
    // flag counts as empty.
    return store_joined(ctx, OB_STRING, null, null ? nullptr : ot_string_cat(ctx, a ? a : u"", b));
}

uint32_t otcg_binary_cat(COB_THIS* ctx, const OB_BLOB* a, uint32_t a_null, const OB_BLOB* b,
                         uint32_t b_null) {
    const bool null = a_null || b_null;
    return store_joined(ctx, OB_BINARY, null, null ? nullptr : ot_binary_cat(ctx, a, b));
}

void otcg_add_object_argument_reference(COB_THIS* ctx, OBDATA* value) {
    if (value->is_object() && value->instance)
        ob_insert_inst_ref_dbg(ctx, value->instance, &value->instance);
}

OB_GROUP* otcg_embedded_group(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    return ob_resolve_class(ctx, group, handle).group;
}
