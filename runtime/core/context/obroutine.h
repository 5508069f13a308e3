// Routines by name: declared by the compiler, opened for declarations, opened as an instance for each call.
//
// Names of events carry a leading "+", so that an event and a function may share a name.
#pragma once

#include "kx_class.h"
#include "kx_export.h"

struct OB_ROUTINE_DECLARATION {
    const char16_t* name;
    const char16_t* alternative; // used in place of the name, or null
    uint32_t kind;               // 1: an event
    bool indirect;               // a function of another group, named by `external`
    uint16_t prototype;
    uint16_t external; // index of the external reference
    bool list_flag;    // the top bit of the routine index
    bool reuse_full;   // a routine declared again loses its code and constants
};

// The id in the class's routine-name table, or OB_NO_ID with error 1. `routine` receives the routine's index
// and may be null: then none is made.
KX_API uint32_t ob_rout_declare(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor,
                                const OB_ROUTINE_DECLARATION* declaration, uint16_t* routine,
                                uint32_t* error);

// Null, with the open routine as it was, for one that has no code.
KX_API OB_ROUTINE_ENTRY* ob_open_routine(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, uint32_t id);
KX_API void ob_close_routine(COB_THIS* ctx);

// Opens a routine for a call. The new instance takes over the arguments' out-of-line data and clears their
// cells, also when it fails; numbers in the slots' own room are copied. The result is 1, or 0 with no frame
// left behind. The arguments are `stride` bytes apart.
uint32_t ob_open_routine_inst(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* descriptor, uint32_t id,
                              OBDATA* arguments, uint32_t stride, uint32_t count, uint32_t frame_kind);
// The same for one argument of a routine that is open already: false after an error, with the argument as it
// was.
bool ob_take_argument(COB_THIS* ctx, OB_GROUP* group, LookSymTable* variables, uint32_t id, OBDATA* argument);
// The slot of an argument forgets the instance that a parameter by value has now. Else that would be left to
// the collector when the parameter gets another one.
void ob_leave_to_parameter(OBDATA* slot, const OBDATA& parameter);
void ob_close_routine_inst(COB_THIS* ctx); // can run scripts, as ob_pop_routine does

// The prototype behind an id of the class's routine-name table; null when the name leads to another group, or
// to nothing.
const OB_PROTOTYPE* ob_routine_prototype(const OB_TYPE_DESCRIPT* descriptor, uint32_t id);

// Follows references to functions of other groups until a routine's own group and class are reached: 1, or 0
// when one of them leads nowhere.
uint32_t ob_func_indirect(COB_THIS* ctx, OB_GROUP** group, OB_TYPE_DESCRIPT** descriptor, uint32_t* id);

// Whether the class itself scripts the routine in that slot, and whether it or an ancestor does.
KX_API uint32_t ob_does_event_script_exist(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
uint32_t ob_is_event_scripted(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_class_name_ptr(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor, uint32_t id);
