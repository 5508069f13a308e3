// The server's repository of deployed entities, each of which has a type, such as "component", and a name.
#pragma once

#include "appserver/zepcorba.h"

struct Zephra_Property {
    ZepString name, value;

    static auto members(auto& self) { return std::tie(self.name, self.value); }
};

using Zephra_List = StringSeq;
using Zephra_Data = OctetSeq;
using Zephra_View = ZepSeq<Zephra_List>;
using Zephra_Properties = ZepSeq<Zephra_Property>;

struct Zephra_Reason {
    ZepString reason;

    static auto members(auto& self) { return std::tie(self.reason); }
};

struct Zephra_NumberedReason {
    int32_t code = 0;
    ZepString reason;

    static auto members(auto& self) { return std::tie(self.code, self.reason); }
};

using Zephra_ZephraException = ZepUserException<"Zephra::ZephraException", Zephra_NumberedReason>;
using Zephra_LookupError = ZepUserException<"Zephra::LookupError", Zephra_Reason>;
using Zephra_UpdateError = ZepUserException<"Zephra::UpdateError", Zephra_Reason>;

struct Zephra_Repository : ZepProxy<Zephra_Repository, "Zephra::Repository", ZEP_RETRYING> {
    void define(const char* entity_type, const char* name, const Zephra_Properties& properties) const {
        return call<void, Zephra_UpdateError>(__func__, entity_type, name, properties);
    }
    void defineIDL(const char* name, const char* text) const {
        return call<void, Zephra_UpdateError>(__func__, name, text);
    }
    bool exists(const char* entity_type, const char* name) const {
        return call<bool>(__func__, entity_type, name);
    }
    Zephra_List exceptions(const char* name) const {
        return call<Zephra_List, Zephra_LookupError>(__func__, name);
    }
    Zephra_List files(const char* entity_type, const char* name, const Zephra_List& options,
                      Zephra_List& details) const {
        return call<Zephra_List, Zephra_LookupError>(__func__, entity_type, name, options, out(details));
    }
    Zephra_Data get(const char* file, uint32_t offset, uint32_t length) const {
        return call<Zephra_Data, Zephra_LookupError>(__func__, file, offset, length);
    }
    bool install(const char* entity_type, const char* name, const char* owner_type, const char* owner) const {
        return call<bool, Zephra_UpdateError>(__func__, entity_type, name, owner_type, owner);
    }
    void erase(const char* file) const { return call<void, Zephra_UpdateError>(__func__, file); }
    Zephra_View items(const char* entity_type, const char* name) const {
        return call<Zephra_View, Zephra_LookupError>(__func__, entity_type, name);
    }
    Zephra_List interfaces(const char* name) const {
        return call<Zephra_List, Zephra_LookupError>(__func__, name);
    }
    Zephra_Properties lookup(const char* entity_type, const char* name) const {
        return call<Zephra_Properties, Zephra_LookupError>(__func__, entity_type, name);
    }
    ZepString lookupIDL(const char* name) const {
        return call<ZepString, Zephra_LookupError>(__func__, name);
    }
    Zephra_List operations(const char* name) const {
        return call<Zephra_List, Zephra_LookupError>(__func__, name);
    }
    void put(const char* file, uint32_t offset, const Zephra_Data& data, bool is_last) const {
        return call<void, Zephra_UpdateError>(__func__, file, offset, data, is_last);
    }
    void copyFile(const char* from, const char* to) const {
        return call<void, Zephra_LookupError, Zephra_UpdateError>(__func__, from, to);
    }
    void copyFiles(const Zephra_List& from, const Zephra_List& to) const {
        return call<void, Zephra_LookupError, Zephra_UpdateError>(__func__, from, to);
    }
    Zephra_View parameters(const char* name) const {
        return call<Zephra_View, Zephra_LookupError>(__func__, name);
    }
    void saveIDL(bool commit) const { return call<void, Zephra_UpdateError>(__func__, commit); }
    void remove(const char* entity_type, const char* name) const {
        return call<void, Zephra_UpdateError>(__func__, entity_type, name);
    }
    void removeIDL(const char* name) const { return call<void, Zephra_UpdateError>(__func__, name); }
    bool clean(const char* entity_type, const char* name, bool deep, const Zephra_List& options,
               Zephra_List& details) const {
        return call<bool, Zephra_UpdateError>(__func__, entity_type, name, deep, options, out(details));
    }
    void copy(const char* entity_type, const char* from, const char* to) const {
        return call<void, Zephra_UpdateError>(__func__, entity_type, from, to);
    }
    void move(const char* entity_type, const char* from, const char* to) const {
        return call<void, Zephra_UpdateError>(__func__, entity_type, from, to);
    }
    ZepString type(const char* name) const { return call<ZepString>(__func__, name); }
    void sync(const char* entity_type, const char* name, const Zephra_List& options,
              Zephra_List& details) const {
        return call<void>(__func__, entity_type, name, options, out(details));
    }
    void rebindCluster(const char* name, const Zephra_List& options, Zephra_List& details) const {
        return call<void>(__func__, name, options, out(details));
    }
    Zephra_List roles(const char* entity_type, const char* name, const Zephra_List& options,
                      Zephra_List& details) const {
        return call<Zephra_List, Zephra_LookupError>(__func__, entity_type, name, options, out(details));
    }
    bool uninstall(const char* entity_type, const char* name, const char* owner_type, const char* owner,
                   bool deep) const {
        return call<bool, Zephra_UpdateError>(__func__, entity_type, name, owner_type, owner, deep);
    }
    ZepString saveMajorVersion(const char* entity_type, const char* name, const char* comment) const {
        return call<ZepString, Zephra_ZephraException>(__func__, entity_type, name, comment);
    }
    ZepString saveMinorVersion(const char* entity_type, const char* name, const char* comment) const {
        return call<ZepString, Zephra_ZephraException>(__func__, entity_type, name, comment);
    }
    bool restoreVersion(const char* entity_type, const char* name, int32_t major, int32_t minor) const {
        return call<bool, Zephra_ZephraException>(__func__, entity_type, name, major, minor);
    }
    Zephra_View listVersions(const char* entity_type, const char* name) const {
        return call<Zephra_View, Zephra_ZephraException>(__func__, entity_type, name);
    }
    ZepString getCurrentVersion(const char* entity_type, const char* name) const {
        return call<ZepString, Zephra_ZephraException>(__func__, entity_type, name);
    }
    bool restoreLatestVersion(const char* entity_type, const char* name) const {
        return call<bool, Zephra_ZephraException>(__func__, entity_type, name);
    }
    bool deleteVersion(const char* entity_type, const char* name, int32_t major, int32_t minor) const {
        return call<bool, Zephra_ZephraException>(__func__, entity_type, name, major, minor);
    }
    bool deleteAllVersions(const char* entity_type, const char* name) const {
        return call<bool, Zephra_ZephraException>(__func__, entity_type, name);
    }
    Zephra_List listVersionedEntities(const char* entity_type, const char* name) const {
        return call<Zephra_List, Zephra_ZephraException>(__func__, entity_type, name);
    }
    void addDeployedFiles(const Zephra_List& deployed, const char* entity_type, const char* name) const {
        return call<void, Zephra_UpdateError>(__func__, deployed, entity_type, name);
    }
    void removeDeployedFiles(const char* name, bool deep, Zephra_List& removed) const {
        return call<void, Zephra_LookupError>(__func__, name, deep, out(removed));
    }
    ZepString getID() const { return call<ZepString>(__func__); }
    bool isEntityNameAdmissible(const char* name) const { return call<bool>(__func__, name); }
    bool isInternalEntity(const char* entity_type, const char* name) const {
        return call<bool, Zephra_LookupError>(__func__, entity_type, name);
    }
};
