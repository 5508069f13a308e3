/*
 * Compares two values of one type, and stores values into fields and array items of instances.
 * Comparison branches by type in same_value, which calls the array and structure walks for nested
 * values, and these come back to it for each element or field, so the recursion is as deep as the
 * data. Each walk holds a NestingLevel and gives up with an error when the stack runs low. A null
 * met on the way travels up through the shared `null` flag and ends the walk. Stores convert the
 * value to the type of the target first and report 0 when something refuses.
 */
#include "core/values/otquery.h"

#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otnesting.h"
#include "engine/errors/rterror.h"
#include "engine/operators/otoperator.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "h/obremote.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

// --- Values ------------------------------------------------------------------------------------------------

bool ot_is_structure(const OBDATA& value) {
    // A local instance is asked for its class; the subkind in the flags decides only where there
    // is no local instance to ask.
    const OB_OBJECT_LOCAL* instance = value.is_object() ? ob_as_local(value.instance) : nullptr;
    return instance ? instance->runtimeClass()->is_automatic : ob_subkind(value.flags) == OB_CLASS_AUTOMATIC;
}

// The out-of-line data of a value, which a null one hasn't.
template <class T>
static const T* data_of(COB_THIS* ctx, const OBDATA* node) {
    return node->is_null() ? nullptr : static_cast<const T*>(ot_node_data(ctx, node));
}

// Two values without data are equal, and no others when one has none.
template <class T, class Equal>
static bool same_data(COB_THIS* ctx, const OBDATA* a, const OBDATA* b, Equal equal) {
    const T* data_a = data_of<T>(ctx, a);
    const T* data_b = data_of<T>(ctx, b);
    return data_a && data_b ? equal(*data_a, *data_b) : !data_a && !data_b;
}

template <class T>
static T number_of(COB_THIS* ctx, const OBDATA* node) {
    T number = 0;
    if (const T* data = data_of<T>(ctx, node))
        std::memcpy(&number, data, sizeof number);
    return number;
}

uint32_t ot_is_node_value_eq(COB_THIS* ctx, const OBDATA* a, const OBDATA* b) {
    // Only the type of `a` picks the case, so `b` must have the same one. A type without a case
    // counts as equal, whatever the values are, so callers must send only types listed here.
    switch (a->type) {
    case OB_DOUBLE: return number_of<double>(ctx, a) == number_of<double>(ctx, b);
    case OB_LONGLONG: return number_of<int64_t>(ctx, a) == number_of<int64_t>(ctx, b);
    case OB_DEC:
        return same_data<ShrDecimal>(ctx, a, b,
                                     [](const auto& x, const auto& y) { return shr_dec_compare(x, y) == 0; });
    case OB_STRING:
        return same_data<char16_t>(ctx, a, b,
                                   [](const auto& x, const auto& y) { return shr_collate(&x, &y) == 0; });
    case OB_BINARY:
        return same_data<OB_BLOB>(ctx, a, b, [](const auto& x, const auto& y) {
            // The sizes are compared first, so that memcmp can't read past the end of the shorter
            // blob.
            return x.size == y.size && std::memcmp(x.bytes(), y.bytes(), x.size) == 0;
        });
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        return same_data<ShrDateTime>(
            ctx, a, b, [a](const auto& x, const auto& y) { return !ot_compare_moments(a->type, x, y); });
    default: return 1;
    }
}

// Nothing for a type that has no equality.
static std::optional<bool> same_value(COB_THIS* ctx, const OBDATA* a, const OBDATA* b, uint32_t* null) {
    *null = ot_either_null(*a, *b);
    // This is false and not nullopt: the caller learns of the null from the flag, while nullopt
    // would raise an internal error.
    if (*null)
        return false;
    // Arrays are handled before the types, because the type of an array's cell is that of its
    // elements: an array of INT would otherwise be compared by the low 16 bits of its pointer.
    if (a->is_array() && b->is_array())
        return ot_is_array_eq(ctx, a->array, b->array, null);
    if (a->is_object()) {
        // One structure among the two is enough for a comparison by fields. Other objects are
        // equal only when they are the same object.
        return ot_is_structure(*a) || ot_is_structure(*b)
                   ? ot_is_struct_eq(ctx, &a->instance, &b->instance, null)
                   : ob_is_same_object(a->instance, b->instance);
    }
    if (ob_is_class_type(a->type))
        return static_cast<uint16_t>(a->value) == static_cast<uint16_t>(b->value);

    // Numbers in the cell are compared at their own width, so bits above it don't count: an INT of
    // -1 equals another whether or not its sign fills the cell. FLOAT is compared as a number, so
    // 0.0 equals -0.0 and a NaN doesn't equal itself.
    switch (a->type) {
    case OB_INT:
    case OB_BOOL:
    case OB_CHAR:
    case OB_UINT: return static_cast<uint16_t>(a->value) == static_cast<uint16_t>(b->value);
    case OB_LONG:
    case OB_ULONG: return static_cast<uint32_t>(a->value) == static_cast<uint32_t>(b->value);
    case OB_HANDLE: return a->value == b->value;
    case OB_BYTE: return static_cast<uint8_t>(a->value) == static_cast<uint8_t>(b->value);
    case OB_FLOAT: return a->real() == b->real();
    case OB_ANY: return true; // neither was ever given a value
    case OB_DOUBLE:
    case OB_DEC:
    case OB_STRING:
    case OB_BINARY:
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
    case OB_LONGLONG: return ot_is_node_value_eq(ctx, a, b);
    default: return std::nullopt;
    }
}

uint32_t ot_is_value_eq(COB_THIS* ctx, const OBDATA* a, const OBDATA* b, uint32_t* null) {
    const std::optional<bool> same = same_value(ctx, a, b, null);
    if (!same)
        kx_internal_error(ctx, u"Value comparison: type not handled");
    return same.value_or(false);
}

// --- Arrays and structures ---------------------------------------------------------------------------------

// Whether two elements or fields can be compared at all: only then may one be read as the other's type.
static bool agree(const OBDATA& a, const OBDATA& b) {
    if (a.is_array() != b.is_array())
        return false;
    if (a.is_object())
        return b.is_object() && ot_is_structure(a) == ot_is_structure(b);
    // Class types that aren't held by pointer agree even when their classes differ; same_value
    // then compares their 16-bit values.
    if (ob_is_class_type(a.type) && a.storage() != OB_KIND_POINTER)
        return ob_is_class_type(b.type) && b.storage() != OB_KIND_POINTER;
    return a.type == b.type;
}

bool ot_refuses(COB_THIS* ctx, const NestingLevel& level) {
    // The level must already be counted when it is tested. With an ordinary depth of 8, the ninth
    // nested level is the first that can be refused, and only if the stack is low.
    if (level.is_too_deep())
        rt_error(ctx, errors::out_of_memory);
    return level.is_too_deep();
}

// Between arrays of ANY a null element equals a null one, and as a DOUBLE or LONGLONG it equals 0 too.
static std::optional<bool> same_element_of_any(COB_THIS* ctx, const OBDATA* a, const OBDATA* b,
                                               uint32_t* null) {
    if (!a->is_null() && !b->is_null())
        return same_value(ctx, a, b, null);
    // At least one of the two is null here. `null` isn't set, so the walk goes on: a null LONGLONG
    // equals 0 but not 5, and a null STRING equals only another null.
    const bool reads_as_zero = !a->is_array() && (a->type == OB_DOUBLE || a->type == OB_LONGLONG);
    return reads_as_zero ? ot_is_node_value_eq(ctx, a, b) != 0 : a->is_null() == b->is_null();
}

uint32_t ot_is_array_eq(COB_THIS* ctx, OB_NARRAY* a, OB_NARRAY* b, uint32_t* null) {
    *null = 0;
    if (!a || !b)
        return a == b;
    const NestingLevel level;
    // After a refusal the 0 doesn't mean "different"; the error has been raised.
    if (a->used() != b->used() || ot_refuses(ctx, level))
        return 0;
    // Both arrays must be of ANY. If only one is, a null element goes to same_value, which sets
    // `null` and ends the comparison.
    const bool of_any = ob_key_type(a->element_type) == OB_ANY && ob_key_type(b->element_type) == OB_ANY;
    const auto same_element = of_any ? same_element_of_any : same_value;
    for (uint32_t i = 0; i < a->used(); i++) {
        const OBDATA* x = ob_narray_cell(a, i);
        const OBDATA* y = ob_narray_cell(b, i);
        // Elements that don't agree are simply unequal. Without this test same_value would read
        // the second by the type of the first.
        const std::optional<bool> same = agree(*x, *y) ? same_element(ctx, x, y, null) : false;
        if (!same)
            kx_internal_error(ctx, u"Array comparison: type not handled");
        // Stopping at once also preserves `null`, which the next element would overwrite.
        if (!same.value_or(false))
            return 0;
    }
    return 1;
}

static OB_RUNTIME_CLASS* class_of(OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    return instance && instance->getClassRef(&type) >= 0 ? type : nullptr;
}

// The number in B of each of A's fields, where B is of another version of the class; else nothing. A field
// that B lacks gets one that no field has.
static std::vector<uint32_t> numbers_in_other_version(COB_THIS* ctx, OB_OBJECT* a, OB_OBJECT* b) {
    if (ctx->clear_new_data != OB_SEVERAL_FILES)
        return {};
    const OB_RUNTIME_CLASS *type = class_of(a), *other = class_of(b);
    if (!type || !other || *type == *other)
        return {};
    // Each entry is replaced by its position in the other list. With 5, 7, 9 in A and 9, 5, 8 in B
    // the result is 1, 3, 0, where 3 is the size of B's list and so stands for a field it lacks.
    std::vector<uint32_t> fields = ob_named_fields(ctx, ob_class_key(type->group->id, type->handle));
    const std::vector<uint32_t> others = ob_named_fields(ctx, ob_class_key(other->group->id, other->handle));
    for (uint32_t& field : fields)
        field = static_cast<uint32_t>(std::ranges::find(others, field) - others.begin());
    return fields;
}

uint32_t ot_is_struct_eq(COB_THIS* ctx, OB_OBJECT* const* a, OB_OBJECT* const* b, uint32_t* null) {
    *null = 0;
    if (!*a || !*b)
        return *a == *b;
    const NestingLevel level;
    if (ot_refuses(ctx, level))
        return 0;
    const uint32_t count = ob_get_no_fields(ctx, *a);
    uint32_t equal = count == ob_get_no_fields(ctx, *b);
    const std::vector<uint32_t> numbers = numbers_in_other_version(ctx, *a, *b);
    // The loop ends at the first difference or null. A field that can't be read counts as a
    // difference, and agree must come before the comparison, which goes by the type of `x`.
    for (uint32_t i = 0; equal && !*null && i < count; i++) {
        OBDATA x;
        OBDATA y;
        equal = (*a)->getProperty(i, &x) >= 0 &&
                (*b)->getProperty(i < numbers.size() ? numbers[i] : i, &y) >= 0 && agree(x, y) &&
                ot_is_value_eq(ctx, &x, &y, null);
    }
    return equal;
}

// --- Fields ------------------------------------------------------------------------------------------------

uint32_t ot_set_array_item(COB_THIS* ctx, const OBDATA* cell, uint32_t item, OBDATA* value) {
    if (!cell || !cell->is_array() || !cell->array)
        return 0;
    // Items count from 1 and this index from 0, so item 1 is element 0.
    OBDATA* element = ot_array_index(ctx, cell->array, item - 1);
    return element && ot_set_lvalue(ctx, ob_key_group(cell->array->element_type), element, value, false);
}

uint32_t ot_set_obinst_var(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* value) {
    const OB_RUNTIME_CLASS* type = class_of(instance);
    OBDATA cell;
    if (!type || instance->getProperty(field, &cell) < 0)
        return 0;

    OBDATA converted;
    // A field of ANY may take a value of another type than it holds now, so the node is set up as
    // ANY and not with the cell's current type.
    const uint16_t declared = ot_is_any(&cell) ? uint16_t{OB_ANY} : cell.type;
    ot_init_data_node(ctx, &converted, declared, cell.flags & ~OB_NULL);
    if (!ot_set_lvalue(ctx, type->group->id, &converted, value, false))
        return 0;
    // The pointer is saved and put back, because setProperty still needs it after the reference to
    // this local node has been dropped.
    if (converted.is_object()) { // a holder on this stack must not outlive the call
        OB_OBJECT* object = converted.instance;
        ob_clear_instance_ref_no_del(ctx, &converted.instance);
        converted.instance = object;
        return instance->setProperty(field, &converted) == KX_OK;
    }
    // ot_set_lvalue has moved the data into the converted node. It is handed back, in its
    // converted form, so that a refused value still belongs to the caller.
    if (instance->setProperty(field, &converted) != KX_OK) {
        *value = ob_node(converted.value, converted.flags, converted.type);
        return 0;
    }
    ot_free_out_node(ctx, &converted);
    return 1;
}

uint32_t ot_set_obinst_array_item(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, uint32_t item,
                                  OBDATA* value) {
    const OB_RUNTIME_CLASS* type = class_of(instance);
    OBDATA cell;
    // The element is changed in the array that the cell points to, so no setProperty follows. The
    // group is touched only after the store has succeeded.
    if (!type || instance->getProperty(field, &cell) < 0 || !ot_set_array_item(ctx, &cell, item, value))
        return 0;
    if (!ctx->runtime_on) // as in ob_set_obinst_field
        ob_touch_group(ctx, type->group);
    return 1;
}
