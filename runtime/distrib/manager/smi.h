// The service manager carries messages between two ends. A connection is one end: it sends through a driver,
// hands arriving requests to its services and arriving replies to its reply handler. A listener makes a
// connection for each link that its driver accepts. Drivers have their own header, smidriver.h.
//
// Any thread may call anything here, also from within a service, as long as it holds a reference to what it
// calls. No lock of the service manager is held while a service, factory or reply handler runs, or while
// anything waits for a peer. A failure is the negative result of the operation, and is also recorded for its
// text.
#pragma once

#include "distrib/messages/smimessage.h"
#include "distrib/state/smijournal.h"
#include "distrib/state/smiproperty.h"
#include "distrib/state/smistatistics.h"
#include "kx_export.h"

#include <memory>

class IOB_ConnectionContext;
class OB_LOCAL_SESSION;
class SMI_ICONNECTION;
class SMI_IDRIVER_CONNECTION;
class SMI_IDRIVER_LISTENER;
class SMI_IDRIVER_OBJECT;
class SMI_ILISTENER;

// The only interface that anything here answers when asked.
inline constexpr KX_GUID IID_SMI_ICONNECTION = {
    0x0643C2D0, 0xBF4A, 0x11D1, {0x97, 0xB1, 0x00, 0x80, 0x5F, 0x8A, 0x48, 0x32}};

// --- What connections and listeners have in common ---------------------------------------------------------

// What a driver reports. Higher numbers are its own codes, whose texts take the arguments.
enum SMI_DRIVER_ERROR : uint32_t {
    SMI_DRIVER_NO_ERROR = 0,
    SMI_DRIVER_BUSY = 1,       // these three take the name of the server
    SMI_DRIVER_NOT_FOUND = 2,  //
    SMI_DRIVER_REFUSED = 3,    //
    SMI_DRIVER_INCOMPLETE = 4, // a message went out in part
    SMI_DRIVER_NUMBERS = 5,    // two numbers that are shown as they are, or one result that is recorded
};

// As its driver sees it.
class SMI_ICONTEXT : public KX_UNKNOWN {
public:
    virtual SMI_JOURNAL& getJournal() = 0; // lasts as long as this object, even when it is replaced
    virtual SMI_STATISTICS& getStatistics() = 0;
    virtual std::optional<std::u16string> getProperty(const char16_t* name) = 0;
    virtual int32_t getPropertyLong(const char16_t* name, int32_t absent = 0) = 0;
    std::optional<uint32_t> getPositiveProperty(const char16_t* name) { // nothing for any other text too
        const int32_t value = getPropertyLong(name);
        return value > 0 ? std::optional<uint32_t>(value) : std::nullopt;
    }

    // Records the error, tells the journal of it, and gives its code.
    virtual int32_t reportDriverError(SMI_IDRIVER_OBJECT& driver, uint32_t kind, SMI_ARGUMENTS arguments) = 0;

protected:
    ~SMI_ICONTEXT() = default;
};

class SMI_ICOMMON : public SMI_ICONTEXT {
public:
    virtual void putProperty(const char16_t* name, const char16_t* value) = 0; // as in SMI_PROPERTY
    virtual void setProperty(const char16_t* name, const char16_t* value) = 0;

    int32_t openJournal(const char16_t* options) { return getJournal().open(options); }
    std::optional<std::u16string> getJournalOptions() { return getJournal().getOptions(); }

    // Setting an error records the code, tells the journal of a failure, and gives the code back. SMI_ERROR
    // says what the record is good for.
    virtual int32_t setError(int32_t code, SMI_ARGUMENTS arguments = {}) = 0;
    template <class... Values>
    int32_t setErrorV(int32_t code, Values... values) {
        return setError(code, std::array<ShrValue, sizeof...(values)>{values...});
    }
    virtual SMI_ERROR& getError() = 0;
    int32_t getErrorCode() { return getError().getErrorCode(); }
    int32_t getErrorNumber() { return getError().getErrorNumber(); }
    std::u16string getErrorText() { return getError().getErrorText(); }

    virtual uint32_t getId() = 0; // unique in the process

    // The object that this one works for, or null. It isn't counted: that object takes itself out when it
    // ends, and another thread holds it by `Counted::tryHold` while it has the lock.
    virtual IOB_ConnectionContext* getContext() = 0;
    virtual void setContext(IOB_ConnectionContext* context) = 0;

    // The lock is recursive. Services may guard their own state with it, but wait for nothing under it.
    virtual void lock() = 0;
    virtual void unlock() = 0;

protected:
    ~SMI_ICOMMON() = default;
};

// --- What the layer above provides -------------------------------------------------------------------------

enum class SMI_LINK_END {
    Broken,       // the peer has died or has sent what is no frame, or the run of this process ends
    ClosedByPeer, // in order, after all that it has sent
};

class SMI_ISERVICE : public KX_UNKNOWN {
public:
    // On the driver's thread, which takes no further message meanwhile: a reply that is awaited here never
    // comes. A failure makes the connection send a reply of SMI_ERROR_SERVICE.
    virtual int32_t processRequest(SMI_MESSAGE& request) = 0;

    // The link has ended without `disconnect`, `waitForDisconnect` or `close` at this end. It is told once,
    // as a rule on the driver's thread, when nothing can be sent any more. A peer that closes because it was
    // asked to may be quicker than `waitForDisconnect`, so a service that has asked must expect ClosedByPeer.
    virtual void connectionLost(bool is_client, SMI_LINK_END how) = 0;

    // The service is to end the connection: for the client with that id, or (null) because the connection is
    // idle or its listener closes all.
    virtual void shutdown(const char16_t* client_id) = 0;
    virtual bool canCloseIdle(uint32_t timeout_ms) = 0;

    // The connection has another journal from now on. A service that asks `getJournal` each time needs
    // nothing here.
    virtual void setJournal(SMI_JOURNAL&) {}

protected:
    ~SMI_ISERVICE() = default;
};

class SMI_ISERVICE_FACTORY : public KX_UNKNOWN {
public:
    // For each new connection, before it has a link or a listener; null is allowed. On a server the
    // connection lives by the references that its services take. It holds them in turn until somebody calls
    // `close`.
    virtual Counted<SMI_ISERVICE> createService(SMI_ICONNECTION& connection) = 0;

protected:
    ~SMI_ISERVICE_FACTORY() = default;
};

// Brings replies from the driver's thread to those who wait. A connection begins with one that blocks the
// thread.
class SMI_IREPLY_HANDLER : public KX_UNKNOWN {
public:
    virtual void beginWait(uint32_t sequence_number) = 0;  // before a synchronous request is sent
    virtual void forgetWait(uint32_t sequence_number) = 0; // on the same thread, when that send has failed

    // For every reply, whether it is awaited or not.
    virtual int32_t deliverReply(uint32_t sequence_number, bool more_replies, SMI_MESSAGE& reply) = 0;
    virtual int32_t waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) = 0;

    // At every end of a link, asked for or not, and on any thread. All waits for replies of this connection
    // must end, and no others; replies that have arrived are still to be had.
    virtual void cancelAll() = 0;

protected:
    ~SMI_IREPLY_HANDLER() = default;
};

// --- Connections -------------------------------------------------------------------------------------------

enum class SMI_SEND { Asynchronous, Synchronous };

// How far a connection trusts its peer. A listener's connection begins with a stranger.
enum class SMI_PEER {
    Stranger, // He can send little, has to ask for admission soon, and gets no farewell.
    Asking,   // He can send little, and waits for the answer.
    Admitted,
};

class SMI_ICONNECTION : public SMI_ICOMMON {
public:
    // Opens a link by the properties SMI_DRIVER_NAME, SMI_LOCATION and SMI_APPLICATION_NAME, in place of one
    // that is there. A link that has ended never opens again by itself.
    virtual int32_t connect() = 0;
    virtual void attachDriver(SMI_IDRIVER_CONNECTION& driver) = 0; // a link that is open already

    // Closes the link in order: what has been sent reaches the peer. One that doesn't answer is given up
    // soon.
    virtual int32_t disconnect() = 0;
    // Gives the peer the time to close it, and then disconnects. It is just `disconnect` on the driver's
    // thread, within the process, and after the listener has marked the link as down.
    virtual int32_t waitForDisconnect() = 0;
    // Disconnects, and lets go of the kept objects and the services. The last release does it too.
    virtual void close() = 0;
    // False after a link has ended by itself, until there is a new one.
    virtual bool isLinkUp() = 0;

    virtual Counted<SMI_MESSAGE> createMessage() = 0;
    // Messages go out whole and one at a time, and the caller keeps his. After a synchronous send that has
    // succeeded he must call `waitReply` until he has the last reply or a failure; one that failed leaves no
    // wait.
    virtual int32_t sendMessage(SMI_MESSAGE& message, SMI_SEND how) = 0;
    virtual int32_t waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) = 0;
    // While replies are awaited, the link soon ends when the peer's computer has vanished. Otherwise that
    // takes a server some minutes, and a client hours.
    virtual void awaitReplies(bool are_awaited) = 0;
    virtual void setReplyHandler(SMI_IREPLY_HANDLER& handler) = 0;
    virtual Counted<SMI_IREPLY_HANDLER> getReplyHandler() = 0;

    // A request for an id without a service is dropped.
    virtual void setService(uint8_t id, SMI_ISERVICE* service) = 0;
    virtual Counted<SMI_ISERVICE> getService(uint8_t id) = 0;
    virtual void shutdownServices(const char16_t* client_id) = 0;

    virtual Counted<SMI_ILISTENER> getListener() = 0; // null on a client's end
    virtual void setPeer(SMI_PEER peer) = 0;          // It is for the services to know him.

    // Has the connection use the objects of its owner. Only a new one may, which no other thread uses yet.
    virtual void shareObjects(IOB_ConnectionContext* context, std::shared_ptr<SMI_ERROR> error,
                              std::shared_ptr<SMI_PROPERTY> properties, SMI_JOURNAL& journal) = 0;
    virtual void setJournal(SMI_JOURNAL& journal) = 0;
    virtual void setRuntimeError(const RT_ERROR_STRUCT& record) = 0;
    virtual RT_ERROR_STRUCT getRuntimeError() = 0;

    // The connection keeps objects alive for its peer, each as often as it was added.
    virtual void addObject(KX_UNKNOWN& object) = 0;
    virtual void removeObject(KX_UNKNOWN& object) = 0;
    virtual void removeAllObjects() = 0;
    virtual bool hasObject(KX_UNKNOWN& object) = 0;

protected:
    ~SMI_ICONNECTION() = default;
};

// --- Listeners ---------------------------------------------------------------------------------------------

// A listener's connections at one moment, the oldest first. They are held, so they can be walked without a
// lock.
using SMI_CONNECTION_ITER = std::vector<Counted<SMI_ICONNECTION>>;

class SMI_ILISTENER : public SMI_ICOMMON {
public:
    // Listens by the same properties as `connect` reads. With a time-out, connections that have been silent
    // for longer are shut down if all their services agree; that is looked at every ten seconds at most.
    virtual int32_t startListening(uint32_t idle_timeout_ms) = 0;
    // No connection is added afterwards, and those that are open go on. It waits for no thread.
    virtual int32_t stopListening() = 0;
    // Each connection refuses further requests, has its services shut down, and leaves the list. It is for
    // the services to close it.
    virtual void closeAllConnections() = 0;

    virtual SMI_CONNECTION_ITER createConnectionIterator() = 0;
    virtual Counted<SMI_ICONNECTION> findConnection(uint32_t id) = 0; // or null

    // A session like the main one, with a thread of its own. The caller is to close it.
    virtual int32_t createSession(Counted<OB_LOCAL_SESSION>* session) = 0;

protected:
    ~SMI_ILISTENER() = default;
};

// --- The manager -------------------------------------------------------------------------------------------

// A driver is two such functions. Each gives a new object with one reference, or null.
using SMI_CONNECTION_ENTRY = SMI_IDRIVER_CONNECTION* (*)(SMI_ICONTEXT* owner);
using SMI_LISTENER_ENTRY = SMI_IDRIVER_LISTENER* (*)(SMI_ICONTEXT* owner);

class SMI_ISERVICE_MANAGER : public KX_UNKNOWN {
public:
    virtual void lock() = 0; // recursive; it makes one step of looking for a factory and registering it
    virtual void unlock() = 0;

    // KX_OK or SMI_DRIVER_REPLACED. A module lies beside the engine or is named by its full path. It is
    // loaded on first use, stays, and exports "GetConnection_" and "GetListener_" with the driver's name. The
    // driver name "name@module" registers the module when it is used.
    virtual int32_t registerDriver(const char16_t* name, SMI_CONNECTION_ENTRY connection,
                                   SMI_LISTENER_ENTRY listener) = 0;
    virtual int32_t registerDriverModule(const char16_t* name, const char16_t* module) = 0;

    // For the connections made from now on; null takes it out. The id is never SMI_ERROR_SERVICE.
    virtual void registerServiceFactory(uint8_t id, SMI_ISERVICE_FACTORY* factory) = 0;
    virtual Counted<SMI_ISERVICE_FACTORY> getServiceFactory(uint8_t id) = 0;

    virtual Counted<SMI_ICONNECTION> createConnection() = 0;
    // The manager holds a listener until it is given back, and so does each of its connections. It stops when
    // the last of them lets go.
    virtual SMI_ILISTENER* createListener() = 0;
    virtual void releaseListener(SMI_ILISTENER* listener) = 0;

    virtual uint32_t getTickCount() = 0; // milliseconds, which wrap

protected:
    ~SMI_ISERVICE_MANAGER() = default;
};

// The one of the process, made on first use and never ended. No reference comes with it.
SMI_ISERVICE_MANAGER& smi_service_manager();

// For the end of a run: the first stops all listeners and sends their clients away, and the second also
// breaks the links that are left, so that the threads of the drivers end.
void smi_send_clients_away();
void smi_end_all_links();
