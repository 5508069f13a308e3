/*
 * Keeps the process-wide TLS settings and puts the questions of a handshake to a callback
 * component that the application names. Provider sets and reads the settings by name, and
 * ssl_property gives them to the code that makes connections. The ask functions look up the
 * component in callbackImpl, load it on first use and send it a request with the session as its
 * first argument. Settings and loaded components are shared by all threads, each behind its own
 * lock, and no component code runs while the lock of the settings is held.
 */
#include "orb/security/zp_provider.h"

#include "orb/zp_orb.h"
#include "orb/zp_stream.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <unistd.h>

namespace zp {

namespace {

// --- Callback components -----------------------------------------------------------------------------------

class Component final : public Servant {
public:
    // Gives null when the name leads to no component.
    static Object load(const std::string& name) {
        // A name has three parts: "shop/Bank/Callback" loads the module shop and looks for the
        // function _sk_Bank_Callback in it.
        const std::vector<std::string> parts = split(name, '/');
        if (parts.size() != 3)
            return nullptr;
        OsModule* module = os_module_load(shr_to_wide(parts[0], shr_code_page()).c_str());
        void* entry =
            module ? os_module_symbol(module, ("_sk_" + parts[1] + '_' + parts[2]).c_str()) : nullptr;
        // Only a module without the entry is released. Otherwise it must stay loaded, because the
        // handlers point into its code.
        if (!entry) {
            os_module_release(module);
            return nullptr;
        }
        const auto component = std::make_shared<Component>();
        // The entry function calls add_handler through this registry once for each operation it
        // offers, and so fills handlers_.
        ZepSkeletonRegistry registry{&component->handlers_, name.c_str(), add_handler};
        reinterpret_cast<void (*)(ZepSkeletonRegistry*)>(entry)(&registry);
        const StreamPtr creation = new_stream(default_orb(), true);
        // The handler that makes the instance is taken out of the map, so it runs once and no
        // later request can reach it. It gets the address of servant_ to fill in, while the other
        // handlers get the value. An error shows in the code of the stream.
        if (const auto create = component->handlers_.extract("_create"))
            create.mapped()(creation.get(), &component->servant_);
        return creation->code ? nullptr : local_object("IDL:VlsSecurity/SSLCallback:1.0", component);
    }

    void serve(Stream& call) override {
        const auto found = handlers_.find(call.operation);
        if (found == handlers_.end())
            throw Failure{ZEP_NO_IMPLEMENT};
        found->second(&call, servant_);
    }

private:
    using Handlers = std::map<std::string, ZepHandler>;

    // The module calls this through a plain function pointer. A second handler for the same
    // operation replaces the first.
    static void add_handler(ZepSkeletonRegistry* registry, const char* operation, ZepHandler handler) {
        int32_t ignored;
        guarded(&ignored, [&] { (*static_cast<Handlers*>(registry->handlers))[operation] = handler; });
    }

    Handlers handlers_;
    // The component's own instance, which is handed to each handler. It stays null if there is no
    // "_create".
    void* servant_ = nullptr;
};

// No component is ever destroyed: the engine's takes the newest registration of a script class with it.
Object component_named(const std::string& name) {
    // The lock is held while a component loads, so two threads can't load the same one twice. It
    // is recursive because loading runs the component's code, which may come back here on the same
    // thread.
    static std::recursive_mutex components_lock;
    static auto& components = *new std::map<std::string, Object>;
    const std::scoped_lock lock(components_lock);
    if (const auto found = components.find(name); found != components.end())
        return found->second;
    const Object loaded = Component::load(name);
    // A failure isn't remembered, so the next request for the name tries again.
    if (loaded)
        components[name] = loaded;
    return loaded;
}

// Gives the request with its reply ready to be read.
StreamPtr ask(const char* operation, const Object& session, const auto& write_arguments) {
    // This is a copy, so the component is free to read or set properties while it answers.
    const std::vector<std::string> name = ssl_property(SslProperty::Callback);
    StreamPtr request = new_request(name.empty() ? nullptr : component_named(name[0]), operation);
    // The session goes first and the operation's other arguments follow, in the order in which the
    // component reads them.
    request->put_object(session);
    write_arguments(request->out);
    if (!request->call())
        throw Failure{ZEP_NO_PERMISSION};
    return request;
}

// --- Properties --------------------------------------------------------------------------------------------

enum class Kind { Text, Secret, Files, Component };

// They stand in the order of SslProperty.
constexpr struct {
    std::string_view name;
    // Decides how the text is split, how its values are checked and whether they can be read back.
    Kind kind;
} PROPERTIES[] = {
    {"userData", Kind::Text},          {"callbackImpl", Kind::Component}, {"trustFiles", Kind::Files},
    {"certificateFiles", Kind::Files}, {"certificateLabel", Kind::Text},  {"pin", Kind::Secret},
};

// Guards values and is held just long enough to copy or move a list.
std::mutex values_lock;
// One list for each property, at the same index as in PROPERTIES; an empty list means that the
// property isn't set.
auto& values = *new std::array<std::vector<std::string>, std::size(PROPERTIES)>;

// The index serves for values and, as a number, for SslProperty too, so the table and the
// enumeration must change together.
size_t property_named(const std::string& name) {
    for (size_t index = 0; index < std::size(PROPERTIES); ++index) {
        if (same_word(name, PROPERTIES[index].name))
            return index;
    }
    throw security_exception("InvalidProperty", {"Unknown property", name});
}

// The empty text takes a property's values away.
void set_property(const std::string& name, const std::string& text) {
    const size_t index = property_named(name);
    const Kind kind = PROPERTIES[index].kind;
    // Files are parted by semicolons: "a.pem;b.pem" gives two values. For the other kinds the
    // condition is the count, one copy of the text or none.
    std::vector<std::string> given =
        kind == Kind::Files ? split(text, ';') : std::vector(!text.empty(), text);
    // Everything is checked before anything is stored, so one bad file leaves the old list whole.
    // Checking a component loads it, which has to happen before values_lock is taken, as its code
    // may ask for properties.
    for (const std::string& value : given) {
        if (kind == Kind::Files && access(native_path(value).c_str(), R_OK) != 0)
            throw security_exception("InvalidValue", {"The file can't be read", value});
        if (kind == Kind::Component && !component_named(value))
            throw security_exception("InvalidValue", {"There is no such component", value});
    }
    const std::scoped_lock lock(values_lock);
    values[index] = std::move(given);
}

class Provider final : public Servant {
    void serve(Stream& call) override {
        if (call.operation == "setGlobalProperty") {
            // The name is read in a statement of its own, because the order in which a call's
            // arguments are evaluated isn't fixed and the stream holds the name before the value.
            const std::string name(call.in.get_string());
            set_property(name, std::string(call.in.get_string()));
        } else if (call.operation == "getGlobalProperty") {
            const std::string name(call.in.get_string());
            const size_t index = property_named(name);
            // The PIN can be set here but not read back; code within the process still gets it
            // from ssl_property.
            if (PROPERTIES[index].kind == Kind::Secret)
                throw security_exception("InvalidProperty", {"The property can't be read", name});
            put_strings(call.out, ssl_property(static_cast<SslProperty>(index)));
        } else {
            throw Failure{ZEP_BAD_OPERATION};
        }
    }
};

} // namespace

// Each call makes a new object, but the settings are global, so all of them show the same values.
Object ssl_service_provider() {
    return local_object("IDL:VlsSecurity/SSLServiceProvider:1.0", std::make_shared<Provider>());
}

std::vector<std::string> ssl_property(SslProperty property) {
    const std::scoped_lock lock(values_lock);
    return values[static_cast<size_t>(property)];
}

// Two equal results mean the same trust files, certificates and label. The number of the property
// stands before each value, so a file that moves from one list to the other changes the result.
// Trust file a.pem and label main give "2a.pem" and "4main", each with a line end. The PIN and the
// callback don't count.
std::string ssl_identity() {
    std::string identity;
    for (const auto property :
         {SslProperty::TrustFiles, SslProperty::CertificateFiles, SslProperty::CertificateLabel}) {
        for (const std::string& value : ssl_property(property))
            identity += std::to_string(static_cast<int>(property)) + value + '\n';
    }
    return identity;
}

// Any answer other than ZEP_TRUSTED is a refusal.
bool ask_trust(const Object& session, ZepDistrust reason) {
    return ask("trustVerify", session, [&](CdrWriter& out) { out.put(reason); })->in.get<int32_t>() ==
           ZEP_TRUSTED;
}

// The label is copied out of the reply, since the stream goes at the end of the statement.
std::string ask_label(const Object& session, const std::vector<std::string>& labels) {
    return std::string(ask("getCertificateLabel", session, [&](CdrWriter& out) {
                           put_strings(out, labels);
                       })->in.get_string());
}

std::string ask_pin(const Object& session) {
    constexpr bool TIMED_OUT = false; // A PIN that was given once doesn't run out.
    return std::string(ask("getPin", session, [](CdrWriter& out) { out.put(TIMED_OUT); })->in.get_octets());
}

// "InvalidProperty" becomes IDL:VlsSecurity/InvalidPropertyException:1.0, so callers give the name
// without its ending.
UserException security_exception(std::string_view name, std::vector<std::string> members) {
    return {"IDL:VlsSecurity/" + std::string(name) + "Exception:1.0", std::move(members)};
}

void put_strings(CdrWriter& out, const std::vector<std::string>& texts) {
    out.put_count(texts.size());
    for (const std::string& text : texts)
        out.put_string(text);
}

} // namespace zp
