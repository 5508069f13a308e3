// A table becomes lines with tabs, and a field that isn't an input field the text that it last showed.
// Of drawings only the text boxes and images are taken, and embedded objects are left out.
#include "rtc/formats/rtc_doc_file.h"
#include "rtc/formats/rtc_formats.h"

namespace rtc {

namespace {

constexpr size_t DEEPEST_STYLE = 16; // Behind more there is a ring.
constexpr size_t DEEPEST_FIELD = 50;

// These are single units of the file's text that stand for something other than a character. The
// file's whole text is cut up by them: paragraphs() by those that end a paragraph, run() by those
// of shapes and fields.
enum TextMark : char16_t {
    PICTURE = 0x01,
    CELL_END = 0x07,
    SHAPE = 0x08,
    PAGE_END = 0x0C,
    PARAGRAPH_MARK = 0x0D,
    COLUMN_END = 0x0E,
    FIELD_BEGIN = 0x13,
    FIELD_RESULT = 0x14,
    FIELD_END = 0x15,
    FIRM_HYPHEN = 0x1E
};
// The 0 at the end is needed: find_first_of() takes the array as a string that ends there and
// would otherwise read on behind it. The same holds for MARKS_IN_TEXT.
constexpr char16_t PARAGRAPH_MARKS[] = {CELL_END, PAGE_END, PARAGRAPH_MARK, 0};
constexpr char16_t MARKS_IN_TEXT[] = {SHAPE, FIELD_BEGIN, FIELD_RESULT, FIELD_END, 0};

// What the properties are, by their codes.
enum Code : uint16_t {
    IS_DELETED = 0x0800,
    IS_BOLD = 0x0835,
    IS_ITALIC = 0x0836,
    IS_STRUCK_OUT = 0x0837,
    IS_HIDDEN = 0x083C,
    RAISING = 0x2A48,
    RAISED_BY = 0x4845,
    UNDERLINE = 0x2A3E,
    COLOR_NUMBER = 0x2A42,
    COLOR = 0x6870,
    HALF_POINTS = 0x4A43,
    CHARACTER_STYLE = 0x4A30,
    LATIN_FONT = 0x4A4F,
    ASIAN_FONT = 0x4A50,
    SYMBOL = 0x6A09,
    PICTURE_PLACE = 0x6A03,

    ENDS_ROW = 0x2417,
    ENDS_INNER_CELL = 0x244B, // of a table within another, whose cells end like paragraphs
    ENDS_INNER_ROW = 0x244C,
    ALIGNMENT = 0x2461,
    OLD_ALIGNMENT = 0x2403,
    LEFT_MARGIN = 0x845E,
    OLD_LEFT_MARGIN = 0x840F,
    RIGHT_MARGIN = 0x845D,
    OLD_RIGHT_MARGIN = 0x840E,
    INDENT = 0x8460,
    OLD_INDENT = 0x8411,
    LINE_HEIGHT = 0x6412,
    SPACE_ABOVE = 0xA413,
    SPACE_BELOW = 0xA414,
    BEGINS_PAGE = 0x2407,
    DROP_CAPITAL = 0x442C,

    SECTION_BREAK = 0x3009,
    PAPER_WIDTH = 0xB01F,
    PAPER_HEIGHT = 0xB020,
    PAPER_LEFT = 0xB021,
    PAPER_RIGHT = 0xB022,
    PAPER_TOP = 0x9023,
    PAPER_BOTTOM = 0x9024
};

// The value of COLOR_NUMBER is the index here, from 0 to 16. Both 0 and 1 give black, and so does
// a number behind the end.
constexpr uint32_t COLORS[] = {0x000000, 0x000000, 0x0000FF, 0x00FFFF, 0x00FF00, 0xFF00FF,
                               0xFF0000, 0xFFFF00, 0xFFFFFF, 0x000080, 0x008080, 0x008000,
                               0x800080, 0x800000, 0x808000, 0x808080, 0xC0C0C0};

// Units from 0xE000 to 0xF8FF are left out because symbol fonts use them, so 0xF0B7 alone doesn't
// bring in the Asian face. Halves of surrogate pairs, 0xD800 to 0xDFFF, do count as Asian.
bool is_asian(char16_t unit) {
    constexpr char16_t FIRST = 0x2E80, FIRST_PRIVATE = 0xE000, FIRST_FORM = 0xF900;
    return unit >= FIRST && (unit < FIRST_PRIVATE || unit >= FIRST_FORM);
}

// How characters look. They have a face for each kind of script.
struct Look {
    Style style;
    // run() puts it in place of the face in `style` once a stretch has an Asian character.
    std::u16string asian_face;
    bool is_hidden = false;
    bool is_deleted = false;
    int32_t raised_by = 0;           // It may be 0 in a superscript too.
    char16_t symbol = 0;             // what stands there really, if it isn't the text
    size_t picture_place = SIZE_MAX; // Nothing lies there.
};

// One value other than 0 is enough, wherever in the list it stands. Callers pass a paragraph's own
// properties, so what its style says isn't seen here.
bool has(std::string_view paragraph_properties, std::initializer_list<Code> codes) {
    return std::ranges::any_of(doc_properties(paragraph_properties), [&](const DocProperty& property) {
        return std::ranges::count(codes, property.code) && property.value != 0;
    });
}

// Turns the text and property lists of a DocFile into a Document. Each story is cut into
// paragraphs at their marks, each paragraph into stretches of one look, and each stretch at the
// marks of shapes and fields. Looks are built in layers: plain_, then the paragraph's style with
// its bases, then the stretch's own properties. Open fields are kept in fields_ and decide whether
// text goes to the passage or to a field. The file is only referred to and must outlive the
// reader.
class DocReader {
public:
    // Of the given style only the face is used, and only where the file names no usable font. The
    // rest of plain_ keeps its defaults.
    DocReader(const DocFile& file, const Style& style) : file_(file) {
        plain_.style = {.face = face(file.latin_font, style.face)};
        plain_.asian_face = face(file.asian_font, style.face);
    }

    Document read() {
        Document document(story(file_.detail), plain_.style);
        // An empty band isn't touched, so it stays as Document made it.
        if (!file_.header.empty())
            document.bands[RtcBand::Header] = story(file_.header);
        if (!file_.footer.empty())
            document.bands[RtcBand::Footer] = story(file_.footer);
        document.paper = paper();
        return document;
    }

private:
    // --- Properties ----------------------------------------------------------------------------------------

    // Some effects can also be as the style has them, or the other way round.
    static bool is_on(int32_t value, bool in_style) {
        // If the style is bold, 0x80 leaves the text bold and 0x81 makes it plain; if it isn't,
        // 0x81 makes the text bold. Other values simply mean on or off.
        constexpr int32_t AS_IN_STYLE = 0x80, UNLIKE_STYLE = 0x81;
        return value == AS_IN_STYLE ? in_style : value == UNLIKE_STYLE ? !in_style : value != 0;
    }

    // The result refers to a font of the file or to `otherwise`. A temporary passed for the latter
    // must be used up within the same expression, as SYMBOL does.
    const std::u16string& face(int32_t number, const std::u16string& otherwise) const {
        // A negative number becomes a huge index here and so gives `otherwise`.
        const auto index = static_cast<size_t>(number);
        return index < file_.fonts.size() && !file_.fonts[index].empty() ? file_.fonts[index] : otherwise;
    }

    void apply_characters(Look& look, std::string_view properties, bool are_style = false) const {
        // Taken before the list is gone through, so that two toggles of one effect in a list both
        // start from the style and don't undo each other.
        const uint32_t in_style = look.style.effects;
        const auto toggle = [&](Effect effect, int32_t value) {
            look.style.set(effect, is_on(value, in_style & effect));
        };
        for (const auto [code, value] : doc_properties(properties)) {
            switch (code) {
            case IS_BOLD: toggle(BOLD, value); break;
            case IS_ITALIC: toggle(ITALIC, value); break;
            case IS_STRUCK_OUT: toggle(STRIKEOUT, value); break;
            case IS_HIDDEN: look.is_hidden = is_on(value, look.is_hidden); break;
            case IS_DELETED: look.is_deleted = value != 0; break;
            case SYMBOL: // the number of its font, and its code there
                // The lower half is the font and the upper half the character: 0xF0E00003 is the
                // character 0xF0E0 in font 3. An unknown font gives an empty face.
                look.symbol = symbol_of(face(static_cast<uint16_t>(value), {}),
                                        static_cast<char16_t>(static_cast<uint32_t>(value) >> 16));
                break;
            // Goes through uint32_t so that a place from 0x80000000 on isn't widened as a negative
            // number.
            case PICTURE_PLACE: look.picture_place = static_cast<uint32_t>(value); break;
            case UNDERLINE: look.style.set(UNDERLINED, value != 0); break;
            case RAISING:
                // Both effects are set each time, so a value other than 1 and 2 takes away what
                // the style had raised or lowered.
                look.style.set(SUPERSCRIPT, value == 1);
                look.style.set(SUBSCRIPT, value == 2);
                break;
            // Only the lower 16 bits count, with their sign: 0xFFFA is -6, which lowers.
            // paragraph() makes an effect of it once the whole list is applied.
            case RAISED_BY: look.raised_by = static_cast<int16_t>(value); break;
            case COLOR_NUMBER:
                look.style.color =
                    ws_hex_color(static_cast<size_t>(value) < std::size(COLORS) ? COLORS[value] : 0);
                break;
            case COLOR: look.style.color = value < 0 ? 0 : value; break; // Below 0 it is the reader's own.
            case HALF_POINTS: look.style.set_size(value); break;
            case LATIN_FONT: look.style.face = face(value, look.style.face); break;
            case ASIAN_FONT: look.asian_face = face(value, look.asian_face); break;
            case CHARACTER_STYLE:
                // A style's own list may not name another style here: apply_style() would start
                // again at depth 0, and a style that names itself would never end. The Format is
                // thrown away, since a stretch of characters can't change its paragraph.
                if (Format unused; !are_style)
                    apply_style(value, look, unused);
                break;
            default: break;
            }
        }
    }

    static void apply_paragraph(Format& format, std::string_view properties) {
        constexpr RtcAlignment ALIGNMENTS[] = {RtcAlignment::Left, RtcAlignment::Center, RtcAlignment::Right};
        for (const auto [code, value] : doc_properties(properties)) {
            // Worked out for each property, though only some are distances. The lower 16 bits are
            // signed, so an indent of 0xFF38 is -200 twips, which hangs the first line out.
            const int32_t distance = from_twips(static_cast<int16_t>(value));
            switch (code) {
            case ALIGNMENT:
            case OLD_ALIGNMENT:
                // 0, 1 and 2 are left, centre and right. Anything else, negative numbers included,
                // is justified.
                format.alignment = static_cast<size_t>(value) < std::size(ALIGNMENTS) ? ALIGNMENTS[value]
                                                                                      : RtcAlignment::Justify;
                break;
            case LEFT_MARGIN:
            case OLD_LEFT_MARGIN: format.set(RtcParagraphSetting::LeftMargin, distance); break;
            case RIGHT_MARGIN:
            case OLD_RIGHT_MARGIN: format.set(RtcParagraphSetting::RightMargin, distance); break;
            case INDENT:
            case OLD_INDENT: format.set(RtcParagraphSetting::Indent, distance); break;
            // Margins and indents may be negative, but the space between paragraphs is kept from 0
            // to FARTHEST.
            case SPACE_ABOVE: format.space_above = std::clamp(distance, 0, FARTHEST); break;
            case SPACE_BELOW: format.space_below = std::clamp(distance, 0, FARTHEST); break;
            case BEGINS_PAGE: format.begins_page = value != 0; break;
            case LINE_HEIGHT: format.spacing = spacing_of(static_cast<int16_t>(value)); break;
            default: break;
            }
        }
    }

    void apply_style(size_t number, Look& look, Format& format, size_t depth = 0) const {
        // A base that isn't in the list ends the chain. A ring of bases is cut off after 17
        // styles, at depths 0 to 16.
        if (number >= file_.styles.size() || depth > DEEPEST_STYLE)
            return;
        const DocFile::Style& style = file_.styles[number];
        // The base comes first so that the style itself overrides it, and so that values like
        // "unlike the style" are compared with the base's look.
        apply_style(style.base, look, format, depth + 1);
        apply_paragraph(format, style.paragraph);
        apply_characters(look, style.characters, true);
    }

    Paper paper() const {
        constexpr int32_t WIDTH = 8500, HEIGHT = 11000,
                          SIDES = 1250; // what holds unless the file says otherwise
        Paper paper = {{WIDTH, HEIGHT}, {SIDES, INCH, SIDES, INCH}};
        // A Document has one paper, so the first section's is used for the whole text.
        for (const auto [code, value] : doc_properties(file_.section_properties(0))) {
            const int32_t distance = from_twips(static_cast<int16_t>(value));
            const int32_t size = std::clamp(distance, Paper::SMALLEST, FARTHEST);
            // A margin may be given as a negative number; its size is what counts.
            const int32_t margin = std::clamp(std::abs(distance), 0, FARTHEST);
            switch (code) {
            case PAPER_WIDTH: paper.size.width = size; break;
            case PAPER_HEIGHT: paper.size.height = size; break;
            case PAPER_LEFT: paper.margins.left = margin; break;
            case PAPER_RIGHT: paper.margins.right = margin; break;
            case PAPER_TOP: paper.margins.top = margin; break;
            case PAPER_BOTTOM: paper.margins.bottom = margin; break;
            default: break;
            }
        }
        return paper;
    }

    // --- Text ----------------------------------------------------------------------------------------------

    Passage story(WsTextRange range) {
        // This begins with an empty paragraph, which the first text fills. As each mark opens
        // another, the last mark leaves one too many, and drop_last_end() takes it away.
        Passage passage = passage_of({}, plain_.style);
        paragraphs(passage, range);
        drop_last_end(passage);
        return passage;
    }

    void paragraphs(Passage& passage, WsTextRange range) {
        for (size_t from = range.from; from < range.to;) {
            // Without a further mark find_first_of() gives npos, and the minimum ends the
            // paragraph with the range.
            const size_t end = std::min(file_.text.find_first_of(PARAGRAPH_MARKS, from), range.to);
            paragraph(passage, {from, end});
            from = end + 1;
        }
        // A field may span paragraphs, but one that is never closed must not swallow the text of
        // the next story. shapes_at() has to save its fields because of this.
        fields_.clear();
    }

    // One sign ends pages and sections. A section begins a page unless it says otherwise.
    bool ends_page(size_t position) const {
        constexpr int32_t NEW_PAGE = 2; // Below it a section begins on the same page.
        // `position` may be the length of the text: a string gives 0 there, which is no mark.
        if (file_.text[position] != PAGE_END)
            return false;
        // A sign followed by the same section, or by none, is a plain page break. Where another
        // section follows, it begins a page unless its SECTION_BREAK is 0 or 1.
        const std::optional<size_t> next = file_.section_at(position + 1);
        return !next || next == file_.section_at(position) ||
               std::ranges::none_of(doc_properties(file_.section_properties(*next)),
                                    [](const auto& property) {
                                        return property.code == SECTION_BREAK && property.value < NEW_PAGE;
                                    });
    }

    // Its mark follows the range.
    void paragraph(Passage& passage, WsTextRange range) {
        // A paragraph's properties belong to its mark. The minimum keeps the position within the
        // text when no mark follows; the text can't be empty here, as paragraphs() then calls
        // nothing.
        const DocFile::Paragraph own = file_.paragraph_at(std::min(range.to, file_.text.size() - 1));
        const bool is_cell = file_.text[range.to] == CELL_END || has(own.properties, {ENDS_INNER_CELL});
        const bool is_drop_capital = has(own.properties, {DROP_CAPITAL}); // It is lowered, but large.
        Look look = plain_;
        Format format;
        apply_style(own.style, look, format);
        apply_paragraph(format, own.properties);
        // Only an empty paragraph takes the format. The later cells of a row are added to a line
        // that has runs already, so the format of the first cell holds for the whole line.
        if (passage.back().runs.empty()) {
            // A page break may already be noted in the paragraph that the text before has opened,
            // and replacing its format would lose it.
            format.begins_page |= passage.back().format.begins_page;
            passage.back().format = format;
            passage.back().mark = look.style;
        }
        for (size_t at = range.from; at < range.to;) {
            const DocFile::Characters characters = file_.characters_at(at);
            // Each stretch starts afresh from the paragraph's look, so nothing carries over from
            // the one before. The loop relies on characters_at() giving an end behind `at`.
            Look changed = look;
            apply_characters(changed, characters.properties);
            if (changed.raised_by != 0 && !is_drop_capital)
                changed.style.set(changed.raised_by > 0 ? SUPERSCRIPT : SUBSCRIPT, true);
            const size_t end = std::min(characters.to, range.to);
            run(passage, at, std::u16string_view(file_.text).substr(at, end - at), changed);
            at = end;
        }
        // The mark of a row has the same sign as that of a cell, and only its properties tell them
        // apart. Two cells A and B with the row's mark become "A", tab, "B", tab and the end of a
        // paragraph.
        append_text(passage,
                    is_cell && !has(own.properties, {ENDS_ROW, ENDS_INNER_ROW}) ? u"\t"
                    : ends_page(range.to) ? std::u16string_view(&PAGE_BREAK, 1)
                                          : PARAGRAPH_END,
                    look.style);
    }

    // Changes the look it is given, so the caller must pass a copy made for this stretch.
    void run(Passage& passage, size_t position, std::u16string_view text, Look& look) {
        if (look.is_hidden || look.is_deleted)
            return;
        // Each unit of the stretch is replaced by the symbol. The string must live as long as
        // `text`, which then looks into it.
        const std::u16string symbols(look.symbol ? text.size() : 0, look.symbol);
        if (look.symbol)
            text = symbols;
        if (text.starts_with(PICTURE))
            picture(passage, look);
        // Kept because shown() looks up signs by this face, even when the Asian one is taken for
        // the output. One Asian character is enough to change the face of the whole stretch.
        const std::u16string face = look.style.face;
        if (std::ranges::any_of(text, is_asian))
            look.style.face = look.asian_face;
        while (!text.empty()) {
            const size_t mark = std::min(text.find_first_of(MARKS_IN_TEXT), text.size());
            put(passage, shown(text.substr(0, mark), face), look.style);
            if (text.substr(mark).starts_with(SHAPE))
                shapes_at(passage, position + mark, look.style);
            else if (mark < text.size())
                field_mark(passage, text[mark], look.style);
            // The position keeps step with what is cut off, since shapes are found by their place
            // in the file's text. With "ab", SHAPE, "cd" from 10 on, the shape is looked up at 12
            // and "cd" starts at 13.
            position += mark + 1;
            text.remove_prefix(std::min(mark + 1, text.size()));
        }
    }

    void picture(Passage& passage, const Look& look) {
        // A field that keeps its text has no room for images.
        if (!keeper())
            put_image(passage, file_.image_at(look.picture_place), look.style);
    }

    void put_image(Passage& passage, const DocFile::Image& image, const Style& style) {
        std::optional<Picture> picture = Picture::from_bytes(std::string(image.file));
        if (!picture)
            return;
        picture->fit({from_twips(image.size.width), from_twips(image.size.height)});
        passage.back().append(Run(std::move(*picture), style));
    }

    // A text box becomes paragraphs of its own, behind which those round it go on. In a box lie no others.
    void shapes_at(Passage& passage, size_t position, const Style& style) {
        // Leaving out shapes within a box also ends the recursion through paragraphs(), which
        // would otherwise go on forever if a box lay in its own text.
        if (keeper() || is_in_box_)
            return;
        is_in_box_ = true;
        const std::vector<OpenField> fields_around = fields_;
        for (auto [shape, end] = file_.shapes.equal_range(position); shape != end; ++shape) {
            put_image(passage, shape->second.image, style);
            if (shape->second.text.empty())
                continue;
            const Format around = passage.back().format;
            // The box begins a paragraph of its own unless the current one is still empty.
            if (!passage.back().runs.empty())
                append_text(passage, PARAGRAPH_END, style);
            paragraphs(passage, shape->second.text);
            // The paragraph left open behind the box goes on with the format from before it.
            // Whether it begins a page is its own matter: taking that over as well would repeat
            // the break before the box.
            const bool begins_page = passage.back().format.begins_page;
            passage.back().format = around;
            passage.back().format.begins_page = begins_page;
            passage.back().mark = style;
        }
        fields_ = fields_around;
        is_in_box_ = false;
    }

    // Signs of symbol fonts can be written as letters for private use.
    static std::u16string shown(std::u16string_view text, std::u16string_view face) {
        constexpr char16_t FIRST_SIGN = 0xF020, LAST_SIGN = 0xF0FF;
        // Each unit is replaced by exactly one other, so the length stays the same.
        std::u16string result(text);
        for (char16_t& unit : result)
            unit = unit == COLUMN_END                        ? u'\n'
                   : unit == FIRM_HYPHEN                     ? u'\u2011'
                   : unit >= FIRST_SIGN && unit <= LAST_SIGN ? symbol_of(face, unit)
                                                             : unit;
        return result;
    }

    // --- Fields --------------------------------------------------------------------------------------------

    struct OpenField {
        std::u16string instruction = {};
        // Unset while the instruction is read, then true if the result is kept for an inset, or
        // false if the result is ordinary text that goes to whatever lies around the field.
        std::optional<bool> becomes_inset = {}; // It is known from the result on.
        std::u16string result = {};
    };

    // Within fields, the innermost that keeps its text has it. Null stands for the document.
    std::u16string* keeper() {
        // Goes from the innermost field outwards. A field within another's instruction thus adds
        // its shown text to that instruction. The pointer holds only until fields_ changes.
        for (size_t index = fields_.size(); index-- > 0;) {
            OpenField& field = fields_[index];
            if (!field.becomes_inset)
                return &field.instruction;
            if (*field.becomes_inset)
                return &field.result;
        }
        return nullptr;
    }

    void put(Passage& passage, std::u16string_view text, const Style& style) {
        std::u16string* kept = keeper();
        if (!kept)
            return append_text(passage, text, style);
        *kept += text;
        std::ranges::replace(*kept, LINE_BREAK, u'\n');
    }

    void field_mark(Passage& passage, char16_t mark, const Style& style) {
        if (mark == FIELD_BEGIN && fields_.size() < DEEPEST_FIELD)
            fields_.emplace_back();
        if (mark == FIELD_BEGIN || fields_.empty())
            return;
        if (mark == FIELD_RESULT) {
            // Asked with the instruction alone, just to learn whether there will be an inset; the
            // inset itself is made at the end of the field, when its result is known.
            fields_.back().becomes_inset = inset_of(fields_.back().instruction).has_value();
            return;
        }
        const OpenField ended = std::move(fields_.back());
        // The field must be gone before keeper() and put() are called, or its text would go back
        // into the field itself. For "PAGE" with the result "3", the first mark opens the field,
        // the second finds that it becomes an inset, and the last puts a page number showing "3".
        fields_.pop_back();
        std::optional<Inset> inset = inset_of(ended.instruction, ended.result);
        if (inset && !keeper())
            passage.back().append(Run(std::move(*inset), style));
        else if (!ended.becomes_inset) // It had no result.
            put(passage, text_in(ended.instruction), style);
    }

    const DocFile& file_;
    Look plain_;
    std::vector<OpenField> fields_;
    bool is_in_box_ = false;
};

} // namespace

std::optional<Document> read_doc(std::string_view bytes, const Style& style) {
    // The reader refers to this file, which therefore has to stay until read() is done.
    const std::optional<DocFile> file = DocFile::from_bytes(bytes);
    return file ? std::optional(DocReader(*file, style).read()) : std::nullopt;
}

} // namespace rtc
