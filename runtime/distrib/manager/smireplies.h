// The reply handler with which every connection begins: a thread that waits for a reply does nothing else.
// Any number of threads may wait at once, each for its own sequence number, and replies may come in any
// order.
#pragma once

#include "distrib/manager/smi.h"

#include <condition_variable>
#include <list>

class SMI_DEFAULT_REPLY_HANDLER final : public KX_COUNTED<SMI_IREPLY_HANDLER> {
public:
    void beginWait(uint32_t sequence_number) override;
    void forgetWait(uint32_t sequence_number) override;
    // SMI_REPLY_NOT_AWAITED when the reply is dropped.
    int32_t deliverReply(uint32_t sequence_number, bool more_replies, SMI_MESSAGE& reply) override;
    // KX_FAIL when the wait has been cancelled and has no reply left, or when there is no such wait.
    int32_t waitReply(uint32_t sequence_number, Counted<SMI_MESSAGE>* reply) override;
    void cancelAll() override;

private:
    struct Wait {
        uint32_t sequence_number;
        bool is_complete = false; // no further reply will come
        std::list<Counted<SMI_MESSAGE>> replies = {};
    };

    std::list<Wait>::iterator find(uint32_t sequence_number);

    std::mutex lock_;
    std::condition_variable changed_;
    std::list<Wait> waits_; // the newest first
};
