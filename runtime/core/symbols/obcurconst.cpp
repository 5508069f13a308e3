// Constants of the open routine and of groups, by the references that code carries.
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "kx_log.h"

#include <span>
#include <utility>

uint32_t ob_set_const(COB_THIS* ctx, OB_GROUP* group, const void* data, OB_CONST_KIND kind, uint32_t count,
                      uint32_t size) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_set_const");
    // An open routine takes the constant even when a group is given, and its offset is returned
    // unmarked.
    if (ctx->curr_routine)
        return ob_add_const_data(ctx, ctx->curr_routine->pool, data, kind, count, size);
    const uint32_t offset =
        group ? ob_add_const_data(ctx, group->pool, data, kind, count, size) : OB_NO_CONST;
    // OB_GROUP_CONST tells a group's reference from a routine's. Failure is tested first, so that
    // OB_NO_CONST reaches the caller unchanged.
    return offset == OB_NO_CONST ? OB_NO_CONST : offset | OB_GROUP_CONST;
}

const void* ob_get_const(COB_THIS* ctx, OB_GROUP* group, uint32_t reference) {
    return ob_find_const(ctx, group, reference);
}

// --- Variables' values as constants ------------------------------------------------------------------------

static uint32_t to_const(COB_THIS* ctx, OB_GROUP* group, OB_LOOKUP_ENTRY* variable) {
    constexpr uint16_t KEEPS_ARRAY = 2; // in the declaration word
    OBDATA* cell = &variable->node;
    // Nothing to convert counts as success.
    if (!variable->is_defined() || (cell->flags & OB_REFERENCE) != OB_REF_PLAIN)
        return 1;
    // An array whose declaration has the KEEPS_ARRAY bit stays as it is, also with success.
    if (cell->is_array())
        return variable->declaration & KEEPS_ARRAY ? 1 : ob_convert_array_to_const(ctx, group, cell);
    uint32_t ok = 1;
    ot_node_to_const(ctx, cell, &ok);
    return ok;
}

uint32_t ob_convert_var_table_to_const(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table) {
    if (!table || !table->lookup)
        return 1;
    // ot_node_to_const takes its pool from the context, not from a parameter. There must be no
    // return between here and the restoring below.
    OB_GROUP* const current = std::exchange(ctx->curr_group, group); // whose pool single values go to
    uint32_t result = 1;
    // A failure doesn't end the loop: the remaining variables are still converted, and a single 0
    // makes the result 0.
    for (OB_LOOKUP_ENTRY& variable : std::span(table->lookup->entries, table->lookup->used))
        result &= to_const(ctx, group, &variable);
    ctx->curr_group = current;
    return result;
}

uint32_t ob_convert_vars_to_const(COB_THIS* ctx, OB_GROUP* group) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_convert_vars_to_const");
    // An open routine's own variables come before the group's, the same choice that ob_set_const
    // makes for the pool.
    LookSymTable* table = ctx->curr_routine ? &ctx->curr_routine->variables : ob_group_variables(ctx, group);
    return ob_convert_var_table_to_const(ctx, group, table);
}
