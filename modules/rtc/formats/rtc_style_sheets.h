// The style sheets that a page holds, and the words in them.
#pragma once

#include "shr/services/shr_xml.h"

namespace rtc {

std::string_view trimmed(std::string_view text); // without blanks and quotes round it
std::string lowered(std::string_view text);      // trimmed, and in lower case

// Rules count that name elements by their name, a class, an id, or a name with one of these.
class StyleSheets {
public:
    void add(std::string_view sheet);

    // The properties for an element, in the form of its `style`. The strongest come last.
    std::string properties_for(const ShrHtmlToken& element) const;

private:
    void add_rule(std::string_view selectors, std::string_view properties);

    std::map<std::string, std::string> rules_; // by selector, in lower case
    size_t length_ = 0;                        // of all properties together
};

} // namespace rtc
