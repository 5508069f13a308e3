// Requests: the one way in which work gets from one thread or session to another. Any thread adds them to a
// session's queue (host/requests/obqueue.h); the session's own thread executes them
// (host/requests/obdispatch.h).
//
// A synchronous request runs under the id of its sender's logical thread. So a call back into the sender is
// known as nested, and is served while he waits for the reply.
#pragma once

#include "h/obhost.h"
#include "kx_counted.h"

constexpr int32_t OB_SEND_AGAIN = static_cast<int32_t>(0x80040C60); // a transport has mended its failure
constexpr int32_t OB_NO_REPLY = static_cast<int32_t>(0x80040C70);   // the wait ended without one
constexpr int32_t OB_REPLY_UNEXPECTED = static_cast<int32_t>(0x80040C72);

class OB_REQUEST : public KX_COUNTED<> {
public:
    enum Kind {
        LOCAL,       // posted within the session, or by its windows
        REMOTE,      // posted by another session
        SYNCHRONOUS, // its sender waits
        RELEASE,     // another session has let go of an object; served in every wait, or they would pile up
        REPLY,       // no work: it ends the wait for the request of the same sequence number
    };

    explicit OB_REQUEST(Kind kind = LOCAL);

    // One of these is called, on the session's thread: `abort` too, when `execute` has thrown.
    virtual int32_t execute(COB_THIS* ctx) = 0; // negative when it failed
    virtual int32_t abort(COB_THIS*) { return KX_FAIL; }
    virtual void cancel(COB_THIS*) {}

    virtual void markUsed() {} // the instances that a local one refers to

    bool setIdFromText(std::u16string_view text); // "{0643C2D3-BF4A-11D1-97B1-00805F8A4832}"

    const Kind kind;
    uint32_t sequence_number;
    KX_GUID id = {}; // of the logical thread
};

class OB_REPLY_REQUEST : public OB_REQUEST {
public:
    OB_REPLY_REQUEST(uint32_t answered, int32_t result) : OB_REQUEST(REPLY), result_(result) {
        sequence_number = answered;
    }
    int32_t execute(COB_THIS*) override { return result_; } // that of the request

private:
    const int32_t result_;
};

// A synchronous request between sessions of this process. Its sender gets a reply whatever becomes of it.
class OB_LOCAL_REQUEST : public OB_REQUEST {
public:
    OB_LOCAL_REQUEST();
    ~OB_LOCAL_REQUEST() override;

    // The whole exchange, on the sender's thread. The result is that of `serve`, or a failure when the
    // request was refused, cancelled or aborted, or the wait given up: then `serve` may be running still.
    int32_t exchange(COB_THIS* sender, OB_REQUEST_QUEUE& target);

    int32_t execute(COB_THIS* ctx) final { return reply(serve(ctx)); }
    int32_t abort(COB_THIS*) final { return reply(KX_FAIL); }
    void cancel(COB_THIS*) final { reply(KX_FAIL); }

private:
    virtual int32_t serve(COB_THIS* ctx) = 0;
    int32_t reply(int32_t result);

    Counted<OB_REQUEST_QUEUE> sender_;
};

// Only the session's own thread waits for replies. Without a queue that fails.
KX_API int32_t ob_get_queue_id(COB_THIS* ctx, KX_GUID* out); // of the logical thread now served
// With the flag the thread runs a message loop of its own, in which requests are executed too.
KX_API int32_t ob_set_external_message_loop(COB_THIS* ctx, uint32_t flag);
