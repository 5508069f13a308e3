/*
 * Logs in to an application server and stands for it wherever the engine expects a remote session.
 * Open gets the server's session through the ORB, and the questions about versions and components
 * then go through that. A proxy is tied to its object by a ZEP_TARGET, and postRequest sends its
 * calls through the ZEP_OUTGOING_CALL that createMarshaler makes. Login and queries turn CORBA
 * exceptions into plain results. Code that runs inside the server uses obZepConnectInServer, which
 * logs in with the credentials of the caller.
 */
#include "appserver/connections/zepsession.h"

#include "appserver/connections/zephomes.h"
#include "appserver/marshaling/zepcalling.h"
#include "appserver/stubs/zepmanagement.h"
#include "distrib/oborequest.h"
#include "distrib/obproxy.h"
#include "host/services/observices.h"
#include "os/os_module.h"

#include <cstring>

const ZEP_TARGET* ZEP_TARGET::of(OB_OBJECT* instance) {
    // Both casts give null for a null operand, so a null instance, a local object and a proxy with
    // another kind of handle all end as null.
    const auto* proxy = dynamic_cast<OB_OBJECT_REMOTE*>(instance);
    return proxy ? dynamic_cast<ZEP_TARGET*>(proxy->handle.get()) : nullptr;
}

CORBA_ORB zep_orb_with(std::span<const ZepString> options) {
    std::vector<const char*> texts;
    // The pointers lead into the strings of `options`, so those must live until the ORB has been
    // initialised.
    for (const ZepString& option : options)
        texts.push_back(option.c_str());
    return CORBA_ORB_init(texts);
}

std::optional<std::u16string> zep_setting(IOB_ConnectionContext& connection, const char16_t* name) {
    const std::optional<std::u16string> value = connection.getProperty(name);
    return value && !value->empty() ? value : std::nullopt;
}

// --- The server's session ----------------------------------------------------------------------------------

std::vector<ZepString> ZEP_RemoteSession::getOrbOptions() const {
    std::vector<ZepString> options;
    for (const std::u16string& word : context->properties->getPropertyArray())
        options.emplace_back(word);
    return options;
}

// A call through a nil proxy throws, as each of these steps may.
int32_t ZEP_RemoteSession::Open(const ZepString& location, const char* user, const char* password) try {
    manager_ = zep_orb_with(getOrbOptions()).resolve_initial_references(location.c_str());
    server_ = SessionManager::Manager::_narrow(manager_).createSession(user, password);
    return server_.is_nil() ? SMI_NOT_CONNECTED : KX_OK;
} catch (const CORBA_Exception&) {
    return SMI_NOT_CONNECTED;
}

std::optional<std::string> ZEP_RemoteSession::getServerVersion() try {
    // An empty text means that the version isn't known yet, so a question that failed is put again
    // at the next call.
    if (version_.empty() && !server_.is_nil())
        version_ = Zephra_Management::_narrow(server_.create("Zephra/Management")).getServerVersion().view();
    return version_;
} catch (const CORBA_Exception&) {
    return "";
}

std::optional<std::string> ZEP_RemoteSessionServer::getServerVersion() {
    if (!version_.empty())
        return version_;
    const Counted<ZEP_RemoteSession> own = obZepConnectInServer(*context->session);
    if (!own)
        return std::nullopt;
    // The base class gives a text even after an exception, so the result can be dereferenced
    // untested. If that text is empty, the next call logs in and asks again.
    return version_ = *own->getServerVersion();
}

bool ZEP_RemoteSession::isKxComponent(const std::u16string& name) const try {
    if (creator_)
        return true;
    // A name with a slash, such as "shop/cart", is looked up as it stands. The class "tools::cart"
    // needs the application name, say "shop", and becomes "shop/cart".
    const bool is_full = name.find(u'/') != name.npos;
    const std::optional<std::u16string> package = zep_setting(*context, SMI_APPLICATION_NAME);
    if (zep_setting(*context, ZEP_HOME_INTERFACE) || (!is_full && !package))
        return false;
    if (server_.is_nil())
        return true;
    const Zephra_Properties properties =
        Zephra_Repository::_narrow(server_.create("Zephra/Repository"))
            .lookup("component",
                    ZepString(is_full ? name : *package + u'/' + zep_component_of_class(name)).c_str());
    // The first entry with this key decides. A component without such an entry counts as a script
    // class.
    for (const auto& [key, value] : properties) {
        if (key == "com.vantrel.zephra.component.type")
            return value == "kx";
    }
    return true;
} catch (const CORBA_Exception&) {
    return true;
}

// --- Proxies -----------------------------------------------------------------------------------------------

int32_t ZEP_RemoteSession::createProxy(CORBA_Object object, const std::u16string& name,
                                       const std::u16string& declared, OB_OBJECT** out) {
    *out = nullptr;
    // This holder frees the target when no proxy comes into being. Otherwise the proxy's handle
    // keeps it after the return.
    const Counted target(new ZEP_TARGET(std::move(object), name));
    const int32_t result =
        OB_OBJECT_REMOTE::create(context->session->getContext(), *this, target->id, name, declared, out);
    if (result >= 0)
        static_cast<OB_OBJECT_REMOTE*>(*out)->handle = target.get();
    return result;
}

int32_t ZEP_RemoteSession::createInstance(const char16_t* class_name, OB_OBJECT** out) {
    *out = nullptr;
    const std::optional<std::u16string> package = zep_setting(*context, SMI_APPLICATION_NAME);
    return package ? zep_create_instance(*this, *package + u'/' + zep_component_of_class(class_name),
                                         class_name, u"", out)
                   : KX_NOT_IMPLEMENTED;
}

Counted<OB_IMARSHALING> ZEP_RemoteSession::createMarshaler(OB_LOCAL_SESSION& caller) {
    return caller.getContext() ? new ZEP_OUTGOING_CALL(*this) : nullptr;
}

// Whatever has come of a synchronous request is found by the marshaler when it is asked for the reply.
int32_t ZEP_RemoteSession::postRequest(OB_REQUEST& request) {
    const auto* operation = dynamic_cast<OB_OBJECT_REQUEST*>(&request);
    auto* call = operation ? dynamic_cast<ZEP_OUTGOING_CALL*>(operation->marshaler.get()) : nullptr;
    if (!call)
        return KX_NO_INTERFACE;
    const int32_t result = call->sendRequest();
    // An asynchronous call ends here. For a synchronous one a reply is posted to the local session
    // under the request's own sequence number, which ties the two together.
    if (result < 0 || !call->is_synchronous)
        return result;
    return context->session->postRequest(*Counted(new OB_REPLY_REQUEST(request.sequence_number, KX_OK)));
}

void ZEP_RemoteSession::markUsed() {
    if (context->instance)
        context->instance->markUsed();
}

// --- Sessions without a Connection object ------------------------------------------------------------------

namespace {

// The server's dispatcher tells who the caller is. The engine never loads it.
class Credential {
public:
    explicit Credential(const char* entry_name) {
        constexpr int32_t DONE = 1000;
        using Entry = int32_t (*)(char* buffer, uint32_t size, uint32_t* length);
        OsModule* dispatcher = os_module_find_loaded(u"libzdispatch.dll");
        const auto entry =
            reinterpret_cast<Entry>(dispatcher ? os_module_symbol(dispatcher, entry_name) : nullptr);
        uint32_t length = 0;
        // The entry is told of one byte less than the buffer has, and the buffer starts as zeros,
        // so a text of 256 characters is still terminated.
        is_known = entry && entry(text, SIZE, &length) == DONE;
        os_module_release(dispatcher);
    }
    // An ordinary memset could be dropped as a store that nobody reads; this call can't be.
    ~Credential() { explicit_bzero(text, sizeof text); }

    static constexpr uint32_t SIZE = 256;
    char text[SIZE + 1] = {};
    bool is_known;
};

} // namespace

Counted<ZEP_RemoteSession> obZepCreateConnection(OB_LOCAL_SESSION& session, OB_OBJECT* creator) {
    return new ZEP_RemoteSession(*new OB_Connection(session, nullptr), creator);
}

Counted<ZEP_RemoteSession> obZepConnectInServer(OB_LOCAL_SESSION& session) try {
    // Both texts are wiped on each way out, exceptions included, and only after Open has used
    // them.
    const Credential user("ZepGetUserName"), password("ZepGetPassword");
    if (!user.is_known || !password.is_known)
        return nullptr;
    const Counted<ZEP_RemoteSession> remote = obZepCreateConnection(session);
    return remote->Open("iiop://0:0", user.text, password.text) < 0 ? nullptr : remote;
} catch (const CORBA_Exception&) {
    return nullptr;
}
