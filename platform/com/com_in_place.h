// An embedded object that is active inside its container's window, with its menus and tools in the frame.
//
// The sides of a border rectangle are the widths of the four strips that the object wants for its tools.
#pragma once

#include "com/com_embedding.h"
#include "ws/ws_menu.h"

#include <array>

// The numbers of pop-ups in the six groups of a shared bar. The even groups are the container's.
enum ComMenuGroup { COM_FILE_GROUP = 0, COM_CONTAINER_GROUP = 2, COM_WINDOW_GROUP = 4 };
using ComMenuWidths = std::array<uint32_t, 6>;

class IOleWindow : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x114);
    virtual int32_t GetWindow(WsWindow* out) = 0;
    virtual int32_t ContextSensitiveHelp(bool entering) = 0;
};

class IOleInPlaceActiveObject;

class IOleInPlaceUIWindow : public IOleWindow {
public:
    using Extends = IOleWindow;
    static constexpr KX_GUID IID = com_standard_id(0x115);
    virtual int32_t GetBorder(WsRect* out) = 0;
    virtual int32_t RequestBorderSpace(const WsRect* widths) = 0;
    virtual int32_t SetBorderSpace(const WsRect* widths) = 0;
    virtual int32_t SetActiveObject(IOleInPlaceActiveObject* object, const char16_t* name) = 0;
};

class IOleInPlaceFrame : public IOleInPlaceUIWindow {
public:
    using Extends = IOleInPlaceUIWindow;
    static constexpr KX_GUID IID = com_standard_id(0x116);
    virtual int32_t InsertMenus(WsMenu shared, ComMenuWidths* widths) = 0;
    // Without a bar the frame's own comes back. What is chosen in the object's groups goes to its window.
    virtual int32_t SetMenu(WsMenu shared, const ComMenuWidths* widths, WsWindow object) = 0;
    virtual int32_t RemoveMenus(WsMenu shared) = 0;
    virtual int32_t SetStatusText(const char16_t* text) = 0;
    virtual int32_t EnableModeless(bool enable) = 0;
    virtual int32_t TranslateAccelerator(const WsMessage& message, uint16_t command) = 0;
};

struct ComWindowContext {
    Counted<IOleInPlaceFrame> frame;
    Counted<IOleInPlaceUIWindow> document;
    WsRect position; // Both lie in the site's window.
    WsRect clip;
    bool is_mdi = false;
    WsWindow frame_window = 0;
};

class IOleInPlaceSite : public IOleWindow {
public:
    using Extends = IOleWindow;
    static constexpr KX_GUID IID = com_standard_id(0x119);
    virtual int32_t CanInPlaceActivate() = 0;
    virtual int32_t OnInPlaceActivate() = 0;
    virtual int32_t OnUIActivate() = 0;
    virtual int32_t GetWindowContext(ComWindowContext* out) = 0;
    virtual int32_t Scroll(WsSize by) = 0;
    virtual int32_t OnUIDeactivate() = 0;
    virtual int32_t OnInPlaceDeactivate() = 0;
    virtual int32_t DiscardUndoState() = 0;
    virtual int32_t DeactivateAndUndo() = 0;
    virtual int32_t OnPosRectChange(const WsRect& position) = 0;
};

class IOleInPlaceObject : public IOleWindow {
public:
    using Extends = IOleWindow;
    static constexpr KX_GUID IID = com_standard_id(0x113);
    virtual int32_t InPlaceDeactivate() = 0;
    virtual int32_t UIDeactivate() = 0;
    virtual int32_t SetObjectRects(const WsRect& position, const WsRect& clip) = 0;
};

class IOleInPlaceActiveObject : public IOleWindow {
public:
    using Extends = IOleWindow;
    static constexpr KX_GUID IID = com_standard_id(0x117);
    virtual int32_t TranslateAccelerator(const WsMessage& message) = 0; // S_OK when it has taken it
    virtual int32_t OnFrameWindowActivate(bool active) = 0;
    virtual int32_t OnDocWindowActivate(bool active) = 0;
    virtual int32_t ResizeBorder(const WsRect& border, IOleInPlaceUIWindow* window, bool of_frame) = 0;
};

// --- Objects that are whole documents ----------------------------------------------------------------------

constexpr KX_GUID com_document_id(uint32_t number) {
    return {number, 0x4E68, 0x101B, {0xA2, 0xBC, 0, 0xAA, 0, 0x40, 0x47, 0x70}};
}

class IOleDocumentView : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_document_id(0xB722BCC6);
    virtual int32_t SetInPlaceSite(IOleInPlaceSite* site) = 0;
    virtual int32_t SetRect(const WsRect& place) = 0;
    virtual int32_t Show(bool shown) = 0;
    virtual int32_t UIActivate(bool active) = 0;
    virtual int32_t SaveViewState(IStream* state) = 0;
    virtual int32_t ApplyViewState(IStream* state) = 0;
};

class IOleDocument : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_document_id(0xB722BCC5);
    virtual int32_t CreateView(IOleInPlaceSite* site, IStream* state, IOleDocumentView** out) = 0;
};

class IOleDocumentSite : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_document_id(0xB722BCC7);
    virtual int32_t ActivateMe(IOleDocumentView* view) = 0; // With null the site makes one.
};

// --- Menus -------------------------------------------------------------------------------------------------

// From now on the frame passes what happens in the object's groups of the bar to the object's window. Without
// widths that ends.
void com_route_menus(WsWindow frame, WsMenu shared, const ComMenuWidths* widths, WsWindow object);

// Replaces the item at that position by one for the object's verbs, each with the first command plus its
// number. Several stand in a pop-up. Without an object, or without verbs, the item is grey.
void com_add_verb_menu(const Counted<IOleObject>& object, WsMenu menu, uint32_t position,
                       uint32_t first_command, uint32_t last_command);
