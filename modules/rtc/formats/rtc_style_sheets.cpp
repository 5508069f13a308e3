/*
 * Gathers the rules of style sheets by selector, and joins those that fit an element into one
 * string of properties. `add` splits a sheet into selectors and blocks, `add_rule` files a block
 * under each simple selector, and `properties_for` looks up the selectors that an element can
 * match. Sheets must be added before the elements that they style are asked about. A later rule
 * for the same selector goes behind the earlier ones.
 */
#include "rtc/formats/rtc_style_sheets.h"

#include "shr/text/shr_text.h"

namespace rtc {

namespace {

// More is in no page that people write, and would take too long for each element.
constexpr size_t LONGEST_RULE = 1 << 12, LONGEST_SHEETS = 1 << 22;
constexpr std::string_view BLANKS = " \t\r\n\f";

// Takes the next of the parts between these signs. None is empty.
std::string_view take_part(std::string_view& text, std::string_view between) {
    text.remove_prefix(std::min(text.find_first_not_of(between), text.size()));
    const std::string_view part = text.substr(0, text.find_first_of(between));
    text.remove_prefix(part.size());
    return part;
}

} // namespace

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view AROUND = " \t\r\n'\"";
    text.remove_prefix(std::min(text.find_first_not_of(AROUND), text.size()));
    return text.substr(0, text.find_last_not_of(AROUND) + 1);
}

std::string lowered(std::string_view text) {
    std::string result(trimmed(text));
    std::ranges::transform(result, result.begin(),
                           [](uint8_t byte) { return static_cast<char>(shr_lower_ascii(byte)); });
    return result;
}

// What begins with an @ has blocks within its own, or none.
void StyleSheets::add(std::string_view sheet) {
    std::string selectors, properties;
    int32_t depth = 0;
    for (size_t at = 0; at < sheet.size(); at++) {
        if (sheet.substr(at, 2) == "/*") {
            // Stops on the closing slash, which the loop then steps over; a comment left open ends
            // the sheet.
            at = std::min(sheet.find("*/", at + 2), sheet.size() - 1) + 1;
        } else if (sheet[at] == '{') {
            depth++;
        } else if (sheet[at] == '}' && --depth <= 0) {
            // Only the brace that closes the outermost block ends a rule, so a whole `@media`
            // block arrives as one, under a selector that matches no element.
            add_rule(selectors, properties);
            selectors.clear();
            properties.clear();
            depth = 0;
        } else if (sheet[at] == ';' && depth == 0) {
            // `@import "a.css";` has no block; dropped here, it can't spoil the selector after it.
            selectors.clear();
        } else {
            (depth == 0 ? selectors : properties) += sheet[at];
        }
    }
}

void StyleSheets::add_rule(std::string_view selectors, std::string_view properties) {
    constexpr std::string_view HIDING = "<!--"; // It hides the sheet from programs that know none.
    selectors.remove_prefix(std::min(selectors.find_first_not_of(BLANKS), selectors.size()));
    selectors.remove_prefix(selectors.starts_with(HIDING) ? HIDING.size() : 0);
    while (!selectors.empty()) {
        std::string_view selector = take_part(selectors, ",");
        const std::string_view name = take_part(selector, BLANKS);
        const bool is_simple = selector.find_first_not_of(BLANKS) == selector.npos;
        // A selector such as `ul li` has more than one part and is skipped, while `p, .note` is
        // two, and each gets a copy.
        if (name.empty() || !is_simple || length_ + properties.size() > LONGEST_SHEETS)
            continue;
        std::string& rule = rules_[lowered(name)];
        if (rule.size() + properties.size() > LONGEST_RULE)
            continue;
        // The added sign keeps rules apart: `color:red` and then `margin:0` become
        // `color:red;margin:0;`.
        rule.append(properties) += ';';
        length_ += properties.size();
    }
}

std::string StyleSheets::properties_for(const ShrHtmlToken& element) const {
    std::string properties;
    const auto take = [&](const std::string& selector) {
        if (const auto rule = rules_.find(selector); rule != rules_.end())
            properties += rule->second;
    };
    if (rules_.empty())
        return properties;
    take("*");
    take(element.text);
    for (const auto& [attribute, sign] : {std::pair("class", "."), std::pair("id", "#")}) {
        const auto found = element.attributes.find(attribute);
        const std::string names = found == element.attributes.end() ? "" : lowered(found->second);
        // For a `p` of class `A b` the order is `.a`, `.b`, `p.a`, `p.b`. Ids follow the classes,
        // so that they win.
        for (const std::string& name : {std::string(), element.text}) {
            std::string_view rest = names;
            for (std::string_view one; !(one = take_part(rest, BLANKS)).empty();)
                take((name + sign).append(one));
        }
    }
    return properties;
}

} // namespace rtc
