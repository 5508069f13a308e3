// The OLE state of one ROI application: what decides whether the in-process server may be unloaded, the class
// factories that it has handed out, and how long a server may keep a script waiting.
#pragma once

#include "com/com_classes.h"
#include "com/com_transfer.h"
#include "ole/kxroi.h"

#include <optional>

// What the thread does while it waits for a busy server.
class KXOLEMESSAGEFILTER final : public IMessageFilter {
public:
    explicit KXOLEMESSAGEFILTER(const KXOLEAPPLICATIONDATA& data) : data_(data) {}

    // The thread's previous filter answers MessagePending in its place, and isn't put back.
    void register_for_thread() { previous_ = com_register_message_filter(this); }
    void revoke();

    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override { return 999; } // It isn't counted.
    uint32_t Release() override { return 0; }
    uint32_t HandleInComingCall(uint32_t, uint32_t, uint32_t, void*) override { return SERVERCALL_ISHANDLED; }
    int32_t RetryRejectedCall(uint32_t callee, uint32_t elapsed_ms, uint32_t reason) override;
    ComPendingAnswer MessagePending(uint32_t callee, uint32_t elapsed_ms, ComPendingType type) override;

private:
    const KXOLEAPPLICATIONDATA& data_;
    IMessageFilter* previous_ = nullptr;
    bool is_flushing_ = false;
};

class KXOLEAPPLICATIONDATA {
public:
    static constexpr uint32_t DEFAULT_TIME_OUT_MS = 300'000;

    explicit KXOLEAPPLICATIONDATA(KXROI_CALLER caller) : caller_(caller) {}
    KXOLEAPPLICATIONDATA(const KXOLEAPPLICATIONDATA&) = delete;

    void enter_thread();
    void leave_thread();

    // Locks and live objects don't go below 0.
    void CountServerLock(bool up) { count(server_locks_, up); }
    void CountLiveObject(bool up) { count(live_objects_, up); } // those that the server has made
    // Active are the connected dispatchers, open storages and streams, loaded objects and host objects.
    int32_t AddActiveObject() { return ++active_objects_; }
    int32_t RemoveActiveObject() { return active_objects_ -= active_objects_ > 0; }
    int32_t GetActiveObjectCount() const { return active_objects_; }
    bool CanUnloadNow() const { return !server_locks_ && !live_objects_ && !active_objects_; }

    void SetAutomationTimeOut(int32_t ms) { time_out_ms_ = ms > 0 ? ms : DEFAULT_TIME_OUT_MS; }
    uint32_t GetAutomationTimeOut() const { return time_out_ms_; }

    // The factories aren't counted: each takes itself out when it ends. The latest of a class is found.
    void AddClassFactory(const KX_GUID& class_id, IClassFactory* factory);
    int32_t FindClassFactory(const KX_GUID& class_id, IClassFactory** out) const;
    int32_t RemoveClassFactory(IClassFactory* factory);

    // The low 12 bits of the number of a script's error, until the client's call that met it returns.
    std::optional<uint16_t> pending_error;
    // The in-process server has taken one use of the application, and gives back no other.
    bool is_used_by_server = false;

private:
    static void count(int32_t& counter, bool up) { counter += up ? 1 : -(counter > 0); }

    const KXROI_CALLER caller_;
    KXOLEMESSAGEFILTER filter_{*this};
    int32_t server_locks_ = 0;
    int32_t live_objects_ = 0;
    int32_t active_objects_ = 0;
    uint32_t time_out_ms_ = DEFAULT_TIME_OUT_MS;
    std::vector<std::pair<KX_GUID, IClassFactory*>> factories_;
};

// That of the calling thread, which may have none.
KXOLEAPPLICATIONDATA* KXOLE_GetApplicationData();
int32_t KXOLE_AddActiveObject();
int32_t KXOLE_RemoveActiveObject();
