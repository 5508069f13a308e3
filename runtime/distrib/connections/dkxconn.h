// The two ends of a link as the sessions see them: each has the remote session that stands for its peer.
#pragma once

#include "distrib/connections/obconnection.h"
#include "distrib/protocol/dkxproto.h"

class DKX_MARSHALING;
class DKX_REMOTE_SESSION;
struct OB_MARSHALED;

// A context that has its settings, journal and error in a connection or listener of the service manager, and
// is the one that this works for.
template <class Interface, class Link>
class DKX_CONTEXT : public DKX_WITH_JOURNAL<KX_COUNTED<Interface>, Link> {
public:
    using DKX_WITH_JOURNAL<KX_COUNTED<Interface>, Link>::link;

    void putProperty(const char16_t* name, const char16_t* value) final { link->putProperty(name, value); }
    void setProperty(const char16_t* name, const char16_t* value) final { link->setProperty(name, value); }
    std::optional<std::u16string> getProperty(const char16_t* name) final { return link->getProperty(name); }
    int32_t getPropertyLong(const char16_t* name, int32_t absent = 0) final {
        return link->getPropertyLong(name, absent);
    }
    int32_t openJournal(const char16_t* options) final { return link->openJournal(options); }
    std::optional<std::u16string> getJournalOptions() final { return link->getJournalOptions(); }
    int32_t getErrorNumber() final { return link->getErrorNumber(); }
    std::u16string getErrorText() final { return link->getErrorText(); }
    int32_t setError(int32_t code, SMI_ARGUMENTS arguments = {}) final {
        return link->setError(code, arguments);
    }

protected:
    DKX_CONTEXT(const char16_t* class_name, Counted<Link> link)
        : DKX_WITH_JOURNAL<KX_COUNTED<Interface>, Link>(class_name, std::move(link)) {
        this->link->setContext(this);
    }
    ~DKX_CONTEXT() override { link->setContext(nullptr); }
};

enum class DKX_NOTICE { None, ToServer };

// What both ends do. It refuses all that only a client can.
class DKX_Connection : public DKX_CONTEXT<IOB_Connection, SMI_ICONNECTION> {
public:
    int32_t connect() override { return KX_FAIL; }
    int32_t disconnect() final { return disconnectServer(DKX_NOTICE::ToServer); }
    bool isConnected() final { return bool(remote_); }
    void shutdown() override {}
    int32_t createInstance(const char16_t* class_name, const char16_t* declared, OB_OBJECT** out) override;
    int32_t lookup(const char16_t* component, const char16_t* declared, OB_OBJECT** out) override;
    int32_t createInstanceFromProxy(OB_OBJECT*) override { return KX_FAIL; }
    virtual int32_t disconnectServer(DKX_NOTICE) { return KX_FAIL; }

    DKX_REMOTE_SESSION* getRemoteSession() const { return remote_.get(); } // while it is connected

    // A synchronous request counts as a call in flight until `replyDone`, also when it couldn't be sent.
    int32_t sendObjectRequest(DKX_MARSHALING& request);
    virtual void replyDone();

    // Records the error, and gives what is to come of the failure: itself, OB_SEND_AGAIN, or a success when a
    // script lets it pass. An operation on an object has a place for its result, and is raised when it fails.
    virtual int32_t handleError(int32_t failure, const SMI_ERROR& error, OB_MARSHALED* result);
    virtual void markUsed() {}

    const Counted<OB_LOCAL_SESSION> session;

protected:
    DKX_Connection(OB_LOCAL_SESSION& session, Counted<SMI_ICONNECTION> link);
    ~DKX_Connection() override;

    void record(const SMI_ERROR& error);
    void raise(const SMI_ERROR& error);
    void beginCall();

    Counted<DKX_REMOTE_SESSION> remote_;
    uint32_t calls_in_flight_ = 0;
};

// The session service makes one for each client, and it is connected for as long as it lives.
class DKX_ConnectionServer final : public DKX_Connection {
public:
    DKX_ConnectionServer(OB_LOCAL_SESSION& session, SMI_ICONNECTION& link, uint32_t client_session_id);
};
