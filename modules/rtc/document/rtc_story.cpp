/*
 * Holds a text as a row of blocks, each a paragraph with its lines for the screen and, once asked
 * for, for paper. Paragraphs change through apply, which carries out a splice and returns the one
 * that undoes it; replacing, restyling and reformatting just prepare splices. Where each paragraph
 * begins, as position, line and height, is summed up in offsets_ as far as somebody asks, and cut
 * back when something changes. Positions count a field or picture as one, whatever it shows, while
 * text and find work on what is shown.
 */
#include "rtc/document/rtc_story.h"

#include "shr/text/shr_text.h"

namespace rtc {

namespace {

// Half the range is left free, so that an origin can still be added without overflow.
int32_t as_coordinate(size_t y) {
    return static_cast<int32_t>(std::min<size_t>(y, INT32_MAX / 2));
}

// A paragraph as it is read, which knows its words.
struct ShownText final : WsTextPlaces {
    explicit ShownText(const Paragraph& paragraph) : text(paragraph.shown()) {}

    size_t length() const override { return text.size(); }
    char16_t unit_at(size_t position) const override { return position < text.size() ? text[position] : 0; }
    size_t next(size_t position) const override { return std::min(position + 1, text.size()); }
    size_t previous(size_t position) const override { return position - (position > 0); }
    WsTextRange line_around(size_t) const override { return {0, text.size()}; }

    const std::u16string text;
};

// Where the paragraph has what is shown at that place.
size_t offset_of_shown(const Paragraph& paragraph, size_t place) {
    // With the runs "ab", a field that shows "xyz", and "c", place 3 is within the field and gives
    // 2, and place 5 is the "c" and gives 3. A place past the end gives the paragraph's length.
    size_t offset = 0;
    for (const Run& run : paragraph.runs) {
        const size_t length = run.shown().size();
        if (place < length)
            return run.inset ? offset : offset + place;
        place -= length;
        offset += run.text.size();
    }
    return offset;
}

std::u16string folded(std::u16string text, bool ignores_case) {
    // Changed unit by unit, so the length stays and a place in the folded text is the same place
    // in the shown one.
    if (ignores_case)
        std::ranges::transform(text, text.begin(), shr_lower_unit);
    return text;
}

} // namespace

Story::Story(Typesetter& screen) : screen_(screen) {
    // A story has at least one paragraph from the start, and looking up blocks and lines relies on
    // it.
    apply({0, 0, Passage(1)});
}

// --- Where the paragraphs are ------------------------------------------------------------------------------

Story::Offset Story::offset_of(size_t index) const {
    // Each start is the one before plus the extent of the block between them. The result is
    // returned by value, since a later call may move the vector.
    while (offsets_.size() <= index)
        offsets_.push_back(offsets_.back() + blocks_[offsets_.size() - 1].extent());
    return offsets_[index];
}

size_t Story::block_with(size_t Offset::*measure, size_t value) const {
    // Goes no further than the value needs, so a look at the beginning of a long text stays cheap.
    // With starts at 0, 6 and 10, the value 6 or 7 gives block 1, and one past the end gives the
    // last block.
    while (offsets_.size() < blocks_.size() && offsets_.back().*measure < value)
        offset_of(offsets_.size());
    return std::min<size_t>(std::ranges::upper_bound(offsets_, value, {}, measure) - offsets_.begin(),
                            blocks_.size()) -
           1;
}

// --- Reading -----------------------------------------------------------------------------------------------

Passage Story::passage(WsTextRange range) const {
    Passage result;
    for (size_t index = paragraph_at(range.from), last = paragraph_at(range.to); index <= last; index++) {
        const size_t start = start_of(index);
        // In all paragraphs but the last, the range ends beyond the paragraph, and part has to
        // stop at its end.
        result.push_back(paragraph(index).part(std::max(range.from, start) - start, range.to - start));
    }
    // The break belongs to the paragraph end before the passage, which isn't in it.
    result.front().format.begins_page = false;
    return result;
}

std::u16string Story::text(WsTextRange range) const {
    std::u16string result;
    for (const Paragraph& part : passage(range))
        result.append(part.shown()).append(PARAGRAPH_END);
    // Paragraph ends stand between paragraphs, so the one after the last goes.
    result.erase(result.size() - PARAGRAPH_END.size());
    return result;
}

const Run* Story::run_at(size_t position) const {
    const size_t index = paragraph_at(position);
    return paragraph(index).run_at(position - start_of(index));
}

Style Story::style_of(WsTextRange range) const {
    const size_t index = paragraph_at(range.from);
    const size_t offset = range.from - start_of(index);
    // A caret takes the style of what is before it. So does a range that begins at the paragraph's
    // end, where nothing follows. In a paragraph without runs the mark has the style.
    const bool looks_back = offset > 0 && (range.empty() || offset == blocks_[index].length());
    const Run* run = paragraph(index).run_at(offset - looks_back);
    return run ? run->style : paragraph(index).mark;
}

char16_t Story::unit_at(size_t position) const {
    if (position >= length())
        return 0;
    const size_t index = paragraph_at(position);
    size_t offset = position - start_of(index);
    for (const Run& run : paragraph(index).runs) {
        if (offset < run.text.size())
            return run.text[offset];
        offset -= run.text.size();
    }
    // Behind the runs, what remains of the offset counts within the paragraph end.
    return PARAGRAPH_END[offset];
}

size_t Story::next(size_t position) const {
    const size_t index = paragraph_at(position);
    const Block& block = blocks_[index];
    size_t offset = position - start_of(index);
    // From the end of a paragraph, or within that end, the next place is the start of the
    // following paragraph. At the end of the text the position stays.
    if (offset >= block.length())
        return std::min(start_of(index) + block.extent().position, length());
    // The loop has no bound of its own: the end of the paragraph has to be a caret stop.
    while (!block.screen.cells[block.screen.cell_of(++offset)].caret_stop) {
    }
    return start_of(index) + offset;
}

size_t Story::previous(size_t position) const {
    if (position == 0)
        return 0;
    // One back from a paragraph's start is within the end of the paragraph before. If that has two
    // units and follows "ab", position 4 leads to 3, which the min takes to 2, right behind the
    // "b".
    const size_t index = paragraph_at(position - 1);
    size_t offset = std::min(position - 1 - start_of(index), blocks_[index].length());
    while (offset > 0 && !blocks_[index].screen.cells[blocks_[index].screen.cell_of(offset)].caret_stop)
        offset--;
    return start_of(index) + offset;
}

std::optional<WsTextRange> Story::find(const Search& search, size_t position) const {
    const std::u16string wanted = folded(search.text, search.ignores_case);
    // Going backwards, the index ends by wrapping round.
    for (size_t index = paragraph_at(position); index < blocks_.size() && !wanted.empty();
         index += search.forwards ? 1 : -1) {
        const ShownText shown(paragraph(index));
        const std::u16string text = folded(shown.text, search.ignores_case);
        // Both ends of a match have to be places where shown text may be divided, and for whole
        // words not inside a word.
        const auto is_border = [&](size_t at) {
            return shown.snap(at) == at && !(search.whole_word && shown.is_inside_word(at));
        };
        std::optional<WsTextRange> last;
        for (size_t at = text.find(wanted); at != text.npos; at = text.find(wanted, at + 1)) {
            const size_t end = at + wanted.size();
            // The end is that of the last unit plus one, so a match that stops within a field
            // takes in the whole field. With "ab" and a field showing "xyz", "bx" is found from 1
            // to 3.
            const WsTextRange found = {start_of(index) + offset_of_shown(paragraph(index), at),
                                       start_of(index) + offset_of_shown(paragraph(index), end - 1) + 1};
            if ((search.forwards ? found.from < position : found.to > position) || !is_border(at) ||
                !is_border(end))
                continue;
            if (search.forwards)
                return found;
            // Going backwards, later matches replace earlier ones, so the one nearest to the
            // position remains.
            last = found;
        }
        if (last)
            return last;
    }
    return std::nullopt;
}

// --- Changing ----------------------------------------------------------------------------------------------

Splice Story::apply(Splice splice) {
    Splice inverse = {splice.first, splice.paragraphs.size(), {}};
    const auto place = [&](size_t offset) {
        return blocks_.begin() + static_cast<ptrdiff_t>(splice.first + offset);
    };
    // The old extents are taken off while the blocks still have their lines; break_lines adds the
    // new ones. The old paragraphs move into the inverse.
    for (Block& old : std::span(place(0), splice.count)) {
        total_ = total_ - old.extent();
        inverse.paragraphs.push_back(std::move(old.paragraph));
    }
    // After a change to just a part, widest_ isn't lowered, so it may exceed the widest line there
    // is.
    if (splice.count == blocks_.size())
        widest_ = 0;
    // Blocks are reused as far as they go: for three paragraphs replaced by one, two are erased,
    // and for one replaced by three, two are inserted.
    if (inverse.count < splice.count)
        blocks_.erase(place(inverse.count), place(splice.count));
    else
        blocks_.insert(place(splice.count), inverse.count - splice.count, Block{});

    for (size_t index = 0; index < inverse.count; index++) {
        // Measured before the paragraph is moved away. The block is assigned as a whole, which
        // also drops its setting for paper.
        Setting measured = screen_.measure(splice.paragraphs[index]);
        break_lines(*place(index) = {std::move(splice.paragraphs[index]), std::move(measured)});
    }
    // The start of the first changed paragraph still holds; those after it don't. A splice at 2
    // keeps the starts of 0, 1 and 2.
    offsets_.resize(std::min(offsets_.size(), splice.first + 1));
    return inverse;
}

// What is left of a paragraph keeps its format. A page break goes with the paragraph end before it.
Splice Story::replacing(WsTextRange range, Passage passage) const {
    const size_t first = paragraph_at(range.from);
    const size_t last = paragraph_at(range.to);
    Paragraph head = paragraph(first).part(0, range.from - start_of(first));
    const Paragraph tail = paragraph(last).part(range.to - start_of(last));
    // The passage needs at least one paragraph. Putting "X" and "Y" in place of the "b" in "abc"
    // gives "aX" and "Yc". The tail goes first: if the passage is a single paragraph, the head
    // then has the last word on its format.
    if (!tail.runs.empty()) {
        const bool begins_page = passage.back().format.begins_page;
        passage.back().append(tail);
        passage.back().format = tail.format;
        passage.back().format.begins_page = begins_page;
    }
    if (!head.runs.empty()) {
        head.append(passage.front());
        passage.front() = std::move(head);
    }
    // Whether the first paragraph begins a page is decided before the range, so neither the
    // passage nor the tail may change it.
    passage.front().format.begins_page = paragraph(first).format.begins_page;
    return {first, last - first + 1, std::move(passage)};
}

Splice Story::restyling(WsTextRange range, const std::function<void(Style&)>& change) const {
    Passage changed;
    for (Paragraph& old : passage(range)) {
        // `change` runs for the mark and then for every run, so it mustn't depend on how often it
        // is called.
        change(old.mark);
        Paragraph& made = changed.emplace_back(old.format, old.mark);
        for (Run& run : old.runs) {
            change(run.style);
            made.append(std::move(run));
        }
    }
    return replacing(range, std::move(changed));
}

// A range that ends where a paragraph begins leaves that one alone.
Splice Story::reformatting(WsTextRange range, const std::function<void(Format&)>& change) const {
    const size_t first = paragraph_at(range.from);
    // If the second paragraph begins at 6, a range from 0 to 6 is looked up at 5 and takes in one
    // paragraph. An empty range isn't moved back, so it gets the paragraph it is in.
    Splice splice = {first, paragraph_at(range.to - !range.empty()) - first + 1, {}};
    for (const Block& block : std::span(blocks_).subspan(first, splice.count))
        change(splice.paragraphs.emplace_back(block.paragraph).format);
    return splice;
}

// --- Lines -------------------------------------------------------------------------------------------------

void Story::break_lines(Block& block) {
    // This adds to the totals, so the block's former extent must be gone from them: apply
    // subtracts it, and set_column starts from zero.
    screen_.break_lines(block.paragraph, block.screen, column_width_, wraps_);
    total_ = total_ + block.extent();
    widest_ = std::max(widest_, block.screen.widest);
}

void Story::set_column(int32_t width, bool wraps) {
    if (width == column_width_ && wraps == wraps_)
        return;
    column_width_ = width;
    wraps_ = wraps;
    total_ = {};
    widest_ = 0;
    // The first start is zero whatever the width, and offset_of needs it to build on. The
    // paragraphs keep their measurements; just their lines are broken again.
    offsets_.resize(1);
    for (Block& block : blocks_)
        break_lines(block);
}

void Story::measure_anew() {
    // Text is measured in apply alone, so the whole text is put in place of itself. The inverse
    // isn't needed.
    apply({0, blocks_.size(), passage()});
}

WsSize Story::size() const {
    return {wraps_ ? column_width_ : std::max(widest_, column_width_), as_coordinate(total_.y)};
}

size_t Story::line_of(size_t position) const {
    const size_t index = paragraph_at(position);
    return offset_of(index).line + blocks_[index].screen.line_of(position - start_of(index));
}

size_t Story::line_at_height(int32_t y) const {
    // Above the text is its first line, and below it its last. In a paragraph with lines at 10, 30
    // and 50, a height of 35 within it gives the second.
    y = std::max(y, 0);
    const size_t index = block_with(&Offset::y, y);
    const auto& lines = blocks_[index].screen.lines;
    const auto below =
        std::ranges::upper_bound(lines, y - as_coordinate(offset_of(index).y), {}, &Setting::Line::top);
    // The space above a paragraph belongs to its first line.
    return offset_of(index).line + std::max<ptrdiff_t>(below - lines.begin(), 1) - 1;
}

Story::PlacedLine Story::placed(size_t number) const {
    // A number past the end means the last line. The base in the result is the start of the
    // paragraph, not of the line, so callers add line.from to it.
    number = std::min(number, line_count() - 1);
    const size_t index = block_with(&Offset::line, number);
    const Offset start = offset_of(index);
    const Setting::Line& line = blocks_[index].screen.lines[number - start.line];
    return {blocks_[index], line, start.position, as_coordinate(start.y + line.top)};
}

int32_t Story::top_of_line(size_t number) const {
    return placed(number).top;
}

WsTextRange Story::line(size_t number) const {
    const PlacedLine found = placed(number);
    return {found.base + found.line.from, found.base + found.line.to};
}

// Blanks may hang over the end of a wrapped line, and the caret waits for them at the edge.
WsRect Story::box_of(size_t position) const {
    const auto [block, line, base, top] = placed(line_of(position));
    return WsRect::at({std::min(block.screen.x_of(line, position - base), size().width), top},
                      {0, line.height});
}

size_t Story::position_at(WsPoint point) const {
    const PlacedLine found = placed(line_at_height(point.y));
    const auto distance = [&](size_t position) {
        return std::abs(int64_t{found.block.screen.x_of(found.line, position - found.base)} - point.x);
    };
    // Tries every caret stop of the line. Of two that are equally near, the earlier one stays.
    size_t nearest = found.base + found.line.from;
    for (size_t position = nearest, last = end_of_line(nearest); position < last;) {
        position = next(position);
        nearest = distance(position) < distance(nearest) ? position : nearest;
    }
    return nearest;
}

std::optional<size_t> Story::inset_at(WsPoint point) const {
    const auto [block, line, base, top] = placed(line_at_height(point.y));
    size_t end = 0;
    size_t position = base;
    // Two counts run side by side: cells, in which a field is as long as what it shows, and
    // positions, in which it is one. After "ab" and a field of five cells, the next run is at cell
    // 7 but at position 3.
    for (const Run& run : (block.screen.filled ? *block.screen.filled : block.paragraph).runs) {
        const size_t start = std::exchange(end, end + run.text.size());
        const int32_t left = block.screen.x_of_cell(line, start);
        const int32_t right = block.screen.x_of_cell(line, end);
        // A field can go over several lines, so just its part on this line is compared with the
        // point.
        if (run.inset && start < line.cells.to && end > line.cells.from &&
            WsRect{left, top, right, top + line.height}.contains(point))
            return position;
        position += run.inset ? 1 : run.text.size();
    }
    return std::nullopt;
}

void Story::paint(WsDc dc, WsPoint origin, WsTextRange selection, WsColor selection_color) const {
    constexpr int32_t END_WIDTH = 4; // by which the end of a paragraph shows that it is selected
    // The clip box in the story's own coordinates, so that no lines but those it touches are
    // painted.
    const WsRect seen = ws_clip_box(dc).moved(-origin);
    for (size_t number = line_at_height(seen.top), last = line_at_height(seen.bottom); number <= last;
         number++) {
        const auto [block, line, base, top] = placed(number);
        const Setting& set = block.screen;
        // Relative to the paragraph. The max prevents these unsigned numbers from wrapping round
        // where the selection begins or ends before it.
        const WsTextRange selected = {std::max(selection.from, base) - base,
                                      std::max(selection.to, base) - base};
        const size_t end = set.cell_of(selected.to);
        if (!selection.empty() && selection.to > base && set.cell_of(selected.from) <= line.cells.to &&
            end > line.cells.from) {
            // On the last line of a paragraph, a selection that goes on past the text gets a strip
            // more, which makes it visible even in an empty paragraph. The color is filled in
            // before the text, or it would cover it.
            const bool takes_end = &line == &set.lines.back() && end > line.cells.to;
            const int32_t left = set.x_of(line, selected.from);
            const int32_t right = set.x_of(line, selected.to) + (takes_end ? END_WIDTH : 0);
            ws_fill_color(dc, WsRect{left, top, right, top + line.height}.moved(origin), selection_color);
        }
        screen_.paint(dc, origin + WsPoint{0, top}, block.paragraph, set, line, selected);
    }
}

const Setting& Story::on_paper(size_t index, Typesetter& paper, WsSize room) const {
    const Block& block = blocks_[index];
    // The block keeps its measurements, even in a const story, until apply replaces it. They
    // aren't made again for another typesetter, so all calls have to bring one of the same
    // density.
    if (!block.paper)
        block.paper = paper.measure(block.paragraph);
    const bool has_picture =
        std::ranges::any_of(block.paragraph.runs, [](const Run& run) { return run.picture() != nullptr; });
    // Lines are broken again for another width, and with a picture in the paragraph also for
    // another height, as the height of the room bears on its size. That happens in place, so a
    // reference from an earlier call shows the new lines.
    if (block.paper->lines.empty() || block.paper->column_width != room.width ||
        (has_picture && block.paper->tallest != room.height))
        paper.break_lines_to_fit(block.paragraph, *block.paper, room);
    return *block.paper;
}

} // namespace rtc
