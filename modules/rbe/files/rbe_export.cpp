// SaveAs and its kin: the current rows as a file.
#include "rbe/files/rbe_formats.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"

#include <algorithm>

namespace rbe {
namespace {

using Items = std::vector<RbColumn>;

// The numbers start at 1 and the walk stops at the first one that has_field denies, so index 0 of
// a record belongs to field 1. save_xml relies on that.
Items all_fields(const Definition& definition) {
    Items fields;
    for (RbColumn number = 1; definition.has_field(number); ++number)
        fields.push_back(number);
    return fields;
}

// The fields and formulas that have a column of the grid, in its order.
Items shown_columns(const Definition& definition) {
    // A copy, so the erasing below leaves the definition's own layout alone.
    Items columns = definition.layout;
    std::erase_if(columns, [&](RbColumn number) {
        // An item of another band, such as the foot, has no value of its own in each row.
        return !definition.item(number).has_value() || definition.item(number).hidden ||
               definition.item(number).band != Band{};
    });
    return columns;
}

// A title that is empty is still an entry, not a null, so append_record writes it in quotes.
Record titles_of(const Definition& definition, const Items& items) {
    Record titles;
    for (const RbColumn number : items)
        titles.push_back(definition.item(number).title);
    return titles;
}

// Plain goes through db_to_text, Shown through shown_text, which works from the item's definition.
enum class Spelling { Plain, Shown };

// Gives each row to `use`. It is false when that is, or when a formula's script has changed the object.
template <class Use>
bool for_each_record(Object& object, const Items& items, Spelling spelling, Use use) {
    // Taken before the first value is asked for, since item_value may run a formula's script. The
    // comparison comes after a record is filled and before `use` gets it, so a record that a
    // script has overtaken is never handed on.
    const Object::Stamp stamp = object.stamp();
    for (int32_t row = 1; object.rows().has(row); ++row) {
        Record record;
        for (const RbColumn number : items) {
            const Value value = item_value(object, row, number);
            Text text = spelling == Spelling::Shown ? shown_text(object, number, value) : db_to_text(value);
            // A null stays without an entry only if its text is empty too. Where shown_text gives
            // words for a null, the words are kept.
            record.push_back(is_null(value) && text.empty() ? Entry() : std::move(text));
        }
        if (object.stamp() != stamp || !object.can_go_on() || !use(record))
            return false;
    }
    // An object without rows also ends here, so it gives a file with only the titles, or an empty
    // <rows>.
    return true;
}

// --- XML ---------------------------------------------------------------------------------------------------

// False for a character that no document may hold.
bool append_escaped(Text& out, TextView text) {
    constexpr char16_t LAST_CHARACTER = 0xFFFD;
    for (const char16_t unit : text) {
        switch (unit) {
        case u'<': out += u"&lt;"; break;
        case u'>': out += u"&gt;"; break;
        case u'&': out += u"&amp;"; break;
        case u'\r': out += u"&#13;"; break; // As it stands it would be read as a line feed.
        default:
            // Tab and line feed are the only control characters left to let through, as the
            // carriage return has its own case. Halves of surrogate pairs pass here; write_file
            // deals with single ones.
            if ((unit < u' ' && unit != u'\t' && unit != u'\n') || unit > LAST_CHARACTER)
                return false;
            out += unit;
        }
    }
    return true;
}

// A document tells its own encoding, and so has no use for the code page.
bool save_xml(Object& object, TextView file, RbEncoding encoding) {
    encoding = encoding == RbEncoding::Ansi ? RbEncoding::Utf8 : encoding;
    // Held for the whole walk, because append_row reads the names from it after scripts have had
    // their chance to run.
    const DefinitionPtr definition = object.kept_definition();
    Text out = u"<?xml version=\"1.0\" encoding=\"";
    out.append(encoding == RbEncoding::Utf8 ? u"UTF-8" : u"UTF-16").append(u"\"?>\n<rows>\n");
    const auto append_row = [&](const Record& record) {
        out += u"  <row>";
        for (size_t index = 0; index < record.size(); ++index) {
            // A null has no element at all, while an empty text gives an empty pair of tags. An
            // import tells the two apart in the same way: a field without an element stays null.
            if (!record[index])
                continue;
            const Text name = element_name(definition->items[index].name);
            out += u'<' + name + u'>';
            if (!append_escaped(out, *record[index]))
                return false;
            out += u"</" + name + u'>';
        }
        out += u"</row>\n";
        return true;
    };
    // The file is touched only after the last row has gone well, so a row that fails leaves an
    // older file as it was.
    return for_each_record(object, all_fields(*definition), Spelling::Plain, append_row) &&
           write_file(file, std::move(out.append(u"</rows>\n")), encoding);
}

// --- Delimited text ----------------------------------------------------------------------------------------

struct TextForm {
    Items items;
    Delimiters delimiters;
    bool titles = true;
    Spelling spelling = Spelling::Plain;
    bool keeps_line_ends = true;
};

void blank_line_ends(Text& text) {
    // A pair of \r\n becomes one blank, so "a\r\nb" gives "a b", but "a\n\rb" gets two. The search
    // goes on from the blank just put in, which is no line end, and so it comes to a stop.
    for (size_t found = 0; (found = text.find_first_of(u"\r\n", found)) != Text::npos;)
        text.replace(found, text.compare(found, 2, u"\r\n") == 0 ? 2 : 1, u" ");
}

bool save_text(Object& object, TextView file, RbEncoding encoding, const TextForm& form) {
    Text out;
    // The record is taken by value, as line ends are replaced within it.
    const auto append_row = [&](Record record) {
        for (Entry& entry : record) {
            if (entry && !form.keeps_line_ends)
                blank_line_ends(*entry);
        }
        append_record(out, record, form.delimiters);
        return true;
    };
    // Titles go through the same steps as the rows, so their line ends are blanked too when the
    // form says so.
    if (form.titles)
        append_row(titles_of(object.definition(), form.items));
    return for_each_record(object, form.items, form.spelling, append_row) &&
           write_file(file, std::move(out), encoding);
}

// Who is asked for the name also chooses the type with it, the first one at first.
ChosenFile named_or_asked(Object& object, const char16_t* file, std::span<const FileType> types) {
    // A null and an empty name both open the dialog. A name that was given takes the first type,
    // whatever its extension says.
    return file && *file ? ChosenFile{file, types.front()}
                         : ask_file_to_save(object.owner_of_dialogs(), types);
}

int32_t save_columns(Object& object, const char16_t* file, RbEncoding encoding, const Delimiters& delimiters,
                     Spelling spelling, bool keeps_line_ends) {
    constexpr FileType TYPES[] = {FileType::Text}; // The separators are the caller's.
    const Text name = named_or_asked(object, file, TYPES).name;
    // The object is asked again whether it can go on, since a dialog may have stood open in
    // between. Only then are the columns gathered.
    return outcome(
        !name.empty() && object.can_go_on() &&
        save_text(object, name, encoding,
                  {shown_columns(object.definition()), delimiters, true, spelling, keeps_line_ends}));
}

} // namespace

int32_t op::save_as(Object& object, int32_t code, const char16_t* file, RbEncoding encoding) {
    FileType types[] = {FileType::Text, FileType::Csv, FileType::Xml};
    // The sign tells whether titles are written: a negative code asks for them. For XML it makes
    // no difference.
    switch (std::abs(code)) {
    case RB_SAVE_TEXT: break;
    // The wanted type is brought to the front, where named_or_asked looks for it. For RB_SAVE_XML
    // the order becomes Xml, Csv, Text.
    case RB_SAVE_CSV: std::swap(types[0], types[1]); break;
    case RB_SAVE_XML: std::swap(types[0], types[2]); break;
    default: return RB_FAILED;
    }
    const auto [name, type] = named_or_asked(object, file, types);
    if (name.empty() || !object.can_go_on())
        return RB_FAILED;
    // The type counts from here on, not the code, for the user may have chosen another in the
    // dialog. Past this branch it is Text or Csv, so separator_of has a value.
    if (type == FileType::Xml)
        return outcome(save_xml(object, name, encoding));
    return outcome(save_text(object, name, encoding,
                             {all_fields(object.definition()), {separator_of(type).value()}, code < 0}));
}

// Unlike save_as it writes the columns of the grid, always with titles, and in the code page.
int32_t op::save_as_ascii(Object& object, const char16_t* file, const char16_t* separator,
                          const char16_t* quote, const char16_t* line_end, bool keep_line_ends) {
    return save_columns(object, file, RbEncoding::Ansi, {separator, quote, line_end}, Spelling::Plain,
                        keep_line_ends);
}

// It differs from save_as_ascii in two ways: the caller picks the encoding, and values are written
// as they are shown.
int32_t op::save_as_formatted(Object& object, const char16_t* file, RbEncoding encoding,
                              const char16_t* separator, const char16_t* quote, const char16_t* line_end,
                              bool keep_line_ends) {
    return save_columns(object, file, encoding, {separator, quote, line_end}, Spelling::Shown,
                        keep_line_ends);
}

} // namespace rbe
