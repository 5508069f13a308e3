/*
 * Performs in the object's session the operation that a marshaler carries, and has the marshaler
 * write the outcome. `create` chooses a request by kind; `execute` finds the object, corrects the
 * member's number if a digest came along, and calls `perform` within ob_work_for. There errors are
 * kept for the caller, and a pending exception is turned into an OB_REMOTE_ERROR. `perform`
 * answers KX_OK, KX_FAIL when an error is pending or nothing more is known, or another negative
 * status as a refusal. Values arrive through ArrivedArguments or ArrivedValue, which can run
 * scripts, so the object is looked at again after that.
 */
#include "distrib/oborequest.h"

#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtcall.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obcollect.h"
#include "h/obhost.h"
#include "h/obremote.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/slots.h"

#include <algorithm>
#include <list>
#include <ranges>

// --- The frame ---------------------------------------------------------------------------------------------

namespace {

// Destroying and releasing count as calls here, since they have no text of their own.
uint32_t general_error(OB_REQUEST_KIND kind) {
    const bool is_access = kind == OB_REQUEST_KIND::GetProperty || kind == OB_REQUEST_KIND::SetProperty;
    return is_access ? errors::ole_access_failed : errors::ole_call_failed;
}

const char16_t* shown(const std::u16string& member_name) {
    return member_name.empty() ? u"<unknown>" : member_name.c_str();
}

// A record has all that a plain RuntimeError tells, but not the fields of its heirs.
bool fits_record(OB_OBJECT* exception) {
    // The number is taken as the last field of a plain RuntimeError. If its index were 2, a class
    // with 3 fields would fit and one with 4 wouldn't. A class that can't be read counts as
    // fitting, so the record alone is sent.
    OB_RUNTIME_CLASS* type = nullptr;
    return exception->getClassRef(&type) < 0 || type->field_count <= fields::runtimeerror::number + 1;
}

std::optional<OB_REMOTE_ERROR> take_error(COB_THIS* ctx, OB_CALLER caller) {
    if (!ctx->pending_exception)
        return std::nullopt;
    OB_REMOTE_ERROR error;
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx, ctx->pending_exception);
    error.class_name = OB_FOREIGN_CLASS(ctx, type).name();
    // The number alone doesn't tell, since scripts can set it, and so does an error from a further server.
    error.is_runtime_error =
        rt_pending_error(ctx) != RT_NO_RUNTIME_ERROR ||
        ob_is_class_descendant(ctx, ob_class_key(ctx->sys_group_id, classes::runtimeerror), type, nullptr);
    const bool is_thrown = !error.is_runtime_error;
    // The text is read while the exception is still pending, because rt_take_pending_error below
    // takes it away.
    const std::u16string message = is_thrown ? rt_pending_error_text(ctx) : u"";
    // A caller in this process gets a copy of the exception whenever the record would lose
    // something. If the copy can't be made, it is emptied, and the record and the class name have
    // to do.
    if (caller == OB_CALLER::InProcess && (is_thrown || !fits_record(ctx->pending_exception)) &&
        !ob_marshal_copy(ctx, ctx->pending_exception, &error.copy))
        error.copy = {};
    rt_take_pending_error(ctx, &error.record);
    // The record leaves this session, so it must not point back to it. Whoever raises it again
    // puts in his own context.
    error.record.context = nullptr;
    // A caller outside gets no copy, so the text has to name the class: a class "stock:Shortage"
    // with the message "none left" becomes "stock:Shortage: none left", and without a message just
    // the class name.
    if (is_thrown && caller == OB_CALLER::Outside)
        error.record.text = message.empty() ? error.class_name : error.class_name + u": " + message;
    kx_log(ctx, OB_LOG_ERRORS, u"%s\n", error.record.text.c_str());
    return error;
}

// A record that needs no script to run.
OB_REMOTE_ERROR general_failure(COB_THIS* ctx, const OB_IMARSHALING& operation, int32_t refusal) {
    OB_REMOTE_ERROR error = {refusal};
    // A value that was refused has left its reason in `fault`, which tells more than the general
    // text below.
    if (operation.fault.getErrorCode() < 0) {
        error.record = operation.fault.getRuntimeError();
        return error;
    }
    const uint32_t id = general_error(operation.kind);
    error.record.text = rt_format_message(id, std::array{ShrValue(shown(operation.member_name))});
    // The record has 16 bits for the number, so the id is normalized before it is narrowed.
    error.record.number = static_cast<int16_t>(rt_normalize_error_id(ctx, id));
    return error;
}

} // namespace

void ob_raise_refusal(COB_THIS* ctx, int32_t refusal, OB_REQUEST_KIND kind, const std::u16string& member_name,
                      bool by_name) {
    if (ctx->pending_exception)
        return;
    // KX_FAIL says no more than that the access or call failed, so the text names the member. A
    // destroyed object is reported like a null one, and other refusals go to
    // rt_report_call_failure with the error for a missing function.
    if (refusal == KX_FAIL)
        _rt_formatted_error(ctx, general_error(kind), shown(member_name));
    else if (refusal == KX_BAD_POINTER)
        rt_error(ctx, errors::null_object);
    else
        rt_report_call_failure(ctx, refusal,
                               by_name ? errors::no_dynamic_function : errors::no_such_function);
}

void OB_IMARSHALING::refuse(COB_THIS* ctx, int32_t refusal) {
    ob_raise_refusal(ctx, refusal, kind, member_name, member == OB_BY_NAME);
}

std::optional<OB_REMOTE_ERROR> ob_work_for(COB_THIS* ctx, OB_CALLER caller,
                                           const std::function<void()>& work) {
    // The order matters: the frame is begun, the policy is set, the work is done, and its
    // exception is taken while both still hold. Only then is the policy restored and the frame
    // ended, so nothing that the work raised is left pending for the code around it. The caller
    // gets the error as a value.
    RT_HOST_FRAME frame;
    rt_host_call_begin(ctx, &frame);
    std::optional<OB_REMOTE_ERROR> error;
    {
        const ErrorPolicyScope policy(ctx->error_policy, RT_ERRORS_TO_CALLER);
        work();
        error = take_error(ctx, caller);
    }
    rt_host_call_end(ctx, &frame);
    return error;
}

bool ob_is_open_member_call(COB_THIS* ctx, OB_CLASS_KEY type, const OB_IMARSHALING& call) {
    // One comparison of the slot serves both classes only as long as their numbers agree.
    static_assert(slots::omobject::invoke_method == slots::rbobject::invoke_method);
    const auto is_a = [&](uint16_t system_class) {
        return ob_is_class_descendant(ctx, ob_class_key(ctx->sys_group_id, system_class), type, nullptr);
    };
    return call.kind == OB_REQUEST_KIND::Invoke && call.member == slots::omobject::invoke_method &&
           (is_a(classes::omobject) || is_a(classes::rbobject));
}

OB_OBJECT_REQUEST::OB_OBJECT_REQUEST(OB_IMARSHALING& marshaler)
    : OB_REQUEST(marshaler.is_synchronous ? SYNCHRONOUS : REMOTE), marshaler(&marshaler) {
    // A marshaler that has a number already gives it to the request. With 0 the request keeps the
    // one it was made with. Either way both have the same number afterwards, by which the reply
    // finds its request.
    if (marshaler.sequence_number)
        sequence_number = marshaler.sequence_number;
    marshaler.sequence_number = sequence_number;
}

// The member's number in the class as this session has it. None has the one for a member that has changed.
static uint32_t present_member(COB_THIS* ctx, const OB_IMARSHALING& operation, OB_OBJECT* object) {
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx, object);
    if (operation.kind == OB_REQUEST_KIND::Invoke) {
        constexpr uint32_t NO_SLOT = OB_BY_NAME - 1; // OB_NO_ID would make it a call by name
        // Events are looked up with a plus before the name, so an event `changed` is sought as
        // `+changed`. A slot that is found, say 7, passes `min` unchanged, while OB_NO_ID is
        // lowered to NO_SLOT, by which nothing can be called.
        const std::u16string name = (operation.is_event ? u"+" : u"") + operation.member_name;
        return std::min(NO_SLOT, rt_present_slot(ctx, ob_resolve_class(ctx, type), operation.member,
                                                 name.c_str(), operation.member_digest));
    }
    const std::vector<uint32_t> fields = ob_named_fields(ctx, type);
    // The position of the digest is the field's number. With 3 fields, a digest found second gives
    // 1, and a missing one gives 3, which is past the end of the list.
    return static_cast<uint32_t>(std::ranges::find(fields, operation.member_digest) - fields.begin());
}

// A caller in this process raises a refusal himself, so that it tells his own line.
int32_t OB_OBJECT_REQUEST::execute(COB_THIS* ctx) {
    OB_IMARSHALING& operation = *marshaler;
    int32_t status = KX_FAIL;
    std::optional<OB_REMOTE_ERROR> error =
        ob_work_for(ctx, operation.is_outside ? OB_CALLER::Outside : OB_CALLER::InProcess, [&] {
            // The target gives no object once that is destroyed. This is left to `perform`, since
            // for some kinds it is no failure.
            OB_OBJECT* const object = operation.target ? operation.target->getObject() : nullptr;
            if (object && operation.member_digest)
                operation.member = present_member(ctx, operation, object);
            status = perform(ctx, object);
            // For a caller outside, a refusal is raised here, inside the work, so that take_error
            // finds it like any other exception. KX_FAIL is left out, because it names no
            // particular refusal.
            if (status < 0 && status != KX_FAIL && operation.is_outside)
                operation.refuse(ctx, status);
            if (ctx->pending_exception)
                operation.replyException(ctx->pending_exception);
        });
    ob_get_local_session(ctx)->checkPrincipal();
    // An exception takes precedence. Without one, a negative status still has to become an error,
    // or the caller would see success. The refusal goes along, and a caller in this process raises
    // it from that.
    if (!error && status < 0)
        error = general_failure(ctx, operation, status);
    if (error)
        operation.writeErrorReply(std::move(*error));
    else
        operation.writeReply();
    // The failure of an operation belongs in the reply. For the queue the request is done.
    return KX_OK;
}

// A request that won't be executed still gets its error reply, so that a caller who waits for it
// isn't left waiting.
int32_t OB_OBJECT_REQUEST::abort(COB_THIS* ctx) {
    return marshaler->writeErrorReply(general_failure(ctx, *marshaler, KX_FAIL));
}

// --- Calls -------------------------------------------------------------------------------------------------

namespace {

// The arguments of a call, with the variables behind those passed by reference.
class ArrivedArguments {
public:
    // The arguments of a checked call are compared with the routine's parameters.
    ArrivedArguments(OB_BORDER border, bool is_checked) : border_(border), is_checked_(is_checked) {}
    // This body runs before the members are destroyed, so the packets go first and the variables
    // behind them afterwards. It also frees the cell at which `receive` stopped.
    ~ArrivedArguments() {
        for (OBDATA& cell : cells) {
            if (cell.is_packet())
                rtReferenceArgFree(border_.ctx, &cell);
            else
                rtDataFree(border_.ctx, &cell);
        }
    }

    // The parameters are given when the routine is known and the caller isn't trusted.
    bool receive(const std::vector<OB_MARSHALED_ARGUMENT>& arguments,
                 std::span<const OB_DECLARED> parameters) {
        // Until all arguments are there, instances hang on cells that the collector doesn't know.
        const CollectorPause pause(border_.ctx);
        // The full size is made at once, so the cells don't move while they are being filled.
        cells.resize(arguments.size());
        for (size_t i = 0; i < cells.size(); ++i) {
            // An argument without a parameter is taken as any type: with 3 arguments and 2
            // parameters, the third is. That also holds for all of them when no parameters are
            // given.
            if (!receive(arguments[i], i < parameters.size() ? &parameters[i] : nullptr, &cells[i]))
                return false;
        }
        return true;
    }

    bool send_back(std::vector<OB_MARSHALED_ARGUMENT>& arguments) {
        // `receive` has made one variable for each argument by reference, in the same order, so
        // the two sequences are walked in step.
        auto variable = variables_.begin();
        for (auto& [value, by_reference] : arguments) {
            if (!by_reference)
                continue;
            // Marshaling empties the whole value, including the class that the caller's variable
            // was declared with. A peer needs that again, so it is saved and put back.
            OB_FOREIGN_CLASS as_class = std::move(value.as_class);
            if (!ob_marshal_passed(border_, &variable->cell, variable->group, &value))
                return false;
            if (border_.isOutside())
                value.as_class = std::move(as_class);
            ++variable;
        }
        return true;
    }

    std::vector<OBDATA> cells;

private:
    bool receive(const OB_MARSHALED_ARGUMENT& argument, const OB_DECLARED* parameter, OBDATA* cell) {
        const OB_DECLARED declared = parameter ? *parameter : OB_DECLARED{};
        if (!argument.by_reference)
            return receive_value(argument.value, declared, cell);
        // A list, unlike a vector, leaves its elements where they are when it grows, so packets
        // made earlier still point to their variables.
        ArrivedValue& variable = variables_.emplace_back(border_);
        if (!variable.receive(argument.value, declared))
            return false;
        // The variable gets the declared type, not that of the value that has arrived. Otherwise
        // the routine couldn't store a different type in an `any`, or another object of the
        // declared class.
        if (parameter && ob_key_type(declared.type) == OB_ANY && !declared.array) {
            variable.cell.declared = OB_DECLARED_ANY;
        } else if (parameter && variable.cell.is_object()) {
            variable.cell.type = ob_key_type(declared.type);
            variable.group = ob_key_group(declared.type);
        }
        return rtReferenceArgCreate(border_.ctx, cell, &variable.cell, variable.group);
    }

    // A cell without an instance or an array doesn't tell in which group its class is read, but a packet
    // does. A routine that takes it by reference can store an object in the variable behind it.
    bool receive_value(const OB_MARSHALED& value, OB_DECLARED declared, OBDATA* cell) {
        uint16_t group;
        if (!ob_unmarshal(border_, value, declared, cell, &group, OB_HOLDER_ROOT))
            return false;
        // An array or an instance knows its own class. What remains is, for example, a null object
        // or an enumerated value whose handle makes sense only within a group.
        const bool tells_group = cell->is_array() || (cell->is_object() && cell->instance);
        if (!is_checked_ || ob_handle_kind(cell->type) != OB_HANDLE_GROUP || tells_group)
            return true;
        ArrivedValue& variable = plain_values_.emplace_back(border_);
        // The value moves into the variable, and its cell becomes the packet. So it is freed once,
        // with plain_values_.
        variable.cell = *cell;
        return rtReferenceArgCreate(border_.ctx, cell, &variable.cell, group);
    }

    const OB_BORDER border_;
    const bool is_checked_;
    std::list<ArrivedValue> variables_;
    // Kept apart from variables_, since one more element there would put send_back out of step.
    std::list<ArrivedValue> plain_values_;
};

// The arguments of an open member, listed for the function that calls it. They stay where they are.
class OpenMemberList {
public:
    OpenMemberList(COB_THIS* ctx, std::span<OBDATA> arguments) : ctx_(ctx) {
        const OB_CLASS_KEY any = ob_class_key(OB_NO_GROUP, OB_ANY);
        // There must be at least OB_OPEN_MEMBER_HEAD arguments. `perform` ensures it by coming
        // here only when an argument behind the head is passed by reference.
        const std::span<OBDATA> listed = arguments.subspan(OB_OPEN_MEMBER_HEAD);
        const auto count = static_cast<uint32_t>(listed.size());
        // Without memory the list is null; the loop then does nothing, and the conversion to bool
        // tells the caller not to make the call.
        list_ = ot_array_create_cells(ctx, any, ot_type_node_flags(ctx, any), nullptr, count);
        for (uint32_t i = 0; list_ && i < count; ++i)
            *ob_narray_cell(list_, i) = ob_node(listed[i].value, listed[i].flags, listed[i].type);
        std::ranges::copy(arguments.first(OB_OPEN_MEMBER_HEAD), cells);
        // The function gets the head and one array. Of three arguments behind the head it sees a
        // single cell, an array with three elements.
        cells[OB_OPEN_MEMBER_HEAD] = ob_node(list_, OB_NEW_ARRAY, OB_ANY);
        for (OBDATA& cell : cells)
            cell.flags |= OB_REF_READONLY;
    }
    ~OpenMemberList() {
        if (list_)
            ob_narray_free(ctx_, list_);
    }
    // A second owner would free the same array again.
    OpenMemberList(const OpenMemberList&) = delete;
    OpenMemberList& operator=(const OpenMemberList&) = delete;

    explicit operator bool() const { return list_; }
    OBDATA cells[OB_OPEN_MEMBER_HEAD + 1];

private:
    COB_THIS* const ctx_;
    OB_NARRAY* list_;
};

// Empty when the member has no prototype: arguments are then received as any type, and the result
// is sent as it is.
struct Declaration {
    std::vector<OB_DECLARED> parameters;
    OB_CLASS_KEY result = OB_NO_CLASS_KEY;
};

Declaration declaration_of(COB_THIS* ctx, OB_OBJECT* object, uint32_t vtable_id) {
    OB_GROUP* group;
    uint16_t handle = ob_get_obinst_class(ctx, object, &group);
    // The group and the handle are passed by address, so the types below are read in the group
    // that the lookup leaves there.
    const OB_PROTO_ENTRY* entry = ob_get_prototype(ctx, &group, &handle, vtable_id);
    if (!entry)
        return {};
    Declaration found = {{}, ob_class_key(group->id, entry->prototype->return_type)};
    for (uint32_t i = 0; i < entry->prototype->argument_count(); ++i) {
        const OB_ARGUMENT& parameter = ob_proto_arguments(group, entry->prototype)[i];
        // A variable list declares no type for a single argument. Left out here, its arguments are
        // received as any type.
        if (parameter.passing() != OB_VARIABLE_LIST)
            found.parameters.push_back({ob_class_key(group->id, parameter.type), parameter.is_array()});
    }
    return found;
}

class OB_OREQ_INVOKE final : public OB_OBJECT_REQUEST {
public:
    explicit OB_OREQ_INVOKE(OB_IMARSHALING& marshaler) : OB_OBJECT_REQUEST(marshaler) {}

private:
    // Within the process a call by slot is one that the compiler has checked. Where a proxy takes one from
    // outside, it needs nothing but arguments of the declared types.
    int32_t perform(COB_THIS* ctx, const WeakHolder& object) override {
        if (!object)
            return KX_BAD_POINTER;
        OB_IMARSHALING& call = *marshaler;
        const auto is_behind_head = call.arguments | std::views::drop(OB_OPEN_MEMBER_HEAD);
        // When such a call passes variables behind the head, they must reach the function as
        // packets inside its list. Without any, the call takes the ordinary path below.
        if (std::ranges::any_of(is_behind_head, &OB_MARSHALED_ARGUMENT::by_reference) &&
            ob_is_open_member_call(ctx, ob_get_obinst_class_hndl(ctx, object.get()), call))
            return call_open_member(ctx, object);
        const bool by_name = call.member == OB_BY_NAME;
        // A call by name is checked wherever it comes from, a call by slot only if it comes from
        // outside, is no accessor and meets an object of this session. The same answer decides how
        // plain values are wrapped and which function makes the call.
        const bool is_checked = by_name || (call.is_outside && !call.is_accessor && !object->isProxy());
        ArrivedArguments arguments(call.border(ctx), is_checked);
        const Declaration declared = by_name ? Declaration{} : declaration_of(ctx, object.get(), call.member);
        const std::span parameters(declared.parameters);
        // Receiving can run scripts, and one of them may destroy the object. So the weak holder is
        // asked again before the call.
        if (!arguments.receive(call.arguments, call.is_outside ? parameters : parameters.first(0)) || !object)
            return KX_FAIL;

        const auto count = static_cast<uint32_t>(arguments.cells.size());
        OBDATA* cells = arguments.cells.data();
        // Cleared so that send_result can't take the result of an earlier call for this one's.
        ctx->call_return = nullptr;
        const int32_t status =
            !call.is_synchronous && ob_is_remote_instance(object.get()) ? post_on(object.get(), count, cells)
            : is_checked ? ob_invoke_checked(ctx, object.get(), call.member, call.member_name.c_str(),
                                             call.is_event, count, cells, nullptr)
                         : object->invokeStatic(nullptr, call.member, count, cells, nullptr);
        if (status < 0)
            return ctx->stop ? KX_FAIL : status; // that is no fault of the call
        // Nobody waits for a posted call, so its result is freed, and its variables aren't sent
        // back.
        if (!call.is_synchronous) {
            rtReturnValFree(ctx);
            return KX_OK;
        }
        // Both have to be marshaled. If either is refused, the caller gets an error instead of
        // half an outcome.
        return send_result(ctx, declared.result) && arguments.send_back(call.arguments) ? KX_OK : KX_FAIL;
    }

    int32_t call_open_member(COB_THIS* ctx, const WeakHolder& object) {
        OB_IMARSHALING& call = *marshaler;
        ArrivedArguments arguments(call.border(ctx), false);
        const Declaration declared = declaration_of(ctx, object.get(), call.member);
        // Only the head is compared with declarations, and `min` covers a member that declares
        // fewer parameters or has no prototype. What lies behind the head is received as any type.
        const size_t known =
            call.is_outside ? std::min<size_t>(OB_OPEN_MEMBER_HEAD, declared.parameters.size()) : 0;
        if (!arguments.receive(call.arguments, std::span(declared.parameters).first(known)) || !object)
            return KX_FAIL;
        // Declared after the arguments and so destroyed before them: the array goes while the
        // cells that it lists still exist.
        OpenMemberList listed(ctx, arguments.cells);
        ctx->call_return = nullptr;
        const int32_t status = !listed ? KX_FAIL
                                       : object->invokeStatic(nullptr, call.member, std::size(listed.cells),
                                                              listed.cells, nullptr);
        if (status < 0)
            return ctx->stop ? KX_FAIL : status;
        // The listed packets point to the variables in `arguments`, so what the function stored
        // through its list is sent back from there.
        return send_result(ctx, declared.result) && arguments.send_back(call.arguments) ? KX_OK : KX_FAIL;
    }

    // A posted call that is to go further stays a posted one. Waiting for it here could be for ever, since
    // the object's session may be waiting for this one.
    int32_t post_on(OB_OBJECT* proxy, uint32_t count, OBDATA* cells) {
        const OB_IMARSHALING& call = *marshaler;
        return call.member == OB_BY_NAME
                   ? proxy->invokeDynamicAsync(nullptr, call.is_event, call.member_name.c_str(), count, cells)
                   : proxy->invokeStaticAsync(nullptr, call.member, count, cells);
    }

    // A subroutine has no result, and an event that isn't scripted has a null one without a type. The element
    // of an array can have its enumeration's handle of any group, so the declaration tells which one it is.
    bool send_result(COB_THIS* ctx, OB_CLASS_KEY declared) {
        // Read before ot_take_return_val takes the result away.
        const bool is_stored = ctx->call_return && ctx->call_return->node.slot.flags & RT_SLOT_RETURNED;
        uint16_t group;
        OB_VALUE_SLOT* result = ot_take_return_val(ctx, &group);
        const bool is_enumerated = ob_names_class(ob_key_type(declared)) && ob_is_class_enum(ctx, declared);
        if (result && is_enumerated && ob_names_class(result->node.type) && !result->node.is_array()) {
            // Type and group are replaced together, because the handle can only be read in its own
            // group.
            result->node.type = ob_key_type(declared);
            group = ob_key_group(declared);
        }
        bool sent = true;
        // The marshaled result starts as null, so a subroutine has to clear that flag: it sends 0,
        // while a null without a type that was really returned keeps OB_NULL. The caller can tell
        // the two apart.
        if (result && result->node.type != OB_VOID)
            sent = ob_marshal_passed(marshaler->border(ctx), &result->node, group, &marshaler->result);
        else
            marshaler->result.flags = is_stored ? result->node.flags & OB_NULL : 0;
        // Freed only now that it has been marshaled. An owned blob on its way out has already been
        // taken from the cell.
        rtReturnValFree(ctx);
        return sent;
    }
};

// --- Fields ------------------------------------------------------------------------------------------------

class OB_OREQ_SET_PROP final : public OB_OBJECT_REQUEST {
public:
    explicit OB_OREQ_SET_PROP(OB_IMARSHALING& marshaler) : OB_OBJECT_REQUEST(marshaler) {}

private:
    int32_t perform(COB_THIS* ctx, const WeakHolder& object) override {
        // A missing object is a refusal of its own; whatever goes wrong later is a plain failure.
        return !object ? KX_BAD_POINTER : store(ctx, object) ? KX_OK : KX_FAIL;
    }

    bool store(COB_THIS* ctx, const WeakHolder& object) {
        OB_IMARSHALING& operation = *marshaler;
        OB_DECLARED declared;
        // Within the process the value is accepted as any type here. From outside it must fit the
        // field's declaration, and a field without one can't be set.
        if (operation.is_outside) {
            OBDATA field;
            if (!ob_get_declaration(object.get(), operation.member, &field))
                return false;
            declared = ob_declared_field(ctx, object.get(), field);
            // For a single item the value is an element, not an array: item 5 of an array of
            // numbers expects a number.
            declared.array = declared.array && !operation.item;
        }
        // Lasts until the value is stored, since before that the collector can't see what it
        // holds.
        const CollectorPause pause(ctx);
        ArrivedValue value(operation.border(ctx));
        if (!value.receive(operation.arguments.front().value, declared) || !object)
            return false;
        if (!operation.item)
            return object->setProperty(operation.member, &value.cell) >= 0 &&
                   tell(ctx, object, FN_FieldUpdate);
        // The array is in another session, so the item is sent on and growth is judged there.
        if (ob_is_remote(object.get()))
            return ob_store_remote_item(object.get(), operation.member, *operation.item, &value.cell);
        if (operation.is_outside && grows_far(object.get()))
            return false;
        const uint32_t group = ob_key_group(ob_get_obinst_class_hndl(ctx, object.get()));
        // The element is asked for only after the check on growth, as this access can extend the
        // array. The object is tested once more before anything is stored.
        OBDATA* element = ot_get_field_item_lv(ctx, object.get(), operation.member, *operation.item);
        return element && object && ot_set_lvalue(ctx, group, element, &value.cell, false) &&
               tell(ctx, object, FN_FieldItemUpdate);
    }

    // A short message from outside can't make an array take much memory: that takes the whole array.
    bool grows_far(OB_OBJECT* object) const {
        // With 100 elements in use, item 4195 is still accepted and 4196 is refused. The sum is
        // made in 64 bits so that it can't wrap for a very long array.
        constexpr uint32_t MOST_GROWTH = 4096;
        OBDATA field;
        return object->getProperty(marshaler->member, &field) >= 0 && field.is_array() && !field.is_null() &&
               *marshaler->item >= uint64_t{field.array->used()} + MOST_GROWTH;
    }

    // A system object acts on some of its fields, as after an assignment by a script of its own session.
    bool tell(COB_THIS* ctx, const WeakHolder& object, OB_UPDATE_CALLBACK update) const {
        // If the object has gone by now, the value was stored all the same, so this is a success.
        // For a proxy there is nothing to do here. A field set as a whole is reported with item 0.
        return !object || ob_is_remote(object.get()) ||
               update(ctx, object.get(), marshaler->member, marshaler->item.value_or(0));
    }
};

class OB_OREQ_GET_PROP final : public OB_OBJECT_REQUEST {
public:
    explicit OB_OREQ_GET_PROP(OB_IMARSHALING& marshaler) : OB_OBJECT_REQUEST(marshaler) {}

private:
    int32_t perform(COB_THIS* ctx, const WeakHolder& object) override {
        if (!object)
            return KX_BAD_POINTER;
        const uint16_t group = ob_key_group(ob_get_obinst_class_hndl(ctx, object.get()));
        OBDATA field;
        const bool is_read = object->getProperty(marshaler->member, &field) >= 0 &&
                             ob_marshal(marshaler->border(ctx), field, group, &marshaler->result);
        return is_read ? KX_OK : KX_FAIL;
    }
};

// --- The end -----------------------------------------------------------------------------------------------

class OB_OREQ_DESTROY final : public OB_OBJECT_REQUEST {
public:
    explicit OB_OREQ_DESTROY(OB_IMARSHALING& marshaler) : OB_OBJECT_REQUEST(marshaler) {}

private:
    int32_t perform(COB_THIS* ctx, const WeakHolder& object) override {
        // An object that has gone already is destroyed as desired, so that succeeds. If destroying
        // fails or leaves an exception, the reference is kept.
        if ((object && !ob_destroy_rtinst(ctx, object.get())) || ctx->pending_exception)
            return KX_FAIL;
        marshaler->releaseTargetReference();
        return KX_OK;
    }
};

class OB_OREQ_RELEASE final : public OB_OBJECT_REQUEST {
public:
    explicit OB_OREQ_RELEASE(OB_IMARSHALING& marshaler) : OB_OBJECT_REQUEST(marshaler) {}

private:
    int32_t perform(COB_THIS* ctx, const WeakHolder&) override {
        // The reference goes first, so that the session can then find the object unreferenced. The
        // object itself isn't needed, so it isn't tested.
        marshaler->releaseTargetReference();
        ob_get_local_session(ctx)->releaseUnreferenced();
        return KX_OK;
    }
};

} // namespace

Counted<OB_OBJECT_REQUEST> OB_OBJECT_REQUEST::create(OB_IMARSHALING& marshaler) {
    // Each request gets the marshaler and, through it, the operation's data. A kind without a case
    // of its own is treated as a release.
    switch (marshaler.kind) {
    case OB_REQUEST_KIND::Invoke: return new OB_OREQ_INVOKE(marshaler);
    case OB_REQUEST_KIND::SetProperty: return new OB_OREQ_SET_PROP(marshaler);
    case OB_REQUEST_KIND::GetProperty: return new OB_OREQ_GET_PROP(marshaler);
    case OB_REQUEST_KIND::Destroy: return new OB_OREQ_DESTROY(marshaler);
    default: return new OB_OREQ_RELEASE(marshaler);
    }
}
