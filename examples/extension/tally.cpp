// An extension module with one class, which counts words and tells a script of each new one.
#include <kxx.h>

#include <map>
#include <string>

namespace {

class Tally final : public IKX_NativeObject {
public:
    kxResult Invoke(IKX_Session* session, kxInstance self, uint16_t method, KXCallRecord* call) override {
        enum { DISCOVERED, ADD }; // The events come first, then the functions, as the class declares them.
        if (method == DISCOVERED)
            return KXNI_OK; // Descendants have a script for it.

        const char16_t* word = session->GetString(call->arguments->GetAt(0)->GetString());
        if (!word)
            return KXNI_E_NULL_ARGUMENT; // The script gets a KXXRuntimeError.
        const int32_t count = ++counts_[word];
        if (count == 1)
            announce(session, self, word);
        return call->result->SetLong(count);
    }

    void Destroy() override { delete this; }

private:
    static void announce(IKX_Session* session, kxInstance self, const char16_t* word) {
        const uint16_t event = session->FindRoutineIndex(session->GetClass(self), u"discovered", 1, u"", 1);
        KXCallRecord call;
        session->AddStringArgument(&call, word, 0);
        session->FireEvent(self, event, &call);
        session->DisposeCall(&call);
    }

    std::map<std::u16string, int32_t> counts_;
};

} // namespace

uint32_t KXX_GetVersion() {
    return KXX_VERSION;
}

const char16_t* KXX_GetDescription() {
    return u"class n_tally from nonvisualobject\n"
           u"event void discovered(string word)\n"
           u"function long add(readonly string word)\n"
           u"end class\n";
}

kxResult KXX_CreateNonVisualObject(IKX_Session*, kxInstance, const char16_t*, IKX_NativeObject** out) {
    *out = new Tally;
    return KXNI_OK;
}
