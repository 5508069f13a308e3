// Which installed fonts stand for a face. Left to fontconfig, a face that isn't installed would come out in
// whatever the desktop prefers, and forms would no longer fit their texts.
#include "ws/graphics/graphics_parts.h"
#include "ws/graphics/graphics_unicode.h"

#include <fontconfig/fontconfig.h>

namespace {

constexpr std::string_view SANS = "Liberation Sans,VL PGothic";
constexpr std::string_view SERIF = "Liberation Serif,VL PGothic";
constexpr std::string_view FIXED = "VL Gothic";
constexpr std::string_view TYPEWRITER = "Liberation Mono,VL Gothic";
constexpr std::string_view MINCHO = "BIZ UDMincho,VL Gothic"; // Forms and letters are set in it.
constexpr std::string_view PROPORTIONAL_MINCHO = "Liberation Serif,BIZ UDPMincho,VL PGothic";

// The faces that applications count on. Their names are given as `folded` makes them.
constexpr struct KnownFace {
    std::string_view name;
    std::string_view families;
    bool japanese;
} KNOWN_FACES[] = {
    {"ms ui gothic", SANS, true},
    {"ms pgothic", SANS, true},
    {"ms pゴシック", SANS, true},
    {"ms gothic", FIXED, true},
    {"ms ゴシック", FIXED, true},
    {"ms pmincho", PROPORTIONAL_MINCHO, true},
    {"ms p明朝", PROPORTIONAL_MINCHO, true},
    {"ms mincho", MINCHO, true},
    {"ms 明朝", MINCHO, true},
    {"system", SANS, true},
    {"fixedsys", FIXED, true},
    {"terminal", FIXED, true},
    {"arial", SANS, false},
    {"tahoma", SANS, false},
    {"ms sans serif", SANS, false},
    {"ms serif", SERIF, false},
    {"times new roman", SERIF, false},
    {"courier", TYPEWRITER, false},
    {"courier new", TYPEWRITER, false},
};

// A font that has this letter was made for the character set. All other sets are taken for Latin.
constexpr struct {
    WsCharset charset;
    char32_t letter;
} CHARSET_LETTERS[] = {
    {SHIFTJIS_CHARSET, U'あ'},    {HANGUL_CHARSET, U'한'},     {GB2312_CHARSET, U'这'},
    {CHINESEBIG5_CHARSET, U'們'}, {GREEK_CHARSET, U'λ'},       {TURKISH_CHARSET, U'ğ'},
    {HEBREW_CHARSET, U'\u05D0'},  {ARABIC_CHARSET, U'\u0627'}, {RUSSIAN_CHARSET, U'ж'},
    {THAI_CHARSET, U'\u0E01'},    {EASTEUROPE_CHARSET, U'ř'},  {SYMBOL_CHARSET, U'\uF041'},
};

// The name in lower case, with full-width letters and blanks made plain.
std::string folded(std::u16string_view face) {
    const Owned<char, g_free> plain(g_utf8_normalize(to_utf8(face).c_str(), -1, G_NORMALIZE_NFKC));
    const Owned<char, g_free> lower(g_ascii_strdown(plain.get(), -1));
    return lower.get();
}

const KnownFace* known_face(std::u16string_view face) {
    const KnownFace* found = std::ranges::find(KNOWN_FACES, folded(face), &KnownFace::name);
    return found == std::end(KNOWN_FACES) ? nullptr : found;
}

// With a letter, the font must have that too.
bool is_installed(const std::string& family, char32_t letter = 0) {
    const Owned<FcPattern, FcPatternDestroy> pattern(FcPatternCreate());
    FcPatternAddString(pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family.c_str()));
    if (letter) {
        const Owned<FcCharSet, FcCharSetDestroy> letters(FcCharSetCreate());
        FcCharSetAddChar(letters.get(), letter);
        FcPatternAddCharSet(pattern.get(), FC_CHARSET, letters.get());
    }
    const Owned<FcFontSet, FcFontSetDestroy> fonts(FcFontList(nullptr, pattern.get(), nullptr));
    return fonts && fonts->nfont > 0;
}

std::string_view stand_in(uint8_t pitch_and_family) {
    if ((pitch_and_family & WS_PITCH_MASK) == FIXED_PITCH)
        return FIXED;
    return (pitch_and_family & WS_FAMILY_MASK) == FF_ROMAN ? SERIF : SANS;
}

} // namespace

bool any_font_is_installed() {
    const FcFontSet* fonts = FcConfigGetFonts(nullptr, FcSetSystem); // Fontconfig keeps it.
    return fonts && fonts->nfont > 0;
}

std::string families_for(const WsLogFont& description) {
    if (const KnownFace* known = known_face(description.face()))
        return std::string(known->families);
    const std::string face = to_utf8(description.face());
    const std::string others(stand_in(description.pitch_and_family));
    return !face.empty() && is_installed(face) ? face + "," + others : others;
}

bool face_serves_charset(std::u16string_view face, uint8_t charset) {
    const GraphicsLock lock;
    char32_t letter = charset == DEFAULT_CHARSET ? 0 : U'a';
    for (const auto& row : CHARSET_LETTERS) {
        if (row.charset == charset)
            letter = row.letter;
    }
    const KnownFace* known = known_face(face);
    if (!known)
        return is_installed(to_utf8(face), letter);
    if (charset == SHIFTJIS_CHARSET)
        return known->japanese;
    return is_installed(std::string(known->families.substr(0, known->families.find(','))), letter);
}
