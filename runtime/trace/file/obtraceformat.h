// The stored form of a trace: a header of 264 bytes, the records, the table of groups and the table of
// libraries. Nothing is aligned. Offsets and counts in the header are 0 until the trace is closed.
//
// A record is its kind and its category in a byte each, a time stamp of 8 bytes unless the trace has no
// timer, and then the words and the text that h/obactivity.h lists for the kind.
#pragma once

#include "h/obactivity.h"
#include "numbers/enums.h"
#include "trace/file/obtracestream.h"

#include <optional>
#include <span>
#include <vector>

using TraceResult = enums::errorreturn;

// --- Header and tables -------------------------------------------------------------------------------------

constexpr uint32_t OB_TRACE_HEADER_SIZE = 264;
constexpr char16_t OB_TRACE_MAGIC[] = u"KXTRACE";
constexpr char16_t OB_TRACE_VERSION[] = u"INTEL 01 334";

struct TraceFileHeader {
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
void ob_write_trace_header(TraceOutput& output, const TraceFileHeader& header);
TraceFileHeader ob_read_trace_header(TraceInput& input);

struct TraceGroupEntry {
    uint16_t id;
    uint64_t modified_time;
    std::u16string name;
};
using TraceLibraryEntry = std::u16string;

struct TraceTables {
    std::vector<TraceGroupEntry> groups;
    std::vector<TraceLibraryEntry> libraries;
};
// The header gets their places and counts.
void ob_write_trace_tables(TraceOutput& output, const TraceTables& tables, TraceFileHeader* header);
// Afterwards the input stands anywhere.
TraceTables ob_read_trace_tables(TraceInput& input, const TraceFileHeader& header);

// --- Records -----------------------------------------------------------------------------------------------

// The pseudo routine that stands for a whole stretch has these in place of a class key and a vtable id.
constexpr uint32_t OB_TRACE_NO_CLASS = 0xFFFFFFFF;
constexpr uint32_t OB_TRACE_NO_ROUTINE = 0xFFFF;

using TraceWords = std::array<uint32_t, 3>;

constexpr size_t ob_trace_word_count(OB_ACTIVITY kind) {
    constexpr uint8_t COUNTS[] = {0, 3, 1, 2, 1, 2, 2, 1, 1, 0, 0};
    return kind < std::size(COUNTS) ? COUNTS[kind] : 0;
}
constexpr bool ob_trace_has_text(OB_ACTIVITY kind, OB_ACTIVITY_SIDE category) {
    return kind == OB_ACTIVITY_USER || kind == OB_ACTIVITY_ERROR ||
           (kind == OB_ACTIVITY_BEGIN && category == OB_ACTIVITY_ENTRY);
}

inline void ob_write_trace_record(TraceOutput& output, OB_ACTIVITY kind, OB_ACTIVITY_SIDE category,
                                  std::optional<uint64_t> time, const TraceWords& words,
                                  std::u16string_view text) {
    output.number(static_cast<uint8_t>(kind));
    output.number(static_cast<uint8_t>(category));
    if (time)
        output.number(*time);
    for (const uint32_t word : std::span(words).first(ob_trace_word_count(kind)))
        output.number(word);
    if (ob_trace_has_text(kind, category))
        output.text(text);
}

// A record of any kind, as it was read.
struct TraceActivityNode {
    OB_ACTIVITY kind;
    OB_ACTIVITY_SIDE category;
    uint64_t time = 0;
    TraceWords words = {};
    std::u16string text = {};

    // These are for calls, creations and destructions.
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
std::optional<TraceActivityNode> ob_read_trace_record(TraceInput& input, const TraceFileHeader& header,
                                                      uint32_t lowest_kind = OB_ACTIVITY_CALL);

const char16_t* ob_trace_statement_name(uint32_t opcode);
