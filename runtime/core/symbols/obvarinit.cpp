// The initial values of variables, and what becomes of a group's globals when a run starts and a group is
// saved.
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"

#include <utility>

// --- Variables ---------------------------------------------------------------------------------------------

static void init_array(COB_THIS* ctx, OB_GROUP* group, const LookSymTable* table, OB_LOOKUP_ENTRY* variable) {
    OBDATA* cell = &variable->node;
    if (cell->storage() == OB_KIND_CONSTANT) {
        // The cell still refers to a stored constant, from which the array is made. Without a
        // group, OB_NO_GROUP is passed.
        ob_array_from_const(ctx, cell, group ? group->id : OB_NO_GROUP, true);
        return;
    }
    // An array that is already there is kept, so a second call doesn't replace it.
    if (cell->array)
        return;
    cell->flags &= ~OB_BORROWED; // A damaged entry can have the mark.
    // Serves an array declared without bounds. Its flags leave out OB_IS_ARRAY, just as
    // ob_array_declare stores them.
    const OB_ARRAYDEF unbounded = {0, static_cast<uint16_t>(cell->flags & ~OB_IS_ARRAY)};
    const bool declared = variable->extra != OB_NO_CONST;
    const auto* definition =
        declared ? reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(table->pool, variable->extra))
                 : &unbounded;
    cell->array = ob_init_array(ctx, definition, group, cell->type, true);
}

void ob_init_variable(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, uint32_t id) {
    OB_LOOKUP_ENTRY* variable = ob_looksym_entry(table, id);
    // Cells that refer to something else are left alone: their word isn't a value of their own to
    // set up.
    if (!variable || (variable->node.flags & OB_REFERENCE) != OB_REF_PLAIN)
        return;
    if (variable->node.is_array())
        init_array(ctx, group, table, variable);
    else
        ot_init_var_node(ctx, group, &variable->node);
}

// Numbers that fit the cell start as they are declared.
static bool starts_as_declared(const OBDATA& cell) {
    // An integer cell that holds its number itself passes and is skipped, while pointers,
    // constants, OB_BINARY, OB_ANY and arrays go through ob_init_variable.
    const OB_STORAGE_KIND storage = cell.storage();
    return storage != OB_KIND_POINTER && storage != OB_KIND_CONSTANT && cell.type != OB_BINARY &&
           cell.type != OB_ANY && !cell.is_array();
}

void ob_init_global_vars(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, OB_ROUTINE_ENTRY* routine,
                         uint32_t first) {
    // The given routine counts as the current one while the cells are set up. The former one must
    // come back afterwards, or the caller would go on in the wrong routine.
    OB_ROUTINE_ENTRY* const open = std::exchange(ctx->curr_routine, routine);
    // Variables below `first` keep their values, so a caller can set up only those added since.
    for (uint32_t id = first; id < table->lookup->used; ++id) {
        if (!starts_as_declared(table->lookup->entries[id].node))
            ob_init_variable(ctx, group, table, id);
    }
    ctx->curr_routine = open;
}

// --- A group's globals -------------------------------------------------------------------------------------

void ob_init_group_global_vars(COB_THIS* ctx, OB_GROUP* group) {
    // In these three modes the globals aren't given initial values.
    const bool has_values =
        ctx->mode != OB_MODE_BUILD && ctx->mode != OB_MODE_COMPILE_LIST && ctx->mode != OB_MODE_REPORT_OBJECT;
    LookSymTable* table = ob_group_variables(ctx, group);
    if (has_values && ctx->runtime_on && table && table->lookup)
        ob_init_global_vars(ctx, group, table, nullptr);
}
