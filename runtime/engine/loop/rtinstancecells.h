// What the steps do with the cells that hold instances. As with texts, false means that nothing was changed
// and the handlers have to do it: so it is wherever an instance would end, or a script run.
#pragma once

#include "classes/instances/obobjloc.h"
#include "engine/loop/rttextcells.h"

// Null unless it has been in use already: finding it loads and raises nothing.
OB_RUNTIME_CLASS* rt_known_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);

// Whether instances of the structure, and those in its fields, begin without a script.
bool rt_is_quiet_structure(COB_THIS* ctx, OB_RUNTIME_CLASS* type);

inline bool rt_descends(const OB_RUNTIME_CLASS* type, const OB_RUNTIME_CLASS* ancestor) {
    while (type && type != ancestor)
        type = type->ancestor;
    return type;
}

// Whether the instance is a plain reference that may stand where one of the class is wanted, as far as that
// is known: false also says that somebody has to look.
inline bool rt_is_known_as(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, OB_OBJECT* instance) {
    const OB_OBJECT_LOCAL* local = ob_as_local(instance);
    return local && group && !local->runtimeClass()->is_automatic &&
           rt_descends(local->runtimeClass(), rt_known_class(ctx, group, handle));
}

// A reference that isn't null: to nothing, or to an instance.
inline bool rt_is_reference(const OBDATA* cell) {
    constexpr uint16_t KIND = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
    return (cell->flags & KIND) == (OB_NEW_POINTER & KIND) && !cell->is_packet() &&
           ob_names_class(cell->type);
}

// The same to nothing, or to a local instance that somebody holds.
inline bool rt_holds_reference(const OBDATA* cell) {
    return rt_is_reference(cell) &&
           (!cell->instance || (cell->instance->is_local && cell->instance->holderCount()));
}

// The same, but to no structure: those are copied, and compared by their fields.
inline bool rt_holds_object(const OBDATA* cell) {
    return rt_holds_reference(cell) &&
           !(cell->instance && ob_as_local(cell->instance)->runtimeClass()->is_automatic);
}

// Whether ending it runs no script, and ends no other instance.
bool rt_ends_quietly(COB_THIS* ctx, OB_OBJECT* instance);

// To so many elements, if new ones need no script. New instances may be made only while nobody records that.
bool rt_grow_array(COB_THIS* ctx, const OB_NARRAY* array, uint32_t count, bool may_make_instances);

// Ends a structure that is mere data and that nobody holds any more, while the slots end at `top`. Who knows
// that none of them has anything of it says so.
void rt_end_structure(COB_THIS* ctx, OB_OBJECT* structure, OB_VALUE_SLOT* top, bool is_on_no_stack = false);

// Gives the arguments of the set values of their own, where the code would have copied them. False after an
// error, without memory.
bool rt_copy_arguments(COB_THIS* ctx, OB_VALUE_SLOT* arguments, uint32_t set);

struct RT_INSTANCE_TARGET {
    OBDATA* cell;
    uint16_t group; // in which its class is read
    bool is_holder; // The variables of an unseen call aren't.
    bool ends_none; // What it has had mustn't end, since that might have held the target's own instance.
    OB_VALUE_SLOT* slots_end;
    struct RT_ACTIVATION* block; // whose step makes the assignment
};

bool rt_assign_reference(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value);
// The same for one that was declared ANY, and holds a reference, a text, a number in its cell or nothing yet.
bool rt_assign_reference_to_any(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value,
                                const RT_BORROWERS& borrowers);
// A text, where that one holds a reference.
bool rt_assign_text_over_reference(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, RT_TEXT_OPERAND value);
bool rt_assign_new_instance(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_RUNTIME_CLASS* type);
// Into a slot; the unseen call holds it.
bool rt_make_returned(COB_THIS* ctx, struct RT_INNER_CALL* call, OB_VALUE_SLOT* slot, OB_RUNTIME_CLASS* type);
