/*
 * Serves one instance of a component: it starts a script runtime for it, runs its events and
 * methods, and ends it. dispatch is the way in for the server's requests. It lends the instance
 * the thread, then chooses by operation and code between a method call and an event of the
 * instance's life. Each outcome is left in the stream's code, on which guarded bases its logging
 * and rollback. destroy ends the runtime and deletes the object, so it must be the last call.
 */
#include "appserver/host/zepinstance.h"

#include "appserver/host/zeplog.h"
#include "appserver/marshaling/zepserving.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "core/context/kxthread.h"
#include "distrib/oborequest.h"
#include "engine/calls/fncall.h"
#include "groups/loading/obversions.h"
#include "host/run/obicontext.h"
#include "host/run/obprocess.h"
#include "numbers/events.h"

// --- The frame of an operation -----------------------------------------------------------------------------

// The log names an operation by what it tried to do.
struct CKX_Object::Occasion {
    // Either `attempt` or `method` is given. With a method the log speaks of invoking it,
    // otherwise of what was attempted with the component.
    const char* place;
    const char16_t* attempt;
    const char16_t* method = nullptr;
};

// The format must have exactly two places for texts, first the package and then the name.
void CKX_Object::log(const char16_t* format) const {
    zep_log(format, component_->package.c_str(), component_->name.c_str());
}

void CKX_Object::log_outcome(const char16_t* operation, bool succeeded) const {
    zep_log_detail(succeeded ? u"CKX_Object::%s succeeded for %s" : u"CKX_Object::%s failed for %s",
                   operation, component_->class_name.c_str());
}

// Runs the body and judges by the stream's code afterwards. A failure that guarded_call reports
// becomes ZEP_INTERNAL and is fatal. Any other code but ZEP_OK and ZEP_USER_EXCEPTION is logged
// and rolls the work back.
void CKX_Object::guarded(const Occasion& occasion, ZepStream* stream, const std::function<void()>& body) {
    const auto tell = [&](const char16_t* what) {
        const char16_t *package = component_->package.c_str(), *name = component_->name.c_str();
        if (occasion.method)
            zep_log(u"%s Error Occurs when try to invoke KX method %s in %s/%s.", what, occasion.method,
                    package, name);
        else
            zep_log(u"%s Error Occurs when try to %s KX Component %s/%s.", what, occasion.attempt, package,
                    name);
    };
    if (!ZepClientLibrary::guarded_call(occasion.place, body)) {
        stream->code = ZEP_INTERNAL;
        tell(u"Fatal");
        zepFatalError();
    }
    // A user exception is an answer that the component chose to give, so it causes no rollback
    // here.
    if (stream->code != ZEP_OK && stream->code != ZEP_USER_EXCEPTION) {
        tell(occasion.method ? u"CORBA Runtime" : u"Runtime");
        zep_roll_back_after_error();
    }
}

// It is false when the scripts have left an error, which is logged. A C++ exception waits until their level
// has been left.
bool CKX_Object::run_scripts(const std::function<void()>& work) {
    std::exception_ptr thrown;
    const std::optional<OB_REMOTE_ERROR> error = ob_work_for(context(), OB_CALLER::Outside, [&] {
        try {
            work();
        } catch (...) {
            // The exception is only stored here, since passing it through ob_work_for would skip
            // the work with which that leaves the level.
            thrown = std::current_exception();
        }
    });
    // A C++ exception goes before a script error: when both have occurred, the error isn't logged.
    if (thrown)
        std::rethrow_exception(thrown);
    if (error)
        zep_log(u"Runtime Error in KX Component: %s", error->record.text.c_str());
    return !error;
}

// Tells the server's debugger before and after the work if the component is debugged. An entry
// that the module lacks is passed over, and the work runs all the same.
void CKX_Object::debugged(const std::function<void()>& work) {
    if (!component_->is_debugged)
        return work();
    if (auto* notify = component_->server_entry<decltype(DebugNotify)>("DebugNotify"))
        notify(component_->package.c_str(), component_->name.c_str(), session_.get(), instance());
    work();
    if (auto* notify = component_->server_entry<decltype(DebugNotifyEvent)>("DebugNotifyEvent"))
        notify(session_.get(), instance(), false);
}

// The thread may be in the midst of another instance's call, whose OLE application then waits here.
uint32_t CKX_Object::attachThread() {
    // The flag makes a second attach leave the applications alone. Otherwise the instance's own
    // application would be taken for the waiting one and be lost from its place.
    if (!std::exchange(is_attached_, true)) {
        waiting_application_ = KXROI_DetachThreadApplication();
        KXROI_AttachThreadApplication(std::exchange(ole_application_, nullptr));
    }
    // Before Initialize there is no runtime yet, so no task is added and the result is 0.
    if (!context())
        return 0;
    rt_add_task(context());
    return 1;
}

uint32_t CKX_Object::detachThread() {
    if (std::exchange(is_attached_, false)) {
        // This mirrors attachThread: the instance's application is put away first, and then the
        // one that waited returns to the thread.
        ole_application_ = KXROI_DetachThreadApplication();
        KXROI_AttachThreadApplication(std::exchange(waiting_application_, nullptr));
    }
    return 1;
}

// --- Its life ----------------------------------------------------------------------------------------------

bool CKX_Object::start_runtime() {
    const char16_t* class_name = component_->class_name.c_str();
    // A component whose definition asks for machine code is refused before any session is made.
    if (component_->settings.machine_code) {
        zep_log(u"KX Unable to create machine code session for %s", class_name);
        return false;
    }
    if (ob_process_mgr().CreateSession(component_->settings, &session_) < 0) {
        zep_log(u"KX Unable to create session for %s", class_name);
        return false;
    }
    if (component_->is_live_edit)
        context()->clear_new_data = OB_IN_DEVELOPMENT;
    // This remote session belongs to the instance. doInvoke hands it to each served call, for the
    // references that callers pass.
    remote_ = new ZEP_RemoteSessionServer(*session_, component_->package);
    zep_log_detail(u"CKX_Object::Initialize: Session created.");
    ob_set_session_icontext(context(), zep_new_keyword_provider(*component_).get());
    return true;
}

// An object whose constructor has failed isn't served.
int32_t CKX_Object::Initialize() {
    // Calling this again is harmless once there is an instance. After a constructor has failed,
    // the session is still there, and only the making of the instance is tried again.
    if (instance())
        return KX_OK;
    if (!session_ && !start_runtime())
        return KX_FAIL;
    if (context()) {
        run_scripts([&] {
            OB_OBJECT* made = nullptr;
            // createInstance can succeed although the constructor has thrown, so the pending
            // exception is checked as well. Without the reference the object counts as not made.
            if (session_->createInstance(component_->class_name.c_str(), &made) >= 0 && made &&
                !context()->pending_exception)
                reference_ = session_->referenceObject(made);
        });
    }
    zep_log_detail(instance() ? u"CKX_Object::Initialize: CreateInstance succeeded for %s"
                              : u"CKX_Object::Initialize: CreateInstance failed for %s",
                   component_->class_name.c_str());
    return instance() ? KX_OK : KX_FAIL;
}

// Makes the instance if there is none yet, so the first call that comes can do without a separate
// request to create it.
bool CKX_Object::is_ready(ZepStream* stream) {
    if (Initialize() < 0)
        stream->code = ZEP_OBJECT_NOT_EXIST;
    return instance();
}

// The provider of keywords goes before the runtime does.
void CKX_Object::end() {
    if (!context())
        return;
    // The address is taken now because the debugger is told of it below, when reference_ has been
    // cleared.
    OB_OBJECT* const address = instance();
    // The scripts for destroying need the runtime, so this comes before the session is closed. If
    // they fail, that is logged and the rest is still taken down.
    if (address)
        log_outcome(u"destroy", run_scripts([&] { ob_destroy_rtinst(context(), address); }));
    reference_ = nullptr;
    auto* notify = component_->server_entry<decltype(DebugNotifyEvent)>("DebugNotifyEvent");
    if (component_->is_debugged && notify)
        notify(session_.get(), address, true);
    ob_set_session_icontext(context(), nullptr);
    session_->close();
}

// The inner block ends before the object is deleted, as the scope and the detaching still need it.
void CKX_Object::destroy(ZepStream* stream) {
    {
        const ContextScope restored(context());
        attachThread();
        guarded({"CKX_Component::destroy", u"destroy"}, stream, [&] { end(); });
        detachThread();
    }
    // detachThread has just put the application back into this field. It is released only now
    // because the scripts run by end could still use it.
    if (ole_application_)
        KXROI_ReleaseThreadApplication(ole_application_);
    // The object must have come from `new`, as CKX_Component::create makes it, and nobody may
    // touch it after this.
    delete this;
}

// --- Events ------------------------------------------------------------------------------------------------

// Runs the nearest script that the class or an ancestor has for the system event. It is nothing after a
// failure.
std::optional<int32_t> CKX_Object::fire(uint32_t event, int32_t unscripted) {
    // Goes up from the instance's own class until a script is found, and gives that script's
    // result. If the class has none and its ancestor's returns 5, the answer is 5. If nobody has
    // one, it is `unscripted`.
    COB_THIS* ctx = context();
    std::optional<int32_t> answer = unscripted;
    const bool is_clean = run_scripts([&] {
        for (OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance()); type; type = type->ancestor) {
            // The event's slot is looked up for each class by that class's own key.
            const uint32_t slot =
                ob_get_event_id_from_token(ctx, ob_class_key(type->group->id, type->handle), event);
            if (slot == OB_NO_ID)
                return;
            const int32_t status = type->invokeStatic(ctx, instance(), slot, 0, nullptr, nullptr);
            // Only a missing script leads on to the ancestor. A script that has failed ends the
            // search with no answer.
            if (status == OB_NO_SCRIPT)
                continue;
            const OB_VALUE_SLOT* result = rtReturnValGet(ctx);
            answer = status < 0 ? std::nullopt
                                : std::optional(FnValue(ctx, result ? &result->node : nullptr).as<int32_t>());
            // The returned value is freed after it has been read into `answer`.
            return rtReturnValFree(ctx);
        }
    });
    // An error that the scripts have left overrides an answer that was already read.
    return is_clean ? answer : std::nullopt;
}

void CKX_Object::fire_notice(ZepStream* stream, uint32_t event, const char16_t* operation) {
    debugged([&] {
        const std::optional<int32_t> answer = fire(event, 0);
        if (context()->stop)
            zep_log(u"CKX_Object::%s: bTerminateRuntime was set. %s/%s", operation,
                    component_->package.c_str(), component_->name.c_str());
        // No answer gives ZEP_INTERNAL, which guarded then rolls back. A script that returns -1
        // gives ZEP_USER_EXCEPTION, and 0 or more gives ZEP_OK. A class without the script gets
        // the 0 passed to fire, and so succeeds.
        stream->code = !answer ? ZEP_INTERNAL : *answer < 0 ? ZEP_USER_EXCEPTION : ZEP_OK;
        log_outcome(operation, stream->code == ZEP_OK);
    });
}

void CKX_Object::activate(ZepStream* stream) {
    // An error that the stream already carries is kept, and no script runs.
    if (stream->code != ZEP_OK)
        return;
    guarded({"CKX_Component::activate", u"activate"}, stream, [&] {
        if (is_ready(stream))
            fire_notice(stream, events::kxm_component_activate, u"activate");
    });
}

void CKX_Object::deactivate(ZepStream* stream) {
    if (stream->code != ZEP_OK)
        return;
    guarded({"CKX_Component::deactivate", u"deActivate"}, stream, [&] {
        // Unlike activate, this makes no instance, because one that was never made has nothing to
        // deactivate.
        if (instance())
            fire_notice(stream, events::kxm_component_deactivate, u"deactivate");
        else
            stream->code = ZEP_OBJECT_NOT_EXIST;
    });
}

// While its classes are being edited, no instance is used again.
int32_t CKX_Object::canReuse(ZepStream* stream) {
    int32_t answer = 0;
    if (stream->code != ZEP_OK)
        return answer;
    // Reuse has to be granted by a script. No script, a failed one, zero and a negative result all
    // give 0.
    guarded({"CKX_Component::canReuse", u"determine resuability of"}, stream, [&] {
        if (!instance()) {
            stream->code = ZEP_OBJECT_NOT_EXIST;
        } else if (!component_->is_live_edit) {
            const std::optional<int32_t> given = fire(events::kxm_component_canbepooled, 0);
            log_outcome(u"canreuse", given.has_value());
            answer = std::max(given.value_or(0), 0);
        }
    });
    return answer;
}

// --- Calls -------------------------------------------------------------------------------------------------

std::optional<ZEP_SIGNATURE> CKX_Object::describe(OB_REQUEST_KIND kind, const ZEP_CALL_RECORD& record) const {
    COB_THIS* ctx = context();
    if (kind == OB_REQUEST_KIND::Invoke) {
        std::optional signature =
            ZEP_SIGNATURE::of(ctx, ob_get_obinst_class_hndl(ctx, instance()), record.member);
        // A routine with a variable list of arguments has no fixed signature to read a request by,
        // so it is treated as not found.
        if (!signature || signature->has_variable_list)
            return std::nullopt;
        // The signature comes from the class, but whether indicators are sent was told by the
        // operation's name, which only the record knows.
        signature->has_indicators = record.has_indicators;
        return signature;
    }
    OBDATA field;
    if (instance()->getProperty(record.member, &field) < 0)
        return std::nullopt;
    const OB_DECLARED declared = ob_declared_field(ctx, instance(), field);
    ZEP_TYPE type = {declared.type, declared.array};
    // A static array has fixed bounds that belong to its type. They are copied from the array
    // which the instance holds.
    if (declared.array && field.array && field.array->kind == OB_NARRAY_STATIC)
        type.bounds.assign(field.array->bounds(), field.array->bounds() + field.array->dimensions);
    ZEP_SIGNATURE signature;
    // Reading a property is described as a call without parameters that returns the field's type.
    // Setting it is a call with one parameter and no result.
    if (kind == OB_REQUEST_KIND::GetProperty)
        signature.result = type;
    else
        signature.parameters.push_back({type});
    return signature;
}

void CKX_Object::doInvoke(ZepStream* stream, const std::u16string& operation) {
    const OB_REQUEST_KIND kind = operation.starts_with(ZEP_GETTER)   ? OB_REQUEST_KIND::GetProperty
                                 : operation.starts_with(ZEP_SETTER) ? OB_REQUEST_KIND::SetProperty
                                                                     : OB_REQUEST_KIND::Invoke;
    const bool is_method = kind == OB_REQUEST_KIND::Invoke;
    // The getter's length cuts off the setter's prefix too, so both prefixes must be equally long.
    const std::u16string name = operation.substr(is_method ? 0 : ZEP_GETTER.size());
    zep_log_detail(is_method                              ? u"CKX_Object::invoke: method invocation for %s"
                   : kind == OB_REQUEST_KIND::GetProperty ? u"CKX_Object::invoke: property get for %s"
                                                          : u"CKX_Object::invoke: property set for %s",
                   name.c_str());
    const std::optional<ZEP_CALL_RECORD> record = component_->resolve(*session_, instance(), operation);
    std::optional<ZEP_SIGNATURE> signature = record ? describe(kind, *record) : std::nullopt;
    if (!signature) {
        // For a method the code depends on how the request was dispatched, which dispatch has
        // noted in dispatch_code_. An unknown property is always a bad operation.
        stream->code =
            is_method && dispatch_code_ != ZEP_DISPATCH_CALL ? ZEP_NO_SUCH_METHOD : ZEP_BAD_OPERATION;
        return;
    }

    const Counted call(new ZEP_SERVED_CALL(*remote_, stream, std::move(*signature)));
    call->kind = kind;
    call->member = record->member;
    call->member_name = name;
    call->target = reference_;
    // If the arguments can't be read, the method doesn't run, but the values are released in
    // either case.
    if (call->readRequest())
        OB_OBJECT_REQUEST::create(*call)->execute(context());
    call->releaseValues();

    // The stream still says ZEP_OK here although the call has failed. The rollback has to be made
    // now, because the code becomes ZEP_USER_EXCEPTION below and guarded doesn't roll back for
    // that.
    if (is_method && call->has_failed() && stream->code == ZEP_OK) {
        zep_log(u"KX Runtime Error Occurs when try to invoke KX method %s in %s/%s.", name.c_str(),
                component_->package.c_str(), component_->name.c_str());
        zep_roll_back_after_error();
    }
    if (context()->stop)
        log(u"CKX_Object::doInvoke: bTerminateRuntime was set. %s/%s");
    // A runtime that was told to stop turns a failed call into ZEP_INTERNAL, whatever code was
    // there. Otherwise a code that is already set stays, and only ZEP_OK is replaced.
    if (call->has_failed() && (context()->stop || stream->code == ZEP_OK))
        stream->code = context()->stop ? ZEP_INTERNAL : ZEP_USER_EXCEPTION;
}

void CKX_Object::invoke(ZepStream* stream, const char16_t* operation) {
    guarded({"CKX_Component::invoke", nullptr, operation}, stream, [&] {
        if (!is_ready(stream))
            return;
        debugged([&] {
            run_scripts([&] { doInvoke(stream, operation); });
            // A user exception counts as success in this log, since the call itself has been
            // carried out.
            log_outcome(u"invoke", stream->code == ZEP_OK || stream->code == ZEP_USER_EXCEPTION);
        });
    });
}

// An operation that starts with "$" stands for an event of the instance's life, and `code` tells
// which. Others name a member to invoke. A request to create may also carry an operation, which
// then runs after the instance has been made.
void CKX_Object::dispatch(ZepStream* stream, const std::u16string& operation, uint32_t code) {
    const ContextScope restored(context());
    attachThread();
    if (code == ZEP_DISPATCH_CREATE &&
        !ZepClientLibrary::guarded_call("IKX_Object::Initialize", [&] { is_ready(stream); })) {
        stream->code = ZEP_INTERNAL;
        log(u"Fatal Error Occurs when try to initialize KX Object %s/%s.");
        zepFatalError();
    } else if (!operation.starts_with(u'$')) {
        // This must be set before invoke, because doInvoke reads it to choose the error for an
        // unknown method.
        dispatch_code_ = code;
        // A request that only creates has an empty operation, and its work is already done.
        if (!operation.empty())
            invoke(stream, operation.c_str());
    } else if (code == ZEP_DISPATCH_ACTIVATE || code == ZEP_DISPATCH_REACTIVATE) {
        activate(stream);
    } else if (code == ZEP_DISPATCH_DEACTIVATE || code == ZEP_DISPATCH_PASSIVATE) {
        deactivate(stream);
    } else if (code == ZEP_DISPATCH_CAN_REUSE) {
        const auto answer = static_cast<uint8_t>(canReuse(stream));
        // The arguments are closed before the result is written to the same stream.
        stream->ops->end_arguments(stream);
        zep_write(stream, answer != 0);
    }
    // The branches all meet here, so the thread gets back the application that was waiting.
    detachThread();
}
