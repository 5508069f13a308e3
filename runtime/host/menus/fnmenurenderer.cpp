/*
 * Draws the items of one menu in the contemporary look, as a bar or as a pop-up. Items are marked
 * as owner-drawn and carry the menu's handle, by which window messages find the renderer:
 * OnMeasureItem gives the size, and OnDrawItem later fills it. Both read the items afresh from the
 * menu and rely on the same fonts, widths and heights, so a change to one must be made in the
 * other. A pop-up's row is laid out from the edge where reading begins: the title strip, the
 * column of marks, the text and then the shortcut. The destructor makes the items plain again, so
 * a menu can outlive its renderer.
 */
#include "host/menus/fnmenurenderer.h"

#include "ws/draw/ws_image_list.h"
#include "ws/draw/ws_painter.h"
#include "ws/ws_position.h"

#include <algorithm>

namespace {

constexpr int32_t TITLE_WIDTH = 17;
constexpr int32_t TITLE_INSET = 6;
constexpr int32_t MARK_WIDTH = FN_MENU_PICTURE_SIZE + 10; // the column of pictures and check marks
constexpr int32_t TEXT_GAP = 6;
constexpr int32_t TEXT_PADDING = 3; // above and below
constexpr int32_t SHORTCUT_GAP = 24;
constexpr int32_t POPUP_TOP = 4; // where the first item of a pop-up begins
constexpr int32_t LOWEST_ITEM = 24;
constexpr int32_t NARROWEST_TEXT = 64;
constexpr int32_t SEPARATOR_HEIGHT = 7;
constexpr uint32_t LABEL_FORMAT = DT_SINGLELINE | DT_VCENTER;

// How much of one colour is mixed into the background, in per cent.
constexpr int32_t HIGHLIGHT_SHARE = 22;
constexpr int32_t SEPARATOR_SHARE = 18;
constexpr int32_t GREY_TEXT_SHARE = 45;
constexpr int32_t TITLE_END_SHARE = 35;

// A look without a face or a size keeps that of the default font.
WsOwned create_font(const FN_MENU_LOOK& look, bool bold) {
    WsLogFont font = ws_font_description(ws_default_font());
    if (!look.face.empty())
        font.set_face(look.face);
    // A negative height asks for the height of the characters, without the leading above them.
    if (look.points)
        font.height = -ws_points_to_pixels(look.points);
    font.weight = bold ? FW_BOLD : FW_NORMAL;
    font.italic = look.italic;
    font.underline = look.underline;
    return WsOwned(ws_create_font(font));
}

WsColor readable_on(WsColor back) {
    constexpr int32_t BRIGHT = 150;
    // Green counts most and blue least, roughly as the eye sees them. Pure yellow gives 229 and so
    // the menu's text colour; pure blue gives 25 and the one for accents.
    const int32_t brightness = (3 * ws_red(back) + 6 * ws_green(back) + ws_blue(back)) / 10;
    return ws_color(brightness > BRIGHT ? COLOR_MENUTEXT : COLOR_ON_ACCENT);
}

// The function passed in says whether it has altered the item, and only then is the item written
// back.
void change_all(WsMenu menu, const auto& change) {
    for (uint32_t position = 0; WsMenuItem & item : ws_menu_items(menu)) {
        if (change(item))
            ws_set_menu_item(menu, ws_by_position(position), item);
        position++;
    }
}

} // namespace

// An item while it is drawn.
struct KXContempMenuRenderer::Row {
    // This refers into the list that OnDrawItem holds, so a row must not outlive that call.
    const WsMenuItem& item;
    WsPainter painter;
    WsRect rect;
    uint32_t state;
    WsColor back;

    bool mirrored() const { return item.type & MF_RIGHTORDER; }
    bool grey() const { return state & ODS_GRAYED; }

    // The part between two distances from the edge at which reading begins.
    WsRect stretch(int32_t from, int32_t to) const {
        // In a row from 0 to 200, the stretch from 0 to 17 is 0 to 17, and 183 to 200 when
        // mirrored. The drawing code can thus ignore the direction.
        return mirrored() ? WsRect{rect.right - to, rect.top, rect.right - from, rect.bottom}
                          : WsRect{rect.left + from, rect.top, rect.left + to, rect.bottom};
    }
};

KXContempMenuRenderer::KXContempMenuRenderer(WsMenu menu, FN_MENU_PLACE place, const FN_MENU_LOOK& look)
    : menu_(menu), place_(place), look_(look), font_(create_font(look, look.bold)),
      bold_font_(create_font(look, true)) {
    // This also creates the brush and gives it to the menu.
    SetColors(look.colors);
}

KXContempMenuRenderer::~KXContempMenuRenderer() {
    // The menu has to drop the brush first, since brush_ is freed once this body has ended.
    ws_set_menu_brush(menu_, 0);
    change_all(menu_, [](WsMenuItem& item) {
        item.type &= ~MF_OWNERDRAW;
        // Only items with data had been marked, so the others aren't written again.
        return std::exchange(item.data, 0) != 0;
    });
}

void KXContempMenuRenderer::SetColors(const FN_MENU_COLORS& colors) {
    look_.colors = colors;
    WsOwned brush(ws_create_solid_brush(FN_ResMapColor(colors.back)));
    ws_set_menu_brush(menu_, brush);
    // The old brush is freed here, after the menu has received the new one, so the menu doesn't
    // hold a deleted brush in between.
    brush_ = std::move(brush);
}

// Takes over the image list. The id must be the one that the window layer knows, as draw_mark
// looks the picture up by it.
void KXContempMenuRenderer::SetBitmap(uint32_t id, WsOwned image_list) {
    if (ws_image_list_count(image_list) > 0)
        bitmaps_[id] = std::move(image_list);
    else
        bitmaps_.erase(id);
}

void KXContempMenuRenderer::Mark(WsMenuItem& item) const {
    item.type |= MF_OWNERDRAW;
    // Data other than 0 is also the sign by which MarkAll and the destructor tell marked items
    // from plain ones.
    item.data = menu_;
}

void KXContempMenuRenderer::MarkAll() const {
    change_all(menu_, [&](WsMenuItem& item) {
        // This has to be read before Mark fills in the data.
        const bool was_plain = !item.data;
        Mark(item);
        return was_plain;
    });
}

// --- Measuring ---------------------------------------------------------------------------------------------

WsFont KXContempMenuRenderer::font_of(const WsMenuItem& item) const {
    return item.state & MF_DEFAULT ? bold_font_ : font_;
}

int32_t KXContempMenuRenderer::title_width() const {
    return look_.shows_title ? TITLE_WIDTH : 0;
}

// The normal font counts even for a bold default item, so all items but separators are equally
// high. A font height of 15 gives 21, which is raised to 24; a height of 20 gives 26. OnDrawItem
// adds these heights up to place the title.
int32_t KXContempMenuRenderer::height_of(const WsMenuItem& item) const {
    return item.type & MF_SEPARATOR ? SEPARATOR_HEIGHT
                                    : std::max(LOWEST_ITEM, ws_font_metrics(font_).height + 2 * TEXT_PADDING);
}

void KXContempMenuRenderer::OnMeasureItem(WsMeasureItem& record) const {
    const std::vector<WsMenuItem> items = ws_menu_items(menu_);
    // Separators share the id 0, so the first one is found for each of them, which serves because
    // they all measure alike.
    const auto item = std::ranges::find(items, static_cast<uint32_t>(record.item), &WsMenuItem::id);
    if (item == items.end())
        return;
    int32_t width = ws_measure_text(font_of(*item), item->name(), LABEL_FORMAT).width;
    if (place_ == FN_MENU_PLACE::Popup) {
        const std::u16string_view shortcut = item->shortcut();
        width += shortcut.empty() ? 0 : SHORTCUT_GAP + ws_text_extent(font_, shortcut).width;
        // A name 40 wide with a shortcut 30 wide needs 40 + 24 + 30 = 94, while the name alone is
        // raised to 64. The title strip, the marks and the gap are added to that.
        width = title_width() + MARK_WIDTH + TEXT_GAP + std::max(width, NARROWEST_TEXT);
    }
    record.size = {width, height_of(*item)};
}

// --- Drawing -----------------------------------------------------------------------------------------------

void KXContempMenuRenderer::OnDrawItem(const WsDrawItem& record) const {
    const std::vector<WsMenuItem> items = ws_menu_items(menu_);
    const auto item = std::ranges::find(items, static_cast<uint32_t>(record.item), &WsMenuItem::id);
    if (item == items.end())
        return;
    const Row row = {*item, WsPainter(record.dc), record.rect, record.state,
                     FN_ResMapColor(look_.colors.back)};
    // The clipping lasts until the function returns. The title is drawn at its full height for
    // each item, and this cuts it down to the item's own slice.
    const auto clip = row.painter.clip_to(row.rect);
    row.painter.fill(row.rect, row.back);
    if (place_ == FN_MENU_PLACE::Bar)
        return draw_in_bar(row);
    draw_in_popup(row);

    // Each item draws its slice of the title, which is as high as the first column. The window is as high as
    // the highest one.
    if (look_.shows_title) {
        // The same margin is taken off at the bottom as at the top. With a client height of 104
        // the limit is 100: four items of 24 reach from 4 to exactly 100, and a fifth would begin
        // the next column.
        const int32_t lowest = ws_client_rect(ws_dc_window(record.dc)).height() - POPUP_TOP;
        // The strip is taken from the row's own rectangle, so in a later column it lies at that
        // column's edge.
        WsRect whole = row.stretch(0, TITLE_WIDTH);
        whole.top = whole.bottom = POPUP_TOP;
        for (const WsMenuItem& each : items) {
            if (whole.bottom + height_of(each) > lowest)
                break;
            whole.bottom += height_of(each);
        }
        draw_title(row, whole);
    }
}

WsColor KXContempMenuRenderer::text_color(const Row& row) const {
    const WsColor color = FN_ResMapColor(look_.colors.text);
    // Grey is no colour of its own but 45 per cent of the text's colour on the background, so it
    // suits whatever colours are set.
    return row.grey() ? ws_mix(row.back, color, GREY_TEXT_SHARE) : color;
}

void KXContempMenuRenderer::draw_highlight(const Row& row, const WsRect& rect) const {
    // A disabled item is framed in its grey text colour, so that it doesn't look as if it could be
    // chosen.
    const WsColor color = row.grey() ? text_color(row) : FN_ResMapColor(look_.colors.highlight);
    row.painter.rounded_box(rect, ws_mix(row.back, color, HIGHLIGHT_SHARE), color);
}

void KXContempMenuRenderer::draw_in_bar(const Row& row) const {
    // A disabled item isn't lit when the mouse merely passes over it, but it is when it is
    // selected.
    if (row.state & ODS_SELECTED || (row.state & ODS_HOTLIGHT && !row.grey()))
        draw_highlight(row, row.rect);
    row.painter.set_font(font_of(row.item));
    row.painter.text(row.item.name(), row.rect, text_color(row), LABEL_FORMAT | DT_CENTER);
}

void KXContempMenuRenderer::draw_in_popup(const Row& row) const {
    const int32_t start = title_width();
    const int32_t end = row.rect.width();
    if (look_.shows_bitmaps) {
        const WsColor color = FN_ResMapColor(look_.colors.behind_bitmaps);
        // The column is filled in strips one pixel wide. With a gradient the share of the colour
        // grows away from the reading edge and reaches 100 per cent at the last strip.
        for (int32_t x = 0; x < MARK_WIDTH; x++)
            row.painter.fill(row.stretch(start + x, start + x + 1),
                             look_.bitmap_gradient ? ws_mix(row.back, color, 100 * (x + 1) / MARK_WIDTH)
                                                   : color);
    }
    const int32_t text_start = start + MARK_WIDTH + TEXT_GAP;
    // A separator ends here, without highlight or mark, and its line begins where the texts do.
    if (row.item.type & MF_SEPARATOR) {
        const WsRect line = row.stretch(text_start, end);
        return row.painter.horizontal_line(line.left, line.right, line.center().y,
                                           ws_mix(row.back, text_color(row), SEPARATOR_SHARE));
    }
    // The highlight has to come before the mark and the texts, which are drawn over it. It leaves
    // the title strip free.
    if (row.state & ODS_SELECTED)
        draw_highlight(row, row.stretch(start + 1, end));
    draw_mark(row, row.stretch(start, start + MARK_WIDTH));

    // The room left at the end is for the arrow of a cascade.
    const WsRect line = row.stretch(text_start, end - WS_MENU_ARROW_WIDTH);
    row.painter.set_font(font_of(row.item));
    row.painter.text(row.item.name(), line, text_color(row),
                     LABEL_FORMAT | (row.mirrored() ? DT_RIGHT : DT_LEFT));
    // Shortcuts are in the normal font even for a default item, as OnMeasureItem has measured
    // them.
    row.painter.set_font(font_);
    // The shortcut shares the name's rectangle but keeps to its far side; the gap added in
    // measuring holds the two apart.
    row.painter.text(row.item.shortcut(), line, text_color(row),
                     DT_CELL | (row.mirrored() ? DT_LEFT : DT_RIGHT));
}

// A checked item has a box round its picture, or round a check mark.
void KXContempMenuRenderer::draw_mark(const Row& row, const WsRect& cell) const {
    constexpr int32_t HALF = FN_MENU_PICTURE_SIZE / 2;
    constexpr int32_t BOX_MARGIN = 2;
    const WsRect place =
        WsRect::at(cell.center() - WsPoint{HALF, HALF}, {FN_MENU_PICTURE_SIZE, FN_MENU_PICTURE_SIZE});
    const bool checked = row.state & ODS_CHECKED;
    if (checked)
        draw_highlight(row, place.inset(-BOX_MARGIN, -BOX_MARGIN));
    // A picture takes the place of the check mark, and the box alone then shows that the item is
    // checked. When the look shows no pictures, the check mark is drawn even for an item that has
    // one.
    if (const auto bitmap = bitmaps_.find(row.item.id); look_.shows_bitmaps && bitmap != bitmaps_.end())
        ws_image_list_draw(bitmap->second, 0, row.painter.dc(), place.origin(),
                           {.look = row.grey() ? WsImageLook::Grey : WsImageLook::Normal});
    else if (checked)
        row.painter.glyph(WsGlyph::Check, place, text_color(row));
}

// The title is read upwards, and a gradient fades towards the top.
void KXContempMenuRenderer::draw_title(const Row& row, const WsRect& whole) const {
    const WsColor color = FN_ResMapColor(look_.colors.title);
    // Without a gradient both ends have the same colour, so the mixing below changes nothing.
    const WsColor faded = look_.title_gradient ? ws_mix(row.back, color, TITLE_END_SHARE) : color;
    for (int32_t y = row.rect.top; y < row.rect.bottom; y++) {
        const int32_t way = std::clamp(100 * (y - whole.top) / whole.height(), 0, 100);
        row.painter.fill({whole.left, y, whole.right, y + 1}, ws_mix(faded, color, way));
    }
    row.painter.set_font(ws_bold_font());
    // Each item draws the whole text at the same place, so the clipped slices join into one. The
    // text colour is chosen for the full colour, which is at the bottom, where reading begins.
    row.painter.turned_text(title_, whole.inset(0, TITLE_INSET), readable_on(color), WsDirection::Up);
}
