#include "groups/building/obresource.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/objapi.h"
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

// The fields that name files.
constexpr struct {
    uint16_t system_class; // OB_NO_CLASS: all that have such a field
    const char16_t* name;
} FILE_FIELDS[] = {
    {classes::window, u"icon"},
    {classes::rowboard, u"icon"},
    {classes::picture, u"picturename"},
    {classes::picturebutton, u"picturename"},
    {classes::picturebutton, u"disabledname"},
    {OB_NO_CLASS, u"pointer"},
    {OB_NO_CLASS, u"dragicon"},
};

// False when the set has it already.
bool add_resource(const COB_THIS* ctx, std::u16string name) {
    return ctx->build_names->add(std::move(name));
}

std::u16string_view application_folder(const COB_THIS* ctx) {
    return shr_folder_of(ctx->appl_lib ? ctx->appl_lib : u"");
}

// What goes wrong meanwhile is a build error, and no matter for a message box.
template <class Work>
bool without_run_time_errors(COB_THIS* ctx, const OB_GROUP* from, Work work) {
    const uint32_t outer = std::exchange(ctx->errors_to_caller, 1);
    const bool done = work();
    ctx->errors_to_caller = outer;
    RT_ERROR_STRUCT error;
    return rt_take_pending_error(ctx, &error)
               ? ob_fail_build(ctx, OB_BUILD_OWN_TEXT, error.text.c_str(), from)
               : done;
}

// --- Windows and controls ----------------------------------------------------------------------------------

// Looks at an instance and all the controls in it.
class Inspection {
public:
    Inspection(COB_THIS* ctx, const OB_GROUP* from, OB_REPORT* report)
        : ctx_(ctx), from_(from), report_(report) {}

    bool check(OB_OBJECT* instance) {
        if (!instance || !seen_.insert(instance).second)
            return true;
        OB_GROUP* group;
        const uint16_t handle = ob_get_obinst_class(ctx_, instance, &group);
        const Control control = {instance, ob_get_ancestor_system_class(ctx_, &group, handle)};

        bool found = true;
        if (control.system_class == classes::rowboard || control.system_class == classes::datastore)
            found &= ob_include_rowboard(ctx_, text(control, u"dataobject").c_str(), from_, report_);
        for (const auto& field : FILE_FIELDS) {
            if (field.system_class == control.system_class || field.system_class == OB_NO_CLASS)
                found &= check_file(text(control, field.name));
        }
        for (OB_OBJECT* child : children(control))
            found &= check(child);
        return found;
    }

private:
    struct Control {
        OB_OBJECT* instance;
        uint16_t system_class;
    };

    uint32_t field_number(const Control& control, const char16_t* name) const {
        OB_GROUP* group = ctx_->sys_group;
        uint16_t handle = control.system_class;
        OB_FIELD_REFERENCE field;
        return ob_type_field_ref(ctx_, &group, &handle, name, group, handle, &field);
    }

    std::u16string text(const Control& control, const char16_t* name) const {
        const uint32_t field = field_number(control, name);
        const void* text = field == OB_NO_ID ? nullptr : ob_get_ptr_field(ctx_, control.instance, field);
        return text ? static_cast<const char16_t*>(text) : u"";
    }

    std::vector<OB_OBJECT*> children(const Control& control) const {
        const uint32_t field = field_number(control, u"control");
        uint32_t count = 0;
        OB_NARRAY* array =
            field == OB_NO_ID ? nullptr : ob_get_array_field(ctx_, control.instance, field, &count);
        std::vector<OB_OBJECT*> children;
        for (uint32_t item = 1; item <= count; ++item)
            children.push_back(ob_array_item(ctx_, array, item)->instance);
        return children;
    }

    bool check_file(const std::u16string& name) const {
        if (name.empty() || name.ends_with(u'!')) // one of the system's own
            return true;
        if (!shr_find_resource(name, application_folder(ctx_)))
            return ob_fail_build(ctx_, errors::unresolved_resource, name.c_str(), from_);
        add_resource(ctx_, name);
        return true;
    }

    COB_THIS* const ctx_;
    const OB_GROUP* const from_;
    OB_REPORT* const report_;
    std::set<const OB_OBJECT*> seen_;
};

// --- Rowboard objects --------------------------------------------------------------------------------------

// The first library of the application that has the entry. What the engine's own has under that name is for
// the engine alone.
const OB_LIBRARY* library_with(COB_THIS* ctx, const std::u16string& entry) {
    const auto is_other = [](COB_THIS*, const char16_t*, const char16_t* present, void* wanted) {
        return !shr_names_equal(present, *static_cast<const std::u16string*>(wanted));
    };
    for (OB_LIBRARY* library : ob_libraries_of(ctx->lib_list)) {
        if (library->kind != OB_LIBRARY_ENGINE &&
            !ob_for_each_lib_entry(ctx, library, is_other, const_cast<std::u16string*>(&entry)))
            return library;
    }
    return nullptr;
}

bool link_function(COB_THIS* ctx, const char16_t* name, const OB_GROUP* from) {
    uint16_t group;
    const OB_CLASS_KEY function = ob_global_reference_of_class(ctx, name, &group, classes::function_object);
    return ob_key_type(function) != OB_NO_CLASS ? ob_link_further(ctx, group)
                                                : ob_fail_build(ctx, errors::unresolved_rowboard, name, from);
}

bool include_uses(COB_THIS* ctx, const char16_t* library, const char16_t* rowboard, const OB_GROUP* from) {
    std::vector<std::u16string> uses;
    bool found =
        without_run_time_errors(ctx, from, [&] { return FN_RowboardUses(ctx, library, rowboard, &uses); });
    for (const std::u16string& used : uses) {
        const std::u16string name(ob_object_name_of(used));
        if (shr_names_equal(ob_extension_of(used), u".fun"))
            found &= link_function(ctx, name.c_str(), from);
        else if (shr_names_equal(ob_extension_of(used), u".rbo"))
            found &= ob_include_rowboard(ctx, name.c_str(), from, nullptr);
        else
            add_resource(ctx, used);
    }
    return found;
}

} // namespace

ResourceSet::ResourceSet(COB_THIS* ctx) : ctx_(ctx) {
    ctx->build_names = this;
}

ResourceSet::~ResourceSet() {
    ctx_->build_names = nullptr;
}

bool ResourceSet::store(const char16_t* library) const {
    std::u16string lines;
    for (const std::u16string& name : names_)
        lines += name + u"\r\n";
    return ob_store_resources(ctx_, library, lines);
}

bool ob_store_resources(COB_THIS* ctx, const char16_t* library, std::u16string_view lines) {
    const auto missing = shr_lib_store_resources(library, lines, application_folder(ctx));
    return !missing || ob_fail_build(ctx, errors::unresolved_resource, missing->c_str());
}

bool ob_may_have_controls(std::u16string_view entry) {
    return ob_kind_of(entry) == u'u' || ob_kind_of(entry) == u'w';
}

bool ob_collect_linked_resources(COB_THIS* ctx) {
    bool found = true;
    for (uint32_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        if (!slot->linked || slot->ships_whole || !ob_may_have_controls(slot->entry_name))
            continue;
        ctx->last_error = OB_ERROR_NONE;
        OB_GROUP* group = ob_group_data(ctx, id);
        if (!group || !ob_collect_class_resources(ctx, group, nullptr)) {
            found = false;
            ctx->stop = 0;
        }
        ob_clear_unlocked_groups(ctx);
    }
    return found;
}

// Classes that can't name anything aren't created, so that their scripts don't run in a build.
bool ob_collect_class_resources(COB_THIS* ctx, OB_GROUP* group, OB_REPORT* report) {
    const uint16_t handle = ob_type_reference(ctx, group, group->name_text());
    const auto descends_from = [&](uint16_t system_class) {
        return ob_is_an_ancestor(ctx, group, handle, ctx->sys_group, system_class, nullptr);
    };
    if (!descends_from(classes::graphicobject) && !descends_from(classes::datastore))
        return handle != OB_NO_CLASS;

    OB_OBJECT* instance = nullptr;
    bool found = without_run_time_errors(ctx, group, [&] {
        if (OB_OBJECT_LOCAL::create(ctx, group, handle, nullptr, &instance) < 0)
            return false;
        ob_insert_instance_ref(ctx, instance, &instance);
        return true;
    });
    found = found && Inspection(ctx, group, report).check(instance);
    found &=
        without_run_time_errors(ctx, group, [&] { return !instance || ob_destroy_rtinst(ctx, instance); });
    ob_clear_instance_ref_no_del(ctx, &instance);
    return found;
}

bool ob_include_rowboard(COB_THIS* ctx, const char16_t* name, const OB_GROUP* from, OB_REPORT* report) {
    if (!*name)
        return true;
    const std::u16string entry = std::u16string(name) + u".rbo";
    const OB_LIBRARY* library = library_with(ctx, entry);
    if (!library)
        return ob_fail_build(ctx, errors::unresolved_rowboard, name, from);
    if (ctx->mode == OB_MODE_REPORT_APPLICATION || ctx->mode == OB_MODE_REPORT_OBJECT) {
        ob_add_to_report(ctx, report, library->name, entry);
        return true;
    }
    if (ob_ships_whole(ctx, library) || !add_resource(ctx, shr_format(u"%s(%s)", library->name, name)))
        return true;
    return include_uses(ctx, library->name, name, from);
}
