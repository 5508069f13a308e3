#include "shr/files/shr_profile.h"

#include "os/os_file.h"
#include "os/os_path.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"

namespace {

std::u16string trimmed(std::u16string_view text) {
    constexpr char16_t BLANKS[] = u" \t\r\n";
    const size_t first = text.find_first_not_of(BLANKS);
    return first == text.npos ? u""
                              : std::u16string(text.substr(first, text.find_last_not_of(BLANKS) + 1 - first));
}

bool is_same_trimmed(std::u16string_view a, std::u16string_view b) {
    return shr_compare_lowered(trimmed(a).c_str(), trimmed(b).c_str()) == 0;
}

// Where a key is, or would go. Offsets count bytes.
struct Place {
    std::optional<std::u16string> value;
    bool has_section = false;
    size_t begin = 0; // of the value; without one, as `end`
    size_t end = 0;   // of the key's line, else of the section's last entry, else of the file
    bool ends_lines_with_lf = false;
};

Place find_place(std::string_view content, ShrProfileKey name) {
    const ShrEncoding encoding = ShrEncoding::marked_in(content);
    Place place = {.value = {}, .begin = content.size(), .end = content.size()};
    for (size_t start = encoding.mark().size(), next; start + encoding.unit_size() <= content.size();
         start = next) {
        const ShrEncoding::LineEnd end = encoding.find_line_end(content, start);
        next = end.offset + end.size;
        if (end.size)
            place.ends_lines_with_lf = end.size == encoding.unit_size();
        const std::string_view bytes = content.substr(start, end.offset - start);
        const std::u16string line = trimmed(encoding.decode(bytes));
        if (line.starts_with(u'[')) {
            if (place.has_section)
                break;
            place.has_section = is_same_trimmed(line.substr(1, line.find(u']') - 1), name.place);
        }
        if (!place.has_section || line.empty() || line[0] == u';')
            continue;
        place.begin = place.end = end.offset;
        const size_t equals = line.find(u'=');
        if (line[0] != u'[' && equals != line.npos && is_same_trimmed(line.substr(0, equals), name.name)) {
            const size_t key_units = encoding.decode(bytes).find(u'=') + 1;
            place.begin = start + encoding.prefix(bytes, bytes.size(), key_units).size();
            place.value = trimmed(line.substr(equals + 1));
            break;
        }
    }
    return place;
}

// What stands for the value at that place.
std::u16string insertion(std::string_view content, const Place& place, ShrProfileKey name,
                         std::u16string_view value) {
    if (place.value)
        return std::u16string(value);
    const std::u16string line_end = place.ends_lines_with_lf ? u"\n" : u"\r\n";
    const std::u16string entry = line_end + trimmed(name.name) + u'=' + std::u16string(value);
    if (place.has_section)
        return entry;
    const ShrEncoding encoding = ShrEncoding::marked_in(content);
    const bool at_line_start =
        encoding.without_mark(content).empty() || content.ends_with(encoding.encode(u"\n"));
    return (at_line_start ? u"" : line_end) + u'[' + trimmed(name.place) + u']' + entry + line_end;
}

} // namespace

std::optional<std::u16string> shr_profile_read(const std::string& path, ShrProfileKey name) {
    OsFile file;
    std::string content;
    // To open a pipe would mean to wait for its other end.
    if (os_is_stream(path) || file.open(path, OS_READ) != OsError::None || !file.read_whole(content))
        return std::nullopt;
    const std::optional<std::u16string> value = find_place(content, name).value;
    const bool is_quoted = value && value->size() >= 2 && value->front() == value->back() &&
                           (value->front() == u'"' || value->front() == u'\'');
    return is_quoted ? value->substr(1, value->size() - 2) : value;
}

int32_t shr_profile_read_int(const std::string& path, ShrProfileKey name, int32_t otherwise) {
    const std::string text = shr_to_utf8(shr_profile_read(path, name).value_or(u""));
    const int base = text.find("0x") == text.find_first_not_of("+-") ? 16 : 10;
    return text.empty() ? otherwise : static_cast<int32_t>(std::strtoll(text.c_str(), nullptr, base));
}

bool shr_profile_write(const std::string& path, ShrProfileKey name, std::u16string_view value) {
    if (value.find_first_of(u"\r\n") != value.npos)
        return false;
    return os_edit_file(path, [&](std::string& content) {
        const Place place = find_place(content, name);
        const ShrEncoding encoding = ShrEncoding::marked_in(content);
        // Quotes keep the blanks at its ends, which wouldn't count otherwise.
        const std::u16string kept =
            trimmed(value) == value ? std::u16string(value) : u'"' + std::u16string(value) + u'"';
        const std::u16string added = insertion(content, place, name, kept);
        if (encoding.kind() == ShrEncoding::ANSI && !shr_wide_to_bytes(added, shr_code_page()))
            return false;
        content.replace(place.begin, place.end - place.begin, encoding.encode(added));
        return find_place(content, name).value.has_value();
    });
}

int32_t shr_profile_get_int(ShrProfileKey name, int32_t otherwise) {
    return shr_profile_read_int(os_search_path("kx.ini"), name, otherwise);
}

std::u16string shr_profile_get_string(ShrProfileKey name, std::u16string_view otherwise) {
    return shr_profile_read(os_search_path("kx.ini"), name).value_or(std::u16string(otherwise));
}
