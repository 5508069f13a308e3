// Classes: how they are named and registered, and how their objects are made.
//
// The registry is the settings store under HKEY_CLASSES_ROOT. A server is a module that exports
// DllGetClassObject, and perhaps DllCanUnloadNow.
#pragma once

#include "com/com_base.h"

#include <optional>
#include <span>
#include <vector>

// --- Names -------------------------------------------------------------------------------------------------

std::optional<KX_GUID> com_guid_from_text(std::u16string_view text); // It must stand in braces.
std::u16string com_guid_text(const KX_GUID& id);                     // in braces and capitals
std::optional<KX_GUID> com_new_guid();

// Keys are given from HKEY_CLASSES_ROOT down. The value without a name is the key's own.
std::optional<std::u16string> com_registry_text(std::u16string_view key, std::u16string_view name = {});
std::vector<std::u16string> com_registry_keys(std::u16string_view key);
[[nodiscard]] bool com_registry_set(std::u16string_view key, std::u16string_view text);
std::u16string com_class_key(const KX_GUID& class_id);

std::optional<KX_GUID> com_class_of_prog_id(std::u16string_view prog_id);
std::optional<std::u16string> com_prog_id_of_class(const KX_GUID& class_id);

// Registers the class of a module, as the module's installer would.
[[nodiscard]] bool com_register_server(const KX_GUID& class_id, std::u16string_view prog_id,
                                       std::u16string_view module);
// Takes the keys and the text and dword values of a .reg file into the settings store. A file with a line
// that isn't understood gives E_INVALIDARG and changes nothing.
[[nodiscard]] int32_t com_import_registration(const char16_t* path);

// --- Making objects ----------------------------------------------------------------------------------------

class IClassFactory : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(1);
    virtual int32_t CreateInstance(KX_UNKNOWN* outer, const KX_GUID& interface, void** out) = 0;
    virtual int32_t LockServer(int32_t lock) = 0;
};

// The factory of a class that needs nothing to be made, and can't be aggregated.
template <class Object>
class ComFactory final : public ComObject<IClassFactory> {
public:
    static Counted<IClassFactory> make() { return new ComFactory; }

    int32_t CreateInstance(KX_UNKNOWN* outer, const KX_GUID& interface, void** out) override {
        *out = nullptr;
        return outer ? CLASS_E_NOAGGREGATION : Counted<Object>(new Object)->QueryInterface(interface, out);
    }
    int32_t LockServer(int32_t) override { return S_OK; }
};

using ComGetClassObject = int32_t(const KX_GUID& class_id, const KX_GUID& interface, void** out);
using ComCanUnloadNow = int32_t();

// All but the last mean the same here.
constexpr uint32_t CLSCTX_INPROC_SERVER = 1, CLSCTX_INPROC_HANDLER = 2, CLSCTX_LOCAL_SERVER = 4,
                   CLSCTX_REMOTE_SERVER = 16;

// It looks among the thread's factories, then the built-in classes, then the registered servers. An unknown
// class gives REGDB_E_CLASSNOTREG.
[[nodiscard]] int32_t com_create(const KX_GUID& class_id, KX_UNKNOWN* outer, uint32_t where,
                                 const KX_GUID& interface, void** out);

// For the calling thread, until the cookie is revoked or the thread leaves the layer.
uint32_t com_register_factory(const KX_GUID& class_id, IClassFactory* factory);
bool com_revoke_factory(uint32_t cookie);

// Unloads the servers that agree to it. The engine isn't asked.
void com_free_unused_modules();

// --- Classes that others provide ---------------------------------------------------------------------------

struct ComWantedInterface {
    const KX_GUID* id;
    KX_UNKNOWN* object = nullptr;
    int32_t result = S_OK;
};

// Objects on other machines. Both entries are null unless a host sets them, before threads run.
struct ComRemoteActivation {
    int32_t (*create)(const char16_t* host, const KX_GUID& class_id, std::span<ComWantedInterface> wanted);
    int32_t (*open)(const char16_t* host, const KX_GUID* class_id, const char16_t* file,
                    std::span<ComWantedInterface> wanted);
};
ComRemoteActivation& com_remote_activation();

// The objects that it makes share a transaction. The layer has no such class.
class ITransactionContextEx : public KX_UNKNOWN {
public:
    static constexpr KX_GUID CLASS = {
        0x5CB66670, 0xD3D4, 0x11CF, {0xAC, 0xAB, 0, 0xA0, 0x24, 0xA5, 0x5A, 0xEF}};
    static constexpr KX_GUID IID = {
        0x7999FC22, 0xD3C6, 0x11CF, {0xAC, 0xAB, 0, 0xA0, 0x24, 0xA5, 0x5A, 0xEF}};
    virtual int32_t CreateInstance(const KX_GUID& class_id, const KX_GUID& interface, void** out) = 0;
    virtual int32_t Commit() = 0;
    virtual int32_t Abort() = 0;
};
