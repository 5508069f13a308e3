/*
 * Brings a failed OLE operation to the script and carries out what the script decides. The events
 * are looked up beforehand and kept as handles; on a failure, six values describing it are passed
 * to the event, together with references to an action and a substitute value. KXROI_ANSWER holds
 * these two from before the call until the decision is carried out. Without a usable event, the
 * failure becomes a runtime error. The last function goes the other way and describes failures of
 * our own objects to their callers.
 */
#include "ole/floor/kxroierror.h"

#include "classes/queries/obclassinfo.h"
#include "core/context/obowned.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/texts.h"

using Action = enums::exceptionaction;

// --- Finding the events ------------------------------------------------------------------------------------

constexpr uint32_t OWN_ARGUMENTS = 6;
// The six values that describe the failure, then the action and the substitute value, which the
// script can change.
constexpr uint32_t ARGUMENTS = OWN_ARGUMENTS + 2;
constexpr uint16_t ACTION_TYPE = type_id(Action{});
// The order and types must match the cells that KXROI_FireKXExternalExceptionEvent builds, and
// likewise for ERROR_TYPES and KXROI_FireKXErrorEvent. A change to one needs the same change to
// the other.
constexpr uint16_t EXCEPTION_TYPES[ARGUMENTS] = {OB_ULONG,  OB_ULONG, OB_STRING,   OB_STRING,
                                                 OB_STRING, OB_ULONG, ACTION_TYPE, OB_ANY};
constexpr uint16_t ERROR_TYPES[ARGUMENTS] = {OB_UINT,   OB_STRING, OB_STRING,   OB_STRING,
                                             OB_STRING, OB_UINT,   ACTION_TYPE, OB_ANY};

static uint32_t find_event(COB_THIS* ctx, OB_OBJECT* instance, uint32_t name,
                           std::span<const uint16_t> types) {
    std::array<OB_ACTUAL, ARGUMENTS> arguments;
    // Only the arguments at 6 and 7, the action and the substitute value, get the flag that sets
    // them apart from the six plain values.
    for (uint32_t index = 0; index < ARGUMENTS; ++index)
        arguments[index] = {
            types[index], static_cast<uint16_t>(ctx->sys_group_id), false, index >= OWN_ARGUMENTS, 0,
            nullptr};
    const OB_CLASS_KEY key = ob_get_obinst_class_hndl(ctx, instance);
    OB_GROUP* group = ob_group_data_srch(ctx, ob_key_group(key));
    uint16_t handle = ob_key_type(key);
    RT_FOUND_ROUTINE found;
    const bool is_scripted = rt_find_routine_for_args(ctx, &group, &handle, kx_message(name), true,
                                                      arguments.data(), ARGUMENTS, &found) &&
                             found.has_script;
    // The search alone may settle for a routine with other parameter types, so the declaration is
    // compared exactly as well. An event without a script counts as missing, which lets the
    // failure be raised instead of passing unnoticed.
    return is_scripted && rt_declares_exactly(ctx, instance, found.search.vtable_id, types)
               ? found.search.vtable_id
               : KXROI_NO_EVENT;
}

void KXRO_SetUpErrorNotificationEvents(COB_THIS* ctx, OB_OBJECT* instance, uint32_t* error_event,
                                       uint32_t* exception_event) {
    // Both handles then keep what the caller had put in them.
    if (!instance)
        return;
    *exception_event = find_event(ctx, instance, texts::ole_external_exception_event, EXCEPTION_TYPES);
    *error_event = find_event(ctx, instance, texts::ole_error_event, ERROR_TYPES);
}

// --- Firing them -------------------------------------------------------------------------------------------

static OBDATA null_any() {
    OBDATA cell = ob_node(uint64_t{0}, OB_NEW_WORD | OB_NULL, OB_ANY);
    // The cell is null but declared as any, so a handler may store a value of whatever type
    // through the reference.
    cell.declared = OB_DECLARED_ANY;
    return cell;
}

// The action starts as failing, so a handler that leaves it alone gets the runtime error.
KXROI_ANSWER::KXROI_ANSWER(COB_THIS* ctx)
    : ctx_(ctx), action_(ob_node(uint64_t(Action::exceptionfail), OB_NEW_ENUM, ACTION_TYPE)),
      value_(null_any()) {}

KXROI_ANSWER::~KXROI_ANSWER() {
    // An object needs its reference cleared, while other data is freed as a value.
    if (value_.is_object())
        ob_clear_instance_ref_no_del(ctx_, &value_.instance);
    else
        rtDataFree(ctx_, &value_);
}

void KXROI_ANSWER::return_value() {
    OBDATA value = ob_node(value_.value, value_.flags, value_.type);
    if (value_.is_object())
        ob_clear_instance_ref_no_del(ctx_, &value_.instance);
    // The value now belongs to the new node. Resetting the member keeps the destructor from
    // freeing it a second time.
    value_ = null_any();
    ot_set_return_val(ctx_, &value);
}

void KXROI_ANSWER::ask(OB_OBJECT* instance, uint32_t event,
                       const std::array<OBDATA, OWN_ARGUMENTS>& arguments) {
    std::array<OBDATA, ARGUMENTS> all = {};
    std::ranges::copy(arguments, all.begin());
    // The references lead to the members themselves, so what the script assigns is in place as
    // soon as the call returns.
    rtReferenceArgCreate(ctx_, &all[OWN_ARGUMENTS], &action_);
    rtReferenceArgCreate(ctx_, &all[OWN_ARGUMENTS + 1], &value_);
    const RT_CALL call = {0, instance};
    has_failed_ = rtRoutineExec(ctx_, &call, all.data(), ARGUMENTS, event, true, true) == RT_FAILED;
    rtReferenceArgFree(ctx_, &all[OWN_ARGUMENTS]);
    rtReferenceArgFree(ctx_, &all[OWN_ARGUMENTS + 1]);
    // The script may have chosen an action before it failed. That choice no longer counts.
    if (has_failed_)
        action_.value = uint64_t(Action::exceptionfail);
}

// A null text becomes an empty one, as servers may leave parts of an exception unset.
static char16_t* copy_of(COB_THIS* ctx, const char16_t* text) {
    return ob_dup_string(ctx, text ? text : u"");
}

static OBDATA text_cell(COB_THIS* ctx, const char16_t* text) {
    return ob_node(copy_of(ctx, text), OB_NEW_POINTER, OB_STRING);
}

static OBDATA number_cell(uint32_t number) {
    return ob_node(number, OB_NEW_LONG, OB_ULONG);
}

static OBDATA word_cell(int16_t number) {
    // The cast to 16 unsigned bits stops the sign from spreading into a wider cell: -1 is passed
    // as 65535.
    return ob_node(static_cast<uint16_t>(number), OB_NEW_WORD, OB_UINT);
}

int32_t KXROI_FireKXExternalExceptionEvent(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                                           const KXROI_EXTERNAL_EXCEPTION& exception, KXROI_ANSWER* answer) {
    // This answer tells the caller that no script was asked. Once the event has been fired the
    // result is 0 even if the script failed, so the caller must also look at has_failed.
    if (!instance || event == KXROI_NO_EVENT)
        return KXROI_NO_EXCEPTION_EVENT;
    answer->ask(instance, event,
                {number_cell(exception.result_code), number_cell(exception.exception_code),
                 text_cell(ctx, exception.source), text_cell(ctx, exception.description),
                 text_cell(ctx, exception.help_file), number_cell(exception.help_context)});
    return 0;
}

int32_t KXROI_FireKXErrorEvent(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event,
                               const RT_ERROR_STRUCT& error, KXROI_ANSWER* answer) {
    if (!instance || event == KXROI_NO_EVENT)
        return KXROI_NO_ERROR_EVENT;
    answer->ask(instance, event,
                {word_cell(error.number), text_cell(ctx, error.text.c_str()),
                 text_cell(ctx, error.object_name.c_str()), text_cell(ctx, error.class_name.c_str()),
                 text_cell(ctx, error.routine_name.c_str()), word_cell(error.line)});
    return 0;
}

// --- Handling a failure ------------------------------------------------------------------------------------

static KXROI_HANDLING raise(COB_THIS* ctx, const RT_ERROR_STRUCT& error, const ComException* details) {
    using field = fields::oleruntimeerror;
    rt_error_using_struct(ctx, &error, u"OLERuntimeError");
    OB_OBJECT* raised = ctx->pending_exception;
    // What is pending may be null or an object of another class, and these field numbers hold only
    // for OLERuntimeError itself.
    if (details && raised && ob_get_obinst_system_class(ctx, raised) == classes::oleruntimeerror) {
        ob_set_ptr_field(ctx, raised, field::source, copy_of(ctx, details->source));
        ob_set_ptr_field(ctx, raised, field::description, copy_of(ctx, details->description));
        ob_set_ptr_field(ctx, raised, field::helpfile, copy_of(ctx, details->help_file));
        ob_set_ulong_field(ctx, raised, field::helpcontext, details->help_context);
    }
    return KXROI_RAISED;
}

// The result tells the caller how to go on: repeat the operation, carry on as if it had succeeded,
// or stop because an error is raised. When a result is wanted and the failure counts as handled,
// the return value has been set here.
KXROI_HANDLING KXROI_HandleOLEError(COB_THIS* ctx, OB_OBJECT* instance, uint32_t error_event, uint32_t error,
                                    const char16_t* member, const ComException& exception,
                                    bool result_wanted) {
    RT_ERROR_STRUCT record;
    const ShrValue values[] = {member};
    rt_fill_error_struct(ctx, &record, rt_format_message(error, values).c_str(), error);

    KXROI_ANSWER answer(ctx);
    // Only without an event does the runtime error carry the server's own details.
    if (KXROI_FireKXErrorEvent(ctx, instance, error_event, record, &answer) == KXROI_NO_ERROR_EVENT)
        return raise(ctx, record, &exception);
    // The failure of the handler itself takes precedence, so no second error is raised over it.
    if (answer.has_failed())
        return KXROI_RAISED;
    if (answer.action() == Action::exceptionretry)
        return KXROI_RETRY;
    if (answer.action() == Action::exceptionignore) {
        // The caller's expression still expects a value, so it gets a null of type any.
        if (result_wanted)
            ot_set_return_null(ctx, OB_ANY);
        return KXROI_HANDLED;
    }
    // A substitute is of no use where no result is wanted, so that choice is treated like failing.
    if (answer.action() != Action::exceptionsubstitutereturnvalue || !result_wanted)
        return raise(ctx, record, nullptr);
    answer.return_value();
    return KXROI_HANDLED;
}

// --- Failures of our own objects ---------------------------------------------------------------------------

void KXOLE_FillExcepInfo(ComException* exception, const char16_t* source, KXOLE_SERVER_ERROR code) {
    constexpr uint16_t FIRST_CODE = 1000;
    // A caller that doesn't want the details may pass null.
    if (!exception)
        return;
    const auto number = static_cast<uint16_t>(code);
    // The messages must lie in a row in the order of the error numbers, beginning with 1: number 1
    // gives the text ole_server_no_memory itself and the code 1001, and number 3 gives the text
    // two further on and 1003.
    const char16_t* description = kx_message(texts::ole_server_no_memory - 1 + number);
    *exception = {.code = static_cast<uint16_t>(FIRST_CODE + number),
                  .source = com_text_make(source ? source : kx_message(texts::ole_default_source)),
                  .description = com_text_make(description ? description : u""),
                  .help_file = com_text_make(u""),
                  .scode = DISP_E_EXCEPTION};
}
