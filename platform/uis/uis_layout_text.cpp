/*
 * Turns a saved layout into lines of text and back. Writing puts the parts together in a fixed
 * order, and reading expects the same order, so a change to one needs its match in the other. The
 * reader walks through the text once, from the front, and records a mistake instead of stopping;
 * its callers go on with meaningless values until a loop or the end of `uis_read_layout` asks
 * whether it is still good.
 */
#include "uis/uis_layout_text.h"

#include "shr/text/shr_text.h"

#include <charconv>

namespace {

constexpr std::string_view HEAD = "docking 1";
constexpr std::pair<UisSide, std::string_view> SIDES[] = {
    {UisSide::Left, "left"}, {UisSide::Right, "right"}, {UisSide::Top, "top"}, {UisSide::Bottom, "bottom"}};

// --- Writing -----------------------------------------------------------------------------------------------

std::string quoted(std::u16string_view text) {
    std::string all = "\"";
    for (const char byte : shr_to_utf8(text))
        all.append(byte == '"' ? 2 : 1, byte);
    return all + '"';
}

std::string words_for(const UisPlace& place) {
    using std::to_string;
    if (place.kind == UisKind::Documents)
        return "documents";
    if (place.kind == UisKind::Floating)
        return "floating x=" + to_string(place.rect.left) + " y=" + to_string(place.rect.top) +
               " width=" + to_string(place.rect.width()) + " height=" + to_string(place.rect.height());
    const auto side = std::ranges::find(SIDES, place.side, &std::pair<UisSide, std::string_view>::first);
    return "pane side=" + std::string(side->second) + " size=" + to_string(place.size);
}

// --- Reading -----------------------------------------------------------------------------------------------

// After the first mistake it is no longer `good`, and what it gives means nothing.
class Reader {
public:
    explicit Reader(std::string_view text) : rest(text) {}

    bool good() const { return good_; }
    bool at_end() const { return rest.empty(); }
    void require(bool condition) { good_ = good_ && condition; }

    // A word that isn't found leaves the text untouched, so callers can try one alternative after
    // another.
    bool take(std::string_view word) {
        const bool found = rest.starts_with(word);
        rest.remove_prefix(found ? word.size() : 0);
        return found;
    }

    void end_line() { require(at_end() || take("\n")); }

    int32_t number(std::string_view label, int32_t least = 0) {
        require(take(label));
        // The narrow type sets the upper limit: 32767 is read, while 32768 is reported as out of
        // range. No digits at all is an error too, and the value then stays 0.
        int16_t value = 0;
        const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
        require(error == std::errc() && value >= least);
        rest.remove_prefix(end - rest.data());
        return value;
    }

    std::u16string text(std::string_view label) {
        require(take(label) && take("\""));
        std::string bytes;
        // For a""b" the first pass adds a and finds a second quote behind the first, so one quote
        // is added and the loop goes on; the next adds b and ends at the single quote. If no quote
        // is left, the reader is no longer good and the loop ends as well.
        while (good()) {
            const size_t quote = rest.find('"');
            require(quote != rest.npos);
            bytes += rest.substr(0, quote);
            rest.remove_prefix(good() ? quote + 1 : 0);
            if (!take("\""))
                break;
            bytes += '"';
        }
        return shr_from_utf8(bytes);
    }

private:
    std::string_view rest;
    bool good_ = true;
};

UisPlace read_place(Reader& reader) {
    if (reader.take("documents"))
        return {};
    if (reader.take("floating")) {
        // Braces evaluate their parts from left to right, so x is read before y; the same holds
        // for the other braces here that read.
        const WsPoint corner = {reader.number(" x=", INT16_MIN), reader.number(" y=", INT16_MIN)};
        const WsSize size = {reader.number(" width="), reader.number(" height=")};
        return {.kind = UisKind::Floating, .rect = WsRect::at(corner, size)};
    }
    reader.require(reader.take("pane side="));
    for (const auto& [side, word] : SIDES) {
        if (reader.take(word))
            return {UisKind::Pane, side, reader.number(" size=")};
    }
    reader.require(false);
    return {};
}

UisSavedGroup read_group(Reader& reader) {
    UisSavedGroup group = {read_place(reader), static_cast<size_t>(reader.number(" active="))};
    reader.end_line();
    // A line that doesn't begin with this word stays unread, and `uis_read_layout` takes it for
    // the next group.
    while (reader.good() && reader.take("sheet")) {
        group.sheets.push_back({reader.text(" id="), reader.text(" class=")});
        reader.end_line();
    }
    // This also refuses a group without sheets, as 0 < 0 is false.
    reader.require(group.active < group.sheets.size());
    return group;
}

} // namespace

std::string uis_write_layout(const UisSavedLayout& layout) {
    std::string text = std::string(HEAD) + '\n';
    for (const UisSavedGroup& group : layout) {
        text += words_for(group.place) + " active=" + std::to_string(group.active) + '\n';
        for (const UisSheetName& sheet : group.sheets)
            text += "sheet id=" + quoted(sheet.id) + " class=" + quoted(sheet.class_name) + '\n';
    }
    return text;
}

std::optional<UisSavedLayout> uis_read_layout(std::string_view text) {
    Reader reader(text);
    reader.require(reader.take(HEAD));
    reader.end_line();
    UisSavedLayout layout;
    // A pass either uses up some text or leaves the reader no longer good, so the loop ends on any
    // input.
    while (reader.good() && !reader.at_end())
        layout.push_back(read_group(reader));
    reader.require(
        std::ranges::count(layout, UisKind::Documents, [](auto& group) { return group.place.kind; }) <= 1);
    return reader.good() ? std::optional(layout) : std::nullopt;
}
