// Variants as script values.
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "core/values/otnesting.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "ole/client/kxroidsp.h"
#include "ole/values/kxoleut.h"

namespace {

OBDATA null_of(uint16_t type) {
    return ob_node(nullptr, OB_NEW_POINTER | OB_NULL, type);
}

int32_t put_word(uint64_t value, uint16_t flags, uint16_t type, OBDATA* out) {
    *out = ob_node(value, flags, type);
    return 0;
}

int32_t put_block(const void* block, uint16_t type, OBDATA* out) {
    *out = block ? ob_node(block, OB_NEW_POINTER, type) : null_of(type);
    return block ? 0 : roi::no_memory;
}

// The subkind is set after put_block, which replaces the whole node and its flags.
int32_t put_decimal(COB_THIS* ctx, const ShrDecimal& number, OBDATA* out) {
    const int32_t code = put_block(ob_dup_dec(ctx, &number), OB_DEC, out);
    out->flags = ob_with_subkind(out->flags, OB_DEC_NO_SCALE);
    return code;
}

// The type tells which kind of moment the date is to become. A date that has no such moment gives
// not_coercible.
int32_t put_moment(COB_THIS* ctx, double date, uint16_t type, OBDATA* out) {
    const std::optional<ShrDateTime> moment = KXOLE_DateToDateTime(date, type);
    return moment ? put_block(ob_dup_time(ctx, &*moment), type, out) : roi::not_coercible;
}

bool is_array(const ComVariant& value) {
    return value.type & VT_ARRAY && value.array;
}

bool is_interface(const ComVariant& value) {
    return value.type == VT_DISPATCH || value.type == VT_UNKNOWN;
}

// --- Objects -----------------------------------------------------------------------------------------------

// The variable for which an object is meant. Without a class it takes any.
struct ObjectTarget {
    // An OLE object that the variable already holds. It is connected to the new object instead of
    // making another instance.
    OB_OBJECT* instance = nullptr;
    OB_CLASS_KEY declared = OB_NO_CLASS_KEY;

    bool takes(COB_THIS* ctx, OB_CLASS_KEY type) const {
        return declared == OB_NO_CLASS_KEY || ob_is_class_descendant(ctx, declared, type, nullptr);
    }
};

// The reference is registered under the address of out->instance. Whoever moves the node elsewhere
// has to move the registration too, as KXOLE_MakeReferenceArgument does.
int32_t put_instance(COB_THIS* ctx, OB_OBJECT* instance, uint16_t type, OBDATA* out) {
    *out = ob_node(instance, OB_NEW_POINTER, type);
    ob_insert_instance_ref(ctx, instance, &out->instance);
    return 0;
}

// An automation object that stands for an instance of this runtime is turned back into that
// instance. Anything else is held by an oleobject, either the target's own or a new one. A null
// interface, or one without IDispatch, gives a null object and no error.
int32_t put_object(COB_THIS* ctx, const ComVariant& value, const ObjectTarget& target, OBDATA* out) {
    *out = null_of(classes::korvobject);
    const Counted<IDispatch> object =
        value.type == VT_DISPATCH ? Counted(value.dispatch) : com_query<IDispatch>(value.unknown);
    if (!object)
        return 0;
    const auto own = com_query<KXOLEINBOUND>(object.get());
    OB_OBJECT* instance = own && own->BelongsToRuntime(ctx) ? own->GetInstance() : nullptr;
    // An own instance of a class that the target does not take is not refused yet. It goes on like
    // a foreign object and may still end up in an oleobject.
    if (instance && target.takes(ctx, ob_get_obinst_class_hndl(ctx, instance)))
        return put_instance(ctx, instance, classes::korvobject, out);

    instance = target.instance;
    if (!KXROI_DispatcherOfInstance(ctx, instance)) {
        // The class is checked before the instance is made, so a refusal leaves nothing to clean
        // up.
        if (!target.takes(ctx, ob_class_key(ctx->sys_group_id, classes::oleobject)))
            return roi::not_coercible;
        if (!ob_instantiate_system_object(ctx, classes::oleobject, &instance))
            return roi::no_memory;
    }
    put_instance(ctx, instance, classes::oleobject, out);
    const Counted dispatcher(KXROI_DispatcherOfInstance(ctx, instance));
    // A dispatcher with a control keeps its connection, and one that already has this very object
    // is not connected again.
    if (dispatcher && !dispatcher->GetControl() && dispatcher->GetIDispatch() != object.get())
        dispatcher->Assign(object.get());
    return 0;
}

// --- Arrays ------------------------------------------------------------------------------------------------

int32_t put_blob(COB_THIS* ctx, ComArray* array, OBDATA* out) {
    // Both callers admit arrays of one-byte elements alone, so the number of elements is also the
    // number of bytes. The lock has to last until the bytes have been read.
    const FnNewBlob made =
        fn_new_blob(ctx, {static_cast<char*>(com_array_lock(array)), com_array_count(array)});
    com_array_unlock(array);
    return put_block(made.blob, OB_BINARY, out);
}

// It takes the new array over. OLE objects in the one that it replaces are used again.
int32_t put_array(COB_THIS* ctx, ComArray* from, OB_NARRAY* to, const OB_NARRAY* before, OBDATA* out) {
    if (!to)
        return roi::script_array_not_made;
    // An element can be an array itself and lead back here through KXOLE_CoerceVTypeToKXType. The
    // level ends that recursion before it gets too deep.
    const NestingLevel level;
    const uint16_t group = ob_key_group(to->element_type);
    // A dynamic array takes all the elements. A bounded one takes as many as it has room for: of 5
    // elements, 3 go into an array of 3, while 2 elements leave its last one as it was made.
    const size_t count = to->kind == OB_NARRAY_DYNAMIC ? com_array_count(from)
                                                       : std::min<size_t>(com_array_count(from), to->used());
    OBDATA made = ob_node(to, OB_NEW_ARRAY, ob_key_type(to->element_type));
    int32_t code = level.is_too_deep() ? roi::script_array_not_made : 0;
    for (uint32_t position = 0; !code && position < count; ++position) {
        OBDATA* element = ot_array_index(ctx, to, position);
        if (!element) {
            code = roi::script_array_not_made;
            break;
        }
        // The element of the replaced array serves as the model, as it may hold an object to use
        // again. Past the end of that array, the new element itself tells the type.
        const OBDATA like =
            before && position < before->used() ? *ob_narray_cell(before, position) : *element;
        OBDATA value;
        code = KXOLE_CoerceVTypeToKXType(ctx, com_array_element(from, position), like, group, &value);
        if (!code && !ot_set_lvalue(ctx, group, element, &value, false))
            code = roi::not_coercible;
        rtDataFree(ctx, &value);
    }
    // A failure frees the array with the elements stored so far. out is not touched and keeps what
    // the caller put there.
    if (code)
        ot_free_array(ctx, &made);
    else
        *out = made;
    return code;
}

// It has room for every value of the elements.
uint16_t element_type_for(uint16_t variant_type) {
    // clang-format off
    switch (variant_type) {
    case VT_INT: return OB_LONG;
    case VT_UINT: return OB_ULONG;
    case VT_CY: return OB_DOUBLE;
    // A VT_UI8 of 9223372036854775808 is one more than a signed 64-bit number can hold, so these
    // elements need a decimal.
    case VT_UI8: case VT_DECIMAL: return OB_DEC;
    case VT_UNKNOWN: return classes::oleobject;
    default: return KXOLE_VarTypeToKXType(variant_type);
    }
    // clang-format on
}

// One without elements has to be unbounded.
int32_t put_new_array(COB_THIS* ctx, ComArray* array, OBDATA* out) {
    const uint16_t type = element_type_for(com_array_type(array));
    const OB_CLASS_KEY key = ob_class_key(ob_names_class(type) ? ctx->sys_group_id : OB_NO_GROUP, type);
    const uint16_t flags = ot_type_node_flags(ctx, key);
    const auto count = static_cast<uint32_t>(com_array_count(array));
    std::vector<OB_BOUNDS> bounds;
    // The upper bound is inclusive: a lower bound of 1 and 3 elements give 1 to 3. The sum is made
    // in 64 bits because the count is unsigned and the lower bound may be negative.
    for (const ComBounds& each : com_array_bounds(array))
        bounds.push_back({each.low, static_cast<int32_t>(int64_t{each.low} + each.count - 1)});
    // With a count of 0 and a lower bound of 0 the upper bound would be -1, so an empty array is
    // made without bounds.
    OB_NARRAY* made =
        count ? ot_array_create_bounded(ctx, count, key, flags, com_array_dimensions(array), bounds.data())
              : ot_array_create_unbounded(ctx, key, flags);
    return put_array(ctx, array, made, nullptr, out);
}

// The new array has the element type and bounds of the variable, not those of the variant.
// Elements go over by position: with a variable of 1 to 3, the variant's element 0 becomes element
// 1.
int32_t put_array_like(COB_THIS* ctx, ComArray* array, const OB_NARRAY& before, OBDATA* out) {
    const bool is_bounded = before.kind != OB_NARRAY_DYNAMIC;
    // An empty variant array fits whatever its dimensions are. A dynamic variable counts as having
    // one dimension.
    if (com_array_count(array) && com_array_dimensions(array) != (is_bounded ? before.dimensions : 1u))
        return roi::other_dimensions;
    // The variable may have been null, but its new array is not.
    const uint16_t flags = before.flags & ~OB_NULL;
    OB_NARRAY* made =
        is_bounded ? ot_array_create_bounded(ctx, ob_count_elements(before.dimensions, before.bounds()),
                                             before.element_type, flags, before.dimensions, before.bounds())
                   : ot_array_create_unbounded(ctx, before.element_type, flags);
    return put_array(ctx, array, made, &before, out);
}

// Unsigned variables and decimals go out as a narrower type, and take their whole range from any other.
uint16_t type_to_take(COB_THIS* ctx, const OBDATA& variable, uint16_t given) {
    const uint16_t type = KXOLE_ObDataVarType(ctx, variable);
    // No conversion is needed where the types agree. VT_ERROR passes for VT_I4 because
    // KXOLE_ConvertVariantValue reads both from the same 32 bits.
    if (given == type || (given == VT_ERROR && type == VT_I4))
        return given;
    // The number 40000 fits VT_UI2 but not VT_I2, so an OB_UINT variable asks for the unsigned
    // type.
    switch (variable.type) {
    case OB_UINT: return VT_UI2;
    case OB_ULONG: return VT_UI4;
    case OB_DEC: return VT_DECIMAL;
    default: return type;
    }
}

} // namespace

// The variant's type alone decides the type of the result. A type without a case below, such as
// VT_EMPTY or VT_NULL, succeeds and leaves the null oleobject that is set first.
int32_t KXOLE_ConvertVariantValue(COB_THIS* ctx, const ComVariant& variant, OBDATA* out, bool as_blob) {
    *out = null_of(classes::oleobject);
    const ComVariant value = com_variant_value(variant);
    if (is_array(value)) {
        const bool are_bytes = com_type_size(com_array_type(value.array)) == 1;
        return as_blob && are_bytes ? put_blob(ctx, value.array, out) : put_new_array(ctx, value.array, out);
    }
    // clang-format off
    switch (value.type) {
    case VT_I1: return put_word(static_cast<uint16_t>(value.i1), OB_NEW_WORD, OB_CHAR, out);
    case VT_UI1: return put_word(value.ui1, OB_NEW_WORD, OB_BYTE, out);
    // The 16 bits are taken over unchanged: a VT_UI2 of 40000 reads as -25536 in an OB_INT. A
    // caller that wants the unsigned number calls KXOLE_KeepUnsigned afterwards.
    case VT_I2: case VT_UI2: return put_word(value.ui2, OB_NEW_WORD, OB_INT, out);
    case VT_I4: case VT_UI4: case VT_INT: case VT_UINT: case VT_ERROR:
        return put_word(value.ui4, OB_NEW_LONG, OB_LONG, out);
    // True is -1 in a VT_BOOL and becomes 1.
    case VT_BOOL: return put_word(value.i2 != 0, OB_NEW_WORD, OB_BOOL, out);
    // The bits of the float are passed on, without turning it into a whole number.
    case VT_R4: return put_word(value.ui4, OB_NEW_REAL, OB_FLOAT, out);
    case VT_R8: return put_block(ob_dup_double(ctx, &value.r8), OB_DOUBLE, out);
    case VT_CY: {
        ComVariant real;
        std::ignore = com_variant_change(&real, value, VT_R8);
        return KXOLE_ConvertVariantValue(ctx, real, out);
    }
    // Read as signed, a number above 9223372036854775807 is negative. It becomes a decimal, and
    // smaller ones fit a longlong.
    case VT_UI8:
        if (value.i8 < 0)
            return put_decimal(ctx, shr_dec_from_ulonglong(value.ui8), out);
        [[fallthrough]];
    case VT_I8: return put_block(ob_dup_longlong(ctx, &value.i8), OB_LONGLONG, out);
    case VT_DECIMAL: return put_decimal(ctx, com_decimal_of(value), out);
    case VT_DATE: return put_moment(ctx, value.r8, OB_DATETIME, out);
    // A null text is an empty one by the rules of BSTR, so it does not become a null string.
    case VT_BSTR: return put_block(ob_dup_string(ctx, value.text ? value.text : u""), OB_STRING, out);
    case VT_DISPATCH: case VT_UNKNOWN: return put_object(ctx, value, {}, out);
    default: return 0;
    }
    // clang-format on
}

// This changes the type and no bits, so it has to follow a conversion from the same variant. Pairs
// other than VT_UI2 with OB_INT, and VT_UI4 or VT_UINT with OB_LONG, stay as they are.
void KXOLE_KeepUnsigned(const ComVariant& variant, OBDATA* made) {
    const uint16_t given = com_variant_value(variant).type;
    const bool is_long = made->type == OB_LONG && (given == VT_UI4 || given == VT_UINT);
    if (!is_long && (made->type != OB_INT || given != VT_UI2))
        return;
    made->type = is_long ? OB_ULONG : OB_UINT;
    // A packet carries the type in its node, in itself and in its cell, and the three have to
    // agree.
    if (made->is_packet())
        made->packet->type = made->packet->cell->type = made->type;
}

// The value is converted for the given variable, which is read but not changed: the caller assigns
// the result. The order of the cases matters, since arrays, objects and blobs must be dealt with
// before the conversion of plain values at the end.
int32_t KXOLE_CoerceVTypeToKXType(COB_THIS* ctx, const ComVariant& variant, const OBDATA& variable,
                                  uint16_t group, OBDATA* out) {
    *out = null_of(classes::oleobject);
    const ComVariant value = com_variant_value(variant);
    const bool is_any = ot_is_any(&variable);
    if (is_array(value) && variable.is_array() && variable.array) {
        const int32_t code = put_array_like(ctx, value.array, *variable.array, out);
        // An ANY that holds an array is not bound to its shape. If no array like it can be made,
        // the value is converted freely below, while a declared array reports the error.
        if (!code || !is_any)
            return code;
    }
    if (is_interface(value) && variable.is_object())
        return put_object(ctx, value,
                          {variable.instance, is_any ? OB_NO_CLASS_KEY : ob_class_key(group, variable.type)},
                          out);
    const bool is_blob = variable.type == OB_BINARY && !variable.is_array();
    if (is_any) {
        const int32_t code = KXOLE_ConvertVariantValue(ctx, value, out, is_blob);
        KXOLE_KeepUnsigned(value, out);
        return code;
    }

    if (is_blob && is_array(value) && com_type_size(com_array_type(value.array)) == 1)
        return put_blob(ctx, value.array, out);
    // Nothing else turns into a blob, an array or an object. An empty or null variant is accepted
    // and leaves the null from the start in out.
    if (is_blob || variable.is_array() || variable.is_object())
        return value.type == VT_EMPTY || value.type == VT_NULL ? 0 : roi::not_coercible;
    // A text gives its first character, and an empty one gives the character zero. The general
    // conversion would try to read the text as a number.
    if (variable.type == OB_CHAR && value.type == VT_BSTR)
        return put_word(com_text_length(value.text) ? value.text[0] : u'\0', OB_NEW_WORD, OB_CHAR, out);
    const uint16_t type = type_to_take(ctx, variable, value.type);
    ComValue changed;
    // VT_NULL as the type means that the variable's type has no counterpart among the variants.
    if (type == VT_NULL || (type != value.type && com_variant_change(&changed, value, type) < 0))
        return roi::not_coercible;
    const ComVariant& taken = type == value.type ? value : changed;
    // The variable's own type is passed for a moment, because KXOLE_ConvertVariantValue makes an
    // OB_DATETIME of every VT_DATE.
    return type == VT_DATE ? put_moment(ctx, taken.r8, variable.type, out)
                           : KXOLE_ConvertVariantValue(ctx, taken, out);
}
