// Fonts. Every face shows Latin and Japanese; one that isn't installed is drawn with a face like it. Making a
// font loads nothing, measuring and drawing with it do. Wherever a font is asked for, 0 and a dead handle
// stand for the default font.
#pragma once

#include "ws/draw/ws_objects.h"

#include <string_view>

constexpr std::u16string_view WS_DEFAULT_FACE = u"MS UI Gothic";
constexpr int32_t WS_DEFAULT_FONT_HEIGHT = -12;

enum WsFontWeight : int32_t { FW_DONTCARE = 0, FW_NORMAL = 400, FW_BOLD = 700 };

enum WsCharset : uint8_t {
    ANSI_CHARSET = 0,
    DEFAULT_CHARSET = 1,
    SYMBOL_CHARSET = 2,
    SHIFTJIS_CHARSET = 128,
    HANGUL_CHARSET = 129,
    GB2312_CHARSET = 134,
    CHINESEBIG5_CHARSET = 136,
    GREEK_CHARSET = 161,
    TURKISH_CHARSET = 162,
    HEBREW_CHARSET = 177,
    ARABIC_CHARSET = 178,
    RUSSIAN_CHARSET = 204,
    THAI_CHARSET = 222,
    EASTEUROPE_CHARSET = 238,
};

enum WsPitchAndFamily : uint8_t {
    FIXED_PITCH = 0x01,
    VARIABLE_PITCH = 0x02,
    WS_PITCH_MASK = 0x03,
    FF_ROMAN = 0x10,
    FF_SWISS = 0x20,
    FF_MODERN = 0x30,
    WS_FAMILY_MASK = 0xF0,
};

// The record has no padding, so that two can be compared byte by byte.
struct WsLogFont {
    int32_t height = 0;     // in pixels: below 0 of the characters, above 0 of a line; 0 is the default
    int32_t width = 0;      // kept, without effect
    int32_t escapement = 0; // tenths of a degree against the clock; ws_text_out honours it
    int32_t orientation = 0;
    int32_t weight = FW_DONTCARE;
    uint8_t italic = 0;
    uint8_t underline = 0;
    uint8_t strike_out = 0;
    uint8_t charset = ANSI_CHARSET;
    uint8_t out_precision = 0;
    uint8_t clip_precision = 0;
    uint8_t quality = 0;
    uint8_t pitch_and_family = 0; // chooses the stand-in for a face that isn't installed
    char16_t face_name[32] = {};

    bool operator==(const WsLogFont&) const = default;

    std::u16string_view face() const {
        const std::u16string_view all(face_name, std::size(face_name));
        return all.substr(0, all.find(u'\0'));
    }
    void set_face(std::u16string_view name); // A long name is cut.
};
static_assert(sizeof(WsLogFont) == 92);

struct WsFontMetrics {
    int32_t height = 0; // of a line: ascent + descent
    int32_t ascent = 0;
    int32_t descent = 0;
    int32_t internal_leading = 0; // what a line has more than the size of the characters
    int32_t average_width = 0;    // of the Latin letters
    int32_t max_width = 0;
    bool fixed_pitch = false;
};

WsFont ws_create_font(const WsLogFont& description);

WsFont ws_default_font(); // a stock object, as is the next
WsFont ws_bold_font();

WsLogFont ws_font_description(WsFont font);
WsFontMetrics ws_font_metrics(WsFont font);

// Whether the face is known here and was made for the character set; any known face has DEFAULT_CHARSET.
bool ws_face_has_charset(std::u16string_view face, uint8_t charset);
