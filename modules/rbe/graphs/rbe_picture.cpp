/*
 * Supplies the tools with which a graph is drawn: orders, texts, shapes and strips of a rectangle.
 * A Picture is made once for a drawing and fixes its target, its paper colour and the order in
 * which series and categories appear. Each Lettering is then made from that Picture, takes its
 * culture, and both spells values and writes them level, upwards or slanted. Shapes are built as
 * paths and painted by Picture according to a Look. The cut functions divide the space by taking a
 * strip and leaving the rest.
 */
#include "rbe/graphs/rbe_picture.h"

#include "host/procedures/fntranslucent.h"
#include "rbe/object/rbe_items.h"
#include "ws/draw/ws_text_layout.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace rbe {
namespace {

constexpr int32_t QUARTER_TURN = 900; // as escapements count

// Transparent is turned into WS_NO_COLOR before the lookup, and Picture::fill compares with that
// to know that there is nothing to paint.
WsColor mapped(FN_COLOR color) {
    return FN_IsTransparent(color) ? WS_NO_COLOR : FN_ResGetColor(color);
}

WsLogFont upright_font(const FN_DISPATTR& attributes, const WsLogFont& usual) {
    // Attributes without a font fall back to the usual one altogether. Below, a font that lacks
    // only its height or weight borrows just that.
    if (attributes.font.height == FN_NO_FONT || attributes.font == WsLogFont{})
        return usual;
    WsLogFont font = FN_ResFontInPixels(attributes.font);
    font.height = font.height ? font.height : usual.height;
    font.weight = font.weight ? font.weight : usual.weight;
    // The font is kept level, because widths are measured with it. The slant is read from the
    // attributes again, in angle() and draw_slanted.
    font.escapement = 0;
    return font;
}

// A format for numbers says nothing of a date, nor one for dates of a number.
bool can_tell(TextView format, const Value& value) {
    // "#,##0.00" is refused for a date and "yyyy-mm-dd" for a number. A format with both kinds of
    // signs, or with neither, is let through for either.
    const bool has_digits = format.find_first_of(u"#0") != TextView::npos,
               has_parts = format.find_first_of(u"ymdhsf") != TextView::npos;
    return rb_is_moment(type_of(value)) ? has_parts || !has_digits : has_digits || !has_parts;
}

// Values that can't be compared are ordered by their types.
std::vector<int32_t> in_order(int32_t count, enums::grsorttype sort, auto value_of) {
    // The result holds numbers that count from 1, not positions: the first entry is the number of
    // the series or category to show first.
    std::vector<int32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 1);
    if (sort == enums::grsorttype::unsorted)
        return numbers;
    // All kinds of numbers share a rank, and so do dates with and without a time, so these are
    // compared by value and not parted by type.
    const auto rank = [](const Value& value) {
        return rb_is_number(type_of(value))     ? RbType::Number
               : type_of(value) == RbType::Date ? RbType::DateTime
                                                : type_of(value);
    };
    const auto is_less = [&](const Value& a, const Value& b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : compare(a, b) < 0;
    };
    // Equal values keep their order when ascending, but the reversal turns them round as well.
    // Values 3, 1, 3 give 2, 1, 3 ascending and 3, 1, 2 descending.
    std::ranges::stable_sort(numbers, is_less, value_of);
    if (sort == enums::grsorttype::descending)
        std::ranges::reverse(numbers);
    return numbers;
}

WsPath symbol_shape(WsPathPoint center, double radius, const Look& look) {
    // The shapes are built around 0, 0 for a radius of 1 and scaled and moved at the end. With a
    // radius of 10 the square reaches 9 to each side, and the triangle 12 up and 9 down.
    constexpr double SQUARE = 0.9, TRIANGLE = 1.2;
    WsPath shape;
    switch (look.symbol) {
    case enums::graphsymboltype::symbolcircle: shape.circle({}, 1); break;
    case enums::graphsymboltype::symbolsquare:
        shape.polygon({{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}).transform(SQUARE, {});
        break;
    case enums::graphsymboltype::symboltriangle:
        shape.polygon({{0, -1}, {1, 0.75}, {-1, 0.75}}).transform(TRIANGLE, {});
        break;
    // Any other symbol gives an empty path.
    default: return shape;
    }
    shape.transform(radius, center);
    return shape;
}

} // namespace

// --- Texts -------------------------------------------------------------------------------------------------

// A colour that was never set is 0, so plain black has to be asked for as the colour of window text.
Lettering::Lettering(const Picture& picture, const FN_DISPATTR& attributes, WsColor usual_color,
                     const WsLogFont& usual_font)
    : attributes_(attributes), culture_(*picture.graph.culture),
      color_(attributes.text_color ? mapped(attributes.text_color) : usual_color),
      font_(ws_create_font(upright_font(attributes, usual_font))) {}

double Lettering::angle() const {
    // Escapements count tenths of a degree, and this gives radians between level and upright: 450
    // becomes a quarter of pi.
    return std::clamp(attributes_.font.escapement, 0, QUARTER_TURN) * std::numbers::pi / 2 / QUARTER_TURN;
}

Text Lettering::spell(const Value& value, std::optional<int32_t> decimals, int32_t further) const {
    Text format = attributes_.format;
    if (const auto* text = std::get_if<Text>(&value)) {
        // A text follows the format only if that has an @; otherwise it is written as it is.
        const auto compiled =
            format.find(u'@') != Text::npos ? shr_format_compile_text(format) : std::nullopt;
        return compiled ? shr_format_apply_text(*compiled, *text) : *text;
    }
    // An unsuitable format is dropped, so that the value is spelled as if none had been set.
    if (!can_tell(format, value))
        format.clear();
    if (const auto* moment = std::get_if<ShrDateTime>(&value)) {
        const auto compiled = format.empty() ? std::nullopt : shr_format_compile_date(format);
        return compiled ? shr_format_apply_date(*compiled, unmarked(*moment)) : plain_text(culture_, value);
    }
    // The decimals matter only where no format is left. Two of them and three further ones give
    // "#,##0.00###", where the further ones show only if they aren't 0.
    if (format.empty() && decimals)
        format = *decimals ? u"#,##0." + Text(*decimals, u'0') + Text(further, u'#') : u"#,##0";
    const auto compiled = format.empty() ? std::nullopt : shr_format_compile_number(format);
    return compiled ? with_signs(culture_, shr_format_apply_double(*compiled, plotted(value)))
                    : plain_text(culture_, value);
}

Text Lettering::spell_datum(const Value& value) const {
    constexpr int32_t USUAL = 2, MOST = 12;
    const double place = plotted(value).value_or(0);
    // Whole numbers leave here, and with them 0 and values that can't be plotted. The logarithm
    // below therefore never gets a 0.
    if (place == std::floor(place))
        return spell(value, 0);
    const double before_second = -std::floor(std::log10(std::abs(place))); // 4 for 0.00064
    // Small numbers get enough decimals for two digits that count. For 0.00064 that is 4 + 1 = 5,
    // so 3 further ones; 12.5 stays at the usual two and becomes 12.50.
    return spell(value, USUAL,
                 static_cast<int32_t>(std::clamp<double>(before_second + 1, USUAL, MOST)) - USUAL);
}

void Lettering::draw(WsDc dc, TextView text, const WsRect& rect, uint32_t alignment) const {
    const WsPainter painter(dc);
    // A background of 0 was never set and isn't painted.
    if (attributes_.back_color)
        painter.fill(rect, mapped(attributes_.back_color));
    painter.set_font(font_);
    painter.text(text, rect, color_, DT_CELL | alignment);
}

void Lettering::draw_upwards(WsDc dc, TextView text, const WsRect& rect) const {
    // An empty text paints just the background, which turned_text isn't given.
    draw(dc, u"", rect);
    WsPainter(dc).turned_text(text, rect, color_, WsDirection::Up, DT_CELL | DT_CENTER);
}

void Lettering::draw_slanted(WsDc dc, TextView whole, WsPoint end, int32_t room) const {
    Text text(whole);
    if (width(text) > room) {
        // The room for the ellipsis is taken off first. The text is then cut at the character that
        // lies at the remaining width, or at its beginning if nothing remains.
        const int32_t left = std::max(room - width(u"…"), 0);
        text.replace(WsTextLayout(font_, text).position_at({left, 0}), Text::npos, u"…");
    }
    WsLogFont description = ws_font_description(font_);
    description.escapement = std::min(attributes_.font.escapement, QUARTER_TURN);
    const WsOwned slanted(ws_create_font(description));
    // The text has to finish at `end`, but text output begins at its start, so the way back along
    // the slope is worked out. An upright text 100 long and 20 high starts 10 to the left and 100
    // below, which centres it on the point.
    const double along = width(text), across = height() / 2.0, sine = std::sin(angle()),
                 cosine = std::cos(angle());
    ws_select_font(dc, slanted);
    ws_set_text_color(dc, color_);
    ws_set_back_mode(dc, WsBackMode::Transparent);
    ws_text_out(dc,
                end + WsPoint{static_cast<int32_t>(-along * cosine - across * sine),
                              static_cast<int32_t>(along * sine)},
                text);
}

// --- Shapes ------------------------------------------------------------------------------------------------

Picture::Picture(const Graph& shown, WsDc target, std::optional<WsPoint> point)
    : graph(shown), settings(shown.description.data), dc(target),
      paper(FN_IsTransparent(shown.description.back_color) ? ws_color(COLOR_BTNFACE)
                                                           : shown.description.back_color),
      series(in_order(shown.data.series_count(), settings.series_sort,
                      [&](int32_t number) { return Value(shown.data.series(number)->name); })),
      categories(in_order(shown.data.slot_count(), settings.category_sort,
                          [&](int32_t number) { return shown.data.category(number); })),
      probe(point) {}

Value Picture::shown_value(int32_t series_number, int32_t item) const {
    const Datum* datum = graph.data.item(series_number, item);
    if (datum && plotted(datum->value))
        return datum->value;
    // With plot_null_data an item without a plottable value counts as 0, and so does a missing one
    // within the categories. In a graph of 4 categories, item 3 of a series with 2 items gives 0;
    // without the setting it gives nothing.
    return settings.plot_null_data && (datum || item <= graph.data.category_count()) ? Value(0.0) : Value();
}

void Picture::fill(const WsPath& shape, const Look& look) const {
    const uint8_t opacity = FN_Opacity(look.transparency);
    const WsColor fore = mapped(look.colors[Look::Fore]);
    WsColor outline = mapped(look.colors[Look::Outline]);
    // A pattern without a fore colour has nothing to draw its lines with, so it is treated like a
    // solid area.
    if (look.pattern == enums::fillpattern::solid || fore == WS_NO_COLOR) {
        ws_fill_path(dc, shape, fore, opacity);
    } else {
        // Hatches count from 0 and patterns here from 1, so the order of the enum has to follow
        // that of the Windows hatch styles.
        const uint32_t hatch = static_cast<uint32_t>(look.pattern) - 1;
        ws_fill_path(dc, shape, mapped(look.colors[Look::Back]), opacity);
        ws_set_back_mode(dc, WsBackMode::Transparent);
        // A hatch brush knows no opacity, so its colour is mixed with the paper instead. The back
        // colour is already down, and the transparent mode keeps the gaps from covering it.
        ws_brush_path(dc, shape,
                      WsOwned(ws_create_hatch_brush(hatch, ws_mix(fore, paper, look.transparency))));
        // A hatched area without an outline is edged in its fore colour; a solid one stays
        // without.
        outline = outline == WS_NO_COLOR ? fore : outline;
    }
    ws_stroke_path(dc, shape, outline, 1, static_cast<WsPenStyle>(look.line), opacity);
}

void Picture::stroke(const WsPath& line, const Look& look) const {
    // Lines take their colour from Fore and their width from the look, whereas the outline that
    // fill() draws is 1 wide whatever the thickness.
    ws_stroke_path(dc, line, mapped(look.colors[Look::Fore]), look.thickness,
                   static_cast<WsPenStyle>(look.line), FN_Opacity(look.transparency));
}

void Picture::symbol(WsPathPoint center, double radius, const Look& look) const {
    fill(symbol_shape(center, radius, look), look);
}

void Picture::rim(WsPathPoint center, double radius, const Look& look) const {
    constexpr double WIDTH = 2.5;
    // This is the contour that symbol() fills, drawn in the paper colour to set the symbol off
    // from what lies around it. It is solid even if the look has a dashed line.
    ws_stroke_path(dc, symbol_shape(center, radius, look), paper, WIDTH, PS_SOLID,
                   FN_Opacity(look.transparency));
}

// --- Rectangles --------------------------------------------------------------------------------------------

WsRect cut_top(WsRect& rest, int32_t height) {
    // The rest shrinks first, and the strip is worked out from its new edge. Cutting 20 from 0 to
    // 100 gives 0 to 20 and leaves 20 to 100. The height isn't checked against what is left.
    rest.top += height;
    return {rest.left, rest.top - height, rest.right, rest.top};
}

WsRect cut_bottom(WsRect& rest, int32_t height) {
    // Cutting 30 from 0 to 100 gives 70 to 100 and leaves 0 to 70, so a second cut lands above the
    // first.
    rest.bottom -= height;
    return {rest.left, rest.bottom, rest.right, rest.bottom + height};
}

WsRect cut_left(WsRect& rest, int32_t width) {
    // Successive cuts lie side by side from left to right, each as high as the rest is at that
    // moment.
    rest.left += width;
    return {rest.left - width, rest.top, rest.left, rest.bottom};
}

} // namespace rbe
