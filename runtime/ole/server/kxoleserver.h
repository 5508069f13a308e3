// The engine as an in-process server. Its classes are the session, the property page, and every script class
// that the registry names under "CLSID\{id}\Korvex". All objects stay on the thread that made them.
#pragma once

#include "com/com_classes.h"
#include "kx_export.h"

constexpr KX_GUID KXOLE_OwnId(uint16_t number) {
    return {0xDDDD0000u | number, 0xDDDD, 0x1000, {0x80, 0, 8, 0, 9, 0xAC, 0x61, 0xA9}};
}
constexpr KX_GUID KXOLE_SESSION_CLASS = KXOLE_OwnId(1), KXOLE_TYPE_LIBRARY = KXOLE_OwnId(2),
                  KXOLE_SESSION_INTERFACE = KXOLE_OwnId(4), KXOLE_PAGE_CLASS = KXOLE_OwnId(0x10);

KX_API int32_t DllGetClassObject(const KX_GUID& class_id, const KX_GUID& interface, void** out);
KX_API int32_t DllCanUnloadNow();

// What stands under one of the keys "ClassName", "LibraryList" and "BinaryType" of a script class.
std::optional<std::u16string> KXOLE_GetRegisteredSetting(const KX_GUID& class_id, const char16_t* key);

// The thread's application is kept for the server until DllCanUnloadNow finds nothing alive.
[[nodiscard]] bool KXOLE_UseApplication();

// Sessions and pages have one, which counts them as alive.
class KXOLE_LIVE_OBJECT {
public:
    KXOLE_LIVE_OBJECT();
    KXOLE_LIVE_OBJECT(const KXOLE_LIVE_OBJECT&) = delete;
    ~KXOLE_LIVE_OBJECT();
};

Counted<KX_UNKNOWN> KXOLE_CreatePainterPropertyPage();
KX_API intptr_t KXOLE_PainterPropertyPageProc(uint32_t window, uint32_t message, uintptr_t, intptr_t);
