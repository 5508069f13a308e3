#include "appserver/connections/zepconn.h"

#include "appserver/connections/zephomes.h"
#include "host/services/observices.h"
#include "shr/text/shr_text.h"

#include <cstring>

std::u16string zep_location_url(const std::u16string& location) {
    const bool is_whole = location.starts_with(u"IOR:") || location.find(u"//") != location.npos;
    return is_whole ? location : u"iiop://" + location;
}

ZEP_ConnectionClient::ZEP_ConnectionClient(OB_Connection& context) : context_(&context) {}

ZEP_ConnectionClient::~ZEP_ConnectionClient() = default;

int32_t ZEP_ConnectionClient::lacks(const char16_t* property) {
    setErrorV(SMI_NO_PROPERTY, property, __LINE__);
    return KX_FAIL;
}

// --- Connecting --------------------------------------------------------------------------------------------

int32_t ZEP_ConnectionClient::connect() try {
    if (remote_)
        return setError(KX_OK);
    const std::u16string driver = getProperty(SMI_DRIVER_NAME).value_or(u"");
    if (!shr_names_equal(driver, u"Zephra") && !shr_names_equal(driver, u"AppServer"))
        return lacks(u"DriverName");
    const std::optional<std::u16string> user = getProperty(SMI_USER_ID), location = getProperty(SMI_LOCATION);
    if (!user || !location)
        return lacks(user ? u"Location" : u"UserId");

    const Counted opened(new ZEP_RemoteSession(*context_));
    const ZepString url(zep_location_url(*location)), user_name(*user);
    std::string password = zep_to_bytes(getProperty(SMI_PASSWORD).value_or(u""));
    const int32_t result = opened->Open(url, user_name.c_str(), password.c_str());
    explicit_bzero(password.data(), password.size());
    if (result >= 0)
        remote_ = opened;
    return setError(result);
} catch (const CORBA_Exception&) { // The client library is missing, or a setting can't be sent.
    return setError(SMI_NOT_CONNECTED);
}

int32_t ZEP_ConnectionClient::disconnect() {
    return setError(std::exchange(remote_, nullptr) ? KX_OK : SMI_NOT_CONNECTED);
}

void ZEP_ConnectionClient::shutdown() {
    context_->shutdown();
    remote_ = nullptr;
}

// --- Components --------------------------------------------------------------------------------------------

// A name that the script hasn't given is that of its variable's class, and needs the package.
std::optional<std::u16string> ZEP_ConnectionClient::fullName(const std::u16string& name, bool is_given) {
    const std::optional<std::u16string> package = zep_setting(*this, SMI_APPLICATION_NAME);
    if (is_given && (!package || name.find(u'/') != name.npos))
        return name;
    return package ? std::optional(*package + u'/' + (is_given ? name : zep_component_of_class(name)))
                   : std::nullopt;
}

int32_t ZEP_ConnectionClient::createInstance(const char16_t* class_name, const char16_t* declared,
                                             OB_OBJECT** out) {
    *out = nullptr;
    const Counted<ZEP_RemoteSession> remote = remote_; // An SSL callback may disconnect.
    if (!remote)
        return setError(SMI_NOT_CONNECTED);
    const std::optional<std::u16string> full_name = fullName(class_name, declared);
    if (!full_name)
        return lacks(u"ApplicationName");
    const int32_t result =
        zep_create_instance(*remote, *full_name, class_name, declared ? declared : u"", out);
    setErrorV(result < 0 ? SMI_NOT_CREATED : KX_OK, class_name, __LINE__);
    return result;
}

int32_t ZEP_ConnectionClient::lookup(const char16_t* component, const char16_t* declared, OB_OBJECT** out) {
    *out = nullptr;
    const Counted<ZEP_RemoteSession> remote = remote_;
    if (!remote)
        return setError(SMI_NOT_CONNECTED);
    const std::optional<std::u16string> full_name =
        fullName(component ? component : zep_component_of_home(declared), component);
    if (!full_name)
        return lacks(u"ApplicationName");
    const CORBA_Object found = zep_look_up(*remote, *full_name);
    if (found.is_nil())
        return setErrorV(SMI_NOT_CREATED, full_name->c_str(), __LINE__);
    std::optional<CORBA_Object> home =
        obZepNarrowToHome(declared, *full_name, found, zep_setting(*this, ZEP_HOME_INTERFACE));
    if (!home)
        return setErrorV(SMI_NO_CLASS, declared, __LINE__);
    const int32_t result = remote->createProxy(std::move(*home), declared, declared, out);
    setErrorV(result < 0 ? SMI_NOT_CREATED : KX_OK, declared, __LINE__);
    return result;
}

int32_t ZEP_ConnectionClient::createInstanceFromProxy(OB_OBJECT*) {
    return KX_NOT_IMPLEMENTED;
}
