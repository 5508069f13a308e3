/*
 * Pins down the text functions: comparison, letter case, collation, conversion between UTF-16 and
 * code pages, pattern search, length and reading direction. Most tests walk a table of inputs with
 * their expected results, and others try every length, position or pair, so that a faster path
 * inside a function can't differ from the plain one. Conversions come in two kinds that are
 * checked side by side: a strict one that gives nothing on failure, and a lenient one that puts in
 * replacements. The code page is a setting that outlasts a call, so the test that changes it also
 * puts it back.
 */
#include "shr/text/shr_bidi.h"
#include "shr/text/shr_collation_prefix.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <locale.h>
#include <vector>
#include <wctype.h>

namespace {

// Only the sign of a comparison counts, so any size of result is reduced to -1, 0 or 1: for 7 it
// is 1 - 0, for -7 it is 0 - 1.
int sign(int number) {
    return (number > 0) - (number < 0);
}

TEST(Text, CopiesEndWithTheirHeapOrAlone) {
    ShrHeap* heap = shr_heap_create(0);
    char16_t* copy = shr_str_dup(heap, u"日本 text", SHR_BASE_POOL);
    EXPECT_EQ(std::u16string(copy), u"日本 text");
    shr_heap_destroy(heap);

    char16_t* plain = shr_str_dup_plain(u"");
    EXPECT_EQ(plain[0], 0);
    shr_mem_delete(plain);
}

TEST(Text, ComparisonsFoldWhatTheySay) {
    // The numbers are the expected signs of the three comparisons. Names fold ASCII letters only,
    // so É and é differ there but are equal when lowered. Lowering goes unit by unit: ΣΑΣ becomes
    // σασ, whose last letter U+03C3 lies above the ς (U+03C2) of the other text, hence 1. The last
    // row shows that units are compared and not code points, as U+FFFF comes after a surrogate
    // pair.
    struct {
        const char16_t* a;
        const char16_t* b;
        int units, names, lowered;
    } cases[] = {
        {u"abc", u"abc", 0, 0, 0},   {u"abc", u"ABC", 1, 0, 0},
        {u"ab", u"abc", -1, -1, -1}, {u"É", u"é", -1, -1, 0},
        {u"_a", u"Ba", 1, -1, -1}, // '_' stands between capitals and small letters
        {u"ΣΑΣ", u"σας", -1, -1, 1}, {u"\xFFFF", u"\xD800\xDC00", 1, 1, 1},
    };
    for (const auto& c : cases) {
        const std::string shown = shr_to_utf8(c.a) + " " + shr_to_utf8(c.b);
        EXPECT_EQ(sign(shr_compare_units(c.a, c.b)), c.units) << shown;
        EXPECT_EQ(sign(shr_compare_names(c.a, c.b)), c.names) << shown;
        EXPECT_EQ(sign(shr_compare_lowered(c.a, c.b)), c.lowered) << shown;
        EXPECT_EQ(shr_names_equal(c.a, c.b), c.names == 0) << shown;
    }
}

// The C library knows the letters too, where it has a locale of any language. Newer versions may know more
// pairs, but none in these blocks, which leave out the two letters that Unicode 16 gave capitals.
TEST(Text, CaseOfLettersIsUnicodes) {
    locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (!locale) {
        GTEST_SKIP() << "no UTF-8 locale here";
    }
    const std::pair<wint_t, wint_t> blocks[] = {{0x0001, 0x019A}, {0x019C, 0x0263}, {0x0265, 0x058F},
                                                {0x10A0, 0x10FF}, {0x1E00, 0x1FFF}, {0x2100, 0x24FF},
                                                {0x3000, 0xA6FF}, {0xAC00, 0xFFFF}};
    for (const auto& [first, last] : blocks) {
        // The counter is wider than char16_t, because the last block ends at 0xFFFF and a 16-bit
        // counter would wrap to 0 and never leave the loop.
        for (wint_t unit = first; unit <= last; ++unit) {
            EXPECT_EQ(shr_lower_unit(static_cast<char16_t>(unit)), towlower_l(unit, locale))
                << std::hex << unit;
            EXPECT_EQ(shr_upper_unit(static_cast<char16_t>(unit)), towupper_l(unit, locale))
                << std::hex << unit;
        }
    }
    freelocale(locale);
}

// Neighbours may share a prefix, since is_sorted accepts equal keys. A prefix may thus leave a
// pair undecided, but must never contradict the full order.
static bool prefixes_ascend(const std::vector<std::u16string>& ordered) {
    const auto prefix = [](const std::u16string& text) {
        return shr_collation_prefix(text.c_str());
    };
    return std::ranges::is_sorted(ordered, {}, prefix);
}

TEST(Text, CollationOrdersAsPeopleExpect) {
    // The lines stand in ascending order, and a new one must go to its exact place. Each needs its
    // closing newline, as the loop below drops whatever follows the last one. The empty text can't
    // be told from the layout, so it is put in front by hand.
    const std::u16string lines =
        u"\t\n x\n-1\n1\n１\n10\n2\n"
        u"a\nA\nａ\ná\na b\nab\naB\nAb\náb\nac\nÄrger\ncote\ncoté\ncôte\nzebra\nα\nя\n"
        u"あ\nア\nｱ\nあい\nかあと\nカート\nがある\nは\nハ\nば\nバ\nﾊﾞ\nぱ\nはん\n"
        u"一丁\n亜\n\xD840\xDC0B\n\xE000\n";
    std::vector<std::u16string> ordered = {u""};
    for (size_t at = 0, end; (end = lines.find(u'\n', at)) != lines.npos; at = end + 1) {
        ordered.push_back(lines.substr(at, end - at));
    }
    EXPECT_TRUE(prefixes_ascend(ordered));
    // Both directions of each pair are tried, and each text against itself, so only identical
    // texts may compare as equal: even 1 and its full-width form differ.
    for (size_t i = 0; i < ordered.size(); ++i) {
        for (size_t j = 0; j < ordered.size(); ++j) {
            EXPECT_EQ(sign(shr_collate(ordered[i].c_str(), ordered[j].c_str())), i < j ? -1 : i > j)
                << shr_to_utf8(ordered[i]) << " " << shr_to_utf8(ordered[j]);
        }
    }
    for (size_t length = 0; length < 20; ++length) { // wherever the difference lies
        const std::u16string same(length, u'n'), first = same + u"é", second = same + u"f";
        EXPECT_LT(shr_collate(first.c_str(), second.c_str()), 0);
        EXPECT_GT(shr_collate(second.c_str(), same.c_str()), 0);
        EXPECT_EQ(shr_collate(first.c_str(), std::u16string(first).c_str()), 0);
    }
    // A null text is accepted: it equals another null and comes before the empty text.
    EXPECT_EQ(shr_collate(nullptr, nullptr), 0);
    EXPECT_LT(shr_collate(nullptr, u""), 0);
    EXPECT_GT(shr_collate(u"", nullptr), 0);
}

// Sorting and searching rely on it, whatever the text is.
TEST(Text, CollationIsATotalOrder) {
    // The last two units are the halves of one surrogate pair. Combining them freely with the rest
    // also gives lone and reversed halves, which must have their place in the order too.
    const std::u16string alphabet = u"aAáＡ-カｶがﾞ\x3099ーァ\x0301\xD840\xDC0B";
    std::vector<std::u16string> texts;
    for (char16_t first : alphabet) {
        for (char16_t second : alphabet) {
            texts.push_back({first, second});
            texts.push_back({u'カ', first, second});
        }
    }
    std::sort(texts.begin(), texts.end(), [](const std::u16string& a, const std::u16string& b) {
        return shr_collate(a.c_str(), b.c_str()) < 0;
    });
    EXPECT_TRUE(prefixes_ascend(texts));
    for (size_t i = 0; i < texts.size(); ++i) {
        for (size_t j = 0; j < texts.size(); ++j) {
            // After the sort, the position alone tells the expected sign. This would fail if the
            // order weren't transitive, or if two different texts, such as those with カ and ｶ in
            // the same place, compared as equal.
            const int expected = texts[i] == texts[j] ? 0 : i < j ? -1 : 1;
            ASSERT_EQ(sign(shr_collate(texts[i].c_str(), texts[j].c_str())), expected)
                << shr_to_utf8(texts[i]) << " " << shr_to_utf8(texts[j]);
        }
    }
}

TEST(Text, CodePagesConvertBothWays) {
    struct {
        uint32_t code_page;
        std::u16string text;
        std::string bytes;
    } cases[] = {
        {932, u"A\\~漢字ｶﾅ①～\xE000", "A\\~\x8A\xBF\x8E\x9A\xB6\xC5\x87\x40\x81\x60\xF0\x40"},
        {1252, u"é€", "\xE9\x80"},
        {500, u"A1", "\xC1\xF1"}, // an EBCDIC page: no ASCII in it
        {SHR_UTF8, u"é漢\xD83D\xDE00", "\xC3\xA9\xE6\xBC\xA2\xF0\x9F\x98\x80"},
        {SHR_UTF8, u"\xDC00\xD800x", "\xED\xB0\x80\xED\xA0\x80x"}, // lone surrogates
    };
    // Where everything can be converted, the strict and the lenient functions must agree. In the
    // last row the surrogates stand in reverse order, so they form no pair and each takes three
    // bytes of its own.
    for (const auto& c : cases) {
        EXPECT_EQ(shr_wide_to_bytes(c.text, c.code_page), c.bytes);
        EXPECT_EQ(shr_bytes_to_wide(c.bytes, c.code_page), c.text);
        EXPECT_EQ(shr_to_bytes(c.text, c.code_page), c.bytes);
        EXPECT_EQ(shr_to_wide(c.bytes, c.code_page), c.text);
    }

    std::u16string all; // long enough for several rounds of the converter
    for (char16_t unit = u'一'; unit < u'龠'; ++unit) {
        if (shr_wide_to_bytes({&unit, 1}, 932)) {
            all += unit;
        }
    }
    // Without a lower bound the round trip below would also pass with an empty text, if the strict
    // conversion refused every character.
    EXPECT_GT(all.size(), 6000u);
    EXPECT_EQ(shr_to_wide(shr_to_bytes(all, 932), 932), all);
}

// Some pages are known to have ASCII in them, and convert that without the C library.
TEST(Text, AsciiIsTheSameWithAndWithoutAConverter) {
    std::u16string wide;
    // The text begins with U+0000, so the conversions must go by the length and not stop at a
    // terminator.
    for (char16_t unit = 0; unit < 0x80; ++unit)
        wide += unit;
    for (const uint32_t page : {932, 1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258, 500}) {
        // The empty fallback turns a failed conversion into a mismatch below, since the wide text
        // is never empty.
        const std::string bytes = shr_wide_to_bytes(wide, page).value_or("");
        EXPECT_EQ(shr_to_bytes(wide, page), bytes) << page;
        EXPECT_EQ(shr_to_wide(bytes, page), wide) << page;
    }
}

// Runs of ASCII are converted at once, wherever they begin and end.
TEST(Text, Utf8KeepsTextsOfEveryLength) {
    for (size_t length = 0; length < 20; ++length) {
        std::u16string text;
        for (size_t i = 0; i < length; ++i)
            text += static_cast<char16_t>(u'a' + i);
        EXPECT_EQ(shr_from_utf8(shr_to_utf8(text)), text);
        EXPECT_EQ(shr_to_utf8(text), std::string(text.begin(), text.end()));
        // An é in each place in turn splits the ASCII run there. It takes two bytes, so all that
        // follows is shifted by one.
        for (size_t i = 0; i < length; ++i) {
            std::u16string accented = text;
            accented[i] = u'\u00E9';
            EXPECT_EQ(shr_from_utf8(shr_to_utf8(accented)), accented);
        }
    }
}

TEST(Text, WhatCantBeConvertedIsToldOrReplaced) {
    // A surrogate pair is one character and gets one question mark, and the lone half after it
    // gets another.
    EXPECT_EQ(shr_to_bytes(u"aéb\xD83D\xDE00\xD800", 932), "a?b??");
    EXPECT_FALSE(shr_wide_to_bytes(u"aéb", 932));

    // The rows fix how many replacements there are. A cut-off but valid beginning such as E6 BC
    // counts once, while in C0 80 FF no byte can begin or continue a character and each counts. In
    // page 932 an ASCII byte after a lead byte that it doesn't fit is kept: 85 41 gives a
    // replacement and then A. A second byte outside ASCII, as in FC FC, is swallowed with the
    // first.
    struct {
        uint32_t code_page;
        std::string bytes;
        std::u16string text;
    } cases[] = {
        {932, "a\x85\x41z\x80\x8A",
         u"a\xFFFD"
         u"Az\xFFFD\xFFFD"},
        {932, "\xFC\xFCz", u"\xFFFDz"},
        {SHR_UTF8, "a\xC3z", u"a\xFFFDz"},
        {SHR_UTF8, "\xE6\xBC", u"\xFFFD"},
        {SHR_UTF8, "\xC0\x80\xFF", u"\xFFFD\xFFFD\xFFFD"},
        {SHR_UTF8, "\xF4\x90\x80\x80", u"\xFFFD\xFFFD\xFFFD\xFFFD"}, // beyond the last character
        {SHR_UTF8, "\xE0\x80\x80", u"\xFFFD\xFFFD\xFFFD"},           // not the shortest form
    };
    for (const auto& c : cases) {
        EXPECT_EQ(shr_to_wide(c.bytes, c.code_page), c.text);
        EXPECT_FALSE(shr_bytes_to_wide(c.bytes, c.code_page));
    }

    // With an unknown page the strict functions refuse even ASCII, while the lenient ones keep
    // ASCII and replace the rest.
    EXPECT_FALSE(shr_wide_to_bytes(u"a", 31337));
    EXPECT_FALSE(shr_bytes_to_wide("a", 31337));
    EXPECT_EQ(shr_to_bytes(u"aé", 31337), "a?");
    EXPECT_EQ(shr_to_wide("a\xE9", 31337), u"a\xFFFD");
}

TEST(Text, TheCodePageKnowsItsLeadBytes) {
    EXPECT_EQ(shr_code_page(), 932u);
    for (int byte = 0; byte < 256; ++byte) {
        const bool lead = (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
        EXPECT_EQ(shr_is_lead_byte(static_cast<uint8_t>(byte)), lead) << byte;
    }
    EXPECT_FALSE(shr_set_code_page(31337));
    // A refused page leaves the former one in force.
    EXPECT_EQ(shr_code_page(), 932u);
    EXPECT_TRUE(shr_set_code_page(1252));
    EXPECT_FALSE(shr_is_lead_byte(0x81));
    EXPECT_TRUE(shr_set_code_page(932));
}

TEST(Text, PatternsAreFoundAnywhere) {
    // A pattern may match anywhere unless ^ opens it or $ closes it; elsewhere both signs stand
    // for themselves, as in a$b^. Case is ignored. A star with nothing before it and a backslash
    // with nothing after it are never found, not even in a text that equals the pattern.
    struct {
        const char16_t* pattern;
        const char16_t* text;
        bool found;
    } cases[] = {
        {u".*", u"", true},
        {u".+\\.sr", u"W_Main.SRW", true},
        {u".+\\.srw$", u"w_main.srw", true},
        {u".+\\.srw$", u"w_main.srwx", false},
        {u".+\\.srw$", u".srw", false},
        {u".*\\.rbo", u"d_list.rbo", true},
        {u".+\\.rbo$", u"d_listrbo", false},
        {u"^ab", u"xab", false},
        {u"^a*b$", u"aaab", true},
        {u"^a*b$", u"b", true},
        {u"^a+b$", u"b", false},
        {u"a$b^", u"xa$b^", true},
        {u"a\\*", u"a*", true},
        {u"a\\*", u"aa", false},
        {u"*a", u"*a", false},
        {u"a\\", u"a\\", false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(shr_pattern_found(c.pattern, c.text), c.found)
            << shr_to_utf8(c.pattern) << " " << shr_to_utf8(c.text);
    }
    // Nine starred letters can share 5000 letters in so many ways that a search which tried every
    // split would practically never end.
    const std::u16string text(5000, u'a');
    EXPECT_FALSE(shr_pattern_found(u"a*a*a*a*a*a*a*a*a*b", text.c_str()));
}

} // namespace

TEST(Text, LengthIsFoundFromEveryStartAndBetweenOtherEnds) {
    for (size_t start = 1; start < 34; ++start) {
        for (size_t length = 0; length < 100; ++length) {
            // The filler U+0100 has a zero byte in each unit, which a scan by bytes would take for
            // the end. The zero before the start must not count either. The furthest end is 33 +
            // 99 = 132, within the 140 units.
            std::u16string units(140, u'\x100');
            units[start - 1] = units[start + length] = 0;
            ASSERT_EQ(shr_str_length(&units[start]), length);
        }
    }
}

// Digits, punctuation, spaces and emoji are passed over until the first letter decides. A text
// without any letter doesn't count as right to left.
TEST(Text, TheFirstLetterTellsHowATextIsRead) {
    for (const char16_t* text : {u"שלום", u"(5) – 😀 \u201cمرحبا\u201d abc"})
        EXPECT_TRUE(shr_begins_right_to_left(text)) << shr_to_utf8(text);
    for (const char16_t* text : {u"", u"12.5 %", u"Łódź שלום", u"हिन्दी", u"、中文", u"œuvre"})
        EXPECT_FALSE(shr_begins_right_to_left(text)) << shr_to_utf8(text);
}
