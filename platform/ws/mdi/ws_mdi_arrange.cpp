#include "ws/mdi/ws_mdi_arrange.h"

#include "ws/frame/ws_frame_border.h"
#include "ws/ws_mdi.h"
#include "ws/ws_screen.h"

#include <cmath>

namespace {

constexpr int32_t CASCADE_STEP = WS_CAPTION_HEIGHT + WS_SIZING_FRAME;

// A sheet that the user can't size keeps its size.
void place(WsWindow sheet, const WsRect& rect) {
    ws_set_window_pos(sheet, 0, rect,
                      SWP_NOZORDER | SWP_NOACTIVATE | (ws_style(sheet) & WS_THICKFRAME ? 0 : SWP_NOSIZE));
}

// A cascade takes a third of the height, and then begins anew.
WsRect cascade_rect(const WsRect& area, size_t index) {
    const int32_t steps = std::min(area.height(), area.width()) / 3 / CASCADE_STEP;
    const int32_t offset = index % (steps + 1) * CASCADE_STEP;
    return WsRect::at({offset, offset},
                      {area.width() - steps * CASCADE_STEP, area.height() - steps * CASCADE_STEP});
}

std::vector<WsWindow> open_ones(std::span<const WsWindow> sheets) {
    std::vector<WsWindow> open;
    std::ranges::remove_copy_if(sheets, std::back_inserter(open), ws_is_minimized);
    return open;
}

} // namespace

WsRect ws_cascade_rect(WsWindow client, size_t index) {
    return cascade_rect(ws_client_rect(client), index);
}

WsRect ws_arrange_minimized_sheets(WsWindow client, std::span<const WsWindow> sheets) {
    WsRect free = ws_client_rect(client);
    const int32_t in_a_row = std::max(free.width() / WS_MINIMIZED_SIZE.width, 1);
    int32_t count = 0;
    for (const WsWindow sheet : sheets) {
        if (!ws_is_minimized(sheet))
            continue;
        const int32_t column = count++ % in_a_row;
        if (column == 0)
            free.bottom -= WS_MINIMIZED_SIZE.height;
        ws_set_window_pos(sheet, 0, WsRect::at({column * WS_MINIMIZED_SIZE.width, free.bottom}, {}),
                          SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOSIZE);
    }
    free.bottom = std::max(free.bottom, 0);
    return free;
}

void ws_cascade_sheets(WsWindow client, std::span<const WsWindow> sheets) {
    const WsRect area = ws_arrange_minimized_sheets(client, sheets);
    const std::vector<WsWindow> open = open_ones(sheets);
    for (size_t index = 0; index < open.size(); index++)
        place(open[open.size() - 1 - index], cascade_rect(area, index));
}

// The sheets fill strips, of which the last ones take one more when they don't come out even.
void ws_tile_sheets(WsWindow client, std::span<const WsWindow> sheets, uint32_t flags) {
    const WsRect area = ws_arrange_minimized_sheets(client, sheets);
    std::vector<WsWindow> open = open_ones(sheets);
    if (flags & MDITILE_SKIPDISABLED)
        std::erase_if(open, std::not_fn(ws_is_enabled));
    const int32_t count = open.size();
    if (count == 0)
        return;
    const int32_t fewer = std::sqrt(count);
    const int32_t columns = flags & MDITILE_HORIZONTAL ? fewer : count / fewer;
    auto sheet = open.begin();
    for (int32_t column = 0; column < columns; column++) {
        const int32_t rows = (count + column) / columns;
        for (int32_t row = 0; row < rows; row++)
            place(*sheet++, {area.width() * column / columns, area.height() * row / rows,
                             area.width() * (column + 1) / columns, area.height() * (row + 1) / rows});
    }
}
