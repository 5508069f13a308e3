/*
 * Finds routine numbers by signature, by argument types or by system event, and runs a routine
 * with the values gathered in a KXCallRecord. The list is either laid out from the prototype by
 * kx_prepare_call() or grown value by value with kx_add_argument(). kx_call_routine() then checks
 * it against the prototype, passes copies or references, and leaves the result in the same list.
 * The record just points to a list that the extension state opened, so kx_dispose_call() has to
 * close it when the result is no longer needed.
 */
#include "native/extensions/kxcalls.h"

#include "classes/calls/obcallarg.h"
#include "classes/calls/obsearch.h"
#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/oblowername.h"
#include "core/values/otconvert.h"
#include "h/obhost.h"
#include "native/kxargumenttext.h"

// --- Finding routines --------------------------------------------------------------------------------------

uint16_t kx_find_routine(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name, bool is_event,
                         const char16_t* signature, bool public_only) {
    if (!type || !name || !signature)
        return KX_NO_INDEX;
    // The search gets pointers to the group and the handle, so it works on a copy and can't change
    // the caller's class.
    OB_CLASS_REF owner = *type;
    OB_METHOD method;
    const std::u16string stored = ob_stored_routine_name(name, is_event);
    if (ob_find_method_by_name(ctx, &owner.group, &owner.handle, stored.c_str(), signature, public_only,
                               &method) < 0)
        return KX_NO_INDEX;
    return static_cast<uint16_t>(method.vtable_id);
}

// A comma between brackets parts dimensions, not arguments.
static std::vector<std::u16string_view> split_arguments(std::u16string_view text) {
    std::vector<std::u16string_view> items;
    // Blank text is an empty argument list, not one empty argument.
    if (text.find_first_not_of(u" \t") == text.npos)
        return items;
    // The loop goes one step past the end to add the last item, and so tests the size before it
    // reads a character. `long[2,3], string` gives `long[2,3]` and ` string`, with its blank. The
    // items are views into `text`, which must outlive them.
    size_t start = 0;
    bool in_brackets = false;
    for (size_t at = 0; at <= text.size(); ++at) {
        if (at == text.size() || (text[at] == u',' && !in_brackets)) {
            items.push_back(text.substr(start, at - start));
            start = at + 1;
        } else if (text[at] == u'[' || text[at] == u']') {
            in_brackets = text[at] == u'[';
        }
    }
    return items;
}

uint16_t kx_find_overload(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* name, bool is_event,
                          const char16_t* argument_types) {
    if (!type || !name || !argument_types)
        return KX_NO_INDEX;
    std::vector<KXArgumentText> arguments;
    for (const std::u16string_view item : split_arguments(argument_types)) {
        std::optional<KXArgumentText> argument = kx_read_argument_text(ctx, type->group, item);
        // One type that can't be read ends the search, as the rest wouldn't describe the call.
        if (!argument)
            return KX_NO_INDEX;
        arguments.push_back(std::move(*argument));
    }
    // This is a second pass, made once `arguments` has stopped growing and its elements stay where
    // they are.
    std::vector<OB_ACTUAL> actuals;
    for (const KXArgumentText& argument : arguments)
        actuals.push_back(argument.actual());

    OB_CLASS_REF owner = *type;
    OB_SEARCH_RESULT found;
    if (!ob_type_proto_search(ctx, &owner.group, &owner.handle, LowerName(name).text(), is_event,
                              OB_UNRESTRICTED, actuals.data(), static_cast<uint32_t>(actuals.size()), false,
                              &found))
        return KX_NO_INDEX;
    return static_cast<uint16_t>(found.vtable_id);
}

uint16_t kx_find_event_routine(COB_THIS* ctx, OB_RUNTIME_CLASS* type, const char16_t* system_event) {
    // A null class or name takes the same way out as an unknown event.
    const uint32_t event = type && system_event ? FN_SysEvtSrch(system_event) : FN_NO_EVENT;
    if (event == FN_NO_EVENT)
        return KX_NO_INDEX;
    return static_cast<uint16_t>(
        ob_get_event_id_from_token(ctx, ob_class_key(type->group->id, type->handle), event));
}

// --- Records -----------------------------------------------------------------------------------------------

namespace {

// Parts a variable argument list, which is looked for at the last place, from the parameters
// before it. Of three parameters with such a list at the end, `fixed` keeps two and `has_list` is
// true.
struct Parameters {
    explicit Parameters(const RT_ROUTINE& routine)
        : fixed(ob_proto_arguments(routine.group, &routine.prototype()),
                routine.prototype().argument_count()),
          has_list(!fixed.empty() && fixed.back().passing() == OB_VARIABLE_LIST) {
        fixed = fixed.first(fixed.size() - has_list);
    }

    // A view into the routine's prototype, not a copy. It must stay declared before `has_list`,
    // whose initializer reads it.
    std::span<const OB_ARGUMENT> fixed;
    bool has_list;
};

// A record that is still empty gets a list now.
CKX_Arguments& list_of(KX_EXTENSION_STATE& state, KXCallRecord* call) {
    if (!call->arguments) {
        // The IntoScript mark is what kx_dispose_call() looks for before it closes a list.
        CKX_Arguments& list = state.open_list(CKX_Arguments::Use::IntoScript);
        *call = {&list, &list.result};
    }
    return *static_cast<CKX_Arguments*>(call->arguments);
}

} // namespace

kxResult kx_prepare_call(KX_EXTENSION_STATE& state, OB_RUNTIME_CLASS* type, uint16_t routine,
                         KXCallRecord* call) {
    // The record is emptied before the checks, so it can be disposed of after a failure too. A
    // list that it still holds isn't closed here.
    if (call)
        *call = {};
    if (!type || !call)
        return KXNI_E_NULL_ARGUMENT;
    if (routine == KX_NO_INDEX)
        return KXNI_E_BAD_METHOD_ID;
    RT_ROUTINE found;
    if (!rt_routine_in_slot(state.ctx, type, routine, &found))
        return KXNI_E_NULL_ARGUMENT;

    const DepthGuard level(state.ctx); // A structure among the arguments runs its events.
    CKX_Arguments& list = list_of(state, call);
    // A variable list gets no argument here; the caller adds its values with kx_add_argument().
    for (const OB_ARGUMENT& parameter : Parameters(found).fixed)
        list.append()->prepare(found.group, parameter);
    *call = list.record_for(found.group, found.prototype());
    return KXNI_OK;
}

kxResult kx_add_argument(KX_EXTENSION_STATE& state, KXCallRecord* call, OBDATA value, bool is_null) {
    CKX_DataValue* argument = call ? list_of(state, call).append() : nullptr;
    if (!argument)
        return KXNI_E_ARGUMENT_LIST;
    // A null keeps the storage, subkind and type of the value but none of its data or other flags.
    // A null array becomes a null of type OB_ANY.
    if (is_null)
        value = ob_node(uint64_t{0}, (value.flags & (OB_STORAGE | OB_SUBKIND)) | OB_NULL,
                        value.is_array() ? uint16_t{OB_ANY} : value.type);
    // Whatever the reason, a failed store is reported as an argument list error.
    return kx_store(state.ctx, argument->place(), value) == KXNI_OK ? KXNI_OK : KXNI_E_ARGUMENT_LIST;
}

// The record that a module was called with isn't its own.
void kx_dispose_call(KX_EXTENSION_STATE& state, KXCallRecord* call) {
    // The record is emptied before its list is closed, so a second call finds no list and does
    // nothing.
    auto* list = call ? static_cast<CKX_Arguments*>(call->arguments) : nullptr;
    if (!list || list->use != CKX_Arguments::Use::IntoScript)
        return;
    *call = {};
    const ContextScope scope(state.ctx);
    const DepthGuard level(state.ctx);
    state.close_list(*list);
}

// --- Calls -------------------------------------------------------------------------------------------------

namespace {

kxResult check_arguments(const Parameters& parameters, const CKX_Arguments& list) {
    const auto values = list.values();
    // With two fixed parameters, five values pass if a variable list follows and fail if not; one
    // value fails in both cases.
    if (parameters.has_list ? values.size() < parameters.fixed.size()
                            : values.size() != parameters.fixed.size())
        return KXNI_E_ARGUMENT_COUNT;
    for (size_t i = 0; i < parameters.fixed.size(); ++i) {
        // A reference parameter needs a packet, through which the routine can write back. The
        // count check above ensures that `values[i]` exists.
        if (parameters.fixed[i].passing() == OB_BY_REFERENCE && !values[i]->node().is_packet())
            return KXNI_E_REFERENCE_ARGUMENT;
    }
    return KXNI_OK;
}

kxResult result_of(int32_t status) {
    switch (status) {
    case OB_WRONG_ARGUMENT_COUNT: return KXNI_E_ARGUMENT_COUNT;
    case OB_NO_ACCESS: return KXNI_E_INACCESSIBLE;
    case OB_REFERENCE_ARGUMENT: return KXNI_E_REFERENCE_ARGUMENT;
    case OB_AMBIGUOUS: return KXNI_E_AMBIGUOUS;
    // The codes above have a result of their own; of the others, those that aren't negative count
    // as success.
    default: return status >= 0 ? KXNI_OK : KXNI_E_CALL_FAILED;
    }
}

// The call consumes the data of the copy. References and instances stay with the record.
OBDATA copy_for_call(COB_THIS* ctx, const OBDATA& argument) {
    // A reference is passed on as it is, so that what the routine writes reaches the caller's
    // variable.
    if (argument.is_packet())
        return argument;
    OBDATA copy = kx_lend_cell(argument);
    // The lent cell still shares its data with the record, which the call would consume, so it
    // gets its own. An ordinary instance is passed by its pointer; one of an automatic class is
    // duplicated like a plain value.
    if (!copy.is_object() || ob_subkind(copy.flags) == OB_CLASS_AUTOMATIC)
        ot_dup_node_value(ctx, OB_NO_GROUP, &copy, true, OT_NO_HOLDER);
    return copy;
}

int32_t invoke(COB_THIS* ctx, const RT_ROUTINE& routine, OB_OBJECT* instance, CKX_Arguments& list) {
    std::vector<OBDATA> arguments;
    // It runs parallel to `arguments`: a type number means something only together with its group.
    std::vector<uint16_t> groups;
    arguments.reserve(list.values().size());
    groups.reserve(list.values().size());
    for (const auto& value : list.values()) {
        arguments.push_back(copy_for_call(ctx, value->node()));
        groups.push_back(value->place().group);
    }
    const auto count = static_cast<uint32_t>(arguments.size());

    OB_RUNTIME_CLASS* type = routine.called;
    OB_CALL_REQUEST request = {
        type->group, type->handle, routine.vtable_id, nullptr, OB_CALL_BY_SLOT, arguments.data(), count, true,
        false,       false,        groups.data()};
    OBDATA result;
    // A proxy takes the call itself. Everything else, a null instance included, goes through the
    // class.
    const int32_t status =
        instance && instance->isProxy()
            ? instance->invokeStatic(nullptr, routine.vtable_id, count, arguments.data(), &result)
            : type->invoke(ctx, instance, &request, &result);
    // After a failure or for a void routine the list's result is left as it was.
    if (status >= 0 && routine.prototype().return_type != OB_VOID)
        list.result.take(&result, routine.group->id);
    return status;
}

} // namespace

kxResult kx_call_routine(KX_EXTENSION_STATE& state, OB_RUNTIME_CLASS* type, OB_OBJECT* instance,
                         uint16_t routine, KXCallRecord* call) {
    if (!type || !call)
        return KXNI_E_NULL_ARGUMENT;
    if (routine == KX_NO_INDEX)
        return KXNI_E_BAD_METHOD_ID;
    RT_ROUTINE found;
    if (!rt_routine_in_slot(state.ctx, type, routine, &found))
        return KXNI_E_CALL_FAILED;
    // An empty record gets its list here, so a routine without parameters needs no preparation,
    // but the record must still be disposed of.
    CKX_Arguments& list = list_of(state, call);
    kxResult result = check_arguments(Parameters(found), list);
    // The arguments are checked first, so a wrong list runs no script.
    if (result == KXNI_OK)
        state.nested([&] { result = result_of(invoke(state.ctx, found, instance, list)); });
    return result;
}

char16_t* kx_value_as_text(KX_EXTENSION_STATE& state, const OBDATA& value) {
    COB_THIS* ctx = state.ctx;
    OB_RUNTIME_CLASS* functions = ob_get_system_func_class(ctx);
    KXCallRecord call;
    kx_add_argument(state, &call, value, false);
    // A failed search needs no test of its own, because kx_call_routine() refuses KX_NO_INDEX.
    const uint16_t string = kx_find_routine(ctx, functions, u"string", false, u"SA", true);
    const char16_t* text = kx_call_routine(state, functions, nullptr, string, &call) == KXNI_OK
                               ? kx_text_of(call.result->GetString())
                               : nullptr;
    // The text belongs to the result in the record, so it must be copied before the record is
    // disposed of.
    char16_t* copy = text ? ob_dup_string(ctx, text) : nullptr;
    kx_dispose_call(state, &call);
    return copy;
}
