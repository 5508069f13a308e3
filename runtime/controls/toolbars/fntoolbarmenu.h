// What the menus tell the toolbars that mirror their items. Each call does nothing for a window without
// toolbars.
#pragma once

#include "host/descriptors/fnctldata.h"

struct rtmen;

// A field of the item's object has changed (controls/menus/fnmenuitem.h). It is called for each of its
// records.
void FN_ToolBarMenuItemChanged(const rtmen& item, uint32_t field);

// The window has a new bar or none, and the records of the old one have ended. Its groups are removed, built
// from the new records and destroyed where they stay empty, and it gets a renderer from its menu object.
void FN_ToolBarMenuChanged(FN_CTLDATA& window);

// Moves the controls and resizes a window that is no frame by the rows of its docked bars. Room is taken only
// while its toolbars are visible; with `only_if_visible` that holds for giving it back too.
enum class FN_TOOLBAR_ROOM { GiveBack = -1, Take = 1 };
void FN_ToolBarBuildFromMenu(FN_CTLDATA& window, FN_TOOLBAR_ROOM room, bool only_if_visible);
