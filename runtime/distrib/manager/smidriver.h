// What a transport driver provides, and what it is given. A driver moves the bytes of whole messages and
// doesn't look into them.
//
// A client's end:  entry, setMessageHandler, connect, send ..., disconnect, release. It serves one link.
// A server's end:  the driver's listener hands it to openConnection, which calls setOwner and
//                  setMessageHandler. Nothing may be delivered before that has returned, but the end may be
//                  used and closed in it.
//
// The owner isn't counted, and is certain to be there only during the calls that it makes. The driver's own
// threads go through their handler, which is counted and outlives the owner. They hold no lock while they
// call it, since the call may come back as a send or a disconnect. An operation that fails reports that to
// the owner and gives the code that was recorded.
#pragma once

#include "distrib/manager/smi.h"
#include "os/os_event.h"

// The texts are lent for the call, and are null when the property is absent.
struct SMI_CONNECT_INFO {
    uint16_t size = sizeof(SMI_CONNECT_INFO);
    const char16_t* location = nullptr;
    const char16_t* application = nullptr;
};

// What a link's peer may do for now. Without a listener there are no limits.
struct SMI_PEER_LIMITS {
    SMI_PEER peer = SMI_PEER::Admitted;
    size_t message_size = SIZE_MAX;  // in bytes; until he is admitted, of all his messages together
    uint32_t login_ms = OS_FOREVER;  // from the link's opening to his request for admission
    uint32_t taking_ms = OS_FOREVER; // for taking in a message
    uint32_t pause_ms = OS_FOREVER;  // in which he may take in nothing of it
};

class SMI_IMESSAGE_HANDLER : public KX_UNKNOWN {
public:
    virtual SMI_PEER_LIMITS limits() = 0;
    virtual Counted<SMI_ICONTEXT> holdOwner() = 0; // null when it has gone or has dropped this link
    virtual Counted<SMI_MESSAGE> createMessage(size_t initial_size) = 0;
    virtual int32_t processMessage(SMI_MESSAGE& message) = 0; // gives the result of the service, if one ran
    // Once, after the last message, for every end of the link that `disconnect` hasn't caused.
    virtual void connectionLost(SMI_LINK_END how) = 0;

protected:
    ~SMI_IMESSAGE_HANDLER() = default;
};

class SMI_ICONNECTION_HANDLER : public KX_UNKNOWN {
public:
    virtual Counted<SMI_ICONTEXT> holdOwner() = 0; // null when it has gone or has stopped
    [[nodiscard]] virtual bool openConnection(SMI_IDRIVER_CONNECTION& driver) = 0; // false: it is refused

protected:
    ~SMI_ICONNECTION_HANDLER() = default;
};

class SMI_IDRIVER_OBJECT : public KX_UNKNOWN {
public:
    // The template of the text for one of the driver's own error codes, or null.
    virtual const char16_t* getErrorText(uint16_t) { return nullptr; }

protected:
    ~SMI_IDRIVER_OBJECT() = default;

    template <class... Values>
    int32_t report(SMI_ICONTEXT& owner, uint32_t kind, Values... values) {
        return owner.reportDriverError(*this, kind, std::array<ShrValue, sizeof...(values)>{values...});
    }
};

// All from `connect` on may be called by several threads at once.
class SMI_IDRIVER_CONNECTION : public SMI_IDRIVER_OBJECT {
public:
    virtual void setOwner(SMI_ICONTEXT& owner) = 0;
    virtual void setMessageHandler(SMI_IMESSAGE_HANDLER& handler) = 0;

    virtual int32_t connect(const SMI_CONNECT_INFO& info) = 0;
    virtual int32_t send(SMI_MESSAGE& message) = 0; // whole, never mixed with another, and without keeping it
    virtual void awaitReplies(bool) {}              // as that of the connection
    // Is called before the owner lets go, whatever has become of the link. It frees all who wait in the
    // driver.
    virtual int32_t disconnect() = 0;
    virtual void waitForDisconnect() = 0; // until the peer has closed the link, or has had the time for it

protected:
    ~SMI_IDRIVER_CONNECTION() = default;
};

class SMI_IDRIVER_LISTENER : public SMI_IDRIVER_OBJECT {
public:
    virtual void setConnectionHandler(SMI_ICONNECTION_HANDLER& handler) = 0;
    virtual int32_t listen(const SMI_CONNECT_INFO& info) = 0;
    // Afterwards another listener can take the place. It may be called on any of the driver's own threads.
    virtual int32_t stopListening() = 0;

protected:
    ~SMI_IDRIVER_LISTENER() = default;
};
