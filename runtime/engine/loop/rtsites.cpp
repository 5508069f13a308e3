/*
 * Fills and empties the session's memory of field numbers, call sites and callees. The
 * `rt_remember_` functions judge what was found and hand a site to `CallSites::remember`, which
 * links it to a translated script's callee or to a built-in function, so that `find` can give it
 * to the next call. All of it depends on `ob_code_generation`: once that has changed, lookups find
 * nothing and the next write starts afresh. Call records carry an era, so that one still in use
 * when its callee is forgotten can be recognized on its return. When memory runs out in an
 * `rt_remember_` function, nothing is remembered and the call goes on.
 */
#include "engine/loop/rtsites.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obroutlist.h"
#include "core/context/obmemory.h"
#include "engine/external/rtexternal.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "groups/loading/obversions.h"
#include "numbers/classes.h"
#include "numbers/slots.h"

#include <algorithm>
#include <string>
#include <utility>

// The table doubles before more than half of it is used: with 64 places and 32 taken, it grows to
// 128 first. The search in `place_of` ends only at a match or a free place, so it depends on this.
// A new generation drops all fields and goes back to the first size.
void KnownFields::remember(const RT_FIELD_RECORD* record, const OB_RUNTIME_CLASS* receiver, uint32_t number) {
    const bool is_outdated = generation_ != ob_code_generation();
    if (is_outdated || 2 * used_ == places_.size()) {
        std::vector<Field> old(is_outdated ? FIRST_PLACES : 2 * places_.size());
        // The swap comes first because `place_of` searches `places_` and takes its mask from the
        // size, so each field must be placed anew in the larger table.
        old.swap(places_);
        for (const Field& field : old) {
            if (field.record && !is_outdated)
                places_[place_of(field.record, field.receiver)] = field;
        }
        used_ = is_outdated ? 0 : used_;
        generation_ = ob_code_generation();
    }
    Field& place = places_[place_of(record, receiver)];
    // Counts only a place that was free. The same record and receiver again just get the new
    // number.
    used_ += !place.record;
    place = {record, receiver, number};
}

// Null as long as the script has no translation. Sessions share translations, so the acquire makes
// sure that whoever sees the pointer also sees what it leads to.
static const RT_PROGRAM* translation_of(const OB_ROUTINE_ENTRY* routine) {
    return static_cast<RT_PROGRAM*>(
        std::atomic_ref(routine->pcode->prepared).load(std::memory_order_acquire));
}

// Null when the program has more locals than the routine's variable list, or when preparing fails;
// the site is then remembered without a callee. Sites that call the same routine share one callee
// and its spares, since `try_emplace` keeps an entry that is already there. Entries of a map don't
// move, so sites can keep their addresses.
RT_CALLEE* CallSites::callee_for(COB_THIS* ctx, const RT_ROUTINE& routine, const OB_ROUTINE_ENTRY* entry) {
    const OB_LOOKUP* variables = entry->variables.lookup;
    RT_CALLEE callee = {routine, entry, translation_of(entry), variables->entries, variables->used};
    if (callee.program->locals > callee.variable_count || !rt_prepare_callee(ctx, &callee))
        return nullptr;
    return &callees_.try_emplace({routine.called, routine.vtable_id}, std::move(callee)).first->second;
}

// A script is translated when it first runs, and a built-in function bound: the call after that is
// remembered.
void CallSites::remember(COB_THIS* ctx, RT_CALL_SITE site) {
    // Must come before a callee is made, because `forget` empties the map that `site.callee` will
    // point into.
    if (generation_ != ob_code_generation())
        forget();
    const RT_ROUTINE& routine = site.routine;
    if (routine.entry && routine.is_script() && !routine.lacks_script()) {
        const OB_ROUTINE_ENTRY* entry = ob_fetch_routine(routine.type, routine.prototype().routine, nullptr);
        if (!entry || !entry->record->in_use || !entry->pcode || !translation_of(entry))
            return;
        site.callee = callee_for(ctx, routine, entry);
    } else if (routine.entry && routine.lacks_script()) {
        const OB_PROTOTYPE& prototype = routine.prototype();
        site.is_silent =
            prototype.is_event() && prototype.return_type == OB_VOID && !prototype.argument_count();
    } else if (routine.entry && routine.group == ctx->sys_group && !routine.is_script()) {
        const auto function = reinterpret_cast<OB_NATIVE_FUNCTION>(ot_bound_dll_function(ctx, routine.entry));
        if (!function)
            return;
        site.pure_function = kx_is_pure_builtin(function) ? function : nullptr;
    }
    // The ways move up by one, the oldest drops out, and the new site takes the first. `find`
    // doesn't reorder them, so what counts is when a site was remembered, not when it was last
    // used.
    RT_CALL_SITE(&place)[WAYS] = sites_[place_of(site.behind, site.receiver)];
    std::shift_right(place, place + WAYS, 1);
    place[0] = site;
}

// At the limit, the spares of all callees are freed to make room. Records of running calls aren't
// on those lists and still count, so if they alone reach the limit, the result is false.
bool CallSites::add_spare(COB_THIS* ctx, RT_CALLEE* callee) {
    if (records_ == MAX_RECORDS)
        free_spares();
    RT_INNER_CALL* call = records_ < MAX_RECORDS ? rt_new_inner_call(ctx, callee) : nullptr;
    if (!call)
        return false;
    ++records_;
    call->era = era_;
    rt_give_back(call);
    return true;
}

// After true, the caller may put the record back on its callee's list. A record of an older era
// belongs to a callee that is gone, so `call->callee` must not be touched and the record is
// deleted.
bool CallSites::takes_back(RT_INNER_CALL* call) {
    if (generation_ != ob_code_generation()) [[unlikely]]
        forget();
    if (call->era == era_) [[likely]]
        return true;
    --records_;
    shr_mem_delete(call);
    return false;
}

void CallSites::free_spares() {
    for (auto& [key, callee] : callees_) {
        for (; callee.spare; --records_)
            shr_mem_delete(std::exchange(callee.spare, callee.spare->next));
    }
}

// The spares hang on the callees, so they go first. Sites point to callees and are blanked too.
// Records of running calls stay in `records_` until `takes_back` sees their old era.
void CallSites::forget() {
    free_spares();
    callees_.clear();
    for (auto& place : sites_)
        std::ranges::fill(place, RT_CALL_SITE{});
    generation_ = ob_code_generation();
    ++era_;
}

// The pc has already moved past the instruction when its handler runs, hence `behind`. An
// instruction at pc 10 with two operands leaves it at 16, which is word 8 of the code.
const RT_CALL_SITE* rt_find_call_site(const COB_THIS* ctx, const OB_RUNTIME_CLASS* receiver) {
    const bool has_sites = ctx->call_sites && ctx->pcode_block;
    return has_sites ? ctx->call_sites->find(ctx->pcode_block->code + ctx->pc / 2, receiver) : nullptr;
}

// An expression's block may be run for more than one class.
void rt_remember_call_site(COB_THIS* ctx, const OB_RUNTIME_CLASS* receiver, const RT_ROUTINE& routine,
                           RT_SITE_KIND kind) try {
    // A site that `find` already gives isn't added again, as a duplicate would push another out of
    // its place.
    if (!ctx->curr_frame || ctx->curr_frame->routine->pcode != ctx->pcode_block ||
        rt_find_call_site(ctx, receiver))
        return;
    rt_call_sites(ctx).remember(ctx,
                                {ctx->pcode_block->code + ctx->pc / 2, receiver, nullptr, routine, kind});
} catch (const std::bad_alloc&) {
}

// The routine that the instruction calls, unless it is a script's own of that name.
static bool calls_built_in(COB_THIS* ctx, const uint16_t* behind, OB_RUNTIME_CLASS* type) {
    const uint16_t* operands = behind - rt_semfun_args_index(SM_DOTFUNCCALL);
    const auto* record = rt_find_record<RT_CALL_RECORD>(ctx, sf_long_operand(operands));
    RT_ROUTINE called;
    return record && rt_routine_in_slot(ctx, type, record->routine, &called) &&
           called.group == ctx->sys_group;
}

// An event without parameters reads nothing that the function would have prepared. Only objects that are no
// windows or controls have no more to an event than its script.
void rt_remember_triggered(COB_THIS* ctx, const uint16_t* key, OB_OBJECT* receiver,
                           const char16_t* name) try {
    constexpr uint16_t RESULTS[] = {OB_VOID, OB_INT, OB_LONG, OB_BOOL};
    OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, receiver);
    std::u16string event = name;
    rt_wcs_lower(event.data());
    uint32_t slot = OB_NO_ID;
    ob_get_event_token_id(ctx, ob_class_key(type->group->id, type->handle), event.c_str(), &slot);
    RT_ROUTINE routine;
    // The key is the instruction's last word, one before the address that an ordinary site has, so
    // both can be remembered for one instruction. If a condition fails, a site without a routine
    // is stored, which tells the next call to take the ordinary road.
    const bool is_plain = ctx->mode == OB_MODE_DEPLOYED && calls_built_in(ctx, key + 1, type) &&
                          ob_get_obinst_system_class(ctx, receiver) == classes::nonvisualobject &&
                          rt_routine_in_slot(ctx, type, slot, &routine) && routine.is_script() &&
                          !routine.lacks_script() && !routine.prototype().argument_count() &&
                          std::ranges::count(RESULTS, routine.prototype().return_type);
    rt_call_sites(ctx).remember(
        ctx, {key, type, nullptr, is_plain ? routine : RT_ROUTINE{}, RT_SITE_KIND::ByDeclaration});
} catch (const std::bad_alloc&) {
}

void rt_remember_constructed(COB_THIS* ctx, const uint16_t* key, OB_RUNTIME_CLASS* type) try {
    RT_ROUTINE routine;
    // The create event has a fixed slot, so no name is looked up here. As above, a class that
    // doesn't qualify gets a site without a routine.
    const bool is_plain = ctx->mode == OB_MODE_DEPLOYED && !ob_in_development(ctx) && !ctx->build_names &&
                          ob_is_filled_quietly(ctx, type) &&
                          rt_routine_in_slot(ctx, type, slots::korvobject::on_create, &routine) &&
                          routine.is_script() && !routine.lacks_script();
    rt_call_sites(ctx).remember(
        ctx, {key, type, nullptr, is_plain ? routine : RT_ROUTINE{}, RT_SITE_KIND::ByDeclaration});
} catch (const std::bad_alloc&) {
}
