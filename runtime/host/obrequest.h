// A session's requests from elsewhere, and the services that its context hands out by name.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "kx_object.h"

// Work for a session's thread. One that is never executed is only deleted.
class OB_REQUEST {
public:
    virtual ~OB_REQUEST() = default;
    virtual int32_t execute(COB_THIS* ctx) = 0; // negative when it failed
    virtual void markUsed() {}                  // the instances that it refers to

private:
    friend class OB_REQUEST_QUEUE;
    OB_REQUEST* next_ = nullptr;
};

// First in, first out. No lock is held while a request is executed or deleted, so both may add others.
class OB_REQUEST_QUEUE {
public:
    explicit OB_REQUEST_QUEUE(COB_THIS* ctx) : session_(ctx) {}
    ~OB_REQUEST_QUEUE() { cancelAll(); }
    OB_REQUEST_QUEUE(const OB_REQUEST_QUEUE&) = delete;
    OB_REQUEST_QUEUE& operator=(const OB_REQUEST_QUEUE&) = delete;

    void add(OB_REQUEST* request); // from any thread
    bool executeOne();             // false when there was none
    void cancelAll();
    void markUsed();

private:
    std::unique_ptr<OB_REQUEST> take();

    COB_THIS* const session_;
    std::mutex lock_;
    OB_REQUEST* first_ = nullptr;
    OB_REQUEST* last_ = nullptr;
};

// The request is the queue's from now on. KX_FAIL when the session takes none any more: then it is gone.
KX_API int32_t ob_add_request(COB_THIS* ctx, OB_REQUEST* request);

// Provides services to scripts by name.
class OB_ICONTEXT : public KX_UNKNOWN {
public:
    virtual int32_t createService(COB_THIS* ctx, const char16_t* name, OB_OBJECT** out) = 0;

protected:
    ~OB_ICONTEXT() = default;
};

class OB_CONTEXT final : public OB_ICONTEXT {
public:
    int32_t QueryInterface(const KX_GUID& interface, void** out) override;
    uint32_t AddRef() override;
    uint32_t Release() override; // the last one ends the object
    int32_t createService(COB_THIS* ctx, const char16_t* name, OB_OBJECT** out) override;

private:
    std::atomic<uint32_t> references_ = 1; // the session's own
};
