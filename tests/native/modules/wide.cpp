/*
 * Hands the engine's calls into this module on to a Relay that lives outside it. `connect_relay`
 * stores the pointer and must run before the other functions that use it, since they don't check
 * it. The module owns nothing here, so the relay has to outlive those calls.
 */
#include "relay.h"

static Relay* relay;

KXX_EXPORT const void* connect_relay(Relay* test) {
    relay = test;
    return kx_this_module();
}

// The engine knows by its address whose windows it serves.
KXX_EXPORT intptr_t window_procedure(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
    return relay->serve(window, message, wparam, lparam);
}

uint32_t KXX_GetVersion() {
    return KXX_VERSION;
}
// The relay hands out an untyped pointer, so the text behind it must already consist of kxChar.
const kxChar* KXX_GetDescription() {
    return static_cast<const kxChar*>(relay->describe());
}
kxResult KXX_CreateNonVisualObject(IKX_Session* session, kxInstance, const kxChar* name,
                                   IKX_NativeObject** out) {
    return relay->create(session, name, false, out);
}
kxResult KXX_CreateVisualObject(IKX_Session* session, kxInstance, const kxChar* name,
                                IKX_NativeObject** out) {
    return relay->create(session, name, true, out);
}
kxResult KXX_InvokeGlobalFunction(IKX_Session* session, const kxChar* name, KXCallRecord* call) {
    return relay->call_global(session, name, call);
}
kxResult KXX_DrawVisualObject(kxDeviceContext dc, const kxChar*, const KXDrawRecord* record) {
    return relay->draw(dc, record);
}
void KXX_Notify(IKX_Session* session, uint32_t notice) {
    relay->notify(session, notice);
}
