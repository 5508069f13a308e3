// Some styles are fixed when a window is made. For those a control gets a new window, and stays the same to
// scripts and to the user: it keeps its descriptor with the class extension, its id, its place, its rank, the
// focus, its roles, its items, its typed text and what is selected. It hears no event of the exchange.
#pragma once

#include "host/descriptors/fnctldata.h"

// When the new window can't be made the old one stays, but an edit of several lines or with a mask is left
// without any. Drawing objects, and what has controls or sheets of its own, are left alone.
void FN_CtlRecreateControl(FN_CTLDATA& ctl);
