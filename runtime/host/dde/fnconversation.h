// What the files of this folder share: the records of sessions and windows, and the wait for a partner's
// answer.
//
// A wait runs the thread's events, which can change every list here and close every window. So nothing that
// points into a list is kept across one.
#pragma once

#include "engine/calls/fncall.h"
#include "host/dde/fndde.h"

// What the script functions answer.
constexpr int16_t FN_DDE_DONE = 1;
constexpr int16_t FN_DDE_FAILED = -1;
constexpr int16_t FN_DDE_REFUSED = -2; // also: no answer in time
constexpr int16_t FN_DDE_NOT_ENDED = -3;
constexpr int16_t FN_DDE_NO_WINDOW = -10;

// --- Of a window -------------------------------------------------------------------------------------------

// Names compare without case.
struct FN_DDE_TOPIC {
    std::u16string application;
    std::u16string topic;
    std::vector<std::u16string> items = {};

    bool is(const FN_DDE_TOPIC& other) const;
    bool has(const std::u16string& item) const;
    void remove(const std::u16string& item);
};

// Its items are those that the client has linked to.
struct FN_DDE_CONVERSATION : FN_DDE_TOPIC {
    WsWindow partner;
};

struct FN_DDE_WINDOW {
    std::optional<FN_DDE_TOPIC> service; // Without items it accepts all.
    std::vector<FN_DDE_CONVERSATION> conversations;
    std::vector<WsWindow> channels; // the servers to which it has opened one
    bool is_closing = false;        // It refuses everything, since its close event has run.
};

inline FN_DDE_WINDOW& FN_DdeOf(FN_CTLDATA& window) {
    return window.state<FN_DDE_WINDOW>();
}

FN_DDE_CONVERSATION* FN_DdeFindConversation(FN_CTLDATA& window, WsWindow partner);
bool FN_DdeForgetConversation(FN_CTLDATA& window, WsWindow partner); // False when there was none.
bool FN_DdeForgetPartner(FN_CTLDATA& window, WsWindow partner);      // the same, with a channel

// --- Of a session ------------------------------------------------------------------------------------------

// The message whose event is running. Each has its own, since events nest.
struct FN_DDE_INCOMING : WsDdeMessage {
    bool positive = true;
    bool has_data = false; // The script has answered it with data.
};

using FN_DDE_PAIR = std::pair<WsWindow, WsWindow>; // a window of the session and its partner

struct FN_DDE_TASK {
    FN_DDE_INCOMING* incoming = nullptr;
    std::vector<struct FN_DDE_WAIT*> waits; // the innermost last
    std::vector<FN_DDE_PAIR> slow_ends;     // Their partners have yet to answer a terminate.
    uint32_t commands = 0;                  // that were sent
};

FN_DDE_TASK& FN_DdeTask(COB_THIS* ctx);

// It is the window of the running event, or the one whose function was called; 0 when there is none.
WsWindow FN_DdeCurrentWindow(COB_THIS* ctx);
FN_CTLREF FN_DdeCurrentRecord(COB_THIS* ctx);
int16_t FN_DdeNoWindow(COB_THIS* ctx); // It raises the error.

// --- Asking and waiting ------------------------------------------------------------------------------------

WsDdeAnswer FN_DdeInitiate(COB_THIS* ctx, WsWindow client, const FN_DDE_TOPIC& topic);

struct FN_DDE_REPLY {
    enum Kind {
        NotSent,
        None, // in time, or before the application or the window ended
        Refused,
        Accepted,
        Ended, // by the partner, who has had his answer to that
        Lost,
    };

    Kind kind;
    WsDdeMessage message = {};
};

// Posts the message and waits for its answer: data for a request, a terminate for a terminate, and else an
// acknowledgement.
FN_DDE_REPLY FN_DdeAsk(COB_THIS* ctx, const WsDdeMessage& question);

bool FN_DdeTerminate(COB_THIS* ctx, WsWindow own, WsWindow partner); // False when the partner doesn't answer.

// Gives a posted message to the wait that is for it, which need not be the innermost. True when it is taken.
bool FN_DdeOfferToWaits(COB_THIS* ctx, const WsMessage& posted);

// It acknowledges data only when that is asked for.
void FN_DdeAcknowledge(const WsDdeMessage& message, bool positive);
