// Small services that the parts of the OLE layer share.
#pragma once

#include "core/context/kxthread.h"
#include "ws/ws_message.h"

#include <optional>

struct OsModule;

// A server may bind the thread to another context. This puts the binding back as it was.
class KXOLE_KEPT_BINDING {
public:
    KXOLE_KEPT_BINDING();
    KXOLE_KEPT_BINDING(const KXOLE_KEPT_BINDING&) = delete;
    ~KXOLE_KEPT_BINDING();

private:
    RT_THREAD_BINDING binding_;
};

// The default property of a connected OLEObject, when that is a text.
std::optional<std::u16string> KXOLE_GetDefaultValueString(COB_THIS* ctx, OB_OBJECT* instance);

// Between pixels and hundredths of a millimetre, to the nearest. Every device has the screen's density.
int32_t KXOLE_PixelsToHimetricX(int32_t pixels);
int32_t KXOLE_PixelsToHimetricY(int32_t pixels);
int32_t KXOLE_HimetricToPixelsX(int32_t length);
int32_t KXOLE_HimetricToPixelsY(int32_t length);

// Tells that the source of a link isn't available, and gives the button chosen: IDOK, or that for the links.
constexpr uint16_t KXOLE_SHOW_LINKS = 2133;
uint16_t KXOLE_InvalidLinkDialog(WsWindow owner);
