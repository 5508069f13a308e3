// The debug trace: text lines under numbered categories, for the developers of the engine and of
// applications.
//
// A session has a trace object, the process a switch. Callers test shr_trace_wanted first, so that a silent
// trace costs one load; then they select the object and write. The selection and the indentation belong to
// the thread; several threads may write to one trace.
//
// Lines go to the selected trace if it is on and their category too. While no trace is selected, or one that
// is off, they go nowhere, or to standard error if the process's switch is on.
#pragma once

#include "os/os_guard.h"
#include "shr/text/shr_format.h"

#include <atomic>
#include <source_location>

struct ShrTraceSink; // where lines go, and which categories are on

struct ShrTrace {
    ShrTraceSink* sink;
    std::atomic<uint32_t> on;
};

// A trace object without target: off until it is opened. Of its categories only 0, the errors, is on.
ShrTrace* shr_trace_create();
// Each further owner destroys it too. The last one ends it: no other thread has it selected any more.
ShrTrace* shr_trace_share(ShrTrace* trace);
void shr_trace_destroy(ShrTrace* trace);

// Lines go to the file from now on, which is emptied first; "nul" keeps the trace silent. False when the file
// can't be written.
[[nodiscard]] bool shr_trace_open(ShrTrace* trace, const char16_t* path);
// Or they go to a function, one call for each line, without the file's prefix and without a line end. It must
// leave the trace object alone, and what it traces itself is dropped.
using ShrTraceWriter = void (*)(uint32_t category, const char16_t* line, void* data);
void shr_trace_open_writer(ShrTrace* trace, ShrTraceWriter writer, void* data);

// Silences an open trace for a while; it keeps its target and categories.
void shr_trace_enable(ShrTrace* trace, bool on);

constexpr uint32_t SHR_TRACE_ALL = 0xFFFFFFFF;
constexpr uint32_t SHR_TRACE_CATEGORIES = 1024;
void shr_trace_set_category(ShrTrace* trace, uint32_t category, bool on); // SHR_TRACE_ALL: every category
bool shr_trace_category_on(const ShrTrace* trace, uint32_t category);

extern std::atomic<uint32_t> shr_trace_switch;
inline bool shr_trace_global_on() {
    return shr_trace_switch.load(std::memory_order_relaxed) != 0;
}
inline bool shr_trace_wanted(const ShrTrace* trace) {
    return shr_trace_global_on() || (trace && trace->on.load(std::memory_order_relaxed) != 0);
}

void shr_trace_select(ShrTrace* trace); // null: none

// Writes one line, or several when the text has line ends within. The last line needs none.
void shr_trace_write(uint32_t category, const char16_t* format, std::span<const ShrValue> values);
template <class... Values>
void shr_trace_printf(uint32_t category, const char16_t* format, Values... values) {
    const ShrValue list[] = {ShrValue(values)..., ShrValue(0)};
    shr_trace_write(category, format, std::span(list, sizeof...(values)));
}

void shr_trace_enter(uint32_t category, const char* function); // "Entering: name", and indents
void shr_trace_leave(uint32_t category, const char* function); // "Leaving:  name"
void shr_trace_indent();
void shr_trace_outdent();
std::u16string shr_trace_indentation(); // the blanks that the calling thread's lines begin with

// A state that the engine's own logic excludes: written to the selected trace (category 0), and to standard
// error.
void shr_report_internal_error(const char16_t* message,
                               std::source_location where = std::source_location::current());
// What a guard has caught: written to the selected trace (category 0).
void shr_report_exception(const OsFault& fault, const char16_t* label);
