#include "host/events/fntrig.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obenum.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rthost.h"
#include "h/kxbuiltins.h"
#include "host/events/fnfire.h"
#include "host/requests/obrequest.h"
#include "host/run/fnsession.h"
#include "kx_trace.h"
#include "numbers/enums.h"

namespace {

class FN_POSTED_CALL_INFO final : public OB_REQUEST {
public:
    explicit FN_POSTED_CALL_INFO(std::unique_ptr<FN_POSTED_CALL> call) : call_(std::move(call)) {}
    int32_t execute(COB_THIS*) override { return call_->execute() == RT_FAILED ? KX_FAIL : KX_OK; }

private:
    std::unique_ptr<FN_POSTED_CALL> call_;
};

std::u16string text_of(COB_THIS* ctx, const OBDATA* argument) {
    const auto* text = static_cast<const char16_t*>(ot_node_data(ctx, argument));
    return text ? text : u"";
}

bool runs_events(OB_MODE mode) {
    constexpr uint32_t WITHOUT_EVENTS =
        1 << 1 | 1 << 5 | 1 << 6 | 1 << 8 | 1 << 9; // building, designing, reporting
    return !(WITHOUT_EVENTS >> mode & 1);
}

} // namespace

// --- The call ----------------------------------------------------------------------------------------------

FN_POSTED_CALL::FN_POSTED_CALL(COB_THIS* ctx, OB_OBJECT* instance) : ctx_(ctx), instance_(instance) {
    ob_insert_inst_ref_dbg(ctx, instance, &instance_);
}

FN_POSTED_CALL::~FN_POSTED_CALL() {
    ob_clear_instance_ref(ctx_, &instance_);
}

std::unique_ptr<FN_POSTED_CALL> FN_POSTED_CALL::from_arguments(COB_THIS* ctx, uint32_t count) {
    OB_OBJECT* instance = nullptr;
    uint32_t null;
    ot_get_curr_obinst_expr(ctx, &instance, &null);
    const OBDATA* event = ot_get_next_evaled_arg(ctx);
    if (!instance || !event || event->is_null())
        return nullptr;

    std::unique_ptr<FN_POSTED_CALL> call(new FN_POSTED_CALL(ctx, instance));
    call->standard_ = event->type != OB_STRING;
    if (!call->standard_)
        call->name_ = text_of(ctx, event);
    else if (const char16_t* name = ob_get_enum_value_name(ctx, ctx->sys_group, type_id(enums::trigevent{}),
                                                           static_cast<uint16_t>(event->value)))
        call->name_ = name;
    if (count < 2)
        return call;

    Parameters& parameters = call->parameters_.emplace();
    parameters.word = static_cast<uintptr_t>(ot_get_longptrarg(ctx, &null));
    const OBDATA* value = ot_get_next_evaled_arg(ctx);
    if (null || !value || value->is_null())
        return nullptr;
    if (value->type == OB_STRING)
        parameters.text = text_of(ctx, value);
    else
        parameters.value = value->value;
    return call;
}

bool FN_POSTED_CALL::resolve() {
    const OB_CLASS_KEY key =
        standard_ ? ob_class_key(ctx_->sys_group_id, ob_get_obinst_system_class(ctx_, instance_))
                  : ob_get_obinst_class_hndl(ctx_, instance_);
    ob_get_event_token_id(ctx_, key, rt_wcs_lower(name_.data()), &vtable_id_);
    return vtable_id_ < OB_NO_ID;
}

uint32_t FN_POSTED_CALL::execute() {
    if (FN_RtSuspended(ctx_) || !instance_)
        return RT_RAN;
    if (!parameters_)
        return run_with_null_arguments();

    const uintptr_t value =
        parameters_->text ? reinterpret_cast<uintptr_t>(parameters_->text->c_str()) : parameters_->value;
    FN_SetMessageParameters(ctx_, parameters_->word, value);
    uint32_t slot;
    const uint32_t event =
        ob_get_event_token_id(ctx_, ob_get_obinst_class_hndl(ctx_, instance_), name_.c_str(), &slot);
    if (event >= OB_NO_ID)
        return run_with_null_arguments();
    const uint32_t result = FN_FireEvent(ctx_, instance_, parameters_->word, value, event, vtable_id_);
    rtReturnValFree(ctx_);
    return result;
}

uint32_t FN_POSTED_CALL::run_with_null_arguments() {
    const RT_CALL target = {0, instance_};
    RT_ROUTINE_INFO info;
    if (!rtRoutineInfo(ctx_, &target, vtable_id_, &info))
        return RT_FAILED;
    rtInitializeInfoForCall(ctx_, &info);
    const uint32_t result = rtRoutineExec(ctx_, &target, info.arguments,
                                          static_cast<uint32_t>(info.argument_count), vtable_id_, 1, 0);
    rtReturnValFree(ctx_);
    rtCleanupInfoAfterCall(ctx_, &info);
    rtRoutineInfoFree(ctx_, &info);
    return result;
}

bool FN_PostedCallQueue(COB_THIS* ctx, std::unique_ptr<FN_POSTED_CALL> call) {
    return ob_add_request(ctx, new FN_POSTED_CALL_INFO(std::move(call))) >= 0;
}

// --- For scripts -------------------------------------------------------------------------------------------

uint32_t fnPostEvent(COB_THIS* ctx, uint32_t count) {
    std::unique_ptr<FN_POSTED_CALL> call = FN_POSTED_CALL::from_arguments(ctx, count);
    if (!call) {
        ot_set_return_null(ctx, OB_BOOL);
        return 1;
    }
    OBDATA queued =
        ob_node(uint64_t{call->resolve() && FN_PostedCallQueue(ctx, std::move(call))}, OB_NEW_WORD, OB_BOOL);
    ot_set_return_val(ctx, &queued);
    return 1;
}

uint32_t fnTriggerEvent(COB_THIS* ctx, uint32_t count) {
    if (!runs_events(ctx->mode))
        return 1;
    std::unique_ptr<FN_POSTED_CALL> call = FN_POSTED_CALL::from_arguments(ctx, count);
    if (!call) {
        ot_set_return_null(ctx, OB_INT);
        return 1;
    }
    const bool ran = call->resolve() && call->execute() == RT_RAN;
    OBDATA result = ob_node(uint64_t{static_cast<uint16_t>(ran ? 1 : -1)}, OB_NEW_WORD, OB_INT);
    ot_set_return_val(ctx, &result);
    return 1;
}
