/*
 * Weak fallbacks for messages, focus, keys and dragging of OLE controls, each replaced at link
 * time by an ordinary definition. Their answers are false or empty, so a caller goes on with its
 * own handling of the message or key.
 */
#include "ole/fnolewindow.h"

#include "kx_trace.h"

[[gnu::weak]] bool FN_OlePreTranslateMessage(COB_THIS*, const WsMessage&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return false;
}

[[gnu::weak]] void FN_RowboardOleNotify(FN_CTLDATA& ctl, uint16_t) {
    KX_NOT_BUILT(ctl.context, "OLE objects in Rowboards", false);
}

[[gnu::weak]] bool FN_OleControlIsActive(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return false;
}

[[gnu::weak]] bool FN_OleControlIsDocument(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return false;
}

[[gnu::weak]] void FN_OleControlActivate(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void FN_OleControlTakeFocus(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void FN_OleControlBeginDrag(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] void FN_OleControlAmbientChanged(FN_CTLDATA&, uint32_t) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
}

[[gnu::weak]] bool FN_OleControlEatsKey(FN_CTLDATA&, uintptr_t) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return false;
}

// An empty optional differs from one that holds 0, since 0 is itself a possible message result.
[[gnu::weak]] std::optional<intptr_t> FN_OleControlReflect(FN_CTLDATA&, const WsMessage&) {
    KX_NOT_BUILT_SILENT("the objects of OLE controls");
    return std::nullopt;
}

[[gnu::weak]] int16_t KXROI_ControlDoDragDrop(FN_CTLDATA& ctl) {
    // A named constant of the return type keeps the macro's fallback value an int16_t, with no
    // conversion from int on return.
    constexpr int16_t NO_OBJECT = -99;
    return KX_NOT_BUILT(ctl.context, "dragging an OLE control's object", NO_OBJECT);
}
