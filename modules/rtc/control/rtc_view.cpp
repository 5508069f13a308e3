#include "rtc/control/rtc_control.h"

#include "host/procedures/fntranslucent.h"
#include "host/resources/fnresource.h"

namespace rtc {

namespace {

constexpr int32_t PADDING = 4;
constexpr int32_t NARROWEST_COLUMN = 20;
constexpr int32_t PAGE_GAP = 10;
constexpr int32_t SELECTION_PERCENT = 30;
constexpr uint32_t PICTURE_TIMER = WS_FIRST_CONTROL_TIMER + 1; // the text editor has the first
constexpr uint32_t PICTURE_MS = 10;
constexpr WsColor PAPER_COLOR = ws_rgb(255, 255, 255);

WsSize fitted(WsSize size, WsSize room) {
    const int32_t width = std::min(room.width, rescale(size.width, size.height, room.height));
    return {width, rescale(size.height, size.width, width)};
}

} // namespace

// --- Options and paper -------------------------------------------------------------------------------------

void Control::apply_options() {
    const bool showed_names = screen_.aids.field_names;
    screen_.aids = {options.field_names,
                    options.fields_visible ? FN_ResGetColor(options.field_color) : WS_NO_COLOR,
                    options.pictures_as_frames, options.control_characters};
    if (showed_names != options.field_names)
        std::ranges::for_each(stories_, &Story::measure_anew);
    while (std::ssize(history_) > std::max(options.undo_depth, 0))
        history_.pop_front();
    refresh();
}

bool Control::set_paper(const Paper& paper) {
    const auto [left, top, right, bottom] = paper.margins;
    const auto [width, height] = paper.size;
    if (std::min({left, top, right, bottom}) < 0 || std::min(width, height) < Paper::SMALLEST ||
        std::max({left, top, right, bottom, width, height}) > FARTHEST)
        return false;
    paper_ = paper;
    forget_pages();
    refresh();
    return true;
}

const Pages& Control::pages() {
    return pages_ ? *pages_
                  : pages_.emplace(stories_, printed_paper_.value_or(paper_), printer_, begun_pages_);
}

// The preview always has its pages.
void Control::forget_pages() {
    pages_.reset();
    previewed_.reset();
    if (preview_)
        pages();
}

// --- What is shown -----------------------------------------------------------------------------------------

WsRect Control::viewport() const {
    return preview_ ? client_rect() : client_rect().inset(PADDING);
}

WsExtent Control::extent() const {
    if (!preview_)
        return {{story().size().width + CARET_WIDTH, story().size().height}};
    const int32_t height = std::max(viewport().height(), 1);
    return {{viewport().width(), rescale(static_cast<int32_t>(pages_->count()), 1, height)}, {1, height}};
}

WsBarUse Control::bar_use(WsBar bar) const {
    if (preview_)
        return bar == WsBar::Vertical ? WsBarUse::Always : WsBarUse::Never;
    return (bar == WsBar::Vertical ? options.vertical_bar : options.horizontal_bar) ? WsBarUse::Always
                                                                                    : WsBarUse::Never;
}

void Control::refresh() {
    if (!preview_)
        stories_[band_].set_column(std::max(viewport().width() - CARET_WIDTH, NARROWEST_COLUMN),
                                   options.word_wrap);
    invalidate();
    update_scrolling();
}

// The text reaches into the border round the viewport.
void Control::on_scrolled(WsPoint before) {
    invalidate();
    WsTextEditor::on_scrolled(before);
}

// The text that was at the top stays there.
void Control::on_resize(WsSize) {
    const size_t line = story().line_at_height(scroll_origin().y);
    const size_t top = story().line(line).from;
    const int32_t hidden = scroll_origin().y - caret_at(top).top;
    refresh();
    if (!preview_)
        scroll_to({scroll_origin().x, caret_at(top).top + hidden});
}

void Control::show_band(RtcBand band) {
    if (band == band_)
        return;
    views_[std::exchange(band_, band)] = {selection(), scroll_origin()};
    put_selection(views_[band].selection.from, views_[band].selection.to);
    on_selected();
    refresh();
    if (!preview_)
        scroll_to(views_[band].origin);
    restart_caret();
}

bool Control::show_preview(bool wanted) {
    if (wanted == preview_)
        return true;
    const size_t page = wanted ? current_page() : 0;
    preview_ = wanted;
    printer_.pictures = {};
    forget_pages();
    refresh();
    scroll_to({0, static_cast<int32_t>(page) * extent().unit.height});
    reveal_caret();
    return true;
}

// --- Caret and selection -----------------------------------------------------------------------------------

WsRect Control::caret_at(size_t position) const {
    const WsRect box = story().box_of(position);
    return WsRect::at(box.origin(), {CARET_WIDTH, box.height()});
}

void Control::invalidate_text(WsTextRange range) const {
    constexpr int32_t OVERHANG = 2;
    const WsRect lines = to_client(caret_at(range.from).united(caret_at(range.to))).inset(-OVERHANG);
    invalidate({0, lines.top, client_rect().right, lines.bottom});
}

void Control::reveal_caret() {
    if (!preview_)
        WsTextEditor::reveal_caret();
}

Control::Place Control::place_of(size_t position) const {
    const size_t line = story().line_of(position);
    return {static_cast<int32_t>(line) + 1, static_cast<int32_t>(position - story().line(line).from) + 1};
}

// The end is the last character that is selected, and 0, 0 when there is none.
void Control::tell_selection(const RtcSelectionCells& cells) const {
    const Place from = place_of(selection().from);
    const Place to = selection().empty() ? Place{} : place_of(selection().to - 1);
    const std::pair<int32_t*, int32_t> answers[] = {{cells.from_line, from.line},
                                                    {cells.from_column, from.column},
                                                    {cells.to_line, to.line},
                                                    {cells.to_column, to.column}};
    for (const auto& [cell, value] :
         std::span(answers).first(std::min<size_t>(cells.count, std::size(answers)))) {
        if (cell)
            *cell = value;
    }
}

// A range that would end inside a pair of units takes in both.
bool Control::show_selection(WsTextRange range) {
    const size_t from = story().snap(range.from);
    select(from, range.empty() ? from : range.to + (story().snap(range.to) != range.to));
    reveal_caret();
    return true;
}

bool Control::move_caret(Place place) {
    if (place.line < 1 || static_cast<size_t>(place.line) > story().line_count())
        return false;
    const size_t start = story().line(place.line - 1).from;
    const size_t position = std::min(start + std::max(place.column, 1) - 1, story().end_of_line(start));
    return show_selection({position, position});
}

bool Control::extend_selection(int32_t count, int32_t lines_down) {
    if (count < 0 || lines_down < 0)
        return false;
    const WsTextRange line = story().line(story().line_of(caret()) + lines_down);
    return show_selection({caret(), std::min((lines_down == 0 ? caret() : line.from) + count, line.to)});
}

// --- Scrolling ---------------------------------------------------------------------------------------------

// Where the view begins when that position's line is its first. The space above all text comes with it.
int32_t Control::view_top(size_t position) const {
    return position > 0 ? caret_at(position).top : 0;
}

bool Control::scroll_lines(int32_t count) {
    if (preview_)
        return false;
    const int64_t line = static_cast<int64_t>(story().line_at_height(scroll_origin().y)) + count;
    scroll_to({scroll_origin().x, line > 0 ? story().top_of_line(line) : 0});
    return true;
}

size_t Control::current_page() {
    if (preview_)
        return scroll_origin().y / extent().unit.height;
    return pages().page_of(band_ == RtcBand::Detail ? caret() : views_[RtcBand::Detail].selection.from);
}

// The caret goes to the top of that page.
bool Control::turn_page(int32_t step) {
    const size_t page = current_page() + step;
    if (page >= pages().count())
        return false;
    show_band(RtcBand::Detail);
    const size_t start = pages().start_of(page);
    select(start, start);
    scroll_to({0, preview_ ? static_cast<int32_t>(page) * extent().unit.height : view_top(start)});
    return true;
}

// --- Painting ----------------------------------------------------------------------------------------------

void Control::paint_text(const WsPainter& painter) {
    const WsColor back = FN_ResGetColor(options.back_color);
    if (FN_IsTransparent(options.back_color))
        FN_PaintBackdrop(window(), painter.dc());
    else
        painter.fill(client_rect(), back);
    const WsColor marked = focused() ? ws_mix(PAPER_COLOR, ws_color(COLOR_HIGHLIGHT), SELECTION_PERCENT)
                                     : ws_color(COLOR_IDLE_SELECTION);
    story().paint(painter.dc(), to_client({}).origin(), selection(), marked);
    paint_caret(painter, ws_color(COLOR_WINDOWTEXT));
}

void Control::paint_preview(const WsPainter& painter) {
    painter.fill(client_rect(), ws_color(COLOR_APPWORKSPACE));
    const WsRect sheet = client_rect().centered(fitted(pages().size(), client_rect().inset(PAGE_GAP).size()));
    if (sheet.empty())
        return;
    const size_t page = std::min(current_page(), pages().count() - 1);
    if (!previewed_ || previewed_->first != page || previewed_->second.size() != sheet.size()) {
        const WsOffscreen whole(pages().size());
        ws_fill_color(whole.dc(), WsRect::of(pages().size()), PAPER_COLOR);
        pages().paint(whole.dc(), page);
        previewed_ = {page, whole.surface().scaled(sheet.size())};
    }
    painter.frame(sheet.inset(-1), ws_color(COLOR_BTNSHADOW));
    ws_draw_surface(painter.dc(), sheet, previewed_->second);
}

void Control::paint(WsPainter& painter) {
    const auto paint_content = [&](const WsPainter& target) {
        preview_ ? paint_preview(target) : paint_text(target);
    };
    const bool is_on_screen = ws_dc_window(painter.dc()) != 0; // Else somebody prints the control.
    PicturePixels& pictures = (preview_ ? printer_ : screen_).pictures;
    if (is_on_screen)
        pictures.begin_painting();
    if (options.transparency <= 0) {
        paint_content(painter);
    } else {
        const WsOffscreen front(client_rect().size(), painter.dc());
        paint_content(WsPainter(front.dc()));
        FN_PaintBackdrop(window(), painter.dc());
        ws_blend_bits(painter.dc(), client_rect(), front.dc(), client_rect(),
                      FN_Opacity(options.transparency));
    }
    if (is_on_screen && pictures.end_painting()) {
        previewed_.reset();
        ws_timer_set(window(), PICTURE_TIMER, PICTURE_MS);
    }
}

// The user sees what there is, and can go on, before more pictures are made.
void Control::on_timer(uint32_t id) {
    if (id != PICTURE_TIMER)
        return WsTextEditor::on_timer(id);
    ws_timer_kill(window(), PICTURE_TIMER);
    invalidate();
}

} // namespace rtc
