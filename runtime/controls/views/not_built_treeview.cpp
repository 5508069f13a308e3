#include "controls/views/fntreeview.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_TreeViewSort(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("sorting trees");
}

[[gnu::weak]] int32_t FN_TreeViewItemHandle(FN_CTLDATA&, WsTreeHandle) {
    KX_NOT_BUILT_SILENT("the items of a tree");
    return 0;
}

[[gnu::weak]] int32_t FN_TreeViewHitTestAtCursor(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the items of a tree");
    return 0;
}

[[gnu::weak]] uint32_t FN_TreeViewItemExpanding(FN_CTLDATA&, const WsTreeNotify&, uint32_t event) {
    KX_NOT_BUILT_SILENT("the items of a tree");
    return event;
}

[[gnu::weak]] void FN_TreeViewGetDispInfo(FN_CTLDATA&, WsTreeItemNotify&) {
    KX_NOT_BUILT_SILENT("the items of a tree");
}

[[gnu::weak]] void FN_TreeViewKeyDown(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("the items of a tree");
}

[[gnu::weak]] void FN_TreeViewEndLabelEdit(FN_CTLDATA&, const WsTreeItemNotify&) {
    KX_NOT_BUILT_SILENT("the items of a tree");
}

[[gnu::weak]] void FN_TreeViewDeleteItem(FN_CTLDATA&, const WsTreeNotify&) {
    KX_NOT_BUILT_SILENT("the items of a tree");
}
