// How built-in functions read their arguments and store their result, and what the engine knows of a type by
// its word.
//
// A built-in function gets the context and the number of arguments, reads them in order, and answers 1, or 0
// after a run-time error. The arguments are the caller's own cells. Those marked read-only, as all are that
// come from compiled code, are lent: the getters copy what they hand out. Of the others a getter takes the
// data and clears the cell, and the call frees what none took. So a function frees an argument's cell by
// ot_release_arg, or not at all. A missing argument reads as null, and so does one passed by reference,
// except for the getters of whole cells.
#pragma once

#include "core/values/otcells.h"

// --- Arguments ---------------------------------------------------------------------------------------------

inline OBDATA* rt_argument(const RT_ARGUMENTS& list, uint32_t index) {
    return reinterpret_cast<OBDATA*>(reinterpret_cast<uint8_t*>(list.first) + size_t{index} * list.stride);
}
// The topmost slots of the evaluation stack.
inline RT_ARGUMENTS rt_stacked_arguments(const COB_THIS* ctx, uint32_t count) {
    return {count ? &(ctx->stack_top - count)->node : nullptr, sizeof(OB_VALUE_SLOT), count};
}
// In which the argument's class is read, as far as the list knows it.
inline uint16_t rt_argument_group(const RT_ARGUMENTS& list, uint32_t index) {
    if (list.groups)
        return list.groups[index];
    return list.stride == sizeof(OB_VALUE_SLOT) ? rt_argument(list, index)->slot.group : OB_NO_GROUP;
}

// Installs a list for one built-in function, and afterwards that of the function which is calling.
class ArgumentScope {
public:
    ArgumentScope(COB_THIS* ctx, const RT_ARGUMENTS& arguments) : ctx_(ctx), outer_(ctx->args) {
        ctx->args = {arguments.first, arguments.stride, arguments.count, arguments.groups};
    }
    ~ArgumentScope() {
        if (ctx_->args.converted) [[unlikely]]
            free_converted();
        ctx_->args = outer_;
    }
    ArgumentScope(const ArgumentScope&) = delete;
    ArgumentScope& operator=(const ArgumentScope&) = delete;

private:
    void free_converted();

    COB_THIS* ctx_;
    RT_ARGUMENTS outer_;
};

// Whole cells, good until the function returns; null when there is none. By reference they hold the packet.
// The first one gives a string in place of a character or an array of them. Nothing is copied, so this is the
// way to read a long text.
KX_API OBDATA* ot_get_next_evaled_arg(COB_THIS* ctx);
KX_API OBDATA* ot_get_next_evaled_arg_no_convert(COB_THIS* ctx);
OBDATA* ot_get_next_value_arg(COB_THIS* ctx, uint32_t* null); // none when it is passed by reference
KX_API OBDATA* ot_get_next_lvalue_arg(COB_THIS* ctx, uint16_t* group = nullptr); // see rt_argument_group
KX_API OB_REFPAK* ot_arg_packet(OBDATA* argument); // null for an argument not passed by reference
KX_API void ot_release_arg(COB_THIS* ctx, OBDATA* argument);

// Without conversion.
KX_API int32_t ot_get_simple_longarg(COB_THIS* ctx, uint32_t* null);

// --- Results -----------------------------------------------------------------------------------------------
// Each call has a return slot of its own, which owns the result's data. Doubles, 64-bit integers and decimals
// lie in its room.

constexpr uint8_t RT_SLOT_RETURNED = 0x80; // in the flags of a return slot's role: a result was stored

KX_API void ot_set_return_val(COB_THIS* ctx, OBDATA* value); // takes the value over
KX_API void ot_set_return_double(COB_THIS* ctx, const double* value, uint32_t null);
KX_API void ot_set_return_longlong(COB_THIS* ctx, const int64_t* value, uint32_t null);
// Takes over what the slot owns, and copies what it borrows.
KX_API void ot_set_return_from_slot(COB_THIS* ctx, const OB_VALUE_SLOT* slot, uint16_t group);
KX_API void ot_set_return_null(COB_THIS* ctx, uint16_t type);
KX_API void ot_no_return_val(COB_THIS* ctx);

// The result of the call that came back last, until the next one begins; null when there is none. Who takes
// its data clears the slot's value word. A call that stored nothing has a result of type void.
KX_API OB_VALUE_SLOT* rtReturnValGet(COB_THIS* ctx);
KX_API void rtReturnValFree(COB_THIS* ctx);
KX_API uint16_t ot_get_return_type(COB_THIS* ctx);
KX_API OB_VALUE_SLOT* ot_take_return_val(COB_THIS* ctx, uint16_t* group);
// Null values read as 0.
KX_API OB_VALUE_SLOT* ot_take_return_double(COB_THIS* ctx, double* out, uint16_t* group);
KX_API OB_VALUE_SLOT* ot_take_return_longlong(COB_THIS* ctx, int64_t* out, uint16_t* group);
KX_API OB_VALUE_SLOT* ot_take_return_dec(COB_THIS* ctx, ShrDecimal* out, uint16_t* group);

// --- Copies ------------------------------------------------------------------------------------------------
// 1, or 0 without memory: then the copy is null.

// The value for another owner: the source gives up its data, or a copy is made of what isn't its own.
OBDATA ot_take_cell(COB_THIS* ctx, OBDATA* source);
// A new slot with a copy of the value that is its own; with `null` a wide number is null whatever it was.
KX_API uint32_t ot_push_value_copy(COB_THIS* ctx, const OBDATA* value, uint16_t group, bool null);
KX_API uint32_t ot_own_stack_value(COB_THIS* ctx, uint32_t depth); // 1: the topmost slot

// For native code, where the collector doesn't look: the copy is a root holder of its instance, and so must
// stay where it is. A packet's copy leads to the same variable. Without `deep`, data other than arrays and
// automatic instances is shared.
KX_API uint32_t rtDataCopy(COB_THIS* ctx, OBDATA* out, const OBDATA* value, bool deep);
KX_API void rtDataFree(COB_THIS* ctx, OBDATA* node);

// --- Types -------------------------------------------------------------------------------------------------

KX_API uint16_t ot_type_srch(const char16_t* name); // the built-in type of that keyword, or OB_NO_ID
KX_API OT_TYPE_ATTR ot_type_attr(uint16_t type);
KX_API uint32_t ot_type_loc(const OBDATA* node); // 1 when the node's data lives out of line
// As scripts write it; empty for a type that isn't there.
KX_API const char16_t* ot_get_class_name(COB_THIS* ctx, OB_GROUP* group, uint16_t type);
