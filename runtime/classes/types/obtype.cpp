// The type table and its slots: made, found and ended, with what hangs on a slot.
#include "classes/types/obtype.h"

#include "classes/instances/obrtclass.h"
#include "classes/routines/obgeneration.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "classes/types/obtypeio.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obgrptab.h"
#include "h/kxreflect.h"
#include "kx_log.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <utility>

namespace {

constexpr uint32_t SYMBOL_BUCKETS = 17;
constexpr uint32_t NAME_BYTES = 12; // expected for each name
constexpr uint32_t POOL_GROWTH = 100;
constexpr uint32_t ROUTINES = 8;

// The descriptor must stay the first member. Slots are handed out as OB_TYPE_DESCRIPT pointers,
// cast back to Slot to reach `unread`, and freed through the descriptor's address. For the same
// reason each descriptor in the table has to come from ob_add_type_slot.
struct Slot {
    OB_TYPE_DESCRIPT descriptor;
    OB_TYPE_DECL decl;
    OB_CLASS_DECL class_decl;
    std::atomic<const uint8_t*> unread; // the stored parts of a class that nobody has asked for yet
    uint32_t unread_size;               // 0 while they are being read
};

bool init_class_symbols(COB_THIS* ctx, LookSymTable* table, ShrSubpool subpool) {
    return ob_init_looksym(ctx, table, 11, 16, 50, subpool);
}

// Stops at the first part that fails and leaves the earlier ones in place; ob_add_type_descript
// then has free_parts take them back.
bool init_class_parts(COB_THIS* ctx, OB_TYPE_DESCRIPT* type, ShrSubpool subpool) {
    type->routines = ob_init_routlist(ctx, ROUTINES, subpool);
    return type->routines && init_class_symbols(ctx, &type->modules, subpool) &&
           init_class_symbols(ctx, &type->fields, subpool);
}

template <class T>
void free_block(COB_THIS* ctx, T*& block) {
    // The pointer is cleared before the memory goes, so the slot, which outlives its parts, keeps
    // no stale address.
    shr_subpool_free(ctx->heap, std::exchange(block, nullptr));
}

void free_class_parts(COB_THIS* ctx, OB_TYPE_DESCRIPT* type) {
    ob_next_code_generation();
    free_block(ctx, type->prototypes);
    free_block(ctx, type->proto_entries);
    free_block(ctx, type->indirect_functions);
    if (type->image)
        ob_del_instance_image(ctx, type);
    ob_del_looksym(ctx, &type->modules);
    ob_del_looksym(ctx, &type->fields);
    if (type->routines)
        ob_del_routlist(ctx, std::exchange(type->routines, nullptr));
    free_block(ctx, type->vtable);
    free_block(ctx, type->event_map);
    free_block(ctx, type->overrides);
    // Instances may still have the runtime class: its memory goes with the group.
    type->runtime_class.store(nullptr, std::memory_order_relaxed);
}

void free_parts(COB_THIS* ctx, OB_TYPE_DESCRIPT* type) {
    for (OB_SOURCE_TEXT* text :
         {&type->source, &type->variable_source, &type->proto_source, &type->proto_section})
        free_block(ctx, text->text);
    // Only classes have the routine list, symbol tables and virtual table. The other kinds share
    // the second branch.
    if (type->decl->kind() == OB_TYPE_CLASS)
        free_class_parts(ctx, type);
    else
        free_block(ctx, type->enum_values);
    // The declaration itself lives in the slot and stays readable. Without this flag find_slot no
    // longer returns the type, and ob_del_typedef doesn't free its parts a second time.
    type->decl->flags &= ~OB_DECL_IN_USE;
}

} // namespace

// --- The table ---------------------------------------------------------------------------------------------

OB_TYPEDEF_TABLE* ob_init_typedef(COB_THIS* ctx, uint32_t classes, uint32_t enum_values, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_init_typedef");
    auto* table = shr_new_record<OB_TYPEDEF_TABLE>(ctx->heap, subpool);
    if (!table)
        return nullptr;
    const bool named =
        ob_init_looksym(ctx, &table->classes, SYMBOL_BUCKETS, classes, NAME_BYTES * classes, subpool) &&
        ob_init_looksym(ctx, &table->enum_values, SYMBOL_BUCKETS, enum_values, NAME_BYTES * enum_values,
                        subpool);
    // The remaining parts are tried even after a failure, and one test below covers them all. A
    // half-made table is then taken down by ob_del_typedef.
    table->pool = ob_init_conpool(ctx, POOL_GROWTH, subpool);
    table->types = ob_init_type_descript(ctx, classes, subpool);
    table->argument_pool = ob_init_conpool(ctx, POOL_GROWTH, subpool);
    if (named && table->pool && table->types && table->argument_pool)
        return table;
    ob_del_typedef(ctx, table);
    return nullptr;
}

OB_TYPE_DESCRIPT_TABLE* ob_init_type_descript(COB_THIS* ctx, uint32_t classes, ShrSubpool subpool) {
    auto* types = shr_new_record<OB_TYPE_DESCRIPT_TABLE>(ctx->heap, subpool);
    if (types) {
        // At least 1, so that a table made for 0 classes can still grow. No array is allocated
        // yet: ob_add_type_slot does so for the first slot, when `used` and `capacity` are both 0.
        types->growth = std::max(classes, 1u);
        types->subpool = subpool;
    }
    return types;
}

void ob_del_typedef(COB_THIS* ctx, OB_TYPEDEF_TABLE* table) {
    const LogScope log(ctx, OB_LOG_TABLES, "ob_del_typedef");
    if (!table)
        return;
    if (OB_TYPE_DESCRIPT_TABLE* types = table->types) {
        for (OB_TYPE_DESCRIPT* type : std::span(types->descriptors, types->used)) {
            // Deleted types still have a slot but no parts, so only their memory is released.
            if (type->decl->in_use())
                free_parts(ctx, type);
            shr_subpool_free(ctx->heap, type);
        }
        shr_subpool_free(ctx->heap, types->descriptors);
        shr_subpool_free(ctx->heap, types);
    }
    ob_del_looksym(ctx, &table->classes);
    ob_del_looksym(ctx, &table->enum_values);
    ob_del_conpool(ctx, table->pool);
    ob_del_conpool(ctx, table->argument_pool);
    shr_subpool_free(ctx->heap, table);
}

OB_TYPE_DESCRIPT* ob_add_type_slot(COB_THIS* ctx, OB_TYPE_DESCRIPT_TABLE* types, const OB_TYPE_DECL& decl) {
    // OB_NO_ID is the answer for failure and can't be a slot number as well.
    if (types->used == OB_NO_ID)
        return nullptr;
    if (types->used == types->capacity) {
        // Grows by the initial size or by half, whichever is more. With a growth of 8 the capacity
        // goes 0, 8, 16, 24, 36, 54.
        const uint32_t capacity = types->capacity + std::max(types->growth, types->capacity / 2);
        auto* descriptors = shr_alloc_array<OB_TYPE_DESCRIPT*>(ctx->heap, capacity, types->subpool);
        if (!descriptors)
            return nullptr;
        // Other sessions may still read the old array: it goes with the sub-pool.
        std::copy_n(types->descriptors, types->used, descriptors);
        types->descriptors = descriptors;
        types->capacity = capacity;
    }
    // If this fails, the larger array stays in use, but `used` is unchanged, so the table still
    // holds what it did.
    auto* slot = shr_new_record<Slot>(ctx->heap, types->subpool);
    if (!slot)
        return nullptr;
    OB_TYPE_DESCRIPT* type = &slot->descriptor;
    slot->decl = decl;
    type->decl = &slot->decl;
    if (decl.kind() == OB_TYPE_CLASS) {
        type->class_decl = &slot->class_decl;
        ++types->classes_used;
    }
    // The slot is counted only now that its declaration is filled in. Its number is the old value
    // of `used`.
    types->descriptors[types->used++] = type;
    return type;
}

uint32_t ob_add_type_descript(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_KIND kind, uint16_t handle) {
    OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    OB_TYPE_DECL decl = {};
    decl.flags = static_cast<uint16_t>(OB_DECL_IN_USE | kind << 1);
    decl.handle = handle;
    OB_TYPE_DESCRIPT* type = ob_add_type_slot(ctx, types, decl);
    if (!type)
        return OB_NO_ID;
    if (kind == OB_TYPE_CLASS) {
        // Set explicitly because 0 is not the mark for "none" in these fields.
        // ob_type_declare_class puts in the real ancestor and enclosing class afterwards.
        type->class_decl->ancestor = type->class_decl->enclosing = OB_NO_CLASS;
        type->class_decl->last_function = OB_NO_ID;
        if (!init_class_parts(ctx, type, types->subpool)) {
            // The slot was the last one added, so undoing it means freeing it and taking both
            // counts back by one. That works only while nobody else adds slots in between.
            free_parts(ctx, type);
            shr_subpool_free(ctx->heap, type);
            --types->used;
            --types->classes_used;
            return OB_NO_ID;
        }
    }
    return types->used - 1;
}

void ob_del_type_descript(COB_THIS* ctx, OB_GROUP* group, uint32_t slot) {
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    // An unknown slot or one already ended is left alone, so deleting twice does nothing the
    // second time.
    if (slot >= types->used || !types->descriptors[slot]->decl->in_use())
        return;
    OB_TYPE_DESCRIPT* type = types->descriptors[slot];
    // The group's reflection is dropped while the class's parts still exist. The slot itself
    // stays, which keeps the numbers of all the others valid.
    if (type->decl->kind() == OB_TYPE_CLASS)
        ob_drop_reflection(ctx, group->id);
    free_parts(ctx, type);
}

std::unique_lock<std::mutex> ob_lock_first_use(COB_THIS* ctx, OB_GROUP* group) {
    // The mutex is made when first needed. Two sessions may both make one: the exchange lets a
    // single one in, and the loser frees its own and finds the winner's in `mutex`, where the
    // failed exchange has put it.
    std::mutex* mutex = group->first_use.load(std::memory_order_acquire);
    if (!mutex) {
        auto* made = shr_new_record<std::mutex>(ctx->heap, group->subpool);
        if (!made)
            return {};
        if (group->first_use.compare_exchange_strong(mutex, made, std::memory_order_acq_rel))
            mutex = made;
        else
            shr_subpool_free(ctx->heap, made);
    }
    return std::unique_lock(*mutex);
}

// --- From handles to descriptors ---------------------------------------------------------------------------

namespace {

// Classes lead to their ancestors, so one thread reads several at once.
std::recursive_mutex reading;

// False when they are unsound. Then the class isn't there.
bool read_parts(const OB_GROUP* group, Slot* slot) {
    // Reading a class can lead back to the same class on the same thread. The lock is recursive,
    // so that call gets in, finds the size already 0 and returns without reading again. Another
    // thread waits here until the reading is over and then finds `unread` null.
    const std::lock_guard lock(reading);
    const uint8_t* parts = slot->unread.load(std::memory_order_relaxed);
    const uint32_t size = std::exchange(slot->unread_size, 0);
    if (!parts || !size)
        return slot->decl.in_use();
    const bool sound = ob_read_class(const_cast<OB_GROUP*>(group), &slot->descriptor, {parts, size});
    if (!sound)
        slot->decl.flags &= ~OB_DECL_IN_USE;
    // Cleared last, after the parts and the in-use flag are settled. The release pairs with the
    // acquire in is_whole, so whoever sees null there also sees the outcome.
    slot->unread.store(nullptr, std::memory_order_release);
    return sound;
}

bool is_whole(const OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    // Once a class has been read, this costs one atomic load and no lock.
    auto* slot = reinterpret_cast<Slot*>(type);
    return !slot->unread.load(std::memory_order_acquire) || read_parts(group, slot);
}

// Null for a handle that names no type of the group's own.
OB_TYPE_DESCRIPT* find_slot(const OB_GROUP* group, uint16_t handle) {
    // An external entry holds a symbol and not a slot number, so it must be sorted out before its
    // value is used as an index.
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    if (!entry || entry->node.storage() != OB_KIND_TABLE ||
        (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL)
        return nullptr;
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    const auto slot = static_cast<uint16_t>(entry->node.value);
    return slot < types->used && types->descriptors[slot]->decl->in_use() ? types->descriptors[slot]
                                                                          : nullptr;
}

} // namespace

// The bytes are not copied and must stay valid until the class is read. The relaxed store
// publishes nothing to other threads, so this is for a type that its maker still has to himself.
void ob_leave_unread(OB_TYPE_DESCRIPT* type, std::span<const uint8_t> parts) {
    auto* slot = reinterpret_cast<Slot*>(type);
    slot->unread_size = static_cast<uint32_t>(parts.size());
    slot->unread.store(parts.data(), std::memory_order_relaxed);
}

bool ob_is_unread(const OB_TYPE_DESCRIPT* type) {
    return reinterpret_cast<const Slot*>(type)->unread.load(std::memory_order_acquire);
}

// Unsound classes are not reported; they merely stop being in use.
void ob_read_all_classes(const OB_GROUP* group) {
    for (OB_TYPE_DESCRIPT* type : std::span(group->types->types->descriptors, group->types->types->used))
        is_whole(group, type);
}

// Doesn't read a class's stored parts, unlike ob_declared_descriptor. The declaration can
// therefore belong to a class that later turns out unsound.
const OB_TYPE_DECL* ob_type_declaration(const OB_GROUP* group, uint16_t handle) {
    const OB_TYPE_DESCRIPT* type = find_slot(group, handle);
    return type ? type->decl : nullptr;
}

OB_TYPE_DESCRIPT* ob_declared_descriptor(const OB_GROUP* group, uint16_t handle) {
    OB_TYPE_DESCRIPT* type = find_slot(group, handle);
    return type && is_whole(group, type) ? type : nullptr;
}

// Looks at the table entry alone, so it also names references to types of other groups, for which
// ob_declared_descriptor gives null.
const char16_t* ob_declared_name(const OB_GROUP* group, uint16_t handle) {
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    return entry ? ob_looksym_name(&group->types->classes, entry) : nullptr;
}

OB_TYPE_DESCRIPT* ob_get_class_entry(COB_THIS* ctx, OB_GROUP** group, uint16_t handle) {
    // Resolution can change both the group and the handle. The caller gets the new group back
    // through the pointer, but the new handle stays in here.
    if (!*group || ob_class_indirect(ctx, group, &handle) != 1)
        return nullptr;
    return ob_declared_descriptor(*group, handle);
}

// `group` is declared before `type` and so already holds `from` when its address is passed on;
// resolution then moves it to the defining group. A type without a class declaration, such as an
// enumeration, counts as none, and prototypes() depends on that.
DeclaredClass::DeclaredClass(COB_THIS* ctx, OB_GROUP* from, uint16_t handle)
    : group(from), type(ob_get_class_entry(ctx, &group, handle)) {
    if (type && !type->class_decl)
        type = nullptr;
}

DeclaredClass::DeclaredClass(COB_THIS* ctx, OB_CLASS_KEY key)
    : DeclaredClass(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key)) {}

// --- What hangs on a class ---------------------------------------------------------------------------------

namespace {

// The ancestor can be in a group that the session gives up, or replaces, before the heir's.
void keep_ancestor(OB_RUNTIME_CLASS* heir) {
    // An ancestor in the heir's own group lives as long as the heir and needs no hold.
    if (!heir->ancestor || heir->ancestor->group == heir->group)
        return;
    heir->ancestor->group->holders.fetch_add(1, std::memory_order_relaxed);
    std::atomic<OB_RUNTIME_CLASS*>& heirs = heir->group->heirs;
    heir->next_heir = heirs.load(std::memory_order_relaxed);
    // Pushes the heir onto its group's list without a lock. A failed exchange reloads the current
    // head into `next_heir`, so the loop has nothing left to do but try again.
    while (!heirs.compare_exchange_weak(heir->next_heir, heir, std::memory_order_release)) {
    }
}

} // namespace

OB_RUNTIME_CLASS* ob_get_runtime_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    if (!group || ob_class_indirect(ctx, &group, &handle) != 1)
        return nullptr;
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle);
    if (!type || !type->class_decl)
        return nullptr;
    OB_RUNTIME_CLASS* known = type->runtime_class.load(std::memory_order_acquire);
    if (known)
        return known;

    // It asks for its ancestor's, so they must come to an end.
    AncestorWalk ancestors(ctx, {group, handle});
    // Only walks to the top. Ancestors that form a circle would otherwise have the runtime classes
    // ask for each other without end.
    while (ancestors.up()) {
    }
    if (ancestors.is_endless())
        return nullptr;
    OB_RUNTIME_CLASS* made =
        ob_new_runtime_class(ctx, group, handle, type->class_decl->ancestor, group->subpool);
    if (!made || type->runtime_class.compare_exchange_strong(known, made, std::memory_order_acq_rel)) {
        ob_classes_found.fetch_add(1, std::memory_order_relaxed);
        if (made)
            keep_ancestor(made);
        return made;
    }
    // Another thread was first. Its runtime class is in `known`, and this one was never visible to
    // anyone, so it can go. The ancestor was not held for it, which keeps the count at one hold
    // for each heir.
    shr_subpool_free(ctx->heap, made);
    return known;
}

OB_RUNTIME_CLASS* ob_new_runtime_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                                       ShrSubpool subpool) {
    // The memory is given back without a destructor call, here through the sub-pool, so the type
    // must not need one.
    static_assert(std::is_trivially_destructible_v<OB_RUNTIME_CLASS>);
    void* block = shr_subpool_alloc(ctx->heap, sizeof(OB_RUNTIME_CLASS), subpool);
    return block ? new (block) OB_RUNTIME_CLASS(ctx, group, handle, ancestor, subpool) : nullptr;
}

void ob_free_class_reflection(COB_THIS* ctx, OB_GROUP* group) {
    ob_drop_reflection(ctx, group->id);
}
