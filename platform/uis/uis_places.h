// Where groups are, and how panes share the client.
#pragma once

#include "uis/uis_dock.h"

constexpr int32_t UIS_SPLITTER_WIDTH = 5;
constexpr int32_t UIS_LEAST_SIZE = 48; // of a pane, and of what the panes leave

enum class UisKind { Pane, Documents, Floating };

struct UisPlace {
    UisKind kind = UisKind::Documents;
    UisSide side = UisSide::Left; // of a pane
    int32_t size = 0;             // the width or height that a pane asks for
    WsRect rect = {};             // of a floating group, on the screen
};

// Whether panes at that side take from the client's width.
constexpr bool uis_is_upright(UisSide side) {
    return side == UisSide::Left || side == UisSide::Right;
}
constexpr int32_t uis_thickness(WsSize size, UisSide side) {
    return uis_is_upright(side) ? size.width : size.height;
}

// Takes a strip off one side of the area, and gives it.
WsRect uis_cut_strip(WsRect& area, UisSide side, int32_t thickness);

struct UisDivision {
    struct Pane {
        WsRect rect;
        WsRect splitter;
    };
    std::vector<Pane> panes;
    WsRect rest;
};
UisDivision uis_divide(const WsRect& client, std::span<const UisPlace> panes);

// The nearest rectangle that lies on the screen and is large enough to be used.
WsRect uis_onto_screen(const WsRect& rect);
