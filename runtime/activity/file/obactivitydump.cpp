// An activity file as text: its header, its two tables, and a line for each record.
#include "activity/file/obactivityformat.h"
#include "activity/file/obrecorder.h"
#include "shr/files/shr_file.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <filesystem>

namespace {

using enum ActivityResult;

// Formats each part as UTF-16 text and hands it to line, the one place that converts and writes.
// The output is borrowed and has to outlive the object.
class Dump {
public:
    explicit Dump(ActivityOutput& output) : output_(output) {}

    void header(const ActivityFileHeader& header) {
        constexpr const char16_t* TIMERS[] = {u"INVALID", u"OB_TIMER_NONE", u"OB_TIMER_CLOCK",
                                              u"OB_TIMER_PROCESS", u"OB_TIMER_THREAD"};
        line(u"Magic:           " + header.magic);
        line(u"Version:         " + header.version);
        line(u"Application Name:" + header.application);
        // A timer number without a name falls back to entry 0, so 5 prints as INVALID.
        line(shr_format(u"Time stamp:      %s", TIMERS[header.timer < std::size(TIMERS) ? header.timer : 0]));
        line(shr_format(u"Platform:        %s", header.platform ? u"INVALID" : u"WINTEL32"));
        line(shr_format(u"Group count:     %lu", header.group_count));
        line(shr_format(u"Group max:       %lu", header.group_max));
        line(shr_format(u"Group table:     %lu", header.group_table));
        line(shr_format(u"Total Time Skew: %I64u", header.time_skew));
        line(shr_format(u"Ticks Per Sec:   %I64u", header.ticks_per_second));
        line(shr_format(u"Num Activities:  %lu", header.activity_count));
        line();
    }

    void tables(const ActivityTables& tables) {
        line();
        line(u"Group Table:");
        line();
        for (const ActivityGroupEntry& group : tables.groups) {
            // Only the low 32 bits are shown, which fits the eight hex digits of the format.
            const auto time = static_cast<uint32_t>(group.modified_time);
            line(shr_format(u"Group ID:%4d   Mod Time: %08X   Name: ", group.id, time) + group.name);
        }
        line();
        line();
        for (const ActivityLibraryEntry& library : tables.libraries)
            line(u"Library Name: " + library);
        line();
        line();
    }

    void record(const ActivityNode& node, bool has_time_stamp) {
        std::u16string text = shr_format(u"%-14s ", node.heading().c_str());
        if (has_time_stamp)
            text += shr_format(u"%016I64X", node.time);
        text += u"   ";
        for (const uint32_t word : std::span(node.words).first(ob_activity_word_count(node.kind)))
            text += shr_format(u"%08X ", word);
        // The entry of a Begin record also shows the length of its text in UTF-16 units, so five
        // letters give 00000005.
        if (node.kind == OB_ACTIVITY_BEGIN && node.category == OB_ACTIVITY_ENTRY)
            text += shr_format(u"%08X ", static_cast<uint32_t>(node.text.size()));
        line(text + node.text);
    }

private:
    void line(std::u16string_view text = u"") {
        const std::string bytes = shr_to_bytes(text, shr_code_page()) + (output_.is_stream() ? "\n" : "\r\n");
        output_.bytes(bytes.data(), bytes.size());
    }

    ActivityOutput& output_;
};

// The header is printed as it was read, without the checks on magic and version that
// ActivityFile::open makes.
void dump(ActivityInput& input, ActivityOutput& output) {
    const ActivityFileHeader header = ob_read_activity_header(input);
    if (input.failed())
        return;
    Dump dump(output);
    dump.header(header);
    dump.tables(ob_read_activity_tables(input, header));
    // The tables are read and printed before the records, so reading has to go back to the end of
    // the header. The records end where the group table begins.
    input.seek(OB_ACTIVITY_HEADER_SIZE, header.group_table);
    while (input.position() < header.group_table && !input.failed() && !output.failed()) {
        // With 0 as the lowest kind, records of kind 0 are printed too. A byte over the highest
        // kind yields no record, and reading goes on with the byte after it.
        if (const std::optional<ActivityNode> node = ob_read_activity_record(input, header, 0))
            dump.record(*node, header.has_time_stamps());
    }
}

// The dump must not write into the file that it reads, even when that goes by two names. An error,
// as when the text file doesn't exist yet, lands in the error code and counts as a different file.
bool is_same_file(const char16_t* a, const char16_t* b) {
    std::error_code missing;
    return std::filesystem::equivalent(shr_native_path(a), shr_native_path(b), missing);
}

ActivityResult dump_file(const char16_t* activity_name, const char16_t* text_name) {
    if (!activity_name || !text_name || is_same_file(activity_name, text_name))
        return fileopenerror;
    ActivityInput input(activity_name);
    if (input.failed())
        return fileopenerror;
    ActivityOutput output(text_name);
    if (output.failed())
        return fileopenerror;
    dump(input, output);
    // The output is closed before the verdict, as the result of close decides between success and
    // a write error. A read error takes precedence over both.
    const bool written = output.close();
    return input.failed() ? filereaderror : written ? success : filewriteerror;
}

} // namespace

uint32_t ob_dump_trace(COB_THIS* ctx, const char16_t* activity_name, const char16_t* text_name) {
    return static_cast<uint32_t>(ctx->activity_recorder ? filealreadyopenerror
                                                        : dump_file(activity_name, text_name));
}
