// Rowboards and DataStores, as the window system calls them.
#pragma once

#include "host/descriptors/fnctldata.h"

// Has the row engine make its object and the window, if one is due. False leaves the control a plain window.
bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation& creation);

void FN_RowboardDataStoreMessage(FN_CTLDATA& ctl, const WsMessage& message);
