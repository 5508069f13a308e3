// What a frame's appearance values mean, and how the parts of groups are drawn.
#pragma once

#include "uis/uis_places.h"
#include "ws/draw/ws_icon.h"
#include "ws/draw/ws_painter.h"

constexpr int32_t UIS_TITLE_HEIGHT = 24;
constexpr int32_t UIS_TABS_HEIGHT = 28;

struct UisShade {
    WsColor from;
    WsColor to;
    bool downwards = true; // Otherwise it runs from left to right.
};

struct UisColors {
    UisShade back;
    WsColor text;
};

// Documents have their tabs above them, and other groups below.
struct UisTabLook {
    UisTabLook(const UisAppearance& appearance, UisKind kind);

    bool above;
    bool slanted;
    bool close_buttons;
    bool icons;
    bool scrolls; // Otherwise tabs that don't fit become narrower.
    UisShade area;
    UisColors front;
    UisColors behind;
    UisColors hot;
};

struct UisTab {
    std::u16string text;
    WsIcon icon = 0;
    WsRect rect = {};

    int32_t natural_width(const UisTabLook& look) const;
    WsRect close_button(const UisTabLook& look) const; // empty when there is none, or no room for it
};

// `selected` is the tab in front, and `focused` that of the frame's active sheet.
void uis_draw_tab(const WsPainter& painter, const UisTabLook& look, const UisTab& tab, WsLook state,
                  WsLook close_button);
void uis_draw_tab_area(const WsPainter& painter, const UisTabLook& look, const WsRect& rect);

WsRect uis_title_close_button(const WsRect& title);
void uis_draw_title(const WsPainter& painter, const UisAppearance& appearance, const WsRect& rect,
                    std::u16string_view text, bool active, WsLook close_button);

void uis_draw_splitter(const WsPainter& painter, const WsRect& rect, UisSide side);

// The translucent picture that shows where dragged sheets would land.
WsSurface uis_landing_image(WsSize size);
