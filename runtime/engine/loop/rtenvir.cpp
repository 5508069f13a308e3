/*
 * Prepares a session and brackets its runs: rt_init comes first, then rt_start_run and rt_stop_run
 * around a run. They share the context, whose `stop` flag makes rt_run_pcode return at once while
 * it is set.
 */
#include "engine/loop/rtenvir.h"

#include "core/context/obcontext.h"
#include "core/context/objapi.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rtexcept.h"
#include "engine/external/rtexternal.h"
#include "h/obhost.h"
#include "h/rtdb.h"
#include "kx_settings.h"
#include "shr/text/shr_text.h"

#include <cstdlib>
#include <tuple>
#include <utility>

COB_THIS* rt_init(COB_THIS* ctx) {
    constexpr uint32_t JAPANESE = 932;
    const char* locale = std::getenv(settings::default_locale);
    const bool is_system = locale && shr_names_equal(shr_from_utf8(locale), u"system");
    const uint32_t code_page = is_system ? SHR_UTF8 : JAPANESE;
    if (code_page != shr_code_page()) // other sessions may be running
        std::ignore = shr_set_code_page(code_page);
    rt_provide_spare_exception(ctx);
    return ctx;
}

// The old reference is cleared before the field is overwritten, and the new one is registered
// under the field's address. Setting the same instance again leaves its reference alone.
void rt_set_class_handle(COB_THIS* ctx, OB_CLASS_KEY key, OB_OBJECT* instance) {
    ctx->appl_class = key;
    if (instance == ctx->appl_instance)
        return;
    ob_clear_instance_ref(ctx, &ctx->appl_instance);
    ctx->appl_instance = instance;
    if (instance)
        ob_insert_inst_ref_dbg(ctx, instance, &ctx->appl_instance);
}

uint32_t rt_start_run(COB_THIS* ctx) {
    if (rt_has_debugger(ctx))
        rt_debug_reset_hit_counts(ctx);
    ob_provide_request_queue(ctx);
    ob_prepare_run(ctx);
    ctx->stop = 0;
    ctx->halting = 0;
    return 1;
}

uint32_t rt_stop_run(COB_THIS* ctx) {
    ob_end_request_queue(ctx);
    rtdb_disconnect_all(ctx);
    ob_end_run(ctx);
    // Stays set until ob_end_run is through; the external modules are freed after that.
    ctx->stop = 0;
    rt_free_dll_modules(ctx);
    return 1;
}
