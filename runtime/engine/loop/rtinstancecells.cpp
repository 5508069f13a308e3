#include "engine/loop/rtinstancecells.h"

#include "classes/instances/obdataend.h"
#include "classes/instances/obtraits.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otassign.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtsites.h"
#include "engine/operators/otany.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "numbers/errors.h"
#include "numbers/slots.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

static OB_RUNTIME_CLASS* find_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    if (entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL) {
        OB_GLBSYM_ENTRY* symbol = ob_glbsym_entry(group->globals, static_cast<uint16_t>(entry->node.value));
        if (!symbol || !ob_glbsym_state(*symbol).is_resolved())
            return nullptr;
        group = ob_group_data(ctx, symbol->group);
        handle = symbol->id;
    }
    const OB_TYPE_DESCRIPT* type = group ? ob_declared_descriptor(group, handle) : nullptr;
    return type ? type->runtime_class.load(std::memory_order_acquire) : nullptr;
}

OB_RUNTIME_CLASS* rt_known_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    if (ob_handle_kind(handle) == OB_HANDLE_SYSTEM)
        group = ctx->sys_group;
    auto& known = rt_call_sites(ctx).classes;
    RT_KNOWN_CLASS& place = known[(reinterpret_cast<uintptr_t>(group) / 64 + handle) % std::size(known)];
    if (place.group != group || place.handle != handle || place.generation != ob_code_generation() ||
        !place.type) [[unlikely]]
        place = {group, ob_code_generation(), find_class(ctx, group, handle), handle};
    return place.type;
}

namespace {

// --- References --------------------------------------------------------------------------------------------

// A reference to nothing counts, too.
bool has_reference(const RT_INSTANCE_TARGET& target) {
    return rt_holds_reference(target.cell) && !(target.cell->flags & OB_REFERENCE);
}

[[gnu::always_inline]] inline bool can_let_go(COB_THIS* ctx, const RT_INSTANCE_TARGET& target) {
    const OBDATA* cell = target.cell;
    if (!has_reference(target))
        return false;
    if (!cell->instance)
        return true;
    return target.is_holder ? cell->instance->holderCount() > 1 || (target.can_end && !rt_is_watched(ctx) &&
                                                                    rt_ends_quietly(ctx, cell->instance))
                            : cell->instance != *target.made;
}

// Mostly the target has had an instance of the same class before.
[[gnu::always_inline]] inline bool accepts(COB_THIS* ctx, const RT_INSTANCE_TARGET& target,
                                           const OB_RUNTIME_CLASS* type) {
    const OB_OBJECT_LOCAL* old = ob_as_local(target.cell->instance);
    if ((old && old->runtimeClass() == type) ||
        (type->handle == target.cell->type && type->group->id == target.group))
        return true;
    OB_GROUP* group = ob_group_data(ctx, target.group);
    return group && rt_descends(type, rt_known_class(ctx, group, target.cell->type));
}

// What the target has held ends if that was its last holder.
void refer(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_OBJECT* instance) {
    OB_OBJECT** word = &target.cell->instance;
    if (*word && target.is_holder && (*word)->holderCount() > 1) {
        (*word)->removeReference(word);
    } else if (*word && target.is_holder) {
        OB_VALUE_SLOT* const outer = std::exchange(ctx->stack_top, target.slots_end);
        ob_clear_instance_ref(ctx, word);
        ctx->stack_top = outer;
    }
    *word = instance;
    if (instance && target.is_holder)
        instance->insertReference(word, OB_HOLDER_TRACED);
}

bool begins_quietly(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    return !ob_in_development(ctx) && ob_class_traits(ctx, type).is_quiet;
}

// An instance that only its slot has: the result of a call.
bool is_unheld(const OBDATA* value) {
    return value->is_object() && !value->is_null() && value->instance && value->instance->is_local &&
           !value->instance->holderCount();
}

} // namespace

bool rt_ends_quietly(COB_THIS* ctx, OB_OBJECT* object) {
    OB_OBJECT_LOCAL* instance = ob_as_local(object);
    if (!instance)
        return false;
    const OB_CLASS_TRAITS& traits = ob_class_traits(ctx, instance->runtimeClass());
    if (traits.is_data || traits.is_nested || instance->runtimeClass()->is_menu || !traits.ignores_destroy)
        return traits.is_data;
    uint32_t references = 0, fewest_holders = UINT32_MAX;
    for (uint32_t i = 0; const OBDATA* field = instance->field(i); ++i) {
        if (field->type == OB_ANY || ot_is_any(field))
            return false;
        if (!ob_names_class(field->type) || !field->value)
            continue;
        if (!field->is_object() || field->is_packet() || ob_subkind(field->flags) & OB_CLASS_AUTOMATIC)
            return false;
        ++references;
        fewest_holders = std::min(fewest_holders, field->instance->holderCount());
    }
    return fewest_holders > references; // Others hold all to which it refers, even if that is the same one.
}

bool rt_grow_array(COB_THIS* ctx, const OB_NARRAY* array, uint32_t count, bool may_make_instances) {
    const uint16_t type = ob_key_type(array->element_type);
    if (ob_names_class(type) && ob_subkind(array->flags) & OB_CLASS_AUTOMATIC &&
        !(may_make_instances &&
          rt_is_quiet_structure(
              ctx, rt_known_class(ctx, ob_group_data(ctx, ob_key_group(array->element_type)), type))))
        return false;
    const Trial trial(ctx);
    return ob_dynarray_grow(ctx, array->dynamic, count, true) && !trial.has_failed();
}

void rt_end_structure(COB_THIS* ctx, OB_OBJECT* structure, OB_VALUE_SLOT* top, bool is_on_no_stack) {
    OB_VALUE_SLOT* const outer = std::exchange(ctx->stack_top, top);
    if (!ob_end_data(ctx, structure, is_on_no_stack))
        structure->destroy(true, true);
    ctx->stack_top = outer;
}

bool rt_is_quiet_structure(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    return type && ob_is_mere_value(type) && begins_quietly(ctx, type);
}

bool rt_copy_arguments(COB_THIS* ctx, OB_VALUE_SLOT* arguments, uint32_t set) {
    for (; set; set &= set - 1) {
        OBDATA* argument = &arguments[std::countr_zero(set)].node;
        bool is_done = true;
        if (argument->is_object() && argument->instance) {
            if (argument->instance->holderCount()) // else it is a copy already
                argument->instance = ob_copy_rtinst(ctx, argument->instance);
            is_done = argument->instance;
        } else if (argument->is_array()) {
            is_done = rt_owns_data(argument) || ot_duplicate_any(ctx, argument);
        } else if ((rt_holds_text(argument) || rt_holds_moment(argument)) && !rt_owns_data(argument)) {
            argument->flags = OB_NEW_POINTER;
            is_done = ot_dup_node_data(ctx, argument);
        }
        if (!is_done)
            return rt_error(ctx, errors::out_of_memory);
    }
    return true;
}

bool rt_assign_reference(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value) {
    if (!rt_holds_reference(value) && !(target.can_end && is_unheld(value)))
        return false;
    OB_OBJECT_LOCAL* instance = ob_as_local(value->instance);
    if (!has_reference(target) || ot_is_any(target.cell) ||
        (instance && instance->runtimeClass()->is_automatic))
        return false;
    if (target.cell->instance == instance)
        return true;
    if (!can_let_go(ctx, target) || (instance && !accepts(ctx, target, instance->runtimeClass())))
        return false;
    refer(ctx, target, instance);
    return true;
}

bool rt_assign_reference_to_any(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value,
                                const RT_BORROWERS& borrowers) {
    OBDATA* cell = target.cell;
    if (!target.is_holder || cell->declared != OB_DECLARED_ANY || !rt_holds_reference(value) ||
        !value->instance || ob_as_local(value->instance)->runtimeClass()->is_automatic)
        return false;
    if (has_reference(target) && cell->instance == value->instance)
        return true;
    if (cell->storage() != OB_KIND_POINTER && !(cell->flags & (OB_REFERENCE | OB_IS_ARRAY)))
        cell->value = 0;
    else if (cell->type == OB_STRING ? !rt_end_text_in_any(ctx, cell, borrowers) : !can_let_go(ctx, target))
        return false;
    refer(ctx, target, value->instance);
    cell->type = value->type;
    rt_set_flags(cell, (cell->flags & RT_OF_THE_ENTRY) |
                           (value->flags & ~(RT_OF_THE_ENTRY | OB_REFERENCE | OB_BORROWED)));
    return true;
}

bool rt_assign_text_over_reference(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, RT_TEXT_OPERAND value) {
    OBDATA* cell = target.cell;
    OB_OBJECT* const instance = cell->instance;
    if (cell->declared != OB_DECLARED_ANY || !target.is_holder || !can_let_go(ctx, target) ||
        (instance && instance->holderCount() < 2)) // The text may be in its fields.
        return false;
    if (!rt_begin_text_in_any(ctx, cell, value))
        return false;
    if (instance)
        instance->removeReference(&cell->instance);
    return true;
}

bool rt_assign_new_instance(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_RUNTIME_CLASS* type) {
    if (!type || !(target.is_holder || !*target.made) || ot_is_any(target.cell) || !can_let_go(ctx, target) ||
        !accepts(ctx, target, type) || !begins_quietly(ctx, type))
        return false;
    const Trial trial(ctx);
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, type, nullptr, &instance) < 0)
        return false;
    refer(ctx, target, instance);
    if (!target.is_holder) {
        *target.made = instance;
        instance->insertReference(target.made, OB_HOLDER_ROOT);
    }
    return true;
}
