// The instructions of try statements.
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "core/values/otassign.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttry.h"
#include "engine/instructions/sfhandler.h"
#include "engine/loop/rtinstancecells.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

#include <utility>

namespace {

uint32_t push_try(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    return ob_push_exception(ctx, operands[0], operands[1]);
}

uint32_t pop_try(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    ob_pop_exception(ctx);
    return 1;
}

// Whether the exception is of the class or of one below it. The system's classes stay the same ones, so that
// one that isn't known has no instances.
bool is_of_class(COB_THIS* ctx, OB_OBJECT* exception, OB_GROUP* class_group, uint16_t handle) {
    const OB_OBJECT_LOCAL* local = ob_as_local(exception);
    if (local && ob_handle_kind(handle) == OB_HANDLE_SYSTEM)
        return rt_descends(local->runtimeClass(), rt_known_class(ctx, class_group, handle));
    if (rt_is_known_as(ctx, class_group, handle, exception))
        return true;
    OB_GROUP* group = nullptr;
    const uint16_t type = ob_get_obinst_class(ctx, exception, &group);
    return ob_find_type_ancestor(ctx, class_group, handle, group, type) == 1;
}

// Gives the saved exception to the catch variable if that is of its class or of an ancestor.
bool catch_into(COB_THIS* ctx, OB_REFPAK* variable) {
    ctx->last_error = OB_ERROR_NONE;
    if (!variable || !ctx->saved_exception || !ob_names_class(variable->type) ||
        !is_of_class(ctx, ctx->saved_exception, ob_group_data(ctx, variable->group), variable->type))
        return false;
    if (variable->kind == OB_REFPAK_CELL && !ob_subkind(variable->flags)) // its class is checked by now
        ot_assign_lvalue_obinst(ctx, variable->cell, ctx->saved_exception, 0);
    else
        ot_assign_ref_obinst(ctx, variable, ctx->saved_exception, 0, variable->type);
    ctx->saved_exception = nullptr;
    return true;
}

uint32_t catch_exception(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    OB_REFPAK* variable = slot->node.is_packet() ? slot->node.packet : nullptr;
    const bool is_own = slot->node.slot.flags & OB_SLOT_OWNS_PACKET;
    sf_set(slot, catch_into(ctx, variable), OB_NEW_WORD, OB_BOOL);
    if (is_own)
        ot_free_refpak(ctx, variable);
    return 1;
}

uint32_t throw_exception(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OBDATA& thrown = sf_pop(ctx)->node;
    if (!thrown.is_object() || thrown.is_null() || !thrown.instance)
        rt_error(ctx, errors::null_object);
    else
        rt_throw(ctx, thrown.instance);
    return 0; // Nothing runs behind it, even if errors are suppressed.
}

uint32_t gosub(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    if (RT_TRY_RECORD* statement = ob_get_level_exception(ctx))
        statement->state = RT_IN_FINALLY;
    if (!ob_push_gosub(ctx, ctx->pc))
        return 0;
    ctx->pc = operands[0];
    return 1;
}

uint32_t return_sub(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const RT_TRY_RECORD* statement = ob_get_level_exception(ctx);
    const RT_GOSUB_RECORD* call = ob_get_level_gosub(ctx);
    if (statement && call) {
        if (call->had_exception && !call->saved_exception) { // or the script would go on as after no error
            rt_error(ctx, errors::null_object);
            return 0;
        }
        ctx->pc = call->return_location;
    } else {
        rt_error(ctx, errors::bad_subroutine_return);
    }
    if (call)
        ob_pop_gosub(ctx);
    return statement && call;
}

} // namespace

void sf_enter_try_handlers(RT_HANDLERS& table) {
    table[SM_PUSH_TRY] = push_try;
    table[SM_POP_TRY] = pop_try;
    table[SM_CATCH_EXCEPTION] = catch_exception;
    table[SM_THROW_EXCEPTION] = throw_exception;
    table[SM_GOSUB] = gosub;
    table[SM_RETURN_SUB] = return_sub;
}
