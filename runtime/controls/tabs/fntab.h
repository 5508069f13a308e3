// Tabs and their pages.
#pragma once

#include "host/descriptors/fnctldata.h"

// Gives a new page its tab.
void FN_TabInsertPage(FN_CTLDATA& page);

// Brings a page's tab into line with the descriptor, after that field has changed.
void FN_TabUpdatePage(FN_CTLDATA& page, uint32_t field);

// Makes the controls of the pages that were waiting to be shown.
void FN_TabCreateAllPages(FN_CTLDATA& tab);

// Moves all pages into the room that the tabs leave.
KX_API void FN_TabResize(FN_CTLDATA& tab);

int32_t FN_TabHitTestAtCursor(FN_CTLDATA& tab); // The tab from 1, or -1.
void FN_TabSelChange(FN_CTLDATA& tab);          // It shows the page that the user has chosen.

// Selects the tab, counted from 0, with the events of a change. False when that is refused.
KX_API bool FN_TabSetCurSel(FN_CTLDATA& tab, int32_t index);
