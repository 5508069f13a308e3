// A component as the repository defines it, and what its instances have found out about its class. The server
// and each instance hold it. Once it is loaded any thread may use it.
#pragma once

#include "appserver/host/zepserv.h"
#include "distrib/obsession.h"
#include "os/os_module.h"

#include <map>

// A member of the class. Each instance's runtime has its own ids for groups, so this holds nothing but
// numbers that are the same in all of them.
struct ZEP_CALL_RECORD {
    uint32_t member; // It is a routine's slot, or a field's number.
    bool has_indicators = false;
};

class CKX_Component final : public KX_COUNTED<>, public IKX_Component {
public:
    int32_t load(const char16_t* full_name) override;
    IKX_Object* create() override;
    void destroy() override { Release(); }

    // The case of a name doesn't count. It is nothing for a property without a value, too.
    std::optional<std::u16string> keyword(std::u16string_view name) const;

    // Finds the public method, event or property that an operation names.
    std::optional<ZEP_CALL_RECORD> resolve(OB_LOCAL_SESSION& session, OB_OBJECT* instance,
                                           const std::u16string& operation);

    template <class Function>
    Function* server_entry(const char* name) const {
        return reinterpret_cast<Function*>(os_module_symbol(server_module_, name));
    }

    std::u16string package, name, class_name;
    OB_SESSION_SETTINGS settings;
    bool is_live_edit = false, is_debugged = false;

private:
    struct Property {
        std::u16string name;
        std::optional<std::u16string> value;
    };

    ~CKX_Component() override { os_module_release(server_module_); }

    bool read_definition(const char16_t* full_name);
    bool fetch_properties(const char16_t* full_name);
    std::optional<std::u16string> setting(std::u16string_view key) const;
    bool find_libraries(const std::u16string& full_name);

    OsModule* server_module_ = nullptr;
    std::vector<Property> properties_;
    std::mutex lock_;
    // It tells when the instance's classes were built, and names the operation.
    using MemberKey = std::pair<int64_t, std::u16string>;
    std::map<MemberKey, ZEP_CALL_RECORD> members_;
};

// Makes the context's provider of services, with which scripts read the component's properties as keywords.
Counted<OB_ICONTEXT> zep_new_keyword_provider(CKX_Component& component);
