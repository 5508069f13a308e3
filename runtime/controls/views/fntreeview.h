// Tree views.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/controls/views/ws_tree_view.h"

void FN_TreeViewSort(FN_CTLDATA& ctl); // all levels, by its sort type

// --- For notifications -------------------------------------------------------------------------------------

// Both give an item's handle as scripts have it, or 0.
int32_t FN_TreeViewItemHandle(FN_CTLDATA& ctl, WsTreeHandle item);
int32_t FN_TreeViewHitTestAtCursor(FN_CTLDATA& ctl);

// These come before the event, if there is one. The first gives the event, which is another for a collapse.
uint32_t FN_TreeViewItemExpanding(FN_CTLDATA& ctl, const WsTreeNotify& notice, uint32_t event);
void FN_TreeViewGetDispInfo(FN_CTLDATA& ctl, WsTreeItemNotify& notice);
void FN_TreeViewKeyDown(FN_CTLDATA& ctl, uint32_t key);

// These come after it.
void FN_TreeViewEndLabelEdit(FN_CTLDATA& ctl, const WsTreeItemNotify& notice);
void FN_TreeViewDeleteItem(FN_CTLDATA& ctl, const WsTreeNotify& notice);
