// Data exchange between applications, as the window procedure calls it.
#pragma once

#include "host/descriptors/fnctldata.h"

constexpr uint32_t WM_DDE_INITIATE = 992;
constexpr uint32_t WM_DDE_TERMINATE = 993;
constexpr uint32_t WM_DDE_ACK = 996;
constexpr uint32_t WM_DDE_EXECUTE = 1000;

// Takes any of the messages from WM_DDE_INITIATE to WM_DDE_EXECUTE.
void FN_DdeOnMessage(FN_CTLDATA& window, const WsMessage& message);

// Ends the conversations of a window that is closing.
void FN_DdeTerminateAll(FN_CTLDATA& window);
