/*
 * Answers for a Connection object until it is connected: it keeps settings and errors, and refuses
 * to make objects. `connect` picks a real connection by the driver's name and, on success,
 * installs it in the script object's field in place of this one.
 */
#include "distrib/connections/obconnection.h"

#include "appserver/connections/zepconn.h"
#include "distrib/connections/dkxclient.h"
#include "numbers/fields.h"
#include "shr/text/shr_text.h"

IOB_Connection* OB_Connection::of(COB_THIS* ctx, OB_OBJECT* instance) {
    // The field keeps the pointer as an integer, and reading it adds no reference.
    return reinterpret_cast<IOB_Connection*>(
        instance ? ob_get_longptr_field(ctx, instance, fields::connectobject::connection) : 0);
}

void OB_Connection::install(COB_THIS* ctx, OB_OBJECT* instance, Counted<IOB_Connection> connection) {
    // The old connection is released on return, when the field already has its successor.
    const auto old = Counted<IOB_Connection>::adopt(of(ctx, instance));
    ob_set_longptr_field(ctx, instance, fields::connectobject::connection,
                         reinterpret_cast<uintptr_t>(connection.detach()));
}

void OB_Connection::putProperty(const char16_t* name, const char16_t* value) {
    properties->putProperty(name, value);
}

void OB_Connection::setProperty(const char16_t* name, const char16_t* value) {
    properties->setProperty(name, value);
}

std::optional<std::u16string> OB_Connection::getProperty(const char16_t* name) {
    return properties->getProperty(name);
}

int32_t OB_Connection::getPropertyLong(const char16_t* name, int32_t absent) {
    return properties->getPropertyLong(name, absent);
}

int32_t OB_Connection::setError(int32_t code, SMI_ARGUMENTS arguments) {
    // A success code is recorded too, but only a failure reaches the journal.
    if (error->setError(code, arguments) < 0)
        dkx_journal_error(*journal, id_, *error);
    return code;
}

int32_t OB_Connection::createInstance(const char16_t*, const char16_t*, OB_OBJECT** out) {
    *out = nullptr;
    return setErrorV(SMI_NOT_CONNECTED);
}

int32_t OB_Connection::lookup(const char16_t* component, const char16_t* declared, OB_OBJECT** out) {
    return createInstance(component, declared, out);
}

int32_t OB_Connection::connect() {
    const std::u16string driver = getProperty(SMI_DRIVER_NAME).value_or(u"");
    const auto is = [&](const char16_t* name) {
        return shr_names_equal(driver, name);
    };
    if (is(u"Zephra") || is(u"AppServer") || is(u"Zephra_DKX"))
        return connectThrough(new ZEP_ConnectionClient(*this));
    // CORBA succeeds with no real connection, so this object stays in place. Any other name, also
    // an empty one, gets a DKX_ConnectionClient.
    return is(u"CORBA") ? KX_OK : connectThrough(new DKX_ConnectionClient(*this));
}

// The error event may have destroyed the object, or have connected it itself.
int32_t OB_Connection::connectThrough(const Counted<IOB_Connection>& real) {
    const int32_t result = real->connect();
    COB_THIS* ctx = session->getContext();
    // If the field no longer has this object, the new connection isn't installed, and it goes when
    // its last holder does.
    if (result >= 0 && of(ctx, instance.get()) == this)
        install(ctx, instance.get(), real);
    return result;
}
