// The border at which the application server enters the engine, to run script classes as its components.
//
// The server may call on any of its threads, but never twice at once into one instance. Each instance has a
// runtime of its own. What has come of an operation is in the stream's completion code:
//
//   ZEP_USER_EXCEPTION     the script has failed, or an event has answered a negative value
//   ZEP_BAD_OPERATION      there is no such public member
//   ZEP_NO_SUCH_METHOD     the same for a method that is called with another code than 0
//   ZEP_INTERNAL           the instance has failed, and is good only for being destroyed
//   ZEP_OBJECT_NOT_EXIST   the same for one that can't be made, or that has destroyed itself
//   ZEP_MARSHAL            the arguments can't be read, or the results written
#pragma once

#include "kx_export.h"
#include "orb/zpclient.h"

class IKX_Object {
public:
    virtual void invoke(ZepStream* stream, const char16_t* operation) = 0;
    virtual void activate(ZepStream* stream) = 0;
    virtual void deactivate(ZepStream* stream) = 0;
    virtual int32_t canReuse(ZepStream* stream) = 0;
    virtual void destroy(ZepStream* stream) = 0;
    virtual int32_t Initialize() = 0;    // `invoke` and `activate` do that when it is needed.
    virtual uint32_t attachThread() = 0; // It is 0 while the instance has no runtime.
    virtual uint32_t detachThread() = 0; // It follows each attachThread, whatever that has given.

protected:
    ~IKX_Object() = default;
};

class IKX_Component {
public:
    virtual int32_t load(const char16_t* name) = 0; // The name is "package/component". A failure is 1.
    virtual IKX_Object* create() = 0;
    virtual void destroy() = 0; // Its instances may outlast it.

protected:
    ~IKX_Component() = default;
};

KX_API IKX_Component* new_KX_Component();

// --- The same for a server that is written in C ------------------------------------------------------------

// With a name that begins with "$" the code says what to do. Any other name is that of a method or a
// property.
enum ZepDispatchCode : uint32_t {
    ZEP_DISPATCH_CALL = 0,
    ZEP_DISPATCH_CREATE = 1,
    ZEP_DISPATCH_ACTIVATE = 4,
    ZEP_DISPATCH_DEACTIVATE = 5,
    ZEP_DISPATCH_REACTIVATE = 6,
    ZEP_DISPATCH_PASSIVATE = 8,
    ZEP_DISPATCH_CAN_REUSE = 9, // The answer is written as a boolean.
    ZEP_DISPATCH_DESTROY = 16,  // The instance's handle ends too.
};

struct ZepOperationRecord {
    void* of_server;
    const char* name;
};

struct ZepInstanceHandle {
    void (*dispatch)(ZepInstanceHandle*, ZepStream*, const ZepOperationRecord*, uint32_t code);
    IKX_Object* object;
};

// The server ends it by destroying the component, and freeing the handle with shr_mem_delete.
struct ZepComponentHandle {
    ZepInstanceHandle* (*create)(ZepComponentHandle*);
    IKX_Component* component;
};

KX_API ZepComponentHandle* new_ZepComponent(const char16_t* name); // It is null when it can't be loaded.
KX_API ZepInstanceHandle* zepComponentCreateInstance(ZepComponentHandle* component);
KX_API void zepInstanceDispatch(ZepInstanceHandle* instance, ZepStream* stream,
                                const ZepOperationRecord* operation, uint32_t code);

// --- What the server's module "kxzep126.dll" exports -------------------------------------------------------

class OB_LOCAL_SESSION;
class OB_OBJECT;

// The array and its texts are blocks of shr_mem_new, which the engine frees. A value may be null.
struct ZepRepositoryProperty {
    char16_t* name;
    char16_t* value;
};
KX_API int32_t obGetZepRepPropertyInfo(const char16_t* component, ZepRepositoryProperty** properties,
                                       uint32_t* count);

// They come before and after each event and call of a component that is being debugged. An instance that has
// ended is told by the address that it had.
KX_API void DebugNotify(const char16_t* package, const char16_t* component, OB_LOCAL_SESSION*, OB_OBJECT*);
KX_API void DebugNotifyEvent(OB_LOCAL_SESSION*, OB_OBJECT*, uint32_t has_ended);
