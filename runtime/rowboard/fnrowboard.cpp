/*
 * Answers false through the not-built report and leaves the caller's list untouched.
 */
#include "h/rtdb.h"

#include "kx_trace.h"

bool FN_RowboardUses(COB_THIS* ctx, const char16_t*, const char16_t*, std::vector<std::u16string>*) {
    return KX_NOT_BUILT(ctx, "asking the row engine what an object uses", false);
}
