// Tabs and their pages. A page is a custom user object in the tab's window. The control's tabs, each of which
// names its page, say in what order the pages stand; the tab's children and its control array follow them.
//
// Whatever selects, creates or closes a page runs scripts, which may close the page, the tab or the window.
#pragma once

#include "host/descriptors/fnctldata.h"

// A tab's window has it while it makes pages, and with 1 they get no controls yet.
constexpr char16_t FN_ON_DEMAND_PROPERTY[] = u"CreateOnDemand";

// --- Pages -------------------------------------------------------------------------------------------------

// A new page gets the last tab. A page that goes loses its tab.
void FN_TabInsertPage(FN_CTLDATA& page);
void FN_TabRemovePage(FN_CTLDATA& page);

// Brings a page's tab into line with the descriptor, after that field has changed.
KX_API void FN_TabUpdatePage(FN_CTLDATA& page, uint32_t field);

// A page that waits to be shown keeps what it was opened with, and its constructor finds that in the message.
void FN_TabKeepParameter(FN_CTLDATA& page, const class FN_PARAMETER& parameter);

// Makes and constructs the controls of a page that has been waiting to be shown. False for anything else.
bool FN_TabCreatePage(FN_CTLDATA& page);
void FN_TabCreateAllPages(FN_CTLDATA& tab);

// Moves all pages into the room that the tabs leave.
KX_API void FN_TabResize(FN_CTLDATA& tab);

// --- Order -------------------------------------------------------------------------------------------------
// Indexes count from 0, and -1 is none.

int32_t FN_TabIndexOf(const FN_CTLDATA& page);
FN_CTLREF FN_TabPageAt(FN_CTLDATA& tab, int32_t index);

// Puts a tab before the one at `destination`, or without such a one last. The selection goes with its page,
// without events.
bool FN_TabMoveItem(FN_CTLDATA& tab, int32_t source, int32_t destination);

// Brings the children and the control array into the order of the tabs.
KX_API void FN_TabRenumber(FN_CTLDATA& tab);

// --- Selection ---------------------------------------------------------------------------------------------

int32_t FN_TabHitTestAtCursor(FN_CTLDATA& tab); // The tab from 1, or -1.
void FN_TabSelChange(FN_CTLDATA& tab);          // It shows the selected page, and hides the others.

// Selects the tab with the events of a change, also when it is selected already. False when that is refused.
KX_API bool FN_TabSetCurSel(FN_CTLDATA& tab, int32_t index);

// Selects the next or the previous tab that can be chosen. False when there is no other.
bool FN_TabTurnPage(FN_CTLDATA& tab, bool backwards);

// Selects the tab that marks the letter. The focus goes to the control, or from page to page.
bool FN_TabTakeLetter(FN_CTLDATA& tab, char16_t letter);
