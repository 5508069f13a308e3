/*
 * Turns error records into exceptions, makes them pending, and reads them back. An error gets an
 * instance of a system class, or the context's spare exception when none can be made, and the
 * debugger is told once it is pending. The steps share a state kept per context: the last place
 * and message, the serial and id of the exception raised last, and a ring of the places of recent
 * throws. The functions that describe or take the pending exception find ids and places there, and
 * OuterException uses it to bring an earlier exception back after a nested call.
 */
#include "engine/errors/rtexcept.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "core/values/otcells.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtroutine.h"
#include "engine/debugger/rtdbging.h"
#include "engine/loop/rtinstancecells.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>
#include <vector>

namespace {

// The node borrows the characters, so the string must outlive each use of it.
OBDATA lent_text(const std::u16string& text) {
    return ob_node(text.c_str(), OB_NEW_POINTER | OB_BORROWED, OB_STRING);
}

// The detour over uint16_t keeps a negative value from filling the higher bits: -1 is stored as
// 0xFFFF.
OBDATA integer(int16_t value) {
    return ob_node(static_cast<uint16_t>(value), OB_NEW_WORD, OB_INT);
}

// Scripts can catch and read it, but not change or destroy it. It tells of the error that used it last.
class SpareException final : public OB_OBJECT {
public:
    // Its `context` has to be set before the class is asked for or a routine is invoked;
    // rt_exception_for does that with each use.
    RT_ERROR_STRUCT record;

    // The spare is a member of the state and has no memory of its own to free. It just lets go of
    // its holders, and can be used again.
    int32_t destroy(bool, bool) override {
        releaseHolders();
        return KX_OK;
    }
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override {
        *out = ob_get_runtime_class(record.context, record.context->sys_group, classes::runtimeerror);
        return *out ? KX_OK : KX_FAIL;
    }
    // Field indexes count from 0, and `number` is taken as the last of them.
    int32_t getFieldCount(uint32_t* out) override {
        *out = fields::runtimeerror::number + 1;
        return KX_OK;
    }
    int32_t getProperty(uint32_t index, OBDATA* out) override {
        switch (index) {
        case fields::runtimeerror::text: *out = lent_text(record.text); break;
        case fields::runtimeerror::objectname: *out = lent_text(record.object_name); break;
        case fields::runtimeerror::classname: *out = lent_text(record.class_name); break;
        case fields::runtimeerror::routinename: *out = lent_text(record.routine_name); break;
        case fields::runtimeerror::line: *out = integer(record.line); break;
        case fields::runtimeerror::number: *out = integer(record.number); break;
        default: return OB_OBJECT::getProperty(index, out);
        }
        return KX_OK;
    }
    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override {
        // Without a class given the call goes to the spare's own, which fails if the session
        // doesn't know it.
        if (!as && getClassRef(&as) < 0)
            return KX_FAIL;
        return as->invokeStatic(record.context, this, vtable_id, count, arguments, result);
    }
};

} // namespace

// An exception that a script has thrown, and the place without a message.
struct RT_THROW {
    // Identifies the exception without holding it, so an entry in the ring keeps no instance
    // alive.
    uint32_t serial = 0;
    std::shared_ptr<const RT_ERROR_STRUCT> place;
};

struct RT_ERROR_STATE {
    SpareException spare;
    // True while an instance of a system class is being made; rt_exception_for then takes the
    // spare.
    bool making = false;
    uint32_t last_serial = 0; // the exception that the engine raised last, and its message
    uint32_t last_id = 0;
    std::vector<size_t> set_aside; // by OuterException; of each how many level marks there were
    // A ring of the latest throws: while one exception is on its way, finally code and destructors can throw
    // others.
    static constexpr size_t KEPT_THROWS = 8;
    std::array<RT_THROW, KEPT_THROWS> throws;
    size_t last_throw = 0;
    // The last place that was told, and its instruction in that generation of the code.
    std::shared_ptr<const RT_ERROR_STRUCT> place;
    // Null when the kept place can't be used again, so that the next request describes it anew.
    const uint16_t* told_instruction = nullptr;
    uint64_t told_generation = 0;
    // The last error that was raised there, and its message without the place.
    std::shared_ptr<const RT_ERROR_STRUCT> error;
    // Kept apart from the error's text, which may have the location appended and so can't be
    // compared with a new message.
    std::u16string message;
};

// Made at first use. Code that may run before that, such as rt_is_making_exception, tests `errors`
// itself instead of calling this.
static RT_ERROR_STATE& state_of(COB_THIS* ctx) {
    if (!ctx->errors)
        ctx->errors = std::make_shared<RT_ERROR_STATE>();
    return *ctx->errors;
}

// Makes the state, with the spare in it, ahead of the first error, which may be one about missing
// memory.
void rt_provide_spare_exception(COB_THIS* ctx) {
    state_of(ctx);
}

// --- Fields ------------------------------------------------------------------------------------------------

namespace {

void write_field(OB_OBJECT* object, uint32_t field, OBDATA value) {
    OBDATA present;
    // A field that is missing, is an array or has another kind of type is passed over silently,
    // because the class may be one that a caller has named, with fields of its own.
    if (object->getProperty(field, &present) >= 0 && !present.is_array() &&
        ot_type_attr(present.type) == ot_type_attr(value.type))
        object->setProperty(field, &value);
}

void write_location(OB_OBJECT* object, const RT_ERROR_FIELDS& at, const RT_ERROR_STRUCT& record) {
    write_field(object, at.object_name, lent_text(record.object_name));
    write_field(object, at.class_name, lent_text(record.class_name));
    write_field(object, at.routine_name, lent_text(record.routine_name));
    write_field(object, at.line, integer(record.line));
}

bool read_field(OB_OBJECT* object, uint32_t field, OBDATA* value) {
    return object->getProperty(field, value) >= 0 && !value->is_null() && !value->is_array();
}

std::u16string read_text(COB_THIS* ctx, OB_OBJECT* object, uint32_t field) {
    OBDATA value;
    // Any failure ends as an empty text. The characters are copied into the result, so it doesn't
    // depend on the field afterwards.
    const bool is_text = read_field(object, field, &value) && value.type == OB_STRING;
    const void* text = is_text ? ot_node_data(ctx, &value) : nullptr;
    return text ? static_cast<const char16_t*>(text) : u"";
}

int16_t read_integer(OB_OBJECT* object, uint32_t field) {
    OBDATA value;
    // A field that is missing, null or an array reads as 0.
    return read_field(object, field, &value) ? static_cast<int16_t>(value.value) : int16_t{0};
}

bool is_runtime_error(COB_THIS* ctx, OB_OBJECT* exception) {
    // Answered without asking for the class, which the spare may not have.
    if (exception == &state_of(ctx).spare)
        return true;
    OB_RUNTIME_CLASS* type = nullptr;
    exception->getClassRef(&type);
    // A handle is only meaningful together with its group, so both have to match somewhere among
    // the ancestors.
    while (type && (type->handle != classes::runtimeerror || type->group != ctx->sys_group))
        type = type->ancestor;
    return type;
}

} // namespace

void rt_write_error(COB_THIS*, OB_OBJECT* object, const RT_ERROR_FIELDS& at, const RT_ERROR_STRUCT& record) {
    write_location(object, at, record);
    write_field(object, at.text, lent_text(record.text));
    write_field(object, at.number, integer(record.number));
}

// The id stays 0, as the fields don't hold it; rt_take_pending_error adds it.
RT_ERROR_STRUCT rt_read_error(COB_THIS* ctx, OB_OBJECT* object, const RT_ERROR_FIELDS& at) {
    return {ctx,
            read_text(ctx, object, at.text),
            read_integer(object, at.number),
            read_integer(object, at.line),
            read_text(ctx, object, at.object_name),
            read_text(ctx, object, at.class_name),
            read_text(ctx, object, at.routine_name)};
}

OB_OBJECT* rt_global_error_object(COB_THIS* ctx) {
    const OBDATA* variable = ob_get_global_var_data(ctx, u"error");
    return variable && variable->is_object() ? variable->instance : nullptr;
}

// --- New exceptions ----------------------------------------------------------------------------------------

namespace {

// Who raises an error may still be reading the operands that he has popped, while a constructor pushes its
// own.
class PoppedOperands {
public:
    explicit PoppedOperands(COB_THIS* ctx)
        : top_(ctx->stack_top),
          size_(std::min(sizeof bytes_, (ctx->stack_capacity - rt_stack_depth(ctx)) * sizeof *top_)) {
        std::copy_n(reinterpret_cast<std::byte*>(top_), size_, bytes_);
    }
    // Writes to the address noted at the start, so the stack must not move while this lives.
    ~PoppedOperands() { std::copy_n(bytes_, size_, reinterpret_cast<std::byte*>(top_)); }

private:
    std::byte bytes_[8 * sizeof(OB_VALUE_SLOT)];
    OB_VALUE_SLOT* top_;
    size_t size_;
};

} // namespace

// While one of the system's classes is being made, a run-time error becomes the spare exception: making
// another one could fail likewise, without end. What a constructor leaves uncaught gives way to the new
// exception.
static OB_OBJECT* make_exception(COB_THIS* ctx, OB_CLASS_KEY key) {
    const PoppedOperands operands(ctx);
    const KeptResult kept(ctx);
    OuterException outer(ctx);
    const uint32_t last_error = ctx->last_error;
    const DepthGuard level(ctx); // no level ends with the constructor: our caller isn't done
    const bool is_of_system = ob_key_group(key) == ctx->sys_group_id;
    // The previous value is kept and put back, since making an instance of another class can raise
    // an error whose own exception is then made within this call.
    const bool making = std::exchange(state_of(ctx).making, is_of_system);
    // An unknown class gives null, as does a failed creation, and rt_exception_for then turns to
    // the spare.
    OB_OBJECT* exception = ob_key_type(key) == OB_NO_CLASS ? nullptr : ob_create_obinst(ctx, key);
    ctx->errors->making = making;
    ctx->last_error = last_error;
    // Needed even though `restore` follows: when no exception was set aside, `restore` does
    // nothing and would leave the constructor's one pending.
    ctx->pending_exception = nullptr;
    outer.restore();
    return exception;
}

bool rt_is_making_exception(const COB_THIS* ctx) {
    return ctx->errors && ctx->errors->making;
}

// Takes the number as rt_normalize_error_id gives it, so division_by_zero arrives as 1.
static uint16_t class_for(int16_t number) {
    switch (number) {
    case 1: return classes::dividebyzeroerror;
    case 2: return classes::nullobjecterror;
    case 69: return classes::rbruntimeerror;
    default: return classes::runtimeerror;
    }
}

// The create event of these classes only finds the place, which the record has. So it is run for those alone
// who watch.
static OB_OBJECT_LOCAL* make_without_event(COB_THIS* ctx, uint16_t handle) {
    // Any of these conditions, or a class that isn't known yet, gives null and sends
    // rt_create_error_object the long way, with constructor and event.
    const bool is_watched =
        ctx->mode != OB_MODE_DEPLOYED || ob_in_development(ctx) || ctx->build_names || rt_is_watched(ctx);
    OB_RUNTIME_CLASS* type = is_watched ? nullptr : rt_known_class(ctx, ctx->sys_group, handle);
    return type ? OB_OBJECT_LOCAL::make(ctx, type, nullptr) : nullptr;
}

// Nobody has any of its texts yet.
static void write_new(COB_THIS* ctx, OB_OBJECT_LOCAL* exception, const RT_ERROR_STRUCT& record) {
    using Field = fields::runtimeerror;
    const std::span<OBDATA> field = exception->allFields();
    rt_copy_text(ctx, &field[Field::text], record.text.c_str());
    rt_copy_text(ctx, &field[Field::objectname], record.object_name.c_str());
    rt_copy_text(ctx, &field[Field::classname], record.class_name.c_str());
    rt_copy_text(ctx, &field[Field::routinename], record.routine_name.c_str());
    field[Field::line].value = static_cast<uint16_t>(record.line);
    field[Field::number].value = static_cast<uint16_t>(record.number);
}

OB_OBJECT* rt_create_error_object(COB_THIS* ctx, const RT_ERROR_STRUCT* record, const char16_t* class_name) {
    const uint16_t handle = class_for(record->number);
    // A class that the caller names goes through its constructor and write_field, as write_new
    // relies on the field order of the system's error classes.
    if (OB_OBJECT_LOCAL* quiet = class_name ? nullptr : make_without_event(ctx, handle)) {
        write_new(ctx, quiet, *record);
        return quiet;
    }
    OB_OBJECT* exception = make_exception(ctx, class_name ? ob_class_by_name(ctx, class_name)
                                                          : ob_class_key(ctx->sys_group_id, handle));
    if (exception)
        rt_write_error(ctx, exception, RT_EXCEPTION_FIELDS, *record);
    return exception;
}

OB_OBJECT* rt_exception_for(COB_THIS* ctx, const RT_ERROR_STRUCT& record, const char16_t* class_name) {
    RT_ERROR_STATE& state = state_of(ctx);
    OB_OBJECT* exception = nullptr;
    // Making one can fail with an error of its own.
    if (!state.making && ob_declared_descriptor(ctx->sys_group, classes::runtimeerror))
        exception = rt_create_error_object(ctx, &record, class_name);
    if (!exception) {
        // There is one spare per context, so whoever still refers to it from an earlier error now
        // reads this one.
        state.spare.record = record;
        state.spare.record.context = ctx;
        exception = &state.spare;
    }
    // Lets rt_pending_error give back the exact id, which the exception's number can't tell.
    state.last_serial = exception->serial;
    state.last_id = record.id;
    return exception;
}

void rt_make_pending(COB_THIS* ctx, OB_OBJECT* exception) {
    // Set before the debugger is told, because it gets just the context and has to find the
    // exception there.
    ctx->pending_exception = exception;
    // The debugger isn't told while an exception is being made, nor when the run is already
    // ending.
    if (rt_has_debugger(ctx) && ctx->error_policy.concerns_debugger() && !ctx->stop &&
        !rt_is_making_exception(ctx))
        rt_debug_exception(ctx);
}

// Null where the place that is told isn't the running instruction's own.
static const uint16_t* told_instruction(const COB_THIS* ctx) {
    const OB_ROUTINE_FRAME* frame = ctx->curr_frame;
    // The running code must be the frame's own and not a system class's, whose place is told as
    // that of a caller. With a native location the pcode position doesn't tell the place.
    const bool is_own = frame && frame->routine->pcode == ctx->pcode_block &&
                        frame->group != ctx->sys_group_id && !ctx->native_location;
    // The pc counts bytes and the code has units of 16 bits: pc 10 is the unit with index 5.
    return is_own ? ctx->pcode_block->code + ctx->pc / 2 : nullptr;
}

const std::shared_ptr<const RT_ERROR_STRUCT>& rt_current_place(COB_THIS* ctx) {
    RT_ERROR_STATE& state = state_of(ctx);
    const uint16_t* instruction = told_instruction(ctx);
    // A null instruction never matches, so such places are described each time. The generation
    // guards against new code that lies at an old address.
    if (!instruction || instruction != state.told_instruction ||
        state.told_generation != ob_code_generation()) {
        state.place = std::make_shared<const RT_ERROR_STRUCT>(rt_describe_place(ctx));
        state.told_instruction = instruction;
        state.told_generation = ob_code_generation();
        // The kept error has the old location in its text and fields, so it goes together with the
        // place.
        state.error = nullptr;
    }
    return state.place;
}

std::shared_ptr<const RT_ERROR_STRUCT> rt_current_error(COB_THIS* ctx, const char16_t* text, uint32_t id) {
    RT_ERROR_STATE& state = state_of(ctx);
    // Has to come before the test below: when the place has changed, this call drops the kept
    // error.
    const RT_ERROR_STRUCT& place = *rt_current_place(ctx);
    // The same error raised again at the same instruction, as in a loop, gets the same record
    // without another being built.
    if (!state.error || state.error->id != id || state.message != text) {
        auto error = std::make_shared<RT_ERROR_STRUCT>(place);
        error->id = id;
        error->number = static_cast<int16_t>(rt_normalize_error_id(ctx, id));
        // Only ids below RT_FIRST_FATAL_ERROR get the location appended; the record's fields tell
        // it in either case.
        error->text = id < RT_FIRST_FATAL_ERROR ? text + place.text : text;
        state.message = text;
        state.error = std::move(error);
    }
    return state.error;
}

void rt_throw(COB_THIS* ctx, OB_OBJECT* exception) {
    RT_ERROR_STATE& state = state_of(ctx);
    std::shared_ptr<const RT_ERROR_STRUCT> place = rt_current_place(ctx);
    // Overwrites the place that the script or its constructor may have filled in. Other classes
    // need not have such fields, and their place is found through the ring alone.
    if (is_runtime_error(ctx, exception))
        write_location(exception, RT_EXCEPTION_FIELDS, *place);
    // Goes from slot 7 back to 0, where the oldest of the 8 throws is overwritten.
    state.last_throw = (state.last_throw + 1) % state.KEPT_THROWS;
    // Noted before the exception becomes pending, so that the place can already be found when the
    // debugger is told.
    state.throws[state.last_throw] = {exception->serial, std::move(place)};
    rt_make_pending(ctx, exception);
}

// Null for what the engine has raised.
static const RT_ERROR_STRUCT* place_of_throw(COB_THIS* ctx, const OB_OBJECT* exception) {
    const RT_ERROR_STATE& state = state_of(ctx);
    // The spare's record has its own place, and it isn't to be matched with a throw.
    if (exception == &state.spare)
        return nullptr;
    for (size_t age = 0; age < state.KEPT_THROWS; ++age) {
        // Goes from the latest throw back: if that is in slot 2, the order is 2, 1, 0, 7 and on to
        // 3. So for an exception thrown more than once the latest place counts. Adding KEPT_THROWS
        // keeps the difference from falling below 0.
        const RT_THROW& one = state.throws[(state.last_throw + state.KEPT_THROWS - age) % state.KEPT_THROWS];
        if (one.place && one.serial == exception->serial)
            return one.place.get();
    }
    return nullptr;
}

// --- The pending one ---------------------------------------------------------------------------------------

uint32_t rt_pending_error(COB_THIS* ctx) {
    OB_OBJECT* exception = ctx->pending_exception;
    if (!exception)
        return 0;
    if (!is_runtime_error(ctx, exception))
        return RT_NO_RUNTIME_ERROR;
    const RT_ERROR_STATE& state = state_of(ctx);
    // The serial shows that this is the exception raised last, whose id was noted. An id of 0
    // means that its record came without a message, and then the number has to do.
    if (exception->serial == state.last_serial && state.last_id)
        return state.last_id;
    // Reverses rt_normalize_error_id for the errors below the fatal ones. For id 0 that gives 1
    // minus the first id, so number 2 leads to the first id plus 1.
    return static_cast<uint32_t>(read_integer(exception, fields::runtimeerror::number) -
                                 rt_normalize_error_id(ctx, 0));
}

std::u16string rt_pending_error_text(COB_THIS* ctx) {
    return ctx->pending_exception ? read_text(ctx, ctx->pending_exception, fields::runtimeerror::text) : u"";
}

std::u16string rt_describe_pending_error(COB_THIS* ctx) {
    OB_OBJECT* exception = ctx->pending_exception;
    if (!exception)
        return u"";
    const RT_ERROR_STRUCT* place = place_of_throw(ctx, exception);
    const std::u16string text = rt_pending_error_text(ctx);
    OB_RUNTIME_CLASS* type = nullptr;
    // A RuntimeError that the engine raised has its location in the text already, so the text is
    // enough. For others the class name goes before it, and the place of the throw after it if the
    // ring still has it.
    if ((!place && is_runtime_error(ctx, exception)) || exception->getClassRef(&type) < 0)
        return text;
    return ob_declared_name(type->group, type->handle) + (u": " + text) + (place ? place->text : u"");
}

// An instance that nothing else holds is left to the collector: no script runs here.
uint32_t rt_take_error(COB_THIS* ctx) {
    // Read first, since the id is found through the exception that is still pending.
    const uint32_t id = rt_pending_error(ctx);
    ctx->pending_exception = nullptr;
    return id;
}

bool rt_take_pending_error(COB_THIS* ctx, RT_ERROR_STRUCT* record) {
    OB_OBJECT* exception = ctx->pending_exception;
    if (!exception)
        return false;
    if (is_runtime_error(ctx, exception)) {
        *record = rt_read_error(ctx, exception, RT_EXCEPTION_FIELDS);
    } else {
        // A throw that has left the ring, or an exception that came without one, gets the current
        // place instead.
        if (const RT_ERROR_STRUCT* place = place_of_throw(ctx, exception))
            *record = *place;
        else
            rt_fill_error_struct(ctx, record, nullptr, RT_NO_RUNTIME_ERROR);
        // Replaces the text copied with the place, which was the bare location;
        // rt_describe_pending_error puts that location at the end again.
        record->text = rt_describe_pending_error(ctx);
        record->number = static_cast<int16_t>(rt_normalize_error_id(ctx, RT_NO_RUNTIME_ERROR));
    }
    // Comes last, because everything above reads the exception while it is pending.
    record->id = rt_take_error(ctx);
    return true;
}

size_t rt_exceptions_on_way(const COB_THIS* ctx) {
    size_t count = ctx->pending_exception ? 1 : 0;
    // Those set aside count only if no level mark has been removed from under them or added since:
    // with 2 marks now, one set aside at 2 counts and one set aside at 1 doesn't.
    if (ctx->errors)
        count += std::ranges::count_if(ctx->errors->set_aside,
                                       [&](size_t marks) { return marks >= ctx->level_marks.size(); });
    return count;
}

// Has to be matched by `restore`, as there is no destructor that would take the entry off the
// state's list.
void OuterException::set_aside() {
    state_of(ctx_).set_aside.push_back(ctx_->level_marks.size());
    is_set_aside_ = true;
    // Asked while the exception is still pending; the nested call may raise errors that overwrite
    // the state's last id.
    id_ = rt_pending_error(ctx_);
    exception_ = std::exchange(ctx_->pending_exception, nullptr);
    // Registered as a holder, so the instance lives through the nested call. If a script destroys
    // it all the same, the pointer becomes null, which `put_back` looks for.
    ob_insert_instance_ref(ctx_, exception_, &exception_);
    // An error in the nested call may fill the spare anew, so its record is copied here.
    if (const SpareException& spare = state_of(ctx_).spare; exception_ == &spare)
        spare_ = std::make_unique<RT_ERROR_STRUCT>(spare.record);
}

void OuterException::put_back() {
    RT_ERROR_STATE& state = state_of(ctx_);
    // The exceptions set aside nest as the calls do, so the last entry belongs to this one.
    state.set_aside.pop_back();
    is_set_aside_ = false;
    // The exception was destroyed meanwhile. What the call has left stays pending, and only
    // without such a one is the null object error raised.
    if (!exception_) {
        if (!ctx_->pending_exception)
            rt_error(ctx_, errors::null_object);
        return;
    }
    if (spare_)
        state.spare.record = std::move(*spare_);
    // With the serial and the id back in place, rt_pending_error answers as it did before the
    // call.
    state.last_serial = exception_->serial;
    state.last_id = id_;
    ctx_->pending_exception = exception_;
    // Gives up the hold without deleting the instance, which may have no other holder now that it
    // is pending again.
    ob_clear_instance_ref_no_del(ctx_, &exception_);
}
