/*
 * Finds where a caret may stand and where words begin and end, in a text that is read only through
 * its virtual methods. A word is a run of units of one kind, as kind_at sorts them, and it stops
 * at a line end. The moves by words build on word_at and also skip blanks, line ends included.
 */
#include "ws/controls/text/ws_text_places.h"

#include <algorithm>

size_t WsTextPlaces::snap(size_t position) const {
    if (position == 0 || position >= length())
        return std::min(position, length());
    const char16_t before = unit_at(position - 1);
    const char16_t after = unit_at(position);
    // A true test counts as 1: in "a\r\nb" position 2 goes back to 1.
    return position - ((ws_is_high_surrogate(before) && ws_is_low_surrogate(after)) ||
                       (before == u'\r' && after == u'\n'));
}

// The very end of a wrapped line is the start of the next.
size_t WsTextPlaces::end_of_line(size_t position) const {
    const WsTextRange line = line_around(position);
    return line_around(line.to) == line ? line.to : previous(line.to);
}

// Japanese has no blanks: there a word ends where the script changes.
WsTextPlaces::Kind WsTextPlaces::kind_at(size_t position) const {
    const char16_t unit = unit_at(position);
    const auto among = [&](char16_t first, char16_t last) {
        return unit >= first && unit <= last;
    };
    if (concealed())
        return Kind::Word;
    if (unit <= u' ' || unit == u'\u3000')
        return Kind::Blank;
    if (among(u'0', u'9') || among(u'A', u'Z') || among(u'a', u'z') || unit == u'_')
        return Kind::Word;
    // The order of the tests matters: digits and letters are taken out before everything else
    // below À counts as a mark. What no test names, such as Cyrillic or half a surrogate pair, is
    // Word.
    if (unit < u'À' || among(u'‐', u'⁞') || among(u'、', u'〄') || among(u'〈', u'〿') || among(u'।', u'॥') ||
        unit == u'،' || unit == u'؛' || unit == u'؟')
        return Kind::Mark;
    if (among(u'ぁ', u'ゟ'))
        return Kind::Hiragana;
    if (among(u'゠', u'ヿ') || among(u'ｦ', u'ﾟ'))
        return Kind::Katakana;
    return among(u'㐀', u'\u9FFF') || unit == u'々' ? Kind::Ideograph : Kind::Word;
}

WsTextRange WsTextPlaces::word_at(size_t position) const {
    if (length() == 0)
        return {};
    const auto ends_line = [&](size_t at) {
        return at >= length() || unit_at(at) == u'\r' || unit_at(at) == u'\n';
    };
    // At a line's end the unit before the caret counts, so position 2 of "ab" still gives 0 to 2.
    const size_t inside = ends_line(position) && position > 0 ? position - 1 : position;
    if (ends_line(inside))
        return {position, position};
    const auto belongs = [&, kind = kind_at(inside)](size_t at) {
        return !ends_line(at) && kind_at(at) == kind;
    };
    WsTextRange word = {inside, inside};
    while (word.from > 0 && belongs(word.from - 1))
        word.from--;
    while (belongs(word.to))
        word.to++;
    return word;
}

size_t WsTextPlaces::next_word(size_t position) const {
    // In a concealed text a line end is of kind Word, yet word_at stops before it; position + 1
    // makes sure of progress.
    if (position < length() && kind_at(position) != Kind::Blank)
        position = std::max(word_at(position).to, position + 1);
    while (position < length() && kind_at(position) == Kind::Blank)
        position++;
    return position;
}

size_t WsTextPlaces::previous_word(size_t position) const {
    while (position > 0 && kind_at(position - 1) == Kind::Blank)
        position--;
    // From 5 in "one, two" the blank is passed and the comma found, so the answer is 3.
    return position > 0 ? word_at(position - 1).from : 0;
}

bool WsTextPlaces::is_inside_word(size_t position) const {
    const Kind kind = kind_at(position);
    return position > 0 && kind != Kind::Blank && kind != Kind::Mark && kind_at(position - 1) == kind;
}
