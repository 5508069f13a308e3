#include "distrib/manager/smireplies.h"

auto SMI_DEFAULT_REPLY_HANDLER::find(uint32_t sequence_number) -> std::list<Wait>::iterator {
    return std::ranges::find(waits_, sequence_number, &Wait::sequence_number);
}

void SMI_DEFAULT_REPLY_HANDLER::beginWait(uint32_t sequence_number) {
    const std::lock_guard guard(lock_);
    waits_.push_front({sequence_number});
}

void SMI_DEFAULT_REPLY_HANDLER::forgetWait(uint32_t sequence_number) {
    const std::lock_guard guard(lock_);
    if (const auto wait = find(sequence_number); wait != waits_.end())
        waits_.erase(wait);
}

int32_t SMI_DEFAULT_REPLY_HANDLER::deliverReply(uint32_t sequence_number, bool more_replies,
                                                SMI_MESSAGE& reply) {
    std::unique_lock guard(lock_);
    const auto wait = find(sequence_number);
    if (wait == waits_.end() || wait->is_complete)
        return SMI_REPLY_NOT_AWAITED;
    wait->replies.emplace_back(&reply);
    wait->is_complete = !more_replies;
    guard.unlock();
    changed_.notify_all();
    return KX_OK;
}

int32_t SMI_DEFAULT_REPLY_HANDLER::waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) {
    *reply = nullptr;
    std::unique_lock guard(lock_);
    auto wait = waits_.end();
    changed_.wait(guard, [&] {
        wait = find(sequence_number);
        return wait == waits_.end() || wait->is_complete || !wait->replies.empty();
    });
    if (wait == waits_.end())
        return KX_FAIL;

    if (!wait->replies.empty()) {
        *reply = std::move(wait->replies.front());
        wait->replies.pop_front();
    }
    if (wait->is_complete && wait->replies.empty())
        waits_.erase(wait);
    return *reply ? KX_OK : KX_FAIL;
}

void SMI_DEFAULT_REPLY_HANDLER::cancelAll() {
    const std::lock_guard guard(lock_);
    for (Wait& wait : waits_)
        wait.is_complete = true;
    changed_.notify_all();
}
