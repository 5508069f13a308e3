// The server's administration.
#pragma once

#include "appserver/stubs/zeprepository.h"

struct Zephra_ComponentModelInfo {
    bool active = false;
    ZepString name, fullVersionDetails, supportLibrary;

    static auto members(auto& self) {
        return std::tie(self.active, self.name, self.fullVersionDetails, self.supportLibrary);
    }
};

struct Zephra_ComponentModel {
    ZepString type, version;

    static auto members(auto& self) { return std::tie(self.type, self.version); }
};
using Zephra_ComponentModelSet = ZepSeq<Zephra_ComponentModel>;

struct Zephra_Management : ZepProxy<Zephra_Management, "Zephra::Management", ZEP_RETRYING> {
    ZepString getenv(const char* name) const { return call<ZepString>(__func__, name); }
    void memory(const char* command, const char* argument) const {
        return call<void>(__func__, command, argument);
    }
    void logPerfManagerStats() const { return call<void>(__func__); }
    int32_t control(const char* command, const char* argument) const {
        return call<int32_t>(__func__, command, argument);
    }
    void refresh(const char* entity_type, const char* name) const {
        return call<void>(__func__, entity_type, name);
    }
    bool hasPendingDeploy() const { return call<bool>(__func__); }
    int32_t getDeployFailureCount() const { return call<int32_t>(__func__); }
    void restart() const { return call<void>(__func__); }
    void shutdown() const { return call<void>(__func__); }
    ZepString getServer() const { return call<ZepString>(__func__); }
    ZepString getStatus() const { return call<ZepString>(__func__); }
    bool isEjbProxyServer() const { return call<bool>(__func__); }
    bool isKxServerPlugin() const { return call<bool>(__func__); }
    bool isServerDebug() const { return call<bool>(__func__); }
    void setReady() const { return call<void>(__func__); }
    void setAdmin(const char* reason) const { return call<void>(__func__, reason); }
    bool setZepadminPassword(const char* user, const char* old_password, const char* new_password,
                             ZepString& message) const {
        return call<bool>(__func__, user, old_password, new_password, out(message));
    }
    bool verifyZepadminPassword(const char* user, const char* password) const {
        return call<bool>(__func__, user, password);
    }
    void start(const char* name, const CORBA_Object& service) const {
        return call<void>(__func__, name, service);
    }
    ZepString getServerVersion() const { return call<ZepString>(__func__); }
    void flushStaticPageCache(const char* name) const { return call<void>(__func__, name); }
    ZepString getServerBuildNumber() const { return call<ZepString>(__func__); }
    ZepString getServerEnvironmentVariables() const { return call<ZepString>(__func__); }
    Zephra_Properties getServerJavaVMSystemProperties() const { return call<Zephra_Properties>(__func__); }
    int32_t getServiceCount() const { return call<int32_t>(__func__); }
    CORBA_Object getService(int32_t index) const { return call<CORBA_Object>(__func__, index); }
    ZepString getServiceName(int32_t index) const { return call<ZepString>(__func__, index); }
    Zephra_ComponentModelSet getActiveComponentModels() const {
        return call<Zephra_ComponentModelSet>(__func__);
    }
    Zephra_ComponentModelInfo getComponentModelRuntimeInfo(const char* type, const char* version) const {
        return call<Zephra_ComponentModelInfo>(__func__, type, version);
    }
};
