// Watchpoints: variables whose changes stop the run.
#include "engine/debugger/rtdebugger.h"

#include "classes/queries/obvarinfo.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "core/values/otnesting.h"
#include "core/values/otquery.h"
#include "engine/calls/fncall.h"
#include "groups/loading/obgrptab.h"

namespace {

// Shared by the contexts, hence atomic. The first id given is 1, since 0 asks rt_create_watchpoint
// for a new one.
std::atomic<int32_t> last_watchpoint_id = 0;

// Gives the first match in list order. The test may change the watchpoint, as in
// rt_changed_watchpoint, but must not remove it: the walk still reads the node's `next`.
template <class Test>
RT_WATCHPOINT* find(const COB_THIS* ctx, Test test) {
    for (const ShrListNode* node = ctx->watchpoints ? ctx->watchpoints->first : nullptr; node;
         node = node->next) {
        auto* watchpoint = static_cast<RT_WATCHPOINT*>(node->element);
        if (test(*watchpoint))
            return watchpoint;
    }
    return nullptr;
}

// --- Values ------------------------------------------------------------------------------------------------

OBDATA* variable_cell(COB_THIS* ctx, const RT_WATCHPOINT& watchpoint) {
    if (watchpoint.is_field)
        return watchpoint.instance ? ob_get_field_data(ctx, watchpoint.instance, watchpoint.index) : nullptr;
    const OB_GROUP* group = watchpoint.locals ? nullptr : ob_group_data(ctx, watchpoint.group);
    const LookSymTable* table = group ? ob_group_variables(ctx, group) : watchpoint.locals;
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, watchpoint.index) : nullptr;
    // A variable that is a reference holds a packet, and what is watched is the cell behind it. A
    // packet without a cell counts as no variable.
    if (!entry || !entry->node.is_packet())
        return entry ? &entry->node : nullptr;
    const OB_REFPAK* packet = entry->node.packet;
    return packet && packet->cell ? ot_packet_cell(ctx, packet) : nullptr;
}

// Null also for an item that the array hasn't got.
OBDATA* watched_cell(COB_THIS* ctx, const RT_WATCHPOINT& watchpoint) {
    OBDATA* cell = variable_cell(ctx, watchpoint);
    if (!cell || !cell->is_array() || !watchpoint.item)
        return cell;
    // Items count from 1, as 0 stands for the whole variable: item 3 is index 2, and needs an
    // array with at least 3 items in use.
    const uint32_t index = watchpoint.item - 1;
    const bool has_item = cell->storage() == OB_KIND_POINTER && cell->array && index < cell->array->used();
    return has_item ? ot_array_index(ctx, cell->array, index) : nullptr;
}

// With its data lent. A value that isn't there reads as a null without type.
OBDATA value_in(COB_THIS* ctx, const RT_WATCHPOINT& watchpoint) {
    if (!watchpoint.cell)
        return ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    OBDATA value = *watchpoint.cell;
    // The constant is resolved in the copy, so the variable's own cell stays as it is.
    if (value.storage() == OB_KIND_CONSTANT)
        ot_deref_const_node(ctx, ob_group_data(ctx, watchpoint.group), &value);
    return value;
}

// A change of type, of being null or of being an array counts as a change by itself, so the switch
// compares values of one type.
bool is_same(COB_THIS* ctx, const OBDATA& a, const OBDATA& b) {
    if (a.type != b.type || a.is_null() != b.is_null() || a.is_array() != b.is_array())
        return false;
    if (a.is_null())
        return true;
    switch (a.storage()) {
    // Only the bits that belong to the type count: as bytes 0x0141 and 0x0041 are the same, as
    // other words they differ.
    case OB_KIND_WORD: return ((a.value ^ b.value) & (a.type == OB_BYTE ? 0xFF : 0xFFFF)) == 0;
    case OB_KIND_LONG: return static_cast<uint32_t>(a.value ^ b.value) == 0;
    // The comparison of bits lets a NaN equal itself; otherwise a watched NaN would stop the run
    // at each check. The other one takes 0.0 and -0.0 as the same.
    case OB_KIND_REAL: return a.real() == b.real() || a.value == b.value;
    case OB_KIND_POINTER:
        // Two arrays pass as the same here, because rt_changed_watchpoint compares their digests.
        // Objects are compared by identity, so a changed field within one is no change.
        return a.is_object() ? a.instance == b.instance : a.is_array() || ot_is_node_value_eq(ctx, &a, &b);
    default: return a.value == b.value;
    }
}

template <class T>
uint64_t digest_of(std::span<const T> data) {
    const auto bytes = std::as_bytes(data);
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

// Stands for the items of an array: a copy would keep its instances alive. What is nested too deep is taken
// for unchanged.
uint64_t digest(COB_THIS* ctx, const OBDATA& cell) {
    constexpr uint64_t FACTOR = 0x9E3779B97F4A7C15;
    const NestingLevel level;
    const FnValue value(ctx, &cell);
    if (cell.is_null() || level.is_too_deep())
        return cell.type;
    if (cell.is_array()) {
        uint64_t sum = FACTOR;
        // Multiplying after each item makes the order count, so swapping two different items
        // shows. An array without items gives FACTOR.
        for (uint32_t i = 0; cell.array && i < cell.array->used(); ++i)
            sum = (sum ^ digest(ctx, *ob_narray_cell(cell.array, i))) * FACTOR;
        return sum;
    }
    if (cell.is_object())
        return reinterpret_cast<uintptr_t>(cell.instance);
    switch (cell.type) {
    case OB_STRING: return digest_of(std::span(value.as<FnText>()));
    case OB_BINARY: return digest_of(std::span(value.as<FnBytes>()));
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return digest_of(std::span<const ShrDateTime>({value.as<ShrDateTime>()}));
    case OB_DEC: return digest_of(std::span<const ShrDecimal>({value.as<ShrDecimal>()}));
    case OB_FLOAT:
    case OB_DOUBLE: return std::hash<double>()(value.as<double>());
    case OB_LONGLONG: return value.as<int64_t>();
    default: return cell.value;
    }
}

// Undoes what `remember` has stored: the reference to an instance, or the data copied for any
// other value.
void forget(COB_THIS* ctx, OBDATA* value) {
    if (value->is_object())
        ob_clear_instance_ref_no_del(ctx, &value->instance);
    else
        ot_free_val_ptr(ctx, value);
}

// Arrays leave just their digest here, and other values are copied with data of their own, so that
// the script can change or free its variable without touching the remembered value.
void remember(COB_THIS* ctx, RT_WATCHPOINT* watchpoint, const OBDATA& value) {
    OBDATA* last = &watchpoint->last_value;
    watchpoint->last_items = value.is_array() ? digest(ctx, value) : 0;
    // Must come before the assignment below: the weak reference is registered with the address of
    // `last->instance`, and overwriting that would lose it.
    forget(ctx, last);
    *last = ob_node(value.is_array() ? 0 : value.value, value.flags & ~OB_REFERENCE, value.type);
    if (!last->is_object())
        ot_dup_node_data(ctx, last);
    else if (last->instance)
        ob_insert_weak_ref(ctx, last->instance, &last->instance);
}

// --- Their end ---------------------------------------------------------------------------------------------

// The callback may delete watchpoints, this one too, so each is searched from the start.
template <class Test>
void end_all(COB_THIS* ctx, Test has_ended) {
    while (RT_WATCHPOINT* watchpoint = ctx->debugger ? find(ctx, has_ended) : nullptr) {
        // The turn's share keeps the debugger alive if the callback detaches it; the loop then
        // ends, as the context has none any more.
        const DebuggerTurn debugger(ctx);
        const int32_t id = watchpoint->id;
        // Cleared before the callback, so that it gets no pointer into a call or an instance that
        // is ending.
        watchpoint->cell = nullptr;
        if (debugger->callbacks.watch)
            debugger->callbacks.watch(watchpoint, debugger->data);
        // The callback may have deleted this one already, and a new watchpoint may have got its
        // memory, so both address and id have to match.
        rt_delete_watchpoint(
            ctx, find(ctx, [&](const RT_WATCHPOINT& one) { return &one == watchpoint && one.id == id; }));
    }
}

} // namespace

// The present value is remembered at once, so only later changes are reported. Null without a
// debugger, for a constant, for a field that has functions or no instance, for another variable
// without a table, and without memory.
RT_WATCHPOINT* rt_create_watchpoint(COB_THIS* ctx, const OB_VAR_INFO* variable, RT_WATCH_KIND kind, uint32_t,
                                    int32_t id) {
    const bool is_field = variable->flags & OB_VAR_IS_FIELD;
    const bool has_cell = is_field ? variable->instance && !(variable->flags & OB_FIELD_HAS_FUNCTIONS)
                                   : variable->table != nullptr;
    if (!ctx->debugger || !has_cell || variable->flags & OB_FIELD_IS_CONSTANT)
        return nullptr;
    auto* watchpoint = shr_new_record<RT_WATCHPOINT>(ctx->heap, ctx->session_subpool);
    if (!watchpoint || !shr_list_add(ctx->watchpoints, watchpoint)) {
        shr_subpool_free(ctx->heap, watchpoint);
        return nullptr;
    }
    watchpoint->id = id ? id : ++last_watchpoint_id;
    watchpoint->group = variable->group;
    watchpoint->index = variable->index;
    watchpoint->item = variable->item;
    watchpoint->is_field = is_field;
    if (is_field) {
        watchpoint->instance = variable->instance;
        // RT_WATCH_FIELD keeps the instance alive. With another kind the hold is weak, and the
        // watchpoint ends at the first check after the instance has gone.
        const auto hold = kind == RT_WATCH_FIELD ? ob_insert_instance_ref : ob_insert_weak_ref;
        hold(ctx, watchpoint->instance, &watchpoint->instance);
    } else if (kind == RT_WATCH_LOCAL) {
        // Only a local watchpoint keeps the table and the call depth. For a variable of the group
        // `locals` stays null, and variable_cell goes through the group each time.
        watchpoint->locals = variable->table;
        watchpoint->level = ctx->call_depth;
    }
    watchpoint->cell = watched_cell(ctx, *watchpoint);
    remember(ctx, watchpoint, value_in(ctx, *watchpoint));
    return watchpoint;
}

void rt_delete_watchpoint(COB_THIS* ctx, RT_WATCHPOINT* watchpoint) {
    // Looked up by address, so a watchpoint that has left the list is not freed twice. The search
    // also leaves its node as the list's current one, which the removal below relies on.
    if (!ctx->watchpoints || !shr_list_find(ctx->watchpoints, watchpoint))
        return;
    shr_list_remove_current(ctx->watchpoints);
    // Both references lie inside the record, so they are cleared before its memory goes.
    forget(ctx, &watchpoint->last_value);
    ob_clear_instance_ref(ctx, &watchpoint->instance);
    shr_subpool_free(ctx->heap, watchpoint);
}

// Unlike `end_all` this tells no callback, and it needs no debugger.
void rt_free_watchpoints(COB_THIS* ctx) {
    while (RT_WATCHPOINT* first = find(ctx, [](const RT_WATCHPOINT&) { return true; }))
        rt_delete_watchpoint(ctx, first);
    shr_list_destroy(std::exchange(ctx->watchpoints, nullptr));
}

RT_WATCHPOINT* rt_find_watchpoint_for_watchid(COB_THIS* ctx, int32_t id) {
    return find(ctx, [&](const RT_WATCHPOINT& one) { return one.id == id; });
}

RT_WATCHPOINT* rt_find_watchpoint_for_address(COB_THIS* ctx, const OBDATA* cell) {
    // The test for null matters: watchpoints whose variable isn't there have a null cell too, and
    // would match.
    return find(ctx, [&](const RT_WATCHPOINT& one) { return cell && one.cell == cell; });
}

RT_WATCHPOINT* rt_changed_watchpoint(COB_THIS* ctx) {
    // These go first, since a field without its instance reads as null and would be reported as a
    // change.
    end_all(ctx, [](const RT_WATCHPOINT& one) { return one.is_field && !one.instance; });
    return find(ctx, [&](RT_WATCHPOINT& one) {
        // Found anew at each check, because the array may have been replaced or have become too
        // short for the item.
        one.cell = watched_cell(ctx, one);
        const OBDATA value = value_in(ctx, one);
        const bool has_changed = !is_same(ctx, one.last_value, value) ||
                                 (value.is_array() && one.last_items != digest(ctx, value));
        // The search stops at the first change. A later watchpoint that has changed too keeps its
        // old value, and so is found by the next call.
        if (has_changed)
            remember(ctx, &one, value);
        return has_changed;
    });
}

void rt_release_level_watchpoints(COB_THIS* ctx, uint32_t level) {
    // Ends the locals of this depth and of deeper calls: for level 3 those made at depth 3 or 4
    // go, and those made at 2 stay.
    end_all(ctx, [&](const RT_WATCHPOINT& one) { return one.locals && one.level >= level; });
}
