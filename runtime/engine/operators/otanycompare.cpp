// Comparisons of values of any type.
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obslots.h"
#include "classes/types/obancest.h"
#include "classes/types/obenum.h"
#include "core/context/obmemory.h"
#include "core/values/otconvert.h"
#include "core/values/otquery.h"
#include "core/values/ottext.h"
#include "engine/operators/otany.h"
#include "engine/operators/otanynumber.h"
#include "groups/loading/obgrptab.h"
#include "numbers/errors.h"

namespace {

// Equality and inequality are the two relations that also suit values without an order.
constexpr bool is_order(OT_RELATION relation) {
    return relation != OT_EQ && relation != OT_NE;
}

template <class Data>
const Data* data_of(COB_THIS* ctx, const OBDATA* node) {
    return static_cast<const Data*>(ot_node_data(ctx, node));
}

bool is_string(const OBDATA* node) {
    return node->type == OB_STRING && !node->is_array();
}

// --- Arrays ------------------------------------------------------------------------------------------------

template <OT_RELATION RELATION>
uint32_t compare_characters_with_text(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    // Exactly one operand is an array here, so the other one is the string.
    OBDATA* text = left->is_array() ? right : left;
    char16_t* characters = ot_get_string_from_chararray(ctx, (text == left ? right : left)->array);
    if (!characters)
        return rt_error(ctx, errors::out_of_memory);
    // The sides are kept as they were, because relations such as OT_GT give another answer when
    // their operands are swapped.
    const bool holds = text == left ? ot_texts_hold<RELATION>(data_of<char16_t>(ctx, text), characters)
                                    : ot_texts_hold<RELATION>(characters, data_of<char16_t>(ctx, text));
    // Both texts are needed until the comparison is done, and the string must be freed before the
    // result is written, as that may overwrite its cell. The array remains the caller's.
    ob_free_memory(ctx, characters);
    ot_free_val_ptr(ctx, text);
    return ot_put_truth(result, holds, false);
}

template <OT_RELATION RELATION>
uint32_t compare_arrays(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    // Nothing is compared beside a null, but a string operand is used up all the same. Arrays are
    // left alone.
    if (ot_either_null(*left, *right)) {
        for (OBDATA* operand : {left, right}) {
            if (is_string(operand))
                ot_free_val_ptr(ctx, operand);
        }
        return ot_put_truth(result, false, true);
    }
    // At least one operand is an array and is_string accepts none, so the OB_CHAR side must be the
    // array.
    if ((left->type == OB_CHAR && is_string(right)) || (right->type == OB_CHAR && is_string(left)))
        return compare_characters_with_text<RELATION>(ctx, result, left, right);
    if (left->is_array() && right->is_array() && !is_order(RELATION)) {
        uint32_t null = 0;
        const bool equal = ot_is_array_eq(ctx, left->array, right->array, &null);
        // Comparing with (RELATION == OT_EQ) serves both relations: for OT_NE, unequal arrays give
        // false == false, which is true. ot_is_array_eq can also make the result null by itself.
        return ot_put_truth(result, equal == (RELATION == OT_EQ), null);
    }
    // Written before the error is raised, so that a run that goes on finds false in the cell.
    ot_put_truth(result, false, false);
    return rt_error(ctx, errors::any_is_array);
}

// --- Single values that aren't numbers ---------------------------------------------------------------------

// A group knows a system class under a handle of its own too.
bool are_one_system_class(COB_THIS* ctx, uint16_t a, uint16_t b) {
    // Puts the group's handle first if the two came the other way round. Two system handles still
    // fail the test below, and so do two group handles.
    if (ob_handle_kind(a) == OB_HANDLE_SYSTEM)
        std::swap(a, b);
    return ob_handle_kind(a) == OB_HANDLE_GROUP && ob_handle_kind(b) == OB_HANDLE_SYSTEM &&
           ob_resolve_class(ctx, ctx->curr_group, a).handle == b;
}

OB_OBJECT* instance_of(const OBDATA* value) {
    return value->is_object() && !value->is_null() ? value->instance : nullptr;
}

// Two groups may know one class under different handles, so the instances themselves are asked.
bool are_of_one_class(COB_THIS* ctx, OB_OBJECT* left, OB_OBJECT* right) {
    if (!left || !right)
        return false;
    const OB_CLASS_KEY a = ob_get_obinst_class_hndl(ctx, left), b = ob_get_obinst_class_hndl(ctx, right);
    // Equal keys settle it cheaply; only different ones have to be resolved to their classes.
    return a == b || ob_is_same_class(ctx, ob_resolve_class(ctx, a), ob_resolve_class(ctx, b));
}

bool are_of_one_enumeration(COB_THIS* ctx, const OBDATA* left, const OBDATA* right) {
    const uint16_t group = ctx->curr_group ? ctx->curr_group->id : OB_NO_GROUP;
    const OB_CLASS_KEY a = ob_enum_class(*left, group), b = ob_enum_class(*right, group);
    // Only an answer of exactly 1 counts as a match.
    return ob_find_type_ancestor(ctx, ob_group_data(ctx, ob_key_group(a)), ob_key_type(a),
                                 ob_group_data(ctx, ob_key_group(b)), ob_key_type(b)) == 1;
}

bool are_comparable(COB_THIS* ctx, OT_RELATION relation, const OBDATA* left, const OBDATA* right) {
    // For two enumeration values this answer is final, so their type handles aren't compared
    // further down.
    if (ob_is_own_enumeration(*left) && ob_is_own_enumeration(*right))
        return are_of_one_enumeration(ctx, left, right);
    OB_OBJECT *const one = instance_of(left), *const other = instance_of(right);
    if (left->is_object() && right->is_object() && !is_order(relation)) {
        const auto is_structure = [ctx](OB_OBJECT* instance) {
            return instance && ob_is_rtinst_autoinstantiate(ctx, instance);
        };
        // Two plain references can be compared whatever their classes are, also when one is empty.
        // Once a structure is involved and both instances exist, their classes must match.
        if (!is_structure(one) && !is_structure(other)) // Either may refer to nothing.
            return true;
        if (one && other)
            return are_of_one_class(ctx, one, other);
    }
    // A structure beside an empty reference gets here as well, and then passes only by its type
    // handle.
    const uint16_t a = left->type, b = right->type;
    return a == b || (a == OB_STRING && b == OB_CHAR) || (a == OB_CHAR && b == OB_STRING) ||
           (relation == OT_EQ && are_one_system_class(ctx, a, b)) || are_of_one_class(ctx, one, other);
}

ShrDateTime moment(COB_THIS* ctx, const OBDATA* node) {
    // Zeroed first, so a cell without data gives a defined moment.
    ShrDateTime value{};
    if (const void* data = ot_node_data(ctx, node))
        std::memcpy(&value, data, sizeof value); // constants lie at any address
    return value;
}

bool are_words_equal(const OBDATA* left, const OBDATA* right) {
    // Equal bits cancel out, and the left cell's storage says how many of them count. 0x10001 and
    // 0x00001 differ by 0x10000: equal as 16-bit words, but different in 32 bits.
    const uint64_t difference = left->value ^ right->value;
    switch (left->storage()) {
    case OB_KIND_WORD: return !static_cast<uint16_t>(difference);
    case OB_KIND_POINTER: return !difference;
    default: return !static_cast<uint32_t>(difference);
    }
}

template <OT_RELATION RELATION>
bool holds(COB_THIS* ctx, const OBDATA* left, const OBDATA* right) {
    // The left type picks the comparison for both sides, so are_comparable must have accepted the
    // pair first.
    switch (left->type) {
    case OB_STRING:
    case OB_CHAR: return ot_texts_hold<RELATION>(OtText(ctx, left).get(), OtText(ctx, right).get());
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME:
        // The moments are reduced to one number, which is held against 0, so each relation works
        // on it unchanged.
        return ot_holds<RELATION>(ot_compare_moments(left->type, moment(ctx, left), moment(ctx, right)), 0);
    case OB_BINARY:
        // Blobs, like the default case below, know only equal and unequal. An order relation would
        // be answered as if it were OT_NE, so callers must rule it out with has_order.
        return ot_blobs_equal(data_of<OB_BLOB>(ctx, left), data_of<OB_BLOB>(ctx, right)) ==
               (RELATION == OT_EQ);
    default: return are_words_equal(left, right) == (RELATION == OT_EQ);
    }
}

bool has_order(const OBDATA* node) {
    // The attribute has to cover dates and times too, as ot_choose_any serves them through this
    // test.
    return ob_type_info(node->type).attribute == OT_ATTR_TEXT;
}

template <OT_RELATION RELATION>
[[gnu::noinline]] uint32_t compare_others(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    if (left->is_array() || right->is_array())
        return compare_arrays<RELATION>(ctx, result, left, right);
    // Neither this error nor the next one frees an operand or writes a result.
    if (!are_comparable(ctx, RELATION, left, right))
        return ot_any_unfit_pair(ctx, left, right);
    const bool is_ordered = has_order(left);
    if (is_order(RELATION) && !is_ordered)
        return ot_any_unfit_operand(ctx, left);

    // Not a bool, because ot_is_value_eq gets its address and may set it even when both cells hold
    // a value.
    uint32_t null = ot_either_null(*left, *right);
    if (left->is_object() && right->is_object()) {
        const bool equal = !null && ot_is_value_eq(ctx, left, right, &null);
        return ot_put_truth(result, equal == (RELATION == OT_EQ), null);
    }
    const bool truth = !null && holds<RELATION>(ctx, left, right);
    // Comes after the comparison, which reads the data, and before the result, which may overwrite
    // the left cell and its pointer. A character lies in the cell itself and has nothing to free.
    for (OBDATA* operand : {left, right}) {
        if (operand->type != OB_CHAR && (is_ordered || operand->type == OB_BINARY))
            ot_free_val_ptr(ctx, operand);
    }
    return ot_put_truth(result, truth, null);
}

template <OT_RELATION RELATION>
uint32_t compare(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    const uint16_t common = ot_common_type<OT_COMPARE>(left, right);
    // The common type follows from the type fields alone, so two arrays of numbers have one too
    // and must be sorted out here.
    if (!common || left->is_array() || right->is_array())
        return compare_others<RELATION>(ctx, result, left, right);
    const bool null = ot_either_null(*left, *right);
    // A null reads as zero, so null = 0 computes true; the null flag beside it is what counts.
    const bool truth = ot_with_common_type(common, [&]<OB_VALUE_TYPE TYPE>() {
        return ot_holds<RELATION>(ot_any_number<TYPE>(ctx, left), ot_any_number<TYPE>(ctx, right));
    });
    return ot_put_truth(result, truth, null);
}

} // namespace

uint32_t ot_eq_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return compare<OT_EQ>(ctx, result, left, right);
}
uint32_t ot_ne_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    // Not the negation of ot_eq_any: beside a null both results are null.
    return compare<OT_NE>(ctx, result, left, right);
}
uint32_t ot_gt_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return compare<OT_GT>(ctx, result, left, right);
}
uint32_t ot_lt_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return compare<OT_LT>(ctx, result, left, right);
}
uint32_t ot_ge_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return compare<OT_GE>(ctx, result, left, right);
}
uint32_t ot_le_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right) {
    return compare<OT_LE>(ctx, result, left, right);
}

uint32_t ot_choose_any(COB_THIS* ctx, OBDATA* result, OBDATA* left, OBDATA* right, bool greater) {
    // Only the left side is asked for an order, because are_comparable has already matched the
    // right side to it.
    if (!are_comparable(ctx, greater ? OT_GT : OT_LT, left, right) || !has_order(left))
        return ot_any_unfit_pair(ctx, left, right);
    const bool null = ot_either_null(*left, *right);
    // The comparison is strict, so of two equal values the right one is taken. A null on either
    // side also leads to the right one.
    const bool takes_left =
        !null && (greater ? holds<OT_GT>(ctx, left, right) : holds<OT_LT>(ctx, left, right));
    OBDATA* chosen = takes_left ? left : right;
    // The value not taken is freed at once. With a null the chosen one goes too, so the null
    // result carries no data.
    ot_free_val_ptr(ctx, takes_left ? right : left);
    if (null)
        ot_free_val_ptr(ctx, chosen);
    // The data moves to the result instead of being copied. The chosen cell is cleared before the
    // result is written, since the two may be the same cell and the new value would be wiped.
    const OBDATA value = *chosen;
    chosen->value = 0;
    ot_put_value(result, value.value, value.flags | null, value.type);
    return 1;
}
