// The built-in functions that the system classes `tracetree` and `profiling` have alike, and how their lists
// reach a script.
#pragma once

#include "activity/analysis/obactivitymodel.h"
#include "native/fnlevel.h"

// The instance gets a model from `make` when it has none.
uint32_t fn_set_activity_file_name(COB_THIS* ctx, std::shared_ptr<ActivityModel> (*make)());
template <class Model>
uint32_t fn_set_activity_file_name(COB_THIS* ctx) {
    return fn_set_activity_file_name(
        ctx, []() -> std::shared_ptr<ActivityModel> { return std::make_shared<Model>(); });
}

// The result is null, with `eventnotexisterror`, when an argument is.
FnNullable<ActivityResult> fn_build_model(COB_THIS* ctx, uint32_t count);
uint32_t fn_destroy_model(COB_THIS* ctx); // It refuses a model that isn't built.
uint32_t fn_delete_model(COB_THIS* ctx);

uint32_t fn_model_file_name(COB_THIS* ctx);
uint32_t fn_model_application_name(COB_THIS* ctx);
uint32_t fn_model_collection_time(COB_THIS* ctx);

// The result is null when the running instance has no such model, or one that isn't built.
template <class Model>
Model* fn_built_model(COB_THIS* ctx) {
    Model* model = ob_this_level_object<Model>(ctx);
    return model && model->isBuilt() ? model : nullptr;
}

// The variable becomes an array of the objects' instances. Its old items may run their destructor events, so
// the model can be gone afterwards.
template <uint16_t SYSTEM_CLASS, class Object>
ActivityResult fn_assign_list(COB_THIS* ctx, const FnRef& variable, ActivityModel& model,
                              const PointerArray<Object>& objects) {
    variable.set(fn_new_instance_array<SYSTEM_CLASS>(
        ctx, objects.size(), [&](uint32_t index) { return model.instanceOf(ctx, objects[index]); }));
    return ActivityResult::success;
}
