#include "activity/file/obrecorder.h"

#include "activity/file/obactivityformat.h"
#include "core/context/obcontext.h"
#include "groups/loading/obliblist.h"
#include "os/os_application.h"
#include "os/os_clock.h"
#include "shr/text/shr_text.h"

#include <memory>

namespace {

using enum ActivityResult;

// Offsets have 32 bits, so the records end where there is still room for the largest table of groups.
constexpr uint64_t RECORDS_LIMIT = UINT32_MAX - (uint64_t{64} << 20);

constexpr uint32_t code(ActivityResult result) {
    return static_cast<uint32_t>(result);
}

constexpr uint32_t bit_of(uint32_t activity) {
    return 1u << activity % 32;
}

std::optional<OsClock> clock_of(uint32_t timer) {
    switch (static_cast<enums::timerkind>(timer <= UINT16_MAX ? timer : 0)) {
    case enums::timerkind::clock: return OsClock::Steady;
    case enums::timerkind::process: return OsClock::Process;
    case enums::timerkind::thread: return OsClock::Thread;
    default: return std::nullopt;
    }
}

struct ActivityRecorder : OB_ACTIVITY_RECORDER {
    ActivityRecorder(const char16_t* file_name, std::u16string_view application_entry, uint32_t timer)
        : OB_ACTIVITY_RECORDER{bit_of(OB_ACTIVITY_USER)}, clock(clock_of(timer)), file(file_name) {
        header.magic = OB_ACTIVITY_MAGIC;
        header.version = OB_ACTIVITY_VERSION;
        header.application = application_entry.substr(0, application_entry.rfind(u'.'));
        header.ticks_per_second = clock ? os_clock_frequency(*clock) : 0;
        header.timer = timer;
    }

    // It is the recorded program's own time, without that of the writing.
    uint64_t now() const { return clock ? os_clock_read(*clock) - header.time_skew : 0; }

    const std::optional<OsClock> clock;
    ActivityFileHeader header;
    ActivityOutput file;
};

// A child runtime shares both tables with its parent, which may be loading a group.
ActivityTables tables_of(COB_THIS* ctx) {
    const SessionLock lock(ctx);
    ActivityTables tables;
    for (uint32_t id = 0; id < ctx->group_slots->count; ++id) {
        if (const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); slot->entry_name) {
            tables.groups.push_back(
                {static_cast<uint16_t>(id), static_cast<uint64_t>(slot->modified_time), slot->entry_name});
        }
    }
    for (const OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (library->kind == OB_LIBRARY_ENGINE || !library->name)
            continue;
        // Whoever reads the file has another working folder, and needs each library that it lists.
        const std::string path = os_application_code(shr_to_utf8(library->name), OsFileUse::Once);
        if (!path.empty())
            tables.libraries.push_back(shr_from_utf8(path));
        else if (library->ids->first)
            tables.libraries.emplace_back(library->name);
    }
    return tables;
}

// A file that has failed gets no tables, and doesn't take its place.
bool finish_file(COB_THIS* ctx) {
    ctx->records_activities = 0;
    const std::unique_ptr<ActivityRecorder> recorder(
        static_cast<ActivityRecorder*>(std::exchange(ctx->activity_recorder, nullptr)));
    ob_write_activity_tables(recorder->file, tables_of(ctx), &recorder->header);
    recorder->header.group_max = ctx->group_slots->count;
    recorder->file.rewind();
    ob_write_activity_header(recorder->file, recorder->header);
    return recorder->file.close();
}

uint32_t record(COB_THIS* ctx, OB_ACTIVITY kind, OB_ACTIVITY_SIDE category, const ActivityWords& words,
                const char16_t* text = nullptr) {
    auto* recorder = static_cast<ActivityRecorder*>(ctx->activity_recorder);
    if (!recorder)
        return code(filenotopenerror);
    const uint64_t time = recorder->now();
    const std::u16string_view units = text ? text : std::u16string_view();
    const bool fits = recorder->file.position() + units.size() * sizeof(char16_t) < RECORDS_LIMIT;
    if (fits) {
        ++recorder->header.activity_count;
        ob_write_activity_record(recorder->file, kind, category,
                                 recorder->header.has_time_stamps() ? std::optional(time) : std::nullopt,
                                 words, units);
    }
    if (!fits || recorder->file.failed()) [[unlikely]] {
        finish_file(ctx);
        return code(filewriteerror);
    }
    recorder->header.time_skew += recorder->now() - time;
    return code(success);
}

ActivityResult check_between_stretches(const COB_THIS* ctx) {
    return !ctx->activity_recorder ? filenotopenerror : ctx->records_activities ? tracestartederror : success;
}

} // namespace

// --- States ------------------------------------------------------------------------------------------------

uint32_t ob_open_trace(COB_THIS* ctx, const char16_t* file_name, uint32_t timer) {
    if (ctx->flags & OB_FLAG_NO_ACTIVITIES)
        return code(tracegeneralerror);
    if (ctx->activity_recorder)
        return code(filealreadyopenerror);
    auto recorder = std::make_unique<ActivityRecorder>(file_name ? file_name : u"",
                                                       ctx->appl_name ? ctx->appl_name : u"", timer);
    ob_write_activity_header(recorder->file, recorder->header);
    recorder->file.flush();
    if (recorder->file.failed())
        return code(fileopenerror);
    ctx->activity_recorder = recorder.release();
    return code(success);
}

uint32_t ob_enable_event_trace(COB_THIS* ctx, uint32_t activity) {
    const ActivityResult result = check_between_stretches(ctx);
    if (result == success)
        ctx->activity_recorder->activities |=
            bit_of(activity) | (activity == OB_ACTIVITY_LINE ? bit_of(OB_ACTIVITY_CALL) : 0);
    return code(result);
}

uint32_t ob_disable_event_trace(COB_THIS* ctx, uint32_t activity) {
    const ActivityResult result = check_between_stretches(ctx);
    if (result == success)
        ctx->activity_recorder->activities &=
            ~(bit_of(activity) | (activity == OB_ACTIVITY_CALL ? bit_of(OB_ACTIVITY_LINE) : 0));
    return code(result);
}

uint32_t ob_begin_trace(COB_THIS* ctx, const char16_t* label) {
    if (const ActivityResult result = check_between_stretches(ctx); result != success)
        return code(result);
    ctx->records_activities = 1;
    return record(ctx, OB_ACTIVITY_BEGIN, OB_ACTIVITY_ENTRY, {}, label);
}

uint32_t ob_end_trace(COB_THIS* ctx) {
    if (ctx->activity_recorder && !ctx->records_activities)
        return code(tracenotstartederror);
    ctx->records_activities = 0;
    return record(ctx, OB_ACTIVITY_BEGIN, OB_ACTIVITY_EXIT, {});
}

uint32_t ob_close_trace(COB_THIS* ctx) {
    if (!ctx->activity_recorder)
        return code(filenotopenerror);
    const bool has_failed = ctx->records_activities && ob_end_trace(ctx) != code(success);
    return code(!has_failed && finish_file(ctx) ? success : filecloseerror);
}

// --- Records -----------------------------------------------------------------------------------------------

uint32_t _ob_trace_event(COB_THIS* ctx, OB_ACTIVITY activity, OB_ACTIVITY_SIDE side, uint32_t first,
                         uint32_t second, uint32_t third) {
    return record(ctx, activity, side, {first, second, third});
}

uint32_t ob_activity_error(COB_THIS* ctx, int32_t number, const char16_t* text) {
    return record(ctx, OB_ACTIVITY_ERROR, OB_ACTIVITY_PASSING, {static_cast<uint32_t>(number)}, text);
}

uint32_t ob_activity_user(COB_THIS* ctx, int32_t number, const char16_t* text) {
    return record(ctx, OB_ACTIVITY_USER, OB_ACTIVITY_PASSING, {static_cast<uint32_t>(number)}, text);
}
