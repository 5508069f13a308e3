// The events of a custom control, and the changes of its properties, as events of the script.
#include "classes/queries/obclassinfo.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obgrptab.h"
#include "host/descriptors/fntask.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"
#include "numbers/slots.h"
#include "numbers/texts.h"
#include "ole/hosting/kxoleclassinfo.h"
#include "ole/hosting/kxolecontrol.h"
#include "ole/values/kxoleut.h"
#include "shr/text/shr_text.h"

namespace {

// --- Finding the script's events ---------------------------------------------------------------------------

std::vector<OB_ACTUAL> actuals_of(COB_THIS* ctx, const ComFunction& event) {
    std::vector<OB_ACTUAL> actuals;
    for (const ComParam& parameter : event.params) {
        const KXOLE_DECLARED_TYPE declared = KXOLE_TypeDescToKXType(parameter.type);
        // An OLE object counts as passed by reference even when the type library doesn't say so,
        // because as_passed hands it over that way.
        actuals.push_back({declared.type, static_cast<uint16_t>(ctx->sys_group_id), declared.is_array,
                           declared.is_reference || declared.type == classes::oleobject, 0, nullptr});
    }
    return actuals;
}

// The slot under the name or under its prefixed form, or KXROI_NO_EVENT when neither has a script. It is
// empty when the class declares neither.
std::optional<uint32_t> find_event(COB_THIS* ctx, OB_OBJECT* instance, const std::u16string& name,
                                   const std::vector<OB_ACTUAL>& actuals) {
    // A name declared without a script only notes KXROI_NO_EVENT, and the search goes on. So a
    // script under the prefixed name is found even when the plain name is declared empty, and a
    // script under the plain name wins over both.
    std::optional<uint32_t> slot;
    const OB_CLASS_KEY key = ob_get_obinst_class_hndl(ctx, instance);
    for (std::u16string tried : {name, kx_message(texts::ole_name_prefix) + name}) {
        std::ranges::transform(tried, tried.begin(), shr_lower_ascii);
        // Group and handle are fetched anew for each name, because the search takes their
        // addresses and may change them.
        OB_GROUP* group = ob_group_data_srch(ctx, ob_key_group(key));
        uint16_t handle = ob_key_type(key);
        RT_FOUND_ROUTINE found;
        if (!rt_find_routine_for_args(ctx, &group, &handle, tried.c_str(), true, actuals.data(),
                                      actuals.size(), &found))
            continue;
        if (found.has_script)
            return found.search.vtable_id;
        slot = KXROI_NO_EVENT;
    }
    return slot;
}

// --- Running them ------------------------------------------------------------------------------------------

// An event that comes while a script is calling leaves its exception to that script. One that a message has
// caused has no such caller, and its exception mustn't wait for whichever script lies below.
void run_as_event(COB_THIS* ctx, const auto& body) {
    const ContextScope scope(ctx);
    // Equal depths mean that no script call has begun since the message was delivered: at 3 and 3
    // the event gets a host frame of its own, at 3 and 4 a script is calling and the body runs
    // directly.
    if (!ctx->taskinfo || ctx->taskinfo->delivery_depth != ctx->call_depth)
        return body();
    RT_HOST_FRAME frame;
    rt_host_call_begin(ctx, &frame);
    body();
    rt_host_call_end(ctx, &frame);
}

int32_t fail(ComException* exception, KXOLE_SERVER_ERROR error) {
    // DISP_E_EXCEPTION tells the caller of Invoke to look for the details in the exception record.
    KXOLE_FillExcepInfo(exception, nullptr, error);
    return DISP_E_EXCEPTION;
}

// The variant as the script's parameter wants it: a plain value, or a reference through which an answer can
// go.
ComVariant as_passed(ComVariant& given, const OBDATA& declared) {
    if (!declared.is_packet())
        return com_variant_value(given);
    // An object's pointer is passed by its address, so that the script can put another object into
    // the caller's variant.
    return given.type == VT_DISPATCH ? com_variant_reference(VT_DISPATCH, &given.dispatch) : given;
}

// Converts the arguments, runs the script, hands back its result and finally lets the cleanup
// carry answers into the reference arguments. The conversion stops at the first argument that
// doesn't fit, and the cleanup still covers that one.
int32_t call_event(COB_THIS* ctx, OB_OBJECT* instance, uint32_t slot, const ComCall& call, ComVariant* result,
                   ComException* exception) {
    const RT_CALL receiver = {0, instance};
    RT_ROUTINE_INFO info;
    if (!rtRoutineInfo(ctx, &receiver, slot, &info))
        return fail(exception, KXOLE_SERVER_ERROR::NoMethod);
    // A wrong count leaves the arguments empty, which skips the loop; the answer for it waits
    // until the routine's information is freed.
    const bool is_fit =
        call.count == static_cast<uint32_t>(info.argument_count) && (!call.count || call.args);
    std::vector<ComVariant> passed;
    std::vector<OBDATA> arguments(is_fit ? call.count : 0);
    const OB_ARRAYDEF* const* bounds = info.array_bounds;
    uint32_t outcome = RT_RAN;
    for (size_t index = 0; index < arguments.size() && outcome == RT_RAN; ++index) {
        const OBDATA& parameter = info.arguments[index];
        // COM passes the last argument first: of three, index 0 takes args[2]. The variant is
        // stored before it is converted, so that passed also counts an argument whose conversion
        // fails.
        const ComVariant& variant =
            passed.emplace_back(as_passed(call.args[call.count - 1 - index], parameter));
        // The bounds list has entries for the array parameters only, so it moves on only at those.
        // With parameters integer, array, array, the second takes the first entry.
        const OB_ARRAYDEF* own_bounds = parameter.is_array() ? *bounds++ : nullptr;
        const int32_t code =
            parameter.is_packet()
                ? KXOLE_VariantToDeclaredArgument(ctx, variant, parameter, own_bounds, info.group,
                                                  &arguments[index])
                : KXOLE_VariantToObDataArg(ctx, variant, &arguments[index], parameter.type == OB_BINARY,
                                           false, parameter.is_object());
        if (code)
            outcome = RT_UNFIT_ARGUMENTS;
    }
    // The parameter descriptions are no longer needed here, and freeing them before the next test
    // serves both ways out.
    rtRoutineInfoFree(ctx, &info);
    if (!is_fit)
        return DISP_E_BADPARAMCOUNT;
    if (outcome == RT_RAN)
        outcome = rtRoutineExec(ctx, &receiver, arguments.data(), call.count, slot, true, true);
    // The return value is freed even when the caller wants no result. A routine without one leaves
    // the result untouched.
    if (const OB_VALUE_SLOT* value = outcome == RT_RAN ? rtReturnValGet(ctx) : nullptr) {
        if (result && value->node.type != OB_VOID)
            KXOLE_ObDataToVariant(ctx, &value->node, result);
        rtReturnValFree(ctx);
    }
    const ComVariant nowhere = {}; // A script that hasn't run has no answers.
    // passed, not arguments, sets the end: the entries after a failed conversion were never
    // filled.
    for (size_t index = 0; index < passed.size(); ++index)
        KXOLE_CleanUpOLEToKXCallArgument(ctx, outcome == RT_UNFIT_ARGUMENTS ? &nowhere : &passed[index],
                                         &arguments[index], nullptr);
    // A script that couldn't be opened isn't reported to the control as an error.
    if (outcome == RT_RAN || outcome == RT_NOT_OPENED)
        return S_OK;
    return fail(exception,
                outcome == RT_FAILED ? KXOLE_SERVER_ERROR::ScriptFailed : KXOLE_SERVER_ERROR::NoMethod);
}

// The stock event of controls goes to `externalexception`, which can keep the control from showing the error.
int32_t call_error_event(COB_THIS* ctx, OB_OBJECT* instance, uint32_t slot, const ComCall& call) {
    // The places count from the end of the event's parameter list, as COM stores them:
    // CancelDisplay is declared last and is args[0], Number is declared first and is args[6].
    enum Position : uint32_t { CancelDisplay, HelpContext, HelpFile, Source, Scode, Description, Number };
    // A missing argument or one that can't be converted gives the value in otherwise, so a control
    // that sends fewer arguments still gets its event through.
    const auto read = [&](Position position, uint16_t type, const ComVariant& otherwise = {}) {
        ComValue value;
        if (position >= call.count || !call.args)
            return ComValue(otherwise);
        // An error code is taken as its plain number, without a conversion.
        if (const ComVariant given = com_variant_value(call.args[position]);
            given.type == VT_ERROR && type == VT_I4)
            return ComValue(com_variant(given.i4));
        return com_variant_change(&value, call.args[position], type) < 0 ? ComValue(otherwise)
                                                                         : std::move(value);
    };
    // Without an scode the event's own number stands in, cut to 16 bits: -608 becomes 64928. The
    // error number in turn falls back to the scode.
    const ComValue scode = read(Scode, VT_I4, com_variant(static_cast<uint16_t>(DISPID_ERROREVENT)));
    const ComValue source = read(Source, VT_BSTR), text = read(Description, VT_BSTR),
                   help = read(HelpFile, VT_BSTR);
    KXROI_ANSWER answer(ctx);
    KXROI_FireKXExternalExceptionEvent(ctx, instance, slot,
                                       {scode.ui4, read(Number, VT_I4, scode).ui4, source.text, text.text,
                                        help.text, read(HelpContext, VT_I4).ui4},
                                       &answer);
    // Only a substituted return value can cancel the display, and only if the control passed
    // something to receive it. In every other case the control gets DISP_E_EXCEPTION.
    if (answer.action() != enums::exceptionaction::exceptionsubstitutereturnvalue || !call.count ||
        !call.args || call.args[CancelDisplay].type == VT_EMPTY)
        return DISP_E_EXCEPTION;
    const FnValue value(ctx, &answer.value());
    // A boolean counts as it is, and any other value cancels when it is above zero.
    const ComVariant cancels =
        com_variant_bool(value.type() == OB_BOOL ? value.as<bool>() : value.as<double>() > 0);
    // A reference is written through to the control's variable. Otherwise the argument itself is
    // overwritten, which the control sees because call shares its array.
    if (call.args[CancelDisplay].type & VT_BYREF)
        return com_variant_store(call.args[CancelDisplay], cancels);
    return com_variant_copy(&call.args[CancelDisplay], cancels);
}

} // namespace

// --- The sinks ---------------------------------------------------------------------------------------------

class KXOLECONTROL::KXIEVENTDISPATCH final : public DispatchSite {
public:
    using DispatchSite::DispatchSite;

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        const bool is_own = interface == IID_IUnknown || interface == IDispatch::IID ||
                            (interface == control_.held_.event_interface && interface != IID_NULL);
        com_give(is_own ? this : nullptr, reinterpret_cast<IDispatch**>(out));
        return is_own ? S_OK : E_NOINTERFACE;
    }

    int32_t Invoke(int32_t id, const KX_GUID& interface, uint32_t, uint16_t flags, ComCall* given,
                   ComVariant* result, ComException* exception, uint32_t*) override {
        // IDispatch reserves this parameter, which must be IID_NULL.
        if (interface != IID_NULL)
            return E_INVALIDARG;
        if (control_.is_destroyed_)
            return E_FAIL;
        if (!(flags & DISPATCH_METHOD))
            return DISP_E_MEMBERNOTFOUND;
        // Events that come while the control is frozen or quiet are dropped, not kept for later,
        // and the control is told that all went well.
        if (!control_.takes_events() || control_.held_.freezes)
            return S_OK;
        const auto found = control_.held_.events.find(id);
        const bool is_declared = found != control_.held_.events.end();
        // An event that the class declares without a script succeeds and does nothing. An
        // undeclared one is unknown, except the stock error event, which goes on to
        // call_error_event.
        if (is_declared ? found->second == KXROI_NO_EVENT : id != DISPID_ERROREVENT)
            return is_declared ? S_OK : DISP_E_MEMBERNOTFOUND;

        // The script may destroy the control, and the object must still be there to be returned to.
        const auto control = hold();
        // From here on the code works with the held control and its object, not with the site's
        // own reference.
        const Counted<IOleObject> object = control->Object();
        COB_THIS* const ctx = control->ctx_;
        OB_OBJECT* const instance = control->instance_.get();
        // A control may pass no call record, which then counts as a call without arguments.
        const ComCall call = given ? *given : ComCall{};
        int32_t answer = S_OK;
        run_as_event(ctx, [&] {
            answer = is_declared ? call_event(ctx, instance, found->second, call, result, exception)
                                 : call_error_event(ctx, instance, control->exception_event_, call);
        });
        return answer;
    }
};

class KXOLECONTROL::KXIPROPERTYNOTIFYSINK final : public SiteObject<IPropertyNotifySink> {
public:
    using SiteObject::SiteObject;

    // A change has already happened, so its event gets only the property's name; a requested edit
    // also gets a flag by which the script can refuse.
    int32_t OnChanged(int32_t id) override { return tell(id, slots::omcontrol::on_propertychanged, false); }
    int32_t OnRequestEdit(int32_t id) override {
        return tell(id, slots::omcontrol::on_propertyrequestedit, true);
    }

private:
    int32_t tell(int32_t id, uint32_t slot, bool can_cancel) {
        // The map is filled by SetUpOCXProperties. A property that isn't in it raises no event,
        // and an edit of it is allowed.
        const auto found = control_.held_.properties.find(id);
        if (found == control_.held_.properties.end() || !control_.takes_events())
            return S_OK;
        const auto control = hold();
        const Counted<IOleObject> object = control->Object();
        const ComValue name(com_variant(found->second));
        int16_t cancels = 0;
        // The arguments stand in COM's order, the last one first. With can_cancel the call has
        // both; without it the pointer skips the flag and the count is 1, which leaves the name.
        ComVariant last_first[] = {com_variant_reference(VT_BOOL, &cancels), name};
        const ComCall call = {.args = last_first + !can_cancel, .count = 1u + can_cancel};
        COB_THIS* const ctx = control->ctx_;
        // The code is ignored: if the event can't run, cancels stays 0 and the edit goes ahead.
        // The script's answer arrives in cancels through the reference.
        run_as_event(ctx, [&] { call_event(ctx, control->instance_.get(), slot, call, nullptr, nullptr); });
        // S_FALSE from OnRequestEdit tells the control to leave the property as it is.
        return cancels ? S_FALSE : S_OK;
    }
};

void KXOLECONTROL::add_event_sites() {
    // The sinks must exist before connect_events, which hands them to the control.
    sites_.events = add_site<KXIEVENTDISPATCH>();
    sites_.changes = add_site<KXIPROPERTYNOTIFYSINK>();
}

bool KXOLECONTROL::takes_events() const {
    // There must be a script instance in user mode, no quiet period and no suspended task. Both
    // sinks ask this before they run a script.
    return instance_ && in_user_mode() && !is_quiet() && !(ctx_->taskinfo && ctx_->taskinfo->suspended);
}

int32_t KXOLECONTROL::FreezeEvents(bool freeze) {
    if (!IsOCX())
        return 0;
    // Freezes nest: after two, one thaw leaves a count of 1 and events are still dropped. A thaw
    // without a freeze keeps the count at 0.
    held_.freezes += freeze ? 1 : -(held_.freezes > 0);
    com_invoke(content_.object, &IOleControl::FreezeEvents, freeze);
    return 0;
}

// --- Connecting them ---------------------------------------------------------------------------------------

void KXOLECONTROL::connect(const KX_GUID& interface, KX_UNKNOWN* sink) {
    Counted<IConnectionPoint> point;
    uint32_t cookie = 0;
    com_invoke(content_.object, &IConnectionPointContainer::FindConnectionPoint, interface, point.receive());
    // The point is stored with its cookie because both are needed to end the connection. A refused
    // one leaves no entry.
    if (com_invoke(point, &IConnectionPoint::Advise, sink, &cookie) >= 0)
        held_.connections.emplace_back(point, cookie);
}

// A control that can't tell of its events works without them.
void KXOLECONTROL::connect_events() {
    Counted<ITypeInfo> coclass;
    com_invoke(content_.object, &IProvideClassInfo::GetClassInfo, coclass.receive());
    for (const Counted<ITypeInfo>& source : KXOLE_ImplementedTypes(coclass, KXOLE_SIDE::Events)) {
        // This is set before connect, since the control may ask the sink for this interface during
        // Advise.
        held_.event_interface = KXOLE_AttributesOf(source).guid;
        // Without a script instance there is nothing to look up, but the sink is connected all the
        // same.
        for (const KXOLE_FUNCTION& event :
             instance_ ? KXOLE_FunctionsOf(source) : std::vector<KXOLE_FUNCTION>()) {
            // A declared event without a script is stored too, as KXROI_NO_EVENT, so that Invoke
            // can tell it from an unknown one. Events that the class doesn't declare stay out of
            // the map.
            if (const auto slot = find_event(ctx_, instance_.get(), event.names[0], actuals_of(ctx_, event)))
                held_.events.emplace(event.id, *slot);
        }
        connect(held_.event_interface, sites_.events);
    }
    connect(IPropertyNotifySink::IID, sites_.changes);
}

void KXOLECONTROL::SetUpOCXProperties() {
    // The standard OLE types differ only in the first number of their identifiers, so the rest is
    // written once.
    constexpr auto stock_type = [](uint32_t number) {
        return KX_GUID{number, 0xBE0F, 0x101A, {0x8B, 0xBB, 0, 0xAA, 0, 0x30, 0x0C, 0xAB}};
    };
    constexpr KX_GUID OLE_TRISTATE = stock_type(0x6650430A), OLE_OPTEXCLUSIVE = stock_type(0x6650430B);
    Counted<ITypeInfo> type;
    com_invoke(content_.object, &IDispatch::GetTypeInfo, 0, COM_USER_LOCALE, type.receive());
    held_.properties[DISPID_UNKNOWN] = u""; // Several have changed.
    for (const KXOLE_VARIABLE& variable : KXOLE_VariablesOf(type)) {
        // emplace keeps the first name for an id, so a variable's name wins over that of a
        // function with the same id below.
        held_.properties.emplace(variable.id, variable.name);
        // The type of the default property shows whether the control acts as one of a group of
        // options or has a third state. If that type is no reference to another, both flags stay
        // as they were.
        if (const ComTypeInfo* kind = variable.id == DISPID_VALUE ? variable.type.type.ref : nullptr) {
            held_.is_exclusive = kind->guid == OLE_OPTEXCLUSIVE;
            held_.is_tri_state = kind->guid == OLE_TRISTATE;
        }
    }
    for (const KXOLE_FUNCTION& function : KXOLE_FunctionsOf(type)) {
        // Everything but a plain method is an accessor. Reading and writing a property share one
        // id, and the second adds nothing.
        if (function.invoke != DISPATCH_METHOD)
            held_.properties.emplace(function.id, function.names[0]);
    }
}
