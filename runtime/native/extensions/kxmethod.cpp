// The routines of classes that a module implements.
#include "h/kxmethod.h"

#include "classes/calls/obcallarg.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttry.h"
#include "native/extensions/kxnativecall.h"
#include "native/extensions/kxtext.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "numbers/slots.h"

// --- Arguments and results ---------------------------------------------------------------------------------

KXCallRecord kx_receive_arguments(CKX_Arguments& list, const RT_ROUTINE& routine,
                                  const RT_ARGUMENTS& arguments) {
    constexpr OB_ARGUMENT IN_A_LIST = {OB_NO_CONST, 0, OB_ANY, 0};
    const OB_PROTOTYPE& prototype = routine.prototype();
    const OB_ARGUMENT* parameters = ob_proto_arguments(routine.group, &prototype);
    for (uint32_t i = 0; i < arguments.count; ++i) {
        const bool is_declared =
            i < prototype.argument_count() && parameters[i].passing() != OB_VARIABLE_LIST;
        CKX_DataValue* value = list.append();
        if (!value || !value->receive(routine.group, is_declared ? parameters[i] : IN_A_LIST,
                                      rt_argument(arguments, i)))
            return {};
    }
    return list.record_for(routine.group, prototype);
}

// The result's class is read in the current group.
void kx_return_result(COB_THIS* ctx, const RT_ROUTINE& routine, CKX_DataValue& result) {
    if (routine.prototype().return_type == OB_VOID)
        return;
    OB_GROUP* const callers = std::exchange(ctx->curr_group, routine.group);
    ot_set_return_val(ctx, &result.node());
    ctx->curr_group = callers;
}

ObVexaDll* ob_get_vexa_class(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const RT_ROUTINE& routine) {
    if (routine.prototype().kind() != OB_ROUTINE_NATIVE)
        return nullptr;
    ObVexaDll* module =
        kx_extension_state(ctx).modules.getModule(ob_proto_library(routine.group, &routine.prototype()));
    if (module && !type->extension_class.load(std::memory_order_relaxed))
        type->extension_class = routine.type;
    return module;
}

namespace {

// One routine of a module's class, about to be called.
class OBExtensionNativeMethod {
public:
    OBExtensionNativeMethod(COB_THIS* ctx, const RT_ROUTINE& routine, ObVexaDll& module, OB_OBJECT* instance)
        : ctx_(ctx), routine_(routine), module_(module), instance_(instance) {}

    int32_t run(const RT_ARGUMENTS& arguments) {
        const bool is_event = instance_ && routine_.prototype().is_event();
        if (is_event && routine_.vtable_id == slots::korvobject::on_create)
            return create();
        if (is_event && routine_.vtable_id == slots::korvobject::on_destroy)
            return destroy();
        invoke(arguments);
        return KX_OK;
    }

    int32_t CreateObject() {
        if (instance_->underlying_object)
            return KX_OK;
        const auto entry = is_a(classes::userobject) ? module_.create_visual : module_.create_non_visual;
        if (!entry)
            return KX_FAIL;
        const KXModuleText name(class_name(), module_.is_unicode);
        const WeakHolder instance(instance_);
        IKX_NativeObject* object = nullptr;
        kxResult result = KXNI_E_CALL_FAILED;
        const bool returned = visit(u"OBExtensionNativeMethod::CreateObject", [&](IKX_Session* session) {
            result = entry(session, instance_, name.text(), &object);
        });
        if (!returned)
            raiseError(errors::native_object_not_created);
        if (result < 0 || !object)
            return KX_FAIL;
        if (!instance) {
            DestroyObject(object);
            return KX_FAIL;
        }
        instance->underlying_object = object;
        return KX_OK;
    }

private:
    uint16_t handle() const { return routine_.type->decl->handle; }
    const char16_t* class_name() const { return ob_declared_name(routine_.group, handle()); }
    bool is_a(uint16_t system_class) const {
        return ob_is_an_ancestor(ctx_, routine_.group, handle(), ctx_->sys_group, system_class, nullptr);
    }

    void raiseError(uint32_t message) const {
        rt_throw_extension_error(ctx_, message, module_.name.c_str(), class_name(), routine_.name());
    }

    bool visit(const char16_t* operation, const auto& body) const {
        OBNativeMethod method(ctx_, module_.is_unicode);
        method.group = routine_.group;
        const bool returned = method.run(operation, body);
        method.finish();
        return returned;
    }

    // Runs the ancestor's version of the create or destroy event. Where that is the system's, which tells no
    // script, a nonvisual object gets the event that scripts know. Visual ones get it from their window.
    void run_inherited(const char16_t* event_for_scripts) const {
        OB_RUNTIME_CLASS* ancestor = ob_get_runtime_class(ctx_, routine_.group, handle())->ancestor;
        RT_ROUTINE inherited;
        if (!ancestor || !rt_routine_in_slot(ctx_, ancestor, routine_.vtable_id, &inherited))
            return;
        const bool tells = inherited.group == ctx_->sys_group && is_a(classes::nonvisualobject);
        const bool is_destroy = routine_.vtable_id == slots::korvobject::on_destroy;
        const WeakHolder instance(instance_);
        const auto tell = [&] {
            if (tells && instance && instance->underlying_object)
                instance->invokeDynamic(nullptr, OB_CALL_OPTIONAL, event_for_scripts, 0, nullptr, nullptr);
        };
        if (is_destroy)
            tell();
        ancestor->invokeStatic(ctx_, instance_, routine_.vtable_id, 0, nullptr, nullptr);
        if (!is_destroy)
            tell();
    }

    int32_t create() {
        module_.attachSession(ctx_);
        const int32_t result = CreateObject();
        if (result >= 0)
            run_inherited(u"constructor");
        return result;
    }

    // An object whose method or window procedure is still running ends when the outermost of them has
    // returned.
    int32_t destroy() {
        run_inherited(u"destructor");
        auto* object = static_cast<IKX_NativeObject*>(std::exchange(instance_->underlying_object, nullptr));
        if (!object)
            return KX_OK;
        OBNativeMethod* running = nullptr;
        for (OBNativeMethod* method = ctx_->extensions->method; method; method = method->outer) {
            if (method->object == object)
                running = method;
        }
        if (!running) {
            DestroyObject(object);
            return KX_OK;
        }
        running->ends_object = true;
        running->group = routine_.group;
        return KX_OK;
    }

    void DestroyObject(IKX_NativeObject* object) const {
        if (!kx_end_native_object(ctx_, routine_.group, object))
            raiseError(errors::native_object_not_destroyed);
    }

    void invoke(const RT_ARGUMENTS& arguments) const {
        const bool is_global =
            !instance_ || (!instance_->underlying_object && is_a(classes::function_object));
        const KXModuleText name(is_global ? routine_.name() : u"", module_.is_unicode);
        OBNativeMethod method(ctx_, module_.is_unicode);
        if (!is_global)
            method.object = static_cast<IKX_NativeObject*>(instance_->underlying_object);
        const auto call = [&](IKX_Session* session, KXCallRecord* record) {
            if (method.object)
                return method.object->Invoke(session, instance_,
                                             routine_.prototype().routine & ~OB_ROUTINE_MARK, record);
            return is_global && module_.invoke_global ? module_.invoke_global(session, name.text(), record)
                                                      : KXNI_E_CALL_FAILED;
        };
        const bool succeeded = kx_invoke_native(ctx_, method, routine_, arguments, call);
        if (method.ends_object)
            DestroyObject(method.object);
        if (!succeeded)
            raiseError(errors::native_call_failed);
    }

    COB_THIS* const ctx_;
    const RT_ROUTINE& routine_;
    ObVexaDll& module_;
    OB_OBJECT* const instance_;
};

ObVexaDll* module_of(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* own = instance ? ob_get_obinst_class_ref(ctx, instance) : nullptr;
    return ob_get_vexa_class(ctx, own ? own : routine.called, routine);
}

// The message names the module, since its user can only help himself with that.
void raise_not_loaded(COB_THIS* ctx, const RT_ROUTINE& routine) {
    const char16_t* module = ob_proto_library(routine.group, &routine.prototype());
    rt_throw_extension_error(ctx, errors::native_library_not_loaded, module,
                             ob_declared_name(routine.group, routine.type->decl->handle), routine.name());
    const std::u16string text =
        kx_message(errors::native_library_not_loaded) + (u": " + std::u16string(module));
    if (ctx->pending_exception)
        ob_set_ptr_field(ctx, ctx->pending_exception, fields::runtimeerror::text,
                         ob_dup_string(ctx, text.c_str()));
}

} // namespace

int32_t ob_call_native_method(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                              const RT_ARGUMENTS& arguments) {
    if (ObVexaDll* module = module_of(ctx, routine, instance))
        return OBExtensionNativeMethod(ctx, routine, *module, instance).run(arguments);
    if (!routine.prototype().is_event())
        return OB_NO_ROUTINE;
    // A build looks at objects whose module may not be there yet.
    if (routine.vtable_id != slots::korvobject::on_create || ctx->build_names)
        return OB_NO_SCRIPT;
    raise_not_loaded(ctx, routine);
    return KX_FAIL;
}

std::optional<RT_ROUTINE> kx_native_create_event(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    for (RT_ROUTINE create; type && rt_routine_in_slot(ctx, type, slots::korvobject::on_create, &create);
         type = type->ancestor) {
        if (create.prototype().kind() == OB_ROUTINE_NATIVE)
            return create;
    }
    return std::nullopt;
}

int32_t ob_create_native_object(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance) {
    const std::optional<RT_ROUTINE> create = kx_native_create_event(ctx, type);
    ObVexaDll* module = create ? ob_get_vexa_class(ctx, type, *create) : nullptr;
    return module ? OBExtensionNativeMethod(ctx, *create, *module, instance).CreateObject() : KX_FAIL;
}

int32_t obVexaNormalBody(COB_THIS* ctx, uint32_t count, OB_GROUP* group, uint16_t handle, uint32_t,
                         uint32_t prototype) {
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    OB_PROTO_ENTRY* entry = ob_class_prototype(type, prototype);
    if (!entry)
        return KX_FAIL;
    const RT_ROUTINE routine = {ob_get_runtime_class(ctx, group, handle), entry->prototype->vtable_id, group,
                                type, entry};
    RT_ARGUMENTS arguments = ctx->args;
    arguments.count = std::min(count, arguments.count);
    ObVexaDll* module = routine.called ? module_of(ctx, routine, ctx->curr_instance) : nullptr;
    return module ? OBExtensionNativeMethod(ctx, routine, *module, ctx->curr_instance).run(arguments)
                  : KX_FAIL;
}
