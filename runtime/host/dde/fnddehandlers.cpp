// What a window does with the messages of its partners: it keeps its conversations, and fires its events.
#include "host/dde/fnconversation.h"
#include "host/descriptors/fnactobj.h"
#include "host/events/fnfire.h"
#include "ws/ws_atom.h"

namespace {

// True when the window or one inside it has answered.
bool FN_DdeOnInitiate(FN_CTLDATA& window, WsWindow client, const FN_DDE_TOPIC& wanted) {
    FN_DDE_WINDOW& state = FN_DdeOf(window);
    if (state.service && state.service->is(wanted)) {
        const bool reused = FN_DdeFindConversation(window, client);
        if (!reused)
            state.conversations.push_back({wanted, client});
        ws_dde_answer(client, {window.hwnd, reused});
        return true;
    }
    return std::ranges::any_of(FN_CollectWindows(window.context, window.hwnd), [&](WsWindow owned) {
        const FN_CTLREF inner = FN_ActObjFromHwnd(owned);
        const FN_WNDINFO* info = inner && inner.get() != &window ? FN_WindowInfo(*inner) : nullptr;
        return info && (info->kind == FN_WNDKIND::Child || info->is_sheet()) &&
               FN_DdeOnInitiate(*inner, client, wanted);
    });
}

void FN_DdeOnTerminate(FN_CTLDATA& window, const WsDdeMessage& message) {
    if (FN_DdeForgetPartner(window, message.from) && message.word != WS_DDE_LOST)
        ws_dde_post({WM_DDE_TERMINATE, message.to, message.from});
}

// Whether the window serves that item, in that format, to this partner.
bool FN_DdeCheckItem(FN_CTLDATA& window, const FN_DDE_CONVERSATION& conversation,
                     const WsDdeMessage& message) {
    const std::optional<FN_DDE_TOPIC>& service = FN_DdeOf(window).service;
    if (!service || !service->is(conversation))
        return false;
    if (message.item.empty())
        return message.number == WM_DDE_UNADVISE; // of all items
    if (!service->items.empty() && !service->has(message.item))
        return false;
    const uint16_t format =
        message.number == WM_DDE_REQUEST ? message.word : WsDdeData::in(message.block).format;
    return message.number == WM_DDE_UNADVISE || format == WS_DDE_ANSI || format == WS_DDE_UNICODE;
}

// Nothing is taken from a window with which there is no conversation.
bool accepts(FN_CTLDATA& window, const WsDdeMessage& message) {
    const FN_DDE_CONVERSATION* conversation = FN_DdeFindConversation(window, message.from);
    if (!conversation || FN_DdeOf(window).is_closing)
        return false;
    return message.number == WM_DDE_EXECUTE || message.number == WM_DDE_DATA ||
           FN_DdeCheckItem(window, *conversation, message);
}

void FN_DdeRecordAdvise(FN_CTLDATA& window, const WsDdeMessage& message) {
    FN_DDE_CONVERSATION* conversation = FN_DdeFindConversation(window, message.from);
    if (!conversation)
        return;
    conversation->remove(message.item);
    if (message.number == WM_DDE_ADVISE)
        conversation->items.push_back(message.item);
    else if (message.item.empty())
        conversation->items.clear();
}

uint32_t event_for(uint32_t number) {
    switch (number) {
    case WM_DDE_ADVISE: return events::kxm_ddeadvise;
    case WM_DDE_UNADVISE: return events::kxm_ddeunadvise;
    case WM_DDE_DATA: return events::kxm_ddedata;
    case WM_DDE_REQUEST: return events::kxm_dderequest;
    case WM_DDE_POKE: return events::kxm_ddepoke;
    default: return events::kxm_ddeexecute;
    }
}

void serve(FN_CTLDATA& window, FN_DDE_INCOMING message) {
    if (!accepts(window, message))
        return FN_DdeAcknowledge(message, false);
    const FN_CTLREF held = window.shared_from_this();
    FN_DDE_TASK& task = FN_DdeTask(window.context);
    FN_DDE_INCOMING* outer = std::exchange(task.incoming, &message);
    FN_CtlTriggerEvent(window, event_for(message.number));
    task.incoming = outer;
    if (!window.alive())
        return;
    if (message.number == WM_DDE_REQUEST) { // Data is its positive answer.
        if (!message.has_data)
            FN_DdeAcknowledge(message, false);
        return;
    }
    if (message.positive && (message.number == WM_DDE_ADVISE || message.number == WM_DDE_UNADVISE))
        FN_DdeRecordAdvise(window, message);
    FN_DdeAcknowledge(message, message.positive);
}

} // namespace

void FN_DdeOnMessage(FN_CTLDATA& window, const WsMessage& posted) {
    if (posted.number == WM_DDE_INITIATE) {
        if (ws_dde_awaits_answer(posted.wparam))
            FN_DdeOnInitiate(window, posted.wparam,
                             {ws_atom_name(ws_low(posted.lparam)), ws_atom_name(ws_high(posted.lparam))});
        return;
    }
    if (FN_DdeOfferToWaits(window.context, posted))
        return;
    const WsDdeMessage message = ws_dde_take(posted);
    if (message.number == WM_DDE_TERMINATE)
        FN_DdeOnTerminate(window, message);
    else if (message.number != WM_DDE_ACK)
        serve(window, {message});
}

void FN_DdeTerminateAll(FN_CTLDATA& window) {
    const FN_DDE_WINDOW* state = window.classExt.find<FN_DDE_WINDOW>();
    if (!state)
        return;
    FN_DdeOf(window).service.reset();
    FN_DdeOf(window).is_closing = true;
    while (!state->conversations.empty() || !state->channels.empty()) {
        const WsWindow partner =
            state->channels.empty() ? state->conversations.front().partner : state->channels.front();
        FN_DdeTerminate(window.context, window.hwnd, partner);
        FN_DdeForgetPartner(window, partner);
    }
}
