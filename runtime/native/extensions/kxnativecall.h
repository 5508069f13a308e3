// The road of a script's call into native code, for the methods of modules and the marshalers of proxies.
#pragma once

#include "engine/calls/rtargs.h"
#include "native/extensions/kxstate.h"

// The routine's arguments and result as native code sees them, in a list that the caller closes. The record
// has no arguments after a run-time error.
KXCallRecord kx_receive_arguments(CKX_Arguments& list, const RT_ROUTINE& routine,
                                  const RT_ARGUMENTS& arguments);
void kx_return_result(COB_THIS* ctx, const RT_ROUTINE& routine, CKX_DataValue& result);

// Has `call` answer for the routine, with session and record, and finishes the method. When the result is
// true, that of the routine lies in the context's return slot.
bool kx_invoke_native(COB_THIS* ctx, OBNativeMethod& method, const RT_ROUTINE& routine,
                      const RT_ARGUMENTS& arguments, const auto& call) {
    KX_EXTENSION_STATE& state = *ctx->extensions;
    const DepthGuard level(ctx);
    method.group = routine.group;
    CKX_Arguments& list = state.open_list(CKX_Arguments::Use::IntoModule);
    KXCallRecord record = kx_receive_arguments(list, routine, arguments);
    kxResult result = KXNI_E_CALL_FAILED;
    if (record.arguments)
        method.run(u"OBNativeMethod::Invoke", [&](IKX_Session* session) { result = call(session, &record); });
    list.clear_arguments();
    method.finish();
    if (result == KXNI_OK)
        kx_return_result(ctx, routine, list.result);
    state.close_list(list);
    return result == KXNI_OK;
}

// The module of a native routine; it is null when that can't be loaded. The class is marked as one that has
// native objects.
ObVexaDll* ob_get_vexa_class(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const RT_ROUTINE& routine);

// The create event of the class, or of its nearest ancestor, that a module implements.
std::optional<RT_ROUTINE> kx_native_create_event(COB_THIS* ctx, OB_RUNTIME_CLASS* type);
