/*
 * Wraps a posted function or event call in a request, to be executed later on the session's
 * thread. The request owns the prepared arguments and frees them in its destructor, whether the
 * call has run or not; if the request can't be allocated, the factory frees them itself. So the
 * caller gives them up in either case.
 */
#include "h/rtposted.h"

#include "classes/instances/obobjloc.h"
#include "core/context/objapi.h"
#include "engine/calls/rtargs.h"
#include "host/requests/obrequest.h"
#include "kx_log.h"

#include <new>
#include <span>

namespace {

class RT_POSTED_CALL_INFO final : public OB_REQUEST {
public:
    RT_POSTED_CALL_INFO(COB_THIS* ctx, const RT_POSTED_CALL& call, const OB_PREPARED_CALL& prepared)
        : session_(ctx), call_(call), prepared_(prepared) {
        // Registers the address of the request's own copy, so that the copy is what becomes null
        // when the instance is destroyed. The destructor must undo this before the memory goes.
        if (call_.target.instance)
            ob_insert_inst_ref_dbg(ctx, call_.target.instance, &call_.target.instance);
    }
    ~RT_POSTED_CALL_INFO() override {
        ob_clear_instance_ref(session_, &call_.target.instance);
        ob_free_call_arguments(session_, &prepared_, call_.count);
    }

    // Nobody reads the result. An instance that was destroyed meanwhile isn't called, nor is anything once
    // the application has been halted.
    int32_t execute(COB_THIS* ctx) override {
        kx_log(ctx, OB_LOG_CALLS, u"Starting posted function or event\n");
        uint32_t result = RT_NOT_OPENED;
        if ((!had_instance_ || call_.target.instance) && !(ctx->stop && FN_RtSuspended(ctx))) {
            result = rtRoutineExec(ctx, &call_.target, prepared_.arguments, call_.count, call_.vtable_id,
                                   call_.event, call_.prepare);
            rtReturnValFree(ctx);
        }
        // A call that was skipped keeps RT_NOT_OPENED and so counts as a success.
        return result == RT_FAILED ? KX_FAIL : KX_OK;
    }

    void markUsed() override {
        for (const OBDATA& argument : std::span(prepared_.arguments, call_.count))
            ob_mark_value_references(session_, &argument);
    }

private:
    COB_THIS* const session_;
    RT_POSTED_CALL call_;
    // Remembers the state at posting time: a null instance later means a destroyed one if this is
    // true, and a call that never had one if it is false. Declared after call_, from which it is
    // initialised.
    const bool had_instance_ = call_.target.instance;
    OB_PREPARED_CALL prepared_;
};

} // namespace

OB_REQUEST* create_posted_call_info(COB_THIS* ctx, const RT_POSTED_CALL& call, OB_PREPARED_CALL& prepared) {
    auto* request = new (std::nothrow) RT_POSTED_CALL_INFO(ctx, call, prepared);
    if (!request)
        ob_free_call_arguments(ctx, &prepared, call.count);
    return request;
}
