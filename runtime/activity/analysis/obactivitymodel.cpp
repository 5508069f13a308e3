#include "activity/analysis/obactivitymodel.h"

#include "classes/instances/obobjloc.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rthost.h"
#include "engine/calls/rtroutine.h"
#include "kx_log.h"

#include <algorithm>

using enum ActivityResult;

ShrDecimal ob_activity_ticks_to_seconds(uint64_t ticks, uint64_t ticks_per_second) {
    constexpr uint8_t PLACES = 6;
    constexpr __uint128_t MICROSECONDS = 1'000'000;
    const __uint128_t magnitude = ticks_per_second ? ticks * MICROSECONDS / ticks_per_second : 0;
    ShrDecimal seconds = {{}, 0, PLACES};
    std::memcpy(seconds.magnitude, &magnitude, sizeof seconds.magnitude);
    return seconds;
}

// --- Progress ----------------------------------------------------------------------------------------------

ActivityResult ProgressTracker::start(COB_THIS* ctx, const ActivityFile& file, OB_OBJECT* object,
                                      const char16_t* event, int32_t percent) {
    constexpr int32_t WHOLE = 100;
    constexpr OB_ACTUAL NUMBER = {OB_LONG, OB_NO_GROUP, false, false, 0, nullptr};
    constexpr OB_ACTUAL ARGUMENTS[] = {NUMBER, NUMBER};
    OB_GROUP* group;
    uint16_t handle = ob_get_obinst_class(ctx, object, &group);
    RT_FOUND_ROUTINE found;
    if (!rt_find_routine_for_args(ctx, &group, &handle, event, true, ARGUMENTS, std::size(ARGUMENTS), &found))
        return found.search.status == OB_NAME_UNKNOWN ? eventnotexisterror : eventwrongprototypeerror;
    constexpr uint16_t TYPES[] = {OB_LONG, OB_LONG};
    if (found.search.return_type != OB_BOOL ||
        !rt_declares_exactly(ctx, object, found.search.vtable_id, TYPES))
        return eventwrongprototypeerror;

    object_ = percent <= WHOLE ? object : nullptr;
    event_ = found.search.vtable_id;
    total_ = file.header().activity_count;
    interval_ =
        percent <= 0 ? 1 : static_cast<uint32_t>(uint64_t{total_} * static_cast<uint32_t>(percent) / WHOLE);
    return success;
}

void ProgressTracker::step(COB_THIS* ctx) {
    if (!object_ || count_ == total_ || ctx->pending_exception)
        return;
    ++count_;
    if (count_ != total_ && (!interval_ || count_ % interval_))
        return;
    OBDATA arguments[] = {ob_node(count_, OB_NEW_LONG, OB_LONG), ob_node(total_, OB_NEW_LONG, OB_LONG)};
    const RT_CALL call = {0, object_.get()};
    rtRoutineExec(ctx, &call, arguments, std::size(arguments), event_, 1, 1);
    rtReturnValFree(ctx);
}

// --- Models ------------------------------------------------------------------------------------------------

ActivityResult ActivityModel::setFileName(const std::u16string& name) {
    const ActivityResult result = file_.open(name);
    return result == success ? file_.close() : result;
}

ActivityResult ActivityModel::buildModel(COB_THIS* ctx, ProgressTracker& progress) {
    const std::shared_ptr<ActivityModel> kept = shared_from_this();
    if (const ActivityResult result = file_.open(file_.name()); result != success)
        return result;
    names_ = ActivityGroupMap::create(ctx, file_);
    if (!names_) {
        file_.close();
        return sourcekxlerror;
    }
    while (std::optional<ActivityNode> record = file_.nextActivity()) {
        if (shr_log_wanted(ctx->log))
            kx_log(ctx, LOG_RECORDS, u"%s\n", record->textForm().c_str());
        progress.step(ctx);
        if (!accumulate(ctx, std::move(*record)))
            kx_log(ctx, OB_LOG_ERRORS, u"Consistency error in trace file\n");
    }
    if (!finishModel())
        kx_log(ctx, OB_LOG_ERRORS, u"Fell off end of trace file\n");
    built_ = true;
    return file_.close();
}

void ActivityModel::deleteModel(COB_THIS* ctx) {
    const std::shared_ptr<ActivityModel> kept = shared_from_this();
    ob_delete_level_object(ctx, this);
    for (const TalvicLevelObject* object : mirrored_) {
        if (OB_OBJECT* instance = object->boundInstance())
            ob_destroy_rtinst(ctx, instance);
    }
}

OB_OBJECT* ActivityModel::instanceOf(COB_THIS* ctx, TalvicLevelObject* object) {
    if (!object)
        return nullptr;
    mirrored_.insert(object);
    return object->getInstance(ctx);
}
