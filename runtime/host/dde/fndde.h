// Data exchange between applications, as the window procedure calls it.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/ws_dde.h"

// Takes any of the messages from WM_DDE_INITIATE to WM_DDE_EXECUTE.
void FN_DdeOnMessage(FN_CTLDATA& window, const WsMessage& message);

// Ends the conversations and channels of a window that is closing.
void FN_DdeTerminateAll(FN_CTLDATA& window);
