// The instances of a session as its groups list them, and as the collector marks them.
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "core/arrays/obarray.h"
#include "core/context/obcontext.h"
#include "groups/loading/obcollect.h"
#include "kx_log.h"

#include <optional>
#include <utility>

// --- Lists -------------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t GROWTH = 20;
constexpr uintptr_t FREE = 1;

OB_INSTANCE_LIST* list_of(const COB_THIS* ctx, const OB_GROUP* group) {
    OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    return slot ? &slot->instances : nullptr;
}

uintptr_t* entry_at(const OB_INSTANCE_LIST* list, uint32_t index) {
    return reinterpret_cast<uintptr_t*>(list->entries.data) + index;
}

// Child runtimes, which can be at work on other threads, have their instances in the same lists.
std::optional<SessionLock> lock_lists(COB_THIS* ctx) {
    if (ctx->group_slots->borrowers.load(std::memory_order_relaxed))
        return std::optional<SessionLock>(std::in_place, ctx);
    return std::nullopt;
}

} // namespace

bool ob_add_to_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance) {
    OB_INSTANCE_LIST* list = list_of(ctx, group);
    if (!list)
        return false;
    const auto lock = lock_lists(ctx);
    const auto entry = reinterpret_cast<uintptr_t>(static_cast<OB_OBJECT*>(instance));
    if (list->first_free) {
        instance->list_index = list->first_free - 1;
        const uintptr_t next_free = std::exchange(*entry_at(list, instance->list_index), entry);
        list->first_free = static_cast<uint32_t>(next_free >> 1);
    } else {
        if (!list->entries.element_size)
            shr_array_init(&list->entries, ctx->heap, ctx->group_slots->subpool, GROWTH, sizeof entry);
        instance->list_index = shr_array_append(&list->entries, &entry);
        if (instance->list_index == SHR_ARRAY_FULL)
            return false;
    }
    ++list->live;
    kx_log(ctx, OB_LOG_INSTANCES, u"Adding object to group %d '%s' instlist: %#08lX\n", group->id,
           group->name_text(), instance);
    return true;
}

void ob_remove_from_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance) {
    OB_INSTANCE_LIST* list = list_of(ctx, group);
    if (!list)
        return;
    const auto lock = lock_lists(ctx);
    if (instance->list_index >= list->entries.count || list->at(instance->list_index) != instance)
        return;
    *entry_at(list, instance->list_index) = uintptr_t{list->first_free} << 1 | FREE;
    list->first_free = instance->list_index + 1;
    --list->live;
    kx_log(ctx, OB_LOG_INSTANCES, u"Removing object to group %d '%s' instlist: %#08lX\n", group->id,
           group->name_text(), instance);
}

OB_OBJECT_SYSTEM* ob_next_instance(COB_THIS* ctx, const OB_INSTANCE_LIST* list, uint32_t* index) {
    if (!list->live)
        return nullptr;
    const auto lock = lock_lists(ctx);
    while (*index < list->entries.count) {
        auto* instance = static_cast<OB_OBJECT_SYSTEM*>(list->at((*index)++));
        if (instance && instance->session == ctx)
            return instance;
    }
    return nullptr;
}

OB_OBJECT_SYSTEM* ob_instance_at(COB_THIS* ctx, const OB_INSTANCE_LIST* list, uint32_t index) {
    const auto lock = lock_lists(ctx);
    auto* instance = index < list->entries.count ? static_cast<OB_OBJECT_SYSTEM*>(list->at(index)) : nullptr;
    return instance && instance->session == ctx ? instance : nullptr;
}

// --- Marks -------------------------------------------------------------------------------------------------

// An instance that a destructor event makes while the collector runs is used.
OB_OBJECT_SYSTEM::OB_OBJECT_SYSTEM(COB_THIS* ctx) : session(ctx), used_(ctx->gc_running) {
    do
        serial = ++ctx->last_serial;
    while (!serial);
}

static void log_mark(OB_OBJECT_SYSTEM* instance, const char16_t* format) {
    if (!shr_log_wanted(instance->session->log)) [[likely]]
        return;
    const char16_t* name = nullptr;
    instance->getClassName(&name);
    kx_log(instance->session, OB_LOG_COLLECTOR, format, instance, name);
}

void OB_OBJECT_SYSTEM::markUsed() {
    const LogScope log(session, OB_LOG_COLLECTOR, "ob_mark_rtinst_used");
    if (used_)
        return log_mark(this, u"Already used object is: %#08lX of class %s\n");
    log_mark(this, u"New used object is: %#08lX of class %s\n");
    used_ = true;
    next_marked_ = std::exchange(session->marked, this);
}

void ob_mark_reachable(COB_THIS* ctx) {
    while (OB_OBJECT_SYSTEM* instance = ctx->marked) {
        ctx->marked = instance->next_marked_;
        OB_RUNTIME_CLASS* type = nullptr;
        instance->getClassRef(&type);
        if (type)
            ob_mark_group_used(ctx, type->group);
        instance->markReferences();
    }
}

static void mark_instance(OB_OBJECT* instance) {
    if (instance)
        instance->markUsed();
}

// The arrays in which there may be instances are only noted: they can be nested deeper than a stack is.
static void mark_or_note(const OBDATA* node, std::vector<const OB_NARRAY*>* arrays) {
    while (node->is_packet()) {
        const OB_REFPAK* packet = node->packet;
        if (!packet)
            return;
        if (packet->kind != OB_REFPAK_CELL)
            return mark_instance(packet->instance);
        node = packet->cell;
        if (!node)
            return;
    }
    if ((node->flags & OB_REFERENCE) == OB_REF_GLOBAL)
        return; // the variable is in another group's table
    if (!node->is_array()) {
        if (node->is_object())
            mark_instance(node->instance);
        return;
    }

    const OB_NARRAY* array = node->storage() == OB_KIND_POINTER ? node->array : nullptr;
    const uint16_t type = array ? ob_key_type(array->element_type) : uint16_t{OB_VOID};
    if (type == OB_ANY || ob_names_class(type))
        arrays->push_back(array);
}

void ob_mark_value_references(COB_THIS*, const OBDATA* node) {
    std::vector<const OB_NARRAY*> arrays;
    mark_or_note(node, &arrays);
    while (!arrays.empty()) {
        const OB_NARRAY* array = arrays.back();
        arrays.pop_back();
        for (uint32_t i = 0; i < array->used(); ++i)
            mark_or_note(ob_narray_cell(array, i), &arrays);
    }
}
