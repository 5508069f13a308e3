// Native code calls scripts: it finds a routine, fills a record, and runs the one with the other.
#pragma once

#include "native/extensions/kxstate.h"

// KX_NO_INDEX says that there is no such routine, also for null.
uint16_t kx_find_routine(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name, bool is_event,
                         const char16_t* signature, bool public_only);
uint16_t kx_find_overload(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name, bool is_event,
                          const char16_t* argument_types);
uint16_t kx_find_event_routine(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* system_event);

kxResult kx_prepare_call(KX_EXTENSION_STATE& state, OB_RUNTIME_CLASS* type, uint16_t routine,
                         KXCallRecord* call);
kxResult kx_add_argument(KX_EXTENSION_STATE& state, KXCallRecord* call, OBDATA value, bool is_null);
void kx_dispose_call(KX_EXTENSION_STATE& state, KXCallRecord* call);

// The arguments are copied and converted, so the record stays as it is, but for references and the result.
// Without an instance it is a routine of the class alone.
kxResult kx_call_routine(KX_EXTENSION_STATE& state, OB_RUNTIME_CLASS* type, OB_OBJECT* instance,
                         uint16_t routine, KXCallRecord* call);

// It is the text that the script function `string` makes, in a block of the caller's; null after a failure.
char16_t* kx_value_as_text(KX_EXTENSION_STATE& state, const OBDATA& value);
