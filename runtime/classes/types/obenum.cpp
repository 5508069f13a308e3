#include "classes/types/obenum.h"

#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <utility>

namespace {

constexpr uint32_t WORK_GROWTH = 10;

ShrArray* work_of(COB_THIS* ctx) {
    if (!ctx->enum_work) {
        ctx->enum_work =
            shr_array_create(ctx->heap, ctx->session_subpool, WORK_GROWTH, sizeof(OB_ENUM_VALUE));
        const auto end = [](COB_THIS* ended, void*) {
            shr_array_destroy(std::exchange(ended->enum_work, nullptr));
        };
        if (ctx->enum_work)
            ob_at_context_end(ctx, end, nullptr);
    }
    return ctx->enum_work;
}

const char16_t* name_of(const OB_GROUP* group, const OB_ENUM_VALUE& value) {
    const char16_t* name = ob_checked_text(group->types->enum_values.pool, value.name);
    return name ? name : u"";
}

// The descriptor of an enumeration, with the group that declares it; null for anything else.
OB_TYPE_DESCRIPT* enumeration(COB_THIS* ctx, OB_GROUP** group, uint16_t handle) {
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, group, handle);
    return type && type->decl->kind() == OB_TYPE_ENUM ? type : nullptr;
}

std::span<const OB_ENUM_VALUE> values_of(const OB_TYPE_DESCRIPT* type) {
    return {type->enum_values, type->enum_values ? type->decl->target : 0u};
}

const OB_LOOKUP_ENTRY* find_value(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    if (!group || !group->types)
        return nullptr;
    LookSymTable* names = &group->types->enum_values;
    return ob_looksym_entry(names, ob_looksym_reference(ctx, names, name));
}

int32_t as_signed(uint64_t value) {
    return static_cast<int16_t>(value);
}

} // namespace

void ob_reset_enum_work(COB_THIS* ctx) {
    if (ctx->enum_work)
        shr_array_clear(ctx->enum_work);
}

uint32_t ob_enum_entry_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const char16_t* name,
                            bool explicit_value, uint16_t value) {
    ShrArray* work = work_of(ctx);
    LookSymTable* names = &group->types->enum_values;
    const uint32_t id = work ? ob_looksym_declare(ctx, names, name, nullptr) : OB_NO_ID;
    if (id == OB_NO_ID)
        return 0;
    // A name of two enumerations has one entry, which leads to the later one.
    OB_LOOKUP_ENTRY* entry = ob_looksym_entry(names, id);
    const OB_ENUM_VALUE declared = {entry->name, explicit_value ? value : static_cast<uint16_t>(work->count),
                                    0};
    if (shr_array_append(work, &declared) == SHR_ARRAY_FULL) {
        if (entry->node.type == OB_NO_CLASS) // the name is new
            ob_looksym_delete(ctx, names, id);
        return 0;
    }
    entry->node = ob_node(uint64_t{declared.value}, OB_DEFINED, handle);
    return 1;
}

void ob_enum_decl_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_enum_decl_process");
    OB_TYPE_DESCRIPT* type = enumeration(ctx, &group, handle);
    ShrArray* work = ctx->enum_work;
    if (!type || !work)
        return;
    const uint32_t count = work->count;
    OB_ENUM_VALUE* values = nullptr;
    if (count) {
        values = shr_alloc_array<OB_ENUM_VALUE>(ctx->heap, count, group->subpool);
        if (!values)
            return;
        std::copy_n(static_cast<OB_ENUM_VALUE*>(shr_array_at(work, 0)), count, values);
        std::stable_sort(values, values + count, [&](const OB_ENUM_VALUE& a, const OB_ENUM_VALUE& b) {
            return shr_compare_names(name_of(group, a), name_of(group, b)) < 0;
        });
    }
    shr_subpool_free(ctx->heap, std::exchange(type->enum_values, values));
    type->decl->target = static_cast<uint16_t>(count);
    ob_reset_enum_work(ctx);
}

uint32_t ob_enum_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, int32_t* value,
                           uint16_t* handle, uint16_t* defining_group) {
    for (OB_GROUP* owner : {group, ctx->sys_group}) {
        if (const OB_LOOKUP_ENTRY* entry = find_value(ctx, owner, name)) {
            *value = as_signed(entry->node.value);
            *handle = entry->node.type;
            *defining_group = owner->id;
            return 1;
        }
    }
    return 0;
}

OB_ENUM_INFO* ob_get_type_enum_info(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count) {
    *count = 0;
    const OB_TYPE_DESCRIPT* type = enumeration(ctx, &group, handle);
    if (!type || values_of(type).empty())
        return nullptr;
    auto* list = shr_alloc_array<OB_ENUM_INFO>(ctx->heap, values_of(type).size(), ctx->info_subpool);
    if (list) {
        for (const OB_ENUM_VALUE& value : values_of(type))
            list[(*count)++] = {name_of(group, value), as_signed(value.value)};
    }
    return list;
}

uint32_t ob_is_type_enum(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    return ob_names_class(handle) && enumeration(ctx, &group, handle);
}

const char16_t* ob_get_enum_value_name(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t value) {
    const OB_TYPE_DESCRIPT* type = enumeration(ctx, &group, handle);
    if (!type)
        return nullptr;
    for (const OB_ENUM_VALUE& known : values_of(type)) {
        if (known.value == static_cast<uint16_t>(value))
            return name_of(group, known);
    }
    return nullptr;
}
