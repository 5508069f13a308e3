// The calls that p-code makes. Their arguments are the topmost slots of the evaluation stack, and stay there.
//
// What is passed by value to a script or an external function must be the stack's own, and so must all values
// of a dynamic call: the call consumes them and clears their slots. Read-only arguments, and all arguments of
// built-in functions, are only lent: the code frees its temporaries afterwards, as it does its packets.
//
// Each function gives 1, with the result in `call_return`, or 0 after a run-time error or a stop.
#pragma once

#include "kx_group.h"

constexpr uint32_t RT_CALL_POSTED = 1;
constexpr uint32_t RT_CALL_DYNAMIC = 2;  // by name
constexpr uint32_t RT_CALL_OPTIONAL = 4; // of an event: without it nothing happens

// The instance lies below the arguments; `record` is the constant reference of an RT_CALL_RECORD.
uint32_t ot_process_dotfunccall(COB_THIS* ctx, uint32_t record, uint32_t count, uint32_t flags);
// Without an instance.
uint32_t ot_process_classcall(COB_THIS* ctx, uint16_t group, const OB_TYPE_DESCRIPT* type, uint32_t routine,
                              uint32_t count, uint32_t flags);
// On the current instance, the version of a class that the running code knows.
uint32_t ot_process_eventcall(COB_THIS* ctx, uint32_t routine, uint32_t count, uint16_t handle);
