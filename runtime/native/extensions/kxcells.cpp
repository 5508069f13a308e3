/*
 * Moves values between native code and the runtime's cells. The kx_lend functions wrap a native
 * value as an OBDATA, with data other than instances marked as borrowed. kx_store() is the way in:
 * it asks kx_accepts() whether the value fits the place, then adapt() gives it the cell's own form
 * and assign() writes it, through the packet if there is one. Nulls for declared cells go through
 * kx_nullify(), which keeps the cell's type. The reading functions answer null for a handle of the
 * wrong kind.
 */
#include "native/extensions/kxcells.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"

namespace {

// OB_ANY is ruled out by name, whatever storage its type information gives.
bool is_integer_type(uint16_t type) {
    const OB_STORAGE_KIND storage = ob_type_info(type).storage;
    return type != OB_ANY &&
           (storage == OB_KIND_WORD || storage == OB_KIND_LONG || storage == OB_KIND_HANDLE);
}

bool is_integer(const OBDATA& cell) {
    return !cell.is_array() && (is_integer_type(cell.type) || kx_is_enumerated(cell));
}

bool is_moment_type(uint16_t type) {
    // This relies on the date and time types having consecutive numbers.
    return type >= OB_DATE && type <= OB_DATETIME;
}

// A handle of native code is the address of a cell. Null and a cell of another kind both give
// null.
OBDATA* cell_of_type(void* handle, uint16_t type) {
    auto* cell = static_cast<OBDATA*>(handle);
    return cell && kx_is_of_kind(*cell, type) ? cell : nullptr;
}

bool is_class_or_descendant(COB_THIS* ctx, OB_CLASS_KEY declared, OB_CLASS_KEY given) {
    return ob_classes_match(ctx, ob_group_data(ctx, ob_key_group(declared)), ob_key_type(declared),
                            ob_group_data(ctx, ob_key_group(given)), ob_key_type(given)) == 1;
}

OB_CLASS_KEY element_type_of(const KXPlace& place) {
    // An existing array knows its element type with its group. Without one, the cell's type is
    // taken to be of the place's group.
    const OBDATA& cell = *place.cell;
    return cell.array ? cell.array->element_type : ob_class_key(place.group, cell.type);
}

bool accepts_array(COB_THIS* ctx, const KXPlace& place, const OB_NARRAY* array) {
    if (!array || place.cell->type == OB_ANY)
        return true;
    const uint16_t given = ob_key_type(array->element_type);
    // Classes match by ancestry, other element types only if they are equal. So an OB_INT array
    // doesn't fit an OB_LONG array, although a single OB_INT fits an OB_LONG cell.
    if (ob_names_class(place.cell->type) && ob_names_class(given))
        return is_class_or_descendant(ctx, element_type_of(place), array->element_type);
    return place.cell->type == given;
}

// The copy has the element type and bounds of the declared array. It is null after a run-time error.
OB_NARRAY* copy_as(COB_THIS* ctx, const OB_NARRAY& declared, OB_NARRAY* given) {
    // Whether each side is bounded selects one of four conversions. An unbounded target needs the
    // element type alone, a bounded one its full shape as well.
    const bool is_bounded = given->kind == OB_NARRAY_STATIC;
    if (declared.kind == OB_NARRAY_DYNAMIC)
        return (is_bounded ? ot_convert_bounded_to_unbounded
                           : ot_convert_unbounded_to_unbounded)(ctx, given, declared.element_type);
    const OT_SHAPE shape = {ob_count_elements(declared.dimensions, declared.bounds()), declared.dimensions,
                            declared.bounds()};
    return (is_bounded ? ot_convert_bounded_to_bounded
                       : ot_convert_unbounded_to_bounded)(ctx, given, declared.element_type, shape);
}

// Brings an accepted value into the form that the cell keeps. It may own a copy afterwards.
bool adapt(COB_THIS* ctx, const KXPlace& place, OBDATA* value) {
    const OBDATA& cell = *place.cell;
    const bool is_declared = !kx_takes_any(place);
    // Without data there is nothing to copy or convert.
    if (value->is_null() || (value->storage() == OB_KIND_POINTER && !value->data))
        return true;
    // An autoinstantiated object is a value, so the cell gets an instance of its own.
    if (value->is_object() && ob_is_rtinst_autoinstantiate(ctx, value->instance)) {
        value->instance = ob_copy_rtinst(ctx, value->instance);
        return value->instance;
    }
    // The copy isn't marked as borrowed, since it is made for this cell alone.
    if (is_declared && cell.is_array() && cell.array) {
        *value = ob_node(copy_as(ctx, *cell.array, value->array), OB_NEW_ARRAY, cell.type);
        return value->array;
    }
    if (is_declared && is_integer(cell)) {
        // OB_INT and OB_LONG are widened with their sign, other integers without one.
        // kx_lend_integer() then cuts the number to the cell's type.
        const bool is_signed = value->type == OB_INT || value->type == OB_LONG;
        const int64_t number =
            is_signed ? kx_load<int32_t>(value, OB_LONG) : static_cast<int64_t>(value->value);
        *value = kx_lend_integer(number, cell.type);
    }
    return true;
}

kxResult assign(COB_THIS* ctx, const KXPlace& place, OBDATA* value) {
    const bool stored = place.packet ? ot_assign_ref_any(ctx, place.packet, value) != 0
                                     : ot_set_lvalue(ctx, place.group, place.cell, value, false) != 0;
    // When the cell refuses an array, the copy that adapt() made has no other owner.
    if (!stored && value->is_array())
        ot_free_array(ctx, value);
    return stored ? KXNI_OK : KXNI_E_TYPE_MISMATCH;
}

} // namespace

// --- Reading -----------------------------------------------------------------------------------------------

bool kx_takes_any(const KXPlace& place) {
    const OBDATA& cell = *place.cell;
    // An array of OB_ANY is not such a place unless `is_any` says so: it takes arrays of other
    // types, but a single string is refused.
    return ot_is_any(&cell) && (place.is_any || !cell.is_array() || cell.type != OB_ANY);
}

bool kx_is_of_kind(const OBDATA& cell, uint16_t type) {
    if (cell.is_array())
        return false;
    if (type == KXT_NONE)
        return cell.is_object();
    // Integers of all widths and enumerated values are of one kind.
    if (is_integer_type(type))
        return is_integer(cell);
    const bool has_type = cell.type == type || (is_moment_type(cell.type) && is_moment_type(type));
    // The date and time types pass for each other, but unless the cell is null its storage must be
    // that of the wanted type.
    return has_type && (cell.is_null() || cell.storage() == ob_type_info(type).storage);
}

OBDATA* kx_cell_of(kxString string) {
    return cell_of_type(string, OB_STRING);
}

OBDATA* kx_cell_of(kxBlob blob) {
    return cell_of_type(blob, OB_BINARY);
}

const char16_t* kx_text_of(kxString string) {
    const OBDATA* cell = kx_cell_of(string);
    // The pointer leads into the cell and is good as long as the cell keeps its data. Null may
    // mean a null value, a null handle or another type.
    return cell && !cell->is_null() ? cell->text : nullptr;
}

const OB_BLOB* kx_bytes_of(kxBlob blob) {
    const OBDATA* cell = kx_cell_of(blob);
    return cell && !cell->is_null() ? cell->blob : nullptr;
}

// --- Writing -----------------------------------------------------------------------------------------------

OBDATA kx_lend_data(const void* data, uint16_t type) {
    return ob_node(data, OB_NEW_POINTER | (data ? OB_BORROWED : OB_NULL), type);
}

OBDATA kx_lend_object(OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    // If the class can't be found, the instance is lent under the general object type; a null
    // instance becomes a null of that type.
    if (!instance || instance->getClassRef(&type) < 0 || !type)
        return ob_node(instance, OB_NEW_POINTER | (instance ? 0 : OB_NULL), classes::korvobject);
    // copy_for_call() reads this subkind to decide whether an instance is duplicated.
    const bool is_automatic =
        ob_declared_descriptor(type->group, type->handle)->decl->flags & OB_DECL_AUTOMATIC;
    return ob_node(instance, ob_with_subkind(OB_NEW_POINTER, is_automatic ? OB_CLASS_AUTOMATIC : 0),
                   type->handle);
}

OBDATA kx_lend_array(OB_NARRAY* array) {
    if (!array)
        return ob_node(array, OB_NEW_ARRAY | OB_NULL, OB_ANY);
    // The array's own subkind and null mark are carried over to the value.
    const uint16_t of_elements = array->flags & (OB_SUBKIND | OB_NULL);
    return ob_node(array, OB_NEW_ARRAY | OB_BORROWED | of_elements, ob_key_type(array->element_type));
}

OBDATA kx_lend_integer(int64_t number, uint16_t type) {
    // Numbers are cut to the width of the type without an error: 300 as OB_BYTE gives 44, and -1
    // as OB_ULONG gives 4294967295. For OB_BOOL whatever isn't 0 counts as true.
    switch (type) {
    case OB_BOOL: return ob_node(number != 0, OB_NEW_WORD, type);
    case OB_BYTE: return ob_node(static_cast<uint8_t>(number), OB_NEW_WORD, type);
    case OB_LONG:
    case OB_ULONG: return ob_node(static_cast<uint32_t>(number), OB_NEW_LONG, type);
    case OB_HANDLE: return ob_node(static_cast<uint64_t>(number), OB_NEW_HANDLE, type);
    default:
        // A type that names a class is an enumeration here; both forms keep 16 bits.
        return ob_node(static_cast<uint16_t>(number), ob_names_class(type) ? OB_NEW_ENUM : OB_NEW_WORD, type);
    }
}

OBDATA kx_lend_cell(const OBDATA& cell) {
    // Instances and values held in the cell itself have no data to borrow.
    const bool has_data = cell.storage() == OB_KIND_POINTER && cell.data && !cell.is_object();
    // The marks for a reference and for sharing belong to the original cell, not to the lent
    // value.
    const uint16_t flags = cell.flags & ~(OB_REFERENCE | OB_SHARED_KIND);
    return ob_node(cell.value, flags | (has_data ? OB_BORROWED : 0), cell.type);
}

bool kx_accepts(COB_THIS* ctx, const KXPlace& place, const OBDATA& value) {
    const OBDATA& cell = *place.cell;
    if (kx_takes_any(place))
        return true;
    if (value.is_array())
        return cell.is_array() && accepts_array(ctx, place, value.array);
    // A null instance fits every object cell; another must be of the declared class or a
    // descendant.
    if (value.is_object())
        return cell.is_object() &&
               (!value.instance || is_class_or_descendant(ctx, ob_class_key(place.group, cell.type),
                                                          ob_get_obinst_class_hndl(ctx, value.instance)));
    // Width and sign don't matter for single integers, because adapt() converts them.
    return is_integer(value) ? is_integer(cell) : kx_is_of_kind(cell, value.type);
}

kxResult kx_store(COB_THIS* ctx, const KXPlace& place, OBDATA value) {
    if (!place.cell)
        return KXNI_E_NULL_ARGUMENT;
    const OBDATA& cell = *place.cell;
    // The type is tested before the write protection, so a wrong value for a read-only cell is a
    // type mismatch.
    if (!kx_accepts(ctx, place, value))
        return KXNI_E_TYPE_MISMATCH;
    if (kx_is_read_only(cell))
        return KXNI_E_READ_ONLY;
    // A declared cell keeps its own type when it becomes null. A place for any value takes over
    // the type of the null, unless that is an object.
    if (value.is_null() && (value.is_object() || !kx_takes_any(place)))
        return kx_nullify(ctx, place);
    // The cell already holds this very data. Going on would copy it for nothing, or make it both
    // source and target of the assignment.
    const bool has_it = value.storage() == OB_KIND_POINTER && cell.storage() == OB_KIND_POINTER &&
                        cell.data == value.data && cell.type == value.type && !cell.is_null();
    if (has_it)
        return KXNI_OK;
    return adapt(ctx, place, &value) ? assign(ctx, place, &value) : KXNI_E_TYPE_MISMATCH;
}

kxResult kx_nullify(COB_THIS* ctx, const KXPlace& place) {
    if (!place.cell)
        return KXNI_E_NULL_ARGUMENT;
    OBDATA& cell = *place.cell;
    if (kx_is_read_only(cell))
        return KXNI_E_READ_ONLY;
    if (!cell.is_array()) {
        // The null is built from the cell's own storage, subkind and type, so assign() leaves its
        // declaration as it was.
        OBDATA null = ob_node(uint64_t{0}, (cell.flags & (OB_STORAGE | OB_SUBKIND)) | OB_NULL, cell.type);
        return assign(ctx, place, &null);
    }
    // The pointer to the array stays in the cell, since element_type_of() and adapt() read the
    // declared type and bounds from it.
    cell.flags |= OB_NULL;
    if (cell.array)
        ob_remove_array_data(ctx, cell.array, 1);
    return KXNI_OK;
}
