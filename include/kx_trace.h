// How the engine's functions write the session's debug trace.
#pragma once

#include "kx_context.h"

#include <source_location>

// Trace categories.
enum OB_TRACE : uint32_t {
    OB_TRACE_ERRORS = 0,
    OB_TRACE_MEMORY = 3,
    OB_TRACE_LVALUES = 6,
    OB_TRACE_GENERATIONS = 7,
    OB_TRACE_DECLARATIONS = 20,
    OB_TRACE_ENTRIES = 21,
    OB_TRACE_TYPES = 22,
    OB_TRACE_INSTANCES = 23,
    OB_TRACE_GROUPS = 24,
    OB_TRACE_CLASSES = 25,
    OB_TRACE_OBJECTS = 26,
    OB_TRACE_LISTS = 27,
    OB_TRACE_ENTRY_BYTES = 29,
    OB_TRACE_CALLS = 30,
    OB_TRACE_INVOKE = 32,
    OB_TRACE_TABLES = 42,
    OB_TRACE_COLLECTOR = 110,
    OB_TRACE_COLLECTED = 111,
};

// One formatted line in the session's trace; nothing unless it is on.
template <class... Values>
void kx_trace(const COB_THIS* ctx, uint32_t category, const char16_t* format, Values... values) {
    if (shr_trace_wanted(ctx->trace)) [[unlikely]] {
        shr_trace_select(ctx->trace);
        shr_trace_printf(category, format, values...);
    }
}

// Lines at a function's entry and exit, with what is traced in between indented.
class TraceScope {
public:
    TraceScope(const COB_THIS* ctx, uint32_t category, const char* function) {
        if (shr_trace_wanted(ctx->trace)) [[unlikely]] {
            trace_ = ctx->trace;
            category_ = category;
            function_ = function;
            shr_trace_select(trace_);
            shr_trace_enter(category, function);
        }
    }
    ~TraceScope() {
        if (function_) [[unlikely]] {
            shr_trace_select(trace_);
            shr_trace_leave(category_, function_);
        }
    }
    TraceScope(const TraceScope&) = delete;
    TraceScope& operator=(const TraceScope&) = delete;

private:
    ShrTrace* trace_ = nullptr;
    const char* function_ = nullptr;
    uint32_t category_ = 0;
};

// A state that the engine's own logic excludes: traced, reported, and the run goes on.
void kx_internal_error(const COB_THIS* ctx, const char16_t* message,
                       std::source_location where = std::source_location::current());
