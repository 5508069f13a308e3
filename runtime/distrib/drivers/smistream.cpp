/*
 * Carries messages over a stream socket as frames: a fixed head, then the body. connect and serve
 * hand an opened socket to adopt and start one reader thread, which passes messages to the handler
 * until the link ends. Any thread may send, but takeTurn lets one write at a time. lock_ guards
 * the changes of state_ and the turn, and changed_ wakes those who wait for either. shutDown gives
 * the state before, so a loss is told only when this end hasn't disconnected. The listener accepts
 * clients on its own thread and serves those that admit lets in.
 */
#include "distrib/drivers/smistream.h"

#include "os/os_process.h"
#include "shr/services/shr_process.h"

#include <bit>
#include <cerrno>
#include <thread>

namespace {

constexpr size_t INPUT_SIZE = 8 * 1024; // one read brings a whole small frame, or several
constexpr size_t MOST_READ_AHEAD = 64 * 1024 * 1024;
constexpr size_t FIRST_BODY_ROOM = 64 * 1024;
constexpr uint32_t READ_AHEAD_INTERVAL_MS = 1;
constexpr uint32_t CLIENT_SILENCE_MS = 180'000; // Others may wait for what a lost client has locked.
constexpr auto ACCEPT_PAUSE = std::chrono::milliseconds(50);

enum Control : uint32_t { NO_CONTROL, CLOSE_REQUEST, CLOSE_ACKNOWLEDGEMENT };

template <class Condition>
bool wait_for(std::condition_variable& changed, std::unique_lock<std::mutex>& guard, uint32_t ms,
              Condition condition) {
    if (ms != OS_FOREVER)
        return changed.wait_for(guard, std::chrono::milliseconds(ms), condition);
    changed.wait(guard, condition);
    return true;
}

} // namespace

// This is the stored form.
struct SMI_STREAM_CONNECTION::Frame {
    // Four fields of 4 bytes and two reserved ones make 24, which bit_cast needs to match exactly.
    static constexpr size_t SIZE = 24;
    using Stored = std::array<uint8_t, SIZE>;
    static_assert(std::endian::native == std::endian::little);

    uint32_t length = 0;
    uint32_t is_data = 0;
    uint32_t control = NO_CONTROL;
    uint32_t cookie = 0;
    uint32_t reserved[2] = {};
};

// --- Opening and closing -----------------------------------------------------------------------------------

int32_t SMI_STREAM_CONNECTION::connect(const SMI_CONNECT_INFO& info) {
    if (state_ != State::New)
        return report(*owner_, SMI_DRIVER_NUMBERS, SMI_ALREADY_CONNECTED);
    // open gets the unset value as it is, because the drivers differ in how long they wait without
    // one.
    const std::optional<uint32_t> timeout_ms = owner_->getPositiveProperty(u"TimeOut");
    timeout_ms_ = timeout_ms.value_or(DEFAULT_TIMEOUT_MS);
    // Must stay above zero, or write would never get on.
    if (const std::optional<uint32_t> size = owner_->getPositiveProperty(u"BufSize"))
        piece_size_ = *size;

    OsSocket socket;
    if (const int32_t result = open(*owner_, info, timeout_ms, &socket); result < 0)
        return result;
    if (!adopt(std::move(socket)))
        return report(*owner_, SMI_DRIVER_NUMBERS, SMI_NOT_CONNECTED);
    if (startReader())
        return KX_OK;
    shutDown();
    return report(*owner_, SMI_DRIVER_NUMBERS, KX_OUT_OF_MEMORY);
}

void SMI_STREAM_CONNECTION::serve(OsSocket socket, SMI_ICONNECTION_HANDLER& listener) {
    // openConnection is asked only after adopt, so the connection is live when the listener sees
    // it. A refusal shuts the socket down.
    if (!adopt(std::move(socket)) || !listener.openConnection(*this))
        return void(shutDown());
    idle_silence_ms_ = CLIENT_SILENCE_MS;
    awaitReplies(false);
    login_deadline_ = OsDeadline(handler_->limits().login_ms);
    // Without a reader nobody else would tell the handler of the loss. If the state before wasn't
    // Connected, this end has disconnected itself and needs no word.
    if (!startReader() && shutDown() == State::Connected)
        handler_->connectionLost(SMI_LINK_END::Broken);
}

// Fails when another thread has disconnected meanwhile.
bool SMI_STREAM_CONNECTION::adopt(OsSocket socket) {
    const std::lock_guard guard(lock_);
    if (state_ != State::New)
        return false;
    socket_ = std::move(socket);
    state_ = State::Connected;
    return true;
}

// The new thread waits for the lock, so it knows itself as the reader before it does anything.
bool SMI_STREAM_CONNECTION::startReader() {
    const std::lock_guard guard(lock_);
    // The thread holds a reference, so the object stays alive until runReader returns.
    reader_ = os_thread_start([self = Counted(this)] { self->runReader(); });
    return reader_ != OS_NO_THREAD;
}

// Frees all who wait, and gives the state before.
SMI_STREAM_CONNECTION::State SMI_STREAM_CONNECTION::shutDown() {
    const std::lock_guard guard(lock_);
    // The exchange lets just one caller see Connected, so the handler hears of a loss once at
    // most.
    const State before = state_.exchange(State::Closed);
    socket_.shut_down();
    changed_.notify_all();
    return before;
}

int32_t SMI_STREAM_CONNECTION::disconnect() {
    std::unique_lock guard(lock_);
    const bool was_connected = state_ == State::Connected;
    // Closing refuses new sends and lets the reader go on for the acknowledgement. A second call
    // finds it set, sends no request of its own and shuts down at once.
    if (was_connected)
        state_ = State::Closing;
    guard.unlock();

    if (was_connected && handler_->limits().peer != SMI_PEER::Stranger) {
        const OsDeadline deadline(timeout_ms_);
        // Stored before the request goes out, since the reader may take the acknowledgement at
        // once on its own thread.
        cookie_ = shr_next_unique_id();
        if (writeControl({.control = CLOSE_REQUEST, .cookie = cookie_}, deadline) &&
            reader_ != OS_NO_THREAD) {
            if (isReader()) { // it takes the acknowledgement when it is back in its loop
                // The reader can't wait for itself. This deadline limits its further reads, so a
                // peer that never answers can't hold it.
                read_deadline_ = deadline;
                return KX_OK;
            }
            guard.lock();
            wait_for(changed_, guard, deadline.remaining(), [&] { return state_ == State::Closed; });
            guard.unlock();
        }
    }
    shutDown();
    return KX_OK;
}

void SMI_STREAM_CONNECTION::waitForDisconnect() {
    std::unique_lock guard(lock_);
    if (reader_ != OS_NO_THREAD && !isReader())
        wait_for(changed_, guard, timeout_ms_, [&] { return state_ == State::Closed; });
}

// --- Writing -----------------------------------------------------------------------------------------------
// The reader writes too, when a service answers at once. If it merely waited for its turn or for room, and
// the peer's reader did the same, neither would ever make room for the other. So it reads ahead while it
// waits.

int32_t SMI_STREAM_CONNECTION::send(SMI_MESSAGE& message) {
    const OsSocket::Bytes body = message.getBuffer();
    if (body.size() > UINT32_MAX)
        return report(*owner_, SMI_DRIVER_INCOMPLETE);

    const OsDeadline deadline(handler_->limits().taking_ms);
    if (!takeTurn(deadline))
        return reportFailure(*owner_, Failure::Writing, ETIMEDOUT);
    // Looked at only with the turn, because the link may have ended during the wait. An
    // unconnected link leaves an empty result, which counts as success, so the socket isn't
    // touched.
    const bool is_connected = state_ == State::Connected;
    const OsSocketResult written =
        is_connected ? write({.length = static_cast<uint32_t>(body.size()), .is_data = 1}, body, deadline)
                     : OsSocketResult{};
    if (!written) // Nothing can follow a part of a frame; the reader notices this, and tells the owner.
        socket_.shut_down();
    endTurn();

    if (!is_connected)
        return report(*owner_, SMI_DRIVER_NUMBERS, SMI_NOT_CONNECTED);
    if (written)
        return KX_OK;
    reportFailure(*owner_, Failure::Writing, written.system_error);
    return report(*owner_, SMI_DRIVER_NUMBERS, SMI_REQUEST_ABORTED);
}

void SMI_STREAM_CONNECTION::awaitReplies(bool are_awaited) {
    socket_.limit_silence(are_awaited ? OS_REPLY_SILENCE_MS : idle_silence_ms_);
}

bool SMI_STREAM_CONNECTION::writeControl(const Frame& frame, const OsDeadline& deadline) {
    if (!takeTurn(deadline))
        return false;
    const OsSocketResult written = write(frame, {}, deadline);
    endTurn();
    return static_cast<bool>(written);
}

bool SMI_STREAM_CONNECTION::takeTurn(const OsDeadline& deadline) {
    std::unique_lock guard(lock_);
    while (is_writing_) {
        uint32_t ms = deadline.remaining();
        if (ms == 0)
            return false;
        if (isReader()) {
            // Reading ahead must not hold the lock, or the writer couldn't end its turn.
            guard.unlock();
            // While more may arrive, the reader comes back after 1 ms; otherwise it can sleep out
            // its time.
            if (readAhead())
                ms = std::min(ms, READ_AHEAD_INTERVAL_MS);
            guard.lock();
        }
        wait_for(changed_, guard, ms, [&] { return !is_writing_; });
    }
    is_writing_ = true;
    return true;
}

void SMI_STREAM_CONNECTION::endTurn() {
    const std::lock_guard guard(lock_);
    is_writing_ = false;
    changed_.notify_all();
}

OsSocketResult SMI_STREAM_CONNECTION::write(const Frame& frame, OsSocket::Bytes body,
                                            const OsDeadline& deadline) {
    const auto stored = std::bit_cast<Frame::Stored>(frame);
    OsSocket::Bytes head = stored;
    while (!head.empty() || !body.empty()) {
        // With pieces of 4096 bytes, a body of 5000 goes out as 24 + 4072 and then 928.
        const size_t of_head = std::min(head.size(), piece_size_);
        const size_t of_body = std::min(body.size(), piece_size_ - of_head);
        const OsSocketResult written = writePiece(head.first(of_head), body.first(of_body), deadline);
        if (!written)
            return written;
        // A send may take less than offered. Of 1000 bytes taken, 24 finish the head and 976 come
        // off the body; of 10, the body loses none.
        body = body.subspan(written.count - std::min(written.count, of_head));
        head = head.subspan(std::min(written.count, of_head));
    }
    return {};
}

OsSocketResult SMI_STREAM_CONNECTION::writePiece(OsSocket::Bytes first, OsSocket::Bytes second,
                                                 const OsDeadline& deadline) {
    // Starts afresh with each piece, so it limits the time without progress, while deadline limits
    // the whole.
    const OsDeadline pause(handler_->limits().pause_ms);
    const auto remaining = [&] {
        return std::min(deadline.remaining(), pause.remaining());
    };
    while (isReader() && remaining()) {
        const OsSocketResult written = socket_.send(first, second, 0);
        if (written.error != OsSocketError::TimedOut)
            return written;
        if (!readAhead())
            break;
        socket_.wait(OsSocket::READABLE | OsSocket::WRITABLE, remaining());
    }
    // Other threads come straight here, as does the reader when reading ahead has no more sense.
    // With no time left this is a last try without waiting.
    return socket_.send(first, second, remaining());
}

// --- Reading -----------------------------------------------------------------------------------------------

void SMI_STREAM_CONNECTION::runReader() {
    std::unique_lock{lock_}.unlock(); // startReader has finished
    SMI_LINK_END how = SMI_LINK_END::Broken;
    try {
        input_.resize(INPUT_SIZE);
        how = readFrames();
    } catch (const std::bad_alloc&) {
        reportFromReader(Failure::NoMemory, ENOMEM);
    } catch (...) {
        shr_report_exception("receiving a message");
    }
    // After disconnect the state is Closing or Closed, and the handler isn't told of an end that
    // this side asked for.
    if (shutDown() == State::Connected)
        handler_->connectionLost(how);
}

SMI_LINK_END SMI_STREAM_CONNECTION::readFrames() {
    // Closing doesn't end the loop, because the acknowledgement is still to come.
    for (Frame::Stored stored; state_ != State::Closed && read(stored);) {
        const auto frame = std::bit_cast<Frame>(stored);
        if (frame.length != 0) {
            const Counted<SMI_MESSAGE> message = frame.is_data == 1 ? readMessage(frame.length) : nullptr;
            if (!message)
                break;
            handler_->processMessage(*message);
        } else if (frame.control == CLOSE_REQUEST) {
            writeControl({.control = CLOSE_ACKNOWLEDGEMENT, .cookie = frame.cookie}, OsDeadline(timeout_ms_));
            return SMI_LINK_END::ClosedByPeer;
        } else if (frame.control == CLOSE_ACKNOWLEDGEMENT && frame.cookie != 0 && frame.cookie == cookie_) {
            // Only the cookie of this end's own request counts; an acknowledgement with another
            // one is passed over.
            return SMI_LINK_END::ClosedByPeer;
        }
    }
    return SMI_LINK_END::Broken;
}

// The length is only the peer's word, so the room grows with what has really arrived.
Counted<SMI_MESSAGE> SMI_STREAM_CONNECTION::readMessage(size_t length) {
    const SMI_PEER_LIMITS limits = handler_->limits();
    size_t size = length;
    // Before admission the lengths add up: with a limit of 1000 bytes, two messages of 600 fail at
    // the second, though each alone would fit.
    if (limits.peer != SMI_PEER::Admitted)
        size = before_admission_ += length;
    if (size > limits.message_size) {
        reportFromReader(Failure::NoMemory, EMSGSIZE);
        return nullptr;
    }
    const Counted<SMI_MESSAGE> message = handler_->createMessage(std::min(length, FIRST_BODY_ROOM));
    message->clear();
    for (size_t arrived = 0; arrived < length;) {
        // The room at most doubles: 200 KB come as 64, 64 and 72, so a false length costs little
        // memory.
        const size_t piece = std::min(length - arrived, std::max(arrived, FIRST_BODY_ROOM));
        if (!read({message->getWritePointer(piece), piece}))
            return nullptr;
        arrived += piece;
        message->setPosition(arrived);
    }
    return message;
}

// Fills the room exactly, or fails. What is large doesn't go by way of the input buffer.
bool SMI_STREAM_CONNECTION::read(std::span<uint8_t> room) {
    for (;;) {
        const size_t buffered = std::min(room.size(), input_end_ - input_begin_);
        std::copy_n(input_.data() + input_begin_, buffered, room.data());
        input_begin_ += buffered;
        room = room.subspan(buffered);
        if (room.empty())
            return true;

        const uint32_t ms = timeToRead();
        if (ms == 0)
            return false;
        // The buffer is empty here, or the room would be full, so reading straight into the room
        // skips no bytes.
        const bool is_large = room.size() >= INPUT_SIZE;
        const OsSocketResult received = is_large ? socket_.receive(room, ms) : fillInput(ms);
        if (!received) {
            if (received.error != OsSocketError::Closed)
                reportFromReader(Failure::Reading, received.system_error);
            return false;
        }
        if (is_large)
            room = room.subspan(received.count);
    }
}

uint32_t SMI_STREAM_CONNECTION::timeToRead() {
    const bool is_stranger = handler_->limits().peer == SMI_PEER::Stranger;
    // The limits are asked anew for each receive, so the login deadline falls away once the peer
    // is no stranger.
    return std::min(read_deadline_.remaining(), is_stranger ? login_deadline_.remaining() : OS_FOREVER);
}

// The buffer grows when it is full, and shrinks again when it has been emptied.
OsSocketResult SMI_STREAM_CONNECTION::fillInput(uint32_t ms) {
    if (input_begin_ == input_end_) {
        input_begin_ = input_end_ = 0;
        // A new vector gives the memory back, which resizing wouldn't.
        if (input_.size() > INPUT_SIZE)
            input_ = std::vector<uint8_t>(INPUT_SIZE);
    } else if (input_end_ == input_.size()) {
        // With 3000 of 8192 bytes used up, the other 5192 move to the front and the buffer grows
        // to 10384.
        input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(input_begin_));
        input_end_ -= std::exchange(input_begin_, 0);
        input_.resize(std::max(2 * input_end_, INPUT_SIZE));
    }
    const OsSocketResult received = socket_.receive(std::span(input_).subspan(input_end_), ms);
    input_end_ += received.count;
    return received;
}

// Takes in what has arrived, and gives false when there is no sense in coming back for more. It throws
// nothing, since the caller may have the turn to write.
bool SMI_STREAM_CONNECTION::readAhead() try {
    const size_t most = std::min(MOST_READ_AHEAD, handler_->limits().message_size);
    while (input_end_ - input_begin_ < most) {
        // With no waiting, TimedOut means only that nothing is there yet, so coming back makes
        // sense; a closed or failed socket gives false.
        if (const OsSocketResult received = fillInput(0); !received)
            return received.error == OsSocketError::TimedOut;
    }
    return false;
} catch (const std::bad_alloc&) {
    return false;
}

void SMI_STREAM_CONNECTION::reportFromReader(Failure failure, int32_t system_error) {
    if (const Counted<SMI_ICONTEXT> owner = handler_->holdOwner(); owner && state_ == State::Connected)
        reportFailure(*owner, failure, system_error);
}

// --- Listening ---------------------------------------------------------------------------------------------

int32_t SMI_STREAM_LISTENER::listen(const SMI_CONNECT_INFO& info) {
    if (const int32_t result = open(*owner_, info, &socket_); result < 0)
        return result;
    spare_ = os_take_descriptor();
    if (os_thread_start([self = Counted(this)] { self->acceptClients(); }) != OS_NO_THREAD)
        return KX_OK;
    stopListening();
    return report(*owner_, SMI_DRIVER_NUMBERS, KX_OUT_OF_MEMORY);
}

int32_t SMI_STREAM_LISTENER::stopListening() {
    // Set before the socket is shut down, so that the accept this wakes finds it.
    is_stopped_ = true;
    socket_.shut_down();
    return KX_OK;
}

// A failure, such as having no descriptor left, may pass. It is reported once, and the server goes on. A
// client who can't even be refused would wait for ever, so one descriptor is kept for that.
void SMI_STREAM_LISTENER::acceptClients() {
    for (bool was_failing = false;;) {
        OsSocket client;
        OsSocketResult accepted = socket_.accept(&client);
        if (accepted.system_error == EMFILE) {
            // Letting go of the spare makes room for one more descriptor, so the waiting client
            // can be accepted.
            spare_ = nullptr;
            const OsSocketResult full = std::exchange(accepted, socket_.accept(&client));
            spare_ = os_take_descriptor();
            // If the spare can't be had back, the client holds the last descriptor. It is dropped,
            // and the round counts as the first failure. Otherwise a descriptor has come free and
            // the client is served.
            if (accepted && !spare_) {
                client = {};
                spare_ = os_take_descriptor();
                accepted = full;
            }
        }
        if (is_stopped_)
            return;
        if (!accepted) {
            if (const Counted<SMI_ICONTEXT> owner = handler_->holdOwner(); owner && !was_failing)
                reportAcceptFailure(*owner, accepted.system_error);
            // Without a pause a lasting failure would keep this loop busy.
            std::this_thread::sleep_for(ACCEPT_PAUSE);
        } else if (const Counted<SMI_STREAM_CONNECTION> end = admit(client)) {
            end->serve(std::move(client), *handler_);
        }
        was_failing = !accepted;
    }
}
