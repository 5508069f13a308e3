/*
 * Manages what a cell holds over its life: its compact stored form, its initial value, copies of
 * its data and its release. ob_store_node drops addresses, and ob_load_node with
 * ot_init_node_value puts fresh initial data in their place. Whether a cell may free its data is
 * decided by ot_owns_data, from the storage kind, the borrowed mark and where the address lies.
 * ot_free_out_node ends the content of a cell and passes built-in data on to ot_free_val_ptr,
 * which asks that question.
 */
#include "core/values/otcells.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obtype.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/values/otassign.h"
#include "core/values/otconstants.h"
#include "core/values/otdeferred.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <cstring>

// --- Stored cells ------------------------------------------------------------------------------------------

static bool holds_address(uint16_t flags) {
    // Must be asked before the reference bits are read.
    if (ob_storage(flags) == OB_KIND_TABLE)
        return false; // the reference kind means something else there
    const uint16_t reference = flags & OB_REFERENCE;
    // A packet is an address whatever its storage kind says, and a global reference is none even
    // with pointer storage.
    return reference == OB_REF_PACKET || (reference != OB_REF_GLOBAL && ob_storage(flags) == OB_KIND_POINTER);
}

// Only a fixed blob has one; all others give 0.
static uint32_t declared_length(const OBDATA& node) {
    // OB_DECLARED_ANY is a mark in the same field and must not be read as a length.
    return node.type == OB_BINARY && node.declared != OB_DECLARED_ANY ? node.declared : 0;
}

// The mark of borrowed data goes with the address; without one the bit is a field's access level.
OB_STORED_NODE ob_store_node(const OBDATA& node) {
    const bool borrows = holds_address(node.flags) && node.value;
    const auto flags = static_cast<uint16_t>(borrows ? node.flags & ~OB_BORROWED : node.flags);
    // Only 32 bits of the value are stored, which is enough for words, longs and constants but not
    // for an address.
    if (!holds_address(flags))
        return {static_cast<uint32_t>(node.value), flags, node.type};
    // The length takes the place of the address, and storage LONG tells that it is one. A fixed
    // blob of 16 bytes is stored as the value 16; ob_load_node reads it back into `declared`, and
    // ot_init_node_value makes 16 zero bytes from it.
    if (const uint32_t length = declared_length(node))
        return {length, ob_with_storage(flags, OB_KIND_LONG), node.type};
    // The data itself isn't stored, so the cell starts again from its type's initial value.
    return {0, flags, node.type};
}

OBDATA ob_load_node(const OB_STORED_NODE& stored) {
    const uint16_t flags = stored.flags;
    OBDATA node = ob_node(stored.value, flags, stored.type);
    // An address is dropped, a word is cut to its 16 bits, and a handle is extended with its sign:
    // 0xFFFFFFFF becomes 64 set bits again. A constant of handle type is left alone, as its value
    // only refers to the constant.
    if (holds_address(flags))
        node.value = 0;
    else if (ob_storage(flags) == OB_KIND_WORD)
        node.value = static_cast<uint16_t>(stored.value);
    else if (stored.type == OB_HANDLE && ob_storage(flags) != OB_KIND_CONSTANT)
        node.value = static_cast<uint64_t>(int64_t{static_cast<int32_t>(stored.value)});

    // OB_DECLARED_ANY isn't part of the stored form, so it is derived from the type again.
    if (stored.type == OB_ANY)
        node.declared = OB_DECLARED_ANY;
    else if (stored.type == OB_BINARY && node.storage() == OB_KIND_LONG)
        node.declared = stored.value;
    return node;
}

// --- Data --------------------------------------------------------------------------------------------------

static void* new_block(COB_THIS* ctx, const void* data, uint32_t size, ShrSubpool subpool) {
    // The block has exactly the given size; the caller has to name the subpool in which it should
    // live.
    void* block = shr_subpool_alloc(ctx->heap, size, subpool);
    return block ? obAllocDebug(ctx, std::memcpy(block, data, size), size, subpool) : nullptr;
}

// The size comes from the type alone, so `type` must be that of the data. The result belongs to
// the caller and is null when memory runs out.
void* ot_copy_data(COB_THIS* ctx, uint16_t type, const void* data) {
    switch (type) {
    case OB_STRING: return ob_dup_string(ctx, static_cast<const char16_t*>(data));
    case OB_BINARY: return ob_dup_blob(ctx, static_cast<const OB_BLOB*>(data));
    case OB_CURSOR:
    case OB_PROC: return new_block(ctx, data, sizeof(OB_STATEMENT), ctx->lvalue_subpool);
    default: return new_block(ctx, data, ob_type_info(type).data_size, ctx->lvalue_subpool);
    }
}

// Arrays, packets and cells without an address are excluded because their contents can't be copied
// as one block of the type's size.
bool ot_has_built_in_data(const OBDATA* node) {
    return node->storage() == OB_KIND_POINTER && node->value && !node->is_array() && !node->is_packet() &&
           ob_type_info(node->type).is_out_of_line();
}

// --- Initial values ----------------------------------------------------------------------------------------

void ot_init_data_node(COB_THIS*, OBDATA* node, uint16_t type, uint16_t flags) {
    // Cells of storage kind none or table start with 0xFFFF, all others with 0. No data is made
    // here; that is left to ot_init_node_value.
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
    // The instance is registered under the cell's address, so the node has to be in its final
    // place by now.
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
        // The value is zero in any case, but it carries the declared scale: with scale 2 it is a
        // zero with two decimal places.
        if (const uint16_t scale = ob_subkind(node->flags); scale != OB_DEC_NO_SCALE)
            zero.scale = static_cast<uint8_t>(scale);
        return block(zero);
    }
    case OB_BINARY: {
        // Without a fixed length this is 0 and the result is an empty blob, not a null pointer.
        const uint32_t length = declared_length(*node);
        OB_BLOB* blob = obAllocBlobDebug(ctx, length, subpool);
        if (blob)
            std::memset(blob->bytes(), 0, length);
        return blob;
    }
    // Null here means that the type has no data out of line; the caller tells this from failed
    // memory by the type's info.
    default: return nullptr;
    }
}

// An array's value is made with its bounds, and a reference's value is elsewhere.
static bool has_plain_value(const OBDATA* node) {
    const uint16_t reference = node->flags & OB_REFERENCE;
    return !node->is_array() && reference != OB_REF_PACKET && reference != OB_REF_GLOBAL;
}

uint32_t ot_init_node_value(COB_THIS* ctx, OBDATA* node, OB_GROUP* group, ShrSubpool subpool) {
    // Leaving these alone counts as success.
    if (!has_plain_value(node))
        return 1;
    // Undoes the stored form of a fixed blob. It must come before the next test, which would take
    // storage LONG for a finished value.
    if (node->type == OB_BINARY && node->storage() == OB_KIND_LONG) {
        node->declared = static_cast<uint32_t>(node->value);
        node->value = 0;
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER);
    }
    // A cell that already has an address keeps it, so a second call does no harm.
    if (node->storage() != OB_KIND_POINTER || node->value)
        return 1;

    node->flags &= ~(OB_NULL | OB_BORROWED);
    if (ob_is_class_type(node->type)) {
        // Other class variables stay without an instance, which is no error.
        const bool automatic = ob_subkind(node->flags) & OB_CLASS_AUTOMATIC && ctx->mode != OB_MODE_MINIMUM;
        return !automatic || make_automatic_instance(ctx, node, group);
    }
    node->data = initial_data(ctx, node, subpool);
    // Missing data is a failure only for types that need it; the cell is then left null and 0 is
    // returned.
    if (node->data || !ob_type_info(node->type).is_out_of_line())
        return 1;
    node->flags |= OB_NULL;
    return 0;
}

// Variables may start from a constant; all others get the initial value of their type.
uint32_t ot_init_var_node(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    if (node->type == OB_ANY)
        node->declared = OB_DECLARED_ANY;
    if (node->storage() != OB_KIND_CONSTANT || !has_plain_value(node))
        return ot_init_node_value(ctx, node, group, ctx->lvalue_subpool);
    // The constant is given up for pointer storage without an address, which is the form of a null
    // that later stores expect.
    if (node->is_null()) { // owns nothing
        node->value = 0;
        node->flags = ob_with_storage(node->flags, OB_KIND_POINTER);
        return 1;
    }
    if (!ot_resolve_const_node(ctx, group, node))
        return 0;
    // Remembered apart from the blob, so that the length is still known once the variable holds
    // none.
    if (node->type == OB_BINARY && ob_subkind(node->flags) == OB_BINARY_FIXED)
        node->declared = node->blob->size;
    return 1;
}

// --- Ownership ---------------------------------------------------------------------------------------------

bool ot_owns_data(const COB_THIS* ctx, const OBDATA* node) {
    // A value in the cell itself is the cell's own; a constant belongs to its pool.
    if (node->storage() != OB_KIND_POINTER)
        return node->storage() != OB_KIND_CONSTANT;
    const auto stack = reinterpret_cast<uint64_t>(ctx->stack_base);
    const uint64_t stack_end = stack + uint64_t{ctx->stack_capacity} * sizeof(OB_VALUE_SLOT);
    // Data in the room of a stack slot ends with the slot and was not allocated singly, so it must
    // not be freed. The address right behind the stack is counted in.
    const bool in_stack = node->value >= stack && node->value <= stack_end;
    // The allocator may put an instance right behind the one whose last field holds it.
    const bool in_room = ot_in_own_room(node) && !node->is_object();
    return !(node->flags & OB_BORROWED) && !in_room && !in_stack;
}

// Gives the node data of its own. The old block isn't freed, and the node loses its address, so
// another owner must still have it.
uint32_t ot_dup_node_data(COB_THIS* ctx, OBDATA* node) {
    if (node->storage() == OB_KIND_CONSTANT)
        return ot_resolve_const_node(ctx, ctx->curr_group, node) != nullptr;
    if (!ot_has_built_in_data(node))
        return 1;
    // A null may still have an address. It is dropped without a copy, and that isn't taken for
    // failed memory.
    const bool null = node->is_null();
    node->data = null ? nullptr : ot_copy_data(ctx, node->type, node->data);
    node->flags &= ~OB_BORROWED;
    if (node->data || null)
        return 1;
    // The address is already gone, so the node is marked null rather than left looking like a
    // value.
    node->flags |= OB_NULL;
    return 0;
}

// Instances are not released here, only their address is cleared; ot_free_out_node deals with
// them.
void ot_free_val_ptr(COB_THIS* ctx, OBDATA* node) {
    if (node->storage() == OB_KIND_POINTER && node->value && !node->is_null() &&
        !ob_is_class_type(node->type)) {
        if (node->is_packet()) {
            ot_free_refpak(ctx, node->packet);
        } else if (node->is_array()) {
            ot_free_array(ctx, node);
        } else if (ot_owns_data(ctx, node)) {
            // When the block is put off for later, it must not be freed now.
            if (!ot_defer_if_borrowed(ctx, node))
                ob_free_memory(ctx, node->data);
        } else {
            // Data that belongs to another owner stays, and only a log entry tells of it.
            kx_log(ctx, OB_LOG_MEMORY, u"ot_free_val_ptr not freeing: %#08lX\n", node->data);
            kx_log(ctx, OB_LOG_MEMORY, u"expr_stack: %#08lX\n", ctx->stack_base);
            kx_log(ctx, OB_LOG_MEMORY, u"expr_stack_size: %u\n", ctx->stack_capacity);
            kx_log(ctx, OB_LOG_MEMORY, u"node: %#08lX\n", node);
        }
    }
    // Cleared in every case, so that a second call finds nothing to free.
    node->value = 0;
    node->flags &= ~OB_BORROWED;
}

void ot_free_out_node(COB_THIS* ctx, OBDATA* node) {
    // Arrays come before the test for null, because a null array may still have its block.
    if (node->is_array() && !node->is_packet())
        return ot_free_array(ctx, node);
    if (node->is_null() || node->storage() != OB_KIND_POINTER || !node->value)
        return;
    // An instance is let go of through the address of the cell that holds it. This is why store
    // moves the registration to its local node before it calls this.
    if (!ob_is_class_type(node->type) || node->is_packet())
        ot_free_val_ptr(ctx, node);
    else
        ob_clear_instance_ref(ctx, &node->instance);
}
