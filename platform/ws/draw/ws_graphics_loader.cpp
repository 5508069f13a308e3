/*
 * Loads the graphics module on first use and keeps the result, so a missing module or entry point
 * gives null from then on, without another attempt.
 */
#include "os/os_library.h"
#include "ws/graphics/ws_graphics.h"

namespace {

WsGraphics* load_graphics() {
    OsModule* module = os_library_load(u"kxgfx126.dll", "The graphics module kxgfx126");
    void* entry = module ? os_module_symbol(module, "ws_graphics_entry") : nullptr;
    return entry ? reinterpret_cast<decltype(&ws_graphics_entry)>(entry)() : nullptr;
}

} // namespace

WsGraphics* ws_graphics() {
    static WsGraphics* const graphics = load_graphics();
    return graphics;
}
