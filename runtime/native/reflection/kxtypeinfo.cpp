#include "native/reflection/kxtypeinfo.h"

#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "engine/loop/rtenvir.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/oblink.h"
#include "groups/storage/obgroupops.h"
#include "h/kxreflect.h"
#include "host/run/fnsession.h"
#include "native/reflection/kxdefinition.h"
#include "native/values/kxiruntime.h"
#include "numbers/classes.h"
#include "numbers/errors.h"

#include <algorithm>

struct KXTypeInformation {
    std::vector<KXSessionRef> sessions; // The context has asked for these.
    // of the context's own classes, by group and handle
    std::unordered_map<uint16_t, std::unordered_map<uint16_t, KXClassRecord>> records;
};

namespace {

KXTypeInformation* find_type_information(const COB_THIS* ctx) {
    return ctx->reflection ? ctx->reflection->type_information.get() : nullptr;
}

KXTypeInformation& type_information(COB_THIS* ctx) {
    if (!find_type_information(ctx))
        kxi_state(ctx).type_information = std::make_shared<KXTypeInformation>();
    return *ctx->reflection->type_information;
}

void choose_default_application(COB_THIS* runtime) {
    constexpr char16_t NAME[] = u"__kx_default_application";
    const uint32_t group = ob_group_reference(runtime, nullptr, NAME, classes::application);
    if (group != OB_NO_GROUP && ob_link_project(runtime, group))
        ob_set_default_appl(runtime, ob_get_group_lib(runtime, group), NAME);
}

COB_THIS* create_reading_runtime(COB_THIS* owner, const KXLibraryList& libraries, const char16_t* label) {
    ShrHeap* heap = shr_heap_create(KXI_HEAP_SIZE_HINT);
    COB_THIS* runtime = heap ? ob_mgr_init(nullptr, heap) : nullptr;
    if (!runtime) {
        shr_heap_destroy(heap);
        return nullptr;
    }
    shr_heap_set_label(heap, label);
    runtime->log = shr_log_share(owner->log);
    ob_set_mode(runtime, OB_MODE_DEPLOYED);
    runtime->flags |= OB_FLAGS_FROM_EXECUTABLE;
    rt_init(runtime);
    runtime->clear_new_data = 0;
    FN_Init(runtime, nullptr, 1);

    std::vector<const char16_t*> names;
    for (const std::u16string& library : libraries)
        names.push_back(library.c_str());
    ob_set_liblist(runtime, names.data(), static_cast<uint32_t>(names.size()), false);
    rt_start_run(runtime);
    runtime->error_policy = RT_ERRORS_TO_CALLER;
    if (ob_share_typedef_group(runtime, owner))
        choose_default_application(runtime);
    return runtime;
}

} // namespace

COB_THIS* ob_create_typeinfo_runtime(COB_THIS* owner, const KXLibraryList& libraries, const char16_t* label) {
    COB_THIS* runtime = nullptr;
    kxi_keeping_binding([&] { runtime = create_reading_runtime(owner, libraries, label); });
    return runtime;
}

// --- Sessions ----------------------------------------------------------------------------------------------

KXSession::KXSession(COB_THIS* owner, COB_THIS* runtime, KXLibraryList libraries)
    : owner_(owner), runtime_(runtime), libraries_(std::move(libraries)), files_(files()) {
    holdLibraries(false);
}

std::vector<ShrLibState> KXSession::files() const {
    std::vector<ShrLibState> files;
    for (const std::u16string& library : libraries_)
        files.push_back(shr_lib_state(library.c_str()));
    return files;
}

// The definitions in use are of one version. While there are none, the names of the libraries mean the files
// that lie there now, for the next question and for the application's own list.
void KXSession::holdLibraries(bool hold) {
    if (!runtime_ || runtime_ == owner_ || hold == std::exchange(holds_libraries_, hold))
        return;
    for (const OB_LIBRARY* library : ob_libraries_of(runtime_->lib_list)) {
        if (library->kind == OB_LIBRARY_LISTED)
            hold ? shr_lib_hold(library->name) : shr_lib_release(library->name);
    }
}

void KXSession::addRef() {
    holdLibraries(true);
    if (users_++ == 0 && runtime_)
        native_session_ = kxi_state(owner_).owner;
}

void KXSession::release() {
    if (--users_ > 0)
        return;
    holdLibraries(is_used());
    native_session_ = nullptr;
}

void KXSession::noteMirrored(KXLocalDef* definition) {
    holdLibraries(true);
    mirrored_.insert(definition);
}

void KXSession::forgetMirrored(KXLocalDef* definition) {
    mirrored_.erase(definition);
    holdLibraries(is_used());
}

// A child runtime locks the groups in its parent's table, hence the session lock.
bool KXSession::lockGroup(uint16_t group) {
    if (!runtime_ || group == OB_NO_GROUP || group == runtime_->sys_group_id)
        return false;
    {
        const SessionLock lock(runtime_);
        if (!ob_is_group_write_locked(runtime_, group) &&
            (locks_.contains(group) || ob_lock_group_readwrite(runtime_, group))) {
            ++locks_[group];
            return true;
        }
    }
    _rt_formatted_error(runtime_, errors::definition_in_use, ob_get_group_name(runtime_, group));
    return false;
}

void KXSession::unlockGroup(uint16_t group) {
    if (!runtime_ || --locks_[group])
        return;
    locks_.erase(group);
    const SessionLock lock(runtime_);
    ob_unlock_group_readlock(runtime_, group);
}

void KXSession::end() {
    while (!mirrored_.empty())
        (*mirrored_.begin())->releaseScriptInstance(owner_);
    while (!locks_.empty())
        unlockGroup(locks_.begin()->first);
    holdLibraries(true); // until the list itself lets go of them
    if (COB_THIS* runtime = std::exchange(runtime_, nullptr); runtime != owner_)
        kxi_destroy_runtime(runtime);
}

KXSessionRef ob_get_typeinfo_session(COB_THIS* ctx, const KXLibraryList& libraries) {
    std::vector<KXSessionRef>& sessions = type_information(ctx).sessions;
    const auto is_over = [](const KXSessionRef& session) {
        return !session->is_current() && !session->is_used();
    };
    for (auto over = std::ranges::find_if(sessions, is_over); over != sessions.end();
         over = std::ranges::find_if(sessions, is_over)) {
        const KXSessionRef ending = *over;
        sessions.erase(over);
        ending->end();
    }
    const auto known = std::ranges::find_if(sessions, [&](const KXSessionRef& session) {
        return session->libraries() == libraries && session->is_current();
    });
    if (known != sessions.end())
        return *known;
    COB_THIS* runtime =
        libraries.empty() ? ctx : ob_create_typeinfo_runtime(ctx, libraries, u"Type Information");
    return runtime ? sessions.emplace_back(std::make_shared<KXSession>(ctx, runtime, libraries)) : nullptr;
}

void ob_free_typeinfo_sessions(COB_THIS* ctx) {
    if (ctx->reflection)
        ctx->reflection->level_objects.clear();
    if (!find_type_information(ctx))
        return;
    const std::shared_ptr<KXTypeInformation> ending = std::move(ctx->reflection->type_information);
    for (const KXSessionRef& session : ending->sessions)
        session->end();
}

// --- The reflection cache ----------------------------------------------------------------------------------

void KXUncache::operator()(KXIUnknown* definition) const {
    kx_definition_of(definition)->leaveCache();
}

KXClassRecord& kx_class_record(COB_THIS* runtime, OB_CLASS_KEY key) {
    return type_information(runtime).records[ob_key_group(key)][ob_key_type(key)];
}

// The classes of a group list each other as nested ones, so none of their records outlasts a change.
void ob_drop_reflection(COB_THIS* ctx, uint16_t group) {
    if (KXTypeInformation* information = find_type_information(ctx))
        information->records.erase(group);
}
