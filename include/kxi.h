// The native interface, through which outside code exchanges values with the engine, drives script objects
// and reads definitions. The order of an interface's operations is a binary contract, so none has a
// destructor.
//
// Results are tested by sign. An object that comes through an out-parameter has one reference, which the
// receiver releases; after a failure the parameter is null. No operation raises a run-time error, except
// where it says so. References may be counted from any thread; all else is for one thread at a time per
// session.
//
// QueryInterface has two conventions. Definitions and array bounds answer 1 for an id that they know, without
// adding a reference, and else 0. All other objects answer 0 with a reference, and else KXRESULT_FAIL.
// Neither touches the out-parameter for an unknown id.
#pragma once

#include "kx_export.h"
#include "kx_unknown.h"

class OB_ICONTEXT;
class OB_OBJECT;
struct COB_THIS;
struct OB_BLOB;
struct OBDATA;
struct ShrDateTime;
struct ShrDecimal;

// --- Results and ids ---------------------------------------------------------------------------------------

using KXRESULT = int32_t;
constexpr KXRESULT KXRESULT_OK = 0;
constexpr KXRESULT KXRESULT_TRUE = 1; // A few operations tell their success by this.
constexpr KXRESULT KXRESULT_FAIL = static_cast<KXRESULT>(0x80043C00);
// Definitions have four more failures.
constexpr KXRESULT KXRESULT_NOT_SUPPORTED = static_cast<KXRESULT>(0x80040C80);
constexpr KXRESULT KXRESULT_NOT_APPLICABLE = static_cast<KXRESULT>(0x80040C82);
constexpr KXRESULT KXRESULT_NOT_FOUND = static_cast<KXRESULT>(0x80040C83);
constexpr KXRESULT KXRESULT_NO_ITEM = static_cast<KXRESULT>(0x80040C86);

using KXIID = KX_GUID;
using KXCLSID = KX_GUID;
using KXBOOL = uint32_t; // It is 1 or 0.

// Most ids belong to one series, those of definitions to another.
constexpr KXIID kxi_id(uint8_t number) {
    return {0x08851B00u | number, 0x9A48, 0x11D0, {0x98, 0xB6, 0x00, 0x80, 0x5F, 0x8A, 0x0D, 0xA5}};
}
constexpr KXIID kxi_definition_id(uint32_t first, uint16_t second, uint8_t ninth) {
    return {first, second, 0x11D0, {0x8E, ninth, 0x00, 0x80, 0x5F, 0x8A, 0x5E, 0x23}};
}

struct KXIUnknown : KX_UNKNOWN {
    static constexpr KXIID ID = {
        0x70E5D401, 0x94BA, 0x11D0, {0x98, 0xA8, 0x00, 0x80, 0x5F, 0x8A, 0x0D, 0xA5}};
};

struct KXIArray;
struct KXIBlob;
struct KXIClassDef;
struct KXIContext;
struct KXIInstance;
struct KXIScriptDef;
struct KXISession;
struct KXITypeDef;

// --- Shapes that several interfaces have -------------------------------------------------------------------

// A runtime companion shows the engine's own datum, which stays the object's. A null value has none.
template <uint8_t NUMBER, class Datum>
struct KXIRuntimeOf : KXIUnknown {
    static constexpr KXIID ID = kxi_id(NUMBER);
    virtual KXRESULT GetData(Datum** out) = 0;
};

// A null value gives an empty blob.
struct KXIBlobConversion : KXIUnknown {
    virtual KXRESULT ToBlob(KXIBlob** out) = 0;
    virtual KXRESULT FromBlob(KXIBlob* blob) = 0;
};

// A list holds a reference on each element, and has one cursor. Stepping beyond either end fails.
template <uint8_t NUMBER, class Item>
struct KXIListOf : KXIUnknown {
    using Element = Item;
    static constexpr KXIID ID = kxi_id(NUMBER);
    virtual KXRESULT Add(Element* element) = 0;
    virtual KXRESULT Remove(Element* element) = 0;
    virtual KXRESULT GetCount(uint32_t* out) = 0;
    virtual KXRESULT First(Element** out) = 0;
    virtual KXRESULT Next(Element** out) = 0;
    virtual KXRESULT Last(Element** out) = 0;
    virtual KXRESULT Previous(Element** out) = 0;
};

// --- Strings and blobs -------------------------------------------------------------------------------------

// A null string has no text, which differs from the empty one. Positions count UTF-16 units from 0.
struct KXIString : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x54);
    virtual KXRESULT GetText(const char16_t** out) = 0; // The text is good until the string changes.
    virtual KXRESULT GetLength(uint32_t* out) = 0;
    virtual KXRESULT GetCharAt(uint32_t index, char16_t* out) = 0;
    virtual KXRESULT Append(KXIString* other) = 0;
    virtual KXRESULT Insert(uint32_t position, KXIString* other) = 0; // It can't insert at the end.
    // The end is excluded, and must itself lie within the text.
    virtual KXRESULT Substring(uint32_t start, uint32_t end, KXIString** out) = 0;
    virtual KXRESULT Copy(KXIString** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT Compare(KXIString* other, int32_t* out) = 0;
};
// The blob has the units with their terminator. Every string has this interface, but no id leads to it.
struct KXIStringToBlob : KXIBlobConversion {};
using KXIStringList = KXIListOf<0x6C, KXIString>;

KX_API KXRESULT CreateKXIString(const char16_t* text, KXIString** out);
KX_API KXRESULT CreateKXIStringList(KXIStringList** out);

struct KXIBlob : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x59);
    virtual KXRESULT GetLength(uint32_t* out) = 0;
    virtual KXRESULT GetData(uint8_t** out) = 0;
    virtual KXRESULT SetBytes(uint32_t offset, KXIBlob* source) = 0; // A blob never grows.
    virtual KXRESULT GetSubBlob(uint32_t offset, uint32_t length, KXIBlob** out) = 0;
    virtual KXRESULT Copy(KXIBlob** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
};
using KXIBlobRuntime = KXIRuntimeOf<0x6A, const OB_BLOB>;

KX_API KXRESULT CreateKXIBlob(uint32_t length, const void* bytes, KXIBlob** out); // Null bytes give zeros.
KX_API KXRESULT CreateKXIBlobRuntime(const OB_BLOB* blob, KXIBlobRuntime** out);

// --- Dates, times and decimals -----------------------------------------------------------------------------
// Years and months are as people write them. The getters of a null value fail.

struct KXIStringConversion : KXIUnknown {
    virtual KXRESULT ToString(KXIString** out) = 0;   // Only a date-time does this.
    virtual KXRESULT FromString(KXIString* text) = 0; // All but a date-time do this.
};

struct KXIDate : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x56);
    virtual KXRESULT GetYear(uint16_t* out) = 0;
    virtual KXRESULT GetMonth(uint32_t* out) = 0;
    virtual KXRESULT GetDay(uint32_t* out) = 0;
    virtual KXRESULT GetDayOfWeek(uint32_t* out) = 0; // Sunday is 0.
    virtual KXRESULT DaysAfter(KXIDate* other, int32_t* out) = 0;
    virtual KXRESULT RelativeDate(int32_t days, KXIDate** out) = 0;
    virtual KXRESULT Copy(KXIDate** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    // The result is the difference of the first parts that differ, as it is for times and date-times.
    virtual KXRESULT Compare(KXIDate* other, int32_t* out) = 0;
};
struct KXIDateToBlob : KXIBlobConversion {
    static constexpr KXIID ID = kxi_id(0x5C);
};
struct KXIDateToString : KXIStringConversion {
    static constexpr KXIID ID = kxi_id(0x60);
    virtual KXRESULT GetDayName(KXIString** out) = 0;
};
using KXIDateRuntime = KXIRuntimeOf<0x67, const ShrDateTime>;

// A time has its conversions in this table, with which it answers their two ids as well.
struct KXITime : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x57);
    virtual KXRESULT GetHour(uint32_t* out) = 0;
    virtual KXRESULT GetMinute(uint32_t* out) = 0;
    virtual KXRESULT GetSecond(uint32_t* out) = 0;
    virtual KXRESULT SecondsAfter(KXITime* other, int32_t* out) = 0;
    virtual KXRESULT RelativeTime(int32_t seconds, KXITime** out) = 0; // It stops at both ends of the day.
    virtual KXRESULT Copy(KXITime** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT Compare(KXITime* other, int32_t* out) = 0;
    virtual KXRESULT ToBlob(KXIBlob** out) = 0;
    virtual KXRESULT FromBlob(KXIBlob* blob) = 0;
    virtual KXRESULT ToString(KXIString** out) = 0;
    virtual KXRESULT FromString(KXIString* text) = 0;
};
inline constexpr KXIID IID_KXITimeToBlob = kxi_id(0x5D);
inline constexpr KXIID IID_KXITimeToString = kxi_id(0x61);
using KXITimeRuntime = KXIRuntimeOf<0x68, const ShrDateTime>;

struct KXIDateTime : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x55);
    virtual KXRESULT GetDate(KXIDate** out) = 0;
    virtual KXRESULT GetTime(KXITime** out) = 0;
    virtual KXRESULT Copy(KXIDateTime** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT Compare(KXIDateTime* other, int32_t* out) = 0;
};
struct KXIDateTimeToBlob : KXIBlobConversion {
    static constexpr KXIID ID = kxi_id(0x5B);
};
struct KXIDateTimeToString : KXIStringConversion {
    static constexpr KXIID ID = kxi_id(0x5F);
};
using KXIDateTimeRuntime = KXIRuntimeOf<0x66, const ShrDateTime>;

struct KXIDecimal : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x58);
    virtual KXRESULT Copy(KXIDecimal** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT Compare(KXIDecimal* other, int32_t* out) = 0;
    virtual KXRESULT GetDouble(double* out) = 0;
    virtual KXRESULT SetDouble(double value) = 0;
};
struct KXIDecimalToBlob : KXIBlobConversion {
    static constexpr KXIID ID = kxi_id(0x5E);
};
// Text that is no number gives zero, and counts as a success.
struct KXIDecimalToString : KXIStringConversion {
    static constexpr KXIID ID = kxi_id(0x62);
};
using KXIDecimalRuntime = KXIRuntimeOf<0x69, const ShrDecimal>;

// The factories of companions copy the datum; without one they make a null value. What is no date or time,
// such as 30 February, is refused.
KX_API KXRESULT CreateKXIDate(uint16_t year, uint8_t month, uint8_t day, KXIDate** out);
KX_API KXRESULT CreateKXIDateToday(KXIDate** out);
KX_API KXRESULT CreateKXIDateRuntime(const ShrDateTime* date, KXIDateRuntime** out);
KX_API KXRESULT CreateKXITime(uint8_t hour, uint8_t minute, uint8_t second, KXITime** out);
KX_API KXRESULT CreateKXITimeNow(KXITime** out);
KX_API KXRESULT CreateKXITimeRuntime(const ShrDateTime* time, KXITimeRuntime** out);
KX_API KXRESULT CreateKXIDateTime(KXIDate* date, KXITime* time, KXIDateTime** out);
KX_API KXRESULT CreateKXIDateTimeRuntime(const ShrDateTime* moment, KXIDateTimeRuntime** out);
KX_API KXRESULT CreateKXIDecimal(KXIDecimal** out); // The decimal is null.
KX_API KXRESULT CreateKXIDecimalRuntime(const ShrDecimal* decimal, KXIDecimalRuntime** out);

// --- Values and arguments ----------------------------------------------------------------------------------

enum class KXIValueKind : uint32_t {
    Unknown,
    Any,
    Handle, // No value can be created with this kind.
    Char,
    Byte,
    Int,
    UnsignedInt,
    Short, // The two short kinds create values that report themselves as Int and UnsignedInt.
    UnsignedShort,
    Long,
    UnsignedLong,
    LongLong,
    Decimal,
    Real,
    Double,
    Boolean,
    Date,
    Time,
    DateTime,
    String,
    Blob,
    Object,
    Array,
};

// Nothing is converted: getters and setters fail on a value of another kind, but a value of kind Any takes
// the kind of the first scalar that is set. A null number reads as the largest one of its type, a null
// character as 127 and a null real as 1e37.
struct KXIValue : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x34);
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT SetToNull(uint16_t null) = 0; // The content is dropped either way.
    virtual KXRESULT GetType(KXIValueKind* out) = 0;

    virtual KXRESULT GetChar(char16_t* out) = 0;
    virtual KXRESULT GetByte(uint8_t* out) = 0;
    virtual KXRESULT GetInt(int32_t* out) = 0;
    virtual KXRESULT GetUnsignedInt(uint32_t* out) = 0;
    virtual KXRESULT GetShort(int16_t* out) = 0;
    virtual KXRESULT GetUnsignedShort(uint16_t* out) = 0;
    virtual KXRESULT GetLong(int32_t* out) = 0;
    virtual KXRESULT GetUnsignedLong(uint32_t* out) = 0;
    virtual KXRESULT GetLongLong(int64_t* out) = 0;
    virtual KXRESULT GetDecimal(KXIDecimal** out) = 0;
    virtual KXRESULT GetReal(float* out) = 0;
    virtual KXRESULT GetDouble(double* out) = 0;
    virtual KXRESULT GetBoolean(int32_t* out) = 0; // It reads an Int too, and fails for null.
    virtual KXRESULT GetDate(KXIDate** out) = 0;
    virtual KXRESULT GetTime(KXITime** out) = 0;
    virtual KXRESULT GetDateTime(KXIDateTime** out) = 0;
    virtual KXRESULT GetString(KXIString** out) = 0;
    virtual KXRESULT GetBlob(KXIBlob** out) = 0;
    virtual KXRESULT GetObject(KXIInstance** out) = 0;
    virtual KXRESULT GetArray(KXIArray** out) = 0; // The array is a copy.

    virtual KXRESULT SetChar(char16_t value) = 0;
    virtual KXRESULT SetByte(uint8_t value) = 0;
    virtual KXRESULT SetInt(int32_t value) = 0;
    virtual KXRESULT SetUnsignedInt(uint32_t value) = 0;
    virtual KXRESULT SetShort(int16_t value) = 0;
    virtual KXRESULT SetUnsignedShort(uint16_t value) = 0;
    virtual KXRESULT SetLong(int32_t value) = 0;
    virtual KXRESULT SetUnsignedLong(uint32_t value) = 0;
    virtual KXRESULT SetLongLong(uint32_t low, uint32_t high) = 0; // Its success is KXRESULT_TRUE.
    virtual KXRESULT SetDecimal(KXIDecimal* value) = 0;
    virtual KXRESULT SetReal(float value) = 0;
    virtual KXRESULT SetDouble(double value) = 0; // Its success is KXRESULT_TRUE.
    virtual KXRESULT SetBoolean(int32_t value) = 0;
    virtual KXRESULT SetDate(KXIDate* value) = 0;
    virtual KXRESULT SetTime(KXITime* value) = 0;
    virtual KXRESULT SetDateTime(KXIDateTime* value) = 0;
    virtual KXRESULT SetString(KXIString* value) = 0;
    virtual KXRESULT SetBlob(KXIBlob* value) = 0;
    virtual KXRESULT SetObject(KXIInstance* value) = 0; // The instance must be of the value's runtime.
    virtual KXRESULT SetArray(KXIArray* value) = 0;

    // The source is read with the getter of this value's kind, so a null number arrives as what it reads as.
    virtual KXRESULT Assign(KXIValue* source) = 0;
    virtual KXRESULT GetSession(KXISession** out) = 0;
    virtual KXRESULT Copy(KXIValue** out) = 0;
};
using KXIValueRuntime = KXIRuntimeOf<0x53, OBDATA>;

enum class KXIPassing : uint32_t { ByReference, ByValue, ReadOnly, VariableList };

// An argument passed by value has a copy of its own; the others share the value that they were given.
struct KXIArgument : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x33);
    virtual KXRESULT GetValue(KXIValue** out) = 0;
    virtual KXRESULT SetValue(KXIValue* value) = 0;
    virtual KXRESULT GetPassingMode(KXIPassing* out) = 0;
    virtual KXRESULT GetSession(KXISession** out) = 0;
    virtual KXRESULT Copy(KXIArgument** out) = 0;
};

// A new value is null, except that a Boolean is false.
KX_API KXRESULT CreateKXIValue(KXIValueKind kind, KXISession* session, KXIValue** out);
// The value is a copy of the cell, or of the variable that a cell passed by reference leads to.
KX_API KXRESULT CreateKXIValueRuntime(const OBDATA* cell, KXISession* session, KXIValueRuntime** out);
KX_API KXRESULT CreateKXIArgument(KXIValue* value, KXIPassing mode, KXIArgument** out);

// --- Arrays ------------------------------------------------------------------------------------------------

struct KXIArrayBounds : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x37);
    virtual KXRESULT GetLowerBound(int32_t* out) = 0;
    virtual KXRESULT SetLowerBound(int32_t bound) = 0;
    virtual KXRESULT GetUpperBound(int32_t* out) = 0;
    virtual KXRESULT SetUpperBound(int32_t bound) = 0;
};
using KXIArrayBoundsList = KXIListOf<0x70, KXIArrayBounds>;

// Items go in and out as copies. There is one subscript for each member of the list of bounds, and within it.
struct KXIArray : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x32);
    virtual KXRESULT GetItem(const int32_t* subscripts, uint32_t count, KXIValue** out) = 0;
    // The value is converted to the element type as an assignment would, or refused.
    virtual KXRESULT SetItem(const int32_t* subscripts, uint32_t count, KXIValue* value) = 0;
    virtual KXRESULT GetDimensionCount(uint32_t* out) = 0;
    virtual KXRESULT GetBoundsList(KXIArrayBoundsList** out) = 0;
    virtual KXRESULT GetSession(KXISession** out) = 0;
    virtual KXRESULT Copy(KXIArray** out) = 0;
    virtual KXRESULT IsNull(KXBOOL* out) = 0;
    virtual KXRESULT SetToNull() = 0;
};
using KXIArrayRuntime = KXIRuntimeOf<0x3A, OBDATA>;

// The kinds of elements are Char to Blob.
KX_API KXRESULT CreateKXIArray(KXIArrayBoundsList* bounds, KXIValueKind kind, KXISession* session,
                               KXIArray** out);
KX_API KXRESULT CreateKXIUnboundedArray(KXIArrayBoundsList* bounds, KXIValueKind kind, KXISession* session,
                                        KXIArray** out);
KX_API KXRESULT CreateKXIArrayOfObject(KXIArrayBoundsList* bounds, KXIString* class_name, KXISession* session,
                                       KXIArray** out);
KX_API KXRESULT CreateKXIUnboundedArrayOfObject(KXIArrayBoundsList* bounds, KXIString* class_name,
                                                KXISession* session, KXIArray** out);
KX_API KXRESULT CreateKXIArrayRuntime(const OBDATA* cell, KXISession* session, KXIArrayRuntime** out);
// Without a session or an out-parameter it does nothing, and answers 0.
KX_API KXRESULT CreateKXIArrayBounds(int32_t lower, int32_t upper, KXISession* session, KXIArrayBounds** out);
KX_API KXRESULT CreateKXIArrayBoundsList(KXIArrayBoundsList** out);

// --- Sessions ----------------------------------------------------------------------------------------------

// A session makes its runtime when that is first needed. Every value, instance and definition that outside
// code has of it keeps it alive. Operations leave the calling thread bound to the context that it had.
struct KXISession : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x30);
    virtual KXRESULT CreateInstance(KXIString* class_name, KXIInstance** out) = 0;
    virtual KXRESULT FindClassDefinition(KXIString* name, KXIClassDef** out) = 0;
    virtual KXRESULT FindTypeDefinition(KXIString* name, KXITypeDef** out) = 0;
    virtual KXRESULT FindScriptDefinition(KXIString* name, KXIScriptDef** out) = 0;
    virtual KXRESULT GetContext(KXIContext** out) = 0;
    virtual KXRESULT GetLibraryList(KXIString** out) = 0;
    virtual KXRESULT GetRuntimeContext(COB_THIS** out) = 0;
};

// With any of the options 0 to 6 set the session is a protected one, whose scripts can't reach outside.
struct KXISessionSecurity : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x73);
    virtual KXRESULT IsOptionSet(uint32_t option, KXBOOL* out) = 0;
    virtual KXRESULT SetOption(uint32_t option, KXBOOL on) = 0;
};

struct KXISessionRuntime : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x38);
    virtual KXRESULT WrapInstance(OB_OBJECT* instance, KXIInstance** out) = 0;
    virtual KXRESULT GetRuntimeContext(COB_THIS** out) = 0;
    virtual KXRESULT EnsureRuntime() = 0;
    virtual KXRESULT DestroyRuntime() = 0; // What was made in the runtime fails from then on.
};

// A context stands for the provider through which a host hands its own objects to scripts.
struct KXIContext : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x71);
    virtual KXRESULT GetContextObject(KXISession* session, KXIString* name, KXIInstance* owner,
                                      KXIInstance** out) = 0;
};
struct KXIContextRuntime : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x72);
    virtual KXRESULT GetProvider(OB_ICONTEXT** out) = 0;
};

// Libraries are separated by ';', and hold p-code when `interpreted` is set, else machine code. Application
// and context may be null. Sessions of the first factory share their system types with a runtime of the
// process.
KX_API KXRESULT CreateKXISession(KXIString* application, KXIString* libraries, KXBOOL interpreted,
                                 KXIContext* context, KXISession** out);
KX_API KXRESULT CreateKXISessionEx(KXIString* application, KXIString* libraries, KXBOOL interpreted,
                                   KXIContext* context, KXISession** out);
// The session never destroys the runtime, which must have a library.
KX_API KXRESULT CreateKXISessionRuntime(COB_THIS* runtime, KXISessionRuntime** out);
KX_API KXRESULT CreateKXIContextRuntime(OB_ICONTEXT* provider, KXIContextRuntime** out);

// --- Instances ---------------------------------------------------------------------------------------------

struct KXIException : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x36);
    virtual KXRESULT GetMessage(KXIString** in_out) = 0; // It releases the string that the variable has.
    virtual KXRESULT SetMessage(KXIString* message) = 0;
    virtual KXRESULT Copy(KXIException** out) = 0;
};

// The members of an instance are its public functions and the public variables that scripts have declared, in
// any letter case. A run-time error in a script fails the operation and sets the thread's error information.
struct KXIInstance : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x31);
    virtual KXRESULT GetPropertyByName(KXIString* name, KXIValue** out) = 0;
    virtual KXRESULT SetPropertyByName(KXIString* name, KXIValue* value) = 0;
    virtual KXRESULT BeginCall() = 0; // It raises the runtime's call level until EndCall.
    // The call consumes the values of all arguments that aren't passed by reference, which are null
    // afterwards. Each of the last three parameters may be null.
    virtual KXRESULT InvokeByName(KXIString* name, KXIArgument* const* arguments, uint32_t count,
                                  KXIValue** result, KXIException** exception,
                                  uint32_t* failing_argument) = 0;
    virtual KXRESULT EndCall() = 0;
    virtual KXRESULT GetPropertyById(uint32_t id, KXIValue** out) = 0;
    virtual KXRESULT SetPropertyById(uint32_t id, KXIValue* value) = 0;
    virtual KXRESULT InvokeById(uint32_t id, KXIArgument* const* arguments, uint32_t count, KXIValue** result,
                                KXIException** exception, uint32_t* failing_argument) = 0;
    // The first name is a member's. The others are taken for its arguments, and get the ids 3, 4 and so on.
    virtual KXRESULT GetIdsOfNames(KXIString* const* names, uint32_t count, uint32_t* ids) = 0;
    virtual KXRESULT GetSession(KXISession** out) = 0;
    virtual KXRESULT GetInfo(void** out) = 0; // There is none.
    virtual KXRESULT GetContext(KXIContext** out) = 0;
    virtual KXRESULT Copy(KXIInstance** out) = 0;
};
// Only a result set answers this id, with the dispatch interface of a recordset.
inline constexpr KXIID IID_KXIRecordsetDispatch = {
    0x48035E39, 0x74DF, 0x11D2, {0xBF, 0x98, 0x00, 0xC0, 0x4F, 0x79, 0x50, 0x22}};

struct KXIInstanceRuntime : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x39);
    virtual KXRESULT IsSameInstance(OB_OBJECT* instance, KXBOOL* out) = 0;
    virtual KXRESULT GetInstance(OB_OBJECT** out) = 0; // It is null when a script has destroyed it.
};

KX_API KXRESULT CreateKXIInstanceByName(KXIString* class_name, KXISession* session, KXIInstance** out);
// The object made holds the instance itself, or a copy when its class is autoinstantiated.
KX_API KXRESULT CreateKXIInstanceByID(OB_OBJECT* instance, KXISession* session, KXIInstance** out);
KX_API KXRESULT CreateKXIInstanceRuntime(OB_OBJECT* instance, KXISession* session, KXIInstanceRuntime** out);
KX_API KXRESULT CreateKXIException(KXIString* message, KXIException** out);

// --- Definitions -------------------------------------------------------------------------------------------
// Indexes count from 0, dimensions and the items of enumerations from 1. The second reference on a definition
// locks its group in memory; while the group is being edited that raises run-time error 20588 instead.

enum class KXITypeCategory : uint32_t { Simple, Enumeration, Class };
enum class KXIAccess : uint32_t { Private, Public, Protected, System };
enum class KXIScriptKind : uint32_t { Event, Function };
enum class KXIVariableKind : uint32_t { Global, Shared, Instance, Argument, Local };
enum class KXICardinality : uint32_t { Scalar, UnboundedArray, BoundedArray };

struct KXIBounds {
    int32_t lower;
    int32_t upper;
};

struct KXITypeDef : KXIUnknown {
    static constexpr KXIID ID = kxi_definition_id(0x7EF297F0, 0x95A5, 0xCF);
    virtual KXRESULT GetName(KXIString** out) = 0; // A class in another's group is named "outer`inner".
    virtual KXRESULT GetLibraryName(KXIString** out) = 0;
    virtual KXRESULT GetDataTypeOf(KXIString** out) = 0; // For a class that is its nearest system class.
    virtual KXRESULT GetCategory(KXITypeCategory* out) = 0;
    virtual KXRESULT GetIsVariableLength(KXBOOL* out) = 0;
    virtual KXRESULT GetIsSystemType(KXBOOL* out) = 0;
    virtual KXRESULT GetIsVisualType(KXBOOL* out) = 0;
    virtual KXRESULT GetIsStructure(KXBOOL* out) = 0;
};

struct KXISimpleTypeDef : KXITypeDef {
    static constexpr KXIID ID = kxi_definition_id(0xF2E27720, 0xA63E, 0xE1);
};

// The items stand in the reverse order of their names.
struct KXIEnumerationDef : KXITypeDef {
    static constexpr KXIID ID = kxi_definition_id(0xF5FB8970, 0xA63E, 0xE1);
    virtual KXRESULT GetItemValue(uint32_t item, uint32_t* out) = 0;
    virtual KXRESULT GetItemName(uint32_t item, KXIString** out) = 0;
    virtual KXRESULT GetItemCount(int32_t* out) = 0;
};

struct KXIEnumerationItemDef : KXIUnknown {
    static constexpr KXIID ID = kxi_definition_id(0x996A1550, 0x95A5, 0xCF);
    virtual KXRESULT GetName(KXIString** out) = 0;
    virtual KXRESULT GetValue(uint32_t* out) = 0;
};

// A scalar has the bound count -1. An unbounded array has one dimension, from 0 to 0.
struct KXIVariableCardinalityDef : KXIUnknown {
    static constexpr KXIID ID = kxi_definition_id(0x8E4CCE30, 0x95A5, 0xCF);
    virtual KXRESULT GetCardinality(KXICardinality* out) = 0;
    virtual KXRESULT GetLowerBound(uint32_t dimension, int32_t* out) = 0;
    virtual KXRESULT GetUpperBound(uint32_t dimension, int32_t* out) = 0;
    virtual KXRESULT GetBoundCount(int32_t* out) = 0;
};

// A property that isn't there has the index 0, and an empty name and value. That holds for scripts and
// classes too.
struct KXIVariableDef : KXIUnknown {
    static constexpr KXIID ID = kxi_definition_id(0x302C9280, 0x95A5, 0xCF);
    virtual KXRESULT GetName(KXIString** out) = 0;
    virtual KXRESULT GetTypeInfo(KXITypeDef** out) = 0;
    virtual KXRESULT GetCardinalityKind(KXICardinality* out) = 0;
    virtual KXRESULT GetCardinality(KXIVariableCardinalityDef** out) = 0;
    virtual KXRESULT GetInitialValue(KXIValue** out) = 0;
    virtual KXRESULT GetOverridesAncestorValue(KXBOOL* out) = 0;
    virtual KXRESULT GetReadAccess(KXIAccess* out) = 0; // The success of these two is KXRESULT_TRUE.
    virtual KXRESULT GetWriteAccess(KXIAccess* out) = 0;
    virtual KXRESULT GetIsConstant(KXBOOL* out) = 0;
    virtual KXRESULT GetArgumentKind(KXIPassing* out) = 0;
    virtual KXRESULT GetKind(KXIVariableKind* out) = 0;
    // It tells whether an instance variable's type is a class of the application.
    virtual KXRESULT GetIsLocallyDefined(KXBOOL* out) = 0;
    virtual KXRESULT GetIsUserDefined(KXBOOL* out) = 0;
    virtual KXRESULT GetDimensionCount(uint32_t* out) = 0;
    virtual KXRESULT GetDimensionBounds(uint32_t dimension, KXIBounds* out) = 0;
    virtual KXRESULT GetPropertyName(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT GetPropertyValue(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT FindProperty(uint32_t* index, KXIString* name, KXIString** value) = 0;
    virtual KXRESULT GetPropertyCount(uint32_t* out) = 0;
};
using KXIVariableDefList = KXIListOf<0x6E, KXIVariableDef>;
using KXIClassDefList = KXIListOf<0x6D, KXIClassDef>;
using KXIScriptDefList = KXIListOf<0x6F, KXIScriptDef>;

struct KXIScriptDef : KXIUnknown {
    static constexpr KXIID ID = kxi_definition_id(0x62FE9CE0, 0x95A5, 0xCF);
    virtual KXRESULT GetName(KXIString** out) = 0;
    virtual KXRESULT GetPrototypeText(KXIString** out) = 0;
    virtual KXRESULT GetKind(KXIScriptKind* out) = 0;
    virtual KXRESULT GetReturnType(KXITypeDef** out) = 0;
    virtual KXRESULT GetReturnCardinality(KXIVariableCardinalityDef** out) = 0;
    virtual KXRESULT GetVtableId(uint16_t* out) = 0;
    virtual KXRESULT GetSource(KXIString** out) = 0;
    virtual KXRESULT GetIsScripted(KXBOOL* out) = 0;
    virtual KXRESULT GetIsLocallyDefined(KXBOOL* out) = 0;
    virtual KXRESULT GetIsLocallyScripted(KXBOOL* out) = 0;
    virtual KXRESULT GetExternalUserFunction(KXIString** out) = 0; // the module
    virtual KXRESULT GetSystemFunction(KXIString** out) = 0;       // the module
    virtual KXRESULT GetAliasName(KXIString** out) = 0;
    virtual KXRESULT GetEventIdName(KXIString** out) = 0;
    virtual KXRESULT GetEventId(int32_t* out) = 0; // It is -1 for all but system events.
    virtual KXRESULT GetIsRPCFunction(KXBOOL* out) = 0;
    virtual KXRESULT GetIsExternalEvent(KXBOOL* out) = 0;
    virtual KXRESULT ArgsUpperBound(int32_t* out) = 0;
    virtual KXRESULT GetArgumentAt(uint32_t index, KXIVariableDef** out) = 0;
    virtual KXRESULT GetArgumentList(KXIVariableDefList** out) = 0;
    virtual KXRESULT LocsUpperBound(int32_t* out) = 0;
    virtual KXRESULT GetLocalVariableAt(uint32_t index, KXIVariableDef** out) = 0;
    virtual KXRESULT GetLocalVariableList(KXIVariableDefList** out) = 0;
    virtual KXRESULT GetAccess(KXIAccess* out) = 0;
    virtual KXRESULT GetPropertyName(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT GetPropertyValue(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT FindProperty(uint32_t* index, KXIString* name, KXIString** value) = 0;
    virtual KXRESULT GetPropertyCount(uint32_t* out) = 0;
    virtual KXRESULT GetThrownExceptionAt(uint32_t index, KXIClassDef** out) = 0;
    virtual KXRESULT GetNumThrownExceptions(int32_t* out) = 0;
};

// Variables and scripts begin with those of the most remote ancestor, and what a descendant declares again
// keeps its place. Shared variables follow instance variables, and events follow functions.
struct KXIClassDef : KXITypeDef {
    static constexpr KXIID ID = kxi_definition_id(0x9EC821C0, 0x9590, 0xCF);
    virtual KXRESULT GetAncestor(KXIClassDef** out) = 0;
    virtual KXRESULT GetWithInClass(KXIClassDef** out) = 0;
    virtual KXRESULT GetIsAutoinstantiate(KXBOOL* out) = 0;
    virtual KXRESULT GetNestedClassAt(uint32_t index, KXIClassDef** out) = 0;
    virtual KXRESULT GetNestedClassList(KXIClassDefList** out) = 0;
    virtual KXRESULT GetVariableAt(uint32_t index, KXIVariableDef** out) = 0;
    virtual KXRESULT GetVariableList(KXIVariableDefList** out) = 0;
    virtual KXRESULT GetScriptAt(uint32_t index, KXIScriptDef** out) = 0;
    virtual KXRESULT GetScriptList(KXIScriptDefList** out) = 0;
    // Each argument is a text such as "ref int[1 to 5]". Without a match it succeeds with null.
    virtual KXRESULT FindMatchingFunction(KXIString* name, KXIString* const* arguments, uint32_t count,
                                          KXIScriptDef** out) = 0;
    virtual KXRESULT GetBinEntryText(KXIString** out) = 0;
    virtual KXRESULT GetNumNstClasses(int32_t* out) = 0;
    virtual KXRESULT GetNumVariables(int32_t* out) = 0;
    virtual KXRESULT GetNumScripts(int32_t* out) = 0;
    virtual KXRESULT GetPropertyName(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT GetPropertyValue(uint32_t index, KXIString** out) = 0;
    virtual KXRESULT FindProperty(uint32_t* index, KXIString* name, KXIString** value) = 0;
    virtual KXRESULT GetPropertyCount(uint32_t* out) = 0;
};

// Each of these has a session of its own over the libraries, which ends with the last of its definitions.
KX_API KXRESULT CreateKXIClassDef(KXIString* name, KXIString* libraries, KXIClassDef** out);
KX_API KXRESULT CreateKXIScriptDef(KXIString* name, KXIString* libraries, KXIScriptDef** out);
KX_API KXRESULT CreateKXITypeDef(KXIString* name, KXIString* libraries, KXITypeDef** out);
KX_API KXRESULT CreateKXIClassDefList(KXIClassDefList** out);
KX_API KXRESULT CreateKXIVariableDefList(KXIVariableDefList** out);
KX_API KXRESULT CreateKXIScriptDefList(KXIScriptDefList** out);

// Unlike all others, these hand out a definition without any reference: the receiver takes the first one.
KX_API KXRESULT OBFindClassDefinition(COB_THIS* ctx, KXISession* ignored, const char16_t* name,
                                      KXIClassDef** out);
KX_API KXRESULT OBFindScriptDefinition(COB_THIS* ctx, KXISession* ignored, const char16_t* name,
                                       KXIScriptDef** out);
KX_API KXRESULT OBFindTypeDefinition(COB_THIS* ctx, KXISession* ignored, const char16_t* name,
                                     KXITypeDef** out);

// --- Generators --------------------------------------------------------------------------------------------
// A generator is a tool in a module of its own, which implements the first three interfaces and exports
// `KXRESULT CreateKXIGeneratorFactory(KXIGeneratorFactory** out)`. Such a module is never unloaded.

struct KXIGeneratorDef : KXIUnknown {
    virtual KXRESULT GetName(const char16_t** out) = 0;
};
struct KXIGenerator : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x46);
    virtual KXRESULT Reserved3() = 0; // The engine never calls it.
    virtual KXRESULT GetDefinition(KXIGeneratorDef** out) = 0;
};
struct KXIGeneratorFactory : KXIUnknown {
    virtual KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) = 0;
};

struct KXIGeneratorDefIterator : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x49);
    virtual KXRESULT First(KXIGeneratorDef** out) = 0;
    virtual KXRESULT Next(KXIGeneratorDef** out) = 0;
    virtual KXRESULT GetCount(uint32_t* out) = 0;
};

// Registrations lie in the settings store, and name their modules by full paths.
struct KXIGeneratorRegistry : KXIUnknown {
    static constexpr KXIID ID = kxi_id(0x48);
    virtual KXRESULT RegisterGenerator(const KXCLSID& id, int32_t object_type, KXIString* module) = 0;
    virtual KXRESULT UnregisterGenerator(const KXCLSID& id) = 0;
    virtual KXRESULT GetGeneratorDefinitions(int32_t object_type, KXIGeneratorDefIterator** out) = 0;
    virtual KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) = 0;
};

KX_API KXRESULT CreateKXIGeneratorRegistry(KXIGeneratorRegistry** out);

// --- Utilities ---------------------------------------------------------------------------------------------

// The text of an id is like "{70E5D401-94BA-11D0-98A8-00805F8A0DA5}". An id is written only on success.
KX_API KXRESULT KXUtil_StringForKXIID(const KXIID& id, KXIString** out);
KX_API KXRESULT KXUtil_StringForKXCLSID(const KXCLSID& id, KXIString** out);
KX_API KXRESULT KXUtil_KXIIDForString(KXIString* text, KXIID* out);
KX_API KXRESULT KXUtil_KXCLSIDForString(KXIString* text, KXCLSID* out);
KX_API KXBOOL KXUtil_IsEqualKXIID(const KXIID& a, const KXIID& b);
KX_API KXBOOL KXUtil_IsEqualKXCLSID(const KXCLSID& a, const KXCLSID& b);
KX_API KXRESULT KXUtil_CopyKXIID(KXIID* to, const KXIID& from);
KX_API KXRESULT KXUtil_CopyKXCLSID(KXCLSID* to, const KXCLSID& from);
KX_API KXRESULT KXUtil_DescriptionFor(KXRESULT result, KXIString** out);
// Every library of the list, in which ';' separates them, gets the directory in place of its own.
KX_API KXRESULT KXUtil_ReplaceLibraryPathsIn(KXIString* libraries, KXIString* directory, KXIString** out);
// Hands out and clears the calling thread's error information. It fails when there is none.
KX_API KXRESULT KXUtil_TakeErrorInfo(KXIString** description, KXIString** source);
