/*
 * Turns what a caller gives into arguments that a routine can take, and settles which routine that
 * is. ob_prepare_call runs CallPreparation, which copies the arguments into one block, finds the
 * routine by name or slot, checks access and count, and then fits each argument to its parameter.
 * The steps depend on their order, since each reads what the earlier ones left in the request and
 * in the prepared call. For each argument, copies records whether the caller, the call or the
 * routine owns its data. After a failure ob_free_call_arguments releases by that record whatever
 * isn't the caller's.
 */
#include "classes/calls/obcallarg.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obrtclass.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "core/values/otconvert.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtfind.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "kx_errors.h"

#include <algorithm>
#include <memory_resource>
#include <span>
#include <vector>

namespace {

constexpr uint16_t reference_kind(const OBDATA& node) {
    return node.flags & OB_REFERENCE;
}
// Replaces only the reference bits and leaves the other flags as they are.
void set_reference_kind(OBDATA* node, uint16_t kind) {
    node->flags = static_cast<uint16_t>((node->flags & ~OB_REFERENCE) | kind);
}
bool has_data(const OBDATA& node) {
    return node.storage() == OB_KIND_POINTER && node.value;
}
bool is_empty_packet(const OBDATA& node) { // what a reference is that couldn't be made
    return node.is_packet() && !node.packet;
}
// Tells whether the call may take over the data instead of copying it: a plain value, not an
// object, whose data ot_owns_data confirms. A slot with a zero value never qualifies, so data that
// was taken once isn't taken or freed again.
bool is_handed_over(const COB_THIS* ctx, const OBDATA* given) {
    return reference_kind(*given) == OB_REF_PLAIN && has_data(*given) && !given->is_object() &&
           ot_owns_data(ctx, given);
}

// --- Packets of posted calls -------------------------------------------------------------------------------

// The caller's variable is gone when a posted call runs: the packet leads to a cell of its own, with the
// value that the variable had.
OB_REFPAK* make_posted_packet(COB_THIS* ctx, const OBDATA& argument) {
    const OB_REFPAK* packet = argument.packet;
    // Only a packet that leads to a cell needs the steps below; other kinds are copied as a whole.
    if (OBDATA copy; packet->kind != OB_REFPAK_CELL)
        return rtDataCopy(ctx, &copy, &argument, false) ? copy.packet : nullptr;
    // If the variable can't be reached, the new packet gets an empty cell.
    const OBDATA* variable = rt_argument_cell(ctx, packet->cell);
    OB_REFPAK* own = ot_build_detached_refpak(ctx, variable ? *variable : OBDATA{}, packet->group);
    if (!own)
        return nullptr;
    // The new cell starts out with the variable's own contents. It is marked as plain and its
    // value duplicated, or it would still share data with the caller's variable.
    set_reference_kind(own->cell, OB_REF_PLAIN);
    if (ot_dup_node_value(ctx, packet->group, own->cell, true, OT_ROOT_HOLDER))
        return own;
    ot_free_refpak(ctx, own);
    return nullptr;
}

// --- Preparation -------------------------------------------------------------------------------------------

class CallPreparation {
public:
    CallPreparation(COB_THIS* ctx, OB_CALL_REQUEST* request, OB_PREPARED_CALL* call)
        : ctx_(ctx), request_(request), call_(call), by_name_(request->vtable_id == OB_BY_NAME),
          optional_(by_name_ && request->event == OB_CALL_OPTIONAL) {}

    int32_t prepare() {
        if (const int32_t failure = take_arguments())
            return failure;
        // Checked before the search, so that a reference that couldn't be made is reported as such
        // and not as a routine that wasn't found.
        if (std::any_of(call_->arguments, call_->arguments + request_->count, is_empty_packet))
            return OB_REFERENCE_ARGUMENT;
        if (by_name_) {
            // An optional call may find nothing, so ob_optional_result decides what such a failure
            // amounts to. The same goes for missing access below.
            if (const int32_t failure = find_by_name())
                return optional_ ? ob_optional_result(failure) : failure;
        }
        if (!find_prototype())
            return OB_UNKNOWN_NAME;
        if (!may_call())
            return optional_ ? ob_optional_result(OB_NO_ACCESS) : OB_NO_ACCESS;
        // The count comes first: pass_arguments indexes the parameters by argument number and
        // relies on it.
        return fits_count() && pass_arguments() ? KX_OK : KX_FAIL;
    }

private:
    // --- What the caller gave ---

    RT_ARGUMENTS given() const { return request_->given(ctx_); }

    // The arguments with their groups and owners in one block, and the data of plain ones with them.
    int32_t take_arguments() {
        const uint32_t count = request_->count;
        if (!count)
            return KX_OK;
        // Without an array the arguments lie on the stack. If it holds fewer than the request
        // claims, nothing is read from it.
        if (!request_->arguments && ctx_->stack_top - ctx_->stack_base < int64_t{count})
            return KX_FAIL;
        // The arrays follow each other from the widest element to the narrowest, so each is
        // aligned without padding. With 3 arguments the groups start after 3 nodes and the copies
        // 6 bytes further on.
        constexpr uint32_t SIZE = sizeof(OBDATA) + sizeof(uint16_t) + sizeof(uint8_t);
        auto* block = shr_alloc_array<uint8_t>(ctx_->heap, size_t{SIZE} * count, ctx_->session_subpool);
        if (!block) {
            // Nothing has been taken over yet, so the data meant for the call is freed in the
            // slots where it lies.
            ob_drop_arguments(ctx_, given());
            return KX_OUT_OF_MEMORY;
        }
        call_->arguments = reinterpret_cast<OBDATA*>(block);
        call_->groups = reinterpret_cast<uint16_t*>(call_->arguments + count);
        call_->copies = reinterpret_cast<uint8_t*>(call_->groups + count);
        for (uint32_t i = 0; i < count; ++i)
            take(i);
        return KX_OK;
    }

    // Copies the node but not its data, and notes who owns that data.
    void take(uint32_t index) {
        OBDATA* source = rt_argument(given(), index);
        OBDATA& argument = call_->arguments[index];
        argument = *source;
        const uint16_t group = rt_argument_group(given(), index);
        call_->groups[index] = ob_get_value_class_info(ctx_, &argument, group).group;
        call_->copies[index] = OB_OF_CALLER;
        if (is_handed_over(ctx_, source)) {
            call_->copies[index] = OB_OF_ROUTINE;
            // The data has moved to the copy. With the source still pointing to it, it would have
            // two owners and could be freed twice.
            source->value = 0;
        } else if (reference_kind(argument) == OB_REF_PLAIN && has_data(argument) && !argument.is_object()) {
            argument.flags |= OB_BORROWED; // a number in the slot's own room
        }
    }

    // --- The routine ---

    int32_t find_by_name() {
        if (!request_->name) // damaged code has called this slot
            return OB_NO_ROUTINE;
        // A short list of arguments is described without touching the heap; a longer one makes the
        // resource allocate more.
        std::byte room[512];
        std::pmr::monotonic_buffer_resource memory(room, sizeof room);
        std::pmr::vector<OB_ACTUAL> actuals(&memory);
        actuals.reserve(request_->count);
        for (uint32_t i = 0; i < request_->count; ++i) {
            // Both the type and the group can change in place here, so this has to come before the
            // argument is described.
            rt_resolve_argument_type(ctx_, &call_->arguments[i], &call_->groups[i]);
            actuals.push_back(rt_describe_argument(ctx_, &call_->arguments[i], call_->groups[i]));
        }
        ctx_->last_error = OB_ERROR_NONE;
        RT_FOUND_ROUTINE found;
        // The group and handle go in by address, so the search can set them to the class where it
        // found the routine.
        if (!rt_find_routine_for_args(ctx_, &request_->group, &request_->handle, request_->name, optional_,
                                      actuals.data(), request_->count, &found))
            return ob_search_failure(found.search.status);
        // From here on a call by name goes on like one that came with a slot.
        request_->vtable_id = found.search.vtable_id;
        return KX_OK;
    }

    bool find_prototype() {
        const uint32_t index =
            ob_type_vtable_module_srch(ctx_, &request_->group, &request_->handle, request_->vtable_id);
        call_->prototype =
            ob_class_prototype(ob_declared_descriptor(request_->group, request_->handle), index);
        if (!call_->prototype)
            return false;
        // From the prototype come the kind, the declared count and the parameters, and the
        // request's event and name are overwritten with the routine's own.
        const OB_PROTOTYPE& prototype = *call_->prototype->prototype;
        call_->kind = prototype.kind();
        call_->declared_count = prototype.argument_count();
        request_->event = prototype.is_event();
        // For an event the name starts one character later.
        request_->name = ob_proto_name(request_->group, &prototype) + prototype.is_event();
        parameters_ = {ob_proto_arguments(request_->group, &prototype), call_->declared_count};
        return true;
    }

    // What the compiler bound to a slot it has checked.
    bool may_call() const {
        const OB_PROTOTYPE& routine = *call_->prototype->prototype;
        // A call from outside is judged as such even when it came with a slot. Otherwise only
        // calls by name are checked.
        if (request_->outside)
            return ob_is_class_member_accessable(ctx_, routine.access(), OB_OUTSIDE, false, false);
        return !by_name_ || ob_may_call_by_name(ctx_, request_->group, request_->handle, routine);
    }

    // A list of any length can only end the parameters.
    bool fits_count() const {
        const size_t given = request_->count;
        const size_t declared = parameters_.size();
        if (given == declared)
            return true;
        // This is the parameter that must be the list. With 3 declared and 5 given it is the last,
        // index 2; with 2 given it is the first one left without an argument, index 2 again, and
        // the list is empty. With none declared the subtraction wraps, but the next line tests
        // declared before indexing.
        const size_t list = given > declared ? declared - 1 : given;
        return declared && parameters_[list].passing() == OB_VARIABLE_LIST;
    }

    // --- The arguments ---

    bool pass_arguments() {
        // Stays set from the list on, because later arguments may have no parameter of their own.
        // They are neither converted nor checked, but a posted call still detaches them.
        bool in_list = false;
        for (uint32_t i = 0; i < request_->count; ++i) {
            in_list |= i < parameters_.size() && parameters_[i].passing() == OB_VARIABLE_LIST;
            if (!in_list && !(request_->convert ? convert(i) : check(i)))
                return false;
            if (request_->posted && !detach(i))
                return false;
        }
        return true;
    }

    // Converts nothing: an argument has to be a packet exactly where the parameter is a reference.
    // Plain values for read-only parameters are only marked as such.
    bool check(uint32_t index) {
        OBDATA& argument = call_->arguments[index];
        switch (parameters_[index].passing()) {
        case OB_BY_REFERENCE: return argument.is_packet();
        case OB_READ_ONLY:
            if (!argument.is_packet())
                set_reference_kind(&argument, OB_REF_READONLY);
            [[fallthrough]];
        default: return !argument.is_packet();
        }
    }

    bool convert(uint32_t index) {
        OBDATA& argument = call_->arguments[index];
        const OB_PASSING passing = parameters_[index].passing();
        if (passing == OB_BY_REFERENCE)
            return argument.is_packet() && convert_type(index);
        // A value parameter needs data of its own, so a variable's value or a read-only loan is
        // copied first. A read-only parameter can pass a loan on without a copy.
        if (argument.is_packet() || (passing == OB_BY_VALUE && reference_kind(argument) != OB_REF_PLAIN)) {
            if (!copy_value(index))
                return false;
        }
        if (!convert_type(index))
            return false;
        uint8_t& owner = call_->copies[index];
        if (passing == OB_READ_ONLY)
            set_reference_kind(&argument, OB_REF_READONLY);
        // The routine owns what it gets by value, but not what it only reads, which the call has
        // to free afterwards. The caller's data stays the caller's.
        if (owner != OB_OF_CALLER)
            owner = passing == OB_READ_ONLY ? OB_OF_CALL : OB_OF_ROUTINE;
        return true;
    }

    // Of a variable, which the routine may change while it has the argument, or of what was only lent.
    bool copy_value(uint32_t index) {
        OBDATA& argument = call_->arguments[index];
        uint16_t group = call_->groups[index];
        if (argument.is_packet()) {
            // The value in the cell is read in the packet's group, which can differ from the
            // argument's.
            group = argument.packet->group;
            const OBDATA* cell = rt_argument_cell(ctx_, &argument);
            if (!cell)
                return false;
            // Read before the node is overwritten with the cell's contents, since a null object
            // needs it below.
            const uint16_t type = ob_get_value_class_info(ctx_, &argument, group).type;
            argument = *cell;
            argument.declared = 0;
            if (argument.is_object() && !argument.instance) // a null reference in an ANY has lost its class
                argument.type = type;
        }
        set_reference_kind(&argument, OB_REF_PLAIN);
        call_->copies[index] = OB_OF_ROUTINE;
        return ot_dup_node_value(ctx_, group, &argument, true, OT_ROOT_HOLDER);
    }

    bool convert_type(uint32_t index) {
        OBDATA& argument = call_->arguments[index];
        const OB_ARGUMENT& parameter = parameters_[index];
        // A node without a value that only describes the wanted type. The subkind sits in the
        // parameter's flags above the lowest three bits.
        OBDATA target = ob_node(uint64_t{0}, ob_with_subkind(0, parameter.flags >> 3), parameter.type);
        if (parameter.is_array())
            target.flags |= OB_IS_ARRAY;
        if (parameter.passing() == OB_BY_REFERENCE)
            set_reference_kind(&target, OB_REF_PACKET);

        // The conversion writes over the argument, so the old node is kept to free its data
        // afterwards.
        OBDATA before = argument;
        bool replaced;
        if (!ob_convert_argument(ctx_, &argument, &target, ob_argument_array(request_->group, &parameter),
                                 &replaced, call_->groups[index], request_->group->id))
            return false;
        // The old data is freed unless it is the caller's, and the new data belongs to the
        // routine. The group is read again because the new value's type may belong to another one.
        // Without a replacement the owner stays as it was.
        if (replaced) {
            if (call_->copies[index] != OB_OF_CALLER)
                rtDataFree(ctx_, &before);
            call_->copies[index] = OB_OF_ROUTINE;
            call_->groups[index] = ob_get_value_class_info(ctx_, &argument).group;
        }
        return true;
    }

    // Makes the argument independent of the caller.
    bool detach(uint32_t index) {
        OBDATA& argument = call_->arguments[index];
        uint8_t& owner = call_->copies[index];
        // The new packet belongs to the call, not to the routine.
        if (argument.is_packet()) {
            argument.packet = make_posted_packet(ctx_, argument);
            owner = OB_OF_CALL;
            return argument.packet;
        }
        // Data that the call or the routine owns already doesn't depend on the caller, so it needs
        // no second copy.
        if (owner != OB_OF_CALLER)
            return true;
        // Ownership follows the same rule as in convert: what is only read belongs to the call,
        // other values to the routine.
        owner = reference_kind(argument) == OB_REF_READONLY ? OB_OF_CALL : OB_OF_ROUTINE;
        return ot_dup_node_value(ctx_, call_->groups[index], &argument, true, OT_ROOT_HOLDER);
    }

    COB_THIS* ctx_;
    OB_CALL_REQUEST* request_;
    OB_PREPARED_CALL* call_;
    // This and optional_ are settled in the constructor, because find_by_name later overwrites the
    // request's vtable_id and find_prototype its event.
    const bool by_name_;
    const bool optional_;
    std::span<const OB_ARGUMENT> parameters_;
};

} // namespace

// Arguments come from the request's own array if it has one, otherwise from the context's stack.
RT_ARGUMENTS OB_CALL_REQUEST::given(const COB_THIS* ctx) const {
    return arguments ? RT_ARGUMENTS{arguments, sizeof(OBDATA), count, groups}
                     : rt_stacked_arguments(ctx, count);
}

// Turns the reason why a search failed into the error of the call. The three reference statuses
// become one error, and any status not listed counts as no routine found.
int32_t ob_search_failure(uint32_t search_status) {
    switch (search_status) {
    case OB_COUNT_DIFFERS: return OB_WRONG_ARGUMENT_COUNT;
    case OB_NO_LVALUE:
    case OB_REFERENCE_TYPE_DIFFERS:
    case OB_REFERENCE_TO_ANCESTOR: return OB_REFERENCE_ARGUMENT;
    case OB_TIE: return OB_AMBIGUOUS;
    default: return OB_NO_ROUTINE;
    }
}

bool ob_may_call_by_name(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const OB_PROTOTYPE& routine) {
    const uint16_t caller = ob_key_type(ctx->exec_class);
    // A routine without access limits may be called by anyone, and without a calling class there
    // is nothing to compare.
    if (!routine.access() || !caller)
        return true;
    // The caller's type is read in the caller's own group, the routine's class in the group that
    // was passed in.
    const uint32_t relation = ob_get_proto_access_type(ctx, ob_group_data(ctx, ob_key_group(ctx->exec_class)),
                                                       caller, group, handle);
    return ob_is_class_member_accessable(ctx, routine.access(), relation, false, false);
}

// Frees only what a call would have taken over; everything else stays with the caller.
void ob_drop_arguments(COB_THIS* ctx, const RT_ARGUMENTS& arguments) {
    const KeptResult kept(ctx);
    for (uint32_t i = 0; i < arguments.count; ++i) {
        if (OBDATA* argument = rt_argument(arguments, i); is_handed_over(ctx, argument))
            rtDataFree(ctx, argument);
    }
}

int32_t ob_prepare_call(COB_THIS* ctx, OB_CALL_REQUEST* request, OB_PREPARED_CALL* call) {
    // Copying a structure runs its events, while only the call has the others.
    const CollectorPause pause(ctx);
    *call = {};
    const int32_t result = CallPreparation(ctx, request, call).prepare();
    if (result != KX_OK) {
        ob_free_call_arguments(ctx, call, request->count);
        *call = {};
    }
    return result;
}

void ob_free_call_arguments(COB_THIS* ctx, OB_PREPARED_CALL* call, uint32_t count) {
    const KeptResult kept(ctx);
    // After a failure before the block was allocated there are no arguments, whatever the count
    // says.
    for (uint32_t i = 0; call->arguments && i < count; ++i) {
        OBDATA& argument = call->arguments[i];
        if (call->copies[i] == OB_OF_CALLER)
            continue;
        // A packet is freed as a whole, a plain value only with its data.
        if (argument.is_packet())
            ot_free_refpak(ctx, argument.packet);
        else
            rtDataFree(ctx, &argument);
    }
    // The groups and copies lie in the same block and go with it, so all three pointers are
    // cleared.
    shr_subpool_free(ctx->heap, call->arguments);
    call->arguments = nullptr;
    call->groups = nullptr;
    call->copies = nullptr;
}
