/*
 * Keeps one application's standing on its thread: its entry into the component layer, its message
 * filter and its list of class factories. enter_thread and leave_thread frame a stay and must both
 * run on the thread concerned. While a call waits for a busy server, the filter chooses between
 * waiting, retrying and cancelling, with the application's time-out as the limit. The free
 * functions reach this state through the calling thread, and each copes with a thread that has no
 * application.
 */
#include "ole/floor/kxoledata.h"

#include <algorithm>

void KXOLEAPPLICATIONDATA::enter_thread() {
    if (caller_ == KXROI_CALLER::Engine)
        com_enter();
    filter_.register_for_thread();
}

// Undoes enter_thread in reverse, so the filter is revoked while the thread is still in the
// component layer. For callers other than the engine no entry was made, so none is undone.
void KXOLEAPPLICATIONDATA::leave_thread() {
    filter_.revoke();
    if (caller_ == KXROI_CALLER::Engine)
        com_leave();
}

void KXOLEAPPLICATIONDATA::AddClassFactory(const KX_GUID& class_id, IClassFactory* factory) {
    // New entries go to the front, since FindClassFactory takes the first match from there.
    factories_.emplace(factories_.begin(), class_id, factory);
}

int32_t KXOLEAPPLICATIONDATA::FindClassFactory(const KX_GUID& class_id, IClassFactory** out) const {
    const auto found =
        std::ranges::find_if(factories_, [&](const auto& each) { return each.first == class_id; });
    *out = found == factories_.end() ? nullptr : found->second;
    return *out ? 0 : roi::not_listed;
}

int32_t KXOLEAPPLICATIONDATA::RemoveClassFactory(IClassFactory* factory) {
    // A factory listed under several classes loses all its entries in one call. A count of 0 means
    // that it wasn't listed.
    return std::erase_if(factories_, [&](const auto& each) { return each.second == factory; })
               ? 0
               : roi::not_listed;
}

KXOLEAPPLICATIONDATA* KXOLE_GetApplicationData() {
    KXROIAPPLICATION* application = KXROI_GetThreadApplication();
    return application ? &application->GetOleData() : nullptr;
}

int32_t KXOLE_AddActiveObject() {
    KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData();
    if (data)
        data->AddActiveObject();
    return data ? 0 : roi::no_application;
}

int32_t KXOLE_RemoveActiveObject() {
    if (KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData())
        data->RemoveActiveObject();
    // Without an application nothing was counted, so this is no failure here, whereas
    // KXOLE_AddActiveObject reports it.
    return 0;
}

// --- The message filter ------------------------------------------------------------------------------------

static bool take(WsMessage* message, uint32_t first, uint32_t last) {
    return ws_peek(message, WsPeek::Remove, {0, first, last});
}

// A key that is only being held down doesn't count.
static bool is_input_waiting() {
    // Bit 30 of a key message's lparam is set when the key was already down before the message.
    constexpr intptr_t REPEATED = 1 << 30;
    constexpr uint32_t PRESSES[] = {
        WM_KEYDOWN,       WM_SYSKEYDOWN,      WM_LBUTTONDOWN,     WM_RBUTTONDOWN,    WM_MBUTTONDOWN,
        WM_NCLBUTTONDOWN, WM_NCRBUTTONDOWN,   WM_NCMBUTTONDOWN,   WM_LBUTTONDBLCLK,  WM_RBUTTONDBLCLK,
        WM_MBUTTONDBLCLK, WM_NCLBUTTONDBLCLK, WM_NCRBUTTONDBLCLK, WM_NCMBUTTONDBLCLK};
    return std::ranges::any_of(PRESSES, [](uint32_t number) {
        WsMessage message;
        const bool is_key = number == WM_KEYDOWN || number == WM_SYSKEYDOWN;
        return ws_peek(&message, WsPeek::Keep, {0, number, number}) && !(is_key && message.lparam & REPEATED);
    });
}

static void drop_input() {
    constexpr uint32_t LAST_OF_MOUSE = 526, LAST_OF_KEYS = 265;
    WsMessage message;
    while (take(&message, WM_MOUSEMOVE, LAST_OF_MOUSE) || take(&message, WM_KEYDOWN, LAST_OF_KEYS)) {
    }
}

// What the last window shows may depend on the call, so it paints once more afterwards.
static void paint_windows() {
    WsWindow last = 0;
    for (WsMessage message; take(&message, WM_PAINT, WM_PAINT); last = message.window)
        ws_dispatch(message);
    if (last)
        ws_post(last, WM_PAINT);
}

void KXOLEMESSAGEFILTER::revoke() {
    previous_ = nullptr;
    com_register_message_filter(nullptr);
}

int32_t KXOLEMESSAGEFILTER::QueryInterface(const KX_GUID& interface, void** out) {
    *out = interface == IID_IUnknown || interface == IID ? this : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
}

// With the default time-out, 200 ms elapsed gives 0 and so an immediate retry, 5000 ms gives a
// pause of 300 ms, and 300001 ms gives -1, which ends the call.
int32_t KXOLEMESSAGEFILTER::RetryRejectedCall(uint32_t, uint32_t elapsed_ms, uint32_t) {
    constexpr int32_t PAUSE_MS = 300, AT_ONCE = 0, GIVE_UP = -1;
    if (elapsed_ms <= PAUSE_MS)
        return AT_ONCE;
    return elapsed_ms > data_.GetAutomationTimeOut() ? GIVE_UP : PAUSE_MS;
}

ComPendingAnswer KXOLEMESSAGEFILTER::MessagePending(uint32_t callee, uint32_t elapsed_ms,
                                                    ComPendingType type) {
    constexpr uint32_t TYPE_AHEAD_MS = 3000;
    ComPendingAnswer answer = {};
    // The previous filter's answer stands only if os_run_guarded gives zero. Otherwise the rules
    // below decide.
    if (previous_ && !os_run_guarded([&] { answer = previous_->MessagePending(callee, elapsed_ms, type); }))
        return answer;
    // Only a top-level call is cancelled; a nested one waits on, however long it takes.
    if (elapsed_ms > data_.GetAutomationTimeOut() && type == PENDINGTYPE_TOPLEVEL) {
        is_flushing_ = false;
        return PENDINGMSG_CANCELCALL;
    }
    // If drop_input leads back here, the flag keeps a second flush from starting inside the first.
    if (is_flushing_)
        return PENDINGMSG_WAITDEFPROCESS;
    if (elapsed_ms > TYPE_AHEAD_MS && is_input_waiting()) {
        is_flushing_ = true;
        drop_input();
        is_flushing_ = false;
    }
    paint_windows();
    return PENDINGMSG_WAITNOPROCESS;
}
