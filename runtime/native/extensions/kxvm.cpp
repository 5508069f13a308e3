// The VM object, by which a program of its own makes sessions and runs applications.
#include "distrib/obsession.h"
#include "host/run/fnrun.h"
#include "host/run/fnruntime.h"
#include "host/run/fnsession.h"
#include "host/run/obprocess.h"
#include "native/extensions/kxstate.h"
#include "native/extensions/kxtext.h"

namespace {

template <class Unit>
std::u16string wide(const Unit* text) {
    return text ? KXWide(text).text() : u"";
}

template <class Unit>
OB_SESSION_SETTINGS settings_of(const Unit* application, const Unit* const* libraries, uint16_t count) {
    OB_SESSION_SETTINGS settings = {wide(application), {}};
    for (const Unit* library : std::span(libraries, libraries ? count : 0))
        settings.libraries.push_back(wide(library));
    return settings;
}

// A thread that works for no context yet works for the new one from now on.
KX_EXTENSION_STATE* new_runtime(const OB_SESSION_SETTINGS& settings) {
    Counted<OB_LOCAL_SESSION> runtime;
    if (ob_process_mgr().CreateSession(settings, &runtime) < 0)
        return nullptr;
    KX_EXTENSION_STATE& state = kx_extension_state(runtime->getContext());
    state.hosted = runtime;
    if (!rt_get_current_this())
        rt_add_task(state.ctx);
    return &state;
}

// It is false when the application has no object or no such event. What the event does counts for nothing.
bool fire(const KX_EXTENSION_STATE& state, const char16_t* event, const char16_t* signature,
          const char16_t* argument) {
    IKX_Session& session = *state.session;
    OB_OBJECT* application = FN_GetApplicationObInst(state.ctx); // Its class may declare no variable for it.
    const uint16_t routine = session.FindRoutineIndex(session.GetClass(application), event, 1, signature, 1);
    if (routine == KX_NO_INDEX)
        return false;
    KXCallRecord call;
    if (argument)
        session.AddStringArgument(&call, argument, 0);
    session.FireEvent(application, routine, &call);
    session.DisposeCall(&call);
    return true;
}

// Each restart gets a new runtime. The last one is left in `state`.
kxResult run_application(const OB_SESSION_SETTINGS& settings, const std::u16string& command_line,
                         KX_EXTENSION_STATE*& state) {
    while ((state = new_runtime(settings))) {
        if (!fire(*state, u"open", u"QS", command_line.c_str()))
            return KXNI_E_NO_APPLICATION;
        {
            const ContextScope scope(state->ctx);
            FN_AppServe(state->ctx);
        }
        if (!state->session->IsRestartPending())
            return fire(*state, u"close", u"", nullptr) ? KXNI_OK : KXNI_E_NO_APPLICATION;
        state->session->Release();
    }
    return KXNI_E_NO_RUNTIME;
}

void hand_over(KX_EXTENSION_STATE& state, IKX_Session** out) {
    *out = state.session;
}

void hand_over(KX_EXTENSION_STATE& state, IKX_SessionA** out) {
    state.bottom->is_unicode = false;
    *out = state.ansi_session;
}

template <class Unit>
kxResult new_session(const Unit* application, const Unit* const* libraries, uint16_t count,
                     IKX_SessionOf<Unit>** out) {
    if (!out)
        return KXNI_E_NULL_ARGUMENT;
    KX_EXTENSION_STATE* state = new_runtime(settings_of(application, libraries, count));
    if (!state)
        return KXNI_E_NO_RUNTIME;
    hand_over(*state, out);
    return KXNI_OK;
}

template <class Unit>
kxResult start_application(const Unit* application, const Unit* const* libraries, uint16_t count,
                           const Unit* command_line, IKX_SessionOf<Unit>** out) {
    if (!out)
        return KXNI_E_NULL_ARGUMENT;
    KX_EXTENSION_STATE* state;
    const kxResult result =
        run_application(settings_of(application, libraries, count), wide(command_line), state);
    if (state)
        hand_over(*state, out);
    return result;
}

class CKX_VM final : public IKX_VM {
public:
    kxResult NewSessionA(const char* application, const char* const* libraries, uint16_t count,
                         IKX_SessionA** out) override {
        return new_session(application, libraries, count, out);
    }
    kxResult StartApplicationA(const char* application, const char* const* libraries, uint16_t count,
                               const char* command_line, IKX_SessionA** out) override {
        return start_application(application, libraries, count, command_line, out);
    }
    void Reserved2(uintptr_t) override {}
    kxResult NewSession(const char16_t* application, const char16_t* const* libraries, uint16_t count,
                        IKX_Session** out) override {
        return new_session(application, libraries, count, out);
    }
    kxResult StartApplication(const char16_t* application, const char16_t* const* libraries, uint16_t count,
                              const char16_t* command_line, IKX_Session** out) override {
        return start_application(application, libraries, count, command_line, out);
    }
};

} // namespace

kxResult KX_GetVM(IKX_VM** out) {
    static CKX_VM vm;
    if (!out)
        return KXNI_E_NULL_ARGUMENT;
    *out = &vm;
    return KXNI_OK;
}
