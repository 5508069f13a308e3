#include "core/values/ottools.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obtype.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otassign.h"
#include "core/values/otdeferred.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <cstring>

// --- Types -------------------------------------------------------------------------------------------------

const OB_TYPE_INFO ob_type_table[OB_VALUE_TYPES] = {
    {u"\1void", OT_ATTR_OPEN, OB_KIND_NONE, 0, OB_CONST_TEXT},
    {u"integer", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"long", OT_ATTR_NUMBER, OB_KIND_LONG, 0, OB_CONST_TEXT},
    {u"real", OT_ATTR_NUMBER, OB_KIND_REAL, 0, OB_CONST_TEXT},
    {u"double", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(double), OB_CONST_DOUBLE},
    {u"decimal", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(ShrDecimal), OB_CONST_DECIMAL},
    {u"string", OT_ATTR_TEXT, OB_KIND_POINTER, 0, OB_CONST_TEXT},
    {u"boolean", OT_ATTR_EXACT, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"any", OT_ATTR_OPEN, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"unsignedinteger", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"unsignedlong", OT_ATTR_NUMBER, OB_KIND_LONG, 0, OB_CONST_TEXT},
    {u"blob", OT_ATTR_EXACT, OB_KIND_POINTER, 0, OB_CONST_TEXT},
    {u"date", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"time", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"datetime", OT_ATTR_TEXT, OB_KIND_POINTER, sizeof(ShrDateTime), OB_CONST_DATETIME},
    {u"\1cursor", OT_ATTR_EXACT, OB_KIND_CONSTANT, sizeof(OB_STATEMENT::record), OB_CONST_STATEMENT},
    {u"\1dbproc", OT_ATTR_EXACT, OB_KIND_CONSTANT, sizeof(OB_STATEMENT::record), OB_CONST_STATEMENT},
    {u"\1basictype", OT_ATTR_OPEN, OB_KIND_NONE, 0, OB_CONST_TEXT},
    {u"character", OT_ATTR_TEXT, OB_KIND_WORD, 0, OB_CONST_TEXT},
    {u"longptr", OT_ATTR_NUMBER, OB_KIND_HANDLE, 0, OB_CONST_TEXT},
    {u"longlong", OT_ATTR_NUMBER, OB_KIND_POINTER, sizeof(int64_t), OB_CONST_LONGLONG},
    {u"byte", OT_ATTR_NUMBER, OB_KIND_WORD, 0, OB_CONST_TEXT},
};

const OB_TYPE_NAME ob_type_keywords[OB_TYPE_KEYWORDS] = {
    {u"\1basictype", OB_BASIC},
    {u"\1cursor", OB_CURSOR},
    {u"\1dbproc", OB_PROC},
    {u"\1void", OB_VOID},
    {u"any", OB_ANY},
    {u"blob", OB_BINARY},
    {u"boolean", OB_BOOL},
    {u"byte", OB_BYTE},
    {u"char", OB_CHAR},
    {u"character", OB_CHAR},
    {u"date", OB_DATE},
    {u"datetime", OB_DATETIME},
    {u"dec", OB_DEC},
    {u"decimal", OB_DEC},
    {u"double", OB_DOUBLE},
    {u"int", OB_INT},
    {u"integer", OB_INT},
    {u"long", OB_LONG},
    {u"longlong", OB_LONGLONG},
    {u"longptr", OB_HANDLE},
    {u"objhandle", OB_HANDLE},
    {u"real", OB_FLOAT},
    {u"string", OB_STRING},
    {u"time", OB_TIME},
    {u"uint", OB_UINT},
    {u"ulong", OB_ULONG},
    {u"unsignedint", OB_UINT},
    {u"unsignedinteger", OB_UINT},
    {u"unsignedlong", OB_ULONG},
    {u"vartype", OB_ANY},
};

// Null for built-in types, and for classes that aren't there.
static const OB_TYPE_DECL* class_declaration(COB_THIS* ctx, OB_GROUP* group, uint16_t type) {
    if (ob_handle_kind(type) == OB_HANDLE_SYSTEM)
        group = ctx->sys_group;
    const OB_TYPE_DESCRIPT* descriptor =
        ob_names_class(type) ? ob_get_class_entry(ctx, &group, type) : nullptr;
    return descriptor ? descriptor->decl : nullptr;
}

uint16_t ot_type_node_flags(COB_THIS* ctx, OB_CLASS_KEY type_and_group) {
    const uint16_t type = ob_key_type(type_and_group);
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    if (storage != OB_KIND_NONE)
        return ob_with_subkind(ob_with_storage(0, storage), type == OB_DEC ? OB_DEC_NO_SCALE : 0);

    OB_GROUP* group = ob_is_class_type(type) ? ob_group_data(ctx, ob_key_group(type_and_group)) : nullptr;
    const OB_TYPE_DECL* declaration = class_declaration(ctx, group, type);
    if (declaration && declaration->kind() == OB_TYPE_ENUM)
        return ob_with_subkind(ob_with_storage(0, OB_KIND_WORD), OB_CLASS_ENUM);
    const bool automatic = declaration && declaration->flags & OB_DECL_AUTOMATIC;
    return ob_with_subkind(ob_with_storage(0, OB_KIND_POINTER), automatic ? OB_CLASS_AUTOMATIC : 0);
}

// --- Stored cells ------------------------------------------------------------------------------------------

static bool holds_address(uint16_t flags) {
    if (ob_storage(flags) == OB_KIND_TABLE)
        return false; // the reference kind means something else there
    const uint16_t reference = flags & OB_REFERENCE;
    return reference == OB_REF_PACKET || (reference != OB_REF_GLOBAL && ob_storage(flags) == OB_KIND_POINTER);
}

// Only a fixed blob has one; all others give 0.
static uint32_t declared_length(const OBDATA& node) {
    return node.type == OB_BINARY && node.declared != OB_DECLARED_ANY ? node.declared : 0;
}

// The mark of borrowed data goes with the address; without one the bit is a field's access level.
OB_STORED_NODE ob_store_node(const OBDATA& node) {
    const bool borrows = holds_address(node.flags) && node.value;
    const auto flags = static_cast<uint16_t>(borrows ? node.flags & ~OB_BORROWED : node.flags);
    if (!holds_address(flags))
        return {static_cast<uint32_t>(node.value), flags, node.type};
    if (const uint32_t length = declared_length(node))
        return {length, ob_with_storage(flags, OB_KIND_LONG), node.type};
    return {0, flags, node.type};
}

OBDATA ob_load_node(const OB_STORED_NODE& stored) {
    const uint16_t flags = stored.flags;
    OBDATA node = ob_node(stored.value, flags, stored.type);
    if (holds_address(flags))
        node.value = 0;
    else if (ob_storage(flags) == OB_KIND_WORD)
        node.value = static_cast<uint16_t>(stored.value);
    else if (stored.type == OB_HANDLE && ob_storage(flags) != OB_KIND_CONSTANT)
        node.value = static_cast<uint64_t>(int64_t{static_cast<int32_t>(stored.value)});

    if (stored.type == OB_ANY)
        node.declared = OB_DECLARED_ANY;
    else if (stored.type == OB_BINARY && node.storage() == OB_KIND_LONG)
        node.declared = stored.value;
    return node;
}

// --- Constants ---------------------------------------------------------------------------------------------

namespace {

// The constant behind a CURSOR or PROC that another group declares.
struct IndirectConstant {
    uint32_t symbol; // of the current group, for the other group's main class
    uint32_t reference;
};
static_assert(sizeof(IndirectConstant) == 8);

const OB_CONPOOL* pool_of(const COB_THIS* ctx, const OB_GROUP* group, uint32_t reference) {
    if (reference & OB_GROUP_CONST)
        return group ? group->pool : nullptr;
    return ctx->curr_routine ? ctx->curr_routine->pool : nullptr;
}

// Null unless all of it lies in the pool.
const void* whole_constant(const OB_CONPOOL* pool, uint32_t reference, const OBDATA* node) {
    if (!pool)
        return nullptr;
    if (node->is_array())
        return ob_checked_const(pool, reference, sizeof(OB_STORED_ARRAY));
    if (node->type == OB_STRING)
        return ob_checked_text(pool, reference);
    if (node->type != OB_BINARY)
        return ob_checked_const(pool, reference, ob_type_info(node->type).data_size);
    const auto* blob = reinterpret_cast<const OB_BLOB*>(ob_checked_const(pool, reference, sizeof(OB_BLOB)));
    const uint64_t size = blob ? sizeof(OB_BLOB) + uint64_t{blob->size} : UINT64_MAX;
    return size <= pool->used ? ob_checked_const(pool, reference, static_cast<uint32_t>(size)) : nullptr;
}

// The data behind a constant reference as the group reads it; `group` becomes the one that owns it.
const void* find_constant(COB_THIS* ctx, OB_GROUP** group, const OBDATA* node) {
    auto reference = static_cast<uint32_t>(node->value);
    const OB_CONPOOL* pool = pool_of(ctx, *group, reference);
    const bool is_statement = node->type == OB_CURSOR || node->type == OB_PROC;
    if (!pool || !is_statement || ob_subkind(node->flags) != OB_STATEMENT_INDIRECT)
        return whole_constant(pool, reference, node);

    IndirectConstant indirect;
    const uint8_t* record = ob_checked_const(pool, reference, sizeof indirect);
    if (!record || !*group)
        return nullptr;
    std::memcpy(&indirect, record, sizeof indirect);
    OB_GLBSYM_ENTRY* symbol = ob_glbsym_entry((*group)->globals, indirect.symbol & 0xFFFF);
    if (!symbol ||
        (!ob_glbsym_state(*symbol).is_resolved() && !ob_resolve_external_reference(ctx, *group, symbol)))
        return nullptr;
    *group = ob_group_data(ctx, symbol->group);
    return whole_constant(pool_of(ctx, *group, indirect.reference), indirect.reference, node);
}

void* new_block(COB_THIS* ctx, const void* data, uint32_t size, ShrSubpool subpool) {
    void* block = shr_subpool_alloc(ctx->heap, size, subpool);
    return block ? obAllocDebug(ctx, std::memcpy(block, data, size), size, subpool) : nullptr;
}

void* copy_data(COB_THIS* ctx, uint16_t type, const void* data) {
    switch (type) {
    case OB_STRING: return ob_dup_string(ctx, static_cast<const char16_t*>(data));
    case OB_BINARY: return ob_dup_blob(ctx, static_cast<const OB_BLOB*>(data));
    case OB_CURSOR:
    case OB_PROC: return new_block(ctx, data, sizeof(OB_STATEMENT), ctx->lvalue_subpool);
    default: return new_block(ctx, data, ob_type_info(type).data_size, ctx->lvalue_subpool);
    }
}

OB_STATEMENT statement_of(const OB_GROUP* group, const void* constant) {
    OB_STATEMENT statement{};
    std::memcpy(statement.record, constant, sizeof statement.record);
    statement.group = group ? group->id : OB_NO_GROUP;
    return statement;
}

void* copy_constant(COB_THIS* ctx, const OB_GROUP* group, uint16_t type, const void* constant) {
    if (type != OB_CURSOR && type != OB_PROC)
        return copy_data(ctx, type, constant);
    const OB_STATEMENT statement = statement_of(group, constant);
    return copy_data(ctx, type, &statement);
}

} // namespace

uintptr_t ot_get_valptr_in_group(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group) {
    return node->storage() == OB_KIND_CONSTANT ? reinterpret_cast<uintptr_t>(find_constant(ctx, &group, node))
                                               : node->value;
}

uintptr_t ot_get_valptr(COB_THIS* ctx, const OBDATA* node) {
    return ot_get_valptr_in_group(ctx, node, ctx->curr_group);
}

uint32_t ot_node_data_size(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group) {
    if (node->type != OB_STRING && node->type != OB_BINARY)
        return ob_type_info(node->type).data_size;
    const uintptr_t data = node->storage() == OB_KIND_LONG ? 0 : ot_get_valptr_in_group(ctx, node, group);
    if (!data)
        return 0; // a fixed blob's length isn't data yet
    if (node->type == OB_BINARY)
        return sizeof(OB_BLOB) + reinterpret_cast<const OB_BLOB*>(data)->size + 1;
    return static_cast<uint32_t>((shr_str_length(reinterpret_cast<const char16_t*>(data)) + 1) *
                                 sizeof(char16_t));
}

void* ot_resolve_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    if (node->storage() != OB_KIND_CONSTANT || node->is_array())
        return node->data;
    const void* constant = find_constant(ctx, &group, node);
    void* copy = constant ? copy_constant(ctx, group, node->type, constant) : nullptr;
    if (copy) {
        node->data = copy;
        node->flags = ob_with_storage(node->flags & ~OB_BORROWED, OB_KIND_POINTER);
        if (node->type == OB_CURSOR || node->type == OB_PROC)
            node->flags = ob_with_subkind(node->flags, 0); // no longer indirect
    }
    return copy;
}

std::optional<OB_STATEMENT> ot_constant_statement(COB_THIS* ctx, OB_GROUP* group, const OBDATA& node) {
    const void* constant = find_constant(ctx, &group, &node);
    return constant ? std::optional(statement_of(group, constant)) : std::nullopt;
}

void* ot_deref_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    if (node->storage() == OB_KIND_CONSTANT && !node->is_array() && node->type != OB_CURSOR &&
        node->type != OB_PROC) {
        node->value = ot_get_valptr_in_group(ctx, node, group);
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER) | OB_BORROWED;
    }
    return node->data;
}

// Data that can be copied and stored as it is: no array, instance or packet.
static bool has_built_in_data(const OBDATA* node) {
    return node->storage() == OB_KIND_POINTER && node->value && !node->is_array() && !node->is_packet() &&
           ob_type_info(node->type).is_out_of_line();
}

static uint32_t store_data(COB_THIS* ctx, const OBDATA* node) {
    OB_GROUP* group = ctx->curr_group;
    const uint32_t size = ot_node_data_size(ctx, node, group);
    const OB_CONST_KIND kind = ob_type_info(node->type).constant;
    if (node->type == OB_BINARY) {
        // The byte behind the data is stored too, so it mustn't be just any.
        OB_BLOB* blob = ob_dup_blob(ctx, node->blob);
        if (!blob)
            return OB_NO_CONST;
        blob->bytes()[blob->size] = 0;
        const uint32_t reference = ob_set_const(ctx, group, blob, kind, 1, size);
        ob_free_memory(ctx, blob);
        return reference;
    }
    if (kind == OB_CONST_STATEMENT && (!group || node->statement->group != group->id))
        return OB_NO_CONST; // its names lie in the other group's pool
    return ob_set_const(ctx, group, node->data, kind, 1, size);
}

uint32_t ot_image_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok) {
    *ok = 1;
    if (has_built_in_data(node)) {
        const uint32_t reference = store_data(ctx, node);
        *ok = reference != OB_NO_CONST;
        if (*ok) {
            node->value = reference;
            node->flags = ob_with_storage(node->flags & ~OB_BORROWED, OB_KIND_CONSTANT);
        }
    }
    return static_cast<uint32_t>(node->value);
}

uint32_t ot_node_to_const(COB_THIS* ctx, OBDATA* node, uint32_t* ok) {
    void* const block = has_built_in_data(node) && ot_owns_data(ctx, node) ? node->data : nullptr;
    const uint32_t reference = ot_image_node_to_const(ctx, node, ok);
    if (*ok)
        ob_free_memory(ctx, block);
    return reference;
}

// The reference by which the group knows a class of another one.
static const OB_GLBSYM_ENTRY* find_class_reference(COB_THIS* ctx, const OB_GROUP* group,
                                                   const char16_t* name) {
    uint32_t cursor = 0;
    while (const OB_GLBSYM_ENTRY* entry = ob_next_glbsym_ref(ctx, group->globals, &cursor)) {
        if (ob_glbsym_state(*entry).kind() == OB_GLBSYM_CLASS &&
            shr_names_equal(ob_glbsym_name(group, entry), name))
            return entry;
    }
    return nullptr;
}

void ot_image_make_indirect_const(COB_THIS* ctx, OBDATA* node, uint32_t group, uint32_t* ok) {
    *ok = 0;
    OB_GROUP* owner = ob_group_data(ctx, group);
    OB_GROUP* current = ctx->curr_group;
    if (!owner || !current)
        return;
    const char16_t* name = owner->name_text();
    const OB_GLBSYM_ENTRY* known = find_class_reference(ctx, current, name);
    const uint16_t ancestor = known ? known->type : OB_NO_CLASS;
    const uint32_t symbol =
        ob_add_glbsym_class(ctx, current, name, OB_GLBSYM_REFERENCE, 2, static_cast<uint16_t>(group),
                            ob_type_reference(ctx, owner, name), ancestor);
    if (symbol == OB_NO_ID)
        return;
    const IndirectConstant indirect = {symbol, static_cast<uint32_t>(node->value)};
    const uint32_t reference = ob_set_const(ctx, current, &indirect, OB_CONST_INDIRECT, 1, sizeof indirect);
    if (reference == OB_NO_CONST)
        return;
    node->value = reference;
    node->flags = ob_with_subkind(ob_with_storage(node->flags, OB_KIND_CONSTANT), OB_STATEMENT_INDIRECT);
    *ok = 1;
}

// --- Initial values ----------------------------------------------------------------------------------------

void ot_init_data_node(COB_THIS*, OBDATA* node, uint16_t type, uint16_t flags) {
    const OB_STORAGE_KIND storage = ob_storage(flags);
    *node = ob_node(storage == OB_KIND_NONE || storage == OB_KIND_TABLE ? 0xFFFF : 0, flags, type);
    node->declared = type == OB_ANY ? OB_DECLARED_ANY : 0;
}

// The instance that is made with its variable.
static uint32_t make_automatic_instance(COB_THIS* ctx, OBDATA* node, OB_GROUP* group) {
    OB_OBJECT* instance = nullptr;
    if (OB_OBJECT_LOCAL::create(ctx, group, node->type, nullptr, &instance) < 0 || !instance)
        return 0;
    node->instance = instance;
    ob_insert_local_inst_ref_dbg(ctx, instance, &node->instance);
    return 1;
}

static void* initial_data(COB_THIS* ctx, const OBDATA* node, ShrSubpool subpool) {
    const auto block = [&](const auto& value) {
        return new_block(ctx, &value, sizeof value, subpool);
    };
    switch (node->type) {
    case OB_DOUBLE: return block(0.0);
    case OB_LONGLONG: return block(int64_t{0});
    case OB_DATE:
    case OB_DATETIME: return block(shr_datetime_set(1900, 1, 1, 0, 0, 0, 0));
    case OB_TIME: return block(shr_datetime_set(0, 0, 0, 0, 0, 0, 0));
    case OB_STRING: return ob_dup_string_in_subpool(ctx, u"", subpool);
    case OB_DEC: {
        ShrDecimal zero = SHR_DEC_NULL;
        if (const uint16_t scale = ob_subkind(node->flags); scale != OB_DEC_NO_SCALE)
            zero.scale = static_cast<uint8_t>(scale);
        return block(zero);
    }
    case OB_BINARY: {
        const uint32_t length = declared_length(*node);
        OB_BLOB* blob = obAllocBlobDebug(ctx, length, subpool);
        if (blob)
            std::memset(blob->bytes(), 0, length);
        return blob;
    }
    default: return nullptr;
    }
}

// An array's value is made with its bounds, and a reference's value is elsewhere.
static bool has_plain_value(const OBDATA* node) {
    const uint16_t reference = node->flags & OB_REFERENCE;
    return !node->is_array() && reference != OB_REF_PACKET && reference != OB_REF_GLOBAL;
}

uint32_t ot_init_node_value(COB_THIS* ctx, OBDATA* node, OB_GROUP* group, ShrSubpool subpool) {
    if (!has_plain_value(node))
        return 1;
    if (node->type == OB_BINARY && node->storage() == OB_KIND_LONG) {
        node->declared = static_cast<uint32_t>(node->value);
        node->value = 0;
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER);
    }
    if (node->storage() != OB_KIND_POINTER || node->value)
        return 1;

    node->flags &= ~(OB_NULL | OB_BORROWED);
    if (ob_is_class_type(node->type)) {
        const bool automatic = ob_subkind(node->flags) & OB_CLASS_AUTOMATIC && ctx->mode != OB_MODE_MINIMUM;
        return !automatic || make_automatic_instance(ctx, node, group);
    }
    node->data = initial_data(ctx, node, subpool);
    if (node->data || !ob_type_info(node->type).is_out_of_line())
        return 1;
    node->flags |= OB_NULL;
    return 0;
}

uint32_t ot_init_var_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    if (node->type == OB_ANY)
        node->declared = OB_DECLARED_ANY;
    if (node->storage() != OB_KIND_CONSTANT || !has_plain_value(node))
        return ot_init_node_value(ctx, node, group, ctx->lvalue_subpool);
    if (node->is_null()) { // owns nothing
        node->value = 0;
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER);
        return 1;
    }
    if (!ot_resolve_const_node(ctx, group, node))
        return 0;
    if (node->type == OB_BINARY && ob_subkind(node->flags) == OB_BINARY_FIXED)
        node->declared = node->blob->size;
    return 1;
}

// --- Ownership ---------------------------------------------------------------------------------------------

bool ot_owns_data(const COB_THIS* ctx, const OBDATA* node) {
    if (node->storage() != OB_KIND_POINTER)
        return node->storage() != OB_KIND_CONSTANT;
    const auto stack = reinterpret_cast<uint64_t>(ctx->stack_base);
    const uint64_t stack_end = stack + uint64_t{ctx->stack_capacity} * sizeof(OB_VALUE_SLOT);
    const bool in_stack = node->value >= stack && node->value <= stack_end;
    // The allocator may put an instance right behind the one whose last field holds it.
    const bool in_room = ot_in_own_room(node) && !node->is_object();
    return !(node->flags & OB_BORROWED) && !in_room && !in_stack;
}

uint32_t ot_dup_node_data(COB_THIS* ctx, OBDATA* node) {
    if (node->storage() == OB_KIND_CONSTANT)
        return ot_resolve_const_node(ctx, ctx->curr_group, node) != nullptr;
    if (!has_built_in_data(node))
        return 1;
    const bool null = node->is_null();
    node->data = null ? nullptr : copy_data(ctx, node->type, node->data);
    node->flags &= ~OB_BORROWED;
    if (node->data || null)
        return 1;
    node->flags |= OB_NULL;
    return 0;
}

void ot_free_val_ptr(COB_THIS* ctx, OBDATA* node) {
    if (node->storage() == OB_KIND_POINTER && node->value && !node->is_null() &&
        !ob_is_class_type(node->type)) {
        if (node->is_packet()) {
            ot_free_refpak(ctx, node->packet);
        } else if (node->is_array()) {
            ot_free_array(ctx, node);
        } else if (ot_owns_data(ctx, node)) {
            if (!ot_defer_if_borrowed(ctx, node))
                ob_free_memory(ctx, node->data);
        } else {
            kx_log(ctx, OB_LOG_MEMORY, u"ot_free_val_ptr not freeing: %#08lX\n", node->data);
            kx_log(ctx, OB_LOG_MEMORY, u"expr_stack: %#08lX\n", ctx->stack_base);
            kx_log(ctx, OB_LOG_MEMORY, u"expr_stack_size: %u\n", ctx->stack_capacity);
            kx_log(ctx, OB_LOG_MEMORY, u"node: %#08lX\n", node);
        }
    }
    node->value = 0;
    node->flags &= ~OB_BORROWED;
}

void ot_free_out_node(COB_THIS* ctx, OBDATA* node) {
    if (node->is_array() && !node->is_packet())
        return ot_free_array(ctx, node);
    if (node->is_null() || node->storage() != OB_KIND_POINTER || !node->value)
        return;
    if (!ob_is_class_type(node->type) || node->is_packet())
        ot_free_val_ptr(ctx, node);
    else
        ob_clear_instance_ref(ctx, &node->instance);
}
