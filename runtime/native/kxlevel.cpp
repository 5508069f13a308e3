#include "native/kxlevel.h"

#include "classes/instances/obcreate.h"
#include "core/context/obowned.h"
#include "native/values/kxiruntime.h"
#include "numbers/fields.h"

namespace {

// Every system class with level objects has its field under the same number.
constexpr uint32_t OBJECT_FIELD = fields::classdefinitionobject::nativeobject;

void write_object_field(COB_THIS* ctx, OB_OBJECT* instance, TalvicLevelObject* object) {
    ob_set_longptr_field(ctx, instance, OBJECT_FIELD, reinterpret_cast<uintptr_t>(object));
}

} // namespace

TalvicLevelObject::~TalvicLevelObject() {
    unbind();
}

OB_OBJECT* TalvicLevelObject::getInstance(COB_THIS* ctx) {
    OBDATA created;
    if (!instance_ && ob_create_object_using(ctx, &created, nullptr, className()) >= 0)
        bindInstance(ctx, created.instance);
    return instance_;
}

void TalvicLevelObject::bindInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    if (instance == instance_)
        return;
    // The old instance may run its destroy event, so it is let go when everything else is in order.
    RootHolder old = holder_ == OB_HOLDER_WEAK ? nullptr : instance_;
    unbind();
    if (instance) {
        if (TalvicLevelObject* displaced = ob_get_level_object(ctx, instance))
            displaced->unbind();
        instance_context_ = ctx;
        instance_ = instance;
        instance->insertReference(&instance_, holder_);
        write_object_field(ctx, instance, this);
    }
    old.release(ctx);
}

// The instance lives on even if nothing holds it.
void TalvicLevelObject::unbind() {
    if (instance_) {
        write_object_field(instance_context_, instance_, nullptr);
        instance_->removeReference(&instance_);
    }
}

TalvicLevelObject* ob_get_level_object(COB_THIS* ctx, OB_OBJECT* instance) {
    const OBDATA* field = instance ? ob_get_field_data(ctx, instance, OBJECT_FIELD) : nullptr;
    return field && field->type == OB_HANDLE ? static_cast<TalvicLevelObject*>(field->data) : nullptr;
}

void ob_adopt_level_object(COB_THIS* ctx, OB_OBJECT* instance, std::shared_ptr<TalvicLevelObject> object) {
    object->bindInstance(ctx, instance);
    auto& adopted = kxi_state(ctx).level_objects;
    std::erase_if(adopted, [](const auto& other) { return !other->boundInstance(); });
    adopted.push_back(std::move(object));
}

void ob_delete_level_object(COB_THIS* ctx, TalvicLevelObject* object) {
    object->bindInstance(ctx, nullptr);
    std::erase_if(kxi_state(ctx).level_objects, [&](const auto& other) { return other.get() == object; });
}
