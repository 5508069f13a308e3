// The forms in which rows leave the engine and come into it. Nothing here knows an object.
#pragma once

#include "rbe/rows/rbe_value.h"
#include "ws/ws_message.h"

#include <span>

namespace rbe {

// An item as text; a null has none.
using Entry = std::optional<Text>;
using Record = std::vector<Entry>;

// --- Delimited text ----------------------------------------------------------------------------------------
// An entry stands in quotes when it is empty or holds a sign of the form, and its own quotes are doubled. A
// null is nothing at all.

struct Delimiters {
    TextView separator;
    TextView quote = u"\""; // Without one nothing is quoted.
    TextView line_end = u"\r\n";
};

void append_record(Text& out, const Record& record, const Delimiters& delimiters);

// It takes any line end, and a last line without one.
class DelimitedReader {
public:
    DelimitedReader(TextView text, char16_t separator) : rest_(text), separator_(separator) {}

    bool at_end() const { return rest_.empty(); }
    std::optional<Record> next(); // nothing when a quote is never closed

private:
    bool read_entry(Entry& entry);
    size_t end_of_entry(size_t from) const;

    TextView rest_;
    char16_t separator_;
};

// --- XML ---------------------------------------------------------------------------------------------------

// The name of an item's element. A character that none may have is told by its code, as in "_9312_".
Text element_name(TextView item);

// --- Files -------------------------------------------------------------------------------------------------

enum class FileType { Text, Csv, Xml };

// What parts a record's entries; nothing for a type that isn't delimited text.
std::optional<TextView> separator_of(FileType type);

std::optional<FileType> type_by_extension(TextView name);

// A file that the user has chosen, and the type that its extension tells, or else his choice.
struct ChosenFile {
    Text name; // It is empty when he has chosen none.
    FileType type;
};

// He is offered the types that the caller can take, the first of them first.
ChosenFile ask_file_to_open(WsWindow owner, std::span<const FileType> types);
ChosenFile ask_file_to_save(WsWindow owner, std::span<const FileType> types);

std::optional<std::string> read_file(TextView name);
// By the byte-order mark, or else the code page. It gives nothing for bytes that are no such text.
std::optional<Text> decode(std::string_view bytes);

// The old file stays whole until the new one is complete. A text that the encoding can't hold isn't written.
[[nodiscard]] bool write_file(TextView name, Text text, RbEncoding encoding);

} // namespace rbe
