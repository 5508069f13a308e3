// For the built-in functions of the system classes that mirror level objects, most of which have one line.
#pragma once

#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "native/kxlevel.h"

#include <functional>

// Defines a built-in function. Its body is an expression over `ctx` and `count`, the number of arguments.
#define KX_PASS_ON(function, ...)                                                                            \
    uint32_t function(COB_THIS* ctx, [[maybe_unused]] uint32_t count) {                                      \
        return __VA_ARGS__;                                                                                  \
    }

// The function's result is what `read`, a member or a function, tells of the instance's object, and null when
// there is no object.
template <class Object>
uint32_t fn_read_level_object(COB_THIS* ctx, const auto& read) {
    using Result = std::remove_cvref_t<std::invoke_result_t<decltype(read), Object&>>;
    Object* object = ob_this_level_object<Object>(ctx);
    return object ? fn_return(ctx, std::invoke(read, *object)) : fn_return(ctx, Result{}, true);
}

// Makes an unbounded array of what `instance_at` gives for the indexes from 0.
template <uint16_t SYSTEM_CLASS>
FnNewArray<SYSTEM_CLASS> fn_new_instance_array(COB_THIS* ctx, size_t length, const auto& instance_at) {
    OB_NARRAY* array =
        ot_array_create_unbounded(ctx, ob_class_key(ctx->sys_group_id, SYSTEM_CLASS), OB_DEFINED);
    for (uint32_t index = 0; array && index < length; ++index) {
        if (OBDATA* cell = ot_array_index(ctx, array, index))
            ot_assign_lvalue_obinst(ctx, cell, instance_at(index), 0);
    }
    return {array};
}
