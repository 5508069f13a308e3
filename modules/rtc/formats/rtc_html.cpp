/*
 * Turns a web page into a document's passage, and a passage into a page. Reading makes two passes
 * over the parser's tokens: the first gathers the style sheets, the second keeps a stack of
 * scopes, pushed at an opening tag as a copy of the one around it and popped at the closing tag.
 * The text takes its style and format from the top scope. Paragraph ends within table cells,
 * blanks and list marks are held back until content follows, so that nested or empty elements
 * leave no stray ones. Writing needs no such state but the space below the paragraph before, as
 * the look stands in the elements themselves.
 */
#include "rtc/formats/rtc_formats.h"

#include "rtc/formats/rtc_html_text.h"
#include "rtc/formats/rtc_style_sheets.h"
#include "shr/text/shr_base64.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <charconv>
#include <cmath>
#include <cstdio>

namespace rtc {

namespace {

// Of two for one effect the first is written.
constexpr std::pair<std::string_view, Effect> EFFECT_TAGS[] = {
    {"b", BOLD},          {"i", ITALIC},         {"s", STRIKEOUT},   {"sub", SUBSCRIPT},
    {"sup", SUPERSCRIPT}, {"u", UNDERLINED},     {"strong", BOLD},   {"th", BOLD},
    {"em", ITALIC},       {"strike", STRIKEOUT}, {"del", STRIKEOUT}, {"ins", UNDERLINED}};
// In the order of RtcAlignment: reading casts the index to it and writing casts it back to an
// index.
constexpr std::string_view ALIGNMENT_NAMES[] = {"left", "right", "center", "justify"};

// --- Reading -----------------------------------------------------------------------------------------------

// The first have a margin above and below, unless the page says otherwise. So have headings.
constexpr std::string_view SPACED_BLOCKS[] = {"p", "ul", "ol", "dl", "pre", "blockquote"};
// These part paragraphs but bring no margin. Cells are not among them, since tag() handles td and
// th on its own, and of a table itself the closing tag counts as a row's end.
constexpr std::string_view OTHER_BLOCKS[] = {
    "div",    "li",      "tr",      "center",   "dt",         "dd",      "hr",     "address", "article",
    "aside",  "caption", "details", "fieldset", "figcaption", "figure",  "footer", "form",    "header",
    "hgroup", "legend",  "main",    "menu",     "nav",        "section", "summary"};
// Only these add to the depth and the left margin and have an entry in lists_. An item outside
// them still gets a bullet.
constexpr std::string_view LISTS[] = {"ul", "ol"};
constexpr std::string_view HIDDEN[] = {"title", "script", "style", "object", "template"};
// Another value, such as "auto" or "avoid", takes back a break that was set earlier for the same
// element.
constexpr std::string_view PAGE_BREAKS[] = {"always", "page", "left", "right"};
constexpr std::string_view HEADINGS[] = {"h1", "h2", "h3", "h4", "h5", "h6"};
// In half points and in the order of HEADINGS: 48 for h1 is 24 pt.
constexpr int32_t HEADING_SIZES[] = {48, 36, 28, 24, 20, 16};
// In the order of NAMED_SIZES, into which the index leads: "medium" gives 24 half points, or 12
// pt.
constexpr std::string_view SIZE_NAMES[] = {"x-small", "small",    "medium",   "large",
                                           "x-large", "xx-large", "xxx-large"};
constexpr int32_t NAMED_SIZES[] = {15, 20, 24, 27, 36, 48, 72}; // A font's size from 1 to 7 means these too.
constexpr std::pair<std::string_view, uint32_t> COLOR_NAMES[] = {
    {"black", 0x000000}, {"white", 0xFFFFFF},  {"gray", 0x808080},    {"silver", 0xC0C0C0},
    {"red", 0xFF0000},   {"maroon", 0x800000}, {"lime", 0x00FF00},    {"green", 0x008000},
    {"blue", 0x0000FF},  {"navy", 0x000080},   {"yellow", 0xFFFF00},  {"olive", 0x808000},
    {"aqua", 0x00FFFF},  {"teal", 0x008080},   {"fuchsia", 0xFF00FF}, {"purple", 0x800080}};

// Names have to come in lower case. The first name gives index 0, which still counts as found,
// because callers test the optional and not the number.
std::optional<size_t> index_in(std::span<const std::string_view> names, std::string_view name) {
    const auto found = std::ranges::find(names, name);
    return found == names.end() ? std::nullopt : std::optional<size_t>(found - names.begin());
}

// Three numbers, and perhaps how opaque it is.
WsColor color_of_parts(std::string_view text) {
    constexpr std::string_view DIGITS = "0123456789";
    uint8_t parts[3] = {};
    for (uint8_t& part : parts) {
        // Without a further digit the search gives npos, and min() then empties the text rather
        // than cutting beyond its end.
        text.remove_prefix(std::min(text.find_first_of(DIGITS), text.size()));
        // A part that is missing or doesn't fit in a byte stays 0: "rgb(300, 16, 8)" gives 0, 16,
        // 8.
        std::from_chars(text.begin(), text.end(), part);
        text.remove_prefix(std::min(text.find_first_not_of(DIGITS), text.size()));
    }
    return ws_rgb(parts[0], parts[1], parts[2]);
}

// Expects lower case. The text is a copy, since a short color is spelled out in place.
std::optional<WsColor> color_of(std::string text) {
    // This takes "rgba" too, whose fourth number is left unread.
    if (text.starts_with("rgb"))
        return color_of_parts(text);
    for (const auto& [name, rgb] : COLOR_NAMES) {
        if (text == name)
            return ws_hex_color(rgb);
    }
    // The size of the literal counts its closing zero, which here stands for the "#": four
    // characters. "#fa0" becomes "#ffaa00". An unknown word of four letters is stretched as well,
    // but then fails for want of the "#".
    if (text.size() == std::size("rgb"))
        text = {text[0], text[1], text[1], text[2], text[2], text[3], text[3]};
    uint32_t rgb = 0;
    const char* end = text.data() + text.size();
    // The parse has to reach the end, so that "#12345g" is no color.
    const bool is_hex = text.size() == std::size("rrggbb") && text[0] == '#' &&
                        std::from_chars(&text[1], end, rgb, 16).ptr == end;
    return is_hex ? std::optional(ws_hex_color(rgb)) : std::nullopt;
}

// The distance that a length of a page stands for, within text of that size.
std::optional<int32_t> distance_of(std::string_view text, int32_t half_points) {
    // How many of each unit make an inch, so that a length is divided by it: 36pt is 36 / 72, half
    // an inch. For type of 24 half points an inch has 6 em. A bare number counts as pixels.
    const std::pair<std::string_view, double> UNITS[] = {{"", WS_DENSITY_DOWN},
                                                         {"px", WS_DENSITY_DOWN},
                                                         {"pt", 72},
                                                         {"in", 1},
                                                         {"cm", 2.54},
                                                         {"mm", 25.4},
                                                         {"em", double{HALF_POINTS_PER_INCH} / half_points}};
    double length = 0;
    const std::string_view unit(std::from_chars(text.begin(), text.end(), length).ptr, text.end());
    const auto known = std::ranges::find(UNITS, unit, &std::pair<std::string_view, double>::first);
    // A unit as long as the text means that no number was read, which also refuses an empty text,
    // whose unit would match the bare one. The comparison is negated so that a NaN, which
    // from_chars accepts as a word, is refused too.
    if (unit.size() == text.size() || known == std::end(UNITS) || !(std::abs(length) <= INT16_MAX))
        return std::nullopt;
    return static_cast<int32_t>(std::lround(length / known->second * INCH));
}

constexpr int32_t MOST_ITEMS = 1'000'000; // Farther no list counts.
constexpr int32_t LIST_MARGIN = INCH / 2; // as far as a tab goes
constexpr int32_t MARK_ROOM = INCH / 4;   // in which an item's bullet or number stands

// What holds inside an element.
struct Scope {
    // This and the fields down to list_depth come from the scope around, so that an element
    // changes only what it names.
    Style style;
    Format format = {};
    bool is_hidden = false;
    bool keeps_blanks = false;
    bool has_marks = true; // before the items of a list
    // How many ul and ol elements are open here, this one included.
    size_t list_depth = 0;

    // What the element has for itself.
    WsSize own_size = {};
    bool is_own_block = false; // though others of its name stand in a line
    bool begins_page = false;
    bool ends_page = false;
    // Unlike those at the sides these don't add up: the reader lets the largest of the margins
    // that meet win.
    int32_t margin_above = 0;
    int32_t margin_below = 0;

    // The margins of elements that lie in each other add up.
    static void take_margin(int32_t& margin, int32_t distance) {
        // A negative distance takes from what the outer elements gave, but not below the page's
        // own edge.
        margin = std::clamp(margin + distance, 0, FARTHEST);
    }

    // A height is relative to the type's: other kinds say nothing of the spacing.
    void take_line_height(std::string_view text) {
        constexpr double ONE_AND_A_HALF = 1.4, DOUBLE = 1.75; // From here on a height counts as that spacing.
        double height = 0;
        // "150%" becomes 1.5 and counts as one and a half, "1.2" as single. "20px" and "normal"
        // have other units and leave the inherited spacing.
        const std::string_view unit(std::from_chars(text.begin(), text.end(), height).ptr, text.end());
        if (unit == "%")
            height /= 100;
        if (unit.empty() || unit == "%" || unit == "em")
            format.spacing = height >= DOUBLE           ? RtcSpacing::Double
                             : height >= ONE_AND_A_HALF ? RtcSpacing::OneAndAHalf
                                                        : RtcSpacing::Single;
    }

    // A size in the parent's, or one that has a name.
    void take_font_size(std::string_view text) {
        // Comes into play for what distance_of() refused. half_points still holds the size in
        // force so far, so 150% within 24 gives 36. Words that aren't in the table change nothing.
        double percent = 0;
        const std::string_view unit(std::from_chars(text.begin(), text.end(), percent).ptr, text.end());
        if (const std::optional<size_t> named = index_in(SIZE_NAMES, text))
            style.set_size(NAMED_SIZES[*named]);
        else if (unit == "%" && percent > 0 && percent <= INT16_MAX)
            style.set_size(static_cast<int32_t>(std::lround(style.half_points * percent / 100)));
    }

    // That of a font element. With a sign it counts from the usual one.
    void take_numbered_size(std::string_view text) {
        constexpr int32_t USUAL = 3, LARGEST = std::size(NAMED_SIZES);
        const bool is_relative = text.starts_with('+') || text.starts_with('-');
        int32_t number = 0;
        // from_chars reads a minus but no plus, which is therefore skipped.
        std::from_chars(text.data() + text.starts_with('+'), text.data() + text.size(), number);
        // "+1" is 3 + 1, the fourth size, 27; "-5" is held at the first, 15. Where no number could
        // be read, the size stays.
        if (number != 0)
            style.set_size(NAMED_SIZES[std::clamp(is_relative ? USUAL + number : number, 1, LARGEST) - 1]);
    }

    // Gets the lengths of whatever property or attribute has one; names not listed here are
    // ignored. Side margins add to the inherited ones, those above and below replace the element's
    // own. A width or height matters to pictures alone.
    void take_distance(std::string_view name, int32_t distance) {
        if (name == "font-size" && distance > 0)
            style.set_size(rescale(distance, INCH, HALF_POINTS_PER_INCH));
        else if (name == "margin-left")
            take_margin(format.left_margin, distance);
        else if (name == "margin-right")
            take_margin(format.right_margin, distance);
        else if (name == "margin-top" || name == "margin-bottom")
            (name == "margin-top" ? margin_above : margin_below) = std::clamp(distance, 0, FARTHEST);
        else if (name == "text-indent")
            format.set(RtcParagraphSetting::Indent, distance);
        else if (name == "width" || name == "height")
            (name == "width" ? own_size.width : own_size.height) = distance;
    }

    // One to four lengths, clockwise from the top. A side without its own has that of the opposite one.
    void take_margins(std::string_view lengths) {
        std::vector<std::string_view> sides;
        // Steps past the side just taken and then past the blanks, until nothing is left.
        for (; !lengths.empty(); lengths = trimmed(lengths.substr(sides.back().size())))
            sides.push_back(lengths.substr(0, lengths.find(' ')));
        constexpr std::string_view NAMES[] = {"margin-top", "margin-right", "margin-bottom", "margin-left"};
        for (size_t side = 0; side < std::size(NAMES) && !sides.empty(); side++) {
            // "1in 2in" lacks two sides: the third copies the first and the fourth the second.
            // With a single length the second copies the first, so that it is there when the
            // fourth asks for it.
            if (side == sides.size())
                sides.push_back(sides[side < 2 ? 0 : side - 2]);
            // A side such as "auto" is no distance and changes nothing.
            take_property(NAMES[side], sides[side]);
        }
    }

    // An attribute, or a property of its style.
    void take_property(std::string_view name, std::string_view as_written) {
        // Keywords are compared in lower case; the name of a font is taken from the text as
        // written.
        const std::string value = lowered(as_written);
        if (name == "color") {
            // An unknown color keeps the one inherited.
            style.color = color_of(value).value_or(style.color);
        } else if (name == "face" || name == "font-family") {
            WsLogFont font;
            // Of a list of fonts the first is taken.
            font.set_face(shr_from_utf8(trimmed(as_written.substr(0, as_written.find(',')))));
            style.face = font.face();
        } else if (name == "font-weight") {
            // The numbers are compared as text, which serves for three digits: "700" is bold,
            // "400" is not, and "normal" sorts after "900". A value that isn't bold also takes
            // away the weight that a tag or an outer element gave.
            style.set(BOLD, value.starts_with("bold") || (value >= "600" && value <= "900"));
        } else if (name == "font-style") {
            style.set(ITALIC, value != "normal");
        } else if (name == "text-decoration") {
            // Both effects are set anew, so that "none" clears them, inherited ones too.
            style.set(UNDERLINED, value.find("underline") != value.npos);
            style.set(STRIKEOUT, value.find("line-through") != value.npos);
        } else if (name == "white-space") {
            keeps_blanks = value == "pre" || value == "pre-wrap";
        } else if (name == "align" || name == "text-align") {
            // What isn't in the table counts as left.
            format.alignment = static_cast<RtcAlignment>(index_in(ALIGNMENT_NAMES, value).value_or(0));
        } else if (name == "line-height") {
            take_line_height(value);
        } else if (name == "margin") {
            take_margins(value);
        } else if (name == "page-break-before" || name == "break-before") {
            begins_page = index_in(PAGE_BREAKS, value).has_value();
        } else if (name == "page-break-after" || name == "break-after") {
            ends_page = index_in(PAGE_BREAKS, value).has_value();
        } else if (name == "list-style" || name == "list-style-type") {
            has_marks = value.find("none") == value.npos;
        } else if (name == "display") {
            // Assigned and not added, so that a later "display" can show what an earlier one hid.
            // take_element() sees to it that this can't reach out of a hidden parent.
            is_hidden = value == "none";
            is_own_block = value == "block";
        } else if (const std::optional<int32_t> distance = distance_of(value, style.half_points)) {
            // Has to stand before the case of font-size below, which is for sizes without a
            // distance, such as percentages and names.
            take_distance(name, *distance);
        } else if (name == "font-size") {
            take_font_size(value);
        }
    }

    void take_style(std::string_view properties) {
        while (!properties.empty()) {
            const std::string_view one = properties.substr(0, properties.find(';'));
            if (const size_t colon = one.find(':'); colon != one.npos) {
                const std::string_view value = one.substr(colon + 1);
                // What follows a "!" is cut off: "red !important" is read as red, without rank.
                take_property(lowered(one.substr(0, colon)), value.substr(0, value.find('!')));
            }
            // One more than the property for its semicolon, which the last may lack.
            properties.remove_prefix(std::min(one.size() + 1, properties.size()));
        }
    }

    // Starts from a copy of the parent's scope. What comes later wins: first what the tag implies,
    // then the attributes, then the style sheets, and last the element's own style.
    void take_element(const ShrHtmlToken& element, const StyleSheets& sheets) {
        // These were copied from the parent too, but don't pass on to what lies within.
        own_size = {};
        is_own_block = begins_page = ends_page = false;
        const auto level = index_in(HEADINGS, element.text);
        const bool is_list = index_in(LISTS, element.text).has_value();
        // A list within a list stands close to its items, without margins. This has to be asked
        // before list_depth counts the list itself.
        const bool is_spaced =
            (level || index_in(SPACED_BLOCKS, element.text)) && !(is_list && list_depth > 0);
        // As high as the type around it: 24 half points give a sixth of an inch.
        margin_above = margin_below = is_spaced ? rescale(style.half_points, HALF_POINTS_PER_INCH, INCH) : 0;
        if (is_list) {
            list_depth++;
            // A list inside one without marks has its own again, unless its style says otherwise.
            has_marks = true;
            take_margin(format.left_margin, LIST_MARGIN);
        }
        for (const auto& [tag, effect] : EFFECT_TAGS) {
            if (element.text == tag)
                style.set(effect, true);
        }
        if (level) {
            style.set(BOLD, true);
            style.set_size(HEADING_SIZES[*level]);
        }
        is_hidden |= index_in(HIDDEN, element.text).has_value();
        keeps_blanks |= element.text == "pre";
        format.alignment = element.text == "center" ? RtcAlignment::Center : format.alignment;
        for (const auto& [name, value] : element.attributes)
            take_property(name, value);
        // On other elements "size" means something else, so it is read for fonts alone.
        if (const auto size = element.attributes.find("size");
            element.text == "font" && size != end(element.attributes))
            take_numbered_size(size->second);
        // Sets aside what the parent and the tag hide, so that the styles decide only about the
        // element's own "hidden". "display:block" can thus undo that attribute, but can't show a
        // part of a hidden element: the two are joined again below.
        const bool lies_in_hidden = std::exchange(is_hidden, element.attributes.contains("hidden"));
        take_style(sheets.properties_for(element));
        if (const auto own = element.attributes.find("style"); own != end(element.attributes))
            take_style(own->second);
        is_hidden |= lies_in_hidden;
    }
};

// Reads one page. passage_.back() is the paragraph being filled, and scopes_.back() the element
// around the current token. The tokens have to be paired, since each closing one pops a scope.
class HtmlReader {
public:
    // The first scope is for content outside of any element. The files are kept by reference and
    // have to outlive the reader.
    HtmlReader(const Style& style, const PageFiles& files)
        : scopes_{{style}}, passage_(passage_of({}, style)), files_(files) {}

    // Good for one call, as the passage is moved out at the end.
    std::optional<Passage> read(const std::vector<ShrHtmlToken>& tokens, bool shows_head) {
        // Sheets are gathered beforehand, so that one further down also counts for the elements
        // above it.
        for (size_t index = 1; index < tokens.size(); index++) {
            if (tokens[index].kind == ShrHtmlToken::Text && tokens[index - 1].text == "style")
                sheets_.add(tokens[index].text);
        }
        for (const ShrHtmlToken& token : tokens) {
            if (token.kind == ShrHtmlToken::Open) {
                // An element's scope is there before its opening tag is handled and goes after its
                // closing one, so both see the same values. A hidden element thus skips both of
                // its tags, and lists_ stays paired.
                scopes_.push_back(scopes_.back());
                scopes_.back().take_element(token, sheets_);
                scopes_.back().is_hidden |= token.text == "head" && !shows_head;
            }
            if (!scopes_.back().is_hidden)
                token.kind == ShrHtmlToken::Text ? text(shr_from_utf8(token.text)) : tag(token);
            if (token.kind == ShrHtmlToken::Close)
                scopes_.pop_back();
        }
        // The last block has ended its paragraph and left an empty one behind.
        drop_last_end(passage_);
        return std::move(passage_);
    }

private:
    struct List {
        bool is_numbered;
        // The number of the next item.
        int32_t next;
    };

    // Where the reader is in a table's cell. Parted means that more of it begins a paragraph.
    enum class Cell { Outside, Empty, Filled, Parted };

    // A blank or mark that is still due doesn't count as content.
    bool at_start() const { return passage_.back().runs.empty(); }

    // What the paragraph before this one has below it.
    int32_t& space_before() { return passage_.end()[-2].format.space_below; }

    // The paragraph gets its format, and an item its mark, with the first of its content.
    void begin_content() {
        // The end that part_paragraphs() put off is due now. Ending a paragraph clears
        // margin_above_, which already belongs to the new one and is therefore carried over.
        if (cell_ == Cell::Parted) {
            const int32_t margin = margin_above_;
            end_paragraph();
            margin_above_ = margin;
        }
        cell_ = cell_ == Cell::Outside ? cell_ : Cell::Filled;
        const Scope& scope = scopes_.back();
        // Asked before the mark goes in, since with the mark the paragraph is no longer empty and
        // would miss its format.
        const bool is_first = at_start();
        if (mark_) {
            passage_.back().append(*std::exchange(mark_, {}));
            has_mark_ = true;
        }
        if (!is_first)
            return;
        Format& format = passage_.back().format;
        format = after_line_break_ ? scope.format.after_line_break() : scope.format;
        // Only what the margin has beyond the space below the paragraph before. With 10 there and
        // a margin of 16 this is 6, so that together they make the larger of the two.
        format.space_above = std::max(margin_above_ - (passage_.size() > 1 ? space_before() : 0), 0);
        format.begins_page = begins_page_;
        // The mark hangs to the left of the text, within the list's margin.
        if (has_mark_)
            format.indent = -MARK_ROOM;
    }

    // Clears what belongs to the ended paragraph, with any blank at its end. mark_ stays, as it
    // waits for the content of its item.
    void end_paragraph() {
        append_text(passage_, PARAGRAPH_END, scopes_.back().style);
        blank_.reset();
        after_line_break_ = has_mark_ = begins_page_ = false;
        margin_above_ = 0;
    }

    // What parts paragraphs in a cell, or after one as many forms do, waits until more text follows, since
    // the next cell is on the same line.
    void part_paragraphs() {
        // An empty cell has nothing to part, and outside of tables a paragraph without content
        // isn't ended. So blocks that open or close together make one end and not several.
        if (cell_ == Cell::Filled || (cell_ == Cell::Outside && row_has_cells_))
            cell_ = Cell::Parted;
        else if (cell_ == Cell::Outside && !at_start())
            end_paragraph();
        after_line_break_ = false;
    }

    // Content begins first, so that even an empty line gets its format and an item its mark. The
    // new paragraph is empty, so a block that closes right after the break adds no second one.
    void break_line() {
        begin_content();
        end_paragraph();
        after_line_break_ = true;
    }

    void put(std::u16string_view units) {
        begin_content();
        append_text(passage_, units, scopes_.back().style);
    }

    // Between two paragraphs lies the largest of the margins that meet there.
    void take_margins(bool opens) {
        // For a closing tag the element's paragraph has just been ended, so its space below is
        // that of the last but one.
        if (opens)
            margin_above_ = std::max(margin_above_, scopes_.back().margin_above);
        else if (passage_.size() > 1)
            space_before() = std::max(space_before(), scopes_.back().margin_below);
    }

    // Without the attribute, or if it holds no number, the default stays. The limits keep the
    // counting of items from overflowing.
    static int32_t number_in(const ShrHtmlToken& element, const char* attribute, int32_t otherwise) {
        const auto found = element.attributes.find(attribute);
        if (found != element.attributes.end())
            std::from_chars(found->second.data(), found->second.data() + found->second.size(), otherwise);
        return std::clamp(otherwise, -MOST_ITEMS, MOST_ITEMS);
    }

    // The bullets differ by the list's depth.
    std::u16string next_mark(const ShrHtmlToken& item) {
        constexpr std::u16string_view BULLETS[] = {u"•", u"◦", u"▪"};
        // An item outside of a list gets the first bullet, and from the third depth on the last
        // one stays.
        if (lists_.empty() || !lists_.back().is_numbered)
            return std::u16string(BULLETS[std::clamp<size_t>(lists_.size(), 1, std::size(BULLETS)) - 1]);
        int32_t& next = lists_.back().next;
        // A number given to an item also moves those after it: with value 5 this is "5." and the
        // next "6.".
        next = number_in(item, "value", next);
        return shr_from_utf8(std::to_string(next++) + ".");
    }

    void list_tag(const ShrHtmlToken& token, bool opens) {
        if (index_in(LISTS, token.text)) {
            if (opens)
                lists_.push_back({token.text == "ol", number_in(token, "start", 1)});
            else
                lists_.pop_back();
        } else if (token.text == "li") {
            if (!opens && mark_) { // An item without content shows its mark.
                begin_content();
                end_paragraph();
            }
            mark_.reset();
            // The mark only waits here; begin_content() writes it, with a tab that leads to the
            // text.
            if (opens && scopes_.back().has_marks)
                mark_.emplace(next_mark(token) + u'\t', scopes_.back().style);
        }
    }

    void row_tag(bool opens) {
        // Both are reset before the paragraphs are parted, or the end would be put off as in a
        // cell and the rows would run together.
        cell_ = Cell::Outside;
        row_has_cells_ = false;
        part_paragraphs();
        // Taken after the old line has ended, so that it counts the row's own first paragraph.
        if (opens)
            row_start_ = passage_.size();
    }

    // A tab leads to each cell but the first, unless a table within the last one has ended the line.
    void cell_tag(bool opens) {
        // Also drops an end that was put off, so that a paragraph closed at the end of a cell
        // doesn't push the next cell to another line.
        cell_ = Cell::Outside;
        blank_.reset();
        if (!opens)
            return;
        // While the row is still in its first paragraph a tab is due even if that is empty, since
        // empty cells before this one need their place too.
        if (std::exchange(row_has_cells_, true) && (!at_start() || passage_.size() == row_start_))
            put(u"\t");
        // Only after the tab, so that it isn't taken for content of the cell and a block that
        // opens the cell parts nothing.
        cell_ = Cell::Empty;
    }

    void tag(const ShrHtmlToken& token) {
        const bool opens = token.kind == ShrHtmlToken::Open;
        const bool is_block = index_in(SPACED_BLOCKS, token.text) || index_in(OTHER_BLOCKS, token.text) ||
                              index_in(HEADINGS, token.text) ||
                              (scopes_.back().is_own_block && token.text != "br");
        if (token.text == "tr" || (token.text == "table" && !opens)) // Some tables have no rows.
            row_tag(opens);
        if (token.text == "td" || token.text == "th") {
            cell_tag(opens);
        } else if (is_block) {
            part_paragraphs();
            // In a cell the end is put off, so a closing block's paragraph isn't yet the last but
            // one, and its margin would go to the wrong one.
            if (opens || cell_ == Cell::Outside)
                take_margins(opens);
            // Waits for the next paragraph with content; an opening tag asks for a break before, a
            // closing one for a break after.
            begins_page_ |= opens ? scopes_.back().begins_page : scopes_.back().ends_page;
            list_tag(token, opens);
        } else if (opens && token.text == "br" && (scopes_.back().begins_page || scopes_.back().ends_page)) {
            // Ending the paragraph clears begins_page_, so it is set afterwards.
            if (!at_start())
                end_paragraph();
            begins_page_ = true;
        } else if (opens && token.text == "br") {
            // Within a cell a break waits like the end of a block, so that one at the cell's end
            // doesn't tear the row apart.
            cell_ == Cell::Outside ? break_line() : part_paragraphs();
        }
        if (opens && token.text == "img")
            picture(token);
    }

    // A picture lies in the page itself or in a file of its own, which is read once, however often it comes.
    std::optional<Picture> picture_at(std::string_view source) {
        constexpr std::string_view ENCODING = ";base64,";
        if (source.starts_with("data:")) {
            // Data in another encoding than base64 gives no picture.
            const size_t encoding = source.find(ENCODING);
            return encoding == source.npos
                       ? std::nullopt
                       : picture_of(shr_from_base64(source.substr(encoding + ENCODING.size())));
        }
        // "a%20b.png?v=2" is looked for as "a b.png". The query is cut before decoding, so that an
        // encoded "?" stays a part of the name.
        const std::string path =
            files_.find(shr_percent_decode(source.substr(0, source.find_first_of("?#"))));
        // Kept by path, so that different names of one file share an entry. A failure is kept too
        // and isn't tried again.
        const auto [known, is_new] = known_pictures_.try_emplace(path);
        if (is_new)
            known->second = picture_of(files_.read(path));
        return known->second;
    }

    std::optional<Picture> picture_of(std::string bytes) {
        return Picture::from_bytes(converter_.converted(std::move(bytes)));
    }

    void picture(const ShrHtmlToken& element) {
        const auto source = element.attributes.find("src");
        std::optional<Picture> picture =
            source == element.attributes.end() ? std::nullopt : picture_at(trimmed(source->second));
        if (!picture)
            return;
        picture->fit(scopes_.back().own_size);
        // Before begin_content(), which would turn a parted cell into a filled one and so let the
        // blank into the new paragraph.
        put_blank();
        begin_content();
        passage_.back().append(Run(std::move(*picture), scopes_.back().style));
    }

    // The blank is used up either way, but written only between two pieces of content in one
    // paragraph.
    void put_blank() {
        const bool is_between = !at_start() && (cell_ == Cell::Outside || cell_ == Cell::Filled);
        if (const std::optional<Style> style = std::exchange(blank_, {}); style && is_between)
            append_text(passage_, u" ", *style);
    }

    // Word processors write the bullets of their lists as letters of symbol fonts. Where a page tells a
    // letter by a number that has none, it means that of the code page for Western Europe.
    char16_t shown(char16_t unit) const {
        constexpr char16_t FIRST_BULLET = 0xA0, FIRST_WITHOUT = 0x80;
        // The page means 150 as a dash, but as a character of its own that number is a control.
        if (unit >= FIRST_WITHOUT && unit < FIRST_BULLET)
            return shr_to_wide(std::string(1, static_cast<char>(unit)), WESTERN_CODE_PAGE).front();
        const std::u16string& face = scopes_.back().style.face;
        return unit >= FIRST_BULLET && is_symbol_font(face) ? symbol_of(face, unit) : unit;
    }

    // White space is one blank, and none at the ends of a paragraph.
    void text(std::u16string_view units) {
        for (const char16_t& unit : units) {
            // Tabs, line ends and other controls count as white space; a no-break space lies
            // higher and is kept.
            if (unit <= u' ' && !scopes_.back().keeps_blanks) {
                // The first of several gives the style: in "a <b> b</b>" the one blank isn't bold.
                blank_ = blank_.value_or(scopes_.back().style);
                continue;
            }
            put_blank();
            // Reached only where blanks are kept. The carriage return is dropped, so that a pair
            // of both makes one line.
            if (unit == u'\n')
                break_line();
            else if (unit != u'\r')
                put(std::u16string(1, shown(unit)));
        }
    }

    StyleSheets sheets_;
    std::vector<Scope> scopes_;
    Passage passage_;
    const PageFiles& files_;
    std::map<std::string, std::optional<Picture>> known_pictures_;
    PictureConverter converter_;
    std::optional<Style> blank_; // of the one that is due before the next character
    std::vector<List> lists_;
    std::optional<Run> mark_; // the item's, that is due before its content

    Cell cell_ = Cell::Outside;
    // Stays set between the cells and after the last one until the row ends.
    bool row_has_cells_ = false;
    size_t row_start_ = 0; // the number of paragraphs when the row began

    // Of the paragraph that is being read.
    bool after_line_break_ = false;
    // Set once the mark is written, while mark_ is empty again; it lasts until the paragraph ends.
    bool has_mark_ = false;
    bool begins_page_ = false;
    int32_t margin_above_ = 0;
};

// --- Writing -----------------------------------------------------------------------------------------------

std::string escaped(std::u16string_view text) {
    std::string result;
    // Going byte by byte is enough, as the bytes of longer UTF-8 characters are never equal to
    // these three signs. Quotes stay as they are, so a text for an attribute has to be rid of them
    // beforehand.
    for (const char byte : shr_to_utf8(text))
        result += byte == '<' ? "&lt;" : byte == '>' ? "&gt;" : byte == '&' ? "&amp;" : std::string(1, byte);
    return result;
}

std::string inches(int32_t distance) {
    char text[16];
    // to_chars writes a point in any locale, as a style needs it.
    return std::string(text, std::to_chars(text, std::end(text), distance / double{INCH}).ptr) + "in";
}

std::string html_of(const Picture& picture) {
    return "<img src=\"data:image/" + std::string(picture.is_jpeg() ? "jpeg" : "png") + ";base64," +
           shr_to_base64(*picture.file) + "\" style=\"width:" + inches(picture.size.width) +
           ";height:" + inches(picture.size.height) + "\">";
}

// What a paragraph has beyond the alignment. Where margins meet only the larger counts, so that the upper one
// has to hold the space that the paragraph before has below it.
std::string properties_of(const Format& format, int32_t space_before) {
    std::string properties;
    // Begins with the semicolon, as the properties follow the alignment. A distance of 0 is left
    // out, since the paragraph's "margin:0" covers it.
    const auto add = [&](const char* name, int32_t distance) {
        if (distance != 0)
            properties.append(";").append(name) += inches(distance);
    };
    add("margin-left:", format.left_margin);
    add("margin-right:", format.right_margin);
    // With 10 below the paragraph before and 6 above this one it is 16, from which begin_content()
    // gets the 6 again. Without space above, the lower margin of the one before is enough.
    add("margin-top:", format.space_above > 0 ? space_before + format.space_above : 0);
    add("margin-bottom:", format.space_below);
    add("text-indent:", format.indent);
    if (format.begins_page)
        properties += ";page-break-before:always";
    if (format.spacing != RtcSpacing::Single)
        properties += format.spacing == RtcSpacing::Double ? ";line-height:2" : ";line-height:1.5";
    return properties;
}

std::string html_of(const Run& run) {
    std::string html = run.picture() ? html_of(*run.picture()) : escaped(run.shown());
    uint32_t effects = run.style.effects;
    for (const auto& [tag, effect] : EFFECT_TAGS) {
        // Each effect is taken out once it is written, so that "strong" isn't put around "b".
        if (std::exchange(effects, effects & ~effect) & effect)
            html = "<" + std::string(tag) + ">" + html + "</" + std::string(tag) + ">";
    }
    std::u16string face = run.style.face; // Nothing in it may end the property.
    // The name stands in single quotes within an attribute in double ones.
    std::erase_if(face, [](char16_t unit) {
        return unit < u' ' || std::u16string_view(u"\"';\\").find(unit) != std::u16string_view::npos;
    });
    char rest[64];
    // 23 half points are written as "11.5pt". Made of whole numbers, it doesn't depend on the
    // locale's decimal sign.
    std::snprintf(rest, sizeof rest, "font-size:%d%spt;color:#%06x", run.style.half_points / 2,
                  run.style.half_points % 2 ? ".5" : "", ws_hex_color(run.style.color));
    return "<span style=\"font-family:'" + escaped(face) + "';" + rest + "\">" + html + "</span>";
}

// A page gives such a paragraph no height. A field without data shows nothing there.
bool is_blank(const Paragraph& paragraph) {
    // A paragraph without runs is blank too.
    return std::ranges::all_of(paragraph.runs,
                               [](const Run& run) { return !run.picture() && run.shown().empty(); });
}

} // namespace

std::optional<Document> read_html(std::string_view bytes, const Style& style, const PageFiles& files) {
    const std::string page = html_text(bytes);
    const std::optional<std::vector<ShrHtmlToken>> tokens = shr_html_read(page);
    // Without a tag for the body, the parser takes its first elements for a part of the head.
    const bool has_body = !std::ranges::search(page, std::string_view("<body"), {}, shr_lower_ascii).empty();
    std::optional<Passage> passage =
        tokens ? HtmlReader(style, files).read(*tokens, !has_body) : std::nullopt;
    return passage ? std::optional(Document(std::move(*passage), style)) : std::nullopt;
}

// The paragraphs keep their blanks by "pre-wrap", since a page would otherwise draw several into
// one.
std::string write_html(const Passage& passage) {
    std::string html = "<!DOCTYPE html>\n<html>\n<head><meta charset=\"utf-8\"></head>\n<body>\n";
    int32_t space_before = 0;
    for (const Paragraph& paragraph : passage) {
        html.append("<p style=\"margin:0;white-space:pre-wrap;text-align:")
            .append(ALIGNMENT_NAMES[static_cast<size_t>(paragraph.format.alignment)])
            .append(properties_of(paragraph.format, space_before)) += "\">";
        // Only after the paragraph's own properties are made, which need the space of the one
        // before.
        space_before = paragraph.format.space_below;
        for (const Run& run : paragraph.runs)
            html += html_of(run);
        // The break gives a blank paragraph the height of a line. Read back it makes one empty
        // paragraph and not two, as the closing tag then finds nothing to end.
        html += is_blank(paragraph) ? "<br></p>\n" : "</p>\n";
    }
    return html + "</body>\n</html>\n";
}

} // namespace rtc
