// Dragging a data object from one window of the thread to another.
#pragma once

#include "com/com_transfer.h"
#include "ws/ws_message.h"

constexpr uint32_t DROPEFFECT_NONE = 0, DROPEFFECT_COPY = 1, DROPEFFECT_MOVE = 2, DROPEFFECT_LINK = 4;

// The keys are MK_... bits, and the point lies on the screen. The effect comes as all that the source allows,
// and goes back as the one chosen.
class IDropTarget : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x122);
    virtual int32_t DragEnter(IDataObject* data, uint32_t keys, WsPoint point, uint32_t* effect) = 0;
    virtual int32_t DragOver(uint32_t keys, WsPoint point, uint32_t* effect) = 0;
    virtual int32_t DragLeave() = 0;
    virtual int32_t Drop(IDataObject* data, uint32_t keys, WsPoint point, uint32_t* effect) = 0;
};

class IDropSource : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x121);
    virtual int32_t QueryContinueDrag(bool escape, uint32_t keys) = 0; // S_OK, DRAGDROP_S_DROP or _CANCEL
    virtual int32_t GiveFeedback(uint32_t effect) = 0;
};

// The target serves the window's descendants too. It isn't counted: it is replaced by null before it ends.
void com_set_drop_target(WsWindow window, IDropTarget* target);

// The window has the capture meanwhile. The result is DRAGDROP_S_DROP, with the effect that the target has
// chosen among those allowed, or DRAGDROP_S_CANCEL.
int32_t com_drag(WsWindow window, IDataObject* data, IDropSource* source, uint32_t allowed, uint32_t* effect);
