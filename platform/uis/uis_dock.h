// Docking frames and their sheets.
#pragma once

#include "ws/ws_window.h"

#include <array>

// How a frame's tabs and title bars look: the values of a run of the window's fields, colours mapped.
constexpr uint32_t UIS_FIRST_APPEARANCE_FIELD = 51;
using UisAppearance = std::array<uint32_t, 42>;

WsWindow uis_dock_op_1(const WsCreation& frame, const UisAppearance& appearance); // It creates a frame.
WsWindow uis_dock_op_3(WsWindow frame); // It gives the frame's client.
