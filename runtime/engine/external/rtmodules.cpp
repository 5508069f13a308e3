// The session's modules, and the functions found in them.
#include "engine/external/rtexternal.h"

#include "classes/routines/obproto.h"
#include "core/context/obcontext.h"
#include "engine/errors/rterror.h"
#include "h/kxbuiltins.h"
#include "numbers/errors.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <utility>
#include <vector>

struct RT_DLL_CACHE {
    struct Entry {
        OsModule* module;
        std::u16string name;
    };

    static inline std::atomic<uint32_t> last_generation = 0;
    const uint32_t generation = ++last_generation;
    std::vector<Entry> entries;
};

namespace {

constexpr uint32_t FOR_GOOD = UINT32_MAX; // the binding of the engine's own functions

OsModule* find_cached(COB_THIS* root, const char16_t* library) {
    const SessionLock lock(root);
    if (!root->dll_modules)
        return nullptr;
    for (const RT_DLL_CACHE::Entry& entry : root->dll_modules->entries) {
        if (shr_compare_lowered(entry.name.c_str(), library) == 0)
            return entry.module;
    }
    return nullptr;
}

// Two threads may enter one module at once: each entry stands for one load.
void add_to_cache(COB_THIS* root, OsModule* module, const char16_t* library) {
    const SessionLock lock(root);
    if (!root->dll_modules)
        root->dll_modules = new RT_DLL_CACHE;
    root->dll_modules->entries.push_back({module, library});
}

RT_DLL_CACHE* take_cache(COB_THIS* root) {
    const SessionLock lock(root);
    return std::exchange(root->dll_modules, nullptr);
}

uint32_t cache_generation(COB_THIS* ctx) {
    const SessionLock lock(ctx);
    const RT_DLL_CACHE* cache = ob_root_context(ctx)->dll_modules;
    return cache ? cache->generation : 0;
}

bool is_engine(const char16_t* library) {
    return library && os_is_engine_module(library);
}

// No lock is needed: all who have the module loaded at one time store the same address.
void remember(OB_PROTO_ENTRY* entry, void* function, uint32_t binding) {
    entry->entry_point.store(function, std::memory_order_release);
    entry->binding.store(binding, std::memory_order_release);
}

} // namespace

// Loading and unloading run the module's code, so they happen outside the lock.
OsModule* ot_get_dll_module(COB_THIS* ctx, const char16_t* library, uint32_t* status) {
    COB_THIS* root = ob_root_context(ctx);
    if (OsModule* cached = find_cached(root, library))
        return cached;
    OsModule* module = os_module_load(library);
    if (module)
        add_to_cache(root, module, library);
    else
        *status = 0;
    return module;
}

void rt_free_dll_modules(COB_THIS* ctx) {
    const std::unique_ptr<RT_DLL_CACHE> cache(ob_root_context(ctx) == ctx ? take_cache(ctx) : nullptr);
    if (!cache)
        return;
    for (const RT_DLL_CACHE::Entry& entry : cache->entries)
        os_module_release(entry.module);
}

void* ot_get_dll_funcptr_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* name) {
    const std::u16string_view alias = name;
    std::string plain = shr_to_utf8(alias.substr(0, alias.find(u';')));
    void* function = is_engine(library) ? reinterpret_cast<void*>(kx_find_builtin(plain)) : nullptr;
    if (function)
        return function;

    library = library ? library : u"";
    uint32_t status = 1;
    OsModule* module = ot_get_dll_module(ctx, library, &status);
    if (!status) {
        _rt_formatted_error(ctx, errors::dll_not_opened, library);
        return nullptr;
    }
    function = os_module_symbol(module, plain.c_str());
    if (!function) { // case doesn't matter in a script, so what is written "GetPid" may be "getpid"
        std::ranges::transform(plain, plain.begin(), [](unsigned char letter) {
            return static_cast<char>(shr_lower_ascii(letter));
        });
        function = os_module_symbol(module, plain.c_str());
    }
    if (!function)
        _rt_formatted_error(ctx, errors::dll_call_failed, name);
    return function;
}

void* ot_bind_dll_function(COB_THIS* ctx, OB_GROUP* group, OB_PROTO_ENTRY* entry, const char16_t* name) {
    const char16_t* library = ob_proto_library(group, entry->prototype);
    const char16_t* alias = ob_proto_alias(group, entry->prototype);
    void* function = ot_get_dll_funcptr_by_name(ctx, library, alias ? alias : name);
    if (function)
        remember(entry, function, is_engine(library) ? FOR_GOOD : cache_generation(ctx));
    return function;
}

void ot_bind_for_good(OB_PROTO_ENTRY* entry, void* function) {
    remember(entry, function, FOR_GOOD);
}

void* ot_bound_dll_function(COB_THIS* ctx, const OB_PROTO_ENTRY* entry) {
    const uint32_t binding = entry->binding.load(std::memory_order_acquire);
    const bool is_good = binding == FOR_GOOD || (binding && binding == cache_generation(ctx));
    return is_good ? entry->entry_point.load(std::memory_order_acquire) : nullptr;
}
