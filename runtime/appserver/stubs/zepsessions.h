// How a client is admitted: the manager at a server's location opens a session, the session finds objects by
// name, and a component's factory makes its instances.
#pragma once

#include "appserver/zepcorba.h"

namespace SessionManager {

struct Session : ZepProxy<Session, "SessionManager::Session"> {
    CORBA_Object create(const char* name) const { return call<CORBA_Object>(__func__, name); }
    CORBA_Object lookup(const char* name) const { return call<CORBA_Object>(__func__, name); }
};

struct Manager : ZepProxy<Manager, "SessionManager::Manager"> {
    Session createSession(const char* user, const char* password) const {
        return call<Session>(__func__, user, password);
    }
    void ping() const { return call<void>(__func__); }
};

struct Factory : ZepProxy<Factory, "SessionManager::Factory"> {
    CORBA_Object create__1(const CORBA_Object& session) const {
        return call<CORBA_Object>(__func__, session);
    }
    CORBA_Object create__2(const char* user, const char* password) const {
        return call<CORBA_Object>(__func__, user, password);
    }
    CORBA_Object create() const { return call<CORBA_Object>(__func__); }
};

} // namespace SessionManager
