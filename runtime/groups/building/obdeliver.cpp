#include "groups/building/obdeliver.h"

#include "core/context/obentryname.h"
#include "groups/building/obcompiler.h"
#include "groups/building/obresource.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obgroupops.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "shr/files/shr_build.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <ranges>
#include <tuple>

namespace {

using Entries = std::vector<std::u16string>;
using OpenLibrary = std::unique_ptr<ShrLibrary, decltype(&shr_lib_close)>;

OpenLibrary open_for_reading(const char16_t* path) {
    return {path ? shr_lib_open(path, ShrLibMode::Read) : nullptr, shr_lib_close};
}

// Nothing when the library can't be read.
std::optional<Entries> entries_of(const char16_t* path, const char16_t* pattern) {
    const auto add = [](const ShrLibEntry& entry, void* entries) {
        static_cast<Entries*>(entries)->push_back(entry.name);
        return true;
    };
    Entries entries;
    const OpenLibrary library = open_for_reading(path);
    if (!library || shr_lib_enumerate(library.get(), pattern, add, &entries) != 0)
        return std::nullopt;
    return entries;
}

// --- Copying entries ---------------------------------------------------------------------------------------

// Pipelines and queries have nothing but a source.
bool is_delivered(std::u16string_view entry) {
    return ob_extension_begins(entry, u".sr") ? shr_names_equal(ob_extension_of(entry), u".srp") ||
                                                    shr_names_equal(ob_extension_of(entry), u".srq")
                                              : !ob_extension_begins(entry, u".pr");
}

void note_duplicate(std::u16string* text, const std::u16string& entry, const char16_t* library) {
    constexpr size_t MAX_LENGTH = 4094;
    if (text->empty())
        *text = kx_message(errors::duplicate_objects);
    const std::u16string line = entry + u" (" + library + u")\r\n";
    if (text->size() + line.size() <= MAX_LENGTH)
        *text += line;
}

bool copy_entries(OB_BUILD_RECORD* build, const Entries& entries, std::u16string* duplicates) {
    const OpenLibrary target = open_for_reading(build->output_file);
    const auto copy = [&](const std::u16string& entry) {
        if (ShrLibEntry present; shr_lib_entry_info(target.get(), entry.c_str(), &present) == 0) {
            if (duplicates)
                note_duplicate(duplicates, entry, build->source_library);
            return true;
        }
        return ob_tell_progress(build, OB_PROGRESS_ENTRY, entry.c_str(), build->source_library) &&
               shr_lib_copy_entry(entry.c_str(), build->source_library, build->output_file) == 0;
    };
    return target && std::ranges::all_of(entries | std::views::filter(is_delivered), copy);
}

// --- Machine code ------------------------------------------------------------------------------------------

bool is_group(std::u16string_view entry) {
    return std::u16string_view(u"afgmuwx").find(ob_kind_of(entry)) != entry.npos ||
           ob_extension_begins(entry, u".st");
}

bool generate_groups(COB_THIS* ctx, OB_BUILD_RECORD* build, const Entries& groups) {
    const BuildMode mode(ctx, OB_MODE_BUILD);
    if (!ob_check_compiler(ctx, build, ob_cm_gen_exe_setup(ctx, build)))
        return false;
    const bool generated = std::ranges::all_of(groups, [&](const std::u16string& entry) {
        const OB_GROUP* group =
            ob_group_load_by_name(ctx, build->source_library, entry.c_str(), OB_LOCK_NONE, false);
        return group && ob_check_compiler(ctx, build, ob_cm_gen_group_code(ctx, build, group->id));
    });
    ob_close_build_output(ctx);
    return ob_check_compiler(ctx, build, ob_cm_gen_finish_up(ctx, build, !generated, 0)) && generated;
}

bool generate_machine_code(COB_THIS* ctx, OB_BUILD_RECORD* build, Entries entries) {
    std::erase_if(entries, std::not_fn(is_group));
    ob_log_build_step(ctx, u"Starting .dll generation");
    build->compiler_output = build->output_file;
    const bool generated = ob_check_entry_points(ctx, entries) && generate_groups(ctx, build, entries);
    ob_log_build_step(ctx, u"Finished .dll generation");
    return generated;
}

// --- Consolidated libraries --------------------------------------------------------------------------------

bool is_named(const char16_t* file) {
    return file && *file;
}

bool needs_link(const OB_DELIVERED_LIBRARY& library) {
    return library.delivery == OB_DELIVER_USED || library.delivery == OB_DELIVER_USED_AND_ROWBOARDS;
}

std::u16string dynamic_name_of(std::u16string_view path) {
    return std::u16string(shr_folder_of(path)).append(ob_object_name_of(shr_file_name_of(path))) + u".kxd";
}

class Consolidation {
public:
    Consolidation(COB_THIS* ctx, const OB_CONSOLIDATION& wanted, std::u16string* duplicates)
        : ctx_(ctx), wanted_(wanted), duplicates_(duplicates) {}

    bool run() {
        if (!all_libraries(&Consolidation::is_usable) || !create_output())
            return false;
        if (all_libraries(&Consolidation::deliver) && deliver_used_objects() && store_listed_resources())
            return true;
        for (const std::u16string& file : made_)
            std::ignore = shr_lib_delete_file(file.c_str());
        return ob_fail_build(ctx_, errors::object_information_not_written);
    }

    Entries dynamic_libraries;

private:
    bool all_libraries(bool (Consolidation::*step)(const OB_DELIVERED_LIBRARY&)) {
        return std::ranges::all_of(wanted_.libraries, std::bind_front(step, this));
    }

    // Making a dynamic library deletes what has its name.
    bool is_usable(const OB_DELIVERED_LIBRARY& library) {
        const std::u16string dynamic = dynamic_name_of(library.path);
        const auto is_overwritten = [&](const OB_DELIVERED_LIBRARY& other) {
            return !shr_is_same_file(other.path, library.path) &&
                   shr_is_same_file(other.path, dynamic.c_str());
        };
        if (library.delivery == OB_DELIVER_APART && std::ranges::any_of(wanted_.libraries, is_overwritten))
            return ob_fail_build(ctx_, OB_BUILD_OWN_TEXT,
                                 (dynamic + u" is a source library and would be overwritten").c_str());
        return shr_lib_exists(library.path);
    }

    bool create_output() {
        const auto is_apart = [](const OB_DELIVERED_LIBRARY& library) {
            return library.delivery == OB_DELIVER_APART;
        };
        if (std::ranges::all_of(wanted_.libraries, is_apart) && !is_named(wanted_.resource_file))
            return true;
        if (!is_named(wanted_.output_file) || shr_lib_create(wanted_.output_file, nullptr) != 0)
            return false;
        made_.push_back(wanted_.output_file);
        return true;
    }

    bool deliver(const OB_DELIVERED_LIBRARY& library) {
        const auto copy_matching = [&](const char16_t* pattern, std::u16string* duplicates = nullptr) {
            const std::optional<Entries> entries = entries_of(library.path, pattern);
            return entries && copy(library.path, *entries, duplicates);
        };
        switch (library.delivery) {
        case OB_DELIVER_APART: return deliver_apart(library.path);
        case OB_DELIVER_USED: return true;
        case OB_DELIVER_USED_AND_ROWBOARDS: return copy_matching(u".*\\.rbo");
        case OB_DELIVER_DATA:
            return copy_matching(u".*\\.rbo") && copy_matching(u".*\\.srp") && copy_matching(u".*\\.srq");
        case OB_DELIVER_ALL: return copy_matching(u".*", duplicates_);
        }
        return false;
    }

    bool copy(const char16_t* library, const Entries& entries, std::u16string* duplicates) const {
        OB_BUILD_RECORD build = {.output_file = wanted_.output_file, .source_library = library};
        return copy_entries(&build, entries, duplicates);
    }

    bool deliver_apart(const char16_t* library) {
        const std::u16string& name = dynamic_libraries.emplace_back(dynamic_name_of(library));
        const auto is_same = [&](const std::u16string& file) {
            return shr_is_same_file(file.c_str(), name.c_str());
        };
        if (std::ranges::any_of(made_, is_same))
            return ob_fail_build(ctx_, OB_BUILD_OWN_TEXT, (name + u" would be made twice").c_str());
        if (!is_same(library)) {
            std::ignore = shr_lib_delete_file(name.c_str());
            made_.push_back(name);
        }
        OB_BUILD_RECORD build = {.output_file = name.c_str(), .source_library = library};
        return ob_create_library(ctx_, &build);
    }

    bool deliver_used_objects() {
        if (std::ranges::none_of(wanted_.libraries, needs_link))
            return true;
        std::vector<OB_BUILD_LIBRARY> records;
        for (const OB_DELIVERED_LIBRARY& library : wanted_.libraries)
            records.push_back({!needs_link(library), library.path});
        const std::unique_ptr<ShrList, decltype(&shr_list_destroy)> list(
            shr_list_create(ctx_->heap, ctx_->session_subpool), shr_list_destroy);
        for (OB_BUILD_LIBRARY& record : records) {
            if (!list || !shr_list_add(list.get(), &record))
                return false;
        }
        release_slots();
        const bool delivered = link_and_copy(list.get());
        release_slots();
        return delivered;
    }

    void release_slots() const {
        const uint32_t application =
            ctx_->appl_name ? ob_is_group_in_memory(ctx_, ctx_->appl_lib, ctx_->appl_name) : OB_NO_GROUP;
        ob_clear_unlocked_groups(ctx_);
        ob_loader_release_slots(ctx_, application, true);
    }

    // Resources come before the copy: Rowboard objects bring functions along.
    bool link_and_copy(const ShrList* libraries) {
        const auto link_object = [this](const char16_t* name) {
            const uint32_t group = ob_group_reference(ctx_, nullptr, name, classes::userobject);
            return group != OB_NO_GROUP ? ob_link_further(ctx_, group)
                                        : ob_fail_build(ctx_, errors::unresolved_variable, name);
        };
        const BuildMode mode(ctx_, OB_MODE_BUILD, libraries);
        const ResourceSet resources(ctx_);
        ob_log_build_step(ctx_, u"Before doing link");
        return ob_link_application(ctx_) != OB_NO_GROUP &&
               std::ranges::all_of(wanted_.objects, link_object) && ob_collect_linked_resources(ctx_) &&
               all_libraries(&Consolidation::copy_linked) && resources.store(wanted_.output_file);
    }

    bool copy_linked(const OB_DELIVERED_LIBRARY& library) {
        Entries entries;
        for (uint32_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, id); ++id) {
            if (slot->linked && id != ctx_->sys_group_id &&
                shr_names_equal(slot->library->name, library.path))
                entries.push_back(slot->entry_name);
        }
        return !needs_link(library) || copy(library.path, entries, duplicates_);
    }

    bool store_listed_resources() const {
        if (!is_named(wanted_.resource_file))
            return true;
        const std::optional<std::u16string> lines = shr_read_text_file(wanted_.resource_file);
        return lines ? ob_store_resources(ctx_, wanted_.output_file, *lines)
                     : ob_fail_build(ctx_, errors::unresolved_resource, wanted_.resource_file);
    }

    COB_THIS* const ctx_;
    const OB_CONSOLIDATION& wanted_;
    std::u16string* const duplicates_;
    Entries made_; // files
};

} // namespace

uint32_t ob_create_library(COB_THIS* ctx, OB_BUILD_RECORD* build) {
    if (!ctx || !build || !build->output_file)
        return 0;
    const LeakReport leaks(ctx);
    if (!ob_tell_progress(build, OB_PROGRESS_START))
        return 0;
    const std::optional<Entries> entries = entries_of(build->source_library, u".*");
    if (!entries)
        return 0;
    // The library may be there already, and one that can't be made fails the copying.
    if (!build->machine_code)
        std::ignore = shr_lib_create(build->output_file, nullptr);
    else if (!generate_machine_code(ctx, build, *entries))
        return 0;
    return copy_entries(build, *entries, nullptr);
}

bool ob_create_consolidated_library(COB_THIS* ctx, const OB_CONSOLIDATION* wanted,
                                    std::vector<std::u16string>* dynamic_libraries,
                                    std::u16string* duplicates) {
    if (duplicates)
        duplicates->clear();
    Consolidation consolidation(ctx, *wanted, duplicates);
    const bool built = consolidation.run();
    if (dynamic_libraries)
        *dynamic_libraries = built ? std::move(consolidation.dynamic_libraries) : Entries();
    return built;
}
