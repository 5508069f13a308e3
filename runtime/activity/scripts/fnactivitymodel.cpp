#include "activity/scripts/fnactivitymodel.h"

using enum ActivityResult;

uint32_t fn_set_activity_file_name(COB_THIS* ctx, std::shared_ptr<ActivityModel> (*make)()) {
    return fn_call(ctx, [&](FnThis self, FnText name) {
        if (ctx->flags & OB_FLAG_NO_ACTIVITIES)
            return tracegeneralerror;
        if (!ob_get_level_object(ctx, self.instance))
            ob_adopt_level_object(ctx, self.instance, make());
        ActivityModel* model = ob_this_level_object<ActivityModel>(ctx);
        return model->isBuilt() ? modelexistserror : model->setFileName(std::u16string(name));
    });
}

FnNullable<ActivityResult> fn_build_model(COB_THIS* ctx, uint32_t count) {
    FnArguments arguments(ctx);
    const auto object = arguments.next<std::optional<OB_OBJECT*>>().value_or(nullptr);
    const auto event = arguments.next<std::optional<const char16_t*>>();
    const auto percent = arguments.next<std::optional<int32_t>>();
    if (count && (arguments.met_null() || !object || !percent))
        return {eventnotexisterror, arguments.met_null()};

    ActivityModel* model = ob_this_level_object<ActivityModel>(ctx);
    if (!model || model->isBuilt())
        return {model ? modelexistserror : filenotseterror, false};
    ProgressTracker progress;
    const ActivityResult started =
        object ? progress.start(ctx, model->file(), object, *event, *percent) : success;
    return {started == success ? model->buildModel(ctx, progress) : started, false};
}

uint32_t fn_destroy_model(COB_THIS* ctx) {
    return fn_built_model<ActivityModel>(ctx) ? fn_delete_model(ctx) : fn_return(ctx, modelnotexistserror);
}

uint32_t fn_delete_model(COB_THIS* ctx) {
    if (ActivityModel* model = ob_this_level_object<ActivityModel>(ctx))
        model->deleteModel(ctx);
    return fn_return(ctx, success);
}

uint32_t fn_model_file_name(COB_THIS* ctx) {
    const ActivityModel* model = ob_this_level_object<ActivityModel>(ctx);
    return fn_return(ctx, model ? model->file().name() : u"");
}

uint32_t fn_model_application_name(COB_THIS* ctx) {
    const ActivityModel* model = ob_this_level_object<ActivityModel>(ctx);
    return fn_return(ctx, model ? model->file().header().application : u"");
}

uint32_t fn_model_collection_time(COB_THIS* ctx) {
    return fn_read_level_object<ActivityModel>(
        ctx, [](ActivityModel& model) { return model.seconds(model.file().header().time_skew); });
}
