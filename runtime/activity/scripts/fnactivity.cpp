// The functions by which a script traces its own session. They tell every failure by their result.
#include "activity/file/obactivityformat.h"
#include "activity/file/obrecorder.h"
#include "engine/calls/fncall.h"

namespace {

using enum ActivityResult;
using Activity = enums::traceactivity;

ActivityResult result_of(uint32_t code) {
    return static_cast<ActivityResult>(code);
}

uint32_t call_with(COB_THIS* ctx, bool has_right_count, const auto& body) {
    return has_right_count ? fn_call(ctx, body) : fn_return(ctx, tracegeneralerror);
}

using Change = uint32_t(COB_THIS* ctx, uint32_t activity); // It enables or disables one kind.

ActivityResult change_all(COB_THIS* ctx, Change* change, std::initializer_list<uint32_t> activities) {
    ActivityResult result = success;
    for (const uint32_t activity : activities)
        result = result_of(change(ctx, activity));
    return result;
}

// Two of the values stand for sets.
ActivityResult change_activity(COB_THIS* ctx, Change* change, Activity activity) {
    if (activity != Activity::actprofile && activity != Activity::acttrace)
        return change_all(ctx, change, {static_cast<uint32_t>(activity)});
    if (activity == Activity::acttrace)
        change_all(ctx, change, {OB_ACTIVITY_USER, OB_ACTIVITY_ERROR});
    return change_all(
        ctx, change,
        {OB_ACTIVITY_SQL, OB_ACTIVITY_CALL, OB_ACTIVITY_COLLECT, OB_ACTIVITY_CREATE, OB_ACTIVITY_DESTROY});
}

// Of the call that begins a stretch only the exit is recorded, and of the one that ends it only the entry.
// The pseudo routine supplies the other side of each.
void record_pseudo_routine(COB_THIS* ctx, OB_ACTIVITY_SIDE side) {
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CALL))
        ob_activity_call(ctx, side, OB_ACTIVITY_NO_CLASS, OB_ACTIVITY_NO_ROUTINE, 0);
}

} // namespace

uint32_t FN_OpenTrace(COB_THIS* ctx, uint32_t count) {
    if (fn_is_forbidden(ctx, u"TraceOpen"))
        return 1;
    return call_with(ctx, count == 2, [&](const char16_t* name, enums::timerkind timer) {
        return result_of(ob_open_trace(ctx, name, static_cast<uint32_t>(timer)));
    });
}

uint32_t FN_CloseTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 0, [&] { return result_of(ob_close_trace(ctx)); });
}

uint32_t FN_EnableEventTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 1, [&](Activity activity) {
        return change_activity(ctx, ob_enable_event_trace, activity);
    });
}

uint32_t FN_DisableEventTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 1, [&](Activity activity) {
        return change_activity(ctx, ob_disable_event_trace, activity);
    });
}

uint32_t FN_BeginTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 1, [&](FnNullable<const char16_t*> label) {
        const ActivityResult result = result_of(ob_begin_trace(ctx, label.value));
        if (result == success)
            record_pseudo_routine(ctx, OB_ACTIVITY_ENTRY);
        return result;
    });
}

uint32_t FN_EndTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 0, [&] {
        record_pseudo_routine(ctx, OB_ACTIVITY_EXIT);
        return result_of(ob_end_trace(ctx));
    });
}

uint32_t FN_TraceUserEvent(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 2, [&](int32_t info, const char16_t* message) {
        return ob_activity_wanted(ctx, OB_ACTIVITY_USER) ? result_of(ob_activity_user(ctx, info, message))
                                                         : tracegeneralerror;
    });
}

uint32_t FN_TraceErrorEvent(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 2, [&](int32_t severity, const char16_t* message) {
        return ob_activity_wanted(ctx, OB_ACTIVITY_ERROR)
                   ? result_of(ob_activity_error(ctx, severity, message))
                   : tracegeneralerror;
    });
}

uint32_t FN_DumpTrace(COB_THIS* ctx, uint32_t count) {
    return call_with(ctx, count == 2, [&](const char16_t* activity_name, const char16_t* text_name) {
        return result_of(ob_dump_trace(ctx, activity_name, text_name));
    });
}
