#include "com/com_types.h"

#include "os/os_assert.h"
#include "shr/text/shr_text.h"

#include <algorithm>

static bool same_name(const std::u16string& a, const char16_t* b) {
    return shr_compare_lowered(a.c_str(), b) == 0;
}

static int32_t found_if(bool found) {
    return found ? S_OK : TYPE_E_ELEMENTNOTFOUND;
}

static int32_t document(const ComDocumentation* found, ComText* name, ComText* text, uint32_t* help_context,
                        ComText* help_file) {
    const ComDocumentation& documentation = found ? *found : ComDocumentation();
    const auto give = [](const std::u16string& value, ComText* out) {
        if (out)
            *out = value.empty() ? nullptr : com_text_make(value);
    };
    give(documentation.name, name);
    give(documentation.text, text);
    give(documentation.help_file, help_file);
    if (help_context)
        *help_context = documentation.help_context;
    return found_if(found);
}

// --- Building a type ---------------------------------------------------------------------------------------

ComTypeInfo::ComTypeInfo(ComTypeLibrary& owner, uint32_t position, ComTypeKind type_kind, std::u16string name)
    : library(owner), index(position), kind(type_kind), documentation{std::move(name)} {}

ComTypeInfo::~ComTypeInfo() {
    for (Variable& variable : variables_)
        com_variant_clear(&variable.value);
}

ComType ComTypeInfo::keep(ComType type) {
    KX_ASSERT(!type.ref || &type.ref->library == &library ||
              &type.ref->library == &ComTypeLibrary::standard());
    if (type.to)
        type.to = &kept_types_.emplace_back(keep(*type.to));
    if (!type.array.empty())
        type.array = kept_bounds_.emplace_back(type.array.begin(), type.array.end());
    return type;
}

bool ComTypeInfo::is_taken(const std::u16string& name, uint16_t invoke) const {
    const auto by_function = [&](const Function& other) {
        const bool share = invoke != other.invoke && !((invoke | other.invoke) & DISPATCH_METHOD);
        return !share && same_name(name, other.names[0].c_str());
    };
    const auto by_variable = [&](const Variable& other) {
        return same_name(name, other.name.c_str());
    };
    return std::ranges::any_of(functions_, by_function) || std::ranges::any_of(variables_, by_variable);
}

int32_t ComTypeInfo::add_function(const ComFunction& function, std::vector<std::u16string> names) {
    if (names.empty() || names.size() > function.params.size() + 1)
        return E_INVALIDARG;
    if (is_taken(names[0], function.invoke))
        return TYPE_E_AMBIGUOUSNAME;
    std::vector<ComParam>& params = kept_params_.emplace_back();
    for (const ComParam& param : function.params)
        params.push_back({keep(param.type), param.flags});
    const ComParam result = {keep(function.result.type), function.result.flags};
    functions_.push_back({{function.id, function.invoke, function.flags, params, result}, std::move(names)});
    return S_OK;
}

int32_t ComTypeInfo::add_variable(const ComVariable& variable, std::u16string name) {
    if (is_taken(name, DISPATCH_METHOD))
        return TYPE_E_AMBIGUOUSNAME;
    ComVariable kept = {variable.id, variable.flags, {keep(variable.type.type), variable.type.flags}};
    const int32_t result = com_variant_change(&kept.value, variable.value, VT_VARIANT);
    if (result >= 0)
        variables_.push_back({kept, std::move(name)});
    return result;
}

void ComTypeInfo::add_members(ComMembers table) {
    const auto describe = [this](uint16_t type) {
        ComType described = {static_cast<uint16_t>(type & VT_TYPEMASK)};
        if (type & VT_ARRAY)
            described = {VT_SAFEARRAY, &kept_types_.emplace_back(described)};
        if (type & VT_BYREF)
            described = {VT_PTR, &kept_types_.emplace_back(described)};
        return described;
    };
    table_ = table;
    for (const ComMember& member : table) {
        std::vector<std::u16string> names = {member.name};
        std::vector<ComParam> params;
        for (const ComParameter& parameter : member.parameters) {
            const uint16_t passing = PARAMFLAG_FIN | (parameter.type & VT_BYREF ? PARAMFLAG_FOUT : 0) |
                                     (parameter.optional ? PARAMFLAG_FOPT : 0);
            names.push_back(parameter.name);
            params.push_back({describe(parameter.type), passing});
        }
        [[maybe_unused]] const int32_t added =
            add_function({member.id, member.invoke, 0, params, {describe(member.result)}}, std::move(names));
        KX_ASSERT(added >= 0);
    }
}

void ComTypeInfo::implement(const ComTypeInfo& type, uint16_t implementation_flags) {
    implemented_.push_back({keep({.ref = &type}).ref, implementation_flags});
}

void ComTypeInfo::set_alias(const ComType& type) {
    alias_ = keep(type);
}

// --- Reading a type ----------------------------------------------------------------------------------------

const ComTypeInfo& ComTypeInfo::shown() const {
    if (kind == TKIND_DISPATCH && functions_.empty() && variables_.empty()) {
        for (const Implemented& each : implemented_) {
            if (each.type->kind == TKIND_INTERFACE && &each.type->library == &library)
                return *each.type;
        }
    }
    return *this;
}

std::span<const std::u16string> ComTypeInfo::names_of(int32_t id) const {
    const ComTypeInfo& type = shown();
    if (const auto found = std::ranges::find(type.functions_, id, &Function::id);
        found != type.functions_.end())
        return found->names;
    if (const auto found = std::ranges::find(type.variables_, id, &Variable::id);
        found != type.variables_.end())
        return {&found->name, 1};
    return {};
}

int32_t ComTypeInfo::QueryInterface(const KX_GUID& interface, void** out) {
    *out = interface == IID_IUnknown || interface == IID ? Counted<ITypeInfo>(this).detach() : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
}

uint32_t ComTypeInfo::AddRef() {
    return library.AddRef();
}

uint32_t ComTypeInfo::Release() {
    return library.Release();
}

int32_t ComTypeInfo::GetTypeAttr(ComTypeAttributes* out) {
    const auto count = [](const auto& list) {
        return static_cast<uint32_t>(list.size());
    };
    *out = {kind,  guid, flags, count(shown().functions_), count(shown().variables_), count(implemented_),
            alias_};
    return S_OK;
}

int32_t ComTypeInfo::GetFuncDesc(uint32_t at, const ComFunction** out) {
    *out = at < shown().functions_.size() ? &shown().functions_[at] : nullptr;
    return found_if(*out);
}

int32_t ComTypeInfo::GetVarDesc(uint32_t at, const ComVariable** out) {
    *out = at < shown().variables_.size() ? &shown().variables_[at] : nullptr;
    return found_if(*out);
}

int32_t ComTypeInfo::GetNames(int32_t id, ComText* names, uint32_t most, uint32_t* count) {
    const std::span<const std::u16string> known = names_of(id);
    *count = static_cast<uint32_t>(std::min<size_t>(most, known.size()));
    std::ranges::transform(known.first(*count), names, com_text_make);
    return found_if(!known.empty());
}

int32_t ComTypeInfo::GetRefTypeOfImplType(uint32_t at, const ComTypeInfo** ref) {
    *ref = at < implemented_.size() ? implemented_[at].type : nullptr;
    return found_if(*ref);
}

int32_t ComTypeInfo::GetImplTypeFlags(uint32_t at, uint16_t* out) {
    *out = at < implemented_.size() ? implemented_[at].flags : 0;
    return found_if(at < implemented_.size());
}

int32_t ComTypeInfo::GetIDsOfNames(const char16_t* const* names, uint32_t count, int32_t* ids) {
    std::fill_n(ids, count, DISPID_UNKNOWN);
    const auto answer = [&](int32_t id, std::span<const std::u16string> known) {
        if (!count || !same_name(known[0], names[0]))
            return false;
        ids[0] = id;
        for (uint32_t asked = 1; asked < count; ++asked) {
            for (uint32_t position = 1; position < known.size(); ++position) {
                if (same_name(known[position], names[asked]))
                    ids[asked] = static_cast<int32_t>(position - 1);
            }
        }
        return true;
    };
    const bool is_member =
        std::ranges::any_of(shown().functions_,
                            [&](const Function& each) { return answer(each.id, each.names); }) ||
        std::ranges::any_of(shown().variables_, [&](const Variable& each) {
            return answer(each.id, {&each.name, 1});
        });
    return is_member && !std::count(ids + 1, ids + count, DISPID_UNKNOWN) ? S_OK : DISP_E_UNKNOWNNAME;
}

int32_t ComTypeInfo::Invoke(void* self, int32_t id, uint16_t how, ComCall* call, ComVariant* result,
                            ComException*, uint32_t* bad_argument) {
    const ComMembers table = shown().table_;
    return table.empty() ? E_NOTIMPL : com_dispatch(table, self, id, how, *call, result, bad_argument);
}

int32_t ComTypeInfo::GetDocumentation(int32_t id, ComText* name, ComText* text, uint32_t* help_context,
                                      ComText* help_file) {
    const std::span<const std::u16string> names = names_of(id);
    ComDocumentation found = id == MEMBERID_NIL || names.empty() ? documentation : ComDocumentation{names[0]};
    found.help_file = library.documentation.help_file;
    return document(id == MEMBERID_NIL || !names.empty() ? &found : nullptr, name, text, help_context,
                    help_file);
}

int32_t ComTypeInfo::GetRefTypeInfo(const ComTypeInfo* ref, ITypeInfo** out) {
    *out = nullptr;
    return ref ? ref->library.GetTypeInfo(ref->index, out) : TYPE_E_ELEMENTNOTFOUND;
}

int32_t ComTypeInfo::GetContainingTypeLib(ITypeLib** out, uint32_t* at) {
    *at = index;
    return com_give(&library, out);
}

int32_t ComTypeInfo::GetFuncIndexOfMemId(int32_t id, uint16_t invoke, uint32_t* at) {
    const std::deque<Function>& all = shown().functions_;
    const auto found = std::ranges::find_if(
        all, [&](const Function& each) { return each.id == id && each.invoke & invoke; });
    *at = found == all.end() ? 0 : static_cast<uint32_t>(found - all.begin());
    return found_if(found != all.end());
}

// --- Libraries ---------------------------------------------------------------------------------------------

ComTypeLibrary& ComTypeLibrary::standard() {
    static ComTypeLibrary* const library = [] {
        auto* made = new ComTypeLibrary;
        made->AddRef();
        made->attributes = {.guid = com_standard_id(0x20430), .major = 1};
        made->documentation.name = u"stdole";
        ComTypeInfo* unknown = made->add_type(TKIND_INTERFACE, u"IUnknown");
        ComTypeInfo* dispatch = made->add_type(TKIND_INTERFACE, u"IDispatch");
        unknown->guid = IID_IUnknown;
        dispatch->guid = IDispatch::IID;
        dispatch->implement(*unknown);
        return made;
    }();
    return *library;
}

ComTypeInfo* ComTypeLibrary::add_type(ComTypeKind kind, std::u16string name) {
    for (const ComTypeInfo& other : types_) {
        if (same_name(other.documentation.name, name.c_str()))
            return nullptr;
    }
    return &types_.emplace_back(*this, GetTypeInfoCount(), kind, std::move(name));
}

uint32_t ComTypeLibrary::GetTypeInfoCount() {
    return static_cast<uint32_t>(types_.size());
}

int32_t ComTypeLibrary::GetTypeInfo(uint32_t index, ITypeInfo** out) {
    com_give(index < types_.size() ? &types_[index] : nullptr, out);
    return found_if(*out);
}

int32_t ComTypeLibrary::GetTypeInfoOfGuid(const KX_GUID& guid, ITypeInfo** out) {
    const auto found = std::ranges::find(types_, guid, &ComTypeInfo::guid);
    return GetTypeInfo(static_cast<uint32_t>(found - types_.begin()), out);
}

int32_t ComTypeLibrary::GetLibAttr(ComLibraryAttributes* out) {
    *out = attributes;
    return S_OK;
}

int32_t ComTypeLibrary::GetDocumentation(int32_t index, ComText* name, ComText* text, uint32_t* help_context,
                                         ComText* help_file) {
    if (index >= 0 && index < std::ssize(types_))
        return types_[index].GetDocumentation(MEMBERID_NIL, name, text, help_context, help_file);
    return document(index == MEMBERID_NIL ? &documentation : nullptr, name, text, help_context, help_file);
}
