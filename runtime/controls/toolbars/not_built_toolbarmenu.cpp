#include "controls/toolbars/fntoolbarmenu.h"
#include "kx_trace.h"

[[gnu::weak]] void FN_ToolBarMenuItemChanged(const rtmen&, uint32_t) {
    KX_NOT_BUILT_SILENT("bringing a menu item's change to its toolbar");
}

[[gnu::weak]] void FN_ToolBarMenuChanged(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("building toolbars from a new menu");
}

[[gnu::weak]] void FN_ToolBarBuildFromMenu(FN_CTLDATA&, FN_TOOLBAR_ROOM, bool) {
    KX_NOT_BUILT_SILENT("making room for toolbars");
}
