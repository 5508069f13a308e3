#include "ole/client/kxolebrowse.h"

#include "com/com_classes.h"
#include "numbers/texts.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"

namespace {

// --- Types -------------------------------------------------------------------------------------------------

// It is 0 for a type whose name is empty.
uint32_t text_of(uint16_t base) {
    // clang-format off
    switch (base) {
    case VT_EMPTY: return texts::ole_type_empty;
    case VT_NULL: case VT_VARIANT: return texts::ole_type_any;
    case VT_I2: case VT_INT: return texts::ole_type_int;
    case VT_I4: case VT_ERROR: return texts::ole_type_long;
    case VT_R4: return texts::ole_type_real;
    case VT_R8: return texts::ole_type_double;
    case VT_CY: return texts::ole_type_currency;
    case VT_DATE: return texts::ole_type_datetime;
    case VT_BSTR: return texts::ole_type_string;
    case VT_DISPATCH: return texts::ole_type_object;
    case VT_BOOL: return texts::ole_type_boolean;
    case VT_I1: return texts::ole_type_signed_byte;
    case VT_UI1: return texts::ole_type_byte;
    case VT_UI2: case VT_UINT: return texts::ole_type_unsigned_int;
    case VT_UI4: return texts::ole_type_unsigned_long;
    case VT_I8: return texts::ole_type_64_bits;
    case VT_UI8: return texts::ole_type_unsigned_64_bits;
    case VT_HRESULT: return texts::ole_type_result;
    case VT_LPSTR: return texts::ole_type_byte_text;
    case VT_LPWSTR: return texts::ole_type_wide_text;
    case VT_FILETIME: return texts::ole_type_file_time;
    case VT_BLOB: return texts::ole_type_blob;
    case VT_CLSID: return texts::ole_type_class_id;
    case VT_VOID: case VT_PTR: case VT_SAFEARRAY: case VT_CARRAY: case VT_USERDEFINED: return 0;
    default: return base >= VT_STREAM && base <= VT_CF ? 0 : +texts::ole_type_unknown;
    }
    // clang-format on
}

class TypeNamer {
public:
    explicit TypeNamer(std::vector<std::u16string>* values) : values_(values) {}

    std::u16string name(const ComParam& parameter) {
        const auto& [type, flags] = parameter;
        const bool is_reference = flags ? flags & PARAMFLAG_FOUT : type.type & VT_BYREF;
        const std::u16string prefix =
            is_reference ? std::u16string(kx_message(texts::ole_type_reference)) + u' ' : u"";
        return prefix + bare_name(type) + (type.type & VT_ARRAY ? kx_message(texts::ole_type_array) : u"");
    }

private:
    static constexpr int MOST_STEPS = 32; // More are taken for a ring of aliases.

    std::u16string bare_name(const ComType& type) {
        const uint16_t base = type.type & VT_TYPEMASK;
        if (++steps_ > MOST_STEPS)
            return {};
        if (base == VT_PTR)
            return KXOLE_PointerTypeName(type.to ? *type.to : ComType{VT_USERDEFINED});
        if (base == VT_USERDEFINED && type.ref)
            return KXOLE_GetUserDefinedType(*type.ref);
        return text_of(base) ? kx_message(text_of(base)) : u"";
    }

    std::u16string KXOLE_PointerTypeName(const ComType& to) {
        if (to.type == VT_VOID)
            return kx_message(texts::ole_type_long);
        const std::u16string pointed = name({to});
        if (pointed == kx_message(texts::ole_type_byte))
            return kx_message(texts::ole_type_string);
        return pointed.empty() ? kx_message(texts::ole_type_pointer) : pointed;
    }

    std::u16string KXOLE_GetUserDefinedType(const ComTypeInfo& type) {
        if (type.kind == TKIND_ALIAS)
            return name({type.alias()});
        if (type.kind == TKIND_MODULE || type.kind == TKIND_UNION)
            return kx_message(texts::ole_type_user_defined);
        if (type.kind != TKIND_ENUM)
            return kx_message(texts::ole_type_object);
        for (size_t at = 0; values_ && at < type.variables().size(); ++at)
            values_->push_back(type.variables()[at].name);
        return kx_message(texts::ole_type_int);
    }

    std::vector<std::u16string>* const values_;
    int steps_ = 0;
};

// --- Lists -------------------------------------------------------------------------------------------------

// It is emptied when it is taken.
class List {
public:
    List(WsWindow window, bool is_combo_box) : window_(window), is_combo_box_(is_combo_box) {
        ws_send(window_, choose(CB_RESETCONTENT, LB_RESETCONTENT));
    }

    void add(const std::u16string& text) const {
        ws_send(window_, choose(CB_ADDSTRING, LB_ADDSTRING), 0, ws_address(text.c_str()));
    }
    bool has_prefix(const std::u16string& text) const {
        return ws_send(window_, choose(CB_FINDSTRING, LB_FINDSTRING), UINTPTR_MAX,
                       ws_address(text.c_str())) >= 0;
    }
    void select_first() const { ws_send(window_, choose(CB_SETCURSEL, LB_SETCURSEL), 0); }

private:
    uint32_t choose(uint32_t combo, uint32_t list) const { return is_combo_box_ ? combo : list; }

    const WsWindow window_;
    const bool is_combo_box_;
};

std::u16string signature_of(ITypeInfo& type, const ComFunction& function) {
    constexpr size_t LONGEST_NAME = 1024, LONGEST_TEXT = 1000;
    std::vector<ComText> given(function.params.size() + 1);
    uint32_t count = 0;
    type.GetNames(function.id, given.data(), static_cast<uint32_t>(given.size()), &count);
    const std::vector<ComOwnedText> names(given.begin(), given.end());

    std::u16string text(names[0].view().substr(0, LONGEST_NAME));
    for (size_t at = 0; at < function.params.size(); ++at) {
        text += (at ? u", " : u"(") + KXOLE_TypeDescName(function.params[at]);
        if (const std::u16string_view name = names[at + 1].view(); !name.empty())
            text.append(u" ").append(name);
        if (text.size() > LONGEST_TEXT)
            return text + u"...)";
    }
    return function.params.empty() ? text : text + u')';
}

bool is_listed(const ComFunction& function, KXROI_LISTBOXINFO::Filter filter) {
    if (filter == KXROI_LISTBOXINFO::Methods)
        return function.invoke == DISPATCH_METHOD;
    return filter != KXROI_LISTBOXINFO::ReadableProperties || function.invoke == DISPATCH_PROPERTYGET;
}

} // namespace

std::u16string KXOLE_TypeDescName(const ComParam& parameter, std::vector<std::u16string>* values) {
    return TypeNamer(values).name(parameter);
}

void KXOLE_ListMembers(ITypeInfo& type, const KXROI_LISTBOXINFO& request) {
    const List list(request.list, request.is_combo_box);
    const ComFunction* function;
    for (uint32_t index = 0; type.GetFuncDesc(index, &function) >= 0; ++index) {
        if (is_listed(*function, request.filter))
            list.add(signature_of(type, *function));
    }
    if (request.filter != KXROI_LISTBOXINFO::ReadableProperties && request.filter != KXROI_LISTBOXINFO::All)
        return;
    const ComVariable* variable;
    for (uint32_t index = 0; type.GetVarDesc(index, &variable) >= 0; ++index) {
        if (ComOwnedText name;
            type.GetDocumentation(variable->id, name.receive(), nullptr, nullptr, nullptr) >= 0)
            list.add(std::u16string(name.view()));
    }
}

void KXOLE_ListClassNames(WsWindow window, bool is_combo_box) {
    const List list(window, is_combo_box);
    for (const std::u16string& key : com_registry_keys({})) {
        const std::optional<KX_GUID> class_id = com_class_of_prog_id(key);
        const std::u16string name = class_id ? com_prog_id_of_class(*class_id).value_or(u"") : u"";
        if (!name.empty() && !list.has_prefix(name))
            list.add(name);
    }
    list.select_first();
}
