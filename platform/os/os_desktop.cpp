#include "os/os_desktop.h"

#include "os/os_path.h"
#include "os/os_process.h"

#include <sys/utsname.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>

namespace {

constexpr char OPENER[] = "xdg-open";

// A single letter before the colon is a drive.
bool has_scheme(std::string_view url) {
    constexpr std::string_view ALLOWED = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+-.";
    constexpr size_t LETTERS = 52;
    const size_t end = url.find_first_not_of(ALLOWED);
    return end != url.npos && end > 1 && url[end] == ':' && ALLOWED.find(url[0]) < LETTERS;
}

// "www.example.com/x" or "example.com:8080": a name with a dot, up to the port or the path.
bool begins_with_host(std::string_view url) {
    const std::string_view host = url.substr(0, url.find_first_of(":/?#"));
    const std::string_view port = url.substr(host.size());
    const size_t dot = host.find('.');
    return dot != host.npos && dot + 1 < host.size() && std::isalnum(static_cast<unsigned char>(host[0])) &&
           host.find_first_of(" \\@") == host.npos &&
           (!port.starts_with(':') || (port.size() > 1 && std::isdigit(static_cast<unsigned char>(port[1]))));
}

} // namespace

bool os_open_link(const std::string& text) {
    // What people copy often has blanks round it, and databases pad texts with them.
    constexpr char BLANKS[] = " \t\r\n";
    const size_t start = std::min(text.find_first_not_of(BLANKS), text.size());
    const std::string url = text.substr(start, text.find_last_not_of(BLANKS) + 1 - start);
    if (begins_with_host(url))
        return os_start_program({OPENER, "http://" + url});
    return has_scheme(url) && os_start_program({OPENER, url});
}

bool os_open_document(const std::string& path) {
    const std::string found = os_search_path(path);
    std::error_code error;
    return std::filesystem::is_regular_file(found, error) && os_start_program({OPENER, found});
}

OsVersion os_system_version() {
    OsVersion version;
    if (utsname system; uname(&system) == 0)
        std::sscanf(system.release, "%u.%u", &version.major, &version.minor);
    return version;
}
