// The typed operators: arithmetic, logic, and the joining of texts and blobs.
#include "core/values/ottext.h"
#include "engine/instructions/sfnumber.h"
#include "numbers/errors.h"

namespace {

// Integers are divided as doubles: their own opcodes only hold a place in the table.
uint32_t leave_alone(COB_THIS*, const uint16_t*, OB_VALUE_SLOT*) {
    return 1;
}

// --- Logic -------------------------------------------------------------------------------------------------

bool is_set(const OB_VALUE_SLOT* slot) {
    return sf_number<OB_UINT>(slot) != 0;
}

// The result is null when either operand is, even if the other is false: unlike in logical_or, one
// known operand doesn't settle it.
uint32_t logical_and(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    // The popped slot can still be read below, since nothing is pushed over it before the result
    // is stored.
    const OB_VALUE_SLOT* right = sf_pop(ctx);
    OB_VALUE_SLOT* left = sf_slot(ctx);
    sf_set_truth(left, is_set(left) && is_set(right), sf_either_null(left, right));
    return 1;
}

// A null operand counts as false, unless both are null.
uint32_t logical_or(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OB_VALUE_SLOT* right = sf_pop(ctx);
    OB_VALUE_SLOT* left = sf_slot(ctx);
    const bool left_null = left->node.is_null(), right_null = right->node.is_null();
    // True or null gives true, false or null gives false. The null tests come first so that bits
    // left in a null operand don't count as true.
    sf_set_truth(left, (!left_null && is_set(left)) || (!right_null && is_set(right)),
                 left_null && right_null);
    return 1;
}

uint32_t logical_not(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    // Null stays null, whatever the bits under it say.
    sf_set_truth(slot, !is_set(slot), slot->node.is_null());
    return 1;
}

// --- Joins -------------------------------------------------------------------------------------------------
// The operands stay on the stack: the next instruction knows which of them to free.

uint32_t join_texts(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT* scratch) {
    const OB_VALUE_SLOT *left = sf_slot(ctx, 2), *right = sf_slot(ctx);
    const bool null = sf_either_null(left, right);
    const char16_t* text = null ? nullptr : ot_string_cat(ctx, sf_text(ctx, left), sf_text(ctx, right));
    // A null result carries a null pointer together with the flag, so there is no text behind it
    // to free.
    sf_set(scratch, text, OB_NEW_POINTER | null, OB_STRING);
    // A missing text is a failure only when neither operand was null. The answer of rt_error then
    // becomes the handler's own.
    return text || null ? 1 : rt_error(ctx, errors::text_too_long);
}

uint32_t join_blobs(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT* scratch) {
    const auto blob_of = [ctx](const OB_VALUE_SLOT* slot) {
        // Static, because the lambda returns its address and the joining call reads it after the
        // lambda has ended.
        static constexpr OB_BLOB EMPTY = {};
        const auto* blob = sf_data<OB_BLOB>(ctx, slot);
        // An operand that isn't null but has no data joins as an empty blob, so ot_binary_cat is
        // given two real pointers.
        return blob ? blob : &EMPTY;
    };
    const OB_VALUE_SLOT *left = sf_slot(ctx, 2), *right = sf_slot(ctx);
    const bool null = sf_either_null(left, right);
    return sf_set_new_data(ctx, scratch, null ? nullptr : ot_binary_cat(ctx, blob_of(left), blob_of(right)),
                           null, OB_BINARY);
}

} // namespace

void sf_enter_arithmetic_handlers(RT_HANDLERS& table) {
#define SUMS(NAME, TYPE)                                                                                     \
    table[SM_ADD_##NAME] = sf_operate<OT_ADD, TYPE>;                                                         \
    table[SM_SUB_##NAME] = sf_operate<OT_SUB, TYPE>;
// Negation has one operand and so goes through sf_apply, while the others take two through
// sf_operate.
#define PRODUCTS(NAME, TYPE)                                                                                 \
    table[SM_MULT_##NAME] = sf_operate<OT_MULT, TYPE>;                                                       \
    table[SM_POWER_##NAME] = sf_operate<OT_POWER, TYPE>;                                                     \
    table[SM_NEGATE_##NAME] = sf_apply<TYPE, ot_negate<OT_NUMBER<TYPE>>>;
#define QUOTIENT(NAME, TYPE) table[SM_DIV_##NAME] = sf_operate<OT_DIV, TYPE>;
#define NO_QUOTIENT(NAME, TYPE) table[SM_DIV_##NAME] = leave_alone;
    // The number types are split into integers and fractions below because only division treats
    // them differently: fractions get a real quotient, integers the handler that does nothing.
    SF_NUMBER_TYPES(SUMS)
    SF_INTEGER_TYPES(PRODUCTS)
    SF_FRACTION_TYPES(PRODUCTS)
    SF_FRACTION_TYPES(QUOTIENT)
    SF_INTEGER_TYPES(NO_QUOTIENT)

    table[SM_AND] = logical_and;
    table[SM_OR] = logical_or;
    table[SM_NOT] = logical_not;
    table[SM_CAT_STRING] = join_texts;
    table[SM_CAT_BINARY] = join_blobs;
}
