#include "rtc/control/rtc_control.h"

#include "rtc/formats/rtc_formats.h"
#include "ws/ws_clipboard.h"

namespace rtc {

namespace {

size_t length_of(const Passage& passage) {
    size_t length = (passage.size() - 1) * PARAGRAPH_END.size();
    for (const Paragraph& paragraph : passage)
        length += paragraph.length();
    return length;
}

} // namespace

// --- Steps -------------------------------------------------------------------------------------------------

// The result undoes it. Nobody is told.
Control::Step Control::apply(Step step) {
    show_band(step.band);
    Step inverse = {{}, band_, selection()};
    const WsSize size = story().size();
    const size_t lines = story().line_count();
    invalidate_text(selection());
    for (auto& [band, splice] : step.splices) {
        inverse.splices.emplace_back(band, stories_[band].apply(std::move(splice)));
        if (band == RtcBand::Detail)
            begun_pages_ = {{}};
    }
    std::ranges::reverse(inverse.splices);
    put_selection(step.selection.from, step.selection.to);
    on_selected();
    forget_pages();

    const bool is_local = !preview_ && story().size() == size && story().line_count() == lines &&
                          inverse.splices.size() == 1 && inverse.splices.front().first == band_;
    if (is_local) {
        const Splice& changed = inverse.splices.front().second;
        const size_t last = changed.first + changed.count - 1;
        invalidate_text(
            {story().start_of(changed.first), story().start_of(last) + story().paragraph(last).length()});
    } else {
        refresh();
    }
    restart_caret();
    return inverse;
}

// While typing stays in one word, what undoes its first character undoes them all.
bool Control::change(Step step, Source source) {
    const bool stays = source == Source::Typing && step.splices.front().second.count == 1 &&
                       step.splices.front().second.paragraphs.size() == 1;
    const bool joins = stays && is_typing_ && can_undo();
    Step inverse = apply(std::move(step));
    if (!joins)
        history_.push_back(std::move(inverse));
    if (std::ssize(history_) > options.undo_depth)
        history_.pop_front();
    is_typing_ = stays;
    if (!std::exchange(options.modified, true))
        report(RtcEvent::Modified);
    return true;
}

bool Control::replace(WsTextRange range, Passage passage, Source source) {
    fill_from_row(passage);
    const size_t end = range.from + length_of(passage);
    Step step = {{}, band_, {end, end}};
    step.splices.emplace_back(band_, story().replacing(range, std::move(passage)));
    change(std::move(step), source);
    reveal_caret();
    return true;
}

bool Control::undo() {
    if (!can_undo())
        return false;
    Step step = std::move(history_.back());
    history_.pop_back();
    apply(std::move(step));
    reveal_caret();
    if (!std::exchange(options.modified, true))
        report(RtcEvent::Modified);
    return true;
}

// The document begins anew.
void Control::load(Document document) {
    Step step = {{}, RtcBand::Detail, {}};
    for (const RtcBand band : BANDS)
        step.splices.emplace_back(
            band, Splice{0, stories_[band].paragraph_count(), std::move(document.bands[band])});
    paper_ = document.paper.value_or(paper_);
    apply(std::move(step));
    views_ = {};
    history_.clear();
    scroll_to({});
}

void Control::on_selected() {
    is_typing_ = false;
    typing_style_.reset();
}

// --- Text --------------------------------------------------------------------------------------------------

// Nothing brings back what was undone, so each typed word is undone by itself.
void Control::enter(std::u16string_view text, Source source) {
    const bool begins_word = text != u" " && caret() > 0 && story().unit_at(caret() - 1) == u' ';
    is_typing_ &= !begins_word;
    replace(selection(), passage_of(text, current_style(), current_format()), source);
}

void Control::erase(bool backwards, bool by_word) {
    const WsTextRange range = range_to_erase(backwards, by_word);
    if (!range.empty())
        replace(range, passage_of({}, story().style_of(range),
                                  story().paragraph(story().paragraph_at(range.from)).format));
}

bool Control::replace_selection(std::u16string_view text) {
    if (!text.empty() || !selection().empty())
        enter(text, Source::Command);
    return true;
}

bool Control::insert(Inset inset) {
    Passage passage = passage_of({}, current_style(), current_format());
    passage.back().append(Run(std::move(inset), current_style()));
    return replace(selection(), std::move(passage));
}

// Characters beyond the 7 bits of RTF stand for themselves, so they are given the form that it has for them.
bool Control::paste_rtf(std::u16string_view text, RtcBand band) {
    std::string bytes;
    for (const char16_t unit : text)
        bytes +=
            unit <= u'~' ? std::string(1, static_cast<char>(unit)) : "{\\uc0\\u" + std::to_string(unit) + "}";
    std::optional<Document> document = read_rtf(bytes, base_style_, RtfKind::Piece);
    if (!document)
        return false;
    const RtcBand shown = band_;
    show_band(band);
    replace(selection(), std::move(document->bands[RtcBand::Detail]));
    show_band(shown);
    return true;
}

int32_t Control::copy() const {
    if (!selection().empty())
        put_on_clipboard(story().passage(selection()));
    return static_cast<int32_t>(story().text(selection()).size());
}

int32_t Control::cut() {
    copy();
    return clear();
}

int32_t Control::clear() {
    const size_t length = story().text(selection()).size();
    replace_selection({});
    return static_cast<int32_t>(length);
}

bool Control::paste() {
    std::optional<Passage> passage = take_from_clipboard(current_style(), current_format());
    return passage ? replace(selection(), std::move(*passage)) : insert_picture_bytes(ws_clipboard_picture());
}

bool Control::clear_all() {
    Step step = {{}, band_, {}};
    for (const RtcBand band : BANDS)
        step.splices.emplace_back(band,
                                  Splice{0, stories_[band].paragraph_count(), passage_of({}, base_style_)});
    return change(std::move(step));
}

// --- Formatting --------------------------------------------------------------------------------------------

Style Control::current_style() const {
    return typing_style_ ? *typing_style_ : story().style_of(selection());
}

Format Control::current_format() const {
    return story().paragraph(story().paragraph_at(selection().from)).format;
}

bool Control::restyle(const std::function<void(Style&)>& change_style) {
    if (!selection().empty())
        return change({{{band_, story().restyling(selection(), change_style)}}, band_, selection()});
    typing_style_ = current_style();
    change_style(*typing_style_);
    return true;
}

// The style that was chosen for typing outlasts it.
bool Control::reformat(const std::function<void(Format&)>& change_format) {
    const std::optional<Style> chosen = typing_style_;
    change({{{band_, story().reformatting(selection(), change_format)}}, band_, selection()});
    typing_style_ = chosen;
    return true;
}

// --- Finding -----------------------------------------------------------------------------------------------

int32_t Control::find(Search search, bool from_caret) {
    const size_t near = search.forwards ? selection().to : selection().from;
    const size_t far = search.forwards ? 0 : story().length();
    search_ = std::move(search);
    const std::optional<WsTextRange> found = story().find(*search_, from_caret ? near : far);
    return found && show_selection(*found) ? static_cast<int32_t>(story().text(*found).size()) : 0;
}

int32_t Control::find_next() {
    return search_ ? find(*search_, true) : 0;
}

} // namespace rtc
