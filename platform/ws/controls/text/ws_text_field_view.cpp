/*
 * Lays the text out in the window, converts between text positions and pixels, scrolls and paints.
 * The viewport lies within text_area and gives the wrapping width, and the document's lines then
 * give the extent that is scrolled. caret_at and position_at work in content coordinates, which
 * to_client turns into those of the window. When font, style, bars or width change the layout,
 * reshape redoes it in a fixed order.
 */
#include "ws/controls/text/ws_text_field.h"

#include "ws/draw/ws_icon.h"

namespace {

constexpr int32_t PADDING = 2; // round the text, besides the margins

} // namespace

// --- Where things are --------------------------------------------------------------------------------------

WsRect WsTextField::viewport() const {
    const WsRect area = text_area();
    // A single line stands in the middle of the height; several start at most PADDING below the
    // top. With 30 pixels for text 16 high, that is 7 and 2.
    const int32_t spare = std::max(area.height() - metrics_.height, 0);
    const int32_t top = area.top + (multiline() ? std::min(spare / 2, PADDING) : spare / 2);
    const int32_t left = area.left + PADDING + left_margin_;
    // The caret's width is given back on the right, so that a caret behind the last letter has
    // room in the padding.
    return {left, top, std::max(left + CARET_WIDTH, area.right - PADDING + CARET_WIDTH - right_margin_),
            area.bottom};
}

WsExtent WsTextField::extent() const {
    // At least 1, since reshape and position_at divide by it. The line count is cut so that the
    // product stays within half of INT32_MAX.
    const int32_t height = std::max(metrics_.height, 1);
    const int32_t width = std::max(wraps() ? 0 : document_.widest() + CARET_WIDTH, viewport().width());
    return {{width, std::min(document_.line_count(), INT32_MAX / 2 / height) * height}, {1, height}};
}

WsBarUse WsTextField::bar_use(WsBar bar) const {
    return bars_ & (bar == WsBar::Horizontal ? WS_HSCROLL : WS_VSCROLL) ? WsBarUse::Always : WsBarUse::Never;
}

void WsTextField::set_bars(uint32_t bars) {
    bars_ = bars;
    reshape();
}

bool WsTextField::wraps() const {
    return multiline() && !has_style(ES_AUTOHSCROLL) && !(bars_ & WS_HSCROLL);
}

WsTextShape WsTextField::wanted_shape() const {
    // A wrapping line is never narrower than the font's greatest width, however small the window;
    // 0 stands for no wrapping.
    return {font(),
            multiline(),
            has_style(ES_PASSWORD),
            {wraps() ? std::max(viewport().width() - CARET_WIDTH, metrics_.max_width) : 0,
             tab_stops_.in_pixels(font()), has_ex_style(WS_EX_RTLREADING)}};
}

// The text that was at the top stays there.
void WsTextField::reshape() {
    // The scroll origin is turned into a text position while the old heights and line breaks still
    // hold. metrics_ is then renewed before wanted_shape reads it, and line_of finds the line
    // where that position now stands.
    const int32_t top_line = scroll_origin().y / extent().unit.height;
    const size_t top = top_line > 0 ? document_.line(top_line).range.from : 0;
    metrics_ = ws_font_metrics(font());
    document_.set_shape(wanted_shape());
    invalidate();
    update_scrolling();
    scroll_to({scroll_origin().x, document_.line_of(top) * metrics_.height});
    place_caret();
}

void WsTextField::on_resize(WsSize size) {
    if (wanted_shape().options.wrap_width != document_.shape().options.wrap_width)
        return reshape();
    invalidate();
    WsScrolledControl::on_resize(size);
    place_caret();
}

void WsTextField::on_style_changed(uint32_t) {
    const WsTextShape wanted = wanted_shape();
    const WsTextShape& present = document_.shape();
    if (wanted.multiline != present.multiline || wanted.concealed != present.concealed ||
        wanted.options.wrap_width != present.options.wrap_width ||
        wanted.options.right_to_left != present.options.right_to_left)
        reshape();
    // Alignment styles can leave the shape alone and still move the caret.
    place_caret();
}

void WsTextField::on_font_changed() {
    reshape();
}

bool WsTextField::is_aligned_right() const {
    return !has_style(ES_CENTER) && (has_style(ES_RIGHT) || has_ex_style(WS_EX_RIGHT | WS_EX_LAYOUTRTL));
}

int32_t WsTextField::indent(const WsDocumentLine& line) const {
    if (!is_aligned_right() && !has_style(ES_CENTER))
        return 0;
    // The caret's room is taken off first, and a line wider than the content gets 0. A spare of 40
    // puts a centred line at 20 and a right-aligned one at 40.
    const int32_t spare = std::max(extent().content.width - CARET_WIDTH - line.width, 0);
    return has_style(ES_CENTER) ? spare / 2 : spare;
}

// Blanks may hang over the end of a wrapped line, and the caret waits for them at the edge.
WsRect WsTextField::caret_at(size_t position) const {
    const int32_t index = document_.line_of(position);
    const WsDocumentLine line = document_.line(index);
    const int32_t x = std::min(indent(line) + line.x_of(position), extent().content.width - CARET_WIDTH);
    return WsRect::at({x, index * metrics_.height}, {CARET_WIDTH, metrics_.height});
}

size_t WsTextField::position_at(WsPoint content) const {
    const WsDocumentLine line = document_.line(content.y / extent().unit.height);
    // The reverse of caret_at: the line's indent comes off before the layout is asked.
    return document_.snap(line.position_at(content.x - indent(line)));
}

// --- Scrolling ---------------------------------------------------------------------------------------------

void WsTextField::reveal_caret() {
    if (caret_at(caret()).right > ws_scroll_state(window(), WsBar::Horizontal).max && bars_ & WS_HSCROLL)
        update_scrolling(); // The line has proved wider than its estimate.
    WsTextEditor::reveal_caret();
}

void WsTextField::report_scrolling(WsPoint before) const {
    const WsPoint now = scroll_origin();
    if (now.x != before.x)
        command(EN_HSCROLL);
    if (now.y != before.y)
        command(EN_VSCROLL);
}

// --- Focus and pointer -------------------------------------------------------------------------------------

void WsTextField::on_focus(bool gained, WsWindow) {
    restart_caret();
    command(gained ? EN_SETFOCUS : EN_KILLFOCUS);
}

WsCursor WsTextField::cursor_at(WsPoint point) const {
    return text_area().contains(point) ? ws_stock_cursor(IDC_IBEAM) : 0;
}

// --- Painting ----------------------------------------------------------------------------------------------

// Accents of Thai, Arabic or Vietnamese reach so far out of their line.
WsRect WsTextField::with_accents(const WsRect& lines) const {
    return lines.inset(0, -metrics_.height / 2);
}

void WsTextField::invalidate_text(WsTextRange range) const {
    const WsRect area = text_area();
    const int32_t top = viewport().top - scroll_origin().y;
    // Whole lines are redrawn, since a change in a centred or right-aligned line moves all of it.
    invalidate(area.intersected(
        with_accents({area.left, top + document_.line_of(range.from) * metrics_.height, area.right,
                      top + (document_.line_of(range.to) + 1) * metrics_.height})));
}

WsBrush WsTextField::background(WsDc dc) const {
    return ask_colors(dc, read_only() || !enabled() ? WM_CTLCOLORSTATIC : WM_CTLCOLOREDIT);
}

void WsTextField::paint(WsPainter& painter) {
    paint_background(painter);
    if (!paints_text())
        return;
    const auto clip = painter.clip_to(text_area().intersected(with_accents(viewport())));
    const WsColor color = ws_label_color(look(), painter.text_color());
    const WsTextRange marked = focused() || has_style(ES_NOHIDESEL) ? selection() : WsTextRange{};

    // Rows just outside the clip are drawn too, as their accents may reach into it.
    const Rows rows = rows_in(with_accents(painter.clip_box()));
    for (int32_t row = rows.first; row < rows.end && document_.length() > 0; row++) {
        const WsDocumentLine line = document_.line(row);
        // Positions count from the line's base, and max keeps the unsigned difference from falling
        // below zero. A selection of 5 to 12 becomes 0 to 2 in a line with base 10, and empty in
        // one with base 20.
        WsTextLayout::Selection part = {std::max(marked.from, line.base) - line.base,
                                        std::max(marked.to, line.base) - line.base};
        if (!focused()) {
            part.text = ws_color(COLOR_WINDOWTEXT);
            part.back = ws_color(COLOR_IDLE_SELECTION);
        }
        const WsPoint corner = to_client(WsRect::at({indent(line), row * metrics_.height}, {})).origin();
        line.layout.draw_line(painter.dc(), line.index, corner, color, part);
    }
    // The caret comes last, so that the text doesn't cover it.
    paint_caret(painter, color);
}
