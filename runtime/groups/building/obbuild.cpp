/*
 * Holds the parts that builds share: a session to work in, the reporting of errors and progress,
 * the linking of the application, and two guards for a scope. A session is a context with its own
 * log and heap, which must outlive it. Failed checks report their message through ob_fail_build()
 * and come back as false, so a caller can stop at once. The guards change or note something when
 * made and settle it when destroyed.
 */
#include "groups/building/obbuild.h"

#include "classes/types/obancest.h"
#include "core/context/obcontext.h"
#include "engine/loop/rtenvir.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/oblink.h"
#include "groups/loading/obprepare.h"
#include "groups/storage/obgroupops.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "os/os_thread.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <map>
#include <utility>

COB_THIS* ob_open_build_session() {
    ShrLog* log = shr_log_create();
    ShrHeap* heap = shr_heap_create(0);
    COB_THIS* ctx = heap ? ob_mgr_init(log, heap) : nullptr;
    // The context counts as open only with its typedef group. Otherwise all is undone in reverse
    // order, the context before the heap and log it was made with.
    if (ctx && ob_open_typedef_group(rt_init(ctx), u"kxvm126.dll", u"_typedef.grp", 0))
        return ctx;
    if (ctx)
        ob_mgr_terminate(ctx);
    shr_heap_destroy(heap);
    shr_log_destroy(log);
    return nullptr;
}

void ob_close_build_session(COB_THIS* ctx) {
    // Both are taken out first, since the context cannot be read once it is terminated.
    ShrLog* log = ctx->log;
    ShrHeap* heap = ctx->heap;
    ob_mgr_terminate(ctx);
    shr_heap_destroy(heap);
    shr_log_destroy(log);
}

// --- Messages ----------------------------------------------------------------------------------------------

bool ob_fail_build(COB_THIS* ctx, uint32_t message, const char16_t* argument, const OB_GROUP* from) {
    ob_report_build_error(ctx, message, from, argument);
    return false;
}

bool ob_check_compiler(COB_THIS* ctx, const OB_BUILD_RECORD* build, uint32_t result) {
    // A result of 0 is the failure. Without a message number in the record, the compiler's own
    // report is the text.
    if (result)
        return true;
    return build->compiler_message ? ob_fail_build(ctx, build->compiler_message, build->compiler_argument)
                                   : ob_fail_build(ctx, OB_BUILD_OWN_TEXT, ob_cm_error_report(ctx).c_str());
}

bool ob_check_entry_points(COB_THIS* ctx, std::span<const std::u16string> entries) {
    std::map<std::string, const char16_t*> owners;
    for (const std::u16string& entry : entries) {
        // emplace() keeps the first owner, so the message names both entries. The check ends at
        // the first clash.
        const auto [owner, is_new] = owners.emplace(ob_entry_point_of(entry), entry.c_str());
        if (!is_new) {
            const std::u16string text = shr_format(u"%s and %s would share one entry point: rename one",
                                                   owner->second, entry.c_str());
            return ob_fail_build(ctx, OB_BUILD_OWN_TEXT, text.c_str());
        }
    }
    return true;
}

bool ob_tell_progress(OB_BUILD_RECORD* build, OB_PROGRESS kind, const char16_t* entry,
                      const char16_t* library) {
    build->progress_kind = kind;
    build->progress_entry = entry;
    build->progress_library = library;
    // Without a callback the build goes on; otherwise its answer is handed back.
    return !build->progress || build->progress(build);
}

void ob_log_build_step(const COB_THIS* ctx, const char16_t* step) {
    constexpr uint32_t LOG_BUILD_STEPS = 91;
    kx_log(ctx, LOG_BUILD_STEPS, u"%ld '%s'\n", os_tick_ms(), step);
}

// --- Steps -------------------------------------------------------------------------------------------------

uint32_t ob_link_application(COB_THIS* ctx) {
    uint16_t handle;
    const OB_GROUP* application = ob_get_appl_info(ctx, &handle);
    if (!application) {
        ob_fail_build(ctx, errors::no_application_object);
        return OB_NO_GROUP;
    }
    const uint16_t id = application->id;
    ctx->appl_class = ob_class_key(id, handle);
    // Cleared first, because an error can also show only in this flag while the call succeeds.
    // Either one gives OB_NO_GROUP.
    ctx->link_error_flag = 0;
    return ob_link_project(ctx, id) && !ctx->link_error_flag ? id : OB_NO_GROUP;
}

void ob_close_build_output(COB_THIS* ctx) {
    // The field is already null when the library is closed, so the context does not keep a closed
    // one.
    shr_lib_close(std::exchange(ctx->build_output, nullptr));
}

BuildMode::BuildMode(COB_THIS* ctx, OB_MODE mode, const ShrList* libraries)
    : ctx_(ctx), outer_mode_(ob_set_mode(ctx, mode)),
      outer_libraries_(std::exchange(ctx->build_libraries, libraries)) {}

BuildMode::~BuildMode() {
    // The outer libraries and mode come back before the clearing, which therefore runs in the
    // outer mode. Nested guards must end in reverse order.
    ctx_->build_libraries = outer_libraries_;
    ob_set_mode(ctx_, outer_mode_);
    ob_liblist_clear_dirs(ctx_);
    ob_clear_unlocked_groups(ctx_);
}

LeakReport::LeakReport(const COB_THIS* ctx) {
    // log_ is set only if the log and its category are on; the destructor reports only then.
    if (shr_log_wanted(ctx->log) && shr_log_category_on(ctx->log, OB_LOG_GENERATIONS)) {
        log_ = ctx->log;
        generation_ = shr_memory_next_generation();
    }
}

LeakReport::~LeakReport() {
    if (log_) {
        // The report takes no log as an argument, so the log is selected before it.
        shr_log_select(log_);
        shr_memory_report_since(generation_);
    }
}
