// The ROI application: the anchor of all that one thread does with OLE.
//
// A thread has one from its first KXROI_Init. It ends when the uses are given back and its last object has
// gone, or else with the thread. It and its objects are used by that thread alone.
#pragma once

#include "com/com_base.h"
#include "kx_context.h"
#include "kx_export.h"
#include "ole/floor/kxroicodes.h"
#include "ws/ws_message.h"

#include <list>
#include <vector>

struct OsModule;
class KXOLEAPPLICATIONDATA;
class KXROIAPPLICATION;
class OB_LOCAL_SESSION;

uint32_t KXROI_ProcessAttach(OsModule* module);
void KXROI_ProcessDetach(OsModule* module);

// --- The thread's application ------------------------------------------------------------------------------

// For a client of the in-process server it is the client who enters and leaves the component layer.
enum class KXROI_CALLER { Engine, ServerClient };

// Uses nest. Beginning one gives 0 or a packed failure; ending one gives 0, or the uses that remain as a
// code.
KX_API int32_t KXROI_Init(); // for the engine
int32_t KXROI_Init(KXROI_CALLER caller);
KX_API int32_t KXROI_Term();
// For those who never give a use back: it takes one only when the thread has no application.
[[nodiscard]] int32_t KXROI_EnsureApplication();

KX_API KXROIAPPLICATION* KXROI_GetThreadApplication(); // It may be null.

// A server's component takes its application from thread to thread. A thread that has one takes no other.
KX_API KXROIAPPLICATION* KXROI_DetachThreadApplication();
KX_API bool KXROI_AttachThreadApplication(KXROIAPPLICATION* application);
// KXROI_Term for one that is detached; the thread's own stays as it is.
KX_API int32_t KXROI_ReleaseThreadApplication(KXROIAPPLICATION* application);

// The base of storages, streams, dispatchers and controls. They are made with `new` on a thread that has an
// application, and are deleted by their owners.
class HVCPPMEM {
public:
    HVCPPMEM(const HVCPPMEM&) = delete;
    HVCPPMEM& operator=(const HVCPPMEM&) = delete;

protected:
    HVCPPMEM();
    virtual ~HVCPPMEM();

    // The thread is ending before the object: it lets go of all files and components, and runs no script.
    virtual void abandon() = 0;

private:
    friend KXROIAPPLICATION;
    KXROIAPPLICATION* application_;
    std::list<HVCPPMEM*>::iterator entry_;
};

// What is kept for a window in which OLE controls lie.
class KXROIDOCWINDOW {
public:
    explicit KXROIDOCWINDOW(WsWindow served) : window(served) {}
    virtual ~KXROIDOCWINDOW() = default;

    const WsWindow window;
};

class KXROIAPPLICATION {
public:
    explicit KXROIAPPLICATION(KXROI_CALLER caller);
    ~KXROIAPPLICATION();

    // They give the uses afterwards. The application may be gone when that is 0.
    int32_t AddRef() { return ++uses_; }
    int32_t Release();
    int32_t GetRefCount() const { return uses_; }
    KXOLEAPPLICATIONDATA& GetOleData() { return *data_; }

    // Positions count from 1, and move down when an earlier window is removed.
    template <std::derived_from<KXROIDOCWINDOW> Made>
    int32_t AddDocWindow(WsWindow window) {
        if (FindDocWindow(window) < 0)
            doc_windows_.push_back(std::make_unique<Made>(window));
        return FindDocWindow(window);
    }
    int32_t FindDocWindow(WsWindow window) const; // the position or a code
    KXROIDOCWINDOW* GetDocWindowAt(int32_t position) const;
    int32_t RemoveDocWindow(WsWindow window);

    // The runtime whose system types the server's sessions share: the one adopted while that lives, else the
    // process's own for that kind of code. It is to be used at once.
    [[nodiscard]] int32_t GetMasterRuntime(uint32_t code_kind, COB_THIS** out);
    void AdoptMasterRuntime(COB_THIS* ctx);

    // Frees unused modules. Meanwhile the engine must not agree to being unloaded.
    void FreeUnusedLibraries();
    bool IsFreeingLibraries() const { return freeing_libraries_; }

private:
    friend HVCPPMEM;
    void end_if_unused();

    int32_t uses_ = 1;
    bool is_closing_ = false;
    uint32_t freeing_libraries_ = 0;
    std::unique_ptr<KXOLEAPPLICATIONDATA> data_;
    std::list<HVCPPMEM*> objects_;
    std::vector<std::unique_ptr<KXROIDOCWINDOW>> doc_windows_;
    std::array<Counted<OB_LOCAL_SESSION>, 2> adopted_;
};

// Those of the process last until they are ended here.
bool KXROI_HasMasterRuntime();
void KXROI_EndMasterRuntimes();

// --- Hosts and messages ------------------------------------------------------------------------------------

enum class KXROI_HOST : int32_t {
    InProcessServer,
    ApplicationServer,
    TransactionServer,
    Beans,
    Application,
    Server
};
KXROI_HOST KXROI_HostKind();
KX_API bool KXROI_IsServerHosted(); // No user is there to see a box.
