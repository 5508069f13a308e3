/*
 * Carries cell data between the constant pools and blocks in memory. Reading goes through
 * find_constant: the reference selects a pool, the constant must lie whole in it, and an indirect
 * CURSOR or PROC is followed through a global symbol to the group that declares it. The cell then
 * gets either a copy of its own or a borrowed pointer into the pool. Writing goes the other way:
 * the block is stored in the current group's pool, and the reference takes the place of the
 * address in the cell's value word, so whoever still needs the address must note it beforehand.
 */
#include "core/values/otconstants.h"

#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otcells.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "shr/text/shr_text.h"

#include <cstring>

namespace {

// The constant behind a CURSOR or PROC that another group declares.
struct IndirectConstant {
    uint32_t symbol; // of the current group, for the other group's main class
    uint32_t reference;
};
// The pair enters the pool as raw bytes and is read back with memcpy, so writer and reader both
// depend on this layout.
static_assert(sizeof(IndirectConstant) == 8);

const OB_CONPOOL* pool_of(const COB_THIS* ctx, const OB_GROUP* group, uint32_t reference) {
    // The OB_GROUP_CONST bit decides: set, the constant is in the pool of the group passed in;
    // clear, it is in that of the current routine, whichever group was passed.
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
    // A blob's length stands in its own header, so the header is checked first and then header and
    // bytes together. The sum is made in 64 bits because a stored length of 0xFFFFFFFF would wrap
    // in 32 bits to one less than the header. A missing header counts as UINT64_MAX and so ends in
    // null.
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
    // A reference not resolved yet is resolved here, so merely reading an indirect constant can
    // set off that work; if it fails, there is no constant.
    if (!symbol ||
        (!ob_glbsym_state(*symbol).is_resolved() && !ob_resolve_external_reference(ctx, *group, symbol)))
        return nullptr;
    *group = ob_group_data(ctx, symbol->group);
    // The inner reference counts in the declaring group, so the pool is chosen anew with the group
    // just changed.
    return whole_constant(pool_of(ctx, *group, indirect.reference), indirect.reference, node);
}

// The pool holds the bare record without its group. The id added here tells later users where the
// statement's names lie; store_data compares it.
OB_STATEMENT statement_of(const OB_GROUP* group, const void* constant) {
    OB_STATEMENT statement{};
    std::memcpy(statement.record, constant, sizeof statement.record);
    statement.group = group ? group->id : OB_NO_GROUP;
    return statement;
}

void* copy_constant(COB_THIS* ctx, const OB_GROUP* group, uint16_t type, const void* constant) {
    if (type != OB_CURSOR && type != OB_PROC)
        return ot_copy_data(ctx, type, constant);
    // The source must be a full OB_STATEMENT: a copy of that size taken straight from the pool
    // would run past the record.
    const OB_STATEMENT statement = statement_of(group, constant);
    return ot_copy_data(ctx, type, &statement);
}

} // namespace

uintptr_t ot_get_valptr_in_group(COB_THIS* ctx, const OBDATA* node, OB_GROUP* group) {
    // `group` is a local copy here, so the caller doesn't learn which group an indirect constant
    // led to.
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
    // The extra byte is the one behind the data that store_data sets to 0: a blob of 10 bytes
    // takes its header plus 11.
    if (node->type == OB_BINARY)
        return sizeof(OB_BLOB) + reinterpret_cast<const OB_BLOB*>(data)->size + 1;
    // The terminator counts too: a text of 3 characters takes 8 bytes.
    return static_cast<uint32_t>((shr_str_length(reinterpret_cast<const char16_t*>(data)) + 1) *
                                 sizeof(char16_t));
}

void* ot_resolve_const_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    if (node->storage() != OB_KIND_CONSTANT || node->is_array())
        return node->data;
    // This moves `group` on to the owner of an indirect constant, so the copied statement carries
    // the owner's id and not that of the group that refers to it.
    const void* constant = find_constant(ctx, &group, node);
    void* copy = constant ? copy_constant(ctx, group, node->type, constant) : nullptr;
    if (copy) {
        node->data = copy;
        // The copy is the cell's own, so the borrowed mark must go, or freeing the cell would free
        // nothing. If there was no constant or no memory, the cell keeps its reference and flags.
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
    // A CURSOR or PROC stays a reference, since the pool's record lacks the group id that an
    // OB_STATEMENT has.
    if (node->storage() == OB_KIND_CONSTANT && !node->is_array() && node->type != OB_CURSOR &&
        node->type != OB_PROC) {
        // The reference is overwritten in any case: when the constant isn't whole, the cell ends
        // as a pointer cell with value 0.
        node->value = ot_get_valptr_in_group(ctx, node, group);
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER) | OB_BORROWED;
    }
    return node->data;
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
        // `size` already includes this byte. It is written in a duplicate, so the cell's own block
        // stays unchanged.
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
    // A cell without built-in data passes through unchanged, with `ok` at 1 and its value word as
    // the result.
    if (ot_has_built_in_data(node)) {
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
    // Noted before the call, which replaces the address by the reference. The block is freed after
    // success alone, because after a refusal the cell still points to it.
    void* const block = ot_has_built_in_data(node) && ot_owns_data(ctx, node) ? node->data : nullptr;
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
    // The type held by an existing reference is passed on when the class is added again; a class
    // not yet known by name starts with OB_NO_CLASS.
    const uint16_t ancestor = known ? known->type : OB_NO_CLASS;
    const uint32_t symbol =
        ob_add_glbsym_class(ctx, current, name, OB_GLBSYM_REFERENCE, 2, static_cast<uint16_t>(group),
                            ob_type_reference(ctx, owner, name), ancestor);
    if (symbol == OB_NO_ID)
        return;
    // The cell's value is still the reference in the other group here; it has to be packed before
    // the new reference replaces it.
    const IndirectConstant indirect = {symbol, static_cast<uint32_t>(node->value)};
    const uint32_t reference = ob_set_const(ctx, current, &indirect, OB_CONST_INDIRECT, 1, sizeof indirect);
    if (reference == OB_NO_CONST)
        return;
    node->value = reference;
    // The subkind is what makes find_constant read the pair and go on to the other group, instead
    // of taking the pair for the statement itself.
    node->flags = ob_with_subkind(ob_with_storage(node->flags, OB_KIND_CONSTANT), OB_STATEMENT_INDIRECT);
    *ok = 1;
}
