#include "ws/menus/ws_menu_layout.h"

#include "ws/frame/ws_frame_layout.h"
#include "ws/frame/ws_system_command.h"
#include "ws/menus/ws_menu_table.h"
#include "ws/ws_position.h"
#include "ws/ws_records.h"
#include "ws/ws_screen.h"

namespace {

using Cell = WsMenuLayout::Cell;

constexpr int32_t BAR_PADDING = 7;
constexpr int32_t BAR_BUTTON_WIDTH = 24;
constexpr int32_t POPUP_MARGIN = 4;
constexpr int32_t ITEM_HEIGHT = 22;
constexpr int32_t SEPARATOR_HEIGHT = 7;
constexpr int32_t CHECK_WIDTH = 24;
constexpr int32_t SHORTCUT_GAP = 24;
constexpr int32_t NARROWEST_COLUMN = 110;
constexpr int32_t LARGEST_ITEM = 4096;
constexpr uint32_t BREAKS = MF_MENUBREAK | MF_MENUBARBREAK;
constexpr uint32_t LABEL_FORMAT = DT_SINGLELINE | DT_VCENTER;

// --- Items -------------------------------------------------------------------------------------------------

struct Label {
    explicit Label(const WsMenuItem& item)
        : font(item.state & MF_DEFAULT ? ws_bold_font() : 0), name(item.name()), shortcut(item.shortcut()) {}

    int32_t name_width() const { return ws_measure_text(font, name, LABEL_FORMAT).width; }
    int32_t shortcut_width() const {
        return shortcut.empty() ? 0 : SHORTCUT_GAP + ws_text_extent(0, shortcut).width;
    }

    WsFont font;
    std::u16string_view name;
    std::u16string_view shortcut;
};

// The owner is never handed the data of an item that it has taken out since the copy was made.
bool is_still_there(const WsMenuLayout& layout, const WsMenuItem& item) {
    return layout.revision == ws_menu_revision(layout.menu) ||
           std::ranges::count(ws_menu_items(layout.menu), item.data, &WsMenuItem::data) > 0;
}

WsSize ask_size(const WsMenuLayout& layout, const WsMenuItem& item, int32_t usual_height) {
    WsMeasureItem record = {ODT_MENU, 0, static_cast<int32_t>(item.id), {0, usual_height}, item.data};
    if (is_still_there(layout, item))
        ws_send(layout.owner, WM_MEASUREITEM, 0, ws_address(&record));
    return {std::clamp(record.size.width, 0, LARGEST_ITEM), std::clamp(record.size.height, 0, LARGEST_ITEM)};
}

void ask_to_draw(const WsMenuLayout& layout, const WsMenuItem& item, WsDc dc, const WsRect& rect,
                 WsLook look) {
    uint32_t state = 0;
    const std::pair<bool, uint32_t> facts[] = {{look.pressed, ODS_SELECTED},
                                               {look.hot, ODS_HOTLIGHT},
                                               {item.state & MF_GRAYED, ODS_GRAYED | ODS_DISABLED},
                                               {item.state & MF_DISABLED, ODS_DISABLED},
                                               {item.state & MF_CHECKED, ODS_CHECKED},
                                               {item.state & MF_DEFAULT, ODS_DEFAULT}};
    for (const auto& [holds, bits] : facts)
        state |= holds ? bits : 0;
    const WsDrawItem record = {
        ODT_MENU, 0, static_cast<int32_t>(item.id), ODA_DRAWENTIRE, state, layout.menu, dc, rect, item.data};
    const WsSavedDc saved(dc);
    if (is_still_there(layout, item))
        ws_send(layout.owner, WM_DRAWITEM, 0, ws_address(&record));
}

WsColor text_color(const WsMenuItem& item) {
    return ws_color(item.state & MF_GRAYED ? COLOR_GRAYTEXT : COLOR_MENUTEXT);
}

std::shared_ptr<WsMenuLayout> unplaced(WsMenu menu, WsWindow owner) {
    WsMenuContent content = ws_menu_content(menu);
    auto layout = std::make_shared<WsMenuLayout>(
        WsMenuLayout{menu, owner, content.system_window, content.revision, content.brush, {}, {}});
    for (WsMenuItem& item : content.items) {
        if (content.system_window && !ws_command_fits(content.system_window, item.id))
            item.state |= MF_GRAYED;
        layout->cells.push_back({std::move(item), {}});
    }
    // What a frame's sheets add is read in the direction of the others.
    const uint32_t direction = layout->is_mirrored() ? MF_RIGHTORDER : 0;
    for (Cell& cell : layout->cells)
        cell.item.type |= direction;
    return layout;
}

// --- The bar -----------------------------------------------------------------------------------------------

int32_t width_in_bar(const WsMenuLayout& layout, const WsMenuItem& item) {
    if (item.type & MF_OWNERDRAW)
        return ask_size(layout, item, WS_MENU_BAR_HEIGHT).width + 2 * BAR_PADDING;
    if (item.type & MF_SEPARATOR)
        return BAR_PADDING;
    return ws_is_sheet_item(item) ? BAR_BUTTON_WIDTH : Label(item).name_width() + 2 * BAR_PADDING;
}

// A sheet's buttons stay in one row.
void place_in_rows(WsMenuLayout& layout, int32_t width) {
    WsPoint next;
    int32_t buttons_left =
        static_cast<int32_t>(std::ranges::count_if(layout.cells, ws_is_sheet_button, &Cell::item));
    for (Cell& cell : layout.cells) {
        const WsSize size = {width_in_bar(layout, cell.item), WS_MENU_BAR_HEIGHT};
        const int32_t together = ws_is_sheet_button(cell.item) ? buttons_left-- * size.width : size.width;
        if (next.x > 0 && (next.x + together > width || cell.item.type & BREAKS))
            next = {0, next.y + size.height};
        cell.rect = WsRect::at(next, size);
        next.x += size.width;
    }
    layout.size = {width, next.y + WS_MENU_BAR_HEIGHT};

    // A mirrored bar begins at the right anyway, so only a sheet's buttons go to its far end.
    const bool mirrored = layout.is_mirrored();
    bool to_far_end = false;
    for (auto& [item, rect] : layout.cells) {
        to_far_end |= item.type & MF_RIGHTJUSTIFY && (!mirrored || ws_is_sheet_item(item));
        if (to_far_end && rect.top == next.y)
            rect = rect.moved({std::max(width - next.x, 0), 0});
        if (mirrored)
            rect = {width - rect.right, rect.top, width - rect.left, rect.bottom};
    }
}

void paint_bar_item(const WsMenuLayout& layout, const WsMenuItem& item, const WsPainter& painter,
                    const WsRect& rect, WsLook look) {
    if (item.type & MF_OWNERDRAW)
        return ask_to_draw(layout, item, painter.dc(), rect, look);
    look.disabled = !ws_is_choosable(item);
    if (ws_is_sheet_button(item)) {
        if (layout.brush) // The marks have the theme's colours, and need its ground.
            painter.rounded_box(rect.inset(1, 2), ws_color(COLOR_MENUBAR));
        return ws_paint_caption_button(painter, item.id, rect.inset(0, 1), look);
    }
    if (look.pressed || (look.hot && !look.disabled))
        painter.rounded_box(rect, ws_color(look.pressed ? COLOR_PRESSED : COLOR_MENUHILIGHT));
    if (const WsWindow sheet = ws_system_menu_window(item.submenu))
        return ws_paint_caption_icon(painter.dc(), sheet, rect);
    const Label label(item);
    painter.set_font(label.font);
    painter.text(label.name, rect, text_color(item), LABEL_FORMAT | DT_CENTER);
}

// --- Pop-ups -----------------------------------------------------------------------------------------------

WsSize size_in_popup(const WsMenuLayout& layout, const WsMenuItem& item) {
    if (item.type & MF_OWNERDRAW) {
        const WsSize size = ask_size(layout, item, item.type & MF_SEPARATOR ? SEPARATOR_HEIGHT : ITEM_HEIGHT);
        return {size.width + WS_MENU_ARROW_WIDTH, size.height};
    }
    if (item.type & MF_SEPARATOR)
        return {0, SEPARATOR_HEIGHT};
    const Label label(item);
    const int32_t width = CHECK_WIDTH + label.name_width() + label.shortcut_width() + WS_MENU_ARROW_WIDTH;
    return {std::max(width, NARROWEST_COLUMN), ITEM_HEIGHT};
}

void place_in_columns(WsMenuLayout& layout, int32_t most_height) {
    const int32_t lowest = most_height - POPUP_MARGIN;
    WsRect column = {POPUP_MARGIN, POPUP_MARGIN, POPUP_MARGIN, POPUP_MARGIN};
    auto first = layout.cells.begin();
    const auto close_column = [&](auto end) {
        for (; first != end; ++first)
            first->rect.right = column.right;
        layout.size = {column.right + POPUP_MARGIN,
                       std::max(layout.size.height, column.bottom + POPUP_MARGIN)};
        column = {layout.size.width, POPUP_MARGIN, layout.size.width, POPUP_MARGIN};
    };
    for (auto cell = first; cell != layout.cells.end(); ++cell) {
        const WsSize size = size_in_popup(layout, cell->item);
        if (cell != first && (cell->item.type & BREAKS || column.bottom + size.height > lowest))
            close_column(cell);
        cell->rect = WsRect::at({column.left, column.bottom}, size);
        column.right = std::max(column.right, cell->rect.right);
        column.bottom = cell->rect.bottom;
    }
    close_column(layout.cells.end());
}

void paint_plain_item(const Cell& cell, const WsPainter& painter, bool selected) {
    const auto& [item, rect] = cell;
    if (item.type & MF_SEPARATOR)
        return painter.horizontal_line(rect.left + POPUP_MARGIN, rect.right - POPUP_MARGIN, rect.center().y,
                                       ws_color(COLOR_3DLIGHT));
    const bool grey = item.state & MF_GRAYED;
    if (selected)
        painter.rounded_box(rect, ws_color(grey ? COLOR_BTNFACE : COLOR_MENUHILIGHT));
    const bool mirrored = item.type & MF_RIGHTORDER;
    const auto stretch = [&](int32_t from, int32_t to) {
        return mirrored ? WsRect{rect.right - to, rect.top, rect.right - from, rect.bottom}
                        : WsRect{rect.left + from, rect.top, rect.left + to, rect.bottom};
    };
    if (item.state & MF_CHECKED)
        painter.glyph(item.type & MF_RADIOCHECK ? WsGlyph::Bullet : WsGlyph::Check, stretch(0, CHECK_WIDTH),
                      ws_color(grey ? COLOR_GRAYTEXT : COLOR_ACCENT));
    const Label label(item);
    const WsRect line = stretch(CHECK_WIDTH, rect.width() - WS_MENU_ARROW_WIDTH);
    painter.set_font(label.font);
    painter.text(label.name, line, text_color(item), LABEL_FORMAT | (mirrored ? DT_RIGHT : DT_LEFT));
    painter.set_font(0);
    painter.text(label.shortcut, line, ws_color(grey ? COLOR_GRAYTEXT : COLOR_3DDKSHADOW),
                 DT_CELL | (mirrored ? DT_LEFT : DT_RIGHT));
}

void paint_arrow(const Cell& cell, const WsPainter& painter) {
    // A middle grey shows on whatever an owner has drawn.
    const WsColorIndex usual = cell.item.type & MF_OWNERDRAW ? COLOR_GRAYTEXT : COLOR_GLYPH;
    const bool mirrored = cell.item.type & MF_RIGHTORDER;
    const WsPoint corner = {mirrored ? cell.rect.left : cell.rect.right - WS_MENU_ARROW_WIDTH, cell.rect.top};
    painter.glyph(mirrored ? WsGlyph::ArrowLeft : WsGlyph::ArrowRight,
                  WsRect::at(corner, {WS_MENU_ARROW_WIDTH, cell.rect.height()}),
                  ws_color(cell.item.state & MF_GRAYED ? COLOR_LINE : usual));
}

} // namespace

std::optional<int32_t> WsMenuLayout::item_at(WsPoint point) const {
    const auto found =
        std::ranges::find_if(cells, [&](const Cell& cell) { return cell.rect.contains(point); });
    return found != cells.end() ? std::optional<int32_t>(found - cells.begin()) : std::nullopt;
}

bool WsMenuLayout::is_mirrored() const {
    return std::ranges::any_of(cells, [](const Cell& cell) { return cell.item.type & MF_RIGHTORDER; });
}

const Cell* WsMenuLayout::cell(std::optional<int32_t> position) const {
    return position && static_cast<size_t>(*position) < cells.size() ? &cells[*position] : nullptr;
}

WsSharedMenuLayout ws_bar_layout(WsWindow window, int32_t width) {
    const WsFrameState state = ws_frame_state(window);
    if (const WsSharedMenuLayout& kept = state.bar_layout; kept && kept->menu == state.menu &&
                                                           kept->size.width == width &&
                                                           kept->revision == ws_menu_revision(state.menu))
        return kept;
    const std::shared_ptr<WsMenuLayout> layout = unplaced(state.menu, window);
    place_in_rows(*layout, width);
    ws_change_frame(window, [&](WsFrameState& changed) { changed.bar_layout = layout; });
    return layout;
}

WsSharedMenuLayout ws_bar_layout(WsWindow window) {
    return ws_bar_layout(window, ws_bar_screen_rect(window).width());
}

WsRect ws_bar_screen_rect(WsWindow window) {
    return WsFrameLayout::of(window).menu_bar.moved(ws_window_rect(window).origin());
}

std::optional<int32_t> ws_bar_item_at(WsWindow window, WsPoint on_screen) {
    return ws_bar_layout(window)->item_at(on_screen - ws_bar_screen_rect(window).origin());
}

void ws_paint_menu_bar(WsWindow window, const WsPainter& painter, const WsRect& rect) {
    const WsSharedMenuLayout layout = ws_bar_layout(window, rect.width());
    const WsFrameState state = ws_frame_state(window);
    const auto clip = painter.clip_to(rect);
    painter.fill_brush(rect, layout->brush ? layout->brush : ws_system_brush(COLOR_MENUBAR));
    for (int32_t position = 0; const Cell& cell : layout->cells)
        paint_bar_item(*layout, cell.item, painter, cell.rect.moved(rect.origin()),
                       state.look_of({HTMENU, position++}));
}

WsSharedMenuLayout ws_popup_layout(WsMenu menu, WsWindow owner, const WsRect& beside) {
    const std::shared_ptr<WsMenuLayout> layout = unplaced(menu, owner);
    place_in_columns(*layout, ws_work_area_at(beside).height());
    return layout;
}

void ws_paint_popup_menu(const WsMenuLayout& layout, const WsPainter& painter,
                         std::optional<int32_t> selected) {
    const WsRect whole = WsRect::of(layout.size);
    painter.fill_brush(whole, layout.brush ? layout.brush : ws_system_brush(COLOR_MENU));
    painter.frame(whole, ws_color(COLOR_BTNSHADOW));
    for (const Cell& cell : layout.cells) {
        if (cell.item.type & MF_MENUBARBREAK)
            painter.vertical_line(cell.rect.left - POPUP_MARGIN / 2, POPUP_MARGIN,
                                  whole.bottom - POPUP_MARGIN, ws_color(COLOR_3DLIGHT));
        if (!painter.visible(cell.rect))
            continue;
        const bool is_selected = &cell == layout.cell(selected);
        if (cell.item.type & MF_OWNERDRAW)
            ask_to_draw(layout, cell.item, painter.dc(), cell.rect, {.pressed = is_selected});
        else
            paint_plain_item(cell, painter, is_selected);
        if (cell.item.submenu)
            paint_arrow(cell, painter);
    }
}
