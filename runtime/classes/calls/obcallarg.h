// A call prepared: its routine found, access checked, and the arguments copied, checked and converted.
//
// What is passed by value is the call's from here on, also when the preparation fails: the data of plain
// arguments is taken out of the caller's cells, which then have none. Instances stay with their holders, and
// read-only arguments and packets are the caller's.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

enum OB_EVENT_FLAG : uint32_t { OB_CALL_REQUIRED = 0, OB_CALL_OPTIONAL = 1, OB_CALL_BY_SLOT = 2 };

struct OB_CALL_REQUEST {
    OB_GROUP* group; // group, handle, vtable_id, name and event become those of the routine found
    uint16_t handle;
    uint32_t vtable_id;   // OB_BY_NAME: by name
    const char16_t* name; // without the "+" of events
    uint32_t event;    // an OB_EVENT_FLAG: an optional call by name is one of an event. Then 1 for an event
    OBDATA* arguments; // null: the topmost slots of the evaluation stack
    uint32_t count;
    bool convert; // arguments are converted to the declared types, not only checked
    bool posted;  // arguments must outlive the caller
    bool outside; // no script calls: only public routines, also by slot
    // In which the classes of `arguments` are read. Enumerated values and null references need it.
    const uint16_t* groups = nullptr;

    RT_ARGUMENTS given(const COB_THIS* ctx) const;
};

enum OB_ARGUMENT_OWNER : uint8_t {
    OB_OF_CALLER = 0,
    OB_OF_ROUTINE = 1, // passed by value: the routine takes it
    OB_OF_CALL = 2,    // the routine only reads it, or in a posted call has it by reference
};

// Until ob_free_call_arguments. The arguments can hold instances, so they stay where they are.
struct OB_PREPARED_CALL {
    OB_PROTO_ENTRY* prototype;
    OB_ROUTINE_KIND kind;
    uint32_t declared_count;
    OBDATA* arguments;
    uint8_t* copies;  // an OB_ARGUMENT_OWNER each
    uint16_t* groups; // of the arguments' classes
};
// 0, a failure, or what an optional call answers in its place; then nothing is left to free.
int32_t ob_prepare_call(COB_THIS* ctx, OB_CALL_REQUEST* request, OB_PREPARED_CALL* call);
// Frees all arguments but the caller's, as far as the routine left them.
void ob_free_call_arguments(COB_THIS* ctx, OB_PREPARED_CALL* call, uint32_t count);
// Frees what a call that doesn't take place would have taken.
void ob_drop_arguments(COB_THIS* ctx, const RT_ARGUMENTS& arguments);
// The result of the call that came back last becomes the caller's, unless there is no place for it.
void ob_take_call_result(COB_THIS* ctx, OBDATA* result);

int32_t ob_search_failure(uint32_t search_status); // as the result of an invocation

// Whether the running code may call that routine of the class by its name.
bool ob_may_call_by_name(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const OB_PROTOTYPE& routine);

// Converts the node to the target's type. Null values and those for ANY stay as they are, and a variable
// passed by reference must be of the type already. 0 when there is no conversion, with the node as it was.
// `replaced` tells that the node has new data; the old data is the caller's affair.
uint32_t ob_convert_argument(COB_THIS* ctx, OBDATA* argument, const OBDATA* target,
                             const OB_ARRAYDEF* definition, bool* replaced, uint32_t argument_group,
                             uint32_t declared_group);
