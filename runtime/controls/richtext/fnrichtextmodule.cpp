#include "controls/richtext/fnrichtext.h"
#include "os/os_module.h"
#include "ws/ws_paint.h"

namespace {

struct Binding {
    OsModule* module = nullptr;
    std::shared_ptr<const RtcEntries> entries = std::make_shared<RtcEntries>();
};

std::mutex lock; // Nothing is called under it.

Binding& current() {
    static Binding& binding = *new Binding; // A session may end after the statics of the process.
    return binding;
}

Binding binding_of(OsModule* module) {
    const auto entries = std::make_shared<RtcEntries>();
#define FIND(name, ...)                                                                                      \
    entries->name = reinterpret_cast<decltype(entries->name)>(os_module_symbol(module, "RTC_" #name));
    RTC_ENTRIES(FIND)
#undef FIND
    return {module, entries};
}

// Gives the module that was bound before.
OsModule* bind(Binding binding) {
    const std::lock_guard held(lock);
    return std::exchange(current(), std::move(binding)).module;
}

bool is_loaded() {
    const std::lock_guard held(lock);
    return current().module;
}

} // namespace

// Another session may be quicker; then its load of the same module is the one that is given back.
void FN_RtcLoad() {
    if (OsModule* module = is_loaded() ? nullptr : os_module_load_placed(RTC_MODULE))
        os_module_release(bind(binding_of(module)));
}

void FN_RtcUnload() {
    os_module_release(bind({}));
}

void FN_RTCRBSetInstHandle(OsModule* module) {
    if (module)
        bind(binding_of(module));
}

std::shared_ptr<const RtcEntries> FN_RichTextEntries() {
    const std::lock_guard held(lock);
    return current().entries;
}

const void* FN_RichTextGetEngine(WsWindow window) {
    const auto entry = FN_RichTextEntries()->UtilGetProp;
    return entry ? entry(window) : nullptr;
}

void FN_RichTextSelectBand(WsWindow window, enums::band band) {
    switch (band) {
    case enums::band::detail: ws_send(window, RTC_SELECT_DETAIL, 0, 0); break;
    case enums::band::header: ws_send(window, RTC_SELECT_HEADER, 0, 0); break;
    case enums::band::footer: ws_send(window, RTC_SELECT_FOOTER, 0, 0); break;
    }
}

void FN_RichTextSetState(WsWindow window, int32_t transparency) {
    const auto entry = FN_RichTextEntries()->SetTransparency;
    if (!entry || !FN_RichTextGetEngine(window))
        return;
    entry(window, transparency);
    ws_invalidate(window);
}
