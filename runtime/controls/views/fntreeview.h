// Tree views, as the window system sees them.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/controls/views/ws_tree_view.h"

void FN_TreeViewSort(FN_CTLDATA& ctl); // all levels, by its sort type

// A tree that is sorted by text puts off sorting what is inserted, so that filling it costs one sort. Its
// procedure calls this first, and the sort is done before any message that could show the order.
void FN_TreeViewCatchUp(FN_CTLDATA& ctl, uint32_t message);

// --- For notifications -------------------------------------------------------------------------------------

// Both give an item's handle as scripts have it, or 0.
int32_t FN_TreeViewItemHandle(FN_CTLDATA& ctl, WsTreeHandle item);
int32_t FN_TreeViewHitTestAtCursor(FN_CTLDATA& ctl);

// What the engine does before the event, if there is one. An expansion gives the event, which is another for
// a collapse.
uint32_t FN_TreeViewItemExpanding(FN_CTLDATA& ctl, const WsTreeNotify& notice, uint32_t event);
KX_API void FN_TreeViewGetDispInfo(WsTreeItemNotify& notice);
void FN_TreeViewKeyDown(FN_CTLDATA& ctl, uint32_t key);

// And after it:
void FN_TreeViewEndLabelEdit(FN_CTLDATA& ctl, const WsTreeItemNotify& notice);
void FN_TreeViewDeleteItem(FN_CTLDATA& ctl, const WsTreeNotify& notice);
