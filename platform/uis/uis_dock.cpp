// Every sheet lies in one client, which is the window layer's MDI client.
#include "uis/uis_dock.h"

#include "kx_trace.h"
#include "ws/frame/ws_frame_border.h"
#include "ws/ws_input.h"
#include "ws/ws_mdi.h"
#include "ws/ws_position.h"

#include <algorithm>

namespace {

constexpr uint16_t CLIENT_ID = 2000;
constexpr uint32_t FIRST_SHEET_ID = 200;

struct Frame {
    UisAppearance appearance = {};
};

// A frame's scripts run before its creation returns, so it takes its appearance from here when it first
// calls.
thread_local const UisAppearance* coming_appearance = nullptr;

std::shared_ptr<Frame> frame_record(WsWindow frame) {
    if (!coming_appearance || ws_attached_if_any<Frame>(frame))
        return ws_attached_if_any<Frame>(frame);
    const std::shared_ptr<Frame> record = ws_attached<Frame>(frame);
    if (record)
        record->appearance = *std::exchange(coming_appearance, nullptr);
    return record;
}

WsWindow client_of(WsWindow frame) {
    return ws_attached_if_any<Frame>(frame) ? ws_child_by_id(frame, CLIENT_ID) : 0;
}

// The client numbers its sheets in the order of their opening.
WsWindow sheet_with_id(WsWindow frame, uint32_t id) {
    const WsWindow client = client_of(frame);
    return client ? ws_child_by_id(client, id) : 0;
}

} // namespace

WsWindow uis_dock_op_1(const WsCreation& creation, const UisAppearance& appearance) {
    const UisAppearance* outer = std::exchange(coming_appearance, &appearance);
    const WsWindow frame = ws_create_window(creation);
    frame_record(frame);
    coming_appearance = outer;
    return frame;
}

WsWindow uis_dock_op_3(WsWindow frame) {
    if (!frame_record(frame) || client_of(frame))
        return client_of(frame);
    WsMdiClientCreation settings = {.first_id = FIRST_SHEET_ID};
    return ws_create_window({.class_name = WS_MDI_CLIENT_CLASS,
                             .parameter = &settings,
                             .style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | MDIS_ALLCHILDSTYLES,
                             .parent = frame,
                             .id = CLIENT_ID});
}

void uis_dockframe_set_field(WsWindow frame, uint32_t field, uint32_t value) {
    const uint32_t index = field - UIS_FIRST_APPEARANCE_FIELD;
    if (const std::shared_ptr<Frame> record = frame_record(frame);
        record && index < record->appearance.size())
        record->appearance[index] = value;
}

void uis_dock_move(WsWindow frame, WsPoint to) {
    ws_move_window(client_of(frame), WsRect::at(to, ws_rect_in_parent(client_of(frame)).size()));
}

void uis_dock_resize(WsWindow frame, WsSize to) {
    ws_move_window(client_of(frame), WsRect::at(ws_rect_in_parent(client_of(frame)).origin(), to));
}

WsWindow uis_dock_create_window(WsWindow frame, WsCreation sheet, const UisPlacement&) {
    KX_NOT_BUILT_SILENT("panes, tab groups, floating sheets and saved layouts");
    return ws_send(client_of(frame), WM_MDICREATE, 0, ws_address(&sheet));
}

WsWindow uis_dock_get_manager(WsWindow sheet) {
    const WsWindow client = ws_parent(sheet);
    return client && client == client_of(ws_parent(client)) ? ws_parent(client) : 0;
}

WsWindow uis_dock_get_active(WsWindow frame) {
    return ws_send(client_of(frame), WM_MDIGETACTIVE);
}

WsWindow uis_dock_first_sheet(WsWindow frame) {
    return sheet_with_id(frame, FIRST_SHEET_ID);
}

WsWindow uis_dock_next_sheet(WsWindow sheet) {
    return sheet_with_id(uis_dock_get_manager(sheet), ws_window_id(sheet) + 1);
}

void uis_dock_set_focus(WsWindow sheet) {
    if (!uis_dock_get_manager(sheet))
        return;
    ws_send(ws_parent(sheet), WM_MDIACTIVATE, sheet);
    ws_set_focus(sheet);
}

UisDockState uis_dock_window_state(WsWindow) {
    return UisDockState::Docked;
}

bool uis_dock_resize_child(WsWindow) {
    return false;
}
