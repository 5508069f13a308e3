// Instances of script classes that live in this session, and the operations that every instance of a session
// has.
//
// An instance can end while its own methods run, or in its constructor event: who calls it and goes on with
// it must hold it, or look at a word that is registered as a weak holder.
#pragma once

#include "classes/instances/obrtclass.h"
#include "kx_export.h"
#include "kx_group.h"

#include <span>

// The base of all instances that are registered with their group and marked by the collector: local ones, and
// the proxies of instances elsewhere.
class OB_OBJECT_SYSTEM : public OB_OBJECT {
public:
    explicit OB_OBJECT_SYSTEM(COB_THIS* ctx);

    bool isUsed() override { return used_; }
    void markUsed() override;
    void clearUsed() override { used_ = false; }
    virtual void markReferences() {} // marks what the instance refers to

    COB_THIS* const session;
    uint32_t list_index = OB_NOT_COMPUTED; // in its group's instance list

private:
    friend void ob_mark_reachable(COB_THIS* ctx);
    friend class InstancesToEnd;

    bool used_;
    OB_OBJECT_SYSTEM* next_marked_ = nullptr;
};

// Marks all that the marked instances lead to. It isn't recursive, so lists may have any length.
void ob_mark_reachable(COB_THIS* ctx);

// Registration with the group whose class the instance is of; false without memory.
bool ob_add_to_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance);
void ob_remove_from_instance_list(COB_THIS* ctx, OB_GROUP* group, OB_OBJECT_SYSTEM* instance);
// The session's next instance in the list from the index on, which then stands behind it; null at the end.
// The list may change between the calls. Instances of a child runtime stand in the same lists and are passed
// over.
OB_OBJECT_SYSTEM* ob_next_instance(COB_THIS* ctx, const OB_INSTANCE_LIST* list, uint32_t* index);
// The session's instance that has this place in the list, or null.
OB_OBJECT_SYSTEM* ob_instance_at(COB_THIS* ctx, const OB_INSTANCE_LIST* list, uint32_t index);

// The evaluation stack can hold an instance that ends, and addresses of its fields that are about to be
// assigned to.
void ob_forget_in_eval_stack(COB_THIS* ctx, const OB_OBJECT* instance, std::span<const OBDATA> fields);

class OB_OBJECT_LOCAL final : public OB_OBJECT_SYSTEM {
public:
    // Makes an instance, links it to its parent and group, and runs its constructor event. On failure the
    // result is negative, `out` null and nothing left behind. The caller registers himself as a holder. An
    // exception that the event left is pending afterwards; the instance is made all the same.
    static int32_t create(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, OB_OBJECT* parent,
                          OB_OBJECT** out);
    static int32_t create(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* parent, OB_OBJECT** out);
    // The same without the event, for a class that is filled quietly (obtraits.h). Null without memory.
    static OB_OBJECT_LOCAL* make(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* parent);
    // When the event has failed. If it has left an exception, the instance is only spared its destructor
    // event; else it ends.
    void failConstruction(bool left_exception);

    ~OB_OBJECT_LOCAL() override = default;
    static void operator delete(void* block) { shr_mem_delete(block); }
    void recycle(); // in place of `delete`, when the fields have nothing but short blocks (obspares.h)

    // While the instance is ending, another call does nothing and answers 0. One whose destructor event
    // failed has no fields any more; unless forced, its memory stays until the session ends.
    int32_t destroy(bool release, bool force) override;
    int32_t getClassRef(OB_RUNTIME_CLASS** out) override;
    int32_t getClassName(const char16_t** out) override;
    int32_t getParent(OB_OBJECT** out) override;
    int32_t getFieldCount(uint32_t* out) override;
    int32_t getBaseFieldCount(uint32_t* out) override;
    int32_t getProperty(uint32_t index, OBDATA* out) override;
    int32_t getPropertyItem(uint32_t item, OBDATA* out) override; // field 0, whatever the item
    int32_t getFieldAddress(uint32_t index, OBDATA** out) override;
    int32_t setProperty(uint32_t index, OBDATA* value) override;
    // A call that fails raises a run-time error when none is pending.
    int32_t invokeDynamic(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                          OBDATA* arguments, OBDATA* result) override;
    int32_t invokeStatic(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count, OBDATA* arguments,
                         OBDATA* result) override;
    int32_t invokeDynamicAsync(OB_RUNTIME_CLASS* as, uint32_t event, const char16_t* name, uint32_t count,
                               OBDATA* arguments) override;
    int32_t invokeStaticAsync(OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments) override;
    void markReferences() override;
    int32_t clone(OB_OBJECT** out) override;
    int32_t getFieldLvalue(uint32_t index, OBDATA** out) override;

    OB_RUNTIME_CLASS* runtimeClass() const { return class_; }
    OB_OBJECT* parent() const { return parent_; }
    void placeIn(OB_OBJECT* parent); // for one that a script has made by itself
    OBDATA* field(uint32_t index) { return index < field_count_ ? fields() + index : nullptr; }
    std::span<OBDATA> allFields() { return {fields(), field_count_}; }
    // As `field`, if a store needs to be told to nobody: controls hear of the system's fields alone.
    OBDATA* quietField(uint32_t index) { return index >= heard_field_count_ ? field(index) : nullptr; }

    // The last container of the instance within the group of its class; and for a menu its owner instead.
    static OB_OBJECT* outerContainer(OB_OBJECT* instance);
    static OB_OBJECT* ownerWindow(OB_OBJECT* instance);

private:
    OB_OBJECT_LOCAL(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t field_count);
    // The fields lie behind the instance, in the same block. They have no values yet. Null without memory.
    static OB_OBJECT_LOCAL* allocate(COB_THIS* ctx, OB_RUNTIME_CLASS* type, uint32_t field_count);
    OBDATA* fields() { return reinterpret_cast<OBDATA*>(this + 1); }

    int32_t initialize(OB_OBJECT* parent);
    bool initializeFields();
    bool copyFirstFields(); // the same for an instance that begins without a script
    void setOwner();        // of a menu
    static int32_t construct(OB_OBJECT_LOCAL* instance, OB_OBJECT** out);

    int32_t deinitialize();
    int32_t runDestructor();
    void discard(); // ends an instance that isn't whole: no event tells of it

    bool link(OB_OBJECT* parent); // to its parent and group
    void unlink();
    void freeFields();

    OB_RUNTIME_CLASS* const class_;
    OB_OBJECT* parent_ = nullptr; // a traced holder
    uint32_t field_count_;        // its own: the class's image can be built anew
    uint16_t heard_field_count_;
    bool skip_destructor_ = false;
    bool ending_ = false;
};
static_assert(sizeof(OB_OBJECT_LOCAL) % alignof(OBDATA) == 0);

// The instance's four ways to be called. `as` names the class whose version runs; null for its own.
KX_API int32_t ob_invoke_static(OB_OBJECT* instance, OB_RUNTIME_CLASS* as, uint32_t vtable_id, uint32_t count,
                                OBDATA* arguments, OBDATA* result);

inline OB_OBJECT_LOCAL* ob_as_local(OB_OBJECT* instance) {
    return instance && instance->is_local ? static_cast<OB_OBJECT_LOCAL*>(instance) : nullptr;
}

KX_API OB_RUNTIME_CLASS* ob_get_obinst_class_ref(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint16_t ob_get_obinst_class(COB_THIS* ctx, OB_OBJECT* instance, OB_GROUP** group);
KX_API OB_OBJECT* ob_get_primary_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_destroy_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t ob_is_rtinst_autoinstantiate(COB_THIS* ctx, OB_OBJECT* instance);
// The instance itself when nobody holds it, else a copy; null for null.
KX_API OB_OBJECT* ob_copy_rtinst(COB_THIS* ctx, OB_OBJECT* instance);
KX_API OBDATA* ob_instance_lv(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field);
// A new packet in `out`, which the caller ends; null after a run-time error.
KX_API void ob_instance_fldupdate_refpkt(COB_THIS* ctx, OBDATA* out, OB_OBJECT* instance, uint32_t field);
void ob_mark_value_references(COB_THIS* ctx, const OBDATA* node);
// For callers outside the script: converts the value to the field's declared type, or refuses it.
int32_t ob_set_field_checked(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, OBDATA* value);
