// Messages by number, and the reports of what shouldn't happen.
#include "engine/errors/rterror.h"
#include "kx_trace.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

struct Message {
    uint32_t id;
    const char16_t* text;
};

constexpr Message MESSAGES[] = {
#define KX_MESSAGE(id, name, text) {id, text},
#include "kx_messages.inc"
#undef KX_MESSAGE
};
static_assert(std::ranges::is_sorted(MESSAGES, std::ranges::less_equal{}, &Message::id));

} // namespace

const char16_t* kx_message(uint32_t id) {
    const Message* message = std::ranges::lower_bound(MESSAGES, id, {}, &Message::id);
    return message != std::end(MESSAGES) && message->id == id ? message->text : nullptr;
}

void kx_internal_error(const COB_THIS* ctx, const char16_t* message, std::source_location where) {
    shr_trace_select(ctx->trace);
    shr_report_internal_error(message, where);
}

void kx_not_built(COB_THIS* ctx, const char* what) {
    const std::u16string missing = u"Not built yet: " + shr_from_utf8(what);
    kx_trace(ctx, OB_TRACE_ERRORS, u"%s\n", missing.c_str());
    rt_raise_text(ctx, errors::internal, (kx_message(errors::internal) + (u"\n" + missing)).c_str());
}
