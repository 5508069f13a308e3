#include "api/kxtools.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obvarinfo.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/oblowername.h"
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/context/obowned.h"
#include "core/context/obresult.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "engine/calls/rtargs.h"
#include "engine/debugger/rtdbging.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

namespace {

using Records = std::vector<OB_VAR_INFO>;

OB_VAR_INFO* to_caller(COB_THIS* ctx, const OB_VAR_INFO& info) {
    uint32_t count;
    return ob_result_list(ctx, Records{info}, &count);
}

Records list_fields(COB_THIS* ctx, OB_CLASS_KEY key) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    Records records;
    for (const OB_FIELD_INFO& field : ob_collect_fields(ctx, type, false))
        records.push_back(ob_describe_field(ctx, field, nullptr, static_cast<uint32_t>(records.size())));
    return records;
}

OBDATA* cell_behind(COB_THIS* ctx, OBDATA* cell) {
    return cell->is_packet() && cell->packet ? ot_packet_cell(ctx, cell->packet) : cell;
}

OB_VAR_INFO describe_variable(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, uint32_t id) {
    OB_LOOKUP_ENTRY* entry = ob_looksym_entry(table, id);
    OB_VAR_INFO info = {};
    info.index = static_cast<uint16_t>(id);
    info.name = ob_looksym_name(table, entry);
    info.group = group->id;
    info.type = entry->node.declared == OB_DECLARED_ANY ? uint16_t{OB_ANY} : entry->node.type;
    if (table == ob_group_variables(ctx, group)) // In a routine's cells these bits are marks of the value.
        info.access = ob_field_access(entry->node.flags);
    info.read_access = ob_field_read_access(entry->declaration);
    info.write_access = ob_field_write_access(entry->declaration);
    const bool constant = entry->declaration & OB_FIELD_CONSTANT;
    info.flags = (constant ? OB_FIELD_IS_CONSTANT : OB_FIELD_CAN_SET) | OB_FIELD_CAN_GET |
                 ob_shared_kind_flag(entry->node);
    if (entry->declaration & OB_FIELD_INDIRECT)
        info.flags |= OB_FIELD_HAS_FUNCTIONS;
    info.table = table;

    const OBDATA* cell = cell_behind(ctx, &entry->node);
    info.value = cell ? *cell : ob_node(uint64_t{0}, OB_NULL, info.type);
    info.watchpoint = rt_find_watchpoint_for_address(ctx, cell);
    if (constant)
        ot_deref_const_node(ctx, group, &info.value);
    const bool packet = entry->node.is_packet() && entry->node.packet;
    OB_GROUP* of_target = packet ? ob_group_data(ctx, entry->node.packet->group) : nullptr;
    ob_name_enumerated_value(ctx, of_target ? of_target : group, &info);
    return info;
}

bool is_own_variable(const LookSymTable* table, uint32_t id) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(table, id);
    return entry && (entry->node.flags & OB_REFERENCE) != OB_REF_GLOBAL;
}

Records list_variables(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table) {
    Records records;
    for (uint32_t id = 0; group && table && table->lookup && id < table->lookup->used; ++id) {
        if (is_own_variable(table, id))
            records.push_back(describe_variable(ctx, group, table, id));
    }
    std::erase_if(records, [](const OB_VAR_INFO& info) { return info.name[0] == 1; }); // internal ones
    return records;
}

LookSymTable* local_variables(const COB_THIS* ctx) {
    return ctx->curr_routine ? &ctx->curr_routine->variables : nullptr;
}

Records list_shared_variables(COB_THIS* ctx, OB_GROUP* group, bool shared, bool global) {
    Records records = list_variables(ctx, group, group ? ob_group_variables(ctx, group) : nullptr);
    std::erase_if(records, [&](const OB_VAR_INFO& info) {
        const bool wanted = ob_glbsym_decl_search(ctx, group, info.name, OB_GLBSYM_VAR) ? global : shared;
        return !wanted || shr_names_equal(info.name, group->name_text());
    });
    return records;
}

OB_VAR_INFO* find_variable(COB_THIS* ctx, OB_GROUP* group, LookSymTable* table, const char16_t* name) {
    if (!group || !table || !table->lookup)
        return nullptr;
    const uint32_t id = ob_looksym_reference(ctx, table, LowerName(name).text());
    return is_own_variable(table, id) ? to_caller(ctx, describe_variable(ctx, group, table, id)) : nullptr;
}

} // namespace

// --- Fields ------------------------------------------------------------------------------------------------

OB_VAR_INFO* ob_get_instance_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    constexpr uint32_t PRIVATE = 1;
    Records records = list_fields(ctx, key);
    std::erase_if(records, [](const OB_VAR_INFO& info) {
        return !(info.flags & OB_VAR_SHARED_KIND) ||
               (info.flags & OB_FIELD_INHERITED && info.access == PRIVATE);
    });
    return ob_result_list(ctx, records, count);
}

OB_VAR_INFO* ob_get_class_field_info(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* count) {
    return ob_result_list(ctx, list_fields(ctx, key), count);
}

const char16_t** ob_fetch_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter,
                                          OB_FIELD_FAMILY family, uint16_t** out_types, uint32_t* count) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, key);
    OB_GROUP* asked = ob_group_data(ctx, ob_key_group(key));
    std::vector<const char16_t*> names;
    std::vector<uint16_t> types;
    for (const OB_FIELD_INFO& field : ob_collect_fields(ctx, type, false)) {
        const OB_FIELD_FAMILY own =
            ob_shared_kind_flag(field.value) ? OB_INSTANCE_VARIABLES : OB_OTHER_FIELDS;
        if ((family == OB_ALL_FIELDS || family == own) && field.value.is_object() &&
            ob_is_an_ancestor_excl(ctx, ob_group_data(ctx, field.type_group), field.value.type, asked, filter,
                                   nullptr)) {
            names.push_back(field.name);
            types.push_back(ob_field_type_within(type.group, field));
        }
    }
    *out_types = ob_result_list(ctx, types, count);
    const char16_t** list = *out_types ? ob_result_list(ctx, names, count) : nullptr;
    if (!list)
        ob_free_memory(ctx, std::exchange(*out_types, nullptr));
    return list;
}

const char16_t** ob_get_fields_of_class(COB_THIS* ctx, OB_CLASS_KEY key, uint16_t filter, uint16_t** types,
                                        uint32_t* count) {
    return ob_fetch_fields_of_class(ctx, key, filter, OB_ALL_FIELDS, types, count);
}

// --- Variables ---------------------------------------------------------------------------------------------

OB_VAR_INFO* ob_get_local_var_info(COB_THIS* ctx, uint32_t* count) {
    return ob_result_list(ctx, list_variables(ctx, ctx->curr_group, local_variables(ctx)), count);
}

OB_VAR_INFO* ob_get_shared_var_info(COB_THIS* ctx, uint32_t group, bool shared, bool global,
                                    uint32_t* count) {
    return ob_result_list(ctx, list_shared_variables(ctx, ob_group_data(ctx, group), shared, global), count);
}

uint32_t ob_is_type_or_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b) {
    if (ob_names_class(a) && ob_names_class(b))
        return ob_is_an_ancestor(ctx, group_a, a, group_b, b, nullptr);
    return !ob_is_class_type(a) && a == b;
}

OB_VAR_INFO* ob_get_shared_vars_of_class(COB_THIS* ctx, uint32_t id, bool shared, bool global,
                                         uint16_t handle, uint32_t* count) {
    OB_GROUP* group = ob_group_data(ctx, id);
    Records records = list_shared_variables(ctx, group, shared, global);
    std::erase_if(records, [&](const OB_VAR_INFO& info) {
        return !ob_is_type_or_ancestor(ctx, group, info.type, group, handle);
    });
    return ob_result_list(ctx, records, count);
}

OB_VAR_INFO* ob_get_glbsym_vars_of_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count) {
    Records records;
    for (const OB_GLBSYM_ENTRY& symbol : std::span(group->globals->entries, group->globals->used)) {
        const OB_GLBSYM_ENTRY state = ob_glbsym_state(symbol);
        if (state.kind() == OB_GLBSYM_VAR && state.scope() == OB_GLBSYM_DECLARATION && symbol.type == handle)
            records.emplace_back().name = ob_glbsym_name(group, &symbol);
    }
    return ob_result_list(ctx, records, count, ctx->session_subpool);
}

uint32_t ob_get_global_vars_of_class(COB_THIS* ctx, uint16_t handle, OB_VAR_INFO** list) {
    uint16_t main_class;
    OB_GROUP* application = ob_get_appl_info(ctx, &main_class);
    uint32_t count = 0;
    *list = application ? ob_get_glbsym_vars_of_class(ctx, application, handle, &count) : nullptr;
    return count;
}

// --- One by name -------------------------------------------------------------------------------------------

OB_VAR_INFO* ob_named_local_var_info(COB_THIS* ctx, const char16_t* name) {
    return find_variable(ctx, ctx->curr_group, local_variables(ctx), name);
}

OB_VAR_INFO* ob_named_shared_var_info(COB_THIS* ctx, uint32_t id, const char16_t* name) {
    OB_GROUP* group = ob_group_data(ctx, id);
    return group ? find_variable(ctx, group, ob_group_variables(ctx, group), name) : nullptr;
}

// The search also finds classes, so the variable is looked up by its name again.
OB_VAR_INFO* ob_named_global_var_info(COB_THIS* ctx, const char16_t* name) {
    uint16_t group;
    return ob_global_decl_search(ctx, name, &group) == OB_NO_ID ? nullptr
                                                                : ob_named_shared_var_info(ctx, group, name);
}

// A class's own field hides an ancestor's.
OB_VAR_INFO* ob_named_field_info(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name) {
    uint32_t count;
    const PoolPtr<OB_VAR_INFO> list = ob_own(ctx, ob_get_obinst_all_field_info(ctx, instance, &count, false));
    for (const OB_VAR_INFO& info : std::span(list.get(), count) | std::views::reverse) {
        if (shr_names_equal(info.name, name))
            return to_caller(ctx, info);
    }
    return nullptr;
}

OB_VAR_INFO* ob_named_special_var_info(COB_THIS* ctx, const char16_t* name) {
    const bool parent = shr_names_equal(name, u"parent");
    OB_OBJECT* instance = parent || shr_names_equal(name, u"this") ? ctx->curr_instance : nullptr;
    if (instance && parent)
        instance = ob_get_parent_obinst(ctx, instance);
    if (!instance)
        return nullptr;
    OB_GROUP* group;
    OB_VAR_INFO info = {};
    info.index = OB_NO_ID;
    info.name = parent ? u"parent" : u"this";
    info.type = ob_get_obinst_class(ctx, instance, &group);
    info.group = group ? group->id : OB_NO_GROUP;
    info.value = ob_node(instance, OB_NEW_POINTER, info.type);
    info.flags = OB_FIELD_CAN_SET | OB_FIELD_CAN_GET;
    return to_caller(ctx, info);
}

// --- What a record leads to --------------------------------------------------------------------------------

RT_WATCHPOINT* ob_get_info_watchpoint(COB_THIS*, const OB_VAR_INFO* info) {
    return info->watchpoint;
}

OBDATA* ob_get_watchpoint_value(COB_THIS* ctx, const OB_VAR_INFO* info) {
    if (info->flags & OB_VAR_IS_FIELD)
        return info->instance ? ob_get_field_data(ctx, info->instance, info->index) : nullptr;
    OB_LOOKUP_ENTRY* entry = info->table ? ob_looksym_entry(info->table, info->index) : nullptr;
    return entry ? cell_behind(ctx, &entry->node) : nullptr;
}

char16_t* ob_get_array_bounds_string(COB_THIS* ctx, const OB_VAR_INFO* info) {
    if (!info->value.is_array())
        return nullptr;
    if (info->flags & OB_VAR_IS_FIELD && (!info->instance || info->index == OB_NO_ID))
        return ob_format_arraydef(ctx, static_cast<const OB_ARRAYDEF*>(info->value.data));
    const bool is_live = !info->value.is_packet() && info->value.storage() == OB_KIND_POINTER;
    const OB_NARRAY* array = is_live ? info->value.array : nullptr;
    return array && array->kind == OB_NARRAY_STATIC
               ? ob_format_array_bounds(ctx, array->dimensions, array->bounds(), false)
               : ob_format_arraydef(ctx, nullptr);
}

char16_t* ob_get_array_bounds_string_from_field_info(COB_THIS* ctx, const OB_FIELD_INFO* field) {
    return field->value.is_array() ? ob_format_arraydef(ctx, field->array) : nullptr;
}
