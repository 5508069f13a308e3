/*
 * Serves COM's two entry points for the engine and keeps the thread's application running in
 * between. DllGetClassObject checks the class, claims the application through KXOLE_UseApplication
 * and hands out a factory, whose CreateInstance makes a property page or a session's object.
 * Factories, locks and live objects are recorded in the thread's application data, which
 * DllCanUnloadNow consults before it gives the claim back.
 */
#include "ole/server/kxoleserver.h"

#include "ole/floor/kxoledata.h"
#include "ole/server/kxolesession.h"

namespace {

// The thread's table knows it without counting it.
class KXICLASSFACTORY final : public ComObject<IClassFactory> {
public:
    explicit KXICLASSFACTORY(const KX_GUID& class_id) : class_(class_id) {
        KXOLE_GetApplicationData()->AddClassFactory(class_, this);
    }

    int32_t CreateInstance(KX_UNKNOWN* outer, const KX_GUID& interface, void** out) override {
        if (out)
            *out = nullptr;
        if (outer || !out)
            return outer ? CLASS_E_NOAGGREGATION : E_POINTER;
        if (!KXOLE_UseApplication())
            return E_OUTOFMEMORY;
        // The temporary from CreateForClass lasts to the end of the statement, so its bare pointer
        // is counted again before that reference goes.
        const Counted<KX_UNKNOWN> made = class_ == KXOLE_PAGE_CLASS
                                             ? KXOLE_CreatePainterPropertyPage()
                                             : KXOLEKORVEXSESSION::CreateForClass(class_).get();
        // QueryInterface takes the client's own reference. If it fails, the object dies with the
        // local one.
        return made ? made->QueryInterface(interface, out) : E_OUTOFMEMORY;
    }

    int32_t LockServer(int32_t lock) override {
        if (KXOLE_UseApplication())
            KXOLE_GetApplicationData()->CountServerLock(lock);
        return S_OK;
    }

private:
    ~KXICLASSFACTORY() override {
        // The application may have ended before the last reference to the factory went, and its
        // table with it.
        if (KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData())
            data->RemoveClassFactory(this);
    }

    const KX_GUID class_;
};

Counted<IClassFactory> KXOLE_FindOrCreateClassFactory(const KX_GUID& class_id) {
    IClassFactory* found;
    KXOLE_GetApplicationData()->FindClassFactory(class_id, &found);
    return found ? found : new KXICLASSFACTORY(class_id);
}

void KXOLE_CountLiveObject(bool up) {
    if (KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData())
        data->CountLiveObject(up);
}

} // namespace

std::optional<std::u16string> KXOLE_GetRegisteredSetting(const KX_GUID& class_id, const char16_t* key) {
    return com_registry_text(com_class_key(class_id) + u"\\Korvex\\" + key);
}

bool KXOLE_UseApplication() {
    // The flag makes repeated calls harmless: KXROI_Init runs once for the server, however many
    // factories and objects ask.
    if (const KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData(); data && data->is_used_by_server)
        return true;
    if (KXROI_Init(KXROI_CALLER::ServerClient))
        return false;
    KXOLE_GetApplicationData()->is_used_by_server = true;
    return true;
}

KXOLE_LIVE_OBJECT::KXOLE_LIVE_OBJECT() {
    KXOLE_CountLiveObject(true);
}

KXOLE_LIVE_OBJECT::~KXOLE_LIVE_OBJECT() {
    KXOLE_CountLiveObject(false);
}

int32_t DllGetClassObject(const KX_GUID& class_id, const KX_GUID& interface, void** out) {
    *out = nullptr;
    const bool is_own = class_id == KXOLE_SESSION_CLASS || class_id == KXOLE_PAGE_CLASS;
    // The class and the interface are checked before the application is claimed, so a refused
    // request does not start it.
    if (!is_own && KXOLE_GetRegisteredSetting(class_id, u"ClassName").value_or(u"").empty())
        return E_FAIL;
    if (interface != IID_IUnknown && interface != IClassFactory::IID)
        return E_NOINTERFACE;
    if (!KXOLE_UseApplication())
        return E_FAIL;
    // A new factory is held only by this temporary until QueryInterface adds the client's
    // reference.
    return KXOLE_FindOrCreateClassFactory(class_id)->QueryInterface(interface, out);
}

int32_t DllCanUnloadNow() {
    if (KXROIAPPLICATION* application = KXROI_GetThreadApplication()) {
        KXOLEAPPLICATIONDATA& data = application->GetOleData();
        if (application->IsFreeingLibraries() || !data.CanUnloadNow())
            return S_FALSE;
        // Clearing the flag pairs one KXROI_Term with the one KXROI_Init, and lets a later request
        // start the application anew.
        if (std::exchange(data.is_used_by_server, false))
            KXROI_Term();
    }
    // Even with this thread finished, a master runtime that remains keeps the library in memory.
    return KXROI_HasMasterRuntime() ? S_FALSE : S_OK;
}
