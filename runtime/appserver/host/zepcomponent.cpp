/*
 * Reads a component's definition from the server's repository, makes its instances and finds the
 * members that their callers name. load must come first, since it fills the settings, libraries
 * and flags by which create and the instances work. The properties then stay as they are and serve
 * scripts as keywords through the context's provider. What resolve has found is shared by all the
 * component's instances, and a lock guards it.
 */
#include "appserver/host/zepcomponent.h"

#include "appserver/host/zepinstance.h"
#include "appserver/host/zeplog.h"
#include "classes/calls/obsearch.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "engine/calls/fncall.h"
#include "host/services/observices.h"
#include "kx_settings.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "os/os_process.h"
#include "shr/text/shr_text.h"

#include <ranges>

// --- Its definition ----------------------------------------------------------------------------------------

IKX_Component* new_KX_Component() {
    return Counted(new (std::nothrow) CKX_Component).detach();
}

// The result is 0 for success and 1 for a definition that couldn't be used. The name is split at
// its last slash: "a/b/cart" gives the package "a/b" and the name "cart". Without a slash the
// whole of it is the package, and the name stays empty.
int32_t CKX_Component::load(const char16_t* full_name) {
    package = full_name;
    if (const size_t slash = package.rfind(u'/'); slash != package.npos) {
        // The name has to be copied out before the package is cut short.
        name = package.substr(slash + 1);
        package.resize(slash);
    }
    bool is_loaded = false;
    if (!ZepClientLibrary::guarded_call("CKX_Component::load",
                                        [&] { is_loaded = read_definition(full_name); })) {
        zep_log(u"Fatal Error Occurs When try to load KX Component: %s/%s.", package.c_str(), name.c_str());
        zepFatalError();
    }
    return !is_loaded;
}

bool CKX_Component::fetch_properties(const char16_t* full_name) {
    // The module stays loaded for as long as the component, because server_entry looks up its
    // functions by name later on. An earlier one is released.
    os_module_release(std::exchange(server_module_, os_module_load_placed(u"kxzep126.dll")));
    auto* fetch =
        server_module_ ? server_entry<decltype(obGetZepRepPropertyInfo)>("obGetZepRepPropertyInfo") : nullptr;
    if (!fetch)
        return false;
    ZepRepositoryProperty* given = nullptr;
    uint32_t count = 0;
    if (fetch(full_name, &given, &count) < 0) {
        zep_log(u"KX Unable to get component information from repository for %s", full_name);
        return false;
    }
    // The repository function hands over the array and each of its strings. They are copied first,
    // then freed one by one, and the array goes last.
    for (const auto [key, value] : std::span(given, count)) {
        // A null value stays distinct from an empty one: it becomes nothing, while a null key
        // becomes an empty name.
        properties_.push_back({key ? key : u"", value ? std::optional<std::u16string>(value) : std::nullopt});
        shr_mem_delete(key);
        shr_mem_delete(value);
    }
    shr_mem_delete(given);
    return true;
}

bool CKX_Component::read_definition(const char16_t* full_name) {
    if (!fetch_properties(full_name))
        return false;
    const auto is_set = [&](std::u16string_view key) {
        return shr_names_equal(setting(key).value_or(u""), u"true");
    };
    settings.application = setting(u"appname").value_or(u"");
    settings.machine_code = is_set(u"machinecode");
    settings.works_for = FN_WORKS_FOR::Client;
    class_name = setting(u"class").value_or(u"");
    is_live_edit = is_set(u"live_edit");
    is_debugged = is_set(u"debug");
    // An application, a class and at least one library are required. The libraries are looked at
    // last, as that opens files.
    if (!settings.application.empty() && !class_name.empty() && find_libraries(full_name))
        return true;
    zep_log(u"KX Unable to get component class, application name or librarylist from repository for %s",
            full_name);
    return false;
}

// Of a name that occurs twice, the host takes the last value and scripts see the first.
std::optional<std::u16string> CKX_Component::setting(std::u16string_view key) const {
    const std::u16string wanted = std::u16string(u"com.vantrel.zephra.component.kx.").append(key);
    // An entry without a value is passed over here, so an earlier one of the same name still
    // counts.
    for (const Property& property : properties_ | std::views::reverse) {
        if (property.value && shr_names_equal(property.name, wanted))
            return property.value;
    }
    return std::nullopt;
}

std::optional<std::u16string> CKX_Component::keyword(std::u16string_view wanted) const {
    // Here the caller gives the whole name, without a prefix being added. The first match ends the
    // search even if it has no value.
    for (const Property& property : properties_) {
        if (shr_names_equal(property.name, wanted))
            return property.value;
    }
    return std::nullopt;
}

// Each deployment has a folder of its own, which its cookie numbers. "$" before a library stands for that.
bool CKX_Component::find_libraries(const std::u16string& full_name) {
    // Without a cookie the number is -1, and "$" is then left in the library's name.
    const long cookie = std::strtol(shr_to_utf8(setting(u"cookie").value_or(u"-1")).c_str(), nullptr, 10);
    std::u16string path = full_name;
    std::ranges::replace(path, u'/', u'\\');
    // For "shop/cart" with the cookie 7 the folder ends in "\Repository\Component\shop\cart\C7\".
    // As it closes with a backslash, "$main" becomes "main" in that folder.
    const std::u16string folder = shr_from_utf8(os_environment(settings::component_home).value_or("")) +
                                  shr_format(u"\\Repository\\Component\\%s\\C%d\\", path.c_str(), cookie);
    const std::u16string list = setting(u"librarylist").value_or(u"");
    for (const auto part : list | std::views::split(u';')) {
        std::u16string library(part.begin(), part.end());
        // Empty parts come from doubled or trailing semicolons: "a;;b;" gives two libraries.
        if (library.empty())
            continue;
        if (cookie >= 0 && library.front() == u'$')
            library.replace(0, 1, folder);
        // Opening each library here makes a missing one fail the load and not some later call. A
        // sharing error passes, for it shows that the file exists and is in use.
        const OsError error = OsFile().open(os_native_path(shr_to_utf8(library)), OS_READ);
        if (error != OsError::None && error != OsError::Sharing)
            return false;
        settings.libraries.push_back(std::move(library));
    }
    return !settings.libraries.empty();
}

IKX_Object* CKX_Component::create() {
    IKX_Object* object = nullptr;
    // The instance gets no runtime here; its Initialize starts that. The caller must end it with
    // its own destroy, and gets null when memory has run out.
    if (!ZepClientLibrary::guarded_call("CKX_Component::create",
                                        [&] { object = new (std::nothrow) CKX_Object(*this); })) {
        zep_log(u"Fatal Error Occurs When try to create KX Component: %s/%s.", package.c_str(), name.c_str());
        zepFatalError();
    }
    zep_log_detail(object ? u"KX_Component::create: created KX_Object for %s"
                          : u"KX_Component::create: failed KX_Object creation '%.120s'",
                   class_name.c_str());
    return object;
}

// --- Its members -------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t PUBLIC = 0;

// The fields of system classes hold native addresses. A descendant's field hides one of the same name above
// it.
std::optional<ZEP_CALL_RECORD> find_property(COB_THIS* ctx, OB_OBJECT* instance, std::u16string_view name,
                                             bool is_set) {
    const std::vector<OB_FIELD_INFO> fields = zep_fields_of(ctx, ob_get_obinst_class_hndl(ctx, instance));
    const uint32_t first = ob_get_first_user_field(ctx, instance);
    // The count runs down to the first user field: with 12 fields and a first of 10 it visits 11,
    // then 10. An empty list ends it at once.
    for (auto number = static_cast<uint32_t>(fields.size()); number-- > first;) {
        const OB_FIELD_INFO& field = fields[number];
        if (!shr_names_equal(field.name, name))
            continue;
        if (field.access == PUBLIC && (is_set ? field.write_access : field.read_access) == PUBLIC)
            return ZEP_CALL_RECORD{number};
        // A match that isn't public ends the search. Going on would reach the ancestor's field
        // that this one hides.
        break;
    }
    return std::nullopt;
}

// The name is "routine" or "routine__types", and the routine's own may have "__" too.
std::optional<uint32_t> find_routine(OB_LOCAL_SESSION& session, OB_OBJECT* instance,
                                     const std::u16string& name) {
    COB_THIS* ctx = session.getContext();
    OB_METHOD method;
    // Each "__" is tried as the border, from the left. "add__item__X" is first "add" with the
    // types "item__X", then "add__item" with "X". The search for the next one starts a single
    // character on, so that three underscores in a row give two borders to try.
    for (size_t at = name.find(ZEP_BEFORE_TYPES); at != name.npos; at = name.find(ZEP_BEFORE_TYPES, at + 1)) {
        OB_GROUP* group;
        // The group and the handle are fetched anew in each round, because the search takes them
        // by address.
        uint16_t handle = ob_get_obinst_class(ctx, instance, &group);
        const std::u16string types =
            zepDecodeArgTypes(std::u16string_view(name).substr(at + ZEP_BEFORE_TYPES.size()));
        if (!types.empty() && ob_find_method_by_name(ctx, &group, &handle, name.substr(0, at).c_str(),
                                                     types.c_str(), true, &method) >= 0)
            return method.vtable_id;
    }
    // No border has led to a method, so the whole name is taken for a routine given without types.
    if (ob_find_method_by_name_ex(&session, instance, name.c_str(), true, &method) >= 0)
        return method.vtable_id;
    return std::nullopt;
}

// "__N" at the end promises null indicators. Where it also ends a signature, with the type UINT, they may be
// missing.
std::optional<ZEP_CALL_RECORD> find_method(OB_LOCAL_SESSION& session, OB_OBJECT* instance,
                                           std::u16string name) {
    if (name.starts_with(ZEP_EVENT))
        name.replace(0, ZEP_EVENT.size(), u"+");
    std::optional<uint32_t> slot = find_routine(session, instance, name);
    // The suffix is cut off only if the full name finds nothing. So "total__N" may be a method
    // with a signature, and else it is "total" with indicators.
    const bool has_indicators = !slot && name.ends_with(ZEP_INDICATORS);
    if (has_indicators)
        slot = find_routine(session, instance, name.substr(0, name.size() - ZEP_INDICATORS.size()));
    // The scripts for creating and destroying belong to the instance's life and can't be called as
    // operations.
    if (!slot || slot == slots::korvobject::on_create || slot == slots::korvobject::on_destroy)
        return std::nullopt;
    return ZEP_CALL_RECORD{*slot, has_indicators};
}

} // namespace

// Callers choose how to spell a name, so there is a limit to what is kept. Instances that were made after a
// library was replaced may have other numbers.
std::optional<ZEP_CALL_RECORD> CKX_Component::resolve(OB_LOCAL_SESSION& session, OB_OBJECT* instance,
                                                      const std::u16string& operation) {
    constexpr size_t MOST_KEPT = 10'000;
    MemberKey key = {0, operation};
    // Adding up the build times of the class and its ancestors makes the key change when a rebuilt
    // library alters the sum, so old numbers aren't used for newer classes.
    for (auto* type = ob_get_obinst_class_ref(session.getContext(), instance); type; type = type->ancestor)
        key.first += type->group->modified_time;
    std::unique_lock guard(lock_);
    if (const auto known = members_.find(key); known != members_.end())
        return known->second;
    guard.unlock(); // The search may load groups.
    const bool is_set = operation.starts_with(ZEP_SETTER);
    const std::optional<ZEP_CALL_RECORD> found =
        is_set || operation.starts_with(ZEP_GETTER)
            ? find_property(session.getContext(), instance,
                            std::u16string_view(operation).substr(ZEP_SETTER.size()), is_set)
            : find_method(session, instance, operation);
    guard.lock();
    // Another thread may have stored the same member meanwhile; emplace then leaves its entry in
    // place. Failures aren't kept, so an unknown name is searched for each time. Past the limit
    // nothing is dropped, and new names are simply found anew.
    if (found && !is_live_edit && members_.size() < MOST_KEPT)
        members_.emplace(std::move(key), *found);
    return found;
}

// --- Its properties as keywords ----------------------------------------------------------------------------

namespace {

class Keywords final : public KX_COUNTED<OB_ICONTEXTKEYWORD> {
public:
    explicit Keywords(CKX_Component& component) : component_(&component) {}

    int32_t GetContextKeywords(COB_THIS* ctx, const char16_t* name, OB_NARRAY** out) override {
        // The answer is an array of one text. A property that is missing or has no value fails
        // like an array that couldn't be made.
        const std::optional<std::u16string> value = component_->keyword(name);
        *out = value ? fn_new_texts(ctx, {&*value, 1}).array : nullptr;
        return *out ? KX_OK : KX_FAIL;
    }

private:
    const Counted<CKX_Component> component_;
};

// All other services are left to the context's default provider.
class CKX_ZepContextKeyword final : public KX_COUNTED<OB_ICONTEXT> {
public:
    explicit CKX_ZepContextKeyword(CKX_Component& component) : component_(&component) {}

    int32_t GetService(COB_THIS* ctx, const char16_t* name, OB_OBJECT*, OB_OBJECT** out) override {
        *out = shr_names_equal(name, u"Keyword") ? ob_create_by_name(ctx, u"ContextKeyword") : nullptr;
        if (!*out)
            return KX_FAIL;
        // The field takes a bare address and counts nothing. detach therefore leaves the reference
        // standing, or the object would be gone at the end of this statement.
        OB_ICONTEXTKEYWORD* keywords = Counted(new Keywords(*component_)).detach();
        ob_set_longptr_field(ctx, *out, fields::contextkeyword::interface,
                             reinterpret_cast<uintptr_t>(keywords));
        return KX_OK;
    }

private:
    const Counted<CKX_Component> component_;
};

} // namespace

Counted<OB_ICONTEXT> zep_new_keyword_provider(CKX_Component& component) {
    return new CKX_ZepContextKeyword(component);
}
