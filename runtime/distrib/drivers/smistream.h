// Messages over a stream socket: all that the pipe driver and the socket driver have in common. They add how
// a socket is opened, who is admitted, and the words for a failure.
//
// A frame begins with six little-endian u32: length, data, control, cookie, 0, 0.
//
//   message           length, 1, 0, 0       the bytes of the message follow
//   close request     0, 0, 1, cookie       nothing is sent after it
//   acknowledgement   0, 0, 2, that cookie  then both ends close
//
// Each end has a thread that reads. An end serves one link, and is never opened again.
#pragma once

#include "distrib/manager/smidriver.h"
#include "os/os_socket.h"
#include "os/os_thread.h"

#include <cstdio>

#include <condition_variable>

class SMI_STREAM_CONNECTION : public KX_COUNTED<SMI_IDRIVER_CONNECTION> {
public:
    void setOwner(SMI_ICONTEXT& owner) final { owner_ = &owner; }
    void setMessageHandler(SMI_IMESSAGE_HANDLER& handler) final { handler_ = &handler; }
    int32_t connect(const SMI_CONNECT_INFO& info) final;
    int32_t send(SMI_MESSAGE& message) final;
    void awaitReplies(bool are_awaited) final;
    int32_t disconnect() final;
    void waitForDisconnect() final;

    // Makes this the server's end of an accepted link, and offers it to the listener.
    void serve(OsSocket socket, SMI_ICONNECTION_HANDLER& listener);

protected:
    static constexpr uint32_t DEFAULT_TIMEOUT_MS = 1000;
    enum class Failure { Reading, Writing, NoMemory };

    explicit SMI_STREAM_CONNECTION(SMI_ICONTEXT* owner) : owner_(owner) {}

    // Opens a client's socket. The time is that of the property "TimeOut", if there is one.
    virtual int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info,
                         std::optional<uint32_t> timeout_ms, OsSocket* socket) = 0;
    virtual int32_t reportFailure(SMI_ICONTEXT& owner, Failure failure, int32_t system_error) = 0;

private:
    enum class State { New, Connected, Closing, Closed };
    struct Frame;

    bool adopt(OsSocket socket);
    bool startReader();
    bool isReader() const { return reader_ == os_thread_id(); }
    State shutDown();

    bool takeTurn(const OsDeadline& deadline);
    void endTurn();
    OsSocketResult write(const Frame& frame, OsSocket::Bytes body, const OsDeadline& deadline);
    OsSocketResult writePiece(OsSocket::Bytes first, OsSocket::Bytes second, const OsDeadline& deadline);
    bool writeControl(const Frame& frame, const OsDeadline& deadline);

    void runReader();
    SMI_LINK_END readFrames();
    Counted<SMI_MESSAGE> readMessage(size_t length);
    bool read(std::span<uint8_t> room);
    uint32_t timeToRead();
    OsSocketResult fillInput(uint32_t ms);
    bool readAhead();
    void reportFromReader(Failure failure, int32_t system_error);

    // What is set before the link opens:
    SMI_ICONTEXT* owner_;
    Counted<SMI_IMESSAGE_HANDLER> handler_;
    OsSocket socket_;
    size_t piece_size_ = SIZE_MAX;
    uint32_t timeout_ms_ = DEFAULT_TIMEOUT_MS;
    uint32_t idle_silence_ms_ = OS_FOREVER; // as that of `limit_silence`, while no reply is awaited

    std::mutex lock_; // never held while the socket is waited for
    std::condition_variable changed_;
    std::atomic<State> state_ = State::New; // changes under the lock
    std::atomic<uint32_t> reader_ = OS_NO_THREAD;
    std::atomic<uint32_t> cookie_ = 0; // of this end's close request
    bool is_writing_ = false;          // somebody has the turn to write a frame

    // What belongs to the reader:
    std::vector<uint8_t> input_;
    size_t input_begin_ = 0;
    size_t input_end_ = 0;
    OsDeadline read_deadline_;    // there is one when the reader itself has asked to close
    OsDeadline login_deadline_;   // for as long as the peer is a stranger
    size_t before_admission_ = 0; // bytes of messages
};

// Accepts links on a thread of its own, which goes on while earlier clients are served.
class SMI_STREAM_LISTENER : public KX_COUNTED<SMI_IDRIVER_LISTENER> {
public:
    void setConnectionHandler(SMI_ICONNECTION_HANDLER& handler) final { handler_ = &handler; }
    int32_t listen(const SMI_CONNECT_INFO& info) final;
    int32_t stopListening() override;

protected:
    explicit SMI_STREAM_LISTENER(SMI_ICONTEXT* owner) : owner_(owner) {}

    virtual int32_t open(SMI_ICONTEXT& owner, const SMI_CONNECT_INFO& info, OsSocket* socket) = 0;
    // A new end for the client, or null when he isn't admitted.
    virtual Counted<SMI_STREAM_CONNECTION> admit(const OsSocket& client) = 0;
    virtual void reportAcceptFailure(SMI_ICONTEXT& owner, int32_t system_error) = 0;

private:
    void acceptClients();

    SMI_ICONTEXT* const owner_;
    Counted<SMI_ICONNECTION_HANDLER> handler_;
    std::shared_ptr<std::FILE> spare_; // With its descriptor a client is refused when no other is left.
    OsSocket socket_;
    std::atomic<bool> is_stopped_ = false;
};
