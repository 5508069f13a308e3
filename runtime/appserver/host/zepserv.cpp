/*
 * Gives a server in C plain handles, each of which pairs an object with the function that the
 * server calls on it. A component's handle makes the instances' handles, and an operation on one
 * of those goes to its object under a wide name.
 */
#include "appserver/host/zepserv.h"

#include "appserver/host/zepinstance.h"
#include "shr/text/shr_text.h"

ZepComponentHandle* new_ZepComponent(const char16_t* name) {
    IKX_Component* component = new_KX_Component();
    if (!component)
        return nullptr;
    // The room is asked for only after the load has succeeded, so after either failure just the
    // component is left to destroy.
    if (void* room = component->load(name) == 0 ? shr_mem_new(sizeof(ZepComponentHandle)) : nullptr)
        return new (room) ZepComponentHandle{zepComponentCreateInstance, component};
    component->destroy();
    return nullptr;
}

ZepInstanceHandle* zepComponentCreateInstance(ZepComponentHandle* component) {
    std::unique_ptr<ZepInstanceHandle> handle(new (std::nothrow)
                                                  ZepInstanceHandle{zepInstanceDispatch, nullptr});
    if (handle)
        handle->object = component->component->create();
    return handle && handle->object ? handle.release() : nullptr;
}

void zepInstanceDispatch(ZepInstanceHandle* instance, ZepStream* stream, const ZepOperationRecord* operation,
                         uint32_t code) {
    try {
        static_cast<CKX_Object*>(instance->object)
            ->dispatch(stream, shr_to_wide(operation->name, shr_code_page()), code);
    } catch (const std::bad_alloc&) {
        stream->code = ZEP_NO_MEMORY;
    }
    // This stands outside the try, so the object and its handle end even when the dispatch has run
    // out of memory.
    if (code == ZEP_DISPATCH_DESTROY) {
        instance->object->destroy(stream);
        delete instance;
    }
}
