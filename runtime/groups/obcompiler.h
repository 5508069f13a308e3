// What the compiler tells the engine while it is attached to a session (`compile_ctx`): its context begins
// with this record.
#pragma once

#include "kx_context.h"

struct OB_COMPILER {
    const char16_t* current_namespace; // null: none
    const char16_t* const* used_namespaces;
    uint32_t used_namespace_count;
    OB_CLASS_KEY external_event_class = OB_NO_CLASS_KEY; // gets the external events of all classes
};

inline const OB_COMPILER* ob_compiler(const COB_THIS* ctx) {
    return static_cast<const OB_COMPILER*>(ctx->compile_ctx);
}

// Tells the compiler of something found in its declarations; nothing without one.
inline void ob_tell_compiler(const COB_THIS* ctx, uint32_t message, const char16_t* name) {
    using OB_COMPILER_ERROR = void (*)(void* compiler, uint32_t message, const char16_t* name);
    if (ctx->compile_ctx && ctx->compile_callback)
        reinterpret_cast<OB_COMPILER_ERROR>(ctx->compile_callback)(ctx->compile_ctx, message, name);
}
