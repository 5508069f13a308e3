/*
 * Reads cells as numbers or text, decides whether one type may be given to another, and makes a
 * cell own what it holds. The numeric getters go through read_as, which picks the source type at
 * run time and leaves the arithmetic to ot_convert_number. ot_check_types settles missing classes
 * and arrays against scalars first, then leaves the element or scalar types to scalars_fit.
 * ot_dup_node_value replaces the pointer inside the cell with one to a copy and afterwards
 * registers the cell with its instance, in that order, so that the registration concerns the
 * instance finally held.
 */
#include "core/values/otconvert.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otconstants.h"
#include "core/values/otnesting.h"
#include "core/values/otnumber.h"
#include "core/values/ottext.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"

// --- Getters -----------------------------------------------------------------------------------------------

template <class To, OB_VALUE_TYPE FROM>
static To read_from(COB_THIS* ctx, const OBDATA* node) {
    // For these three types null is tested before the value is read, so a null cell gives 0
    // without a call to ot_read_number. The other types are read straight away.
    constexpr bool null_is_zero = FROM == OB_DOUBLE || FROM == OB_DEC || FROM == OB_LONGLONG;
    if (null_is_zero && node->is_null())
        return To{};
    return ot_convert_number<To>(ot_read_number<FROM>(ctx, node));
}

template <class To>
static To read_as(COB_THIS* ctx, const OBDATA* node) {
    // Types not listed, such as text or BOOL, give the zero of the target type and no error. For
    // the listed ones the low bits remain: an INT of 300 (0x012C) read as BYTE gives 44 (0x2C).
    switch (node->type) {
    case OB_INT: return read_from<To, OB_INT>(ctx, node);
    case OB_LONG: return read_from<To, OB_LONG>(ctx, node);
    case OB_FLOAT: return read_from<To, OB_FLOAT>(ctx, node);
    case OB_DOUBLE: return read_from<To, OB_DOUBLE>(ctx, node);
    case OB_DEC: return read_from<To, OB_DEC>(ctx, node);
    case OB_UINT: return read_from<To, OB_UINT>(ctx, node);
    case OB_ULONG: return read_from<To, OB_ULONG>(ctx, node);
    case OB_HANDLE: return read_from<To, OB_HANDLE>(ctx, node);
    case OB_LONGLONG: return read_from<To, OB_LONGLONG>(ctx, node);
    case OB_BYTE: return read_from<To, OB_BYTE>(ctx, node);
    default: return To{};
    }
}

int32_t ot_get_int_value(COB_THIS* ctx, const OBDATA* node) {
    // read_as has no case for BOOL and would give 0, so its low 16 bits are taken here directly.
    if (node->type == OB_BOOL)
        return static_cast<int16_t>(node->value);
    return read_as<int16_t>(ctx, node);
}
uint32_t ot_get_uint_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<uint16_t>(ctx, node);
}
uint32_t ot_get_byte_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<uint8_t>(ctx, node);
}
int32_t ot_get_long_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<int32_t>(ctx, node);
}
uint32_t ot_get_ulong_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<uint32_t>(ctx, node);
}
// A ULONG enters with its sign, as in compiled code: the same 32 bits are one handle, whichever type kept
// them.
intptr_t ot_get_longptr_value(COB_THIS* ctx, const OBDATA* node) {
    // A ULONG of 0xFFFFFFFF thus gives -1; by way of int64_t it would give 4294967295 where
    // intptr_t has 64 bits.
    return node->type == OB_ULONG ? read_as<int32_t>(ctx, node) : read_as<int64_t>(ctx, node);
}
int64_t ot_get_longlong_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<int64_t>(ctx, node);
}
float ot_get_float_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<float>(ctx, node);
}
double ot_get_double_value(COB_THIS* ctx, const OBDATA* node) {
    return read_as<double>(ctx, node);
}
ShrDecimal* ot_get_dec_value(COB_THIS* ctx, const OBDATA* node) {
    if (node->is_null())
        return nullptr;
    // The number is a local, so the caller gets a duplicate in a block of its own. A cell that
    // isn't null but holds no number gives a block with 0, not a null pointer.
    const auto number = read_as<ShrDecimal>(ctx, node);
    return ob_dup_dec(ctx, &number);
}

uint32_t ot_get_char_value(COB_THIS* ctx, const OBDATA* node) {
    if (node->type == OB_CHAR && !node->is_array())
        return static_cast<char16_t>(node->value);
    if (node->type == OB_STRING && !node->is_array()) {
        // A string gives its first character, which is 0 for an empty text; a string cell without
        // data gives 0 as well.
        const auto* text = static_cast<const char16_t*>(ot_node_data(ctx, node));
        return text ? *text : 0;
    }
    kx_internal_error(ctx, u"Non string type in ot_get_char_value");
    return 0;
}

char16_t* ot_get_string_value(COB_THIS* ctx, const OBDATA* node) {
    if (node->type == OB_CHAR)
        return node->is_array() ? ot_get_string_from_chararray(ctx, node->array)
                                : ot_get_string_from_char(ctx, static_cast<char16_t>(node->value));
    if (node->type == OB_STRING && !node->is_array())
        return static_cast<char16_t*>(const_cast<void*>(ot_node_data(ctx, node)));
    kx_internal_error(ctx, u"Non string type in ot_get_string_value");
    return nullptr;
}

// --- Which type fits which ---------------------------------------------------------------------------------

static bool scalars_fit(COB_THIS* ctx, OB_GROUP* target_group, uint16_t target, OB_GROUP* source_group,
                        uint16_t source, uint32_t* conversion) {
    const OT_TYPE_ATTR source_attribute = ot_type_attr(source);
    // An open type on either side fits whatever the other is. This comes before the class test, so
    // no ancestor search is made and `conversion` stays 0.
    if (source_attribute == OT_ATTR_OPEN)
        return true;
    switch (ot_type_attr(target)) {
    case OT_ATTR_OPEN: return true;
    case OT_ATTR_NUMBER: return source_attribute == OT_ATTR_NUMBER;
    case OT_ATTR_TEXT:
        // STRING and CHAR fit each other both ways; another type with the text attribute fits
        // itself alone.
        return source == target || (source == OB_STRING && target == OB_CHAR) ||
               (source == OB_CHAR && target == OB_STRING);
    case OT_ATTR_EXACT: break;
    }
    if (!ob_is_class_type(target) || !ob_is_class_type(source))
        return source == target;
    const int32_t relation = ob_find_type_ancestor(ctx, target_group, target, source_group, source);
    // A nonzero relation fits, but just a positive one is reported. With a negative one the
    // verdict is still a fit and `conversion` keeps its 0.
    if (relation > 0)
        *conversion = static_cast<uint32_t>(relation);
    return relation != 0;
}

OT_VERDICT ot_check_types(COB_THIS* ctx, OB_GROUP* target_group, uint16_t target, bool target_array,
                          OB_GROUP* source_group, uint16_t source, bool source_array, uint32_t* conversion) {
    *conversion = 0;
    if (target == OB_NO_CLASS || source == OB_NO_CLASS)
        return OT_NO_CLASS;
    if (target_array != source_array) {
        // The rule is the same in both directions: whichever side is the array, the other must be
        // ANY, or STRING against an array of CHAR. An INT given to an array of INT therefore
        // yields OT_ONE_IS_ARRAY.
        const uint16_t array = target_array ? target : source;
        const uint16_t other = target_array ? source : target;
        return other == OB_ANY || (array == OB_CHAR && other == OB_STRING) ? OT_FITS : OT_ONE_IS_ARRAY;
    }
    if (scalars_fit(ctx, target_group, target, source_group, source, conversion))
        return OT_FITS;
    return target_array ? OT_ELEMENTS_DIFFER : OT_TYPES_DIFFER;
}

uint32_t ot_class_ref_eq(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b) {
    if (!ob_is_class_type(a) || !ob_is_class_type(b))
        return a == b;
    // Each group numbers its classes for itself, so both handles are first followed to the class's
    // own group and number. The parameters are rewritten locally; a handle that can't be followed
    // equals nothing, not even itself.
    return ob_class_indirect(ctx, &group_a, &a) == 1 && ob_class_indirect(ctx, &group_b, &b) == 1 && a == b &&
           group_a->id == group_b->id;
}

// --- Data of its own ---------------------------------------------------------------------------------------

template <class Value>
static Value* copy_nested(COB_THIS* ctx, Value* value, Value* (*copy)(COB_THIS*, Value*)) {
    // The level object lives until the copy returns, so copies made within it count as deeper. A
    // refusal gives null, which the caller treats like missing memory.
    const NestingLevel level;
    return ot_refuses(ctx, level) ? nullptr : copy(ctx, value);
}

uint32_t ot_dup_node_value(COB_THIS* ctx, uint32_t group, OBDATA* node, bool copy, OT_HOLDER holder) {
    // A value word of 0 means there is nothing to copy, except in a constant, where 0 may be a
    // valid reference.
    if (node->is_packet() || (!node->value && node->storage() != OB_KIND_CONSTANT))
        return 1;
    if (node->is_array()) {
        if (node->storage() != OB_KIND_POINTER)
            return 1;
        node->array = copy_nested(ctx, node->array, ot_copy_array);
        node->flags &= ~OB_BORROWED;
    } else if (node->is_object()) {
        // Other instances are shared: the cell keeps the pointer and is just registered as one
        // more holder.
        if (ob_subkind(node->flags) == OB_CLASS_AUTOMATIC)
            node->instance = copy_nested(ctx, node->instance, ob_copy_rtinst);
        // The address of the cell's own field is registered, so the cell must already be in its
        // final place; moving it afterwards would leave the instance with a stale holder.
        if (node->instance && holder == OT_ROOT_HOLDER)
            ob_insert_inst_ref_dbg(ctx, node->instance, &node->instance);
        else if (node->instance && holder == OT_TRACED_HOLDER)
            ob_insert_local_inst_ref_dbg(ctx, node->instance, &node->instance);
    } else if (node->storage() == OB_KIND_CONSTANT) {
        // Constants are resolved whether or not `copy` is set, since the reference means something
        // only together with its group.
        return node->is_null() || ot_resolve_const_node(ctx, ob_group_data(ctx, group), node);
    } else {
        return !copy || ot_dup_node_data(ctx, node);
    }
    // Reached by arrays and objects: a copy that failed has left 0 in the value word, and the null
    // flag makes the cell say so.
    if (!node->value)
        node->flags |= OB_NULL;
    return node->value != 0;
}
