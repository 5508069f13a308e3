#include "groups/building/obcmplist.h"

#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr uint32_t LOG_LISTS = 52;
constexpr uint32_t LOG_REASONS = 53;

using Names = std::vector<std::u16string>;

// --- Libraries and their entries ---------------------------------------------------------------------------

// Those with sources: libraries that were built for delivery have none.
Names source_libraries(const COB_THIS* ctx) {
    Names names;
    for (const OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (library->kind == OB_LIBRARY_LISTED && !shr_names_equal(ob_extension_of(library->name), u".kxd"))
            names.emplace_back(library->name);
    }
    return names;
}

Names take_names(COB_THIS* ctx, ShrList* list) {
    Names names;
    for (const ShrListNode* node = list ? list->first : nullptr; node; node = node->next)
        names.emplace_back(static_cast<const char16_t*>(node->element));
    ob_free_block_list(ctx, list);
    return names;
}

Names entries_matching(COB_THIS* ctx, const std::u16string& library, const char16_t* pattern) {
    ShrList* list = shr_list_create(ctx->heap, ctx->session_subpool);
    if (list)
        ob_enum_lib_entries(ctx, library.c_str(), list, pattern, ob_get_group_in_list);
    return take_names(ctx, list);
}

std::u16string key_of(const std::u16string& library, const std::u16string& entry) {
    return ob_lowered(library + u' ' + entry);
}

// --- What both orders need ---------------------------------------------------------------------------------

// Meanwhile groups are opened for their names alone, from the libraries as they are now.
class ListMode {
public:
    explicit ListMode(COB_THIS* ctx) : ctx_(ctx), mode_(ob_get_mode(ctx)) {
        ob_set_mode(ctx, OB_MODE_COMPILE_LIST);
        ob_liblist_clear_dirs(ctx);
    }
    ~ListMode() { ob_set_mode(ctx_, mode_); }
    ListMode(const ListMode&) = delete;
    ListMode& operator=(const ListMode&) = delete;

private:
    COB_THIS* ctx_;
    OB_MODE mode_;
};

// The entries met so far, by their keys. It owns them; without memory for the table it stays empty.
template <class Node, ShrKeyFunction Key, bool (*Clear)(void*, void*)>
class NodeIndex {
public:
    NodeIndex(COB_THIS* ctx, uint32_t buckets)
        : ctx_(ctx), hash_(shr_hash_create(ctx->heap, ctx->session_subpool, buckets, Key, nullptr)) {}
    ~NodeIndex() {
        if (hash_)
            shr_hash_for_each(hash_, Clear, ctx_);
        shr_hash_destroy(hash_);
    }
    NodeIndex(const NodeIndex&) = delete;
    NodeIndex& operator=(const NodeIndex&) = delete;

    Node* find(const std::u16string& key) const {
        return hash_ ? static_cast<Node*>(shr_hash_lookup(hash_, shr_text_key(key.c_str()))) : nullptr;
    }
    Node* add(Node node) { // null without memory
        auto added = std::make_unique<Node>(std::move(node));
        return hash_ && shr_hash_insert(hash_, added.get()) == SHR_HASH_ADDED ? added.release() : nullptr;
    }

private:
    COB_THIS* ctx_;
    ShrHash* hash_;
};

// A list on its way to the caller.
template <class Item>
class ItemList {
public:
    ItemList(COB_THIS* ctx, uint32_t growth) : ctx_(ctx) {
        shr_array_init(&items_, ctx->heap, ctx->session_subpool, growth, sizeof(Item));
    }

    char16_t* text(std::u16string_view from) const {
        return ob_dup_string_in_subpool(ctx_, std::u16string(from).c_str(), ctx_->session_subpool);
    }
    uint32_t add(const Item& item) { return shr_array_append(&items_, &item); }
    Item* take(uint32_t* count) {
        *count = items_.count;
        return static_cast<Item*>(shr_array_take(&items_));
    }

private:
    COB_THIS* ctx_;
    ShrArray items_;
};

struct SourceList : ItemList<OB_CMPLIST_ITEM> {
    explicit SourceList(COB_THIS* ctx) : ItemList(ctx, 100) {}
    void add(std::u16string_view library, std::u16string_view entry) {
        ItemList::add({text(library), text(entry)});
    }
};

// A copy, since looking into other groups can add to the table.
std::vector<OB_GLBSYM_ENTRY> symbols_of(const OB_GROUP* group) {
    return {group->globals->entries, group->globals->entries + group->globals->used};
}

bool is_ancestor_reference(const OB_GLBSYM_ENTRY& symbol) {
    return symbol.scope() == OB_GLBSYM_REFERENCE && symbol.kind() == OB_GLBSYM_CLASS && symbol.access() == 0;
}

// --- The ordered list --------------------------------------------------------------------------------------

enum OB_CMP_REASON : uint32_t {
    OB_CMP_INHERITED,       // an ancestor is to be compiled, or has changed
    OB_CMP_REFERENCE,       // so with something else that it refers to
    OB_CMP_VERSION,         // unreadable, of an older format, or the build is a full one
    OB_CMP_PARTIALLY_BUILT, // also when an ancestor can't be found
    OB_CMP_DONTCOMPILE,
    OB_CMP_DEFERRED, // its ancestors are in order; its references are yet to be looked at
};
constexpr const char16_t* REASON_NAMES[] = {u"OB_CMP_INHERITED",   u"OB_CMP_REFERENCE",
                                            u"OB_CMP_VERSION",     u"OB_CMP_PARTIALLY_BUILT",
                                            u"OB_CMP_DONTCOMPILE", u"OB_CMP_DEFERRED"};

struct OB_CMPLIST_NODE {
    std::u16string entry;
    std::u16string library;
    std::u16string key;
    // As it stands while its ancestors are looked into: an entry that is among them itself lacks one.
    OB_CMP_REASON reason = OB_CMP_PARTIALLY_BUILT;
    int64_t time = 0; // when it or one of its ancestors was changed last
    bool ordered = false;
};

bool is_ordering_reference(const OB_GLBSYM_ENTRY& symbol) {
    return symbol.scope() == OB_GLBSYM_REFERENCE &&
           (symbol.kind() == OB_GLBSYM_FUNC || (symbol.kind() == OB_GLBSYM_CLASS && symbol.access() <= 2));
}

// One that the application declares: the built-in ones are always there.
bool is_variable_reference(const OB_GLBSYM_ENTRY& symbol, std::u16string_view name) {
    constexpr std::u16string_view BUILT_IN[] = {u"sqlca", u"sqlda", u"sqlsa", u"error", u"message"};
    return symbol.scope() == OB_GLBSYM_REFERENCE && symbol.kind() == OB_GLBSYM_VAR &&
           std::ranges::none_of(BUILT_IN, [name](auto known) { return shr_names_equal(name, known); });
}

// An entry is judged in two steps. When it is first met, by its ancestors and its own state: then it gets its
// place in the order, behind theirs. When the walk through the libraries comes to it, by its references.
class OB_CMPLIST {
public:
    OB_CMPLIST(COB_THIS* ctx, bool forced)
        : ctx_(ctx), forced_(forced), index_(ctx, 229), items_(ctx),
          declarations_(ob_build_globdecl_hash_list(ctx, ctx->session_subpool)) {}
    ~OB_CMPLIST() { ob_free_globdecl_hash_list(ctx_, declarations_); }

    void add_object(const std::u16string& library, const std::u16string& entry) {
        Node* node = index_.find(key_of(library, entry));
        if (node && node->reason != OB_CMP_DEFERRED)
            return;
        if (node || (node = index_.add({entry, library, key_of(library, entry)})))
            process(node, true);
        ob_clear_unlocked_groups(ctx_);
    }

    void add_source(const std::u16string& library, const std::u16string& entry) {
        items_.add(library, entry);
    }

    OB_CMPLIST_ITEM* finish(uint32_t* count, uint32_t* inconsistencies) {
        *inconsistencies = 0;
        for (const Node* node : order_) {
            const bool wanted = node->reason < OB_CMP_DONTCOMPILE;
            const std::u16string entry = wanted ? ob_source_entry_of(node->entry) : node->entry;
            kx_log(ctx_, LOG_LISTS,
                   wanted ? u"Compile: %s in %s type %s\n" : u"Don't Compile: %s in %s type %s\n",
                   entry.c_str(), node->library.c_str(), REASON_NAMES[node->reason]);
            if (wanted)
                items_.add(node->library, entry);
            if (node->reason == OB_CMP_VERSION)
                *inconsistencies |= OB_INCONSISTENT_VERSION;
            if (node->reason == OB_CMP_PARTIALLY_BUILT)
                *inconsistencies |= OB_INCONSISTENT_BUILD;
        }
        if (*inconsistencies & OB_INCONSISTENT_BUILD)
            kx_log(ctx_, LOG_LISTS, u"Compile Inconsistencies.\n");
        if (*inconsistencies & OB_INCONSISTENT_VERSION)
            kx_log(ctx_, LOG_LISTS, u"Version Inconsistencies.\n");
        if (!*inconsistencies)
            kx_log(ctx_, LOG_LISTS, u"No Inconsistencies.\n");
        return items_.take(count);
    }

private:
    using Node = OB_CMPLIST_NODE;

    void process(Node* node, bool with_references) {
        const char16_t* library = node->library.c_str();
        const char16_t* entry = node->entry.c_str();
        kx_log(ctx_, LOG_REASONS, u"Processing: %s in %s\n", entry, library);
        OB_GROUP_HEADER header;
        const bool readable = ob_group_read_header(ctx_, library, entry, &header) == OB_ERROR_NONE;
        const OB_GROUP* group = readable ? ob_group_open_by_name(ctx_, library, entry) : nullptr;
        if (!group)
            return decide(node, OB_CMP_VERSION);

        const KeptGroup kept(ctx_, group, OB_LOCK_WRITE);
        const OB_CMP_REASON reason = node->ordered ? node->reason : judge(node, group, header.version);
        if (reason != OB_CMP_DEFERRED || !with_references)
            return decide(node, reason);
        node->reason = OB_CMP_DEFERRED; // what it refers to may be its own heir
        decide(node, has_stale_reference(group) ? OB_CMP_REFERENCE : OB_CMP_DONTCOMPILE);
    }

    void decide(Node* node, OB_CMP_REASON reason) {
        node->reason = reason;
        place(node);
        if (reason < OB_CMP_DONTCOMPILE)
            kx_log(ctx_, LOG_REASONS, u"Adding: %s in %s type %d\n", node->entry.c_str(),
                   node->library.c_str(), reason);
    }

    void place(Node* node) {
        if (!std::exchange(node->ordered, true))
            order_.push_back(node);
    }

    // This looks at all but its references.
    OB_CMP_REASON judge(Node* node, const OB_GROUP* group, uint32_t version) {
        bool inherited = false;
        bool incomplete = group->build_state() == OB_BUILD_PARTIAL;
        node->time = group->modified_time;
        for (const OB_GLBSYM_ENTRY& symbol : symbols_of(group)) {
            if (!is_ancestor_reference(symbol))
                continue;
            const char16_t* name = ob_glbsym_name(group, &symbol);
            if (const Node* ancestor = declarer_of(name)) {
                node->time = std::max(node->time, ancestor->time);
                inherited |= outdates(ancestor, group);
                incomplete |= !ancestor->ordered;
            } else {
                incomplete |= !is_system_name(name);
            }
        }
        if (incomplete)
            return OB_CMP_PARTIALLY_BUILT;
        if (inherited)
            return OB_CMP_INHERITED;
        return forced_ || version < OB_GROUP_VERSION ? OB_CMP_VERSION : OB_CMP_DEFERRED;
    }

    bool has_stale_reference(const OB_GROUP* group) {
        return std::ranges::any_of(symbols_of(group), [&](const OB_GLBSYM_ENTRY& symbol) {
            const char16_t* name = ob_glbsym_name(group, &symbol);
            if (is_ordering_reference(symbol)) {
                const Node* declarer = declarer_of(name);
                return declarer ? outdates(declarer, group) : !is_system_name(name);
            }
            const Node* application = is_variable_reference(symbol, name) && ctx_->appl_name && ctx_->appl_lib
                                          ? meet(ctx_->appl_lib, ctx_->appl_name)
                                          : nullptr;
            return application && outdates(application, group);
        });
    }

    // The node of an entry that another one needs, judged by all but its references.
    const Node* meet(const std::u16string& library, const std::u16string& entry) {
        Node* node = index_.find(key_of(library, entry));
        if (node && node->reason == OB_CMP_DEFERRED)
            place(node); // before whoever needs it
        if (!node && (node = index_.add({entry, library, key_of(library, entry)})))
            process(node, false);
        return node;
    }

    const Node* declarer_of(const char16_t* name) {
        const OB_GLOBDECL_ENTRY* declaration =
            declarations_ ? ob_search_globdecl_hash_list(declarations_, name) : nullptr;
        return declaration ? meet(declaration->library, declaration->entry) : nullptr;
    }

    bool is_system_name(const char16_t* name) const {
        return ctx_->sys_group && ob_type_reference(ctx_, ctx_->sys_group, name) != OB_NO_CLASS;
    }

    // Compiling an entry for its references alone changes nothing that others rely on.
    static bool outdates(const Node* needed, const OB_GROUP* group) {
        return needed->reason == OB_CMP_INHERITED || needed->reason == OB_CMP_VERSION ||
               needed->reason == OB_CMP_PARTIALLY_BUILT || needed->time > group->ancestor_time;
    }

    COB_THIS* ctx_;
    bool forced_;
    NodeIndex<Node, ob_get_cmplist_hash_key, ob_clear_cmplist_hash_node> index_;
    std::vector<const Node*> order_;
    SourceList items_;
    ShrList* declarations_;
};

bool is_object_entry(std::u16string_view entry) {
    constexpr std::u16string_view KINDS[] = {u".fun", u".men", u".xxy", u".str", u".udo", u".win"};
    return std::ranges::find(KINDS, ob_extension_of(entry)) != std::end(KINDS);
}

// --- The plain list ----------------------------------------------------------------------------------------

// Projects, pipelines and queries have sources too, but nothing to compile.
bool is_compilable_source(std::u16string_view entry) {
    const std::u16string extension = ob_lowered(ob_extension_of(entry));
    return extension.starts_with(u".sr") && extension.find_first_of(u"jpq") != 3;
}

// A compiled entry without a source could never be made again.
void delete_compiled_entries(COB_THIS* ctx, const std::u16string& library, Names sources) {
    const Names compiled = take_names(ctx, ob_list_lib_entries_by_type(ctx, library.c_str(), 1, 1));
    const LibraryAside aside(ctx);
    if (compiled.empty() || ob_open_lib_for_write(ctx, library.c_str()) != OB_ERROR_NONE)
        return;
    std::ranges::transform(sources, sources.begin(), ob_lowered);
    std::ranges::sort(sources);
    for (const std::u16string& entry : compiled) {
        if (std::ranges::binary_search(sources, ob_lowered(ob_source_entry_of(entry))))
            ob_lib_entry_delete(ctx, entry.c_str());
    }
    ob_close_lib(ctx);
}

// --- The hierarchy -----------------------------------------------------------------------------------------

struct OB_HIERLIST_NODE {
    std::u16string key;
    uint32_t item = OB_NO_PARENT; // so while its ancestors are added: that ends a cycle of them
};

class Hierarchy {
public:
    explicit Hierarchy(COB_THIS* ctx) : ctx_(ctx), index_(ctx, 17), items_(ctx, 20) {}

    // The index of the entry's item, which comes behind those of its ancestors.
    uint32_t add(const std::u16string& library, const std::u16string& entry) {
        if (const OB_HIERLIST_NODE* known = index_.find(key_of(library, entry)))
            return known->item;
        OB_HIERLIST_NODE* node = index_.add({key_of(library, entry)});
        const OB_GROUP* group = node ? ob_group_open_by_name(ctx_, library.c_str(), entry.c_str()) : nullptr;
        if (!group)
            return OB_NO_PARENT;

        const KeptGroup kept(ctx_, group, OB_LOCK_WRITE);
        OB_HIERLIST_ITEM item = {items_.text(ob_object_name_of(entry)), group->id, OB_NO_CLASS, OB_NO_PARENT};
        for (const OB_GLBSYM_ENTRY& symbol : symbols_of(group)) {
            if (symbol.scope() == OB_GLBSYM_DECLARATION && symbol.kind() == OB_GLBSYM_CLASS) {
                item.handle = symbol.id;
            } else if (is_ancestor_reference(symbol) && symbol.flags & OB_GLBSYM_ACCESS_LOWERED) {
                if (const OB_GROUP_SLOT* slot = slot_of_user_class(ob_glbsym_name(group, &symbol)))
                    item.parent = add(slot->library->name, slot->entry_name);
            }
        }
        return node->item = items_.add(item);
    }

    OB_HIERLIST_ITEM* finish(uint32_t* count) { return items_.take(count); }

private:
    const OB_GROUP_SLOT* slot_of_user_class(const char16_t* name) const {
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, ob_key_group(ob_global_class_search(ctx_, name)));
        return slot && slot->library && slot->lock_state != OB_LOCK_SYSTEM ? slot : nullptr;
    }

    COB_THIS* ctx_;
    NodeIndex<OB_HIERLIST_NODE, ob_get_hierlist_hash_key, ob_clear_hierlist_hash_node> index_;
    ItemList<OB_HIERLIST_ITEM> items_;
};

// How the extensions of its objects' entries begin; null for a class that has no hierarchy to show.
const char16_t* extension_start(uint32_t system_class) {
    switch (system_class) {
    case classes::userobject: return u".u";
    case classes::application: return u".a";
    case classes::window: return u".w";
    case classes::menu: return u".m";
    default: return nullptr;
    }
}

} // namespace

OB_CMPLIST_ITEM* ob_build_ordered_compile_list(COB_THIS* ctx, uint32_t build_kind, uint32_t* count,
                                               uint32_t* inconsistencies) {
    const LogScope log(ctx, LOG_LISTS, "ob_build_ordered_compile_list");
    const ListMode mode(ctx);
    OB_CMPLIST list(ctx, build_kind == OB_BUILD_FULL);
    const Names libraries = source_libraries(ctx);
    for (const std::u16string& library : libraries) {
        for (const std::u16string& entry : entries_matching(ctx, library, u".+\\.apl"))
            list.add_object(library, entry);
    }
    for (const std::u16string& library : libraries) {
        for (const std::u16string& entry : entries_matching(ctx, library, u".*")) {
            if (is_object_entry(entry))
                list.add_object(library, entry);
        }
        if (build_kind == OB_BUILD_INCREMENTAL)
            continue;
        for (const std::u16string& entry : entries_matching(ctx, library, u".+\\.srd$"))
            list.add_source(library, entry);
    }
    return list.finish(count, inconsistencies);
}

OB_CMPLIST_ITEM* ob_build_compile_list(COB_THIS* ctx, uint32_t* count) {
    SourceList items(ctx);
    for (const std::u16string& library : source_libraries(ctx)) {
        const Names sources = entries_matching(ctx, library, u".sr*");
        delete_compiled_entries(ctx, library, sources);
        for (const std::u16string& entry : sources) {
            if (is_compilable_source(entry))
                items.add(library, entry);
        }
    }
    ob_liblist_clear_dirs(ctx);
    return items.take(count);
}

void ob_free_ordered_compile_list(COB_THIS* ctx, OB_CMPLIST_ITEM* items, uint32_t count) {
    for (const OB_CMPLIST_ITEM& item : std::span(items, count)) {
        ob_free_memory(ctx, item.library);
        ob_free_memory(ctx, item.entry);
    }
    ob_free_memory(ctx, items);
}

OB_HIERLIST_ITEM* ob_build_hierarchy_list(COB_THIS* ctx, uint32_t* count, uint32_t system_class) {
    const LogScope log(ctx, LOG_LISTS, "ob_build_hierarchy_list");
    const ListMode mode(ctx);
    Hierarchy hierarchy(ctx);
    const char16_t* start = extension_start(system_class);
    for (const OB_LIBRARY* library : ob_libraries_of(start ? ctx->lib_list : nullptr)) {
        for (const std::u16string& entry : entries_matching(ctx, library->name, u".*")) {
            if (!ob_extension_of(entry).starts_with(start))
                continue;
            hierarchy.add(library->name, entry);
            ob_clear_unlocked_groups(ctx);
        }
    }
    return hierarchy.finish(count);
}

void ob_free_hierarchy_list(COB_THIS* ctx, OB_HIERLIST_ITEM* items, uint32_t count) {
    for (const OB_HIERLIST_ITEM& item : std::span(items, count))
        ob_free_memory(ctx, item.name);
    ob_free_memory(ctx, items);
}

ShrKey ob_get_cmplist_hash_key(const void* node, const void*) {
    return shr_text_key(static_cast<const OB_CMPLIST_NODE*>(node)->key.c_str());
}

bool ob_clear_cmplist_hash_node(void* node, void*) {
    delete static_cast<OB_CMPLIST_NODE*>(node);
    return true;
}

ShrKey ob_get_hierlist_hash_key(const void* node, const void*) {
    return shr_text_key(static_cast<const OB_HIERLIST_NODE*>(node)->key.c_str());
}

bool ob_clear_hierlist_hash_node(void* node, void*) {
    delete static_cast<OB_HIERLIST_NODE*>(node);
    return true;
}
