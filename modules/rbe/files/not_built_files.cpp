/*
 * Defines file and print operations weakly; each passes its own name and RB_FAILED to KX_NOT_BUILT
 * and returns what that yields.
 */
#include "kx_trace.h"
#include "rbe/rbe_operations.h"

namespace rbe {

// An ordinary definition of the same function takes the place of a weak one at link time, without
// a clash.
#define NOT_BUILT(name, ...)                                                                                 \
    [[gnu::weak]] int32_t op::name(Object& object __VA_OPT__(, ) __VA_ARGS__) {                              \
        return KX_NOT_BUILT(object.ctx, #name, RB_FAILED);                                                   \
    }
NOT_BUILT(import_rows, const RbImport*)
NOT_BUILT(print, bool)
NOT_BUILT(print_with_dialog, bool)
NOT_BUILT(cancel_print)
NOT_BUILT(print_into_job, uint32_t)
NOT_BUILT(save_as, int32_t, const char16_t*, int32_t)
NOT_BUILT(save_as_ascii, const char16_t*, const char16_t*, const char16_t*, const char16_t*, bool)
NOT_BUILT(save_as_formatted, const char16_t*, int32_t, const char16_t*, const char16_t*, const char16_t*,
          bool)

} // namespace rbe
