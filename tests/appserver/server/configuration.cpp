/*
 * Turns the configuration's text into the server's settings, line by line, and hashes passwords
 * with the server library's own function.
 */
#include "appserver/server/configuration.h"

#include "appserver/server/server.h"

#include <iterator>
#include <sstream>

namespace zepd {

Configuration::Configuration(const std::string& text) {
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // Without a "#" the search gives npos and the whole line is kept.
        std::istringstream rest(line.substr(0, line.find('#')));
        const std::vector<std::string> words(std::istream_iterator<std::string>(rest), {});
        if (words.empty())
            continue;
        if (words[0] == "version" && words.size() == 2) {
            version = words[1];
        } else if (words[0] == "log" && words.size() == 2) {
            log_file = words[1];
        } else if (words[0] == "user" && words.size() >= 4) {
            users[words[1]] = {words[1], words[2], words[3], {words.begin() + 4, words.end()}};
        } else if (words[0] == "component" && words.size() >= 3) {
            // A second line for the same name replaces the first, properties included.
            Component& component = components[words[1]] = {words[1], words[2], {}};
            // Splits at the first "=", so "a=b=c" gives "a" the value "b=c". Without one, npos + 1
            // is 0 and "a" gets the value "a".
            for (const std::string& pair : std::span(words).subspan(3))
                component.properties[pair.substr(0, pair.find('='))] = pair.substr(pair.find('=') + 1);
        } else if (words[0] == "certificate" && words.size() >= 2) {
            security = {words[1], words.size() > 2 ? words[2] : ""};
        } else {
            throw std::runtime_error("not understood: " + line);
        }
    }
}

std::string hash_password(const std::string& salt, const std::string& password) {
    int32_t code;
    const auto hash =
        ZepString::adopt(ZEP_SERVER_ENTRY(ZepServer_hashPassword)(&code, salt.c_str(), password.c_str()));
    // The hash already has an owner here, so raising doesn't leak it.
    CORBA_raise_system_exception(code);
    return hash.c_str();
}

} // namespace zepd
