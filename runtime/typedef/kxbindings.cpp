// The system classes' functions by slot, for sessions that run machine code.
#include "classes/instances/obrtclass.h"
#include "h/kxbuiltins.h"
#include "kx_trace.h"

#include <array>

uint32_t kx_builtin_not_built(COB_THIS* ctx, const char* name) {
    return KX_NOT_BUILT(ctx, name, 0);
}

namespace {

uint32_t body_without_machine_code(COB_THIS* ctx, uint32_t) {
    return KX_NOT_BUILT(ctx, "machine code for the scripts of system classes", 0);
}

uint32_t rowboard_forwarder(COB_THIS* ctx, uint32_t) {
    return KX_NOT_BUILT(ctx, "calls into the row engine from machine code", 0);
}

constexpr OB_VTABLE_FUNC FUNCTIONS[] = {
    {0, nullptr}, // belongs to no class
#define KX_CLASS(handle, count)
#define KX_SLOT(slot, function) {slot, function},
#include "typedef/kxbindings.inc"
#undef KX_CLASS
#undef KX_SLOT
};

constexpr auto CLASSES = [] {
    auto classes = std::to_array<OB_VTABLE_CLASS>({
#define KX_CLASS(handle, count) {handle, count, 0},
#define KX_SLOT(slot, function)
#include "typedef/kxbindings.inc"
#undef KX_CLASS
#undef KX_SLOT
    });
    uint32_t row = 1;
    for (OB_VTABLE_CLASS& record : classes) {
        record.first = row;
        row += record.count;
    }
    return classes;
}();

constexpr OB_VTABLE_INFO SYSTEM_CLASSES = {FUNCTIONS, std::size(FUNCTIONS), CLASSES.data(), CLASSES.size()};

} // namespace

KX_API void getVtableInfo__typedef(COB_THIS*, uint32_t, const OB_VTABLE_INFO** out) {
    *out = &SYSTEM_CLASSES;
}
