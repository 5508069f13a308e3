// Instances whose own routines a module's marshaler carries out. They have fields like any other, and run
// what they inherit from the classes of other groups themselves.
#pragma once

#include "classes/instances/obobjloc.h"
#include "kxx.h"

#include <vector>

class ObVexaDll;
struct RT_ROUTINE;

class OB_OBJECT_PROXY final : public OB_OBJECT_SYSTEM {
public:
    // No event tells of it, and nobody holds it yet.
    static int32_t create(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT** out);

    IKX_Marshaler* marshaler() const { return marshaler_.get(); }
    void setMarshaler(IKX_Marshaler* marshaler, const ObVexaDll& module); // The one before is destroyed.

    bool isProxy() override { return true; }
    int32_t destroy(bool release, bool force) override;
    int32_t clone(OB_OBJECT** out) override; // It is the same instance, since a marshaler can't be copied.
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override;
    int32_t getClassName(const char16_t** out) override;
    int32_t getParent(OB_OBJECT** out) override;
    int32_t getFieldCount(uint32_t* out) override;
    int32_t getBaseFieldCount(uint32_t* out) override;
    int32_t getProperty(uint32_t index, OBDATA* out) override;
    int32_t getFieldAddress(uint32_t index, OBDATA** out) override;
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override;
    int32_t setProperty(uint32_t index, OBDATA* value) override;
    void markReferences() override;

    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override;
    // The marshaler gets a posted call at once, and its result is dropped.
    int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) override;
    int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                          OBDATA* arguments, OBDATA* result) override;
    int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                               OBDATA* arguments) override;

private:
    OB_OBJECT_PROXY(COB_THIS* ctx, OB_RUNTIME_CLASS* type) : OB_OBJECT_SYSTEM(ctx), class_(type) {}

    bool initialize();
    int32_t marshal(const RT_ROUTINE& routine, uint32_t count, OBDATA* arguments, bool posted);

    OB_RUNTIME_CLASS* const class_;
    std::vector<OBDATA> fields_;
    std::shared_ptr<IKX_Marshaler> marshaler_; // Calls in progress share it.
    bool is_unicode_ = true;
    bool ending_ = false;
};
