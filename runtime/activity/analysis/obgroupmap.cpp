#include "activity/analysis/obgroupmap.h"

#include "classes/queries/obvarinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "core/context/obowned.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "native/reflection/kxtypedef.h"
#include "native/values/kxiruntime.h"
#include "numbers/classes.h"
#include "shr/files/shr_file.h"
#include "shr/files/shr_library.h"

#include <filesystem>

namespace {

using Text = std::u16string;

bool is_file(const Text& name) {
    std::error_code missing;
    return std::filesystem::is_regular_file(shr_native_path(name), missing);
}

std::optional<Text> find_library(const Text& recorded, const Text& activity_name) {
    if (is_file(recorded))
        return recorded;
    const Text beside = Text(shr_folder_of(activity_name)).append(shr_file_name_of(recorded));
    return is_file(beside) ? std::optional(beside) : std::nullopt;
}

Text describe_argument(COB_THIS* ctx, OB_GROUP* group, const OB_ARGUMENT& argument) {
    if (argument.passing() == OB_VARIABLE_LIST)
        return u"...";
    Text text = argument.passing() == OB_BY_REFERENCE ? u"Ref "
                : argument.passing() == OB_READ_ONLY  ? u"ReadOnly "
                                                      : u"";
    text += ot_get_class_name(ctx, group, argument.type);
    if (argument.is_array()) {
        if (const auto bounds = ob_own(ctx, ob_format_arraydef(ctx, ob_argument_array(group, &argument))))
            text += bounds.get();
    }
    return text;
}

Text describe_routine(COB_THIS* ctx, OB_GROUP* group, const OB_PROTOTYPE& prototype) {
    Text text = Text(ob_proto_name(group, &prototype) + prototype.is_event()) + u'(';
    const OB_ARGUMENT* arguments = ob_proto_arguments(group, &prototype);
    for (uint32_t position = 0; arguments && position < prototype.argument_count(); ++position)
        text += (position ? u", " : u"") + describe_argument(ctx, group, arguments[position]);
    text += u')';
    if (prototype.return_type != OB_VOID)
        text.append(u" ").append(ot_get_class_name(ctx, group, prototype.return_type));
    return text;
}

} // namespace

std::unique_ptr<ActivityGroupMap> ActivityGroupMap::create(COB_THIS* owner, const ActivityFile& file) {
    KXLibraryList libraries;
    for (const ActivityLibraryEntry& recorded : file.tables().libraries) {
        std::optional<Text> path = find_library(recorded, file.name());
        if (!path)
            return nullptr;
        libraries.push_back(std::move(*path));
    }
    COB_THIS* runtime = ob_create_typeinfo_runtime(owner, libraries, u"Profiling Model");
    if (!runtime)
        return nullptr;
    std::unique_ptr<ActivityGroupMap> map(new ActivityGroupMap(runtime));
    for (const ActivityGroupEntry& group : file.tables().groups)
        map->groups_[group.id] = {group.name};
    map->groups_.erase(OB_NO_GROUP);
    return map;
}

ActivityGroupMap::~ActivityGroupMap() {
    kxi_destroy_runtime(runtime_);
}

uint16_t ActivityGroupMap::ActivityGroupMapGroup::GetGroupId(COB_THIS* runtime) {
    if (id)
        return *id;
    if (name == u"_typedef.grp")
        return id.emplace(runtime->sys_group_id);
    const char16_t* library = ob_first_library_with(runtime, name.c_str());
    const OB_GROUP* group =
        library ? ob_group_load_by_name(runtime, library, name.c_str(), OB_LOCK_NONE, false) : nullptr;
    if (!group) {
        kx_log(runtime, OB_LOG_ERRORS, u"TraceGroupMapGroup::GetGroupId, Could not %s group '%s'\n",
               library ? u"load" : u"find", name.c_str());
    }
    return id.emplace(group ? group->id : OB_NO_GROUP);
}

OB_GROUP* ActivityGroupMap::group_of(OB_CLASS_KEY type) {
    const auto listed = groups_.find(ob_key_group(type));
    if (listed == groups_.end() || !ob_names_class(ob_key_type(type)))
        return nullptr;
    return ob_group_data(runtime_, listed->second.GetGroupId(runtime_));
}

Text ActivityGroupMap::libraryName(OB_CLASS_KEY type) {
    const OB_GROUP* group = group_of(type);
    const OB_LIBRARY* library =
        group && group != runtime_->sys_group ? ob_group_slot(runtime_, group->id)->library : nullptr;
    return library && library->kind != OB_LIBRARY_ENGINE ? library->name : u"";
}

Text ActivityGroupMap::qualifiedClassName(OB_CLASS_KEY type) {
    OB_GROUP* group = group_of(type);
    return group ? kx_qualified_class_name(runtime_, {group, ob_key_type(type)}) : u"";
}

Text ActivityGroupMap::routineClassName(OB_CLASS_KEY type) {
    return ob_key_type(type) == classes::systemfunctions ? u"" : qualifiedClassName(type);
}

ActivityRoutineName ActivityGroupMap::routineName(OB_CLASS_KEY type, uint16_t vtable_id) {
    OB_GROUP* group = group_of(type);
    uint16_t handle = ob_key_type(type);
    const OB_PROTO_ENTRY* entry = group ? ob_get_prototype(runtime_, &group, &handle, vtable_id) : nullptr;
    if (!entry)
        return {};
    return {describe_routine(runtime_, group, *entry->prototype), entry->prototype->is_event()};
}
