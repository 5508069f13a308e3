#include "appserver/connections/zephomes.h"

#include "classes/types/obtype.h"
#include "shr/text/shr_text.h"

namespace {

constexpr std::u16string_view HOME = u"Home", BEAN = u"Bean";

std::u16string without_ending(std::u16string name, std::u16string_view ending) {
    if (name.size() >= ending.size() && shr_names_equal(name.substr(name.size() - ending.size()), ending))
        name.erase(name.size() - ending.size());
    return name;
}

// The paths of the repository ids, in the order in which they are tried.
std::vector<std::u16string> home_paths(std::u16string class_name, std::u16string name) {
    while (std::ranges::count(name, u'/') > 1)
        name.erase(0, name.find(u'/') + 1);
    std::vector<std::u16string> paths = {name + HOME.data()};
    if (const std::u16string stem = without_ending(name, BEAN); stem != name)
        paths.push_back(stem + HOME.data());
    if (class_name.size() >= HOME.size()) // The names of classes are kept in lower case.
        class_name[class_name.size() - HOME.size()] = HOME.front();
    paths.push_back(name.substr(0, name.find(u'/') + 1) + class_name);
    return paths;
}

} // namespace

std::u16string zep_component_of_class(const std::u16string& class_name) {
    return ob_without_namespace(class_name.c_str());
}

std::u16string zep_component_of_home(const std::u16string& class_name) {
    return without_ending(zep_component_of_class(class_name), HOME);
}

CORBA_Object zep_look_up(ZEP_RemoteSession& remote, const std::u16string& full_name) try {
    return remote.getServerSession().lookup(ZepString(full_name).c_str());
} catch (const CORBA_Exception&) {
    return {};
}

int32_t zep_create_instance(ZEP_RemoteSession& remote, const std::u16string& full_name,
                            const std::u16string& name, const std::u16string& declared, OB_OBJECT** out) try {
    *out = nullptr;
    CORBA_Object instance = SessionManager::Factory::_narrow(zep_look_up(remote, full_name)).create();
    return instance.is_nil() ? KX_FAIL : remote.createProxy(std::move(instance), name, declared, out);
} catch (const CORBA_Exception&) {
    return KX_FAIL;
}

std::optional<CORBA_Object> obZepNarrowToHome(const std::u16string& class_name,
                                              const std::u16string& full_name, const CORBA_Object& found,
                                              const std::optional<std::u16string>& type_name) try {
    if (shr_names_equal(class_name, u"factory") || shr_names_equal(class_name, u"sessionmanager_factory"))
        return SessionManager::Factory::_narrow(found);
    std::vector<std::u16string> paths =
        type_name ? std::vector{*type_name} : home_paths(zep_component_of_class(class_name), full_name);
    if (type_name)
        std::ranges::replace(paths.front(), u'.', u'/');
    for (const std::u16string& path : paths) {
        if (CORBA_Object home = found.narrowed_to(ZepString(u"IDL:" + path + u":1.0").c_str());
            !home.is_nil())
            return home;
    }
    return std::nullopt;
} catch (const CORBA_Exception&) {
    return std::nullopt;
}

int32_t obZepInServerCreateInstance(OB_LOCAL_SESSION& session, const std::u16string& component,
                                    const std::u16string& class_name, OB_OBJECT** out) {
    *out = nullptr;
    const Counted<ZEP_RemoteSession> remote = obZepConnectInServer(session);
    return remote ? zep_create_instance(*remote, component, component, class_name, out) : KX_FAIL;
}

int32_t obZepInServerLookup(OB_LOCAL_SESSION& session, const std::u16string& class_name,
                            const std::u16string& component, const std::optional<std::u16string>& type_name,
                            OB_OBJECT** out) {
    *out = nullptr;
    const Counted<ZEP_RemoteSession> remote = obZepConnectInServer(session);
    const CORBA_Object found = remote ? zep_look_up(*remote, component) : CORBA_Object();
    if (found.is_nil())
        return KX_FAIL;
    std::optional<CORBA_Object> home = obZepNarrowToHome(class_name, component, found, type_name);
    return home ? remote->createProxy(std::move(*home), class_name, class_name, out) : KX_FAIL;
}
