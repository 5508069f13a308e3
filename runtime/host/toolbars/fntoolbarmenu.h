// What the menus tell the toolbars that mirror their items. Each call does nothing for a window without
// toolbars.
#pragma once

#include "host/descriptors/fnctldata.h"

struct rtmen;

// A field of the item's object has changed (host/menus/fnmenuitem.h). It is called for each of its records.
void FN_ToolBarMenuItemChanged(const rtmen& item, uint32_t field);

// The window has a new bar or none, and the records of the old one have ended. Its groups are filled anew and
// destroyed where they stay empty; they get the look of its menu object, and the room that they need now.
void FN_ToolBarMenuChanged(FN_CTLDATA& window);
