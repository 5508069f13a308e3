// Docking frames and their sheets. A frame has one client, in which its sheets lie in groups: panes at the
// sides, the documents in what those leave, and floating groups. One sheet is active. README.md has the
// model.
//
// Only the frame's thread may call. Calls for other windows do nothing, and give 0.
#pragma once

#include "ws/ws_window.h"

#include <array>

// --- Frames ------------------------------------------------------------------------------------------------

// How a frame's tabs and title bars look: the values of a run of the window's fields, colours mapped.
constexpr uint32_t UIS_FIRST_APPEARANCE_FIELD = 51;
using UisAppearance = std::array<uint32_t, 42>;

WsWindow uis_dock_create_frame(const WsCreation& frame, const UisAppearance& appearance);
WsWindow uis_dock_get_client(WsWindow frame); // The first call makes it.

void uis_dockframe_set_field(WsWindow frame, uint32_t field, uint32_t value);

bool uis_dock_is_frame(WsWindow window);
void uis_dock_place_control(WsWindow frame, WsWindow control, WsPoint place); // above the client

// Moving and sizing place the client anew; what comes after them repaints it.
void uis_dock_move(WsWindow frame, WsPoint to);
void uis_dock_resize(WsWindow frame, WsSize to);
void uis_dock_repaint(WsWindow frame);

// Default processing for a frame and for a sheet, by which they keep the layer informed.
intptr_t uis_default_frame_proc(WsWindow frame, uint32_t number, uintptr_t wparam, intptr_t lparam);
intptr_t uis_default_sheet_proc(WsWindow sheet, uint32_t number, uintptr_t wparam, intptr_t lparam);

// --- Sheets ------------------------------------------------------------------------------------------------

enum class UisForm { Plain, Docked, Document, TabGroup, FromState };
enum class UisSide { Left = 1, Right, Top, Bottom };

// Where a new sheet is to go.
struct UisPlacement {
    UisForm form = UisForm::Plain;
    UisSide side = UisSide::Left;   // of a docked one
    WsWindow target = 0;            // the sheet whose tab group it joins
    std::u16string id = {};         // in saved layouts
    std::u16string class_name = {}; // of the script's object
    uint32_t allowed = 0;           // the UIS_MAY_... bits
};

// What the user may make of a sheet.
constexpr uint32_t UIS_MAY_DOCK = 1;
constexpr uint32_t UIS_MAY_BE_DOCUMENT = 2;
constexpr uint32_t UIS_MAY_FLOAT = 4;

// The sheet loses its caption and its border, and lies in its group already in WM_CREATE. Of the creation's
// rectangle only the size counts: it is the one with which the sheet begins a pane or floats.
WsWindow uis_dock_create_window(WsWindow frame, WsCreation sheet, const UisPlacement& placement);

// The styles that a sheet keeps: its caption and frame are those of the group in which it lies.
constexpr uint32_t uis_sheet_style(uint32_t style) {
    return (style & ~(WS_POPUP | WS_CAPTION | WS_THICKFRAME)) | WS_CHILD | WS_CLIPSIBLINGS;
}

WsWindow uis_dock_get_manager(WsWindow sheet); // It gives the frame.
WsWindow uis_dock_get_active(WsWindow frame);
WsWindow uis_dock_first_sheet(WsWindow frame); // This and the next go by the order of opening.
WsWindow uis_dock_next_sheet(WsWindow sheet);
void uis_dock_set_focus(WsWindow sheet); // It also activates the sheet.

enum class UisDockState : uint16_t { Docked, Document, Tabbed, Floating };
UisDockState uis_dock_window_state(WsWindow sheet);

// A sheet gets these when its state has changed, and when it has moved with its group.
constexpr uint32_t UIS_WM_STATE_CHANGED = 2063;
constexpr uint32_t UIS_WM_MOVED = 2064;

// Whether the layer repaints by itself after a child of that window has changed its size.
bool uis_dock_resize_child(WsWindow parent);

// --- Saved layouts -----------------------------------------------------------------------------------------
// A layout's name is that of a key below the root "Docking" of the settings store.

void uis_dock_set_sheet_id(WsWindow sheet, std::u16string_view id);
[[nodiscard]] bool uis_dock_save_state(WsWindow frame, std::u16string_view name);

struct UisLoadedState {
    enum class Status { Loaded, Nothing, Damaged } status = Status::Nothing;
    std::vector<std::u16string> ids = {}; // Both have an entry for each sheet.
    std::vector<std::u16string> class_names = {};
};

// It opens nothing, but keeps the places ready: a sheet that is opened from the state takes the first free
// one with its id and class. Unless a layout is loaded, nothing changes.
UisLoadedState uis_dock_load_state(WsWindow frame, std::u16string_view name);

// The other open sheets take their places too, the places that are left are dropped, and the groups get their
// order and their front sheets.
void uis_dock_commit(WsWindow frame);
