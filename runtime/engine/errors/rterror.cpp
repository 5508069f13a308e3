// Error records, and their raising.
#include "engine/errors/rterror.h"

#include "classes/calls/obframe.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rtexcept.h"
#include "engine/errors/rttrial.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "h/obactivity.h"
#include "h/obhost.h"
#include "numbers/errors.h"
#include "numbers/texts.h"
#include "shr/text/shr_text.h"

#include <utility>

namespace {

// In char16_t units, and for each formatted piece by itself: a message with its location appended
// can be longer.
constexpr size_t MAX_MESSAGE = 1000;

// An id without text gives an empty one, since callers format the result or build strings from it,
// which a null would break.
const char16_t* message_text(uint32_t id) {
    const char16_t* text = kx_message(id);
    return text ? text : u"";
}

std::u16string cut(std::u16string text) {
    if (text.size() > MAX_MESSAGE)
        text.resize(MAX_MESSAGE);
    return text;
}

template <class... Values>
std::u16string format_message(uint32_t id, Values... values) {
    return cut(shr_format(message_text(id), values...));
}

// --- Locations ---------------------------------------------------------------------------------------------

struct Location {
    const OB_GROUP* group = nullptr;
    uint16_t handle = OB_NO_CLASS;
    const char16_t* routine = nullptr;
    uint32_t line = 0;
    // Chooses between the wording for an event and that for a function.
    bool is_event = false;
    // False leaves object and class out of the text, though the record still names them.
    bool tells_object = false;
};

Location location_of(COB_THIS* ctx, const OB_ROUTINE_FRAME& frame, uint32_t line) {
    const OB_GROUP* group = ob_group_data(ctx, frame.group);
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, frame.handle);
    const char16_t* routine = type ? ob_get_class_name_ptr(ctx, type, frame.module) : nullptr;
    // A leading plus sign is skipped and not told as part of the name.
    if (routine && *routine == u'+')
        ++routine;
    return {group, frame.handle, routine, line, frame.kind > RT_FUNCTION_CALL, frame.kind != 0};
}

// The routines of system classes have no place that a script's author would know: their callers stand for
// them.
Location script_location(COB_THIS* ctx) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    uint32_t pc = ctx->pc;
    OB_PCODE_BLOCK* block = ctx->pcode_block;
    // A frame keeps the pc and the code block at which its caller stood, so both are taken from
    // the frame that is being left.
    for (; frame && ctx->sys_group && frame->group == ctx->sys_group->id; frame = frame->caller) {
        pc = frame->pc;
        block = frame->pcode_block;
    }
    if (!frame)
        return {};
    // rt_get_fetched_line reads the context's own pc and block, so the caller's are put there for
    // the one call. The swap leaves the real ones in the two locals, from which they are put back.
    std::swap(ctx->pc, pc);
    std::swap(ctx->pcode_block, block);
    const uint32_t line = rt_get_fetched_line(ctx);
    ctx->pc = pc;
    ctx->pcode_block = block;
    return location_of(ctx, *frame, line);
}

Location current_location(COB_THIS* ctx) {
    // Only while machine code runs does the native location count; otherwise the frames tell the
    // place.
    if (const RT_NATIVE_LOCATION* native = ctx->native_location; native && ctx->code_kind == RT_MACHINE_CODE)
        return {native->group, native->handle, native->routine, native->line, false, true};
    return script_location(ctx);
}

// Sets the place alone; text, number and id are left to the caller. A group or class that isn't
// known gets a placeholder, so the names are not empty for want of one.
void set_location(COB_THIS* ctx, RT_ERROR_STRUCT* record, const Location& at) {
    const char16_t* class_name = ob_declared_name(at.group, at.handle);
    record->context = ctx;
    record->line = static_cast<int16_t>(at.line);
    record->object_name = at.group ? at.group->name_text() : u"<no group>";
    record->class_name = class_name ? class_name : u"<no class>";
    record->routine_name = at.group && at.routine ? at.routine : u"<no rout>";
}

std::u16string location_text(const RT_ERROR_STRUCT& record, const Location& at) {
    // The line is taken from `at`, as the record has just 16 bits for it.
    const std::u16string routine = format_message(at.is_event ? texts::in_event : texts::in_function,
                                                  record.routine_name.c_str(), at.line);
    if (!at.tells_object || !at.group)
        return routine;
    const char16_t* object = record.object_name.c_str();
    const char16_t* type = record.class_name.c_str();
    // When the library entry and the class have the same name, it is told once; otherwise both
    // are.
    return routine + (shr_names_equal(object, type) ? format_message(texts::of_object, type)
                                                    : format_message(texts::of_nested_object, object, type));
}

// --- Raising -----------------------------------------------------------------------------------------------

bool compiler_evaluates(const COB_THIS* ctx) {
    return ctx->compile_ctx && ob_compiler(ctx)->evaluating;
}

uint32_t raise(COB_THIS* ctx, uint32_t id, const char16_t* text) {
    // Both tests come before the record is made, so an error that a Trial notes, or that the
    // compiler meets while it evaluates, leaves no exception and isn't reported.
    if (Trial::note_error(ctx))
        return 0;
    if (ctx->mode == OB_MODE_EVALUATE && compiler_evaluates(ctx))
        return 0;
    // This share keeps the record alive while the exception is made: a constructor may raise an
    // error of its own, which replaces the one kept in the context's state.
    const std::shared_ptr<const RT_ERROR_STRUCT> error = rt_current_error(ctx, text, id);
    return rt_error_using_struct(ctx, error.get(), nullptr);
}

} // namespace

std::u16string rt_format_message(uint32_t id, std::span<const ShrValue> values) {
    return cut(shr_format_values(message_text(id), values));
}

// Both ranges count from 1: division_by_zero gives 1 and the id after it 2, but
// RT_FIRST_FATAL_ERROR gives 1 again. So a number alone doesn't lead back to its id, and records
// carry both.
int32_t rt_normalize_error_id(COB_THIS*, uint32_t id) {
    const uint32_t first = id < RT_FIRST_FATAL_ERROR ? errors::division_by_zero : RT_FIRST_FATAL_ERROR;
    return static_cast<int32_t>(id - first + 1);
}

// The text is the location alone, and the id stays 0. rt_current_error later puts a message before
// it.
RT_ERROR_STRUCT rt_describe_place(COB_THIS* ctx) {
    const Location at = current_location(ctx);
    RT_ERROR_STRUCT place;
    set_location(ctx, &place, at);
    place.text = location_text(place, at);
    return place;
}

void rt_fill_error_struct(COB_THIS* ctx, RT_ERROR_STRUCT* record, const char16_t* text, uint32_t id) {
    *record = *rt_current_error(ctx, text ? text : u"", id);
}

void rt_fill_error_struct_at_frame(COB_THIS* ctx, RT_ERROR_STRUCT* record, const char16_t* text,
                                   int32_t number) {
    // Uses the frames even while machine code runs, unlike rt_describe_place. The id is 0 because
    // the text comes from the caller and not from a message.
    set_location(ctx, record, script_location(ctx));
    record->id = 0;
    record->number = static_cast<int16_t>(number);
    record->text = text ? text : u"";
}

uint32_t rt_error(COB_THIS* ctx, uint32_t id) {
    return raise(ctx, id, message_text(id));
}

uint32_t rt_raise(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values) {
    return raise(ctx, id, rt_format_message(id, values).c_str());
}

uint32_t rt_error_using_struct(COB_THIS* ctx, const RT_ERROR_STRUCT* record, const char16_t* class_name) {
    // Comes before the decisions below, so errors that are suppressed or that end the run are
    // noted as well.
    if (ob_activity_wanted(ctx, OB_ACTIVITY_ERROR))
        ob_activity_error(ctx, record->number, record->text.c_str());
    if (ctx->mode == OB_MODE_MINIMUM || compiler_evaluates(ctx)) {
        FN_RtTerminate(ctx, 1);
        return 0;
    }
    // Suppressed errors count as raised, though nothing becomes pending.
    if (ctx->error_policy.hearer == RT_HEARER::Nobody)
        return 1;
    if (ctx->stop)
        return 0;
    rt_make_pending(ctx, rt_exception_for(ctx, *record, class_name));
    return 1;
}

int32_t rt_report_call_failure(COB_THIS* ctx, int32_t result, uint32_t other) {
    // An exception that the call has left tells more than the result does, and rt_error would
    // replace it.
    if (result >= 0 || ctx->pending_exception)
        return result;
    switch (result) {
    case OB_WRONG_ARGUMENT_COUNT: rt_error(ctx, errors::wrong_argument_count); break;
    case OB_NO_ACCESS: rt_error(ctx, errors::inaccessible_routine); break;
    case OB_REFERENCE_ARGUMENT: rt_error(ctx, errors::bad_reference_argument); break;
    case OB_AMBIGUOUS: rt_error(ctx, errors::ambiguous_routine); break;
    default: rt_error(ctx, other);
    }
    return result;
}
