// The window of a floating group. It is a child of the frame, and always just as large as its rows of items,
// but a single row is at least as long as the title.
#include "host/toolbars/popups/fntoolpopups.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_edges.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr uint32_t STYLE = WS_CHILD | WS_CLIPSIBLINGS | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME;
constexpr uint16_t ACTIVE_ID = 0xFFFF; // The window's id tells how its caption looks.
constexpr intptr_t HIT_GRIP = 0x1000;  // Its caption drags the group, not the window.

constexpr int32_t USUAL_COLUMNS = 6;
constexpr int32_t MARGIN_DOWN = 3;
constexpr int32_t ROW_GAP = 5;
constexpr int32_t CAPTION_EXTRA = 2 * WS_SIZING_FRAME + WS_TOOL_CAPTION_HEIGHT + 8; // beside the title

// An empty client area rounded up to a window leaves just the borders and the caption. The styles
// must be those that FN_ToolBarFloatCreate uses, or the sizes would not match.
WsSize frame_size() {
    return ws_frame_round({}, STYLE, WS_EX_TOOLWINDOW).size();
}

// It breaks the items into rows, and gives each one's row and stretch of it. A separator at the beginning of
// a row takes no room.
struct Cell {
    FN_TOOLITEMREF item;
    int32_t row;
    int32_t begin;
    int32_t end;
};

std::vector<Cell> wrap(const fn_toolbar& record, const fn_toolgroup& group, int32_t row_length) {
    FN_TOOLITEMLIST items = group.items;
    std::erase_if(items, [](auto& item) { return !item->is_on_bar(); });
    // No row is shorter than the widest item, so an item at the start of a row always fits and
    // never breaks again.
    for (const FN_TOOLITEMREF& item : items)
        row_length = std::max(row_length, FN_ToolItemWidth(record, *item));
    std::vector<Cell> cells;
    int32_t row = 0;
    int32_t x = 0;
    for (const FN_TOOLITEMREF& item : items) {
        int32_t width = FN_ToolItemWidth(record, *item);
        // With rows of 60 and items of 24, the first two take 0 to 24 and 24 to 48. The third
        // would end at 72, so it starts row 1 at 0.
        if (x + width > row_length) {
            row++;
            x = 0;
        }
        // This holds from the second row on; a separator that opens the first row keeps its width.
        // As x stays 0, further separators that follow directly vanish too.
        if (row && !x && item->is_separator())
            width = 0;
        cells.push_back({item, row, x, x + width});
        x += width;
    }
    return cells;
}

// The edge opposite the dragged one stays put. The fitted size follows from the width alone, so
// dragging the top or bottom just brings the old height back. A corner matches no case and leaves
// the rectangle to WM_WINDOWPOSCHANGING.
void fit_dragged_edge(WsRect& rect, uintptr_t edge, WsSize size) {
    switch (edge) {
    case WMSZ_LEFT: rect.left = rect.right - size.width; break;
    case WMSZ_RIGHT: rect.right = rect.left + size.width; break;
    case WMSZ_TOP: rect.top = rect.bottom - size.height; break;
    case WMSZ_BOTTOM: rect.bottom = rect.top + size.height; break;
    }
}

void FN_ToolBarFloatPosChanged(fn_toolbar& record, const FN_TOOLGROUPREF& group, uint32_t flags) {
    if (flags & SWP_NOMOVE && flags & SWP_NOSIZE)
        return;
    FN_ToolBarFloatPlaceItems(record, group);
    // The items are placed in any case, but a group with keeps_float_rect leaves the stored
    // rectangle alone and reports no move.
    if (group->keeps_float_rect || !group->window)
        return;
    group->place->float_rect = ws_rect_in_parent(group->window);
    FN_ToolGroupNotifyMoved(record, *group);
}

} // namespace

void FN_ToolBarFloatCreate(fn_toolbar& record, const FN_TOOLGROUPREF& group) {
    // The id must be right from the start, since WM_NCACTIVATE is answered from it and not from
    // its wparam.
    const bool active = ws_active_window() == ws_top_level(record.frame);
    group->window = ws_create_window(
        {.class_name = FN_FLOAT_BAR_CLASS,
         .title = group->place->caption,
         .parameter = &record,
         .style = STYLE,
         .ex_style = WS_EX_TOOLWINDOW | WS_EX_ON_FRAME | (ws_ex_style(record.notify) & WS_EX_RIGHT),
         .rect = WsRect::of(frame_size()),
         .parent = record.frame,
         .id = active ? ACTIVE_ID : uint16_t{0}});
    ws_send(group->window, WM_NCACTIVATE, active);
    // The window begins as a bare frame, and FN_ToolBarSizeFloat needs group->window to be set.
    // Without items it keeps that bare size.
    if (!group->items.empty())
        FN_ToolBarSizeFloat(record, group->id);
    ws_show_window(group->window, SW_SHOWNA);
    FN_ToolGroupRaise(*group);
}

// The width is that of the whole window, and 0 asks for the usual number of columns. The result
// shrinks to the longest row: with surroundings of 14 and buttons of 24, a width of 120 leaves 106
// for a row, four buttons take 96, and the window becomes 110 wide.
WsSize FN_ToolBarFloatLayoutSize(const fn_toolbar& record, const fn_toolgroup& group, int32_t width) {
    const FN_TOOLMETRICS& metrics = record.metrics;
    const int32_t surroundings = frame_size().width + 2 * metrics.pad;
    const int32_t asked = width ? width - surroundings : USUAL_COLUMNS * metrics.face.width;
    int32_t widest = metrics.face.width;
    int32_t last_row = 0;
    for (const Cell& cell : wrap(record, group, std::max(asked, metrics.face.width))) {
        widest = std::max(widest, cell.end);
        last_row = cell.row;
    }
    if (!last_row) {
        const int32_t title = ws_text_extent(0, group.place->caption).width + CAPTION_EXTRA;
        // The title counts only up to the width of the frame's client area, so a long caption does
        // not push the window beyond it.
        widest = std::max(widest, std::min(title, ws_client_rect(record.frame).width()) - surroundings);
    }
    const int32_t row_height = metrics.face.height + 2 * MARGIN_DOWN;
    return {surroundings + widest,
            frame_size().height + row_height + last_row * (metrics.face.height + MARGIN_DOWN + ROW_GAP)};
}

void FN_ToolBarFloatPlaceItems(fn_toolbar& record, const FN_TOOLGROUPREF& group) {
    const FN_TOOLMETRICS metrics = record.metrics;
    // For a floating group dock_rect is the whole client area, so that hit tests can treat it like
    // a docked one.
    const WsRect client = group->place->dock_rect = ws_client_rect(group->window);
    const bool mirrored = FN_ToolBarIsRightToLeft(record);
    group->needs_layout = false;
    // Goes over a copy, so a change to the group's list while a control is being hidden does not
    // upset the loop.
    for (const FN_TOOLITEMREF& item : FN_TOOLITEMLIST(group->items)) {
        if (!item->is_on_bar())
            ws_show_window(item->control, SW_HIDE);
    }
    for (const auto& [item, row, begin, end] : wrap(record, *group, client.width() - 2 * metrics.pad)) {
        // From right to left a cell is mirrored within the client area: at a width of 110 and a
        // pad of 2, a cell from 0 to 24 starts at 84.
        const WsPoint at = {mirrored ? client.right - metrics.pad - end : metrics.pad + begin,
                            metrics.pad + MARGIN_DOWN + row * (metrics.face.height + metrics.pad + ROW_GAP)};
        item->rect = WsRect::at(at, {end - begin, metrics.face.height});
        item->placed = true;
        if (item->control) {
            // Centres a low control in its row: one 16 high under a face height of 22 goes 3 down.
            // One taller than the face starts at the row's top.
            const int32_t spare = std::max(metrics.face.height - ws_window_rect(item->control).height(), 0);
            FN_ToolItemPlaceControl(*item, group->window, at + WsPoint{0, spare / 2});
        }
    }
    FN_ToolBarAddTools(record, group->window);
}

void FN_ToolBarSizeFloat(fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group || !group->window || !group->floats())
        return;
    WsRect& rect = group->place->float_rect;
    const WsSize fitted = FN_ToolBarFloatLayoutSize(record, *group, rect.width());
    WsPoint at = rect.origin();
    // An origin of exactly 0, 0 counts as not placed yet. The window then goes to the middle
    // across and a third of the way down: 200 by 90 in a frame of 1000 by 900 lands at 400, 255.
    if (at == WsPoint{}) {
        const WsSize size = rect.empty() ? fitted : rect.size();
        const WsSize frame = ws_rect_with_edges(record.frame).size();
        at = {frame.width / 2 - size.width / 2, frame.height / 3 - size.height / 2};
    }
    rect = WsRect::at(at, fitted);
    FN_ToolGroupChanged(*group);
    // Passes a copy, because rect refers to the stored float_rect, which the handler of the
    // resulting position message writes.
    ws_move_window(group->window, WsRect(rect));
}

void FN_ToolBarActivate(fn_toolbar& record, bool active) {
    for (const FN_TOOLGROUPREF& group : FN_TOOLGROUPLIST(record.groups)) {
        if (group->floats()) {
            // The id comes first, since the message sent next is answered from it.
            ws_set_window_id(group->window, active ? ACTIVE_ID : 0);
            ws_send(group->window, WM_NCACTIVATE, active);
        }
    }
}

std::optional<intptr_t> FN_ToolBarFloatMessage(fn_toolbar& record, const WsMessage& message) {
    const auto& [window, number, wparam, lparam, time, point] = message;
    // Stands before the search for the group, so it also works for a window that no group is found
    // for. An empty result from this function means that the message is not finished here.
    if (number == WM_NCACTIVATE)
        return ws_default_proc(window, number, ws_window_id(window) == ACTIVE_ID, lparam);
    const FN_TOOLGROUPLIST groups = FN_ToolBarGroupsIn(record, window);
    if (groups.empty())
        return std::nullopt;
    const FN_TOOLGROUPREF& group = groups.front();
    switch (number) {
    case WM_GETMINMAXINFO:
        if (auto* limits = ws_record<WsMinMax>(lparam))
            limits->min_track_size = {frame_size().width + 2 * record.metrics.pad + record.metrics.face.width,
                                      frame_size().height + record.metrics.face.height};
        return 0;
    case WM_SIZING:
        if (auto* rect = ws_record<WsRect>(lparam))
            fit_dragged_edge(*rect, wparam, FN_ToolBarFloatLayoutSize(record, *group, rect->width()));
        return 1;
    // Changes of size made by the program come through here too, so the height follows the width
    // however the window is resized.
    case WM_WINDOWPOSCHANGING:
        if (auto* pos = ws_record<WsWindowPos>(lparam); pos && !(pos->flags & SWP_NOSIZE))
            pos->rect =
                WsRect::at(pos->rect.origin(), FN_ToolBarFloatLayoutSize(record, *group, pos->rect.width()));
        break;
    case WM_WINDOWPOSCHANGED:
        if (const auto* pos = ws_record<WsWindowPos>(lparam))
            FN_ToolBarFloatPosChanged(record, group, pos->flags);
        break;
    case WM_NCHITTEST: {
        const intptr_t part = ws_default_proc(window, number, wparam, lparam);
        // The system knows no such hit code and starts no move of its own. The code comes back as
        // wparam of WM_NCLBUTTONDOWN, which begins the group's drag.
        return part == HTCAPTION && FN_ToolBarUserControl(record) ? HIT_GRIP : part;
    }
    case WM_NCLBUTTONDOWN:
        FN_ToolBarClosePopup(record);
        if (wparam != HIT_GRIP)
            break;
        FN_ToolGroupRaise(*group);
        if (!ws_capture())
            FN_ToolBarDragBegin(record, group, ws_unpack_point(lparam));
        return 0;
    case WM_SYSCOMMAND:
        // The system uses the low four bits of the command itself, so they are masked off before
        // comparing.
        if ((wparam & SC_MASK) != SC_CLOSE)
            break;
        [[fallthrough]];
    // Closing toggles the group through FN_ToolGroupToggle, and the 0 keeps the default handling
    // from destroying the window.
    case WM_CLOSE: FN_ToolGroupToggle(record, group, {.change = true}); return 0;
    }
    return std::nullopt;
}
