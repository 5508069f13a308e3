/*
 * Puts values into variable cells, converting them to the cell's declared type on the way.
 * ot_set_lvalue is the general entry: it tries the plain copy first, then packets, ANY cells,
 * arrays and nulls, and only then conversion or a straight handover. Data leaves the source
 * through ot_take_value and reaches the cell through store, which frees the old content last.
 * Cases that can fail are settled before store runs, so that an error leaves the target unchanged.
 * The typed stores at the end skip the choice of case, and those for numbers mostly write into the
 * block that the cell already has.
 */
#include "core/values/otassign.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "core/values/otconvert.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtinstancecells.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

// Returns 0 so that a caller can raise the error and fail in one statement.
static uint32_t out_of_memory(COB_THIS* ctx) {
    rt_error(ctx, errors::out_of_memory);
    return 0;
}

// Names both classes in the message. Each type is looked up in its own group, since the two may
// come from different ones.
static uint32_t refuse(COB_THIS* ctx, OB_GROUP* source_group, uint16_t source, OB_GROUP* target_group,
                       uint16_t target) {
    _rt_formatted_error(ctx, errors::object_not_assignable, ot_get_class_name(ctx, source_group, source),
                        ot_get_class_name(ctx, target_group, target));
    return 0;
}

// The instance must not be null. Its own class is compared, not the type of the variable it came
// from; without a class reference it counts as OB_NO_CLASS.
static uint32_t check_class(COB_THIS* ctx, uint32_t group, uint16_t type, OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* source = nullptr;
    instance->getClassRef(&source);
    OB_GROUP* source_group = source ? source->group : nullptr;
    const uint16_t source_type = source ? source->handle : OB_NO_CLASS;
    OB_GROUP* target_group = ob_group_data(ctx, group);
    // Only an answer of exactly 1 is a match. Any other result, also a nonzero one, is refused.
    return ob_classes_match(ctx, target_group, type, source_group, source_type) == 1 ||
           refuse(ctx, source_group, source_type, target_group, type);
}

// The result is the very pointer passed in or a new copy, so the caller has to go on with the
// result and not with its argument.
OB_OBJECT* ot_value_for_class(COB_THIS* ctx, uint32_t group, uint16_t type, OB_OBJECT* instance) {
    // A hit here skips both the class check and the copy below.
    if (rt_is_known_as(ctx, ob_group_data(ctx, group), type, instance))
        return instance;
    if (!check_class(ctx, group, type, instance))
        return nullptr;
    if (!obIsClassAutoinstantiate(ctx, ob_class_key(static_cast<uint16_t>(group), type)))
        return instance;
    // The copy is made only after the class check, so a refused instance leaves nothing behind to
    // be freed.
    OB_OBJECT* copy = ob_copy_rtinst(ctx, instance);
    if (!copy)
        out_of_memory(ctx);
    return copy;
}

// --- The source's data -------------------------------------------------------------------------------------

// A read-only argument's data stays the caller's.
static bool is_lent(const OBDATA* node) {
    return (node->flags & OB_REFERENCE) == OB_REF_READONLY && !node->is_object();
}

// Three outcomes: words, constants and instances are handed on as they are with the source
// untouched; data that the source owns moves and the source's address becomes 0; other data is
// duplicated.
uint32_t ot_take_value(COB_THIS* ctx, OBDATA* source, uint64_t* value) {
    *value = source->value;
    if (source->storage() != OB_KIND_POINTER || source->is_object())
        return 1;
    // Lent data is tested first, since a read-only argument may well own its block, but for its
    // caller and not for this store.
    if (!is_lent(source) && ot_owns_data(ctx, source)) {
        // Without this, the source and the new owner would both free the block. Only the value is
        // cleared; the source's flags and type stay.
        source->value = 0;
        return 1;
    }
    // Duplicating through a local node leaves the source's own address in place, so its owner can
    // still free it.
    OBDATA copy = *source;
    if (!ot_dup_node_value(ctx, OB_NO_GROUP, &copy, true, OT_NO_HOLDER))
        return out_of_memory(ctx);
    *value = copy.value;
    return 1;
}

// Numbers and blobs are rounded, cut and changed in place, so a cell never keeps them as references into a
// pool.
static void borrow_constant(COB_THIS* ctx, OBDATA* source) {
    if (source->storage() == OB_KIND_CONSTANT &&
        (ot_type_attr(source->type) == OT_ATTR_NUMBER || source->type == OB_BINARY))
        ot_deref_const_node(ctx, ctx->curr_group, source);
}

// Frees what a conversion has read.
static void consume(COB_THIS* ctx, OBDATA* source) {
    // An instance is skipped because its source goes on holding it.
    if (!is_lent(source) && !source->is_object())
        ot_free_out_node(ctx, source);
}

// --- The store in which all others end ---------------------------------------------------------------------

// Gives the cell its new content, and only then lets the old one go: that can end an instance whose
// destructor uses the same variable, or which alone held the new content.
static void store(COB_THIS* ctx, OBDATA* cell, uint64_t value, uint16_t flags, uint16_t type) {
    // The old content is kept as a node of its own, because ot_free_out_node needs its type and
    // flags after the cell has got new ones.
    OBDATA old = *cell;
    // A packet's address isn't data of the cell, so overwriting one frees nothing here.
    const bool had_data = old.storage() == OB_KIND_POINTER && old.value && !old.is_packet();
    // When the cell gets the address it already has, freeing would destroy the new content and a
    // second registration would count the same holder twice.
    const bool same = had_data && old.value == value;
    // Asked before the cell's flags change, since the answer depends on the old read-only,
    // borrowed and storage bits. A parameter that was filled by ot_lend_value therefore drops its
    // address without freeing it.
    const bool owned = had_data && !same && !is_lent(cell) && ot_owns_data(ctx, cell);
    // The old instance is registered under the address of the cell. Moving that to `old` keeps it
    // held while the cell takes its new instance, and gives ot_free_out_node the right holder to
    // clear.
    if (owned && old.is_object())
        old.instance->replaceReference(&cell->instance, &old.instance);

    cell->value = value;
    cell->flags = flags;
    cell->type = type;
    // Tested with the new type, which is why the type is set first. The address of the cell itself
    // is registered, so the cell must not be moved by a plain memory copy afterwards.
    if (!same && value && cell->is_object())
        ob_insert_local_inst_ref_dbg(ctx, cell->instance, &cell->instance);
    // Nothing may touch the cell after this in here: a destructor may have run and stored into it
    // again.
    if (owned)
        ot_free_out_node(ctx, &old);
}

// The flags of a cell that keeps its declaration and takes a value with those flags.
static uint16_t declared_flags(const OBDATA* cell, uint16_t value_flags) {
    // These four bits follow the value. All others, such as the subkind with a decimal's scale,
    // belong to the declaration and survive. A value without OB_NULL thereby also ends a null
    // state of the cell.
    constexpr uint16_t OF_THE_VALUE = OB_REFERENCE | OB_STORAGE | OB_BORROWED | OB_NULL;
    return static_cast<uint16_t>((cell->flags & ~OF_THE_VALUE) | (value_flags & OF_THE_VALUE));
}

static uint32_t store_null(COB_THIS* ctx, OBDATA* cell) {
    // Type and storage kind stay, so the next store still finds the declaration.
    store(ctx, cell, 0, cell->flags | OB_NULL, cell->type);
    return 1;
}

// --- Conversion to the declared type -----------------------------------------------------------------------

// The length that the cell's declaration gives its blobs, known also while it has none; 0: any length.
static uint32_t fixed_length(const OBDATA* node) {
    // Blobs of any other subkind take every length.
    if (ob_subkind(node->flags) != OB_BINARY_FIXED)
        return 0;
    // The declared length wins. With 0 declared, an existing blob of 8 bytes gives 8, and a cell
    // without a blob gives 0.
    return node->declared || !node->blob ? node->declared : node->blob->size;
}

static bool is_cut_to_length(const OBDATA* target, const OB_BLOB* blob) {
    const uint32_t length = fixed_length(target);
    // A missing blob and a length of 0 both mean that there is nothing to adapt.
    return blob && length && length != blob->size;
}

// Makes a new blob and leaves the given one to the caller. For a length of 8, a blob of 5 bytes is
// copied whole and followed by 3 zero bytes; for a length of 3, its first 3 bytes are kept and the
// memset covers 0 bytes.
static OB_BLOB* cut_to_length(COB_THIS* ctx, const OBDATA* target, const OB_BLOB* blob) {
    const uint32_t length = fixed_length(target);
    const uint32_t common = std::min(length, blob->size);
    OB_BLOB* cut = ob_alloc_blob(ctx, length);
    if (cut) {
        memcpy(cut->bytes(), blob->bytes(), common);
        memset(cut->bytes() + common, 0, length - common);
    }
    return cut;
}

// Tells ot_set_lvalue whether to make a new value with converted or to hand the old one over. The
// order of the tests matters: the same type has to be settled before the last line, which would
// otherwise send every number through a conversion.
static bool is_converted(const OBDATA* target, const OBDATA* source) {
    if (target->type == OB_STRING)
        return source->type == OB_CHAR; // or an array of them
    if (source->is_array())
        return false;
    // Of equal types only a blob of the wrong length needs work. The blob is read through its
    // address, so constants must have been resolved by borrow_constant before.
    if (target->type == source->type)
        return source->type == OB_BINARY && source->storage() == OB_KIND_POINTER &&
               is_cut_to_length(target, source->blob);
    if (source->type == OB_VOID && source->storage() == OB_KIND_POINTER)
        return false; // data of the cell's own type
    // A cell for numbers takes whatever gets this far, text included; the getters in converted
    // then read it.
    return target->type == OB_CHAR ? source->type == OB_STRING : ot_type_attr(target->type) == OT_ATTR_NUMBER;
}

// Whether the value may stand in the cell unconverted: one record isn't taken for another, nor a number for
// an address.
static bool is_stored_alike(const OBDATA* target, const OBDATA* source) {
    if (target->type == source->type || source->is_array())
        return true;
    // When both values fit into their cells, no address can be mistaken for a number, so differing
    // types are allowed.
    if (target->storage() != OB_KIND_POINTER && source->storage() != OB_KIND_POINTER)
        return true;
    const auto is_datetime = [](uint16_t type) {
        return type >= OB_DATE && type <= OB_DATETIME;
    };
    const auto is_class = [](uint16_t type) {
        return ob_names_class(type);
    };
    const bool is_nothing = source->type == OB_NO_CLASS && !source->value; // `this` after its end
    // From here on at least one side is out of line. The storage must agree, and the types must be
    // void, two dates or times, or two classes; whether the classes fit is left to check_class.
    return target->storage() == source->storage() &&
           (source->type == OB_VOID || (is_class(target->type) && is_nothing) ||
            (is_datetime(target->type) && is_datetime(source->type)) ||
            (is_class(target->type) && is_class(source->type)));
}

// The value as the target holds it, with data of its own; nothing after a run-time error.
static std::optional<OBDATA> converted(COB_THIS* ctx, const OBDATA* target, const OBDATA* source) {
    const uint16_t type = target->type;
    // Pairs of numbers have a conversion table indexed by source type, then target type. An empty
    // entry falls through to the getters below.
    if (ot_type_attr(type) == OT_ATTR_NUMBER && ot_type_attr(source->type) == OT_ATTR_NUMBER) {
        if (const OT_CONVERSION conversion = ot_conversions[source->type][type]) {
            // The conversion changes its node, so it gets a copy; the source stays intact if it
            // fails.
            OBDATA value = *source;
            return conversion(ctx, &value) ? std::optional(value) : std::nullopt;
        }
    }
    // The unsigned casts in the cases keep sign bits out of the upper part of the value word: an
    // OB_INT of -1 is stored as 0xFFFF, and an OB_LONG of -1 as 0xFFFFFFFF.
    const auto word = [type](uint64_t value, uint16_t flags) {
        return ob_node(value, flags, type);
    };
    // Takes a block that was newly made for the target. A null block is taken for failed memory,
    // so the getters must not use null for an empty result.
    const auto data = [ctx, type](const void* block) -> std::optional<OBDATA> {
        if (block)
            return ob_node(block, OB_NEW_POINTER, type);
        out_of_memory(ctx);
        return std::nullopt;
    };
    switch (type) {
    case OB_INT: return word(static_cast<uint16_t>(ot_get_int_value(ctx, source)), OB_NEW_WORD);
    case OB_UINT: return word(static_cast<uint16_t>(ot_get_uint_value(ctx, source)), OB_NEW_WORD);
    case OB_BYTE: return word(static_cast<uint8_t>(ot_get_byte_value(ctx, source)), OB_NEW_WORD);
    case OB_CHAR: return word(static_cast<uint16_t>(ot_get_char_value(ctx, source)), OB_NEW_WORD);
    case OB_LONG: return word(static_cast<uint32_t>(ot_get_long_value(ctx, source)), OB_NEW_LONG);
    case OB_ULONG: return word(ot_get_ulong_value(ctx, source), OB_NEW_LONG);
    case OB_HANDLE: return word(static_cast<uintptr_t>(ot_get_longptr_value(ctx, source)), OB_NEW_HANDLE);
    // A float is kept as its bit pattern in the lower 32 bits: 1.0 becomes 0x3F800000.
    case OB_FLOAT: return word(std::bit_cast<uint32_t>(ot_get_float_value(ctx, source)), OB_NEW_REAL);
    case OB_DEC: return data(ot_get_dec_value(ctx, source));
    case OB_STRING: return data(ot_get_string_value(ctx, source));
    // Reads source->blob without a test; is_converted picks blobs for this only when there is one
    // of another length.
    case OB_BINARY: return data(cut_to_length(ctx, target, source->blob));
    case OB_DOUBLE: {
        const double number = ot_get_double_value(ctx, source);
        return data(ob_dup_double(ctx, &number));
    }
    // Every type without a case of its own is converted as a 64-bit integer, so a type with
    // another representation needs a case above.
    default: {
        const int64_t number = ot_get_longlong_value(ctx, source);
        return data(ob_dup_longlong(ctx, &number));
    }
    }
}

// The subkind of a decimal cell is its number of decimal places, or the mark that it has none
// fixed.
static void round_to_scale(ShrDecimal* value, uint16_t flags) {
    if (ob_subkind(flags) != OB_DEC_NO_SCALE)
        shr_dec_round(value, ob_subkind(flags));
}

// --- Any source into any cell ------------------------------------------------------------------------------

// An ANY cell takes the value as it is, with its type.
static uint32_t store_any(COB_THIS* ctx, OBDATA* cell, OBDATA* source) {
    uint64_t value = 0;
    // A null that isn't an array is stored with the value 0 and its data isn't taken. An array is
    // taken even when its null bit is set, since it has bounds to keep.
    if ((source->is_array() || !source->is_null()) && !ot_take_value(ctx, source, &value))
        return 0;

    constexpr uint16_t OF_THE_ENTRY = OB_DEFINED | OB_SHARED_KIND;
    // What is stored now belongs to the cell, so the marks of a reference or of borrowed data must
    // not come along. OF_THE_ENTRY describes the variable and stays with it; the source's null bit
    // is kept.
    uint32_t flags = source->flags & ~(OF_THE_ENTRY | OB_REFERENCE | OB_BORROWED);
    flags |= cell->flags & OF_THE_ENTRY;
    // A decimal's scale and a blob's fixed length belong to the source's declaration. Left in,
    // they would round or cut what is stored here later.
    if (source->type == OB_DEC)
        flags = ob_with_subkind(static_cast<uint16_t>(flags), OB_DEC_NO_SCALE);
    if (source->type == OB_BINARY)
        flags = ob_with_subkind(static_cast<uint16_t>(flags), 0);
    // The cell takes on the source's type; that it is ANY is still told by its `declared`.
    store(ctx, cell, value, static_cast<uint16_t>(flags), source->type);
    if (ctx->curr_group)
        ob_name_enum_class(cell, ctx->curr_group->id);
    return 1;
}

// Turns each source into an array for ot_assign_lvalue_array: an array is taken over, a null
// becomes no array with the null bit, and a string becomes an array of its characters. Anything
// else is an error.
static uint32_t store_in_array_cell(COB_THIS* ctx, OBDATA* cell, OBDATA* source) {
    if (source->is_array()) {
        uint64_t array;
        return ot_take_value(ctx, source, &array) &&
               ot_assign_lvalue_array(ctx, cell, reinterpret_cast<OB_NARRAY*>(array), source->is_null());
    }
    if (source->is_null())
        return ot_assign_lvalue_array(ctx, cell, nullptr, 1);
    if (source->type != OB_STRING) {
        rt_error(ctx, errors::any_is_no_array);
        return 0;
    }
    OBDATA characters = ob_node(nullptr, OB_NEW_ARRAY, OB_CHAR);
    ot_create_chararray_from_string(ctx, reinterpret_cast<char16_t*>(ot_get_valptr(ctx, source)),
                                    &characters);
    // The string is freed only once the characters exist, so that it survives a failure.
    if (!characters.array)
        return out_of_memory(ctx);
    consume(ctx, source);
    return ot_assign_lvalue_array(ctx, cell, characters.array, 0);
}

// Most values are numbers of the variable's own type that fit into the cell: there is nothing to convert or
// free.
static bool is_plain_copy(const OBDATA* target, const OBDATA* source) {
    const auto in_the_cell = [](const OBDATA* node) {
        return node->storage() != OB_KIND_POINTER && node->storage() != OB_KIND_CONSTANT;
    };
    // Class types are left out although they may fit into the cell, because their words are cut to
    // 16 bits in ot_set_lvalue. References are left out because their address leads to data
    // elsewhere.
    return source->type == target->type && !ob_is_class_type(source->type) && in_the_cell(source) &&
           in_the_cell(target) && !source->is_null() && !((source->flags | target->flags) & OB_REFERENCE) &&
           !ot_is_any(target);
}

// The source may be changed: its constant is resolved, and its data is taken or freed. On success
// the caller must not use that data any more.
uint32_t ot_set_lvalue(COB_THIS* ctx, uint32_t group, OBDATA* target, OBDATA* source, bool check_classes) {
    if (is_plain_copy(target, source)) {
        target->value = source->value;
        target->flags = declared_flags(target, source->flags);
        return 1;
    }
    // Must come before the tests below, which would take the packet's address for a value of the
    // declared type. The packet is stored as it is, without a null bit.
    if (source->is_packet()) {
        store(ctx, target, source->value, declared_flags(target, source->flags & ~OB_NULL), target->type);
        return 1;
    }
    // Done before the cases are told apart, as they read blobs and decimals through their address.
    borrow_constant(ctx, source);
    if (ot_is_any(target))
        return store_any(ctx, target, source);
    if (target->is_array())
        return store_in_array_cell(ctx, target, source);
    // Null needs no conversion and no match of types, so a null of any type is accepted.
    if (source->is_null()) {
        consume(ctx, source);
        return store_null(ctx, target);
    }

    if (is_converted(target, source)) {
        const std::optional<OBDATA> value = converted(ctx, target, source);
        // Nothing has been freed or stored yet, so both nodes are still as they were, apart from a
        // resolved constant.
        if (!value)
            return 0;
        if (value->type == OB_DEC)
            round_to_scale(value->decimal, target->flags);
        // The converted value has data of its own, so the source can go before the store.
        consume(ctx, source);
        store(ctx, target, value->value, declared_flags(target, value->flags), target->type);
        return 1;
    }

    // Both types are looked up in the same group here, as the source is known only by its type and
    // not by an instance.
    if (!is_stored_alike(target, source))
        return refuse(ctx, ob_group_data(ctx, group), source->type, ob_group_data(ctx, group), target->type);
    // Checked while the source still has its data. A null instance pointer has no class to compare
    // and passes.
    if (check_classes && source->is_object() && source->instance && target->storage() == OB_KIND_POINTER &&
        !check_class(ctx, group, target->type, source->instance))
        return 0;
    uint64_t value;
    if (!ot_take_value(ctx, source, &value))
        return 0;
    // Rounded only after ot_take_value, when the block belongs to the cell; before that, a lent
    // decimal would be changed for its caller too.
    if (target->type == OB_DEC && !source->is_array() && value)
        round_to_scale(reinterpret_cast<ShrDecimal*>(value), target->flags);
    // Only the lower 16 bits are kept: 0x00050002 leaves 2.
    if (ob_is_class_type(source->type) && source->storage() == OB_KIND_WORD)
        value = static_cast<uint16_t>(value); // the variable's type tells its class
    // Only the storage kind is passed on. The null, borrowed and reference bits of the cell are
    // cleared, since the value taken is its own.
    const uint16_t flags = declared_flags(target, source->flags & OB_STORAGE);
    store(ctx, target, value, flags | (source->flags & OB_IS_ARRAY), target->type);
    return 1;
}

// Returning 0 is no error but sends the caller to a copying store.
uint32_t ot_lend_value(COB_THIS* ctx, OBDATA* parameter, const OBDATA* argument) {
    const bool has_data = argument->storage() == OB_KIND_POINTER && argument->value && !argument->is_null();
    // Types and array marks must agree exactly, since lent data can't be adapted. A blob that
    // would have to be cut is refused for the same reason.
    if (!has_data || !is_lent(argument) || parameter->type != argument->type ||
        parameter->is_array() != argument->is_array() || is_converted(parameter, argument))
        return 0;
    const bool is_number = ot_type_attr(argument->type) == OT_ATTR_NUMBER && !argument->is_array();
    // Data in a slot's room or on the stack could vanish before the parameter does, so it may be
    // lent only when it is borrowed from elsewhere or owned by the argument.
    const bool stays = argument->flags & OB_BORROWED || ot_owns_data(ctx, argument);
    if (is_number || argument->type == OB_DEC || !stays) // decimals may have to be rounded
        return 0;
    // The argument's read-only mark goes into the parameter with its flags. That mark later keeps
    // store from freeing the caller's data.
    store(ctx, parameter, argument->value, declared_flags(parameter, argument->flags), parameter->type);
    return 1;
}

// --- Typed stores ------------------------------------------------------------------------------------------

// Numbers out of line are written into the cell's own block when it has one.
template <class Number>
static uint32_t assign_number(COB_THIS* ctx, OBDATA* node, const Number& value, uint32_t null,
                              Number* (*duplicate)(COB_THIS*, const Number*)) {
    if (null) {
        // The old block is freed, and the cell is left with pointer storage and no address. The
        // next number therefore gets a new block.
        store(ctx, node, 0, ob_with_storage(node->flags, OB_KIND_POINTER) | OB_NULL, node->type);
        return 1;
    }
    // Borrowed data belongs to something else and must not be overwritten, so such a cell gets a
    // block of its own below.
    if (node->storage() == OB_KIND_POINTER && node->data && !(node->flags & OB_BORROWED)) {
        memcpy(node->data, &value, sizeof value);
        node->flags &= ~OB_NULL;
        return 1;
    }
    Number* block = duplicate(ctx, &value);
    if (!block)
        return out_of_memory(ctx);
    // No old block has to be freed: the cell had none, or only a borrowed one.
    node->data = block;
    node->flags = declared_flags(node, OB_NEW_POINTER);
    return 1;
}

uint32_t ot_assign_lvalue_double(COB_THIS* ctx, OBDATA* node, double value, uint32_t null) {
    return assign_number(ctx, node, value, null, ob_dup_double);
}

uint32_t ot_assign_lvalue_longlong(COB_THIS* ctx, OBDATA* node, int64_t value, uint32_t null) {
    return assign_number(ctx, node, value, null, ob_dup_longlong);
}

// With the null bit set, `value` isn't read and may be null. Rounding follows the scale in the
// cell's subkind.
uint32_t ot_assign_lvalue_dec(COB_THIS* ctx, OBDATA* node, const ShrDecimal* value, uint32_t null) {
    ShrDecimal rounded = null ? SHR_DEC_NULL : *value; // the value may be a constant that sessions share
    round_to_scale(&rounded, node->flags);
    return assign_number(ctx, node, rounded, null, ob_dup_dec);
}

uint32_t ot_assign_lvalue_blob(COB_THIS* ctx, OBDATA* node, OB_BLOB* value, uint32_t null) {
    OB_BLOB* stored = null ? nullptr : value;
    if (is_cut_to_length(node, stored)) {
        stored = cut_to_length(ctx, node, value);
        if (!stored)
            return out_of_memory(ctx);
    }
    // The cell was given the blob, so one that was replaced by a cut copy or by null is freed
    // here. If it is the blob that the cell already holds, store frees it as the old content.
    if (stored != value && value != node->blob)
        ob_free_memory(ctx, value);
    const uint16_t flags = declared_flags(node, OB_NEW_POINTER) | (null ? OB_NULL : 0);
    store(ctx, node, reinterpret_cast<uint64_t>(stored), flags, node->type);
    return 1;
}

// Doesn't check the class; ot_assign_lvalue_class_value does that first and then ends here.
uint32_t ot_assign_lvalue_obinst(COB_THIS* ctx, OBDATA* node, OB_OBJECT* value, uint32_t null) {
    const uint16_t flags = OB_NEW_POINTER | (null ? OB_NULL : 0);
    if (null)
        value = nullptr;
    if (ot_is_any(node)) {
        OB_RUNTIME_CLASS* type = nullptr;
        if (value)
            value->getClassRef(&type);
        // An ANY cell takes the instance's own class as its type. Without an instance there is
        // none to ask, and korvobject stands in.
        OBDATA source = ob_node(value, flags, type ? type->handle : uint16_t{classes::korvobject});
        return store_any(ctx, node, &source);
    }
    store(ctx, node, reinterpret_cast<uint64_t>(value), declared_flags(node, flags), node->type);
    return 1;
}

uint32_t ot_assign_lvalue_class_value(COB_THIS* ctx, OBDATA* node, OB_OBJECT* value, uint32_t null,
                                      uint32_t group) {
    // Null and ANY cells need no check and no copy. For others the result replaces `value`, as it
    // may be a copy.
    if (value && !null && !ot_is_any(node)) {
        value = ot_value_for_class(ctx, group, node->type, value);
        if (!value)
            return 0;
    }
    return ot_assign_lvalue_obinst(ctx, node, value, null);
}

// With an array the cell takes it over. Without one, an unbounded array is replaced by a new empty
// one, any other is emptied in place, and a cell that has no array yet stays without.
uint32_t ot_assign_lvalue_array(COB_THIS* ctx, OBDATA* node, OB_NARRAY* array, uint32_t null) {
    // An unbounded array is replaced, not emptied: its elements may be targets still.
    if (!array && node->is_array() && node->array && node->array->kind == OB_NARRAY_DYNAMIC) {
        // The new array repeats the element type and flags, so the declaration survives; the null
        // bit is added to the cell below.
        array = ot_array_create_unbounded(ctx, node->array->element_type, node->array->flags & ~OB_NULL);
        if (!array)
            return out_of_memory(ctx);
    } else if (!array && node->is_array() && node->array) {
        node->flags = static_cast<uint16_t>((node->flags & ~OB_NULL) | (null ? OB_NULL : 0));
        ob_remove_array_data(ctx, node->array, null);
        return 1;
    }
    // A null array keeps its bounds but not its contents.
    if (array && null)
        ob_remove_array_data(ctx, array, 1);
    const uint16_t scale = ob_subkind(node->flags);
    // The elements come with the scale of their source. Each is rounded to the cell's scale and
    // marked with it, nulls too, so that later stores into them round alike.
    if (array && node->type == OB_DEC && scale != OB_DEC_NO_SCALE) {
        for (uint32_t i = 0; i < array->used(); ++i) {
            OBDATA* element = ob_narray_cell(array, i);
            if (element->type == OB_DEC && !element->is_array() && !element->is_null() && element->data)
                shr_dec_round(element->decimal, scale);
            element->flags = ob_with_subkind(element->flags, scale);
        }
        array->flags = ob_with_subkind(array->flags, scale);
    }
    const uint16_t flags = declared_flags(node, OB_NEW_POINTER) | OB_IS_ARRAY | (null ? OB_NULL : 0);
    store(ctx, node, reinterpret_cast<uint64_t>(array), flags, node->type);
    return 1;
}

// Either side can ask for ANY: a cell that was declared so, or the caller through `declared_type`.
// Otherwise the value is converted, without a check of classes.
uint32_t ot_assign_lvalue_any(COB_THIS* ctx, OBDATA* node, OBDATA* source, uint16_t declared_type) {
    if (declared_type != OB_ANY && !ot_is_any(node))
        return ot_set_lvalue(ctx, OB_NO_GROUP, node, source, false);
    // store_any expects this step to be done, as ot_set_lvalue does it before calling.
    borrow_constant(ctx, source);
    return store_any(ctx, node, source);
}
