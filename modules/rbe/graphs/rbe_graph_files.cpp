// The script functions that import a graph's data and save them, as lines of series, category and value, and
// the one that copies its picture.
#include "rbe/files/rbe_formats.h"
#include "rbe/graphs/rbe_graph_call.h"
#include "rbe/object/rbe_items.h"
#include "rowboard/fnrbcall.h"
#include "ws/draw/ws_draw.h"
#include "ws/ws_clipboard.h"

using namespace rbe;

namespace {

// Only these two types can be read or written here. For the others there is no result, which ends
// in -1 for the script.
std::optional<FileType> file_type(enums::saveastype type) {
    switch (type) {
    case enums::saveastype::text: return FileType::Text;
    case enums::saveastype::csv: return FileType::Csv;
    default: return std::nullopt;
    }
}

constexpr FileType TYPES[] = {FileType::Text, FileType::Csv}; // that people can choose

// --- Importing ---------------------------------------------------------------------------------------------

std::optional<Value> read_as(RbType type, TextView text) {
    // Only the type of this passing Item is set, to tell read_value what to look for.
    // PLAIN_CULTURE stands in for the graph's own culture, so the user's settings don't change how
    // a file is read.
    Item item;
    item.type = type;
    return read_value(PLAIN_CULTURE, item, text);
}

// It is a number, a date or a time, by its form.
std::optional<Value> read_plotted(TextView text) {
    const bool has_time = text.find(u':') != TextView::npos,
               has_date = text.find_first_of(u"-/") != TextView::npos;
    // The number is tried first, because "-5" has a dash and no colon and would otherwise be read
    // as a date. After that "10:30" is a time, "2024-05-01" a date, and "2024-05-01 10:30" both.
    const std::optional<Value> number = read_as(RbType::Number, text);
    return number ? number
                  : read_as(!has_time  ? RbType::Date
                            : has_date ? RbType::DateTime
                                       : RbType::Time,
                            text);
}

// The arguments that follow the source; 0 is as good as none.
struct Range {
    int32_t first_line, last_line, first_column;
};

// Puts one line into the graph: series, category, value, with further entries ignored. The series
// and the category must not be null.
bool take(Graph& graph, std::span<const Entry> entries) {
    if (entries.size() < 3 || !entries[0] || !entries[1])
        return false;
    // On a text axis the category stays as it is written, so "1/2" isn't turned into a date. On
    // other axes it is read as a value and falls back to its text if that fails.
    const bool is_text =
        graph.description.data.category.data_type == static_cast<int32_t>(enums::graphdatatype::axisdatatext);
    const std::optional<Value> category = is_text ? std::nullopt : read_plotted(*entries[1]);
    const std::optional<Value> value = read_plotted(entries[2].value_or(u""));
    // The value is tested first, so a line without a readable one adds no series.
    return value && graph.put(graph.data.add_series(*entries[0]), *value, category.value_or(*entries[1]));
}

// It takes all the lines or none.
int32_t import_text(Graph& graph, TextView text, TextView separator, Range range) {
    // The lines go into a copy. A line that fails returns early and leaves the real graph as it
    // was.
    Graph changed = graph;
    int32_t count = 0;
    DelimitedReader reader(text, separator.front());
    for (int32_t line = 1; !reader.at_end() && (range.last_line < 1 || line <= range.last_line); ++line) {
        const std::optional<Record> record = reader.next();
        // Lines before the first one wanted must be readable too, since the reader has to pass
        // through them.
        if (!record)
            return RB_FAILED;
        // A record of one null entry holds nothing. It is skipped and not counted in the result,
        // but it does count as a line for the range.
        if (line < range.first_line || *record == Record(1))
            continue;
        // The minimum keeps subspan within the record. With a first column of 3, five entries
        // leave three; two entries leave none, which take() refuses.
        const size_t skipped = std::min<size_t>(std::max(range.first_column, 1) - 1, record->size());
        if (!take(changed, std::span(*record).subspan(skipped)))
            return RB_FAILED;
        ++count;
    }
    graph.data = std::move(changed.data);
    return count;
}

enum class Source { Clipboard, String, File };
using Argument = std::optional<FnValue>;

// The type may come first. All but the clipboard then have their source, and the range follows.
template <Source SOURCE>
int32_t import_lines(Graph& graph, Argument first, Argument second, Argument third, Argument fourth,
                     Argument fifth) {
    // Five arguments are just enough: a type and a source take two, and the range takes the other
    // three. After them next stands at all + 2, so next[2] is the last one.
    const Argument all[] = {first, second, third, fourth, fifth};
    const Argument* next = all;
    const bool is_typed = first && first->type() == type_id(enums::saveastype{});
    // A first argument of another type isn't consumed here; it is already the source, or for the
    // clipboard the first line.
    std::optional<FileType> type = is_typed ? file_type((*next++)->as<enums::saveastype>()) : FileType::Text;
    std::optional<Text> text =
        SOURCE == Source::Clipboard ? ws_clipboard_text() : Text((*next++)->as<FnText>());
    const auto number = [](const Argument& argument) {
        return argument ? argument->as<int32_t>() : 0;
    };
    const Range range = {number(next[0]), number(next[1]), number(next[2])};
    if (SOURCE == Source::File) {
        // An empty name asks the user. A given name tells its type by the extension, or counts as
        // text if that is unknown.
        const ChosenFile file = text->empty()
                                    ? ask_file_to_open(graph.description.window, TYPES)
                                    : ChosenFile{*text, type_by_extension(*text).value_or(FileType::Text)};
        const std::optional<std::string> bytes = read_file(file.name);
        // A type that the script gave wins over the extension and over the choice in the dialog.
        type = is_typed ? type : file.type;
        text = bytes ? decode(*bytes) : std::nullopt;
    }
    const std::optional<TextView> separator = type ? separator_of(*type) : std::nullopt;
    const int32_t count = text && separator ? import_text(graph, *text, *separator, range) : RB_FAILED;
    ws_invalidate(graph.description.window); // It may have been painted behind the dialog.
    return count;
}

// --- Saving ------------------------------------------------------------------------------------------------

Text lines_of(const GraphData& data, TextView separator, bool with_titles) {
    const Delimiters delimiters = {separator};
    Text text;
    if (with_titles)
        append_record(text, {u"Series", u"Category", u"Value"}, delimiters);
    // Both loops run from 1 until the data have no such number. A series without items therefore
    // leaves no line.
    for (int32_t series = 1; data.series(series); ++series) {
        for (int32_t item = 1; data.item(series, item); ++item) {
            // A null value is written as a null entry, not as an empty text. The order of the
            // three entries is the one that take() reads.
            const Value& value = data.item(series, item)->value;
            append_record(text,
                          {data.series(series)->name, db_to_text(data.category_of(series, item)),
                           is_null(value) ? Entry() : db_to_text(value)},
                          delimiters);
        }
    }
    return text;
}

// Who is asked for the name also chooses the type with it.
int16_t save_as(const Graph& graph, std::optional<FnText> file, std::optional<enums::saveastype> kind,
                std::optional<bool> with_titles, std::optional<enums::encoding> encoding) {
    const std::optional<FileType> type = file_type(kind.value_or(enums::saveastype::text));
    if (!type)
        return RB_FAILED;
    // The dialog offers the wanted type first and the other one second: for Csv that is Csv, then
    // Text.
    const FileType types[] = {*type, *type == FileType::Csv ? FileType::Text : FileType::Csv};
    const ChosenFile chosen = file.value_or(u"").empty() ? ask_file_to_save(graph.description.window, types)
                                                         : ChosenFile{Text(*file), *type};
    // The separator follows chosen.type and not the script's argument, since the dialog may have
    // changed it.
    const std::optional<TextView> separator = separator_of(chosen.type);
    return outcome(separator && !chosen.name.empty() &&
                   write_file(chosen.name, lines_of(graph.data, *separator, with_titles.value_or(true)),
                              fn_rb_encoding(encoding)));
}

int16_t copy_picture(const Graph& graph) {
    // The picture starts at 0, 0 of its own surface, wherever the graph lies in its window.
    const WsRect whole = WsRect::of(graph.place.size());
    if (!WsSurface::possible(whole.size()))
        return RB_FAILED;
    const WsOffscreen picture(whole.size());
    // Graph::draw leaves a transparent background unpainted, so the surface gets the window colour
    // first.
    ws_fill_color(picture.dc(), whole, ws_color(COLOR_WINDOW));
    graph.draw(picture.dc(), whole);
    ws_set_clipboard_picture(picture.surface());
    return 1;
}

} // namespace

RBE_GRAPH_FUNCTION(Clipboard, copy_picture)
RBE_GRAPH_FUNCTION(ImportClipboard, import_lines<Source::Clipboard>)
RBE_GRAPH_FUNCTION(ImportString, import_lines<Source::String>)

KX_API uint32_t fngrImportFile(COB_THIS* ctx, uint32_t) {
    // The check comes before any argument is read. A call that is forbidden returns 0 and never
    // reaches a graph or a file dialog.
    return fn_is_forbidden(ctx, u"ImportFile") ? 0 : graph_call(ctx, import_lines<Source::File>);
}

// Checked first, as for ImportFile, so that neither a dialog opens nor a file is written.
KX_API uint32_t fngrSaveAs(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SaveAs") ? 0 : graph_call(ctx, save_as);
}
