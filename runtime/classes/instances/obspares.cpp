/*
 * Each session has a table of places, and a place serves one class at a time. All access by class
 * goes through spares_of, which empties the place first if it belonged to another class or to an
 * older generation of the code. Ended instances form a list that runs through their own memory,
 * and the last one kept is the first one taken.
 */
#include "classes/instances/obspares.h"

#include "classes/instances/obcreate.h"
#include "classes/routines/obgeneration.h"
#include "engine/loop/rtsites.h"

#include <algorithm>
#include <memory>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else // Some compilers come without that header.
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

// Nobody may use a spare. The sanitizer watches over what lies behind its record.
static std::span<uint8_t> watched_memory(OB_SPARE* spare) {
    return {reinterpret_cast<uint8_t*>(spare + 1),
            reinterpret_cast<uint8_t*>(std::to_address(spare->fields.end()))};
}

static OB_SPARE* take_first(OB_CLASS_SPARES* spares) {
    OB_SPARE* spare = spares->first;
    if (spare) {
        // This has to come before the memory is handed out, or the new instance's first write
        // behind the record would be reported.
        ASAN_UNPOISON_MEMORY_REGION(watched_memory(spare).data(), watched_memory(spare).size());
        spares->first = spare->next;
        --spares->count;
    }
    return spare;
}

static void free_spare(COB_THIS* ctx, void* memory, std::span<OBDATA> fields) {
    for (OBDATA& field : fields)
        ob_free_block(ctx, &field);
    shr_mem_delete(memory);
}

static void clear(COB_THIS* ctx, OB_CLASS_SPARES* spares) {
    while (OB_SPARE* spare = take_first(spares))
        free_spare(ctx, spare, spare->fields);
    free_spare(ctx, spares->first_fields.data(), spares->first_fields);
    *spares = {};
}

[[gnu::noinline]] static void begin_anew(COB_THIS* ctx, OB_CLASS_SPARES* spares,
                                         const OB_RUNTIME_CLASS* type) {
    clear(ctx, spares);
    spares->type = type;
    spares->generation = ob_code_generation();
}

// Most groups have one class, and the numbers of classes that are used together lie together.
static OB_CLASS_SPARES& spares_of(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    constexpr uint32_t APART = 31;
    auto& places = rt_call_sites(ctx).spares;
    // Group 5 and handle 3 give 5 + 3 * 31 = 98, modulo the table's size. Two classes that meet in
    // one place drive each other out, which costs time but never mixes their spares.
    OB_CLASS_SPARES& spares = places[(type->group->id + type->handle * APART) % std::size(places)];
    if (spares.type != type || spares.generation != ob_code_generation()) [[unlikely]]
        begin_anew(ctx, &spares, type);
    return spares;
}

// Arrays and structures are made with the instance.
static bool is_shared(const OBDATA& initial) {
    return !initial.is_array() &&
           !(ob_names_class(initial.type) && ob_subkind(initial.flags) == OB_CLASS_AUTOMATIC);
}

const OBDATA* ob_first_fields(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    OB_CLASS_SPARES& spares = spares_of(ctx, type);
    if (spares.first_fields.data()) [[likely]]
        return spares.first_fields.data();
    // One cell more than needed, so that a class without fields also gets an address: a null
    // `first_fields` means that nothing has been made yet.
    auto* fields = static_cast<OBDATA*>(shr_mem_new((size_t{type->field_count} + 1) * sizeof(OBDATA)));
    if (!fields)
        return nullptr;
    // All cells are void before any is filled, and those that aren't shared stay so.
    std::fill_n(fields, type->field_count, ob_node(uint64_t{0}, 0, OB_VOID));
    for (uint32_t i = 0; i < type->field_count; ++i) {
        const OBDATA& initial = type->image[i];
        if (is_shared(initial) && !ob_init_field(ctx, type->group, initial, &fields[i])) {
            // Only the fields before the failed one are released: if field 2 fails, these are 0
            // and 1.
            free_spare(ctx, fields, {fields, i});
            return nullptr;
        }
    }
    spares.first_fields = {fields, type->field_count};
    return fields;
}

void* ob_take_spare(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    return take_first(&spares_of(ctx, type));
}

void ob_keep_spare(COB_THIS* ctx, const OB_RUNTIME_CLASS* type, void* memory, std::span<OBDATA> fields) {
    constexpr uint32_t MOST_SPARES = 64;
    OB_CLASS_SPARES& spares = spares_of(ctx, type);
    // The field count differs when the class's image was built anew during the instance's life;
    // such memory wouldn't fit a new instance.
    if (spares.count == MOST_SPARES || fields.size() != type->field_count)
        return free_spare(ctx, memory, fields);
    // The record overwrites the beginning of the ended instance. The fields lie behind it and keep
    // their blocks.
    spares.first = new (memory) OB_SPARE{spares.first, fields};
    ++spares.count;
    ASAN_POISON_MEMORY_REGION(watched_memory(spares.first).data(), watched_memory(spares.first).size());
}

void ob_free_spares(COB_THIS* ctx) {
    if (!ctx->call_sites)
        return;
    for (OB_CLASS_SPARES& spares : ctx->call_sites->spares)
        clear(ctx, &spares);
}
