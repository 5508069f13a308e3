/*
 * Gathers the names of the files and Rowboard objects that a build has to carry, by making
 * instances of the classes that may name some and reading their fields.
 * ob_collect_linked_resources hands the linked groups one by one to an Inspection, which passes
 * the names on to include_file and include_rowboard; the latter also follows what a Rowboard uses
 * in turn. Found names go into the context's build_names, so a ResourceSet has to live while any
 * of this runs. What is missing goes through tell, either to the set's problem list or to the link
 * errors. ResourceSet::store comes last and writes the collected names into a library.
 */
#include "groups/building/obresource.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/objapi.h"
#include "core/values/otcells.h"
#include "engine/errors/rterror.h"
#include "groups/building/obbuild.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/reports/obreport.h"
#include "h/rtdb.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "shr/files/shr_build.h"
#include "shr/text/shr_text.h"

#include <utility>

namespace {

// The fields that name files, one each or several. Where a needed one is missing the build fails.
constexpr struct {
    const char16_t* name;
    bool is_needed;
} FILE_FIELDS[] = {
    {u"icon", true},
    {u"pointer", true},
    {u"dragicon", true},
    {u"disabledname", true},
    {u"picturename", false}, // Pictures and picture buttons do need theirs.
    {u"largepicturename", false},
    {u"smallpicturename", false},
    {u"statepicturename", false},
    {u"toolbaritemname", false},
    {u"toolbaritemdownname", false},
    {u"menuimage", false},
    {u"animationname", false},
    {u"picturefilename", false},
    {u"init_pointer", false},
};

// False when the set has it already.
bool add_resource(const COB_THIS* ctx, std::u16string name) {
    // Names are compared as exact text, so two spellings of one file make two entries.
    return ctx->build_names->add(std::move(name));
}

std::u16string_view application_folder(const COB_THIS* ctx) {
    return shr_folder_of(ctx->appl_lib ? ctx->appl_lib : u"");
}

// What goes wrong while `work` runs is no matter for a message box.
template <class Work>
std::optional<RT_ERROR_STRUCT> run_time_error_in(COB_THIS* ctx, Work work) {
    // The policy holds until the return, so the pending error is taken while it is still in force.
    // The struct is read only when there was one.
    const ErrorPolicyScope policy(ctx->error_policy, RT_ERRORS_TO_CALLER);
    work();
    RT_ERROR_STRUCT error;
    return rt_take_pending_error(ctx, &error) ? std::optional(error) : std::nullopt;
}

// --- Problems ----------------------------------------------------------------------------------------------

// Who refers to a resource.
struct Referrer {
    // Declared before entry, whose default reads it. So {group_} gives the group's own entry,
    // {from.group, entry} replaces that with a Rowboard's, and {} leaves null and an empty entry.
    const OB_GROUP* group = nullptr;
    std::u16string entry = group ? group->entry_name : u"";
};

// Whether the build can go on. Callers that don't want problems apart find them among the link errors.
bool tell(COB_THIS* ctx, uint32_t message, const Referrer& from, OB_RESOURCE_PROBLEM problem) {
    if (ctx->build_names->problems) {
        // Inspection::run gives the object that failed as the entry, and that one is kept.
        if (problem.entry.empty())
            problem.entry = from.entry;
        ctx->build_names->problems->push_back(problem);
        return problem.is_warning;
    }
    // A warning must leave the flag as earlier errors have set it, so it is put back to this value
    // and not to zero.
    const uint32_t errors_before = ctx->link_error_flag;
    // A numbered message takes the name alone; the composed text is passed only with
    // OB_BUILD_OWN_TEXT.
    ob_fail_build(ctx, message, message == OB_BUILD_OWN_TEXT ? problem.text.c_str() : problem.name.c_str(),
                  from.group);
    if (problem.is_warning)
        ctx->link_error_flag = errors_before;
    return problem.is_warning;
}

// The kind is only in the text, which a problem list receives. As a link error, a missing function
// or field comes under the same message as a Rowboard, with its name.
bool tell_missing(COB_THIS* ctx, const char16_t* kind, const std::u16string& name, const Referrer& from) {
    return tell(ctx, errors::unresolved_rowboard, from,
                {.name = name, .text = shr_format(u"there is no %s \"%s\"", kind, name.c_str())});
}

bool include_file(COB_THIS* ctx, const std::u16string& name, const Referrer& from,
                  const char16_t* field = u"", bool is_needed = true) {
    if (name.empty() || name.ends_with(u'!')) // one of the system's own
        return true;
    // The search starts from the application's folder, which ob_store_resources also passes on
    // when the names are looked up again for storing.
    if (!shr_find_resource(name, application_folder(ctx)))
        return tell(ctx, errors::unresolved_resource, from,
                    {.field = field,
                     .name = name,
                     .text = shr_format(u"there is no file \"%s\"", name.c_str()),
                     .is_warning = !is_needed});
    // Kept as written, not as the path that was found. A name that is there already does no harm,
    // so the answer isn't used.
    add_resource(ctx, name);
    return true;
}

// --- Rowboard objects --------------------------------------------------------------------------------------

// The first library of the application that has the entry. What the engine's own has under that name is for
// the engine alone.
const OB_LIBRARY* library_with(COB_THIS* ctx, const std::u16string& entry) {
    for (const OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (library->kind != OB_LIBRARY_ENGINE && ob_has_compiled_entry(ctx, library, entry))
            return library;
    }
    return nullptr;
}

bool link_function(COB_THIS* ctx, const std::u16string& name, const Referrer& from) {
    uint16_t group;
    // The group is read only when the key names a class. Finding the function isn't enough: its
    // group has to be linked as well, and that result is the answer.
    const OB_CLASS_KEY function =
        ob_global_reference_of_class(ctx, name.c_str(), &group, classes::function_object);
    return ob_key_type(function) != OB_NO_CLASS ? ob_link_further(ctx, group)
                                                : tell_missing(ctx, u"function", name, from);
}

bool include_rowboard(COB_THIS* ctx, const std::u16string& name, const Referrer& from, OB_REPORT* report) {
    if (name.empty())
        return true;
    const std::u16string entry = name + u".rbo";
    const OB_LIBRARY* library = library_with(ctx, entry);
    if (!library)
        return tell_missing(ctx, u"Rowboard", name, from);
    // A report lists the object and stops there: nothing is added to the set, and what the object
    // uses isn't followed.
    if (ctx->mode == OB_MODE_REPORT_APPLICATION || ctx->mode == OB_MODE_REPORT_OBJECT) {
        ob_add_to_report(ctx, report, library->name, entry);
        return true;
    }
    // The name is added before the uses are read, which ends the recursion: if A uses B and B uses
    // A, the second visit to A finds its name in the set and returns true. A failure of the first
    // visit has already been counted by whoever made it.
    if (ob_ships_whole(ctx, library) ||
        !add_resource(ctx, shr_format(u"%s(%s)", library->name, name.c_str())))
        return true;

    // From here on problems are told of this Rowboard, not of the window or the outer Rowboard
    // that led to it.
    const Referrer rowboard = {from.group, entry};
    std::vector<std::u16string> uses;
    bool found = true;
    const auto error =
        run_time_error_in(ctx, [&] { found = FN_RowboardUses(ctx, library->name, name.c_str(), &uses); });
    // An error raised by the call overrides its answer. The names it had delivered by then are
    // still followed below.
    if (error)
        found = tell(ctx, OB_BUILD_OWN_TEXT, rowboard, {.text = error->text});
    // The results are joined with &=, which doesn't skip the call once found is false, so one
    // build tells of all that is missing. A name with .field is not looked up: being listed is
    // itself the problem. Nested Rowboards need no report, since the report modes have returned
    // above.
    for (const std::u16string& used : uses) {
        const std::u16string object(ob_object_name_of(used));
        if (shr_names_equal(ob_extension_of(used), u".fun"))
            found &= link_function(ctx, object, rowboard);
        else if (shr_names_equal(ob_extension_of(used), u".rbo"))
            found &= include_rowboard(ctx, object, rowboard, nullptr);
        else if (shr_names_equal(ob_extension_of(used), u".field"))
            found &= tell_missing(ctx, u"field", object, rowboard);
        else
            found &= include_file(ctx, used, rowboard);
    }
    return found;
}

// --- Windows, menus and controls ---------------------------------------------------------------------------

// Looks at the classes of a group by making an instance of them, with all that it contains.
class Inspection {
public:
    Inspection(COB_THIS* ctx, OB_GROUP* group, OB_REPORT* report)
        : ctx_(ctx), group_(group), report_(report) {}

    // A class that can't be made at all fails the build. An error in its scripts is a warning, since these
    // may need the application that runs later.
    bool run(uint16_t main_class) {
        const Outcome outcome = check_class(main_class);
        found_ &= outcome.is_made;
        if (outcome.error) {
            // The answer of tell isn't needed: a class that wasn't made has already cleared
            // found_, and for one that was made this is only a warning.
            tell(ctx_, OB_BUILD_OWN_TEXT, {group_},
                 {.entry = outcome.error->object_name,
                  .field = outcome.error->class_name,
                  .name = outcome.error->routine_name,
                  .script_line = static_cast<uint32_t>(outcome.error->line),
                  .text = u"this fails while no application is running: " + outcome.error->text,
                  .is_warning = outcome.is_made});
            check_parts(main_class);
        }
        return found_;
    }

    bool is_visual(uint16_t handle) const { return is_a(handle, classes::graphicobject); }
    bool is_a(uint16_t handle, uint16_t system_class) const {
        return ob_is_an_ancestor(ctx_, group_, handle, ctx_->sys_group, system_class, nullptr);
    }

private:
    struct Control {
        OB_OBJECT* instance;
        uint16_t system_class;
    };

    // The two are independent: an instance can be there although its create event failed, and its
    // fields are then still read.
    struct Outcome {
        bool is_made;
        std::optional<RT_ERROR_STRUCT> error; // the first one of the scripts
    };

    Outcome check_class(uint16_t handle) {
        OB_OBJECT* instance = nullptr;
        const std::optional<RT_ERROR_STRUCT> error = run_time_error_in(ctx_, [&] {
            OB_OBJECT_LOCAL::create(ctx_, group_, handle, nullptr, &instance);
            ob_insert_instance_ref(ctx_, instance, &instance);
        });
        if (!instance)
            return {false, error};
        // Entries of an instance destroyed earlier must go, since a new one may get the same
        // address and would be passed over.
        seen_.clear();
        check(instance);
        // Destroying runs scripts too, so it has its own error scope. It has to come after check,
        // which reads the living instance; its error counts only if creation had none.
        const auto later = run_time_error_in(ctx_, [&] { ob_destroy_rtinst(ctx_, instance); });
        ob_clear_instance_ref_no_del(ctx_, &instance);
        return {true, error ? error : later};
    }

    // A create event that has failed may not have come to all controls.
    void check_parts(uint16_t main_class) {
        const OB_TYPE_DESCRIPT_TABLE& types = *group_->types->types;
        for (uint32_t i = 0; i < types.used; ++i) {
            // The outcome of a part is dropped, because the failure has been told for the main
            // class. Files that its fields name and that are missing still clear found_.
            const uint16_t handle = types.descriptors[i]->decl->handle;
            if (handle != main_class && is_visual(handle))
                check_class(handle);
        }
        ctx_->stop = 0;
    }

    // Instances may refer to each other in a circle; one that is in seen_ is not entered again.
    void check(OB_OBJECT* instance) {
        if (!instance || !seen_.insert(instance).second)
            return;
        OB_GROUP* group;
        const uint16_t handle = ob_get_obinst_class(ctx_, instance, &group);
        // Derived classes are judged by the system class they descend from, so a user's own kind
        // of picture counts as a picture below.
        const Control control = {instance, ob_get_ancestor_system_class(ctx_, &group, handle)};

        if (control.system_class == classes::rowboard || control.system_class == classes::datastore) {
            for (const std::u16string& name : texts(control, u"dataobject"))
                found_ &= include_rowboard(ctx_, name, {group_}, report_);
        }
        // This makes all file fields of such a control needed. A missing picturename has is_needed
        // false in the table, but false || true fails the build for a picture, while for other
        // controls it stays a warning.
        const bool is_picture =
            control.system_class == classes::picture || control.system_class == classes::picturebutton;
        for (const auto& field : FILE_FIELDS) {
            for (const std::u16string& name : texts(control, field.name))
                found_ &= include_file(ctx_, name, {group_}, field.name, field.is_needed || is_picture);
        }
        // Both lists are asked of every instance; a class without one of them yields no cells.
        for (const char16_t* list : {u"control", u"item"}) {
            for (const OBDATA* child : cells(control, list)) {
                if (child && child->is_object())
                    check(child->instance);
            }
        }
    }

    // Those of an array, or the one of a single field; none of a field that the class lacks or computes.
    std::vector<const OBDATA*> cells(const Control& control, const char16_t* name) const {
        // The lookup starts at the system class, so a field that a derived class declares under
        // such a name isn't found. The number is then used on the derived instance, which relies
        // on inherited fields keeping their numbers.
        OB_GROUP* group = ctx_->sys_group;
        uint16_t handle = control.system_class;
        OB_FIELD_REFERENCE field;
        const uint32_t number = ob_type_field_ref(ctx_, &group, &handle, name, group, handle, &field);
        if (number == OB_NO_ID || field.declaration & OB_FIELD_NO_PLACE)
            return {};
        if (!field.array)
            return {ob_get_field_data(ctx_, control.instance, number)};
        uint32_t count = 0;
        OB_NARRAY* array = ob_get_array_field(ctx_, control.instance, number, &count);
        std::vector<const OBDATA*> items;
        // Array items count from 1: a count of 3 reads items 1, 2 and 3, and 0 reads none.
        for (uint32_t item = 1; item <= count; ++item)
            items.push_back(ob_array_item(ctx_, array, item));
        return items;
    }

    std::vector<std::u16string> texts(const Control& control, const char16_t* name) const {
        std::vector<std::u16string> texts;
        for (const OBDATA* cell : cells(control, name)) {
            // A null cell or one of another type becomes an empty text, which include_file and
            // include_rowboard take as nothing to find.
            const void* text =
                cell && cell->type == OB_STRING && !cell->is_null() ? ot_node_data(ctx_, cell) : nullptr;
            texts.emplace_back(text ? static_cast<const char16_t*>(text) : u"");
        }
        return texts;
    }

    COB_THIS* const ctx_;
    OB_GROUP* const group_;
    OB_REPORT* const report_;
    std::set<const OB_OBJECT*> seen_;
    // Shared by the main class and its parts; once false it stays so.
    bool found_ = true;
};

} // namespace

ResourceSet::ResourceSet(COB_THIS* ctx, std::vector<OB_RESOURCE_PROBLEM>* wanted_problems)
    : problems(wanted_problems), ctx_(ctx) {
    ctx->build_names = this;
}

ResourceSet::~ResourceSet() {
    // Sets don't nest: the context is left with none, not with an earlier one.
    ctx_->build_names = nullptr;
}

bool ResourceSet::store(const char16_t* library) const {
    std::u16string lines;
    // Each name ends its line, the last one too: a.bmp and b.ico give "a.bmp\r\nb.ico\r\n".
    for (const std::u16string& name : names_)
        lines += name + u"\r\n";
    return ob_store_resources(ctx_, library, lines);
}

bool ob_store_resources(COB_THIS* ctx, const char16_t* library, std::u16string_view lines) {
    const auto missing = shr_lib_store_resources(library, lines, application_folder(ctx));
    // This goes to ob_fail_build directly, so it doesn't land in a problem list even where the set
    // has one.
    return !missing || ob_fail_build(ctx, errors::unresolved_resource, missing->c_str());
}

bool ob_may_have_controls(std::u16string_view entry) {
    return ob_kind_of(entry) == u'u' || ob_kind_of(entry) == u'w';
}

bool ob_collect_linked_resources(COB_THIS* ctx) {
    bool found = true;
    for (uint32_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        if (!slot->linked || slot->ships_whole ||
            (!ob_may_have_controls(slot->entry_name) && ob_kind_of(slot->entry_name) != u'm'))
            continue;
        // Cleared for each group, so that an error from the one before isn't taken for its own.
        ctx->last_error = OB_ERROR_NONE;
        OB_GROUP* group = ob_group_data(ctx, id);
        if (!group || !ob_collect_class_resources(ctx, group, nullptr)) {
            // One failure doesn't end the loop. The stop flag is cleared so that the next groups
            // can still be inspected.
            found = false;
            ctx->stop = 0;
        }
        // The group may be gone after this and must not be used any more.
        ob_clear_unlocked_groups(ctx);
    }
    return found;
}

// Classes that can't name anything aren't created, so that their scripts don't run in a build.
bool ob_collect_class_resources(COB_THIS* ctx, OB_GROUP* group, OB_REPORT* report) {
    // A class that is neither visual nor a datastore counts as found without an instance, provided
    // that the group has a class of its own name.
    const uint16_t handle = ob_type_reference(ctx, group, group->name_text());
    Inspection inspection(ctx, group, report);
    return inspection.is_visual(handle) || inspection.is_a(handle, classes::datastore)
               ? inspection.run(handle)
               : handle != OB_NO_CLASS;
}

bool ob_include_file(COB_THIS* ctx, const char16_t* name) {
    return include_file(ctx, name, {});
}

bool ob_include_rowboard(COB_THIS* ctx, const char16_t* name) {
    return include_rowboard(ctx, name, {}, nullptr);
}
