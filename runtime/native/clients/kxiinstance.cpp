// Instance objects, through which outside code drives a script object by the names or ids of its members, and
// the exception objects that tell why a call failed.
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "native/clients/kximembers.h"
#include "native/values/kxiruntime.h"
#include "native/values/kxiutilities.h"
#include "numbers/classes.h"
#include "ole/results/kxado.h"
#include "shr/text/shr_format.h"

#include <mutex>

namespace {

// --- Exceptions --------------------------------------------------------------------------------------------

class KXIExceptionImpl final : public KXIObject<KXIException> {
public:
    explicit KXIExceptionImpl(KXIString* message) : message_(message) {
        if (!message)
            CreateKXIString(nullptr, message_.receive());
    }

    KXRESULT GetMessage(KXIString** in_out) override {
        if (in_out && *in_out)
            (*in_out)->Release();
        return kxi_give(in_out, message_.get());
    }
    KXRESULT SetMessage(KXIString* message) override {
        if (!message)
            return KXRESULT_FAIL;
        message_ = message;
        return KXRESULT_OK;
    }
    KXRESULT Copy(KXIException** out) override { return CreateKXIException(message_.get(), out); }

private:
    Counted<KXIString> message_;
};

void publish_error(const RT_ERROR_STRUCT& error) {
    const char16_t* text = error.text.empty() ? u"Unknown Signaled By Component" : error.text.c_str();
    kxi_set_error_info(text + shr_format(u" : %d :", static_cast<uint16_t>(error.number)),
                       u"Korvex Generated Component");
}

// --- Invocations -------------------------------------------------------------------------------------------

constexpr char16_t UNEXPECTED_ERROR[] = u"Unexpected error executing method";

// What the caller of a method gives, and where he wants the outcome.
struct Invocation {
    KXIArgument* const* arguments;
    uint32_t count;
    KXIValue** result;
    KXIException** exception;
    uint32_t* failing_argument;

    KXRESULT fail(const char16_t* reason) const {
        Counted<KXIString> message;
        CreateKXIString(reason, message.receive());
        CreateKXIException(message.get(), exception);
        return KXRESULT_FAIL;
    }
};

// The cells with which a routine is called: packets for what is passed by reference, copies of the rest. A
// packet also tells the class of a value that can't do so itself, and the routine gets a copy of that.
class CallArguments {
public:
    CallArguments(COB_THIS* ctx, uint32_t count) : ctx_(ctx) { cells_.reserve(count); }

    bool add(KXIValue* value, KXIPassing mode) {
        const bool by_reference = mode == KXIPassing::ByReference;
        OBDATA* const source = kxi_cell_of(value, ctx_, by_reference);
        if (!source)
            return false;
        // The cell may become a holder, and so must be filled where it will stay.
        OBDATA& cell = cells_.emplace_back();
        const bool as_packet = by_reference || kxi_is_told_by_type(*source);
        const uint16_t group = ob_get_value_class_info(ctx_, source, source->slot.group).group;
        if (!(as_packet ? rtReferenceArgCreate(ctx_, &cell, source, group)
                        : rtDataCopy(ctx_, &cell, source, true))) {
            cells_.pop_back();
            return false;
        }
        sources_.push_back({value, as_packet ? source : nullptr, by_reference});
        return true;
    }

    bool add(KXIArgument* argument) {
        Counted<KXIValue> value;
        KXIPassing mode;
        return argument && argument->GetValue(value.receive()) >= 0 && argument->GetPassingMode(&mode) >= 0 &&
               add(value.get(), mode);
    }

    uint32_t call(OB_OBJECT* instance, const std::u16string& routine) {
        const RT_CALL call = {0, instance, true};
        return rtRoutineExecByName(ctx_, routine.c_str(), &call, cells_.data(),
                                   static_cast<uint32_t>(cells_.size()), 0, 1);
    }

    // This and the next can run destructor events.
    void end() {
        for (size_t i = cells_.size(); i-- > 0;) {
            if (OBDATA* variable = sources_[i].variable) {
                rtReferenceArgFree(ctx_, &cells_[i]);
                KXICell::makeRoots(*variable);
            } else {
                rtDataFree(ctx_, &cells_[i]);
            }
        }
    }

    void consume_values() {
        for (const Source& source : sources_) {
            if (!source.by_reference)
                source.value->SetToNull(1);
        }
    }

private:
    struct Source {
        Counted<KXIValue> value;
        OBDATA* variable; // It is the value's own cell when a packet leads there.
        bool by_reference;
    };

    COB_THIS* const ctx_;
    std::vector<OBDATA> cells_;
    std::vector<Source> sources_;
};

// --- Instances ---------------------------------------------------------------------------------------------

class KXIInstanceImpl final : public KXIObject<KXIInstance, KXIInstanceRuntime> {
public:
    explicit KXIInstanceImpl(const KXIRuntimeLink& link)
        : cell_(link, ob_node(uint64_t{0}, OB_NEW_POINTER, classes::korvobject)) {}

    // `provide` gives the instance to hold, or null.
    template <class Interface>
    static KXRESULT create(const KXIRuntimeLink& link, Interface** out, const auto& provide) {
        const Counted object(new KXIInstanceImpl(link));
        const bool held = link.context() && object->run([&] {
            OB_OBJECT* instance = provide(link.context());
            return instance && object->cell_.assign(ob_node(instance, OB_NEW_POINTER, classes::korvobject));
        });
        return kxi_give(out, held ? object.get() : nullptr);
    }

    // An instance of an autoinstantiated class is a value, which is copied wherever it goes.
    template <class Interface>
    static KXRESULT wrap(OB_OBJECT* instance, const KXIRuntimeLink& link, Interface** out) {
        return create(link, out, [&](COB_THIS* ctx) {
            return instance && ob_is_rtinst_autoinstantiate(ctx, instance) ? ob_copy_rtinst(ctx, instance)
                                                                           : instance;
        });
    }

    KXRESULT QueryInterface(const KXIID& id, void** out) override;

    KXRESULT GetPropertyByName(KXIString* name, KXIValue** out) override { return get(member(name), out); }
    KXRESULT SetPropertyByName(KXIString* name, KXIValue* value) override { return set(member(name), value); }
    KXRESULT GetPropertyById(uint32_t id, KXIValue** out) override { return get(member(id), out); }
    KXRESULT SetPropertyById(uint32_t id, KXIValue* value) override { return set(member(id), value); }

    KXRESULT InvokeByName(KXIString* name, KXIArgument* const* arguments, uint32_t count, KXIValue** result,
                          KXIException** exception, uint32_t* failing_argument) override {
        return invoke(member(name),
                      kxi_text_of(name) ? u"No method for member name" : u"Badly formed member name value",
                      {arguments, count, result, exception, failing_argument});
    }
    KXRESULT InvokeById(uint32_t id, KXIArgument* const* arguments, uint32_t count, KXIValue** result,
                        KXIException** exception, uint32_t* failing_argument) override {
        return invoke(member(id), u"No method for the member id",
                      {arguments, count, result, exception, failing_argument});
    }

    KXRESULT BeginCall() override;
    KXRESULT EndCall() override;
    KXRESULT GetIdsOfNames(KXIString* const* names, uint32_t count, uint32_t* ids) override;
    KXRESULT GetSession(KXISession** out) override { return kxi_give(out, link().session()); }
    KXRESULT GetInfo(void** out) override { return kxi_put(out, nullptr); }
    KXRESULT GetContext(KXIContext** out) override { return link().session()->GetContext(out); }
    KXRESULT Copy(KXIInstance** out) override { return wrap(instance(), link(), out); }

    KXRESULT IsSameInstance(OB_OBJECT* other, KXBOOL* out) override {
        return instance() ? kxi_put(out, other == instance()) : kxi_refuse(out);
    }
    KXRESULT GetInstance(OB_OBJECT** out) override { return kxi_put(out, instance()); }

private:
    const KXIRuntimeLink& link() const { return cell_.link(); }
    COB_THIS* context() const { return link().context(); }
    OB_OBJECT* instance() { return context() ? cell_.get()->instance : nullptr; }
    OB_GROUP* class_group() { return ob_get_obinst_class_ref(context(), instance())->group; }

    const KXIMemberTable* members();
    const KXIMember* member(uint32_t id) { return members() ? members()->find(id) : nullptr; }
    const KXIMember* member(KXIString* name) {
        const char16_t* text = kxi_text_of(name);
        return text && members() ? members()->find(text) : nullptr;
    }

    KXRESULT get(const KXIMember* property, KXIValue** out);
    KXRESULT set(const KXIMember* property, KXIValue* value);
    bool store_told_by_type(uint32_t field, OBDATA value);
    KXRESULT invoke(const KXIMember* method, const char16_t* reason_without, const Invocation& invocation);
    const char16_t* call_method(const KXIMember& method, const Invocation& invocation,
                                Counted<KXIValue>* result);
    Counted<KXIValue> take_result();

    // The work fails when it answers false or meets a run-time error.
    bool run(const auto& work) {
        const std::lock_guard guard(lock_);
        bool done = false;
        const std::optional<RT_ERROR_STRUCT> error = KXICall::run(context(), [&] { done = work(); });
        if (error)
            publish_error(*error);
        return done && !error;
    }

    KXICell cell_;
    std::optional<KXIMemberTable> members_;
    std::recursive_mutex lock_;
};

KXRESULT KXIInstanceImpl::QueryInterface(const KXIID& id, void** out) {
    if (out && id == IID_KXIRecordsetDispatch && instance()) {
        const uint16_t system_class = ob_get_obinst_system_class(context(), instance());
        if (system_class == classes::resultset || system_class == classes::adoresultset) {
            IDispatch* records = nullptr;
            run([&] { return KXADO_GetObInstRecordsetDispatch(context(), instance(), &records) >= 0; });
            *out = records;
            if (records)
                return KXRESULT_OK;
        }
    }
    return KXIObject::QueryInterface(id, out);
}

// There is no table once the instance is gone.
const KXIMemberTable* KXIInstanceImpl::members() {
    const std::lock_guard guard(lock_);
    if (instance() && !members_)
        KXICall::run(context(), [&] { members_.emplace(context(), instance()); });
    return instance() ? &*members_ : nullptr;
}

KXRESULT KXIInstanceImpl::BeginCall() {
    if (!context())
        return KXRESULT_FAIL;
    ++context()->call_depth;
    return KXRESULT_OK;
}

KXRESULT KXIInstanceImpl::EndCall() {
    if (!context())
        return KXRESULT_FAIL;
    const ContextScope scope(context());
    rt_leave_level(context());
    return KXRESULT_OK;
}

KXRESULT KXIInstanceImpl::GetIdsOfNames(KXIString* const* names, uint32_t count, uint32_t* ids) {
    constexpr uint32_t ARGUMENT_ID_OFFSET = 2;
    const KXIMember* named = names && count && ids ? member(names[0]) : nullptr;
    if (!named)
        return KXRESULT_FAIL;
    ids[0] = named->id;
    for (uint32_t position = 1; position < count; ++position)
        ids[position] = position + ARGUMENT_ID_OFFSET;
    return KXRESULT_OK;
}

KXRESULT KXIInstanceImpl::get(const KXIMember* property, KXIValue** out) {
    if (!out || !property || property->property == KXIMember::Property::None)
        return kxi_refuse(out);
    Counted<KXIValue> value;
    const bool read = run([&] {
        if (property->property == KXIMember::Property::Field) {
            const OBDATA* field = ob_get_field_data(context(), instance(), property->field());
            return field && kxi_give_value(value.receive(), *field, class_group()->id, link()) >= 0;
        }
        if (property->getter.empty() ||
            CallArguments(context(), 0).call(instance(), property->getter) != RT_RAN)
            return false;
        value = take_result();
        return true;
    });
    return kxi_give(out, read ? value.get() : nullptr);
}

KXRESULT KXIInstanceImpl::set(const KXIMember* property, KXIValue* value) {
    const OBDATA* source = property ? kxi_cell_of(value, context()) : nullptr;
    if (!source || property->property == KXIMember::Property::None)
        return KXRESULT_FAIL;
    const auto store_in_field = [&] {
        if (kxi_is_told_by_type(*source))
            return store_told_by_type(property->field(), *source);
        OBDATA copy;
        const bool stored = rtDataCopy(context(), &copy, source, true) &&
                            ob_set_field_checked(context(), instance(), property->field(), &copy) >= 0;
        rtDataFree(context(), &copy);
        return stored;
    };
    const auto call_setter = [&] {
        CallArguments arguments(context(), 1);
        const bool called = arguments.add(value, KXIPassing::ByValue) &&
                            arguments.call(instance(), property->setter) == RT_RAN;
        rtReturnValFree(context());
        arguments.end();
        return called;
    };
    const bool done = property->property == KXIMember::Property::Field
                          ? run(store_in_field)
                          : property->setter.empty() || run(call_setter);
    return done ? KXRESULT_OK : KXRESULT_FAIL;
}

// A null reference fits every variable for instances.
bool KXIInstanceImpl::store_told_by_type(uint32_t field, OBDATA value) {
    const OBDATA* variable = ob_get_field_data(context(), instance(), field);
    const auto is_same_enumeration = [&] {
        OB_GROUP* group = ob_group_data(context(), value.slot.group);
        return ob_names_class(variable->type) &&
               ob_classes_match(context(), class_group(), variable->type, group, value.type) == 1;
    };
    const bool fits = variable && (ot_is_any(variable) ||
                                   (value.is_object() ? variable->is_object() : is_same_enumeration()));
    return fits && instance()->setProperty(field, &value) >= 0;
}

KXRESULT KXIInstanceImpl::invoke(const KXIMember* method, const char16_t* reason_without,
                                 const Invocation& invocation) {
    kxi_refuse(invocation.result);
    kxi_refuse(invocation.exception);
    if (!members())
        return invocation.fail(u"Build symbol table failed");
    if (!method)
        return invocation.fail(reason_without);
    if (!method->is_method || (invocation.count && !invocation.arguments))
        return KXRESULT_FAIL;

    Counted<KXIValue> result;
    const char16_t* reason = nullptr;
    const bool succeeded = run([&] {
        reason = call_method(*method, invocation, &result);
        return !reason;
    });
    if (!succeeded)
        return invocation.fail(reason ? reason : UNEXPECTED_ERROR);
    kxi_give(invocation.result, result.get());
    return KXRESULT_OK;
}

// The result is the reason of a failure, else null.
const char16_t* KXIInstanceImpl::call_method(const KXIMember& method, const Invocation& invocation,
                                             Counted<KXIValue>* result) {
    CallArguments arguments(context(), invocation.count);
    for (uint32_t index = 0; index < invocation.count; ++index) {
        if (!arguments.add(invocation.arguments[index])) {
            arguments.end();
            kxi_put(invocation.failing_argument, index);
            return u"Argument conversion failed";
        }
    }
    const uint32_t outcome = arguments.call(instance(), method.name);
    if (outcome == RT_RAN)
        *result = take_result();
    arguments.end();
    arguments.consume_values();
    if (outcome == RT_NOT_OPENED || outcome == RT_UNFIT_ARGUMENTS)
        return u"No matching method";
    return outcome == RT_RAN ? nullptr : UNEXPECTED_ERROR;
}

// There is none after a subroutine.
Counted<KXIValue> KXIInstanceImpl::take_result() {
    Counted<KXIValue> value;
    if (const OB_VALUE_SLOT* slot = rtReturnValGet(context()); slot && slot->node.type != OB_VOID)
        kxi_give_value(value.receive(), slot->node, slot->node.slot.group, link());
    rtReturnValFree(context());
    return value;
}

} // namespace

// --- Factories ---------------------------------------------------------------------------------------------

KXRESULT CreateKXIInstanceByName(KXIString* class_name, KXISession* session, KXIInstance** out) {
    const char16_t* name = kxi_text_of(class_name);
    if (!name || !out)
        return kxi_refuse(out);
    return KXIInstanceImpl::create(KXIRuntimeLink(session), out,
                                   [&](COB_THIS* ctx) { return ob_create_by_name(ctx, name); });
}

KXRESULT CreateKXIInstanceByID(OB_OBJECT* instance, KXISession* session, KXIInstance** out) {
    return KXIInstanceImpl::wrap(instance, KXIRuntimeLink(session), out);
}

KXRESULT CreateKXIInstanceRuntime(OB_OBJECT* instance, KXISession* session, KXIInstanceRuntime** out) {
    return KXIInstanceImpl::wrap(instance, KXIRuntimeLink(session), out);
}

KXRESULT CreateKXIException(KXIString* message, KXIException** out) {
    return kxi_create<KXIExceptionImpl>(out, message);
}
