// The painters of the classes, and how a class has one as its `draw`.
#pragma once

#include "host/descriptors/fnclassdata.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_records.h"

void FN_DrawButton(FN_CTLDATA& ctl, const WsDrawItem& item);
void FN_DrawPicture(FN_CTLDATA& ctl, const WsDrawItem& item);
void FN_DrawListItem(FN_CTLDATA& ctl, const WsDrawItem& item);
void FN_DrawStaticText(FN_CTLDATA& ctl, const WsDrawItem& item);

// Add the coloured border after default processing of WM_NCPAINT and of WM_PRINT.
KX_API void FN_StaticTextNCPaint(FN_CTLDATA& ctl);
void FN_StaticTextPrintBorder(FN_CTLDATA& ctl, WsDc dc);

// For WM_MOUSEMOVE and WM_MOUSELEAVE of a command or picture button. It asks for the latter by itself.
void FN_ButtonSetHot(FN_CTLDATA& ctl, bool hot);

template <void (*PAINTER)(FN_CTLDATA&, const WsDrawItem&)>
bool FN_Paint(FN_CTLDATA& ctl, const WsDrawItem& item) {
    PAINTER(ctl, item);
    return true;
}

// For a control that looks alike while it is pressed.
template <void (*PAINTER)(FN_CTLDATA&, const WsDrawItem&)>
bool FN_PaintUnlessPressed(FN_CTLDATA& ctl, const WsDrawItem& item) {
    return !(item.action & ODA_SELECT) && FN_Paint<PAINTER>(ctl, item);
}

// --- What they share ---------------------------------------------------------------------------------------

// The current frame of the control's image, if it has one.
void FN_DrawImage(FN_CTLDATA& ctl, WsDc dc, WsPoint place, uint8_t opacity);

constexpr uint32_t FN_AlignmentFormat(enums::alignment alignment) {
    return alignment == enums::alignment::center  ? DT_CENTER
           : alignment == enums::alignment::right ? DT_RIGHT
                                                  : DT_LEFT;
}

// Mnemonics aren't underlined while the control says that they are hidden.
inline uint32_t FN_PrefixFormat(const FN_CTLDATA& ctl) {
    constexpr intptr_t UISF_HIDEACCEL = 2;
    return ctl.send(WM_QUERYUISTATE) & UISF_HIDEACCEL ? uint32_t{DT_HIDEPREFIX} : 0;
}
