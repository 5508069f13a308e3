// On which monitor things belong that lie somewhere on the screen.
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_input.h"
#include "ws/ws_screen.h"

#include <tuple>

namespace {

std::vector<WsRect> work_areas() {
    ws_open_display();
    const auto lock = ws_lock();
    std::vector<WsRect> areas = ws_display()->work_areas();
    for (WsRect& area : areas)
        area = ws_display_scale().from_dots(area);
    return areas;
}

// The one that shows most of the place, or else the nearest. A place may be a mere point or line.
WsRect area_at(const std::vector<WsRect>& areas, WsRect place) {
    place.right = std::max(place.right, place.left + 1);
    place.bottom = std::max(place.bottom, place.top + 1);
    const auto fitness = [&](const WsRect& area) {
        const int64_t across = std::max({area.left - place.right, place.left - area.right, 0});
        const int64_t down = std::max({area.top - place.bottom, place.top - area.bottom, 0});
        const WsSize shown = area.intersected(place).size();
        return std::tuple(-across * across - down * down, int64_t{shown.width} * shown.height);
    };
    return *std::ranges::max_element(areas, {}, fitness);
}

// A minimised window counts where it will come back, with all that is in it.
WsRect place_of(WsWindowRecord& window) {
    const WsWindowRecord& top = ws_root(window);
    return top.size_state == WsSizeState::Minimized ? top.normal_rect : ws_screen_rect(window);
}

} // namespace

WsRect ws_work_area_at(const WsRect& place) {
    return area_at(work_areas(), place);
}

// Where the pointer is may have to be asked of the desktop, so that waits until it matters.
WsRect ws_work_area(WsWindow near) {
    const std::vector<WsRect> areas = work_areas();
    if (areas.size() == 1)
        return areas.front();
    return area_at(areas,
                   ws_is_window(near) ? ws_with(near, place_of) : WsRect::at(ws_pointer_position(), {}));
}
