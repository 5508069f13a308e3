/*
 * Keeps a text as paragraphs in a gap buffer and answers where its lines and caret places are. An
 * edit joins the new text to what remains of the first and last paragraph it touches, moves the
 * gap behind them, drops them and cuts the joined text into paragraphs again. Each new paragraph
 * gets its line count at once, while layouts for queries are made on demand and kept by paragraph
 * index. The shape must be set before text is appended, since cutting and counting depend on it.
 */
#include "ws/controls/text/ws_text_document.h"

#include "ws/draw/ws_text.h"

#include <ranges>

namespace {

constexpr size_t LONGEST_PARAGRAPH = 4096;
constexpr size_t KEPT_LAYOUTS = 256;
constexpr char16_t BULLET = u'•';

// The length of the first paragraph of a text. One that is too long is cut at half the limit, so that typing
// in it doesn't soon cut it again, and behind a blank if there is one.
size_t first_paragraph(std::u16string_view text) {
    const size_t line_end = text.substr(0, LONGEST_PARAGRAPH).find(u'\n');
    if (line_end != text.npos)
        return line_end + 1;
    if (text.size() <= LONGEST_PARAGRAPH)
        return text.size();
    const size_t half = LONGEST_PARAGRAPH / 2;
    const size_t blank = text.rfind(u' ', half);
    // A last blank at 2000 gives a cut at 2001, but one at 1024 or before is ignored. Without a
    // usable blank the cut is at 2048, or at 2049 if a low surrogate stands there, so that no pair
    // is split.
    return blank != text.npos && blank > half / 2 ? blank + 1 : half + ws_is_low_surrogate(text[half]);
}

} // namespace

int32_t WsDocumentLine::x_of(size_t position) const {
    // A position before the paragraph counts as its start, as the unsigned difference would
    // otherwise wrap round.
    return layout.x_of(index, std::max(position, base) - base);
}

size_t WsDocumentLine::position_at(int32_t x) const {
    return base + layout.position_at({x, static_cast<int32_t>(index) * layout.line_height()});
}

// --- Paragraphs --------------------------------------------------------------------------------------------

WsTextDocument::WsTextDocument() : before_(1), total_{0, 1} {}

const WsTextDocument::Paragraph& WsTextDocument::paragraph(size_t index) const {
    return index < before_.size() ? before_[index] : after_[paragraph_count() - 1 - index];
}

WsTextDocument::Offset WsTextDocument::start_of(size_t index) const {
    const Offset offset = paragraph(index).offset;
    return index < before_.size() ? offset
                                  : Offset{total_.position - offset.position, total_.line - offset.line};
}

// Finds the last paragraph that starts at or before the value, by binary search. With starts 0, 5
// and 9, the value 5 gives 1 and any value from 9 on gives 2. There must be at least one
// paragraph.
size_t WsTextDocument::paragraph_with(size_t Offset::*measure, size_t value) const {
    const auto later = std::views::iota(size_t{1}, paragraph_count());
    const auto beyond =
        std::ranges::partition_point(later, [&](size_t index) { return start_of(index).*measure <= value; });
    return static_cast<size_t>(beyond - later.begin());
}

// Afterwards that many paragraphs lie before the gap.
void WsTextDocument::move_gap(size_t index) {
    while (before_.size() != index) {
        auto& from = before_.size() > index ? before_ : after_;
        auto& to = before_.size() > index ? after_ : before_;
        Offset& offset = from.back().offset;
        // The same subtraction turns a distance from the start into one from the end and back. It
        // needs total_ to match the paragraphs held, so the gap must move before any are dropped.
        offset = {total_.position - offset.position, total_.line - offset.line};
        to.push_back(std::move(from.back()));
        from.pop_back();
    }
}

void WsTextDocument::append_paragraph(std::u16string_view text) {
    const size_t line_end = !shape_.multiline ? 0 : text.ends_with(u"\r\n") ? 2 : text.ends_with(u'\n');
    Paragraph added = {std::u16string(text), text.size() - line_end};
    added.lines = count_lines(added.content());
    if (!before_.empty()) {
        const Paragraph& last = before_.back();
        added.offset = {last.offset.position + last.text.size(), last.offset.line + last.lines};
    }
    total_.position += text.size();
    total_.line += added.lines;
    before_.push_back(std::move(added));
}

// The text goes into the gap. Only the last paragraph of all may be empty.
void WsTextDocument::append(std::u16string_view text) {
    if (!shape_.multiline)
        return append_paragraph(text);
    // "a\n" becomes "a\n" and an empty paragraph, which is the line after the line end.
    const bool ends_empty = after_.empty() && (text.empty() || text.ends_with(u'\n'));
    while (!text.empty()) {
        const size_t length = first_paragraph(text);
        append_paragraph(text.substr(0, length));
        text.remove_prefix(length);
    }
    if (ends_empty)
        append_paragraph({});
}

// Whole paragraphs are rebuilt, because an edit can join or split them. Deleting 2 to 3 in
// "ab\ncd" touches both paragraphs, as position 3 belongs to the second, and leaves "abcd".
WsTextRange WsTextDocument::replace(WsTextRange range, std::u16string_view text) {
    const size_t first = paragraph_with(&Offset::position, range.from);
    const size_t last = paragraph_with(&Offset::position, range.to);
    const size_t start = start_of(first).position;
    std::u16string joined = paragraph(first).text.substr(0, range.from - start);
    // A range.to past the end throws std::out_of_range here, while the paragraphs are still
    // unchanged.
    joined.append(text).append(paragraph(last).text, range.to - start_of(last).position);

    move_gap(last + 1);
    for (; before_.size() > first; before_.pop_back()) {
        total_.position -= before_.back().text.size();
        total_.line -= before_.back().lines;
    }
    if (paragraph_count() == 0)
        widest_ = 0;
    append(joined);

    // If as many paragraphs came in as went out, those behind keep their index and so their
    // layout. Otherwise all layouts from the first one touched go.
    const bool renumbered = before_.size() != last + 1;
    layouts_.erase(layouts_.lower_bound(first), renumbered ? layouts_.end() : layouts_.upper_bound(last));
    return {start, start + joined.size()};
}

void WsTextDocument::set_shape(WsTextShape shape) {
    // The text is copied first, because replace must already see the new shape when it cuts and
    // counts. The character widths belong to the old font.
    const std::u16string all = text();
    advances_.clear();
    shape_ = std::move(shape);
    replace({0, length()}, all);
}

std::u16string WsTextDocument::text(WsTextRange range) const {
    std::u16string result;
    result.reserve(range.length());
    for (size_t index = paragraph_with(&Offset::position, range.from);
         index < paragraph_count() && result.size() < range.length(); index++) {
        // Only the first paragraph is entered midway. For 1 to 4 of "ab\ncd" it gives "b\n", then
        // 1 + 2 - 3 = 0 begins the second at its start.
        result.append(paragraph(index).text, range.from + result.size() - start_of(index).position,
                      range.length() - result.size());
    }
    return result;
}

// --- Lines -------------------------------------------------------------------------------------------------

// The sum of the characters' widths costs far less than a layout. There is none where it would say little.
std::optional<int32_t> WsTextDocument::estimate_width(std::u16string_view content) {
    int32_t width = 0;
    for (const char16_t unit : content) {
        if (unit < u' ' || ws_is_high_surrogate(unit) || ws_is_low_surrogate(unit) || shape_.concealed)
            return std::nullopt;
        const auto [known, is_new] = advances_.try_emplace(unit);
        if (is_new)
            known->second = ws_text_extent(shape_.font, {&unit, 1}).width;
        width += known->second;
    }
    return width;
}

size_t WsTextDocument::count_lines(std::u16string_view content) {
    if (!shape_.multiline)
        return 1;
    constexpr int32_t SAFE_PERCENT = 90; // Shaping may make a text somewhat wider than its characters.
    const int32_t wrap_width = shape_.options.wrap_width;
    const std::optional<int32_t> width = estimate_width(content);
    // With a wrap width of 200, an estimate of 180 still counts as one line, and 181 needs a
    // layout.
    if (width && (wrap_width == 0 || *width <= wrap_width * SAFE_PERCENT / 100)) {
        widest_ = std::max(widest_, *width);
        return 1;
    }
    // The paragraph isn't stored yet, so the layouts kept by index can't serve here.
    return lay_out(content).lines().size();
}

WsTextLayout WsTextDocument::lay_out(std::u16string_view content) const {
    // One bullet for each unit keeps positions in the layout equal to those in the text.
    const std::u16string bullets(shape_.concealed ? content.size() : 0, BULLET);
    const WsTextLayout made(shape_.font, shape_.concealed ? bullets : content, shape_.options);
    widest_ = std::max(widest_, made.size().width);
    return made;
}

WsTextLayout WsTextDocument::layout(size_t index) const {
    if (const auto kept = layouts_.find(index); kept != layouts_.end())
        return kept->second;
    if (layouts_.size() >= KEPT_LAYOUTS)
        layouts_.clear();
    return layouts_.emplace(index, lay_out(paragraph(index).content())).first->second;
}

int32_t WsTextDocument::line_of(size_t position) const {
    const size_t index = paragraph_with(&Offset::position, position);
    const Offset start = start_of(index);
    const size_t within = paragraph(index).lines > 1 ? layout(index).line_of(position - start.position) : 0;
    return static_cast<int32_t>(start.line + std::min(within, paragraph(index).lines - 1));
}

WsDocumentLine WsTextDocument::line(int32_t number) const {
    const size_t wanted = std::clamp(number, 0, line_count() - 1);
    const size_t index = paragraph_with(&Offset::line, wanted);
    const Offset start = start_of(index);
    const WsTextLayout shaped = layout(index);
    const size_t within = std::min(wanted - start.line, shaped.lines().size() - 1);
    const WsTextLine row = shaped.lines()[within];
    return {
        {start.position + row.start, start.position + row.end()}, row.width, shaped, start.position, within};
}

int32_t WsTextDocument::widest() const {
    // A lone paragraph is measured by its layout, so this width can shrink after an edit, unlike
    // the running maximum.
    return paragraph_count() == 1 && length() > 0 ? layout(0).size().width : widest_;
}

// --- Places for the caret ----------------------------------------------------------------------------------

char16_t WsTextDocument::unit_at(size_t position) const {
    if (position >= length())
        return 0;
    const size_t index = paragraph_with(&Offset::position, position);
    return paragraph(index).text[position - start_of(index).position];
}

size_t WsTextDocument::next(size_t position) const {
    if (position >= length())
        return length();
    const size_t index = paragraph_with(&Offset::position, position);
    const size_t start = start_of(index).position;
    // In "a\r\n", position 1 lies past the content, so the place is 2, between CR and LF. If snap
    // would move that, the result is 3.
    const size_t place = position - start < paragraph(index).content_length
                             ? start + layout(index).next_position(position - start)
                             : position + 1;
    return snap(place) == place ? place : place + 1;
}

size_t WsTextDocument::previous(size_t position) const {
    if (position == 0)
        return 0;
    // At a paragraph's start this finds the one before. For 3 in "ab\ncd" that is the first, whose
    // content ends at 2, so snap gets 2, in front of the line feed.
    const size_t index = paragraph_with(&Offset::position, position - 1);
    const size_t start = start_of(index).position;
    return snap(position - start <= paragraph(index).content_length
                    ? start + layout(index).previous_position(position - start)
                    : position - 1);
}
