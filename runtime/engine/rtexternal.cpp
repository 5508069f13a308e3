/*
 * Resolves a declared function to a pointer that can be called. Binding asks the prototype for its
 * alias and library, falls back on the declared name when there is no alias, and stores the result
 * of the lookup in the prototype's entry. A failed lookup stores null there as well.
 */
#include "engine/rtexternal.h"

#include "classes/obproto.h"
#include "engine/rterror.h"
#include "kx_trace.h"
#include "os/os_module.h"
#include "shr/shr_text.h"
#include "typedef/kxbuiltins.h"

void* ot_get_dll_funcptr_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* name) {
    constexpr uint32_t NO_SUCH_FUNCTION = 20515;
    if (!library || !os_is_engine_module(library))
        return KX_NOT_BUILT(ctx, "functions of other modules"), nullptr;
    const std::u16string_view alias = name;
    // "Name;suffix" is looked up as "Name". Without a ';' find() gives npos, and substr() then
    // takes the whole text.
    const std::u16string plain(alias.substr(0, alias.find(u';')));
    const KX_BUILTIN_FUNCTION function = kx_find_builtin(shr_to_utf8(plain));
    if (!function)
        _rt_formatted_error(ctx, NO_SUCH_FUNCTION, plain.c_str());
    return reinterpret_cast<void*>(function);
}

void* ot_bind_dll_function(COB_THIS* ctx, OB_GROUP* group, OB_PROTO_ENTRY* entry, const char16_t* name) {
    const char16_t* alias = ob_proto_alias(group, entry->prototype);
    void* function =
        ot_get_dll_funcptr_by_name(ctx, ob_proto_library(group, entry->prototype), alias ? alias : name);
    // A thread that reads the pointer with acquire order also sees what was written before this
    // store.
    entry->entry_point.store(function, std::memory_order_release);
    return function;
}

uint32_t ot_run_dllfunccall(COB_THIS* ctx, OB_GROUP*, uint16_t, const char16_t*, OBDATA*, uint32_t,
                            OB_PROTO_ENTRY*) {
    return KX_NOT_BUILT(ctx, "external functions"), 0;
}
