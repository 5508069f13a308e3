/*
 * Reads the four tab-separated tables into a Definition and offers the text helpers that the rest
 * of the tool shares. Enumeration values and classes are read first, then fields and slots are
 * appended to the class that their first column names. Failures are thrown, not returned.
 */
#include "table.h"

#include "shr/text/shr_text.h"

#include <algorithm>
#include <fstream>
#include <sstream>

namespace {

// Without the heading.
std::vector<std::vector<std::u16string>> rows_of(const std::filesystem::path& file) {
    const std::vector<std::u16string> lines = split(read_text(file), u"\n");
    std::vector<std::vector<std::u16string>> rows;
    // Ends at the first empty line, such as split makes of the final line feed: "head\nrow\n"
    // gives one row.
    for (size_t i = 1; i < lines.size() && !lines[i].empty(); ++i)
        rows.push_back(split(lines[i], u"\t"));
    return rows;
}

uint16_t to_word(const std::u16string& text) {
    return static_cast<uint16_t>(to_number(text));
}

} // namespace

Definition::Definition(const std::filesystem::path& folder) {
    for (const auto& row : rows_of(folder / "enums.tsv"))
        enum_values.push_back({to_word(row[0]), row[1], row[2], to_number(row[3])});
    for (const auto& row : rows_of(folder / "classes.tsv"))
        classes.push_back({to_word(row[0]), row[1], row[2], {}, {}});

    auto owner = classes.begin(); // members stand in the order of their classes
    for (const auto& row : rows_of(folder / "fields.tsv")) {
        // Searches from the current class onwards, never back. Further rows of the same class
        // match at once, but a row out of order wouldn't find its class.
        owner = std::ranges::find(owner, classes.end(), row[0], &ClassRow::name);
        owner->fields.push_back({row[2], row[3], row[1] != NONE, row[4]});
    }
    owner = classes.begin();
    for (const auto& row : rows_of(folder / "slots.tsv")) {
        owner = std::ranges::find(owner, classes.end(), row[0], &ClassRow::name);
        owner->slots.push_back({to_word(row[1]), row[2], row[3], row[4], row[5], row[6], row[7], row[8]});
    }
}

// Gives one part more than there are separators, so even an empty text has a part 0.
std::vector<std::u16string> split(std::u16string_view text, std::u16string_view separator) {
    std::vector<std::u16string> parts;
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size()))
        parts.emplace_back(text.substr(0, end));
    parts.emplace_back(text);
    return parts;
}

int32_t to_number(const std::u16string& text) {
    return std::stoi(shr_to_utf8(text));
}

std::u16string read_text(const std::filesystem::path& file) {
    std::ifstream in(file, std::ios::binary);
    require(in.good(), "can't read", file.u16string());
    std::ostringstream bytes;
    bytes << in.rdbuf();
    return shr_from_utf8(bytes.str());
}

void require(bool holds, const char* what, std::u16string_view name) {
    if (!holds)
        throw std::runtime_error(what + (' ' + shr_to_utf8(name)));
}
