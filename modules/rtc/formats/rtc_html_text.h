// What a page's bytes mean as text, decided as browsers do.
#pragma once

#include <string>

namespace rtc {

// UTF-8 without anything that could stop a parser: a sign stands in the place of what isn't text.
std::string html_text(std::string_view bytes);

} // namespace rtc
