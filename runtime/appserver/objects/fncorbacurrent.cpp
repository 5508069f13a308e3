// The class `corbacurrent`, through which a script begins and ends its thread's transaction in the server.
// Its functions tell a failure by their results, and raise nothing.
#include "appserver/connections/zepconn.h"
#include "appserver/connections/zepsession.h"
#include "appserver/stubs/zeptransactions.h"
#include "engine/calls/fncall.h"
#include "numbers/fields.h"
#include "shr/services/shr_service.h"

#include <map>

using namespace CosTransactions;

namespace {

constexpr int16_t DONE = 0, CURRENT_FAILED = -1;
constexpr int16_t NOT_CONNECTED = -2, NO_ORB = -3, NO_SERVICE = -4, OTHER_SERVICE = -5; // Init's results
constexpr int16_t NO_TRANSACTION = -2, HEURISTIC_MIXED = -5, HEURISTIC_HAZARD = -6;

// The object has it from its first Init to its end. Whoever calls the server holds it, since an SSL callback
// can destroy the object.
struct State final : KX_COUNTED<> {
    Current current;
    std::map<FnLongPtr, Control>
        suspended; // Scripts get these small numbers, which are good again and again.
};

State* state_of(COB_THIS* ctx, OB_OBJECT* instance) {
    return reinterpret_cast<State*>(ob_get_longptr_field(ctx, instance, fields::corbacurrent::current));
}

// A call through a nil proxy throws, as one through an object that isn't initialised is to.
template <class Result>
Result attempt(COB_THIS* ctx, Result failure, const auto& operation) try {
    const Counted state(state_of(ctx, ctx->curr_instance));
    return state ? operation(*state) : failure;
} catch (const CORBA_Exception&) {
    return failure;
}

int16_t demarcate(COB_THIS* ctx, const auto& operation) {
    return attempt(ctx, CURRENT_FAILED, [&](State& state) {
        try {
            operation(state);
            return DONE;
        } catch (const NoTransaction&) {
            return NO_TRANSACTION;
        } catch (const InvalidControl&) {
            return NO_TRANSACTION;
        } catch (const HeuristicMixed&) {
            return HEURISTIC_MIXED;
        } catch (const HeuristicHazard&) {
            return HEURISTIC_HAZARD;
        }
    });
}

// The URL is empty for the server that hosts this thread. The connection lends its options, if there is one.
int16_t reach_service(State& state, const std::optional<std::u16string>& url,
                      const ZEP_RemoteSession* connection) {
    int16_t failure = NO_ORB;
    try {
        std::vector<ZepString> options = connection ? connection->getOrbOptions() : std::vector<ZepString>();
        if (url)
            options.emplace_back(u"-ORBNameServiceURL " + *url);
        const CORBA_ORB orb = zep_orb_with(options);
        failure = NO_SERVICE;
        const CORBA_Object service = orb.resolve_initial_references("TransactionCurrent");
        if (service.is_nil())
            return failure;
        failure = OTHER_SERVICE;
        state.current = Current::_narrow(service);
        return state.current.is_nil() ? failure : DONE;
    } catch (const CORBA_Exception&) {
        return failure;
    }
}

int16_t reach_service_of(State& state, IOB_Connection* connection) {
    if (!connection || !connection->isConnected())
        return connection ? NOT_CONNECTED : CURRENT_FAILED;
    const std::optional<std::u16string> location = connection->getProperty(SMI_LOCATION);
    const auto* client = dynamic_cast<ZEP_ConnectionClient*>(connection);
    return location ? reach_service(state, zep_location_url(*location),
                                    client ? client->getRemoteSession() : nullptr)
                    : CURRENT_FAILED;
}

} // namespace

uint32_t fnCORBACurrentCreate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx,
                   [=](FnThis self) { ob_set_int_field(ctx, self.instance, fields::service::status, 0); });
}

uint32_t fnCORBACurrentDestroy(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self) {
        const auto ending = Counted<State>::adopt(state_of(ctx, self.instance));
        ob_set_longptr_field(ctx, self.instance, fields::corbacurrent::current, 0);
    });
}

uint32_t fnCORBACurrentInit(COB_THIS* ctx, uint32_t count) {
    OB_OBJECT* self = ctx->curr_instance;
    if (!state_of(ctx, self))
        ob_set_longptr_field(ctx, self, fields::corbacurrent::current,
                             reinterpret_cast<uintptr_t>(Counted(new State).detach()));
    const Counted state(state_of(ctx, self));
    state->current = {};
    if (count == 0) {
        const bool is_hosted = shr_get_host_kind() == SHR_HOST_APPLICATION_SERVER;
        return fn_return(ctx, is_hosted ? reach_service(*state, std::nullopt, nullptr) : NOT_CONNECTED);
    }
    const auto argument = FnArguments(ctx).next<FnValue>();
    if (argument.is_null()) {
        fn_return(ctx, CURRENT_FAILED);
        return 0;
    }
    return fn_return(ctx, argument.type() == OB_STRING
                              ? reach_service(*state, std::u16string(argument.as<FnText>()), nullptr)
                              : reach_service_of(*state, OB_Connection::of(ctx, argument.as<OB_OBJECT*>())));
}

uint32_t fnCORBACurrentBeginTransaction(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, demarcate(ctx, [](State& state) { state.current.begin(); }) == DONE);
}

uint32_t fnCORBACurrentCommitTransaction(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<bool> reports_heuristics) {
        return reports_heuristics.null
                   ? CURRENT_FAILED
                   : demarcate(ctx, [=](State& state) { state.current.commit(reports_heuristics.value); });
    });
}

uint32_t fnCORBACurrentRollbackTransaction(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, demarcate(ctx, [](State& state) { state.current.rollback(); }));
}

uint32_t fnCORBACurrentRollbackOnly(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, demarcate(ctx, [](State& state) { state.current.rollback_only(); }));
}

// Scripts count the states from 1, and know none beyond "no transaction".
uint32_t fnCORBACurrentGetStatus(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, attempt(ctx, CURRENT_FAILED, [](State& state) {
                         const Status status = state.current.get_status();
                         return status <= Status::NoTransaction
                                    ? static_cast<int16_t>(static_cast<int>(status) + 1)
                                    : CURRENT_FAILED;
                     }));
}

uint32_t fnCORBACurrentGetTransactionName(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, attempt(ctx, std::u16string(),
                                  [](State& state) { return state.current.get_transaction_name().wide(); }));
}

uint32_t fnCORBACurrentSetTimeout(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<uint32_t> seconds) {
        return !seconds.null &&
               demarcate(ctx, [=](State& state) { state.current.set_timeout(seconds.value); }) == DONE;
    });
}

uint32_t fnCORBACurrentSuspendTransaction(COB_THIS* ctx, uint32_t) {
    return fn_return(ctx, attempt(ctx, FnLongPtr{}, [](State& state) {
                         const auto handle = static_cast<FnLongPtr>(shr_next_unique_id());
                         state.suspended.emplace(handle, state.current.suspend());
                         return handle;
                     }));
}

uint32_t fnCORBACurrentResumeTransaction(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnThis self, FnNullable<FnLongPtr> handle) {
        const State* known = state_of(ctx, self.instance);
        if (!known || !known->suspended.contains(handle.value))
            return CURRENT_FAILED;
        return demarcate(ctx, [=](State& state) { state.current.resume(state.suspended.at(handle.value)); });
    });
}
