// The patterns of the script function Match. Case counts, and a pattern may occur anywhere in the text. An
// empty text matches none, not even "^[0-9]*$".
//
//   .                any unit
//   [a-z_]  [^0-9]   one of these units, none of them; a first ']' and a '-' at an end are themselves
//   *  +  ?          what stands before: any number of times, at least once, at most once
//   ^  $             as the first and the last unit: the start and the end of the text
//   \x               the unit x, also between brackets
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct ShrPattern {
    struct Step {
        std::u16string ranges; // pairs of first and last unit
        bool negated = false;
        bool may_skip = false;
        bool may_repeat = false;
    };
    std::vector<Step> steps;
    bool from_start = false;
    bool to_end = false;
};

// Nothing for one that repeats nothing, ends in a lone '\', leaves a bracket open or has a range backwards.
[[nodiscard]] std::optional<ShrPattern> shr_pattern_compile(std::u16string_view pattern);
bool shr_pattern_match(const char16_t* text, const ShrPattern& pattern);
