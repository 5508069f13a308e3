/*
 * Holds what dispatchers share whatever their connection: their lifetime, the reporting of
 * failures, and the functions through which modules use them. A failure goes to the attached
 * control if there is one, and otherwise to an event of the owner. Scripts' instances carry their
 * dispatcher as a pointer in a field, which KXROI_DispatcherOfInstance reads after checking the
 * class. The module functions go through perform, which accepts a null dispatcher, and the opening
 * ones then pack the detailed code with a broader category.
 */
#include "ole/client/kxroidsp.h"

#include "classes/queries/obclassinfo.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "numbers/texts.h"
#include "ole/client/kxoledispatcher.h"

void KXROIDISPATCHER::Release() {
    if (--references_)
        return;
    // With the count at 1, a caller that takes and releases a reference during Clear moves it to 2
    // and back to 1. From 0 it would reach 0 again and delete the object twice.
    references_ = 1; // The server's end may come back here.
    Clear();
    delete this;
}

// The three refusals are told apart: the value is no object, its instance has no dispatcher, or
// that dispatcher has no connection.
int32_t KXROIDISPATCHER::SetAutomationPointer(COB_THIS* ctx, const OBDATA& other) {
    if (!other.is_object())
        return roi::other_not_an_object;
    const KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, other.instance);
    if (!dispatcher)
        return roi::other_not_ole;
    return dispatcher->GetIDispatch() ? AssignDispatcher(*dispatcher) : roi::other_not_connected;
}

// With spares_control a connection that belongs to a control is refused and kept. Without it the
// connection is cleared in either case. Having nothing to disconnect is a success.
int32_t KXROIDISPATCHER::Disconnect(bool spares_control) {
    if (spares_control && GetControl())
        return roi::attached_to_control;
    Clear();
    return 0;
}

// Unlike GetIDispatch, this may connect: a control is asked to update an empty dispatcher first.
// The result can still be null, so callers must test it.
Counted<IDispatch> KXROIDISPATCHER::Connection() {
    if (!GetIDispatch() && GetControl())
        GetControl()->UpdateDispatcher();
    return GetIDispatch();
}

// --- Failures ----------------------------------------------------------------------------------------------

namespace {

// They are looked for when something has failed, which most objects never see.
struct ErrorEvents {
    ErrorEvents(COB_THIS* ctx, OB_OBJECT* owner) {
        KXRO_SetUpErrorNotificationEvents(ctx, owner, &error, &external_exception);
    }

    // These defaults are set before the constructor's body runs, so an event that the setup leaves
    // untouched reads as KXROI_NO_EVENT.
    uint32_t error = KXROI_NO_EVENT;
    uint32_t external_exception = KXROI_NO_EVENT;
};

} // namespace

void KXROIDISPATCHER::FireExternalException(const ComException& exception, KXROI_ANSWER* answer) {
    const KXROI_EXTERNAL_EXCEPTION told = {
        static_cast<uint16_t>(exception.scode),
        exception.code,
        exception.source ? exception.source : kx_message(texts::ole_no_source),
        exception.description ? exception.description : kx_message(texts::ole_crashed),
        exception.help_file,
        exception.help_context};
    // An attached control takes the exception instead of the owner, whose events are then not
    // looked up.
    if (KXROIDISPATCHERCONTROL* control = GetControl())
        return control->FireExternalException(told, answer);
    const uint32_t event = ErrorEvents(ctx_, owner_.get()).external_exception;
    KXROI_FireKXExternalExceptionEvent(ctx_, owner_.get(), event, told, answer);
}

KXROI_HANDLING KXROIDISPATCHER::HandleRuntimeError(uint32_t error, const char16_t* member,
                                                   bool result_wanted) {
    if (KXROIDISPATCHERCONTROL* control = GetControl())
        return control->HandleRuntimeError(error, member, exception_, result_wanted);
    const uint32_t event = ErrorEvents(ctx_, owner_.get()).error;
    return KXROI_HandleOLEError(ctx_, owner_.get(), event, error, member, exception_, result_wanted);
}

// --- Instances ---------------------------------------------------------------------------------------------

KXROIDISPATCHER* KXROI_DispatcherOfInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    // A null or non-local instance gets type 0 without being asked for its class, and so ends in
    // the null return below.
    const uint16_t type = instance && instance->is_local ? ob_get_obinst_system_class(ctx, instance) : 0;
    if (type != classes::oleobject && type != classes::oletxnobject && type != classes::omobject)
        return nullptr;
    // The same field number is read for the three classes, so they must keep the dispatcher in the
    // same place.
    return reinterpret_cast<KXROIDISPATCHER*>(
        ob_get_longptr_field(ctx, instance, fields::omobject::dispatcher));
}

// Null means either no dispatcher or no connection. The pointer is borrowed from the dispatcher,
// so a caller that keeps it must take its own reference.
IDispatch* KXROI_ConnectedObject(COB_THIS* ctx, OB_OBJECT* instance) {
    const KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, instance);
    return dispatcher ? dispatcher->GetIDispatch() : nullptr;
}

// --- For modules -------------------------------------------------------------------------------------------

template <class... Parameters>
static int32_t perform(KXROIDISPATCHER* dispatcher, int32_t (KXROIDISPATCHER::*operation)(Parameters...),
                       std::type_identity_t<Parameters>... arguments) {
    // The temporary reference lasts until the operation has returned, so the dispatcher survives
    // even if the server comes back and destroys it meanwhile.
    return dispatcher ? (*Counted(dispatcher).*operation)(arguments...) : roi::no_dispatcher;
}

static int32_t result_of_opening(int32_t code) {
    // The new and open variants of a failure share a category: new_not_created and
    // open_not_created both give -3. Codes without an entry, 0 among them, go to KXROI_Result.
    constexpr std::pair<int32_t, int16_t> CATEGORIES[] = {
        {roi::attached_to_control, -1},
        {roi::new_class_not_found, -2},
        {roi::open_class_not_found, -2},
        {roi::new_not_created, -3},
        {roi::open_not_created, -3},
        {roi::new_not_dispatchable, -4},
        {roi::open_not_dispatchable, -4},
        {roi::not_running, -5},
        {roi::bad_file_name, -6},
        {roi::cannot_bind, -7},
        {roi::no_file_support, -8},
        {roi::no_remote_activation, -10},
        {roi::no_host, -11},
        {roi::interfaces_missing, -12},
        {roi::remote_denied, -13},
        {roi::host_unavailable, -14},
        {roi::no_transaction_context, -15},
        {roi::not_for_transactions, -16},
    };
    for (const auto& [listed, category] : CATEGORIES) {
        if (listed == code)
            return KXROI_Pack(code, category);
    }
    return KXROI_Result(code);
}

int32_t KXROI_DispatcherCreate(KXROIDISPATCHER** out) {
    *out = nullptr;
    // The dispatcher needs an application on its thread, so this comes before the construction. On
    // failure out stays null.
    if (const int32_t result = KXROI_EnsureApplication())
        return result;
    *out = new KXOLEDISPATCHER(nullptr, nullptr);
    return 0;
}

int32_t KXROI_DispatcherDestroy(KXROIDISPATCHER* dispatcher) {
    // This gives up one reference, so a dispatcher with an operation still running ends only after
    // that operation.
    if (dispatcher)
        dispatcher->Release();
    return 0;
}

int32_t KXROI_DispatcherOpenNew(KXROIDISPATCHER* dispatcher, const char16_t* class_name) {
    // A null name becomes an empty one, since a view can't be made from a null pointer.
    return result_of_opening(perform(dispatcher, &KXROIDISPATCHER::OpenNew, class_name ? class_name : u""));
}

int32_t KXROI_DispatcherOpen(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request) {
    return result_of_opening(perform(dispatcher, &KXROIDISPATCHER::Open, request));
}

int32_t KXROI_DispatcherOpenNewRemote(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request) {
    return result_of_opening(perform(dispatcher, &KXROIDISPATCHER::OpenNewRemote, request));
}

int32_t KXROI_DispatcherOpenRemote(KXROIDISPATCHER* dispatcher, const KXROI_CONNECTINFO& request) {
    return result_of_opening(perform(dispatcher, &KXROIDISPATCHER::OpenRemote, request));
}

int32_t KXROI_DispatcherAssign(KXROIDISPATCHER* dispatcher, IDispatch* object) {
    // The answer is 0 whatever Assign returns. A null object disconnects the dispatcher.
    perform(dispatcher, &KXROIDISPATCHER::Assign, object);
    return 0;
}

int32_t KXROI_DispatcherClear(KXROIDISPATCHER* dispatcher) {
    // A control's connection is spared here, and the caller gets attached_to_control instead.
    return KXROI_Result(perform(dispatcher, &KXROIDISPATCHER::Disconnect, true), {roi::attached_to_control});
}
