// The dialog Insert Object: a page for a new object, one for a file, and one for a control.
#pragma once

#include "kx_export.h"
#include "ole/hosting/kxroirequests.h"

#include <span>

constexpr uint32_t KXROI_CONTROL_PAGE = 1, KXROI_NEW_PAGE = 2, KXROI_FILE_PAGE = 4;

struct KXROI_UIINSERTOBJECT {
    WsWindow owner = 0;
    uint32_t pages = KXROI_CONTROL_PAGE | KXROI_NEW_PAGE | KXROI_FILE_PAGE;
    std::span<const KX_GUID> excluded = {};
    bool has_help = false; // The module "kxsys126.dll" gives it.
};

// The choice says at first which page is shown and what is checked. It is false, and the choice stays, when
// the user cancels or there is none.
KX_API bool KXROI_UIInsertObject(const KXROI_UIINSERTOBJECT& request, KXROI_INSERTCHOICE* choice);
