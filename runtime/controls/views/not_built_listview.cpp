#include "controls/views/fnlistview.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_ListViewAppendItem(FN_CTLDATA&, const std::u16string&, int32_t) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewSort(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("sorting a list view");
}

[[gnu::weak]] int32_t FN_ListViewHitTestAtCursor(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the items of a list view");
    return -1;
}

[[gnu::weak]] void FN_ListViewGetDispInfo(FN_CTLDATA&, WsListItemNotify&) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewKeyDown(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewDragMoveItems(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewEndLabelEdit(FN_CTLDATA&, const WsListItemNotify&) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewDeleteItem(FN_CTLDATA&, const WsListNotify&) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}
