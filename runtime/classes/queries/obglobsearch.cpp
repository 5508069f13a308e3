// Global classes, variables and functions, found by name over the session's library list.
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "engine/loop/rtsites.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

// The key for a search without a result.
constexpr OB_CLASS_KEY NOTHING = ob_class_key(OB_NO_GROUP, OB_NO_CLASS);

OB_GROUP* open_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    return ctx->mode == OB_MODE_COMPILE_LIST
               ? ob_group_open_by_name(ctx, library, entry)
               : ob_group_load_by_name(ctx, library, entry, OB_LOCK_NONE, false);
}

// Calls `visit` for each library until it returns true, which is then the result.
template <class Visit>
bool any_library(const COB_THIS* ctx, Visit visit) {
    for (const ShrListNode* node = ctx->lib_list ? ctx->lib_list->first : nullptr; node; node = node->next) {
        if (visit(static_cast<OB_LIBRARY*>(node->element)))
            return true;
    }
    return false;
}

// Looks for one name of one kind. The functions answer whether it was found.
class GlobalSearch {
public:
    // Only the pointer to the name is kept, so the text must outlive the search.
    GlobalSearch(COB_THIS* ctx, const char16_t* name, OB_GLBSYM_KIND kind)
        : ctx_(ctx), name_(name), kind_(kind) {}

    // Ends with nothing found when an entry of that name can't be loaded.
    bool in_list() {
        // A failed load also makes the visitor return true, which stops the walk, and the second
        // condition turns that into not found. A class of the same name in a later library is
        // therefore not taken in place of one that can't be loaded.
        return any_library(ctx_, [&](OB_LIBRARY* library) { return in_listed(library) || failed_; }) &&
               !failed_;
    }

    bool in_entries(const OB_LIBRARY* library) {
        // For the name "w_main" the entries asked for begin with "w_main.", the dot keeping out
        // "w_main2"; a qualified name is used as it is.
        const std::u16string beginning = qualified_name_ ? qualified_name_ : name_ + std::u16string(u".");
        const std::vector<std::u16string> entries = ob_compiled_entries(ctx_, library, beginning);
        const auto entry =
            std::ranges::find_if(entries, [this](const auto& name) { return is_wanted(name); });
        // Having no such entry is not a failure, so the walk goes on to the next library.
        if (entry == entries.end())
            return false;
        OB_GROUP* group = open_group(ctx_, library->name, entry->c_str());
        // Only the first wanted entry is opened. When that fails, in_group() receives null, clears
        // the symbol and answers false.
        failed_ = !group;
        return in_group(group);
    }

    // The groups that hold no object of their own, as the system types.
    bool in_plain_groups(const OB_LIBRARY* library) {
        for (const ShrListNode* node = library->ids ? library->ids->first : nullptr; node;
             node = node->next) {
            // The list holds each group id plus one in place of a pointer: an element of 5 stands
            // for group 4.
            const auto id = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(node->element) - 1);
            const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, id);
            if (slot && slot->entry_name && ob_kind_of(slot->entry_name) == u'g' &&
                in_group(ob_group_data(ctx_, id)))
                return true;
        }
        return false;
    }

    // The text isn't copied: it must last until in_list() or in_entries() is done. Null means a
    // search by the plain name.
    void only_entry(const char16_t* qualified_name) { qualified_name_ = qualified_name; }

    bool failed() const { return failed_; }
    const OB_GLBSYM_ENTRY* symbol() const { return symbol_; }
    uint16_t group() const { return group_; }
    OB_CLASS_KEY key() const { return symbol_ ? ob_class_key(group_, symbol_->id) : NOTHING; }

private:
    bool in_listed(OB_LIBRARY* library) {
        if (library->kind == OB_LIBRARY_ENGINE)
            return in_plain_groups(library) || in_application(library) || in_entries(library);
        if (library->kind != OB_LIBRARY_LISTED)
            return false;
        // Reached by listed libraries only, so an engine library earlier in the list doesn't use
        // up the first place.
        const bool first = std::exchange(at_first_, false);
        if (in_application(library) || in_entries(library))
            return true;
        // A deployed application brings the system types along in its first library.
        return !failed_ && first && ctx_->mode == OB_MODE_DEPLOYED && in_plain_groups(library);
    }

    // An application that can't be opened counts as not holding the name. It doesn't set the
    // failure mark, so the library's other entries are still searched.
    bool in_application(const OB_LIBRARY* library) {
        return ctx_->appl_name && ctx_->appl_lib && shr_names_equal(library->name, ctx_->appl_lib) &&
               in_group(open_group(ctx_, library->name, ctx_->appl_name));
    }

    bool in_group(OB_GROUP* group) {
        // Each try overwrites the symbol, with null on a miss, while the group changes only on a
        // hit. As the search ends at the first hit, the two belong together whenever the symbol is
        // set.
        symbol_ = group ? ob_glbsym_decl_search(ctx_, group, name_, kind_) : nullptr;
        if (symbol_)
            group_ = group->id;
        return symbol_;
    }

    // Whether the entry is the one to look into.
    bool is_wanted(std::u16string_view entry) const {
        // A qualified name includes the kind, so the letters excluded below don't matter for it.
        if (qualified_name_)
            return shr_names_equal(entry, qualified_name_);
        const char16_t letter = ob_kind_of(entry);
        return shr_names_equal(ob_object_name_of(entry), name_) && letter != u'a' && letter != u'd';
    }

    COB_THIS* ctx_;
    const char16_t* name_;
    const char16_t* qualified_name_ = nullptr;
    OB_GLBSYM_KIND kind_;
    bool at_first_ = true;
    bool failed_ = false;
    const OB_GLBSYM_ENTRY* symbol_ = nullptr;
    uint16_t group_ = OB_NO_GROUP;
};

} // namespace

OB_CLASS_KEY ob_class_by_name(COB_THIS* ctx, const char16_t* name) {
    if (!ctx->sys_group || !ctx->sys_group->types)
        return ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
    uint16_t group = ctx->sys_group->id;
    // The system group is asked first, so a global class can't take the place of a system type of
    // the same name.
    const uint16_t handle = ob_type_reference(ctx, ctx->sys_group, name);
    return handle != OB_NO_CLASS ? ob_class_key(group, handle) : ob_global_reference(ctx, name, &group);
}

OB_CLASS_REF ob_find_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name) {
    // The group's own types take precedence; system types and then global classes are tried only
    // when the name doesn't resolve here.
    const OB_CLASS_REF known = ob_resolve_class(ctx, group, ob_type_reference(ctx, group, name));
    return known.group ? known : ob_resolve_class(ctx, ob_class_by_name(ctx, name));
}

OB_CLASS_KEY ob_global_class_search(COB_THIS* ctx, const char16_t* name) {
    // The search is handed over as a callback and built inside it, so each run starts with fresh
    // marks for failure and first library.
    const OB_CLASS_REF found = rt_named_class(ctx, nullptr, name, [&] {
        GlobalSearch search(ctx, name, OB_GLBSYM_CLASS);
        return search.in_list() ? OB_CLASS_REF{ob_group_data(ctx, search.group()), search.symbol()->id}
                                : OB_NO_CLASS_REF;
    });
    return found.group ? ob_class_key(found.group->id, found.handle) : NOTHING;
}

// Looks only at the library's entries, neither at the application nor at the groups of system
// types. With a system class of 0 the plain name decides. The returned key is the same for a
// missing class and for an entry that can't be loaded; `failed` tells them apart.
OB_CLASS_KEY ob_global_srch_in_lib(COB_THIS* ctx, OB_LIBRARY* library, const char16_t* name,
                                   uint16_t system_class, uint32_t* failed) {
    GlobalSearch search(ctx, name, OB_GLBSYM_CLASS);
    char16_t* qualified = system_class ? ob_get_qualified_name(ctx, name, system_class) : nullptr;
    search.only_entry(qualified);
    search.in_entries(library);
    // The search still points to this text, but the two calls below read only its results.
    ob_free_memory(ctx, qualified);
    *failed = search.failed();
    return search.key();
}

OB_CLASS_KEY ob_global_reference(COB_THIS* ctx, const char16_t* name, uint16_t* group) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_global_reference");
    kx_log(ctx, OB_LOG_OBJECTS, u"Name: %s", name);
    const OB_CLASS_KEY found = ob_global_class_search(ctx, name);
    *group = ob_key_group(found);
    return found;
}

OB_CLASS_KEY ob_global_reference_of_class(COB_THIS* ctx, const char16_t* name, uint16_t* group,
                                          uint16_t system_class) {
    const OB_CLASS_KEY found = ob_global_reference(ctx, name, group);
    // The class must descend from the given system class, which is looked up in the system group.
    if (ob_is_an_ancestor(ctx, ob_group_data(ctx, *group), ob_key_type(found), ctx->sys_group, system_class,
                          nullptr))
        return found;
    // A class of the wrong descent leaves its group both in `group` and in the key, so callers
    // must test the type part to see that nothing fitting was found.
    return ob_class_key(*group, OB_NO_CLASS);
}

OB_CLASS_KEY ob_global_reference_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                        uint16_t* group, uint16_t system_class) {
    const LogScope log(ctx, OB_LOG_OBJECTS, "ob_global_reference_in_lib");
    kx_log(ctx, OB_LOG_OBJECTS, u"Name: %s, Lib: %s", name, library);
    char16_t* entry = ob_get_qualified_name(ctx, name, system_class);
    // Without a qualified name no library is asked, and the group comes out as OB_NO_GROUP.
    const OB_CLASS_KEY found = entry ? ob_global_class_reference_in_lib(ctx, library, entry) : NOTHING;
    ob_free_memory(ctx, entry);
    *group = ob_key_group(found);
    return found;
}

uint32_t ob_global_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group) {
    // The whole list is searched for a variable before any class is considered, so a variable in
    // the last library wins over a class in the first. A load that fails during the first round
    // ends only that round.
    for (const OB_GLBSYM_KIND kind : {OB_GLBSYM_VAR, OB_GLBSYM_CLASS}) {
        GlobalSearch search(ctx, name, kind);
        if (search.in_list()) {
            *group = search.group();
            return search.symbol()->id;
        }
    }
    *group = OB_NO_GROUP;
    return OB_NO_ID;
}

uint32_t ob_global_func_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group, uint16_t* handle) {
    GlobalSearch search(ctx, name, OB_GLBSYM_FUNC);
    char16_t* entry = ob_get_qualified_name(ctx, name, classes::function_object);
    search.only_entry(entry);
    // The qualified name narrows the entries to the function object's own; the application and the
    // system types are still asked on the way. Without that name the search isn't started, as it
    // would fall back to the plain name.
    const bool found = entry && search.in_list();
    ob_free_memory(ctx, entry);
    *group = found ? search.group() : OB_NO_GROUP;
    *handle = found ? search.symbol()->type : OB_NO_CLASS;
    // The symbol belongs to the group where it was found, not to the freed entry name, so it can
    // still be read.
    return found ? search.symbol()->id : OB_NO_ID;
}

uint32_t ob_is_a_system_class(COB_THIS* ctx, const char16_t* name) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_is_a_system_class");
    GlobalSearch search(ctx, name, OB_GLBSYM_CLASS);
    // Only system types in engine libraries count, so a class of the same name in a listed library
    // doesn't make the answer true.
    return any_library(ctx, [&](const OB_LIBRARY* library) {
        return library->kind == OB_LIBRARY_ENGINE && search.in_plain_groups(library);
    });
}

uint32_t ob_grp_srch_in_appl(COB_THIS* ctx, const char16_t* entry) {
    uint32_t number = 0;
    const bool found = any_library(ctx, [&](const OB_LIBRARY* library) {
        // Counted before the test and for libraries of every kind, so the result is a position
        // from 1: an entry first met in the third library gives 3, and 0 means none has it.
        ++number;
        return ob_has_compiled_entry(ctx, library, entry);
    });
    return found ? number : 0;
}

OB_GROUP* ob_get_appl_info(COB_THIS* ctx, uint16_t* handle) {
    *handle = OB_NO_CLASS;
    if (!ctx->appl_name)
        return nullptr;
    OB_GROUP* group = open_group(ctx, ctx->appl_lib, ctx->appl_name);
    // The application's class bears the entry's name without its kind. The copy gives the lookup a
    // terminated string. If the group has no such type, the group is still returned, with
    // OB_NO_CLASS as the handle.
    if (group)
        *handle = ob_type_reference(ctx, group, std::u16string(ob_object_name_of(ctx->appl_name)).c_str());
    return group;
}
