/*
 * Gives each thread at most one application object and settles when that object ends. KXROI_Init
 * makes it or adds a use, and KXROI_Term takes a use away; it is deleted once it has neither uses
 * nor registered objects, or at the latest when its thread ends. Detaching and attaching move it
 * between threads, and each move also leaves or enters the component layer. The master sessions
 * belong to the whole process instead, so a lock guards them.
 */
#include "ole/kxroi.h"

#include "distrib/obsession.h"
#include "ole/floor/kxoledata.h"
#include "os/os_assert.h"
#include "os/os_thread.h"
#include "shr/services/shr_service.h"

#include <mutex>

namespace {

thread_local KXROIAPPLICATION* thread_application = nullptr;
// True once end_thread is registered for this thread. Applications may come and go on a thread,
// but one registration serves them all.
thread_local bool ends_with_thread = false;

void end_thread(void*) {
    ends_with_thread = false;
    // The pointer may be null here, if the application has ended or been detached, and the delete
    // then does nothing.
    delete thread_application;
}

// This follows the application's entry into the component layer, so that it ends before the layer does.
void give_to_thread(KXROIAPPLICATION* application) {
    thread_application = application;
    if (!std::exchange(ends_with_thread, true))
        os_at_thread_end(end_thread, nullptr);
}

// They have no destructors, since the process detaches after those have run.
constinit std::mutex masters_lock;
// One session for each code kind, made on first demand. A filled place holds one reference, which
// KXROI_EndMasterRuntimes gives back.
std::array<OB_LOCAL_SESSION*, 2> masters = {};
OsModule* engine = nullptr;

} // namespace

uint32_t KXROI_ProcessAttach(OsModule* module) {
    engine = module;
    return 1;
}

void KXROI_ProcessDetach(OsModule*) {
    KXROI_EndMasterRuntimes();
}

// --- The thread's application ------------------------------------------------------------------------------

int32_t KXROI_Init() {
    return KXROI_Init(KXROI_CALLER::Engine);
}

int32_t KXROI_Init(KXROI_CALLER caller) {
    // A thread that already has an application just gains a use, and the caller kind passed this
    // time is ignored.
    if (thread_application)
        thread_application->AddRef();
    else if (auto* made = new (std::nothrow) KXROIAPPLICATION(caller))
        give_to_thread(made);
    return thread_application ? 0 : KXROI_Pack(roi::initialisation_failed, roi::no_start);
}

int32_t KXROI_Term() {
    const int32_t left = thread_application ? thread_application->Release() : 0;
    // The remaining uses travel in the place of the code: with 2 left the result is 2 * 65536 + 99
    // = 131171. A result of 0 doesn't prove that the application is gone, since registered objects
    // can keep it.
    return left ? KXROI_Pack(left, roi::uses_remain) : 0;
}

int32_t KXROI_EnsureApplication() {
    return thread_application ? 0 : KXROI_Init();
}

KXROIAPPLICATION* KXROI_GetThreadApplication() {
    return thread_application;
}

// Ownership passes to the caller. From then on the end of the thread no longer deletes the
// application, so it must be attached again or released through KXROI_ReleaseThreadApplication.
KXROIAPPLICATION* KXROI_DetachThreadApplication() {
    if (thread_application)
        thread_application->GetOleData().leave_thread();
    return std::exchange(thread_application, nullptr);
}

bool KXROI_AttachThreadApplication(KXROIAPPLICATION* application) {
    // A thread's own application is never replaced, because the pointer to it would be lost.
    if (!application || thread_application)
        return false;
    application->GetOleData().enter_thread();
    give_to_thread(application);
    return true;
}

int32_t KXROI_ReleaseThreadApplication(KXROIAPPLICATION* application) {
    const OleThreadScope entered;
    // The thread's own application steps aside first, since KXROI_Term and the destructor work
    // only on the current one.
    KXROIAPPLICATION* own = KXROI_DetachThreadApplication();
    KXROI_AttachThreadApplication(application);
    const int32_t result = KXROI_Term();
    // Without uses and a thread nobody would end it, so it doesn't wait for its objects.
    if (!result)
        delete thread_application;
    // If the application was deleted, the pointer is already null and this does nothing. If uses
    // remain, it leaves the thread again and stays with the caller.
    KXROI_DetachThreadApplication();
    KXROI_AttachThreadApplication(own);
    return result;
}

HVCPPMEM::HVCPPMEM() : application_(thread_application) {
    KX_ASSERT(application_);
    // The entry is kept so that the destructor can take this object out without a search.
    entry_ = application_->objects_.insert(application_->objects_.end(), this);
}

HVCPPMEM::~HVCPPMEM() {
    // A null pointer means that the closing application has already taken this object off its
    // list.
    if (!application_)
        return;
    application_->objects_.erase(entry_);
    application_->end_if_unused();
}

KXROIAPPLICATION::KXROIAPPLICATION(KXROI_CALLER caller) : data_(new KXOLEAPPLICATIONDATA(caller)) {
    data_->enter_thread();
}

KXROIAPPLICATION::~KXROIAPPLICATION() {
    KX_ASSERT(this == thread_application);
    // This comes first: objects that end below may release uses, and the flag keeps them from
    // deleting the application a second time.
    is_closing_ = true;
    com_clipboard_flush();
    while (!objects_.empty()) {
        HVCPPMEM* object = objects_.back();
        objects_.pop_back();
        // The link is cut before the call, so an object that is destroyed by abandon doesn't touch
        // the list or the application. The list is looked at afresh each time, since one object's
        // end may take others with it.
        object->application_ = nullptr;
        object->abandon();
    }
    while (!doc_windows_.empty())
        RemoveDocWindow(doc_windows_.back()->window);
    KXROI_DetachThreadApplication();
}

int32_t KXROIAPPLICATION::Release() {
    if (is_closing_ || !uses_)
        return 0;
    // The count is copied because end_if_unused may delete this object, after which no member may
    // be read.
    const int32_t left = --uses_;
    end_if_unused();
    return left;
}

void KXROIAPPLICATION::end_if_unused() {
    // A detached application isn't deleted here even without uses, because its destructor must run
    // on the thread where it is current.
    if (!uses_ && objects_.empty() && !is_closing_ && !freeing_libraries_ && this == thread_application)
        delete this;
}

void KXROIAPPLICATION::FreeUnusedLibraries() {
    // Unloading a module may end the last registered object. The counter puts off the deletion
    // until the unloading is over, and being a count it also allows nested calls.
    ++freeing_libraries_;
    com_free_unused_modules();
    --freeing_libraries_;
    end_if_unused();
}

// --- Document windows --------------------------------------------------------------------------------------

int32_t KXROIAPPLICATION::FindDocWindow(WsWindow window) const {
    // Positions start at 1, so the first window gives 1 and a missing one gives a negative code.
    // GetDocWindowAt expects the same numbering.
    const auto found = std::ranges::find(doc_windows_, window, &KXROIDOCWINDOW::window);
    return found == doc_windows_.end() ? roi::no_document_window
                                       : static_cast<int32_t>(found - doc_windows_.begin()) + 1;
}

KXROIDOCWINDOW* KXROIAPPLICATION::GetDocWindowAt(int32_t position) const {
    return position > 0 && position <= std::ssize(doc_windows_) ? doc_windows_[position - 1].get() : nullptr;
}

int32_t KXROIAPPLICATION::RemoveDocWindow(WsWindow window) {
    const int32_t position = FindDocWindow(window);
    if (position < 0)
        return position;
    const auto entry = doc_windows_.begin() + (position - 1);
    const std::unique_ptr<KXROIDOCWINDOW> leaving = std::move(*entry); // Its end may look at the table.
    doc_windows_.erase(entry);
    return 0;
}

// --- Master runtimes ---------------------------------------------------------------------------------------

static COB_THIS* context_of(OB_LOCAL_SESSION* session) {
    return session ? session->getContext() : nullptr;
}

int32_t KXROIAPPLICATION::GetMasterRuntime(uint32_t code_kind, COB_THIS** out) {
    *out = nullptr;
    if (code_kind >= masters.size())
        return roi::bad_code_kind;
    *out = context_of(adopted_[code_kind].get());
    if (*out)
        return 0;
    // The lock is held while the session is made, so two threads can't both make one for the same
    // kind. After a failure the place stays null and the next call tries again.
    const std::scoped_lock lock(masters_lock);
    if (!masters[code_kind]) {
        Counted<OB_LOCAL_SESSION> made;
        ob_create_local_session(engine, {{}, {}, code_kind}, nullptr, &made);
        masters[code_kind] = made.detach();
    }
    *out = context_of(masters[code_kind]);
    return *out ? 0 : roi::runtime_not_created;
}

void KXROIAPPLICATION::AdoptMasterRuntime(COB_THIS* ctx) {
    // An adopted session is replaced only when it no longer has a context. A code kind outside the
    // table is ignored.
    if (ctx->code_kind < adopted_.size() && !context_of(adopted_[ctx->code_kind].get()))
        adopted_[ctx->code_kind] = ob_get_local_session(ctx);
}

bool KXROI_HasMasterRuntime() {
    const std::scoped_lock lock(masters_lock);
    return std::ranges::any_of(masters, std::identity());
}

void KXROI_EndMasterRuntimes() {
    std::unique_lock lock(masters_lock);
    // The table is emptied under the lock but the sessions are closed outside it, so closing one
    // may call back into these functions without a deadlock.
    const auto ending = std::exchange(masters, {});
    lock.unlock();
    for (OB_LOCAL_SESSION* session : ending) {
        if (session)
            Counted<OB_LOCAL_SESSION>::adopt(session)->close();
    }
}

// --- Hosts and messages ------------------------------------------------------------------------------------

KXROI_HOST KXROI_HostKind() {
    return KXROI_HOST(shr_get_host_kind());
}

bool KXROI_IsServerHosted() {
    using enum KXROI_HOST;
    const KXROI_HOST host = KXROI_HostKind();
    return host == ApplicationServer || host == TransactionServer || host == Beans || host == Server;
}
