// Remote sessions stand for another session in this one: proxies reach their objects through them. A
// transport is one of these and a marshaler (obmarshaling.h). They are used on the thread of the session that
// has them.
#pragma once

#include "distrib/obsession.h"

#include <unordered_set>

class OB_IREMOTE_SESSION : public KX_COUNTED<OB_ISESSION> {
public:
    // Each proxy is listed, and holds the remote session, from its creation to its end.
    void addObject(OB_OBJECT* proxy) { proxies_.insert(proxy); }
    void removeObject(OB_OBJECT* proxy) { proxies_.erase(proxy); }

    // Ends the proxies, and tells the other session of each. A transport that is closing gives no marshaler
    // any more, so that nothing is sent.
    void releaseObjects() final;

    // The collector has found one of the proxies in use, and with it what the transport needs of this
    // session.
    virtual void markUsed() {}

    // Whether the other session looks for a routine by its name and arguments. Otherwise it is called by
    // slot.
    virtual bool findsByName() const { return true; }

private:
    std::unordered_set<OB_OBJECT*> proxies_;
};

// The way to another session of this process; OB_LOCAL_SESSION::getRemoteSession makes it.
class OB_REMOTE_SESSION final : public OB_IREMOTE_SESSION {
public:
    OB_REMOTE_SESSION(OB_LOCAL_SESSION& own, OB_LOCAL_SESSION& target);

    OB_LOCAL_SESSION& getTarget() const { return *target_; }

    uint32_t getSessionId() override { return id_; }
    int32_t createInstance(const char16_t* class_name, OB_OBJECT** out) override;
    Counted<OB_IMARSHALING> createMarshaler(OB_LOCAL_SESSION& caller) override;
    int32_t postRequest(OB_REQUEST& request) override { return target_->postRequest(request); }

private:
    ~OB_REMOTE_SESSION() override;

    const uint32_t id_;
    const Counted<OB_LOCAL_SESSION> own_;
    const Counted<OB_LOCAL_SESSION> target_;
};

enum class OB_CREATED_AS { Ordinary, Principal };

// Has another session of this process create an object, and waits for it; null when that has failed.
Counted<OB_REMOTE_REFERENCE> ob_create_in_session(COB_THIS* ctx, OB_LOCAL_SESSION& session,
                                                  std::u16string class_name, OB_CREATED_AS role);
