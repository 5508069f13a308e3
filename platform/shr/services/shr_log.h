// The log: text lines under numbered categories, for the developers of the engine and of
// applications.
//
// A session has a log object, the process a switch. Callers test shr_log_wanted first, so that a silent
// log costs one load; then they select the object and write. The selection and the indentation belong to
// the thread; several threads may write to one log.
//
// Lines go to the selected log if it is on and their category too. While no log is selected, or one that
// is off, they go nowhere, or to standard error if the process's switch is on.
#pragma once

#include "os/os_guard.h"
#include "shr/text/shr_format.h"

#include <atomic>
#include <source_location>

struct ShrLogSink; // where lines go, and which categories are on

struct ShrLog {
    ShrLogSink* sink;
    std::atomic<uint32_t> on;
};

// A log object without target: off until it is opened. Of its categories only 0, the errors, is on.
ShrLog* shr_log_create();
// Each further owner destroys it too. The last one ends it: no other thread has it selected any more.
ShrLog* shr_log_share(ShrLog* log);
void shr_log_destroy(ShrLog* log);

// Lines go to the file from now on, which is emptied first; "nul" keeps the log silent. False when the file
// can't be written.
[[nodiscard]] bool shr_log_open(ShrLog* log, const char16_t* path);
// Or they go to a function, one call for each line, without the file's prefix and without a line end. It must
// leave the log object alone, and what it logs itself is dropped.
using ShrLogWriter = void (*)(uint32_t category, const char16_t* line, void* data);
void shr_log_open_writer(ShrLog* log, ShrLogWriter writer, void* data);

// Silences an open log for a while; it keeps its target and categories.
void shr_log_enable(ShrLog* log, bool on);

constexpr uint32_t SHR_LOG_ALL = 0xFFFFFFFF;
constexpr uint32_t SHR_LOG_CATEGORIES = 1024;
void shr_log_set_category(ShrLog* log, uint32_t category, bool on); // SHR_LOG_ALL: every category
bool shr_log_category_on(const ShrLog* log, uint32_t category);

extern std::atomic<uint32_t> shr_log_switch;
inline bool shr_log_global_on() {
    return shr_log_switch.load(std::memory_order_relaxed) != 0;
}
inline bool shr_log_wanted(const ShrLog* log) {
    return shr_log_global_on() || (log && log->on.load(std::memory_order_relaxed) != 0);
}

void shr_log_select(ShrLog* log); // null: none

// Writes one line, or several when the text has line ends within. The last line needs none.
void shr_log_write(uint32_t category, const char16_t* format, std::span<const ShrValue> values);
template <class... Values>
void shr_log_printf(uint32_t category, const char16_t* format, Values... values) {
    const ShrValue list[] = {ShrValue(values)..., ShrValue(0)};
    shr_log_write(category, format, std::span(list, sizeof...(values)));
}

void shr_log_enter(uint32_t category, const char* function); // "Entering: name", and indents
void shr_log_leave(uint32_t category, const char* function); // "Leaving:  name"
void shr_log_indent();
void shr_log_outdent();
std::u16string shr_log_indentation(); // the blanks that the calling thread's lines begin with

// A state that the engine's own logic excludes: written to the selected log (category 0), and to standard
// error.
void shr_report_internal_error(const char16_t* message,
                               std::source_location where = std::source_location::current());
// What a guard has caught: written to the selected log (category 0).
void shr_report_exception(const OsFault& fault, const char16_t* label);
