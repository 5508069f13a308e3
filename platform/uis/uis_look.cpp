/*
 * Takes the colours and shapes of tabs and titles from an appearance and draws with them. `Fields`
 * reads runs of numbered fields in order, and UisTabLook gathers those for one kind of group;
 * measuring, hit tests and drawing of tabs all work from that look. The places of the close
 * buttons come from functions that the group's hit test shares with the drawing, so a click meets
 * what is seen. Tabs above their sheet and tabs below it use the same code, with the near and far
 * sides swapped.
 */
#include "uis/uis_look.h"

namespace {

// --- The fields --------------------------------------------------------------------------------------------

// Each number is that of the first in a run of fields.
struct TabFields {
    uint32_t area;   // colour, gradient colour, vertical
    uint32_t form;   // shape, close button, icon, scrolling
    uint32_t colors; // use the theme; then back, gradient and text colour of front, other and hot tabs
};
// The runs adjoin, which helps to check them: 51 to 53 and 54 to 56 are the areas, 57 to 60 and 61
// to 64 the titles, 65 to 68 and 69 to 72 the forms. The colours take one flag and three times
// three values, so 73 to 82, and the next run starts at 83.
constexpr TabFields DOCUMENT_TABS = {51, 65, 73};
constexpr TabFields WINDOW_TABS = {54, 69, 83};
constexpr uint32_t ACTIVE_TITLE = 57; // colour, gradient colour, vertical, text colour
constexpr uint32_t INACTIVE_TITLE = 61;

// It reads a run of fields in their order.
class Fields {
public:
    // This keeps an iterator into the appearance, which therefore has to outlive the reader. The
    // end isn't checked, so a caller must stay within its run.
    Fields(const UisAppearance& appearance, uint32_t first)
        : next_(appearance.begin() + (first - UIS_FIRST_APPEARANCE_FIELD)) {}

    uint32_t value() { return *next_++; }
    bool flag() { return value() != 0; }
    // Braces keep the reads in order from left to right; as arguments in parentheses they could
    // come in any order.
    UisShade shade() { return {value(), value(), flag()}; }
    UisColors tab_colors() { return {{value(), value()}, value()}; }

private:
    UisAppearance::const_iterator next_;
};

UisColors plain(WsColor back, WsColorIndex text) {
    return {{back, back}, ws_color(text)};
}

// --- Drawing -----------------------------------------------------------------------------------------------

constexpr int32_t PADDING = 10; // beside a text
constexpr int32_t GAP = 5;
constexpr int32_t BUTTON = 16;
constexpr int32_t SLANT = 8;
constexpr int32_t TAB_MARGIN = 3; // between a tab and the far edge of its area
constexpr int32_t WIDEST_TAB = 220;
constexpr int32_t LEAST_WITH_BUTTON = 64;
constexpr int32_t LEAST_TEXT = 32; // of a text that is cut beside its icon
constexpr int32_t MARK_HEIGHT = 2;
constexpr double TAB_RADIUS = 4;

// It has `draw` paint the rectangle line by line, each in its colour.
void in_shades(const WsPainter& painter, const WsRect& rect, const UisShade& shade, const auto& draw) {
    if (shade.from == shade.to)
        return draw(shade.from);
    const UisSide side = shade.downwards ? UisSide::Top : UisSide::Left;
    const int32_t steps = uis_thickness(rect.size(), side);
    WsRect rest = rect;
    for (int32_t step = 0; step < steps; step++) {
        const auto clip = painter.clip_to(uis_cut_strip(rest, side, 1));
        draw(ws_mix(shade.from, shade.to, 100 * step / steps));
    }
}

void fill(const WsPainter& painter, const WsRect& rect, const UisShade& shade) {
    in_shades(painter, rect, shade, [&](WsColor color) { painter.fill(rect, color); });
}

void draw_close_button(const WsPainter& painter, const WsRect& rect, WsLook state, const UisColors& colors) {
    constexpr int32_t HOT = 12; // Each is the share of the text's colour, in per cent.
    constexpr int32_t PRESSED = 24;
    constexpr int32_t MARK = 70;
    const WsColor back = ws_mix(colors.back.from, colors.back.to, 50);
    if (state.hot)
        painter.rounded_box(rect, ws_mix(back, colors.text, state.pressed ? PRESSED : HOT));
    painter.glyph(WsGlyph::Close, rect.inset(2), state.hot ? colors.text : ws_mix(back, colors.text, MARK));
}

int32_t side_room(const UisTabLook& look) {
    return look.slanted ? PADDING + SLANT / 2 : PADDING;
}

WsRect body_of(const UisTab& tab, const UisTabLook& look) {
    WsRect body = tab.rect;
    // The call is made for what it does to `body`; the strip that it cuts off isn't needed.
    uis_cut_strip(body, look.above ? UisSide::Top : UisSide::Bottom, TAB_MARGIN);
    return body;
}

// The outline is open towards the sheet.
WsPath outline_of(const WsRect& body, const UisTabLook& look) {
    // The halves put the lines in the middle of their pixels, so that a line one pixel wide stays
    // sharp.
    const double left = body.left + 0.5;
    const double right = body.right - 0.5;
    const double base = look.above ? body.bottom : body.top;
    const double tip = look.above ? body.top + 0.5 : body.bottom - 0.5;
    const double bend = look.above ? tip + TAB_RADIUS : tip - TAB_RADIUS;
    WsPath path;
    if (look.slanted)
        return path.polyline({{left, base}, {left + SLANT, tip}, {right - SLANT, tip}, {right, base}});
    path.move_to({left, base}).line_to({left, bend});
    path.curve_to({left, tip}, {left, tip}, {left + TAB_RADIUS, tip}).line_to({right - TAB_RADIUS, tip});
    return path.curve_to({right, tip}, {right, tip}, {right, bend}).line_to({right, base});
}

} // namespace

UisTabLook::UisTabLook(const UisAppearance& appearance, UisKind kind) : above(kind == UisKind::Documents) {
    const TabFields& first = above ? DOCUMENT_TABS : WINDOW_TABS;
    area = Fields(appearance, first.area).shade();

    Fields form(appearance, first.form);
    slanted = form.flag();
    close_buttons = form.flag();
    icons = form.flag();
    scrolls = form.flag();

    Fields colors(appearance, first.colors);
    // The flag has to be read first. With the theme the nine colours behind it are left unread;
    // otherwise the three lines below must keep their order, as each moves the reader on by three.
    const bool themed = colors.flag();
    front = themed ? plain(ws_color(COLOR_WINDOW), COLOR_WINDOWTEXT) : colors.tab_colors();
    behind = themed ? plain(ws_color(COLOR_3DLIGHT), COLOR_GLYPH) : colors.tab_colors();
    hot = themed ? plain(ws_color(COLOR_HOVER), COLOR_BTNTEXT) : colors.tab_colors();
}

// A text of 80 without an icon gives 80 + 16 + 2 * 10 = 116 with a close button, and 124 on a
// slanted tab, where each side takes 14.
int32_t UisTab::natural_width(const UisTabLook& look) const {
    const int32_t extras = (icon ? WS_SMALL_ICON_SIZE.width + GAP : 0) + (look.close_buttons ? BUTTON : 0);
    return std::min(ws_text_extent(0, text).width + extras + 2 * side_room(look), WIDEST_TAB);
}

WsRect UisTab::close_button(const UisTabLook& look) const {
    // A tab that was squeezed below 64 loses its button, but one that is narrow by nature keeps
    // it: with a natural width of 50 the limit is 50. The rectangle must be set before this is
    // asked.
    if (!look.close_buttons || rect.width() < std::min(LEAST_WITH_BUTTON, natural_width(look)))
        return {};
    WsRect body = body_of(*this, look).inset(side_room(look) - GAP, 0);
    return uis_cut_strip(body, UisSide::Right, BUTTON).centered({BUTTON, BUTTON});
}

void uis_draw_tab(const WsPainter& painter, const UisTabLook& look, const UisTab& tab, WsLook state,
                  WsLook close_button) {
    const UisColors& colors = state.selected ? look.front : state.hot ? look.hot : look.behind;
    const UisSide far_side = look.above ? UisSide::Top : UisSide::Bottom;
    const WsRect body = body_of(tab, look);
    const WsPath outline = outline_of(body, look);

    // Only the tab in front breaks the line between the tabs and the sheet.
    WsRect shown = body;
    // Tabs behind leave out the line next to the sheet, where the border of the tab area then
    // stays visible; the front tab covers it.
    uis_cut_strip(shown, look.above ? UisSide::Bottom : UisSide::Top, state.selected ? 0 : 1);
    const auto clip = painter.clip_to(shown);
    in_shades(painter, body, colors.back, [&](WsColor color) { ws_fill_path(painter.dc(), outline, color); });
    ws_stroke_path(painter.dc(), outline, ws_color(COLOR_LINE));
    if (state.focused) {
        // The outline is painted again within a strip of two lines, so the mark follows the
        // corners or slants of the tab.
        const auto mark = painter.clip_to(uis_cut_strip(shown, far_side, MARK_HEIGHT));
        ws_fill_path(painter.dc(), outline, ws_color(COLOR_ACCENT));
        ws_stroke_path(painter.dc(), outline, ws_color(COLOR_ACCENT));
    }

    // On a squeezed tab the margins shrink with it: at a width of 30 they are 5 instead of 10.
    WsRect label = body.inset(std::min(side_room(look), body.width() / 6), 0);
    if (const WsRect button = tab.close_button(look); !button.empty()) {
        label.right = button.left;
        draw_close_button(painter, button, close_button, colors);
    }
    // A tab goes without its icon where the text is whole only then.
    const int32_t text_width = ws_text_extent(0, tab.text).width;
    const int32_t text_room = label.width() - WS_SMALL_ICON_SIZE.width - GAP;
    // Suppose that icon and gap take 21 of a label of 100, which leaves 79. A text of 70 fits
    // beside the icon. One of 90 is whole only without it, so the icon goes. One of 150 is cut in
    // any case, and the icon stays because 79 is at least 32.
    const bool is_cut_anyway = label.width() < text_width && text_room >= LEAST_TEXT;
    if (tab.icon && (text_room >= text_width || is_cut_anyway)) {
        const WsRect cell = uis_cut_strip(label, UisSide::Left, WS_SMALL_ICON_SIZE.width);
        ws_draw_icon(painter.dc(), cell.centered(WS_SMALL_ICON_SIZE), tab.icon);
        label.left += GAP;
    }
    painter.text(tab.text, label, colors.text);
}

void uis_draw_tab_area(const WsPainter& painter, const UisTabLook& look, const WsRect& rect) {
    fill(painter, rect, look.area);
    painter.frame(rect, ws_color(COLOR_LINE), look.above ? BF_BOTTOM : BF_TOP);
}

WsRect uis_title_close_button(const WsRect& title) {
    WsRect rest = title;
    // The button is centred in a cell as wide as the title is high, so its margins at the top,
    // right and bottom are equal.
    return uis_cut_strip(rest, UisSide::Right, UIS_TITLE_HEIGHT).centered({BUTTON, BUTTON});
}

void uis_draw_title(const WsPainter& painter, const UisAppearance& appearance, const WsRect& rect,
                    std::u16string_view text, bool active, WsLook close_button) {
    Fields fields(appearance, active ? ACTIVE_TITLE : INACTIVE_TITLE);
    // The shade takes three fields and the text colour is the fourth, so the two reads must stay
    // in this order.
    const UisColors colors = {fields.shade(), fields.value()};
    const WsRect button = uis_title_close_button(rect);
    fill(painter, rect, colors.back);
    painter.frame(rect, ws_color(active ? COLOR_ACCENT : COLOR_LINE), BF_BOTTOM);
    painter.text(text, {rect.left + PADDING, rect.top, button.left, rect.bottom}, colors.text);
    draw_close_button(painter, button, close_button, colors);
}

void uis_draw_splitter(const WsPainter& painter, const WsRect& rect, UisSide side) {
    painter.fill(rect, ws_color(COLOR_BTNFACE));
    painter.frame(rect, ws_color(COLOR_LINE), uis_is_upright(side) ? BF_LEFT | BF_RIGHT : BF_TOP | BF_BOTTOM);
}

WsSurface uis_landing_image(WsSize size) {
    constexpr uint8_t OPACITY = 56;
    const WsPixel accent = ws_pixel(ws_color(COLOR_ACCENT));
    WsSurface image(size, accent);
    // The image starts out wholly in the accent colour and just its inside is faded, which leaves
    // a solid border of two pixels. For 100 by 60 the inside is 96 by 56; an image too small to
    // have an inside stays solid.
    const WsRect inside = image.bounds().inset(MARK_HEIGHT);
    for (int32_t y = inside.top; !inside.empty() && y < inside.bottom; y++)
        std::fill_n(image.row(y) + inside.left, inside.width(), ws_faded(accent, OPACITY));
    return image;
}
