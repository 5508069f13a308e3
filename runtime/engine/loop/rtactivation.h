// Calls of scripts that the fast copy of the loop makes without leaving itself.
//
// Such a call begins *unseen*: it has its variables and its slots, but the context still is the caller's.
// That will do as long as only steps run, since they raise nothing and call nobody who could look at the
// context. Before a handler runs, all unseen calls are *entered*, by the functions that every call goes
// through and with the same outcome. One that returns unseen has cost neither that nor the way back.
//
// Only *plain* scripts are called so: those whose variables can be made and ended without anybody noticing,
// being numbers, truth values, characters, texts and references to objects. While a call is unseen, a text
// that its argument only borrows is lent on to the parameter, a local text that is still empty has no block,
// and an instance is held by its argument's slot alone. Entering gives the variables what is theirs.
#pragma once

#include "classes/calls/obframe.h"
#include "engine/calls/rtroutine.h"
#include "engine/loop/rtrun.h"

#include <vector>

struct RT_CALLEE;

// Where operands lie, and the groups in which their classes are read.
struct RT_BASE_TABLE {
    uint8_t* address[RT_BASES];
    uint16_t group[RT_BASES];
};

inline void rt_set_bases(RT_BASE_TABLE* bases, const OB_ROUTINE_ENTRY* routine, uint16_t group,
                         const RT_PROGRAM* program) {
    bases->address[RT_LOCALS] = reinterpret_cast<uint8_t*>(routine->variables.lookup->entries);
    bases->group[RT_LOCALS] = group;
    bases->address[RT_LITERALS] = reinterpret_cast<uint8_t*>(const_cast<OB_VALUE_SLOT*>(program->literals));
    bases->group[RT_LITERALS] = OB_NO_GROUP;
}

// A block that the loop runs: the one it was given, or an RT_INNER_CALL.
struct RT_ACTIVATION {
    RT_BASE_TABLE bases;
    bool is_entered;
    RT_ACTIVATION* caller; // null for the block that the loop was given
    const RT_RUN* run;

    OB_VALUE_SLOT* slots() const { return reinterpret_cast<OB_VALUE_SLOT*>(bases.address[RT_SLOTS]); }
};

// Behind it lie its copy of the routine, and the room of the doubles among its variables while it is unseen.
struct RT_INNER_CALL : RT_ACTIVATION {
    const RT_STEP* step; // of the caller
    OB_OBJECT* instance; // a root holder once the call is entered
    OB_GROUP* group;
    RT_INNER_CALL* next; // among the callee's spare ones; while calls are being entered, the one that it made
    RT_CALLEE* callee;   // who gets the record back, if `era` still is that of the session's call sites
    uint32_t era;
    bool has_texts;

    // Once it is entered.
    OB_CLASS_KEY called; // these three for the execution trace
    uint32_t vtable_id;
    uint32_t serial;
    RT_RUN own_run;
    OB_CALL_RECORD record;

    OB_LOOKUP_ENTRY* variables() const {
        return reinterpret_cast<OB_LOOKUP_ENTRY*>(bases.address[RT_LOCALS]);
    }
};

// A plain script, with the records of calls that have ended. They are ready but for their variables' values.
struct RT_CALLEE {
    RT_ROUTINE routine;
    const OB_ROUTINE_ENTRY* entry;
    const RT_PROGRAM* program;
    const OB_LOOKUP_ENTRY* declared;
    uint32_t variable_count;
    RT_INNER_CALL* spare = nullptr;

    struct Parameter {
        const OB_RUNTIME_CLASS* type; // of an object
        bool is_read_only;
    };
    std::vector<Parameter> parameters = {};
    bool has_only_numbers = true; // References that are no parameters count as such.
};

bool rt_prepare_callee(COB_THIS* ctx, RT_CALLEE* callee); // False unless the script is plain.

// Gives the variables of a call their first values, whatever the callee's are. False, with no change to the
// arguments, unless they are of just their parameters' types and none is null.
bool rt_set_variables(const RT_CALLEE& callee, OB_LOOKUP_ENTRY* variables, OB_VALUE_SLOT* arguments);
// Frees the texts that an unseen call has, and its caller's temporaries.
void rt_free_texts(COB_THIS* ctx, RT_INNER_CALL* call);

RT_INNER_CALL* rt_new_inner_call(COB_THIS* ctx, RT_CALLEE* callee); // from the plain allocator, or null

// Enters the unseen calls up to that one, and gives it back. Without memory it raises the error and gives the
// caller of the one that couldn't be entered, whose call has failed.
RT_ACTIVATION* rt_enter_calls(COB_THIS* ctx, RT_ACTIVATION* innermost);
// Ends an entered call, and answers as the functions of rtcall.h do.
uint32_t rt_leave_call(COB_THIS* ctx, RT_INNER_CALL* call, RT_FLOW flow);
