#include "com/classes/com_built_in.h"
#include "com/com_thread.h"
#include "os/os_module.h"

#include <map>
#include <mutex>

namespace {

// The modules that the layer keeps loaded, each by one load. A creation has a load of its own besides, and is
// counted here.
struct Server {
    uint32_t in_progress = 0;
    uint64_t creations = 0;
};
struct Servers {
    std::mutex lock;
    std::map<OsModule*, Server> loaded;
};

Servers& servers() {
    static Servers& all = *new Servers; // Threads may outlive the process's statics.
    return all;
}

class ServerInUse {
public:
    explicit ServerInUse(const std::u16string& path) {
        const std::u16string file = path.substr(path.find_last_of(u"\\/") + 1);
        is_engine_ = os_is_engine_module(file.c_str());
        module_ = is_engine_ ? os_module_self() : os_module_load_placed(path.c_str());
        if (!module_ || is_engine_)
            return;
        const std::scoped_lock lock(servers().lock);
        const auto [entry, is_new] = servers().loaded.try_emplace(module_);
        is_kept_ = is_new;
        ++entry->second.in_progress;
        ++entry->second.creations;
    }
    ServerInUse(const ServerInUse&) = delete;
    ~ServerInUse() {
        if (module_ && !is_engine_) {
            const std::scoped_lock lock(servers().lock);
            --servers().loaded[module_].in_progress;
        }
        if (!is_kept_)
            os_module_release(module_);
    }

    int32_t get_factory(const KX_GUID& class_id, Counted<IClassFactory>& factory) const {
        if (!module_)
            return CO_E_DLLNOTFOUND;
        auto* entry = reinterpret_cast<ComGetClassObject*>(os_module_symbol(module_, "DllGetClassObject"));
        void** out = com_receive(factory);
        return entry ? com_guarded([&] { return entry(class_id, IClassFactory::IID, out); })
                     : CO_E_ERRORINDLL;
    }

private:
    OsModule* module_;
    bool is_engine_;
    bool is_kept_ = false; // The list has taken this load over.
};

Counted<IClassFactory> factory_at_hand(const KX_GUID& class_id) {
    if (const Counted<KX_UNKNOWN> registered = com_thread().factories.find(class_id))
        return static_cast<IClassFactory*>(registered.get());
    for (const ComBuiltInClass& each : COM_BUILT_IN_CLASSES) {
        if (each.id == class_id)
            return each.factory();
    }
    return nullptr;
}

} // namespace

int32_t com_create(const KX_GUID& class_id, KX_UNKNOWN* outer, uint32_t where, const KX_GUID& interface,
                   void** out) {
    *out = nullptr;
    if (!(where & ~CLSCTX_REMOTE_SERVER))
        return REGDB_E_CLASSNOTREG;
    std::optional<ServerInUse> server;
    Counted<IClassFactory> factory = factory_at_hand(class_id);
    if (!factory) {
        const auto path = com_registry_text(com_class_key(class_id) + u"\\InProcServer32");
        if (!path)
            return REGDB_E_CLASSNOTREG;
        if (const int32_t result = server.emplace(*path).get_factory(class_id, factory); !factory)
            return result < 0 ? result : CO_E_ERRORINDLL;
    }
    void* made = nullptr;
    const int32_t result = com_guarded([&] { return factory->CreateInstance(outer, interface, &made); });
    if (result < 0)
        return result;
    *out = made;
    return made ? result : E_NOINTERFACE;
}

uint32_t com_register_factory(const KX_GUID& class_id, IClassFactory* factory) {
    return com_thread().factories.add(class_id, {}, factory);
}

bool com_revoke_factory(uint32_t cookie) {
    return com_thread().factories.remove(cookie);
}

void com_free_unused_modules() {
    std::unique_lock lock(servers().lock);
    for (const auto& [module, before] : std::map(servers().loaded)) {
        const auto entry = servers().loaded.find(module);
        if (entry == servers().loaded.end() || entry->second.in_progress)
            continue;
        // No lock is held while a module runs. Its answer is stale when a creation has begun meanwhile.
        ++entry->second.in_progress;
        lock.unlock();
        auto* ask = reinterpret_cast<ComCanUnloadNow*>(os_module_symbol(module, "DllCanUnloadNow"));
        const bool agrees = ask && com_guarded(ask) == S_OK;
        lock.lock();
        if (--entry->second.in_progress || !agrees || entry->second.creations != before.creations)
            continue;
        servers().loaded.erase(entry);
        lock.unlock();
        os_module_release(module);
        lock.lock();
    }
}

ComRemoteActivation& com_remote_activation() {
    static ComRemoteActivation entries = {};
    return entries;
}
