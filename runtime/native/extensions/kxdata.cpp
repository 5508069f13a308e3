#include "native/extensions/kxdata.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/obentryname.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "native/extensions/kxcalls.h"
#include "numbers/classes.h"

#include <algorithm>

// --- Groups and classes ------------------------------------------------------------------------------------

OB_GROUP* kx_find_group(COB_THIS* ctx, const char16_t* name, uint32_t kind) {
    constexpr uint16_t CLASS_OF_KIND[] = {
        classes::application, classes::rowboard,     classes::function_object,
        classes::menu,        classes::remoteobject, classes::structure,
        classes::userobject,  classes::window,       OB_NO_ID};
    if (!name)
        return nullptr;
    const uint32_t system_class = kind < std::size(CLASS_OF_KIND) ? CLASS_OF_KIND[kind] : kind;
    const PoolPtr<char16_t> entry =
        ob_own(ctx, ob_get_qualified_name(ctx, LowerName(name).text(), system_class));
    const char16_t* library = entry ? ob_first_library_with(ctx, entry.get()) : nullptr;
    return library ? ob_group_load_by_name(ctx, library, entry.get(), OB_LOCK_NONE, false) : nullptr;
}

OB_RUNTIME_CLASS* kx_find_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    const uint16_t handle = group && name ? ob_type_reference(ctx, group, name) : OB_NO_CLASS;
    OB_RUNTIME_CLASS* type = handle == OB_NO_CLASS ? nullptr : ob_get_runtime_class(ctx, group, handle);
    return type && type->name && shr_names_equal(type->name, name) ? type : nullptr;
}

static OB_CLASS_REF find_enumeration(COB_THIS* ctx, const char16_t* name) {
    const OB_CLASS_KEY key = name ? ob_class_by_name(ctx, LowerName(name).text()) : OB_NO_CLASS_KEY;
    OB_GROUP* group = ob_names_class(ob_key_type(key)) ? ob_group_data(ctx, ob_key_group(key)) : nullptr;
    return {kx_extension_state(ctx).hand_out(group), ob_key_type(key)};
}

int32_t kx_enum_value(COB_THIS* ctx, const char16_t* enumeration, const char16_t* item) {
    constexpr int32_t NOT_FOUND = -1;
    OB_GROUP* group = find_enumeration(ctx, enumeration).group;
    int32_t value;
    uint16_t handle;
    uint16_t owner;
    return group && item && ob_enum_reference(ctx, group, LowerName(item).text(), &value, &handle, &owner)
               ? value
               : NOT_FOUND;
}

const char16_t* kx_enum_name(COB_THIS* ctx, const char16_t* enumeration, int32_t value) {
    const OB_CLASS_REF type = find_enumeration(ctx, enumeration);
    return type.group ? ob_get_enum_value_name(ctx, type.group, type.handle, static_cast<uint32_t>(value))
                      : nullptr;
}

// --- Fields ------------------------------------------------------------------------------------------------

namespace {

constexpr size_t GETTER = 1; // among a field's functions

// The direct or the indirect fields in the order of their indexes, those of the ancestors first.
std::vector<OB_FIELD_INFO> fields_of(COB_THIS* ctx, const OB_RUNTIME_CLASS& type, bool indirect) {
    std::vector<OB_FIELD_INFO> fields = ob_collect_fields(ctx, type, false);
    std::erase_if(fields, [indirect](const OB_FIELD_INFO& field) {
        const bool has_functions = field.flags & OB_FIELD_HAS_FUNCTIONS;
        return field.flags & OB_FIELD_IS_CONSTANT || has_functions != indirect;
    });
    return fields;
}

} // namespace

uint16_t kx_find_field(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name) {
    if (!type || !name)
        return KX_NO_INDEX;
    const LowerName lowered(name);
    AncestorWalk walk(ctx, *type);
    uint16_t declared;
    uint32_t index;
    uint32_t id;
    while ((id = ob_type_field_search(ctx, walk.at().group, walk.at().handle, lowered.text(), &declared,
                                      &index)) == OB_NO_ID) {
        if (!walk.up())
            return KX_NO_INDEX;
    }
    const LookSymTable* table = ob_get_field_symtab(ctx, walk.at().group, walk.at().handle);
    const OB_LOOKUP_ENTRY* found = ob_looksym_entry(table, id);
    if (found->declaration & OB_FIELD_CONSTANT)
        return KX_NO_INDEX;
    if (!(found->declaration & OB_FIELD_INDIRECT))
        return static_cast<uint16_t>(index);
    const std::vector<OB_FIELD_INFO> fields = fields_of(ctx, *type, true);
    const auto position = std::ranges::find_if(
        fields, [name](const OB_FIELD_INFO& field) { return shr_names_equal(field.name, name); });
    return static_cast<uint16_t>(KX_INDIRECT_FIELD + (position - fields.begin()));
}

std::optional<KXFieldInfo> kx_describe_field(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field) {
    if (!type)
        return std::nullopt;
    const std::vector<OB_FIELD_INFO> fields = fields_of(ctx, *type, field & KX_INDIRECT_FIELD);
    const size_t number = field & ~KX_INDIRECT_FIELD;
    if (number >= fields.size())
        return std::nullopt;
    const OB_FIELD_INFO& found = fields[number];
    return KXFieldInfo{found.name, ob_field_type_within(type->group, found), found.value.is_array(),
                       found.functions[GETTER]};
}

uint16_t kx_field_type(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field) {
    if (type && field < type->field_count)
        return ot_is_any(&type->image[field]) ? uint16_t{OB_ANY} : type->image[field].type;
    const std::optional<KXFieldInfo> info = kx_describe_field(ctx, type, field);
    return info ? info->type : uint16_t{OB_VOID};
}

bool kx_is_field_array(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint16_t field) {
    if (type && field < type->field_count)
        return type->image[field].is_array();
    const std::optional<KXFieldInfo> info = kx_describe_field(ctx, type, field);
    return info && info->is_array;
}

KXPlace kx_field(OB_OBJECT* instance, uint16_t field) {
    OBDATA* cell = nullptr;
    OB_RUNTIME_CLASS* type = nullptr;
    if (!instance || field & KX_INDIRECT_FIELD || instance->getFieldAddress(field, &cell) < 0 ||
        instance->getClassRef(&type) < 0 || !type)
        return {};
    const OBDATA& declared = type->image[field];
    return {cell, type->group->id, nullptr, ot_is_any(&declared) && !declared.is_array()};
}

KXPlace kx_read_field(KX_EXTENSION_STATE& state, OB_OBJECT* instance, uint16_t field) {
    if (!instance || !(field & KX_INDIRECT_FIELD))
        return kx_field(instance, field);
    COB_THIS* ctx = state.ctx;
    OB_RUNTIME_CLASS* type = ob_get_obinst_class_ref(ctx, instance);
    const std::optional<KXFieldInfo> info = kx_describe_field(ctx, type, field);
    const uint16_t getter = kx_find_overload(ctx, type, info ? info->getter : nullptr, false, u"");

    KXPlace place;
    KXCallRecord call;
    if (kx_call_routine(state, type, instance, getter, &call) == KXNI_OK) {
        const KXPlace result = static_cast<CKX_Value*>(call.result)->place();
        CKX_DataValue& value = state.new_value();
        value.take(result.cell, result.group);
        place = value.place();
    }
    kx_dispose_call(state, &call);
    return place;
}

// --- Variables ---------------------------------------------------------------------------------------------

OB_GROUP* kx_application_group(COB_THIS* ctx) {
    uint16_t handle;
    return ob_get_appl_info(ctx, &handle);
}

// The table also has entries for the global variables that the group uses and another one declares.
KXPlace kx_variable(COB_THIS* ctx, OB_GROUP* group, uint16_t variable) {
    const LookSymTable* table = group ? ob_group_variables(ctx, group) : nullptr;
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, variable) : nullptr;
    if (!entry || (entry->node.flags & OB_REFERENCE) == OB_REF_GLOBAL)
        return {};
    ot_resolve_const_node(ctx, group, &entry->node);
    return entry->node.storage() == OB_KIND_CONSTANT ? KXPlace{} : KXPlace{&entry->node, group->id};
}

uint16_t kx_find_variable(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    LookSymTable* table = group && name ? ob_group_variables(ctx, group) : nullptr;
    if (!table)
        return KX_NO_INDEX;
    const auto variable = static_cast<uint16_t>(ob_looksym_reference(ctx, table, LowerName(name).text()));
    return kx_variable(ctx, group, variable).cell ? variable : KX_NO_INDEX;
}

// --- Arrays ------------------------------------------------------------------------------------------------

OB_NARRAY* kx_create_array(COB_THIS* ctx, OB_CLASS_KEY element, std::span<const OB_BOUNDS> bounds) {
    const uint16_t type = ob_key_type(element);
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    const bool is_value_type = storage != OB_KIND_NONE && storage != OB_KIND_CONSTANT;
    const bool is_class = ob_names_class(type) && ob_key_group(element) != OB_NO_GROUP;
    if (!is_value_type && !is_class)
        return nullptr;
    const uint16_t flags = ot_type_node_flags(ctx, element);
    if (bounds.empty())
        return ot_array_create_unbounded(ctx, element, flags);
    if (std::ranges::any_of(bounds, [](const OB_BOUNDS& pair) { return pair.upper < pair.lower; }))
        return nullptr;
    const auto dimensions = static_cast<uint32_t>(bounds.size());
    const uint32_t count = ob_count_elements(dimensions, bounds.data());
    return count ? ot_array_create_bounded(ctx, count, element, flags, dimensions, bounds.data()) : nullptr;
}

KXArrayDescription* kx_describe_array(KX_EXTENSION_STATE& state, const OB_NARRAY* array) {
    if (!array)
        return nullptr;
    COB_THIS* ctx = state.ctx;
    const bool unbounded = array->kind == OB_NARRAY_DYNAMIC;
    const uint16_t dimensions = unbounded ? 1 : array->dimensions;
    const size_t size = sizeof(KXArrayDescription) + dimensions * sizeof(KXBounds);
    auto* block = shr_alloc_array<std::byte>(ctx->heap, size, ctx->lvalue_subpool);
    if (!block)
        return nullptr;

    const uint16_t type = ob_key_type(array->element_type);
    OB_GROUP* group = ob_names_class(type) ? ob_group_data(ctx, ob_key_group(array->element_type)) : nullptr;
    auto* description =
        new (block) KXArrayDescription{unbounded, state.hand_out(group), type, dimensions, {}};
    KXBounds* bounds = description->bounds;
    for (uint16_t i = 0; i < dimensions; ++i)
        bounds[i] = unbounded ? KXBounds{static_cast<int32_t>(array->used()), 1}
                              : KXBounds{array->bounds()[i].upper, array->bounds()[i].lower};
    return description;
}

// The first subscript varies fastest. The items of an unbounded array needn't be there yet.
static std::optional<uint32_t> offset_of(const OB_NARRAY* array, const int32_t* subscripts) {
    if (!array || !subscripts)
        return std::nullopt;
    if (array->kind == OB_NARRAY_DYNAMIC)
        return *subscripts >= 1 ? std::optional<uint32_t>(*subscripts - 1) : std::nullopt;
    int64_t offset = 0;
    for (uint32_t i = array->dimensions; i-- > 0;) {
        const int64_t lower = array->bounds()[i].lower;
        const int64_t upper = array->bounds()[i].upper;
        if (subscripts[i] < lower || subscripts[i] > upper)
            return std::nullopt;
        offset = subscripts[i] - lower + (upper - lower + 1) * offset;
    }
    return static_cast<uint32_t>(offset);
}

KXPlace kx_item(OB_NARRAY* array, const int32_t* subscripts) {
    const std::optional<uint32_t> offset = offset_of(array, subscripts);
    if (!offset || *offset >= array->used())
        return {};
    return {ob_narray_cell(array, *offset), ob_key_group(array->element_type)};
}

kxResult kx_store_item(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts, const OBDATA& value) {
    const std::optional<uint32_t> offset = offset_of(array, subscripts);
    if (!offset)
        return KXNI_OK;
    const uint16_t group = ob_key_group(array->element_type);
    OBDATA declared = ob_node(uint64_t{0}, array->flags | OB_NULL, ob_key_type(array->element_type));
    if (!kx_accepts(ctx, {&declared, group}, value))
        return KXNI_E_TYPE_MISMATCH;
    return kx_store(ctx, {ot_array_index(ctx, array, *offset), group}, value);
}

void kx_nullify_item(COB_THIS* ctx, OB_NARRAY* array, const int32_t* subscripts) {
    if (const std::optional<uint32_t> offset = offset_of(array, subscripts))
        kx_nullify(ctx, {ot_array_index(ctx, array, *offset), ob_key_group(array->element_type)});
}
