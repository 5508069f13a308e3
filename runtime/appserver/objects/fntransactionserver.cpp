// The classes `transactionserver` and `errorlogging`, through which a component reaches the server that hosts
// it. Outside a server each function gives its neutral value.
#include "appserver/connections/zephomes.h"
#include "classes/instances/obcreate.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "host/services/observices.h"
#include "native/extensions/kxstate.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/client/kxroidsp.h"
#include "shr/services/shr_service.h"

namespace {

constexpr int16_t FAILED = -1;

template <class Service>
uint32_t tell(COB_THIS* ctx, bool (Service::*question)()) {
    Service* service = shr_get_component_service<Service>();
    return fn_return(ctx, service && (service->*question)());
}

uint32_t vote(COB_THIS* ctx, bool (ShrTransactionService::*cast)()) {
    auto* service = shr_get_component_service<ShrTransactionService>();
    return fn_return(ctx, service && (service->*cast)() ? int16_t{1} : FAILED);
}

uint32_t change_identity(COB_THIS* ctx, int32_t (ShrSecurityService::*change)()) {
    auto* service = shr_get_component_service<ShrSecurityService>();
    return fn_return(ctx, service ? static_cast<int16_t>((service->*change)()) : FAILED);
}

// --- Other components --------------------------------------------------------------------------------------

// The first argument is the variable that gets the object. It counts as null while its value is.
class Receiver {
public:
    explicit Receiver(COB_THIS* ctx) : ctx_(ctx), variable_(ot_arg_packet(ot_get_next_lvalue_arg(ctx))) {
        if (variable_)
            class_name = OB_FOREIGN_CLASS(ctx, ob_class_key(variable_->group, variable_->type)).name();
    }

    bool is_null() const { return !variable_ || FnRef(ctx_, variable_).value().is_null(); }

    // `make` gives the result, and perhaps an object.
    int32_t receive(const auto& make) const {
        OB_OBJECT* made = nullptr;
        const int32_t result = make(&made);
        RootHolder object = made;
        const bool is_refused = made && !ot_assign_ref_obinst(ctx_, variable_, made, 0, classes::korvobject);
        object.release(ctx_);
        return is_refused ? FAILED : result;
    }

    std::u16string class_name;

private:
    COB_THIS* const ctx_;
    OB_REFPAK* const variable_;
};

IKX_Session* native_session(COB_THIS* ctx) {
    return ctx->extensions ? ctx->extensions->session : nullptr;
}

int32_t connect_automation_object(COB_THIS* ctx, const std::u16string& program_id, OB_OBJECT** out) {
    *out = ob_create_by_name(ctx, u"OleObject");
    KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, *out);
    if (dispatcher && KXROI_DispatcherOpenNew(dispatcher, program_id.c_str()) == 0)
        return 0;
    ob_destroy_obinst(ctx, std::exchange(*out, nullptr));
    return FAILED;
}

// It ends with the "/", and is empty unless the host tells the component's name.
std::u16string own_package(COB_THIS* ctx) {
    OB_OBJECT* made = nullptr;
    if (!ctx->host_context || ctx->host_context->GetService(ctx, u"Keyword", nullptr, &made) < 0)
        return u"";
    RootHolder service = made;
    auto* keywords = ob_service_interface<OB_ICONTEXTKEYWORD>(ctx, made, fields::contextkeyword::interface);
    OB_NARRAY* values = nullptr;
    std::u16string name;
    if (keywords && keywords->GetContextKeywords(ctx, u"com.vantrel.zephra.component.name", &values) >= 0 &&
        values) {
        name = FnValue(ctx, values->used() ? ob_narray_cell(values, 0) : nullptr).as<FnText>();
        ob_free_array_nodes(ctx, values);
    }
    service.release(ctx);
    const size_t slash = name.find(u'/');
    return slash == name.npos ? name : name.substr(0, slash + 1);
}

} // namespace

uint32_t fn_txnservice_create_instance(COB_THIS* ctx, uint32_t) {
    const Receiver variable(ctx);
    FnArguments arguments(ctx);
    const std::u16string component(arguments.next<FnText>());
    const bool is_null = variable.is_null() || arguments.met_null();
    auto* security = shr_get_component_service<ShrSecurityService>();
    const int32_t host = security ? security->state() : 0;
    OB_LOCAL_SESSION* session = ob_get_local_session(ctx);
    if (host <= 0 || is_null || !session)
        return fn_return(ctx, int32_t{FAILED}, is_null);
    return fn_return(ctx, variable.receive([&](OB_OBJECT** out) -> int32_t {
        if (host == SHR_HOST_APPLICATION_SERVER)
            return obZepInServerCreateInstance(*session, component, variable.class_name, out) < 0 ? FAILED
                                                                                                  : 0;
        return host == SHR_HOST_AUTOMATION_SERVER
                   ? connect_automation_object(ctx, component, out)
                   : security->create_instance(native_session(ctx), out, component.c_str());
    }));
}

uint32_t fn_txnservice_lookup(COB_THIS* ctx, uint32_t) {
    const Receiver variable(ctx);
    FnArguments arguments(ctx);
    const std::optional<std::u16string> component(arguments.next<std::optional<FnText>>());
    const bool is_null = variable.is_null() || arguments.met_null();
    const auto home = arguments.next<FnNullable<FnText>>();
    auto* security = shr_get_component_service<ShrSecurityService>();
    OB_LOCAL_SESSION* session = ob_get_local_session(ctx);
    if (!security || security->state() == SHR_HOST_AUTOMATION_SERVER || is_null || !session)
        return fn_return(ctx, int32_t{FAILED}, is_null);
    const std::optional<std::u16string> type_name =
        home.null ? std::nullopt : std::optional<std::u16string>(home.value);
    return fn_return(ctx, variable.receive([&](OB_OBJECT** out) -> int32_t {
        if (security->state() != SHR_HOST_APPLICATION_SERVER)
            return security->lookup(native_session(ctx), out, variable.class_name.c_str());
        const std::u16string name =
            component ? *component : own_package(ctx) + zep_component_of_home(variable.class_name);
        return obZepInServerLookup(*session, variable.class_name, name, type_name, out) < 0 ? FAILED : 0;
    }));
}

// --- The transaction ---------------------------------------------------------------------------------------

uint32_t fn_txnservice_srvobj_create(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, FnLongPtr{});
}

uint32_t fn_txnservice_srvobj_destroy(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [] {});
}

uint32_t fn_txnservice_which_server(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, static_cast<int16_t>(shr_get_host_kind()));
}

uint32_t fn_txnservice_set_complete(COB_THIS* ctx, uint32_t) {
    return vote(ctx, &ShrTransactionService::set_complete);
}

uint32_t fn_txnservice_set_abort(COB_THIS* ctx, uint32_t) {
    return vote(ctx, &ShrTransactionService::set_abort);
}

uint32_t fn_txnservice_enable_commit(COB_THIS* ctx, uint32_t) {
    return vote(ctx, &ShrTransactionService::enable_commit);
}

uint32_t fn_txnservice_disable_commit(COB_THIS* ctx, uint32_t) {
    return vote(ctx, &ShrTransactionService::disable_commit);
}

uint32_t fn_txnservice_is_in_txn(COB_THIS* ctx, uint32_t) {
    return tell(ctx, &ShrTransactionService::is_in_transaction);
}

uint32_t fn_txnservice_is_txn_aborted(COB_THIS* ctx, uint32_t) {
    return tell(ctx, &ShrTransactionService::is_transaction_aborted);
}

// --- The caller --------------------------------------------------------------------------------------------

uint32_t fn_txnservice_is_caller_in_role(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](const char16_t* role) {
        auto* security = shr_get_component_service<ShrSecurityService>();
        return security && security->is_caller_in_role(role);
    });
}

uint32_t fn_txnservice_is_security_enabled(COB_THIS* ctx, uint32_t) {
    return tell(ctx, &ShrSecurityService::is_security_enabled);
}

uint32_t fn_txnservice_impersonate_client(COB_THIS* ctx, uint32_t) {
    return change_identity(ctx, &ShrSecurityService::impersonate_client);
}

uint32_t fn_txnservice_revert_to_self(COB_THIS* ctx, uint32_t) {
    return change_identity(ctx, &ShrSecurityService::revert_to_self);
}

uint32_t fn_txnservice_is_impersonating(COB_THIS* ctx, uint32_t) {
    return tell(ctx, &ShrSecurityService::is_impersonating);
}

// --- The error log -----------------------------------------------------------------------------------------

uint32_t fn_txnservice_log_create(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, FnLongPtr{});
}

uint32_t fn_txnservice_log_close(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [] {});
}

uint32_t fn_txnservice_log_report(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](const char16_t* text) {
        if (auto* log = shr_get_component_service<ShrErrorLog>())
            log->write(text);
    });
}
