// Messages by number, and the reports of what shouldn't happen.
#include "kx_errors.h"
#include "kx_log.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace {

struct Message {
    uint32_t id;
    const char16_t* text;
    const char16_t* english = nullptr; // of a label
};

constexpr Message MESSAGES[] = {
#define KX_MESSAGE(id, name, text) {id, text},
#define KX_LABEL(id, name, text, english) {id, text, english},
#include "kx_messages.inc"
#undef KX_LABEL
#undef KX_MESSAGE
};
static_assert(std::ranges::is_sorted(MESSAGES, std::ranges::less_equal{}, &Message::id));

} // namespace

const char16_t* kx_message(uint32_t id) {
    const Message* message = std::ranges::lower_bound(MESSAGES, id, {}, &Message::id);
    if (message == std::end(MESSAGES) || message->id != id)
        return nullptr;
    return message->english && !shr_user_reads_japanese() ? message->english : message->text;
}

void kx_internal_error(const COB_THIS* ctx, const char16_t* message, std::source_location where) {
    shr_log_select(ctx->log);
    shr_report_internal_error(message, where);
}
