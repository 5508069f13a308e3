// A connection as the manager and its listener know it. What it promises to all others stands in smi.h.
#pragma once

#include "distrib/manager/smicommon.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <unordered_map>

class SMI_LISTENER;
class SMI_SERVICE_MANAGER;

class SMI_CONNECTION final : public SMI_COMMON<SMI_ICONNECTION> {
public:
    explicit SMI_CONNECTION(SMI_SERVICE_MANAGER& manager);

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;

    int32_t connect() override;
    void attachDriver(SMI_IDRIVER_CONNECTION& driver) override { attachDriverConnection(driver, nullptr); }
    int32_t disconnect() override;
    int32_t waitForDisconnect() override;
    void close() override;
    bool isLinkUp() override;

    Counted<SMI_MESSAGE> createMessage() override { return createMessage(0); }
    int32_t sendMessage(SMI_MESSAGE& message, SMI_SEND how) override;
    int32_t waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) override;
    void awaitReplies(bool are_awaited) override;
    void setReplyHandler(SMI_IREPLY_HANDLER& handler) override;
    Counted<SMI_IREPLY_HANDLER> getReplyHandler() override;

    void setService(uint8_t id, SMI_ISERVICE* service) override;
    Counted<SMI_ISERVICE> getService(uint8_t id) override;
    void shutdownServices(const char16_t* client_id) override;
    Counted<SMI_ILISTENER> getListener() override;
    void setPeer(SMI_PEER peer) override;

    void shareObjects(IOB_ConnectionContext* context, std::shared_ptr<SMI_ERROR> error,
                      std::shared_ptr<SMI_PROPERTY> properties, SMI_JOURNAL& journal) override;
    void setJournal(SMI_JOURNAL& journal) override;
    void setRuntimeError(const RT_ERROR_STRUCT& record) override;
    RT_ERROR_STRUCT getRuntimeError() override;

    void addObject(KX_UNKNOWN& object) override;
    void removeObject(KX_UNKNOWN& object) override;
    void removeAllObjects() override;
    bool hasObject(KX_UNKNOWN& object) override;

    void attachDriverConnection(SMI_IDRIVER_CONNECTION& driver, SMI_LISTENER* listener);
    void markLinkDown() { is_link_up_ = false; }       // requests are refused until there is a new link
    bool wasAdmitted() const { return was_admitted_; } // at a server's end
    void breakLink();                                  // ends the link as if it were lost
    void awaitSendOff(std::chrono::steady_clock::time_point limit); // of the client, at a server's end

    // Whether it has been silent for longer than the time-out, no request is being handed to a service, and
    // all services agree to close it. `remaining` is what is left of the time-out.
    bool checkIdle(uint32_t timeout_ms, uint32_t* remaining);

private:
    class MessageHandler;
    using Services = std::map<uint8_t, Counted<SMI_ISERVICE>>;

    // Each link has a handler of its own, so that nothing that comes late from an old one touches the next.
    struct Link {
        Counted<SMI_IDRIVER_CONNECTION> driver;
        Counted<MessageHandler> handler;
    };

    ~SMI_CONNECTION() override;

    Link currentLink();
    Link beginLink(SMI_IDRIVER_CONNECTION& driver, SMI_LISTENER* listener = nullptr);
    bool takeLink(const Link& link);
    int32_t endLink(const Link& link);
    void connectionLost(const Link& link, SMI_LINK_END how);

    Counted<SMI_MESSAGE> createMessage(size_t initial_size);
    int32_t transmit(SMI_MESSAGE& message, SMI_SEND how);
    int32_t processMessage(SMI_MESSAGE& message);
    int32_t serve(SMI_MESSAGE& request, SMI_ERROR* refusal);
    void refuse(uint32_t sequence_number, const SMI_ERROR& error);
    Services services();

    SMI_SERVICE_MANAGER& manager_;
    std::atomic<bool> is_link_up_ = true;
    std::atomic<bool> was_admitted_ = false;
    std::atomic<bool> is_serving_ = false; // a request is being handed to a service
    std::atomic<uint32_t> last_activity_;

    // The lock guards all that follows. What leaves it is released outside the lock.
    Link link_;
    std::optional<uint32_t> telling_loss_; // the thread that has taken a lost link, until it has told of it
    std::condition_variable_any changed_;  // the link has been taken, or its loss has been told
    Counted<SMI_LISTENER> listener_;
    Counted<SMI_IREPLY_HANDLER> reply_handler_;
    Services services_;
    std::unordered_multimap<KX_UNKNOWN*, Counted<KX_UNKNOWN>> kept_objects_;
};
