// The stored form of a recording: a header of 264 bytes, the records, the table of groups and the table of
// libraries. Nothing is aligned. Offsets and counts in the header are 0 until the recording is closed.
//
// A record is its kind and its category in a byte each, a time stamp of 8 bytes unless the recording has no
// timer, and then the words and the text that h/obactivity.h lists for the kind.
#pragma once

#include "activity/file/obactivitystream.h"
#include "h/obactivity.h"
#include "numbers/enums.h"

#include <optional>
#include <span>
#include <vector>

using ActivityResult = enums::errorreturn;

// --- Header and tables -------------------------------------------------------------------------------------

constexpr uint32_t OB_ACTIVITY_HEADER_SIZE = 264;
constexpr char16_t OB_ACTIVITY_MAGIC[] = u"KXTRACE";
constexpr char16_t OB_ACTIVITY_VERSION[] = u"INTEL 01 334";

struct ActivityFileHeader {
    std::u16string magic; // The first 32 units of these three texts are stored.
    std::u16string version;
    std::u16string application;
    uint32_t platform = 0;
    uint32_t group_table = 0;
    uint32_t library_table = 0;
    uint32_t library_count = 0;
    uint32_t group_count = 0;
    uint32_t group_max = 0; // The session had so many slots for groups.
    uint64_t ticks_per_second = 0;
    uint64_t time_skew = 0; // The recorder has spent so many ticks on writing.
    uint32_t timer = 0;
    uint32_t activity_count = 0;

    bool has_time_stamps() const { return timer != static_cast<uint32_t>(enums::timerkind::timernone); }
};
void ob_write_activity_header(ActivityOutput& output, const ActivityFileHeader& header);
ActivityFileHeader ob_read_activity_header(ActivityInput& input);

struct ActivityGroupEntry {
    uint16_t id;
    uint64_t modified_time;
    std::u16string name;
};
using ActivityLibraryEntry = std::u16string;

struct ActivityTables {
    std::vector<ActivityGroupEntry> groups;
    std::vector<ActivityLibraryEntry> libraries;
};
// The header gets their places and counts.
void ob_write_activity_tables(ActivityOutput& output, const ActivityTables& tables,
                              ActivityFileHeader* header);
// Afterwards the input stands anywhere.
ActivityTables ob_read_activity_tables(ActivityInput& input, const ActivityFileHeader& header);

// --- Records -----------------------------------------------------------------------------------------------

// The pseudo routine that stands for a whole stretch has these in place of a class key and a vtable id.
constexpr uint32_t OB_ACTIVITY_NO_CLASS = 0xFFFFFFFF;
constexpr uint32_t OB_ACTIVITY_NO_ROUTINE = 0xFFFF;

using ActivityWords = std::array<uint32_t, 3>;

constexpr size_t ob_activity_word_count(OB_ACTIVITY kind) {
    constexpr uint8_t COUNTS[] = {0, 3, 1, 2, 1, 2, 2, 1, 1, 0, 0};
    return kind < std::size(COUNTS) ? COUNTS[kind] : 0;
}
constexpr bool ob_activity_has_text(OB_ACTIVITY kind, OB_ACTIVITY_SIDE category) {
    return kind == OB_ACTIVITY_USER || kind == OB_ACTIVITY_ERROR ||
           (kind == OB_ACTIVITY_BEGIN && category == OB_ACTIVITY_ENTRY);
}

inline void ob_write_activity_record(ActivityOutput& output, OB_ACTIVITY kind, OB_ACTIVITY_SIDE category,
                                     std::optional<uint64_t> time, const ActivityWords& words,
                                     std::u16string_view text) {
    output.number(static_cast<uint8_t>(kind));
    output.number(static_cast<uint8_t>(category));
    if (time)
        output.number(*time);
    for (const uint32_t word : std::span(words).first(ob_activity_word_count(kind)))
        output.number(word);
    if (ob_activity_has_text(kind, category))
        output.text(text);
}

// A record of any kind, as it was read.
struct ActivityNode {
    OB_ACTIVITY kind;
    OB_ACTIVITY_SIDE category;
    uint64_t time = 0;
    ActivityWords words = {};
    std::u16string text = {};

    // Calls, creations and destructions tell type, routine and object.
    OB_CLASS_KEY type() const { return words[0]; }
    uint16_t routine() const { return static_cast<uint16_t>(words[1]); }
    uint32_t object() const { return words[kind == OB_ACTIVITY_CALL ? 2 : 1]; }
    // It is the line, the opcode of an SQL statement, or the number of a user's record or an error.
    uint32_t value() const { return words[0]; }

    std::u16string heading() const; // It names kind and category.
    std::u16string textForm() const;
};

// There is none when the input fails, and for a byte that is no kind from `lowest_kind` on, which alone is
// consumed.
std::optional<ActivityNode> ob_read_activity_record(ActivityInput& input, const ActivityFileHeader& header,
                                                    uint32_t lowest_kind = OB_ACTIVITY_CALL);

const char16_t* ob_activity_statement_name(uint32_t opcode);
