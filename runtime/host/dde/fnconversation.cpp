/*
 * Asks DDE partners questions and waits for their answers while the thread's windows go on
 * working. FN_DdeAsk posts a message, puts a wait on the session's list and runs a message loop,
 * which offers each message to FN_DdeOfferToWaits before it is dispatched. That function finds the
 * waits a message answers and fills in their replies, which ends their loops. A terminate left
 * unanswered is noted in slow_ends, so that the partner's late messages can be told from those of
 * a new conversation. Conversations and channels are kept with each window, waits and slow ends
 * with the session.
 */
#include "host/dde/fnconversation.h"

#include "core/context/obcontext.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "numbers/errors.h"
#include "os/os_socket.h"
#include "shr/text/shr_text.h"
#include "ws/draw/ws_icon.h"
#include "ws/ws_input.h"

// It lives on the stack of FN_DdeAsk and only refers to the question, so both must outlast the
// message loop. A reply of kind None means that the wait goes on.
struct FN_DDE_WAIT {
    const WsDdeMessage& question;
    FN_DDE_REPLY reply = {FN_DDE_REPLY::None};

    bool is_over() const { return reply.kind != FN_DDE_REPLY::None; }
};

namespace {

bool same(const std::u16string& a, const std::u16string& b) {
    return shr_compare_lowered(a.c_str(), b.c_str()) == 0;
}

// What the message means to one who has asked this. An answer that comes too late for an earlier question
// about another item means nothing, and so does the update of a hot link.
FN_DDE_REPLY::Kind meaning(const WsDdeMessage& message, const WsDdeMessage& question) {
    // An answer travels the other way, so its sender must be the one asked and its receiver the
    // one who asked.
    if (message.from != question.to || message.to != question.from)
        return FN_DDE_REPLY::None;
    // Comes before the items are compared, since a terminate ends the wait whatever item was asked
    // for.
    if (message.number == WM_DDE_TERMINATE)
        return message.word == WS_DDE_LOST ? FN_DDE_REPLY::Lost : FN_DDE_REPLY::Ended;
    // Whoever waits for a terminate is answered by nothing but a terminate.
    if (question.number == WM_DDE_TERMINATE || !same(message.item, question.item))
        return FN_DDE_REPLY::None;
    // A request is answered with data, so even a positive acknowledgement of one counts as
    // refused.
    if (message.number == WM_DDE_ACK)
        return message.word && question.number != WM_DDE_REQUEST ? FN_DDE_REPLY::Accepted
                                                                 : FN_DDE_REPLY::Refused;
    const bool responds =
        question.number == WM_DDE_REQUEST && WsDdeData::in(message.block).flags & WsDdeData::RESPONSE;
    return responds ? FN_DDE_REPLY::Accepted : FN_DDE_REPLY::None;
}

// A partner may answer long after a conversation was given up, when the next one has begun. All that comes
// from him before his terminate still belongs to the old one, and must not pass for an answer in the new one.
bool belongs_to_the_past(COB_THIS* ctx, const WsDdeMessage& message) {
    std::vector<FN_DDE_PAIR>& slow = FN_DdeTask(ctx).slow_ends;
    const FN_DDE_PAIR pair = {message.to, message.from};
    const auto found = std::ranges::find(slow, pair);
    if (found == slow.end())
        return false;
    if (message.number != WM_DDE_TERMINATE)
        return true;
    // A lost partner will answer nothing more, so all his entries go. The message isn't swallowed,
    // because those who wait for him must hear of it.
    if (message.word == WS_DDE_LOST) {
        std::erase(slow, pair);
        return false;
    }
    // Only one entry goes: a pair stands here once for each terminate that is still unanswered.
    slow.erase(found);
    const FN_CTLREF window = FN_ActObjFindByHwnd(ctx, message.to);
    const FN_DDE_CONVERSATION* kept = window ? FN_DdeFindConversation(*window, message.from) : nullptr;
    // A conversation kept with this partner is forgotten too, but only if it has no links and
    // nobody in the session is waiting.
    if (kept && kept->items.empty() && FN_DdeTask(ctx).waits.empty())
        FN_DdeForgetConversation(*window, message.from);
    return true;
}

// Windows paint and take input meanwhile. Messages from WM_USER up, and so posted calls, stay in the queue.
void take_messages(COB_THIS* ctx, const FN_DDE_WAIT& wait) {
    // The DDE messages have the numbers 0x03E0 to 0x03E8, just below WM_USER at 0x0400, and so
    // pass this filter.
    constexpr WsFilter TAKEN = {0, 0, WM_USER};
    const OsDeadline deadline(ctx->taskinfo->dde_timeout);
    const WaitingScope waiting(ctx);
    do {
        WsMessage message;
        if (!ws_peek(&message, WsPeek::Remove, TAKEN)) {
            // The reply may already be there, filled in by a wait that ran inside one of the
            // dispatched messages. Sleeping without this check could last until the deadline.
            if (wait.is_over() ||
                ws_wait(nullptr, WsWake::OnEventOrMessage, deadline.remaining(), TAKEN) == WsWoken::Failed)
                return;
        } else if (message.number == WM_QUIT) {
            // The quit is posted again, so that the loops outside this one see it and end too.
            return ws_post_quit(static_cast<int32_t>(message.wparam));
        } else if (!FN_DdeOfferToWaits(ctx, message)) {
            ws_translate(message);
            ws_dispatch(message);
        }
    } while (!wait.is_over() && deadline.remaining() > 0 && ws_is_window(wait.question.from) && !ctx->stop);
}

} // namespace

// --- Of a window -------------------------------------------------------------------------------------------

bool FN_DDE_TOPIC::is(const FN_DDE_TOPIC& other) const {
    return same(application, other.application) && same(topic, other.topic);
}

bool FN_DDE_TOPIC::has(const std::u16string& item) const {
    return std::ranges::any_of(items, [&](const std::u16string& each) { return same(each, item); });
}

void FN_DDE_TOPIC::remove(const std::u16string& item) {
    std::erase_if(items, [&](const std::u16string& each) { return same(each, item); });
}

// The pointer leads into the window's list and goes stale once a conversation is added or removed.
FN_DDE_CONVERSATION* FN_DdeFindConversation(FN_CTLDATA& window, WsWindow partner) {
    std::vector<FN_DDE_CONVERSATION>& all = FN_DdeOf(window).conversations;
    const auto found = std::ranges::find(all, partner, &FN_DDE_CONVERSATION::partner);
    return found == all.end() ? nullptr : &*found;
}

bool FN_DdeForgetConversation(FN_CTLDATA& window, WsWindow partner) {
    return std::erase_if(FN_DdeOf(window).conversations,
                         [=](const auto& each) { return each.partner == partner; });
}

bool FN_DdeForgetPartner(FN_CTLDATA& window, WsWindow partner) {
    // The channel is removed in a statement of its own, because || would skip it once a
    // conversation had been found.
    const bool had_channel = std::erase(FN_DdeOf(window).channels, partner);
    return FN_DdeForgetConversation(window, partner) || had_channel;
}

// --- Of a session ------------------------------------------------------------------------------------------

FN_DDE_TASK& FN_DdeTask(COB_THIS* ctx) {
    // Made on first use. The context must have a taskinfo, which FN_DdeAsk checks before it comes
    // here.
    std::shared_ptr<FN_DDE_TASK>& task = ctx->taskinfo->dde;
    if (!task)
        task = std::make_shared<FN_DDE_TASK>();
    return *task;
}

WsWindow FN_DdeCurrentWindow(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->event_window : 0;
}

FN_CTLREF FN_DdeCurrentRecord(COB_THIS* ctx) {
    return FN_ActObjFindByHwnd(ctx, FN_DdeCurrentWindow(ctx));
}

int16_t FN_DdeNoWindow(COB_THIS* ctx) {
    rt_error(ctx, errors::null_object);
    return FN_DDE_NO_WINDOW;
}

// --- Asking and waiting ------------------------------------------------------------------------------------

WsDdeAnswer FN_DdeInitiate(COB_THIS* ctx, WsWindow client, const FN_DDE_TOPIC& topic) {
    return ctx->taskinfo ? ws_dde_initiate(client, topic.application, topic.topic, ctx->taskinfo->dde_timeout)
                         : WsDdeAnswer{};
}

FN_DDE_REPLY FN_DdeAsk(COB_THIS* ctx, const WsDdeMessage& question) {
    if (!ctx->taskinfo || !ws_dde_post(question))
        return {FN_DDE_REPLY::NotSent};
    FN_DDE_WAIT wait = {question};
    FN_DdeTask(ctx).waits.push_back(&wait);
    const WsCursor before = ws_set_cursor(ws_stock_cursor(IDC_WAIT));
    take_messages(ctx, wait);
    ws_set_cursor(before);
    // Waits nest strictly: those that began during the loop have already removed themselves, so
    // the last entry is this one.
    FN_DdeTask(ctx).waits.pop_back();
    return std::move(wait.reply);
}

bool FN_DdeTerminate(COB_THIS* ctx, WsWindow own, WsWindow partner) {
    const FN_DDE_REPLY::Kind kind = FN_DdeAsk(ctx, {WM_DDE_TERMINATE, own, partner}).kind;
    // Only a terminate that was sent and not answered is noted. NotSent leaves no entry, as no
    // answer to it can come.
    if (kind == FN_DDE_REPLY::None)
        FN_DdeTask(ctx).slow_ends.emplace_back(own, partner);
    // Relies on the order of the kinds: Ended and Lost, the last two, both mean that the
    // conversation is over.
    return kind >= FN_DDE_REPLY::Ended;
}

bool FN_DdeOfferToWaits(COB_THIS* ctx, const WsMessage& posted) {
    const std::vector<FN_DDE_WAIT*>& waits = FN_DdeTask(ctx).waits;
    // Most messages leave here, before anything is unpacked.
    if ((waits.empty() && FN_DdeTask(ctx).slow_ends.empty()) ||
        (posted.number != WM_DDE_ACK && posted.number != WM_DDE_DATA && posted.number != WM_DDE_TERMINATE))
        return false;
    const WsDdeMessage message = ws_dde_read(posted);
    if (belongs_to_the_past(ctx, message)) {
        // Reading leaves the message's contents in place; they are taken only once it is certain
        // that it won't be dispatched.
        ws_dde_take(posted);
        return true;
    }
    const bool ends = message.number == WM_DDE_TERMINATE; // That concerns all who wait for this partner.
    bool taken = false;
    // A lost partner counts as having answered, so that no terminate is posted back to him.
    bool answers_ours = message.word == WS_DDE_LOST;
    for (FN_DDE_WAIT* wait : waits) {
        const FN_DDE_REPLY::Kind kind = meaning(message, wait->question);
        // The outermost wait comes first. If two wait for the same item, the first acknowledgement
        // goes to the outer one and the next to the inner, since the outer is over by then. A
        // terminate goes to both.
        if (kind == FN_DDE_REPLY::None || wait->is_over() || (taken && !ends))
            continue;
        wait->reply = {kind, message};
        taken = true;
        answers_ours |= wait->question.number == WM_DDE_TERMINATE;
    }
    if (!taken)
        return false;
    ws_dde_take(posted);
    if (const FN_CTLREF window = ends ? FN_ActObjFindByHwnd(ctx, message.to) : nullptr)
        FN_DdeForgetPartner(*window, message.from);
    // If one of ours was waiting for a terminate, this was the answer to it. Otherwise the partner
    // has begun the ending and gets exactly one terminate in return, however many waits it ended.
    if (ends && !answers_ours)
        ws_dde_post({WM_DDE_TERMINATE, message.to, message.from});
    return true;
}

// The two windows change places, since the answer goes back to the sender. Messages other than
// data are always acknowledged.
void FN_DdeAcknowledge(const WsDdeMessage& message, bool positive) {
    if (message.number != WM_DDE_DATA || WsDdeData::in(message.block).flags & WsDdeData::ACK_REQUESTED)
        ws_dde_post(
            {WM_DDE_ACK, message.to, message.from, message.item, positive ? WS_DDE_POSITIVE : uint16_t{0}});
}
