// The system class `profiling`, and those of a profile's classes, routines, lines and calls. Times are in
// seconds.
#include "activity/analysis/obprofile.h"
#include "activity/scripts/fnactivitymodel.h"
#include "numbers/classes.h"

namespace {

using enum ActivityResult;
using Related = FnObject<classes::korvobject>;

// --- Figures -----------------------------------------------------------------------------------------------

constexpr auto SELF = &ProfFigures::self;
// Pointers to members, so that the functions below get the choice between the two times as an
// argument instead of existing twice.
constexpr auto TOTAL = &ProfFigures::total;

// Asks for ProfFigures and not for a routine, a line or a call, so one function serves all three.
uint32_t hit_count(COB_THIS* ctx) {
    return fn_read_level_object<ProfFigures>(ctx,
                                             [](ProfFigures& of) { return static_cast<int32_t>(of.hits); });
}

// Two choices are combined: the first pointer picks self or total, the second the sum, the least
// or the most. profRoutine_GetMinTotalTime passes TOTAL and &ProfTime::least, so it reads
// total.least and lets the model turn it into seconds.
uint32_t seconds(COB_THIS* ctx, ProfTime ProfFigures::*time, uint64_t ProfTime::*ticks) {
    return fn_read_level_object<ProfFigures>(
        ctx, [&](ProfFigures& of) { return of.model.seconds(of.*time.*ticks); });
}

uint32_t percent(COB_THIS* ctx, ProfTime ProfFigures::*time) {
    // The share is stored ready in the figures and needs no conversion by the model. The
    // parentheses are required, since .percent would otherwise bind to the pointer before it is
    // applied.
    return fn_read_level_object<ProfFigures>(ctx, [&](ProfFigures& of) { return (of.*time).percent; });
}

// --- Lists and related objects -----------------------------------------------------------------------------

template <uint16_t SYSTEM_CLASS>
uint32_t model_list(COB_THIS* ctx, auto list) {
    return fn_call(ctx, [&](FnRef variable) {
        // A model that isn't built counts as none here, so the script gets modelnotexistserror and
        // its variable stays as it was.
        Profiling* model = fn_built_model<Profiling>(ctx);
        return model ? fn_assign_list<SYSTEM_CLASS>(ctx, variable, *model, std::invoke(list, model))
                     : modelnotexistserror;
    });
}

// Returns an ActivityResult and leaves fn_call to its callers, because they take different
// arguments from the script: object_list just the variable, call_list a flag as well.
template <class Object, uint16_t SYSTEM_CLASS>
ActivityResult assign_list(COB_THIS* ctx, const FnRef& variable, auto list, auto... arguments) {
    Object* object = ob_this_level_object<Object>(ctx);
    // The object leads to its own model, so fn_built_model isn't asked. Extra arguments go on to
    // the list function: none for lineList, the flag for incomingCalls.
    return object ? fn_assign_list<SYSTEM_CLASS>(ctx, variable, object->model,
                                                 std::invoke(list, object, arguments...))
                  : modelnotexistserror;
}

// std::invoke accepts a pointer to a data member as well as one to a member function, so the list
// can be either.
template <class Object, uint16_t SYSTEM_CLASS>
uint32_t object_list(COB_THIS* ctx, auto list) {
    return fn_call(ctx,
                   [&](FnRef variable) { return assign_list<Object, SYSTEM_CLASS>(ctx, variable, list); });
}

uint32_t call_list(COB_THIS* ctx, auto list) {
    // The parameters of this lambda are the arguments that the script passes, in this order. The
    // flag reaches incomingCalls or outgoingCalls unchanged.
    return fn_call(ctx, [&](FnRef variable, bool merged) {
        return assign_list<ProfRoutine, classes::profilecall>(ctx, variable, list, merged);
    });
}

// Where there is nothing, the result is an invalid reference but not null.
uint32_t end_of_call(COB_THIS* ctx, const auto& end) {
    // The caller and the callee are passed by address, so a call has both, but the line is passed
    // as the pointer it is and can be null.
    ProfCall* call = ob_this_level_object<ProfCall>(ctx);
    // No null mark is passed, in contrast to profRoutine_GetClass, which passes true for a missing
    // class. A script therefore has to test this reference for validity, not for null.
    return fn_return(ctx, Related{call ? call->model.instanceOf(ctx, end(*call)) : nullptr});
}

} // namespace

uint32_t prof_GetNumberOfActivities(COB_THIS* ctx, uint32_t) {
    const Profiling* model = ob_this_level_object<Profiling>(ctx);
    // Without a model the count is 0 and not an error. Whether the model is built isn't asked,
    // since the number stands in the header of its file.
    return fn_return(ctx, static_cast<int32_t>(model ? model->file().header().activity_count : 0));
}

uint32_t prof_SystemRoutine(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnRef variable) {
        Profiling* model = fn_built_model<Profiling>(ctx);
        if (!model)
            return modelnotexistserror;
        // The argument is evaluated first, so the instance exists before the variable drops its
        // old content. Keep the model out of any code after this line: as with the lists, dropping
        // that content could end it.
        variable.set(FnObject<classes::profileroutine>{model->instanceOf(ctx, &model->root())});
        return success;
    });
}

// The system functions are called without a class.
uint32_t profRoutine_GetClass(COB_THIS* ctx, uint32_t) {
    const ProfRoutine* routine = ob_this_level_object<ProfRoutine>(ctx);
    ProfClass* owner = routine ? routine->owner : nullptr;
    // The order of the tests matters: the owner is checked before its type, and the type before it
    // is dereferenced. An owner without a type passes and is returned; one whose key belongs to
    // systemfunctions is reported as null, like a missing owner.
    if (!owner || (owner->type && ob_key_type(*owner->type) == classes::systemfunctions))
        return fn_return(ctx, Related{}, true);
    return fn_return(ctx, Related{owner->model.instanceOf(ctx, owner)});
}

uint32_t profLine_GetRoutine(COB_THIS* ctx, uint32_t) {
    // A line holds its routine directly, so no test is made for a missing one.
    return fn_read_level_object<ProfLine>(
        ctx, [&](ProfLine& line) { return Related{line.model.instanceOf(ctx, &line.routine)}; });
}

uint32_t profLine_GetLineNumber(COB_THIS* ctx, uint32_t) {
    return fn_read_level_object<ProfLine>(ctx,
                                          [](ProfLine& line) { return static_cast<int32_t>(line.number); });
}

// clang-format off
KX_PASS_ON(prof_SetTraceFileName,              fn_set_activity_file_name<Profiling>(ctx))
KX_PASS_ON(prof_BuildModel,                    fn_return(ctx, fn_build_model(ctx, count)))
KX_PASS_ON(prof_DestroyModel,                  fn_destroy_model(ctx))
KX_PASS_ON(prof_DeleteModel,                   fn_delete_model(ctx))
KX_PASS_ON(prof_GetTraceFileName,              fn_model_file_name(ctx))
KX_PASS_ON(prof_GetTraceApplicationName,       fn_model_application_name(ctx))
KX_PASS_ON(prof_GetCollectionTime,             fn_model_collection_time(ctx))
KX_PASS_ON(prof_RoutineList,                   model_list<classes::profileroutine>(ctx, &Profiling::routineList))
KX_PASS_ON(prof_ClassList,                     model_list<classes::profileclass>(ctx, &Profiling::classList))

KX_PASS_ON(profClass_GetName,                  fn_read_level_object<ProfClass>(ctx, &ProfClass::getName))
KX_PASS_ON(profClass_GetLibraryName,           fn_read_level_object<ProfClass>(ctx, &ProfClass::libraryName))
KX_PASS_ON(profClass_RoutineList,              object_list<ProfClass, classes::profileroutine>(ctx, &ProfClass::routineList))

KX_PASS_ON(profRoutine_GetName,                fn_read_level_object<ProfRoutine>(ctx, &ProfRoutine::getName))
KX_PASS_ON(profRoutine_GetKind,                fn_read_level_object<ProfRoutine>(ctx, &ProfRoutine::getKind))
KX_PASS_ON(profRoutine_GetHitCount,            hit_count(ctx))
KX_PASS_ON(profRoutine_GetAbsoluteSelfTime,    seconds(ctx, SELF, &ProfTime::sum))
KX_PASS_ON(profRoutine_GetMinSelfTime,         seconds(ctx, SELF, &ProfTime::least))
KX_PASS_ON(profRoutine_GetMaxSelfTime,         seconds(ctx, SELF, &ProfTime::most))
KX_PASS_ON(profRoutine_GetAbsoluteTotalTime,   seconds(ctx, TOTAL, &ProfTime::sum))
KX_PASS_ON(profRoutine_GetMinTotalTime,        seconds(ctx, TOTAL, &ProfTime::least))
KX_PASS_ON(profRoutine_GetMaxTotalTime,        seconds(ctx, TOTAL, &ProfTime::most))
KX_PASS_ON(profRoutine_GetPercentSelfTime,     percent(ctx, SELF))
KX_PASS_ON(profRoutine_GetPercentTotalTime,    percent(ctx, TOTAL))
KX_PASS_ON(profRoutine_IncomingCallList,       call_list(ctx, &ProfRoutine::incomingCalls))
KX_PASS_ON(profRoutine_OutgoingCallList,       call_list(ctx, &ProfRoutine::outgoingCalls))
KX_PASS_ON(profRoutine_LineList,               object_list<ProfRoutine, classes::profileline>(ctx, &ProfRoutine::lineList))

KX_PASS_ON(profLine_GetHitCount,               hit_count(ctx))
KX_PASS_ON(profLine_GetAbsoluteSelfTime,       seconds(ctx, SELF, &ProfTime::sum))
KX_PASS_ON(profLine_GetMinSelfTime,            seconds(ctx, SELF, &ProfTime::least))
KX_PASS_ON(profLine_GetMaxSelfTime,            seconds(ctx, SELF, &ProfTime::most))
KX_PASS_ON(profLine_GetAbsoluteTotalTime,      seconds(ctx, TOTAL, &ProfTime::sum))
KX_PASS_ON(profLine_GetMinTotalTime,           seconds(ctx, TOTAL, &ProfTime::least))
KX_PASS_ON(profLine_GetMaxTotalTime,           seconds(ctx, TOTAL, &ProfTime::most))
KX_PASS_ON(profLine_GetPercentSelfTime,        percent(ctx, SELF))
KX_PASS_ON(profLine_GetPercentTotalTime,       percent(ctx, TOTAL))
KX_PASS_ON(profLine_OutgoingCallList,          object_list<ProfLine, classes::profilecall>(ctx, &ProfLine::calls))

KX_PASS_ON(profCall_GetCallingRoutine,         end_of_call(ctx, [](ProfCall& call) { return &call.caller; }))
KX_PASS_ON(profCall_GetCallingLine,            end_of_call(ctx, [](ProfCall& call) { return call.line; }))
KX_PASS_ON(profCall_GetCalledRoutine,          end_of_call(ctx, [](ProfCall& call) { return &call.callee; }))
KX_PASS_ON(profCall_GetHitCount,               hit_count(ctx))
KX_PASS_ON(profCall_GetAbsoluteSelfTime,       seconds(ctx, SELF, &ProfTime::sum))
KX_PASS_ON(profCall_GetAbsoluteTotalTime,      seconds(ctx, TOTAL, &ProfTime::sum))
KX_PASS_ON(profCall_GetPercentCalleeSelfTime,  percent(ctx, SELF))
KX_PASS_ON(profCall_GetPercentCalleeTotalTime, percent(ctx, TOTAL))
KX_PASS_ON(profCall_GetPercentCallerTotalTime, fn_read_level_object<ProfCall>(ctx, &ProfCall::percent_of_caller))
// clang-format on
