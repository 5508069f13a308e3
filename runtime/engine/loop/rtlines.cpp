// Source lines of the running block.
#include "engine/loop/rtengine.h"

#include <algorithm>
#include <span>

static std::span<const OB_PCODE_LINE> lines_of(const COB_THIS* ctx) {
    const OB_PCODE_BLOCK* block = ctx->pcode_block;
    return {block ? block->lines : nullptr, block ? block->line_count : 0};
}

// The search skips the first entry, so a `pc` before the second one belongs to the first. With
// offsets 0, 10 and 24, 12 gives index 1. It leaves `line_index` behind for `rt_get_next_line`.
static uint32_t line_at(COB_THIS* ctx, uint32_t pc) {
    const auto lines = lines_of(ctx);
    if (lines.empty())
        return 0;
    const auto next = std::ranges::upper_bound(lines.subspan(1), pc, {}, &OB_PCODE_LINE::offset);
    ctx->line_index = static_cast<uint32_t>(next - lines.begin()) - 1;
    return lines[ctx->line_index].line;
}

uint32_t rt_get_current_line(COB_THIS* ctx) {
    return line_at(ctx, ctx->pc);
}

uint32_t rt_get_fetched_line(COB_THIS* ctx) {
    // After a fetch `pc` may already stand at the next line's first instruction; one less still
    // lies in the fetched one.
    return line_at(ctx, ctx->pc ? ctx->pc - 1 : 0);
}

// Relies on the `line_index` that was set last, and doesn't look at `pc`.
int32_t rt_get_next_line(const COB_THIS* ctx) {
    const auto lines = lines_of(ctx);
    return ctx->line_index + size_t{1} < lines.size() ? lines[ctx->line_index + 1].line : -1;
}

uint32_t rt_set_pcode_to_line(COB_THIS* ctx, uint32_t line) {
    const auto lines = lines_of(ctx);
    const auto entry = std::ranges::find_if(lines, [&](const OB_PCODE_LINE& at) { return at.line >= line; });
    // Only an exact match moves anything; otherwise the context stays as it is.
    if (line == 0 || entry == lines.end() || entry->line != line)
        return 0;
    ctx->pc = entry->offset;
    ctx->pending_jump = entry->offset;
    ctx->line_index = static_cast<uint32_t>(entry - lines.begin());
    return 1;
}
