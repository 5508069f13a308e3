/*
 * Carries out calls on the arguments as they lie on the evaluation stack. The three ot_process_
 * functions find the class and settle on a slot or a name; a slot then leads to call_slot, which
 * runs the routine where its arguments are or hands it to invokeStatic. A call run in place is
 * remembered for its site, and rt_suits_site must approve new arguments before rt_call_site
 * repeats it. The result travels in call_return, which each entry clears first, and
 * rt_conclude_call turns a status into 1 or 0. The two rt_try_ functions go ahead of an ordinary
 * call and leave the arguments to it when they give false.
 */
#include "engine/calls/rtcall.h"

#include "classes/calls/obcallarg.h"
#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtbyname.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "engine/errors/rttrial.h"
#include "engine/external/rtexternal.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "engine/instructions/sfpush.h"
#include "engine/loop/rtsites.h"
#include "engine/loop/rttextcells.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "numbers/slots.h"

#include <span>
#include <vector>

namespace {

// The class handles that the running code holds count within this group, so they are looked up
// here and not in the group of the called class.
OB_GROUP* running_group(COB_THIS* ctx) {
    return ob_group_data(ctx, ob_key_group(ctx->exec_class));
}

// --- By slot -----------------------------------------------------------------------------------------------

// Marks those of the topmost slots that the routine only borrows. False when they aren't what it declares, in
// number and in their ways of passing.
bool lend_arguments(COB_THIS* ctx, const RT_ROUTINE& routine, uint32_t count) {
    const OB_PROTOTYPE& prototype = routine.prototype();
    const uint32_t declared = prototype.argument_count();
    const OB_ARGUMENT* parameters = ob_proto_arguments(routine.group, &prototype);
    // The count is tested first, since without parameters there is no last one to look at.
    const bool has_list = declared && parameters[declared - 1].passing() == OB_VARIABLE_LIST;
    // With three parameters of which the last is a list, two are fixed: two arguments or more fit,
    // one doesn't.
    const uint32_t fixed = declared - has_list;
    const bool borrows_all = prototype.kind() == OB_ROUTINE_SYSTEM_DLL;
    bool fit = has_list ? count >= fixed : count == fixed;
    OB_VALUE_SLOT* const slots = sf_slot(ctx, count);
    // A mismatch doesn't end the loop. The later arguments still get their marks, because
    // call_slot goes on with the same slots by the general route.
    for (uint32_t i = 0; i < count; ++i) {
        OBDATA& argument = slots[i].node;
        const OB_PASSING passing = i < fixed ? parameters[i].passing() : OB_VARIABLE_LIST;
        // A packet stands for a variable, so it suits only a parameter by reference or a place in
        // the list.
        if (argument.is_packet()) {
            fit &= passing == OB_BY_REFERENCE || passing == OB_VARIABLE_LIST;
            continue;
        }
        // A plain value has no variable behind it that the routine could write to.
        fit &= passing != OB_BY_REFERENCE;
        // A built-in function borrows whatever is held by pointer, however the parameter is
        // declared; a script borrows only what is read-only.
        if (passing == OB_READ_ONLY || (borrows_all && argument.storage() == OB_KIND_POINTER))
            argument.flags |= OB_REF_READONLY;
    }
    return fit;
}

// Whether the routine can have its arguments where they are, with nothing to tell to the instance or a log.
bool runs_in_place(const COB_THIS* ctx, const RT_ROUTINE& routine, const OB_OBJECT* instance) {
    // Without an instance nothing is asked about its place. call_slot passes the receiver here, so
    // calls without one are judged by the routine, the running code and the log alone.
    return (routine.is_script() || routine.prototype().kind() == OB_ROUTINE_SYSTEM_DLL) &&
           (!instance || instance->is_local) && ctx->code_kind != RT_MACHINE_CODE &&
           !shr_log_wanted(ctx->log);
}

int32_t run_in_place(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance,
                     const RT_ARGUMENTS& arguments) {
    const int32_t status = rt_run_routine(ctx, routine, instance, arguments);
    // After success the slots are left as the routine has made them. After a failure the arguments
    // are still to be freed here.
    if (status != KX_OK) [[unlikely]] {
        ob_drop_arguments(ctx, arguments);
        // A routine without a script counts as skipped, and its declared return type says what
        // kind of result the skipped call has.
        if (status == OB_NO_SCRIPT)
            rt_skip_call(ctx, routine.prototype().return_type);
    }
    return status;
}

// The same for one of the system's own functions, while no recording is open. Its frame keeps the instance,
// which needs no holder besides.
int32_t run_built_in(COB_THIS* ctx, OB_NATIVE_FUNCTION function, OB_OBJECT* instance,
                     const RT_ARGUMENTS& arguments) {
    // Stays false when the instance can't be made current, so the arguments are dropped in that
    // case too.
    bool is_done = false;
    if (ob_set_curr_rtinst_and_return(ctx, instance)) {
        const ArgumentScope scope(ctx, arguments);
        // A function that reports success while a stop has been requested still counts as failed.
        is_done = function(ctx, arguments.count) && !ctx->stop;
        // Undone only where it was done before: the two calls must stay in pairs.
        ob_unset_curr_rtinst_and_return(ctx);
    }
    if (!is_done) [[unlikely]]
        ob_drop_arguments(ctx, arguments);
    return is_done ? KX_OK : KX_FAIL;
}

// The class under which call_slot remembers a site; an object that isn't local gives none.
const OB_RUNTIME_CLASS* class_of(OB_OBJECT* receiver) {
    const OB_OBJECT_LOCAL* local = ob_as_local(receiver);
    return local ? local->runtimeClass() : nullptr;
}

// `receiver` is the instance when the call goes through its own operations.
uint32_t call_slot(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* instance, OB_OBJECT* receiver,
                   uint32_t vtable_id, uint32_t count, uint32_t flags) {
    const RT_ARGUMENTS arguments = rt_stacked_arguments(ctx, count);
    RT_ROUTINE routine;
    // The arguments are marked before it is known whether the call is posted, so a posted call
    // carries the marks too. The lending is left out when the slot has no routine.
    const bool is_known =
        type && rt_routine_in_slot(ctx, type, vtable_id, &routine) && lend_arguments(ctx, routine, count);
    // A posted call leaves before the site is remembered, as a remembered site runs its routine at
    // once.
    if (flags & RT_CALL_POSTED)
        return rt_conclude_call(ctx, receiver
                                         ? receiver->invokeStaticAsync(type, vtable_id, count, nullptr)
                                         : type->invokeStaticAsync(ctx, instance, vtable_id, count, nullptr));
    if (is_known && runs_in_place(ctx, routine, receiver)) [[likely]] {
        // ByDeclaration makes rt_suits_site lend the arguments of later calls anew, by the ways of
        // passing that the routine declares.
        rt_remember_call_site(ctx, class_of(receiver), routine, RT_SITE_KIND::ByDeclaration);
        return rt_conclude_call(ctx, run_in_place(ctx, routine, instance, arguments));
    }
    // The general route also takes what didn't fit above: an unknown slot, unsuitable arguments,
    // an instance elsewhere or a log that wants to hear of the call.
    return rt_conclude_call(ctx, receiver
                                     ? receiver->invokeStatic(type, vtable_id, count, nullptr, nullptr)
                                     : type->invokeStatic(ctx, instance, vtable_id, count, nullptr, nullptr));
}

// --- By name -----------------------------------------------------------------------------------------------

// Whether slots may have moved since the caller was compiled. An executable is built all at once.
bool may_be_stale(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    // Caller and class in the same group need no comparison of times.
    if (!ob_in_development(ctx) || type->group->id == ob_key_group(ctx->exec_class))
        return false;
    OB_GROUP* caller = running_group(ctx);
    if (!caller)
        return false;
    if (type->group->modified_time > caller->modified_time &&
        !ob_is_an_ancestor(ctx, type->group, type->handle, caller, ob_key_type(ctx->exec_class), nullptr))
        return false;
    return ob_is_ancestor_newer(ctx, type->group, type->handle);
}

// An OLE object has members that no class declares.
bool is_open_member(COB_THIS* ctx, const OB_RUNTIME_CLASS* type, const char16_t* name, uint32_t count) {
    RT_FOUND_ROUTINE found;
    // The cheap question about the ancestor comes first and spares other classes the search. Only
    // an unknown name makes an open member; a name that is declared but doesn't fit the arguments
    // remains an ordinary call.
    return type &&
           ob_is_an_ancestor(ctx, type->group, type->handle, ctx->sys_group, classes::omobject, nullptr) &&
           !rt_find_routine_for_values(ctx, *type, name, false, rt_stacked_arguments(ctx, count), &found) &&
           found.search.status == OB_NAME_UNKNOWN;
}

// Such a member is reached through a function of the root class, which gets the arguments in a list: as
// packets those that the script has marked with "ref".
class OpenMemberCall {
public:
    // Every argument starts as one that needs no release, so a list that is only partly filled can
    // be cleaned up like a full one.
    OpenMemberCall(COB_THIS* ctx, const char16_t* name, uint32_t count, uint32_t flags)
        : ctx_(ctx), name_(name), given_(rt_stacked_arguments(ctx, count)), flags_(flags),
          owned_(count, RT_FREE_NOTHING) {}

    int32_t run(OB_OBJECT* instance) {
        OB_NARRAY* list = nullptr;
        int32_t status = KX_OUT_OF_MEMORY;
        if (fill(&list)) {
            // The name and the list are lent as read-only, because the list is still needed for
            // the release below.
            OBDATA arguments[] = {ob_node(name_, OB_NEW_POINTER | OB_REF_READONLY, OB_STRING),
                                  ob_node(uint64_t{given_.count}, OB_NEW_WORD, OB_UINT),
                                  ob_node(list, OB_NEW_ARRAY | OB_REF_READONLY, OB_ANY)};
            status = instance->invokeStatic(nullptr, slots::omobject::invoke_method, std::size(arguments),
                                            arguments, nullptr);
        }
        // In place before the list is freed, since by then the member may have left its result.
        const KeptResult kept(ctx_);
        // The list can exist although filling it broke off. What is recorded in owned_ tells the
        // release which cells hold copies.
        if (list)
            ot_free_inv_meth_args(ctx_, &list, owned_.data());
        return status;
    }

private:
    bool fill(OB_NARRAY** list) {
        const CollectorPause pause(ctx_); // copying a structure runs its events
        const OB_CLASS_KEY any = ob_class_key(OB_NO_GROUP, OB_ANY);
        *list = ot_array_create_cells(ctx_, any, ot_type_node_flags(ctx_, any), nullptr, given_.count);
        // Without a list the loop doesn't start, and the first argument that can't be passed ends
        // it.
        bool is_complete = *list;
        for (uint32_t i = 0; is_complete && i < given_.count; ++i)
            is_complete = pass(i, ob_narray_cell(*list, i));
        return is_complete;
    }

    // Of a variable that isn't marked the value is copied: the server may end or change the variable.
    bool pass(uint32_t index, OBDATA* cell) {
        const OBDATA* argument = rt_argument(given_, index);
        // The argument at index 2 is looked up with 8 << 2, that is 32. Index 12 is the last with
        // a bit of its own, 32768; from 13 on no bit is consulted.
        const bool is_marked = index >= RT_CALL_MARKS || flags_ & (RT_CALL_FIRST_MARK << index);
        // The cell shares the value with the stack's slot, which remains the owner: owned_ keeps
        // its RT_FREE_NOTHING, and abandon frees the original after the call.
        if (is_marked || !argument->is_packet()) {
            *cell = ob_node(argument->value, argument->flags, argument->type);
            return true;
        }
        // Noted before copying, so that the release also covers a copy that fails halfway.
        owned_[index] = RT_FREE_VALUE;
        // A packet that leads to no variable makes the whole call fail.
        const OBDATA* variable = rt_argument_cell(ctx_, argument);
        return variable && rtDataCopy(ctx_, cell, variable, true);
    }

    COB_THIS* ctx_;
    const char16_t* name_;
    const RT_ARGUMENTS given_;
    const uint32_t flags_;
    std::vector<uint16_t> owned_; // an RT_ARGUMENT_RELEASE for each
};

// Ends a call that doesn't take place, and frees its arguments, also those that were only lent to it: code
// that goes on behind it finds their slots cleared.
uint32_t abandon(COB_THIS* ctx, uint32_t count, uint32_t result) {
    ob_drop_arguments(ctx, rt_stacked_arguments(ctx, count));
    return result;
}

// --- On an instance ----------------------------------------------------------------------------------------

struct InstanceCall {
    OB_RUNTIME_CLASS* type; // where the compiler has found the routine; that of the instance for other calls
    OB_OBJECT* instance;
    const RT_CALL_RECORD* record;
    uint32_t count;
    uint32_t flags;

    // Gives null when the text isn't found; choose_way rules that out before a call by name.
    const char16_t* name(COB_THIS* ctx) const { return rt_find_text(ctx, record->name); }
    bool is_dynamic() const { return flags & RT_CALL_DYNAMIC; }
    bool is_optional() const { return flags & RT_CALL_OPTIONAL; }
    bool is_posted() const { return flags & RT_CALL_POSTED; }
};

// ToNothing is a success without a call, whereas Fails reports an error. The other three each have
// their own function to make the call.
enum class Way { BySlot, ByName, ToOpenMember, ToNothing, Fails };

struct ChosenWay {
    Way way;
    uint32_t slot = OB_NO_ID;        // of BySlot
    int32_t failure = OB_NO_ROUTINE; // of Fails
};

// A proxy would take a slot that isn't there for a call by name.
ChosenWay choose_declared(COB_THIS* ctx, const InstanceCall& call) {
    // For a call that isn't dynamic the upper bits of the flags hold the digest: 41 is a posted
    // call with digest 5, since 41 >> 3 is 5.
    uint32_t slot = call.record->routine;
    if (call.type && ctx->clear_new_data == OB_SEVERAL_FILES) [[unlikely]]
        slot = rt_present_slot(ctx, *call.type, slot, call.name(ctx), call.flags >> RT_CALL_DIGEST);
    return {slot == OB_NO_ID ? Way::Fails : Way::BySlot, slot};
}

// Nothing when the instance has to look for the name.
std::optional<ChosenWay> choose_by_values(COB_THIS* ctx, const InstanceCall& call, const char16_t* name,
                                          bool is_event) {
    RT_FOUND_ROUTINE found;
    const bool exists = rt_find_routine_for_values(ctx, *call.type, name, is_event,
                                                   rt_stacked_arguments(ctx, call.count), &found);
    // Only an optional call may vanish like this, and not on a proxy, for which the instance
    // itself is asked. An event that is declared without a script still goes to its slot below if
    // the call isn't dynamic.
    if (call.is_optional() && !found.has_script && !call.instance->isProxy() &&
        (!exists || call.is_dynamic()))
        return ChosenWay{Way::ToNothing};
    if (!exists && !call.is_optional())
        return ChosenWay{Way::Fails, OB_NO_ID, ob_search_failure(found.search.status)};
    // The slot found just now replaces the one in the record, which may be out of date.
    if (exists && !call.is_dynamic())
        return ChosenWay{Way::BySlot, found.search.vtable_id};
    // Left over are dynamic calls whose routine exists, and optional calls on a proxy that have no
    // match here.
    return std::nullopt;
}

ChosenWay choose_way(COB_THIS* ctx, const InstanceCall& call) {
    // The instance may have no class to search. Its call is then left to the declared slot or to
    // the instance's own search by name.
    const bool decides_by_values = call.type && may_be_stale(ctx, call.type);
    if (!decides_by_values && !call.is_dynamic()) [[likely]]
        return choose_declared(ctx, call);
    const char16_t* name = call.name(ctx);
    if (!name)
        return {Way::Fails};
    // A leading plus marks an event. Adding has_mark to the name steps over it: "+clicked" is
    // searched as "clicked", and a name without the mark stays whole.
    const bool has_mark = *name == u'+';
    const bool is_event = call.is_optional() || has_mark;
    // Posted calls are left out because the remembered routine would run at once.
    if (!call.is_posted())
        rt_remember_by_name(ctx, call.type, call.instance, name + has_mark, is_event, call.count);
    if (decides_by_values) {
        if (const auto chosen = choose_by_values(ctx, call, name + has_mark, is_event))
            return *chosen;
    }
    const bool is_open =
        !call.is_posted() && !call.is_optional() && is_open_member(ctx, call.type, name, call.count);
    return {is_open ? Way::ToOpenMember : Way::ByName};
}

uint32_t call_by_name(COB_THIS* ctx, const InstanceCall& call) {
    const char16_t* name = call.name(ctx);
    const bool is_optional = call.is_optional();
    // Where the optional flag is set, it already tells that an event is meant. Otherwise the plus
    // stays in the name, as nothing else passed on says so.
    if (is_optional && *name == u'+')
        ++name;
    return rt_conclude_call(
        ctx, call.is_posted()
                 ? call.instance->invokeDynamicAsync(call.type, is_optional, name, call.count, nullptr)
                 : call.instance->invokeDynamic(call.type, is_optional, name, call.count, nullptr, nullptr));
}

} // namespace

uint32_t rt_present_slot(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t slot, const char16_t* name,
                         uint32_t digest) {
    // Slots of system classes are taken as given, and without a name there is nothing to search
    // by.
    if (type.group == ctx->sys_group || !name)
        return slot;
    uint32_t found = OB_NO_ID;
    const std::u16string stored_name = ob_stored_routine_name(name, false);
    NamedSlots candidates(ctx, type, stored_name);
    while (candidates.next()) {
        const bool is_meant = digest == OB_NO_DIGEST ||
                              digest == ob_signature_digest(candidates.owner().group, candidates.prototype());
        // The first match is kept unless a later one sits in the given slot. With 7 given and
        // matches in 4, 7 and 9, in that order, the result goes from 4 to 7 and stays; with only 4
        // and 9 it is 4.
        if (is_meant && (found == OB_NO_ID || candidates.slot() == slot))
            found = candidates.slot();
    }
    return found;
}

uint32_t rt_conclude_call(COB_THIS* ctx, int32_t status) {
    // A good status isn't enough: a pending exception or a stop also ends the call as failed, and
    // its result is freed because nobody will take it.
    if (status >= 0 && !ctx->pending_exception && !ctx->stop) [[likely]]
        return 1;
    rt_report_call_failure(ctx, status);
    rtReturnValFree(ctx);
    return 0;
}

bool rt_suits_site(COB_THIS* ctx, const RT_CALL_SITE& site, uint32_t count) {
    // Asked again at each call, since the log and the kind of running code can change after the
    // site was remembered. The instance isn't given, so its place isn't tested here.
    if (!site.routine.entry || !runs_in_place(ctx, site.routine, nullptr))
        return false;
    return site.kind == RT_SITE_KIND::ByDeclaration
               ? lend_arguments(ctx, site.routine, count)
               : rt_fit_arguments(ctx, site, ctx->stack_top - count, count);
}

uint32_t rt_call_site(COB_THIS* ctx, const RT_CALL_SITE& site, OB_OBJECT* instance, uint32_t count) {
    const bool is_built_in = site.routine.group == ctx->sys_group && !site.routine.is_script();
    // The direct way needs a function that is already bound. If it isn't, or while a recorder is
    // open, the call goes the longer way below, which can still make it.
    if (void* function =
            is_built_in && !ctx->activity_recorder ? ot_bound_dll_function(ctx, site.routine.entry) : nullptr)
        return rt_conclude_call(ctx, run_built_in(ctx, reinterpret_cast<OB_NATIVE_FUNCTION>(function),
                                                  instance, rt_stacked_arguments(ctx, count)));
    const RT_ROUTINE routine = site.routine; // other calls can take the site's place
    return rt_conclude_call(ctx, run_in_place(ctx, routine, instance, rt_stacked_arguments(ctx, count)));
}

KX_BUILTIN_FUNCTION rt_system_function(COB_THIS* ctx, uint32_t slot) {
    OB_RUNTIME_CLASS* type = ob_get_runtime_class(ctx, ctx->sys_group, classes::systemfunctions);
    RT_ROUTINE routine;
    if (!type || !rt_routine_in_slot(ctx, type, slot, &routine))
        return nullptr;
    // An existing binding is used first; the function is bound only when there is none.
    void* function = ot_bound_dll_function(ctx, routine.entry);
    if (!function)
        function = ot_bind_dll_function(ctx, routine.group, routine.entry, routine.name());
    return reinterpret_cast<KX_BUILTIN_FUNCTION>(function);
}

bool rt_try_short_call(COB_THIS* ctx, KX_SHORT_FUNCTION function, OB_VALUE_SLOT* arguments, uint32_t count,
                       uint32_t temporaries) {
    OB_VALUE_SLOT result;
    if (!function(ctx, arguments, count, &result))
        return false;
    // The first argument's text may come back as the result, and freeing it would destroy that
    // result. With temporaries 5, for the first and third arguments, 4 remains and only the third
    // is freed. Text of a later argument isn't looked for, so a short function mustn't return it.
    if (rt_holds_text(&result.node) && result.node.text == arguments->node.text)
        temporaries &= ~1u; // The result has taken it over.
    // Must come before the move, which overwrites the first argument's slot.
    rt_free_temporaries(ctx, arguments, temporaries);
    sf_move(arguments, &result);
    return true;
}

bool rt_try_pure_call(COB_THIS* ctx, const RT_CALL_SITE& site, OB_VALUE_SLOT* arguments, uint32_t count,
                      uint32_t temporaries, uint16_t as) {
    // Turned away before anything has been touched, so the ordinary call finds the arguments as
    // they were.
    for (const OB_VALUE_SLOT& argument : std::span(arguments, count)) {
        const OBDATA& node = argument.node;
        if (node.is_array() || node.is_packet() || ob_is_class_type(node.type) ||
            node.storage() == OB_KIND_CONSTANT)
            return false;
    }
    OB_VALUE_SLOT returned, converted;
    // The function writes to a slot of its own, set to null beforehand, while the context's return
    // value is put aside and comes back below whatever happens.
    sf_set(&returned, uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_ANY);
    OB_VALUE_SLOT* const outer = std::exchange(ctx->return_value, &returned);
    const Trial trial(ctx);
    const ArgumentScope scope(ctx, {&arguments->node, sizeof *arguments, count});
    bool is_done = site.pure_function(ctx, count) && !trial.has_failed();
    // With no conversion asked for, a string or an integer can go over as it is. A real can't, and
    // passes through sf_take_result even then.
    const bool is_as_it_stands = as == OB_VOID && rt_is_handed_on(returned.node.type);
    if (is_done && !is_as_it_stands) {
        ctx->call_return = &returned;
        is_done = sf_take_result(ctx, &converted, as) && !trial.has_failed();
        // The slot that it points to ends with this function, so the pointer mustn't outlive the
        // conversion.
        ctx->call_return = nullptr;
    }
    ctx->return_value = outer;
    // Only the unused result is freed. The arguments and the temporaries are kept for the ordinary
    // call that follows.
    if (!is_done) [[unlikely]] {
        ot_free_val_ptr(ctx, &returned.node);
        return false;
    }
    // Left until success is certain, and done before the result overwrites the first argument.
    if (temporaries)
        rt_free_temporaries(ctx, arguments, temporaries);
    if (is_as_it_stands)
        sf_set(arguments, returned.node.value, returned.node.flags, returned.node.type);
    else
        sf_move(arguments, &converted);
    return true;
}

uint32_t ot_process_dotfunccall(COB_THIS* ctx, uint32_t reference, uint32_t count, uint32_t flags) {
    const LogScope log(ctx, OB_LOG_INVOKE, "ot_process_dotfunccall");
    ctx->call_return = nullptr;
    // Under two arguments the instance is the third slot from the top.
    const OBDATA& target = sf_slot(ctx, count + 1)->node;
    OB_OBJECT* instance = target.is_object() && !target.is_null() ? target.instance : nullptr;
    const RT_CALL_RECORD* record = rt_find_record<RT_CALL_RECORD>(ctx, reference);
    // The error is raised here with its own number, so the arguments are dropped without
    // rt_conclude_call, which would report a failure again.
    if (!instance || !record) {
        rt_error(ctx, instance ? errors::internal : errors::null_object);
        return abandon(ctx, count, 0);
    }
    // A record without a class leaves the search to the instance's own class, which may be
    // missing. A class that the record does name must be found, or the call fails.
    OB_RUNTIME_CLASS* type = record->handle == OB_NO_CLASS
                                 ? ob_get_obinst_class_ref(ctx, instance)
                                 : ob_get_runtime_class(ctx, running_group(ctx), record->handle);
    if (!type && record->handle != OB_NO_CLASS)
        return abandon(ctx, count, rt_conclude_call(ctx, OB_NO_ROUTINE));

    const InstanceCall call = {type, instance, record, count, flags};
    const ChosenWay chosen = choose_way(ctx, call);
    switch (chosen.way) {
    // The instance is passed a second time as the receiver, so that a call that can't run in place
    // goes through the instance's own operations.
    case Way::BySlot: return call_slot(ctx, type, instance, instance, chosen.slot, count, flags);
    case Way::ByName: return call_by_name(ctx, call);
    case Way::ToOpenMember:
        // The member's call is evaluated before abandon runs. It has to be, because its list
        // shares values with the stack's slots.
        return abandon(
            ctx, count,
            rt_conclude_call(ctx, OpenMemberCall(ctx, call.name(ctx), count, flags).run(instance)));
    // The caller sees success with a skipped result. As no routine has consumed the arguments,
    // they are freed here.
    case Way::ToNothing: rt_skip_call(ctx, OB_ANY); return abandon(ctx, count, 1);
    case Way::Fails: break;
    }
    return abandon(ctx, count, rt_conclude_call(ctx, chosen.failure));
}

uint32_t ot_process_classcall(COB_THIS* ctx, uint16_t group, const OB_TYPE_DESCRIPT* type, uint32_t routine,
                              uint32_t count, uint32_t flags) {
    ctx->call_return = nullptr;
    // The descriptor may already hold the class, published by another thread; acquiring it makes
    // its contents visible as well. Otherwise it is looked up by its handle.
    OB_RUNTIME_CLASS* called = type->runtime_class.load(std::memory_order_acquire);
    if (!called)
        called = ob_get_runtime_class(ctx, ob_group_data(ctx, group), type->decl->handle);
    RT_ROUTINE function;
    if (called && ctx->clear_new_data == OB_SEVERAL_FILES &&
        rt_routine_in_slot(ctx, called, routine, &function))
        routine = rt_present_slot(ctx, *called, routine, function.name(), flags >> RT_CALL_DIGEST);
    return called && call_slot(ctx, called, nullptr, nullptr, routine, count, flags);
}

uint32_t ot_process_eventcall(COB_THIS* ctx, uint32_t routine, uint32_t count, uint16_t handle,
                              uint32_t reference) {
    ctx->call_return = nullptr;
    OB_RUNTIME_CLASS* called = ob_get_runtime_class(ctx, running_group(ctx), handle);
    // Without a record there is no name to search by, and the slot is used as the code gives it.
    const bool may_differ = called && reference && ctx->clear_new_data == OB_SEVERAL_FILES;
    // For this search the record's type field serves as the digest of the signature.
    if (const auto* record = may_differ ? rt_find_record<RT_FIELD_RECORD>(ctx, reference) : nullptr)
        routine = rt_present_slot(ctx, *called, routine, rt_find_text(ctx, record->name), record->type);
    // With no receiver the call goes through the named class and not through the instance's
    // operations, although the current instance is still the one it runs on.
    return called && call_slot(ctx, called, ctx->curr_instance, nullptr, routine, count, 0);
}
