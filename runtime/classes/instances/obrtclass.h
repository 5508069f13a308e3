// Runtime classes: through one of these every call of an instance's routine goes that doesn't come straight
// from the interpreter's own call opcodes.
//
// Who owns the arguments of a call: those passed by value are consumed by the routine, also when the call
// fails, and their cells cleared; read-only ones are borrowed; by reference they are packets, shared with the
// caller. Arguments given as null are the topmost slots of the evaluation stack.
//
// The result's data is the caller's. Without a place for the result it stays in the context's `call_return`.
//
// An exception that is pending when a call begins waits until the call is over, and is the one that remains.
#pragma once

#include "kx_errors.h"
#include "kx_export.h"
#include "kx_group.h"

#include <string>

class OB_ISESSION;
struct OB_CALL_REQUEST;

// A built-in function: 1 for success, 0 for failure.
using OB_NATIVE_FUNCTION = uint32_t (*)(COB_THIS* ctx, uint32_t argument_count);

// What a group compiled to machine code hands over: its classes in the order of its class slots, and their
// functions by slot.
struct OB_VTABLE_FUNC {
    uint16_t slot;
    OB_NATIVE_FUNCTION function;
};
struct OB_VTABLE_CLASS {
    uint16_t handle;
    uint32_t count;
    uint32_t first; // row
};
struct OB_VTABLE_INFO {
    const OB_VTABLE_FUNC* functions;
    uint32_t function_count;
    const OB_VTABLE_CLASS* classes;
    uint32_t class_count;
};

constexpr uint32_t OB_BY_NAME = 0xFFFF; // in place of a vtable id

// The routine came to its end, but left an exception pending.
constexpr int32_t OB_LEFT_EXCEPTION = static_cast<int32_t>(0x80040C4F);

// What making and ending an instance asks of its class (obtraits.h).
struct OB_CLASS_TRAITS {
    // The system's own, which come first. Nobody has to hear of a change to those of an exception.
    uint16_t heard_fields = 0;
    bool is_nested : 1 = false;
    bool ignores_create : 1 = false; // Nobody has written the event, so that it needn't be fired.
    bool ignores_destroy : 1 = false;
    // An instance begins without a script, and so do the structures that are its fields.
    bool is_quiet : 1 = false;
    // Nor does it end with one, or refer to instances other than structures of its own.
    bool is_data : 1 = false;
    uint32_t generation = 0; // of the code, for which the others hold; 0: none
};

// Made by ob_get_runtime_class. It ends with its group: who keeps it across calls needs a KeptGroup.
class OB_RUNTIME_CLASS : public OB_CLASS_REF {
public:
    OB_RUNTIME_CLASS(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor, ShrSubpool subpool);

    void setNativeFunctions(COB_THIS* ctx, const OB_VTABLE_CLASS& record, const OB_VTABLE_INFO& info);

    int32_t invokeStatic(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, uint32_t count,
                         OBDATA* arguments, OBDATA* result);
    int32_t invokeDynamic(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event, const char16_t* name,
                          uint32_t count, OBDATA* arguments, OBDATA* result);
    int32_t invokeStaticAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, uint32_t count,
                              OBDATA* arguments);
    int32_t invokeDynamicAsync(COB_THIS* ctx, OB_OBJECT* instance, uint32_t event, const char16_t* name,
                               uint32_t count, OBDATA* arguments);

    // Behind the others; the request becomes that of the routine found.
    int32_t invoke(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request, OBDATA* result);
    int32_t invokeAsync(COB_THIS* ctx, OB_OBJECT* instance, OB_CALL_REQUEST* request);

    // Whether nothing of a call of the event would be seen, so that it needn't be made. Most create and
    // destroy events are declared by the root class alone.
    bool ignoresEvent(COB_THIS* ctx, uint32_t vtable_id);

    int32_t createInstance(OB_ISESSION* session, OB_OBJECT** out);

    OB_RUNTIME_CLASS* ancestor = nullptr;  // stays as long as this one
    OB_RUNTIME_CLASS* next_heir = nullptr; // of the group's, see OB_GROUP::heirs
    uint32_t depth = 0;                    // ancestors above it
    bool is_menu = false;
    bool is_exception = false;
    bool is_structure = false;
    bool is_automatic = false; // Its instances are values, as those of structures are.
    const char16_t* name = nullptr;
    uint32_t field_count = 0;
    const OBDATA* image = nullptr;
    int64_t image_time = 0;                         // when the image was built anew; 0: it is the stored one
    OB_NATIVE_FUNCTION* native_functions = nullptr; // by vtable id
    uint32_t native_function_count = 0;
    std::atomic<void*> extension_class = nullptr;
    std::atomic<OB_CLASS_TRAITS> traits = {};
};

// A call from outside the script, by slot or by name: its arguments are converted, and only public routines
// can be called. Nothing is raised when the call fails.
int32_t ob_invoke_checked(COB_THIS* ctx, OB_OBJECT* instance, uint32_t vtable_id, const char16_t* name,
                          uint32_t event, uint32_t count, OBDATA* arguments, OBDATA* result);
