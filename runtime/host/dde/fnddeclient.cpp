// The functions with which a window has a server execute, give and take, and links itself to its items.
#include "host/dde/fnconversation.h"
#include "host/descriptors/fnactobj.h"
#include "shr/text/shr_text.h"

namespace {

using Reply = FN_DDE_REPLY;

uint16_t other_format(uint16_t format) {
    return format == WS_DDE_ANSI ? WS_DDE_UNICODE : WS_DDE_ANSI;
}

// A partner that refuses the text in one format is asked once more, in the other.
Reply ask_in_either_format(COB_THIS* ctx, uint16_t format, const auto& question_in) {
    const Reply first = FN_DdeAsk(ctx, question_in(format));
    if (first.kind != Reply::Refused)
        return first;
    const Reply second = FN_DdeAsk(ctx, question_in(other_format(format)));
    return second.kind == Reply::NotSent ? first : second;
}

// A partner that ends the conversation in place of an acknowledgement has done what was asked.
int16_t result_of(const Reply& reply) {
    if (reply.kind == Reply::NotSent)
        return FN_DDE_FAILED;
    return reply.kind == Reply::Accepted || reply.kind == Reply::Ended ? FN_DDE_DONE : FN_DDE_REFUSED;
}

// --- One question ------------------------------------------------------------------------------------------

// The last arguments of a function: application and topic, or a channel with or without a client window; and
// then perhaps whether the text is to be ANSI.
class Channel {
public:
    Channel(COB_THIS* ctx, FnArguments& arguments) : client(FN_DdeCurrentWindow(ctx)), ctx_(ctx) {
        if (arguments.peek().type() == OB_STRING) {
            topic_ = {std::u16string(arguments.next<FnText>()), std::u16string(arguments.next<FnText>())};
        } else {
            server = arguments.next<int32_t>();
            if (arguments.has_more() && arguments.peek().type() != OB_BOOL)
                client = arguments.next<int32_t>();
        }
        if (arguments.has_more() && arguments.next<FnNullable<bool>>().value)
            format = WS_DDE_ANSI;
    }

    // With a topic, a conversation is begun for the question, and ended unless it was there before.
    int16_t converse(const std::function<Reply()>& ask) {
        bool is_temporary = false;
        if (topic_) {
            const WsDdeAnswer answer = FN_DdeInitiate(ctx_, client, *topic_);
            if (!answer.server)
                return FN_DDE_FAILED;
            server = answer.server;
            is_temporary = !answer.reused;
        }
        const Reply reply = ask();
        const bool is_over = reply.kind == Reply::Ended || reply.kind == Reply::Lost;
        const bool ended = !is_temporary || is_over || FN_DdeTerminate(ctx_, client, server);
        return !ended && reply.kind == Reply::Accepted ? FN_DDE_NOT_ENDED : result_of(reply);
    }

    WsWindow client;
    WsWindow server = 0;
    uint16_t format = WS_DDE_UNICODE;

private:
    COB_THIS* ctx_;
    std::optional<FN_DDE_TOPIC> topic_;
};

using ClientResult = std::optional<int16_t>;

ClientResult execute(COB_THIS* ctx) {
    FnArguments arguments(ctx);
    const std::string block = ws_dde_command_block(arguments.next<FnText>());
    Channel channel(ctx, arguments);
    if (arguments.met_null())
        return std::nullopt;
    // A command has no item, so its number stands there: the answer has the same.
    const std::u16string number = shr_from_utf8(std::to_string(++FN_DdeTask(ctx).commands));
    return channel.converse([&] {
        return FN_DdeAsk(ctx, {WM_DDE_EXECUTE, channel.client, channel.server, number, 0, block});
    });
}

ClientResult get_item(COB_THIS* ctx) {
    FnArguments arguments(ctx);
    const std::u16string item(arguments.next<FnText>());
    const auto target = arguments.next<FnRef>();
    Channel channel(ctx, arguments);
    if (arguments.met_null())
        return std::nullopt;
    return channel.converse([&] {
        const Reply reply = ask_in_either_format(ctx, channel.format, [&](uint16_t format) {
            return WsDdeMessage{WM_DDE_REQUEST, channel.client, channel.server, item, format};
        });
        if (reply.kind == Reply::Accepted) {
            target.set(WsDdeData::in(reply.message.block).text);
            FN_DdeAcknowledge(reply.message, true);
        }
        return reply.kind == Reply::Ended ? Reply{Reply::Lost} : reply; // The end brings no data.
    });
}

ClientResult set_item(COB_THIS* ctx) {
    FnArguments arguments(ctx);
    const std::u16string item(arguments.next<FnText>());
    const std::u16string text(arguments.next<FnText>());
    Channel channel(ctx, arguments);
    if (arguments.met_null())
        return std::nullopt;
    return channel.converse([&] {
        return ask_in_either_format(ctx, channel.format, [&](uint16_t format) {
            return WsDdeMessage{WM_DDE_POKE,
                                channel.client,
                                channel.server,
                                item,
                                0,
                                WsDdeData{WsDdeData::RELEASE, format, text}.block()};
        });
    });
}

// The client's window remembers its channels. A channel and links to the same server share a conversation,
// which lasts as long as either needs it.
int32_t open_channel(COB_THIS* ctx, FnText application, FnText topic, std::optional<int32_t> given_client) {
    const WsWindow client = given_client.value_or(FN_DdeCurrentWindow(ctx));
    const WsWindow server =
        FN_DdeInitiate(ctx, client, {std::u16string(application), std::u16string(topic)}).server;
    if (!server)
        return FN_DDE_FAILED;
    if (const FN_CTLREF window = FN_ActObjFindByHwnd(ctx, client))
        FN_DdeOf(*window).channels.push_back(server);
    return server;
}

int16_t close_channel(COB_THIS* ctx, int32_t server, std::optional<int32_t> given_client) {
    const WsWindow client = given_client.value_or(FN_DdeCurrentWindow(ctx));
    if (const FN_CTLREF window = FN_ActObjFindByHwnd(ctx, client)) {
        std::erase(FN_DdeOf(*window).channels, server);
        const FN_DDE_CONVERSATION* conversation = FN_DdeFindConversation(*window, server);
        if (conversation && !conversation->items.empty())
            return FN_DDE_DONE;
    }
    return FN_DdeTerminate(ctx, client, server) ? FN_DDE_DONE : FN_DDE_NOT_ENDED;
}

// --- Hot links ---------------------------------------------------------------------------------------------

FN_DDE_CONVERSATION* conversation_about(FN_CTLDATA& window, const FN_DDE_TOPIC& topic) {
    std::vector<FN_DDE_CONVERSATION>& all = FN_DdeOf(window).conversations;
    const auto found = std::ranges::find_if(all, [&](const FN_DDE_TOPIC& each) { return each.is(topic); });
    return found == all.end() ? nullptr : &*found;
}

// The conversation is recorded before the server is asked, whose first update may come before its answer.
int16_t start_link(COB_THIS* ctx, FnText location, FnText application, FnText topic_name,
                   std::optional<FnNullable<bool>> ansi) {
    const FN_CTLREF window = FN_DdeCurrentRecord(ctx);
    if (!window)
        return FN_DdeNoWindow(ctx);
    const WsWindow client = window->hwnd;
    const std::u16string item(location);
    const FN_DDE_TOPIC topic = {std::u16string(application), std::u16string(topic_name)};
    const FN_DDE_CONVERSATION* known = conversation_about(*window, topic);
    if (known && known->has(item))
        return FN_DDE_FAILED;
    const WsDdeAnswer answer = known ? WsDdeAnswer{known->partner, true} : FN_DdeInitiate(ctx, client, topic);
    const WsWindow server = answer.server;
    if (!server)
        return FN_DDE_FAILED;
    if (!known)
        FN_DdeOf(*window).conversations.push_back({topic, server});

    const Reply reply =
        ask_in_either_format(ctx, ansi && ansi->value ? WS_DDE_ANSI : WS_DDE_UNICODE, [&](uint16_t format) {
            return WsDdeMessage{WM_DDE_ADVISE, client, server,
                                item,          0,      WsDdeData{WsDdeData::ACK_REQUESTED, format}.block()};
        });
    FN_DDE_CONVERSATION* conversation = FN_DdeFindConversation(*window, server);
    if (conversation && reply.kind == Reply::Accepted) {
        conversation->items.push_back(item);
        return FN_DDE_DONE;
    }
    // The other links of a conversation, and a channel that shares it, go on.
    if (conversation && conversation->items.empty()) {
        FN_DdeForgetConversation(*window, server);
        if (!answer.reused)
            FN_DdeTerminate(ctx, client, server);
    }
    return reply.kind == Reply::NotSent ? FN_DDE_FAILED : FN_DDE_REFUSED;
}

int16_t stop_link(COB_THIS* ctx, FnText location, FnText application, FnText topic) {
    const FN_CTLREF window = FN_DdeCurrentRecord(ctx);
    if (!window)
        return FN_DdeNoWindow(ctx);
    const WsWindow client = window->hwnd;
    const std::u16string item(location);
    FN_DDE_CONVERSATION* conversation =
        conversation_about(*window, {std::u16string(application), std::u16string(topic)});
    if (!conversation || !conversation->has(item))
        return FN_DDE_FAILED;
    conversation->remove(item);
    const WsWindow server = conversation->partner;
    if (result_of(FN_DdeAsk(ctx, {WM_DDE_UNADVISE, client, server, item})) != FN_DDE_DONE)
        return FN_DDE_REFUSED;
    conversation = FN_DdeFindConversation(*window, server);
    const bool has_channel = std::ranges::count(FN_DdeOf(*window).channels, server);
    if (!conversation || !conversation->items.empty() || has_channel)
        return FN_DDE_DONE;
    return FN_DdeTerminate(ctx, client, server) ? FN_DDE_DONE : FN_DDE_NOT_ENDED;
}

} // namespace

uint32_t fnOpenChannel(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, open_channel);
}

uint32_t fnCloseChannel(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"CloseChannel", close_channel);
}

uint32_t fnExecRemote(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"ExecRemote") ? 1 : fn_return(ctx, execute(ctx));
}

uint32_t fnGetRemote(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"GetRemote") ? 1 : fn_return(ctx, get_item(ctx));
}

uint32_t fnSetRemote(COB_THIS* ctx, uint32_t) {
    return fn_is_forbidden(ctx, u"SetRemote") ? 1 : fn_return(ctx, set_item(ctx));
}

uint32_t fnStartHotLink(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"StartHotLink", start_link);
}

uint32_t fnStopHotLink(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, stop_link);
}
