// The engine's message pump: what a dispatch loop does with the window messages of its thread.
#pragma once

#include "host/requests/obdispatch.h"
#include "ws/ws_message.h"

constexpr uint32_t FN_WM_POSTED_ROUTINE = 0x808; // for the thread: only wakes it

// What every loop does with a message that it has retrieved: OLE and the accelerators may take it, and
// otherwise a key's character is queued and the message goes to its window.
KX_API void FN_DeliverMessage(COB_THIS* ctx, const WsMessage& message);

// It is the session's handler while it lives, in place of that of the loop further out.
class RT_StandardDispatchHandler final : public OB_DISPATCH_HANDLER {
public:
    // The loop of a host that polls ends with a WM_USER for the thread.
    explicit RT_StandardDispatchHandler(COB_THIS* ctx, bool polls = false);
    ~RT_StandardDispatchHandler() override;
    RT_StandardDispatchHandler(const RT_StandardDispatchHandler&) = delete;
    RT_StandardDispatchHandler& operator=(const RT_StandardDispatchHandler&) = delete;

    int32_t pumpOne(Pumped* out) override;
    bool takeExit() override;
    void idle() override {}

    std::optional<int32_t> quit_code() const { return quit_code_; } // once a WM_QUIT has ended the loop
    bool has_lost_last_window() const { return has_lost_last_window_; }

private:
    OB_DISPATCH_HANDLER* outer_;
    const bool polls_;
    std::optional<int32_t> quit_code_;
    bool has_lost_last_window_ = false;
};
