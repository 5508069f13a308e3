/*
 * Gathers the mistakes of a compile, one for a line, and passes them with the warnings to the
 * compiler's list in line order. lines_ also holds lines whose message was dropped at the limit,
 * so its surplus over mistakes_ is what went untold.
 */
#include "compiler/cm_errors.h"

#include <algorithm>

namespace cm {

constexpr size_t MAX_MESSAGES = 100;

void Errors::report(Mistake mistake) {
    std::erase(mistake.text, u'\1'); // of hidden names
    // An empty text is turned away before the insert, or it would use up its line and silence a
    // real message there.
    if (!mistake.text.empty() && lines_.insert(mistake.at.line).second && mistakes_.size() < MAX_MESSAGES)
        mistakes_.push_back(std::move(mistake));
}

bool Errors::any_between(uint32_t first_line, uint32_t last_line) const {
    const auto line = lines_.lower_bound(first_line);
    return line != lines_.end() && *line <= last_line;
}

void Errors::hand_over(OB_COMPILER* compiler) {
    const size_t untold = lines_.size() - mistakes_.size();
    std::ranges::move(warnings_, std::back_inserter(mistakes_));
    std::ranges::sort(mistakes_, {}, [](const Mistake& mistake) { return mistake.at.line; });
    if (untold)
        mistakes_.push_back({Fault::Limit, {}, join(untold, u" more errors")});
    for (Mistake& mistake : mistakes_)
        compiler->errors.push_back({.number = static_cast<uint32_t>(mistake.fault),
                                    .line = mistake.at.line,
                                    .column = mistake.at.column,
                                    .text = std::move(mistake.text),
                                    .warning = mistake.is_warning,
                                    .unknown = std::move(mistake.unknown)});
    mistakes_.clear();
    warnings_.clear();
    lines_.clear();
}

} // namespace cm
