/*
 * Keeps at most one armed fault and lets it hit the calls that follow. Scripts arm and release
 * through serve, while strike takes the fault and holds the call, spoils its reply or answers in
 * its place. Calls may come on several threads, so the shared state is only touched under lock_.
 */
#include "appserver/server/faults.h"

#include "appserver/zepcorba.h"

namespace zepd {

namespace {

// The order must be that of Fault::Kind, because serve casts the index: "shorten" at 2 becomes
// Fault::Shorten.
constexpr std::string_view KIND_NAMES[] = {"hold",      "cut",    "shorten", "close",
                                           "transient", "system", "user",    "count"};

// These are places in a reply.
constexpr size_t LITTLE_ENDIAN_AT = 6, KIND_AT = 7, SIZE_AT = 8, HEADER_SIZE = 12, VALUES_AT = 24;
constexpr char CLOSE_CONNECTION = 5;

void resize_message(std::string& message, size_t size) {
    message.resize(std::min(size, message.size()));
    for (size_t byte = 0; byte < 4; ++byte) {
        // Writes the size in the message's own byte order. The lowest byte goes to SIZE_AT in a
        // little-endian message and to SIZE_AT + 3 in the other.
        message[SIZE_AT + (message[LITTLE_ENDIAN_AT] ? byte : 3 - byte)] =
            static_cast<char>((message.size() - HEADER_SIZE) >> 8 * byte);
    }
}

} // namespace

void Faults::arm(Fault fault) {
    const std::scoped_lock lock(lock_);
    // Arming another kind doesn't free calls that are held; only release does.
    is_holding_ |= fault.kind == Fault::Hold;
    armed_ = std::move(fault);
}

void Faults::release() {
    const std::scoped_lock lock(lock_);
    is_holding_ = false;
    released_.notify_all();
}

void Faults::serve(ZepCall& call) {
    if (call.operation.starts_with("release"))
        return release();
    if (!call.operation.starts_with("arm"))
        throw CORBA_BAD_OPERATION();
    const auto* name = std::ranges::find(KIND_NAMES, zep_read<ZepString>(call.stream).view());
    if (name == std::end(KIND_NAMES))
        throw CORBA_BAD_PARAM();
    // Braces are evaluated from left to right, so the number is read before the text.
    arm({static_cast<Fault::Kind>(name - KIND_NAMES), zep_read<int32_t>(call.stream),
         zep_read<ZepString>(call.stream).c_str()});
}

std::optional<Fault> Faults::take() {
    const std::scoped_lock lock(lock_);
    const bool repeats = armed_ && (armed_->kind == Fault::Close || armed_->kind == Fault::Transient);
    // Armed with 2, the first call leaves 1 and the fault stays; the second reaches 0 and removes
    // it.
    return repeats && --armed_->number > 0 ? armed_ : std::exchange(armed_, std::nullopt);
}

bool Faults::strike(ZepCall& call) {
    const std::optional<Fault> fault = take();
    if (!fault)
        return true;
    const auto size = static_cast<size_t>(fault->number);
    switch (fault->kind) {
    case Fault::Hold: {
        std::unique_lock lock(lock_);
        // If release came after take, the flag is already down and the wait ends at once.
        released_.wait(lock, [&] { return !is_holding_; });
        return true;
    }
    case Fault::Cut:
        // Returning false has the connection closed after these bytes. The size is captured by
        // value, as the lambda runs after strike has returned.
        call.before_sending = [size](std::string& message) {
            message.resize(std::min(size, message.size()));
            return false;
        };
        return true;
    case Fault::Shorten:
        call.before_sending = [size](std::string& message) {
            resize_message(message, VALUES_AT + size);
            return true;
        };
        return true;
    case Fault::Close:
        call.before_sending = [](std::string& message) {
            // Such a message is a header alone, so its size becomes 0.
            resize_message(message, HEADER_SIZE);
            message[KIND_AT] = CLOSE_CONNECTION;
            return false;
        };
        break;
    case Fault::Transient: call.stream->code = ZEP_TRANSIENT; break;
    case Fault::System: call.stream->code = fault->number; break;
    case Fault::User:
        call.stream->ops->begin_exception(call.stream);
        zep_write(call.stream, fault->text.c_str());
        break;
    case Fault::Count: zep_write(call.stream, uint32_t{4'000'000'000}); break;
    }
    return false;
}

} // namespace zepd
