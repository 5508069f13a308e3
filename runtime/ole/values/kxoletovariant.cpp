// Script values as variants.
#include "core/arrays/obarray.h"
#include "core/values/otnesting.h"
#include "engine/calls/fncall.h"
#include "ole/client/kxroidsp.h"
#include "ole/results/kxado.h"
#include "ole/values/kxoleut.h"

#include <algorithm>

namespace {

// An empty blob becomes an array with no elements, not a null.
int32_t put_blob(FnBytes bytes, ComVariant* out) {
    const ComBounds bounds[] = {{static_cast<uint32_t>(bytes.size()), 0}};
    ComArray* array = com_array_make(VT_UI1, bounds);
    if (!array)
        return roi::not_expressible;
    bytes.copy(static_cast<char*>(com_array_lock(array)), bytes.size());
    com_array_unlock(array);
    *out = com_variant(array);
    return 0;
}

// An instance with a dispatcher goes out as the object it is connected to. One that holds a result
// set goes out as a recordset, and others are wrapped by the session. Without a session, those
// others become VT_NULL, which is no error.
int32_t put_object(COB_THIS* ctx, const OBDATA& value, ComVariant* out, KXOLESESSION* session) {
    Counted<IDispatch> object;
    if (const Counted dispatcher(KXROI_DispatcherOfInstance(ctx, value.instance)); dispatcher) {
        object = dispatcher->Connection();
    } else if (KXOLE_ObDataVarType(ctx, value) == VT_DISPATCH) {
        // An instance without a result set leaves the object null, and a null interface goes out.
        if (kx_get_result_set(ctx, value.instance) &&
            KXADO_GetObInstRecordsetDispatch(ctx, value.instance, object.receive()) < 0)
            return roi::not_expressible;
    } else if (session) {
        object = session->WrapInstance(value.instance);
    } else {
        out->type = VT_NULL;
        return 0;
    }
    *out = com_variant(object.get());
    return 0;
}

ComVariant whole_number(ComVariant made, uint16_t type) {
    made.type = KXOLE_WholeVarType(made.type, type);
    return made;
}

// An unsigned number is first offered under its unsigned type. An OB_UINT of 40000 is made as a
// VT_I2 of -25536; offered as VT_UI2 it reaches a VT_I4 place as 40000. If the place refuses that,
// the signed form is stored. A VT_VARIANT place shows the type to the caller, so it gets the value
// as made.
int32_t store(const ComVariant& reference, const ComVariant& made, uint16_t type) {
    const ComVariant number = whole_number(made, type);
    const bool is_other = reference.type != (VT_BYREF | VT_VARIANT) && number.type != made.type;
    return is_other && com_variant_store(reference, number) >= 0 ? S_OK : com_variant_store(reference, made);
}

// --- Arrays ------------------------------------------------------------------------------------------------

// A null element of a type that has no such value is left zero.
int32_t fill(COB_THIS* ctx, const OB_NARRAY& from, ComArray* to, KXOLESESSION* session, bool keeps_unsigned) {
    // Elements that are arrays come back here through KXOLE_ObDataToVariant, and the level limits
    // how deep that goes.
    const NestingLevel level;
    if (level.is_too_deep())
        return roi::not_expressible;
    for (uint32_t position = 0; position < from.used() && position < com_array_count(to); ++position) {
        ComValue value;
        const OBDATA* cell = ob_narray_cell(&from, position);
        if (const int32_t code = KXOLE_ObDataToVariant(ctx, cell, &value, session, keeps_unsigned))
            return code;
        const ComVariant element = com_array_element(to, position);
        // An array of variants takes the value over, hence the release. Elsewhere the content is
        // stored in the element and value frees its own copy.
        if (com_array_type(to) == VT_VARIANT)
            *element.variant = value.release();
        else if (value.type != VT_NULL && store(element, value, cell->type) < 0)
            return roi::not_expressible;
    }
    return 0;
}

bool is_beyond_ascii(const OB_NARRAY& characters) {
    for (uint32_t position = 0; position < characters.used(); ++position) {
        // A character above 127 leaves KXOLE_ObDataToVariant as a text, which does not belong in
        // an array of VT_I1.
        if (ob_narray_cell(&characters, position)->value > INT8_MAX)
            return true;
    }
    return false;
}

// A session makes automation objects of instances. What has no array of its own goes in variants: blobs, and
// characters beyond ASCII.
uint16_t element_type_of(COB_THIS* ctx, const OB_NARRAY& array, const KXOLESESSION* session,
                         bool keeps_unsigned) {
    // The first element speaks for the whole array: if it has a dispatcher, the elements go out as
    // VT_DISPATCH.
    const OBDATA* first = array.used() ? ob_narray_cell(&array, 0) : nullptr;
    if (first && first->is_object() && KXROI_DispatcherOfInstance(ctx, first->instance))
        return VT_DISPATCH;
    const uint16_t declared = ob_key_type(array.element_type);
    if (declared == OB_BINARY || (declared == OB_CHAR && is_beyond_ascii(array)))
        return VT_VARIANT;
    const uint16_t type = KXOLE_DeclaredVarType(ctx, ob_key_group(array.element_type), declared);
    // Without a session put_object has nothing to wrap such instances with, so the type stays
    // VT_NULL.
    if (session && type == VT_NULL && ob_names_class(declared))
        return VT_DISPATCH;
    return keeps_unsigned ? KXOLE_WholeVarType(type, declared) : type;
}

// An array that it is to replace lends it the type and, as far as they fit, the lower bounds.
int32_t put_array(COB_THIS* ctx, const OB_NARRAY& array, ComVariant* out, KXOLESESSION* session,
                  bool keeps_unsigned, const ComArray* model = nullptr) {
    std::vector<ComBounds> bounds;
    if (array.kind == OB_NARRAY_DYNAMIC) {
        bounds.push_back({array.used(), 0});
    } else {
        // Bounds of 1 to 3 give 3 - 1 + 1 = 3 elements, counted from 0 on the other side. The
        // difference is taken in 64 bits, as it can exceed 32.
        for (const OB_BOUNDS& each : std::span(array.bounds(), array.dimensions))
            bounds.push_back({static_cast<uint32_t>(int64_t{each.upper} - each.lower + 1), 0});
    }
    // Dimensions that the model does not have keep the lower bound 0.
    for (size_t at = 0; model && at < bounds.size() && at < com_array_dimensions(model); ++at)
        bounds[at].low = com_array_bounds(model)[at].low;
    ComValue made(com_variant(com_array_make(
        model ? com_array_type(model) : element_type_of(ctx, array, session, keeps_unsigned), bounds)));
    // An array that could not be made shows as VT_EMPTY here. After a failure in fill, made frees
    // the array and out is left alone.
    const int32_t code =
        made.type == VT_EMPTY ? roi::array_not_made : fill(ctx, array, made.array, session, keeps_unsigned);
    if (!code)
        *out = made.release();
    return code;
}

// Only a variant can hold a null. Any other place gets no object, no elements, zero or an empty text for it.
ComVariant empty_for(uint16_t type) {
    constexpr ComBounds NONE[] = {{0, 0}};
    if (type & VT_ARRAY)
        return com_variant(com_array_make(type & ~VT_ARRAY, NONE));
    // An empty variant becomes zero or an empty text when it is stored in a place of such a type.
    return type == VT_DISPATCH || type == VT_UNKNOWN ? com_variant(static_cast<IDispatch*>(nullptr))
                                                     : ComVariant();
}

// The caller may keep the address of its array, or have it locked: so one of the same shape stays.
bool exchange_elements(ComArray* a, ComArray* b) {
    // The lower bounds have to agree as well as the counts. The element types already do, because
    // put_array took the type from the array that is to be replaced.
    if (!std::ranges::equal(com_array_bounds(a), com_array_bounds(b)))
        return false;
    auto* bytes = static_cast<std::byte*>(com_array_lock(a));
    // Swapping the bytes gives each text or object exactly one owner at all times. The caller's
    // old elements end up in the new array and are freed with it.
    std::swap_ranges(bytes, bytes + com_array_count(a) * com_type_size(com_array_type(a)),
                     static_cast<std::byte*>(com_array_lock(b)));
    com_array_unlock(a);
    com_array_unlock(b);
    return true;
}

} // namespace

uint16_t KXOLE_WholeVarType(uint16_t made, uint16_t type) {
    // The width stays the same and the sign alone changes: VT_I2 to VT_UI2, VT_I4 to VT_UI4. Other
    // pairs return the type as made.
    return type == OB_UINT && made == VT_I2 ? VT_UI2 : type == OB_ULONG && made == VT_I4 ? VT_UI4 : made;
}

// The script type decides the variant's type. The caller owns what is left in out. Without a
// session, an instance that has no automation object of its own becomes VT_NULL.
int32_t KXOLE_ObDataToVariant(COB_THIS* ctx, const OBDATA* given, ComVariant* out, KXOLESESSION* session,
                              bool keeps_unsigned) {
    *out = {};
    // This looks through a packet, so that cell is the value itself from here on.
    const FnValue value(ctx, given);
    const OBDATA& cell = value.cell();
    if (value.is_null() || (cell.is_array() && !cell.array)) {
        out->type = VT_NULL;
        return 0;
    }
    if (cell.is_array())
        return put_array(ctx, *cell.array, out, session, keeps_unsigned);
    if (cell.is_object())
        return put_object(ctx, cell, out, session);
    if (cell.type == OB_BINARY)
        return put_blob(value.as<FnBytes>(), out);

    switch (const uint16_t type = KXOLE_ObDataVarType(ctx, cell)) {
    case VT_UI1: *out = {.type = type, .ui8 = cell.value}; break;
    // A character up to 127 fits the signed byte. One such as 228 would turn negative, so it goes
    // out as a text of one character.
    case VT_I1: // The byte is signed.
        if (cell.value <= INT8_MAX)
            *out = {.type = type, .ui8 = cell.value};
        else
            *out = com_variant(std::u16string(1, static_cast<char16_t>(cell.value)));
        break;
    case VT_I2: *out = {.type = type, .ui8 = static_cast<uint16_t>(cell.value)}; break;
    case VT_I4:
    case VT_R4: *out = {.type = type, .ui8 = static_cast<uint32_t>(cell.value)}; break;
    case VT_I8: *out = {.type = type, .i8 = value.as<int64_t>()}; break;
    case VT_R8: *out = com_variant(value.as<double>()); break;
    case VT_BOOL: *out = com_variant_bool(value.as<bool>()); break;
    // The type is missing if the text could not be allocated, and that is how the failure is
    // noticed.
    case VT_BSTR: *out = com_variant(value.as<FnText>()); return out->type == type ? 0 : roi::no_memory;
    case VT_DATE: {
        const std::optional<double> date = KXOLE_DateTimeToDate(value.as<ShrDateTime>(), cell.type);
        if (!date)
            return roi::not_expressible;
        *out = {.type = type, .r8 = *date};
        break;
    }
    case VT_VARIANT: break; // An ANY that has never had a value is empty.
    // A type without a counterpart is an error if it has a value. A void or a zero cell goes out
    // as VT_NULL.
    default: out->type = VT_NULL; return cell.value && cell.type != OB_VOID ? roi::not_expressible : 0;
    }
    if (keeps_unsigned)
        *out = whole_number(*out, cell.type);
    return 0;
}

// The value is converted to the parameter's type where that is possible, and passing tells the
// caller how to hand it over. Errors and nulls leave early with KXOLE_PASSING::Value.
int32_t KXOLE_ObDataToTypedVariant(COB_THIS* ctx, const OBDATA* value, ComVariant* out,
                                   KXOLE_PARAMETER parameter, KXOLE_PASSING* passing) {
    *passing = KXOLE_PASSING::Value;
    if (const int32_t code = KXOLE_ObDataToVariant(ctx, value, out, nullptr, parameter.keeps_unsigned);
        code || out->type == VT_NULL)
        return code;
    const bool is_changed = out->type != parameter.type && parameter.type != VT_VARIANT;
    // A character above 127 has become a text and is turned back into its byte here: 228 as a text
    // gives the byte 228. The temporary owner frees the text after its first character has been
    // read.
    if (out->type == VT_BSTR && (parameter.type == VT_UI1 || parameter.type == VT_I1))
        *out = {.type = parameter.type, .ui8 = static_cast<uint8_t>(*ComOwnedText(out->text).get())};
    else if (is_changed && com_type_size(parameter.type)) {
        // The conversion starts from the unsigned reading, so that an OB_UINT of 40000 does not
        // arrive as -25536. If that fails, the signed one is tried. If both fail, the type remains
        // and is_converted is false below.
        const ComVariant number = whole_number(*out, FnValue(ctx, value).type());
        if (com_variant_change(out, number, parameter.type) < 0)
            std::ignore = com_variant_change(out, *out, parameter.type);
    }

    const bool is_converted = is_changed && out->type == parameter.type;
    // A packet goes by reference even to a parameter by value, unless the value was converted to
    // the parameter's type and so no longer matches the variable's.
    if (parameter.is_reference || (value->is_packet() && !is_converted)) {
        // A character may come back as a text, and one that travels as a text as a number.
        const bool is_open =
            out->type == VT_EMPTY ||
            (value->type == OB_CHAR && (out->type == VT_BSTR || parameter.type == VT_VARIANT)) ||
            (parameter.is_reference && parameter.type == VT_VARIANT);
        *passing = is_open ? KXOLE_PASSING::VariantReference : KXOLE_PASSING::Reference;
    }
    return 0;
}

// The value is written through the caller's reference. An array keeps its place in memory if its
// shape is unchanged, and is otherwise replaced by a new one of the same element type.
int32_t KXOLE_StoreObDataInVariant(COB_THIS* ctx, const OBDATA& value, const ComVariant& reference,
                                   KXOLESESSION* session, bool keeps_unsigned) {
    const ComVariant before = com_variant_value(reference);
    const bool are_arrays = before.type & VT_ARRAY && before.array && value.is_array() && value.array;
    ComValue made;
    if (const int32_t code = are_arrays
                                 ? put_array(ctx, *value.array, &made, session, keeps_unsigned, before.array)
                                 : KXOLE_ObDataToVariant(ctx, &value, &made, session, keeps_unsigned))
        return code;
    // After the exchange the caller's array holds the new elements, and made frees the old ones.
    if (are_arrays && exchange_elements(before.array, made.array))
        return 0;
    int32_t result = store(reference, made, value.type);
    // A place of a fixed type may refuse a null. It then gets the empty value of the type that it
    // held before.
    if (result < 0 && made.type == VT_NULL)
        result = com_variant_store(reference, ComValue(empty_for(before.type)));
    return result < 0 ? roi::not_coercible : 0;
}
