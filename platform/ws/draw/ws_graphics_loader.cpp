#include "os/os_module.h"
#include "ws/graphics/ws_graphics.h"

#include <cstdio>

namespace {

WsGraphics* load_graphics() {
    OsModule* module = os_module_load(u"kxgfx126.dll");
    void* entry = module ? os_module_symbol(module, "ws_graphics_entry") : nullptr;
    if (!entry) {
        std::fputs("The graphics module kxgfx126 can't be loaded, so text and pictures aren't drawn.\n",
                   stderr);
        return nullptr;
    }
    return reinterpret_cast<decltype(&ws_graphics_entry)>(entry)();
}

} // namespace

WsGraphics* ws_graphics() {
    static WsGraphics* const graphics = load_graphics();
    return graphics;
}
