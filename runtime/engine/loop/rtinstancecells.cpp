/*
 * Changes the cells that hold instances on behalf of the loop's steps, or refuses before the cell
 * has changed. An assignment first checks the value and the target, then asks `farewell` how the
 * old instance could go and, where the cell names a class, `accepts` whether the new one fits.
 * Only then does `refer` swap them and move the holder counts. Targets that are holders are
 * counted by the instance itself; for the others the unseen call holds what nobody else does.
 */
#include "engine/loop/rtinstancecells.h"

#include "classes/instances/obdataend.h"
#include "classes/instances/obtraits.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/context/obowned.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otassign.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttrial.h"
#include "engine/loop/rtactivation.h"
#include "engine/loop/rtsites.h"
#include "engine/operators/otany.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "numbers/errors.h"
#include "numbers/slots.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <utility>

// Follows an external entry through the group's global symbol to the group that declares the
// class. Nothing is resolved or made on the way: an unresolved symbol, an absent group or a class
// without a runtime class yet all give null.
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

// Each pair of group and handle has one place in a small table, which a colliding pair overwrites.
// A place counts only for the current code generation. A null is never taken from it, so a class
// that wasn't in use yet is looked up again at the next call.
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

RT_INNER_CALL* call_of(const RT_INSTANCE_TARGET& target) { // if it isn't entered
    // The cast is unchecked, so `is_holder` must have been found false before.
    return static_cast<RT_INNER_CALL*>(target.block);
}

// A reference to nothing counts, too.
bool has_reference(const RT_INSTANCE_TARGET& target) {
    return rt_holds_reference(target.cell) && !(target.cell->flags & OB_REFERENCE);
}

// How a target lets go of what it has, if it can.
enum class Farewell { IMPOSSIBLE, SIMPLE, ENDS_AT_ONCE, ENDS };

// Of an instance that nobody else holds. While calls are unseen their variables must not refer to it, or the
// calls hold it from now on: so they are asked first, which spares the search of the stacks where a list is
// walked. It may hold the one that takes its place, as the head of a list does.
[[gnu::noinline]] Farewell farewell_of_last(COB_THIS* ctx, const RT_INSTANCE_TARGET& target,
                                            OB_OBJECT* successor) {
    OB_OBJECT* instance = target.cell->instance;
    if (rt_is_watched(ctx) || !rt_keep_for_variables(target.block, instance))
        return Farewell::IMPOSSIBLE;
    // `rt_keep_for_variables` may just have added holders, so the count is read only now. With
    // more than one, the target's reference isn't the last.
    if (instance->holderCount() > 1)
        return Farewell::SIMPLE;
    // Counts the successor once more during the test. Where a list's head is replaced by the next
    // element, which only the head holds, `rt_ends_quietly` would compare 1 holder with 1
    // reference and refuse; so it compares 2 with 1.
    const RootHolder kept(successor && successor->holderCount() ? successor : nullptr);
    if (!rt_ends_quietly(ctx, instance))
        return Farewell::IMPOSSIBLE;
    // The context's stack top is set to the end of the slots in use while the stacks are looked
    // at, and must be put back on each way out.
    OB_VALUE_SLOT* const outer = std::exchange(ctx->stack_top, target.slots_end);
    const bool ends_at_once = ob_can_end_at_once(ctx, instance);
    ctx->stack_top = outer;
    return ends_at_once               ? Farewell::ENDS_AT_ONCE
           : target.block->is_entered ? Farewell::ENDS
                                      : Farewell::IMPOSSIBLE;
}

// Decides only, and leaves the cell as it is. The reference of a target that is no holder was
// never counted, so it can simply be dropped, unless the call itself holds that instance: then the
// handlers have to do it.
[[gnu::always_inline]] inline Farewell farewell(COB_THIS* ctx, const RT_INSTANCE_TARGET& target,
                                                OB_OBJECT* successor) {
    const OBDATA* cell = target.cell;
    if (!has_reference(target))
        return Farewell::IMPOSSIBLE;
    if (!cell->instance ||
        (target.is_holder ? cell->instance->holderCount() > 1 : !call_of(target)->holds(cell->instance)))
        return Farewell::SIMPLE;
    return target.is_holder && !target.ends_none ? farewell_of_last(ctx, target, successor)
                                                 : Farewell::IMPOSSIBLE;
}

// A class that only variables name is found by their first assignment.
[[gnu::noinline]] OB_RUNTIME_CLASS* find_wanted(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    // A failure inside the trial becomes null, for which `rt_descends` answers false, and so the
    // assignment is left to the handlers.
    const Trial trial(ctx);
    OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, group, handle);
    return trial.has_failed() ? nullptr : type;
}

// Mostly the target has had an instance of the same class before.
[[gnu::always_inline]] inline bool accepts(COB_THIS* ctx, const RT_INSTANCE_TARGET& target,
                                           const OB_RUNTIME_CLASS* type) {
    // The cheap tests come first: the class of the old instance was accepted for this cell before,
    // and the declared class itself needs no walk through the ancestors. The search that may load
    // something is the last resort.
    const OB_OBJECT_LOCAL* old = ob_as_local(target.cell->instance);
    if ((old && old->runtimeClass() == type) ||
        (type->handle == target.cell->type && type->group->id == target.group))
        return true;
    OB_GROUP* group = ob_group_data(ctx, target.group);
    const OB_RUNTIME_CLASS* wanted = group ? rt_known_class(ctx, group, target.cell->type) : nullptr;
    return group && rt_descends(type, wanted ? wanted : find_wanted(ctx, group, target.cell->type));
}

// The old instance may be the only one that refers to the successor, so a holder keeps that alive
// until the old one has gone.
[[gnu::noinline]] void end_old(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_OBJECT* successor) {
    const RootHolder kept(successor && successor->holderCount() ? successor : nullptr);
    OB_VALUE_SLOT* const outer = std::exchange(ctx->stack_top, target.slots_end);
    ob_clear_instance_ref(ctx, &target.cell->instance);
    ctx->stack_top = outer;
}

// Expects that `farewell` allowed it. The old reference is taken back while the word still has it.
// An instance that ends at once does so last, when the new one is in place and counted, since the
// old one may have held it.
[[gnu::always_inline]] inline void refer(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_OBJECT* instance,
                                         Farewell to_old) {
    OB_OBJECT** word = &target.cell->instance;
    OB_OBJECT* const old = *word;
    if (to_old == Farewell::ENDS)
        end_old(ctx, target, instance);
    else if (old && target.is_holder)
        old->removeReference(word);
    *word = instance;
    if (instance && target.is_holder)
        instance->insertReference(word, OB_HOLDER_TRACED);
    else if (instance && !instance->holderCount())
        rt_hold_in_call(call_of(target), instance);
    if (to_old == Farewell::ENDS_AT_ONCE)
        ob_end_at_once(ctx, old);
}

bool begins_quietly(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    return !ob_in_development(ctx) && ob_class_traits(ctx, type).is_quiet;
}

// An instance that only its slot has: the result of a call.
bool is_unheld(const OBDATA* value) {
    return value->is_object() && !value->is_null() && value->instance && value->instance->is_local &&
           !value->instance->holderCount();
}

// Of an instance that only refers to others, and to none by an array.
bool others_hold_referred(OB_OBJECT_LOCAL* instance) {
    // Compares each referred instance's holders with the number of fields here that lead to it.
    // With two fields for one instance, 3 holders suffice and 2 don't.
    const std::span fields = instance->allFields();
    return std::ranges::all_of(fields, [=](const OBDATA& field) {
        const auto is_same = [&](const OBDATA& other) {
            return other.is_object() && other.instance == field.instance;
        };
        return !field.is_object() || !field.instance ||
               field.instance->holderCount() > std::ranges::count_if(fields, is_same);
    });
}

} // namespace

// Mere data passes at once. Otherwise the class must ignore its destroy event, and every instance
// that the fields refer to must have a holder elsewhere. Fields that are ANY, arrays of classes or
// structures make it refuse, as their contents aren't looked into.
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
        if (!field->is_object() || ob_subkind(field->flags) & OB_CLASS_AUTOMATIC) {
            // An enumerated value names a class too, but has a number in its cell and nothing to
            // let go of.
            if (!field->is_array() && ob_subkind(field->flags) == OB_CLASS_ENUM)
                continue;
            return false;
        }
        ++references;
        fewest_holders = std::min(fewest_holders, field->instance->holderCount());
    }
    // The first test is quick but strict: it takes all references as if they led to one instance.
    // Two fields with different instances of 2 holders each fail it, as 2 > 2 is false, and pass
    // the exact one, as 2 > 1 holds for both. Without references the minimum is still UINT32_MAX,
    // which passes.
    return fewest_holders > references || (references > 1 && others_hold_referred(instance));
}

// Only arrays of structures need new instances. If their class isn't known yet, `rt_known_class`
// gives null, which counts as not quiet, and nothing grows.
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

// `ob_end_data` is tried first, and the full `destroy` runs only where that declines.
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
    // Takes the set's bits from the lowest up: for 10, which is binary 1010, the arguments 1 and
    // 3. After a failure the earlier ones keep their copies.
    for (; set; set &= set - 1) {
        OBDATA* argument = &arguments[std::countr_zero(set)].node;
        bool is_done = true;
        if (argument->is_object() && argument->instance) {
            if (argument->instance->holderCount()) // else it is a copy already
                argument->instance = ob_copy_rtinst(ctx, argument->instance);
            // A null from the copying means that memory ran out. An argument that refers to
            // nothing never gets here.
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
    // A value that nobody holds yet needs a holder afterwards: the target itself, or a call that
    // has room for another. That must be known before anything changes.
    if (!rt_holds_reference(value) &&
        !(is_unheld(value) && (target.is_holder || call_of(target)->can_hold_another())))
        return false;
    OB_OBJECT_LOCAL* instance = ob_as_local(value->instance);
    if (!has_reference(target) || ot_is_any(target.cell) ||
        (instance && instance->runtimeClass()->is_automatic))
        return false;
    if (target.cell->instance == instance)
        return true;
    const Farewell to_old = farewell(ctx, target, instance);
    // A reference to nothing fits any class, so only an instance is checked.
    if (to_old == Farewell::IMPOSSIBLE || (instance && !accepts(ctx, target, instance->runtimeClass())))
        return false;
    refer(ctx, target, instance, to_old);
    return true;
}

bool rt_assign_reference_to_any(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value,
                                const RT_BORROWERS& borrowers) {
    OBDATA* cell = target.cell;
    if (!target.is_holder || cell->declared != OB_DECLARED_ANY || !rt_holds_object(value))
        return false;
    // Two references to nothing go on, since the cell has yet to take the value's type.
    if (has_reference(target) && value->instance && cell->instance == value->instance)
        return true;
    Farewell to_old = Farewell::SIMPLE;
    // A number shares its place with the instance pointer. Without the zero, `refer` would take
    // its bits for an old instance.
    if (cell->storage() != OB_KIND_POINTER && !(cell->flags & (OB_REFERENCE | OB_IS_ARRAY)))
        cell->value = 0;
    else if (cell->type != OB_STRING)
        to_old = farewell(ctx, target, value->instance);
    else if (!rt_end_text_in_any(ctx, cell, borrowers))
        return false;
    if (to_old == Farewell::IMPOSSIBLE)
        return false;
    refer(ctx, target, value->instance, to_old);
    cell->type = value->type;
    // The cell keeps the flags that belong to its entry and takes the others from the value,
    // except those that say the value was itself a reference or borrowed.
    rt_set_flags(cell, (cell->flags & RT_OF_THE_ENTRY) |
                           (value->flags & ~(RT_OF_THE_ENTRY | OB_REFERENCE | OB_BORROWED)));
    return true;
}

bool rt_assign_text_over_reference(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, RT_TEXT_OPERAND value) {
    OBDATA* cell = target.cell;
    OB_OBJECT* const instance = cell->instance;
    if (cell->declared != OB_DECLARED_ANY || !target.is_holder || !has_reference(target) ||
        (instance && instance->holderCount() < 2)) // The text may be in its fields.
        return false;
    // The text goes in first, so that a refusal leaves the reference and its count untouched. By
    // then the cell no longer has the instance, which is why the pointer was read before.
    if (!rt_begin_text_in_any(ctx, cell, value))
        return false;
    if (instance)
        instance->removeReference(&cell->instance);
    return true;
}

// The instance is created only after all checks, and the old one is let go of only after that: if
// the creation fails, the target still has what it had.
bool rt_assign_new_instance(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_RUNTIME_CLASS* type) {
    if (!type || !(target.is_holder || call_of(target)->can_hold_another()) || ot_is_any(target.cell))
        return false;
    const Farewell to_old = farewell(ctx, target, nullptr);
    if (to_old == Farewell::IMPOSSIBLE || !accepts(ctx, target, type) || !begins_quietly(ctx, type))
        return false;
    const Trial trial(ctx);
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, type, nullptr, &instance) < 0)
        return false;
    refer(ctx, target, instance, to_old);
    return true;
}

// The slot doesn't count as a holder, so the call must have room before the instance is made.
bool rt_make_returned(COB_THIS* ctx, RT_INNER_CALL* call, OB_VALUE_SLOT* slot, OB_RUNTIME_CLASS* type) {
    if (!type || !call->can_hold_another() || !begins_quietly(ctx, type))
        return false;
    const Trial trial(ctx);
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, type, nullptr, &instance) < 0)
        return false;
    rt_hold_in_call(call, instance);
    sf_set(slot, instance, OB_NEW_POINTER, type->handle, type->group->id);
    return true;
}
