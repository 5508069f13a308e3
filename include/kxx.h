// The interface between the engine and extension modules, and host programs. It needs no other header of the
// engine; docs/extensions.md tells how to use it.
//
// The order of an interface's operations is a binary contract, so none has a destructor. A session, and all
// that comes from it, belongs to one thread.
//
// Texts are UTF-16. A module that defines KXX_ANSI before it includes this header, and whose KXX_GetVersion
// answers KXX_VERSION, exchanges texts in the engine's code page instead.
#pragma once

#include <cstdint>

#define KXX_EXPORT extern "C" __attribute__((visibility("default")))

#ifdef KXX_ANSI
using kxChar = char;
constexpr uint32_t KXX_VERSION = 0x0A00;
#else
using kxChar = char16_t;
constexpr uint32_t KXX_VERSION = 0x10A00;
#endif

// --- Results, types and handles ----------------------------------------------------------------------------

using kxResult = int32_t;
constexpr kxResult KXNI_OK = 0;
constexpr kxResult KXNI_E_NULL_ARGUMENT = -4; // A pointer is null, or names nothing.
constexpr kxResult KXNI_E_INACCESSIBLE = -5;
constexpr kxResult KXNI_E_ARGUMENT_COUNT = -6;
constexpr kxResult KXNI_E_REFERENCE_ARGUMENT = -7;
constexpr kxResult KXNI_E_AMBIGUOUS = -8;
constexpr kxResult KXNI_E_CALL_FAILED = -9;
constexpr kxResult KXNI_E_TYPE_MISMATCH = -10;
constexpr kxResult KXNI_E_ARGUMENT_LIST = -11;
constexpr kxResult KXNI_E_NO_RUNTIME = -12;
constexpr kxResult KXNI_E_NO_APPLICATION = -14;
constexpr kxResult KXNI_E_BAD_METHOD_ID = -15;
constexpr kxResult KXNI_E_READ_ONLY = -16;

// Types from 0x4000 up are classes and enumerations.
enum KXType : uint16_t {
    KXT_NONE = 0,
    KXT_INT = 1,
    KXT_LONG = 2,
    KXT_REAL = 3,
    KXT_DOUBLE = 4,
    KXT_DECIMAL = 5,
    KXT_STRING = 6,
    KXT_BOOLEAN = 7,
    KXT_ANY = 8,
    KXT_UINT = 9,
    KXT_ULONG = 10,
    KXT_BLOB = 11,
    KXT_DATE = 12,
    KXT_TIME = 13,
    KXT_DATETIME = 14,
    KXT_CHAR = 18,
    KXT_LONGLONG = 20,
    KXT_BYTE = 21,
};

enum KXGroupKind : uint32_t {
    KXG_APPLICATION,
    KXG_ROWBOARD,
    KXG_FUNCTION,
    KXG_MENU,
    KXG_PROXY,
    KXG_STRUCTURE,
    KXG_USEROBJECT,
    KXG_WINDOW,
    KXG_OTHER,
};

constexpr uint16_t KX_NO_INDEX = 0xFFFF;       // There is no such routine, field, variable or event.
constexpr uint16_t KX_INDIRECT_FIELD = 0x8000; // This bit marks the index of a field that a function reads.

// Classes and groups are good as long as the session. What a getter gives is good while its place keeps the
// value. What the session makes lies in the current frame, which ends with the module's call at the latest.
using kxBoolean = uint16_t; // It is 1 or 0.
using kxInstance = class OB_OBJECT*;
using kxRuntimeClass = class OB_RUNTIME_CLASS*;
using kxGroupData = struct OB_GROUP*;
using kxArray = struct OB_NARRAY*;
using kxDecimal = struct ShrDecimal*;
using kxString = struct KXStringHandle*;
using kxBlob = struct KXBlobHandle*;
using kxDate = struct KXDateHandle*;
using kxTime = struct KXTimeHandle*;
using kxDateTime = struct KXDateTimeHandle*;

struct KXBounds {
    int32_t upper;
    int32_t lower;
};

struct KXArrayDescription {
    uint32_t unbounded;
    kxGroupData group; // Only elements of a class have one.
    uint16_t type;
    uint16_t dimensions;
    KXBounds bounds[1]; // There is one pair for each dimension.
};

// --- Values and calls --------------------------------------------------------------------------------------

// It stands for an argument, a result or a variable. A getter gives 0 for a null value and for a value of
// another kind. A setter copies its value, and needs a place of just its type or of the type `any`.
struct IKX_Value {
    virtual kxRuntimeClass GetClass() = 0;
    virtual uint16_t GetType() = 0;
    virtual uint32_t IsArray() = 0;
    virtual uint32_t IsObject() = 0;
    virtual uint32_t IsEnumerated() = 0;
    virtual uint32_t IsReference() = 0;
    virtual uint32_t IsNull() = 0;
    virtual kxResult Nullify() = 0;

    virtual int16_t GetInt() = 0;
    virtual uint16_t GetUint() = 0;
    virtual kxBoolean GetBool() = 0;
    virtual int32_t GetLong() = 0;
    virtual uint32_t GetUlong() = 0;
    virtual float GetReal() = 0;
    virtual double GetDouble() = 0;
    virtual kxDecimal GetDecimal() = 0;
    virtual char16_t GetChar() = 0;
    virtual kxString GetString() = 0;
    virtual kxInstance GetObject() = 0;
    virtual kxArray GetArray() = 0; // A null array has a handle too.
    virtual kxTime GetTime() = 0;
    virtual kxDate GetDate() = 0;
    virtual kxDateTime GetDateTime() = 0;
    virtual int64_t GetLongLong() = 0;
    virtual kxBlob GetBlob() = 0;

    virtual kxResult SetInt(int16_t value) = 0;
    virtual kxResult SetUint(uint16_t value) = 0;
    virtual kxResult SetBool(kxBoolean value) = 0;
    virtual kxResult SetLong(int32_t value) = 0; // It sets enumerated values too.
    virtual kxResult SetUlong(uint32_t value) = 0;
    virtual kxResult SetReal(float value) = 0;
    virtual kxResult SetDouble(double value) = 0;
    virtual kxResult SetDecimal(kxDecimal value) = 0;
    virtual kxResult SetChar(char16_t value) = 0;
    virtual kxResult SetStringHandle(kxString value) = 0;
    virtual kxResult SetString(const kxChar* text) = 0;
    virtual kxResult SetArray(kxArray value) = 0;
    virtual kxResult SetTime(kxTime value) = 0;
    virtual kxResult SetDate(kxDate value) = 0;
    virtual kxResult SetDateTime(kxDateTime value) = 0;
    virtual kxResult SetLongLong(int64_t value) = 0;
    virtual kxResult SetBlob(kxBlob value) = 0;
    virtual kxResult SetObject(kxInstance value) = 0;

    virtual uint32_t IsReadOnly() = 0;
    virtual uint8_t GetByte() = 0;
    virtual kxResult SetByte(uint8_t value) = 0;
};

struct IKX_Arguments {
    virtual int16_t GetCount() = 0;
    virtual IKX_Value* GetAt(int16_t index) = 0; // The first one has index 0.
};

// It describes one call, in either direction.
struct KXCallRecord {
    IKX_Arguments* arguments = nullptr;
    IKX_Value* result = nullptr;
    kxRuntimeClass result_class = nullptr; // A routine that returns an object declares it.
};

// --- Result sets -------------------------------------------------------------------------------------------

struct KXDateCell {
    uint16_t year, month, day, reserved;
};
struct KXTimeCell {
    uint16_t hour, minute, second, reserved;
    uint32_t microsecond;
};
struct KXDateTimeCell {
    KXDateCell date;
    KXTimeCell time;
};

// It receives one cell. Integers and booleans lie in 32 bits, although the length of an int or uint is 2.
// Strings and decimals are UTF-16 texts, whose length counts their units with the terminator.
struct IKX_RSItemData {
    virtual void SetNull() = 0;
    virtual void SetData(uint32_t length, const void* data) = 0;
};

constexpr uint32_t KX_COLUMN_NAME_SIZE = 1024; // A name's buffer has room for so many units.

// It reads a table whose rows and columns count from 1. A column has one of the types from KXT_INT to
// KXT_BOOLEAN, KXT_UINT, KXT_ULONG, KXT_DATE, KXT_TIME and KXT_DATETIME; larger integers travel as decimals.
struct IKX_ResultSetAccessor {
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual uint32_t GetRowCount() = 0;
    virtual uint32_t GetColumnCount() = 0;
    // Each of the three pointers may be null.
    virtual void DescribeColumn(uint32_t column, char16_t* name, uint32_t* type, uint32_t* extra) = 0;
    virtual uint32_t FetchItem(uint32_t row, uint32_t column, IKX_RSItemData* receiver) = 0; // 1: done
};

// --- The session -------------------------------------------------------------------------------------------

// The typed families have one operation for each of these rows: GetIntField, GetLongField and so on.
#define KXX_TYPES_BEFORE_STRING(X)                                                                           \
    X(Int, int16_t, KXT_INT)                                                                                 \
    X(Long, int32_t, KXT_LONG)                                                                               \
    X(Real, float, KXT_REAL)                                                                                 \
    X(Double, double, KXT_DOUBLE)                                                                            \
    X(Decimal, kxDecimal, KXT_DECIMAL)
#define KXX_TYPES_AFTER_STRING(X)                                                                            \
    X(Boolean, kxBoolean, KXT_BOOLEAN)                                                                       \
    X(Uint, uint16_t, KXT_UINT)                                                                              \
    X(Ulong, uint32_t, KXT_ULONG)                                                                            \
    X(Blob, kxBlob, KXT_BLOB)                                                                                \
    X(Date, kxDate, KXT_DATE)                                                                                \
    X(Time, kxTime, KXT_TIME)                                                                                \
    X(DateTime, kxDateTime, KXT_DATETIME)                                                                    \
    X(Char, char16_t, KXT_CHAR)                                                                              \
    X(LongLong, int64_t, KXT_LONGLONG)                                                                       \
    X(Object, kxInstance, KXT_NONE)
#define KXX_ITEM_GETTERS(X)                                                                                  \
    KXX_TYPES_BEFORE_STRING(X) X(String, kxString, KXT_STRING) KXX_TYPES_AFTER_STRING(X)
#define KXX_ITEM_SETTERS(X)                                                                                  \
    KXX_TYPES_BEFORE_STRING(X)                                                                               \
    X(StringHandle, kxString, KXT_STRING)                                                                    \
    X(String, const Unit*, KXT_STRING)                                                                       \
    KXX_TYPES_AFTER_STRING(X)
#define KXX_GETTERS(X) KXX_ITEM_GETTERS(X) X(Array, kxArray, KXT_NONE)
#define KXX_SETTERS(X) KXX_ITEM_SETTERS(X) X(Array, kxArray, KXT_NONE)

// A getter that finds no value of its kind gives 0 and says null. A setter copies its value, and refuses a
// place of another kind with KXNI_E_TYPE_MISMATCH; here all integers up to 32 bits are of one kind.
#define KXX_ADD_ARGUMENT(Name, T, type)                                                                      \
    virtual kxResult Add##Name##Argument(KXCallRecord* call, T value, kxBoolean is_null) = 0;
#define KXX_GET_FIELD(Name, T, type)                                                                         \
    virtual T Get##Name##Field(kxInstance object, uint16_t field, kxBoolean* is_null) = 0;
#define KXX_SET_FIELD(Name, T, type)                                                                         \
    virtual kxResult Set##Name##Field(kxInstance object, uint16_t field, T value) = 0;
#define KXX_GET_SHARED(Name, T, type)                                                                        \
    virtual T Get##Name##SharedVar(kxGroupData group, uint16_t variable, kxBoolean* is_null) = 0;
#define KXX_SET_SHARED(Name, T, type)                                                                        \
    virtual kxResult Set##Name##SharedVar(kxGroupData group, uint16_t variable, T value) = 0;
#define KXX_GET_GLOBAL(Name, T, type)                                                                        \
    virtual T Get##Name##GlobalVar(uint16_t variable, kxBoolean* is_null) = 0;
#define KXX_SET_GLOBAL(Name, T, type) virtual kxResult Set##Name##GlobalVar(uint16_t variable, T value) = 0;
#define KXX_GET_ITEM(Name, T, type)                                                                          \
    virtual T Get##Name##ArrayItem(kxArray array, const int32_t* subscripts, kxBoolean* is_null) = 0;
#define KXX_SET_ITEM(Name, T, type)                                                                          \
    virtual kxResult Set##Name##ArrayItem(kxArray array, const int32_t* subscripts, T value) = 0;

struct IKX_Marshaler;

// All that native code can do to a running application. Names of script things are found in any case.
template <class Unit>
struct IKX_SessionOf {
    virtual uint32_t Release() = 0; // It empties the current frame, and ends a session that a host has made.

    virtual kxRuntimeClass GetClass(kxInstance object) = 0;
    virtual kxGroupData GetSystemGroup() = 0;

    // An empty signature finds the first routine of the name; others are in the engine's own code. Overloads
    // are told apart by the second function, whose argument types read "long, ref string[]".
    virtual uint16_t FindRoutineIndex(kxRuntimeClass type, const Unit* name, uint32_t is_event,
                                      const Unit* signature, uint32_t public_only) = 0;
    virtual uint16_t FindRoutineBySignature(kxRuntimeClass type, const Unit* name, uint32_t is_event,
                                            const Unit* argument_types) = 0;
    // It finds only an event that has a script.
    virtual uint16_t FindEventRoutine(kxRuntimeClass type, const Unit* system_event) = 0;
    // A record serves any number of calls, until it is disposed of.
    virtual kxResult PrepareCall(kxRuntimeClass type, uint16_t routine, KXCallRecord* call) = 0;
    virtual void DisposeCall(KXCallRecord* call) = 0;

    // Holds are counted. Local ones end with the module's call, global ones with the session.
    virtual void HoldLocal(kxInstance object) = 0;
    virtual void ReleaseLocal(kxInstance object) = 0;
    virtual void HoldGlobal(kxInstance object) = 0;
    virtual void ReleaseGlobal(kxInstance object) = 0;
    virtual void OpenLocalFrame() = 0;
    virtual void CloseLocalFrame() = 0;

    KXX_SETTERS(KXX_ADD_ARGUMENT)
    virtual kxResult CallClassRoutine(kxRuntimeClass type, uint16_t routine, KXCallRecord* call) = 0;
    virtual kxResult CallObjectRoutine(kxInstance object, uint16_t routine, KXCallRecord* call) = 0;
    virtual kxResult FireEvent(kxInstance object, uint16_t routine, KXCallRecord* call) = 0;
    // The script that called the module gets the exception which is pending when the module returns.
    virtual uint32_t IsExceptionPending() = 0;
    virtual kxInstance GetPendingException() = 0;
    virtual void ClearException() = 0;
    virtual void RaiseException(kxInstance exception) = 0;

    virtual kxGroupData GetCurrentGroup() = 0;
    virtual kxGroupData FindGroup(const Unit* name, uint32_t kind) = 0;
    virtual kxRuntimeClass FindClass(kxGroupData group, const Unit* name) = 0;
    virtual kxRuntimeClass FindClassById(kxGroupData group, uint16_t type) = 0;
    virtual const Unit* GetClassName(kxRuntimeClass type) = 0;
    virtual kxRuntimeClass GetAncestorClass(kxRuntimeClass type) = 0;
    virtual kxRuntimeClass GetSystemClass(kxRuntimeClass type) = 0;
    virtual uint32_t IsAutoInstantiated(kxRuntimeClass type) = 0;
    virtual kxInstance NewObject(kxRuntimeClass type) = 0;

    // Indirect fields can only be read.
    virtual uint16_t FindFieldIndex(kxRuntimeClass type, const Unit* name) = 0;
    virtual uint16_t GetFieldType(kxRuntimeClass type, uint16_t field) = 0;
    virtual uint32_t GetFieldCount(kxRuntimeClass type) = 0;
    virtual const Unit* GetFieldName(kxRuntimeClass type, uint16_t field) = 0;
    virtual uint32_t IsFieldNull(kxInstance object, uint16_t field) = 0;
    virtual void NullifyField(kxInstance object, uint16_t field) = 0;
    virtual kxBoolean IsFieldArray(kxRuntimeClass type, uint16_t field) = 0;
    virtual uint32_t IsFieldObject(kxRuntimeClass type, uint16_t field) = 0;
    virtual kxResult RefreshField(kxInstance object, uint16_t field) = 0; // Its control shows the new value.
    KXX_GETTERS(KXX_GET_FIELD)
    KXX_SETTERS(KXX_SET_FIELD)

    virtual uint16_t FindSharedVarIndex(kxGroupData group, const Unit* name) = 0;
    virtual uint16_t GetSharedVarType(kxGroupData group, uint16_t variable) = 0;
    virtual uint32_t IsSharedVarNull(kxGroupData group, uint16_t variable) = 0;
    virtual void NullifySharedVar(kxGroupData group, uint16_t variable) = 0;
    virtual kxBoolean IsSharedVarArray(kxGroupData group, uint16_t variable) = 0;
    virtual uint32_t IsSharedVarObject(kxGroupData group, uint16_t variable) = 0;
    KXX_GETTERS(KXX_GET_SHARED)
    KXX_SETTERS(KXX_SET_SHARED)

    // Global variables are those that the application declares.
    virtual uint16_t FindGlobalVarIndex(const Unit* name) = 0;
    virtual uint16_t GetGlobalVarType(uint16_t variable) = 0;
    virtual uint32_t IsGlobalVarNull(uint16_t variable) = 0;
    virtual void NullifyGlobalVar(uint16_t variable) = 0;
    virtual kxBoolean IsGlobalVarArray(uint16_t variable) = 0;
    virtual uint32_t IsGlobalVarObject(uint16_t variable) = 0;
    KXX_GETTERS(KXX_GET_GLOBAL)
    KXX_SETTERS(KXX_SET_GLOBAL)

    virtual kxBoolean HasNativeObject(kxInstance object) = 0;
    virtual void* GetObjectWord(kxInstance object) = 0; // It is the IKX_NativeObject of an instance with one.

    // An item has one subscript for each dimension. Writing makes an unbounded array grow; outside the bounds
    // of others it does nothing.
    virtual kxArray NewBoundedValueArray(uint16_t type, uint16_t dimensions, const KXBounds* bounds) = 0;
    virtual kxArray NewUnboundedValueArray(uint16_t type) = 0;
    virtual kxArray NewBoundedObjectArray(kxRuntimeClass type, uint16_t dimensions,
                                          const KXBounds* bounds) = 0;
    virtual kxArray NewUnboundedObjectArray(kxRuntimeClass type) = 0;
    virtual uint32_t GetArrayLength(kxArray array) = 0;
    virtual KXArrayDescription* DescribeArray(kxArray array) = 0;
    virtual kxResult FreeArrayDescription(KXArrayDescription* description) = 0;
    virtual uint32_t IsArrayItemNull(kxArray array, const int32_t* subscripts) = 0;
    virtual void NullifyArrayItem(kxArray array, const int32_t* subscripts) = 0;
    virtual uint16_t GetArrayItemType(kxArray array, const int32_t* subscripts) = 0;
    KXX_ITEM_GETTERS(KXX_GET_ITEM)
    KXX_ITEM_SETTERS(KXX_SET_ITEM)

    virtual kxString NewString(const Unit* text) = 0;
    virtual kxResult SetString(kxString string, const Unit* text) = 0;
    virtual uint32_t GetLength(kxString string) = 0; // It counts UTF-16 units for every module.
    virtual const Unit* GetString(kxString string) = 0;
    virtual kxBlob NewBlob(const void* data, uint32_t length) = 0;
    virtual kxResult SetBlob(kxBlob blob, const void* data, uint32_t length) = 0;
    virtual uint32_t GetBlobLength(kxBlob blob) = 0;
    virtual void* GetBlob(kxBlob blob) = 0;

    virtual kxDate NewDate() = 0;
    virtual kxTime NewTime() = 0;
    virtual kxDateTime NewDateTime() = 0;
    // What is no date or time, such as 30 February, is refused with KXNI_E_TYPE_MISMATCH.
    virtual kxResult SetDate(kxDate date, int16_t year, int16_t month, int16_t day) = 0;
    virtual kxResult SetTime(kxTime time, int16_t hour, int16_t minute, double second) = 0;
    virtual kxResult SetDateTime(kxDateTime moment, int16_t year, int16_t month, int16_t day, int16_t hour,
                                 int16_t minute, double second) = 0;
    virtual kxResult CopyDateTime(kxDateTime to, kxDateTime from) = 0;
    virtual kxResult BreakDownDate(kxDate date, uint16_t* year, uint16_t* month, uint16_t* day) = 0;
    virtual kxResult BreakDownTime(kxTime time, uint16_t* hour, uint16_t* minute, double* second) = 0;
    virtual kxResult BreakDownDateTime(kxDateTime moment, uint16_t* year, uint16_t* month, uint16_t* day,
                                       uint16_t* hour, uint16_t* minute, double* second) = 0;
    virtual Unit* DateAsText(kxDate date) = 0;
    virtual void FreeDateText(Unit* text) = 0;
    virtual Unit* TimeAsText(kxTime time) = 0;
    virtual void FreeTimeText(Unit* text) = 0;
    virtual Unit* DateTimeAsText(kxDateTime moment) = 0;
    virtual void FreeDateTimeText(Unit* text) = 0;
    virtual kxDecimal NewDecimal() = 0;
    virtual kxResult SetDecimal(kxDecimal decimal, const Unit* text) = 0; // What is no number becomes 0.
    virtual Unit* DecimalAsText(kxDecimal decimal) = 0;
    virtual void FreeDecimalText(Unit* text) = 0;

    // A proxy hands the calls of its class's own routines to its marshaler, and destroys that when it ends.
    virtual kxInstance NewProxy(kxRuntimeClass type) = 0;
    virtual uint32_t AttachMarshaler(kxInstance proxy, IKX_Marshaler* marshaler) = 0;
    virtual IKX_Marshaler* GetAttachedMarshaler(kxInstance proxy) = 0;

    // A taken value outlives the frame. A result or an argument passed by value is null afterwards, unless it
    // is an array.
    virtual IKX_Value* TakeValue(IKX_Value* value) = 0;
    virtual IKX_Value* TakeArrayItemValue(kxArray array, const int32_t* subscripts) = 0;
    virtual void SetValue(IKX_Value* to, IKX_Value* from) = 0;
    virtual kxResult SetArrayItemValue(kxArray array, const int32_t* subscripts, IKX_Value* from) = 0;
    virtual kxResult FreeTakenValue(IKX_Value* value) = 0;

    // The names of properties compare exactly.
    virtual void* SetSessionProperty(const Unit* name, void* data) = 0;
    virtual void* GetSessionProperty(const Unit* name) = 0;
    virtual void RemoveSessionProperty(const Unit* name) = 0;
    virtual kxBoolean ServePendingRequest() = 0;
    virtual int32_t EnumValueByName(const Unit* enumeration, const Unit* item) = 0; // -1: there is none
    virtual const Unit* EnumNameByValue(const Unit* enumeration, int32_t value) = 0;

    // The `GetAny` functions reach only places of the type `any`.
    virtual IKX_Value* GetAnyField(kxInstance object, uint16_t field, kxBoolean* is_null) = 0;
    virtual IKX_Value* GetAnySharedVar(kxGroupData group, uint16_t variable, kxBoolean* is_null) = 0;
    virtual IKX_Value* GetAnyGlobalVar(uint16_t variable, kxBoolean* is_null) = 0;
    virtual IKX_Value* GetAnyArrayItem(kxArray array, const int32_t* subscripts, kxBoolean* is_null) = 0;

    virtual kxInstance WrapResultSet(IKX_ResultSetAccessor* accessor) = 0;
    virtual IKX_ResultSetAccessor* OpenResultSetAccessor(kxInstance result_set) = 0;
    virtual uint32_t CloseResultSetAccessor(IKX_ResultSetAccessor* accessor) = 0;
    virtual uint32_t IsRestartPending() = 0;
    virtual uint32_t AnyVisualObjectsOpen() = 0;
    virtual void Reserved270(uintptr_t) = 0;

    KXX_ADD_ARGUMENT(Byte, uint8_t, KXT_BYTE)
    KXX_GET_FIELD(Byte, uint8_t, KXT_BYTE)
    KXX_SET_FIELD(Byte, uint8_t, KXT_BYTE)
    KXX_GET_SHARED(Byte, uint8_t, KXT_BYTE)
    KXX_SET_SHARED(Byte, uint8_t, KXT_BYTE)
    KXX_GET_GLOBAL(Byte, uint8_t, KXT_BYTE)
    KXX_SET_GLOBAL(Byte, uint8_t, KXT_BYTE)
    KXX_GET_ITEM(Byte, uint8_t, KXT_BYTE)
    KXX_SET_ITEM(Byte, uint8_t, KXT_BYTE)

    // Byte texts that come as `const char*` are copies, which stay until this frees them or the session ends.
    virtual void Reserved280(const Unit* text) = 0;
    virtual kxResult SetByteArrayItemWithInfo(kxArray array, const int32_t* subscripts, uint8_t value,
                                              KXArrayDescription* description) = 0;
    virtual void Reserved282() = 0;
    virtual void Reserved283() = 0;
    virtual void Reserved284() = 0;
    virtual void Reserved285() = 0;
    virtual void Reserved286() = 0;
    virtual void Reserved287() = 0;
    virtual void Reserved288() = 0;
    virtual void Reserved289() = 0;
    virtual void Reserved290() = 0;
};

using IKX_Session = IKX_SessionOf<kxChar>;
using IKX_SessionA = IKX_SessionOf<char>;

// --- What a module supplies --------------------------------------------------------------------------------

using kxWindow = uint32_t;
using kxDeviceContext = uint32_t;

// It implements one instance of a module's class. Methods are numbered from 0: the class's events first, then
// its functions. A result other than KXNI_OK becomes a KXXRuntimeError in the script.
struct IKX_NativeObject {
    virtual kxResult Invoke(IKX_Session* session, kxInstance object, uint16_t method, KXCallRecord* call) = 0;
    virtual void Destroy() = 0;
    virtual void Reserved2() {}

    // Only visual objects are asked these.
    virtual const char16_t* WindowClassName() { return nullptr; }
    virtual kxWindow CreateControl(uint32_t /*ex_style*/, const char16_t* /*text*/, uint32_t /*style*/,
                                   int32_t /*x*/, int32_t /*y*/, int32_t /*width*/, int32_t /*height*/,
                                   kxWindow /*parent*/, uintptr_t /*module*/) {
        return 0;
    }
    // It gives the number of the system event that the message is for scripts.
    virtual uint16_t EventId(kxWindow, uint32_t /*message*/, uintptr_t /*wparam*/, intptr_t /*lparam*/) {
        return KX_NO_INDEX;
    }
};

struct IKX_Marshaler {
    virtual kxResult Invoke(IKX_Session* session, kxInstance proxy, const kxChar* routine,
                            KXCallRecord* call) = 0;
    virtual const void* ModuleAddress() = 0; // It answers kx_this_module().
    virtual void Destroy() = 0;
};

static inline const void* kx_this_module() {
    static const char inside = 0;
    return &inside;
}

// It tells where to draw a class that has no window, as in a designer. The rest comes from whoever asks.
struct KXDrawRecord {
    int32_t x, y, width, height;
    uintptr_t first, second;
    uint32_t first_flag, second_flag; // Each is 1 or 0.
    uintptr_t last, third;
};

enum KXNotice : uint32_t {
    KXN_ATTACH = 1, // The session makes its first object of the module.
    KXN_DETACH = 2, // That session ends. It still answers.
};

// A module defines those of these entries that it needs.
KXX_EXPORT uint32_t KXX_GetVersion(); // It answers KXX_VERSION. A module without it has byte texts.
KXX_EXPORT const kxChar* KXX_GetDescription();
KXX_EXPORT kxResult KXX_CreateNonVisualObject(IKX_Session* session, kxInstance object,
                                              const kxChar* class_name, IKX_NativeObject** out);
KXX_EXPORT kxResult KXX_CreateVisualObject(IKX_Session* session, kxInstance object, const kxChar* class_name,
                                           IKX_NativeObject** out);
KXX_EXPORT kxResult KXX_InvokeGlobalFunction(IKX_Session* session, const kxChar* name, KXCallRecord* call);
KXX_EXPORT kxResult KXX_DrawVisualObject(kxDeviceContext dc, const kxChar* class_name,
                                         const KXDrawRecord* record);
KXX_EXPORT void KXX_Notify(IKX_Session* session, uint32_t notice);

// --- Windows, for visual objects ---------------------------------------------------------------------------
// The engine exports these functions. Their texts are UTF-16 for every module, and colours are 0x00BBGGRR.

constexpr uint32_t KXW_SIZE = 0x0005;
constexpr uint32_t KXW_FOCUS_GAINED = 0x0007;
constexpr uint32_t KXW_FOCUS_LOST = 0x0008;
constexpr uint32_t KXW_PAINT = 0x000F;
constexpr uint32_t KXW_WANTED_KEYS = 0x0087; // The answer tells which keys the window keeps from its form.
constexpr uint32_t KXW_KEY_DOWN = 0x0100;
constexpr uint32_t KXW_CHARACTER = 0x0102; // wparam: the UTF-16 unit that was typed
constexpr uint32_t KXW_MOUSE_MOVE = 0x0200;
constexpr uint32_t KXW_LEFT_BUTTON_DOWN = 0x0201;
constexpr uint32_t KXW_LEFT_BUTTON_UP = 0x0202;
constexpr uint32_t KXW_USER = 0x0400; // A module's own messages begin here.

constexpr intptr_t KXW_WANTS_TAB = 2;
constexpr intptr_t KXW_WANTS_ENTER_AND_ESCAPE = 4;

struct KXRect {
    int32_t left, top, right, bottom;
};

using KXWindowProc = intptr_t (*)(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam);

// The class and its module stay as long as the process. The result is 0 when another procedure has the name.
KXX_EXPORT uint32_t KXW_RegisterClass(const char16_t* name, KXWindowProc procedure);
KXX_EXPORT kxWindow KXW_CreateWindow(const char16_t* class_name, uint32_t ex_style, const char16_t* text,
                                     uint32_t style, int32_t x, int32_t y, int32_t width, int32_t height,
                                     kxWindow parent);
KXX_EXPORT intptr_t KXW_DefaultProc(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam);
KXX_EXPORT intptr_t KXW_Send(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam);
// Any thread may call it: so a module's own thread reaches the window's, and through it the session. To the
// window 0 it goes to the calling thread.
KXX_EXPORT void KXW_Post(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam);
KXX_EXPORT void KXW_DestroyWindow(kxWindow window); // It is for the thread that made the window.
KXX_EXPORT void KXW_SetFocus(kxWindow window);      // A control that takes keys calls it when it is clicked.
// The window gets the mouse's messages, wherever that is, until the window 0 is given.
KXX_EXPORT void KXW_SetCapture(kxWindow window);
KXX_EXPORT void KXW_SetData(kxWindow window, void* data);
KXX_EXPORT void* KXW_GetData(kxWindow window);
KXX_EXPORT void KXW_GetClientRect(kxWindow window, KXRect* out);
KXX_EXPORT void KXW_Invalidate(kxWindow window);
KXX_EXPORT uint16_t KXW_FindEvent(const char16_t* system_event); // It gives the number for EventId.

// A procedure answers KXW_PAINT with this call, and draws when it is called back.
KXX_EXPORT void KXW_Paint(kxWindow window, void (*draw)(kxWindow window, kxDeviceContext dc));
KXX_EXPORT void KXW_FillRect(kxDeviceContext dc, const KXRect* rect, uint32_t color);
KXX_EXPORT void KXW_DrawText(kxDeviceContext dc, int32_t x, int32_t y, const char16_t* text, uint32_t color);

// --- Host programs -----------------------------------------------------------------------------------------

// A session lives until the host releases it. StartApplication runs the open event, serves the windows, runs
// the close event, and leaves the session to the host also when it answers KXNI_E_NO_APPLICATION.
struct IKX_VM {
    virtual kxResult NewSessionA(const char* application, const char* const* libraries, uint16_t count,
                                 IKX_SessionA** out) = 0;
    virtual kxResult StartApplicationA(const char* application, const char* const* libraries, uint16_t count,
                                       const char* command_line, IKX_SessionA** out) = 0;
    virtual void Reserved2(uintptr_t) = 0;
    virtual kxResult NewSession(const char16_t* application, const char16_t* const* libraries, uint16_t count,
                                IKX_SessionOf<char16_t>** out) = 0;
    virtual kxResult StartApplication(const char16_t* application, const char16_t* const* libraries,
                                      uint16_t count, const char16_t* command_line,
                                      IKX_SessionOf<char16_t>** out) = 0;
};

KXX_EXPORT kxResult KX_GetVM(IKX_VM** out);

// Runs what scripts have posted, and the message loop until they have no more windows open. It must be called
// by the thread that opened them. A script may have asked for a restart, which IsRestartPending tells.
KXX_EXPORT void KX_ServeWindows(IKX_SessionOf<char16_t>* session);
KXX_EXPORT void KX_ServeWindowsA(IKX_SessionA* session);
