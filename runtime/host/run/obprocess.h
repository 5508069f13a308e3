// The process manager: knows the main session of the application, makes further sessions on its behalf, and
// ends them all with the run. Any thread may call it; no session is made or ended under its lock.
#pragma once

#include "distrib/obsession.h"

class OB_PROCESS {
public:
    void SetModuleInstance(OsModule* instance);
    int32_t RegisterMainSession(COB_THIS* ctx); // KX_FAIL while there is one

    // The first one shares the main session's system types, and fails when there is none. The libraries are
    // those with which the main session started, unless others are given.
    int32_t CreateSessionLikeMain(Counted<OB_LOCAL_SESSION>* out,
                                  std::optional<std::vector<std::u16string>> libraries = {},
                                  FN_WORKS_FOR works_for = FN_WORKS_FOR::Application);
    int32_t CreateSession(const OB_SESSION_SETTINGS& settings, Counted<OB_LOCAL_SESSION>* out);
    void RemoveSession(OB_LOCAL_SESSION* session);

    // Before the shared objects end, which their last events may need.
    void SendClientsAway();

    // On the main session's thread. Afterwards the other sessions and their threads are gone.
    void Shutdown();

private:
    int32_t create(const OB_SESSION_SETTINGS& settings, OB_LOCAL_SESSION* host,
                   Counted<OB_LOCAL_SESSION>* out);
    Counted<OB_LOCAL_SESSION> takeFirst();
    std::vector<Counted<OB_LOCAL_SESSION>> sessions();

    std::recursive_mutex lock_;
    OsModule* instance_ = nullptr;
    Counted<OB_LOCAL_SESSION> main_;
    OB_SESSION_SETTINGS main_settings_;
    std::vector<Counted<OB_LOCAL_SESSION>> sessions_;
};

OB_PROCESS& ob_process_mgr();
KX_API int32_t ob_destroy_process_mgr(); // shuts it down; the object stays

// At the end of the main session's run: clients, shared objects and all others, in this order.
KX_API void ob_end_other_sessions(COB_THIS* ctx);

// Makes the calling thread the session's owner, and the session the main one: 1, or 0 when there is one.
KX_API uint32_t FN_ProcessRegisterMain(COB_THIS* ctx);
KX_API void FN_ProcessMgrDelete(); // no other thread uses it any more
