// Types declared, deleted and renamed.
#include "classes/routines/obproto.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "core/symbols/obsymtab.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupops.h"
#include "kx_trace.h"

#include <string>

namespace {

constexpr uint32_t MAX_TYPES = 0x4000; // as many as handles can name

uint16_t refuse(uint32_t* status) {
    *status = OB_TYPE_REFUSED;
    return OB_NO_CLASS;
}

bool is_type(const OB_LOOKUP_ENTRY& entry) {
    return entry.node.storage() == OB_KIND_TABLE && (entry.node.flags & OB_ENTRY_KIND) != OB_ENTRY_EXTERNAL;
}

void set_entry(OB_LOOKUP_ENTRY* entry, uint32_t value, uint16_t entry_kind) {
    entry->node = ob_node(uint64_t{value}, OB_ENTRY_FLAGS | entry_kind, 0);
}

bool is_automatic(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    const OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &group, handle);
    return type && type->decl->flags & OB_DECL_AUTOMATIC;
}

// The type's entry with a slot behind it, new or as it was; null when the name is refused.
OB_TYPE_DESCRIPT* declare_slot(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION& declaration,
                               uint16_t* handle) {
    LookSymTable* classes = &group->types->classes;
    const uint32_t id = ob_looksym_declare(ctx, classes, LowerName(declaration.name).text(), nullptr);
    if (id == OB_NO_ID)
        return nullptr;
    OB_LOOKUP_ENTRY* entry = ob_looksym_entry(classes, id);
    *handle = ob_make_handle(declaration.handle_kind, id);
    if (is_type(*entry)) {
        OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, *handle);
        return type && type->decl->kind() == declaration.kind ? type : nullptr;
    }
    const uint32_t slot =
        id < MAX_TYPES ? ob_add_type_descript(ctx, group, declaration.kind, *handle) : OB_NO_ID;
    if (slot == OB_NO_ID) {
        if (entry->node.storage() != OB_KIND_TABLE) // a reference of that name stays
            ob_looksym_delete(ctx, classes, id);
        return nullptr;
    }
    set_entry(entry, slot, declaration.kind == OB_TYPE_INHERITED ? OB_ENTRY_INHERITED : OB_ENTRY_DECLARED);
    return group->types->types->descriptors[slot];
}

} // namespace

// --- Declaring ---------------------------------------------------------------------------------------------

uint16_t ob_type_declare(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                         uint32_t* status) {
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_type_declare, declaring type: %s", declaration->name);
    const uint16_t handle = ob_type_declare_class(ctx, group, declaration, status);
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_type_declare, class id returned: %4x", handle);
    if (declaration->kind == OB_TYPE_CLASS && handle != OB_NO_CLASS)
        ob_type_declare_vtab(ctx, group, handle, declaration->ancestor, status);
    return handle;
}

uint16_t ob_type_declare_class(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DECLARATION* declaration,
                               uint32_t* status) {
    // Asked before the lock is taken, since it can load groups.
    const bool automatic = declaration->automatic || (declaration->kind == OB_TYPE_CLASS &&
                                                      is_automatic(ctx, group, declaration->ancestor));

    *status = 0;
    const auto lock = ob_lock_first_use(ctx, group);
    uint16_t handle;
    OB_TYPE_DESCRIPT* type = declare_slot(ctx, group, *declaration, &handle);
    if (!type)
        return refuse(status);
    if (declaration->kind == OB_TYPE_INHERITED) {
        type->decl->target = declaration->ancestor;
        type->decl->target_group = declaration->enclosing;
    } else if (declaration->kind == OB_TYPE_CLASS) {
        type->class_decl->ancestor = declaration->ancestor;
        type->class_decl->enclosing = declaration->enclosing;
        type->decl->flags = static_cast<uint16_t>((type->decl->flags & ~OB_DECL_AUTOMATIC) |
                                                  (automatic ? OB_DECL_AUTOMATIC : 0));
    }
    return handle;
}

uint16_t ob_inherited_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                   OB_HANDLE_KIND handle_kind, uint16_t real_class, uint16_t real_group,
                                   uint32_t* status) {
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_inherited_type_declare, declaring type: %s", name);
    const OB_TYPE_DECLARATION declaration = {name, handle_kind, OB_TYPE_INHERITED, real_class, real_group};
    const uint16_t handle = ob_type_declare_class(ctx, group, &declaration, status);
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_inherited_type_declare, class id returned: %4x", handle);
    return handle;
}

// A name can refer to several symbols, as when groups that declare it were exchanged: each has its own entry.
uint16_t ob_indirect_type_declare(COB_THIS* ctx, OB_GROUP* group, const char16_t* name, uint32_t symbol,
                                  uint32_t* status) {
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_indirect_type_declare, declaring type: %s", name);
    *status = 0;
    const auto lock = ob_lock_first_use(ctx, group);
    LookSymTable* classes = &group->types->classes;
    const LowerName key(name);
    uint32_t id = ob_looksym_reference(ctx, classes, key.text());
    for (; id != OB_NO_ID; id = ob_looksym_next_reference(ctx, classes, id)) {
        const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(classes, id);
        if (entry && (entry->node.flags & OB_ENTRY_KIND) == OB_ENTRY_EXTERNAL &&
            static_cast<uint16_t>(entry->node.value) == symbol)
            break;
    }
    if (id == OB_NO_ID) {
        id = ob_dup_looksym_declare(ctx, classes, key.text(), nullptr);
        if (id == OB_NO_ID)
            return refuse(status);
        if (id >= MAX_TYPES) {
            ob_looksym_delete(ctx, classes, id);
            return refuse(status);
        }
        set_entry(ob_looksym_entry(classes, id), symbol, OB_ENTRY_EXTERNAL);
    }
    const uint16_t handle = ob_make_handle(OB_HANDLE_GROUP, id);
    kx_trace(ctx, OB_TRACE_DECLARATIONS, u"In ob_indirect_type_declare, class_id returned: %4x", handle);
    return handle;
}

void ob_type_init_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, bool rebuild) {
    if (rebuild) {
        ob_reset_enum_work(ctx);
        return;
    }
    if (LookSymTable* fields = ob_get_field_symtab(ctx, group, handle))
        ob_looksym_reset(ctx, fields);
    ob_reset_proto_work(ctx);
}

void ob_type_decl_process(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    if (ob_class_indirect(ctx, &group, &handle) == 1)
        ob_type_process_protos(ctx, group, handle);
}

// --- At run time -------------------------------------------------------------------------------------------

static OB_CLASS_KEY declare_heir(COB_THIS* ctx, uint32_t group_id, const char16_t* name,
                                 const char16_t* ancestor_name, uint16_t enclosing) {
    const OB_CLASS_KEY failure = ob_class_key(static_cast<uint16_t>(group_id), OB_NO_CLASS);
    OB_GROUP* group = ob_group_data(ctx, group_id);
    if (!group || !ancestor_name)
        return failure;
    uint32_t status;
    const uint16_t ancestor = ob_get_local_class(ctx, group, ancestor_name, OB_REFERENCE_ACCESS, &status);
    if (ancestor == OB_NO_CLASS)
        return failure;
    const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor, enclosing};
    const uint16_t handle = ob_type_declare(ctx, group, &declaration, &status);
    if (handle == OB_NO_CLASS)
        return failure;
    if (enclosing != OB_NO_CLASS &&
        ob_type_field_add(ctx, group, enclosing, LowerName(name).text(), handle) == OB_NO_ID)
        return failure;
    return ob_class_key(static_cast<uint16_t>(group_id), handle);
}

OB_CLASS_KEY ob_class_declare(COB_THIS* ctx, uint32_t group, const char16_t* name, uint16_t ancestor,
                              uint16_t enclosing) {
    const TraceScope trace(ctx, OB_TRACE_CLASSES, "ob_class_declare");
    kx_trace(ctx, OB_TRACE_CLASSES, u"Class : %s", name);
    const OB_GROUP* named_in =
        ob_handle_kind(ancestor) == OB_HANDLE_SYSTEM ? ctx->sys_group : ob_group_data(ctx, group);
    return declare_heir(ctx, group, name, ob_declared_name(named_in, ancestor), enclosing);
}

OB_CLASS_KEY ob_class_declare_inh(COB_THIS* ctx, uint32_t group, const char16_t* name,
                                  uint32_t ancestor_group, uint16_t ancestor, uint16_t enclosing) {
    const TraceScope trace(ctx, OB_TRACE_CLASSES, "ob_class_declare_inh");
    kx_trace(ctx, OB_TRACE_CLASSES, u"Class : %s", name);
    char16_t* ancestor_name = ob_get_full_qualified_typename(ctx, ancestor_group, ancestor);
    const OB_CLASS_KEY declared = declare_heir(ctx, group, name, ancestor_name, enclosing);
    ob_free_memory(ctx, ancestor_name);
    return declared;
}

void ob_class_delete(COB_THIS* ctx, OB_CLASS_KEY key) {
    const TraceScope trace(ctx, OB_TRACE_CLASSES, "ob_class_delete");
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key));
    const char16_t* name = ob_declared_name(type.group, type.handle);
    kx_trace(ctx, OB_TRACE_CLASSES, u"Class : %s", name);
    if (!name)
        return;
    ob_load_group_source(ctx, type.group->id); // while each text still has its holder
    const uint16_t enclosing = ob_get_nested_class(ctx, type.group, type.handle);
    if (enclosing != OB_NO_CLASS)
        ob_type_field_delete(ctx, type.group, enclosing, name);
    ob_type_delete(ctx, type.group, type.handle);
}

void ob_type_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    if (!group || ob_class_indirect(ctx, &group, &handle) != 1)
        return;
    const OB_LOOKUP_ENTRY* entry = ob_class_table_entry(group, handle);
    if (!entry)
        return;
    if (is_type(*entry))
        ob_del_type_descript(ctx, group, static_cast<uint16_t>(entry->node.value));
    ob_looksym_delete(ctx, &group->types->classes, ob_handle_index(handle));
}

// Whether the group declares another type of that name, or the enclosing class has such a field.
static bool is_name_taken(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t enclosing,
                          const char16_t* name) {
    const OB_TYPE_DESCRIPT* known = ob_declared_descriptor(group, ob_type_reference(ctx, group, name));
    uint16_t type;
    uint32_t index;
    return (known && known != ob_declared_descriptor(group, handle)) ||
           ob_type_field_search(ctx, group, enclosing, name, &type, &index) != OB_NO_ID;
}

uint32_t ob_class_rename(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name) {
    const TraceScope trace(ctx, OB_TRACE_CLASSES, "ob_class_rename");
    OB_GROUP* group = ob_group_data(ctx, ob_key_group(key));
    const char16_t* old_name = ob_declared_name(group, ob_key_type(key)); // stays readable
    kx_trace(ctx, OB_TRACE_CLASSES, u"Old Class : %s, New Class : %s", old_name, name);
    if (!old_name)
        return 0;
    const LowerName new_name(name);
    if (shr_names_equal(old_name, new_name.text()))
        return 1;
    const uint16_t enclosing = ob_get_nested_class(ctx, group, ob_key_type(key));
    if (is_name_taken(ctx, group, ob_key_type(key), enclosing, new_name.text()) ||
        ob_looksym_rename(ctx, &group->types->classes, old_name, new_name.text()) != OB_SYMBOL_OK)
        return 0;
    // The fields of the class's type name it by its handle, so nothing else changes.
    return enclosing == OB_NO_CLASS ||
           ob_type_field_rename(ctx, group, enclosing, old_name, new_name.text()) == 1;
}

// --- Forward declarations ----------------------------------------------------------------------------------

// Whether the block, which begins with "type ", declares a class of that name.
static bool declares(std::u16string_view block, std::u16string_view name) {
    constexpr std::u16string_view BLANKS = u" \t\r\n";
    const size_t begin = block.find_first_not_of(BLANKS, block.find_first_of(BLANKS));
    return begin != block.npos &&
           shr_names_equal(block.substr(begin, block.find_first_of(BLANKS, begin) - begin), name);
}

char16_t* ob_remove_forward_type(COB_THIS* ctx, OB_GROUP* group, const char16_t* source, const char16_t* name,
                                 uint32_t* length) {
    constexpr std::u16string_view BEGIN = u"type ";
    constexpr std::u16string_view END = u"end type";
    const std::u16string_view text = source;
    size_t begin = text.find(BEGIN);
    std::u16string rest(text.substr(0, begin));
    while (begin != text.npos) {
        const size_t last = text.find(END, begin);
        const size_t end = last == text.npos ? text.size() : last + END.size();
        const std::u16string_view block = text.substr(begin, end - begin);
        if (!declares(block, name))
            rest.append(block).append(u"\r\n");
        begin = text.find(BEGIN, end);
    }
    rest += u"end forward";
    *length = static_cast<uint32_t>(rest.size() + 1);
    return ob_dup_string_in_subpool(ctx, rest.c_str(), group->subpool);
}
