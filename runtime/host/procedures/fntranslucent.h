// Translucent painting. A control with a transparency is drawn off the screen, and blended over what is to
// show through it.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ws/draw/ws_dc.h"

// How much of a control is left at a transparency, which is cut to the range from 0 to 100 per cent.
constexpr uint8_t FN_Opacity(int32_t transparency) {
    return static_cast<uint8_t>((100 - std::clamp(transparency, 0, 100)) * WS_OPAQUE / 100);
}

// Two surfaces of one size, both counted from 0, 0, for what the target will show.
class FN_BlendBuffer {
public:
    FN_BlendBuffer(WsSize size, WsDc target) : size_(size), behind_(size, target), front_(size, target) {}

    WsDc behind() const { return behind_.dc(); } // for what shows through
    WsDc front() const { return front_.dc(); }   // for the control
    WsRect rect() const { return WsRect::of(size_); }

    void copyToFront() const;
    void blendTo(WsDc target, WsPoint place, int32_t transparency) const;

private:
    WsSize size_;
    WsOffscreen behind_;
    WsOffscreen front_;
};

// Has the container paint what lies behind a control or the list of a drop-down list, into a DC that counts
// from the window's client area.
KX_API void FN_PaintBackdrop(WsWindow window, WsDc dc);

// --- Answers to WM_PAINT -----------------------------------------------------------------------------------
// The window is the control's own or one of its parts, and the DC is the message's wparam, which may be 0.
// They have the window print itself, so scripts may run.

// Only the text fades.
void FN_PaintTranslucentText(FN_CTLDATA& ctl, WsWindow window, WsDc dc);

enum class FN_PRINTED { Client, Erased, WithChildren }; // Each takes in those before it.
void FN_PaintTranslucentOverParent(FN_CTLDATA& ctl, WsWindow window, WsDc dc, FN_PRINTED printed);

// The control fades into its own background: its back brush, or its FN_BACKDROP when it is transparent.
void FN_PaintTranslucentOverBrush(FN_CTLDATA& ctl, WsWindow window, WsDc dc);
