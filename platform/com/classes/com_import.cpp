// Reads registration files: a heading, keys in brackets, and below each key its values.
#include "com/com_classes.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

#include <charconv>

namespace {

using Text = std::u16string_view;

struct Section {
    std::u16string key;
    std::vector<std::pair<std::u16string, ShrSetting>> values = {};
};

bool take(Text& rest, Text mark) {
    const bool found = rest.starts_with(mark);
    rest.remove_prefix(found ? mark.size() : 0);
    return found;
}

// Without the blanks around it.
Text take_line(Text& rest) {
    constexpr Text BLANKS = u" \t\r";
    Text line = rest.substr(0, rest.find(u'\n'));
    rest.remove_prefix(std::min(rest.size(), line.size() + 1));
    line = line.substr(0, line.find_last_not_of(BLANKS) + 1);
    return line.empty() ? line : line.substr(line.find_first_not_of(BLANKS));
}

std::optional<std::u16string> take_quoted(Text& rest) {
    if (!take(rest, u"\""))
        return std::nullopt;
    std::u16string text;
    while (!take(rest, u"\"")) {
        take(rest, u"\\");
        if (rest.empty())
            return std::nullopt;
        text += rest.front();
        rest.remove_prefix(1);
    }
    return text;
}

std::optional<ShrSetting> read_setting(Text rest) {
    if (take(rest, u"dword:")) {
        const std::string digits = shr_to_utf8(rest);
        uint32_t number = 0;
        const auto [stop, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, 16);
        if (error != std::errc() || *stop)
            return std::nullopt;
        return ShrSetting{ShrSettingType::Number, {reinterpret_cast<const char*>(&number), sizeof number}};
    }
    const std::optional<std::u16string> text = take_quoted(rest);
    if (!text || !rest.empty())
        return std::nullopt;
    return ShrSetting{ShrSettingType::Text, shr_to_utf8(*text)};
}

std::optional<std::vector<Section>> read_sections(Text rest) {
    const Text heading = take_line(rest);
    if (heading != u"REGEDIT4" && !heading.ends_with(u"Registry Editor Version 5.00"))
        return std::nullopt;
    std::vector<Section> sections;
    while (!rest.empty()) {
        Text line = take_line(rest);
        if (line.empty() || line.starts_with(u';'))
            continue;
        if (line.starts_with(u"[HKEY_") && line.ends_with(u']')) {
            sections.push_back({std::u16string(line.substr(1, line.size() - 2))});
            continue;
        }
        const std::optional<std::u16string> name = take(line, u"@") ? u"" : take_quoted(line);
        const std::optional<ShrSetting> setting =
            name && take(line, u"=") ? read_setting(line) : std::nullopt;
        if (!setting || sections.empty())
            return std::nullopt;
        sections.back().values.emplace_back(*name, *setting);
    }
    return sections;
}

} // namespace

int32_t com_import_registration(const char16_t* path) {
    OsFile file;
    std::string bytes;
    if (file.open(os_native_path(shr_to_utf8(path)), OS_READ) != OsError::None || !file.read(bytes))
        return STG_E_FILENOTFOUND;
    const ShrEncoding encoding = ShrEncoding::marked_in(bytes);
    const auto sections = read_sections(encoding.decode(encoding.without_mark(bytes)));
    if (!sections)
        return E_INVALIDARG;
    for (const auto& [key, values] : *sections) {
        if (values.empty() && !shr_settings_create_key(key))
            return REGDB_E_WRITEREGDB;
        for (const auto& [name, setting] : values) {
            if (!shr_settings_set(key, name, setting))
                return REGDB_E_WRITEREGDB;
        }
    }
    return S_OK;
}
