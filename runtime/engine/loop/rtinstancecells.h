// What the steps do with the cells that hold instances. As with texts, false means that nothing was changed
// and the handlers have to do it: so it is wherever an instance would end, or a script run.
#pragma once

#include "classes/instances/obobjloc.h"
#include "engine/loop/rttextcells.h"

// Null unless it has been in use already: finding it loads and raises nothing.
OB_RUNTIME_CLASS* rt_known_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);

inline bool rt_descends(const OB_RUNTIME_CLASS* type, const OB_RUNTIME_CLASS* ancestor) {
    while (type && type != ancestor)
        type = type->ancestor;
    return type;
}

// A reference that isn't null: to nothing, or to a local instance that somebody holds.
inline bool rt_holds_reference(const OBDATA* cell) {
    return cell->is_object() && !cell->is_null() && !cell->is_packet() &&
           (!cell->instance || (cell->instance->is_local && cell->instance->holderCount()));
}

struct RT_INSTANCE_TARGET {
    OBDATA* cell;
    uint16_t group; // in which its class is read
    bool is_holder; // The variables of an unseen call aren't.
    RT_BORROWERS borrowers;
};

// Stores a reference. A structure is copied into the one that the target has, if `copies` allows it.
bool rt_assign_instance(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, const OBDATA* value, bool copies);
bool rt_assign_new_instance(COB_THIS* ctx, const RT_INSTANCE_TARGET& target, OB_RUNTIME_CLASS* type);
