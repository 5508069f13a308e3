// A pattern is a row of steps, each of which takes one unit of the text or a run of them. All ways through
// the pattern are followed at once, so the time grows with the product of both lengths and no pattern can
// stall.
#include "shr/text/shr_pattern.h"

#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

using Step = ShrPattern::Step;

bool skip(std::u16string_view& rest, char16_t unit) {
    const bool there = rest.starts_with(unit);
    rest.remove_prefix(there);
    return there;
}

std::optional<char16_t> take_unit(std::u16string_view& rest) {
    skip(rest, u'\\');
    if (rest.empty())
        return std::nullopt;
    const char16_t unit = rest.front();
    rest.remove_prefix(1);
    return unit;
}

// From behind the opening bracket.
std::optional<Step> take_class(std::u16string_view& rest) {
    Step step;
    step.negated = skip(rest, u'^');
    do {
        const std::optional<char16_t> first = take_unit(rest);
        const bool is_range = !rest.starts_with(u"-]") && skip(rest, u'-');
        const std::optional<char16_t> last = is_range ? take_unit(rest) : first;
        if (!first || !last || *last < *first)
            return std::nullopt;
        step.ranges += {*first, *last};
    } while (!skip(rest, u']'));
    return step;
}

// Without `full`, '?' and brackets are units like any other.
std::optional<ShrPattern> compile(std::u16string_view rest, bool full) {
    ShrPattern pattern;
    pattern.from_start = skip(rest, u'^');
    while (!rest.empty() && rest != u"$") {
        const char16_t next = rest.front();
        if (next == u'*' || next == u'+' || (full && next == u'?')) {
            if (pattern.steps.empty())
                return std::nullopt;
            rest.remove_prefix(1);
            pattern.steps.back().may_repeat |= next != u'?';
            pattern.steps.back().may_skip |= next != u'+';
            continue;
        }
        std::optional<Step> step;
        if (skip(rest, u'.'))
            step = Step{u"", true};
        else if (full && skip(rest, u'['))
            step = take_class(rest);
        else if (const std::optional<char16_t> unit = take_unit(rest))
            step = Step{{*unit, *unit}};
        if (!step)
            return std::nullopt;
        pattern.steps.push_back(std::move(*step));
    }
    pattern.to_end = !rest.empty();
    return pattern;
}

bool takes(const Step& step, char16_t unit) {
    for (size_t i = 0; i < step.ranges.size(); i += 2) {
        if (unit >= step.ranges[i] && unit <= step.ranges[i + 1])
            return !step.negated;
    }
    return step.negated;
}

std::u16string lowered(std::u16string text) {
    std::ranges::transform(text, text.begin(), shr_lower_ascii);
    return text;
}

} // namespace

std::optional<ShrPattern> shr_pattern_compile(std::u16string_view pattern) {
    return compile(pattern, true);
}

bool shr_pattern_match(const char16_t* text, const ShrPattern& pattern) {
    // reached[i]: step i may take the next unit. The string holds those of most patterns in itself.
    const size_t end = pattern.steps.size();
    std::string reached(end + 1, 0);
    for (bool at_start = true;; at_start = false, ++text) {
        reached[0] |= at_start || !pattern.from_start;
        for (size_t i = 0; i < end; ++i)
            reached[i + 1] |= reached[i] && pattern.steps[i].may_skip;
        if (reached[end] && (!pattern.to_end || *text == 0))
            return true;
        if (*text == 0)
            return false;
        reached[end] = 0;
        bool goes_on = !pattern.from_start;
        for (size_t i = end; i-- > 0;) {
            const bool takes_unit = reached[i] && takes(pattern.steps[i], *text);
            reached[i + 1] |= takes_unit;
            reached[i] = takes_unit && pattern.steps[i].may_repeat;
            goes_on |= takes_unit;
        }
        if (!goes_on)
            return false;
    }
}

bool shr_pattern_found(const char16_t* pattern, const char16_t* text) {
    if (!*pattern)
        return true;
    const std::optional<ShrPattern> compiled = compile(lowered(pattern), false);
    return compiled && shr_pattern_match(lowered(text).c_str(), *compiled);
}
