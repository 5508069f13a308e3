// Messages by number, and the reports of what shouldn't happen.
#include "kx_errors.h"
#include "kx_trace.h"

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
