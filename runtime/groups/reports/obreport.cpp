/*
 * Builds the tree of what a group refers to by loading the root group and following the external
 * references in its global symbols. Each reference is resolved first and then hung under its
 * parent through ob_add_to_report, which drops repeated names. For an application the walk goes on
 * into the groups it finds, and the linked mark on each group slot keeps it from entering one
 * twice; for a single object it stays at the first level. The marks are shared by the whole
 * context and so are cleared before each report. The caller owns the finished tree and gives it
 * back as a whole.
 */
#include "groups/reports/obreport.h"

#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "groups/building/obbuild.h"
#include "groups/building/obresource.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/oblink.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

namespace {

// The two longer extensions are tested before the kind letter, which decides the rest: 'm' gives a
// menu, and a letter without a case of its own gives a window.
uint16_t system_class_of(std::u16string_view entry) {
    if (shr_names_equal(ob_extension_of(entry), u".rbo"))
        return classes::rowboard;
    if (ob_extension_begins(entry, u".st"))
        return classes::structure;
    switch (ob_kind_of(entry)) {
    case u'\0': return OB_NO_CLASS;
    case u'a': return classes::application;
    case u'f': return classes::function_object;
    case u'm': return classes::menu;
    case u'u': return classes::userobject;
    default: return classes::window;
    }
}

// Null for a name that begins with "_" and when memory runs out. A record that is only partly
// filled is freed here, so callers get a complete one or none.
OB_REPORT* new_record(COB_THIS* ctx, const char16_t* library, std::u16string_view entry) {
    const ShrSubpool subpool = ctx->session_subpool;
    auto* record = entry.starts_with(u'_') ? nullptr : shr_new_record<OB_REPORT>(ctx->heap, subpool);
    if (!record)
        return nullptr;
    record->library = library ? ob_dup_string_in_subpool(ctx, library, subpool) : nullptr;
    record->name = ob_dup_string_in_subpool(ctx, std::u16string(ob_object_name_of(entry)).c_str(), subpool);
    record->children = shr_list_create(ctx->heap, subpool);
    record->system_class = system_class_of(entry);
    // A null library is valid if none was given; it is a failure only if there was a name to copy.
    if (record->name && record->children && (record->library || !library))
        return record;
    ob_free_appl_report(ctx, record);
    return nullptr;
}

// Compares names without extension, as the records hold them, so the caller must cut the extension
// off first.
bool has_child(const OB_REPORT* parent, std::u16string_view name) {
    for (const ShrListNode* node = parent->children->first; node; node = node->next) {
        if (shr_names_equal(static_cast<const OB_REPORT*>(node->element)->name, name))
            return true;
    }
    return false;
}

OB_REPORT* add_reference(COB_THIS* ctx, OB_REPORT* parent, const OB_GROUP* group,
                         const OB_GLBSYM_ENTRY& reference) {
    // Variables are no dependency and get no record.
    if (reference.kind() == OB_GLBSYM_VAR)
        return nullptr;
    // An unresolved reference has no group slot to ask, so the name comes from the symbol itself
    // and the library stays null.
    if (!reference.is_resolved())
        return ob_add_to_report(ctx, parent, nullptr, ob_glbsym_name(group, &reference));
    const OB_GROUP_SLOT* target = ob_group_slot(ctx, reference.group);
    OB_REPORT* record = ob_add_to_report(ctx, parent, target->library->name, target->entry_name);
    if (record)
        record->automatic = (reference.flags & OB_GLBSYM_AUTOMATIC) != 0;
    return record;
}

// Without a record the groups are walked all the same.
void walk(COB_THIS* ctx, uint32_t id, OB_REPORT* record) {
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return;
    // Marked before its references are followed: if A refers to B and B to A, the walk of B finds
    // A marked and turns back.
    ob_group_slot(ctx, id)->linked = 1;
    uint32_t cursor = 0;
    while (OB_GLBSYM_ENTRY* entry = ob_next_glbsym_ref(ctx, group->globals, &cursor)) {
        // A failure ends this group's references, but the records made so far stay and its
        // resources are still collected.
        if (!ob_resolve_external_reference(ctx, group, entry))
            break;
        // The cursor already stands one past the entry, so its index is cursor - 1. The copy keeps
        // its values while the walk goes deeper.
        const OB_GLBSYM_ENTRY reference = *ob_glbsym_entry(group->globals, cursor - 1);
        OB_REPORT* child = add_reference(ctx, record, group, reference);
        if (reference.is_resolved() && ctx->mode == OB_MODE_REPORT_APPLICATION &&
            !ob_group_slot(ctx, reference.group)->linked)
            walk(ctx, reference.group, child);
    }
    if (ob_may_have_controls(group->entry_name))
        ob_collect_class_resources(ctx, group, record);
}

OB_REPORT* create_report(COB_THIS* ctx, OB_MODE kind, const char16_t* library, const char16_t* entry) {
    if (!library || !entry)
        return nullptr;
    const BuildMode mode(ctx, kind);
    const ResourceSet resources(ctx);
    // Marks left from earlier work would make the walk pass over groups that belong in this
    // report.
    ob_clear_link_marks(ctx);
    ctx->last_error = OB_ERROR_NONE;
    const OB_GROUP* group = ob_group_load_by_name(ctx, library, entry, OB_LOCK_NONE, false);
    OB_REPORT* root = group ? new_record(ctx, library, entry) : nullptr;
    if (root)
        walk(ctx, group->id, root);
    return root;
}

} // namespace

OB_REPORT* ob_add_to_report(COB_THIS* ctx, OB_REPORT* parent, const char16_t* library,
                            std::u16string_view entry) {
    // The check for a missing parent must come first, since has_child() reads the parent's list.
    if (!parent || has_child(parent, ob_object_name_of(entry)))
        return nullptr;
    OB_REPORT* record = new_record(ctx, library, entry);
    if (record && shr_list_add(parent->children, record))
        return record;
    // A record that didn't get into the list has no owner yet and would be lost.
    ob_free_appl_report(ctx, record);
    return nullptr;
}

OB_REPORT* ob_create_appl_report(COB_THIS* ctx) {
    return create_report(ctx, OB_MODE_REPORT_APPLICATION, ctx->appl_lib, ctx->appl_name);
}

OB_REPORT* ob_create_object_report(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                   uint32_t system_class) {
    char16_t* entry = ob_get_qualified_name(ctx, name, system_class);
    OB_REPORT* report = create_report(ctx, OB_MODE_REPORT_OBJECT, library, entry);
    // The records hold copies of their texts, so the qualified name can go once the report is
    // built.
    ob_free_memory(ctx, entry);
    return report;
}

void ob_free_appl_report(COB_THIS* ctx, OB_REPORT* report) {
    if (!report)
        return;
    // The list may be missing in a record that new_record() gave up. Freeing a child leaves its
    // node intact, so the next one can still be read; the nodes go afterwards with the list.
    for (const ShrListNode* node = report->children ? report->children->first : nullptr; node;
         node = node->next)
        ob_free_appl_report(ctx, static_cast<OB_REPORT*>(node->element));
    shr_list_destroy(report->children);
    ob_free_memory(ctx, report->library);
    ob_free_memory(ctx, report->name);
    ob_free_memory(ctx, report);
}
