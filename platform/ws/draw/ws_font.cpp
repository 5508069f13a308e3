/*
 * Turns font handles into typefaces and metrics. A font object starts out with only its
 * description; the typeface is opened the first time something measures or draws with it and is
 * then kept as long as the object. Lookups by handle go through ws_find_font, which puts the
 * default stock font in place of a handle that finds nothing. A blank typeface stands in when
 * there is no graphics module.
 */
#include "ws/draw/ws_object_table.h"
#include "ws/graphics/ws_graphics.h"

namespace {

// Without the graphics module every text is one line without width.
struct BlankText final : WsShapedText {
    void draw_line(const WsRaster&, size_t, WsPixel, double) const override {}
};

struct BlankTypeface final : WsTypeface {
    BlankTypeface() { metrics = {.height = 1, .ascent = 1, .average_width = 1, .max_width = 1}; }

    std::unique_ptr<WsShapedText> shape(std::u16string_view text, const WsLayoutOptions&) const override {
        auto blank = std::make_unique<BlankText>();
        blank->lines = {{.length = text.size()}};
        // A text has one place more than it has units, for the position after the last: 3 units
        // give 4 places, and an empty text still has 1.
        blank->places.resize(text.size() + 1);
        return blank;
    }
};

WsFont stock_font(std::u16string_view face, int32_t weight, uint8_t pitch) {
    WsLogFont description = {.height = WS_DEFAULT_FONT_HEIGHT,
                             .weight = weight,
                             .charset = SHIFTJIS_CHARSET,
                             .pitch_and_family = pitch};
    description.set_face(face);
    return ws_new_stock_object<WsFontObject>(description);
}

} // namespace

void WsLogFont::set_face(std::u16string_view name) {
    // copy() writes no terminator, so the zeros laid down first end the name, of which at most 31
    // units fit. They also wipe what is left of a longer former name, which a comparison of two
    // records would otherwise see.
    std::ranges::fill(face_name, u'\0');
    name.copy(face_name, std::size(face_name) - 1);
}

const WsTypeface& WsFontObject::typeface() {
    // Threads that ask for the same font at once wait here until the first has opened it.
    std::call_once(opened, [&] {
        face = ws_graphics() ? ws_graphics()->open_typeface(description) : std::make_unique<BlankTypeface>();
    });
    return *face;
}

std::shared_ptr<WsFontObject> ws_find_font(WsFont font) {
    const auto object = ws_find_object<WsFontObject>(font);
    return object ? object : ws_find_object<WsFontObject>(ws_default_font());
}

WsFont ws_create_font(const WsLogFont& description) {
    return ws_new_object<WsFontObject>(description);
}

WsFont ws_default_font() {
    static const WsFont font = stock_font(WS_DEFAULT_FACE, FW_NORMAL, VARIABLE_PITCH);
    return font;
}

WsFont ws_bold_font() {
    static const WsFont font = stock_font(WS_DEFAULT_FACE, FW_BOLD, VARIABLE_PITCH);
    return font;
}

WsLogFont ws_font_description(WsFont font) {
    return ws_find_font(font)->description;
}

WsFontMetrics ws_font_metrics(WsFont font) {
    // The temporary share lives to the end of the statement, so the metrics are copied out before
    // the font can end.
    return ws_find_font(font)->typeface().metrics;
}

bool ws_face_has_charset(std::u16string_view face, uint8_t charset) {
    return ws_graphics() && ws_graphics()->face_has_charset(face, charset);
}
