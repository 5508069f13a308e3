/*
 * Declares, finds, changes and deletes the variables, classes, fields and events of a group. The
 * variable calls first choose a symbol table, either the one that is open or the group's own, and
 * then share small helpers that describe an entry or set its cell. Classes are named by a handle
 * within a group or by a key that joins group and handle; both ways of declaring a class end in
 * one helper, and deleting a class with its nested ones ends in the plain deletion for each.
 * Deletion reads names and enclosing classes first, since they are gone afterwards. Failure shows
 * as a null, zero, OB_NO_ID or OB_NO_CLASS result, while the setters quietly ignore a missing
 * cell.
 */
#include "api/kxtools.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupops.h"
#include "h/obhost.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

// --- Variables ---------------------------------------------------------------------------------------------

uint32_t ob_local_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                                uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_local_array_declare");
    return ob_array_declare(ctx, ob_open_variables(ctx, group), name, flags, declaration, element_type,
                            definition, error);
}

uint32_t ob_global_var_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                               uint16_t declaration, uint16_t type, uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_global_var_declare");
    return ob_var_declare(ctx, ob_group_variables(ctx, group), name, flags, declaration, type, error);
}

uint32_t ob_global_array_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint16_t flags,
                                 uint16_t declaration, uint16_t element_type, const OB_ARRAYDEF* definition,
                                 uint32_t* error) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_global_array_declare");
    return ob_array_declare(ctx, ob_group_variables(ctx, group), name, flags, declaration, element_type,
                            definition, error);
}

// Fills the description from the table's entry. The node is passed on as a pointer into the table,
// not as a copy, so a write through it changes the variable itself. Without a table or entry the
// output stays untouched.
static bool describe(const LookSymTable* table, uint32_t id, OB_VARIABLE* out) {
    OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    if (!entry)
        return false;
    // The entry's extra is a position in the table's pool, with OB_NO_CONST standing for no extra
    // data.
    const void* extra = entry->extra == OB_NO_CONST ? nullptr : ob_pool_data(table->pool, entry->extra);
    *out = {entry->node.type, entry->node.flags, entry->declaration, &entry->node, extra};
    return true;
}

// The id is handed out if the entry could also be described, so a caller may use the output
// whenever the result is not OB_NO_ID. A missing table gives OB_NO_ID as well.
static uint32_t refer(COB_THIS* ctx, LookSymTable* table, const char16_t* name, OB_VARIABLE* out) {
    const uint32_t id = table ? ob_looksym_reference(ctx, table, name) : uint32_t{OB_NO_ID};
    return describe(table, id, out) ? id : uint32_t{OB_NO_ID};
}

uint32_t ob_local_var_reference(COB_THIS* ctx, const char16_t* name, OB_VARIABLE* out) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_local_var_reference");
    // No group is given here, unlike in the calls that declare or set local variables.
    return refer(ctx, ob_open_variables(ctx, nullptr), name, out);
}

uint32_t ob_shared_var_reference(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, OB_VARIABLE* out) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_shared_var_reference");
    return refer(ctx, ob_group_variables(ctx, group), name, out);
}

uint32_t ob_lookup_shared_var_info(COB_THIS* ctx, uint32_t group, uint32_t id, OB_VARIABLE* out) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_lookup_shared_var_info");
    const OB_GROUP* data = ob_group_data(ctx, group);
    // The result is 1 or 0, not an id, because the caller already has the id.
    return data && describe(ob_group_variables(ctx, data), id, out);
}

// Replaces the value and leaves the cell's type and flags alone, so the caller must pass bits that
// fit the type already there.
static void set_value(OBDATA* cell, uint64_t value) {
    if (cell)
        cell->value = value;
}

void ob_local_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_local_set_var");
    set_value(ob_variable_cell(ob_open_variables(ctx, group), id), value);
}

void ob_global_set_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint64_t value) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_global_set_var");
    set_value(ob_variable_cell(ob_group_variables(ctx, group), id), value);
}

void ob_local_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_local_set_id_var");
    // The 16-bit value is widened with zeros and fills the whole cell: 0xFFFF is stored as 65535
    // and nothing of the former value remains.
    set_value(ob_variable_cell(ob_open_variables(ctx, group), id), value);
}

void ob_global_set_id_var(COB_THIS* ctx, OB_GROUP* group, uint32_t id, uint16_t value) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_global_set_id_var");
    set_value(ob_variable_cell(ob_group_variables(ctx, group), id), value);
}

// With 1 the variables without OB_SHARED_KIND are deleted, with 2 those that have it. Any other
// number deletes nothing.
void ob_clear_shared_vars(COB_THIS* ctx, OB_GROUP* group, uint32_t which) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_clear_shared_vars");
    LookSymTable* table = ob_group_variables(ctx, group);
    // The count is read once, before the first deletion, and a table without a lookup counts as
    // empty. The walk relies on the remaining entries keeping their ids.
    const uint32_t used = table && table->lookup ? table->lookup->used : 0;
    for (uint32_t id = 0; id < used; ++id) {
        const OBDATA* cell = ob_variable_cell(table, id);
        if (cell && which == (cell->flags & OB_SHARED_KIND ? 2u : 1u))
            ob_looksym_delete(ctx, table, id);
    }
}

void ob_check_for_locked_menu(COB_THIS* ctx) {
    // No check takes place in this call; it just sets a state in the context.
    ctx->locked_menus = OB_LOCKED_MENUS::RefusedByNext;
}

uint32_t ob_var_reference(COB_THIS* ctx, LookSymTable* table, const char16_t* name, uint16_t* type,
                          uint16_t* flags) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_var_reference");
    const uint32_t id = ob_looksym_reference(ctx, table, name);
    // Type and flags are written when the name is found and are otherwise left alone, so the
    // caller has to test the id first. The table is used without a null test, unlike in refer.
    if (id != OB_NO_ID) {
        const OBDATA& node = table->lookup->entries[id].node;
        *type = node.type;
        *flags = node.flags;
    }
    return id;
}

uint32_t ob_init_var_data(COB_THIS* ctx, OBDATA* cell, OB_GROUP* group) {
    // A cell for which ot_type_loc gives zero needs no first value and counts as done.
    return !ot_type_loc(cell) || ot_init_node_value(ctx, cell, group, ctx->lvalue_subpool);
}

// --- Classes -----------------------------------------------------------------------------------------------

static OB_CLASS_KEY declare_heir(COB_THIS* ctx, uint32_t group_id, const char16_t* name,
                                 const char16_t* ancestor_name, uint16_t enclosing) {
    // The failure key still carries the group id, so callers must look at its type part to tell
    // failure from success.
    const OB_CLASS_KEY failure = ob_class_key(static_cast<uint16_t>(group_id), OB_NO_CLASS);
    OB_GROUP* group = ob_group_data(ctx, group_id);
    if (!group || !ancestor_name)
        return failure;
    uint32_t status;
    // The ancestor is looked up by name because it may belong to another group, while the
    // declaration needs a handle that is valid in this one.
    const uint16_t ancestor = ob_get_local_class(ctx, group, ancestor_name, OB_REFERENCE_ACCESS, &status);
    if (ancestor == OB_NO_CLASS)
        return failure;
    const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor, enclosing};
    const uint16_t handle = ob_type_declare(ctx, group, &declaration, &status);
    if (handle == OB_NO_CLASS)
        return failure;
    // A nested class is also a field of the class around it, with the lower-case name and the new
    // class as its type. Declaring cb_ok within w_main thus gives w_main a field cb_ok.
    if (enclosing != OB_NO_CLASS &&
        ob_type_field_add(ctx, group, enclosing, LowerName(name).text(), handle) == OB_NO_ID)
        return failure;
    return ob_class_key(static_cast<uint16_t>(group_id), handle);
}

OB_CLASS_KEY ob_class_declare(COB_THIS* ctx, uint32_t group, const char16_t* name, uint16_t ancestor,
                              uint16_t enclosing) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_class_declare");
    kx_log(ctx, OB_LOG_CLASSES, u"Class : %s", name);
    // A system handle has its name in the system group; looked up in the caller's group it would
    // give a wrong name or none.
    const OB_GROUP* named_in =
        ob_handle_kind(ancestor) == OB_HANDLE_SYSTEM ? ctx->sys_group : ob_group_data(ctx, group);
    return declare_heir(ctx, group, name, ob_declared_name(named_in, ancestor), enclosing);
}

OB_CLASS_KEY ob_class_declare_inh(COB_THIS* ctx, uint32_t group, const char16_t* name,
                                  uint32_t ancestor_group, uint16_t ancestor, uint16_t enclosing) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_class_declare_inh");
    kx_log(ctx, OB_LOG_CLASSES, u"Class : %s", name);
    // The name is allocated for this call and must outlive declare_heir, which turns a null name
    // into the failure key. It is released right after.
    char16_t* ancestor_name = ob_get_full_qualified_typename(ctx, ancestor_group, ancestor);
    const OB_CLASS_KEY declared = declare_heir(ctx, group, name, ancestor_name, enclosing);
    ob_free_memory(ctx, ancestor_name);
    return declared;
}

void ob_class_delete(COB_THIS* ctx, OB_CLASS_KEY key) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_class_delete");
    // The class found may lie in another group than the key says, so all later steps use the
    // resolved group and handle.
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    const char16_t* name = ob_declared_name(type.group, type.handle);
    kx_log(ctx, OB_LOG_CLASSES, u"Class : %s", name);
    if (!name)
        return;
    ob_load_group_source(ctx, type.group->id); // while each text still has its holder
    // The enclosing class has to be found, and its field for this class removed, before
    // ob_type_delete takes away the entry that both depend on.
    const uint16_t enclosing = ob_get_nested_class(ctx, type.group, type.handle);
    if (enclosing != OB_NO_CLASS)
        ob_type_field_delete(ctx, type.group, enclosing, name);
    ob_type_delete(ctx, type.group, type.handle);
}

// Whether the group declares another type of that name, or the enclosing class has such a field.
static bool is_name_taken(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t enclosing,
                          const char16_t* name) {
    // Finding the class being renamed under this name is no clash, hence the comparison of
    // descriptors.
    const OB_TYPE_DESCRIPT* known = ob_declared_descriptor(group, ob_type_reference(ctx, group, name));
    uint16_t type;
    uint32_t index;
    return (known && known != ob_declared_descriptor(group, handle)) ||
           ob_type_field_search(ctx, group, enclosing, name, &type, &index) != OB_NO_ID;
}

uint32_t ob_class_rename(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_class_rename");
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    const char16_t* old_name = ob_declared_name(group, ob_key_type(key)); // stays readable
    kx_log(ctx, OB_LOG_CLASSES, u"Old Class : %s, New Class : %s", old_name, name);
    if (!old_name)
        return 0;
    // Keeps the lower-case text alive for the whole call, as the clash test and both renames read
    // it.
    const LowerName new_name(name);
    // An unchanged name is a success, and leaving here keeps the class from clashing with its own
    // field in the enclosing class.
    if (shr_names_equal(old_name, new_name.text()))
        return 1;
    const uint16_t enclosing = ob_get_nested_class(ctx, group, ob_key_type(key));
    // The clash test comes before any change, so a taken name leaves everything as it was. The
    // class table is renamed first and the enclosing class's field, if there is one, afterwards.
    if (is_name_taken(ctx, group, ob_key_type(key), enclosing, new_name.text()) ||
        ob_looksym_rename(ctx, &group->types->classes, old_name, new_name.text()) != OB_SYMBOL_OK)
        return 0;
    // The fields of the class's type name it by its handle, so nothing else changes.
    return enclosing == OB_NO_CLASS ||
           ob_type_field_rename(ctx, group, enclosing, old_name, new_name.text()) == 1;
}

// Whether the block, which begins with "type ", declares a class of that name.
static bool declares(std::u16string_view block, std::u16string_view name) {
    constexpr std::u16string_view BLANKS = u" \t\r\n";
    // Skips the first word and the blanks behind it. In "type w_main from window" the first blank
    // is at 4, the name begins at 5 and the next blank is at 11, so 6 characters are compared. If
    // the name ends the block, the search gives npos and substr stops at the end by itself.
    const size_t begin = block.find_first_not_of(BLANKS, block.find_first_of(BLANKS));
    return begin != block.npos &&
           shr_names_equal(block.substr(begin, block.find_first_of(BLANKS, begin) - begin), name);
}

// Rebuilds the forward section without the blocks that declare the given name. Kept are the text
// before the first block and the other blocks, each followed by a line break; whatever stands
// between or behind blocks is dropped. The result lies in the group's subpool, and the length
// includes the terminator.
char16_t* ob_remove_forward_type(COB_THIS* ctx, OB_GROUP* group, const char16_t* source, const char16_t* name,
                                 uint32_t* length) {
    constexpr std::u16string_view BEGIN = u"type ";
    constexpr std::u16string_view END = u"end type";
    const std::u16string_view text = source;
    size_t begin = text.find(BEGIN);
    std::u16string rest(text.substr(0, begin));
    while (begin != text.npos) {
        // A block without an end mark reaches to the end of the text, which also ends the loop.
        const size_t last = text.find(END, begin);
        const size_t end = last == text.npos ? text.size() : last + END.size();
        const std::u16string_view block = text.substr(begin, end - begin);
        if (!declares(block, name))
            rest.append(block).append(u"\r\n");
        // The search goes on behind the end mark, so the word "type" within that mark is not taken
        // for the start of a new block.
        begin = text.find(BEGIN, end);
    }
    // The closing line stood behind the last block and was dropped with the rest there, so it is
    // written anew.
    rest += u"end forward";
    *length = static_cast<uint32_t>(rest.size() + 1);
    return ob_dup_string_in_subpool(ctx, rest.c_str(), group->subpool);
}

// The forward declarations of a group's types are the source of a type of this name.
static void forget_forward_declaration(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    const uint16_t holder = ob_type_reference(ctx, group, u"_initsrc");
    uint32_t length = 0;
    const char16_t* source = ob_get_class_source_handle(ctx, group, holder, &length);
    char16_t* rest = source ? ob_remove_forward_type(ctx, group, source, name, &length) : nullptr;
    // By now the length is that of the shortened text, as ob_remove_forward_type has overwritten
    // the one read with the source. With no source or no memory the old text stays.
    if (rest)
        ob_set_class_source_handle(ctx, group, holder, rest, length);
}

// Deletes a class together with the classes nested in it at any depth. The last parameter has no
// effect.
void ob_class_delete_and_withinclass(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_class_delete_and_withinclass");
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    if (!group || !ob_declared_name(group, ob_key_type(key)))
        return;
    kx_log(ctx, OB_LOG_CLASSES, u"Class : %s\n", ob_declared_name(group, ob_key_type(key)));
    ob_load_group_source(ctx, group->id); // while each text still has its holder

    // Every class stands behind the one that encloses it.
    std::vector<uint16_t> classes = {ob_key_type(key)};
    // The list grows while it is walked, so it is indexed: push_back may move the elements and
    // would invalidate an iterator. Each class found is later searched for nested classes of its
    // own.
    for (size_t i = 0; i < classes.size(); ++i) {
        uint32_t position = 0;
        uint16_t handle;
        OB_TYPE_KIND kind;
        while (ob_get_next_type(ctx, group, &position, &handle, &kind)) {
            // The search in the list keeps a class from being entered twice, which also lets the
            // loop end if the nesting ever ran in a circle.
            if (kind == OB_TYPE_CLASS && ob_get_nested_class(ctx, group, handle) == classes[i] &&
                std::ranges::find(classes, handle) == classes.end())
                classes.push_back(handle);
        }
    }
    // Working from the back deletes inner classes before outer ones. If w_main encloses tab_1 and
    // tab_1 encloses cb_ok, the order is cb_ok, tab_1, w_main, and each still finds its enclosing
    // class to remove the field from.
    while (!classes.empty()) {
        const uint16_t handle = classes.back();
        classes.pop_back();
        // Must precede the deletion, because the forward declaration is found by the name that the
        // deletion takes away.
        forget_forward_declaration(ctx, group, ob_declared_name(group, handle));
        ob_class_delete(ctx, ob_class_key(group->id, handle));
    }
}

// --- References to the classes of other groups -------------------------------------------------------------

// The global symbol behind a handle that refers to another group's class; null for all other handles.
static OB_GLBSYM_ENTRY* referenced_symbol(const OB_GROUP* group, uint16_t handle) {
    // For an external entry the node's value is the id of a symbol in the group's global table; in
    // other entries it must not be read that way.
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    return entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL
               ? ob_glbsym_entry(group->globals, static_cast<uint16_t>(entry->node.value))
               : nullptr;
}

OB_GLBSYM_ENTRY* ob_update_glob_class_instflag(COB_THIS*, OB_GROUP* group, uint16_t handle,
                                               uint32_t automatic) {
    OB_GLBSYM_ENTRY* symbol = referenced_symbol(group, handle);
    // Sets or clears the one bit and keeps the other flags. A null result tells the caller that
    // the handle does not refer to another group's class.
    if (symbol)
        symbol->flags = static_cast<uint16_t>((symbol->flags & ~OB_GLBSYM_AUTOMATIC) |
                                              (automatic ? OB_GLBSYM_AUTOMATIC : 0));
    return symbol;
}

void ob_update_class_ref(COB_THIS*, OB_GROUP* group, uint16_t handle, uint32_t new_group,
                         uint16_t new_handle) {
    if (OB_GLBSYM_ENTRY* symbol = referenced_symbol(group, handle)) {
        // The handle keeps its place in the class table and just the symbol behind it changes, so
        // users of the handle need no update. Other handles are ignored.
        symbol->group = static_cast<uint16_t>(new_group);
        symbol->id = new_handle;
    }
}

// --- Fields ------------------------------------------------------------------------------------------------

void ob_type_field_clear_instvars(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    LookSymTable* fields = ob_get_field_symtab(ctx, group, handle);
    // Fields without OB_SHARED_KIND stay. A class without a field table ends the loop before its
    // first turn.
    for (uint32_t id = 0; fields && id < fields->lookup->used; ++id) {
        const OB_LOOKUP_ENTRY* field = ob_looksym_entry(fields, id);
        if (field && field->node.flags & OB_SHARED_KIND)
            ob_looksym_delete(ctx, fields, id);
    }
}

uint32_t ob_field_requires_update_notification(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                               uint32_t field) {
    // The system classes whose fields show on the screen.
    constexpr uint16_t VISIBLE[] = {classes::application, classes::graphicobject, classes::grdispattr,
                                    classes::graxis};
    // The call may move the group pointer to the group that holds the system class, so the
    // descriptor below has to be looked up after it.
    const uint16_t system_class = ob_get_ancestor_system_class(ctx, &group, handle);
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, system_class);
    // Only the first image_fields fields qualify: with a count of 20, field 19 goes on to the walk
    // and field 20 gives 0.
    if (!type || !type->class_decl || field >= type->class_decl->image_fields)
        return 0;
    // The walk tests the system class itself before its ancestors, and one visible class on the
    // way is enough.
    AncestorWalk walk(ctx, {group, system_class});
    do {
        if (std::ranges::find(VISIBLE, walk.at().handle) != std::end(VISIBLE))
            return 1;
    } while (walk.up());
    return 0;
}

void ob_type_decl_indattr_funcs(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                const OB_INDIRECT_FUNCTION* records, uint32_t count) {
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    // The count is stored in 16 bits, so 65535 records are accepted while 65536 leave the old
    // table in place.
    if (!type || !type->class_decl || count > 0xFFFF)
        return;
    // A count of zero leaves this null, which removes the class's table below.
    OB_INDIRECT_FUNCTION* copy = nullptr;
    if (count) {
        copy = shr_alloc_array<OB_INDIRECT_FUNCTION>(ctx->heap, count, group->subpool);
        if (!copy)
            return;
        std::copy_n(records, count, copy);
    }
    // The new array takes its place before the old one is freed. As the copy was finished earlier,
    // a failed allocation costs nothing and the records may even come from the old table.
    shr_subpool_free(ctx->heap, std::exchange(type->indirect_functions, copy));
    type->class_decl->indirect_functions = static_cast<uint16_t>(count);
}

OB_INDIRECT_FUNCTION* ob_type_indattr_search(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                             uint32_t* count) {
    *count = 0;
    if (ob_class_indirect(ctx, group, handle) != 1)
        return nullptr;
    // The nearest class with a table wins, beginning with the class itself. Group and handle are
    // then overwritten to tell the caller where it was found.
    AncestorWalk walk(ctx, {*group, *handle});
    do {
        const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(walk.at().group, walk.at().handle);
        if (type && type->indirect_functions) {
            *group = walk.at().group;
            *handle = walk.at().handle;
            *count = type->class_decl->indirect_functions;
            // The array still belongs to the class; a later ob_type_decl_indattr_funcs for that
            // class frees it, so the caller must not keep the pointer beyond that.
            return type->indirect_functions;
        }
    } while (walk.up());
    return nullptr;
}

// --- Events ------------------------------------------------------------------------------------------------

uint32_t ob_modify_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name, const char16_t* token) {
    const DeclaredClass owner(ctx, key);
    const uint32_t id = FN_SysEvtSrch(token);
    // An unknown token skips the search, so the event is changed only if both token and name are
    // found.
    OB_PROTOTYPE* event = id != FN_NO_EVENT ? ob_find_event(owner, name) : nullptr;
    if (!event)
        return 0;
    event->event_id = static_cast<uint16_t>(id);
    // The event id has changed in the prototype, so the class's table is built again, and its
    // outcome is the result of the whole call.
    return ob_build_proto_vtable(ctx, owner.group, owner.type);
}

uint32_t ob_delete_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name) {
    const DeclaredClass owner(ctx, key);
    const OB_PROTOTYPE* event = ob_find_event(owner, name);
    if (!event)
        return 0;
    // Index and handle are worked out while the event pointer still points into the prototype
    // array.
    const auto index = static_cast<uint32_t>(event - owner.type->prototypes);
    const uint16_t handle = owner.type->decl->handle;
    // The routine goes first, because its vtable id is read from the prototype that the next call
    // deletes.
    ob_delete_routine(ctx, ob_class_key(owner.group->id, handle), event->vtable_id);
    return ob_type_proto_delete(ctx, owner.group, handle, index);
}
