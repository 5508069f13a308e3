// Level objects are native objects that scripts see as instances of a system class: definitions, recordings,
// the nodes of their trees and profiles. The instance has the object's address in its field 0.
//
// Object and instance are always bound to each other both ways, or not at all. Either may end first, and the
// other one is then left without a partner. Being bound never ends an object: that is for its owner, be it a
// model or the destroy event of the instance.
#pragma once

#include "kx_context.h"
#include "kx_object.h"

#include <memory>

class TalvicLevelObject {
public:
    TalvicLevelObject(const TalvicLevelObject&) = delete;
    TalvicLevelObject& operator=(const TalvicLevelObject&) = delete;

    virtual const char16_t* className() const = 0;
    // Ending an object runs no script: an instance that nothing else holds is left to the collector.
    virtual ~TalvicLevelObject();
    // Makes the instance when there is none. The result is null, after a run-time error, when that fails.
    virtual OB_OBJECT* getInstance(COB_THIS* ctx);
    // Binds the instance in place of the present one, and takes it away from the object that it had. With
    // null it only unbinds. An instance that loses its last holder by this is destroyed, already without its
    // object.
    virtual void bindInstance(COB_THIS* ctx, OB_OBJECT* instance);

    OB_OBJECT* boundInstance() const { return instance_; }

protected:
    // An object that its instance owns holds it as OB_HOLDER_WEAK, or neither would ever go. One that belongs
    // to a model holds it as OB_HOLDER_ROOT, so that scripts get the same instance each time they ask.
    explicit TalvicLevelObject(OB_HOLDER_KIND holder) : holder_(holder) {}

private:
    void unbind();

    const OB_HOLDER_KIND holder_;
    COB_THIS* instance_context_ = nullptr;
    OB_OBJECT* instance_ = nullptr;
};

// The result is null for a null instance, and for one without an object, such as one that a script created.
TalvicLevelObject* ob_get_level_object(COB_THIS* ctx, OB_OBJECT* instance);

// The object of the instance whose built-in function is running; null when it has none of that class.
template <class Object>
Object* ob_this_level_object(COB_THIS* ctx) {
    return dynamic_cast<Object*>(ob_get_level_object(ctx, ctx->curr_instance));
}

// Binds the two, and makes the instance the owner of the object, which must hold it weakly. The second
// function ends that. An instance can go without its destroy event, so the context does the owning for it,
// and lets go of such an object at the next adoption or at the end of the run.
void ob_adopt_level_object(COB_THIS* ctx, OB_OBJECT* instance, std::shared_ptr<TalvicLevelObject> object);
void ob_delete_level_object(COB_THIS* ctx, TalvicLevelObject* object);
