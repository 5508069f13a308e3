#include "ole/hosting/kxoleclassinfo.h"

#include "classes/instances/obcreate.h"
#include "classes/routines/obproto.h"
#include "classes/types/obtype.h"
#include "com/com_classes.h"
#include "groups/building/obcompiler.h"
#include "numbers/texts.h"
#include "ole/client/kxolebrowse.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/hosting/kxoleconversion.h"
#include "ole/values/kxoleut.h"
#include "shr/text/shr_text.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/dialogs/ws_property_sheet.h"
#include "ws/draw/ws_text.h"

// --- Libraries ---------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t ENGLISH = 9;
constexpr uint32_t LOCALES[] = {COM_USER_LOCALE, COM_SYSTEM_LOCALE, 0, ENGLISH};

std::optional<ComLibraryAttributes> library_of(const KX_GUID& class_id) {
    const std::u16string key = com_class_key(class_id);
    const auto id = com_guid_from_text(com_registry_text(key + u"\\TypeLib").value_or(u""));
    const std::string version = shr_to_utf8(com_registry_text(key + u"\\Version").value_or(u"1.0"));
    char* rest = nullptr;
    const auto major = static_cast<uint16_t>(std::strtoul(version.c_str(), &rest, 10));
    const auto minor = static_cast<uint16_t>(*rest == '.' ? std::strtoul(rest + 1, nullptr, 10) : 0);
    return id ? std::optional(ComLibraryAttributes{*id, 0, major, minor}) : std::nullopt;
}

} // namespace

int32_t KXOLE_LoadRegTypeLibOfClass(const KX_GUID& class_id, Counted<ITypeLib>* out) {
    std::optional<ComLibraryAttributes> wanted = library_of(class_id);
    if (!wanted)
        return roi::class_has_no_library;
    for (const uint32_t locale : LOCALES) {
        wanted->locale = locale;
        if (com_types_load_registered(*wanted, out) >= 0)
            return 0;
    }
    return roi::library_not_loaded;
}

int32_t KXOLE_TypeLibPathOfClass(const KX_GUID& class_id, std::u16string* path) {
    path->clear();
    std::optional<ComLibraryAttributes> wanted = library_of(class_id);
    if (!wanted)
        return roi::class_has_no_library;
    for (const uint32_t locale : LOCALES) {
        wanted->locale = locale;
        *path = com_registered_types(*wanted).value_or(u"");
        if (!path->empty())
            return 0;
    }
    return roi::library_not_loaded;
}

int32_t KXOLE_TypeInfoOfClass(const KX_GUID& class_id, Counted<ITypeInfo>* out) {
    Counted<ITypeLib> library;
    if (const int32_t code = KXOLE_LoadRegTypeLibOfClass(class_id, &library))
        return code;
    return library->GetTypeInfoOfGuid(class_id, out->receive()) < 0 ? roi::no_class_information : 0;
}

// --- Members -----------------------------------------------------------------------------------------------

ComTypeAttributes KXOLE_AttributesOf(const Counted<ITypeInfo>& type) {
    ComTypeAttributes attributes;
    return com_invoke(type, &ITypeInfo::GetTypeAttr, &attributes) < 0 ? ComTypeAttributes{} : attributes;
}

// It is empty when the member has no name.
static std::vector<std::u16string> names_of(const Counted<ITypeInfo>& type, int32_t id, size_t count) {
    std::vector<ComText> given(count);
    uint32_t found = 0;
    if (com_invoke(type, &ITypeInfo::GetNames, id, given.data(), given.size(), &found) < 0 || !found)
        return {};
    std::vector<std::u16string> names;
    for (const ComText name : given)
        names.emplace_back(ComOwnedText(name).view());
    return names;
}

std::vector<KXOLE_FUNCTION> KXOLE_FunctionsOf(const Counted<ITypeInfo>& type) {
    std::vector<KXOLE_FUNCTION> functions;
    for (uint32_t index = 0, count = KXOLE_AttributesOf(type).functions; index < count; ++index) {
        const ComFunction* function = nullptr;
        if (com_invoke(type, &ITypeInfo::GetFuncDesc, index, &function) < 0)
            continue;
        if (auto names = names_of(type, function->id, function->params.size() + 1); !names.empty())
            functions.push_back({*function, std::move(names)});
    }
    return functions;
}

std::vector<KXOLE_VARIABLE> KXOLE_VariablesOf(const Counted<ITypeInfo>& type) {
    std::vector<KXOLE_VARIABLE> variables;
    for (uint32_t index = 0, count = KXOLE_AttributesOf(type).variables; index < count; ++index) {
        const ComVariable* variable = nullptr;
        if (com_invoke(type, &ITypeInfo::GetVarDesc, index, &variable) < 0)
            continue;
        for (const std::u16string& name : names_of(type, variable->id, 1))
            variables.push_back({*variable, name});
    }
    return variables;
}

std::vector<Counted<ITypeInfo>> KXOLE_ImplementedTypes(const Counted<ITypeInfo>& coclass, KXOLE_SIDE side) {
    constexpr uint16_t DEFAULT_SOURCE = IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE;
    std::vector<Counted<ITypeInfo>> types;
    for (uint32_t index = 0, count = KXOLE_AttributesOf(coclass).implemented; index < count; ++index) {
        uint16_t flags = 0;
        const ComTypeInfo* reference = nullptr;
        Counted<ITypeInfo> type;
        com_invoke(coclass, &ITypeInfo::GetImplTypeFlags, index, &flags);
        const KXOLE_SIDE own =
            (flags & DEFAULT_SOURCE) == DEFAULT_SOURCE ? KXOLE_SIDE::Events : KXOLE_SIDE::Calls;
        if ((side == own || side == KXOLE_SIDE::Both) &&
            com_invoke(coclass, &ITypeInfo::GetRefTypeOfImplType, index, &reference) >= 0 &&
            com_invoke(coclass, &ITypeInfo::GetRefTypeInfo, reference, type.receive()) >= 0)
            types.push_back(type);
    }
    return types;
}

namespace {

constexpr uint16_t HIDDEN_MEMBER = 0x40;

std::u16string typed(const std::u16string& type, const std::u16string& name) {
    return type.empty() || name.empty() ? type + name : type + u' ' + name;
}

bool belongs_to(const ComFunction& function, KXOLE_MEMBERS members) {
    if (function.invoke == DISPATCH_METHOD)
        return members != KXOLE_MEMBERS::Properties;
    if (!function.params.empty())
        return members == KXOLE_MEMBERS::Methods;
    return members == KXOLE_MEMBERS::Properties && function.invoke != DISPATCH_PROPERTYPUTREF;
}

std::u16string declaration_of(const KXOLE_FUNCTION& function, bool with_parameters) {
    std::u16string result = KXOLE_TypeDescName(function.result);
    if (result.starts_with(kx_message(texts::ole_type_reference) + std::u16string(u" ")))
        result = kx_message(texts::ole_type_long);
    std::u16string parameters;
    for (size_t index = 0; index < function.params.size(); ++index)
        parameters += (index ? u", " : u"") +
                      typed(KXOLE_TypeDescName(function.params[index]), function.names[index + 1]);
    return typed(result, function.names[0]) + (with_parameters ? u'(' + parameters + u')' : u"");
}

void add_declarations(const KXOLE_VARIABLE& variable, std::vector<std::u16string>& lines) {
    std::vector<std::u16string> values;
    lines.push_back(typed(KXOLE_TypeDescName(variable.type, &values), variable.name));
    for (size_t index = 0; index < values.size(); ++index)
        lines.push_back(shr_from_utf8("enum " + std::to_string(index) + " -- ") + values[index]);
}

} // namespace

std::vector<std::u16string> KXOLE_EnumTypeInfoDecls(const Counted<ITypeInfo>& coclass, KXOLE_MEMBERS members,
                                                    std::span<const std::u16string> excluded) {
    const bool of_properties = members == KXOLE_MEMBERS::Properties;
    const auto is_listed = [=](uint16_t flags, const std::u16string& name) {
        return !(flags & HIDDEN_MEMBER) && !std::ranges::count(excluded, name);
    };
    std::vector<std::u16string> lines;
    for (const Counted<ITypeInfo>& type : KXOLE_ImplementedTypes(
             coclass, members == KXOLE_MEMBERS::Events ? KXOLE_SIDE::Events : KXOLE_SIDE::Calls)) {
        for (const KXOLE_FUNCTION& function : KXOLE_FunctionsOf(type)) {
            if (belongs_to(function, members) && is_listed(function.flags, function.names[0]))
                lines.push_back(declaration_of(function, !of_properties));
        }
        for (const KXOLE_VARIABLE& variable : KXOLE_VariablesOf(type)) {
            if (of_properties && is_listed(variable.flags, variable.name) && !variable.name.starts_with(u'_'))
                add_declarations(variable, lines);
        }
    }
    return lines;
}

uint32_t KXOLE_CountTypeInfoMembers(const Counted<ITypeInfo>& coclass, KXOLE_MEMBERS members) {
    uint32_t count = 0;
    for (const Counted<ITypeInfo>& type : KXOLE_ImplementedTypes(
             coclass, members == KXOLE_MEMBERS::Events ? KXOLE_SIDE::Events : KXOLE_SIDE::Both)) {
        const ComTypeAttributes attributes = KXOLE_AttributesOf(type);
        count += members != KXOLE_MEMBERS::Properties
                     ? attributes.functions
                     : attributes.variables + std::ranges::count(KXOLE_FunctionsOf(type),
                                                                 DISPATCH_PROPERTYGET, &ComFunction::invoke);
    }
    return count;
}

// --- Lists -------------------------------------------------------------------------------------------------

static void KXOLE_ListAddUnique(const std::u16string& text, const KXOLE_LIST_REQUEST& request) {
    const WsWindow list = request.list;
    if (ws_send(list, request.is_combo_box ? uint32_t{CB_FINDSTRING} : LB_FINDSTRING, -1,
                ws_address(text.c_str())) >= 0)
        return;
    if (!request.is_combo_box) {
        const int32_t width = ws_text_extent(ws_send(list, WM_GETFONT), text + u'x').width;
        if (width > ws_send(list, LB_GETHORIZONTALEXTENT))
            ws_send(list, LB_SETHORIZONTALEXTENT, width);
    }
    ws_send(list, request.is_combo_box ? uint32_t{CB_ADDSTRING} : LB_ADDSTRING, 0, ws_address(text.c_str()));
}

void KXOLE_ListTypeInfoMembers(const Counted<ITypeInfo>& coclass, const KXOLE_LIST_REQUEST& request) {
    for (const std::u16string& line : KXOLE_EnumTypeInfoDecls(coclass, request.members))
        KXOLE_ListAddUnique(line, request);
}

void KXOLE_BrowseTypeInfo(const Counted<ITypeInfo>& coclass, WsWindow owner) {
    const auto page = [&](uint32_t title, KXOLE_MEMBERS members) {
        const auto fill = [&coclass, members](WsWindow parent, const WsRect& place) {
            const WsWindow list = ws_create_window(
                {.class_name = WS_LIST_BOX_CLASS,
                 .style = WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER | WS_VSCROLL | WS_HSCROLL,
                 .rect = place,
                 .parent = parent});
            KXOLE_ListTypeInfoMembers(coclass, {list, false, members});
        };
        return WsSheetPage{kx_message(title), {420, 240}, fill};
    };
    KXPropertySheet(owner, kx_message(texts::ole_browse_caption),
                    {page(texts::ole_methods_page, KXOLE_MEMBERS::Methods),
                     page(texts::ole_events_page, KXOLE_MEMBERS::Events),
                     page(texts::ole_properties_page, KXOLE_MEMBERS::Properties)});
}

// --- Scripts -----------------------------------------------------------------------------------------------

std::u16string KXROI_ConvertIfKeyWord(COB_THIS* ctx, const std::u16string& name) {
    // clang-format off
    static constexpr const char16_t* CONTAINERS_OWN[] = {
        u"TabOrder", u"DragIcon", u"DragAuto", u"BringToTop", u"HScrollBar", u"VScrollBar", u"Border", u"ObjectType",
        u"Control", u"Pointer", u"ClassName", u"LibraryName", u"Style", u"UnitsPerLine", u"LinesPerPage",
        u"UnitsPerColumn", u"ColumnsPerPage", u"BorderStyle", u"X", u"Y", u"Width", u"Height", u"Enabled", u"Visible",
        u"clicked", u"Error", u"externalexception", u"propertychanged", u"propertyrequestedit", u"datachange"};
    // clang-format on
    const bool is_taken =
        std::ranges::any_of(CONTAINERS_OWN,
                            [&](const char16_t* own) { return shr_names_equal(own, name); }) ||
        ob_cm_is_word_reserved(ctx, name.c_str());
    return is_taken ? kx_message(texts::ole_name_prefix) + name : name;
}

static bool declare_event(COB_THIS* ctx, OB_CLASS_KEY script_class, const KXOLE_FUNCTION& event) {
    std::vector<std::u16string> names;
    for (const std::u16string& name : event.names)
        names.push_back(KXROI_ConvertIfKeyWord(ctx, name));
    std::vector<OB_ARGUMENT_NAMES> arguments;
    for (const ComParam& parameter : event.params) {
        const KXOLE_DECLARED_TYPE declared = KXOLE_TypeDescToKXType(parameter.type);
        const uint16_t type = declared.type == OB_VOID ? uint16_t{OB_ANY} : declared.type;
        arguments.push_back({ob_class_name(ctx, ctx->sys_group_id, type), names[arguments.size() + 1].c_str(),
                             declared.is_reference ? OB_BY_REFERENCE : OB_BY_VALUE, declared.is_array});
    }
    const OB_EVENT_DECLARATION declaration = {
        names[0].c_str(), nullptr, nullptr, arguments.data(), static_cast<uint32_t>(arguments.size()),
        nullptr,          0,       false};
    return ob_new_event(ctx, script_class, &declaration) != OB_NO_ID;
}

uint32_t KXOLE_DeclareEventsFromTypeInfo(COB_THIS* ctx, OB_CLASS_KEY script_class,
                                         const Counted<ITypeInfo>& coclass) {
    uint32_t count = 0;
    for (const Counted<ITypeInfo>& source : KXOLE_ImplementedTypes(coclass, KXOLE_SIDE::Events)) {
        for (const KXOLE_FUNCTION& event : KXOLE_FunctionsOf(source))
            count += declare_event(ctx, script_class, event);
    }
    return count;
}

// --- The class of a control's object -----------------------------------------------------------------------

int32_t KXOLECONTROL::ClassInfo(Counted<ITypeInfo>* out) const {
    const int32_t code = content_.object ? KXOLE_TypeInfoOfClass(content_.ClassId(), out) : roi::no_object;
    return code && com_invoke(content_.object, &IProvideClassInfo::GetClassInfo, out->receive()) < 0 ? code
                                                                                                     : 0;
}

int32_t KXOLECONTROL::RunHelp() {
    Counted<ITypeLib> library;
    ComOwnedText given;
    uint32_t context = 0;
    if (const int32_t code = KXOLE_LoadRegTypeLibOfClass(content_.ClassId(), &library))
        return code;
    if (library->GetDocumentation(MEMBERID_NIL, nullptr, nullptr, &context, given.receive()) < 0 ||
        given.view().empty())
        return roi::no_interface;
    const std::u16string file(given.view());
    const auto has_extension = [&](std::u16string_view extension) {
        return file.size() > extension.size() &&
               shr_names_equal(file.substr(file.size() - extension.size()), extension);
    };
    const auto show = KXOLE_OutsideHelp().show_help;
    return show && (has_extension(u".hlp") || has_extension(u".chm")) && show(file, context)
               ? 0
               : roi::help_not_shown;
}
