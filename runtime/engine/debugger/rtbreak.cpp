// Breakpoints: where they can lie, and when they stop the run.
#include "engine/debugger/rtdebugger.h"

#include "classes/routines/obprotoquery.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"

#include <algorithm>
#include <optional>

namespace {

// Answers where a breakpoint can lie and whether one stops the run at a given place. Lines come
// from the line table of a routine's block, and a breakpoint is moved to such a line before it
// goes into the list of the attached debugger. During the run, rt_hit_breakpoint goes through that
// list, filtering by class, slot and line before it lets a condition or a hit count decide. The
// last two functions turn breakpoints into names and back, without touching the list.
std::atomic<int32_t> last_breakpoint_id = 0;

// Nothing when the slot has no script.
std::optional<std::span<const OB_PCODE_LINE>> lines_of(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t slot) {
    OB_CLASS_REF type = ob_resolve_class(ctx, key);
    // The lookup gets group and handle by address, so the routine below is fetched from whatever
    // class they name afterwards.
    const OB_PROTO_ENTRY* entry =
        type.group ? ob_get_prototype(ctx, &type.group, &type.handle, slot) : nullptr;
    if (!entry)
        return std::nullopt;
    const OB_ROUTINE_ENTRY* routine =
        ob_fetch_routine(ob_declared_descriptor(type.group, type.handle), entry->prototype->routine, nullptr);
    if (!routine)
        return std::nullopt;
    // A routine without a block gives an empty span, which is not the same as nothing:
    // rt_closest_executable_line then returns the line it was asked for instead of -1.
    const OB_PCODE_BLOCK* block = routine->pcode;
    return std::span<const OB_PCODE_LINE>(block ? block->lines : nullptr, block ? block->line_count : 0);
}

// The slot must match in any case; OB_NO_CLASS only lifts the check of group and handle.
bool lies_in(const RT_BREAKPOINT& breakpoint, OB_CLASS_KEY key, uint32_t routine) {
    return breakpoint.routine == routine &&
           (breakpoint.handle == OB_NO_CLASS || ob_class_key(breakpoint.group, breakpoint.handle) == key);
}

// A condition that can't decide holds, and leaves its error in the breakpoint.
bool condition_holds(COB_THIS* ctx, RT_KEPT_BREAKPOINT& breakpoint) {
    breakpoint.error = nullptr;
    if (!breakpoint.condition)
        return true;
    // An exception that is already pending is set aside here, so that rt_take_error below takes
    // only what the condition itself has raised.
    OuterException outer(ctx);
    // Old errors go first, since the front of this list is reported below as the reason why the
    // condition failed.
    ob_cm_free_error_list(ctx);
    OBDATA value = {};
    const bool has_value = ob_cm_evaluate_expression(ctx, breakpoint.condition, &value);
    rt_take_error(ctx);
    outer.restore();
    // A null boolean counts as false, so the breakpoint doesn't hold and no error is left.
    if (has_value && value.type == OB_BOOL && !value.is_array())
        return !value.is_null() && static_cast<uint16_t>(value.value);

    if (has_value) {
        // A value of another type may own data, and nobody else frees it.
        rtDataFree(ctx, &value);
        breakpoint.error_text = u"Unexpected Non-Boolean Expression";
    } else {
        const std::span<const OB_COMPILE_ERROR> errors = ob_cm_errors(ctx);
        breakpoint.error_text = errors.empty() ? u"Illegal Boolean Expression" : errors.front().text;
        ob_cm_free_error_list(ctx);
    }
    // The pointer leads into the breakpoint's own text, so it is set only after the text has its
    // final content.
    breakpoint.error = breakpoint.error_text.c_str();
    return true;
}

// The condition comes first, so only passes for which it holds are counted. With a hit target of 3
// the first two of these return false; the third sets the count back to 0 and stops, and so does
// every third one after it.
bool passes(COB_THIS* ctx, RT_KEPT_BREAKPOINT& breakpoint) {
    if (!condition_holds(ctx, breakpoint))
        return false;
    if (breakpoint.hit_target && ++breakpoint.hits < breakpoint.hit_target)
        return false;
    breakpoint.hits = 0;
    return true;
}

// 0 behind the last one.
uint32_t next_line_with_code(const OB_PCODE_BLOCK& block, uint32_t line) {
    // 0 also means that nothing has been found yet. The whole table is searched because its lines
    // need not ascend: with 4, 9, 6 and a line of 4, next is first 9 and then 6.
    uint32_t next = 0;
    for (const OB_PCODE_LINE& entry : std::span(block.lines, block.line_count)) {
        if (entry.line > line && (!next || entry.line < next))
            next = entry.line;
    }
    return next;
}

} // namespace

// --- Lines -------------------------------------------------------------------------------------------------

uint32_t rt_is_line_executable(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t routine, uint32_t line) {
    const auto lines = lines_of(ctx, key, routine);
    return lines &&
           std::ranges::any_of(*lines, [&](const OB_PCODE_LINE& entry) { return entry.line == line; });
}

// The entries are in the order of the code, in which the head of a loop can come again.
int32_t rt_closest_executable_line(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t routine, uint32_t line) {
    const auto lines = lines_of(ctx, key, routine);
    if (!lines || lines->empty())
        return lines ? static_cast<int32_t>(line) : -1;
    uint16_t closest = std::ranges::min(*lines, {}, &OB_PCODE_LINE::line).line;
    for (const OB_PCODE_LINE& entry : *lines) {
        if (entry.line <= line)
            closest = std::max(closest, entry.line);
    }
    return closest;
}

// --- The list ----------------------------------------------------------------------------------------------

RT_BREAKPOINT* rt_breakpoint(COB_THIS* ctx, bool set, OB_CLASS_KEY key, uint32_t routine, uint32_t line,
                             uint32_t hit_target, const char16_t* condition, int32_t id) {
    // Having no debugger is treated like a slot without a script, so ctx->debugger can be used
    // freely below.
    const int32_t closest = ctx->debugger ? rt_closest_executable_line(ctx, key, routine, line) : -1;
    if (closest < 0)
        return nullptr;
    line = static_cast<uint32_t>(closest);
    const OB_CLASS_REF type = ob_resolve_class(ctx, key); // running code is known by its own group
    std::list<RT_KEPT_BREAKPOINT>& all = ctx->debugger->breakpoints;
    // Removal looks at the adjusted line too, so the line used for setting finds the breakpoint
    // again. It gives null whether or not one was there.
    if (!set) {
        const auto found = std::ranges::find_if(all, [&](const RT_BREAKPOINT& one) {
            return lies_in(one, ob_class_key(type.group->id, type.handle), routine) && one.line == line;
        });
        if (found != all.end())
            all.erase(found);
        return nullptr;
    }
    // The list's nodes never move, so the pointer returned stays valid until this breakpoint is
    // erased.
    RT_KEPT_BREAKPOINT& added = all.emplace_back();
    added.group = type.group->id;
    added.handle = type.handle;
    added.routine = static_cast<uint16_t>(routine);
    added.line = line;
    // The text is copied, so the caller's string may go afterwards. An empty condition counts as
    // none.
    if (condition && *condition)
        added.condition = added.condition_text.assign(condition).c_str();
    added.hit_target = hit_target;
    // The counter is shared by all contexts and is raised before use, so the first id it gives is
    // 1 and 0 stays free as the request for a new one.
    added.id = id ? id : ++last_breakpoint_id;
    added.context = ctx;
    return &added;
}

// Needs an attached debugger, since it isn't checked here.
void rt_debug_reset_hit_counts(COB_THIS* ctx) {
    for (RT_BREAKPOINT& breakpoint : ctx->debugger->breakpoints)
        breakpoint.hits = 0;
}

RT_BREAKPOINT* rt_hit_breakpoint(COB_THIS* ctx, const RT_BREAKPOINT& place) {
    const DebuggerTurn debugger(ctx);
    const auto first_within = [&](uint32_t from, uint32_t end) -> RT_BREAKPOINT* {
        for (RT_KEPT_BREAKPOINT& one : debugger->breakpoints) {
            // passes() stands last because it evaluates the condition and counts the hit, which
            // must happen only for breakpoints at this place. The search ends at the first that
            // passes; later ones aren't counted.
            if (lies_in(one, ob_class_key(place.group, place.handle), place.routine) && one.line >= from &&
                one.line < end && passes(ctx, one))
                return &one;
        }
        return nullptr;
    };
    if (RT_BREAKPOINT* exact = first_within(place.line, place.line + 1))
        return exact;
    // Breakpoints on lines without code belong to the line before them: with code at 10 and 14, a
    // pass through 10 also covers 11 to 13. Behind the last line the end is 0, so the range is
    // empty.
    return first_within(place.line + 1, next_line_with_code(*ctx->pcode_block, place.line));
}

// --- By names ----------------------------------------------------------------------------------------------

int32_t rt_translateBreakToString(COB_THIS* ctx, const RT_BREAKPOINT* breakpoint, const char16_t** class_name,
                                  const char16_t** entry, uint32_t* routine, uint32_t* line, int32_t* id) {
    const OB_GROUP* group = ob_group_data(ctx, breakpoint->group);
    *class_name = ob_declared_name(group, breakpoint->handle);
    *entry = group ? ob_group_slot(ctx, group->id)->entry_name : nullptr;
    *routine = breakpoint->routine;
    *line = breakpoint->line;
    *id = breakpoint->id;
    // Without a class name the call fails, though the other results have been filled in by then.
    return *class_name ? KX_OK : KX_FAIL;
}

// The names are resolved through the first library that has the entry. Until the class is found,
// `out` stays untouched; then it is cleared, so it has no condition, hit target or hits. It is a
// plain record that is in no debugger's list.
int32_t rt_translateStringToBreak(COB_THIS* ctx, const char16_t* class_name, const char16_t* entry,
                                  uint32_t routine, uint32_t line, int32_t id, RT_BREAKPOINT* out) {
    const char16_t* library = ob_first_library_with(ctx, entry);
    OB_GROUP* group = library ? ob_group_load_by_name(ctx, library, entry, OB_LOCK_NONE, false) : nullptr;
    const uint16_t handle = group ? ob_type_reference(ctx, group, class_name) : OB_NO_CLASS;
    if (!ob_names_class(handle))
        return KX_FAIL;
    *out = {};
    out->group = group->id;
    out->handle = handle;
    out->routine = static_cast<uint16_t>(routine);
    out->line = line;
    out->id = id;
    return KX_OK;
}
