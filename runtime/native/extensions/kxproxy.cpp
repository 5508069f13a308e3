/*
 * Carries out calls on instances whose class leaves its own routines to an IKX_Marshaler from a
 * loaded module. create builds the fields within the class's group and lists the instance there;
 * until setMarshaler supplies a marshaler, marshaled calls fail. invokeStatic and
 * invokeStaticAsync look a routine up by its slot: one from the class's own group goes through
 * marshal, which prepares and checks the arguments and hands them to kx_invoke_native, while one
 * from another group goes back to the class. A call in progress works on locals and a shared
 * marshaler, because destroy can delete the proxy under it.
 */
#include "native/extensions/kxproxy.h"

#include "classes/calls/obcallarg.h"
#include "classes/calls/obframe.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obproto.h"
#include "classes/types/obtype.h"
#include "core/values/otassign.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttry.h"
#include "h/obactivity.h"
#include "kx_log.h"
#include "native/extensions/kxnativecall.h"
#include "native/extensions/kxtext.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

// --- Its life ----------------------------------------------------------------------------------------------

int32_t OB_OBJECT_PROXY::create(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT** out) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "OB_OBJECT_PROXY::create");
    *out = nullptr;
    if (!type)
        return KX_FAIL;
    auto* proxy = new OB_OBJECT_PROXY(ctx, type);
    const auto record = [&](OB_ACTIVITY_SIDE side) {
        if (ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
            ob_activity_create(ctx, side, ob_class_key(type->group->id, type->handle), proxy->serial);
    };
    record(OB_ACTIVITY_ENTRY);
    // The fields are initialized with the class's group as the current one. The pop below runs
    // whether or not that succeeds, so the push stays paired.
    ob_push_current_group(ctx, type->group);
    const bool is_whole = proxy->initialize();
    ob_pop_current_group(ctx);
    record(OB_ACTIVITY_EXIT);
    if (!is_whole) {
        // A half-built proxy ends through destroy, not a plain delete, so that the fields made so
        // far are freed as well.
        proxy->destroy(true, true);
        return KX_FAIL;
    }
    *out = proxy;
    return KX_OK;
}

// The fields can make instances, which only the proxy holds while no group lists it.
bool OB_OBJECT_PROXY::initialize() {
    const CollectorPause pause(session);
    if (!ob_prepare_instance_image(session, class_))
        return false;
    // Every field becomes a blank node before the first is initialized. If the third of five
    // fails, destroy still finds five nodes that it can free.
    fields_.assign(class_->field_count, ob_node(uint64_t{0}, 0, OB_VOID));
    for (size_t i = 0; i < fields_.size(); ++i) {
        if (!ob_init_field(session, class_->group, class_->image[i], &fields_[i]))
            return false;
    }
    kx_log(session, OB_LOG_CLASSES,
           u"In OB_OBJECT_PROXY::initialize, Class:  %s\n%I                       Obinst id: %#08lX\n",
           class_->name, this);
    // Listing comes last, so the group's list doesn't get an instance whose fields are incomplete.
    return ob_add_to_instance_list(session, class_->group, this);
}

void OB_OBJECT_PROXY::setMarshaler(IKX_Marshaler* marshaler, const ObVexaDll& module) {
    // Without this test, resetting the pointer to the marshaler it already holds would run the
    // deleter on it, and the proxy would keep one that has been destroyed.
    if (marshaler == marshaler_.get())
        return;
    is_unicode_ = module.is_unicode;
    // The deleter runs when the last owner lets go. If a call in marshal still has its copy,
    // Destroy waits until that call is over.
    marshaler_.reset(marshaler, [](IKX_Marshaler* ended) {
        kx_run_guarded(u"OB_OBJECT_PROXY::deinitialize", [&] { ended->Destroy(); });
    });
}

int32_t OB_OBJECT_PROXY::destroy(bool, bool) {
    // Ending the marshaler or the fields can lead back here. The flag makes such an inner call
    // return at once, so the proxy is deleted once.
    if (std::exchange(ending_, true))
        return KX_OK;
    COB_THIS* ctx = session;
    const LogScope log(ctx, OB_LOG_INSTANCES, "OB_OBJECT_PROXY::deinitialize");
    const auto record = [&](OB_ACTIVITY_SIDE side) {
        if (ob_activity_wanted(ctx, OB_ACTIVITY_DESTROY))
            ob_activity_destroy(ctx, side, ob_class_key(class_->group->id, class_->handle), serial);
    };
    rt_nested(ctx, [&] {
        record(OB_ACTIVITY_ENTRY);
        // The marshaler goes first, while the fields and the class link are still whole.
        marshaler_.reset();
        releaseHolders();
        kx_log(
            ctx, OB_LOG_CLASSES,
            u"In OB_OBJECT_PROXY::deinitialize, Class:     %s\n%I                      Obinst id: %#08lX\n",
            class_->name, this);
        ob_forget_rtinst_in_stack(ctx, this);
        ob_forget_in_eval_stack(ctx, this, fields_);
        // A proxy that initialize gave up on before its last step isn't in the list and has
        // nothing to take out.
        if (list_index != OB_NOT_COMPUTED)
            ob_remove_from_instance_list(ctx, class_->group, this);
        for (OBDATA& field : fields_)
            ot_free_out_node(ctx, &field);
        record(OB_ACTIVITY_EXIT);
        // This has to stay the last step: the recorder above reads class_ and serial, and the code
        // after the block uses no member.
        delete this;
    });
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::clone(OB_OBJECT** out) {
    *out = this;
    return KX_OK;
}

// --- Its class and fields ----------------------------------------------------------------------------------

int32_t OB_OBJECT_PROXY::getClassRef(OB_RUNTIME_CLASS** out) {
    *out = class_;
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::getClassName(const char16_t** out) {
    *out = class_->name;
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::getParent(OB_OBJECT** out) {
    *out = nullptr;
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::getFieldCount(uint32_t* out) {
    *out = static_cast<uint32_t>(fields_.size());
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::getBaseFieldCount(uint32_t* out) {
    // Without a descriptor or a class declaration the count is zero, and the call still succeeds.
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(class_->group, class_->handle);
    *out = type && type->class_decl ? type->class_decl->base_image_fields : 0u;
    return KX_OK;
}

// The result is 1 for a valid index and 0 for any other, not a KX status. getFieldAddress turns it
// into one.
int32_t OB_OBJECT_PROXY::getFieldLvalue(uint32_t index, OBDATA** out) {
    *out = index < fields_.size() ? &fields_[index] : nullptr;
    return *out != nullptr;
}

int32_t OB_OBJECT_PROXY::getFieldAddress(uint32_t index, OBDATA** out) {
    return getFieldLvalue(index, out) ? KX_OK : KX_FAIL;
}

// An index out of range still fills `out`, with a null node of no type, besides returning KX_FAIL.
int32_t OB_OBJECT_PROXY::getProperty(uint32_t index, OBDATA* out) {
    *out = index < fields_.size() ? fields_[index] : ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    return index < fields_.size() ? KX_OK : KX_FAIL;
}

int32_t OB_OBJECT_PROXY::setProperty(uint32_t index, OBDATA* value) {
    return index < fields_.size() && ot_set_lvalue(session, class_->group->id, &fields_[index], value, false)
               ? KX_OK
               : KX_FAIL;
}

void OB_OBJECT_PROXY::markReferences() {
    for (const OBDATA& field : fields_)
        ob_mark_value_references(session, &field);
}

// --- Calls -------------------------------------------------------------------------------------------------
// The proxy can end while one of them runs.

namespace {

// Values that aren't objects, null objects and empty references pass. An instance passes if its
// class is autoinstantiated or its system class is one of the four named below.
bool may_travel(COB_THIS* ctx, const OBDATA& argument) {
    if (!argument.is_object() || argument.is_null() || !argument.instance)
        return true;
    const uint16_t type = ob_get_obinst_system_class(ctx, argument.instance);
    return ob_is_rtinst_autoinstantiate(ctx, argument.instance) || type == classes::nonvisualobject ||
           type == classes::resultset || type == classes::corbaobject || type == classes::resultsets;
}

// It raises the error of the first argument that a marshaler can't be given.
bool check_arguments(COB_THIS* ctx, std::span<const OBDATA> arguments, bool posted) {
    for (const OBDATA& argument : arguments) {
        // A posted call can't take arguments by reference, so a packet is refused before its
        // content is looked at.
        if (posted && argument.is_packet()) {
            rt_error(ctx, errors::reference_in_posted_call);
            return false;
        }
        if (!may_travel(ctx, argument)) {
            rt_error(ctx, errors::not_nonvisual);
            return false;
        }
    }
    return true;
}

// The list is positional and must follow the order of members in OB_CALL_REQUEST. The routine is
// named by its slot in the class it was called on, not by text.
OB_CALL_REQUEST request_for(const RT_ROUTINE& routine, uint32_t count, OBDATA* arguments) {
    return {routine.called->group,
            routine.called->handle,
            routine.vtable_id,
            nullptr,
            OB_CALL_BY_SLOT,
            arguments,
            count,
            false,
            false,
            false};
}

int32_t refuse_dynamic_call(COB_THIS* ctx, uint32_t count, OBDATA* arguments) {
    // The arguments are dropped although no call takes place. With a null pointer they lie on the
    // stack: a count of 2 then drops the two stacked ones.
    ob_drop_arguments(ctx, arguments ? RT_ARGUMENTS{arguments, sizeof(OBDATA), count}
                                     : rt_stacked_arguments(ctx, count));
    rt_error(ctx, errors::no_dynamic_function);
    return KX_FAIL;
}

} // namespace

int32_t OB_OBJECT_PROXY::marshal(const RT_ROUTINE& routine, uint32_t count, OBDATA* arguments, bool posted) {
    COB_THIS* ctx = session;
    OB_CALL_REQUEST request = request_for(routine, count, arguments);
    OB_PREPARED_CALL prepared;
    if (const int32_t failure = ob_prepare_call(ctx, &request, &prepared))
        return rt_report_call_failure(ctx, failure);

    // The name is fetched now because the error below is raised after the call, when the proxy and
    // its class_ member may be gone.
    const char16_t* class_name = class_->name;
    // The alias of a built-in function is its name within the engine.
    const bool is_built_in = routine.prototype().kind() == OB_ROUTINE_SYSTEM_DLL;
    const char16_t* alias = is_built_in ? nullptr : ob_proto_alias(routine.group, &routine.prototype());
    // A null or empty alias gives way to the routine's own name. The converted text is a local, so
    // it lasts for the whole of Invoke.
    const KXModuleText name(alias && *alias ? alias : routine.name(), is_unicode_);
    // This copy keeps the marshaler alive if the call destroys the proxy or attaches another
    // marshaler to it.
    const std::shared_ptr<IKX_Marshaler> marshaler = marshaler_;
    const auto call = [&](IKX_Session* native_session, KXCallRecord* record) {
        return marshaler ? marshaler->Invoke(native_session, this, name.text(), record) : KXNI_E_CALL_FAILED;
    };
    bool succeeded = false;
    // The order matters: arguments that are refused leave rt_begin_call unentered, so rt_end_call
    // is owed only inside the block. The prepared arguments are freed on both paths.
    if (OB_OBJECT* running = this;
        check_arguments(ctx, {prepared.arguments, count}, posted) && rt_begin_call(ctx, &running)) {
        OBNativeMethod method(ctx, is_unicode_);
        succeeded = kx_invoke_native(ctx, method, routine, {prepared.arguments, sizeof(OBDATA), count}, call);
        // A failed posted call raises no error here; its caller just gets KX_FAIL.
        if (!succeeded && !posted)
            rt_throw_extension_error(ctx, errors::native_call_failed, u"", class_name, routine.name());
        rt_end_call(ctx, &running);
    }
    ob_free_call_arguments(ctx, &prepared, count);
    return succeeded ? KX_OK : KX_FAIL;
}

int32_t OB_OBJECT_PROXY::invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                      OBDATA* arguments, OBDATA* result) {
    COB_THIS* ctx = session;
    OB_RUNTIME_CLASS* called = as ? as : class_;
    RT_ROUTINE routine;
    if (!rt_routine_in_slot(ctx, called, vtable_id, &routine) || routine.group != class_->group) {
        // The routine is inherited from another group or isn't in the slot, so the class handles
        // it with the proxy as the instance. Endings by error or stop pass unchanged; other
        // statuses go through rt_report_call_failure.
        const int32_t status = called->invokeStatic(ctx, this, vtable_id, count, arguments, result);
        const bool is_told = status == OB_ENDED_BY_ERROR || status == OB_ENDED_BY_STOP;
        return is_told ? status : rt_report_call_failure(ctx, status);
    }
    if (result)
        *result = ob_node(uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
    // An exception that was pending before the call is set aside for its duration. restore()
    // stands first in the return expression, so it runs after a failed call too.
    OuterException outer(ctx);
    const int32_t status = marshal(routine, count, arguments, false);
    // The return slot holds the routine's result only after success; after a failure `result`
    // keeps the null set above.
    if (status >= 0)
        ob_take_call_result(ctx, result);
    return outer.restore() && status >= 0 ? OB_LEFT_EXCEPTION : status;
}

int32_t OB_OBJECT_PROXY::invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                           OBDATA* arguments) {
    const LogScope log(session, OB_LOG_INVOKE, "OB_OBJECT_PROXY::invokeAsync");
    COB_THIS* ctx = session;
    OB_RUNTIME_CLASS* called = as ? as : class_;
    RT_ROUTINE routine;
    if (!rt_routine_in_slot(ctx, called, vtable_id, &routine) || routine.group != class_->group)
        return rt_report_call_failure(ctx, called->invokeStaticAsync(ctx, this, vtable_id, count, arguments));
    if (marshal(routine, count, arguments, true) < 0)
        return KX_FAIL;
    // The marshaler has already run, so its result lies in the return slot and is freed unread.
    // After a failure there is none, hence the earlier return.
    rtReturnValFree(ctx);
    rt_skip_call(ctx, OB_VOID);
    return KX_OK;
}

int32_t OB_OBJECT_PROXY::invokeDynamic(OB_RUNTIME_CLASS*, uint32_t, const char16_t*, uint32_t count,
                                       OBDATA* arguments, OBDATA*) {
    return refuse_dynamic_call(session, count, arguments);
}

int32_t OB_OBJECT_PROXY::invokeDynamicAsync(OB_RUNTIME_CLASS*, uint32_t, const char16_t*, uint32_t count,
                                            OBDATA* arguments) {
    return refuse_dynamic_call(session, count, arguments);
}
