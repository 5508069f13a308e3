// The slow copy of the loop: runs the instructions as they are stored, and shows each to the log and to the
// debugger first.
#include "engine/debugger/rtdbging.h"
#include "engine/loop/rtengine.h"
#include "engine/loop/rtrun.h"
#include "h/obactivity.h"
#include "kx_log.h"

#include <utility>

namespace {

constexpr uint32_t LOG_LINES = 31;
constexpr uint32_t LOG_INSTRUCTIONS = 34;

bool is_logged(const COB_THIS* ctx, uint32_t category) {
    return shr_log_wanted(ctx->log) && shr_log_category_on(ctx->log, category);
}

// The number of operands picks the format, so there can be at most five. The values must follow
// the order of its placeholders: with two operands these are pc, name, both operands and line,
// five in all.
void write_instruction(COB_THIS* ctx, const uint16_t* word, uint32_t line) {
    static constexpr const char16_t* FORMATS[] = {
        u"Executing pcode #%d (%s) at line %d\n",
        u"Executing pcode #%d (%s %d) at\tline %d\n",
        u"Executing pcode #%d (%s %d\t%d)\tat line\t%d\n",
        u"Executing pcode #%d (%s %d\t%d %d) at line %d\n",
        u"Executing pcode #%d (%s %d\t%d %d %d) at line %d\n",
        u"Executing pcode #%d (%s %d\t%d %d %d %d) at line %d\n",
    };
    const uint32_t operands = rt_semfun_args_index(word[0]);
    std::vector<ShrValue> values = {ShrValue(ctx->pc), ShrValue(rt_pcode_name_index(word[0]))};
    for (uint32_t n = 1; n <= operands; ++n)
        values.emplace_back(uint32_t{word[n]});
    values.emplace_back(line);
    shr_log_select(ctx->log);
    shr_log_write(LOG_INSTRUCTIONS, FORMATS[operands], values);
}

void rt_report_instruction(COB_THIS* ctx) {
    const uint32_t line = rt_get_current_line(ctx);
    if (is_logged(ctx, LOG_INSTRUCTIONS)) {
        write_instruction(ctx, ctx->pcode_block->code + ctx->pc / 2, line);
    } else if (line != ctx->reported_line) {
        kx_log(ctx, LOG_LINES, u"Executing instruction at line %d\n", line);
        if (ob_activity_wanted(ctx, OB_ACTIVITY_LINE))
            ob_activity_line(ctx, line);
    }
    ctx->reported_line = line;
}

bool is_shown_to_debugger(const COB_THIS* ctx) {
    return rt_is_debugged(ctx) && ctx->pcode_block->line_count &&
           ob_handle_kind(ob_key_type(ctx->exec_class)) != OB_HANDLE_SYSTEM;
}

// The debugger may go on wherever the stack looks as it does now.
bool jump_for_debugger(COB_THIS* ctx, const RT_RUN* run, uint32_t from) {
    // Taking the request resets it to -1, so a refused jump isn't tried again. A negative target
    // becomes a huge number here and fails the test of the size.
    const auto target = static_cast<uint32_t>(std::exchange(ctx->pending_jump, -1));
    const RT_PROGRAM& program = *run->program;
    // Code is made of two-byte words, so an odd target is no instruction. The block's end is
    // allowed and ends the run. Equal depth matters because the code at the target counts on as
    // many slots as the translation found there.
    if (target > ctx->pcode_block->code_size || target % 2 || !program.place(target).is_reached ||
        program.place(target).depth != program.place(from).depth)
        return sf_refuse(ctx, nullptr, nullptr);
    ctx->pc = target;
    return true;
}

} // namespace

bool rt_reports_instructions(const COB_THIS* ctx) {
    return is_logged(ctx, LOG_LINES) || is_logged(ctx, LOG_INSTRUCTIONS) ||
           ob_activity_wanted(ctx, OB_ACTIVITY_LINE);
}

RT_FLOW rt_run_slow(COB_THIS* ctx, const RT_RUN* run) {
    // Asked once for the whole run, so a log that is switched on meanwhile shows only from the
    // next run on. The debugger is asked about before each instruction.
    const bool logs = rt_reports_instructions(ctx);
    RT_FLOW flow = RT_FLOW::GoesOn;
    while (flow == RT_FLOW::GoesOn && ctx->pc < ctx->pcode_block->code_size) {
        const uint32_t pc = ctx->pc;
        if (logs)
            rt_report_instruction(ctx);
        if (is_shown_to_debugger(ctx) && !rt_debug_line_hook(ctx))
            return RT_FLOW::Failed;
        // A jump takes up the whole round: no instruction runs, and the one at the target is
        // reported and shown to the debugger first.
        if (ctx->pending_jump != -1) {
            flow = jump_for_debugger(ctx, run, pc) ? RT_FLOW::GoesOn : RT_FLOW::Failed;
        } else {
            // The handler may change `debug_line`, so it is put back for the next call of the
            // hook.
            const uint32_t debug_line = ctx->debug_line;
            flow = rt_run_instruction(ctx, run);
            ctx->debug_line = debug_line;
        }
    }
    // Still GoesOn here means that the pc has reached the block's end.
    return flow == RT_FLOW::GoesOn ? RT_FLOW::Ended : flow;
}
