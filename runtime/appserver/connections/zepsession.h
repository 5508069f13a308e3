// The application server as the proxies of its objects see it. A call is sent, and its reply awaited, on the
// caller's own thread.
//
// A proxy owns its object's reference, and holds the remote session. That holds the settings and the server's
// session, but not the Connection object's client: so there is no ring, and proxies outlast a disconnection.
#pragma once

#include "appserver/stubs/zepsessions.h"
#include "distrib/connections/obconnection.h"
#include "distrib/obremotesession.h"

// This is the handle that a proxy has of its object.
struct ZEP_TARGET final : KX_COUNTED<> {
    ZEP_TARGET(CORBA_Object object, std::u16string name) : object(std::move(object)), name(std::move(name)) {}

    static const ZEP_TARGET* of(OB_OBJECT* instance); // It is null for all but such a proxy.

    const CORBA_Object object;
    const std::u16string name; // The object was asked for by this name.
    const uint32_t id = shr_next_unique_id();
};

class ZEP_RemoteSession : public OB_IREMOTE_SESSION {
public:
    // The errors of calls go to the error event of the context's Connection object, or else of the creator.
    explicit ZEP_RemoteSession(OB_Connection& context, OB_OBJECT* creator = nullptr)
        : context(&context), creator_(creator) {}

    // Logs in. Every failure is SMI_NOT_CONNECTED.
    [[nodiscard]] int32_t Open(const ZepString& location, const char* user, const char* password);
    const SessionManager::Session& getServerSession() const { return server_; } // It is nil until then.
    std::vector<ZepString> getOrbOptions() const;

    // Nobody holds the new proxy yet. Its class is the one that `name` names, or else the declared one.
    [[nodiscard]] int32_t createProxy(CORBA_Object object, const std::u16string& name,
                                      const std::u16string& declared, OB_OBJECT** out);

    // It is empty when there is nobody to ask, and nothing when the question can't even be put.
    virtual std::optional<std::string> getServerVersion();
    // Whether the component is a script class. It is, unless the server's repository says otherwise.
    bool isKxComponent(const std::u16string& name) const;
    OB_OBJECT* getErrorListener() const {
        return context->instance ? context->instance.get() : creator_.get();
    }

    uint32_t getSessionId() override { return id_; }
    int32_t createInstance(const char16_t* class_name, OB_OBJECT** out) override;
    Counted<OB_IMARSHALING> createMarshaler(OB_LOCAL_SESSION& caller) override;
    int32_t postRequest(OB_REQUEST& request) override;
    void markUsed() override;
    bool findsByName() const override { return false; }

    const Counted<OB_Connection> context;

protected:
    std::string version_; // It is kept once it is known.

private:
    const uint32_t id_ = shr_next_unique_id();
    const WeakHolder creator_;
    // It keeps the connection open by which the login has come. The server may name its objects by another
    // address, and would end the login with that connection.
    CORBA_Object manager_;
    SessionManager::Session server_;
};

// A hosted component has one, to which the references belong that its callers pass to it.
class ZEP_RemoteSessionServer final : public ZEP_RemoteSession {
public:
    ZEP_RemoteSessionServer(OB_LOCAL_SESSION& session, std::u16string package)
        : ZEP_RemoteSession(*new OB_Connection(session, nullptr)), package(std::move(package)) {}

    std::optional<std::string> getServerVersion() override;

    const std::u16string package;
};

// Gives a session that isn't open, for code that has no Connection object.
Counted<ZEP_RemoteSession> obZepCreateConnection(OB_LOCAL_SESSION& session, OB_OBJECT* creator = nullptr);
// Gives one that is open at the server that hosts this thread, as the user whose call it serves; or null.
Counted<ZEP_RemoteSession> obZepConnectInServer(OB_LOCAL_SESSION& session);

CORBA_ORB zep_orb_with(std::span<const ZepString> options);

// A setting that is empty counts as missing.
std::optional<std::u16string> zep_setting(IOB_ConnectionContext& connection, const char16_t* name);
constexpr char16_t ZEP_HOME_INTERFACE[] = u"EJBHome";
