// Proxies: what a session has in place of an object that lives in another one. To scripts it is an instance
// of the object's class; whatever they do with it is done to the object, by the object's own thread.
//
// What that leaves uncaught is raised here. When the other session can't be reached and the transport has no
// error of its own, calls raise 20535 and fields 20539.
#pragma once

#include "classes/instances/obobjloc.h"
#include "distrib/obmarshaling.h"

#include <map>

class OB_OBJECT_REMOTE final : public OB_OBJECT_SYSTEM {
public:
    // Nobody holds the new proxy yet. KX_FAIL when the session has no class for it.
    // For an object of another session of this process:
    static int32_t create(COB_THIS* ctx, OB_REMOTE_REFERENCE& reference, OB_OBJECT** out);
    // For a peer's object. A session that lacks its class sees it as the other one, whose name may be empty.
    static int32_t create(COB_THIS* ctx, OB_IREMOTE_SESSION& home, uint32_t object_id,
                          std::u16string class_name, const std::u16string& as_class_name, OB_OBJECT** out);

    OB_IREMOTE_SESSION& getSession() const { return *home_; }
    uint32_t getObjectId() const { return object_id_; }
    OB_REMOTE_REFERENCE* getReference() const { return reference_.get(); } // null for a peer's object
    int32_t changeClass(const char16_t* class_name);                       // as which this session sees it

    bool isProxy() override { return true; }
    // The object too, unless it is only released. When that fails, the proxy stays unless it is forced.
    int32_t destroy(bool release, bool force) override;
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override;
    int32_t getClassName(const char16_t** out) override; // that the object has at home
    int32_t getParent(OB_OBJECT** out) override;
    int32_t getFieldCount(uint32_t* out) override;
    int32_t getBaseFieldCount(uint32_t* out) override;

    // Each read makes a copy here; writing into that changes nothing there.
    int32_t getProperty(uint32_t index, OBDATA* out) override;
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override;
    // The value stays the caller's, but for what the engine gives without a type.
    int32_t setProperty(uint32_t index, OBDATA* value) override;
    bool setItem(uint32_t field, uint32_t item, OBDATA* value);
    void markReferences() override;

    int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                          OBDATA* arguments, OBDATA* result) override;
    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override;
    int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                               OBDATA* arguments) override;
    int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) override;

    Counted<KX_UNKNOWN> handle; // A transport that needs more than the id to reach the object keeps it here.

private:
    class Operation;
    struct Given {
        OBDATA cell;
        uint16_t enum_group = OB_NO_GROUP; // in which an enumerated value's type is read
    };

    OB_OBJECT_REMOTE(COB_THIS* ctx, OB_IREMOTE_SESSION& home, uint32_t object_id);
    static int32_t initialize(std::unique_ptr<OB_OBJECT_REMOTE> proxy, OB_CLASS_KEY type, OB_OBJECT** out);
    bool tell_home(bool release);
    void deinitialize();
    OB_CLASS_KEY class_key() const { return ob_class_key(class_->group->id, class_->handle); }
    Given as_declared(uint32_t field, const OBDATA& value) const;
    OBDATA* keep_copy(OB_BORDER border, uint32_t field, const OB_MARSHALED& value);

    const Counted<OB_LOCAL_SESSION> own_session_;
    const Counted<OB_IREMOTE_SESSION> home_;
    const uint32_t object_id_;
    Counted<OB_REMOTE_REFERENCE> reference_; // which keeps an object of this process
    std::u16string class_name_;
    OB_RUNTIME_CLASS* class_ = nullptr;
    std::map<uint32_t, OBDATA> copies_; // of the fields as last read; traced holders
    bool ending_ = false;
};

// Whether the object's class suits the variable. Assigning another one would raise an error.
bool ob_can_refer_to(COB_THIS* ctx, const OB_REFPAK& variable, OB_OBJECT* object);
