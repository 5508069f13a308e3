// A trace file as text: its header, its two tables, and a line for each record.
#include "shr/files/shr_file.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "trace/file/obrecorder.h"
#include "trace/file/obtraceformat.h"

#include <filesystem>

namespace {

using enum TraceResult;

// Each part of the trace has a method that turns it into lines, and all of them go through line(),
// which alone settles the encoding and the line ends. The output is borrowed, so it must outlive
// this object. Write failures stay in the output, where dump() looks for them.
class Dump {
public:
    explicit Dump(TraceOutput& output) : output_(output) {}

    void header(const TraceFileHeader& header) {
        constexpr const char16_t* TIMERS[] = {u"INVALID", u"OB_TIMER_NONE", u"OB_TIMER_CLOCK",
                                              u"OB_TIMER_PROCESS", u"OB_TIMER_THREAD"};
        line(u"Magic:           " + header.magic);
        line(u"Version:         " + header.version);
        line(u"Application Name:" + header.application);
        // A timer number past the table falls back to entry 0, so 5 prints INVALID just as 0 does.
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

    void tables(const TraceTables& tables) {
        line();
        line(u"Group Table:");
        line();
        for (const TraceGroupEntry& group : tables.groups) {
            // Just the low 32 bits are kept, to suit the eight digits of %08X.
            const auto time = static_cast<uint32_t>(group.modified_time);
            line(shr_format(u"Group ID:%4d   Mod Time: %08X   Name: ", group.id, time) + group.name);
        }
        line();
        line();
        for (const TraceLibraryEntry& library : tables.libraries)
            line(u"Library Name: " + library);
        line();
        line();
    }

    void record(const TraceActivityNode& node, bool has_time_stamp) {
        std::u16string text = shr_format(u"%-14s ", node.heading().c_str());
        // Without time stamps the column is left out rather than blank, so the words move 16
        // places to the left.
        if (has_time_stamp)
            text += shr_format(u"%016I64X", node.time);
        text += u"   ";
        // The kind decides how many of the three words are shown: kind 1 has 3, kind 5 has 2 and
        // kind 10 has none.
        for (const uint32_t word : std::span(node.words).first(ob_trace_word_count(node.kind)))
            text += shr_format(u"%08X ", word);
        if (node.kind == OB_ACTIVITY_BEGIN && node.category == OB_ACTIVITY_ENTRY)
            text += shr_format(u"%08X ", static_cast<uint32_t>(node.text.size()));
        line(text + node.text);
    }

private:
    void line(std::u16string_view text = u"") {
        const std::string bytes = shr_to_bytes(text, shr_code_page()) + (output_.is_stream() ? "\n" : "\r\n");
        output_.bytes(bytes.data(), bytes.size());
    }

    TraceOutput& output_;
};

void dump(TraceInput& input, TraceOutput& output) {
    const TraceFileHeader header = ob_read_trace_header(input);
    if (input.failed())
        return;
    Dump dump(output);
    dump.header(header);
    dump.tables(ob_read_trace_tables(input, header));
    // Reading the tables has moved the input, so it returns to the first record. The records end
    // where the group table begins; in a trace that was not closed this offset is 0, and the loop
    // prints none.
    input.seek(OB_TRACE_HEADER_SIZE, header.group_table);
    while (input.position() < header.group_table && !input.failed() && !output.failed()) {
        // Kinds count from 0 here. A byte that is no kind gives no record but is consumed, so the
        // loop tries the next byte, and a failed input ends it.
        if (const std::optional<TraceActivityNode> node = ob_read_trace_record(input, header, 0))
            dump.record(*node, header.has_time_stamps());
    }
}

bool is_same_file(const char16_t* a, const char16_t* b) {
    // With an error code the comparison answers false instead of throwing, for instance when the
    // text file does not exist yet.
    std::error_code missing;
    return std::filesystem::equivalent(shr_native_path(a), shr_native_path(b), missing);
}

TraceResult dump_file(const char16_t* trace_name, const char16_t* text_name) {
    // This has to come before the output is opened, or the text would be written over the trace it
    // is made from.
    if (!trace_name || !text_name || is_same_file(trace_name, text_name))
        return fileopenerror;
    TraceInput input(trace_name);
    if (input.failed())
        return fileopenerror;
    TraceOutput output(text_name);
    if (output.failed())
        return fileopenerror;
    dump(input, output);
    // The output is closed before the result is chosen, so that a failure of the last writes still
    // counts. A read error takes precedence over a write error.
    const bool written = output.close();
    return input.failed() ? filereaderror : written ? success : filewriteerror;
}

} // namespace

uint32_t ob_dump_trace(COB_THIS* ctx, const char16_t* trace_name, const char16_t* text_name) {
    return static_cast<uint32_t>(ctx->trace_ctx ? filealreadyopenerror : dump_file(trace_name, text_name));
}
