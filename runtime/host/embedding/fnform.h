// Forms: window objects that a host opens as sheets of its own frame.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "ws/ws_window.h"

struct DBI_CONNECTION;

// It is called while the form is being created, and gives the menu for the list of windows.
using FN_FORM_CALLBACK = WsMenu (*)(WsWindow form, uint32_t reason, WsWindow replaced, intptr_t unused);
constexpr uint32_t FN_FORM_IS_CREATED = 1; // the only reason

struct FN_FORM {
    uint32_t autocommit = 0;
    WsWindow replaced = 0; // the host's sheet whose place and size the form takes
    WsWindow active_window = 0;
    WsWindow mdi_client = 0;
    DBI_CONNECTION* connection = nullptr; // It is lent to `sqlca`.
    WsMenu menu = 0;                      // for a form that has none of its own
    FN_FORM_CALLBACK callback = nullptr;
    OB_CLASS_KEY window_class = OB_NO_CLASS_KEY;
};

KX_API uint32_t FN_RunForm(COB_THIS* ctx, const FN_FORM* form); // It gives 1 when the sheet was created.
