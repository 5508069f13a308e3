// The application server's client library, "libzcc.dll": all that the engine sees of the request broker.
//
// A call that can fail takes the address of a completion code first, and always sets it. Texts are bytes of
// the current code page. Whatever the library hands out is a block of its memory, which the receiver frees
// with ZepMemory__free(block, 1); references and streams have ends of their own. No exception leaves the
// library, and any thread may call it.
#pragma once

#include <cstddef>
#include <cstdint>

// --- Completion codes --------------------------------------------------------------------------------------

// clang-format off
#define ZEP_SYSTEM_EXCEPTIONS(X)                                                                              \
    X(2, BAD_CONTEXT)            X(3, BAD_INV_ORDER)           X(4, BAD_PARAM)         X(5, BAD_OPERATION)    \
    X(6, BAD_TYPECODE)           X(7, COMM_FAILURE)            X(8, DATA_CONVERSION)   X(9, FREE_MEM)         \
    X(10, IMP_LIMIT)             X(11, INTERNAL)               X(12, INTF_REPOS)       X(13, INV_FLAG)        \
    X(14, INV_IDENT)             X(15, INV_OBJREF)             X(16, INVALID_TRANSACTION)                     \
    X(17, INITIALIZE)            X(18, MARSHAL)                X(19, NO_IMPLEMENT)     X(20, NO_MEMORY)       \
    X(21, NO_RESOURCES)          X(22, NO_RESPONSE)            X(23, NO_PERMISSION)    X(24, OBJ_ADAPTER)     \
    X(25, OBJECT_NOT_EXIST)      X(26, PERSIST_STORE)          X(27, TRANSACTION_REQUIRED)                    \
    X(28, TRANSACTION_ROLLEDBACK) X(29, TRANSIENT)             X(30, UNKNOWN)
// clang-format on

enum ZepCode : int32_t {
    ZEP_OK = 0,
    ZEP_USER_EXCEPTION = 1,
    ZEP_NO_SUCH_METHOD = 100, // A servant may end a call with this one; its caller gets BAD_OPERATION.
#define X(code, name) ZEP_##name = code,
    ZEP_SYSTEM_EXCEPTIONS(X)
#undef X
};

// The name without any prefix. A code that names no exception counts as UNKNOWN.
constexpr const char* zep_exception_name(int32_t code) {
    switch (code) {
    case ZEP_USER_EXCEPTION: return "USER_EXCEPTION";
#define X(code, name)                                                                                        \
    case code: return #name;
        ZEP_SYSTEM_EXCEPTIONS(X)
#undef X
    default: return "UNKNOWN";
    }
}

// --- Streams -----------------------------------------------------------------------------------------------

struct ZepORB;       // There is one for each set of options, and it is never released.
struct ZepObjectRef; // A reference never changes. Null is the nil reference.
struct ZepStream;

// clang-format off
#define ZEP_PLAIN_TYPES(X)                                                                                    \
    X(short, int16_t)     X(ushort, uint16_t)  X(long, int32_t)   X(ulong, uint32_t)  X(longlong, int64_t)    \
    X(float, float)       X(double, double)    X(boolean, bool)   X(octet, uint8_t)
// clang-format on

// The stream's code is sticky: while it isn't 0, writes do nothing and reads leave their targets alone. A
// read that fails leaves its target alone too.
struct ZepStreamOps {
    uint32_t values_on_stream; // It is 0 when the call's result sets go through "Zephra/TDS".

#define X(name, Type)                                                                                        \
    void (*read_##name)(ZepStream*, Type * out);                                                             \
    void (*write_##name)(ZepStream*, Type value);
    ZEP_PLAIN_TYPES(X)
#undef X
    void (*read_char)(ZepStream*, char* out);
    // It is given all bytes of the character, and fails with DATA_CONVERSION when there are several.
    void (*write_char)(ZepStream*, const char* bytes, uint32_t length);
    void (*read_string)(ZepStream*, char** out, uint32_t* length); // The place for the length may be null.
    void (*write_string)(ZepStream*, const char* text);            // Null is written as the empty text.
    void (*read_octets)(ZepStream*, uint8_t** out, uint32_t* length);
    void (*write_octets)(ZepStream*, const uint8_t* bytes, uint32_t length);
    void (*read_object)(ZepStream*, ZepObjectRef** out);
    void (*write_object)(ZepStream*, const ZepObjectRef* object);
    // Reads the length of a sequence, and fails with MARSHAL when fewer bytes than that are left.
    void (*read_count)(ZepStream*, uint32_t* out);

    // Numbers that go beside the values of a request or reply, where other brokers don't look for any.
    // Reading gives false when there are no more.
    void (*write_beside)(ZepStream*, uint32_t number);
    bool (*read_beside)(ZepStream*, uint32_t* out);

    // Only the side that serves a call has use for the rest.
    void (*end_arguments)(ZepStream*);    // Nothing more can be read.
    void (*announce_results)(ZepStream*); // The result is what "Zephra/TDS" was given during this call.
    void (*begin_exception)(ZepStream*);  // Empties the reply, whatever the code; the id and members follow.
};

// One call. When it ends with ZEP_USER_EXCEPTION, the caller sets the code to 0 and reads the exception's
// repository id and members. If he does that after a system exception, the id is left alone and the code too.
struct ZepStream {
    const ZepStreamOps* ops;
    void (*invoke)(ZepStream*);  // Sends the request, and waits for the reply.
    void (*release)(ZepStream*); // Frees the blocks that were tied to the stream, too.
    int32_t code;
    uint32_t skip_reply; // It is 1 for a one-way call, which has no reply to read.
};

// --- Callback components -----------------------------------------------------------------------------------

// The library finds the component "module/package/name" through the module's function `_sk_package_name`,
// which registers a handler for each operation. The handler of "_create" is given the address at which to
// store the servant. A component has one servant, for the life of the process.
using ZepHandler = void (*)(ZepStream* call, void* servant);
struct ZepSkeletonRegistry {
    void* handlers;
    const char* component;
    void (*add)(ZepSkeletonRegistry*, const char* operation, ZepHandler);
};

// Why trustVerify is asked. It is asked once for each reason that applies, and only ZEP_TRUSTED accepts.
enum ZepDistrust : int32_t { ZEP_UNKNOWN_ISSUER = 1, ZEP_OUT_OF_DATE, ZEP_OTHER_HOST, ZEP_UNSOUND_CHAIN };
constexpr int32_t ZEP_TRUSTED = 1;

// --- Entries -----------------------------------------------------------------------------------------------

// Each row has the result, the exported name and the parameters.
#define ZEP_ENTRIES(X)                                                                                       \
    /* Logs how many blocks are in use. References and streams are blocks too. */                            \
    X(void, ZepMemory_log, ())                                                                               \
    /* The block is zeroed. The tag is a constant text that names it in dumps. */                            \
    X(void*, ZepMemory__alloc, (const char* tag, size_t size))                                               \
    X(void, ZepMemory__free, (void* block, int32_t with_children))                                           \
    /* The parent is a block or a stream, and frees the child with itself. */                                \
    X(void, ZepMemory_setParent, (void* child, void* parent))                                                \
    /* Gives exactly the size that was asked for. */                                                         \
    X(size_t, ZepMemory_size, (const void* block))                                                           \
    /* Blocks made between these two are remembered for the dump. */                                         \
    X(void, ZepMemory_checkOn, ())                                                                           \
    X(void, ZepMemory_checkOff, ())                                                                          \
    /* Between these two the log tells of every block that comes or goes. */                                 \
    X(void, ZepMemory_traceOn, ())                                                                           \
    X(void, ZepMemory_traceOff, ())                                                                          \
    /* Logs the remembered blocks that are still in use, and gives the number of all blocks in use. */       \
    X(size_t, ZepMemory_dump, ())                                                                            \
    /* Gives room for that many bytes and a terminator. */                                                   \
    X(char*, ZepString_alloc, (uint32_t length))                                                             \
    X(char*, ZepString_dup, (const char* text))                                                              \
    /* Makes the ORB of these options the default one, which references in served calls belong to. */        \
    X(void, ZepORB_init, (int32_t * code, const int32_t* count, const char* const* options))                 \
    X(void, ZepORB_log, (const char* line))                                                                  \
    /* Refers to the object with that key at a location such as "iiop://host:port". */                       \
    X(ZepObjectRef*, new_ZepObjectRef,                                                                       \
      (int32_t * code, ZepORB*, const char* type_id, const char* location, const char* key))                 \
    X(ZepObjectRef*, ZepObjectRef_dup, (int32_t * code, const ZepObjectRef*))                                \
    X(char*, ZepObjectRef_str, (int32_t * code, const ZepObjectRef*))                                        \
    X(bool, ZepObjectRef_isa, (int32_t * code, const ZepObjectRef*, const char* type_id))                    \
    X(ZepStream*, new_ZepStream,                                                                             \
      (int32_t * code, const ZepObjectRef*, uint32_t one_way, const char* operation))                        \
    /* These convert between a decimal's byte form and its text. The bytes fill their block. */              \
    X(char*, ZepBCD_BinaryToString, (int32_t * code, const uint8_t* bytes, uint32_t length))                 \
    X(uint8_t*, ZepBCD_StringToBinary, (int32_t * code, const char* text))                                   \
    /* An option is "-ORBName" and its value, as two texts or as one with a blank between them. */           \
    X(ZepORB*, new_ZepORB, (int32_t * code, const int32_t* count, const char* const* options))               \
    /* Takes "IOR:...", the location of a server for its session manager, or the name of a service. */       \
    X(ZepObjectRef*, ZepORB_string_to_object, (int32_t * code, ZepORB*, const char* text))                   \
    X(char*, ZepORB_object_to_string, (int32_t * code, ZepORB*, const ZepObjectRef*))                        \
    X(void, delete_ZepObjectRef, (ZepObjectRef*))                                                            \
    /* Gives a new reference, or null with code 0 when the object hasn't that interface. */                  \
    X(ZepObjectRef*, ZepObjectRef_narrow, (int32_t * code, const ZepObjectRef*, const char* type_id))        \
    X(ZepORB*, default_ZepORB, (int32_t * code))                                                             \
    /* These are the two halves of `invoke`, between which the caller may do other things. */                \
    X(void, ZepORB_async, (ZepStream*))                                                                      \
    X(void, ZepStream_getReplyAsync, (ZepStream*))
