/*
 * Checks the table of user-visible texts in Japanese and English, and which of the two a process
 * picks. The first test expands the table's include file into rows and compares both languages of
 * each text by their parts in braces and their ampersands. The second starts a process per set of
 * locale variables.
 */
#include "shr/text/shr_texts.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <set>

namespace {

// Takes the one character after each opening brace. A multiset ignores the order, which differs
// between languages, but notices a part that is used twice in one of them.
std::multiset<char16_t> parts_of(std::u16string_view text) {
    std::multiset<char16_t> parts;
    for (size_t at = 0; (at = text.find(u'{', at)) != text.npos; ++at)
        parts.insert(text[at + 1]);
    return parts;
}

TEST(Texts, HaveTheSamePartsAndAMarkedLetterInBothLanguages) {
    const struct {
        const char* name;
        std::u16string_view japanese, english;
    } rows[] = {
#define SHR_TEXT(name, japanese, english) {#name, japanese, english},
#include "shr/text/shr_texts.inc"
#undef SHR_TEXT
    };
    for (const auto& row : rows) {
        EXPECT_EQ(parts_of(row.japanese), parts_of(row.english)) << row.name;
        EXPECT_EQ(std::ranges::count(row.japanese, u'&'), std::ranges::count(row.english, u'&')) << row.name;
    }
    // A value that itself looks like a part must appear as it is and not be filled in again.
    EXPECT_EQ(shr_text(ShrText::InvalidValue, {u"{2}", u"単価"}),
              u"「{2}」は、単価の値として正しくありません。");
}

// A process asks for its language once, so each case has a process of its own.
TEST(Texts, FollowTheLocale) {
    // This style runs the program anew for each case instead of only forking, so no language that
    // was asked for earlier is inherited.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const struct {
        const char *all, *messages, *lang;
        bool japanese;
    } cases[] = {
        {"", "", "C.UTF-8", true},
        {"", "", "en_GB.UTF-8", false},
        {"", "ja", "en_US.UTF-8", true},
        {"de_DE", "ja_JP", "ja_JP", false},
    };
    for (const auto& row : cases) {
        EXPECT_EXIT(
            {
                setenv("LC_ALL", row.all, true);
                setenv("LC_MESSAGES", row.messages, true);
                setenv("LANG", row.lang, true);
                std::_Exit(shr_text(ShrText::Cancel) == std::u16string_view(u"キャンセル"));
            },
            testing::ExitedWithCode(row.japanese), "")
            << row.all << row.messages << row.lang;
    }
}

} // namespace
