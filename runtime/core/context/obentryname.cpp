#include "core/context/obentryname.h"

#include "classes/types/obtype.h"
#include "core/symbols/obglbsym.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <vector>

namespace {

constexpr uint32_t GLOBDECL_BUCKETS = 229;

// Writes the text with a terminator and returns what follows it.
char16_t* put_text(char16_t* to, std::u16string_view text) {
    to = std::copy(text.begin(), text.end(), to);
    *to = 0;
    return to + 1;
}

char16_t* join(COB_THIS* ctx, std::u16string_view a, std::u16string_view b) {
    auto* joined = shr_alloc_array<char16_t>(ctx->heap, a.size() + b.size() + 1, ctx->session_subpool);
    if (joined)
        put_text(std::copy(a.begin(), a.end(), joined), b);
    return joined;
}

// --- Lists of names ----------------------------------------------------------------------------------------

bool is_compiled_object(std::u16string_view entry, bool applications, bool rowboards) {
    const std::u16string_view letters = ob_extension_of(entry);
    if (letters.size() < 2)
        return false;
    switch (shr_lower_ascii(letters[1])) {
    case u'f':
    case u'm':
    case u'u':
    case u'w':
    case u'x': return true;
    case u's': return letters.size() > 2 && shr_lower_ascii(letters[2]) == u't'; // the others are sources
    case u'a': return applications;
    case u'r': return rowboards;
    default: return false;
    }
}

// --- Global declarations -----------------------------------------------------------------------------------

ShrKey declared_name(const void* entry, const void*) {
    return shr_text_key(static_cast<const OB_GLOBDECL_ENTRY*>(entry)->name);
}

// A declaration and its texts are one block.
OB_GLOBDECL_ENTRY* make_declaration(COB_THIS* ctx, ShrSubpool subpool, std::u16string_view library,
                                    std::u16string_view entry) {
    const std::u16string name = ob_lowered(ob_object_name_of(entry));
    const size_t units = name.size() + entry.size() + library.size() + 3;
    void* block = shr_subpool_alloc(ctx->heap, sizeof(OB_GLOBDECL_ENTRY) + units * sizeof(char16_t), subpool);
    if (!block)
        return nullptr;
    auto* declaration = static_cast<OB_GLOBDECL_ENTRY*>(block);
    auto* text = reinterpret_cast<char16_t*>(declaration + 1);
    declaration->name = text;
    declaration->entry = text = put_text(text, name);
    declaration->library = text = put_text(text, entry);
    put_text(text, library);
    return declaration;
}

struct DeclarationTable {
    ShrHash* hash;
    ShrSubpool subpool;
};

// False when the memory can't be had. The first of several objects with one name counts.
bool add_declaration(COB_THIS* ctx, const char16_t* library, const char16_t* entry, void* data) {
    const auto* table = static_cast<const DeclarationTable*>(data);
    if (shr_names_equal(ob_extension_of(entry), u".rbo"))
        return true;
    OB_GLOBDECL_ENTRY* declaration = make_declaration(ctx, table->subpool, library, entry);
    if (!declaration)
        return false;
    const uint32_t inserted = shr_hash_insert(table->hash, declaration);
    if (inserted != SHR_HASH_ADDED)
        shr_subpool_free(ctx->heap, declaration);
    return inserted != SHR_HASH_FULL;
}

// Adds a table of what the library declares; false when the memory can't be had.
bool add_declarations(COB_THIS* ctx, ShrList* list, OB_LIBRARY* library, ShrSubpool subpool) {
    ShrHash* hash = shr_hash_create(ctx->heap, subpool, GLOBDECL_BUCKETS, declared_name, nullptr);
    if (!hash)
        return false;
    if (!shr_list_add(list, hash)) {
        shr_hash_destroy(hash);
        return false;
    }
    DeclarationTable table = {hash, subpool};
    return ob_for_each_lib_entry(ctx, library, add_declaration, &table);
}

bool free_declaration(void* declaration, void* ctx) {
    shr_subpool_free(static_cast<COB_THIS*>(ctx)->heap, declaration);
    return true;
}

} // namespace

const char16_t* ob_extension_of_class(uint32_t class_id) {
    switch (class_id) {
    case classes::function_object: return u".fun";
    case classes::structure: return u".str";
    case classes::userobject: return u".udo";
    case classes::application: return u".apl";
    case classes::window: return u".win";
    case classes::rowboard: return u".rbo";
    case classes::menu: return u".men";
    case classes::remoteobject: return u".xxy";
    default: return u".grp";
    }
}

char16_t ob_kind_of(std::u16string_view entry) {
    const std::u16string_view extension = ob_extension_of(entry);
    return extension.size() > 1 ? shr_lower_ascii(extension[1]) : u'\0';
}

bool ob_extension_begins(std::u16string_view entry, std::u16string_view start) {
    return shr_names_equal(ob_extension_of(entry).substr(0, start.size()), start);
}

char16_t* ob_get_qualified_name(COB_THIS* ctx, const char16_t* name, uint32_t class_id) {
    return join(ctx, name, ob_extension_of_class(class_id));
}

std::u16string ob_source_entry_of(std::u16string_view entry) {
    const std::u16string_view compiled = ob_extension_of(entry);
    if (compiled.size() < 4)
        return std::u16string(entry);
    const char16_t kind = shr_names_equal(compiled, u".rbo") ? u'd' : compiled[1];
    return std::u16string(ob_object_name_of(entry)) + u".sr" + kind;
}

uint32_t ob_enum_lib_entries(COB_THIS* ctx, const char16_t* library, ShrList* result, const char16_t* pattern,
                             OB_ENTRY_CALLBACK callback) {
    const LibraryAside aside(ctx);
    if (ob_open_lib_for_read(ctx, library) != OB_ERROR_NONE)
        return 0;
    OB_FOUND_ENTRIES found = {ctx, result};
    const int32_t error = shr_lib_enumerate(ctx->open_lib, pattern, callback, &found);
    ob_close_lib(ctx);
    return error == 0;
}

bool ob_get_group_in_list(const ShrLibEntry& entry, void* data) {
    const auto& [ctx, names] = *static_cast<const OB_FOUND_ENTRIES*>(data);
    char16_t* name = shr_str_dup(ctx->heap, entry.name.c_str(), ctx->session_subpool);
    if (name && shr_list_add(names, name))
        return true;
    shr_subpool_free(ctx->heap, name);
    return false;
}

ShrList* ob_list_lib_entries_by_type(COB_THIS* ctx, const char16_t* library, uint32_t applications,
                                     uint32_t rowboards) {
    ShrList* list = shr_list_create(ctx->heap, ctx->session_subpool);
    if (!list)
        return nullptr;
    if (!ob_enum_lib_entries(ctx, library, list, u"", ob_get_group_in_list)) {
        ob_free_names(ctx, list);
        return nullptr;
    }
    for (void* name = shr_list_first(list); name; name = shr_list_next(list)) {
        if (!is_compiled_object(static_cast<char16_t*>(name), applications, rowboards))
            shr_subpool_free(ctx->heap, shr_list_remove_current(list));
    }
    return list;
}

void ob_free_names(COB_THIS* ctx, ShrList* list) {
    for (const ShrListNode* node = list->first; node; node = node->next)
        shr_subpool_free(ctx->heap, node->element);
    shr_list_destroy(list);
}

void ob_free_block_list(COB_THIS* ctx, ShrList* list) {
    if (ctx->sys_group)
        ob_free_class_reflection(ctx, ctx->sys_group);
    if (list)
        ob_free_names(ctx, list);
}

std::vector<std::u16string> ob_compiled_entries(const COB_THIS* ctx, const OB_LIBRARY* library,
                                                std::u16string_view beginning) {
    std::vector<std::u16string> entries;
    if (library->directory && !ctx->borrowed_tables) {
        for (const ShrListNode* node = library->directory->first; node; node = node->next) {
            const std::u16string_view entry = static_cast<const char16_t*>(node->element);
            if (shr_names_equal(entry.substr(0, beginning.size()), beginning))
                entries.emplace_back(entry);
        }
        return entries;
    }
    ShrLibrary* const open = shr_lib_open(library->name, ShrLibMode::Read);
    if (open && shr_lib_find_names(open, beginning, &entries) == 0)
        std::erase_if(entries, [](const auto& entry) { return !is_compiled_object(entry, true, true); });
    shr_lib_close(open);
    return entries;
}

bool ob_has_compiled_entry(const COB_THIS* ctx, const OB_LIBRARY* library, std::u16string_view entry) {
    return std::ranges::any_of(ob_compiled_entries(ctx, library, entry),
                               [entry](const auto& name) { return shr_names_equal(name, entry); });
}

bool ob_for_each_lib_entry(COB_THIS* ctx, OB_LIBRARY* library, OB_LIB_ENTRY_VISIT visit, void* data) {
    // Borrowed records belong to another session, with its memory: there the names are read each time.
    ShrList* names = ctx->borrowed_tables ? nullptr : library->directory;
    if (!names)
        names = ob_list_lib_entries_by_type(ctx, library->name, 1, 1);
    if (!names)
        return true;
    bool more = true;
    for (const ShrListNode* node = names->first; node && more; node = node->next)
        more = visit(ctx, library->name, static_cast<char16_t*>(node->element), data);
    if (ctx->borrowed_tables)
        ob_free_names(ctx, names);
    else
        library->directory = names;
    return more;
}

ShrList* ob_build_globdecl_hash_list(COB_THIS* ctx, ShrSubpool subpool) {
    ShrList* list = shr_list_create(ctx->heap, subpool);
    if (!list)
        return nullptr;
    for (const ShrListNode* node = ctx->lib_list ? ctx->lib_list->first : nullptr; node; node = node->next) {
        if (!add_declarations(ctx, list, static_cast<OB_LIBRARY*>(node->element), subpool)) {
            ob_free_globdecl_hash_list(ctx, list);
            return nullptr;
        }
    }
    return list;
}

void ob_free_globdecl_hash_list(COB_THIS* ctx, ShrList* list) {
    if (!list)
        return;
    for (const ShrListNode* node = list->first; node; node = node->next) {
        auto* hash = static_cast<ShrHash*>(node->element);
        shr_hash_for_each(hash, free_declaration, ctx);
        shr_hash_destroy(hash);
    }
    shr_list_destroy(list);
}

const OB_GLOBDECL_ENTRY* ob_search_globdecl_hash_list(const ShrList* list, const char16_t* name) {
    const std::u16string key = ob_lowered(name);
    for (const ShrListNode* node = list->first; node; node = node->next) {
        const auto* hash = static_cast<const ShrHash*>(node->element);
        if (const void* found = shr_hash_lookup(hash, shr_text_key(key.c_str())))
            return static_cast<const OB_GLOBDECL_ENTRY*>(found);
    }
    return nullptr;
}

OB_CLASS_KEY ob_global_class_reference_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    OB_GROUP* group = ob_group_load_by_name(ctx, library, entry, OB_LOCK_NONE, false);
    if (!group)
        return ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
    const std::u16string name(ob_object_name_of(entry));
    const OB_GLBSYM_ENTRY* declared = ob_glbsym_decl_search(ctx, group, name.c_str(), OB_GLBSYM_CLASS);
    return ob_class_key(group->id, declared ? declared->id : OB_NO_CLASS);
}
