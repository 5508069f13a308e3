// Kept apart from the engine's headers, so that its thousand bodies are seldom compiled.
#include "h/kxbuiltins.h"

#include <algorithm>

#define KX_BUILTIN(name)                                                                                     \
    [[gnu::weak]] uint32_t name(COB_THIS* ctx, uint32_t) {                                                   \
        return kx_builtin_not_built(ctx, #name);                                                             \
    }
#include "typedef/kxbuiltins.inc"
#undef KX_BUILTIN

namespace {

struct Builtin {
    std::string_view name;
    KX_BUILTIN_FUNCTION function;
};
constexpr Builtin BUILTINS[] = {
#define KX_BUILTIN(name) {#name, name},
#include "typedef/kxbuiltins.inc"
#undef KX_BUILTIN
};
static_assert(std::ranges::is_sorted(BUILTINS, {}, &Builtin::name));

} // namespace

KX_BUILTIN_FUNCTION kx_find_builtin(std::string_view name) {
    const Builtin* found = std::ranges::lower_bound(BUILTINS, name, {}, &Builtin::name);
    return found != std::end(BUILTINS) && found->name == name ? found->function : nullptr;
}
