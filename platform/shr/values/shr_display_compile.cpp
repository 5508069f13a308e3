// Reads display formats into sections of items. What the items mean is shr_display.cpp's affair.
#include "shr/text/shr_text.h"
#include "shr/values/shr_display.h"

#include <algorithm>
#include <span>

namespace {

using Text = std::u16string_view;
using Sections = std::vector<ShrFormatSection>;

// A keyword with a mask is replaced by it while reading; one without becomes an item with the
// symbol '['.
struct Keyword {
    Text name;
    Text mask; // empty: it stays a keyword
};

// What sets the three kinds of format apart; the reading itself is the same for all.
struct Syntax {
    size_t sections;
    size_t (*symbol_length)(Text rest); // of the mask item at the start, 0 when there is none
    std::span<const Keyword> keywords;
};

bool starts_with(Text text, Text word) {
    return shr_names_equal(text.substr(0, word.size()), word);
}

// The exponent is one item together with its digits, so they don't count as digits of the number.
// E+ without a 0 or # behind it is plain text.
size_t number_symbol(Text rest) {
    if (starts_with(rest, u"e+") || starts_with(rest, u"e-")) {
        const size_t end = std::min(rest.find_first_not_of(u"0#", 2), rest.size());
        return end > 2 ? end : 0;
    }
    // `rest` has at least one character here, as `read_into` asks only while text is left.
    return Text(u"0#.,%").find(rest[0]) != Text::npos;
}

// A run of one letter, in either case, is a single item, since its length picks the form: mm or
// mmmm.
size_t date_symbol(Text rest) {
    for (const Text half_day : {u"am/pm", u"a/p"}) {
        if (starts_with(rest, half_day))
            return half_day.size();
    }
    const char16_t letter = shr_lower_ascii(rest[0]);
    if (Text(u"ymdhsf").find(letter) == Text::npos)
        return 0;
    return std::ranges::find_if(rest, [&](char16_t unit) { return shr_lower_ascii(unit) != letter; }) -
           rest.begin();
}

size_t text_symbol(Text rest) {
    return rest[0] == u'@';
}

constexpr Keyword NUMBER_KEYWORDS[] = {{u"general", {}}, {u"currency", u"¥#,##0"}};
constexpr Keyword DATE_KEYWORDS[] = {{u"shortdate", u"yyyy/mm/dd"},
                                     {u"date", u"yyyy/mm/dd"},
                                     {u"longdate", u"yyyy年m月d日"},
                                     {u"time", u"hh:mm:ss"},
                                     {u"general", u"yyyy/mm/dd hh:mm:ss"}};
constexpr Keyword TEXT_KEYWORDS[] = {{u"general", {}}};

bool is_colour(Text word) {
    constexpr Text NAMES[] = {u"black", u"blue", u"cyan", u"green", u"magenta", u"red", u"white", u"yellow"};
    // Any whole number passes as a colour. An empty word has no character other than digits
    // either, so without the first test [] would be accepted.
    return (!word.empty() && word.find_first_not_of(u"0123456789") == Text::npos) ||
           std::ranges::any_of(NAMES, [&](Text name) { return shr_names_equal(name, word); });
}

// This and `read_keyword` call each other. The nesting ends after one level, since none of the
// keywords' masks has a bracket in it.
bool read_into(Sections& sections, Text rest, const Syntax& syntax);

bool read_keyword(Sections& sections, Text word, const Syntax& syntax) {
    for (const Keyword& keyword : syntax.keywords) {
        if (!shr_names_equal(keyword.name, word))
            continue;
        if (keyword.mask.empty())
            sections.back().push_back({u'[', std::u16string(word)});
        return read_into(sections, keyword.mask, syntax);
    }
    return is_colour(word);
}

bool read_into(Sections& sections, Text rest, const Syntax& syntax) {
    const auto add = [&](char16_t symbol, Text text) {
        sections.back().push_back({symbol, std::u16string(text)});
    };
    for (size_t length; !rest.empty(); rest.remove_prefix(length)) {
        const char16_t first = rest[0];
        if (first == u'[' || first == u'\'' || first == u'"') {
            const size_t end = rest.find(first == u'[' ? u']' : first, 1);
            if (end == Text::npos)
                return false;
            // Even '' adds an item, though one without text. Its section is then not empty, so
            // 0;;'' shows nothing for zero, while 0;; falls back to the first section.
            if (first != u'[')
                add(0, rest.substr(1, end - 1));
            else if (!read_keyword(sections, rest.substr(1, end - 1), syntax))
                return false;
            length = end + 1;
        } else if (first == u';') {
            sections.emplace_back();
            length = 1;
        } else if ((length = syntax.symbol_length(rest))) {
            add(shr_lower_ascii(first), rest.substr(0, length));
        } else {
            // A backslash gives way to the character behind it; at the very end of a format it has
            // none and shows itself.
            length = first == u'\\' && rest.size() > 1 ? 2 : 1;
            add(0, rest.substr(length - 1, 1));
        }
    }
    // A closing ';' opens a section too, so 0;0;0;0; has five and fails for numbers.
    return sections.size() <= syntax.sections;
}

template <class Format>
std::optional<Format> compile(Text text, const Syntax& syntax) {
    // One section from the start gives the items a place to go, and even an empty format the
    // section that showing a value reads.
    Format format = {Sections(1)};
    return read_into(format.sections, text, syntax) ? std::optional(std::move(format)) : std::nullopt;
}

} // namespace

std::optional<ShrNumberFormat> shr_format_compile_number(std::u16string_view format) {
    return compile<ShrNumberFormat>(format, {4, number_symbol, NUMBER_KEYWORDS});
}

std::optional<ShrDateFormat> shr_format_compile_date(std::u16string_view format) {
    return compile<ShrDateFormat>(format, {2, date_symbol, DATE_KEYWORDS});
}

std::optional<ShrTextFormat> shr_format_compile_text(std::u16string_view format) {
    return compile<ShrTextFormat>(format, {2, text_symbol, TEXT_KEYWORDS});
}
