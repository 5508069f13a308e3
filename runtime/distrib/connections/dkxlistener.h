// What makes an application a server. Each client gets a session of its own, which is made like the main one.
#pragma once

#include "distrib/connections/dkxconn.h"

// It listens by its properties, as a connection connects by them. Any thread may use it, since an
// administrator's request stops it too. The operations are virtual so that a host in another module has them.
class DKX_LISTENER final : public DKX_CONTEXT<IOB_ConnectionContext, SMI_ILISTENER> {
public:
    explicit DKX_LISTENER(OB_LOCAL_SESSION& session);

    // In milliseconds, for the next start; 0 leaves idle connections alone.
    virtual uint32_t getIdleTimeout() { return idle_timeout_; }
    virtual void setIdleTimeout(uint32_t ms) { idle_timeout_ = ms; }

    virtual bool isListening() { return is_listening_; }
    virtual int32_t startListening(); // on the session's thread
    virtual int32_t stopListening();  // and sends all clients away, each when its session has the time

private:
    ~DKX_LISTENER() override;

    const Counted<OB_LOCAL_SESSION> session_;
    std::atomic<uint32_t> idle_timeout_ = 0;
    std::atomic<bool> is_listening_ = false;
};

// With one reference, which is the caller's; null when the context has no run.
KX_API DKX_LISTENER* dkx_create_listener(COB_THIS* ctx);

// The same for a server that is written as a script, and declares these as external functions of the engine
// (docs/remote.md). A process has one such listener, which belongs to the session that has started it. The
// results are error numbers as a Connection object has them.
KX_API int32_t DKXStartServer(const char16_t* driver, const char16_t* location, const char16_t* application,
                              const char16_t* options, const char16_t* journal, uint32_t idle_timeout_ms);
KX_API int32_t DKXStopServer();
KX_API int32_t DKXIsServerListening();

void dkx_end_server(COB_THIS* ctx); // if that session has started one; for the end of its run
