// Typefaces and shaped text. All that the engine asks about a text is read off Pango's layout once, in UTF-16
// positions; the layout itself is only kept for drawing.
#include "ws/graphics/graphics_parts.h"
#include "ws/graphics/graphics_unicode.h"

#include <cmath>
#include <cstdio>
#include <pango/pangocairo.h>

namespace {

constexpr int64_t LARGEST_SIZE = 4096;
constexpr int32_t WIDEST_LINE = 1 << 20; // Pango counts 1024ths of a pixel in 32 bits.
constexpr int32_t CHARACTERS_PER_TAB = 8;
constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

PangoContext* make_context(PangoFontMap* fonts, PangoDirection direction) {
    const Owned<cairo_font_options_t, cairo_font_options_destroy> options(cairo_font_options_create());
    cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
    cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_SLIGHT);
    // Rounds advances to whole pixels, which keeps letters evenly spaced.
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_ON);
    PangoContext* context = pango_font_map_create_context(fonts);
    pango_cairo_context_set_font_options(context, options.get());
    // Chinese and Japanese share code points for characters that they draw differently; the
    // language asks for the Japanese shapes.
    pango_context_set_language(context, pango_language_from_string("ja"));
    pango_context_set_base_dir(context, direction);
    return context;
}

// Pango shows boxes in place of letters then, which tell nobody what to do.
PangoFontMap* make_font_map() {
    if (!any_font_is_installed())
        std::fputs("There are no fonts, so texts can't be read.\n", stderr);
    return pango_cairo_font_map_new();
}

// The contexts and their font map last as long as the process.
PangoContext* text_context(bool right_to_left = false) {
    // Set up at the first call. Callers hold the GraphicsLock, since this already uses Pango.
    static PangoFontMap* const fonts = make_font_map();
    static PangoContext* const contexts[] = {make_context(fonts, PANGO_DIRECTION_LTR),
                                             make_context(fonts, PANGO_DIRECTION_RTL)};
    return contexts[right_to_left];
}

int32_t to_pixels(int64_t pango_units) {
    // Rounds to the nearest pixel: 1535 units give 1, and 1536 give 2. The division cuts towards
    // zero, so this holds for values from 0 up.
    return static_cast<int32_t>((pango_units + PANGO_SCALE / 2) / PANGO_SCALE);
}

int32_t to_pango_units(int32_t pixels) {
    // At the upper limit the product is 2^30, which still fits 32 bits. The lower limit keeps out
    // negative widths, which Pango takes for no width at all.
    return std::clamp(pixels, 1, WIDEST_LINE) * PANGO_SCALE;
}

// A text as Pango takes it, and the way back to its positions.
struct Paragraph {
    explicit Paragraph(std::u16string_view text) {
        for (std::u16string_view rest = text; !rest.empty();) {
            // Noted before the character is added. For "a", "あ" and an emoji the bytes are 0, 1
            // and 4 with the end at 8, and the positions 0, 1 and 2 with the end at 4.
            starts.push_back({bytes.size(), text.size() - rest.size()});
            const char32_t character = take_character(rest);
            const GUnicodeType type = g_unichar_type(character);
            const bool unprintable = type == G_UNICODE_CONTROL || type == G_UNICODE_LINE_SEPARATOR ||
                                     type == G_UNICODE_PARAGRAPH_SEPARATOR;
            // A line feed would make Pango begin a new line. One blank for one character keeps the
            // count, so the starts still match Pango's characters. Tabs stay, for the tab stops.
            append_utf8(bytes, unprintable && character != U'\t' ? U' ' : character);
        }
        // The entry for the end lets `starts[character + 1]` work for the last character, and
        // gives an empty text one entry.
        starts.push_back({bytes.size(), text.size()});
    }

    size_t character_at(size_t byte) const {
        // A byte inside a character leads to the next one. The byte may be at most the length of
        // the text.
        return std::ranges::lower_bound(starts, byte, {}, &Start::byte) - starts.begin();
    }
    size_t position_at(size_t byte) const { return starts[character_at(byte)].position; }

    struct Start {
        size_t byte;
        size_t position;
    };
    std::string bytes;
    std::vector<Start> starts; // of each character, and the end
};

// A line under the text or through it. Pango would draw one for each of its fonts, at a height of its own.
struct Rule {
    int32_t top; // from the baseline, downwards
    int32_t thickness;
};

class ShapedText final : public WsShapedText {
public:
    // The caller holds the lock.
    ShapedText(OwnedObject<PangoLayout> set, const Paragraph& paragraph, const WsFontMetrics& metrics,
               std::vector<Rule> font_rules)
        : layout(std::move(set)), ascent(metrics.ascent), height(metrics.height),
          rules(std::move(font_rules)) {
        // One place for each UTF-16 unit, and one for the caret behind the text.
        places.resize(paragraph.starts.back().position + 1);
        // Not the read-only variant, because add_line changes the runs.
        for (GSList* link = pango_layout_get_lines(layout.get()); link; link = link->next)
            add_line(static_cast<PangoLayoutLine*>(link->data), paragraph);
        // Even an empty text has one line in Pango, so there is a front.
        right_to_left = pango_lines.front()->resolved_dir == PANGO_DIRECTION_RTL;
        // The end of a text that runs from right to left is at the left edge.
        places.back().x = right_to_left ? 0 : lines.back().width;

        int count = 0;
        const PangoLogAttr* attributes = pango_layout_get_log_attrs_readonly(layout.get(), &count);
        // Pango gives one entry more than there are characters, as `starts` does, so the index
        // serves both. The second half of a surrogate pair isn't visited and keeps its defaults.
        for (int i = 0; i < count; i++) {
            Place& place = places[paragraph.starts[i].position];
            place.caret_stop = attributes[i].is_cursor_position;
            place.may_begin_line = attributes[i].is_line_break;
        }
    }

    ~ShapedText() override {
        const GraphicsLock lock;
        // Left to the member's own destructor, the layout would end after the lock is released.
        layout.reset();
    }

    void draw_line(const WsRaster& raster, size_t line, WsPixel pixel, double degrees) const override {
        const GraphicsLock lock;
        const Cairo cairo = open_cairo(raster);
        // The check knows the line's upright box only, so a turned line keeps its clip.
        if (raster.document && degrees == 0 && is_within_clip(raster, line))
            cairo_reset_clip(cairo.get());
        set_ink(cairo.get(), raster, {pixel});
        // Cairo turns clockwise for positive angles, as y grows downwards; `degrees` counts the
        // other way.
        cairo_rotate(cairo.get(), -degrees * G_PI / 180);
        // The letters keep the places that they have in pixels, and get the shapes of the larger size.
        const WsScale scale = raster.surface.scale();
        const int32_t baseline = scale.to_dots(ascent);
        cairo_save(cairo.get());
        cairo_scale(cairo.get(), scale.factor(), scale.factor());
        // Divided because the scale multiplies it again: a baseline of 17 dots at factor 1.5 is
        // given as 11.33 and lands on dot 17.
        cairo_move_to(cairo.get(), 0, baseline / scale.factor());
        pango_cairo_show_layout_line(cairo.get(), pango_lines[line]);
        // Ends the scaling, since the rules are in dots already. The rotation was set before the
        // save, so they turn with the letters.
        cairo_restore(cairo.get());
        for (const Rule& rule : rules)
            cairo_rectangle(cairo.get(), 0, baseline + scale.to_dots(rule.top),
                            scale.to_dots(lines[line].width), scale.to_dots(rule.thickness));
        cairo_fill(cairo.get());
    }

private:
    // On a page cairo takes letters for as large as they would be with 72 dots to the inch, and where a clip
    // comes near it cuts off what is larger. So a line that needs no clip gets none.
    bool is_within_clip(const WsRaster& raster, size_t line) const {
        // One rectangle must hold the whole line. A line that two adjoining ones cover together
        // stays clipped.
        const WsRect room = WsRect::at(raster.origin, {lines[line].width, height});
        return std::ranges::any_of(raster.clip, [&](const WsRect& part) { return part.contains(room); });
    }

    void add_line(PangoLayoutLine* line, const Paragraph& paragraph) {
        int64_t x = 0;
        for (GSList* link = line->runs; link; link = link->next) {
            auto* run = static_cast<PangoGlyphItem*>(link->data);
            run->y_offset = 0; // Pango lifts letters and digits that follow Japanese.
            // Adds up in Pango's units and leaves rounding to the places, so that errors don't
            // pile up along the line.
            x += place_run(run, paragraph, x);
        }
        const size_t start = paragraph.position_at(line->start_index);
        lines.push_back(
            {start, paragraph.position_at(line->start_index + line->length) - start, to_pixels(x)});
        // The layout owns the line, so these pointers are good for as long as `layout` is.
        pango_lines.push_back(line);
    }

    // Notes where the run's characters lie, and gives its width.
    int64_t place_run(PangoGlyphItem* run, const Paragraph& paragraph, int64_t left) {
        // One width for each character in the order of the text, also where several characters
        // share a glyph.
        std::vector<int> widths(run->item->num_chars);
        pango_glyph_item_get_logical_widths(run, paragraph.bytes.c_str(), widths.data());
        int64_t width = 0;
        for (int one : widths)
            width += one;

        // An odd level in the bidirectional algorithm means that the run reads from right to left.
        const bool backwards = run->item->analysis.level % 2 == 1;
        const auto x_after = [&](int64_t passed) {
            return to_pixels(left + (backwards ? width - passed : passed));
        };
        size_t character = paragraph.character_at(run->item->offset);
        int64_t passed = 0;
        for (int one : widths) {
            // Both edges are rounded, and the width is their difference, so neighbours meet:
            // characters of 1.4 pixels start at 0, 1 and 3, and the third ends at 4. In a
            // backwards run 30 wide, a first character of 10 gets x = 30 and width -10: x is the
            // edge where reading begins.
            const Place place = {x_after(passed), x_after(passed + one) - x_after(passed)};
            // Both halves of a surrogate pair get the same place.
            std::fill(places.begin() + paragraph.starts[character].position,
                      places.begin() + paragraph.starts[character + 1].position, place);
            passed += one;
            character++;
        }
        return width;
    }

    OwnedObject<PangoLayout> layout;
    std::vector<PangoLayoutLine*> pango_lines;
    int32_t ascent;
    int32_t height;
    std::vector<Rule> rules;
};

// A font at a settled size, with its metrics and the rules for underlining and striking out. The
// constructor works all of it out under the lock; shape only reads it, and gives every text its
// own layout and a copy of the rules.
class Typeface final : public WsTypeface {
public:
    explicit Typeface(const WsLogFont& wanted) {
        const GraphicsLock lock;
        description.reset(pango_font_description_new());
        pango_font_description_set_family(description.get(), families_for(wanted).c_str());
        // No stated weight means 400. Others are held between Pango's 100 and 900, so 1000 becomes
        // 900.
        const int32_t weight = wanted.weight <= FW_DONTCARE ? FW_NORMAL : wanted.weight;
        pango_font_description_set_weight(
            description.get(),
            PangoWeight(std::clamp<int32_t>(weight, PANGO_WEIGHT_THIN, PANGO_WEIGHT_HEAVY)));
        pango_font_description_set_style(description.get(),
                                         wanted.italic ? PANGO_STYLE_ITALIC : PANGO_STYLE_NORMAL);
        choose_size(wanted.height == 0 ? WS_DEFAULT_FONT_HEIGHT : wanted.height);

        attributes.reset(pango_attr_list_new());
        // Wrapping may break a long word, and Pango could then show a hyphen that the text doesn't
        // have.
        pango_attr_list_insert(attributes.get(), pango_attr_insert_hyphens_new(false));
        // Without ligatures and kerning a letter is as wide in a text as alone, and stays put as more are
        // typed.
        pango_attr_list_insert(attributes.get(), pango_attr_font_features_new("liga=0,kern=0"));
        // Loaded after the size is chosen, because the place and thickness of the rules depend on
        // it.
        const OwnedObject<PangoFont> font(pango_context_load_font(text_context(), description.get()));
        const Owned<PangoFontMetrics, pango_font_metrics_unref> lines(
            pango_font_get_metrics(font.get(), nullptr));
        if (wanted.underline)
            add_rule(pango_font_metrics_get_underline_position(lines.get()),
                     pango_font_metrics_get_underline_thickness(lines.get()));
        if (wanted.strike_out)
            add_rule(pango_font_metrics_get_strikethrough_position(lines.get()),
                     pango_font_metrics_get_strikethrough_thickness(lines.get()));
    }

    ~Typeface() override {
        const GraphicsLock lock;
        attributes.reset();
        description.reset();
    }

    std::unique_ptr<WsShapedText> shape(std::u16string_view text,
                                        const WsLayoutOptions& options) const override {
        // Converted before the lock is taken, as this needs nothing of Pango.
        const Paragraph paragraph(text);
        const GraphicsLock lock;
        OwnedObject<PangoLayout> layout(pango_layout_new(text_context(options.right_to_left)));
        // The options decide the direction. Otherwise Pango would go by the first letter that has
        // one.
        pango_layout_set_auto_dir(layout.get(), false);
        pango_layout_set_font_description(layout.get(), description.get());
        pango_layout_set_attributes(layout.get(), attributes.get());
        pango_layout_set_text(layout.get(), paragraph.bytes.c_str(), paragraph.bytes.size());
        if (options.wrap_width > 0) {
            pango_layout_set_width(layout.get(), to_pango_units(options.wrap_width));
            // Breaks between words, and within a word only if it doesn't fit on a line. Without a
            // wrap width the text stays on one line.
            pango_layout_set_wrap(layout.get(), PANGO_WRAP_WORD_CHAR);
        }
        if (text.find(u'\t') != text.npos)
            set_tabs(layout.get(), options.tab_stops);
        return std::make_unique<ShapedText>(std::move(layout), paragraph, metrics, rules);
    }

private:
    void add_rule(int position, int thickness) {
        // Pango counts upwards from the baseline and a Rule downwards, hence the sign below.
        // to_pixels gets the positive value, as it rounds negative ones differently: -1536 becomes
        // -2, so the rule's top is 2.
        const int32_t above = position < 0 ? -to_pixels(-position) : to_pixels(position);
        rules.push_back({-above, std::max(to_pixels(thickness), 1)});
    }

    // A height above 0 is that of a line, and takes the largest characters that fit it.
    void choose_size(int64_t height) {
        // A height below 0 is the size of the characters themselves, so the loop below leaves it
        // alone.
        int32_t size = std::min(std::abs(height), LARGEST_SIZE);
        set_size(size);
        while (height > 0 && metrics.height > height && size > 1) {
            // Scales the size by how far the line is too high. For a height of 20, if size 20
            // gives 23, the next try is 400 / 23 + 1 = 18. If that gives 21, the formula yields 18
            // again, and the limit of size - 1 makes it 17. So the size falls at each turn and the
            // loop ends.
            size = std::clamp<int32_t>(size * height / metrics.height + 1, 1, size - 1);
            set_size(size);
        }
    }

    // The metrics are those of the first family alone, so that Japanese doesn't change the height of a line.
    void set_size(int32_t size) {
        pango_font_description_set_absolute_size(description.get(), size * PANGO_SCALE);
        // Estimates, which stand if no font can be loaded.
        metrics = {.height = size, .ascent = size, .average_width = (size + 1) / 2, .max_width = size};
        const OwnedObject<PangoFont> font(pango_context_load_font(text_context(), description.get()));
        cairo_scaled_font_t* scaled =
            font ? pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font.get())) : nullptr;
        if (!scaled)
            return;
        const auto width_of = [&](const char* text) {
            cairo_text_extents_t extents;
            cairo_scaled_font_text_extents(scaled, text, &extents);
            return extents.x_advance;
        };
        cairo_font_extents_t extents;
        cairo_scaled_font_extents(scaled, &extents);
        // Both are rounded up, so that the line has room for the whole letters.
        metrics.ascent = std::ceil(extents.ascent);
        metrics.descent = std::ceil(extents.descent);
        metrics.height = std::max(metrics.ascent + metrics.descent, 1);
        metrics.internal_leading = std::max(metrics.height - size, 0);
        // The mean over the 52 letters, at least 1 so that it can serve as a distance.
        metrics.average_width = std::max<int32_t>(std::lround(width_of(LETTERS.data()) / LETTERS.size()), 1);
        metrics.max_width = std::max<int32_t>(std::lround(width_of("W")), size);
        // A font whose narrowest and widest letters agree is taken for one of fixed pitch.
        metrics.fixed_pitch = width_of("i") == width_of("W");
    }

    void set_tabs(PangoLayout* layout, const std::vector<int32_t>& wanted) const {
        std::vector<int32_t> stops;
        for (int32_t stop : wanted) {
            // The stops must rise: of 40, 30 and 80 the 30 is dropped, as are zero, negative
            // values and those beyond the widest line.
            if (stop > (stops.empty() ? 0 : stops.back()) && stop <= WIDEST_LINE)
                stops.push_back(stop);
        }
        // One stop is enough, as Pango goes on at the same distance after the last.
        if (stops.empty())
            stops.push_back(CHARACTERS_PER_TAB * metrics.average_width);
        const Owned<PangoTabArray, pango_tab_array_free> tabs(pango_tab_array_new(stops.size(), false));
        for (size_t i = 0; i < stops.size(); i++)
            pango_tab_array_set_tab(tabs.get(), i, PANGO_TAB_LEFT, to_pango_units(stops[i]));
        pango_layout_set_tabs(layout, tabs.get());
    }

    Owned<PangoFontDescription, pango_font_description_free> description;
    Owned<PangoAttrList, pango_attr_list_unref> attributes;
    std::vector<Rule> rules;
};

} // namespace

std::unique_ptr<WsTypeface> make_typeface(const WsLogFont& description) {
    return std::make_unique<Typeface>(description);
}
