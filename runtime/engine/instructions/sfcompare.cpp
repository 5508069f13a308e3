// The typed comparisons. Each leaves a truth value in the place of its two operands; it is null when one of
// them is.
#include "core/values/otquery.h"
#include "engine/instructions/sfarray.h"
#include "engine/instructions/sfnumber.h"
#include "engine/loop/rtengine.h"
#include "h/obremote.h"

namespace {

using Slot = const OB_VALUE_SLOT*;
using Test = bool (*)(COB_THIS* ctx, Slot left, Slot right);

// Runs for null operands as well, since `compare` doesn't look first; the truth value then counts
// for nothing beside the null mark.
template <OT_RELATION RELATION, OB_VALUE_TYPE TYPE>
bool numbers(COB_THIS*, Slot left, Slot right) {
    return ot_holds<RELATION>(sf_number<TYPE>(left), sf_number<TYPE>(right));
}

// Only the order of characters comes here. They are read as unsigned, so unit 0xFFFD ranks as
// 65533 and not below zero. Equality doesn't depend on the sign, so it uses `numbers` with OB_INT.
template <OT_RELATION RELATION>
bool characters(COB_THIS*, Slot left, Slot right) {
    return ot_characters_hold<RELATION>(sf_number<OB_UINT>(left), sf_number<OB_UINT>(right));
}

template <OT_RELATION RELATION>
bool texts(COB_THIS* ctx, Slot left, Slot right) {
    return ot_texts_hold<RELATION>(sf_text(ctx, left), sf_text(ctx, right));
}

// Equality is itself the value compared, against true: for equal blobs EQ tests true with true and
// holds, and NE on the same pair doesn't.
template <OT_RELATION RELATION>
bool blobs(COB_THIS* ctx, Slot left, Slot right) {
    return ot_holds<RELATION>(ot_blobs_equal(sf_data<OB_BLOB>(ctx, left), sf_data<OB_BLOB>(ctx, right)),
                              true);
}

// A slot whose value word is 0 gives a moment of all zeros instead of a read through a null
// pointer.
ShrDateTime moment_of(COB_THIS* ctx, Slot slot) {
    ShrDateTime moment = {};
    if (const void* data = sf_data<ShrDateTime>(ctx, slot))
        std::memcpy(&moment, data, sizeof moment); // constants lie at any address
    return moment;
}

// The comparison's outcome is set against 0: an outcome of -1 makes LT, LE and NE hold, and 0
// makes EQ, GE and LE hold. All three types share one structure, so TYPE has to be passed along.
template <OT_RELATION RELATION, OB_VALUE_TYPE TYPE>
bool moments(COB_THIS* ctx, Slot left, Slot right) {
    return ot_holds<RELATION>(ot_compare_moments(TYPE, moment_of(ctx, left), moment_of(ctx, right)), 0);
}

// Values that lie in the slot are compared also when they are null.
template <Test TEST>
uint32_t compare(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OB_VALUE_SLOT* right = sf_pop(ctx);
    OB_VALUE_SLOT* left = sf_slot(ctx);
    // The left slot is both operand and result. The test and the null check are arguments, so they
    // are finished before the slot is overwritten.
    sf_set_truth(left, TEST(ctx, left, right), sf_either_null(left, right));
    return 1;
}

// Operands: whether to free the right value, and the left one.
template <Test TEST>
uint32_t compare_data(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* right = sf_pop(ctx);
    OB_VALUE_SLOT* left = sf_slot(ctx);
    const bool null = sf_either_null(left, right);
    // The test is skipped for a null, which may have no data to look at.
    const bool truth = !null && TEST(ctx, left, right);
    // Freeing has to wait until the test has read both values, and must come before sf_set_truth
    // overwrites the left slot's pointer. Null operands are freed too if the operands say so.
    if (operands[0])
        ot_free_val_ptr(ctx, &right->node);
    if (operands[1])
        ot_free_val_ptr(ctx, &left->node);
    sf_set_truth(left, truth, null);
    return 1;
}

// Structures are equal by their fields, and a null field makes the result null.
template <OT_RELATION RELATION>
uint32_t compare_instances(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    const OBDATA &left = sf_slot(ctx, 2)->node, &right = sf_slot(ctx)->node;
    // Starts as the nullness of the operands and goes by address into the field comparison, which
    // can still raise it.
    uint32_t null = ot_either_null(left, right);
    const bool are_objects = !null && left.is_object() && right.is_object();
    const bool by_fields = are_objects && (ot_is_structure(left) || ot_is_structure(right));
    // There are three cases. If either object is a structure, the fields decide; two other objects
    // are equal only if they are the same one; if an operand is null or no object, the bare
    // instance words are compared.
    const bool equal = by_fields     ? ot_is_struct_eq(ctx, &left.instance, &right.instance, &null)
                       : are_objects ? ob_is_same_object(left.instance, right.instance)
                                     : left.instance == right.instance;
    // Both operands stay on the stack until they have been compared and discarded, so depth 2 is
    // the left one and depth 1 the right. After the pop the left slot is on top and takes the
    // result.
    rt_discard_if_unheld(ctx, sf_slot(ctx, 2));
    rt_discard_if_unheld(ctx, sf_slot(ctx));
    sf_pop(ctx);
    sf_set_truth(sf_slot(ctx), ot_holds<RELATION>(equal, true), null);
    return 1;
}

// Only null elements make the result null.
template <OT_RELATION RELATION>
uint32_t compare_arrays(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    // Not taken from the operands' own flags, unlike in compare_instances; only the element
    // comparison can set it.
    uint32_t null = 0;
    const bool equal =
        ot_is_array_eq(ctx, sf_array(sf_slot(ctx, 2)->node), sf_array(sf_slot(ctx)->node), &null);
    sf_pop(ctx);
    sf_set_truth(sf_slot(ctx), ot_holds<RELATION>(equal, true), null);
    return 1;
}

} // namespace

void sf_enter_compare_handlers(RT_HANDLERS& table) {
// BOOL, ENUM, BINARY, OBINST and ARRAY get only this pair; their order opcodes, if there are any,
// aren't entered here.
#define EQUALITY(ENTER, ...) ENTER(EQ, __VA_ARGS__) ENTER(NE, __VA_ARGS__)
#define ORDER(ENTER, ...)                                                                                    \
    ENTER(GT, __VA_ARGS__) ENTER(LT, __VA_ARGS__) ENTER(GE, __VA_ARGS__) ENTER(LE, __VA_ARGS__)
#define ALL(ENTER, ...) EQUALITY(ENTER, __VA_ARGS__) ORDER(ENTER, __VA_ARGS__)

// The opcode's name is pasted together: NUMBERS(EQ, BOOL, OB_INT) sets table[SM_EQ_BOOL] to
// compare<numbers<OT_EQ, OB_INT>>. A new type therefore needs opcodes named in this pattern.
#define NUMBERS(RELATION, NAME, TYPE) table[SM_##RELATION##_##NAME] = compare<numbers<OT_##RELATION, TYPE>>;
#define MOMENTS(RELATION, NAME, TYPE)                                                                        \
    table[SM_##RELATION##_##NAME] = compare_data<moments<OT_##RELATION, TYPE>>;
// The handler is named for each type because it must suit the storage: `compare` never frees, so a
// type that owns data, such as STRING, needs compare_data.
#define VALUES(RELATION, NAME, HANDLER, TEST) table[SM_##RELATION##_##NAME] = HANDLER<TEST<OT_##RELATION>>;
// For handlers that take the relation itself, having no separate test.
#define WHOLES(RELATION, NAME, HANDLER) table[SM_##RELATION##_##NAME] = HANDLER<OT_##RELATION>;
#define NUMBER_TYPE(NAME, TYPE) ALL(NUMBERS, NAME, TYPE)
    SF_NUMBER_TYPES(NUMBER_TYPE)
    EQUALITY(NUMBERS, BOOL, OB_INT)
    EQUALITY(NUMBERS, ENUM, OB_INT)
    EQUALITY(NUMBERS, CHAR, OB_INT)
    ORDER(VALUES, CHAR, compare, characters)
    ALL(VALUES, STRING, compare_data, texts)
    EQUALITY(VALUES, BINARY, compare_data, blobs)
    ALL(MOMENTS, DATE, OB_DATE)
    ALL(MOMENTS, TIME, OB_TIME)
    ALL(MOMENTS, DATETIME, OB_DATETIME)
    EQUALITY(WHOLES, OBINST, compare_instances)
    EQUALITY(WHOLES, ARRAY, compare_arrays)
}
