// Docking frames and their sheets. A frame has one client, which holds its sheets in the order of their
// opening; one of them is active. Calls for other windows do nothing, and give 0.
#pragma once

#include "ws/ws_window.h"

#include <array>

// --- Frames ------------------------------------------------------------------------------------------------

// How a frame's tabs and title bars look: the values of a run of the window's fields, colours mapped.
constexpr uint32_t UIS_FIRST_APPEARANCE_FIELD = 51;
using UisAppearance = std::array<uint32_t, 42>;

WsWindow uis_dock_op_1(const WsCreation& frame, const UisAppearance& appearance); // It creates a frame.
WsWindow uis_dock_op_3(WsWindow frame); // It gives the frame's client, which the first call makes.

void uis_dockframe_set_field(WsWindow frame, uint32_t field, uint32_t value);

// The first says whether a window is a frame that docks the controls opened in it, and the second docks one.
bool uis_dock_op_10(WsWindow window);
void uis_dock_op_11(WsWindow frame, WsWindow control, WsPoint place);

// These place the client.
void uis_dock_move(WsWindow frame, WsPoint to);
void uis_dock_resize(WsWindow frame, WsSize to);

// --- Sheets ------------------------------------------------------------------------------------------------

enum class UisForm { Plain, Docked, Document, TabGroup, FromState };
enum class UisSide { Left = 1, Right, Top, Bottom };

// Where a new sheet is to go.
struct UisPlacement {
    UisForm form = UisForm::Plain;
    UisSide side = UisSide::Left;           // of a docked one
    std::optional<bool> document_flag = {}; // of a document
    WsWindow target = 0;                    // the sheet whose tab group it joins
    std::u16string id = {};                 // in saved layouts
    std::u16string class_name = {};         // of the script's object
    uint32_t allowed = 0;                   // the UIS_MAY_... bits
};

constexpr uint32_t UIS_MAY_DOCK = 1;
constexpr uint32_t UIS_MAY_BE_DOCUMENT = 2;
constexpr uint32_t UIS_MAY_FLOAT = 4;

// The creation's parent doesn't count. The sheet is the client's child already in WM_CREATE.
WsWindow uis_dock_create_window(WsWindow frame, WsCreation sheet, const UisPlacement& placement);

WsWindow uis_dock_get_manager(WsWindow sheet); // It gives the frame.
WsWindow uis_dock_get_active(WsWindow frame);
WsWindow uis_dock_first_sheet(WsWindow frame);
WsWindow uis_dock_next_sheet(WsWindow sheet);
void uis_dock_set_focus(WsWindow sheet); // It also activates the sheet.

enum class UisDockState : uint16_t { Docked, Document, Tabbed, Floating };
UisDockState uis_dock_window_state(WsWindow sheet);

// Whether the layer repaints by itself after a child of that window has changed its size.
bool uis_dock_resize_child(WsWindow parent);
