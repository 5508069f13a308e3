// Values, which carry one cell across the native interface, and arguments, which add a way of passing.
#include "classes/instances/obobjloc.h"
#include "core/context/obmemory.h"
#include "native/values/kxiruntime.h"
#include "numbers/classes.h"

#include <algorithm>
#include <limits>

namespace {

using Kind = KXIValueKind;

// A null Char reads as this number, and a null Real or Double as the next one. A value that isn't
// null can hold the same number, so only IsNull tells the two apart.
constexpr char16_t NULL_CHARACTER = 127;
constexpr double NULL_REAL = 1e37;

// Ties a kind of the interface to the type and flags that its cell has in the engine. Several
// kinds may share one type, so the order of the rows matters when the search goes by type.
struct ScalarKind {
    Kind kind;
    OB_VALUE_TYPE type;
    uint16_t flags;
    uint32_t null_word = 0; // A new value has this in its cell.
};

// A type reports the first kind that it has here.
constexpr ScalarKind SCALAR_KINDS[] = {
    {Kind::Char, OB_CHAR, OB_NEW_WORD, NULL_CHARACTER},
    {Kind::Byte, OB_BYTE, OB_NEW_WORD, UINT8_MAX},
    {Kind::Int, OB_INT, OB_NEW_WORD, UINT16_MAX},
    {Kind::UnsignedInt, OB_UINT, OB_NEW_WORD, UINT16_MAX},
    {Kind::Short, OB_INT, OB_NEW_WORD, INT16_MAX},
    {Kind::UnsignedShort, OB_UINT, OB_NEW_WORD, UINT16_MAX},
    {Kind::Long, OB_LONG, OB_NEW_LONG, INT32_MAX},
    {Kind::UnsignedLong, OB_ULONG, OB_NEW_LONG, UINT32_MAX},
    {Kind::LongLong, OB_LONGLONG, OB_NEW_POINTER},
    {Kind::Decimal, OB_DEC, ob_with_subkind(OB_NEW_POINTER, OB_DEC_NO_SCALE)},
    {Kind::Real, OB_FLOAT, OB_NEW_REAL, std::bit_cast<uint32_t>(static_cast<float>(NULL_REAL))},
    {Kind::Double, OB_DOUBLE, OB_NEW_POINTER},
    {Kind::Boolean, OB_BOOL, OB_NEW_WORD},
    {Kind::Date, OB_DATE, OB_NEW_POINTER},
    {Kind::Time, OB_TIME, OB_NEW_POINTER},
    {Kind::DateTime, OB_DATETIME, OB_NEW_POINTER},
    {Kind::String, OB_STRING, OB_NEW_POINTER},
    {Kind::Blob, OB_BINARY, OB_NEW_POINTER},
};

// The column is a pointer to a member, so one search serves both directions. The kind Short finds
// its own row, but its type OB_INT finds the row of Int, which stands first.
const ScalarKind* find_scalar(auto wanted, auto column) {
    const ScalarKind* found = std::ranges::find(SCALAR_KINDS, wanted, column);
    return found == std::end(SCALAR_KINDS) ? nullptr : found;
}

OBDATA null_cell(uint16_t type, uint16_t flags = OB_NEW_POINTER) {
    return ob_node(uint64_t{0}, flags | OB_NULL, type);
}

std::optional<OBDATA> new_cell(Kind kind) {
    // A Boolean starts as false, since its word is 0 and it gets no null flag. All other scalars
    // start as null.
    if (const ScalarKind* scalar = find_scalar(kind, &ScalarKind::kind))
        return ob_node(scalar->null_word, scalar->flags | (kind == Kind::Boolean ? 0 : OB_NULL),
                       scalar->type);
    switch (kind) {
    case Kind::Unknown:
    case Kind::Any: return null_cell(OB_ANY);
    case Kind::Object: return null_cell(classes::korvobject);
    case Kind::Array: return null_cell(OB_ANY, OB_NEW_ARRAY);
    // A kind that is neither in the table nor named above, such as Handle, has no cell to start
    // with, and CreateKXIValue refuses it.
    default: return std::nullopt;
    }
}

Kind kind_of(const OBDATA& node) {
    // The order of the tests matters: the type of an array is that of its elements, so an array of
    // OB_INT would otherwise be reported as Int.
    if (node.is_array())
        return Kind::Array;
    if (node.is_object())
        return Kind::Object;
    if (const ScalarKind* scalar = find_scalar(node.type, &ScalarKind::type))
        return scalar->kind;
    return node.type == OB_ANY ? Kind::Any : node.type == OB_HANDLE ? Kind::Handle : Kind::Unknown;
}

// Scripts rely on a date having no time of day, and on a time having no date.
ShrDateTime* copy_date(COB_THIS* ctx, const ShrDateTime* from) {
    // A date of 6 May with the time 13:45 is stored as 6 May, 00:00. The trimmed date is a local,
    // and the block that ob_dup_time makes from it in the context is what the cell gets.
    const ShrDateTime date = shr_datetime_set(from->year(), from->month(), from->day, 0, 0, 0, 0);
    return ob_dup_time(ctx, &date);
}
ShrDateTime* copy_time(COB_THIS* ctx, const ShrDateTime* from) {
    const ShrDateTime time =
        shr_datetime_set(0, 0, 0, from->hour, from->minute, from->second, from->microsecond);
    return ob_dup_time(ctx, &time);
}

// --- Values ------------------------------------------------------------------------------------------------

class KXIValueImpl final : public KXIObject<KXIValue, KXIValueRuntime> {
public:
    KXIValueImpl(const KXIRuntimeLink& link, const OBDATA& empty) : cell_(link, empty) {}

    template <class Interface>
    static KXRESULT copy(const OBDATA* source, uint16_t group, const KXIRuntimeLink& link, Interface** out) {
        // A new object has no reference yet, so this holder keeps it during the assignment and
        // destroys it if that fails. After a success kxi_give adds the caller's own reference.
        const Counted value(new KXIValueImpl(link, null_cell(OB_ANY)));
        return kxi_give(out, source && value->cell_.assign(*source, group) ? value.get() : nullptr);
    }

    KXRESULT IsNull(KXBOOL* out) override {
        // Once the runtime has ended there is no node, and this and the other readers of the cell
        // refuse.
        return node() ? kxi_put(out, node()->is_null()) : kxi_refuse(out);
    }
    KXRESULT SetToNull(uint16_t null) override;
    KXRESULT GetType(Kind* out) override { return node() ? kxi_put(out, kind_of(*node())) : kxi_refuse(out); }

    KXRESULT GetChar(char16_t* out) override { return get_integer<char16_t>(OB_CHAR, out, NULL_CHARACTER); }
    KXRESULT GetByte(uint8_t* out) override { return get_integer<uint8_t>(OB_BYTE, out); }
    // The cell keeps 16 bits, which are read with their sign: the word 0xFFFF gives -1. A null
    // value gives the largest number of the out-parameter's type, here 2147483647 and not 32767.
    KXRESULT GetInt(int32_t* out) override { return get_integer<int16_t>(OB_INT, out); }
    KXRESULT GetUnsignedInt(uint32_t* out) override { return get_integer<uint16_t>(OB_UINT, out); }
    KXRESULT GetShort(int16_t* out) override { return get_integer<int16_t>(OB_INT, out); }
    KXRESULT GetUnsignedShort(uint16_t* out) override { return get_integer<uint16_t>(OB_UINT, out); }
    KXRESULT GetLong(int32_t* out) override { return get_integer<int32_t>(OB_LONG, out); }
    KXRESULT GetUnsignedLong(uint32_t* out) override { return get_integer<uint32_t>(OB_ULONG, out); }
    KXRESULT GetLongLong(int64_t* out) override { return get_wide_number(OB_LONGLONG, out, INT64_MAX); }
    KXRESULT GetDecimal(KXIDecimal** out) override { return get_datum(OB_DEC, CreateKXIDecimalRuntime, out); }
    KXRESULT GetReal(float* out) override;
    KXRESULT GetDouble(double* out) override { return get_wide_number(OB_DOUBLE, out, NULL_REAL); }
    KXRESULT GetBoolean(int32_t* out) override;
    KXRESULT GetDate(KXIDate** out) override { return get_datum(OB_DATE, CreateKXIDateRuntime, out); }
    KXRESULT GetTime(KXITime** out) override { return get_datum(OB_TIME, CreateKXITimeRuntime, out); }
    KXRESULT GetDateTime(KXIDateTime** out) override {
        return get_datum(OB_DATETIME, CreateKXIDateTimeRuntime, out);
    }
    KXRESULT GetString(KXIString** out) override { return get_datum(OB_STRING, CreateKXIString, out); }
    KXRESULT GetBlob(KXIBlob** out) override { return get_datum(OB_BINARY, CreateKXIBlobRuntime, out); }
    KXRESULT GetObject(KXIInstance** out) override;
    KXRESULT GetArray(KXIArray** out) override;

    KXRESULT SetChar(char16_t value) override { return set_word(OB_CHAR, value); }
    KXRESULT SetByte(uint8_t value) override { return set_word(OB_BYTE, value); }
    // Only the low 16 bits are kept. So -1 is stored as 0xFFFF and reads back as -1, while 70000
    // is stored as 4464.
    KXRESULT SetInt(int32_t value) override { return set_word(OB_INT, static_cast<uint16_t>(value)); }
    KXRESULT SetUnsignedInt(uint32_t value) override {
        return set_word(OB_UINT, static_cast<uint16_t>(value));
    }
    KXRESULT SetShort(int16_t value) override { return SetInt(value); }
    KXRESULT SetUnsignedShort(uint16_t value) override { return SetUnsignedInt(value); }
    KXRESULT SetLong(int32_t value) override { return set_word(OB_LONG, static_cast<uint32_t>(value)); }
    KXRESULT SetUnsignedLong(uint32_t value) override { return set_word(OB_ULONG, value); }
    KXRESULT SetLongLong(uint32_t low, uint32_t high) override;
    KXRESULT SetDecimal(KXIDecimal* value) override {
        return set_datum<KXIDecimalRuntime>(OB_DEC, value, ob_dup_dec);
    }
    KXRESULT SetReal(float value) override { return set_word(OB_FLOAT, std::bit_cast<uint32_t>(value)); }
    KXRESULT SetDouble(double value) override {
        // A success is told by KXRESULT_TRUE here, as in SetLongLong, so a caller must not compare
        // the result with KXRESULT_OK alone.
        return set_copy(OB_DOUBLE, &value, ob_dup_double, KXRESULT_TRUE);
    }
    KXRESULT SetBoolean(int32_t value) override {
        // An Int value keeps its type and takes 0 or 1. A value of type OB_ANY becomes a Boolean.
        return set_word(is(OB_INT) ? OB_INT : OB_BOOL, value != 0);
    }
    KXRESULT SetDate(KXIDate* value) override { return set_datum<KXIDateRuntime>(OB_DATE, value, copy_date); }
    KXRESULT SetTime(KXITime* value) override { return set_datum<KXITimeRuntime>(OB_TIME, value, copy_time); }
    KXRESULT SetDateTime(KXIDateTime* value) override {
        return set_datum<KXIDateTimeRuntime>(OB_DATETIME, value, ob_dup_time);
    }
    KXRESULT SetString(KXIString* value) override {
        // A missing string object is a failure, but a string object without text makes the value
        // null.
        return value ? set_copy(OB_STRING, kxi_text_of(value), ob_dup_string) : KXRESULT_FAIL;
    }
    KXRESULT SetBlob(KXIBlob* value) override {
        return set_datum<KXIBlobRuntime>(OB_BINARY, value, ob_dup_blob);
    }
    KXRESULT SetObject(KXIInstance* value) override;
    KXRESULT SetArray(KXIArray* value) override;

    KXRESULT Assign(KXIValue* source) override;
    KXRESULT GetSession(KXISession** out) override { return kxi_give(out, cell_.link().session()); }
    KXRESULT Copy(KXIValue** out) override {
        // The copy has to read the class in the same group as this cell, so the group goes along
        // with the data.
        return copy(node(), node() ? node()->slot.group : uint16_t{OB_NO_GROUP}, cell_.link(), out);
    }
    KXRESULT GetData(OBDATA** out) override { return node() ? kxi_put(out, node()) : kxi_refuse(out); }

private:
    COB_THIS* context() const { return cell_.link().context(); }
    OBDATA* node() { return cell_.get(); }
    // Arrays are left out because their type is that of the elements. A reader of single values
    // would otherwise take the array's data for a number or a date.
    bool is(OB_VALUE_TYPE type) { return node() && !node()->is_array() && node()->type == type; }
    // A value of type OB_ANY takes on the type of the first thing set. After SetLong it is an
    // OB_LONG, and a SetInt then fails. A typed value never changes its type here.
    bool accepts(OB_VALUE_TYPE type) { return is(type) || is(OB_ANY); }

    // Objects of other implementations can be asked for their session, and so for their runtime.
    bool shares_runtime_with(auto* other) {
        // Two runtimes that have both ended would count as the same, since both contexts are null.
        // The callers therefore make sure first that this value still has its node.
        Counted<KXISession> session;
        return other->GetSession(session.receive()) >= 0 &&
               KXIRuntimeLink(session.get()).context() == context();
    }

    template <class Stored, class Out>
    KXRESULT get_integer(OB_VALUE_TYPE type, Out* out, Out null = std::numeric_limits<Out>::max()) {
        if (!is(type))
            return kxi_refuse(out);
        // The cast to the stored type comes first, as it picks the low bits of the word and their
        // sign; only then is the number widened to the type of the out-parameter.
        return kxi_put(out, node()->is_null() ? null : Out{static_cast<Stored>(node()->value)});
    }

    template <class Number>
    KXRESULT get_wide_number(OB_VALUE_TYPE type, Number* out, Number null) {
        if (!is(type))
            return kxi_refuse(out);
        // These numbers lie in a block behind the cell's pointer and not in its word. A value that
        // isn't null but has no block reads as 0.
        const auto* number = static_cast<const Number*>(node()->data);
        return kxi_put(out, node()->is_null() ? null : number ? *number : 0);
    }

    template <class Datum, class Made, class Interface>
    KXRESULT get_datum(OB_VALUE_TYPE type, KXRESULT (*create)(const Datum*, Made**), Interface** out) {
        Counted<Made> made;
        // With another type nothing is made, the query on null finds nothing, and kxi_give reports
        // the failure. A null value does reach the creator, as a null datum.
        if (is(type))
            create(node()->is_null() ? nullptr : static_cast<const Datum*>(node()->data), made.receive());
        // The creators may make the runtime companion, while the caller wants the public
        // interface, so the object is asked for it. The holder's own reference ends with this
        // method.
        return kxi_give(out, kxi_query<Interface>(made.get()).get());
    }

    KXRESULT set_word(OB_VALUE_TYPE type, uint32_t word) {
        if (!accepts(type))
            return KXRESULT_FAIL;
        // The type must have a row in the table, because the result of the search isn't tested.
        // The row's flags go in without OB_NULL, so a null value stops being null.
        cell_.adopt(ob_node(word, find_scalar(type, &ScalarKind::type)->flags, type));
        return KXRESULT_OK;
    }

    // Without a datum the value becomes null.
    template <class Datum>
    KXRESULT set_copy(OB_VALUE_TYPE type, const Datum* datum, Datum* (*duplicate)(COB_THIS*, const Datum*),
                      KXRESULT success = KXRESULT_OK) {
        // This also fails when the runtime has ended, so the context used below is there.
        if (!accepts(type))
            return KXRESULT_FAIL;
        // The duplicate is made before adopt frees the old data. The datum may thus belong to this
        // very cell, and a failed allocation leaves the value as it was.
        Datum* block = datum ? duplicate(context(), datum) : nullptr;
        if (datum && !block)
            return KXRESULT_FAIL;
        const uint16_t flags = find_scalar(type, &ScalarKind::type)->flags;
        cell_.adopt(block ? ob_node(block, flags, type) : null_cell(type, flags));
        return success;
    }

    template <class Companion, class Datum>
    KXRESULT set_datum(OB_VALUE_TYPE type, KXIUnknown* object, Datum* (*duplicate)(COB_THIS*, const Datum*)) {
        const Datum* datum;
        // An object that is null or lacks the companion is a failure. A companion that shows a
        // null datum makes this value null.
        return kxi_read_datum<Companion>(object, &datum) ? set_copy(type, datum, duplicate) : KXRESULT_FAIL;
    }

    template <class Carried>
    KXRESULT carry(KXIValue* source, KXRESULT (KXIValue::*get)(Carried*),
                   KXRESULT (KXIValue::*set)(Carried)) {
        Carried carried;
        // The getter refuses a source of another type, so nothing is converted: a Long doesn't go
        // into an Int. The target is still untouched at this point.
        if (const KXRESULT result = (source->*get)(&carried); result < 0)
            return result;
        const KXRESULT result = (this->*set)(carried);
        // The getter handed out a reference with the object. It has to be given back whether or
        // not the setter succeeded.
        if constexpr (std::is_pointer_v<Carried>)
            carried->Release();
        return result;
    }

    KXICell cell_;
};

KXRESULT KXIValueImpl::SetToNull(uint16_t null) {
    if (!node())
        return KXRESULT_FAIL;
    // The data is freed while the flags still describe it. After that the value word is 0, which a
    // cell without data needs.
    cell_.drop();
    // Only the OB_NULL bit of the argument counts; the other flags of the cell stay.
    node()->flags = (node()->flags & ~OB_NULL) | (null & OB_NULL);
    // Scripts expect data behind a string, a date and their like unless they are null.
    const bool needs_data = !node()->is_null() && !node()->is_array() && !ob_is_class_type(node()->type);
    return !needs_data || ot_init_var_node(context(), nullptr, node()) ? KXRESULT_OK : KXRESULT_FAIL;
}

KXRESULT KXIValueImpl::GetReal(float* out) {
    if (!is(OB_FLOAT))
        return kxi_refuse(out);
    return kxi_put(out, node()->is_null() ? static_cast<float>(NULL_REAL) : node()->real());
}

KXRESULT KXIValueImpl::GetBoolean(int32_t* out) {
    // An Int can be read as a truth value too: 0 is false and any other word is true. A null value
    // is refused, as no result could stand for it.
    if (!(is(OB_BOOL) || is(OB_INT)) || node()->is_null())
        return kxi_refuse(out);
    return kxi_put(out, static_cast<uint16_t>(node()->value) != 0);
}

KXRESULT KXIValueImpl::GetObject(KXIInstance** out) {
    // The test looks at the type only, so a null reference passes it and is handed on as a null
    // instance.
    if (!node() || !node()->is_object())
        return kxi_refuse(out);
    return CreateKXIInstanceByID(node()->instance, cell_.link().session(), out);
}

KXRESULT KXIValueImpl::GetArray(KXIArray** out) {
    Counted<KXIArrayRuntime> array;
    // The result isn't needed: if no array is made the holder stays empty, and the next line
    // reports the failure.
    CreateKXIArrayRuntime(node(), cell_.link().session(), array.receive());
    return kxi_give(out, kxi_query<KXIArray>(array.get()).get());
}

KXRESULT KXIValueImpl::SetLongLong(uint32_t low, uint32_t high) {
    // The high half is widened before the shift, which would otherwise lose it. With high 1 and
    // low 2 the value is 4294967298; with all bits set in both it is -1.
    const auto value = static_cast<int64_t>(uint64_t{high} << 32 | low);
    return set_copy(OB_LONGLONG, &value, ob_dup_longlong, KXRESULT_TRUE);
}

KXRESULT KXIValueImpl::SetObject(KXIInstance* value) {
    const Counted<KXIInstanceRuntime> runtime = kxi_query<KXIInstanceRuntime>(value);
    OB_OBJECT* instance;
    // The cell must already be of an object type, so a value of type OB_ANY is refused. A null
    // argument fails as well, since it has no companion; that test comes before the value is asked
    // for its session.
    if (!node() || !node()->is_object() || !runtime || !shares_runtime_with(value) ||
        runtime->GetInstance(&instance) < 0)
        return KXRESULT_FAIL;
    // This cell only borrows the instance, and assign makes the reference that the value keeps.
    // The type is taken from the instance itself, not from the class that the value had before.
    const OBDATA object =
        instance ? ob_node(instance, OB_NEW_POINTER, ob_get_obinst_class(context(), instance, nullptr))
                 : null_cell(classes::korvobject);
    return cell_.assign(object) ? KXRESULT_OK : KXRESULT_FAIL;
}

KXRESULT KXIValueImpl::SetArray(KXIArray* value) {
    OBDATA* array;
    if (!node() || !node()->is_array() || !kxi_read_datum<KXIArrayRuntime>(value, &array))
        return KXRESULT_FAIL;
    // An array object without data makes this value null, and its type stays.
    if (!array)
        return SetToNull(1);
    // Class handles and instances mean nothing in another runtime.
    const bool is_plain = !ob_is_class_type(array->type) && array->type != OB_ANY;
    return (is_plain || shares_runtime_with(value)) && cell_.assign(*array) ? KXRESULT_OK : KXRESULT_FAIL;
}

KXRESULT KXIValueImpl::Assign(KXIValue* source) {
    using V = KXIValue;
    if (!source || !node())
        return KXRESULT_FAIL;
    // The kind of the target chooses the getter, and the source has to fit it. Short and
    // UnsignedShort have no case because kind_of reports them as Int and UnsignedInt.
    switch (kind_of(*node())) {
    case Kind::Char: return carry(source, &V::GetChar, &V::SetChar);
    case Kind::Byte: return carry(source, &V::GetByte, &V::SetByte);
    case Kind::Int: return carry(source, &V::GetInt, &V::SetInt);
    case Kind::UnsignedInt: return carry(source, &V::GetUnsignedInt, &V::SetUnsignedInt);
    case Kind::Long: return carry(source, &V::GetLong, &V::SetLong);
    case Kind::UnsignedLong: return carry(source, &V::GetUnsignedLong, &V::SetUnsignedLong);
    case Kind::Decimal: return carry(source, &V::GetDecimal, &V::SetDecimal);
    case Kind::Real: return carry(source, &V::GetReal, &V::SetReal);
    case Kind::Double: return carry(source, &V::GetDouble, &V::SetDouble);
    case Kind::Boolean: return carry(source, &V::GetBoolean, &V::SetBoolean);
    case Kind::Date: return carry(source, &V::GetDate, &V::SetDate);
    case Kind::Time: return carry(source, &V::GetTime, &V::SetTime);
    case Kind::DateTime: return carry(source, &V::GetDateTime, &V::SetDateTime);
    case Kind::String: return carry(source, &V::GetString, &V::SetString);
    case Kind::Blob: return carry(source, &V::GetBlob, &V::SetBlob);
    case Kind::Object: return carry(source, &V::GetObject, &V::SetObject);
    case Kind::Array: return carry(source, &V::GetArray, &V::SetArray);
    // The setter takes the number in two halves, so it doesn't fit the pair that carry expects.
    case Kind::LongLong: {
        int64_t value;
        const KXRESULT result = source->GetLongLong(&value);
        return result < 0 ? result : set_copy(OB_LONGLONG, &value, ob_dup_longlong, KXRESULT_TRUE);
    }
    case Kind::Unknown:
    // A value without a type of its own loses what it held and becomes null, and the result is
    // still a failure.
    case Kind::Any: cell_.adopt(null_cell(OB_ANY)); return KXRESULT_FAIL;
    default: return KXRESULT_FAIL;
    }
}

// --- Arguments ---------------------------------------------------------------------------------------------

class KXIArgumentImpl final : public KXIObject<KXIArgument> {
public:
    KXIArgumentImpl(KXIValue* value, KXIPassing mode) : value_(value), mode_(mode) {}

    static KXRESULT createWithCopy(KXIValue* value, KXIPassing mode, KXIArgument** out) {
        Counted<KXIValue> copy;
        // The new argument takes its own reference on the copy before the local holder gives up
        // its one.
        return value->Copy(copy.receive()) < 0 ? kxi_refuse(out)
                                               : kxi_create<KXIArgumentImpl>(out, copy.get(), mode);
    }

    KXRESULT GetValue(KXIValue** out) override { return kxi_give(out, value_.get()); }

    KXRESULT SetValue(KXIValue* value) override {
        // By value the data goes into the argument's own copy, so it must fit the kind of that
        // copy. By reference the argument turns to the other value object, and the former one
        // keeps its data. Any other mode is refused.
        if (mode_ == KXIPassing::ByValue)
            return value_->Assign(value);
        if (!value || mode_ != KXIPassing::ByReference)
            return KXRESULT_FAIL;
        value_ = value;
        return KXRESULT_OK;
    }

    KXRESULT GetPassingMode(KXIPassing* out) override { return kxi_put(out, mode_); }
    KXRESULT GetSession(KXISession** out) override { return value_->GetSession(out); }
    // The value is copied in every mode. Even the copy of an argument by reference therefore has a
    // value object of its own, and changes to it don't reach the first one.
    KXRESULT Copy(KXIArgument** out) override { return createWithCopy(value_.get(), mode_, out); }

private:
    Counted<KXIValue> value_;
    const KXIPassing mode_;
};

} // namespace

OB_VALUE_TYPE kxi_scalar_type(KXIValueKind kind) {
    const ScalarKind* scalar = find_scalar(kind, &ScalarKind::kind);
    return scalar ? scalar->type : OB_VOID;
}

KXRESULT kxi_give_value(KXIValue** out, const OBDATA& cell, uint16_t group, const KXIRuntimeLink& link) {
    return KXIValueImpl::copy(&cell, group, link, out);
}

KXRESULT CreateKXIValue(KXIValueKind kind, KXISession* session, KXIValue** out) {
    const std::optional<OBDATA> cell = new_cell(kind);
    const KXIRuntimeLink link(session);
    // Both must hold: the kind has a cell to start with, and the session has a live runtime to own
    // the data. The object keeps its own copy of the link, and thereby the session.
    return cell && link.context() ? kxi_create<KXIValueImpl>(out, link, *cell) : kxi_refuse(out);
}

KXRESULT CreateKXIValueRuntime(const OBDATA* cell, KXISession* session, KXIValueRuntime** out) {
    // A null cell is refused in copy. Without a group given, only a packet brings one of its own
    // for reading the class.
    return KXIValueImpl::copy(cell, OB_NO_GROUP, KXIRuntimeLink(session), out);
}

KXRESULT CreateKXIArgument(KXIValue* value, KXIPassing mode, KXIArgument** out) {
    if (!value)
        return kxi_refuse(out);
    // By value the caller's later changes must not show, so the argument gets a copy. In the other
    // modes it shares the caller's object, and what is written to that value is seen on both
    // sides.
    return mode == KXIPassing::ByValue ? KXIArgumentImpl::createWithCopy(value, mode, out)
                                       : kxi_create<KXIArgumentImpl>(out, value, mode);
}
