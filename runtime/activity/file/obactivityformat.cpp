/*
 * Turns the header, the tables and the records of an activity file into bytes and back, and words
 * records as text. The header's reader and writer share their lists of fields, which keeps them in
 * step. Writing the tables fills in the header's positions and counts, so the final header can be
 * written only after them, while reading needs the header first. Failures in the header and tables
 * stay in the input for the caller to ask about, but a broken record comes back as none.
 */
#include "activity/file/obactivityformat.h"

#include "shr/text/shr_format.h"

#include <algorithm>

namespace {

// --- The header --------------------------------------------------------------------------------------------

using HeaderText = std::array<char16_t, 32>;
using Reserved = std::array<uint32_t, 6>;

auto texts_of(auto& header) {
    return std::array{&header.magic, &header.version, &header.application};
}

// This order is the layout of the file, and each number is read with the width of its field's
// type. The fold over the comma visits from left to right. Moving a field or changing its type
// would make existing files unreadable.
void for_each_number(auto& header, const auto& visit) {
    const auto each = [&](auto&... numbers) {
        (visit(numbers), ...);
    };
    each(header.platform, header.group_table, header.library_table, header.library_count, header.group_count,
         header.group_max, header.ticks_per_second, header.time_skew, header.timer, header.activity_count);
}

} // namespace

void ob_write_activity_header(ActivityOutput& output, const ActivityFileHeader& header) {
    for (const std::u16string* text : texts_of(header)) {
        HeaderText padded = {};
        // copy adds no terminator: a text of 32 or more units fills the array to the end, and a
        // shorter one is followed by zeros.
        text->copy(padded.data(), padded.size());
        output.bytes(padded.data(), sizeof padded);
    }
    for_each_number(header, [&](auto number) { output.number(number); });
    const Reserved reserved = {};
    output.bytes(reserved.data(), sizeof reserved);
}

ActivityFileHeader ob_read_activity_header(ActivityInput& input) {
    ActivityFileHeader header;
    for (std::u16string* text : texts_of(header)) {
        HeaderText padded = {};
        input.bytes(padded.data(), sizeof padded);
        // Without a zero, find gives the end, and all 32 units belong to the text.
        text->assign(padded.begin(), std::ranges::find(padded, u'\0'));
    }
    for_each_number(header, [&]<class Number>(Number& number) { number = input.number<Number>(); });
    Reserved reserved;
    input.bytes(reserved.data(), sizeof reserved);
    return header;
}

// --- The tables --------------------------------------------------------------------------------------------

void ob_write_activity_tables(ActivityOutput& output, const ActivityTables& tables,
                              ActivityFileHeader* header) {
    // This position is also where readers stop looking for records, so the tables have to be
    // written after the last record.
    header->group_table = static_cast<uint32_t>(output.position());
    header->group_count = static_cast<uint32_t>(tables.groups.size());
    for (const ActivityGroupEntry& group : tables.groups) {
        output.number(group.id);
        output.number(group.modified_time);
        output.text(group.name);
    }
    header->library_table = static_cast<uint32_t>(output.position());
    header->library_count = static_cast<uint32_t>(tables.libraries.size());
    for (const ActivityLibraryEntry& library : tables.libraries)
        output.text(library);
}

ActivityTables ob_read_activity_tables(ActivityInput& input, const ActivityFileHeader& header) {
    ActivityTables tables;
    input.seek(header.group_table);
    while (tables.groups.size() < header.group_count) {
        // Braces evaluate their parts from left to right, which this needs, as each part reads on
        // from where the last one stopped.
        ActivityGroupEntry group = {input.number<uint16_t>(), input.number<uint64_t>(), input.text()};
        // The count comes from the file, so a failed read has to end the loop. Otherwise a damaged
        // count of four billion would go on adding entries far past the end of the file. An entry
        // read in part is dropped.
        if (input.failed())
            break;
        tables.groups.push_back(std::move(group));
    }
    input.seek(header.library_table);
    while (tables.libraries.size() < header.library_count) {
        ActivityLibraryEntry library = input.text();
        if (input.failed())
            break;
        tables.libraries.push_back(std::move(library));
    }
    return tables;
}

// --- Records -----------------------------------------------------------------------------------------------

std::optional<ActivityNode> ob_read_activity_record(ActivityInput& input, const ActivityFileHeader& header,
                                                    uint32_t lowest_kind) {
    const OB_ACTIVITY kind{input.number<uint8_t>()};
    // A refused kind has used up one byte only, since nothing tells how long such a record is.
    if (kind < lowest_kind || kind > OB_ACTIVITY_COLLECT)
        return std::nullopt;
    ActivityNode node = {kind, OB_ACTIVITY_SIDE{input.number<uint8_t>()}};
    if (header.has_time_stamps())
        node.time = input.number<uint64_t>();
    input.bytes(node.words.data(), ob_activity_word_count(kind) * sizeof(uint32_t));
    if (ob_activity_has_text(kind, node.category))
        node.text = input.text();
    return input.failed() ? std::nullopt : std::optional(std::move(node));
}

// The kind isn't checked here: the table needs an entry for each one up to OB_ACTIVITY_COLLECT,
// the highest that the reader lets through. The category is checked, so 1 gives Entry, 3 an empty
// word and 7 INVALID.
std::u16string ActivityNode::heading() const {
    constexpr const char16_t* KINDS[] = {u"INVALID", u"Routine",       u"Line",           u"Pcode",
                                         u"ESQL",    u"Object Create", u"Object Destroy", u"User",
                                         u"Error",   u"Begin",         u"Garbage Collect"};
    constexpr const char16_t* CATEGORIES[] = {u"INVALID", u"Entry", u"Exit", u""};
    return std::u16string(KINDS[kind]) + u' ' +
           (category < std::size(CATEGORIES) ? CATEGORIES[category] : CATEGORIES[0]);
}

// A Line record of category 3 at time 255 with the value 12 reads "Line  00000000000000FF 12",
// with two spaces because the category's word is empty. The record's own text is appended after
// formatting, so a percent sign in it stays as it is.
std::u16string ActivityNode::textForm() const {
    const std::u16string head = heading() + shr_format(u" %016I64X", time);
    const uint16_t group = ob_key_group(type());
    const uint16_t handle = ob_key_type(type());
    switch (kind) {
    case OB_ACTIVITY_CALL: return head + shr_format(u" %d %04X %d %08X", group, handle, routine(), object());
    case OB_ACTIVITY_LINE:
    case OB_ACTIVITY_SQL: return head + shr_format(u" %d", value());
    case OB_ACTIVITY_CREATE: return head + shr_format(u" %d %04X %08X Create", group, handle, object());
    case OB_ACTIVITY_DESTROY: return head + shr_format(u" %d %04X %08X Destroy", group, handle, object());
    case OB_ACTIVITY_USER:
    case OB_ACTIVITY_ERROR: return head + shr_format(u" %d ", value()) + text;
    default: return ob_activity_has_text(kind, category) ? head + u' ' + text : head;
    }
}

// Opcodes that aren't in the table, such as 17, get the name at the end. The result is never null,
// so ProfRoutine::getName can make a string of it, and it points to a literal that nobody has to
// free.
const char16_t* ob_activity_statement_name(uint32_t opcode) {
    // The opcodes are those that the files hold, whatever becomes of the interpreter's.
    static constexpr std::pair<uint32_t, const char16_t*> NAMES[] = {
        {5, u"DB Connect"},
        {6, u"DB Commit"},
        {7, u"DB Rollback"},
        {8, u"DB Disconnect"},
        {9, u"DB Close"},
        {10, u"DB Open"},
        {11, u"DB Delete"},
        {12, u"DB Update"},
        {13, u"DB Execute"},
        {14, u"DB Fetch"},
        {15, u"DB Insert"},
        {16, u"DB Select"},
        {21, u"DB Execute Dynamic"},
        {22, u"DB Prepare"},
        {23, u"DB Open Dynamic"},
        {24, u"DB Execute Dynamic Procedure"},
        {25, u"DB Describe"},
        {26, u"DB Select Blob"},
        {27, u"DB Update Blob"},
        {450, u"DB Delete with cursor"},
        {451, u"DB Execute Immediate"},
        {452, u"DB Execute Dynamic with Description"},
        {453, u"DB Fetch with Description"},
        {454, u"DB Open Dynamic with Description"},
        {455, u"DB Update with Cursor"},
    };
    for (const auto& [known, name] : NAMES) {
        if (known == opcode)
            return name;
    }
    return u"DM <unknown>";
}
