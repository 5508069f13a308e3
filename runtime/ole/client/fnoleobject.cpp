// The functions of OLEObject and OLETxnObject, and the members that the compiler leaves to their servers.
#include "ole/client/fnoleobject.h"

#include "classes/queries/obclassinfo.h"
#include "core/arrays/obarray.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/client/kxoledispatcher.h"
#include "ole/floor/kxoledata.h"

namespace {

constexpr int16_t FAILED = -1;

Counted<KXROIDISPATCHER> own_dispatcher(COB_THIS* ctx) {
    return reinterpret_cast<KXROIDISPATCHER*>(
        ob_get_longptr_field(ctx, ctx->curr_instance, fields::omobject::dispatcher));
}

// A function fails when its object has no dispatcher.
uint32_t with_dispatcher(COB_THIS* ctx, const auto& run) {
    const Counted dispatcher = own_dispatcher(ctx);
    return dispatcher ? run(*dispatcher) : 0;
}

template <class Object>
Object* take_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field) {
    const uintptr_t object = ob_get_longptr_field(ctx, instance, field);
    ob_set_longptr_field(ctx, instance, field, 0);
    return reinterpret_cast<Object*>(object);
}

// --- Connecting --------------------------------------------------------------------------------------------

// The arguments are texts, and a null one is taken as empty.
uint32_t connect(COB_THIS* ctx, const char16_t* function,
                 int32_t (*open)(KXROIDISPATCHER*, const KXROI_CONNECTINFO&),
                 std::initializer_list<std::u16string_view KXROI_CONNECTINFO::*> parameters) {
    constexpr uint32_t NO_AUTOMATION = 0x20; // in `service_flags`
    if (ctx->service_flags & NO_AUTOMATION && fn_is_forbidden(ctx, function))
        return 1;
    FnArguments arguments(ctx);
    KXROI_CONNECTINFO request;
    for (const auto parameter : parameters)
        request.*parameter = arguments.next<FnNullable<FnText>>().value;
    return with_dispatcher(ctx, [&](KXROIDISPATCHER& dispatcher) {
        return fn_return(ctx, KXROI_CategoryOf(open(&dispatcher, request)));
    });
}

// --- Native pointers ---------------------------------------------------------------------------------------

// The question for an interface that nobody has can't be answered by a stand-in for a server that has gone.
bool is_alive(KX_UNKNOWN* object) {
    constexpr KX_GUID PROBE = {0xAC290FA1, 0xE35D, 0x11D1, {0x97, 0xBB, 0, 0x80, 0x5F, 0x8A, 0x48, 0x32}};
    const auto ask = [object](const KX_GUID& interface) {
        Counted<KX_UNKNOWN> answer;
        void** place = com_receive(answer);
        return com_guarded([&] { return object->QueryInterface(interface, place); });
    };
    const int32_t probed = object ? ask(PROBE) : E_POINTER;
    return (probed >= 0 || probed == E_NOINTERFACE) && ask(IID_IUnknown) >= 0;
}

// --- Members -----------------------------------------------------------------------------------------------

uint32_t error_of(int32_t code, uint32_t otherwise) {
    // clang-format off
    switch (code) {
    case roi::method_not_found: return errors::ole_function_not_found;
    case roi::argument_type: return errors::ole_argument_type;
    case roi::argument_count: return errors::ole_argument_count;
    case roi::get_not_found: case roi::put_not_found: return errors::ole_property_not_found;
    case roi::put_type: return errors::ole_property_type;
    case roi::get_index_count: case roi::put_index_count: return errors::ole_subscript_count;
    default: return otherwise;
    }
    // clang-format on
}

// It goes on for as long as the error event asks for another attempt.
uint32_t use_member(COB_THIS* ctx, const char16_t* name, uint32_t general_error, bool has_result,
                    const auto& attempt) {
    return with_dispatcher(ctx, [&](KXROIDISPATCHER& dispatcher) {
        KXROI_HANDLING handling = KXROI_RETRY;
        while (handling == KXROI_RETRY) {
            const int32_t code = attempt(dispatcher);
            if (ctx->pending_exception || (code && ctx->stop))
                return false;
            handling = code ? dispatcher.HandleRuntimeError(error_of(code, general_error), name, has_result)
                            : KXROI_HANDLED;
        }
        if (!has_result)
            ot_no_return_val(ctx);
        return handling == KXROI_HANDLED;
    });
}

// There are none when one of them is no number.
std::optional<std::vector<int32_t>> read_subscripts(COB_THIS* ctx, FnArguments& arguments) {
    const auto count = arguments.next<uint16_t>();
    const OB_NARRAY* array = arguments.next<OB_NARRAY*>();
    std::vector<int32_t> subscripts;
    for (uint32_t at = 0; at < count; ++at) {
        const FnValue value(ctx, array && at < array->used() ? ob_narray_cell(array, at) : nullptr);
        if (!value.is_number())
            return std::nullopt;
        subscripts.push_back(value.as<int32_t>());
    }
    return subscripts;
}

enum class Access { Get, Set };
uint32_t use_property(COB_THIS* ctx, Access access, bool has_subscripts) {
    FnArguments arguments(ctx);
    const char16_t* name = arguments.next<const char16_t*>();
    const auto subscripts = has_subscripts ? read_subscripts(ctx, arguments) : std::vector<int32_t>();
    const OBDATA* value = access == Access::Set ? ot_get_next_evaled_arg_no_convert(ctx) : nullptr;
    return use_member(
        ctx, name, errors::ole_access_failed, access == Access::Get, [&](KXROIDISPATCHER& dispatcher) {
            if (!subscripts)
                return roi::get_index_count;
            const KXROI_DISPATCHPROP request = {ctx, name, *subscripts, value};
            return access == Access::Get ? dispatcher.GetProperty(request) : dispatcher.SetProperty(request);
        });
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

uint32_t KXROI_Create_Object(COB_THIS* ctx, uint32_t) {
    if (KXROI_EnsureApplication())
        return 0;
    KXROI_GetThreadApplication()->AdoptMasterRuntime(ctx);
    if (!own_dispatcher(ctx)) {
        KXROIDISPATCHER* made = new KXOLEDISPATCHER(ctx, ctx->curr_instance);
        ob_set_longptr_field(ctx, ctx->curr_instance, fields::omobject::dispatcher,
                             reinterpret_cast<uintptr_t>(made));
    }
    ot_no_return_val(ctx);
    return 1;
}

uint32_t KXROI_Destroy_Object(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self) {
        const bool is_transactional = ob_get_obinst_system_class(ctx, self.instance) == classes::oletxnobject;
        const auto transaction = Counted<KX_UNKNOWN>::adopt(
            is_transactional ? take_field<ITransactionContextEx>(ctx, self.instance,
                                                                 fields::oletxnobject::transactioncontext)
                             : nullptr);
        KXROI_DispatcherDestroy(
            take_field<KXROIDISPATCHER>(ctx, self.instance, fields::omobject::dispatcher));
    });
}

// --- Connecting --------------------------------------------------------------------------------------------

using Request = KXROI_CONNECTINFO;

uint32_t KXROI_New_Object(COB_THIS* ctx, uint32_t) {
    const auto open = [](KXROIDISPATCHER* dispatcher, const Request& request) {
        return KXROI_DispatcherOpenNew(dispatcher, request.class_name.data());
    };
    return connect(ctx, u"ConnectToNewObject", open, {&Request::class_name});
}

uint32_t KXROI_Open_Object(COB_THIS* ctx, uint32_t) {
    return connect(ctx, u"ConnectToObject", KXROI_DispatcherOpen, {&Request::file, &Request::class_name});
}

uint32_t KXROI_New_RemoteObject(COB_THIS* ctx, uint32_t) {
    return connect(ctx, u"ConnectToNewRemoteObject", KXROI_DispatcherOpenNewRemote,
                   {&Request::host, &Request::class_name});
}

uint32_t KXROI_Open_RemoteObject(COB_THIS* ctx, uint32_t) {
    return connect(ctx, u"ConnectToRemoteObject", KXROI_DispatcherOpenRemote,
                   {&Request::host, &Request::file, &Request::class_name});
}

uint32_t KXROI_Clear_Object(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, KXROI_CategoryOf(KXROI_DispatcherClear(own_dispatcher(ctx).get())));
}

uint32_t KXROI_DispatchersysSetAutomationPointer(COB_THIS* ctx, uint32_t) {
    return with_dispatcher(ctx, [=](KXROIDISPATCHER& dispatcher) {
        const FnValue other(ctx, ot_get_next_evaled_arg_no_convert(ctx));
        return fn_return<int16_t>(ctx, dispatcher.SetAutomationPointer(ctx, other.cell()) ? FAILED : 0);
    });
}

uint32_t KXROI_IsAlive(COB_THIS* ctx, uint32_t) {
    const Counted dispatcher = own_dispatcher(ctx);
    return fn_return(ctx, dispatcher && is_alive(dispatcher->GetNativePointer().get()));
}

// --- Settings ----------------------------------------------------------------------------------------------

uint32_t KXROI_DispatchersysSetAutomationTimeOut(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](int32_t milliseconds) -> int16_t {
        KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData();
        if (data)
            data->SetAutomationTimeOut(milliseconds);
        return data ? 0 : FAILED;
    });
}

uint32_t KXROI_DispatchersysSetLocale(COB_THIS* ctx, uint32_t) {
    return with_dispatcher(ctx, [=](KXROIDISPATCHER& dispatcher) {
        return fn_call(ctx, [&](uint32_t language, std::optional<uint16_t> sort_order) -> int16_t {
            dispatcher.SetLocale(language, sort_order.value_or(0));
            return 0;
        });
    });
}

// The references that the thread's scripts have been given, by the numbers that they got for them: the
// address in a LONGPTR, and a token in a LONG. No other number is ever taken for an object.
static thread_local std::unordered_multimap<intptr_t, KX_UNKNOWN*> native_pointers;
static thread_local int32_t last_token = 0;

int16_t FN_OleHandOutPointer(Counted<KX_UNKNOWN> object, const FnRef& variable) {
    if (!object)
        return FAILED;
    last_token = last_token % INT32_MAX + 1;
    const bool is_wide = variable.value().type() == OB_HANDLE;
    const intptr_t number = is_wide ? reinterpret_cast<intptr_t>(object.get()) : last_token;
    if (!variable.set(FnLongPtr(number)))
        return FAILED;
    native_pointers.emplace(number, object.detach());
    return 0;
}

int16_t FN_OleTakeBackPointer(FnRef variable) {
    const auto number = static_cast<intptr_t>(variable.value().as<FnLongPtr>());
    const auto found = native_pointers.find(number);
    if (found == native_pointers.end())
        return number ? FAILED : 0;
    const auto object = Counted<KX_UNKNOWN>::adopt(found->second);
    native_pointers.erase(found);
    variable.set(FnLongPtr(0));
    return 0;
}

uint32_t KXROI_DispatchersysGetNativePointer(COB_THIS* ctx, uint32_t) {
    return with_dispatcher(ctx, [=](KXROIDISPATCHER& dispatcher) {
        return fn_call(ctx, [&](FnRef variable) {
            return FN_OleHandOutPointer(dispatcher.GetNativePointer(), variable);
        });
    });
}

uint32_t KXROI_DispatchersysReleaseNativePointer(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, FN_OleTakeBackPointer);
}

// --- Members -----------------------------------------------------------------------------------------------

uint32_t KXROI_Get_Property(COB_THIS* ctx, uint32_t) {
    return use_property(ctx, Access::Get, false);
}

uint32_t KXROI_Set_Property(COB_THIS* ctx, uint32_t) {
    return use_property(ctx, Access::Set, false);
}

uint32_t KXROI_Get_Property_Item(COB_THIS* ctx, uint32_t) {
    return use_property(ctx, Access::Get, true);
}

uint32_t KXROI_Set_Property_Item(COB_THIS* ctx, uint32_t) {
    return use_property(ctx, Access::Set, true);
}

uint32_t KXROI_Invoke_Method(COB_THIS* ctx, uint32_t) {
    FnArguments arguments(ctx);
    const KXROI_DISPATCHCALL request = {ctx, arguments.next<const char16_t*>(), arguments.next<uint16_t>(),
                                        arguments.next<OB_NARRAY*>()};
    return use_member(ctx, request.name, errors::ole_call_failed, true,
                      [&](KXROIDISPATCHER& dispatcher) { return dispatcher.CallMethod(request); });
}
