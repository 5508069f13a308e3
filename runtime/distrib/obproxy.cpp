#include "distrib/obproxy.h"

#include "classes/calls/obcallarg.h"
#include "classes/calls/obframe.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "h/obactivity.h"
#include "h/obremote.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

namespace {

using Operation = OB_OBJECT_OPERATION;

constexpr char16_t UNKNOWN[] = u"<unknown>";

// The session's own error stands, if it has one.
int32_t fail(COB_THIS* ctx, uint32_t error, const char16_t* member) {
    if (!ctx->pending_exception)
        _rt_formatted_error(ctx, error, member);
    return KX_FAIL;
}

void raise_here(COB_THIS* ctx, Operation::Error& error) {
    ArrivedValue exception(ctx);
    if (error.copy.form == OB_MARSHALED::STRUCTURE && exception.receive(error.copy)) {
        rt_make_pending(ctx, exception.cell.instance);
        return ob_clear_instance_ref_no_del(ctx, &exception.cell.instance);
    }
    error.record.context = ctx;
    rt_error_using_struct(ctx, &error.record, error.class_name.empty() ? nullptr : error.class_name.c_str());
}

// False after a failure, which is raised as far as the other session has told of it.
bool send(COB_THIS* ctx, Operation* operation) {
    if (ob_send_operation(ctx, operation) < 0)
        return false;
    if (operation->error)
        raise_here(ctx, *operation->error);
    else if (operation->refusal == KX_BAD_POINTER)
        rt_error(ctx, errors::null_object);
    else if (operation->refusal)
        rt_report_call_failure(ctx, operation->refusal);
    return !operation->error && !operation->refusal;
}

} // namespace

// --- Its life ----------------------------------------------------------------------------------------------

OB_OBJECT_REMOTE::OB_OBJECT_REMOTE(COB_THIS* ctx, Counted<OB_REMOTE_REFERENCE> reference,
                                   OB_RUNTIME_CLASS* type)
    : OB_OBJECT_SYSTEM(ctx), reference(std::move(reference)), own_session_(ob_get_local_session(ctx)),
      class_(type) {}

int32_t OB_OBJECT_REMOTE::create(COB_THIS* ctx, Counted<OB_REMOTE_REFERENCE> reference, OB_OBJECT** out) {
    const OB_CLASS_KEY key = reference->type.find(ctx);
    if (ob_key_type(key) == OB_NO_CLASS || !ob_get_local_session(ctx))
        return KX_FAIL;
    OB_RUNTIME_CLASS* type =
        ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    if (!type)
        return KX_FAIL;
    std::unique_ptr<OB_OBJECT_REMOTE> proxy(new OB_OBJECT_REMOTE(ctx, std::move(reference), type));
    if (!ob_add_to_instance_list(ctx, type->group, proxy.get()))
        return KX_OUT_OF_MEMORY;
    if (ob_trace_wants(ctx, OB_ACTIVITY_CREATE))
        ob_trace_create(ctx, OB_ACTIVITY_ENTRY, key, proxy->serial);
    proxy->own_session_->addObject(proxy.get());
    if (ob_trace_wants(ctx, OB_ACTIVITY_CREATE))
        ob_trace_create(ctx, OB_ACTIVITY_EXIT, key, proxy->serial);
    *out = proxy.release();
    return KX_OK;
}

// An object whose session is gone is destroyed already.
int32_t OB_OBJECT_REMOTE::destroy(bool release, bool) {
    if (std::exchange(ending_, true))
        return KX_OK;
    COB_THIS* ctx = session;
    own_session_->removeObject(this);
    rt_nested(ctx, [&] {
        const OB_CLASS_KEY key = ob_class_key(class_->group->id, class_->handle);
        if (ob_trace_wants(ctx, OB_ACTIVITY_DESTROY))
            ob_trace_destroy(ctx, OB_ACTIVITY_ENTRY, key, serial);
        if (Operation operation = {Operation::DESTROY, reference}; !release)
            send(ctx, &operation);
        releaseHolders();
        ob_forget_rtinst_in_stack(ctx, this);
        ob_remove_from_instance_list(ctx, class_->group, this);
        ob_forget_in_eval_stack(ctx, this, {});
        for (auto& [field, copy] : copies_) {
            ob_forget_in_eval_stack(ctx, this, {&copy, 1});
            ot_free_out_node(ctx, &copy);
        }
        if (ob_trace_wants(ctx, OB_ACTIVITY_DESTROY))
            ob_trace_destroy(ctx, OB_ACTIVITY_EXIT, key, serial);
        delete this;
    });
    return KX_OK;
}

// --- Its class ---------------------------------------------------------------------------------------------

int32_t OB_OBJECT_REMOTE::getClassRef(OB_RUNTIME_CLASS** out) {
    *out = class_;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getClassName(const char16_t** out) {
    *out = class_->name;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getParent(OB_OBJECT** out) {
    *out = nullptr;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getFieldCount(uint32_t* out) {
    *out = class_->field_count;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getBaseFieldCount(uint32_t* out) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(class_->group, class_->handle);
    *out = type && type->class_decl ? type->class_decl->base_image_fields : 0u;
    return KX_OK;
}

// --- Fields ------------------------------------------------------------------------------------------------

OBDATA* OB_OBJECT_REMOTE::keep_copy(uint32_t field, const OB_MARSHALED& value) {
    const CollectorPause pause(session);
    OBDATA* copy = &copies_[field];
    ot_free_out_node(session, copy);
    uint16_t group;
    return ob_unmarshal(session, value, copy, &group, OB_HOLDER_TRACED) ? copy : nullptr;
}

int32_t OB_OBJECT_REMOTE::getFieldLvalue(uint32_t index, OBDATA** out) {
    COB_THIS* ctx = session;
    OB_OBJECT* alive = this; // calls that come in during the wait can destroy it
    ob_insert_weak_ref(ctx, this, &alive);
    Operation operation = {Operation::GET_PROPERTY, reference, index};
    *out = send(ctx, &operation) && alive ? keep_copy(index, operation.result) : nullptr;
    ob_clear_instance_ref_no_del(ctx, &alive);
    if (!*out)
        fail(ctx, errors::ole_access_failed, UNKNOWN);
    return *out != nullptr;
}

int32_t OB_OBJECT_REMOTE::getProperty(uint32_t index, OBDATA* out) {
    OBDATA* copy;
    *out = getFieldLvalue(index, &copy) ? *copy : ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    return copy ? KX_OK : KX_FAIL;
}

int32_t OB_OBJECT_REMOTE::setProperty(uint32_t index, OBDATA* value) {
    return store(index, std::nullopt, value);
}

bool ob_is_remote_instance(OB_OBJECT* instance) {
    return dynamic_cast<OB_OBJECT_REMOTE*>(instance);
}

bool ob_store_remote_item(const OB_REFPAK& packet, OBDATA* value) {
    return static_cast<OB_OBJECT_REMOTE*>(packet.instance)->store(packet.field, packet.item, value) >= 0;
}

int32_t OB_OBJECT_REMOTE::store(uint32_t field, std::optional<uint32_t> item, OBDATA* value) {
    COB_THIS* ctx = session;
    Operation operation = {
        .kind = Operation::SET_PROPERTY, .target = reference, .member = field, .item = item};
    const uint16_t group = ob_get_value_class_info(ctx, value).group;
    const bool done =
        ob_marshal(ctx, *value, group, &operation.arguments.emplace_back().value) && send(ctx, &operation);
    return done ? KX_OK : fail(ctx, errors::ole_access_failed, UNKNOWN);
}

void OB_OBJECT_REMOTE::markReferences() {
    for (const auto& [field, copy] : copies_)
        ob_mark_value_references(session, &copy);
}

// --- Calls -------------------------------------------------------------------------------------------------
// Once one is sent, the proxy may be gone.

namespace {

bool may_travel(COB_THIS* ctx, const OBDATA& argument) {
    if (!argument.is_object() || argument.is_null() || !argument.instance)
        return true;
    OB_GROUP* group;
    const uint16_t handle = ob_get_obinst_class(ctx, argument.instance, &group);
    return ob_is_rtinst_autoinstantiate(ctx, argument.instance) ||
           ob_is_an_ancestor(ctx, group, handle, ctx->sys_group, classes::nonvisualobject, nullptr);
}

bool marshal_arguments(COB_THIS* ctx, const RT_ARGUMENTS& given, bool posted, Operation* call) {
    for (uint32_t i = 0; i < given.count; ++i) {
        const OBDATA& argument = *rt_argument(given, i);
        const uint16_t group = rt_argument_group(given, i);
        auto& [value, by_reference] = call->arguments.emplace_back();
        // By name, all variables come as packets: the routine isn't known yet.
        by_reference = argument.is_packet() && !(posted && call->member == OB_BY_NAME);
        if (by_reference && posted) {
            rt_error(ctx, errors::reference_in_posted_call);
            return false;
        }
        if (!may_travel(ctx, argument)) {
            rt_error(ctx, errors::not_nonvisual);
            return false;
        }
        if (!(argument.is_packet() ? ob_marshal_variable(ctx, *argument.packet, &value)
                                   : ob_marshal(ctx, argument, group, &value)))
            return false;
    }
    return true;
}

bool assign_back(COB_THIS* ctx, const RT_ARGUMENTS& given, const Operation& call) {
    for (uint32_t i = 0; i < given.count; ++i) {
        if (ArrivedValue value(ctx); call.arguments[i].by_reference &&
                                     !(value.receive(call.arguments[i].value) &&
                                       ot_assign_ref_any(ctx, rt_argument(given, i)->packet, &value.cell)))
            return false;
    }
    return true;
}

// As the result of a call that has just come back, or else into `out`.
bool take_result(COB_THIS* ctx, const OB_MARSHALED& result, OBDATA* out) {
    OB_VALUE_SLOT slot;
    uint16_t group;
    if (!ob_unmarshal(ctx, result, &slot.node, &group, OB_HOLDER_WEAK)) {
        rtDataFree(ctx, &slot.node);
        return false;
    }
    const OBDATA value = slot.node;
    if (value.is_object())
        ob_clear_instance_ref_no_del(ctx, &slot.node.instance);
    slot.node = value;
    if (out) {
        *out = value;
        return true;
    }
    if (!ob_set_curr_rtinst_and_return(ctx, nullptr)) {
        rtDataFree(ctx, &slot.node);
        return false;
    }
    ot_set_return_from_slot(ctx, &slot, group);
    ob_unset_curr_rtinst_and_return(ctx);
    return true;
}

RT_ARGUMENTS given_arguments(COB_THIS* ctx, uint32_t count, OBDATA* arguments) {
    return arguments ? RT_ARGUMENTS{arguments, sizeof(OBDATA), count} : rt_stacked_arguments(ctx, count);
}

int32_t call(COB_THIS* ctx, Operation operation, uint32_t count, OBDATA* arguments, OBDATA* result) {
    const RT_ARGUMENTS given = given_arguments(ctx, count, arguments);
    const std::u16string name = operation.name;
    bool done = false;
    rt_nested(ctx, [&] {
        OuterException outer(ctx);
        const bool marshaled = marshal_arguments(ctx, given, false, &operation);
        ob_drop_arguments(ctx, given);
        if (marshaled && send(ctx, &operation)) {
            const CollectorPause pause(ctx);
            done = assign_back(ctx, given, operation) && take_result(ctx, operation.result, result);
        }
        if (!done)
            fail(ctx, errors::ole_call_failed, name.c_str());
        outer.restore();
    });
    return done ? KX_OK : KX_FAIL;
}

int32_t post(COB_THIS* ctx, Operation operation, uint32_t count, OBDATA* arguments) {
    const RT_ARGUMENTS given = given_arguments(ctx, count, arguments);
    const std::u16string name = operation.name;
    const bool marshaled = marshal_arguments(ctx, given, true, &operation);
    ob_drop_arguments(ctx, given);
    if (!marshaled || ob_post_operation(std::move(operation)) < 0)
        return fail(ctx, errors::ole_call_failed, name.c_str());
    rt_skip_call(ctx, OB_VOID);
    return KX_OK;
}

} // namespace

Operation OB_OBJECT_REMOTE::call_by_slot(uint32_t vtable_id) const {
    const char16_t* name =
        ob_get_routine_name(session, ob_class_key(class_->group->id, class_->handle), vtable_id);
    return {Operation::INVOKE, reference, vtable_id, name ? name : UNKNOWN};
}

Operation OB_OBJECT_REMOTE::call_by_name(uint32_t event, const char16_t* name) const {
    return {Operation::INVOKE, reference, OB_BY_NAME, name, event};
}

int32_t OB_OBJECT_REMOTE::invokeStatic(OB_RUNTIME_CLASS*, uint32_t vtable_id, uint32_t count,
                                       OBDATA* arguments, OBDATA* result) {
    return call(session, call_by_slot(vtable_id), count, arguments, result);
}

int32_t OB_OBJECT_REMOTE::invokeDynamic(OB_RUNTIME_CLASS*, uint32_t event, const char16_t* name,
                                        uint32_t count, OBDATA* arguments, OBDATA* result) {
    return call(session, call_by_name(event, name), count, arguments, result);
}

int32_t OB_OBJECT_REMOTE::invokeStaticAsync(OB_RUNTIME_CLASS*, uint32_t vtable_id, uint32_t count,
                                            OBDATA* arguments) {
    return post(session, call_by_slot(vtable_id), count, arguments);
}

int32_t OB_OBJECT_REMOTE::invokeDynamicAsync(OB_RUNTIME_CLASS*, uint32_t event, const char16_t* name,
                                             uint32_t count, OBDATA* arguments) {
    return post(session, call_by_name(event, name), count, arguments);
}
