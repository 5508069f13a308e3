#include "groups/building/obexecutable.h"

#include "classes/types/obancest.h"
#include "core/context/obentryname.h"
#include "groups/building/obcompiler.h"
#include "groups/building/obresource.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupio.h"
#include "groups/storage/obgroupops.h"
#include "groups/storage/obsource.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "shr/files/shr_build.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

// Such an entry is a source, and is copied as it is.
bool is_pipeline(std::u16string_view entry) {
    return shr_names_equal(ob_extension_of(entry), u".srp");
}

class ExecutableBuild {
public:
    // With objects it is a launcher.
    ExecutableBuild(COB_THIS* ctx, OB_BUILD_RECORD* build, const ShrList* objects, uint32_t flags)
        : ctx_(ctx), build_(build), objects_(objects), flags_(flags),
          machine_code_(build->machine_code && !objects), draft_(build->output_file) {}

    bool run() {
        log(u"Starting .exe generation");
        if (!objects_ && !ob_tell_progress(build_, OB_PROGRESS_START))
            return false;
        bool built = write_output();
        log(u"Before finishing up");
        if (machine_code_)
            built &= ob_check_compiler(ctx_, build_, ob_cm_gen_finish_up(ctx_, build_, !built, flags_));
        build_->compiler_output = nullptr;
        log(u"Before writing out binaries");
        built = built &&
                ((copy_binaries() && copy_pipelines() && store_icon()) ||
                 fail(errors::object_information_not_written)) &&
                (draft_.complete() || ob_fail_build(ctx_, errors::executable_not_made));
        log(u"Finished .exe generation");
        ob_loader_release_slots(ctx_, application_, false);
        return built;
    }

private:
    struct Shipped {
        uint32_t id;
        std::u16string entry;
        std::u16string library;
    };

    void log(const char16_t* step) const {
        if (!objects_)
            ob_log_build_step(ctx_, step);
    }

    // Always false. A launcher has no messages of its own.
    bool fail(uint32_t message) const { return !objects_ && ob_fail_build(ctx_, message); }

    bool write_output() {
        const BuildMode mode(ctx_, OB_MODE_BUILD, build_->libraries);
        const ResourceSet resources(ctx_, build_->problems);
        const bool written = open_output() && link() &&
                             (write_contents(resources) || fail(errors::object_information_not_written));
        ob_close_build_output(ctx_);
        log(u"Before deleting groups");
        return written;
    }

    bool open_output() {
        if (machine_code_) {
            build_->compiler_output = draft_.path();
            ob_check_compiler(ctx_, build_, ob_cm_gen_exe_setup(ctx_, build_));
        } else if (shr_lib_create_program(draft_.path(), build_->launcher) == 0) {
            ctx_->build_output = shr_lib_open(draft_.path(), ShrLibMode::Update);
        }
        return ctx_->build_output || ob_fail_build(ctx_, errors::executable_not_made);
    }

    // --- What goes in --------------------------------------------------------------------------------------

    // Resources come before the list of groups is taken: Rowboard objects bring functions along.
    bool link() {
        ob_clear_unlocked_groups(ctx_);
        ob_loader_release_slots(ctx_, OB_NO_GROUP, false);
        log(u"Before doing link");
        application_ = ob_link_application(ctx_);
        bool found = application_ != OB_NO_GROUP && link_more_entries() && link_objects();
        log(u"After doing link");
        if (!found && (application_ == OB_NO_GROUP || !build_->problems))
            return false;
        log(u"Before resolving resources");
        found &= ob_collect_linked_resources(ctx_);
        for (const char16_t* file : build_->more_files)
            found &= ob_include_file(ctx_, file);
        if (!found || ctx_->link_error_flag)
            return !build_->problems && fail(errors::object_information_not_written);
        list_groups();
        return true;
    }

    // Goes on after a failure, so that all are told.
    bool link_more_entries() {
        bool linked = true;
        for (const char16_t* entry : build_->more_entries)
            linked &= link_entry(entry);
        return linked;
    }

    bool link_entry(const char16_t* entry) {
        if (shr_names_equal(ob_extension_of(entry), u".rbo"))
            return ob_include_rowboard(ctx_, std::u16string(ob_object_name_of(entry)).c_str());
        if (is_pipeline(entry))
            return true;
        const char16_t* library = ob_first_library_with(ctx_, entry);
        const OB_GROUP* group =
            library ? ob_group_load_by_name(ctx_, library, entry, OB_LOCK_NONE, false) : nullptr;
        return group ? ob_link_further(ctx_, group->id)
                     : ob_fail_build(ctx_, errors::unresolved_variable, entry);
    }

    bool link_objects() {
        for (const ShrListNode* node = objects_ ? objects_->first : nullptr; node; node = node->next) {
            const auto* object = static_cast<const OB_LAUNCHER_OBJECT*>(node->element);
            uint16_t group = OB_NO_GROUP;
            if (object->system_class == classes::window)
                ob_global_reference_in_lib(ctx_, object->name, object->library, &group, classes::window);
            if (group != OB_NO_GROUP && !ob_link_further(ctx_, group))
                return false;
            if (object->system_class == classes::rowboard && !ob_include_rowboard(ctx_, object->name))
                return false;
        }
        return true;
    }

    // An id may have gone to a group that the link only looked at: it keeps its place, without a name.
    void list_groups() {
        for (uint32_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, id); ++id) {
            if (!slot->linked && id != ctx_->sys_group_id)
                continue;
            names_by_id_.resize(id);
            names_by_id_.push_back(slot->entry_name);
            if (id != ctx_->sys_group_id && slot->library->kind != OB_LIBRARY_ENGINE && !slot->ships_whole)
                shipped_.push_back({id, slot->entry_name, slot->library->name});
        }
    }

    // --- Writing -------------------------------------------------------------------------------------------

    bool write_contents(const ResourceSet& resources) {
        const LibraryAside aside(ctx_);
        ctx_->open_lib = ctx_->build_output;
        log(u"Before writing ob.exe");
        if (!write_info())
            return fail(errors::resources_not_extracted);
        log(u"Before writing out all groups");
        const bool written = has_entry_points() &&
                             std::ranges::all_of(shipped_, [this](auto& group) { return write(group); }) &&
                             resources.store(draft_.path());
        log(u"After writing out all groups");
        return written;
    }

    std::vector<std::u16string> dynamic_libraries() const {
        std::vector<std::u16string> names;
        const ShrList* libraries = build_->libraries;
        for (const ShrListNode* node = libraries ? libraries->first : nullptr; node; node = node->next) {
            const auto* library = static_cast<const OB_BUILD_LIBRARY*>(node->element);
            if (library->ships_whole)
                names.emplace_back(ob_object_name_of(shr_file_name_of(library->path)))
                    .append(machine_code_ ? u".dll" : u".kxd");
        }
        return names;
    }

    bool write_info() const {
        const std::u16string stored = ob_store_exe_info(
            {!(ctx_->flags & OB_FLAG_NO_ACTIVITIES), ctx_->appl_name, dynamic_libraries(), names_by_id_});
        if (ob_open_entry_for_write(ctx_, OB_EXE_INFO_ENTRY, nullptr) != OB_ERROR_NONE)
            return false;
        ob_write(ctx_, stored.data(), static_cast<uint32_t>(stored.size() * sizeof(char16_t)));
        return ob_close_entry(ctx_) == OB_ERROR_NONE;
    }

    bool has_entry_points() const {
        std::vector<std::u16string> entries;
        for (const Shipped& group : shipped_)
            entries.push_back(group.entry);
        return !machine_code_ || ob_check_entry_points(ctx_, entries);
    }

    bool write(const Shipped& shipped) const {
        ctx_->last_error = OB_ERROR_NONE;
        OB_GROUP* group = ob_group_data(ctx_, shipped.id);
        if (!group)
            return false;
        if (machine_code_) {
            if (!ob_check_compiler(ctx_, build_, ob_cm_gen_group_code(ctx_, build_, shipped.id)))
                return false;
            ob_group_clear_pcode(ctx_, group);
        }
        ob_restore_resolutions(ctx_, group);
        const bool written =
            ob_tell_progress(build_, OB_PROGRESS_ENTRY, shipped.entry.c_str(), shipped.library.c_str()) &&
            ob_group_write_entry(ctx_, draft_.path(), shipped.id, false, nullptr) == OB_ERROR_NONE;
        ob_remove_group(ctx_, group);
        return written;
    }

    bool copy_binaries() const {
        return std::ranges::all_of(shipped_, [this](const Shipped& group) {
            if (!ob_may_have_controls(group.entry))
                return true;
            const std::u16string binary = std::u16string(ob_object_name_of(group.entry)) + u".bin";
            const int32_t result = shr_lib_copy_entry(binary.c_str(), group.library.c_str(), draft_.path());
            return result == 0 || result == SHR_LIB_NO_ENTRY;
        });
    }

    bool copy_pipelines() const {
        return std::ranges::all_of(build_->more_entries, [this](const char16_t* entry) {
            return !is_pipeline(entry) ||
                   std::ranges::any_of(ob_libraries_of(ctx_->lib_list), [&](const OB_LIBRARY* library) {
                       return shr_lib_copy_entry(entry, library->name, draft_.path()) == 0;
                   });
        });
    }

    bool store_icon() const {
        return build_->icon.empty() ||
               shr_resource_store(draft_.path(), ShrResourceKind::Icon, SHR_APPLICATION_ICON, build_->icon);
    }

    COB_THIS* const ctx_;
    OB_BUILD_RECORD* const build_;
    const ShrList* const objects_;
    const uint32_t flags_;
    const bool machine_code_;
    ShrDraft draft_;
    uint32_t application_ = OB_NO_GROUP;
    std::vector<std::u16string> names_by_id_;
    std::vector<Shipped> shipped_;
};

} // namespace

uint32_t ob_create_executable(COB_THIS* ctx, OB_BUILD_RECORD* build, void*, uint32_t flags) {
    if (!ctx || !build || !build->output_file || !ob_load_appl_group(ctx))
        return 0;
    const LeakReport leaks(ctx);
    return ExecutableBuild(ctx, build, nullptr, flags).run();
}

uint32_t ob_create_launcher(COB_THIS* ctx, OB_BUILD_RECORD* build, const ShrList* objects) {
    return ctx && build && build->output_file && objects && ExecutableBuild(ctx, build, objects, 0).run();
}
