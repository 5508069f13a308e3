// Proxies: what a session has in place of an object that lives in another one. To scripts it is an instance
// of the object's class; whatever they do with it is done to the object, by the object's own thread.
//
// What that leaves uncaught is raised here. When the other session can't be reached, calls raise 20535 and
// fields 20539.
#pragma once

#include "classes/instances/obobjloc.h"
#include "distrib/oborequest.h"

#include <map>

class OB_OBJECT_REMOTE final : public OB_OBJECT_SYSTEM {
public:
    // Nobody holds it yet. KX_FAIL when the session doesn't know the class.
    static int32_t create(COB_THIS* ctx, Counted<OB_REMOTE_REFERENCE> reference, OB_OBJECT** out);

    bool isProxy() override { return true; }
    int32_t destroy(bool release, bool force) override; // the object too, unless it is only released
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override;
    int32_t getClassName(const char16_t** out) override;
    int32_t getParent(OB_OBJECT** out) override;
    int32_t getFieldCount(uint32_t* out) override;
    int32_t getBaseFieldCount(uint32_t* out) override;

    // Each read makes a copy here; writing into that changes nothing there.
    int32_t getProperty(uint32_t index, OBDATA* out) override;
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override;
    int32_t setProperty(uint32_t index, OBDATA* value) override;
    int32_t store(uint32_t field, std::optional<uint32_t> item,
                  OBDATA* value); // the value stays the caller's
    void markReferences() override;

    int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                          OBDATA* arguments, OBDATA* result) override;
    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override;
    int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                               OBDATA* arguments) override;
    int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) override;

    const Counted<OB_REMOTE_REFERENCE> reference;

private:
    OB_OBJECT_REMOTE(COB_THIS* ctx, Counted<OB_REMOTE_REFERENCE> reference, OB_RUNTIME_CLASS* type);
    OB_OBJECT_OPERATION call_by_slot(uint32_t vtable_id) const;
    OB_OBJECT_OPERATION call_by_name(uint32_t event, const char16_t* name) const;
    OBDATA* keep_copy(uint32_t field, const OB_MARSHALED& value);

    const Counted<OB_LOCAL_SESSION> own_session_;
    OB_RUNTIME_CLASS* const class_;
    std::map<uint32_t, OBDATA> copies_; // of the fields as last read; traced holders
    bool ending_ = false;
};
