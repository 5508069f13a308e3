// Instances of script classes that live in this session, and the operations that every instance of a session
// has.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// The base of all instances that are registered with their group and marked by the collector: local ones, and
// the proxies of instances elsewhere.
class OB_OBJECT_SYSTEM : public OB_OBJECT {
public:
    explicit OB_OBJECT_SYSTEM(COB_THIS* ctx) : session(ctx) {}

    bool isUsed() override { return used_; }
    void markUsed() override { used_ = true; }
    void clearUsed() override { used_ = false; }

    COB_THIS* session;
    uint32_t list_index = OB_NOT_COMPUTED; // in its group's instance list

protected:
    bool used_ = false;
};

// Registration with the group whose class the instance is of.
void ob_add_to_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance);
void ob_remove_from_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance);

class OB_OBJECT_LOCAL final : public OB_OBJECT_SYSTEM {
public:
    // Makes an instance, links it to its parent and group, and runs its constructor event. On failure the
    // result is negative, `out` null and nothing left behind. The caller registers himself as a holder.
    static int32_t create(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, OB_OBJECT* parent,
                          OB_OBJECT** out);

    ~OB_OBJECT_LOCAL() override;

    int32_t destroy(bool release, bool force) override;
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override;
    int32_t getClassName(const char16_t** out) override;
    int32_t getParent(OB_OBJECT** out) override;
    int32_t getFieldCount(uint32_t* out) override;
    int32_t getBaseFieldCount(uint32_t* out) override;
    int32_t getProperty(uint32_t index, OBDATA* out) override;
    int32_t getPropertyItem(uint32_t item, OBDATA* out) override;
    int32_t getFieldAddress(uint32_t index, OBDATA** out) override;
    int32_t setProperty(uint32_t index, OBDATA* value) override;
    int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                          OBDATA* arguments, OBDATA* result) override;
    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override;
    int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                               OBDATA* arguments) override;
    int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) override;
    void markUsed() override;
    int32_t clone(OB_OBJECT** out) override;
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override;

    OB_OBJECT* outerContainer();
    OB_OBJECT* ownerWindow();

private:
    explicit OB_OBJECT_LOCAL(COB_THIS* ctx) : OB_OBJECT_SYSTEM(ctx) {}
    int32_t initialize(OB_GROUP* group, uint16_t handle, OB_OBJECT* parent);
    int32_t deinitialize();

    OB_RUNTIME_CLASS* class_ = nullptr;
    OB_OBJECT* parent_ = nullptr; // a traced holder
    OBDATA* fields_ = nullptr;
    uint32_t field_count_ = 0;
    bool skip_destructor_ = false;
    bool destroying_ = false;
};

KX_API uint32_t ob_object_reference_count(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OB_RUNTIME_CLASS* ob_get_obinst_class_ref(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint16_t ob_get_obinst_class(COB_THIS* ctx, OB_OBJECT* instance, OB_GROUP** group);
KX_API OB_OBJECT* ob_get_primary_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_destroy_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_is_rtinst_autoinstantiate(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_object_compare(COB_THIS* ctx, OB_OBJECT* a, OB_OBJECT* b);
// The instance itself when nobody holds it, else a copy; null for null.
KX_API OB_OBJECT* ob_copy_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OBDATA* ob_instance_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
KX_API void ob_instance_fldupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field);
KX_API void ob_instance_flditemupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field,
                                             uint32_t item);
KX_API void ob_instance_simple_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field);
void ob_mark_value_references(COB_THIS* ctx, const OBDATA* node);
