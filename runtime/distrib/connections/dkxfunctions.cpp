// The functions of the Connection object. They tell a failure by its number, and raise nothing themselves.
#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/values/otassign.h"
#include "distrib/connections/dkxclient.h"
#include "distrib/obproxy.h"
#include "engine/calls/fncall.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

namespace {

// Stands in where there is no better number: a failure that left none, a connection that is no
// client, or a null proxy.
constexpr int32_t GENERAL_FAILURE = 50;
// The answer when the object has no connection, or the context no local session.
constexpr int32_t NOT_CONNECTED = 57;
constexpr char16_t HOME_PROPERTY[] = u"EJBHome";

// Null once the object's destroy event has run.
Counted<IOB_Connection> connection_of(COB_THIS* ctx) {
    // The caller gets a reference of its own, which keeps the connection alive when a script
    // empties the field during the call.
    return OB_Connection::of(ctx, ctx->curr_instance);
}

// Nothing is done while an application is being built.
uint32_t run(COB_THIS* ctx, const auto& body) {
    // While building, the answer is 1 and the body doesn't run, so neither arguments nor
    // connection are touched.
    return ctx->mode == OB_MODE_BUILD ? 1 : fn_call(ctx, body);
}

// The error number after an operation, which gives its result. The destructors that run at the end of a run
// can wait for no reply.
int32_t number_after(COB_THIS* ctx, const std::function<int32_t(IOB_Connection&)>& operation) {
    const Counted<IOB_Connection> connection = connection_of(ctx);
    if (!connection || !ob_find_local_session(ctx))
        return NOT_CONNECTED;
    // `connect` can put another connection in the field meanwhile. The number is still read from
    // the one that was called, which works because a real connection goes on using the error of
    // the OB_Connection that it replaces.
    const int32_t result = operation(*connection);
    if (result == KX_OK)
        return 0;
    // KX_OK has given 0 above, even if an older error is still recorded. Here a negative result
    // with no recorded number gives 50, a negative one with number 12 gives 12, and a positive
    // result gives the recorded number, which may be 0.
    const int32_t number = connection->getErrorNumber();
    return result < 0 && !number ? GENERAL_FAILURE : number;
}

int32_t number_after_administering(COB_THIS* ctx,
                                   const std::function<int32_t(DKX_ConnectionClient&)>& operation) {
    // The cast gives null for an object without a connection and also for one that has not
    // connected yet, since an OB_Connection is no client. Both get 50 here, not 57.
    auto* client = dynamic_cast<DKX_ConnectionClient*>(connection_of(ctx).get());
    return client ? number_after(ctx, [&](IOB_Connection&) { return operation(*client); }) : GENERAL_FAILURE;
}

// --- Settings ----------------------------------------------------------------------------------------------

uint32_t set_text(COB_THIS* ctx, const std::function<void(IOB_Connection&, const char16_t*)>& set) {
    return run(ctx, [&](const char16_t* text) {
        // Without a connection the text is dropped, and the script isn't told.
        if (const Counted<IOB_Connection> connection = connection_of(ctx))
            set(*connection, text);
    });
}

uint32_t get_text(COB_THIS* ctx, const std::function<std::optional<std::u16string>(IOB_Connection&)>& get) {
    return run(ctx, [&]() -> std::u16string {
        const Counted<IOB_Connection> connection = connection_of(ctx);
        // An object without a connection and a property without a value both read as an empty
        // text.
        return connection ? get(*connection).value_or(u"") : u"";
    });
}

uint32_t put_property(COB_THIS* ctx, const char16_t* name) {
    return set_text(
        ctx, [=](IOB_Connection& connection, const char16_t* text) { connection.putProperty(name, text); });
}

uint32_t get_property(COB_THIS* ctx, const char16_t* name) {
    return get_text(ctx, [=](IOB_Connection& connection) { return connection.getProperty(name); });
}

// --- Objects -----------------------------------------------------------------------------------------------

// The variable that is to get a new object: the first argument.
class Receiver {
public:
    // This takes the first argument off the list, so a Receiver must be built before the
    // FnArguments that read the rest.
    explicit Receiver(COB_THIS* ctx) : ctx_(ctx), variable_(ot_arg_packet(ot_get_next_lvalue_arg(ctx))) {
        // Without a variable, or with one whose type names no class, the object is asked for as
        // the system class korvobject.
        const bool has_class = variable_ && ob_names_class(variable_->type);
        type_ = {ctx, has_class ? ob_class_key(variable_->group, variable_->type)
                                : ob_class_key(ctx->sys_group_id, classes::korvobject)};
    }

    const char16_t* className() const { return type_.name(); }

    // `make` gives the result of its operation. A proxy is seen as the variable's class unless its own fits.
    int32_t receive(const std::function<int32_t(IOB_Connection&, OB_OBJECT**)>& make) const {
        // Works inside `number_after`, so that a failed assignment reaches the script as an error
        // number just as a failed request does.
        return number_after(ctx_, [&](IOB_Connection& connection) {
            OB_OBJECT* made = nullptr;
            const int32_t result = make(connection, &made);
            // No object means that there is nothing to assign, and the result of `make` stands,
            // whether it is a failure or a success that an error event has let pass.
            if (!made)
                return result;
            // Nobody refers to the new object yet. The holder keeps it from the collector until
            // the variable has it, and after a failed assignment its release leaves the object to
            // be collected.
            RootHolder object = made;
            auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(made);
            // The order matters: a proxy changes its class only when the variable can't refer to
            // it as it is, and the assignment is tried only once the object fits.
            const bool is_assigned = variable_ &&
                                     (ob_can_refer_to(ctx_, *variable_, made) ||
                                      (proxy && proxy->changeClass(className()) >= 0)) &&
                                     ot_assign_ref_obinst(ctx_, variable_, made, 0, classes::korvobject);
            object.release(ctx_);
            // `setErrorV` gives back the code that it records, so `number_after` finds both a
            // result other than KX_OK and a number to go with it.
            return is_assigned ? KX_OK : connection.setErrorV(SMI_NO_CLASS, className(), __LINE__);
        });
    }

private:
    COB_THIS* const ctx_;
    OB_REFPAK* const variable_;
    OB_FOREIGN_CLASS type_;
};

// A copy, since the error event may change the variable that it came from.
std::optional<std::u16string> next_text(FnArguments& arguments) {
    // An absent argument gives nullopt, which the callers tell apart from an empty text.
    return arguments.has_more() ? std::optional(std::u16string(arguments.next<FnText>())) : std::nullopt;
}

// --- Administration ----------------------------------------------------------------------------------------

void describe(COB_THIS* ctx, const DKX_CONNECTION_INFO& record, OB_OBJECT* info) {
    using field = fields::connectioninfo;
    // The object gets copies, because the records last only as long as the call that fetched them.
    const auto set_text = [&](uint32_t index, const std::u16string& text) {
        ob_set_ptr_field(ctx, info, index, ob_dup_string(ctx, text.c_str()));
    };
    const auto set_moment = [&](uint32_t index, const ShrDateTime& moment) {
        ShrDateTime* copy = ob_alloc_time(ctx);
        // If no time can be allocated, the field gets a null pointer.
        if (copy)
            *copy = moment;
        ob_set_ptr_field(ctx, info, index, copy);
    };
    set_text(field::location, record.location);
    set_text(field::userid, record.user_id);
    set_text(field::clientid, record.client_id);
    set_moment(field::connecttime, record.connect_time);
    set_moment(field::lastcalltime, record.last_call_time);
    ob_set_long_field(ctx, info, field::callcount, record.call_count);
    ob_set_int_field(ctx, info, field::busy, record.is_busy);
    set_text(field::connectuserid, record.connect_user_id);
    set_text(field::connectstring, record.connect_string);
}

} // namespace

// --- Its life ----------------------------------------------------------------------------------------------

uint32_t DKXCreateConnectObject(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=](FnThis self) {
        // An object that already has a connection keeps it, and with it the settings made so far.
        // `install` hands the reference of the new one to the field.
        if (OB_LOCAL_SESSION* session = ob_get_local_session(ctx); session && !connection_of(ctx))
            OB_Connection::install(ctx, self.instance, new OB_Connection(*session, self.instance));
    });
}

// The field is emptied first, since disconnecting can run scripts.
uint32_t DKXDestroyConnectObject(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=](FnThis self) {
        // This reference outlives the one that the field gives up in the next line, so `shutdown`
        // still has a connection to work on.
        const Counted<IOB_Connection> connection = connection_of(ctx);
        OB_Connection::install(ctx, self.instance, nullptr);
        if (connection)
            connection->shutdown();
    });
}

uint32_t DKXConnectToRemote(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=] { return number_after(ctx, &IOB_Connection::connect); });
}

uint32_t DKXDisconnectRemote(COB_THIS* ctx, uint32_t) {
    // Before a connect this reaches the OB_Connection, which refuses and records
    // SMI_NOT_CONNECTED, and the script gets the number of that error.
    return run(ctx, [=] { return number_after(ctx, &IOB_Connection::disconnect); });
}

// --- Objects -----------------------------------------------------------------------------------------------

uint32_t DKXCreateInstance(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=]() -> std::optional<int32_t> {
        const Receiver variable(ctx);
        FnArguments arguments(ctx);
        const std::optional<std::u16string> class_name = next_text(arguments);
        // A null class name makes the result null, and the connection isn't asked.
        if (arguments.met_null())
            return std::nullopt;
        return variable.receive([&](IOB_Connection& connection, OB_OBJECT** out) {
            // For a variable of class n_base, the name "n_order" asks for an n_order that is
            // declared as n_base. Without a name, n_base itself is asked for and the declared
            // class is null.
            return class_name ? connection.createInstance(class_name->c_str(), variable.className(), out)
                              : connection.createInstance(variable.className(), nullptr, out);
        });
    });
}

uint32_t DKXCreateInstanceFromProxy(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=](OB_OBJECT* proxy) -> FnNullable<int32_t> {
        // Without an instance the connection isn't asked, and the number comes with the null flag
        // set. The other path clears that flag.
        if (!proxy)
            return {GENERAL_FAILURE, true};
        return {
            number_after(
                ctx, [=](IOB_Connection& connection) { return connection.createInstanceFromProxy(proxy); }),
            false};
    });
}

// The home's identifier is a property for the time of the call.
uint32_t DKXLookup(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=]() -> std::optional<int32_t> {
        const Receiver variable(ctx);
        FnArguments arguments(ctx);
        const std::optional<std::u16string> component = next_text(arguments);
        // The check stands before the home is read, so a null component ends the call here but a
        // null home doesn't.
        if (arguments.met_null())
            return std::nullopt;
        const std::optional<std::u16string> home = next_text(arguments);
        return variable.receive([&](IOB_Connection& connection, OB_OBJECT** out) {
            // With "A" in the property and "B" as the argument, the lookup sees "B" and the
            // property is "A" again afterwards, also when the lookup fails. Without the argument
            // the lookup sees "A".
            const std::u16string before = connection.getProperty(HOME_PROPERTY).value_or(u"");
            connection.putProperty(HOME_PROPERTY, home.value_or(before).c_str());
            const int32_t result =
                connection.lookup(component ? component->c_str() : nullptr, variable.className(), out);
            connection.putProperty(HOME_PROPERTY, before.c_str());
            return result;
        });
    });
}

// --- Administration ----------------------------------------------------------------------------------------

uint32_t DKXGetConnectionInfo(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=](FnRef list) {
        std::vector<DKX_CONNECTION_INFO> records;
        // The error number is dropped here. A script sees a failure only in the count, which is 0
        // for a connection that is no client, or in the connection's own error properties.
        number_after_administering(
            ctx, [&](DKX_ConnectionClient& client) { return client.getConnectionInfo(&records); });
        OB_NARRAY* array = list.value().as<OB_NARRAY*>();
        // Script arrays count from 1, so record 0 fills item 1. Without an array nothing is
        // filled, and items that give no object are passed over, yet the count that is returned
        // includes all records.
        for (uint32_t i = 0; array && i < records.size(); ++i) {
            if (OB_OBJECT* info = FnValue(ctx, ob_array_item(ctx, array, i + 1)).as<OB_OBJECT*>())
                describe(ctx, records[i], info);
        }
        return static_cast<int32_t>(records.size());
    });
}

// No class binds it, and there are never any records to count.
KX_API uint32_t DKXGetSessionInfo(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=] {
        // The request is made all the same, and its number is dropped.
        number_after_administering(ctx, &DKX_ConnectionClient::getSessionInfo);
        return int32_t{0};
    });
}

uint32_t DKXRemoteServerStopListen(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=] { return number_after_administering(ctx, &DKX_ConnectionClient::stopServer); });
}

uint32_t DKXRemoteServerStopUserConnection(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=](FnNullable<FnText> given) {
        // Copied for the same reason as in `next_text`. A null argument doesn't end the call,
        // since its flag isn't looked at.
        const std::u16string name(given.value);
        return number_after_administering(
            ctx, [&](DKX_ConnectionClient& client) { return client.stopConnection(name.c_str()); });
    });
}

// --- Properties --------------------------------------------------------------------------------------------

uint32_t DKXDriverErrorStrGet(COB_THIS* ctx, uint32_t) {
    // `getErrorText` gives a plain string, which the std::function turns into an optional that
    // always has a value.
    return get_text(ctx, &IOB_Connection::getErrorText);
}

uint32_t DKXDriverErrorCodeGet(COB_THIS* ctx, uint32_t) {
    return run(ctx, [=] {
        const Counted<IOB_Connection> connection = connection_of(ctx);
        // A destroyed object gives 57 here, while a connection without an error gives 0.
        return connection ? connection->getErrorNumber() : NOT_CONNECTED;
    });
}

uint32_t DKXConnectStringSet(COB_THIS* ctx, uint32_t) {
    // This works before and after a connect alike, since the real connection goes on using the
    // same settings.
    return put_property(ctx, SMI_CONNECT_STRING);
}

uint32_t DKXConnectStringGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_CONNECT_STRING);
}

uint32_t DKXUserIDSet(COB_THIS* ctx, uint32_t) {
    return put_property(ctx, SMI_USER_ID);
}

uint32_t DKXUserIDGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_USER_ID);
}

uint32_t DKXPasswordSet(COB_THIS* ctx, uint32_t) {
    return put_property(ctx, SMI_PASSWORD);
}

uint32_t DKXPasswordGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_PASSWORD);
}

uint32_t DKXDriverNameSet(COB_THIS* ctx, uint32_t) {
    // `OB_Connection::connect` chooses the kind of connection by this name, so it must be set
    // before connecting to have an effect on that choice.
    return put_property(ctx, SMI_DRIVER_NAME);
}

uint32_t DKXDriverNameGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_DRIVER_NAME);
}

uint32_t DKXLocationNameSet(COB_THIS* ctx, uint32_t) {
    return put_property(ctx, SMI_LOCATION);
}

uint32_t DKXLocationNameGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_LOCATION);
}

uint32_t DKXApplicationNameSet(COB_THIS* ctx, uint32_t) {
    return put_property(ctx, SMI_APPLICATION_NAME);
}

uint32_t DKXApplicationNameGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_APPLICATION_NAME);
}

// Each setting that the text lists becomes a property too.
uint32_t DKXOptionsSet(COB_THIS* ctx, uint32_t) {
    return set_text(ctx, [](IOB_Connection& connection, const char16_t* text) {
        connection.setProperty(SMI_OPTIONS, text);
    });
}

uint32_t DKXOptionsGet(COB_THIS* ctx, uint32_t) {
    return get_property(ctx, SMI_OPTIONS);
}

uint32_t DKXTraceSet(COB_THIS* ctx, uint32_t) {
    // Whether the journal could be opened is not passed on: the setter takes a function without a
    // result, which drops the code.
    return set_text(ctx, &IOB_Connection::openJournal);
}

uint32_t DKXTraceGet(COB_THIS* ctx, uint32_t) {
    return get_text(ctx, &IOB_Connection::getJournalOptions);
}

// --- Proxies of the old format -----------------------------------------------------------------------------

uint32_t KXOBJI_oldProxyError(COB_THIS* ctx, uint32_t) {
    // Building passes with 1, so an application that still has such a proxy can be built. The
    // error comes when the function is called at run time.
    if (ctx->mode == OB_MODE_BUILD)
        return 1;
    rt_error(ctx, errors::old_proxy);
    return 0;
}

uint32_t KXOBJI_oldProxyIgnore(COB_THIS*, uint32_t) {
    return 1;
}
