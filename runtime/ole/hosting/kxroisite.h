// What an OLE control asks of the window system, and tells it. The control itself knows no descriptor.
//
// The answers given here are those for a control without a window, which is also what a destroyed control
// has. Whatever tells something can run scripts.
#pragma once

#include "kx_counted.h"
#include "numbers/enums.h"
#include "ws/draw/ws_theme.h"
#include "ws/ws_menu.h"

enum class KXROI_NOTICE : uint16_t {
    DragEnter = 2,
    DragWithin,
    DragLeave,
    DataChange = 6,
    ViewChange,
    Save,
    Rename,
    Close,
    SaveObject
};

enum class KXROI_BORDER { Document, Frame };

struct KXROI_MENUENTRY {
    WsMenuItem item;
    enums::mergeoption group;
};

// The cell in which an Ink picture is shown. A second word of 0 stands for none.
using KXROI_INKIDENTITY = std::pair<uint32_t, uint32_t>;

class IROIControlSite : public KX_COUNTED<> {
public:
    virtual bool IsDesignMode() { return true; }
    virtual WsWindow GetControlWindow() { return 0; }
    virtual WsWindow GetDocumentWindow() { return 0; } // the sheet in which it lies, or else the frame
    virtual WsWindow GetFrameWindow() { return 0; }
    virtual bool IsMDIFrame() { return false; }

    virtual WsRect GetPosRect() { return {}; }  // the control's client area, where its object lies
    virtual WsRect GetClipRect() { return {}; } // what the object's own tools leave of the document window

    virtual WsColor GetForeColor() { return ws_color(COLOR_WINDOW); }
    virtual WsColor GetBackColor() { return ws_color(COLOR_WINDOW); }
    virtual std::optional<enums::alignment> GetTextAlign() { return std::nullopt; }

    virtual void InvalidateControl() {}
    virtual bool Notify(KXROI_NOTICE) { return true; } // False when the script's answer is negative.
    virtual void PostNotice(KXROI_NOTICE) {}
    virtual void OnObjectClosed() {}
    virtual void OnInkData(KXROI_INKIDENTITY, std::string_view) {}

    virtual bool SetDragCursor() { return false; } // False when the control has no drag icon.
    virtual void EndDragCursor() {}

    virtual void OnUIActivate() {}
    virtual void OnUIDeactivate() {}
    virtual void OnInPlaceWindowFocus(bool) {}
    virtual void OnPosRectChange(const WsRect&) {} // An origin of 0, 0 leaves the control where it is.

    // The sides of the rectangles that are passed are the widths of four strips.
    virtual WsRect GetBorder(KXROI_BORDER) { return {}; }
    virtual bool RequestBorderSpace(KXROI_BORDER, const WsRect&) { return false; }
    virtual void SetBorderSpace(KXROI_BORDER, const WsRect&) {}

    virtual std::vector<KXROI_MENUENTRY> GetMenuEntries() { return {}; }
    virtual WsMenu GetOwnMenu() { return 0; } // the bar that the frame has without an active object
};
