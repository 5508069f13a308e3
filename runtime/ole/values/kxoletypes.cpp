// Which types of variants and of scripts stand for each other.
#include "classes/queries/obclassinfo.h"
#include "core/context/objapi.h"
#include "numbers/classes.h"
#include "ole/values/kxoleut.h"

// The table is not a round trip: VT_UI4 gives OB_ULONG, which KXOLE_KXTypeToVarType sends out as
// VT_I4. Array and reference bits are not masked here, so a type that still carries VT_ARRAY or
// VT_BYREF ends as OB_VOID. Strip them first, as KXOLE_TypeDescToKXType does.
uint16_t KXOLE_VarTypeToKXType(uint16_t variant_type) {
    // clang-format off
    switch (variant_type) {
    case VT_EMPTY: case VT_NULL: case VT_VARIANT: return OB_ANY;
    case VT_I2: case VT_INT: return OB_INT;
    case VT_I4: case VT_ERROR: return OB_LONG;
    case VT_R4: return OB_FLOAT;
    case VT_R8: return OB_DOUBLE;
    case VT_DATE: return OB_DATETIME;
    case VT_BSTR: case VT_LPSTR: case VT_LPWSTR: return OB_STRING;
    case VT_DISPATCH: return classes::oleobject;
    case VT_BOOL: case VT_BLOB_OBJECT: return OB_BOOL;
    case VT_I1: return OB_CHAR;
    case VT_UI1: return OB_BYTE;
    case VT_UI2: case VT_UINT: return OB_UINT;
    case VT_UI4: case VT_UI8: return OB_ULONG;
    case VT_I8: return OB_LONGLONG;
    case VT_BLOB: return OB_BINARY;
    case VT_STREAM: case VT_STREAMED_OBJECT: return classes::olestream;
    case VT_STORAGE: case VT_STORED_OBJECT: return classes::olestorage;
    default: return OB_VOID;
    }
    // clang-format on
}

uint16_t KXOLE_KXTypeToVarType(uint16_t type) {
    // clang-format off
    switch (type) {
    // An unsigned number keeps its bits but not its meaning: 40000 in an OB_UINT reads as -25536
    // in a VT_I2.
    case OB_INT: case OB_UINT: return VT_I2;
    case OB_LONG: case OB_ULONG: return VT_I4;
    case OB_FLOAT: return VT_R4;
    case OB_DOUBLE: case OB_DEC: return VT_R8;
    case OB_STRING: return VT_BSTR;
    case OB_BOOL: return VT_BOOL;
    case OB_ANY: return VT_VARIANT;
    case OB_BINARY: case OB_BYTE: return VT_UI1;
    case OB_DATE: case OB_TIME: case OB_DATETIME: return VT_DATE;
    case OB_CHAR: return VT_I1;
    case OB_LONGLONG: return VT_I8;
    // Just these system classes are known. A class that descends from one has to be resolved to it
    // before the call, or it ends as VT_NULL.
    case classes::oleobject: case classes::oletxnobject:
    case classes::resultset: case classes::adoresultset: return VT_DISPATCH;
    case classes::olestorage: return VT_STORAGE;
    case classes::olestream: return VT_STREAM;
    default: return VT_NULL;
    }
    // clang-format on
}

uint16_t KXOLE_ObDataVarType(COB_THIS* ctx, const OBDATA& value) {
    if (!ob_names_class(value.type))
        return KXOLE_KXTypeToVarType(value.type);
    // A class type on a value that is no object marks an enumerated one, which travels as a 16-bit
    // number.
    if (!value.is_object())
        return VT_I2;
    // A missing instance counts as an object of no value, and testing it first keeps the class
    // query from getting null. A stream's instance maps to VT_STREAM, not VT_DISPATCH, and so ends
    // as VT_NULL.
    const bool is_dispatched =
        !value.instance ||
        KXOLE_KXTypeToVarType(ob_get_obinst_system_class(ctx, value.instance)) == VT_DISPATCH;
    return is_dispatched ? VT_DISPATCH : VT_NULL;
}

uint16_t KXOLE_DeclaredVarType(COB_THIS* ctx, uint16_t group, uint16_t type) {
    // Enumerations are sorted out before the system class is looked up, so that they go as numbers
    // like those in KXOLE_ObDataVarType.
    if (ob_names_class(type) && ob_is_class_enum(ctx, ob_class_key(group, type)))
        return VT_I2;
    return KXOLE_KXTypeToVarType(ob_get_system_class(ctx, group, type));
}

bool KXOLE_IsEnumerated(const OBDATA& declared) {
    return ob_names_class(declared.type) && !declared.is_object() && !declared.is_array();
}

KXOLE_DECLARED_TYPE KXOLE_TypeDescToKXType(const ComType& description) {
    constexpr int MOST_STEPS = 32; // More are taken for a ring of aliases.
    KXOLE_DECLARED_TYPE found;
    const ComType* at = &description;
    // Each step peels off one pointer or alias. A pointer to an alias of an enumeration takes
    // three: the first sets is_reference, the second follows the alias, the third gives OB_INT. If
    // the chain breaks off or the steps run out, the type stays OB_VOID but the flags found so far
    // are kept.
    for (int step = 0; at && step < MOST_STEPS; ++step) {
        const uint16_t base = at->type & VT_TYPEMASK;
        found.is_reference |= at->type & VT_BYREF || base == VT_PTR;
        found.is_array |= (at->type & VT_ARRAY) != 0;
        // TKIND_MODULE serves here as the mark for "no user-defined type", which sends plain types
        // to the table below.
        const ComTypeKind kind = base == VT_USERDEFINED && at->ref ? at->ref->kind : TKIND_MODULE;
        if (base == VT_PTR || kind == TKIND_ALIAS) {
            at = base == VT_PTR ? at->to : &at->ref->alias();
            continue;
        }
        found.type = kind == TKIND_MODULE || kind == TKIND_UNION ? KXOLE_VarTypeToKXType(base)
                     : kind == TKIND_ENUM                        ? uint16_t{OB_INT}
                                                                 : uint16_t{classes::oleobject};
        break;
    }
    return found;
}

// --- Dates -------------------------------------------------------------------------------------------------

static ShrDateTime date_of(const ShrDateTime& moment) {
    return shr_datetime_set(moment.year(), moment.month(), moment.day, 0, 0, 0, 0);
}

static ShrDateTime time_on(int32_t year, uint32_t month, uint32_t day, const ShrDateTime& moment) {
    return shr_datetime_set(year, month, day, moment.hour, moment.minute, moment.second, moment.microsecond);
}

std::optional<ShrDateTime> KXOLE_DateToDateTime(double date, uint16_t type) {
    const std::optional<ShrDateTime> moment = com_date_to_moment(date);
    if (!moment || type == OB_DATETIME)
        return moment;
    return type == OB_DATE ? date_of(*moment) : time_on(0, 0, 0, *moment);
}

std::optional<double> KXOLE_DateTimeToDate(ShrDateTime moment, uint16_t type) {
    if (type != OB_DATETIME)
        moment = type == OB_DATE ? date_of(moment) : time_on(1899, 12, 30, moment);
    return com_date_from_moment(moment);
}
