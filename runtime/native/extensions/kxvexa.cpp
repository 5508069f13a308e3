/*
 * A session's extension modules are loaded here, and their entries are looked up once, when the
 * module object is made. The manager owns these objects and hands out plain pointers that stay
 * valid as long as it does. Attach and detach notices reach a module in pairs, through a method
 * frame of their own.
 */
#include "native/extensions/kxvexa.h"

#include "native/extensions/kxstate.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

namespace {

template <class Entry>
Entry* find_entry(OsModule* module, const char* name) {
    return reinterpret_cast<Entry*>(os_module_symbol(module, name));
}
// The type and the looked-up string come from the same token, so they can't drift apart.
#define KX_FIND_ENTRY(module, name) find_entry<decltype(name)>(module, #name)

// A version above 65535 means UTF-16, so 65536 is the first that counts. Without the entry, or
// after a fault in it, the version stays 0 and the module is served as ANSI.
bool speaks_unicode(OsModule* module) {
    uint32_t version = 0;
    if (const auto get_version = KX_FIND_ENTRY(module, KXX_GetVersion))
        kx_run_guarded(u"KXX_GetVersion", [&] { version = get_version(); });
    return version > UINT16_MAX;
}

} // namespace

// --- One module --------------------------------------------------------------------------------------------

std::unique_ptr<ObVexaDll> ObVexaDll::load(const char16_t* file) {
    OsModule* module = os_module_load(file);
    // The constructor is private, which rules out std::make_unique here.
    return std::unique_ptr<ObVexaDll>(module ? new ObVexaDll(file, module) : nullptr);
}

ObVexaDll::ObVexaDll(const char16_t* file, OsModule* module)
    : name(file), handle(module), is_unicode(speaks_unicode(module)),
      describe(KX_FIND_ENTRY(module, KXX_GetDescription)),
      create_non_visual(KX_FIND_ENTRY(module, KXX_CreateNonVisualObject)),
      create_visual(KX_FIND_ENTRY(module, KXX_CreateVisualObject)),
      invoke_global(KX_FIND_ENTRY(module, KXX_InvokeGlobalFunction)),
      draw(KX_FIND_ENTRY(module, KXX_DrawVisualObject)), notify_(KX_FIND_ENTRY(module, KXX_Notify)) {}

ObVexaDll::~ObVexaDll() {
    os_module_release(handle);
}

void ObVexaDll::notify(COB_THIS* ctx, KXNotice notice) {
    if (!notify_)
        return;
    OBNativeMethod method(ctx, is_unicode);
    method.run(u"KXX_Notify", [&](IKX_Session* session) { notify_(session, notice); });
    method.finish();
}

void ObVexaDll::attachSession(COB_THIS* ctx) {
    // The flag is set before the notice goes out, so an object made during the notice doesn't send
    // a second one.
    if (!std::exchange(is_attached_, true))
        notify(ctx, KXN_ATTACH);
}

void ObVexaDll::detachSession(COB_THIS* ctx) {
    if (is_attached_)
        notify(ctx, KXN_DETACH);
    // The flag falls only after the notice, so an attach from within it does nothing.
    is_attached_ = false;
}

// --- A session's modules -----------------------------------------------------------------------------------

ObVexaDll* ObVexaMgr::getModule(const char16_t* file) {
    if (!file)
        return nullptr;
    for (const auto& module : modules_) {
        if (module->name == file)
            return module.get();
    }
    std::unique_ptr<ObVexaDll> loaded = ObVexaDll::load(file);
    if (!loaded)
        return nullptr;
    for (const auto& module : modules_) {
        // The same handle means the same module under another path. Returning the first object
        // destroys the new one, which gives back the extra load.
        if (module->handle == loaded->handle) // It has another spelling.
            return module.get();
    }
    // The vector may move its elements when it grows, but the modules themselves stay where they
    // are.
    return modules_.emplace_back(std::move(loaded)).get();
}

ObVexaDll* ObVexaMgr::findModuleByAddress(const void* address) const {
    const auto found = std::ranges::find_if(
        modules_, [&](const auto& module) { return os_module_contains(module->handle, address); });
    return found == modules_.end() ? nullptr : found->get();
}

// A notice can load further modules.
void ObVexaMgr::detachSession(COB_THIS* ctx) {
    // The index and the fresh size keep the loop valid when the vector grows, and late modules get
    // their turn too.
    for (size_t i = 0; i < modules_.size(); ++i)
        modules_[i]->detachSession(ctx);
}
