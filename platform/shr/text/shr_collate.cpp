// The order of words for people. A text is read as a row of letters, each with an accent and a form (capital,
// katakana, full width). Letters decide before accents, accents before forms, and texts alike in all of these
// are ordered by their units.
#include "shr/text/shr_collation_prefix.h"
#include "shr/text/shr_short_text.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_unit_table.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace {

// A letter, followed by its accented forms in their order.
constexpr std::u16string_view ACCENTED[] = {
    u"1¹",
    u"2²",
    u"3³",
    u"aªàáâãäåāăąǎǟǡǻȁȃȧḁạảấầẩẫậắằẳẵặæǣǽ",
    u"bḃḅḇ",
    u"cçćĉċčḉ",
    u"dďđḋḍḏḑḓ",
    u"eèéêëēĕėęěȅȇȩḕḗḙḛḝẹẻẽếềểễệ",
    u"fḟ",
    u"gĝğġģǧǵḡ",
    u"hĥħȟḣḥḧḩḫẖ",
    u"iìíîïĩīĭįıǐȉȋḭḯỉị",
    u"jĵǰ",
    u"kķǩḱḳḵ",
    u"lĺļľŀłḷḹḻḽ",
    u"mḿṁṃ",
    u"nñńņňŉŋǹṅṇṉṋ",
    u"oºòóôõöøōŏőơǒǫǭǿȍȏȫȭȯȱṍṏṑṓọỏốồổỗộớờởỡợœ",
    u"pṕṗ",
    u"rŕŗřȑȓṙṛṝṟ",
    u"sśŝşšșṡṣṥṧṩſß",
    u"tţťŧțṫṭṯṱẗ",
    u"uùúûüũūŭůűųưǔǖǘǚǜȕȗṳṵṷṹṻụủứừửữự",
    u"vṽṿ",
    u"wŵẁẃẅẇẉẘ",
    u"xẋẍ",
    u"yýÿŷȳẏẙỳỵỷỹ",
    u"zźżžẑẓẕ",
    u"αά",
    u"εέ",
    u"ηή",
    u"ιίϊΐ",
    u"μµ",
    u"οό",
    u"σς",
    u"υύϋΰ",
    u"ωώ",
    u"еёѐ",
    u"иѝ",
    u"かが",
    u"きぎ",
    u"くぐ",
    u"けげ",
    u"こご",
    u"さざ",
    u"しじ",
    u"すず",
    u"せぜ",
    u"そぞ",
    u"ただ",
    u"ちぢ",
    u"つづ",
    u"てで",
    u"とど",
    u"はばぱ",
    u"ひびぴ",
    u"ふぶぷ",
    u"へべぺ",
    u"ほぼぽ",
    u"うゔ",
};

constexpr auto ACCENTS = [] {
    ShrUnitTable<7> table;
    for (std::u16string_view row : ACCENTED) {
        for (size_t i = 1; i < row.size(); ++i) {
            table.set(row[i], static_cast<uint16_t>(i));
        }
    }
    return table;
}();

// What is added to an accented letter to get the plain one.
constexpr auto TO_PLAIN = [] {
    ShrUnitTable<7> table;
    for (std::u16string_view row : ACCENTED) {
        for (char16_t letter : row.substr(1)) {
            table.set(letter, static_cast<uint16_t>(row[0] - letter));
        }
    }
    return table;
}();

constexpr std::u16string_view SMALL_KANA = u"ぁぃぅぇぉっゃゅょゎゕゖ";
constexpr std::u16string_view LARGE_KANA = u"あいうえおつやゆよわかけ";
constexpr std::u16string_view NARROW_KANA = // U+FF61 to U+FF9D
    u"。「」、・をぁぃぅぇぉゃゅょっーあいうえおかきくけこさしすせそ"
    u"たちつてとなにぬねのはひふへほまみむめもやゆよらりるれろわん";
constexpr std::u16string_view WIDE_CURRENCY = u"¢£¬¯¦¥₩"; // U+FFE0 to U+FFE6
static_assert(SMALL_KANA.size() == LARGE_KANA.size() && NARROW_KANA.size() == 0xFF9D - 0xFF61 + 1);

// Kana by their vowel, which a long-vowel mark behind them repeats.
constexpr std::u16string_view VOWELS[] = {
    u"あかさたなはまやらわ", u"いきしちにひみりゐ",   u"うくすつぬふむゆる",
    u"えけせてねへめれゑ",   u"おこそとのほもよろを",
};

enum class Group : uint8_t { Symbol, Digit, Letter, Kana, Ideograph, Other };

struct GroupStart {
    char32_t first;
    Group group;
};

// Small and plain letters only, the others never get here.
constexpr GroupStart GROUPS[] = {
    {0x0000, Group::Symbol},  {'0', Group::Digit},         {':', Group::Symbol},
    {'a', Group::Letter},     {'{', Group::Symbol},        {0x00C0, Group::Letter},
    {0x00D7, Group::Symbol},  {0x00D8, Group::Letter},     {0x00F7, Group::Symbol},
    {0x00F8, Group::Letter},  {0x2000, Group::Symbol},     {0x2C00, Group::Letter},
    {0x2E00, Group::Symbol},  {0x3005, Group::Ideograph},  {0x3008, Group::Symbol},
    {0x3041, Group::Kana},    {0x309B, Group::Symbol},     {0x309D, Group::Kana},
    {0x30A0, Group::Symbol},  {0x30A1, Group::Kana},       {0x30FB, Group::Symbol},
    {0x30FC, Group::Kana},    {0x3100, Group::Letter},     {0x31C0, Group::Symbol},
    {0x31F0, Group::Kana},    {0x3200, Group::Symbol},     {0x3400, Group::Ideograph},
    {0x4DC0, Group::Symbol},  {0x4E00, Group::Ideograph},  {0xA000, Group::Letter},
    {0xD800, Group::Other},   {0xF900, Group::Ideograph},  {0xFB00, Group::Letter},
    {0xFE00, Group::Symbol},  {0xFE70, Group::Letter},     {0xFF00, Group::Symbol},
    {0xFFA0, Group::Letter},  {0xFFE0, Group::Symbol},     {0x10000, Group::Letter},
    {0x1F000, Group::Symbol}, {0x20000, Group::Ideograph}, {0x40000, Group::Other},
};

uint32_t rank(char32_t code) { // never 0
    const GroupStart* next =
        std::upper_bound(std::begin(GROUPS), std::end(GROUPS), code,
                         [](char32_t c, const GroupStart& start) { return c < start.first; });
    return static_cast<uint32_t>(next[-1].group) << 24 | code;
}

// The mark's place among the accents of the letter before it; 0 for what is no mark.
uint16_t mark_accent(char16_t unit) {
    switch (unit) {
    case 0x3099:
    case 0xFF9E: return 1; // voiced
    case 0x309A:
    case 0xFF9F: return 2; // half voiced
    default: return unit >= 0x0300 && unit < 0x0370 ? unit : 0;
    }
}

// Whether the unit is read together with the one before it.
bool leans_back(char16_t unit) {
    return mark_accent(unit) != 0 || unit == u'ー' || unit == 0xFF70 || (unit & 0xFC00) == 0xDC00;
}

struct Letter {
    uint32_t rank = 0; // 0 at the end of the text
    uint16_t accent = 0;
    uint16_t form = 0;
};

constexpr uint16_t LARGE = 1; // capitals and kana of full size
constexpr uint16_t KATAKANA = 2;
constexpr uint16_t OTHER_WIDTH = 4;

// The same character in its usual width, and katakana as hiragana.
char16_t fold_form(char16_t unit, uint16_t& form) {
    if (unit >= 0xFF01 && unit <= 0xFF5E) {
        form = OTHER_WIDTH;
        return static_cast<char16_t>(unit - 0xFF01 + u'!');
    }
    if (unit >= 0xFF61 && unit <= 0xFF9D) {
        form = OTHER_WIDTH | KATAKANA;
        return NARROW_KANA[unit - 0xFF61];
    }
    if (unit >= 0xFFE0 && unit <= 0xFFE6) {
        form = OTHER_WIDTH;
        return WIDE_CURRENCY[unit - 0xFFE0];
    }
    if (unit == 0x3000) {
        form = OTHER_WIDTH;
        return u' ';
    }
    if (unit >= u'ァ' && unit <= u'ヶ') {
        form = KATAKANA;
        return static_cast<char16_t>(unit - u'ァ' + u'ぁ');
    }
    return unit;
}

class Reader {
public:
    explicit Reader(const char16_t* text) : at_(text) {}

    Letter next() {
        if (*at_ == 0) {
            return {};
        }
        const char16_t unit = *at_++;
        if ((unit & 0xFC00) == 0xD800 && (*at_ & 0xFC00) == 0xDC00) {
            return {rank(0x10000 + ((unit & 0x3FFu) << 10) + (*at_++ & 0x3FFu))};
        }
        Letter letter = read_unit(unit);
        while (const uint16_t accent = mark_accent(*at_)) {
            letter.accent = accent;
            ++at_;
        }
        return letter;
    }

private:
    Letter read_unit(char16_t unit) {
        Letter letter;
        unit = fold_form(unit, letter.form);
        if (unit == u'ー') {
            unit = vowel_;
        } else if (is_hiragana(unit)) {
            const size_t small = SMALL_KANA.find(unit);
            unit = small == SMALL_KANA.npos ? unit : LARGE_KANA[small];
            letter.form |= small == SMALL_KANA.npos ? LARGE : 0;
        } else if (const char16_t lower = shr_lower_unit(unit); lower != unit) {
            unit = lower;
            letter.form |= LARGE;
        }
        letter.accent = ACCENTS[unit];
        unit = static_cast<char16_t>(unit + TO_PLAIN[unit]);
        letter.rank = rank(unit);
        vowel_ = is_hiragana(unit) ? vowel_of(unit) : u'ー';
        return letter;
    }

    static bool is_hiragana(char16_t unit) { return unit >= u'ぁ' && unit <= u'ゖ'; }

    static char16_t vowel_of(char16_t kana) {
        for (std::u16string_view row : VOWELS) {
            if (row.find(kana) != row.npos) {
                return row[0];
            }
        }
        return u'ー';
    }

    const char16_t* at_;
    char16_t vowel_ = u'ー'; // what a long-vowel mark stands for here
};

template <class T>
int sign_of_difference(T a, T b) {
    return a < b ? -1 : a > b;
}

constexpr char16_t PLAIN = 0x80;

[[gnu::always_inline]] inline const std::array<uint32_t, PLAIN>& plain_ranks() {
    static const auto RANKS = [] {
        std::array<uint32_t, PLAIN> ranks;
        for (char16_t unit = 0; unit < PLAIN; ++unit) {
            const char16_t text[] = {unit, 0};
            ranks[unit] = Reader(text).next().rank;
        }
        return ranks;
    }();
    return RANKS;
}

// Most texts first differ in two plain letters or digits, whose ranks decide at once.
int compare_plain(char16_t a, char16_t b) {
    return a < PLAIN && b < PLAIN ? sign_of_difference(plain_ranks()[a], plain_ranks()[b]) : 0;
}

// Gives the place of a letter among the plain ones. It is odd for one that stands between two of them.
uint8_t place_among_plain(uint32_t rank) {
    static const auto SORTED = [] {
        auto ranks = plain_ranks();
        std::ranges::sort(ranks);
        return ranks;
    }();
    const auto next = std::ranges::lower_bound(SORTED, rank);
    const bool is_plain = next != SORTED.end() && *next == rank;
    return static_cast<uint8_t>(2 * (next - SORTED.begin()) - !is_plain);
}

// Letters that share a place leave the order to the whole texts, so nothing behind them counts.
uint64_t prefix_by_letters(const char16_t* text) {
    Reader letters(text);
    uint64_t prefix = 0;
    bool is_shared = false;
    for (size_t i = 0; i < sizeof prefix; ++i) {
        const uint8_t place = is_shared ? 0 : place_among_plain(letters.next().rank);
        prefix = prefix << 8 | place;
        is_shared |= place % 2;
    }
    return prefix;
}

} // namespace

int shr_collate(const char16_t* a, const char16_t* b) {
    if (!a || !b) {
        return sign_of_difference(a != nullptr, b != nullptr);
    }
    size_t i = *a == *b ? shr_common_units(a, b) : 0;
    while (a[i] == b[i]) {
        if (a[i++] == 0) {
            return 0;
        }
    }
    if (const int by_rank = compare_plain(a[i], b[i])) {
        return by_rank;
    }
    const int by_unit = sign_of_difference(a[i], b[i]);
    // What stands before the letter with the first difference is the same in both texts.
    while (i > 0 && leans_back(a[--i])) {
    }
    Reader letters_a(a + i);
    Reader letters_b(b + i);
    int by_accent = 0;
    int by_form = 0;
    for (;;) {
        const Letter x = letters_a.next();
        const Letter y = letters_b.next();
        if (x.rank != y.rank) {
            return sign_of_difference(x.rank, y.rank);
        }
        if (x.rank == 0) {
            return by_accent ? by_accent : by_form ? by_form : by_unit;
        }
        by_accent = by_accent ? by_accent : sign_of_difference(x.accent, y.accent);
        by_form = by_form ? by_form : sign_of_difference(x.form, y.form);
    }
}

uint64_t shr_collation_prefix(const char16_t* text) {
    static const auto PLACES = [] {
        std::array<uint8_t, PLAIN> places;
        std::ranges::transform(plain_ranks(), places.begin(), place_among_plain);
        return places;
    }();
    uint64_t prefix = 0;
    const char16_t* at = text;
    for (size_t i = 0; i < sizeof prefix; ++i) {
        if (*at >= PLAIN)
            return prefix_by_letters(text);
        prefix = prefix << 8 | PLACES[*at];
        at += *at != 0;
    }
    return prefix;
}
