// Run-time errors. Raising one leaves an exception pending in the context and returns; the caller cleans up
// and returns its own failure, and the interpreter finds the exception. What no script catches is dealt with
// when the calls have returned to level 0, or to the innermost level mark.
//
// `pending_exception` alone tells that there is one. Exceptions are instances of system classes; when none
// can be made, for want of memory or of the classes, the context's spare one stands in. It has the same
// fields, but it has a class only if the session knows RuntimeError.
#pragma once

#include "kx_context.h"
#include "kx_errors.h"
#include "kx_export.h"
#include "numbers/errors.h"
#include "shr/text/shr_format.h"

#include <span>
#include <string>

// The texts of errors from this one on tell no location.
constexpr uint32_t RT_FIRST_FATAL_ERROR = errors::no_application;
// This number has no text. It stands for the exceptions of other classes than RuntimeError.
constexpr uint32_t RT_NO_RUNTIME_ERROR = 20596;

// --- Records -----------------------------------------------------------------------------------------------

struct RT_ERROR_STRUCT {
    COB_THIS* context = nullptr;
    std::u16string text;
    int16_t number = 0;
    int16_t line = 0;
    std::u16string object_name; // the library entry
    std::u16string class_name;
    std::u16string routine_name;
    uint32_t id = 0; // of the message, when there was one: numbers don't tell fatal errors from others
    bool is_populated = false; // by PopulateError: a script has only described it
};

// Where a routine compiled to machine code is; it keeps the context's `native_location` up to date.
struct RT_NATIVE_LOCATION {
    OB_GROUP* group;
    uint16_t handle;
    const char16_t* routine;
    uint32_t line;
    uint32_t kind;
};

std::u16string rt_format_message(uint32_t id, std::span<const ShrValue> values);
KX_API int32_t rt_normalize_error_id(COB_THIS* ctx, uint32_t id); // the number that scripts see

// At the instruction just executed, which the text of a message below RT_FIRST_FATAL_ERROR then tells too.
KX_API void rt_fill_error_struct(COB_THIS* ctx, RT_ERROR_STRUCT* record, const char16_t* text, uint32_t id);
// At the innermost script that isn't a system class's, with text and number as given.
KX_API void rt_fill_error_struct_at_frame(COB_THIS* ctx, RT_ERROR_STRUCT* record, const char16_t* text,
                                          int32_t number);

// --- Raising -----------------------------------------------------------------------------------------------
// 1, also when errors are suppressed; 0 when nothing was raised because the run is ending. An exception that
// is pending already is replaced.

KX_API uint32_t rt_error(COB_THIS* ctx, uint32_t id);
KX_API uint32_t rt_raise(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values);
template <class... Values>
uint32_t _rt_formatted_error(COB_THIS* ctx, uint32_t id, Values... values) {
    const ShrValue list[] = {ShrValue(values)...};
    return rt_raise(ctx, id, list);
}
// Without a class name the record's number chooses the class.
KX_API uint32_t rt_error_using_struct(COB_THIS* ctx, const RT_ERROR_STRUCT* record,
                                      const char16_t* class_name);
// The error of an invocation's failure, unless it left an exception: `other` for those without one of their
// own. Gives the result back.
int32_t rt_report_call_failure(COB_THIS* ctx, int32_t result, uint32_t other = errors::no_such_function);

// An exception that nobody holds yet, with the record in those fields that its class has; null when none can
// be made, and then nothing is raised.
KX_API OB_OBJECT* rt_create_error_object(COB_THIS* ctx, const RT_ERROR_STRUCT* record,
                                         const char16_t* class_name);
KX_API void rt_make_pending(COB_THIS* ctx, OB_OBJECT* exception); // and tells the debugger
// The same for a script's instance; a RuntimeError gets the current location.
KX_API void rt_throw(COB_THIS* ctx, OB_OBJECT* exception);

// --- The pending exception ---------------------------------------------------------------------------------

KX_API uint32_t rt_pending_error(COB_THIS* ctx); // its message id; 0 when there is none
KX_API std::u16string rt_pending_error_text(COB_THIS* ctx);
// Taking an exception ends it. Without one `rt_take_pending_error` is false. Of one that is no RuntimeError
// the record tells class, text and the place of the throw.
KX_API uint32_t rt_take_error(COB_THIS* ctx); // as rt_pending_error
KX_API bool rt_take_pending_error(COB_THIS* ctx, RT_ERROR_STRUCT* record);

// Sets an exception aside that is pending when a call begins.
class OuterException {
public:
    explicit OuterException(COB_THIS* ctx) : ctx_(ctx) {
        if (ctx->pending_exception) [[unlikely]]
            set_aside();
    }
    OuterException(const OuterException&) = delete;
    OuterException& operator=(const OuterException&) = delete;

    // Puts it back in place of one that the call has left; tells whether there was such a one. If a script
    // has destroyed it meanwhile, what the call has left stays, or else a null object error takes its place.
    bool restore() {
        const bool left = ctx_->pending_exception;
        if (is_set_aside_) [[unlikely]]
            put_back();
        return left;
    }

private:
    void set_aside();
    void put_back();

    COB_THIS* ctx_;
    bool is_set_aside_ = false;
    OB_OBJECT* exception_ = nullptr; // a root holder
    uint32_t id_ = 0;
    std::unique_ptr<RT_ERROR_STRUCT> spare_; // when it is the spare one, which the call may use again
};

// --- What nobody catches -----------------------------------------------------------------------------------
// All of these can run scripts.

// What the host's `error_callback` may ask for. Its result is 1 to have the error shown.
enum RT_ERROR_ACTION : uint32_t { RT_HALT = 0, RT_GO_ON = 1, RT_HALT_CLOSE = 2 };
// The callback's result, 1 when there is none. With `honour` its action is carried out.
KX_API uint32_t rt_call_error_callback(COB_THIS* ctx, const RT_ERROR_STRUCT* record, bool honour);

// For SignalError and, without `signal`, PopulateError. 0 when the SystemError event couldn't be run.
KX_API uint32_t rt_user_error(COB_THIS* ctx, int32_t number, const char16_t* text, bool signal);

// What becomes of an exception is the context's `error_policy` (kx_errorpolicy.h). For a caller who waits for
// it, it stays pending.
KX_API void rt_handle_uncaught_exception(COB_THIS* ctx);
void rt_hit_level_0(COB_THIS* ctx); // the work due when calls have returned
