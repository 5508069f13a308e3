/*
 * Ties the names in a class's routine-name table to routines, opens routines for declarations or
 * calls, and tells which events have scripts. A lookup goes from id to entry, prototype and
 * routine entry, and a missing link gives null. The value of an OWN_ROUTINE entry is a prototype
 * index, that of an INDIRECT one an external reference, which ob_func_indirect follows to the
 * group that has the routine. ob_open_routine_inst pushes a frame that ob_close_routine_inst pops,
 * while ob_open_routine and ob_close_routine only set ctx->curr_routine.
 */
#include "core/context/obroutine.h"

#include "classes/calls/obframe.h"
#include "classes/routines/obgeneration.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

#include <string>

// What a name stands for, in the bits that elsewhere tell the subkind.
enum NameKind : uint32_t { OWN_ROUTINE = 0, INDIRECT = 1 };

// The kind is checked together with the id, so that a prototype index is never taken for an
// external reference, or the other way round. An id of the wrong kind looks like one that doesn't
// exist.
static const OB_LOOKUP_ENTRY* name_entry(const OB_TYPE_DESCRIPT* descriptor, uint32_t id, NameKind kind) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&descriptor->modules, id);
    return entry && ob_subkind(entry->node.flags) == kind ? entry : nullptr;
}

const OB_PROTOTYPE* ob_routine_prototype(const OB_TYPE_DESCRIPT* descriptor, uint32_t id) {
    const OB_LOOKUP_ENTRY* entry = name_entry(descriptor, id, OWN_ROUTINE);
    // The value must lie below the class's prototype count: with 5 prototypes, 4 is the last one
    // that leads anywhere.
    const bool exists =
        entry && descriptor->class_decl && entry->node.value < descriptor->class_decl->prototypes;
    return exists ? &descriptor->prototypes[entry->node.value] : nullptr;
}

// A routine can be declared and in use before it is compiled, so there must also be pcode with a
// size above 0.
static bool has_code(const OB_ROUTINE_ENTRY* routine) {
    return routine && routine->record->in_use && routine->pcode && routine->pcode->code_size;
}

// Null when there is none, also when it was deleted.
static OB_ROUTINE_ENTRY* routine_of(const OB_TYPE_DESCRIPT* descriptor, const OB_PROTOTYPE* prototype) {
    if (!prototype || prototype->routine == OB_NO_ID)
        return nullptr;
    OB_ROUTINE_ENTRY* routine = ob_fetch_routine(descriptor, prototype->routine, nullptr);
    return routine && routine->record->in_use ? routine : nullptr;
}

// --- Declaring ---------------------------------------------------------------------------------------------

// The id of the entry that already has the name and leads to `target`, or OB_NO_ID.
static uint32_t find_name(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, const char16_t* name, NameKind kind,
                          uint32_t target) {
    uint32_t id = ob_looksym_reference(ctx, &descriptor->modules, name);
    while (id != OB_NO_ID) {
        // A name can have several entries. If it stands first for prototype 3 and then for 5, a
        // search for 5 passes over the first and returns the id of the second.
        const OB_LOOKUP_ENTRY* entry = name_entry(descriptor, id, kind);
        if (entry && entry->node.value == target)
            break;
        id = ob_looksym_next_reference(ctx, &descriptor->modules, id);
    }
    return id;
}

// The index of the routine behind a declaration: the prototype's own one, used again, or a new one.
static uint32_t provide_routine(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DESCRIPT* descriptor,
                                const OB_ROUTINE_DECLARATION* declaration, const OB_PROTOTYPE* known) {
    OB_ROUTINE_LIST* list = descriptor->routines;
    const uint16_t prototype = declaration->prototype;
    // A routine used again keeps its index. When reuse is refused, the result is OB_NO_ID, just as
    // when no routine can be added.
    if (!known || known->routine == OB_NO_ID)
        return ob_add_routine(ctx, list, declaration->list_flag, prototype, group->subpool);
    return ob_reuse_routine(ctx, list, known->routine, prototype, group->subpool, declaration->reuse_full)
               ? known->routine
               : OB_NO_ID;
}

// Finds or adds the name, then provides the routine, and fills in the entry's node last. Declaring
// the same name again for the same target therefore gives the same id.
uint32_t ob_rout_declare(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor,
                         const OB_ROUTINE_DECLARATION* declaration, uint16_t* routine, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_rout_declare");
    *error = 0;
    // A copy, because an event's name gets its prefix here: "clicked" is looked up and entered as
    // "+clicked".
    std::u16string name = declaration->alternative ? declaration->alternative : declaration->name;
    if (declaration->kind == 1)
        name.insert(0, u"+");

    const NameKind kind = declaration->indirect ? INDIRECT : OWN_ROUTINE;
    const uint16_t target = declaration->indirect ? declaration->external : declaration->prototype;
    uint32_t id = find_name(ctx, descriptor, name.c_str(), kind, target);
    const bool is_new = id == OB_NO_ID;
    if (is_new)
        id = ob_dup_looksym_declare(ctx, &descriptor->modules, name.c_str(), nullptr);
    if (id == OB_NO_ID) {
        *error = 1;
        return OB_NO_ID;
    }

    uint32_t index = OB_NO_ID;
    if (routine && kind == OWN_ROUTINE) {
        // A new entry has no node of its own yet, so no prototype can be looked up through it; it
        // gets a new routine.
        const OB_PROTOTYPE* known = is_new ? nullptr : ob_routine_prototype(descriptor, id);
        index = provide_routine(ctx, group, descriptor, declaration, known);
        if (index == OB_NO_ID) {
            // Only an entry added by this call is taken back, so that no name is left without a
            // target. An older one stays as it was.
            if (is_new)
                ob_looksym_delete(ctx, &descriptor->modules, id);
            *error = 1;
            return OB_NO_ID;
        }
    }
    // For an indirect name no routine is made, and the caller receives the low 16 bits of
    // OB_NO_ID.
    if (routine)
        *routine = static_cast<uint16_t>(index);
    ob_next_code_generation(); // an event that had no script may have one now
    descriptor->modules.lookup->entries[id].node =
        ob_node(uint64_t{target}, ob_with_subkind(OB_ENTRY_FLAGS, kind), OB_NO_CLASS);
    return id;
}

OB_ROUTINE_ENTRY* ob_open_routine(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, uint32_t id) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_open_routine");
    OB_ROUTINE_ENTRY* routine = routine_of(descriptor, ob_routine_prototype(descriptor, id));
    if (!has_code(routine))
        return nullptr;
    // This is the class's own routine entry, not an instance, so what is declared now goes into
    // the routine itself.
    ctx->curr_routine = routine;
    return routine;
}

// A routine that was open before ob_open_routine doesn't come back: none is current afterwards.
void ob_close_routine(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_close_routine");
    ctx->curr_routine = nullptr;
}

// --- Calls -------------------------------------------------------------------------------------------------

// Some parameters must have their declared value before they can take the argument: an array to be emptied,
// and a blob of fixed length.
static bool needs_value(const OBDATA& parameter, const OBDATA& argument) {
    if (parameter.is_array())
        return argument.is_null() || !argument.value;
    return parameter.type == OB_BINARY && parameter.storage() == OB_KIND_LONG;
}

// The id of a parameter is also the position of its argument. Lending the value is tried first,
// and it is assigned only when that is refused.
bool ob_take_argument(COB_THIS* ctx, OB_GROUP* group, LookSymTable* variables, uint32_t id,
                      OBDATA* argument) {
    OB_LOOKUP_ENTRY* variable = ob_looksym_entry(variables, id);
    if (!variable)
        return false;
    OBDATA* parameter = &variable->node;
    if (needs_value(*parameter, *argument))
        ob_init_variable(ctx, group, variables, id);
    return ot_lend_value(ctx, parameter, argument) ||
           ot_set_lvalue(ctx, group->id, parameter, argument, true);
}

// The slot forgets the instance only if it holds it by value and the parameter has the same one. A
// lent slot is left alone.
void ob_leave_to_parameter(OBDATA* slot, const OBDATA& parameter) {
    const bool is_lent = slot->flags & OB_REFERENCE;
    if (slot->is_object() && !is_lent && parameter.is_object() && slot->instance == parameter.instance)
        slot->instance = nullptr;
}

// Ends an argument that the routine should have taken.
static void drop_argument(COB_THIS* ctx, OBDATA* argument) {
    // Only an argument passed by value is freed here; one that is a reference is left as it is.
    if ((argument->flags & OB_REFERENCE) == OB_REF_PLAIN)
        rtDataFree(ctx, argument);
}

uint32_t ob_open_routine_inst(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor, uint32_t id,
                              OBDATA* arguments, uint32_t stride, uint32_t count, uint32_t frame_kind) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_open_routine_inst");
    const auto argument = [&](uint32_t i) {
        // The stride is in bytes, so the slots may be parts of larger records: with a stride of
        // 48, argument 2 starts at byte 96.
        return reinterpret_cast<OBDATA*>(reinterpret_cast<uint8_t*>(arguments) + size_t{i} * stride);
    };
    const OB_ROUTINE_ENTRY* routine = routine_of(descriptor, ob_routine_prototype(descriptor, id));
    OB_ROUTINE_ENTRY* instance =
        routine ? ob_push_routine(ctx, routine, ctx->lvalue_subpool, group->id, descriptor->decl->handle,
                                  static_cast<uint16_t>(id), frame_kind, count)
                : nullptr;
    // Counts the arguments that the instance has taken, and so marks where the cleaning up below
    // has to begin. Without an instance it stays 0, and all of them are dropped.
    uint32_t taken = 0;
    while (instance && taken < count &&
           ob_take_argument(ctx, group, &instance->variables, taken, argument(taken)))
        ++taken;
    if (instance && taken == count) {
        ctx->curr_routine = instance;
        return 1;
    }

    // If argument 2 of 4 fails, 0 and 1 are already with the instance and go with its frame, while
    // 2 and 3 are dropped here.
    for (; taken < count; ++taken)
        drop_argument(ctx, argument(taken));
    if (instance)
        ob_pop_routine(ctx);
    return 0;
}

void ob_close_routine_inst(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_close_routine_inst");
    ob_pop_routine(ctx);
}

// The three in/out values move on together with each reference, so after a result of 0 they may
// already name a place part of the way along.
uint32_t ob_func_indirect(COB_THIS* ctx, OB_GROUP** group, OB_TYPE_DESCRIPT** descriptor, uint32_t* id) {
    constexpr uint32_t MAX_STEPS = 100; // damaged groups can refer to each other
    // The last step can still find the routine itself, so a chain of 99 references succeeds and
    // one of 100 gives 0.
    for (uint32_t step = 0; *descriptor && step < MAX_STEPS; ++step) {
        const OB_LOOKUP_ENTRY* entry = name_entry(*descriptor, *id, INDIRECT);
        if (!entry)
            return name_entry(*descriptor, *id, OWN_ROUTINE) != nullptr;
        OB_GLBSYM_ENTRY symbol;
        if (!ob_resolve_global(ctx, *group, static_cast<uint32_t>(entry->node.value), &symbol) ||
            symbol.kind() != OB_GLBSYM_FUNC)
            return 0;
        *group = ob_group_data(ctx, symbol.group);
        *descriptor = *group ? ob_declared_descriptor(*group, symbol.type) : nullptr;
        *id = symbol.id;
    }
    return 0;
}

// --- Scripts of events -------------------------------------------------------------------------------------

static bool scripts_itself(const COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t vtable_id) {
    const OB_TYPE_DESCRIPT* descriptor =
        type.group ? ob_declared_descriptor(type.group, type.handle) : nullptr;
    if (!descriptor || !descriptor->vtable || vtable_id >= descriptor->class_decl->slots)
        return false;
    const OB_VTABLE_SLOT& slot = descriptor->vtable[vtable_id];
    // An inherited slot names the ancestor's group and handle, so only a slot that names this very
    // class counts as its own script.
    if (slot.group != type.group->id || slot.handle != type.handle || slot.routine == OB_NO_ID)
        return false;
    // While the sources are at hand, a routine may be declared and not compiled.
    const OB_GROUP_SLOT* place = ob_group_slot(ctx, type.group->id);
    // With the sources loaded, the routine must have code as well; otherwise the filled slot is
    // proof enough.
    return !place || !place->sources_loaded || has_code(ob_fetch_routine(descriptor, slot.routine, nullptr));
}

uint32_t ob_does_event_script_exist(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    return group && scripts_itself(ctx, ob_resolve_class(ctx, group, ob_key_type(key)), vtable_id);
}

// The class itself is looked at before the first step up, and the walk ends at the nearest class
// with a script.
uint32_t ob_is_event_scripted(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id) {
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    if (!group)
        return 0;
    AncestorWalk walk(ctx, ob_resolve_class(ctx, group, ob_key_type(key)));
    do {
        if (scripts_itself(ctx, walk.at(), vtable_id))
            return 1;
    } while (walk.up());
    return 0;
}

// The name comes from the routine-name table, so that of an event still has its leading "+".
const char16_t* ob_get_class_name_ptr(COB_THIS*, OB_TYPE_DESCRIPT* descriptor, uint32_t id) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&descriptor->modules, id);
    return entry ? ob_looksym_name(&descriptor->modules, entry) : nullptr;
}
