#include "orb/zp_library.h"

#include "os/os_path.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_interchange.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <random>

namespace zp {

namespace {

std::mutex log_lock;
std::string& log_file = *new std::string; // Threads may log while the process ends.

} // namespace

void log(std::string line) {
    // Parts of a line come from the peer, who must not be able to begin another or to steer a terminal.
    std::ranges::replace_if(
        line, [](uint8_t byte) { return byte < ' '; }, '?');
    line += '\n';
    const std::scoped_lock lock(log_lock);
    FILE* file = log_file.empty() ? nullptr : std::fopen(log_file.c_str(), "ae");
    std::fputs(line.c_str(), file ? file : stderr);
    if (file)
        std::fclose(file);
}

void set_log_file(const std::string& name) {
    const std::scoped_lock lock(log_lock);
    log_file = native_path(name);
}

bool same_word(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, shr_lower_ascii, shr_lower_ascii);
}

std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    for (size_t start = 0; start < text.size();) {
        const std::string_view part = text.substr(start, text.find(separator, start) - start);
        if (const size_t first = part.find_first_not_of(' '); first != part.npos)
            parts.emplace_back(part.substr(first, part.find_last_not_of(' ') + 1 - first));
        start += part.size() + 1;
    }
    return parts;
}

std::string to_hex(std::string_view bytes) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : bytes)
        text += {DIGITS[byte >> 4], DIGITS[byte & 0xF]};
    return text;
}

std::string native_path(std::string_view name) {
    return os_native_path(shr_to_utf8(shr_to_wide(name, shr_code_page())));
}

std::string to_byte_text(std::string_view utf8) {
    return shr_to_bytes(shr_from_utf8(utf8), shr_code_page());
}

uint64_t random_id() {
    std::random_device source;
    return std::uniform_int_distribution<uint64_t>()(source);
}

} // namespace zp

using namespace zp;

void ZepORB_log(const char* line) {
    int32_t ignored;
    guarded(&ignored, [&] { log(std::string(line)); });
}

char* ZepBCD_BinaryToString(int32_t* code, const uint8_t* bytes, uint32_t length) {
    return guarded(code, [&] {
        const std::optional<ShrDecimal> value = shr_dec_from_bytes({bytes, length});
        if (!value)
            throw Failure{ZEP_DATA_CONVERSION};
        return new_text(shr_to_utf8(shr_dec_to_text(*value)));
    });
}

uint8_t* ZepBCD_StringToBinary(int32_t* code, const char* text) {
    return guarded(code, [&] {
        ShrDecimal value;
        if (!text || !shr_dec_from_text(&value, shr_from_utf8(text).c_str()))
            throw Failure{ZEP_DATA_CONVERSION};
        const std::vector<uint8_t> bytes = shr_dec_to_bytes(value);
        return new_bytes(std::string(bytes.begin(), bytes.end()));
    });
}
