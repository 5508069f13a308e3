// A test module has no behaviour of its own: it hands every call to the test that has loaded it. Sessions and
// texts pass as the engine gave them, whatever their width.
#pragma once

#include "kxx.h"

struct Relay {
    virtual const void* describe() = 0;
    virtual kxResult create(IKX_Session* session, const void* name, bool visual, IKX_NativeObject** out) = 0;
    virtual kxResult call_global(IKX_Session* session, const void* name, KXCallRecord* call) = 0;
    virtual kxResult draw(kxDeviceContext dc, const KXDrawRecord* record) = 0;
    virtual void notify(IKX_Session* session, uint32_t notice) = 0;
    virtual intptr_t serve(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) = 0;
};
