#include "controls/views/fnlistview.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_ListViewAppendItem(FN_CTLDATA&, const std::u16string&, int32_t) {
    KX_NOT_BUILT_SILENT("the items of a list view");
}

[[gnu::weak]] void FN_ListViewSort(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("sorting a list view");
}
