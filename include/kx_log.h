// How the engine's functions write the session's log.
#pragma once

#include "kx_context.h"

#include <source_location>

// Categories of the log.
enum OB_LOG : uint32_t {
    OB_LOG_ERRORS = 0,
    OB_LOG_MEMORY = 3,
    OB_LOG_LVALUES = 6,
    OB_LOG_GENERATIONS = 7,
    OB_LOG_DECLARATIONS = 20,
    OB_LOG_ENTRIES = 21,
    OB_LOG_TYPES = 22,
    OB_LOG_INSTANCES = 23,
    OB_LOG_GROUPS = 24,
    OB_LOG_CLASSES = 25,
    OB_LOG_OBJECTS = 26,
    OB_LOG_LISTS = 27,
    OB_LOG_ENTRY_BYTES = 29,
    OB_LOG_CALLS = 30,
    OB_LOG_INVOKE = 32,
    OB_LOG_TABLES = 42,
    OB_LOG_COLLECTOR = 110,
    OB_LOG_COLLECTED = 111,
};

// One formatted line in the session's log; nothing unless it is on.
template <class... Values>
void kx_log(const COB_THIS* ctx, uint32_t category, const char16_t* format, Values... values) {
    if (shr_log_wanted(ctx->log)) [[unlikely]] {
        shr_log_select(ctx->log);
        shr_log_printf(category, format, values...);
    }
}

// Lines at a function's entry and exit, with what is written in between indented.
class LogScope {
public:
    LogScope(const COB_THIS* ctx, uint32_t category, const char* function) {
        if (shr_log_wanted(ctx->log)) [[unlikely]] {
            log_ = ctx->log;
            category_ = category;
            function_ = function;
            shr_log_select(log_);
            shr_log_enter(category, function);
        }
    }
    ~LogScope() {
        if (function_) [[unlikely]] {
            shr_log_select(log_);
            shr_log_leave(category_, function_);
        }
    }
    LogScope(const LogScope&) = delete;
    LogScope& operator=(const LogScope&) = delete;

private:
    ShrLog* log_ = nullptr;
    const char* function_ = nullptr;
    uint32_t category_ = 0;
};

// A state that the engine's own logic excludes: logged, reported, and the run goes on.
void kx_internal_error(const COB_THIS* ctx, const char16_t* message,
                       std::source_location where = std::source_location::current());
