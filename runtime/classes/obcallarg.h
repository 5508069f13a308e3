// A call prepared: its routine found, access checked, and the arguments copied, checked and converted.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

enum OB_EVENT_FLAG : uint32_t { OB_CALL_REQUIRED = 0, OB_CALL_OPTIONAL = 1, OB_CALL_BY_SLOT = 2 };

struct OB_CALL_REQUEST {
    OB_GROUP* group; // group, handle, vtable_id, name and event become those of the routine found
    uint16_t handle;
    uint32_t vtable_id; // OB_BY_NAME: by name
    const char16_t* name;
    uint32_t event;
    OBDATA* arguments; // null: the topmost slots of the evaluation stack
    uint32_t count;
    bool convert; // arguments are converted to the declared types, not only checked
    bool posted;  // arguments must outlive the caller
};

// What the call owns until ob_free_call_arguments.
struct OB_PREPARED_CALL {
    OB_PROTO_ENTRY* prototype;
    OB_ROUTINE_KIND kind;
    uint32_t declared_count;
    OBDATA* arguments;
    uint8_t* copies;  // 1: the routine consumes it; 2: a temporary that the call frees
    uint16_t* groups; // of the arguments' classes; for kind 5 and posted calls
};
// 0, a failure, or what an optional call answers in its place; then nothing is left to free.
int32_t ob_prepare_call(COB_THIS* ctx, OB_CALL_REQUEST* request, OB_PREPARED_CALL* call);
void ob_free_call_arguments(COB_THIS* ctx, OB_PREPARED_CALL* call, uint32_t count);

uint32_t ob_convert_argument(COB_THIS* ctx, OBDATA* argument, const OBDATA* target,
                             const OB_ARRAYDEF* definition, bool* replaced, uint32_t argument_group,
                             uint32_t declared_group);
