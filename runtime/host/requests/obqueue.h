// A session's request queue: four lists by priority, and the stack of the replies that its thread waits for.
//
// Other sessions may hold a queue beyond its session's end; it refuses all from then on. No request is
// executed or released under the queue's lock.
#pragma once

#include "host/requests/obrequest.h"
#include "ws/ws_message.h"

#include <deque>
#include <optional>
#include <vector>

constexpr uint32_t OB_LOG_REQUESTS = 38;

enum OB_DISPATCH_MODE : uint32_t {
    OB_DISPATCH_ALL = 0,
    OB_DISPATCH_LOCAL = 1,  // nested and local requests
    OB_DISPATCH_NESTED = 2, // while waiting for a reply
};

class OB_REQUEST_QUEUE final : public KX_COUNTED<> {
public:
    explicit OB_REQUEST_QUEUE(COB_THIS* ctx);

    // --- For any thread ---

    // KX_FAIL once the queue is closing, OB_REPLY_UNEXPECTED for a reply that nobody waits for. A synchronous
    // request from the session's own thread that isn't nested is executed at once, and the result is its own.
    int32_t add(OB_REQUEST* request);
    bool hasRequests(OB_DISPATCH_MODE mode);
    size_t requestCount();
    bool isClosing();
    void abortReplyWaits();
    // Takes no more requests, and ends the session's loops when they have served those that are there. When
    // the session has a thread of its own, and this is another one, it waits for that; the thread then ends
    // the session if that is asked for. KX_FAIL the second time.
    int32_t shutDown(bool end_session);

    // --- While the session lives ---

    bool isOwnerThread() const; // any thread is, as long as the session has none
    uint32_t logId() const { return own_id_.data1; }

    // --- For the session's thread ---

    bool isBusy(); // with requests, or with a script
    KX_GUID currentId();
    void setCurrentId(const KX_GUID& id);

    Counted<OB_REQUEST> next(OB_DISPATCH_MODE mode); // null when there is none
    struct Posted {
        uint64_t all = 0;
        size_t waiting = 0;
    };
    Posted posted(); // the calls that the session has posted to itself
    // True when there may be work or a reply now; false when the queue is shut down, or the wait failed.
    bool waitForWork(OB_DISPATCH_MODE mode, WsWake wake);
    // When a loop ends. A sent message can have begun it inside a wait, whose signal it may have taken.
    void wakeOuterWait();
    void markPending(); // for the collector

    void expectReply(uint32_t sequence_number);
    void forgetReply(uint32_t sequence_number);
    std::optional<uint32_t> awaitedReply(); // the innermost one's number
    // Ends the innermost wait with 0, or with OB_NO_REPLY when it was aborted; KX_FAIL while it goes on.
    int32_t takeReply(Counted<OB_REQUEST>* reply);

    // While no dispatch loop runs, the notify window brings requests into the thread's message loop.
    bool createNotifyWindow();
    bool setLooping(bool looping); // gives the state before
    void dispatchPending();

    bool signalShutDownDone(); // true when the session is to be ended
    void cancelAll();
    void close(); // the session ends

private:
    enum List { NESTED, SYNCHRONOUS, LOCAL, REMOTE, LISTS };

    struct Waiting {
        Counted<OB_REQUEST> request;
        uint64_t came; // when so many had been taken
    };

    struct ReplyWait {
        uint32_t sequence_number;
        Counted<OB_REQUEST> reply = {};
        bool aborted = false;
    };

    // Under the lock.
    List firstList(OB_DISPATCH_MODE mode) const; // that the mode serves and that has a request; else LISTS
    List listInTurn(OB_DISPATCH_MODE mode);      // from which the next one is taken
    List listFor(const OB_REQUEST& request) const;
    int32_t deliver(Counted<OB_REQUEST>& reply);
    void signal();
    void notify();

    const KX_GUID own_id_;
    OsEvent work_;
    bool waiting_ = false; // for it
    std::mutex lock_;
    COB_THIS* session_; // null once it is closed
    std::deque<Waiting> lists_[LISTS];
    uint64_t posted_ = 0;
    uint64_t taken_ = 0;
    bool gave_way_ = false; // the last turn was that of one that had waited long
    std::vector<ReplyWait> waits_;
    KX_GUID current_id_ = own_id_;
    bool closing_ = false;
    bool ends_session_ = false;
    std::shared_ptr<OsEvent> shutdown_done_; // while somebody waits for it
    bool looping_ = false;
    WsWindow notify_window_ = 0;
    bool notified_ = false;
};
