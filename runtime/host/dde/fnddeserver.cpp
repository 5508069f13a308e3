// The functions with which a window serves a topic, and with which its events look at what has come.
#include "host/dde/fnconversation.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"

namespace {

using Result = FnNullable<int16_t>;
constexpr Result NULL_RESULT = {FN_DDE_FAILED, true};

// --- Serving -----------------------------------------------------------------------------------------------

// The arguments are a window or none, the application and the topic. Those that follow are the body's.
uint32_t call_on_service(COB_THIS* ctx, const char16_t* display_name,
                         int16_t (*body)(FN_CTLDATA& window, FN_DDE_TOPIC topic, FnArguments& rest)) {
    if (fn_is_forbidden(ctx, display_name))
        return 1;
    FnArguments arguments(ctx);
    const FN_CTLREF window = arguments.peek().type() == OB_STRING
                                 ? FN_DdeCurrentRecord(ctx)
                                 : FN_ActObjFromInstance(ctx, arguments.next<OB_OBJECT*>());
    const FN_DDE_TOPIC topic = {std::u16string(arguments.next<FnText>()),
                                std::u16string(arguments.next<FnText>())};
    if (arguments.met_null())
        return fn_return(ctx, NULL_RESULT);
    return fn_return(ctx, window ? body(*window, topic, arguments) : FN_DdeNoWindow(ctx));
}

bool FN_DdeServerExists(COB_THIS* ctx, const FN_DDE_TOPIC& topic) {
    return std::ranges::any_of(FN_ActObjList(ctx), [&](const FN_CTLREF& ctl) {
        const FN_DDE_WINDOW* state = ctl->classExt.find<FN_DDE_WINDOW>();
        return state && state->service && state->service->is(topic);
    });
}

// Where other processes can't be listened to, the window still serves those of its own.
int16_t start_server(FN_CTLDATA& window, FN_DDE_TOPIC topic, FnArguments& items) {
    if (FN_DdeOf(window).service || FN_DdeServerExists(window.context, topic))
        return FN_DDE_FAILED;
    while (items.has_more() && !items.peek().is_null())
        topic.items.emplace_back(items.next<FnText>());
    FN_DdeOf(window).service = std::move(topic);
    ws_dde_listen();
    return FN_DDE_DONE;
}

// The service ends whatever the topic is, which only chooses the conversations.
int16_t stop_server(FN_CTLDATA& window, FN_DDE_TOPIC topic, FnArguments&) {
    FN_DDE_WINDOW& state = FN_DdeOf(window);
    if (!std::exchange(state.service, std::nullopt))
        return FN_DDE_FAILED;
    for (const FN_DDE_CONVERSATION& conversation : std::vector(state.conversations)) {
        if (!conversation.is(topic) || !FN_DdeFindConversation(window, conversation.partner))
            continue;
        if (!FN_DdeTerminate(window.context, window.hwnd, conversation.partner))
            return FN_DDE_NOT_ENDED;
    }
    return FN_DDE_DONE;
}

int16_t update_links(COB_THIS* ctx, FnText text, FnText application, FnText topic, FnText item) {
    const FN_CTLREF window = FN_DdeCurrentRecord(ctx);
    if (!window)
        return FN_DdeNoWindow(ctx);
    const FN_DDE_TOPIC wanted = {std::u16string(application), std::u16string(topic)};
    WsDdeMessage update = {
        WM_DDE_DATA, window->hwnd,
        0,           std::u16string(item),
        0,           WsDdeData{WsDdeData::RELEASE, WS_DDE_UNICODE, std::u16string(text)}.block()};
    bool posted = false;
    for (const FN_DDE_CONVERSATION& conversation : FN_DdeOf(*window).conversations) {
        update.to = conversation.partner;
        if (conversation.is(wanted) && conversation.has(update.item))
            posted |= ws_dde_post(update);
    }
    return posted ? FN_DDE_DONE : FN_DDE_FAILED;
}

// --- Inside an event ---------------------------------------------------------------------------------------

FN_DDE_INCOMING* incoming(COB_THIS* ctx) {
    return ctx->taskinfo ? FN_DdeTask(ctx).incoming : nullptr;
}

// What an execute has in its place is no item.
FN_DDE_INCOMING* incoming_item(COB_THIS* ctx) {
    FN_DDE_INCOMING* message = incoming(ctx);
    return message && message->number != WM_DDE_EXECUTE && !message->item.empty() ? message : nullptr;
}

FN_DDE_INCOMING* incoming_command(COB_THIS* ctx) {
    return incoming(ctx) && incoming(ctx)->number == WM_DDE_EXECUTE ? incoming(ctx) : nullptr;
}

std::optional<FN_DDE_TOPIC> origin_of(const FN_DDE_INCOMING* message) {
    const FN_CTLREF window = message ? FN_ActObjFromHwnd(message->to) : nullptr;
    const FN_DDE_TOPIC* topic = window ? FN_DdeFindConversation(*window, message->from) : nullptr;
    return topic ? std::optional(*topic) : std::nullopt;
}

Result assign(std::initializer_list<std::pair<FnRef, FnText>> targets) {
    for (const auto& [variable, text] : targets)
        variable.set(text);
    return {FN_DDE_DONE, false};
}

constexpr Result NOT_NOW = {FN_DDE_FAILED, false};

Result get_data(COB_THIS* ctx, FnRef target) {
    const FN_DDE_INCOMING* message = incoming_item(ctx);
    if (!message || (message->number != WM_DDE_DATA && message->number != WM_DDE_POKE))
        return NOT_NOW;
    return assign({{target, WsDdeData::in(message->block).text}});
}

Result get_data_origin(COB_THIS* ctx, FnRef application, FnRef topic, FnRef item) {
    const FN_DDE_INCOMING* message = incoming_item(ctx);
    const std::optional<FN_DDE_TOPIC> origin = origin_of(message);
    return origin
               ? assign({{application, origin->application}, {topic, origin->topic}, {item, message->item}})
               : NOT_NOW;
}

Result answer(COB_THIS* ctx, FnNullable<FnText> text) {
    FN_DDE_INCOMING* message = incoming_item(ctx);
    if (!message)
        return NOT_NOW;
    if (text.null)
        return NULL_RESULT;
    const bool is_request = message->number == WM_DDE_REQUEST;
    const WsDdeData data = {
        static_cast<uint16_t>(WsDdeData::RELEASE | (is_request ? WsDdeData::RESPONSE : 0)),
        message->word == WS_DDE_ANSI ? WS_DDE_ANSI : WS_DDE_UNICODE, std::u16string(text.value)};
    const bool posted =
        ws_dde_post({WM_DDE_DATA, message->to, message->from, message->item, 0, data.block()});
    message->has_data |= posted;
    return {posted ? FN_DDE_DONE : FN_DDE_FAILED, false};
}

} // namespace

uint32_t fnStartServerDDE(COB_THIS* ctx, uint32_t) {
    return call_on_service(ctx, u"StartServerDDE", start_server);
}

uint32_t fnStopServerDDE(COB_THIS* ctx, uint32_t) {
    return call_on_service(ctx, u"StopServerDDE", stop_server);
}

uint32_t fnSetDataDDE(COB_THIS* ctx, uint32_t count) {
    return count == 1 ? fn_call_outside(ctx, u"SetDataDDE", answer)
                      : fn_call_outside(ctx, u"SetDataDDE", update_links);
}

uint32_t fnGetDataDDE(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetDataDDE", get_data);
}

uint32_t fnGetDataDDEOrigin(COB_THIS* ctx, uint32_t) {
    return fn_call_outside(ctx, u"GetDataDDEOrigin", get_data_origin);
}

uint32_t fnGetCommandDDE(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnRef target) {
        const FN_DDE_INCOMING* message = incoming_command(ctx);
        return message ? assign({{target, ws_dde_command_in(message->block)}}) : NOT_NOW;
    });
}

uint32_t fnGetCommandDDEOrigin(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnRef application) {
        const std::optional<FN_DDE_TOPIC> origin = origin_of(incoming_command(ctx));
        return origin ? assign({{application, origin->application}}) : NOT_NOW;
    });
}

uint32_t fnRespondRemote(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [=](FnNullable<bool> positive) {
        FN_DDE_INCOMING* message = incoming(ctx);
        if (!message)
            return NOT_NOW;
        message->positive = positive.value;
        return Result{FN_DDE_DONE, positive.null};
    });
}
