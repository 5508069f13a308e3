/*
 * Lets scripts fire an event at once or queue it until the running script ends, for one object or
 * for the pages of a tab. The arguments are read once into an unresolved call; resolved_for makes
 * a copy for each target with the event's slot looked up, and such copies are executed or wrapped
 * in requests. A table under a lock holds the addresses of queued calls with their threads, by
 * which fnHandleTriggerEventMsg knows a call that it may run early. Window messages can go through
 * the same queue.
 */
#include "host/events/fntrig.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obenum.h"
#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fntask.h"
#include "host/events/fnfire.h"
#include "host/requests/obrequest.h"
#include "host/run/fnsession.h"
#include "numbers/classes.h"

#include <mutex>
#include <unordered_map>

namespace {

// The values of `trigevent` are older than some classes and events. Scripts reach those by their names alone.
bool reaches(enums::trigevent event, uint16_t system_class) {
    using enum enums::trigevent;
    constexpr uint16_t YOUNGER[] = {classes::wsconnection, classes::oletxnobject, classes::resultset,
                                    classes::kxtocppobject};
    const bool is_older =
        system_class < classes::internetresult && !std::ranges::count(YOUNGER, system_class);
    const bool is_control = FN_ClassOf(system_class).fill;
    const bool is_transaction = system_class == classes::transaction;
    // By value, notify and wserror reach no class at all, and a transaction has only its
    // constructor and destructor.
    return (is_older || is_control) && event != notify && event != wserror &&
           (!is_transaction || event == constructor || event == destructor);
}

// --- One call of an event ----------------------------------------------------------------------------------

// It holds its instance, and belongs to the session's thread.
class FN_POSTED_CALL {
public:
    // From the arguments of the built-in function that is running; nothing when one of them is null.
    static std::optional<FN_POSTED_CALL> from_arguments(COB_THIS* ctx);

    OB_OBJECT* instance() const { return instance_.get(); }

    // The same call for an instance; nothing when that has no such event.
    std::optional<FN_POSTED_CALL> resolved_for(OB_OBJECT* instance) const;

    // It runs once. The result is RT_RAN too when events are suspended or the instance is gone.
    RT_EXEC_RESULT execute();

    void release() { instance_.release(ctx_); }

private:
    struct Parameters {
        uintptr_t word = 0;
        intptr_t value = 0;
        std::optional<std::u16string> text; // in place of the value: the script gets its address
    };

    explicit FN_POSTED_CALL(COB_THIS* ctx) : ctx_(ctx), instance_(ctx->curr_instance) {}
    FN_FIRED fire();
    FN_FIRED fire_with(uintptr_t word, intptr_t value);

    COB_THIS* ctx_;
    RootHolder instance_;
    std::u16string name_;
    std::optional<enums::trigevent> standard_; // The name is this value's: the system class's event.
    uint32_t vtable_id_ = OB_NO_ID;
    std::optional<Parameters> parameters_;
};

// Reads the event, then the optional word and value. A text names an event of the object's own
// class. A trigevent value is turned into its name too, but standard_ keeps the value to mark it
// as the system class's event.
std::optional<FN_POSTED_CALL> FN_POSTED_CALL::from_arguments(COB_THIS* ctx) {
    FN_POSTED_CALL call(ctx);
    FnArguments arguments(ctx);
    const auto event = arguments.next<FnValue>();
    if (event.type() == OB_STRING) {
        call.name_ = event.as<FnText>();
    } else {
        call.standard_ = event.as<enums::trigevent>();
        const char16_t* name = ob_get_enum_value_name(ctx, ctx->sys_group, type_id(*call.standard_),
                                                      static_cast<uint16_t>(*call.standard_));
        call.name_ = name ? name : u"";
    }
    rt_wcs_lower(call.name_.data());

    // Parameters left out are not the same as zeros: fire() then sets no message parameters at
    // all.
    if (arguments.has_more()) {
        Parameters& parameters = call.parameters_.emplace(Parameters()); // Clang takes no emplace() here.
        parameters.word = static_cast<uintptr_t>(arguments.next<FnLongPtr>());
        const auto value = arguments.next<FnValue>();
        if (value.type() == OB_STRING)
            parameters.text = value.as<FnText>();
        else
            parameters.value = static_cast<intptr_t>(value.as<FnLongPtr>());
    }
    return call.instance_ && !arguments.met_null() ? std::optional(std::move(call)) : std::nullopt;
}

std::optional<FN_POSTED_CALL> FN_POSTED_CALL::resolved_for(OB_OBJECT* instance) const {
    if (!instance)
        return std::nullopt;
    const uint16_t system_class = ob_get_obinst_system_class(ctx_, instance);
    if (standard_ && !reaches(*standard_, system_class))
        return std::nullopt;
    FN_POSTED_CALL call = *this;
    call.instance_ = instance;
    // A standard event is looked up in the object's system class, a named one in the object's own
    // class.
    const OB_CLASS_KEY key =
        standard_ ? ob_class_key(ctx_->sys_group_id, system_class) : ob_get_obinst_class_hndl(ctx_, instance);
    ob_get_event_token_id(ctx_, key, name_.c_str(), &call.vtable_id_);
    // The unresolved call has OB_NO_ID here, so a look-up that writes no slot is refused as well.
    return call.vtable_id_ < OB_NO_ID ? std::optional(std::move(call)) : std::nullopt;
}

RT_EXEC_RESULT FN_POSTED_CALL::execute() {
    const RT_EXEC_RESULT result = FN_RtSuspended(ctx_) || !instance_ ? RT_RAN : fire().status;
    // The instance is let go whether or not anything was fired, which is why a call runs only
    // once.
    release();
    return result;
}

FN_FIRED FN_POSTED_CALL::fire() {
    if (!parameters_)
        return FN_FireEvent(ctx_, instance(), {}, FN_STANDARD_EVENT, vtable_id_);
    auto& [word, value, text] = *parameters_;
    // The script gets the text's address. It holds for the whole run, as the string lives in this
    // call's parameters_.
    return text ? fire_with(word, ws_address(*text)) : fire_with(word, value);
}

FN_FIRED FN_POSTED_CALL::fire_with(uintptr_t word, intptr_t value) {
    FN_SetMessageParameters(ctx_, word, value);
    uint32_t slot;
    // The token comes from the object's own class, even for a standard event whose vtable_id_ came
    // from the system class. The slot found here is dropped. Without a token the event goes as
    // FN_STANDARD_EVENT.
    const uint32_t event =
        ob_get_event_token_id(ctx_, ob_get_obinst_class_hndl(ctx_, instance()), name_.c_str(), &slot);
    return FN_FireEvent(ctx_, instance(), {word, value, FN_EVENT_PARAMETERS::Source::Script},
                        event < OB_NO_ID ? event : FN_STANDARD_EVENT, vtable_id_);
}

// --- Requests ----------------------------------------------------------------------------------------------

class FN_POSTED_CALL_INFO final : public OB_REQUEST {
public:
    explicit FN_POSTED_CALL_INFO(FN_POSTED_CALL call) : call_(std::move(call)) {
        const std::lock_guard lock(waiting_lock_);
        // The key is the address of the member, not of the argument, which ends with the
        // constructor. The thread is the one that queues.
        waiting_.emplace(&call_, os_thread_id());
    }
    ~FN_POSTED_CALL_INFO() override {
        // This is for a request dropped before its turn. After execute() the entry is gone
        // already, and erasing it again does nothing.
        forget(&call_);
        call_.release();
    }

    int32_t execute(COB_THIS*) override {
        // The call leaves the table before it runs, so that the event's own script can't have it
        // started again through its address.
        forget(&call_);
        return call_.execute() == RT_FAILED ? KX_FAIL : KX_OK;
    }

    // True when that is the address of a call which this thread has queued, and which hasn't begun.
    static bool is_waiting(const FN_POSTED_CALL* call) {
        const std::lock_guard lock(waiting_lock_);
        const auto found = waiting_.find(call);
        return found != waiting_.end() && found->second == os_thread_id();
    }

private:
    static void forget(const FN_POSTED_CALL* call) {
        const std::lock_guard lock(waiting_lock_);
        waiting_.erase(call);
    }

    static inline std::mutex waiting_lock_;
    static inline auto& waiting_ =
        *new std::unordered_map<const FN_POSTED_CALL*, uint32_t>; // It outlives all sessions.

    FN_POSTED_CALL call_;
};

// The message is copied, but not what its parameters point to: an address in lparam must hold
// until the queue gets there.
class FN_POSTMESSAGE final : public OB_REQUEST {
public:
    explicit FN_POSTMESSAGE(const WsMessage& message) : message_(message) {}

    int32_t execute(COB_THIS*) override {
        ws_send(message_.window, message_.number, message_.wparam, message_.lparam);
        return KX_OK;
    }

private:
    const WsMessage message_;
};

// --- What the four functions share -------------------------------------------------------------------------

bool post(COB_THIS* ctx, const FN_POSTED_CALL& call, OB_OBJECT* instance) {
    std::optional<FN_POSTED_CALL> resolved = call.resolved_for(instance);
    return resolved && ob_add_request(ctx, new FN_POSTED_CALL_INFO(std::move(*resolved))) >= 0;
}

bool trigger(const FN_POSTED_CALL& call, OB_OBJECT* instance) {
    std::optional<FN_POSTED_CALL> resolved = call.resolved_for(instance);
    // Suspended events give RT_RAN, and so count as a success here.
    return resolved && resolved->execute() == RT_RAN;
}

int16_t trigger_result(bool ran) {
    return ran ? 1 : -1;
}

FN_CTLLIST pages_of(COB_THIS* ctx, const FN_POSTED_CALL& call) {
    const FN_CTLREF tab = FN_ActObjFromInstance(ctx, call.instance());
    return tab ? tab->children : FN_CTLLIST{};
}

template <class Body>
uint32_t with_call(COB_THIS* ctx, Body body) {
    // When an argument is null or there is no current object, the body isn't called and fn_return
    // gets nothing.
    const std::optional<FN_POSTED_CALL> call = FN_POSTED_CALL::from_arguments(ctx);
    return fn_return(ctx, call ? std::optional(body(*call)) : std::nullopt);
}

bool runs_events(OB_MODE mode) {
    // There is a bit for each mode without events, 866 in all. For mode 5, 866 >> 5 is 27, which
    // is odd, so events don't run; for mode 2 it is 216, which is even, so they do.
    constexpr uint32_t WITHOUT_EVENTS =
        1 << 1 | 1 << 5 | 1 << 6 | 1 << 8 | 1 << 9; // building, designing, reporting
    return !(WITHOUT_EVENTS >> mode & 1);
}

} // namespace

// --- For scripts -------------------------------------------------------------------------------------------

uint32_t fnPostEvent(COB_THIS* ctx, uint32_t) {
    return with_call(ctx, [&](const FN_POSTED_CALL& call) { return post(ctx, call, call.instance()); });
}

uint32_t fnTriggerEvent(COB_THIS* ctx, uint32_t) {
    if (!runs_events(ctx->mode))
        return 1;
    return with_call(
        ctx, [](const FN_POSTED_CALL& call) { return trigger_result(trigger(call, call.instance())); });
}

uint32_t fnTCTabPostEvent(COB_THIS* ctx, uint32_t) {
    return with_call(ctx, [&](const FN_POSTED_CALL& call) {
        bool last_queued = false;
        // Each page overwrites the answer of the one before: true, true, false gives false, as
        // does a tab without pages.
        for (const FN_CTLREF& page : pages_of(ctx, call))
            last_queued = post(ctx, call, page->instance.get());
        return last_queued;
    });
}

uint32_t fnTCTabTriggerEvent(COB_THIS* ctx, uint32_t) {
    return with_call(ctx, [&](const FN_POSTED_CALL& call) {
        bool any_ran = false;
        // `|=` doesn't stop at the first success as `||` would, so each page gets its turn. One
        // that ran is enough for the result 1.
        for (const FN_CTLREF& page : pages_of(ctx, call))
            any_ran |= trigger(call, page->instance.get());
        return trigger_result(any_ran);
    });
}

// --- For the engine and its hosts --------------------------------------------------------------------------

bool FN_PostToWindowThread(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    COB_THIS* ctx = FN_ActObjContext(window);
    return ctx ? ob_add_request(ctx, new FN_POSTMESSAGE({window, number, wparam, lparam})) >= 0
               : ws_post(window, number, wparam, lparam);
}

uint32_t fnHandleTriggerEventMsg(intptr_t address) {
    auto* call = reinterpret_cast<FN_POSTED_CALL*>(address);
    // The address may be any number, so it is only compared with the table's keys until is_waiting
    // has found it. The call then runs from a temporary, while the request keeps its place in the
    // queue.
    return FN_POSTED_CALL_INFO::is_waiting(call) ? FN_POSTED_CALL(std::move(*call)).execute() : RT_FAILED;
}
