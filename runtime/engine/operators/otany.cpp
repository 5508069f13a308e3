// Arithmetic and logic on values of any type.
#include "engine/operators/otany.h"

#include "core/arrays/otarray.h"
#include "core/values/otquery.h"
#include "core/values/ottext.h"
#include "engine/operators/otanynumber.h"
#include "kx_log.h"
#include "numbers/errors.h"

namespace {

// --- Results -----------------------------------------------------------------------------------------------

bool is_slot(const COB_THIS* ctx, const OBDATA* node) {
    // The addresses are compared as integers because C++ leaves the order of pointers into
    // different objects unspecified. The range is half open, so a cell at stack_top itself doesn't
    // count as a slot.
    const auto address = reinterpret_cast<uintptr_t>(node);
    return address >= reinterpret_cast<uintptr_t>(ctx->stack_base) &&
           address < reinterpret_cast<uintptr_t>(ctx->stack_top);
}

// Takes `number` from the caller's own copy, never from the result cell, so the cell may be
// overwritten even where it was an operand.
template <OB_VALUE_TYPE TYPE>
uint32_t put_number(COB_THIS* ctx, OBDATA* result, const OT_NUMBER<TYPE>& number, bool null) {
    if constexpr (sf_is_in_room(TYPE)) {
        if (!is_slot(ctx, result)) [[unlikely]] {
            // A cell outside the stack has no room behind it. It points at the caller's local
            // number just long enough for ot_dup_node_data to replace that with a block. A true
            // `null` is or-ed in as 1, so the flags count on OB_NULL being that bit.
            ot_put_value(result, reinterpret_cast<uint64_t>(&number), OB_NEW_POINTER | null, TYPE);
            return ot_dup_node_data(ctx, result) ? 1 : rt_error(ctx, errors::out_of_memory);
        }
        // The cast to OB_VALUE_SLOT holds only because is_slot has placed the cell on the
        // evaluation stack.
        void* room = std::memcpy(reinterpret_cast<OB_VALUE_SLOT*>(result)->room, &number, sizeof number);
        ot_put_value(result, reinterpret_cast<uint64_t>(room), OB_NEW_POINTER | null, TYPE);
    } else {
        // sf_set_number fills a whole slot, but the result may be a bare cell, so a scratch slot
        // takes the encoding and only its value and flags are carried over.
        OB_VALUE_SLOT slot;
        sf_set_number<TYPE>(&slot, number, null);
        ot_put_value(result, slot.node.value, slot.node.flags, TYPE);
    }
    return 1;
}

// --- Two numbers -------------------------------------------------------------------------------------------

template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t operate_in(COB_THIS* ctx, OBDATA* result, const OBDATA* left, const OBDATA* right) {
    using Number = OT_NUMBER<TYPE>;
    // A null number reads as zero, so 5 divided by null has to end here as null instead of
    // reaching ot_compute as 5 / 0.
    if ((left->flags | right->flags) & OB_NULL)
        return put_number<TYPE>(ctx, result, OT_ZERO<Number>, true);
    // Both numbers are read out by value before anything is written, which is what lets the result
    // be the left operand.
    const auto [value, error] =
        ot_compute<OP>(ot_any_number<TYPE>(ctx, left), ot_any_number<TYPE>(ctx, right));
    // A failed modulo leaves a null zero. The other operators store whatever value ot_compute
    // gives along with the error.
    const bool has_no_value = OP == OT_MOD && error;
    const uint32_t status =
        put_number<TYPE>(ctx, result, has_no_value ? OT_ZERO<Number> : value, has_no_value);
    // The result is already in its cell when the error is raised, so if rt_error answers 1 and the
    // run goes on, the cell holds a value of the right type.
    return error ? rt_error(ctx, error) : status;
}

// --- Joins -------------------------------------------------------------------------------------------------

const OB_BLOB* blob_of(COB_THIS* ctx, const OBDATA* node) {
    // Static, because its address is returned. It stands in for missing data, so that
    // ot_binary_cat gets an empty blob and not a null pointer.
    static constexpr OB_BLOB NO_BYTES = {};
    const void* data = ot_node_data(ctx, node);
    return data ? static_cast<const OB_BLOB*>(data) : &NO_BYTES;
}

// Looks at the type alone, so an array of strings would pass too; operate turns arrays away before
// it asks.
bool is_text(const OBDATA* node) {
    return node->type == OB_STRING || node->type == OB_CHAR;
}

void* joined(COB_THIS* ctx, const OBDATA* left, const OBDATA* right) {
    // Looking at the left operand is enough, since operate joins only two texts or two blobs. The
    // OtText temporaries live until the call has returned, which matters for a character, whose
    // text lies inside the object.
    if (is_text(left))
        return ot_string_cat(ctx, OtText(ctx, left).get(), OtText(ctx, right).get());
    return ot_binary_cat(ctx, blob_of(ctx, left), blob_of(ctx, right));
}

// Two characters make a string as well: 'a' and 'b' give "ab" of type OB_STRING.
uint32_t join(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    const uint16_t type = is_text(left) ? OB_STRING : OB_BINARY;
    const bool null = ot_either_null(*left, *right);
    void* data = null ? nullptr : joined(ctx, left, right);
    // The operands are freed only after joined has read them, and before the result is written.
    // The result may be the left cell, and this loop would then free the new data and mark it
    // null.
    for (OBDATA* operand : {left, right}) {
        ot_free_val_ptr(ctx, operand);
        operand->flags |= OB_NULL;
    }
    ot_put_value(result, reinterpret_cast<uint64_t>(data), OB_NEW_POINTER | !data, type);
    // Missing data is a failure only if neither operand was null; beside a null it is the expected
    // result.
    return data || null ? 1
                        : rt_error(ctx, type == OB_STRING ? errors::text_too_long : errors::out_of_memory);
}

template <OT_OPERATOR OP>
uint32_t operate(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if ((left->flags | right->flags) & OB_IS_ARRAY)
        return rt_error(ctx, errors::any_is_array);
    // Zero means that the pair has no common number type; what follows is then for texts, blobs,
    // dates and mismatches.
    if (const uint16_t common = ot_common_type<OP>(left, right)) {
        return ot_with_common_type(common, [&]<OB_VALUE_TYPE TYPE>() {
            // The lambda is instantiated for all the types of ot_with_common_type. This test keeps
            // operate_in from being compiled for those that the operator doesn't compute in.
            if constexpr (ot_operand_type(OP, TYPE, TYPE) == TYPE)
                return operate_in<OP, TYPE>(ctx, result, left, right);
            return 0u;
        });
    }
    if (OP == OT_MIN || OP == OT_MAX)
        return ot_choose_any(ctx, result, left, right, OP == OT_MAX);
    // Both sides must be of the same sort: a text beside a blob is a mismatch, not a join.
    const bool can_join =
        (is_text(left) && is_text(right)) || (left->type == OB_BINARY && right->type == OB_BINARY);
    return OP == OT_ADD && can_join ? join(ctx, result, left, right) : ot_any_unfit_pair(ctx, left, right);
}

// --- One number --------------------------------------------------------------------------------------------

template <OT_OPERATOR OP>
uint32_t apply(COB_THIS* ctx, OBDATA* result, const OBDATA* operand, auto rule) {
    if (operand->is_array())
        return rt_error(ctx, errors::any_is_array);
    // The operand is passed as both sides, so that operators with one operand share the type
    // tables of those with two.
    const uint16_t type = ot_common_type<OP>(operand, operand);
    if (!type)
        return ot_any_unfit_operand(ctx, operand);
    return ot_with_common_type(type, [&]<OB_VALUE_TYPE TYPE>() {
        const auto number = ot_any_number<TYPE>(ctx, operand);
        const bool null = operand->is_null();
        // A null operand skips the rule, and its zero is stored as a null of the computed type.
        return put_number<TYPE>(ctx, result, null ? number : rule(number), null);
    });
}

template <OT_OPERATOR OP, OB_VALUE_TYPE TYPE>
uint32_t step_in(COB_THIS* ctx, OBDATA* node) {
    // The one is cast to the cell's own type and nothing is widened, so unlike in operate the cell
    // keeps its type.
    const auto [value, error] = ot_compute<OP>(ot_any_number<TYPE>(ctx, node), ot_cast<TYPE, OB_INT>(1));
    if (error) {
        // If raising the error answers 1, the run continues and the value is still stored;
        // otherwise the cell stays as it was.
        if (const uint32_t status = rt_error(ctx, error); status != 1)
            return status;
    }
    if constexpr (sf_is_in_room(TYPE)) {
        // Only a block that the cell owns may be changed in place. Writing through a borrowed
        // pointer would change the constant for everyone who reads it, so put_number finds the
        // number another place.
        if (node->storage() != OB_KIND_POINTER || !node->data || node->flags & OB_BORROWED)
            return put_number<TYPE>(ctx, node, value, false);
        std::memcpy(node->data, &value, sizeof value);
    } else {
        // Type and flags already fit, so only the value is replaced.
        node->value = sf_value_word(value);
    }
    return 1;
}

template <OT_OPERATOR OP>
uint32_t step(COB_THIS* ctx, OBDATA* node) {
    if (node->is_array())
        return rt_error(ctx, errors::any_is_array);
    // Tested before the type, so a null of any type stays null without an error.
    if (node->is_null())
        return 1;
    if (!ot_is_number(node->type))
        return ot_any_unfit_operand(ctx, node);
    return ot_with_number_type(node->type,
                               [&]<OB_VALUE_TYPE TYPE>() { return step_in<OP, TYPE>(ctx, node); });
}

// Only the low 16 bits count: a value of 0x10000 is false, 0x10001 is true.
bool is_true(const OBDATA* node) {
    return static_cast<uint16_t>(node->value);
}

} // namespace

// In these functions the operator is a template argument, so only the operand types are left to be
// looked up during the run.
uint32_t ot_add_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_ADD>(ctx, result, left, right);
}
uint32_t ot_sub_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_SUB>(ctx, result, left, right);
}
uint32_t ot_mul_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MULT>(ctx, result, left, right);
}
uint32_t ot_div_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_DIV>(ctx, result, left, right);
}
uint32_t ot_pow_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_POWER>(ctx, result, left, right);
}
uint32_t ot_mod_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MOD>(ctx, result, left, right);
}
uint32_t ot_min_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MIN>(ctx, result, left, right);
}
uint32_t ot_max_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return operate<OT_MAX>(ctx, result, left, right);
}

// The rules are generic lambdas because apply finds the number's type only during the run and
// calls them with whichever it is.
uint32_t ot_neg_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply<OT_NEGATE>(ctx, result, operand, [](const auto& number) { return ot_negate(number); });
}
uint32_t ot_abs_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply<OT_ABS>(ctx, result, operand, [](const auto& number) { return ot_abs(number); });
}
uint32_t ot_ceiling_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    return apply<OT_CEILING>(ctx, result, operand, [](const auto& number) { return ot_ceiling(number); });
}

uint32_t ot_incr_any(COB_THIS* ctx, OBDATA* value) {
    return step<OT_ADD>(ctx, value);
}
uint32_t ot_decr_any(COB_THIS* ctx, OBDATA* value) {
    return step<OT_SUB>(ctx, value);
}

// --- Logic -------------------------------------------------------------------------------------------------

uint32_t ot_and_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if (left->is_array() || right->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (left->type != OB_BOOL || right->type != OB_BOOL)
        return ot_any_unfit_pair(ctx, left, right);
    // One null is enough to make the result null, so false and null gives null, not false.
    return ot_put_truth(result, is_true(left) && is_true(right), ot_either_null(*left, *right));
}

uint32_t ot_or_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if (left->is_array() || right->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (left->type != OB_BOOL || right->type != OB_BOOL)
        return ot_any_unfit_operand(ctx, left->type != OB_BOOL ? left : right);
    // A null counts as false here unless both are null: true or null is true, false or null is
    // false, null or null is null.
    const bool left_null = left->is_null(), right_null = right->is_null();
    return ot_put_truth(result, (!left_null && is_true(left)) || (!right_null && is_true(right)),
                        left_null && right_null);
}

uint32_t ot_not_any(COB_THIS* ctx, OBDATA* result, OBDATA* operand) {
    if (operand->is_array())
        return rt_error(ctx, errors::any_is_array);
    if (operand->type != OB_BOOL)
        return ot_any_unfit_operand(ctx, operand);
    return ot_put_truth(result, !is_true(operand), operand->is_null());
}

// --- Copies ------------------------------------------------------------------------------------------------

uint32_t ot_duplicate_any(COB_THIS* ctx, OBDATA* value) {
    if (value->is_array()) {
        // A cell that holds no array by pointer has nothing to copy.
        if (value->storage() != OB_KIND_POINTER || !value->array)
            return 1;
        value->array = ot_copy_array(ctx, value->array);
        // The copy belongs to the cell, so it is no longer marked as a reference or as borrowed.
        // If copying failed, the missing array turns into the null flag.
        value->flags = static_cast<uint16_t>((value->flags & ~(OB_REFERENCE | OB_BORROWED)) | !value->array);
        return 1;
    }
    if (value->is_null())
        return 1;
    switch (value->type) {
    case OB_STRING:
    case OB_BINARY:
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        // The cell is about to get data of its own, so it stops counting as a reference.
        value->flags &= ~OB_REFERENCE;
        if (!ot_dup_node_data(ctx, value))
            rt_error(ctx, errors::out_of_memory);
        break;
    case OB_VOID:
    case OB_BASIC: kx_internal_error(ctx, u"Invalid type in ot_duplicate_any"); break;
    }
    return 1;
}
