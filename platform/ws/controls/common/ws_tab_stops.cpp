/*
 * Holds the tab stops as they were given and scales them to pixels only when a font is named.
 */
#include "ws/controls/common/ws_tab_stops.h"

#include "ws/ws_message.h"

void WsTabStops::set(uintptr_t count, intptr_t stops) {
    const std::span given = ws_records<const int32_t>(stops);
    const size_t used = std::clamp<int64_t>(static_cast<int32_t>(count), 0, std::ssize(given));
    quarters_.assign(given.begin(), given.begin() + used);
}

std::vector<int32_t> WsTabStops::in_pixels(WsFont font) const {
    std::vector<int32_t> pixels;
    for (const int32_t quarters : quarters_) {
        // With an average width of 6, a stop of 32 comes to 32 * 6 / 4 = 48.
        const int32_t x = std::clamp(quarters, 0, INT16_MAX) * ws_font_metrics(font).average_width / 4;
        if (x > (pixels.empty() ? 0 : pixels.back()))
            pixels.push_back(x);
    }
    return pixels;
}
