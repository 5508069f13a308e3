// Operations on an object of another session. The caller fills one in and sends it; the object's session
// performs it and writes the outcome into it, which the caller may read once it has the reply.
#pragma once

#include "distrib/obmarshal.h"
#include "engine/errors/rterror.h"

#include <optional>

struct OB_OBJECT_OPERATION {
    enum Kind { INVOKE, SET_PROPERTY, GET_PROPERTY, DESTROY };
    struct Argument {
        OB_MARSHALED value; // by reference: what the variable is to have afterwards, too
        bool by_reference = false;
    };
    struct Error {
        RT_ERROR_STRUCT record;
        std::u16string class_name;
        OB_MARSHALED copy; // of an exception that is no RuntimeError, and tells more than a record can
    };

    Kind kind;
    Counted<OB_REMOTE_REFERENCE> target;
    uint32_t member = 0; // a vtable id or OB_BY_NAME; a field
    std::u16string name = {};
    uint32_t event = 0;
    std::vector<Argument> arguments = {};
    std::optional<uint32_t> item = {}; // of an array field, when that alone is set

    OB_MARSHALED result = {};
    int32_t refusal = KX_OK;         // why no script ran; KX_BAD_POINTER: the object has been destroyed
    std::optional<Error> error = {}; // that nobody caught there
};

// Waits for the outcome. After a failure the operation has none: the other session is gone or couldn't do it.
int32_t ob_send_operation(COB_THIS* ctx, OB_OBJECT_OPERATION* operation);
// Nobody hears of the outcome.
int32_t ob_post_operation(OB_OBJECT_OPERATION operation);
