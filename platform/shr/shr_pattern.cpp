// A pattern is a row of steps, each of which takes one unit of the text or a run of them. All ways through
// the pattern are followed at once, so the time grows with the product of both lengths and no pattern can
// stall.
#include "shr/shr_text.h"

#include <algorithm>
#include <vector>

namespace {

struct Step {
    bool any;        // takes every unit
    char16_t unit;   // else this one, in either case
    bool may_skip;   // '*'
    bool may_repeat; // '*' and '+'

    bool takes(char16_t candidate) const { return any || shr_lower_ascii(candidate) == unit; }
};

struct Pattern {
    std::vector<Step> steps;
    bool from_start = false;
    bool to_end = false;
};

// False for a pattern that repeats nothing or ends in a lone '\'.
bool parse(const char16_t* at, Pattern& pattern) {
    if (*at == u'^') {
        pattern.from_start = true;
        ++at;
    }
    for (; *at; ++at) {
        switch (*at) {
        case u'*':
        case u'+':
            if (pattern.steps.empty()) {
                return false;
            }
            pattern.steps.back().may_repeat = true;
            pattern.steps.back().may_skip |= *at == u'*';
            break;
        case u'.': pattern.steps.push_back({true, 0, false, false}); break;
        case u'$':
            if (at[1] == 0) {
                pattern.to_end = true;
                break;
            }
            [[fallthrough]];
        default:
            if (*at == u'\\' && *++at == 0) {
                return false;
            }
            pattern.steps.push_back({false, shr_lower_ascii(*at), false, false});
        }
    }
    return true;
}

} // namespace

bool shr_pattern_found(const char16_t* pattern_text, const char16_t* text) {
    Pattern pattern;
    if (!parse(pattern_text, pattern)) {
        return false;
    }
    // reached[i]: step i may take the next unit.
    const size_t end = pattern.steps.size();
    std::vector<char> reached(end + 1), next(end + 1);
    for (bool at_start = true;; at_start = false, ++text) {
        reached[0] |= at_start || !pattern.from_start;
        for (size_t i = 0; i < end; ++i) {
            reached[i + 1] |= reached[i] && pattern.steps[i].may_skip;
        }
        if (reached[end] && (!pattern.to_end || *text == 0)) {
            return true;
        }
        if (*text == 0) {
            return false;
        }
        std::fill(next.begin(), next.end(), 0);
        for (size_t i = 0; i < end; ++i) {
            if (reached[i] && pattern.steps[i].takes(*text)) {
                next[i + 1] = 1;
                next[i] |= pattern.steps[i].may_repeat;
            }
        }
        reached.swap(next);
    }
}
