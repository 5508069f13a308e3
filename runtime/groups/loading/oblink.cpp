/*
 * Resolves a group's references to variables, functions and classes of other groups, and reports
 * those that fail. The declaration is searched for by name, a variable's type is compared with
 * what the code expects, and the result is written into the entry, which other sessions may be
 * reading. A failure becomes a run-time error, a line among the link errors or nothing, depending
 * on what the session is doing. The search can load groups and move the entries, so no pointer to
 * an entry may be used across it.
 */
#include "groups/loading/oblink.h"

#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "engine/errors/rterror.h"
#include "groups/building/obbuild.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

namespace {

// As it is made, it means that nothing was found; callers go by the id. For a class the id is its
// type number, and the type field stays unset.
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
        // Without a group the type half of the key means nothing, so the id is set to say not
        // found, as for the other kinds.
        found.id = found.group == OB_NO_GROUP ? OB_NO_ID : ob_key_type(key);
    }
    return found;
}

// Whether a variable is still read as the code expects it, which may be of another file (obversions.h).
bool has_type_of(COB_THIS* ctx, OB_GROUP* group, const OB_GLBSYM_ENTRY& reference, const Declaration& found) {
    // The answer is false only for a proven difference. With another setting than
    // OB_SEVERAL_FILES, or when the owner can't be loaded or lacks the entry, the variable passes.
    OB_GROUP* owner = ctx->clear_new_data == OB_SEVERAL_FILES ? ob_group_data(ctx, found.group) : nullptr;
    const OB_LOOKUP_ENTRY* variable = owner ? ob_looksym_entry(&owner->shared, found.id) : nullptr;
    if (!variable)
        return true;
    // All bits of the mask must be set. Then the digests are compared, array bounds included;
    // otherwise only the shapes are, each worked out in its own group.
    const bool tells_all = (reference.type & OB_FIELD_DIGEST) == OB_FIELD_DIGEST; // Older libraries don't.
    return tells_all ? reference.type == ob_variable_digest(ctx, owner, variable->node.type,
                                                            variable->node.is_array(),
                                                            ob_field_bounds(&owner->shared, *variable))
                     : ob_shape_of(ctx, group, reference.type, false) ==
                           ob_shape_of(ctx, owner, variable->node.type, false);
}

std::u16string message_with(uint32_t id, const char16_t* argument) {
    constexpr size_t MAX_MESSAGE = 999;
    const char16_t* format = kx_message(id);
    // Without a text for the id the argument alone is the message. The limit holds for each part,
    // so a message with its "referenced from" part can be twice as long.
    return shr_format(format ? format : u"%s", argument ? argument : u"").substr(0, MAX_MESSAGE);
}

void list_message(COB_THIS* ctx, uint32_t message, const OB_GROUP* from, const char16_t* argument) {
    std::u16string text = message_with(message, argument);
    // This goes by the order of the message ids: from executable_not_made on, the referring group
    // isn't named.
    if (from && message < errors::executable_not_made)
        text += message_with(errors::referenced_from, from->entry_name);
    kx_log(ctx, OB_LOG_ERRORS, u"%s\n", text.c_str());
    char16_t* copy = ob_dup_string_in_subpool(ctx, text.c_str(), ctx->session_subpool);
    if (!ctx->link_errors)
        ctx->link_errors = shr_list_create(ctx->heap, ctx->session_subpool);
    // The list owns the copy only once it has been added. Until then it has to be freed here; the
    // log has the text in any case.
    if (!copy || !ctx->link_errors || !shr_list_add(ctx->link_errors, copy))
        ob_free_memory(ctx, copy);
}

// Other sessions may be following the entry: they read what is written here, unless it is there already.
void update(uint16_t* field, uint32_t value) {
    if (*field != value)
        std::atomic_ref(*field).store(static_cast<uint16_t>(value), std::memory_order_release);
}

} // namespace

// Other sessions may share the group, and the search may add references to it: so the entry is found again by
// its index, and its state is written last.
uint32_t ob_resolve_external_reference(COB_THIS* ctx, OB_GROUP* group, OB_GLBSYM_ENTRY* entry) {
    const auto index = static_cast<uint32_t>(entry - group->globals->entries);
    const char16_t* name = ob_glbsym_name(group, entry);
    const OB_GLBSYM_KIND kind = ob_glbsym_state(*entry).kind();
    Declaration found = find_declaration(ctx, name, kind);
    if (found.id != OB_NO_ID && kind == OB_GLBSYM_VAR &&
        !has_type_of(ctx, group, *ob_glbsym_entry(group->globals, index), found)) {
        // A variable of another type counts as not found. The error noted here makes
        // ob_report_build_error call the object outdated instead of the name unresolved.
        found = {};
        ctx->last_error = OB_ERROR_VERSION;
    }
    const bool resolved = found.id != OB_NO_ID;
    {
        // Taken only after the search, which can load groups, and let go before anything is
        // reported.
        const auto lock = ob_lock_first_use(ctx, group);
        entry = ob_glbsym_entry(group->globals, index);
        update(&entry->group, found.group);
        update(&entry->id, found.id);
        // A variable's reference keeps the type that its code expects, for the next search.
        if (kind == OB_GLBSYM_FUNC || (kind == OB_GLBSYM_CLASS && !resolved))
            update(&entry->type, found.type);
        // The release order lets a session that sees the entry resolved also see the group and id
        // written above. The mask clears the old resolution and leaves the other flags alone.
        update(&entry->flags, (entry->flags & ~OB_GLBSYM_RESOLUTION) | (resolved ? OB_GLBSYM_RESOLVED : 0));
    }
    if (resolved) {
        // Counts resolved variables and functions too, whatever its name says.
        ob_classes_found.fetch_add(1, std::memory_order_relaxed);
        return 1;
    }
    // Kinds that come after functions in the enum fail without any message.
    if (kind > OB_GLBSYM_FUNC)
        return 0;
    // While linking, ob_report_build_error returns 1 without listing anything, so the warning is
    // listed here and link_error_flag stays as it is.
    if (ctx->link_in_progress && ctx->mode == OB_MODE_BUILD)
        list_message(ctx, errors::unresolved_variable, group,
                     name); // a warning only: the run looks for it again
    return ob_report_build_error(ctx, errors::unresolved_variable, group, name);
}

uint32_t ob_report_build_error(COB_THIS* ctx, uint32_t message, const OB_GROUP* from,
                               const char16_t* argument) {
    if (ctx->stop)
        return 0;
    if (ctx->runtime_on && !ctx->link_in_progress) {
        const bool old = ctx->last_error == OB_ERROR_VERSION || ctx->last_error == OB_ERROR_PARTIAL;
        _rt_formatted_error(ctx, old ? errors::object_outdated : errors::unresolved_external, argument);
        return 0;
    }
    // In these states the failure is passed over: nothing is listed, no flag is set, and the work
    // goes on.
    if (ctx->mode == OB_MODE_REPORT_APPLICATION || ctx->mode == OB_MODE_REPORT_OBJECT ||
        ctx->link_in_progress)
        return 1;
    list_message(ctx, message, from, argument);
    ctx->link_error_flag = 1;
    return 1;
}
