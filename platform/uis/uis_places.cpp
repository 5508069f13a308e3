/*
 * Shares a client area among docked panes and keeps floating groups usable on a screen. uis_divide
 * cuts the panes off in list order, each followed by its splitter, and leaves the remainder in
 * rest. The size of a pane comes from granted_size, which weighs the whole list, so that an early
 * pane doesn't starve a later one.
 */
#include "uis/uis_places.h"

#include "ws/ws_screen.h"

namespace {

constexpr WsSize LEAST_FLOATING = {120, 80};

int32_t excess(const UisPlace& pane) {
    return std::max(pane.size - UIS_LEAST_SIZE, 0);
}

// What the panes of one direction ask for beyond their least size is cut in proportion.
int32_t granted_size(const UisPlace& pane, WsSize client, std::span<const UisPlace> all) {
    // Example: a client 300 wide has two upright panes that ask for 200 and 100. Their excesses
    // are 152 and 52, so asked is 204, while spare is 300 - 48 - 2 * 53 = 146. They get 48 + 108 =
    // 156 and 48 + 37 = 85, which leaves 49 beside the two splitters.
    int64_t asked = 0;
    int64_t spare = uis_thickness(client, pane.side) - UIS_LEAST_SIZE;
    for (const UisPlace& other : all) {
        if (uis_is_upright(other.side) == uis_is_upright(pane.side)) {
            asked += excess(other);
            spare -= UIS_LEAST_SIZE + UIS_SPLITTER_WIDTH;
        }
    }
    spare = std::max<int64_t>(spare, 0);
    // The division runs only when asked is above a spare of at least 0, so the divisor can't be
    // zero.
    return UIS_LEAST_SIZE + (asked <= spare ? excess(pane) : excess(pane) * spare / asked);
}

} // namespace

WsRect uis_cut_strip(WsRect& area, UisSide side, int32_t thickness) {
    // A thin area gives what it has, and a negative thickness gives an empty strip.
    thickness = std::max(std::min(thickness, uis_thickness(area.size(), side)), 0);
    WsRect strip = area;
    switch (side) {
    case UisSide::Left: strip.right = area.left += thickness; break;
    case UisSide::Right: strip.left = area.right -= thickness; break;
    case UisSide::Top: strip.bottom = area.top += thickness; break;
    case UisSide::Bottom: strip.top = area.bottom -= thickness; break;
    }
    return strip;
}

UisDivision uis_divide(const WsRect& client, std::span<const UisPlace> panes) {
    UisDivision division = {{}, client};
    for (const UisPlace& pane : panes) {
        // The share is taken from the whole client, not from the shrinking rest, so that panes of
        // one direction are cut by the same ratio.
        const WsRect rect = uis_cut_strip(division.rest, pane.side, granted_size(pane, client.size(), panes));
        division.panes.push_back({rect, uis_cut_strip(division.rest, pane.side, UIS_SPLITTER_WIDTH)});
    }
    return division;
}

WsRect uis_onto_screen(const WsRect& rect) {
    const WsRect screen = ws_work_area_at(rect);
    // The screen's size wins over the least size. That also keeps the upper bounds below from
    // falling under the lower ones, as std::clamp requires.
    const WsSize size = {std::min(std::max(rect.width(), LEAST_FLOATING.width), screen.width()),
                         std::min(std::max(rect.height(), LEAST_FLOATING.height), screen.height())};
    return WsRect::at({std::clamp(rect.left, screen.left, screen.right - size.width),
                       std::clamp(rect.top, screen.top, screen.bottom - size.height)},
                      size);
}
