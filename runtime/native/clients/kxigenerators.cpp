// The registry of generators: tools in modules of their own, which outside code finds by the type of object
// that they make.
#include "native/values/kxiobject.h"
#include "native/values/kxiutilities.h"
#include "os/os_guard.h"
#include "os/os_module.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"
#include "shr/values/shr_scan.h"

#include <algorithm>
#include <vector>

namespace {

using Text = std::u16string;

constexpr char16_t REGISTRATIONS[] = u"HKEY_LOCAL_MACHINE\\Software\\Vantrel\\Korvex\\12.6\\CLSID";
constexpr char16_t MODULE_VALUE[] = u"InProcServer32";
constexpr char16_t OBJECT_TYPE_VALUE[] = u"KXObjectType";

// --- Registrations -----------------------------------------------------------------------------------------

Text key_of(const KXCLSID& id) {
    return REGISTRATIONS + (u"\\" + kxi_id_text(id));
}

std::optional<Text> read_value(const KXCLSID& id, const char16_t* name) {
    const std::optional<ShrSetting> setting = shr_settings_get(key_of(id), name);
    if (!setting || setting->type != ShrSettingType::Text)
        return std::nullopt;
    return shr_from_utf8(setting->bytes);
}

bool write_value(const KXCLSID& id, const char16_t* name, const Text& text) {
    return shr_settings_set(key_of(id), name, {ShrSettingType::Text, shr_to_utf8(text)});
}

// Any other path would let the working folder or a search decide whose code runs.
bool is_full_path(std::u16string_view path) {
    if (path.find(u':') == 1)
        path.remove_prefix(2);
    return path.starts_with(u'/') || path.starts_with(u'\\');
}

// --- The code of modules -----------------------------------------------------------------------------------

// Gives the object that a module hands out through the parameter of `call`, or none when it fails or faults.
template <class Interface>
Counted<Interface> ask_module(const auto& call) {
    Interface* given = nullptr;
    KXRESULT result = KXRESULT_FAIL;
    Counted<Interface> object;
    if (!os_run_guarded([&] { result = call(&given); }) && result >= 0)
        *object.receive() = given;
    return object;
}

Counted<KXIUnknown> create_generator(const KXCLSID& id) {
    using CreateFactory = KXRESULT(KXIGeneratorFactory**);
    const std::optional<Text> path = read_value(id, MODULE_VALUE);
    OsModule* module = path && is_full_path(*path) ? os_module_load(path->c_str()) : nullptr;
    auto* create = reinterpret_cast<CreateFactory*>(
        module ? os_module_symbol(module, "CreateKXIGeneratorFactory") : nullptr);
    if (!create) {
        os_module_release(module);
        return nullptr;
    }
    // From here on the module stays loaded, since nobody can tell when its last object is gone.
    const auto factory = ask_module<KXIGeneratorFactory>(create);
    if (!factory)
        return nullptr;
    return ask_module<KXIUnknown>([&](KXIUnknown** out) { return factory->CreateGenerator(id, out); });
}

Counted<KXIGeneratorDef> definition_of(const KXCLSID& id) {
    const Counted<KXIUnknown> created = create_generator(id);
    if (!created)
        return nullptr;
    const auto generator = ask_module<KXIGenerator>([&](KXIGenerator** out) {
        return created->QueryInterface(KXIGenerator::ID, reinterpret_cast<void**>(out));
    });
    if (!generator)
        return nullptr;
    return ask_module<KXIGeneratorDef>([&](KXIGeneratorDef** out) { return generator->GetDefinition(out); });
}

std::optional<Text> name_of(const KXCLSID& id) {
    const Counted<KXIGeneratorDef> definition = definition_of(id);
    const char16_t* name = nullptr;
    KXRESULT result = KXRESULT_FAIL;
    if (!definition || os_run_guarded([&] { result = definition->GetName(&name); }) || result < 0 || !name)
        return std::nullopt;
    return name;
}

// --- The objects -------------------------------------------------------------------------------------------

class KXIGeneratorDefIteratorImpl final : public KXIObject<KXIGeneratorDefIterator> {
public:
    // Registrations that lead to no definition are passed over.
    explicit KXIGeneratorDefIteratorImpl(int32_t object_type) {
        for (const Text& key : shr_settings_keys(REGISTRATIONS).value_or(std::vector<Text>())) {
            const std::optional<KXCLSID> id = kxi_read_id(key);
            const std::optional<Text> type = id ? read_value(*id, OBJECT_TYPE_VALUE) : std::nullopt;
            if (!type || shr_text_to_longlong(*type) != object_type)
                continue;
            if (Counted<KXIGeneratorDef> definition = definition_of(*id))
                definitions_.push_back(std::move(definition));
        }
    }

    KXRESULT First(KXIGeneratorDef** out) override { return move_to(0, out); }
    KXRESULT Next(KXIGeneratorDef** out) override { return move_to(position_ + 1, out); }
    KXRESULT GetCount(uint32_t* out) override {
        return kxi_put(out, static_cast<uint32_t>(definitions_.size()));
    }

private:
    KXRESULT move_to(size_t position, KXIGeneratorDef** out) {
        position_ = position;
        return kxi_give(out, position < definitions_.size() ? definitions_[position].get() : nullptr);
    }

    std::vector<Counted<KXIGeneratorDef>> definitions_;
    size_t position_ = 0;
};

class KXIGeneratorRegistryImpl final : public KXIObject<KXIGeneratorRegistry> {
public:
    // What was written before a failure stays.
    KXRESULT RegisterGenerator(const KXCLSID& id, int32_t object_type, KXIString* module) override {
        const char16_t* path = kxi_text_of(module);
        if (!path || !is_full_path(path) || !write_value(id, MODULE_VALUE, path))
            return KXRESULT_FAIL;
        const std::optional<Text> name = name_of(id);
        const bool written = name && write_value(id, u"", *name) &&
                             write_value(id, u"URL", u"project://?action=new&guid=" + kxi_id_text(id)) &&
                             write_value(id, OBJECT_TYPE_VALUE, shr_format(u"%ld", object_type)) &&
                             write_value(id, u"DefaultIcon", Text(path) + u",0") &&
                             write_value(id, u"ProjectTool", u" ");
        return written ? KXRESULT_OK : KXRESULT_FAIL;
    }

    KXRESULT UnregisterGenerator(const KXCLSID& id) override {
        const bool gone = !shr_settings_values(key_of(id)) || shr_settings_delete_key(key_of(id));
        return gone ? KXRESULT_OK : KXRESULT_FAIL;
    }

    KXRESULT GetGeneratorDefinitions(int32_t object_type, KXIGeneratorDefIterator** out) override {
        return kxi_create<KXIGeneratorDefIteratorImpl>(out, object_type);
    }

    KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) override {
        return kxi_give(out, create_generator(id).get());
    }
};

} // namespace

KXRESULT CreateKXIGeneratorRegistry(KXIGeneratorRegistry** out) {
    return kxi_create<KXIGeneratorRegistryImpl>(out);
}
