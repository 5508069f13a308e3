/*
 * Resolves entries of a group's global symbol table one at a time, and gathers the errors met on
 * the way. An entry's name is searched for by its kind, and the answer is written into the entry
 * under the group's first-use lock. A variable, class or function that isn't found goes to
 * ob_report_build_error, which raises a run-time error, stays silent or adds a text to the
 * context's link_errors, depending on the session's state.
 */
#include "groups/oblink.h"

#include "classes/obancest.h"
#include "classes/obtype.h"
#include "core/obglbsym.h"
#include "core/obmemory.h"
#include "engine/rterror.h"
#include "kx_trace.h"
#include "shr/shr_text.h"

namespace {

enum OB_BUILD_MESSAGE : uint32_t {
    NOT_LINKED = 20507,
    OLD_FORMAT = 20511,
    REFERRED_TO_FROM = 25800,
    NO_SUCH_NAME = 25905,
    FIRST_WITHOUT_GROUP = 25951,
};

struct Declaration {
    uint16_t group = OB_NO_GROUP;
    uint16_t type = OB_NO_CLASS; // of functions: their class
    uint32_t id = OB_NO_ID;
};

Declaration find_declaration(COB_THIS* ctx, const char16_t* name, OB_GLBSYM_KIND kind) {
    Declaration found;
    if (kind == OB_GLBSYM_VAR) {
        found.id = ob_global_decl_search(ctx, name, &found.group);
    } else if (kind == OB_GLBSYM_FUNC) {
        found.id = ob_global_func_decl_search(ctx, name, &found.group, &found.type);
    } else if (kind == OB_GLBSYM_CLASS) {
        const OB_CLASS_KEY key = ob_global_class_search(ctx, name);
        found.group = ob_key_group(key);
        // The caller tests only the id, so a key without a group has to give OB_NO_ID as well.
        found.id = found.group == OB_NO_GROUP ? OB_NO_ID : ob_key_type(key);
    }
    return found;
}

std::u16string message_with(uint32_t id, const char16_t* argument) {
    constexpr size_t MAX_MESSAGE = 999;
    const char16_t* format = kx_message(id);
    std::u16string text = format ? shr_format(format, argument) : argument;
    // Each part is cut by itself, so a message with the referring group added can reach 1998
    // characters.
    text.resize(std::min(text.size(), MAX_MESSAGE));
    return text;
}

} // namespace

// Other sessions may share the group, and the search may add references to it: so the entry is found again by
// its index, and its state is written last.
uint32_t ob_resolve_external_reference(COB_THIS* ctx, OB_GROUP* group, OB_GLBSYM_ENTRY* entry) {
    const auto index = static_cast<uint32_t>(entry - group->globals->entries);
    const char16_t* name = ob_glbsym_name(group, entry);
    const OB_GLBSYM_KIND kind = entry->kind();
    const Declaration found = find_declaration(ctx, name, kind);
    {
        const auto lock = ob_lock_first_use(ctx, group);
        entry = ob_glbsym_entry(group->globals, index);
        entry->group = found.group;
        entry->id = static_cast<uint16_t>(found.id);
        // A variable or class that was found keeps the type its entry already had.
        if (kind == OB_GLBSYM_FUNC || found.id == OB_NO_ID)
            entry->type = found.type;
        if (found.id != OB_NO_ID) {
            // The release store lets a thread that reads the flags with acquire and sees
            // OB_GLBSYM_RESOLVED also see the group, id and type.
            const uint16_t flags = entry->flags & ~OB_GLBSYM_RESOLUTION;
            std::atomic_ref(entry->flags).store(flags | OB_GLBSYM_RESOLVED, std::memory_order_release);
            return 1;
        }
    }
    return kind <= OB_GLBSYM_FUNC ? ob_report_build_error(ctx, NO_SUCH_NAME, group, name) : 0;
}

uint32_t ob_report_build_error(COB_THIS* ctx, uint32_t message, const OB_GROUP* from,
                               const char16_t* argument) {
    if (ctx->stop)
        return 0;
    if (ctx->runtime_on && !ctx->link_in_progress) {
        const bool old = ctx->last_error == OB_ERROR_VERSION || ctx->last_error == OB_ERROR_PARTIAL;
        _rt_formatted_error(ctx, old ? OLD_FORMAT : NOT_LINKED, argument);
        return 0;
    }
    // In these modes the failure counts as dealt with, though no text is kept.
    if (ctx->mode == OB_MODE_REPORT_APPLICATION || ctx->mode == OB_MODE_REPORT_OBJECT ||
        ctx->link_in_progress)
        return 1;

    std::u16string text = message_with(message, argument);
    if (from && message < FIRST_WITHOUT_GROUP)
        text += message_with(REFERRED_TO_FROM, from->entry_name);
    kx_trace(ctx, OB_TRACE_ERRORS, u"%s\n", text.c_str());
    char16_t* copy = ob_dup_string_in_subpool(ctx, text.c_str(), ctx->session_subpool);
    if (!ctx->link_errors)
        ctx->link_errors = shr_list_create(ctx->heap, ctx->session_subpool);
    // The list holds the copy only when adding it succeeded; otherwise it is freed here.
    if (!copy || !ctx->link_errors || !shr_list_add(ctx->link_errors, copy))
        ob_free_memory(ctx, copy);
    // Set even when the text couldn't be stored.
    ctx->link_error_flag = 1;
    return 1;
}
