#include "controls/toolbars/fntoolbarsettings.h"

#include "kx_trace.h"

[[gnu::weak]] std::vector<uint32_t> FN_ToolBarGroups(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("toolbars");
    return {};
}

[[gnu::weak]] bool FN_ToolGroupIsVisible(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("toolbars");
    return false;
}

[[gnu::weak]] void FN_ToolGroupShow(FN_CTLDATA&, uint32_t, bool) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolGroupMove(FN_CTLDATA&, uint32_t, enums::toolbaralignment) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolBarSetFloatPos(FN_CTLDATA&, uint32_t, const WsRect&) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolBarChangeRoom(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolBarShowText(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolBarShowTips(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("toolbars");
}

[[gnu::weak]] void FN_ToolBarSetTitle(FN_CTLDATA&, const std::u16string&, bool) {
    KX_NOT_BUILT_SILENT("toolbars");
}
