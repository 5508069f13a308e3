// The calls that p-code makes. Their arguments are the topmost slots of the evaluation stack, and stay there.
//
// What is passed by value to a script or an external function must be the stack's own, and so must all values
// of a dynamic call: the call consumes them and clears their slots. Read-only arguments, and all arguments of
// built-in functions, are only lent: the code frees its temporaries afterwards, as it does its packets.
//
// Each function gives 1, with the result in `call_return`, or 0 after a run-time error or a stop.
#pragma once

#include "h/kxpure.h"
#include "kx_group.h"

struct RT_CALL_SITE;

constexpr uint32_t RT_CALL_POSTED = 1;
constexpr uint32_t RT_CALL_DYNAMIC = 2;  // by name
constexpr uint32_t RT_CALL_OPTIONAL = 4; // of an event: without it nothing happens
constexpr uint32_t RT_CALL_FLAGS = 7;
// The bits above tell, of a dynamic call, for which arguments the script has written "ref"; of any other they
// are the signature's digest (classes/types/obdigest.h).
constexpr uint32_t RT_CALL_FIRST_MARK = 8;
constexpr uint32_t RT_CALL_MARKS = 13; // further arguments count as marked
constexpr uint32_t RT_CALL_DIGEST = 3; // the first bit

// The instance lies below the arguments; `record` is the constant reference of an RT_CALL_RECORD.
uint32_t ot_process_dotfunccall(COB_THIS* ctx, uint32_t record, uint32_t count, uint32_t flags);
// Without an instance.
uint32_t ot_process_classcall(COB_THIS* ctx, uint16_t group, const OB_TYPE_DESCRIPT* type, uint32_t routine,
                              uint32_t count, uint32_t flags);
// On the current instance, the version of a class that the running code knows. `record` is the constant
// reference of the routine's RT_FIELD_RECORD, or 0.
uint32_t ot_process_eventcall(COB_THIS* ctx, uint32_t routine, uint32_t count, uint16_t handle,
                              uint32_t record = 0);

// In an application of several files: the slot that has the routine in the class as it is now, mostly the one
// that the code gives. OB_NO_ID when no routine has its name and signature any more.
uint32_t rt_present_slot(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t slot, const char16_t* name,
                         uint32_t digest);

// --- For the fast copy of the loop -------------------------------------------------------------------------

// Whether the call can take place as the session remembers it (rtsites.h), and the call then.
bool rt_suits_site(COB_THIS* ctx, const RT_CALL_SITE& site, uint32_t count);
uint32_t rt_call_site(COB_THIS* ctx, const RT_CALL_SITE& site, OB_OBJECT* instance, uint32_t count);

// Calls a pure built-in function (h/kxpure.h) without a word to the context, and puts its result in the place
// of the first argument; `as` is as below. The arguments of the set `temporaries` are freed. Where an error
// would be raised, nothing is changed and the result is false: the call is then made again, the ordinary way.
bool rt_try_pure_call(COB_THIS* ctx, const RT_CALL_SITE& site, OB_VALUE_SLOT* arguments, uint32_t count,
                      uint32_t temporaries, uint16_t as);
// The same by the function's short road, for one that has temporaries.
bool rt_try_short_call(COB_THIS* ctx, KX_SHORT_FUNCTION function, OB_VALUE_SLOT* arguments, uint32_t count,
                       uint32_t temporaries);

// The built-in function in that slot of the system functions; null when there is none.
KX_BUILTIN_FUNCTION rt_system_function(COB_THIS* ctx, uint32_t slot);

uint32_t rt_conclude_call(COB_THIS* ctx, int32_t status); // with the result of an invocation

// Whether a result goes as it is from slot to slot: it is no instance, no wide number, and no real, which has
// to be looked at.
constexpr bool rt_is_handed_on(uint16_t type) {
    constexpr uint32_t TYPES = 1u << OB_INT | 1u << OB_UINT | 1u << OB_BYTE | 1u << OB_LONG | 1u << OB_ULONG |
                               1u << OB_BOOL | 1u << OB_CHAR | 1u << OB_STRING | 1u << OB_BINARY |
                               1u << OB_DATE | 1u << OB_TIME | 1u << OB_DATETIME;
    return type < OB_VALUE_TYPES && TYPES >> type & 1;
}
// Moves `call_return` into the slot, as the opcode with that suffix does; OB_VOID stands for none.
uint32_t sf_take_result(COB_THIS* ctx, OB_VALUE_SLOT* scratch, uint16_t as);
