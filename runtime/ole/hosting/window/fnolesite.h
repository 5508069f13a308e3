// The window system's side of an OLE control: its record, its site, and the windows round it.
#pragma once

#include "host/descriptors/fnctldata.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxroict.h"

// It lies in the class extension.
struct FN_OLE_STATE {
    KXROICONTROL* control = nullptr;
    WsRect document_border; // Borders are the widths that the active object has taken.
    WsRect frame_border;
    bool has_focus = false; // as the script has been told
};

// They are null where there is no such control. Holding one keeps its memory across scripts.
Counted<KXROICONTROL> FN_OleControlOf(const FN_CTLDATA& ctl);
Counted<KXROICONTROL> FN_OleControlOfInstance(COB_THIS* ctx, OB_OBJECT* instance);

Counted<IROIControlSite> FN_OleCreateSite(FN_CTLDATA& ctl);

WsWindow FN_OleFrameWindow(WsWindow window);
WsWindow FN_OleDocumentWindow(WsWindow window); // the sheet in which it lies, or else the frame

// Notes that the control's object has its menus and tools in the frame, or no longer has.
void FN_OleSetInPlaceActive(FN_CTLDATA& ctl, bool active);

// It does nothing for a custom control. The storage before may end, which runs scripts.
void FN_OleSetStorageField(COB_THIS* ctx, OB_OBJECT* control, OB_OBJECT* storage);
