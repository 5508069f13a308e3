// The session that native code sees, in both widths of text. Its operations convert what crosses the border,
// and leave the work to the files beside this one.
#include "classes/instances/obcreate.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "distrib/obsession.h"
#include "engine/errors/rterror.h"
#include "h/obhost.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/requests/obdispatch.h"
#include "host/requests/obqueue.h"
#include "host/run/fnrun.h"
#include "native/extensions/kxcalls.h"
#include "native/extensions/kxdata.h"
#include "native/extensions/kxproxy.h"
#include "native/extensions/kxtext.h"
#include "native/results/kxresultset.h"
#include "numbers/classes.h"

#include <cmath>
#include <cstring>

namespace {

// --- Values ------------------------------------------------------------------------------------------------

// It is a module's value, borrowed for one store.
template <class T>
struct Given {
    Given(const T& value, uint16_t type) : cell(kx_lend(value, type)) {}
    const OBDATA cell;
};
// Byte text has to be widened before it can be lent. `wide` must stay declared ahead of `cell`:
// members are initialized in that order, and the cell borrows the widened text, which lives as
// long as this object.
template <>
struct Given<const char*> {
    Given(const char* bytes, uint16_t type) : wide(bytes), cell(kx_lend(wide.text(), type)) {}
    const KXWide wide;
    const OBDATA cell;
};

// A null value gives a place without a cell, which the helpers below accept. The cast takes for
// granted that the value is a CKX_Value, as those made by the session are.
KXPlace place_of(IKX_Value* value) {
    return value ? static_cast<CKX_Value*>(value)->place() : KXPlace{};
}

uint16_t type_of(const KXPlace& place) {
    return place.cell ? place.cell->type : uint16_t{OB_VOID};
}
// A place without a cell counts as null, so asking about a variable or item that wasn't found
// answers true instead of reading through a null pointer.
bool is_null(const KXPlace& place) {
    return !place.cell || place.cell->is_null();
}
bool is_array(const KXPlace& place) {
    return place.cell && place.cell->is_array();
}
// The cell is read only once its type names a class. A missing cell has the type OB_VOID, so this
// relies on OB_VOID naming none.
bool is_object(const KXPlace& place) {
    return ob_names_class(type_of(place)) && place.cell->storage() == OB_KIND_POINTER;
}

// The items that a module leaves out of an array of `any` are null.
bool begin_as_null(COB_THIS* ctx, OB_NARRAY* array, void* item) {
    // The ordinary initialization runs first and the null flag is added to what it leaves. The
    // cast below requires items that are OBDATA, so this callback suits arrays of `any` and no
    // others.
    if (!ob_array_item_init_callback(ctx, array, item))
        return false;
    static_cast<OBDATA*>(item)->flags |= OB_NULL;
    return true;
}

// --- Dates and times ---------------------------------------------------------------------------------------

constexpr double MICROSECONDS = 1e6;
constexpr double MINUTE = 60;
// New dates and moments start on 1 January 1900. New times start from MIDNIGHT, whose date parts
// are zero, just as SetTime leaves them.
constexpr ShrDateTime FIRST_DAY = shr_datetime_set(1900, 1, 1, 0, 0, 0, 0);
constexpr ShrDateTime MIDNIGHT = shr_datetime_set(0, 0, 0, 0, 0, 0, 0);

// Date parts aren't checked here: SetDate and SetDateTime validate them first, and SetTime passes
// zeros. The target is written only after all checks, so a refused call leaves it unchanged.
kxResult set_moment(void* handle, int16_t year, int16_t month, int16_t day, int16_t hour, int16_t minute,
                    double second) {
    if (!handle)
        return KXNI_E_NULL_ARGUMENT;
    // The range is tested in the positive and then negated so that a NaN, for which each
    // comparison is false, is refused too. 59.5 passes and 60 doesn't.
    if (!(second >= 0 && second < MINUTE) || !shr_time_is_valid(hour, minute, 0, 0))
        return KXNI_E_TYPE_MISMATCH;
    // Rounding keeps 0.3 seconds from becoming 299,999 microseconds.
    const double whole = std::floor(second);
    // The cap prevents a carry into the next second: 59.9999997 has a fraction of 999,999.7
    // microseconds, which rounds to 1,000,000 and is held at 999,999.
    const double fraction =
        std::fmin(std::fmax(std::round((second - whole) * MICROSECONDS), 0), MICROSECONDS - 1);
    *static_cast<ShrDateTime*>(handle) = shr_datetime_set(
        year, month, day, hour, minute, static_cast<uint32_t>(whole), static_cast<uint32_t>(fraction));
    return KXNI_OK;
}

// All pointers are checked before the first write, so a refused call leaves the caller's variables
// as they were.
kxResult break_down_date(const void* handle, uint16_t* year, uint16_t* month, uint16_t* day) {
    if (!handle || !year || !month || !day)
        return KXNI_E_NULL_ARGUMENT;
    const auto& date = *static_cast<const ShrDateTime*>(handle);
    *year = static_cast<uint16_t>(date.year());
    *month = static_cast<uint16_t>(date.month());
    *day = date.day;
    return KXNI_OK;
}

// Whole seconds and microseconds are joined again: 12 and 300,000 give 12.3. MICROSECONDS is a
// double, so the division keeps the fraction.
kxResult break_down_time(const void* handle, uint16_t* hour, uint16_t* minute, double* second) {
    if (!handle || !hour || !minute || !second)
        return KXNI_E_NULL_ARGUMENT;
    const auto& time = *static_cast<const ShrDateTime*>(handle);
    *hour = time.hour;
    *minute = time.minute;
    *second = time.second + time.microsecond / MICROSECONDS;
    return KXNI_OK;
}

// --- The session -------------------------------------------------------------------------------------------

#define KX_FAMILIES_OF_GETTERS(Name, T, type)                                                                \
    T Get##Name##Field(kxInstance object, uint16_t field, kxBoolean* null) override {                        \
        return kx_load<T>(kx_read_field(state_, object, field).cell, type, null);                            \
    }                                                                                                        \
    T Get##Name##SharedVar(kxGroupData group, uint16_t variable, kxBoolean* null) override {                 \
        return kx_load<T>(shared(group, variable).cell, type, null);                                         \
    }                                                                                                        \
    T Get##Name##GlobalVar(uint16_t variable, kxBoolean* null) override {                                    \
        return kx_load<T>(global(variable).cell, type, null);                                                \
    }
// A null argument is passed with a zero value, so whatever the module gave beside the null flag
// isn't used, not even as a text pointer. The temporary Given lasts until the store returns, which
// is as long as the lent cell is needed.
#define KX_FAMILIES_OF_SETTERS(Name, T, type)                                                                \
    kxResult Add##Name##Argument(KXCallRecord* call, T value, kxBoolean null) override {                     \
        T const given = null ? static_cast<T>(0) : value;                                                    \
        return kx_add_argument(state_, call, Given<T>(given, type).cell, null);                              \
    }                                                                                                        \
    kxResult Set##Name##Field(kxInstance object, uint16_t field, T value) override {                         \
        return kx_store(ctx_, kx_field(object, field), Given<T>(value, type).cell);                          \
    }                                                                                                        \
    kxResult Set##Name##SharedVar(kxGroupData group, uint16_t variable, T value) override {                  \
        return kx_store(ctx_, shared(group, variable), Given<T>(value, type).cell);                          \
    }                                                                                                        \
    kxResult Set##Name##GlobalVar(uint16_t variable, T value) override {                                     \
        return kx_store(ctx_, global(variable), Given<T>(value, type).cell);                                 \
    }
#define KX_ITEM_GETTER(Name, T, type)                                                                        \
    T Get##Name##ArrayItem(kxArray array, const int32_t* subscripts, kxBoolean* null) override {             \
        return kx_load<T>(kx_item(array, subscripts).cell, type, null);                                      \
    }
// The store is given the array and subscripts themselves, whereas the getter first finds the
// item's place with kx_item.
#define KX_ITEM_SETTER(Name, T, type)                                                                        \
    kxResult Set##Name##ArrayItem(kxArray array, const int32_t* subscripts, T value) override {              \
        return kx_store_item(ctx_, array, subscripts, Given<T>(value, type).cell);                           \
    }

// One template serves both widths of text, with Unit as the module's character. Incoming names
// pass through KXWide; outgoing text passes through `kept` when the session retains it and `owned`
// when the caller frees it. Both sessions work on the same KX_EXTENSION_STATE and context, so
// objects, taken values and properties are common to them, while kept_texts_ is separate. Most new
// values are made through state_.new_value and belong to the current frame; TakeValue and
// TakeArrayItemValue make ones that stay until FreeTakenValue.
template <class Unit>
class CKX_SessionOf final : public IKX_SessionOf<Unit>, public KXSessionFace {
public:
    explicit CKX_SessionOf(KX_EXTENSION_STATE& state) : state_(state), ctx_(state.ctx) {}

    // This object ends with the runtime, which can't go while it runs a script.
    uint32_t Release() override {
        // The frame is emptied whether or not the runtime ends. The runtime closes only if it was
        // started for a host and neither an outer method nor a script frame is active.
        state_.method->empty_frame();
        if (state_.hosted && !state_.method->outer && !ctx_->curr_frame) {
            // Moving the reference out empties state_.hosted before close() runs, so a nested
            // Release can't close the runtime again. The local keeps the runtime alive until
            // close() has returned, and no member is used after it is gone.
            const Counted<OB_LOCAL_SESSION> runtime = std::move(state_.hosted);
            ctx_->call_depth = 0; // The host may have left frames open.
            runtime->close();
        }
        return 0;
    }

    // The context is made current first, and without a task nothing is served.
    void serve_windows() const {
        const ContextScope scope(ctx_);
        if (ctx_->taskinfo)
            FN_AppServe(ctx_);
    }

    // The lists apply each macro to their entries. The Byte families are written out by hand
    // below, and would be defined twice if a list had them as well.
    KXX_GETTERS(KX_FAMILIES_OF_GETTERS)
    KXX_SETTERS(KX_FAMILIES_OF_SETTERS)
    KXX_ITEM_GETTERS(KX_ITEM_GETTER)
    KXX_ITEM_SETTERS(KX_ITEM_SETTER)
    KX_FAMILIES_OF_GETTERS(Byte, uint8_t, KXT_BYTE)
    KX_FAMILIES_OF_SETTERS(Byte, uint8_t, KXT_BYTE)
    KX_ITEM_GETTER(Byte, uint8_t, KXT_BYTE)
    KX_ITEM_SETTER(Byte, uint8_t, KXT_BYTE)

    // --- Holds and frames ---

    void HoldLocal(kxInstance object) override { state_.method->references.hold(object); }
    // Local holds belong to state_.method, the method running now, and global ones to the state
    // itself. A release must match the kind of its hold, since the two are kept apart.
    void ReleaseLocal(kxInstance object) override { state_.method->references.release(ctx_, object); }
    void HoldGlobal(kxInstance object) override { state_.global_references.hold(object); }
    void ReleaseGlobal(kxInstance object) override { state_.global_references.release(ctx_, object); }
    void OpenLocalFrame() override { state_.method->open_frame(); }
    void CloseLocalFrame() override { state_.method->close_frame(); }

    // --- Calls and exceptions ---

    uint16_t FindRoutineIndex(kxRuntimeClass type, const Unit* name, uint32_t is_event, const Unit* signature,
                              uint32_t public_only) override {
        // The widened texts are temporaries that end with this statement, so the lookup can use
        // them during the call but must not keep their addresses. The same holds for the other
        // lookups by name.
        return kx_find_routine(ctx_, type, KXWide(name).text(), is_event, KXWide(signature).text(),
                               public_only);
    }
    uint16_t FindRoutineBySignature(kxRuntimeClass type, const Unit* name, uint32_t is_event,
                                    const Unit* argument_types) override {
        return kx_find_overload(ctx_, type, KXWide(name).text(), is_event, KXWide(argument_types).text());
    }
    uint16_t FindEventRoutine(kxRuntimeClass type, const Unit* system_event) override {
        return kx_find_event_routine(ctx_, type, KXWide(system_event).text());
    }
    kxResult PrepareCall(kxRuntimeClass type, uint16_t routine, KXCallRecord* call) override {
        return kx_prepare_call(state_, type, routine, call);
    }
    void DisposeCall(KXCallRecord* call) override { kx_dispose_call(state_, call); }
    kxResult CallClassRoutine(kxRuntimeClass type, uint16_t routine, KXCallRecord* call) override {
        return kx_call_routine(state_, type, nullptr, routine, call);
    }
    kxResult CallObjectRoutine(kxInstance object, uint16_t routine, KXCallRecord* call) override {
        // The index is read against the object's actual class, so it must have been found for that
        // class. A null object gives a null class here.
        return kx_call_routine(state_, GetClass(object), object, routine, call);
    }
    kxResult FireEvent(kxInstance object, uint16_t routine, KXCallRecord* call) override {
        return CallObjectRoutine(object, routine, call);
    }
    uint32_t IsExceptionPending() override { return ctx_->pending_exception != nullptr; }
    kxInstance GetPendingException() override { return ctx_->pending_exception; }
    // The four operations share one slot in the context. Clearing empties the slot without ending
    // the exception object, and raising replaces whatever was pending; raising null has the same
    // effect as clearing.
    void ClearException() override { ctx_->pending_exception = nullptr; }
    void RaiseException(kxInstance exception) override { ctx_->pending_exception = exception; }

    // --- Groups, classes and objects ---

    kxGroupData GetSystemGroup() override { return ctx_->sys_group; }
    kxGroupData GetCurrentGroup() override { return state_.hand_out(ctx_->curr_group); }
    kxGroupData FindGroup(const Unit* name, uint32_t kind) override {
        return state_.hand_out(kx_find_group(ctx_, KXWide(name).text(), kind));
    }
    kxRuntimeClass GetClass(kxInstance object) override {
        return object ? state_.hand_out(ob_get_obinst_class_ref(ctx_, object)) : nullptr;
    }
    kxRuntimeClass FindClass(kxGroupData group, const Unit* name) override {
        return state_.hand_out(kx_find_class(ctx_, group, KXWide(name).text()));
    }
    kxRuntimeClass FindClassById(kxGroupData group, uint16_t type) override {
        // A null group is allowed and becomes OB_NO_GROUP in the key.
        return state_.hand_out(ob_class_key(group ? group->id : OB_NO_GROUP, type));
    }
    const Unit* GetClassName(kxRuntimeClass type) override { return kept(type ? type->name : nullptr); }
    kxRuntimeClass GetAncestorClass(kxRuntimeClass type) override {
        return state_.hand_out(type ? type->ancestor : nullptr);
    }
    kxRuntimeClass GetSystemClass(kxRuntimeClass type) override {
        // The walk ends at the first class that belongs to the system group, so a system class
        // gives itself, and one two levels below gives the result after two steps. A null class,
        // or a chain that never reaches the group, gives null.
        while (type && type->group != ctx_->sys_group)
            type = type->ancestor;
        return type;
    }
    uint32_t IsAutoInstantiated(kxRuntimeClass type) override {
        return type && obIsClassAutoinstantiate(ctx_, key_of(type));
    }
    kxInstance NewObject(kxRuntimeClass type) override {
        // A null class skips creation, and the empty holder then gives null. The new object goes
        // into the state's keep in the same nested step that creates it.
        WeakHolder object;
        if (type)
            state_.nested([&] { object = state_.keep(ob_create_obinst(ctx_, key_of(type))); });
        return object.get();
    }
    kxBoolean HasNativeObject(kxInstance object) override {
        const OB_RUNTIME_CLASS* type = object ? ob_get_obinst_class_ref(ctx_, object) : nullptr;
        return type && type->extension_class;
    }
    void* GetObjectWord(kxInstance object) override {
        // The word is read only for classes with an extension class; for other objects the answer
        // is null, whatever the member holds. The test also covers a null object.
        return HasNativeObject(object) ? object->underlying_object : nullptr;
    }
    int32_t EnumValueByName(const Unit* enumeration, const Unit* item) override {
        return kx_enum_value(ctx_, KXWide(enumeration).text(), KXWide(item).text());
    }
    const Unit* EnumNameByValue(const Unit* enumeration, int32_t value) override {
        return kept(kx_enum_name(ctx_, KXWide(enumeration).text(), value));
    }

    // --- Fields ---

    uint16_t FindFieldIndex(kxRuntimeClass type, const Unit* name) override {
        return kx_find_field(ctx_, type, KXWide(name).text());
    }
    uint16_t GetFieldType(kxRuntimeClass type, uint16_t field) override {
        return kx_field_type(ctx_, type, field);
    }
    uint32_t GetFieldCount(kxRuntimeClass type) override { return type ? type->field_count : 0; }
    const Unit* GetFieldName(kxRuntimeClass type, uint16_t field) override {
        const std::optional<KXFieldInfo> info = kx_describe_field(ctx_, type, field);
        // An index marked KX_INDIRECT_FIELD gets no name, even when the field can be described.
        return kept(info && !(field & KX_INDIRECT_FIELD) ? info->name : nullptr);
    }
    uint32_t IsFieldNull(kxInstance object, uint16_t field) override {
        // An indirect field is reported as not null without a look at its cell.
        return !(field & KX_INDIRECT_FIELD) && is_null(kx_field(object, field));
    }
    void NullifyField(kxInstance object, uint16_t field) override {
        kx_nullify(ctx_, kx_field(object, field));
    }
    kxBoolean IsFieldArray(kxRuntimeClass type, uint16_t field) override {
        return kx_is_field_array(ctx_, type, field);
    }
    uint32_t IsFieldObject(kxRuntimeClass type, uint16_t field) override {
        return ob_names_class(GetFieldType(type, field));
    }
    kxResult RefreshField(kxInstance object, uint16_t field) override {
        if (!kx_field(object, field).cell)
            return KXNI_E_NULL_ARGUMENT;
        FN_FieldUpdate(ctx_, object, field, 0);
        return KXNI_OK;
    }
    IKX_Value* GetAnyField(kxInstance object, uint16_t field, kxBoolean* null) override {
        // The declared type decides, not the present content. A field that isn't `any` is passed
        // on as an empty place, for which any_value returns null and sets the flag.
        const bool is_any = GetFieldType(GetClass(object), field) == KXT_ANY;
        // The value returned lies over the field itself, so the object goes into the state's keep
        // before its field is read.
        return any_value(is_any ? kx_read_field(state_, state_.keep(object), field) : KXPlace{}, null);
    }

    // --- Variables ---

    uint16_t FindSharedVarIndex(kxGroupData group, const Unit* name) override {
        return kx_find_variable(ctx_, group, KXWide(name).text());
    }
    uint16_t GetSharedVarType(kxGroupData group, uint16_t id) override { return type_of(shared(group, id)); }
    uint32_t IsSharedVarNull(kxGroupData group, uint16_t id) override { return is_null(shared(group, id)); }
    void NullifySharedVar(kxGroupData group, uint16_t id) override { kx_nullify(ctx_, shared(group, id)); }
    kxBoolean IsSharedVarArray(kxGroupData group, uint16_t id) override {
        return is_array(shared(group, id));
    }
    uint32_t IsSharedVarObject(kxGroupData group, uint16_t id) override {
        return is_object(shared(group, id));
    }
    IKX_Value* GetAnySharedVar(kxGroupData group, uint16_t id, kxBoolean* null) override {
        return any_value(shared(group, id), null);
    }

    uint16_t FindGlobalVarIndex(const Unit* name) override {
        // Global variables are the shared variables of the application's group, so an index found
        // here also fits the getters and setters that go through `global`.
        return FindSharedVarIndex(kx_application_group(ctx_), name);
    }
    uint16_t GetGlobalVarType(uint16_t id) override { return type_of(global(id)); }
    uint32_t IsGlobalVarNull(uint16_t id) override { return is_null(global(id)); }
    void NullifyGlobalVar(uint16_t id) override { kx_nullify(ctx_, global(id)); }
    kxBoolean IsGlobalVarArray(uint16_t id) override { return is_array(global(id)); }
    uint32_t IsGlobalVarObject(uint16_t id) override { return is_object(global(id)); }
    IKX_Value* GetAnyGlobalVar(uint16_t id, kxBoolean* null) override { return any_value(global(id), null); }

    // --- Arrays ---

    kxArray NewBoundedValueArray(uint16_t type, uint16_t dimensions, const KXBounds* bounds) override {
        // Zero dimensions or missing bounds are refused, because new_array takes an empty span to
        // mean an unbounded array. Otherwise a faulty request would quietly give an array of
        // another kind.
        return dimensions && bounds ? new_array(ob_class_key(OB_NO_GROUP, type), {bounds, dimensions})
                                    : nullptr;
    }
    kxArray NewUnboundedValueArray(uint16_t type) override {
        const kxArray array = new_array(ob_class_key(OB_NO_GROUP, type), {});
        // The callback is installed once the array exists, so it governs the items that come into
        // being later.
        if (array && type == OB_ANY)
            array->init = begin_as_null;
        return array;
    }
    kxArray NewBoundedObjectArray(kxRuntimeClass type, uint16_t dimensions, const KXBounds* bounds) override {
        return type && dimensions && bounds ? new_array(key_of(type), {bounds, dimensions}) : nullptr;
    }
    kxArray NewUnboundedObjectArray(kxRuntimeClass type) override {
        return type ? new_array(key_of(type), {}) : nullptr;
    }
    uint32_t GetArrayLength(kxArray array) override { return array ? array->used() : 0; }
    KXArrayDescription* DescribeArray(kxArray array) override { return kx_describe_array(state_, array); }
    kxResult FreeArrayDescription(KXArrayDescription* description) override {
        return free_block(description);
    }
    uint32_t IsArrayItemNull(kxArray array, const int32_t* at) override {
        return is_null(kx_item(array, at));
    }
    void NullifyArrayItem(kxArray array, const int32_t* at) override { kx_nullify_item(ctx_, array, at); }
    uint16_t GetArrayItemType(kxArray array, const int32_t* at) override {
        return type_of(kx_item(array, at));
    }
    IKX_Value* GetAnyArrayItem(kxArray array, const int32_t* at, kxBoolean* null) override {
        return any_value(kx_item(array, at), null);
    }
    IKX_Value* TakeArrayItemValue(kxArray array, const int32_t* at) override {
        // The item is copied, since `false` forbids emptying it; the array keeps its own value.
        return take(kx_item(array, at), false);
    }
    kxResult SetArrayItemValue(kxArray array, const int32_t* at, IKX_Value* from) override {
        const OBDATA* source = place_of(from).cell;
        return source ? kx_store_item(ctx_, array, at, kx_lend_cell(*source)) : KXNI_E_NULL_ARGUMENT;
    }
    kxResult SetByteArrayItemWithInfo(kxArray array, const int32_t* at, uint8_t value,
                                      KXArrayDescription* description) override {
        return description || IS_ANSI ? SetByteArrayItem(array, at, value) : KXNI_OK;
    }

    // --- Strings and blobs ---

    kxString NewString(const Unit* text) override {
        // The handle is the address of the cell, not of the text, so SetString can replace the
        // text while the handle stays the same. The cell belongs to the current frame.
        return reinterpret_cast<kxString>(&new_cell(Given(text, KXT_STRING).cell));
    }
    kxResult SetString(kxString string, const Unit* text) override {
        return kx_store(ctx_, {kx_cell_of(string)}, Given(text, KXT_STRING).cell);
    }
    uint32_t GetLength(kxString string) override {
        // The length counts the engine's char16_t units in the byte session too, so it can differ
        // from the number of bytes that GetString returns there.
        const char16_t* text = kx_text_of(string);
        return text ? static_cast<uint32_t>(shr_str_length(text)) : 0;
    }
    const Unit* GetString(kxString string) override { return kept(kx_text_of(string)); }

    kxBlob NewBlob(const void* data, uint32_t length) override {
        // The cell is made empty and then filled by SetBlob. If that fails, the caller gets null
        // and the empty cell stays with its frame.
        const auto blob = reinterpret_cast<kxBlob>(&new_cell(kx_lend_data(nullptr, KXT_BLOB)));
        return SetBlob(blob, data, length) == KXNI_OK ? blob : nullptr;
    }
    kxResult SetBlob(kxBlob blob, const void* data, uint32_t length) override {
        // Null data is accepted only with a length of zero: (null, 0) stores an empty blob, (null,
        // 4) is refused. A failed allocation gives the same error code.
        const PoolPtr<OB_BLOB> bytes = ob_own(ctx_, data || !length ? ob_alloc_blob(ctx_, length) : nullptr);
        if (!bytes)
            return KXNI_E_NULL_ARGUMENT;
        std::copy_n(static_cast<const uint8_t*>(data), length, bytes->bytes());
        // The bytes are only lent, and the local pointer frees its block on return, so the target
        // has to receive a copy.
        return kx_store(ctx_, {kx_cell_of(blob)}, kx_lend_data(bytes.get(), KXT_BLOB));
    }
    uint32_t GetBlobLength(kxBlob blob) override { return kx_bytes_of(blob) ? kx_bytes_of(blob)->size : 0; }
    void* GetBlob(kxBlob blob) override {
        // The pointer leads into the blob itself, not to a copy, and a later SetBlob on the same
        // handle can put another block in its place.
        return kx_bytes_of(blob) ? kx_cell_of(blob)->blob->bytes() : nullptr;
    }

    // --- Dates, times and decimals ---

    kxDate NewDate() override { return static_cast<kxDate>(new_data(&FIRST_DAY, KXT_DATE)); }
    kxTime NewTime() override { return static_cast<kxTime>(new_data(&MIDNIGHT, KXT_TIME)); }
    kxDateTime NewDateTime() override { return static_cast<kxDateTime>(new_data(&FIRST_DAY, KXT_DATETIME)); }
    kxResult SetDate(kxDate date, int16_t year, int16_t month, int16_t day) override {
        // The date is checked before the handle, so 30 February gives a type mismatch even with a
        // null handle.
        return shr_date_is_valid(year, month, day) ? set_moment(date, year, month, day, 0, 0, 0)
                                                   : KXNI_E_TYPE_MISMATCH;
    }
    kxResult SetTime(kxTime time, int16_t hour, int16_t minute, double second) override {
        return set_moment(time, 0, 0, 0, hour, minute, second);
    }
    kxResult SetDateTime(kxDateTime moment, int16_t year, int16_t month, int16_t day, int16_t hour,
                         int16_t minute, double second) override {
        return shr_date_is_valid(year, month, day)
                   ? set_moment(moment, year, month, day, hour, minute, second)
                   : KXNI_E_TYPE_MISMATCH;
    }
    kxResult CopyDateTime(kxDateTime to, kxDateTime from) override {
        if (!to || !from)
            return KXNI_E_NULL_ARGUMENT;
        // A move, unlike memcpy, also permits both handles to be the same.
        std::memmove(to, from, sizeof(ShrDateTime));
        return KXNI_OK;
    }
    kxResult BreakDownDate(kxDate date, uint16_t* year, uint16_t* month, uint16_t* day) override {
        return break_down_date(date, year, month, day);
    }
    kxResult BreakDownTime(kxTime time, uint16_t* hour, uint16_t* minute, double* second) override {
        return break_down_time(time, hour, minute, second);
    }
    kxResult BreakDownDateTime(kxDateTime moment, uint16_t* year, uint16_t* month, uint16_t* day,
                               uint16_t* hour, uint16_t* minute, double* second) override {
        const kxResult result = break_down_date(moment, year, month, day);
        // A null among the time pointers is noticed only after the date has been written, so on
        // failure the date variables may already have changed.
        return result == KXNI_OK ? break_down_time(moment, hour, minute, second) : result;
    }
    Unit* DateAsText(kxDate date) override {
        // The text belongs to the caller, who returns it through FreeDateText; the time, moment
        // and decimal texts work the same way.
        return owned(kx_value_as_text(state_, kx_lend(date, KXT_DATE)));
    }
    Unit* TimeAsText(kxTime time) override {
        return owned(kx_value_as_text(state_, kx_lend(time, KXT_TIME)));
    }
    Unit* DateTimeAsText(kxDateTime moment) override {
        return owned(kx_value_as_text(state_, kx_lend(moment, KXT_DATETIME)));
    }
    void FreeDateText(Unit* text) override { free_block(text); }
    void FreeTimeText(Unit* text) override { free_block(text); }
    void FreeDateTimeText(Unit* text) override { free_block(text); }

    kxDecimal NewDecimal() override { return static_cast<kxDecimal>(new_data(&SHR_DEC_NULL, KXT_DECIMAL)); }
    kxResult SetDecimal(kxDecimal decimal, const Unit* text) override {
        if (!decimal)
            return KXNI_E_NULL_ARGUMENT;
        // Missing or unreadable text makes the decimal null and still counts as success, so a
        // caller who must know has to look at the value.
        if (!text || !shr_dec_from_text(decimal, KXWide(text).text()))
            *decimal = SHR_DEC_NULL;
        return KXNI_OK;
    }
    Unit* DecimalAsText(kxDecimal decimal) override {
        // The temporary string lasts until the end of the statement, long enough for the engine's
        // copy to be made.
        return decimal ? owned(ob_dup_string(ctx_, shr_dec_to_text(*decimal).c_str())) : nullptr;
    }
    void FreeDecimalText(Unit* text) override { free_block(text); }

    // --- Values that outlive their frame ---

    IKX_Value* TakeValue(IKX_Value* value) override {
        return take(place_of(value), value && static_cast<CKX_Value*>(value)->may_be_emptied());
    }
    void SetValue(IKX_Value* to, IKX_Value* from) override {
        const KXPlace target = place_of(to);
        const OBDATA* source = place_of(from).cell;
        // Without a source cell there is nothing to store, and storing a cell over itself is
        // skipped.
        if (!source || source == target.cell)
            return;
        // A null of an unsuitable type is refused by the store as a mismatch, but it can still
        // make the target null. Other mismatches leave no trace for the caller, as there is no
        // result.
        if (kx_store(ctx_, target, kx_lend_cell(*source)) == KXNI_E_TYPE_MISMATCH && source->is_null())
            kx_nullify(ctx_, target);
    }
    kxResult FreeTakenValue(IKX_Value* value) override {
        // The pointer is only looked up, not followed, so a value that wasn't taken, or was
        // already freed and is no longer listed, gives an error. The content is cleared before the
        // entry that owns the value goes.
        const auto found = state_.taken.find(value);
        if (found == state_.taken.end())
            return KXNI_E_NULL_ARGUMENT;
        found->second->clear();
        state_.taken.erase(value);
        return KXNI_OK;
    }

    void* SetSessionProperty(const Unit* name, void* data) override {
        // Names are stored widened in the shared state, so a property set through one session is
        // found through the other. The data stays the module's: the state holds just the pointer.
        return name ? state_.properties[KXWide(name).text()] = data : nullptr;
    }
    void* GetSessionProperty(const Unit* name) override {
        const auto found = name ? state_.properties.find(KXWide(name).text()) : state_.properties.end();
        return found == state_.properties.end() ? nullptr : found->second;
    }
    void RemoveSessionProperty(const Unit* name) override {
        if (name)
            state_.properties.erase(KXWide(name).text());
    }

    // --- Proxies and result sets ---

    kxInstance NewProxy(kxRuntimeClass type) override {
        OB_OBJECT* proxy;
        const DepthGuard level(ctx_);
        // The status can be ignored because create sets `proxy` to null before anything can fail.
        OB_OBJECT_PROXY::create(ctx_, type, &proxy);
        return state_.keep(proxy);
    }
    uint32_t AttachMarshaler(kxInstance object, IKX_Marshaler* marshaler) override {
        auto* proxy = dynamic_cast<OB_OBJECT_PROXY*>(object);
        // The marshaler is traced to its module by an address within it. setMarshaler needs the
        // module to learn which width of text the marshaler expects. The cast gives null for
        // objects that aren't proxies.
        const ObVexaDll* module =
            proxy && marshaler ? state_.modules.findModuleByAddress(marshaler->ModuleAddress()) : nullptr;
        if (module)
            proxy->setMarshaler(marshaler, *module);
        return 1;
    }
    IKX_Marshaler* GetAttachedMarshaler(kxInstance object) override {
        const auto* proxy = dynamic_cast<OB_OBJECT_PROXY*>(object);
        return proxy ? proxy->marshaler() : nullptr;
    }

    kxInstance WrapResultSet(IKX_ResultSetAccessor* accessor) override {
        OB_OBJECT* object =
            accessor ? NewObject(FindClassById(ctx_->sys_group, classes::resultset)) : nullptr;
        // The counted result set is a temporary that ends with this statement, so the object must
        // take a hold of its own during the call.
        if (object)
            kx_set_result_set(ctx_, object, kx_result_set_over(accessor).get());
        return object;
    }
    IKX_ResultSetAccessor* OpenResultSetAccessor(kxInstance result_set) override {
        IKX_ResultSet* table = kx_get_result_set(ctx_, result_set);
        return table ? kx_open_accessor(table) : nullptr;
    }
    uint32_t CloseResultSetAccessor(IKX_ResultSetAccessor* accessor) override {
        return accessor ? accessor->Release() : 0;
    }

    // --- For hosts ---

    kxBoolean ServePendingRequest() override {
        // An absent or empty queue is answered before the context is switched. Otherwise one
        // message is run, and the result tells whether anything was dispatched.
        if (!ctx_->request_queue || !ctx_->request_queue->hasRequests(OB_DISPATCH_ALL))
            return 0;
        const ContextScope scope(ctx_);
        uint32_t more;
        return ob_execute_single_message(ctx_, 0, 0, &more) != OB_NOTHING_DISPATCHED;
    }
    uint32_t IsRestartPending() override { return ctx_->taskinfo && ctx_->taskinfo->restart; }
    uint32_t AnyVisualObjectsOpen() override { return ctx_->taskinfo && FN_ActObjCountWindows(ctx_); }

    void Reserved270(uintptr_t) override {}
    // The byte copy that `kept` made is freed early, and its pointer is invalid afterwards. In the
    // wide session the map stays empty, so nothing happens.
    void Reserved280(const Unit* text) override { kept_texts_.erase(text); }
    void Reserved282() override {}
    void Reserved283() override {}
    void Reserved284() override {}
    void Reserved285() override {}
    void Reserved286() override {}
    void Reserved287() override {}
    void Reserved288() override {}
    void Reserved289() override {}
    void Reserved290() override {}

private:
    static constexpr bool IS_ANSI = std::is_same_v<Unit, char>;

    // The class must not be null; the callers above test it first.
    static OB_CLASS_KEY key_of(const OB_RUNTIME_CLASS* type) {
        return ob_class_key(type->group->id, type->handle);
    }
    KXPlace shared(OB_GROUP* group, uint16_t variable) const { return kx_variable(ctx_, group, variable); }
    KXPlace global(uint16_t variable) const { return shared(kx_application_group(ctx_), variable); }

    kxResult free_block(void* block) const {
        ob_free_memory(ctx_, block);
        return KXNI_OK;
    }

    // The engine's text becomes one of the caller's, who frees it.
    Unit* owned(char16_t* text) const {
        if constexpr (IS_ANSI) {
            // The engine's text is taken over here and freed on return, leaving the caller with
            // the byte copy alone. In the wide session the caller gets the engine's block itself.
            // Either is freed through free_block.
            const PoolPtr<char16_t> wide = ob_own(ctx_, text);
            return byte_copy(text);
        } else {
            return text;
        }
    }

    // The text stays the engine's.
    const Unit* kept(const char16_t* text) {
        if constexpr (IS_ANSI) {
            // Each call makes a new copy, which lasts until Reserved280 or the end of the session.
            // The wide session returns the engine's own pointer, valid for as long as the engine
            // keeps that text.
            char* bytes = byte_copy(text);
            if (bytes)
                kept_texts_.emplace(bytes, ob_own(ctx_, bytes));
            return bytes;
        } else {
            return text;
        }
    }

    char* byte_copy(const char16_t* text) const {
        if (!text)
            return nullptr;
        const std::string bytes = shr_to_bytes(text, shr_code_page());
        // One more byte is for the closing zero: three bytes of text take four.
        char* copy = shr_alloc_array<char>(ctx_->heap, bytes.size() + 1, ctx_->lvalue_subpool);
        return copy ? std::strcpy(copy, bytes.c_str()) : nullptr;
    }

    // New values lie in the current frame.
    OBDATA& new_cell(OBDATA value) {
        // The made value owns the content and the state owns the made value, so the reference
        // returned is good as long as the frame keeps it.
        CKX_DataValue& made = state_.new_value();
        made.take(&value, OB_NO_GROUP);
        return made.node();
    }
    // For dates, times and decimals the handle is the address of the data itself, unlike strings
    // and blobs, whose handle is the cell. That is why set_moment can write straight through it.
    void* new_data(const void* initial, uint16_t type) { return new_cell(kx_lend_data(initial, type)).data; }
    kxArray new_array(OB_CLASS_KEY element, std::span<const KXBounds> given) {
        std::vector<OB_BOUNDS> bounds;
        for (const KXBounds& pair : given)
            bounds.push_back({pair.lower, pair.upper});
        const CollectorPause pause(ctx_); // Items that are structures run their events.
        OB_NARRAY* array = kx_create_array(ctx_, element, bounds);
        // A failed creation gives null and leaves no cell behind. On success the new cell owns the
        // array, and the handle is the array itself.
        return array ? new_cell(ob_node(array, OB_NEW_ARRAY, ob_key_type(element))).array : nullptr;
    }

    IKX_Value* any_value(const KXPlace& place, kxBoolean* null) {
        // Both marks are tested because a variable declared as `any` takes on the type of what it
        // holds: with a long inside, only `declared` still tells.
        const bool is_any =
            place.cell && (place.cell->declared == OB_DECLARED_ANY || place.cell->type == OB_ANY);
        // A place that isn't `any` reports null along with a null pointer. An `any` that holds
        // null gets a value all the same, with the flag set.
        if (null)
            *null = !is_any || place.cell->is_null();
        return is_any ? state_.new_value_over(place) : nullptr;
    }

    IKX_Value* take(const KXPlace& from, bool may_be_emptied) {
        if (!from.cell)
            return nullptr;
        auto made = std::make_unique<CKX_DataValue>(ctx_);
        // The plain pointer is fetched before the move into `taken`, which then owns the value and
        // is keyed by that address for FreeTakenValue.
        CKX_DataValue* value = made.get();
        state_.taken.emplace(value, std::move(made));
        // A value that may be emptied hands over its content and is then made null, which spares a
        // copy. Arrays, and places that must keep their content, are lent instead.
        if (may_be_emptied && !from.cell->is_array()) {
            value->take(from.cell, from.group);
            kx_nullify(ctx_, from);
        } else {
            OBDATA lent = kx_lend_cell(*from.cell);
            value->take(&lent, from.group);
        }
        return value;
    }

    KX_EXTENSION_STATE& state_;
    COB_THIS* const ctx_;
    // The key is the address handed to the module, and the entry owns the block at that address.
    std::unordered_map<const Unit*, PoolPtr<Unit>> kept_texts_;
};

using CKX_Session = CKX_SessionOf<char16_t>;
using CKX_SessionA = CKX_SessionOf<char>;

} // namespace

void KX_ServeWindows(IKX_Session* session) {
    // The cast requires the wide session that kx_make_sessions made. The byte session is an
    // unrelated type and has its own entry point below.
    static_cast<CKX_Session*>(session)->serve_windows();
}

void KX_ServeWindowsA(IKX_SessionA* session) {
    static_cast<CKX_SessionA*>(session)->serve_windows();
}

void kx_make_sessions(KX_EXTENSION_STATE& state) {
    auto wide = std::make_unique<CKX_Session>(state);
    auto ansi = std::make_unique<CKX_SessionA>(state);
    // The plain pointers are taken before the moves, which leave the locals empty. `faces` owns
    // both sessions, so these pointers are good only while its entries stay in place.
    state.session = wide.get();
    state.ansi_session = ansi.get();
    state.faces[0] = std::move(wide);
    state.faces[1] = std::move(ansi);
}
