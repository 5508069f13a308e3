/*
 * Formats log lines and sends them to a file, a callback or standard error. shr_log_write() picks
 * the way from the calling thread's state, and write_to_sink() splits the text into lines under
 * the sink's lock. The log's on flag sums up the sink's target and its enabled state, so that
 * callers can test it without the lock; whatever changes either must call update_switch() before
 * it releases the lock.
 */
#include "shr/services/shr_log.h"

#include "shr/files/shr_file.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>
#include <utility>

constexpr uint32_t ERRORS = 0;
// The depth itself counts on beyond this, so that later outdents still match; only the blanks stop
// growing.
constexpr uint32_t MAX_INDENTATION = 40; // levels
constexpr int NO_FILE = -1;

std::atomic<uint32_t> shr_log_switch;

struct ShrLogSink {
    // The creator is the first owner, and shr_log_share() adds one for each further call.
    std::atomic<uint32_t> owners = 1;

    std::mutex lock; // for what follows, and held while lines are written
    int file = NO_FILE;
    ShrLogWriter writer = nullptr;
    void* writer_data = nullptr;
    bool is_enabled = true;

    // There is one bit for each category. The initialiser sets bit 0 of the first word and clears
    // all other words.
    std::atomic<uint32_t> categories[SHR_LOG_CATEGORIES / 32] = {1 << ERRORS};
};

namespace {

struct ThreadState {
    ShrLog* selected;
    uint32_t depth;
    // The sink's mutex isn't recursive, so a writer that logs to its own log would lock itself
    // out. This flag drops such lines before they reach the lock.
    bool is_in_writer;
};

} // namespace

static thread_local ThreadState thread_state;

// --- Logs --------------------------------------------------------------------------------------------------

// The sink's lock is held.
static void update_switch(ShrLog* log) {
    const ShrLogSink* sink = log->sink;
    log->on = sink->is_enabled && (sink->file != NO_FILE || sink->writer);
}

// The old file is closed under the lock, so no thread can be writing to it at that moment.
static void set_target(ShrLog* log, int file, ShrLogWriter writer, void* writer_data) {
    ShrLogSink* sink = log->sink;
    std::lock_guard guard(sink->lock);
    if (sink->file != NO_FILE)
        close(sink->file);
    sink->file = file;
    sink->writer = writer;
    sink->writer_data = writer_data;
    update_switch(log);
}

ShrLog* shr_log_create() {
    return new ShrLog{new ShrLogSink, 0};
}

ShrLog* shr_log_share(ShrLog* log) {
    if (log)
        ++log->sink->owners;
    return log;
}

void shr_log_destroy(ShrLog* log) {
    if (!log)
        return;
    // Only the calling thread's selection is cleared, and that even while other owners remain.
    if (thread_state.selected == log)
        thread_state.selected = nullptr;
    if (--log->sink->owners > 0)
        return;
    set_target(log, NO_FILE, nullptr, nullptr);
    delete log->sink;
    delete log;
}

bool shr_log_open(ShrLog* log, const char16_t* path) {
    int file = NO_FILE;
    if (!shr_names_equal(path, u"nul")) {
        // A failed open returns before set_target(), so the log keeps its former target. O_APPEND
        // puts each write at the file's end, also when another process writes to it.
        file = open(shr_native_path(path).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0666);
        if (file == NO_FILE)
            return false;
    }
    set_target(log, file, nullptr, nullptr);
    return true;
}

void shr_log_open_writer(ShrLog* log, ShrLogWriter writer, void* data) {
    set_target(log, NO_FILE, writer, data);
}

void shr_log_enable(ShrLog* log, bool on) {
    std::lock_guard guard(log->sink->lock);
    log->sink->is_enabled = on;
    update_switch(log);
}

void shr_log_set_category(ShrLog* log, uint32_t category, bool on) {
    auto& categories = log->sink->categories;
    if (category == SHR_LOG_ALL) {
        for (std::atomic<uint32_t>& word : categories)
            word = on ? ~0u : 0;
    } else if (category < SHR_LOG_CATEGORIES) {
        // Category 37 is bit 5 of word 1. The operation is atomic, so threads that switch
        // neighbouring categories don't undo each other's change.
        const uint32_t bit = 1u << category % 32;
        on ? categories[category / 32].fetch_or(bit) : categories[category / 32].fetch_and(~bit);
    }
}

bool shr_log_category_on(const ShrLog* log, uint32_t category) {
    return log && category < SHR_LOG_CATEGORIES &&
           log->sink->categories[category / 32].load(std::memory_order_relaxed) >> category % 32 & 1;
}

// --- Lines -------------------------------------------------------------------------------------------------

void shr_log_select(ShrLog* log) {
    thread_state.selected = log;
}

static bool is_selected_on() {
    return thread_state.selected && thread_state.selected->on.load(std::memory_order_relaxed);
}

// A write may take only some of the bytes, so the rest is offered again, as it is after a signal.
static void write_bytes(int file, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return; // a log that can't be written is no one's error
        bytes.remove_prefix(static_cast<size_t>(written));
    }
}

// One final line end is dropped: "a\nb\n" gives "a" and "b", while an empty text still gives one
// empty line. Each line is copied, since its users need a terminator.
template <class Use>
static void for_each_line(std::u16string_view text, Use use) {
    if (text.ends_with(u'\n'))
        text.remove_suffix(1);
    for (;;) {
        const size_t end = text.find(u'\n');
        use(std::u16string(text.substr(0, end)));
        if (end == text.npos)
            return;
        text.remove_prefix(end + 1);
    }
}

// Writes the lines at once, so that other threads' and processes' don't come between.
static void write_file(int file, uint32_t category, std::u16string_view text) {
    std::string lines;
    for_each_line(text, [&](const std::u16string& line) {
        lines += shr_to_utf8(shr_format(u"%4lu  %s\n", category, line.c_str()));
    });
    write_bytes(file, lines);
}

static void write_to_sink(ShrLogSink* sink, uint32_t category, std::u16string_view text) {
    std::lock_guard guard(sink->lock);
    // The target is read again under the lock. If it was taken away after shr_log_write() had
    // tested the log, nothing is written.
    if (sink->file != NO_FILE)
        write_file(sink->file, category, text);
    if (!sink->writer)
        return;
    thread_state.is_in_writer = true;
    for_each_line(
        text, [&](const std::u16string& line) { sink->writer(category, line.c_str(), sink->writer_data); });
    thread_state.is_in_writer = false;
}

// A selected log that is on decides alone: if its category is off, the line is dropped even when
// the process's switch is on. Standard error takes every category. The test comes before the
// formatting, so dropped lines don't pay for it.
void shr_log_write(uint32_t category, const char16_t* format, std::span<const ShrValue> values) {
    const bool to_log = is_selected_on();
    if (thread_state.is_in_writer ||
        !(to_log ? shr_log_category_on(thread_state.selected, category) : shr_log_global_on()))
        return;
    const std::u16string text = shr_log_indentation() + shr_format_values(format, values);
    if (to_log)
        write_to_sink(thread_state.selected->sink, category, text);
    else
        write_file(STDERR_FILENO, category, text);
}

static std::u16string widen(const char* name) {
    return {name, name + std::strlen(name)};
}

// The depth changes even if the line is dropped, so enter and leave stay balanced when logging is
// switched in between.
void shr_log_enter(uint32_t category, const char* function) {
    shr_log_printf(category, u"Entering: %s", widen(function).c_str());
    shr_log_indent();
}

void shr_log_leave(uint32_t category, const char* function) {
    shr_log_outdent();
    shr_log_printf(category, u"Leaving:  %s", widen(function).c_str());
}

void shr_log_indent() {
    ++thread_state.depth;
}

// At 0 it stays, since the unsigned depth would wrap and give the full indentation.
void shr_log_outdent() {
    if (thread_state.depth)
        --thread_state.depth;
}

std::u16string shr_log_indentation() {
    return std::u16string(2 * std::min(thread_state.depth, MAX_INDENTATION), u' ');
}

void shr_report_internal_error(const char16_t* message, std::source_location where) {
    const char* folder_end = std::strrchr(where.file_name(), '/');
    const char* source = folder_end ? folder_end + 1 : where.file_name();
    const std::u16string text =
        shr_format(u"Internal error: %s (%s, line %lu)", message, widen(source).c_str(), where.line());
    // Without this test, the line would appear twice on standard error when the process's switch
    // is on. The text goes in as a value, because a percent sign in it would be taken for a
    // format.
    if (is_selected_on())
        shr_log_printf(ERRORS, u"%s", text.c_str());
    write_bytes(STDERR_FILENO, shr_to_utf8(text) + '\n');
}

// A signal number other than 0 selects the first form; otherwise the exception's text follows the
// label, if there is one.
void shr_report_exception(const OsFault& fault, const char16_t* label) {
    const std::u16string reason = fault.text.empty() ? u"" : u": " + shr_from_utf8(fault.text);
    if (fault.signal)
        shr_log_printf(ERRORS, u"Signal %d at %#08lX in %s", fault.signal, fault.address, label);
    else
        shr_log_printf(ERRORS, u"C++ exception in %s%s", label, reason.c_str());
}
