/*
 * Keeps a class's routines in two parallel arrays, entries and their records, whose positions are
 * the routine indexes. Reserving extends the arrays, completing gives an entry its constants, code
 * and variables, and deleting empties it in place, so that the indexes of the others stay valid.
 * The records go to the stored form as they are, followed by the parts of those in use; writing,
 * reading and skipping have to keep the same order. A call's copy is one block that has its own
 * variables and borrows the rest.
 */
#include "classes/routines/obroutlist.h"

#include "classes/routines/obproto.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace {

// One index less than the bits allow: with the mark it would be OB_NO_ID.
constexpr uint32_t MAX_ROUTINES = OB_ROUTINE_MARK - 1;
constexpr uint32_t BUCKETS = 8;
constexpr uint32_t VARIABLES = 16;
constexpr uint32_t POOL_GROWTH = 100;
constexpr uint32_t CODE_GROWTH = 100;
constexpr uint32_t LINE_GROWTH = 32;

// New arrays for `capacity` routines, with what the old ones have.
bool grow(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t capacity, ShrSubpool subpool) {
    // Both arrays are obtained before the list is touched, so a failure leaves it as it was.
    // `capacity` mustn't be less than the used count.
    auto* records = shr_alloc_array<OB_ROUTINE_RECORD>(ctx->heap, capacity, subpool);
    void* block = shr_subpool_alloc(ctx->heap, capacity * sizeof(OB_ROUTINE_ENTRY), subpool);
    if (!records || !block) {
        shr_subpool_free(ctx->heap, records);
        shr_subpool_free(ctx->heap, block);
        return false;
    }
    std::memset(block, 0, capacity * sizeof(OB_ROUTINE_ENTRY));
    std::fill_n(records, capacity, OB_ROUTINE_RECORD{});
    if (list->used) {
        std::memcpy(block, static_cast<void*>(list->entries), list->used * sizeof(OB_ROUTINE_ENTRY));
        std::copy_n(list->records, list->used, records);
    }

    auto* entries = static_cast<OB_ROUTINE_ENTRY*>(block);
    for (uint32_t i = 0; i < capacity; ++i) {
        // The copied entries still point into the old records, so every entry is linked anew.
        entries[i].record = &records[i];
        // The current routine is known by its address, which has to follow the move before the old
        // array is freed.
        if (i < list->used && ctx->curr_routine == &list->entries[i])
            ctx->curr_routine = &entries[i];
    }
    shr_subpool_free(ctx->heap, list->entries);
    shr_subpool_free(ctx->heap, list->records);
    list->entries = entries;
    list->records = records;
    list->capacity = capacity;
    return true;
}

void free_constants_and_code(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine) {
    ob_del_conpool(ctx, std::exchange(routine->pool, nullptr));
    ob_del_pcode_blk(ctx, std::exchange(routine->pcode, nullptr));
}

// Gives the routine new variables, and of the other parts those that it lacks.
bool complete(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine, uint32_t prototype, ShrSubpool subpool) {
    *routine->record = {1, static_cast<uint16_t>(prototype)};
    if (!routine->pool)
        routine->pool = ob_init_conpool(ctx, POOL_GROWTH, subpool);
    if (!routine->pcode)
        routine->pcode = ob_init_pcode_blk(ctx, CODE_GROWTH, LINE_GROWTH, subpool);
    // The variables are made new without a look at old ones, so ob_reuse_routine deletes those
    // first.
    const bool made = ob_init_looksym(ctx, &routine->variables, BUCKETS, VARIABLES, POOL_GROWTH, subpool);
    if (made && routine->pool && routine->pcode)
        return true;
    // The record is already marked as in use; without that, ob_del_routine would leave behind the
    // parts that were made.
    ob_del_routine(ctx, routine);
    return false;
}

std::span<OB_ROUTINE_ENTRY> routines_of(const OB_ROUTINE_LIST* list) {
    return {list->entries, list->used};
}

} // namespace

OB_ROUTINE_LIST* ob_init_routlist(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    auto* list = shr_new_record<OB_ROUTINE_LIST>(ctx->heap, subpool);
    if (list)
        list->growth = growth;
    return list;
}

uint32_t ob_reserve_routines(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t count, ShrSubpool subpool) {
    // Subtracting from the limit can't wrap, as adding a huge count could.
    if (count > MAX_ROUTINES - list->used)
        return OB_NO_ID;
    const uint32_t needed = list->used + count;
    if (needed > list->capacity) {
        // Grows by half or by `growth`, whichever is more: with a growth of 10, a full list of 100
        // goes to 150 for one more routine.
        const uint32_t step = std::max(list->growth, list->capacity / 2);
        if (!grow(ctx, list, std::max(needed, list->capacity + step), subpool))
            return OB_NO_ID;
    }
    // The old count is the index of the first new entry.
    return std::exchange(list->used, needed);
}

uint32_t ob_add_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, bool mark, uint32_t prototype,
                        ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_add_routine");
    const uint32_t routine = ob_reserve_routines(ctx, list, 1, subpool);
    if (routine == OB_NO_ID)
        return OB_NO_ID;
    if (!complete(ctx, &list->entries[routine], prototype, subpool)) {
        // complete has already emptied the entry, and as the last one it can be given back.
        --list->used;
        return OB_NO_ID;
    }
    return routine | (mark ? OB_ROUTINE_MARK : 0);
}

bool ob_reuse_routine(COB_THIS* ctx, OB_ROUTINE_LIST* list, uint32_t routine, uint32_t prototype,
                      ShrSubpool subpool, bool full) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_reuse_routine");
    // 0x8005 gives index 5. OB_NO_ID gives 0x7FFF, which is beyond the largest list, and is
    // refused.
    const uint32_t index = routine & (OB_ROUTINE_MARK - 1);
    if (index >= list->used)
        return false;
    OB_ROUTINE_ENTRY* entry = &list->entries[index];
    ob_del_looksym(ctx, &entry->variables);
    if (full)
        free_constants_and_code(ctx, entry);
    return complete(ctx, entry, prototype, subpool);
}

void ob_del_routine(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine) {
    // Clearing in_use here makes a second deletion pass over the parts. The source text is freed
    // either way, and its pointer is cleared as well.
    if (std::exchange(routine->record->in_use, 0)) {
        ob_del_looksym(ctx, &routine->variables);
        free_constants_and_code(ctx, routine);
    }
    shr_subpool_free(ctx->heap, std::exchange(routine->source, nullptr));
    routine->source_length = 0;
}

void ob_del_routlist(COB_THIS* ctx, OB_ROUTINE_LIST* list) {
    if (!list)
        return;
    for (OB_ROUTINE_ENTRY& routine : routines_of(list))
        ob_del_routine(ctx, &routine);
    shr_subpool_free(ctx->heap, list->entries);
    shr_subpool_free(ctx->heap, list->records);
    shr_subpool_free(ctx->heap, list);
}

uint32_t ob_routlist_clear_pcode(COB_THIS* ctx, OB_ROUTINE_LIST* list) {
    for (OB_ROUTINE_ENTRY& routine : routines_of(list)) {
        if (routine.pcode)
            ob_clear_pcode_blk(ctx, routine.pcode);
    }
    return 1;
}

// --- Stored form -------------------------------------------------------------------------------------------
// The number of routines, their records, then code, variables and constants of each one in use.

uint32_t ob_routlist_write(COB_THIS* ctx, const OB_ROUTINE_LIST* list) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_routlist_write");
    // Fits, since a list holds at most 0x7FFF routines.
    const auto count = static_cast<uint16_t>(list->used);
    uint32_t error = ob_write(ctx, &count, sizeof count);
    // Records of deleted routines are written too, or the later ones would change their index.
    if (!error && count)
        error = ob_write(ctx, list->records, count * uint32_t{sizeof(OB_ROUTINE_RECORD)});
    for (const OB_ROUTINE_ENTRY& routine : routines_of(list)) {
        if (!routine.record->in_use)
            continue;
        // After the first error nothing more is written, and that error is returned.
        if (!error)
            error = ob_pcode_write(ctx, routine.pcode);
        if (!error)
            error = ob_looksym_write(ctx, &routine.variables);
        if (!error)
            error = ob_const_write(ctx, routine.pool);
    }
    return error;
}

static bool read_routine(COB_THIS* ctx, OB_ROUTINE_ENTRY* routine, ShrSubpool subpool) {
    routine->pcode = ob_pcode_read(ctx, CODE_GROWTH, LINE_GROWTH, subpool);
    if (!routine->pcode || ob_looksym_read(ctx, &routine->variables, subpool) != 0)
        return false;
    routine->pool = ob_const_read(ctx, POOL_GROWTH, subpool);
    return routine->pool;
}

static bool read_routines(COB_THIS* ctx, OB_ROUTINE_LIST* list, ShrSubpool subpool) {
    uint16_t count;
    if (!ob_entry_read(ctx, &count, OB_SECTION_ROUTINE))
        return false;
    const uint8_t* records = ob_entry_take(ctx, count * sizeof(OB_ROUTINE_RECORD), OB_SECTION_ROUTINE);
    // A count beyond the entry's end or the index range is refused before memory is taken for the
    // arrays.
    if (!records || count > MAX_ROUTINES || (count && !grow(ctx, list, count, subpool)))
        return false;
    // Set before the loop, so that ob_del_routlist also frees the routines read before a failure;
    // those not reached have records that aren't in use.
    list->used = count;
    for (uint32_t i = 0; i < count; ++i) {
        OB_ROUTINE_RECORD record;
        // The bytes in the entry may lie at any address, so they are copied and not read in place.
        std::memcpy(&record, records + i * sizeof record, sizeof record);
        list->records[i] = record;
        if (record.in_use && !read_routine(ctx, &list->entries[i], subpool))
            return false;
    }
    return true;
}

OB_ROUTINE_LIST* ob_routlist_read(COB_THIS* ctx, uint32_t growth, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_routlist_read");
    OB_ROUTINE_LIST* list = ob_init_routlist(ctx, growth, subpool);
    if (list && !read_routines(ctx, list, subpool)) {
        ob_del_routlist(ctx, list);
        return nullptr;
    }
    return list;
}

bool ob_routlist_skip(COB_THIS* ctx) {
    uint16_t count;
    if (!ob_entry_read(ctx, &count, OB_SECTION_ROUTINE))
        return false;
    const uint8_t* records = ob_entry_take(ctx, count * sizeof(OB_ROUTINE_RECORD), OB_SECTION_ROUTINE);
    for (uint32_t i = 0; records && i < count; ++i) {
        // Only the records tell which routines have parts to pass over.
        OB_ROUTINE_RECORD record;
        std::memcpy(&record, records + i * sizeof record, sizeof record);
        if (record.in_use && !(ob_pcode_skip(ctx) && ob_looksym_skip(ctx) && ob_const_skip(ctx)))
            return false;
    }
    return records;
}

// --- A call's own copy -------------------------------------------------------------------------------------

namespace {

struct RoutineCopy {
    OB_ROUTINE_ENTRY routine;
    OB_LOOKUP variables; // followed by its entries
};

bool has_data(const OB_LOOKUP_ENTRY& variable) {
    return variable.node.storage() == OB_KIND_POINTER && variable.node.value;
}

} // namespace

size_t ob_routine_copy_size(const OB_ROUTINE_ENTRY* routine) {
    // The extra entry is the spare one: a routine with 3 variables gets room for 4.
    return sizeof(RoutineCopy) + (routine->variables.lookup->used + size_t{1}) * sizeof(OB_LOOKUP_ENTRY);
}

OB_ROUTINE_ENTRY* ob_copy_routine_entry(const OB_ROUTINE_ENTRY* routine, void* place, ShrSubpool subpool) {
    const LookSymTable& declared = routine->variables;
    const uint32_t used = declared.lookup->used;
    auto* copy = static_cast<RoutineCopy*>(place);
    OB_LOOKUP_ENTRY* entries = ob_lookup_own_entries(&copy->variables);
    std::copy_n(declared.lookup->entries, used, entries);
    entries[used] = {}; // the spare one
    new (&copy->variables)
        OB_LOOKUP{entries, used + 1, used, declared.lookup->growth, declared.pool, subpool};
    // Record, code and constants are still the routine's, so the copy mustn't go to
    // ob_del_routine, which would free them for everyone.
    return new (&copy->routine) OB_ROUTINE_ENTRY{routine->record,
                                                 nullptr, // another session may be reading the sources in
                                                 0,
                                                 routine->pcode,
                                                 {declared.lookup_growth, declared.pool_growth,
                                                  declared.buckets, &copy->variables, declared.pool, nullptr},
                                                 routine->pool};
}

void ob_free_routine_copy(COB_THIS* ctx, OB_ROUTINE_ENTRY* copy) {
    OB_LOOKUP* variables = copy->variables.lookup;
    // The data is reached through the entries, so it goes before they do.
    if (std::any_of(variables->entries, variables->entries + variables->used, has_data))
        ob_looksym_free_var_data(ctx, &copy->variables);
    if (copy->variables.symtab.load()) // someone looked for a variable by name
        ob_del_symtab(ctx, copy->variables.symtab.exchange(nullptr));
    ob_free_lookup_entries(ctx, variables);
}
