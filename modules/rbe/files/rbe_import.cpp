// Imports: records from the clipboard, a text or a file become new rows, all of them or none.
#include "rbe/database/rbe_database.h"
#include "rbe/files/rbe_formats.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "shr/services/shr_xml.h"
#include "ws/ws_clipboard.h"

#include <algorithm>

namespace rbe {
namespace {

// Scripts run between the records, so the rows are made aside. The fields stay the same whatever they do.
class Import {
public:
    // The options are kept by reference and must outlive the import. The rows are made in aside_,
    // which dies with it unless append_rows copies them over.
    Import(Object& object, const RbImport& options, bool may_have_titles)
        : object_(object), options_(options), may_have_titles_(may_have_titles), aside_(object.empty_rows()) {
    }

    bool take_text(TextView text, FileType type) {
        if (type == FileType::Xml)
            return take_document(shr_xml_read_text(text));
        // Xml has left above, so there is a separator.
        for (DelimitedReader reader(text, separator_of(type).value().front());
             !reader.at_end() && wants_more();) {
            const std::optional<Record> record = reader.next();
            // One bad record ends the import. The object's rows haven't been touched by then,
            // which is how it takes all or none.
            if (!record || !take(*record))
                return false;
        }
        return true;
    }

    bool take_file(TextView name, FileType type) {
        const std::optional<std::string> bytes = read_file(name);
        // The bytes go to the XML reader undecoded, since a document can tell its own encoding.
        if (bytes && type == FileType::Xml)
            return take_document(shr_xml_read_bytes(*bytes));
        const std::optional<Text> text = bytes ? decode(*bytes) : std::nullopt;
        return text && take_text(*text, type);
    }

    // To be called once, after everything was taken: it turns the slots of aside_ into slots of
    // the object's rows. The rows are placed together and announced only then. It gives their
    // number, which may be 0.
    int32_t append_rows() {
        Rows& rows = object_.rows();
        for (Slot& slot : made_)
            slot = rows.make_copy(aside_, slot);
        rows.place(made_);
        object_.announce_current_row();
        return static_cast<int32_t>(made_.size());
    }

private:
    RbColumn field_count() const { return aside_.column_count(); }
    const Item& field(RbColumn number) const { return object_.definition().item(number); }
    // A last row below 1 sets no limit. Records that were passed over count too, so rows 3 to 5
    // are the third to the fifth record of the source.
    bool wants_more() const { return options_.last_row < 1 || records_ < options_.last_row; }

    // Each element below the root is a record, and its own are the items of the fields that they name.
    bool take_document(const std::optional<ShrXmlElement>& root) {
        std::vector<Text> names;
        // The same spelling that save_xml uses, so exported names are found again. Only the
        // document's names are lowered below, so a field's name must already be in lower case to
        // match.
        for (RbColumn number = 1; number <= field_count(); ++number)
            names.push_back(element_name(field(number).name));
        for (size_t index = 0; root && index < root->children.size() && wants_more(); ++index) {
            // As wide as the fields and all null at first, so the order of elements doesn't matter
            // and a missing one leaves null. Unknown names are passed over, and of two equal ones
            // the last counts.
            Record record(field_count());
            for (const ShrXmlElement& item : root->children[index].children) {
                const auto known = std::ranges::find(names, lowered(item.name));
                if (known != names.end())
                    record[known - names.begin()] = item.text;
            }
            if (!take(record))
                return false;
        }
        // Without a root the text was no document, which is a failure. A root without children is
        // a success with no rows.
        return root.has_value();
    }

    // An empty line is a row only where there is just one field to be null.
    bool is_no_row(const Record& record) const {
        const auto is_title = [](const Entry& entry, const Item& item) {
            return entry == item.title;
        };
        const std::span<const Item> fields(object_.definition().items.data(), field_count());
        // take has already counted this record, so 1 means the very first. It is taken for titles
        // only if it has one entry for each field and all of them match, in order; a null never
        // does.
        return (field_count() > 1 && record.size() == 1 && !record.front()) ||
               (may_have_titles_ && records_ == 1 && std::ranges::equal(record, fields, is_title));
    }

    bool take(const Record& record) {
        // The count goes up before anything is decided, so blank lines and titles have a number as
        // well.
        if (++records_ < options_.first_row || is_no_row(record))
            return true;
        const Slot slot = make_new_row(object_.definition(), aside_);
        // Added before its items are tested, as is_forgiven works out the row's number from the
        // size of made_.
        made_.push_back(slot);
        aside_.set_state(slot, RbState::NewModified);
        std::vector<Value> values;
        // These are what a new row starts with. A field that the record doesn't reach keeps its
        // start value, and rules for other fields see that value.
        for (RbColumn number = 1; number <= field_count(); ++number)
            values.push_back(aside_.column(number).value(slot));

        // A rule may look at the other fields, so all are read before any is tested.
        std::vector<bool> has_the_type(values.size());
        for (RbColumn number = 1; number <= field_count(); ++number) {
            const Entry* entry = entry_for(record, number);
            const std::optional<Value> value = entry ? value_for(number, *entry) : std::nullopt;
            has_the_type[number - 1] = value.has_value();
            // Text that doesn't fit the type leaves the start value in place; has_the_type
            // remembers that it failed.
            if (value)
                values[number - 1] = *value;
        }
        for (RbColumn number = 1; number <= field_count(); ++number) {
            const Entry* entry = entry_for(record, number);
            if (entry && has_the_type[number - 1] && passes_test(object_, values, number))
                aside_.load_item(slot, number, {}, values[number - 1], true);
            else if (entry && !is_forgiven(number, **entry))
                return false;
        }
        return object_.can_go_on();
    }

    // It is null for a field that the record has nothing for.
    const Entry* entry_for(const Record& record, RbColumn number) const {
        // With first_destination 3 and first_column 2, field 4 has offset 1 and takes column 3,
        // which is record[2]. Values below 1 count as 1, and a last column below 1 sets no bound.
        // Fields past the end of a short record get nothing.
        const int32_t offset = number - std::max<RbColumn>(options_.first_destination, 1);
        const int32_t column = std::max<RbColumn>(options_.first_column, 1) + offset;
        const bool is_wanted = offset >= 0 && (options_.last_column < 1 || column <= options_.last_column);
        return is_wanted && column <= std::ssize(record) ? &record[column - 1] : nullptr;
    }

    // Two kinds of nothing: no result means that the text doesn't fit the type, while an empty
    // Value is a null, which any type can have.
    std::optional<Value> value_for(RbColumn number, const Entry& entry) const {
        if (!entry)
            return Value();
        return field(number).type == RbType::String ? *entry
                                                    : read_value(PLAIN_CULTURE, field(number), *entry);
    }

    // The event is told the number that the row is going to have.
    bool is_forgiven(RbColumn number, const Text& text) {
        constexpr int32_t GO_ON = 1;
        // With 10 rows in the object and the second new row at hand, this is 12.
        const auto row = object_.rows().count() + static_cast<int32_t>(made_.size());
        // Only the answer 1 lets the import go on; any other ends it.
        return object_.can_go_on() &&
               object_.notify(RbEvent::ItemError, {row, Member{number}, text}) == GO_ON;
    }

    Object& object_;
    const RbImport& options_;
    const bool may_have_titles_;
    Rows aside_;
    // Slots of aside_ until append_rows, then of the object's rows.
    std::vector<Slot> made_;
    int32_t records_ = 0;
};

std::optional<FileType> type_for(const RbImport& options) {
    switch (options.type) {
    case RbImportType::Text: return FileType::Text;
    case RbImportType::Csv: return FileType::Csv;
    case RbImportType::Xml: return FileType::Xml;
    default: break;
    }
    // A type that was named has been returned above. Otherwise only a file has a name to go by,
    // and an unknown extension counts as text.
    if (options.from != RbImportSource::File)
        return std::nullopt;
    return type_by_extension(options.source).value_or(FileType::Text);
}

int32_t import(Object& object, const RbImport& options, std::optional<FileType> type, bool may_have_titles) {
    // This comes first and the object is checked afterwards, as it may be gone by then. It is left
    // out when the type is unknown and the import fails anyway.
    if (type)
        retrieve_choices_for_new_rows(object);
    if (!type || !object.alive() ||
        std::max<RbColumn>(options.first_destination, 1) > object.definition().field_count)
        return RB_FAILED;
    Import rows(object, options, may_have_titles);
    const bool taken = options.from == RbImportSource::Clipboard ? rows.take_text(ws_clipboard_text(), *type)
                       : options.from == RbImportSource::String  ? rows.take_text(Text(options.source), *type)
                                                                 : rows.take_file(options.source, *type);
    return taken ? rows.append_rows() : RB_FAILED;
}

} // namespace

// A file that people choose has most likely been saved the same way, which is with titles.
int32_t op::import_rows(Object& object, const RbImport* options) {
    // Titles are looked for only in a file that the user chooses. A caller with options skips them
    // through first_row.
    if (options)
        return import(object, *options, type_for(*options), false);
    constexpr FileType TYPES[] = {FileType::Text, FileType::Csv, FileType::Xml};
    const ChosenFile file = ask_file_to_open(object.owner_of_dialogs(), TYPES);
    return !file.name.empty() && object.can_go_on()
               ? import(object, {.source = file.name.c_str()}, file.type, true)
               : RB_FAILED;
}

} // namespace rbe
