#include "groups/building/obcompile.h"

#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "groups/building/obcmplist.h"
#include "groups/building/obinterface.h"
#include "groups/building/obscan.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>
#include <unordered_map>
#include <utility>

namespace {

constexpr uint32_t LOG_BLOCKS = 56;

struct Request {
    const char16_t* library;
    const char16_t* entry;
    OB_COMPILE_PASS pass;
    bool with_sources = false;
    bool new_time = false;
};

char16_t extension_letter(std::u16string_view name, size_t index) {
    const std::u16string_view extension = ob_extension_of(name);
    return index + 1 < extension.size() ? shr_lower_ascii(extension[index + 1]) : u'\0';
}

// One entry, compiled once.
class Compilation {
public:
    Compilation(COB_THIS* ctx, const Request& request) : ctx_(ctx), request_(request) {}

    OB_COMPILE_RESULT run() {
        if (ob_export_source(ctx_, request_.library, request_.entry, &text_) != OB_ERROR_NONE)
            return refuse_source();
        const OB_MODE mode = ob_set_mode(ctx_, OB_MODE_MINIMUM);
        const OB_COMPILE_RESULT result = make_group() ? compile() : OB_COMPILE_FAILED;
        if (group_ && result != OB_COMPILE_DONE)
            ob_remove_group(ctx_, group_);
        const std::u16string interface = result == OB_COMPILE_DONE ? interface_name() : u"";
        ob_set_mode(ctx_, mode);
        if (!interface.empty())
            ob_create_interface_class(ctx_, ob_class_key(group_->id, main_class()), interface.c_str(),
                                      request_.library, nullptr, nullptr);
        return result;
    }

private:
    OB_COMPILE_RESULT fail(OB_COMPILER_MESSAGE message, const char16_t* name) const {
        ob_tell_compiler(ctx_, message, name);
        return OB_COMPILE_FAILED;
    }

    OB_COMPILE_RESULT refuse_source() const {
        ShrLibrary* library = shr_lib_open(request_.library, ShrLibMode::Read);
        shr_lib_close(library);
        return fail(OB_CM_SOURCE_UNUSABLE, library ? request_.entry : request_.library);
    }

    // Heirs and users of the group stay up to date as long as it keeps its time.
    bool make_group() {
        OB_GROUP_HEADER old;
        const bool keeps_time =
            !request_.new_time &&
            ob_group_read_header(ctx_, request_.library, request_.entry, &old) == OB_ERROR_NONE &&
            old.version >= OB_GROUP_VERSION;
        group_ = ob_new_group(ctx_, request_.library, request_.entry, OB_LOCK_NONE,
                              request_.pass == OB_PASS_DECLARATIONS ? OB_LOAD_PARTIAL : OB_LOAD_FULL);
        if (!group_) {
            kx_log(ctx_, OB_LOG_ERRORS, u"Internal Overflow\n");
            return fail(OB_CM_NO_GROUP, nullptr);
        }
        group_->ancestor_time = group_->modified_time; // now
        if (keeps_time)
            group_->modified_time = ob_group_slot(ctx_, group_->id)->modified_time = old.modified_time;
        return true;
    }

    OB_COMPILE_RESULT compile() {
        const OB_SCANNED_SOURCE source = ob_scan_source_blocks(ctx_, text_);
        const auto count = static_cast<uint32_t>(source.blocks.size());
        kx_log(ctx_, LOG_BLOCKS, u"Found %d source blocks for %s.\n", count, request_.entry);
        if (!count) {
            kx_log(ctx_, OB_LOG_ERRORS, u"Error %d scanning source\n", OB_WRONG_SOURCES);
            return fail(OB_CM_NO_BLOCKS, std::u16string(ob_object_name_of(request_.entry)).c_str());
        }
        std::vector<const char16_t*> texts;
        std::vector<OB_BLOCK_KIND> kinds;
        for (uint32_t i = 0; i < count; ++i) {
            texts.push_back(source.texts[i].c_str());
            kinds.push_back(source.blocks[i].kind);
        }

        OB_COMPILER* compiler = ob_compiler(ctx_);
        compiler->blocks = source.blocks;
        const bool compiled =
            ob_cm_src_block_compile(ctx_, group_->id, texts.data(), kinds.data(), count, request_.pass) == 1;
        compiler->blocks = {};
        const std::u16string name_space = std::exchange(compiler->entry_namespace, {});
        std::vector<OB_SOURCE_EDIT> edits = std::exchange(compiler->edits, {});
        if (!compiled)
            return OB_COMPILE_FAILED;
        return edits.empty() ? save_group(name_space) : save_edits(source, std::move(edits));
    }

    OB_COMPILE_RESULT save_group(const std::u16string& name_space) const {
        char16_t* entry = ob_get_qualified_name_with_namespace(ctx_, group_, name_space.c_str());
        const bool renamed = request_.with_sources && entry && !shr_names_equal(entry, request_.entry);
        const uint32_t error = renamed ? ob_group_write_renamed(ctx_, request_.library, group_->id, entry)
                                       : ob_group_write_entry(ctx_, request_.library, group_->id,
                                                              request_.with_sources, nullptr);
        ob_free_memory(ctx_, entry);
        return error ? fail(OB_CM_SOURCE_UNUSABLE, request_.library) : OB_COMPILE_DONE;
    }

    OB_COMPILE_RESULT save_edits(const OB_SCANNED_SOURCE& source, std::vector<OB_SOURCE_EDIT> edits) const {
        const auto text = ob_apply_source_edits(text_, source.blocks, std::move(edits));
        const bool saved =
            text && ob_import_source(ctx_, request_.library, request_.entry, *text) == OB_ERROR_NONE;
        return saved ? OB_COMPILE_AGAIN : fail(OB_CM_SOURCE_UNUSABLE, request_.entry);
    }

    uint16_t main_class() const { return ob_type_reference(ctx_, group_, group_->name_text()); }

    // User objects and proxies can name a class that is to be generated for them.
    std::u16string interface_name() const {
        const char16_t kind = extension_letter(request_.entry, 0);
        const uint16_t family = kind == u'u' ? classes::nonvisualobject : uint16_t{classes::remoteobject};
        if ((kind != u'u' && kind != u'x') ||
            !ob_is_an_ancestor(ctx_, group_, main_class(), ctx_->sys_group, family, nullptr))
            return {};
        for (const OB_FIELD_INFO& field : ob_collect_fields(ctx_, {group_, main_class()}, false)) {
            const OBDATA& value = field.value;
            if (!shr_names_equal(field.name, u"proxyname") || value.type != OB_STRING || value.is_array())
                continue;
            const char16_t* name = value.storage() == OB_KIND_POINTER ? value.text : nullptr;
            if (value.storage() == OB_KIND_CONSTANT)
                name = ob_checked_text(ob_group_data(ctx_, field.group)->pool,
                                       static_cast<uint32_t>(value.value));
            return name ? name : u"";
        }
        return {};
    }

    COB_THIS* ctx_;
    const Request& request_;
    std::u16string text_;
    OB_GROUP* group_ = nullptr;
};

OB_COMPILE_RESULT ob_compile_entry(COB_THIS* ctx, const Request& request) {
    if (extension_letter(request.library, 2) == u'd') // a library that is shipped has no sources
        return OB_COMPILE_DONE;
    const size_t known_errors = ob_cm_errors(ctx).size();
    const OB_COMPILE_RESULT result =
        ob_cm_bind_compiler_error(ctx) ? Compilation(ctx, request).run() : OB_COMPILE_FAILED;
    for (OB_COMPILE_ERROR& error : ob_compiler(ctx)->errors | std::views::drop(known_errors)) {
        if (error.entry.empty())
            error.entry = request.entry;
    }
    ob_clear_unlocked_groups(ctx);
    return result;
}

// What the compiler has changed is compiled.
bool compile_to_the_end(COB_THIS* ctx, const Request& request) {
    constexpr uint32_t MAX_ROUNDS = 4;
    for (uint32_t round = 0; round < MAX_ROUNDS; ++round) {
        if (const OB_COMPILE_RESULT result = ob_compile_entry(ctx, request); result != OB_COMPILE_AGAIN)
            return result == OB_COMPILE_DONE;
    }
    ob_tell_compiler(ctx, OB_CM_SOURCE_UNUSABLE, request.entry);
    return false;
}

// --- Many entries ------------------------------------------------------------------------------------------

using EntryNames = std::vector<const char16_t*>;

// By the names of their objects, in lower case.
struct WrongEntries {
    std::set<std::u16string> all;
    std::set<std::u16string> undeclared;
};

std::u16string name_of(const char16_t* entry) {
    return ob_lowered(ob_object_name_of(entry));
}

// An entry can be declared once its ancestors are, so those that fail are tried again while others succeed.
// They end up last.
EntryNames declare_all(COB_THIS* ctx, const char16_t* library, EntryNames waiting) {
    EntryNames declared;
    const auto declare = [&](const char16_t* entry) {
        if (!compile_to_the_end(
                ctx, {.library = library, .entry = entry, .pass = OB_PASS_DECLARATIONS, .new_time = true}))
            return false;
        declared.push_back(entry);
        return true;
    };
    while (std::erase_if(waiting, declare)) {
    }
    declared.insert(declared.end(), waiting.begin(), waiting.end());
    return declared;
}

// An heir may have been declared before its ancestor, against the group that this one has replaced.
void put_ancestors_first(COB_THIS* ctx, const char16_t* library, EntryNames* entries) {
    uint32_t count, inconsistencies;
    OB_CMPLIST_ITEM* items =
        ob_build_ordered_compile_list(ctx, OB_BUILD_INCREMENTAL, &count, &inconsistencies);
    std::unordered_map<std::u16string, uint32_t> ranks;
    for (uint32_t i = 0; i < count; ++i) {
        if (shr_names_equal(items[i].library, library))
            ranks.emplace(ob_lowered(items[i].entry), i);
    }
    ob_free_ordered_compile_list(ctx, items, count);
    std::ranges::stable_sort(*entries, {}, [&](const char16_t* entry) {
        const auto found = ranks.find(ob_lowered(ob_source_entry_of(entry)));
        return found == ranks.end() ? count : found->second;
    });
}

// Now that all names are known. One constant may need that of another entry, so this goes on for as long as
// it finds out more of them. What remains is wrong: gives the entries that have it.
WrongEntries declare_again(COB_THIS* ctx, const char16_t* library, const EntryNames& entries) {
    WrongEntries wrong;
    size_t unread = SIZE_MAX;
    size_t before;
    do {
        before = std::exchange(unread, 0);
        wrong = {};
        for (const char16_t* entry : entries) {
            const bool declared = compile_to_the_end(ctx, {library, entry, OB_PASS_DECLARATIONS});
            const size_t unread_lines = ob_compiler(ctx)->unread_lines;
            unread += unread_lines;
            if (!declared)
                wrong.undeclared.insert(name_of(entry));
            if (!declared || unread_lines)
                wrong.all.insert(name_of(entry));
        }
    } while (unread && unread < before);
    return wrong;
}

// Much that is told of other entries only follows from the wrong ones, and much of these from those that
// couldn't be declared.
void forget_consequences(std::vector<OB_COMPILE_ERROR>& errors, const WrongEntries& wrong) {
    const auto follows = [&](const OB_COMPILE_ERROR& error) {
        return !wrong.all.contains(name_of(error.entry.c_str())) || wrong.undeclared.contains(error.unknown);
    };
    if (!std::ranges::all_of(errors, follows))
        std::erase_if(errors, follows);
}

} // namespace

bool ob_compile_sources(COB_THIS* ctx, const char16_t* library, std::span<const OB_ENTRY_SOURCE> sources) {
    ob_cm_free_error_list(ctx);
    if (!ob_cm_bind_compiler_error(ctx))
        return false;
    // The library may be there already, and one that can't be made fails the first import.
    std::ignore = shr_lib_create(library, nullptr);
    EntryNames entries;
    for (const OB_ENTRY_SOURCE& source : sources) {
        if (ob_import_source(ctx, library, source.entry.c_str(), source.text) != OB_ERROR_NONE) {
            ob_tell_compiler(ctx, OB_CM_SOURCE_UNUSABLE, library);
            return false;
        }
        entries.push_back(source.entry.c_str());
    }
    ob_clear_unlocked_groups(ctx);

    entries = declare_all(ctx, library, std::move(entries));
    WrongEntries wrong;
    if (entries.size() > 1) {
        put_ancestors_first(ctx, library, &entries);
        wrong = declare_again(ctx, library, entries);
    }
    ob_cm_free_error_list(ctx); // the last pass finds them again
    bool compiled = true;
    for (const char16_t* entry : entries)
        compiled &= compile_to_the_end(ctx, {library, entry, OB_PASS_ALL, true});
    ob_free_link_error_list(ctx); // what wasn't found while its entry was being compiled: the link looks anew
    if (!compiled)
        forget_consequences(ob_compiler(ctx)->errors, wrong);
    return compiled;
}

// --- One entry ---------------------------------------------------------------------------------------------

OB_COMPILE_RESULT ob_compile_lib_entry(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                       bool with_sources) {
    return ob_compile_entry(ctx, {library, entry, OB_PASS_ALL, with_sources});
}

OB_COMPILE_RESULT ob_compile_lib_typedefs(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                          bool new_time) {
    return ob_compile_entry(ctx, {library, entry, OB_PASS_DECLARATIONS, false, new_time});
}

OB_COMPILE_RESULT ob_compile_lib_scripts(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    return ob_compile_entry(ctx, {library, entry, OB_PASS_SCRIPTS, true});
}

OB_COMPILE_RESULT ob_compile_lib_entry_3_pass(COB_THIS* ctx, const char16_t* library, const char16_t* entry) {
    for (uint32_t round = 0; round < 2; ++round) {
        if (ob_compile_lib_typedefs(ctx, library, entry, false) == OB_COMPILE_FAILED)
            ob_cm_free_error_list(ctx);
    }
    return compile_to_the_end(ctx, {library, entry, OB_PASS_ALL, true}) ? OB_COMPILE_DONE : OB_COMPILE_FAILED;
}

std::optional<std::u16string> ob_apply_source_edits(std::u16string text,
                                                    std::span<const OB_SOURCE_BLOCK> blocks,
                                                    std::vector<OB_SOURCE_EDIT> edits) {
    std::ranges::stable_sort(edits, {},
                             [](const OB_SOURCE_EDIT& edit) { return std::pair(edit.block, edit.offset); });
    size_t untouched = text.size();
    for (const OB_SOURCE_EDIT& edit : edits | std::views::reverse) {
        if (edit.block >= blocks.size())
            return std::nullopt;
        const size_t position = size_t{blocks[edit.block].start} + edit.offset;
        if (position + edit.old_text.size() > untouched)
            return std::nullopt;
        text.replace(position, edit.old_text.size(), edit.new_text);
        untouched = position;
    }
    return text;
}
