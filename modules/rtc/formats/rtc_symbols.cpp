// The signs of the symbol fonts, which have them in the place of letters.
#include "rtc/formats/rtc_formats.h"

#include "shr/text/shr_text.h"

namespace rtc {

namespace {

constexpr char16_t FIRST = 0x20, FIRST_UPPER = 0xA0;

// The font "Symbol". A blank stands where it has none.
constexpr std::u16string_view LOWER_SIGNS = u" !∀#∃%&∋()∗+,−./0123456789:;<=>?"
                                            u"≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_"
                                            u"‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼";
constexpr std::u16string_view UPPER_SIGNS = u"\u00A0ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵"
                                            u"ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓"
                                            u"◊〈®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪ 〉∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭";
static_assert(LOWER_SIGNS.size() == 0x7F - FIRST && UPPER_SIGNS.size() == 0xFF - FIRST_UPPER);

// The usual ones of "Wingdings". The bullets among them are those of other fonts too.
constexpr std::pair<char16_t, char16_t> PICTURES[] = {
    {0x28, u'☎'}, {0x2A, u'✉'}, {0x4A, u'☺'}, {0x4C, u'☹'}, {0x6C, u'●'}, {0x6E, u'■'},
    {0x6F, u'□'}, {0x71, u'❑'}, {0x75, u'◆'}, {0x76, u'❖'}, {0xA7, u'▪'}, {0xA8, u'☐'},
    {0xB7, u'•'}, {0xD8, u'➢'}, {0xDF, u'←'}, {0xE0, u'→'}, {0xE1, u'↑'}, {0xE2, u'↓'},
    {0xE8, u'➔'}, {0xF0, u'⇨'}, {0xFB, u'✗'}, {0xFC, u'✓'}, {0xFD, u'☒'}, {0xFE, u'☑'}};

} // namespace

bool is_symbol_font(std::u16string_view face) {
    return shr_names_equal(face, u"Symbol") || shr_names_equal(face, u"Wingdings");
}

char16_t symbol_of(std::u16string_view face, char16_t unit) {
    constexpr char16_t FIRST_SYMBOL = 0xF000, LAST_SYMBOL = 0xF0FF; // They can be written as these too.
    const char16_t code = unit >= FIRST_SYMBOL && unit <= LAST_SYMBOL ? unit - FIRST_SYMBOL : unit;
    if (shr_names_equal(face, u"Symbol")) {
        const bool is_upper = code >= FIRST_UPPER;
        const std::u16string_view signs = is_upper ? UPPER_SIGNS : LOWER_SIGNS;
        const size_t index = code - (is_upper ? FIRST_UPPER : FIRST);
        return index < signs.size() ? signs[index] : code;
    }
    const auto picture = std::ranges::find(PICTURES, code, &std::pair<char16_t, char16_t>::first);
    const bool has_letters = code < FIRST_UPPER && !shr_names_equal(face, u"Wingdings"); // as barcodes do
    return has_letters || picture == std::end(PICTURES) ? code : picture->second;
}

} // namespace rtc
