/*
 * Weak fallbacks for the properties and verbs of OLE controls, each giving way at link time to an
 * ordinary definition. The setters leave the control as it is, and the one getter that returns a
 * value answers false.
 */
#include "ole/fnolesettings.h"

#include "kx_trace.h"

[[gnu::weak]] void KXROI_ControlDoVerb(FN_CTLDATA&, int32_t) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlSetDisplayName(FN_CTLDATA&, const std::u16string&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlSetDisplayType(FN_CTLDATA&, enums::omdisplaytype) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlSetContentsAllowed(FN_CTLDATA&, enums::omcontentsallowed) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlSetLinkUpdateOptions(FN_CTLDATA&, enums::omlinkupdateoptions) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlSetSizeMode(FN_CTLDATA&, enums::sizemode) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] bool KXROI_ControlGetInvisibleAtRuntime(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return false;
}

[[gnu::weak]] void KXROI_ControlSetResizeFlag(FN_CTLDATA&, bool) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void KXROI_ControlAttributeChanged(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

// The out pointer is written here too, so a caller that tests it for null never reads an
// uninitialised one. The control is needed for its context, which the macro takes.
[[gnu::weak]] void KXROI_ControlGetIUnknown(FN_CTLDATA& ctl, KX_UNKNOWN** object) {
    *object = KX_NOT_BUILT(ctl.context, "the objects of OLE controls", nullptr);
}
