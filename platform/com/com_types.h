// Type information: libraries that describe the types of components and their members.
//
// Descriptions that are handed out point into their library, and are good while a reference to it or to one
// of its types is held; nothing else is released. A library is built on one thread, and then read on any.
#pragma once

#include "com/com_array.h"
#include "com/com_dispatch.h"

#include <deque>
#include <vector>

class ComTypeInfo;
class ComTypeLibrary;
class ITypeLib;

// clang-format off
enum ComTypeKind : uint16_t {
    TKIND_ENUM, TKIND_RECORD, TKIND_MODULE, TKIND_INTERFACE, TKIND_DISPATCH, TKIND_COCLASS, TKIND_ALIAS, TKIND_UNION
};
constexpr uint16_t
    PARAMFLAG_FIN = 1, PARAMFLAG_FOUT = 2, PARAMFLAG_FRETVAL = 8, PARAMFLAG_FOPT = 16,
    IMPLTYPEFLAG_FDEFAULT = 1, IMPLTYPEFLAG_FSOURCE = 2,
    TYPEFLAG_FHIDDEN = 0x10, TYPEFLAG_FDUAL = 0x40;
// clang-format on
constexpr int32_t MEMBERID_NIL = -1; // the type or the library itself

struct ComType {
    uint16_t type = VT_VOID;
    const ComType* to = nullptr;           // of VT_PTR, VT_SAFEARRAY and VT_CARRAY
    const ComTypeInfo* ref = nullptr;      // of VT_USERDEFINED
    std::span<const ComBounds> array = {}; // of VT_CARRAY
};
struct ComParam {
    ComType type = {};
    uint16_t flags = 0;
};
struct ComFunction {
    int32_t id = 0;
    uint16_t invoke = DISPATCH_METHOD;
    uint16_t flags = 0;
    std::span<const ComParam> params = {};
    ComParam result = {};
};
struct ComVariable {
    int32_t id = 0;
    uint16_t flags = 0;
    ComParam type = {};
    ComVariant value = {}; // of a constant
};

struct ComTypeAttributes {
    ComTypeKind kind = TKIND_ENUM;
    KX_GUID guid = {};
    uint16_t flags = 0;
    uint32_t functions = 0;
    uint32_t variables = 0;
    uint32_t implemented = 0;
    ComType alias = {};
};
struct ComLibraryAttributes {
    KX_GUID guid = {};
    uint32_t locale = 0;
    uint16_t major = 0;
    uint16_t minor = 0;
};
struct ComDocumentation {
    std::u16string name = {};
    std::u16string text = {};
    uint32_t help_context = 0;
    std::u16string help_file = {};
};

// --- Reading -----------------------------------------------------------------------------------------------
// What isn't there gives TYPE_E_ELEMENTNOTFOUND. The outs of GetDocumentation may be null.

class ITypeInfo : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x20401);
    virtual int32_t GetTypeAttr(ComTypeAttributes* out) = 0;
    virtual int32_t GetFuncDesc(uint32_t index, const ComFunction** out) = 0;
    virtual int32_t GetVarDesc(uint32_t index, const ComVariable** out) = 0;
    // The name of the member is followed by those of its parameters.
    virtual int32_t GetNames(int32_t id, ComText* names, uint32_t most, uint32_t* count) = 0;
    virtual int32_t GetRefTypeOfImplType(uint32_t index, const ComTypeInfo** ref) = 0;
    virtual int32_t GetImplTypeFlags(uint32_t index, uint16_t* flags) = 0;
    virtual int32_t GetIDsOfNames(const char16_t* const* names, uint32_t count, int32_t* ids) = 0;
    // Only a type that was made from a table can call; the others answer E_NOTIMPL.
    virtual int32_t Invoke(void* self, int32_t id, uint16_t flags, ComCall* call, ComVariant* result,
                           ComException* exception, uint32_t* bad_argument) = 0;
    virtual int32_t GetDocumentation(int32_t id, ComText* name, ComText* text, uint32_t* help_context,
                                     ComText* help_file) = 0;
    virtual int32_t GetRefTypeInfo(const ComTypeInfo* ref, ITypeInfo** out) = 0;
    virtual int32_t GetContainingTypeLib(ITypeLib** out, uint32_t* index) = 0;
    virtual int32_t GetFuncIndexOfMemId(int32_t id, uint16_t invoke, uint32_t* index) = 0;
};

class ITypeLib : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x20402);
    virtual uint32_t GetTypeInfoCount() = 0;
    virtual int32_t GetTypeInfo(uint32_t index, ITypeInfo** out) = 0;
    virtual int32_t GetTypeInfoOfGuid(const KX_GUID& guid, ITypeInfo** out) = 0;
    virtual int32_t GetLibAttr(ComLibraryAttributes* out) = 0;
    virtual int32_t GetDocumentation(int32_t index, ComText* name, ComText* text, uint32_t* help_context,
                                     ComText* help_file) = 0;
};

// "stdole32.tlb" is built in. A file in another format than ours gives TYPE_E_UNSUPFORMAT.
[[nodiscard]] int32_t com_types_load(const char16_t* path, Counted<ITypeLib>* out);
// The path of that minor version or else of the highest above it, for the locale, else for the primary
// language, else the neutral one.
std::optional<std::u16string> com_registered_types(const ComLibraryAttributes& wanted);
[[nodiscard]] int32_t com_types_load_registered(const ComLibraryAttributes& wanted, Counted<ITypeLib>* out);
// The highest version of the library that the class's key "TypeLib" names.
[[nodiscard]] int32_t com_types_of_class(const KX_GUID& class_id, uint32_t locale, Counted<ITypeLib>* out);

// --- Building ----------------------------------------------------------------------------------------------
// All that is given is copied. A type may refer to those of its own library and of the standard one.

// A dispatch type without members shows those of the interface that it implements.
class ComTypeInfo final : public ITypeInfo {
public:
    struct Function : ComFunction {
        std::vector<std::u16string> names; // its own, then those of its parameters
    };
    struct Variable : ComVariable {
        std::u16string name;
    };
    struct Implemented {
        const ComTypeInfo* type;
        uint16_t flags;
    };

    ComTypeInfo(ComTypeLibrary& owner, uint32_t position, ComTypeKind type_kind, std::u16string name);
    ComTypeInfo(const ComTypeInfo&) = delete;
    ~ComTypeInfo();

    ComTypeLibrary& library;
    const uint32_t index;
    const ComTypeKind kind;
    KX_GUID guid = {};
    uint16_t flags = 0;
    ComDocumentation documentation;

    // A name that is taken gives TYPE_E_AMBIGUOUSNAME and adds nothing, unless a get and a put share it.
    [[nodiscard]] int32_t add_function(const ComFunction& function, std::vector<std::u16string> names);
    [[nodiscard]] int32_t add_variable(const ComVariable& variable, std::u16string name);
    void add_members(ComMembers table); // The table stays the caller's, and serves Invoke.
    void implement(const ComTypeInfo& type, uint16_t implementation_flags = 0);
    void set_alias(const ComType& type);

    const std::deque<Function>& functions() const { return functions_; }
    const std::deque<Variable>& variables() const { return variables_; }
    const std::vector<Implemented>& implemented() const { return implemented_; }
    const ComType& alias() const { return alias_; }

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override;
    uint32_t Release() override;
    int32_t GetTypeAttr(ComTypeAttributes* out) override;
    int32_t GetFuncDesc(uint32_t at, const ComFunction** out) override;
    int32_t GetVarDesc(uint32_t at, const ComVariable** out) override;
    int32_t GetNames(int32_t id, ComText* names, uint32_t most, uint32_t* count) override;
    int32_t GetRefTypeOfImplType(uint32_t at, const ComTypeInfo** ref) override;
    int32_t GetImplTypeFlags(uint32_t at, uint16_t* out) override;
    int32_t GetIDsOfNames(const char16_t* const* names, uint32_t count, int32_t* ids) override;
    int32_t Invoke(void* self, int32_t id, uint16_t how, ComCall* call, ComVariant* result, ComException*,
                   uint32_t* bad_argument) override;
    int32_t GetDocumentation(int32_t id, ComText* name, ComText* text, uint32_t* help_context,
                             ComText* help_file) override;
    int32_t GetRefTypeInfo(const ComTypeInfo* ref, ITypeInfo** out) override;
    int32_t GetContainingTypeLib(ITypeLib** out, uint32_t* at) override;
    int32_t GetFuncIndexOfMemId(int32_t id, uint16_t invoke, uint32_t* at) override;

private:
    const ComTypeInfo& shown() const;
    std::span<const std::u16string> names_of(int32_t id) const;
    bool is_taken(const std::u16string& name, uint16_t invoke) const;
    ComType keep(ComType type);

    std::deque<Function> functions_;
    std::deque<Variable> variables_;
    std::vector<Implemented> implemented_;
    ComType alias_;
    ComMembers table_;
    // The descriptions point into these.
    std::deque<ComType> kept_types_;
    std::deque<std::vector<ComParam>> kept_params_;
    std::deque<std::vector<ComBounds>> kept_bounds_;
};

class ComTypeLibrary final : public ComObject<ITypeLib> {
public:
    ComLibraryAttributes attributes;
    ComDocumentation documentation;

    // The standard library lasts as long as the process.
    static ComTypeLibrary& standard();
    static const ComTypeInfo& unknown_type() { return standard().types_[0]; }
    static const ComTypeInfo& dispatch_type() { return standard().types_[1]; }

    ComTypeInfo* add_type(ComTypeKind kind, std::u16string name); // It is null when the name is taken.
    const std::deque<ComTypeInfo>& types() const { return types_; }
    [[nodiscard]] int32_t save(const char16_t* path) const; // An older file stays when this fails.

    uint32_t GetTypeInfoCount() override;
    int32_t GetTypeInfo(uint32_t index, ITypeInfo** out) override;
    int32_t GetTypeInfoOfGuid(const KX_GUID& guid, ITypeInfo** out) override;
    int32_t GetLibAttr(ComLibraryAttributes* out) override;
    int32_t GetDocumentation(int32_t index, ComText* name, ComText* text, uint32_t* help_context,
                             ComText* help_file) override;

private:
    std::deque<ComTypeInfo> types_;
};
