// Unknown words are ignored, and the groups that hold nothing for us are skipped whole. A table becomes lines
// with tabs, and a field that isn't an input field the text that it last showed.
#include "rtc/formats/rtc_formats.h"
#include "rtc/formats/rtc_rtf_tokens.h"

#include "shr/text/shr_text.h"

#include <charconv>

namespace rtc {

namespace {

// Turns the bytes of an RTF document into paragraphs with their formats and insets. The reader
// takes one token after another: bytes gather until another kind of token comes, braces save and
// restore the current group, and words change that group, add text or begin a new target. Text
// goes wherever the group's target says. Fields, pictures and shapes collect their parts outside
// the groups, since these parts stand in groups that close earlier, and a field or picture is
// finished when its own group closes. When the last brace closes, surplus paragraph ends are
// dropped and the document is handed over.
constexpr size_t DEEPEST = 100'000; // Groups lie on a list of their own.

// Older Macs have character sets and code pages of their own.
constexpr int32_t FIRST_MAC_CHARSET = 77;
constexpr uint32_t MAC_ROMAN = 10000, MAC_JAPANESE = 10001, MAC_TAIWANESE = 10002, MAC_KOREAN = 10003,
                   MAC_CHINESE = 10008;

// What the text of a group is.
enum class Target {
    Text,
    // Inner groups inherit this, and words no longer reach word(), so only the closing brace ends
    // it.
    Skipped,
    Fonts,
    Colors,
    // Text directly in the field's group is dropped. Only its instruction and its result count.
    Field,
    Instruction,
    // The result of a field that becomes an inset, kept apart from the passage until the field
    // closes.
    FieldData,
    Picture,
    // The text here is the value of the property named last, while pictures and text boxes have
    // targets of their own.
    Shape,
    ShapeProperty
};

// Documents may tell the look of Asian and of right-to-left text apart from that of all other text.
enum class Script { Western, Asian, RightToLeft };

// An empty value means that the shared style holds, which differs from 0: \ab0 turns bold off for
// this script even where \b is on.
struct OwnLook {
    std::optional<int32_t> half_points = {};
    std::optional<int32_t> bold = {};
    std::optional<int32_t> italic = {};
};

// A list only points at its array, which lives as long as the constant that the braces initialize.
// So tables belong at namespace scope and can't be put together in a function and returned.
template <class Key, class Value>
using Table = std::initializer_list<std::pair<Key, Value>>;

// Only the table decides the types, so the key may be whatever converts to them, as a
// std::u16string does to a view.
template <class Key, class Value>
std::optional<Value> look_up(const Table<Key, Value>& table, std::type_identity_t<Key> key) {
    const auto row = std::ranges::find(table, key, &std::pair<Key, Value>::first);
    return row == table.end() ? std::nullopt : std::optional(row->second);
}

// clang-format off
const Table<std::string_view, Target> TARGETS = {
    {"fonttbl", Target::Fonts}, {"colortbl", Target::Colors}, {"field", Target::Field},
    {"fldinst", Target::Instruction}, {"pict", Target::Picture}, {"stylesheet", Target::Skipped},
    {"info", Target::Skipped}, {"objdata", Target::Skipped}, {"footnote", Target::Skipped},
    {"shpinst", Target::Shape}, {"sn", Target::ShapeProperty}, {"shprslt", Target::Skipped},
    {"annotation", Target::Skipped}, {"nonshppict", Target::Skipped}, {"headerf", Target::Skipped}, {"headerl", Target::Skipped},
    {"footerf", Target::Skipped}, {"footerl", Target::Skipped}, {"xe", Target::Skipped}, {"tc", Target::Skipped},
    {"nonesttables", Target::Skipped},
};
// Programs that don't know these may skip their groups.
constexpr std::string_view OPTIONAL_TARGETS[] = {"fldinst", "shppict", "shpinst", "nesttableprops"};
// These change only the band, so their text takes the same way as that of the body.
const Table<std::string_view, RtcBand> MARGIN_BANDS = {
    {"header", RtcBand::Header}, {"headerr", RtcBand::Header},
    {"footer", RtcBand::Footer}, {"footerr", RtcBand::Footer},
};
// Each cell ends with a tab, the last one too: a row of the cells a and b becomes a, tab, b, tab
// and a paragraph end.
const Table<std::string_view, std::u16string_view> CHARACTERS = {
    {"par", PARAGRAPH_END}, {"line", {&LINE_BREAK, 1}}, {"row", PARAGRAPH_END}, {"page", {&PAGE_BREAK, 1}},
    {"column", PARAGRAPH_END},
    {"tab", u"\t"}, {"cell", u"\t"}, {"nestcell", u"\t"}, {"nestrow", PARAGRAPH_END}, {"~", u"\u00A0"}, {"_", u"\u2011"}, {"emdash", u"—"}, {"endash", u"–"},
    {"bullet", u"•"}, {"lquote", u"‘"}, {"rquote", u"’"}, {"ldblquote", u"“"}, {"rdblquote", u"”"},
};
const Table<std::string_view, Effect> EFFECTS = {
    {"b", BOLD}, {"i", ITALIC}, {"strike", STRIKEOUT}, {"sub", SUBSCRIPT}, {"super", SUPERSCRIPT},
    {"ul", UNDERLINED}, {"uld", UNDERLINED}, {"uldb", UNDERLINED}, {"ulw", UNDERLINED},
};
const Table<std::string_view, Effect> RAISINGS = {{"dn", SUBSCRIPT}, {"up", SUPERSCRIPT}}; // by a distance
const Table<std::string_view, Script> SCRIPTS = {
    {"loch", Script::Western}, {"hich", Script::Western}, {"ltrch", Script::Western},
    {"dbch", Script::Asian}, {"rtlch", Script::RightToLeft},
};
// With an "a" before them these hold only for the script that was named last.
const Table<std::string_view, std::optional<int32_t> OwnLook::*> OWN_LOOKS = {
    {"fs", &OwnLook::half_points}, {"b", &OwnLook::bold}, {"i", &OwnLook::italic},
};
const Table<std::string_view, RtcAlignment> ALIGNMENTS = {
    {"ql", RtcAlignment::Left}, {"qr", RtcAlignment::Right}, {"qc", RtcAlignment::Center},
    {"qj", RtcAlignment::Justify},
};
const Table<std::string_view, RtcParagraphSetting> SETTINGS = {
    {"fi", RtcParagraphSetting::Indent}, {"li", RtcParagraphSetting::LeftMargin},
    {"ri", RtcParagraphSetting::RightMargin},
};
const Table<std::string_view, int32_t Format::*> SPACES = {
    {"sb", &Format::space_above}, {"sa", &Format::space_below},
};
const Table<std::string_view, int32_t WsRect::*> MARGINS = {
    {"margl", &WsRect::left}, {"margt", &WsRect::top}, {"margr", &WsRect::right}, {"margb", &WsRect::bottom},
};
const Table<std::string_view, int32_t WsRect::*> SHAPE_SIDES = {
    {"shpleft", &WsRect::left}, {"shptop", &WsRect::top}, {"shpright", &WsRect::right}, {"shpbottom", &WsRect::bottom},
};
const Table<std::string_view, int32_t WsRect::*> CROPPED_SIDES = {
    {"piccropl", &WsRect::left}, {"piccropt", &WsRect::top}, {"piccropr", &WsRect::right}, {"piccropb", &WsRect::bottom},
};
// The keys are wide because the property's name is collected by text().
const Table<std::u16string_view, int32_t WsRect::*> HIDDEN_SIDES = {
    {u"cropFromLeft", &WsRect::left}, {u"cropFromTop", &WsRect::top}, {u"cropFromRight", &WsRect::right},
    {u"cropFromBottom", &WsRect::bottom},
};
const Table<std::string_view, uint32_t> CHARACTER_SETS = {{"mac", MAC_ROMAN}, {"pc", 437}, {"pca", 850}};
// The Mac sets follow one another but their code pages don't, so each needs a row: 79 means 10003,
// but 81 means 10002.
const Table<int32_t, uint32_t> CODE_PAGES = {
    {ANSI_CHARSET, WESTERN_CODE_PAGE}, {SYMBOL_CHARSET, WESTERN_CODE_PAGE}, {SHIFTJIS_CHARSET, 932}, {HANGUL_CHARSET, 949}, {GB2312_CHARSET, 936},
    {CHINESEBIG5_CHARSET, 950}, {GREEK_CHARSET, 1253}, {TURKISH_CHARSET, 1254}, {HEBREW_CHARSET, 1255},
    {ARABIC_CHARSET, 1256}, {RUSSIAN_CHARSET, 1251}, {THAI_CHARSET, 874}, {EASTEUROPE_CHARSET, 1250},
    {FIRST_MAC_CHARSET, MAC_ROMAN}, {FIRST_MAC_CHARSET + 1, MAC_JAPANESE}, {FIRST_MAC_CHARSET + 2, MAC_KOREAN},
    {FIRST_MAC_CHARSET + 3, MAC_CHINESE}, {FIRST_MAC_CHARSET + 4, MAC_TAIWANESE},
};
// clang-format on

class RtfReader {
public:
    // The last paragraph of a band is taken without asking whether there is one, so the document
    // must begin with an empty one.
    RtfReader(const Style& style, RtfKind kind)
        : plain_(style), kind_(kind), document_(passage_of({}, style), style), group_{style} {}

    // Gives nothing without the mark at the start, when no token can be taken or when the groups
    // lie too deep. What follows the brace that closes the first group isn't read.
    std::optional<Document> read(std::string_view bytes) {
        if (!bytes.starts_with(RTF_MARK))
            return std::nullopt;
        // The list of outer groups is also empty before the first brace, so the loop may ask for
        // it only after a token.
        do {
            const std::optional<RtfToken> token = take_rtf_token(bytes);
            if (!token || outer_.size() > DEEPEST)
                return std::nullopt;
            take(*token);
        } while (!outer_.empty());

        // In a file, a \par right before the last brace ends the last paragraph and doesn't open
        // an empty one. A \pard behind it shows that an empty one is meant, and then the end
        // stays. Headers and footers lose theirs in either case.
        for (const RtcBand band : BANDS) {
            if (band != RtcBand::Detail || (kind_ == RtfKind::File && !has_opened_last_))
                drop_last_end(document_.bands[band]);
        }
        // The document is moved out, so a reader can read only once.
        return std::move(document_);
    }

private:
    // All that a closing brace must undo belongs in here: an opening brace saves a copy, and the
    // inner group goes on with the same values.
    struct Group {
        Style style;
        Format format = {};
        Target target = Target::Text;
        RtcBand band = RtcBand::Detail;
        // In the font table this is the entry that is being described, elsewhere the font of the
        // text.
        int32_t font = 0;
        int32_t stand_ins = 1;              // the characters behind a \u that are for readers without it
        bool is_hidden = false;             // text that its writer doesn't show either
        WsRect shape = {};                  // round which the text flows, or lies
        std::optional<Effect> raising = {}; // by a distance, the end of which doesn't end \super
        bool is_drop_capital = false;       // It is lowered, but large.
        Script script = Script::Western;
        OwnLook asian = {};
        OwnLook right_to_left = {};

        // Western text has no look of its own, as the style itself holds it. The pointer leads
        // into this group, so it mustn't be kept beyond a brace.
        OwnLook* own_look() {
            return script == Script::Western ? nullptr : script == Script::Asian ? &asian : &right_to_left;
        }
    };
    struct Font {
        std::u16string face;
        // Without one the document's code page holds.
        std::optional<uint32_t> code_page;
        bool has_symbols = false;
    };
    struct PendingPicture {
        std::string bytes;
        // They are decoded only at the end, because a word or brace may part the two digits of a
        // byte.
        std::string digits;
        WsSize size;
        WsSize percent = {100, 100};
        WsRect cropped = {}; // in the units of the size
    };

    // --- Tokens and groups ---------------------------------------------------------------------------------

    void take(const RtfToken& token) {
        // The star counts only right behind an opening brace, so each token notes whether it was
        // one.
        const bool is_first = std::exchange(is_group_new_, token.kind == RtfToken::Open);
        const bool is_brace = token.kind == RtfToken::Open || token.kind == RtfToken::Close;
        if (!is_brace && to_skip_ > 0) {
            to_skip_--;
            return;
        }
        if (token.kind == RtfToken::Byte) {
            bytes_ += static_cast<char>(*token.number);
            return;
        }
        // The waiting bytes belong to the font and target that held when they came, so they must
        // go out before this token changes either.
        flush_bytes();
        to_skip_ = 0;
        // In {\*\generator the star sets the flag, and the next word finds it set. That word isn't
        // among the optional targets, so its group is skipped, while \fldinst goes on to word().
        const bool is_optional = // A star elsewhere in a group says nothing.
            std::exchange(after_star_, is_first && token.kind == RtfToken::Word && token.text == "*");
        if (token.kind == RtfToken::Open)
            outer_.push_back(group_);
        else if (token.kind == RtfToken::Close)
            close_group();
        else if (token.kind == RtfToken::Binary)
            picture_.bytes = token.text;
        else if (is_optional && !std::ranges::count(OPTIONAL_TARGETS, token.text))
            group_.target = Target::Skipped;
        else if (group_.target != Target::Skipped)
            word(token.text, token.number);
    }

    // What ends the document tells how its last paragraph looks, even when no text does.
    void close_group() {
        // This must happen while the group still holds the format, before the outer one takes its
        // place.
        if (outer_.size() == 1 && has_opened_last_ && document_.bands[group_.band].back().runs.empty())
            passage();
        // A group within a picture or field may have the same target. Comparing with the group
        // around it makes only the outermost finish the thing, and what is finished then lands in
        // the surrounding target.
        const Group closed = std::exchange(group_, std::move(outer_.back()));
        outer_.pop_back();
        if (closed.target == Target::Picture && group_.target != Target::Picture)
            finish_picture();
        else if (closed.target == Target::Field && group_.target != Target::Field)
            finish_field();
        else if (closed.target == Target::Fonts && group_.target != Target::Fonts)
            choose_font(default_font_);
        else if (closed.target == Target::Text && group_.target == Target::Shape)
            part_text_box();
    }

    // A text box becomes paragraphs of its own.
    void part_text_box() {
        // With the shape's target, text() would take the paragraph end for the value of a
        // property.
        const Target around = std::exchange(group_.target, Target::Text);
        // A paragraph without content can serve for what comes next, so no empty one arises when
        // the box ended with \par.
        if (!document_.bands[group_.band].back().runs.empty())
            text(std::u16string(PARAGRAPH_END));
        group_.target = around;
    }

    void begin(Target target) {
        if (target == Target::Picture) {
            picture_ = {};
        } else if (target == Target::Field) {
            instruction_.clear();
            field_data_.clear();
        } else if (target == Target::ShapeProperty) {
            // The name outlasts its group, as the value comes in a later one: pib must still be
            // known when its \pict begins.
            shape_property_.clear();
        } else if (target == Target::Shape) {
            hidden_ = {};
        }
        // Shapes have pictures for their surface too.
        const bool is_surface =
            target == Target::Picture && group_.target == Target::Shape && shape_property_ != u"pib";
        group_.target = is_surface ? Target::Skipped : target;
    }

    // --- Content -------------------------------------------------------------------------------------------

    // Bytes wait until all of a character's are there.
    void flush_bytes() {
        // Both bytes of \'82\'a0 arrive here together and give one letter in code page 932.
        const std::string bytes = std::exchange(bytes_, {});
        if (bytes.empty() || group_.target == Target::Skipped)
            return;
        if (group_.target == Target::Picture)
            picture_.digits += bytes;
        else
            text(shr_to_wide(bytes, fonts_[group_.font].code_page.value_or(code_page_)));
    }

    // Writes the current format to the band's last paragraph. As this happens with each addition,
    // the format that holds at the paragraph's end wins, even if its words came after the text.
    Passage& passage() {
        Passage& band = document_.bands[group_.band];
        // A section's break is set on the paragraph itself and the group knows nothing of it, so
        // it has to survive the new format.
        const bool begins_page = band.back().format.begins_page;
        band.back().format =
            after_line_break_[group_.band] ? group_.format.after_line_break() : group_.format;
        band.back().format.begins_page |= begins_page;
        band.back().mark = group_.style;
        return band;
    }

    // Takes either decoded bytes or the characters of one word. Breaks therefore come as pieces of
    // their own and can be told by their start.
    void text(std::u16string units) {
        switch (group_.target) {
        case Target::Text:
            if (fonts_[group_.font].has_symbols)
                std::ranges::transform(units, units.begin(), [&](char16_t unit) {
                    return symbol_of(fonts_[group_.font].face, unit);
                });
            if (!group_.is_hidden) {
                // The format is written before the text is added, so a paragraph end leaves it on
                // the paragraph that it ends.
                append_text(passage(), units, style_of_text());
                if (units == PARAGRAPH_END || units.starts_with(LINE_BREAK) ||
                    units.starts_with(PAGE_BREAK)) {
                    // These hold for the paragraph that has just begun, so they change only after
                    // the break is added.
                    after_line_break_[group_.band] = units.starts_with(LINE_BREAK);
                    has_opened_last_ = false;
                }
            }
            break;
        case Target::Instruction:
            // Until the instruction has more than blanks, each piece sets the look anew, so it is
            // that of the first piece that says something.
            if (instruction_.find_first_not_of(u' ') == instruction_.npos)
                field_style_ = style_of_text();
            instruction_ += units;
            break;
        case Target::FieldData:
            // The result comes after the instruction, so its look replaces the instruction's.
            if (field_data_.empty())
                field_style_ = style_of_text();
            field_data_ += units.starts_with(LINE_BREAK) ? PARAGRAPH_END : std::u16string_view(units);
            break;
        case Target::ShapeProperty: shape_property_ += units; break;
        case Target::Shape: // This is the value of the property.
            if (const auto side = look_up(HIDDEN_SIDES, shape_property_)) {
                const std::string digits = shr_to_utf8(units);
                // The second star takes the member pointer out of the optional. A value that isn't
                // a number leaves the side as it was.
                std::from_chars(digits.data(), digits.data() + digits.size(), hidden_.**side);
            }
            break;
        case Target::Fonts: name_font(units); break;
        case Target::Colors:
            // A semicolon ends each color, also one without words, which becomes 0. So ;\red255;
            // gives two entries, and \cf1 finds the red one.
            for (auto count = std::ranges::count(units, u';'); count > 0; count--)
                colors_.push_back(std::exchange(color_, 0));
            break;
        default: break;
        }
    }

    // The script's own look comes last and replaces size, bold and italic only where it has a
    // value.
    Style style_of_text() {
        Style style = group_.style;
        if (group_.raising && !group_.is_drop_capital)
            style.set(*group_.raising, true);
        if (const OwnLook* own = group_.own_look()) {
            style.set_size(own->half_points.value_or(style.half_points));
            style.set(BOLD, own->bold.value_or(style.effects & BOLD) != 0);
            style.set(ITALIC, own->italic.value_or(style.effects & ITALIC) != 0);
        }
        return style;
    }

    void name_font(std::u16string_view units) {
        constexpr size_t LONGEST = std::size(WsLogFont{}.face_name) - 1;
        std::u16string& face = fonts_[group_.font].face;
        // A name may come in several pieces. The face never grows beyond the longest, so the
        // difference can't fall below zero.
        face += units.substr(0, std::min(units.find(u';'), LONGEST - face.size()));
    }

    void add_inset(Inset inset, const Style& style) {
        // A shape counts as well, since its picture stands in the shape's group without a text
        // target.
        if ((group_.target == Target::Text || group_.target == Target::Shape) && !group_.is_hidden)
            passage().back().append(Run(std::move(inset), style));
    }

    // It looks like the text that it shows, or without any like its instruction, as AbiWord writes it.
    void finish_field() {
        // Other fields give no inset here, and their result is already in the passage as plain
        // text.
        if (auto inset = inset_of(std::exchange(instruction_, {}), std::exchange(field_data_, {})))
            add_inset(std::move(*inset), field_style_);
    }

    // One of a kind that can't be shown is left out.
    void finish_picture() {
        PendingPicture pending = std::exchange(picture_, {});
        std::erase(pending.digits, ' ');
        // Two digits make a byte, and an odd one at the end is left out: 89504 gives 89 and 50.
        for (size_t index = 0; index + 1 < pending.digits.size(); index += 2) {
            uint8_t byte = 0;
            std::from_chars(&pending.digits[index], &pending.digits[index] + 2, byte, 16);
            pending.bytes += static_cast<char>(byte);
        }
        std::optional<Picture> picture = Picture::from_bytes(std::move(pending.bytes));
        if (!picture)
            return;
        const WsSize size = pending.size.empty() ? picture->size : pending.size;
        const WsSize shape = group_.target == Target::Shape ? group_.shape.size() : WsSize{};
        WsSize shown = {rescale(size.width, 100, pending.percent.width),
                        rescale(size.height, 100, pending.percent.height)};
        // The shape's size is that of the part that shows, so the whole picture is worked out from
        // what is cropped. The shape's own cropping goes before the picture's.
        if (!shape.empty())
            shown = hidden_ == WsRect{} ? uncropped_size(shape, pending.cropped, size)
                                        : uncropped_size(shape, hidden_);
        // A scale of 0 or a negative size would leave nothing to show.
        picture->fit({std::max(shown.width, 1), std::max(shown.height, 1)});
        add_inset(std::move(*picture), group_.style);
    }

    // It holds for the paragraph that no text has begun yet.
    void set_page_break(bool begins_page) {
        // Writing to the paragraph instead of the group lets \sbknone take back what \sect has
        // just set, as long as no text came between.
        Paragraph& last = document_.bands[RtcBand::Detail].back();
        if (last.runs.empty())
            last.format.begins_page = begins_page;
    }

    // --- Words ---------------------------------------------------------------------------------------------

    void script_word(std::string_view name, std::optional<int32_t> number) {
        // The script stays until another is named, so \rtlch\afs24 sets 24 half points for
        // right-to-left text alone.
        group_.script = look_up(SCRIPTS, name).value_or(group_.script);
        OwnLook* own = group_.own_look();
        if (name == "plain")
            group_.asian = group_.right_to_left = {};
        else if (const auto shared = look_up(OWN_LOOKS, name); shared && own)
            (own->**shared).reset();
        else if (const auto part = name.starts_with('a') ? look_up(OWN_LOOKS, name.substr(1)) : std::nullopt;
                 part && own)
            own->** part = number.value_or(1);
    }

    // The order matters: characters, effects and new targets work in each target that isn't
    // skipped, and only what is left goes to the handler of the current one.
    void word(std::string_view name, std::optional<int32_t> number) {
        const int32_t value = number.value_or(0);
        script_word(name, number);
        if (const auto characters = look_up(CHARACTERS, name)) {
            text(std::u16string(*characters));
        } else if (const auto effect = look_up(EFFECTS, name)) {
            // A missing number isn't equal to 0, so \b turns the effect on and only \b0 turns it
            // off.
            group_.style.set(*effect, number != 0);
        } else if (const auto raising = look_up(RAISINGS, name)) {
            group_.raising = number == 0 ? std::nullopt : raising;
        } else if (const auto target = look_up(TARGETS, name)) {
            begin(*target);
        } else if (const auto band = look_up(MARGIN_BANDS, name)) {
            group_.band = *band;
        } else if (name == "fldrslt") {
            // The instruction's group has closed by now, so it is complete. If it holds text of
            // its own, that is taken and the result skipped.
            const std::u16string own_text = text_in(instruction_);
            group_.target = inset_of(instruction_) ? Target::FieldData : Target::Text;
            if (!own_text.empty()) {
                text(own_text);
                group_.target = Target::Skipped;
            }
        } else if (name == "shptxt") {
            // This comes before the change of target and parts the box from what stands before it.
            // When the group closes, close_group() does the same for what follows.
            part_text_box();
            group_.target = Target::Text;
        } else if (name == "chpgn") {
            add_inset(PageNumber(), style_of_text());
        } else if (name == "sect") { // It begins a page unless one of the next words says otherwise.
            // The paragraph has to end first, so that the break falls on the new one.
            text(std::u16string(PARAGRAPH_END));
            set_page_break(true);
        } else if (name == "sbknone" || name == "sbkcol") {
            set_page_break(false);
        } else if (name == "u") {
            // Numbers above 32767 are written as negative ones, and the cast brings them back:
            // -4051 becomes F02D. A letter beyond 16 bits comes as two such words.
            text(std::u16string(1, static_cast<char16_t>(value)));
            to_skip_ = group_.stand_ins;
        } else if (name == "v" || name == "deleted") {
            group_.is_hidden = number != 0;
        } else if (name == "uc") {
            group_.stand_ins = value;
        } else if (group_.target == Target::Picture) {
            picture_word(name, value);
        } else if (group_.target == Target::Shape) {
            shape_word(name, value);
        } else if (group_.target == Target::Fonts || group_.target == Target::Colors) {
            table_word(name, value);
        } else {
            // Only the end of a paragraph or a line or page break clears this, so later words
            // can't undo a \pard.
            has_opened_last_ |= name == "pard";
            style_word(name, value);
            format_word(name, value);
            document_word(name, value);
        }
    }

    // What lies behind the text would push it away here.
    void shape_word(std::string_view name, int32_t value) {
        if (const auto side = look_up(SHAPE_SIDES, name))
            group_.shape.** side = std::clamp(from_twips(value), -FARTHEST, FARTHEST);
        else if (name == "shpfblwtxt")
            group_.is_hidden |= value != 0;
    }

    void picture_word(std::string_view name, int32_t value) {
        if (name == "picwgoal" || name == "pichgoal")
            (name == "picwgoal" ? picture_.size.width : picture_.size.height) = from_twips(value);
        else if (name == "picscalex" || name == "picscaley")
            (name == "picscalex" ? picture_.percent.width : picture_.percent.height) = value;
        else if (const auto side = look_up(CROPPED_SIDES, name))
            picture_.cropped.** side = from_twips(value);
    }

    void table_word(std::string_view name, int32_t value) {
        const auto part = static_cast<uint8_t>(value);
        if (name == "f")
            group_.font = value;
        else if (name == "fcharset")
            fonts_[group_.font] = {fonts_[group_.font].face, look_up(CODE_PAGES, value),
                                   value == SYMBOL_CHARSET};
        else
            color_ |= ws_rgb(name == "red" ? part : 0, name == "green" ? part : 0, name == "blue" ? part : 0);
    }

    void choose_font(int32_t number) {
        group_.font = number;
        // A number that the table lacks creates an empty entry, which gets the plain face and the
        // document's code page.
        group_.style.face = fonts_[number].face.empty() ? plain_.face : fonts_[number].face;
    }

    void style_word(std::string_view name, int32_t value) {
        Style& style = group_.style;
        if (name == "plain") {
            group_.is_hidden = false;
            group_.raising.reset();
            // Only the size comes from the plain style here. The font must be chosen afterwards,
            // as the new style would wipe out its face.
            style = {.half_points = plain_.half_points};
            choose_font(default_font_);
        } else if (name == "f") {
            choose_font(value);
        } else if (name == "fs") {
            style.set_size(value);
        } else if (name == "cf") {
            // A negative number becomes a huge one by the cast, so one comparison covers both
            // ends.
            style.color = static_cast<size_t>(value) < colors_.size() ? colors_[value] : plain_.color;
        } else if (name == "ulnone") {
            style.effects &= ~UNDERLINED;
        } else if (name == "nosupersub") {
            style.effects &= ~(SUBSCRIPT | SUPERSCRIPT);
        }
    }

    void format_word(std::string_view name, int32_t value) {
        Format& format = group_.format;
        if (name == "pard" || name == "dropcapli")
            group_.is_drop_capital = name == "dropcapli";
        if (name == "pard")
            format = {};
        else if (name == "pagebb")
            format.begins_page = true;
        else if (const auto alignment = look_up(ALIGNMENTS, name))
            format.alignment = *alignment;
        else if (const auto setting = look_up(SETTINGS, name))
            format.set(*setting, from_twips(value));
        else if (const auto space = look_up(SPACES, name))
            format.** space = std::clamp(from_twips(value), 0, FARTHEST);
        else if (name == "sl")
            format.spacing = spacing_of(value);
    }

    void document_word(std::string_view name, int32_t value) {
        const auto paper = [&]() -> Paper& {
            // The paper exists only once a word tells something of it, so a document that says
            // nothing leaves it as it was.
            return document_.paper ? *document_.paper : document_.paper.emplace();
        };
        if (const auto code_page = look_up(CHARACTER_SETS, name))
            code_page_ = *code_page;
        else if (name == "ansicpg")
            code_page_ = shr_bytes_to_wide("a", value) ? value : WESTERN_CODE_PAGE;
        else if (name == "deff")
            group_.font = default_font_ = value;
        else if (name == "paperw" || name == "paperh")
            (name == "paperw" ? paper().size.width : paper().size.height) =
                std::clamp(from_twips(value), Paper::SMALLEST, FARTHEST);
        else if (const auto side = look_up(MARGINS, name))
            paper().margins.** side = std::clamp(from_twips(value), 0, FARTHEST);
    }

    const Style plain_;
    const RtfKind kind_;
    Document document_;
    ByBand<bool> after_line_break_ = {}; // where the band's last paragraph begins
    bool has_opened_last_ = false;       // The last paragraph has a format of its own, if no text.
    Group group_;
    // Its size is the depth of the current group, and it is empty again once the document has
    // closed.
    std::vector<Group> outer_;

    std::string bytes_;
    int32_t to_skip_ = 0;
    bool is_group_new_ = false; // Nothing stands in it yet.
    bool after_star_ = false;

    uint32_t code_page_ = unnamed_code_page();
    int32_t default_font_ = 0;
    // Looking up a number with brackets adds an entry, so no font has to be declared before it is
    // used.
    std::map<int32_t, Font> fonts_;
    std::vector<WsColor> colors_;
    // The color that is being put together, which goes back to 0 at each semicolon.
    WsColor color_ = 0;

    std::u16string instruction_;
    std::u16string field_data_;
    Style field_style_;
    std::u16string shape_property_; // the name of the one that is being read
    WsRect hidden_ = {};            // of the shape's picture, as uncropped_size takes it
    PendingPicture picture_;
};

} // namespace

// Each call has a reader of its own, so nothing of one document reaches the next. The style serves
// where the document names no font, size or color.
std::optional<Document> read_rtf(std::string_view bytes, const Style& style, RtfKind kind) {
    return RtfReader(style, kind).read(bytes);
}

} // namespace rtc
