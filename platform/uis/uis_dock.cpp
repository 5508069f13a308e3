#include "uis/uis_dock.h"

#include "uis/uis_client.h"

namespace {

// A frame asks for its client before its creation returns, and that takes the appearance from here.
thread_local const UisAppearance* coming_appearance = nullptr;

WsWindow client_window(WsWindow frame) {
    const auto client = UisClient::of_frame(frame);
    return client ? client->window() : 0;
}

} // namespace

// --- Frames ------------------------------------------------------------------------------------------------

WsWindow uis_dock_create_frame(const WsCreation& creation, const UisAppearance& appearance) {
    const UisAppearance* outer = std::exchange(coming_appearance, &appearance);
    const WsWindow frame = ws_create_window(creation);
    if (frame)
        uis_dock_get_client(frame);
    coming_appearance = outer;
    return frame;
}

WsWindow uis_dock_get_client(WsWindow frame) {
    if (coming_appearance && !client_window(frame))
        UisClient::create(frame, *std::exchange(coming_appearance, nullptr));
    return client_window(frame);
}

void uis_dockframe_set_field(WsWindow frame, uint32_t field, uint32_t value) {
    if (const auto client = UisClient::of_frame(frame))
        client->set_field(field, value);
}

bool uis_dock_is_frame(WsWindow window) {
    return client_window(window);
}

void uis_dock_place_control(WsWindow frame, WsWindow control, WsPoint place) {
    if (uis_dock_is_frame(frame) && ws_parent(control) == frame)
        ws_set_window_pos(control, WS_TO_TOP, WsRect::at(place, {}), SWP_NOSIZE | SWP_NOACTIVATE);
}

void uis_dock_move(WsWindow frame, WsPoint to) {
    const WsWindow client = client_window(frame);
    ws_move_window(client, WsRect::at(to, ws_rect_in_parent(client).size()));
}

void uis_dock_resize(WsWindow frame, WsSize to) {
    const WsWindow client = client_window(frame);
    ws_move_window(client, WsRect::at(ws_rect_in_parent(client).origin(), to));
}

void uis_dock_repaint(WsWindow frame) {
    ws_redraw_window(client_window(frame), RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
}

intptr_t uis_default_frame_proc(WsWindow frame, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto client = UisClient::of_frame(frame);
    const auto answer = client ? client->on_frame_message({frame, number, wparam, lparam}) : std::nullopt;
    return answer ? *answer : ws_default_proc(frame, number, wparam, lparam);
}

// --- Sheets ------------------------------------------------------------------------------------------------

intptr_t uis_default_sheet_proc(WsWindow sheet, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    const auto client = UisClient::of_sheet(sheet);
    return client ? client->on_sheet_message({sheet, number, wparam, lparam})
                  : ws_default_proc(sheet, number, wparam, lparam);
}

WsWindow uis_dock_create_window(WsWindow frame, WsCreation sheet, const UisPlacement& placement) {
    const auto client = UisClient::of_frame(frame);
    return client ? client->open(std::move(sheet), placement) : 0;
}

WsWindow uis_dock_get_manager(WsWindow sheet) {
    const auto client = UisClient::of_sheet(sheet);
    return client ? client->frame() : 0;
}

WsWindow uis_dock_get_active(WsWindow frame) {
    return ws_send(client_window(frame), WM_MDIGETACTIVE);
}

WsWindow uis_dock_first_sheet(WsWindow frame) {
    const auto client = UisClient::of_frame(frame);
    if (!client)
        return 0;
    client->catch_up();
    return client->sheets().empty() ? 0 : client->sheets().front()->window;
}

WsWindow uis_dock_next_sheet(WsWindow sheet) {
    const auto client = UisClient::of_sheet(sheet);
    if (!client)
        return 0;
    client->catch_up();
    const UisSheets& all = client->sheets();
    const auto found = std::ranges::find(all, sheet, &UisSheet::window);
    return all.end() - found > 1 ? found[1]->window : 0;
}

void uis_dock_set_focus(WsWindow sheet) {
    if (!uis_dock_get_manager(sheet))
        return;
    ws_send(ws_parent(sheet), WM_MDIACTIVATE, sheet);
    if (uis_dock_get_active(uis_dock_get_manager(sheet)) == sheet && !ws_focus_is_within(sheet))
        ws_set_focus(sheet);
}

UisDockState uis_dock_window_state(WsWindow sheet) {
    const UisGroupRef group = WsControl::of<UisGroup>(ws_parent(sheet));
    return group ? group->state() : UisDockState::Docked;
}

bool uis_dock_resize_child(WsWindow) {
    return false;
}
