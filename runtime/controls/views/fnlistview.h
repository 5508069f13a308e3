// List views, as the window system sees them. The control has only the pictures, states and places of its
// items; it asks here for their texts.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/controls/views/ws_list_view.h"

// Pictures count from 1.
void FN_ListViewAppendItem(FN_CTLDATA& ctl, const std::u16string& label, int32_t picture);

void FN_ListViewSort(FN_CTLDATA& ctl); // by its sort type

// A view that is sorted by text puts off sorting what is appended, so that filling it costs one sort. Its
// procedure calls this first, and the sort is done before any message that could show the order.
void FN_ListViewCatchUp(FN_CTLDATA& ctl, uint32_t message);

// --- For notifications -------------------------------------------------------------------------------------

int32_t FN_ListViewHitTestAtCursor(FN_CTLDATA& ctl); // The item from 1, or -1.

// What the engine does before the event, if there is one:
KX_API void FN_ListViewGetDispInfo(FN_CTLDATA& ctl, WsListItemNotify& notice);
void FN_ListViewKeyDown(FN_CTLDATA& ctl, uint32_t key);
void FN_ListViewDragMoveItems(FN_CTLDATA& ctl);

// And after it:
void FN_ListViewEndLabelEdit(FN_CTLDATA& ctl, const WsListItemNotify& notice);
KX_API void FN_ListViewDeleteItem(FN_CTLDATA& ctl, const WsListNotify& notice);
