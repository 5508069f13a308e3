// The system class `tracetree`, and those of its nodes. Their times are time stamps in seconds, not
// durations.
#include "activity/analysis/obactivitytree.h"
#include "activity/scripts/fnactivitymodel.h"
#include "numbers/classes.h"

// No system class declares it, but hosts can bind it.
KX_API uint32_t trTree_DeleteModel(COB_THIS* ctx, uint32_t);

namespace {

using Entry = ActivityTreeEntry;

// Takes a lambda or a named function that gets one value out of the entry, so node classes with
// the same property can share a function.
uint32_t read(COB_THIS* ctx, const auto& part) {
    return fn_read_level_object<Entry>(ctx, part);
}

// Nodes with a single time, such as lines, user entries and errors, use this one alone.
ShrDecimal enter_time(const Entry& entry) {
    return entry.tree.seconds(entry.record.time);
}
// The end is kept in the entry itself, beside the record; the start comes out of the record.
ShrDecimal exit_time(const Entry& entry) {
    return entry.tree.seconds(entry.exit_time);
}
// The lookup needs both the type and the routine of the record. Its result carries the signature
// together with the event flag, and treeRoutine_GetName and treeRoutine_GetIsEvent each take one
// of them.
ActivityRoutineName routine_name(const Entry& entry) {
    return entry.tree.names().routineName(entry.record.type(), entry.record.routine());
}
uint32_t object_id(const Entry& entry) {
    return entry.record.object();
}
FnText message(const Entry& entry) {
    return entry.record.text;
}
// What the value means depends on the kind of record: here it is a user entry's argument or an
// error's severity, while treeESQL_GetName reads it as a statement and treeLine_GetLineNumber as a
// line. The cast makes it signed, so 0xFFFFFFFF reads as -1.
int32_t number(const Entry& entry) {
    return static_cast<int32_t>(entry.record.value());
}

} // namespace

uint32_t trTree_GetNumberOfActivities(COB_THIS* ctx, uint32_t) {
    // The count is taken from the header of the trace file and not from the entries, and
    // fn_built_model isn't asked, unlike in treeComposite_EntryList.
    return fn_read_level_object<ActivityTree>(
        ctx, [](ActivityTree& tree) { return static_cast<int32_t>(tree.file().header().activity_count); });
}

// The same function serves the tree and its nodes, so it has to find out what the running instance
// stands for. A built tree yields its top level, an entry its children.
uint32_t treeComposite_EntryList(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnRef list) {
        if (ActivityTree* tree = fn_built_model<ActivityTree>(ctx))
            return fn_assign_list<classes::tracetreenode>(ctx, list, *tree, tree->topLevel());
        // A tree that isn't built fails the test above and comes here too. For an entry, its own
        // tree is the model that supplies the instances.
        if (Entry* entry = ob_this_level_object<Entry>(ctx))
            return fn_assign_list<classes::tracetreenode>(ctx, list, entry->tree, entry->children);
        // The variable keeps its old content here, since only fn_assign_list sets it.
        return ActivityResult::modelnotexistserror;
    });
}

uint32_t treeNode_GetParentNode(COB_THIS* ctx, uint32_t) {
    const Entry* entry = ob_this_level_object<Entry>(ctx);
    OB_OBJECT* parent = entry ? entry->tree.instanceOf(ctx, entry->parent) : nullptr;
    // The last argument marks the result as null, which covers a missing entry as well as a
    // missing parent instance.
    return fn_return(ctx, FnObject<classes::korvobject>{parent}, !parent);
}

// clang-format off
KX_PASS_ON(trTree_SetTraceFileName,        fn_set_activity_file_name<ActivityTree>(ctx))
KX_PASS_ON(trTree_BuildModel,              fn_return(ctx, fn_build_model(ctx, count).value))
KX_PASS_ON(trTree_DestroyModel,            fn_destroy_model(ctx))
KX_PASS_ON(trTree_DeleteModel,             fn_delete_model(ctx))
KX_PASS_ON(trTree_GetTraceFileName,        fn_model_file_name(ctx))
KX_PASS_ON(trTree_GetTraceApplicationName, fn_model_application_name(ctx))
KX_PASS_ON(trTree_GetCollectionTime,       fn_model_collection_time(ctx))

KX_PASS_ON(treeNode_GetActivityType,       read(ctx, [](Entry& e) { return static_cast<int16_t>(e.record.kind); }))

KX_PASS_ON(treeRoutine_GetName,            read(ctx, [](Entry& e) { return routine_name(e).signature; }))
KX_PASS_ON(treeRoutine_GetIsEvent,         read(ctx, [](Entry& e) { return routine_name(e).is_event; }))
KX_PASS_ON(treeRoutine_GetClassName,       read(ctx, [](Entry& e) { return e.tree.names().routineClassName(e.record.type()); }))
KX_PASS_ON(treeRoutine_GetLibraryName,     read(ctx, [](Entry& e) { return e.tree.names().libraryName(e.record.type()); }))
KX_PASS_ON(treeRoutine_GetObjectId,        read(ctx, object_id))
KX_PASS_ON(treeRoutine_GetEnterTimerValue, read(ctx, enter_time))
KX_PASS_ON(treeRoutine_GetExitTimerValue,  read(ctx, exit_time))

KX_PASS_ON(treeObject_GetClassName,        read(ctx, [](Entry& e) { return e.tree.names().qualifiedClassName(e.record.type()); }))
KX_PASS_ON(treeObject_GetIsCreate,         read(ctx, [](Entry& e) { return uint32_t{e.record.kind == OB_ACTIVITY_CREATE}; }))
KX_PASS_ON(treeObject_GetObjectId,         read(ctx, object_id))
KX_PASS_ON(treeObject_GetEnterTimerValue,  read(ctx, enter_time))
KX_PASS_ON(treeObject_GetExitTimerValue,   read(ctx, exit_time))

KX_PASS_ON(treeGC_GetEnterTimerValue,      read(ctx, enter_time))
KX_PASS_ON(treeGC_GetExitTimerValue,       read(ctx, exit_time))

KX_PASS_ON(treeESQL_GetName,               read(ctx, [](Entry& e) { return ob_activity_statement_name(e.record.value()); }))
KX_PASS_ON(treeESQL_GetEnterTimerValue,    read(ctx, enter_time))
KX_PASS_ON(treeESQL_GetExitTimerValue,     read(ctx, exit_time))

KX_PASS_ON(treeLine_GetLineNumber,         read(ctx, [](Entry& e) { return e.record.value(); }))
KX_PASS_ON(treeLine_GetTimerValue,         read(ctx, enter_time))

KX_PASS_ON(treeUser_GetMessage,            read(ctx, message))
KX_PASS_ON(treeUser_GetArgument,           read(ctx, number))
KX_PASS_ON(treeUser_GetTimerValue,         read(ctx, enter_time))

KX_PASS_ON(treeError_GetMessage,           read(ctx, message))
KX_PASS_ON(treeError_GetSeverity,          read(ctx, number))
KX_PASS_ON(treeError_GetTimerValue,        read(ctx, enter_time))
// clang-format on
