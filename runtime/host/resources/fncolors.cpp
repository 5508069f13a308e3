// Colours, brushes and fonts.
#include "host/resources/fncache.h"
#include "shr/text/shr_text.h"
#include "ws/ws_screen.h"

namespace {

constexpr FN_COLOR RGB_BITS = 0xFFFFFF;

// The first bit that is set decides.
constexpr std::pair<FN_COLOR, WsColorIndex> NAMED_COLORS[] = {
    {FN_COLOR_WINDOW, COLOR_WINDOW},
    {FN_COLOR_WINDOW_TEXT, COLOR_WINDOWTEXT},
    {FN_COLOR_WORKSPACE, COLOR_APPWORKSPACE},
    {FN_COLOR_BUTTON_FACE, COLOR_BTNFACE},
};

// Beyond the system's indexes lie the colours of links.
constexpr uint32_t FIRST_LINK_COLOR = 128;
// Indexed from FIRST_LINK_COLOR on, so 128 is the blue one.
constexpr WsColor LINK_COLORS[] = {ws_rgb(0, 0, 255), ws_rgb(255, 0, 0), ws_rgb(128, 0, 128),
                                   ws_rgb(128, 0, 128)};

// For example, 129 becomes 1 and gives red, while 132 becomes 4, past the end of the table, and
// gives white.
WsColor indexed_color(uint32_t index) {
    if (index < FIRST_LINK_COLOR)
        return ws_system_color(index);
    index -= FIRST_LINK_COLOR;
    return index < std::size(LINK_COLORS) ? LINK_COLORS[index] : ws_rgb(255, 255, 255);
}

constexpr std::pair<std::u16string_view, WsCharset> FACE_ENDINGS[] = {
    {u" CE", EASTEUROPE_CHARSET},
    {u" CYR", RUSSIAN_CHARSET},
    {u" Greek", GREEK_CHARSET},
    {u" TUR", TURKISH_CHARSET},
};

uint8_t charset_of(const WsLogFont& font) {
    const std::u16string_view face = font.face();
    for (const auto& [ending, charset] : FACE_ENDINGS) {
        // The name must be longer than the ending, so a bare ending isn't one. "Sans CYR" has 8
        // characters; its last 4 match, and the font gets RUSSIAN_CHARSET whatever its own charset
        // says.
        if (face.size() > ending.size() && shr_names_equal(face.substr(face.size() - ending.size()), ending))
            return charset;
    }
    return font.charset;
}

} // namespace

WsLogFont FN_ResFontInPixels(WsLogFont font) {
    // Only heights in points are converted; 0 and heights above it pass unchanged.
    if (font.height < 0)
        font.height = ws_points_to_pixels(font.height);
    return font;
}

WsColor FN_ResMapColor(FN_COLOR color) {
    for (const auto& [bit, index] : NAMED_COLORS) {
        if (color & bit)
            return ws_color(index);
    }
    // Reached when no named bit is set. 0x08000081 has the index bit, and its low bits are 129, so
    // it gives the second link colour, red.
    return color & FN_COLOR_BY_INDEX ? indexed_color(color & RGB_BITS) : color & RGB_BITS;
}

WsColor FN_ResGetColor(FN_COLOR color) {
    return FN_ResMapColor(color);
}

WsOwned FN_CreateFillBrush(FN_COLOR color) {
    // Must come before the pattern is read: the transparent bit lies in the top byte too and would
    // pass for pattern 32.
    if (FN_IsTransparent(color))
        return WsOwned(ws_null_brush());
    // Patterns count from 1 and hatch styles from 0: 0x030000FF is style 2 in the colour 0x0000FF.
    // A top byte of 0 means a solid brush.
    const uint32_t pattern = color >> FN_COLOR_PATTERN_SHIFT;
    return WsOwned(pattern ? ws_create_hatch_brush(pattern - 1, color & RGB_BITS)
                           : ws_create_solid_brush(color));
}

FN_RESOURCE FN_ResCreateBrush(COB_THIS* ctx, FN_COLOR color) {
    // The key is the whole value, so one colour with two patterns makes two entries.
    return FN_ResCacheShare(ctx, FN_RESKIND::Brush, color, [&] { return FN_CreateFillBrush(color); });
}

FN_RESOURCE FN_ResCreateFont(COB_THIS* ctx, WsLogFont description) {
    // Done before the description becomes the key, so that fonts are told apart by the charset
    // they really get. The key keeps a height in points; the conversion happens only when the font
    // is made.
    description.charset = charset_of(description);
    return FN_ResCacheShare(ctx, FN_RESKIND::Font, description,
                            [&] { return ws_create_font(FN_ResFontInPixels(description)); });
}
