// P-code blocks: the code of one routine with its line table. Stored, they are the sizes in 16 bits each, the
// code, the lines.
#include "classes/routines/obgeneration.h"
#include "classes/routines/obproto.h"

#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>
#include <utility>

namespace {

// The order and width of the members are the stored form.
struct StoredHeader {
    // In bytes, while line_count counts records: 5 units of code are stored as 10.
    uint16_t code_size;
    uint16_t line_count;
    uint16_t max_stack;
};
// The header is written and read as raw bytes, so padding or another member would shift the code
// behind it.
static_assert(sizeof(StoredHeader) == 6);

// The pointer is cleared as it is freed, so clearing a block twice doesn't free anything twice.
template <class T>
void free_block(COB_THIS* ctx, T*& block) {
    shr_subpool_free(ctx->heap, std::exchange(block, nullptr));
}

void free_parts(COB_THIS* ctx, OB_PCODE_BLOCK* block) {
    // Without code there was nothing that a session could have remembered, so an empty block
    // leaves the generation alone.
    if (block->code)
        ob_next_code_generation();
    free_block(ctx, block->code);
    free_block(ctx, block->lines);
    free_block(ctx, block->buffers[0]);
    free_block(ctx, block->buffers[1]);
    free_block(ctx, block->prepared);
}

// On failure the block may already have its code; the caller has to delete it as a whole.
bool read_code(COB_THIS* ctx, OB_PCODE_BLOCK* block, const StoredHeader& header, ShrSubpool subpool) {
    block->max_stack = header.max_stack;
    // Lines are stored only behind code, so a line count without code is passed over here as in
    // ob_pcode_skip.
    if (header.code_size == 0)
        return true;
    // Code is read in units of 16 bits; an odd size would leave its last byte to be taken for the
    // lines.
    if (header.code_size % sizeof(uint16_t) != 0)
        return false;
    block->code =
        ob_entry_read_array<uint16_t>(ctx, header.code_size / sizeof(uint16_t), subpool, OB_SECTION_PCODE);
    if (!block->code)
        return false;
    block->code_size = header.code_size;
    if (header.line_count == 0)
        return true;
    block->lines = ob_entry_read_array<OB_PCODE_LINE>(ctx, header.line_count, subpool, OB_SECTION_PCODE);
    // The count is set only with its array, so it never promises lines that aren't there.
    block->line_count = block->lines ? header.line_count : 0;
    return block->lines;
}

} // namespace

OB_PCODE_BLOCK* ob_init_pcode_blk(COB_THIS* ctx, uint32_t code_growth, uint32_t line_growth,
                                  ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_init_pcode_blk");
    auto* block = shr_new_record<OB_PCODE_BLOCK>(ctx->heap, subpool);
    if (block) {
        block->code_growth = code_growth;
        block->line_growth = line_growth;
    }
    return block;
}

bool ob_set_pcode(COB_THIS* ctx, OB_PCODE_BLOCK* block, std::span<const uint16_t> code,
                  std::span<const OB_PCODE_LINE> lines, uint32_t max_stack, ShrSubpool subpool) {
    // Clearing frees the old code before the new is copied, so neither span may lie in this block.
    // It also drops the buffers and the prepared form, which belong to the old code.
    ob_clear_pcode_blk(ctx, block);
    block->code = shr_alloc_array<uint16_t>(ctx->heap, code.size(), subpool);
    block->lines = shr_alloc_array<OB_PCODE_LINE>(ctx->heap, lines.size(), subpool);
    // A null for the lines is a failure only if there are lines to copy; a null for the code
    // always is.
    if (!block->code || (!block->lines && !lines.empty())) {
        ob_clear_pcode_blk(ctx, block);
        return false;
    }
    std::ranges::copy(code, block->code);
    std::ranges::copy(lines, block->lines);
    block->code_size = static_cast<uint32_t>(code.size_bytes());
    block->line_count = static_cast<uint32_t>(lines.size());
    block->max_stack = max_stack;
    return true;
}

void ob_del_pcode_blk(COB_THIS* ctx, OB_PCODE_BLOCK* block) {
    if (!block)
        return;
    free_parts(ctx, block);
    shr_subpool_free(ctx->heap, block);
}

// Only the two growth values outlive this; sizes, stack depth and pointers go back to zero.
void ob_clear_pcode_blk(COB_THIS* ctx, OB_PCODE_BLOCK* block) {
    free_parts(ctx, block);
    OB_PCODE_BLOCK empty = {};
    empty.code_growth = block->code_growth;
    empty.line_growth = block->line_growth;
    *block = empty;
}

// Each size must fit the 16 bits of its header member: a code size of 65538 would be cut to 2 and
// the reader would lose its place.
bool ob_pcode_has_stored_form(const OB_PCODE_BLOCK* block) {
    constexpr uint32_t MAX = 0xFFFF;
    return block->code_size <= MAX && block->code_size % sizeof(uint16_t) == 0 && block->line_count <= MAX &&
           block->max_stack <= MAX;
}

uint32_t ob_pcode_write(COB_THIS* ctx, const OB_PCODE_BLOCK* block) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_pcode_write");
    if (!ob_pcode_has_stored_form(block))
        return ob_refuse_write(ctx);
    // Lines without code would be taken for what follows the block.
    const uint32_t line_count = block->code_size ? block->line_count : 0;
    const StoredHeader header = {static_cast<uint16_t>(block->code_size), static_cast<uint16_t>(line_count),
                                 static_cast<uint16_t>(block->max_stack)};
    uint32_t error = ob_write(ctx, &header, sizeof header);
    if (!error && block->code_size)
        error = ob_write(ctx, block->code, block->code_size);
    if (!error && line_count)
        error = ob_write(ctx, block->lines, line_count * uint32_t{sizeof(OB_PCODE_LINE)});
    return error;
}

OB_PCODE_BLOCK* ob_pcode_read(COB_THIS* ctx, uint32_t code_growth, uint32_t line_growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_pcode_read");
    StoredHeader header;
    if (!ob_entry_read(ctx, &header, OB_SECTION_PCODE))
        return nullptr;
    OB_PCODE_BLOCK* block = ob_init_pcode_blk(ctx, code_growth, line_growth, subpool);
    if (block && !read_code(ctx, block, header, subpool)) {
        ob_del_pcode_blk(ctx, block);
        return nullptr;
    }
    return block;
}

bool ob_pcode_skip(COB_THIS* ctx) {
    StoredHeader header;
    if (!ob_entry_read(ctx, &header, OB_SECTION_PCODE))
        return false;
    // Has to step over just what ob_pcode_write wrote: 10 bytes of code and 3 lines take 10 bytes
    // and three line records behind the header, while no code means no lines either.
    const uint32_t lines = header.code_size ? header.line_count : 0;
    return ob_entry_take(ctx, header.code_size + lines * sizeof(OB_PCODE_LINE), OB_SECTION_PCODE);
}
