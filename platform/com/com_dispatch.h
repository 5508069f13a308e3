// Calls by name: the interface, and tables from which our own objects serve it.
#pragma once

#include "com/com_variant.h"

#include <span>

class ITypeInfo;

constexpr uint16_t DISPATCH_METHOD = 1, DISPATCH_PROPERTYGET = 2, DISPATCH_PROPERTYPUT = 4,
                   DISPATCH_PROPERTYPUTREF = 8;
constexpr int32_t DISPID_VALUE = 0, DISPID_UNKNOWN = -1, DISPID_PROPERTYPUT = -3;
constexpr uint32_t COM_USER_LOCALE = 1024, COM_SYSTEM_LOCALE = 2048;

// The last argument comes first. The value of a put is named DISPID_PROPERTYPUT.
struct ComCall {
    ComVariant* args = nullptr;
    int32_t* named = nullptr;
    uint32_t count = 0;
    uint32_t named_count = 0;
};

// What a server tells with DISP_E_EXCEPTION. The texts belong to the caller of Invoke.
struct ComException {
    uint16_t code = 0;
    ComText source = nullptr;
    ComText description = nullptr;
    ComText help_file = nullptr;
    uint32_t help_context = 0;
    int32_t (*fill)(ComException*) = nullptr; // The server leaves the rest to this function.
    int32_t scode = 0;
};
void com_exception_clear(ComException* exception);
void com_exception_fill(ComException* exception, IErrorInfo& error); // It replaces the texts and the context.

class IDispatch : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x20400);
    virtual int32_t GetTypeInfoCount(uint32_t* count) = 0;
    virtual int32_t GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** out) = 0;
    // The name of a member is followed by those of its parameters.
    virtual int32_t GetIDsOfNames(const KX_GUID& interface, const char16_t* const* names, uint32_t count,
                                  uint32_t locale, int32_t* ids) = 0;
    // `result`, `exception` and `bad_argument` may be null. `bad_argument` is an index into `call->args`.
    virtual int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t locale, uint16_t flags,
                           ComCall* call, ComVariant* result, ComException* exception,
                           uint32_t* bad_argument) = 0;
};

// --- Calling -----------------------------------------------------------------------------------------------
// The calls are guarded. The caller gives an empty `result`.

[[nodiscard]] int32_t com_default_value(IDispatch* object, ComVariant* result);
// The arguments are in their order, and lent; the value of a put is the last. `result` may be null.
[[nodiscard]] int32_t com_call(IDispatch* object, const char16_t* name, uint16_t flags,
                               std::initializer_list<ComVariant> arguments = {}, ComVariant* result = nullptr,
                               ComException* exception = nullptr);

// --- Serving -----------------------------------------------------------------------------------------------

struct ComParameter {
    const char16_t* name;
    uint16_t type;         // VT_VARIANT takes any. With VT_BYREF it can be changed through com_variant_store.
    bool optional = false; // One that is left out arrives as VT_ERROR.
};
constexpr size_t COM_MOST_PARAMETERS = 16;

struct ComMember {
    int32_t id; // A property's get and put share it.
    const char16_t* name;
    uint16_t invoke; // one of the DISPATCH_ flags
    uint16_t result;
    std::initializer_list<ComParameter> parameters;
    // The arguments are lent, and have the types of the parameters. The result is empty, and always there.
    int32_t (*call)(void* self, ComVariant* in_order, ComVariant* result);
};
using ComMembers = std::span<const ComMember>;

// What GetIDsOfNames and Invoke do for a table. Names are compared without case.
[[nodiscard]] int32_t com_find_names(ComMembers members, const char16_t* const* names, uint32_t count,
                                     int32_t* ids);
[[nodiscard]] int32_t com_dispatch(ComMembers members, void* self, int32_t id, uint16_t flags,
                                   const ComCall& call, ComVariant* result, uint32_t* bad_argument);

// For a member of the class below: it gives DISP_E_EXCEPTION, and the caller is told of the error.
int32_t com_raise(ComError error);

// The base of an object that is served by a table, which gets it as `self`. It has no type information.
template <class Self, class... Others>
class ComDispatchObject : public ComObject<IDispatch, Others...> {
public:
    explicit ComDispatchObject(ComMembers members) : members_(members) {}

    static Self& of(void* self) { return *static_cast<Self*>(self); }

    int32_t GetTypeInfoCount(uint32_t* count) override {
        *count = 0;
        return S_OK;
    }
    int32_t GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) override {
        *out = nullptr;
        return E_NOTIMPL;
    }
    int32_t GetIDsOfNames(const KX_GUID&, const char16_t* const* names, uint32_t count, uint32_t,
                          int32_t* ids) override {
        return com_find_names(members_, names, count, ids);
    }
    int32_t Invoke(int32_t id, const KX_GUID&, uint32_t, uint16_t flags, ComCall* call, ComVariant* result,
                   ComException* exception, uint32_t* bad_argument) override {
        const int32_t status =
            com_dispatch(members_, static_cast<Self*>(this), id, flags, *call, result, bad_argument);
        if (status != DISP_E_EXCEPTION || !exception)
            return status;
        exception->scode = E_FAIL;
        if (const Counted<IErrorInfo> error = com_take_error())
            com_exception_fill(exception, *error);
        return status;
    }

private:
    const ComMembers members_;
};
