// The internet service. Without a host behind it the engine speaks HTTP itself, and the script waits
// meanwhile.
#include "classes/calls/obframe.h"
#include "core/context/obowned.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtroutine.h"
#include "host/descriptors/fntask.h"
#include "host/services/observices.h"
#include "numbers/fields.h"
#include "os/os_desktop.h"
#include "shr/services/shr_http.h"
#include "shr/text/shr_text.h"

namespace {

constexpr char AGENT[] = "Korvex";

enum Result : int16_t {
    DONE = 1,
    NOT_DONE = -1,
    BAD_URL = -2,
    NO_CONNECTION = -4,
    WRONG_SCHEME = -5, // Only a post tells this and the next apart from other failures.
    NOT_SENT = -6,
};

// Null when there is no object for the data: then nothing is fetched or sent.
using Outcome = std::optional<int16_t>;

// A server's clients have their own. All other sessions are the application's, and share its.
ShrHttpCookies& cookies_of(const COB_THIS* ctx) {
    static ShrHttpCookies& shared = *new ShrHttpCookies; // Threads may outlive the process's statics.
    return ctx->taskinfo && ctx->taskinfo->cookies ? *ctx->taskinfo->cookies : shared;
}

OB_IINTERNET* host_of(COB_THIS* ctx, FnThis self) {
    return ob_service_interface<OB_IINTERNET>(ctx, self.instance, fields::inet::interface);
}

Result result_of_host(int32_t answer) {
    return answer == 0 ? DONE : NOT_DONE;
}

// An answer without a body counts as none.
Result deliver(COB_THIS* ctx, const ShrHttpAnswer& answer, OB_OBJECT* receiver) {
    if (answer.error == ShrHttpError::BadUrl)
        return BAD_URL;
    if (answer.error == ShrHttpError::NoSession)
        return NO_CONNECTION;
    OBDATA blob;
    if (answer.body.empty() ||
        !ob_inet_binary_arg(ctx, &blob, answer.body.data(), 0, static_cast<uint32_t>(answer.body.size())))
        return NOT_DONE;
    const RT_CALL call = {0, receiver};
    const bool ran = rtRoutineExecByName(ctx, u"internetdata", &call, &blob, 1, false, true) == RT_RAN;
    rtReturnValFree(ctx);
    return ran ? DONE : NOT_DONE;
}

Outcome get_url(COB_THIS* ctx, FnThis self, FnText url, OB_OBJECT* receiver) {
    if (!receiver)
        return std::nullopt;
    if (OB_IINTERNET* host = host_of(ctx, self))
        return result_of_host(host->GetURL(ctx, std::u16string(url).c_str(), receiver));
    return deliver(ctx, shr_http_get(shr_to_utf8(url), AGENT, cookies_of(ctx)), receiver);
}

// A port may stand before the receiver.
Outcome post_url(COB_THIS* ctx, FnThis self, FnText url, FnBytes data, FnText headers, FnValue fourth,
                 std::optional<OB_OBJECT*> fifth) {
    OB_OBJECT* receiver = fifth.value_or(fourth.as<OB_OBJECT*>());
    if (!receiver)
        return std::nullopt;
    if (OB_IINTERNET* host = host_of(ctx, self)) {
        const auto units = static_cast<uint32_t>(data.size() / sizeof(char16_t));
        return result_of_host(host->PostURL(ctx, std::u16string(url).c_str(), data.data(), units,
                                            std::u16string(headers).c_str(), receiver));
    }
    const auto port = static_cast<uint16_t>(fifth ? fourth.as<int16_t>() : 0);
    const std::string lines = shr_to_utf8(headers);
    const ShrHttpAnswer answer = shr_http_post({shr_to_utf8(url), port, lines, data}, AGENT, cookies_of(ctx));
    switch (answer.error) {
    case ShrHttpError::WrongScheme: return WRONG_SCHEME;
    case ShrHttpError::NoAnswer: return NOT_SENT;
    default: return deliver(ctx, answer, receiver);
    }
}

int16_t follow_link(COB_THIS* ctx, FnThis self, const char16_t* url) {
    if (OB_IINTERNET* host = host_of(ctx, self))
        return result_of_host(host->HyperlinkToURL(ctx, url));
    return os_open_link(shr_to_utf8(url)) ? DONE : NOT_DONE;
}

} // namespace

uint32_t ob_inet_binary_arg(COB_THIS* ctx, OBDATA* out, const void* data, uintptr_t, uint32_t length) {
    OB_BLOB* blob = fn_new_blob(ctx, {static_cast<const char*>(data), length}).blob;
    *out = ob_node(blob, OB_NEW_POINTER, OB_BINARY);
    return blob != nullptr;
}

uint32_t ob_get_url(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, get_url);
}

uint32_t ob_put_url(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, post_url);
}

uint32_t ob_hlink_to_url(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, follow_link);
}

uint32_t ob_destroy_inet(COB_THIS* ctx, uint32_t) {
    return ob_release_service_interface(ctx, fields::inet::interface);
}
