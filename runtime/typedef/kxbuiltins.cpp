#include "h/kxbuiltins.h"

#include <algorithm>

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
