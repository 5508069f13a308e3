// The desktop's opener, which shows a link or a document in the program that the user has chosen for it, and
// the version of the system. Texts are UTF-8. Nothing waits for the program, and no shell sees the text.
#pragma once

#include <cstdint>
#include <string>

// A link that begins with a host's name, such as "www.example.com", is one of HTTP. Any other without a
// scheme is refused, so that no link can name a program or pass for one of the opener's options.
[[nodiscard]] bool os_open_link(const std::string& url);

// The file is looked for as os_search_path does. False when there is no such file, or no opener.
[[nodiscard]] bool os_open_document(const std::string& path);

struct OsVersion {
    uint32_t major = 0;
    uint32_t minor = 0;
};
OsVersion os_system_version();
