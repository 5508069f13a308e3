/*
 * Keeps two linked stacks of records in the context, one for try statements and one for the
 * subroutines of their finally code, and shifts the exception between its pending, saved and
 * parked places as records come and go. Both stacks share the templates push, pop and
 * of_this_level, which work on the address of the stack's top pointer and on the call depth
 * stamped into a record. A separate entry turns an extension module's error into a pending
 * exception object.
 */
#include "engine/errors/rttry.h"

#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtengine.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "numbers/fields.h"

#include <utility>

namespace {

// The new record becomes the top and points to the former one. Without memory the stack stays as
// it was and the error is raised here, so callers just pass the failure on.
template <class Record>
Record* push(COB_THIS* ctx, Record** stack) {
    auto* record = shr_new_record<Record>(ctx->heap, ctx->session_subpool);
    if (!record) {
        rt_error(ctx, errors::out_of_memory);
        return nullptr;
    }
    record->level = ctx->call_depth;
    record->below = std::exchange(*stack, record);
    return record;
}

// The stack must not be empty; both callers check that first. The link below is read before the
// record is freed.
template <class Record>
Record* pop(COB_THIS* ctx, Record** stack) {
    shr_subpool_free(ctx->heap, std::exchange(*stack, (*stack)->below));
    return *stack;
}

// With a call depth of 3 and a top record of level 2 the answer is null: that record belongs to a
// calling routine, which this one must not touch.
template <class Record>
Record* of_this_level(const COB_THIS* ctx, Record* record) {
    return record && record->level == ctx->call_depth ? record : nullptr;
}

} // namespace

// --- Try records -------------------------------------------------------------------------------------------

bool ob_push_exception(COB_THIS* ctx, uint32_t catch_location, uint32_t finally_location) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_push_exception");
    kx_log(ctx, OB_LOG_DECLARATIONS, u"Pushing catchLoc = %x, finallyLoc = %x, routine_level = %d\n",
           catch_location, finally_location, ctx->call_depth);
    RT_TRY_RECORD* record = push(ctx, &ctx->try_stack);
    if (record) {
        record->catch_location = catch_location;
        record->finally_location = finally_location;
        record->depth = rt_stack_depth(ctx);
    }
    return record;
}

RT_TRY_RECORD* ob_pop_exception(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_pop_exception");
    // Kept for the null check and the log; it is dangling once pop has freed the record.
    const RT_TRY_RECORD* record = ctx->try_stack;
    if (!record)
        return nullptr;
    kx_log(ctx, OB_LOG_DECLARATIONS, u"Popping catchLoc = %x, finallyLoc = %04x, routine_level = %d\n",
           record->catch_location, record->finally_location, record->level);
    // With nothing saved, an exception that is already pending stays as it is; a saved one takes
    // its place.
    if (ctx->saved_exception)
        ctx->pending_exception = std::exchange(ctx->saved_exception, nullptr);
    return pop(ctx, &ctx->try_stack);
}

RT_TRY_RECORD* ob_get_level_exception(const COB_THIS* ctx) {
    return of_this_level(ctx, ctx->try_stack);
}

// --- Gosub records -----------------------------------------------------------------------------------------

void rt_park_saved_exception(COB_THIS* ctx, OB_OBJECT** holder) {
    *holder = std::exchange(ctx->saved_exception, nullptr);
    if (*holder)
        ob_insert_instance_ref(ctx, *holder, holder);
}

// If A is parked and B was saved meanwhile, B stays and A is given up. If nothing was saved, A
// goes back into the context before the holder is cleared.
void rt_unpark_saved_exception(COB_THIS* ctx, OB_OBJECT** holder) {
    if (!ctx->saved_exception)
        ctx->saved_exception = *holder;
    ob_clear_instance_ref(ctx, holder); // one that is overruled ends here
}

bool ob_push_gosub(COB_THIS* ctx, uint32_t return_location) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_push_gosub");
    kx_log(ctx, OB_LOG_DECLARATIONS, u"Pushing returnLoc = %x, routine_level = %d\n", return_location,
           ctx->call_depth);
    RT_GOSUB_RECORD* record = push(ctx, &ctx->gosub_stack);
    if (record) {
        record->return_location = return_location;
        // Borrowed from the try stack, and null when that is empty.
        record->statement = ctx->try_stack;
        rt_park_saved_exception(ctx, &record->saved_exception);
        // Must follow the parking, which is what fills the holder.
        record->had_exception = record->saved_exception;
    }
    return record;
}

RT_GOSUB_RECORD* ob_pop_gosub(COB_THIS* ctx) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_pop_gosub");
    RT_GOSUB_RECORD* record = ctx->gosub_stack;
    if (!record)
        return nullptr;
    kx_log(ctx, OB_LOG_DECLARATIONS, u"Popping gosub stack returnLoc = %x, routine_level = %d\n",
           record->return_location, record->level);
    // Has to come before pop, because the holder lies inside the record that pop frees.
    rt_unpark_saved_exception(ctx, &record->saved_exception);
    return pop(ctx, &ctx->gosub_stack);
}

RT_GOSUB_RECORD* ob_get_level_gosub(const COB_THIS* ctx) {
    return of_this_level(ctx, ctx->gosub_stack);
}

// --- Errors of extension modules ---------------------------------------------------------------------------

void rt_throw_extension_error(COB_THIS* ctx, uint32_t message, const char16_t* detail,
                              const char16_t* class_name, const char16_t* routine) {
    // A string can't be assigned from a null pointer, so a missing text becomes an empty one.
    const auto text = [](const char16_t* given) {
        return given ? given : u"";
    };
    RT_ERROR_STRUCT record;
    record.text = text(kx_message(message));
    record.class_name = text(class_name);
    record.routine_name = text(routine);
    OB_OBJECT* error = rt_create_error_object(ctx, &record, u"KXXRuntimeError");
    if (!error)
        return;
    ob_set_ptr_field(ctx, error, fields::kxxruntimeerror::detail, ob_dup_string(ctx, text(detail)));
    // Replaces whatever was pending. If no object could be made, the return above has left that
    // untouched.
    ctx->pending_exception = error;
}
