// A recording: what a session's scripts do, activity by activity, for the profiler.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

// The comments tell what a record of each kind holds. Instances are told by their serial number.
enum OB_ACTIVITY : uint32_t {
    OB_ACTIVITY_CALL = 1,    // class key, vtable id, instance
    OB_ACTIVITY_LINE = 2,    // line
    OB_ACTIVITY_PCODE = 3,   // two words; it is never written
    OB_ACTIVITY_SQL = 4,     // opcode
    OB_ACTIVITY_CREATE = 5,  // class key, instance
    OB_ACTIVITY_DESTROY = 6, // class key, instance
    OB_ACTIVITY_USER = 7,    // number, text
    OB_ACTIVITY_ERROR = 8,   // number, text
    OB_ACTIVITY_BEGIN = 9,   // the label of a stretch, in its entry alone
    OB_ACTIVITY_COLLECT = 10,
};
enum OB_ACTIVITY_SIDE : uint32_t { OB_ACTIVITY_ENTRY = 1, OB_ACTIVITY_EXIT = 2, OB_ACTIVITY_PASSING = 3 };

// What `activity_recorder` points to while a recording is open begins with this. `records_activities` is set
// within a stretch.
struct OB_ACTIVITY_RECORDER {
    uint32_t activities; // the kinds to record: bit 1 << kind
};

// The results are those of the enumeration `errorreturn`. A record that can't be written closes the
// recording.
KX_API uint32_t _ob_trace_event(COB_THIS* ctx, OB_ACTIVITY activity, OB_ACTIVITY_SIDE side,
                                uint32_t first = 0, uint32_t second = 0, uint32_t third = 0);
// It needs the session's table of groups and its list of libraries, which it writes behind the records.
KX_API uint32_t ob_close_trace(COB_THIS* ctx);

inline bool ob_activity_wanted(const COB_THIS* ctx, OB_ACTIVITY activity) {
    return ctx->records_activities && ctx->activity_recorder->activities & 1u << activity;
}

// One function for each kind of record. Who writes one asks first, and again before an exit: a script may
// have ended the recording in between.
inline void ob_activity_call(COB_THIS* ctx, OB_ACTIVITY_SIDE side, OB_CLASS_KEY key, uint32_t vtable_id,
                             uint32_t serial) {
    _ob_trace_event(ctx, OB_ACTIVITY_CALL, side, key, vtable_id, serial);
}
inline void ob_activity_sql(COB_THIS* ctx, OB_ACTIVITY_SIDE side, uint32_t opcode) {
    _ob_trace_event(ctx, OB_ACTIVITY_SQL, side, opcode);
}
inline void ob_activity_create(COB_THIS* ctx, OB_ACTIVITY_SIDE side, OB_CLASS_KEY key, uint32_t serial) {
    _ob_trace_event(ctx, OB_ACTIVITY_CREATE, side, key, serial);
}
inline void ob_activity_destroy(COB_THIS* ctx, OB_ACTIVITY_SIDE side, OB_CLASS_KEY key, uint32_t serial) {
    _ob_trace_event(ctx, OB_ACTIVITY_DESTROY, side, key, serial);
}
inline void ob_activity_line(COB_THIS* ctx, uint32_t line) {
    _ob_trace_event(ctx, OB_ACTIVITY_LINE, OB_ACTIVITY_PASSING, line);
}
inline void ob_activity_collect(COB_THIS* ctx, OB_ACTIVITY_SIDE side) {
    _ob_trace_event(ctx, OB_ACTIVITY_COLLECT, side);
}
uint32_t ob_activity_error(COB_THIS* ctx, int32_t number, const char16_t* text);
uint32_t ob_activity_user(COB_THIS* ctx, int32_t number, const char16_t* text);
