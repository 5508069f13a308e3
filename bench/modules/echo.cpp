// The module of bench.extensions. Its first method gives its argument back, and its second one calls a
// script.
#include "kxx.h"

namespace {

// Answers calls from scripts by method number. Method 0 returns its long argument; any other
// number takes an object and a count, looks up the routine named same in that object's class and
// calls it that many times. An Echo is made with new for the caller and deletes itself in Destroy.
struct Echo final : IKX_NativeObject {
    kxResult Invoke(IKX_Session* session, kxInstance, uint16_t method, KXCallRecord* call) override {
        if (method == 0)
            return call->result->SetLong(call->arguments->GetAt(0)->GetLong());
        kxInstance target = call->arguments->GetAt(0)->GetObject();
        const uint16_t same = session->FindRoutineIndex(session->GetClass(target), u"same", 0, u"", 1);
        KXCallRecord back;
        // One prepared record serves all the calls, so it is disposed of after the last. A count
        // of zero or less makes no call.
        session->PrepareCall(session->GetClass(target), same, &back);
        for (int32_t left = call->arguments->GetAt(1)->GetLong(); left > 0; --left)
            session->CallObjectRoutine(target, same, &back);
        session->DisposeCall(&back);
        return KXNI_OK;
    }
    void Destroy() override { delete this; }
};

} // namespace

uint32_t KXX_GetVersion() {
    return KXX_VERSION;
}

kxResult KXX_CreateNonVisualObject(IKX_Session*, kxInstance, const char16_t*, IKX_NativeObject** out) {
    *out = new Echo;
    return KXNI_OK;
}
