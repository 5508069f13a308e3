/*
 * Turns an error number into message text and leaves both pending in the context, with one routine
 * deciding whether the error counts. Once calls have returned, leftovers are settled and garbage
 * is collected.
 */
#include "engine/rterror.h"

#include "core/obmemory.h"
#include "groups/obcollect.h"
#include "host/fnsession.h"

namespace {

constexpr size_t MAX_MESSAGE = 1000;

std::u16string message_text(uint32_t id) {
    const char16_t* text = kx_message(id);
    return text ? text : u"";
}

uint32_t raise(COB_THIS* ctx, uint32_t id, std::u16string text) {
    // The order decides the outcome: minimum mode ends the run, suppression reports 1 with nothing
    // pending, and only then does a stop give 0.
    if (ctx->mode == OB_MODE_MINIMUM) {
        FN_RtTerminate(ctx, 1);
        return 0;
    }
    if (ctx->error_suppress)
        return 1;
    if (ctx->stop)
        return 0;
    ctx->raised_error = id;
    ctx->raised_text = std::move(text);
    return 1;
}

} // namespace

uint32_t rt_error(COB_THIS* ctx, uint32_t id) {
    return raise(ctx, id, message_text(id));
}

uint32_t rt_raise(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values) {
    std::u16string text = shr_format_values(message_text(id).c_str(), values);
    // The limit counts UTF-16 units after formatting: of 1200, the first 1000 stay.
    if (text.size() > MAX_MESSAGE)
        text.resize(MAX_MESSAGE);
    return raise(ctx, id, std::move(text));
}

char16_t* rt_load_message(COB_THIS* ctx, uint32_t id, ShrSubpool subpool) {
    return ob_dup_string_in_subpool(ctx, message_text(id).c_str(), subpool);
}

// An error that no script caught stays for the host to see; a run that is stopping drops it.
void rt_hit_level_0(COB_THIS* ctx) {
    if (ctx->stop && ctx->raised_error) {
        ctx->raised_error = 0;
        FN_RtTerminate(ctx, 1);
    }
    ob_run_garbage_collection(ctx, 0);
}
