/*
 * Turns records into delimited text and back, makes element names for XML, and carries whole files
 * between text and bytes. To write, a caller gathers one text, with append_record for delimited
 * rows, and hands it to write_file, which encodes and saves it. To read, bytes from read_file go
 * through decode, and a DelimitedReader then takes one record after another off the front until
 * at_end. The file choosers share one helper, which pairs the chosen path with a type.
 */
#include "rbe/files/rbe_formats.h"

#include "shr/files/shr_file.h"
#include "shr/text/shr_encoding.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"
#include "ws/dialogs/ws_choosers.h"

#include <algorithm>

namespace rbe {
namespace {

// Either sign puts an entry in quotes even if the form ends its lines otherwise, because
// DelimitedReader ends a record at both.
constexpr TextView LINE_ENDS = u"\r\n";

// In the order of FileType.
constexpr TextView EXTENSIONS[] = {u"txt", u"csv", u"xml"};

void append_entry(Text& out, TextView text, const Delimiters& delimiters) {
    const auto [separator, quote, line_end] = delimiters;
    const auto holds = [&](TextView sign) {
        // An empty sign would be found in every text, and everything would be quoted for nothing.
        return !sign.empty() && text.find(sign) != TextView::npos;
    };
    const bool is_plain = !text.empty() && text.find_first_of(LINE_ENDS) == TextView::npos &&
                          !holds(separator) && !holds(quote) && !holds(line_end);
    // Without a quote the text goes out bare, even with a separator in it. The loop below also
    // needs this: it would find an empty quote at once, over and over, and never end.
    if (is_plain || quote.empty()) {
        out += text;
        return;
    }
    out += quote;
    // Each quote is written twice and the search goes on behind it, so a"b comes out as "a""b".
    for (size_t found; (found = text.find(quote)) != TextView::npos; text.remove_prefix(found + quote.size()))
        out.append(text.substr(0, found)).append(quote).append(quote);
    out.append(text).append(quote);
}

Text description_of(FileType type) {
    switch (type) {
    case FileType::Text: return shr_text(ShrText::TabbedText);
    case FileType::Csv: return u"CSV";
    case FileType::Xml: return u"XML";
    }
    return {};
}

ChosenFile ask(WsChosenPaths (*choose)(const WsFileRequest&), WsWindow owner, std::span<const FileType> types,
               uint32_t options) {
    WsFileRequest request = {.owner = owner, .options = options | OFN_NOCHANGEDIR};
    // The filters are added in the order of the types, so that the chosen filter's index also
    // serves as an index into `types`.
    for (const FileType type : types)
        request.filters.push_back(
            {description_of(type), u"*." + Text(EXTENSIONS[static_cast<size_t>(type)])});
    request.extension = EXTENSIONS[static_cast<size_t>(types.front())];
    const WsChosenPaths chosen = choose(request);
    // Only the empty name tells callers that nothing was chosen; the type is a mere filler.
    if (chosen.choice != WsChoice::Chosen)
        return {{}, types.front()};
    const Text& name = chosen.paths.front();
    // The extension wins over the filter: "a.csv" chosen under the text filter is Csv. A name with
    // an unknown extension goes by the filter.
    return {name, type_by_extension(name).value_or(types[chosen.filter])};
}

std::optional<std::string> encode(TextView text, RbEncoding wanted) {
    if (wanted == RbEncoding::Ansi)
        return shr_wide_to_bytes(text, shr_code_page());
    const ShrEncoding encoding = wanted == RbEncoding::Utf8      ? ShrEncoding::UTF8
                                 : wanted == RbEncoding::Utf16Le ? ShrEncoding::UTF16LE
                                                                 : ShrEncoding::UTF16BE;
    // The mark goes in front so that decode can recognise the encoding. Text in the code page has
    // none.
    return std::string(encoding.mark()) + encoding.encode(text);
}

} // namespace

// --- Delimited text ----------------------------------------------------------------------------------------

void append_record(Text& out, const Record& record, const Delimiters& delimiters) {
    for (const Entry& entry : record) {
        // Addresses are compared, not contents, since a later entry may equal the first.
        if (&entry != &record.front())
            out += delimiters.separator;
        if (entry)
            append_entry(out, *entry, delimiters);
    }
    out += delimiters.line_end;
}

size_t DelimitedReader::end_of_entry(size_t from) const {
    // These are three single signs and no terminated string, so their number is passed along.
    // Where none is found, the end of the text counts as the end.
    const char16_t ends[] = {separator_, u'\r', u'\n'};
    return std::min(rest_.find_first_of(ends, from, std::size(ends)), rest_.size());
}

// An entry that goes on after its closing quote only began with a quotation, and is taken as it stands.
bool DelimitedReader::read_entry(Entry& entry) {
    if (rest_.starts_with(u'"')) {
        Text text;
        size_t next = 0;
        do {
            const size_t closing = rest_.find(u'"', next + 1);
            if (closing == TextView::npos)
                return false;
            // From the second round on, the text before was closed by the first of two quotes,
            // which stand for one. So "a""b" gives a, then a quote and b.
            text.append(next ? u"\"" : u"").append(rest_.substr(next + 1, closing - next - 1));
            next = closing + 1;
        } while (rest_.substr(next).starts_with(u'"'));
        // Only a separator, a line end or the end of the text may follow the closing quote.
        // Nothing has been taken off rest_ yet, so "a" b can still be read from its start below,
        // quotes included.
        if (end_of_entry(next) == next) {
            entry = std::move(text);
            rest_.remove_prefix(next);
            return true;
        }
    }
    const size_t end = end_of_entry(0);
    // Where nothing stands between two separators the entry stays null, while "" has become an
    // empty text above.
    if (end)
        entry = rest_.substr(0, end);
    rest_.remove_prefix(end);
    return true;
}

std::optional<Record> DelimitedReader::next() {
    const auto skip = [this](char16_t sign) {
        const bool found = rest_.starts_with(sign);
        rest_.remove_prefix(found);
        return found;
    };
    Record record;
    // A separator is always followed by another entry, so "a," makes two, the second null. An
    // empty line makes one null entry.
    do {
        if (!read_entry(record.emplace_back()))
            return std::nullopt;
    } while (skip(separator_));
    // Each sign is optional and taken once, so \r\n, \r and \n all count as one line end.
    skip(u'\r');
    skip(u'\n');
    return record;
}

// --- XML ---------------------------------------------------------------------------------------------------

// Beyond ASCII the names of items may have any character.
Text element_name(TextView item) {
    constexpr char16_t FIRST_OTHER = 0x80;
    // The range up to 0xDFFF takes in the surrogates, so both halves of a pair are kept. 0xD7 lies
    // between two ranges and becomes "_215_".
    constexpr std::pair<char16_t, char16_t> ALLOWED[] = {
        {0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},
        {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F}, {0x2C00, 0x2FEF},
        {0x3001, 0xDFFF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD},
    };
    Text name;
    for (const char16_t unit : item) {
        const auto holds = [&](const auto& range) {
            return unit >= range.first && unit <= range.second;
        };
        if (unit < FIRST_OTHER || std::ranges::any_of(ALLOWED, holds))
            name += unit;
        else
            name += u'_' + number_text(unit) + u'_';
    }
    return name;
}

// --- Files -------------------------------------------------------------------------------------------------

std::optional<FileType> type_by_extension(TextView name) {
    for (size_t type = 0; type < std::size(EXTENSIONS); ++type) {
        // The dot is part of the comparison, so "mycsv" has no type, while "A.CSV" is Csv.
        if (lowered(name).ends_with(u"." + Text(EXTENSIONS[type])))
            return static_cast<FileType>(type);
    }
    return std::nullopt;
}

std::optional<TextView> separator_of(FileType type) {
    switch (type) {
    case FileType::Text: return u"\t";
    case FileType::Csv: return u",";
    case FileType::Xml: break;
    }
    return std::nullopt;
}

ChosenFile ask_file_to_open(WsWindow owner, std::span<const FileType> types) {
    return ask(ws_choose_files_to_open, owner, types, OFN_FILEMUSTEXIST);
}

ChosenFile ask_file_to_save(WsWindow owner, std::span<const FileType> types) {
    return ask(ws_choose_file_to_save, owner, types, OFN_OVERWRITEPROMPT | OFN_PATHMUSTEXIST);
}

std::optional<std::string> read_file(TextView name) {
    OsFile file;
    std::string bytes;
    if (file.open(shr_native_path(name), OS_READ) != OsError::None || !file.read(bytes))
        return std::nullopt;
    return bytes;
}

std::optional<Text> decode(std::string_view bytes) {
    const ShrEncoding encoding = ShrEncoding::marked_in(bytes);
    bytes = encoding.without_mark(bytes);
    std::optional<Text> text;
    // UTF-8 is recognised only by its mark; bytes without any are read in the code page. Wider
    // units need a whole number of them, so an odd byte at the end of UTF-16 gives nothing.
    if (encoding.unit_size() == 1)
        text = shr_bytes_to_wide(bytes, encoding.kind() == ShrEncoding::UTF8 ? SHR_UTF8 : shr_code_page());
    else if (bytes.size() % encoding.unit_size() == 0)
        text = encoding.decode(bytes);
    // A zero character marks the bytes as something other than text.
    return text && text->find(u'\0') == Text::npos ? text : std::nullopt;
}

bool write_file(TextView name, Text text, RbEncoding encoding) {
    // Halves without a partner are replaced first, so that the encoding meets only whole
    // characters.
    shr_replace_halves(text);
    const std::optional<std::string> bytes = encode(text, encoding);
    return bytes && os_save_file(shr_native_path(name), *bytes) == OsError::None;
}

} // namespace rbe
